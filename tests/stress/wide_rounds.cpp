// Rounds wider than their faces, and blends between given faces, edges and vertices. The shape is drawn round the ball,
// so that it is known to fit.
#include "tests/stress/bodies.hpp"

#include <cmath>
#include <optional>

#include "kernel/base/maths.hpp"

namespace qel {

namespace stress {

namespace {

double tenths(dice& roll, double low, double high) { return std::round(10 * roll.between(low, high)) / 10; }

// A wall of a given height that leans on a floor. The ball touches the floor and rests on the wall's far edge. All
// lengths are in the plane of the profile, with the blended edge at the origin and the floor along x.
struct overflowed_wall {
  // The far edge of the wall is at (edge_x, edge_y). The ball's centre is at (contact, radius), so
  // it touches the floor at x = contact.
  double radius, edge_x, edge_y, contact;

  overflowed_wall(dice& roll, double steepest_lean) {
    // A positive lean opens the angle past 90 degrees and puts the far edge at a negative x, away
    // from the floor. Half of the walls stand upright.
    double const lean = roll.chance(0.5) ? 0 : roll.between(-steepest_lean, steepest_lean);
    double const angle = QEL_PI / 2 + lean * QEL_PI / 180, height = tenths(roll, 1, 4);
    edge_y = height;
    edge_x = std::round(100 * height / std::tan(angle)) / 100;
    // Up to this radius the wall is wide enough.
    double const room = std::hypot(edge_x, edge_y) * std::tan(angle / 2);
    // A ball in the corner touches both sides at radius / tan(angle / 2) from the edge, which
    // gives the room. The factor runs from about 1.03 to 10, spread evenly over its logarithm, so
    // the ball is too wide for the wall each time.
    radius = room * std::exp(roll.between(0.03, 2.3));
    // The centre has to be one radius away from the far edge. For an upright wall of height 2 and
    // radius 5 this is sqrt(25 - 9) = 4, and from (4, 5) to (0, 2) it is 5 again. The room is
    // never less than half the height, so the root is real.
    contact = edge_x + std::sqrt(radius * radius - (radius - edge_y) * (radius - edge_y));
  }
};

// Captures by value, because the call is run after the drawing function and its points are gone.
blend_call round_at(double radius, std::vector<QELposition> const& points) {
  return [=](script& out) {
    out.statement("round", {radius});
    for (QELposition const& point : points) out.point("at", point);
  };
}

void step(script& out, dice& roll) {
  overflowed_wall const wall(roll, 25);
  // The floor runs on past the line of contact by more than 1, so that the ball lands on it and
  // not on its end.
  double const length = tenths(roll, 10, 40), floor = wall.contact * roll.between(1.05, 2) + 1;
  out.statement("prism", {0, length});
  if (roll.chance(0.5)) {
    // Measured from the far edge if that leans back, so that the top of the wall keeps a width of
    // about 3 or more.
    double const back = std::max(0.0, -wall.edge_x) + tenths(roll, 3, 20);
    out.lengths({-back, -5, floor, -5, floor, 0, 0, 0, wall.edge_x, wall.edge_y, -back, wall.edge_y});
    out.growth = 1;
  } else {
    // Here the space between wall and floor is the solid itself. The same edge is convex then, and
    // growth changes its sign with it.
    out.lengths({0, 0, floor, 0, floor, wall.edge_y, wall.edge_x, wall.edge_y});
    out.growth = -1;
  }
  out.blend = round_at(wall.radius, {{0, 0, length / 2}});
}

void turned_step(script& out, dice& roll) {
  overflowed_wall const wall(roll, 20);
  // A full turn, or 60 to 300 degrees in steps of 15.
  double const angle = roll.chance(0.6) ? 360 : 15 * roll.whole(4, 20);
  bool const outside = roll.chance(0.6), concave = roll.chance(0.6);
  double const spare = wall.contact * roll.between(0.05, 1) + 1, low = concave ? -5 : 0;
  // Outside, the wall is a boss and the floor runs outwards from it. Inside, the wall is a bore
  // and the floor runs inwards to the axis, so the x of the wall is mirrored.
  double const side = outside ? 1 : -1;
  // In a bore the line of contact lies at foot - contact = spare from the axis, which is at least
  // 1, so the ball does not reach the axis with it.
  double const foot = outside ? std::max(0.0, -wall.edge_x) + tenths(roll, 2, 15) : wall.contact + spare;
  double const end = outside ? foot + wall.contact + spare : 0;
  // The wall has the body behind it, or, for a convex edge, the floor's own.
  double const behind = outside ? 0 : foot + std::max(0.0, wall.edge_x) + 5;
  std::vector<double> profile;
  if (concave) {
    profile = {behind, low, end, low, end, 0, foot, 0, foot + side * wall.edge_x, wall.edge_y, behind, wall.edge_y};
  } else {
    profile = {foot, 0, end, 0, end, wall.edge_y, foot + side * wall.edge_x, wall.edge_y};
  }
  out.statement("revolve").numbers({angle});
  // Drawn inwards it runs clockwise.
  for (std::size_t i = 0; i < profile.size(); i += 2) {
    // Takes the corners from the back but keeps x before y: with twelve numbers, i = 0 reads from
    // 10 and i = 10 reads from 0.
    std::size_t const at = outside ? i : profile.size() - 2 - i;
    out.lengths({profile[at], profile[at + 1]});
  }
  out.growth = concave ? 1 : -1;
  // Half the angle in radians, so that the point lies in the middle of the edge, away from the end
  // faces of a partial turn.
  double const middle = angle * QEL_PI / 360;
  out.blend = round_at(wall.radius, {{foot * std::cos(middle), foot * std::sin(middle), 0}});
}

// Bosses, pockets and plates with straight sides that run smoothly into round ends.
void stadium(script& out, dice& roll) {
  overflowed_wall const wall(roll, 0);
  double const length = tenths(roll, 5, 25);
  // 0 is a boss on a plate, 1 a pocket in a block and 2 a plate on its own.
  int const kind = roll.whole(0, 2);
  // Round a boss the ball rolls on the outside, and any end radius will do. In a pocket or a plate
  // it rolls within the round ends, which therefore have to be larger than its contact distance.
  double const end = kind == 0 ? tenths(roll, 3, 12) : wall.contact * roll.between(1.1, 2) + 0.5;
  double const edge = end + length + wall.contact * 1.2 + 2;
  // Two straight sides at y = -end and y = end, joined by half circles through (length + end, 0)
  // and (-end, 0).
  auto const outline = [&](double low, double high) {
    out.statement("prism", {low, high, 0, -end, length, -end}).word("via", {length + end, 0});
    out.lengths({length, end, 0, end}).word("via", {-end, 0});
  };
  if (kind == 2) {
    outline(0, wall.edge_y);
  } else {
    double const top = kind == 0 ? 0 : wall.edge_y;
    out.statement("block", {-edge, -edge, -5, edge, edge, top});
    // The boss starts 2 below the top of the plate and the pocket's tool ends 1 above the block,
    // so that no end face of the tool falls on a face of the block.
    outline(kind == 0 ? -2 : 0, wall.edge_y + (kind == 0 ? 0 : 1));
    out.statement(kind == 0 ? "unite" : "subtract");
  }
  out.growth = kind == 2 ? -1 : 1;
  out.choice = "chain";
  // One point on each of the two sides and the two round ends, so that the whole chain is asked
  // for.
  out.blend = round_at(wall.radius, {{length / 2, -end, 0}, {length + end, 0, 0}, {length / 2, end, 0}, {-end, 0, 0}});
}

// The far edge slopes or curves, so that the spine has to be marched.
void uneven_step(script& out, dice& roll) {
  double const low = tenths(roll, 1, 3), high = low + tenths(roll, 0.2, 2);
  // Taken from the highest part of an upright wall, where the room equals the height, so the ball
  // is too wide for the lower parts as well. The contact is widest there too, and the floor is
  // made from it.
  double const radius = high * std::exp(roll.between(0.05, 1.5));
  double const contact = std::sqrt(radius * radius - (radius - high) * (radius - high)) * 1.3 + 1;
  out.growth = 1;
  out.choice = "marched";
  switch (roll.whole(0, 2)) {
    case 0:
      out.statement("block", {-10, 0, -5, contact, 20, 0});
      // The top rises from low at y = 0 to high at y = 20. The foot goes 2 into the floor block.
      out.statement("hull", {-10, 0, -2, 0, 0, -2, -10, 20, -2, 0, 20, -2});
      out.lengths({-10, 0, low, 0, 0, low, -10, 20, high, 0, 20, high}).statement("unite");
      out.blend = round_at(radius, {{0, 10, 0}});
      break;
    case 1: {
      double const boss = tenths(roll, 4, 9), plate = boss + contact;
      out.statement("cylinder", {0, 0, -2, 0, 0, high + 3, boss});
      out.statement("hull", {-10, -10, -3, -10, 10, -3, 10, -10, -3, 10, 10, -3});
      // Cuts the boss off along a slope in x, from low at x = -10 to high at x = 10.
      out.lengths({-10, -10, low, -10, 10, low, 10, -10, high, 10, 10, high}).statement("intersect");
      out.statement("block", {-plate, -plate, -5, plate, plate, 0}).statement("unite");
      out.blend = round_at(radius, {{boss, 0, 0}});
      break;
    }
    default: {
      // The pin stands out by rise along the x axis and by more at its sides, where the lying
      // cylinder falls away. So the height of its wall changes round the pin.
      double const pin = tenths(roll, 3, 5), rise = tenths(roll, 0.4, 1.5);
      out.statement("cylinder", {-30, 0, 0, 30, 0, 0, 10}).statement("cylinder", {0, 0, 0, 0, 0, 10 + rise, pin});
      out.statement("unite");
      out.blend = round_at(tenths(roll, 2.5, 5), {{pin, 0, 10}});
    }
  }
}

// Two rounds on the top of a rib, which has no room for both.
void rib(script& out, dice& roll) {
  double const width = tenths(roll, 2, 6), height = tenths(roll, 20, 40), length = tenths(roll, 8, 30);
  // More than half the width but less than all of it: either round would fit alone, and both
  // together do not. At width 4 the radius is between 2.08 and 3.8.
  double const radius = width * roll.between(0.52, 0.95);
  bool const on_plate = roll.chance(0.5);
  out.statement("block", {0, 0, on_plate ? -2.0 : 0, width, length, height});
  if (on_plate) out.statement("block", {-15, -5, -5, width + 15, length + 5, 0}).statement("unite");
  out.growth = -1;
  out.choice = "chain";
  out.blend = round_at(radius, {{0, length / 2, height}, {width, length / 2, height}});
}

void rolling_past(script& out, dice& roll) {
  double const radius = tenths(roll, 2, 4), feature = tenths(roll, 2, 5);
  // How far the feature reaches over the line of contact.
  double const distance = radius + feature - tenths(roll, 0.2, 0.5) * radius;
  bool const hole = roll.chance(0.5);
  double const length = 2 * feature + 20;
  if (hole) {
    out.statement("block", {-10, 0, -10, 20, length, 0}).statement("block", {-10, 0, -2, 0, length, 12});
    out.statement("unite").statement("cylinder", {distance, length / 2, -11, distance, length / 2, 1, feature});
    out.statement("subtract");
    out.growth = 1;
  } else {
    out.statement("block", {0, 0, -10, 25, length, 0});
    out.statement("cylinder", {distance, length / 2, -2, distance, length / 2, 8, feature}).statement("unite");
    out.growth = -1;
  }
  out.choice = "marched";
  out.blend = [=](script& call) {
    // The point lies near the start of the edge, well before the feature in the middle of its
    // length. The blend is only set here, and the fix carries it out.
    call.statement("set_rolling_round", {radius}).point("at", {0, 1, 0});
    call.statement("fix");
  };
}

void overflow(script& out, dice& roll) {
  roll.one_of<void (*)(script&, dice&)>(
      {step, step, turned_step, turned_step, stadium, uneven_step, rib, rolling_past})(out, roll);
}

// ---- Given entities

struct named_entity {
  char const* kind;
  QELposition point;
};

// The closure copies the entities and the point, but the words only as pointers, so these have to
// outlive it, as literals do.
blend_call between_entities(double radius, char const* convexity, named_entity const& first, named_entity const& second,
                            std::optional<QELposition> const& near) {
  return [=](script& out) {
    out.statement("set_ee_round", {radius}).word(convexity).point(first.kind, first.point);
    out.point(second.kind, second.point);
    if (near) out.point("near", *near);
    out.statement("fix");
  };
}

void two_faces(script& out, dice& roll) {
  double const radius = tenths(roll, 1, 4);
  bool const help = roll.chance(0.5);
  out.growth = -1;
  switch (roll.whole(0, 2)) {
    case 0: {
      // The chamfer takes the shared edge away, but less than the radius, so the ball still
      // touches both faces beyond the cut.
      double const cut = radius * roll.between(0.05, 0.5);
      out.statement("block", {0, 0, 0, 10, 10, 10}).statement("chamfer", {cut, cut}).point("at", {5, 0, 10});
      break;
    }
    case 1: out.statement("cylinder", {5, 8, 0, 5, 8, 10, 8}); break;
    default: out.statement("block", {0, 0, 0, 10, 12, 10});
  }
  // The centre of the ball, one radius in from the wall at y = 0 and from the top at z = 10. It
  // holds for all three shapes, as the cylinder also reaches y = 0 at x = 5.
  std::optional<QELposition> const near = help ? std::optional(QELposition(5, radius, 10 - radius)) : std::nullopt;
  named_entity const wall{"face", {5, 0, 4}}, top{"face", {5, 6, 10}};
  bool const swapped = roll.chance(0.5);
  out.blend = between_entities(radius, roll.chance(0.5) ? "convex" : "unknown", swapped ? top : wall,
                               swapped ? wall : top, near);
}

void two_lips(script& out, dice& roll) {
  double const half = tenths(roll, 1, 3), depth = tenths(roll, 3, 9);
  double const slope = roll.chance(0.5) ? 0 : roll.between(-0.03, 0.03);
  // The slot is half wide on each side at y = 10 and changes by up to 11 * slope towards its ends.
  // The radius exceeds the widest half, so the ball rests on both lips all the way and does not
  // drop in.
  double const radius = (half + 11 * std::fabs(slope)) * roll.between(1.05, 3);
  double const above = std::sqrt(radius * radius - half * half);
  // An arc that dips below the bottom of the slot has nothing to fill.
  double const floor = std::max(depth, radius - above + 1);
  out.statement("block", {-10, 0, -floor - 5, 10, 20, 0});
  out.statement("prism", {-floor, 1, -half + 11 * slope, -1, half - 11 * slope, -1});
  out.lengths({half + 11 * slope, 21, -half - 11 * slope, 21}).statement("subtract");
  out.growth = 1;
  if (slope != 0) out.choice = "marched";
  out.blend =
      between_entities(radius, "concave", {"edge", {half, 10, 0}}, {"edge", {-half, 10, 0}}, QELposition(0, 10, above));
}

// The lips of a groove round an axis, which are level or not.
void groove(script& out, dice& roll) {
  double const inner = tenths(roll, 2, 10), half = tenths(roll, 1, 3), outer = inner + 2 * half;
  double const height = 10, depth = tenths(roll, 2, 8), rise = roll.chance(0.5) ? 0 : tenths(roll, -1, 1);
  // Half the distance between the lips, along the slanting chord if one is higher. The radius has
  // to exceed it for the root below.
  double const span = std::hypot(half, rise / 2), radius = span * roll.between(1.1, 3);
  // The centre lies over the middle of the chord between the lips.
  double const above = std::sqrt(radius * radius - span * span);
  // Goes from the middle of the chord at right angles to it. For level lips with inner 2, half 3
  // and radius 5 this is x = 5 and z = 10 + 4 = 14.
  double const x = inner + half - above * (rise / 2) / span, z = height + rise / 2 + above * half / span;
  out.statement("revolve").numbers({360}).lengths({0, 0, outer + 4, 0, outer + 4, height + rise, outer, height + rise});
  out.lengths({outer, height - depth, inner, height - depth, inner, height, 0, height});
  out.growth = 1;
  out.blend = between_entities(radius, "concave", {"edge", {inner, 0, height}}, {"edge", {outer, 0, height + rise}},
                               QELposition(x, 0, z));
}

void edge_and_face(script& out, dice& roll) {
  overflowed_wall const wall(roll, 0);
  double const floor = wall.contact + 3;
  out.statement("prism", {0, 20, -10, -5, floor, -5, floor, 0, 0, 0, 0, wall.edge_y, -10, wall.edge_y});
  out.growth = 1;
  // The ball is the same as in step, but is asked for by the edge it rests on and the face it
  // touches. The point on the face lies 1.5 beyond the contact.
  out.blend =
      between_entities(wall.radius, "concave", {"edge", {0, wall.edge_y, 10}},
                       {"face", {(wall.contact + floor) / 2, 0, 10}}, QELposition(wall.contact, wall.radius, 10));
}

void spike(script& out, dice& roll) {
  double const height = tenths(roll, 1.5, 4), radius = height * roll.between(1.2, 3), x = tenths(roll, -1, 1);
  // The contact formula of overflowed_wall with the tip as the far edge: height 2 and radius 5
  // give 4.
  double const out_by = std::sqrt(radius * radius - (radius - height) * (radius - height));
  double const plate = out_by + 4;
  out.statement("block", {-plate, -plate, -5, plate, plate, 0});
  // Slender enough for the ball to clear its edges.
  double const foot = 0.1 * height;
  out.statement("hull",
                {x - foot, -foot, -1, x + foot, -foot, -1, x + foot, foot, -1, x - foot, foot, -1, x, 0, height});
  out.statement("unite");
  out.growth = 1;
  // The ball can go all the way round the tip, since the plate reaches at least 3 beyond its
  // contact. The face is named by a point outside that circle.
  out.blend = between_entities(radius, "concave", {"vertex", {x, 0, height}}, {"face", {plate - 1, 0, 0}},
                               QELposition(x + out_by, 0, radius));
}

void between(script& out, dice& roll) {
  roll.one_of<void (*)(script&, dice&)>({two_faces, two_lips, groove, edge_and_face, spike})(out, roll);
}

constexpr family all[] = {{"overflow", overflow}, {"between", between}};

}  // namespace

std::span<family const> wide_families() { return all; }

}  // namespace stress

}  // namespace qel
