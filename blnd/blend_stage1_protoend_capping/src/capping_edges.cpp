/*
 * Finds where a capping curve that sets out from a position next meets the boundaries of faces,
 * and puts an edge along that piece into the loops of a sheet. cap_find_ffis takes a start and an
 * end from each crossing list, settles on the nearest end, and cuts the other lists short there.
 * cap_build_edge then splits the boundary if the end lies inside an edge, makes vertices, edge and
 * two coedges, and links them in. Both work on the same crossing records, whose entering and
 * leaving coedges have to stay neighbours in the loop, so a split must update them before anything
 * is linked.
 */
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// Null for an empty list.
face_face_int* last_of(ff_header const& header) {
  face_face_int* last = header.list.get();
  while (last && last->next) last = last->next.get();
  return last;
}

// The link that holds the crossing, in one of the headers.
face_face_list& link_to(face_face_int const* crossing, ff_header* headers) {
  // Gives the owning pointer itself, so that a record can be inserted ahead of the crossing in a
  // list linked only forwards. A crossing that is in none of the headers is an internal error.
  for (ff_header& header : records_of(headers)) {
    for (face_face_list* link = &header.list; *link; link = &(*link)->next) {
      if (link->get() == crossing) return *link;
    }
  }
  sys_error(BL_INTERNAL_ERR);
}

// Inside a coedge that the curve runs along; null if that has no curve.
face_face_list crossing_along(COEDGE* coedge, tangency way, QELposition const& point, double t) {
  EDGE const* const edge = coedge ? coedge->edge() : nullptr;
  if (!edge || !edge->geometry()) return nullptr;
  curve const& path = edge->geometry()->equation();
  double const on_curve = path.param(point);
  auto crossing = std::make_unique<face_face_int>(t, nullptr, coedge, cont_on, way);
  crossing->int_point = point;
  // A reversed edge runs against its curve, so its parameters are the negated ones: 2 on the curve
  // is -2 on the edge. The period then brings that into the range of the edge.
  crossing->entering_param = crossing->leaving_param =
      reduce_to_range(edge->param_range(), path.natural_period(), edge->sense() ? -on_curve : on_curve);
  return crossing;
}

// Travel along the capping curve from one of its points.
class curve_journey {
 public:
  curve_journey(QELposition const& position, double t, curve const& path, cap_direction direction)
      : position_(position),
        t_(t),
        path_(path),
        period_(path.param_period()),
        direction_(direction),
        at_closure_(path.closed() && path.eval_position(path.param_range().start_pt()) == position) {}

  // Takes the crossing at the position or, where the curve is running along the boundary there,
  // makes one between its neighbours. It is called once for each header with the same slot, so
  // matches in several regions compete.
  void find_start(ff_header& header, face_face_int*& slot, bool& ambiguous) const {
    // On a periodic curve the stretch from the last crossing over the seam to the first one counts
    // too. A lone crossing is not its own predecessor.
    face_face_int* before = period_ > 0.0 ? last_of(header) : nullptr;
    if (before == header.list.get()) before = nullptr;
    for (face_face_int* crossing = header.list.get(); crossing; before = crossing, crossing = crossing->next.get()) {
      if (at_position(*crossing)) {
        // Of two crossings at one parameter, the one on the side of travel is wanted: the second
        // going forward, the first going back.
        face_face_int* const here = forward() ? past_twin(crossing) : crossing;
        // A crossing that leads on displaces one that does not. If both do or neither does,
        // nothing tells them apart and the start is ambiguous.
        if (!slot || (!leads_on(*slot) && leads_on(*here))) {
          slot = here;
        } else {
          ambiguous = ambiguous || leads_on(*slot) == leads_on(*here);
        }
        return;
      }
      if (!before || !follows_boundary_between(*before, *crossing)) continue;
      face_face_list made =
          crossing_along(cap_followed(*before, cap_ahead, cap_forward).coedge, before->tang, position_, t_);
      // The edge followed has no curve to take a parameter from.
      if (!made) {
        ambiguous = true;
        continue;
      }
      slot = made.get();
      // Keeps the list in order of parameter when the gap spans the seam. With neighbours at 9 and
      // 2 on a period of 10, a new crossing at 1 goes to the head, but one at 9.5 goes after the
      // 9.
      bool const wraps_to_head = before->param > crossing->param && crossing->param > t_;
      insert_records(wraps_to_head ? header.list : before->next, std::move(made));
      return;
    }
  }

