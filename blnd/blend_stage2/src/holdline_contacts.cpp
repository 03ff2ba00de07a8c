// The edges of the body on which a holdline blend rests along its length, as they were found before contacts told of
// all runs along a boundary (`runs_along_a_boundary_are_recorded_from_contacts`).
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct coedge_point {
  QELposition position;
  double on_edge;  // The parameter of the EDGE.
};

// One face of the sheet, against the support that holds its ball.
class holdline_side {
 public:
  // The support's point curve must hold a curve, since it is dereferenced here; the caller checks
  // that. The object keeps a reference to that curve and so must not outlive the support.
  holdline_side(FACE* sheet_face, support_entity* support, QELinterval const& range)
      : sheet_face_(sheet_face), support_(support), spring_(*support->point_curve->cur()), range_(range) {}

  void record() const {
    for (LOOP const* loop : loops_of(static_cast<FACE*>(support_->entity))) {
      for (COEDGE* coedge : coedges_of(loop)) {
        if (!find_ffblend_attrib(coedge->edge())) record_if_touching(coedge);
      }
    }
  }

 private:
  // A coedge that runs along the spring at both ends gets a coincidence at each end. The
  // parameters of a reversed coedge are negated to give those of the EDGE: 2 to 5 becomes -2 to
  // -5, still in the coedge's order.
  void record_if_touching(COEDGE* coedge) const {
    double const sign = coedge->sense() == REVERSED ? -1.0 : 1.0;
    coedge_point const ends[] = {{coedge_start_pos(coedge), sign * coedge->start_param()},
                                 {coedge_end_pos(coedge), sign * coedge->end_param()}};
    if (!runs_along_spring(coedge->edge(), ends[0]) || !runs_along_spring(coedge->edge(), ends[1])) return;

    record_ends(coedge, sheet_face_, ends);
    COEDGE* const partner = coedge->partner();
    // The partner is recorded against its own face, with the same positions and EDGE parameters;
    // record_ends works out new surface parameters for that face.
    if (holdlines_are_recorded_on_both_faces() && partner && partner->face() && partner->face()->geometry()) {
      record_ends(partner, partner->face(), ends);
    }
  }

  bool runs_along_spring(EDGE const* edge, coedge_point const& end) const {
    QELposition foot;
    // On a periodic spring the foot may come back a period or more away from the stretch in use.
    // With a range of 5 to 9 and a period of 6, t = 1 is raised to 7 and t = 14 is lowered to 8.
    double t = spring_.point_perp(end.position, foot);
    if (spring_.periodic()) {
      double const period = spring_.param_period();
      while (t > range_.end_pt() + QELresnor) t -= period;
      while (t < range_.start_pt() - QELresnor) t += period;
    }
    // The foot must lie in the range and within tolerance of the end, and edge and spring must be
    // parallel there, in either direction. An edge that merely crosses the spring fails on
    // direction.
    return range_ >> t && (foot - end.position).len_sq() < QELresabs * QELresabs &&
           biparallel(spring_.eval_direction(t), edge_param_dir(edge, end.on_edge), QELresnor);
  }

  static void record_ends(COEDGE* coedge, FACE* face, coedge_point const (&ends)[2]) {
    for (coedge_point const& end : ends) {
      QELpar_pos const uv = face->geometry()->equation().param(end.position);
      bl_set_efint(end.position, face, coedge, end.on_edge, uv, curve_coin, curve_coin);
    }
  }

  FACE* sheet_face_;
  support_entity* support_;
  curve const& spring_;
  QELinterval range_;
};

}  // namespace

// Returns true also when this blend is not one to handle here, and false just for a sheet without
// a shell.
bool ATTRIB_VAR_BLEND::attach_ints(BODY* sheet, BODY* /*blank*/) {
  if (runs_along_a_boundary_are_recorded_from_contacts() || radius_form() != holdline || !support_stack()) return true;
  support_entity* const left = support_stack()->supports();
  support_entity* const right = left ? left->next() : nullptr;
  if (!right || !is_FACE(left->entity) || !is_FACE(right->entity)) return true;
  if (!sheet || !sheet->lump() || !sheet->lump()->shell()) return false;

  for (FACE* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* const made = find_expblend_attrib(face);
    if (!made || made->imp_blend() != this || !face->geometry()) continue;
    surface const& shape = face->geometry()->equation();
    auto const* const swept = spl_sur_of<var_blend_spl_sur>(shape);
    if (!swept) continue;
    // The left side is asked first; a surface with no holdline on either side is passed over.
    support_entity* const holding = swept->left_support().has_holdline()    ? left
                                    : swept->right_support().has_holdline() ? right
                                                                            : nullptr;
    if (!holding || !holding->point_curve->cur()) continue;
    holdline_side(face, holding, shape.param_range_v()).record();
  }
  return true;
}

}  // namespace qel
