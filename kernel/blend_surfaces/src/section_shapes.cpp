/*
 * Makes the cross-sections of a blend that are not plain arcs: lines, conics, weighted cubics and
 * chamfers with rounded corners. A section_frame turns a slice into jets, values with two
 * derivatives along the blend, and the makers place control points or arcs from its contacts and
 * outward directions. Single shapes become one rational Bezier curve; a rounded chamfer becomes a
 * chain of arcs and a line, which must be finished before it is evaluated. Where the two
 * directions are nearly parallel, the conic and the cubic fall back to a line.
 */
#include "kernel/blend_surfaces/src/section_shapes.hpp"

#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/section_arc.hpp"

namespace qel {

namespace {

vector_jet jet_of(pt_derivs const& point) { return {point.P.from_origin(), point.d[0], point.d[1]}; }

real_jet constant(double value) { return {value, 0.0, 0.0}; }

// The argument must be positive, since both derivatives divide by its root.
real_jet root_of(real_jet const& x) {
  double const root = std::sqrt(x.value);
  return function_of(x, root, 0.5 / root, -0.25 / (root * x.value));
}

// Gives 0 to a half turn, without sign, and stays accurate for small angles, where an arc cosine
// would lose digits.
double turn_between(QELvector const& a, QELvector const& b) { return std::atan2(cross(a, b).len(), dot(a, b)); }

// One piece after another, each over an equal share of u. Speeds agree where two pieces meet.
class section_chain final : public section_curve {
 public:
  // Pieces go in by rising u. The length is that of the whole piece, and finish() derives the
  // speeds at the joints from it.
  void add(std::unique_ptr<section_curve const> piece, real_jet const& length) {
    pieces_.push_back(std::move(piece));
    lengths_.push_back(length);
  }
  void finish();

  section_point at(double u) const override;
  double angle() const override;
  // Several pieces have no single Bezier form, so this one is empty and beziers() gives one for
  // each piece.
  ratBez_section bezier() const override { return {}; }
  std::vector<ratBez_section> beziers() const override;

 private:
  int count() const { return static_cast<int>(pieces_.size()); }

