// The blend requests of early save files. They restore, copy and save, but make no faces: stage one converts them.
#pragma once

#include "blnd/blend_attrib/blend_attribute.hpp"

namespace qel {

class ATTRIB_CONST_CHAMFER;
class EDGE;
class VERTEX;

// A round on an edge, or a vertex blend on a vertex.
class ATTRIB_ROUND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_ROUND, ATTRIB_BLEND, "round");

 public:
  ATTRIB_ROUND(EDGE* owner, double radius, double start_setback, double end_setback);
  ATTRIB_ROUND(VERTEX* owner, double radius, double bulge);

  double radius() const { return radius_; }
  double start_setback() const { return start_setback_; }
  double end_setback() const { return end_setback_; }
  double bulge() const { return bulge_; }

  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_ROUND const& source, entity_map const& copies);

 private:
  ATTRIB_ROUND() = default;

  double radius_ = 0.0;
  double start_setback_ = 0.0;
  double end_setback_ = 0.0;
  double bulge_ = 1.0;
};
QEL_ENTITY_NAMES(ATTRIB_ROUND);

class ATTRIB_CHAMFER : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_CHAMFER, ATTRIB_BLEND, "chamfer");

 public:
  explicit ATTRIB_CHAMFER(ENTITY* owner = nullptr, double left_range = 0.0, double right_range = 0.0);

  double left_range() const { return left_range_; }
  double right_range() const { return right_range_; }

  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_CHAMFER const& source, entity_map const& copies);

 private:
  double left_range_;
  double right_range_;
};
QEL_ENTITY_NAMES(ATTRIB_CHAMFER);

// Attach the present form of the request to the same owner, and leave the old one there too.
ATTRIB_BLEND* convert_round(ATTRIB_ROUND const* round);
ATTRIB_CONST_CHAMFER* convert_chamfer(ATTRIB_CHAMFER const* chamfer);

}  // namespace qel
