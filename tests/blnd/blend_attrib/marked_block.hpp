// A block to hang attributes on, and ways to look at them.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

struct marked_block {
  owned_body body = shape_from("block 0 0 0 10 10 10");
  EDGE* edge = sharp_edge_at(body.get(), {5, 0, 10});
  VERTEX* vertex = edge->start();
  FACE* top = face_towards({0, 0, 1});
  FACE* bottom = face_towards({0, 0, -1});
  FACE* front = face_towards({0, -1, 0});
  FACE* back = face_towards({0, 1, 0});
  FACE* west = face_towards({-1, 0, 0});
  FACE* east = face_towards({1, 0, 0});

  FACE* face_towards(QELvector const& normal) const;
};

// What `debug_ent` prints, which is every field that matters.
std::string printed(ENTITY const* entity);

// The code that the work raises, or 0. A failure is rolled back.
template <class Work>
int failure_of(Work const& work) {
  return bulletin_block(work).error_number();
}

// Fails the test if it leaves an entity behind.
class leak_checked : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(live_entity_count(), entities_before_); }

 private:
  long const entities_before_ = live_entity_count();
};

}  // namespace qel
