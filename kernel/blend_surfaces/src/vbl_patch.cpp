// Evaluating, moving and saving an n-sided patch. It is made in vbl_spanning.cpp.
#include "kernel/blend_surfaces/src/vbl_patch.hpp"

#include <bit>

#include "kernel/base/maths.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/src/vbl_fan.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"

namespace qel {

namespace {

constexpr double range_margin = 0.05;
constexpr double levelling = 0.25;      // how far beyond its ends a ribbon goes on changing, in s
// Compared, squared, with a remoteness, which near a side is a squared distance: the limit there
// is 4e-12.
constexpr double corner_radius = 2e-6;  // within which the weights of two sides are lost in rounding
// Seven halvings leave pieces 1/128 of a side long, so a ribbon has at most 128 of them. `restore`
// relies on the same limit.
constexpr int max_ribbon_depth = 7;
// Ring k has k + 1 marks per side, so with the centre there are 1 + 9 * sides landmarks: 46 for
// five sides.
constexpr int landmark_rings = 3;

using real_jet = domain_jet<double>;
using row = vbl_ribbon::row;

row operator+(row const& a, row const& b) { return {a.offset + b.offset, a.slope + b.slope}; }
row operator*(double scale, row const& a) { return {scale * a.offset, scale * a.slope}; }

// A polynomial and its first Order derivatives, the second halved. Rows are taken as plain numbers, and the loops are
// written out, so that the sums stay in vector registers: this is where the time of a patch goes.
template <int Order>
std::array<row, 3> horner(std::array<row, vbl_ribbon::degree + 1> const& terms, double x) {
  // Two vectors of three numbers each. The bit casts compile only while a row is exactly that
  // large.
  constexpr int width = 6;
  using numbers = std::array<double, width>;
  numbers value = std::bit_cast<numbers>(terms.back()), first{}, second{};
  for (int i = vbl_ribbon::degree - 1; i >= 0; --i) {
    auto const term = std::bit_cast<numbers>(terms[i]);
#pragma GCC unroll 6
    // The highest derivative goes first, because each line needs the lower one as it stood before
    // this step. For x * x this ends with value x * x, first 2x and second 1, half the true second
    // derivative.
    for (int c = 0; c < width; ++c) {
      if (Order > 1) second[c] = x * second[c] + first[c];
      if (Order > 0) first[c] = x * first[c] + value[c];
      value[c] = x * value[c] + term[c];
    }
  }
  return {std::bit_cast<row>(value), std::bit_cast<row>(first), std::bit_cast<row>(second)};
}

// The product rule on jets laid out as value, u, v, uu, uv, vv. It adds to `sum`, which must start
// at zero if the product alone is wanted, and entries above `order` are left as they were.
template <class Value>
void add_product(real_jet const& a, domain_jet<Value> const& b, int order, domain_jet<Value>& sum) {
  sum[0] += a[0] * b[0];
  if (order < 1) return;
  sum[1] += a[1] * b[0] + a[0] * b[1];
  sum[2] += a[2] * b[0] + a[0] * b[2];
  if (order < 2) return;
  sum[3] += a[3] * b[0] + 2.0 * a[1] * b[1] + a[0] * b[3];
  sum[4] += a[4] * b[0] + a[1] * b[2] + a[2] * b[1] + a[0] * b[4];
  sum[5] += a[5] * b[0] + 2.0 * a[2] * b[2] + a[0] * b[5];
}

// From 1/a the second derivative is 2 a_u a_u / a^3 - a_uu / a^2, and likewise for the others. The
// value must not be zero; `add_ribbons` passes over sides that are too near before it comes here.
real_jet reciprocal(real_jet const& a) {
  double const r = 1.0 / a[0];
  double const u = a[1] * r;
  double const v = a[2] * r;
  return {r, -r * u, -r * v, r * (2.0 * u * u - a[3] * r), r * (2.0 * u * v - a[4] * r), r * (2.0 * v * v - a[5] * r)};
}

// Coordinates along one side, and away from it into the domain.
struct side_coordinates {
  // At the centre s is 0.5 and d is 1. On the line of the side, at distance one from the centre, d
  // is 0.
  side_coordinates(vbl_domain const& domain, int side, QELpar_pos const& uv)
      : ds(domain.forward(side) / domain.side_length()),
        dd(-domain.outward(side)),
        s(0.5 + dot(uv - QELpar_pos(), ds)),
        d(1.0 + dot(uv - QELpar_pos(), dd)) {}

