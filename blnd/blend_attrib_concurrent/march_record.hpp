// The working record of a concurrent blend's march. It exists from the start of the march until the end of the fix.
//
// Arrays are by side, 0 the left, or by end, 0 the start.
#pragma once

#include <vector>

#include "blnd/blend_attrib_concurrent/concurrent_march.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_attrib_concurrent/spring_intercepts.hpp"
#include "kernel/base/box.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class ATTRIB_CONC_BLEND;
class VERTEX;

enum concurrent_end_kind {
  end_undecided = 0,
  end_continued = 1,  // by the next attribute of the chain
  end_open = 2,
  end_mitred = 3
};

// What `analytic_kind` says of the blend surface.
enum analytic_blend_kind {
  marched_blend = 0,
  analytic_cylinder = 1,
  analytic_torus = 2,
  analytic_sphere = 3,
  analytic_plane = 4,
  analytic_cone = 5
};

struct march_record : concurrent_march {
  concurrent_end_kind end_kind[2] = {end_undecided, end_undecided};
  QELbox capping_box[2];
  ATTRIB_CONC_BLEND* mitre_blend[2] = {};
  VERTEX* end_vertex[2] = {};

  spring_intercept_list spring_ints[2];

  // Where the supports have a discontinuity: in the left u (or the left edge's t), left v, right u (or t), right v.
  std::vector<double> disc_params[4];
  bool disc_params_loaded = false;
  int n_disc_slices = 0;

  bool closed_loop = false;

  // The march step: the current and the previous one, the longest allowed (none while negative), and the longest that
  // has led to a slice.
  double step = 0.0;
  double prev_step = 0.0;
  double max_step = -1.0;
  double step_override = 0.0;

  // Of a blend with a known surface. The spine is with the march.
  std::unique_ptr<surface> analytic_surface;
  std::unique_ptr<curve> analytic_spring[2];

  // Fitted through the slices of any other, unless that failed.
  bool no_fitted_curves = false;
  marched_curves fitted;
};

}  // namespace qel
