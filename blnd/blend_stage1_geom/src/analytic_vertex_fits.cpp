/*
 * Fits a plane, cone, sphere or torus to the closed boundary of a vertex blend, which comes as a
 * linked chain of sections. The chain is flattened into sides, each a curve with the surface
 * beyond it, or its cross curves are read directly. A candidate is built from a few of the curves,
 * and a misfit found on the way ends the fit with null. The sense is settled last: from the
 * neighbours' normals for planes and cones, from the neighbour's hollowness for tori, and from the
 * convexity at the vertex for spheres. The fits keep no state between them.
 */
#include "blnd/blend_stage1_geom/src/analytic_vertex_fits.hpp"

#include "blnd/blend_stage1_geom/src/chamfer_surface.hpp"
#include "blnd/blend_util_geom/point_cur.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/intersect/record_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

// A spline is judged by its control points alone. If they lie on the chord between its ends and
// carry equal weights, the curve cannot leave that chord.
bool straight_fits(curve const* cur, straight& line) {
  if (is_straight(cur)) {
    line = as<straight>(*cur);
    return true;
  }
  auto const* spline_curve = as<intcurve>(cur);
  // A loosely fitted spline only stands near the true curve, so its shape proves nothing, and a
  // periodic one comes back to its start.
  if (!spline_curve || spline_curve->fitol() >= QELresabs || spline_curve->periodic()) return false;

  std::vector<QELposition> points = bs3_curve_control_points(spline_curve->cur());
  std::vector<double> const weights = bs3_curve_weights(spline_curve->cur());
  // Equal end points leave no chord to normalise.
  if (points.size() < 2 || points.front() == points.back()) return false;
  // The control points are those of the unreversed spline. They are turned round so that the line
  // runs the way the curve does.
  if (spline_curve->reversed()) std::ranges::reverse(points);

  QELunit_vector const direction = normalise(points.back() - points.front());
  for (std::size_t i = 1; i + 1 < points.size(); ++i) {
    QELvector const out = points[i] - points.front();
    // The product of the vectors from both ends is negative only between them. On a chord of
    // length 10, a point at 3 gives 3 * -7 = -21 and passes, while one at 12 gives 12 * 2 = 24 and
    // is refused.
    if (!perpendicular_part(out, direction).is_zero() || dot(out, points[i] - points.back()) >= 0.0) return false;
    // Equal weights cancel out of a rational curve. Empty weights mean that there are none to
    // compare.
    if (!weights.empty() && (weights[i] != weights.front() || weights[i] != weights.back())) return false;
  }
  line = straight(points.front(), direction);
  return true;
}

namespace {

// One curve of the boundary with its ends in the order of the chain, though the curve itself may
// run the other way. The pointers are borrowed from the chain, so a side must not outlive it.
struct boundary_side {
  curve const* cur;
  surface const* neighbour;
  QELposition from;
  QELposition to;

  // Null unless the curve is an ellipse. Whether it is a circle is for the caller to ask.
  ellipse const* ring() const { return as<ellipse>(cur); }
};

// In order, leaving out the sections that have shrunk to a point and their springs.
std::vector<boundary_side> sides_of(vsegend const* chain) {
  std::vector<boundary_side> sides;
  for (vsegend const& section : records_of(chain)) {
    if (!section.cross_cur || !section.cross_other_surf) continue;
    sides.push_back({section.cross_cur.get(), section.cross_other_surf.get(), section.start_pos, section.end_pos});
    if (!section.spring_cur || !section.spring_other_surf) continue;
    // A spring fills the gap from the end of its section to the start of the next. The last
    // section has no successor, so its spring closes the boundary at the first one.
    QELposition const& next = (section.next ? *section.next : *chain).start_pos;
    sides.push_back({section.spring_cur.get(), section.spring_other_surf.get(), section.end_pos, next});
  }
  return sides;
}

// The curves may run either way, so only the neighbours can tell which side is out.
std::unique_ptr<surface> facing_outwards(std::unique_ptr<surface> fitted, vsegend const* chain) {
  // The normals are compared in the middle of each side and the products summed, so that one side
  // that meets its neighbour at a steep angle does not decide alone.
  double agreement = 0.0;
  for (boundary_side const& side : sides_of(chain)) {
    QELposition point;
    // The middle of the chord lies off a curved side, so it is dropped on to the curve first.
    side.cur->point_perp(interpolate(0.5, side.from, side.to), point);
    agreement += dot(fitted->point_normal(point), side.neighbour->point_normal(point));
  }
  if (agreement < 0.0) fitted->negate();
  return fitted;
}

// The mean of the section ends. The chain must have at least one section, since the sum is divided
// by their number.
QELposition middle_of(vsegend const* chain) {
  QELvector sum;
  for (vsegend const& section : records_of(chain))
    sum += section.start_pos.from_origin() + section.end_pos.from_origin();
  return QELposition(sum / (2 * records_of(chain).size()));
}

// The sign of the cosine or radius carries the sense. Empty for surfaces that have no such sign,
// such as planes.
std::optional<bool> is_hollow(surface const* sf) {
  if (is_cone(sf)) return as<cone>(sf)->cosine_angle < 0.0;
  if (is_sphere(sf)) return as<sphere>(sf)->radius < 0.0;
  return is_torus(sf) ? std::optional(as<torus>(sf)->minor_radius < 0.0) : std::nullopt;
}

std::unique_ptr<surface> refuse_torus(char const* why) {
  QEL_TRACE(blend1_module_header, 40, "\nget_torus: %s", why);
  return nullptr;
}

// Once the centre is on the axis and the planes are parallel, one point of the ring speaks for the
// whole. With a major radius of 10 and a tube of 2, a ring of radius 12 level with the centre
// passes, as its rim is 2 from the core circle.
bool is_latitude(ellipse const& ring, torus const& sf) {
  // The point of the core circle on the same side of the axis as the ring's major axis.
  QELposition const core = sf.centre + sf.major_radius * normalise(ring.major_axis);
  return cross(ring.centre - sf.centre, ring.normal).is_zero() &&
         biparallel(ring.normal, sf.normal, QELresabs / ring.major_axis_length()) &&
         std::abs(distance(ring.centre + ring.major_axis, core) - std::abs(sf.minor_radius)) <= QELresabs;
}

}  // namespace

