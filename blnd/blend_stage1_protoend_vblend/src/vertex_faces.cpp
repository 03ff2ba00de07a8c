/*
 * Makes the faces of a general vertex blend by gathering the ring of sections round the vertex,
 * building sheet faces from it, and marking those faces with the blend they came from.
 */
#include "blnd/blend_stage1_protoend_vblend/src/vertex_faces.hpp"

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/ring_sheet_faces.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/segment_ring.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

std::vector<FACE*> make_vertex_blend_faces(ATTRIB_VBLEND* att, BODY* sheet, ENTITY_LIST& del_list,
                                           std::span<std::unique_ptr<segend>> mates) {
  VERTEX* const vertex = static_cast<VERTEX*>(att->owner());
  std::unique_ptr<vsegment> const ring = vertex_blend_vsegment(att, mates);
  // A null ring has no boundary to build on, and the dereference below relies on this call not
  // returning.
  if (!ring) bl_sys_error(BL_NOT_IMPLEM, vertex);

  std::vector<FACE*> faces = build_sheet_faces_from_vsegment(*ring, sheet, del_list);
  bl_ed_convexity convexity = bl_ed_undefined;
  if (!vertex_univex(vertex, convexity)) convexity = bl_ed_undefined;
  for (FACE* face : faces) {
    // A face that already carries a marker keeps it, so none gets two.
    if (!find<ATTRIB_EXPBLEND>(face)) new ATTRIB_EXPBLEND(face, att, convexity);
  }
  return faces;
}

}  // namespace qel
