#include "kernel/boolean/joined_faces.hpp"

#include <algorithm>
#include <optional>
#include <utility>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// The last test reads the partner, so an edge must have two coedges to get that far. An edge with
// one face on both sides is no border between faces.
bool can_go(EDGE const* edge) {
  return edge->geometry() && !is_TEDGE(edge) && parts_nothing(edge) &&
         edge->coedge()->face() != edge->coedge()->partner()->face();
}

// The first takes the place of the second in the body.
void take_over(FACE* face, FACE* other) {
  face->set_loop(other->loop());
  for (LOOP* loop : loops_of(face)) loop->set_face(face);
  other->set_loop(nullptr);
  // The shell is read from the other face, so this has to come before that is extracted.
  add_face(other->shell(), face);
  extract_face(other);
}

FACE* put_aside(FACE* face) {
  auto* const stand_in = new FACE(nullptr, nullptr, face->geometry(), face->sense());
  stand_in->set_sides(face->sides());
  stand_in->set_cont(face->cont());
  take_over(stand_in, face);
  return stand_in;
}

// Only the first face may lack a surface.
bool share_surface(FACE const* a, FACE const* b) {
  return a->geometry() && same_surfaces(a->geometry()->equation(), a->sense() == REVERSED, b->geometry()->equation(),
                                        b->sense() == REVERSED);
}

// The stretch of a whole curve, in the period in which it has more than a point in common with the range.
std::optional<QELinterval> in_period_of(QELinterval const& range, QELinterval const& stretch, double period) {
  // With a period of 10, a range from 8 to 12 and a stretch from 1 to 3, the stretch is moved to
  // 11 to 13, which shares a length of 1 with the range. On an open curve the period is zero and
  // the shifts change nothing.
  for (double const shift : {0.0, period, -period}) {
    QELinterval const moved = stretch + shift;
    if ((moved & range).length() > QELresnor) return moved;
  }
  return std::nullopt;
}

// The edge itself the first time, and then others like it.
EDGE* draw_edge(EDGE* edge, VERTEX* start, VERTEX* end, QELinterval const& range) {
  // An edge that has coedges has been drawn already, so a new one is made on the same curve.
  if (edge->coedge()) return make_edge_to_draw(start, end, edge->geometry(), edge->sense(), range);
  // The new range may go beyond the old one, to which the curve could still be cut down.
  if (curve const& shape = edge->geometry()->equation(); shape.subsetted()) {
    edge->set_geometry(make_curve(*shape.unsubset()));
  }
  attach_edge(edge, start, end);
  edge->set_param_range(range);
  auto* const forward = new COEDGE(edge, FORWARD);
  auto* const backward = new COEDGE(edge, REVERSED);
  forward->set_partner(backward);
  backward->set_partner(forward);
  return edge;
}

}  // namespace

joined_faces::joined_faces(ENTITY_LIST const& edges) {
  ENTITY_LIST faces, chosen;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (can_go(edge)) faces.add({edge->coedge()->face(), edge->coedge()->partner()->face()});
  }
  for (FACE* face : faces.array<FACE>()) {
    region_ |= get_face_box(face);
    for (COEDGE const* coedge : coedges_of(face)) {
      home_[coedge] = face;
      // This also takes edges that were not asked for. If those between A and B and between B and
      // C go, one between A and C would be left with the same face on both sides.
      if (can_go(coedge->edge()) && faces.contains(coedge->partner()->face())) chosen.add(coedge->edge());
    }
  }
  // All joints are noted before the first merge, which changes the faces beside the edges that
  // remain.
  for (EDGE* edge : chosen.array<EDGE>()) {
    COEDGE const* const forward = edge->coedge()->sense() == FORWARD ? edge->coedge() : edge->coedge()->partner();
    std::unique_ptr<curve> path = edge->oriented_curve();
    path->limit(edge->param_range());
    auto const on_rim = [&](VERTEX const* vertex) {
      // An end where only chosen edges meet is not on the rim, and will not be moved outwards
      // later.
      return !std::ranges::all_of(edges_around(vertex), [&](EDGE const* each) { return chosen.contains(each); });
    };
    joints_.push_back({edge,
                       std::move(path),
                       forward->face(),
                       forward->partner()->face(),
                       {on_rim(edge->start()), on_rim(edge->end())}});
  }
  for (EDGE* edge : chosen.array<EDGE>()) take_away(edge);
}

