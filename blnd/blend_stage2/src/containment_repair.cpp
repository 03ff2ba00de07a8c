/*
 * Decides for the coedges of an intersection graph whether the faces beside them are retained or
 * discarded, and deletes wires about which it can decide nothing. fix_blend_containments hands
 * each wire to fix_wire, which takes the springs first: relations_along reads the geometry at one
 * spring, and spread carries the answer along the chain to the next branch. Graph edges that no
 * spring reaches fall to fix_containments_for_edges, which goes by the convexity of the blend.
 * Results go into the ATTRIB_INTCOED attributes of the graph's coedges, so these and the
 * ATTRIB_INTEDGE attributes must be in place beforehand.
 */
#include "blnd/blend_stage2/src/containment_repair.hpp"

#include <algorithm>

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Marched blend surfaces have normals that are good to this fraction of QELresabs only.
constexpr double blend_normal_accuracy = 0.01;
constexpr double clear_angle = 1e-4;

// For the coedges that run with a chosen one, and for those that run against it.
struct relation_pair {
  face_body_rel with, against;
};
constexpr relation_pair both(face_body_rel relation) { return {relation, relation}; }
constexpr relation_pair keeping(bool with) {
  return with ? relation_pair{face_body_retain, face_body_discard} : relation_pair{face_body_discard, face_body_retain};
}

// What to write on the blank's coedges and on the sheet's. Each pair is relative to the coedge
// from which its own spread starts.
struct spring_relations {
  relation_pair body, tool;
};

std::vector<COEDGE*> partner_ring(COEDGE* coedge) {
  std::vector<COEDGE*> ring = partners_of(coedge);
  ring.push_back(coedge);
  return ring;
}

COEDGE* real_coedge(COEDGE const* graph_coedge) {
  ATTRIB_INTCOED const* const record = find<ATTRIB_INTCOED>(graph_coedge);
  return record ? record->coedge() : nullptr;
}

void confirm(COEDGE const* graph_coedge, face_body_rel relation) {
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\tcoedge ", graph_coedge, " ", face_body_rel_name(relation), "\n");
  find<ATTRIB_INTCOED>(graph_coedge)->set_face_rel(relation, face_body_confirmed);
}

bool is_spring(EDGE const* graph_edge) {
  return find<ATTRIB_SPRING>(find<ATTRIB_INTEDGE>(graph_edge)->tool_edge()) != nullptr;
}

bool lies_along_blank_edge(EDGE const* graph_edge) { return is_EDGE(find<ATTRIB_INTEDGE>(graph_edge)->body_entity()); }

// Where all blends end in caps, these alone bound the sheet. The Boolean knows what to do along its free edges.
bool runs_along_free_edge(EDGE const* graph_edge) {
  EDGE const* const edge = find<ATTRIB_INTEDGE>(graph_edge)->tool_edge();
  return edge && edge->coedge() && !edge->coedge()->partner();
}

// The parameter on a coedge of the blank opposite the middle of the spring that runs along it.
double param_opposite(COEDGE const* spring, COEDGE const* blank, COEDGE const* blank_partner) {
  ATT_BL_SEG const* const segment = find_seg_attrib(spring);
  bool const is_ellipse = is_elliptical_edge(blank->edge());
  if (!is_ellipse && edges_opposite_a_spring_are_told_by_contacts() && segment && segment->spring()) {
    support_entity* const support = segment->support();
    blend_int const* const contact = support->request_int(spring->param_range().mid_pt(), support->reversed);
    double t = 0.0;
    COEDGE const* const found = contact ? contact->sequence_coed(entering_side, t) : nullptr;
    if (found == blank) return t;
    // Partners run opposite ways, so a contact at 0.3 on the partner lies at -0.3 on the coedge
    // asked for.
    if (found == blank_partner) return -t;
  }
  if (!is_ellipse) return coedge_mid_param(blank);
  return blank->oriented_curve()->param(coedge_mid_pos(spring), coedge_mid_param(blank));
}

bool is_convex_blend(COEDGE const* spring) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(spring->face());
  return marker && is_convex_kind(marker->cvxty());
}

