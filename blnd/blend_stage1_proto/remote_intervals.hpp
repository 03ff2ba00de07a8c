// Tidying the lists of a spring's crossings with its face, and small tests on the edges round a blend.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"

namespace qel {

class ENTITY_LIST;
class spline;

// Removes the stretches over which the spring lies on its face far from the edge. `remote` says that the edge has no
// coedge in that face; an end counts as open only if it is not mitred. The spring and the edge may be null.
void discard_remote_intervals(curve const* spring, EDGE const* edge, bool remote, blend_side side, bool start_open,
                              bool end_open, bool variable_radius, QELinterval const& v_range, face_face_list& list);

// Turns the list of a periodic spring so that it starts just after an exit.
void adjust_periodic_list(face_face_list& list, curve const* spring);

inline void del_ffi(face_face_list& list) { list.reset(); }

// Whether one oriented surface lies on both sides.
bool is_mergeable(EDGE const* edge);

// Whether the blend simply stops at the start of the coedge: the edge only runs on there, or the vertex and all its
// edges have blends in the list.
bool simple(COEDGE* coedge, ENTITY_LIST const& blended);

// A copy extended so far round the position; null when it would not grow.
std::unique_ptr<spline> blend_new_extend_spline(spline const& original, QELposition const& position, double reach);

inline bool quick_test_curve_ok(curve const&) { return true; }

}  // namespace qel
