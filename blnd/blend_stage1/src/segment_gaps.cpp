/*
 * Bridges the stretch between two neighbouring segments of a chain by blending again over the
 * faces that lie ahead of the springs there. gap_filler aims the attribute at those faces and at a
 * plane across the stretch, asks for geometry and segments, splices them in and calls itself for
 * gaps left among them. These steps share the attribute, so it must be aimed before geometry is
 * asked for, and it goes back to its owner afterwards. Going on past an open end works the same
 * way, one segment at a time, until nothing further lies ahead.
 */
#include "blnd/blend_stage1/segment_gaps.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/proto_segments.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Each support that a spring crosses within one gap takes a level.
constexpr int deepest_nesting = 256;

debug_break const start_edge_break("Fill Gap: Start Mate Edge", "Blend");
debug_break const end_edge_break("Fill Gap: End Mate Edge", "Blend");
debug_break const start_ref_break("Fill Gap: Start Mate Ref Pos", "Blend");
debug_break const end_ref_break("Fill Gap: End Segend Ref Pos", "Blend");
debug_break const left_end_break("Fill Gap: Start Segend Left Incpt", "Blend");
debug_break const right_end_break("Fill Gap: Start Segend Right Incpt", "Blend");
debug_break const geometry_break("Fill Gap: ffblend_geom Created", "Blend");

void show_gap(segend const& start, segend const& end) {
  auto const show_point = [](debug_break const& where, QELposition const& point) {
    show_at_break(where, [&](RenderingObject* drawing) { show_position(point, RED, drawing); });
  };
  if (start.blend_edge) show_entities_at_break(start_edge_break, {start.blend_edge});
  if (end.blend_edge) show_entities_at_break(end_edge_break, {end.blend_edge});
  show_point(start_ref_break, start.ref_pos);
  show_point(end_ref_break, end.ref_pos);
  show_point(left_end_break, start.left_intercept.pos);
  show_point(right_end_break, start.right_intercept.pos);
}

bool on_sharp_edge(intercept const& end) {
  return (end.si_rel == si_on_edge || end.si_rel == si_along_edge) && !bl_edge_mid_smooth(end.coedge()->edge());
}

bool can_be_blended(ffsegment const* before, segend const& start, segend const& end) {
  return !on_sharp_edge(start.left_intercept) && !on_sharp_edge(start.right_intercept) &&
         !entity_blend_needed(before, &start) && !entity_blend_needed(before, &end) &&
         !find_seg_attrib(start.cross_sh_coed) && !find_seg_attrib(end.cross_sh_coed);
}

FACE* face_beyond(segend const& section, blend_side side) {
  intercept const& end = section.side_intercept(side);
  switch (end.si_rel) {
    case si_in_face: return end.face();
    // With a coedge that belongs to face A and borders face B, a spring that stays in its face
    // gives A and one that crosses gives B.
    case si_on_edge: return end.stays_in_face ? end.coedge()->face() : face_across(end.coedge());
    // At a vertex two coedges of the face meet: the left side looks across the one before, the
    // right side across the coedge itself.
    case si_at_vertex: return face_across(side == left_side ? end.coedge()->previous() : end.coedge());
    case si_along_edge: return end.coedge()->face();
    default: return nullptr;
  }
}

// A spring that has run along the boundary of its face up to a vertex may go on within that face.
FACE* face_ahead(ffsegment* before, blend_side side) {
  segend const& start = *before->end;
  FACE* const across = face_beyond(start, side);
  if (start.side_intercept(side).si_rel != si_at_vertex || !springs_go_on_in_their_face_at_vertices()) return across;
  ATT_BL_SEG const* const section = bl_cross_from_segend(&start, before);
  blend_end const end = side == left_side ? at_end : at_start;
  // The spring stays when its contact names no next entity and goes on inside its support. Without
  // a cross section, or if the support is no face, the face across is taken.
  bool const stays = section && !section->next_ent(end) && section->contact(end)->after() == bl_cont_in;
  FACE* const own = stays ? entity_cast<FACE>(section->contact(end)->support()->entity) : nullptr;
  return own ? own : across;
}

// On a ring the gap may lead round over several faces.
bool leads_round(segend const& start, segend const& end, bool convex) {
  // The dot product is negative when the section at the start faces away from the far end: a
  // direction of (1, 0, 0) with the end 2 behind gives -2. The way across is then not the straight
  // one, and both the plane and the known end are chosen accordingly.
  if (dot(dir_from_segend(&start, /*at_start=*/true, convex), end.ref_pos - start.ref_pos) < 0.0) return true;
  return start.blend_edge && start.blend_edge->closed() &&
         std::ranges::any_of(std::array{left_side, right_side},
                             [&](blend_side side) { return face_beyond(start, side) != face_beyond(end, side); });
}

plane plane_across(segend const& start, segend const& end, bool convex) {
  // Two equal points give no normal, and on the way round the straight line between them would
  // mislead, so the plane of the start section serves instead. Otherwise points at (0, 0, 0) and
  // (4, 0, 0) give the plane through (2, 0, 0) with its normal along x.
  if (same_point(start.ref_pos, end.ref_pos) || leads_round(start, end, convex))
    return def_plane_from_segend(&start, /*at_start=*/true, convex);
  return plane(interpolate(0.5, start.ref_pos, end.ref_pos), end.ref_pos - start.ref_pos);
}

