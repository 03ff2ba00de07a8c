// Blending what comes from a file whose links contradict each other. Restore must refuse what is not safe to walk.
#include <gtest/gtest.h>

#include <iterator>
#include <random>
#include <sstream>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/concurrent_blends.hpp"
#include "tests/runner/execution.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

class DamagedFiles : public testing::Test {
 protected:
  // Marks that are left are made concurrent ones, if so asked.
  static std::vector<std::string> words_of(char const* statements, bool concurrent) {
    scenarios::live_scenario made;
    EXPECT_EQ(made.carry_out(statements).complaint, "");
    if (concurrent) {
      // The option is raised for the conversion alone, and gets its former value back at the end
      // of this block.
      option_scope const offered(*find_option("blend_concurrent"), 1);
      std::vector<EDGE*> marked = edges_of(made.body());
      std::erase_if(marked, [](EDGE const* edge) { return !find<ATTRIB_BLEND>(edge); });
      EXPECT_EQ(scenarios::convert_to_concurrent(ENTITY_LIST(marked)), "");
    }
    // Splitting at white space makes each link and each figure a word of its own, which the test
    // can exchange and then join again with single spaces.
    std::istringstream text(save_to_string(made.body()));
    return {std::istream_iterator<std::string>(text), {}};
  }

  scenarios::started_library library_;
};

TEST_F(DamagedFiles, AreRefusedOrSafeToBlend) {
  // The seed is fixed and the standard prescribes the numbers of mt19937, so each run does the
  // same damage. One more or one fewer draw anywhere changes all the damage after it.
  std::mt19937 dice(7);
  int restored = 0;
  struct {
    char const* statements;
    bool concurrent = false;
    bool only_marked = false;  // Rounding all edges takes seconds.
  } const shapes[] = {
      {"block 0 0 0 10 10 10"},
      {"block 0 0 0 20 20 5; cylinder 10 10 -1 10 10 9 4; unite"},
      {"block 0 0 0 10 10 10; set_var_round 1 2 from 0 0 10 at 5 0 10; fix; set_var_round 1 1 from 0 10 10 at 5 10 10"},
      {"extended; block 0 0 0 10 10 10; tvk_chamfer 1 2 2 1 0 0 from 0 0 10 at 5 0 10; "
       "set_tvk width 1 from 0 10 10 at 5 10 10"},
      {"block 0 0 0 10 10 10; set_ee_round 2 convex face 5 5 10 face 5 0 5 near 5 2 8"},
      {"block 0 0 0 10 10 10; set_ee_blend ends 1 2 convex face 5 5 10 face 5 0 5 along 0 0 10 10 0 10 near 5 2 8"},
      {"extended; block 0 0 0 10 10 10; set_tvk ellipse 2 3 1 2 10 20 left from 0 0 10 at 5 0 10"},
      {"extended; prism 0 10 0 0 10 0 10 10 5 12 0 10; set_tvk holdline at 0 10 5 from 0 0 0 at 0 0 5"},
      {.statements = "extended; block 0 0 0 10 10 10; set_tvk ellipse 2 3 1 2 10 20 left from 0 0 10 at 5 0 10; fix; "
                     "set_round 1 at 10 5 10",
       .only_marked = true},
      {"cylinder 0 0 0 0 0 10 5; set_round 1 at 5 0 10; fix_concurrent; set_round 1 at 5 0 0"},
      {.statements = "cylinder 0 0 0 0 0 10 5; set_round 1 at 5 0 10; set_chamfer 1 2 at 5 0 0", .concurrent = true},
  };
  // Among them are the largest 32-bit integer, a value close to the largest double and a negative
  // denormal.
  constexpr char const* figures[] = {"-1", "0", "1", "2147483647", "1e308", "-1e-320", "1e6"};
  for (auto const& shape : shapes) {
    SCOPED_TRACE(shape.statements);
    std::vector<std::string> const words = words_of(shape.statements, shape.concurrent);
    // Positions of the words that begin with '$', the links between records. They are taken from
    // the intact words and hold for each damaged copy, since damage replaces words and never adds
    // or removes any.
    std::vector<std::size_t> links;
    for (std::size_t i = 0; i < words.size(); ++i) {
      if (words[i].starts_with('$')) links.push_back(i);
    }
    for (int trial = 0; trial < 250; ++trial) {
      // Starts again from the intact words, so damage does not add up over the trials.
      std::vector<std::string> damaged = words;
      // Overwrites one or two links with links from elsewhere in the same file, so what is damaged
      // still looks like a link but may lead to the wrong record. A link may also draw its own
      // value and stay as it was.
      for (int left = 1 + static_cast<int>(dice() % 2); left > 0; --left)
        damaged[links[dice() % links.size()]] = words[links[dice() % links.size()]];
      // Every other trial also aims at a word that is not a link. If the draw hits a link it is
      // left alone, and the trial has damaged links at most.
      if (trial % 2 == 0) {
        std::string& word = damaged[dice() % damaged.size()];
        if (!word.starts_with('$')) word = figures[dice() % std::size(figures)];
      }
      std::string text;
      for (std::string const& word : damaged) (text += word) += ' ';
      // Opened before the restore and never kept, so that whatever the trial made or changed is
      // undone at its end.
      bulletin_board undone;
      ENTITY_LIST top;
      // A refusal is a good answer and ends the trial. What is restored without a body in first
      // place is not blended either.
      if (!trap_errors([&] { top = restore_from_string(text); }).ok() || !is_BODY(top.first())) continue;
      ++restored;
      if (!shape.only_marked && dice() % 2 == 0) api_blend_edges(ENTITY_LIST(edges_of(top.first())), 1);
      ENTITY_LIST marked(edges_of(top.first()));
      marked.add(top.first());
      // The outcomes of the blends are ignored, as an error is allowed. What is tested is that the
      // calls come back at all.
      api_fix_blends(marked);
    }
  }
  // Were every file refused, the loop would pass without having blended anything.
  EXPECT_GT(restored, 0);
}

TEST_F(DamagedFiles, OpenLoopsAreRestoredAndNotBlended) {
  owned_body const broken = shape_from("block 0 0 0 10 10 10");
  COEDGE* const coedge = sharp_edge_at(broken.get(), {5, 0, 10})->coedge();
  // The neighbour is reached through next(), so its back link has to be cut before next is
  // cleared.
  coedge->next()->set_previous(nullptr);
  coedge->set_next(nullptr);
  owned_body const restored(restore_body_from_string(save_to_string(broken.get())));
  // This edge borders the face with the open loop, whichever of y = 0 and z = 10 that is. The edge
  // at (5, 10, 0) lies between y = 10 and z = 0, so the damage does not touch it and its blend
  // must succeed.
  EXPECT_EQ(api_blend_edges({sharp_edge_at(restored.get(), {5, 0, 10})}, 1).error_number(), TOPO_UNBOUNDED_FACE);
  EXPECT_TRUE(api_blend_edges({sharp_edge_at(restored.get(), {5, 10, 0})}, 1).ok());
}

TEST_F(DamagedFiles, UnfinishedBodiesAreRestored) {
  // A face without loops or geometry, the least that a shell can hold. Saving it again after the
  // restore must give the same text.
  owned_body const wall(new BODY(new LUMP(new SHELL(new FACE))));
  owned_body const restored(restore_body_from_string(save_to_string(wall.get())));
  EXPECT_EQ(save_to_string(restored.get()), save_to_string(wall.get()));
}

}  // namespace

}  // namespace qel