  // From derivatives in s and d, listed in the same order.
  template <class Value>
  domain_jet<Value> in_uv(domain_jet<Value> const& f, int order) const {
    // Both coordinates are linear in u and v, so the chain rule has no terms from their own second
    // derivatives. Entries above `order` come out as zero.
    auto const first = [&](int i) { return order > 0 ? ds[i] * f[1] + dd[i] * f[2] : Value(); };
    auto const second = [&](int i, int j) {
      return order > 1 ? ds[i] * ds[j] * f[3] + (ds[i] * dd[j] + ds[j] * dd[i]) * f[4] + dd[i] * dd[j] * f[5] : Value();
    };
    return {f[0], first(0), first(1), second(0, 0), second(0, 1), second(1, 1)};
  }

  // Like a squared distance. It vanishes on the side only, not on the rest of its line, which others cross.
  real_jet remoteness(int order) const {
    // Beside the side itself this is d * d. Past an end the fourth power joins in, whose first two
    // derivatives start from zero, so the weights stay smooth there. At s = 1.5 and d = 0 it gives
    // 4 * 0.5^4 = 0.25.
    double const beyond = s - std::clamp(s, 0.0, 1.0);
    double const square = beyond * beyond;
    return in_uv<double>({d * d + 4.0 * square * square, 16.0 * square * beyond, 2.0 * d, 48.0 * square, 0.0, 2.0},
                         order);
  }

  // The slope of a ribbon fades away from its side.
  domain_jet<QELvector> ribbon(vbl_ribbon const& along, int order) const {
    // The slope is multiplied by d / (1 + 4 d^2), followed here by its two derivatives. On the
    // side that is 0 with derivative 1, so the ribbon has exactly its offset and slope there. It
    // peaks at 0.25 for d = 0.5 and is down to 0.2 at the centre.
    double const fade = 1.0 / (1.0 + 4.0 * d * d);
    double const reach[] = {d * fade, (1.0 - 4.0 * d * d) * fade * fade,
                            d * (32.0 * d * d - 24.0) * fade * fade * fade};
    std::array<row, 3> const r = along.evaluate(s, order);
    return in_uv<QELvector>(
        {r[0].offset + reach[0] * r[0].slope, r[1].offset + reach[0] * r[1].slope, reach[1] * r[0].slope,
         r[2].offset + reach[0] * r[2].slope, reach[1] * r[1].slope, reach[2] * r[0].slope},
        order);
  }

