/*
 * Tests whether an edge can carry a blend, and prepares blends and their supports so that stage
 * one can build sheet faces on them. A support that closes up without being periodic is cut half
 * way round, after which the blends that were found on it are collected again and the graph is
 * parsed anew. The graph passed in is therefore replaced, and pointers into the old one must not
 * be used after either repair. Reordering works by leaving one blend of a sequence active and
 * suspending the others. The last function only draws the state for debugging.
 */
#include "blnd/blend_stage1/src/stage_one_checks.hpp"

#include <optional>
#include <string>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/graph_building.hpp"
#include "blnd/blend_stage1_support/visual_debug.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/entity_drawing.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// Gives 0, 1 or 2: one for each side whose code asks for reordering. A forbidden pair of codes
// counts as 0 whatever the two sides say.
int sides_to_reorder(ATTRIB_FFBLEND* blend) {
  reorder_info const codes = blend->reorder();
  auto const needed = [](reorder_code code) { return code == reorder_needed || code == reorder_also_needed; };
  return codes.forbidden() ? 0 : needed(codes.left) + needed(codes.right);
}

// A face whose surface closes up without being periodic, and the parameter in which it does.
struct seam {
  FACE* face;
  int direction;
};

// The u direction is tried first, so a surface closed in both parameters is reported as closed in
// u. A missing face or a face without a surface gives no seam.
std::optional<seam> seam_of(FACE* face) {
  if (!face || !face->geometry()) return {};
  surface const& shape = face->geometry()->equation();
  for (int const direction : {u_direction, v_direction}) {
    if (shape.closed(direction) && !shape.periodic(direction)) return seam{face, direction};
  }
  return {};
}

// The cut at 0.5 lies as far from the seam as it can: on a face running from 0 to 8 it falls at 4.
// Each piece is trimmed afterwards, so that its surface no longer closes up.
void split_opposite(seam const& closed) {
  for (FACE* piece : sg_split_face_at_percent(closed.face, closed.direction == u_direction, 0.5)) trim_face(piece);
}

// Whether nothing but a seam edge leads from the end of `last` back to the start of `first`.
bool joined_by_seam(COEDGE const* first, COEDGE const* last) { return last->next()->partner() == first->previous(); }

// The side of a sequence whose support it goes all the way round.
std::optional<bool> encircled_side(blend_seq const& seq) {
  // With the version switch off, the first edge stands for both ends, so only an edge that goes
  // round by itself passes the test below.
  blend_edge const* last = sequences_of_several_edges_may_encircle_a_support() ? seq.last : seq.first;
  for (blend_side const side : {left_side, right_side}) {
    // On the encircled side the seam edge comes between the end and the start. On the other side
    // the coedges must follow one another directly.
    if (joined_by_seam(seq.first->left_coedge(side == right_side), last->left_coedge(side == right_side)) &&
        last->left_coedge(side == left_side)->next() == seq.first->left_coedge(side == left_side)) {
      return side == right_side;
    }
  }
  // The weaker test that follows asks only whether the first edge starts on a seam, so it is kept
  // from older behaviour and from sequences that start smoothly.
  if (!sequences_of_several_edges_may_encircle_a_support() || start_smooth(seq.first->left_coedge(/*right=*/false)))
    return {};
  bool in_u = false;
  for (blend_side const side : {left_side, right_side}) {
    if (sup_closed_seam(seq.first, side, in_u)) return side == right_side;
  }
  return {};
}

void forget_faces(ATTRIB_FFBLEND* blend) {
  if (!blend) return;
  blend->set_left_face(nullptr);
  blend->set_right_face(nullptr);
}

// Adds the blends of all the given edges to the attribute list and parses that list into a new
// graph. With `forget` the stored faces are cleared first, since after a cut they may name the
// wrong half.
void rebuild_graph(blend1_data& data, std::unique_ptr<blend_graph>& graph, ENTITY_LIST const& edges, bool forget) {
  for (ENTITY const* edge : edges) {
    if (forget) forget_faces(find_ffblend_attrib(edge));
    data.att_list.add(find_ffblend_attrib(edge));
  }
  graph = parse_blend_attributes(data.att_list, data.repeat_factor);
}

