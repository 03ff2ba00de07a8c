#include <algorithm>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Marched geometry is good to this share of its size, and differences between what was asked and what was not are more.
constexpr double alike = 1e-3;

QELbox box_round(QELposition const& point) { return {point, point}; }

// ---- What is asked

// In degrees. A stop leans over the edge from the square one on, but for the last, which runs out to the vertex.
constexpr double square_stop = 90.0;
constexpr double stop_at_vertex = 180.0;

struct asked_ends {
  start_and_end<double> setbacks;
  start_and_end<bool> leaves_edge;
};

template <class Blend>
asked_ends ends_of(EDGE const* edge, Blend const& blend) {
  asked_ends ends;
  for (blend_end const end : {at_start, at_end}) {
    VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
    ATTRIB_VBLEND const* const patch = find<ATTRIB_VBLEND>(vertex);
    double const stop_angle = blend.end_data(end).stop_angle;
    ends.leaves_edge[end] = stop_angle >= square_stop && stop_angle < stop_at_vertex;
    bool const makes_room = stop_angle != 0.0 || (patch && !patch->bi_blend()) || find<ATTRIB_CONC_BLEND>(vertex);
    if (makes_room) ends.setbacks[end] = blend.setback_at(end);
  }
  return ends;
}

void take_ends(asked_blend& asked, EDGE const* edge, asked_ends const& ends) {
  asked.edge_range = asked.blend_range = edge->curve_range();
  asked.leaves_edge = ends.leaves_edge;
  if (ends.setbacks.start <= QELresabs && ends.setbacks.end <= QELresabs) return;
  bool const reversed = edge->sense() == REVERSED;
  if (reversed) std::swap(asked.leaves_edge.start, asked.leaves_edge.end);
  curve const& path = asked.path->equation();
  double const from =
      path.length_param(asked.edge_range.start_pt(), reversed ? ends.setbacks.end : ends.setbacks.start);
  double const to = path.length_param(asked.edge_range.end_pt(), -(reversed ? ends.setbacks.start : ends.setbacks.end));
  asked.blend_range = QELinterval(interval_finite, from, to);
}

bool take_size(asked_blend& asked, EDGE const* edge) {
  using enum asked_blend::shape;
  if (ATTRIB_CONC_BLEND const* const blend = find<ATTRIB_CONC_BLEND>(edge)) {
    if (!blend->definition() || blend->is_zero()) return false;
    take_ends(asked, edge, ends_of(edge, *blend));
    blend_definition const& definition = *blend->definition();
    if (!definition.is_const(0) || !definition.is_const(1)) return true;
    asked.kind = blend->is_chamfer() ? chamfer_by_offsets : round;
    asked.sizes = {definition.radius(0.0, 0), definition.radius(0.0, 1)};
    return true;
  }
  ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge);
  if (!blend || blend->is_zero()) return false;
  take_ends(asked, edge, ends_of(edge, *blend));
  if (auto const* const constant = entity_cast<ATTRIB_CONST_ROUND>(blend)) {
    asked.kind = round;
    asked.sizes = {constant->radius(), constant->radius()};
  } else if (auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend)) {
    asked.kind = chamfer_from_edge;
    asked.sizes = {chamfer->left_range(), chamfer->right_range()};
  }
  return true;
}

// False where there is no blend to be made, or one of the faces is missing.
bool take_request(asked_blend& asked, EDGE const* edge) {
  asked.path = edge->geometry();
  if (!asked.path || !take_size(asked, edge)) return false;
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const coedge = side_coedge(edge, side);
    FACE const* const face = coedge ? coedge->face() : nullptr;
    if (!face || !face->geometry()) return false;
    asked.supports[side] = face->geometry();
    asked.turned[side] = (face->sense() == REVERSED) != ((coedge->sense() == REVERSED) != (edge->sense() == REVERSED));
  }
  asked.body = get_owning_body(edge);
  return asked.body != nullptr;
}

// ---- What is there

bool lies_on(surface const& shape, blend_place const& place, double tolerance) {
  constexpr double turned = 0.1;
  surface_foot const foot = shape.find_foot(place.middle, NULL_REF, {.params = false});
  return distance(foot.point, place.middle) < tolerance && biparallel(foot.normal, place.normal, turned);
}

bool is_left_sharp(BODY const* body, QELposition const& point) {
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresabs) >> point; };
  for (FACE const* face : faces_near(body, box_round(point), QELresabs)) {
    for (COEDGE const* coedge : coedges_near(face, is_near)) {
      EDGE* const edge = coedge->edge();
      if (!edge->geometry() || !is_near(get_edge_box(edge)) || bl_edge_mid_smooth(edge)) continue;
      if (closest_point_on_edge(edge, point).distance < QELresabs) return true;
    }
  }
  return false;
}

