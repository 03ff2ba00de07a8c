/*
 * Carries the trimming of a sheet face's open coedge across one face of the body. sheet_face_face
 * intersects the two surfaces, lists along each curve where it crosses the body face's boundary,
 * and lets find_preferred_ints choose the way on from the record at which each side stands.
 * make_sheet_edges then follows that way to the next exit or entry and either splits a finished
 * piece off the open coedge or, where both sides meet, gives the curve to what is left of it. The
 * records passed by reference carry the state from one step to the next: they come back moved on
 * to a new place, or null once the coedge is closed.
 */
#include "blnd/blend_stage1_protoend_capping/univex_face_step.hpp"

#include <numbers>

#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// A seam has the same face on both sides, so touching or crossing it does not leave the face. A
// null coedge counts as no seam.
bool on_seam(COEDGE const* coedge) { return coedge && face_across(coedge) == coedge->face(); }

// Each stretch is known from either of its ends; and the seam of a periodic curve is one point, not two.
void reconcile(ff_header& header, surf_surf_int const& line) {
  // Points at the owning link rather than at the record, so that the last record can be dropped
  // through it below.
  face_face_list* last = &header.list;
  for (; *last && (*last)->next; last = &(*last)->next) {
    face_face_int& crossing = **last;
    if (crossing.after == cont_unknown) crossing.after = crossing.next->before;
    if (crossing.next->before == cont_unknown) crossing.next->before = crossing.after;
  }
  // Must follow the loop, which has by now passed on what the duplicate knew of the stretch before
  // it. A list of one record is left alone.
  if (last != &header.list && line.cur->periodic() && (*last)->int_point == header.list->int_point) last->reset();
}

// Orders the ways by the angle between the heading and the reversed direction of the neighbouring
// spring. At the start side a heading that doubles back on the spring gives 0, a left turn seen
// against the normal pi/2, straight on pi, and a right turn 3pi/2. At the end side the spring
// follows the open coedge instead of preceding it, so the sine changes sign to keep the same
// scale.
void sort_by_turn(std::vector<int_descriptor>& ways, COEDGE const* open, bool start_side) {
  COEDGE const* const spring = along_loop(open, !start_side);
  // A spring without a curve has no direction to measure from, and the ways then stay in the order
  // given.
  if (!spring->edge()->geometry()) return;
  QELunit_vector const along = start_side ? coedge_end_dir(spring) : coedge_start_dir(spring);
  QELunit_vector const normal =
      sg_get_face_normal(open->face(), vertex_at(open, start_side ? at_start : at_end)->position());
  for (int_descriptor& way : ways) {
    if (way.no_direction) continue;
    QELunit_vector const tangent = way.line->cur->eval_direction(way.crossing->param);
    QELunit_vector const heading = way.reversed ? -tangent : tangent;
    double const sine = triple_product(along, heading, normal);
    way.turn = std::atan2(start_side ? sine : -sine, -dot(along, heading));
    // Brings the angle from atan2's half turns to a full turn. The margin keeps a way that is a
    // rounding error below 0 among the sharpest instead of sending it to the end near 2pi.
    if (way.turn < -QELresnor) way.turn += 2.0 * std::numbers::pi;
  }
  // Among equals, the one found first.
  std::ranges::reverse(ways);
  // Ways without a direction keep a turn of 0, so the flag is compared first, or they would come
  // before real ones.
  std::ranges::stable_sort(ways, {}, [](int_descriptor const& way) { return std::pair(way.no_direction, way.turn); });
}

// Restates a crossing for the reversed curve: the parameter changes sign, what lay before now lies
// after, and a tangency along the boundary edge becomes one against it. A plain crossing has no
// such sense to change.
void turn_round(face_face_int& crossing) {
  crossing.param = -crossing.param;
  std::swap(crossing.before, crossing.after);
  std::swap(crossing.entering_efint, crossing.leaving_efint);
  if (crossing.tang != tang_cross) crossing.tang = crossing.tang == tang_with ? tang_against : tang_with;
}

