#include "kernel/blend_surfaces/src/slice_table.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kernel/base/values.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

// Where each quantity starts in a row. The last are the parameters of the contacts on their supports.
enum { centre_at = 0, reference_at = 3, contacts_at = 6, towards_at = 12, radii_at = 18, params_at = 20 };

constexpr int worth_a_step = 4;      // requests
constexpr double least_step = 1e-8;  // of the range
constexpr int deepest = 20;
constexpr int freely_halved = 10, freely_halved_torn = 4;  // times
constexpr int worth_another = 64;                          // requests
constexpr int most_fruitless = 2;
constexpr double outer_share = 0.125;  // of the range, for a step beyond it
constexpr int most_outer = 32;
// Of a step that is twice as long as the one that is used, whose own is 64 times smaller.
constexpr double greatest_error = 1e-10;
constexpr double noisy_share = 10.0;           // where halving gains no more
constexpr double greatest_param_error = 1e-7;  // of the support's range
constexpr double greatest_cubic_error = 1e-10;
constexpr double contact_error = 1e-12;  // a length, to which balls are solved for

long slices_interpolated = 0;

void put(double* at, QELvector const& v) {
  for (int i = 0; i < 3; ++i) at[i] = v[i];
}

QELvector vector_in(double const* at) { return {at[0], at[1], at[2]}; }

// What an error in a quantity counts for. The direction to a contact is known no better than the contact itself, which
// a tiny ball turns into a larger angle.
template <class Row>
double weight_of(int quantity, Row const& value) {
  if (quantity < towards_at || quantity >= radii_at) return 1.0;
  double const radius = std::abs(value[radii_at + (quantity - towards_at) / 3]);
  return std::min(1.0, greatest_error / contact_error * radius);
}

}  // namespace

slice_table::slice_table(QELinterval const& range, std::vector<double> const& joints, int level)
    : range_(range), joints_{range.start_pt()}, level_(level) {
  // Over a shorter step the rates would be lost in rounding.
  double const least = least_step * range.length();
  for (double const joint : joints) {
    if (joint > joints_.back() + least && joint < range.end_pt() - least) joints_.push_back(joint);
  }
  joints_.push_back(range.end_pt());
  for (std::size_t i = 1; i < joints_.size(); ++i) steps_.push_back(step_over(joints_[i - 1], joints_[i]));
}

slice_table::step slice_table::step_over(double from, double to) { return {0.5 * (from + to), 0.5 * (to - from)}; }

std::optional<v_bl_contacts> slice_table::slice_at(double v, solver const& solve) {
  // On a joint the sides differ.
  if (std::ranges::binary_search(joints_, v)) return std::nullopt;
  int at = first_step_at(v);
  if (at == none || ++steps_[at].requests < worth_a_step) return std::nullopt;
  while (steps_[at].what != state::fine) {
    if (steps_[at].what == state::hopeless || is_short_enough(steps_[at])) return std::nullopt;
    if (steps_[at].what == state::untried) {
      open(at, solve);
    } else {
      at = half_of(at, v < steps_[at].middle ? 0 : 1, solve);
    }
  }
  row found[orders];
  interpolate(steps_[at], v, found);
  ++slices_interpolated;
  return written(v, found);
}

// Where the slices end they bend ever more, and the search for a missing one is long. So that place is closed in on
// only as far as there is a demand.
bool slice_table::is_short_enough(step& within) {
  if (within.depth < (within.what == state::torn ? freely_halved_torn : freely_halved)) return false;
  return within.depth >= deepest || ++within.requests < worth_another;
}

int slice_table::first_step_at(double v) {
  if (joints_.front() < v && v < joints_.back())
    return static_cast<int>(std::ranges::upper_bound(joints_, v) - joints_.begin()) - 1;
  double const length = outer_share * range_.length();
  bool const below = v < range_.start_pt();
  double const away = below ? range_.start_pt() - v : v - range_.end_pt();
  if (!(away < most_outer * length)) return none;
  int const number = static_cast<int>(away / length);
  auto const [place, added] = outer_.try_emplace(below ? -1 - number : 1 + number, static_cast<int>(steps_.size()));
  if (added) {
    double const near = number * length, far = near + length;
    steps_.push_back(below ? step_over(range_.start_pt() - far, range_.start_pt() - near)
                           : step_over(range_.end_pt() + near, range_.end_pt() + far));
  }
  return place->second;
}

void slice_table::open(int which, solver const& solve) {
  step opened = steps_[which];
  // From the range outwards, as each ball leads to the next.
  int const inwards = opened.middle < range_.start_pt() ? 1 : -1;
  opened.what = state::coarse;
  opened.error = std::numeric_limits<double>::infinity();
  for (int const place : {inwards, 0, -inwards}) {
    int const found = add_node(opened.middle + place * opened.half, -place, solve);
    opened.nodes[1 + place] = found;
    if (found != none) continue;
    opened.what = state::torn;
    break;
  }
  if (opened.what == state::coarse && cubic_error(opened) <= greatest_cubic_error) opened.what = state::fine;
  steps_[which] = opened;
}

