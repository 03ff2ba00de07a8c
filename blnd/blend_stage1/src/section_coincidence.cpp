/*
 * Compares the end sections of two blend segments and completes the spine data of a section. Two
 * sections either coincide, within a tolerance, or lie a small gap apart that the crease between
 * the faces can account for. Both comparisons look up the cross segment of each section, to refuse
 * pairs that cannot be stitched. The spine data comes from that cross segment too or, failing
 * that, from the section's own intercepts.
 */
#include "blnd/blend_stage1/section_coincidence.hpp"

#include <algorithm>

#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_stage1_proto/stitchability.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Left is compared with left and right with right, so both ends must be close for the gap to be
// small.
double widest_gap(segend const& a, segend const& b) {
  return std::max(distance(get_incpt_pos(a.left_intercept), get_incpt_pos(b.left_intercept)),
                  distance(get_incpt_pos(a.right_intercept), get_incpt_pos(b.right_intercept)));
}

// For a section that is not part of the sheet yet.
COEDGE const* cross_coedge_on(FACE const* proto_face, segend const& section) {
  support_entity *left = nullptr, *right = nullptr;
  if (!proto_face || !bl_find_blend_supports(proto_face, left, right)) return nullptr;
  blend_int *on_left = nullptr, *on_right = nullptr;
  find_blend_int_pair(section.left_intercept.pos, left, section.right_intercept.pos, right, nullptr, on_left, on_right,
                      /*match_second=*/false, /*force=*/true);
  if (!on_left || !on_right) return nullptr;
  COEDGE *into_left = nullptr, *from_left = nullptr, *into_right = nullptr, *from_right = nullptr;
  find_blend_ints_in_face(on_left, on_right, proto_face->shell(), into_left, from_left, into_right, from_right);
  if (!into_left || !into_right) return nullptr;
  // If the coedge into the right point directly follows the one into the left point, it runs from
  // left to right and is the cross coedge. Otherwise the section is taken to run the other way,
  // and the coedge into the left point is it.
  return into_right == into_left->next() ? into_right : into_left;
}

// Without a 3D curve of the coedge's own the point itself comes back, so that it adds no gap.
QELposition foot_on_own_curve(TCOEDGE const* coedge, QELposition const& point, double edge_param) {
  QELposition foot = point;
  if (coedge && coedge->get_3D_curve()) {
    coedge->get_3D_curve()->equation().point_perp(point, foot, NULL_REF, by_sense_of(coedge, edge_param));
  }
  return foot;
}

}  // namespace

QELposition get_incpt_pos(intercept const& icpt) { return icpt.sheet_pos(); }

// A section already in the sheet is found by its sheet coedges, whose partner carries the
// attribute; one that is not yet there is sought on the segment's proto face. A segment that is
// not a cross one counts as none.
ATT_BL_SEG* bl_cross_from_segend(segend const* section, ffsegment* segment) {
  if (!section) return nullptr;
  COEDGE const* left = section->left_intercept.sheet_coed;
  COEDGE const* right = section->right_intercept.sheet_coed;
  ATT_BL_SEG* found =
      find_seg_attrib(left && right ? (left == right->next() ? right : left)->partner()
                                    : cross_coedge_on(segment ? segment->sheet_face : nullptr, *section));
  return found && found->cross() ? found : nullptr;
}

// Either test is enough: close end points, or close spine parameters. As the comparison is strict,
// a `spine_par_tol` of 0 turns the second off.
bool segends_coincident(segend const* a, segend const* b, ffsegment* segment_of_a, ffsegment* segment_of_b,
                        double spine_par_tol) {
  if (!a || !b) return false;
  double tolerance = QELresabs;
  if (coincident_sections_can_be_stitched()) {
    ATT_BL_SEG* cross_a = bl_cross_from_segend(a, segment_of_a);
    ATT_BL_SEG* cross_b = bl_cross_from_segend(b, segment_of_b);
    // Two sections may share one cross segment, which then needs no stitching. Where either has
    // none, there is nothing to refuse.
    if (cross_a && cross_b && cross_a != cross_b && !stitchable_coedges(cross_a, cross_b)) return false;
    // The mean tolerance of the looser side: with 0.002 and 0.004 on the left and 0.001 twice on
    // the right, it is 0.003.
    tolerance = 0.5 * std::max(a->left_intercept.tolerance + b->left_intercept.tolerance,
                               a->right_intercept.tolerance + b->right_intercept.tolerance);
  }
  return widest_gap(*a, *b) < tolerance || std::abs(a->spine_par - b->spine_par) < spine_par_tol;
}

