/*
 * Chamfers ridges where two rounds of equal radius meet, by cutting off or adding a solid instead
 * of rolling a ball. tight_ridge_at recognises such an edge by its mark and its two cylinders, and
 * reduces it to lengths and directions in the body's own coordinates, from which
 * make_surroundings_of_chamfer builds the tool. chamfer_tight_ridges takes the ridges out of the
 * list, lets fix chamfer the rest, and then applies the tools. It reads the first ridge unasked,
 * so has_tight_ridges must hold before the call.
 */
#include "blnd/blend_api/src/tight_ridges.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The ridge is a quarter of an ellipse about the point where the axes of the rounds cross, or a part of that.
struct tight_ridge {
  EDGE* edge;
  QELposition centre;
  double radius;                    // of both rounds
  std::array<QELvector, 2> axes{};  // of the rounds, as unit vectors
  QELunit_vector upwards;           // to where the rounds become tangent
  QELunit_vector outwards;          // to where they meet square to that
  double foot;                      // the height of its lower end over the centre
  double reach;                     // of the chamfer's surface from the centre, outwards
  double size;                      // of the chamfer, as the radius of its ball
  bool is_convex;
};

std::optional<tight_ridge> tight_ridge_at(ENTITY* entity) {
  EDGE* const edge = entity_cast<EDGE>(entity);
  ATTRIB_VAR_BLEND const* const chamfer = edge ? find_var_ffblend_attrib(edge) : nullptr;
  if (!chamfer || edge->closed()) return std::nullopt;
  std::optional<double> const size = size_by_offsets(*chamfer);
  std::vector<FACE*> const rounds = faces_of(edge);
  if (!size || rounds.size() != 2) return std::nullopt;
  for (FACE const* face : rounds) {
    surface const& shape = face->geometry()->equation();
    if (!is_cylinder(&shape) || !as<cone>(shape).circular()) return std::nullopt;
  }
  ellipse const &first = as<cone>(rounds[0]->geometry()->equation()).base,
                &second = as<cone>(rounds[1]->geometry()->equation()).base;
  tight_ridge ridge{edge, {}, first.major_axis_length(), {first.normal, second.normal}, {}, {}, 0.0, 0.0, *size, false};
  double along_first, along_second;
  // The points at both parameters are compared below as well, so that axes which pass each other
  // at a distance are refused.
  if (std::fabs(second.major_axis_length() - ridge.radius) > QELresabs ||
      !int_2_lines_3d(first.centre, first.normal, second.centre, second.normal, along_first, along_second))
    return std::nullopt;
  ridge.centre = first.centre + along_first * first.normal;
  if (!same_point(ridge.centre, second.centre + along_second * second.normal)) return std::nullopt;

  QELunit_vector const upright = normalise(cross(first.normal, second.normal));
  auto const height = [&](QELposition const& point) { return dot(point - ridge.centre, upright); };
  double const start = height(edge->start_pos()), end = height(edge->end_pos());
  // The end farther from the plane of the axes is the top, and its height has to equal the radius.
  // With radius 5, heights of -5 and -3 make -5 the top, so upwards is turned round and the foot
  // becomes 3. Ends on opposite sides of the plane are refused, as that is more than a quarter.
  double const top = std::fabs(start) > std::fabs(end) ? start : end, foot = top == start ? end : start;
  if (std::fabs(std::fabs(top) - ridge.radius) > QELresabs || foot * top < -QELresabs * ridge.radius)
    return std::nullopt;
  ridge.upwards = top > 0.0 ? upright : -upright;
  ridge.foot = std::max(0.0, top > 0.0 ? foot : -foot);

  QELvector const middle = edge_mid_pos(edge) - ridge.centre;
  ridge.outwards = normalise(middle - dot(middle, ridge.upwards) * ridge.upwards);
  ridge.is_convex = blend_edge_convexity(edge) == convex_edge_class;
  // In an inner corner of a rounded rim, the ball rolls round the rounds from outside.
  if ((dot(sg_get_face_normal(rounds[0], edge_mid_pos(edge)), ridge.outwards) > 0.0) != ridge.is_convex)
    return std::nullopt;
  double const cosine = cross(first.normal, ridge.outwards).len();  // of half the angle between the walls' normals
  // The ball's centre lies (radius - size) / cosine outwards, and the points where it touches the
  // walls lie size * cosine beyond that. For walls square to each other the cosine is 0.7071, so
  // radius 5 and size 2 give 4.243 + 1.414 = 5.657, while the ridge itself reaches 7.071. At size
  // 10 the result is 0, and no tool is needed.
  ridge.reach = (ridge.radius - *size) / cosine + *size * cosine;
  return ridge;
}