int slice_table::half_of(int whole, int which, solver const& solve) {
  if (int const known = steps_[whole].halves[which]; known != none) return known;
  step const parent = steps_[whole];
  step half = which == 0 ? step_over(parent.middle - parent.half, parent.middle)
                         : step_over(parent.middle, parent.middle + parent.half);
  half.depth = parent.depth + 1;
  if (parent.what == state::coarse) {
    half.what = state::hopeless;
    int const middle = add_node(half.middle, 0, solve);
    if (middle != none) {
      half.nodes[0] = parent.nodes[which];
      half.nodes[1] = middle;
      half.nodes[2] = parent.nodes[which + 1];
      half.error = quintic_error(parent, half.middle, nodes_[middle]);
      half.fruitless = half.error > 0.25 * parent.error ? parent.fruitless + 1 : 0;
      bool const only_noise_is_left = half.fruitless > most_fruitless && half.error <= noisy_share * greatest_error;
      if (half.error <= greatest_error || only_noise_is_left) {
        half.what = state::fine;
      } else if (half.fruitless <= most_fruitless) {
        half.what = state::coarse;
      }
    }
  }
  steps_.push_back(half);
  return steps_[whole].halves[which] = static_cast<int>(steps_.size()) - 1;
}

int slice_table::add_node(double v, int side, solver const& solve) {
  v_bl_contacts slice;
  slice.v = v;
  slice.level = 1;
  if (!solve(slice, side)) return none;
  if (!sample_) sample_ = slice;
  node& added = nodes_.emplace_back();
  auto const store = [&](int at, QELvector const& value, QELvector const& rate) {
    put(&added.value[at], value);
    put(&added.rate[at], rate);
  };
  store(centre_at, slice.spine.P.from_origin(), slice.spine.d[0]);
  store(reference_at, slice.reference.from_origin(), slice.along.is_zero() ? slice.spine.d[0] : slice.along);
  for (int const i : {0, 1}) {
    store(contacts_at + 3 * i, slice.contact[i].P.from_origin(), slice.contact[i].d[0]);
    store(towards_at + 3 * i, slice.towards[i][0], slice.towards[i][1]);
    added.value[radii_at + i] = slice.radius[i];
    added.rate[radii_at + i] = slice.radius_rate[i][0];
    double *const params = &added.value[params_at + 2 * i], *const rates = &added.rate[params_at + 2 * i];
    // Beside a curve lies a face, whose parameters are not known.
    if (slice.cvec[i].has_param()) {
      params[0] = slice.cvec[i].t();
      rates[0] = dot(slice.contact[i].d[0], slice.cvec[i].Pt()) / slice.cvec[i].Pt().len_sq();
    } else if (slice.svec[i].has_params()) {
      for (int const d : {u_direction, v_direction}) {
        params[d] = slice.svec[i].uv()[d];
        rates[d] = slice.uv_rate[i][d];
      }
    }
  }
  return static_cast<int>(nodes_.size()) - 1;
}

double slice_table::period(int quantity) const {
  if (quantity < params_at) return 0.0;
  int const side = (quantity - params_at) / 2, d = (quantity - params_at) % 2;
  if (sample_->cvec[side].has_param()) return d == 0 ? sample_->cvec[side].cu().natural_period() : 0.0;
  return sample_->svec[side].has_params() ? sample_->svec[side].sf().natural_period(d) : 0.0;
}

// The quintic through the three nodes with their rates, and its first three derivatives.
void slice_table::interpolate(step const& within, double v, row (&found)[orders]) const {
  double const h = within.half, s = (v - within.middle) / h;
  double const s2 = s * s, s3 = s2 * s, s4 = s3 * s, s5 = s4 * s;
  // Weights of the values at the ends, and of the three rates. Against rounding, values are taken from the middle one.
  double const weights[orders][5] = {
      {0.25 * (3 * s5 - 2 * s4 - 5 * s3 + 4 * s2), 0.25 * (-3 * s5 - 2 * s4 + 5 * s3 + 4 * s2),
       0.25 * (s5 - s4 - s3 + s2), s5 - 2 * s3 + s, 0.25 * (s5 + s4 - s3 - s2)},
      {0.25 * (15 * s4 - 8 * s3 - 15 * s2 + 8 * s), 0.25 * (-15 * s4 - 8 * s3 + 15 * s2 + 8 * s),
       0.25 * (5 * s4 - 4 * s3 - 3 * s2 + 2 * s), 5 * s4 - 6 * s2 + 1, 0.25 * (5 * s4 + 4 * s3 - 3 * s2 - 2 * s)},
      {0.25 * (60 * s3 - 24 * s2 - 30 * s + 8), 0.25 * (-60 * s3 - 24 * s2 + 30 * s + 8),
       0.25 * (20 * s3 - 12 * s2 - 6 * s + 2), 20 * s3 - 12 * s, 0.25 * (20 * s3 + 12 * s2 - 6 * s - 2)},
      {0.25 * (180 * s2 - 48 * s - 30), 0.25 * (-180 * s2 - 48 * s + 30), 0.25 * (60 * s2 - 24 * s - 6), 60 * s2 - 12,
       0.25 * (60 * s2 + 24 * s - 6)}};
  node const &from = nodes_[within.nodes[0]], &middle = nodes_[within.nodes[1]], &to = nodes_[within.nodes[2]];
  for (int q = 0; q < quantities; ++q) {
    double const turn = period(q);
    double const before = nearest_periodic(from.value[q] - middle.value[q], turn, 0.0);
    double const after = nearest_periodic(to.value[q] - middle.value[q], turn, 0.0);
    double scale = 1.0;
    for (int order = 0; order < orders; ++order, scale /= h) {
      double const* const w = weights[order];
      found[order][q] = scale * (w[0] * before + w[1] * after +
                                 h * (w[2] * from.rate[q] + w[3] * middle.rate[q] + w[4] * to.rate[q]));
    }
    found[0][q] += middle.value[q];
  }
}

