/*
 * Handles a vertex where two edge blends meet without a patch. The entry function picks the first
 * two blended edges round the vertex, turns away the cases that need no work here, and passes the
 * rest to two_blend_vertex. That class finds the end sections waiting on the two edges and tries
 * to join their sheets directly; failing that, it rolls one blend over the faces where the other
 * ended, fills gaps in the resulting chain of segments and makes sheet faces from it. Its steps
 * pass the two mates and the chain along as members, so their order matters.
 */
#include "blnd/blend_stage1_protoend_vblend/src/roll_on_vertices.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/section_coincidence.hpp"
#include "blnd/blend_stage1/segment_gaps.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_segments.hpp"
#include "blnd/blend_stage1_proto/segment_sheet_face.hpp"
#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/z_configuration.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// One of the two blended edges, by its coedge that leaves the vertex.
struct blended_end {
  COEDGE* coedge = nullptr;
  ATTRIB_FFBLEND* blend = nullptr;

  FACE* own_face() const { return coedge->face(); }
  // Null where the edge has no second coedge.
  FACE* far_face() const { return coedge->partner() ? coedge->partner()->face() : nullptr; }
};

// Null when the blend has no edge, or the edge has no entry in the current graph.
blend_seq* sequence_of(ATTRIB_FFBLEND const* blend) {
  blend_edge const* const edge = blend->blended_edge() ? current_blend_edge(blend->blended_edge()) : nullptr;
  return edge ? edge->seq : nullptr;
}

// While a blend has no owner, its geometry is made from the faces stored on it.
class [[nodiscard]] detached_blend {
 public:
  // The owner has to be read before the blend is unhooked from it.
  explicit detached_blend(ATTRIB_FFBLEND* blend) : blend_(blend), owner_(blend->owner()) { blend->unhook(); }
  detached_blend(detached_blend const&) = delete;
  detached_blend& operator=(detached_blend const&) = delete;
  // The owner is given back when the scope is left, by an error as well as by a return.
  ~detached_blend() {
    clean_up_model([&] { blend_->move(owner_); });
  }

 private:
  ATTRIB_FFBLEND* blend_;
  ENTITY* owner_;
};

// Whoever finds the range of a variable blend reverses it as a whole, sides and all, if it has to run the other way.
void set_supports(ATTRIB_FFBLEND* blend, FACE* left, FACE* right, bool reversed) {
  // Swapping a variable blend here as well would turn its sides twice. With the option off,
  // `reversed` has no effect and the two faces are simply set.
  bool const sides_swap = reversed && !entity_cast<ATTRIB_VAR_BLEND>(blend);
  if (radii_change_sides_with_the_supports()) return blend->set_support_faces(left, right, sides_swap);
  blend->set_left_face(left);
  blend->set_right_face(right);
}

void clear_supports(ATTRIB_FFBLEND* blend, bool reversed) {
  set_supports(blend, nullptr, nullptr, reversed);
  blend->set_def_plane(NULL_REF);
}

// For a roll that led nowhere. A variable blend loses its geometry too, since roll() has fitted
// that to the mates of this vertex.
void abandon(ATTRIB_FFBLEND* blend, bool reversed) {
  clear_supports(blend, reversed);
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) variable->remove_geometry();
}

// A missing section gives false, so the callers do not give up a roll on its account.
bool both_ends_in_face(segend const* section) {
  return section && section->left_intercept.si_rel == si_in_face && section->right_intercept.si_rel == si_in_face;
}

// Two ends on edges share a support if the edge is the same, whichever of its coedges they hold;
// their faces could differ there. If either has no coedge, the faces decide, and a null face
// matches nothing.
bool same_support(intercept const& a, intercept const& b) {
  if (a.coedge() && b.coedge()) return a.coedge()->edge() == b.coedge()->edge();
  return a.face() && a.face() == b.face();
}

