/*
 * Pairs a reference-counted shape definition with a flag for the sense of its normal, and answers
 * surface queries from the two. Copies share one definition until own_spl_sur separates them, so
 * flipping the normal touches only the flag. The foot search combines the most steps: it picks a
 * start, relaxes it within bounds, may go on past the edges, and reuses the last evaluation for
 * the normal and curvatures. An undefined surface has a null definition, which most geometric
 * queries report as an error through get_spl_sur.
 */
#include "kernel/geometry/spline.hpp"

#include <typeinfo>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/moving_together.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/src/last_evaluation.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

// With both derivatives of length 1, a cross product shorter than 1e-6 is too unsure to give the
// normal.
constexpr double least_sure_area = 1e-6;  // between the derivatives, for the square of the longer

}  // namespace

spline::spline(use_handle<spl_sur> definition, bool reversed)
    : definition_(std::move(definition)), reversed_(reversed) {}

spline::spline(std::unique_ptr<bs3_surf_def> shape)
    : definition_(shape ? new exact_spl_sur(std::move(shape)) : nullptr) {}

spline spline::operator-() const { return spline(*this).negate(); }

spl_sur& spline::get_spl_sur() const {
  if (!definition_) sys_error(SURFACE_UNDEFINED);
  return *definition_;
}

// Call this before changing the definition in place. Other holders keep the old one, and a sole
// owner pays for no copy.
spl_sur& spline::own_spl_sur() {
  if (get_spl_sur().use_count() > 1) definition_ = definition_->copy();
  return *definition_;
}

std::string spline::type_name() const {
  return definition_ ? std::string(definition_->type_name()) + "-spline" : "spline";
}

std::size_t spline::size() const {
  // Each holder reports its share, so that a sum over all of them counts the definition about
  // once: 900 bytes held by three splines add 300 to each.
  return sizeof(*this) + (definition_ ? definition_->size() / definition_->use_count() : 0);
}

std::unique_ptr<surface> spline::copy_surf() const { return std::make_unique<spline>(*this); }

std::unique_ptr<surface> spline::deep_copy() const {
  auto copy = std::make_unique<spline>(*this);
  // The copy just made shares the definition, so the count is at least 2 and own_spl_sur does
  // duplicate it. The test keeps an undefined surface copyable.
  if (definition_) copy->own_spl_sur();
  return copy;
}

spline& spline::negate() {
  reversed_ = !reversed_;
  return *this;
}

spline& spline::operator*=(QELtransf const& transf) {
  if (!definition_ || transf.identity()) return *this;
  moving_together::move(definition_, transf);
  // Mirroring turns the cross product of the derivatives against the normal carried along with the
  // shape, so the flag must flip. A reversed spline that is mirrored becomes a forward one.
  reversed_ = reversed_ != transf.reflect();
  return *this;
}

bool spline::same_shape(surface const& other, double tol) const {
  if (!SUR_is_spline(other)) return false;
  auto const& that = as<spline>(other);
  if (reversed_ != that.reversed_) return false;
  // This also makes two undefined splines equal, if their flags agree.
  if (definition_ == that.definition_) return true;
  if (!definition_ || !that.definition_) return false;
  spl_sur const &mine = *definition_, &theirs = *that.definition_;
  // The references let typeid see the dynamic types. Definitions of different kinds count as
  // different, even where their shapes coincide.
  return typeid(mine) == typeid(theirs) && mine.same(theirs, tol);
}

QELposition spline::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side, int v_side) const {
  return get_spl_sur().evaluate(uv, order, derivatives, u_side, v_side);
}

std::vector<double> spline::discontinuities(int direction, int order) const {
  std::vector<double> params = get_spl_sur().discontinuities(direction, order);
  QELinterval const kept = range(direction);
  // The range may lie a period away from the definition's own parameters. With period 6.28 and
  // range 3 to 9, 1 becomes 7.28 and now follows 4, hence the sort below.
  for (double& t : params) t = reduce_to_range(kept, natural_period(direction), t);
  std::erase_if(params, [&](double t) { return !(kept >> t); });
  std::ranges::sort(params);
  return params;
}

