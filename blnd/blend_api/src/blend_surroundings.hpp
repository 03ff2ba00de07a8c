// The part of a body that the blends of a list may reach, by a generous measure: nobody knows yet how wide they will
// be. `reach_of_blend` is exact, but only for blends whose sections can be found beforehand.
#pragma once

#include <vector>

#include "kernel/base/box.hpp"

namespace qel {

class BODY;
class COEDGE;
class ENTITY_LIST;

class blend_surroundings {
 public:
  explicit blend_surroundings(ENTITY_LIST const& blended);

  QELbox region() const;
  std::vector<COEDGE*> coedges(BODY const* body) const;

 private:
  QELbox box_;
  double reach_ = 0.0;
};

}  // namespace qel
