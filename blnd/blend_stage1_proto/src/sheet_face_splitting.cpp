#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"

#include <array>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_utilities.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

constexpr int max_faces_round_vertex = 100;

// One end of the cut.
struct corner {
  blend_int* contact;
  COEDGE* before;
  COEDGE* after;

  VERTEX* vertex() const { return before->end(); }
  // Only a coedge of no length, standing for a spring shrunk to a point, is on both sides of it.
  bool degenerate() const { return before == after && !contact->support()->point_curve->cur(); }
};

// The coedges behind a corner: they pass through it the other way.
struct back_corner {
  COEDGE* arriving;
  COEDGE* leaving;

  explicit back_corner(corner const& front) : arriving(back_coedge(front.after)), leaving(back_coedge(front.before)) {}
  // There are none behind the free edges of a finished face.
  bool exists() const { return arriving && leaving; }
  bool in_one_loop() const { return arriving->loop() == leaving->loop(); }
};

// The coedges of the new edge. The first and last run from the first contact to the second.
struct cut_coedges {
  COEDGE* kept = nullptr;
  COEDGE* opposite = nullptr;
  COEDGE* back_kept = nullptr;
  COEDGE* back_opposite = nullptr;
};

bool has_surface(COEDGE const* coedge) { return coedge->face() && coedge->face()->geometry(); }

COEDGE* new_coedge(EDGE* edge, relative_sense sense, COEDGE* previous, COEDGE* next, LOOP* loop) {
  auto* coedge = new COEDGE(edge, sense, previous, next);
  coedge->set_loop(loop);
  return coedge;
}

void mark_external(COEDGE* coedge) { new ATT_CAP_INFO(coedge, nullptr, /*univex=*/false, /*external=*/true); }

bool has_spring_curve(COEDGE const* coedge) {
  CURVE const* geometry = coedge->edge()->geometry();
  return geometry && int_cur_of<blend_int_cur>(geometry->equation());
}

// Of the two contacts at a seam, a segment starts at the one where the spring before it ends, and ends at the one where
// the next starts.
void label(ATT_BL_SEG* segment, blend_int* start, blend_int* end, bool closed) {
  if (closed) {
    if (start == start->support()->first_int(on_left(start))) start = start->support()->last_int(on_left(start));
    if (end == end->support()->last_int(on_left(end))) end = end->support()->first_int(on_left(end));
  }
  segment->set_start(start)->set_end(end);
}

void make_vertex_at(corner& at) {
  double const t = at.contact->par(on_left(at.contact));
  at.after = cap_split_coedge(at.before, at.contact->point(), {.param = t});
}

// Splitting one coedge may move the other contact onto the new piece.
void make_vertices_at(corner& first, corner& second) {
  if (!first.after) {
    make_vertex_at(first);
    if (second.before == first.before) {
      blend_int const* far_end = segment_of(first.after)->end();
      if (second.after || second.contact->between(first.contact, far_end, on_left(first.contact))) {
        second.before = first.after;
      }
    }
  }
  if (!second.after) {
    make_vertex_at(second);
    if (second.before == first.before) first.before = second.after;
  }
}

bool faces_across_edge(COEDGE const* coedge, COEDGE const* other, bool convex) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return segment && !segment->spring() && cap_partner(coedge, convex) == other;
}

cut_coedges relabel_existing(corner const& first, corner const& second, bool convex) {
  cut_coedges cut{.kept = first.after, .back_kept = first.after->partner()};
  if (COEDGE* next = cut.kept->partner(); next && next->partner() != cut.kept) {
    cut.back_opposite = next->partner();
    cut.opposite = cut.back_opposite->partner();
    if (convex) std::swap(cut.opposite, cut.back_kept);
  }
  bool const closed = closed_blend(first.contact->support());
  label(segment_of(cut.kept), first.contact, second.contact, closed);
  if (ATT_BL_SEG* facing = find_seg_attrib(cut.opposite)) label(facing, second.contact, first.contact, closed);
  return cut;
}