joined_faces::~joined_faces() = default;

bool joined_faces::was_joined(FACE const* face) const {
  return std::ranges::any_of(joints_, [&](joint const& each) { return each.left == face || each.right == face; });
}

// Of two faces the younger goes, and must first be replaced, or it would be lost.
void joined_faces::take_away(EDGE* edge) {
  FACE *const face = edge->coedge()->face(), *const other = edge->coedge()->partner()->face();
  FACE* const going = face->serial_number() < other->serial_number() ? other : face;
  if (face != other && was_joined(going)) {
    put_aside(going);
    aside_.add(going);
  }
  merge_edge_list({edge}, ends_);
}

// How far the edge goes on towards `limit` in a face that has grown there: up to the next place where another ends.
// Where two would come towards each other, or several ended at one point, the first goes on alone.
double joined_faces::new_end(joint const& own, bool at_end, curve const& whole, double limit) const {
  constexpr double angle = 1e-5;
  double const old = at_end ? own.path->param_range().end_pt() : own.path->param_range().start_pt();
  // Only an end on the rim may move, and only outwards.
  if (!own.ends_on_rim[at_end] || (at_end ? limit <= old : limit >= old)) return old;
  double nearest = limit;
  bool goes_first = true, is_earlier = true;
  for (joint const& other : joints_) {
    if (&other == &own) is_earlier = false;
    if (&other == &own || !share_surface(other.left, own.left)) continue;
    for (bool const other_end : {false, true}) {
      QELinterval const range = other.path->param_range();
      double const tip = other_end ? range.end_pt() : range.start_pt();
      QELposition const point = other.path->eval_position(tip);
      double t = 0.0;
      if (!whole.test_point_tol(point, QELresabs, old, t)) continue;
      // The parameter is brought into the period of the gap: with a period of 10, an old end at 8
      // and a limit of 14, a tip found at 1 counts as 11.
      t = nearest_periodic(t, whole.natural_period(), 0.5 * (old + limit));
      QELunit_vector const here = whole.eval_direction(t), onward = other.path->eval_direction(tip);
      // The other would grow towards this one: an end facing an end with opposite directions, or a
      // start facing an end with equal ones.
      bool const comes_back = biparallel(onward, here, angle) && (dot(onward, here) < 0.0) == (other_end == at_end);
      // The other ends where this one does. This one stays if the other comes earlier in the list
      // or would grow back over it.
      if (same_point(point, whole.eval_position(old))) {
        if (is_earlier || comes_back) return old;
      } else if (at_end ? old < t && t < nearest : nearest < t && t < old) {
        nearest = t;
        // With the old end at 2 and the limit at 9, a tip at 5 gives 5. If an earlier joint comes
        // back from there, the result is 2, and the gap is left to that one.
        goes_first = !is_earlier || !comes_back;
      }
    }
  }
  return goes_first ? nearest : old;
}

