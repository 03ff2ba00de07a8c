// How a face-face blend follows its owner and its supports through transforms, splits and merges.
#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// Tells whether nothing but one other edge meets this one at the given end. A missing vertex
// counts as no.
bool two_edges_meet(EDGE const* edge, blend_end end) {
  VERTEX* const vertex = end == at_start ? edge->start() : edge->end();
  if (!vertex) return false;
  if (!edge->coedge()) return vertex->count_edges() == 2;
  return end == at_start ? edges_around(vertex).size() == 2 : num_edges_at_vertex(vertex) == 2;
}

}  // namespace

// Tells whether the piece split off has the start of the former edge. If that ran from A to B and
// was cut at M, with M to B left here, then the piece ends where this edge starts and the answer
// is yes.
bool piece_has_start(EDGE const* edge, EDGE const* piece) {
  bool const follows = edge->end() == piece->start();
  bool const precedes = edge->start() == piece->end();
  if (follows != precedes) return precedes;
  // Both matches hold for the halves of a closed edge, and then the position on the common curve
  // decides. With 0.5 to 1 here and 0 to 0.5 on the piece, the middles are 0.75 and 0.25, so the
  // piece has the start.
  return edge->geometry() == piece->geometry() && edge->param_range().mid_pt() >= piece->param_range().mid_pt();
}

namespace {

// What is left of a stop where the piece with the end of the edge is shorter than it, and may go.
ffblend_end stop_beyond(ffblend_end stop, EDGE const* piece) {
  // A stop of 5 with a piece of length 3 leaves 2 for the other piece. With a piece of length 6
  // nothing is left, and the end goes back to its defaults.
  stop.setback -= piece->length();
  return stop.setback > QELresabs ? stop : ffblend_end();
}

}  // namespace

void ATTRIB_FFBLEND::set_support(int index, ENTITY* support) {
  // Null passes and clears the side, while an entity that is not a face is ignored.
  if (support && !is_FACE(support)) return;
  TRACE_STEP("\n\tsetting support ", index, " to ", support);
  if (index == left_support_index) set_left_face(static_cast<FACE*>(support));
  if (index == right_support_index) set_right_face(static_cast<FACE*>(support));
}

void ATTRIB_FFBLEND::normalise_supports() { normalise_support_chains(this); }

// A mirrored body is left right side out, so no transform changes the convexity.
void ATTRIB_FFBLEND::trans_data(QELtransf const& transform) {
  if (def_plane_) *def_plane_ *= transform;
  cached_geom_.reset();
  if (transform.reflect()) {
    // Subtracting from zero keeps a difference of 0 from turning into -0. The sign changes because
    // it depends on which side is left.
    for (ffblend_end* end : {&start_, &end_}) end->setback_diff = 0.0 - end->setback_diff;
  }
  // The plane and the cached geometry are dealt with in either case; just the sizes depend on this
  // setting. A difference of 1, reflected and scaled by 2, ends as -2.
  if (!sizes_follow_the_bodys_transform()) return;
  for (ffblend_end* end : {&start_, &end_}) {
    end->setback *= transform.scaling();
    end->setback_diff *= transform.scaling();
  }
}

// The owner's transform leads from the body's coordinates to the model's. Its inverse is for sizes
// that were given in the model's.
QELtransf ATTRIB_FFBLEND::owner_transform(bool inverse) const {
  QELtransf const to_model = get_owner_transf(owner());
  return inverse ? to_model.inverse() : to_model;
}

void ATTRIB_FFBLEND::trans_blend(blend_transform how) {
  // The qualified name keeps to the base's data. Derived blends scale their own sizes before they
  // call this, and an override reached from here would scale them again.
  if (sizes_follow_the_bodys_transform()) ATTRIB_FFBLEND::trans_data(owner_transform(how.inverse));
}

void ATTRIB_FFBLEND::trans_owner(QELtransf const& transform) {
  backup();
  ATTRIB_FFBLEND::trans_data(transform);
  if (!transform.reflect()) return;
  // Reflection exchanges the sides. The cached geometry is gone by now, so the faces can be
  // swapped without their setters.
  std::swap(left_face_, right_face_);
  std::swap(reorder_.left, reorder_.right);
}

// Takes the setback and its difference, but neither the stop angle nor the end condition.
void ATTRIB_FFBLEND::take_setback(blend_end which_end, ffblend_end const& from) {
  ffblend_end& end = which_end == at_start ? start_ : end_;
  set_field(end.setback, from.setback);
  set_field(end.setback_diff, from.setback_diff);
  set_field(end.setback_diff_set, from.setback_diff_set);
}

