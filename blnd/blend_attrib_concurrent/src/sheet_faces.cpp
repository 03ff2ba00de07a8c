#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

sheet_faces_result ATTRIB_CONC_BLEND::make_sheet_faces(blend1_data&, BODY*) { not_built_yet("concurrent blends"); }

}  // namespace qel
