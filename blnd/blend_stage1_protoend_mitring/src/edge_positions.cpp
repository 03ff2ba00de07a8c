// Where both blends rest on one face, their mitre ends where the springs cross. Here an edge parts the two supports,
// and the springs come to it at different points. The face that is left between them has to be closed as well.
#include "blnd/blend_stage1_protoend_mitring/src/edge_positions.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_stage1_proto/remote_intervals.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/side_caps.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/coedge_surface_intersection.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Two blended edges and two laterals: four_edge_error strikes out the blended pair and tests what
// remains.
constexpr int edges_at_mixed_vertex = 4;
constexpr double refit_fraction = 0.1;  // Of QELresabs.

// Why two blends of different width cannot be mitred between a convex and a concave edge.
int four_edge_error(mitre_site const& site) {
  std::vector<EDGE*> laterals = edges_around(site.vertex);
  if (laterals.size() != edges_at_mixed_vertex) return BL_INTERNAL_ERR;
  for (mitre_role const role : mitre_roles) std::erase(laterals, site.blended_edge(role));
  for (EDGE const* lateral : laterals) {
    for (mitre_role const role : mitre_roles) {
      if (parallel(edge_dir_at(lateral, site.vertex), edge_dir_at(site.blended_edge(role), site.vertex))) {
        return BL_SMOOTH_LATERAL;
      }
    }
  }
  return BL_FOUR_ED_MXD;
}

[[noreturn]] void raise_four_edge_error(int code) {
  if (code == BL_FOUR_ED_MXD) bl_sys_error(code);
  sys_error(code);
}

// The same stretch of curve over another range of parameters.
std::unique_ptr<curve> reparametrised(curve const& path, QELinterval const& range) {
  auto const sample = [&path](double t, int side, QELposition& point, QELvector& derivative) {
    path.eval(t, point, derivative, NULL_REF, side);
  };
  // The result has to be an intcurve, because its range is going to be changed. An intcurve is
  // copied; another curve is fitted over its present range, so it must be limited beforehand.
  auto result = is_intcurve(&path)
                    ? std::make_unique<intcurve>(as<intcurve>(path))
                    : std::make_unique<intcurve>(bs3_curve_fit(sample, path.param_range(), refit_fraction * QELresabs));
  result->reparam(range.start_pt(), range.end_pt());
  return result;
}

// Where the two supports on one side of a mitre meet in an edge, one spring comes to it nearer the vertex:
//
//                     o vertex
//                     |
//     nearer          |
//     spring --- P -- N
//                 \   |
//          capping \  | lateral edge
//             edge  \ |
//                    \|
//                     F --- further spring
//                     |
//
// The cross curve of the mitre ends at P, where the nearer spring meets the further blend. If the lateral edge has the
// blends' convexity, the spring is cut back from its corner N to P; otherwise it goes on beyond N.
class lateral_edge_end {
 public:
  // `univex_` is a working copy: cross_further_blend may clear it for this search, while
  // `same_cvxty` in the side stays as it was.
  lateral_edge_end(mitre_site const& site, mitre_side& side) : site_(site), side_(side), univex_(side.same_cvxty) {}

  bool find() {
    bool const found = find_end();
    // Each sheet's capping face has its corner where the other one has its own.
    if (corners_) {
      nearer().cap_pos = corners_->further;
      further().cap_pos = corners_->nearer;
    }
    return found;
  }

 private:
  struct corner_positions {
    QELposition nearer;
    QELposition further;
  };

