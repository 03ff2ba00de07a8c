// Faces of a body that are declared to be blends.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

constexpr char const* block = "block 0 0 0 10 10 10";

// A block whose front top edge has been rounded. The blend runs along +x, so the top is on its left.
class declared_blends : public testing::Test {
  // Declared before the body, so that it is constructed first and destroyed last.
  scenarios::started_library library_;

 protected:
  void SetUp() override {
    ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), {5, 0, 10})}, 2));
    // A cylinder counts as a cone here, and the round is the block's one curved face. The helpers
    // below read this member, so a test that turns to another face must set it first.
    face = faces_of_kind(body, cone_type).front();
  }

  // In loop order.
  ENTITY_LIST coedges_going(QELvector const& way) const {
    auto const goes = [&](COEDGE const* coedge) { return dot(coedge_mid_dir(coedge), way) > 0.5; };
    std::vector<COEDGE*> ring = coedges_of(face);
    // The loop may begin in the middle of a side. Starting it at a coedge that goes another way
    // keeps a side's coedges together and in order: if a and b of the loop b, c, d, a belong to
    // the side, it becomes c, d, a, b, and a, b is left. If all of them go this way, nothing is
    // moved.
    std::ranges::rotate(ring, std::ranges::find_if_not(ring, goes));
    std::erase_if(ring, std::not_fn(goes));
    return ENTITY_LIST(ring);
  }
  // The loop keeps the face on its left as seen from outside, so it runs back along -x beside the
  // top and forwards along +x beside the front.
  ENTITY_LIST lefts() const { return coedges_going({-1, 0, 0}); }
  ENTITY_LIST rights() const { return coedges_going({1, 0, 0}); }
  // The coedges at the ends are quarter arcs. In their middle they run at 45 degrees to z, which
  // gives 0.71 and passes the limit of 0.5.
  ENTITY_LIST starts() const { return coedges_going({0, 0, -1}); }
  ENTITY_LIST ends() const { return coedges_going({0, 0, 1}); }
  // The partner is the coedge of the same edge in the neighbouring face. Only the first coedge of
  // the side is asked, so the answer is complete only while the side has one support.
  static FACE* support(ENTITY_LIST const& side) { return side.array<COEDGE>().front()->partner()->face(); }

  // Cuts a support in two across the blend.
  static std::vector<FACE*> cut_across(FACE* flat, double fraction) {
    // The parameter directions of a plane may lie either way round, so the one that runs along x
    // is looked up. Cutting at a fraction of it gives a cut across the blend.
    QELvector const u_axis = as<plane>(flat->geometry()->equation()).u_axis();
    return sg_split_face_at_percent(flat, std::abs(u_axis.x()) > 0.5, fraction);
  }

  owned_body const body = shape_from(block);
  plane const middle{{5, 0, 10}, {1, 0, 0}};
  FACE* face = nullptr;
};

TEST_F(declared_blends, follow_their_supports_and_survive_saving) {
  for (int setter = 0; setter < 5; ++setter) {
    SCOPED_TRACE(setter);
    // A fresh copy for each setter, so that no declaration or cut is left over from the one
    // before. The face must be looked up again, as the old pointer leads into another body.
    owned_body const twin(restore_body_from_string(save_to_string(body.get())));
    face = faces_of_kind(twin, cone_type).front();
    FACE* const left = support(lefts());
    FACE* const right = support(rights());
    ENTITY_LIST found;
    // Setters 1 and 3 name only the left support; the others name both.
    ASSERT_OK(setter == 0   ? api_set_exp_const_round(face, left, right, 2, /*convex=*/true, middle,
                                                      /*open_at_start=*/false, /*open_at_end=*/false)
              : setter == 1 ? api_set_exp_const_round(face, left, nullptr, 2, /*convex=*/true, middle,
                                                      /*open_at_start=*/false, /*open_at_end=*/false)
              : setter == 2 ? api_set_exp_const_chamfer(face, left, right, 2, 2, true, middle)
              : setter == 3 ? api_set_exp_co_ro_fbl_att(starts(), ends(), lefts(), true, 2, 1e-6, found)
                            : api_set_exp_co_ro_ffbl_att(starts(), ends(), lefts(), rights(), 2, 1e-6, found));
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(face);
    ASSERT_TRUE(blend);
    EXPECT_EQ(blend->supports().front(), left);
    // The declaration has to follow the support when it is split, so both halves must lead back to
    // this blend.
    for (FACE const* piece : cut_across(left, 0.5)) EXPECT_TRUE(find_support_attrib(piece, blend));

    // Saved after the cut, so the file holds a declaration whose support is already in two pieces.
    owned_body const restored(restore_body_from_string(save_to_string(twin.get())));
    EXPECT_EQ(find<ATTRIB_BLEND>(faces_of_kind(restored, cone_type).front())->identity(), blend->identity());

    ASSERT_OK(api_delete_exp_blends({face}));
    // Looks at the whole body, since the supports must be rid of the blend as well as the face
    // itself.
    for (FACE const* any : faces_of(twin.get())) EXPECT_FALSE(find<ATTRIB_BLEND>(any));
  }
}

