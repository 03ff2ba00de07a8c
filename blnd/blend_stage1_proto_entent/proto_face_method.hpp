// Making the sheet face of an entity-entity blend as those of face-face blends are made: one face that spans the whole
// blend is cut down to what belongs to it.
#pragma once

#include "blnd/blend_stage1_proto/proto_pass.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATT_BL_ENT_ENT;
class BODY;
class FACE;
class surface;

// What the passes over the proto face are told.
struct proto_face_info {
  proto_face_info(FACE* proto, BODY* blend_sheet, bool is_convex);

  FACE* face;
  BODY* sheet;
  contact_pair start = {};  // Where the passes set out.
  blend_edge* edge = nullptr;
  bool with_edge = true;
  blend_seq* sequence = nullptr;
  bool at_earmark = false;
  bool convex;
  bl_point_curve const* spine = nullptr;
  surface const* blend_surface = nullptr;
  int blend_type = 0;
  bl_end_condition start_cond = bl_end_unknown;
  bl_end_condition end_cond = bl_end_unknown;

  void process() const;
};

// Fills in the edge of the blend graph from which the blend came, if any.
void bl_get_proto_edge_info(ATT_BL_ENT_ENT* att, proto_face_info& info, bool with_conditions);

}  // namespace qel