class gap_filler {
 public:
  gap_filler(ffsegment_chain& chain, ATTRIB_FFBLEND* att) : chain_(chain), att_(att), owner_(att->owner()) {}

  // The segment needs an end section, and a next segment with a start section; both are
  // dereferenced at once. Depth begins at 0, so 256 is the deepest level that runs and 257 ends in
  // the error.
  gap_result fill(ffsegment* before, int depth) {
    QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nfill_gap_in_chain for segment ", before);
    if (depth > deepest_nesting) give_up();
    ORVOExceptionCheck();
    segend& start = *before->end;
    segend& end = *before->next->start;
    show_gap(start, end);
    if (!can_be_blended(before, start, end)) return gap_remains;

    aim_across(before, start, end);
    gap_result const result = bridge(before, start, end, depth);
    return_to_edge();
    return result;
  }

  // Each new piece may again come to the next face before it comes to the end.
  void go_on(blend_end end) {
    std::vector<QELposition> passed;
    while (true) {
      ffsegment* const last = end == at_start ? chain_.first : chain_.last();
      segend* const section = last->section(end).get();
      ATT_BL_SEG const* const across = bl_cross_from_segend(section, last);
      // The walk ends where the outer section no longer lies across an edge, or where neither
      // contact has a next entity to go to.
      if (!is_cross_edge(across) || !(across->next_ent(at_start) || across->next_ent(at_end))) return;
      // It may come right round to where it was, and find no end at all.
      QELposition const place = section->left_pos(end == at_start);
      if (std::ranges::any_of(passed, [&](QELposition const& each) { return same_point(each, place, QELresfit); }))
        give_up();
      passed.push_back(place);
      for (blend_end const contact : {at_start, at_end}) {
        FACE* const face = entity_cast<FACE>(entity_ahead(across, contact));
        if (!face) give_up();
        on_left(across->contact(contact)) ? att_->set_left_face(face) : att_->set_right_face(face);
      }
      att_->set_def_plane(plane_ahead(*last, *section));
      if (auto* variable = entity_cast<ATTRIB_VAR_BLEND>(att_)) {
        variable->remove_geometry();
        variable->update_v_range_from_faces(end == at_end ? section : nullptr, end == at_end ? nullptr : section);
      }
      append(end, *section);
      return_to_edge();
    }
  }

 private:
  // A contact with nothing next keeps its present support, so one side can stay on its face while
  // the other crosses to a new one.
  static ENTITY* entity_ahead(ATT_BL_SEG const* across, blend_end end) {
    bl_ent_list const* const option = across->next_ent(end);
    return option ? option->entity : across->contact(end)->support()->entity;
  }

  // Through the edge, from which chamfers are measured.
  plane plane_ahead(ffsegment const& last, segend const& section) const {
    curve const* const spine =
        last.ffbl_geom && last.ffbl_geom->spine.is_curve() ? last.ffbl_geom->spine.cur() : nullptr;
    if (!spine) give_up();
    QELposition const place = section.spine_set ? section.ref_pos : pos_from_segend(&section);
    return plane(place, spine->point_direction(pos_from_segend(&section)));
  }

  void append(blend_end end, segend& section) {
    bool const forwards = end == at_end;
    ffblend_geom_ptr const geom =
        make_ffblend_geometry(att_, !forwards, forwards, forwards ? &section : nullptr, forwards ? nullptr : &section);
    ffsegment_chain made;
    if (geom && geom->blend_surf)
      made = edge_ffblend_segments(geom.get(), att_, nullptr, nullptr,
                                   {.open_at_start = !forwards, .open_at_end = forwards}, nullptr, true);
    // The surface may come to these faces again at the other end.
    ffsegment* const last = forwards ? chain_.last() : chain_.first;
    auto const follows = [&](ffsegment* each) {
      return forwards ? !gap_needs_filling(att_, last->end.get(), each->start.get(), last, each)
                      : !gap_needs_filling(att_, each->end.get(), last->start.get(), each, last);
    };
    std::vector<ffsegment*> const segments = made ? made.segments() : std::vector<ffsegment*>();
    // One segment is taken, the first that joins the chain without a gap; its outer link is set to
    // null and go_on asks again from there. If no segment was made, this finds none and the blend
    // is given up.
    auto const next = std::ranges::find_if(segments, follows);
    if (next == segments.end()) give_up();
    ffsegment *const first = chain_.first, *const added = *next;
    chain_.adopt(std::move(made));
    added->next = forwards ? nullptr : last;
    added->prev = forwards ? last : nullptr;
    (forwards ? last->next : last->prev) = added;
    chain_.first = forwards ? first : added;
  }

  void return_to_edge() {
    att_->set_left_face(nullptr);
    att_->set_right_face(nullptr);
    att_->set_def_plane(NULL_REF);
    if (owner_) att_->move(owner_);
  }

