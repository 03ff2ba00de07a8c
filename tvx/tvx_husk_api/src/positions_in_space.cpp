/*
 * Takes a caller's positions, radii and end slopes from model space into the coordinates of the
 * body that owns an entity: points go through the inverse of the owner's transform, lengths and
 * slopes through one scale factor.
 */
#include "tvx/tvx_husk_api/src/positions_in_space.hpp"

#include "blnd/blend_attrib/face_face_setting.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/queries.hpp"

namespace qel {

radii_at_positions from_space(ENTITY const* entity, std::span<QELposition const> positions,
                              std::span<double const> radii, radius_end_slopes const& slopes) {
  radii_at_positions own{{}, {}, slopes};
  QELtransf const to_body = get_owner_transf(entity).inverse();
  double const scale = scale_from_space(entity);
  for (QELposition const& position : positions) own.positions.push_back(position * to_body);
  for (double const radius : radii) own.radii.push_back(scale * radius);
  // Either slope may be unset and then stays unset; only a value that is present is scaled.
  for (std::optional<double>* slope : {&own.slopes.start, &own.slopes.end}) {
    if (*slope) **slope *= scale;
  }
  return own;
}

}  // namespace qel
