#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"

#include <algorithm>

namespace qel {

blend_definition::blend_definition(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right, blend_kind kind)
    : left_radius_(std::move(left)), right_radius_(std::move(right)), kind_(kind) {}

std::unique_ptr<blend_definition> blend_definition::copy() const {
  auto const copied = [](std::unique_ptr<var_radius> const& law) { return law ? law->copy() : nullptr; };
  auto made = std::make_unique<blend_definition>(copied(left_radius_), copied(right_radius_), kind_);
  made->state = state;
  return made;
}

bool blend_definition::is_const(int side) const { return law(side) && law(side)->is_const(nullptr); }

double blend_definition::radius(double v, int side) const { return law(side) ? law(side)->radius(v) : 0.0; }

double blend_definition::blend_size() const {
  double const left = radius(0.0);
  return kind_ == is_chamfer && right_radius_ ? left + radius(0.0, 1) : left;
}

void blend_definition::add_owner(ATTRIB_CONC_BLEND* owner) {
  if (!std::ranges::count(owners_, owner)) owners_.push_back(owner);
}

void blend_definition::remove_owner(ATTRIB_CONC_BLEND const* owner) { std::erase(owners_, owner); }

}  // namespace qel
