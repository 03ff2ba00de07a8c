/*
 * Builds the surface of a round by following the path of the ball's centre, the spine, and
 * sweeping the ball along it. The spine is taken from the cache or traced where the centre
 * surfaces cross, and is then turned so that the contacts lie on the right sides. The start and
 * the range are settled on that surface before the contact curves are cut from it and stored in
 * the support records. Each step reads members that earlier steps have filled, so the order in
 * march matters. Failures are reported through the problem.
 */
#include <algorithm>
#include <cmath>

#include "blnd/blend_stage1_geom_entent/shared_spine.hpp"
#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_geom_entent/src/centre_surfaces.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// The face is asked for first, then the edge, and what has neither is treated as a vertex. The
// spring is passed on for a face only.
blend_support on_surface(ball_support const& support, bs2_curve_def const* spring) {
  if (support.face) return blend_support(*support.face, spring);
  if (support.edge) return blend_support(*support.edge);
  return blend_support(support.vertex);
}

// Good for a single march, because finish moves the springs out. It keeps a reference to the
// problem, which must outlive it.
class round_marcher {
 public:
  explicit round_marcher(ball_problem const& problem) : problem_(problem) {}

  std::unique_ptr<blend_geom> march() {
    if (!problem_.start) problem_.fail_start();
    for (ball_support const& support : problem_.supports) {
      // A closed edge that is not periodic comes back to its start with a corner there.
      bool const kinked = support.edge && support.edge->closed() && !support.edge->periodic();
      if (kinked && kinked_rings_support_no_ball()) problem_.fail(TVX_GEOM_SELF_MITRE);
    }
    centre_ = *problem_.start;
    if (!take_shared_spine()) find_spine();
    make_surface();
    move_start_to_vertex();
    settle_range();
    return finish();
  }

 private:
  // The cast is unchecked, so the problem's blend has to be of this type.
  ATT_BL_CR& round() const { return static_cast<ATT_BL_CR&>(problem_.blend); }

  bool take_shared_spine() {
    std::optional<shared_spine> shared = round().cached_spine();
    if (!shared) return false;
    spine_ = std::move(shared->path);
    for (int i : {0, 1}) springs_[i] = std::move(shared->springs[i]);
    // A whole turn starts at the earmark.
    if (spine_->periodic()) spine_->split(spine_->foot_param(centre_));
    return true;
  }

  void find_spine() {
    centre_surfaces crossing(problem_);
    QELposition const wanted = centre_;
    // Settling may move centre_, hence the copy taken above for the comparison below.
    if (!crossing.settle(centre_)) problem_.fail_start();
    // With an earmark the ball has to start where it was told to. A centre that settles elsewhere
    // belongs to another place and would leave a gap, so it is refused. Without an earmark it may
    // drift.
    if (problem_.blend.earmark() && !same_point(wanted, centre_, start_tolerance())) problem_.fail_geometry();
    surf_surf_list const found = crossing.trace();
    if (!found) {
      // The bend of the edge changes only which error is reported, since the trace has failed
      // already.
      if (retries_follow_a_spine_lost_on_an_edge() && edge_bends_too_tightly()) problem_.fail(BL_ILLEGAL_SPINE_FOR_EF);
      problem_.fail_geometry();
    }
    spine_ = std::move(found->cur);
    pcurve const* const images[] = {found->pcur1.get(), found->pcur2.get()};
    for (int i : {0, 1}) {
      // Copied, because the traced list owns the originals and goes away at the end of this
      // method. Edges and vertices get no spring.
      if (problem_.supports[i].face && images[i]) springs_[i] = bs2_curve_copy(images[i]->cur());
    }
    round().cache_spine(*spine_);
  }

  // The tube round an edge folds where the ball is the wider of the two.
  bool edge_bends_too_tightly() const {
    constexpr int samples = 16;
    // Expects the edge first and the face second, and answers false for other pairs.
    auto const& [on_edge, on_face] = problem_.supports;
    if (!on_edge.edge || !on_face.face) return false;
    QELinterval const range = static_cast<support_edge const*>(on_edge.record)->edge()->param_range();
    for (int i = 0; i <= samples; ++i) {
      double const t = range.interpolate(static_cast<double>(i) / samples);
      // The product is the ball's radius over the edge's radius of curvature. An edge of radius 4
      // has curvature 0.25, so a ball of 5 gives 1.25 and is too wide, while a ball of 3 gives
      // 0.75 and fits. It is tested at 17 places, both ends included.
      if (on_edge.edge->eval_curvature(t).len() * problem_.radius >= 1.0) return true;
    }
    return false;
  }

