/*
 * Gathers boxes into one region, kept as an extent along the region's own axes and as the corner
 * points that went into it. Once turned, it measures every point in the upright frame, and box()
 * leads back to the model's axes. The points allow a tighter extent to be worked out later.
 */
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"

namespace qel {

cap_region::cap_region(QELbox const& box) : extent_(box) {
  for (int i = 0; i < QELbox::corner_count && !box.empty(); ++i) points_.push_back(box.corner(i));
}

void cap_region::turn_to(QELunit_vector const& along, QELunit_vector const& across) {
  // Only the first turn counts, and parallel directions give no frame.
  if (turned_ || normalise(cross(along, across)).is_zero()) return;
  cap_region const before = *this;
  // Set before the old content is added again, or add() would replace this region by the unturned
  // one.
  turned_ = true;
  upright_ = upright_along(along, across);
  extent_ = QELbox();
  points_.clear();
  if (!before.extent_.empty()) add(before);
}

void cap_region::add(QELbox const& box) { add(cap_region(box)); }

void cap_region::add(cap_region const& other) {
  if (other.extent_.empty()) return;
  if (extent_.empty() && !turned_) {
    *this = other;
    return;
  }
  for (int i = 0; i < QELbox::corner_count; ++i) extent_ |= inner(other.corner(i));
  points_.insert(points_.end(), other.points_.begin(), other.points_.end());
}

// With a share of 0.1, a side of 10 becomes 12 before room is added. The points stay, so
// close_fit() drops the widening.
void cap_region::widen(double share, double room) {
  QELvector const slack = share * (extent_.high() - extent_.low());
  extent_ = enlarge_box(QELbox(extent_.low() - slack, extent_.high() + slack), room);
}

cap_region cap_region::close_fit() const {
  cap_region fitting = *this;
  fitting.close_fit_ = true;
  fitting.extent_ = QELbox();
  for (QELposition const& point : points_) fitting.extent_ |= inner(point);
  return fitting;
}

cap_region cap_region::surroundings() const {
  cap_region around = *this;
  around.ball_ = turned_ && !close_fit_ && !extent_.empty() && !confinement::any();
  return around;
}

bool cap_region::contains(QELposition const& point, double tolerance) const {
  // The ball passes through the extent's corners: sides of 2, 2 and 1 have diagonal 3 and radius
  // 1.5.
  if (ball_) return distance(inner(point), extent_.mid()) <= 0.5 * extent_.diagonal() + tolerance;
  return extent_.contains(inner(point), tolerance);
}

QELbox cap_region::box() const {
  if (!turned_ || extent_.empty()) return extent_;
  if (ball_) return enlarge_box(QELbox(extent_.mid() * upright_.inverse()), 0.5 * extent_.diagonal());
  return turned_box(upright_, extent_).hull();
}

}  // namespace qel
