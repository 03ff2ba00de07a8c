/*
 * Writes scripts for simple machine parts of random size, one function for each family. Each draws
 * its figures from the dice, writes a first body and then adds tools that are united with it or
 * subtracted from it, so the order of statements is part of the shape. The functions share no
 * state but the script and the dice, and one more or one fewer draw shifts all figures drawn after
 * it. Tools that cut through overshoot by 1, and added bodies start inside the old one, so that
 * faces do not merely touch. The table at the end gives the families their names.
 */
#include "tests/stress/parts.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/maths.hpp"

namespace qel {

namespace stress {
namespace {

// Most figures of a drawing are whole.
double figure(dice& roll, double low, double high) {
  double const value = roll.between(low, high);
  return roll.chance(0.6) ? std::round(value) : std::round(2 * value) / 2;
}

// Without a last word the block is left as a body of its own, which is how most parts begin.
void block(script& out, QELposition const& low, QELposition const& high, char const* then = nullptr) {
  out.statement("block", {low.x(), low.y(), low.z(), high.x(), high.y(), high.z()});
  if (then) out.statement(then);
}

// Always combined with what is there, so a body has to come first.
void upright_cylinder(script& out, double x, double y, double low, double high, double radius, char const* then) {
  out.statement("cylinder", {x, y, low, x, y, high, radius}).statement(then);
}

// Puts up to four holes near the corners, each with the land left between it and the nearest
// edges.
void drilled_plate(script& out, dice& roll) {
  double const length = figure(roll, 30, 60), width = figure(roll, 20, 40), thickness = figure(roll, 5, 15);
  double const radius = figure(roll, 2, 5), land = figure(roll, 1, 5);
  block(out, {0, 0, 0}, {length, width, thickness});
  // Drawn once for the plate, so its holes are all counterbored or all plain.
  bool const counterbored = roll.chance(0.3);
  for (int i = 0, count = roll.whole(1, 4); i < count; ++i) {
    // The remainder picks the end in x and the quotient the side in y, so hole 2 is at the low x
    // and the high y.
    double const x = i % 2 ? length - radius - land : radius + land;
    double const y = i / 2 ? width - radius - land : radius + land;
    upright_cylinder(out, x, y, counterbored ? thickness / 2 : -1, thickness + 1, radius, "subtract");
    // The wide hole stops at half the thickness, and this narrower one goes on through the bottom.
    // It may end level with the top, as the wide one has already cleared the material there.
    if (counterbored) upright_cylinder(out, x, y, -1, thickness, 0.6 * radius, "subtract");
  }
}

// A block with a pocket open at the top and, at times, a divider across it.
void tray(script& out, dice& roll) {
  double const length = figure(roll, 30, 60), width = figure(roll, 20, 40), height = figure(roll, 8, 20);
  double const wall = figure(roll, 1.5, 5), floor = figure(roll, 1.5, 5);
  block(out, {0, 0, 0}, {length, width, height});
  block(out, {wall, wall, floor}, {length - wall, width - wall, height + 1}, "subtract");
  if (!roll.chance(0.3)) return;
  double const middle = std::round(length / 2), low = roll.chance(0.5) ? height : height / 2;
  // Starts half a wall and half a floor deep in the solid, so that it joins the tray on three
  // sides. Here low is the divider's top, either level with the rim or at half the height.
  block(out, {middle, wall / 2, floor / 2}, {middle + wall, width - wall / 2, low}, "unite");
}

void angle_bracket(script& out, dice& roll) {
  double const leg = figure(roll, 20, 50), height = figure(roll, 20, 50), width = figure(roll, 15, 40);
  double const thickness = figure(roll, 3, 6);
  // The extent along z comes first, then the corners of the L in x and y.
  out.statement("prism", {0, width, 0, 0, leg, 0, leg, thickness, thickness, thickness, thickness, height, 0, height});
  if (roll.chance(0.4)) {
    // The rib's right angle lies inside the corner of the L. With a thickness of 6 and a reach of
    // 12, its slope runs from (12, 3) to (3, 12) and passes the inner corner at (6, 6) with room
    // to spare.
    double const reach = thickness + figure(roll, 6, 12), low = std::round(width / 2), inside = thickness / 2;
    out.statement("prism", {low, low + figure(roll, 2, 4), inside, inside, reach, inside, inside, reach});
    out.statement("unite");
  }
  if (!roll.chance(0.4)) return;
  // With at most 4 for the radius, at least 1 is left to the end of the leg, and the hole stays
  // clear of the upright: 20 - 8 - 4 is 8, and the thickness is at most 6.
  double const x = leg - figure(roll, 5, 8), z = std::round(width / 3);
  out.statement("cylinder", {x, -1, z, x, thickness + 1, z, figure(roll, 1.5, 4)}).statement("subtract");
}

// The wall may be flush with the plate's edge or end short of it, each decided separately. It
// starts at the plate's bottom, not its top, so the two overlap.
void wall_on_a_plate(script& out, dice& roll) {
  double const length = figure(roll, 30, 60), width = figure(roll, 25, 40), thickness = figure(roll, 3, 8);
  double const wall = figure(roll, 2, 6), height = thickness + figure(roll, 5, 25);
  double const x = roll.chance(0.4) ? 0 : figure(roll, 3, 20), from = roll.chance(0.5) ? 0 : figure(roll, 2, 8);
  double const to = roll.chance(0.6) ? width : width - figure(roll, 2, 8);
  block(out, {0, 0, 0}, {length, width, thickness});
  block(out, {x, from, 0}, {x + wall, to, height}, "unite");
  if (!roll.chance(0.4)) return;
  double const y = std::round(width / 2);
  // The second wall starts in the middle of the first and meets it at a right angle.
  block(out, {x + wall / 2, y, 0}, {length - figure(roll, 2, 10), y + wall, thickness + figure(roll, 3, 12)}, "unite");
}

void boss_on_a_plate(script& out, dice& roll) {
  double const side = figure(roll, 30, 50), thickness = figure(roll, 4, 10), radius = figure(roll, 4, 10);
  double const top = thickness + figure(roll, 3, 15), x = radius + figure(roll, 1, 12), y = std::round(side / 2);
  block(out, {0, 0, 0}, {side, side, thickness});
  upright_cylinder(out, x, y, 0, top, radius, "unite");
  // Leaves a wall of 1 to 3 round the bore, which goes through boss and plate. The smallest
  // radius, 4, still gives a bore of 1.
  if (roll.chance(0.5)) upright_cylinder(out, x, y, -1, top + 1, radius - figure(roll, 1, 3), "subtract");
}

void slotted_plate(script& out, dice& roll) {
  double const length = figure(roll, 30, 60), width = figure(roll, 20, 40), thickness = figure(roll, 5, 15);
  double const radius = figure(roll, 2, 6), y = radius + figure(roll, 2, 8);
  // There is always a straight piece between the round ends: at worst it runs from 6 + 8 = 14 to
  // 30 - 6 - 8 = 16.
  double const from = radius + figure(roll, 2, 8), to = length - radius - figure(roll, 2, 8);
  block(out, {0, 0, 0}, {length, width, thickness});
  // Starts below the plate for a slot right through, or at half the thickness for a blind one.
  out.statement("prism", {roll.chance(0.7) ? -1 : thickness / 2, thickness + 1, from, y - radius, to, y - radius});
  // Each via is a point on the way to the next corner, which makes the ends half circles. The last
  // one leads back to the first corner.
  out.word("via", {to + radius, y}).lengths({to, y + radius, from, y + radius}).word("via", {from - radius, y});
  out.statement("subtract");
}

void flange(script& out, dice& roll) {
  double const radius = figure(roll, 20, 40), thickness = figure(roll, 4, 10),
               hub = std::round(roll.between(0.3, 0.6) * radius);
  double const top = thickness + figure(roll, 4, 20), bolt = figure(roll, 1.5, 4), count = roll.whole(2, 6);
  out.statement("cylinder", {0, 0, 0, 0, 0, thickness, radius});
  upright_cylinder(out, 0, 0, 0, top, hub, "unite");
  if (roll.chance(0.6)) upright_cylinder(out, 0, 0, -1, top + 1, std::round(hub / 2), "subtract");
  // Leaves 1 to 3 between each hole and the rim.
  double const circle = radius - bolt - figure(roll, 1, 3);
  for (int i = 0; i < count; ++i) {
    double const angle = QEL_TWO_PI * i / count;
    upright_cylinder(out, circle * std::cos(angle), circle * std::sin(angle), -1, thickness + 1, bolt, "subtract");
  }
}

// Turns half a section about the axis, given as pairs of radius and height that begin and end on
// the axis. The deepest groove in the thinnest shaft leaves a radius of 4.
void grooved_shaft(script& out, dice& roll) {
  double const radius = figure(roll, 8, 25), depth = figure(roll, 1, 4), first = figure(roll, 3, 12);
  double const groove = figure(roll, 2, 8), last = first + groove + figure(roll, 3, 12);
  double const shoulder = roll.chance(0.5) ? radius : radius - figure(roll, 1, 3);
  // The full turn is an angle and goes in apart from the lengths.
  out.statement("revolve").numbers({360}).lengths({0, 0, radius, 0, radius, first, radius - depth, first});
  out.lengths({radius - depth, first + groove, shoulder, first + groove, shoulder, last, 0, last});
}

// One outline goes along the bottom and back over the fins from the last to the first.
void comb(script& out, dice& roll) {
  double const fin = figure(roll, 1.5, 4), gap = figure(roll, 2, 8), base = figure(roll, 2, 6);
  double const height = base + figure(roll, 5, 15), depth = figure(roll, 10, 30);
  int const fins = roll.whole(2, 4);
  double const end = fins * fin + (fins - 1) * gap;
  out.statement("prism", {0, depth, 0, 0, end, 0});
  for (int i = fins - 1; i >= 0; --i) {
    double const x = i * (fin + gap);
    out.lengths({x + fin, height, x, height});
    // Down to the base and across the gap, to where the next fin begins. With fins of 2 and gaps
    // of 4, the third starts at 12 and this ends at 8, the far side of the second. The first fin
    // has no gap before it.
    if (i > 0) out.lengths({x, base, x - gap, base});
  }
}

void arm_out_of_a_hub(script& out, dice& roll) {
  double const hub = figure(roll, 6, 14), height = figure(roll, 8, 20), reach = hub + figure(roll, 15, 35);
  // Narrower than the hub by at least 1 on each side, so that the arm's sides cut the hub and do
  // not just touch it.
  double const half_width = figure(roll, 2, std::min(hub - 1, 6.0));
  double const low = roll.chance(0.5) ? 0 : figure(roll, 1, 3), high = height - (roll.chance(0.3) ? 0 : 2);
  out.statement("cylinder", {0, 0, 0, 0, 0, height, hub});
  block(out, {0, -half_width, low}, {reach, half_width, high}, "unite");
  // As wide as the arm, so that its sides run smoothly into the round end.
  if (roll.chance(0.5)) upright_cylinder(out, reach, 0, low, high, half_width, "unite");
  // Has to come after the arm, which starts at the hub's axis and would fill the bore again.
  if (roll.chance(0.5)) upright_cylinder(out, 0, 0, -1, height + 1, std::round(hub / 2), "subtract");
}

void saddle(script& out, dice& roll) {
  double const length = figure(roll, 30, 50), width = figure(roll, 30, 45), height = figure(roll, 15, 30);
  double const radius = figure(roll, 6, 0.35 * width), y = std::round(width / 2), bolt = figure(roll, 1.5, 3);
  double const land = figure(roll, 1, 4);
  block(out, {0, 0, 0}, {length, width, height});
  // The axis lies in the top face, so half the cylinder cuts. The cap leaves at least 3 below the
  // trough: a height of 15 allows no more than 12.
  out.statement("cylinder", {-1, y, height, length + 1, y, height, std::min(radius, height - 3)}).statement("subtract");
  if (roll.chance(0.6)) upright_cylinder(out, bolt + land, bolt + land, -1, height + 1, bolt, "subtract");
}

void clamp(script& out, dice& roll) {
  double const half = figure(roll, 12, 20), depth = figure(roll, 15, 30), height = figure(roll, 30, 45);
  double const bore = figure(roll, 5, half - 4), centre = half + 2, slit = figure(roll, 1, 3);
  block(out, {-half, 0, 0}, {half, depth, height});
  out.statement("cylinder", {0, -1, centre, 0, depth + 1, centre, bore}).statement("subtract");
  // The slit is twice this figure wide and starts at the bore's axis. At most 3 to each side,
  // against a bore of at least 5, it opens within the bore.
  block(out, {-slit, -1, centre}, {slit, depth + 1, height + 1}, "subtract");
  if (!roll.chance(0.5)) return;
  // Halfway between the top of the bore and the top face: a bore of 5 about 14 in a height of 30
  // gives 24.5. The screw hole crosses the slit.
  double const y = std::round(depth / 2), z = (centre + bore + height) / 2;
  out.statement("cylinder", {-half - 1, y, z, half + 1, y, z, figure(roll, 1, 2)}).statement("subtract");
}

void frame(script& out, dice& roll) {
  double const length = figure(roll, 30, 60), width = figure(roll, 25, 40), thickness = figure(roll, 3, 12);
  double const bar = figure(roll, 3, 8);
  block(out, {0, 0, 0}, {length, width, thickness});
  // One bar has a width of its own, so the frame need not be symmetrical.
  block(out, {bar, bar, -1}, {length - bar, width - figure(roll, 3, 8), thickness + 1}, "subtract");
}

// With drafted walls, for the mould.
void drafted_box(script& out, dice& roll) {
  double const half_length = figure(roll, 12, 25), half_width = figure(roll, 8, 15), height = figure(roll, 8, 20);
  double const draft = figure(roll, 1, 3), floor = figure(roll, 2, 5), plate = figure(roll, 2, 8);
  bool const pocket = roll.chance(0.5);
  double const low = pocket ? floor : 0, high = pocket ? height + floor + 1 : height + floor;
  // Scales the corners about the middle. With a draft of 2 in a height of 10, the narrow end is
  // 0.8 of the other, so a half length of 20 loses 4 and a half width of 10 only 2: the walls do
  // not all lean alike.
  double const foot = pocket ? 1 - draft / height : 1, head = pocket ? 1 : 1 - draft / height;
  block(out, {-half_length - plate, -half_width - plate, 0},
        {half_length + plate, half_width + plate, pocket ? height + floor : floor});
  out.statement("hull");
  for (double const x : {-half_length, half_length}) {
    for (double const y : {-half_width, half_width}) out.lengths({foot * x, foot * y, low, head * x, head * y, high});
  }
  out.statement(pocket ? "subtract" : "unite");
}

void stepped_block(script& out, dice& roll) {
  double const length = figure(roll, 25, 60), width = figure(roll, 15, 40), step = figure(roll, 3, 12);
  double const height = step + figure(roll, 2, 15), x = figure(roll, 5, length - 5), y = figure(roll, 5, width - 5);
  block(out, {0, 0, 0}, {length, width, height});
  // Cuts away either a corner or a step across the whole width. At least 5 of the block stays at
  // full height along x.
  block(out, {x, -1, step}, {length + 1, roll.chance(0.5) ? y : width + 1, height + 1}, "subtract");
  if (!roll.chance(0.4)) return;
  double const radius = figure(roll, 1.5, 3.5);
  // Reaches above the full height, so it goes through even where the corner was not cut down.
  upright_cylinder(out, length - radius - figure(roll, 1, 3), radius + figure(roll, 1, 3), -1, height + 1, radius,
                   "subtract");
}

void channel(script& out, dice& roll) {
  double const width = figure(roll, 15, 40), wall = figure(roll, 2, 5), floor = figure(roll, 2, 5);
  // The second side may be lower or higher than the first. Both rise above the floor by at least
  // 3.
  double const height = floor + figure(roll, 5, 20), other = roll.chance(0.5) ? height : floor + figure(roll, 3, 12);
  out.statement("prism", {0, figure(roll, 20, 60), 0, 0, width, 0, width, other, width - wall, other});
  out.lengths({width - wall, floor, wall, floor, wall, height, 0, height});
}

// A new part needs its function above and an entry here, since the functions are hidden in this
// file.
constexpr family all[] = {{"drilled-plate", drilled_plate},
                          {"tray", tray},
                          {"angle-bracket", angle_bracket},
                          {"wall-on-a-plate", wall_on_a_plate},
                          {"boss-on-a-plate", boss_on_a_plate},
                          {"slotted-plate", slotted_plate},
                          {"flange", flange},
                          {"grooved-shaft", grooved_shaft},
                          {"comb", comb},
                          {"arm-out-of-a-hub", arm_out_of_a_hub},
                          {"saddle", saddle},
                          {"clamp", clamp},
                          {"frame", frame},
                          {"drafted-box", drafted_box},
                          {"stepped-block", stepped_block},
                          {"channel", channel}};

}  // namespace

// Views a constant that lives as long as the program, so callers may keep the span.
std::span<family const> everyday_parts() { return all; }

}  // namespace stress

}  // namespace qel
