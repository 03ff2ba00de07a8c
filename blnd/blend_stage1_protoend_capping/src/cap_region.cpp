#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"

namespace qel {

int cap_region::confinements_ = 0;

void cap_region::turn_to(QELunit_vector const& along, QELunit_vector const& across) {
  QELunit_vector const up = normalise(cross(along, across));
  if (turned_ || up.is_zero()) return;
  cap_region const before = *this;
  turned_ = true;
  axes_[0] = along;
  axes_[1] = cross(up, along);
  axes_[2] = up;
  extent_ = QELbox();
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
  aligned_ |= other.aligned_;
}

cap_region cap_region::surroundings() const {
  cap_region around = *this;
  around.ball_ = turned_ && !extent_.empty() && confinements_ == 0;
  return around;
}

bool cap_region::contains(QELposition const& point, double tolerance) const {
  if (ball_) return distance(inner(point), extent_.mid()) <= 0.5 * extent_.diagonal() + tolerance;
  return extent_.contains(inner(point), tolerance);
}

QELbox cap_region::box() const {
  if (!turned_ || extent_.empty()) return extent_;
  if (ball_) return enlarge_box(QELbox(outer(extent_.mid())), 0.5 * extent_.diagonal());
  QELbox box;
  for (int i = 0; i < QELbox::corner_count; ++i) box |= corner(i);
  return box;
}

QELposition cap_region::inner(QELposition const& point) const {
  if (!turned_) return point;
  QELvector const from_origin = point.from_origin();
  return {dot(from_origin, axes_[0]), dot(from_origin, axes_[1]), dot(from_origin, axes_[2])};
}

QELposition cap_region::outer(QELposition const& local) const {
  if (!turned_) return local;
  return QELposition(local.x() * axes_[0] + local.y() * axes_[1] + local.z() * axes_[2]);
}

}  // namespace qel
