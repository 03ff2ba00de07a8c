/*
 * Tells whether points lie in faces or bodies, finds the nearest point of a face, and judges which
 * way loops and shells face. A point in a face is settled by quick tests where they give an
 * answer, and otherwise by the face's domain in parameter space. For a solid, the boundary is
 * tried first, then rays are aimed at nearby single-sided faces, and the side on which the first
 * face is met decides. The direction of a shell rests on the same ray test, with its volume as the
 * last resort.
 */
#include "kernel/topology/containment.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/messages/topology.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/model/boxed_loops.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/plane_region.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

constexpr int max_rays = 40;
// The cosine with the normal below which a ray only grazes a face.
constexpr double grazing_cosine = 1e-4;

// A ray that dips into a tightly curved surface by less than the tolerance has its way in and out taken for one.
bool grazes(double cosine, double curvature) {
  constexpr double plain_cosine = 0.5;
  // A ray that meets a surface of curvature k at cosine c sinks about c * c / (2k) deep, so this
  // is the cosine at which the depth equals the tolerance. With a tolerance of 1e-6 and a
  // curvature of 200 it would be 0.02.
  double const blurred = std::sqrt(2.0 * QELresabs * std::fabs(curvature));
  // The comparison is negated so that a cosine or curvature that is not a number counts as
  // grazing. The upper limit of 0.5 keeps steeper rays usable however tight the curvature.
  return !(std::fabs(cosine) > std::clamp(blurred, grazing_cosine, plain_cosine));
}

face_domain domain_left_of(LOOP const* loop, surface const& shape) {
  std::vector<COEDGE*> const coedges = coedges_of(loop);
  // A loop without a face is read as if its face were forward.
  relative_sense const sense = loop->face() ? loop->face()->sense() : FORWARD;
  return {shape, sense, {face_domain::ring(coedges.begin(), coedges.end())}};
}

// On a plane, a hole says nothing about points beyond its box. Leaving those out spares a face with many holes from
// being traced afresh after every change.
std::vector<face_domain::ring> rings_near(FACE const* face, QELposition const& point) {
  std::shared_ptr<boxed_loops const> const loops = many_loops_of(face);
  // An empty result means that no loops were singled out, not that the point is outside. The
  // caller then goes on to its other tests.
  if (!loops) return {};
  QELposition const foot = face->geometry()->equation().find_foot(point).point;
  std::vector<face_domain::ring> rings;
  // The boxes are asked about the foot on the surface, as the point itself may lie off it.
  auto const holds_foot = [&](QELbox const& box) { return box >> foot; };
  loops->for_near(holds_foot, [&](boxed_loop const& each, std::size_t) {
    std::vector<COEDGE*> const coedges = coedges_of(each.loop);
    rings.emplace_back(coedges.begin(), coedges.end());
  });
  return rings;
}

int any_number() { return static_cast<int>(live_entity_count()); }

point_face_containment place_within(std::vector<face_domain::ring> const& rings, FACE const* face,
                                    QELposition const& point) {
  surface const& shape = face->geometry()->equation();
  plane_region region(shape, face->sense(), point, any_number());
  for (face_domain::ring const& ring : rings) {
    for (COEDGE const* coedge : ring) region.add(coedge);
    region.end_ring();
  }
  // The region may be unable to tell. The same rings are then classified by a full domain, which
  // can also answer that the point is on the boundary.
  if (std::optional<bool> const inside = region.holds_point()) return *inside ? point_inside_face : point_outside_face;
  return face_domain(shape, face->sense(), rings).classify(point);
}

// A ray can tell inside from outside only at a face with material on one side, so double-sided
// faces and those without geometry are passed over.
bool is_wall(FACE const* face) { return face->sides() == single_sided && face->geometry(); }

bool touches_pole(face_domain const& domain) {
  return std::ranges::any_of(domain.pieces(), &boundary_piece::touches_pole);
}

