/*
 * Decides whether parameters of a face's surface lie inside its loops, by winding numbers. The
 * constructor traces the coedges into pieces in parameter space, closes them into rings, and
 * arrange() cuts those to one window of the periods and builds a tree of boxes over them. A query
 * then starts from the winding number at the window's low u side and adds the crossings met along
 * a line of constant v. That starting value rests on probes beside the longest pieces, so the tree
 * must be ready before they run. Finished domains are remembered by face and remade once a
 * signature of their sources changes.
 */
#include "kernel/topology/face_domain.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <ranges>
#include <span>
#include <unordered_map>

#include "kernel/base/messages/topology.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

// A fraction that no construction is likely to hit, for placing seams and probes.
constexpr double odd_fraction = 0.4371893;
// Scaled by the size of a parameter: near 1e6 it allows for 1e-8.
constexpr double relative_rounding = 1e-14;
constexpr std::size_t usual_pieces_per_ring = 12;
// With fewer than three pieces a single one decides. Otherwise up to nine vote, and the count
// stops at a lead of two, so two equal answers at the start settle it.
constexpr int least_voters = 3, most_voters = 9, clear_lead = 2;
constexpr double shortest_probed = 10.0;  // in tolerances
constexpr double probe_distance = 0.25;   // in tolerances: inside the thinnest face
constexpr double least_slope = 0.1;       // of a piece beside a probe, the sine

surface const& surface_of(FACE const* face) {
  if (!face->geometry()) sys_error(TOPO_NO_SURFACE);
  return face->geometry()->equation();
}

// The pointers stay owned by the model. A loop without coedges still gives a ring, which the
// constructor drops once nothing has been traced for it.
std::vector<face_domain::ring> rings_of(FACE const* face) {
  std::vector<face_domain::ring> rings;
  for (LOOP const* loop : loops_of(face)) {
    face_domain::ring& ring = rings.emplace_back();
    for (COEDGE const* coedge : coedges_of(loop)) ring.push_back(coedge);
  }
  return rings;
}

// Brings a value into [start, start + period); a period of 0 marks a direction that does not
// repeat and leaves the value alone. With start 1 and period 4, 7 becomes 3.
double within_period(double value, double start, double period) {
  return period > 0.0 ? value - period * std::floor((value - start) / period) : value;
}

// Whether a piece crosses the line of constant v at a higher u.
bool crosses_beyond(surface_chart const& chart, boundary_piece const& piece, double u, double v) {
  // The rough crossing settles it unless u lies within its error, so the exact one is computed
  // just for close calls.
  rough_crossing const rough = rough_crossing_of_piece(chart, piece, 1, v);
  if (std::fabs(rough.other - u) > rough.error) return rough.other > u;
  return crossing_of_piece(chart, piece, 1, v).uv.u > u;
}

// The stretches of one period that none of the ranges covers, longest first.
std::vector<QELinterval> uncovered(std::vector<QELinterval> ranges, double period) {
  // Needs at least one range. With [1, 2] and [3, 5] in a period of 10 the gaps are [2, 3] and [5,
  // 11], and [5, 11] comes first.
  std::ranges::sort(ranges, {}, &QELinterval::start_pt);
  std::vector<QELinterval> gaps;
  double reached = ranges.front().end_pt();
  // The first start, one period on, closes the circle; without it the gap that runs over the end
  // of the period would be missed.
  ranges.emplace_back(ranges.front().start_pt() + period);
  for (QELinterval const& range : ranges) {
    if (range.start_pt() > reached + QELresabs * period) gaps.emplace_back(reached, range.start_pt());
    // A range may lie within an earlier one: after [0, 10], [2, 3] must not pull the reach back to
    // 3.
    reached = std::max(reached, range.end_pt());
  }
  std::ranges::stable_sort(gaps, std::greater{}, &QELinterval::length);
  return gaps;
}

}  // namespace

face_domain::face_domain(FACE const* face) : face_domain(surface_of(face), face->sense(), rings_of(face)) {}