  QELpar_vec ds, dd;
  double s, d;
};

// Through the extrema of a Chebyshev polynomial, which take in both ends: by divided differences, multiplied out.
vbl_ribbon::piece interpolate_piece(std::function<row(double)> const& exact, double from, double to) {
  constexpr int degree = vbl_ribbon::degree;
  vbl_ribbon::piece piece{from, to, {}};
  auto& terms = piece.terms;
  double x[degree + 1];
  // The nodes rise from -1 to 1, so `exact` is met at both ends and adjoining pieces agree there
  // up to rounding.
  for (int i = 0; i <= degree; ++i) {
    x[i] = -std::cos(QEL_PI * i / degree);
    terms[i] = exact(QELinterval(from, to).interpolate(0.5 * (x[i] + 1.0)));
  }
  // Running i downwards keeps terms[i - 1] at the previous level of differences until it has been
  // used.
  for (int k = 1; k <= degree; ++k) {
    for (int i = degree; i >= k; --i) terms[i] = (1.0 / (x[i] - x[i - k])) * (terms[i] + -1.0 * terms[i - 1]);
  }
  // Turns Newton's form into plain powers of x, in place. Here i must run upwards, since each term
  // needs the next one from before this round.
  for (int k = degree - 1; k >= 0; --k) {
    for (int i = k; i < degree; ++i) terms[i] = terms[i] + -x[k] * terms[i + 1];
  }
  return piece;
}

// Halves the interval until the polynomial fits. The left half is appended before the right, which
// gives the ascending order that `vbl_ribbon::evaluate` searches by. At the greatest depth a piece
// is taken whether it fits or not.
void fit_pieces(std::function<row(double)> const& exact, double from, double to, double tolerance, int depth,
                std::vector<vbl_ribbon::piece>& pieces) {
  constexpr double slope_slack = 10.0;
  vbl_ribbon::piece const piece = interpolate_piece(exact, from, to);
  auto const misses = [&](double x) {
    row const error = piece.at(x) + -1.0 * exact(interpolate(0.5 * (x + 1.0), from, to));
    return error.offset.len() > tolerance || error.slope.len() > slope_slack * tolerance;
  };
  if (depth == max_ribbon_depth || std::ranges::none_of(std::array{0.0, -0.54, 0.54, -0.91, 0.91}, misses)) {
    pieces.push_back(piece);
    return;
  }
  fit_pieces(exact, from, 0.5 * (from + to), tolerance, depth + 1, pieces);
  fit_pieces(exact, 0.5 * (from + to), to, tolerance, depth + 1, pieces);
}

}  // namespace

// A regular polygon round the unit circle, its sides numbered by the angle of their outward
// normals. Four sides give a length of 2 * tan(45 degrees) = 2, the square from -1 to 1.
vbl_domain::vbl_domain(int sides) : side_length_(2.0 * std::tan(QEL_PI / sides)) {
  for (int i = 0; i < sides; ++i)
    outward_.emplace_back(std::cos(QEL_TWO_PI * i / sides), std::sin(QEL_TWO_PI * i / sides));
}

QELpar_box vbl_domain::range() const {
  QELpar_box box;
  for (int side = 0; side < sides(); ++side) box |= on_side(side, 0.0);
  return {enlarge_interval(box.u_range(), range_margin), enlarge_interval(box.v_range(), range_margin)};
}

// Horner's scheme in v nested in one in u. The terms are read from the back, so they must be
// stored by rising power of u and, within that, by rising power of v.
domain_jet<QELvector> vbl_plate::evaluate(QELpar_pos const& uv, int order) const {
  domain_jet<QELvector> f{};
  QELvector const* term = terms.data() + term_count;
  for (int i = degree; i >= 0; --i) {
    QELvector in_v[3];
    for (int j = degree - i; j >= 0; --j) {
      if (order > 1) in_v[2] = uv.v * in_v[2] + in_v[1];
      if (order > 0) in_v[1] = uv.v * in_v[1] + in_v[0];
      in_v[0] = uv.v * in_v[0] + *--term;
    }
    // Derivatives are updated before what they are made from. Those in u are kept in full, hence 2
    // * f[1], while in_v[2] is half a second derivative and is doubled here.
    if (order > 1) {
      f[3] = uv.u * f[3] + 2.0 * f[1];
      f[4] = uv.u * f[4] + f[2];
      f[5] = uv.u * f[5] + 2.0 * in_v[2];
    }
    f[1] = uv.u * f[1] + f[0];
    f[2] = uv.u * f[2] + in_v[1];
    f[0] = uv.u * f[0] + in_v[0];
  }
  return f;
}

// Here x is the piece's own coordinate, from -1 to 1, not s.
row vbl_ribbon::piece::at(double x) const { return horner<0>(terms, x)[0]; }

vbl_ribbon vbl_ribbon::fit(std::function<row(double)> const& exact, double tolerance) {
  vbl_ribbon ribbon;
  fit_pieces(exact, 0.0, 1.0, tolerance, 0, ribbon.pieces);
  return ribbon;
}

std::array<row, 3> vbl_ribbon::evaluate(double s, int order) const {
  // Beyond its ends a ribbon is continued from the nearest end, so the piece is sought for the
  // clamped s. The search leaves out the last piece, which is therefore the answer when no other
  // fits; there must be at least one. At a joint the earlier piece is taken.
  double const inside = std::clamp(s, 0.0, 1.0);
  piece const& here =
      *std::partition_point(pieces.begin(), pieces.end() - 1, [&](piece const& p) { return p.to < inside; });
  // For a piece from 0.25 to 0.5, s = 0.3 gives a scale of 8 and x = -0.6.
  double const scale = 2.0 / (here.to - here.from);
  double const x = (inside - here.from) * scale - 1.0;
  if (order == 0 && s == inside) return {here.at(x)};

  // Past an end the second derivative is needed even for the value alone, as the continuation is
  // built from it.
  auto [value, first, second] = order < 2 && s == inside ? horner<1>(here.terms, x) : horner<2>(here.terms, x);
  first = scale * first;
  second = 2.0 * scale * scale * second;
  if (s == inside) return {value, first, second};

  // The end's quadratic is followed by a step that tends to 0.25 but does not pass it: at s = 1.25
  // it is 0.25 * tanh(1), about 0.19. At the end itself the step is 0 and its rate 1, so value and
  // both derivatives join up.
  double const share = std::tanh((s - inside) / levelling);
  double const step = levelling * share;
  double const rate = 1.0 - share * share;
  row const slope = first + step * second;
  return {value + step * (first + 0.5 * step * second), rate * slope,
          rate * rate * second + (-2.0 * share * rate / levelling) * slope};
}

// Members are initialised in the order of their declaration, so `domain_` must be declared before
// `ribbons_`, which empties the argument.
vbl_patch::vbl_patch(QELposition const& origin, vbl_plate const& plate, std::vector<vbl_ribbon> ribbons, form kind)
    : domain_(static_cast<int>(ribbons.size())),
      origin_(origin),
      plate_(plate),
      ribbons_(std::move(ribbons)),
      form_(kind) {
  // The creases must exist before the landmarks are made, since evaluating a fan uses them.
  if (form_ == fan) creases_ = fan_creases(domain_, ribbons_);
  landmarks_.push_back({QELpar_pos(), evaluate(QELpar_pos(), 0, nullptr)});
  for (int side = 0; side < sides(); ++side) {
    for (int ring = 1; ring <= landmark_rings; ++ring) {
      for (int i = 0; i <= ring; ++i) {
        QELpar_pos const rim = domain_.on_side(side, (i + 0.5) / (ring + 1.0));
        // The rings lie at about 0.28, 0.62 and 0.95 of the way out, so no landmark is on the rim.
        QELpar_pos const uv = interpolate((ring - 0.15) / landmark_rings, QELpar_pos(), rim);
        landmarks_.push_back({uv, evaluate(uv, 0, nullptr)});
      }
    }
  }
}

// The weights are taken relative to that of the nearest side, which keeps them finite on it.
void vbl_patch::add_ribbons(QELpar_pos const& uv, int order, domain_jet<QELvector>& sum) const {
  // Room for `max_sides` only; a patch must not have more.
  real_jet remoteness[VBL_SURF::max_sides];
  int nearest = 0;
  for (int side = 0; side < sides(); ++side) {
    remoteness[side] = side_coordinates(domain_, side, uv).remoteness(order);
    if (remoteness[side][0] < remoteness[nearest][0]) nearest = side;
  }
  // The result is own + sum(w * (ribbon - own)) / (1 + sum(w)), where w is the nearest remoteness
  // over that of the other side. On a side the nearest remoteness and its first derivatives are
  // zero, so position and slope there come from that side's ribbon alone.
  domain_jet<QELvector> const own = side_coordinates(domain_, nearest, uv).ribbon(ribbons_[nearest], order);
  int const count = 1 + derivatives_up_to(order);
  real_jet total{1.0};
  domain_jet<QELvector> others{};
  for (int side = 0; side < sides(); ++side) {
    // At a corner two sides are both at zero remoteness and their ratio means nothing. The nearest
    // then stands for both, which relies on their ribbons agreeing there.
    if (side == nearest || remoteness[side][0] < corner_radius * corner_radius) continue;
    real_jet weight{};
    add_product(reciprocal(remoteness[side]), remoteness[nearest], order, weight);
    domain_jet<QELvector> difference = side_coordinates(domain_, side, uv).ribbon(ribbons_[side], order);
#pragma GCC unroll 6
    for (int i = 0; i < count; ++i) {
      total[i] += weight[i];
      difference[i] -= own[i];
    }
    add_product(weight, difference, order, others);
  }
  for (int i = 0; i < count; ++i) sum[i] += own[i];
  add_product(reciprocal(total), others, order, sum);
}

// Everything is inlined so that the tests of the order, and the terms that it does not need, fall away.
template <int Order>
[[gnu::flatten]] QELposition vbl_patch::evaluate_to(QELpar_pos const& uv, QELvector* derivatives) const {
  domain_jet<QELvector> sum = plate_.evaluate(uv, Order);
  if (form_ == fan) {
    add_fan(domain_, ribbons_, creases_, uv, Order, sum);
  } else {
    add_ribbons(uv, Order, sum);
  }
  // Written as u, v, uu, uv, vv. The origin is a constant, so it enters the position only.
  std::copy_n(sum.begin() + 1, derivatives_up_to(Order), derivatives);
  return origin_ + sum[0];
}

// Any order other than 0 or 1 is taken as 2, for which `derivatives` needs room for five vectors.
QELposition vbl_patch::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives) const {
  if (order == 0) return evaluate_to<0>(uv, derivatives);
  return order == 1 ? evaluate_to<1>(uv, derivatives) : evaluate_to<2>(uv, derivatives);
}

