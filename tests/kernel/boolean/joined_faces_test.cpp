/*
 * Checks that faces joined across edges that part nothing can be divided again into the very same
 * entities. Each shape is split in both directions, and its faces and edges are noted by address
 * and size. Building a joined_faces from the needless edges must bring back the undivided number
 * of faces, and part must then restore what was noted.
 */
#include "kernel/boolean/joined_faces.hpp"

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel/boolean/face_splitting.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

using extents = std::vector<std::pair<ENTITY const*, double>>;

// The diagonal of its box stands for the size of an entity. Sorting by address makes the lists
// comparable whatever order the body is walked in.
template <class T>
extents extents_of(std::vector<T*> const& entities) {
  extents found;
  for (T const* entity : entities) {
    QELbox const box = get_entity_box(entity);
    found.emplace_back(entity, (box.high() - box.low()).len());
  }
  std::ranges::sort(found);
  return found;
}

void expect_same(extents const& before, extents const& after) {
  ASSERT_EQ(before.size(), after.size());
  for (std::size_t i = 0; i < before.size(); ++i) {
    // Equal addresses are demanded: new entities of the same shape would not do, since others may
    // still point to the old ones.
    EXPECT_EQ(before[i].first, after[i].first);
    EXPECT_NEAR(before[i].second, after[i].second, 1e-6);
  }
}

// The walls are divided both ways, so that their parts meet at a cross.
TEST(JoinedFaces, PartIntoTheSameFacesAndEdges) {
  for (char const* shape : {"block 0 0 0 10 10 10", "cylinder 0 0 0 0 0 10 5", "cone 0 0 0 0 0 10 5 2",
                            "slab 0 0 30 30 13 12 10 10 11 9 9 10 13 9 11 10 9 12 13 10"}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    bulletin_board board;
    std::size_t const undivided = faces_of(body.get()).size();
    for (bool const split_u : {true, false}) {
      for (double const fraction : {0.3, 0.8}) {
        for (FACE* face : faces_of(body.get())) sg_split_face_at_percent(face, split_u, fraction);
      }
    }
    extents const faces = extents_of(faces_of(body.get())), edges = extents_of(edges_of(body.get()));
    ENTITY_LIST joints;
    // Only edges that parts_nothing accepts are gathered, so the shape's own edges stay and the
    // count below can be exact.
    for (EDGE* edge : edges_of(body.get())) {
      if (parts_nothing(edge)) joints.add(edge);
    }

    joined_faces walls(joints);
    EXPECT_EQ(faces_of(body.get()).size(), undivided);
    walls.part(body.get());
    expect_same(faces, extents_of(faces_of(body.get())));
    expect_same(edges, extents_of(edges_of(body.get())));
    board.keep();
  }
}

}  // namespace

}  // namespace qel
