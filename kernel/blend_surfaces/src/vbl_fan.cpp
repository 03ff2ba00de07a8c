// The n-sided patch as a fan of cubics from a centre.
//
// Seen along an axis the sides make a star, and each cubic joins the star's centre to a point of them, where it arrives
// in the neighbour's tangent plane. This follows long, narrow arms over which a plate would fold. Where an arm does not
// quite point away from the centre, the spokes turn into it. The crease that each corner would send inwards is rounded
// off over a strip that narrows to nothing at the corner.
#include "kernel/blend_surfaces/src/vbl_fan.hpp"

#include <numeric>
#include <optional>
#include <utility>

#include "kernel/base/maths.hpp"
#include "kernel/numerics/direction_cap.hpp"

namespace qel {

namespace {

using real_jet = domain_jet<double>;
using row = vbl_ribbon::row;

constexpr int stations_per_side = 16;
constexpr int search_steps = 400;
constexpr double tie = 1e-7;
constexpr double least_facing = 0.02;    // the cosine between the axis and any normal
constexpr double flattest = 0.4;         // the share of the natural speed at the rim that is left without any fullness
constexpr int corner_falloff = 6;        // the power by which a tangent side forgets a disagreement at its corner
constexpr double narrow = 0.02;          // a side, by its distance from the centre
constexpr double least_lean = 0.1;       // the sine at which a turned spoke arrives
constexpr double sharpest_corner = 1.0;  // into which spokes turn
constexpr double hub_speeds[] = {1.0, 0.5, 0.2, 0.05};
constexpr int fold_rings = 16;
constexpr int fold_rays_per_side = 24;

real_jet linear(QELpar_vec const& gradient, QELpar_pos const& uv) {
  return {dot(gradient, uv - QELpar_pos()), gradient.du, gradient.dv};
}

// f(a, b), given f with its derivatives by two linear functions.
domain_jet<QELvector> by_uv(domain_jet<QELvector> const& f, QELpar_vec const& a, QELpar_vec const& b) {
  domain_jet<QELvector> result{f[0], a.du * f[1] + b.du * f[2], a.dv * f[1] + b.dv * f[2]};
  for (int k = 0; k < 3; ++k) {
    int const i = k / 2;
    int const j = k - i;
    result[3 + k] = a[i] * a[j] * f[3] + (a[i] * b[j] + a[j] * b[i]) * f[4] + b[i] * b[j] * f[5];
  }
  return result;
}

void add(domain_jet<QELvector> const& more, domain_jet<QELvector>& sum) {
  for (std::size_t i = 0; i < sum.size(); ++i) sum[i] += more[i];
}

// One term, reach^power * g(s), by the reach and the distance along the side. `slant` is their ratio, s - 1/2.
domain_jet<QELvector> spoke_term(int power, double reach, double slant, QELvector const& g, QELvector const& g1,
                                 QELvector const& g2) {
  double const k = power;
  double const low = power == 2 ? 1.0 : reach;
  return {low * reach * reach * g,
          low * reach * (k * g - slant * g1),
          low * reach * g1,
          low * (k * (k - 1.0) * g - 2.0 * (k - 1.0) * slant * g1 + slant * slant * g2),
          low * ((k - 1.0) * g1 - slant * g2),
          low * g2};
}

// The terms of second and third degree, apart.
std::array<domain_jet<QELvector>, 2> spoke_terms(vbl_domain const& domain, int side, vbl_ribbon const& spokes,
                                                 QELpar_pos const& uv, int order) {
  QELpar_vec const outward = domain.outward(side);
  QELpar_vec const forward = domain.forward(side) / domain.side_length();
  double const reach = linear(outward, uv)[0];
  double const slant = reach > 0.0 ? std::clamp(linear(forward, uv)[0] / reach, -0.5, 0.5) : 0.0;
  std::array<row, 3> const g = spokes.evaluate(0.5 + slant, order);
  return {by_uv(spoke_term(2, reach, slant, g[0].offset, g[1].offset, g[2].offset), outward, forward),
          by_uv(spoke_term(3, reach, slant, g[0].slope, g[1].slope, g[2].slope), outward, forward)};
}

// Adds jump(r) * width(r) * bump(a / width(r)), where r runs out along the crease and a across it. The bump has a kink
// that cancels the crease's.
void round_crease(vbl_domain const& domain, int side, row const& crease, QELpar_pos const& uv, bool after,
                  domain_jet<QELvector>& sum) {
  QELpar_vec const before = domain.outward((side + domain.sides() - 1) % domain.sides());
  QELpar_vec const along = 0.5 * (domain.outward(side) + before);
  QELpar_vec const across = (after ? 1.0 : -1.0) * (domain.outward(side) - before);
  double const r = linear(along, uv)[0];
  double const a = linear(across, uv)[0];
  double const breadth = 0.5 * across.len_sq();
  double const width = breadth * (r < 1.0 ? r * (1.0 - r) : 1.0 - 1.0 / r);
  if (width <= std::max(a, QELresnor)) return;
  double const width1 = breadth * (r < 1.0 ? 1.0 - 2.0 * r : 1.0 / (r * r));
  double const width2 = -2.0 * breadth * (r < 1.0 ? 1.0 : 1.0 / (r * r * r));

  double const x = a / width;
  double const bump2 = 1.0 - x;
  double const bump1 = -0.5 * bump2 * bump2;
  double const bump = bump2 * bump2 * bump2 / 6.0;
  double const by_width = bump - x * bump1;
  double const bend = bump2 / width;
  real_jet const g{
      width * bump, width1 * by_width, bump1, width2 * by_width + width1 * width1 * x * x * bend, -width1 * x * bend,
      bend};

  QELvector const jump = r * (crease.offset + r * crease.slope);
  QELvector const jump1 = crease.offset + 2.0 * r * crease.slope;
  add(by_uv({g[0] * jump, g[1] * jump + g[0] * jump1, g[2] * jump,
             g[3] * jump + 2.0 * g[1] * jump1 + 2.0 * g[0] * crease.slope, g[4] * jump + g[2] * jump1, g[5] * jump},
            along, across),
      sum);
}

// The first of those that are as good as least. The searches below run into exact ties, and if rounding decided them
// the patch would depend on the attitude of the body.
template <class Item, class Measure>
Item const& first_least(std::vector<Item> const& items, double tolerance, Measure const& measure) {
  double const least = measure(*std::ranges::min_element(items, {}, measure));
  auto const found = std::ranges::find_if(items, [&](Item const& item) { return measure(item) <= least + tolerance; });
  return found == items.end() ? items.front() : *found;
}

class fan_builder {
 public:
  fan_builder(std::span<vbl_boundary const> sides, QELposition const& origin)
      : sides_(sides), count_(static_cast<int>(sides.size())), domain_(count_), origin_(origin) {
    for (int side = 0; side < count_; ++side) {
      for (int k = 0; k < stations_per_side; ++k) {
        double const s = k / (stations_per_side - 1.0);
        stations_.push_back({sides[side].at(s), domain_.on_side(side, s) - QELpar_pos(), &sides[side]});
      }
    }
  }