  // Keeps the nearest of the next crossings of the headers seen so far. Candidates in the same
  // place as the one held are noted, since the choice between them may be in doubt.
  void find_end(ff_header const& header, face_face_int*& slot, std::vector<face_face_int const*>& twins) const {
    face_face_int* const candidate = next_crossing(header);
    if (!candidate) return;
    if (slot && slot->int_point == candidate->int_point) twins.push_back(candidate);
    if (!slot || nearer(unwrapped(*candidate, QELresnor), unwrapped(*slot, QELresnor))) slot = candidate;
  }

  face_face_int* nearest_end(std::span<cap_crossing_list const> lists) const {
    face_face_int* nearest = nullptr;
    double nearest_param = 0.0;
    for (cap_crossing_list const& list : lists) {
      if (!list.end) continue;
      // With no direction there is no side to unwrap to, so the plain parameters are compared and
      // the greatest wins.
      double const param = direction_ == cap_undecided ? list.end->param : unwrapped(*list.end, resolution(*list.end));
      if (nearest && !nearer(param, nearest_param)) continue;
      nearest = list.end;
      nearest_param = param;
    }
    return nearest;
  }

  // The list's end lies beyond that of the edge: it has a crossing there only if the curve is following its boundary.
  void cut_short(cap_crossing_list& list, face_face_int const& end) const {
    // Cleared first, so that the list is left without an end if nothing can be made.
    face_face_int* const beyond = std::exchange(list.end, nullptr);
    if ((forward() ? beyond->before : beyond->after) != cont_on) return;
    face_face_list made =
        crossing_along(cap_followed(*beyond, cap_behind, direction_).coedge, beyond->tang, end.int_point, end.param);
    // Read before the record is moved into the list, which changes its owner but not its address.
    list.end = made.get();
    // The new crossing lies between the position and the one beyond. Going back that is after it
    // in the list; going forward it is before it, which takes the link that holds it. From 1 with
    // ends at 3 and 5, the new one at 3 goes ahead of the 5.
    if (made)
      insert_records(direction_ == cap_backward ? beyond->next : link_to(beyond, list.headers), std::move(made));
  }

 private:
  bool forward() const { return direction_ == cap_forward; }
  // On a tie the earlier find stays when going forward, and the later one replaces it otherwise.
  bool nearer(double param, double than) const { return forward() ? param < than : param >= than; }

  // Whether the curve goes on inside that boundary or along it. Of two regions that touch there, it mostly comes into
  // one alone.
  bool leads_on(face_face_int const& crossing) const {
    // False for every crossing while the direction is undecided, so that two matches then count as
    // ambiguous.
    return direction_ != cap_undecided && caps_set_out_between_blends() &&
           in_or_on(forward() ? crossing.after : crossing.before);
  }

  // The far end of a closed curve is not the position, though it is in the same place.
  bool at_position(face_face_int const& crossing) const {
    // For a closed curve over 0 to 10 and a position at 0, a crossing at 10 is half the range or
    // more away and is refused.
    return crossing.int_point == position_ &&
           !(at_closure_ && std::fabs(crossing.param - t_) >= 0.5 * path_.param_range().length());
  }

  static face_face_int* past_twin(face_face_int* crossing) {
    return crossing->next && crossing->next->param == crossing->param ? crossing->next.get() : crossing;
  }

  // Whether the position lies strictly inside the gap between two neighbours, with the curve on
  // the boundary next to at least one of them.
  bool follows_boundary_between(face_face_int const& before, face_face_int const& after) const {
    if (before.after != cont_on && after.before != cont_on) return false;
    if (before.int_point == position_ || after.int_point == position_) return false;
    // The last and first crossings of a list may share a parameter. The gap between them is then a
    // whole period, not nothing.
    bool const goes_right_round = before.param == after.param && before.next.get() != &after;
    // A gap over the seam is made continuous by lowering its start by a period. With a period of
    // 10 and neighbours at 8 and 2, it runs from -2 to 2; a position at 9 is moved to -1, near the
    // middle 0, and is inside.
    double const low = before.param > after.param || goes_right_round ? before.param - period_ : before.param;
    double const t = nearest_periodic(t_, period_, 0.5 * (low + after.param));
    return low < t && t < after.param;
  }

