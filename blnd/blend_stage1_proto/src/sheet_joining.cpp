#include "blnd/blend_stage1_proto/sheet_joining.hpp"

#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

double chord_of(COEDGE const* coedge) { return distance(coedge->start()->position(), coedge->end()->position()); }

// When only one end of the two is in common, the shorter and the coedge before it must together span the longer, which
// is then cut down to match.
bool match_lengths(COEDGE* first, COEDGE* second) {
  if (same_vertex_position(first->start(), second->end()) == same_vertex_position(first->end(), second->start())) {
    return true;
  }
  COEDGE *longer = first, *shorter = second;
  if (chord_of(shorter) > chord_of(longer)) std::swap(longer, shorter);
  if (!same_point(shorter->previous()->start()->position(), longer->end()->position())) return false;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nbl_split_edge called for edge ", longer->edge(), "\n\tat pos ",
                  shorter->start()->position());
  cap_split_coedge(longer, shorter->start()->position());
  return true;
}

// Makes `to` follow `from`, at the vertex of `to`. That takes over the markers of the other vertex.
void bridge(COEDGE* from, COEDGE* to) {
  fuse_vertices(to->start(), from->end());
  aded(from, to);
}

// The two make up a face by themselves; without it, `kept` is in the face that lay beyond `going`.
void collapse_onto(COEDGE* kept, COEDGE* going) {
  if (!kept->geometry()) kept->set_geometry(going->partner()->geometry());
  kefl(going);
  refit_stray_pcurve(kept);
}

bool is_behind_spring(COEDGE const* coedge) {
  COEDGE const* const front = coedge->partner();
  return front && segment_kinds::runs_along(find_seg_attrib(front));
}

// Two neighbours of the joint, the one following the other, are joined as well if they coincide. While there are
// mitres, springs are left to `join_touching_springs`.
void zip(COEDGE* arriving, COEDGE* leaving, bool keep_arriving) {
  if (arriving == leaving || arriving->is_lost() || leaving->is_lost() || arriving->next() != leaving) return;
  if (leaving->end() == arriving->start() || !coinc(arriving, leaving)) return;
  if (is_behind_spring(arriving) && is_behind_spring(leaving) && mitres_are_to_come()) return;
  bridge(leaving, arriving);
  keep_arriving ? collapse_onto(arriving, leaving) : collapse_onto(leaving, arriving);
}

// So that no pcurve keeps the curve of the removed edge alive.
void refer_pcurves_to_own_curve(EDGE const* edge) {
  CURVE* own = edge->geometry();
  for (COEDGE* coedge : coedges_of(edge)) {
    PCURVE const* old = coedge->geometry();
    if (!old || old->index() == 0 || old->ref_curve() == own || !own->equation().has_pcur(old->index())) continue;
    bool const reversed = *old->ref_curve()->trans_curve(NULL_REF, true) == own->equation();
    if (!reversed && old->ref_curve()->equation() != own->equation()) continue;
    coedge->set_geometry(new PCURVE(own, old->index(), reversed, old->offset()));
    refit_stray_pcurve(coedge);
  }
}

// Whether the branch passes through that end of the edge; it is then made to run with the edge.
bool align_with_end(surf_surf_int& branch, EDGE const* edge, blend_end end) {
  QELposition const point = end == at_start ? edge->start_pos() : edge->end_pos();
  double t = 0.0;
  if (!branch.cur->test_point_tol(point, QELresabs, NULL_REF, t) || !in_range(&branch, point, t)) return false;
  if (branch.cur->eval_direction(t) % (end == at_start ? edge_start_dir(edge) : edge_end_dir(edge)) < 0.0)
    branch.reverse();
  return true;
}

void take_pcurves(EDGE const* edge, surf_surf_int const& branch, FACE const* first_face) {
  for (COEDGE* coedge : coedges_of(edge)) {
    pcurve const* image = (coedge->face() == first_face ? branch.pcur1 : branch.pcur2).get();
    if (image) coedge->set_geometry(new PCURVE(coedge->sense() == FORWARD ? *image : -*image));
    refit_stray_pcurve(coedge);
  }
}

// An edge that changes convexity passes through a point where its faces are tangent, and there goes over from one
// branch of their intersection to another. False when they do not intersect.
bool split_where_convexity_changes(COEDGE const* coedge) {
  EDGE* edge = coedge->edge();
  bl_ed_convexity const start_kind = bl_edge_start_convex(edge), end_kind = bl_edge_end_convex(edge);
  if (std::min(start_kind, end_kind) != bl_ed_convex || std::max(start_kind, end_kind) != bl_ed_concave) return true;

  FACE const* face = coedge->face();
  surf_surf_list const branches =
      int_surf_surf(*outward_surface(face), *outward_surface(coedge->partner()->face()), get_edge_box(edge));
  surf_surf_int const *first = nullptr, *last = nullptr;
  for (surf_surf_int& branch : records_of(branches)) {
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\ttesting curve ", or_null(branch.cur));
    if (!branch.cur) continue;
    if (!first && align_with_end(branch, edge, at_start)) {
      first = &branch;
    } else if (!last && align_with_end(branch, edge, at_end)) {
      last = &branch;
    }
  }
  if (!first || !last || !first->end_term) return branches != nullptr;

  QELposition const& point = first->end_term->term_pos;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nbl_split_edge called for edge and ssi's: edge ", edge, "\n\tstart_ssi ",
                  *first, "\n\tend_ssi ", *last, "\n\tat ", point);
  COEDGE* forward = edge->coedge()->sense() == FORWARD ? edge->coedge() : edge->coedge()->partner();
  EDGE* rest = cap_split_coedge(forward, point)->edge();
  rest->set_geometry(make_curve(*last->cur));
  rest->set_sense(FORWARD);
  take_pcurves(edge, *first, face);
  take_pcurves(rest, *last, face);
  return true;
}

}  // namespace

