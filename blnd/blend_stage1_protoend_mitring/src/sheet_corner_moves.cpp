/*
 * Slides a corner at the open end of a blend face along its spring and keeps the contacts recorded
 * there in step. corner_mover first removes the spring coedges that the corner would pass
 * entirely, then move_sheet_corner_actual changes the topology, and last the contact at the new
 * corner is recorded, with capping put off if it lies off the support. A corner that reaches the
 * far end of its edge removes the edge or closes it into a ring. A move that cannot be made raises
 * BL_MITRE_AWRY or is answered with corner_not_moved.
 */
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr double nearly_full_turn = 1.9 * QEL_PI;
constexpr double small_turn = 0.1 * QEL_PI;

// ---- The move

bool on_whole_ellipse(EDGE const* edge) {
  return is_ELLIPSE(edge->geometry()) && edge->geometry()->equation().periodic();
}

double angular_length(EDGE const* edge) { return std::min(edge->param_range().length(), QEL_TWO_PI); }

// An arc that is nearly a full turn would be mistaken for a short one once its corner has passed its other end.
// Answers the coedge that is now at the corner.
COEDGE* halve_if_overlapping(COEDGE* coedge, VERTEX const* corner, QELposition const& target) {
  EDGE* const edge = coedge->edge();
  if (!mitres_halve_long_arcs() || !on_whole_ellipse(edge) || angular_length(edge) <= nearly_full_turn) return coedge;
  bool const corner_starts = corner == edge->start();
  double const t = edge->oriented_curve()->param(target);
  // The turn left between the target and the far end, less whole turns. On an arc from 0 to 6.1
  // whose start moves back to -0.2 it is 6.3, or 0.02 with a full turn taken off. That is under
  // 0.1 pi, so the arc is split at its middle.
  double const turn = corner_starts ? edge->end_param() - t : t - edge->start_param();
  if (turn - QEL_TWO_PI * std::floor(turn / QEL_TWO_PI) > small_turn) return coedge;

  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(edge->mid_pos())));
  return corner_starts ? coedge : coedge->sense() == FORWARD ? coedge->next() : coedge->previous();
}

bool closes_round_its_axis(FACE const* face) {
  SURFACE const* shape = face->geometry();
  if (is_SPLINE(shape)) return shape->equation().closed_v();
  if (!is_CONE(shape)) return is_TORUS(shape);
  ATTRIB_EXPBLEND const* marker = find_expblend_attrib(face);
  ATTRIB_BLEND const* blend = marker ? marker->imp_blend() : nullptr;
  return blend && blend->continuity(left_side) == position_continuous &&
         blend->continuity(right_side) == position_continuous;
}

// Takes the section of the blend through the target and looks for another spring of the loop that
// crosses it. The parameter is brought into the edge's range first, as on a periodic curve the
// crossing may be given a turn away.
bool section_meets_other_spring(COEDGE const* coedge, QELposition const& target) {
  surface const& shape = coedge->face()->geometry()->equation();
  std::unique_ptr<curve> const section = shape.u_param_line(shape.find_foot(target).uv.v);
  if (!section) return false;
  for (COEDGE const* other : coedges_of(coedge->loop())) {
    EDGE const* edge = other->edge();
    if (other == coedge || !edge->geometry() || !segment_kinds::runs_along(find_seg_attrib(other))) continue;
    curve const& spring = edge->geometry()->equation();
    curve_curve_list const crossings = int_cur_cur(spring, *section, get_edge_box(edge));
    for (curve_curve_int const& crossing : records_of(crossings)) {
      QELinterval const range = edge->curve_range();
      if (range >> reduce_to_range(range, spring.natural_period(), crossing.param1)) return true;
    }
  }
  return false;
}

// With its corner at its far end, a spring on a closed curve has either vanished or become a whole ring.
bool becomes_ring(COEDGE const* coedge, QELposition const& target) {
  return closes_round_its_axis(coedge->face()) && !section_meets_other_spring(coedge, target);
}

// ---- The spring and its contacts