// The first arrangement uses a provisional window, because find_extent() needs working winding
// numbers. If the extent shows that the window can be moved clear of the face, everything that
// depends on the window is arranged again from the uncut rings.
face_domain::face_domain(surface const& geometry, relative_sense sense, std::vector<ring> const& rings)
    : chart_(geometry), orientation_(geometry.left_handed_uv() == sense ? 1 : -1) {
  std::vector<QELbox> boxes;
  for (ring const& coedges : rings) {
    std::vector<boundary_piece> traced;
    traced.reserve(usual_pieces_per_ring + coedges.size());
    for (COEDGE const* coedge : coedges) {
      // A coedge without an edge adds neither a piece nor a box. Skipping it before both push_back
      // calls keeps coedges_ and boxes in step, so that an index from coedge_tree_ finds its
      // coedge.
      if (!coedge->edge()) continue;
      trace_coedge(chart_, coedge, traced);
      coedges_.push_back(coedge);
      boxes.push_back(get_edge_box(coedge->edge()));
    }
    if (!traced.empty()) close_ring(traced);
  }
  coedge_tree_ = box_tree(boxes);

  for (int direction : {0, 1}) {
    // Starting slightly below the chart's own range keeps a boundary that runs along the chart's
    // seam off the side of the window. For a period of 1 the shift is about 0.0044; without a
    // period it is 0.
    window_[direction] = chart_.range(direction).start_pt() - odd_fraction * 0.01 * chart_.period(direction);
  }
  arrange();
  extent_ = {find_extent(0), find_extent(1)};

  // Keep the window's sides off the face if it leaves room for them.
  bool moved = false;
  for (int direction : {0, 1}) {
    // Without a period this is not positive, so such a direction is passed over, as is one whose
    // extent already ends short of the window's upper side.
    double const room = chart_.period(direction) - extent_.range(direction).length();
    if (room <= QELresabs || extent_.range(direction).end_pt() < window_[direction] + chart_.period(direction))
      continue;
    // With period 10, window 0 and extent [8, 13] the room is 5, and the window moves to about
    // 5.81. It then ends at 15.81 and leaves space on both sides of the face.
    window_[direction] = extent_.range(direction).start_pt() - odd_fraction * room;
    moved = true;
  }
  if (moved) arrange();
  // Only arrange() reads the uncut rings, so it must not be called after this.
  rings_ = {};
}

// Adds a straight piece wherever the next piece does not start where the last one ended, the last
// being followed by the first. Such a piece has a null coedge, by which the other methods tell it
// from a piece of an edge.
void face_domain::close_ring(std::vector<boundary_piece> const& ring_pieces) {
  std::vector<boundary_piece>& closed = rings_.emplace_back();
  closed.reserve(ring_pieces.size());
  for (std::size_t i = 0; i < ring_pieces.size(); ++i) {
    closed.push_back(ring_pieces[i]);
    boundary_point const &end = ring_pieces[i].to, &start = ring_pieces[(i + 1) % ring_pieces.size()].from;
    QELpar_pos const resumed = chart_.near(start.uv, end.uv);
    if ((resumed - end.uv).is_zero(QELresmch)) continue;
    boundary_piece gap{nullptr, end, start};
    gap.to.uv = resumed;
    // The copied ends carry parameters of the neighbouring edges, which mean nothing along the
    // gap, so it gets its own range from 0 to 1.
    gap.from.t = 0.0;
    gap.to.t = 1.0;
    closed.push_back(gap);
  }
}

void face_domain::arrange() {
  constexpr std::size_t cuts_per_ring = 2;  // where it crosses the sides of the window, as a rule
  pieces_.clear();
  seam_crossings_.clear();
  std::size_t count = 0;
  for (std::vector<boundary_piece> const& ring_pieces : rings_) count += ring_pieces.size() + cuts_per_ring;
  pieces_.reserve(count);
  for (std::vector<boundary_piece> const& ring_pieces : rings_) {
    // Cutting can make the number of pieces differ from that of the uncut ring, so join_ends()
    // needs to know where this ring begins to close it on itself.
    std::size_t const first = pieces_.size();
    for (boundary_piece const& piece : ring_pieces) add_within_window(piece);
    join_ends(first);
  }

  stretches_.clear();
  if (!pieces_.empty()) add_stretch(0, static_cast<int>(pieces_.size()));
  hull_ = pieces_.empty() ? QELpar_box() : stretches_.front().box;
  // Comes last because its probes call winding(), which reads the pieces, the seam crossings and
  // the stretches.
  fix_constant();
}

// Shifts the piece by whole periods until its middle lies in the window, then cuts it at a side
// that it still crosses and sends both parts through again. With a window from 0 to 10, a piece
// from 9 to 13 becomes -1 to 3 and is cut at 0; its parts end up as 9 to 10 and 0 to 3.
void face_domain::add_within_window(boundary_piece piece) {
  for (int direction : {0, 1}) {
    double const period = chart_.period(direction);
    if (period == 0.0) continue;
    double const middle = piece.range(direction).mid_pt();
    double const shift = period * std::floor((middle - window_[direction]) / period);
    piece.from.uv[direction] -= shift;
    piece.to.uv[direction] -= shift;

    // A piece that was cut at one side may be moved to just short of the other, by rounding.
    double const margin = std::max(QELresmch, relative_rounding * (std::abs(window_[direction]) + period));
    for (double const side : {window_[direction], window_[direction] + period}) {
      // The negative margin shrinks the range, so a piece that just touches a side is not cut
      // there again, and the recursion comes to an end.
      if (!piece.range(direction).contains(side, -margin)) continue;
      boundary_point const cut = crossing_of_piece(chart_, piece, direction, side);
      add_within_window({piece.coedge, piece.from, cut, piece.even});
      add_within_window({piece.coedge, cut, piece.to, piece.even});
      return;
    }
  }
  pieces_.push_back(piece);
}

