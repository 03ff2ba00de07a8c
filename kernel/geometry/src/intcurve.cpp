/*
 * Gives a shared int_cur a direction and limits, and so makes it a curve. A reversed curve at t
 * reads its definition at -t, so ranges and parameters are multiplied by the sense on the way in
 * and out. Copies share one definition, and changes of parameter or form go through own_int_cur,
 * which first splits off a private copy. Feet of points are estimated on the approximation and
 * then refined on the exact shape.
 */
#include "kernel/geometry/intcurve.hpp"

#include <typeinfo>

#include "kernel/geometry/curve_interp.hpp"
#include "kernel/geometry/moving_together.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

constexpr QELinterval unbounded(interval_infinite);

// Newton descent, in which the distance never grows.
template <class Shape>
double descend_to_foot(Shape const& shape, QELposition const& point, double t, QELinterval const& bounds,
                       double settled) {
  constexpr int max_iterations = 50, max_halvings = 12, most_stalls = 2;
  constexpr double relative_noise = 1e-14;  // Far from the origin, rounding outweighs what the last steps gain.
  // Of a straight curve. The spine of a ball that dwarfs its supports nearly keeps its distance from a contact, and a
  // greater one than it has there would end the descent far from the foot.
  constexpr double least_stiffness = 1e-9;
  // A step covers at most a quarter of the curve, so that a nearly flat distance cannot throw the
  // search far away.
  double const longest_step = 0.25 * shape.range().length();
  t = bounds.clamp(t);
  QELvector d[2];
  QELvector gap = shape.evaluate(t, d) - point;
  double last_stride = d3_large_value;
  int stalls = 0;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    double const speed_sq = d[0].len_sq();
    // Written so that a NaN ends the search as a zero speed does.
    if (!(speed_sq > 0.0)) break;
    // This is half the second derivative of the squared distance. Where it is zero or negative,
    // the floor keeps it positive and the step downhill: a squared speed of 4 with a dot product
    // of -5 gives 4e-9, and the step is then cut to the longest allowed.
    double const stiffness = std::max(speed_sq + dot(gap, d[1]), least_stiffness * speed_sq);
    double next = bounds.clamp(t + std::clamp(-dot(gap, d[0]) / stiffness, -longest_step, longest_step));
    // Measured in space rather than in the parameter, so that the test does not depend on the
    // parametrisation.
    double const stride = std::fabs(next - t) * std::sqrt(speed_sq);
    if (stride < settled) return next;
    // Short steps that no longer shrink are chasing the noise of the curve.
    bool const is_short = stride < QELresfit && std::fabs(next - t) < 0.01 * longest_step;
    // Stalls are added up over the whole descent and not reset, so the third one ends it.
    if (is_short && stride > 0.9 * last_stride && ++stalls > most_stalls) break;
    last_stride = stride;
    double const allowed = gap.len() + QELresmch + relative_noise * (point.from_origin().len() + gap.len());
    // The loop condition evaluates the candidate, so gap and d belong to it once it is accepted.
    // The negated comparison also halves the step on a NaN. When halving gives up, the last
    // accepted parameter is returned.
    for (int halvings = 0; !((gap = shape.evaluate(next, d) - point).len() <= allowed); next = 0.5 * (t + next)) {
      // Halved far enough, a step uphill would pass for rounding.
      if (++halvings > max_halvings || std::fabs(next - t) * std::sqrt(speed_sq) < settled) return t;
    }
    t = next;
  }
  return t;
}

double relax_foot(int_cur const& shape, QELposition const& point, double t, QELinterval const& bounds) {
  return descend_to_foot(shape, point, t, bounds, 1e-8);
}

// Where the approximation comes nearest to a point, within bounds.
double estimate_foot(int_cur const& shape, QELposition const& point, QELinterval const& bounds) {
  bs3_curve_def const& guide = shape.approximation();
  double best = reduce_to_range(bounds, shape.period(), guide.nearest_param(point));
  // Unbounded searches end here, so the sampling below sees a finite stretch. It is needed when
  // the nearest point of all lies outside the bounds, where a foot inside can still be the best
  // allowed.
  if (bounds >> best) return best;
  best = bounds.start_pt();
  double least = distance_sq(guide.position(best), point);
  // The sampling grows with the share of the spline inside the bounds: a count of 40 and a quarter
  // of the range give 18 steps.
  int const steps = 8 + static_cast<int>(guide.count() * bounds.length() / shape.range().length());
  for (int i = 1; i <= steps; ++i) {
    double const t = bounds.interpolate(double(i) / steps);
    if (double const gap = distance_sq(guide.position(t), point); gap < least) best = t, least = gap;
  }
  return best;
}

