// A ball whose radius follows a law along a defining curve, rolling between two given faces or edges.
#include <array>
#include <cmath>

#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "blnd/blend_stage1_geom_var/holdline_march.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The nearest point of a face's surface or an edge's curve; nothing for a vertex.
std::optional<QELposition> foot_on(support_entity const* support, QELposition const& from) {
  // Uses the whole surface, not the bounded face, so the foot may lie outside the face.
  if (auto const* face = entity_cast<FACE>(support->entity)) return face->geometry()->equation().find_foot(from).point;
  auto const* edge = dynamic_cast<support_edge const*>(support);
  if (!edge) return {};
  return edge->crv()->eval_position(edge->crv()->foot_param(from));
}

// The face of a support, or the one beside it on the blend's side; null when there is none.
FACE* face_at(ENTITY* entity) {
  // Anything but a face or a coedge gives null, and so does a coedge that has no face.
  if (auto* face = entity_cast<FACE>(entity)) return face;
  auto* coedge = entity_cast<COEDGE>(entity);
  return coedge ? coedge->face() : nullptr;
}

// What the ball touches on one side: a face, or an edge with the face beside it.
struct touched_shape {
  // Leaves face null for a vertex, or for an edge without an interior coedge, and make_blend_surf
  // then refuses. The shapes are copies that belong to this object, so limiting the edge does not
  // touch the model.
  explicit touched_shape(support_entity* support) {
    if (auto* on_face = dynamic_cast<support_face*>(support)) {
      face = on_face->sf()->copy_surf();
      return;
    }
    auto* const on_edge = is_EDGE(support->entity) ? static_cast<support_edge*>(support) : nullptr;
    COEDGE const* const inner = on_edge ? on_edge->interior_coed() : nullptr;
    if (!inner) return;
    // Turned by the sense of the face, so that the copy has the face's normal rather than that of
    // the stored surface.
    face = inner->face()->geometry()->trans_surface(NULL_REF, inner->face()->sense());
    edge = on_edge->crv()->make_copy();
    QELinterval const range = on_edge->edge()->param_range();
    if (support_edges_are_widened()) {
      bl_limit_support_edge_geom(*edge, range);
    } else {
      edge->limit(range);
    }
  }

  std::unique_ptr<surface> face;
  std::unique_ptr<curve> edge;
};

// An edge may be a single point, such as the apex of a cone. No ball can roll along that.
void reject_edges_without_curve(ATT_BL_VR& blend) {
  // Fewer than two supports leave nothing to check here; make_blend_surf turns such a blend down
  // later.
  support_entity* const first = blend.support_chain();
  if (!first || !first->next()) return;
  ball_support const supports[] = {ball_support(first), ball_support(first->next())};
  for (ball_support const& support : supports) {
    if (support.kind == ball_on_edge && !support.edge)
      bl_sys_error(no_geometry_between(supports[0], supports[1]), support.record->entity);
  }
}

void set_spring_curve(support_entity* support, blend_side which_side, surface const& shape,
                      var_blend_spl_sur const& swept) {
  std::unique_ptr<curve> spring = shape.v_param_line(which_side == left_side ? 0.0 : 1.0);
  if (!spring) sys_error(VRBLN_NO_GEOMETRY);  // All balls touch the support at one point.
  // The pcurve comes from the spring, so it is made before the spring is moved away.
  std::unique_ptr<pcurve> on_blend = spring->pcur(1);
  support->point_curve = std::make_unique<bl_point_curve>(std::move(on_blend), std::move(spring), &shape, QELresabs);
  // The left spring runs against the blend and the right one along it, the same rule as in
  // update_support_orientation.
  support->reversed = which_side == left_side;
  blend_support const& side = swept.support(index_of(which_side));
  if (side.get_bs2_curve() && side.get_surface())
    support->pp_pcur = std::make_unique<bl_pp_pcur>(bs2_curve_copy(side.get_bs2_curve()), side.get_surface());
}

}  // namespace

