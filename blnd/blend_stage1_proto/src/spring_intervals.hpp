// The stretches over which a spring lies on its face, measured on a curve that both springs share.
#pragma once

#include <span>
#include <vector>

#include "blnd/blend_stage1_geom/curve_intervals.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"

namespace qel {

// Gives a spring that starts or ends inside its face a crossing there, which has no coedge.
void add_dummy_ffis(face_face_list& list, curve const* spring);

// Crossings in the order of the projection curve. Each has its parameter, point and directions on that curve, and is
// linked to the crossing of the spring that it came from.
struct projected_crossings {
  std::vector<face_face_int> crossings;
  std::vector<face_face_int const*> links;
};

// Leaves out the points where the spring only touches the face from outside.
projected_crossings project_ff_ints(curve const& projection, curve const* spring, face_face_int const* list,
                                    bool same_sense, bool variable_radius);

// Hands out the intervals one after another. A crossing that capping can deal with does not end one.
class interval_walk {
 public:
  static constexpr int none = -1;

  struct settings {
    bool convex;
    bool inside_is_with;  // Running along the boundary in its own direction counts as being in the face.
    bool roll_on;
    bool closed_edge;
  };

  // The curve and the crossings must outlive the walk.
  interval_walk(curve const& projection, std::span<face_face_int const> crossings, settings const& how);

  // Empty when there are no more.
  curve_interval get_next_interval();

  // The crossings that bound the latest interval.
  int start_index() const { return start_index_; }
  int end_index() const { return end_; }

  // Whether there is no crossing before that interval, or none after it.
  bool at_extremity(blend_end end) const;

 private:
  curve_interval next_interval();
  curve_interval interval_at_lone_crossing();
  bool find_start();
  curve_interval interval_without_start(int first);
  std::vector<int> crossings_ahead() const;
  bool may_end_at(int i) const;
  curve_interval interval_to_next_end();
  curve_interval bounded_interval() const;

  int last() const { return static_cast<int>(crossings_.size()) - 1; }
  bool inside(face_face_int const& crossing, containment value) const;
  bool breakable(face_face_int const& crossing) const;

  curve const* projection_;
  std::span<face_face_int const> crossings_;
  settings how_;
  int start_ = none;
  int start_index_ = none;  // As `start_`, except for an interval that is the whole list.
  int end_;
  bool first_call_ = true;
  bool wrapped_ = false;
};

// Puts an intercept that is said to be in the face onto the edge, if the spring crosses one there.
void fix_up_incpt(intercept& incpt, face_face_int const* list);

// The crossings of smooth edges strictly between the two indices, in the spring's order; null when there are none.
std::unique_ptr<segside> make_segside(curve_interval const& common_interval, bool proj_rev, bool convex,
                                      int start_index, int end_index, std::span<face_face_int const* const> links);

// `param` is the EDGE's. At a vertex the coedge is the one that starts there.
bool point_on_boundary(QELposition const& point, FACE const* face, COEDGE*& coedge, double& param);

}  // namespace qel