  std::unique_ptr<vbl_patch> build() {
    if (!choose_axis()) return nullptr;
    place_centre();
    lift_centre();
    if (std::unique_ptr<vbl_patch> patch = best_patch()) return patch;
    return turn_spokes() ? best_patch() : nullptr;
  }

 private:
  struct station {
    vbl_boundary::sample at;
    QELpar_vec uv;
    vbl_boundary const* side;
  };

  QELvector radial(QELposition const& point) const { return perpendicular_part(point - centre_, axis_); }

  // The direction that the neighbours face best.
  bool choose_axis() {
    QELvector area;
    for (std::size_t i = 0; i < stations_.size(); ++i) {
      area += cross(stations_[i].at.point - origin_, stations_[(i + 1) % stations_.size()].at.point - origin_);
    }
    std::vector<QELunit_vector> normals;
    for (station const& here : stations_) {
      QELunit_vector const& normal = here.side->tangent ? here.at.normal : here.side->facing;
      if (!normal.is_zero()) normals.push_back(normal);
    }
    // Neighbours on only some of the sides may all lean one way, so the outline has a say too.
    if (normals.size() < stations_.size()) {
      QELvector const sum = std::accumulate(normals.begin(), normals.end(), QELvector());
      normals.push_back(normalise(dot(sum, area) < 0.0 ? -area : area));
    }
    std::optional<QELunit_vector> const middle = middle_of_cap(normals);
    if (!middle) return false;
    axis_ = dot(*middle, area) < 0.0 ? -*middle : *middle;
    return std::ranges::all_of(normals, [&](QELvector const& n) { return dot(n, *middle) > least_facing; });
  }

