/*
 * Draws requests for the extended blend interface and writes them as script statements.
 * choose_extended picks a smooth chain of sharp edges, lets one of the choosers in kinds draw
 * proportions for it, and then finds a size that has room and does not change too fast along the
 * chain. The second half draws bodies with a line imprinted beside an edge, for rounds that are to
 * end on that line. Numbers are drawn when a request is chosen and kept by value in the closures,
 * so writing it again gives the same text.
 */
#include "tests/stress/extended_requests.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>

#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/stress/room.hpp"

namespace qel {

namespace stress {
namespace {

// Without edges if in_order found no order for them, which callers must test before they use the
// first edge.
struct smooth_chain {
  edge_array edges;  // In order.
  bool closed = false;
  QELposition from;  // Says which way it runs: the start, or a point on the face that a closed one has on its left.
  double length = 0;
  QELinterval bend;
};

// On the face beside an edge. Nearer to one of its ends, since the chain may be smooth here and yet end at a vertex
// where another sharp edge arrives: then it is the nearer end that counts.
QELposition point_beside(EDGE const* edge) {
  COEDGE* const coedge = edge->coedge();
  double const t = coedge->param_range().interpolate(0.25);
  // The face normal crossed with the direction of the coedge points to its left, into the face.
  QELvector const inwards = coedge_param_norm(coedge, t) * coedge_param_dir(coedge, t);
  return coedge_param_pos(coedge, t) + 1e-3 * edge->length() * inwards;
}

// Whether two of the edges meet in a cusp, which no law can follow.
bool has_cusp(edge_array const& edges) {
  // Directions away from the shared vertex. Links that go on smoothly give a product near -1,
  // those that turn back on themselves one near 1.
  auto const leaving = [](EDGE const* edge, VERTEX const* vertex) {
    return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
  };
  for (EDGE const* edge : edges) {
    for (VERTEX const* vertex : vertices_of(edge)) {
      for (EDGE const* other : edges) {
        bool const meet = other != edge && (other->start() == vertex || other->end() == vertex);
        if (meet && dot(leaving(edge, vertex), leaving(other, vertex)) > 0.0) return true;
      }
    }
  }
  return false;
}

smooth_chain chain_through(EDGE* edge) {
  auto const [edges, start] = in_order(with_tangent_chains({edge}));
  if (edges.empty()) return {};
  // Walks over all the links. A chain that comes back to where it started is closed.
  VERTEX* end = start;
  for (EDGE const* link : edges) end = other_end(link, end);
  smooth_chain chain{edges, end == start, start->position(), length_of(edges), {}};
  if (chain.closed) chain.from = point_beside(edges.front());
  for (EDGE const* link : edges) chain.bend |= bend_along(link);
  return chain;
}

// Uses up the length edge by edge. With edges of 10 and 30 and a fraction of 0.5, 20 is to go: 10
// is spent on the first edge, and the point lies a third of the way along the second.
QELposition point_along(smooth_chain const& chain, double fraction) {
  double rest = fraction * chain.length;
  VERTEX const* joint = nullptr;
  for (std::size_t i = 0; i < chain.edges.size(); ++i) {
    EDGE const* const edge = chain.edges[i];
    // An open chain is entered at the end that lies at from. For a closed one from is a point on a
    // face, so the first edge is taken in its own direction.
    if (!joint) joint = chain.closed || edge->start()->position() == chain.from ? edge->start() : edge->end();
    bool const forwards = edge->start() == joint;
    // The last edge takes whatever is left, so that rounding cannot lead past the end of the
    // chain.
    if (rest <= edge->length() || i + 1 == chain.edges.size()) {
      double const share = std::min(1.0, rest / edge->length());
      return edge_param_pos(edge, edge->param_range().interpolate(forwards ? share : 1 - share));
    }
    rest -= edge->length();
    joint = other_end(edge, joint);
  }
  return chain.from;
}

// What is asked for, with sizes in proportion to one that is still to be chosen.
struct proportions {
  std::function<void(script&, double)> write;  // All but the edges.
  double reach = 1;                            // Of the ball that needs as much room.
  // Divided by the length and multiplied by the size, it is a slope: a rise of 0.5 with size 4 on
  // a length of 20 gives 0.1.
  double rise = 0;                             // The greatest change of size by length, times the length.
  bool chamfers = false;
};

// A closed chain has to end with the size it began with, or there would be a step at the seam.
double taper(smooth_chain const& chain, double first, double least, dice& roll) {
  return chain.closed ? first : roll.between(least, 1);
}

proportions chamfer(smooth_chain const& chain, bool rounded, dice& roll) {
  // The centre lies in front of the edge, or one foot would fall beyond it.
  double const slant = std::max(0.0, std::cos(chain.bend.start_pt())), least = std::max(0.5, 0.5 + 0.5 * slant);
  // Where the least bend is 60 degrees, slant is 0.5 and least 0.75, so neither side is shorter
  // than three quarters of the other. From a right angle on, half is allowed.
  double const left = roll.between(least, 1), right = roll.between(least, 1);
  double const left_end = rounded && roll.chance(0.5) ? left : taper(chain, left, least, roll);
  // left_end is a copy if the left side keeps its size, so the exact comparison holds, and the
  // right side then keeps its size too.
  double const right_end = left_end == left ? right : taper(chain, right, least, roll);
  double corner[2] = {0, 0};
  if (rounded) {
    // At most 0.8 of the shortest side allowed, so the rounding stays smaller than both sides.
    // Zero leaves that corner sharp.
    for (double& radius : corner) radius = roll.chance(0.2) ? 0 : roll.between(0.05, 0.8 * least);
  }
  auto const write = [=, from = chain.from](script& out, double size) {
    out.statement("tvk_chamfer", {size * left, size * left_end, size * right, size * right_end});
    out.lengths({size * corner[0], size * corner[1]}).point("from", from);
  };
  return {write, 1 + 0.5 * slant, std::max(std::abs(left_end - left), std::abs(right_end - right)), true};
}

proportions tapered_chamfer(smooth_chain const& chain, dice& roll) { return chamfer(chain, false, roll); }
proportions rounded_chamfer(smooth_chain const& chain, dice& roll) { return chamfer(chain, true, roll); }

proportions eased_round(smooth_chain const& chain, dice& roll) {
  double const start = roll.between(0.3, 1), end = taper(chain, start, 0.3, roll);
  auto const write = [=, from = chain.from](script& out, double size) {
    out.statement("set_tvk_round", {size * start, size * end}).point("from", from);
  };
  // The steepest part is taken as 1.5 times the average, which is the slope of the cubic 3t^2 -
  // 2t^3 at its middle. From 0.4 to 1 the rise is 0.9.
  return {write, 1, 1.5 * std::abs(end - start)};
}

proportions radii_at_positions(smooth_chain const& chain, dice& roll) {
  struct fix {
    double at, radius;
  };
  std::vector<fix> fixes;
  int const count = roll.whole(2, 4);
  bool const at_ends = !chain.closed && roll.chance(0.7);
  double rise = 0;
  for (int i = 0; i < count; ++i) {
    // Three fixes at the ends come to 0, 0.5 and 1. Otherwise each stays in the middle of its own
    // slot, so neighbours are at least 0.6 of a slot apart and the division below is never by
    // zero.
    double const place = at_ends ? i / (count - 1.0) : (i + roll.between(0.3, 0.7)) / count;
    fixes.push_back({place, roll.between(0.4, 1)});
    if (i > 0) {
      fix const before = fixes[i - 1];
      rise = std::max(rise, std::abs(fixes[i].radius - before.radius) / (place - before.at));
    }
  }
  // The way from the last fix over the seam to the first: with fixes at 0.2 and 0.8 it is 0.4.
  double const round_the_ring = fixes.front().at + 1 - fixes.back().at;
  if (chain.closed) rise = std::max(rise, std::abs(fixes.front().radius - fixes.back().radius) / round_the_ring);
  std::vector<QELposition> places;
  for (fix const& each : fixes) places.push_back(point_along(chain, each.at));
  auto const write = [=](script& out, double size) {
    out.statement("round_through");
    for (std::size_t i = 0; i < fixes.size(); ++i) out.point("", places[i]).lengths({size * fixes[i].radius});
  };
  // The law may swing beyond its fixes.
  return {write, 1.4, 2 * rise};
}

proportions fixed_width(smooth_chain const& chain, dice&) {
  // The chord between the feet of a ball of radius 1 where the bend is least, about 1.41 at a
  // right angle. Where the edge bends more, a smaller ball spans the same width, so a reach of 1
  // is enough.
  double const width = 2 * std::sin(chain.bend.start_pt() / 2);
  auto const write = [=, from = chain.from](script& out, double size) {
    out.statement("set_tvk width", {size * width}).point("from", from);
  };
  return {write};
}

proportions ellipse(smooth_chain const& chain, dice& roll) {
  double major[2], minor[2];
  int angle[2];
  for (int const end : {0, 1}) {
    // The end copies the start, which is why the start is drawn first. On a closed chain it must,
    // so that the section meets itself.
    bool const level = end == 1 && (chain.closed || roll.chance(0.3));
    major[end] = level ? major[0] : roll.between(0.5, 1);
    minor[end] = level ? minor[0] : major[end] * roll.between(0.6, 1);
    angle[end] = level ? angle[0] : roll.whole(-45, 90);
  }
  char const* const side = roll.chance(0.5) ? "left" : "right";
  auto const write = [=, from = chain.from](script& out, double size) {
    out.statement("set_tvk ellipse", {size * major[0], size * major[1], size * minor[0], size * minor[1]});
    out.numbers({1.0 * angle[0], 1.0 * angle[1]}).word(side).point("from", from);
  };
  // Where it is flattest it is as wide as this.
  double const reach = std::max(major[0] * major[0] / minor[0], major[1] * major[1] / minor[1]);
  // A turning section also moves its outline, the more so the longer it is than wide. A quarter
  // turn with axes of 1 and 0.6 adds about 0.63.
  double const turning =
      std::abs(angle[1] - angle[0]) * QEL_PI / 180 * std::max(major[0] - minor[0], major[1] - minor[1]);
  return {write, std::max(1.3, reach), std::abs(major[1] - major[0]) + turning};
}

struct kind_of_request {
  char const* name;
  proportions (*choose)(smooth_chain const&, dice&);
};
constexpr kind_of_request kinds[] = {{"tapered", tapered_chamfer}, {"rounded", rounded_chamfer},
                                     {"eased", eased_round},       {"positions", radii_at_positions},
                                     {"width", fixed_width},       {"ellipse", ellipse}};

double any_size(double fitting, dice& roll) {
  using limits = std::numeric_limits<double>;
  // About 1.35 to 20 times what was chosen to fit. The other values are zero, negative, tiny, huge
  // or not finite.
  if (roll.chance(0.7)) return fitting * std::exp(roll.between(0.3, 3));
  return roll.one_of<double>({0, -fitting, 1e-7, 1e300, limits::quiet_NaN(), limits::infinity()});
}

}  // namespace

std::span<char const* const> extended_kinds() {
  // Static because the span that is returned only refers to it.
  static std::vector<char const*> const names = [] {
    std::vector<char const*> all;
    for (kind_of_request const& kind : kinds) all.push_back(kind.name);
    return all;
  }();
  return names;
}

std::optional<extended_request> choose_extended(char const* name, BODY const* body, double wild_share, dice& roll) {
  // The size may change this fast along the chain.
  constexpr double steepest = 0.3, share = 0.95;
  // The body must have at least one sharp edge, or there is nothing to choose from.
  edge_array const edges = sharp_edges_of(body);
  smooth_chain chain = chain_through(roll.one_of(edges));
  // Few edges run smoothly into others.
  for (int tries = roll.chance(0.6) ? 10 : 0; tries > 0 && chain.edges.size() == 1; --tries) {
    chain = chain_through(roll.one_of(edges));
  }
  auto const like_first = [&](EDGE const* edge) {
    return bl_edge_mid_cvx(edge) == bl_edge_mid_cvx(chain.edges.front());
  };
  // Comes before the comparison of convexity, which reads the first edge.
  if (chain.edges.empty() || reach_an_apex(chain.edges) || has_cusp(chain.edges)) return std::nullopt;
  // One surface cannot pass from a convex edge to a concave one.
  if (!std::ranges::all_of(chain.edges, like_first)) return std::nullopt;
  // The name must be one that extended_kinds lists, for the entry found is used directly.
  auto const kind = std::ranges::find(kinds, std::string_view(name), &kind_of_request::name);
  proportions const wanted = kind->choose(chain, roll);

  std::vector<edge_blend> blends;
  // Room is measured with a ball on each edge, for chamfers as well. A greater reach therefore
  // leads to a smaller size.
  for (EDGE const* edge : chain.edges) blends.push_back({edge, false, wanted.reach});
  double size = share * fitting_factor(body, blends) * roll.between(0.05, 1);
  // With a rise of 0.6, a length of 10 and a size of 8 the slope would be 0.48, so the size comes
  // down to 5. A rise of zero never gets to the division.
  if (wanted.rise * size > steepest * chain.length) size = steepest * chain.length / wanted.rise;
  if (size <= 0) return std::nullopt;
  bool const wild = roll.chance(wild_share);
  // Follows the test for a positive size, so that zero and negative sizes can get through on
  // purpose.
  if (wild) size = any_size(size, roll);

  // Holds pointers to the edges and asks for their middles only when it is called, so the body
  // must live until then.
  auto const write = [=](script& out) {
    wanted.write(out, size);
    for (EDGE const* edge : chain.edges) out.point("at", edge_mid_pos(edge));
    if (std::string_view(name) != "positions" && !wanted.chamfers) {
      if (wild) out.statement("expect sound");
      out.statement("fix");
    }
  };
  return extended_request{write, chain.edges, size, wanted.rise > 0, !wild};
}

// ---- Holdlines

namespace {

double tenths(dice& roll, double low, double high) { return std::round(10 * roll.between(low, high)) / 10; }

void imprint_at_height(script& out, double height, double reach) {
  // A box without thickness, wide enough to cross the whole body at that height.
  out.statement("imprint", {-reach, -reach, height, reach, reach, height});
}

void hold(script& out, QELposition const& edge, QELposition const& line) {
  // Only stored here, with copies of both points, so that the body can be written without its
  // blend.
  out.blend = [=](script& call) { call.statement("holdline_round").point("edge", line).point("at", edge); };
}

// Beside a straight edge, at these distances from its ends and its middle.
struct line_beside {
  double start, middle, end;