std::array<QELpar_pos, 3> vbl_patch::nearest_landmarks(QELposition const& point, QELpar_box const& within) const {
  // False sorts before true, so marks for which `within >> uv` holds come first however far they
  // are. The others only fill up when there are fewer than three of these.
  auto const rank = [&](landmark const& mark) {
    return std::pair(!(within >> mark.uv), distance_sq(mark.point, point));
  };
  std::array<landmark, 3> nearest;
  std::ranges::partial_sort_copy(landmarks_, nearest, {}, rank, rank);
  return {nearest[0].uv, nearest[1].uv, nearest[2].uv};
}

// Spanned by the landmarks alone, which stop short of the rim, so parts of the patch may stick out
// of it.
QELbox vbl_patch::rough_box() const {
  QELbox box;
  for (landmark const& mark : landmarks_) box |= mark.point;
  return box;
}

// The patch is linear in its coefficients, so moving these moves the surface, and creases and
// landmarks need not be worked out again. Parameters, such as the limits of the pieces, stay. A
// new member that holds points or vectors must be moved here too.
vbl_patch vbl_patch::transformed(QELtransf const& transf) const {
  vbl_patch moved = *this;
  moved.origin_ *= transf;
  for (QELvector& term : moved.plate_.terms) term *= transf;
  for (vbl_ribbon& ribbon : moved.ribbons_) {
    for (vbl_ribbon::piece& piece : ribbon.pieces) {
      for (row& term : piece.terms) term = {term.offset * transf, term.slope * transf};
    }
  }
  for (row& crease : moved.creases_) crease = {crease.offset * transf, crease.slope * transf};
  for (landmark& mark : moved.landmarks_) mark.point *= transf;
  return moved;
}