// The coedge of the blank whose face the sheet would replace, beside the middle of the spring, and its partner.
struct replaced_side {
  COEDGE const *coedge, *partner;
  double t;  // on the coedge
};
replaced_side side_replaced_along(COEDGE const* spring, COEDGE const* blank, COEDGE const* blank_partner) {
  double const t = param_opposite(spring, blank, blank_partner);
  // The coedge that runs the same way as the spring is the one whose face gives way. If that is
  // the partner, the two swap and t changes sign with them.
  if (dot(coedge_mid_dir(spring), coedge_param_dir(blank, t)) > 0.0) return {blank, blank_partner, t};
  return {blank_partner, blank, -t};
}

// Whether the sheet leaves the blank beyond both faces at the edge, as at the mouth of a hole that it just comes to.
// They then go with what is between them.
bool is_past_both_faces(COEDGE const* spring, replaced_side const& side) {
  QELunit_vector const direction = coedge_mid_dir(spring);
  QELvector const axis = is_convex_blend(spring) ? -direction : direction;
  QELvector const replaced = cross(coedge_param_norm(side.coedge, side.t), direction);
  QELvector const next = cross(coedge_param_norm(side.partner, -side.t), -direction);
  double const to_next = angle_between(replaced, next, axis);
  double const to_sheet = angle_between(replaced, cross(coedge_mid_norm(spring), direction), axis);
  // Both angles start at the replaced face. With the next face at 1.0 and the sheet at 2.0, the
  // sheet is past both. At 0.5 it lies between them, and close to pi or beyond it is not counted
  // as past.
  return to_next > clear_angle && to_sheet > to_next + clear_angle && to_sheet < QEL_PI - clear_angle;
}

// Whether the sheet, which leaves the blank along one of its edges, lies on the wrong side of the face that it would
// replace.
bool is_on_wrong_side(COEDGE const* spring, replaced_side const& side) {
  auto const& [blank, blank_partner, t] = side;
  QELunit_vector const direction = coedge_mid_dir(spring);
  QELvector const twist = cross(coedge_param_norm(blank, t), coedge_mid_norm(spring));
  bool const convex = is_convex_blend(spring);
  bool const is_marched = spl_sur_of<blend_spl_sur>(spring->face()->geometry()->equation()) != nullptr;
  // Where the faces part by their angle no farther than the body is exact, only their bends tell them apart.
  double const bend = coedge_mid_cross(spring) - coedge_param_cross(blank, t);
  double const exactness = is_marched ? blend_normal_accuracy * QELresabs : QELresnor;
  // A difference in bend widens the band in which normals count as equal. A difference of 100 lets
  // them part by 50 QELresabs, if that is more than the exactness of the surface.
  bool const tangent = twist.len() < std::max(exactness, 0.5 * std::abs(bend) * QELresabs);
  bool const rises = tangent ? bend < 0.0 : dot(twist, direction) > 0.0;
  QEL_TRACE_ITEMS(blend2_module_header, 40, "\n\tcross product ", twist, " tangent ", tangent, " convex ", convex);
  QEL_TRACE(blend2_module_header, 30, "\n\tresult: %s\n", rises == convex ? "discard" : "keep");
  return rises == convex;
}

spring_relations relations_along(EDGE const* graph_edge) {
  ATTRIB_INTEDGE const* const record = find<ATTRIB_INTEDGE>(graph_edge);
  COEDGE const* const body = graph_edge->coedge();
  COEDGE const* const tool = record->tool_coedge();
  COEDGE const* const spring = real_coedge(tool);
  // The sheet continues on both sides of the spring, so all of it stays and nothing is said of the
  // blank.
  if (spring && real_coedge(tool->partner())) return {both(face_body_unknown), both(face_body_retain)};
  if (spring && real_coedge(body) && real_coedge(body->partner())) {
    replaced_side const side = side_replaced_along(spring, real_coedge(body), real_coedge(body->partner()));
    if (is_on_wrong_side(spring, side)) return {both(face_body_retain), both(face_body_discard)};
    if (is_past_both_faces(spring, side)) return {both(face_body_discard), both(face_body_discard)};
  }
  // If the record's reversal and the coedge's sense agree, the blank loses the side that runs with
  // `body`, and the sheet keeps the side that runs with `tool`. If they differ, the answer flips.
  // The two comparisons are opposite so that one face takes the other's place.
  return {keeping(record->reversed() != body->sense()), keeping(record->reversed() == tool->sense())};
}

