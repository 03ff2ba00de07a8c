/*
 * Makes the blend face of an entity blend by starting from a provisional face on the blend
 * surface, cutting it at contacts with the supports and stitching the result to the blend sheet.
 * make_segments drives this: it builds the face in a body of its own, has process_proto_face
 * choose the starting pair of contacts and the end conditions, and then works on whatever blend
 * face is left. proto_face_info carries those choices to the shared processing, so its fields must
 * be filled before process() is called.
 */
#include "blnd/blend_stage1_proto_entent/proto_face_method.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/mate_hunting.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/proto_face.hpp"
#include "blnd/blend_stage1_proto/proto_processing.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

int type_of(ATT_BL_ENT_ENT const* att) { return is_ATT_BL_CR(att) ? bl_type_round : bl_type_other; }

void trace_start(ATT_BL_ENT_ENT const* att) {
  support_entity const* first = att->support_chain();
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nEntering ATT_BL_ENT_ENT::make_segments for ",
                  shown(bl_debug_attrib, att, 1), "\nSupports are:\n",
                  shown(bl_debug_support_entity, first, trace_detail()),
                  shown(bl_debug_support_entity, first->next(), trace_detail()));
  if (bl_earmark const* mark = att->earmark()) {
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nEarmark:\nPositions (", mark->first.position, ") and (",
                    mark->second.position, ")\nSpine pos (", mark->cross_spine_pos, ") and direction <",
                    mark->cross_dir, ">\n");
  }
}

// Takes the first face with an expblend attribute, so faces in the body that are only caps are
// passed over; null when there is none.
FACE* first_blend_face(BODY const* body) {
  for (FACE* face : faces_of(body)) {
    if (find_expblend_attrib(face)) return face;
  }
  return nullptr;
}

}  // namespace

proto_face_info::proto_face_info(FACE* proto, BODY* blend_sheet, bool is_convex)
    : face(proto), sheet(blend_sheet), convex(is_convex) {}

// Dereferences blend_surface, which the constructor does not set. Only a start at an earmark is
// definite, and intercepts are obeyed just when there is no graph edge.
void proto_face_info::process() const {
  process_proto_blend_face(face, start, cap_rf(edge, sequence, spine, convex, with_edge),
                           {.blend_surface = *blend_surface,
                            .blend_type = blend_type,
                            .start_definite = at_earmark,
                            .end_definite = false,
                            .single_face = true,
                            .obey_insts = !edge,
                            .start_cond = start_cond,
                            .end_cond = end_cond,
                            .blend_sheet = sheet});
}

// Without a graph edge, info stays as it was. When with_conditions is false, only the edge,
// sequence and direction are written, which keeps end conditions the caller has already set.
void bl_get_proto_edge_info(ATT_BL_ENT_ENT* att, proto_face_info& info, bool with_conditions) {
  blend_edge* const edge = att->parent_seq() ? att->parent_seq()->seq_edge : nullptr;
  if (!edge) return;
  bool const against = edge->sense == REVERSED;
  info.edge = edge;
  info.sequence = edge->seq;
  // With seq_sense 1, a forward edge gives true and a REVERSED one false.
  info.with_edge = (att->seq_sense() == 1) != against;
  if (!with_conditions) return;
  // The edge's sense cancels out in the argument: it is true here just when seq_sense is not 1.
  // The end condition asks the same function with the opposite flag.
  info.start_cond = edge->start_cond_actual(info.with_edge == against);
  info.end_cond = edge->start_cond_actual(info.with_edge != against);
}

