/*
 * Rounds edges so that the blend reaches a given holdline, which is one curve or a set of edge
 * chains that are turned into curves. Each entry point hands api_frame its argument checks, its
 * journal call and its work. The edge form divides the edges into chains, finds the holdline of
 * each, marks the edges with a radius taken from it and then fixes the blend graph. The face form
 * sets one blend between two faces of a body and fixes that body. Marks have to be in place before
 * the fix that uses them, and the curves stay in use until the fixes are done.
 */
#include "tvx/tvx_husk_api/holdline_rounds.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/entity_setters.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/src/holdline_path.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// ---- Chains of edges

enum class at_fork { takes_first, takes_last };

// The edge that goes on smoothly from this one through the vertex; null also where the chain comes back to itself.
EDGE* next_along(EDGE* edge, VERTEX* vertex, ENTITY_LIST const& chain, at_fork choice) {
  edge_tangency_cache cache;
  EDGE* next = nullptr;
  for (EDGE* other : edges_around(vertex)) {
    if (other == edge) continue;
    // Any other edge here that is already in the chain ends it, whether it is tangent or not. This
    // is what stops the walk in get_smooth_edge_seq on a ring.
    if (chain.contains(other)) return nullptr;
    // With takes_first the loop still goes on after a match, because a later edge may be in the
    // chain already and must then end it.
    if (next && choice == at_fork::takes_first) continue;
    if (smooth_blnd_tan_edges(edge, vertex, cache, other)) next = other;
  }
  return next;
}

// Smooth edges count too. First those beyond the edge's end, then those beyond its start.
ENTITY_LIST get_smooth_edge_seq(EDGE* edge, at_fork choice) {
  ENTITY_LIST chain{edge};
  // Both ways fill the same list. On a ring the first way collects every edge, and the second
  // stops at once because its neighbour is already listed.
  for (VERTEX* const way : {edge->end(), edge->start()}) {
    EDGE* current = edge;
    VERTEX* vertex = way;
    while (EDGE* const next = next_along(current, vertex, chain, choice)) {
      chain.add(next);
      vertex = next->other_vertex(vertex);
      current = next;
    }
  }
  return chain;
}

// Falls back to the edge alone where no sequence is found, so the chain has a first edge that
// callers can rely on.
ENTITY_LIST sharp_chain(EDGE* edge) {
  ENTITY_LIST chain;
  check_outcome(api_smooth_edge_seq(edge, chain));
  if (chain.empty()) chain.add(edge);
  return chain;
}

template <class Extend>
std::vector<ENTITY_LIST> chains_among(ENTITY_LIST const& edges, bool extended, Extend const& extend) {
  std::vector<ENTITY_LIST> chains;
  for (EDGE* edge : edges.array<EDGE>()) {
    // An edge that an earlier chain took in is passed over. If A extends to A, B and C, then B and
    // C start no chains of their own.
    if (std::ranges::any_of(chains, [&](ENTITY_LIST const& chain) { return chain.contains(edge); })) continue;
    // A single periodic edge can be kept from growing into its smooth neighbours, but only under
    // the version switch and only when it is the whole request.
    bool const alone = !extended || (edges.iteration_count() == 1 && held_rings_stay_alone() && edge->periodic());
    chains.push_back(alone ? ENTITY_LIST{edge} : extend(edge));
  }
  return chains;
}

// ---- Holdlines

holdline_path path_along(ENTITY_LIST const& edges) {
  // A failed outcome raises here. A null curve does not, so those who use the path test `along`
  // themselves.
  holdline_path path;
  check_outcome(api_smooth_edges_to_curve(edges, path.along, path.first, path.last));
  return path;
}

