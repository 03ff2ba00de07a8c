#include "blnd/blend_stage1_proto_entent/entity_capping_box.hpp"

#include "kernel/base/errors.hpp"

bool compute_capping_box(ENTITY_LIST const&, bool, QELbox&) { not_built_yet("compute_capping_box"); }