TEST_F(declared_blends, one_support_is_enough_to_find_the_surface_again) {
  for (bool const on_left : {true, false}) {
    ENTITY_LIST found;
    ASSERT_OK(api_set_exp_co_ro_fbl_att(starts(), ends(), on_left ? lefts() : rights(), on_left, 2, 1e-6, found));
    ffblend_geom_ptr const geom = find<ATTRIB_CO_RO_FBLEND>(face)->find_ffblend_geometry(
        /*open_at_start=*/false, /*open_at_end=*/false, nullptr, nullptr, NULL_REF);
    ASSERT_TRUE(geom);
    // A surface and its reverse have the same points, so the face's sense is compared along with
    // the geometry.
    EXPECT_TRUE(same_surfaces(*geom->blend_surf, false, face->geometry()->equation(), face->sense() == REVERSED));
    // The spine must run along +x whichever side was named, although the coedges of the two sides
    // run in opposite ways.
    EXPECT_GT(geom->spine.cur()->eval_direction(0).x(), 0.99);
  }
  // With neither support given, there is nothing to find the surface from.
  EXPECT_EQ(api_set_exp_const_round(face, nullptr, nullptr, 2, /*convex=*/true, middle, /*open_at_start=*/false,
                                    /*open_at_end=*/false)
                .error_number(),
            API_FAILED);
}

TEST_F(declared_blends, must_bend_as_declared) {
  ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), {5, 10, 10})}, 1));
  owned_body const rod = shape_from("cylinder 0 0 0 0 0 10 5");
  FACE* const side = faces_of_kind(rod, cone_type).front();
  ASSERT_OK(api_blend_edges({sharp_edge_at(rod.get(), {5, 0, 10})}, 1));
  FACE* const ring = faces_of_kind(rod, torus_type).front();
  // Once with the left support alone and once with both, since the bend has to be checked in
  // either case. The wrong declaration comes first, so a refusal must also leave the face fit for
  // the right one.
  for (FACE* right : {static_cast<FACE*>(nullptr), support(rights())}) {
    auto const declare = [&](bool convex) {
      return api_set_exp_const_round(face, support(lefts()), right, 2, convex, middle, /*open_at_start=*/false,
                                     /*open_at_end=*/false);
    };
    EXPECT_EQ(declare(false).error_number(), API_FAILED);
    EXPECT_TRUE(declare(true).ok());
  }
  // The same holds for a curved support: the rim of the rod is convex too, and at (5, 0, 10) it
  // runs along y, the normal of the plane given here.
  EXPECT_EQ(
      api_set_exp_const_round(ring, side, nullptr, 1, /*convex=*/false, plane({5, 0, 10}, {0, 1, 0}), false, false)
          .error_number(),
      API_FAILED);
}

TEST_F(declared_blends, do_not_rest_on_themselves) {
  FACE* const right = support(rights());
  // The list is built before the loop begins, so all three declarations are tried on the same face
  // before the first result is looked at.
  for (outcome const& declared : {api_set_exp_const_round(face, face, right, 2, true, middle, false, false),
                                  api_set_exp_const_round(face, nullptr, face, 2, true, middle, false, false),
                                  api_set_exp_const_chamfer(face, right, face, 2, 2, true, middle)})
    EXPECT_EQ(declared.error_number(), API_FAILED);
}

// Such a support is named by coedges of its own.
TEST_F(declared_blends, may_have_a_support_that_they_do_not_touch) {
  // Steps over the edge to the coedge in the support's own loop. The results must be the same as
  // if the blend's coedge had been given.
  auto const beyond = [](ENTITY_LIST const& side) { return ENTITY_LIST{side.array<COEDGE>().front()->partner()}; };
  for (bool const on_left : {true, false}) {
    SCOPED_TRACE(on_left);
    ENTITY_LIST found;
    ASSERT_OK(api_set_exp_co_ro_ffbl_att(starts(), ends(), on_left ? beyond(lefts()) : lefts(),
                                         on_left ? rights() : beyond(rights()), 2, 1e-6, found));
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(face);
    ASSERT_TRUE(round);
    EXPECT_TRUE(round->convex());
    EXPECT_EQ(round->left_face(), support(lefts()));
    EXPECT_EQ(round->right_face(), support(rights()));
    // The plane faces from the start towards the end, whichever side was named by foreign coedges.
    EXPECT_GT(round->def_plane().normal.x(), 0.99);
  }
}

TEST_F(declared_blends, the_face_is_cut_wherever_a_support_changes) {
  double const volume = body_volume(body.get());
  // The two fractions put the cuts at different places along the blend even if one plane's
  // parameter runs backwards: x = 3 or 7 on the left, 6 or 4 on the right. The supports thus
  // change twice, which makes three pieces, for example 0 to 3, 3 to 6 and 6 to 10.
  cut_across(support(lefts()), 0.3);
  cut_across(support(rights()), 0.6);
  ENTITY_LIST found;
  ASSERT_OK(api_set_exp_co_ro_ffbl_att(starts(), ends(), lefts(), rights(), 2, 1e-6, found));
  // Splitting faces moves no boundary, so the volume must stay as it was.
  expect_solid(body, volume);
  ASSERT_EQ(found.count(), 3);
  for (FACE* piece : found.array<FACE>()) {
    // The helpers now work on this piece, which has one support on each side, so their first
    // coedge is enough to name it.
    face = piece;
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(piece);
    EXPECT_TRUE(round->convex());
    EXPECT_EQ(round->left_face(), support(lefts()));
    EXPECT_EQ(round->right_face(), support(rights()));
  }
}

}  // namespace

}  // namespace qel
