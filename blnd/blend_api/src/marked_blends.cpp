#include "blnd/blend_api/src/marked_blends.hpp"

#include <algorithm>
#include <tuple>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/fixing_at_once.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

marked_blends::marked_blends(BODY* the_body, ENTITY_LIST const& listed, bool walls_may_change,
                             std::vector<failed_way> const* known_failures)
    : body(the_body), entities(listed), may_reshape(walls_may_change), known_failures_(known_failures) {}

bool marked_blends::lie_on_solid() const { return solids_blended_in_turn::contain(body) || is_solid_body(body); }

bool marked_blends::all_are(edge_convexity_class convexity) const {
  return std::ranges::all_of(entities, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    return !edge || blend_edge_convexity(edge) == convexity;
  });
}

bool marked_blends::both_kinds_meet() const {
  return std::ranges::any_of(entities, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* end) {
             return std::ranges::any_of(edges_around(end), [&](EDGE* other) {
               return entities.contains(other) && blend_edge_convexity(other) != blend_edge_convexity(edge);
             });
           });
  });
}

bool marked_blends::may_run_over_a_wall() const { return may_reshape && lie_on_solid() && !low_walls_.empty(); }

run_record marked_blends::attempt(api_step step) const {
  retry_allowance::inheritance const rest(tried.allowance);
  return asked.make(step);
}

run_record marked_blends::run_by(void (*blend)(BODY*, ENTITY_LIST const&, fix_all const&),
                                 bool parts_may_reshape) const {
  return attempt([&] { blend(body, entities, fix_parts_in_any_way(parts_may_reshape)); });
}

run_record marked_blends::run_at_once() const {
  return attempt([&] {
    // Some would be made with those of the other convexity, and the others would find rounds on the land.
    if (edges_mix_blends(entities) && !crossing_on_lands(entities).empty()) bl_sys_error(BL_BLEND_TOO_BIG);
    // Those of outlines that touch would be joined there, though they have no land between them.
    if (touch_each_other(entities)) bl_sys_error(BOOL_INCONSISTENT_RELATIONS);
    fix_at_once(body, entities);
    if (may_run_over_a_wall() && std::ranges::any_of(low_walls_, &low_wall::is_passed)) bl_sys_error(BL_UNFIN_SHEET);
  });
}

run_record marked_blends::run_anew() const {
  return attempt([&] {
    // What the other ways have cost says nothing about this one, and differs from size to size.
    retry_allowance::fresh_start const whole;
    fix_in_any_way(body, entities, may_reshape, &failed_alike_);
  });
}

// Where no corner was kept as it is, there is none that might come out otherwise in the request that lets them change.
// What has left a trace in this one is not remembered.
run_record marked_blends::run_or_recall(way_to_blend const& each) {
  if (known_failures_) {
    auto const failed = std::ranges::find(*known_failures_, each.name, &failed_way::name);
    if (failed != known_failures_->end()) {
      QEL_TRACE(blending_module_header, 10, "\na way that has failed before");
      retry_allowance::spend(failed->cost);
      note_findings_of(failed->made);
      return failed->made;
    }
  }
  auto const traces = [&] {
    return std::tuple(flaw, tunnels_stay.has_value(), failed_apart.count(), failure_apart_is_final);
  };
  auto const traces_before = traces();
  long const refused_before = corners_may_change::times_refused();
  retry_allowance::cost const cost_before = retry_allowance::spent_so_far();
  run_record const made = each.run(*this);
  if (traces() != traces_before) {
    failed_alike_.clear();  // The other request begins with what is so now.
  } else if (!made.result.ok() && corners_may_change::times_refused() == refused_before) {
    failed_alike_.push_back({each.name, made, retry_allowance::spent_so_far() - cost_before});
  }
  return made;
}

}  // namespace qel
