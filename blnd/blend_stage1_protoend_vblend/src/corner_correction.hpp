// Moving cached end sections apart where two of them meet too flatly or too sharply to bound a patch.
//
// A coedge starts at the blended vertex, and stands for the corner on its face. Angles are in degrees.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class ENTITY_LIST;

inline constexpr double no_corner_angle = -1.0;

// The angle from a to b about the axis, in [0, 360).
double find_signed_angle(QELunit_vector const& a, QELunit_vector const& b, QELunit_vector const& axis);

// `no_corner_angle` unless both sections are cached and pass through the crossing of their springs.
double angle_between_cross_curves(COEDGE* coedge);

// Ends slide no farther than the sections at the other ends of their edges allow.
void analyze_fix_boundaries(COEDGE* coedge, ENTITY_LIST const& atts);

}  // namespace qel
