/*
 * Fits several curves, and their parameter curves on surfaces, as Hermite splines over one common
 * set of knots. The caller fills in points with set_curve_data and set_surface_data and then calls
 * fit, whose fitter walks the points, spaces them by the length of the first curve, and halves
 * spans where true_point disagrees with the spline's middle. The nodes it gathers become curves_,
 * pcurs_ and achieved_, which the obj_ and par_ functions report. par_int_interp and
 * proj_int_interp give the base no points and work from their own curve instead.
 */
#include "kernel/geometry/curve_interp.hpp"

#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

// Hermite interpolation of all the curves at once, halving spans whose middles are off the true curves.
class curve_interp::fitter {
 public:
  fitter(curve_interp& interp, opt_ref<QELbox const> region) : interp_(interp), region_(region) {}

  void run() {
    std::vector<point_data> const& points = interp_.points_;
    interp_.achieved_.assign(points.front().curves.size(), 0.0);
    nodes_.push_back(node_at(0.0, points.front()));
    for (std::size_t i = 1; i < points.size(); ++i) go_to(points[i]);
    // A periodic fit ends on its first point again, so that both ends share position and tangent.
    if (interp_.periodic_) go_to(once_round(points.front()));
    if (nodes_.size() < 2) sys_error(CURVE_FIT_FAILED);
    assemble();
  }

 private:
  struct node {
    double t;
    std::vector<QELposition> positions;
    std::vector<QELvector> velocities;
    std::vector<QELpar_pos> uvs;
    std::vector<QELpar_vec> uv_rates;
  };

  bool has_parameters(std::size_t s) const { return interp_.has_parameters_[s]; }

  point_data once_round(point_data point) const {
    for (std::size_t s = 0; s < point.surfaces.size(); ++s) {
      for (int d = 0; d < 2 && has_parameters(s); ++d) {
        double& value = point.surfaces[s].uv[d];
        // The first point's parameters must continue from the last node instead of jumping back:
        // with period 2 pi, a last u of 6.1 turns a first u of 0.1 into 6.38.
        value = nearest_periodic(value, interp_.surfaces_[s]->natural_period(d), nodes_.back().uvs[s][d]);
      }
    }
    return point;
  }

  node node_at(double t, point_data const& point) const {
    node made{t, {}, {}, {}, {}};
    // The first curve is given unit speed and the others keep their ratio to it, so tangent
    // lengths 2 and 3 become speeds 1 and 1.5.
    double const unit = point.curves.front().tangent_length > 0.0 ? point.curves.front().tangent_length : 1.0;
    for (point_data::on_curve const& each : point.curves) {
      made.positions.push_back(each.position);
      made.velocities.push_back(each.tangent_length / unit * each.tangent);
    }
    for (std::size_t s = 0; s < point.surfaces.size(); ++s) {
      auto [uv, rate] = point.surfaces[s];
      if (has_parameters(s)) {
        // Surfaces are matched with curves from the back. With three curves and two surfaces, the
        // surfaces go with the second and third curves; a surface with no partner uses the first
        // curve.
        std::size_t const from_last = point.surfaces.size() - s;
        QELvector const& velocity =
            made.velocities[from_last <= point.curves.size() ? point.curves.size() - from_last : 0];
        surface_derivs const derivs = interp_.surfaces_[s]->eval_derivs(uv, 1);
        double const speed = (rate.du * derivs.Su() + rate.dv * derivs.Sv()).len();
        // The given rate supplies only a direction, scaled until the path on the surface moves as
        // fast as its curve. A zero rate gives no direction, so it is derived from the curve's
        // velocity.
        rate = speed > 0.0 ? rate * (velocity.len() / speed) : interp_.surfaces_[s]->param_dir(velocity, uv);
      }
      made.uvs.push_back(uv);
      made.uv_rates.push_back(rate);
    }
    return made;
  }

  void go_to(point_data const& point) {
    node const& last = nodes_.back();
    double const chord = distance(last.positions.front(), point.curves.front().position);
    // Coinciding points are dropped, as a span of no length cannot be interpolated; run reports
    // failure if fewer than two nodes remain.
    if (chord <= QELresabs) return;
    double const turn_sq = (point.curves.front().tangent - last.velocities.front()).len_sq();
    // This approximates arc length: an arc turning by a small angle is longer than its chord by
    // about angle squared / 24. On a unit circle an angle of 0.5 has chord 0.4948 and gives
    // 0.4999.
    add(node_at(last.t + chord * (1.0 + turn_sq / 24.0), point), 0);
  }

  static point_data estimate_middle(node const& a, node const& b) {
    double const h = b.t - a.t;
    point_data middle;
    for (std::size_t c = 0; c < a.positions.size(); ++c) {
      QELvector const chord = b.positions[c] - a.positions[c];
      // These are the middle velocity and position of the cubic Hermite span. Ends at 0 and 1 with
      // h = 1 and both velocities 1 give position 0.5 and velocity 1.5 - 0.5 = 1.
      QELvector const velocity = 1.5 / h * chord - 0.25 * (a.velocities[c] + b.velocities[c]);
      middle.curves.push_back({a.positions[c] + 0.5 * chord + 0.125 * h * (a.velocities[c] - b.velocities[c]),
                               normalise(velocity), velocity.len()});
    }
    for (std::size_t s = 0; s < a.uvs.size(); ++s) {
      QELpar_vec const chord = b.uvs[s] - a.uvs[s];
      middle.surfaces.push_back({a.uvs[s] + 0.5 * chord + 0.125 * h * (a.uv_rates[s] - b.uv_rates[s]),
                                 1.5 / h * chord - 0.25 * (a.uv_rates[s] + b.uv_rates[s])});
    }
    return middle;
  }

