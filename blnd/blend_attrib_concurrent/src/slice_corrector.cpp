// Newton iteration that pulls a section onto its supports.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/src/section_plane.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

namespace {

constexpr int most_face_steps = 15;
constexpr int most_edge_steps = 100;
// Counted in a row: the iteration stops at the next one, the fourth, and a smaller step starts the
// count again.
constexpr int most_growing_steps = 3;

// How exactly distances are met; no finer than the coordinates can say.
double iteration_tolerance(QELposition const& at) {
  // About 1.4e-14, scaled by the distance from the origin. At 1000 units out that makes 1.4e-11,
  // and the larger of this and the fixed tolerance counts.
  constexpr double rounding = 64.0 * std::numeric_limits<double>::epsilon();
  return std::max(QELresnor / 10.0, rounding * at.from_origin().len());
}

double largest(std::span<double const> step) {
  double size = 0.0;
  for (double const change : step) size = std::max(size, std::abs(change));
  return size;
}

}  // namespace

bool blend_slice::iterate_slice(opt_ref<QELposition const> point, blend_slice const* previous,
                                opt_ref<double const> step) {
  section_plane across;
  // A point takes precedence over a previous section. With neither, the plane keeps its default
  // kind.
  if (point) {
    across.kind = section_plane::through_point;
    across.point = *point;
  } else if (previous) {
    across.kind = section_plane::at_distance;
    across.point = previous->spine_pos;
    across.distance = step.value_or(0.0);
    // The direction is taken on the side of the previous section that faces the step, which
    // matters where its derivatives differ on the two sides.
    across.direction = previous->get_spine_dir(across.distance > 0.0 ? cb_above : cb_below);
  }
  return converge(across) && runs_with_support_edge();
}

bool blend_slice::iterate_slice_with_constrained_param(int index, double value) {
  // The evaluators are about to move, so derivatives found earlier no longer belong to this
  // section.
  nderivs = 0;
  // Indices 0 and 1 are u and v on the left face, 2 and 3 are u and v on the right.
  if (!on_two_faces() || index < 0 || index > 3) return false;
  section_plane held;
  held.kind = section_plane::with_param;
  held.param_index = index;
  held.param_value = value;
  return converge_on_two_faces(held);
}

bool blend_slice::converge(section_plane const& across) {
  nderivs = 0;
  if (on_two_faces()) return converge_on_two_faces(across);
  // With the smaller type a face and the sum that of a face and an edge, the other type must be an
  // edge, whichever side it is on.
  bool const edge_and_face = support_type[0] + support_type[1] == support_is_edge + support_is_face &&
                             std::min(support_type[0], support_type[1]) == support_is_face;
  if (!edge_and_face) sys_error(BL_INTERNAL_ERR);
  return converge_on_edge_and_face(across);
}

bool blend_slice::converge_on_two_faces(section_plane const& across) {
  SVEC &left = *svec[0], &right = *svec[1];
  double const radius[2] = {signed_radius(0), signed_radius(1)};
  std::array<double, 4> step = {};
  for (int pass = 0; pass < most_face_steps; ++pass) {
    // Each face alone places a centre at its signed radius along the normal. The four parameters
    // are solved so that the two centres coincide, which gives three equations, and a fourth fixes
    // the section along the spine.
    QELposition const centres[2] = {left.P() + radius[0] * left.N(), right.P() + radius[1] * right.N()};
    QELvector const gap = centres[1] - centres[0];
    QELposition const middle = interpolate(0.5, centres[0], centres[1]);
    QELvector const normal = left.N() * right.N();
    // With parallel normals there is no spine direction to cut across. Written as a negation, the
    // test also rejects a NaN.
    if (!(normal.len() > QELresnor)) return false;

    // How the middle moves with each parameter. The half comes from averaging the two centres, and
    // the factor 2 in the matrix below takes it out again.
    QELvector const moves[4] = {0.5 * (left.Pu() + radius[0] * left.Nu()), 0.5 * (left.Pv() + radius[0] * left.Nv()),
                                0.5 * (right.Pu() + radius[1] * right.Nu()),
                                0.5 * (right.Pv() + radius[1] * right.Nv())};
    QELvector const turns[4] = {left.Nu() * right.N(), left.Nv() * right.N(), left.N() * right.Nu(),
                                left.N() * right.Nv()};
    std::array<double, 16> matrix;
    double off_plane = across.find_row(middle, normal, turns, moves, std::span(matrix).last<4>());
    // The last row is replaced by one that picks out the held parameter, so the solution changes
    // it by exactly what is missing from the wanted value.
    if (across.kind == section_plane::with_param) {
      double const params[] = {left.u(), left.v(), right.u(), right.v()};
      for (int i = 0; i < 4; ++i) matrix[12 + i] = i == across.param_index ? 1.0 : 0.0;
      off_plane = across.param_value - params[across.param_index];
    }
    double const tol = iteration_tolerance(middle);
    // The last step must be small too, not just the misfit. It starts as zero, so a section that
    // already fits is accepted on the first pass without moving.
    if (gap.len() <= tol && std::abs(off_plane) <= tol && largest(step) <= std::max(QELresnor, tol)) {
      place_spine(middle);
      return true;
    }
    for (int axis = 0; axis < 3; ++axis) {
      for (int i = 0; i < 4; ++i) matrix[4 * axis + i] = (i < 2 ? 2.0 : -2.0) * moves[i][axis];
    }
    step = {gap.x(), gap.y(), gap.z(), off_plane};
    if (!solve_linear_system(matrix, step)) return false;
    left.overwrite(left.u() + step[0], left.v() + step[1]);
    right.overwrite(right.u() + step[2], right.v() + step[3]);
  }
  return false;
}

