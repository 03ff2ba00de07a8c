// The working record of a concurrent blend's march. It exists from the start of the march until the end of the fix.
//
// Arrays are by side, 0 the left, or by end, 0 the start.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <vector>

#include "blnd/blend_attrib_concurrent/concurrent_march.hpp"
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"
#include "blnd/blend_attrib_concurrent/spring_intercepts.hpp"
#include "kernel/base/box.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class ATTRIB_CONC_BLEND;
class EDGE;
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

// A spring on an edge of its face, with the edge's parameter. Without an edge it is anywhere else.
struct boundary_hit {
  EDGE* edge = nullptr;
  double param = 0.0;
  QELposition point;
  // Of a spring that runs along an edge: at an end of it, or where the ball comes to touch a face beside it.
  cb_edge_support_relation relation = esr_invalid;
  // Where the spring has to end without leaving its face: what it is capped at.
  COEDGE* capped_at = nullptr;
};

struct march_step {
  blend_slice* slice = nullptr;  // Null where the march can go no further.
  // What the step has stopped at, by side.
  spring_intercept* crossed[2] = {};
};

// A parameter at which a support is not smooth. An edge has its parameter in u.
struct support_disc {
  int side;
  bool in_u;
  double value;
};

// A march may turn by 30 degrees from one slice to the next: the least cosine between their spine directions.
inline constexpr double min_step_cosine = 0.866;

struct march_record : concurrent_march {
  concurrent_end_kind end_kind[2] = {end_undecided, end_undecided};
  QELbox capping_box[2];
  ATTRIB_CONC_BLEND* mitre_blend[2] = {};
  VERTEX* end_vertex[2] = {};

  spring_intercept_list spring_ints[2];

  // Where the supports have a discontinuity: in the left u (or the left edge's t), left v, right u (or t), right v.
  std::vector<double> disc_params[4];
  bool disc_params_loaded = false;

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
  // No fix calls this. Continues the fitted curves over a stretch that has been marched from one slice to another,
  // whichever way that was.
  // When they cannot be joined they stay as they are, and the march is taken back to where the stretch begins. Raises
  // BL_INTERNAL_ERR when the stretch cannot be followed closely enough.
  bool attach_span_at_the_end(blend_slice* from, blend_slice* to);

  // Whether the ball stays where it is while one of its contacts goes round it, and the other stands still. The surface
  // is then a sphere or, for a chamfer, a cone up to its apex.
  bool turns_on_the_spot() const { return analytic_kind != marched_blend && !analytic_spine; }

  // The sign by which v changes: 1 forwards and -1 backwards.
  double direction() const { return forwards() ? 1.0 : -1.0; }

  // Finds where the springs cross the boundaries of their supports.
  void find_marching_intercepts();
  // Two older ways to order the intercepts once they have been found. They look for the end caps as well, which the
  // march now does itself. No fix calls them.
  void order_spring_intercepts();
  void order_spring_intercepts_2();
  void load_support_discontinuity_lists();
  // No fix calls this. Gives the chain a slice at each discontinuity between two of its slices, the first of which has
  // the lower v.
  void insert_discontinuity_slices(blend_slice* first, blend_slice const* last);
  void estimate_step_size(blend_slice* slice, bool first);
  // Steps on from the last slice of the chain and links the new one. It stops at the first boundary that a spring
  // meets; where that is at the last slice already, this is answered again.
  march_step get_next_valid_slice(blend_slice* previous);
  // Replaces the last slice by a copy of the one that the march has come back to.
  blend_slice* snap_to_first_slice(blend_slice const& reference, blend_slice* previous, blend_slice* last);
  // Tells the supports of a slice at which a spring may have come in or gone out, as `inside` then says.
  void record_intercepts(blend_slice const& slice, boundary_hit const (&hits)[2], bool const (&inside)[2]);

 private:
  void drop_slices_beyond(blend_slice* kept);

  friend class edge_ordering;
  friend class intercept_walk;

  // Goes on to where the moving contact leaves its face, which is answered by `crossed`.
  march_step turn_to_boundary(blend_slice* previous);
  void find_spring_intercepts(int side);
  void find_crossings_between_faces(int side);
  void find_crossings_beside_edge(int side);
  // Where a spring that runs along an edge comes to an end of it, or where the ball comes to touch a face beside it.
  void find_edge_transitions(int side);
  void follow_edge(int side, bool forwards);
  void add_end_of_edge(int side, std::unique_ptr<blend_slice> near_end, blend_end end);
  // Where the supports become tangent, the section shrinks to a point. Each list then has an intercept there.
  void find_pointy_end_intercepts();
  void find_missed_end_faces();
  void add_passing_of(COEDGE* coedge, int side, VERTEX const* vertex);
  void order_spring_intercepts_3();
  void suppress_intercepts_at_first_slice();
  bool intercept_is_between_slices(blend_slice const& first, blend_slice const& second, spring_intercept const& found,
                                   int side) const;
  bool opposite_ints_belong_to_same_slice(spring_intercept const& left, spring_intercept const& right) const;
  std::unique_ptr<blend_slice> make_int_slice(spring_intercept const& found, int side);
  // Stops at the pointy end ahead, if there is one that near.
  march_step stop_at_pointy_end(blend_slice* previous, double reach);
  // Drops the slices beside a pointy end that are too narrow to have a direction. Raises BL_INTERNAL_ERR when all are.
  void drop_slivers_before(blend_slice* last);
  using met_intercepts = std::array<spring_intercept*, 2>;
  struct intercept_slice {
    std::unique_ptr<blend_slice> slice;
    met_intercepts crossed;
  };
  met_intercepts intercepts_between(blend_slice const& from, blend_slice const& to);
  march_step stop_at_pointy_end_passed(blend_slice* previous, met_intercepts const& met);
  intercept_slice first_slice_at(blend_slice const& previous, met_intercepts const& met);
  // Goes on to the stepped slice, or only as far as an intercept on the way.
  march_step stop_at_intercept(blend_slice* previous, std::unique_ptr<blend_slice> stepped);
  std::optional<support_disc> stepped_over_discontinuity(blend_slice const& from, blend_slice const& to) const;
  // The slice at the discontinuity of a support that is met first on the way to the stepped slice; null for none.
  std::unique_ptr<blend_slice> disc_slice_inbtw_slices(blend_slice* previous, blend_slice* stepped);
  // Gives a slice its v, measured along the spine.
  void place_beyond(blend_slice& previous, blend_slice& slice) const;
  blend_slice* link(blend_slice* previous, std::unique_ptr<blend_slice> slice);
};

// The place round the start of a march in which it may come back, and whether it has.
void update_overlap_box(blend_slice const& first, blend_slice const& second, QELbox& box);
bool completed_loop(blend_slice const& slice, QELbox const& box, blend_slice const& reference, bool forwards);

}  // namespace qel