  // The next crossing of one list in the direction of travel. With crossings at 1, 4 and 7 and a
  // position at 5, that is 7 forward and 4 backward. From 8 on a period of 10, forward wraps to 1.
  face_face_int* next_crossing(ff_header const& header) const {
    face_face_int* const wrapped = period_ == 0.0 ? nullptr : forward() ? header.list.get() : last_of(header);
    face_face_int* before = nullptr;
    for (face_face_int* crossing = header.list.get(); crossing; before = crossing, crossing = crossing->next.get()) {
      bool const here = at_position(*crossing);
      // An undecided direction looks only for a crossing at the position, and then takes the one
      // before it, as going backward does. Without such a crossing it finds no end.
      if (!here && (direction_ == cap_undecided || crossing->param <= t_)) continue;
      face_face_int* const found = !forward() ? before : here ? past_twin(crossing)->next.get() : crossing;
      return found ? found : wrapped;
    }
    return forward() ? wrapped : direction_ == cap_backward ? before : nullptr;
  }

  // On a periodic curve, what is behind the position, or at it, is a period ahead.
  double unwrapped(face_face_int const& crossing, double margin) const {
    // With a period of 10, a crossing at 1 counts as 11 going forward from 8, and one at 9 as -1
    // going back from 2. Without a period nothing changes.
    if (forward()) return crossing.param < t_ + margin ? crossing.param + period_ : crossing.param;
    return crossing.param > t_ - margin ? crossing.param - period_ : crossing.param;
  }

  // The step in parameter that moves QELresabs along the curve. Where the curve runs 100 units per
  // unit of parameter, that is a hundredth of QELresabs. At almost no speed the division would
  // blow up, so the fixed margin stands in.
  double resolution(face_face_int const& crossing) const {
    if (period_ == 0.0 || !crossings_on_closed_curves_match_by_distance()) return QELresnor;
    double const speed = path_.eval_deriv_len(crossing.param);
    return speed > QELresnor ? QELresabs / speed : QELresnor;
  }

  QELposition position_;
  double t_;
  // Held by reference, so the curve has to outlive the journey.
  curve const& path_;
  // Zero if the curve is not periodic.
  double period_;
  cap_direction direction_;
  bool at_closure_;
};

void split_at_end(face_face_int* start, face_face_int* end) {
  COEDGE* const coedge = end->entering;
  COEDGE* const rest = cap_split_coedge(coedge, end->int_point, {.copy_edge_face_ints = true, .trim = true});
  // A start at the far end of the same coedge now lies at the end of the second piece, so it must
  // name that one. The end keeps the first piece as entering, which now stops at the new vertex.
  if (start && start->entering == coedge) {
    start->entering = rest;
    start->leaving = rest->next();
  }
  end->leaving = rest;
}

VERTEX* vertex_for(cap_edge_end const& end) {
  // On a boundary the vertex already there is used, so that the new edge is joined to it.
  if (end.crossing) return end.crossing->entering->end();
  auto* const point = new APOINT(end.position);
  return end.tolerance > QELresabs ? new TVERTEX(point, end.tolerance) : new VERTEX(point);
}

// Puts the new edge between the coedges that a crossing names as entering and leaving. With both crossings it reaches
// from boundary to boundary, and with one it is a spur, along which the loop runs out and back:
//
//     entering --> leaving     becomes     entering --> coedge ==> ... ==> partner --> leaving
//
// The crossings are those at the coedge's own start and end.
void splice(COEDGE* coedge, face_face_int const* start, face_face_int const* end, bool closed) {
  COEDGE* const partner = coedge->partner();
  // Starts from a ring that stands alone: each coedge by itself if the edge is closed, otherwise
  // out along one and back along the other. The joins below overwrite only the links at ends that
  // touch a boundary, which leaves a spur turning at its free end.
  cap_link(coedge, closed ? coedge : partner);
  cap_link(partner, closed ? partner : coedge);
  auto const join = [check = caps_join_only_coedges_that_meet()](COEDGE* before, COEDGE* after) {
    are_connected_coedges(before, after, check);
    cap_link(before, after);
  };
  if (start) {
    join(start->entering, coedge);
    join(closed ? coedge : partner, start->leaving);
  }
  if (end) {
    join(coedge, end->leaving);
    // For a closed edge with a start, the boundary has been led into it already; a second join
    // would only repeat that.
    if (!closed || !start) join(end->entering, closed ? coedge : partner);
  }
}

