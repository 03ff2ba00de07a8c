/*
 * Keeps holes open that lead on through the body where a concave blend would cover their mouths.
 * Covered mouths are found first, and those that lie across edges are joined into loops, so that a
 * hole can be filled from them. The filling takes place in a copy, where the blend is then made as
 * if there were no holes. Plugs, got from the filled copy and one that is still drilled, and the
 * surfaces noted at the mouths then serve to drill what the blend adds, before it is united with
 * the body.
 */
#include "blnd/blend_api/src/covered_holes.hpp"

#include <algorithm>
#include <iterator>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/covered_mouths.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/lengthened_holes.hpp"
#include "blnd/blend_api/src/redrilled_holes.hpp"
#include "blnd/blend_api/src/split_mouths.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// Whether a bore opens in the wall of another, or both lead into a third one.
bool hang_together(hole const& one, hole const& other) {
  auto const opens_into = [](hole const& from, hole const& into) {
    return std::ranges::any_of(from.mouths, [&](LOOP const* mouth) { return into.faces.contains(mouth->face()); });
  };
  return opens_into(one, other) || opens_into(other, one) ||
         std::ranges::any_of(one.faces, [&](ENTITY const* wall) { return other.faces.contains(wall); });
}

// From the mouth of a bore, only what is not wider was found.
void add_with_crossing_ones(hole added, std::vector<hole>& known) {
  for (auto each = known.begin(); each != known.end();) {
    if (!hang_together(*each, added)) {
      ++each;
      continue;
    }
    added.faces.add(each->faces);
    for (LOOP* mouth : each->mouths) {
      if (std::ranges::count(added.mouths, mouth) == 0) added.mouths.push_back(mouth);
    }
    // A mouth in a wall of the merged hole is now inside it and no way out. A bore open at top and
    // bottom, met by a side bore with one mouth outside and one in its wall, has 4 mouths before
    // this and 3 after.
    std::erase_if(added.mouths, [&](LOOP const* mouth) { return added.faces.contains(mouth->face()); });
    known.erase(each);
    // Erasing has made the iterator invalid, so the search starts over with the grown hole. It
    // ends, since `known` gets shorter by one each time.
    each = known.begin();
  }
  known.push_back(std::move(added));
}

// The hole behind a mouth, if it leads on.
std::optional<hole> open_hole_behind(LOOP* mouth, ENTITY_LIST const& blended, ENTITY_LIST const& across_edges = {}) {
  std::optional<hole> behind = hole_behind(mouth, /*convex=*/true, blended, across_edges);
  // With fewer than two mouths it leads nowhere, unless an edge of this mouth has an end noted as
  // left filled behind it.
  if (behind && behind->mouths.size() < 2 && std::ranges::none_of(edges_of(mouth), ends_left_filled::lie_behind))
    behind.reset();
  return behind;
}

// Whether the hole behind a mouth could be filled if its split ends were joined. It may lead on to a blended edge, or
// to too much for a hole. Tried on a copy, for ends that are joined and then not filled leave no valid body.
bool can_be_filled_once_joined(LOOP* mouth, ENTITY_LIST const& blended) {
  // The body and the mouth come first, so their copies are at 0 and 1. The blended edges are found
  // by their place in the list.
  ENTITY_LIST originals{get_owning_body(mouth), mouth}, copies;
  originals.add(blended);
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies[0]);
  auto* const same_mouth = static_cast<LOOP*>(copies[1]);
  ENTITY_LIST same_blended;
  for (ENTITY const* each : blended) same_blended.add(copies[originals.lookup(each)]);
  ENTITY_LIST across_edges;
  for (joined_mouth const& each : join_split_ends(same_mouth, same_blended)) across_edges.add(each.loop);
  bool const is_found = open_hole_behind(same_mouth, same_blended, across_edges).has_value();
  delete_body(copy);
  return is_found;
}

std::vector<hole> open_holes_under(ENTITY_LIST const& blended, covered_mouths extent,
                                   ENTITY_LIST const& across_edges = {}) {
  std::vector<hole> found;
  ENTITY_LIST known;
  for (LOOP* loop : mouths_under(blended, extent)) {
    if (known.contains(loop)) continue;
    std::optional<hole> behind = open_hole_behind(loop, blended, across_edges);
    if (!behind) continue;
    // All its mouths are noted, so a hole with two covered mouths is not found a second time from
    // the other one.
    for (LOOP* mouth : behind->mouths) known.add(mouth);
    add_with_crossing_ones(std::move(*behind), found);
  }
  return found;
}