// The holdlines of a request, each with a use of its curve for as long as they are needed.
class holdlines {
 public:
  holdlines(ENTITY_LIST const& entities, bool extended) {
    bool const curves = std::ranges::any_of(entities, is_CURVE), edges = std::ranges::any_of(entities, is_EDGE);
    for (ENTITY const* entity : entities) {
      if (!is_CURVE(entity) && !is_EDGE(entity)) bl_sys_error(BL_INCONS_HOLDLINE, entity);
    }
    // The two flags are equal when curves and edges are mixed, and also when the list is empty.
    // Both cases are refused.
    if (curves == edges) bl_sys_error(BL_NO_VALID_HOLDLINE);
    if (curves) {
      if (entities.iteration_count() > 1) bl_sys_error(BL_MULT_HOLDLINE_CURVES);
      paths_.push_back({static_cast<CURVE*>(entities.first())});
      // The destructor takes one use from each curve, so the caller's own curve is given one
      // first.
      paths_.back().along->add();
      return;
    }
    at_fork const choice = forked_holdlines_take_the_last_edge() ? at_fork::takes_last : at_fork::takes_first;
    chains_ = chains_among(entities, extended, [&](EDGE* edge) { return get_smooth_edge_seq(edge, choice); });
    for (ENTITY_LIST const& chain : chains_) paths_.push_back(path_along(chain));
  }
  holdlines(holdlines const&) = delete;
  holdlines& operator=(holdlines const&) = delete;
  ~holdlines() {
    clean_up_model([this] {
      for (holdline_path const& path : paths_) {
        if (path.along) path.along->remove();
      }
    });
  }

  // The only holdline, or the only one on the faces of the edge.
  holdline_path const& of(EDGE const* edge) const {
    // With a single holdline there is no test that it lies near the edge. With several, the edge's
    // two faces have to decide between them.
    if (paths_.size() == 1 && paths_.front().along) return paths_.front();
    holdline_path const* found = nullptr;
    for (FACE const* face : faces_of(edge)) {
      for (EDGE const* around : edges_of(face)) {
        for (std::size_t i = 0; i < chains_.size(); ++i) {
          if (!chains_[i].contains(around)) continue;
          // A second match on these faces is an error, even if it comes from the chain that was
          // found before.
          if (found) bl_sys_error(BL_NO_VALID_HOLDLINE, edge);
          found = &paths_[i];
        }
      }
    }
    if (!found || !found->along) bl_sys_error(BL_NO_VALID_HOLDLINE, edge);
    return *found;
  }

 private:
  std::vector<ENTITY_LIST> chains_;
  std::vector<holdline_path> paths_;
};

// ---- The blends

void mark_held(ENTITY_LIST const& chain, holdline_path const& held) {
  std::unique_ptr<curve> const path = held.in_space(chain.first());
  if (std::optional<QELinterval> const part = held.part_covered()) held.along->equation_for_update().limit(*part);
  // Each edge gets a radius object of its own, all built on the same placed copy of the curve.
  for (ENTITY* edge : chain) {
    check_outcome(api_set_tvk_blends({edge}, std::make_unique<var_rad_holdline>(path.get()), nullptr, nullptr,
                                     held.along, nullptr, nullptr, nullptr, nullptr, /*first_tangent=*/false,
                                     /*second_tangent=*/false));
  }
}

void fix_graph_of(EDGE* edge) {
  ENTITY_LIST graph;
  check_outcome(api_blend_graph(edge, graph));
  check_outcome(api_fix_blends(graph));
}

void blend_holdline(ENTITY_LIST const& edges, ENTITY_LIST const& held_to, bool extend_edges, bool extend_holdlines) {
  std::vector<ENTITY_LIST> const chains = chains_among(edges, extend_edges, sharp_chain);
  if (chains.empty()) bl_sys_error(BL_NO_SEQUENCES_TO_BLEND);
  holdlines const lines(held_to, extend_holdlines);
  // A trial run of the lookup: an edge without a clear holdline raises here, before any edge has
  // been marked or fixed.
  for (ENTITY_LIST const& chain : chains) lines.of(static_cast<EDGE*>(chain.first()));

  // Either each chain is fixed before the next is marked, or all are marked first and the loop at
  // the end fixes them.
  bool const one_by_one = !held_edges_are_blended_together();
  for (ENTITY_LIST const& chain : chains) {
    auto* const first = static_cast<EDGE*>(chain.first());
    mark_held(chain, lines.of(first));
    if (one_by_one) fix_graph_of(first);
  }
  // A fix may take in several chains.
  for (ENTITY_LIST const& chain : chains) {
    for (EDGE* edge : chain.array<EDGE>()) {
      // An earlier fix may have used up this edge, so is_lost is asked before the attribute is
      // looked for. An edge that has lost its mark needs no second fix.
      if (!one_by_one && !edge->is_lost() && find<ATTRIB_VOR_VAR_BLEND>(edge)) fix_graph_of(edge);
    }
  }
}

