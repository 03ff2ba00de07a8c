// Radius objects that follow a function or a holdline.
#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "tvx/tvx_husk_api/radius_objects.hpp"
#include "tvx/tvx_husk_api/src/holdline_path.hpp"
#include "tvx/tvx_husk_api/src/positions_in_space.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// Without a function there is no law.
outcome follow(bs2_curve_ptr function, radius_ptr& law) {
  // A null function clears law as well as failing, so that no earlier law is left in it.
  law = function ? std::make_unique<var_rad_functional>(std::move(function)) : nullptr;
  return outcome(law ? 0 : API_FAILED);
}

void check_radii(std::size_t places, std::span<double const> radii) {
  check_array_length(static_cast<int>(radii.size()));
  // Radii and places are paired by index, so differing counts raise an error before a function is
  // built. A radius may be zero but not negative.
  if (places != radii.size()) sys_error(API_EMPTY_LIST);
  for (double const radius : radii) check_non_neg_length(radius, "rad");
}

void check_positions(std::span<QELposition const> positions, std::span<double const> radii) {
  check_radii(positions.size(), radii);
  for (QELposition const& position : positions) check_finite(position, "position");
}

outcome follow_params(std::span<double const> params, std::span<double const> radii, radius_end_slopes const& slopes,
                      radius_ptr& law) {
  // Unequal counts give API_FAILED, and a param that is infinite or not a number gives
  // API_OUT_OF_RANGE. Both return before law is touched.
  if (params.size() != radii.size()) return API_FAILED;
  if (!std::ranges::all_of(params, [](double param) { return std::isfinite(param); })) return API_OUT_OF_RANGE;
  return follow(rad_fcn_from_params({{params.begin(), params.end()}, {radii.begin(), radii.end()}}, slopes), law);
}

outcome follow_positions(CURVE const* calibration, std::span<QELposition const> positions,
                         std::span<double const> radii, radius_end_slopes const& slopes,
                         opt_ref<QELinterval const> range, radius_ptr& law) {
  // Positions need a CURVE to be laid out on. Without one, or with unequal counts, this fails and
  // leaves law as it was.
  if (!is_CURVE(calibration) || positions.size() != radii.size()) return API_FAILED;
  radius_layout layout;
  layout.range = range;
  return follow(rad_fcn_from_positions(calibration, positions, radii, slopes, layout), law);
}

outcome follow_edge(EDGE const* edge, radii_at_positions const& given, radius_ptr& law) {
  auto const follow_along = [&](CURVE const* path, opt_ref<QELinterval const> range) {
    return follow_positions(path, given.positions, given.radii, given.slopes, range, law);
  };
  QELinterval range = edge->param_range();
  // An unbounded edge has no two ends to give as a range, so the range is left out and the edge's
  // own curve is used whatever its sense.
  if (!range.finite()) return follow_along(edge->geometry(), NULL_REF);
  bool const reversed = edge->sense() == REVERSED;
  if (!radii_run_with_the_edge()) {
    // The parameters of a reversed edge are those of its curve with the sign changed. Negating the
    // range brings it back to the curve: -5 to -2 becomes 2 to 5.
    if (reversed) range.negate();
    return follow_along(edge->geometry(), range);
  }
  // Here the curve is turned instead of the range. The new curve runs with the edge, so the edge's
  // own range fits it as it stands, and along_edge keeps it in use until the radii have been laid
  // out.
  geometry_use<CURVE> const along_edge(make_curve(*edge->geometry()->trans_curve(NULL_REF, reversed)));
  return follow_along(along_edge.get(), range);
}

// ---- Holdlines

// The caller gives up the use of the curve that comes with it.
holdline_path path_of_holdline(ENTITY* holdline) {
  if (!holdline) bl_sys_error(BL_NULL_BL_EDGE_OR_HOLDLINE);
  // A bare curve comes without edges, so first and last stay unset and in_space takes the whole of
  // it.
  if (CURVE* const given = entity_cast<CURVE>(holdline)) return {given};
  EDGE* const edge = entity_cast<EDGE>(holdline);
  if (!edge) bl_sys_error(BL_NON_EDGE_OR_CURVE_HOLDLINE, holdline);
  ENTITY_LIST chain;
  check_outcome(api_smooth_edge_seq(edge, chain));
  if (chain.empty()) chain.add(edge);
  holdline_path path;
  check_outcome(api_smooth_edges_to_curve(chain, path.along, path.first, path.last));
  return path;
}

}  // namespace

