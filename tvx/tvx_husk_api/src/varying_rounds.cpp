/*
 * Marks edges with rounds whose radius moves from one value to another. Both entry points hand
 * api_frame an argument check, a journal call and the work itself. One edge gets a single law over
 * the smooth chain it lies on; several edges are sorted into one chain, and each takes its share
 * of the change by length. Straight edges ease through a cubic law, while others in a list get a
 * plain start and end radius.
 */
#include "tvx/tvx_husk_api/varying_rounds.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/radius_objects.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

void check_radii(double radius1, double radius2) {
  check_non_neg_length(radius1, "length");
  check_non_neg_length(radius2, "length");
}

// The parameter along x, and the radius along y.
bs3_curve_ptr eased_radius(double from, double to) {
  // The x values are evenly spaced, so x is 3t and the radius depends on t alone. Doubled end
  // values make the slope zero there: from 1 to 3, the radius is 1.3125 at t = 1/4 and 2 at t =
  // 1/2.
  QELposition const points[] = {{0, from, 0}, {1, from, 0}, {2, to, 0}, {3, to, 0}};
  double const knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  return bs3_curve_from_ctrlpts(3, /*closed=*/false, /*periodic=*/false, points, {}, knots);
}

void ease_round(EDGE* edge, double from, double to) {
  // Equal radii need no law. If they are also zero, the edge stays unmarked.
  if (std::fabs(from - to) < QELresabs) {
    if (from > QELresmch) check_outcome(api_set_const_rounds({edge}, from));
    return;
  }
  CURVE* along = nullptr;
  EDGE *first = nullptr, *last = nullptr;
  check_outcome(api_smooth_edges_to_curve({edge}, along, first, last));
  bool const closed = distance(first->start_pos(), last->end_pos()) < QELresabs;
  radius_ptr law;
  check_outcome(api_make_radius_spline_rad(eased_radius(from, to).get(), law, along, closed));
  check_outcome(api_set_tvk_blends({edge}, std::move(law), nullptr, nullptr, along, first, last));
  check_outcome(api_del_entity(along));
}

// The radii at the ends of a closed chain can only differ at a corner.
void begin_at_corner(edge_chain& chain) {
  // A reversed link is entered at its edge's end, so that is where a smooth neighbour is looked
  // for. If no link starts at a corner, the rotation changes nothing.
  auto const leaves_corner = [](edge_chain::link const& link) {
    return !find_next_smooth_edge(link.edge, /*at_end=*/link.reversed);
  };
  std::ranges::rotate(chain.links, std::ranges::find_if(chain.links, leaves_corner));
}

void ease_rounds(ENTITY_LIST edges, double from, double to) {
  double whole = 0.0;
  for (EDGE const* edge : edges.array<EDGE>()) whole += edge->length();
  // Guards the divisions by the whole length below, and makes an empty list a no-op.
  if (whole <= QELresmch) return;
  double done = 0.0;
  edge_chain chain = sort_edges_with_sense(edges);
  // Sorting takes the chained edges out of this by-value copy, so what is left belongs to another
  // chain.
  if (!edges.empty()) bl_sys_error(BL_WRONG_INPUT, edges.first());
  if (chain.closed && closed_chains_begin_at_corners()) begin_at_corner(chain);
  for (auto const& [edge, reversed] : chain.links) {
    // With lengths 2, 3 and 5 and radii 1 to 2, the vertices get 1, 1.2, 1.5 and 2. If the second
    // edge is reversed, it starts at 1.5 and ends at 1.2.
    double const before = std::lerp(from, to, done / whole);
    done += edge->length();
    double const after = std::lerp(from, to, done / whole);
    double const start = reversed ? after : before, end = reversed ? before : after;
    if (edge->geometry() && CUR_is_straight(edge->geometry()->equation())) {
      ease_round(edge, start, end);
    } else {
      check_outcome(api_set_var_blends({edge}, start, end));
    }
  }
}

}  // namespace

outcome api_tvk_vblend(EDGE* in_edge, double radius1, double radius2, OrvoOptions* options) {
  return api_frame(
      "api_tvk_vblend", options,
      [&] {
        check_radii(radius1, radius2);
        check_edge(in_edge);
      },
      [&] { J_api_tvk_vblend(in_edge, radius1, radius2, options); }, [&] { ease_round(in_edge, radius1, radius2); });
}

outcome api_tvk_vblend(ENTITY_LIST const& in_edges, double radius1, double radius2, OrvoOptions* options) {
  return api_frame(
      "api_tvk_vblend", options,
      [&] {
        check_radii(radius1, radius2);
        for (ENTITY const* edge : in_edges) check_edge(edge);
      },
      [&] { J_api_tvk_vblend(in_edges, radius1, radius2, options); },
      [&] {
        // A lone edge is eased even when it is curved, unlike a curved edge among several.
        if (in_edges.iteration_count() == 1) {
          ease_round(static_cast<EDGE*>(in_edges.first()), radius1, radius2);
        } else {
          ease_rounds(in_edges, radius1, radius2);
        }
      });
}

}  // namespace qel