// The richest definition that the data supports is chosen. A positive tolerance with two defined
// surfaces gives an intersection, and with one surface and its path a curve on that surface, where
// the flag tells which side it came from. All else, including a tolerance of zero, takes the
// B-spline as exact. A null shape gives no definition.
use_handle<int_cur> definition_for(bs3_curve_ptr shape, double fitol, opt_ref<surface const> first,
                                   opt_ref<surface const> second, bs2_curve_ptr first_pcur, bs2_curve_ptr second_pcur,
                                   QELinterval const& safe_range) {
  if (!shape) return nullptr;
  if (fitol > 0.0 && first && second && !first->undefined() && !second->undefined()) {
    return new surf_int_cur(std::move(shape), fitol, *first, *second, std::move(first_pcur), std::move(second_pcur),
                            safe_range);
  }
  if (fitol > 0.0 && first && first_pcur) {
    return new par_int_cur(std::move(shape), fitol, *first, std::move(first_pcur), true);
  }
  if (fitol > 0.0 && second && second_pcur) {
    return new par_int_cur(std::move(shape), fitol, *second, std::move(second_pcur), false);
  }
  return new exact_int_cur(std::move(shape), first, second, std::move(first_pcur), std::move(second_pcur));
}

// The size of an index selects the side, 1 or 2, and its sign the direction of the path.
bool valid_index(int index) { return std::abs(index) == 1 || std::abs(index) == 2; }

}  // namespace

intcurve::intcurve(use_handle<int_cur> definition, bool reversed)
    : definition_(std::move(definition)), reversed_(reversed) {}

intcurve::intcurve(bs3_curve_ptr shape, double fitol, opt_ref<surface const> first, opt_ref<surface const> second,
                   bs2_curve_ptr first_pcur, bs2_curve_ptr second_pcur, QELinterval const& safe_range)
    : definition_(definition_for(std::move(shape), fitol, first, second, std::move(first_pcur), std::move(second_pcur),
                                 safe_range)) {}

intcurve::intcurve(curve_interp& interp, opt_ref<QELbox const> region) {
  // The fit must be made before a definition is asked for. If the interpolator offers none, its
  // first spline is taken as exact.
  interp.fit(region);
  definition_ = interp.make_int_cur();
  if (!definition_) definition_ = new exact_int_cur(interp.obj_bs(0));
}

intcurve intcurve::operator-() const {
  intcurve negated = *this;
  negated.negate();
  return negated;
}

int_cur const& intcurve::get_int_cur() const {
  if (!definition_) sys_error(CURVE_UNDEFINED);
  return *definition_;
}

// To be called before any change, since other curves may hold the same definition. References
// taken earlier may still point to the shared one.
int_cur& intcurve::own_int_cur() {
  if (get_int_cur().use_count() > 1) definition_ = definition_->copy();
  return *definition_;
}

bs3_curve_ptr intcurve::oriented_cur() const {
  bs3_curve_ptr shape = bs3_curve_copy(cur());
  if (reversed_) bs3_curve_reverse(shape.get());
  // Cut after the reversal, because param_range is in the direction of this curve.
  return shape && subsetted() ? bs3_curve_subset(shape.get(), param_range()) : std::move(shape);
}

// Reversed, a definition over [2, 5] runs over [-5, -2].
QELinterval intcurve::natural_range() const { return definition_ ? definition_->range() * sense() : QELinterval(); }

QELinterval intcurve::safe_range() const {
  QELinterval const safe = get_int_cur().safe_range() * sense();
  // Limits on a periodic curve may pass the seam, so a safe range that covers everything must not
  // be intersected with them.
  return safe >> natural_range() ? param_range() : safe & param_range();
}

void intcurve::reparam(double start, double end) {
  QELinterval const old = param_range(), natural = natural_range(), wanted(start, end);
  if (!is_stretch(old) || !is_stretch(wanted)) sys_error(CURVE_BAD_RANGE);
  if (old.start_pt() == start && old.end_pt() == end) return;
  auto const mapped = [&](double t) { return wanted.interpolate((t - old.start_pt()) / old.length()); };
  // The limits set the mapping and the whole definition follows it: moving limits [2, 4] on a
  // natural [0, 10] to [0, 1] sends the whole to [-1, 4].
  QELinterval const whole(mapped(natural.start_pt()), mapped(natural.end_pt()));
  // A definition that cannot take a new parameter is wrapped as the only piece of a composite that
  // maps the old range to the new one. The wrapper gets the surfaces without their paths, which
  // still follow the old parameter.
  if (!own_int_cur().reparam(whole * sense())) {
    std::shared_ptr<curve const> const shape = std::make_shared<intcurve>(definition_);
    use_handle<int_cur> const wrapper = new composite_int_cur({{shape, definition_->range(), whole * sense()}});
    for (int side = 0; side < int_cur::side_count; ++side) {
      wrapper->set_surface(side, opt_ref<surface const>::from_pointer(definition_->surf(side)), nullptr);
    }
    definition_ = wrapper;
  }
  if (subsetted()) limit(wanted);
}