// Takes the same way as the variant with slopes, which are left at their defaults here.
outcome api_make_radius_param_rads(std::span<double const> params, std::span<double const> radii, radius_ptr& law,
                                   OrvoOptions* options) {
  return api_frame(
      "api_make_radius_param_rads", options, [&] { check_radii(params.size(), radii); },
      [&] { J_api_make_radius_param_rads(params, radii, options); },
      [&] { return follow_params(params, radii, {}, law); });
}

outcome api_make_radius_param_rads_tan(std::span<double const> params, std::span<double const> radii,
                                       radius_end_slopes const& slopes, radius_ptr& law, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_param_rads_tan", options, [&] { check_radii(params.size(), radii); },
      [&] { J_api_make_radius_param_rads_tan(params, radii, slopes, options); },
      [&] { return follow_params(params, radii, slopes, law); });
}

outcome api_make_radius_pos_rads(EDGE* edge, std::span<QELposition const> positions, std::span<double const> radii,
                                 radius_ptr& law, radius_end_slopes const& slopes, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_pos_rads", options, [&] { check_positions(positions, radii); },
      [&] { J_api_make_radius_pos_rads(edge, positions, radii, slopes, options); },
      [&]() -> outcome {
        check_edge_geom(edge);
        // Positions and radii arrive in space, but the edge's curve lies in the coordinates of its
        // body, so they are brought there before the law is laid out.
        radii_at_positions const own = from_space(edge, positions, radii, slopes);
        // The outcome is kept aside because a law that was made has still to be scaled back. If
        // scale_from_space gives 0.5, that is by 1 / 0.5 = 2.
        outcome const followed = follow_edge(edge, own, law);
        // Whatever the law is then given to takes it in space.
        if (law) law->transform(scale_transf(1.0 / scale_from_space(edge)));
        return followed;
      });
}

// No edge is given whose body could place the curve, so positions and radii are used as they come
// and the law is not rescaled. No range is passed on either.
outcome api_make_radius_pos_rads(CURVE* calibration, std::span<QELposition const> positions,
                                 std::span<double const> radii, radius_ptr& law, radius_end_slopes const& slopes,
                                 OrvoOptions* options) {
  return api_frame(
      "api_make_radius_pos_rads", options,
      [&] {
        if (calibration) check_entity_types(calibration, {CURVE_TYPE});
        check_positions(positions, radii);
      },
      [&] { J_api_make_radius_pos_rads(calibration, positions, radii, slopes, options); },
      [&] { return follow_positions(calibration, positions, radii, slopes, NULL_REF, law); });
}

outcome api_make_radius_spline_rad(bs3_curve_def const* points, radius_ptr& law, CURVE* calibration, bool periodic,
                                   OrvoOptions* options) {
  return api_frame(
      "api_make_radius_spline_rad", options,
      [&] {
        if (!points) sys_error(API_FAILED);
        if (calibration) check_entity_types(calibration, {CURVE_TYPE});
      },
      [&] { J_api_make_radius_spline_rad(points, options); },
      [&]() -> outcome {
        // The next step dereferences the pointer, so null has to leave here even if the argument
        // checks have not stopped it.
        if (!points) return API_FAILED;
        return follow(rad_fcn_from_bs3_curve(*points, calibration, periodic), law);
      });
}

outcome api_make_radius_holdline(ENTITY* holdline, radius_ptr& law, OrvoOptions* options) {
  return api_frame(
      "api_make_radius_holdline", options, [&] { check_entity(holdline); },
      [&] { J_api_make_radius_holdline(holdline, options); },
      [&] {
        // Cleared first, so that an error raised on the way does not leave an earlier law with the
        // caller.
        law = nullptr;
        holdline_path const path = path_of_holdline(holdline);
        if (!path.along) bl_sys_error(BL_UNABLE_TO_CREATE_CALIBRATION_CURVE);
        // in_space reads path.along to make its placed copy, so the removal has to come after
        // this.
        law = std::make_unique<var_rad_holdline>(path.in_space(holdline).get());
        path.along->remove();
      });
}

}  // namespace qel
