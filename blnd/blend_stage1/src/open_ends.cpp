/*
 * Decides how blends finish at the vertices of their edges: whether an end stays open, is mitred,
 * steps on to the next blend, or leaves a gap between two sections. The answers come from the list
 * of blend attributes, the sequences of the blend graph, and the segment attributes on the coedges
 * of sheet faces. A vertex is mostly looked at through the coedge that leaves it, whose sense then
 * tells which end of the edge, or which side of the blend, is meant.
 */
#include "blnd/blend_stage1/open_ends.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// The graph keeps its own sense for an edge, so a coedge that runs against it starts where the
// edge ends in its sequence.
bool starts_at_end_of(blend_edge const& edge, COEDGE const* coedge) { return edge.sense != coedge->sense(); }

bool answer_open(bool open, char const* reason) {
  QEL_TRACE(blndtop_module_header, 30, "\n\topen_extrem ending: %s %s", open ? "TRUE" : "FALSE", reason);
  return open;
}

// Null unless the coedge lies across the blend on a cross curve.
ATT_BL_SEG const* cross_curve_segment(COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return segment && segment->cross() && !segment->cap() ? segment : nullptr;
}

// Only a face with a single loop can count as open. The cross curve must have a cap on its
// partner, and the support at its end must be reversed for at_end and not reversed for at_start.
bool sheet_is_open_at(FACE const* face, blend_end end) {
  if (!face || !face->loop() || face->loop()->next()) return false;
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
    ATT_BL_SEG const* segment = cross_curve_segment(coedge);
    return segment && !segment->new_att() && find_cap_att(coedge->partner()) &&
           segment->end()->support()->reversed != (end == at_start);
  });
}

bool crosses_on_to(intercept const& end, FACE const* face) {
  return end.coedge() && end.coedge()->partner() && end.coedge()->partner()->face() == face;
}

// Of four edges at a vertex, the one opposite, if it and the given one alone are blended. It is named as it leaves.
COEDGE const* blended_edge_ahead(COEDGE const* own, ENTITY_LIST const& atts) {
  // Walks round the vertex from both sides of the given edge. With four edges both walks arrive at
  // the same coedge; with three or five they arrive at different ones, and there is no edge
  // opposite.
  COEDGE const* const beside[] = {own->previous(), own->partner() ? own->partner()->next() : nullptr};
  if (!beside[0] || !beside[1] || !beside[0]->partner() || !beside[1]->partner()) return nullptr;
  COEDGE const* const ahead = beside[0]->partner()->previous()->partner();
  if (!ahead || ahead != beside[1]->partner()->next()) return nullptr;
  auto const blended = [&](COEDGE const* coedge) { return blended_in_list(coedge->edge(), atts) != nullptr; };
  return !blended(beside[0]) && !blended(beside[1]) && blended(ahead) ? ahead : nullptr;
}

}  // namespace

// The first case that fits decides, so the order matters: a blend on the vertex itself outweighs
// stopped and mitred ends, and these outweigh other blended edges. A vertex blend in the list
// closes the end, while one outside the list leaves it open.
bool open_extrem(EDGE* edge, blend_end end, ENTITY_LIST const& atts) {
  VERTEX* vertex = end == at_start ? edge->start() : edge->end();
  ATTRIB_BLEND const* att = find<ATTRIB_BLEND>(vertex);
  bool const blended = is_ATTRIB_VBLEND(att) || is_ATTRIB_FFBLEND(att);
  bool const listed = blended && atts.contains(att);
  QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nopen_extrem called for vertex ", vertex, " of edge ", edge,
                  "\n\tvert_blended_in_list ", listed, " vert_blended ", blended, " blend_att ", att);
  if (listed && sheet_v(vertex)) bl_sys_error(BL_ON_SH_BNDRY, vertex, edge);
  if (blended) return answer_open(!listed, "(vertex blended)");

  if (ends_short_of(vertex, edge)) return answer_open(true, "(stopped)");
  COEDGE* own = coedge_leaving(edge, vertex);
  if (own && coedge_start_mitred(own)) return answer_open(true, "(mitred)");
  // Own is left out by coedge, not by edge, so another coedge of the same edge in the fan would
  // still count. A blend that stops short of the vertex does not close the end.
  auto const other_blend = [&](COEDGE const* coedge) {
    return coedge != own && blended_in_list(coedge->edge(), atts) && !ends_short_of(vertex, coedge->edge());
  };
  return answer_open(std::ranges::none_of(fan_from(own, false).coedges, other_blend), "");
}

// Needs a sequence that ends here, at a node other than a patch. An edge with a neighbour at this
// end is never mitred in this sense, which keeps this apart from coedge_start_fuzzy_biblend.
bool coedge_start_mitred(COEDGE const* coedge) {
  blend_edge const* edge = current_blend_edge(coedge->edge());
  if (!edge) return false;
  blend_end const end = starts_at_end_of(*edge, coedge) ? at_end : at_start;
  blend_node const* node = edge->neighbour(end) ? nullptr : edge->seq->node(end);
  return node && node->kind != bl_node_patch;
}

bool coedge_start_fuzzy_biblend(COEDGE const* coedge) {
  blend_edge const* edge = current_blend_edge(coedge->edge());
  if (!edge) return false;
  blend_end const end = starts_at_end_of(*edge, coedge) ? at_end : at_start;
  return edge->neighbour(end) && edge->corner(end);
}

