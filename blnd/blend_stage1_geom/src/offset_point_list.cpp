/*
 * Builds and orders the points that guide a round's spine, each holding a centre position, a
 * direction and a foot on either support. set_values fills a point from a section, find_intercept
 * solves for the place where the spine crosses a face's boundary, and make_mitre_extension solves
 * for one beyond a corner. add_to_list keeps the points in order along the spine, which relies on
 * their directions being set already. The remaining functions are checks and small helpers for
 * surfaces, curves and blend attributes.
 */
#include "blnd/blend_stage1_geom/src/offset_point_list.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// An intercept lies along the spine from the last point if the cosine is above this.
constexpr double along_spine = 0.85;
constexpr double mitre_margin = 1.5;

curve const& required_curve(COEDGE const* coedge) {
  if (!coedge->edge()->geometry()) sys_error(BL_NO_X_CURVE);
  return coedge->edge()->geometry()->equation();
}

// Both contacts share one sheet coedge, or neither has one and their positions agree: the section
// has closed to a point.
bool is_pointy(segend const& section) {
  intercept const &left = section.left_intercept, &right = section.right_intercept;
  return left.sheet_coed == right.sheet_coed && (left.sheet_coed || left.pos == right.pos);
}

// The direction is that of the blend.
void place_at_cross_coedge(off_sfsf_pos& point, segend const& section, blend_end end, bool convex) {
  COEDGE const* const across = section.cross_sh_coed;
  curve const& shape = required_curve(across);
  // Called for its check alone: the neighbour must have a curve before its direction is asked for.
  required_curve(across->previous());
  // The cross coedge runs from the left support to the right one at the start of the blend, and
  // from right to left at the end. set_values picks its sheet vertices by the same rule.
  surf_data &first = point.sd[end == at_start ? left_support : right_support],
            &second = point.sd[end == at_start ? right_support : left_support];
  first.foot = second.foot = coedge_start_pos(across);
  if (is_pointy(section)) {
    // If the previous coedge arrives along (1,0,0) and this one leaves along (0,1,0), the
    // difference points along (1,-1,0), away from both edges. The blend runs that way at its start
    // and the opposite way at its end.
    QELunit_vector const opening = normalise(coedge_end_dir(across->previous()) - coedge_start_dir(across));
    // Provisional: set_values moves it off the foot once the surface normals are known.
    point.pos = first.foot;
    point.off_dir = end == at_start ? opening : -opening;
    return;
  }

  required_curve(across->next());
  second.foot = coedge_end_pos(across);
  if (auto const* arc = as<ellipse>(&shape)) {
    point.pos = arc->centre;
    // At the start, with the coedge running along its curve, a convex blend gets the arc's normal
    // and a concave one its opposite, which set_values then flips back. Changing the end or the
    // coedge's sense reverses the choice.
    point.off_dir =
        ((end == at_start) == convex) == (across->sense() == across->edge()->sense()) ? arc->normal : -arc->normal;
  } else {
    point.pos = pos_from_segend(&section);
    point.off_dir = dir_from_segend(&section, end == at_start, convex);
  }
}

// What is already known of a contact's parameters on its face. The sheet vertex may be null.
std::optional<QELpar_pos> known_params(intercept const& contact, VERTEX const* sheet_vertex, FACE const* face) {
  // An edge recorded on the sheet vertex comes first, then the contact's own edge, and last a face
  // position recorded on the vertex. No result means that the caller must solve without a guess.
  ATTRIB_ADJEDGE const* const on_edge = sheet_vertex ? find_adjedge_attrib(sheet_vertex) : nullptr;
  COEDGE const* coedge = on_edge                        ? on_edge->edge()->coedge()
                         : contact.si_rel == si_on_edge ? contact.coedge()
                                                        : nullptr;
  if (!coedge) {
    ATTRIB_ADJFACE const* const in_face = sheet_vertex ? find_adjface_attrib(sheet_vertex) : nullptr;
    return in_face && in_face->face() == face ? std::optional(in_face->face_param()) : std::nullopt;
  }
  // Parameters are of use only on the face asked for, so the partner is tried when the coedge lies
  // on the other side of the edge.
  if (coedge->face() != face) coedge = coedge->partner();
  if (!coedge || coedge->face() != face || !coedge->geometry()) return std::nullopt;
  double const t = on_edge ? on_edge->edge_param() : contact.edge_par;
  return coedge->geometry()->equation().eval_position(by_sense_of(coedge, t));
}

