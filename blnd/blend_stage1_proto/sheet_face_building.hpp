// Moving the proto face of a segment into the blend sheet, and finishing it there.
#pragma once

#include "kernel/model/entity_list.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class BODY;
class COEDGE;
class FACE;
class ffsegment;

// Stitches the face to its neighbours, marks it and caps its open ends. The proto body goes with its last face. The
// arguments and the answer are those of `build_sheet_face_from_ffsegment`.
ENTITY_LIST new_build_sheet_face_from_ffsegment(ffsegment* segment, BODY* sheet, COEDGE* start_rel_coedge,
                                                COEDGE* end_rel_coedge, bl_ed_convexity convexity, bool open_at_start,
                                                bool open_at_end, bool mitre_at_start, bool mitre_at_end,
                                                ENTITY_LIST& del_list);

// Two springs that touch are left apart while a mitre may still move the end of one, and joined once all are made.
bool mitres_are_to_come();
void join_touching_springs(BODY* sheet);

// Notes that one end of the face is to be stitched to a coedge of the sheet or, if it is pointy, to that coedge's start
// vertex. False when the end does not fit; true for a null mate.
bool register_mate(FACE* face, COEDGE* mate, bool pointy, bool at_start);

// Makes the segment's sections name the coedges of the face.
void reset_segend_coedges(ffsegment* segment, FACE* face);

}  // namespace qel