void blend_holdline_face_face(FACE* first, FACE* second, ENTITY_LIST const& held_to, bool extended,
                              opt_ref<QELposition const> help, bl_convexity convexity, OrvoOptions* options) {
  if (!first || !second || held_to.empty()) bl_sys_error(BL_WRONG_INPUT, first, second);
  BODY* const body = get_owning_body(first);
  // The blend is set on one body, so both faces must belong to the same solid.
  if (body != get_owning_body(second) || !is_solid_body(body)) bl_sys_error(BL_NOT_SAME_OWNER, first, second);
  ENTITY* const given = held_to.first();
  if (!is_EDGE(given)) {
    if (held_to.iteration_count() > 1) bl_sys_error(BL_MULT_HOLDLINE_CURVES);
    if (!is_CURVE(given)) bl_sys_error(BL_NON_EDGE_OR_CURVE_HOLDLINE, given);
  }
  auto const chain = [&] { return get_smooth_edge_seq(static_cast<EDGE*>(given), at_fork::takes_first); };
  holdline_path const held =
      is_EDGE(given) ? path_along(extended ? chain() : ENTITY_LIST{given}) : holdline_path{static_cast<CURVE*>(given)};
  if (!held.along) bl_sys_error(BL_UNABLE_TO_CREATE_CALIBRATION_CURVE, given);

  // An edge brings the placement of its body with it. A free curve has no owner to be moved with,
  // so null is passed.
  std::unique_ptr<curve> const defining = held.in_space(is_EDGE(given) ? given : nullptr);
  auto radius = std::make_unique<var_rad_holdline>(defining.get());
  check_outcome(
      api_set_ee_vr_blend(body, first, second, convexity, help, *defining, radius.get(), nullptr, nullptr, options));
  // Ownership is given up only once the blend has been set. If setting it fails, check_outcome
  // raises first and the radius is still deleted here.
  radius.release();
  check_outcome(api_fix_blends({body}));
  held.along->remove();
}

}  // namespace

outcome api_blend_holdline(ENTITY_LIST const& bl_ents, ENTITY_LIST const& hl_ents, bool find_smooth_bl,
                           bool find_smooth_hl, OrvoOptions* options) {
  return api_frame(
      "api_blend_holdline", options,
      [&] {
        check_not_empty(bl_ents);
        for (ENTITY const* edge : bl_ents) check_edge(edge);
        // This needs a second pass, since the list is read as edges here and the loop before has
        // to have checked that they are.
        for (EDGE const* edge : bl_ents.array<EDGE>()) check_blended_edge(edge);
        check_not_empty(hl_ents);
        for (ENTITY const* entity : hl_ents) check_holdline_blend_entity(entity);
      },
      [&] { J_api_blend_holdline(bl_ents, hl_ents, find_smooth_bl, find_smooth_hl, options); },
      [&] { blend_holdline(bl_ents, hl_ents, find_smooth_bl, find_smooth_hl); });
}

outcome api_blend_holdline_face_face(FACE* first, FACE* second, ENTITY_LIST const& hl_ents, bool find_smooth_hl,
                                     opt_ref<QELposition const> hlp_pos, bl_convexity convexity, OrvoOptions* options) {
  return api_frame(
      "api_blend_holdline_face_face", options,
      [&] {
        check_face(first);
        check_face(second);
        check_not_empty(hl_ents);
        for (ENTITY const* entity : hl_ents) check_holdline_blend_entity(entity);
      },
      [&] { J_api_blend_holdline_face_face(first, second, hl_ents, find_smooth_hl, hlp_pos, convexity, options); },
      [&] { blend_holdline_face_face(first, second, hl_ents, find_smooth_hl, hlp_pos, convexity, options); });
}

}  // namespace qel
