// Where a cap may run: a box whose sides run with the blend. If they ran along the axes, the attitude of the body would
// have a say in which cap is found.
#pragma once

#include <vector>

#include "kernel/base/counted_scope.hpp"
#include "kernel/base/turned_box.hpp"

namespace qel {

class cap_region {
 public:
  cap_region() = default;
  // The region of a box along the axes.
  cap_region(QELbox const& box);

  // The first section that is added gives the directions.
  void turn_to(QELunit_vector const& along, QELunit_vector const& across);
  void add(QELposition const& point) {
    extent_ |= inner(point);
    points_.push_back(point);
  }
  void add(QELbox const& box);
  void add(cap_region const& other);
  // Moves each side outwards by a share of the distance to the opposite one, and by the same `room` for all.
  void widen(double share, double room);

  // The ball round a turned region. The boundary of a single face of the cap may run there: it goes round more than the
  // cap needs, and where it is cut short decides which cap is found.
  cap_region surroundings() const;
  // While one of these lives, it keeps to the region itself, and a cap may not leave out a part of the edge. That may
  // give another cap.
  class confinement : public counted_scope<confinement> {};

  bool contains(QELposition const& point, double tolerance) const;
  turned_box turned() const { return {upright_, extent_}; }
  // The box along the axes round the whole region.
  QELbox box() const;
  // Round just the points that were added, and not the corners of whole regions. It has no surroundings.
  cap_region close_fit() const;

 private:
  QELposition inner(QELposition const& point) const { return point * upright_; }
  QELposition corner(int index) const { return extent_.corner(index) * upright_.inverse(); }

  QELtransf upright_;
  QELbox extent_;  // After that.
  std::vector<QELposition> points_;
  bool turned_ = false;
  bool close_fit_ = false;
  bool ball_ = false;  // The one through the corners of the extent.
};

}  // namespace qel