// Whether a loop that does not run round the surface has the rest of the surface on its left.
bool faces_outwards(face_domain const& domain) {
  surface_chart const& chart = domain.chart();
  // A direction without a period has ends. The first end that is not a pole decides, by whether
  // the region beyond it counts as enclosed.
  for (int direction : {u_direction, v_direction}) {
    if (chart.period(direction) > 0.0) continue;
    for (int end : {0, 1}) {
      if (!domain.reaches_pole(direction, end)) return domain.winding_beyond(direction, end) > 0;
    }
  }
  // Here the ends that exist are all poles. Only a surface periodic in both directions, such as a
  // torus, goes on to the area.
  if (chart.period(u_direction) == 0.0 || chart.period(v_direction) == 0.0) return false;
  double area = 0.0;
  QELpar_vec offset;
  // The pieces have been moved into one period, so the area is taken along their steps.
  for (boundary_piece const& piece : domain.pieces()) {
    QELpar_vec const step = piece.to.uv - piece.from.uv;
    // The sum is twice the signed area. The steps (1,0), (0,1), (-1,0), (0,-1) add 0, 1, 1 and 0,
    // which makes 2 for a unit square taken anticlockwise. Only the sign is used, so it is not
    // halved.
    area += cross(offset, step);
    offset += step;
  }
  return area * domain.orientation() < 0.0;
}

}  // namespace

// The tests run from cheap to costly, and each passes on what it cannot settle. A transform is
// undone on the point, so that the face is used in its own space. The guess serves the last test
// alone.
point_face_containment point_in_face(QELposition const& position, FACE const* face, opt_ref<QELtransf const> transf,
                                     opt_ref<QELpar_pos const> guess) {
  if (!surface_or_null(face)) return point_unknown_face;
  QELposition const point = transf ? position * transf->inverse() : position;
  if (std::optional<bool> const inside = plainly_holds(face, point))
    return *inside ? point_inside_face : point_outside_face;
  if (std::vector<face_domain::ring> const rings = rings_near(face, point); !rings.empty())
    return place_within(rings, face, point);
  // Building a domain may not pay for this face, so the quick test gets a second try with a number
  // to vary it. If that gives no answer either, the domain is built after all.
  if (!is_domain_worthwhile(face)) {
    if (std::optional<bool> const inside = plainly_holds(face, point, any_number()))
      return *inside ? point_inside_face : point_outside_face;
  }
  return domain_of(face)->classify(point, guess.get());
}

QELposition find_cls_ptto_face(QELposition const& position, FACE const* face, opt_ref<QELtransf const> transf) {
  // The search is made in the face's own space and its result carried back.
  if (transf) return find_cls_ptto_face(position * transf->inverse(), face) * *transf;
  // This is what comes back for a face with neither a usable foot nor a nearer edge.
  QELposition best = position;
  double least = d3_large_value;
  if (surface const* shape = surface_or_null(face)) {
    surface_foot const foot = shape->find_foot(position);
    // A foot inside the face or on its boundary ends the search. If it is outside, the nearest
    // point must lie on an edge.
    if (point_in_face(foot.point, face, NULL_REF, foot.uv) != point_outside_face) return foot.point;
  }
  for (EDGE const* edge : edges_of(face)) {
    // An edge whose box is farther off than the best distance so far cannot win, so its foot is
    // not worked out.
    if (!get_edge_box(edge).contains(position, least)) continue;
    if (edge_foot const foot = closest_point_on_edge(edge, position); foot.distance < least) {
      least = foot.distance;
      best = foot.position;
    }
  }
  return best;
}

solid_classifier::solid_classifier(std::vector<FACE*> faces) : faces_(std::move(faces)) {
  std::vector<QELbox> boxes;
  for (FACE const* face : faces_) {
    check_face(face);
    // Faces, boxes and tree share their indices, so a face without geometry still needs an entry
    // to keep the later ones in step.
    boxes.push_back(face->geometry() ? get_face_box(face) : QELbox());
    box_ |= boxes.back();
  }
  tree_ = box_tree(boxes);
}

// Points on a face are dealt with first, so the rays start clear of the faces. The rays take the
// walls in turn, so with three walls rays 0, 3 and 6 go to the first, each asking for another
// interior point. If none of them gives a clear view, the answer is unknown.
point_containment solid_classifier::classify(QELposition const& position) const {
  if (on_a_face(position)) return point_boundary;
  std::vector<FACE const*> const walls = walls_near(position);
  if (walls.empty()) return point_outside;
  // A ray aimed at a face always meets one, so nothing need be known about the far distance.
  for (int ray = 0; ray < max_rays; ++ray) {
    std::shared_ptr<face_domain const> const domain = domain_of(walls[ray % walls.size()]);
    // Without an interior point, the ray is aimed at the foot of the position on the surface.
    QELpar_pos const aim = domain->interior_point(ray).value_or(domain->chart().project(position).uv);
    point_containment const seen = look_towards(position, domain->chart().evaluate(aim).position);
    if (seen != point_unknown) return seen;
  }
  return point_unknown;
}

