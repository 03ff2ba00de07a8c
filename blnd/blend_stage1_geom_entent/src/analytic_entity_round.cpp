// A ball that rolls between two supports sweeps a cylinder if both stay as they are when moved in one direction, and a
// torus if both stay as they are when turned about one axis. Then a plane section tells all: the supports are lines,
// circles and points in it, and the centre lies where two lines or circles at the ball's distance from them cross.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_geom_entent/src/centre_surfaces.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

namespace {

constexpr double turn = 2.0 * std::numbers::pi;

// ---- What leaves a support unchanged

enum symmetry_kind { no_symmetry, plane_symmetry, axis_symmetry, point_symmetry };

struct symmetry {
  symmetry_kind kind = no_symmetry;
  QELposition point;
  QELunit_vector axis;     // The normal of a plane.
  bool prismatic = false;  // It can also be moved along its axis.
  bool turns = true;       // About its axis. An oval cylinder can only be moved.
};

symmetry symmetry_of(surface const& shape) {
  switch (shape.type()) {
    case plane_type: {
      auto const& flat = as<plane>(shape);
      return {plane_symmetry, flat.root_point, flat.normal};
    }
    case cone_type: {
      auto const& round = as<cone>(shape);
      if (!round.circular() && !round.cylinder()) return {};
      return {axis_symmetry, round.base.centre, round.base.normal, round.cylinder(), round.circular()};
    }
    case sphere_type: return {point_symmetry, as<sphere>(shape).centre, {}};
    case torus_type: {
      auto const& tube = as<torus>(shape);
      return {axis_symmetry, tube.centre, tube.normal};
    }
    default: return {};
  }
}

symmetry symmetry_of(ball_support const& support) {
  if (support.face) return symmetry_of(*support.face);
  if (support.kind == ball_on_vertex) return {point_symmetry, support.vertex, {}};
  if (is_straight(support.edge)) {
    auto const& line = as<straight>(*support.edge);
    return {axis_symmetry, line.root_point, line.direction, true};
  }
  if (!is_ellipse(support.edge) || !as<ellipse>(support.edge)->circular()) return {};
  auto const& circle = as<ellipse>(*support.edge);
  return {axis_symmetry, circle.centre, circle.normal};
}

// ---- The section

struct flat_point {
  double x = 0.0;
  double y = 0.0;
};
flat_point operator+(flat_point a, flat_point b) { return {a.x + b.x, a.y + b.y}; }
flat_point operator-(flat_point a, flat_point b) { return {a.x - b.x, a.y - b.y}; }
flat_point operator*(double s, flat_point a) { return {s * a.x, s * a.y}; }
double dot(flat_point a, flat_point b) { return a.x * b.x + a.y * b.y; }
double length(flat_point a) { return std::hypot(a.x, a.y); }

// In a section through an axis, y runs along the axis and x, never negative, away from it.
struct section_plane {
  QELposition origin;
  QELunit_vector x;
  QELunit_vector y;
  bool through_axis = false;