// An edge lies along a seam when its two coedges belong to the same loop and the face there has a
// closed, non-periodic surface.
std::optional<seam> seam_along(EDGE const* edge) {
  COEDGE const* coedge = edge ? edge->coedge() : nullptr;
  if (!coedge || !coedge->partner() || coedge->partner()->loop() != coedge->loop()) return {};
  return seam_of(coedge->face());
}

}  // namespace

void check_blend_edge(EDGE* edge, bool same_face_test) {
  COEDGE const* coedge = edge->coedge();
  // This test must come first: the next one follows the partner pointer, which an edge on a sheet
  // boundary need not have.
  if (!face_across(coedge)) bl_sys_error(BL_ON_SH_BNDRY, edge);
  // Exactly two coedges must point at each other. With three in the ring, the partner's partner is
  // the third and the edge is rejected.
  if (coedge->partner()->partner() != coedge) bl_sys_error(BL_NON_MAN_EDVERT, edge);
  // An unfinished body can be restored, and marked.
  for (FACE const* face : faces_of(edge)) {
    if (!face->geometry()) bl_sys_error(BL_FACES_NOT_SET, edge);
  }
  if (is_smooth_convexity(bl_edge_mid_convex(edge))) bl_sys_error(BL_SMOOTH_EDGE, edge);
  if (same_face_test && coedge->face() == coedge->partner()->face()) bl_sys_error(BL_ON_PROP_EDGE, edge);
}

bool holdline_blend_sequence(ENTITY_LIST const& atts) {
  for (ENTITY const* att : atts) {
    auto const* blend = entity_cast<ATTRIB_VAR_BLEND>(att);
    if (blend && blend->radius_form() == holdline) return true;
    // For this type only the left radius is looked at, and it counts only under the version
    // switch.
    auto const* between = entity_cast<ATT_BL_VR>(att);
    if (between && between->left_radius()->type() == VAR_RAD_HOLDLINE && holdlines_between_entities_count())
      return true;
  }
  return false;
}

void eradicate_bi_blend(VERTEX* vertex, ENTITY_LIST& atts) {
  ATTRIB_VBLEND* blend = find_vblend_attrib(vertex);
  if (!blend || !blend->bi_blend()) return;
  // Taken off the list before it is lost, so that later loops over the list don't meet a dead
  // attribute.
  atts.remove(blend);
  blend->lose();
}

// Chooses the blend with the most sides to reorder, the earliest winning a tie: scores 0, 2, 2
// choose the second edge. Since the best score starts at -1, a blend with score 0 can also be
// chosen, and the error is raised only when no edge of the sequence has a blend.
void preprocess_reorder_sequence(blend_seq* seq, blend1_data& data, bool move_to_end) {
  if (!seq) return;
  ATTRIB_FFBLEND* chosen = nullptr;
  int best_score = -1;
  for (blend_edge const* edge : seq->edges()) {
    eradicate_bi_blend(edge->vertex(at_start), data.att_list);
    ATTRIB_FFBLEND* blend = find_ffblend_attrib(edge->edge);
    if (!blend || sides_to_reorder(blend) <= best_score) continue;
    chosen = blend;
    best_score = sides_to_reorder(blend);
  }
  // The loop visited only start vertices. An open sequence still has its far end left, while a
  // ring without a last edge has none.
  if (seq->last) eradicate_bi_blend(seq->last->vertex(at_end), data.att_list);
  if (!chosen) bl_sys_error(BL_CANNOT_REORDER);

  for (blend_edge const* edge : seq->edges()) {
    ATTRIB_FFBLEND* blend = find_ffblend_attrib(edge->edge);
    if (blend && blend != chosen) blend->suspend();
  }
  // Removing and adding again puts the chosen blend behind all the others in the list.
  if (move_to_end) {
    data.att_list.remove(chosen);
    data.att_list.add(chosen);
  }
}

