/*
 * Answers questions about a segend, the cross section at one end of a blend, and swaps one section
 * for another. The queries derive side points, a centre, a direction, a plane, faces and a box,
 * with the stored spine data preferred for the centre and direction, then the cross edge, then the
 * cross curve. Intercepts on the left and right sides supply the positions and the coedges they
 * lie on. replace_segend builds on the same end comparison as segends_match and hands over
 * ownership of the section and of the list behind it.
 */
#include "blnd/blend_util_geom/section_queries.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Null covers a missing edge, an edge without geometry and a curve that is not an ellipse.
ellipse const* ellipse_of(EDGE const* edge) {
  return edge && edge->geometry() ? as<ellipse>(&edge->geometry()->equation()) : nullptr;
}

// Whether one end of `built`, taken from the sheet if it has a cross edge there, lies at that end of `other`.
bool end_matches(segend const& built, segend const& other, blend_side side) {
  intercept const& end = built.side_intercept(side);
  // Only the first section is read from the sheet, the second from its stored position, so
  // swapping the arguments can change the answer.
  return same_point(built.cross_sh_coed ? end.sheet_pos() : end.pos, other.side_intercept(side).pos);
}

}  // namespace

bool segend::pointy_end() const {
  return left_intercept.si_rel == si_at_vertex && right_intercept.si_rel == si_at_vertex && cross_vertex(this);
}

QELposition segend::side_pos(blend_side side, blend_end end) const {
  if (!cross_sh_coed) return side_intercept(side).pos;
  if (pointy_end()) return coedge_start_pos(side_intercept(side).sheet_coed);
  // The left side at the start and the right side at the end take the coedge's start; the other
  // two pairings take its end.
  return (side == left_side) == (end == at_start) ? coedge_start_pos(cross_sh_coed) : coedge_end_pos(cross_sh_coed);
}

bool segend::set_incpt(surface const& sf, intercept& icpt, QELposition const& target) const {
  bool const from_spine = !cross_sh_coed && !icpt.coedge();
  // Without a spine there is no point to drop onto the surface, and the intercept is left
  // unchanged.
  if (from_spine && !spine_set) return false;
  // A cross edge uses the caller's target, a free intercept the spine point, and an intercept on
  // an edge the point at its edge parameter.
  QELposition const point = cross_sh_coed ? target
                            : from_spine  ? spine_pos
                                          : edge_param_pos(icpt.coedge()->edge(), icpt.edge_par);
  // Old face parameters serve as a starting guess only if they were ever set.
  auto const guess = opt_ref<QELpar_pos const>::from_pointer(icpt.face_pars_set ? &icpt.face_pars : nullptr);
  sf.point_perp(point, icpt.pos, icpt.dir, guess, icpt.face_pars);

  // A point that should lie on the surface may be beyond the edge at which the foot stopped.
  if (!from_spine && distance(point, icpt.pos) > QELresabs) {
    icpt.face_pars = sf.param(point);
    icpt.pos = sf.eval_position(icpt.face_pars);
  }
  return true;
}

bool intercept::adjacent(intercept const& other, VERTEX const* vertex, opt_ref<bool> before) const {
  if (!coedge() || !other.coedge() || coedge()->partner() != other.coedge()) return false;
  // Tells whether the other intercept is nearer the given vertex. With the vertex at the edge
  // start, parameters 2 for the other and 5 for this one give true; at the edge end they give
  // false. Without a vertex, before is not written.
  if (vertex) before.set((vertex == coedge()->edge()->start()) == (other.edge_par - QELresnor < edge_par));
  return true;
}

bool intercept::coincident(intercept const& other) const {
  // The tolerance never drops below QELresabs, even if the intercept's own is smaller.
  return adjacent(other) && same_point(pos, other.pos, std::max(intercept_tol(), QELresabs));
}

bool cross_vertex(segend const* section) { return section->left_intercept.sheet_coed && zero_width_segend(section); }

bool zero_width_segend(segend const* section) {
  // Two null coedges also compare equal, which is why cross_vertex tests for null as well.
  return section->left_intercept.sheet_coed == section->right_intercept.sheet_coed;
}

