#include "blnd/blend_stage1_protoend_mitring/mitring_driver.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_cap_records.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitring_by_capping.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/open_end_mitre.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool cap_and_intersect(COEDGE* blended, ENTITY_LIST& del_list) {
  return attempt_cap_mitre(find_ffblend_attrib(blended->edge()), blended, blended->partner(), /*mitre_first=*/true,
                           /*mitre_second=*/false, del_list, nullptr);
}

// Tries each of the two blends in turn as the one to be capped. False when they are not both there.
bool mitre_by_capping(VERTEX* vertex, ENTITY_LIST const& atts, ENTITY_LIST& del_list) {
  COEDGE *first = nullptr, *second = nullptr;
  find_mitre_atts(vertex, atts, &first, &second);
  if (!first || !second) {
    QEL_TRACE(blend1_module_header, 30, "blended edges absent or unevaluated");
    return false;
  }
  ENTITY_LIST const marked_before = del_list;
  if (bulletin_block([&] { return outcome(cap_and_intersect(first, del_list) ? 0 : BL_MITRE_AWRY); }).ok()) return true;
  del_list = marked_before;
  if (!cap_and_intersect(second, del_list)) bl_sys_error(BL_MITRE_AWRY);
  return true;
}

// Whether a blend rests on another face than its edge, as where that is too narrow, or the ball of the next edge of its
// chain has rolled on to that. Chamfers that are made in turn may change their other corners, so these must have none.
bool rests_beyond_its_edge(EDGE* edge) {
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  blend_edge const* const member = blend ? current_blend_edge(edge) : nullptr;
  blend_node const* const corner = member ? member->seq->graph->nodes : nullptr;
  bool const is_held = !corner || corner->next || member->prev || member->next;
  return blend && !(is_chamfer(blend) && is_held) && std::ranges::any_of(blend->sheet_faces(), [&](FACE const* face) {
           return std::ranges::any_of(edges_of(face), [&](EDGE const* spring) {
             ATTRIB_SPRING const* const marker = find<ATTRIB_SPRING>(spring);
             return marker && marker->lateral_face() && !edge->coedge(marker->lateral_face());
           });
         });
}

// Whether the ball of an edge there has rolled on to another face, so that a blend between two faces may stand in for
// the edge's own.
bool has_rolled_on(VERTEX const* vertex, ENTITY_LIST const& atts) {
  if (std::ranges::any_of(edges_around(vertex), rests_beyond_its_edge)) return true;
  return std::ranges::any_of(atts.array<ATTRIB>(), [&](ATTRIB const* att) {
    auto const* const stand_in = entity_cast<ATT_BL_ENT_ENT>(att);
    bl_parent_seq_info const* const parent = stand_in ? stand_in->parent_seq() : nullptr;
    EDGE const* const edge = parent && parent->seq_edge ? parent->seq_edge->edge : nullptr;
    support_entity const* const first = stand_in ? stand_in->support_chain() : nullptr;
    return edge && (edge->start() == vertex || edge->end() == vertex) && first && first->next() &&
           is_FACE(first->entity) && is_FACE(first->next()->entity);
  });
}

// Whether a face beside both blends ends just there, and goes on smoothly as another, on which only one of them rests.
bool meet_at_smooth_edge(VERTEX const* vertex) {
  std::vector<EDGE*> const edges = edges_around(vertex);
  return edges.size() == 4 && std::ranges::count_if(edges, [](EDGE* edge) { return bl_edge_mid_smooth(edge); }) == 1;
}

// Whether the blend is wider there than the edge is long that bounds its face from the vertex on.
bool covers(ATTRIB_FFBLEND const* blend, EDGE const* bound, VERTEX const* vertex) {
  ffblend_geom const* const geom = blend->cached_geom();
  QELposition const end = bound->other_vertex(vertex)->position();
  return geom && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           curve const* const spring = geom->spring(side).cur();
           if (!spring || !bound->coedge(blend->side_face(side))) return false;
           QELposition const beside = spring->eval_position(spring->foot_param(end));
           return closest_point_on_edge(blend->blended_edge(), beside).distance >
                  closest_point_on_edge(blend->blended_edge(), end).distance + QELresabs;
         });
}

bool is_of_the_other_convexity(EDGE* edge, EDGE* blended) {
  edge_convexity_class const kinds[] = {blend_edge_convexity(edge), blend_edge_convexity(blended)};
  return std::ranges::count(kinds, convex_edge_class) == 1 && std::ranges::count(kinds, concave_edge_class) == 1;
}

