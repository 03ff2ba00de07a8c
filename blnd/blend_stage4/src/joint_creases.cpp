/*
 * Finds where the surface of a rolling ball folds back over its joint with a straight round of the
 * same radius, and lays the shared edge along the crease where the two cross.
 * lay_creases_at_joints takes the blend faces that go on into another one at both ends, and sets
 * up a creased_joint for either end. That tells from the curvature of the ball's path whether
 * there is a fold, and then solves for the crease angle by angle. The curve in space and its path
 * on the surface both come from that one solver, place_at.
 */
#include "blnd/blend_stage4/joint_creases.hpp"

#include <cmath>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_stage4/src/crease_line.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/curve.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A place of the crease is given by the angle about the ball at the joint, from the way in which its path turns. It
// lies on the line through that place of the section, along the straight stretch.
class creased_joint {
 public:
  // Without a fold the constructor returns early: inwards_ stays unset and end_angle_ zero, so
  // is_folded has to be asked before anything that works with angles.
  creased_joint(rb_blend_spl_sur const& blend, QELinterval const& extent, bool at_end)
      : blend_(blend),
        joint_(at_end ? extent.end_pt() : extent.start_pt()),
        onwards_(at_end ? -1.0 : 1.0),
        length_(extent.length()) {
    v_bl_contacts const slice = blend.eval_section(joint_, 2);
    centre_ = slice.centre();
    along_ = at_end ? -slice.normal : slice.normal;
    // The second derivative square to the path, over the squared speed, is the curvature vector.
    // It points to the centre about which the path turns, and its length is one over the radius of
    // that turn.
    QELvector const curvature = perpendicular_part(slice.spine.d[1], along_) / slice.spine.d[0].len_sq();
    double const tightness = blend.radius() * curvature.len();
    if (tightness <= 1.0) return;
    inwards_ = normalise(curvature);
    // The section reaches past that centre where radius * cos(angle) exceeds the radius of the
    // turn. A ball of 2 on a turn of 1 has a tightness of 2, so its crease runs from -60 to 60
    // degrees.
    end_angle_ = std::acos(1.0 / tightness);
  }

  QELposition const& centre() const { return centre_; }
  QELunit_vector const& along() const { return along_; }

  // Whether the surface comes back over the joint by more than can be told.
  bool is_folded() const {
    if (end_angle_ == 0.0) return false;
    // At angle zero the section reaches furthest past the centre of the turn, so the fold is
    // measured there.
    std::optional<place> const deepest = place_at(0.0);
    return deepest && distance(deepest->point, on_section(0.0)) > QELresabs;
  }

  void lay_along(EDGE* edge, COEDGE* beyond) const {
    constexpr int spans = 64;
    std::vector<double> angles;
    std::vector<QELpar_pos> image;
    for (int i = 0; i <= spans; ++i) {
      // The cosine crowds the samples towards both ends: i = 0 gives -end_angle_, 32 gives zero
      // and 64 gives end_angle_.
      double const angle = -end_angle_ * std::cos(QEL_PI * i / spans);
      std::optional<place> const found = place_at(angle);
      // The first and last places must lie on the edge. This loop changes nothing in the model, so
      // giving up here leaves the edge as it was.
      if (!found || (i % spans == 0 && closest_point_on_edge(edge, found->point).distance > QELresabs)) return;
      angles.push_back(angle);
      image.push_back(on_surface(blend_.eval_section(found->v, 1), found->point));
    }
    auto const slope = [&](int i) { return (2.0 / (angles[i + 1] - angles[i])) * (image[i + 1] - image[i]); };
    bs2_curve_ptr path = bs2_curve_interp_knots(image, angles, slope(0), slope(spans - 1));
    intcurve const line = shape();
    FACE const* const face = beyond->face();
    EDGE* const part = part_along(edge, line);
    // Only the coedge on the face of the blend is given the path computed above, as its parameters
    // are those of that surface.
    for (COEDGE* coedge : coedges_of(part)) {
      if (coedge->face() == face)
        lay_on(part, line, {{coedge, pcurve(std::move(path), QELresfit, face->geometry()->equation())}});
    }
  }

 private:
  struct place {
    QELposition point;
    double v;
  };

  QELvector towards(double angle) const {
    return std::cos(angle) * inwards_ + std::sin(angle) * cross(along_, inwards_);
  }
  QELposition on_section(double angle) const { return centre_ + blend_.radius() * towards(angle); }

  // Where the plane of a section cuts the line.
  QELposition crossing(QELposition const& from, v_bl_contacts const& slice) const {
    // Slides the point along the straight stretch into the plane. The section must not have turned
    // square to that stretch, as the divisor would then be zero.
    return from + dot(slice.centre() - from, slice.normal) / dot(along_, slice.normal) * along_;
  }

