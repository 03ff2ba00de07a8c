/*
 * Finds by iteration the circle in which a ball of fixed radius touches two supports. Both
 * searches keep a trial centre, project it on the supports, treat the offset surfaces there as
 * flat and move the centre to where they meet, until it settles. The first, between two faces,
 * follows that with a step that brings the section plane and a point of the edge together. The
 * second slides the centre along a smooth edge until it lies on the offset of the other face.
 * Either gives an empty result when its steps run out.
 */
#include "blnd/blend_reblendhusk/src/cross_circles.hpp"

#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The middle of two contacts gives the direction of parameter 0.
ellipse section_circle(QELposition const& centre, QELunit_vector const& along, double radius, QELvector const& to_one,
                       QELvector const& to_other) {
  // Only the part across the spine is kept, because the major axis must lie in the circle's plane.
  QELunit_vector const middle = normalise(perpendicular_part(to_one + to_other, along));
  return ellipse(centre, along, std::abs(radius) * middle);
}

// A surface with its face's outward normal, and the latest foot on it.
class offset_support {
 public:
  explicit offset_support(FACE const* face) : shape_(outward_surface(face)) {}

  // The first call has no guess to offer; later ones start from the last foot, so the feet follow
  // the centre as it moves. The other methods hold good only after a call.
  void project(QELposition const& centre) {
    foot_ = known_ ? shape_->find_foot(centre, foot_.uv, {.beyond_edges = true})
                   : shape_->find_foot(centre, NULL_REF, {.beyond_edges = true});
    known_ = true;
  }
  QELposition const& contact() const { return foot_.point; }
  QELunit_vector const& normal() const { return foot_.normal; }
  QELposition centre(double radius) const { return foot_.point - radius * foot_.normal; }

 private:
  std::unique_ptr<surface> shape_;
  surface_foot foot_;
  bool known_ = false;
};

// Where a ball that is kept between two faces meets an edge.
class ball_meeting_edge {
 public:
  ball_meeting_edge(COEDGE const* edge_coedge, bool at_coedge_start, COEDGE const* face_coedge, FACE const* left,
                    FACE const* right, double radius)
      : left_(left), right_(right), radius_(radius) {
    QELunit_vector normal = coedge_start_norm(face_coedge);
    if (edge_coedge) {
      path_ = edge_coedge->oriented_curve();
      edge_pos_ = at_coedge_start ? coedge_start_pos(edge_coedge) : coedge_end_pos(edge_coedge);
      edge_dir_ = at_coedge_start ? coedge_start_dir(edge_coedge) : coedge_end_dir(edge_coedge);
      guess_ = at_coedge_start ? edge_coedge->start_param() : edge_coedge->end_param();
      // A normal is of use only at the edge point, so `face_coedge` gives it just when it starts
      // at that vertex.
      VERTEX const* const vertex = at_coedge_start ? edge_coedge->start() : edge_coedge->end();
      if (vertex != face_coedge->start())
        normal = at_coedge_start ? coedge_start_norm(edge_coedge) : coedge_end_norm(edge_coedge);
    } else {
      edge_pos_ = coedge_start_pos(face_coedge);
    }
    centre_ = edge_pos_ - radius * normal;
  }

  std::optional<circle_through_edge> find() {
    constexpr int most_steps = 20;
    for (int i = 0; i < most_steps; ++i) {
      double const gap = meet_offsets();
      double const correction = path_ ? follow_edge() : keep_level();
      REBLEND_TRACE(40, "\n\t\titer ", i, " gap ", gap, " correction ", correction, " centre ", centre_);
      // Written as a negation, so that a NaN from either step counts as not settled.
      if (!(gap < QELresabs / 10.0 && correction < QELresabs)) continue;
      // One more step costs little and takes out what is left.
      meet_offsets();
      left_.project(centre_);
      right_.project(centre_);
      QELposition const &on_left = left_.contact(), &on_right = right_.contact();
      return circle_through_edge{section_circle(centre_, along_, radius_, on_left - centre_, on_right - centre_),
                                 path_ ? edge_pos_ : on_right, on_left, on_right};
    }
    return std::nullopt;
  }

