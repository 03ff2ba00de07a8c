// The whole exported interface of blending. docs/guide.md shows how to use it.
//
// Every operation returns an `outcome`. One that fails leaves the model as it was, and `blend_error_of` may name the
// entities at fault. The last argument, which may be null, selects an algorithmic version and a journal.
#pragma once

#include "blnd/blend_api/api_lifecycle.hpp"
#include "blnd/blend_api/blend_removal.hpp"
#include "blnd/blend_api/curve_helpers.hpp"
#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/entity_setters.hpp"
#include "blnd/blend_api/explicit_setters.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/one_call_blends.hpp"
#include "blnd/blend_api/stage_one_steps.hpp"
#include "blnd/blend_api/staged_blends.hpp"
#include "blnd/blend_api/vertex_chamfers.hpp"
#include "blnd/blend_api/vertex_setters.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_conversion.hpp"
#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_reblendhusk/reblend_steps.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/entity_list.hpp"