// Compares the way from each contact to the centre with the direction of the defining curve.
// Contacts come from the earmark if there is one, or else from the feet of the help position. The
// answer is kept once it is known, while an undecided one is worked out again at the next call.
ATT_BL_VR::side_code ATT_BL_VR::which_support_is_left() const {
  if (left_side_ > side_undecided) return left_side_;
  support_entity const* const first = support_chain();
  support_entity const* const second = first ? first->next() : nullptr;
  if (!second || !def_curve_) return side_undecided;

  QELposition centre;
  std::optional<QELposition> contacts[2];
  if (earmark()) {
    centre = earmark()->cross_spine_pos;
    contacts[0] = earmark()->first.position;
    contacts[1] = earmark()->second.position;
  } else if (help_pos()) {
    centre = *help_pos();
    contacts[0] = foot_on(first, centre);
    contacts[1] = foot_on(second, centre);
  }
  // A vertex has no foot, and without an earmark or a help position there is nothing to measure.
  if (!contacts[0] || !contacts[1]) return side_undecided;

  QELvector out[] = {centre - *contacts[0], centre - *contacts[1]};
  // The cross product vanishes when the centre lies on a contact or in line with both. Only the
  // first case is mended, by taking the face's normal as the missing direction.
  if (cross(out[0], out[1]).len() < QELresnor) {
    support_entity const* const supports[] = {first, second};
    for (int i : {0, 1}) {
      if (!out[i].is_zero()) continue;
      FACE const* const face = face_at(supports[i]->entity);
      if (!face) return side_undecided;
      QELunit_vector const normal = sg_get_face_normal(face, *contacts[i]);
      // On a convex blend the normal points away from the ball, so it is turned to stand for the
      // way to the centre.
      out[i] = convex() ? -normal : normal;
    }
  }
  // With ways (1,0,0) and (0,1,0) and a defining curve along (0,0,1), turn is 1. The second
  // support is then on the left of a concave blend, and the first on the left of a convex one.
  // Zero puts the second on the left in both.
  double const turn = triple_product(out[0], out[1], def_curve_->point_direction(centre));
  return left_side_ = (convex() ? -turn : turn) >= 0.0 ? second_is_left : first_is_left;
}

// Null while the sides are undecided, so callers must test it. The same holds for right_support.
support_entity* ATT_BL_VR::left_support() const {
  side_code const code = which_support_is_left();
  return code == first_is_left ? support_chain() : code == second_is_left ? support_chain()->next() : nullptr;
}

support_entity* ATT_BL_VR::right_support() const {
  side_code const code = which_support_is_left();
  return code == second_is_left ? support_chain() : code == first_is_left ? support_chain()->next() : nullptr;
}

void ATT_BL_VR::update_support_orientation() {
  support_entity* const sides[] = {left_support(), right_support()};
  for (support_entity* support : sides) {
    if (!support) continue;
    // Set here from the sides alone, before there is any surface, and set again with the spring
    // curves.
    support->reversed = support == sides[0];
    if (is_EDGE(support->entity)) static_cast<support_edge*>(support)->set_edge_dir(*def_curve_);
  }
}

// Does nothing when the surface exists already. False means that the sides are undecided or that a
// support has no face to lie on.
bool ATT_BL_VR::make_blend_surf() {
  if (blend_surface_) return true;
  if (!left_support() || !right_support()) return false;
  touched_shape const left(left_support()), right(right_support());
  if (!left.face || !right.face) return false;

  // Comes after the refusals and before the first change to the surface.
  backup();
  std::unique_ptr<var_radius> left_law = left_radius_->copy();
  // A null right law stands for one law on both sides, which holds when both members point to the
  // same object.
  std::unique_ptr<var_radius> right_law = right_radius_ == left_radius_ ? nullptr : right_radius_->copy();
  QELinterval const range = def_curve_->param_range();
  // The number of edges picks the class: two, one or none. With one, the pointer for the other
  // side is null, which shows which side the edge is on.
  if (left.edge && right.edge) {
    blend_surface_.reset(new crv_crv_v_bl_spl_sur(*left.face, left.edge.get(), *right.face, right.edge.get(), convex(),
                                                  *def_curve_, range, std::move(left_law), std::move(right_law),
                                                  &section_));
  } else if (left.edge || right.edge) {
    blend_surface_.reset(new crv_srf_v_bl_spl_sur(*left.face, left.edge.get(), *right.face, right.edge.get(), convex(),
                                                  *def_curve_, range, std::move(left_law), std::move(right_law),
                                                  &section_));
  } else {
    blend_surface_.reset(new srf_srf_v_bl_spl_sur(*left.face, *right.face, convex(), *def_curve_, range,
                                                  std::move(left_law), std::move(right_law), &section_));
  }
  // Where the defining curve's bend jumps under a sloping radius, two envelopes would not meet.
  bool const bends_at_once = !def_curve_->discontinuities(2).empty();
  if (blend_surface_->v_closure() == PERIODIC || bends_at_once) blend_surface_->set_envelope(false);
  return true;
}

