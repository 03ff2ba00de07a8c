// Makes a blend go wrong at allocations spread over the whole call. Set QEL_FAULT_POINTS to try more of them.

#include <gtest/gtest.h>

#include <cstdlib>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/blnd/blend_fix/allocation_trap.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/runner/standing_checks.hpp"

namespace qel {

namespace {

using namespace scenarios;

struct victim {
  char const* name;
  char const* statements;  // the last is the blend
};

// What stands before the last statement just prepares the body: in reblending the round of 2 is
// made in peace, and faults strike the reblend. Rows that end in fix are disturbed while fixing,
// whereas mark_between_faces is disturbed while its mark is being set.
constexpr victim victims[] = {
    {"open_round", "block 0 0 0 10 10 10; round 2 at 5 0 10"},
    {"rim", "cylinder 0 0 0 0 0 20 5; round 1 at 5 0 20"},
    {"marched_round", "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; round 1.5 at 5 0 10"},
    {"mitre", "block 0 0 0 10 10 10; round 2 at 5 0 10 at 0 5 10"},
    {"reblending", "block 0 0 0 10 10 10; round 2 at 5 0 10; reblend"},
    {"wide_round", "prism 0 10 0 0 30 0 30 5 15 5 15 7 0 7; round 3 at 15 5 5"},
    {"concurrent_rim",
     "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; set_round 1.5 at 5 0 10; fix_concurrent"},
    {"concurrent_chain", "block 0 0 0 30 20 10; round 4 at 0 0 5; set_round 1.5 at 15 0 10; fix_concurrent"},
    {"concurrent_corner", "block 0 0 0 10 10 10; set_round 2 at 5 0 10 at 0 5 10 at 0 0 5; fix_concurrent"},
    {"variable_round", "block 0 0 0 10 10 10; set_var_round 1 2 from 0 0 10 at 5 0 10; fix"},
    {"variable_corner",
     "block 0 0 0 10 10 10; set_var_round 1 2 from 0 0 10 at 5 0 10; set_var_round 2 1 from 10 0 10 at 10 5 10; fix"},
    {"between_faces", "block 0 0 0 10 10 10; set_ee_round 2 convex face 5 5 10 face 5 0 5 near 5 2 8; fix"},
    {"tapered_chamfer", "block 0 0 0 10 10 10; tvk_chamfer 1 2 2 1 0 0 from 0 0 10 at 5 0 10"},
    {"fixed_width", "block 0 0 0 10 10 10; set_tvk width 2 from 0 0 10 at 5 0 10; fix"},
    {"varying_between_faces",
     "block 0 0 0 10 10 10; set_ee_blend ends 1 2 convex face 5 5 10 face 5 0 5 along 0 0 10 10 0 10 near 5 2 8; fix"},
    {"ellipse", "block 0 0 0 10 10 10; set_tvk ellipse 2 3 1 2 10 20 left from 0 0 10 at 5 0 10; fix"},
    {"held_by_an_edge", "prism 0 10 0 0 10 0 10 10 5 12 0 10; set_tvk holdline at 0 10 5 from 0 0 0 at 0 0 5; fix"},
    {"mark_between_faces",
     "block 0 0 0 10 10 10; set_ee_blend ends 1 2 convex face 5 5 10 face 5 0 5 along 0 0 10 10 0 10 near 5 2 8"},
    {"ball_corner", "block 0 0 0 10 10 10; round 2 at 5 0 10 at 0 5 10 at 0 0 5"},
};

// The number of places tried for each kind of fault, and so the divisor of the stride in
// LeavesNoTrace.
long points_to_try() {
  char const* asked = std::getenv("QEL_FAULT_POINTS");
  return asked ? std::atol(asked) : 12;
}

// What was lost outside any board is freed when the next one closes.
long blocks_in_use() {
  bulletin_board().keep();
  return allocations_alive();
}

// Without listed entities the statement's edges are the operands. Otherwise the body comes first
// and the chosen entities follow.
ENTITY_LIST named_in(statement const& step, BODY* body) {
  if (step.entities.empty()) return chosen_edges(body, step.edges);
  ENTITY_LIST named{body};
  for (entity_choice const& choice : step.entities) named.add(chosen_entity(body, choice));
  return named;
}

outcome carry_out(statement const& step, ENTITY_LIST& operands, BODY* body) {
  return is_extended(step.action) ? call_extended_operation(step, operands, body, nullptr)
                                  : call_blend_operation(step, operands, nullptr, body);
}

// Runs one victim's blend again and again from the same saved body. The constructor prepares that
// body as text, blend_undisturbed records what the blend gives and how many allocations it takes,
// and blend_disturbed repeats it under a trap and compares. try_fault adds the search for leaks.
class InjectedFault : public testing::TestWithParam<victim> {
 protected:
  InjectedFault() {
    scenario script = read_statements(GetParam().statements);
    // The blend is taken off the script before the rest is run, so the loop below never reaches
    // it.
    blend_ = script.statements.back();
    script.statements.pop_back();
    shape_stack shapes;
    for (statement const& step : script.statements) {
      if (!blends(step.action)) {
        check_outcome(apply_shape(step, shapes));
        continue;
      }
      ENTITY_LIST operands = named_in(step, shapes.back().get());
      check_outcome(carry_out(step, operands, shapes.back().get()));
    }
    // Kept as text, so that each attempt restores a fresh body and nothing carries over from the
    // one before.
    blank_text_ = save_to_string(shapes.back().get());
  }