// A round that is smaller than the tolerance of its corners has no section to cut along.
void reject_vanishing_section(corner const& first, corner const& second) {
  VERTEX const *a = first.vertex(), *b = second.vertex();
  if (!is_TVERTEX(a) || !is_TVERTEX(b) || a == b || !same_point(a->position(), b->position())) return;
  ATTRIB_EXPBLEND const* marker = find_expblend_attrib(first.before->face());
  auto const* round = marker ? entity_cast<ATTRIB_CONST_ROUND>(marker->imp_blend()) : nullptr;
  if (round && round->radius() < std::max(a->get_tolerance(), b->get_tolerance())) sys_error(BL_BAD_LOOP);
}

void split_or_join(COEDGE* a, COEDGE* b) {
  if (a->loop() == b->loop()) {
    cap_split_face(a, b, false);
  } else {
    cap_join_loops(a, b, true);
  }
}

void make_consecutive(FACE* earlier, FACE* later) {
  ATTRIB_EXPBLEND *first = find_expblend_attrib(earlier), *second = find_expblend_attrib(later);
  if (!first || !second) return;
  first->set_next_face(later);
  second->set_prev_face(earlier);
  if (earlier == later) return;
  for (FACE const* face : std::vector(second->next_faces())) {
    if (ATTRIB_EXPBLEND* marker = find_expblend_attrib(face)) marker->remove_prev_face(earlier);
  }
  for (FACE const* face : std::vector(first->prev_faces())) {
    if (ATTRIB_EXPBLEND* marker = find_expblend_attrib(face)) marker->remove_next_face(later);
  }
}

// A new edge displaces the one that its vertex records, which may be the only way to a fan that the cut leaves apart.
class kept_fans {
 public:
  explicit kept_fans(VERTEX* vertex) : vertex_(vertex) { cap_all_edges(vertex, edges_); }

  void record_again() const {
    for (EDGE* edge : edges_.array<EDGE>()) {
      if (!edge->is_lost() && edge->coedge() && ends_at(edge, vertex_)) cap_make_reachable(vertex_, edge);
    }
  }

 private:
  VERTEX* vertex_;
  ENTITY_LIST edges_;
};

// The new edge crosses the blend face from the one corner to the other. The part on its right is to go.
//
//     second.after <-- o <-- second.before         second.after <-- o   o <-- second.before
//                                                                   ^   |
//              the blend face               ->                 kept |   | opposite
//                                                                   |   v
//     first.before --> o --> first.after           first.before --> o   o --> first.after
cut_coedges cut_blend_side(corner const& first, corner const& second, bool convex) {
  auto* edge = new EDGE(first.vertex(), second.vertex());
  cut_coedges cut;
  cut.kept = new_coedge(edge, FORWARD, first.before, second.after, first.before->loop());
  cut.opposite = new_coedge(edge, REVERSED, second.before, first.after, second.before->loop());
  split_or_join(cut.kept, cut.opposite);

  bool const closed = first.contact->support()->point_curve->closed();
  label(new ATT_BL_SEG(cut.kept, nullptr, nullptr, convexity_of(convex)), first.contact, second.contact, closed);
  label(new ATT_BL_SEG(cut.opposite, nullptr, nullptr, convexity_of(convex)), second.contact, first.contact, closed);

  if (first.contact->support() != second.contact->support()) {
    FACE *earlier = cut.kept->face(), *later = cut.opposite->face();
    if (on_left(first.contact)) std::swap(earlier, later);
    make_consecutive(earlier, later);
  }
  return cut;
}

// Where another face of the sheet comes in at the corner, takes both coedges from the back face.
bool settle_in_back_face(back_corner& at) {
  if (at.in_one_loop()) return true;
  if (!has_surface(at.arriving)) {
    at.leaving = at.arriving->next();
  } else if (!has_surface(at.leaving)) {
    at.arriving = at.leaving->previous();
  }
  return at.in_one_loop();
}

// The face behind, whose loop runs the other way, is cut along the same edge, in which four faces then meet:
//
//      kept       |  to go            the blend face
//     ------------o------------
//      back_kept  |  back_opposite    the face behind, without a surface
void cut_back_faces(cut_coedges& cut, back_corner const& first, back_corner const& second, bool convex) {
  EDGE* edge = cut.kept->edge();
  cut.back_opposite = new_coedge(edge, FORWARD, first.arriving, second.leaving, first.arriving->loop());
  cut.back_kept = new_coedge(edge, REVERSED, second.arriving, first.leaving, second.arriving->loop());
  split_or_join(cut.back_opposite, cut.back_kept);
  set_partner_ring(edge, convex ? std::array{cut.kept, cut.opposite, cut.back_opposite, cut.back_kept}
                                : std::array{cut.kept, cut.back_kept, cut.back_opposite, cut.opposite});
  mark_external(cut.back_kept);
  mark_external(cut.back_opposite);
}

