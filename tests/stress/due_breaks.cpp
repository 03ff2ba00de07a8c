#include "tests/stress/due_breaks.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/ball_jumps.hpp"
#include "tests/stress/network_jumps.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

namespace stress {
namespace {

// ---- At the end of a blend

// Whether a line along the edge, through that point, meets the face's cylinder.
bool meets_cylinder(FACE const* face, EDGE const* edge, QELposition const& point) {
  ellipse const& base = as<cone>(face->geometry()->equation()).base;
  QELvector const square = cross(base.normal, edge_mid_dir(edge));
  return square.len() < QELresnor || std::abs(dot(point - base.centre, normalise(square))) < base.major_axis_length();
}

// Whether a circle about the axis of the arc, through that point, meets the face's plane.
bool meets_plane(FACE const* face, ellipse const& arc, QELposition const& point) {
  plane const& wall = as<plane>(face->geometry()->equation());
  QELposition const centre = arc.centre + dot(point - arc.centre, arc.normal) * arc.normal;
  return std::abs(dot(wall.root_point - centre, wall.normal)) <
         distance(point, centre) * cross(wall.normal, arc.normal).len();
}

// Whether what comes to the wall there ends at it, rather than go on along it.
bool ends_at(FACE const* wall, VERTEX const* end) {
  return std::ranges::all_of(edges_around(end),
                             [&](EDGE const* each) { return !each->coedge(wall) || is_sharp(each); });
}

// A wall that is a cylinder ends a blend for as long as the far side of the blend meets it. From there on, the plane
// that is tangent to the wall at the end of the edge takes its place. That of a blend along an arc may pass a plane
// wall, and comes to the next one.
bool misses_its_end(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  bool const chamfer = request.wanted().chamfer;
  return std::ranges::any_of(request.wanted().edges, [&](EDGE const* edge) {
    auto const feet_at = [&](double size) { return section_at({edge, chamfer, {size, size}}, 0.5); };
    std::optional<blend_section> const before = feet_at(smaller.size), after = feet_at(larger.size);
    ellipse const* const arc = circle_of(edge);
    if ((!is_STRAIGHT(edge->geometry()) && !arc) || !before || !after) return false;
    auto const meets = [&](FACE const* wall, QELposition const& foot) {
      return arc ? meets_plane(wall, *arc, foot) : meets_cylinder(wall, edge, foot);
    };
    return std::ranges::any_of(vertices_of(edge), [&](VERTEX* end) {
      return std::ranges::any_of(faces_around(end), [&](FACE const* wall) {
        bool const suits = arc ? is_PLANE(wall->geometry()) : is_cylinder(&wall->geometry()->equation());
        return suits && !edge->coedge(wall) && ends_at(wall, end) &&
               std::ranges::any_of(std::array{0, 1}, [&](int side) {
                 return meets(wall, before->feet[side]) && !meets(wall, after->feet[side]);
               });
      });
    });
  });
}

// ---- Between the interfaces

// Where the standard interface finds no surface for a chamfer, the extended one makes it, and measures it otherwise.
bool changes_its_measure(sized_request const& request, sized_trial const& smaller, sized_trial const& larger) {
  if (!request.wanted().chamfer || !api_tvk_chamfer_edges_callback) return false;
  auto const is_change_of = [&](sized_trial const& trial, std::optional<double> change) {
    return change && std::abs(*change - trial.change) < largest_step * trial.amount;
  };
  auto const callback = std::exchange(api_tvk_chamfer_edges_callback, nullptr);
  std::vector<blend_network> const networks = networks_of(request.wanted().edges);
  bool const is_standard = is_change_of(smaller, request.change_in_turn(networks, smaller.size)) &&
                           !request.change_in_turn(networks, larger.size);
  api_tvk_chamfer_edges_callback = callback;
  if (!is_standard) return false;
  sized_request::attempt const tried = request.attempt_at(larger.size);
  return callback(tried.edges, larger.size, larger.size).ok() && is_change_of(larger, request.change_of(tried.body));
}

// ---- All of them

constexpr double large_part = 0.25;  // Of the body. A blend that takes away more may be refused.

constexpr char large_loss[] = "gap where the blend takes away a large part of the body";
constexpr char steep[] = "jump where the volume changes ever more steeply";
constexpr char undue_jump[] = "jump";

struct due_jump {
  char const* cause;
  bool (*explains)(sized_request const& request, sized_trial const& smaller, sized_trial const& larger);
};

// The first that explains a jump is its cause.
constexpr due_jump due_jumps[] = {
    {"jump where a blend uses up the face of the next", uses_up_a_face},
    {"jump where a blend comes to reach the edge of the next", reaches_the_next_edge},
    {"jump where a ball finds no way round a corner any more", is_held_up_at_a_corner},
    {"jump where a ball comes to touch a face nowhere", leaves_a_face},
    {"jump where a ball no longer fits beyond an older blend", leaves_a_blend},
    {"jump where an older round becomes too tight for the ball", outgrows_a_round},
    {"jump where a blend comes to miss the wall at its end", misses_its_end},
    {"jump where a ball comes to pass the chamfer at a foot", passes_a_foot},
    {"jump where the extended interface steps in", changes_its_measure},
};

}  // namespace

std::string cause_of(curve_break const& found, sized_request const& request) {
  // All larger ones do, too.
  if (found.change_before < -large_part * request.volume()) return large_loss;
  if (found.kind == curve_break::gap) return "gap, " + found.smaller.error;
  if (found.is_only_steep) return steep;
  for (due_jump const& each : due_jumps) {
    if (each.explains(request, found.smaller, found.larger)) return each.cause;
  }
  return undue_jump;
}

break_kind kind_of(std::string const& cause) {
  if (cause == large_loss) return break_kind::due_gap;
  if (cause == undue_jump) return break_kind::jump;
  bool const is_due = cause == steep || std::ranges::any_of(due_jumps, [&](auto& each) { return cause == each.cause; });
  return is_due ? break_kind::due_jump : break_kind::gap;
}

}  // namespace stress

}  // namespace qel