// The mate's cross coedge has the blend's sheet face on its partner's side, so that is the surface
// examined. Null if a link on the way is missing or the surface is no sphere.
sphere const* sphere_beyond(segend const& mate) {
  COEDGE const* const on_blend = mate.cross_sh_coed ? mate.cross_sh_coed->partner() : nullptr;
  SURFACE const* const geometry = on_blend && on_blend->face() ? on_blend->face()->geometry().get() : nullptr;
  return geometry && SUR_is_sphere(geometry->equation()) ? as<sphere>(&geometry->equation()) : nullptr;
}

// Whether the blend there ends on an older face that it goes on smoothly into, as into a fillet of its own radius.
bool ends_on_older_face(segend const* mate) {
  // The attribute may sit on either coedge of the cross edge, so both are asked.
  COEDGE const* const cross = mate ? mate->cross_sh_coed : nullptr;
  if (!cross) return false;
  auto const is_coincident = [](COEDGE const* coedge) {
    ATT_BL_SEG const* const segment = coedge ? find_seg_attrib(coedge) : nullptr;
    return segment && segment->coi_face();
  };
  return is_coincident(cross) || is_coincident(cross->partner());
}

// Puts the mate in the place of the section. One that is nearly tangent to it is taken untested, unless all are to be
// tested.
void adopt_mate(std::unique_ptr<segend>& mate, std::unique_ptr<segend>& place, ffsegment* segment, bool always_test) {
  // Without a mate, the section already in place stays.
  if (!mate) return;
  bool const test = always_test || !segends_near_tangent(mate.get(), place.get(), nullptr, segment);
  replace_segend(mate, place, {.test = test});
}

// The chain across the vertex runs from the start mate, on the last edge, to the end mate, on the first.
class two_blend_vertex {
 public:
  // Needs a current blend graph. Both coedges leave the vertex, so a REVERSED first coedge means
  // that its edge runs into the vertex, and a FORWARD last one that its edge runs out. The flags
  // are both true when the edges follow one path, in along the first and out along the last. If
  // both coedges are REVERSED, first_fwd_ is true and last_fwd_ false.
  two_blend_vertex(ATTRIB_VBLEND* att, blended_end first, blended_end last, ENTITY_LIST& del_list)
      : att_(att),
        vertex_(static_cast<VERTEX*>(att->owner())),
        atts_(*current_blend_graph()->all_imp_atts()),
        del_list_(del_list),
        first_(first),
        last_(last),
        second_edge_(last.coedge->edge()),
        first_fwd_(first.coedge->sense() == REVERSED),
        last_fwd_(last.coedge->sense() == FORWARD) {}
  two_blend_vertex(two_blend_vertex const&) = delete;
  two_blend_vertex& operator=(two_blend_vertex const&) = delete;

  // Joining is tried before rolling, as sheets that already fit need no new face; 0 therefore
  // stands for a successful join as well as for nothing done. After that the chain is rolled,
  // completed at its ends and then turned into faces, because the earlier steps replace the end
  // sections from which the faces are built.
  int make(BODY* sheet, std::vector<FACE*>& faces) {
    find_mates();
    if (set_aside() || join_sheets()) return 0;
    if (ends_on_older_face(start_mate_.get()) || ends_on_older_face(end_mate_.get())) return 0;

    // Noted before the carry, because the mates may have been moved into the chain by the time the
    // flags are needed.
    bool const had_start = start_mate_ != nullptr;
    bool const had_end = end_mate_ != nullptr;
    if (!had_start && !had_end) wait_for_mates();
    // A roll-on vertex gets no further than joining. Without a mate there is no section to roll
    // from, so that case ends here too, whether or not the vertex was put back to wait.
    if (att_->bl_v_prop() == bl_v_roll_on || !(had_start || had_end)) return 0;

    QEL_TRACE_ITEMS(blend1_module_header, 20, "\n\nmake_sheet face for bi_blend vertex:", "\n\tmate_at_start ",
                    had_start, " mate_at_end ", had_end, "\n\tfirst_fwd ", first_fwd_, " last_fwd ", last_fwd_,
                    "\n\tfirst_coedge ", first_.coedge, "\tlast_coedge ", last_.coedge);
    // The start mate is preferred, and then the first edge's blend rolls. With just an end mate it
    // is the last edge's blend that rolls.
    if (!(had_start ? carry_forward() : carry_backward())) return 0;
    // With one mate there is nothing to arrive at, so the chain counts as complete. With two it
    // must reach the end mate with its gaps filled, or no face is made.
    bool const complete = !(had_start && had_end) || reach_end_mate();
    if (!had_end) look_beyond_vertex(at_end);
    if (!had_start) look_beyond_vertex(at_start);

    if (complete) faces = build_faces(sheet);
    // The faces stay in the list either way; the sign of the result tells the caller that an edge
    // blend has taken them.
    bool const handed_over = !faces.empty() && hand_over_z(faces);
    clear_supports(first_.blend, !last_fwd_);
    int const count = static_cast<int>(faces.size());
    QEL_TRACE(blend1_module_header, 20, "\ndo_rollon_or_bi_blend_vertex returning with %d faces\n", count);
    return handed_over ? -count : count;
  }

