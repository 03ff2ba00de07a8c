// The names under which stage one prints and pauses.
#pragma once

#include "kernel/base/debug.hpp"

extern module_debug blend1_module_header;
extern module_debug blend1ee_module_header;
extern module_debug blndtop_module_header;
