// The geometry of a face-face blend, and its chain of segments.
#include <algorithm>
#include <array>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1/segment_gaps.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1/src/face_face_run.hpp"
#include "blnd/blend_stage1/src/remote_deletion.hpp"
#include "blnd/blend_stage1/src/sphere_check.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_proto/proto_segments.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

debug_break const blend_surface_break("make_sheet_faces_for_ff: Blend Surface", "Blend");
debug_break const chain_faces_break("make_sheet_faces_for_ff: Chain Faces", "Blend");

bool is_closed_intcurve(point_cur const& spring) {
  return spring.is_curve() && is_intcurve(spring.cur()) && spring.cur()->closed();
}

// The ball then leaves the faces beside the edge, and may still come round to where it began over others.
bool leaves_body(point_cur const& spring, BODY const* body) {
  // Sixteen places are tried, at i/16 of the parameter range for i from 0 to 15. The end of the
  // range needs no try of its own, as a closed curve is back at its start there.
  constexpr int places = 16;
  if (!spring.is_curve() || !spring.cur()->closed()) return false;
  QELinterval const range = spring.cur()->param_range();
  for (int i = 0; i < places; ++i) {
    QELposition const place = spring.cur()->eval_position(range.interpolate(static_cast<double>(i) / places));
    if (point_in_body(place, body) != point_boundary) return true;
  }
  return false;
}

// Both neighbours must be there and be distinct. In a ring of two edges prev and next are the same
// edge, so the answer is false, as it is for an edge that is its own neighbour. A true answer also
// proves that edge is not null.
bool has_two_other_neighbours(blend_edge const* edge) {
  return edge && edge->prev && edge->next && edge->prev != edge && edge->next != edge && edge->prev != edge->next;
}

bool starts_concave(EDGE const* edge) {
  bl_ed_convexity const convexity = bl_edge_start_convex(edge);
  return convexity == bl_ed_concave || convexity == bl_ed_concave_smooth;
}

ATTRIB_VBLEND* bi_blend_at(VERTEX const* vertex) {
  ATTRIB_VBLEND* blend = find_vblend_attrib(vertex);
  return blend && blend->bi_blend() ? blend : nullptr;
}

// A missing section, missing geometry or a point spine is reported as no gap, so a true answer
// guarantees that fill_gap_in_chain finds both sections it dereferences. Sections that coincide or
// meet nearly tangent need nothing between them.
bool gap_after(ffsegment* segment, ffsegment* next) {
  if (!next || !segment->ffbl_geom || !segment->ffbl_geom->spine.is_curve()) return false;
  segend const* end = segment->end.get();
  segend const* start = next->start.get();
  if (!end || !start) return false;
  QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nlooking for initial gap in chain: this_seg ", segment, " next_seg ",
                  next, "\n\tthis_pos ", end->spine_pos, "\n\tnext_pos ", start->spine_pos);
  return !segends_coincident(end, start, segment, next) && !segends_near_tangent(end, start, segment, next);
}

void trace_chain(unsigned level, char const* title, ffsegment const* first) {
  QEL_TRACE_ITEMS(blndtop_module_header, level, title, [&](FILE* file) { debug_ffseg_chain(first, file); });
}

// On borrowed faces a blend may stop short of its end mate. The mate then stands at the end of the chain, in a segment
// of its own, so that the stretch up to it is filled like any other gap.
class mate_in_chain {
 public:
  // Appends a segment that has no geometry and holds the mate as its start section. The mate's
  // ownership passes to the chain, so the caller's pointer is null from then on. Having no
  // geometry, the segment cannot itself count as the near side of a gap in gap_after.
  mate_in_chain(ffsegment_chain& chain, std::unique_ptr<segend> mate, bool convex)
      : chain_(chain),
        stand_in_(chain.append(
            std::make_unique<ffsegment>(chain.last(), nullptr, nullptr, nullptr, nullptr, std::move(mate), nullptr))) {
    stand_in_->start->update_spine_info(convex, /*at_start=*/true, nullptr);
    QEL_TRACE_ITEMS(blndtop_module_header, 30, "\n\tsetting spine pos to ", stand_in_->start->spine_pos);
  }

  // Leaves the mate to the segment that has come to lie before it.
  void take_out() {
    QEL_TRACE(blndtop_module_header, 20, "\n\nreplacing penult seg end with mate at end");
    ffsegment* last = stand_in_->prev;
    if (last->end) replace_segend(stand_in_->start, last->end, {.copy_back = true});
    last->next = nullptr;
    if (chain_.first->prev == stand_in_) chain_.first->prev = nullptr;
  }

 private:
  ffsegment_chain& chain_;
  ffsegment* stand_in_;
};

}  // namespace

