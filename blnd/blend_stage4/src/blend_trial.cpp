#include "blnd/blend_stage4/src/blend_trial.hpp"

#include <array>
#include <limits>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// Marched geometry is good to this share of its size, and differences between what was asked and what was not are more.
constexpr double alike = 1e-3;
constexpr double roughly = 0.05;

QELbox box_round(QELposition const& point) { return {point, point}; }

bool lies_on(surface const& shape, blend_place const& place, double tolerance) {
  constexpr double turned = 0.1;
  surface_foot const foot = shape.find_foot(place.middle, NULL_REF, {.params = false});
  return distance(foot.point, place.middle) < tolerance && biparallel(foot.normal, place.normal, turned);
}

bool is_of_support(asked_blend const& asked, blend_side side, FACE const* face) {
  SURFACE const* const support = asked.supports[side];
  return face->geometry() == support || face->geometry()->equation() == support->equation();
}

// Faces near a place, by how far their boxes are from it.
struct boxed_face {
  double gap;
  FACE const* face;
};

std::vector<boxed_face> nearest_boxes_first(BODY const* body, QELposition const& point, double reach) {
  std::vector<boxed_face> faces;
  for (FACE const* face : faces_near(body, box_round(point), reach)) {
    QELbox const box = get_face_box(face);
    QELposition const nearest(box.x_range().clamp(point.x()), box.y_range().clamp(point.y()),
                              box.z_range().clamp(point.z()));
    faces.push_back({distance(nearest, point), face});
  }
  std::ranges::stable_sort(faces, {}, &boxed_face::gap);
  return faces;
}

// A face that the edge sees across the section, by its nearest point.
struct seen_face {
  FACE const* face;
  QELposition point;
  double distance;
};

std::optional<seen_face> seen_from(asked_blend const& asked, asked_section const& at, FACE const* face, double slack) {
  QELposition const point = find_cls_ptto_face(at.root, face);
  auto const is_beyond = [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, point);
    return dot(point - foot.point, foot.normal) > -slack;
  };
  if (!is_beyond(left_side) || !is_beyond(right_side)) return std::nullopt;
  return seen_face{face, point, distance(point, at.root)};
}

// A face may end short of the section, and is then seen from one side.
std::optional<QELposition> point_in_section(FACE const* face, QELposition point, asked_section const& at,
                                            double slack) {
  constexpr int most_steps = 10;
  for (int step = 0; step < most_steps; ++step) {
    double const aside = dot(point - at.root, at.along);
    if (std::abs(aside) < slack) return point;
    point = find_cls_ptto_face(point - aside * at.along, face);
  }
  return std::nullopt;
}
bool reaches_section(FACE const* face, QELposition const& point, asked_section const& at, double slack) {
  return point_in_section(face, point, at, slack).has_value();
}

// The ball whose path the surface is, if that is one of the radius that was asked for.
std::optional<rolled_ball> ball_of(asked_blend const& asked, surface const& shape, QELposition const& point) {
  // The path of a ball that grows is bent a little less than the ball.
  double const slack = asked.varies() ? roughly : alike;
  surface_foot const foot = shape.find_foot(point, NULL_REF, {.curvatures = true});
  for (double const curvature : foot.curvatures.curvature) {
    double const radius = 1.0 / std::abs(curvature);
    if (radius > asked.sizes.left * (1.0 - slack) && radius < asked.largest_radius * (1.0 + slack))
      return rolled_ball{foot.point - foot.normal / curvature, radius};
  }
  return std::nullopt;
}

// Whether the face is the path of the ball along the edge, and not round it or across.
bool runs_along(asked_blend const& asked, asked_section const& at, FACE const* face) {
  constexpr double turned = 0.5;  // Where the ball rests on far edges, these may lean.
  surface_foot const foot =
      face->geometry()->equation().find_foot(find_cls_ptto_face(at.root, face), NULL_REF, {.curvatures = true});
  auto const is_ball_across = [&](int i) {
    return std::abs(std::abs(foot.curvatures.curvature[i]) * asked.sizes.left - 1.0) < alike &&
           std::abs(dot(foot.curvatures.direction[1 - i], at.along)) > turned;
  };
  return is_ball_across(0) || is_ball_across(1);
}

// A ball may leave a support over its far edge, but not cut into it.
bool cuts_into_a_support(asked_blend const& asked, asked_section const& at, rolled_ball const& ball) {
  auto const& [centre, radius] = ball;
  double const tolerance = (asked.varies() ? roughly : alike) * radius;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, centre);
    double const height = dot(centre - foot.point, foot.normal);
    if (height > radius - tolerance) return false;
    QELunit_vector const outwards = normalise(perpendicular_part(at.across[side], foot.normal));
    double const half_chord = std::sqrt(std::max(0.0, radius * radius - height * height));
    return is_on_support(asked, side, foot.point - half_chord * outwards, tolerance);
  });
}

bool reaches_both_supports(asked_blend const& asked, asked_section const& at, rolled_ball const& ball) {
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, ball.centre);
    return dot(ball.centre - foot.point, foot.normal) < ball.radius * (1.0 + alike);
  });
}