class corner_mover {
 public:
  corner_mover(segend const& section, blend_end end, QELposition const& target, opt_ref<bool> unhandled)
      : section_(section),
        end_(end),
        target_(target),
        unhandled_(unhandled),
        spring_(onward(section.cross_sh_coed->partner())) {}

  corner_move move(opt_ref<FACE*> shrunk_face) {
    pass_over_springs();
    VERTEX* const far_vertex = end_ == at_start ? spring_->end() : spring_->start();
    corner_move const result =
        move_sheet_corner_actual(spring_->edge(), corner(), far_vertex, spring_, target_, shrunk_face);
    if (result != corner_moved) return result;

    // Fetched again, since the move may have split the edge and left another coedge at the corner.
    spring_ = onward(section_.cross_sh_coed->partner());
    ATT_BL_SEG* const segment = find_seg_attrib(spring_);
    blend_int* const contact = segment ? find_blend_int_at_pos(target_, segment->support(), false) : nullptr;
    if (!contact) return result;
    record_contact(segment, contact);
    if (contact->before() == bl_cont_out && contact->after() == bl_cont_out) delay_capping(segment, contact);
    return result;
  }

 private:
  COEDGE* onward(COEDGE const* coedge) const { return end_ == at_start ? coedge->next() : coedge->previous(); }
  COEDGE* backward(COEDGE const* coedge) const { return end_ == at_start ? coedge->previous() : coedge->next(); }
  VERTEX* corner() const { return end_ == at_start ? spring_->start() : spring_->end(); }

  // new_mitre_sheet_end reads the flag after trapping the error, and if it may defer, answers
  // false instead of raising.
  [[noreturn]] void fail() const {
    if (blnd_process_graphs.on()) unhandled_.set(true);
    bl_sys_error(BL_MITRE_AWRY, section_.blend_edge, section_.blend_vertex);
  }

  // Removes the coedges of the spring that the corner goes right past.
  void pass_over_springs() {
    if (!spring_->edge()->geometry()) fail();
    curve const& path = spring_->edge()->geometry()->equation();
    double t = path.param(target_);
    double const speed = path.eval_deriv_len(t);
    // From here on t is measured along the coedge, like its range, so a coedge that runs against
    // the curve has the sign turned.
    if (spring_->sense() != spring_->edge()->sense()) t = -t;

    QELinterval const range = spring_->param_range();
    auto const beyond_far_end = [&] { return end_ == at_start ? t - range.end_pt() : range.start_pt() - t; };
    double const period = path.natural_period();
    // A period back, unless that is more than half a period behind the corner, or on a later part of the spring. One
    // that has left the body and come back may go round by more than that.
    bool const turns = corners_may_move_past_a_whole_spring();
    while (period > 0.0 && beyond_far_end() > 0.0 && beyond_far_end() + range.length() > 0.5 * period) {
      // Example: a spring from 0 to 1 on a curve of period 6.28, with the corner at its start. A
      // target at 6 is 5 beyond the far end and 0.28 behind the corner, under a twentieth of the
      // period, so it is read as -0.28. One at 5 is 1.28 behind, and stays at 5 if a later coedge
      // of the spring holds it.
      double const behind = period - beyond_far_end() - range.length();
      if (turns && behind > small_turn / QEL_TWO_PI * period && spring_holding(t)) break;
      t += end_ == at_start ? -period : period;
    }
    // A distance of QELresabs turned into a parameter step: at a speed of 5 the tolerance is a
    // fifth of QELresabs. The test on the speed avoids dividing by nearly zero.
    double const tol = corners_pass_their_spring_by_distance() && speed > QELresnor ? QELresabs / speed : QELresnor;
    bool const overshoots = beyond_far_end() > tol;

    COEDGE* const holder =
        corners_may_move_past_a_whole_spring() && (overshoots || path.periodic()) ? spring_holding(t) : nullptr;
    if (!holder) {
      if (overshoots) fail();
      return;
    }
    // The caps must be stitched before the loop below deletes the coedges they are found through.
    // That loop ends because spring_holding found the holder by the same onward steps that bl_kev
    // answers with.
    stitch_caps_up_to(holder);
    while (spring_ != holder) spring_ = bl_kev(spring_, end_);
  }