  bool find_end() {
    QEL_TRACE(blend1_module_header, 30, "\nFinding intersection of spring curves with intervening edge.");
    side_.tol = QELresabs;
    // The lateral edge has to be known before the springs can be compared along it. That
    // comparison sets `side_.nearer`, on which nearer() and further() depend in everything that
    // follows.
    find_lateral_edge();
    if (!lateral_->edge()->geometry()) return false;
    bool const same_point = compare_springs();
    if (same_point) return end_at_common_corner();

    int refusal = 0;
    // A mixed vertex without a smooth lateral edge is refused at once. With a smooth one the code
    // is only kept in `refusal`; the search goes on, and the error is raised if no crossing or
    // capping curve comes of it.
    if (site_.four_edge_mixed || site_.smooth_lateral) {
      QEL_TRACE(blend1_module_header, 30, "\nFour-edge mixed cvxty mitre. Too complex.");
      refusal = four_edge_error(site_);
      if (!site_.smooth_lateral) raise_four_edge_error(refusal);
    }
    if (cross_further_blend()) {
      if (tolerant_corners_) return end_between_tolerant_corners();
      if (make_records()) return true;
    }
    QEL_TRACE(blend1_module_header, 10,
              "\nFailed to find intersection of closest blend spring curve with furthest blend face.");
    if (refusal) raise_four_edge_error(refusal);
    return false;
  }

  intercept const& intercept_of(mitre_role role) const { return site_.intercept_of(role, side_); }
  mitre_flank& nearer() const { return side_.flanks[side_.nearer]; }
  mitre_flank& further() const { return side_.flanks[opposite(side_.nearer)]; }
  FACE* further_face() const { return further().spring->face(); }
  surface const& further_surface() const { return further_face()->geometry()->equation(); }
  FACE* nearer_support() const { return on_support_[side_.nearer]->face(); }
  curve const& lateral_curve() const { return lateral_->edge()->geometry()->equation(); }
  // Edge and curve parameters have opposite signs on a reversed edge: 3 on the edge is -3 on the
  // curve.
  double lateral_curve_param(mitre_role role) const {
    return lateral_->edge()->sense() == REVERSED ? -intercept_of(role).edge_par : intercept_of(role).edge_par;
  }
  // Whether the further face's loop runs from its corner to the cross curve.
  bool capping_leaves_corner() const { return nearer().corner_end == at_start; }

  // ---- The two springs on the lateral edge

  void find_lateral_edge() {
    // The arriving coedge ends at the vertex, so its successor in the loop leaves it along the
    // lateral edge.
    mitre_role const arriving = side_.which == left_side ? this_blend : other_blend;
    for (mitre_role const role : mitre_roles) on_support_[role] = side_.flanks[role].edge_coedge;
    lateral_ = on_support_[arriving]->next();

    on_coedges_ = std::ranges::all_of(mitre_roles, [this](mitre_role role) {
      COEDGE const* coedge = support_side_coedge(intercept_of(role));
      return coedge && coedge->partner() &&
             (springs_may_end_at_a_vertex_of_the_lateral_edge() || intercept_of(role).si_rel == si_on_edge);
    });
    if (!on_coedges_ || !lateral_edges_are_where_both_springs_end()) return;
    // The springs may end on other coedges than those first assumed. The supports then follow the
    // springs, but the lateral edge follows only if both end on one edge; otherwise it stays where
    // it was.
    for (mitre_role const role : mitre_roles) on_support_[role] = support_side_coedge(intercept_of(role));
    if (on_support_[this_blend]->edge() == on_support_[other_blend]->edge()) lateral_ = on_support_[arriving];
  }

