// Telling an end cap from a side cap, by which contact lies nearer along the edges of the body.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "blnd/blend_util_geom/contact_side.hpp"

namespace qel {

class COEDGE;
class blend_int;
class blend_seq;
class heuristic_searcher;

class h_s_state {
 public:
  virtual ~h_s_state() = default;
  virtual bool solution(heuristic_searcher const& searcher) const = 0;
  virtual bool prune(heuristic_searcher const& searcher) const = 0;
  // Gives the searcher this state's successors.
  virtual void make_states(heuristic_searcher& searcher) const = 0;
};

// Examines states breadth first, until there are none left. It is for the states to keep the search finite.
class heuristic_searcher {
 public:
  virtual ~heuristic_searcher() = default;

  virtual void add_state(std::unique_ptr<h_s_state> state) { open_.push_back(std::move(state)); }
  void search();
  // The one accepted last; null when there is none.
  h_s_state const* latest_solution() const { return solutions_.empty() ? nullptr : solutions_.back().get(); }

 private:
  std::deque<std::unique_ptr<h_s_state>> open_;
  std::vector<std::unique_ptr<h_s_state>> solutions_;
};

enum endcap_verdict { endcap_undecided = -1, endcap_no = 0, endcap_yes = 1 };

// Whether a walk of a few edges, which leaves `start` on that side, comes to the candidate before the rival. It does
// not go along the edges of `closed` to get past them.
endcap_verdict is_an_endcap(blend_int const* start, blend_int const* candidate, blend_int const* rival,
                            contact_side side, blend_seq const* closed = nullptr);

// For a side cap that is really an end cap, the contact on the other support at which that arrives; otherwise null. The
// search goes along the coedge if it sets out from a leaving side, and else against it.
blend_int* try_for_endcap(COEDGE const* coedge, contact_side side, blend_seq const* sequence);

}  // namespace qel
