// Turning one segment of a face-face blend into a face of the blend sheet.
#pragma once

#include "kernel/model/entity_list.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class BODY;
class COEDGE;
class ffsegment;

// Answers the faces made, and leaves the segment's sections naming their coedges. The two coedges of the blank are
// those to which the cross edges relate; null stands for the blended edge's own. Faces that are only scaffolding are
// added to `del_list`.
//
// With `bl_new_technology` 0 or 2 the face is laid out from the segment's intercepts; otherwise the segment brings its
// proto face with it. Raises BL_INCONS_SHEET, or what capping raises.
ENTITY_LIST build_sheet_face_from_ffsegment(ffsegment* segment, BODY* sheet, COEDGE* start_rel_coedge,
                                            COEDGE* end_rel_coedge, bl_ed_convexity convexity, bool open_at_start,
                                            bool open_at_end, bool mitre_at_start, bool mitre_at_end,
                                            ENTITY_LIST& del_list);

}  // namespace qel