  // Looks past the present spring for a later coedge on the same support whose range holds t.
  // Coedges without a segment are stepped over, while one of another kind or support ends the
  // search. The count ends the walk before it comes round to spring_ again.
  COEDGE* spring_holding(double t) const {
    ATT_BL_SEG const* const first = find_seg_attrib(spring_);
    if (!first) return nullptr;
    COEDGE* coedge = onward(spring_);
    for (auto steps = ring_of(spring_).size(); steps > 1; --steps, coedge = onward(coedge)) {
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      if (!segment) continue;
      if (!segment_kinds::runs_along(segment) || segment->support() != first->support()) break;
      if (coedge->param_range() >> t) return coedge;
    }
    return nullptr;
  }

  void stitch_caps_up_to(COEDGE const* holder) const {
    auto const caps = [](COEDGE const* coedge) { return find_seg_attrib(coedge) && find_seg_attrib(coedge)->cap(); };
    for (COEDGE *own = spring_, *beyond = spring_->partner(); beyond && own != holder;) {
      COEDGE *const next_own = onward(own), *const next_beyond = backward(beyond);
      if (caps(own) && caps(beyond) && own->partner() != beyond) stitch_bl_coedges(own, beyond);
      own = next_own;
      beyond = next_beyond;
    }
  }

  void record_contact(ATT_BL_SEG* segment, blend_int* contact) const {
    support_entity* const support = contact->support();
    // If the contact found is the one already at the spring's other end, the corner has come right
    // round. Both ends would then share a contact, so one a period away is asked for: with period
    // 6 and parameter 1, moving the start on a support that is not reversed gives -5.
    if (contacts_move_on_by_a_turn() && periodic_blend(support) && contact == segment->contact(opposite(end_))) {
      double const period = support->point_curve->param_range().length();
      contact = support->request_int(contact->param() + ((end_ == at_start) != support->reversed ? -period : period));
    }
    end_ == at_start ? segment->set_start(contact) : segment->set_end(contact);
    if (ATT_BL_SEG* at_corner = find_seg_attrib(corner())) at_corner->set_start(contact);
    if (ATT_BL_SEG* across = find_seg_attrib(backward(spring_))) {
      end_ == at_start ? across->set_end(contact) : across->set_start(contact);
    }
    if (!moved_corners_are_recorded_afresh()) return;
    EDGE const* blended = entity_cast<EDGE>(support->blend->owner());
    attach_vertex_atts(corner(), support->blend,
                       blended ? side_coedge(blended, support->reversed ? left_side : right_side) : nullptr);
  }

  // The corner has left its support, so the stretch back to where it did is to be capped once the mitre is made.
  void delay_capping(ATT_BL_SEG const* segment, blend_int const* contact) const {
    bool const left = contact->support()->reversed;
    blend_int const* boundary = contact;
    // Follows the contacts of the support to its boundary. Their number limits the walk, so a ring
    // of contacts with no boundary ends in null and then in fail().
    for (auto steps = contact->support()->contacts().size(); boundary && !boundary->boundary(); --steps) {
      boundary = steps > 0 ? boundary->next_int((end_ == at_start) == left) : nullptr;
    }
    COEDGE const* capping = boundary ? boundary->capping_coed(edge_side_of_spring(end_)) : nullptr;
    if (!capping || !capping->edge() || !section_.blend_edge) fail();

    if (!mitres_delay_side_caps()) {
      edge_convexity_class const convexity = blend_edge_convexity(capping->edge());
      if (convexity == other_edge_class || convexity != blend_edge_convexity(section_.blend_edge)) fail();
      return;
    }
    COEDGE *in = nullptr, *out = nullptr;
    find_blend_int_in_face(boundary, spring_->face(), in, out);
    if (!out && boundary->between(segment->start(), segment->end(), left)) {
      in = cap_split_coedge(spring_, boundary->point(), {.param = boundary->par(left)});
    }
    // The part outside lies between the corner and the boundary: spring_ itself for a corner at
    // the start, `in` for one at the end.
    ATT_BL_SEG* const outside = find_seg_attrib(end_ == at_start ? spring_ : in);
    if (segment_kinds::is_side_cap(outside)) outside->set_delay_capping(true);
  }

