// The cross curve of a mitre: in closed form where there is one, else traced from its known ends.
#pragma once

#include "blnd/blend_stage1_protoend_mitring/curves_through_point.hpp"

namespace qel {

struct mitre_curve_request {
  mitre_curve_end start;
  mitre_curve_end end;
  // An end that is not known is sought on both of these. They may be null when both ends are known.
  curve const* on_curve_1 = nullptr;
  curve const* on_curve_2 = nullptr;
  QELposition near_pos;  // Decides between their crossings.
  QELbox box;
  int n_curves = 1;  // 2 for a curve that changes branch at a tangency on the way.
  double old_tol = QELresabs;
  mitre_curve_sense sense;
};

// The curves from start to end; null when there is none. The position of an end that was sought is written to the
// request.
surf_surf_list new_curs_from_sur_sur_thru_pnt(surface const* surf_a, surface const* surf_b,
                                              mitre_curve_request& request);

}  // namespace qel
