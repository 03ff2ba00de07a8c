// A request for the marked blends of one body, as the ways to make them see it.
//
// Each way has a function that tells whether it may serve, and one that makes the blends so. They are in files named
// for what they do, as `ways_past_holes.hpp`. The table in `ways_to_blend.cpp` has all of them in the order of trial.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/cusped_fillets.hpp"
#include "blnd/blend_api/src/low_steps.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_fix/ways.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class marked_blends;
using way_to_blend = way<marked_blends, bool (*)(marked_blends const&), run_record (*)(marked_blends&)>;

// A way that would fail alike in another request for the same blends.
struct failed_way {
  char const* name;
  run_record made;
  retry_allowance::cost cost;
};

// Why blends that were made as asked are to be made in another way, if any serves.
enum class blend_flaw {
  none,
  in_parts,          // A cap has left out a part of an edge, whose blend may rest on something else than the first one.
  features_removed,  // They have filled a hole.
  stopped_short,     // A ball has stopped in a notch, where the blend of the next edge would take it out to a point.
};

class marked_blends {
 public:
  // What has failed in another request is not tried again.
  marked_blends(BODY* the_body, ENTITY_LIST const& listed, bool walls_may_change,
                std::vector<failed_way> const* known_failures);

  static constexpr char const* title = "a request";
  failed_runs tried;

  BODY* const body;
  ENTITY_LIST const& entities;
  bool const may_reshape;  // Whether walls may be joined or extended while the blends are made.
  asked_blends const asked{entities};
  retry_allowance::cost const spent_before = retry_allowance::spent_so_far();
  long const corners_refused_before = corners_may_change::times_refused();
  long const crowded_patches_put_off_before = crowded_patches_apart::times_put_off();

  // What some ways leave for those below them.
  blend_flaw flaw = blend_flaw::none;
  std::optional<tunnels_kept> tunnels_stay;
  std::optional<outgrown_fillets_kept> outgrown_fillets_stay;
  ENTITY_LIST failed_apart;  // a network that none of the others has kept from being made
  bool failure_apart_is_final = true;
  low_step_passes past_low_steps;

  bool lie_on_solid() const;
  bool all_are(edge_convexity_class convexity) const;
  // Whether a convex and a concave one do, somewhere.
  bool both_kinds_meet() const;
  // An edge ends at a wall that is lower than its ball.
  bool may_run_over_a_wall() const;

  // Takes a step that makes them. It is undone if it fails, or if they are not as asked then.
  run_record attempt(api_step step) const;
  // The step gets a function that makes parts of them, on bodies of its own.
  run_record run_by(void (*blend)(BODY*, ENTITY_LIST const&, fix_all const&), bool parts_may_reshape = false) const;
  run_record run_at_once() const;
  // In all ways but those that would fail as they did here.
  run_record run_anew() const;

  run_record run_or_recall(way_to_blend const& each);

 private:
  std::vector<low_wall> const low_walls_ = low_walls_ending(entities);
  std::vector<failed_way> const* const known_failures_;
  std::vector<failed_way> failed_alike_;
};

}  // namespace qel
