// One step in trimming the open end of a blend face: its intersection with one face of the blank.
//
// The trimming proceeds from both ends of the open coedge, and each side stands at a record on an edge of the blank.
#pragma once

#include <vector>

#include "kernel/boolean/face_face_int.hpp"

namespace qel {

// One way in which an intersection curve leads on from where a side stands.
struct int_descriptor {
  face_face_int const* crossing = nullptr;
  edge_face_int* record = nullptr;  // where the side stands; null once the open coedge is closed
  surf_surf_int const* line = nullptr;
  ff_header const* header = nullptr;
  bool reversed = false;      // the open coedge runs against the curve
  bool no_direction = false;  // the curve only touches the face, at a corner
  double turn = 0.0;
};

// Either record may be null, and both are when the two sides have met. Raises BL_NO_CLEAN_INT.
void sheet_face_face(FACE* sheet_face, FACE* body_face, COEDGE* open, edge_face_int*& start, edge_face_int*& end);

// The sharpest turn into the sheet face comes first. None for null; raises BL_INT_OFF_CURVE.
std::vector<int_descriptor> find_preferred_ints(COEDGE const* open, edge_face_int* at, bool start_side,
                                                surf_surf_int const* lines, ff_header const* headers);

// Moves each side that is given across the face, along their one curve. Raises BL_BAD_REVERSE.
void make_sheet_edges(COEDGE* open, int_descriptor* start, int_descriptor* end);

// For these two the curve runs with the coedge. The first splits that stretch off one end of the open coedge.
void split_open_coedge(COEDGE* open, surf_surf_int const* line, face_face_int const& from, face_face_int const& to,
                       bool at_end);
// The edge or the coedge may be null.
void set_edge_geometry(EDGE* edge, COEDGE* coedge, surf_surf_int const* line, face_face_int const& from,
                       face_face_int const& to);

}  // namespace qel
