// How a variable-radius blend knows its neighbours, and the chain of edges with which it shares a defining curve.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The sine of the angle up to which two edges count as running on.
double smooth_tolerance() { return 20.0 * QELresnor; }

// Null both where the vertex has no blend and where it has a bi-blend. Neither of these stops
// find_next_smooth_blend from going on past the vertex.
ATTRIB_VBLEND const* sharp_vertex_blend(VERTEX const* vertex) {
  ATTRIB_VBLEND const* const blend = find<ATTRIB_VBLEND>(vertex);
  return blend && blend->bl_v_prop() != bl_v_bi_blend ? blend : nullptr;
}

// The product is a cross product of unit vectors, so its length is the sine of the angle between
// them. It is 0 for edges that point the same way and also for opposite ones, so the sense of the
// edges does not matter; at 30 degrees it is 0.5 and the test fails. An edge without geometry
// never passes.
bool parallel_at(VERTEX const* vertex, QELunit_vector const& direction, EDGE const* edge) {
  if (!edge->geometry()) return false;
  QELunit_vector const other = edge_dir_at(edge, vertex);
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nfind_next_smooth_blend:\n\tthat_edge ", edge, " geometry ",
                  edge->geometry());
  return (direction * other).len() <= smooth_tolerance();
}

// The curve's direction where it passes the middle of the edge.
QELunit_vector curve_direction_beside(curve const& path, EDGE const* edge) {
  QELposition const middle = edge_mid_pos(edge);
  QELposition near = middle;
  // The path may run at some distance from the edge, so it is cut by the plane that stands across
  // the edge at its middle. Of several crossings, say 1 and 5 away, the one at 1 is used. Without
  // a crossing the middle of the edge serves as before.
  if (chain_is_found_where_it_crosses_the_edge()) {
    curve_surf_list const hits = int_cur_sur(path, plane(middle, edge_mid_dir(edge)), curve_bounds(path.param_range()));
    double nearest = HUGE_VAL;
    for (curve_surf_int const* hit = hits.get(); hit; hit = hit->next.get()) {
      double const distance = (hit->int_point - middle).len_sq();
      if (distance >= nearest) continue;
      nearest = distance;
      near = hit->int_point;
    }
  }
  return path.point_direction(near);
}

// The edges from this one on, up to the end of the chain, along its defining curve or against it.
ENTITY_LIST get_smooth_sequence(ATTRIB_VAR_BLEND* blend, bool forward, EDGE const* last) {
  ENTITY_LIST edges;
  // Ends at the last edge, which is included, or where the next blend is missing, is not a
  // variable one or has no edge. The test for edges already met stops the walk on a closed chain.
  while (blend && blend->blended_edge() && !edges.contains(blend->blended_edge())) {
    edges.add(blend->blended_edge());
    if (blend->blended_edge() == last) break;
    // The flag is worked out afresh for each blend, as edges of one chain may point different
    // ways. Going forward leaves an edge by its end, but a reversed edge by its start.
    blend = entity_cast<ATTRIB_VAR_BLEND>(blend->find_next_smooth_blend(forward == blend->reversed()));
  }
  return edges;
}

void give_own_sequence(ENTITY_LIST const& edges) {
  edge_chain_curve const chain = smooth_edges_to_curve(edges);
  // Keeps the new curve in use while the blends take it over one after another.
  geometry_use<CURVE> const holding(chain.geometry);
  for (ENTITY* edge : edges) {
    // Edges of the list without a variable blend are passed over.
    if (ATTRIB_VAR_BLEND* blend = find_var_ffblend_attrib(edge)) {
      blend->set_new_sequence(chain.first, chain.last, chain.geometry);
    }
  }
}

// Names the new piece of a split edge as an end of its chain.
class bl_update_seq_var_blends : public blend_sequence_visitor {
 public:
  bl_update_seq_var_blends(EDGE* old_edge, EDGE* new_edge, blend_end end)
      : old_edge_(old_edge), new_edge_(new_edge), end_(end) {}

