#include "blnd/blend_stage1_protoend_capping/sheet_edge_capping.hpp"

#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_stage1_geom/curves_on_surfaces.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_stage1_protoend_capping/src/edge_lines.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/plane_of_edges.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// An edge of the blend face as it was made, and no slit left by a cap.
bool is_two_sided(COEDGE const* coedge) { return !coedge->partner() || coedge->partner()->partner() == coedge; }

intercept intercept_at_end(COEDGE const* open, blend_end end) {
  ATTRIB_INTERCEPT const* attrib = find_intercept_att(open->edge());
  return attrib ? attrib->intercept_at((end == at_start) != open->sense() ? at_start : at_end) : intercept();
}

// Where the cap that cut this slit left the face of the blank on which it lay.
face_face_int const* crossing_beyond(COEDGE const* slit, blend_end end) {
  for (COEDGE const* member = slit->partner(); member != slit; member = member->partner()) {
    if (cap_face_of(member)) return find_cap_att(member)->ffi(end);
  }
  return nullptr;
}

// Where an end of the new edge lies on the free boundary of the blank; a parameter of the coedge.
struct boundary_place {
  COEDGE const* coedge = nullptr;
  double t = 0.0;
};

boundary_place place_on_boundary(COEDGE const* boundary, COEDGE const* open, blend_end end) {
  if (is_two_sided(boundary)) {
    intercept const incpt = intercept_at_end(open, end);
    if (!incpt.coedge()) return {};
    return {incpt.coedge(), by_sense_of(incpt.coedge(), incpt.edge_par)};
  }
  face_face_int const* crossing = crossing_beyond(boundary, end);
  COEDGE const* free_edge = !crossing ? nullptr : end == at_start ? crossing->leaving : crossing->entering;
  if (!free_edge) return {};
  return {free_edge, by_sense_of(free_edge, end == at_start ? crossing->leaving_param : crossing->entering_param)};
}

// The plane of the free boundary on both sides of the gap; nothing where it has none.
std::optional<plane> plane_of_gap(boundary_place const& from, boundary_place const& to) {
  return from.coedge && to.coedge ? plane_of_edges(from.coedge->edge(), to.coedge->edge()) : std::nullopt;
}

// A side cap may reach the free boundary only at the far end of the next coedge, which then becomes an open one too.
bool continues_side_cap(ATT_BL_SEG const* segment, COEDGE const* next) {
  ATT_BL_SEG const* onward = find_seg_attrib(next);
  if (!segment || !segment->spring() || !onward) return false;
  if (!(onward->cap() && onward->spring()) && next->edge()->geometry()) return false;
  return attach_endcap_atts(onward, nullptr, nullptr, nullptr, nullptr, bl_end_open, bl_end_open, false);
}

// The new edge across the blend face, from the end of one coedge of its boundary to the start of another.
class closing_edge {
 public:
  closing_edge(COEDGE const* open, COEDGE* previous, COEDGE* next)
      : face_(open->face()),
        surface_(face_->geometry()->equation()),
        segment_(find_seg_attrib(open)),
        previous_(previous),
        next_(next),
        from_(previous->end()->position()),
        to_(next->start()->position()) {}

  // A direction that is not known is zero. Where the gap has a plane, the new edge lies in it.
  bool find_curve(std::optional<plane> const& gap, QELvector const& leaving, QELvector const& arriving, bool smooth) {
    bool const across = !segment_ || segment_->cross() || !only_gaps_across_the_blend_are_closed_in_a_plane();
    if (gap && across && gaps_are_closed_in_their_plane()) cut_by_plane(*gap, leaving);
    if (!curve_) draw_on_surface(smooth ? leaving : QELvector(), smooth ? arriving : QELvector());
    if (!surface_.parametric()) image_.reset();
    return curve_ != nullptr;
  }

  // Takes a curve that is known already. It must run from the one end to the other.
  void follow(std::unique_ptr<curve> path) { curve_ = std::move(path); }