 private:
  // Moves the centre, across the blend, to where the tangents of the two offsets meet. Gives the gap that was left.
  double meet_offsets() {
    left_.project(centre_);
    right_.project(centre_);
    along_ = normalise(cross(left_.normal(), right_.normal()));
    QELvector const down_left = cross(left_.normal(), along_), down_right = -cross(right_.normal(), along_);
    QELposition const on_left = left_.centre(radius_), on_right = right_.centre(radius_);
    QELvector const apart = on_right - on_left;
    double const turn = triple_product(down_left, down_right, along_);
    // Both tangents are square to `along_`, so the two points found differ only along the spine,
    // and that is the gap. Take the planes z = 0 and x = 0 with normals +z and +x, radius 2 and a
    // centre at (-5, 0, -7): the offsets give (-5, 0, -2) and (-2, 0, -7), and both lines lead to
    // (-2, 0, -2). Flat faces need just one step.
    QELposition const from_left = on_left + triple_product(apart, down_right, along_) / turn * down_left;
    QELposition const from_right = on_right + triple_product(apart, down_left, along_) / turn * down_right;
    centre_ = interpolate(0.5, from_left, from_right);
    return distance(from_left, from_right);
  }

  // Into the section plane through the edge point.
  double keep_level() {
    QELvector const correction = dot(edge_pos_ - centre_, along_) * along_;
    centre_ += correction;
    return correction.len();
  }

  // An edge at 45 degrees or more to the spine is met where it crosses the ball's tube, and the
  // centre follows to its level; the answer is the centre's shift. An edge closer to the spine has
  // no steady crossing, so its point moves to the centre's plane and is drawn to the radius; the
  // answer is the error in radius.
  double follow_edge() {
    constexpr double steep = 0.707;
    double correction;
    if (std::abs(dot(edge_dir_, along_)) <= steep) {
      move_to_tube();
      correction = keep_level();
    } else {
      edge_pos_ += dot(centre_ - edge_pos_, along_) / dot(edge_dir_, along_) * edge_dir_;
      QELvector const out = edge_pos_ - centre_;
      correction = std::abs(out.len() - std::abs(radius_));
      if (out.len() > QELresabs) edge_pos_ = centre_ + std::abs(radius_) * normalise(out);
    }
    // Either way the point may have left the curve, so it goes back to a foot on it. `guess_`
    // stays at the chosen end, and the search starts there each time.
    double const t = path_->foot_param(edge_pos_, guess_);
    edge_pos_ = path_->eval_position(t);
    edge_dir_ = path_->eval_direction(t);
    return correction;
  }

  // Along the edge's tangent, to the nearer point at the radius from the spine.
  void move_to_tube() {
    QELvector const out = perpendicular_part(edge_pos_ - centre_, along_), step = perpendicular_part(edge_dir_, along_);
    // Solves a*x*x + 2*b*x + c = 0. With `out` 5 long, radius 2 and the tangent pointing at the
    // spine, a = 1, b = -5 and c = 21; the roots are 7 and 3, and the point moves 3. A tangent
    // that misses the tube gets root 0, its nearest approach. The limit in `follow_edge` keeps `a`
    // at about 0.5 or more.
    double const a = step.len_sq(), b = dot(out, step), c = out.len_sq() - radius_ * radius_;
    double const spread = b * b - a * c, root = spread >= QELresnor ? std::sqrt(spread) : 0.0;
    double const ahead = (-b + root) / a, behind = (-b - root) / a;
    edge_pos_ += (std::abs(ahead) < std::abs(behind) ? ahead : behind) * edge_dir_;
  }

  offset_support left_, right_;
  double radius_;
  std::unique_ptr<curve> path_;
  QELposition edge_pos_;
  QELunit_vector edge_dir_;
  double guess_ = 0.0;
  QELposition centre_;
  QELunit_vector along_;
};

