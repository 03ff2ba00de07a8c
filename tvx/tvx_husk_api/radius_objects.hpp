// Making the radius objects that say how the size of a variable blend changes along it.
//
// A law given by its ends or by parameters is stretched over the whole blend. Each call fails with API_FAILED when the
// values make no law.
#pragma once

#include <memory>
#include <span>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class CURVE;
class EDGE;
class ENTITY;
class OrvoOptions;

using radius_ptr = std::unique_ptr<var_radius>;

outcome api_make_radius_constant(double radius, radius_ptr& law, OrvoOptions* options = nullptr);
// The straight distance between the contacts of the ball.
outcome api_make_radius_fixed_width(double width, radius_ptr& law, OrvoOptions* options = nullptr);
outcome api_make_radius_two_ends(double start_radius, double end_radius, radius_ptr& law,
                                 OrvoOptions* options = nullptr);

// Through radii that are given at parameters or positions, in any order. The slopes, by the parameter, are those at the
// least and the greatest parameter. Round a closed edge, radii by parameters must end with the radius and the slope
// with which they start, so give them both slopes; positions need none there. Positions along an edge are in model
// space, and those along a curve in its own coordinates.
outcome api_make_radius_param_rads(std::span<double const> params, std::span<double const> radii, radius_ptr& law,
                                   OrvoOptions* options = nullptr);
outcome api_make_radius_param_rads_tan(std::span<double const> params, std::span<double const> radii,
                                       radius_end_slopes const& slopes, radius_ptr& law,
                                       OrvoOptions* options = nullptr);
outcome api_make_radius_pos_rads(EDGE* edge, std::span<QELposition const> positions, std::span<double const> radii,
                                 radius_ptr& law, radius_end_slopes const& slopes = {}, OrvoOptions* options = nullptr);
outcome api_make_radius_pos_rads(CURVE* calibration, std::span<QELposition const> positions,
                                 std::span<double const> radii, radius_ptr& law, radius_end_slopes const& slopes = {},
                                 OrvoOptions* options = nullptr);
// The x of the curve's points is the parameter, and the y the radius. It is made periodic, if that is wanted, unless
// the calibration curve is not.
outcome api_make_radius_spline_rad(bs3_curve_def const* points, radius_ptr& law, CURVE* calibration = nullptr,
                                   bool periodic = false, OrvoOptions* options = nullptr);

// The ball touches one of the faces along the holdline: an edge, which stands for the smooth chain through it, or a
// curve, which loses a use. It is in model space.
outcome api_make_radius_holdline(ENTITY* holdline, radius_ptr& law, OrvoOptions* options = nullptr);

// The offsets of a chamfer from its two faces, for a blend whose section is a rounded chamfer.
outcome api_make_radius_rnd_chamfer(double start_left_off, double end_left_off, double start_right_off,
                                    double end_right_off, radius_ptr& left, radius_ptr& right,
                                    OrvoOptions* options = nullptr);

// The half axes and the angle, in radians. At 0 the major axis lies along the reference face.
outcome api_make_radius_rot_ellipse(double maj_start, double maj_end, double min_start, double min_end,
                                    double start_angle, double end_angle, bool ref_face_left, radius_ptr& law,
                                    OrvoOptions* options = nullptr);

}  // namespace qel