  // The widest tolerance among the tolerant edges, but at least the usual resolution.
  double start_tolerance() const {
    double tolerance = QELresabs;
    for (ball_support const& support : problem_.supports) {
      if (auto const* edge = entity_cast<TEDGE>(support.record->entity))
        tolerance = std::max(tolerance, edge->get_tolerance());
    }
    return tolerance;
  }

  // The normal of the new surface points at the spine, so the first support must be on the left of a concave blend and
  // on the right of a convex one.
  void make_surface() {
    constexpr int ways_to_run = 2;
    for (int tried = 0; tried < ways_to_run; ++tried) {
      blend_.reset(new rb_blend_spl_sur(on_surface(problem_.supports[0], springs_[0].get()),
                                        on_surface(problem_.supports[1], springs_[1].get()), *spine_, QELinterval(),
                                        offset_from(0), offset_from(1)));
      // Looked up anew in each try, because negating the spine changes its parameters.
      start_ = spine_->foot_param(centre_);
      v_bl_contacts const section = blend_->eval_section(start_, 1);
      double const turned =
          triple_product(section.left_pt() - section.centre(), section.right_pt() - section.centre(), section.normal);
      // With contacts at (1,0,0) and (0,1,0) from the centre and a normal of (0,0,1) the product
      // is 1. Running the spine backwards turns the normal round and gives -1, which is accepted.
      // A product of zero stays zero both ways and ends in the failure below.
      if (turned < 0.0) return;
      spine_->negate();
      for (bs2_curve_ptr& spring : springs_) {
        // The springs share the parameter of the spine and so must turn with it.
        if (spring) spring->reverse();
      }
    }
    // Neither way has the contacts apart: the ball is wedged, or touches both supports in one point.
    problem_.fail_geometry();
  }

  // An edge or a vertex has no side to be raised towards, so the plain radius serves there.
  double offset_from(int i) const { return problem_.supports[i].face ? problem_.height : problem_.radius; }

  // The seam of a closed blend lies where it starts. One that just misses the vertex of a closed edge leaves a sliver.
  void move_start_to_vertex() {
    constexpr double near = 100.0;  // in resolutions
    constexpr int steps = 3;
    // An earmark fixes the start, and an open spine has no seam to move.
    if (problem_.blend.earmark() || !(spine_->param_period() > 0.0)) return;
    for (blend_surface_side const side : both_blend_sides) {
      ball_support const& support = problem_.supports[side == blend_left ? 0 : 1];
      EDGE const* edge = support.edge ? static_cast<support_edge const*>(support.record)->edge() : nullptr;
      if (!edge || !edge->closed()) continue;
      for (int i = 0; i < steps; ++i) {
        pt_derivs const contact = blend_->eval_section(start_, 1).contact[side];
        QELvector const miss = edge->start_pos() - contact.P;
        // A vertex farther away than this is not a near miss, and a contact that stands still
        // cannot be steered.
        if (miss.len() > near * QELresabs || contact.d[0].is_zero()) break;
        // One Newton step along the contact's path. If the contact moves at speed 2 and misses by
        // 0.00004 in that direction, the start shifts by 0.00008 / 4 = 0.00002.
        start_ += dot(miss, contact.d[0]) / contact.d[0].len_sq();
      }
    }
  }

  void settle_range() {
    bl_earmark const* const earmark = problem_.blend.earmark();
    double const turn = spine_->param_period();
    if (earmark) {
      // The blend goes on only in the direction of the earmark, so one end is the start itself.
      bool const forwards = dot(spine_->eval_direction(start_), earmark->cross_dir) > 0.0;
      blend_->find_stationary_pt(start_, forwards);
      // A closed spine offers one turn each way. With a start of 1 and a turn of 6 this is -5 to
      // 7, and a forward blend may run up to 7.
      QELinterval const whole = turn > 0.0 ? QELinterval(start_ - turn, start_ + turn) : spine_->param_range();
      blend_->extend_approx_sf_v(start_, forwards ? whole.end_pt() : whole.start_pt(), problem_.region);
    } else {
      bool const stops = blend_->find_stationary_pt(start_, true);
      // A closed spine on which nothing stops the ball forwards needs no search backwards. An open
      // one, or one with a stop, has a second end to find.
      if (stops || turn == 0.0) blend_->find_stationary_pt(start_, false);
      QELinterval const legal = blend_->legal_range();
      if (legal.finite() && legal.length() < QELresnor) problem_.fail_start();
      bl_parent_seq_info const* const parent = problem_.blend.parent_seq();
      // The permission holds only while the surface is approximated, and is taken back straight
      // afterwards.
      blend_->set_may_crease(parent && parent->joins_next);
      blend_->make_approximating_surface(NULL_REF, start_, problem_.region);
      blend_->set_may_crease(false);
    }
    if (blend_->v_range().empty()) problem_.fail_geometry();
  }

