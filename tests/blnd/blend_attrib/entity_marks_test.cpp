// Blends between given entities, and instructions, between setting and fixing.
#include <gtest/gtest.h>

#include <cmath>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// The shape and marks are scenario script, and the volume is what the body must have after its
// blends are fixed.
struct request {
  char const* shape;
  char const* marks;
  double volume;
};

// A slab of 2000 with a step adding 400 above it, 2400 in all. The step is 2 high, less than the
// radius of 3, so the round cannot touch its side and ends on its upper edge instead. Its section
// has an area of about 1.532, which over a length of 20 gives the 30.635 added in the first
// volume.
char const* const low_step = "block -10 0 -5 10 20 0; block -10 0 -2 0 20 2; unite";

request const requests[] = {
    {low_step, "set_ee_round 3 concave edge 0 10 2 face 6 10 0 near 3 10 3", 2430.6350087},
    {low_step, "set_ee_blend ends 3 4 concave edge 0 10 2 face 6 10 0 along 0 -10 0 0 30 0 near 3.2 10 3.5",
     2435.7335707},
    {"block -10 0 -5 10 20 0; hull -10 0 -2 0 0 -2 -10 20 -2 0 20 -2 -10 0 5 0 0 5 -10 20 1.5 0 20 1.5; unite",
     "set_instruction rollon edge 0 10 3.25; set_ee_round 3 concave face 6 10 0 face 0 5 2 near 3 4 3", 2686.1476038}};

// Runs only the blend statements of the script on a body that already exists. The shape is put in
// front so that the script reads as a whole, and its statements are skipped.
void mark(BODY* body, request const& wanted) {
  std::string const script = std::string(wanted.shape) + "; " + wanted.marks;
  for (scenarios::statement const& step : scenarios::read_statements(script).statements) {
    if (!scenarios::blends(step.action)) continue;
    // The body comes first in the list, followed by the entities chosen by position, which are
    // looked up on this very body and so work on copies as well.
    ENTITY_LIST given{body};
    for (scenarios::entity_choice const& choice : step.entities) given.add(scenarios::chosen_entity(body, choice));
    outcome const set = scenarios::call_blend_operation(step, given, nullptr);
    ASSERT_TRUE(set.ok()) << set.message();
  }
}

// Takes the body over, since fixing changes it for good. Callers that need it afterwards pass a
// copy.
void expect_fixed(owned_body body, double volume) {
  outcome const fixed = api_fix_blends({body.get()});
  ASSERT_TRUE(fixed.ok()) << fixed.message();
  EXPECT_NEAR(body_volume(body.get()), volume, 2e-6 * volume);
}

class entity_marks : public testing::TestWithParam<request> {
 protected:
  scenarios::started_library library;
  owned_body body = shape_from(GetParam().shape);
};

TEST_P(entity_marks, follow_the_body) {
  mark(body.get(), GetParam());
  QELtransf const moves[] = {scale_transf(2) * translate_transf({5, 0, 3}), reflect_transf({1, 2, 0}),
                             rotate_transf(1, {1, 2, 3})};
  for (QELtransf const& move : moves) {
    // A volume grows with the cube of the scale, so scaling by 2 multiplies it by 8.
    double const growth = std::pow(move.scaling(), 3);
    owned_body moved(copy_body_from_body(body.get()));
    transform_entity(moved.get(), move);
    expect_fixed(std::move(moved), growth * GetParam().volume);

    // Goes through saved text instead of a copy, so restored marks are tried as well. Here only
    // the body's transform is exchanged, and the expected volume stays the same even for the
    // scaling by 2.
    owned_body placed(restore_body_from_string(save_to_string(body.get())));
    scoped_entity<TRANSFORM> const placement(new TRANSFORM(move));
    change_body_trans(placed.get(), placement.get());
    expect_fixed(std::move(placed), GetParam().volume);
  }
  // Comes last because it gives up the original, from which each copy above was made.
  expect_fixed(std::move(body), GetParam().volume);
}

TEST_P(entity_marks, are_replaced_deleted_and_rolled_back) {
  std::string const before = save_to_string(body.get());
  {
    bulletin_board board;
    mark(body.get(), GetParam());
    board.roll_back();
  }
  EXPECT_EQ(save_to_string(body.get()), before);
  mark(body.get(), GetParam());
  std::string const marked = save_to_string(body.get());
  // Marking again must replace the first marks. A second set beside them would change the saved
  // text.
  mark(body.get(), GetParam());
  EXPECT_EQ(save_to_string(body.get()), marked);

  ASSERT_TRUE(api_delete_blends({body.get()}).ok());
  EXPECT_FALSE(find<ATTRIB_BLEND>(body.get()));
}

INSTANTIATE_TEST_SUITE_P(, entity_marks, testing::ValuesIn(requests));

}  // namespace
}  // namespace qel