std::vector<tight_ridge> tight_ridges_in(ENTITY_LIST const& blended) {
  std::vector<tight_ridge> found;
  for (ENTITY* entity : blended) {
    if (std::optional<tight_ridge> const ridge = tight_ridge_at(entity)) found.push_back(*ridge);
  }
  return found;
}

// What lies beyond the chamfer's surface, as far as the rounds reach.
BODY* make_surroundings_of_chamfer(tight_ridge const& ridge) {
  // The tool stands out past the rounds by this share of their radius, so that its outer faces do
  // not coincide with the body's. For radius 5 the cylinders below get 5.05, and the top, at 5.1,
  // lies clear of them.
  constexpr double margin = 0.01;
  double const beside = margin * ridge.radius,
               far = 2.0 * (ridge.radius + ridge.size) / cross(ridge.axes[0], ridge.outwards).len();
  QELvector const across = cross(ridge.outwards, ridge.upwards);
  double const at_foot = ridge.reach * std::sqrt(std::max(0.0, 1.0 - std::pow(ridge.foot / ridge.radius, 2)));
  double const top = ridge.radius + 2.0 * beside;
  // From the foot on, anticlockwise about the rulings. The last side is the chamfer's.
  std::array const profile{profile_point{at_foot, ridge.foot}, profile_point{far, ridge.foot}, profile_point{far, top},
                           profile_point{0.0, top}, profile_point{0.0, ridge.radius}};
  bool const is_flat = ridge.reach < ridge.radius;
  // The major axis is the longer one and the ratio at most 1, so the two swap where the reach
  // falls below the radius. Between square walls, radius 5 and size 5 give a reach of 3.536, hence
  // upwards as the major axis and a ratio of 0.707.
  QELvector const major = is_flat ? ridge.radius * ridge.upwards : ridge.reach * ridge.outwards;
  double const ratio = is_flat ? ridge.reach / ridge.radius : ridge.radius / ridge.reach;

  std::vector<EDGE*> rulings;
  for (profile_point const& corner : profile) {
    QELposition const middle = ridge.centre + corner.a * ridge.outwards + corner.b * ridge.upwards;
    rulings.push_back(
        body_builder::line(body_builder::vertex(middle - far * across), body_builder::vertex(middle + far * across)));
  }
  body_builder builder;
  body_builder::ring first, last;
  for (std::size_t i = 0; i < profile.size(); ++i) {
    EDGE *const from = rulings[i], *const to = rulings[(i + 1) % profile.size()];
    bool const is_chamfer = i + 1 == profile.size();
    auto const side_at = [&](VERTEX* start, VERTEX* end, double place) {
      return is_chamfer ? body_builder::edge(start, end, ellipse(ridge.centre + place * across, -across, major, ratio))
                        : body_builder::line(start, end);
    };
    first.push_back({side_at(from->start(), to->start(), -far)});
    last.push_back({side_at(from->end(), to->end(), far)});
    body_builder::ring const boundary{first.back(), {to}, {last.back().edge, REVERSED}, {from, REVERSED}};
    if (is_chamfer) {
      // The tool lies outside the ellipse, so this face has to look in towards the axis, hence the
      // cosine of -1. The sine of 0 makes the cone a cylinder.
      builder.face(cone(ridge.centre, across, major, ratio, 0.0, -1.0), {boundary});
    } else {
      builder.face(plane(from->start_pos(), cross(to->start_pos() - from->start_pos(), across)), {boundary});
    }
  }
  builder.face(plane(rulings[0]->start_pos(), -across), {body_builder::reversed(first)});
  builder.face(plane(rulings[0]->end_pos(), across), {last});
  BODY* const tool = builder.finish_solid();
  // What lies within both widened cylinders is kept, which confines the tool to the ridge and
  // drops its far sides. The result stays in the second argument.
  for (QELvector const& axis : ridge.axes) {
    BODY* const round =
        make_cylinder(ridge.centre - 2.0 * far * axis, ridge.centre + 2.0 * far * axis, ridge.radius + beside);
    check_outcome(api_intersect(round, tool));
  }
  return tool;
}

}  // namespace