 private:
  void find_mates() {
    start_mate_ = find_edge_mate(last_.coedge, atts_, true);
    end_mate_ = find_edge_mate(first_.coedge, atts_, true);
    if (joined_ends_are_no_mates()) {
      // Edges and mates change places together, so the start mate still belongs to last_ and the
      // end mate to first_.
      if (start_mate_ && end_mate_ && start_mate_->pointy_end()) {
        std::swap(first_, last_);
        std::swap(start_mate_, end_mate_);
      }
      // A cross coedge with a segment attribute shows that this end has been joined already, so
      // its mate is dropped and counts as missing from here on.
      if (start_mate_ && find_seg_attrib(start_mate_->cross_sh_coed)) start_mate_.reset();
      if (end_mate_ && find_seg_attrib(end_mate_->cross_sh_coed)) end_mate_.reset();
    }
    orient(start_mate_.get(), last_, last_fwd_);
    orient(end_mate_.get(), first_, first_fwd_);
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\nafter reversals:", or_null(start_mate_), or_null(end_mate_));
  }

  // Gives both mates the left and right of the path across the vertex. The sides are exchanged
  // before the spine information is renewed, so that it is worked out from the final intercepts.
  static void orient(segend* mate, blended_end const& end, bool forward) {
    if (!mate) return;
    if (!forward) std::swap(mate->left_intercept, mate->right_intercept);
    mate->update_spine_info(end.blend->convex(), end.coedge->sense() == FORWARD, nullptr);
  }

  // With one mate at a vertex of three edges, the other edge blend may be able to reach that mate by itself: where the
  // mate ends on the edge beyond the third one, or where the third edge and the second have one convexity.
  //
  //          ------- o ------- crossed by the mate
  //                  |
  //                  | third
  //      first ----- o ----- second
  //
  bool set_aside() const {
    if (!start_mate_ == !end_mate_ || num_edges_at_vertex(vertex_) != 3) return false;
    segend const& mate = start_mate_ ? *start_mate_ : *end_mate_;
    // previous() arrives at the vertex, so its partner leaves it and is the first edge's neighbour
    // in the fan. If that neighbour is the second edge, the third is on the other side and is
    // reached through the first coedge's partner.
    COEDGE const* const following = first_.coedge->previous()->partner();
    bool const third_on_left = following == last_.coedge;
    // The mate must end on an edge on the third edge's side, and must not end on one on the other
    // side.
    COEDGE const* const crossed = mate.side_intercept(third_on_left ? left_side : right_side).coedge();
    if (!crossed || mate.side_intercept(third_on_left ? right_side : left_side).coedge() || !first_.coedge->partner())
      return false;

    COEDGE const* const third = third_on_left ? first_.coedge->partner()->next() : following;
    if (!third) return false;
    // With three edges at its far vertex, the third edge meets two others there: one is its
    // next(), the other the previous() of its partner. The mate ends beyond the third edge if it
    // stops on either.
    bool const beyond_third = num_edges_at_vertex(third->end()) == 3 &&
                              (crossed->edge() == third->next()->edge() ||
                               (third->partner() && crossed->edge() == third->partner()->previous()->edge()));
    // Two edges that are both not concave match here just as two concave ones do.
    bool const aside =
        beyond_third || edge_concave_at_vertex(third->edge(), vertex_) == edge_concave_at_vertex(second_edge_, vertex_);
    if (aside) QEL_TRACE(blend1_module_header, 30, "\nIgnoring bi-blend at 3-edge vertex");
    return aside;
  }

