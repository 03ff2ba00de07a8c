// Coedges of neighbouring blend faces that only partly overlap are cut until they can be stitched.
#include "blnd/blend_stage1_proto/mate_hunting.hpp"

#include <gtest/gtest.h>

#include <cmath>

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

using stretches = std::vector<std::pair<double, double>>;

// Along the edge through (5, 0, 10): by x on a straight one, and by the angle in degrees on an arc about the axis.
struct overlap {
  char const* hunting;
  // Bodies on the far side of the edge. Several of them may each share a stretch of it.
  std::vector<char const*> others;
  // In rising order, as the stretches found are sorted before they are compared. Empty when
  // nothing may be mated.
  stretches shared;
  bool arc = false;
};

constexpr char const* beam = "block 0 0 0 10 10 10";
// Solid out to radius 5 and turned to span -60 to 60 degrees. A neighbour from 20 to 80 degrees
// therefore shares 20 to 60.
constexpr char const* sector = "revolve 120 0 0 5 0 5 10 0 10; rotate 0 0 1 -60";

overlap const overlaps[] = {
    {beam, {"block 0 -5 0 10 0 10"}, {{0, 10}}},
    {beam, {"block 4 -5 0 14 0 10"}, {{4, 10}}},
    {beam, {"block -4 -5 0 6 0 10"}, {{0, 6}}},
    {beam, {"block -4 -5 0 14 0 10"}, {{0, 10}}},
    {beam, {"block 3 -5 0 6 0 10"}, {{3, 6}}},
    {beam, {"block -3 -5 0 2 0 10", "block 3 -5 0 4 0 10", "block 7 -5 0 10 0 10"}, {{0, 2}, {3, 4}, {7, 10}}},
    {beam, {"block 0 -5 0 4 0 10", "block 4 -5 0 12 0 10"}, {{0, 4}, {4, 10}}},
    {beam, {"block 10 -5 0 14 0 10", "block 2 -5 0 6 0 9"}, {}},
    {sector, {"revolve 60 5 0 8 0 8 10 5 10; rotate 0 0 1 20"}, {{20, 60}}, true},
    {sector, {"revolve 60 5 0 8 0 8 10 5 10; rotate 0 0 1 -30"}, {{-30, 30}}, true},
};

FACE* top_of(owned_body const& body) {
  for (FACE* face : faces_of(body.get())) {
    // Exact comparison will do, since the shapes are given by whole numbers and turned about the
    // vertical axis. A body that is only 9 high has no such face and gives null.
    if (std::ranges::all_of(vertices_of(face), [](VERTEX const* v) { return v->position().z() == 10; })) return face;
  }
  return nullptr;
}

// Puts a segment on each coedge of the face, as the hunt compares segments and not bare edges.
// Returns the coedge on the wanted edge; with null for the edge the result is null and of no use.
COEDGE* add_segments(FACE const* top, EDGE const* wanted) {
  COEDGE* found = nullptr;
  for (COEDGE* coedge : coedges_of(top)) {
    (new ATT_BL_SEG(coedge))->set_cross_curve(true);
    if (coedge->edge() == wanted) found = coedge;
  }
  return found;
}

TEST(MateHunting, CutsOverlappingCoedgesToTheStretchThatTheyShare) {
  option_scope const newer(bl_new_mate, true);
  for (overlap const& test : overlaps) {
    SCOPED_TRACE(test.others.front());
    owned_body const body = shape_from(test.hunting);
    FACE const* const top = top_of(body);
    COEDGE* hunted = add_segments(top, sharp_edge_at(body.get(), {5, 0, 10}));
    std::vector<owned_body> others;
    ENTITY_LIST candidates;
    for (char const* shape : test.others) {
      others.push_back(shape_from(shape));
      FACE* const beside = top_of(others.back());
      if (beside) add_segments(beside, nullptr);
      // The top face itself is no candidate. Its segments have to be reached through the walls
      // that share its edges.
      for (FACE* face : faces_of(others.back().get())) {
        if (face != beside) candidates.add(face);
      }
    }
    coedge_hunt_for_mates(hunted, candidates);

    // Rounded to six decimals so that the stretches can be compared with exact equality.
    auto const place = [&](VERTEX const* vertex) {
      QELposition const at = vertex->position();
      return std::round(1e6 * (test.arc ? std::atan2(at.y(), at.x()) * 180 / QEL_PI : at.x())) / 1e6;
    };
    stretches found;
    for (COEDGE const* coedge : coedges_of(top)) {
      // Looks at the ring after the hunt, which may have cut the hunted coedge in several pieces.
      // Each piece must carry a segment of its own, or this would follow a null pointer.
      COEDGE const* const mate = find_seg_attrib(coedge)->mate;
      if (!mate) continue;
      found.emplace_back(place(coedge->start()), place(coedge->end()));
      // Mates run in opposite directions, so the end of one lies at the start of the other. Both
      // must have been cut to the same length.
      EXPECT_EQ(found.back(), std::pair(place(mate->end()), place(mate->start())));
    }
    std::ranges::sort(found);
    EXPECT_EQ(found, test.shared);
  }
}

TEST(MateHunting, OnlyBlendsOfOneKindAndConvexityGoOnInEachOther) {
  owned_body const body = shape_from(beam);
  straight const path({0, 0, 0}, {1, 0, 0});
  // The unused first argument carries the type, so a call can choose the kind of blend without
  // naming template arguments.
  auto const varying = [&]<class Blend>(std::type_identity<Blend>, bl_convexity convexity, double radius) {
    return new Blend(body.get(), convexity, NULL_REF, path, std::make_unique<var_rad_const>(radius));
  };
  constexpr std::type_identity<ATT_BL_VR> plain;
  constexpr std::type_identity<ATT_BL_TAN_ED> along_edge;
  ATT_BL_ENT const* const blends[] = {new ATT_BL_CR(body.get(), bl_convex, NULL_REF, 1.0),
                                      new ATT_BL_CR(body.get(), bl_concave, NULL_REF, 1.0),
                                      new ATT_BL_CR(body.get(), bl_convex, NULL_REF, 2.0),
                                      varying(plain, bl_convex, 1.0),
                                      varying(plain, bl_convex, 2.0),
                                      varying(along_edge, bl_convex, 1.0),
                                      varying(along_edge, bl_concave, 1.0),
                                      varying(along_edge, bl_convexity_unknown, 1.0)};
  // Of a row, the blends that it goes on in.
  char const* const mates[] = {"x.......", ".x......", "..x.....", "...xxx..",
                               "...xxx..", ".....x..", "......xx", "......xx"};
  for (std::size_t i = 0; i < std::size(blends); ++i) {
    for (std::size_t j = 0; j < std::size(blends); ++j) {
      EXPECT_EQ(blends[i]->mate(blends[j], nullptr, nullptr), mates[i][j] == 'x') << i << ' ' << j;
    }
  }
}

}  // namespace
}  // namespace qel