std::unique_ptr<surface> plane_fits(vsegend const* chain) {
  straight lines[3];
  vsegend const* section = chain;
  for (straight& line : lines) {
    // A chain of fewer than three sections ends here, too.
    if (!section || !straight_fits(section->cross_cur.get(), line)) return nullptr;
    section = section->next.get();
  }
  // Parallel directions have no cross product to serve as the normal.
  if (biparallel(lines[0].direction, lines[1].direction)) return nullptr;
  return facing_outwards(std::make_unique<plane>(lines[0].root_point, cross(lines[0].direction, lines[1].direction)),
                         chain);
}

std::unique_ptr<surface> cone_fits(vsegend const* chain) {
  std::vector<boundary_side> rings, lines;
  for (boundary_side const& side : sides_of(chain)) {
    if (!side.ring() && !is_straight(side.cur)) return nullptr;
    (side.ring() ? rings : lines).push_back(side);
  }
  QEL_TRACE(blend1_module_header, 40, "\nfitting cone: i %zu j %zu", rings.size(), lines.size());
  // With a single ring, front and back are the same one, so the steps below need no case of their
  // own.
  if (lines.size() != 2 || rings.empty() || rings.size() > 2 || !rings.front().ring()->circular()) return nullptr;

  // A circle of the cone, with parameter 0 on the first line.
  ellipse const &first = *rings.front().ring(), &last = *rings.back().ring();
  if (!point_cur(first).coaxial(point_cur(last))) return nullptr;
  QELposition const centre = interpolate(0.5, first.centre, last.centre);
  QELvector const generator = lines.front().to - lines.front().from;
  // The division below needs a line that climbs along the axis.
  if (perpendicular(generator, first.normal)) return nullptr;
  // Where the first line crosses the plane of the middle circle. For rings at heights 0 and 4 and
  // a line that climbs from 0 to 4, the centre is at 2 and the fraction is 2 / 4 = 0.5.
  QELposition const on_line =
      lines.front().from + dot(centre - lines.front().from, first.normal) / dot(generator, first.normal) * generator;
  std::unique_ptr<surface> fitted =
      revolved_chamfer(ellipse(centre, first.normal, on_line - centre), generator, on_line - centre);
  // The base is read through a cast to cone below, so any other surface must be turned away first.
  if (!is_cone(fitted.get())) return nullptr;

  for (boundary_side const& line : lines) {
    // A line that has three points in common with a cone lies on it, as it could otherwise cross
    // it only twice.
    for (double fraction : {0.0, 0.5, 1.0}) {
      if (!fitted->test_point_tol(interpolate(fraction, line.from, line.to))) return nullptr;
    }
  }
  ellipse& base = as<cone>(*fitted).base;
  // The base is turned in place, at its old radius, to point at the middle of the face. A middle
  // on the axis gives no direction, and the base stays as it was.
  QELvector const towards_face = perpendicular_part(middle_of(chain) - centre, base.normal);
  if (!towards_face.is_zero()) base.major_axis = base.major_axis_length() * normalise(towards_face);
  return facing_outwards(std::move(fitted), chain);
}

