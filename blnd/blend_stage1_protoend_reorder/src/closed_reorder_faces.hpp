// The phases of a blend that is reordered between two neighbours.
//
// Its faces lie side by side, and the ball rolls through them from the right of the sequence to the left. The middle
// one touches both neighbours, the start one on its own left. An outer one touches one neighbour and a face of the
// blank, and is needed where the two meet the small round at different places.
#pragma once

#include "blnd/blend_stage1_protoend_reorder/src/reordered_faces.hpp"

namespace qel {

class blend_edge;

struct closed_reorder {
  blend_edge const* edge;
  ATTRIB_FFBLEND* att;
  ATT_BL_SEG* start_seg;
  ATT_BL_SEG* end_seg;
  FACE* start_face;  // Of the neighbours' sheets.
  FACE* end_face;

  // A side of the blend. Left and right are as the sequence runs.
  struct side {
    FACE* face = nullptr;
    bool reordered = false;
    reordered_piece piece;
  };
  side left;
  side right;
  reordered_piece mid;
  double radius = 0.0;
};

// Makes the faces in one new body. On failure there is none.
bool make_closed_reorder_faces(closed_reorder& blend);
// Moves them into the sheet, and cuts the neighbours back to them. The two open ends go.
bool join_closed_reorder_faces(closed_reorder& blend);
bool make_closed_reorder_supports(closed_reorder const& blend);

}  // namespace qel
