/*
 * Filters the records of where a spring curve enters and leaves a face, so that what stays lies
 * beside the blended edge. An entry and the exit after it bound one stretch, and each stretch is
 * compared with the parameter interval that the edge covers on the spring. A second function cuts
 * and rejoins the list of a periodic spring that does not open with an entry. The remaining
 * functions answer separate questions about edges, their start vertices and spline surfaces.
 */
#include "blnd/blend_stage1_proto/remote_intervals.hpp"

#include <optional>

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A lone stretch of a periodic spring is kept if it misses the edge by less than this fraction of its length.
constexpr double near_miss_fraction = 0.1;

bool is_entry(face_face_int const& record) { return record.before == cont_out && record.after != cont_out; }
bool is_exit(face_face_int const& record) { return record.before != cont_out && record.after == cont_out; }

// The list keeps ownership. A record that is itself an exit is returned at once, and null means
// that the stretch has no end.
face_face_int* first_exit(face_face_int* record) {
  while (record && !is_exit(*record)) record = record->next.get();
  return record;
}

// The left spring runs against the edge, so its guesses are negated and the ends swapped: an edge
// from 2 to 5 gives guesses -2 and -5 and the interval from -5 to -2.
std::optional<curve_interval> stretch_beside_edge(curve const& spring, EDGE const& edge, bool remote, blend_side side) {
  bool const guided = is_intcurve(&spring) && !remote && !int_cur_of<blend_int_cur>(spring);
  double const start_guess = side == left_side ? -edge.start_param() : edge.start_param();
  double const end_guess = side == left_side ? -edge.end_param() : edge.end_param();
  auto const foot = [&](QELposition const& point, double const& guess) {
    return spring.foot_param(point, opt_ref<double const>::from_pointer(guided ? &guess : nullptr));
  };
  double start = foot(edge.start_pos(), start_guess);
  double end = foot(edge.end_pos(), end_guess);
  // Distinct edge ends whose feet fall on one point give no usable interval; the caller then
  // leaves its list untouched.
  if (!same_point(edge.start_pos(), edge.end_pos()) &&
      same_point(spring.eval_position(start), spring.eval_position(end))) {
    return std::nullopt;
  }
  // Feet that come out in the opposite order to the guesses would turn the interval round, so the
  // guesses replace both.
  if (guided && !spring.periodic() && (start_guess < end_guess) != (start < end)) {
    start = start_guess;
    end = end_guess;
  }
  return side == left_side ? curve_interval(end, start, &spring) : curve_interval(start, end, &spring);
}

// Whether the boundary that the stretch cuts off holds the edge.
bool cuts_off_edge(face_face_int const& entry, face_face_int const& exit, EDGE const* edge) {
  if (!entry.entering || !exit.leaving || entry.entering->loop() != exit.leaving->loop()) return false;
  for (COEDGE const* coedge = entry.entering; coedge && coedge != exit.leaving; coedge = coedge->previous()) {
    if (coedge->edge() == edge) return true;
  }
  return false;
}

// For a stretch from 5 to 15 the limit is 1, so a wanted interval from 0 to 4.5 passes and one
// from 0 to 3 does not.
bool nearly_meets(curve_interval const& wanted, QELinterval const& stretch) {
  double const limit = near_miss_fraction * stretch.length();
  return wanted.kind() == ci_finite && (std::fabs(wanted.start_pt() - stretch.end_pt()) < limit ||
                                        std::fabs(wanted.end_pt() - stretch.start_pt()) < limit);
}

// A missing record leaves that side unbounded. At least one of the two must be present, which the
// caller checks first.
curve_interval stretch_between(face_face_int const* entry, face_face_int const* exit, curve const* spring) {
  if (!entry) return curve_interval::ending_at(exit->param, spring);
  return exit ? curve_interval(entry->param, exit->param, spring) : curve_interval::starting_at(entry->param, spring);
}

// If the previous coedge and the partner's next one share an edge, running on in the same
// direction is enough. Failing that, the vertex needs a blend attribute that is neither a bi-blend
// nor a cusp, and every edge around it must be in the list.
bool stops_at_start(COEDGE* coedge, ENTITY_LIST const& blended) {
  COEDGE* before = coedge->previous();
  if (coedge->partner() && before->edge() == coedge->partner()->next()->edge() && before->edge() != coedge->edge() &&
      same_dir(before, coedge)) {
    return true;
  }
  ATTRIB_BLEND const* blend = blended_in_list(coedge->start(), blended);
  auto const* vertex_blend = entity_cast<ATTRIB_VBLEND>(blend);
  if (!blend ||
      (vertex_blend && (vertex_blend->bl_v_prop() == bl_v_bi_blend || vertex_blend->bl_v_prop() == bl_v_cusp))) {
    return false;
  }
  return std::ranges::all_of(fan_from(coedge).coedges,
                             [&](COEDGE const* spoke) { return blended_in_list(spoke->edge(), blended) != nullptr; });
}

}  // namespace