  void add(node const& next, int depth) {
    constexpr int max_depth = 10;
    node const& last = nodes_.back();
    QELbox const span = enlarge_box(QELbox(last.positions.front(), next.positions.front()), 0.25 * (next.t - last.t));
    // Spans whose box misses a given region are accepted without a check and leave achieved_
    // untouched.
    if (!region_ || region_->empty() || (*region_ && span)) {
      point_data const estimate = estimate_middle(last, next);
      point_data exact = estimate;
      // The estimate is the starting point that true_point may correct in place. The base version
      // leaves it alone, so the error is 0 and the given points are simply interpolated.
      interp_.true_point(0.1 * QELresabs, exact);
      auto const error = [&](std::size_t c) { return distance(estimate.curves[c].position, exact.curves[c].position); };
      bool close = true;
      for (std::size_t c = 0; c < exact.curves.size(); ++c) close = close && error(c) <= interp_.fitol_;
      if (!close && depth < max_depth) {
        // The middle goes in before the far end to keep the nodes in order of t. The nested call
        // may move nodes_, so last must not be used after it. At depth 10 a span is accepted
        // whatever its error, which achieved_ then records.
        add(node_at(0.5 * (last.t + next.t), exact), depth + 1);
        return add(next, depth + 1);
      }
      for (std::size_t c = 0; c < exact.curves.size(); ++c) {
        interp_.achieved_[c] = std::max(interp_.achieved_[c], error(c));
      }
    }
    nodes_.push_back(next);
  }

  template <class Value>
  std::vector<Value> column(std::vector<Value> node::*field, std::size_t index) const {
    std::vector<Value> values;
    for (node const& each : nodes_) values.push_back((each.*field)[index]);
    return values;
  }

  void assemble() {
    std::vector<double> params;
    for (node const& each : nodes_) params.push_back(each.t);
    for (std::size_t c = 0; c < interp_.curves_.size(); ++c) {
      interp_.curves_[c] = bs3_curve_hermite_interp(column(&node::positions, c), column(&node::velocities, c), params);
      interp_.curves_[c]->set_form(interp_.periodic_ ? PERIODIC : CLOSURE_UNSET);
    }
    for (std::size_t s = 0; s < interp_.pcurs_.size(); ++s) {
      if (!has_parameters(s)) continue;
      interp_.pcurs_[s] = bs2_curve_hermite_interp(column(&node::uvs, s), column(&node::uv_rates, s), params);
      if (interp_.periodic_) interp_.pcurs_[s]->set_form(PERIODIC);
    }
  }

  curve_interp& interp_;
  opt_ref<QELbox const> region_;
  std::vector<node> nodes_;
};

// A negative point count asks for a periodic fit through that many points, and a tolerance that is
// not positive becomes QELresfit.
curve_interp::curve_interp(int point_count, double fitol, int curve_count, int surface_count)
    : points_(std::abs(point_count),
              {std::vector<point_data::on_curve>(curve_count), std::vector<point_data::on_surface>(surface_count)}),
      periodic_(point_count < 0),
      fitol_(fitol > 0.0 ? fitol : QELresfit),
      surfaces_(surface_count),
      has_parameters_(surface_count),
      curves_(curve_count),
      achieved_(curve_count),
      pcurs_(surface_count) {}

curve_interp::~curve_interp() = default;

void curve_interp::set_curve_data(int curve_index, QELposition const* positions, QELvector const* tangents) {
  for (std::size_t i = 0; i < points_.size(); ++i) {
    points_[i].curves.at(curve_index) = {positions[i], normalise(tangents[i]), tangents[i].len()};
  }
}

void curve_interp::set_surface_data(int surface_index, surface const& on, QELpar_pos const* uvs,
                                    QELpar_vec const* derivatives) {
  // Only the address is kept, so the surface must outlive the fit. Without uvs no parameter curve
  // is made; without derivatives the rates are zero and node_at works them out.
  surfaces_.at(surface_index) = &on;
  has_parameters_[surface_index] = uvs != nullptr;
  for (std::size_t i = 0; uvs && i < points_.size(); ++i) {
    points_[i].surfaces[surface_index] = {uvs[i], derivatives ? derivatives[i] : QELpar_vec()};
  }
}

void curve_interp::true_point(double, point_data&) const {}

void curve_interp::fit(opt_ref<QELbox const> region) {
  if (points_.size() < 2 || curves_.empty()) sys_error(CURVE_FIT_FAILED);
  fitter(*this, region).run();
}

bs3_curve_ptr curve_interp::obj_bs(int curve_index) const { return bs3_curve_copy(curves_.at(curve_index).get()); }
// The reported tolerance is never tighter than the one asked for, and grows when halving ran out
// first.
double curve_interp::obj_fitol(int curve_index) const { return std::max(fitol_, achieved_.at(curve_index)); }
bs2_curve_ptr curve_interp::par_bs(int surface_index) const { return bs2_curve_copy(pcurs_.at(surface_index).get()); }

par_int_interp::par_int_interp(pcurve const& path, QELinterval const& range) : curve_interp(0, 0.0, 0, 0), path_(path) {
  // The trimming must precede make_int_cur, which copies the spline as path_ holds it.
  path_.trim(range);
}

use_handle<int_cur> par_int_interp::make_int_cur() {
  return new par_int_cur(path_.surf(), bs2_curve_copy(path_.cur()));
}

proj_int_interp::proj_int_interp(curve const& projected, QELinterval const& range, surface const& target,
                                 opt_ref<QELpar_pos const> start_guess)
    : curve_interp(0, 0.0, 0, 0), projection_(new proj_int_cur(projected, range, target, start_guess)) {}

}  // namespace qel
