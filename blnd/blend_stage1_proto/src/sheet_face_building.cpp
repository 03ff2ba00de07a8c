/*
 * Builds the face of one blend segment into the sheet. Its mates are registered or hunted for
 * before it is stitched; then a needless seam is taken out, attributes are put on and capping is
 * run. As capping may divide the face, the resulting pieces are looked up afresh, and their end
 * coedges are written back into the segment's sections, where the build of a neighbouring segment
 * reads them to find its own mate. While the blend graph holds a mitre, springs are left out of
 * the hunt, and join_touching_springs handles them in a separate pass.
 */
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/mate_hunting.hpp"
#include "blnd/blend_stage1_proto/roll_on_attributes.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/stitchability.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The mate is the face made for the neighbouring segment or, at an end of the chain, what the section was taken from.
void register_end_mate(ffsegment* segment, blend_end end) {
  segend const* section = segment->section(end).get();
  if (!section) return;

  if (ffsegment* neighbour = end == at_start ? segment->prev : segment->next) {
    segend const* facing = neighbour->section(opposite(end)).get();
    // Sections at different spine positions do not meet, so no mate is registered between them.
    if (facing && same_point(facing->spine_pos, section->spine_pos)) {
      // If no cross coedge is recorded for the neighbour yet, register_mate gets null and has
      // nothing to do.
      register_mate(segment->sheet_face, facing->cross_sh_coed, false, end == at_start);
    }
  } else if (COEDGE const* from_left = section->left_intercept.sheet_coed) {
    // The same coedge at both intercepts means that the section has shrunk to a point, which is
    // how reset_segend_coedges records a pointy corner.
    if (from_left == section->right_intercept.sheet_coed) {
      register_mate(segment->sheet_face, from_left->partner()->next(), true, end == at_start);
    } else if (section->cross_sh_coed && !find_seg_attrib(section->cross_sh_coed)) {
      // Reached only if the cross coedge has no segment attribute.
      register_mate(segment->sheet_face, section->cross_sh_coed->partner(), false, end == at_start);
    }
  }
}

bool accepts_mate(ATT_BL_SEG* cross, COEDGE const* mate) {
  COEDGE const* coedge = cross->coedge();
  if (cross->tolerant()) return true;
  // Mates run in opposite directions, so the start of one is compared with the end of the other.
  if (distance(coedge->start()->position(), mate->end()->position()) <= QELresabs &&
      distance(coedge->end()->position(), mate->start()->position()) <= QELresabs) {
    return true;
  }
  bool const tolerant_allowed =
      bl_tol_hot.on() && (near_tangent_blends_join_with_tolerance() || bl_tol_hot.count() == 1);
  ATT_BL_SEG* other = find_seg_attrib(mate);
  if (!tolerant_allowed || !near_tangent_mates(cross, other)) return false;
  // Both sides are flagged, so the looser match can be seen from either of them.
  cross->near_tangent_mate = other->near_tangent_mate = true;
  return true;
}

// Closed in one direction, and shrunk to a point at just one end of the other.
bool is_topological_cone(surface const& sf) {
  for (int around : {u_direction, v_direction}) {
    int const along = 1 - around;
    QELinterval const range = sf.range(along);
    // Exactly one end may be singular: a sphere, with a pole at both ends, fails the test, and so
    // does a cylinder, which has none.
    if (sf.closed(around) && sf.singular(along, range.start_pt()) != sf.singular(along, range.end_pt())) return true;
  }
  return false;
}

// An apex is a loop of its own, with a back face like any other.
void add_apex_loop(FACE* face, VERTEX* apex, ENTITY_LIST& del_list) {
  LOOP* loop = make_point_loop(apex);
  add_loop(face, loop);
  // remove_seam has cleared the vertex's edge, so the vertex must be given the new one.
  apex->set_edge(loop->start()->edge());

  auto* behind = new COEDGE(loop->start()->edge(), REVERSED);
  link_coedges(behind, behind);
  auto* back_face = new FACE(new LOOP(behind));
  add_face(face->shell(), back_face);
  add_del_att(back_face, &del_list);

  // A segment attribute on the apex vertex is matched by one on the new coedge, running from the
  // first to the last contact of the same support.
  if (ATT_BL_SEG const* at_apex = find_seg_attrib(apex)) {
    new ATT_BL_SEG(loop->start(), at_apex->support()->first_int(), at_apex->support()->last_int());
  }
}