bool solid_classifier::on_a_face(QELposition const& position) const {
  return std::ranges::any_of(tree_.overlapping(QELbox(position), QELresabs), [&](int index) {
    std::shared_ptr<face_domain const> const domain = domain_of(faces_[index]);
    if (domain->near_boundary(position)) return true;
    surface_chart::foot const foot = domain->chart().project(position);
    // Closeness to the surface is not enough, as the foot must also not be outside the face. A
    // foot that cannot be classified counts as on it.
    return same_point(foot.position, position) && domain->classify(foot.position, &foot.uv) != point_outside_face;
  });
}

// Enough of the nearest single-sided faces to offer a choice.
std::vector<FACE const*> solid_classifier::walls_near(QELposition const& position) const {
  constexpr int wanted = 3;
  constexpr int doublings = 10;
  double const farthest = (box_ | position).diagonal();
  std::vector<FACE const*> walls;
  // The search radius starts at 1/1024 of the diagonal and doubles until three walls are found or
  // the whole diagonal is covered. The list is emptied at each step, since the wider search finds
  // the earlier faces again.
  for (int i = -doublings; i <= 0 && std::ssize(walls) < wanted; ++i) {
    walls.clear();
    for (int const index : tree_.overlapping(QELbox(position), std::ldexp(farthest, i))) {
      if (is_wall(faces_[index])) walls.push_back(faces_[index]);
    }
  }
  return walls;
}

// The side from which the first face on the way is met; unknown if it is grazed, or met at its boundary.
point_containment solid_classifier::look_towards(QELposition const& position, QELposition const& target) const {
  if (same_point(position, target)) return point_unknown;
  straight const ray(position, target - position);
  double const to_target = distance(position, target);
  // The ray goes slightly past the target so that the face there is crossed and not just touched.
  // A target 100 away gives a little over 101.
  double nearest = 1.01 * to_target + QELresfit;
  point_containment seen = point_unknown;
  for (int const index : tree_.overlapping(QELbox(position, ray.eval_position(nearest)), QELresabs)) {
    FACE const* face = faces_[index];
    if (!is_wall(face)) continue;
    // The ray is cut to the face's box and to the nearest hit so far, so a later face can replace
    // the answer only by being met sooner.
    QELinterval const stretch = ray.param_range(enlarge_box(get_face_box(face), QELresfit)) & QELinterval(0.0, nearest);
    if (stretch.empty()) continue;
    surface const& shape = face->geometry()->equation();
    curve_surf_list const hits = int_cur_sur(ray, shape, curve_bounds(stretch));
    for (curve_surf_int const& hit : records_of(hits)) {
      // A ray that runs along a surface has no crossing to judge, so it is given up and the caller
      // tries another.
      if (hit.low_rel == curve_coin || hit.high_rel == curve_coin) return point_unknown;
      point_face_containment const where = point_in_face(hit.int_point, face, NULL_REF, hit.surf_param);
      if (where == point_outside_face) continue;
      double const cosine = dot(shape.eval_normal(hit.surf_param), ray.direction);
      bool const clear =
          where == point_inside_face && !grazes(cosine, shape.eval_curvature(hit.surf_param, ray.direction));
      // With a cosine of 0.8, a forward face is met from within and the position is inside. A
      // reversed face is met from without.
      bool const leaving = (cosine > 0.0) != (face->sense() == REVERSED);
      seen = !clear ? point_unknown : leaving ? point_inside : point_outside;
      // An unclear hit also moves this limit, since it hides whatever lies behind it. The break
      // relies on the hits coming in order along the ray.
      nearest = hit.param;
      break;
    }
  }
  // There is a face at the target, which may be as narrow as the resolution. It was missed, then.
  return nearest > to_target + QELresabs ? point_unknown : seen;
}

point_containment point_in_body(QELposition const& position, BODY const* body) {
  // The boxes and their tree are built afresh for each call, so for many points in one body it is
  // cheaper to keep a solid_classifier.
  return solid_classifier(faces_of(body)).classify(position);
}