// Another edge may have been put in at the same corner since the crossing was found.
bool names_gap(face_face_int const* crossing) { return !crossing || crossing->entering->next() == crossing->leaving; }

// Appended at the end, so that the first loop of the face stays the first.
LOOP* append_empty_loop(FACE* face) {
  auto* const loop = new LOOP();
  loop->set_face(face);
  if (face->loop()) {
    loops_of(face).back()->set_next(loop);
  } else {
    face->set_loop(loop);
  }
  return loop;
}

// Checks a ring before it bounds a new face: links that agree both ways, one loop, vertices that
// meet and can reach their edges, partners that close up, and a face and shell that list what they
// own.
bool is_sound_ring(COEDGE const* first) {
  std::vector<COEDGE*> const ring = ring_of(first);
  auto const sound = [first](COEDGE const* coedge) {
    COEDGE const* const before = coedge->previous();
    std::vector<COEDGE*> const partners = partners_of(coedge);
    return before && before->next() == coedge && coedge->loop() == first->loop() && coedge->start() && coedge->end() &&
           coedge->start() == before->end() && cap_edge_reachable(coedge->start(), coedge->edge()) &&
           (partners.empty() || partners.back()->partner() == coedge) &&
           (coedge->edge()->coedge() == coedge || std::ranges::count(partners, coedge->edge()->coedge()) > 0);
  };
  FACE const* const face = first->face();
  return ring.back()->next() == first && std::ranges::all_of(ring, sound) && face &&
         std::ranges::count(loops_of(face), first->loop()) > 0 && std::ranges::count(faces_of(face->shell()), face) > 0;
}

}  // namespace

double get_ffi_tolerance(face_face_int const* crossing) {
  double tolerance = QELresabs;
  if (!crossing) return tolerance;
  // If both names are the same coedge, the crossing is inside it, and the vertex at its end is
  // somewhere else.
  if (crossing->entering && crossing->entering != crossing->leaving)
    tolerance = std::max(tolerance, crossing->entering->end()->get_tolerance());
  for (edge_face_int const* record : {crossing->entering_efint.get(), crossing->leaving_efint.get()}) {
    if (record && record->cs_int) tolerance = std::max(tolerance, record->cs_int->tolerance);
  }
  return tolerance;
}

// A gap is raised as an error, not returned. With the check off nothing is compared.
bool are_connected_coedges(COEDGE const* before, COEDGE const* after, bool check) {
  if (check && before->end() != after->start()) sys_error(BL_BAD_LOOP);
  return true;
}

// What the lists hold as start and end on entry is not cleared here, so it competes with what is
// found.
void cap_find_ffis(QELposition const& position, double t, curve const& path, cap_direction direction,
                   std::span<cap_crossing_list> lists, bool& ambiguous, double& tolerance) {
  ambiguous = false;
  curve_journey const journey(position, t, path, direction);
  std::vector<face_face_int const*> twins;
  for (cap_crossing_list& list : lists) {
    for (ff_header& header : records_of(list.headers)) {
      // Has to come before the search for the end, which recognises a crossing inserted here as
      // the one at the position.
      journey.find_start(header, list.start, ambiguous);
      journey.find_end(header, list.end, twins);
    }
  }

  // Null only if no list has an end. There are no twins then, and the loop below skips every list.
  face_face_int const* const nearest = journey.nearest_end(lists);
  // Two crossings in one place beyond the end, as on the way back round a circle, leave no doubt.
  ambiguous = ambiguous || std::ranges::any_of(
                               twins, [&](face_face_int const* twin) { return twin->int_point == nearest->int_point; });
  double const nearest_reach = tolerance = get_ffi_tolerance(nearest);
  for (cap_crossing_list& list : lists) {
    if (!list.end || list.end == nearest) continue;
    double const own_reach = get_ffi_tolerance(list.end);
    // Two tolerant ends add up: with 0.01 and 0.02, points up to 0.03 apart count as one place,
    // and the tolerance handed back grows to cover that.
    double const reach = own_reach > QELresabs && nearest_reach > QELresabs ? own_reach + nearest_reach : own_reach;
    if (same_point(list.end->int_point, nearest->int_point, reach)) {
      tolerance = std::max(tolerance, reach);
    } else {
      journey.cut_short(list, *nearest);
    }
  }
}