// Makes each piece of a ring start exactly where the last one ended, so that a line through a joint counts one
// crossing, and notes where the ring leaves the window in u.
void face_domain::join_ends(std::size_t first) {
  for (std::size_t i = first; i < pieces_.size(); ++i) {
    QELpar_pos const end = pieces_[i].to.uv;
    QELpar_pos& start = pieces_[i + 1 < pieces_.size() ? i + 1 : first].from.uv;
    for (int direction : {0, 1}) {
      double const jump = start[direction] - end[direction];
      // A jump under half a period is taken for rounding and removed. A larger one is the passage
      // from one side of the window to the other and has to stay.
      if (chart_.period(direction) == 0.0 || std::fabs(jump) < 0.5 * chart_.period(direction)) {
        start[direction] = end[direction];
      } else if (direction == 0) {
        // Leaving at the high side and coming back at the low one is a negative jump: with period
        // 10, from 10 to 0 gives -10 and a step of orientation_. Jumps in v need no note, since
        // the counting runs along lines of constant v within the window.
        seam_crossings_.push_back({end.v, jump < 0.0 ? orientation_ : -orientation_});
      }
    }
  }
}

// Stores the tree in preorder: a parent stands before its parts, and skip is the index just past
// its last descendant. Twenty pieces give a root, two halves of ten and four leaves of five; the
// first half is at 1 and skips to 4. A walk goes to skip to pass over a stretch, or to the next
// index to enter it.
void face_domain::add_stretch(int first, int last) {
  constexpr int shortest = 8;
  // An index, not a reference, because the recursive calls append to stretches_ and may move its
  // elements.
  std::size_t const self = stretches_.size();
  stretches_.push_back({{}, first, last, 0, true});
  QELpar_box box;
  bool joined = true;
  // A stretch counts as joined if v runs on without a jump from piece to piece. Between two rings,
  // or where a ring passes the window's side in v, it generally does not, and then the ends of the
  // stretch do not give its net crossings.
  auto const join = [&](int next) { joined = joined && pieces_[next - 1].to.uv.v == pieces_[next].from.uv.v; };
  if (last - first > shortest) {
    int const middle = (first + last) / 2;
    for (auto const& [from, to] : {std::pair(first, middle), std::pair(middle, last)}) {
      std::size_t const part = stretches_.size();
      add_stretch(from, to);
      box |= stretches_[part].box;
      joined = joined && stretches_[part].joined;
    }
    join(middle);
  } else {
    for (int i = first; i < last; ++i) {
      box |= QELpar_box(pieces_[i].from.uv, pieces_[i].to.uv);
      if (i > first) join(i);
    }
  }
  stretches_[self].box = box;
  stretches_[self].joined = joined;
  stretches_[self].skip = static_cast<int>(stretches_.size());
}

std::vector<boundary_piece const*> face_domain::pieces_across(int direction, double value) const {
  std::vector<boundary_piece const*> across;
  for (int at = 0; at < std::ssize(stretches_);) {
    // After the step to the next index, a stretch whose skip equals that index has no parts, so
    // its pieces are looked at one by one.
    stretch const& here = stretches_[at];
    QELinterval const& range = here.box.range(direction);
    if (value < range.start_pt() || value > range.end_pt()) {
      at = here.skip;
    } else if (here.skip == ++at) {
      for (boundary_piece const& piece : std::span(pieces_).subspan(here.first, here.last - here.first)) {
        // An end that lies on the value counts as below it, so a joint is not counted twice: for 1
        // to 2 and 2 to 3 at the value 2, just the second piece crosses. A level piece is left
        // out.
        if ((piece.from.uv[direction] <= value) != (piece.to.uv[direction] <= value)) across.push_back(&piece);
      }
    }
  }
  return across;
}

