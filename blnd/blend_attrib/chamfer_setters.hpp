// Marking edges and faces with constant chamfers. Nothing is built until the blends are fixed.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ENTITY;
class ENTITY_LIST;
class FACE;
class plane;

// Marks the edges, replacing their face-face blends. Left and right are those of the first listed edge of each chain.
// Raises BL_ON_SH_BNDRY or BL_SETBACK_TOO_LARGE.
void set_const_chamfers(ENTITY_LIST const& edges, double left_range, double right_range, double start_setback = 0.0,
                        double end_setback = 0.0, double start_setback_diff = 0.0, double end_setback_diff = 0.0,
                        bool start_setback_diff_set = true, bool end_setback_diff_set = true,
                        double start_stop_angle = 0.0, double end_stop_angle = 0.0);

// Marks one entity, replacing its blends of every kind.
void set_const_chamfer(ENTITY* entity, double left_range, double right_range);

// Declares an existing face to be a chamfer between two supports; the ranges are in the body's own coordinates. False,
// with nothing changed, when an argument is missing, or the face is to rest on itself.
bool set_exp_const_chamfer(FACE* face, FACE* left_face, FACE* right_face, opt_ref<double const> left_range,
                           opt_ref<double const> right_range, opt_ref<bool const> convex,
                           opt_ref<plane const> mid_plane);

// Turns the surface of a reversed face over, so that the face is forward with the same outside.
void give_forward_sense(FACE* face);

}  // namespace qel
