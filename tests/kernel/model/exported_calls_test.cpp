// The calls of the kernel that applications make between blends.
#include <gtest/gtest.h>

#include "kernel/base/transf.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/kernel/model/fixtures.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// The block holds 10 * 10 * 10 = 1000. The cylinder of radius 2 is 12 long, but only 10 of that
// lies inside the block, so 4 * 10 * pi goes.
constexpr double volume = 1000 - 40 * std::numbers::pi;

class exported_calls : public ModelTest {
 protected:
  // The body has to go before the base class counts entities; left to the destructor, it would
  // still be alive at the count.
  void TearDown() override {
    body.reset();
    ModelTest::TearDown();
  }

  owned_body body = shape_from("block 0 0 0 10 10 10; cylinder 5 5 -1 5 5 11 2; subtract");
};

TEST_F(exported_calls, list_the_parts_of_a_body_and_find_it_again) {
  ENTITY_LIST faces, coedges, edges, vertices;
  ASSERT_OK(api_get_faces(body.get(), faces));
  ASSERT_OK(api_get_coedges(body.get(), coedges));
  ASSERT_OK(api_get_edges(body.get(), edges));
  ASSERT_OK(api_get_vertices(body.get(), vertices));
  // Six sides and the wall of the hole make 7 faces. The cube has 12 edges and 8 vertices, and
  // each of the two rims adds one edge and one vertex. Two coedges to an edge give 28.
  EXPECT_EQ(faces.count(), 7);
  EXPECT_EQ(coedges.count(), 28);
  EXPECT_EQ(edges.count(), 14);
  EXPECT_EQ(vertices.count(), 10);
  for (ENTITY const* part : {faces[0], coedges[0], edges[0], vertices[0]}) {
    ENTITY* owner = nullptr;
    ASSERT_OK(api_get_owner(part, owner));
    EXPECT_EQ(owner, body.get());
  }
  EXPECT_FALSE(api_get_faces(nullptr, faces).ok());
}

TEST_F(exported_calls, copy_bodies_and_what_lies_below_an_entity) {
  BODY* twin = nullptr;
  ASSERT_OK(api_copy_body(body.get(), twin));
  owned_body const by_body(twin);
  ENTITY* entity = nullptr;
  ASSERT_OK(api_copy_entity(faces_of(body.get())[0], entity));
  // Copying one face brings its whole body along, so the owner of the copied face is a full solid
  // that has to be freed as well.
  owned_body const by_face(get_owning_body(entity));
  // The original goes first, so the copies cannot lean on anything it owned.
  body.reset();
  for (owned_body const* copy : {&by_body, &by_face}) expect_solid(*copy, volume);

  // Here only what lies below the edge is copied: the new edge belongs to no body and must be
  // deleted by hand.
  ASSERT_OK(api_copy_entity_contents(edges_of(by_body.get())[0], entity, scale_transf(2.0)));
  EXPECT_EQ(get_owning_body(entity), nullptr);
  EXPECT_NEAR(static_cast<EDGE*>(entity)->length(), 2 * edges_of(by_body.get())[0]->length(), 1e-9);
  ASSERT_OK(api_del_entity(entity));
}

TEST_F(exported_calls, change_the_transform_without_moving_the_body) {
  TRANSFORM* const shift = new TRANSFORM(translate_transf({3, 0, 0}));
  ASSERT_OK(api_change_body_trans(body.get(), shift));
  shift->lose();
  EXPECT_TRUE(same_point(get_body_box(body.get(), get_owner_transf(body.get())).low(), {}));
  // The body stays in place while its own frame moves by 3, so the corner at the origin now has x
  // = 0 - 3 = -3 in body coordinates.
  EXPECT_TRUE(same_point(vertex_at(body.get(), {-3, 0, 0})->position(), {-3, 0, 0}));
  expect_solid(body, volume);
}

TEST_F(exported_calls, save_and_restore_a_list) {
  std::FILE* const file = std::tmpfile();
  ASSERT_OK(api_save_entity_list(file, {body.get()}));
  std::rewind(file);
  ENTITY_LIST restored;
  ASSERT_OK(api_restore_entity_list(file, restored));
  std::fclose(file);
  ASSERT_EQ(restored.count(), 1);
  expect_solid(owned_body(static_cast<BODY*>(restored[0])), volume);
}

TEST_F(exported_calls, make_edges_and_vertices_tolerant) {
  TEDGE* edge = nullptr;
  ASSERT_OK(api_replace_edge_with_tedge(sharp_edge_at(body.get(), {5, 0, 10}), edge));
  TVERTEX* vertex = nullptr;
  ASSERT_OK(api_replace_vertex_with_tvertex(vertex_at(body.get(), {10, 10, 0}), vertex));
  EXPECT_TRUE(edge->coedge() && is_TCOEDGE(edge->coedge()));
  EXPECT_EQ(vertex_at(body.get(), {10, 10, 0}), vertex);
  expect_solid(body, volume);
}

}  // namespace

}  // namespace qel