// Whether an edge of the other convexity, as the foot of a chamfer, is too short for two blends to meet in a mitre that
// begins on it. What lies beyond, as the wall behind the chamfer, then bounds only one of them.
bool covers_an_edge_there(blend_node const* node) {
  // What older versions would make in turn lacks a part.
  if (!crossing_networks_are_made_in_turn()) return false;
  return std::ranges::any_of(edges_around(node->vertex), [&](EDGE* edge) {
    return !find_ffblend_attrib(edge) && !edge->closed() &&
           std::ranges::any_of(node->ends(), [&](blend_seq_end const& end) {
             blend_edge const* const blended = end.end ? end.seq->last : end.seq->first;
             ATTRIB_FFBLEND const* const blend = blended ? find_ffblend_attrib(blended->edge) : nullptr;
             return blend && is_of_the_other_convexity(edge, blended->edge) && covers(blend, edge, node->vertex);
           });
  });
}

template <class Test>
bool has_unmade_end(blend_node const* node, Test test) {
  return std::ranges::any_of(node->ends(), [&](blend_seq_end const& end) {
    blend_edge const* const edge = end.end ? end.seq->last : end.seq->first;
    ATTRIB_FFBLEND* const blend = edge ? find_ffblend_attrib(edge->edge) : nullptr;
    return blend && blend->n_sheet_faces() == 0 && test(blend);
  });
}

// Whether a corner there is too tight for the ball, and its blend could not be rebuilt between the neighbouring ones.
bool ends_at_unmade_corner(blend_node const* node) {
  return has_unmade_end(node, [](ATTRIB_FFBLEND* blend) { return blend->needs_reorder(); });
}

// Whether a ball there is past one of the two faces of its edge. It rests on the far edge of that, or is yet to be
// found a place there.
bool has_outgrown_a_face(blend_node const* node) {
  return has_unmade_end(node, [](ATTRIB_FFBLEND*) { return true; });
}

// False when the mitre is left unmade without an error.
bool make_mitre(VERTEX* vertex, ENTITY_LIST const& atts, ENTITY_LIST& del_list, bool& unhandled) {
  return form_standard_mitre(vertex, del_list, unhandled) || (unhandled && mitre_by_capping(vertex, atts, del_list));
}

bool make_delayed_cap(COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  blend_end const end = segment->start()->boundary() ? at_start : at_end;
  COEDGE const* capping = segment->contact(end)->capping_coed(edge_side_of_cross(end));
  if (!capping) return false;
  bool const convex = find_expblend_attrib(coedge->face())->cvxty() == bl_ed_convex;
  return bl_mitre_cap_info(coedge, end, capping->partner(), convex).do_cap();
}

}  // namespace

bool bl_do_new_mitring(blend_graph* graph, BODY* sheet, ENTITY_LIST& del_list) {
  if (!graph || !sheet) return false;
  bool all_mitred = true;
  for (blend_node const* node = graph->nodes; node; node = node->next) {
    if (ends_at_unmade_corner(node)) note_in_record(&run_record::mitres_missed);
    if (node->kind != bl_node_mitre) continue;
    ORVOExceptionCheck();
    if (bl_cap_mitre.on()) {
      form_open_end_mitre(node->vertex, sheet);
      continue;
    }
    ENTITY_LIST const& atts = *graph->all_imp_atts();
    bool unhandled = false, mitred = false;
    outcome const tried = trap_errors([&] { mitred = make_mitre(node->vertex, atts, del_list, unhandled); });
    bool const missed = tried.ok() ? !mitred : tried.error_number() == BL_MITRE_AWRY;
    if (missed &&
        (has_rolled_on(node->vertex, atts) || meet_at_smooth_edge(node->vertex) || covers_an_edge_there(node)))
      note_in_record(&run_record::mitres_missed);
    if (mitres_beside_narrow_faces_may_be_made_in_turn() && tried.error_number() == BL_MITRE_TOO_CMPLX)
      note_in_record(&run_record::mitres_missed);
    if (missed && has_outgrown_a_face(node)) note_in_record(&run_record::faces_outgrown);
    check_outcome(tried);
    if (!mitred && unhandled) return false;
    all_mitred = all_mitred && mitred;
  }
  return all_mitred && bl_do_post_mitre_processing(sheet);
}

bool bl_do_post_mitre_processing(BODY* sheet) {
  // A cap replaces the coedge for which it is made. If one is found a second time, capping it again would change
  // nothing.
  ENTITY_LIST capped;
  while (COEDGE* coedge = find_delayed_cap_coedge(sheet)) {
    if (capped.contains(coedge) || !make_delayed_cap(coedge)) return false;
    capped.add(coedge);
  }
  return true;
}

COEDGE* find_delayed_cap_coedge(BODY const* sheet) {
  for (FACE const* face : faces_of(sheet)) {
    if (!find_expblend_attrib(face)) continue;
    for (COEDGE* coedge : coedges_of(face)) {
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      if (segment && segment->delay_capping() && segment->spring() && segment->cap() &&
          (segment->start()->boundary() || segment->end()->boundary())) {
        return coedge;
      }
    }
  }
  return nullptr;
}

}  // namespace qel
