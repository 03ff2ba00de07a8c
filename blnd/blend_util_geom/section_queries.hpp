// Questions about cross sections, and putting one in the place of another.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/base/box.hpp"

namespace qel {

class plane;

// Whether both ends have one and the same sheet coedge.
bool cross_vertex(segend const* section);
// The same, but true also when neither has one.
bool zero_width_segend(segend const* section);

// The spine's point and direction at the section, or the best that its cross curve can tell; else zero.
QELposition pos_from_segend(segend const* section);
QELunit_vector dir_from_segend(segend const* section, bool at_start, bool convex);
plane def_plane_from_segend(segend const* section, bool at_start, bool convex);
// Null for an end on a sharp edge, for a section shrunk to a vertex and for a null section.
FACE* face_from_segend(segend const* section, bool left);
// The box round the two ends and the blend vertex.
QELbox box_from_segend(segend const* section);

// Whether the ends of `a`, as built on the sheet if it has been, lie at the intercepts of `b`.
bool segends_match(segend const* a, segend const* b);

struct segend_replacement {
  bool test = false;       // Nothing is replaced by a section whose ends differ.
  bool copy_back = false;  // The new section takes over the old intercepts at the ends that agree.
};
// Moves `replacement` into `place`, whose section is deleted; or leaves it with the caller, if the test fails. The
// sections chained after the old one follow the new one.
void replace_segend(std::unique_ptr<segend>& replacement, std::unique_ptr<segend>& place, segend_replacement how);

// Whether the edge is smooth at an intercept that lies on a coedge.
bool smooth_intercept(intercept const& icpt);

// Moved into the range by whole lengths of it. Its end goes to its start; a value a hair below the start stays.
double primary_value(double t, QELinterval const& range);

// The point of a spring at a spine parameter: the left one runs against the spine.
QELposition find_lateral_point(bool left, curve const& spring, QELparameter t);

}  // namespace qel