// Returns false when there is nothing to start from; make_segments then gives up before stitching.
bool ATT_BL_ENT_ENT::process_proto_face(FACE* proto) {
  support_entity* const first = support_chain();
  support_entity* const second = first->next();
  bl_point_curve const* spine = geometry()->spine();
  bool const stands_still = spine && !spine->cur();
  bool const goes_round = first->point_curve->cur() && second->point_curve->cur();
  // A spine without a curve is accepted only if both contact curves exist, or if an earmark
  // supplies the start.
  if (!earmark() && stands_still && !goes_round) return false;

  proto_face_info info(proto, sheet_body(), convex());
  info.spine = spine;
  info.blend_surface = &geometry()->sf();
  info.blend_type = type_of(this);

  if (!earmark()) {
    double const t = ref_param();
    // Both contacts are requested at the same parameter, so the starting pair lies level across
    // the blend.
    info.start = {first->request_int(t), second->request_int(t)};
    bl_parent_seq_info const* parent = parent_seq();
    bool const knows_ends = !is_ATT_BL_VR(this) && balls_know_where_their_chain_goes_on();
    bl_get_proto_edge_info(this, info, parent && (knows_ends || !parent->from_retry));
    // This must follow the call above, as it overrides conditions read from the graph edge: a
    // chain that closes on itself or joins the next blend has both ends closed.
    if (parent && ((parent->closed && parent->rolls_on) || parent->joins_next))
      info.start_cond = info.end_cond = bl_end_closed;
    info.process();
    return true;
  }

  // With an earmark the start comes from its two positions instead of ref_param(), and a contact
  // must be found on both supports.
  blend_int *on_first = nullptr, *on_second = nullptr;
  find_blend_int_pair(earmark()->first.position, first, earmark()->second.position, second, spine, on_first, on_second,
                      /*match_second=*/true, /*force=*/false);
  if (!on_first || !on_second) return false;
  bool const runs_on = geom_sense() == 1;
  QEL_TRACE(nblend_module_header, 30, "\nGeometry sense w.r.t. earmark: %s\n", runs_on ? "FORWARD" : "REVERSED");
  info.start = {on_first, on_second};
  // The pair is in entering and leaving order. If the blend runs on from the earmark and the
  // second support is reversed, the contact on the second becomes the entering one.
  if (runs_on == second->reversed) info.start = swapped(info.start);
  info.at_earmark = true;
  // The end at the earmark is closed and the far end takes the earmark's condition; which of them
  // is the start depends on the geometry sense.
  info.start_cond = runs_on ? bl_end_closed : earmark()->end_condition;
  info.end_cond = runs_on ? earmark()->end_condition : bl_end_closed;

  COEDGE* opposite = nullptr;
  // A null result means that no cut was made, so there is no cross curve to make.
  if (COEDGE* cut = find_split_and_discard(proto, info.start.entering, info.start.leaving, convex(), opposite)) {
    disconnect_face_atts(cut);
    make_cross_curve(cut, opposite, *info.blend_surface, spine, info.blend_type);
  }
  // Conditions are not requested, since that would replace those just taken from the earmark.
  bl_get_proto_edge_info(this, info, false);
  info.process();
  return true;
}

bool ATT_BL_ENT_ENT::make_segments() {
  // With the option off, the segment method of the base class does the work.
  if (!bl_new_technology.on()) return ATT_BL_ENT::make_segments();
  trace_start(this);
  support_entity* const first = support_chain();
  support_entity* const second = first->next();
  bl_point_curve* const spine = geometry()->spine();
  surface const& blend_surface = geometry()->sf();
  // Contacts of a variable blend between two faces are matched before the provisional face is
  // built from the supports.
  if (is_ATT_BL_VR(this) && is_FACE(first->entity) && is_FACE(second->entity) &&
      variable_blends_match_their_contacts()) {
    match_blend_ints(first, second, spine);
  }

  FACE* const proto = make_proto_blend_face(first, blend_surface, convexity(), spine, type_of(this), nullptr);
  owned_body body(proto->shell()->lump()->body());
  for (COEDGE const* coedge : coedges_of(proto)) {
    if (coedge->partner()) add_del_att(coedge->partner()->face(), delete_list());
  }
  // Tidying can lose the provisional face, hence the test before it is processed.
  tidy_endcaps(body.get(), convex());
  // A ball hardly larger than the tolerances may leave nothing between its ends.
  if (proto->is_lost() || !process_proto_face(proto)) return false;

  // Searched for afresh, because processing may have cut up or removed the provisional face.
  FACE* const made = first_blend_face(body.get());
  if (!made) {
    QEL_TRACE(nblend_module_header, 20, "\nNO %sFACES left after adding cross curves",
              faces_of(body.get()).empty() ? "" : "BLEND ");
    return false;
  }
  merge_shared_endcaps(body.get());
  // A prop is optional: failure to add one is only traced, and the blend carries on.
  if (split_periodic_splines.on() && blend_surface.parametric()) {
    double t = 0.0;
    prop_result const prop = add_prop_to_face(body.get(), first, second, blend_surface, spine, type_of(this), convex(),
                                              /*at_start=*/false, t, /*with_curve=*/true);
    if (prop == prop_failed) QEL_TRACE(nblend_module_header, 20, "\nProblem adding prop\n");
    if (prop == prop_added) QEL_TRACE(nblend_module_header, 40, "\nProp added at %g", t);
  }
  // Mates are looked for while the new body and the sheet are still separate; the stitch below
  // joins them.
  hunt_for_mates(body.get(), sheet_body(), this, nullptr);
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nBlend just before stitch:\n",
                  shown(bl_debug_body, body.get(), trace_detail()));
  stitch_blend_face_to_sheet(made, sheet_body());
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nAfter stitching blend sheet is:\n",
                  shown(bl_debug_body, sheet_body(), trace_detail()));
  return true;
}

}  // namespace qel