  [[noreturn]] void give_up() const {
    // An error already noted on the attribute is reported in preference, by its absolute value;
    // BL_UNFIN_SHEET serves when none is noted.
    bl_sys_error(att_->error_mess() ? std::abs(att_->error_mess()) : BL_UNFIN_SHEET, att_->owner());
  }

  void aim_across(ffsegment* before, segend& start, segend& end) const {
    FACE* left = face_ahead(before, left_side);
    FACE* right = face_ahead(before, right_side);
    // The two faces the attribute is on now would yield the same blend again, and the recursion
    // would come no nearer to the end. With the version switch on, this is refused just where the
    // sections already meet.
    if (left == att_->left_face() && right == att_->right_face() &&
        (!gaps_may_be_filled_between_the_same_faces() || segends_coincident(&start, &end, before, before->next) ||
         segends_near_tangent(&start, &end, before, before->next))) {
      give_up();
    }
    plane const across = plane_across(start, end, att_->convex());
    att_->set_left_face(left);
    att_->set_right_face(right);
    att_->set_def_plane(across);
    QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nin fill_gap, new faces are left ", left, " and right ", right,
                    "\nnew def_plane is\n\t", across);
    if (auto* variable = entity_cast<ATTRIB_VAR_BLEND>(att_)) {
      variable->remove_geometry();
      variable->update_v_range_from_faces(&start, &end);
    }
  }

  gap_result bridge(ffsegment* before, segend& start, segend& end, int depth) {
    // When the gap leads round, the end section is withheld, so that the geometry is not made to
    // stop there; splice fills what is left.
    segend* const known_end = leads_round(start, end, att_->convex()) ? nullptr : &end;
    ffblend_geom_ptr const geom =
        make_ffblend_geometry(att_, /*open_at_start=*/false, /*open_at_end=*/false, &start, known_end);
    if (!geom) return gap_remains;
    if (geom->impossible()) {
      QEL_TRACE(blndtop_module_header, 20, "\nGeometry declared impossible in fill_gap_in_chain.");
      return gap_impossible;
    }
    show_at_break(geometry_break,
                  [&](RenderingObject* drawing) { show_surface(geom->blend_surf.get(), RED, drawing); });

    ffsegment_chain made;
    if (geom->blend_surf) made = edge_ffblend_segments(geom.get(), att_, nullptr, nullptr, {}, nullptr, true);
    if (!made) {
      att_->set_error_mess(BL_UNFIN_SHEET);
      return gap_remains;
    }
    ffsegment* first = made.first;
    QEL_TRACE_ITEMS(blndtop_module_header, 30,
                    "\n\nnew chain to fill gap:", [&](FILE* file) { debug_ffseg_chain(first, file); });
    // A piece that ends where it starts has gone right round instead of crossing the gap, which is
    // taken to mean that the blend is too big.
    if (segends_coincident(first->start.get(), first->end.get(), first, first)) {
      att_->set_error_mess(BL_BLEND_TOO_BIG);
      bl_sys_error(BL_BLEND_TOO_BIG, att_->owner());
    }
    // The new piece must join the gap at its start. Its far end may still fall short, since splice
    // tests that joint and fills it in turn.
    if (gap_needs_filling(att_, &start, first->start.get(), before, first)) give_up();

    std::vector<ffsegment*> const segments = made.segments();
    chain_.adopt(std::move(made));
    return splice(before, segments, depth);
  }

  // The chain is entered last, so that it stays as it was if a later gap proves impossible.
  gap_result splice(ffsegment* before, std::vector<ffsegment*> const& segments, int depth) {
    ffsegment* after = before->next;
    segments.back()->next = after;
    after->prev = segments.back();
    gap_result result = gap_filled;
    for (ffsegment* segment : segments) {
      ffsegment* next = segment->next;
      QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nlooking for ", next == after ? "further" : "later",
                      " gap in chain: this_seg ", segment, " next_seg ", next);
      if (!gap_needs_filling(att_, segment->end.get(), next->start.get(), segment, next)) continue;
      // std::min keeps the worst outcome, which relies on gap_impossible ranking below gap_remains
      // and gap_remains below gap_filled. Once a gap remains, a later filled one cannot hide it.
      result = std::min(result, fill(segment, depth + 1));
      if (result == gap_impossible) {
        // The forward link of before still leads to after, as it has not been touched yet; putting
        // back this one link restores the old chain.
        after->prev = before;
        return result;
      }
    }
    QEL_TRACE(blndtop_module_header, 30, "\nsplice in start of new chain");
    segments.front()->prev = before;
    before->next = segments.front();
    return result;
  }

  ffsegment_chain& chain_;
  ATTRIB_FFBLEND* const att_;
  ENTITY* const owner_;
};

}  // namespace

// A call takes the attribute's owner afresh and starts at depth 0.
gap_result fill_gap_in_chain(ffsegment_chain& chain, ffsegment* this_seg, ATTRIB_FFBLEND* att) {
  return gap_filler(chain, att).fill(this_seg, 0);
}

void go_on_to_open_end(ffsegment_chain& chain, ATTRIB_FFBLEND* att, blend_end end) {
  gap_filler(chain, att).go_on(end);
}

}  // namespace qel
