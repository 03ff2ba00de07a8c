/*
 * Makes the radius laws that describe variable blends and hands them back through the caller's
 * radius_ptr. Each call gives api_frame separate steps: one that checks the arguments, one that
 * writes the journal entry and one that builds the law. The caller's pointer is assigned only in
 * the building step, where the new law replaces whatever it held.
 */
#include "tvx/tvx_husk_api/radius_objects.hpp"

#include <cmath>
#include <utility>

#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// Each size goes to the check with the name of its argument, in the order listed. The pairs hold
// bare pointers to the names, which is enough because the callers here pass string literals.
void check_sizes(std::initializer_list<std::pair<double, char const*>> sizes) {
  for (auto const& [size, name] : sizes) check_non_neg_length(size, name);
}

}  // namespace

// A constant radius has no type of its own here: it is a two-ended law with equal ends, so a
// radius of 2 becomes var_rad_two_ends(2, 2).
outcome api_make_radius_constant(double radius, radius_ptr& law, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_constant", options,
      [&] {
        check_sizes({{radius, "rad"}});
      },
      [&] { J_api_make_radius_constant(radius, options); },
      [&] { law = std::make_unique<var_rad_two_ends>(radius, radius); });
}

outcome api_make_radius_fixed_width(double width, radius_ptr& law, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_fixed_width", options,
      [&] {
        check_sizes({{width, "width"}});
      },
      [&] { J_api_make_radius_fixed_width(width, options); },
      [&] { law = std::make_unique<var_rad_fixed_width>(width); });
}

// The two ends are checked one by one and not against each other, so the law may grow or shrink: 1
// to 3 and 3 to 1 are both accepted.
outcome api_make_radius_two_ends(double start_radius, double end_radius, radius_ptr& law, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_two_ends", options,
      [&] {
        check_sizes({{start_radius, "start_rad"}, {end_radius, "end_rad"}});
      },
      [&] { J_api_make_radius_two_ends(start_radius, end_radius, options); },
      [&] { law = std::make_unique<var_rad_two_ends>(start_radius, end_radius); });
}

// Gives two separate laws, one for each side. The offsets are grouped by side and then by end, so
// 1, 2, 3, 4 makes a left law from 1 to 2 and a right law from 3 to 4.
outcome api_make_radius_rnd_chamfer(double start_left_off, double end_left_off, double start_right_off,
                                    double end_right_off, radius_ptr& left, radius_ptr& right, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_rnd_chamfer", options,
      [&] {
        check_sizes({{start_left_off, "start_left_off"},
                     {end_left_off, "end_left_off"},
                     {start_right_off, "start_right_off"},
                     {end_right_off, "end_right_off"}});
      },
      [&] { J_api_make_radius_rnd_chamfer(start_left_off, end_left_off, start_right_off, end_right_off, options); },
      [&] {
        left = std::make_unique<var_rad_two_ends>(start_left_off, end_left_off);
        right = std::make_unique<var_rad_two_ends>(start_right_off, end_right_off);
      });
}

outcome api_make_radius_rot_ellipse(double maj_start, double maj_end, double min_start, double min_end,
                                    double start_angle, double end_angle, bool ref_face_left, radius_ptr& law,
                                    OrvoOptions* options) {
  return api_frame(
      "api_make_radius_rot_ellipse", options,
      [&] {
        check_sizes({{maj_start, "maj_start"}, {maj_end, "maj_end"}, {min_start, "min_start"}, {min_end, "min_end"}});
        // An angle may have either sign, so it is kept out of the length check and refused only
        // when it is infinite or not a number.
        if (!std::isfinite(start_angle) || !std::isfinite(end_angle)) sys_error(API_OUT_OF_RANGE);
      },
      [&] {
        J_api_make_radius_rot_ellipse(maj_start, maj_end, min_start, min_end, start_angle, end_angle, ref_face_left,
                                      options);
      },
      [&] {
        law = std::make_unique<var_rad_rot_ellipse>(maj_start, maj_end, min_start, min_end, start_angle, end_angle,
                                                    ref_face_left);
      });
}

}  // namespace qel
