// Where a blend's sequence of edges goes on from a contact.
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Whether the spring comes back into the support across this coedge; given a parameter, only further along the walk.
bool blocked_on(blend_int const& contact, COEDGE const* coedge, contact_side side, opt_ref<double const> walk_start) {
  support_entity const* support = contact.support();
  for (blend_int const* other = support->first_int(); other; other = other->next()) {
    if (*other == contact || !other->boundary()) continue;
    if (!in_or_on(follows_loop(side) == support->reversed ? other->global_before() : other->global_after())) continue;
    double t = 0.0;
    if (other->sequence_coed(opposite(side), t) != coedge) continue;
    if (!walk_start || (follows_loop(side) ? t > *walk_start : t < *walk_start)) return true;
  }
  return false;
}

}  // namespace

COEDGE* blend_int::find_sequence(contact_side side, blend_seq const* seq, blend_edge const* from, bool backward) const {
  double t = 0.0;
  COEDGE* const first = seq ? sequence_coed(side, t) : nullptr;
  for (COEDGE* coedge = first; coedge;) {
    if (blend_edge const* edge = seq->find_edge(coedge->edge())) {
      if (!from || edge->follows(from, !backward)) return coedge;
    } else if (blocked_on(*this, coedge, side, opt_ref<double const>::from_pointer(coedge == first ? &t : nullptr))) {
      break;
    }
    coedge = follows_loop(side) ? coedge->next() : coedge->previous();
    if (coedge == first) break;
  }
  return nullptr;
}

}  // namespace qel
