#include "tests/stress/reblending.hpp"

#include <set>

#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/degradation.hpp"
#include "tests/stress/bodies.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {

namespace {

bool is_round_of(std::set<double> const& radii, double found) {
  return std::ranges::any_of(radii, [&](double radius) { return std::abs(std::abs(found) - radius) < 1e-6; });
}

// A ball that rolls through a corner from one radius to another makes one too.
bool is_patch(FACE const* face, std::set<double> const& radii) {
  surface const& shape = face->geometry()->equation();
  return SUR_is_vertex_blend(shape) || spl_sur_of<var_blend_spl_sur>(shape) ||
         (is_sphere(&shape) && is_round_of(radii, as<sphere>(shape).radius));
}

// Whether rounds of about one radius run on into each other through the patch. It may then pass for a round that has
// both radii to within the tolerance of recognition, and re-blending gives the whole chain the mean of them.
bool may_even_out_radii(FACE const* patch) {
  constexpr double alike = 0.1;  // twice the tolerance from the mean
  std::vector<double> radii;
  for (COEDGE const* coedge : coedges_of(patch)) {
    FACE const* const across = coedge->partner() ? coedge->partner()->face() : nullptr;
    if (across) radii.push_back(std::abs(scenarios::tube_radius(across->geometry()->equation()).value_or(0.0)));
  }
  std::erase(radii, 0.0);
  std::ranges::sort(radii);
  for (std::size_t i = 1; i < radii.size(); ++i) {
    double const step = radii[i] - radii[i - 1];
    if (step > QELresabs && step < alike * radii[i]) return true;
  }
  return false;
}

}  // namespace

std::optional<reblend_case> reblend_case_of(stress_case const& blended) {
  using scenarios::verb;
  // In radii. It must show in the checker, and be nothing to recognition.
  constexpr double step = 5e-4, least_step = 5e-6;
  std::string const statements = blended.placed.substr(blended.placed.find('\n') + 1);
  std::set<double> radii;
  bool movable = blended.kind == case_kind::round;
  for (scenarios::statement const& each : scenarios::read_statements(statements).statements) {
    if (each.action == verb::round || each.action == verb::set_round) radii.insert(each.numbers[0]);
    movable = movable && each.action != verb::chamfer && each.action != verb::set_chamfer;
  }
  owned_body body;
  // A request of any size may have been refused in part.
  if (!trap_errors([&] { body = body_from(statements); }).ok()) return std::nullopt;
  auto const is_round = [&](FACE const* face) {
    std::optional<double> const radius = scenarios::tube_radius(face->geometry()->equation());
    return radius && is_round_of(radii, *radius);
  };
  std::set<double> present;
  for (double const radius : radii) {
    for (FACE const* face : faces_of(body.get())) {
      if (is_round_of({radius}, scenarios::tube_radius(face->geometry()->equation()).value_or(0.0)))
        present.insert(radius);
    }
  }
  if (present.empty() || std::ranges::none_of(faces_of(body.get()), is_round)) return std::nullopt;

  movable =
      movable && std::ranges::none_of(faces_of(body.get()), [&](FACE const* face) { return is_patch(face, radii); });
  script added;
  for (double const radius : present) {
    double const length = movable ? std::max(step * radius, least_step) : 0.0;
    added.statement("degrade", {radius, 0.5 * length, -0.7 * length, 0.5 * length});
  }
  added.statement("reblend");
  if (std::ranges::none_of(faces_of(body.get()),
                           [&](FACE const* face) { return is_patch(face, radii) && may_even_out_radii(face); }))
    added.statement("expect volume", {body_volume(body.get())}).word("within 1e-6");
  std::string const heading = blended.placed.substr(0, blended.placed.find('\n'));
  return reblend_case{heading + "-reblend\n" + statements + added.text(), movable};
}

}  // namespace stress

}  // namespace qel
