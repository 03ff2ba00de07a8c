/*
 * Looks for ends of a blended edge at which its two faces become tangent, so that the blend runs
 * out in a point. At such an end both supports are placed on the edge, their normals compared, and
 * the touching point refined by the surface intersector. A root search then finds the parameter of
 * the defining curve whose section plane holds the ball's centre, and a pinched slice is built
 * there. A step that fails leaves that end empty; success also moves the surface's legal range.
 */
#include "blnd/blend_stage1_geom_var/pointy_ends.hpp"

#include <algorithm>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/offset_terminators.hpp"
#include "blnd/blend_stage1_geom_var/end_slices.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/function.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

debug_break const normals_break{"FT: Normals", "Blend"};

// How far the centre of the ball that touches the left support at a point lies from the section plane at v.
class VBL_POINTY_END_FN final : public FUNCTION {
 public:
  VBL_POINTY_END_FN(QELposition const& point, QELunit_vector const& normal, var_blend_spl_sur const& swept)
      : FUNCTION(QELresnor), point_(point), normal_(normal), swept_(swept), defining_(swept.spine_cvec()) {}

  FVAL const& fval(double v) override {
    defining_.overwrite(v);
    double const sign = swept_.convex() && pointy_ends_follow_convexity_and_sense() ? -1.0 : 1.0;
    radius_derivs const law = swept_.radius_law().eval(v);
    double const radius = sign * law.r, slope = sign * law.d[0];
    // The value is the centre's offset from the defining curve's point, dotted with the tangent
    // there. Its derivative has two parts, as both the tangent and the offset change with v; the
    // offset changes by the slope of the radius along the normal less the tangent.
    QELvector const to_centre = point_ + radius * normal_ - defining_.P();
    value_.overwrite(v, dot(to_centre, defining_.Pt()),
                     dot(to_centre, defining_.Ptt()) + dot(slope * normal_ - defining_.Pt(), defining_.Pt()));
    // The next call overwrites this object, so solve copies what it wants to keep.
    return value_;
  }

  // A single Newton step fixes the far end of the interval to search: a value of 0.3 with slope
  // -1.5 at 2.0 gives 2.0 to 2.2. Of the roots found there the one with the smallest value is
  // taken, and only if that is within QELresnor.
  std::optional<double> solve(double start) {
    FVAL const first = fval(start);
    if (first.df == 0.0) return std::nullopt;
    FVAL const second = fval(start - first.f / first.df);
    find_roots(std::min(first.t, second.t), std::max(first.t, second.t));
    auto const best = std::ranges::min_element(roots(), {}, [](ROOT const& root) { return std::fabs(root.value->f); });
    if (best == roots().end() || std::fabs(best->value->f) > QELresnor) return std::nullopt;
    return best->param();
  }

 private:
  QELposition point_;
  QELunit_vector normal_;
  var_blend_spl_sur const& swept_;
  CVEC defining_;
  FVAL value_;
};

class terminator_search {
 public:
  terminator_search(ATTRIB_VAR_BLEND& att, EDGE const* edge)
      : att_(att), swept_(*att.blend_splsur()), edge_(edge), path_(edge->oriented_curve()) {}

  // At that end of the edge; `low_end` says which end of the legal range it is.
  std::optional<v_bl_contacts> at_end(blend_end end, bool low_end) const {
    double const guess = end == at_start ? edge_->start_param() : edge_->end_param();
    QELposition foot;
    double const t = path_->point_perp(end == at_start ? edge_->start_pos() : edge_->end_pos(), foot, NULL_REF, guess);
    std::optional<contact_pair> const contacts = tangent_contacts(foot, t);
    if (!contacts) return std::nullopt;

    SSI marcher(contacts->left.bsf(), contacts->right.bsf(),
                get_face_box(att_.left_face()) | get_face_box(att_.right_face()), -1.0, QELresabs);
    marcher.fval().overwrite_svecs(contacts->left.uv(), contacts->right.uv());
    SSI_FVAL const* const touch = complete_terminator(marcher.fval());
    // The refinement may slide to another place where the surfaces touch, which would not be this
    // end of the edge.
    if (!touch || !same_point(touch->svec(0).P(), foot)) return std::nullopt;
    return slice_through(*touch, low_end);
  }

