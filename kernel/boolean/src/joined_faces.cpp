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

bool can_go(EDGE const* edge) {
  return edge->geometry() && !is_TEDGE(edge) && parts_nothing(edge) &&
         edge->coedge()->face() != edge->coedge()->partner()->face();
}

// The first takes the place of the second in the body.
void take_over(FACE* face, FACE* other) {
  face->set_loop(other->loop());
  for (LOOP* loop : loops_of(face)) loop->set_face(face);
  other->set_loop(nullptr);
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

bool share_surface(FACE const* a, FACE const* b) {
  return a->geometry() && same_surfaces(a->geometry()->equation(), a->sense() == REVERSED, b->geometry()->equation(),
                                        b->sense() == REVERSED);
}

// The stretch of a whole curve, in the period in which it has more than a point in common with the range.
std::optional<QELinterval> in_period_of(QELinterval const& range, QELinterval const& stretch, double period) {
  for (double const shift : {0.0, period, -period}) {
    QELinterval const moved = stretch + shift;
    if ((moved & range).length() > QELresnor) return moved;
  }
  return std::nullopt;
}

// The edge itself the first time, and then others like it.
EDGE* draw_edge(EDGE* edge, VERTEX* start, VERTEX* end, QELinterval const& range) {
  if (edge->coedge()) return make_edge_to_draw(start, end, edge->geometry(), edge->sense(), range);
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
      if (can_go(coedge->edge()) && faces.contains(coedge->partner()->face())) chosen.add(coedge->edge());
    }
  }
  for (EDGE* edge : chosen.array<EDGE>()) {
    COEDGE const* const forward = edge->coedge()->sense() == FORWARD ? edge->coedge() : edge->coedge()->partner();
    std::unique_ptr<curve> path = edge->oriented_curve();
    path->limit(edge->param_range());
    joints_.push_back({edge, std::move(path), forward->face(), forward->partner()->face()});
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

bool joined_faces::ends_at_another(joint const& own, double t) const {
  QELposition const point = own.path->eval_position(t);
  return std::ranges::any_of(joints_, [&](joint const& other) {
    QELinterval const range = other.path->param_range();
    return &other != &own && share_surface(other.left, own.left) &&
           (same_point(other.path->eval_position(range.start_pt()), point) ||
            same_point(other.path->eval_position(range.end_pt()), point));
  });
}

void joined_faces::draw_in(FACE* face) {
  std::vector<VERTEX*> vertices;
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
    whole.cur->unlimit();
    QELinterval const range = each.path->param_range();
    double const period = whole.cur->natural_period();
    bool const closed = period > 0.0 && range.length() > period - QELresnor;
    // Where the face has grown, the edge goes on to its new boundary.
    auto const end_at = [&](double own, double beyond) { return ends_at_another(each, own) ? own : beyond; };
    for (QELinterval const& found : stretches_inside(face, whole)) {
      std::optional<QELinterval> const stretch = in_period_of(range, found, period);
      if (!stretch) continue;
      double const from = stretch->start_pt(), to = stretch->end_pt();
      QELinterval part(from < range.start_pt() ? end_at(range.start_pt(), from) : from,
                       to > range.end_pt() ? end_at(range.end_pt(), to) : to);
      if (closed) part = stretch->length() > period - QELresnor ? range : *stretch;
      VERTEX* const start = vertex_at(whole.cur->eval_position(part.start_pt()));
      VERTEX* const end = vertex_at(whole.cur->eval_position(part.end_pt()));
      EDGE* const edge = draw_edge(each.edge, start, end, part);
      for (COEDGE const* coedge : coedges_of(edge)) {
        beside_joint_[coedge] = coedge->sense() == FORWARD ? each.left : each.right;
      }
      drawn.push_back(edge);
      if (edge != each.edge) divided.emplace_back(each.edge, edge);
    }
  }
  for (FACE* piece : split_face_along(face, drawn)) pieces_.add(piece);
  for (EDGE const* edge : drawn) {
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
    if (!found.empty())
      return *std::ranges::max_element(found, {}, [&](FACE* face) { return std::ranges::count(found, face); });
  }
  return nullptr;
}

void joined_faces::give_back_faces() {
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
    if (!aside_.contains(former)) continue;
    aside_.remove(former);
    former->set_geometry(piece->geometry());
    former->set_sense(piece->sense());
    take_over(former, piece);
    piece->lose();
  }
  for (ENTITY* face : aside_) face->lose();
}

void joined_faces::part(BODY const* body) {
  for (FACE* face : faces_near(body, region_, QELresabs)) {
    if (std::ranges::any_of(joints_, [&](joint const& each) { return share_surface(face, each.left); })) draw_in(face);
  }
  give_back_faces();
  for (joint const& each : joints_) {
    if (!each.edge->coedge()) each.edge->lose();
  }
}

}  // namespace qel
