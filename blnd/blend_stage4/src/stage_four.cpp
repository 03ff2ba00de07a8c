#include "blnd/blend_stage4/stage_four.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1_geom/tight_turn_stops.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage2/stage_two.hpp"
#include "blnd/blend_stage4/creased_faces.hpp"
#include "blnd/blend_stage4/joint_creases.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_stage4/ridged_faces.hpp"
#include "blnd/blend_stage4/self_intersections.hpp"
#include "blnd/blend_stage4/tip_creases.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/slivers.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

constexpr char const* blend_mark = "ORIG_FFBLEND";

void collapse_short_edges(BODY const* blank) {
  ENTITY_LIST short_edges, vertices;
  detect_short_edges(blank, short_edges, QELresabs);
  replace_edge_with_tvertex(short_edges, vertices);
  for (VERTEX* vertex : vertices.array<VERTEX>()) replace_tvertex_with_vertex(vertex);
}

void fix_up_blend_faces_list(BODY const* blank, ENTITY_LIST& blend_faces) {
  for (ENTITY const* face : blend_faces) {
    if (face->is_lost() || get_owning_body(face) != blank) blend_faces.remove(face);
  }
}

// What cannot be repaired is left to the checker, since edges that seem to cross may only touch.
void repair_self_intersections(BODY* blank, ENTITY_LIST& blend_faces) {
  ENTITY_LIST intersecting;
  check_for_self_int_faces(blend_faces, intersecting);
  int count = intersecting.iteration_count();
  if (count == 0 || !blend_rbi(count, intersecting, blank)) return;
  fix_up_blend_faces_list(blank, blend_faces);
}

// The face between two blends that end beside each other may have no width at first, or in its middle.
void check_changes_past_spikes(BODY const* blank, ENTITY_LIST const& blend_faces) {
  outcome const checked = trap_errors([&] { reject_faulty_changes(blank); });
  if (checked.ok()) return;
  ENTITY_LIST beside;
  for (ENTITY const* face : blend_faces) {
    for (EDGE const* edge : edges_of(face)) beside.add(faces_of(edge));
  }
  bool are_cut_off = false;
  for (FACE* face : beside.array<FACE>()) {
    bool const is_parted = cut_through_waists(face, QELresabs);
    are_cut_off = cut_off_spikes(face, QELresabs) || is_parted || are_cut_off;
  }
  if (!are_cut_off) check_outcome(checked);
  reject_faulty_changes(blank);
}

template <class Kind>
Kind* definition_of(FACE const* face) {
  return face && face->geometry() ? spl_sur_of<Kind>(face->geometry()->equation()) : nullptr;
}

// An envelope and a surface of plane sections do not meet exactly.
void loosen_mismatched_edges(ENTITY_LIST const& blend_faces) {
  ENTITY_LIST mismatched;
  for (FACE const* face : blend_faces.array<FACE>()) {
    auto const* const own = definition_of<srf_srf_v_bl_spl_sur>(face);
    if (!own) continue;
    for (COEDGE const* coedge : coedges_of(face)) {
      FACE const* const beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
      auto const* const other = blend_faces.contains(beyond) ? definition_of<srf_srf_v_bl_spl_sur>(beyond) : nullptr;
      if (other && other->envelope() != own->envelope()) mismatched.add(coedge->edge());
    }
  }
  for (EDGE* edge : mismatched.array<EDGE>()) update_edge_tolerance(replace_edge_with_tedge(edge));
}

bool has_singular_side(surface const& shape) {
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const range = shape.range(direction);
    if (shape.singular(direction, range.start_pt()) || shape.singular(direction, range.end_pt())) return true;
  }
  return false;
}

void make_approximating_curves(ENTITY_LIST const& blend_faces, double tol) {
  constexpr double fit_fraction = 0.01;
  for (FACE const* face : blend_faces.array<FACE>()) {
    auto* const definition = definition_of<var_blend_spl_sur>(face);
    if (!definition || !QELblnd_use_approx_curves || definition->has_approximating_curves()) continue;
    if (!definition->radius_law().has_radius_function() || has_singular_side(face->geometry()->equation())) continue;
    definition->set_fitol(fit_fraction * tol);
    definition->make_approximating_curves();
  }
}

ENTITY_LIST marked_edges(BODY const* body) {
  if (!ATTRIB_GEN_NAME::any_may_exist()) return {};
  return edges_where(body, [](EDGE const* edge) { return edge->attrib() && find_named_attrib(edge, blend_mark); });
}

// The least tried, or the longest; the others that it beats outright are suspended.
ATTRIB_CONST_ROUND* choose_unmade_round(BODY const* blank) {
  ATTRIB_CONST_ROUND* best = nullptr;
  for (EDGE const* edge : marked_edges(blank).array<EDGE>()) {
    ATTRIB_CONST_ROUND* const round = find<ATTRIB_CONST_ROUND>(edge);
    if (!round || round->radius() <= QELresabs) continue;
    // Blends of one size at a vertex cut its edges to the same length, give or take their rounding.
    auto const is_longer = [&] {
      return edge->length() > static_cast<EDGE const*>(best->owner())->length() + QELresabs;
    };
    if (!best || best->attempt_count() > round->attempt_count() || is_longer()) {
      best = round;
    } else {
      round->suspend();
    }
  }
  return best;
}

// Where the edge bends more tightly than the path of the ball's centre can, the ball leaves it out.
bool ball_follows_edge(ATTRIB_CONST_ROUND* round) {
  bulletin_board const trial;
  EDGE const* const edge = round->blended_edge();
  COEDGE const* const sides[] = {side_coedge(edge, left_side), side_coedge(edge, right_side)};
  if (!sides[0] || !sides[1]) return false;
  // The rounds that have been made may have put other faces beside the edge.
  round->set_left_face(sides[0]->face());
  round->set_right_face(sides[1]->face());

  double const t = round->v_param_range().mid_pt();
  ENTITY *first = nullptr, *second = nullptr;
  QELposition centre;
  round->find_ee_ents(t, first, second, centre);
  return first && second && dot(centre - edge_param_pos(edge, t), edge_param_curv(edge, t)) < 1.0 - QELresfit;
}