// Null at a free end or a branch.
COEDGE* step_from(COEDGE const* coedge, bool forwards) {
  COEDGE* const onward = forwards ? coedge->next() : coedge->previous();
  // A free end doubles back onto the other coedge of the same edge. A closed edge leads to itself
  // instead, which is no end: spread then sees that it is back at the start.
  if (onward->edge() == coedge->edge() && onward != coedge) {
    QEL_TRACE(blend2_module_header, 30, "\topen end met\n\n");
    return nullptr;
  }
  // The partner runs the other way, so its link at this vertex is `previous` where ours is `next`.
  // The two lead to one edge only if no third edge comes between.
  if ((forwards ? coedge->partner()->previous() : coedge->partner()->next()) == onward->partner()) return onward;
  QEL_TRACE(blend2_module_header, 30, "\tnot a 2-edge vertex\n");
  return nullptr;
}

// Settles the start, then walks both ways until a free end, a branch or the start again. The steps
// keep the direction of travel, so `with` and `against` mean the same sides all along the chain.
void spread(COEDGE* start, relation_pair const& relations, ENTITY_LIST& unreached) {
  auto const settle = [&](COEDGE* coedge) {
    for (COEDGE const* each : partner_ring(coedge))
      confirm(each, each->sense() == coedge->sense() ? relations.with : relations.against);
    unreached.remove(coedge->edge());
  };
  settle(start);
  for (bool const forwards : {true, false}) {
    COEDGE* coedge = step_from(start, forwards);
    for (int steps = 0; coedge; coedge = step_from(coedge, forwards)) {
      if (coedge->edge() == start->edge()) {
        QEL_TRACE(blend2_module_header, 30, "\tall edges done (start met)\n\n");
        // A closed chain has been settled whole on the way forwards, so no walk backwards is
        // needed.
        return;
      }
      if (++steps > unreached.count()) sys_error(BL_GEOM_TOO_CMPLX);
      settle(coedge);
    }
  }
}

// False if nothing is known of the wire.
bool fix_wire(WIRE const* wire) {
  std::vector<EDGE*> springs = graph_edges_of(wire);
  ENTITY_LIST unreached(springs);
  for (EDGE const* edge : springs) {
    for (COEDGE const* coedge : coedges_of(edge)) {
      // The walks follow these links without testing them, so an incomplete wire is refused before
      // any of its coedges is settled.
      if (!coedge->next() || !coedge->previous()) sys_error(BL_GEOM_TOO_CMPLX);
    }
  }
  std::erase_if(springs, [](EDGE const* edge) { return !is_spring(edge); });
  // Springs that lie along a blank edge come last. Their answer may hang on angles and bends, and
  // it is used only for chains that the other springs have not reached.
  std::ranges::stable_partition(springs, [](EDGE const* edge) { return !lies_along_blank_edge(edge); });

  for (EDGE const* spring : springs) {
    if (!unreached.contains(spring)) continue;
    QEL_TRACE_ITEMS(blend2_module_header, 30, "\nspring graph edge ", spring, "\n");
    spring_relations const relations = relations_along(spring);
    spread(spring->coedge(), relations.body, unreached);
    spread(find<ATTRIB_INTEDGE>(spring)->tool_coedge(), relations.tool, unreached);
  }
  // The call stands first so that leftover edges are settled even where the wire has springs. With
  // no springs and no convexity to go by, the wire is still kept if its edges all run along free
  // edges of the sheet.
  return fix_containments_for_edges(unreached) || !springs.empty() ||
         std::ranges::all_of(unreached.array<EDGE>(), runs_along_free_edge);
}

// A convex blend cuts material away, and a concave one adds it.
face_body_rel fate_of(face_body_rel present, bool convex, bool of_blank) {
  // Unknown and retained relations stay. With a convex blend `inside` stays too and `outside`
  // goes, and otherwise it is the reverse. An antisymmetric relation stays for the blank but goes
  // for the sheet.
  bool const stays = present == face_body_unknown || present == face_body_retain ||
                     present == (convex ? face_body_inside : face_body_outside) ||
                     (present == face_body_antisymmetric && of_blank);
  return stays ? face_body_retain : face_body_discard;
}

