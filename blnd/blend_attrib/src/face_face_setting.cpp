/*
 * Puts copies of a blend attribute on edges and checks that the edges can take them. The marker
 * starts from one edge, then goes round the vertices at both ends of every coedge it has gathered,
 * turning copies where needed so that left stays on one side of the whole chain. An edge leaves
 * the list once marked, which is what brings the walk to an end. Other functions test setbacks and
 * sheet boundaries, convert sizes for the owner's transform and remove blends.
 */
#include "blnd/blend_attrib/face_face_setting.hpp"

#include <vector>

#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Bounds the walk in mark_fan, which would not end if the partners round a vertex failed to lead
// back to the start.
constexpr int max_edges_at_vertex = 100000;

// Spreads copies of a prototype over the edges of a list, one connected set of them at a time.
class chain_marker {
 public:
  chain_marker(ATTRIB_FFBLEND const& prototype, ENTITY_LIST const& edges) : prototype_(prototype), unmarked_(edges) {}

  void mark_all() {
    for (ENTITY* entity : unmarked_) {
      if (EDGE* const edge = entity_cast<EDGE>(entity)) mark_chain_from(edge);
    }
  }

 private:
  void mark_chain_from(EDGE* edge) {
    reject_sheet_boundary(edge);
    reject_overlap(edge, mark(edge, false));
    // All coedges added later run the same way as this one, so its left is the left of the chain.
    chain_ = {side_coedge(edge, left_side)};
    // The loop goes by index because mark_fan appends to chain_, which would invalidate iterators.
    for (std::size_t index = 0; index < chain_.size() && !unmarked_.empty(); ++index) {
      mark_fan(chain_[index], &COEDGE::previous);
      mark_fan(chain_[index], &COEDGE::next);
    }
  }

  static void reject_overlap(EDGE* edge, ATTRIB_FFBLEND const* blend) {
    if (setback_too_large(edge, blend->setback_at_start(), blend->setback_at_end()))
      bl_sys_error(BL_SETBACK_TOO_LARGE, edge);
  }

  // Goes round the vertex at one end of `member`, over the coedges that continue it in the direction of the chain.
  void mark_fan(COEDGE const* member, COEDGE* (COEDGE::*step)() const) {
    COEDGE* coedge = (member->*step)();
    // Ends after a full turn, or at a coedge without a partner. Such an edge is not marked here
    // and stays on the list for mark_all.
    for (int count = 0; coedge && coedge->partner() && coedge->partner() != member; ++count) {
      if (count == max_edges_at_vertex) bl_sys_error(BL_NON_MAN_EDVERT, member->edge());
      if (unmarked_.contains(coedge->edge())) {
        // A reversed coedge runs against its edge, so the copy swaps sides to match the chain.
        ATTRIB_FFBLEND const* const blend = mark(coedge->edge(), coedge->sense() == REVERSED);
        // Without stops only a vertex blend heeds setbacks, and that may yet shorten them.
        if (has_stop(*blend)) reject_overlap(coedge->edge(), blend);
        chain_.push_back(coedge);
      }
      coedge = (coedge->partner()->*step)();
    }
  }

  ATTRIB_FFBLEND* mark(EDGE* edge, bool against_chain) {
    ATTRIB_FFBLEND* const blend = prototype_.copy();
    if (against_chain) blend->reverse();
    blend->set_ffblend(edge);
    unmarked_.remove(edge);
    return blend;
  }

  ATTRIB_FFBLEND const& prototype_;
  ENTITY_LIST unmarked_;
  std::vector<COEDGE*> chain_;
};

}  // namespace

void ATTRIB_FFBLEND::set_ffblend(ENTITY* entity) {
  backup();
  // Other blends of this kind go first, leaving one per entity. This one is spared, as it may
  // already sit there.
  for (ATTRIB_FFBLEND* old : attribs_of<ATTRIB_FFBLEND>(entity)) {
    if (old != this) old->lose();
  }
  move(entity);
  trans_blend({.inverse = true, .with_base = true});
}

void ATTRIB_FFBLEND::set_ffblends(ENTITY_LIST const& edges) const { chain_marker(*this, edges).mark_all(); }

// True if a setback runs off the edge or the two meet. On a range of 0 to 1, setbacks that end at
// 0.6 and 0.4 are too large, and so are two that both end at 0.5.
bool setback_too_large(EDGE const* edge, double start_setback, double end_setback) {
  bool const set_back_at_start = start_setback > 0.0;
  bool const set_back_at_end = end_setback > 0.0;
  // With no curve there is no length to set back along, so any positive setback is too much.
  if (!edge->geometry()) return set_back_at_start || set_back_at_end;
  QELinterval const range = edge->param_range();
  double const start = set_back_at_start ? end_of_setback(edge, at_start, start_setback) : range.start_pt();
  double const end = set_back_at_end ? end_of_setback(edge, at_end, end_setback) : range.end_pt();
  if (!(range >> start) || !(range >> end)) return true;

  QEL_TRACE(blending_module_header, 30, "\nsetback_too_large: %s %g %s %g", set_back_at_start ? "start_sb_param" : "",
            start, set_back_at_end ? "end_sb_param" : "", end);
  return (set_back_at_start || set_back_at_end) && start >= end;
}

void reject_sheet_boundary(ENTITY* entity) {
  EDGE const* const edge = entity_cast<EDGE>(entity);
  if (edge && !face_across(edge->coedge())) bl_sys_error(BL_ON_SH_BNDRY, edge);
}

// In a body scaled by 2, a size of 10 in space is 5 in the body, hence the factor 0.5.
double scale_from_space(ENTITY const* entity) {
  return sizes_follow_the_bodys_transform() ? 1.0 / get_owner_transf(entity).scaling() : 1.0;
}

bool is_mirrored_in_space(ENTITY const* entity) {
  return sizes_follow_the_bodys_transform() && get_owner_transf(entity).reflect();
}

// Every edge listed must carry a face-face blend, as the result of the search is used unchecked.
void undo_conversion_from_space(ENTITY_LIST const& edges) {
  for (ENTITY const* edge : edges) find_ffblend_attrib(edge)->trans_blend({.with_base = true});
}

void delete_blend(ENTITY* entity) { lose_attribs<ATTRIB_BLEND>(entity); }

void delete_exp_blend(FACE* face) {
  lose_attribs<ATTRIB_FFBLEND>(face);
  lose_attribs<ATTRIB_FBLEND>(face);
}

}  // namespace qel