// A face that the edge sees across the section, by its nearest point.
struct seen_face {
  FACE const* face;
  QELposition point;
  double distance;
};

std::vector<seen_face> faces_seen_from(asked_blend const& asked, asked_section const& at, double reach) {
  std::vector<seen_face> seen;
  for (FACE const* face : faces_near(asked.body, box_round(at.root), reach)) {
    QELposition const point = find_cls_ptto_face(at.root, face);
    auto const is_beyond = [&](blend_side side) {
      surface_foot const foot = foot_on_support(asked, at, side, point);
      return dot(point - foot.point, foot.normal) > -alike * reach;
    };
    if (is_beyond(left_side) && is_beyond(right_side)) seen.push_back({face, point, distance(point, at.root)});
  }
  std::ranges::sort(seen, {}, &seen_face::distance);
  return seen;
}

bool is_on_support(asked_blend const& asked, blend_side side, QELposition const& point, double tolerance) {
  SURFACE const* const support = asked.supports[side];
  return std::ranges::any_of(faces_near(asked.body, box_round(point), tolerance), [&](FACE const* face) {
    bool const same = face->geometry() == support || face->geometry()->equation() == support->equation();
    return same && point_in_face(point, face) != point_outside_face;
  });
}

// The centre of the ball of that radius whose path the surface is, if it is one.
std::optional<QELposition> centre_of_ball(surface const& shape, QELposition const& point, double radius) {
  surface_foot const foot = shape.find_foot(point, NULL_REF, {.curvatures = true});
  for (double const curvature : foot.curvatures.curvature) {
    if (std::abs(std::abs(curvature) * radius - 1.0) < alike) return foot.point - foot.normal / curvature;
  }
  return std::nullopt;
}

// A ball may leave a support over its far edge, but not cut into it.
bool cuts_into_a_support(asked_blend const& asked, asked_section const& at, QELposition const& centre) {
  double const radius = asked.sizes.left, tolerance = alike * radius;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, centre);
    double const height = dot(centre - foot.point, foot.normal);
    if (height > radius - tolerance) return false;
    QELunit_vector const outwards = normalise(perpendicular_part(at.across[side], foot.normal));
    double const half_chord = std::sqrt(std::max(0.0, radius * radius - height * height));
    return is_on_support(asked, side, foot.point - half_chord * outwards, tolerance);
  });
}

bool reaches_both_supports(asked_blend const& asked, asked_section const& at, QELposition const& centre) {
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    surface_foot const foot = foot_on_support(asked, at, side, centre);
    return dot(centre - foot.point, foot.normal) < asked.sizes[side] * (1.0 + alike);
  });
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

bool leads_from_support_to_support(asked_blend const& asked, asked_section const& at, seen_face const& chamfer) {
  surface_foot const foot = chamfer.face->geometry()->equation().find_foot(chamfer.point, NULL_REF, {.params = false});
  QELunit_vector const direction = normalise(cross(foot.normal, at.along));
  double const tolerance = alike * std::max(asked.sizes.left, asked.sizes.right);
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    std::optional<QELposition> const end = meeting_with(asked, at, side, foot.point, direction);
    return end && is_on_support(asked, side, *end, tolerance);
  });
}

// ---- Holding one against the other

class blend_trial {
 public:
  blend_trial(std::vector<asked_blend> const& request, asked_blend const& asked, asked_section const& at,
              blend_place const& place)
      : request_(request), asked_(asked), at_(at), place_(place) {}

  bool passed() const {
    return is_in_place() || (!is_left_sharp(asked_.body, at_.root) &&
                             (is_near_an_end() || is_made_elsewhere() || is_covered_by_another()));
  }

 private:
  double tolerance() const { return std::min(QELresfit, alike * distance(at_.root, place_.middle)) + QELresabs; }

  bool is_in_place() const {
    if (is_in(place_)) return true;
    if (!asked_.perhaps_by_offsets || asked_.kind != asked_blend::shape::chamfer_from_edge) return false;
    std::optional<blend_place> const other_place = chamfer_place_by_offsets(asked_, at_);
    return other_place && is_in(*other_place);
  }

  bool is_in(blend_place const& place) const {
    return std::ranges::any_of(faces_near(asked_.body, box_round(place.middle), tolerance()), [&](FACE const* face) {
      return lies_on(face->geometry()->equation(), place, tolerance());
    });
  }

  // Caps, mitres and patches may have cut the blend back there.
  bool is_near_an_end() const {
    curve const& path = asked_.path->equation();
    double const reach = std::max(distance(at_.root, place_.contacts.left), distance(at_.root, place_.contacts.right));
    auto const is_near = [&](double t) { return distance(at_.root, path.eval_position(t)) < reach; };
    return is_near(asked_.blend_range.start_pt()) || is_near(asked_.blend_range.end_pt());
  }