// The geometry runs out past such an end too, for a mitre or vertex blend to cut it back.
bool face_face_run::sequence_stops_at(chain_end const& end) const {
  if (!blend_edge_) return false;
  // A reversed edge runs against its sequence, so the start of the edge then asks about the other
  // end: start with a reversed edge gives at_end, start with a forward one gives at_start. The
  // faces must still be those beside the edge; for borrowed faces the answer is false.
  bool const reversed = blend_edge_->sense == REVERSED;
  return att_->left_face() == blend_edge_->left_face(reversed) &&
         att_->right_face() == blend_edge_->left_face(!reversed) &&
         !blend_edge_->neighbour(end.is_start == reversed ? at_end : at_start);
}

void face_face_run::request_geometry() {
  double tolerance = QELresabs;
  geom_ = make_ffblend_geometry(att_, start_.open || sequence_stops_at(start_), end_.open || sequence_stops_at(end_),
                                start_.mate.get(), end_.mate.get(), tolerance);
  // The tolerance goes to the geometry maker and may come back changed. Taking the smaller value
  // lets it tighten QELresabs but not loosen it, and the tighter value stays in force after this
  // method.
  QELresabs = std::min(QELresabs, tolerance);
  if (!geom_) return;
  show_at_break(blend_surface_break,
                [&](RenderingObject* drawing) { show_surface(geom_->blend_surf.get(), RED, drawing); });
}

void face_face_run::reject_remote_deletion() const {
  if (!deletes_remotely()) return;
  BODY const* const body = get_owning_body(edge_);
  if (!leaves_body(geom_->left_spring, body) && !leaves_body(geom_->right_spring, body))
    bl_sys_error(BL_BLEND_TOO_BIG, edge_);
}

bool face_face_run::deletes_remotely() const {
  // Around a ring of edges one spring that winds otherwise than the ring settles it. This comes
  // first because it also holds for rings of several edges, which the test for a single closed
  // edge below would turn away.
  if (blend_edge_ && blend_edge_->seq->periodic() &&
      (spring_winds_unlike_ring(*blend_edge_->seq, geom_->left_spring) ||
       spring_winds_unlike_ring(*blend_edge_->seq, geom_->right_spring))) {
    return true;
  }
  bool const closed_edge = edge_ && edge_->start() == edge_->end() && !is_TEDGE(edge_) && edge_->geometry() &&
                           edge_->geometry()->equation().closed();
  if (!closed_edge || is_ATTRIB_VAR_BLEND(att_)) return false;
  if (!is_closed_intcurve(geom_->left_spring) || !is_closed_intcurve(geom_->right_spring)) return false;
  return (too_large_rings_show_by_their_springs() ? detect_remote_deletion : edge_outside_spring_boxes)(edge_, att_,
                                                                                                        geom_.get());
}

// The older way of making segments cannot carry a marched blend over several edges.
bool face_face_run::must_make_own_edge_alone() const {
  return !uses_proto_faces() && !passed_.empty() && is_spline(geom_->blend_surf.get()) && geom_->spine.is_curve() &&
         is_intcurve(geom_->spine.cur());
}

// Gives up the longer run over passed_ and goes back to edge_ alone. Suspended blends are revived
// first, then both ends are set on the edge's own coedges and classified before a mate is sought.
// The cached geometry was made for the longer run, so it is cleared before geometry is asked for
// again.
void face_face_run::retreat_to_own_edge() {
  for (ATTRIB_BLEND* blend : passed_.array<ATTRIB_BLEND>()) {
    QEL_TRACE_ITEMS(blndtop_module_header, 10, "\nlifting suspn. from bl_att (nfaces ", blend->n_sheet_faces(), ") ",
                    blend);
    blend->lift_suspension();
  }
  for (chain_end* end : ends()) {
    end->coedge = side_coedge(edge_, end->is_start ? left_side : right_side);
    classify(*end);
    find_mate(*end);
  }
  att_->set_cached_geom(nullptr);
  geom_ = make_ffblend_geometry(att_, start_.open, end_.open, start_.mate.get(), end_.mate.get());
  trace_ends("\n\nafter lifting suspension, now have:");
}

