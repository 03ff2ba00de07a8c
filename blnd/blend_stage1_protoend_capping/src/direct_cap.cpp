/*
 * Closes the open side of a blend sheet with one cap face on the surface of a face of the blank. A
 * caller finds the line in which two faces meet, or takes an edge of the base, and turns it into
 * rim edges. These are made first, since linking, recording and tolerance matching all work
 * through the edge that make creates. add_cap_face then threads both sides of the rim into the
 * loops, and the records on the outer sides tell where the boundary meets the other faces.
 */
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"

#include <algorithm>

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/src/edge_lines.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// Reads back what set_crossing_relations writes: surf_inside comes first when the curve runs along
// the first normal crossed with the second.
bool runs_along_normals(surf_surf_int const& line) { return line.left_surf_rel[0] == surf_inside; }

// The short way round, on a periodic curve.
bool param_rises(curve const& path, QELposition const& from, QELposition const& to) {
  // With a period of 10, going from 9 to 1 rises, since 1 is taken as 11; going from 1 to 9 falls,
  // since 9 is taken as -1.
  double const start = path.param(from);
  return nearest_periodic(path.param(to), path.param_period(), start) > start;
}

// The crossing sits at the vertex where `leaving` starts, so the coedge before it in the loop is
// the one that enters there.
face_face_list crossing_in_corner(COEDGE* leaving, double param, tangency direction) {
  auto crossing = std::make_unique<face_face_int>(param, nullptr, leaving, cont_on, direction);
  crossing->int_point = leaving->start()->position();
  crossing->entering = leaving->previous();
  crossing->entering_param = edge_param_at_end(crossing->entering);
  crossing->leaving_param = edge_param_at_start(leaving);
  return crossing;
}

}  // namespace

std::unique_ptr<surface> working_surface(FACE const* face) { return outward_surface(face); }

double get_tolerance(COEDGE const* coedge) { return std::max(2.0 * coedge->get_tolerance(), QELresabs); }

// Without check_range, a point on the curve beyond the ends of the edge counts too. An edge
// without a curve gives false.
bool is_on_edge(QELposition const& position, EDGE const* edge, bool check_range) {
  if (!edge || !edge->geometry()) return false;
  QELposition foot;
  double const t = edge->geometry()->equation().point_perp(position, foot);
  return same_point(position, foot) && (!check_range || pt_on_edge(position, t, edge));
}

VERTEX* vertex_nearer_to(COEDGE const* coedge, EDGE const* edge) {
  // Positive when the point is nearer to the start of the edge. For an edge from 0 to 10, coedge
  // ends at 2 and 4 lean 60 and 20, which gives the start; ends at 2 and 7 lean 60 and -40, which
  // gives null, as does a tie.
  auto const lean = [&](VERTEX const* end) {
    return distance_sq(end->position(), edge->end_pos()) - distance_sq(end->position(), edge->start_pos());
  };
  if (lean(coedge->start()) * lean(coedge->end()) <= 0.0) return nullptr;
  return lean(coedge->start()) > 0.0 ? edge->start() : edge->end();
}

intercept intercept_of(COEDGE const* open, blend_end end) {
  // The attribute goes by the ends of the edge, so the start of a reversed coedge asks for at_end.
  return find_intercept_att(open->edge())->intercept_at((end == at_start) != open->sense() ? at_start : at_end);
}

void move_end(EDGE* edge, VERTEX* vertex, QELposition const& position) {
  if (edge->start() != vertex && edge->end() != vertex) sys_error(BL_INTERNAL_ERR);
  vertex->set_geometry(new APOINT(position));
  // The old range ends at the former position, so it must not outlive the move. The curve stays,
  // hence the new position has to lie on it.
  edge->set_param_range(NULL_REF);
}

void reset_curve_limits(surf_surf_int& line) {
  curve& path = *line.cur;
  if (!path.periodic() || !line.start_term || !line.end_term) return;
  double const start = path.param(line.start_term->term_pos);
  double const end = path.param(line.end_term->term_pos);
  // With a period of 10, a start at 8 and an end at 3 give the range 8 to 13. Terminators that
  // coincide leave the curve whole.
  if (std::fabs(end - start) > QELresnor) path.limit({start, end < start ? end + path.param_period() : end});
}

void check_ssint_trimmed(surf_surf_int& line) {
  if (!is_intcurve(line.cur.get())) return;
  QELinterval common = line.cur->param_range();
  for (pcurve const* image : {line.pcur1.get(), line.pcur2.get()}) {
    // A curve over 0 to 10 with images over 1 to 9 and 0 to 8 is cut to 1 to 8. Periodic images
    // set no bound, and an empty overlap changes nothing.
    if (image && !image->periodic()) common &= image->param_range();
  }
  if (!common.empty() && line.cur->param_range().length() > common.length() + QELresnor) line.cur->limit(common);
}

