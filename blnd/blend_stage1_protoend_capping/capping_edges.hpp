// Bounding a stretch of the capping curve by its crossings, and making an edge of it.
#pragma once

#include <span>

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

// The crossings of the curve with one face or sheet, and those of them that lie at the two ends of the new edge.
struct cap_crossing_list {
  ff_header* headers = nullptr;
  face_face_int* start = nullptr;
  face_face_int* end = nullptr;
};

// Whether a position lies on the edge's curve and, with `check_range`, between its ends.
bool is_on_edge(QELposition const& position, EDGE const* edge, bool check_range);

// The tolerance at the crossing. It is at least QELresabs, also for null.
double get_ffi_tolerance(face_face_int const* crossing);

// Always true: with `check`, raises BL_BAD_LOOP unless the second starts where the first ends.
bool are_connected_coedges(COEDGE const* before, COEDGE const* after, bool check);

// The edge starts at the position, whose parameter is `t`, and ends at the nearest crossing ahead in any list. A list
// whose boundary the curve is following at either end gets a new crossing there. `tolerance` is that of the end.
void cap_find_ffis(QELposition const& position, double t, curve const& path, cap_direction direction,
                   std::span<cap_crossing_list> lists, bool& ambiguous, double& tolerance);

struct cap_edge_end {
  QELposition position;
  double tolerance = 0.0;
  face_face_int* crossing = nullptr;  // with the int sheet; null for a free end
};

// Adds the edge to the loops of `face`; a ring that it closes becomes a new face, without a surface. The coedge
// returned runs from the start to the end with `at_start`, else back. Raises BL_BAD_LOOP.
COEDGE* cap_build_edge(cap_edge_end start, cap_edge_end end, FACE* face, surf_surf_int const* line,
                       double edge_tolerance, cap_direction direction, blend_end which_end, bool join_end);

// An edge that its vertices do not record yet. It is tolerant if the tolerance is above QELresabs.
EDGE* cap_unrecorded_edge(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, double tolerance = 0.0);

// A body of one face, with neither loop nor surface.
BODY* make_empty_int_sheet();
FACE* first_face_of(BODY const* sheet);
// Puts ATT_COPY_MARKERs, where there are none, on the coedge's edge and on its two faces.
void mark_for_copying(COEDGE const* coedge);

}  // namespace qel