// The loop falls in two. Where it turned back on itself there is no ring left, but there may be an apex.
void remove_seam(COEDGE* seam, bool has_apex, ENTITY_LIST& del_list) {
  // Face and partner are fetched before any relinking, while the seam is still whole. On a
  // cylinder with the ring a, seam, b, back, the first link closes a on itself and the second
  // closes b. On a cone with the ring a, seam, back, only a is left, and the far end of the seam
  // becomes a tip.
  FACE* face = seam->face();
  COEDGE* back = seam->partner();
  std::vector<VERTEX*> tips;

  if (COEDGE* before = seam->previous(); before == back) {
    tips.push_back(seam->start());
    remove_loop(seam->loop());
  } else {
    link_coedges(before, back->next());
    // The vertex and the loop must stop referring to the seam, which is about to be lost.
    seam->start()->set_edge(before->edge());
    seam->loop()->set_start(before);
  }
  if (COEDGE* before = back->previous(); before == seam) {
    tips.push_back(seam->end());
  } else {
    link_coedges(before, seam->next());
    // The old loop keeps the first ring, if there is one, so the second needs a loop of its own.
    add_loop(face, new LOOP(before));
    seam->end()->set_edge(before->edge());
  }

  for (VERTEX* tip : tips) tip->set_edge(nullptr);
  seam->edge()->lose();
  back->lose();
  seam->lose();
  // Tips are dealt with last, once the seam's edge is gone: each becomes an apex loop or is lost
  // with the seam.
  for (VERTEX* tip : tips) has_apex ? add_apex_loop(face, tip, del_list) : tip->lose();
}

void remove_needless_seam(FACE* face, ENTITY_LIST& del_list) {
  surface const& sf = face->geometry()->equation();
  bool const seamless_splines = !split_periodic_splines.on();
  // Parametric surfaces keep their seam, except periodic splines when the option to split them is
  // off.
  if (sf.parametric() && !(seamless_splines && SUR_is_spline_periodic(sf))) return;

  for (COEDGE* coedge : coedges_of(face->loop())) {
    COEDGE const* partner = coedge->partner();
    // A seam has both its coedges in one loop and no third coedge on its edge.
    if (!partner || partner->loop() != coedge->loop() || partner->partner() != coedge) continue;
    bool const has_apex = SUR_is_cone(sf) || (seamless_splines && sf.parametric() && is_topological_cone(sf));
    // Removal relinks the ring being walked, so the loop must not go on after it.
    return remove_seam(coedge, has_apex, del_list);
  }
}

// A mitre takes precedence over an open end.
bl_end_condition end_condition(bool open, bool mitred) {
  return mitred ? bl_end_mitred : open ? bl_end_open : bl_end_closed;
}

// Capping may have divided or replaced the face, so its pieces are known by their geometry.
ENTITY_LIST finish_faces(ffsegment* segment, BODY* sheet, bool has_rel_coedge) {
  ENTITY_LIST faces;
  for (FACE* face : ATTRIB_EXPBLEND::faces_made_for(segment->ffbl_attrib, sheet)) {
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
    if (marker->ffbl_geom() != segment->ffbl_geom.get()) continue;
    FACE const* previous = marker->prev_faces().empty() ? nullptr : marker->prev_faces().front();
    // Only a piece with no other face before it resets the sections. Later pieces would overwrite
    // the coedges recorded from it.
    if (!previous || previous == face) reset_segend_coedges(segment, face);
    maybe_make_new_attributes(face, segment->ffbl_attrib, has_rel_coedge);
    faces.add(face);
  }
  return faces;
}

void trace_leaving(ENTITY_LIST const& faces) {
  if (!nblend_module_header.at_least(20)) return;
  orvo_printf("\nLeaving new_build_sheet_face_from_ffsegment%s",
              faces.empty() ? ".\nNew sheet face deleted by maybe_make_new_attributes" : " for:\n");
  for (FACE const* face : faces.array<FACE>()) bl_debug_face(face, 1);
  debug_newline();
}

}  // namespace