  bool join_sheets() {
    if (!start_mate_ || !end_mate_) return false;
    // Sections with the same support on both sides can be joined directly, provided that both have
    // a sheet coedge. A refusal gives false, and make() goes on to carry a blend across.
    if (same_support(start_mate_->left_intercept, end_mate_->left_intercept) &&
        same_support(start_mate_->right_intercept, end_mate_->right_intercept)) {
      return start_mate_->cross_sh_coed && end_mate_->cross_sh_coed &&
             join_sheet_faces(start_mate_.get(), end_mate_.get(), del_list_);
    }

    sphere const* const before = sphere_beyond(*start_mate_);
    sphere const* const after = sphere_beyond(*end_mate_);
    bool const one_sphere = before && after && same_point(before->centre, after->centre);
    QEL_TRACE(blend1_module_header, 30, one_sphere ? "\nIS a sphere join " : "\nIs NOT a sphere join ");
    if (one_sphere) join_on_sphere();
    return one_sphere;
  }

  // The blend whose springs have shrunk to points has no face to keep.
  void join_on_sphere() {
    // The last blend is taken to have vanished unless both its springs are curves. In that case it
    // is the first, and the mates are exchanged so that the vanished blend's mate is still the
    // first argument of the join: the start mate lies on the last edge, the end mate on the first.
    ATTRIB_FFBLEND* vanished = last_.blend;
    ffblend_geom_ptr const geom = get_ffblend_geometry(last_.blend);
    if (geom && geom->left_spring.is_curve() && geom->right_spring.is_curve()) {
      QEL_TRACE(blend1_module_header, 30, "\nSwapping sphere attributes\n");
      std::swap(start_mate_, end_mate_);
      vanished = first_.blend;
    }
    join_sheet_faces_on_sphere(start_mate_.get(), end_mate_.get(), del_list_);
    // Off its sequence's list, the blend is not taken up again by work that goes through that
    // list.
    current_blend_graph()->imp_atts(sequence_of(vanished))->remove_imp_att(vanished);
  }

  void wait_for_mates() const {
    QEL_TRACE(blend1_module_header, 10, "\nstart and end mate missing for bi-blend vertex");
    if (att_->bl_v_prop() != bl_v_roll_on || blnd_process_graphs.on()) return;
    graph_impl_atts* const pending = current_blend_graph()->imp_atts();
    // Taken off and added again, the vertex gives up its place in the list, so it can come up
    // later, when the mates may have been made.
    pending->remove_imp_att(att_);
    pending->add_imp_att(att_);
  }

  // Beyond the first edge, or before the last.
  std::unique_ptr<segend> mate_ahead(blend_end end, segend const* section, ffsegment* segment) const {
    // The edge searched and the blend passed belong to opposite sides: the first edge with the
    // last blend for at_end, the last edge with the first blend for at_start.
    return look_ahead_for_mate(vertex_, (end == at_end ? first_ : last_).coedge->edge(), section, segment,
                               (end == at_end ? last_ : first_).blend, end == at_end);
  }

  void recalibrate(ATTRIB_VAR_BLEND* blend) const {
    bool const one_missing = !start_mate_ || !end_mate_;
    // Finds a section to stand in for the missing mate. With just a start mate, for example,
    // end_mate_ is null, the search is made at_end, and `ahead` becomes the second limit of the
    // range.
    std::unique_ptr<segend> const ahead = one_missing && variable_blends_are_fitted_to_the_blend_beyond()
                                              ? mate_ahead(end_mate_ ? at_start : at_end, nullptr, nullptr)
                                              : nullptr;
    blend->remove_geometry();
    blend->update_v_range_from_faces((start_mate_ ? start_mate_ : ahead).get(), (end_mate_ ? end_mate_ : ahead).get());
  }