void intcurve::set_periodic() {
  QELinterval const range = natural_range();
  if (natural_form() == PERIODIC || undefined()) return;
  // Only the end positions are compared, not the tangents. A shared definition is copied only once
  // they are found to meet.
  if (eval_position(range.start_pt()) == eval_position(range.end_pt())) own_int_cur().set_form(PERIODIC);
}

std::string intcurve::type_name() const {
  return definition_ ? std::string(definition_->type_name()) + "-intcurve" : "intcurve";
}

std::size_t intcurve::size() const {
  // Sharers each count their part, so that a sum over all of them counts the definition once, up
  // to rounding.
  return sizeof(*this) + (definition_ ? definition_->size() / definition_->use_count() : 0);
}

std::unique_ptr<curve> intcurve::make_copy() const { return std::make_unique<intcurve>(*this); }

std::unique_ptr<curve> intcurve::deep_copy() const {
  auto copy = std::make_unique<intcurve>(*this);
  // The copy shares the definition at this point, so the use count is above one and own_int_cur
  // does copy.
  if (definition_) copy->own_int_cur();
  return copy;
}

intcurve& intcurve::operator*=(QELtransf const& transf) {
  if (definition_ && !transf.identity()) moving_together::move(definition_, transf);
  return *this;
}

QELposition intcurve::evaluate(double t, std::span<QELvector> derivatives, int side) const {
  if (!reversed_) return get_int_cur().evaluate(t, derivatives, side);
  // Running backwards swaps the sides and changes the sign of the first, third and other odd
  // derivatives, which sit at the even indices.
  QELposition const point = get_int_cur().evaluate(-t, derivatives, -side);
  for (std::size_t odd = 0; odd < derivatives.size(); odd += 2) derivatives[odd] = -derivatives[odd];
  return point;
}

std::vector<double> intcurve::discontinuities(int order) const {
  std::vector<double> params = get_int_cur().discontinuities(order);
  QELinterval const range = param_range();
  // Turning the sign reverses the order and reduction moves values by periods, so the list is
  // sorted again after those outside the limits are removed.
  for (double& t : params) t = reduce_to_range(range, natural_period(), sense() * t);
  std::erase_if(params, [&](double t) { return !(range >> t); });
  std::ranges::sort(params);
  return params;
}

double intcurve::foot_param(QELposition const& point, opt_ref<double const> guess) const {
  int_cur const& shape = get_int_cur();
  // A periodic curve is searched without bounds, and choose_turn then settles which turn is
  // returned.
  QELinterval const bounds = periodic() ? unbounded : param_range() * sense();
  if (!guess) {
    return choose_turn(sense() * relax_foot(shape, point, estimate_foot(shape, point, bounds), bounds), guess);
  }
  double const start = reduce_to_range(bounds, shape.period(), sense() * *guess);
  double const t = sense() * relax_foot(shape, point, start, bounds);
  // Gives back the shift that brought the guess into the bounds. With a shape of period 6 limited
  // to [0, 3], a guess of 7 starts at 1, and a foot at 1.2 is returned as 7.2.
  return periodic() ? choose_turn(t, guess) : t + (*guess - sense() * start);
}

double intcurve::param(QELposition const& point, opt_ref<double const> guess) const {
  if (periodic()) return foot_param(point, guess);
  int_cur const& shape = get_int_cur();
  // The search may leave the limits: freely on a periodic shape, within the range of a closed one,
  // and on an open one into a continuation as long as the curve.
  QELinterval const continued = shape.form() == PERIODIC ? unbounded
                                : shape.form() == CLOSED ? shape.range()
                                                         : enlarge_interval(shape.range(), shape.range().length());
  if (guess) return choose_turn(sense() * relax_foot(shape, point, sense() * *guess, continued), guess);
  double const foot = foot_param(point);
  // The negative tolerance rejects a foot at a limit, as the search may merely have been stopped
  // there. On a limited curve an inner foot must also coincide with the point, which could
  // otherwise lie on the part cut off.
  if (param_range().contains(foot, -QELresnor) && (!subsetted() || eval_position(foot) == point)) return foot;
  double const beyond = relax_foot(shape, point, sense() * foot, continued);
  if (!subsetted() || shape.evaluate(beyond, {}) == point) return sense() * beyond;
  // The search from the limited foot has missed the point, so it starts afresh from an estimate
  // over the whole definition. If that misses too, the continued foot stands.
  double const elsewhere = relax_foot(shape, point, estimate_foot(shape, point, unbounded), continued);
  return choose_turn(sense() * (shape.evaluate(elsewhere, {}) == point ? elsewhere : beyond), guess);
}

