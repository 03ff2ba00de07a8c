/*
 * Builds one face of the blend sheet from one segment of a blend, unless the proto-face option
 * sends the whole job elsewhere. The segment's sections and spring crossings are laid out as a
 * ring of sides, the ring is turned into a face, and the coedges found on that face then drive
 * marking, trimming and capping. The ring is the shared state: later steps find coedges through it
 * and must refresh or clear its entries when an edge is replaced or removed. The resulting coedges
 * are written back to the segment's sections, where the next segment of the chain finds the edge
 * it has to share.
 */
#include "blnd/blend_stage1_proto/segment_sheet_face.hpp"

#include <algorithm>

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/sheet_vertices.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/older_open_end.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// How the caller wants one end of the segment treated. The related coedge may be null, in which
// case the blended edge supplies one if there is an edge. An open end that is also mitred is not
// capped; its cross edge is marked like that of an end that is not open.
struct segment_end {
  COEDGE* related;
  bool open;
  bool mitred;

  bool to_be_capped() const { return open && !mitred; }
};

// Where a spring runs outside its face, between two intercepts.
struct spring_gap {
  std::size_t side;
  std::size_t last_side;  // Another, when the gap goes on round the seam of a closed blend.
  // Both references point into the intercept list of the side's crossings, so that list must not
  // be changed or replaced while a gap is in use.
  intercept const& from;
  intercept const& to;
};

// Lays out the face of a segment as a ring of corners: across the start from left to right, along the right spring,
// across the end, and back along the left spring. Along a spring, pieces of it alternate with gaps.
class segment_face {
 public:
  segment_face(ffsegment* segment, bl_ed_convexity convexity, segment_end const& start, segment_end const& end)
      : segment_(segment),
        att_(segment->ffbl_attrib),
        edge_(att_->blended_edge()),
        surface_(segment->ffbl_geom->blend_surf.get()),
        convexity_(convexity),
        start_(start),
        end_(end) {}

  // Returns null when the segment has no surface or no face could be made. The order of the steps
  // matters: edges are replaced before attributes are hung on them, springs are marked before the
  // newer capping looks for those marks, and sections are updated before later steps clear some of
  // their coedges again.
  FACE* build(BODY* sheet, ENTITY_LIST& del_list) {
    if (!surface_) return nullptr;
    lay_out();
    FACE* face = build_new_face(sides_, surface_, sheet, del_list);
    if (!face) return nullptr;
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\n!!!! Sheet after call to build_new_face:\n\n",
                    shown(bl_debug_body, sheet, 3), "\n!!!!\n\n");