  QELunit_vector normal() const { return normalise(cross(x, y)); }
  QELposition in_space(flat_point p) const { return origin + p.x * x + p.y * y; }
  flat_point flat(QELvector const& v) const { return {qel::dot(v, x), qel::dot(v, y)}; }
  // A point off the plane is first moved, or turned, into it.
  flat_point flat(QELposition const& p) const {
    flat_point found = flat(p - origin);
    if (through_axis) found.x = perpendicular_part(p - origin, y).len();
    return found;
  }
};

// Its directions are those of the supports, or the blend's seam would depend on how the body lies.
section_plane section_across(QELunit_vector const& direction, QELvector const& from_support,
                             QELposition const& origin) {
  QELunit_vector const x = normalise(perpendicular_part(from_support, direction));
  return {origin, x, normalise(cross(direction, x)), false};
}

section_plane section_through(QELunit_vector const& axis, QELposition const& origin,
                              std::optional<QELposition> const& towards) {
  QELvector const out = towards ? perpendicular_part(*towards - origin, axis) : QELvector();
  return {origin, out.is_zero() ? any_perpendicular(axis) : normalise(out), axis, true};
}

bool on_axis(symmetry const& turned, QELposition const& point) {
  return perpendicular_part(point - turned.point, turned.axis).is_zero();
}

std::optional<section_plane> common_section(symmetry const& a, symmetry const& b,
                                            std::optional<QELposition> const& start) {
  if (a.kind == no_symmetry || b.kind == no_symmetry) return {};
  if (b.kind < a.kind) return common_section(b, a, start);
  QELposition const origin = start.value_or(b.point);

  if (a.kind == plane_symmetry && b.kind == plane_symmetry)
    return section_across(normalise(cross(a.axis, b.axis)), a.axis, origin);
  if (a.kind == plane_symmetry && b.kind == axis_symmetry) {
    if (b.prismatic && perpendicular(a.axis, b.axis)) return section_across(b.axis, a.axis, origin);
    if (!biparallel(a.axis, b.axis) || !b.turns) return {};
    return section_through(b.axis, b.point, start);
  }
  if (a.kind == plane_symmetry) return section_through(a.axis, b.point, start);
  if (a.kind == axis_symmetry && b.kind == axis_symmetry) {
    if (!biparallel(a.axis, b.axis)) return {};
    bool const coaxial = on_axis(a, b.point);
    if (coaxial && a.turns && b.turns) return section_through(a.axis, a.point, start);
    if (!coaxial && a.prismatic && b.prismatic) return section_across(a.axis, b.point - a.point, origin);
    return {};
  }
  if (a.kind == axis_symmetry) {
    if (!on_axis(a, b.point) || !a.turns) return {};
    return section_through(a.axis, a.point, start);
  }
  if (same_point(a.point, b.point)) return {};
  return section_through(normalise(b.point - a.point), a.point, start);
}

// ---- Where the centres of the balls on one support lie

struct centre_line {
  bool straight = false;
  flat_point root;      // On the line, or the centre of the circle.
  flat_point normal;    // Of the line.
  double radius = 0.0;  // Of the circle.
  // From a centre to its contact: as far as this along the normal, or in a share of the way to the circle's centre.
  double to_contact = 0.0;
  bool shrunk = false;  // The support bends towards the ball.
};

centre_line centres_over_line(flat_point on_support, flat_point normal, double height) {
  return {true, on_support + height * normal, normal, 0.0, -height, false};
}

centre_line centres_over_circle(flat_point middle, double support_radius, double signed_height) {
  double const radius = support_radius + signed_height;
  return {false, middle, {}, radius, support_radius, signed_height < 0.0};
}

centre_line centres_over_face(surface const& face, section_plane const& section, double height) {
  if (plane const* flat = as<plane>(&face)) {
    flat_point const normal = section.flat(flat->normal);
    flat_point const origin = -flat->signed_distance(section.origin) * normal;
    return centres_over_line(origin, normal, height);
  }
  if (sphere const* ball = as<sphere>(&face)) {
    return centres_over_circle(section.flat(ball->centre), std::fabs(ball->radius),
                               ball->radius > 0.0 ? height : -height);
  }
  if (torus const* tube = as<torus>(&face)) {
    flat_point const middle{tube->major_radius, section.flat(tube->centre).y};
    return centres_over_circle(middle, std::fabs(tube->minor_radius), tube->minor_radius > 0.0 ? height : -height);
  }
  auto const& round = as<cone>(face);
  double const base_radius = round.base.major_axis.len();
  bool const outward = round.cosine_angle > 0.0;
  if (!section.through_axis) {
    return centres_over_circle(section.flat(round.base.centre), base_radius, outward ? height : -height);
  }
  QELposition const on_base = round.base.centre + base_radius * section.x;
  return centres_over_line(section.flat(on_base), section.flat(face.eval_normal(face.param(on_base))), height);
}

centre_line centres_over(ball_support const& support, section_plane const& section, ball_problem const& problem) {
  if (support.face) return centres_over_face(*support.face, section, problem.height);
  flat_point const nowhere;
  if (support.kind == ball_on_vertex) return centres_over_circle(section.flat(support.vertex), 0.0, problem.radius);
  if (is_ellipse(support.edge)) {
    auto const& circle = as<ellipse>(*support.edge);
    return centres_over_circle({circle.major_axis.len(), section.flat(circle.centre).y}, 0.0, problem.radius);
  }
  // A line that is the axis is touched at the level of the centre.
  if (section.through_axis) return centres_over_line(nowhere, {1.0, 0.0}, problem.radius);
  return centres_over_circle(section.flat(as<straight>(support.edge)->root_point), 0.0, problem.radius);
}

flat_point contact_below(flat_point centre, centre_line const& line) {
  if (line.straight) return centre + line.to_contact * line.normal;
  return line.root + (line.to_contact / line.radius) * (centre - line.root);
}

bool lies_on_support(flat_point p, centre_line const& line) {
  double const away = line.straight ? dot(p - line.root, line.normal) : length(p - line.root);
  return std::fabs(away - line.to_contact) < QELresabs;
}

std::vector<flat_point> crossings(centre_line const& a, centre_line const& b) {
  if (a.straight && b.straight) {
    double const sine = a.normal.x * b.normal.y - a.normal.y * b.normal.x;
    if (std::fabs(sine) < QELresnor) return {};
    double const p = dot(a.root, a.normal), q = dot(b.root, b.normal);
    return {{(p * b.normal.y - q * a.normal.y) / sine, (q * a.normal.x - p * b.normal.x) / sine}};
  }
  if (b.straight) return crossings(b, a);

  flat_point foot, across;
  double half_chord_sq;
  if (a.straight) {
    double const apart = dot(a.root - b.root, a.normal);
    foot = b.root + apart * a.normal;
    across = {-a.normal.y, a.normal.x};
    half_chord_sq = b.radius * b.radius - apart * apart;
  } else {
    flat_point const between = b.root - a.root;
    double const apart = length(between);
    if (apart < QELresabs) return {};
    double const along = 0.5 * (apart + (a.radius * a.radius - b.radius * b.radius) / apart);
    foot = a.root + (along / apart) * between;
    across = (1.0 / apart) * flat_point{-between.y, between.x};
    half_chord_sq = a.radius * a.radius - along * along;
  }
  if (half_chord_sq < QELresabs * QELresabs) return {};
  double const half_chord = std::sqrt(half_chord_sq);
  return {foot + half_chord * across, foot - half_chord * across};
}

// ---- The surface

struct ball_section {
  section_plane plane;
  flat_point centre;
  flat_point contacts[2];

