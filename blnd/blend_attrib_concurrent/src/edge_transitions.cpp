// Marching along a support edge, ahead of the blend itself, to see how far the ball can rest on it.
#include <cmath>
#include <utility>

#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// These bounds make the loops end: sections accepted in one direction, halvings in a row, and
// bisections for one tangency. Forty bisections narrow an interval of 1 to about 1e-12.
constexpr int most_slices = 1000;
constexpr int most_halvings = 10;
constexpr int most_bisections = 40;

// The ball may have come from a face beside the edge, or from the edge before this one.
cb_edge_support_relation relation_at_start(blend_slice& first, int side) {
  cb_edge_support_relation const relation = first.get_edge_support_relation(side);
  // Taken as they are, these two would make the next ordinary section look like a change of
  // relation.
  return relation == esr_tangent_face || relation == esr_at_vertex ? esr_on_edge : relation;
}

// The section between two of different relations where the ball touches the face; null when there is none.
std::unique_ptr<blend_slice> find_tangency(blend_slice& before, blend_slice& after, int side,
                                           cb_edge_support_relation relation) {
  // near stays on the side with the starting relation, far on the side where it has changed.
  double near = before.v, far = after.v;
  for (int pass = 0; pass < most_bisections; ++pass) {
    double const middle = 0.5 * (near + far);
    // The step is always measured from the section before, not from the last middle. A section
    // that cannot be made ends the search.
    std::unique_ptr<blend_slice> between = before.make_next_slice(middle - before.v, &after);
    if (!between) return nullptr;
    cb_edge_support_relation const there = between->get_edge_support_relation(side);
    if (there == esr_tangent_face) return between;
    (there == relation ? near : far) = middle;
  }
  return nullptr;
}

}  // namespace

// Compares the spring's direction with the edge's to learn which way the edge runs, then follows
// it both ways, or one way if the march is carrying on. The support on this side must be an edge,
// and its direction must be set before follow_edge(), which reads it.
void march_record::find_edge_transitions(int side) {
  // The spring direction below needs the first derivatives.
  if (!first_slice->eval_derivs(1)) sys_error(BL_INTERNAL_ERR);
  double const along = first_slice->get_spring_dir(side) % first_slice->cvec[side]->Pt();
  // A spring at right angles to the edge, or without direction, gives no way to orient it.
  if (along == 0.0) sys_error(BL_INTERNAL_ERR);
  static_cast<support_edge*>(support(side))->direction = along > 0.0 ? edge_runs_along : edge_runs_against;
  if (march_state != march_carries_on_backwards) follow_edge(side, true);
  if (march_state != march_carries_on_forwards) follow_edge(side, false);
}

// Steps from the first slice towards one end of the edge until the relation to the edge changes or
// the end is reached. A tangency found before the end is recorded and finishes the search;
// otherwise the end of the edge is tried, unless the edge is periodic.
void march_record::follow_edge(int side, bool forwards) {
  support_edge const& on = *static_cast<support_edge*>(support(side));
  EDGE const* const edge = on.edge();
  QELinterval const range = edge->param_range();
  // Marching forwards on an edge that runs against the march leads to its start, and so does
  // marching backwards on one that runs along it.
  bool const to_start = forwards == (on.direction == edge_runs_against);
  // A periodic edge ends where the march has gone once round.
  double const round = to_start ? -range.length() : range.length();
  double const end = edge->periodic() ? first_slice->get_esupp_t(side) + round
                     : to_start       ? range.start_pt()
                                      : range.end_pt();
  auto const short_of_end = [&](blend_slice const& slice) {
    double const t = slice.get_esupp_t(side);
    return to_start ? t - end : end - t;
  };

  cb_edge_support_relation const relation = relation_at_start(*first_slice, side);
  // Estimated anew for each direction, as the previous one may have left the step halved.
  estimate_step_size(first_slice, true);
  std::unique_ptr<blend_slice> current = first_slice->copy();
  int halvings = 0;
  for (int made = 0; made < most_slices && short_of_end(*current) > 0.0;) {
    std::unique_ptr<blend_slice> next = current->make_next_slice(forwards ? step : -step);
    // A section whose spine direction has turned too far from the last one is refused like one
    // that could not be made.
    bool const follows = next && next->get_spine_dir() % current->get_spine_dir() > min_step_cosine;
    if (follows) ++made;
    cb_edge_support_relation const there = follows ? next->get_edge_support_relation(side) : esr_invalid;
    if (there == esr_invalid) {
      // A failed step is retried at half the size from the same section. The count of halvings
      // starts again after a success, so it limits failures in a row.
      step *= 0.5;
      prev_step = step;
      if (step < QELresabs || ++halvings > most_halvings) break;
      continue;
    }
    // Reaching a vertex is not a change of relation; the loop condition deals with the end of the
    // edge.
    if (there != relation && there != esr_at_vertex) {
      // The new section may be the tangency itself; if not, it lies between the last two. The
      // current section is left untouched, as the end of the edge may still be sought from it.
      std::unique_ptr<blend_slice> const touching =
          there == esr_tangent_face ? std::move(next) : find_tangency(*current, *next, side, relation);
      if (!touching) break;
      // A tangency at or past the end is not on the edge, so the end is recorded instead.
      if (short_of_end(*touching) > 0.0) {
        spring_intercept& found = spring_ints[side].emplace_back();
        found.kind = spring_intercept::on_edge;
        found.this_s = touching->get_esupp_t(side);
        found.other_uv = touching->get_fsupp_uv(1 - side);
        found.pos = touching->get_spring_pos(side);
        found.relation = esr_tangent_face;
        return;
      }
      break;
    }
    estimate_step_size(next.get(), false);
    halvings = 0;
    current = std::move(next);
  }
  if (!edge->periodic()) add_end_of_edge(side, std::move(current), to_start ? at_start : at_end);
}

// Puts the section's edge parameter at the end of the range and solves again from there. Nothing
// is recorded if this fails or the spring settles away from the vertex, so a walk that stopped
// early adds an end only when it can truly be reached.
void march_record::add_end_of_edge(int side, std::unique_ptr<blend_slice> near_end, blend_end end) {
  EDGE const* const edge = static_cast<support_edge*>(support(side))->edge();
  QELinterval const range = edge->param_range();
  QELposition const vertex = end == at_start ? edge->start_pos() : edge->end_pos();
  near_end->cvec[side]->overwrite(end == at_start ? range.start_pt() : range.end_pt());
  if (!near_end->iterate_slice() || !same_point(near_end->get_spring_pos(side), vertex)) return;
  spring_intercept& found = spring_ints[side].emplace_back();
  found.kind = spring_intercept::on_edge;
  found.this_s = near_end->get_esupp_t(side);
  found.other_uv = near_end->get_fsupp_uv(1 - side);
  found.pos = vertex;
  found.relation = esr_at_vertex;
}

}  // namespace qel