  // Where the ball comes to the line again.
  std::optional<place> place_at(double angle) const {
    // Close to either end of the crease the place is taken to be on the joint itself, with exactly
    // joint_ as its parameter, which shape() relies on. Elsewhere the search strides away from the
    // joint, each step 1.5 times the last, until the line enters the ball's circle. With a length
    // of 10 it tries 0.001, 0.0015, 0.00225 and so on, and gives up beyond 10.
    constexpr double at_end = 1e-4, first_share = 1e-4, growth = 1.5;
    QELposition const from = on_section(angle);
    if (std::fabs(angle) > (1.0 - at_end) * end_angle_) return place{from, joint_};
    auto const gap = [&](double way) {
      v_bl_contacts const slice = blend_.eval_section(joint_ + onwards_ * way, 1);
      return distance(crossing(from, slice), slice.centre()) - blend_.radius();
    };
    double way = first_share * length_;
    // The line has to be outside the ball at the first step. This also makes sure that the loop
    // runs at least once, so that way / growth is a place with a positive gap and the root is
    // bracketed.
    if (gap(way) <= 0.0) return std::nullopt;
    while (gap(way) > 0.0) {
      way *= growth;
      if (way > length_) return std::nullopt;
    }
    double const before = way / growth;
    double const v = joint_ + onwards_ * bracketed_root(gap, before, gap(before), way, gap(way), QELresmch);
    return place{crossing(from, blend_.eval_section(v, 1)), v};
  }

  intcurve shape() const {
    constexpr double fit_share = 0.05;
    auto const sample = [this](double angle, int, QELposition& point, QELvector& derivative) {
      std::optional<place> const found = place_at(angle);
      if (!found) sys_error(CURVE_FIT_FAILED);
      point = found->point;
      // This is the derivative of the circle at the joint. The crease differs from it only by a
      // shift along the stretch, so the correction below adds just as much of that direction as
      // makes the tangent square to the normal of the surface.
      derivative = blend_.radius() * cross(along_, towards(angle));
      // On the joint the normal is square to along_, and the correction would divide by zero.
      if (found->v == joint_) return;
      QELvector const normal = point - blend_.eval_section(found->v, 0).centre();
      derivative -= (dot(derivative, normal) / dot(along_, normal)) * along_;
    };
    return intcurve(bs3_curve_fit(sample, {-end_angle_, end_angle_}, fit_share * QELresabs));
  }

  // Held by reference, so the surface has to outlive the joint.
  rb_blend_spl_sur const& blend_;
  double joint_, onwards_, length_;
  QELposition centre_;
  QELunit_vector along_, inwards_;
  double end_angle_ = 0.0;
};

// The face must be a cylinder about the line through the ball's centre, with the ball's radius.
// The axis may point either way.
bool is_straight_round(FACE const* face, creased_joint const& joint, double radius) {
  surface const& shape = face->geometry()->equation();
  if (!is_cylinder(&shape)) return false;
  ellipse const& base = as<cone>(shape).base;
  return biparallel(base.normal, joint.along(), QELresnor) &&
         std::fabs(base.major_axis_length() - radius) < QELresabs &&
         perpendicular_part(joint.centre() - base.centre, base.normal).len() < QELresabs;
}

// Where the face goes on into another one of the blend, or null.
COEDGE* section_at(FACE const* face, creased_joint const& joint, ENTITY_LIST const& blend_faces) {
  for (COEDGE* coedge : coedges_of(face)) {
    EDGE const* const edge = coedge->edge();
    if (is_ELLIPSE(edge->geometry()) && coedge->partner() && blend_faces.contains(coedge->partner()->face()) &&
        same_point(as<ellipse>(edge->geometry()->equation()).centre, joint.centre(), QELresfit))
      return coedge;
  }
  return nullptr;
}

}  // namespace

void lay_creases_at_joints(ENTITY_LIST const& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    // Both joints refer to this copy, which lives until the end of the pass for this face.
    std::unique_ptr<surface> const whole = face->geometry()->equation().copy_surf();
    auto const* const blend = spl_sur_of<rb_blend_spl_sur>(*whole);
    QELpar_box extent;
    if (!blend || !sg_get_face_par_box(face, extent)) continue;
    creased_joint const joints[] = {{*blend, extent.v_range(), false}, {*blend, extent.v_range(), true}};
    COEDGE* const sections[] = {section_at(face, joints[0], blend_faces), section_at(face, joints[1], blend_faces)};
    // A ball that only rolls on past the end of its edge can stop there.
    if (!sections[0] || !sections[1]) continue;
    for (int const end : {0, 1}) {
      if (joints[end].is_folded() && is_straight_round(sections[end]->partner()->face(), joints[end], blend->radius()))
        joints[end].lay_along(sections[end]->edge(), sections[end]);
    }
  }
}

}  // namespace qel