  QELposition contact(int i) const { return plane.in_space(contacts[i]); }
  // The ball touches a support all round, and so can only turn on the spot.
  bool stands_still() const { return plane.through_axis && centre.x < QELresabs; }
  // Of a contact about the centre, anticlockwise in the section.
  double angle(int i) const {
    flat_point const out = contacts[i] - centre;
    return std::atan2(out.y, out.x);
  }
};

bool stands_on_plane(ball_problem const& problem, bool (*is_other)(surface const*)) {
  surface const *const first = problem.supports[0].face, *const second = problem.supports[1].face;
  return (is_plane(first) && is_other(second)) || (is_plane(second) && is_other(first));
}

flat_point wanted_centre(ball_problem const& problem, section_plane const& section, flat_point any_centre) {
  if (!problem.start) return {};
  flat_point const wanted = section.flat(*problem.start);
  curve const* const edge = problem.supports[0].edge;
  if (!balls_on_cones_are_chosen_in_their_section() && section.through_axis && is_ellipse(edge) &&
      is_cone(problem.supports[1].face)) {
    QELvector const out = perpendicular_part(edge->eval_position(0.0) - section.origin, section.y);
    return {qel::dot(*problem.start - section.origin, normalise(out)), wanted.y};
  }
  if (!balls_on_tori_are_chosen_in_their_section() && section.through_axis && stands_on_plane(problem, is_torus))
    return {length({wanted.x, wanted.y - any_centre.y}), any_centre.y};
  return wanted;
}

// Where a support is neither a line nor a circle in the section.
ball_section search_ball(ball_problem const& problem, section_plane const& section) {
  QELposition centre = problem.start.value_or(QELposition());
  if (!problem.start || !centre_surfaces(problem).settle(centre)) problem.fail_start();
  auto const contact = [&](ball_support const& support) {
    if (support.face) return section.flat(support.face->find_foot(centre).point);
    return section.flat(support.edge ? support.edge->eval_position(support.edge->foot_param(centre)) : support.vertex);
  };
  return {section, section.flat(centre), {contact(problem.supports[0]), contact(problem.supports[1])}};
}

ball_section find_ball(ball_problem const& problem, section_plane const& section) {
  centre_line const lines[] = {centres_over(problem.supports[0], section, problem),
                               centres_over(problem.supports[1], section, problem)};
  for (centre_line const& line : lines) {
    // A ball that just fills its support cannot roll on it.
    if (!line.straight && line.radius <= QELresabs) problem.fail(TVX_RADIUS_BIG);
  }
  ball_support_kind const kinds[] = {problem.supports[0].kind, problem.supports[1].kind};
  // Where an edge or vertex lies in the face, the ball would touch both in one place.
  if (kinds[0] != ball_on_face && kinds[1] == ball_on_face && lies_on_support(lines[0].root, lines[1]))
    problem.fail_geometry();

  std::vector<flat_point> centres = crossings(lines[0], lines[1]);
  bool const had_any = !centres.empty();
  auto const beyond_axis = [&](flat_point centre) { return section.through_axis && centre.x < -QELresabs; };
  if (!balls_on_tori_are_chosen_in_their_section() && std::ranges::any_of(centres, beyond_axis) &&
      stands_on_plane(problem, is_torus))
    problem.fail(TVX_RADIUS_BIG);
  if (problem.start && centres.size() > 1) {
    flat_point const start = section.flat(*problem.start);
    auto const [nearest, other] =
        std::ranges::minmax(centres, {}, [&](flat_point centre) { return length(centre - start); });
    // The ball that is asked for would roll on the far side of its supports. One in place of it would be another.
    if (beyond_axis(nearest) && length(other - start) - length(nearest - start) > QELresabs)
      problem.fail(TVX_RADIUS_BIG);
  }
  std::erase_if(centres, beyond_axis);
  if (centres.empty()) {
    bool const both_straight = lines[0].straight && lines[1].straight;
    if (both_straight && !had_any) problem.fail_geometry();
    if (kinds[0] == ball_on_edge && kinds[1] == ball_on_vertex) problem.fail_start();
    problem.fail(had_any || lines[0].shrunk || lines[1].shrunk ? TVX_RADIUS_BIG : TVX_RADIUS_SMALL);
  }
  if (centres.size() > 1 && !problem.start) problem.fail_start();
  flat_point const wanted = wanted_centre(problem, section, centres.front());
  auto const off_wanted = [&](flat_point candidate) { return length(candidate - wanted); };
  flat_point const centre = std::ranges::min(centres, {}, off_wanted);
  bool const edge_over_plane = kinds[0] == ball_on_edge && is_plane(problem.supports[1].face);
  if (edge_over_plane && centres.size() > 1 && std::fabs(off_wanted(centres[0]) - off_wanted(centres[1])) < QELresabs)
    problem.fail_start();
  return {section, centre, {contact_below(centre, lines[0]), contact_below(centre, lines[1])}};
}

// A ball on the axis shows no section of its own. It can only go on from another blend, which ended in one, or go all
// round, as where it just fills a bore and rests on the rim of a narrower one.
void turn_to_earmark(ball_problem const& problem, ball_section& ball) {
  bl_earmark const* const earmark = problem.blend.earmark();
  if (!earmark) {
    bool const touches_axis =
        std::ranges::any_of(ball.contacts, [](flat_point contact) { return std::fabs(contact.x) < QELresabs; });
    curve const* const rim = problem.supports[0].edge ? problem.supports[0].edge : problem.supports[1].edge;
    if (touches_axis || !is_ellipse(rim)) problem.fail_geometry();
    ball.plane.x = normalise(-as<ellipse>(*rim).major_axis);
    return;
  }
  QELvector out;
  for (QELposition const& contact : {earmark->first.position, earmark->second.position}) {
    QELvector const away = perpendicular_part(contact - ball.plane.origin, ball.plane.y);
    if (away.len_sq() > out.len_sq()) out = away;
  }
  if (out.is_zero()) problem.fail_geometry();
  ball.plane.x = normalise(out);
}

// The shorter arc between the contacts.
QELinterval arc_between(double first, double second) {
  if (second - first > 0.5 * turn) second -= turn;
  if (first - second > 0.5 * turn) second += turn;
  return QELinterval(std::min(first, second), std::max(first, second));
}

std::unique_ptr<surface> make_tube(ball_problem const& problem, ball_section const& ball) {
  QELposition const centre = ball.plane.in_space(ball.centre);
  QELinterval const arc = arc_between(ball.angle(0), ball.angle(1));
  std::unique_ptr<surface> tube;
  if (ball.plane.through_axis) {
    QELposition const middle = ball.plane.in_space({0.0, ball.centre.y});
    // A blend that goes on from an earmark starts at the seam.
    QELvector const origin = problem.blend.earmark() ? -ball.plane.x : ball.plane.x;
    if (ball.stands_still()) {
      tube = std::make_unique<sphere>(middle, problem.radius, ball.plane.y, origin);
    } else {
      tube = std::make_unique<torus>(middle, ball.plane.y, ball.centre.x, problem.radius, origin);
    }
    tube->limit_u(arc);
  } else {
    tube = std::make_unique<cone>(centre, ball.plane.normal(), problem.radius * ball.plane.x, 1.0, 0.0, 1.0);
    tube->limit_v(arc);
  }
  if (!problem.blend.convex()) tube->negate();
  return tube;
}

// In which the blend runs through the section.
QELvector direction_of(surface const& tube, ball_section const& ball) {
  section_plane const& plane = ball.plane;
  if (!plane.through_axis) return tube.eval_derivs({0.0, tube.param_range_v().mid_pt()}, 1).Su();
  QELunit_vector const origin = is_sphere(&tube) ? as<sphere>(tube).uv_oridir : as<torus>(tube).origin_dir;
  QELvector const at_origin = tube.eval_derivs({tube.param_range_u().mid_pt(), 0.0}, 1).Sv();
  bool const anticlockwise = triple_product(plane.y, origin, at_origin) > 0.0;
  return anticlockwise ? cross(plane.y, plane.x) : cross(plane.x, plane.y);
}

std::unique_ptr<bl_point_curve> make_spring(surface const& tube, ball_section const& ball, int i) {
  bool const along_v = ball.plane.through_axis;
  QELinterval const arc = along_v ? tube.param_range_u() : tube.param_range_v();
  double angle = ball.angle(i);
  angle += turn * std::round((arc.mid_pt() - angle) / turn);
  bool const at_axis = along_v && std::fabs(ball.contacts[i].x) < QELresabs;
  std::unique_ptr<curve> spring = at_axis ? nullptr : along_v ? tube.v_param_line(angle) : tube.u_param_line(angle);
  if (!spring)
    return std::make_unique<bl_point_curve>(ball.contact(i), QELinterval(-0.5 * turn, 0.5 * turn), true, QELresabs);
  return std::make_unique<bl_point_curve>(std::unique_ptr<pcurve>(), std::move(spring), nullptr, QELresabs);
}

}  // namespace

