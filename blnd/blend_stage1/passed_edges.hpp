// Edges at the open end of a chain that the blend before them passes altogether.
//
// The ball has come to the faces beyond such an edge, and would roll on along those, where nothing is to be blended. So
// the run fails, and the fix is tried again without that edge, so that the blend before it ends there.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class passed_edges {
 public:
  // While it lives, passed edges are an error, and are noted here.
  class watch {
   public:
    watch();
    watch(watch const&) = delete;
    watch& operator=(watch const&) = delete;
    ~watch();

    ENTITY_LIST found;

   private:
    watch* outer_;
  };

  static void note(ENTITY* edge);
  // Since the innermost watch began.
  static bool any();
};

}  // namespace qel