// Returns the coedge on the side of the new face, if there is one. A face is added only when the
// edge is closed or joins the boundary at both ends; a spur or a free edge encloses nothing.
COEDGE* cap_build_edge(cap_edge_end start, cap_edge_end end, FACE* face, surf_surf_int const* line,
                       double edge_tolerance, cap_direction direction, blend_end which_end, bool join_end) {
  if (!caps_keep_local_tolerances()) start.tolerance = end.tolerance = edge_tolerance = QELresabs;
  // Must come first: the crossing names two neighbouring coedges, and a vertex at its place, only
  // after the split.
  if (end.crossing && end.crossing->inside_edge()) split_at_end(start.crossing, end.crossing);
  // Before anything is made that no loop would hold.
  if (!names_gap(start.crossing) || (join_end && !names_gap(end.crossing))) sys_error(BL_BAD_LOOP);

  bool const ends_meet = start.position == end.position;
  VERTEX* const start_vertex = vertex_for(start);
  // Ends that meet away from a boundary share one vertex, or the edge would not be closed.
  VERTEX* const end_vertex = ends_meet && !end.crossing ? start_vertex : vertex_for(end);
  EDGE* const edge =
      cap_unrecorded_edge(start_vertex, end_vertex, make_curve(*line->cur), direction != cap_forward, edge_tolerance);
  // The two coedges run opposite ways. For at_end this one runs from the end of the edge to its
  // start, which is why the crossings are swapped for the splice below.
  COEDGE* const coedge = make_coedge(edge, which_end == at_end);
  COEDGE* const partner = make_coedge(edge, which_end == at_start);

  // Only now, as the end vertex was taken from this crossing. The edge is then linked in as a spur
  // that merely stops there.
  if (!join_end) end.crossing = nullptr;
  // Where the boundary passes the same vertex twice, the edge may leave between two coedges and come back between two
  // others. It then parts the loop like any that reaches from one place to another.
  bool const parts_loop = start.crossing && end.crossing && start.crossing->entering != end.crossing->entering;
  bool const closed = ends_meet && join_end && !parts_loop;
  splice(coedge, which_end == at_start ? start.crossing : end.crossing,
         which_end == at_start ? end.crossing : start.crossing, closed);
  cap_make_reachable(start_vertex, edge);
  cap_make_reachable(end_vertex, edge);

  face_face_int const* const anchor = start.crossing ? start.crossing : end.crossing;
  LOOP* const loop = anchor ? anchor->entering->loop() : append_empty_loop(face);
  coedge->set_loop(loop);
  partner->set_loop(loop);
  // The old loop keeps the partner's side. If it began at the coedge, it would lose its start to
  // the new face.
  loop->set_start(partner);
  if (!closed && !(start.crossing && end.crossing)) return coedge;

  // Checked while the ring still belongs to the old loop, which the test expects the face to list.
  if (!is_sound_ring(coedge)) sys_error(BL_BAD_LOOP);
  add_face(face->shell(), new FACE(new LOOP(coedge)));
  return coedge;
}

EDGE* cap_unrecorded_edge(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, double tolerance) {
  // The vertices are set after construction; cap_build_edge makes the edge reachable from them
  // once it is linked in.
  EDGE* const edge = tolerance > QELresabs
                         ? new TEDGE(nullptr, nullptr, geometry, sense, edge_cvty_unknown, NULL_REF, tolerance)
                         : new EDGE(nullptr, nullptr, geometry, sense);
  edge->set_start(start);
  edge->set_end(end);
  return edge;
}

// The face has neither loop nor surface yet; append_empty_loop gives it its first loop when an
// edge touches no boundary.
BODY* make_empty_int_sheet() { return new BODY(new LUMP(new SHELL(new FACE()))); }

FACE* first_face_of(BODY const* sheet) { return sheet->lump()->shell()->face(); }

void mark_for_copying(COEDGE const* coedge) {
  // An entity that carries a marker is skipped, so marking neighbouring coedges does not pile up
  // markers on a shared face.
  for (ENTITY* entity : std::initializer_list<ENTITY*>{coedge->edge(), coedge->face(), face_across(coedge)}) {
    if (!find_copy_att(entity)) new ATT_COPY_MARKER(entity);
  }
}

}  // namespace qel
