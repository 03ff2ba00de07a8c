// What must be true of every scenario, whatever it expects. Each check gives its complaint, or nothing.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "kernel/topology/mass_properties.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {

// The kernel's checker, which also holds every edge marked smooth to be tangent along its length.
std::string check_validity(BODY const* body);

// A blend that failed says where: it names an entity of the body, unless the fault lay in the arguments.
std::string check_culprit(BODY const* body, outcome const& failure);

// Only blends that are set and not yet made, and the records that options ask for, may stay on a body.
std::string check_attributes(BODY const* body, bool blends_may_remain);

// Every live entity beyond the first `others` must belong to one of the shapes.
std::string check_no_strays(shape_stack const& shapes, long others);

struct edge_middle {
  QELposition position;
  std::array<QELposition, 2> beside;  // a little way along the edge, to either side
  std::ptrdiff_t bystanders = 0;      // other edges that run along it there, where the body touches itself
};

std::vector<edge_middle> middles_of(BODY const* body, ENTITY_LIST const& edges);

// No sharp edge but a bystander may still run along an edge that was to be blended, at its middle. One may cross or
// touch there.
std::string check_blends_made(BODY const* body, std::span<edge_middle const> middles);

// The volume is known to this relative accuracy.
std::string check_save_and_restore(BODY const* body, double volume, double accuracy = mass_property_accuracy);

int count_tolerant(BODY const* body);
// The faces on surfaces of a kind, as `expect surfaces` names it.
int count_surfaces(BODY const* body, std::string const& kind);

// The tolerances and options, as text to compare.
std::string settings_snapshot();

}  // namespace scenarios

}  // namespace qel