  // As far inside every tangent of the outline as can be.
  void place_centre() {
    QELvector sum;
    double size = 0.0;
    std::vector<std::pair<QELposition, QELunit_vector>> walls;
    for (station const& here : stations_) {
      sum += here.at.point - origin_;
      size = std::max(size, distance(here.at.point, origin_));
      if (!here.side->is_point) walls.emplace_back(here.at.point, normalise(cross(axis_, here.at.derivative)));
    }
    constexpr double first_step = 0.1, step_decay = 0.98;
    QELposition trial = centre_ = origin_ + sum / static_cast<double>(stations_.size());
    double best = -d3_large_value;
    double stride = first_step * size;
    auto const clearance = [&](auto const& wall) { return dot(trial - wall.first, wall.second); };
    for (int step = 0; step < search_steps; ++step, stride *= step_decay) {
      auto const& nearest = first_least(walls, tie * size, clearance);
      if (clearance(nearest) > best + tie * size) best = clearance(nearest), centre_ = trial;
      trial += stride * nearest.second;
    }
  }

  double rim_speed(vbl_boundary const& side) const { return interpolate(std::max(side.fullness, 0.0), flattest, 1.0); }

  // Where a parabola from the rim would be level; the nearest points of the rim count most.
  void lift_centre() {
    double height = 0.0, weights = 0.0;
    for (station const& here : stations_) {
      double const weight = 1.0 / std::max(radial(here.at.point).len_sq(), QELresabs * QELresabs);
      double const rise =
          here.side->tangent ? -0.5 * dot(tangent_arrival(*here.side, here.at, radial(here.at.point)), axis_) : 0.0;
      height += weight * (dot(here.at.point - centre_, axis_) + rise);
      weights += weight;
    }
    centre_ += (height / weights) * axis_;
  }

  // In the neighbour's tangent plane; seen along the axis, it goes the given way.
  QELvector tangent_arrival(vbl_boundary const& side, vbl_boundary::sample const& at, QELvector const& out) const {
    return rim_speed(side) * (out - (dot(at.normal, out) / dot(at.normal, axis_)) * axis_);
  }

  // A spoke that would run along a side, or reach it from outside, turned until it leaves through it.
  QELvector turned(vbl_boundary::sample const& at) const {
    QELvector const out = radial(at.point);
    QELunit_vector const through = normalise(cross(at.derivative, axis_));
    double const least = least_lean * out.len();
    double const lack = least - dot(out, through);
    return out + 0.5 * (lack + std::hypot(lack, 0.5 * least)) * through;
  }

  bool is_narrow(int side) const {
    QELposition const from = sides_[side].at(0.0).point, to = sides_[side].at(1.0).point;
    return distance(from, to) < narrow * std::min(radial(from).len(), radial(to).len());
  }

