/*
 * Ties a coedge or vertex to the blend contacts at its start and end, along with data on cross
 * sections, stops and neighbouring sequence edges. Two contacts on one support make a spring
 * segment, and on different supports a cross segment. When a spring coedge is split, both pieces
 * and the new vertex receive segments that share the contact at the cut. The finders at the end
 * walk a vertex's segments, since it can carry several.
 */
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_SEG);

ATT_BL_SEG::cross_section const ATT_BL_SEG::no_section;

namespace {

template <class Test>
ATT_BL_SEG* first_segment(VERTEX const* vertex, Test passes) {
  ATT_BL_SEG* segment = find<ATT_BL_SEG>(vertex);
  while (segment && !passes(segment->support())) segment = find_next_seg_attrib(segment);
  return segment;
}

}  // namespace

ATT_BL_SEG* ATT_BL_SEG::duplicate(ENTITY* new_owner) const {
  auto* twin = new ATT_BL_SEG(*this);
  // The copy starts without a mate or a delayed capping; both remain with the original alone.
  twin->mate = nullptr;
  twin->delay_capping_ = false;
  twin->move(new_owner);
  return twin;
}

COEDGE* ATT_BL_SEG::coedge() const { return entity_cast<COEDGE>(owner()); }

// Null when there is no start contact, so a predicate given to first_segment has to accept a null
// support.
support_entity* ATT_BL_SEG::support() const { return start_ ? start_->support() : nullptr; }

ATT_BL_SEG* ATT_BL_SEG::set_start(blend_int* contact) {
  set_field(start_, contact);
  return this;
}

ATT_BL_SEG* ATT_BL_SEG::set_end(blend_int* contact) {
  set_field(end_, contact);
  return this;
}

ATT_BL_SEG* ATT_BL_SEG::set_new_att(ATTRIB_BLEND* att) {
  set_field(new_att_, att);
  return this;
}

// With either contact missing both spring() and cross() are false, so one is not the negation of
// the other.
bool ATT_BL_SEG::spring() const { return start_ && end_ && start_->support() == end_->support(); }

bool ATT_BL_SEG::cross() const { return start_ && end_ && start_->support() != end_->support(); }

bool ATT_BL_SEG::outside() const {
  // Needs a start contact. A reversed support runs against the order of the contacts, so what lies
  // after the start is read from its before side.
  return (support()->reversed ? start_->global_before() : start_->global_after()) == bl_cont_out;
}

bool ATT_BL_SEG::tolerant() const { return (start_ && start_->tolerant()) || (end_ && end_->tolerant()); }

ATT_BL_SEG* ATT_BL_SEG::set_cross_info(QELposition const& reference, QELposition const& spine,
                                       QELunit_vector const& direction) {
  // Unchanged values return before backup(), so repeating a call records no change.
  if (cross_curve_ && cross_ref_pos() == reference && cross_spine_pos() == spine && cross_dir() == direction) {
    return this;
  }
  backup();
  section_.reset(new cross_section{reference, spine, direction});
  cross_curve_ = true;
  return this;
}

void ATT_BL_SEG::set_stop_angle(double angle) {
  // An angle replaces a stop of any kind, while set_stop_surface and set_stop_face only fill an
  // empty one. The first surface or face therefore stays until an angle is set.
  if (stop_kind() == bl_stop_at_angle && stop_angle() == angle) return;
  backup();
  stop_.reset(new stop{.kind = bl_stop_at_angle, .angle = angle});
}

void ATT_BL_SEG::set_stop_surface(surface const& sf) {
  if (!stop_) stop_.reset(new stop{.kind = bl_stop_at_surface, .shape = sf.copy_surf()});
}

void ATT_BL_SEG::set_stop_face(FACE* face) {
  if (face && !stop_) stop_.reset(new stop{.kind = bl_stop_at_face, .face = face});
}

COEDGE* ATT_BL_SEG::seq_coed(blend_end end, blend_seq const* seq, opt_ref<blend_edge*> edge,
                             opt_ref<blend_edge*> neighbour) const {
  COEDGE* recorded = seq_coed_[end];
  blend_edge* found = recorded && seq ? seq->find_edge(recorded->edge()) : nullptr;
  edge.set(found);
  // If the recorded coedge runs the same way as the found edge, its end asks for the neighbour
  // at_start and its start for the one at_end. Opposite senses swap the two.
  neighbour.set(found ? found->neighbour((recorded->sense() == found->sense) != (end == at_end) ? at_end : at_start)
                      : nullptr);
  // The recorded coedge is returned even when no sequence is given or it does not contain the
  // edge; edge and neighbour are then null.
  return recorded;
}

