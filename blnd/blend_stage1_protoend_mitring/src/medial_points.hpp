// Points of the medial curve of two coplanar curves that meet: where both, equally offset, cross again.
//
// `pos` comes in as the point at which the curves meet and leaves as the medial point, with `dir` along the medial
// curve. On a false answer `pos` is unchanged and `dir` is the direction there.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class ellipse;
class straight;

// `this_str` says that the line comes first; it decides the side where the two run in opposite directions.
bool get_pos_and_dir_for_strcir(straight const& str, ellipse const& circ, bool this_str, double offset,
                                QELposition& pos, QELunit_vector& dir);
bool get_pos_and_dir_for_circir(ellipse const& circ1, ellipse const& circ2, double offset, QELposition& pos,
                                QELunit_vector& dir);

}  // namespace qel