  bool visit_blend_edge(blend_edge const* edge) override {
    update(find_var_ffblend_attrib(edge->edge));
    return true;
  }
  // Touches a blend only if it still names the old edge at this end, so it can be called for
  // blends of other chains, or with null, without effect.
  void update(ATTRIB_VAR_BLEND* blend) const {
    if (!blend || (end_ == at_start ? blend->edge_seq_start() : blend->edge_seq_end()) != old_edge_) return;
    end_ == at_start ? blend->set_edge_seq_start(new_edge_) : blend->set_edge_seq_end(new_edge_);
  }

 private:
  EDGE* old_edge_;
  EDGE* new_edge_;
  blend_end end_;
};

// A support that is itself a round bending the same way.
enum round_comparison { part_larger, all_smaller, all_larger };

// Compares the blend's radii with that of the round it rests on. If the round has radius 5, radii
// from 6 to 8 are all larger, 2 to 4 all smaller, and 4 to 6 part larger. A constant radius of
// exactly 5 falls within the tolerance and counts as part larger.
round_comparison needs_reorder_or_too_big(var_blend_spl_sur const& swept, QELinterval const& range, FACE const* face,
                                          bool convex) {
  double round = blend_surface_radius(face->geometry()->equation());
  // The sign is turned once for a reversed face and once for a concave blend, so that a positive
  // value means a support bending the same way as the blend. Anything below QELresabs then cannot
  // be outgrown and counts as all smaller.
  if (face->sense() == REVERSED) round = -round;
  if (!convex) round = -round;
  if (round < QELresabs) return all_smaller;
  if (swept.minimum_radius(range) > round + QELresabs) return all_larger;
  return swept.maximum_radius(range) > round - QELresabs ? part_larger : all_smaller;
}

// What the radius runs over until it is calibrated.
QELinterval get_def_crv_range(ATTRIB_VAR_BLEND& blend) {
  CURVE* const defining = blend.def_curve();
  if (!defining) return QELinterval();
  if (CUR_is_ellipse(defining->equation())) return blend.base_v_range();
  QELinterval const range = defining->equation().param_range();
  // A reversed blend runs along the curve backwards, and so its range is negated: 2 to 7 becomes
  // -7 to -2.
  return blend.reversed() ? -range : range;
}

reorder_code side_reorder(ATTRIB_VAR_BLEND& blend, blend_side side) {
  blend.make_blend_surf();
  if (!blend.blend_splsur()) return reorder_forbidden;
  // The radii can be compared only after calibration. This one is made on the surface directly and
  // spans the range from get_def_crv_range.
  if (!blend.calibrated()) {
    QELinterval const range = get_def_crv_range(blend);
    blend.blend_splsur()->calibrate_radius(range.start_pt(), range.end_pt());
  }
  switch (
      needs_reorder_or_too_big(*blend.blend_splsur(), blend.base_v_range(), blend.side_face(side), blend.convex())) {
    case all_larger: return reorder_needed;
    case all_smaller: return reorder_not_needed;
    case part_larger: break;
  }
  // With a radius that is larger in one place and not in another neither order would do, so this
  // raises an error and does not return.
  bl_sys_error(BL_BLEND_TOO_BIG, blend.owner());
}

}  // namespace

// Compares directions at the middle of the edge. Opposed directions make the blend reversed, and
// so does a right angle, where the product is 0. It reads def_crv_, or the edge's own curve if
// there is none, and so must run again whenever the defining curve changes.
void ATTRIB_VAR_BLEND::set_edge_sense() {
  EDGE const* const edge = blended_edge();
  if (!edge) return;
  CURVE const* const defining = def_crv_ ? def_crv_ : edge->geometry();
  if (!defining) return;
  QELunit_vector const along = curve_direction_beside(defining->equation(), edge);
  set_field(reversed_, dot(edge_mid_dir(edge), along) <= 0.0);
}