bool has_no_direction(off_sfsf_pos const& point) {
  return point.off_dir.is_zero(0.0) || point.sd[left_support].foot_dir.is_zero(0.0) ||
         point.sd[right_support].foot_dir.is_zero(0.0);
}

// The cosine of the sharpest turn from a blended edge like the coedge's into the coedge, on the side given.
std::optional<double> sharpest_mitre(COEDGE* coedge, QELunit_vector const& side) {
  auto const convexity_of = [](COEDGE const* c) { return bl_edge_param_convex(c->edge(), edge_param_at_start(c)); };
  QELunit_vector const leaving = coedge_start_dir(coedge);
  std::optional<double> sharpest;
  for (COEDGE const* other : fan_from(coedge, false).coedges) {
    if (other == coedge || unblended(other) || convexity_of(other) != convexity_of(coedge)) continue;
    // The coedges in the fan start at the shared vertex, so the way in along one is its start
    // direction reversed.
    QELunit_vector const arriving = -coedge_start_dir(other);
    if (triple_product(arriving, leaving, side) > QELresnor) {
      sharpest = std::min(sharpest.value_or(1.0), dot(arriving, leaving));
    }
  }
  return sharpest;
}

}  // namespace

bool add_to_list(off_sfsf_pos const& point, off_sfsf_list& list, bool increasing, blend_end end, bool no_append) {
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nadd_to_list called: ", increasing ? "in" : "de", "creasing at ",
                  end == at_start ? "start" : "end", "\n\tnew_pos is\n\t", point);
  auto place = end == at_start ? list.begin() : list.end();
  // Walks inwards from the chosen end until the point is in order. In an increasing list with
  // nodes at x = 0 and x = 10 heading along +x, a point at 4 passes the first node from the start,
  // or steps back over the second from the end, and goes between them either way.
  while (place != (end == at_start ? list.end() : list.begin())) {
    off_sfsf_pos const& node = end == at_start ? *place : place[-1];
    if (point.pos == node.pos) return false;
    bool const ahead = dot(point.pos - node.pos, node.off_dir.is_zero(0.0) ? point.off_dir : node.off_dir) >= 0.0;
    if ((ahead == increasing) != (end == at_start)) break;
    place += end == at_start ? 1 : -1;
  }
  // An empty list still takes the point, as there is nothing to append it to.
  if (no_append && !list.empty() && place == list.end()) {
    QEL_TRACE(blending_module_header, 40, "\nNot adding\n");
    return false;
  }
  list.insert(place, point);
  return true;
}

// The surfaces in `point` must be set beforehand. The order matters: feet give parameters,
// parameters give normals, the normals shift a pointy position, and the directions are projected
// last, from the final position and sign.
void set_values(off_sfsf_pos& point, segend const& section, blend_end end, bool convex, double s_rad, FACE* left_face,
                FACE* right_face) {
  COEDGE const* const across = section.cross_sh_coed;
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n\tset_values: at ", end == at_start ? "start" : "end",
                  is_pointy(section) ? " pointy" : "", convex ? " convex" : " concave", " s_rad=", s_rad,
                  " sheet_coedge ", across, "\n\tleft_face ", left_face, "\n\tright_face ", right_face);
  if (across) {
    place_at_cross_coedge(point, section, end, convex);
  } else {
    point.pos = section.spine_point();
    point.off_dir = section.spine_direction();
    for (int const side : both_supports) point.sd[side].foot = section.side_intercept(side_at(side)).pos;
  }

  for (int const side : both_supports) {
    blend_side const which_side = side_at(side);
    VERTEX const* const vertex = !across                                          ? nullptr
                                 : (which_side == left_side) == (end == at_start) ? across->start()
                                                                                  : across->end();
    std::optional<QELpar_pos> const guess =
        known_params(section.side_intercept(which_side), vertex, which_side == left_side ? left_face : right_face);
    surf_data& data = point.sd[side];
    data.uv = guess ? data.surf->param(data.foot, *guess) : data.surf->param(data.foot);
    data.norm = data.surf->eval_normal(data.uv);
  }
  if (!convex) point.off_dir = -point.off_dir;
  if (across && is_pointy(section)) {
    // With both normals (0,0,1), an s_rad of 2 puts the position 2 below the foot, and -2 puts it
    // 2 above.
    point.pos -= s_rad * normalise(point.sd[left_support].norm + point.sd[right_support].norm);
  }
  for (int const side : both_supports) point.project_dir(side);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\noff_pos after correcting dirs\n\t", point);
}