// The back coedge at the free end of a stitched edge, beyond its neighbour in a face there. More faces may have been
// stitched together round that vertex.
COEDGE* back_coedge_round_end(COEDGE const* neighbour, bool starts_there) {
  COEDGE* beyond = neighbour->partner();
  for (int step = 0; beyond && has_surface(beyond); ++step) {
    if (step == max_faces_round_vertex) sys_error(BL_INTERNAL_ERR);
    beyond = (starts_there ? beyond->next() : beyond->previous())->partner();
  }
  if (!beyond) sys_error(BL_INTERNAL_ERR);
  return beyond;
}

// One end of the cut lies on an edge that has been stitched to another face, so has no back face behind it. The cut
// through the back face goes on along that edge, which gets two back coedges again, to its free end.
void cut_back_face_round_neighbour(cut_coedges& cut, back_corner const& first, back_corner const& second,
                                   bool neighbour_at_second) {
  EDGE* edge = cut.kept->edge();
  COEDGE* shared = neighbour_at_second ? second.leaving : first.arriving;
  COEDGE* own = shared->partner();
  COEDGE *against = nullptr, *along = nullptr;
  if (neighbour_at_second) {
    LOOP* loop = first.arriving->loop();
    COEDGE *from = back_coedge_round_end(shared->next(), true), *to = back_coedge_round_end(own->previous(), false);
    cut.back_opposite = new_coedge(edge, FORWARD, first.arriving, nullptr, loop);
    cut.back_kept = new_coedge(edge, REVERSED, nullptr, first.leaving, loop);
    against = new_coedge(shared->edge(), !shared->sense(), from, cut.back_kept, loop);
    along = new_coedge(shared->edge(), shared->sense(), cut.back_opposite, to, loop);
  } else {
    LOOP* loop = second.arriving->loop();
    COEDGE *from = back_coedge_round_end(own->next(), true), *to = back_coedge_round_end(shared->previous(), false);
    cut.back_opposite = new_coedge(edge, FORWARD, nullptr, second.leaving, loop);
    cut.back_kept = new_coedge(edge, REVERSED, second.arriving, nullptr, loop);
    against = new_coedge(shared->edge(), !shared->sense(), cut.back_kept, to, loop);
    along = new_coedge(shared->edge(), shared->sense(), from, cut.back_opposite, loop);
  }
  cap_split_face(cut.back_kept, cut.back_opposite, false);
  set_partner_ring(edge, std::array{cut.kept, cut.back_kept, cut.back_opposite, cut.opposite});
  set_partner_ring(shared->edge(), std::array{against, shared, own, along});
  shared->edge()->set_coedge(shared->sense() == REVERSED ? against : shared);
  for (COEDGE* coedge : {cut.back_kept, cut.back_opposite, against, along}) mark_external(coedge);
}

bool cut_back_side(cut_coedges& cut, corner const& first, corner const& second, bool convex) {
  back_corner behind_first(first), behind_second(second);
  if (!behind_first.exists() || !behind_second.exists()) return false;
  if (behind_first.in_one_loop() && behind_second.in_one_loop()) {
    LOOP const* front = first.before->loop();
    if (behind_first.arriving->loop() == front || behind_second.arriving->loop() == front) sys_error(BL_INTERNAL_ERR);
  } else if (!blend_faces_may_be_cut_beside_finished_ones() || !settle_in_back_face(behind_first) ||
             !settle_in_back_face(behind_second)) {
    return false;
  }

  bool const first_stitched = has_surface(behind_first.arriving);
  bool const second_stitched = has_surface(behind_second.arriving);
  if (first_stitched && second_stitched) sys_error(BL_INTERNAL_ERR);
  if (first_stitched || second_stitched) {
    cut_back_face_round_neighbour(cut, behind_first, behind_second, second_stitched);
  } else {
    cut_back_faces(cut, behind_first, behind_second, convex);
  }
  return true;
}