// Whether the support leads from the contact back to what has been made along the edge. A blend does not get to the far
// side of a gap in it.
bool leads_back_to_blend(asked_blend const& asked, asked_section const& at, blend_side side,
                         QELposition const& contact) {
  double const reach = distance(at.root, contact);
  QELbox const between = box_round(at.root) | box_round(contact);
  plane const section(at.root, at.along);
  COEDGE const* limit = nullptr;
  double nearest = reach;
  for (FACE const* face : faces_near(asked.body, between, QELresabs)) {
    if (!is_of_support(asked, side, face)) continue;
    for (COEDGE const* coedge : coedges_near(face, [&](QELbox const& box) { return box && between; })) {
      EDGE const* const edge = coedge->edge();
      FACE const* const beyond = face_across(coedge);
      if (!edge->geometry() || !beyond || is_of_support(asked, side, beyond) || is_hole_loop(coedge->loop())) continue;
      curve_surf_list const hits =
          int_cur_sur(edge->geometry()->equation(), section, curve_bounds(edge->curve_range()));
      for (curve_surf_int const& hit : records_of(hits)) {
        double const gap = distance(hit.int_point, contact);
        if (gap >= nearest || distance(hit.int_point, at.root) > reach) continue;
        nearest = gap;
        limit = coedge;
      }
    }
  }
  return !limit || face_across(limit)->bulletin_type() == CREATE_BULLETIN;
}

// Where a line in the section meets a support.
std::optional<QELposition> meeting_with(asked_blend const& asked, asked_section const& at, blend_side side,
                                        QELposition point, QELunit_vector const& direction) {
  constexpr int most_steps = 20;
  for (int step = 0; step < most_steps; ++step) {
    surface_foot const foot = foot_on_support(asked, at, side, point);
    double const height = dot(point - foot.point, foot.normal), rate = dot(direction, foot.normal);
    if (std::abs(height) < QELresabs) return point;
    if (!(std::abs(rate) > QELresnor)) return std::nullopt;
    point -= (height / rate) * direction;
  }
  return std::nullopt;
}

bool leads_from_support_to_support(asked_blend const& asked, asked_section const& at, FACE const* face,
                                   QELposition const& point) {
  surface_foot const foot = face->geometry()->equation().find_foot(point, NULL_REF, {.params = false});
  QELunit_vector const direction = normalise(cross(foot.normal, at.along));
  double const tolerance = alike * std::max(asked.sizes.left, asked.sizes.right);
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    std::optional<QELposition> const end = meeting_with(asked, at, side, foot.point, direction);
    return end && is_on_support(asked, side, *end, tolerance) && leads_back_to_blend(asked, at, side, *end);
  });
}

std::optional<asked_section> section_beside(asked_blend const& asked, QELposition const& point) {
  return section_of(asked, asked.edge_range.clamp(asked.path->equation().foot_param(point, asked.edge_range.mid_pt())));
}

// Whether the face has the point, or a hole there. `tolerance` is for the first.
bool spans(FACE const* face, QELposition const& point, double tolerance) {
  QELposition const nearest = find_cls_ptto_face(point, face);
  if (distance(nearest, point) < tolerance) return true;
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
    EDGE const* const edge = coedge->edge();
    return edge->geometry() && closest_point_on_edge(edge, nearest).distance < QELresfit &&
           is_hole_loop(coedge->loop());
  });
}

bool meet_at_an_end(asked_blend const& one, asked_blend const& other) {
  auto const ends_there = [&](APOINT const* end) {
    return end && (other.end_points.start == end || other.end_points.end == end);
  };
  return ends_there(one.end_points.start) || ends_there(one.end_points.end);
}

bool is_chamfer(asked_blend const& blend) {
  return blend.kind == asked_blend::shape::chamfer_from_edge || blend.kind == asked_blend::shape::chamfer_by_offsets;
}

// Whether the blend takes away, or fills, a point of the plane of its section.
bool covers(asked_blend const& asked, asked_section const& at, QELposition const& point) {
  QELvector const offset = point - at.root;
  if (std::abs(dot(offset, at.along)) > QELresabs + alike * offset.len()) return false;
  std::optional<blend_place> const place = place_of(asked, at);
  if (!place) return false;
  double const beyond =
      asked.kind == asked_blend::shape::round
          ? distance(point, place->centre) - asked.sizes.left
          : std::abs(dot(place->middle - at.root, place->normal)) - std::abs(dot(offset, place->normal));
  double const reach = place->reach_from(at.root);
  return beyond > alike * reach && offset.len() < reach;
}

}  // namespace

changed_faces::changed_faces() {
  for (ENTITY const* entity : entities_changed_in_board()) {
    FACE const* const face = entity_cast<FACE>(entity);
    if (!face || !face->geometry() || !face->loop()) continue;
    faces_.push_back(face);
    boxes_.push_back(get_face_box(face));
  }
  if (faces_.size() > many) tree_ = box_tree(boxes_);
}

changed_edges::changed_edges() {
  std::vector<QELbox> boxes;
  for (ENTITY* entity : entities_changed_in_board()) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->geometry() || !edge->coedge()) continue;
    edges_.push_back(edge);
    boxes.push_back(get_edge_box(edge));
  }
  tree_ = box_tree(boxes);
}