  segend const& section_;
  blend_end end_;  // Of the spring coedge, at the corner.
  QELposition target_;
  opt_ref<bool> unhandled_;
  // Must stay below end_: the constructor sets this with onward(), which reads end_, and members
  // are initialised in the order they are declared.
  COEDGE* spring_;
};

}  // namespace

COEDGE* bl_kev(COEDGE* coedge, blend_end end) {
  COEDGE* const neighbour = end == at_start ? coedge->next() : coedge->previous();
  // A closed edge has a single vertex and nothing to merge. Otherwise the vertex that stays is
  // named first and takes over the attributes of the one removed.
  if (coedge->start() != coedge->end()) {
    end == at_start ? merge_attrib(coedge->end(), coedge->start()) : merge_attrib(coedge->start(), coedge->end());
  }
  collapse_coedge(coedge, end == at_start);
  return neighbour;
}

corner_move move_sheet_corner_actual(EDGE* edge, VERTEX* corner, VERTEX* far_vertex, COEDGE* coedge,
                                     QELposition const& target, opt_ref<FACE*> shrunk_face) {
  lose_attribs<ATTRIB_ADJEDGE>(corner);
  coedge = halve_if_overlapping(coedge, corner, target);
  edge = coedge->edge();

  bool const reaches_far_end = target == far_vertex->position();
  if (reaches_far_end) {
    if (mitres_halve_long_arcs() && on_whole_ellipse(edge) && angular_length(edge) > QEL_PI)
      bl_sys_error(BL_MITRE_AWRY);
    bool const closed = edge->geometry() && edge->geometry()->equation().closed();
    // A closed curve may become a ring and an open one may vanish, and each case has its own
    // switch. With that switch off the corner stays where it is.
    if (!(closed ? corners_may_close_a_ring() : corners_may_move_past_a_whole_spring())) return corner_not_moved;
    if (!closed || !becomes_ring(coedge, target)) {
      if (mitres_replace_slivers()) shrunk_face.set(coedge->face());
      bl_kev(coedge, corner == coedge->start() ? at_start : at_end);
      return corner_edge_removed;
    }
  }

  corner->set_geometry(new APOINT(target));
  if (reaches_far_end) fuse_vertices(corner, far_vertex);
  // The old range and box belong to the edge's former ends and would be wrong for the new corner.
  edge->set_param_range(NULL_REF);
  edge->set_bound(nullptr);
  if (auto* tolerant = entity_cast<TVERTEX>(corner); tolerant && moved_corners_are_measured_again())
    tolerant->set_update(true);
  return corner_moved;
}

corner_move move_sheet_corner(segend* section, bool pair, blend_side side, QELposition const& target,
                              opt_ref<FACE*> shrunk_face, opt_ref<bool> unhandled) {
  intercept& icpt = section->side_intercept(side);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nmove_sheet_corner: pair ", pair ? "left" : "right", " seg ",
                  side == left_side ? "left" : "right", " from ", icpt.sheet_pos(), " to ", target);
  // Written before the move, so the intercept has the new position even if the answer is
  // corner_not_moved.
  icpt.pos = target;
  return corner_mover(*section, pair ? at_start : at_end, target, unhandled).move(shrunk_face);
}

void call_move_sheet_corner(segend* first, segend* second, COEDGE const* first_spring, COEDGE const* second_spring,
                            QELposition const& target, blend_side side, bool move_first) {
  COEDGE const* spring = move_first ? first_spring : second_spring;
  // This local hides the enumerator of the same name and is passed on as `pair`. On the left side
  // the first blend moves its start and the second its end; on the right it is the other way
  // round.
  bool const at_start = move_first == (side == left_side);
  if (distance((at_start ? spring->start() : spring->end())->position(), target) <= QELresabs) return;
  bool const forward = first->blend_vertex == (move_first ? first->blend_edge->end() : second->blend_edge->start());
  move_sheet_corner(move_first ? first : second, at_start, forward == (side == left_side) ? left_side : right_side,
                    target);
}

}  // namespace qel