void joined_faces::draw_in(FACE* face) {
  std::vector<VERTEX*> vertices;
  // Joints that meet at a point must share one vertex, so those already found for this face are
  // tried first.
  auto const vertex_at = [&](QELposition const& point) {
    auto const known =
        std::ranges::find_if(vertices, [&](VERTEX const* vertex) { return same_point(vertex->position(), point); });
    return known != vertices.end() ? *known : vertices.emplace_back(boundary_vertex_at(face, point));
  };
  std::vector<EDGE*> drawn;
  std::vector<std::pair<EDGE*, EDGE*>> divided;
  for (joint const& each : joints_) {
    if (!share_surface(face, each.left)) continue;
    surf_surf_int whole(each.path->make_copy());
    // Only the copy is extended. The joint's own path keeps the old range, which is needed below.
    whole.cur->unlimit();
    QELinterval const range = each.path->param_range();
    double const period = whole.cur->natural_period();
    auto const is_whole_turn = [&](QELinterval const& turn) {
      return period > 0.0 && turn.length() > period - QELresnor;
    };
    for (QELinterval const& found : stretches_inside(face, whole)) {
      std::optional<QELinterval> const stretch = in_period_of(range, found, period);
      if (!stretch) continue;
      double const from = stretch->start_pt(), to = stretch->end_pt();
      // Inside the old range the face's boundary decides, and beyond it new_end does. For a range
      // from 2 to 8 and a stretch from 4 to 12, the part starts at 4 and ends between 8 and 12.
      QELinterval part(from < range.start_pt() ? new_end(each, false, *whole.cur, from) : from,
                       to > range.end_pt() ? new_end(each, true, *whole.cur, to) : to);
      // A closed curve has no end to move. If both are whole turns, the second line wins and the
      // old range stays, with its old seam.
      if (is_whole_turn(range)) part = *stretch;
      if (is_whole_turn(*stretch)) part = range;
      VERTEX* const start = vertex_at(whole.cur->eval_position(part.start_pt()));
      VERTEX* const end = vertex_at(whole.cur->eval_position(part.end_pt()));
      EDGE* const edge = draw_edge(each.edge, start, end, part);
      for (COEDGE const* coedge : coedges_of(edge)) {
        // The path runs along the edge, so the forward coedge has the left face again. former_face
        // relies on this.
        beside_joint_[coedge] = coedge->sense() == FORWARD ? each.left : each.right;
      }
      drawn.push_back(edge);
      if (edge != each.edge) divided.emplace_back(each.edge, edge);
    }
  }
  for (FACE* piece : split_face_along(face, drawn)) pieces_.add(piece);
  for (EDGE const* edge : drawn) {
    // The drawn edge has not parted the face, so there are no two sides to give back.
    if (edge->coedge()->face() == edge->coedge()->partner()->face()) sys_error(BOOL_BAD_LOOPS);
  }
  for (auto const& [edge, piece] : divided) split_attrib(edge, piece);
}

// By the edges that part it from others or else, since those of the old boundary may have been merged, by most of its
// boundary. Null for a piece that has nothing of either.
FACE* joined_faces::former_face(FACE const* piece) const {
  for (face_by_side const* known : {&beside_joint_, &home_}) {
    std::vector<FACE*> found;
    for (COEDGE const* coedge : coedges_of(piece)) {
      if (auto const side = known->find(coedge); side != known->end()) found.push_back(side->second);
    }
    // The face named most often wins: A, A and B give A.
    if (!found.empty())
      return *std::ranges::max_element(found, {}, [&](FACE* face) { return std::ranges::count(found, face); });
  }
  return nullptr;
}

void joined_faces::give_back_faces() {
  // Pairs are collected first, since two pieces may hold each other's FACE. Both must be put aside
  // before either can be given back.
  std::vector<std::pair<FACE*, FACE*>> wrong;
  for (FACE* piece : pieces_.array<FACE>()) {
    FACE* const former = former_face(piece);
    if (!former || former == piece) continue;
    // One that stood for them all may be left with another's part.
    if (was_joined(piece)) {
      aside_.add(piece);
      piece = put_aside(piece);
    }
    wrong.emplace_back(piece, former);
  }
  for (auto const& [piece, former] : wrong) {
    // If several pieces come from one FACE, the first gets it and the others keep their own.
    if (!aside_.contains(former)) continue;
    aside_.remove(former);
    // The piece may lie on another surface record than the FACE had, so that comes along with the
    // loops.
    former->set_geometry(piece->geometry());
    former->set_sense(piece->sense());
    take_over(former, piece);
    piece->lose();
  }
  // No piece has claimed these, so they have no place in the body any more.
  for (ENTITY* face : aside_) face->lose();
}

void joined_faces::part(BODY const* body) {
  for (FACE* face : faces_near(body, region_, QELresabs)) {
    if (std::ranges::any_of(joints_, [&](joint const& each) { return share_surface(face, each.left); })) draw_in(face);
  }
  give_back_faces();
  // An edge still without coedges was drawn in no face.
  for (joint const& each : joints_) {
    if (!each.edge->coedge()) each.edge->lose();
  }
}

}  // namespace qel
