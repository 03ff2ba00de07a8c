// Settling both ends of a variable-radius blend before it is marched: the end slices, a trial slice beyond each, and
// the extension of the defining curve and the supports.
#pragma once

#include <optional>

#include "blnd/blend_stage1_geom_var/pointy_ends.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class curve;
class point_cur;
class surface;
class segend;
class var_blend_spl_sur;

struct blend_end_sections {
  segend* start = nullptr;
  segend* end = nullptr;

  segend* at(blend_end which_end) const { return which_end == at_start ? start : end; }
};

// The end slices as they were extended. The closing ones are those that the blend's list marks as such.
struct kept_end_slices {
  v_bl_contacts first;
  v_bl_contacts last;
  start_and_end<std::optional<v_bl_contacts>> closing;
};

// Fills the blend's list with its end slices. Answers 0 or a message code.
int settle_ends(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections, blend_terminators const& terminators,
                kept_end_slices& kept);

// The v at which an end slice is to be made again, once the defining curve has been extended beyond its old range.
double adjust_for_natural_extension(var_blend_spl_sur const* swept, QELinterval const& range,
                                    v_bl_contacts const& slice, segend const* end);

}  // namespace qel
