// A curve or surface as its own kind:
//
//   if (straight const* axis = as<straight>(spine)) ...   // null when it is of another kind
//   as<cone>(side).sine_angle();                          // raises when it is of another kind
#pragma once

#include <concepts>

#include "kernel/base/errors.hpp"
#include "kernel/base/messages/surface.hpp"

namespace qel {

// Straight, ellipse, plane, cone, ...: the classes whose code type() gives.
template <class Kind, class Shape>
concept kind_of = std::derived_from<Kind, Shape> && requires {
  Kind::type_code;
};

template <class Kind, class Shape>
requires kind_of<Kind, Shape> Kind const* as(Shape const* shape) {
  return shape && shape->type() == Kind::type_code ? static_cast<Kind const*>(shape) : nullptr;
}

template <class Kind, class Shape>
requires kind_of<Kind, Shape> Kind* as(Shape* shape) {
  return const_cast<Kind*>(as<Kind>(static_cast<Shape const*>(shape)));
}

template <class Kind, class Shape>
requires kind_of<Kind, Shape> Kind const& as(Shape const& shape) {
  if (shape.type() != Kind::type_code) sys_error(GEOMETRY_WRONG_KIND);
  return static_cast<Kind const&>(shape);
}

template <class Kind, class Shape>
requires kind_of<Kind, Shape> Kind& as(Shape& shape) {
  return const_cast<Kind&>(as<Kind>(static_cast<Shape const&>(shape)));
}

}  // namespace qel