// Mouths that lie across edges, and the other ends of holes that do, made loops of their faces.
std::vector<joined_mouth> join_covered_mouths(ENTITY_LIST const& marked, covered_mouths extent) {
  std::vector<joined_mouth> joined = join_split_mouths(marked, covered_by(marked, extent));
  // Kept apart from `joined` until the end, since that is still being walked through below, and
  // ends that were joined are not to have their own ends joined in turn.
  std::vector<joined_mouth> ends;
  auto const join_ends = [&](LOOP const* mouth) {
    std::ranges::move(join_split_ends(mouth, marked), std::back_inserter(ends));
  };
  if (holes_stay_open_below_blends()) {
    std::ranges::move(join_split_mouths(marked, covered_by(marked, extent), cut_edges::inner_at_corners),
                      std::back_inserter(joined));
    for (LOOP* mouth : mouths_under(marked, extent)) {
      if (has_split_end(mouth, marked) && can_be_filled_once_joined(mouth, marked)) join_ends(mouth);
    }
  }
  for (joined_mouth const& each : joined) {
    // Only a mouth that leads out at the side is sure to need this here. The ends of closed ones
    // were dealt with above, after the trial on a copy.
    if (each.leads_out) join_ends(each.loop);
  }
  std::ranges::move(ends, std::back_inserter(joined));
  return joined;
}

// Answers where they opened.
mouth_surfaces fill_covered_holes(BODY const* body, covered_mouths extent) {
  ENTITY_LIST const marked = marked_edges_of(body);
  std::vector<joined_mouth> joined = join_covered_mouths(marked, extent);
  // The joined loops are passed on to the search for holes, but only where holes stay open below
  // blends. Otherwise the list stays empty.
  ENTITY_LIST across_edges;
  for (joined_mouth const& each : joined) {
    if (holes_stay_open_below_blends()) across_edges.add(each.loop);
  }
  mouth_surfaces mouths;
  auto const fill_and_note = [&](hole const& each) {
    // Copied before the filling, which may take away the faces that the mouths lie in.
    for (LOOP const* mouth : each.mouths) mouths.add(mouth->face()->geometry()->equation().copy_surf());
    fill_hole(each);
  };
  std::ranges::for_each(open_holes_under(marked, extent, across_edges), fill_and_note);
  for (joined_mouth& each : joined) {
    for (std::unique_ptr<surface>& face : each.other_faces) mouths.add(std::move(face));
    // Loops that went with a hole filled above need nothing more.
    if (each.loop->is_lost()) continue;
    std::optional<hole> const slot =
        each.leads_out ? hole_behind(each.loop, /*convex=*/true, marked, across_edges) : std::nullopt;
    // Joining has already changed the faces, so a joined mouth that cannot be filled ends the
    // whole attempt with an error. This also holds for one that is left over and does not lead
    // out.
    if (!slot) bl_sys_error(BL_UNFIN_SHEET);
    fill_and_note(*slot);
  }
  return mouths;
}

}  // namespace

// Looks for the same kinds of mouths as the filling does: whole loops with an open hole behind
// them, mouths split by edges, and, where holes stay open below blends, those split at corners or
// with a split far end. The last are accepted here without the trial on a copy. One edge that is
// not concave is enough for the answer no.
bool covers_open_holes(ENTITY_LIST const& blended, covered_mouths extent) {
  auto const is_concave = [](EDGE const* edge) { return blend_edge_convexity(edge) == concave_edge_class; };
  if (!std::ranges::all_of(edges_in(blended), is_concave)) return false;
  if (!open_holes_under(blended, extent).empty() || have_split_mouths(blended, covered_by(blended, extent)))
    return true;
  return holes_stay_open_below_blends() &&
         (have_split_mouths(blended, covered_by(blended, extent), cut_edges::inner_at_corners) ||
          std::ranges::any_of(mouths_under(blended, extent),
                              [&](LOOP const* mouth) { return has_split_end(mouth, blended); }));
}

bool cover_slots_partly(ENTITY_LIST const& blended) {
  mouth_test const is_touched = covered_by(blended, covered_mouths::partly),
                   is_covered = covered_by(blended, covered_mouths::wholly);
  // Touched at some place but not covered at all of them: a slot with 3 of 4 tested places under
  // the blend counts, one with 4 or none does not.
  return have_split_mouths(
      blended, [&](split_mouth const& mouth) { return mouth.leads_out && is_touched(mouth) && !is_covered(mouth); });
}

void blend_over_holes(BODY* body, ENTITY_LIST const& blended, covered_mouths extent, fix_all const& blend) {
  // Measured first, since making the blend on the copy takes the marks off these edges.
  double const reach = farthest_reach(blended);
  // Taken while the holes are still there, to be compared with the filled copy.
  BODY* const drilled = copy_without_marks(body);
  mouth_surfaces mouths;
  BODY* plugs = nullptr;
  fill_on_reshaped_copy(
      body, blended, blend,
      [&](BODY* copy) {
        // This step runs before the blend and the drilling after it, so `mouths` and `plugs` are
        // set by the time they are used.
        mouths = fill_covered_holes(copy, extent);
        plugs = plugs_between(copy, drilled);
      },
      [&](BODY* added) { drill_through(plugs, mouths, 2.0 * reach, body, added); });
}

}  // namespace qel
