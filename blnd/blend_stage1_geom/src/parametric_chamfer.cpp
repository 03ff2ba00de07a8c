#include "blnd/blend_stage1_geom/parametric_chamfer.hpp"

#include "blnd/blend_stage1_geom/blend_geometry.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

ffblend_geom_ptr find_parametric_chamfer_geometry(ATTRIB_CONST_CHAMFER*, bool, bool, segend*, segend*,
                                                  opt_ref<QELbox const>) {
  not_built_yet("find_parametric_chamfer_geometry");
}

}  // namespace qel
