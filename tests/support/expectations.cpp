/*
 * Checks that a body is valid and has the volume asked for, and picks out faces by the type of
 * their surface.
 */
#include "tests/support/expectations.hpp"

#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

void expect_solid(BODY const* body, double volume, double tolerance) {
  // The report is streamed into the failure, and the volume is compared even if the body is
  // invalid.
  check_report const report = check_body_validity(body);
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body), volume, tolerance);
}

std::vector<FACE*> faces_of_kind(owned_body const& body, int surface_type) {
  std::vector<FACE*> faces = faces_of(body.get());
  std::erase_if(faces, [&](FACE const* face) { return face->geometry()->equation().type() != surface_type; });
  return faces;
}

}  // namespace qel
