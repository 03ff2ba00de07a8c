// The middle of the edge serves for most blends. But a face may end or taper there, or the ball may not fit between the
// two. So several places are tried, and the one where the ball rests most as it should is taken.
#include "blnd/blend_attrib_concurrent/src/start_search.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/edge_hits.hpp"
#include "blnd/blend_attrib_concurrent/src/support_boundaries.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr std::array sample_shares{0.5, 0.4, 0.6, 0.35, 0.65, 0.3, 0.7, 0.1, 0.9};
constexpr std::size_t n_inner_samples = 7;
// Where the ball may still fit on both faces although something interrupts one of them at all of those.
constexpr std::array further_shares{0.25, 0.75, 0.2, 0.8, 0.15, 0.85, 0.45, 0.55, 0.02, 0.98};
constexpr int n_passes = 15;
constexpr int n_growing_passes = 10;  // The ball starts with a tenth of its radius.

surface const& surface_of(FACE const* face) {
  if (!face->geometry()) sys_error(BL_INTERNAL_ERR);
  return face->geometry()->equation();
}

void drop_onto_face(ball_contact& contact, QELposition const& from) {
  surface_foot const foot = surface_of(contact.face).find_foot(from, contact.uv);
  contact.point = foot.point;
  contact.uv = foot.uv;
  contact.normal = contact.face->sense() == FORWARD ? foot.normal : -foot.normal;
}

void put_on_face(ball_contact& contact, FACE* face, QELposition const& point, QELpar_pos const& uv) {
  contact.face = face;
  contact.uv = uv;
  contact.range = surface_of(face).param_range(get_face_box(face));
  drop_onto_face(contact, point);
}

bool parallel_normals(resting_ball const& ball) { return biparallel(ball.contact[0].normal, ball.contact[1].normal); }

void update_direction(resting_ball& ball) {
  ball.along = ball.contact[1].normal * ball.contact[0].normal;
  if (ball.convex) ball.along = -ball.along;
}

bool beyond_range(QELinterval const& range, bool periodic, double value) { return !periodic && !(range >> value); }

bool out_of_box(ball_contact const& contact) {
  surface const& shape = surface_of(contact.face);
  return beyond_range(contact.range.u_range(), shape.periodic_u(), contact.uv.u) ||
         beyond_range(contact.range.v_range(), shape.periodic_v(), contact.uv.v);
}

class start_search {
 public:
  start_search(EDGE* edge, blend_definition const& definition) : edge_(edge), definition_(definition) {
    COEDGE* left = edge->coedge();
    if (left && left->sense() != FORWARD) left = left->partner();
    coedges_[0] = left;
    coedges_[1] = left ? left->partner() : nullptr;
    if (!coedges_[0] || !coedges_[1] || !own_face(0) || !own_face(1)) sys_error(BL_INTERNAL_ERR);
    blended_.add(edge);
  }

  resting_ball run() {
    std::array<resting_ball, sample_shares.size()> balls;
    std::ranges::transform(sample_shares, balls.begin(), [&](double share) { return prepare(share); });
    for (resting_ball& ball : balls) {
      if (ball.valid) settle(ball);
      if (ball.valid && clean(ball, 0) && clean(ball, 1)) return ball;
    }
    resting_ball const* chosen = &balls[0];
    for (std::size_t i = 1; i < balls.size(); ++i) {
      resting_ball const& other = balls[i];
      if (!other.valid) continue;
      bool const stays_longer = i < n_inner_samples && other.first_exit > chosen->first_exit;
      if (!chosen->valid || stays_longer || replaces(other, *chosen)) chosen = &other;
    }
    for (int const side : {0, 1}) {
      EDGE const* const rest = chosen->contact[side].edge;
      COEDGE const* const beside = rest ? rest->coedge(own_face(side)) : nullptr;
      if (!beside) continue;
      bool const other_loop = beside->loop() != coedges_[side]->loop();
      double const from = sample_shares[chosen - balls.data()];
      for (double const share : further_shares) {
        resting_ball const ball = settled_at(share);
        if (clean(ball) && (other_loop || leaves_elsewhere(share, from, side, rest))) return ball;
      }
    }
    return *chosen;
  }

 private:
  FACE* own_face(int side) const { return coedges_[side]->face(); }
  double radius(int side) const { return definition_.radius(0.0, side); }

  bool clean(resting_ball const& ball, int side) const {
    return ball.contact[side].on_face() && ball.contact[side].face == own_face(side);
  }

  bool clean(resting_ball const& ball) const { return ball.valid && clean(ball, 0) && clean(ball, 1); }

  resting_ball settled_at(double share) const {
    resting_ball ball = prepare(share);
    if (ball.valid) settle(ball);
    return ball;
  }

