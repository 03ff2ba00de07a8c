// ATTRIB_PROP_BIBLEND_INFO: hangs on a blend attribute that was suspended because the faces of a neighbour, made for a
// whole chain of bi-blends at once, cover its edge too.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"

namespace qel {

class ATTRIB_PROP_BIBLEND_INFO : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_PROP_BIBLEND_INFO, ATTRIB_BLINFO, "prop_biblend_info");

 public:
  explicit ATTRIB_PROP_BIBLEND_INFO(ENTITY* owner = nullptr, ATTRIB_BLEND* active = nullptr)
      : ATTRIB_BLINFO(owner), active_(active) {}

  // The blend that made the faces. Null after a copy or a restore.
  ATTRIB_BLEND* active() const { return active_; }

  bool is_deepcopyable() const override { return true; }

 private:
  ATTRIB_BLEND* active_;
};
QEL_ENTITY_NAMES(ATTRIB_PROP_BIBLEND_INFO);

// The blend that stands for this one: itself, unless it has been taken over.
ATTRIB_BLEND* find_active_biblend_attrib(ATTRIB_BLEND* blend);

}  // namespace qel