  // Where a face is too narrow for the blend.
  bool is_made_elsewhere() const {
    double const reach = distance(at_.root, place_.middle) + std::max(asked_.sizes.left, asked_.sizes.right);
    std::vector<seen_face> const seen = faces_seen_from(asked_, at_, reach);
    return std::ranges::any_of(seen, [&](seen_face const& each) {
      bool const nearest = each.distance < seen.front().distance + alike * reach;
      return asked_.kind == asked_blend::shape::round ? is_wide_round(each, nearest) : nearest && is_wide_chamfer(each);
    });
  }

  bool is_wide_round(seen_face const& seen, bool nearest) const {
    surface const& shape = seen.face->geometry()->equation();
    if (nearest && lies_on(shape, place_, tolerance())) return true;
    std::optional<QELposition> const centre = centre_of_ball(shape, seen.point, asked_.sizes.left);
    return centre && (nearest || reaches_both_supports(asked_, at_, *centre)) &&
           !cuts_into_a_support(asked_, at_, *centre);
  }

  bool is_wide_chamfer(seen_face const& seen) const {
    return lies_on(seen.face->geometry()->equation(), place_, tolerance()) ||
           (seen.face->bulletin_type() == CREATE_BULLETIN &&
            (has_varying_section() || !leads_from_support_to_support(asked_, at_, seen)));
  }

  // A chamfer keeps its sizes exactly only where they mean the same all along.
  bool has_varying_section() const {
    auto const opening = [](asked_section const& at) { return dot(at.across.left, at.across.right); };
    return std::ranges::any_of(std::array{0.0, 1.0}, [&](double end) {
      std::optional<asked_section> const there = section_of(asked_, asked_.edge_range.interpolate(end));
      return !there || std::abs(opening(*there) - opening(at_)) > QELresabs;
    });
  }

  bool is_covered_by_another() const {
    return std::ranges::any_of(request_,
                               [&](asked_blend const& other) { return &other != &asked_ && is_under(other); });
  }

  bool is_under(asked_blend const& other) const {
    curve const& path = other.path->equation();
    double const t = other.edge_range.clamp(path.foot_param(at_.root, other.edge_range.mid_pt()));
    std::optional<asked_section> const there = section_of(other, t);
    if (!there || other.body != asked_.body) return false;
    QELvector const offset = at_.root - there->root;
    if (std::abs(dot(offset, there->along)) > QELresabs + alike * offset.len()) return false;
    std::optional<blend_place> const place = place_of(other, *there);
    if (!place) return false;
    bool const round = other.kind == asked_blend::shape::round;
    double const beyond =
        round ? distance(at_.root, place->centre) - other.sizes.left
              : std::abs(dot(place->middle - there->root, place->normal)) - std::abs(dot(offset, place->normal));
    double const reach =
        std::max(distance(there->root, place->contacts.left), distance(there->root, place->contacts.right));
    return beyond > alike * reach && offset.len() < reach;
  }

  std::vector<asked_blend> const& request_;
  asked_blend const& asked_;
  asked_section const& at_;
  blend_place const& place_;
};

void reject(QELposition const& where) { bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, where); }

void reject_lost_stops(asked_blend const& asked) {
  curve const& path = asked.path->equation();
  for (blend_end const end : {at_start, at_end}) {
    if (!asked.leaves_edge[end]) continue;
    auto const limit = [&](QELinterval const& range) { return end == at_start ? range.start_pt() : range.end_pt(); };
    QELposition const left_over = path.eval_position(std::midpoint(limit(asked.edge_range), limit(asked.blend_range)));
    if (!is_left_sharp(asked.body, left_over)) reject(left_over);
  }
}

}  // namespace

asked_blends::asked_blends(ENTITY_LIST const& entities, chamfer_sizes meaning) {
  for (ENTITY const* entity : entities) {
    asked_blend asked;
    asked.perhaps_by_offsets = meaning == chamfer_sizes::either;
    if (is_EDGE(entity) && take_request(asked, static_cast<EDGE const*>(entity))) blends_.push_back(asked);
  }
}

asked_blends::~asked_blends() = default;

void asked_blends::reject_unless_made() const {
  for (asked_blend const& asked : blends_) {
    reject_lost_stops(asked);
    if (asked.blend_range.empty()) continue;
    std::optional<asked_section> const at = section_of(asked, asked.blend_range.mid_pt());
    std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
    if (place && !blend_trial(blends_, asked, *at, *place).passed()) reject(at->root);
  }
}

}  // namespace qel