    for (blend_end end : {at_start, at_end}) make_cross_edge_tolerant(end);
    for (blend_end end : {at_start, at_end}) finish_chain_end(end);
    for (blend_side side : {right_side, left_side}) {
      if (!bl_new_capping.on()) make_side_caps(side);
      mark_springs(side);
    }
    // Must come before seam removal and the newer capping. Both clear coedges in the sections, and
    // running this afterwards would put the old pointers back.
    for (blend_end end : {at_start, at_end}) update_section(end);
    remove_seams(face);
    new ATTRIB_EXPBLEND(face, att_, convexity_);
    if (bl_new_capping.on()) face = cap(face, sheet, del_list);
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nsheet face made (for edge or face pair) ", face,
                    "\nupdated segment is", *segment_);
    return face;
  }

 private:
  segend& section(blend_end end) const { return *segment_->section(end); }
  segment_end const& end_of(blend_end end) const { return end == at_start ? start_ : end_; }
  ffsegment* neighbour(blend_end end) const { return end == at_start ? segment_->prev : segment_->next; }
  std::unique_ptr<segside>& crossings(blend_side side) const {
    return side == left_side ? segment_->left_segside : segment_->right_segside;
  }
  // The ring's indices are all derived from these counts, so crossings may only be dropped before
  // the ring is sized.
  std::size_t crossing_count(blend_side side) const { return crossings(side) ? crossings(side)->intercepts.size() : 0; }
  bool starts_with_spring(blend_side side) const { return !crossings(side) || crossings(side)->cur_null; }
  bool closed_edge() const { return edge_ && edge_->start() == edge_->end(); }

  curve const* spring_curve(blend_side side) const {
    point_cur const& spring = segment_->ffbl_geom->spring(side);
    return spring.is_curve() ? spring.cur() : nullptr;
  }

  // The cross side at the start leaves from the left intercept, and the one at the end from the right.
  std::size_t cross_index(blend_end end) const { return end == at_start ? 0 : crossing_count(right_side) + 2; }
  // With two crossings on the right and none on the left, the ring has six entries: 0 is the start
  // cross side, 1 the right spring, 2 and 3 its crossings, 4 the end cross side and 5 the left
  // spring.
  std::size_t spring_index(blend_side side) const { return cross_index(side == left_side ? at_end : at_start) + 1; }
  sheet_face_side& cross_side(blend_end end) { return sides_[cross_index(end)]; }
  // The corner where a cross side leaves is the cross entry itself, and the other corner is the
  // entry after it. At the start, left gives offset 0 and right gives 1; at the end it is the
  // other way round.
  sheet_face_side& corner(blend_end end, blend_side side) {
    return sides_[cross_index(end) + ((side == left_side) != (end == at_start))];
  }

  void lay_out() {
    // Dropping comes first because it changes the crossing counts, and with them the size of the
    // ring and the place of every entry after the right spring.
    for (blend_side side : {right_side, left_side}) drop_crossings_at_vertex_blend(side);
    sides_.resize(4 + crossing_count(right_side) + crossing_count(left_side));
    QEL_TRACE(blend1_module_header, 30, "\n\ti2=%zu i3=%zu n_items=%zu", cross_index(at_end), spring_index(left_side),
              sides_.size());
    for (blend_side side : {right_side, left_side}) make_side_entries(side);
    for (blend_end end : {at_start, at_end}) make_end_entries(end);
  }

  // A blend round a closed edge stops short of a vertex blend on both sides, but its springs go on through.
  void drop_crossings_at_vertex_blend(blend_side side) {
    // Applies only to a closed edge whose two sections name the same vertex, and only if that
    // vertex carries a vertex blend. It changes the segment itself, so later users of its
    // crossings see the shortened list.
    curve const* spring = spring_curve(side);
    VERTEX const* vertex = section(at_start).blend_vertex;
    if (!crossings(side) || !spring || !closed_edge()) return;
    if (vertex != section(at_end).blend_vertex || !find<ATTRIB_VBLEND>(vertex)) return;

    QELposition const start = section(at_start).side_intercept(side).sheet_pos();
    QELposition const end = section(at_end).side_intercept(side).sheet_pos();
    // The interval runs from the end section to the start section. For the right spring that is
    // the stretch outside the blend, so crossings in it are dropped. The left spring runs the
    // opposite way, so the same stretch is the part to keep and crossings outside it are dropped.
    curve_interval const gap = spring->periodic() && same_point(start, end)
                                   ? curve_interval(true, spring)
                                   : curve_interval(spring->param(end), spring->param(start), spring);
    std::vector<intercept> kept = crossings(side)->intercepts;
    if (std::erase_if(
            kept, [&](intercept const& each) { return (gap >> spring->param(each.pos)) != (side == left_side); }) == 0)
      return;
    // An emptied list becomes a null pointer, which the rest of the class reads as a side that is
    // spring all the way.
    crossings(side) = kept.empty() ? nullptr : std::make_unique<segside>(std::move(kept));
  }

  // Fills in the spring entry and one entry for each crossing on this side. A side without a
  // spring curve is left blank here and gets only the corners set by the end entries.
  void make_side_entries(blend_side which_side) {
    curve const* spring = spring_curve(which_side);
    if (!spring) return;
    pcurve const* image = surface_->parametric() ? segment_->ffbl_geom->spring(which_side).bl_pcur() : nullptr;
    // One PCURVE serves all pieces of the spring on this side. It is made only for a parametric
    // surface, and stays null if the spring has no parametric image.
    PCURVE* shared = image ? new PCURVE(*image) : nullptr;
    auto const lay_spring = [&](sheet_face_side& side) {
      side.cur = spring;
      side.pcur = shared;
    };
    lay_spring(sides_[spring_index(which_side)]);

    std::size_t const count = crossing_count(which_side);
    if (count == 0) return;
    std::vector<intercept> const& intercepts = crossings(which_side)->intercepts;
    // Two crossings on a closed edge can be listed across the seam of the spring, with the second
    // at the lower parameter. They are then laid in swapped order, entry 0 taking intercept 1 and
    // entry 1 taking intercept 0, and the swap also flips which pieces carry the curve.
    bool const wraps =
        closed_edge() && count == 2 && spring->param(intercepts[1].pos) < spring->param(intercepts[0].pos);
    bool const spring_first = starts_with_spring(which_side) != wraps;
    for (std::size_t i = 0; i < count; ++i) {
      sheet_face_side& side = sides_[spring_index(which_side) + 1 + i];
      side.corner = intercepts[(i + wraps) % count].pos;
      // The alternation is counted from the start of the blend on both sides.
      if (spring_first == ((which_side == left_side ? count - i : i) % 2 == 1)) lay_spring(side);
    }
  }

  // Sets the two corners at one end and decides whether the cross side reuses an existing edge,
  // needs a new curve, or shrinks to a point.
  void make_end_entries(blend_end end) {
    segend const& own = section(end);
    sheet_face_side &across = cross_side(end), &beyond = corner(end, second_side(end));
    for (blend_side side : {left_side, right_side}) corner(end, side).corner = own.side_intercept(side).pos;

    // If the neighbour already has its face, its cross edge is reused through the partner coedge,
    // so the two faces share one edge. The spine positions must agree, since otherwise the two
    // sections are different cuts. If the neighbour has no coedge there yet, the cross side gets
    // its own curve, and the neighbour can pick up the edge when its turn comes.
    if (ffsegment* other = neighbour(end)) {
      segend const& facing = *other->section(opposite(end));
      if (facing.cross_sh_coed && same_point(facing.spine_pos, own.spine_pos)) {
        across.side_coedge = across.vertex_coedge = facing.cross_sh_coed->partner();
        beyond.vertex_coedge = across.side_coedge->next();
      }
    } else {
      for (blend_side side : {left_side, right_side})
        corner(end, side).vertex_coedge = own.side_intercept(side).sheet_coed;
      // Equal vertex coedges, or none at all, mean that there is no existing cross edge between
      // the corners to reuse.
      if (across.vertex_coedge != beyond.vertex_coedge) across.side_coedge = own.cross_sh_coed;
    }

    // A cross side is a point if both corners use the same vertex coedge, or if neither has one
    // and the positions coincide. Two null coedges at different positions are not collapsed, and
    // such a side takes the section's cross curve.
    bool const collapsed = across.vertex_coedge == beyond.vertex_coedge &&
                           (across.vertex_coedge || same_point(across.corner, beyond.corner));
    if (!across.side_coedge && !collapsed) across.cur = own.cross_curve.get();
    if (own.cross_pcurve && (across.side_coedge || across.cur)) across.pcur = new PCURVE(*own.cross_pcurve);
  }

  // Makes the cross edge tolerant when the section meets a tolerant coedge of the body on either
  // side. Nothing is done when the edge following the cross edge is already shared with the face
  // beyond it.
  void make_cross_edge_tolerant(blend_end end) {
    segend const& own = section(end);
    COEDGE* cross = cross_side(end).side_coedge;
    if (!cross || (!is_TCOEDGE(own.left_intercept.si_ent) && !is_TCOEDGE(own.right_intercept.si_ent))) return;
    if (cross->next()->partner() == cross->partner()->previous()) return;

    // The replacement puts new coedges in place of the old ones, so the cross coedge is found
    // again from its predecessor, which is still in the loop. Both ring pointers must be renewed,
    // since later steps read either.
    COEDGE const* before = cross->previous();
    update_edge_tolerance(replace_edge_with_tedge(cross->edge()));
    cross = cross_side(end).side_coedge = cross_side(end).vertex_coedge = before->next();
    end_spring_at(cross->previous()->edge(), cross->start_pos(), at_end);
    end_spring_at(cross->next()->edge(), cross->end_pos(), at_start);
  }

  // Moves one end of an edge's parameter range to the given point and keeps the other. The old
  // value at that end serves as the guess for the new parameter. An edge without a curve, such as
  // a gap, has no range to move.
  static void end_spring_at(EDGE* edge, QELposition const& point, blend_end end) {
    if (!edge->geometry()) return;
    QELinterval const range = edge->param_range();
    double const t = edge->oriented_curve()->param(point, end == at_end ? range.end_pt() : range.start_pt());
    edge->set_param_range(QELinterval(end == at_end ? range.start_pt() : range.end_pt(), t));
  }

  // Acts only where the chain stops, since an end with a neighbour is joined to it instead. With
  // the newer capping on, an end that needs a cap is passed over here and handled in cap() after
  // the sections are updated.
  void finish_chain_end(blend_end end) {
    if (neighbour(end)) return;
    sheet_face_side& across = cross_side(end);
    if (!across.side_coedge) {
      if (edge_) mark_pointed_end(across.vertex_coedge->start(), end);
    } else if (!edge_ || !end_of(end).to_be_capped()) {
      mark_cross_edge(across.side_coedge->edge(), end);
    } else if (!bl_new_capping.on()) {
      // The older capper may replace the cross coedge. Its predecessor is remembered beforehand so
      // that the coedge now following it can be put into the ring.
      COEDGE const* before = across.side_coedge->previous();
      if (!process_open_end(across.side_coedge, across.side_coedge, segment_, end == at_start, convexity_)) {
        bl_sys_error(BL_END_TOO_CMPLX, att_->owner());
      }
      across.side_coedge = across.vertex_coedge = before->next();
    }
  }

  // For an end where the cross side has shrunk to a vertex. That vertex is tied to the end of the
  // blended edge and to the other edges meeting there, except those that are themselves being
  // blended. Each tie records the parameter at whichever end of the adjacent edge touches the
  // corner.
  void mark_pointed_end(VERTEX* vertex, blend_end end) const {
    VERTEX* corner = end == at_start ? edge_->start() : edge_->end();
    set_blvertvert(vertex, corner);
    ENTITY_LIST const* atts = current_blend_graph() ? current_blend_graph()->all_imp_atts() : nullptr;
    for (COEDGE const* coedge : edge_ends_at(coedge_leaving(edge_, opposite(end)))) {
      EDGE* edge = coedge->edge();
      if (edge == edge_ || blended_in_list(edge, opt_ref<ENTITY_LIST const>::from_pointer(atts))) continue;
      QEL_TRACE_ITEMS(blend1_module_header, 30, "\n4adjedge attrib on ", vertex, "\nrel ent is ", edge);
      set_adjedge(vertex, edge, coedge->end() == corner ? edge_param_at_end(coedge) : edge_param_at_start(coedge));
    }
  }

  void mark_cross_edge(EDGE* cross, blend_end end) const {
    COEDGE* related = end_of(end).related;
    // A blend between a pair of faces has no edge to fall back on, so without a related coedge
    // from the caller the cross edge stays unmarked.
    if (!related && edge_) related = coedge_leaving(edge_, end);
    if (!related) return;
    if (!find_xedge_attrib(cross, related)) {
      (new ATTRIB_XEDGE(cross, related))->set_rem_xcur(spring_curve(second_side(end)) && section(end).rem_cross_cur);
    }
    if (!bl_check_vertices_consistent(cross)) bl_sys_error(BL_INCONS_SHEET, att_->owner());
  }

  // Pairs up the crossings where the spring leaves its face and comes back. With two crossings and
  // a spring first, there is one gap from intercept 0 to intercept 1 on a single entry. If the
  // side begins in a gap, the gap runs from intercept 1 round to intercept 0, beginning on the
  // second crossing's entry and ending on the spring entry.
  std::vector<spring_gap> gaps(blend_side side) const {
    std::vector<spring_gap> found;
    std::size_t const count = crossing_count(side), first = spring_index(side) + 1;
    for (std::size_t i = starts_with_spring(side) ? 0 : 1; i < count; i += 2) {
      std::vector<intercept> const& intercepts = crossings(side)->intercepts;
      found.push_back({first + i, i + 1 < count ? first + i : first - 1, intercepts[i], intercepts[(i + 1) % count]});
    }
    return found;
  }

  // Null unless the side was made and has no curve.
  COEDGE* open_coedge(spring_gap const& gap) const {
    COEDGE* coedge = sides_[gap.side].side_coedge;
    return coedge && !coedge->edge()->geometry() ? coedge : nullptr;
  }

  // The older capper knows only ends, so each gap is given to it as the start of a segment.
  void make_side_caps(blend_side side) {
    for (spring_gap const& gap : gaps(side)) {
      if (!open_coedge(gap) || gap.from.si_rel == si_unknown || gap.to.si_rel == si_unknown) continue;
      plane const across = att_->def_plane();
      straight const axis(across.root_point, across.normal);
      ffsegment stand_in(nullptr, att_, nullptr, nullptr,
                         make_handle<ffblend_geom>(point_cur(), point_cur(), point_cur(axis), nullptr),
                         std::make_unique<segend>(0.0, across.root_point, across.root_point, across.normal, gap.from,
                                                  gap.to, &axis, nullptr, nullptr),
                         nullptr);
      // These are references into the ring, so coedges changed by the capper are seen by later
      // steps. The flags tell which coedges no longer exist, and those entries are cleared so that
      // marking the springs skips them.
      COEDGE *&first = sides_[gap.side].side_coedge, *&last = sides_[gap.last_side].side_coedge;
      bool first_gone = false, last_gone = false;
      bool const capped =
          process_open_end(first, last, &stand_in, /*at_start=*/true, att_->cvxty(), first_gone, last_gone);
      if (first_gone) first = nullptr;
      if (last_gone) last = nullptr;
      // A failed side cap raises no error here, unlike a failed cap at an end. The remaining gaps
      // on this side are simply left uncapped.
      if (!capped) return;
    }
  }

  void make_side_cap_attributes(blend_side side) const {
    std::vector<spring_gap> const all = gaps(side);
    // Looks for spring attributes on both neighbours of each gap, so the springs must have been
    // marked already. One gap without a coedge, or without a spring on either side, turns off the
    // vertex marks for the whole side.
    bool const between_springs = std::ranges::all_of(all, [&](spring_gap const& gap) {
      COEDGE const* coedge = sides_[gap.side].side_coedge;
      return coedge && find_spring_attrib(coedge->previous()->edge()) && find_spring_attrib(coedge->next()->edge());
    });
    for (spring_gap const& gap : all) {
      COEDGE const* coedge = open_coedge(gap);
      if (!coedge) continue;
      new ATTRIB_INTERCEPT(coedge->edge(), gap.from, gap.to);
      if (!between_springs) continue;
      set_adjent(coedge->start(), gap.from);
      set_adjent(coedge->end(), gap.to);
    }
  }

  void mark_springs(blend_side side) const {
    if (!spring_curve(side)) return;
    // A mitre may need the spring beyond the end of its edge.
    bool const keep_whole = (start_.open || end_.open) &&
                            (end_of(side == left_side ? at_end : at_start).mitred ||
                             (crossing_count(side) == 0 && end_of(side == left_side ? at_start : at_end).mitred));
    // A side with n crossings has n + 1 pieces, and pieces of spring are every second one: with
    // two crossings and a spring first, pieces 0 and 2. Only piece 0 can escape trimming, because
    // it begins at the end checked for a mitre, and it reaches the other end only when there are
    // no crossings.
    for (std::size_t i = starts_with_spring(side) ? 0 : 1; i <= crossing_count(side); i += 2) {
      COEDGE const* coedge = sides_[spring_index(side) + i].side_coedge;
      if (!coedge) continue;
      if (i > 0 || !keep_whole) trim_edge_geom(coedge->edge());
      new ATTRIB_SPRING(coedge->edge(), side == left_side, segment_);
    }
  }

  // Copies the coedges from the ring into the section. A neighbouring segment built later reads
  // the cross coedge from here to share the edge.
  void update_section(blend_end which_end) {
    segend& own = section(which_end);
    own.cross_sh_coed = cross_side(which_end).side_coedge;
    for (blend_side side : {left_side, right_side}) {
      intercept& end = own.side_intercept(side);
      end.sheet_coed = corner(which_end, side).vertex_coedge;
      if (end.sheet_coed) set_adjent(end.sheet_coed->start(), end);
    }
  }

  // Clears pointers that seam removal or capping may leave dangling, so that a neighbour finds no
  // cross edge here rather than a stale one.
  void forget_coedges(blend_end end) const {
    segend& own = section(end);
    own.cross_sh_coed = own.left_intercept.sheet_coed = own.right_intercept.sheet_coed = nullptr;
  }

  // An edge whose two coedges lie in the same loop only joins the face to itself. A surface
  // without parameters needs no such seam, so it is removed; on a parametric surface it stays.
  void remove_seams(FACE const* face) {
    if (surface_->parametric()) return;
    for (EDGE* edge : edges_of(face)) {
      COEDGE const* coedge = edge->coedge();
      if (!coedge->partner() || coedge->partner()->loop() != coedge->loop()) continue;
      // Entries of the ring that refer to the seam are cleared before the edge is killed, since
      // later steps test them for null before use.
      for (sheet_face_side& side : sides_) {
        if (side.side_coedge && side.side_coedge->edge() == edge) side.side_coedge = nullptr;
      }
      ke(edge);
      for (blend_end end : {at_start, at_end}) forget_coedges(end);
    }
  }

  // Tells capping on which face of the body each free edge lies.
  static void record_back_coedges(FACE const* face) {
    for (COEDGE const* coedge : coedges_of(face)) {
      lose_attribs<ATT_CAP_INFO>(coedge);
      COEDGE* behind = coedge->partner();
      if (!behind) continue;
      ATTRIB_SPRING const* spring = find_spring_attrib(coedge->edge());
      FACE* lateral = spring ? spring->lateral_face() : nullptr;
      lose_attribs<ATT_CAP_INFO>(behind);
      // Information is put on the coedge behind when the edge is a spring or when the face behind
      // is to be deleted. The lateral face is null in the second case unless the edge is also a
      // spring.
      if (spring || marked_for_deletion(behind->face()))
        new ATT_CAP_INFO(behind, lateral, /*univex=*/false, /*external=*/true);
      if (lateral && !find_cap_ext(lateral)) new ATT_CAP_EXT(lateral);
    }
  }

  // In the direction of the cross coedge: the end much the nearer to the blended edge, or else the one further in.
  cap_preferred_end preferred_end(intercept const& from, intercept const& to, blend_end end) const {
    if (edge_ && from.coedge() && to.coedge()) {
      double const from_distance =
          loop_distance(from.pos, from.coedge(), coedge_leaving(edge_, end), /*forwards=*/true);
      double const to_distance =
          loop_distance(to.pos, to.coedge(), coedge_leaving(edge_, opposite(end)), /*forwards=*/false);
      if (to_distance > much_further * from_distance) return cap_prefer_start;
      if (from_distance > much_further * to_distance) return cap_prefer_end;
    }
    point_cur const& spine = segment_->ffbl_geom->spine;
    if (!spine.is_curve()) return cap_prefer_neither;
    double const guess = section(end).spine_par;
    bool const rising = spine.cur()->foot_param(from.pos, guess) <= spine.cur()->foot_param(to.pos, guess);
    return rising == (end == at_start) ? cap_prefer_end : cap_prefer_start;
  }

  void mark_open_end(blend_end end) {
    segend const& own = section(end);
    if (COEDGE const* cross = cross_side(end).side_coedge) {
      intercept const *from = &own.side_intercept(first_side(end)), *to = &own.side_intercept(second_side(end));
      cap_preferred_end preferred = preferred_end(*from, *to, end);
      // The attribute goes on the edge, so its intercepts must follow the edge's direction and not
      // the coedge's. Negating the preference relies on the start and end values being opposite
      // numbers, with neither being zero.
      if (cross->sense() == REVERSED) {
        std::swap(from, to);
        preferred = static_cast<cap_preferred_end>(-preferred);
      }
      new ATTRIB_INTERCEPT(cross->edge(), *from, *to, true, preferred, own.blend_vertex);
    }
    // The capper is about to work on this end, so the section gives up its coedges. The refresh at
    // the end of cap() then skips it.
    forget_coedges(end);
  }

  FACE* cap(FACE* face, BODY* sheet, ENTITY_LIST& del_list) {
    // Entities due for deletion are marked first, because recording the back coedges asks whether
    // the face behind each edge is marked.
    for (ENTITY* entity : del_list) add_del_att(entity, &del_list);
    record_back_coedges(face);
    for (blend_end end : {at_start, at_end}) {
      if (end_of(end).to_be_capped()) mark_open_end(end);
    }
    for (blend_side side : {right_side, left_side}) make_side_cap_attributes(side);

    FACE* capped = bl_do_new_capping(att_, sheet);
    // Capping may have replaced the spring that follows a cross edge.
    for (blend_end end : {at_start, at_end}) {
      segend& own = section(end);
      if (own.cross_sh_coed) own.side_intercept(second_side(end)).sheet_coed = own.cross_sh_coed->next();
    }
    // If capping returns no face, the face as it was built is passed on.
    return capped ? capped : face;
  }

  ffsegment* segment_;
  ATTRIB_FFBLEND* att_;
  EDGE* edge_;
  surface const* surface_;
  bl_ed_convexity convexity_;
  segment_end start_;
  segment_end end_;
  // The ring in order: start cross side, right spring and its crossings, end cross side, left
  // spring and its crossings. Each entry holds the corner it leaves from, so its far corner
  // belongs to the next entry.
  std::vector<sheet_face_side> sides_;
};

}  // namespace