  // A sheet of one edge, to be imprinted like any other cap; gives its coedge that lies off the blend face. `along` is
  // the coedge of the blank on which the edge lies, if any, and `way` how that coedge runs with respect to it.
  COEDGE* make_cap(COEDGE* along = nullptr, tangency way = tang_cross) {
    auto* const edge = new EDGE(end_like(previous_->end()), end_like(next_->start()), make_curve(*curve_));
    auto* const on_blend = new COEDGE(edge, FORWARD);
    auto* const beyond = new COEDGE(edge, REVERSED, on_blend, on_blend);
    new BODY(new LUMP(new SHELL(new FACE(new LOOP(on_blend)))));
    bool const fit_image = surface_.parametric() && !image_;
    if (fit_image) image_ = std::make_unique<pcurve>(*curve_, edge->param_range(), surface_);
    new ATT_CAP_INFO(on_blend, face_, /*univex=*/true, /*external=*/false, std::move(image_), 0,
                     corner_after(previous_, edge->start_param()), corner_after(next_->previous(), edge->end_param()),
                     /*sense=*/true);
    new ATT_CAP_INFO(beyond, along ? along->face() : nullptr, /*univex=*/along != nullptr, /*external=*/false, nullptr,
                     0, make_coi_ffi(beyond, along, way, true), make_coi_ffi(beyond, along, way, false),
                     /*sense=*/true);
    return beyond;
  }

 private:
  static VERTEX* end_like(VERTEX const* vertex) {
    return closed_gaps_keep_tolerant_vertices() ? vertex_like(vertex) : new VERTEX(new APOINT(vertex->position()));
  }

  static face_face_list corner_after(COEDGE* entering, double param) {
    auto crossing = std::make_unique<face_face_int>(param, nullptr, entering, cont_in, tang_cross);
    crossing->int_point = entering->end()->position();
    crossing->leaving = entering->next();
    crossing->entering_param = edge_param_at_end(entering);
    crossing->leaving_param = edge_param_at_start(entering->next());
    return crossing;
  }

  void cut_by_plane(plane const& gap, QELvector const& leaving) {
    QELbox const box = enlarge_box(QELbox(from_, to_), distance(from_, to_));
    surf_surf_list const lines = int_surf_surf(surface_, gap, box);
    for (surf_surf_int& line : records_of(lines)) {
      if (!line.cur || !line.cur->test_point_tol(from_) || !line.cur->test_point_tol(to_)) continue;
      if (runs_backwards(*line.cur, leaving)) line.reverse();
      curve_ = std::move(line.cur);
      return;
    }
  }

  // Only a closed section leaves a choice. Where the plane touches the blend, an open one may leave in any direction.
  bool runs_backwards(curve const& section, QELvector const& leaving) const {
    if (section.closed() || same_point(from_, to_)) return section.point_direction(from_) % leaving < 0.0;
    return section.param(from_) > section.param(to_);
  }

  void draw_on_surface(QELvector const& leaving, QELvector const& arriving) {
    QELpar_pos from_uv = surface_.param(from_);
    QELpar_pos const to_uv = surface_.param(to_);
    bl_param_info const in_u = segment_ ? bl_param_nearest : bl_param_by_dirs;
    bl_param_info const in_v = segment_ ? way_along_blend(from_uv, to_uv) : bl_param_by_dirs;
    curve_on_surface drawn =
        make_curve_on_surface({from_, to_, leaving, arriving, from_uv, to_uv}, surface_, in_u, in_v);
    curve_ = std::move(drawn.cur);
    image_ = std::move(drawn.pcur);
  }