bool join_sheet_faces(segend* first, segend* second, ENTITY_LIST& del_list) {
  QEL_TRACE(blend1_module_header, 20, "\njoin_sheet_faces called");
  COEDGE *kept = first->cross_sh_coed, *going = second->cross_sh_coed;
  if (!kept || !going) return false;
  if (kept->edge() == going->edge()) {
    QEL_TRACE(blend1_module_header, 20, " - faces already joined");
  } else if (!join_sheet_faces_w_coeds(kept, going, del_list)) {
    return false;
  }
  if (first->tolerant() && kept->face() && kept->face()->geometry()) check_edge_error({kept->edge()}, QELresabs);
  return true;
}

bool join_sheet_faces_on_sphere(segend* first, segend* second, ENTITY_LIST& del_list) {
  COEDGE* on_sphere = second->cross_sh_coed->partner();
  COEDGE* stitched = nullptr;
  for (COEDGE* coedge : ring_of(on_sphere)) {
    if (!coedge->partner() || !coedge->partner()->face()->geometry()) continue;
    if (stitched) QEL_TRACE(blend1_module_header, 30, "\nERROR: other_face_coed already set!");
    if (!stitched) stitched = coedge;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nOther coed is ", stitched ? stitched->partner() : nullptr,
                  "\nFace to delete is ", on_sphere->face());
  if (stitched) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nThen will join ", stitched->partner()->face(), " and ",
                    first->cross_sh_coed->partner()->face());
  } else {
    QEL_TRACE(blend1_module_header, 30, "\nNothing to join");
  }

  kefl(on_sphere);
  return stitched && join_sheet_faces_w_coeds(first->cross_sh_coed, stitched, del_list);
}

bool join_sheet_faces_w_coeds(COEDGE* first, COEDGE* second, ENTITY_LIST& del_list) {
  bool const one_loop = first->loop() == second->loop();
  bool const joined = join_sheet_faces_w_coeds_different_loops(first, second, del_list);
  for (bool forward : {true, false}) {
    COEDGE* neighbour = forward ? first->next() : first->previous();
    EDGE const* edge = neighbour->edge();
    // One vertex at both ends of a curve that does not close.
    bool const shrunk = edge->start() == edge->end() &&
                        !(edge->geometry() && edge->geometry()->equation().closed() && edge->length() > QELresabs);
    if (one_loop && shrunk && neighbour != first) remove_coedge_from_loop(neighbour, &del_list);
  }
  return joined;
}

// Both coedges belong to the scaffolding, the faces without surface that close the sheet at its back:
//
//      blend face | first   scaffolding   second | blend face
//
// Bridging their ends cuts off a scaffolding face of just these two sides. Collapsing it leaves one edge between the
// blend faces. Edges next to the joint that now coincide too are zipped up in the same way.
bool join_sheet_faces_w_coeds_different_loops(COEDGE* first, COEDGE* second, ENTITY_LIST& del_list) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\njoin_sheet_faces_w_coeds called", "\n\tstart_coed ", first,
                  "\n\tend_coed ", second);
  if (same_vertex_position(first->start(), second->start()) && !same_vertex_position(first->end(), second->end()) &&
      same_vertex_position(first->end(), second->previous()->start())) {
    second = second->previous();
    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tend_coed now ", second);
  }
  if (!match_lengths(first, second)) return false;
  if (!coinc(first, second)) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nSegends do not match", "\nSurfaces are:", first->face(),
                    "\nand:", second->face());
    return false;
  }

  COEDGE *const before_first = first->previous(), *const after_first = first->next();
  COEDGE *const before_second = second->previous(), *const after_second = second->next();
  if (first->loop() == second->loop()) {
    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tnote for deletion, face ", first->face());
    add_del_att(first->face(), &del_list);
  } else if (first->face() != second->face()) {
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\taded about to delete face ", second->face());
    remove_del_att(second->face(), &del_list);
  }
  bridge(first, second);
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\tnoted for deletion, outer face ", first->face());
  add_del_att(first->face(), &del_list);
  bridge(second, first);
  collapse_onto(first, second);

  if (before_first != first && after_second != first) zip(before_first, after_second, true);
  if (after_first != first && before_second != first) zip(before_second, after_first, false);

  if (joined_edges_are_trimmed()) {
    refer_pcurves_to_own_curve(first->edge());
    trim_edge_geom(first->edge());
  }
  return split_where_convexity_changes(first);
}

}  // namespace qel