  line_beside(dice& roll, double low, double high) : start(tenths(roll, low, high)), end(tenths(roll, low, high)) {
    middle = (start + end) / 2;
    // Shifts the middle by at most 0.3 of the shorter distance, so the line bows but stays on its
    // side of the edge.
    if (roll.chance(0.4)) middle += tenths(roll, -0.3, 0.3) * std::min(start, end);
  }

  // A wall on the line that reaches past both ends.
  void cut(script& out, double length, double low, double high) const {
    // The line is carried on by 1 at both ends. For a length of 20 and distances 2 and 4 the slope
    // is 0.1, and the wall runs from 1.9 at -1 to 4.1 at 21.
    double const slope = (end - start) / length;
    out.statement("wall", {low, high, -1, start - slope});
    if (middle != (start + end) / 2) out.word("via", {length / 2, middle});
    out.lengths({length + 1, end + slope});
  }
};

// The top of a block whose front leans.
void leaning_front(script& out, dice& roll) {
  double const length = tenths(roll, 15, 40), height = tenths(roll, 8, 15), lean = tenths(roll, -4, 4);
  line_beside const line(roll, 1, 5);
  out.statement("hull", {0, lean, 0, length, lean, 0, length, 20, 0, 0, 20, 0});
  out.lengths({0, 0, height, length, 0, height, length, 20, height, 0, 20, height});
  line.cut(out, length, height - 1, height + 1);
  imprint_at_height(out, height, 100);
  // Here the blend takes material away from an outer edge. At the foot of a step or boss, where it
  // adds some, the value is 1.
  out.growth = -1;
  hold(out, {length / 2, 0, height}, {length / 2, line.middle, height});
}

// The foot of a step.
void step_foot(script& out, dice& roll) {
  double const length = tenths(roll, 15, 40), height = tenths(roll, 6, 12);
  line_beside const line(roll, 1, 5);
  out.statement("block", {0, -15, -5, length, 20, 0}).statement("block", {0, -15, -5, length, 0, height});
  out.statement("unite");
  line.cut(out, length, -1, 1);
  imprint_at_height(out, 0, 100);
  out.growth = 1;
  hold(out, {length / 2, 0, 0}, {length / 2, line.middle, 0});
}

void curved_top(script& out, dice& roll) {
  line_beside const line(roll, 2, 6);
  out.statement("slab", {0, 0, 60, 60});
  for (int i = 0; i < 16; ++i) out.lengths({1.0 * roll.whole(19, 24)});
  line.cut(out, 60, -1, 40);
  out.statement("imprint", {-1, -1, 15, 61, 61, 35});
  out.growth = -1;
  // The heights are drawn from 19 to 24, so 21 only lies near the edge and the line, not exactly
  // on them.
  hold(out, {30, 0, 21}, {30, line.middle, 21});
}

// A circle round or inside another one, and off its centre.
void eccentric_ring(script& out, dice& roll) {
  // The shift stays below 0.4 of the gap, so the circles never touch: with a gap of 2 at least 1.2
  // is left at the narrowest place.
  double const radius = tenths(roll, 5, 10), gap = tenths(roll, 1.5, 3.5), shift = gap * roll.between(0, 0.4);
  bool const boss = roll.chance(0.5);
  double const ring = boss ? radius + gap : radius - gap;
  if (boss) {
    out.statement("block", {-20, -20, -5, 20, 20, 0});
    out.statement("cone", {0, 0, 0, 0, 0, 12, radius, radius - tenths(roll, 0, 2)}).statement("unite");
  } else {
    out.statement("cone", {0, 0, -12, 0, 0, 0, radius + tenths(roll, -1, 1), radius});
  }
  out.statement("cylinder", {shift, 0, -1, shift, 0, 1, ring});
  imprint_at_height(out, 0, 100);
  out.growth = boss ? 1 : -1;
  hold(out, {0, radius, 0}, {shift + ring, 0, 0});
}

// Round the branch of a tee, on the main pipe.
void ring_on_a_pipe(script& out, dice& roll) {
  double const radius = tenths(roll, 3, 5), gap = tenths(roll, 1, 2), shift = gap * roll.between(0, 0.3);
  out.statement("cylinder", {-20, 0, 0, 20, 0, 0, 10}).statement("cylinder", {0, 0, 0, 0, 0, 25, radius});
  // The ring has a radius of at most 7 on a pipe of 10, so it lies about 7.1 or more above the
  // axis. The box that follows begins at 2 and thus takes it in whole without the underside of the
  // pipe.
  out.statement("unite").statement("cylinder", {shift, 0, 2, shift, 0, 20, radius + gap});
  out.statement("imprint", {-20, -15, 2, 20, 15, 15});
  out.growth = 1;
  hold(out, {radius, 0, 10}, {shift + radius + gap, 0, 10});
}

void holdline(script& out, dice& roll) {
  roll.one_of<void (*)(script&, dice&)>({leaning_front, step_foot, curved_top, eccentric_ring, ring_on_a_pipe})(out,
                                                                                                                roll);
}

}  // namespace

// Besides its statements, each of these shapes sets growth and blend on the script, so whoever
// draws one has to keep the script and not just its text.
family const held_family = {"holdline", holdline};

}  // namespace stress

}  // namespace qel