ENTITY_LIST new_build_sheet_face_from_ffsegment(ffsegment* segment, BODY* sheet, COEDGE* start_rel_coedge,
                                                COEDGE* end_rel_coedge, bl_ed_convexity, bool open_at_start,
                                                bool open_at_end, bool mitre_at_start, bool mitre_at_end,
                                                ENTITY_LIST& del_list) {
  FACE* face = segment->sheet_face;
  if (!face) sys_error(BL_INTERNAL_ERR);
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nEntering new_build_sheet_face_from_ffsegment for:\n",
                  shown(bl_debug_face, face, 1), "\n");

  // End mates come from the segment chain and are registered before the wider hunt through the
  // sheet.
  for (blend_end end : {at_start, at_end}) register_end_mate(segment, end);
  hunt_for_mates(nullptr, sheet, segment->ffbl_attrib, face,
                 mitres_are_to_come() ? mates_sought::all_but_springs : mates_sought::all);
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nBefore stitching blend face is:\n", shown(bl_debug_face, face, 3), "\n");

  // The face's own body must be noted now, since stitching moves the face out of it. It is deleted
  // below only if no lump remains.
  BODY* proto = face->shell()->lump()->body();
  stitch_blend_face_to_sheet(face, sheet);
  if (!proto->lump()) delete_body(proto);
  remove_needless_seam(face, del_list);

  munge_attributes(face, segment, start_rel_coedge, end_rel_coedge, end_condition(open_at_start, mitre_at_start),
                   end_condition(open_at_end, mitre_at_end), del_list);
  bl_do_new_capping(segment->ffbl_attrib, sheet);

  ENTITY_LIST faces = finish_faces(segment, sheet, start_rel_coedge || end_rel_coedge);
  trace_leaving(faces);
  return faces;
}

// One mitre node anywhere in the graph is enough. With graph processing off, or with no current
// graph, the answer is false.
bool mitres_are_to_come() {
  blend_graph const* const graph = blnd_process_graphs.on() ? current_blend_graph() : nullptr;
  for (blend_node const* node = graph ? graph->nodes : nullptr; node; node = node->next) {
    if (node->kind == bl_node_mitre) return true;
  }
  return false;
}

void join_touching_springs(BODY* sheet) {
  // Without mitres the springs were already part of the hunt when each face was built.
  if (!mitres_are_to_come()) return;
  for (FACE* face : faces_with_attribs(sheet)) {
    // Joining one face may lose another that is still in the list, so each is checked before its
    // attribute is read.
    ATTRIB_EXPBLEND const* const marker = face->is_lost() ? nullptr : find_expblend_attrib(face);
    if (!marker) continue;
    hunt_for_mates(nullptr, sheet, marker->imp_blend(), face, mates_sought::only_springs);
    join_to_mates(face);
  }
}

// True means that the mate was stored or that there was none to store. The first cross segment at
// the wanted end decides: if it refuses the mate, no other is tried.
bool register_mate(FACE* face, COEDGE* mate, bool pointy, bool at_start) {
  if (!mate) return true;
  for (COEDGE const* coedge : coedges_of(face->loop())) {
    ATT_BL_SEG* segment = find_seg_attrib(coedge);
    if (!segment || starts_on_left(segment) != at_start) continue;
    if (!pointy && segment->cross()) {
      if (!accepts_mate(segment, mate)) return false;
      segment->mate = mate;
      return true;
    }
    if (pointy && is_pointy_corner(segment, find_seg_attrib(coedge->next()))) {
      // A pointy end has no cross coedge to hold the mate, so the attribute of the corner vertex
      // holds it.
      ATT_BL_SEG* at_point = find_seg_attrib(coedge->end());
      if (at_point) at_point->mate = mate;
      return at_point != nullptr;
    }
  }
  return false;
}

void reset_segend_coedges(ffsegment* segment, FACE* face) {
  if (!segment->start || !segment->end || !face) return;
  for (segend* section : {segment->start.get(), segment->end.get()}) {
    // Old coedges are cleared at both ends first, so an end not found on this face is left null
    // rather than stale.
    section->cross_sh_coed = section->left_intercept.sheet_coed = section->right_intercept.sheet_coed = nullptr;
  }

  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG const* own = find_seg_attrib(coedge);
    if (!own) continue;
    blend_end const end = starts_on_left(own) ? at_start : at_end;
    segend& section = *segment->section(end);
    if (own->cross()) {
      // Each intercept gets the coedge that starts at it: the cross coedge at its first side, and
      // the one after it at the second.
      section.cross_sh_coed = section.side_intercept(first_side(end)).sheet_coed = coedge;
      section.side_intercept(second_side(end)).sheet_coed = coedge->next();
    } else if (is_pointy_corner(own, find_seg_attrib(coedge->next()))) {
      section.left_intercept.sheet_coed = section.right_intercept.sheet_coed = coedge->next();
    }
  }
}

}  // namespace qel