void discard_remote_intervals(curve const* spring, EDGE const* edge, bool remote, blend_side side, bool start_open,
                              bool end_open, bool variable_radius, QELinterval const& v_range, face_face_list& list) {
  if (!edge || !spring || !list || !list->next || edge->start() == edge->end()) return;
  std::optional<curve_interval> const wanted = variable_radius
                                                   ? curve_interval(side == left_side ? -v_range : v_range, spring)
                                                   : stretch_beside_edge(*spring, *edge, remote, side);
  if (!wanted) {
    QEL_TRACE(blend1_module_header, 30, "\ncurve_interval not found");
    return;
  }

  bool starts_inside = list->before != cont_out;
  for (face_face_list* link = &list;;) {
    // Only the first pass can lack an entry, when the spring starts inside the face. Clearing the
    // flag makes later passes demand a real entry and drop whatever comes before it.
    bool const unbounded = std::exchange(starts_inside, false);
    while (!unbounded && *link && !is_entry(**link)) pop_record(*link);
    if (!*link) return;
    face_face_int const* entry = unbounded ? nullptr : link->get();
    face_face_int* exit = first_exit(link->get());
    if (!entry && !exit) return;

    bool const first = link == &list;
    bool keep = !disjoint(stretch_between(entry, exit, spring), *wanted);
    if (!keep && entry && exit) {
      // An open end can save a stretch that misses the edge. On the right spring the first stretch
      // answers to the start and later ones to the end; on the left spring, which runs backwards,
      // it is the other way round.
      keep = ((first != (side == left_side) ? start_open : end_open) && cuts_off_edge(*entry, *exit, edge)) ||
             (first && !exit->next && spring->periodic() && nearly_meets(*wanted, {entry->param, exit->param}));
    }
    QEL_TRACE(blend1_module_header, 40, "\ninterval from %g %s removed", (*link)->param, keep ? "was NOT" : "WAS");
    // Removal takes every record up to and including the exit but leaves the link where it is, so
    // if the head goes, the next stretch counts as the first.
    if (!keep) {
      *link = exit ? std::move(exit->next) : nullptr;
    } else if (exit) {
      link = &exit->next;
    } else {
      return;
    }
  }
}

void adjust_periodic_list(face_face_list& list, curve const* spring) {
  if (!spring || !spring->periodic() || !list || !list->next || is_entry(*list)) return;
  // Parameter gap times curve speed approximates length: a gap of 0.001 at speed 2 is 0.002 long.
  // A lone pair closer than the tolerance keeps its order.
  if (!list->next->next &&
      std::fabs(list->next->param - list->param) * spring->eval_deriv_len(list->param) < QELresabs) {
    return;
  }
  if (face_face_int* exit = first_exit(list.get())) insert_records(list, std::move(exit->next));
}

bool is_mergeable(EDGE const* edge) {
  COEDGE const* first = edge->coedge();
  COEDGE const* second = first ? first->partner() : nullptr;
  auto const has_surface = [](COEDGE const* coedge) { return coedge && coedge->face() && coedge->face()->geometry(); };
  if (!has_surface(first) || !has_surface(second)) return false;
  // If both coedges run the same way along the edge, the two face normals disagree across it, so
  // the second reversal flag is flipped before comparing.
  return same_surfaces(first->face()->geometry()->equation(), first->face()->sense() == REVERSED,
                       second->face()->geometry()->equation(),
                       (second->face()->sense() == REVERSED) != (first->sense() == second->sense()), QELresnor);
}

bool simple(COEDGE* coedge, ENTITY_LIST const& blended) {
  bool const answer = stops_at_start(coedge, blended);
  QEL_TRACE(blend1_module_header, 30, "\n\tsimple returning %s", answer ? "T" : "F");
  return answer;
}

// Extends a copy, so the original stays as it was. Growth in one direction is enough; null means
// that neither range grew by QELresnor.
std::unique_ptr<spline> blend_new_extend_spline(spline const& original, QELposition const& position, double reach) {
  auto extended = std::make_unique<spline>(original);
  cap_extend_surface(*extended, position, reach);
  for (int const direction : {u_direction, v_direction}) {
    if (extended->range(direction).length() >= original.range(direction).length() + QELresnor) return extended;
  }
  return nullptr;
}

}  // namespace qel