bool segends_near_tangent(segend const* a, segend const* b, ffsegment* segment_of_a, ffsegment* segment_of_b) {
  constexpr double gap_allowance = 1.2;
  if (!a || !b) return false;
  bool bi_blend = false;
  if (near_tangent_blends_join_with_tolerance() && bl_tol_hot.on()) {
    ATT_BL_SEG* cross_a = bl_cross_from_segend(a, segment_of_a);
    ATT_BL_SEG* cross_b = bl_cross_from_segend(b, segment_of_b);
    if (cross_a && cross_b && !stitchable_coedges(cross_a, cross_b)) return false;
    bi_blend = cross_a && cross_b && near_tangent_biblend(cross_a, cross_b, true);
  }
  // One tolerant section, a hot count of 1 or a near tangent pair of cross segments is enough to
  // go on.
  if (!a->tolerant() && !b->tolerant() && bl_tol_hot.count() != 1 && !bi_blend) return false;

  double const apart = widest_gap(*a, *b);
  double const angle_limit = res_near_tangent.value();
  // The spine point of a serves only where a has one and b has not.
  double const radius = distance((b->spine_set || !a->spine_set ? b : a)->spine_pos, get_incpt_pos(a->left_intercept));
  // Sections that already coincide are not near tangent ones. The upper bound is the arc that the
  // limiting angle spans: at radius 10, a limit of 0.1 would allow a gap of 1.
  if (apart < QELresabs || apart > angle_limit * radius) return false;

  double angle = 0.0, gap = 0.0;
  // Angle and gap gather the worst of all four ends, so they must start at 0 and outlive the loop.
  for (intercept const* end : {&a->left_intercept, &a->right_intercept, &b->left_intercept, &b->right_intercept}) {
    if (!check_incpt(*end, angle, gap) || angle > angle_limit) return false;
  }
  // The gap must be explained by the crease: radius 10, angle 0.02 and edge gap 0.01 allow 1.2 *
  // 0.21 = 0.252, plus QELresabs.
  return bi_blend || apart <= gap_allowance * (radius * angle + gap) + QELresabs;
}

// Only raises the two maxima, and leaves them alone for a point inside a face. False for a point
// that is neither in the face nor on an edge.
bool check_incpt(intercept const& icpt, double& largest_angle, double& largest_gap) {
  if (icpt.si_rel != si_on_edge) return icpt.si_rel == si_in_face;
  pt_cvty_info const crease = compute_pt_cvty_info(icpt.coedge()->edge(), icpt.edge_par);
  largest_angle = std::max(largest_angle, std::abs(crease.angle()));
  auto const* coedge = entity_cast<TCOEDGE>(icpt.coedge());
  if (!coedge) return true;

  QELposition const point = get_incpt_pos(icpt);
  QELposition const on_partner = foot_on_own_curve(entity_cast<TCOEDGE>(coedge->partner()), point, icpt.edge_par);
  largest_gap = std::max(largest_gap, distance(point, on_partner));
  // Under this option the gap between the curves of both coedges counts as well, not just that
  // from the point to the partner's.
  if (intr_tol_intersection_control()) {
    largest_gap = std::max(largest_gap, distance(foot_on_own_curve(coedge, point, icpt.edge_par), on_partner));
  }
  return true;
}

bool segend::update_spine_info(ATT_BL_SEG const* cross_segment, bool at_start) {
  if (spine_set || !cross_segment || !cross_segment->cross() || cross_segment->cap() || !blend_edge) return spine_set;
  spine_pos = cross_segment->cross_spine_pos();
  ref_pos = cross_segment->cross_ref_pos();
  spine_par = cross_segment->start()->param();
  bool const from_left = cross_segment->support()->reversed;
  spine_dir = from_left ? -cross_segment->cross_dir() : cross_segment->cross_dir();
  // The two turns cancel the side out: the direction is that of the cross segment at the start and
  // its reverse at the end, whichever support it came from.
  if (from_left == at_start) spine_dir = -spine_dir;
  return spine_set = true;
}

bool segend::update_spine_info(bool convex, bool at_start, ffsegment* segment) {
  if (spine_set) return true;
  ATT_BL_SEG const* cross_segment = bl_cross_from_segend(this, segment);
  // The result is final here: a cap leaves the spine unset, without recourse to the intercepts
  // below.
  if (cross_segment && blend_edge) return update_spine_info(cross_segment, at_start);
  spine_pos = ref_pos = pos_from_segend(this);
  spine_dir = dir_from_segend(this, at_start, convex);
  spine_par = 0.0;
  return spine_set = true;
}

}  // namespace qel