  // Which way round a closed blend the edge must go; this may move `from_uv` to another period.
  bl_param_info way_along_blend(QELpar_pos& from_uv, QELpar_pos const& to_uv) const {
    if (SUR_is_cone(surface_) || !surface_.periodic_v()) return bl_param_nearest;
    if (segment_->spring()) return segment_->support()->reversed ? bl_param_decreasing : bl_param_increasing;
    if (std::fabs(from_uv.v - to_uv.v) <= QELresnor) return bl_param_nearest;

    QELpar_pos reached = to_uv;
    for (COEDGE const* coedge : ring_of(next_)) {
      ATT_BL_SEG const* passed = find_seg_attrib(coedge);
      if (passed && passed->cross()) return bl_param_nearest;
      find_coedge_end_uv_params(coedge, surface_, 0.0, surface_.param_period_v(), NULL_REF, NULL_REF, reached, NULL_REF,
                                reached);
      if (coedge == previous_) break;
    }
    from_uv.v = reached.v;
    return to_uv.v > reached.v ? bl_param_increasing : to_uv.v < reached.v ? bl_param_decreasing : bl_param_nearest;
  }

  FACE* face_;
  surface const& surface_;
  ATT_BL_SEG const* segment_;
  COEDGE* previous_;
  COEDGE* next_;
  QELposition from_;
  QELposition to_;
  std::unique_ptr<curve> curve_;
  std::unique_ptr<pcurve> image_;
};

// The outermost of the open coedges that follow one another without having reached the blank between them.
COEDGE* outermost_open(COEDGE* open, blend_end end) {
  COEDGE* outer = open;
  while (!intercept_at_end(outer, end).coedge()) {
    COEDGE* const onward = end == at_start ? outer->previous() : outer->next();
    if (onward == open || !find_intercept_att(onward->edge())) break;
    outer = onward;
  }
  return outer;
}

// Whether the blend comes down on this edge of the blank, within the resolution, all the way between two of its points.
bool lies_on_edge(surface const& blend, EDGE const* edge, QELposition const& from, QELposition const& to) {
  return std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double share) {
    QELposition const point = closest_point_on_edge(edge, interpolate(share, from, to)).position;
    // Across a hole, the nearest point may be one of the two again.
    return !same_point(point, from) && !same_point(point, to) && same_point(blend.find_foot(point).point, point);
  });
}

}  // namespace

bool cap_on_edge(COEDGE* open, bool convex, BODY* sheet, FACE*& capped_face) {
  COEDGE* const first = outermost_open(open, at_start);
  COEDGE* const last = outermost_open(open, at_end);
  COEDGE const* const crossed = intercept_at_end(first, at_start).coedge();
  COEDGE const* const crossed_again = intercept_at_end(last, at_end).coedge();
  if (!crossed || !crossed_again || crossed->edge() != crossed_again->edge() || !crossed->partner()) return false;
  COEDGE* const along = crossed->partner();
  QELposition const from = first->start()->position(), to = last->end()->position();
  surface const& blend = open->face()->geometry()->equation();
  if (!along->edge()->geometry() || same_point(from, to) || !lies_on_edge(blend, along->edge(), from, to)) return false;
  surf_surf_list line = do_ssi_and_pick_reqd_piece(open->face(), along->face(), from, true);
  if (!line) return false;

  std::unique_ptr<curve> path = along->oriented_curve();
  QELposition const middle = interpolate(0.5, from, to);
  bool const with_along = path->point_direction(middle) % (to - from) > 0.0;
  if (!with_along) path->negate();
  if (path->point_direction(middle) % line->cur->point_direction(middle) < 0.0) line->reverse();
  line->cur = path->make_copy();
  line->pcur1 = nullptr;
  line->pcur2 = nullptr;

  closing_edge edge(open, first->previous(), last->next());
  edge.follow(std::move(path));
  // The coedge beyond runs back.
  COEDGE const* const beyond = edge.make_cap(along, with_along ? tang_against : tang_with);
  terminate_at(*line, beyond->edge(), at_start);
  terminate_at(*line, beyond->edge(), at_end);
  BODY* const cap = beyond->face()->shell()->lump()->body();
  cap_open_faces const open_faces(open);
  bool cut_off = false;
  if (!cap_imprint(cap, sheet, &open_faces, !convex, at_start, true, cut_off)) cap_delete_body(cap);
  if (!cut_off) return false;
  capped_face = beyond->partner()->face();
  new ATTRIB_FACEINT(capped_face, along->face(), std::move(line));
  return true;
}