QELbox intcurve::bound(QELinterval const& range) const {
  return get_int_cur().bound((range.infinite() ? param_range() : range) * sense());
}

QELbox intcurve::turned_bound(QELinterval const& range, QELtransf const& transf) const {
  QELinterval const asked = (range.infinite() ? param_range() : range) * sense();
  // Boxing an already boxed curve gives a looser result, but only bound samples the stretch
  // outside the range of the definition. Elsewhere the turned spline is boxed directly, with the
  // tolerance scaled to match.
  if (!periodic() && !(get_int_cur().range() >> asked)) return bound(range) * transf;
  bs3_curve_ptr const turned = bs3_curve_copy(cur());
  bs3_curve_trans(turned.get(), transf);
  return enlarge_box(bs3_curve_box(turned.get(), asked), fitol() * transf.scaling());
}

bool intcurve::has_pcur(int index) const {
  return definition_ && valid_index(index) && definition_->has_pcur(std::abs(index) - 1);
}

std::unique_ptr<pcurve> intcurve::pcur(int index, bool force) const {
  if (!definition_ || !valid_index(index)) return nullptr;
  int const side = std::abs(index) - 1;
  bs2_curve_def const* path = definition_->pcur(side, force);
  if (!path || !definition_->surf(side)) return nullptr;
  auto result = std::make_unique<pcurve>(bs2_curve_copy(path), fitol(), *definition_->surf(side));
  // The order matters: the path is turned to this curve's direction first, so that param_range
  // fits when it is trimmed. A negative index turns the result once more.
  if (reversed_) result->negate();
  if (subsetted()) result->trim(param_range());
  if (index < 0) result->negate();
  return result;
}

bool intcurve::same_shape(curve const& other) const {
  auto const& that = as<intcurve>(other);
  // With one definition in common, only the direction can differ.
  if (definition_ == that.definition_) return reversed_ == that.reversed_;
  if (!definition_ || !that.definition_) return false;
  int_cur const &mine = *definition_, &theirs = *that.definition_;
  if (typeid(mine) == typeid(theirs) && mine.same(theirs)) return reversed_ == that.reversed_;

  // One stretch may have been defined in two ways.
  intcurve const whole(that.definition_, that.reversed_);
  QELinterval const range = natural_range(), other_range = whole.natural_range();
  if (natural_form() != whole.natural_form()) return false;
  // Periodic curves may start at different places on the same ring, so their ends are not
  // compared.
  if (natural_form() != PERIODIC && (eval_position(range.start_pt()) != whole.eval_position(other_range.start_pt()) ||
                                     eval_position(range.end_pt()) != whole.eval_position(other_range.end_pt()))) {
    return false;
  }
  for (double const fraction : {0.47, 0.13, 0.29, 0.66, 0.85}) {
    double const t = range.interpolate(fraction);
    double there = 0.0;
    if (!whole.test_point_tol(eval_position(t), 0.0, NULL_REF, there)) return false;
    // The tangents decide the direction here. The reversed flags cannot, since two separate
    // definitions may run opposite ways themselves.
    if (dot(eval_deriv(t), whole.eval_deriv(there)) <= 0.0) return false;
  }
  return true;
}

void intcurve::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, reversed_ ? "reversed intcurve " : "intcurve ");
  if (definition_) definition_->debug(leader, file);
  debug_limits(leader, file);
}

// The limits are not written here; restore_data reads the direction and then the definition.
void intcurve::save_data() const {
  write_logical(reversed_, "forward", "reversed");
  save_subtype(definition_.get());
}

intcurve intcurve::restore_data() {
  bool const reversed = read_logical("forward", "reversed");
  use_handle<subtype_object> const restored = restore_subtype();
  auto* const definition = dynamic_cast<int_cur*>(restored.get());
  // A missing definition is accepted and gives an undefined curve; only one of another kind is an
  // error.
  if (restored && !definition) restore_failed("definition is not of a curve");
  return intcurve(use_handle<int_cur>(definition), reversed);
}

}  // namespace qel
