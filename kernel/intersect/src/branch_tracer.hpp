// Marches along the branches of an intersection, and remembers them so that none is traced twice.
//
// A step is judged by how far the tangent, the normals and N1 x N2 change over it. N1 x N2 points opposite ways on
// neighbouring branches and on the two sides of a node, so a step that jumps is always seen. Where it dwindles, the
// tracer looks ahead for the tangency and ends exactly there.
#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "kernel/base/turned_box.hpp"
#include "kernel/intersect/src/offset_pair.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

enum march_way { march_backwards = 0, march_forwards = 1 };

struct traced_branch {
  std::vector<pair_place> samples;  // Along N1 x N2. The last point of a loop is its first.
  surf_surf_term_ptr terms[2];
  bool tangent = false;  // The surfaces touch all along it.
  bool loop = false;
  bool left_box = false;  // at one of its ends or both
  QELbox box;
};

struct branch_terminator {
  pair_place at;
  surf_surf_term_ptr term;
};

// A terminator may instead be a singular point, where there is no normal.
bool is_tangency(pair_place const& at);

// What a tracer knows. It refers to no surface, so may be kept between tracers.
struct branch_store {
  std::vector<traced_branch> branches;
  std::deque<branch_terminator> terminators;
  std::vector<pair_place> ends[2];  // Where marching each way stops.
};

class branch_tracer {
 public:
  // The bounds count on splines only.
  branch_tracer(offset_pair const& pair, QELpar_box const& first_bounds, QELpar_box const& second_bounds,
                turned_box const& box, branch_store& store);

  // The terminator at the point, or one that the tolerance cannot tell from it.
  branch_terminator const* find_terminator(pair_place const& at) const;
  branch_terminator const& add_terminator(pair_place const& at);
  // Whether a point of the intersection is on a branch that is held.
  bool holds(pair_place const& at, bool tangent) const;
  // Whether a spline's parameters, moved by whole periods if need be, are within its bounds.
  bool bring_within_bounds(pair_place& at) const;
  // Widens the bounds to hold a point.
  void admit(pair_place& at);

  void trace_crossing(pair_place seed, bool backwards = true, bool forwards = true);
  // Traces a line along which the surfaces touch, from a point of it that has the tangent.
  void trace_tangent(pair_place const& seed);

  bool enters_box(traced_branch const& branch) const;
  surf_surf_list make_record(traced_branch const& branch) const;

 private:
  class march;

  void trace(pair_place const& seed, bool tangent, bool backwards, bool forwards);
  std::optional<pair_place> correct(pair_place const& near, QELposition const& estimate, QELunit_vector const& along,
                                    bool tangent) const;
  bool runs_through(traced_branch const& branch, pair_place const& at, bool tangent) const;
  bool goes_on_as(traced_branch const& cut_off, traced_branch const& longer) const;
  bool span_holds(pair_place const& a, pair_place const& b, pair_place const& at, bool tangent) const;
  double excess(pair_place const& at, int side, int direction, int end) const;
  std::unique_ptr<curve> tangent_curve(traced_branch const& branch) const;

  offset_pair const& pair_;
  QELpar_box bounds_[2] = {QELpar_box::everywhere(), QELpar_box::everywhere()};
  double longest_param_step_[2][2] = {{d3_large_value, d3_large_value}, {d3_large_value, d3_large_value}};
  turned_box box_;
  branch_store& store_;
  std::vector<QELposition> sharp_points_;
};

}  // namespace qel
