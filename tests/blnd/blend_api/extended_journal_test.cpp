/*
 * Makes blending calls with a journal switched on and looks in the written file for the Scheme
 * command that would repeat the call. A table pairs each call with a piece of the text it has to
 * leave. Each call gets its own options and its own file, which is read back once those options
 * are gone.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

#include "blnd/blend_api/blend_journal.hpp"
#include "kernel/model/api_options.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {
namespace {

// What a record says, without its definitions of numbers and entities.
TEST(extended_journal, each_call_writes_the_command_that_repeats_it) {
  // The lambdas capture nothing, so they convert to plain function pointers. The texts are
  // fragments that are searched for, not whole records.
  struct {
    void (*call)(OrvoOptions*);
    char const* text;
  } const calls[] = {
      {[](OrvoOptions* o) { J_api_make_radius_constant(2, o); }, "(define vRadius (tvx:const-rad 2.0"},
      {[](OrvoOptions* o) { J_api_make_radius_two_ends(1, 2, o); }, "(tvx:two-ends-rad start_radius end_radius "},
      {[](OrvoOptions* o) { J_api_make_radius_param_rads_tan({}, {}, {}, o); }, "-tan param_list radii_list ))\n"},
      {[](OrvoOptions* o) {
         // Here the start slope is given and the end slope left out; the next call has it the
         // other way round.
         J_api_make_radius_param_rads_tan({}, {}, {1.0, std::nullopt}, o);
       },
       "'start-slope 1.0"},
      {[](OrvoOptions* o) {
         J_api_blend_edges_pos_rad({}, {}, {}, {std::nullopt, 1.0}, o);
       },
       "radii_list end_slope ao)"},
      {[](OrvoOptions* o) { J_api_tvk_vblend(ENTITY_LIST(), 1, 2, o); }, "(tvx:var-round in_edge radius1 radius2 ao)"},
      {[](OrvoOptions* o) { J_api_set_ee_cr_blend(nullptr, nullptr, true, NULL_REF, 2, o); }, " vRadius\n convexity\n"},
      {[](OrvoOptions* o) { J_api_set_inst_blend(nullptr, 3, NULL_REF, o); }, "(tvx:set-instruction in_entity 3  "},
  };
  // The process number keeps test runs that go on at the same time out of each other's files.
  auto const folder = std::filesystem::path(testing::TempDir()) / ("tvx-journal-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  int number = 0;
  for (auto const& [call, text] : calls) {
    auto const file = folder / (std::to_string(number++) + ".scm");
    {
      // The inner block ends the life of the options before the file is opened for reading.
      OrvoOptions options;
      options.start_journal(file.c_str());
      // The outcome is dropped, since many arguments are null or empty and just the text matters.
      call(&options);
    }
    std::ostringstream written;
    written << std::ifstream(file).rdbuf();
    EXPECT_NE(written.str().find(text), std::string::npos) << text << " is not in\n" << written.str();
  }
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace qel
