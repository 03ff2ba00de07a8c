/*
 * Cuts the ends of proto blend faces back to the body and takes apart an end cap shared by two of
 * them. Trimming walks the single loop of a face and puts one coedge in the place of the run round
 * each end cap, so the walker must renew its current and first coedges after a cut. Removing a
 * shared cap unhooks its coedges in pairs, the blend side before the lateral side, because the
 * second step reuses the point edge that the first may make. The edge itself goes last.
 */
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_utilities.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

bool is_blend_face_of_one_loop(FACE const* face) {
  return !face->is_lost() && face->loop() && !face->loop()->next() && find_seg_attrib(face->loop()->start());
}

// The nearest coedge, from this one on, whose far end is a place where the face may stop; null if there is none.
COEDGE* reach_the_body(COEDGE* from, bool forward) {
  // A contact will do if it is not out, or if it is marked. The test looks at the far end in the
  // direction of travel, so the starting coedge itself can be the answer. Every coedge passed must
  // carry a segment.
  COEDGE* coedge = from;
  for (int step = 0; step < max_loop_steps; ++step) {
    blend_int const* contact = segment_of(coedge)->contact(forward ? at_end : at_start);
    if (!contact->out() || contact->marked()) return coedge;
    coedge = forward ? coedge->next() : coedge->previous();
    if (coedge == from) return nullptr;
  }
  sys_error(BL_INTERNAL_ERR);
}

// Walks once round a face whose loop changes under it.
class end_trimmer {
 public:
  end_trimmer(FACE const* face, bool convex) : first_(face->loop()->start()), at_(first_), convex_(convex) {}

  // False when the face has no part that lies on the body.
  bool run() {
    // The loop changes during the walk, so the end is known only by meeting first_ again. When a
    // cut has taken first_ out of the loop, the new coedge becomes first_ and the walk makes a
    // whole further turn from there.
    for (int step = 0; step < max_loop_steps; ++step) {
      if (is_end_cap(find_seg_attrib(at_))) {
        if (!trim_end_cap()) return false;
      } else if (pointed_side_caps_are_trimmed()) {
        trim_pointed_side_cap();
      }
      at_ = at_->next();
      if (at_ == first_) return true;
    }
    sys_error(BL_INTERNAL_ERR);
  }

 private:
  bool trim_end_cap() {
    // Suppose side cap A leads into end cap B, with A's start on the body, B's start out and
    // unmarked, and B's end on the body. Going back passes B and stops at A, going forward stops
    // at B at once, and the run A to B becomes one coedge.
    COEDGE* from = reach_the_body(at_, false);
    COEDGE* to = from ? reach_the_body(at_, true) : nullptr;
    // If the coedge after `to` is `from`, the run takes in the whole loop and no part of the face
    // would be left.
    if (!to || from == to->next() || cap_partner(from, convex_) == to) return false;
    blend_int *start = segment_of(from)->start(), *end = segment_of(to)->end();
    // An end cap has to cross from one support to the other, so a run that comes back to its own
    // support cannot be replaced by one.
    if (start->support() == end->support()) return false;
    if (from == at_ && to == at_) return true;
    if (from->next() == to && from->start() == to->end() && from->end() == to->start()) sys_error(BL_INTERNAL_ERR);

    if (!cut_off(start, from, end, to, false)) return false;
    cap_coedge_point(at_, first_);
    return true;
  }

  // A side cap that runs straight into the other spring, or out of it, becomes an end cap. So do two that meet in a
  // point.
  void trim_pointed_side_cap() {
    ATT_BL_SEG const* cap = find_seg_attrib(at_);
    if (!is_side_cap(cap)) return;
    ATT_BL_SEG const *previous = find_seg_attrib(at_->previous()), *next = find_seg_attrib(at_->next());
    // At the point, the cap's end and the next segment's start share a place but not a support.
    // Taking the contact from the neighbour makes the new coedge cross between the supports, as an
    // end cap must.
    if (is_pointy_corner(cap, next)) {
      if (is_spring_edge(next)) {
        cut_off(cap->start(), at_, next->start(), at_, true);
      } else {
        cut_off(cap->start(), at_, next->end(), at_->next(), true);
      }
    } else if (is_pointy_corner(previous, cap) && is_spring_edge(previous)) {
      // The spring alone still ends at the point.
      if (ATT_BL_SEG* at_point = find_seg_attrib(at_->start(), cap->support())) at_point->lose();
      cut_off(previous->end(), at_, cap->end(), at_, true);
    }
  }