// A ball that is held to a line is walked along the faces on both sides.
bool ATT_BL_VR::march_held(v_bl_contacts const& start) {
  held_blend const held{blend_surface_.get(), {face_at(left_support()->entity), face_at(right_support()->entity)}};
  holdline_result const forward =
      holdline_march(held, start, contacts_, /*forward=*/true, /*find_discontinuities=*/false);
  // The backward walk runs only if the forward one succeeded without closing. A ring is complete
  // after one walk, and a second would cover it again.
  if (!forward.marched ||
      !(forward.closed ||
        holdline_march(held, start, contacts_, /*forward=*/false, /*find_discontinuities=*/false).marched))
    return false;

  QELinterval const marched(contacts_.first()->v, contacts_.end()->v);
  QELinterval const& legal = blend_surface_->legal_range();
  if (!legal.infinite() && enlarge_interval(marched, QELresnor) >> legal) blend_surface_->set_legal_range(marched);
  QELinterval met;
  // The bounds come from the slices really made, and from their left radius only. Slices with
  // radii 2, 3 and 2.5 give 2 to 3.
  for (v_bl_contacts const& slice : contacts_.slices()) met |= slice.radius[blend_left];
  blend_surface_->set_radius_bounds(met);
  return true;
}

// Fills the slices, from the start outwards.
bool ATT_BL_VR::march_both_ways() {
  // Old slices go first, since they may lie on supports that are about to change.
  contacts_.remove_all();
  if (!get_start_slice().made()) return false;
  bool const held = blend_surface_->radius_law().type() == VAR_RAD_HOLDLINE;
  if (held) {
    FACE* const faces[] = {face_at(left_support()->entity), face_at(right_support()->entity)};
    // The legal range has to be set before the held march, which reads it afterwards to decide
    // whether to narrow it.
    set_legal_range_for_hl_marching({blend_surface_.get(), {faces[0], faces[1]}}, *def_curve_);
  }
  if (supports_are_extended_before_the_march()) {
    QELinterval const range = def_curve_->param_range();
    for (blend_surface_side const side : both_blend_sides)
      blend_surface_->extend_blend_support(side, enlarge_interval(range, 0.5 * range.length()));
  }
  // A slice lies on the supports as they were when it was made, so the first one waits until they are extended.
  v_bl_contacts const* const added = contacts_.add(get_start_slice());
  // Nothing can be marched without a first slice in the list.
  if (!added) return false;
  // A copy, so that both walks set out from the same slice while the list grows.
  v_bl_contacts const start = *added;
  if (held) {
    if (!march_held(start)) return false;
  } else if (!march(start, true)) {
    march(start, false);
  }
  // A surface needs two slices at least, so a ball that could not leave its start counts as a
  // failure.
  return contacts_.count() > 1;
}

// The order is binding. Edges without a curve are refused before their geometry is used, supports
// are oriented before the surface is built on them, and slices must exist before the pcurves and
// the approximation that rest on them. Each failed step ends in an error, and the geometry is set
// only at the end.
void ATT_BL_VR::make_ent_ent_blend_geom() {
  QELinterval const range = def_curve_->param_range();
  // An unbounded, empty or vanishing defining curve gives the ball no way to go.
  if (!range.finite() || range.empty() || range.length() < QELresnor) sys_error(VRBLN_NO_GEOMETRY);
  reject_edges_without_curve(*this);
  update_support_orientation();
  if (!make_blend_surf()) sys_error(VRBLN_NO_GEOMETRY);

  var_blend_spl_sur& swept = *blend_surface_;
  swept.calibrate_radius(range.start_pt(), range.end_pt());
  if (!march_both_ways()) sys_error(VRBLN_NO_GEOMETRY);
  // Taken from the slices and not from the defining curve, because the march may have stopped
  // short of its ends.
  QELinterval const marched(contacts_.first()->v, contacts_.end()->v);
  swept.calculate_support_pcurves(contacts_);
  if (!swept.make_approximating_surface(marched, get_start_slice().v)) sys_error(VRBLN_NO_GEOMETRY);
  swept.set_own_range(swept.v_range());

  // The spline shares the swept surface with blend_surface_ through the handle, so it is not
  // copied here.
  auto shape = std::make_unique<spline>(use_handle<spl_sur>(&swept));
  // Tells the geometry how its left and right match the order of the support chain, which need not
  // be the same.
  bool const left_is_first = left_support() == support_chain();
  for (blend_side const side : {left_side, right_side}) {
    support_entity* const support = side == left_side ? left_support() : right_support();
    set_spring_curve(support, side, *shape, swept);
    if (is_EDGE(support->entity))
      static_cast<support_edge*>(support)->blend_surface = surface_on_edge{shape.get(), side, convex()};
  }
  // The supports hold bare pointers to the shape by now. Moving the owning pointer leaves the
  // shape where it is, so they stay good while this geometry lives.
  set_geometry(std::make_unique<blend_geom_spl>(support_chain(), std::move(shape), left_is_first));
  // An extent that was chosen earlier is left alone.
  if (extent() == extent_unset) set_extent(extent_variable);
}

}  // namespace qel