bool sup_closed_seam(blend_edge* edge, blend_side side, bool& in_u) {
  std::optional<seam> const closed = edge ? seam_of(edge->left_face(side == right_side)) : std::nullopt;
  // Set even when the answer is false: it tells how the support closes, not whether the edge lies
  // on the seam.
  in_u = closed && closed->direction == u_direction;
  if (!closed) return false;

  COEDGE const* coedge = edge->left_coedge(side == right_side);
  surface const& shape = closed->face->geometry()->equation();
  // The right coedge runs against the blend edge, so its end is where the edge starts.
  QELposition const point = side == left_side ? coedge->start_pos() : coedge->end_pos();
  double const t = side == left_side ? coedge->start_param() : coedge->end_param();
  // A point on the seam has two parameter values. The pcurve, where there is one, gives a starting
  // guess that picks between them.
  QELpar_pos const uv =
      coedge->geometry() ? shape.param(point, coedge->geometry()->equation().eval_position(t)) : shape.param(point);
  QELinterval const range = shape.range(closed->direction);
  double const value = uv[closed->direction];
  // Either end of the range is the seam: for a range from 0 to 2, values of 0 and 2 pass and 1
  // does not.
  return std::abs(value - range.start_pt()) < QELresnor || std::abs(value - range.end_pt()) < QELresnor;
}

void fix_closed_non_periodic1(blend1_data& data, std::unique_ptr<blend_graph>& graph) {
  blend_seq const* seq = graph ? graph->seqs : nullptr;
  std::optional<bool> const right = seq && seq->last ? encircled_side(*seq) : std::nullopt;
  std::optional<seam> const closed = right ? seam_of(seq->first->left_face(*right)) : std::nullopt;
  if (!closed) return;

  // The cut may cross any edge of the sequence, and every piece needs its blend.
  scoped_entity<LOP_PROTECTED_LIST> pieces(new LOP_PROTECTED_LIST);
  for (blend_edge const* edge : seq->edges()) pieces->add_ent(edge->edge);
  split_opposite(*closed);
  rebuild_graph(data, graph, pieces->list(), encircling_blends_find_their_faces_again());
}

void fix_closed_non_periodic2(blend1_data& data, std::unique_ptr<blend_graph>& graph) {
  std::vector<EDGE*> edges;
  for (ENTITY const* att : data.att_list) {
    if (EDGE* edge = entity_cast<EDGE>(att->owner())) edges.push_back(edge);
  }
  // Without a blend on a seam, the body and the graph stay as they are.
  if (std::ranges::none_of(edges, [](EDGE const* edge) { return seam_along(edge).has_value(); })) return;

  scoped_entity<LOP_PROTECTED_LIST> pieces(new LOP_PROTECTED_LIST);
  pieces->add_ent(ENTITY_LIST(edges));
  for (EDGE const* edge : edges) {
    // Asked again for each edge, because an earlier cut may already have put its two sides on
    // different faces.
    if (std::optional<seam> const closed = seam_along(edge)) {
      split_opposite(*closed);
      forget_faces(find_ffblend_attrib(edge));
    }
  }
  rebuild_graph(data, graph, pieces->list(), blends_along_a_seam_find_their_faces_again());
}

void delink_face(FACE* face) { extract_face(face); }

void show_sheet_body_and_ATT(RenderingObject* drawing, BODY* sheet, int index, ATTRIB_BLEND* att, bool show_radius) {
  constexpr debug_color cycle[] = {CYAN, RED, MAGENTA, YELLOW};
  show_entity(sheet, WHITE, drawing);
  if (!att || att->is_lost()) return;
  if (show_radius) show_blend_radius(att, drawing);

  auto const* entity_blend = entity_cast<ATT_BL_ENT>(att);
  support_entity const* first = entity_blend ? entity_blend->support_chain() : nullptr;
  if (first && first->next()) {
    show_entity(first->entity, cycle[index % 4], drawing);
    show_entity(first->next()->entity, cycle[index % 4], drawing);
  } else {
    // Without two supports to show, the owner's colour follows the attempts: 5 attempts give 5 % 4
    // = 1, which is red. A negative count is treated as 0.
    show_entity(att->owner(), cycle[std::max(att->attempt_count(), 0) % 4], drawing);
  }
  breakpoint_callback* callback = get_breakpoint_callback();
  if (drawing && callback && callback->active()) {
    constexpr int message_level = 3;
    callback->message("Blend(Blending): " + std::to_string(att->attempt_count()) + " time(s) attempted.",
                      message_level);
  }
}

}  // namespace qel