namespace {

// A plane on which the shell ends in the direction of an axis must face that way.
std::optional<bool> outermost_plane_faces_inwards(SHELL const* shell, QELbox const& box) {
  for (FACE const* face : faces_of(shell)) {
    if (!is_wall(face) || !is_PLANE(face->geometry())) continue;
    auto const& flat = as<plane>(face->geometry()->equation());
    for (int axis = 0; axis < 3; ++axis) {
      // The plane must be square to this axis. A unit normal can be so for one axis at most, hence
      // the break below.
      if (std::fabs(flat.normal[axis]) < 1.0 - QELresmch) continue;
      double const place = flat.root_point[axis];
      bool const is_last = box.high()[axis] - place < 2.0 * QELresabs;
      if (!is_last && place - box.low()[axis] > 2.0 * QELresabs) break;
      // A forward top plane with its normal upwards gives true != true, so the shell faces
      // outwards. With its normal downwards it would face inwards.
      return ((flat.normal[axis] > 0.0) != (face->sense() == REVERSED)) != is_last;
    }
  }
  return std::nullopt;
}

}  // namespace

bool faces_inwards(SHELL const* shell) {
  constexpr double rough_accuracy = 1e-4;
  QELbox const box = get_shell_box(shell);
  if (std::optional<bool> const inwards = outermost_plane_faces_inwards(shell, box)) return *inwards;
  // This point lies above the box by a tenth of its diagonal. If it is found to be inside, the
  // material is on the outer side and the shell faces inwards.
  QELposition const beyond(box.mid().x(), box.mid().y(), box.high().z() + 0.1 * box.diagonal());
  switch (solid_classifier(faces_of(shell)).classify(beyond)) {
    case point_inside: return true;
    case point_outside: return false;
    // A volume of zero, or one that is not a number, also counts as facing inwards.
    default: return !(shell_volume(shell, rough_accuracy) > 0.0);
  }
}

loop_type get_loop_type(LOOP const* loop) {
  surface const* shape = is_LOOP(loop) ? surface_or_null(loop->face()) : nullptr;
  if (!shape || !loop->start()) return loop_unknown;
  face_domain const domain = domain_left_of(loop, *shape);
  // A loop without boundary pieces is an apex if it has shrunk to a point, and otherwise cannot be
  // typed.
  if (domain.pieces().empty()) return get_loop_box(loop).diagonal() < QELresfit ? loop_apex : loop_unknown;
  if (!touches_pole(domain)) {
    bool const round_u = domain.turns(u_direction) != 0, round_v = domain.turns(v_direction) != 0;
    // The name tells which direction the loop divides, not the one it runs round. A loop that
    // turns in v alone gives loop_u_separation.
    if (round_u || round_v) return !round_u ? loop_u_separation : !round_v ? loop_v_separation : loop_uv_separation;
  }
  return faces_outwards(domain) ? loop_hole : loop_periphery;
}

bool validate_face_loops(FACE const* face) {
  if (!surface_or_null(face)) return false;
  std::shared_ptr<face_domain const> const domain = domain_of(face);
  if (!domain->bounded() || domain->misplaced_coedge()) return false;
  // A cylinder is left out because it has no apex. On other cones, a domain that reaches the apex
  // needs a coedge starting there, and the lack of one raises an error instead of returning false.
  if (surface const* shape = surface_or_null(face); is_cone(shape) && !is_cylinder(shape)) {
    bool const reaches_apex = domain->extent().u_range() >> as<cone>(shape)->apex_param();
    if (reaches_apex && std::ranges::none_of(coedges_of(face), coedge_start_at_apex)) sys_error(TOPO_MISSING_APEX);
  }
  return true;
}

point_face_containment vortex_in_torus_loop(LOOP const* loop, torus const& shape, bool positive_side) {
  // The tube of a torus whose minor radius exceeds the major one crosses the axis at this height.
  // Radii of 5 and 3 put the two vortices 4 above and 4 below the centre.
  double const height = orvo_sqrt(shape.minor_radius * shape.minor_radius - shape.major_radius * shape.major_radius);
  QELposition const vortex = shape.centre + (positive_side ? height : -height) * shape.normal;
  // The whole circle of v meets at the vortex, so 0 serves as well as another value.
  QELpar_pos const pole(shape.natural_range(u_direction).interpolate(positive_side ? 1.0 : 0.0), 0.0);
  return domain_left_of(loop, shape).classify(vortex, &pole);
}

}  // namespace qel
