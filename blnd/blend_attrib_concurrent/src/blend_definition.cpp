/*
 * Holds the radius laws and the kind of a blend, together with a state and the attributes that
 * share it. The laws are owned here, while the owners are plain pointers, through which one blend
 * of a chain can find the others. A missing law counts as radius 0 and as not constant. Copying
 * and moving make laws of their own, and saving and restoring must keep to one order.
 */
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"

namespace qel {

blend_definition::blend_definition(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right, blend_kind kind)
    : left_radius_(std::move(left)), right_radius_(std::move(right)), kind_(kind) {}

// The state goes along, but the owners do not: they have to be added to the copy.
std::unique_ptr<blend_definition> blend_definition::copy() const {
  auto const copied = [](std::unique_ptr<var_radius> const& law) { return law ? law->copy() : nullptr; };
  auto made = std::make_unique<blend_definition>(copied(left_radius_), copied(right_radius_), kind_);
  made->state = state;
  return made;
}

bool blend_definition::is_const(int side) const { return law(side) && law(side)->is_const(nullptr); }

double blend_definition::radius(double v, int side) const { return law(side) ? law(side)->radius(v) : 0.0; }

// A chamfer with a right law adds both, as 2 + 3 = 5; otherwise the left radius at v = 0 stands.
double blend_definition::blend_size() const {
  double const left = radius(0.0);
  return kind_ == is_chamfer && right_radius_ ? left + radius(0.0, 1) : left;
}

std::shared_ptr<blend_definition> blend_definition::moved(QELtransf const& transform) const {
  std::unique_ptr<var_radius> laws[2];
  for (int const side : {0, 1}) {
    var_radius const* const law = (side == 0 ? left_radius_ : right_radius_).get();
    if (!law) continue;
    laws[side] = law->copy();
    laws[side]->transform(transform);
  }
  // The edge keeps its direction in a mirror.
  if (transform.reflect() && laws[1]) std::swap(laws[0], laws[1]);
  // Unlike a copy, this does not take the state along.
  return std::make_shared<blend_definition>(std::move(laws[0]), std::move(laws[1]), kind_);
}

void blend_definition::save() const {
  write_int(kind_);
  save_radius(left_radius_.get());
  save_radius(right_radius_.get());
}

std::shared_ptr<blend_definition> blend_definition::restore() {
  auto const kind = static_cast<blend_kind>(read_int(is_round, is_chamfer));
  // Read into a local first, as C++ leaves the order of arguments open and the right law might
  // otherwise be read before the left.
  std::unique_ptr<var_radius> left = restore_radius();
  return std::make_shared<blend_definition>(std::move(left), restore_radius(), kind);
}

// Adding an owner twice has no effect, so one removal is enough.
void blend_definition::add_owner(ATTRIB_CONC_BLEND* owner) {
  if (!std::ranges::count(owners_, owner)) owners_.push_back(owner);
}

void blend_definition::remove_owner(ATTRIB_CONC_BLEND const* owner) { std::erase(owners_, owner); }

}  // namespace qel
