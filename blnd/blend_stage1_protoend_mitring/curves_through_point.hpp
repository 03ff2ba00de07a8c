// Picking, from the intersection of two surfaces, the curve that runs from one corner of a mitre to the other.
#pragma once

#include "kernel/intersect/ssi.hpp"

namespace qel {

// One end of a wanted curve.
struct mitre_curve_end {
  QELposition pos;
  QELunit_vector dir;  // Of the curve there.
  double tol = QELresabs;
  bool known = false;
  bool terminator = false;  // The surfaces are tangent there.
  // The blends share their support on this side, or the edge between their supports is of their own convexity.
  bool univex = false;
};

// How the way of the curve is told: from the directions at its ends, or, for blends that are tangent to their supports
// and so may leave no direction to go by, from the convexities.
struct mitre_curve_sense {
  bool by_convexity = false;
  bool convex = false;
};

struct mitre_seed {
  HELP_POINT* point = nullptr;  // The intersector's.
  bool reversed = false;        // The branch traced from it runs against the wanted curve.
};

struct mitre_seeds {
  mitre_seed start;
  mitre_seed end;
};

// Seeds the intersector at the known ends of one curve, or of two that meet on the way. An end that is not on both
// surfaces ceases to be known.
mitre_seeds add_help_points_to_ssi(SSI& ssi, mitre_curve_end& start, mitre_curve_end& end, int n_curves,
                                   mitre_curve_sense sense);

// One curve through both positions, or one through each. Without both positions, simply the first curve.
surf_surf_list curs_from_sur_sur_thru_pnt(surface const* a, surface const* b, opt_ref<QELposition const> first,
                                          opt_ref<QELposition const> second, opt_ref<QELposition const> near_pos,
                                          QELbox const& box, QELparameter& first_param, QELparameter& second_param);

// The curve from the known position to where both end curves meet it, which is written to the other position.
surf_surf_list single_cur_from_sur_sur_thru_pnt(surface const* a, surface const* b, QELposition& first,
                                                QELposition& second, bool first_known, QELposition const& near_pos,
                                                curve const* end_curve1, curve const* end_curve2, QELbox const& box,
                                                double tol);

// Makes the curve run from the first position towards the second; true if the record and the parameters were reversed.
// With a third position the parameters are also made to ascend.
bool correct_curve_sense(surf_surf_int* line, opt_ref<QELposition const> first, opt_ref<QELposition const> second,
                         opt_ref<QELposition const> third, QELparameter& first_param, QELparameter& second_param);

// Where two curves, which may be points, cross nearest to a position. A later crossing must be nearer by the margin.
bool nearest_crossing_of(curve const& a, curve const& b, QELbox const& box, QELposition const& near_pos, double margin,
                         QELposition& crossing);

// An intersector for two surfaces within a box, with what it refers to.
struct boxed_intersector {
  boxed_intersector(surface const& a, surface const& b, QELbox const& box);

  BOUNDED_SURFACE first;
  BOUNDED_SURFACE second;
  SSI ssi;
};

}  // namespace qel