QELposition pos_from_segend(segend const* section) {
  if (section->spine_set) return section->spine_pos;
  if (EDGE const* edge = section->cross_sh_coed ? section->cross_sh_coed->edge() : nullptr) {
    // An edge without a curve can only offer its two vertices, so the point halfway between them
    // is used.
    if (!edge->geometry()) return interpolate(0.5, edge->start()->position(), edge->end()->position());
    ellipse const* arc = ellipse_of(edge);
    return arc ? arc->centre : coedge_mid_pos(section->cross_sh_coed);
  }
  curve const* const cross = section->cross_curve.get();
  if (ellipse const* const arc = as<ellipse>(cross)) return arc->centre;
  // An unbounded cross curve has no middle, so it gives the default position, as does a missing
  // one.
  return cross && cross->param_range().finite() ? cross->eval_position(cross->param_range().mid_pt()) : QELposition();
}

QELunit_vector dir_from_segend(segend const* section, bool at_start, bool convex) {
  if (section->spine_set) return section->spine_dir;
  COEDGE const* coedge = section->cross_sh_coed;
  ellipse const* arc = coedge ? ellipse_of(coedge->edge()) : as<ellipse>(section->cross_curve.get());
  if (arc) {
    bool const runs_with_arc = coedge && coedge->sense() == coedge->edge()->sense();
    // A convex section at the start whose coedge runs with the arc gets the arc normal. Changing
    // any one of these three conditions flips the sign.
    return (convex == at_start) != runs_with_arc ? -arc->normal : arc->normal;
  }
  FACE const* first = face_from_segend(section, convex);
  FACE const* second = face_from_segend(section, !convex);
  // Without an arc the direction needs a normal from the face on each side, so a missing coedge or
  // face gives the null vector.
  if (!coedge || !first || !second) return null_unitvec;
  auto const normal = [&](FACE const* face, blend_end which_end) {
    return which_end == at_end ? coedge_end_norm(coedge, NULL_REF, face) : coedge_start_norm(coedge, NULL_REF, face);
  };
  // The two normals come from opposite ends of the cross coedge, and swapping at_start swaps the
  // ends.
  return normalise(cross(normal(first, at_start != convex ? at_end : blend_end::at_start),
                         normal(second, at_start == convex ? at_end : blend_end::at_start)));
}

plane def_plane_from_segend(segend const* section, bool at_start, bool convex) {
  plane const result(pos_from_segend(section), dir_from_segend(section, at_start, convex));
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ndef_plane_from_segend: (at ", at_start ? "start" : "end", " con",
                  convex ? "vex" : "cave", ")\n\tresult ", result);
  return result;
}

FACE* face_from_segend(segend const* section, bool left) {
  if (!section || cross_vertex(section)) return nullptr;
  intercept const& end = section->side_intercept(side_from_flag(left));
  COEDGE const* coedge = end.coedge();
  if (!coedge) return end.face();
  EDGE* edge = coedge->edge();
  // At an edge end, smoothness of either that end or the middle is enough, whereas
  // smooth_intercept asks about the end alone.
  bool const smooth = (end.edge_par == edge->start_param() && bl_edge_start_smooth(edge)) ||
                      (end.edge_par == edge->end_param() && bl_edge_end_smooth(edge)) || bl_edge_mid_smooth(edge);
  // Across an edge that is not smooth there is no single face to continue on, so the result is
  // null.
  return smooth ? coedge->face() : nullptr;
}

QELbox box_from_segend(segend const* section) {
  if (!section) return {};
  QELbox box(section->left_intercept.sheet_pos(), section->right_intercept.sheet_pos());
  // The blend vertex may lie outside the box spanned by the two intercepts, so it is added
  // separately.
  if (section->blend_vertex) box |= section->blend_vertex->position();
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nbox_from_segend: result is\n\t", box);
  return box;
}

bool segends_match(segend const* a, segend const* b) {
  return a && b && end_matches(*a, *b, left_side) && end_matches(*a, *b, right_side);
}

