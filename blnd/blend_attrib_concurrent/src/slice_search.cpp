// Finding the section at which a spring is in a given place.
#include <cmath>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_options.hpp"
#include "blnd/blend_attrib_concurrent/src/section_plane.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// The limit is tested only after the distance to the target, so a target reached by the
// thirty-first new slice still counts as found.
constexpr int most_steps_to_param = 31;

void show_directions(blend_slice& slice, int side) {
  show_at_break(disc_directions_break, [&](RenderingObject* drawing) {
    QELposition const& from = slice.get_spring_pos(side);
    show_vector(from, slice.svec[side]->Pu(), RED, drawing);
    show_vector(from, slice.svec[side]->Pv(), GREEN, drawing);
    show_vector(from, slice.get_spring_dir(side), BLUE, drawing);
  });
}

}  // namespace

// Makes a slice whose ball touches the given side at the position. The entry of uv is read only
// where the march has a support surface and that of t only where it has a curve, so the others
// need not be set. Null comes back for an unusable march, a trapped error or a search that does
// not converge.
std::unique_ptr<blend_slice> blend_slice::make_slice_at_pos(int side, QELposition const& position, QELpar_pos const* uv,
                                                            double const* t, concurrent_march* march, double v) {
  if (!march || march->convexity == convexity_unknown || side < 0 || side > 1 || !march->supports) return nullptr;
  auto made = std::make_unique<blend_slice>(march, v);
  for (int const i : {0, 1}) {
    if (march->support_surface[i]) {
      made->support_type[i] = support_is_face;
      made->rev_offset[i] = march->offset_sign() < 0;
      made->svec[i].emplace(march->support_surface[i].get(), uv[i]);
    } else if (march->support_curve[i]) {
      made->support_type[i] = support_is_edge;
      made->cvec[i].emplace(march->support_curve[i].get(), t[i]);
    }
  }
  made->data_set = true;
  bool found = false;
  outcome const result = trap_errors([&] {
    bool const given_face = made->support_type[side] == support_is_face;
    // On a face the position and uv must describe the same place to within QELresabs, or no slice
    // is made. An edge side has no such test.
    if (given_face && (made->svec[side]->P() - position).len() >= QELresabs) return;
    section_plane across;
    across.kind = section_plane::through_point;
    across.point = position;
    found = made->converge(across);
    if (found) made->eval_derivs(2);
  });
  return result.ok() && found ? std::move(made) : nullptr;
}

// Only one of du and dv is imposed: that of the parameter whose surface direction lies more nearly
// along the spine. The other parameter comes out of the iteration.
bool blend_slice::push_spring(int side, double du, double dv) {
  if (!on_two_faces()) return false;
  QELvector const tangent = get_spine_dir();
  bool const along_u =
      std::abs(normalise(get_spring_Pu(side)) % tangent) > std::abs(normalise(get_spring_Pv(side)) % tangent);
  QELpar_pos const uv = get_fsupp_uv(side);
  std::unique_ptr<blend_slice> const moved = copy();
  // The constraint number is 0 or 1 for u or v on side 0, and 2 or 3 on side 1. The work is done
  // on a copy, so a failure leaves this slice as it was.
  if (!moved->iterate_slice_with_constrained_param(2 * side + (along_u ? 0 : 1), along_u ? uv.u + du : uv.v + dv)) {
    return false;
  }
  QELvector const move = moved->spine_pos - spine_pos;
  // The spine's move is counted into v as a signed length: a move of 0.3 against the tangent takes
  // v from 5.0 to 4.7.
  v += move % tangent > 0.0 ? move.len() : -move.len();
  spine_pos = moved->spine_pos;
  for (int const i : {0, 1}) {
    svec[i] = moved->svec[i];
    derivs[i] = moved->derivs[i];
  }
  nderivs = 0;
  if (!eval_derivs(2)) sys_error(BL_INTERNAL_ERR);
  return true;
}

// The result may be this slice itself, when it is already at the target, and made is then empty.
// Otherwise made owns what is returned. Callers must therefore test the returned pointer and not
// made.
blend_slice* blend_slice::iterate_slice_to_surf_param(int side, bool u_param, double target, bool mark_disc,
                                                      std::unique_ptr<blend_slice>& made) {
  made.reset();
  blend_slice* found = nullptr;
  if (support_type[side] == support_is_face) {
    found = this;
    for (int steps = 0;; ++steps) {
      QELpar_pos const uv = found->get_fsupp_uv(side);
      double const missing = target - (u_param ? uv.u : uv.v);
      if (std::abs(missing) < bs3_surface_knottol()) break;
      if (!u_param) show_directions(*found, side);
      // How fast the parameter changes along the spring: with 0.6 missing and a rate of 2.0 the
      // next step is 0.3.
      double const rate = found->svec[side]->direction(found->get_spring_dir(side))[u_param ? 0 : 1];
      // Written as a negated comparison so that a rate that is not a number fails too, like one
      // too small to divide by.
      if (steps == most_steps_to_param || !(std::abs(rate) > QELresnor)) return made.reset(), nullptr;
      double const step = missing / rate;
      // After the first step found points into made. The new slice is complete before the
      // assignment destroys the old one.
      made = found->make_next_slice(step, nullptr, std::abs(step) >= 10.0 * QELresnor);
      found = made.get();
      if (!found) return nullptr;
    }
  } else if (support_type[side] == support_is_edge) {
    // On an edge the target gives the place directly, so no stepping is needed. A face on the
    // other side takes its present uv as the guess.
    QELpar_pos uv[2];
    double t[2] = {};
    t[side] = target;
    if (support_type[1 - side] == support_is_face) uv[1 - side] = get_fsupp_uv(1 - side);
    made = make_slice_at_pos(side, cvec[side]->cu().eval_position(target), uv, t, attrib, v);
    found = made.get();
    if (!found) return nullptr;
    // A greater parameter means further along only if the edge runs with the march. Going from 0.4
    // to 0.7 on an edge that runs against it lowers v.
    bool const further = (target > get_esupp_t(side)) != (supporting_edge(side)->direction == edge_runs_against);
    found->v = v + (further ? 1.0 : -1.0) * (found->spine_pos - spine_pos).len();
  }
  // If no step was needed, the slice marked here is the one the call was made on.
  if (found && mark_disc) {
    found->discontinuity = true;
    found->nderivs = 0;
    found->eval_derivs(2);
  }
  return found;
}

}  // namespace qel
