// Writing what stage one knows of where the sheet meets the body into the records that the Boolean reads. Whatever is
// recorded belongs to the kernel attribute that holds it.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/parameter_info.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

class COEDGE;
class FACE;
class surf_surf_int;

// The face meets the coedge's edge at parameter t of the EDGE; within QELresabs of an end, at that vertex. A record
// already there only has its unknown relations filled.
void bl_set_efint(QELposition const& pos, FACE* face, COEDGE* coedge, double t, QELpar_pos const& uv,
                  curve_surf_rel before, curve_surf_rel after);
// The faces meet along these curves, after any already recorded; with none, that the pair has been dealt with.
void bl_add_faceint(FACE* face1, FACE* face2, std::unique_ptr<surf_surf_int> curves);
// Nor do the edges of either meet the other, except as already recorded.
void bl_add_null_ints(FACE* face1, FACE* face2);

// The place on the coedge's face of the point at parameter t of its EDGE.
bl_sided_par_pos bl_get_face_pars(COEDGE* coedge, double t, opt_ref<QELposition const> pos = NULL_REF,
                                  opt_ref<QELpar_pos const> guess = NULL_REF);
// The edge parameter of coedge parameter `a`, given that coedge parameter `b` lies at edge parameter `c`.
inline double bl_deduce_edge_par(double a, double b, double c, bool reversed) {
  return reversed ? -a + (c + b) : a + (c - b);
}

}  // namespace qel