// Finds the constant that makes the winding number 1 on the left of the boundary. The probes are
// read with a constant of 1, and the difference is then added: if they agree on 2, the constant
// becomes 0. Without pieces of edges it stays 1, so a face without a boundary covers the whole
// surface.
void face_domain::fix_constant() {
  struct measured_piece {
    boundary_piece const* piece;
    double length;
  };
  std::vector<measured_piece> longest;
  longest.reserve(pieces_.size());
  for (boundary_piece const& piece : pieces_) {
    if (piece.coedge) longest.push_back({&piece, piece.length()});
  }
  constant_ = 1;
  if (longest.empty()) return;

  // A probe can land across a neighbour where the face is very thin, so the longest pieces vote until one answer leads.
  int const votes = longest.size() < least_voters ? 1 : std::min<int>(most_voters, static_cast<int>(longest.size()));
  std::ranges::partial_sort(longest, longest.begin() + votes, std::greater{}, &measured_piece::length);
  int agreed = 1, lead = 0;
  for (int i = 0; i < votes && lead < clear_lead; ++i) {
    int const answer = winding_left_of(*longest[i].piece, odd_fraction);
    // A majority vote with a running lead: a dissenting answer lowers it, and at 0 the next answer
    // takes over. The answers 1, 0, 0, 0 end with 0 in the lead by two.
    if (lead == 0) agreed = answer;
    lead += answer == agreed ? 1 : -1;
  }
  constant_ += 1 - agreed;
}

// Steps a quarter of a tolerance, measured on the surface, to the left of a point on the piece and
// takes the winding number there. Where the metric vanishes no such step can be measured, and the
// expected value 1 is returned.
int face_domain::winding_left_of(boundary_piece const& piece, double fraction) const {
  boundary_point const point = point_of_piece(chart_, piece, interpolate(fraction, piece.from.t, piece.to.t));
  if (point.metric.du <= 0.0 || point.metric.dv <= 0.0) return 1;
  // The turn to the left is made in lengths, not parameters, and the probe divides by the metric
  // again. For a piece running up v where u has a metric of 2, the probe moves by half the step in
  // u.
  QELpar_dir const left(-point.rate.dv * point.metric.dv, point.rate.du * point.metric.du);
  double const step = probe_distance * QELresabs * orientation_;
  // Windings take a piece to stay within the box of its ends, which one that ripples along a parameter line does not.
  QELpar_pos const on_piece = QELpar_box(piece.range(0), piece.range(1)).clamp(point.uv);
  QELpar_pos const probe = on_piece + step * QELpar_vec(left.du / point.metric.du, left.dv / point.metric.dv);
  // So close by, the piece itself is a straight line. Were it level, that would not tell where it crosses.
  bool const clamped = on_piece.u != point.uv.u || on_piece.v != point.uv.v;
  if (clamped || point.at_pole() || std::fabs(left.du) < least_slope) return winding(probe);
  // For a piece that goes up, a probe at its left in the parameter plane has lower u, so the piece
  // lies beyond it. Passing this on spares winding() a crossing computed at a distance where
  // rounding could decide.
  return winding(probe, {&piece, (step > 0.0) == (point.rate.dv > 0.0)});
}

int face_domain::winding_at_low_u(double v) const {
  int count = constant_;
  for (seam_crossing const& crossing : seam_crossings_) {
    // Includes a crossing exactly at v, in keeping with the tests on pieces, where an end at v
    // counts as below.
    if (crossing.v <= v) count += crossing.step;
  }
  return count;
}

// Counts the crossings between the window's low u side and the point, on the line of constant v.
// Pieces that lie beyond the point are left out, and the exact crossing is sought just for those
// whose range in u holds it.
int face_domain::winding(QELpar_pos const& uv, known_crossing const& known) const {
  double const u = within_period(uv.u, window_.u, chart_.period(0));
  double const v = within_period(uv.v, window_.v, chart_.period(1));
  int count = winding_at_low_u(v);
  auto const count_crossing = [&](boundary_point const& from, boundary_point const& to) {
    bool const starts_below = from.uv.v <= v;
    if (starts_below != (to.uv.v <= v)) count += starts_below ? -orientation_ : orientation_;
  };
  // If the point had to be moved by a period, it now lies at the other side of the window, and
  // what the caller knows of the nearby piece no longer applies.
  bool const is_known = known.piece && u == uv.u && v == uv.v;
  auto const lies_beyond = [&](boundary_piece const& piece) {
    if ((piece.from.uv.v <= v) == (piece.to.uv.v <= v)) return false;
    QELinterval const range = piece.range(0);
    if (u < range.start_pt()) return true;
    if (is_known && &piece == known.piece) return known.beyond;
    return u <= range.end_pt() && crosses_beyond(chart_, piece, u, v);
  };
  for (int at = 0; at < std::ssize(stretches_);) {
    stretch const& here = stretches_[at];
    QELinterval const &across = here.box.u_range(), &along = here.box.v_range();
    std::span const pieces = std::span(pieces_).subspan(here.first, here.last - here.first);
    if (u < across.start_pt() || v < along.start_pt() || v > along.end_pt()) {
      at = here.skip;
    } else if (here.joined && u > across.end_pt() &&
               !(is_known && known.piece >= &pieces.front() && known.piece <= &pieces.back())) {
      // However often it goes up and down there, its ends tell.
      count_crossing(pieces.front().from, pieces.back().to);
      at = here.skip;
    } else if (here.skip == ++at) {
      for (boundary_piece const& piece : pieces) {
        if (!lies_beyond(piece)) count_crossing(piece.from, piece.to);
      }
    }
  }
  return count;
}

