/*
 * Chamfers edges with offsets that may differ between the ends and with rounded corners, by
 * marking each smooth chain with a left and a right radius law and then fixing the blends. The
 * public call passes constant, unrounded chamfers to api_chamfer_edges; the rest go through
 * chamfer_chains, which adds edges marked earlier, handles patterns and calls tvk_chamfer_edges.
 * Marking must be complete before api_fix_blends runs. Another entry point picks the edges out of
 * a mixed list and reads each chain's sides from standard chamfers, while tvk_set_const_chamfers
 * only marks and leaves the fixing to its caller.
 */
#include "tvx/tvx_husk_api/variable_chamfers.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/one_call_blends.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_pattern/patterned_blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/radius_objects.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// The offsets of both sides at the start and end of a chain, with the corner radii of the section.
// A negative right or end size is open until completed() fills it; the left size has nothing to
// fall back on.
struct chamfer_sizes {
  double left;
  double right;
  double left_end;
  double right_end;
  double left_corner = 0.0;
  double right_corner = 0.0;

  // An open end size counts as no change, as it will be filled from the start size. Left 2 and
  // right 3 with both ends at -1 do not vary; a left end of 2.5 does.
  bool varies() const {
    return (left_end >= 0.0 && std::fabs(left_end - left) >= QELresabs) ||
           (right_end >= 0.0 && std::fabs(right_end - right) >= QELresabs);
  }
  // A blend that is zero on both sides would be passed over.
  bool zero() const { return std::max({left, left_end, right, right_end}) < QELresabs; }
  // Corner radii are compared by magnitude, so 0 and -0.5 also count as rounded.
  bool rounded() const { return std::max(std::fabs(left_corner), std::fabs(right_corner)) >= QELresabs; }

  // With a size in place of each that is left open.
  chamfer_sizes completed() const {
    chamfer_sizes sizes = *this;
    // The right size is settled first because the right end may fall back on it. Left 2 with the
    // others at -1 becomes 2 throughout; left 2 and right 3 with open ends give end sizes 2 and 3.
    if (sizes.right < 0.0) sizes.right = left;
    if (sizes.left_end < 0.0) sizes.left_end = left;
    if (sizes.right_end < 0.0) sizes.right_end = sizes.right;
    return sizes;
  }
};

// The curve along a smooth chain of edges, for as long as it takes to mark them.
class chain_path {
 public:
  explicit chain_path(ENTITY_LIST const& edges) {
    check_outcome(api_smooth_edges_to_curve(edges, along_, first_, last_));
  }
  // The destructor removes the curve from the model, so a copy would remove it a second time.
  chain_path(chain_path const&) = delete;
  chain_path& operator=(chain_path const&) = delete;
  ~chain_path() {
    if (along_) clean_up_model([this] { along_->remove(); });
  }

  CURVE* along() const { return along_; }
  EDGE* first() const { return first_; }
  EDGE* last() const { return last_; }

 private:
  CURVE* along_ = nullptr;
  EDGE* first_ = nullptr;
  EDGE* last_ = nullptr;
};

// Where two faces do not meet square to the edge, a spring runs on past the end of its edge. The slices there must be
// those of the next chamfer.
CURVE* path_between_neighbours(EDGE* edge, double reach) {
  // Without a current graph, or when the edge is not in it, there are no neighbours to ask for and
  // both tails are left out.
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const own = graph ? graph->find_edge(edge) : nullptr;
  auto const beyond = [&](blend_end end) {
    blend_edge const* const next = own ? own->continuation(end) : nullptr;
    // The flag is relative to this edge and not to the graph: it is true when the neighbour runs
    // the opposite way in the chain.
    return next ? std::optional(chain_edge{next->edge, next->sense != own->sense}) : std::nullopt;
  };
  return edge_curve_with_tails(edge, beyond(at_start), beyond(at_end), reach);
}

std::unique_ptr<var_cross_section> chamfer_section(double left_corner, double right_corner) {
  return std::make_unique<var_cross_section>(shape_rounded_chamfer, left_corner, right_corner);
}

// Expects completed sizes, since an open one would reach the length checks as a negative number.
// The path is a local so that its curve lasts until the setter has returned.
void set_chamfer_by_offsets(ENTITY_LIST const& chain, chamfer_sizes const& sizes) {
  if (sizes.zero()) bl_sys_error(BL_CHAMF_ZERO_OFFSET, chain.first());
  chain_path const path(chain);
  radius_ptr left, right;
  // The sizes are reordered here from pairs by end to pairs by side: left 1, right 2, left end 3
  // and right end 4 go in as 1, 3, 2, 4.
  check_outcome(api_make_radius_rnd_chamfer(sizes.left, sizes.left_end, sizes.right, sizes.right_end, left, right));
  check_outcome(api_set_tvk_blends(chain, std::move(left), std::move(right),
                                   chamfer_section(sizes.left_corner, sizes.right_corner), path.along(), path.first(),
                                   path.last()));
}