std::vector<EDGE*> changed_edges::near(QELbox const& region) const {
  std::vector<EDGE*> found;
  for (int const index : tree_.overlapping(region, QELresabs)) found.push_back(edges_[index]);
  return found;
}

bool is_on_body(BODY const* body, QELposition const& point, double tolerance) {
  std::vector<FACE*> const faces = faces_near(body, box_round(point), tolerance);
  // Most that are asked for were on an edge, and what is left of that is quickly found.
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresabs) >> point; };
  auto const is_on_edge_of = [&](FACE const* face) {
    return std::ranges::any_of(coedges_near(face, is_near), [&](COEDGE const* coedge) {
      EDGE const* const edge = coedge->edge();
      return edge->geometry() && is_near(get_edge_box(edge)) && closest_point_on_edge(edge, point).distance < tolerance;
    });
  };
  return std::ranges::any_of(faces, is_on_edge_of) || std::ranges::any_of(faces, [&](FACE const* face) {
           return distance(find_cls_ptto_face(point, face), point) < tolerance;
         });
}

bool is_on_support(asked_blend const& asked, blend_side side, QELposition const& point, double tolerance) {
  return std::ranges::any_of(faces_near(asked.body, box_round(point), tolerance), [&](FACE const* face) {
    return is_of_support(asked, side, face) && point_in_face(point, face) != point_outside_face;
  });
}

std::vector<EDGE*> sharp_edges_left(asked_blend const& asked, QELbox const& region) {
  std::vector<EDGE*> left;
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresabs) && region; };
  for (FACE const* face : faces_near(asked.body, region, QELresabs)) {
    if (!is_of_support(asked, left_side, face)) continue;
    for (COEDGE const* coedge : coedges_near(face, is_near)) {
      EDGE* const edge = coedge->edge();
      if (!edge->geometry() || !is_near(get_edge_box(edge))) continue;
      bool const is_between = std::ranges::any_of(
          faces_of(edge), [&](FACE const* beside) { return is_of_support(asked, right_side, beside); });
      if (is_between && !bl_edge_mid_smooth(edge)) left.push_back(edge);
    }
  }
  return left;
}

bool is_left_sharp(asked_blend const& asked, QELposition const& point) {
  return std::ranges::any_of(sharp_edges_left(asked, box_round(point)),
                             [&](EDGE const* edge) { return closest_point_on_edge(edge, point).distance < QELresabs; });
}

std::optional<QELposition> part_left_sharp(asked_blend const& asked, changed_edges const& changed) {
  curve const& path = asked.path->equation();
  for (EDGE* edge : changed.near(path.bound(asked.edge_range))) {
    if (get_owning_body(edge) != asked.body) continue;
    auto const is_beside = [&](blend_side side) {
      return std::ranges::any_of(faces_of(edge), [&](FACE const* face) { return is_of_support(asked, side, face); });
    };
    if (!is_beside(left_side) || !is_beside(right_side) || edge->length() <= QELresfit) continue;
    QELposition const middle = edge_mid_pos(edge);
    if (!path.test_point_tol(middle) || bl_edge_mid_smooth(edge)) continue;
    if (asked.edge_range >> reduce_to_range(asked.edge_range, path.param_period(), path.param(middle))) return middle;
  }
  return std::nullopt;
}

bool is_left_out(changed_faces const& changed, asked_blend const& asked, asked_section const& at) {
  constexpr double beside = 0.2;  // of the radius
  double const radius = asked.sizes.left;
  auto const is_left = [&](blend_side side) {
    QELposition const point = at.root + beside * radius * at.across[side];
    return is_on_support(asked, side, foot_on_support(asked, at, side, point).point, QELresabs);
  };
  if (!is_left(left_side) && !is_left(right_side)) return false;
  return !changed.any_near(at.root, radius, [&](FACE const* face) { return runs_along(asked, at, face); });
}

bool ends_in_ridge(changed_faces const& changed, asked_blend const& asked, asked_section const& at) {
  return changed.any_near(at.root, asked.sizes.left, [&](FACE const* face) {
    return runs_along(asked, at, face) && std::ranges::any_of(coedges_of(face), [&](COEDGE const* coedge) {
             FACE const* const other = face_across(coedge);
             return other && coedge->edge()->geometry() && other->bulletin_type() == CREATE_BULLETIN &&
                    runs_along(asked, at, other) && !bl_edge_mid_smooth(coedge->edge());
           });
  });
}