  // Puts one new coedge in the place of those from `from` to `to`.
  bool cut_off(blend_int* start, COEDGE* from, blend_int* end, COEDGE* to, bool force) {
    // On failure at_ and first_ stay as they were. On success the replaced coedges come back
    // through `loose` and are deleted here.
    COEDGE* loose = nullptr;
    COEDGE* cut = split_at_blend_ints(start, from->previous(), from, end, to, to->next(), convex_, split_and_mark,
                                      NULL_REF, NULL_REF, loose, force);
    if (!cut) return false;
    at_ = cut;
    if (first_->loop() != cut->loop()) first_ = cut;
    cap_delete_coedges({loose}, false);
    return true;
  }

  COEDGE* first_;
  COEDGE* at_;
  bool convex_;
};

void lose_face_of_pair(COEDGE* a, COEDGE* b) {
  FACE* face = a->face();
  remove_loop(a->loop());
  remove_face(face);
  a->lose();
  b->lose();
}

// The edge carries four coedges: two on blend faces and two behind them. The one facing the cap is
// recognised by its segment attribute, and the swap puts it in `facing` whichever way round the
// partner ring runs.
void remove_shared_end_cap(COEDGE* cap) {
  EDGE* edge = cap->edge();
  COEDGE* back = cap->partner()->partner();
  COEDGE *facing = cap->partner(), *other_back = back->partner();
  if (!find_seg_attrib(facing)) std::swap(facing, other_back);

  // The vertices are given neighbouring edges while the loop links still lead to them, before the
  // pairs are cut out.
  cap->start()->set_edge((cap->previous() == facing ? cap : cap->previous())->edge());
  cap->end()->set_edge((cap->next() == facing ? cap : cap->next())->edge());
  COEDGE* point = nullptr;
  disconnect_coedges(cap, facing, true, nullptr, point);
  disconnect_coedges(back, other_back, false, point);
  lose_face_of_pair(cap, facing);
  lose_face_of_pair(back, other_back);
  edge->lose();
}

// The loop of a spring that has shrunk to a point.
COEDGE* make_point_coedge(VERTEX* vertex, COEDGE* partner, bool blend_side) {
  auto* coedge = new COEDGE(partner ? partner->edge() : new EDGE(vertex, vertex), blend_side ? FORWARD : REVERSED);
  link_coedges(coedge, coedge);
  ATT_BL_SEG const* at_vertex = find_seg_attrib(vertex);
  if (!blend_side) {
    FACE* lateral = at_vertex && !at_vertex->outside() ? at_vertex->support()->lateral_face() : nullptr;
    new ATT_CAP_INFO(coedge, lateral, /*univex=*/false, /*external=*/true);
  } else if (at_vertex) {
    support_entity* support = at_vertex->support();
    // The spring still spans a whole period although both its ends are at one vertex. With a start
    // parameter of 2 and a period of 5, it runs from 2 to 7.
    blend_int* end = support->request_int(at_vertex->start()->param() + support->point_curve->param_period());
    new ATT_BL_SEG(coedge, at_vertex->start(), end, at_vertex->convexity());
  }
  return coedge;
}

bool branches(ATTRIB_EXPBLEND const* marker) {
  return marker->prev_faces().size() > 1 || marker->next_faces().size() > 1;
}

}  // namespace

void tidy_endcaps(BODY* body, bool convex) {
  for (FACE const* face : faces_of(body)) {
    if (is_blend_face_of_one_loop(face) && !end_trimmer(face, convex).run()) return;
  }
}

