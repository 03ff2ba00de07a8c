#include "blnd/blend_stage4/ridged_faces.hpp"

#include <algorithm>

#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// The part of a surface between two ridges, on one of the turns of a ring.
QELinterval part_around(double v, std::vector<double> ridges, var_blend_spl_sur const& definition) {
  QELinterval const whole = definition.v_range();
  bool const ring = definition.v_closure() == PERIODIC;
  if (ring) {
    ridges.push_back(ridges.front() + whole.length());
    ridges.insert(ridges.begin(), ridges.end()[-2] - whole.length());
  }
  auto const above = std::ranges::upper_bound(ridges, v);
  return {above == ridges.begin() ? whole.start_pt() : above[-1], above == ridges.end() ? whole.end_pt() : *above};
}

// Each piece has a surface of its own, that goes on smoothly beyond the ridges.
void end_at_ridges(FACE* piece, std::vector<double> const& ridges) {
  QELpar_box extent;
  if (!sg_get_face_par_box(piece, extent)) return;
  std::unique_ptr<surface> const own = piece->geometry()->equation().copy_surf();
  auto& definition = static_cast<var_blend_spl_sur&>(as<spline>(*own).own_spl_sur());
  definition.keep_between_ridges(part_around(extent.v_range().mid_pt(), ridges, definition));
  piece->set_geometry(make_surface(*own));
  // Those on a ring may be on different turns.
  sg_rm_pcurves_from_entity(piece);
  sg_add_pcurves_to_entity(piece);
}

}  // namespace

void split_at_ridges(ENTITY_LIST& blend_faces) {
  constexpr double least_angle =
      2.0 * tangent_mark_angle;  // An edge along a slighter one would count as smooth in part.
  for (FACE* face : blend_faces.array<FACE>()) {
    if (face->is_lost()) continue;
    auto const* const definition = spl_sur_of<var_blend_spl_sur>(face->geometry()->equation());
    QELpar_box extent;
    if (!definition || !sg_get_face_par_box(face, extent)) continue;
    std::vector<FACE*> pieces{face};
    std::vector<double> const ridges = definition->ridges(extent.v_range(), least_angle);
    for (double const v : ridges) {
      for (FACE* const piece : std::vector(pieces)) {
        if (!sg_get_face_par_box(piece, extent) || !extent.v_range().contains(v, -QELresnor)) continue;
        std::vector<FACE*> const parts = sg_split_face_at_param(piece, /*split_u=*/false, v);
        pieces.insert(pieces.end(), parts.begin() + 1, parts.end());
      }
    }
    if (pieces.size() == 1) continue;
    for (FACE* const piece : pieces) {
      end_at_ridges(piece, ridges);
      trim_face(piece);
      blend_faces.add(piece);
    }
  }
}

}  // namespace qel