std::optional<double> size_by_offsets(ATTRIB_VAR_BLEND const& chamfer) {
  if (!chamfer.is_VOR_VAR_CHAMFER()) return std::nullopt;
  double sizes[2];
  for (blend_surface_side const side : both_blend_sides) {
    std::unique_ptr<var_radius> const law = chamfer.make_radius_object(side);
    // is_const also writes the radius into sizes. A fixed distance is refused even if it is
    // constant, as it is not the radius of a ball.
    if (!law || law->type() == VAR_RAD_FIXED_DISTANCE || !law->is_const(&sizes[side])) return std::nullopt;
  }
  return std::fabs(sizes[0] - sizes[1]) < QELresabs ? std::optional(sizes[0]) : std::nullopt;
}

bool is_as_wide_as_standard(ENTITY const* entity, double size) {
  EDGE const* const edge = entity_cast<EDGE>(entity);
  if (!edge) return true;
  ATTRIB_VAR_BLEND const* const chamfer = find_var_ffblend_attrib(edge);
  std::optional<double> const own = chamfer ? size_by_offsets(*chamfer) : std::nullopt;
  if (!own || std::fabs(*own - size) > QELresabs) return false;
  std::vector<FACE*> const sides = faces_of(edge);
  // Between square faces the ball touches each at its own radius from the edge, just where a
  // standard chamfer of that size ends. At 120 degrees a ball of radius 2 touches at 2 / tan(60) =
  // 1.155 from the edge, so the two would differ.
  return sides.size() == 2 && std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
           QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
           return perpendicular(sg_get_face_normal(sides[0], point), sg_get_face_normal(sides[1], point), QELresnor);
         });
}

bool has_tight_ridges(ENTITY_LIST const& blended) { return !tight_ridges_in(blended).empty(); }

void chamfer_tight_ridges(BODY* body, ENTITY_LIST const& blended, fix_all const& fix) {
  struct change {
    BODY* tool;
    bool cuts;
  };
  std::vector<change> changes;
  ENTITY_LIST others = blended;
  std::vector<tight_ridge> const ridges = tight_ridges_in(blended);
  for (tight_ridge const& ridge : ridges) {
    // A wider chamfer beside the ridge passes all of it.
    if (ridge.reach > QELresabs) changes.push_back({make_surroundings_of_chamfer(ridge), ridge.is_convex});
    // The mark has to go before fix runs, or the ridge would still count as blended. The tool
    // needs nothing more from the edge.
    lose_attribs<ATTRIB_BLEND>(ridge.edge);
    others.remove(ridge.edge);
  }
  // Standard chamfers also go round corners that are as tight.
  double const size = ridges.front().size;
  // A single edge of another size or angle leaves all the others with the chamfers they have.
  if (std::ranges::all_of(others, [&](ENTITY const* entity) { return is_as_wide_as_standard(entity, size); })) {
    double const size_in_space = size * get_owner_transf(ridges.front().edge).scaling();
    ENTITY_LIST edges;
    for (ENTITY* entity : others) {
      if (is_EDGE(entity)) edges.add(entity);
    }
    if (!edges.empty()) set_const_chamfers(edges, size_in_space, size_in_space);
  }
  if (!others.empty()) fix(body, others);
  for (auto const& [tool, cuts] : changes) {
    // The tool was built in the body's own coordinates, so it takes on the body's transform before
    // the two are combined.
    place_like(tool, body);
    check_outcome(cuts ? api_subtract(tool, body) : api_unite(tool, body));
  }
}

}  // namespace qel