std::unique_ptr<blend_geom> make_analytic_round(ball_problem const& problem) {
  symmetry const first = symmetry_of(problem.supports[0]), second = symmetry_of(problem.supports[1]);
  if (first.kind == plane_symmetry && second.kind == plane_symmetry && biparallel(first.axis, second.axis))
    problem.fail_geometry();
  if (first.kind == point_symmetry && second.kind == point_symmetry && same_point(first.point, second.point))
    problem.fail_geometry();
  std::optional<section_plane> const section = common_section(first, second, problem.start);
  if (!section) return nullptr;
  bool const two_cones = is_cone(problem.supports[0].face) && is_cone(problem.supports[1].face);
  if (two_cones && section->through_axis && !cones_in_line_have_exact_entity_blends()) return nullptr;
  ball_section ball = first.turns && second.turns ? find_ball(problem, *section) : search_ball(problem, *section);
  bool const runs_round = section->through_axis;
  if (ball.stands_still()) turn_to_earmark(problem, ball);

  std::unique_ptr<surface> tube = make_tube(problem, ball);
  orient_supports(problem, {ball.contact(0), ball.contact(1)}, ball.plane.in_space(ball.centre),
                  direction_of(*tube, ball));
  for (int i : {0, 1}) {
    ball_support const& support = problem.supports[i];
    support.record->point_curve = make_spring(*tube, ball, i);
    if (support.kind != ball_on_edge) continue;
    // A ball that swings about an edge does not move along it.
    auto* const on_edge = static_cast<support_edge*>(support.record);
    on_edge->blend_surface = surface_on_edge{tube.get(), left_side, problem.blend.convex()};
    if (on_edge->point_curve->cur()) continue;
    on_edge->direction = edge_has_no_inside;
    surface const* const other = problem.supports[1 - i].face;
    on_edge->wraps_forwards =
        other && dot(other->point_normal(ball.contact(1 - i)), support.edge->point_direction(ball.contact(i))) < 0.0;
  }
  return std::make_unique<blend_geom_par>(problem.blend.support_chain(), std::move(tube), runs_round);
}

}  // namespace qel