// ---- The chamfers of a whole graph

ENTITY_LIST edges_among(ENTITY_LIST const& graph) {
  ENTITY_LIST edges;
  for (ENTITY* entity : graph) {
    if (is_EDGE(entity)) edges.add(entity);
  }
  return edges;
}

// The smooth chain that the first of the edges belongs to.
ENTITY_LIST first_chain(ENTITY_LIST const& edges) {
  edge_chain_curve const joined = smooth_edges_to_curve(edges);
  geometry_use<CURVE> const path(joined.geometry);
  // The first edge goes in whatever the joined links hold, so the chain is never empty. The loops
  // that take chains out of a list rely on this to come to an end. The list passed in must not be
  // empty.
  ENTITY_LIST chain{edges.first()};
  for (chain_edge const& link : joined.edges) chain.add(link.edge);
  return chain;
}

// Marks each smooth chain of the edges. Standard chamfers tell which side of each is the left one.
void set_chain_by_chain(ENTITY_LIST edges, double left_range, double right_range) {
  // The standard chamfers go on all the edges before the first chain is taken, because the loop
  // reads the sides of each chain from the attribute on its first edge.
  set_const_chamfers(edges, left_range, right_range);
  while (!edges.empty()) {
    ENTITY_LIST const chain = first_chain(edges);
    auto const* const standard = find<ATTRIB_CONST_CHAMFER>(chain.first());
    double const left = standard->left_range(), right = standard->right_range();
    for (ENTITY* edge : chain) edges.remove(edge);
    // The start sizes are repeated as end sizes, so 2 and 3 go in as 2, 3, 2, 3, and the corner
    // radii keep their default of zero.
    set_chamfer_by_offsets(chain, {left, right, left, right});
    undo_conversion_from_space(chain);
  }
}

// ---- The chamfers of a list of edges

outcome check_chamfered_edges(ENTITY_LIST const& edges) {
  // The first unsuitable entity decides the outcome. Its type is tested before its faces, as
  // faces_of needs a real edge.
  for (ENTITY const* entity : edges) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) return GEOMHUSK_WRONG_ENTITY;
    if (faces_of(edge).empty()) return GEOMHUSK_NOT_ON_SOLID;
  }
  return {};
}

// The form of the section tells chamfers from other variable blends. Chamfers marked here have
// this form even when both corner radii are zero.
bool awaits_chamfer(EDGE const* edge) {
  auto const* const blend = find<ATTRIB_VOR_VAR_BLEND>(edge);
  return blend && blend->section().form() == shape_rounded_chamfer;
}

// The smooth chains through the edges, and through any others of their bodies that were marked for a chamfer earlier.
ENTITY_LIST edges_to_chamfer(ENTITY_LIST const& listed) {
  ENTITY_LIST starts = listed, all;
  for (ENTITY const* edge : listed) {
    for (EDGE* other : edges_of(get_owning_body(edge))) {
      if (awaits_chamfer(other)) starts.add(other);
    }
  }
  for (EDGE* start : starts.array<EDGE>()) {
    // An edge found in an earlier chain brought the whole of that chain with it. If A and B are
    // smoothly joined, starting at A adds both and B is then skipped.
    if (all.contains(start)) continue;
    ENTITY_LIST chain;
    check_outcome(api_smooth_edge_seq(start, chain));
    all.add(start);
    all.add(chain);
  }
  return all;
}

void chamfer_chains(ENTITY_LIST const& edges, chamfer_sizes const& sizes) {
  BODY* const body = get_owning_body(edges.first());
  ENTITY_LIST work = edges;
  suspended_patterns aside;
  // The order of the tests keeps pre_blend_pattern from running without a body or a pattern. Its
  // result also decides whether the closing pattern step runs, which needs the same lists, so they
  // are kept until then. Only the body of the first edge is asked.
  bool const patterned = body && body->contains_pattern() && pre_blend_pattern(body, work, aside.patterns, aside.seeds);
  check_outcome(tvk_chamfer_edges(edges_to_chamfer(work), sizes.left, sizes.right, sizes.left_end, sizes.right_end,
                                  sizes.left_corner, sizes.right_corner));
  if (patterned) check_outcome(post_blend_pattern(body, aside.patterns, aside.seeds));
}

}  // namespace