// The cross curves must be great circles, as they share the sphere's centre and radius. The vertex
// is read for the sense, so it must not be null.
std::unique_ptr<surface> sphere_fits(vsegend const* chain, VERTEX const* vertex) {
  auto const* first = chain ? as<ellipse>(chain->cross_cur.get()) : nullptr;
  if (!first) return nullptr;
  double const radius = first->major_axis_length();
  for (vsegend const& section : records_of(chain)) {
    auto const* ring = as<ellipse>(section.cross_cur.get());
    if (!ring || !ring->circular() || ring->centre != first->centre ||
        std::abs(ring->major_axis_length() - radius) > QELresabs) {
      return nullptr;
    }
  }
  // The poles and the seam are kept away from the face.
  QELvector towards_face = middle_of(chain) - first->centre;
  // The corners may balance out round the centre, in which case the vertex gives the direction.
  if (towards_face.is_zero()) towards_face = vertex->position() - first->centre;
  // The pole is at right angles to the direction of the face, so that the face lies about the
  // equator. If the first circle's normal points straight at the face, nothing of it is left and
  // any perpendicular will do.
  QELvector pole = perpendicular_part(first->normal, normalise(towards_face));
  if (pole.is_zero()) pole = any_perpendicular(towards_face);
  return std::make_unique<sphere>(first->centre, bl_edge_mid_cvx(vertex->edge()) ? radius : -radius, pole,
                                  towards_face);
}

std::unique_ptr<surface> get_torus(surface const* neighbour, ellipse const* a, ellipse const* b, ellipse const* c,
                                   ellipse const* d) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nget_torus:", "\n\tell_a ", *a, "\n\tell_b ", *b, "\n\tell_c ",
                  or_null(c));
  QELvector const apart = a->centre - b->centre;
  // The plane of a circle round the tube holds the axis, so the axis is square to both normals.
  QELunit_vector const axis = normalise(cross(a->normal, b->normal));
  double const tube = b->major_axis_length();
  // The two circles need one radius, separate centres, planes that cross, and centres at the same
  // height along the axis.
  if (std::abs(a->major_axis_length() - tube) > QELresabs || apart.is_zero() || biparallel(a->normal, b->normal) ||
      std::abs(dot(apart, axis)) > QELresabs) {
    return refuse_torus("not same rad etc.");
  }

  QELvector const radial = cross(axis, b->normal);
  // Goes from b's centre within b's plane until it meets a's plane. With a at (10,0,0) and normal
  // y, and b at (0,10,0) and normal x, the step is 10 along -y and ends at the origin.
  QELposition const centre = b->centre + dot(apart, a->normal) / dot(radial, a->normal) * radial;
  double const major = distance(centre, b->centre);
  // The centre was found from b, so only a's distance is still open.
  if (std::abs(distance(centre, a->centre) - major) > QELresabs) return refuse_torus("spine not circ.");

  torus const fitted(centre, axis, major, tube, interpolate(0.5, a->centre, b->centre) - centre);
  if (c && !is_latitude(*c, fitted)) return refuse_torus("circ c not on torus");
  if (d && !is_latitude(*d, fitted)) return refuse_torus("circ d not on torus");
  std::optional<bool> const hollow = is_hollow(neighbour);
  // A neighbour without a sense, such as a plane, gives no torus, even if the circles fit.
  return hollow ? (*hollow ? -fitted : fitted).copy_surf() : refuse_torus("unknown convexity");
}

std::unique_ptr<surface> torus_fits(vsegend const* chain) {
  std::vector<boundary_side> const sides = sides_of(chain);
  // An empty boundary passes this test and is stopped by the count.
  if (!std::ranges::all_of(sides, [](boundary_side const& side) { return side.ring() && side.ring()->circular(); }))
    return nullptr;
  int const count = static_cast<int>(sides.size());
  QEL_TRACE(blend1_module_header, 30, "\ntorus_fits: n_ells %d", count);
  if (count < 2 || count > 4) return nullptr;

  // The two circles round the tube are neighbours, unless there are four sides.
  for (int first = 0; first < count; ++first) {
    // Counts on round the boundary from the side being tried. Steps past the number of sides give
    // null, so with two sides there is no third circle to check, and with three a start at side 2
    // pairs it with side 0 and checks side 1.
    auto const ring = [&](int step) { return step < count ? sides[(first + step) % count].ring() : nullptr; };
    std::unique_ptr<surface> fitted = count == 4
                                          ? get_torus(sides[first].neighbour, ring(0), ring(2), ring(1), ring(3))
                                          : get_torus(sides[first].neighbour, ring(0), ring(1), ring(2), nullptr);
    if (fitted) return fitted;
  }
  return nullptr;
}

}  // namespace qel