  std::vector<std::unique_ptr<section_curve const>> pieces_;
  std::vector<real_jet> lengths_;
  std::vector<real_jet> speeds_;  // At the joints, the two ends included, for a share of u.
};

// To be called once, after the last piece, and with at least one. An inner joint gets the harmonic
// mean of its neighbours' lengths: 1 and 3 give 1.5. That is less than twice either length, so the
// slopes in at() stay below 2 and the cubic never runs backwards.
void section_chain::finish() {
  speeds_.push_back(lengths_.front());
  for (int i = 1; i < count(); ++i) {
    real_jet const &a = lengths_[i - 1], &b = lengths_[i];
    speeds_.push_back(2.0 * (a * b * reciprocal(a + b)));
  }
  speeds_.push_back(lengths_.back());
}

// The piece's own parameter w is a cubic in u, whose slopes depend on v too.
section_point section_chain::at(double u) const {
  // The clamp gives u = 1 to the last piece and lets the end pieces serve values outside 0..1.
  // With three pieces, u = 0.5 falls in piece 1 at t = 0.5.
  int const piece = std::clamp(static_cast<int>(std::floor(u * count())), 0, count() - 1);
  double const t = u * count() - piece;
  // Pieces run at a constant speed equal to their length, so dividing by it turns the joint's
  // speed into a slope of w. Both neighbours then reach the joint at the same speed.
  real_jet const start = speeds_[piece] * reciprocal(lengths_[piece]);
  real_jet const end = speeds_[piece + 1] * reciprocal(lengths_[piece]);
  real_jet w, wt, wtt;
  if (t < 0.0 || t > 1.0) {
    // Beyond the ends w goes on in a straight line with the end slope, so its second derivative
    // stays zero.
    wt = t < 0.0 ? start : end;
    w = constant(t < 0.0 ? 0.0 : 1.0) + (t < 0.0 ? t : t - 1.0) * wt;
  } else {
    double const s = t * t, c = s * t;
    // The cubic with values 0 and 1 and the given slopes at its ends; if both slopes are 1, it is
    // w = t.
    w = constant(3.0 * s - 2.0 * c) + (t - 2.0 * s + c) * start + (c - s) * end;
    wt = constant(6.0 * t - 6.0 * s) + (1.0 - 4.0 * t + 3.0 * s) * start + (3.0 * s - 2.0 * t) * end;
    wtt = constant(6.0 - 12.0 * t) + (6.0 * t - 4.0) * start + (6.0 * t - 2.0) * end;
  }
  double const rate = count();
  section_point const x = pieces_[piece]->at(w.value);
  // Chain rule for a point that depends on v both directly and through w; the factor rate turns
  // derivatives by t into derivatives by u.
  return {x.P,
          rate * wt.value * x.Su,
          x.Sv + w.first * x.Su,
          rate * rate * (wt.value * wt.value * x.Suu + wtt.value * x.Su),
          rate * (wt.value * x.Suv + wt.value * w.first * x.Suu + wt.first * x.Su),
          x.Svv + 2.0 * w.first * x.Suv + w.first * w.first * x.Suu + w.second * x.Su};
}

double section_chain::angle() const {
  double sum = 0.0;
  for (auto const& piece : pieces_) sum += piece->angle();
  return sum;
}

std::vector<ratBez_section> section_chain::beziers() const {
  std::vector<ratBez_section> all;
  for (auto const& piece : pieces_) all.push_back(piece->bezier());
  return all;
}

}  // namespace

section_frame::section_frame(v_bl_contacts const& slice) : centre(jet_of(slice.spine)) {
  for (blend_surface_side const side : both_blend_sides) {
    contacts[side] = jet_of(slice.contact[side]);
    towards[side] = {slice.towards[side][0], slice.towards[side][1], slice.towards[side][2]};
  }
}

// Catches directions that are nearly opposite as well as nearly equal, as apex() divides by the
// squared sine between them.
bool section_frame::pinched() const {
  constexpr double least_angle = 1e-6;
  return cross(towards[0].value, towards[1].value).len() < least_angle;
}

// Finds the point in the plane of both directions that lies as far out along each as its contact
// does, which is where the tangents at the contacts meet. The directions must be unit vectors and
// not pinched. With heights 1 and 60 degrees between them, both shares are 0.667 and the apex lies
// 1.155 from the centre.
vector_jet section_frame::apex() const {
  real_jet const heights[] = {dot(contacts[0] - centre, towards[0]), dot(contacts[1] - centre, towards[1])};
  real_jet const cosine = dot(towards[0], towards[1]);
  real_jet const share = reciprocal(constant(1.0) - cosine * cosine);
  return centre +
         share * ((heights[0] - cosine * heights[1]) * towards[0] + (heights[1] - cosine * heights[0]) * towards[1]);
}

// ---- section_bezier

void section_bezier::add(vector_jet const& point, real_jet const& weight) {
  // Points are kept multiplied by their weights, so that numerator and denominator can be treated
  // alike in at().
  scaled_[count_] = weight * point;
  weights_[count_++] = weight;
}

section_point section_bezier::at(double u) const {
  int const degree = count_ - 1;
  // The u-derivatives of the numerator and the denominator, by differences of the control values.
  auto const bernstein = [&](auto const* control, int order) {
    // Room for four control values, so the degree is at most three. Filling with the first one
    // only gives the array its type and size.
    auto work = std::array{control[0], control[0], control[0], control[0]};
    for (int i = 0; i <= degree; ++i) work[i] = control[i];
    double scale = 1.0;
    int left = degree;
    for (int k = 0; k < order; ++k, --left) {
      // A derivative of higher order than the degree is zero, as for the bend of a line.
      if (left == 0) return 0.0 * work[0];
      for (int i = 0; i < left; ++i) work[i] = work[i + 1] - work[i];
      scale *= left;
    }
    // What the differences leave is evaluated by repeated interpolation, which also works outside
    // 0..1.
    for (; left > 0; --left) {
      for (int i = 0; i < left; ++i) work[i] = (1.0 - u) * work[i] + u * work[i + 1];
    }
    return scale * work[0];
  };
  real_jet const share = reciprocal(bernstein(weights_, 0));
  real_jet const w1 = bernstein(weights_, 1), w2 = bernstein(weights_, 2);
  vector_jet const place = share * bernstein(scaled_, 0);
  // The quotient rule solved step by step: the tangent needs the place, and the bend needs both.
  vector_jet const tangent = share * (bernstein(scaled_, 1) - w1 * place);
  vector_jet const bend = share * (bernstein(scaled_, 2) - 2.0 * (w1 * tangent) - w2 * place);
  return {QELposition(place.value), tangent.value, place.first, bend.value, tangent.first, place.second};
}

double section_bezier::angle() const {
  // Measured in two halves, because turn_between cannot see more than a half turn at once.
  return count_ == 2 ? 0.0 : turn_between(at(0.0).Su, at(0.5).Su) + turn_between(at(0.5).Su, at(1.0).Su);
}

ratBez_section section_bezier::bezier() const {
  ratBez_section section;
  for (int i = 0; i < count_; ++i) {
    vector_jet const point = reciprocal(weights_[i]) * scaled_[i];
    section.add(QELposition(point.value), weights_[i].value, point.first, weights_[i].first);
  }
  return section;
}

// ---- The shapes

std::unique_ptr<section_curve const> make_section_line(section_frame const& frame) {
  auto line = std::make_unique<section_bezier>();
  for (vector_jet const& contact : frame.contacts) line->add(contact);
  return line;
}

std::unique_ptr<section_curve const> make_section_conic(section_frame const& frame, bool ellipse) {
  if (frame.pinched()) return make_section_line(frame);
  vector_jet const apex = frame.apex(), out = apex - frame.centre;
  // The square of the middle weight. For an ellipse it is how far towards the apex the chord lies:
  // contacts at (2, 0) and (0, 1) have the apex (2, 1) and the chord's middle (1, 0.5), which
  // gives 0.5. Otherwise it is the squared cosine of half the angle between the directions, as a
  // circle needs.
  real_jet const square =
      ellipse ? dot(0.5 * (frame.contacts[0] + frame.contacts[1]) - frame.centre, out) * reciprocal(dot(out, out))
              : 0.5 * (constant(1.0) + dot(frame.towards[0], frame.towards[1]));
  auto conic = std::make_unique<section_bezier>();
  conic->add(frame.contacts[0]);
  conic->add(apex, root_of(square));
  conic->add(frame.contacts[1]);
  return conic;
}

std::unique_ptr<section_curve const> make_thumbweight_section(section_frame const& frame, double left, double right) {
  if (frame.pinched()) return make_section_line(frame);
  vector_jet const apex = frame.apex();
  real_jet const weight = root_of(0.5 * (constant(1.0) + dot(frame.towards[0], frame.towards[1])));
  // With left and right both 1 this is the conic of that weight raised to degree three. At a right
  // angle the weight is 0.707, the share 0.586 and the inner weights 0.805. Other factors move an
  // inner point along its tangent and leave the weights alone.
  real_jet const whole = constant(1.0) + 2.0 * weight;
  real_jet const share = 2.0 * (weight * reciprocal(whole));
  auto cubic = std::make_unique<section_bezier>();
  cubic->add(frame.contacts[0]);
  cubic->add(frame.contacts[0] + left * (share * (apex - frame.contacts[0])), (1.0 / 3.0) * whole);
  cubic->add(frame.contacts[1] + right * (share * (apex - frame.contacts[1])), (1.0 / 3.0) * whole);
  cubic->add(frame.contacts[1]);
  return cubic;
}

// Must match the chain of make_rounded_chamfer, where each piece has an equal share of u and a
// corner of radius zero has no piece.
std::vector<double> rounded_chamfer_joints(double left, double right) {
  if (left != 0.0 && right != 0.0) return {1.0 / 3.0, 2.0 / 3.0};
  return left != 0.0 || right != 0.0 ? std::vector{0.5} : std::vector<double>();
}

std::unique_ptr<section_curve const> make_rounded_chamfer(section_frame const& frame, double left, double right,
                                                          QELvector const& plane_normal) {
  constexpr double slack = 1e-9;
  double const radii[] = {std::abs(left), std::abs(right)};
  if (radii[0] == 0.0 && radii[1] == 0.0) return make_section_line(frame);
  vector_jet const centres[] = {frame.contacts[0] - radii[0] * frame.towards[0],
                                frame.contacts[1] - radii[1] * frame.towards[1]};
  // The whole round: its two corners are one.
  vector_jet const apart = centres[1] - centres[0];
  vector_jet const axis = cross(frame.towards[0], frame.towards[1]);
  if (apart.value.is_zero(QELresabs) && std::abs(radii[0] - radii[1]) < QELresabs) {
    // The ends are unit directions about a zero middle; section_arc applies the radius itself.
    ball_circle const round{centres[0], constant(radii[0]), {}, {frame.towards[0], frame.towards[1]}, axis};
    return std::make_unique<section_arc>(round);
  }

  // The line touches both circles on the side of the edge, so its normal has one height over both.
  real_jet const distance = length_of(apart);
  vector_jet const along = reciprocal(distance) * apart;
  vector_jet const upright = unit(axis);
  vector_jet outwards = cross(along, upright);
  if (dot(outwards.value, frame.towards[0].value + frame.towards[1].value) < 0.0) outwards = -1.0 * outwards;
  // A line touching both circles needs a normal whose part along the centres is the difference of
  // radii over their distance: radii 3 and 1 at distance 4 give 0.5, and 0.866 outwards.
  real_jet const tilt = (radii[0] - radii[1]) * reciprocal(distance);
  // One circle lies within the other, so no such line exists. Written this way, the test also
  // stops a value that is not a number. Callers must expect null.
  if (!(std::abs(tilt.value) < 1.0)) return nullptr;
  vector_jet const normal = tilt * along + root_of(constant(1.0) - tilt * tilt) * outwards;
  vector_jet const ends[] = {centres[0] + radii[0] * normal, centres[1] + radii[1] * normal};

  double const sense = dot(axis.value, plane_normal) < 0.0 ? -1.0 : 1.0;
  auto const turns_on = [&](QELvector const& from, QELvector const& to) {
    return sense * triple_product(from, to, plane_normal) > -slack;
  };
  // From the first direction over the line's normal to the second, the section must keep turning
  // one way, and the line must run from the first contact towards the second. Otherwise the
  // corners overlap and there is no chamfer.
  if (!turns_on(frame.towards[0].value, normal.value) || !turns_on(normal.value, frame.towards[1].value) ||
      dot(ends[1].value - ends[0].value, frame.contacts[1].value - frame.contacts[0].value) < -slack) {
    return nullptr;
  }

  auto chain = std::make_unique<section_chain>();
  auto const add_arc = [&](int side, vector_jet const& from, vector_jet const& to) {
    if (radii[side] == 0.0) return;
    real_jet const angle = angle_of(length_of(cross(from, to)), dot(from, to));
    // The axis goes along so that a corner near a half turn still knows its plane.
    ball_circle const corner{centres[side], constant(radii[side]), {}, {from, to}, axis};
    chain->add(std::make_unique<section_arc>(corner), radii[side] * angle);
  };
  // The order of these calls is the order in u, from the first contact to the second.
  add_arc(0, frame.towards[0], normal);
  auto line = std::make_unique<section_bezier>();
  for (vector_jet const& end : ends) line->add(end);
  chain->add(std::move(line), length_of(ends[1] - ends[0]));
  add_arc(1, normal, frame.towards[1]);
  chain->finish();
  return chain;
}

}  // namespace qel
