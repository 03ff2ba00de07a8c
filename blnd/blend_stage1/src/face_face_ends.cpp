// Where a face-face blend starts and ends, and what it meets there.
#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/end_mates.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1/passed_edges.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1/src/face_face_run.hpp"
#include "blnd/blend_stage1/src/stage_one_checks.hpp"
#include "blnd/blend_stage1/src/tip_ball.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_stage1_proto/remote_intervals.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

// Indexed by whether it is the start.
debug_break const coedge_breaks[] = {{"make_sheet_faces_for_ff: End Coedge", "Blend"},
                                     {"make_sheet_faces_for_ff: Start Coedge", "Blend"}};
debug_break const mate_edge_breaks[] = {{"make_sheet_faces_for_ff: End Mate Edge", "Blend"},
                                        {"make_sheet_faces_for_ff: Start Mate Edge", "Blend"}};
debug_break const mate_faces_breaks[] = {{"make_sheet_faces_for_ff: End Mate Faces", "Blend"},
                                         {"make_sheet_faces_for_ff: Start Mate Faces", "Blend"}};

// The root lies midway between the two roots, and the sum of two equally long normals points
// halfway between them. Roots at x = 0 and x = 2 give x = 1.
plane plane_between(plane const& a, plane const& b) {
  return plane(interpolate(0.5, a.root_point, b.root_point), a.normal + b.normal);
}

// A vertex met a second time joins two variable blends, so its vertex blend belongs inside the
// chain. For edges from v0 to v1 and from v1 to v2, only the blend at v1 is added; in a closed
// chain the closing vertex counts as well.
void add_inner_vertex_blends(ENTITY_LIST& chain) {
  ENTITY_LIST met;
  for (ENTITY const* entry : chain) {
    auto const* blend = entity_cast<ATTRIB_VAR_BLEND>(entry);
    if (!blend) continue;
    for (VERTEX* vertex : {blend->end_vertex(/*at_start=*/true), blend->end_vertex(/*at_start=*/false)}) {
      if (met.contains(vertex)) chain.add(find_vblend_attrib(vertex));
      met.add(vertex);
    }
  }
}

// A blend whose owner is not an edge counts as neither open nor mated.
bool open_or_mated(ENTITY const* blend, blend_end end, ENTITY_LIST const& all) {
  EDGE* edge = entity_cast<EDGE>(blend->owner());
  return edge && (open_extrem(edge, end, all) || find_edge_mate(coedge_leaving(edge, end), all, true));
}

}  // namespace

// Also false when the vertex has no blend, or one that is not an ATTRIB_VBLEND.
bool face_face_run::chain_end::vertex_blend_is(bl_v_property property) const {
  auto const* blend = entity_cast<ATTRIB_VBLEND>(vertex_blend);
  return blend && blend->bl_v_prop() == property;
}

// False when another blend has taken the edge over.
bool face_face_run::find_ends() {
  check_blend_edge(edge_, true);
  // This has to come first, because it sets the coedges that every later step reads and may move
  // them to other edges of the chain. A false result stops the run before any blend is suspended.
  if (!extend_over_bi_blends(start_) || !extend_over_bi_blends(end_)) return false;
  if (start_.edge() != end_.edge()) {
    QEL_TRACE_ITEMS(blndtop_module_header, 10, "\n**** start and end edges differ ****\nstart_edge is ", start_.edge(),
                    "\nstart_coedge now ", start_.coedge, "\nend_edge is ", end_.edge(), "\nend_coedge now ",
                    end_.coedge);
  }
  for (chain_end const* end : ends()) check_convexity(*end);
  // Mates are looked up only after this, since find_mate depends on the open, mitred and
  // vertex_blend values set here.
  for (chain_end* end : ends()) classify(*end);
  for (chain_end* end : ends()) {
    find_mate(*end);
    // A roll-on vertex overrides what was found before: the mate is released and the end counts as
    // neither open nor mitred.
    end->alternative = end->vertex_blend_is(bl_v_roll_on);
    if (end->alternative) {
      end->mate.reset();
      end->open = end->mitred = false;
    }
    end->simple = simple(end->coedge, all_);
  }
  trace_ends("\n\nmake_sheet_face_for_edge:");
  for (chain_end const* end : ends()) check_complexity(*end);
  // Suspending waits until both mates have been sought, because find_mate takes a suspended vertex
  // blend as having had its turn.
  suspend_passed_blends();
  return true;
}