// A ball that only turns about a point of one support is best made after its neighbours, or not at all.
bool face_face_run::postpone_degenerate_sphere() {
  if (!is_sphere(geom_->blend_surf.get()) || !geom_->spine.is_point()) return false;
  bool const pivots_on_left = geom_->left_spring.is_point();
  point_cur const& pivot = geom_->spring(pivots_on_left ? left_side : right_side);
  point_cur const& other = geom_->spring(pivots_on_left ? right_side : left_side);
  if (!pivot.is_point()) return false;

  // The blend has no width when the other spring is the same point, or is a curve that passes
  // through the pivot within tolerance. There is nothing to cover then, and the blend is
  // suspended.
  bool const no_width = other.is_point() ? same_point(other.pos(), pivot.pos())
                                         : other.is_curve() && other.cur()->test_point_tol(pivot.pos());
  if (no_width) {
    vanish();
    return true;
  }
  // A blend waits on its first attempt alone, or two such blends could put each other off without
  // end. The neighbour test also makes sure that blend_edge_ is not null where it is dereferenced
  // below.
  if (att_->attempt_count() != 0 || !has_two_other_neighbours(blend_edge_)) return false;
  if (!degenerate_spheres_always_wait() && starts_concave(edge_) && check_sphere_next_attrib(edge_, geom_.get()))
    return false;
  defer_sphere(*blend_edge_);
  return true;
}

void face_face_run::vanish() {
  att_->suspend();
  if (!edge_) return;
  for (chain_end const* end : ends()) {
    ATTRIB_VBLEND* joint = end->open ? nullptr : bi_blend_at(end->is_start ? edge_->start() : edge_->end());
    if (!joint) continue;
    // Taken off the working list before it is lost, so that the list does not keep an attribute
    // that is gone.
    graph_set_.remove_imp_att(joint);
    joint->lose();
  }
}

void face_face_run::defer_sphere(blend_edge const& edge) const {
  QEL_TRACE(blndtop_module_header, 10, "\nbl surf sphere, 1 spring cur degen - defer");
  put_off(att_, nullptr);
  if (!bi_blends_wait_with_a_degenerate_sphere()) return;
  for (ENTITY const* vertex : ENTITY_LIST{edge.edge->start(), edge.edge->end()}) {
    ATTRIB_VBLEND* joint = bi_blend_at(static_cast<VERTEX const*>(vertex));
    if (joint && !joint->suspended()) move_bl_attrib_to_list_end(joint, graph_set_, nullptr);
  }
}

bool face_face_run::make_chain() {
  ffblend_end_flags const flags{.open_at_start = start_.open,
                                .open_at_end = end_.open,
                                .univex_at_start = start_.univex || start_.mitred,
                                .univex_at_end = end_.univex || end_.mitred,
                                .simple_at_start = start_.simple,
                                .simple_at_end = end_.simple,
                                .mitre_at_start = start_.mitred,
                                .mitre_at_end = end_.mitred};
  chain_ = edge_ffblend_segments(geom_.get(), att_, start_.mate.get(), end_.mate.get(), flags, nullptr, false);
  return static_cast<bool>(chain_);
}

// Between its neighbours in a ring, the ball may leave the edge for another opening of the same faces, and come back. A
// chain that does not come to a neighbour yet has only gone over to the next face, and is still to be completed.
void face_face_run::reject_other_track() const {
  if (!blend_edge_ || !blend_edge_->seq->periodic() || closed() || !passed_.empty() || start_.open || end_.open) return;
  segend const* const first = chain_.first->start.get();
  segend const* const last = chain_.last()->end.get();
  if (!first || !last) return;
  // A section counts as arrived when one side alone agrees with the mate within QELresfit; it is
  // short only if both sides miss. Without a mate nothing can be said, and the section is not held
  // to be short.
  auto const is_short_of = [](segend const* section, segend const* mate, blend_end end) {
    return mate && std::ranges::none_of(std::array{left_side, right_side}, [&](blend_side side) {
             return same_point(section->side_pos(side, end), mate->side_pos(side, end), QELresfit);
           });
  };
  if (is_short_of(first, start_.mate.get(), at_start) || is_short_of(last, end_.mate.get(), at_end)) return;
  for (blend_side const side : {left_side, right_side}) {
    if (spring_winds_unlike_edge(edge_, geom_->spring(side), side, first->side_pos(side, at_start),
                                 last->side_pos(side, at_end))) {
      bl_sys_error(BL_BLEND_TOO_BIG, edge_);
    }
  }
}

void face_face_run::look_ahead(chain_end& end) const {
  if (end.mate || end.open || !edge_ || index_ <= 0) return;
  ffsegment* segment = segment_at(end);
  end.mate = look_ahead_for_mate(edge_, end.is_start ? edge_->start() : edge_->end(),
                                 segment->section(end.is_start ? at_start : at_end).get(), segment, att_);
}

void face_face_run::attach_mate(chain_end& end) const {
  std::unique_ptr<segend>& section = segment_at(end)->section(end.is_start ? at_start : at_end);
  if (!end.mate || !section) return;
  QEL_TRACE(blndtop_module_header, 20, "\n\nreplacing segend with mate at %s", end.is_start ? "start" : "end");
  // An exact mate takes the place of the whole section. A tolerant one lends just its coedges, so
  // the section keeps the positions computed for it while the two still agree on topology.
  if (!is_tolerant_segend(end.mate.get())) return replace_segend(end.mate, section, {.copy_back = true});
  section->cross_sh_coed = end.mate->cross_sh_coed;
  section->left_intercept.sheet_coed = end.mate->left_intercept.sheet_coed;
  section->right_intercept.sheet_coed = end.mate->right_intercept.sheet_coed;
}