// The curve and its crossings in the direction of the open coedge. On a periodic curve they begin at the start side or,
// without one, finish at the end side.
struct oriented_line {
  static constexpr int absent = -1;

  oriented_line(int_descriptor const& way, face_face_int const* start_crossing, face_face_int const* end_crossing)
      : line(*way.line) {
    // Holds pointers to the original records, because the descriptors name their crossings by
    // address. The crossings below are copies at the same indices, so turning them round leaves
    // the originals fit for the other side's descriptor.
    std::vector<face_face_int const*> order;
    for (face_face_int const& crossing : records_of(way.header->list)) order.push_back(&crossing);
    if (way.reversed) {
      line.reverse();
      std::ranges::reverse(order);
    }
    auto const index_of = [&](face_face_int const* crossing) {
      return crossing ? static_cast<int>(std::ranges::find(order, crossing) - order.begin()) : absent;
    };
    int const count = static_cast<int>(order.size());
    // The number of crossings to move from the front to the back. With parameters 1, 2, 5 and the
    // start at 5 it is 2, which gives 5, 1, 2; with only an end, at 1, it is 1, which gives 2, 5,
    // 1.
    int const passed = !line.cur->periodic() ? 0
                       : start_crossing      ? index_of(start_crossing)
                                             : index_of(end_crossing) + 1;
    std::rotate(order.begin(), order.begin() + passed, order.end());
    for (int i = 0; i < count; ++i) {
      face_face_int& crossing = crossings.emplace_back(*order[i]);
      if (way.reversed) turn_round(crossing);
      // Those moved to the back get one period more, so that the parameters still ascend: 5, 1, 2
      // becomes 5, 7.28, 8.28 for a period of 2pi.
      if (i >= count - passed) crossing.param += line.cur->param_period();
    }
    // Looked up again, since the rotation has changed the indices.
    start = index_of(start_crossing);
    end = index_of(end_crossing);
  }

  int last() const { return static_cast<int>(crossings.size()) - 1; }

  // Where the start side leaves the face, touches its boundary, or meets the end side.
  int exit_from_start() const {
    int at = start;
    for (; at < last() && at != end; ++at) {
      face_face_int const& crossing = crossings[at];
      // A touch counts only after the start, as the start may itself stand on one, and only where
      // the face goes on beyond it. Seams are passed over.
      bool const touches = at != start && crossing.after == cont_in && crossing.tang != tang_cross &&
                           !on_seam(crossing.entering) && !on_seam(crossing.leaving);
      if (!in_or_on(crossing.after) || touches) break;
    }
    return at;
  }

  // Where the stretch that leads to the end side enters the face; the end side itself when there is none.
  int entry_before_end() const {
    // The curve would reach the end side no later than the start side, so it cannot run with the
    // open coedge between them. An absent start is -1 and always passes.
    if (end <= start) sys_error(BL_BAD_REVERSE);
    int at = end;
    while (at - 1 > start && in_or_on(crossings[at - 1].after)) --at;
    return at;
  }

  surf_surf_int line;
  std::vector<face_face_int> crossings;
  int start;
  int end;
};

// A pair that has been intersected before is looked up, not computed again. The sheet surface goes
// first, which makes pcur1 the image on the sheet face, as set_edge_geometry relies on.
ATTRIB_FACEINT* intersection_of(FACE* sheet_face, surface const& sheet_surface, FACE* body_face, QELbox const& box) {
  if (ATTRIB_FACEINT* const known = find_faceint(sheet_face, body_face)) return known;
  auto const body_surface = outward_surface(body_face);
  return new ATTRIB_FACEINT(sheet_face, body_face, int_surf_surf(sheet_surface, *body_surface, box));
}

}  // namespace

