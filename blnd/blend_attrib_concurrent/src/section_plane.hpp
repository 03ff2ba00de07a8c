// What holds a section in place along the blend while it is moved onto its supports.
#pragma once

#include <cstddef>
#include <span>

#include "kernel/base/vector.hpp"

namespace qel {

struct section_plane {
  enum kinds { unmoved, through_point, at_distance, with_param };

  kinds kind = unmoved;
  QELposition point;
  // The direction in which a distance is measured from the point.
  QELvector direction;
  double distance = 0.0;
  // Not a plane, but one of the parameters of two faces, which has this value.
  int param_index = 0;
  double param_value = 0.0;

  // The row of a Newton step that moves the centre into the plane, and how far out it is. `normal` is that of the
  // section at any length; `turns` and `moves` are the derivatives of it and of the centre by each parameter.
  template <std::size_t N>
  double find_row(QELposition const& centre, QELvector const& normal, QELvector const (&turns)[N],
                  QELvector const (&moves)[N], std::span<double, N> row) const {
    double const length = normal.len();
    QELvector const n = normal / length;
    QELvector const away = point - centre;
    for (std::size_t i = 0; i < N; ++i) {
      if (kind == at_distance) row[i] = direction % moves[i];
      if (kind == unmoved) row[i] = n % moves[i];
      if (kind == through_point) row[i] = (turns[i] % away - (n % away) * (n % turns[i])) / length - n % moves[i];
    }
    if (kind == at_distance) return direction % away + distance;
    return kind == through_point ? -(n % away) : 0.0;
  }
};

}  // namespace qel
