#include "blnd/blend_stage4/ridged_faces.hpp"

#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

void split_at_ridges(ENTITY_LIST& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    if (face->is_lost()) continue;
    auto const* const definition = spl_sur_of<var_blend_spl_sur>(face->geometry()->equation());
    QELpar_box extent;
    if (!definition || !sg_get_face_par_box(face, extent)) continue;
    std::vector<FACE*> pieces{face};
    for (double const v : definition->ridges(extent.v_range())) {
      for (FACE* const piece : std::vector(pieces)) {
        if (!sg_get_face_par_box(piece, extent) || !extent.v_range().contains(v, -QELresnor)) continue;
        std::vector<FACE*> const parts = sg_split_face_at_param(piece, /*split_u=*/false, v);
        pieces.insert(pieces.end(), parts.begin() + 1, parts.end());
      }
    }
    if (pieces.size() == 1) continue;
    for (FACE* const piece : pieces) {
      trim_face(piece);
      blend_faces.add(piece);
    }
  }
}

}  // namespace qel
