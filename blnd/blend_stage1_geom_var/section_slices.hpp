// The slices of a variable-radius blend that something else has fixed: a section record, or an edge that a spring
// crosses. The start is the low end of v, and that of the blended edge.
#pragma once

#include <optional>

#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/numerics/relax.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;
class COEDGE;
class EDGE;
class blend_spl_sur;
class segend;
class var_blend_spl_sur;

// Slides a slice along the blend until one of its contacts is at the foot of a target on that spring.
class VBL_SPRING_RELAX final : public RELAX {
 public:
  VBL_SPRING_RELAX(ATTRIB_VAR_BLEND* att, int level);

  // Starts near the section, and targets the contact that lies on a coedge. False when no slice can be made there.
  bool initialize(segend const& section, bool at_start, v_bl_contacts const* previous, opt_ref<double const> guess);
  // Starts the search from a slice.
  void initialize(v_bl_contacts const& slice, blend_surface_side side, QELposition const& target,
                  QELposition const& other_target);

  std::optional<v_bl_contacts> const& slice() const { return slice_; }
  blend_surface_side side() const { return side_; }

  void eval_f() override;
  void eval_df() override;
  void overwrite(double const* x) override;
  void initialize_params(double* x) override;
  void eval_param_ranges(double* lengths) override;
  QELposition av_pos() override { return targets_[side_]; }
  bool positions_equal() override;

 private:
  ATTRIB_VAR_BLEND* att_;
  var_blend_spl_sur const* swept_;
  int level_;
  blend_surface_side side_ = blend_left;
  QELposition targets_[2];
  std::optional<v_bl_contacts> slice_;
};

// Whether two edges meet at these ends and run on into each other, in either sense. The tolerance is on unit tangents.
bool edges_run_on(EDGE const* a, blend_end a_end, EDGE const* b, blend_end b_end, double tolerance);

// The slice whose contacts are the section's. `coedge` receives the one that it was fitted to.
std::optional<v_bl_contacts> vbl_slice_from_segend(segend const* section, int level, bool at_start,
                                                   ATTRIB_VAR_BLEND* att, opt_ref<double const> guess,
                                                   v_bl_contacts const* previous, opt_ref<COEDGE*> coedge = NULL_REF);

// An estimate of where the section lies on the blend.
double v_param_from_segend(segend const& section, blend_end end, blend_spl_sur& swept,
                           opt_ref<double const> guess = NULL_REF);

struct intercept_search {
  COEDGE* start;
  bool forward;    // Which way to walk round the loop.
  bool from_next;  // Leaves out the start coedge itself.
  blend_surface_side side;
  blend_end end;
};

// The slice at which a spring first crosses an edge of its support's loop, or the spring of the blend there.
std::optional<v_bl_contacts> vbl_find_intercept(v_bl_contacts const* reference, intercept_search const& search,
                                                var_blend_spl_sur& swept, opt_ref<COEDGE*> found = NULL_REF);

}  // namespace qel