  // What is blended: the edges named, or what was marked before. For concurrent blends that is converted first.
  ENTITY_LIST operands(BODY* body) const {
    // A fix names no edges of its own, so its operands are gathered from the marks on the edges
    // and on the body.
    if (!fixes(blend_.action)) return named_in(blend_, body);
    ENTITY_LIST marked;
    for (EDGE* edge : edges_of(body)) {
      if (find<ATTRIB_BLEND>(edge)) marked.add(edge);
    }
    if (find<ATTRIB_BLEND>(body)) marked.add(body);
    if (blend_.action == verb::fix) return marked;
    // The conversion is completed and kept before any trap is set, so faults strike the fix and
    // not the preparation.
    bulletin_board board;
    convert_to_conc_blends(marked);
    board.keep();
    return marked;
  }

  // The first call also fills whatever the library keeps for good.
  void blend_undisturbed() {
    owned_body const body(restore_body_from_string(blank_text_));
    ENTITY_LIST edges = operands(body.get());
    // Read after the body is restored and the operands are found, so that `allocations_` spans the
    // blend alone. That is the range from which the faults are chosen.
    long const before = allocations_made();
    check_outcome(carry_out(blend_, edges, body.get()));
    allocations_ = allocations_made() - before;
    result_text_ = save_to_string(body.get());
    volume_ = body_volume(body.get());
  }

  bool blend_succeeds(BODY* body, ENTITY_LIST& edges, fault kind, long spared) const {
    try {
      // The trap lives just inside this block. It is gone before the handler runs and before the
      // caller checks anything, so those can allocate freely.
      allocation_trap const trap(kind, spared);
      return carry_out(blend_, edges, body).ok();
    } catch (std::bad_alloc const&) {
      return false;
    }
  }

  void blend_disturbed(fault kind, long spared) const {
    owned_body const body(restore_body_from_string(blank_text_));
    ENTITY_LIST edges = operands(body.get());
    std::string const settings = settings_snapshot(), before = save_to_string(body.get());

    // Success is possible in spite of the fault: the library may work round an error, or finish
    // before it notices an interruption.
    bool const succeeded = blend_succeeds(body.get(), edges, kind, spared);
    ASSERT_EQ(open_board_count(), 0);
    ASSERT_EQ(settings_snapshot(), settings);
    if (!succeeded) {
      ASSERT_TRUE(save_to_string(body.get()) == before) << "the body was changed";
      // The same body and edges are blended again without a trap and must succeed, which shows
      // that the failure left nothing in the way. Comparing identifiers and not numbers makes a
      // failure print the name of the error.
      ASSERT_STREQ(find_err_ident(carry_out(blend_, edges, body.get()).error_number()), find_err_ident(0));
    }
    // The same text as the undisturbed result needs no further check. A different one is accepted
    // if the body is valid and its volume agrees to 1e-7 of its size, which is 1e-4 for a volume
    // of 1000.
    if (save_to_string(body.get()) == result_text_) return;
    ASSERT_EQ(check_validity(body.get()), "");
    ASSERT_EQ(check_attributes(body.get(), false), "");
    ASSERT_NEAR(body_volume(body.get()), volume_, 1e-7 * volume_);
  }

  void try_fault(fault kind, long spared) const {
    long const entities = live_entity_count();
    long blocks = blocks_in_use();
    blend_disturbed(kind, spared);
    // An ASSERT in blend_disturbed leaves that function only, so the failure has to be looked for
    // here.
    if (HasFailure()) return;
    // What the first failure of a sort leaves for good does not grow with the next.
    if (blocks_in_use() > blocks) {
      // Takes the higher level as the new measure and repeats the very same fault. A one-time
      // allocation does not come back, while a leak raises the count again and fails below.
      blocks = blocks_in_use();
      blend_disturbed(kind, spared);
    }
    EXPECT_EQ(blocks_in_use(), blocks) << "memory leaks";
    EXPECT_EQ(live_entity_count(), entities);
  }

  // Members are made in this order and destroyed in reverse: the library is started before the
  // option is looked up, and the option is set back before the library stops.
  started_library library_;
  extended_library extended_;
  option_scope const concurrent_{*find_option("blend_concurrent"), 1};
  statement blend_;
  std::string blank_text_, result_text_;
  double volume_ = 0;
  long allocations_ = 0;
};

TEST_P(InjectedFault, LeavesNoTrace) {
  // The second run overwrites the figures of the first, so `allocations_` leaves out what is
  // allocated just once.
  blend_undisturbed();
  blend_undisturbed();
  blend_disturbed(fault::error, allocations_ / 2);  // So does the first failure.
  // With 6000 allocations and 12 points the stride is 500, and the four kinds start at 0, 125, 250
  // and 375. The lower limit of 1 matters when there are fewer allocations than points, as a
  // stride of 0 would never advance.
  long const stride = std::max(1L, allocations_ / points_to_try());
  for (fault kind : {fault::no_memory, fault::no_more_memory, fault::interruption, fault::error}) {
    // Each kind starts elsewhere, so that a small sample reaches more places.
    for (long spared = stride * static_cast<int>(kind) / 4; spared < allocations_; spared += stride) {
      try_fault(kind, spared);
      // Stops at the first fault that leaves a trace and says which kind it was and where, so that
      // it can be repeated alone.
      ASSERT_FALSE(HasFailure()) << "fault " << static_cast<int>(kind) << " after " << spared << " allocations";
    }
  }
}

INSTANTIATE_TEST_SUITE_P(, InjectedFault, testing::ValuesIn(victims), [](auto const& info) { return info.param.name; });

}  // namespace

}  // namespace qel
