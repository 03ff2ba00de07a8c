/*
 * Writes random bodies as text in the scenario language. A script gathers the text: a statement
 * opens a line and the other calls add to it, so they must come in the order in which the text is
 * read. Each family rolls its figures and writes the statements for one shape, often a stock and
 * then tools that are united with it or subtracted. Lengths are scaled on the way out, so a family
 * gives its angles and axes as plain numbers.
 */
#include "tests/stress/bodies.hpp"

#include <cstdio>

#include "kernel/base/maths.hpp"

namespace qel {

namespace stress {

// The indent is the blank given here and the one that word puts before its text. The line break
// goes before a statement, so the text does not end with one.
script& script::statement(char const* verb, std::initializer_list<double> values) {
  text_ += text_.empty() ? " " : "\n ";
  return word(verb, values);
}

script& script::word(char const* text, std::initializer_list<double> values) {
  text_ += std::string(" ") + text;
  return lengths(values);
}

// At a scale of 0.1, a length of 25 is written as 2.5. What must not change with the size of the
// body, such as an angle, has to go to numbers directly.
script& script::lengths(std::initializer_list<double> values) {
  for (double value : values) numbers({value * scale_});
  return *this;
}

// Fifteen digits hide the rounding of a double: 3 * 0.1 comes out as 0.3. Blank, sign, point and
// exponent included, a finite value takes at most 23 characters, which fits the buffer.
script& script::numbers(std::initializer_list<double> values) {
  for (double value : values) {
    char text[32];
    std::snprintf(text, sizeof text, " %.15g", value);
    text_ += text;
  }
  return *this;
}

// Scales first and moves afterwards, so the motion has to be in scaled lengths. The result goes to
// numbers, since lengths would scale it again.
script& script::point(char const* text, QELposition const& where) {
  QELposition const moved = QELposition(scale_ * where.x(), scale_ * where.y(), scale_ * where.z()) * motion_;
  text_ += std::string(" ") + text;
  return numbers({moved.x(), moved.y(), moved.z()});
}

// Gives one motion twice, as statements and as a transform, and the two must agree: first the turn
// about the origin, then the shift. The statement takes degrees, the transform radians. The shift
// is scaled here, because the script for the moves is not told the scale.
placement random_placement(double scale, dice& roll) {
  QELunit_vector const axis = roll.direction();
  double const angle = roll.whole(-180, 180);
  QELvector const shift = scale * roll.between(0, 200) * roll.direction();
  script moves;
  moves.statement("rotate", {axis.x(), axis.y(), axis.z(), angle});
  moves.statement("move", {shift.x(), shift.y(), shift.z()});
  return {moves.text(), rotate_transf(angle * QEL_PI / 180, axis) * translate_transf(shift)};
}

namespace {

// Sizes are round figures, as a designer's are.
double size(dice& roll, double low, double high) { return std::round(10 * roll.between(low, high)) / 10; }

// The corners run counterclockwise. Each strays from its even place by at most a fifth of a step,
// so neighbours stay at least 0.6 of a step apart and in order.
void star_outline(script& out, dice& roll) {
  int const count = roll.whole(3, 8);
  std::vector<QELvector> corners;
  for (int i = 0; i < count; ++i) {
    double const angle = QEL_TWO_PI * (i + roll.between(-0.2, 0.2)) / count;
    double const radius = roll.between(count > 5 ? 10 : 18, 30);
    corners.emplace_back(std::round(radius * std::cos(angle)), std::round(radius * std::sin(angle)), 0);
  }
  for (int i = 0; i < count; ++i) {
    QELvector const from = corners[i], side = corners[(i + 1) % count] - from;
    out.lengths({from.x(), from.y()});
    if (!roll.chance(0.3)) continue;
    // The cross product points to the right of the side, which is outwards on a counterclockwise
    // outline. From (0, 0) to (20, 0), a bulge of 0.1 leads through (10, -2). A negative one bends
    // the side inwards. After the last corner, the via bends the side that closes the outline.
    double const bulge = roll.chance(0.7) ? roll.between(0.05, 0.18) : -roll.between(0.03, 0.07);
    QELvector const via = from + side / 2 + bulge * cross(side, {0, 0, 1});
    out.word("via", {via.x(), via.y()});
  }
}

void slot_outline(script& out, dice& roll) {
  double const length = size(roll, 10, 40), radius = size(roll, 5, 15);
  out.lengths({0, -radius, length, -radius}).word("via", {length + radius, 0}).lengths({length, radius, 0, radius});
  // With no corner after it, this via rounds the closing side. Without it, that end stays flat.
  if (roll.chance(0.5)) out.word("via", {-radius, 0});
}

void extrusion(script& out, dice& roll) {
  out.statement("prism", {0, size(roll, 8, 30)});
  roll.chance(0.8) ? star_outline(out, roll) : slot_outline(out, roll);
}

// The profile goes out from the bore at z = 0, up the steps and back in at the top. Without a
// bore, its closing side lies on the axis.
void shaft(script& out, dice& roll) {
  double const bore = roll.chance(0.3) ? size(roll, 2, 4) : 0;
  double const angle = roll.chance(0.6) ? 360 : 15 * roll.whole(4, 20);
  double radius = size(roll, 9, 20), z = 0;
  out.statement("revolve").numbers({angle}).lengths({bore, 0, radius, 0});
  for (int steps = roll.whole(1, 4); steps > 0; --steps) {
    z += size(roll, 6, 15);
    if (roll.chance(0.3)) radius += size(roll, -1, 3);
    out.lengths({radius, z});
    if (steps == 1) break;
    double const rise = size(roll, 3, 6);
    // A shoulder goes inwards only if more than 8 is left, and a taper takes off at most 1, so the
    // profile stays clear of the bore, which is at most 4. From a radius of 12, a rise of 3.5 may
    // go either way, but one of 5 leads out to 17.
    radius += radius - rise > 8 && roll.chance(0.6) ? -rise : rise;
    out.lengths({radius, z});
  }
  out.lengths({bore, z});
}

// One feature within the cell of side 30 about (x, 0), on a plate whose top is at z = 0.
void plate_feature(script& out, dice& roll, double x, double thickness) {
  double const a = size(roll, 4, 8), b = size(roll, 4, 8), height = size(roll, 6, 12);
  double const lean_x = size(roll, -0.3, 0.3), lean_y = size(roll, -0.3, 0.3);
  // The axis passes through (x, 0, 0). A lean of 0.3 over a height of 12 shifts the top by 3.6, so
  // a radius of 8 still stays within the 15 on either side of the cell.
  auto const leaning = [&](char const* verb, double low, double high) -> script& {
    return out.statement(verb, {x + lean_x * low, lean_y * low, low, x + lean_x * high, lean_y * high, high});
  };
  // Bosses start inside the plate and cutters end above it, so that they overlap it instead of
  // merely meeting its top. Pockets go down to half the thickness, through holes to -20, past the
  // thickest plate at 14.
  switch (roll.whole(0, 6)) {
    case 0: out.statement("block", {x - a, -b, -thickness / 2, x + a, b, 1}).statement("subtract"); break;
    case 1: out.statement("block", {x - a, -b, -1, x + a, b, height}).statement("unite"); break;
    case 2: out.statement("block", {x - a / 2, -15, -1, x + a / 2, 15, height}).statement("unite"); break;
    case 3: out.statement("cylinder", {x, 0, -1, x, 0, height, a}).statement("unite"); break;
    case 4:
      out.statement("cylinder", {x, 0, roll.chance(0.5) ? -thickness / 2 : -20, x, 0, 1, a}).statement("subtract");
      break;
    case 5:
      (roll.chance(0.5) ? leaning("cylinder", -4, height).lengths({a})
                        : leaning("cone", -4, height).lengths({a, 0.7 * a}))
          .statement("unite");
      break;
    default: leaning("cylinder", -20, 8).lengths({0.7 * a}).statement("subtract");
  }
}

void plate(script& out, dice& roll) {
  int const cells = roll.whole(1, 3);
  double const thickness = size(roll, 9, 14);
  out.statement("block", {-15, -15, -thickness, 30.0 * cells - 15, 15, 0});
  for (int cell = 0; cell < cells; ++cell) plate_feature(out, roll, 30.0 * cell, thickness);
}

// Somewhere on the block of a bracket, along any axis. Figures lie on a grid, so that faces often line up.
void bracket_feature(script& out, dice& roll, double off_grid) {
  QELvector centre, half;
  for (int axis = 0; axis < 3; ++axis) {
    centre[axis] = 4 * roll.whole(-4, 4);
    // The offset widens the tool to both sides, so its faces leave the grid while its centre stays
    // on it.
    half[axis] = 4 * roll.whole(1, 4) - (roll.chance(0.3) ? 1 : 0) + off_grid;
  }
  int const along = roll.whole(0, 2);
  bool const cut = roll.chance(0.6), round = roll.chance(0.5);
  // Along this axis a tool centred at 14 runs from -1 to 29, out through the face at 20, or from
  // -36 to 64, through the whole block. Only a cut may do the latter.
  half[along] = cut && roll.chance(0.5) ? 50 : 15 + off_grid;
  centre[along] = roll.chance(0.5) ? 14 : -14;
  // With no extent across, the two corners become the ends of the cylinder's axis.
  if (round) half[(along + 1) % 3] = half[(along + 2) % 3] = 0;
  QELvector const low = centre - half, high = centre + half;
  out.statement(round ? "cylinder" : "block", {low.x(), low.y(), low.z(), high.x(), high.y(), high.z()});
  // Never a whole number, so that the cylinder is not tangent to planes at whole figures.
  if (round) out.lengths({roll.whole(2, 10) + 0.1 * roll.whole(1, 4)});
  out.statement(cut ? "subtract" : "unite");
}

// Unlike a plate's, its features run into each other, over its edges and close under its faces.
void bracket(script& out, dice& roll) {
  out.statement("block", {-20, -20, -20, 20, 20, 20});
  if (roll.chance(0.3)) {
    // Leaves walls of 1.5 to 4.5. The half keeps them off the whole figures of the first feature.
    // The cutter ends at 21, above the block, and so leaves the top open.
    double const inner = 20 - 0.5 - roll.whole(1, 4);
    out.statement("block", {-inner, -inner, -inner, inner, inner, 21}).statement("subtract");
  }
  // Only the first lines up with the block: two features on one grid might meet in nothing but an edge.
  for (int i = 0, count = roll.whole(1, 3); i < count; ++i) bracket_feature(out, roll, 0.37 * i);
}

void pipe_junction(script& out, dice& roll) {
  double const run = size(roll, 9, 14), branch = size(roll, 0.3 * run, 0.65 * run);
  // Keeps the branch within about 0.8 of the run's radius, so that it does not graze the side: for
  // a run of 10 and a branch of 6, the offset is at most 2.
  double const offset = roll.chance(0.5) ? 0 : size(roll, 0, 0.8 * run - branch);
  double const lean = roll.chance(0.5) ? 0 : size(roll, -14, 14);
  bool const hole = roll.chance(0.35);
  out.statement("cylinder", {-35, 0, 0, 35, 0, 0, run});
  // A hole goes right through and leans the other way below, so that it passes x = 0 at the height
  // of the run's axis. A branch starts at that height, inside the run.
  out.statement("cylinder", {hole ? -lean : 0, offset, hole ? -30.0 : 0, lean, offset, 30, branch});
  out.statement(hole ? "subtract" : "unite");
}

void polyhedron(script& out, dice& roll) {
  out.statement("hull");
  if (roll.chance(0.5)) {
    std::vector<QELunit_vector> points;
    // Directions less than about 66 degrees apart are refused. There may be no room for as many as
    // wanted, so the tries are bounded and fewer points may come out.
    for (int tries = 0, wanted = roll.whole(4, 8); tries < 200 && std::ssize(points) < wanted; ++tries) {
      QELunit_vector const point = roll.direction();
      if (std::ranges::any_of(points, [&](QELvector const& other) { return dot(point, other) > 0.4; })) continue;
      points.push_back(point);
      out.lengths({std::round(25 * point.x()), std::round(25 * point.y()), std::round(25 * point.z())});
    }
    // All but one plane would hold no body.
    constexpr double thinnest = 0.05;
    // The first three points set the plane. At a radius of 25 the limit of 0.05 is 1.25, more than
    // rounding to whole figures can shift a point. Three points alone are always level, and so get
    // the extra one.
    QELunit_vector const up = normalise(cross(points[1] - points[0], points[2] - points[0]));
    auto const is_level = [&](QELvector const& point) { return std::abs(dot(point - points[0], up)) < thinnest; };
    if (std::ranges::all_of(points, is_level))
      out.lengths({std::round(25 * up.x()), std::round(25 * up.y()), std::round(25 * up.z())});
    return;
  }
  // A skew frustum of a pyramid, or the whole pyramid.
  int const sides = roll.whole(3, 6);
  double const top = roll.chance(0.25) ? 0 : size(roll, 0.4, 1), height = size(roll, 12, 30), skew = size(roll, -5, 5);
  for (int i = 0; i < sides; ++i) {
    double const angle = QEL_TWO_PI * (i + roll.between(-0.15, 0.15)) / sides;
    double const x = std::round(20 * std::cos(angle)), y = std::round(20 * std::sin(angle));
    out.lengths({x, y, 0});
    // The upper corners are the lower ones shrunk by top and shifted by skew. With a top of 0 they
    // would all fall on the apex, which is therefore written once.
    if (top > 0 || i == 0) out.lengths({skew + top * x, top * y, height});
  }
}

void slab(script& out, dice& roll) {
  out.statement("slab", {0, 0, 60, 60});
  for (int i = 0; i < 16; ++i) out.lengths({size(roll, 18, 28)});
  if (roll.chance(0.5)) return;
  // A centre from 22 to 38 and a radius of at most 9 keep the cylinder 13 away from the sides. A
  // hole starts below z = 0 to go through, a boss inside at 5.
  double const x = size(roll, 22, 38), y = size(roll, 22, 38);
  bool const hole = roll.chance(0.5);
  out.statement("cylinder", {x, y, hole ? -5.0 : 5, x, y, 42, size(roll, 5, 9)}).statement(hole ? "subtract" : "unite");
}

// A ball, ring, taper or bar about the origin, with its crown at z = 12.
void curved_stock(script& out, dice& roll) {
  // The ball reaches -8 + 20 = 12, and the cone, from 16 to 8, has a radius of 12 halfway. The
  // ring's centre is 29 to 31 away and its radius is 30, so the crown of the tube passes within 1
  // of the z axis.
  switch (roll.whole(0, 3)) {
    case 0: out.statement("sphere", {0, 0, -8, 20}); break;
    case 1: out.statement("torus", {size(roll, 29, 31), 0, 0, 30, 12}); break;
    case 2: out.statement("cone", {-30, 0, 0, 30, 0, 0, 16, 8}); break;
    default: out.statement("cylinder", {-30, 0, 0, 30, 0, 0, 12});
  }
}

// Stands on the crown of the stock, or is sunk into it.
void curved_feature(script& out, dice& roll) {
  // Each solid starts below the crown at 12 and ends above it, so the same figures serve for a
  // boss and for a pocket.
  double const x = size(roll, -2, 2), y = size(roll, -2, 2), radius = size(roll, 3, 6);
  double const top_x = x + size(roll, -6, 6), top_y = y + size(roll, -4, 4);
  switch (roll.whole(0, 4)) {
    case 0: out.statement("sphere", {x, y, size(roll, 11, 13), radius + 1}); break;
    // Rolls within braces are made from left to right. As plain arguments of a call they would
    // have no set order.
    case 1: out.statement("cone", {x, y, 2, top_x, top_y, 26, radius, size(roll, 0.5, 1.2) * radius}); break;
    case 2: out.statement("block", {x - radius, y - 4, 4, x + radius, y + 4, 20}); break;
    case 3:
      out.statement("prism", {4, 20, x - 3, y - 3, x + 3, y - 3}).word("via", {x + 6, y});
      out.lengths({x + 3, y + 3, x - 3, y + 3}).word("via", {x - 6, y});
      break;
    default: out.statement("cylinder", {x, y, 2, top_x, top_y, 26, radius});
  }
  out.statement(roll.chance(0.6) ? "unite" : "subtract");
}

// Cuts the shape open near the z axis, by a plane or by a wide bore.
void cut_open(script& out, dice& roll) {
  double const offset = roll.chance(0.3) ? 0 : size(roll, -2, 2);
  if (roll.chance(0.75)) {
    out.statement("block", {-90, offset, -90, 90, 90, 90});
  } else {
    // The axis is one radius beyond the offset, so the wall passes the z axis just where the
    // block's face would.
    out.statement("cylinder", {0, offset + 40, -90, 0, offset + 40, 90, 40});
  }
  // The turns act on the tool, and so have to come before it is subtracted. The tilt about x goes
  // first, and the turn about z then aims the tilted cut.
  if (roll.chance(0.3)) out.statement("rotate").numbers({1, 0, 0, size(roll, -8, 8)});
  out.statement("rotate").numbers({0, 0, 1, 15.0 * roll.whole(0, 23)}).statement("subtract");
}

void fitting(script& out, dice& roll) {
  curved_stock(out, roll);
  curved_feature(out, roll);
  if (roll.chance(0.4)) cut_open(out, roll);
}

// Has marched rounds already, for further blends to rest on or end against.
void casting(script& out, dice& roll) {
  double const radius = size(roll, 1.5, 3);
  if (roll.chance(0.35)) {
    out.statement("slab", {-20, -20, 20, 20});
    for (int i = 0; i < 16; ++i) out.lengths({size(roll, 13, 19)});
    // The height of 16 is the middle of the range from 13 to 19 that the figures are rolled from.
    out.statement("round", {radius}).word("at", {0, -20, 16});
    if (roll.chance(0.5)) out.word("at", {0, 20, 16});
    return;
  }
  curved_stock(out, roll);
  bool const hole = roll.chance(0.3);
  out.statement("cylinder", {0, size(roll, -1, 1), 1, size(roll, -4, 4), 0, 28, size(roll, 3.5, 5)});
  out.statement(hole ? "subtract" : "unite").statement("round", {hole ? radius / 2 : radius}).word("at", {5, 0, 12});
  // Comes after the round, so that the cut can go through it and leave it with open ends.
  cut_open(out, roll);
}

char const* unite_or_subtract(dice& roll) { return roll.chance(0.5) ? "unite" : "subtract"; }

// The bar may be as wide as a boss, and flush with either end of it.
void lever(script& out, dice& roll) {
  // A bar as wide as the eye runs tangent to it, and at 16 to both bosses. It goes from axis to
  // axis, so its ends lie within them.
  double const eye = 4 * roll.whole(2, 4), half_width = roll.chance(0.6) ? eye : 4;
  out.statement("cylinder", {0, 0, 0, 0, 0, 24, 16});
  out.statement("cylinder", {60, 0, 4.0 * roll.whole(0, 1), 60, 0, 8.0 * roll.whole(2, 3), eye}).statement("unite");
  out.statement("block", {0, -half_width, 4.0 * roll.whole(0, 2), 60, half_width, 4.0 * roll.whole(3, 4)});
  out.statement("unite");
}

// The tool's faces pass through the centre, and so its edges through the poles.
void cut_ball(script& out, dice& roll) {
  out.statement("sphere", {0, 0, 0, 20});
  if (roll.chance(0.7)) {
    // The face at x = 0 holds the centre whatever is rolled. With 0 for y and z as well, a corner
    // of the block lies there.
    out.statement("block", {0, roll.chance(0.5) ? 0.0 : -28, roll.chance(0.3) ? 0.0 : -24, 32, 28, 36});
  } else {
    out.statement("cylinder", {-10, -30, 20, -10, 0, 20, 15});
  }
  out.statement(unite_or_subtract(roll));
}

// The apex lies on the tool.
void cut_cone(script& out, dice& roll) {
  out.statement("cone", {0, 0, -20, 0, 0, 20, 20, 0});
  if (roll.chance(0.5)) {
    // The radius equals the distance between the axes, so the wall runs along the cone's axis and
    // through the apex at z = 20.
    out.statement("cylinder", {-12, 0, -8.0 * roll.whole(0, 3), -12, 0, 40, 12});
  } else {
    out.statement("block", {0, roll.chance(0.5) ? 0.0 : -28, -24, 28, 28, 28});
  }
  out.statement(unite_or_subtract(roll));
}

void elbow(script& out, dice& roll) {
  double const radius = 4 * roll.whole(2, 3);
  // The block keeps a quarter of the ring. The pipe has the same radius and leaves along the
  // tangent at (40, 0, 0), so the two go over into each other smoothly.
  out.statement("torus", {0, 0, 0, 40, radius}).statement("block", {0, 0, -20, 80, 80, 20}).statement("intersect");
  out.statement("cylinder", {40, 0, 0, 40, -30, 0, radius}).statement("unite");
  switch (roll.whole(0, 2)) {
    case 0: out.statement("cylinder", {40, 0, 0, 40, 60, 0, roll.chance(0.5) ? radius : 4}); break;
    case 1: out.statement("cylinder", {40, 0, 0, 40, 0, 30, 6}); break;
    default: out.statement("cylinder", {0, 40, 0, -8, 40, 0, 24});
  }
  out.statement("unite");
}

// Its corners are rounded already, and the arcs of its wavy side are tangent to each other.
void wavy_plate(script& out, dice& roll) {
  double const bulge = 2 * roll.whole(1, 3);
  // The arcs have equal chords of 16 and equal heights, to either side in turn, so their
  // directions agree where they meet.
  out.statement("prism", {0, 20, 0, 0, 48, 0, 48, 20}).word("via", {40, 20 + bulge}).lengths({32, 20});
  out.word("via", {24, 20 - bulge}).lengths({16, 20}).word("via", {8, 20 + bulge}).lengths({0, 20});
  out.statement("round", {1.0 * roll.whole(1, 2)}).word("at", {0, 20, 10}).word("at", {48, 20, 10});
}

// Centred on an edge or a corner of the block.
void feature_on_an_edge(script& out, dice& roll) {
  // At x = 0 the feature is centred on a corner, at x = 40 on the middle of an edge.
  double const x = 40 * roll.whole(0, 1), radius = 4 * roll.whole(2, 3);
  out.statement("block", {0, 0, 0, 80, 40, 20});
  if (roll.chance(0.3)) {
    out.statement("sphere", {x, 0, 20, radius});
  } else {
    out.statement("cylinder", {x, 0, 8.0 * roll.whole(0, 1), x, 0, roll.chance(0.5) ? 20.0 : 32, radius});
  }
  out.statement(unite_or_subtract(roll));
}

// Drawn with round figures, so that faces are tangent or flush and edges run through poles, apexes and seams.
void coincident(script& out, dice& roll) {
  roll.one_of<void (*)(script&, dice&)>({lever, cut_ball, cut_cone, elbow, wavy_plate, feature_on_an_edge})(out, roll);
}

// A plate, a disc, a tube or a cup, all thin; the top is at z = 0. Answers how far it reaches from its middle.
double thin_stock(script& out, dice& roll) {
  double const thickness = size(roll, 3, 13), reach = size(roll, 18, 26);
  switch (roll.whole(0, 3)) {
    case 0: out.statement("block", {-reach, -20, -thickness, reach, 20, 0}); return 20;
    case 1: out.statement("cylinder", {0, 0, -thickness, 0, 0, 0, reach}); return reach;
    case 2:
      // The axis lies one radius below z = 0, which puts the crown there. The inner cylinder is
      // longer by 1 at each end, so that it opens both.
      out.statement("cylinder", {-30, 0, -reach / 2, 30, 0, -reach / 2, reach / 2});
      out.statement("cylinder", {-31, 0, -reach / 2, 31, 0, -reach / 2, reach / 2 - size(roll, 1, 4)});
      out.statement("subtract");
      // Less than the tube's length, to keep features near the crown: they come to lie between -6
      // and 7 from the middle.
      return 6;
    default:
      out.statement("cylinder", {0, 0, -thickness, 0, 0, 0, reach});
      out.statement("cylinder", {0, 0, size(roll, 1, 3) - thickness, 0, 0, 5, reach - size(roll, 1, 4)});
      out.statement("subtract");
      return reach;
  }
}

// Near the rim of the stock, or across its wall.
void crowding_feature(script& out, dice& roll, double reach) {
  // From 12 inside the reach to 1 beyond it, so a feature may hang over the rim.
  double const angle = 15 * roll.whole(0, 23) * QEL_PI / 180, off_centre = reach - size(roll, -1, 12);
  double const x = off_centre * std::cos(angle), y = off_centre * std::sin(angle), width = size(roll, 1, 5);
  // A depth of 30 goes through any of the stocks, as the deepest, the tube, ends at -26 at most.
  double const depth = roll.chance(0.4) ? 30 : size(roll, 1, 8), height = size(roll, 4, 20);
  bool const cut = roll.chance(0.4);
  double const low = cut ? -depth : -3, high = cut ? 6 : height;
  switch (roll.whole(0, 3)) {
    case 0: out.statement("cone", {x, y, low, x, y, high, width, size(roll, 0.5, 0.9) * width}); break;
    case 1: out.statement("block", {x - width, y - 0.7 * width, low, x + width, y + 0.7 * width, high}); break;
    // A bore across, just below the top: it leaves 0.2 of the width above it, which is 1 for a
    // width of 5. It returns because it is subtracted whatever was rolled.
    case 2: out.statement("cylinder", {x, -40, -width, x, 40, -width, 0.8 * width}).statement("subtract"); return;
    default: out.statement("cylinder", {x, y, low, x, y, high, width});
  }
  out.statement(cut ? "subtract" : "unite");
}

void crowded(script& out, dice& roll) {
  double const reach = thin_stock(out, roll);
  for (int count = roll.whole(1, 3); count > 0; --count) crowding_feature(out, roll, reach);
}

constexpr family all_families[] = {{"extrusion", extrusion},   {"shaft", shaft},           {"plate", plate},
                                   {"pipe", pipe_junction},    {"polyhedron", polyhedron}, {"slab", slab},
                                   {"fitting", fitting},       {"casting", casting},       {"bracket", bracket},
                                   {"coincident", coincident}, {"crowded", crowded}};

}  // namespace

std::vector<family> const& families() {
  // Joined on the first call and kept from then on, so the reference stays good and later calls
  // give the same list.
  static std::vector<family> const all = [] {
    std::vector<family> joined(std::begin(all_families), std::end(all_families));
    joined.insert(joined.end(), wide_families().begin(), wide_families().end());
    return joined;
  }();
  return all;
}

}  // namespace stress

}  // namespace qel
