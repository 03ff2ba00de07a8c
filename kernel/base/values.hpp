// The small value types that nearly every source needs.
#pragma once

#include "kernel/base/box.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/base/vector.hpp"
