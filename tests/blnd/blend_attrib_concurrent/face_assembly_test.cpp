/*
 * Checks the surface and the curves that are built from a short march along an edge. Each case
 * marks one edge, converts the mark, takes steps both ways from the starting slice, and hangs a
 * contact on the supports at every slice. The surface is then assembled, and the contacts, the
 * springs and the spine must still agree with the slices. The slices are the reference throughout,
 * so nothing may alter them between the march and the comparison.
 */
#include <gtest/gtest.h>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/face_assembly.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/topology.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

struct march_case {
  char const* name;
  char const* shape;
  QELposition edge;
  double left, right;  // of a chamfer; a round has no right one
};

// In LowStep the step is 3 high and the ball has radius 5, so the ball is too large to touch the
// step's wall and rests on the edge above it. That support is not a face.
march_case const cases[] = {
    {"BlockEdge", "block 0 0 0 10 10 10", {5, 0, 10}, 2, 0},
    {"BlockChamfer", "block 0 0 0 10 10 10", {5, 0, 10}, 1, 3},
    {"CylinderRim", "cylinder 0 0 0 0 0 10 10", {10, 0, 10}, 2, 0},
    {"CylinderChamfer", "cylinder 0 0 0 0 0 10 10", {-10, 0, 10}, 1, 2},
    {"BossRoot", "block 0 0 0 30 30 5; cylinder 15 15 2 15 15 15 5; unite", {15, 20, 5}, 2, 0},
    {"SlantedRim", "cylinder 0 0 -20 0 0 20 10; block -30 -30 0 30 30 40; rotate 0 1 0 20; subtract", {0, 10, 0}, 2, 0},
    {"SlantedChamfer",
     "cylinder 0 0 -20 0 0 20 10; block -30 -30 0 30 30 40; rotate 0 1 0 20; subtract",
     {0, 10, 0},
     1,
     2},
    {"LowStep", "prism 0 30 0 0 60 0 60 10 30 10 30 13 0 13", {30, 10, 15}, 5, 0},
};

class ConcurrentFace : public testing::TestWithParam<march_case> {
 protected:
  void SetUp() override { ASSERT_TRUE(api_initialize_blending().ok()); }
  void TearDown() override {
    // The body is a member and would otherwise outlive TearDown, so it is dropped here while
    // blending is still initialized.
    body_.reset();
    EXPECT_TRUE(api_terminate_blending().ok());
  }
  owned_body body_ = shape_from(GetParam().shape);
};

// Adds six slices at either end of the one the march started from, 13 in all, in steps of 0.4. New
// slices are released into the linked list, which holds them by plain pointers from then on. Going
// backwards, the new slice becomes the head, so first_slice no longer is the starting one.
void march_both_ways(march_record& march) {
  blend_slice* const start = march.first_slice;
  blend_slice* last = start;
  for (int i = 0; i < 6; ++i) {
    last = last->next = last->make_next_slice(0.4, nullptr, true).release();
    ASSERT_TRUE(last);
    std::unique_ptr<blend_slice> before = march.first_slice->make_next_slice(-0.4, nullptr, true);
    ASSERT_TRUE(before);
    before->next = march.first_slice;
    march.first_slice = before.release();
  }
}

// A contact on each support is at its slice before, and must still be at the same point after.
TEST_P(ConcurrentFace, TouchesItsSupportsAlongTheMarch) {
  march_case const& given = GetParam();
  EDGE* const edge = sharp_edge_at(body_.get(), given.edge);
  // A right size of zero marks the case as a round, and the left one is then its radius.
  ASSERT_TRUE((given.right > 0.0 ? api_set_const_chamfers({edge}, given.left, given.right)
                                 : api_set_const_rounds({edge}, given.left))
                  .ok());
  option_scope const on(*find_option("blend_concurrent"), 1);
  convert_to_conc_blends({edge});
  auto* const blend = find<ATTRIB_CONC_BLEND>(edge);
  ASSERT_TRUE(blend && blend->find_start_point());
  march_record& march = *blend->march();
  ASSERT_TRUE(march.first_slice->eval_derivs(2));
  march_both_ways(march);

  // The supports take over the contacts, so only plain pointers are kept here, each with the slice
  // it was made from.
  std::vector<std::pair<blend_int*, blend_slice const*>> contacts;
  for (blend_slice const* slice = march.first_slice; slice; slice = slice->next) {
    for (int const side : {0, 1}) {
      support_entity* const support = march.support(side);
      if (!is_FACE(support->entity)) continue;
      face_face_int const crossing(slice->v, nullptr, nullptr, {}, {});
      auto contact = std::make_unique<blend_int_face>(support, crossing, nullptr);
      contacts.emplace_back(contact.get(), slice);
      ASSERT_FALSE(support->add_int(std::move(contact)));
    }
  }
  // With a face on one side only, as in LowStep, there is one contact for each of the 13 slices;
  // with two faces there are 26.
  ASSERT_GE(contacts.size(), 13u);
  marched_surface const made = assemble_surface(march);
  ASSERT_TRUE(made.shape && made.spine);
  for (auto const& [contact, slice] : contacts) {
    int const side = contact->support() == march.support(0) ? 0 : 1;
    QELposition const& expected = slice->get_spring_pos(side);
    // The contact's parameter is read again after the assembly and evaluated on the support's new
    // curve, so what counts is the point and not the number.
    EXPECT_LT(distance(contact->support()->point_curve->eval_position(contact->param()), expected), 1e-7);
    EXPECT_TRUE(made.shape->test_point_tol(expected, 1e-7));
    EXPECT_TRUE(made.spine->test_point_tol(slice->spine_pos, 1e-7));
  }
  ffblend_geom_ptr const geometry = ffblend_geom_of(march, made);
  QELposition const& start = march.first_slice->get_spring_pos(0);
  // The left spring has to run against the spine, hence the negative product of the two
  // directions.
  EXPECT_LT(geometry->left_spring.cur()->point_direction(start) % march.first_slice->get_spine_dir(), 0.0);
}

INSTANTIATE_TEST_SUITE_P(Blends, ConcurrentFace, testing::ValuesIn(cases),
                         [](auto const& given) { return std::string(given.param.name); });

}  // namespace

}  // namespace qel
