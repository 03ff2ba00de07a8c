// Builds the shapes of the scenario language and picks their edges. Unit tests use it for their fixtures too:
//
//   owned_body body = shape_from("block 0 0 0 10 10 10; cylinder 5 5 -1 5 5 11 2; subtract");
//   EDGE* rim = sharp_edge_at(body.get(), {7, 5, 10});
#pragma once

#include <span>
#include <string>
#include <vector>

#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "tests/support/scenario.hpp"

namespace qel {

class QELbox;
class VERTEX;

// Raises when the shape cannot be made.
owned_body shape_from(std::string const& statements);

// Whether the edge has two faces that are not tangent at its middle.
bool is_sharp(EDGE const* edge);
// The nearest; null when the body has none.
EDGE* sharp_edge_at(BODY const* body, QELposition const& point);
VERTEX* vertex_at(BODY const* body, QELposition const& point);

namespace scenarios {

using shape_stack = std::vector<owned_body>;

// Carries out a statement that makes, moves or combines shapes. On failure the stack is as it was.
outcome apply_shape(statement const& step, shape_stack& shapes);

ENTITY_LIST chosen_edges(BODY const* body, std::span<edge_choice const> choices);
// Wholly, give or take the slack of a box in the language.
bool lies_in(EDGE const* edge, QELbox const& box);
// Smooth edges count too.
ENTITY* chosen_entity(BODY const* body, entity_choice const& choice);

// To the face as trimmed.
double distance_to_face(FACE const* face, QELposition const& point);

inline QELposition position_at(std::span<double const> numbers, std::size_t first) {
  return {numbers[first], numbers[first + 1], numbers[first + 2]};
}

}  // namespace scenarios

}  // namespace qel
