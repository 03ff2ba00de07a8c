// The last way to make blends for which no cap was found: any that the search comes to will do, and so will other
// places for a ball to set out.
#pragma once

#include <algorithm>
#include <string_view>

#include "blnd/blend_stage1/edge_starts.hpp"
#include "blnd/blend_stage1/face_starts.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

// While one lives, caps are sought farther away, the largest comes first, and one may lead back to the side of the
// blend where it set out.
class [[nodiscard]] any_starts_and_caps {
 public:
  // An application that has chosen a kind of caps gets no others.
  static bool may_help(run_record const& failed) {
    return (failed.caps_missed || failed.starts_missed) && any_cap_may_be_taken_at_last() &&
           std::string_view(cap_preference.string()) == "old";
  }

 private:
  static constexpr double widths_beyond_the_edge = 10.0;

  option_scope const farther_away_{bl_cap_box_factor, std::max(bl_cap_box_factor.value(), widths_beyond_the_edge)};
  option_scope const largest_first_{cap_preference, "max"};
  option_scope const back_to_its_side_{force_capping, 1};
  face_starts const on_faces_;
  edge_starts const on_edges_;
};

}  // namespace qel