  // A face that tapers lets the ball roll from the one place onto the edge on which it rests at the other. Where it is
  // interrupted, the contact leaves it over another edge.
  bool leaves_elsewhere(double on_face, double on_edge, int side, EDGE const* rest) const {
    constexpr int halvings = 30;
    QELposition last = settled_at(on_face).contact[side].point;
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (on_face + on_edge);
      resting_ball const ball = settled_at(middle);
      (clean(ball) ? on_face : on_edge) = middle;
      if (clean(ball)) last = ball.contact[side].point;
    }
    edge_hit const hit = find_hit_edge(own_face(side), last, 100.0 * QELresabs);
    return hit.edge && hit.edge != rest;
  }

  // Whether a later sample takes the place of the one chosen so far. This is no ranking: where the ball rests on an
  // edge and a face at each of them, the last is chosen.
  bool replaces(resting_ball const& later, resting_ball const& chosen) const {
    bool const rests_on_edge = chosen.contact[0].edge || chosen.contact[1].edge;
    return (rests_on_edge && (later.contact[0].on_face() || later.contact[1].on_face())) ||
           (!clean(chosen, 0) && !clean(chosen, 1) && (clean(later, 0) || clean(later, 1)));
  }

  resting_ball prepare(double share) const {
    resting_ball ball;
    double const t = edge_->param_range().interpolate(share);
    ball.centre = edge_param_pos(edge_, t);
    QELunit_vector const along_edge = edge_param_dir(edge_, t);
    for (int const side : {0, 1}) {
      ball_contact& contact = ball.contact[side];
      double const on_coedge = coedges_[side]->sense() == FORWARD ? t : -t;
      put_on_face(contact, own_face(side), ball.centre, coedge_param_uv(coedges_[side], on_coedge));
      contact.into_face = normalise((side == 0 ? 1.0 : -1.0) * (contact.normal * along_edge));
    }
    if (parallel_normals(ball)) step_into_faces(ball);
    if (!ball.valid) return ball;
    double const opening =
        (ball.contact[0].normal + ball.contact[1].normal) % (ball.contact[0].into_face + ball.contact[1].into_face);
    ball.convex = opening < -QELresnor;
    update_direction(ball);
    return ball;
  }

  // Where the faces fold back on each other, their normals say nothing until the contacts are apart.
  void step_into_faces(resting_ball& ball) const {
    ball.valid = ball.contact[0].normal % ball.contact[1].normal < 0.0;
    for (int side = 0; side < 2 && ball.valid; ++side) {
      ball_contact& contact = ball.contact[side];
      surface const& shape = surface_of(contact.face);
      contact.uv = contact.uv + 0.1 * radius(side) * shape.param_dir(contact.into_face, contact.uv);
      drop_onto_face(contact, shape.eval_position(contact.uv));
    }
    ball.valid = ball.valid && !parallel_normals(ball);
  }

  void settle(resting_ball& ball) const {
    bool moved_to_edge = false;
    for (int pass = 0; pass < n_passes; ++pass) {
      QELposition const before[] = {ball.contact[0].point, ball.contact[1].point};
      double const share = std::min(1.0, (pass + 1.0) / n_growing_passes);
      double const sign = ball.convex ? -share : share;
      double const offsets[] = {sign * radius(0), sign * radius(1)};
      QELposition const centre = place_centre(ball, offsets);
      if (!ball.valid) return;
      bool const settled = pass >= n_growing_passes && !moved_to_edge && same_point(centre, ball.centre);
      ball.centre = centre;
      update_direction(ball);
      if (settled) {
        // A march that starts beyond both faces would never come to their boundaries.
        bool const beyond_both = ball.contact[0].off_face && ball.contact[1].off_face;
        ball.valid = !beyond_both && touches(ball, 0) && touches(ball, 1);
        return;
      }

      moved_to_edge = false;
      point_face_containment where[2];
      for (int const side : {0, 1}) where[side] = drop_contact(ball, side, offsets[side], pass);
      update_direction(ball);
      for (int const side : {0, 1}) {
        if (where[side] == point_inside_face) continue;
        if (ball.first_exit < 0) ball.first_exit = pass;
        moved_to_edge = leave_face(ball, side, before[side], where[side], offsets) || moved_to_edge;
        if (!ball.valid) return;
      }
    }
    ball.valid = false;
  }

  // A ball that is too wide for its face settles where it merely meets the offset surfaces. So does one that would
  // touch the face beyond the blended edge.
  bool touches(resting_ball const& ball, int side) const {
    ball_contact const& contact = ball.contact[side];
    if (contact.off_face) return true;
    if (std::fabs(distance(ball.centre, contact.point) - radius(side)) >= 10.0 * QELresabs) return false;
    return contact.edge || point_in_face(contact.point, contact.face, NULL_REF, contact.uv) != point_outside_face;
  }

  QELposition place_centre(resting_ball& ball, double const (&offsets)[2]) const {
    ball_contact const& left = ball.contact[0];
    ball_contact const& right = ball.contact[1];
    if (left.edge && right.edge) {
      ball.valid = false;
    } else if (left.edge || right.edge) {
      return centre_over_edge(ball, left.edge ? 0 : 1, offsets);
    } else {
      QELposition centre;
      ball.valid = !ball.along.is_zero() && intersect_3_planes(left.point + offsets[0] * left.normal, left.normal,
                                                               right.point + offsets[1] * right.normal, right.normal,
                                                               ball.centre, normalise(ball.along), centre, QELresabs);
      return centre;
    }
    return ball.centre;
  }

  // At the radius from the edge, and at the offset from the face that carries the other contact.
  QELposition centre_over_edge(resting_ball& ball, int side, double const (&offsets)[2]) const {
    ball_contact const& on_edge = ball.contact[side];
    ball_contact const& on_face = ball.contact[1 - side];
    QELposition foot;
    QELunit_vector tangent;
    on_edge.edge->geometry()->equation().point_perp(on_edge.point, foot, tangent);
    QELvector const across = on_face.normal * tangent;
    if (across.len() < QELresabs) {
      ball.valid = false;
      return ball.centre;
    }
    ellipse const section(foot, tangent, std::fabs(offsets[side]) * normalise(across));
    plane const offset_face(on_face.point + offsets[1 - side] * on_face.normal, on_face.normal);
    curve_surf_list const hits = int_cur_sur(section, offset_face);
    curve_surf_int const* nearest = hits.get();
    for (curve_surf_int const* hit = nearest; hit; hit = hit->next.get()) {
      if (distance(hit->int_point, ball.centre) < distance(nearest->int_point, ball.centre)) nearest = hit;
    }
    ball.valid = nearest != nullptr;
    return nearest ? nearest->int_point : ball.centre;
  }

  // Answers where on its face the contact then is.
  static point_face_containment drop_contact(resting_ball& ball, int side, double offset, int pass) {
    ball_contact& contact = ball.contact[side];
    if (contact.edge) return point_inside_face;
    // Between coaxial cones the centre may pass the axis, and its foot would then be on the far side.
    ball_contact const& other = ball.contact[1 - side];
    bool const coaxial = !other.edge && is_cone_cone_coaxial_case(&surface_of(contact.face), &surface_of(other.face));
    drop_onto_face(contact, coaxial ? ball.centre - offset * contact.normal : ball.centre);
    if (contact.off_face) return point_inside_face;
    if (out_of_box(contact)) return point_outside_face;
    point_face_containment const where = point_in_face(contact.point, contact.face, NULL_REF, contact.uv);
    bool const square = biparallel(ball.centre - contact.point, contact.normal);
    return where == point_boundary_face && pass >= n_growing_passes - 1 && square ? point_inside_face : where;
  }

  // Rolls the contact over a smooth edge, or lets the ball rest on a sharp one. Answers whether the contact was moved.
  bool leave_face(resting_ball& ball, int side, QELposition const& before, point_face_containment where,
                  double const (&offsets)[2]) const {
    ball_contact& contact = ball.contact[side];
    bool const outside = where == point_outside_face;
    edge_hit const hit = outside ? find_edge_btw_pts(contact.face, ball.centre, before, contact.point, blended_, true)
                                 : find_hit_edge(contact.face, contact.point);
    if (!hit.edge || hit.edge == edge_) return false;
    QELposition const left_at = contact.point;
    if (outside) drop_onto_face(contact, hit.point);
    if (is_smooth_convexity(bl_edge_param_convex(hit.edge, hit.param))) {
      COEDGE* const coedge =
          hit.edge->coedge()->face() != contact.face ? hit.edge->coedge() : hit.edge->coedge()->partner();
      if (coedge && coedge->face()) {
        double const t = coedge->sense() == FORWARD ? hit.param : -hit.param;
        put_on_face(contact, coedge->face(), contact.point, coedge_param_uv(coedge, t));
      }
      return outside;
    }
    ball_contact const& other = ball.contact[1 - side];
    ENTITY const* const opposite = other.edge ? static_cast<ENTITY const*>(other.edge) : other.face;
    if (!is_suitable_support_edge(hit.edge, opposite)) {
      contact.point = left_at;
      contact.off_face = true;
      return outside;
    }
    contact.edge = hit.edge;
    ball.centre = place_centre(ball, offsets);
    update_direction(ball);
    return outside;
  }

  EDGE* edge_;
  blend_definition const& definition_;
  COEDGE* coedges_[2];
  ENTITY_LIST blended_;
};

}  // namespace

resting_ball find_resting_ball(EDGE* edge, blend_definition const& definition) {
  if (!definition.is_const()) sys_error(BL_INTERNAL_ERR);
  return start_search(edge, definition).run();
}

}  // namespace qel
