/*
 * Finds the one or two curves in which two surfaces meet between the ends of a request. Plane
 * pairs and certain cylinder pairs are solved in closed form when both ends are known. Otherwise
 * the intersection is traced from points at the ends, if that option is on, and failing that the
 * curves are picked from the whole intersection. The last two work on a common copy of the
 * request, so an end that the tracer has moved is where the fallback begins.
 */
#include "blnd/blend_stage1_protoend_mitring/mitre_curves.hpp"

#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/crossing_cylinders.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

namespace {

bool has_on_curves(mitre_curve_request const& request) { return request.on_curve_1 && request.on_curve_2; }

surf_surf_list closed_form(surface const& a, surface const& b, mitre_curve_request const& request) {
  mitre_curve_end const &start = request.start, &end = request.end;
  if (!start.known || !end.known) return nullptr;
  if (is_plane(&a) && is_plane(&b)) {
    // A given start direction takes precedence over the line between the ends. From (0, 0, 0) to
    // (0, 0, 5) with no direction given, the line runs along z and is cut to 0 to 5. Coincident
    // ends without a direction define no line.
    straight const line(start.pos, start.dir.is_zero() ? normalise(end.pos - start.pos) : start.dir);
    if (line.undefined()) return nullptr;
    return std::make_unique<surf_surf_int>(line.subset({0.0, line.param(end.pos)}));
  }
  // Failure here is not final: the pair may still pass as the special case below.
  if (request.n_curves == 1 && are_equal_cylinders_askew(&a, &b)) {
    if (surf_surf_list arc = nearly_crossing_cylinder_arc(as<cone>(a), as<cone>(b), start.pos, end.pos)) return arc;
  }
  if (!cone_special_case(&a, &b)) return nullptr;
  return crossing_cylinder_arcs(as<cone>(a), as<cone>(b), start.pos, end.pos, request.n_curves);
}

class cross_curve_tracer {
 public:
  cross_curve_tracer(surface const& a, surface const& b, mitre_curve_request& request)
      : a_(a), b_(b), request_(request) {}

  // A second round is worth while only if the first found an end that lies off the springs. That
  // end is then put at their crossing and marked as a terminator, so the test for terminators is
  // left out the second time.
  surf_surf_list trace() {
    surf_surf_list found = trace_once(true);
    if (found || !missed_springs_ || mitre_curves_are_traced_once() || !fix_sought_end()) return found;
    return trace_once(false);
  }

 private:
  surf_surf_list trace_once(bool check_terminators) {
    boxed_intersector solver(a_, b_, request_.box);
    mitre_seeds const seeds =
        add_help_points_to_ssi(solver.ssi, request_.start, request_.end, request_.n_curves, request_.sense);
    if (check_terminators && !has_regular_seed()) return nullptr;

    // An end that the first branch has reached is not traced again.
    solver.ssi.explore_help_point(seeds.start.point, explore_both_ways);
    solver.ssi.explore_help_point(seeds.end.point, explore_both_ways);
    surf_surf_list found = solver.ssi.make_curves();
    // A count other than the one asked for is refused, which also keeps the dereferences below
    // from meeting an empty list.
    if (records_of(found).size() != request_.n_curves) return nullptr;

    // With one curve this is the first record again, and both ends are tested on it. With two, the
    // start is tested on the first and the end on the second. Reversal must come before that, as
    // the tests read the start and end terminators.
    surf_surf_int& last = found->next ? *found->next : *found;
    if (!found->cur || !last.cur) return nullptr;
    if (seeds.start.reversed) bl_reverse_ssi(found.get());
    if (found->next && seeds.end.reversed) bl_reverse_ssi(&last);
    bool const fits = ends_at(*found, found->start_term, request_.start) && ends_at(last, last.end_term, request_.end);
    return fits ? std::move(found) : nullptr;
  }

  // With one curve at most one end may be a terminator, and if it is the start, the end must be
  // known. With two curves the start may not be one, and the end may only if the start is known.
  bool has_regular_seed() const {
    mitre_curve_end const &start = request_.start, &end = request_.end;
    bool const single = request_.n_curves == 1;
    return (!start.terminator || (!end.terminator && single && end.known)) &&
           (!end.terminator || single || start.known);
  }

  // A known end has only to be met within its tolerance. A sought one has to be a terminator on
  // both springs, and its position is written before that is tested.
  bool ends_at(surf_surf_int const& record, surf_surf_term_ptr const& term, mitre_curve_end& end) {
    if (end.known) {
      return term ? same_point(term->term_pos, end.pos, end.tol) : record.cur->test_point_tol(end.pos, end.tol);
    }
    if (!term || !has_on_curves(request_)) return false;
    end.pos = term->term_pos;
    missed_springs_ = !request_.on_curve_1->test_point_tol(end.pos) || !request_.on_curve_2->test_point_tol(end.pos);
    return !missed_springs_;
  }

  // Puts it where the springs cross, and has the curve stop there.
  bool fix_sought_end() {
    mitre_curve_end& sought = request_.start.known ? request_.end : request_.start;
    if (!nearest_crossing_of(*request_.on_curve_1, *request_.on_curve_2, request_.box, request_.near_pos, QELresabs,
                             sought.pos)) {
      return false;
    }
    sought.known = sought.terminator = true;
    // Both positions are set by now, so this runs from start to end whichever of them was sought.
    sought.dir = normalise(request_.end.pos - request_.start.pos);
    return true;
  }

  surface const& a_;
  surface const& b_;
  mitre_curve_request& request_;
  bool missed_springs_ = false;
};

surf_surf_list from_whole_intersection(surface const* a, surface const* b, mitre_curve_request& request) {
  mitre_curve_end &start = request.start, &end = request.end;
  if (request.n_curves == 1 && !(start.known && end.known) && has_on_curves(request)) {
    return single_cur_from_sur_sur_thru_pnt(a, b, start.pos, end.pos, start.known, request.near_pos, request.on_curve_1,
                                            request.on_curve_2, request.box, request.old_tol);
  }
  // The call needs somewhere to put the parameters, but they are not used.
  double start_param = 0.0, end_param = 0.0;
  return curs_from_sur_sur_thru_pnt(a, b, start.pos, end.pos, request.near_pos, request.box, start_param, end_param);
}

}  // namespace

surf_surf_list new_curs_from_sur_sur_thru_pnt(surface const* surf_a, surface const* surf_b,
                                              mitre_curve_request& request) {
  // At least one end must be known. Two curves need both; one curve with a single known end needs
  // both springs to find the other.
  int const known_ends = request.start.known + request.end.known;
  if ((request.n_curves != 1 && request.n_curves != 2) || known_ends == 0) return nullptr;
  if (known_ends == 1 && (request.n_curves == 2 || !has_on_curves(request))) return nullptr;

  surf_surf_list found = closed_form(*surf_a, *surf_b, request);
  if (found) return found;

  // The tracer may mark a sought end as known and as a terminator. The copy keeps that from the
  // caller, who gets back the two positions alone, whether or not a curve was found.
  mitre_curve_request working = request;
  if (new_mitre_cross.on()) found = cross_curve_tracer(*surf_a, *surf_b, working).trace();
  if (!found) found = from_whole_intersection(surf_a, surf_b, working);
  request.start.pos = working.start.pos;
  request.end.pos = working.end.pos;
  return found;
}

}  // namespace qel
