// Carrying a point and a direction between the spine of a round and a surface that it rests on.
#pragma once

#include <optional>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class surface;

struct projected_direction {
  QELpar_pos uv;
  QELpar_vec uv_dir;  // of the length asked for
  QELposition position;
  QELunit_vector direction;
};

// From the spine to the surface: how the foot moves when the point moves along `dir`. Nothing at a centre of curvature.
std::optional<projected_direction> proj_pos_and_dir(QELposition const& position, QELunit_vector const& dir,
                                                    double uv_length, surface const& support,
                                                    opt_ref<QELpar_pos const> guess = NULL_REF);

// From the surface to the spine, which is this far along the surface's own normal. The position, which is moved to its
// foot, is at or near the surface. Nothing at a centre of curvature.
std::optional<QELunit_vector> inverse_proj_pos_and_dir(QELposition& position, QELunit_vector const& dir,
                                                       double distance, surface const& support);

}  // namespace qel