 private:
  struct contact_pair {
    SVEC left;
    SVEC right;
  };

  SVEC support_at(blend_side side, QELposition const& foot, double t) const {
    SVEC point = swept_.support(index_of(side)).svec();
    COEDGE const* const coedge = side_coedge(edge_, side);
    // The coedge on the right runs against the edge, so its parameter curve is read at the negated
    // parameter. The point only has to be near, as relax then brings it to the foot.
    if (coedge->geometry()) point.overwrite(coedge->geometry()->equation().eval_position(side == left_side ? t : -t));
    point.relax(foot);
    return point;
  }

  // Where the supports have one normal.
  std::optional<contact_pair> tangent_contacts(QELposition const& foot, double t) const {
    contact_pair const found{support_at(left_side, foot, t), support_at(right_side, foot, t)};
    if (!found.left.has_params() || !found.right.has_params()) return std::nullopt;
    QELunit_vector const left = found.left.N(), right = found.right.N();
    show_at_break(normals_break, [&](RenderingObject* drawing) {
      if (!drawing) return;
      drawing->draw_label(found.left.P(), "Left");
      show_vector(found.left.P(), left, YELLOW, drawing);
      drawing->draw_label(found.right.P(), "Right");
      show_vector(found.right.P(), right, YELLOW, drawing);
    });
    // A zero normal, as at a singular point, would pass the cross product test, so it is ruled out
    // first. Normals that point in opposite directions are accepted as well.
    if (left.len_sq() == 0.0 || right.len_sq() == 0.0 || cross(left, right).len() >= QELresnor) return std::nullopt;
    return found;
  }

  std::optional<v_bl_contacts> slice_through(SSI_FVAL const& touch, bool low_end) const {
    curve const& defining = swept_.def_curve();
    VBL_POINTY_END_FN section_plane(touch.svec(0).P(), touch.svec(0).N(), swept_);
    std::optional<double> v = section_plane.solve(defining.foot_param(touch.P()));
    if (!v) return std::nullopt;
    *v = reduce_to_range(defining.param_range(), defining.param_period(), *v);
    // A root outside a curve that does not repeat is no end of this blend. The test comes before
    // the legal range is touched, so a failure here leaves the surface as it was.
    if (!(defining.param_range() >> *v)) return std::nullopt;
    swept_.update_legal_range(*v, end_from_flag(low_end));
    return pinched_slice(swept_, *v, touch.svec(0), touch.svec(1));
  }

  ATTRIB_VAR_BLEND& att_;
  var_blend_spl_sur& swept_;
  EDGE const* edge_;
  std::unique_ptr<curve> path_;
};

bool between_own_faces(ATTRIB_VAR_BLEND& att, EDGE const* edge) {
  COEDGE const *const left = side_coedge(edge, left_side), *const right = side_coedge(edge, right_side);
  return left && right && left->face() == att.left_face() && right->face() == att.right_face();
}

}  // namespace

blend_terminators bl_find_terminator(ATTRIB_VAR_BLEND* att) {
  EDGE const* const edge = att->blended_edge();
  var_blend_spl_sur const* const swept = att->blend_splsur();
  if (!edge || !edge->geometry() || !swept || !between_own_faces(*att, edge)) return {};
  if (!swept->left_support().get_surface() || !swept->right_support().get_surface()) return {};
  terminator_search const search(*att, edge);
  // Decides to which end of the blend the start of the edge belongs. For a reversed blend with the
  // version switch off, it fills found.end and bounds the legal range from above; otherwise it
  // fills found.start and bounds it from below.
  bool const low_first = pointy_ends_follow_convexity_and_sense() || !att->reversed();
  blend_terminators found;
  (low_first ? found.start : found.end) = search.at_end(at_start, low_first);
  // An edge that closes on itself has a single vertex, which has just been searched.
  if (edge->start() != edge->end()) (low_first ? found.end : found.start) = search.at_end(at_end, !low_first);
  return found;
}

}  // namespace qel