std::optional<boundary_intercept> find_intercept(off_sfsf_pos const& init_pos, COEDGE* start_coedge,
                                                 extension_list& extensions, bool walk_next, int side, bool beyond,
                                                 double mid) {
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nfind_intercept:\n\tinit pos ", init_pos.pos, "\n\tstart_coedge ",
                  start_coedge);
  std::vector<COEDGE*> candidates = ring_of(start_coedge);
  candidates.erase(candidates.begin());
  if (!walk_next) std::ranges::reverse(candidates);
  // Coedges of other loops go last. The first acceptable crossing is returned, not the nearest, so
  // this order decides between several.
  for (COEDGE* coedge : coedges_of(start_coedge->face())) {
    if (coedge->loop() != start_coedge->loop()) candidates.push_back(coedge);
  }

  for (COEDGE* coedge : candidates) {
    if (!coedge->edge()->geometry()) continue;
    off_sfsf_pos point = init_pos.duplicate();
    bool const solved = point.find_offset(side, coedge->edge()->geometry()->equation());
    // Recorded before the result is judged, so that an extension made during a failed or
    // unsuitable solve is not lost.
    save_ext(point, extensions);
    // With `beyond` set and a mid of 5, a crossing of the same loop at 7 is kept and one at 3 is
    // skipped; without it the reverse holds, and 5 itself is kept. Other loops are measured from
    // the initial point instead.
    if (!solved || (point.param > (coedge->loop() == start_coedge->loop() ? mid : init_pos.param)) != beyond) continue;
    if (point.pos != init_pos.pos &&
        std::fabs(dot(normalise(point.pos - init_pos.pos), init_pos.off_dir)) <= along_spine) {
      continue;
    }
    // This ends the whole search rather than moving on to the next coedge.
    if (has_no_direction(point)) {
      QEL_TRACE(blending_module_header, 30, "\nfind_intercept returning null (surfs. parallel)");
      return std::nullopt;
    }
    QEL_TRACE_ITEMS(blending_module_header, 30, "\nfind_intercept returning intercept_pos\n\t", point,
                    "\n\tand intercepted coedge ", coedge);
    return boundary_intercept{point, coedge};
  }
  return std::nullopt;
}

bool make_mitre_extension(COEDGE* coedge, off_sfsf_list& list, bool increasing) {
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nmake_mitre_extension: coedge is  ", coedge);
  if (!coedge || list.empty()) return false;
  double const t = edge_param_at_start(coedge);
  off_sfsf_pos point =
      std::ranges::min_element(list, {}, [t](off_sfsf_pos const& p) { return std::fabs(p.param - t); })->duplicate();
  QELposition const corner = coedge_start_pos(coedge);
  QELunit_vector const leaving = coedge_start_dir(coedge);

  std::optional<double> const cosine = sharpest_mitre(coedge, normalise(cross(point.pos - corner, leaving)));
  // A turn almost straight back would bring the divisor below close to zero.
  if (!cosine || *cosine < QELresnor - 1.0) return false;
  // The sine over one plus the cosine is the tangent of half the turn, so the reach grows with the
  // sharpness of the corner. For a right angle and a distance of 2 it is 1.5 * 2 * 1 / 1 = 3.
  double const reach =
      mitre_margin * distance(point.pos, corner) * orvo_sqrt(1.0 - *cosine * *cosine) / (*cosine + 1.0);
  plane const pseudo_cap(corner - reach * leaving, leaving);
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nPseudo capping sf is: \n", pseudo_cap);
  return point.find_offset(pseudo_cap, coedge->sense() == FORWARD, 0.0) && add_to_list(point, list, increasing);
}