// The unmade rounds along which the ball of this one rolls on smoothly, up to corners that are too tight for it. Those
// are used up by the rounds on both sides.
ENTITY_LIST rounds_rolled_along(ATTRIB_CONST_ROUND* round) {
  ENTITY_LIST edges{round->blended_edge()}, rounds{round};
  for (ENTITY* entity : edges) {
    auto* const edge = static_cast<EDGE*>(entity);
    ENTITY_LIST beyond;
    for (VERTEX* vertex : {edge->start(), edge->end()})
      add_bl_ed_of_smooth_v(vertex, edge, /*same_blend=*/true, beyond);
    for (ENTITY* next : beyond) {
      auto* const continued = find<ATTRIB_CONST_ROUND>(next);
      if (!continued || edges.contains(next) || !ball_follows_edge(continued)) continue;
      edges.add(next);
      rounds.add(continued);
    }
  }
  return rounds;
}

// A failure is rolled back, and the rounds stay unmade.
bool make_together(ENTITY_LIST attributes, BODY* blank) {
  for (ATTRIB_CONST_ROUND* round : attributes.array<ATTRIB_CONST_ROUND>()) {
    round->lift_suspension();
    // An earlier try may have let it wait for a neighbour that is not made now.
    round->set_needs_reorder(false);
  }
  return bulletin_block([&] {
           int n_failed = 0;
           BODY* const sheet = blend_stage_one(attributes, false, &n_failed);
           if (n_failed != 0 || !sheet) sys_error(BL_UNFIN_SHEET);
           BODY* const graph = blend_stage_two(sheet, blank);
           blend_stage_three(graph, sheet, blank, attributes);
           reject_faulty_changes(blank);
         })
      .ok();
}

// Whether another blend has taken a face beside the edge, as one does that is wider than the land between the two. No
// ball of the other would fit there, but for one that rests so far away that it takes all of the land.
bool has_lost_its_place(ATTRIB_CONST_ROUND const* round, ENTITY_LIST const& blend_faces) {
  return remaining_rounds_need_their_faces() &&
         std::ranges::any_of(faces_of(round->blended_edge()), [&](FACE* face) { return blend_faces.contains(face); });
}

void make_remaining_rounds(BODY* blank, ENTITY_LIST const& blend_faces, bool past_tight_corner) {
  ENTITY_LIST tried;
  while (ATTRIB_CONST_ROUND* const round = choose_unmade_round(blank)) {
    if (has_lost_its_place(round, blend_faces)) return;
    ENTITY_LIST const run = past_tight_corner ? rounds_rolled_along(round) : ENTITY_LIST{round};
    if (tried.contains(round) || !make_together(run, blank)) return;
    tried.add(round);
    note_in_record(&run_record::made_in_parts);
  }
}

// Such as a round as large as the one it would rest on, which shrinks to nothing and so is passed over by stage one.
void reject_unmade_blends(BODY const* blank) {
  for (EDGE const* edge : marked_edges(blank).array<EDGE>()) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge);
    ATTRIB_CONC_BLEND const* const concurrent = find<ATTRIB_CONC_BLEND>(edge);
    auto const size_of = [](auto const& each) { return std::max(each.blend_size(true), each.blend_size(false)); };
    if ((blend ? size_of(*blend) : concurrent ? size_of(*concurrent) : 0.0) <= QELresabs) continue;
    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (kind == convex_edge_class || kind == concave_edge_class) bl_sys_error(BL_UNFIN_SHEET, edge);
  }
}

}  // namespace

void blend_stage_four(BODY* blank, ENTITY_LIST& blend_faces, bool tolerance_changed, double tol,
                      bool past_tight_corner) {
  QEL_TRACE(blend4_module_header, 10, "blend_stage_four: \n");
  if (tolerance_changed) collapse_short_edges(blank);
  fix_up_blend_faces_list(blank, blend_faces);
  repair_self_intersections(blank, blend_faces);
  loosen_mismatched_edges(blend_faces);
  split_at_ridges(blend_faces);
  if (tight_turn_stops::forbidden()) {
    split_at_creases(blend_faces);
    lay_creases_at_joints(blend_faces);
  }
  lay_creases_at_tips(blend_faces);
  check_changes_past_spikes(blank, blend_faces);
  if (surfaces_may_have_approximating_curves()) make_approximating_curves(blend_faces, tol);
  make_remaining_rounds(blank, blend_faces, past_tight_corner);
  reject_unmade_blends(blank);
  fix_up_blend_faces_list(blank, blend_faces);
}

bool has_tight_corner(ENTITY_LIST const& ents) {
  return std::ranges::any_of(ents.array(), [](ENTITY const* entity) {
    auto* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr;
    return round && !ball_follows_edge(round);
  });
}

void add_ffblend_mark(ENTITY_LIST const& ents) {
  for (ENTITY* entity : ents) {
    if (is_EDGE(entity) && is_ATTRIB_FFBLEND(find<ATTRIB_BLEND>(entity)) && !find_named_attrib(entity, blend_mark))
      add_generic_named_attribute(entity, blend_mark, copy_on_split, keep_all_on_merge, keep_on_transform,
                                  copy_on_copy);
  }
}

void remove_ffblend_mark(BODY* body) {
  for (ENTITY* edge : marked_edges(body)) remove_generic_named_attribute(edge, blend_mark);
}

}  // namespace qel