// How far a cubic from end to end is off in the middle. Where that is so good, the quintic is as good as exact.
double slice_table::cubic_error(step const& over) const {
  node const &from = nodes_[over.nodes[0]], &middle = nodes_[over.nodes[1]], &to = nodes_[over.nodes[2]];
  double worst = 0.0;
  for (int q = 0; q < params_at; ++q) {
    double const value = 0.5 * (from.value[q] + to.value[q]) + 0.25 * over.half * (from.rate[q] - to.rate[q]);
    double const rate = 0.75 / over.half * (to.value[q] - from.value[q]) - 0.25 * (from.rate[q] + to.rate[q]);
    double const off = std::max(std::abs(value - middle.value[q]), 0.1 * over.half * std::abs(rate - middle.rate[q]));
    worst = std::max(worst, weight_of(q, middle.value) * off);
  }
  return worst;
}

double slice_table::quintic_error(step const& over, double v, node const& exact) const {
  constexpr double rate_share = 0.01;  // An error that changes sign there shows only in the rate.
  row guess[orders];
  interpolate(over, v, guess);
  double worst = 0.0;
  for (int q = 0; q < params_at; ++q) {
    double const off = std::max(std::abs(guess[0][q] - exact.value[q]),
                                rate_share * over.half * std::abs(guess[1][q] - exact.rate[q]));
    worst = std::max(worst, weight_of(q, exact.value) * off);
  }
  for (int q = params_at; q < quantities; ++q) {
    SVEC const& foot = sample_->svec[(q - params_at) / 2];
    if (!foot.has_params() || !foot.sf().parametric()) continue;
    double const off = std::abs(nearest_periodic(guess[0][q] - exact.value[q], period(q), 0.0));
    double const allowed = greatest_param_error * foot.sf().natural_range((q - params_at) % 2).length();
    worst = std::max(worst, greatest_error * off / allowed);
  }
  return worst;
}

v_bl_contacts slice_table::written(double v, row const (&found)[orders]) const {
  v_bl_contacts slice = *sample_;
  slice.v = v;
  slice.level = level_;
  auto const write = [&](int at, pt_derivs& point) {
    point = {QELposition(vector_in(&found[0][at])),
             {vector_in(&found[1][at]), vector_in(&found[2][at]), vector_in(&found[3][at])}};
  };
  write(centre_at, slice.spine);
  slice.normal = normalise(slice.spine.d[0]);
  slice.reference = QELposition(vector_in(&found[0][reference_at]));
  if (!slice.along.is_zero()) slice.along = vector_in(&found[1][reference_at]);
  for (int const i : {0, 1}) {
    write(contacts_at + 3 * i, slice.contact[i]);
    for (int order = 0; order < 3; ++order) slice.towards[i][order] = vector_in(&found[order][towards_at + 3 * i]);
    slice.radius[i] = found[0][radii_at + i];
    for (int const order : {1, 2, 3}) slice.radius_rate[i][order - 1] = found[order][radii_at + i];
    int const params = params_at + 2 * i;
    if (slice.cvec[i].has_param()) {
      slice.cvec[i].overwrite(found[0][params]);
    } else if (slice.svec[i].has_params()) {
      // An analytic surface tells better itself, and its rates may be missing.
      surface const& on = slice.svec[i].sf();
      QELpar_pos const uv(found[0][params], found[0][params + 1]);
      slice.svec[i].overwrite(on.parametric() ? uv : on.param(slice.contact[i].P, uv));
      slice.uv_rate[i] = QELpar_vec(found[1][params], found[1][params + 1]);
    }
  }
  return slice;
}

long interpolated_slices() { return slices_interpolated; }

}  // namespace qel