bool ATT_BL_SEG::was_split_at_end(ENTITY const* piece) const {
  COEDGE const* own = coedge();
  // If next and previous are the same coedge, the loop cannot tell which side the piece is on, and
  // the positions below decide.
  if (split_coedges_follow_their_loop() && own->next() != own->previous()) {
    if (piece == own->next()) return true;
    if (piece == own->previous()) return false;
  }
  // If this coedge still begins at its start contact, it was its far end that was cut off.
  return distance(own->start()->position(), start_->point()) <= QELresabs;
}

void ATT_BL_SEG::end_at(blend_end end, blend_int* contact) {
  backup();
  (end == at_end ? end_ : start_) = contact;
  // The sequence coedge was recorded for the end being replaced, so it does not carry over to the
  // new contact.
  seq_coed_[end] = nullptr;
}

void ATT_BL_SEG::split_owner(ENTITY* piece) {
  ATT_BL_SEG* twin = duplicate(piece);
  // On a vertex, or for a segment that is not a spring, the piece just keeps the full copy and no
  // contact is changed.
  if (!coedge() || !spring()) return;

  blend_end const end = was_split_at_end(piece) ? at_end : at_start;
  VERTEX* vertex = end == at_end ? coedge()->end() : coedge()->start();
  curve const* path = support()->point_curve->cur();
  // A spring that is a point has no curve to take a parameter from, so the segment's existing
  // contact at that end is used again.
  blend_int* cut = path ? support()->request_int(path->param(vertex->position())) : contact(end);
  // Splitting a segment from A to B at C, with the piece after the cut, leaves A to C here and C
  // to B on the twin. The new vertex gets a segment that starts at C and has no end.
  twin->end_at(opposite(end), cut);
  end_at(end, cut);
  duplicate(vertex)->set_start(cut)->set_end(nullptr);
}

void ATT_BL_SEG::merge_owner(ENTITY* other, bool delete_owner) {
  // Once this owner is to be deleted, the segment moves to the surviving entity; otherwise it
  // stays where it is.
  if (delete_owner && merged_edges_keep_their_contacts()) move(other);
}

void ATT_BL_SEG::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  if (end_) debug_string("Type", spring() ? "Spring" : "Cross", file);
  debug_title(end_ ? "Start" : "At", file);
  debug_newline(file);
  if (!end_) return;
  debug_title("End", file);
  debug_newline(file);
  debug_string("Primary", primary ? "Yes" : "No", file);
}

// The pointers go on naming the originals: a copied sheet is only a trial, worked against the same body.
void ATT_BL_SEG::copy_common(ATT_BL_SEG const& source, entity_map const& copies) {
  ATTRIB_BLINFO::copy_common(source, copies);
  primary = source.primary;
  mate = source.mate;
  near_tangent_mate = source.near_tangent_mate;
  start_ = source.start_;
  end_ = source.end_;
  convexity_ = source.convexity_;
  new_att_ = source.new_att_;
  section_ = source.section_;
  coi_face_ = source.coi_face_;
  stop_ = source.stop_;
  seq_coed_ = source.seq_coed_;
  edges_possible_ = source.edges_possible_;
  delay_capping_ = source.delay_capping_;
}

ATT_BL_SEG* find_seg_attrib(COEDGE const* coedge) { return find<ATT_BL_SEG>(coedge); }

ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex) { return find<ATT_BL_SEG>(vertex); }

ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex, ATTRIB_BLEND const* att) {
  // A null att accepts the first segment. Otherwise segments without a support are passed over
  // before their blend is read.
  return first_segment(vertex, [&](support_entity const* own) { return !att || (own && own->blend == att); });
}

ATT_BL_SEG* find_seg_attrib(VERTEX const* vertex, support_entity const* support) {
  return first_segment(vertex, [&](support_entity const* own) { return !support || own == support; });
}

}  // namespace qel