  // Rolls the blend over the two faces from whichever mate there is, the start mate by preference.
  void roll(ATTRIB_FFBLEND* blend, FACE* left, FACE* right, bool reversed) {
    // Looked up while the blend still has its owner, as it is found through the blended edge.
    blend_seq* const seq = sequence_of(blend);
    std::optional<detached_blend> detached;
    // The extended interface makes chamfers along their edge.
    bool const follows_edge = tvk_set_const_chamfer_callback && is_ATTRIB_CONST_CHAMFER(blend);
    if (!follows_edge) detached.emplace(blend);
    set_supports(blend, left, right, reversed);
    // The plane stands at the vertex, square to the first edge. The coedge leaves the vertex, so
    // the negated direction points out of the edge and across the vertex.
    blend->set_def_plane(plane(coedge_start_pos(first_.coedge), -coedge_start_dir(first_.coedge)));
    if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend)) recalibrate(variable);

    ffblend_geom_ptr const geom = make_ffblend_geometry(blend, /*open_at_start=*/false, /*open_at_end=*/false,
                                                        start_mate_.get(), end_mate_.get());
    // Such a chamfer keeps its owner until its geometry exists, and is detached just for the
    // making of segments.
    if (follows_edge) detached.emplace(blend);
    // The chain stays empty here, which is how the callers learn that the roll failed.
    if (!geom || geom->impossible()) return;
    // The end mate limits the segments just when there is no start mate. With both, the chain's
    // end stays open and reach_end_mate() closes the distance afterwards.
    segend* const end = start_mate_ ? nullptr : end_mate_.get();
    chain_ = edge_ffblend_segments(geom.get(), blend, start_mate_.get(), end, {}, seq, false);
  }

  // Left goes with the far face here, but with the own face at the last edge in carry_forward().
  // Both coedges leave the vertex, so one of them runs against the path through it.
  bool end_mate_on_own_faces() const {
    return face_from_segend(end_mate_.get(), /*left=*/true) == first_.far_face() &&
           face_from_segend(end_mate_.get(), /*left=*/false) == first_.own_face();
  }

  bool carry_forward() {
    FACE* const left = face_from_segend(start_mate_.get(), /*left=*/true);
    FACE* const right = face_from_segend(start_mate_.get(), /*left=*/false);
    if (!left || !right) return false;
    bool const on_own_faces = left == last_.own_face() && right == last_.far_face();
    // A start mate on the last edge's own faces is normally no reason to roll on. With the option
    // it is accepted, unless the end mate lies on its own faces as well.
    if (on_own_faces && (!either_mate_may_ask_to_roll_on() || end_mate_on_own_faces())) return false;

    roll(first_.blend, left, right, !last_fwd_);
    // A first section inside both faces has met no edge there, so the roll is given up.
    if (!chain_ || both_ends_in_face(chain_.first->start.get())) {
      abandon(first_.blend, !last_fwd_);
      return false;
    }
    QEL_TRACE(blend1_module_header, 20, "\n\nreplacing segend with mate at start");
    adopt_mate(start_mate_, chain_.first->start, chain_.first, false);
    return true;
  }

  bool carry_backward() {
    FACE* const left = face_from_segend(end_mate_.get(), /*left=*/true);
    FACE* const right = face_from_segend(end_mate_.get(), /*left=*/false);
    if (!left || !right || end_mate_on_own_faces()) return false;

    roll(last_.blend, left, right, !first_fwd_);
    // This looks at the far end, since the chain was rolled from the end mate's side. A chain of
    // several segments is kept without this test, as it has already gone on past its first
    // segment.
    if (!chain_ || (!chain_.first->next && both_ends_in_face(chain_.first->end.get()))) {
      abandon(last_.blend, !first_fwd_);
      return false;
    }
    adopt_mate(end_mate_, chain_.last()->end, chain_.last(), !near_tangent_mates_are_taken_untested());
    // make() clears the supports of the first blend; the last blend was rolled here and has to be
    // cleared here.
    clear_supports(last_.blend, !first_fwd_);
    return true;
  }

  // The end mate is lent to a segment of its own, so that the gap before it is filled like any other.
  bool reach_end_mate() {
    ffsegment* const terminal = chain_.append(
        std::make_unique<ffsegment>(chain_.last(), nullptr, nullptr, nullptr, nullptr, std::move(end_mate_), nullptr));
    bool const filled = fill_gaps();

    // The mate is taken back whether or not the gaps were filled. The terminal segment then leaves
    // the chain, or build_faces() would try to make a face from it.
    end_mate_ = std::move(terminal->start);
    for (ffsegment* segment : chain_.segments()) {
      if (segment->next == terminal) segment->next = nullptr;
    }
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\nreplacing segend with mate at end (last_fwd ", last_fwd_, ")");
    adopt_mate(end_mate_, chain_.last()->end, chain_.last(), false);
    return filled;
  }

  bool fill_gaps() {
    // The list is taken before anything is filled, so segments put into a gap are not visited, and
    // the pairs compared are those that stood side by side at the start.
    std::vector<ffsegment*> const segments = chain_.segments();
    for (ffsegment* segment : segments) {
      for (blend_end end : {at_start, at_end}) {
        if (segend* section = segment->section(end).get()) {
          section->update_spine_info(first_.blend->convex(), end == at_start, segment);
        }
      }
    }

    // With two mates it is the first blend that was rolled, and the filling makes more of its
    // geometry, so it is detached as in roll().
    detached_blend const detached(first_.blend);
    bool filled = true;
    for (std::size_t i = 0; i + 1 < segments.size(); ++i) {
      ffsegment* const before = segments[i];
      ffsegment* const after = segments[i + 1];
      if (!segends_coincident(before->end.get(), after->start.get(), before, after, QELresabs) &&
          !segends_near_tangent(before->end.get(), after->start.get(), before, after)) {
        // After a failure the later gaps are still tried, but the result stays false.
        filled &= fill_gap_in_chain(chain_, before, first_.blend) == gap_filled;
      }
    }
    return filled;
  }

  void look_beyond_vertex(blend_end end) {
    ffsegment* const segment = end == at_end ? chain_.last() : chain_.first;
    // A reference into the segment, so adopting a mate changes the chain itself.
    std::unique_ptr<segend>& place = segment->section(end);
    std::unique_ptr<segend> mate = mate_ahead(end, place.get(), segment);
    if (mate) QEL_TRACE(blend1_module_header, 20, "\n\nafter look_ahead, replacing segend with new mate");
    adopt_mate(mate, place, segment, !near_tangent_mates_are_taken_untested());
  }

  std::vector<FACE*> build_faces(BODY* sheet) {
    std::vector<ffsegment*> const segments = chain_.segments();
    QEL_TRACE(blend1_module_header, 20, "\nbefore making faces, %zu segs in bi-blend chain\n", segments.size());
    bl_ed_convexity const convexity = first_.blend->cvxty();
    ENTITY_LIST faces;
    for (ffsegment* segment : segments) {
      ENTITY_LIST const made = build_sheet_face_from_ffsegment(
          segment, sheet, first_.coedge, last_.coedge, convexity,
          /*open_at_start=*/false, /*open_at_end=*/false, /*mitre_at_start=*/false, /*mitre_at_end=*/false, del_list_);
      for (FACE* face : made.array<FACE>()) {
        // The attribute attaches itself to the face and goes with it, so no pointer is kept. It
        // ties the face to the vertex blend, not to the edge blend that was rolled.
        new ATTRIB_EXPBLEND(face, att_, convexity);
        if (annotations.on()) annotate(face, segment->ffbl_attrib);
        faces.add(face);
      }
    }
    return faces.array<FACE>();
  }

  static void annotate(FACE* face, ATTRIB_FFBLEND const* blend) {
    auto* const annotation = new BLEND_ANNO_ENTITY(face);
    for (ENTITY* support : blend->supports()) annotation->add_support(support);
  }

  bool hand_over_z(std::vector<FACE*> const& faces) const {
    // The last edge is asked just when the first refuses, so at most one of them takes the faces.
    ffsegment const* const head = chain_.first;
    ffsegment const* const tail = chain_.last();
    return check_z_config(first_.coedge, att_, first_.blend, head->start.get(), atts_, faces, head->ffbl_attrib) ||
           check_z_config(last_.coedge, att_, last_.blend, tail->end.get(), atts_, faces, tail->ffbl_attrib);
  }

  ATTRIB_VBLEND* att_;
  VERTEX* vertex_;
  ENTITY_LIST const& atts_;
  ENTITY_LIST& del_list_;
  blended_end first_;
  blended_end last_;
  // These three are as the edges were met, even if they are exchanged later.
  EDGE const* second_edge_;
  bool first_fwd_;
  bool last_fwd_;
  // Null if none was found, and possibly again once a step has passed the section on.
  std::unique_ptr<segend> start_mate_;
  std::unique_ptr<segend> end_mate_;
  // Empty until roll() succeeds; the later steps then change it in place.
  ffsegment_chain chain_;
};

