/*
 * Finds the two blended edges that meet at a vertex and tells, for either side of the path through
 * it, which coedges, supports and lateral edges lie there and which of two intercepts leads. The
 * constructor walks the fan of the vertex once and keeps two coedges that the queries work from.
 * Travel goes in along the incoming edge and out along the outgoing one, so the incoming coedge is
 * turned round through its partner. Ask defined() first, because the incoming coedge is used
 * without a check.
 */
#include "blnd/blend_stage1_graph/biblend_supports.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The tolerance is a length, so dividing it by the curve's speed makes it fit parameters: a speed
// of 10 leaves a tenth of QELresabs. Order is taken along the coedge and counts oppositely on the
// two sides. On a forward coedge with a at 0.2 and b at 0.6, the second leads on the left, the
// first on the right.
intercept_order order_on_one_edge(intercept const& a, intercept const& b, blend_side side) {
  EDGE const* const edge = a.coedge()->edge();
  double tol = QELresabs;
  if (edge->geometry()) {
    double const speed = edge->geometry()->equation().eval_deriv_len(edge->sense() ? -a.edge_par : a.edge_par);
    if (speed > QELresnor) tol /= speed;
  }
  if (std::fabs(a.edge_par - b.edge_par) < tol) return intercepts_coincide;
  bool const a_comes_first = (a.coedge()->sense() == FORWARD) == (a.edge_par < b.edge_par);
  return a_comes_first == (side == left_side) ? second_intercept_leads : first_intercept_leads;
}

// Whether the walk along the loop meets the edge before any edge of the sequence.
bool leads_to(COEDGE const* from, bool forward, EDGE const* wanted, blend_seq const* seq) {
  COEDGE const* coedge = from;
  // The ring's size bounds the walk. The starting coedge is compared with the wanted edge even if
  // it belongs to the sequence, but each later one must first prove to be outside it.
  for (std::size_t left = ring_of(from).size(); coedge && left > 0; --left) {
    if (coedge->edge() == wanted) return true;
    coedge = forward ? coedge->next() : coedge->previous();
    if (coedge && seq && seq->find_edge(coedge->edge())) break;
  }
  return false;
}

}  // namespace

bl_bi_supports::bl_bi_supports(VERTEX* vertex) {
  blend_graph const* const graph = current_blend_graph();
  if (!graph || !vertex) return;

  for (COEDGE* coedge : fan_round(vertex->edge(), vertex).coedges) {
    auto* const blend = entity_cast<ATTRIB_FFBLEND>(blended_in_list(coedge->edge(), *graph->all_imp_atts()));
    if (!blend) continue;
    // A third blended edge leaves no clear pair, so both coedges are dropped and defined() answers
    // false.
    if (leaving_[outgoing]) {
      leaving_[incoming] = leaving_[outgoing] = nullptr;
      return;
    }
    int const index = leaving_[incoming] ? outgoing : incoming;
    leaving_[index] = coedge;
    atts_[index] = blend;
  }
}

bool bl_bi_supports::defined() const {
  return leaving_[incoming] && leaving_[outgoing] && leaving_[incoming]->start() == leaving_[outgoing]->start();
}

VERTEX* bl_bi_supports::bibl_v() const { return leaving_[incoming]->start(); }

BODY* bl_bi_supports::blank() const { return left_coed(incoming) ? get_owning_body(left_coed(incoming)) : nullptr; }

bool bl_bi_supports::edge_fwd(int index) const {
  return index != outgoing ? leaving_[incoming]->sense() == REVERSED : leaving_[outgoing]->sense() == FORWARD;
}

COEDGE* bl_bi_supports::left_coed(int index) const {
  return index != outgoing ? leaving_[incoming]->partner() : leaving_[outgoing];
}

COEDGE* bl_bi_supports::right_coed(int index) const { return left_coed(index) ? left_coed(index)->partner() : nullptr; }

bool bl_bi_supports::same_left_support() const {
  return left_coed(incoming) && left_coed(incoming)->next() == left_coed(outgoing);
}

bool bl_bi_supports::same_right_support() const {
  // Right coedges run against the travel, hence previous() here and next() on the left.
  return right_coed(incoming) && right_coed(incoming)->previous() == right_coed(outgoing);
}

COEDGE* bl_bi_supports::incpt_coedge(int index, bool left) const {
  COEDGE const* const coedge = side_coed(index, side_from_flag(left));
  // Where one support serves both edges, no lateral edge lies between them.
  if (!coedge || same_support(side_from_flag(left))) return nullptr;
  return coedge->end() == bibl_v() ? coedge->next() : coedge->previous();
}

bool bl_bi_supports::incpt_same_cvxty(int index, bool left, opt_ref<bool> smooth) const {
  COEDGE const* const lateral = incpt_coedge(index, left);
  smooth.set(false);
  if (!lateral) return true;
  bl_ed_convexity const kind = bl_edge_mid_convex(lateral->edge());
  smooth.set(is_smooth_convexity(kind));
  // A lateral edge of kind bl_ed_smooth counts as convex, so it agrees with a convex incoming edge
  // and not with a concave one.
  return bl_edge_mid_cvx(leaving_[incoming]->edge()) == (is_convex_kind(kind) || kind == bl_ed_smooth);
}

blend_seq* bl_bi_supports::seq(int index) const {
  blend_edge const* const edge = current_blend_edge(leaving_[index != outgoing]->edge());
  return edge ? edge->seq : nullptr;
}

bool bl_bi_supports::seq_fwd(int index) const {
  blend_edge const* const edge = current_blend_edge(leaving_[index != outgoing]->edge());
  return edge && edge_fwd(index) != edge->sense;
}

// `order` is written only when the answer is true. On the left the walk from a goes backwards and
// that from b forwards, on the right the reverse; a's walk is tried first.
bool bl_bi_supports::intercepts_adjacent(intercept const& a, intercept const& b, bool left, int& order) const {
  COEDGE const* const on_a = a.coedge();
  COEDGE const* const on_b = b.coedge();
  if (!on_a || !on_b || !on_a->partner() || !on_b->partner()) return false;
  if (on_a->partner()->face() != on_b->face() && on_b->partner()->face() != on_a->face()) return false;

  if (on_a->edge() == on_b->edge()) {
    order = order_on_one_edge(a, b, side_from_flag(left));
  } else if (leads_to(on_a, !left, on_b->edge(), seq(incoming))) {
    order = first_intercept_leads;
  } else if (leads_to(on_b, left, on_a->edge(), seq(outgoing))) {
    order = second_intercept_leads;
  } else {
    return false;
  }
  return true;
}

}  // namespace qel