  std::unique_ptr<blend_geom> finish() {
    // The settled range may have left the start outside, and a section is wanted within it.
    v_bl_contacts const section = blend_->eval_section(blend_->v_range().clamp(start_), 1);
    std::unique_ptr<surface> shape = std::make_unique<spline>(blend_);
    if (problem_.blend.convex()) shape->negate();

    std::unique_ptr<bl_point_curve> contacts[2];
    // Made after the negation, because these curves refer to the shape as it finally lies.
    for (int i : {0, 1}) contacts[i] = make_spring(*shape, i);
    orient_supports(problem_, {section.left_pt(), section.right_pt()}, section.centre(), section.normal);
    for (int i : {0, 1}) {
      ball_support const& support = problem_.supports[i];
      support.record->point_curve = std::move(contacts[i]);
      if (support.edge) {
        auto* const on_edge = static_cast<support_edge*>(support.record);
        // The record keeps a bare pointer to the shape. It stays good when the shape is moved into
        // the result, but not beyond the life of that result.
        on_edge->blend_surface = surface_on_edge{shape.get(), i == 1 ? right_side : left_side, problem_.blend.convex()};
        on_edge->direction = determine_ed_spr_dir(section, i) > 0 ? edge_runs_along : edge_runs_against;
      } else if (support.face && springs_[i]) {
        support.record->pp_pcur = std::make_unique<bl_pp_pcur>(std::move(springs_[i]), support.face);
      }
    }
    return std::make_unique<blend_geom_spl>(problem_.blend.support_chain(), std::move(shape),
                                            problem_.supports[0].record == problem_.blend.support_chain());
  }

  // 1 where the contact moves along the edge, and -1 where it moves against it. A ball that starts at a place where the
  // contact stands still is judged by the middle of its path.
  int determine_ed_spr_dir(v_bl_contacts const& start, int i) const {
    for (v_bl_contacts const& section : {start, blend_->eval_section(blend_->v_range().mid_pt(), 1)}) {
      pt_derivs const& contact = section.contact[i == 0 ? blend_left : blend_right];
      double const pace = dot(contact.d[0], problem_.supports[i].edge->point_direction(contact.P));
      // Too slow a pace has no reliable sign, so the next section is asked.
      if (std::fabs(pace) > QELresnor) return pace > 0.0 ? 1 : -1;
    }
    problem_.fail(TVX_GEOM_EDGE_STAT);
  }

  std::unique_ptr<bl_point_curve> make_spring(surface const& shape, int i) const {
    std::unique_ptr<curve> spring = shape.v_param_line(i);
    // No curve means that the contact stays in one point, so the vertex stands in for it over the
    // whole range.
    if (!spring) {
      return std::make_unique<bl_point_curve>(problem_.supports[i].vertex, blend_->v_range(),
                                              blend_->v_closure() == PERIODIC, QELresabs);
    }
    // Has to be taken before the spring itself is given away in the next statement.
    std::unique_ptr<pcurve> on_blend = spring->pcur(1);
    return std::make_unique<bl_point_curve>(std::move(on_blend), std::move(spring), &shape, QELresabs);
  }

  ball_problem const& problem_;
  QELposition centre_;
  std::unique_ptr<curve> spine_;
  // Paths of the contacts in the parameters of the faces; null where there is no such path.
  bs2_curve_ptr springs_[2];
  use_handle<rb_blend_spl_sur> blend_;
  double start_ = 0.0;
};

}  // namespace

std::unique_ptr<blend_geom> make_marched_round(ball_problem const& problem) { return round_marcher(problem).march(); }

}  // namespace qel
