// Making the radius objects that say how the size of a variable blend changes along it.
//
// A law given by its ends or by parameters is stretched over the whole blend. Each call fails with API_FAILED when the
// values make no law.
#pragma once

#include <memory>
#include <span>

#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class CURVE;
class ENTITY;
class OrvoOptions;

using radius_ptr = std::unique_ptr<var_radius>;

outcome api_make_radius_constant(double radius, radius_ptr& law, OrvoOptions* options = nullptr);
// The straight distance between the contacts of the ball.
outcome api_make_radius_fixed_width(double width, radius_ptr& law, OrvoOptions* options = nullptr);
outcome api_make_radius_two_ends(double start_radius, double end_radius, radius_ptr& law,
                                 OrvoOptions* options = nullptr);

// The offsets of a chamfer from its two faces, for a blend whose section is a rounded chamfer.
outcome api_make_radius_rnd_chamfer(double start_left_off, double end_left_off, double start_right_off,
                                    double end_right_off, radius_ptr& left, radius_ptr& right,
                                    OrvoOptions* options = nullptr);

// The half axes and the angle, in radians. At 0 the major axis lies along the reference face.
outcome api_make_radius_rot_ellipse(double maj_start, double maj_end, double min_start, double min_end,
                                    double start_angle, double end_angle, bool ref_face_left, radius_ptr& law,
                                    OrvoOptions* options = nullptr);

}  // namespace qel