// Past the hull there is no boundary, so one probe a unit away speaks for that whole side. The
// calls here are for directions without a period; in a periodic one the probe would be brought
// back into the window.
int face_domain::winding_beyond(int direction, int end) const {
  if (pieces_.empty()) return constant_;
  QELpar_pos probe;
  probe[direction] = end ? hull_.high()[direction] + 1.0 : hull_.low()[direction] - 1.0;
  probe[1 - direction] = hull_.range(1 - direction).interpolate(odd_fraction);
  return winding(probe);
}

// Adds up the travel within the pieces, so the jumps between the window's sides do not enter. Two
// rings that go round once in opposite ways give 0.
int face_domain::turns(int direction) const {
  if (chart_.period(direction) == 0.0) return 0;
  double travelled = 0.0;
  for (boundary_piece const& piece : pieces_) travelled += piece.to.uv[direction] - piece.from.uv[direction];
  return static_cast<int>(std::lround(travelled / chart_.period(direction)));
}

// With two periods, the net turns of the boundary have to cancel in both directions. Otherwise the
// face must not run on past an end of a direction without a period, unless a pole closes the
// surface there.
bool face_domain::bounded() const {
  if (!extent_.finite()) return false;
  if (chart_.period(0) > 0.0 && chart_.period(1) > 0.0) return turns(0) == 0 && turns(1) == 0;
  for (int direction : {0, 1}) {
    if (chart_.period(direction) > 0.0) continue;
    for (int end : {0, 1}) {
      if (winding_beyond(direction, end) != 0 && !chart_.ends_in_pole(direction, end) &&
          !reaches_pole(direction, end)) {
        return false;
      }
    }
  }
  return true;
}

bool face_domain::reaches_pole(int direction, int end) const {
  double const last = hull_.range(direction).interpolate(end);
  return std::ranges::any_of(pieces_, [&](boundary_piece const& piece) {
    // pole_direction is the parameter that runs round the pole, so a pole at an end of this
    // direction carries the other one.
    return piece.to.pole_direction == 1 - direction && std::fabs(piece.to.uv[direction] - last) < QELresfit;
  });
}

// Looks for an added line that does more than close a small gap: one whose middle, on the surface,
// is farther from its start than twice the distance between its ends. Ends 1 apart allow a little
// over 2. The position where the first such line starts is returned.
std::optional<QELposition> face_domain::leap() const {
  for (boundary_piece const& piece : pieces_) {
    if (piece.coedge) continue;
    // At a pole the whole piece is one point, and at a tolerant vertex it lies between its ends. There the edges may be
    // well off the surface.
    QELposition const middle = chart_.evaluate(interpolate(0.5, piece.from.uv, piece.to.uv)).position;
    QELposition const start = piece.from.position - piece.from.lift, end = piece.to.position - piece.to.lift;
    if (distance(middle, start) > 2.0 * distance(start, end) + QELresfit) return piece.from.position;
  }
  return std::nullopt;
}

COEDGE const* face_domain::misplaced_coedge() const {
  for (auto first = pieces_.begin(); first != pieces_.end();) {
    COEDGE const* const coedge = first->coedge;
    // Where the surface stands still, the path of an edge may be closed by lines that are no part of it.
    auto const last = std::find_if(first, pieces_.end(), [&](boundary_piece const& piece) {
      // Added lines between pieces of the same coedge stay in its run, while a run that starts
      // with added lines ends at the first piece of an edge.
      return piece.coedge != coedge && (!coedge || piece.coedge);
    });
    std::span<boundary_piece const> const along(first, last);
    // Moved on before the checks, as the continue statements below would otherwise look at the
    // same run for ever.
    first = last;
    if (!coedge) continue;
    // Within the tolerance of its ends an edge may well stray across its neighbours.
    double longest = 0.0;
    for (boundary_piece const& piece : along) {
      if (piece.coedge) longest = std::max(longest, piece.length());
    }
    // With a tolerance of 0.01, a coedge whose longest piece is under 0.1 is not judged.
    if (longest < shortest_probed * working_tolerance(coedge->edge())) continue;
    // Several pieces may be as good as equal, and only some of them keep clear of the tip of a thin face.
    auto const has_face_on_left = [&](boundary_piece const& piece) {
      return piece.coedge && piece.length() >= 0.5 * longest &&
             (winding_left_of(piece, odd_fraction) == 1 || winding_left_of(piece, 1.0 - 0.5 * odd_fraction) == 1);
    };
    // One probe with the face on its left, among pieces at least half as long as the longest,
    // clears the coedge.
    if (std::ranges::none_of(along, has_face_on_left)) return coedge;
  }
  return nullptr;
}

