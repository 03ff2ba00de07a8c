/*
 * Decides whether a cap going from one contact leads to a candidate contact by a shorter way along
 * the body's edges than to a rival. try_for_endcap picks the candidate, and is_an_endcap makes it
 * and the rival the goals of a cap_solver, whose search takes states off a queue and drops,
 * accepts or expands them. Each state carries its point, the length walked and the steps left, and
 * expanding it adds its successors to the same queue. The latest solution gives the verdict, which
 * holds because prune() keeps out dearer states before they are tested.
 */
#include "blnd/blend_stage1_proto/least_length_path.hpp"

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// No coedge is remembered as visited, so this is what bounds the search.
constexpr int step_budget = 6;

// A point on the edges of the body.
struct walk_point {
  COEDGE const* coedge = nullptr;
  double param = 0.0;  // Of the edge.
  QELposition position;

  static walk_point at(blend_int const* contact, contact_side side) {
    walk_point point{.position = contact->point()};
    point.coedge = contact->capping_coed(side, point.param);
    return point;
  }
  // Parameters are compared exactly. This works because make_states() steps on to a copy of the
  // goal itself instead of computing its parameter again.
  bool is(walk_point const& other) const { return coedge == other.coedge && param == other.param; }
};

struct cap_solver : heuristic_searcher {
  cap_solver(contact_side from, walk_point const& first, walk_point const& second, blend_seq const* closed_edges)
      : side(from), goals{first, second}, closed(closed_edges) {}

  contact_side side;
  std::array<walk_point, 2> goals;
  blend_seq const* closed;  // May be null.

  // The edge parameter rises if the walk goes with the loop on a forward coedge, or against it on
  // a reversed one. With the loop on a reversed coedge it falls, so that coedge is entered at the
  // end parameter of its edge.
  bool ascends(COEDGE const* coedge) const { return follows_loop(side) == (coedge->sense() == FORWARD); }
  bool is_open(COEDGE const* coedge) const {
    // The candidate's own coedge stays open even if its edge is in the closed sequence, or the
    // candidate could not be reached there.
    return !closed || coedge == goals[0].coedge || !closed->find_edge(coedge->edge());
  }
  COEDGE const* onward(COEDGE const* coedge) const { return follows_loop(side) ? coedge->next() : coedge->previous(); }
};

class cap_solver_state final : public h_s_state {
 public:
  cap_solver_state(walk_point const& point, double cost, int steps_left)
      : point_(point), cost_(cost), steps_left_(steps_left) {}

  walk_point const& point() const { return point_; }

  bool solution(heuristic_searcher const& searcher) const override {
    auto const& goals = static_cast<cap_solver const&>(searcher).goals;
    return point_.is(goals[0]) || point_.is(goals[1]);
  }

  bool prune(heuristic_searcher const& searcher) const override {
    auto const* best = static_cast<cap_solver_state const*>(searcher.latest_solution());
    // A state without steps left is dropped before it is tested as a solution. The origin starts
    // with 6, so a goal may be reached in five steps, when 1 is left, but not in six.
    return (best && cost_ > best->cost_) || steps_left_ == 0;
  }

  void make_states(heuristic_searcher& searcher) const override {
    auto& solver = static_cast<cap_solver&>(searcher);
    for (walk_point const& goal : solver.goals) {
      if (follows(goal, solver)) return step_to(goal, solver);
    }
    COEDGE const* const first = solver.onward(point_.coedge);
    // Goes round the vertex where the current coedge is left: from each coedge there to its
    // partner, and onward in the partner's loop. It ends at an edge without a partner, at the way
    // back along the current edge, or on coming round to the first coedge.
    for (COEDGE const* coedge = first; coedge && coedge != point_.coedge->partner();) {
      EDGE const* edge = coedge->edge();
      if (solver.is_open(coedge)) {
        step_to(solver.ascends(coedge) ? walk_point{coedge, edge->start_param(), edge->start_pos()}
                                       : walk_point{coedge, edge->end_param(), edge->end_pos()},
                solver);
      }
      coedge = coedge->partner() ? solver.onward(coedge->partner()) : nullptr;
      if (coedge == first) break;
    }
  }

