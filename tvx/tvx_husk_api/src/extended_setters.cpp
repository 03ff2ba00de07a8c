/*
 * Checks a request for variable blends on a list of edges and sets it in the simplest form that
 * can hold it. With the option for simple blends on, a plain request with a constant radius
 * becomes constant rounds, and one with an even taper becomes blends between two radii. Other
 * requests must close up where they start and end on one periodic edge, and a changing radius may
 * be refused for listed edges off the chain. What passes is set with its full laws, which are then
 * handed over.
 */
#include "tvx/tvx_husk_api/extended_setters.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_api/section_check.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"
#include "tvx/tvx_husk_attrib/extended_blend_setting.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

bool close_to(double a, double b) { return std::fabs(a - b) < QELresabs; }

// The radius of a plain round of constant size.
std::optional<double> constant_radius(blend_laws const& laws) {
  double left = 0.0, right = 0.0;
  if (!laws.left->is_const(&left)) return std::nullopt;
  if (!laws.right) return left;
  // Two laws count as one radius only if both are constant and agree within QELresabs. The left
  // value then stands for both.
  if (!laws.right->is_const(&right) || !close_to(left, right)) return std::nullopt;
  return left;
}

// The law of a plain round whose radius runs evenly from one end to the other.
var_rad_two_ends const* even_taper(blend_laws const& laws) {
  auto const* const left = dynamic_cast<var_rad_two_ends const*>(laws.left.get());
  // A single law speaks for both sides. The pointer is borrowed from laws, so it must be used
  // before they are moved on.
  if (!left || !laws.right) return left;
  auto const* const right = dynamic_cast<var_rad_two_ends const*>(laws.right.get());
  return right && close_to(left->start(), right->start()) && close_to(left->end(), right->end()) ? left : nullptr;
}

// Whether the size and its slope are the same at both ends of a closed curve, on the scale of lengths along it.
bool closes_up(var_radius const& law, curve const& path) {
  QELinterval const range = path.param_range();
  // Works on a copy, as laying out the law on this curve must not change the one that will be set.
  std::unique_ptr<var_radius> const laid_out = law.copy();
  laid_out->uncalibrate();
  laid_out->set_param_range(range.start_pt(), range.end_pt());
  laid_out->calibrate(range);
  if (!close_to(laid_out->end_radius(at_start), laid_out->end_radius(at_end))) return false;
  double const speed = path.eval_deriv(range.start_pt()).len();
  // Slopes are per unit of the parameter, and dividing by the speed makes them per length: a
  // difference of 0.001 at a speed of 0.5 counts as 0.002. Above a speed of 1 the scale stays 1,
  // so that the test does not loosen, and the lower bound avoids a division by zero.
  double const scale = std::max(std::min(speed, 1.0), static_cast<double>(QELresabs));
  return std::fabs(laid_out->end_slope(at_start) - laid_out->end_slope(at_end)) / scale <= QELresabs;
}

bool closes_up(blend_laws const& laws, EDGE const* start_edge, EDGE const* end_edge) {
  // Only a blend that starts and ends on the same edge, lying on a periodic curve, has to meet
  // itself. Other cases pass untested.
  if (!start_edge || start_edge != end_edge || !start_edge->geometry()) return true;
  curve const& path = start_edge->geometry()->equation();
  if (!is_parameter_periodic(path, start_edge->curve_range(), true)) return true;
  return closes_up(*laws.left, path) && (!laws.right || closes_up(*laws.right, path));
}

// An edge that is apart from the chain between the two ends, if all of that is listed. The sizes are laid out along
// that chain, and would go on rising or falling as far as the edge.
EDGE* find_edge_off_chain(ENTITY_LIST const& edges, EDGE* start_edge, EDGE const* end_edge) {
  ENTITY_LIST chain{start_edge};
  // The list grows while it is walked, so edges are reached over any number of vertices. Only
  // listed edges are followed, so a gap in the list ends the chain.
  for (ENTITY const* link : chain) {
    for (VERTEX const* end : vertices_of(static_cast<EDGE const*>(link))) {
      for (EDGE* next : edges_around(end)) {
        if (edges.contains(next)) chain.add(next);
      }
    }
  }
  // If the end is not reached, the listed edges do not join the two ends, and there is no full
  // chain to judge the others by.
  if (!chain.contains(end_edge)) return nullptr;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (!chain.contains(edge)) return edge;
  }
  return nullptr;
}

}  // namespace