void merge_shared_endcaps(BODY* body) {
  for (FACE const* face : faces_of(body)) {
    if (!is_blend_face_of_one_loop(face)) continue;
    for (COEDGE* coedge : coedges_of(face)) {
      if (is_end_cap(find_seg_attrib(coedge)) && coedge->partner() && coedge->partner()->partner() != coedge) {
        // One call removes one cap at most. It returns at once because the removal destroys faces
        // and coedges that these loops are walking over.
        return remove_shared_end_cap(coedge);
      }
    }
  }
}

//     before_a -> a -> after_a              before_a --> after_b
//                               becomes                             and  a <-> b
//     before_b -> b -> after_b              before_b --> after_a
void disconnect_coedges(COEDGE* a, COEDGE* b, bool blend_side, COEDGE* partner, opt_ref<COEDGE*> made) {
  // After the swap, neighbours always stand as b before a. Then before_a is b and after_b is a, so
  // the ring that should hold the rest on that side is empty.
  if (b->previous() == a) std::swap(a, b);
  bool const adjacent = b->next() == a;
  made.set(nullptr);

  LOOP *const loop = a->loop(), *const other_loop = b->loop();
  COEDGE *const before_a = a->previous(), *const after_a = a->next();
  COEDGE *const before_b = b->previous(), *const after_b = b->next();
  link_coedges(a, b);
  link_coedges(b, a);
  link_coedges(before_b, after_a);
  link_coedges(before_a, after_b);
  // Two loops went in and two rings come out, the joined remainder and the pair, so the existing
  // loops are enough and no face is split.
  if (loop != other_loop) {
    loop->set_start(before_b);
    claim_ring(loop, before_b);
    other_loop->set_start(a);
    claim_ring(other_loop, a);
    return;
  }

  // Within one loop three rings result: the pair, the part from after_a to before_b, and the part
  // from after_b to before_a. An empty third ring is replaced by a point coedge. On the blend side
  // it stays as a second loop of the same face, while on the lateral side it is split off.
  cap_split_face(before_b, a, false);
  COEDGE* other_ring = before_a;
  if (adjacent) {
    other_ring = make_point_coedge(b->end(), partner, blend_side);
    made.set(other_ring);
  }
  if (blend_side) {
    add_loop(loop->face(), new LOOP(other_ring));
  } else {
    cap_split_face(before_b, other_ring, false);
  }
}

bool disconnect_face_atts(COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  ATTRIB_EXPBLEND* own = segment ? find_expblend_attrib(coedge->face()) : nullptr;
  if (!own || branches(own)) return false;

  bool const at_start = starts_on_left(segment);
  std::vector<FACE*> const& neighbours = at_start ? own->prev_faces() : own->next_faces();
  if (neighbours.empty() || !neighbours.front()) return true;
  ATTRIB_EXPBLEND* other = find_expblend_attrib(neighbours.front());
  // Both records are checked before either link is cleared, so a refusal leaves the two faces
  // joined as they were.
  if (!other || branches(other)) return false;

  (at_start ? own : other)->set_prev_face(nullptr);
  (at_start ? other : own)->set_next_face(nullptr);
  return true;
}

COEDGE* cap_reinstate_endcap(COEDGE* coedge, blend_int* contact, bool keep_curve_on_new) {
  // The coedge passed in keeps the first half and the answer is always the second, whichever of
  // them becomes the cap. The cap half loses its curve, since that no longer describes where it
  // will run.
  COEDGE* second_half = cap_split_coedge(coedge, contact->point());
  segment_of(coedge)->set_end(contact);
  segment_of(second_half)->set_start(contact);

  COEDGE* cap = keep_curve_on_new ? coedge : second_half;
  segment_of(cap)->set_cross_curve(false);
  cap->edge()->set_geometry(nullptr);
  cap->set_geometry(nullptr);

  if (!find_seg_attrib(coedge->end(), contact->support())) {
    new ATT_BL_SEG(coedge->end(), contact, nullptr, segment_of(coedge)->convexity());
  }
  return second_half;
}

}  // namespace qel
