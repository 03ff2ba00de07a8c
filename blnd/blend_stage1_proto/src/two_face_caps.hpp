// Preparing an end that stops against the two faces at the last vertex of its sequence, while
// `ends_at_two_faces_are_prepared`.
//
// The spring that leaves its face first is made to stay on until the other leaves, and the end is noted on the blend
// edge for capping. Later versions leave all this to the capping search.
#pragma once

namespace qel {

class FACE;
class bl_point_curve;
class blend_edge;
class ffblend_geom;
class segend;
class support_face;

// The spine and the sections may be null. Raises BL_INTERNAL_ERR.
void modify_blface_for_twofacecap(ffblend_geom const* geom, blend_edge* edge, support_face* left, support_face* right,
                                  bl_point_curve const* spine, segend const* start, segend const* end,
                                  FACE* proto_face);

}  // namespace qel
