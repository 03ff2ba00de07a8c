/*
 * Follows concurrent rounds from the march of the ball to finished faces. The tests mark and
 * convert an edge, find a starting slice and march both ways; then they look at the slices, the
 * curves fitted through them, the faces made from them or the order of the points where the
 * springs cross edges. Expected lengths and volumes come mostly from plain geometry. Bodies and
 * sheets live in inner scopes so that they are gone before blending is terminated.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <utility>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/marched_end_caps.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/blnd/blend_attrib_concurrent/concurrent_edge.hpp"
#include "tests/support/expectations.hpp"
#include "tests/support/spline_prism.hpp"

namespace qel {

namespace {

struct march_case {
  char const* name;
  char const* shape;
  QELposition edge;
  double radius;
  // For a closed edge this is one full turn of the spine, so it depends on the radius as well as
  // on the edge.
  double length;  // of the spine, from end to end of the face that it makes
  bool closed;
};

// The spine of CylinderRim has radius 10 - 2 = 8 and that of BossRoot 5 + 2 = 7. In LowBoss the
// ball of radius 5 rests on the boss's upper edge, 3 above the plate and so 2 below its centre.
// The centre is sqrt(25 - 4) = 4.583 outside the boss, and a turn at radius 12.583 is 79.059 long.
march_case const cases[] = {
    {"BlockEdge", "block 0 0 0 10 10 10", {5, 0, 10}, 2, 10, false},
    {"InnerEdge", "prism 0 10 0 0 20 0 20 10 10 10 10 20 0 20", {10, 10, 5}, 2, 10, false},
    {"CylinderRim", "cylinder 0 0 0 0 0 10 10", {10, 0, 10}, 2, 50.26548245743669, true},
    {"BossRoot", "block 0 0 0 30 30 5; cylinder 15 15 2 15 15 15 5; unite", {20, 15, 5}, 2, 43.982297150257104, true},
    {"LowStep", "prism 0 30 0 0 60 0 60 10 30 10 30 13 0 13", {30, 10, 15}, 5, 30, false},
    {"LowBoss", "block -20 -20 0 20 20 5; cylinder 0 0 2 0 0 8 8; unite", {8, 0, 5}, 5, 79.0586547330215, true},
};

using ConcurrentMarch = concurrent_edge<march_case>;

// Every ball touches both supports, and the march ends where the supports do or where it began.
TEST_P(ConcurrentMarch, CoversTheWholeEdge) {
  march_case const& given = GetParam();
  ASSERT_TRUE(api_set_const_rounds({edge()}, given.radius).ok());
  ATTRIB_CONC_BLEND* const blend = started();
  ASSERT_TRUE(blend);
  blend->march_both_ways();

  march_record const& march = *blend->march();
  EXPECT_EQ(march.closed_loop, given.closed);
  blend_slice const* last = march.first_slice;
  // Here `last` trails one slice behind, except at the head, where it is the slice itself and the
  // comparison is skipped. The strict growth of v rules out two slices at one place.
  for (blend_slice const* slice = last; slice; last = slice, slice = slice->next) {
    if (slice != march.first_slice) {
      EXPECT_GT(slice->v, last->v);
    }
    for (int const side : {0, 1}) {
      EXPECT_NEAR(distance(slice->spine_pos, slice->get_spring_pos(side)), given.radius, QELresabs);
    }
  }
  for (int const side : {0, 1}) {
    std::vector<blend_int*> const contacts = march.support(side)->contacts();
    ASSERT_EQ(contacts.size(), 2u);
    // The two contacts bound the face, and their parameters differ by the length of the spine. On
    // a closed edge they lie one full turn apart rather than at the same parameter.
    EXPECT_NEAR(contacts[1]->param() - contacts[0]->param(), given.length, 1e-6);
  }
}

INSTANTIATE_TEST_SUITE_P(Blends, ConcurrentMarch, testing::ValuesIn(cases),
                         [](auto const& given) { return std::string(given.param.name); });

// Of the surface of a body's only marched round: where it says that the sections change their speed along it.
std::vector<double> jumps_along_round(BODY* body) {
  // Takes the first face whose surface is a blend spline, so it suits a body with a single such
  // face. With none the result is empty, which a caller expecting jumps will notice by the size.
  for (FACE const* face : faces_of(body)) {
    surface const& shape = face->geometry()->equation();
    if (spl_sur_of<blend_spl_sur>(shape)) return shape.discontinuities(v_direction, 1);
  }
  return {};
}

// A wall whose curvature jumps at two knots.
owned_body wall_with_multiple_knots() {
  // The curve is a cubic whose inner knots 1 and 2 are double, which leaves only its first
  // derivative continuous there. The block then cuts away everything beyond x = -15, including the
  // point (-30, 0) where the profile closes, so the rim is open. Both knots, near (0, -22.5) and
  // (25, 2.5), stay on the wall.
  owned_body body = seamed_prism(
      3, {{-30, 0, 0}, {-30, -20, 0}, {-10, -25, 0}, {10, -20, 0}, {25, -5, 0}, {25, 10, 0}, {-5, 25, 0}, {-30, 0, 0}},
      std::vector<double>(8, 1.0), {0, 0, 0, 0, 1, 1, 2, 2, 3, 3, 3, 3});
  EXPECT_TRUE(api_subtract(shape_from("block -40 -40 -1 -15 40 11").release(), body.get()).ok());
  return body;
}

int slices_on_knots(march_record const& march) {
  int count = 0;
  for (blend_slice const* slice = march.first_slice; slice; slice = slice->next) count += slice->discontinuity;
  return count;
}

TEST(ConcurrentSlices, LieOnTheMultipleKnotsOfASupport) {
  ASSERT_TRUE(api_initialize_blending().ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    // Three equal walls serve different ends: the first is rounded in the ordinary way, the second
    // by the concurrent blend, and the third is only marched so that its slices can be examined.
    owned_body const bodies[] = {wall_with_multiple_knots(), wall_with_multiple_knots(), wall_with_multiple_knots()};
    ENTITY_LIST rims[3];
    for (int i : {0, 1, 2}) {
      rims[i].add(sharp_edge_at(bodies[i].get(), {20, 0, 10}));
      ASSERT_TRUE(api_set_const_rounds(rims[i], 1).ok());
      if (i > 0) convert_to_conc_blends(rims[i]);
    }
    for (int i : {0, 1}) {
      outcome const done = api_fix_blends(rims[i]);
      ASSERT_TRUE(done.ok()) << done.message();
    }
    // The two methods approximate the same round, so the volumes agree only loosely, but both
    // surfaces must show the two knots of the wall as jumps.
    EXPECT_NEAR(body_volume(bodies[0].get()), body_volume(bodies[1].get()), 0.01);
    for (int i : {0, 1}) EXPECT_EQ(jumps_along_round(bodies[i].get()).size(), 2u);

    auto* const blend = find<ATTRIB_CONC_BLEND>(rims[2].first());
    ASSERT_TRUE(blend && blend->find_start_point());
    blend->march_both_ways();
    march_record& march = *blend->march();
    EXPECT_EQ(slices_on_knots(march), 2);
    // Taken out, they are put in again.
    for (blend_slice* slice = march.first_slice; slice->next;) {
      if (!slice->next->discontinuity) {
        slice = slice->next;
        continue;
      }
      // The slice is unlinked and then deleted at the end of the pass. The loop stays on the same
      // slice, so the new neighbour is tested as well. The first slice is never taken out, as the
      // list hangs from it.
      std::unique_ptr<blend_slice> const out(slice->next);
      slice->next = std::exchange(out->next, nullptr);
    }
    march.insert_discontinuity_slices(march.first_slice, nullptr);
    EXPECT_EQ(slices_on_knots(march), 2);
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

// Halfway along, the wall has a knot at which its curvature jumps.
TEST(ConcurrentCurves, GrowAsTheMarchGoesOn) {
  ASSERT_TRUE(api_initialize_blending().ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    for (march_states const way : {march_forwards, march_backwards}) {
      owned_body const body = wall_with_multiple_knots();
      EDGE* const rim = sharp_edge_at(body.get(), {20, 0, 10});
      ASSERT_TRUE(api_set_const_rounds({rim}, 1).ok());
      convert_to_conc_blends({rim});
      auto* const blend = find<ATTRIB_CONC_BLEND>(rim);
      ASSERT_TRUE(blend && blend->find_start_point());
      blend->march_both_ways();
      march_record& march = *blend->march();
      std::vector<blend_slice*> passed;
      // Collected in the order in which the curves will grow. For the backward way the list is
      // reversed, so passed.front() is then the tail of the march.
      for (blend_slice* slice = march.first_slice; slice; slice = slice->next) passed.push_back(slice);
      if (way == march_backwards) std::ranges::reverse(passed);
      march.march_state = way;
      std::size_t const third = passed.size() / 3;
      // With a third of at least 2, the index 2 * third + 1 used below stays inside the list. A
      // third of 1 could come from three slices, and index 3 would then be past the end.
      ASSERT_GT(third, 1u);

      // Two stretches are attached, and the second starts at the very slice where the first ended.
      // The curves must run on from there.
      for (std::size_t const from : {std::size_t(0), third}) {
        ASSERT_TRUE(march.attach_span_at_the_end(passed[from], passed[from + third]));
      }
      for (std::size_t i = 0; i <= 2 * third; ++i) {
        // The slice's own v is the parameter of all three fitted curves, so spine and springs can
        // be compared at one value without projecting any point.
        auto const at = [&](bs3_curve_ptr const& path) { return bs3_curve_position(passed[i]->v, path.get()); };
        EXPECT_LT(distance(at(march.fitted.spine), passed[i]->spine_pos), 1e-8);
        for (int const side : {0, 1}) {
          EXPECT_LT(distance(at(march.fitted.spring[side]), passed[i]->get_spring_pos(side)), 1e-8);
        }
      }

      // A stretch that begins elsewhere is given up, with what was marched since.
      blend_slice* const kept = passed[2 * third + 1];
      QELinterval const fitted = bs3_curve_range(march.fitted.spine.get());
      EXPECT_FALSE(march.attach_span_at_the_end(kept, passed.back()));
      EXPECT_EQ(bs3_curve_range(march.fitted.spine.get()), fitted);
      blend_slice* last = march.first_slice;
      while (last->next) last = last->next;
      EXPECT_EQ(way == march_forwards ? last : march.first_slice, kept);
      EXPECT_EQ(way == march_forwards ? march.first_slice : last, passed.front());
    }
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

// A circle of radius 8 as one rational curve of degree 2 in four arcs, with the weights that make
// them exact. It starts and ends at (8, 0), so that is where the wall has its seam.
owned_body seamed_cylinder() {
  double const w = std::sqrt(0.5);
  return seamed_prism(
      2, {{8, 0, 0}, {8, 8, 0}, {0, 8, 0}, {-8, 8, 0}, {-8, 0, 0}, {-8, -8, 0}, {0, -8, 0}, {8, -8, 0}, {8, 0, 0}},
      {1, w, 1, w, 1, w, 1, w, 1}, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4});
}

// The ball comes back to where it crossed the seam, from the other side.
TEST(ConcurrentFaces, CloseAtTheSeamOfTheirSupport) {
  ASSERT_TRUE(api_initialize_blending().ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    owned_body const body = seamed_cylinder();
    ENTITY_LIST const rims{sharp_edge_at(body.get(), {-8, 0, 0}), sharp_edge_at(body.get(), {-8, 0, 10})};
    ASSERT_TRUE(api_set_const_rounds(rims, 1).ok());
    convert_to_conc_blends(rims);
    outcome const done = api_fix_blends(rims);
    ASSERT_TRUE(done.ok()) << done.message();
    // By the area outside each round, and its moment about the wall.
    double const pi = std::numbers::pi;
    // By Pappus each round takes away 2 * pi times the moment about the axis of the area it cuts
    // off. That area is 1 - pi / 4, and its moment about the wall is 5 / 6 - pi / 4, so its moment
    // about the axis is 8 * 0.2146 - 0.0479 = 1.669. Two rounds remove about 20.97 of 2010.62.
    expect_solid(body.get(), 640 * pi - 4 * pi * (8 * (1 - pi / 4) - (5.0 / 6 - pi / 4)), 1e-6);

    // With a slot opposite, the blend of either half of the rim crosses the seam, one way or the other.
    for (double const y : {-8.0, 8.0}) {
      // The slot at x = -8 and the seam at x = 8 split the rim into two edges. Only one is marked,
      // but the blend has to run on over the seam to the other side of the slot. It removes nearly
      // what a full round does, 10.055 against 10.486, and the same from either half.
      owned_body const slotted = seamed_cylinder();
      ASSERT_TRUE(api_subtract(shape_from("block -9 -1 -1 0 1 11").release(), slotted.get()).ok());
      double const whole = body_volume(slotted.get());
      ENTITY_LIST const half{sharp_edge_at(slotted.get(), {0, y, 10})};
      ASSERT_TRUE(api_set_const_rounds(half, 1).ok());
      convert_to_conc_blends(half);
      outcome const rounded = api_fix_blends(half);
      ASSERT_TRUE(rounded.ok()) << rounded.message();
      expect_solid(slotted.get(), whole - 10.055481694, 1e-6);
    }
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

// The older march, which looks for no caps, will do for a blend that closes on itself.
TEST(ConcurrentFaces, AreTheSameByEitherMarch) {
  ASSERT_TRUE(api_initialize_blending().ok());
  option_scope const on(*find_option("blend_concurrent"), 1);
  double areas[2];
  for (bool const older : {false, true}) {
    owned_body body = shape_from("cylinder 0 0 0 0 0 10 10");
    EDGE* const rim = sharp_edge_at(body.get(), {10, 0, 10});
    ASSERT_TRUE(api_set_const_rounds({rim}, 2.0).ok());
    convert_to_conc_blends({rim});
    ENTITY_LIST to_delete;  // The marks on the sheet point to it.
    owned_body sheet(new BODY);
    ATTRIB_CONC_BLEND::chain_neighbours next;
    auto* const blend = find<ATTRIB_CONC_BLEND>(rim);
    // Both functions get a fresh body and an empty sheet, so neither can find anything left over
    // by the other. A round on the rim of a cylinder is part of a torus, and a closed blend has no
    // neighbour to go on to in either direction.
    FACE* const face = older ? blend->make_blend_face(to_delete, sheet.get(), next)
                             : blend->make_blend_face_2(to_delete, sheet.get(), next);
    ASSERT_TRUE(face && is_TORUS(face->geometry()));
    EXPECT_FALSE(next.forward || next.backward);
    areas[older] = face_area(face);
  }
  EXPECT_NEAR(areas[0], areas[1], 1e-9);
  EXPECT_TRUE(api_terminate_blending().ok());
}

// The ball rolls from a flat side onto a rounded one. Each face goes into a sheet of its own, and they are joined last.
TEST(ConcurrentFaces, FindTheirNeighboursAndPredecessors) {
  ASSERT_TRUE(api_initialize_blending().ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    // The arc has its centre at (20, 10) and radius 10, so it leaves the flat side at (20, 0)
    // without a corner. Only the flat part is marked, and the blend has to find the way onto the
    // arc itself.
    owned_body body = shape_from("prism 0 10 0 0 20 0 via 27.071067811865 2.928932188135 30 10 30 30 0 30");
    EDGE* const edge = sharp_edge_at(body.get(), {10, 0, 10});
    ASSERT_TRUE(api_set_const_rounds({edge}, 1.0).ok());
    convert_to_conc_blends({edge});
    auto* const blend = find<ATTRIB_CONC_BLEND>(edge);
    ENTITY_LIST to_delete;
    owned_body sheets[] = {owned_body(new BODY), owned_body(new BODY)};
    ATTRIB_CONC_BLEND::chain_neighbours next, after;
    FACE* const first = blend->make_blend_face_2(to_delete, sheets[0].get(), next);
    // Whether the arc lies ahead or behind depends on the direction of the march, so whichever
    // neighbour was found is taken.
    ATTRIB_CONC_BLEND* const onwards = next.forward ? next.forward : next.backward;
    ASSERT_TRUE(first && onwards);
    FACE* const second = onwards->make_blend_face_2(to_delete, sheets[1].get(), after);
    ASSERT_TRUE(second);
    // The mate of the first face is in the other sheet. Searching the sheet that holds the face
    // itself must find none.
    EXPECT_TRUE(blend->set_mate_for_last_face(first, sheets[1].get()));
    EXPECT_FALSE(blend->set_mate_for_last_face(first, sheets[0].get()));

    std::size_t const known = blend->march()->spring_ints[0].size();
    // A second blend on the same edge starts without intercepts and has to take them over from the
    // finished faces, as many as the first one knew. Asking again adds nothing, and the answer is
    // then false.
    auto* const again = new ATTRIB_CONC_BLEND(edge, blend->definition());
    ASSERT_TRUE(again->find_start_point());
    EXPECT_TRUE(again->found_existing_intercepts({second, first}));
    EXPECT_EQ(again->march()->spring_ints[0].size(), known);
    EXPECT_FALSE(again->found_existing_intercepts({second, first}));

    // Two of the eight edges become one, and so do the backs.
    EXPECT_TRUE(stitch_blend_body_to_sheet(sheets[0].release(), sheets[1].get()));
    EXPECT_EQ(faces_of(sheets[1].get()).size(), 3u);
    EXPECT_EQ(edges_of(sheets[1].get()).size(), 7u);
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

// The faces ahead are those that the springs run into.
TEST(ConcurrentOrderings, KnowHowFarTheEndIs) {
  ASSERT_TRUE(api_initialize_blending().ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    owned_body const body = shape_from("block 0 0 0 30 10 10");
    EDGE* const edge = sharp_edge_at(body.get(), {15, 0, 10});
    ASSERT_TRUE(api_set_const_rounds({edge}, 2).ok());
    convert_to_conc_blends({edge});
    auto* const blend = find<ATTRIB_CONC_BLEND>(edge);
    ASSERT_TRUE(blend && blend->find_start_point());
    blend->march_both_ways();
    march_record& march = *blend->march();
    blend_slice& first = *march.first_slice;
    for (bool const forwards : {true, false}) {
      // The march may have gone past the end.
      double const x = first.spine_pos.x();
      // The distance left on the 30 long edge from the first slice, in the direction asked for.
      // With the slice at x = 0 and the spine running towards greater x, this is 30 forwards and 0
      // backwards, so 33 and 0 are expected after the tenth that is added. Past the end it is
      // zero, not negative.
      double const room = std::max(0.0, (first.get_spine_dir().x() > 0) == forwards ? 30 - x : x);
      EXPECT_NEAR(predict_endcap_extent(march, first, forwards, nullptr, nullptr), 1.1 * room, 1e-6);
    }
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

struct ordering_case {
  char const* shape;
  QELposition edge;
  double radius;
  // The ordering to try, as a pointer to a member function, so that one loop can run both of them.
  void (march_record::*order)();
};

// Each spring leaves its face at both ends, and the blend goes on from there until its whole section is outside.
TEST(ConcurrentOrderings, FollowTheEdge) {
  ASSERT_TRUE(api_initialize_blending().ok());
  char const* const block = "block 0 0 0 30 10 10";
  // The ends slant, so the springs do not leave their faces side by side: at y = 0 the front face
  // reaches from x = 0 to 30, but at y = 2 the top face reaches only from 1 to 29.
  char const* const slanted = "prism 0 10 0 0 30 0 25 10 5 10";
  char const* const low_step = "prism 0 30 0 0 60 0 60 10 30 10 30 13 0 13";
  ordering_case const given[] = {{block, {15, 0, 10}, 2, &march_record::order_spring_intercepts},
                                 {block, {15, 0, 10}, 2, &march_record::order_spring_intercepts_2},
                                 {slanted, {15, 0, 10}, 2, &march_record::order_spring_intercepts},
                                 {slanted, {15, 0, 10}, 2, &march_record::order_spring_intercepts_2},
                                 {low_step, {30, 10, 15}, 5, &march_record::order_spring_intercepts_2}};
  for (ordering_case const& each : given) {
    owned_body body = shape_from(each.shape);
    EDGE* const edge = sharp_edge_at(body.get(), each.edge);
    ASSERT_TRUE(api_set_const_rounds({edge}, each.radius).ok());
    option_scope const on(*find_option("blend_concurrent"), 1);
    convert_to_conc_blends({edge});
    auto* const blend = find<ATTRIB_CONC_BLEND>(edge);
    ASSERT_TRUE(blend && blend->find_start_point());
    march_record& march = *blend->march();
    // The crossings have to be found first, since the ordering only numbers what is already in the
    // lists.
    march.find_marching_intercepts();
    (march.*each.order)();
    for (spring_intercept_list& list : march.spring_ints) {
      EXPECT_EQ(list.size(), each.shape == low_step ? 2u : 4u) << each.shape;
      list.sort([](auto const& a, auto const& b) { return a.order < b.order; });
      // Places are measured along the spine from the first slice and may be negative. The start
      // value lies below anything that these shapes, at most 60 long, can give.
      double last = -1000.0;
      for (spring_intercept const& found : list) {
        double const place = march.first_slice->get_spine_dir() % (found.pos - march.first_slice->spine_pos);
        EXPECT_GT(place, last) << each.shape;
        last = place;
      }
    }
  }
  EXPECT_TRUE(api_terminate_blending().ok());
}

}  // namespace

}  // namespace qel