bool blend_slice::converge_on_edge_and_face(section_plane const& across) {
  int const edge_side = support_type[0] == support_is_edge ? 0 : 1;
  SVEC& face = *svec[1 - edge_side];
  CVEC& edge = *cvec[edge_side];
  double const offset = signed_radius(1 - edge_side);
  double const radius = attrib->radius(v, edge_side);
  std::array<double, 3> step = {};
  double last_size = std::numeric_limits<double>::max();
  int growing = 0;
  for (int pass = 0; pass < most_edge_steps; ++pass) {
    // The centre comes from the face alone, and the edge must then lie at the radius from it with
    // its tangent square to the line between them. The unknowns are u and v on the face and t on
    // the edge.
    QELposition const centre = face.P() + offset * face.N();
    QELvector const from_edge = centre - edge.P();
    QELvector const& along = edge.Pt();
    QELvector const normal = face.N() * from_edge;
    if (!(normal.len() > QELresnor * radius)) return false;

    // The edge parameter does not move the centre, hence the zero vector.
    QELvector const moves[3] = {face.Pu() + offset * face.Nu(), face.Pv() + offset * face.Nv(), {}};
    QELvector const turns[3] = {face.Nu() * from_edge + face.N() * moves[0],
                                face.Nv() * from_edge + face.N() * moves[1], along * face.N()};
    std::array<double, 9> matrix;
    double off_plane = across.find_row(centre, normal, turns, moves, std::span(matrix).last<3>());
    // The last row then acts on the edge parameter alone and leaves the face to find its place.
    if (across.kind == section_plane::unmoved) std::ranges::copy(std::array{0.0, 0.0, 1.0}, matrix.begin() + 6);

    double const tol = iteration_tolerance(centre);
    if (std::abs(from_edge.len() - radius) <= tol && std::abs(along % from_edge) <= tol * radius * along.len() &&
        std::abs(off_plane) <= tol && largest(step) <= std::max(QELresnor, tol)) {
      place_spine(centre);
      return true;
    }
    // No step has been solved for yet on the first pass, and its zero size would make the next one
    // look like growth. A step of equal size counts as growing.
    if (pass > 0) {
      double const size = largest(step);
      growing = size >= last_size ? growing + 1 : 0;
      last_size = size;
      if (growing > most_growing_steps) return false;
    }
    for (int i = 0; i < 2; ++i) {
      matrix[i] = moves[i] % from_edge;
      matrix[3 + i] = moves[i] % along;
    }
    matrix[2] = -(along % from_edge);
    matrix[5] = from_edge % edge.Ptt() - along.len_sq();
    // The first row works on half the squared distance, whose derivative is simply the move along
    // from_edge. With radius 2 and a distance of 2.1, the right side is 0.5 * (4 - 4.41) = -0.205,
    // a move of about -0.098 that brings the distance to 2.002.
    step = {0.5 * (radius * radius - from_edge.len_sq()), -(along % from_edge), off_plane};
    if (!solve_linear_system(matrix, step)) return false;
    face.overwrite(face.u() + step[0], face.v() + step[1]);
    edge.overwrite(edge.t() + step[2]);
  }
  return false;
}

bool blend_slice::runs_with_support_edge() {
  if (on_two_faces()) return true;
  int const side = support_type[0] == support_is_edge ? 0 : 1;
  // The spring direction read next needs first derivatives, and converge has reset them.
  eval_derivs(1);
  double const along = get_spring_dir(side) % cvec[side]->Pt();
  // A spring that does not advance along its edge has no sense to compare, so the section is
  // refused.
  if (std::abs(along) < QELresnor) return false;
  // Accepted when the spring runs the way the support records, so a solution that would march
  // backwards along the edge fails even though it converged.
  return (along > 0.0) == (supporting_edge(side)->direction == edge_runs_along);
}

}  // namespace qel