cut_coedges cut_between(corner first, corner second, bool convex, split_mode mode, bool force) {
  if (first.after == second.before && is_cross_edge(find_seg_attrib(first.after)) && !has_spring_curve(first.after)) {
    return {};
  }
  make_vertices_at(first, second);

  bool already_joined = first.after == second.before;
  if (!already_joined && closed_blend(first.contact->support())) {
    already_joined = faces_across_edge(first.after, second.after, convex);
    if (!already_joined && (first.before == second.after || faces_across_edge(first.before, second.before, convex))) {
      return {};
    }
  }
  if (already_joined && !(force && existing_sections_may_be_cut_anew())) return relabel_existing(first, second, convex);

  if (rounds_within_their_tolerance_are_refused()) reject_vanishing_section(first, second);
  std::array const fans{kept_fans(first.vertex()), kept_fans(second.vertex())};
  cut_coedges cut = cut_blend_side(first, second, convex);
  if (mode == split_and_mark) segment_of(cut.opposite)->lose_flag = true;
  if (mode != split_blend_side && !cut_back_side(cut, first, second, convex)) return {};
  for (kept_fans const& at_corner : fans) at_corner.record_again();
  for (corner const& at : {first, second}) {
    if (at.degenerate()) cleanup_isol_vertex_coed(at.before, mode == split_blend_side);
  }
  return cut;
}

COEDGE* report(cut_coedges const& cut, opt_ref<COEDGE*> opposite, opt_ref<COEDGE*> back_kept,
               opt_ref<COEDGE*> back_opposite) {
  opposite.set(cut.opposite);
  back_kept.set(cut.back_kept);
  back_opposite.set(cut.back_opposite);
  return cut.kept;
}

void unlink_and_lose(COEDGE* coedge) {
  link_coedges(coedge->previous(), coedge->next());
  coedge->loop()->set_start(coedge->next());
  coedge->lose();
}

}  // namespace

COEDGE* split_at_blend_ints(blend_int* first, COEDGE* before_first, COEDGE* after_first, blend_int* second,
                            COEDGE* before_second, COEDGE* after_second, bool convex, split_mode mode,
                            opt_ref<COEDGE*> opposite, opt_ref<COEDGE*> back_kept, opt_ref<COEDGE*> back_opposite,
                            bool force) {
  return report(
      cut_between({first, before_first, after_first}, {second, before_second, after_second}, convex, mode, force),
      opposite, back_kept, back_opposite);
}

COEDGE* split_at_blend_ints_and_delete(blend_int* first, COEDGE* before_first, COEDGE* after_first, blend_int* second,
                                       COEDGE* before_second, COEDGE* after_second, bool convex,
                                       opt_ref<COEDGE*> opposite, opt_ref<COEDGE*> back_kept,
                                       opt_ref<COEDGE*> back_opposite) {
  cut_coedges cut = cut_between({first, before_first, after_first}, {second, before_second, after_second}, convex,
                                split_and_mark, false);
  if (cut.back_opposite && cut.back_opposite->loop() != cut.back_kept->loop()) {
    cap_delete_coedges({cut.back_opposite}, false);
    cut.opposite = cut.back_opposite = nullptr;
  }
  return report(cut, opposite, back_kept, back_opposite);
}

COEDGE* find_split_and_discard(FACE* face, blend_int* first, blend_int* second, bool convex, opt_ref<COEDGE*> opposite,
                               opt_ref<COEDGE*> back_kept, opt_ref<COEDGE*> back_opposite) {
  corner from{first, nullptr, nullptr}, to{second, nullptr, nullptr};
  find_blend_int_in_face(first, face, from.before, from.after);
  find_blend_int_in_face(second, face, to.before, to.after);
  if (!from.before || !to.before || (from.before == to.before && from.after == to.after)) {
    return report({}, opposite, back_kept, back_opposite);
  }
  return split_at_blend_ints_and_delete(first, from.before, from.after, second, to.before, to.after, convex, opposite,
                                        back_kept, back_opposite);
}

void cleanup_isol_vertex_coed(COEDGE* coedge, bool whole_face) {
  EDGE* edge = coedge->edge();
  COEDGE* partner = coedge->partner();
  coedge->start()->set_edge(coedge->next()->edge());
  unlink_and_lose(coedge);
  if (whole_face) {
    FACE* back_face = partner->face();
    remove_loop(partner->loop());
    partner->lose();
    remove_face(back_face);
  } else {
    unlink_and_lose(partner);
  }
  edge->lose();
}

}  // namespace qel