surf_surf_list do_ssi_and_pick_reqd_piece(FACE const* first, FACE const* second, QELposition const& position,
                                          bool transversal_only, VERTEX const* reach) {
  std::unique_ptr<surface> const own = working_surface(first);
  // The box bounds the search for the line, so it must take in the position even where that lies
  // outside the face. A torus is searched whole.
  QELbox box = (SUR_is_torus(*own) ? own->bound() : get_face_box(first)) | position;
  if (reach && direct_caps_reach_to_the_vertex()) box |= reach->position();
  return get_required_ssi(int_surf_surf(*own, *working_surface(second), box), [&](surf_surf_int& line) {
    if (transversal_only && line.int_type != int_normal) return false;
    // Limiting comes before the test, so that the point is tried against the piece that will be
    // returned.
    reset_curve_limits(line);
    return line.cur->test_point_tol(position);
  });
}

void set_edge_geom(COEDGE* coedge, surf_surf_int const& line, bool convex) {
  // A concave blend meets its cap in a convex edge, which runs along the cross product of the normals.
  bool const against_line = runs_along_normals(line) == convex;
  coedge->edge()->set_geometry(make_curve(*line.cur));
  // The edge's sense makes up for the coedge's: if the coedge must run against the line and is
  // itself reversed, the edge is forward.
  coedge->edge()->set_sense(against_line != coedge->sense());
  // The parameter curves on both sides belong to the replaced curve. Only this coedge gets a new
  // one here.
  coedge->set_geometry(nullptr);
  coedge->partner()->set_geometry(nullptr);
  sg_add_pcurve_to_coedge(coedge);
}

void rim_edge::make(VERTEX* from, VERTEX* to, bool convex) {
  curve const& path = line_ ? *line_->cur : along_->edge()->geometry()->equation();
  relative_sense sense = FORWARD;
  if (!line_) {
    // The rim runs against the base's coedge, so a forward coedge on a forward edge gives a
    // reversed rim edge.
    sense = along_->edge()->sense() == along_->sense();
  } else if (line_->int_type == int_normal) {
    sense = runs_along_normals(*line_) != convex;
  } else {
    // Where the surfaces are tangent their normals have no usable cross product, so the short way
    // between the vertices decides.
    sense = !param_rises(path, from->position(), to->position());
  }
  edge_ = new EDGE(from, to, make_curve(path), sense);
  new COEDGE(edge_, FORWARD);
  new COEDGE(edge_, REVERSED);
}

void rim_edge::record(face_face_list start, face_face_list end) const {
  new ATT_CAP_INFO(outer(), other_, /*univex=*/false, /*external=*/true, nullptr, 0, std::move(start), std::move(end),
                   /*sense=*/true);
}

face_face_list rim_edge::crossing_at_end(blend_end end, containment beyond) const {
  // The outer coedge runs with the base's coedge and against its partner. The partner therefore
  // leaves the corner at the end, and enters the one at the start, where its successor leaves.
  COEDGE* const partner = along_->partner();
  face_face_list crossing =
      crossing_in_corner(end == at_start ? partner->next() : partner,
                         end == at_start ? along_->start_param() : along_->end_param(), tang_against);
  (end == at_start ? crossing->before : crossing->after) = beyond;
  return crossing;
}

// Asks on_line_ and not line_, because record_intersection gives line_ away.
void rim_edge::record_from_corner(blend_end corner_end, QELposition const& point) const {
  double const t = closest_point_on_edge(along_->edge(), point).param;
  // Beyond the end of the base's edge there is no coedge to run along.
  auto stop = std::make_unique<face_face_int>(by_sense_of(along_, t), nullptr, on_line_ ? nullptr : along_->partner(),
                                              cont_on, tang_against);
  stop->int_point = point;
  stop->entering_param = stop->leaving_param = t;
  (corner_end == at_start ? stop->after : stop->before) = cont_unknown;
  face_face_list corner = crossing_at_end(corner_end, cont_unknown);
  corner_end == at_start ? record(std::move(corner), std::move(stop)) : record(std::move(stop), std::move(corner));
}

void rim_edge::record_corner(blend_end end, COEDGE* leaving, containment beyond, tangency direction) const {
  face_face_list corner =
      crossing_in_corner(leaving, end == at_start ? outer()->start_param() : outer()->end_param(), direction);
  // The side of the crossing on which the edge itself lies is inside the other face; `beyond`
  // describes the far side.
  corner->before = end == at_start ? beyond : cont_in;
  corner->after = end == at_start ? cont_in : beyond;
  end == at_start ? record(std::move(corner), nullptr) : record(nullptr, std::move(corner));
}

void rim_edge::record_whole(bool continues_at_start) const {
  record(crossing_at_end(at_start, continues_at_start ? cont_in : cont_unknown),
         crossing_at_end(at_end, continues_at_start ? cont_unknown : cont_in));
}

