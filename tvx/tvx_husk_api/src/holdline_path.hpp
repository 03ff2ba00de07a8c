// The curve of a holdline, with the ends of the edges that it was made of, if any.
#pragma once

#include <memory>
#include <optional>

#include "kernel/base/interval.hpp"

namespace qel {

class CURVE;
class EDGE;
class ENTITY;
class curve;

struct holdline_path {
  CURVE* along = nullptr;
  EDGE* first = nullptr;
  EDGE* last = nullptr;

  // The part of a closed curve that a single edge covers.
  std::optional<QELinterval> part_covered() const;
  // A copy, limited to that part and moved as the body of the entity is.
  std::unique_ptr<curve> in_space(ENTITY const* placed) const;
};

}  // namespace qel