// On success place owns the new section and replacement is left null. If the test refuses, place
// keeps its section and the caller still owns replacement.
void replace_segend(std::unique_ptr<segend>& replacement, std::unique_ptr<segend>& place, segend_replacement how) {
  segend& fresh = *replacement;
  segend& old = *place;
  // False only when the new section has a cross edge and the old one has none.
  bool const copy_ok = old.cross_sh_coed || !fresh.cross_sh_coed;
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\nreplacing segend: test ", how.test, " copy_back ", how.copy_back,
                  " copy_ok ", copy_ok, "\nsegend was ", old, "\nnew segend begins as ", fresh);

  bool both_match = true;
  for (blend_side const side : {left_side, right_side}) {
    intercept& end = fresh.side_intercept(side);
    intercept const& old_end = old.side_intercept(side);
    bool const matches = end_matches(fresh, old, side);
    both_match = both_match && matches;
    if (matches) QEL_TRACE(blend1_module_header, 20, "\n%s ok", side == left_side ? "left" : "right");
    if (matches && how.copy_back && copy_ok) {
      QEL_TRACE(blend1_module_header, 20, "\n\tsetting %s incpt at start", side == left_side ? "left" : "right");
      end = old_end;
    }
    // Without copying back, the relation to the edge is still carried over, even if the positions
    // differ.
    if (!how.copy_back && old_end.si_rel == si_along_edge) {
      end.si_rel = si_along_edge;
      end.si_ent = old_end.si_ent;
    }
  }
  if (!fresh.cross_pcurve && fresh.cross_sh_coed && !fresh.cross_sh_coed->geometry()) {
    fresh.cross_pcurve = std::move(old.cross_pcurve);
  }

  if (how.test && !both_match) {
    QEL_TRACE(blend1_module_header, 10, "\n**** segend not replaced ****");
    return;
  }
  // The rest of the list must be taken over before the next line destroys the old section. If the
  // old one was last, the new section keeps its own next.
  if (old.next) fresh.next = std::move(old.next);
  place = std::move(replacement);
  // The reference fresh stays valid because only the owner of the object has changed, but old must
  // not be used any more.
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nsegend replaced: segend now ", fresh);
}

bool smooth_intercept(intercept const& icpt) {
  if (!icpt.coedge()) return false;
  EDGE* edge = icpt.coedge()->edge();
  // The parameters are compared exactly, so a value slightly off an end counts as the middle of
  // the edge.
  if (icpt.edge_par == edge->start_param()) return bl_edge_start_smooth(edge);
  return icpt.edge_par == edge->end_param() ? bl_edge_end_smooth(edge) : bl_edge_mid_smooth(edge);
}

// Shifts t by whole lengths into the range. For a range from 0 to 10, t = 23 has 2 turns and gives
// 3, while t = -4 has -1 turn and gives 6.
double primary_value(double t, QELinterval const& range) {
  double const length = range.length();
  // An empty length would mean dividing by zero, so t is returned as it is.
  if (length == 0.0) return t;
  double const offset = t - range.start_pt();
  // Truncation rounds towards zero, so negative offsets need one more turn. An offset within
  // QELresnor below the start counts as the start and is not wrapped to the far end.
  double const turns = std::trunc(offset / length) - (offset < -QELresnor ? 1.0 : 0.0);
  double const result = t - turns * length;
  if (blend1_module_header.at_least(40)) {
    orvo_printf("\nprimary_value: given %.10g  range ", t);
    range.debug(debug_file_ptr);
    // Adding 0.0 turns a negative zero into a plain one, so the trace does not print -0.
    orvo_printf("\n\ta %.10g m %.0f returning %.10g", offset, turns + 0.0, result);
  }
  return result;
}

QELposition find_lateral_point(bool left, curve const& spring, QELparameter t) {
  // The left side reads the spring curve at the negated parameter, so t = 2 is evaluated at -2,
  // and the trace shows the negated value.
  if (left) t = -t;
  QELposition const point = spring.eval_position(t);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_lateral_point: (at param ", t, ")\n", point);
  return point;
}

}  // namespace qel
