/*
 * Helpers for the records of a spring: its contacts at a seam, the terminators of its intersection
 * line, the sides of its surfaces, and the trimming of its parameter curves. They share no state
 * and need no order among themselves.
 */
#include "blnd/blend_stage1_support/src/spring_records.hpp"

#include <array>
#include <cmath>

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Whether another spring coedge of the same sheet face adjoins that end, perhaps beyond a cross edge.
bool spring_goes_on(COEDGE const* coedge, blend_end end, FACE const* sheet_face) {
  COEDGE const* neighbour = end == at_end ? coedge->next() : coedge->previous();
  ATT_BL_SEG const* segment = find_seg_attrib(neighbour);
  // A cross edge at that end is stepped over through its partner to the coedge beyond.
  if (segment && segment->cross() && neighbour->partner()) {
    neighbour = end == at_end ? neighbour->partner()->previous() : neighbour->partner()->next();
    segment = find_seg_attrib(neighbour);
  }
  return segment && segment->spring() && neighbour->face() == sheet_face;
}

}  // namespace

blend_int const* contact_across_seam(support_entity const& support, double t) {
  bl_point_curve const& spring = *support.point_curve;
  if (!spring.periodic()) return nullptr;
  QELinterval const range = spring.param_range();
  // On a range from 0 to 6, a parameter near 0 looks up 6 and one near 6 looks up 0; elsewhere the
  // result is null.
  if (std::fabs(t - range.start_pt()) < spring.tolerance()) return support.lookup(range.end_pt());
  return std::fabs(t - range.end_pt()) < spring.tolerance() ? support.lookup(range.start_pt()) : nullptr;
}

surf_surf_term_ptr spring_terminator(COEDGE const* sheet_coedge, blend_end end, FACE const* sheet_face) {
  if (sheet_coedge->start() == sheet_coedge->end() || !spring_goes_on(sheet_coedge, end, sheet_face)) return nullptr;
  return make_handle<surf_surf_term>((end == at_end ? sheet_coedge->end() : sheet_coedge->start())->position());
}

void set_spring_relations(surf_surf_int& line, bl_convexity convexity, bool tangent) {
  line.int_type = tangent ? int_tangent : int_normal;
  if (convexity == bl_convexity_unknown) return;
  std::array const in_out{surf_inside, surf_outside};
  std::array const out_in{surf_outside, surf_inside};
  bool const convex = convexity == bl_convex;
  line.left_surf_rel = convex ? in_out : out_in;
  // Both sides agree for a tangent line and are opposite for a normal one. Convex and tangent
  // gives inside, outside on both; convex and normal gives outside, inside on the right.
  line.right_surf_rel = convex == tangent ? in_out : out_in;
}

void cut_to(pcurve& path, QELinterval const& range) {
  // A path from 0 to 5 cut to 3 to 8 keeps 3 to 5. Without overlap it is left whole.
  QELinterval const kept = path.periodic() ? range : range & path.param_range();
  if (kept.length() > 0.0) path.trim(kept);
}

}  // namespace qel