// In the order of the fan round the vertex. Blends after the second, and attributes that are no
// ATTRIB_FFBLEND, are passed over.
std::vector<blended_end> first_two_blends(VERTEX const* vertex) {
  std::vector<blended_end> ends;
  ENTITY_LIST const& atts = *current_blend_graph()->all_imp_atts();
  for (COEDGE* coedge : fan_round(vertex->edge(), vertex).coedges) {
    auto* const blend = entity_cast<ATTRIB_FFBLEND>(blended_in_list(coedge->edge(), atts));
    if (blend && ends.size() < 2) ends.push_back({coedge, blend});
  }
  return ends;
}

// The two edges lie between the same faces, so the blend of one will run on over the other.
bool blend_will_propagate(VERTEX* vertex, blended_end const& first, blended_end const& last) {
  // A closed edge at this vertex can leave it by both its coedges, which would match each other's
  // faces; the test against the partner rules that out. One of the blends must also be without
  // sheet faces still.
  return uses_proto_faces() && first.own_face() == last.far_face() && first.far_face() == last.own_face() &&
         last.coedge != first.coedge->partner() && num_edges_at_vertex(vertex) == 3 &&
         (first.blend->n_sheet_faces() == 0 || last.blend->n_sheet_faces() == 0);
}

// A blend between two entities has taken its place, and comes up to the vertex by itself.
bool is_replaced(ATTRIB_FFBLEND const* blend) {
  return blend->suspended() && blend->n_sheet_faces() == 0 && blend->error_mess() == BL_NARROW_SUPPORT;
}

}  // namespace