bool is_swallowed(std::vector<asked_blend> const& request, changed_faces const& changed, asked_blend const& asked,
                  asked_section const& at) {
  auto const touches = [](asked_blend const& other, rolled_ball const& ball) {
    std::optional<asked_section> const there = section_beside(other, ball.centre);
    return there && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
             surface_foot const foot = foot_on_support(other, *there, side, ball.centre);
             return std::abs(dot(ball.centre - foot.point, foot.normal) - ball.radius) < alike * ball.radius;
           });
  };
  auto const is_of_another = [&](rolled_ball const& ball) {
    return cuts_into_a_support(asked, at, ball) && std::ranges::any_of(request, [&](asked_blend const& other) {
             return &other != &asked && other.body == asked.body && !meet_at_an_end(asked, other) &&
                    touches(other, ball);
           });
  };
  bool swallowed = false;
  bool const is_there = changed.any_near(at.root, asked.sizes.left, [&](FACE const* face) {
    if (face->bulletin_type() != CREATE_BULLETIN || !runs_along(asked, at, face)) return false;
    std::optional<rolled_ball> const ball =
        ball_of(asked, face->geometry()->equation(), find_cls_ptto_face(at.root, face));
    if (!ball) return false;
    if (!is_of_another(*ball)) return true;
    swallowed = true;
    return false;
  });
  return swallowed && !is_there;
}

bool blend_trial::is_in_place() const {
  if (asked_.varies()) return is_between_bounds() || is_in(place_);
  if (is_in(place_)) return true;
  if (!asked_.perhaps_by_offsets || asked_.kind != asked_blend::shape::chamfer_from_edge) return false;
  std::optional<blend_place> const other_place = chamfer_place_by_offsets(asked_, at_);
  return other_place && is_in(*other_place);
}

bool blend_trial::is_twisted_into_place() const {
  constexpr double step = 1e-3;  // of the edge
  if (!is_chamfer(asked_)) return false;
  curve const& path = asked_.path->equation();
  double const t = reduce_to_range(asked_.edge_range, path.param_period(), path.param(at_.root));
  double const ahead = t < asked_.edge_range.mid_pt() ? step : -step;
  std::optional<asked_section> const next_at = section_of(asked_, t + ahead * asked_.edge_range.length());
  if (!next_at) return false;
  auto const is_in_turned = [&](std::optional<blend_place> place, std::optional<blend_place> const& next) {
    if (!place || !next) return false;
    place->normal = normalise(cross(place->contacts.right - place->contacts.left, next->middle - place->middle));
    return is_in(*place);
  };
  return is_in_turned(place_, place_of(asked_, *next_at)) ||
         (asked_.perhaps_by_offsets &&
          is_in_turned(chamfer_place_by_offsets(asked_, at_), chamfer_place_by_offsets(asked_, *next_at)));
}

bool blend_trial::is_creased() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies()) return false;
  auto const comes_farther_from = [&](double t) {
    std::optional<asked_section> const at = section_of(asked_, t);
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    return place && distance(place->centre, place_.middle) < asked_.sizes.left - QELresabs;
  };
  double const here = reduce_to_range(asked_.edge_range, asked_.path->equation().param_period(),
                                      asked_.path->equation().param(at_.root));
  double const length = asked_.edge_range.length();
  return std::ranges::any_of(std::array{0.002, 0.005, 0.01, 0.02, 0.05, 0.1},
                             [&](double share) {
                               return comes_farther_from(here - share * length) &&
                                      comes_farther_from(here + share * length);
                             }) &&
         is_on_body(asked_.body, place_.contacts.left, tolerance()) &&
         is_on_body(asked_.body, place_.contacts.right, tolerance());
}

bool blend_trial::is_notched() const {
  constexpr std::size_t corners = 4;
  return changed_.any_near(place_.middle, tolerance(), [&](FACE const* face) {
    return ring_of(face->loop()->start()).size() > corners &&
           lies_on(face->geometry()->equation(), place_, tolerance());
  });
}

bool blend_trial::is_run_over_from(blend_end end) const {
  QELposition const vertex = asked_.path->equation().eval_position(asked_.end_param(end));
  return std::ranges::any_of(request_, [&](asked_blend const& other) { return is_run_over_by(other, vertex); }) &&
         !is_on_body(asked_.body, place_.middle, tolerance());
}

bool blend_trial::is_run_over_by(asked_blend const& other, QELposition const& vertex) const {
  if (&other == &asked_ || !meet_at_an_end(asked_, other)) return false;
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    if (other.stop_angles[end] > 0.0) return false;
    std::optional<asked_section> const last = section_of(other, other.end_param(end));
    if (!last || !same_point(last->root, vertex)) return false;
    // Where it has taken only the edge away, the deeper part of this one may be missing.
    return std::ranges::any_of(std::array{place_.middle, at_.root}, [&](QELposition const& point) {
      double const along = dot(point - vertex, last->along);
      return (end == at_start ? -along : along) > QELresabs && covers(other, *last, point - along * last->along);
    });
  });
}

double blend_trial::tolerance() const {
  return std::min(QELresfit, alike * distance(at_.root, place_.middle)) + QELresabs;
}

bool blend_trial::is_in(blend_place const& place) const {
  return changed_.any_near(place.middle, tolerance(), [&](FACE const* face) {
    return lies_on(face->geometry()->equation(), place, tolerance()) &&
           (!is_ring() || spans(face, place.middle, tolerance()));
  });
}