bool biblend_end_needs_mitring(COEDGE const* coedge, ATTRIB_BLEND const* att) {
  // Sheet faces are picked by the sense of the coedge on its edge, the first for the start and the
  // last for the end. The neighbour is sought by the sense in the sequence instead, and the two
  // may differ.
  blend_end const end = coedge->sense() == FORWARD ? at_start : at_end;
  if (!sheet_is_open_at(att->sheet_face(end == at_start ? 0 : att->n_sheet_faces() - 1), end)) return false;
  blend_edge const* edge = current_blend_edge(entity_cast<EDGE>(att->owner()));
  blend_edge const* neighbour = edge ? edge->neighbour(starts_at_end_of(*edge, coedge) ? at_end : at_start) : nullptr;
  ATTRIB_FFBLEND const* other = neighbour ? find_ffblend_attrib(neighbour->edge) : nullptr;
  // The neighbour must have its sheet already, or there is nothing to mitre against.
  return other && other->n_sheet_faces() > 0;
}

bool check_simple_bi_blend(VERTEX* vertex, EDGE* this_edge, segend const* section, ENTITY_LIST const& atts) {
  QEL_TRACE_ITEMS(blndtop_module_header, 30, "\ncheck_simple_bi_blend called for vertex ", vertex, "\n\tand this_edge ",
                  this_edge, " and segend ", *section);
  COEDGE const* own = coedge_leaving(this_edge, vertex);
  // Above a gap in the body, it has no face to lie on.
  auto const is_above_gap = [&](intercept const& end) {
    ATT_BL_SEG const* const across = find_seg_attrib(section->cross_sh_coed);
    // The side is told by address, so these lambdas must be given the section's own intercepts; a
    // copy of the left one would pass for the right.
    bool const is_left = &end == &section->left_intercept;
    return across && std::ranges::any_of(std::array{across->start(), across->end()}, [&](blend_int const* contact) {
             return contact->support()->reversed == is_left && contact->is_above_gap();
           });
  };
  auto const lies_on = [&](intercept const& end, FACE const* face) {
    return end.si_ent == face || crosses_on_to(end, face) || is_above_gap(end);
  };
  auto const changes_face = [&](intercept const& end) { return end.coedge() || is_above_gap(end); };
  intercept const& left = section->left_intercept;
  intercept const& right = section->right_intercept;
  // Both supports end here, each on a smooth edge, and the next blend lies straight ahead.
  if (COEDGE const* ahead = blended_edge_ahead(own, atts); ahead && bi_blends_may_cross_on_both_sides()) {
    // Own and ahead both leave the vertex, and so run in opposite directions. If own is forward,
    // its face is on the left, and that side goes on in the face of ahead's partner; hence the
    // swap.
    if (own->sense() == FORWARD) ahead = ahead->partner();
    return changes_face(left) && changes_face(right) && lies_on(left, ahead->face()) &&
           lies_on(right, ahead->partner()->face());
  }
  // The next blend shares a face with this one, either own's or its partner's, and own's is tried
  // first.
  bool const in_own_loop = blended_in_list(own->previous()->edge(), atts) != nullptr;
  COEDGE const* other = in_own_loop ? own->previous() : own->partner()->next();
  if (!blended_in_list(other->edge(), atts) || !other->partner()) return false;

  if (!bi_blends_tell_left_from_right()) {
    // Without sides, one contact has to step over the next edge while the other stays on the
    // shared face, and either may be the one.
    auto const steps_over = [&](intercept const& crossing, intercept const& staying) {
      return crossing.si_rel == si_on_edge && crosses_on_to(crossing, other->partner()->face()) &&
             staying.si_ent == other->face();
    };
    return steps_over(left, right) || steps_over(right, left);
  }
  // Makes other's face the left one. If own is forward and other is in its loop, they share the
  // left face and nothing changes; if other comes from the partner's loop, it lies on the right
  // and is swapped.
  if (in_own_loop != (own->sense() == FORWARD)) other = other->partner();
  return (changes_face(left) || changes_face(right)) && lies_on(left, other->face()) &&
         lies_on(right, other->partner()->face());
}

// A missing section means no gap. For a chamfer both contacts must agree, so a match on the left
// alone still leaves a gap; other blends compare the reference position only.
bool gap_needs_filling(ATTRIB_FFBLEND const* att, segend const* end_section, segend const* start_section,
                       ffsegment* before, ffsegment* after) {
  if (!end_section || !start_section) return false;
  if (gaps_are_judged_by_whole_sections()) return !segends_coincident(end_section, start_section, before, after);
  if (!is_ATTRIB_CONST_CHAMFER(att)) return !same_point(end_section->ref_pos, start_section->ref_pos);
  return !same_point(end_section->left_intercept.pos, start_section->left_intercept.pos) ||
         !same_point(end_section->right_intercept.pos, start_section->right_intercept.pos);
}

// Looks in the first loop of the sheet for a cross curve at the section's place on the spine, and
// asks whether the blend may go on over an edge at either of its ends.
bool entity_blend_needed(ffsegment const* segment, segend const* section) {
  if (!segment->sheet_face) return false;
  auto const names_edge = [](bl_ent_list const* option) { return option && is_EDGE(option->entity); };
  return std::ranges::any_of(coedges_of(segment->sheet_face->loop()), [&](COEDGE const* coedge) {
    ATT_BL_SEG const* cross = cross_curve_segment(coedge);
    return cross && same_point(cross->cross_ref_pos(), section->spine_pos) &&
           (names_edge(cross->start_next_ent()) || names_edge(cross->end_next_ent()));
  });
}

bool is_tolerant_segend(segend const* section) {
  return is_TCOEDGE(section->left_intercept.si_ent) || is_TCOEDGE(section->right_intercept.si_ent);
}

}  // namespace qel
