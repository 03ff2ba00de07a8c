// Joining two faces of the sheet along boundary edges that coincide.
//
// The coedges given are those of the scaffolding, not of the blend faces, and run in opposite directions. The edge of
// the first survives. Each function answers false when they do not coincide, or when the joined edge changes convexity
// and its faces' surfaces do not intersect.
#pragma once

namespace qel {

class COEDGE;
class ENTITY_LIST;
class segend;

// Joins the faces along the sections' cross sheet coedges. True also when these already share an edge.
bool join_sheet_faces(segend* first, segend* second, ENTITY_LIST& del_list);

// Removes the face of no width beyond the second section, and joins the first to the face beyond that.
bool join_sheet_faces_on_sphere(segend* first, segend* second, ENTITY_LIST& del_list);

// Within one loop, also removes the edges of no length that the join leaves. Raises BL_MITRE_AWRY.
bool join_sheet_faces_w_coeds(COEDGE* first, COEDGE* second, ENTITY_LIST& del_list);
bool join_sheet_faces_w_coeds_different_loops(COEDGE* first, COEDGE* second, ENTITY_LIST& del_list);

}  // namespace qel