// Whether a face passes between the places of the smallest ball and of the largest.
bool blend_trial::is_between_bounds() const {
  asked_blend largest = asked_;
  largest.sizes = {asked_.largest_radius, asked_.largest_radius};
  std::optional<blend_place> const far_place = place_of(largest, at_);
  if (!far_place) return false;
  QELbox const between = box_round(place_.middle) | box_round(far_place->middle);
  QELvector const slack = roughly * (far_place->middle - at_.root);
  QELposition const low = place_.middle - slack, high = far_place->middle + slack;
  return std::ranges::any_of(faces_near(asked_.body, between, slack.len()), [&](FACE const* face) {
    if (face->bulletin_type() != CREATE_BULLETIN) return false;
    surface const& shape = face->geometry()->equation();
    surface_foot const under_low = shape.find_foot(low), under_high = shape.find_foot(high, under_low.uv);
    return dot(low - under_low.point, under_low.normal) * dot(high - under_high.point, under_high.normal) <= 0.0;
  });
}

// Caps, mitres and patches may have cut the blend back there.
bool blend_trial::is_near_an_end() const {
  if (is_ring()) return false;
  curve const& path = asked_.path->equation();
  double const reach = place_.reach_from(at_.root) + tolerance();
  auto const is_near = [&](double t) { return distance(at_.root, path.eval_position(t)) < reach; };
  return is_near(asked_.blend_range.start_pt()) || is_near(asked_.blend_range.end_pt());
}

// Whether the blend is there on both sides of the section. What ends it would cut it back from one side only, so that
// something older has come through it here, as the chamfer at the foot of a boss, carried on down to the other support.
// Short edges between two blended ones may have their patches there.
bool blend_trial::has_come_apart() const {
  auto const is_made_at = [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    if (!place) return false;
    blend_trial const trial(request_, changed_, asked_, *at, *place);
    return trial.is_in_place() || trial.is_made_elsewhere();
  };
  auto const meets_this = [&](asked_blend const& other) { return &other != &asked_ && meet_at_an_end(asked_, other); };
  return asked_.kind == asked_blend::shape::round && !asked_.varies() && !is_made_elsewhere() &&
         std::ranges::none_of(request_, meets_this) &&
         std::ranges::any_of(std::array{0.02, 0.1, 0.2, 0.3}, is_made_at) &&
         std::ranges::any_of(std::array{0.98, 0.9, 0.8, 0.7}, is_made_at);
}

// Whether equal blends go on smoothly at both ends, and have left the whole edge between them out, to meet in a ridge
// instead. A cap would have left a part of this blend, and a hole nothing of the body there.
bool blend_trial::is_passed_over() const {
  auto const goes_on_at = [&](blend_end end) {
    std::optional<asked_section> const own = section_of(asked_, asked_.end_param(end));
    return own && std::ranges::any_of(request_, [&](asked_blend const& other) {
             if (&other == &asked_ || other.kind != asked_.kind || other.sizes.left != asked_.sizes.left) return false;
             return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end its_end) {
               std::optional<asked_section> const there = section_of(other, other.end_param(its_end));
               return there && same_point(there->root, own->root) && biparallel(there->along, own->along, QELresnor);
             });
           });
  };
  bool is_left_anywhere = false;
  auto const is_made_at = [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    if (!place) return false;
    point_containment const left = is_convex(asked_) ? point_inside : point_outside;
    is_left_anywhere = is_left_anywhere || point_in_body(place->middle, asked_.body) == left;
    return blend_trial(request_, changed_, asked_, *at, *place).is_in_place();
  };
  return !is_ring() && !asked_.varies() && goes_on_at(at_start) && goes_on_at(at_end) &&
         std::ranges::none_of(std::array{0.1, 0.3, 0.5, 0.7, 0.9}, is_made_at) && is_left_anywhere;
}

bool blend_trial::is_missing_from_a_joint() const {
  if (is_ring() || asked_.varies()) return false;
  auto const place_at = [](asked_blend const& blend, blend_end end, double share) {
    std::optional<asked_section> const at =
        section_of(blend, blend.blend_range.interpolate(end == at_start ? share : 1.0 - share));
    return at ? place_of(blend, *at) : std::nullopt;
  };
  auto const is_there = [&](QELposition const& point) { return is_on_body(asked_.body, point, tolerance()); };
  // Where a hole has taken the place, it has taken a contact, too.
  auto const is_left_at = [&](blend_end end, double share) {
    std::optional<blend_place> const place = place_at(asked_, end, share);
    return place && !is_there(place->middle) && is_there(place->contacts.left) && is_there(place->contacts.right) &&
           point_in_body(place->middle, asked_.body) == (is_convex(asked_) ? point_inside : point_outside);
  };
  auto const is_left_beside = [&](asked_blend const& other, blend_end end, blend_end its_end) {
    std::optional<asked_section> const own = section_of(asked_, asked_.end_param(end));
    std::optional<asked_section> const there = section_of(other, other.end_param(its_end));
    if (!own || !there || !same_point(own->root, there->root)) return false;
    double const turn = cross(own->along, there->along).len();
    if (turn < QELresnor || turn > res_near_tangent.value()) return false;
    std::optional<blend_place> const last = place_at(other, its_end, 0.02);
    return last && is_there(last->middle) &&
           std::ranges::all_of(std::array{0.1, 0.2, 0.35, 0.5}, [&](double share) { return is_left_at(end, share); });
  };
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    return &other != &asked_ && other.kind == asked_.kind && !other.varies() && meet_at_an_end(asked_, other) &&
           std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
             return is_left_beside(other, end, at_start) || is_left_beside(other, end, at_end);
           });
  });
}