bool sheet_cap_coedge(COEDGE* open, bl_continuity continuity, bool convex, BODY* sheet, FACE*& capped_face) {
  COEDGE* const previous = find_boundary_coedge(open, true);
  COEDGE* next = find_boundary_coedge(open, false);
  COEDGE* last_open = open;
  if (!coedge_on_sheet_edge(next, open, at_end) && continues_side_cap(find_seg_attrib(open), next)) {
    last_open = next;
    next = find_boundary_coedge(next, false);
  }
  if (!coedge_on_sheet_edge(previous, open, at_start) || !coedge_on_sheet_edge(next, last_open, at_end)) return false;

  bool const smooth = continuity == slope_continuous || continuity == curvature_continuous;
  closing_edge edge(open, previous, next);
  std::optional<plane> const gap =
      plane_of_gap(place_on_boundary(previous, open, at_start), place_on_boundary(next, last_open, at_end));
  if (!edge.find_curve(gap, get_boundary_dir(previous, open, at_start), get_boundary_dir(next, last_open, at_end),
                       smooth))
    return false;

  COEDGE const* beyond = edge.make_cap();
  BODY* const cap = beyond->face()->shell()->lump()->body();
  cap_open_faces const open_faces(open);
  bool cut_off = false;
  if (!cap_imprint(cap, sheet, &open_faces, !convex, at_start, true, cut_off)) cap_delete_body(cap);
  if (cut_off) capped_face = beyond->partner()->face();
  return cut_off;
}

COEDGE* find_boundary_coedge(COEDGE* coedge, bool backwards) {
  auto const step = [&](COEDGE const* from) { return backwards ? from->previous() : from->next(); };
  COEDGE* current = step(coedge);
  if (is_two_sided(current)) return current;
  for (std::size_t left = ring_of(coedge).size(); left > 0; --left, current = step(current)) {
    if (step(current)->edge() == current->edge()) return step(current);
  }
  return nullptr;
}

bool intercept_on_sheet_boundary(intercept const& incpt) {
  COEDGE* coedge = incpt.coedge();
  if (!coedge) return false;
  if (incpt.si_rel != si_at_vertex) return !coedge->partner();
  if (distance(incpt.pos, coedge->start()->position()) > QELresabs) coedge = coedge->partner();
  return !coedge || fan_from(coedge, false).open;
}

bool coedge_on_sheet_edge(COEDGE* boundary, COEDGE* open, blend_end end) {
  if (!boundary) return false;
  return is_two_sided(boundary) ? intercept_on_sheet_boundary(intercept_at_end(open, end))
                                : cap_ffi_on_sheet_boundary(crossing_beyond(boundary, end));
}

QELvector get_boundary_dir(COEDGE* boundary, COEDGE* open, blend_end end) {
  boundary_place const place = place_on_boundary(boundary, open, end);
  if (!place.coedge) return {};
  QELunit_vector const free_dir = coedge_param_dir(place.coedge, place.t);
  if (is_two_sided(boundary)) return free_dir;

  // The face that is missing may turn either way from the one that caps the blend. The other end of the gap tells
  // which.
  QELunit_vector const outward = normalise(free_dir * coedge_param_norm(place.coedge, place.t));
  QELvector const along = (end == at_start ? coedge_end_norm(boundary) : coedge_start_norm(boundary)) * outward;
  QELvector const ahead = end == at_start ? open->end()->position() - boundary->end()->position()
                                          : boundary->start()->position() - open->start()->position();
  return along.is_zero(QELresnor) ? QELvector() : along % ahead < 0.0 ? -along : along;
}

}  // namespace qel