// Without a period, the extent is the hull, stretched to the chart's end where the face runs on
// past it. With one, it is what remains of the period after the longest gap in the boundary's
// cover that lies outside the face. If no gap does, the whole range is returned.
QELinterval face_domain::find_extent(int direction) const {
  QELinterval const& whole = chart_.range(direction);
  double const period = chart_.period(direction);
  std::vector<QELinterval> covered;
  covered.reserve(pieces_.size() + 1);
  for (boundary_piece const& piece : pieces_) {
    // The way round a pole is arbitrary, and says nothing of the face.
    if (piece.coedge || piece.from.pole_direction != direction) covered.push_back(piece.range(direction));
  }
  if (covered.empty()) return whole;

  if (period == 0.0) {
    QELinterval extent = hull_.range(direction);
    for (int end : {0, 1}) {
      if (winding_beyond(direction, end) > 0 && !reaches_pole(direction, end)) extent |= whole.interpolate(end);
    }
    return extent;
  }
  for (QELinterval const& gap : uncovered(std::move(covered), period)) {
    QELpar_pos probe;
    probe[direction] = gap.interpolate(odd_fraction);
    probe[1 - direction] = hull_.range(1 - direction).interpolate(odd_fraction);
    if (contains(probe)) continue;
    // For period 10, window 0 and gap [5, 11] the extent starts at 1 and has length 4, which gives
    // [1, 5].
    double const start = within_period(gap.end_pt(), window_[direction], period);
    return {start, start + period - gap.length()};
  }
  return whole;
}

// Gives the parts of the two u sides, split at the seam crossings, along which the winding number
// is not 0. The low and the high side carry opposite signs.
std::vector<face_domain::closing_line> face_domain::closing_lines() const {
  double const period = chart_.period(0);
  QELinterval const across = period > 0.0 ? QELinterval(window_.u, window_.u + period) : extent_.u_range();
  QELinterval const along =
      chart_.period(1) > 0.0 ? QELinterval(window_.v, window_.v + chart_.period(1)) : extent_.v_range();
  std::vector<double> breaks{along.start_pt(), along.end_pt()};
  for (seam_crossing const& crossing : seam_crossings_) breaks.push_back(crossing.v);
  std::ranges::sort(breaks);

  std::vector<closing_line> lines;
  for (std::size_t i = 1; i < breaks.size(); ++i) {
    QELinterval const stretch(breaks[i - 1], breaks[i]);
    // Between two breaks the winding number on the side does not change, so the middle speaks for
    // the whole stretch.
    int const low = winding_at_low_u(stretch.mid_pt());
    int const high = period > 0.0 ? low : winding_beyond(0, 1);
    if (low != 0) lines.push_back({across.start_pt(), stretch, -low});
    if (high != 0) lines.push_back({across.end_pt(), stretch, high});
  }
  return lines;
}

// Cuts the extent at the places where the boundary crosses the line, and keeps the intervals whose
// middle is inside the face. The crossings stay rough unless two neighbours are closer than their
// errors.
std::vector<QELinterval> face_domain::inside_spans(int running_direction, double other_value) const {
  int const fixed = 1 - running_direction;
  QELinterval const& whole = extent_.range(running_direction);
  double const value = within_period(other_value, window_[fixed], chart_.period(fixed));

  struct boundary_crossing {
    double u;
    double error;
    int step;  // of the winding number
    boundary_piece const* piece;
  };
  std::vector<boundary_crossing> crossings;
  for (boundary_piece const* piece : pieces_across(fixed, value)) {
    auto const [u, error] = rough_crossing_of_piece(chart_, *piece, fixed, value);
    crossings.push_back({u, error, piece->from.uv[fixed] <= value ? -orientation_ : orientation_, piece});
  }
  // Where a face is narrow and its pieces are long, a rough end might lie beyond the other one.
  std::ranges::sort(crossings, {}, &boundary_crossing::u);
  for (std::size_t i = 1; i < crossings.size(); ++i) {
    boundary_crossing &one = crossings[i - 1], &next = crossings[i];
    if (next.u - one.u > std::max(one.error, next.error)) continue;
    for (boundary_crossing* each : {&one, &next}) {
      if (each->error == 0.0) continue;
      each->u = crossing_of_piece(chart_, *each->piece, fixed, value).uv[running_direction];
      // Marks the crossing as exact, so that it is not computed again when it is compared with its
      // next neighbour.
      each->error = 0.0;
    }
  }
  std::vector<double> breaks{whole.start_pt(), whole.end_pt()};
  // Crossings come in the window's period, while the extent may lie differently, so they are
  // brought into it and clamped to its ends.
  for (boundary_crossing const& each : crossings)
    breaks.push_back(whole.clamp(reduce_to_range(whole, chart_.period(running_direction), each.u)));
  std::ranges::sort(breaks);
  // Along a line of constant v the crossings themselves tell; see winding().
  auto const is_inside = [&](QELpar_pos const& probe) {
    // With v running, the crossings at hand lie on the wrong line for the count, so a full query
    // is needed.
    if (running_direction != 0) return contains(probe);
    double const u = within_period(probe.u, window_.u, chart_.period(0));
    int count = winding_at_low_u(value);
    for (boundary_crossing const& each : crossings) count += each.u <= u ? each.step : 0;
    return count > 0;
  };

  // Parameters far from zero are rounded more coarsely than the resolution.
  double const farthest = std::max(std::fabs(breaks.front()), std::fabs(breaks.back()));
  double const shortest = std::max(QELresnor, relative_rounding * farthest);
  std::vector<QELinterval> spans;
  for (std::size_t i = 1; i < breaks.size(); ++i) {
    QELinterval const span(breaks[i - 1], breaks[i]);
    QELpar_pos probe(value, value);
    probe[running_direction] = span.mid_pt();
    // Spans that meet at a break are kept apart, not merged.
    if (span.length() > shortest && is_inside(probe)) spans.push_back(span);
  }
  return spans;
}