// At least one of the two records must be given, since the way to follow is read from it. A null
// body face leaves both as they are.
void sheet_face_face(FACE* sheet_face, FACE* body_face, COEDGE* open, edge_face_int*& start, edge_face_int*& end) {
  if (!body_face) return;
  QEL_TRACE(blend1_module_header, 20, "sheet_face_face starting:\n");
  auto const sheet_surface = outward_surface(sheet_face);
  QELbox const box = get_face_box(body_face);
  int_edges_surf(body_face, *sheet_surface, sheet_face, box);
  surf_surf_int const* const lines = intersection_of(sheet_face, *sheet_surface, body_face, box)->intersect();
  // A coincident result is refused only when it is the sole one.
  if (!lines || (!lines->next && lines->int_type == int_coincident)) sys_error(BL_NO_CLEAN_INT);

  // One header for each curve, chained in the order of the curves, because the two lists are
  // walked in step from here on.
  std::unique_ptr<ff_header> headers;
  for (int i = records_of(lines).size(); i > 0; --i) headers = std::make_unique<ff_header>(std::move(headers));
  make_ff_int_list(body_face, sheet_face, lines, headers.get());
  ff_header* header = headers.get();
  for (surf_surf_int const& line : records_of(lines)) reconcile(*std::exchange(header, header->next.get()), line);

  // Both sides are searched before either is moved, so both read their directions from the open
  // coedge as it still stands.
  std::vector<int_descriptor> from_start = find_preferred_ints(open, start, true, lines, headers.get());
  std::vector<int_descriptor> from_end = find_preferred_ints(open, end, false, lines, headers.get());
  int_descriptor* const start_way = start ? &from_start.front() : nullptr;
  int_descriptor* const end_way = end ? &from_end.front() : nullptr;
  // On different curves the sides cannot meet in this face, so each is moved by itself and the
  // open coedge stays between them.
  if (start_way && end_way && start_way->line != end_way->line) {
    make_sheet_edges(open, start_way, nullptr);
    make_sheet_edges(open, nullptr, end_way);
  } else {
    make_sheet_edges(open, start_way, end_way);
  }
  if (start_way) start = start_way->record;
  if (end_way) end = end_way->record;
  QEL_TRACE(blend1_module_header, 20, "sheet_face_face ending:%s\n", start || end ? "" : " closed");
}

std::vector<int_descriptor> find_preferred_ints(COEDGE const* open, edge_face_int* at, bool start_side,
                                                surf_surf_int const* lines, ff_header const* headers) {
  std::vector<int_descriptor> ways;
  if (!at) return ways;
  for (; lines && headers; lines = lines->next.get(), headers = headers->next.get()) {
    for (face_face_int const& crossing : records_of(headers->list)) {
      // Records are compared by address, so a side must stand at the very record that the crossing
      // refers to.
      if (crossing.entering_efint != at && crossing.leaving_efint != at) continue;
      // The start side sets out along the open coedge, so following the stretch after the crossing
      // means running with the curve. The end side is arrived at, so the same stretch is run
      // against the curve. For the stretch before, both are the other way round. One crossing can
      // yield both ways.
      if (in_or_on(crossing.after)) ways.push_back({&crossing, at, lines, headers, !start_side});
      if (in_or_on(crossing.before)) ways.push_back({&crossing, at, lines, headers, start_side});
      if (!in_or_on(crossing.after) && !in_or_on(crossing.before) && crossing.entering_efint != crossing.leaving_efint)
        ways.push_back({&crossing, at, lines, headers, false, true});
    }
  }
  if (ways.empty()) sys_error(BL_INT_OFF_CURVE);
  std::ranges::reverse(ways);
  if (ways.size() > 1) sort_by_turn(ways, open, start_side);
  return ways;
}