std::size_t vbl_patch::size() const {
  std::size_t bytes = sizeof(*this) + landmarks_.size() * sizeof(landmark);
  for (vbl_ribbon const& ribbon : ribbons_) bytes += sizeof(ribbon) + ribbon.pieces.size() * sizeof(vbl_ribbon::piece);
  return bytes;
}

// `restore` must read in exactly this order. A piece's start is left out, being the end of the one
// before, and so are creases and landmarks, which the constructor makes anew.
void vbl_patch::save() const {
  write_int(sides());
  write_int(form_);
  write_position(origin_);
  for (QELvector const& term : plate_.terms) write_vector(term);
  for (vbl_ribbon const& ribbon : ribbons_) {
    write_int(static_cast<int>(ribbon.pieces.size()));
    for (vbl_ribbon::piece const& piece : ribbon.pieces) {
      write_newline();
      write_real(piece.to);
      for (row const& term : piece.terms) {
        write_vector(term.offset);
        write_vector(term.slope);
      }
    }
  }
}

vbl_patch vbl_patch::restore() {
  std::vector<vbl_ribbon> ribbons(read_int(3, VBL_SURF::max_sides));
  form const kind = static_cast<form>(read_int(blended, fan));
  QELposition const origin = read_position();
  vbl_plate plate;
  for (QELvector& term : plate.terms) term = read_vector();
  for (vbl_ribbon& ribbon : ribbons) {
    ribbon.pieces.resize(read_int(1, 1 << max_ribbon_depth));
    double reached = 0.0;
    for (vbl_ribbon::piece& piece : ribbon.pieces) {
      piece.from = reached;
      piece.to = reached = read_real();
      // Each piece must have a positive length, because `evaluate` divides by it.
      if (piece.to <= piece.from) restore_failed("the pieces of a vertex blend's side are out of order");
      // Braces fix the order of the two reads: offset, then slope, as saved.
      for (row& term : piece.terms) term = {read_vector(), read_vector()};
    }
    // An exact comparison will do, since fitting hands the end 1.0 down to the last piece
    // unchanged.
    if (reached != 1.0) restore_failed("a side of a vertex blend is incomplete");
  }
  return vbl_patch(origin, plate, std::move(ribbons), kind);
}

}  // namespace qel
