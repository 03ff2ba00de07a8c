// Faces of a sheet that have lost some of their edges' curves.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blending.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

class degenerate_faces : public testing::Test {
  // As a member it is started before the test body runs and outlives the solids made there.
  scenarios::started_library library_;
};

TEST_F(degenerate_faces, a_ruled_chamfer_gets_its_straight_cross_curves_back) {
  owned_body const body = shape_from(
      "prism 0 20 0 -5 10 -5 via 15 0 10 5 0 5 via -5 0; block -30 -30 0 30 30 20; rotate 0 1 0 10; move 0 0 10; "
      "subtract");
  ENTITY_LIST rim;
  for (EDGE* edge : edges_of(body.get())) {
    if (is_sharp(edge) && edge->mid_pos().z() > 1.0) rim.add(edge);
  }
  ASSERT_TRUE(api_chamfer_edges(rim, 1.0, 1.0).ok());
  EDGE* marked = sharp_edge_at(body.get(), {5, 5, 0});
  // This edge is marked but not chamfered: the mark supplies the attribute that complete_face
  // needs as its second argument.
  ASSERT_TRUE(api_set_const_chamfers(ENTITY_LIST{marked}, 1.0, 1.0).ok());
  ATTRIB_FFBLEND const* chamfer = find_ffblend_attrib(marked);
  double const volume = body_volume(body.get());

  int ruled_faces = 0;
  for (FACE* face : faces_of(body.get())) {
    if (!complete_face(face, chamfer)) continue;
    ++ruled_faces;
    for (COEDGE* coedge : coedges_of(face)) {
      if (is_sharp(coedge->edge())) continue;
      // Taken from the vertices, since the curve is about to go. The middle of the chord lies on
      // the cross curve because that curve is straight.
      QELposition const middle = interpolate(0.5, coedge->start()->position(), coedge->end()->position());
      auto* segment = new ATT_BL_SEG(coedge);
      // Both the coedge and the edge lose their geometry. The vertices stay, and they are enough
      // to draw a straight curve again.
      coedge->set_geometry(nullptr);
      coedge->edge()->set_geometry(nullptr);
      EXPECT_FALSE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), nullptr);

      add_straight_cross_curves(face);
      EXPECT_TRUE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), coedge->edge());
      EXPECT_TRUE(same_point(segment->cross_ref_pos(), middle));
      // The segment was there just for this check, and goes before the next coedge gets its own.
      segment->lose();
    }
  }
  EXPECT_EQ(ruled_faces, 2);
  // The curves put back must leave the shape as it was, so the volume is compared with the one
  // taken before.
  expect_solid(body, volume, 1e-7 * volume);
}

}  // namespace

}  // namespace qel
