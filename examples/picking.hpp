// Picks what the examples blend. A CAD program would take it from the user's clicks.
#pragma once

#include <initializer_list>

#include "kernel/modelling.hpp"

inline qel::ENTITY_LIST edges_through(qel::BODY const* body, std::initializer_list<qel::QELposition> points) {
  qel::ENTITY_LIST found;
  for (qel::EDGE* edge : qel::edges_of(body)) {
    for (qel::QELposition const& point : points) {
      if (qel::closest_point_on_edge(edge, point).distance < qel::QELresabs) found.add(edge);
    }
  }
  return found;
}
