// What the tests of the model share.
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "kernel/model/annotation.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

// Fails a test that leaves entities behind.
class ModelTest : public testing::Test {
 protected:
  void TearDown() override { EXPECT_EQ(live_entity_count(), live_before_); }

  int random_below(std::size_t limit) { return static_cast<int>(random_() % limit); }
  template <class T>
  T pick(std::vector<T> const& choices) {
    return choices.empty() ? T() : choices[random_below(choices.size())];
  }

 private:
  long live_before_ = live_entity_count();
  std::mt19937 random_{20240229};
};

// An input entity ("source") and what was made from it ("made").
class TEST_ANNOTATION : public ANNOTATION {
  QEL_ENTITY_CLASS(TEST_ANNOTATION, ANNOTATION, "test_annotation");

 public:
  TEST_ANNOTATION(ENTITY* source, ENTITY* made);
  std::span<annotation_descriptor const> descriptors() const override;
  void split_member(ENTITY* old_entity, ENTITY* piece) override;
  void merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) override {
    if (entity_goes) merge_output(products, sources, entity, other);
  }

 private:
  enum { sources, products };
  TEST_ANNOTATION() = default;
};
QEL_ENTITY_NAMES(TEST_ANNOTATION);

// A cylinder with a transform, marks, a tolerant vertex, a wire and an annotation: one record of most kinds.
BODY* make_varied_body();

// Makes the allocation after so many more fail, once.
class failing_allocation {
 public:
  explicit failing_allocation(long successes);
  ~failing_allocation();
  bool happened() const;
};

long allocation_count();

}  // namespace qel