  // Beside a narrow side the spokes run along the arm that it ends, or they would cross. They have no room to turn in a
  // sharp corner.
  bool turn_spokes() {
    if (std::ranges::any_of(sides_, &vbl_boundary::is_point)) return false;
    for (int side = 0; side < count_; ++side) {
      int const before = (side + count_ - 1) % count_;
      vbl_boundary::sample const from = sides_[before].at(1.0), to = sides_[side].at(0.0);
      if (angle_between(from.derivative, -to.derivative) < sharpest_corner) return false;
      QELvector const along_arm = normalise(perpendicular_part(from.derivative - to.derivative, axis_));
      corners_.push_back(is_narrow(before) || is_narrow(side) ? radial(to.point).len() * along_arm
                                                              : 0.5 * (turned(from) + turned(to)));
    }
    return true;
  }

  // The way in which a spoke arrives, seen along the axis.
  QELvector outwards(int side, double s, vbl_boundary::sample const& at) const {
    if (corners_.empty()) return radial(at.point);
    QELvector const corners[] = {corners_[side], corners_[(side + 1) % count_]};
    if (is_narrow(side)) return interpolate(s, corners[0], corners[1]);
    return turned(at) + (1.0 - s) * (1.0 - s) * (corners[0] - turned(sides_[side].at(0.0))) +
           s * s * (corners[1] - turned(sides_[side].at(1.0)));
  }

  // The derivatives at the centre. The spokes leave it towards their ends, as fast as the shortest may.
  std::array<QELvector, 2> natural_hub() const {
    std::array<QELvector, 2> hub;
    double spread = 0.0, shortest = d3_large_value;
    for (station const& here : stations_) {
      QELvector const out = radial(here.at.point);
      for (int const direction : {0, 1}) hub[direction] += here.uv[direction] * normalise(out);
      spread += 0.5 * here.uv.len_sq();
      shortest = std::min(shortest, out.len());
    }
    return {(shortest / spread) * hub[0], (shortest / spread) * hub[1]};
  }

  QELvector own_arrival(int side, double s, vbl_boundary::sample const& at) const {
    return sides_[side].tangent ? tangent_arrival(sides_[side], at, outwards(side, s, at)) : at.point - centre_;
  }

  // Shared by the two sides at the corner where one starts.
  row corner(int side) const {
    int const before = (side + count_ - 1) % count_;
    vbl_boundary::sample const from = sides_[before].at(1.0), to = sides_[side].at(0.0);
    // Of two neighbours that disagree, that one counts whose tangent plane holds the other side too.
    auto const misfit = [&](int i, vbl_boundary::sample const& own, vbl_boundary::sample const& other) {
      if (!sides_[i].tangent) return sides_[i].is_point ? 2.0 : 1.0;
      return std::fabs(dot(own.normal, normalise(other.derivative)));
    };
    bool const earlier_fits = misfit(before, from, to) < misfit(side, to, from);
    double const place = sides_[before].is_point ? 0.0 : sides_[side].is_point ? 1.0 : 0.5;
    return {interpolate(place, from.point, to.point) - centre_,
            earlier_fits ? own_arrival(before, 1.0, from) : own_arrival(side, 0.0, to)};
  }

  vbl_ribbon spokes_of(int side, std::array<QELvector, 2> const& hub) const {
    auto const own = [&](double s) {
      vbl_boundary::sample const at = sides_[side].at(s);
      return row{at.point - centre_, own_arrival(side, s, at)};
    };
    row const shared[] = {corner(side), corner((side + 1) % count_)};
    row const ends[] = {own(0.0), own(1.0)};
    int const falloff = sides_[side].tangent ? corner_falloff : 1;
    auto const terms = [&](double s) {
      auto [end, arrival] = own(s);
      for (int const k : {0, 1}) {
        double const nearness = k == 0 ? 1.0 - s : s;
        end += nearness * (shared[k].offset - ends[k].offset);
        arrival += std::pow(nearness, falloff) * (shared[k].slope - ends[k].slope);
      }
      QELpar_pos const uv = domain_.on_side(side, s);
      QELvector const start = uv.u * hub[0] + uv.v * hub[1];
      return row{3.0 * end - 2.0 * start - arrival, arrival + start - 2.0 * end};
    };
    return vbl_ribbon::fit(terms, vbl_ribbon::accuracy * QELresabs);
  }

