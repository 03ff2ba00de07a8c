// Bodies for the tests of topology, made without the Boolean that rests on it.
#pragma once

#include <gtest/gtest.h>

#include "kernel/base/values.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

inline constexpr char const* cube = "block 0 0 0 10 10 10";
inline constexpr char const* wavy_slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";

inline FACE* face_at(BODY const* body, QELposition const& point) {
  for (FACE* face : faces_of(body)) {
    if (find_cls_ptto_face(point, face) == point) return face;
  }
  return nullptr;
}

// Makes holes of upright cylinders that run from the plate's bottom face to its top one.
inline void punch(BODY* plate, FACE* bottom, FACE* top, std::string const& cylinders) {
  owned_body const tool = shape_from(cylinders);
  reverse_body(tool.get());
  for (FACE* face : faces_of(tool.get())) {
    extract_face(face, true);
    if (!SUR_is_plane(face->geometry()->equation())) {
      add_face(plate->lump()->shell(), face);
      continue;
    }
    LOOP* rim = face->loop();
    bool const lower = coedge_mid_norm(rim->start()).z() > 0.0;
    extract_loop(rim);
    add_loop(lower ? bottom : top, rim);
    remove_face(face);
  }
}

// Makes the shape a void of the body's first lump.
inline void hollow(BODY* body, std::string const& shape) {
  owned_body const tool = shape_from(shape);
  reverse_body(tool.get());
  SHELL* shell = tool->lump()->shell();
  tool->lump()->set_shell(nullptr);
  shell->set_lump(body->lump());
  body->lump()->shell()->set_next(shell);
}

// Cuts a ball in two along a circle.
inline COEDGE* scribe_circle(BODY* ball, QELposition const& centre, QELvector const& axis, double radius) {
  FACE* face = faces_of(ball).front();
  QELvector const major = radius * any_perpendicular(axis);
  auto* vertex = new VERTEX(new APOINT(centre + major));
  auto* point = new COEDGE(new EDGE(vertex, vertex));
  point->set_next(point);
  point->set_previous(point);
  add_loop(face, new LOOP(point));
  return aded(point, point, make_curve(ellipse(centre, axis, major)), face->geometry());
}

inline testing::AssertionResult is_valid(BODY const* body) {
  check_report const report = check_body_validity(body);
  return report.ok() ? testing::AssertionSuccess() : testing::AssertionFailure() << report;
}

// Fails a test that leaves an entity behind.
class topology_test : public testing::Test {
 protected:
  ~topology_test() override { EXPECT_EQ(live_entity_count(), entities_before_); }

 private:
  long const entities_before_ = live_entity_count();
};

}  // namespace qel
