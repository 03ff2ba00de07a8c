/*
 * Marches along the intersection of two offset surfaces from points the caller supplies. Adding a
 * point copies it into this solver and, unless it is plain, also puts a terminator or a branch end
 * into the shared store. Exploring settles a point onto the intersection and has a tracer follow
 * the branch into that same store, and making curves takes the branches out of it. The offset pair
 * and the tracer are built afresh from the solver's state whenever they are needed.
 */
#include "kernel/intersect/ssi.hpp"

#include <cmath>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/src/branch_tracer.hpp"

namespace qel {

struct SSI::traced_branches : branch_store {};

namespace {

constexpr double unbounded_extent = 1e4;
// At or below this sine between the normals, N1 x N2 is too short to give a direction to march in,
// so the place is treated as tangent.
constexpr double tangent_sine = 1e-6;

// An empty box counts as unbounded too, so it puts no limit on the marching.
bool is_bounded(turned_box const& box) { return box.extent().finite() && !box.extent().empty(); }

offset_pair pair_of(SSI const& solver) {
  return {solver.bsf(0)->sf(),
          solver.bsf(1)->sf(),
          is_bounded(solver.box()) ? solver.box().extent().diagonal() : unbounded_extent,
          solver.tolerance(),
          solver.offset(0),
          solver.offset(1)};
}

branch_tracer tracer_of(SSI const& solver, offset_pair const& pair, pair_place const& start, branch_store& store) {
  // A branch that runs off to infinity must be stopped somewhere.
  turned_box const box =
      is_bounded(solver.box()) ? solver.box() : turned_box(enlarge_box(QELbox(start.point), unbounded_extent));
  // The bounds of both surfaces are read here, so a change to them takes effect at the next trace.
  return {pair, solver.bsf(0)->box(), solver.bsf(1)->box(), box, store};
}

// Both evaluators must already have parameters, so callers test `evaluated()` first.
pair_place point_of(offset_pair const& pair, SSI_FVAL const& value) {
  return pair.at(value.svec(0).uv(), value.svec(1).uv());
}

// Whether there was a point to move to.
bool move_to(SSI_FVAL& value, offset_pair const& pair, std::optional<pair_place> const& found) {
  // Nothing has been written yet, which is how the callers leave the value alone on failure.
  if (!found) return false;
  pair_place at = *found;
  for (int side : {0, 1}) {
    // Settling leaves the parameters on an analytic surface one small step behind.
    surface const& shape = pair.surf(side);
    if (!shape.parametric()) at.foot[side].uv = shape.param(at.foot[side].point, at.foot[side].uv);
  }
  value.overwrite_svecs(at.foot[0].uv, at.foot[1].uv);
  return true;
}

}  // namespace

SSI_FVAL::SSI_FVAL(SSI& owner) : owner_(&owner), svecs_{SVEC(owner.bsf(0)), SVEC(owner.bsf(1))} {}

void SSI_FVAL::overwrite_svecs(QELpar_pos const& uv1, QELpar_pos const& uv2) {
  svecs_[0].overwrite(uv1);
  svecs_[1].overwrite(uv2);
}

bool SSI_FVAL::evaluated() const {
  // A unit normal has squared length 1 and a missing one 0, so 0.5 separates the two whatever the
  // rounding.
  return std::ranges::all_of(svecs_, [](SVEC const& at) { return at.has_params() && at.N().len_sq() > 0.5; });
}

QELposition SSI_FVAL::P() const {
  return interpolate(0.5, svecs_[0].P() + owner_->offset(0) * svecs_[0].N(),
                     svecs_[1].P() + owner_->offset(1) * svecs_[1].N());
}

QELunit_vector SSI_FVAL::T() const { return normalise(cross(svecs_[0].N(), svecs_[1].N())); }

// For unit normals this is the squared sine of the angle between them: 30 degrees apart gives
// 0.25.
double SSI_FVAL::gradient_measure() const { return cross(svecs_[0].N(), svecs_[1].N()).len_sq(); }

bool SSI_FVAL::relax(QELposition const& point, QELunit_vector const& plane_normal) {
  if (!evaluated() || plane_normal.is_zero()) return false;
  offset_pair const pair = pair_of(*owner_);
  pair_place const start = point_of(pair, *this);
  // The start is slid along the plane's normal until it lies in the plane. With the plane z = 5
  // and a start at z = 2, it moves by 3 in z and keeps its x and y.
  QELposition const estimate = start.point + dot(point - start.point, plane_normal) * plane_normal;
  return move_to(*this, pair, pair.cross_plane(start, estimate, plane_normal, true));
}

SSI::SSI(BOUNDED_SURFACE const* first, BOUNDED_SURFACE const* second, turned_box const& box, double fit_tolerance,
         double tolerance, double first_offset, double second_offset)
    : surfaces_{first, second},
      offsets_{first_offset, second_offset},
      box_(box),
      fit_tolerance_(fit_tolerance > 0.0 ? fit_tolerance : QELresfit),
      tolerance_(tolerance > 0.0 ? tolerance : QELresabs),
      working_(*this),
      traced_(std::make_unique<traced_branches>()) {
  // One test covers both offsets, because an infinity or a NaN in either makes the sum non-finite,
  // even when two infinities have opposite signs.
  if (!first || !second || first->sf().undefined() || second->sf().undefined() ||
      !std::isfinite(first_offset + second_offset)) {
    sys_error(INTERSECT_BAD_GEOMETRY);
  }
}

// Defined here, where `traced_branches` is complete, because the `unique_ptr` to it has to delete
// it.
SSI::~SSI() = default;

SSI_FVAL* SSI::nearpoint(SSI_FVAL& value) const {
  if (!value.evaluated()) return nullptr;
  offset_pair const pair = pair_of(*this);
  return move_to(value, pair, pair.nearest_crossing(point_of(pair, value))) ? &value : nullptr;
}

SSI_FVAL* SSI::turning_point(SSI_FVAL& value) const {
  if (!value.evaluated()) return nullptr;
  offset_pair const pair = pair_of(*this);
  pair_place const start = point_of(pair, value);
  return move_to(value, pair, pair.turning_point(start, pair.extent() + pair.form(start).scale)) ? &value : nullptr;
}

// The points live in a deque, so the pointer returned stays good while more are added at the back.
HELP_POINT* SSI::add(SSI_FVAL const& value, help_point_type type) {
  if (!value.evaluated()) return nullptr;
  // The value may be another solver's.
  HELP_POINT& added = help_points_.emplace_back(HELP_POINT{SSI_FVAL(*this), type});
  // Only the parameters are carried over, so the copy evaluates this solver's surfaces.
  added.fval.overwrite_svecs(value.svec(0).uv(), value.svec(1).uv());
  if (type == help_plain) return &added;

  offset_pair const pair = pair_of(*this);
  pair_place at = point_of(pair, value);
  // An entry or exit point at a tangency goes into the store as a terminator, though the help
  // point keeps the type it was given.
  if (type == help_terminator || at.sine() <= tangent_sine) {
    tracer_of(*this, pair, at, *traced_).add_terminator(at);
    return &added;
  }
  // If settling fails, the place is used as it was given.
  at = pair.nearest_crossing(at).value_or(at);
  at.tangent = normalise(at.crossing());
  // Branches run along N1 x N2, so an exit point is an end for marching forwards and an entry
  // point an end for marching backwards.
  traced_->ends[type == help_exit ? march_forwards : march_backwards].push_back(at);
  return &added;
}

void SSI::explore_help_point(HELP_POINT const* start, explore_direction direction) {
  if (!start || start->type == help_terminator || !start->fval.evaluated()) return;
  offset_pair const pair = pair_of(*this);
  std::optional<pair_place> seed = pair.nearest_crossing(point_of(pair, start->fval));
  if (!seed || seed->sine() <= tangent_sine) return;
  branch_tracer tracer = tracer_of(*this, pair, *seed, *traced_);
  tracer.admit(*seed);
  if (tracer.find_terminator(*seed) || tracer.holds(*seed, false)) return;
  // The flags are backwards, then forwards. An entry point explored both ways gives false and
  // true, since nothing of the curve lies before its entry.
  tracer.trace_crossing(*seed, direction != explore_forwards && start->type != help_entry,
                        direction != explore_backwards && start->type != help_exit);
}

surf_surf_list SSI::make_curves() {
  offset_pair const pair = pair_of(*this);
  surf_surf_list records;
  // Only the branches are taken out; the terminators and ends stay in the store for later
  // exploring. Each branch needs at least one sample, as the first one places the tracer.
  for (traced_branch const& branch : std::exchange(traced_->branches, {})) {
    surf_surf_list record = tracer_of(*this, pair, branch.samples.front(), *traced_).make_record(branch);
    record->pcur1 = record->cur->pcur(1, true);
    record->pcur2 = record->cur->pcur(2, true);
    append_records(records, std::move(record));
  }
  return records;
}

surf_surf_list SSI::intersect() {
  for (HELP_POINT const& point : help_points_) explore_help_point(&point, explore_both_ways);
  return make_curves();
}

}  // namespace qel
