// Edges in several pieces are merged before they are blended.
#include <gtest/gtest.h>

#include "blnd/blend_stage1/edge_merging.hpp"
#include "blnd/blending.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// Splits an edge of a body in two and checks that the pieces are treated as one again. The first
// test goes through the blending call and compares the result with the same blend on the unsplit
// body, and the second calls merge_with_ssi directly. Volumes and edge counts serve as evidence: a
// joint that survived would leave an extra edge.
class edge_merging : public testing::Test {
  scenarios::started_library library_;
};

char const* const slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";
char const* const half_tee =
    "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract";

// Answers the second piece.
EDGE* split_at(EDGE* edge, QELposition const& point) {
  return sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(point)));
}

TEST_F(edge_merging, halves_of_an_edge_on_separate_splines_get_one_round) {
  for (auto const& [shape, point] : {std::pair{slab, QELposition(30, 0, 22)}, {half_tee, {0, 5, 8.66}}}) {
    SCOPED_TRACE(shape);
    owned_body const whole = shape_from(shape), halved = shape_from(shape);
    EDGE* first = sharp_edge_at(halved.get(), point);
    ENTITY_LIST const halves{first, split_at(first, edge_param_pos(first, first->param_range().interpolate(0.4)))};
    for (EDGE* half : halves.array<EDGE>()) {
      // Gives the half a curve of its own, cut down to its range, so the two halves no longer lie
      // on a common spline. The new curve then needs fresh parameter curves on both faces.
      auto const& path = as<intcurve>(half->geometry()->equation());
      half->set_geometry(make_curve(intcurve(bs3_curve_subset(path.oriented_cur().get(), half->curve_range()),
                                             path.fitol(), opt_ref<surface const>::from_pointer(path.surf1()),
                                             opt_ref<surface const>::from_pointer(path.surf2()))));
      for (COEDGE* coedge : coedges_of(half)) sg_add_pcurve_to_coedge(coedge);
    }
    // Splitting alone must not change the volume, so that a later difference can be put down to
    // the blend.
    expect_solid(halved.get(), body_volume(whole.get()), 1e-3);

    ASSERT_TRUE(api_blend_edges({sharp_edge_at(whole.get(), point)}, 1.0).ok());
    ASSERT_TRUE(api_blend_edges(halves, 1.0).ok());
    expect_solid(halved.get(), body_volume(whole.get()), 1e-3);
    EXPECT_EQ(edges_of(halved.get()).size(), edges_of(whole.get()).size());
  }
}

TEST_F(edge_merging, halves_of_an_edge_merge_on_the_intersection_of_their_faces) {
  struct split_edge {
    char const* shape;
    QELposition point;
    bool tolerant;
    QELvector joint_error = {};  // Makes the intersection miss the vertex.
  };
  // The faces are tangent at both ends of this edge.
  char const* const equal_tee = "cylinder -20 0 0 20 0 0 5; cylinder 0 0 0 0 0 20 5; unite";
  for (auto const& [shape, point, tolerant, joint_error] :
       {split_edge{slab, {30, 0, 22}, true},
        {half_tee, {0, 5, 8.66}, true},
        {equal_tee, {5, 0, 5}, false},
        {"block 0 0 0 10 10 10", {5, 0, 10}, false, {0, 0, 1e-4}}}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    double const volume = body_volume(body.get());
    std::size_t const edges = edges_of(body.get()).size();

    EDGE* first = sharp_edge_at(body.get(), point);
    auto* joint = new VERTEX(new APOINT(edge_param_pos(first, first->param_range().interpolate(0.4))));
    // The second piece is the one that begins at the joint, which is why the end of the first is
    // passed as the vertex to remove.
    EDGE* second = sg_split_edge_at_vertex(first, joint);
    // In the block case this lifts the joint by 1e-4 off the straight edge. The merge has to
    // follow the intersection of the faces and not the vertex.
    joint->set_geometry(new APOINT(joint->position() + joint_error));
    if (tolerant) {
      first = replace_edge_with_tedge(first, 1e-4);
      second = replace_edge_with_tedge(second, 1e-4);
    }
    EXPECT_TRUE(merge_with_ssi(first, second, first->end(), NULL_REF));

    // The tolerance grows with the volume, being 1e-4 for the block of 1000.
    expect_solid(body, volume, 1e-7 * volume);
    EXPECT_EQ(edges_of(body.get()).size(), edges);
    // The merged edge lies on the true intersection, so it must be an ordinary edge even where
    // both pieces were tolerant.
    EXPECT_FALSE(is_TEDGE(sharp_edge_at(body.get(), point)));
  }
}

}  // namespace

}  // namespace qel