// Whether a ball would rest on what is left of the two supports.
bool blend_trial::has_room() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies()) return false;
  if (asked_.has_gap.left || asked_.has_gap.right) return false;
  auto const is_near_face = [&](blend_side side) {
    return changed_.any_near(place_.contacts[side], tolerance(),
                             [&](FACE const* face) { return is_of_support(asked_, side, face); });
  };
  auto const is_on_face = [&](blend_side side) {
    return is_on_support(asked_, side, place_.contacts[side], tolerance());
  };
  // A face that is too narrow is most often far from the contact.
  constexpr std::array sides{left_side, right_side};
  return std::ranges::all_of(sides, is_near_face) && std::ranges::all_of(sides, is_on_face) &&
         std::ranges::all_of(
             sides, [&](blend_side side) { return leads_back_to_blend(asked_, at_, side, place_.contacts[side]); });
}

// Where a face is too narrow for the blend. The nearest face that is seen is most often it.
bool blend_trial::is_made_elsewhere() const {
  double const reach = distance(at_.root, place_.middle) + std::max(asked_.sizes.left, asked_.sizes.right);
  double const slack = alike * reach;
  bool const round = asked_.kind == asked_blend::shape::round;
  std::vector<boxed_face> const near = nearest_boxes_first(asked_.body, at_.root, reach);
  std::vector<seen_face> seen;
  double nearest = std::numeric_limits<double>::infinity();
  auto next = near.begin();
  for (; next != near.end() && next->gap < nearest + slack; ++next) {
    std::optional<seen_face> const each = seen_from(asked_, at_, next->face, slack);
    if (!each) continue;
    seen.push_back(*each);
    nearest = std::min(nearest, each->distance);
  }
  auto const is_wide = [&](seen_face const& each) {
    bool const is_nearest = each.distance < nearest + slack;
    if (round) return is_wide_round(each.face, each.point, is_nearest);
    return is_nearest ? is_wide_chamfer(each.face, each.point) : is_chamfer_below_a_wall(each.face, each.point);
  };
  return std::ranges::any_of(seen, is_wide) || std::any_of(next, near.end(), [&](boxed_face const& far) {
           std::optional<seen_face> const each = seen_from(asked_, at_, far.face, slack);
           return each && is_wide(*each);
         });
}

bool blend_trial::is_wide_round(FACE const* face, QELposition const& point, bool nearest) const {
  surface const& shape = face->geometry()->equation();
  bool const may_end_short = !is_ring() || reaches_section(face, point, at_, roughly * asked_.sizes.left);
  if (nearest && may_end_short && lies_on(shape, place_, tolerance())) return true;
  // The wall of a hub may be as round as the ball.
  if (is_of_support(asked_, left_side, face) || is_of_support(asked_, right_side, face)) return false;
  std::optional<rolled_ball> const ball = ball_of(asked_, shape, point);
  if (!ball || cuts_into_a_support(asked_, at_, *ball)) return false;
  if (!nearest && is_ball_asked_for(*ball) && is_left_under_a_cap(1.0)) return false;
  // A ball of the other convexity that rests on this edge leaves it sharp.
  if ((dot(ball->centre - point, sg_get_face_normal(face, point)) < 0.0) != is_convex(asked_)) return false;
  if (!reaches_section(face, point, at_, roughly * ball->radius)) return false;
  return reaches_both_supports(asked_, at_, *ball) || (nearest && !crosses_another());
}

// A round just where it was to be, but not the nearest face, has a part of the body in front of it.
bool blend_trial::is_ball_asked_for(rolled_ball const& ball) const {
  return !is_ring() && perpendicular_part(ball.centre - place_.centre, at_.along).len() < tolerance();
}

// Past a corner that bends towards the blend by a few degrees, the next face is carried on right under the edge. Past a
// sharper bend, or a curved face, ends the blend as it should.
bool blend_trial::is_left_under_a_cap(double depth) const {
  return asked_.kind == asked_blend::shape::round && !asked_.varies() && is_under_the_next_wall(depth);
}

bool blend_trial::is_under_the_next_wall(double depth) const {
  constexpr double slight = 0.1;  // as the sine of the angle
  bool const round = asked_.kind == asked_blend::shape::round;
  double const reach = place_.reach_from(at_.root), taken = distance(at_.root, place_.middle);
  bool stands = false, is_made = false;
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, alike * reach);
    if (!each) continue;
    surface const& shape = near.face->geometry()->equation();
    std::optional<rolled_ball> const ball = round ? ball_of(asked_, shape, each->point) : std::nullopt;
    if (round ? ball && is_ball_asked_for(*ball) : lies_on(shape, place_, tolerance())) {
      is_made = true;
    } else if (each->distance < depth * taken && is_PLANE(near.face->geometry()) &&
               !is_of_support(asked_, left_side, near.face) && !is_of_support(asked_, right_side, near.face)) {
      QELunit_vector const normal = sg_get_face_normal(near.face, each->point);
      stands = stands || std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
                 return biparallel(normal, foot_on_support(asked_, at_, side, at_.root).normal, slight);
               });
    }
  }
  return stands && is_made;
}

