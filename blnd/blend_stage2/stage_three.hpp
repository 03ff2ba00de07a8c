// Stage three: unites the blend sheet with the blank.
#pragma once

#include "kernel/base/opt_ref.hpp"

class BODY;
class ENTITY_LIST;

// The blend attributes that are lost leave `attributes`. False when it was stopped at a debug prompt.
bool blend_stage_three(BODY* graph, BODY* sheet, BODY* blank, opt_ref<ENTITY_LIST> attributes);
