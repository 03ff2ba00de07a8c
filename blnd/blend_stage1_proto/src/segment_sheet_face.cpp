#include "blnd/blend_stage1_proto/segment_sheet_face.hpp"

#include "blnd/blend_stage1_proto/proto_options.hpp"
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"
#include "kernel/base/errors.hpp"

ENTITY_LIST build_sheet_face_from_ffsegment(ffsegment* segment, BODY* sheet, COEDGE* start_rel_coedge,
                                            COEDGE* end_rel_coedge, bl_ed_convexity convexity, bool open_at_start,
                                            bool open_at_end, bool mitre_at_start, bool mitre_at_end,
                                            ENTITY_LIST& del_list) {
  if (int const method = bl_new_technology.count(); method != 1 && method <= 2) not_built_yet("segment method");
  return new_build_sheet_face_from_ffsegment(segment, sheet, start_rel_coedge, end_rel_coedge, convexity, open_at_start,
                                             open_at_end, mitre_at_start, mitre_at_end, del_list);
}