 private:
  bool follows(walk_point const& goal, cap_solver const& solver) const {
    return goal.coedge == point_.coedge &&
           (solver.ascends(point_.coedge) ? goal.param > point_.param : goal.param < point_.param);
  }

  void step_to(walk_point const& next, cap_solver& solver) const {
    // The cost adds up straight distances between points, so a curved edge counts by its chord.
    solver.add_state(
        std::make_unique<cap_solver_state>(next, cost_ + distance(point_.position, next.position), steps_left_ - 1));
  }

  walk_point point_;
  double cost_;
  int steps_left_;
};

// The nearest contact on another support to which a cap of the face leads, going from that side.
blend_int* nearest_arrival(FACE const* face, blend_int const* from, contact_side side) {
  blend_int* nearest = nullptr;
  for (COEDGE const* coedge : coedges_of(face)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!segment || !segment->cap() || segment->lose_flag) continue;
    blend_int* contact = segment->contact(end_ahead(side));
    if (contact->support() == from->support() || !contact->boundary()) continue;
    if (!nearest || distance_sq(contact->point(), from->point()) < distance_sq(nearest->point(), from->point())) {
      nearest = contact;
    }
  }
  return nearest;
}

}  // namespace

void heuristic_searcher::search() {
  while (!open_.empty()) {
    std::unique_ptr<h_s_state> state = std::move(open_.front());
    open_.pop_front();
    if (state->prune(*this)) continue;
    if (state->solution(*this)) {
      solutions_.push_back(std::move(state));
    } else {
      state->make_states(*this);
    }
  }
}

endcap_verdict is_an_endcap(blend_int const* start, blend_int const* candidate, blend_int const* rival,
                            contact_side side, blend_seq const* closed) {
  walk_point const origin = walk_point::at(start, side);
  cap_solver solver(side, walk_point::at(candidate, opposite(side)), walk_point::at(rival, opposite(side)), closed);
  // A rival without a coedge need not be ruled out here: no state stands on a null coedge, so it
  // is just never reached.
  if (!origin.coedge || !solver.goals[0].coedge) return endcap_no;
  solver.add_state(std::make_unique<cap_solver_state>(origin, 0.0, step_budget));
  solver.search();
  auto const* best = static_cast<cap_solver_state const*>(solver.latest_solution());
  if (!best) return endcap_undecided;
  return best->point().is(solver.goals[0]) ? endcap_yes : endcap_no;
}

blend_int* try_for_endcap(COEDGE const* coedge, contact_side side, blend_seq const* sequence) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (!is_side_cap(segment)) return nullptr;
  blend_int const* near = segment->contact(end_behind(side));
  blend_int const* far = segment->contact(end_ahead(side));
  ATT_BL_SEG const* onward = find_seg_attrib(follows_loop(side) ? coedge->next() : coedge->previous());
  // Where the first cap ends inside the face and another side cap carries on from it, the rival is
  // the contact at the far end of that second cap.
  if (!far->boundary() && is_side_cap(onward)) far = onward->contact(end_ahead(side));

  blend_int* candidate = nearest_arrival(coedge->face(), near, side);
  if (!candidate) return nullptr;
  // The path of a ball that goes all the way round a hole also meets the body behind the blended edge. Beside a chain
  // of edges, the spring may well return past another one of them.
  bool const is_lone_edge = sequence && sequence->first == sequence->last;
  blend_seq const* const closed = springs_do_not_return_across_their_own_edge() && is_lone_edge ? sequence : nullptr;
  return is_an_endcap(near, candidate, far, side, closed) == endcap_yes ? candidate : nullptr;
}

}  // namespace qel
