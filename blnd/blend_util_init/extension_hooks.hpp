// Hooks by which code outside the standard blending takes part in it. Each is null until something sets it.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// Called with the blank just before the sheet is imprinted on it.
extern void (*tvx_husk_cleanup_function)(BODY* blank);

// The extended interface's setter of constant chamfers. Its lengths are in the body's coordinates.
extern outcome (*tvk_set_const_chamfer_callback)(ENTITY_LIST const& edges, double left_range, double right_range,
                                                 double start_setback, double end_setback, double start_setback_diff,
                                                 double end_setback_diff, bool start_setback_diff_set,
                                                 bool end_setback_diff_set, double start_stop_angle,
                                                 double end_stop_angle);

}  // namespace qel