  std::unique_ptr<vbl_patch> patch_for(std::array<QELvector, 2> const& hub) const {
    vbl_plate plate;
    plate.terms[vbl_plate::u_term] = hub[0];
    plate.terms[vbl_plate::v_term] = hub[1];
    std::vector<vbl_ribbon> spokes;
    for (int side = 0; side < count_; ++side) spokes.push_back(spokes_of(side, hub));
    return std::make_unique<vbl_patch>(centre_, plate, std::move(spokes), vbl_patch::fan);
  }

  std::unique_ptr<vbl_patch> best_patch() const {
    std::array<QELvector, 2> const hub = natural_hub();
    for (double const speed : hub_speeds) {
      std::unique_ptr<vbl_patch> patch = patch_for({speed * hub[0], speed * hub[1]});
      if (faces_axis(*patch)) return patch;
    }
    return nullptr;
  }

  bool faces_axis(vbl_patch const& patch) const {
    for (int side = 0; side < count_; ++side) {
      for (int ray = 0; ray < fold_rays_per_side; ++ray) {
        QELpar_pos const rim = domain_.on_side(side, 0.5 - 0.5 * std::cos(QEL_PI * (ray + 0.5) / fold_rays_per_side));
        for (int ring = 1; ring <= fold_rings; ++ring) {
          QELvector d[2];
          patch.evaluate(interpolate(ring / (fold_rings + 0.25), QELpar_pos(), rim), 1, d);
          if (!(triple_product(d[0], d[1], axis_) > 0.0)) return false;
        }
      }
    }
    return true;
  }

  std::span<vbl_boundary const> sides_;
  int count_;
  vbl_domain domain_;
  QELposition origin_;
  std::vector<station> stations_;
  QELunit_vector axis_;
  QELposition centre_;
  std::vector<QELvector> corners_;  // How turned spokes arrive where each side starts.
};

}  // namespace

std::unique_ptr<vbl_patch> span_by_fan(std::span<vbl_boundary const> sides) {
  return fan_builder(sides, sides.front().at(0.0).point).build();
}

std::vector<vbl_ribbon::row> fan_creases(vbl_domain const& domain, std::span<vbl_ribbon const> spokes) {
  std::vector<row> creases;
  for (int side = 0; side < domain.sides(); ++side) {
    int const before = (side + domain.sides() - 1) % domain.sides();
    QELpar_vec const across = domain.outward(side) - domain.outward(before);
    QELpar_pos const corner = domain.on_side(side, 0.0);
    auto const from = spoke_terms(domain, before, spokes[before], corner, 1);
    auto const to = spoke_terms(domain, side, spokes[side], corner, 1);
    auto const jump = [&](int term) {
      return (across.du * (to[term][1] - from[term][1]) + across.dv * (to[term][2] - from[term][2])) / across.len_sq();
    };
    creases.push_back({jump(0), jump(1)});
  }
  return creases;
}

void add_fan(vbl_domain const& domain, std::span<vbl_ribbon const> spokes, std::span<vbl_ribbon::row const> creases,
             QELpar_pos const& uv, int order, domain_jet<QELvector>& sum) {
  int side = 0;
  for (int other = 1; other < domain.sides(); ++other) {
    if (dot(domain.outward(other) - domain.outward(side), uv - QELpar_pos()) > 0.0) side = other;
  }
  for (domain_jet<QELvector> const& term : spoke_terms(domain, side, spokes[side], uv, order)) add(term, sum);
  int const next = (side + 1) % domain.sides();
  round_crease(domain, side, creases[side], uv, true, sum);
  round_crease(domain, next, creases[next], uv, false, sum);
}

}  // namespace qel