bool face_face_run::extend_over_bi_blends(chain_end& end) {
  // Each end begins with the coedge that starts there: the left one for the start, the right one
  // for the end. The search may add blends to passed_, which both ends share.
  end.coedge = side_coedge(edge_, end.is_start ? left_side : right_side);
  EDGE* smooth_edge = nullptr;
  COEDGE* new_start = nullptr;
  end.bi_blend = find_bi_blend(end.coedge, end.n_smooth, smooth_edge, passed_, new_start);
  // A new start means that the chain runs on over smooth edges, and from here on this end belongs
  // to another edge than edge_.
  if (new_start) {
    end.coedge = new_start;
  } else if (passed_.contains(blended_in_list(edge_, graph_set_.pending))) {
    QEL_TRACE(blndtop_module_header, 10,
              "\nCurrent edge has been suspended. Not attempting to make geometry for this edge\n");
    return false;
  }
  show_entities_at_break(coedge_breaks[end.is_start], {end.coedge});
  return true;
}

void face_face_run::check_convexity(chain_end const& end) const {
  bl_ed_convexity const here =
      end.coedge->sense() == FORWARD ? bl_edge_start_convex(end.edge()) : bl_edge_end_convex(end.edge());
  // Only the direct opposite is an error: a convex blend fails on a concave edge and the reverse,
  // while smooth or undefined convexity passes. The edge tested may lie further along the chain,
  // but the error names the blend's own edge.
  if (here == (att_->convex() ? bl_ed_concave : bl_ed_convex)) bl_sys_error(BL_NON_U_CVXTY, edge_);
}

void face_face_run::classify(chain_end& end) const {
  // The coedge's sense is used rather than is_start, because an edge further along the chain may
  // run against the first one. A reversed coedge leaves from its edge's end.
  end.open = open_extrem(end.edge(), end.coedge->sense() == FORWARD ? at_start : at_end, all_);
  end.univex = vertex_univex(end.vertex());
  end.mitred = coedge_start_mitred(end.coedge);
  end.vertex_blend = blended_in_list(end.vertex(), all_);
}

void face_face_run::find_mate(chain_end& end) const {
  if (end.open || end.mitred) return;
  // A section at the tip takes precedence; the search for an edge mate is made only without one.
  end.mate = section_at_tip(end.coedge, all_);
  if (end.mate) return;
  ATTRIB_BLEND const* blend = end.vertex_blend;
  bool const passes_through =
      !blnd_process_graphs.on() || end.vertex_blend_is(bl_v_bi_blend) || end.vertex_blend_is(bl_v_roll_on);
  // The vertex blend had its turn if it is suspended or stands earlier in the list. For a blend at
  // index 5, one at index 3 had its turn and one at index 8 did not.
  bool const had_its_turn = blend && passes_through && (blend->suspended() || all_.lookup(blend) < index_);
  // Over a bi-blend, a mate is sought only if the vertex blend had its turn or already has a sheet
  // face.
  if (end.bi_blend && !had_its_turn && !(blend && blend->sheet_face(0))) return;
  end.mate = find_edge_mate(end.coedge, all_, had_its_turn);
  if (end.mate) show_entities_at_break(mate_edge_breaks[end.is_start], {end.mate->blend_edge});
}

