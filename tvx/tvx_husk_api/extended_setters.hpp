// Marking edges with blends whose size is given by radius objects. api_fix_blends makes them.
#pragma once

#include <memory>

#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class CURVE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class OrvoOptions;

// The edges are one smooth chain, with its curve and its two ends as api_smooth_edges_to_curve gives them. The first
// law is that of the right side, the second that of the left; without a second one, both sides have the first. Without
// a section it is circular. The call takes the laws and the section whatever comes of it.
//
// A side edge takes the place of a face that the blend rests on; the flag says that it is met tangentially. A loft edge
// guides the blend. With the option blend_make_simple, a plain round is set where that is all that is asked for.
//
// Fails with BL_BLEND_NPER_RAD_FCN when the size does not close up on a single closed edge. With BL_WRONG_INPUT, naming
// an edge, when that is apart from the chain and the size follows a law.
outcome api_set_tvk_blends(ENTITY_LIST const& edges, std::unique_ptr<var_radius> first_radius,
                           std::unique_ptr<var_radius> second_radius = nullptr,
                           std::unique_ptr<var_cross_section> section = nullptr, CURVE* calibration_curve = nullptr,
                           EDGE* start_edge = nullptr, EDGE* end_edge = nullptr, ENTITY* first_side = nullptr,
                           ENTITY* second_side = nullptr, bool first_tangent = true, bool second_tangent = true,
                           double start_setback = 0.0, double end_setback = 0.0, EDGE* loft_edge = nullptr,
                           double start_setback_diff = 0.0, double end_setback_diff = 0.0,
                           bool start_setback_diff_set = true, bool end_setback_diff_set = true,
                           double start_stop_angle = 0.0, double end_stop_angle = 0.0, OrvoOptions* options = nullptr);

}  // namespace qel
