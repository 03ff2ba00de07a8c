// A vertex on which a blend rests. The spring is one point, and its contacts are all `blend_int_vertex`.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/support_entity.hpp"

namespace qel {

class support_vertex final : public support_entity {
 public:
  support_vertex(ATTRIB_BLEND* att, VERTEX* supported);

  VERTEX* vertex() const;
  QELposition const& pos() const;

  std::unique_ptr<support_entity> copy() const override;
  void imprint() override;
  blend_int* make_int(double t) override;
  QELbox get_box() const override;
  bl_par_info param(QELposition const& position, double t) override;
  FACE* lateral_face() const override { return nullptr; }
  point_face_containment on_support(v_bl_contacts* slice, bool left) override;
  void attach_global_ints(COEDGE* sheet_coedge, VERTEX* sheet_vertex, FACE* sheet_face) override;
  void attach_non_ints(FACE* sheet_face) override;
};

}  // namespace qel
