/*
 * The hooks start out null; decltype takes their types from the header.
 */
#include "blnd/blend_util_init/extension_hooks.hpp"

namespace qel {

decltype(tvx_husk_cleanup_function) tvx_husk_cleanup_function = nullptr;
decltype(tvk_set_const_chamfer_callback) tvk_set_const_chamfer_callback = nullptr;

}  // namespace qel