void rim_edge::record_intersection(FACE* cap, bool convex, bool with_pcurves) {
  if (!line_) {
    line_ = std::make_unique<surf_surf_int>(outer()->oriented_curve());
    if (cap_edge_convexity(along_->edge()) & cvty_tangent) {
      set_tangent_relations(*line_);
    } else {
      // The record's curve follows the outer coedge. For a convex rim the inner one runs along the
      // crossed normals, so the outer one runs against them.
      set_crossing_relations(*line_, !convex);
    }
    if (with_pcurves && is_SPLINE(cap->geometry())) line_->pcur1 = pcurve_of(along_, false);
    // The partner runs against the curve, so its copy is negated, while that of the base's coedge
    // is taken as it is.
    if (with_pcurves && is_SPLINE(other_->geometry())) line_->pcur2 = pcurve_of(along_->partner(), true);
  }
  check_ssint_trimmed(*line_);
  // This empties line_, so make has to come first.
  new ATTRIB_FACEINT(cap, other_, std::move(line_));
}

void rim_edge::match_tolerance(COEDGE const* like) {
  // get_tolerance never goes below QELresabs, so an exact edge stays just under this limit.
  bool const loose = is_TEDGE(like->edge()) || get_tolerance(like) > QELresabs + QELresmch;
  if (direct_caps_are_measured()) {
    COEDGE* coedge = inner();
    ENTITY_LIST unused;
    if (loose || is_TVERTEX(edge_->start()) || is_TVERTEX(edge_->end())) check_replace_tolerant(coedge, unused);
    // The replacement may have put another edge under the coedge, so it is read again from there.
    edge_ = coedge->edge();
  } else if (loose && direct_caps_are_as_tolerant_as_their_neighbour()) {
    TEDGE* const tolerant = replace_edge_with_tedge(edge_, get_tolerance(like));
    tolerant->set_update(false);
    edge_ = tolerant;
  } else if (loose) {
    edge_ = replace_edge_with_tedge(edge_);
  }
}

// The outer sides of the rim take the place of the open coedges, which go over to the loop of the cap:
//
//     before --> taken --> after     becomes     before --> outer sides of the rim --> after
//                                                taken --> inner sides of the rim --> taken      (the cap)
FACE* add_cap_face(BODY* sheet, FACE* base, std::vector<COEDGE*> const& taken, std::vector<rim_edge const*> const& rim,
                   surface const* extrapolation) {
  // The neighbours are read before any relinking, which would overwrite them. Both `taken` and
  // `rim` must hold at least one entry.
  LOOP* const outer_loop = taken.front()->loop();
  COEDGE* const outer_before = taken.front()->previous();
  COEDGE* inner = taken.back();
  COEDGE* outer = taken.back()->next();
  // The inner chain grows forwards and the outer one backwards. Rim edges A and B give taken, A, B
  // on the cap, but before, B, A, after on the outer loop.
  for (rim_edge const* edge : rim) {
    cap_link(inner, edge->inner());
    cap_link(edge->outer(), outer);
    inner = edge->inner();
    outer = edge->outer();
    outer->set_loop(outer_loop);
  }
  cap_link(inner, taken.front());
  cap_link(outer_before, outer);
  // The loop may have started at a coedge that has just gone over to the cap.
  outer_loop->set_start(outer);

  LOOP* const loop = new LOOP(rim.front()->inner());
  FACE* const cap = extrapolation ? new FACE(loop, nullptr, make_surface(*extrapolation), FORWARD)
                                  : new FACE(loop, nullptr, base->geometry(), base->sense());
  add_face(sheet->lump()->shell(), cap);
  // Inside the cap, the face's own record names the base for these coedges.
  for (COEDGE const* coedge : taken) lose_attribs<ATT_CAP_INFO>(coedge);
  new ATT_CAP_INFO(cap, base);
  sg_add_pcurves_to_entity(cap);
  return cap;
}

COEDGE* leaving_on_far_support(COEDGE const* along, bool ends_at_vertex) {
  // The partner runs the other way, so its predecessor touches the vertex where `along` ends, and
  // its successor the one where `along` starts.
  COEDGE* const across = (ends_at_vertex ? along->partner()->previous() : along->partner()->next())->partner();
  if (!across) sys_error(BL_INTERNAL_ERR);
  // Here `across` ends at the vertex, so the one after it leaves.
  return ends_at_vertex ? across : across->next();
}

COEDGE* coedge_facing_away(EDGE const* edge, EDGE const* blended) {
  COEDGE* const first = edge->coedge();
  if (!first->partner()) return nullptr;
  return first->next()->edge() == blended || first->previous()->edge() == blended ? first->partner() : first;
}

}  // namespace qel