void save_ext(off_sfsf_pos const& point, extension_list& extensions) {
  for (surf_data const& data : point.sd) {
    if (data.ext && !std::ranges::count(extensions, data.ext)) extensions.insert(extensions.begin(), data.ext);
  }
}

bool curvature_ok(surf_data const& data) {
  QELunit_vector const across = normalise(cross(data.foot_dir, data.norm));
  // The offset surface folds where the offset uses up the radius of curvature across the spine. A
  // curvature of -0.5 with offset 1 leaves 0.5 and passes; with offset 2 it leaves 0 and fails.
  // With no cross direction there is nothing to test.
  bool const ok =
      across.is_zero() || 1.0 + data.surf->point_cross(data.foot, across, data.uv) * data.offset > QELresnor;
  QEL_TRACE(blending_module_header, 40, "\ncurvature_ok returning %sok\n", ok ? "" : "not ");
  return ok;
}

void check_surf_params(QELpar_pos& uv, QELpar_pos const& prev_uv, surface const& sf) {
  if (!sf.parametric()) return;
  // Keeps parameters continuous across a seam: with period 10 and a previous value of 9, a new
  // value of 1 becomes 11.
  for (int const d : {u_direction, v_direction}) uv[d] = nearest_periodic(uv[d], sf.period(d), prev_uv[d]);
}

bool quick_test_curve_ok(curve const& cu, double min_cos) {
  if (!CUR_is_intcurve(cu)) return true;
  bs3_curve_def const* const shape = as<intcurve>(cu).cur();
  if (!shape) return false;
  std::vector<QELposition> const points = bs3_curve_control_points(shape);
  if (points.size() < 2 || (cu.periodic() && points.front() != points.back())) return false;
  for (std::size_t i = 1; i < points.size(); ++i) {
    // Coincident neighbours would leave the turn test below without a direction.
    if (points[i] == points[i - 1]) return false;
    // A min_cos of 0.5 rejects a turn of more than 60 degrees between successive legs of the
    // control polygon.
    if (i > 1 && dot(normalise(points[i] - points[i - 1]), normalise(points[i - 1] - points[i - 2])) < min_cos) {
      return false;
    }
  }
  return true;
}

bool same_blend(EDGE const* other_edge, ATTRIB_FFBLEND const* this_att) {
  ATTRIB_FFBLEND const* const other = find_ffblend_attrib(other_edge);
  return other && *other == *this_att;
}

bool unblended(COEDGE const* coedge) { return !find<ATTRIB_BLEND>(coedge->edge()); }

void bs3_curve_eval_tang_deriv(double t, bs3_curve_def const* bs, QELunit_vector& tangent, QELvector& tangent_deriv) {
  QELposition position;
  QELvector first, second;
  bs3_curve_eval(t, bs, position, &first, &second);
  tangent = normalise(first);
  // The derivative of the unit tangent is by parameter, not by length. A first derivative of
  // (2,0,0) and a second of (3,4,0) leave (0,4,0) across the tangent, and dividing by 2 gives
  // (0,2,0). A zero first derivative gives zero.
  tangent_deriv = first.is_zero(0.0) ? QELvector() : perpendicular_part(second, tangent) / first.len();
}

void print_off_sfsf_list(off_sfsf_list const& list) {
  orvo_printf("\noff_sfsf_pos list:%s", list.empty() ? " empty" : "");
  for (std::size_t i = 0; i < list.size(); ++i) debug_items(debug_file_ptr, "\n", i, ": ", list[i]);
}

}  // namespace qel