ATTRIB_FFBLEND* ATTRIB_VAR_BLEND::find_next_blend(bool at_start, bool left, bool* other_at_start, bool* other_left) {
  COEDGE const* const own = side_coedge(blended_edge(), side_from_flag(left));
  if (!own) return nullptr;
  // The left coedge runs along the edge and the right one against it. Hence next() leads past the
  // end on the left but past the start on the right, and previous() serves the other two cases.
  EDGE* const next_edge = (left != at_start ? own->next() : own->previous())->edge();
  ATTRIB_FFBLEND* const next = find_ffblend_attrib(next_edge);
  if (!next) return nullptr;

  FACE const* const shared = side_face(side_from_flag(left));
  bool const on_left = shared == next->left_face();
  // The neighbour does not rest on the shared face here, so it is returned with both output flags
  // unwritten.
  if (!on_left && shared != next->right_face()) return next;
  if (other_left) *other_left = on_left;
  if (other_at_start) *other_at_start = end_vertex(at_start) == next_edge->start();
  return next;
}

// Takes the first edge at the vertex that runs on smoothly and has a suitable blend of the same
// convexity. Without a vertex of its own the blend depends on the section to supply one.
ATTRIB_FFBLEND* ATTRIB_VAR_BLEND::find_next_smooth_blend(bool at_start, bool* other_at_start, segend* section) {
  VERTEX* vertex = end_vertex(at_start);
  if (!vertex) {
    if (!section || !section->blend_vertex) return nullptr;
    vertex = section->blend_vertex;
    // A blend on the section's edge is the answer at once, without the tests of direction and
    // convexity below.
    if (ATTRIB_FFBLEND* const blend = find_ffblend_attrib(section->blend_edge)) {
      if (other_at_start) *other_at_start = vertex == section->blend_edge->start();
      return blend;
    }
  }
  if (sharp_vertex_blend(vertex)) return nullptr;
  EDGE* const edge = blended_edge() ? blended_edge() : section ? section->blend_edge : nullptr;
  if (!edge || !edge->geometry()) return nullptr;

  ENTITY_LIST around;
  bool non_manifold = false;
  bool sheet_edge = false;
  // A non-manifold vertex raises an error, for there is no single way on.
  if (gather_edges_at_vertex(vertex, around, non_manifold, sheet_edge) && non_manifold) sys_error(BL_NON_MAN_EDVERT);

  QELunit_vector const direction = at_start ? edge_start_dir(edge) : edge_end_dir(edge);
  for (EDGE* next : around.array<EDGE>()) {
    // Skipping the edge itself keeps a closed edge from being found as its own successor.
    if (next == edge || !parallel_at(vertex, direction, next)) continue;
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(next);
    // A constant chamfer that is made as a variable one goes on to the next.
    bool const both_chamfers = is_ATTRIB_CONST_CHAMFER(blend) && radius_form() == fixed_distance;
    if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_VAR_BLEND(blend) && !both_chamfers) continue;
    // Where a face ends in a cusp, its two sides may be blended from opposite ones.
    if (blend->convex() != convex()) continue;
    if (other_at_start) *other_at_start = vertex == next->start();
    QEL_TRACE_ITEMS(blending_module_header, 30, "\nfind_next_smooth_blend returning ffbl_att ", blend);
    return blend;
  }
  return nullptr;
}

// The steps build on one another: the sense is measured against the new curve, so that must be
// taken first, and the range is worked out last, when curve and sense are both in place. backup()
// precedes the first change.
void ATTRIB_VAR_BLEND::set_new_sequence(EDGE* first, EDGE* last, CURVE* def_curve) {
  backup();
  seq_start_ = first;
  seq_end_ = last;
  take_def_curve(def_curve);
  set_edge_sense();
  // The surface lies along the old curve.
  if (blend_splsur_) remove_geometry();
  set_v_range(base_v_range());
}