// Picks a line of constant v and takes a point in its longest inside span. An empty result means
// an infinite extent or a line that found no span; another attempt gives another line.
std::optional<QELpar_pos> face_domain::interior_point(int attempt) const {
  if (!extent_.finite()) return std::nullopt;
  // Irrational strides spread the attempts evenly.
  auto const scattered = [attempt](double stride) {
    // For attempts from 0 up the fraction stays between 0.1 and 0.9, away from the ends. Attempt 0
    // gives about 0.45.
    return 0.1 + 0.8 * std::fmod(odd_fraction + attempt * stride, 1.0);
  };
  double const v = extent_.v_range().interpolate(scattered(std::numbers::phi));
  std::vector<QELinterval> const spans = inside_spans(0, v);
  if (spans.empty()) return std::nullopt;
  return QELpar_pos(std::ranges::max(spans, {}, &QELinterval::length).interpolate(scattered(std::numbers::sqrt2)), v);
}

bool face_domain::near_boundary(QELposition const& position, double margin) const {
  // The allowance is the largest of the margin, the tolerance of the edge or vertex itself, and
  // the resolution.
  auto const within = [&](double gap, double tolerance) { return gap <= std::max({margin, tolerance, QELresabs}); };
  for (int const index : coedge_tree_.overlapping(QELbox(position), std::max(margin, QELresabs))) {
    EDGE const* edge = coedges_[index]->edge();
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      if (has_point(vertex) && within(distance(position, vertex->position()), vertex->get_tolerance())) return true;
    }
    if (within(closest_point_on_edge(edge, position).distance, edge->get_tolerance())) return true;
  }
  return false;
}

point_face_containment face_domain::classify(QELposition const& position, QELpar_pos const* guess) const {
  surface_chart::foot const foot = chart_.project(position, guess, QELresfit);
  // A foot that is not perpendicular has stopped at the end of the surface.
  bool const beyond_surface =
      !foot.normal.is_zero() && !perpendicular_part(position - foot.position, foot.normal).is_zero();
  // The boundary comes before the winding number, which cannot tell a point on an edge from one
  // beside it. A point straight above the surface is judged by its foot, whatever its height.
  if (near_boundary(beyond_surface ? position : foot.position)) return point_boundary_face;
  if (beyond_surface && near_boundary(foot.position)) return point_outside_face;

  // At a pole the winding number is that of its surroundings.
  QELpar_pos uv = foot.uv;
  for (int direction : {0, 1}) {
    QELinterval const& range = chart_.range(direction);
    if (chart_.period(direction) > 0.0) continue;
    if (!range.contains(uv[direction], QELresabs)) return point_outside_face;
    // Pulled slightly inside the range, so that the query does not fall exactly on its end.
    uv[direction] = enlarge_interval(range, -QELresnor).clamp(uv[direction]);
  }
  return contains(uv) ? point_inside_face : point_outside_face;
}