void face_face_run::check_complexity(chain_end const& end) const {
  constexpr int most_sharp_edges = 3;
  // Smooth edges are not counted: five edges of which two are smooth leave three and pass, while
  // five with one smooth leave four and raise the error. Open ends, blended vertices and smooth
  // vertices are exempt.
  if (!end.open && !end.vertex_blend && !vertex_smooth(end.vertex()) &&
      num_edges_at_vertex(end.vertex()) - end.n_smooth > most_sharp_edges) {
    bl_sys_error(BL_END_TOO_CMPLX, edge_);
  }
}

void face_face_run::suspend_passed_blends() const {
  for (ATTRIB_BLEND* blend : passed_.array<ATTRIB_BLEND>()) {
    QEL_TRACE_ITEMS(blndtop_module_header, 10, "\nsuspending from blend list bl_att ", blend, " (", all_.lookup(blend),
                    " in list; nfaces was ", blend->n_sheet_faces(), ")");
    blend->suspend();
    // section_reader looks for this attribute when it meets a marker that names another coedge of
    // the same loop.
    if (passed_blends_name_the_one_that_covers_them()) new ATTRIB_PROP_BIBLEND_INFO(blend, att_);
  }
}

void face_face_run::trace_ends(char const* title) const {
  if (!blndtop_module_header.at_least(20)) return;
  auto const line = [](char const* what, bool at_start, bool at_end) {
    debug_items(debug_file_ptr, "\n\t", what, " at start ", at_start, " ", what, " at end ", at_end);
  };
  orvo_printf("%s", title);
  line("mate", start_.mate != nullptr, end_.mate != nullptr);
  line("open", start_.open, end_.open);
  line("univex", start_.univex, end_.univex);
  line("bi_blend", start_.bi_blend, end_.bi_blend);
  line("mitre", start_.mitred, end_.mitred);
  line("alt", start_.alternative, end_.alternative);
  line("simple", start_.simple, end_.simple);
  orvo_printf("\n\tnumber of smooth edges at start %d\n\tnumber of smooth edges at end %d\n\n", start_.n_smooth,
              end_.n_smooth);
}

// Whether the neighbour's section is already beyond the edge, where that is the last of its chain.
bool face_face_run::is_passed_by(chain_end const& mated, plane const& across) const {
  chain_end const& far = mated.is_start ? end_ : start_;
  if (!edge_ || !far.open || !far.vertex() || !mated.vertex()) return false;
  QELposition const from = mated.vertex()->position(), to = far.vertex()->position();
  // The signed distance from the plane to the far vertex, along the plane's normal.
  double const ahead = (to - across.root_point) % across.normal;
  // The direction of the edge decides which sign means passed. With the normal along x, a mate at
  // 0 and the far end at 10, a plane at 12 gives -2 and the edge is passed; a plane at 4 gives 6
  // and it is not. An edge running against the normal uses the mirrored test.
  return (to - from) % across.normal > 0.0 ? ahead < QELresabs : ahead > -QELresabs;
}