outcome api_set_tvk_blends(ENTITY_LIST const& edges, std::unique_ptr<var_radius> first_radius,
                           std::unique_ptr<var_radius> second_radius, std::unique_ptr<var_cross_section> section,
                           CURVE* calibration_curve, EDGE* start_edge, EDGE* end_edge, ENTITY* first_side,
                           ENTITY* second_side, bool first_tangent, bool second_tangent, double start_setback,
                           double end_setback, EDGE* loft_edge, double start_setback_diff, double end_setback_diff,
                           bool start_setback_diff_set, bool end_setback_diff_set, double start_stop_angle,
                           double end_stop_angle, OrvoOptions* options) {
  return api_frame(
      "api_set_tvk_blends", options,
      [&] {
        check_non_neg_length(start_setback, "setback");
        check_non_neg_length(end_setback, "setback");
        if (edges.empty()) sys_error(API_EMPTY_LIST);
        for (ENTITY const* edge : edges) check_edge(edge);
        if (calibration_curve) check_entity_types(calibration_curve, {CURVE_TYPE});
        // The two sides arrive as plain entities but must be edges if given. Null is allowed for
        // each of the five.
        for (ENTITY const* optional :
             std::initializer_list<ENTITY const*>{first_side, second_side, start_edge, end_edge, loft_edge}) {
          if (optional) check_edge(optional);
        }
        for (double difference : {start_setback_diff, end_setback_diff}) check_finite(difference, "setback difference");
        for (double angle : {start_stop_angle, end_stop_angle}) check_finite(angle, "stop angle");
        for (var_radius const* radius : {first_radius.get(), second_radius.get()}) {
          check_savable([&] { save_radius(radius); }, "radius");
        }
        check_cross_section(section.get());
      },
      [&] {
        J_api_set_tvk_blends(edges, section.get(), calibration_curve, start_edge, end_edge, first_side, second_side,
                             first_tangent, second_tangent, start_setback, end_setback, loft_edge, options);
      },
      [&]() -> outcome {
        if (!first_radius) return API_FAILED;
        // Two laws are handed over as the right one and the left one.
        blend_laws laws{std::move(first_radius), nullptr};
        // A single law is the left one, and the right stays null. With two, the second becomes the
        // left, and the first moves from its place in laws.left to the right.
        if (second_radius) laws = {std::move(second_radius), std::move(laws.left)};

        // The two simple setters below have no argument for a side, a loft edge or a section, so a
        // request with a side, a loft edge or a section that is not circular needs the full
        // setting.
        bool const plain = !first_side && !second_side && !loft_edge && (!section || section->is_circular());
        if (blend_make_simple.on() && plain) {
          if (std::optional<double> const radius = constant_radius(laws)) {
            set_const_rounds(edges, *radius, start_setback, end_setback, start_setback_diff, end_setback_diff,
                             start_setback_diff_set, end_setback_diff_set, start_stop_angle, end_stop_angle);
            return {};
          }
          if (var_rad_two_ends const* const taper = even_taper(laws)) {
            set_var_blends(edges, taper->start(), taper->end(), start_setback, end_setback, calibration_curve,
                           start_edge, end_edge, start_setback_diff, end_setback_diff, start_setback_diff_set,
                           end_setback_diff_set, start_stop_angle, end_stop_angle);
            return {};
          }
        }
        if (!closes_up(laws, start_edge, end_edge)) bl_sys_error(BL_BLEND_NPER_RAD_FCN, start_edge);
        bool const changes = laws.left->has_radius_function() || laws.left->type() == VAR_RAD_ELLIPTICAL;
        // The chain is grown from the start edge over listed edges, so the search has a meaning
        // only if both ends are given and the start is listed itself.
        if (changes && start_edge && end_edge && edges.contains(start_edge) && laws_need_a_whole_chain()) {
          if (EDGE const* const off = find_edge_off_chain(edges, start_edge, end_edge))
            bl_sys_error(BL_WRONG_INPUT, off);
        }
        set_vor_var_blends(edges, std::move(laws), section.get(), {calibration_curve, start_edge, end_edge},
                           {entity_cast<EDGE>(first_side), first_tangent},
                           {entity_cast<EDGE>(second_side), second_tangent},
                           {start_setback, start_setback_diff, start_setback_diff_set, start_stop_angle},
                           {end_setback, end_setback_diff, end_setback_diff_set, end_stop_angle}, loft_edge);
        return {};
      });
}

}  // namespace qel
