// What most tests of whole bodies ask: that a call succeeds, and that the body is a valid solid of the right volume.
#pragma once

#include <gtest/gtest.h>

#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "tests/support/shapes.hpp"

#define ASSERT_OK(call)                       \
  do {                                        \
    qel::outcome const done = (call);         \
    ASSERT_TRUE(done.ok()) << done.message(); \
  } while (false)

namespace qel {

void expect_solid(BODY const* body, double volume, double tolerance = 1e-6);
inline void expect_solid(owned_body const& body, double volume, double tolerance = 1e-6) {
  expect_solid(body.get(), volume, tolerance);
}

std::vector<FACE*> faces_of_kind(owned_body const& body, int surface_type);

}  // namespace qel
