// The diagnostics of sheet construction.
#pragma once

#include "kernel/base/debug.hpp"

extern module_debug nblend_module_header;