// Answers whether gaps remain; nothing when the blend across one is impossible.
std::optional<bool> face_face_run::fill_gaps(bool& re_mate) {
  bool gaps_remain = false;
  for (ffsegment* segment : chain_.segments()) {
    if (!gap_after(segment, segment->next)) continue;
    gap_result const result = fill_gap_in_chain(chain_, segment, att_);
    if (result == gap_impossible) return {};
    gaps_remain = gaps_remain || result == gap_remains;
    re_mate = re_mate && result != gap_filled;
  }
  QEL_TRACE(blndtop_module_header, 10, "\n\tafter filling gaps, %zu segments in chain", chain_.segments().size());
  return gaps_remain;
}

// False when the blend across a gap is impossible.
bool face_face_run::complete_chain() {
  look_ahead(end_);
  look_ahead(start_);
  // Noted now, because with changed faces end_.mate is moved into the chain below and would read
  // as null when the decision to put the blend off is made.
  for (chain_end* end : ends()) end->mated = end->mate != nullptr;
  attach_mate(start_);

  std::optional<mate_in_chain> end_mate;
  bool re_mate = false;
  if (!faces_changed_) {
    attach_mate(end_);
  } else if (end_.mate && chain_.last()->end) {
    // Compared while end_ still owns the mate. A difference matters later just if no gap gets
    // filled: fill_gaps clears re_mate as soon as one is.
    re_mate = !segends_match(end_.mate.get(), chain_.last()->end.get());
    end_mate.emplace(chain_, std::move(end_.mate), att_->convex());
  }

  trace_chain(30, "\n\nchain before filling gaps:", chain_.first);
  // Linking the last segment to the first lets fill_gaps test that joint like the others. If the
  // mate stands in the chain it is the last segment by now, so it becomes part of the ring until
  // take_out opens it. A vertex blend at the start keeps the chain open.
  if (closed() && !is_ATTRIB_VBLEND(start_.vertex_blend)) {
    QEL_TRACE(blndtop_module_header, 40, "\nJoining ends to make chain closed");
    chain_.first->prev = chain_.last();
    chain_.first->prev->next = chain_.first;
  }
  show_entities_at_break(chain_faces_break,
                         {chain_.first->sheet_face, chain_.first->next ? chain_.first->next->sheet_face : nullptr});

  std::optional<bool> const gaps_remain = fill_gaps(re_mate);
  if (!gaps_remain) return false;
  // A round rolls on there as a blend between two faces, of which there is none for a chamfer.
  for (chain_end const* end : ends()) {
    if (end->open && !closed() && get_blend_type(att_) == bl_type_chamfer && chamfers_go_on_beside_their_edge())
      go_on_to_open_end(chain_, att_, end->is_start ? at_start : at_end);
  }
  if (end_mate) end_mate->take_out();
  if (*gaps_remain && att_->bl_how() != bl_how_roll_on) {
    QEL_TRACE(blndtop_module_header, 10, "\n\ngap remains: chain is ");
    trace_chain(30, "", chain_.first);
    // Putting off makes sense while other blends follow and an end still lacks a mate that one of
    // them might bring. The chain found so far is kept, and the method still answers true.
    if (others_follow() && !open_at_both_ends() && !(start_.mated && end_.mated)) {
      QEL_TRACE(blndtop_module_header, 10, "\ngap(s) remain: moving blend attribute to list end");
      put_off(att_, faces_changed_);
    }
  }

  if (faces_changed_) {
    att_->set_left_face(nullptr);
    att_->set_right_face(nullptr);
    att_->move(faces_changed_);
  }
  // With a single segment both ends would write their blend to the same segment, the second over
  // the first, so such a chain keeps the attribute it was made with.
  if (start_.edge() != end_.edge() && chain_.first != chain_.last()) {
    for (chain_end* end : ends()) {
      end->edge_blend = blended_in_list(end->edge(), all_);
      if (auto* blend = entity_cast<ATTRIB_FFBLEND>(end->edge_blend)) segment_at(*end)->ffbl_attrib = blend;
    }
  }
  QEL_TRACE(blndtop_module_header, 40, "\nnumber of segs now %zu  %s gaps remain", chain_.segments().size(),
            *gaps_remain ? "" : "no");
  if (re_mate) make_single_bi_blend(side_coedge(edge_, right_side));
  return true;
}

}  // namespace qel
