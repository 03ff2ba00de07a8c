// Shorthand for reading the boundary of a blend face from its segment attributes.
//
// The loop of a blend face runs with the blend along the right spring and against it along the left one. So a cross
// coedge that starts on the left support closes the start of the face, and one that starts on the right its end.
#pragma once

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace segment_kinds {

inline bool on_left(blend_int const* contact) { return contact->support()->reversed; }
inline bool starts_on_left(ATT_BL_SEG const* segment) { return on_left(segment->start()); }

// All are false for null. The first two say where the contacts lie; the other four exclude one another.
inline bool runs_across(ATT_BL_SEG const* segment) { return segment && segment->cross(); }
inline bool runs_along(ATT_BL_SEG const* segment) { return segment && segment->spring(); }
inline bool is_end_cap(ATT_BL_SEG const* segment) { return runs_across(segment) && segment->cap(); }
inline bool is_cross_edge(ATT_BL_SEG const* segment) { return runs_across(segment) && !segment->cap(); }
inline bool is_side_cap(ATT_BL_SEG const* segment) { return runs_along(segment) && segment->cap(); }
inline bool is_spring_edge(ATT_BL_SEG const* segment) { return runs_along(segment) && !segment->cap(); }

// Whether two successive segments lie on different springs, which so meet in a point.
inline bool is_pointy_corner(ATT_BL_SEG const* before, ATT_BL_SEG const* after) {
  return runs_along(before) && runs_along(after) && before->support() != after->support();
}

// The segment of a coedge that must have one.
inline ATT_BL_SEG* segment_of(COEDGE const* coedge) {
  ATT_BL_SEG* segment = find_seg_attrib(coedge);
  if (!segment) sys_error(BL_INTERNAL_ERR);
  return segment;
}

// The coedge behind this one. An edge made by a cut has four coedges, and the partner may then be the blend coedge
// across the cut.
inline COEDGE* back_coedge(COEDGE const* coedge) {
  COEDGE* partner = coedge->partner();
  return find_seg_attrib(partner) ? partner->partner()->partner() : partner;
}

inline bl_convexity convexity_of(bool convex) { return convex ? bl_convex : bl_concave; }

// The walks that change a loop as they go give up after this many steps.
inline constexpr int max_loop_steps = 1'000'000;

}  // namespace segment_kinds

}  // namespace qel