// Nulls the pointers to a graph edge or vertex that is about to be deleted, in records that
// outlive it. `reference` chooses which pointer of the record is compared.
template <class Part>
void clear_references(ENTITY const* entity, Part* edge_face_int::*reference, Part const* part) {
  for (ATTRIB_EFINT const* attrib : attribs_of<ATTRIB_EFINT>(entity)) {
    for (ATTRIB_EFINT::side_list const& list : attrib->lists()) {
      for (edge_face_int& record : records_of(list.records)) {
        if (record.*reference == part) record.*reference = nullptr;
      }
    }
  }
}

}  // namespace

void fix_blend_containments(BODY* graph) {
  WIRE* kept = nullptr;
  for (WIRE* wire : wires_of(graph)) {
    if (fix_wire(wire)) {
      kept = wire;
      continue;
    }
    QEL_TRACE_ITEMS(blend2_module_header, 30, "Discard wire ", wire, " with no spring edges\n");
    // Unlinking needs the wire's next pointer, so it comes before the deletion. The last wire kept
    // takes over the link, or the body does while none has been kept.
    kept ? kept->set_next(wire->next()) : graph->set_wire(wire->next());
    delete_clean_wire(wire);
  }
  if (blend2_module_header.at_least(40)) debug_entity(graph, debug_file_ptr);
}

bool fix_containments_for_edges(ENTITY_LIST& edges) {
  std::optional<bool> convex;
  // The first edge whose face is marked convex or concave decides for all the others. If there is
  // none, no relation changes and the list stays as it was.
  for (ENTITY const* edge : edges) {
    ATTRIB_EXPBLEND const* const marker =
        find_expblend_attrib(entity_cast<FACE>(find<ATTRIB_INTEDGE>(edge)->tool_entity()));
    if (!marker || !(is_convex_kind(marker->cvxty()) || is_concave_kind(marker->cvxty()))) continue;
    convex = is_convex_kind(marker->cvxty());
    break;
  }
  if (!convex) return false;

  for (EDGE const* edge : edges.array<EDGE>()) {
    for (bool const of_blank : {true, false}) {
      for (COEDGE const* coedge : partner_ring(of_blank ? edge->coedge() : find<ATTRIB_INTEDGE>(edge)->tool_coedge()))
        confirm(coedge, fate_of(find<ATTRIB_INTCOED>(coedge)->face_rel(), *convex, of_blank));
    }
  }
  edges.clear();
  return true;
}

// Neighbouring edges share vertices, so these are gathered while the edges still name them and
// deleted once all edges are gone. The wire itself goes last.
void delete_clean_wire(WIRE* wire) {
  QEL_TRACE_ITEMS(blend2_module_header, 30, "kernbool/delete_clean_wire ", wire, "\n");
  ENTITY_LIST vertices;
  for (EDGE* edge : graph_edges_of(wire)) {
    vertices.add(edge->start());
    vertices.add(edge->end());
    for (COEDGE* coedge : coedges_of(edge)) coedge->lose();
    // The record belongs to the edge, so the entities it names are visited before the edge is
    // lost.
    if (ATTRIB_INTEDGE const* const record = find<ATTRIB_INTEDGE>(edge)) {
      for (ENTITY const* entity : {record->body_entity(), record->tool_entity()})
        clear_references<EDGE>(entity, &edge_face_int::graph_edge, edge);
    }
    edge->lose();
  }
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    QEL_TRACE_ITEMS(blend2_module_header, 35, "Deleting graph vertex ", vertex, "\n");
    if (ATTRIB_INTVERT const* const record = find<ATTRIB_INTVERT>(vertex)) {
      for (ENTITY const* entity : {record->body_entity(), record->tool_entity()})
        clear_references<VERTEX>(entity, &edge_face_int::graph_vertex, vertex);
    }
    vertex->lose();
  }
  wire->lose();
}

}  // namespace qel