// The entry point for one segment. Both sections must exist, and a missing one is reported as an
// inconsistent sheet before any layout, since the layout reads both without checking. The related
// coedges may be null.
ENTITY_LIST build_sheet_face_from_ffsegment(ffsegment* segment, BODY* sheet, COEDGE* start_rel_coedge,
                                            COEDGE* end_rel_coedge, bl_ed_convexity convexity, bool open_at_start,
                                            bool open_at_end, bool mitre_at_start, bool mitre_at_end,
                                            ENTITY_LIST& del_list) {
  if (uses_proto_faces()) {
    return new_build_sheet_face_from_ffsegment(segment, sheet, start_rel_coedge, end_rel_coedge, convexity,
                                               open_at_start, open_at_end, mitre_at_start, mitre_at_end, del_list);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\nbuild_sheet_face_from_segment", "\nfirst ", !segment->prev, " last ",
                  !segment->next, " open_at_start ", open_at_start, " open_at_end ", open_at_end, "\nstart_rel_coedge ",
                  start_rel_coedge, "\nend_rel_coedge ", end_rel_coedge, "\nsegment is", *segment);
  if (!segment->start || !segment->end) bl_sys_error(BL_INCONS_SHEET, segment->ffbl_attrib->owner());
  segment_face face(segment, convexity, {start_rel_coedge, open_at_start, mitre_at_start},
                    {end_rel_coedge, open_at_end, mitre_at_end});
  return {face.build(sheet, del_list)};
}

}  // namespace qel