  // Decides which is nearer the vertex, and answers whether they meet the edge in one point.
  bool compare_springs() {
    VERTEX const *const own = side_.flanks[this_blend].corner(), *const other = side_.flanks[other_blend].corner();
    double const gap = distance(own->position(), other->position());
    // At least one vertex must be tolerant and the two tolerances must bridge the gap. With
    // tolerances 0.01 and 0.02 a gap of 0.025 qualifies, since it is below 0.03.
    tolerant_corners_ =
        (is_TVERTEX(own) || is_TVERTEX(other)) && gap < own->get_tolerance() + other->get_tolerance() + QELresmch;
    if (tolerant_corners_ && mitres_are_as_tolerant_as_their_corners()) {
      side_.tol = std::max({side_.tol, own->get_tolerance(), other->get_tolerance()});
    }
    // Parameters on two different edges cannot be compared, so there the order of the coedges
    // settles which spring is nearer, and the points count as different.
    if (order_by_adjacent_edges()) return false;

    double const this_par = intercept_of(this_blend).edge_par, other_par = intercept_of(other_blend).edge_par;
    // The lateral coedge leaves the vertex, so on a forward one the smaller parameter is nearer
    // and on a reversed one the larger. With 1 for this blend and 3 for the other, forward gives
    // this blend and reversed the other.
    side_.nearer = (other_par > this_par) == (lateral_->sense() == FORWARD) ? this_blend : other_blend;
    double const speed = lateral_curve().eval_deriv_len(lateral_curve_param(this_blend));
    // The parameter gap becomes a length when multiplied by the speed: at speed 10 it must be
    // below a tenth of QELresabs. A vanishing speed is replaced by 1, which avoids dividing by it.
    bool const same =
        std::fabs(this_par - other_par) < QELresabs / (speed > QELresnor ? speed : 1.0) || gap < QELresabs;
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nSpring curves intersect intervening edge at ",
                    same ? "same point." : "different points.", "\nthis_par : ", this_par, " other_par : ", other_par,
                    "\n", own->position(), " ", other->position(), side_.nearer == this_blend ? "\nThis" : "\nOther",
                    " spring curve is nearer to vertex");
    return same;
  }

  // For a lateral edge in two pieces, with one spring on each.
  bool order_by_adjacent_edges() {
    if (!on_coedges_ || !lateral_edges_may_be_in_two_pieces()) return false;
    COEDGE const* own = support_side_coedge(intercept_of(this_blend));
    COEDGE const* other = support_side_coedge(intercept_of(other_blend));
    // The pieces are neighbours if the partner of one coedge comes directly after or before the
    // other coedge. If not, nothing is decided here and compare_springs goes on to the parameters.
    bool const follows = own->partner() == other->next() || other->partner() == own->next();
    bool const precedes = own->partner() == other->previous() || other->partner() == own->previous();
    if (!follows && !precedes) return false;
    side_.nearer = follows == (side_.which == left_side) ? this_blend : other_blend;
    return true;
  }

  bool end_at_common_corner() {
    side_.pos = nearer().corner_end == at_start ? nearer().spring->start_pos() : nearer().spring->end_pos();
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nposition is ", side_.pos);
    QELposition foot;
    lateral_curve().point_perp(side_.pos, foot);
    if (distance(foot, side_.pos) > std::max(QELresabs, lateral_->get_tolerance())) return false;
    corners_ = {side_.pos, side_.pos};
    return true;
  }

  // ---- The end of the cross curve

  bool cross_further_blend() {
    corners_ = {nearer().corner()->position(), further().corner()->position()};
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nClosest outer position set to ", corners_->nearer,
                    "\nFurthest outer position set to ", corners_->further,
                    "\nIntersecting spring curve of closest blend face with furthest blend face.");
    // Beside a tolerant edge a spring may stop short of the further blend, although it should be cut back.
    bool const may_stop_short = univex_ && springs_run_on_past_tolerant_edges() && is_TEDGE(lateral_->edge());
    // The extension of the spring is searched where the convexities differ or the spring may have
    // stopped short. A crossing found there clears `univex_`, so that the spring is continued and
    // not cut back. Without one, a spring of the same convexity is searched along its own length.
    if (!univex_ || may_stop_short) {
      crossing_ = crossing_on(stretch_beyond(nearer().spring, nearer().corner_end));
      if (crossing_) univex_ = false;
    }
    if (univex_) crossing_ = crossing_on(coedge_stretch::on_coedge);
    if (!crossing_) return false;
    side_.pos = crossing_->int_point;
    return side_.pos != corners_->further;
  }

  curve_surf_list crossing_on(coedge_stretch wanted) {
    return int_from_coedge_sur(nearer().spring, &further_surface(), wanted, corners_->nearer);
  }

  bool end_between_tolerant_corners() {
    QEL_TRACE(blend1_module_header, 30, " tolerant mitring case");
    if (crossing_->fuzzy) {
      QELinterval const band(crossing_->low_param, crossing_->high_param);
      QELposition foot;
      // A fuzzy crossing is known only as a band of parameters. The point of the spring closest to
      // the middle between the corners replaces it, provided that it falls within the band.
      double const t = nearer().spring->oriented_curve()->point_perp(
          interpolate(0.5, corners_->nearer, corners_->further), foot, NULL_REF, band.mid_pt());
      if (band >> t) side_.pos = foot;
    }
    for (mitre_flank const& flank : side_.flanks) {
      VERTEX const* corner = flank.corner();
      if (!same_point(side_.pos, corner->position(), corner->get_tolerance() + QELresmch)) return false;
    }
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nFound intersection at position ", side_.pos);
    corners_ = {side_.pos, side_.pos};
    return true;
  }

  // ---- The edges from there to the two corners

  enum class lateral_contact { clear, within_tolerance, exact };

  bool make_records() {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nFound intersection at position ", side_.pos);
    double tol = QELresabs;
    lateral_contact const contact =
        side_caps_may_lie_on_the_lateral_edge() ? meet_lateral_edge(tol) : lateral_contact::clear;
    bool const on_edge = contact == lateral_contact::exact;
    // An exact contact lets the lateral edge serve as the capping curve, at once if
    // lies_on_further_blend() agrees, or else as a fallback when the intersection with the support
    // yields nothing.
    surf_surf_list capping = on_edge && lies_on_further_blend() ? capping_on_lateral_edge() : capping_on_support();
    if (!capping && on_edge) capping = capping_on_lateral_edge();
    if (!capping) return false;

    bool const tolerant = contact == lateral_contact::within_tolerance;
    // Within tolerance the record takes over the lateral curve, and `true_path` keeps the
    // intersection curve, which is then handed over in two copies. In the other cases it is null.
    std::unique_ptr<curve> const true_path = tolerant ? lay_on_lateral_edge(*capping) : nullptr;
    further().tsi = std::make_unique<tolerant_surf_surf_int>(std::move(capping), copy_curve(true_path.get()),
                                                             copy_curve(true_path.get()), tol, tolerant);
    if (!univex_ || !side_.move_corner) {
      QEL_TRACE(blend1_module_header, 30, "\nMixed convexity blend.");
      // Only an end clear of the lateral edge leaves a gap between corner and mitre that the
      // spring has to bridge.
      if (contact == lateral_contact::clear) continue_nearer_spring();
    } else if (!mitre_corners_wait_for_the_cross_curve()) {
      cut_back_nearer_spring();
    }
    QEL_TRACE(blend1_module_header, 30, "\nFound intersection curve.");
    return true;
  }

  // A spring that leaves the lateral edge at a small angle blurs the place where it does.
  lateral_contact meet_lateral_edge(double& tol) {
    double const t = lateral_curve().param(side_.pos, lateral_curve_param(side_.nearer));
    QELposition const foot = lateral_curve().eval_position(t);
    QELunit_vector const along_spring = nearer().spring->oriented_curve()->eval_direction(crossing_->param);
    double const sine = cross(along_spring, lateral_curve().eval_direction(t)).len();
    // Curves that meet at a small angle separate slowly, so the tolerance grows by one over the
    // sine: a sine of 0.01 gives 100 times QELresabs. For practically parallel curves the division
    // is skipped and the tolerance stays as it came in.
    if (sine >= QELresmch) tol = std::max(QELresabs, QELresabs / sine);

    if (foot == side_.pos) return lateral_contact::exact;
    if (!same_point(foot, side_.pos, tol)) return lateral_contact::clear;
    // Moves the corner onto the lateral edge. The capping limits use it when `univex_` is false,
    // and find() passes it to the further sheet.
    corners_->nearer = foot;
    return lateral_contact::within_tolerance;
  }

  // Whether the lateral edge does so throughout, and not only to within the resolution. What is to end on the cap later
  // needs its true direction.
  bool lies_on_further_blend() const {
    if (!side_caps_keep_their_own_direction()) return true;
    // The edge passes if its direction is perpendicular to the normal of the blend, within
    // QELresnor, at both ends of the cap.
    bool const lies = std::ranges::all_of(std::array{corners_->further, side_.pos}, [&](QELposition const& point) {
      QELunit_vector const along = lateral_curve().eval_direction(lateral_curve().param(point));
      return std::fabs(dot(along, further_surface().find_foot(point).normal)) < QELresnor;
    });
    if (!lies) note_in_record(&run_record::caps_beside_edges);
    return lies || caps_on_nearby_edges::any();
  }

  // Limits a curve that runs with the further face's loop to the capping edge.
  QELinterval limit_to_capping_edge(curve& path) const {
    // limit_between takes the start first, so the order of the arguments follows the direction of
    // the loop. The curve must already run that way.
    double const at_corner = path.param(corners_->further),
                 at_mitre = path.param(univex_ ? side_.pos : corners_->nearer);
    return capping_leaves_corner() ? limit_between(path, at_corner, at_mitre)
                                   : limit_between(path, at_mitre, at_corner);
  }

  std::unique_ptr<curve> lateral_stretch() const {
    std::unique_ptr<curve> path = lateral_->oriented_curve();
    // The oriented curve runs away from the vertex, from the nearer corner to the further. It is
    // turned where the loop leaves the further corner, and before the limits are set, since
    // negation changes the parameters.
    if (capping_leaves_corner()) path->negate();
    limit_to_capping_edge(*path);
    return path;
  }

  void fit_pcurves(surf_surf_int& record, curve const& path) const {
    auto const image_on = [&path](surface const& shape) {
      return shape.parametric() ? std::make_unique<pcurve>(path, shape, QELresabs) : nullptr;
    };
    record.pcur1 = image_on(further_surface());
    record.pcur2 = image_on(nearer_support()->geometry()->equation());
  }

  surf_surf_list capping_on_lateral_edge() {
    QEL_TRACE(blend1_module_header, 30,
              "\nNear-tangent case. Capping edge/face is within resabs of intervening edge."
              "Making up curve from part of intervening edge for capping edge or face");
    auto record = std::make_unique<surf_surf_int>(lateral_stretch());
    fit_pcurves(*record, *record->cur);
    side_.move_corner = true;
    return record;
  }

  // Gives the record the curve of the lateral edge, and answers its own over the same parameters.
  std::unique_ptr<curve> lay_on_lateral_edge(surf_surf_int& record) const {
    std::unique_ptr<curve> lateral = lateral_stretch();
    QELinterval const range = lateral->param_range();
    limit_to_capping_edge(*record.cur);
    // The record's own curve gets the parameters of the lateral stretch, so that the start, the
    // end and both pcurves serve either curve. The pcurves are fitted to the intersection curve,
    // before the lateral one takes its place.
    std::unique_ptr<curve> own = reparametrised(*record.cur, range);
    fit_pcurves(record, *own);
    record.cur = std::move(lateral);
    record.start_param = range.start_pt();
    record.end_param = range.end_pt();
    return own;
  }

  surf_surf_list capping_on_support() {
    QEL_TRACE(blend1_module_header, 30,
              "\nIntersecting furthest blend face with closest support face to find capping curve.");
    FACE* const face = nearer_support();
    std::unique_ptr<surface> const support = outward_surface(face);
    surf_surf_list found = capping_on(*support);
    if (found || !is_spline(support.get())) return found;

    QEL_TRACE(blend1_module_header, 30, "\nFailed to find intersection. Extending support face and re-intersecting.");
    // The reach is twice the length from the further corner to the mitre: for a length of 3 it is
    // 6.
    double const reach = 2.0 * distance(corners_->further, side_.pos);
    auto const extended = blend_new_extend_spline(as<spline>(*support), corners_->further, reach);
    found = extended ? capping_on(*extended) : nullptr;
    if (!found) return nullptr;

    // The face receives the extended surface only once a curve has been found on it, so a failed
    // attempt leaves the face alone.
    adopt_extended_surface(face, *extended, further_face());
    return found;
  }

  surf_surf_list capping_on(surface const& support) {
    bool const blurred = blurred_crossings_are_sought_along_the_spring() && crossing_->fuzzy;
    double from_param = 0.0, to_param = 0.0;
    // Two settled ends allow a direct search through both positions. Where the crossing is
    // blurred, or the cap is to end on the spring, only the further corner is given as fixed and
    // the other end is sought along the spring.
    if (!side_caps_end_on_the_spring() && !blurred) {
      QELposition const& from = capping_leaves_corner() ? corners_->further : side_.pos;
      QELposition const& to = capping_leaves_corner() ? side_.pos : corners_->further;
      surf_surf_list found = cur_from_sur_sur_thru_pnt(&further_surface(), &support, from, to, side_.pos,
                                                       site_.body_box, from_param, to_param);
      side_.move_corner = found != nullptr;
      return found;
    }
    double spring_param = 0.0;
    surf_surf_list found = bl_mitre_find_sidecap_curve(&further_surface(), &support, further().spring, nearer().spring,
                                                       corners_->further, site_.body_box, blurred, side_.pos,
                                                       spring_param, from_param, to_param, sidecap_tolerance());
    if (!found) return nullptr;
    // The corner moves only if the end is within the spring's present range; beyond it there is
    // nothing to cut back.
    side_.move_corner = nearer().spring->param_range() >> spring_param;
    if (!capping_leaves_corner()) bl_reverse_ssi(found.get());
    return found;
  }

  double sidecap_tolerance() const {
    if (mitres_are_as_tolerant_as_their_lateral_edge())
      return is_TEDGE(lateral_->edge()) ? lateral_->get_tolerance() : QELresabs;
    return is_TVERTEX(site_.vertex) ? 2.0 * site_.vertex->get_tolerance() : QELresabs;
  }

  void cut_back_nearer_spring() {
    QEL_TRACE(blend1_module_header, 30, "\nMoving segend sheet corner for same convexity blend.");
    if (distance(nearer().corner()->position(), side_.pos) <= QELresabs) return;
    corner_move const moved =
        move_sheet_corner(site_.blends[side_.nearer].section, nearer().corner_end == at_start,
                          site_.section_left(side_.nearer, side_) ? left_side : right_side, side_.pos);
    // Moving the corner can remove the whole edge. The pointer is then cleared so that nothing
    // uses the spring again, and the cut therefore comes after the capping curve, which still
    // needs it.
    if (moved == corner_edge_removed) nearer().spring = nullptr;
  }

  void continue_nearer_spring() {
    QEL_TRACE(blend1_module_header, 30, "\nUsing spring curve to make up curve for capping face.");
    mitre_flank& flank = nearer();
    std::unique_ptr<curve> path = flank.spring->oriented_curve();
    // The limits have to go first, because the mitre may lie beyond the end of the spring.
    path->unlimit();
    double const at_corner = flank.corner_end == at_start ? flank.spring->start_param() : flank.spring->end_param();
    double const at_mitre = path->param(side_.pos, at_corner);
    // The piece joins the spring at the corner and runs the same way. A spring from 0 to 5 with
    // its corner at 5 and the mitre at 7 gives 5 to 7; with the corner at 0 and the mitre at -2 it
    // gives -2 to 0.
    flank.corner_end == at_start ? limit_between(*path, at_mitre, at_corner)
                                 : limit_between(*path, at_corner, at_mitre);
    flank.tsi = std::make_unique<tolerant_surf_surf_int>(std::make_unique<surf_surf_int>(std::move(path)), nullptr,
                                                         nullptr, QELresabs, false);
    flank.pcurve = flank.spring->geometry();
  }

  mitre_site const& site_;
  mitre_side& side_;
  bool univex_;
  COEDGE* lateral_ = nullptr;  // Leaving the vertex.
  COEDGE* on_support_[2] = {};
  bool on_coedges_ = false;
  bool tolerant_corners_ = false;
  // Empty until the springs prove to share a point or their crossing is sought, so find() can tell
  // whether there is anything to hand on.
  std::optional<corner_positions> corners_;
  curve_surf_list crossing_;  // Of the nearer spring with the further blend.
};

}  // namespace

bool find_int_edge_pos(mitre_site const& site, mitre_side& side) { return lateral_edge_end(site, side).find(); }

}  // namespace qel
