#include "kernel/boolean/src/face_relations.hpp"

#include <cmath>
#include <optional>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/face_domain.hpp"

namespace qel {

namespace {

// Faces that part at a smaller angle, or whose curvatures differ by less, are not told apart by that.
constexpr double tangent_angle = 1e-6;
constexpr double same_curvature = 1e-7;

// A face going away from the curve, in the plane across it.
struct leaf {
  FACE const* face;
  QELpar_pos uv;
  QELunit_vector normal;
  QELunit_vector away;

  double curvature() const {
    double const bend = face->geometry()->equation().eval_curvature(uv, away);
    return face->sense() == REVERSED ? -bend : bend;
  }
  // How fast it leaves the tangent plane of the other, and how much it bends away from the other's surface besides.
  double slope_on(leaf const& other) const { return dot(other.normal, away); }
  double rise_above(leaf const& other) const { return other.curvature() - dot(normal, other.normal) * curvature(); }
  bool starts_along(leaf const& other) const {
    constexpr double slight = 0.01;
    if (parallel(away, other.away, tangent_angle)) return true;
    // They may be back together before they have parted by the resolution, as where a plane ends just before it would
    // touch a cylinder.
    double const slope = slope_on(other);
    return parallel(away, other.away, slight) && slope * slope < 2.0 * std::fabs(rise_above(other)) * QELresabs;
  }
};

using leaves = std::array<std::optional<leaf>, 2>;

leaves leaves_at(QELposition const& point, QELunit_vector const& direction, flanks const& body) {
  leaves found;
  for (relative_sense const right : {FORWARD, REVERSED}) {
    FACE const* const face = body[right].face;
    if (!face || !face->geometry()) continue;
    if (right && found[0] && found[0]->face == face) {
      found[1] = leaf{face, found[0]->uv, found[0]->normal, -found[0]->away};
      continue;
    }
    surface_foot const foot = face->geometry()->equation().find_foot(point);
    QELunit_vector const normal = face->sense() == REVERSED ? -foot.normal : foot.normal;
    found[right] = leaf{face, foot.uv, normal, normalise(cross(normal, right ? -direction : direction))};
  }
  return found;
}

// Planes that lean by a rounding error of their bodies' figures are apart only far out.
bool are_one_plane_between(FACE const* own, FACE const* other) {
  auto const& first = as<plane>(own->geometry()->equation());
  auto const& second = as<plane>(other->geometry()->equation());
  if (!biparallel(first.normal, second.normal, tangent_angle)) return false;
  QELbox const common = get_face_box(own) & enlarge_box(get_face_box(other), QELresabs);
  if (common.empty() || !common.finite()) return false;
  for (int i = 0; i < QELbox::corner_count; ++i) {
    QELposition const foot = first.find_foot(common.corner(i)).point;
    if (std::fabs(second.signed_distance(foot)) > QELresabs) return false;
  }
  return true;
}

face_body_rel tangent_relation(leaf const& own, leaf const& other) {
  if (face_body_rel const same = coincidence_of(own.face, other.face); same != face_body_unknown) return same;
  double const rise = own.rise_above(other);
  if (std::fabs(rise) < same_curvature) return face_body_unknown;
  return rise > 0.0 ? face_body_outside : face_body_inside;
}

face_body_rel relation_of(leaf const& own, leaves const& other, QELunit_vector const& direction) {
  std::array<std::optional<face_body_rel>, 2> tangent;
  for (int i : {0, 1}) {
    if (other[i] && own.starts_along(*other[i])) tangent[i] = tangent_relation(own, *other[i]);
  }
  if (tangent[0] && tangent[1]) {
    // The other body has a cusp here.
    for (face_body_rel const relation : {*tangent[0], *tangent[1]}) {
      if (relation == face_body_symmetric || relation == face_body_antisymmetric) return relation;
    }
    if (tangent[0] == tangent[1]) return *tangent[0];
  } else if (tangent[0] || tangent[1]) {
    return tangent[0] ? *tangent[0] : *tangent[1];
  }
  if (!other[0] || !other[1]) return face_body_unknown;
  if (other[0]->starts_along(*other[1])) {
    face_body_rel const closing = tangent_relation(*other[0], *other[1]);
    if (closing == face_body_inside) return face_body_outside;
    return closing == face_body_outside ? face_body_inside : face_body_unknown;
  }
  // Turning about the curve from the left leaf towards its normal sweeps the outside, up to the right leaf.
  auto const turn = [&](leaf const& to) { return angle_between(other[0]->away, to.away, direction); };
  return turn(own) < turn(*other[1]) ? face_body_outside : face_body_inside;
}

}  // namespace

face_body_rel coincidence_of(FACE const* own, FACE const* other) {
  surface const& first = own->geometry()->equation();
  surface const& second = other->geometry()->equation();
  if (same_surfaces(first, own->sense(), second, other->sense())) return face_body_symmetric;
  if (same_surfaces(first, own->sense(), second, !other->sense())) return face_body_antisymmetric;
  if (!SUR_is_plane(first) || !SUR_is_plane(second) || !are_one_plane_between(own, other)) return face_body_unknown;
  bool const face_alike = dot(as<plane>(first).normal, as<plane>(second).normal) > 0.0;
  return face_alike == (own->sense() == other->sense()) ? face_body_symmetric : face_body_antisymmetric;
}

std::array<std::array<face_body_rel, 2>, 2> relations_across(QELposition const& point, QELunit_vector const& direction,
                                                             std::array<flanks, 2> const& bodies) {
  std::array const all{leaves_at(point, direction, bodies[0]), leaves_at(point, direction, bodies[1])};
  std::array<std::array<face_body_rel, 2>, 2> relations{};
  for (int body : {0, 1}) {
    for (int i : {0, 1}) {
      if (all[body][i]) relations[body][i] = relation_of(*all[body][i], all[1 - body], direction);
    }
  }
  return relations;
}

shell_locator::shell_locator(ENTITY const* solid) : faces_(faces_of(solid)), classifier_(faces_) {}

face_body_rel shell_locator::relation_of(SHELL const* shell) const {
  if (!shell->face()) sys_error(BOOL_NOT_SOLID);  // One of wires has no relation.
  constexpr int attempts = 3;
  for (int attempt = 0; attempt < attempts; ++attempt) {
    for (FACE const* face = shell->face(); face; face = face->next()) {
      std::optional<QELpar_pos> const uv = domain_of(face)->interior_point(attempt);
      if (!uv) continue;
      point_containment const place = classifier_.classify(face->geometry()->equation().eval_position(*uv));
      if (place == point_inside) return face_body_inside;
      if (place == point_outside) return face_body_outside;
    }
  }
  for (FACE const* face : faces_) {
    if (face_body_rel const same = coincidence_of(shell->face(), face); same != face_body_unknown) return same;
  }
  sys_error(BOOL_UNDECIDED);
}

}  // namespace qel
