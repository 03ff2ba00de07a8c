/*
 * Defines two global hooks that are null until someone assigns them.
 */
#include "blnd/blend_stage2/combination_options.hpp"

namespace qel {

decltype(tvx_husk_cleanup_function) tvx_husk_cleanup_function = nullptr;
decltype(tvk_set_const_chamfer_callback) tvk_set_const_chamfer_callback = nullptr;

}  // namespace qel