outcome api_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                              double right_range_end, double left_round_radius, double right_round_radius,
                              OrvoOptions* options) {
  return api_frame("api_tvk_chamfer_edges", options, [&]() -> outcome {
    // The journal entry comes before the checks, so a refused call is recorded too.
    if (journal_wanted(options)) {
      J_api_tvk_chamfer_edges(edges, left_range, right_range, left_range_end, right_range_end, left_round_radius,
                              right_round_radius, options);
    }
    if (edges.empty()) return GEOMHUSK_NO_EDGES;
    // A negative size means "like the other one". Infinite and undefined sizes mean nothing.
    for (double const size :
         {left_range, right_range, left_range_end, right_range_end, left_round_radius, right_round_radius}) {
      // This test does not depend on api_check_on(). An undefined size makes every comparison
      // false, so varies() would otherwise take it for an open or unchanged one.
      if (!std::isfinite(size)) return API_NEGATIVE_VALUE;
    }
    if (api_check_on()) {
      // Only the left size must not be negative, because the other offsets can be derived from it.
      check_non_neg_length(left_range, "length");
      for (ENTITY const* edge : edges) check_edge(edge);
    }
    chamfer_sizes const sizes{left_range,      right_range,       left_range_end,
                              right_range_end, left_round_radius, right_round_radius};
    // The right size is passed on as given here, so it may still be negative.
    if (!sizes.varies() && !sizes.rounded()) return api_chamfer_edges(edges, left_range, right_range);
    outcome const suitable = check_chamfered_edges(edges);
    if (suitable.ok()) chamfer_chains(edges, sizes);
    return suitable;
  });
}

// Every chain runs through the full range of sizes by itself: with left 1 and left end 2, two
// separate chains both go from 1 to 2. An empty list is no error here, unlike in the public call.
outcome tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, double left_range_end,
                          double right_range_end, double left_round_radius, double right_round_radius) {
  return api_frame("tvk_chamfer_edges", nullptr, [&] {
    if (edges.empty()) return;
    chamfer_sizes const sizes{left_range,      right_range,       left_range_end,
                              right_range_end, left_round_radius, right_round_radius};
    // All are marked first, so that those which meet are joined.
    for (ENTITY_LIST rest = edges; !rest.empty();) {
      ENTITY_LIST const chain = first_chain(rest);
      for (ENTITY* edge : chain) rest.remove(edge);
      set_chamfer_by_offsets(chain, sizes.completed());
    }
    check_outcome(api_fix_blends(edges));
  });
}

outcome call_tvk_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range) {
  return api_frame("tvk_chamfer_edges", nullptr, [&] {
    // Only the edges are marked, but the fixing call below gets the whole list, other entities
    // included.
    set_chain_by_chain(edges_among(edges), left_range, right_range);
    check_outcome(api_fix_blends(edges));
  });
}

outcome tvk_set_const_chamfers(ENTITY_LIST const& edges, double left_range, double right_range, double start_setback,
                               double end_setback, double start_setback_diff, double end_setback_diff,
                               bool start_setback_diff_set, bool end_setback_diff_set, double start_stop_angle,
                               double end_stop_angle) {
  return api_frame("tvk_set_const_chamfers", nullptr, [&] {
    if (edges.empty()) return;
    chain_path const path(edges);
    if (!path.along()) return;
    // A lone edge gets a curve with tails towards its neighbours; a longer chain uses the path's
    // own curve. The reach is a sum, so the later swap of sides would not alter it.
    geometry_use<CURVE> const defining(
        edges.count() == 1 ? path_between_neighbours(path.first(), left_range + right_range) : path.along());
    // The setter takes lengths and sides in space, and the right side's law first.
    double const scale = 1.0 / scale_from_space(path.first());
    double const turned = is_mirrored_in_space(path.first()) ? -scale : scale;
    // Mirroring exchanges left and right and flips the sign of the setback differences, but not of
    // the setbacks. With a scale of 2 and a mirrored body, ranges 1 and 3 become left 3 and right
    // 1, the laws get 2 for the right and 6 for the left, and a difference of 0.5 goes in as -1.
    if (turned < 0.0) std::swap(left_range, right_range);
    check_outcome(api_set_tvk_blends(
        edges, std::make_unique<var_rad_fixed_distance>(scale * right_range),
        std::make_unique<var_rad_fixed_distance>(scale * left_range), chamfer_section(0.0, 0.0), defining.get(),
        path.first(), path.last(), nullptr, nullptr, /*first_tangent=*/true, /*second_tangent=*/true,
        scale * start_setback, scale * end_setback, nullptr, turned * start_setback_diff, turned * end_setback_diff,
        start_setback_diff_set, end_setback_diff_set, start_stop_angle, end_stop_angle));
  });
}

}  // namespace qel
