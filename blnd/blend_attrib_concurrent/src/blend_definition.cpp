#include "blnd/blend_attrib_concurrent/blend_definition.hpp"

namespace qel {

blend_definition::blend_definition(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right)
    : left_radius_(std::move(left)), right_radius_(std::move(right)) {}

bool blend_definition::is_const(int side) const { return law(side) && law(side)->is_const(nullptr); }

double blend_definition::radius(double v, int side) const { return law(side) ? law(side)->radius(v) : 0.0; }

}  // namespace qel
