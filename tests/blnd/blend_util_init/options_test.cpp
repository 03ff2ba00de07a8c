// Option names and defaults are relied on by callers.
#include <gtest/gtest.h>

#include "blnd/blend_util_init/blend_options.hpp"
namespace qel {

namespace {

TEST(Options, AreFoundByNameAndAbbreviationWithTheirDefaults) {
  // The part before # is the shortest abbreviation accepted. The type of the literal matters: it
  // selects the accessor that is checked, so a real default must be written 8.0 and not 8.
  std::vector<std::pair<std::string, std::variant<int, double, char const*>>> const expected = {
      {"bl_new_t#echnology", 3},
      {"blend_make_s#imple", 1},
      {"add_bl_atts", 0},
      {"bl_smooth_check", 1},
      {"new_blng#raph", 1},
      {"bl_spine_check", 0},
      {"rb_repl#ace_pipe", 1},
      {"bl_ana#lytic_spine", 1},
      {"output_tvk#_vr_blend_geom", 0},
      {"bl_pre#view_tightness", 8.0},
      {"bl_preview_app#rox_sf", 1},
      {"bl_new_c#apping", 1},
      {"bl_cap_box#_factor", 2.0},
      {"cap_spcl#_case", 2},
      {"cap_pref#erence", "old"},
      {"tvx_off_x#curves", 0},
      {"tvx_c#aps", 1},
      {"tvx_require_on#_support", 1},
      {"v_blend_nsurf", 1},
      {"v_blend_rb", 1},
      {"vbl_check", 0},
      {"vbl_q#uick_check", 0},
      {"vtx_blnd_simple", 1},
      {"vtx_blnd_simple_1", 1},
      {"bl_new_def#_curve", 2},
      {"drive#_curve_c2", 0},
      {"bl_drive_c#lose_c2", 0},
      {"bl_drive_n#pts", 5},
      {"bl_drive_s#pread", 0.01},
      {"bl_rem#ote_ints", 0},
      {"tvx_rem#ote_ints", 0},
      {"bl_tolerant_h#ot", -1},
      {"bl_retry_d#etect_success", 1},
      {"bl_retry_a#llow", 1},
      {"bl_consistent_cap", 1},
      {"blend_mix_convexity", 1},
      {"bl_split_miter_seq", 0},
      {"bl_3curve_eval#uator", 1},
      {"blend_concurrent", 0},
      {"new_unstable_vertex_checks", 1},
      {"heal_check_bl_atts", 1},
      {"heal_rem_mergeable_x_edges", 0},
      {"new_ee_ents", 1},
      {"new_start_pt", 0},
      {"blnd_process_graphs", 0},
      {"sheet_endcap_frac#tion", 0.25},
      {"bl_new_mate", 0},
      {"force_cap#ping", 0},
      {"new_mitre_cross", 1},
      {"bl_cap_mitre", 0},
      {"new_mitre", 1}};
  for (auto const& [marked_name, value] : expected) {
    SCOPED_TRACE(marked_name);
    std::string name = marked_name;
    std::erase(name, '#');
    // Without a # the search gives npos and the substring is the whole name, so such an option may
    // not be shortened at all.
    std::string const shortest = marked_name.substr(0, marked_name.find('#'));
    option_header const* const option = find_option(name);
    ASSERT_TRUE(option);
    // Guards against a near match: vtx_blnd_simple is also the beginning of vtx_blnd_simple_1, and
    // each must be found as itself.
    EXPECT_EQ(option->name(), name);
    EXPECT_TRUE(option->matches(shortest));
    // One letter less has to be refused. For bl_new_technology, bl_new_t matches but bl_new_ does
    // not, as several other options begin that way.
    EXPECT_FALSE(option->matches(shortest.substr(0, shortest.size() - 1)));
    if (auto const* const count = std::get_if<int>(&value)) {
      EXPECT_EQ(option->count(), *count);
    }
    if (auto const* const real = std::get_if<double>(&value)) {
      // Compared exactly, since the default should be the very same literal.
      EXPECT_EQ(option->value(), *real);
    }
    if (auto const* const text = std::get_if<char const*>(&value)) {
      EXPECT_STREQ(option->string(), *text);
    }
  }
}

// Changes one condition at a time and asks again after each change, so an answer remembered from
// an earlier call would fail.
TEST(Options, MultipleMitresNeedTheOptionAndTheVersion) {
  EXPECT_FALSE(bl_feature::panel.multiple_miter_version());
  option_scope const on(bl_cap_mitre, 1);
  EXPECT_TRUE(bl_feature::panel.multiple_miter_version());
  // The option is still on here, so only the older version can turn the answer back to false.
  orvo_version_span const old(OrvoVersion(14, 0, 0));
  EXPECT_FALSE(bl_feature::panel.multiple_miter_version());
}

}  // namespace

}  // namespace qel