int do_rollon_or_bi_blend_vertex(ATTRIB_VBLEND* att, BODY* sheet, ENTITY_LIST& del_list, std::vector<FACE*>& faces) {
  // Cleared first, so that the early returns leave no faces from an earlier call.
  faces.clear();
  auto* const vertex = static_cast<VERTEX*>(att->owner());
  std::vector<blended_end> const ends = first_two_blends(vertex);
  if (ends.size() < 2) {
    QEL_TRACE(blend1_module_header, 30, "\nblended edges of bi-blend vertex absent");
    return 0;
  }
  if (ends[0].blend->is_zero() || ends[1].blend->is_zero()) {
    QEL_TRACE(blend1_module_header, 30, "\nzero-blended edge at bi-blend vertex");
    bl_sys_error(BL_BAD_ZERO_BL_ED, vertex);
  }
  if (blend_will_propagate(vertex, ends[0], ends[1])) {
    QEL_TRACE(blend1_module_header, 30, "\nIgnoring prop bi-blend vertex");
    return 0;
  }
  if (is_replaced(ends[0].blend) || is_replaced(ends[1].blend)) {
    QEL_TRACE(blend1_module_header, 30, "\nleaving the vertex to an entity blend");
    return 0;
  }
  return two_blend_vertex(att, ends[0], ends[1], del_list).make(sheet, faces);
}

bool edge_concave_at_vertex(EDGE const* edge, VERTEX const* vertex) {
  // Convexity may change along an edge, so it is read at the end that lies on the vertex. A closed
  // edge is judged at its start.
  bl_ed_convexity const kind = vertex == edge->start() ? bl_edge_start_convex(edge) : bl_edge_end_convex(edge);
  return kind == bl_ed_concave || kind == bl_ed_concave_smooth;
}

}  // namespace qel
