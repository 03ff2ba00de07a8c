// The surface of an extended variable blend, whose kind depends on what its two sides rest on.
#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {

namespace {

// Gives a copy that runs with the edge. It is turned before it is limited, since the range applied
// is that of the edge. Without an edge or geometry the result is null, which the callers pass on
// as no curve.
std::unique_ptr<curve> path_of(EDGE const* edge) {
  if (!edge || !edge->geometry()) return nullptr;
  std::unique_ptr<curve> path = edge->geometry()->trans_curve(NULL_REF, edge->sense() == REVERSED);
  path->limit(edge->param_range());
  return path;
}

}  // namespace

std::unique_ptr<curve> ATTRIB_VOR_VAR_BLEND::defining_path() const {
  std::unique_ptr<curve> path = const_cast<ATTRIB_VOR_VAR_BLEND*>(this)->def_curve()->trans_curve(NULL_REF, reversed());
  EDGE const* const edge = blended_edge();
  bool const alone = edge && edge_seq_start() == edge && edge_seq_end() == edge;
  // An ellipse is cut down to the range of its edge when that edge is the whole sequence and is
  // open. A lone quarter arc is limited, while a full circle, whose start and end vertex are the
  // same, is left whole.
  if (CUR_is_ellipse(*path) && alone && edge->start() != edge->end()) path->limit(edge->param_range());
  return path;
}

// The curve of the loft edge and its smooth neighbours, running the same way as the defining curve.
std::unique_ptr<curve> ATTRIB_VOR_VAR_BLEND::loft_path(curve const& defining, double v) const {
  if (!loft_edge_) return nullptr;
  std::unique_ptr<curve> path;
  // An edge without a coedge is taken alone, with no search for smooth neighbours.
  if (!loft_edge_->coedge()) {
    if (loft_edge_->geometry()) path = loft_edge_->geometry()->equation().make_copy();
  } else {
    ENTITY_LIST chain;
    find_smooth_edge_seq(loft_edge_, chain);
    geometry_use<CURVE> const joined(smooth_edges_to_curve(chain).geometry);
    if (joined.get()) path = joined->equation().make_copy();
  }
  if (!path) return nullptr;
  // The limits go first, so that the direction can be asked for opposite a point of the defining
  // curve that lies past the ends of the loft edge. A negative dot product, such as -2 for
  // directions (1,0,0) and (-2,0,0), turns the path round.
  path->unlimit();
  if (dot(path->point_direction(defining.eval_position(v)), defining.eval_deriv(v)) < 0.0) path->negate();
  return path;
}

// A chamfer that reaches no way into one of its faces cuts nothing. It may grow from there.
bool ATTRIB_VOR_VAR_BLEND::is_flat_against_a_face() const {
  bool const chamfer = section_.form() == shape_chamfer || section_.form() == shape_rounded_chamfer;
  // One law that is zero throughout is enough, so a chamfer with offsets 0 and 3 is flat.
  return chamfer && (laws_[blend_left]->is_zero(QELresabs) || laws_[blend_right]->is_zero(QELresabs));
}

void ATTRIB_VOR_VAR_BLEND::make_blend_surf() {
  // Does nothing when a surface is already there or when something it needs is missing.
  if (blend_splsur() || !def_curve() || !left_face() || !right_face() || !laws_[blend_left]) return;
  if (section_.form() == shape_curvature_continuous) bl_sys_error(BL_NOT_IMPLEM, blended_edge());
  if (is_flat_against_a_face()) bl_sys_error(BL_CHAMF_ZERO_OFFSET, blended_edge());
  blend_side_bounds const &left = bounds_[blend_left], &right = bounds_[blend_right];
  std::unique_ptr<surface> const left_support = oriented_support(this, left_side);
  std::unique_ptr<surface> const right_support = oriented_support(this, right_side);
  // path is initialised before loft within this declaration, as loft_path compares directions with
  // it at the middle of the range, at 5 for a range from 0 to 10.
  std::unique_ptr<curve> const path = defining_path(), loft = loft_path(*path, v_param_range().mid_pt());
  std::unique_ptr<curve> const left_edge = path_of(left.edge), right_edge = path_of(right.edge);
  QELinterval const range = v_param_range();
  std::unique_ptr<var_radius> left_law = make_radius_object();
  std::unique_ptr<var_radius> right_law = two_radii() ? make_radius_object(blend_right) : nullptr;

  // Serves the three kinds that take edge curves and share one argument list. It moves the laws
  // out, so it can be called just once for a blend.
  auto const along_edges = [&]<class Surface>(std::type_identity<Surface>) -> use_handle<var_blend_spl_sur> {
    return make_handle<Surface>(*left_support, left_edge.get(), *right_support, right_edge.get(), convex(), *path,
                                range, std::move(left_law), std::move(right_law), &section_, loft.get());
  };
  use_handle<var_blend_spl_sur> swept;
  // No side edge gives a surface between two faces and two sharp edges give one between curves.
  // With a single edge, its tangent flag chooses between the last two kinds. Two edges of which
  // either is tangent are reported as not implemented.
  if (!left.edge && !right.edge) {
    swept = make_handle<srf_srf_v_bl_spl_sur>(*left_support, *right_support, convex(), *path, range,
                                              std::move(left_law), std::move(right_law), &section_, loft.get());
  } else if (left.edge && right.edge) {
    if (left.tangent || right.tangent) bl_sys_error(BL_NOT_IMPLEM, blended_edge());
    swept = along_edges(std::type_identity<crv_crv_v_bl_spl_sur>());
  } else if ((left.edge ? left : right).tangent) {
    swept = along_edges(std::type_identity<sfcv_free_bl_spl_sur>());
  } else {
    swept = along_edges(std::type_identity<crv_srf_v_bl_spl_sur>());
  }
  swept->set_fitol(QELresfit);
  swept->set_own_range(range);
  // Calibration follows once the tolerance and the range are set, and before the surface is
  // stored.
  if (calibrated()) swept->calibrate_radius(rad_param_range().start_pt(), rad_param_range().end_pt());
  set_blend_splsur(swept.get());
}

}  // namespace qel
