/*
 * Tests and topology edits on which mitring rests. The tests decide whether two springs may lead
 * into each other and find the face or curve that supports a spring. The edits remove, split and
 * join edges and loops of the sheets, or exchange edges and surfaces for tolerant or extended
 * ones. An edit has to leave coedge links, loop starts, edge ends and vertex references agreeing
 * with each other, so the neighbours are read before the first link changes.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_mitring/tolerant_intersection.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// A reversed coedge runs against its edge, so its start is the edge's end.
void set_coedge_start(COEDGE const* coedge, VERTEX* vertex) {
  coedge->sense() == FORWARD ? coedge->edge()->set_start(vertex) : coedge->edge()->set_end(vertex);
}

void set_coedge_end(COEDGE const* coedge, VERTEX* vertex) {
  coedge->sense() == FORWARD ? coedge->edge()->set_end(vertex) : coedge->edge()->set_start(vertex);
}

// The two ends are tested separately, so a closed edge on the vertex has both moved.
void repoint(std::vector<EDGE*> const& edges, VERTEX const* from, VERTEX* to) {
  for (EDGE* edge : edges) {
    if (edge->start() == from) edge->set_start(to);
    if (edge->end() == from) edge->set_end(to);
  }
}

bool on_same_face(intercept const& a, intercept const& b) {
  auto const face_of = [](intercept const& icpt) -> FACE const* {
    if (icpt.si_rel == si_in_face) return icpt.face();
    COEDGE const* coedge = support_side_coedge(icpt);
    return coedge ? coedge->face() : nullptr;
  };
  // A face that cannot be found counts as a match; only two different known faces part the
  // intercepts.
  return !face_of(a) || !face_of(b) || face_of(a) == face_of(b);
}

// Whether the face lies across the intercept's edge or, at a vertex, anywhere round that.
bool lies_beyond(intercept const& icpt, COEDGE const* coedge, FACE const* face) {
  // Relies on the coedge having a partner, which on_adjoining_faces checks before it calls.
  if (coedge->partner()->face() == face) return true;
  if (icpt.si_rel != si_at_vertex) return false;
  EDGE const* edge = coedge->edge();
  // The nearer end by parameter is taken: on an edge from 0 to 10, a parameter of 2 means the
  // start and 8 the end. A tie at 5 goes to the start.
  bool const at_start = std::fabs(icpt.edge_par - edge->start_param()) <= std::fabs(icpt.edge_par - edge->end_param());
  return std::ranges::count(faces_around(at_start ? edge->start() : edge->end()), face) > 0;
}

// Holds for an edge that is not tangent and whose convexity is opposite to that of the blend, as
// for an edge without the convex flag when `convex` is true.
bool sharp_against(EDGE const* edge, bool convex) {
  cvty const kind = compute_cache_mid_pt_cvty_info(edge).instantiate();
  return !(kind & cvty_tangent) && ((kind & cvty_convex) != 0) != convex;
}

bool on_adjoining_faces(intercept const& a, intercept const& b, bool convex) {
  if (a.si_rel == si_in_face || b.si_rel == si_in_face) return false;
  if (!springs_along_edges_must_lead_to_each_other() && (a.si_rel == si_along_edge || b.si_rel == si_along_edge))
    return true;
  COEDGE const *const ca = support_side_coedge(a), *const cb = support_side_coedge(b);
  // With no coedge or nothing across it there are no faces to compare, and the pair is let
  // through.
  if (!ca || !ca->partner() || !cb || !cb->partner()) return true;

  if (!springs_may_be_parted_by_sharp_edges()) {
    return ca->partner()->face() == cb->face() ||
           (either_spring_may_lead_to_the_other() && cb->partner()->face() == ca->face());
  }
  // Each face must be reachable over the other spring's edge. Failing that, the springs may still
  // be parted, but only if both edges are sharp against the blend.
  if (lies_beyond(a, ca, cb->face()) && lies_beyond(b, cb, ca->face())) return true;
  return sharp_against(ca->edge(), convex) && sharp_against(cb->edge(), convex);
}

void give_own_curve(COEDGE* coedge, curve const* path, bool reversed) {
  if (!path) return;
  // The path belongs to the intersection record, so a copy is negated and not the path itself. The
  // cast below requires that the edge has already been made tolerant.
  std::unique_ptr<curve> const copy = path->make_copy();
  if (reversed) copy->negate();
  static_cast<TCOEDGE*>(coedge)->set_3D_curve(make_curve(*copy));
}

}  // namespace

bool is_spring_edge(EDGE const* edge) {
  bool const spring = find_spring_attrib(edge) != nullptr;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tis_spring_edge returning ", spring, " for edge ", edge);
  return spring;
}

bool is_valid_edge_curve(EDGE const* edge) { return edge->geometry() && !edge->geometry()->equation().undefined(); }

// An undefined curve is refused before `not_spring` is set, so that flag has a meaning only once
// this test is passed. An edge with no curve at all is not refused here but counts as no spring.
bool is_valid_mitre_spring(COEDGE const* coedge, bool& not_spring) {
  EDGE const* edge = coedge->edge();
  if (edge->geometry() && !is_valid_edge_curve(edge)) return false;
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  not_spring = !edge->geometry() || !((segment && segment->spring()) || is_spring_edge(edge));
  return sides_without_a_spring_may_be_mitred() || !not_spring;
}

COEDGE* support_side_coedge(intercept const& icpt) {
  COEDGE* coedge = icpt.coedge();
  return !coedge || icpt.stays_in_face ? coedge : coedge->partner();
}

bool intercepts_mitre_compatible(intercept const& a, intercept const& b, bool convex, bool same_face) {
  for (intercept const* icpt : {&a, &b}) {
    if (icpt->si_rel == si_unknown || icpt->si_rel == si_out_face) return false;
  }
  return same_face ? on_same_face(a, b) : on_adjoining_faces(a, b, convex);
}

// The segment's support is asked first. If it is neither face nor edge, or has no lateral face,
// the spring attribute of the edge decides.
FACE* find_support_face(COEDGE const* coedge, EDGE const* blended_edge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (segment && (is_FACE(segment->support()->entity) || is_EDGE(segment->support()->entity))) {
    if (FACE* face = segment->support()->lateral_face()) return face;
  }
  ATTRIB_SPRING const* spring = find_spring_attrib(coedge->edge(), blended_edge);
  return spring ? spring->lateral_face() : nullptr;
}

std::unique_ptr<curve> find_support_spring(COEDGE const* coedge, bool use_start) {
  if (!coedge) return nullptr;
  ATTRIB_EXPBLEND const* marker = find_expblend_attrib(coedge->face());
  ATTRIB_BLEND const* blend = marker ? marker->imp_blend() : nullptr;
  ATT_BL_SEG const* corner = find_seg_attrib(use_start ? coedge->start() : coedge->end(), blend);
  bl_point_curve const* spring = corner ? corner->support()->point_curve.get() : nullptr;
  if (!spring) return nullptr;
  if (spring->cur()) return spring->cur()->make_copy();
  // A spring that has shrunk to a point still yields a curve, a degenerate one at the start of its
  // range, so null means that no spring was recorded.
  return std::make_unique<degenerate_curve>(spring->eval_position(spring->param_range().start_pt()));
}

// Shrinks the edge to one of its vertices and takes it out of all the loops it lies in. The vertex
// named by `remove_start` goes, and the other edges that met there are drawn to the kept one.
void collapse_coedge(COEDGE* coedge, bool remove_start) {
  EDGE* const edge = coedge->edge();
  VERTEX* const going = remove_start ? coedge->start() : coedge->end();
  VERTEX* const kept = edge->other_vertex(going);
  // The neighbour at the kept end: if the start goes, the end stays, and the next coedge sets out
  // from there. The kept vertex may refer to the edge that is going and is given this one instead.
  EDGE* const staying = (remove_start ? coedge->next() : coedge->previous())->edge();
  // Both lists are gathered while the links are still whole; afterwards the edges and coedges
  // could no longer be found by walking.
  std::vector<EDGE*> const edges = edges_around(going);
  std::vector<COEDGE*> const ring = coedges_of(edge);

  for (COEDGE* member : ring) {
    cap_link(member->previous(), member->next());
    // A loop that starts at a coedge about to go must be given another start first.
    if (member->loop() && member->loop()->start() == member) member->loop()->set_start(member->next());
  }
  kept->replace_edge(edge, staying);
  // On a closed edge both ends are one vertex, which then has to stay.
  if (going != kept) {
    repoint(edges, going, kept);
    going->set_edge(nullptr);
    going->lose();
  }
  edge->set_coedge(nullptr);
  edge->lose();
  for (COEDGE* member : ring) member->lose();
}

// A neighbour with a curve must keep its ends, so the collapse needs one without. If the next has
// a curve, the start goes and the previous edge is stretched; otherwise the end goes and the next
// edge is. With curves on both sides nothing is changed.
bool delete_sheet_coedge(COEDGE* coedge) {
  bool const next_has_curve = coedge->next()->edge()->geometry() != nullptr;
  if (next_has_curve && coedge->previous()->edge()->geometry()) return false;
  collapse_coedge(coedge, next_has_curve);
  return true;
}

// Each blend tapers to a point, where its loop turns. The two points become one vertex, at which each loop goes over
// into the other:
//
//     before_own   --> own          becomes     before_own   --> other
//     before_other --> other                    before_other --> own
bool mitre_pointy_ends(segend* this_segend, segend* other_segend) {
  // An end is pointy when its left and right intercepts name the same sheet coedge. Only the other
  // segend is tested; this one is expected to be pointy already.
  if (other_segend->left_intercept.sheet_coed != other_segend->right_intercept.sheet_coed) {
    QEL_TRACE(blend1_module_header, 30, "\nOnly one end pointy in mitre_sheet_end - bad news");
    return false;
  }
  COEDGE *const own = this_segend->left_intercept.sheet_coed, *const other = other_segend->left_intercept.sheet_coed;
  if (!own || !other) return false;
  VERTEX *const kept = own->start(), *const going = other->start();
  if (kept == going) {
    QEL_TRACE(blend1_module_header, 30, "\nPointy ends already share vertex - nothing more to do");
    return true;
  }

  QEL_TRACE(blend1_module_header, 30, "\nPointy ends must be coalesced");
  // Both predecessors are read before the first link is made, since linking overwrites them.
  COEDGE *const before_own = own->previous(), *const before_other = other->previous();
  cap_link(before_own, other);
  cap_link(before_other, own);
  // Only these two coedges met at the vertex that goes; the other pair is at the kept one already.
  set_coedge_start(other, kept);
  set_coedge_end(before_other, kept);
  // Blend attributes have to leave the vertex before it is lost.
  for (ATTRIB_BLEND* att : attribs_of<ATTRIB_BLEND>(going)) att->move(kept);
  going->lose();

  // Crossing the links within one loop cuts it in two. In a ring of own, x, other, y, the
  // predecessors are y and x, and the new links leave the rings own, x and other, y. Between two
  // different loops the same crossing makes one.
  if (before_own->loop() == other->loop()) {
    cap_split_face(before_own, own, false);
    QEL_TRACE(blend1_module_header, 30, "\nLoops have been split");
    return true;
  }
  // Taken before the join, after which the coedge may belong to a different face. A face left with
  // no loop is removed.
  FACE* const face = other->face();
  cap_join_loops(before_own, other, false);
  if (!face->loop()) remove_face(face);
  QEL_TRACE(blend1_module_header, 30, "\nLoops have been joined");
  return true;
}

// Splits the edge at the start of `other`. The old edge keeps the first part, up to the new
// vertex, and a new edge takes the rest. The coedge must have a partner, and `other` must run the
// same way as the edge, as the parameter curves are taken over from it and its neighbours.
void bl_split_edge(COEDGE* coedge, COEDGE const* other) {
  QELposition const point = other->start()->position();
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nbl_split_edge called for coedge ", coedge, " and other coedge ", other,
                  "\n\tat pos ", point);
  EDGE* const edge = coedge->edge();
  COEDGE* const forward = coedge->sense() == FORWARD ? coedge : coedge->partner();
  COEDGE* const backward = forward->partner();

  auto* vertex = new VERTEX(new APOINT(point));
  // Made before the old edge is shortened, because it takes over that edge's end. Both parts share
  // the curve and its sense.
  auto* piece = new EDGE(vertex, edge->end(), edge->geometry(), edge->sense());
  edge->set_end(vertex);
  vertex->set_edge(edge);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nnew_v ", vertex, "\nnew_e ", piece);

  auto* new_forward = new COEDGE(piece, FORWARD, forward, forward->next());
  // Running backwards, the new part comes first, so its coedge goes in before `backward`, while on
  // the forward side it follows.
  auto* new_backward = new COEDGE(piece, REVERSED, backward->previous(), backward);
  new_forward->set_loop(forward->loop());
  new_backward->set_loop(backward->loop());
  // `other` leaves the split point along the new part, and the coedge before it arrives there
  // along the old one. On the far side the partner matches the new part and the coedge after it
  // the old.
  new_forward->set_geometry(other->geometry());
  new_backward->set_geometry(other->partner()->geometry());
  forward->set_geometry(other->previous()->geometry());
  backward->set_geometry(other->partner()->next()->geometry());
  QEL_TRACE(blend1_module_header, 40, "\nbl_split_edge ending:");
}

void move_adjedge_param(VERTEX* vertex) {
  for (ATTRIB_ADJEDGE* adjacent : attribs_of<ATTRIB_ADJEDGE>(vertex)) {
    EDGE const* edge = adjacent->edge();
    if (!edge || !edge->geometry()) continue;
    // The edge's parameter is the curve's with its sign changed if the edge is reversed. A stored
    // 3 goes in as the guess -3, and an answer of -3.2 is stored as 3.2.
    double const sense = edge->sense() == REVERSED ? -1.0 : 1.0;
    adjacent->set_edge_param(sense *
                             edge->geometry()->equation().param(vertex->position(), sense * adjacent->edge_param()));
  }
}

COEDGE* bl_replace_edge_with_tedge(COEDGE* coedge, tolerant_surf_surf_int const* tssi) {
  // Read before the edge is replaced. The caller gets back the coedge that runs the same way as
  // the one passed in and must go on with that.
  relative_sense const sense = coedge->sense();
  TEDGE* const edge = replace_edge_with_tedge(coedge->edge());
  COEDGE* const replacement = edge->coedge()->sense() == sense ? edge->coedge() : edge->coedge()->partner();
  give_own_curve(replacement, tssi->get_first_curve(), false);
  // The partner runs the other way, so its curve is negated. The tolerance is updated after both
  // coedges have their curves.
  give_own_curve(replacement->partner(), tssi->get_second_curve(), true);
  update_edge_tolerance(edge);
  return replacement;
}

void replace_face_geometries(FACE const* face, SURFACE const* old_surface, SURFACE* new_surface) {
  std::vector<FACE*> faces = faces_of(get_owner(face));
  // All are chosen first: the old surface goes with its last face.
  std::erase_if(faces, [old_surface](FACE const* candidate) {
    // Faces match by the same surface object or by an equal equation, so separate copies of the
    // old surface are replaced too. Faces without a surface are passed over.
    SURFACE const* own = candidate->geometry();
    return !own || (own != old_surface && own->equation() != old_surface->equation());
  });
  for (FACE* chosen : faces) chosen->set_geometry(new_surface);
}

// The face itself is changed last, since its old surface is still needed to find the matching
// faces of the sheet. Its sense becomes forward, whatever it was before, so its normal is that of
// the extended surface.
void adopt_extended_surface(FACE* face, surface const& extended, FACE const* sheet_face) {
  SURFACE* const replacement = make_surface(extended);
  replace_attrib(replacement, face->geometry());
  replace_face_geometries(sheet_face, face->geometry(), replacement);
  face->set_geometry(replacement);
  face->set_sense(FORWARD);
}

}  // namespace qel