// Whether the round is there, but its ball has come to rest on something else before it got to the middle of the
// section, as on the edge beyond a corner that bends away.
bool blend_trial::has_rolled_on() const {
  if (asked_.kind != asked_blend::shape::round || asked_.varies() || is_ring()) return false;
  double const reach = place_.reach_from(at_.root), slack = alike * reach;
  bool is_made = false, goes_on = false;
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    if (near.face->bulletin_type() != CREATE_BULLETIN) continue;
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, slack);
    std::optional<QELposition> const point = each ? point_in_section(near.face, each->point, at_, slack) : std::nullopt;
    if (!point) continue;
    std::optional<rolled_ball> const ball = ball_of(asked_, near.face->geometry()->equation(), *point);
    if (ball) (is_ball_asked_for(*ball) ? is_made : goes_on) = true;
  }
  return is_made && goes_on;
}

bool blend_trial::is_wide_chamfer(FACE const* face, QELposition const& point) const {
  return lies_on(face->geometry()->equation(), place_, tolerance()) ||
         (face->bulletin_type() == CREATE_BULLETIN &&
          (has_varying_section() || !leads_from_support_to_support(asked_, at_, face, point)));
}

// The next wall, carried on under the edge, may have cut it off before it got to the middle of its section.
bool blend_trial::is_chamfer_below_a_wall(FACE const* face, QELposition const& point) const {
  return !is_ring() && face->bulletin_type() == CREATE_BULLETIN &&
         lies_on(face->geometry()->equation(), place_, tolerance()) && reaches_section(face, point, at_, tolerance()) &&
         !is_under_the_next_wall(1.0);
}

// A chamfer keeps its sizes exactly only where they mean the same all along. The faces may also stand square at the
// edge and bend away below it, more at one end than at the other.
bool blend_trial::has_varying_section() const {
  auto const opening = [](asked_section const& at, blend_place const& place) {
    return dot(normalise(place.contacts.left - at.root), normalise(place.contacts.right - at.root));
  };
  return std::ranges::any_of(std::array{0.0, 1.0}, [&](double end) {
    std::optional<asked_section> const there = section_of(asked_, asked_.edge_range.interpolate(end));
    std::optional<blend_place> const place = there ? place_of(asked_, *there) : std::nullopt;
    return !place || std::abs(opening(*there, *place) - opening(at_, place_)) > QELresabs;
  });
}

// Two chamfers along one face have no room side by side. The second may not rest on the first instead, as it could
// where that has just used up their face.
bool blend_trial::has_lost_its_face_to_another() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) { return has_lost_its_face_to(other); });
}

// A chamfer along the top of a wall and one along its foot meet in no ridge.
bool blend_trial::has_lost_its_wall() const {
  return chamfers_need_their_own_wall() && std::ranges::any_of(request_, [&](asked_blend const& other) {
           std::optional<asked_section> const there = section_of_other(other);
           return there && is_convex(other) != is_convex(asked_) && biparallel(there->along, at_.along, QELresnor) &&
                  has_lost_its_face_to(other);
         });
}

bool blend_trial::has_lost_its_face_to(asked_blend const& other) const {
  if (!is_chamfer(asked_)) return false;
  if (&other == &asked_ || other.kind != asked_.kind || meet_at_an_end(asked_, other)) return false;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    return overlaps(other, side, left_side) || overlaps(other, side, right_side);
  });
}

bool blend_trial::is_covered_by_another() const {
  return std::ranges::any_of(
      request_, [&](asked_blend const& other) { return covers_this(other) && !is_over(other) && may_excuse(other); });
}

// Blends of one convexity may have taken the walls of the other, which are then not made at all.
bool blend_trial::may_excuse(asked_blend const& other) const {
  if (is_convex(other) == is_convex(asked_)) return true;
  return std::ranges::any_of(std::array{0.5, 0.1, 0.9}, [&](double share) {
    std::optional<asked_section> const at = section_of(other, other.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(other, *at) : std::nullopt;
    if (!place) return false;
    blend_trial const trial(request_, changed_, other, *at, *place);
    return trial.is_in_place() || trial.is_made_elsewhere();
  });
}

// Each is too wide for the other's edge to be left, so they meet in a ridge, or at an edge that the first has left. One
// of the other convexity rests on this one instead.
bool blend_trial::crosses_another() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    return is_convex(other) == is_convex(asked_) && !meet_at_an_end(asked_, other) && covers_this(other) &&
           is_over(other);
  });
}

bool blend_trial::covers_this(asked_blend const& other) const {
  std::optional<asked_section> const there = section_of_other(other);
  return there && covers(other, *there, at_.root);
}

bool blend_trial::is_over(asked_blend const& other) const {
  std::optional<asked_section> const there = section_of_other(other);
  return there && covers(asked_, at_, there->root);
}

