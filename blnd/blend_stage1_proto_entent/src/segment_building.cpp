// The segment method: `ATT_BL_ENT::make_segments` lays out one region from the contacts of the supports.
#include <algorithm>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_proto_entent/blend_segments.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"

namespace qel {

namespace {

// The pieces along one support, the way the boundary passes it. On an open blend they end with an end cap.
bl_seg_chain::ring pieces_along(support_entity* support, bool open) {
  // A reversed support is walked from its last contact to its first, and the two helpers below
  // turn next, before and after round to match.
  bool const backward = support->reversed;
  auto const step = [&](blend_int const* contact) { return backward ? contact->prev() : contact->next(); };
  auto const outside = [&](blend_int const* contact, bool beyond) {
    return (beyond != backward ? contact->global_after() : contact->global_before()) == bl_cont_out;
  };

  // Take an open support with contacts at 1, 3 and 8, where only 1 and 8 change the global
  // containment and the blend is outside beyond them. It gives a side cap up to 1, a spring piece
  // from 1 to 8, a side cap from 8 on, and then the end cap. Null marks an unbounded end.
  bl_seg_chain::ring pieces;
  blend_int* from = nullptr;
  blend_int* to = support->first_int(backward);
  if (!open && to && step(to)) {
    from = to;
    to = step(to);
  }
  for (bool off = !to || outside(to, false);;) {
    while (to && !to->global_change() && (open || step(to))) to = step(to);
    if (off) {
      pieces.push_back(std::make_unique<sidecap_seg>(support, from, to));
    } else {
      pieces.push_back(std::make_unique<spring_seg>(support, from, to));
    }
    if (!to || (!open && !step(to))) break;
    from = to;
    off = outside(to, true);
    to = step(to);
  }

  if (open) {
    pieces.push_back(std::make_unique<endcap_seg>(nullptr, nullptr));
  } else if (pieces.size() > 1 && !pieces.front()->start->global_change()) {
    // Nothing happens at the seam.
    pieces.erase(pieces.begin());
    // With contacts at 0, 2, 5 and 10 on a closed blend and changes only at 2 and 5, the piece
    // from 0 to 2 goes and the last one runs from 5 through the seam to 2.
    pieces.back()->end = pieces.front()->start;
  }
  return pieces;
}

bool has_no_extent(bl_segment const& region) {
  return std::ranges::all_of(region.pieces(), [](blend_seg const* piece) { return piece->point(); });
}

}  // namespace

void ATT_BL_ENT::add_segments(std::shared_ptr<bl_segment> segment) {
  if (segments_.empty()) backup();
  segments_.push_back(std::move(segment));
}

void ATT_BL_ENT::remove_segment(bl_segment const* segment) {
  // The list shares ownership, so the caller's pointer may dangle after the erase.
  if (!segments_.empty() && segments_.front().get() == segment) backup();
  std::erase_if(segments_, [&](auto const& held) { return held.get() == segment; });
}

bool ATT_BL_ENT::make_segments() {
  // An open blend gets one chain through the pieces of all supports; a closed one gets a separate
  // ring for each support.
  bool const open = geometry()->period() == 0.0;
  auto region = std::make_shared<bl_segment>(this);
  bl_seg_chain::ring boundary;
  for (support_entity* support = support_chain(); support; support = support->next()) {
    bl_seg_chain::ring pieces = pieces_along(support, open);
    if (open) {
      std::ranges::move(pieces, std::back_inserter(boundary));
    } else {
      region->chains.push_back(std::make_unique<bl_seg_chain>(region.get(), std::move(pieces)));
    }
  }
  if (open) region->chains.push_back(std::make_unique<bl_seg_chain>(region.get(), std::move(boundary)));
  // Must be set before process_segment(), which reads the front region and may split or remove
  // regions.
  segments_ = {std::move(region)};

  process_segment();
  for (std::shared_ptr<bl_segment> const& made : segments_) {
    made->tidy();
    if (made->chains.empty() || has_no_extent(*made)) bl_sys_error(TVX_INCONS_SEGMS, blended_ent());
  }
  return !segments_.empty();
}

}  // namespace qel