surface_foot spline::find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess, foot_request request) const {
  spl_sur const& shape = get_spl_sur();
  // Without a guess the search must start inside the edges, even if the foot may lie beyond them.
  // That case is taken up again after the first search.
  bool const unbounded = request.beyond_edges && guess;
  QELpar_box bounds = unbounded ? QELpar_box::everywhere() : param_range();
  QELpar_pos uv = guess ? *guess : shape.estimate_param(point, bounds);
  for (int d = u_direction; !unbounded && d <= v_direction; ++d) {
    // A periodic direction has no real edge, so the search may run across the seam.
    if (periodic(d)) bounds.range(d) = QELinterval(interval_infinite);
    uv[d] = reduce_to_range(bounds.range(d), shape.period(d), uv[d]);
  }
  QELvector d[derivatives_up_to(2)];
  last_evaluation last;
  // The exact kind is its own approximation, so it is evaluated directly and each result is kept
  // for reuse. Other kinds search by their own method.
  if (typeid(shape) == typeid(exact_spl_sur)) {
    bs3_surf_def const& exact = shape.approximation();
    auto const relax = [&](QELpar_box const& within, QELpar_pos& foot) {
      return relax_to_foot(
          [&](QELpar_pos const& at, QELvector* into) { return last.keep(at, exact.evaluate(at, 2, into), into); },
          point, foot_limits(within, shape.range()), foot, d);
    };
    if (!relax(bounds, uv) && guess) {
      // Round a hair-thin tube the way from the guess may lead past the edges, and get lost there.
      QELpar_pos other = shape.estimate_param(point, param_range());
      relax(param_range(), other);
      // The second foot wins only if strictly nearer, so a tie stays with the guess.
      if (distance_sq(exact.position(other), point) < distance_sq(exact.position(uv), point)) uv = other;
    }
  } else {
    uv = shape.relax_to_foot(point, bounds.clamp(uv), bounds);
  }
  // The negative tolerance shrinks the range, so a foot lying on the edge counts as at it. Such a
  // foot may only have been stopped there, and is sought again without bounds.
  auto const at_edge = [&](int direction) { return !bounds.range(direction).contains(uv[direction], -QELresnor); };
  if (request.beyond_edges && (at_edge(u_direction) || at_edge(v_direction)))
    uv = shape.relax_to_foot(point, uv, QELpar_box::everywhere());
  for (int const direction : {u_direction, v_direction}) {
    if (shape.form(direction) == PERIODIC) uv[direction] = choose_turn(direction, uv[direction], guess);
  }

  QELposition foot;
  bool const carried = last.carry_to(uv, foot);
  if (!carried) foot = shape.evaluate(uv, 1, d);
  QELvector const across = reversed_ ? cross(d[1], d[0]) : cross(d[0], d[1]);
  double const most = std::max(d[0].len_sq(), d[1].len_sq());
  bool const regular = !across.is_zero(QELresnor * most);
  // A fresh evaluation above fills first derivatives only, so curvatures come from d only when the
  // kept evaluation was carried over and the derivatives are not degenerate.
  return {uv, foot, across.is_zero(least_sure_area * most) ? eval_normal(uv) : normalise(across),
          !request.curvatures  ? surf_princurv()
          : carried && regular ? principal_curvatures(d, reversed_)
                               : eval_prin_curv(uv)};
}

QELunit_vector spline::eval_normal(QELpar_pos const& uv) const {
  surface_derivs const at = eval_derivs(uv, 1);
  QELvector const across = cross(at.Su(), at.Sv());
  if (!across.is_zero(least_sure_area * std::max(at.Su().len_sq(), at.Sv().len_sq())))
    return normalise(reversed_ ? -across : across);
  // At a pole or a collapsed edge the derivatives fix no normal. The definition may know one, and
  // a zero vector means that it does not.
  QELvector const known = get_spl_sur().known_normal(uv);
  return known.is_zero(0.0) ? surface::eval_normal(uv) : normalise(reversed_ ? -known : known);
}

QELinterval spline::natural_range(int direction) const {
  return definition_ ? definition_->range(direction) : QELinterval();
}

closed_forms spline::natural_form(int direction) const { return definition_ ? definition_->form(direction) : OPEN; }

bool spline::singular(int direction, double value) const { return get_spl_sur().singular(direction, value); }

QELbox spline::bound(QELpar_box const& range) const { return get_spl_sur().bound(range); }

std::unique_ptr<curve> spline::whole_param_line(int running_direction, double other_value) const {
  return get_spl_sur().param_line(*this, running_direction, other_value);
}

void spline::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, reversed_ ? "reversed spline " : "spline ");
  if (definition_) definition_->debug(leader, file);
  debug_limits(leader, file);
}

void spline::save_data() const {
  write_logical(reversed_, "forward", "reversed");
  save_subtype(definition_.get());
}

spline spline::restore_data() {
  bool const reversed = read_logical("forward", "reversed");
  use_handle<subtype_object> const restored = restore_subtype();
  auto* const definition = dynamic_cast<spl_sur*>(restored.get());
  // A null definition passes, as an undefined spline is saved that way. Only an object of another
  // kind fails.
  if (restored && !definition) restore_failed("definition is not of a surface");
  return spline(use_handle<spl_sur>(definition), reversed);
}

}  // namespace qel
