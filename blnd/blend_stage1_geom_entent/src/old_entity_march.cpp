// The old way to walk along a variable-radius blend between two given entities. It stops at the last slice before the
// ball runs past its edge, and does not home in on the place.
#include <cmath>

#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_geom_entent/src/sound_slices.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Eleven halvings leave 1/2048 of the first step.
constexpr int max_halvings = 11;

// The point of the ball's arc midway between the contacts. With the centre at the origin, radius 1
// and contacts (1,0) and (0,1), the chord's middle (0.5,0.5) is pushed out to about (0.707,0.707).
QELposition middle_of_section(v_bl_contacts const& slice) {
  QELposition const chord = interpolate(0.5, slice.left_pt(), slice.right_pt());
  return slice.centre() + slice.radius[blend_left] * normalise(chord - slice.centre());
}

bool clear_of_edge(v_bl_contacts const& slice, ATT_BL_VR const& blend) {
  support_entity const* const first = blend.support_chain();
  if (!is_EDGE(first->entity) && !is_EDGE(first->next()->entity)) return true;
  blend_surface_side const on_edge = is_EDGE(first->next()->entity) ? blend_left : blend_right;
  if (!slice.cvec[on_edge].bcu() || !slice.svec[on_edge].bsf()) return true;
  return !centre_over_face(slice, on_edge, slice.cvec[on_edge].T(),
                           middle_of_section(slice) - slice.contact[on_edge].P);
}

}  // namespace

// True only when the march comes round to its start. False is the ordinary end of an open march,
// after which the caller walks the other way.
bool ATT_BL_VR::march_old(v_bl_contacts const& start, bool forward) {
  v_bl_contacts current = start;
  double v = start.v;
  while (true) {
    ORVOExceptionCheck();
    double step = march_step(current, forward);
    if (std::fabs(step) < QELresnor) return false;
    v += step;
    // A slice that is already there is reused without being tested or added again.
    if (v_bl_contacts const* const known = contacts_.locate(v, QELresnor)) {
      current = *known;
      continue;
    }
    v_bl_contacts slice = make_slice(v, &current);
    if (march_steps_back_from_bad_slices()) {
      auto const sound = [&] { return usable(slice) && clear_of_edge(slice, *this); };
      for (int i = 0; i < max_halvings && !sound(); ++i) {
        step *= 0.5;
        // Takes back half of what was added. From 2 with a step of 0.8, v goes to 2.8, then 2.4,
        // then 2.2.
        v -= step;
        slice = make_slice(v, &current);
      }
      // The unsound slice is not kept, so the last one added ends the blend.
      if (!sound()) return false;
    }
    slice_status const status = march_status(slice, current, start);
    if (status == slice_closes_ring) {
      add_final_slices(start);
      return true;
    }
    // Added before the status is looked at, so the slice that ends the march belongs to the blend
    // as well.
    contacts_.add(slice);
    if (status != slice_good) return false;
    current = slice;
  }
}

}  // namespace qel