void ATTRIB_FFBLEND::split_setbacks(ATTRIB_FFBLEND* other) {
  if (!other || !blended_edge() || !other->blended_edge()) return;
  blend_end const end = piece_has_start(blended_edge(), other->blended_edge()) ? at_start : at_end;
  // Both ends are copied first, since the steps below overwrite the originals.
  ffblend_end const taken = end_data(end), kept = end_data(opposite(end));
  auto const set_stop = [](ATTRIB_FFBLEND& blend, blend_end which_end, ffblend_end const& stop) {
    blend.take_setback(which_end, stop);
    blend.set_field((which_end == at_start ? blend.start_ : blend.end_).stop_angle, stop.stop_angle);
  };
  other->take_setback(end, taken);
  // The real end has gone to the piece, so the end at the cut has no setback here.
  take_setback(end, {});
  if (taken.stop_angle != 0.0) {
    set_stop(*other, end, taken);
    // A stop is measured along the edge and may reach past the cut, so whatever the piece is too
    // short for carries on here.
    set_stop(*this, end, stop_beyond(taken, other->blended_edge()));
  }
  // The same holds for the end that stays: if this edge is shorter than its stop, the rest goes to
  // the piece, at the cut.
  if (kept.stop_angle != 0.0) set_stop(*other, opposite(end), stop_beyond(kept, blended_edge()));
}

void ATTRIB_FFBLEND::split_owner(ENTITY* piece) {
  if (!piece) return;
  TRACE_STEP("\n\nsplit_owner (attrib_ffblend): this ", this, " on ", owner(), " new_ent ", piece);
  if (!is_EDGE(piece) && !is_FACE(piece)) return;

  ATTRIB_FFBLEND* const twin = copy();
  // The twin has to be on its edge before split_setbacks() can compare the two.
  twin->move(piece);
  if (is_FACE(piece)) {
    // copy() leaves the convexity out, and a face has no edge from which it could be found again.
    twin->set_cvxty(cvxty_);
    TRACE_STEP("\n\tCOPY attrib ffblend obtaining ", twin);
    // For other kinds of blend on an edge, the twin keeps whatever copy() gave it.
    copy_support_chains(this, twin);
  } else if (is_ATTRIB_CONST_ROUND(this) || is_ATTRIB_CONST_CHAMFER(this)) {
    split_setbacks(twin);
  }
}

// Where this edge meets the one that is being merged into it, the other's far end becomes its own.
void ATTRIB_FFBLEND::take_far_setbacks(ATTRIB_FFBLEND const& going) {
  EDGE const* const kept_edge = blended_edge();
  EDGE const* const going_edge = going.blended_edge();
  if (!kept_edge || !going_edge) return;
  for (blend_end const end : {at_end, at_start}) {
    // Where more edges meet, the vertex is no plain joint between the two, and the setback there
    // stays.
    if (!two_edges_meet(kept_edge, end)) continue;
    VERTEX const* const joint = end == at_start ? kept_edge->start() : kept_edge->end();
    // If both edges run the same way, the end of one meets the start of the other, and the far end
    // has the same name as the one replaced. If they run against each other, it is the opposite
    // one.
    if (joint == (end == at_start ? going_edge->end() : going_edge->start())) {
      take_setback(end, going.end_data(end));
    } else if (joint == (end == at_start ? going_edge->start() : going_edge->end())) {
      take_setback(end, going.end_data(opposite(end)));
    }
  }
}

namespace {

// Of two edges that meet.
bool run_against_each_other(EDGE const* edge, EDGE const* next) {
  bool const follow = edge->end() == next->start() || edge->start() == next->end();
  // Edges from A to B and from C to B run against each other. A pair that closes a ring, from A to
  // B and from B to A, counts as following although both vertices are shared.
  return !follow && (edge->start() == next->start() || edge->end() == next->end());
}

}  // namespace

// If this owner stays, it takes the far setbacks of the other's blend. If it goes, this blend
// moves to an owner that has none; otherwise the other's blend survives and takes over the support
// chains of this one, or on an edge its far setbacks.
void ATTRIB_FFBLEND::merge_owner(ENTITY* other, bool delete_owner) {
  TRACE_STEP("\nmerge_owner: (delete_owner ", delete_owner, ") this ", this, " other_ent ", other);
  ATTRIB_FFBLEND* const other_blend = find_ffblend_attrib(other);
  TRACE_STEP("\n\tother_att ", other_blend);

  if (!delete_owner) {
    if (other_blend) take_far_setbacks(*other_blend);
  } else if (!other_blend) {
    // Has to be found out before move(), after which blended_edge() is the other edge.
    bool const turns =
        blended_edge() && is_EDGE(other) && run_against_each_other(blended_edge(), static_cast<EDGE*>(other));
    set_def_plane(NULL_REF);
    move(other);
    if (!turns) return;
    reverse();
    // On an edge that runs the other way, the ends change places and the differences change sign:
    // a start difference of 1 becomes an end difference of -1.
    for (ffblend_end* end : {&start_, &end_}) end->setback_diff = 0.0 - end->setback_diff;
    std::swap(start_, end_);
  } else if (is_FACE(other)) {
    merge_support_chains(this, other_blend, "this_sup_face", "other_sup_face");
  } else {
    // The roles are exchanged here, because it is the other edge that remains.
    other_blend->take_far_setbacks(*this);
  }
}

}  // namespace qel