// At least one side must be given. For crossings 0 to 3 with the start at 0, the end at 3 and the
// curve inside the face from 0 to 1 and from 2 to 3, both stretches are split off, the start then
// stands at 1 and the end at 2, and the open coedge keeps the gap.
void make_sheet_edges(COEDGE* open, int_descriptor* start, int_descriptor* end) {
  int_descriptor const& way = start ? *start : *end;
  if (!way.line->cur) sys_error(BL_NO_CLEAN_INT);
  if (end && end->reversed != way.reversed) sys_error(BL_BAD_REVERSE);
  oriented_line const path(way, start ? start->crossing : nullptr, end ? end->crossing : nullptr);

  if (int const exit = start ? path.exit_from_start() : path.start; exit != path.start) {
    face_face_int const& from = path.crossings[path.start];
    // The curve stays in the face from one side to the other, so the open coedge takes it whole
    // and nothing is split.
    if (exit == path.end) {
      set_edge_geometry(open->edge(), open, &path.line, from, path.crossings[exit]);
      start->record = end->record = nullptr;
      return;
    }
    split_open_coedge(open, &path.line, from, path.crossings[exit], /*at_end=*/false);
    start->record = path.crossings[exit].leaving_efint.get();
  }
  if (int const entry = end ? path.entry_before_end() : path.end; entry != path.end) {
    split_open_coedge(open, &path.line, path.crossings[entry], path.crossings[path.end], /*at_end=*/true);
    end->record = path.crossings[entry].entering_efint.get();
  }
}

//     corner ------- open -------->     becomes     corner -- piece --> middle -- open -->
//
// or, with `at_end`, the same from the other end.
void split_open_coedge(COEDGE* open, surf_surf_int const* line, face_face_int const& from, face_face_int const& to,
                       bool at_end) {
  // The open coedge and its edge remain the unfinished rest, so the caller's pointer stays good;
  // the finished stretch gets the new edge.
  EDGE* const rest = open->edge();
  VERTEX* const corner = vertex_at(open, end_from_flag(!at_end));
  auto* const middle = new VERTEX(new APOINT((at_end ? from : to).int_point));
  EDGE* const edge = cap_unrecorded_edge(at_end ? middle : corner, at_end ? corner : middle, nullptr, FORWARD);
  // The corner to move is the edge's end if the coedge runs forward and is cut at its end, or runs
  // reversed and is cut at its start. Otherwise it is the edge's start.
  if (at_end == (open->sense() == FORWARD)) {
    rest->set_end(middle);
  } else {
    rest->set_start(middle);
  }
  // The corner no longer bounds the rest, so it must name the new edge in its place.
  corner->replace_edge(rest, edge);
  middle->set_edge(rest);

  auto const add_beside = [edge](COEDGE* old, relative_sense sense, bool after) {
    auto* const coedge = new COEDGE(edge, sense, after ? old : old->previous(), after ? old->next() : old);
    coedge->set_loop(old->loop());
    return coedge;
  };
  // The new edge was made to run with the open coedge, hence FORWARD here and REVERSED for the
  // partner. The partner's loop runs the other way, so its piece goes on the opposite side.
  COEDGE* const piece = add_beside(open, FORWARD, at_end);
  COEDGE* const partner = open->partner() ? add_beside(open->partner(), REVERSED, !at_end) : nullptr;
  split_attrib(rest, edge);
  split_attrib(open, piece);
  if (partner) split_attrib(open->partner(), partner);
  set_edge_geometry(edge, piece, line, from, to);
}

void set_edge_geometry(EDGE* edge, COEDGE* coedge, surf_surf_int const* line, face_face_int const& from,
                       face_face_int const& to) {
  QELinterval const range(from.param, to.param);
  // Parameters that do not ascend leave no range to cut out, as when a closed curve returns to its
  // start, and the whole curve is used.
  bool const bounded = to.param > from.param;
  if (edge) {
    edge->set_geometry(make_curve(bounded ? *line->cur->subset(range) : *line->cur));
    // The curve runs with the coedge, so an edge that the coedge runs against also runs against
    // the curve.
    if (coedge) edge->set_sense(coedge->sense());
  }
  if (!coedge) return;
  // Any old image is dropped first, so none is left behind on a surface without parameters.
  coedge->set_geometry(nullptr);
  if (!coedge->face()->geometry()->equation().parametric()) return;
  if (line->pcur1) {
    pcurve image = *line->pcur1;
    if (bounded) image.trim(range);
    coedge->set_geometry(new PCURVE(image));
  } else if (coedge->edge()->geometry()) {
    sg_add_pcurve_to_coedge(coedge);
  }
}

}  // namespace qel