// The curve of an edge, made to reach a vertex that lies on both faces but just beyond the curve.
std::unique_ptr<curve> curve_reaching(COEDGE const* coedge, QELposition const& vertex) {
  constexpr double share = 0.1;
  std::unique_ptr<curve> path = coedge->oriented_curve();
  QELinterval const range = path->param_range();
  double const t = path->param(vertex);
  // Only an open intcurve with the vertex at or past an end is lengthened, by a tenth of its
  // parameter range.
  if (CUR_is_intcurve(*path) && !path->periodic() &&
      (t < range.start_pt() + QELresabs || t > range.end_pt() - QELresabs)) {
    extend_curve(*path, enlarge_interval(range, share * range.length()));
  }
  return path;
}

}  // namespace

std::optional<circle_through_edge> cir_from_offset_faces_thru_edge(COEDGE const* edge_coedge, bool at_coedge_start,
                                                                   COEDGE const* face_coedge, FACE const* left,
                                                                   FACE const* right, double radius) {
  REBLEND_TRACE(30, "\n\tcir_from_offset_faces_thru_edge: edge coedge ", edge_coedge, " face coedge ", face_coedge,
                " radius ", radius);
  return ball_meeting_edge(edge_coedge, at_coedge_start, face_coedge, left, right, radius).find();
}

std::optional<circle_at_smooth_edge> cir_from_offset_face_and_sm_edge(COEDGE const* face_coedge,
                                                                      COEDGE const* edge_coedge, double radius,
                                                                      double tol, edge_side side) {
  constexpr int most_steps = 100;
  constexpr double flat_share = 0.01;
  auto const is_spline = [](COEDGE const* coedge) { return coedge->face() && is_SPLINE(coedge->face()->geometry()); };
  COEDGE const* const partner = edge_coedge->partner();
  // `either` crosses over only when that exchanges a spline surface for another kind.
  // `partner_face` needs a partner to be there.
  bool const cross_over = side == edge_side::partner_face ||
                          (side == edge_side::either && partner && is_spline(edge_coedge) && !is_spline(partner));
  COEDGE const* const chosen = cross_over ? partner : edge_coedge;

  QELposition const vertex = coedge_start_pos(edge_coedge);
  std::unique_ptr<curve> const path = curve_reaching(chosen, vertex);
  offset_support beside(chosen->face()), target(face_coedge->face());
  double t = path->param(vertex);
  beside.project(vertex);
  QELposition centre = vertex - radius * beside.normal();

  for (int i = 0; i < most_steps; ++i) {
    t = path->foot_param(centre, t);
    QELposition const on_edge = path->eval_position(t);
    QELunit_vector const heading = path->eval_direction(t);
    beside.project(on_edge);
    target.project(centre);
    // The line of centres above the edge, and where it meets the offset of the target.
    QELposition const above_edge = on_edge - radius * beside.normal();
    double const closing = dot(heading, target.normal());
    // Nothing usable comes of an edge that runs along the surface normal, or almost parallel to
    // the target's tangent plane, where the division below would throw the centre far away. With
    // `tol` 0.01 the limit is 0.0001.
    if (cross(heading, beside.normal()).is_zero(QELresnor) || std::abs(closing) < flat_share * tol) {
      REBLEND_TRACE(40, "\n\t\tgiving up (denom small i.e. ", std::abs(closing), " < ", flat_share * tol, ")");
      return std::nullopt;
    }
    double const step = dot(target.centre(radius) - above_edge, target.normal()) / closing;
    QELposition const next = above_edge + step * heading;
    double const moved = distance(next, centre);
    centre = next;
    if (moved >= QELresnor) continue;
    REBLEND_TRACE(30, "\n\tcir_from_offset_face_and_sm_edge returns T (", i, " iters.)");
    QELunit_vector const normal = normalise(cross(beside.normal(), target.normal()));
    // The contacts belong to the centre before its last move, which was shorter than QELresnor, so
    // they need no new projection.
    return circle_at_smooth_edge{
        section_circle(centre, normal, radius, radius * beside.normal(), radius * target.normal()), target.contact(),
        on_edge};
  }
  return std::nullopt;
}

}  // namespace qel
