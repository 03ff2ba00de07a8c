// Finding the curve on which the edge of an internal state lies, and which way it runs.
//
// Intersections are kept in ATTRIB_FACEINTs, which own them; those on the blank are listed in the search's context.
#pragma once

#include <vector>

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// One of the two faces of an internal state.
struct cap_step_face {
  FACE* face = nullptr;
  FACE* stands_for = nullptr;     // itself, or for a cap face the one it was cut from; the key of all records
  std::unique_ptr<surface> surf;  // with the face's sense
  ff_header crossings;            // of the chosen curve with its boundary
};

struct capping_curve {
  surf_surf_int* line = nullptr;
  face_face_int* start = nullptr;  // the crossing with the first face at the state's position, if there is one
  cap_direction direction = cap_undecided;
  bool ambiguous = false;  // a curve was passed over because both its directions were equally good
  double tolerance = 0.0;  // within which the position lies on it
};

// Loses a remembered intersection that does not cover the box, which then grows to cover the old one too.
void check_boxes(ATTRIB_FACEINT*& attrib, QELbox& box, ENTITY_LIST& face_ints);

// Limits periodic curves to the stretch between their terminators.
void fix_up_terminators(surf_surf_int* lines);

// Terminators where the surfaces are tangent at the state's position or at a corner of a rolling-ball surface.
std::vector<help_point> cap_seed_terminators(int_state const* state, bool swapped, surface const& first,
                                             surface const& second, QELbox const& box);

// With `swapped` the second face's surface is the first of the intersection.
surf_surf_int* cap_do_intersection(int_state* state, bool swapped, cap_step_face const& first,
                                   cap_step_face const& second, QELbox& box);

// False when no crossing lies at the state's position. Otherwise `start` is the one from which the edge can set out, if
// any, and an undecided direction is settled by it.
bool cap_start_ffi(int_state const* state, ff_header const& crossings, surf_surf_int const* line, double tolerance,
                   face_face_int*& start, cap_direction& direction, bool& ambiguous);

// The first curve that leads on from the state's position; the crossings of both faces are filled in for it.
capping_curve cap_choose_capping_curve(int_state const* state, cap_step_face& first, cap_step_face& second,
                                       surf_surf_int* lines, bool swapped);

}  // namespace qel
