/*
 * Caps an open blend end at a corner where blends are mitred together, and thins out the records
 * that ask for such caps. Each record stands for a chain of coedges, gathered by walking both ways
 * from its own coedge. Merging compares records through these chains and switches off the later
 * ones that fall in an earlier chain. Capping works on a copy of the chain and tries a tight
 * region round it before the full capping box.
 */
#include "blnd/blend_stage1_protoend_mitring/mitre_cap_records.hpp"

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/entity_capping_box.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A list that already holds something is taken as complete, so repeated calls do not walk again.
// Both walks share the list and `last`.
void fill_chain(COEDGE* coedge, ENTITY_LIST& chain) {
  if (!chain.empty()) return;
  COEDGE* last = nullptr;
  for (bool backwards : {false, true}) capping_possible(coedge, backwards, chain, last);
}

// The cap may run on over the blends that are mitred with this one.
bool cap_from(COEDGE* open, blend_end end, COEDGE* beyond, bool convex, cap_region const& region) {
  cap_open_faces faces(open, /*by_sequence=*/false);
  cap_info_ptr const info =
      make_handle<cap_info>(get_owning_body(beyond), &faces, nullptr, end == at_start, convex, region, nullptr);
  cap_scorer any_cap;
  ENTITY_LIST bounding;
  bool imprinted = false;
  // Success of the call alone is not enough: the cap must also have been imprinted.
  return cap_open_coedge(open, beyond, nullptr, info.get(), &any_cap, bounding, imprinted) && imprinted;
}

// Little more than the cap needs. With more room, the search may go right round a post that stands at the corner.
cap_region space_round(ENTITY_LIST const& chain) {
  auto const* const first = static_cast<COEDGE const*>(chain.first());
  cap_region space;
  // The frame is turned before any point is added, so that the extent below is measured along the
  // chain and not along the model axes.
  space.turn_to(coedge_mid_dir(first), coedge_mid_norm(first));
  for (ENTITY const* coedge : chain) {
    for (VERTEX const* vertex : vertices_of(static_cast<COEDGE const*>(coedge)->edge())) space.add(vertex->position());
  }
  // The margin is half the diagonal: an extent of 6 by 8 by 0 has a diagonal of 10 and gives 5.
  space.widen(0.0, 0.5 * space.turned().extent().diagonal());
  return space;
}

// Another delayed cap of the chain that starts from the boundary of its support; may be null.
ATT_BL_SEG const* other_delayed_cap(ENTITY_LIST const& chain, COEDGE const* tried) {
  for (COEDGE const* coedge : chain.array<COEDGE>()) {
    ATT_BL_SEG const* const segment = coedge == tried ? nullptr : find_seg_attrib(coedge);
    if (segment && segment->delay_capping() && (segment->start()->boundary() || segment->end()->boundary())) {
      return segment;
    }
  }
  return nullptr;
}

}  // namespace

// Looks for the other record's coedge in this record's chain only; the other's chain is not
// consulted. Fills this chain on first use, and so cannot be const.
bool bl_mitre_cap_info::equal(bl_mitre_cap_info const& other) {
  fill_chain(coedge, chain);
  return other.coedge == coedge || chain.contains(other.coedge);
}

bool bl_mitre_cap_info::do_cap() const {
  ENTITY_LIST coedges = chain;
  fill_chain(coedge, coedges);
  ATT_BL_SEG const* const other = other_delayed_cap(coedges, coedge);
  // The start wins if both ends lie on a boundary. Without another cap the value is not used,
  // since `crossed` is then null.
  blend_end const from = other && other->start()->boundary() ? at_start : at_end;
  COEDGE const* const crossed = other ? other->contact(from)->capping_coed(edge_side_of_cross(from)) : nullptr;
  // The record's own end goes first. The other delayed cap is tried in the same region only if
  // that fails and the coedge it crosses has a partner to run on to.
  auto const cap_within = [&](cap_region const& region) {
    return cap_from(coedge, end, capping_partner, convex, region) ||
           (crossed && crossed->partner() && cap_from(other->coedge(), from, crossed->partner(), convex, region));
  };
  if (cap_within(space_round(coedges))) return true;
  cap_region region;
  compute_capping_box(coedges, convex, region);
  return cap_within(region);
}

// The first active record of a group stays and the later ones are switched off, so the order of
// the input decides which survives. With A, B and C, where only A's chain holds C's coedge,
// `merged` receives A and B. Records that come in inactive are left out.
bool bl_merge_mitre_cap_info(std::span<bl_mitre_cap_info* const> records, std::vector<bl_mitre_cap_info*>& merged) {
  for (std::size_t i = 0; i < records.size(); ++i) {
    if (!records[i]->active) continue;
    for (bl_mitre_cap_info* later : records.subspan(i + 1)) {
      if (later->active && records[i]->equal(*later)) later->active = false;
    }
    merged.push_back(records[i]);
  }
  return true;
}

}  // namespace qel