void ATTRIB_VAR_BLEND::set_def_curve(CURVE* def_curve) {
  // Null or the curve already in use changes nothing, so the surface and the range survive.
  // Another curve keeps the ends of the chain.
  if (def_curve && def_curve != def_crv_) set_new_sequence(seq_start_, seq_end_, def_curve);
}

// Divides the chain around this blend. If B is lost from A, B, C and D, then A gets a curve of its
// own and C and D share another.
void ATTRIB_VAR_BLEND::update_sequence_for_lose() {
  EDGE* const edge = blended_edge();
  if (!edge) return;
  EDGE* const ends[] = {edge_seq_start(), edge_seq_end()};
  for (bool const onwards : {false, true}) {
    // At an end of the chain nothing lies beyond, so there is no sequence to renew on that side.
    if (edge == ends[onwards]) continue;
    auto* const next = entity_cast<ATTRIB_VAR_BLEND>(find_next_smooth_blend(onwards == reversed_));
    if (next && next->blended_edge()) give_own_sequence(get_smooth_sequence(next, onwards, ends[onwards]));
  }
}

void ATTRIB_VAR_BLEND::split_owner(ENTITY* piece) {
  backup();
  EDGE* const edge = blended_edge();
  EDGE* const piece_edge = entity_cast<EDGE>(piece);
  if (edge && piece_edge && radius_runs_on_over_a_divided_edge()) {
    // The radius goes on running over the whole edge that there was.
    def_curve();
    // An unnamed end stands for this edge, and has to be named before it can be compared with the
    // edge below.
    if (!seq_start_) seq_start_ = edge;
    if (!seq_end_) seq_end_ = edge;
    // The piece may have taken the chain's end along.
    bool const with_start = piece_has_start(edge, piece_edge) != reversed_;
    // On an unreversed edge whose far part becomes the piece, the end is the one to rename. In a
    // chain of this one edge the start then stays with the edge and the end goes to the piece.
    if (edge == (with_start ? seq_start_ : seq_end_)) rename_sequence_end(piece_edge, with_start ? at_start : at_end);
  }
  ATTRIB_FFBLEND::split_owner(piece);
  if (!radius_runs_on_over_a_divided_edge() || !blend_splsur_) return;
  remove_geometry();
  // The surfaces of both parts have to go, as the edge under them has been divided. The piece need
  // not have a variable blend.
  if (ATTRIB_VAR_BLEND* const twin = find_var_ffblend_attrib(piece)) twin->remove_geometry();
}

// In every blend of the chain, which the blend graph knows best while there is one.
void ATTRIB_VAR_BLEND::rename_sequence_end(EDGE* piece, blend_end end) {
  bl_update_seq_var_blends update(blended_edge(), piece, end);
  blend_graph const* const graph = current_blend_graph();
  // An edge that the current graph does not hold is treated as if there were no graph.
  if (blend_edge const* const in_graph = graph ? graph->find_edge(blended_edge()) : nullptr) {
    in_graph->seq->visit_sequence(&update);
  } else if (def_crv_) {
    // Walks a copy of the owners, so that updating a blend cannot upset the loop. Owners of
    // another type become null in the cast and are ignored.
    for (ENTITY* user : std::vector<ENTITY*>(def_crv_->owners())) update.update(entity_cast<ATTRIB_VAR_BLEND>(user));
  }
}

// The base class may forbid a reorder outright, and the radii are compared only if it does not.
// The comparison can make the surface and can raise an error. The hint is not used.
reorder_code ATTRIB_VAR_BLEND::left_reorder(opt_ref<bool const> /*convex_hint*/) {
  return ATTRIB_FFBLEND::left_reorder() == reorder_forbidden ? reorder_forbidden : side_reorder(*this, left_side);
}

reorder_code ATTRIB_VAR_BLEND::right_reorder(opt_ref<bool const> /*convex_hint*/) {
  return ATTRIB_FFBLEND::right_reorder() == reorder_forbidden ? reorder_forbidden : side_reorder(*this, right_side);
}

}  // namespace qel
