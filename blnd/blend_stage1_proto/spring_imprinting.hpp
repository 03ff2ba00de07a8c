// The two supports of a face-face blend, and the contacts of their springs.
#pragma once

#include <memory>

#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ffblend_geom;
class point_cur;
class segend;

// The left support, which holds the right one; null when there is no spring to follow. The sections may be null.
std::unique_ptr<support_face> make_support_faces(ATTRIB_FFBLEND* att, ffblend_geom const* geom, segend const* start,
                                                 segend const* end);

// A spring that is a point takes its range from the other.
void set_spring_info(support_face* support, point_cur const& spring, bool reversed, point_cur const& other_spring);

void imprint_support(support_face* support, ATTRIB_FFBLEND* att, blend_side side, bl_end_condition start_cond,
                     bl_end_condition end_cond, support_face* other_support);

// Adds the contacts with the faces beyond the edge's open ends, where these go on past their own boundaries.
void imprint_far_faces(support_face* support, ATTRIB_FFBLEND* att, blend_side side, bl_end_condition start_cond,
                       bl_end_condition end_cond, support_face* other_support);

// Null when the blend surface knows its own spine.
std::unique_ptr<bl_point_curve> make_spine_point_curve(ffblend_geom const* geom);

// Whether the edge's forward coedge lies in `left`, and its partner in `right`.
bool edge_lies_between(EDGE const* edge, FACE const* left, FACE const* right);

}  // namespace qel