std::optional<asked_section> blend_trial::section_of_other(asked_blend const& other) const {
  return &other != &asked_ && other.body == asked_.body ? section_beside(other, at_.root) : std::nullopt;
}

// Blends that meet at a vertex end where they have no more room beside each other, and what joins them lies there.
bool blend_trial::is_past_a_crossing() const {
  return std::ranges::any_of(request_, [&](asked_blend const& other) {
    if (&other == &asked_ || !meet_at_an_end(asked_, other)) return false;
    auto const overlaps_on = [&](blend_side side) {
      return overlaps(other, side, left_side) || overlaps(other, side, right_side);
    };
    return (overlaps_on(left_side) || overlaps_on(right_side)) && may_excuse(other);
  });
}

// Whether a chamfer is gone there since one of the other convexity at its end leans over it, and is carried on through
// it, and others of its own convexity have taken the rest of the section, as where those of a wall's end meet in a
// ridge.
bool blend_trial::is_beyond_an_end() const {
  constexpr int places = 16;
  auto const is_taken_by = [&](asked_blend const& other, QELposition const& point) {
    if (&other == &asked_ || other.body != asked_.body || !is_chamfer(other)) return false;
    std::optional<asked_section> const there = section_beside(other, point);
    if (!there) return false;
    if (is_convex(other) == is_convex(asked_)) return covers(other, *there, point);
    std::optional<blend_place> const place = meet_at_an_end(asked_, other) ? place_of(other, *there) : std::nullopt;
    return place && dot(point - place->middle, place->normal) * dot(there->root - place->middle, place->normal) > 0.0;
  };
  // Another one that is just as wide as their wall ends on this edge, and the wall is gone.
  auto const comes_to_this_edge = [&](asked_blend const& other) {
    std::optional<asked_section> const there =
        &other != &asked_ && is_chamfer(other) ? section_beside(other, at_.root) : std::nullopt;
    std::optional<blend_place> const place = there ? place_of(other, *there) : std::nullopt;
    return place && (same_point(place->contacts.left, at_.root) || same_point(place->contacts.right, at_.root));
  };
  if (!is_chamfer(asked_) || std::ranges::any_of(request_, comes_to_this_edge)) return false;
  // Two that reach past each other's edge share the section.
  bool const is_used_up = std::ranges::any_of(request_, [&](asked_blend const& other) {
    return is_convex(other) == is_convex(asked_) && covers_this(other) && !is_over(other);
  });
  auto const is_there = [&](QELposition const& point) {
    return !is_used_up && changed_.any_near(point, tolerance(), [&](FACE const* face) {
      return face->bulletin_type() == CREATE_BULLETIN && lies_on(face->geometry()->equation(), place_, tolerance()) &&
             point_in_face(point, face) != point_outside_face;
    });
  };
  for (int i = 0; i < places; ++i) {
    QELposition const point = interpolate((i + 0.5) / places, place_.contacts.left, place_.contacts.right);
    if (std::ranges::none_of(request_, [&](asked_blend const& other) { return is_taken_by(other, point); }) &&
        !is_there(point))
      return false;
  }
  return true;
}

// The patch at a corner of edges of both convexities may reach past the middle of a short one.
bool blend_trial::is_under_a_patch() const {
  double const reach = distance(at_.root, place_.middle) + asked_.sizes.left;
  FACE const* patch = nullptr;
  double nearest = std::numeric_limits<double>::infinity();
  for (boxed_face const& near : nearest_boxes_first(asked_.body, at_.root, reach)) {
    if (near.gap > nearest) break;
    std::optional<seen_face> const each = seen_from(asked_, at_, near.face, alike * reach);
    if (!each || each->distance > nearest) continue;
    nearest = each->distance;
    auto const* const shape = as<spline>(&near.face->geometry()->equation());
    patch = shape && shape->definition_as<VBL_SURF>() ? near.face : nullptr;
  }
  return patch && patch->bulletin_type() == CREATE_BULLETIN;
}

bool blend_trial::is_made_somewhere() const {
  return std::ranges::any_of(std::array{0.1, 0.9}, [&](double share) {
    std::optional<asked_section> const at = section_of(asked_, asked_.blend_range.interpolate(share));
    std::optional<blend_place> const place = at ? place_of(asked_, *at) : std::nullopt;
    return place && blend_trial(request_, changed_, asked_, *at, *place).is_in_place();
  });
}

bool blend_trial::overlaps(asked_blend const& other, blend_side side, blend_side its_side) const {
  if (asked_.supports[side] != other.supports[its_side]) return false;
  QELposition const& contact = place_.contacts[side];
  // At an obtuse corner the wider of the two may go on far beyond its own edge. But it leaves a part of the other.
  double const t = other.path->equation().foot_param(contact, other.edge_range.mid_pt());
  bool const goes_on = !(other.edge_range >> t) && is_made_somewhere();
  std::optional<asked_section> const there = section_of(other, goes_on ? t : other.edge_range.clamp(t));
  std::optional<blend_place> const place = there ? place_of(other, *there) : std::nullopt;
  return place && distance(contact, there->root) < distance(place->contacts[its_side], there->root);
}

}  // namespace qel