namespace {

// Changes whenever anything that a domain was made from does. That a face or an edge was relinked, or given an
// attribute, changes nothing.
std::uint64_t signature_of(FACE const* face) {
  std::uint64_t hash = face->sense() == FORWARD ? 0 : 1;
  // The result depends on the order of the values, so the same coedges in another order give
  // another signature.
  auto const mix = [&hash](std::uint64_t value) { hash = (hash ^ value) * 0x9e3779b97f4a7c15u + (hash >> 32) + 1; };
  auto const mix_geometry = [&mix](ENTITY const* entity) { mix(entity ? entity->change_stamp() : 0); };
  mix_geometry(face->geometry());
  for (LOOP const* loop : loops_of(face)) {
    // Marks the start of a loop, so that the same coedges divided differently among loops do not
    // look alike.
    mix(1);
    for (COEDGE const* coedge : coedges_of(loop)) {
      EDGE const* const edge = coedge->edge();
      // Addresses count too, because a domain keeps pointers to its coedges and would otherwise go
      // on pointing to replaced ones.
      mix(reinterpret_cast<std::uintptr_t>(coedge));
      mix(reinterpret_cast<std::uintptr_t>(edge));
      if (!edge) continue;
      mix((coedge->sense() == FORWARD ? 2 : 0) + (edge->sense() == FORWARD ? 1 : 0));
      mix_geometry(coedge->geometry());
      mix_geometry(edge->geometry());
      for (VERTEX const* vertex : {edge->start(), edge->end()})
        mix_geometry(vertex ? vertex->geometry().get() : nullptr);
      for (double const value : {edge->start_param(), edge->end_param(), edge->get_tolerance()})
        mix(std::bit_cast<std::uint64_t>(value));
    }
  }
  return hash;
}

struct remembered_domain {
  std::shared_ptr<face_domain const> domain;
  std::uint64_t signature = 0;
  // The latest stamp when the signature was last compared. While no newer one has been given out,
  // the comparison can be skipped.
  std::uint64_t verified_at = 0;
  double resolution = 0.0;  // One that was made at a coarser resolution must not outlast it.
  bool used_lately = false;
  // This and the next serve is_domain_worthwhile(), which counts its questions for one stamp.
  std::uint64_t asked_at = 0;
  int times_asked = 0;
};

// Domains are bulky, and a long operation is soon done with most of them.
constexpr int new_domains_between_sweeps = 128;

// A domain goes with its face, or it would keep the geometry of a deleted body alive.
struct domain_memory : std::unordered_map<FACE const*, remembered_domain> {
  domain_memory() {
    set_entity_freed_hook([](ENTITY const* entity) {
      if (auto const* face = entity_cast<FACE>(entity)) remove_pif_cache(face);
    });
  }
  // Entities freed after the map is gone must not reach it through the hook.
  ~domain_memory() { set_entity_freed_hook(nullptr); }

  // Sweeps before it inserts, so the new entry cannot be swept at once. The reference stays good
  // until the entry is erased, since growth of an unordered_map does not move its elements.
  remembered_domain& entry_for(FACE const* face) {
    if (!contains(face) && ++added_ == new_domains_between_sweeps) sweep();
    remembered_domain& entry = (*this)[face];
    entry.used_lately = true;
    return entry;
  }

 private:
  // Clears the mark of entries used since the last sweep and erases the others, so an entry goes
  // at the second sweep after its last use. Whoever still shares its domain keeps that alive.
  void sweep() {
    for (auto entry = begin(); entry != end();)
      entry = std::exchange(entry->second.used_lately, false) ? std::next(entry) : erase(entry);
    added_ = 0;
  }

  int added_ = 0;
};

domain_memory& remembered_domains() {
  static domain_memory domains;
  return domains;
}

}  // namespace

// Tries the cheapest check first: an unchanged stamp returns the domain at once, a new stamp costs
// a signature, and the domain is remade just for a new signature or another resolution.
std::shared_ptr<face_domain const> domain_of(FACE const* face) {
  remembered_domain& entry = remembered_domains().entry_for(face);
  bool const usable = entry.domain && entry.resolution == QELresabs;
  if (usable && entry.verified_at == ENTITY::latest_stamp()) return entry.domain;

  std::uint64_t const signature = signature_of(face);
  if (!usable || entry.signature != signature) {
    entry.domain = std::make_shared<face_domain const>(face);
    // Set after the domain is made: should that throw, the old signature remains and the next call
    // tries again.
    entry.signature = signature;
    entry.resolution = QELresabs;
  }
  entry.verified_at = ENTITY::latest_stamp();
  return entry.domain;
}

// Says yes if a domain verified at the present stamp is at hand, or from the 17th question at one
// stamp on. Asking counts as a question, and a new stamp starts the count again.
bool is_domain_worthwhile(FACE const* face) {
  constexpr int glances = 16;
  remembered_domain& entry = remembered_domains().entry_for(face);
  std::uint64_t const now = ENTITY::latest_stamp();
  if (std::exchange(entry.asked_at, now) != now) entry.times_asked = 0;
  return (entry.domain && entry.verified_at == now) || ++entry.times_asked > glances;
}

// Does nothing for a face that has no entry. Domains already handed out live on with their
// holders.
void remove_pif_cache(FACE const* face) { remembered_domains().erase(face); }

}  // namespace qel
