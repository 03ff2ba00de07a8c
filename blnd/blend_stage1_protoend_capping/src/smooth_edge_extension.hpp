// Where the boundary of a cap face reaches a smooth edge of the blank, that edge is prolonged to the blend face, and
// the cap goes on over the face beyond it, on a new int sheet.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"

namespace qel {

// For a crossing with the state's second face: gives the smooth coedge there and the one after it round the vertex.
bool cap_needs_smooth_edge_extension(face_face_int const* crossing, int_state const* state, COEDGE*& smooth,
                                     COEDGE*& following);

// The edge's curve, made longer in that direction of its parameter; null when it cannot be.
std::unique_ptr<curve> cap_extend_smooth_edge(EDGE const* edge, cap_direction direction);

// Where the curve next meets the blend. False when it does not, or does so on a spring.
bool cap_find_closestpt_on_tool(cap_info const* info, curve const& path, cap_direction direction,
                                QELposition const& from, QELposition& reached);

// A spur at the tip of `preceding`; or without one the only loop of the face, running against `twin`.
COEDGE* cap_build_smooth_edge_extension(QELposition const& from, QELposition const& to, FACE* face, curve const& path,
                                        cap_direction direction, COEDGE* preceding, COEDGE const* twin);

// Whether both are splines with one definition. Either may be null.
bool cap_same_spl_sur(surface const* first, surface const* second);

// All of the above, for a state that has built its edge. Null, with nothing changed, when it does not apply.
cap_state_ptr cap_continue_over_smooth_edge(int_state* state, face_face_int const* second_end,
                                            QELposition const& end_point, double end_tolerance);

}  // namespace qel
