// Whether a point lies in a region of a plane that lines and circular arcs bound. It costs far less than a face_domain,
// but knows only the plain cases.
#pragma once

#include <optional>

#include "kernel/base/values.hpp"
#include "kernel/model/sense.hpp"

namespace qel {

class COEDGE;
class FACE;
class surface;

// Takes the rings that have the region on their left, coedge by coedge.
class plane_region {
 public:
  static constexpr int few_coedges = 24;
  // `shape` may be any surface; on others than planes nothing is known.
  plane_region(surface const& shape, relative_sense sense, QELposition const& point, int most_coedges = few_coedges);

  void add(COEDGE const* coedge);
  void end_ring();
  bool is_plain() const { return known_; }
  // None if the point is next to the boundary, or that is of another kind or long.
  std::optional<bool> holds_point() const;

 private:
  QELpar_vec seen_from_point(QELposition const& other) const;

  bool known_;
  QELposition point_;
  QELunit_vector up_, across_;
  QELvector ahead_;
  int coedges_ = 0, most_coedges_;
  int winding_ = 0;
  double ring_area_ = 0.0;
  bool bounded_ = false;
};

std::optional<bool> plainly_holds(FACE const* face, QELposition const& point,
                                  int most_coedges = plane_region::few_coedges);

}  // namespace qel