// A neighbour may have ended on other faces than this blend's own, and the blend must go on from there. False when
// both its ends lie on one face, so that nothing is left to blend.
bool face_face_run::take_faces_from_mate() {
  // A mate of zero width cannot say which faces lie left and right, so it is passed over. The
  // start is preferred, and without a usable mate at either end the blend keeps its faces.
  auto const has_width = [](chain_end const& end) { return end.mate && !zero_width_segend(end.mate.get()); };
  chain_end const& end = has_width(start_) ? start_ : end_;
  if (!has_width(end)) return true;
  COEDGE const* cross = end.mate->cross_sh_coed;
  if (end.is_start && cross && !(cross->edge() && cross->edge()->geometry())) {
    bl_sys_error(data_.get_error_msg(BL_UNFIN_SHEET), edge_);
  }

  FACE* left = face_from_segend(end.mate.get(), /*left=*/true);
  FACE* right = face_from_segend(end.mate.get(), /*left=*/false);
  show_entities_at_break(mate_faces_breaks[end.is_start], {left, right});
  // A side for which the mate gives no face does not count as a difference by itself.
  if ((left && left != att_->left_face()) || (right && right != att_->right_face())) {
    att_->set_left_face(left);
    att_->set_right_face(right);
    att_->set_cvxty(convexity_);
    plane across = def_plane_from_segend(end.mate.get(), end.is_start, att_->convex());
    if (end.is_start && end_.mate) {
      // With mates at both ends the defining plane is placed midway between the two, instead of at
      // the start alone.
      across = plane_between(across, def_plane_from_segend(end_.mate.get(), /*at_start=*/false, att_->convex()));
    }
    att_->set_def_plane(across);
    if (is_passed_by(end, across)) passed_edges::note(edge_);
    faces_changed_ = att_->owner();
    if (auto* variable = entity_cast<ATTRIB_VAR_BLEND>(att_)) {
      // The geometry was made for the former faces, so it is discarded before the range is worked
      // out again from the new ones and the mates.
      variable->remove_geometry();
      variable->update_v_range_from_faces(start_.mate.get(), end_.mate.get());
    }
    QEL_TRACE_ITEMS(blndtop_module_header, 30, "\nchanging left and/or right faces for attrib\n\tas given by ",
                    end.is_start ? "start" : "end", " mate\n\td_plane is ", across, "\n\tdef_plane is ",
                    att_->def_plane());
  }
  // A missing left face is not taken as a match, so two null faces let the run go on.
  if (!left || left != right) return true;
  QEL_TRACE(blndtop_module_header, 10, "\nopen end reached: disregard current attribute");
  return false;
}

// Variable radii that lead into a blend of another kind wait, once, for that blend to be made.
bool face_face_run::defer_variable_sequence() {
  auto* variable = entity_cast<ATTRIB_VAR_BLEND>(att_);
  bool start_done = start_.open || start_.mate;
  bool end_done = end_.open || end_.mate;
  // The attempt count limits the wait to the first try. There is also nothing to wait for when
  // each end is open or has a mate.
  if (!variable || variable->attempt_count() != 0 || (start_done && end_done)) return false;

  ENTITY_LIST chain;
  bool first_forward = true, last_forward = true, all_variable = true;
  find_var_blend_seq(variable, chain, first_forward, last_forward, all_variable);
  if (all_variable) return false;
  // First and last are taken before the vertex blends are added, since additions would put another
  // entry at the end of the chain.
  ENTITY const* first = chain[0];
  ENTITY const* last = chain[chain.count() - 1];
  if (deferred_sequences_take_their_vertex_blends_along()) add_inner_vertex_blends(chain);

  // This blend's own ends were judged above; here the far ends of the chain are judged for it. A
  // blend that runs backwards in the chain presents its other end.
  if (!start_done && first != att_) start_done = open_or_mated(first, first_forward ? at_start : at_end, all_);
  if (!end_done && last != att_) end_done = open_or_mated(last, last_forward ? at_end : at_start, all_);
  if (start_done && end_done) return false;

  // Each blend goes to the end of the list in turn, so chain order becomes working order.
  // Reversing puts this blend first: a, b, this becomes this, b, a.
  if (last == att_ && first != att_) chain.reverse();
  QEL_TRACE(blndtop_module_header, 10, "\n\n****deferring variable blend seq****\n");
  for (ATTRIB_BLEND* blend : chain.array<ATTRIB_BLEND>()) put_off(blend, nullptr);
  return true;
}

void face_face_run::put_off(ATTRIB_BLEND* att, ENTITY* new_owner) const {
  // The move is made first, since its result is an argument of the repeat check. Too many repeats
  // raise an error, so blends that wait for one another do not go round without end.
  if (data_.too_many_repeats(att, move_bl_attrib_to_list_end(att, graph_set_, new_owner))) {
    bl_sys_error(data_.get_error_msg(BL_UNFIN_SHEET), att->owner());
  }
}

}  // namespace qel
