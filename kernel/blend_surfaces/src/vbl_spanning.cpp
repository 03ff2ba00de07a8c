// Making an n-sided patch from its sides.
//
// A plate that is only pinned to the sides shows how fast, and at what slant, the patch naturally leaves each of them.
// That departure is turned into the neighbour's tangent plane, scaled by the fullness, and made to agree with the
// adjoining sides at the corners. A second plate is then clamped to it.
#include <deque>
#include <map>
#include <string>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/quadrature.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/base/version.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/blend_surfaces/src/vbl_fairing.hpp"
#include "kernel/blend_surfaces/src/vbl_fan.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/numerics/direction_cap.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

namespace {

constexpr int term_count = vbl_plate::term_count;
constexpr int stations_per_side = 10;
constexpr double pin_stiffness = 3000.0;  // for a plate of unit stiffness
constexpr double clamp_stiffness = 100.0;
constexpr double widest_gap = 10.0;  // between sides, in QELresfit
constexpr double flattest = 0.4;     // the share of the natural departure that is left without any fullness
constexpr double departures_tried[] = {1.0, 0.7, 0.45, 0.25, 1.5, 2.5};
constexpr double reflex_sine = 1e-3;
constexpr double least_waves = 0.02;  // in radians, that show
constexpr double most_waves = 0.2;  // of a patch that folds but for a slower or faster start, or it had better be a fan
constexpr double most_relief = 1e-3;  // over the neighbours' tangent planes, as a share of the patch's size
constexpr double most_dent = 5e-3;    // with which a patch that stands out farther than that is still fair
constexpr int fold_rings = 8;
constexpr int fold_rays_per_side = 6;

using term_values = std::array<double, term_count>;

struct powers {
  int u, v;
};

constexpr std::array<powers, term_count> term_powers = [] {
  std::array<powers, term_count> all{};
  int term = 0;
  for (int u = 0; u <= vbl_plate::degree; ++u) {
    for (int v = 0; u + v <= vbl_plate::degree; ++v) all[term++] = {u, v};
  }
  return all;
}();

double station_param(int station) { return 0.5 - 0.5 * std::cos(QEL_PI * (station + 0.5) / stations_per_side); }

// The shape of a patch goes over evenly from one way of making it to the next. Before, it jumped.
bool patches_change_evenly() { return version_at_least(17, 0, 0); }

// The least-squares problem of a thin plate on springs. What they pull at is up to the patch, but the matrix depends on
// the number of sides alone.
class plate_equations {
 public:
  static plate_equations const& with_sides(int sides) {
    static std::map<std::pair<int, bool>, plate_equations> made;
    std::pair const key(sides, patches_favour_no_side());
    auto const found = made.find(key);
    return found != made.end() ? found->second
                               : made.emplace(key, plate_equations(vbl_domain(sides), key.second)).first->second;
  }

  // The targets are given station by station, from side to side.
  vbl_plate pinned_to(std::span<QELvector const> points) const { return solve(pinned_, loads_of(pins_, points)); }
  vbl_plate clamped_to(std::span<QELvector const> points, std::span<QELvector const> inward_derivatives) const {
    return solve(clamped_, loads_of(clamps_, inward_derivatives, loads_of(pins_, points)));
  }

 private:
  struct spring {
    term_values terms;
    double stiffness;
  };
  using load_values = std::array<QELvector, term_count>;

  plate_equations(vbl_domain const& domain, bool favours_no_side)
      : plate_equations(domain, bending(domain, favours_no_side)) {}
  plate_equations(vbl_domain const& domain, std::vector<double> const& bending)
      : pins_(springs(domain, pin_stiffness, 1.0, 0.0)),
        clamps_(springs(domain, clamp_stiffness, 0.0, 1.0)),
        pinned_(stiffened(bending, pins_), term_count),
        clamped_(stiffened(stiffened(bending, pins_), clamps_), term_count) {}

  // The range is a rectangle, and not alike to all sides. Where springs take turns with cross curves, the mean is taken
  // over its turns from each spring to the next.
  static std::vector<double> bending(vbl_domain const& domain, bool favours_no_side) {
    int const sides = domain.sides(), step = favours_no_side && sides % 2 == 0 ? 2 : sides;
    constexpr int highest = 2 * (vbl_plate::degree - 2);
    double moments[highest + 1][highest + 1] = {};
    auto const power = [](double value, int exponent) {
      double product = 1.0;
      for (; exponent > 0; --exponent) product *= value;
      return product;
    };
    QELinterval const in_u = domain.range().u_range(), in_v = domain.range().v_range();
    for (int side = 0; side < sides; side += step) {
      double const cosine = domain.outward(side).du, sine = domain.outward(side).dv;
      auto const over_range = [&](auto const& f) {
        auto const along_v = [&](double u) {
          return gauss_integral([&](double v) { return f(cosine * u - sine * v, sine * u + cosine * v); },
                                in_v.start_pt(), in_v.end_pt());
        };
        return gauss_integral(along_v, in_u.start_pt(), in_u.end_pt());
      };
      for (int i = 0; i <= highest; ++i) {
        for (int j = 0; i + j <= highest; j += 2) {  // The odd ones cancel out.
          moments[i][j] += over_range([&](double u, double v) { return power(u, i) * power(v, j); }) * step / sides;
        }
      }
    }
    auto const integral = [&](int factor, int in_u, int in_v) {
      return factor == 0 ? 0.0 : factor * moments[in_u][in_v];
    };
    std::vector<double> matrix;
    for (powers const& a : term_powers) {
      for (powers const& b : term_powers) {
        matrix.push_back(integral(a.u * (a.u - 1) * b.u * (b.u - 1), a.u + b.u - 4, a.v + b.v) +
                         integral(2 * a.u * a.v * b.u * b.v, a.u + b.u - 2, a.v + b.v - 2) +
                         integral(a.v * (a.v - 1) * b.v * (b.v - 1), a.u + b.u, a.v + b.v - 4));
      }
    }
    return matrix;
  }

  // So much of the plate's height at each station, plus so much of its derivative towards the middle of the domain.
  static std::vector<spring> springs(vbl_domain const& domain, double stiffness, double of_height, double of_slope) {
    std::vector<spring> springs;
    for (int side = 0; side < domain.sides(); ++side) {
      for (int k = 0; k < stations_per_side; ++k) {
        springs.push_back(
            {terms_at(domain.on_side(side, station_param(k)), of_height, -of_slope * domain.outward(side)),
             stiffness / stations_per_side});
      }
    }
    return springs;
  }

  // So much of each term, plus its derivative in a direction.
  static term_values terms_at(QELpar_pos const& uv, double share, QELpar_vec const& direction) {
    double u[vbl_plate::degree + 2] = {0.0, 1.0};
    double v[vbl_plate::degree + 2] = {0.0, 1.0};
    for (int i = 2; i <= vbl_plate::degree + 1; ++i) u[i] = u[i - 1] * uv.u, v[i] = v[i - 1] * uv.v;
    term_values values;
    for (int i = 0; i < term_count; ++i) {
      auto const [a, b] = term_powers[i];
      values[i] = (share * u[a + 1] + direction.du * a * u[a]) * v[b + 1] + direction.dv * b * u[a + 1] * v[b];
    }
    return values;
  }

  static std::vector<double> stiffened(std::vector<double> matrix, std::vector<spring> const& springs) {
    for (auto const& [terms, stiffness] : springs) {
      for (int i = 0; i < term_count; ++i) {
        double const weight = stiffness * terms[i];
        for (int j = 0; j < term_count; ++j) matrix[i * term_count + j] += weight * terms[j];
      }
    }
    return matrix;
  }

  static load_values loads_of(std::vector<spring> const& springs, std::span<QELvector const> targets,
                              load_values loads = {}) {
    for (std::size_t station = 0; station < springs.size(); ++station) {
      auto const& [terms, stiffness] = springs[station];
      for (int i = 0; i < term_count; ++i) loads[i] += stiffness * terms[i] * targets[station];
    }
    return loads;
  }

  static vbl_plate solve(factored_matrix const& matrix, load_values const& loads) {
    vbl_plate plate;
    for (int axis = 0; axis < 3; ++axis) {
      term_values values;
      for (int i = 0; i < term_count; ++i) values[i] = loads[i][axis];
      if (!matrix.solve(values)) return {};
      for (int i = 0; i < term_count; ++i) plate.terms[i][axis] = values[i];
    }
    return plate;
  }

  std::vector<spring> pins_, clamps_;
  factored_matrix pinned_, clamped_;
};

// Along a side, into the patch, and normal to it; or just the axes, where the side has no neighbour to follow.
struct side_frame {
  QELvector components_of(QELvector const& v) const { return {dot(v, axes[0]), dot(v, axes[1]), dot(v, axes[2])}; }
  QELvector vector_of(QELvector const& c) const { return c.x() * axes[0] + c.y() * axes[1] + c.z() * axes[2]; }

  QELvector axes[3] = {{1.0, 0.0, 0.0}, {0.0, 1.0, 0.0}, {0.0, 0.0, 1.0}};
};

// A side, measured from the patch's origin and moved slightly so that it meets the next ones exactly.
struct patch_side {
  struct place {
    QELvector point;
    QELvector derivative;
    side_frame frame;
  };

  place at(double s) const {
    vbl_boundary::sample const sample = given->at(s);
    place found{
        sample.point - origin + interpolate(s, shifts[0], shifts[1]), sample.derivative + shifts[1] - shifts[0], {}};
    if (!given->tangent) return found;
    QELunit_vector const along = normalise(sample.derivative);
    QELunit_vector const inward = normalise(normal_sense * cross(sample.normal, along));
    found.frame = {{along, inward, cross(along, inward)}};
    return found;
  }

  // The derivative towards the middle of the domain.
  QELvector departure(double s, side_frame const& frame, double scale) const {
    double const r = 1.0 - s;
    QELvector inner = 3.0 * r * s * (r * departures[1] + s * departures[2]);
    inner[1] += 3.0 * r * r * s * s * belly;
    if (given->tangent) inner[1] *= scale * interpolate(std::max(given->fullness, 0.0), flattest, 1.0);
    return frame.vector_of(r * r * r * departures[0] + inner + s * s * s * departures[3]);
  }

  // A smooth plate over a convex polygon can only reach into such a corner by folding.
  bool ends_in_reflex_corner() const {
    auto const outwards = [](QELvector const& leaving) { return leaving.y() < -reflex_sine * leaving.len(); };
    return given->tangent && (outwards(departures[0]) || outwards(departures[3]));
  }

  vbl_boundary const* given = nullptr;
  QELposition origin;
  QELvector shifts[2];
  double normal_sense = 1.0;
  QELvector departures[4];  // Bezier points, as components in the frame.
  double belly = 0.0;       // More of the inward component, away from both ends.
  place ends[2];
  place stations[stations_per_side];
};

// To leave in the tangent plane and turn as a circle would, the patch must start faster than along the chord.
double arc_speed(double inward, double normal) {
  double const chord = std::hypot(inward, normal);
  return chord > 0.0 ? 2.0 * chord * chord / (chord + std::max(inward, 0.0)) : 0.0;
}

// The normals of a patch at a web of points over its polygon.
class normal_web {
 public:
  explicit normal_web(vbl_patch const& patch) : patch_(patch) {
    QELvector const middle = normal_at(QELpar_pos());
    for (QELpar_pos const& rim : rim_points()) {
      QELvector inner = middle;
      for (int ring = 1; ring <= fold_rings && !folds_; ++ring) {
        double const share = std::sin(QEL_HALF_PI * ring / (fold_rings + 0.5));
        inside_.push_back(normal_at(interpolate(share, QELpar_pos(), rim)));
        folds_ = !(dot(inside_.back(), std::exchange(inner, inside_.back())) > 0.0);
      }
    }
  }

  // Whether the normal turns round anywhere between neighbouring points.
  bool folds() const { return folds_; }

  // How far the normals inside lean beyond all those on the sides, as an angle. It is not positive where the patch is
  // fair, and not measured where that turns through more than half a sphere.
  double waviness() const {
    std::vector<QELvector> normals;
    for (QELpar_pos const& point : rim_points()) normals.push_back(normal_at(point));
    // On a side that is a point there is none, but for rounding.
    constexpr double least_share = 1e-6;
    double const longest = std::ranges::max(normals, {}, &QELvector::len_sq).len();
    std::vector<QELunit_vector> rim;
    for (QELvector const& normal : normals) {
      if (normal.len() > least_share * longest) rim.push_back(normalise(normal));
    }
    if (rim.empty()) return 0.0;
    std::optional<QELunit_vector> const middle = middle_of_cap(rim);
    if (!middle) return 0.0;
    auto const widest = [&](auto const& normals) {
      double angle = 0.0;
      for (QELvector const& normal : normals) angle = std::max(angle, angle_between(normal, *middle));
      return angle;
    };
    // Where it is just half of a sphere, rounding must not tell.
    constexpr double slack = 1e-6;
    double const on_rim = widest(rim);
    if (patches_change_evenly() && on_rim > QEL_HALF_PI - slack) return 0.0;
    return widest(inside_) - on_rim;
  }

 private:
  QELvector normal_at(QELpar_pos const& uv) const {
    QELvector d[2];
    patch_.evaluate(uv, 1, d);
    return cross(d[0], d[1]);
  }

  std::vector<QELpar_pos> rim_points() const {
    std::vector<QELpar_pos> points;
    for (int side = 0; side < patch_.sides(); ++side) {
      for (int ray = 0; ray < fold_rays_per_side; ++ray) {
        points.push_back(patch_.domain().on_side(side, (ray + 0.5) / fold_rays_per_side));
      }
    }
    return points;
  }

  vbl_patch const& patch_;
  std::vector<QELvector> inside_;
  bool folds_ = false;
};

struct patch_choice {
  std::unique_ptr<vbl_patch> patch;
  double fairness = 0.0;
  double relief = 0.0;  // Not positive if the patch stays inside the corner.
};

class patch_builder {
 public:
  explicit patch_builder(std::span<vbl_boundary const> given)
      : given_(given),
        count_(static_cast<int>(given.size())),
        domain_(count_),
        origin_(given.front().at(0.0).point),
        sides_(count_),
        equations_(plate_equations::with_sides(count_)) {
    for (int i = 0; i < count_; ++i) {
      sides_[i].given = &given[i];
      sides_[i].origin = origin_;
    }
  }

  std::unique_ptr<vbl_patch> build() {
    if (!close_corners()) return nullptr;
    place_stations();
    vbl_plate const loose = equations_.pinned_to(station_points_);
    orient_frames(loose);
    for (int i = 0; i < count_; ++i) choose_departure(i, loose);
    if (std::ranges::any_of(sides_, &patch_side::ends_in_reflex_corner)) return span_by_fan(given_);
    // A patch that folds but for a slower or faster start had better be a fan than ripple.
    for (double const waves_borne : {patches_change_evenly() ? most_waves : d3_large_value, d3_large_value}) {
      for (double const scale : departures_tried) {
        patch_choice choice = patch_without_folds(scale, scale == departures_tried[0] ? d3_large_value : waves_borne);
        if (choice.patch) return kept_within_corner(scale, std::move(choice));
      }
      if (std::unique_ptr<vbl_patch> fan = span_by_fan(given_)) return fan;
    }
    return nullptr;
  }

 private:
  patch_side& side(int i) { return sides_[(i + count_) % count_]; }
  QELvector inward_derivative(vbl_plate const& plate, int i, double s) const {
    domain_jet<QELvector> const f = plate.evaluate(domain_.on_side(i, s), 1);
    return -domain_.outward(i).du * f[1] - domain_.outward(i).dv * f[2];
  }

  bool close_corners() {
    for (int i = 0; i < count_; ++i) {
      patch_side& before = side(i - 1);
      patch_side& after = side(i);
      QELvector const gap = after.given->at(0.0).point - before.given->at(1.0).point;
      if (!(gap.len() <= widest_gap * QELresfit)) return false;
      double const share = before.given->is_point ? 0.0 : after.given->is_point ? 1.0 : 0.5;
      before.shifts[1] = share * gap;
      after.shifts[0] = (share - 1.0) * gap;
    }
    return true;
  }

  void place_stations() {
    for (int i = 0; i < count_; ++i) {
      for (int end = 0; end < 2; ++end) sides_[i].ends[end] = sides_[i].at(end);
      for (int k = 0; k < stations_per_side; ++k) {
        sides_[i].stations[k] = sides_[i].at(station_param(k));
        station_points_.push_back(sides_[i].stations[k].point);
      }
    }
  }

  // Turns the frames so that they point into the patch, as the loose plate does.
  void orient_frames(vbl_plate const& loose) {
    double agreement = 0.0;
    for (int i = 0; i < count_; ++i) {
      for (int k = 0; k < stations_per_side && sides_[i].given->tangent; ++k) {
        patch_side::place const& here = sides_[i].stations[k];
        agreement += here.derivative.len() * dot(here.frame.axes[1], inward_derivative(loose, i, station_param(k)));
      }
    }
    auto const turn = [](patch_side::place& place) {
      for (int const axis : {1, 2}) place.frame.axes[axis] *= -1.0;
    };
    for (patch_side& own : sides_) {
      if (agreement >= 0.0 || !own.given->tangent) continue;
      own.normal_sense = -1.0;
      std::ranges::for_each(own.ends, turn);
      std::ranges::for_each(own.stations, turn);
    }
  }

  // From 0, where the sides on either side of a point meet in a cusp, to 1 where they leave room for a fan.
  double opening(int i) {
    if (!side(i).given->is_point) return 1.0;
    return std::min(1.0, (normalise(side(i - 1).ends[1].derivative) + normalise(side(i + 1).ends[0].derivative)).len());
  }

  void choose_departure(int i, vbl_plate const& loose) {
    patch_side& own = sides_[i];

    // At a corner the two sides fix every derivative.
    double const cosine = -std::cos(QEL_TWO_PI / count_);
    double const height = domain_.side_length() * std::sin(QEL_TWO_PI / count_);
    QELvector* const b = own.departures;
    b[0] = own.ends[0].frame.components_of(-side(i - 1).ends[1].derivative - cosine * own.ends[0].derivative) / height;
    b[3] = own.ends[1].frame.components_of(side(i + 1).ends[0].derivative + cosine * own.ends[1].derivative) / height;

    QELvector thirds[2];
    for (int k = 0; k < 2; ++k) {
      double const s = (k + 1.0) / 3.0;
      thirds[k] = own.at(s).frame.components_of(inward_derivative(loose, i, s));
      if (own.given->tangent) thirds[k][1] = arc_speed(thirds[k].y(), thirds[k].z());
    }
    b[1] = (18.0 * thirds[0] - 9.0 * thirds[1] - 5.0 * b[0] + 2.0 * b[3]) / 6.0;
    b[2] = (18.0 * thirds[1] - 9.0 * thirds[0] - 5.0 * b[3] + 2.0 * b[0]) / 6.0;
    for (int k = 0; k < 2; ++k) {
      QELvector& inner = b[1 + k];
      if (own.given->tangent) {
        // The patch must narrow to a cusp faster than linearly; the middle of the side makes up for it.
        double const inward = std::max(inner.y(), 0.25 * thirds[k].y());
        inner = {inner.x(), opening(i + 2 * k - 1) * inward, 0.0};
        own.belly += inward - inner.y();
      } else if (own.given->is_point) {
        // The fan of directions starts and ends in the tangent planes of the two neighbours.
        inner = interpolate(opening(i), interpolate((k + 1.0) / 3.0, b[0], b[3]), inner);
        inner = b[3 * k] + perpendicular_part(inner - b[3 * k], own.given->at(k).normal);
      }
    }
  }

  // How far a point lies outside the tangent planes of the neighbours.
  double height_over_neighbours(QELvector const& point, double outwards) const {
    double highest = std::numeric_limits<double>::lowest();
    for (patch_side const& own : sides_) {
      for (patch_side::place const& there : own.stations) {
        if (own.given->tangent) highest = std::max(highest, outwards * dot(point - there.point, there.frame.axes[2]));
      }
    }
    return highest;
  }

  // How much too far the patch leaves the convex corner that its sides are cut from. Negative if it does not, or if
  // there is no such corner.
  double relief(vbl_patch const& patch) const {
    double const slack = most_relief * size();
    for (double const outwards : {1.0, -1.0}) {
      if (height_over_neighbours(station_points_, outwards) <= slack)
        return height_over_neighbours(points_inside(patch), outwards) - slack;
    }
    return -size();
  }

  double height_over_neighbours(std::vector<QELvector> const& points, double outwards) const {
    double height = std::numeric_limits<double>::lowest();
    for (QELvector const& point : points) height = std::max(height, height_over_neighbours(point, outwards));
    return height;
  }

  // Between the two stations that lie farthest apart.
  double size() const {
    double longest = 0.0;
    for (QELvector const& from : station_points_) {
      for (QELvector const& to : station_points_) longest = std::max(longest, (to - from).len_sq());
    }
    return std::sqrt(longest);
  }

  std::vector<QELvector> points_inside(vbl_patch const& patch) const {
    std::vector<QELvector> points;
    for (int i = 0; i < count_; ++i) {
      for (int k = 0; k < stations_per_side; ++k) {
        for (double const share : {0.0, 0.25, 0.5, 0.75}) {
          QELpar_pos const uv = interpolate(share, QELpar_pos(), domain_.on_side(i, station_param(k)));
          points.push_back(patch.evaluate(uv, 0, nullptr) - origin_);
        }
      }
    }
    return points;
  }

  std::unique_ptr<vbl_patch> kept_within_corner(double scale, patch_choice choice) const {
    if (patches_change_evenly() && std::ranges::any_of(given_, &vbl_boundary::tangent)) {
      // With a fullness of 1. So which patch is taken is the same for any fullness.
      double const natural = 1.0 / departure_share();
      double const relief_then = natural == scale ? choice.relief : patch_without_folds(natural).relief;
      if (relief_then > 0.0 && relief_then < most_dent * size()) {
        if (choice.relief <= 0.0) return std::move(choice.patch);
        std::unique_ptr<vbl_patch> sunk = sunk_patch(std::min(scale, natural), choice.fairness);
        if (sunk && !normal_web(*sunk).folds()) return sunk;
      }
      if (relief_then > 0.0 && fan_suits_corner()) {
        if (std::unique_ptr<vbl_patch> fan = fan_within_corner()) return fan;
      }
    }
    if (choice.relief <= 0.0) return std::move(choice.patch);
    std::unique_ptr<vbl_patch> inside =
        patches_change_evenly() ? patch_within_corner(scale, choice.fairness) : span_by_fan(given_);
    return inside && relief(*inside) <= 0.0 ? std::move(inside) : std::move(choice.patch);
  }

  patch_choice patch_without_folds(double scale, double waves_borne = d3_large_value) const {
    bool const evenly = patches_change_evenly();
    patch_choice plain = choice_with(scale, 0.0);
    normal_web const normals(*plain.patch);
    double const waves = normals.waviness();
    // A slight fold may go as the patch is faired.
    if (waves > waves_borne || (normals.folds() && (!evenly || waves > most_waves))) return {};
    double const bearable = evenly ? 0.5 * least_waves : least_waves;
    double const nearness = evenly ? 1.0 + plain.relief / (0.2 * most_relief * size()) : 0.0;
    if (!normals.folds() && waves < bearable && nearness <= 0.0) return plain;

    patch_choice fair = choice_with(scale, 1.0);
    normal_web const fair_normals(*fair.patch);
    double const fair_waves = fair_normals.waviness();
    if (normals.folds())
      return fair_normals.folds() || fair_waves > 2.0 * least_waves ? patch_choice() : std::move(fair);
    if (fair_normals.folds()) return plain;
    if (!evenly) return fair_waves < waves ? std::move(fair) : std::move(plain);
    double const fairness = std::max((waves - std::max(fair_waves, bearable)) / bearable, nearness);
    if (fairness >= 1.0) return fair;
    return fairness <= 0.0 ? std::move(plain) : choice_with(scale, fairness);
  }

  patch_choice choice_with(double scale, double fairness) const {
    std::unique_ptr<vbl_patch> patch = faired_patch(scale, fairness);
    double const out = relief(*patch);
    return {std::move(patch), fairness, out};
  }

  // Takes as much of a fullness beyond 1 as there is room for.
  std::unique_ptr<vbl_patch> patch_within_corner(double scale, double fairness) const {
    if (fullness() <= 1.0) return nullptr;
    std::unique_ptr<vbl_patch> patch;
    auto const relief_with = [&](double departure) {
      patch = faired_patch(departure, fairness);
      return relief(*patch);
    };
    if (!lower_to_corner(relief_with, scale / departure_share(), scale) || normal_web(*patch).folds()) return nullptr;
    return patch;
  }

  std::unique_ptr<vbl_patch> fan_within_corner() const {
    std::unique_ptr<vbl_patch> fan;
    auto const relief_with = [&](double fullness) {
      fan = fan_with(fullness);
      return fan ? relief(*fan) : size();
    };
    lower_to_corner(relief_with, 1.0, std::max(1.0, fullness()));
    return fan && fullness() >= 1.0 ? std::move(fan) : fan_with(std::min(1.0, fullness()));
  }

  // Ends with the greatest value that keeps the patch inside.
  template <class Relief>
  bool lower_to_corner(Relief const& relief_with, double least, double wanted) const {
    double const accuracy = 0.01 * most_relief * size();
    auto const missing = [&](double value) { return relief_with(value) + accuracy; };
    double const when_wanted = missing(wanted);
    if (when_wanted <= accuracy) return true;
    double const when_least = missing(least);
    if (when_least > 0.0) return when_least <= accuracy;
    bracketed_root(missing, least, when_least, wanted, when_wanted, accuracy);
    return true;
  }

  bool fan_suits_corner() const {
    std::unique_ptr<vbl_patch> const fan = fan_with(1.0);
    return fan && relief(*fan) <= 0.0;
  }

  std::unique_ptr<vbl_patch> fan_with(double fullness) const {
    std::vector<vbl_boundary> sides(given_.begin(), given_.end());
    for (vbl_boundary& own : sides) own.fullness = fullness;
    return span_by_fan(sides);
  }

  double fullness() const { return std::max(0.0, std::ranges::max(given_, {}, &vbl_boundary::fullness).fullness); }
  double departure_share() const { return interpolate(fullness(), flattest, 1.0); }

  // With a fairness of 1 the patch bends as little as may be.
  std::unique_ptr<vbl_patch> faired_patch(double scale, double fairness) const {
    return patch_on(faired_plate(scale, fairness), scale);
  }

  vbl_plate faired_plate(double scale, double fairness) const {
    vbl_plate plate = plate_for(scale);
    if (fairness == 0.0) return plate;
    vbl_plate const fair = vbl_fairing::with_sides(count_).improved(plate, *patch_on(plate, scale));
    for (int i = 0; i < term_count; ++i) plate.terms[i] = interpolate(fairness, plate.terms[i], fair.terms[i]);
    return plate;
  }

  // Presses the middle of the patch in until all of it lies inside the corner.
  std::unique_ptr<vbl_patch> sunk_patch(double scale, double fairness) const {
    vbl_plate const plate = faired_plate(scale, fairness);
    std::unique_ptr<vbl_patch> patch = patch_on(plate, scale);
    QELvector outwards;
    for (patch_side const& own : sides_) {
      for (patch_side::place const& there : own.stations) {
        if (own.given->tangent) outwards += there.frame.axes[2];
      }
    }
    if (height_over_neighbours(station_points_, 1.0) > height_over_neighbours(station_points_, -1.0))
      outwards = -outwards;
    QELunit_vector const way = normalise(outwards);
    auto const relief_with = [&](double depth) {
      vbl_plate sunk = plate;
      for (int i = 0; i < term_count; ++i) sunk.terms[i] -= depth * dent(term_powers[i]) * way;
      patch = patch_on(sunk, scale);
      return relief(*patch);
    };
    double const deepest = 0.25 * size();
    double const accuracy = 0.01 * most_relief * size();
    auto const missing = [&](double depth) { return relief_with(depth) + accuracy; };
    double const at_first = missing(0.0);
    double depth = 4.0 * most_relief * size(), then = missing(depth);
    while (then > 0.0 && (depth *= 2.0) < deepest) then = missing(depth);
    if (then > 0.0) return nullptr;
    bracketed_root(missing, 0.0, at_first, depth, then, accuracy);
    return patch;
  }

  // The square of what is left of the radius, which is 1 in the middle and 0 round the circle.
  static double dent(powers const& term) {
    if (term.u % 2 || term.v % 2 || term.u + term.v > 4) return 0.0;
    if (term.u + term.v == 0) return 1.0;
    return term.u + term.v == 2 ? -2.0 : term.u == 2 ? 2.0 : 1.0;
  }

  vbl_plate plate_for(double scale) const {
    std::vector<QELvector> departures;
    for (patch_side const& own : sides_) {
      for (int k = 0; k < stations_per_side; ++k)
        departures.push_back(own.departure(station_param(k), own.stations[k].frame, scale));
    }
    return equations_.clamped_to(station_points_, departures);
  }

  std::unique_ptr<vbl_patch> patch_on(vbl_plate const& plate, double scale) const {
    std::vector<vbl_ribbon> ribbons;
    for (int i = 0; i < count_; ++i) {
      auto const missed = [&](double s) -> vbl_ribbon::row {
        patch_side::place const wanted = sides_[i].at(s);
        domain_jet<QELvector> const f = plate.evaluate(domain_.on_side(i, s), 1);
        QELpar_vec const outward = domain_.outward(i);
        return {wanted.point - f[0],
                sides_[i].departure(s, wanted.frame, scale) + outward.du * f[1] + outward.dv * f[2]};
      };
      ribbons.push_back(vbl_ribbon::fit(missed, vbl_ribbon::accuracy * QELresabs));
    }
    return std::make_unique<vbl_patch>(origin_, plate, std::move(ribbons));
  }

  std::span<vbl_boundary const> given_;
  int count_;
  vbl_domain domain_;
  QELposition origin_;
  std::vector<patch_side> sides_;
  std::vector<QELvector> station_points_;
  plate_equations const& equations_;
};

// Turns the normals to one side of the skin.
std::vector<vbl_boundary> facing_alike(std::span<vbl_boundary const> given) {
  std::vector<vbl_boundary> sides(given.begin(), given.end());
  bool const told =
      std::ranges::none_of(sides, [](vbl_boundary const& side) { return side.tangent && side.facing.is_zero(); });
  QELvector area;
  QELposition const origin = sides.front().at(0.0).point;
  for (std::size_t i = 0; i < sides.size() && !told; ++i) {
    for (double const s : {0.0, 0.5}) area += cross(sides[i].at(s).point - origin, sides[i].at(s + 0.5).point - origin);
  }
  for (vbl_boundary& side : sides) {
    if (!side.tangent || dot(side.at(told ? 1.0 : 0.5).normal, told ? side.facing : area) >= 0.0) continue;
    side.at = [turned = std::move(side.at)](double s) {
      vbl_boundary::sample sample = turned(s);
      sample.normal = -sample.normal;
      return sample;
    };
  }
  return sides;
}

std::unique_ptr<vbl_patch> span_between(std::span<vbl_boundary const> sides) {
  std::vector<vbl_boundary> alike = facing_alike(sides);
  std::unique_ptr<vbl_patch> patch = patch_builder(alike).build();
  // A side that ends in a crease cannot be tangent throughout, so it is the first to give up being so at all.
  for (int corners = 2; corners > 0 && !patch; --corners) {
    bool released = false;
    for (vbl_boundary& side : alike) {
      if (side.creased_corners == corners) released |= std::exchange(side.tangent, false);
    }
    if (released) patch = patch_builder(alike).build();
  }
  return patch;
}

// Most patches are made several times in one operation: to see whether the sections round a corner suit each other, for
// the sheet, and again in each further try. What has the same sides is the same patch.
class known_patches {
 public:
  static std::shared_ptr<vbl_patch const> find_or_make(std::span<vbl_boundary const> sides) {
    static known_patches all;
    if (std::exchange(all.operation_, count_of_operations()) != count_of_operations()) all.newest_.clear();
    std::size_t const key = key_of(sides);
    auto const known = std::ranges::find(all.newest_, key, &entry::key);
    if (known != all.newest_.end()) {
      count_solved_curve_points(known->points);
      count_solved_slices(known->slices);
      return known->patch;
    }
    long const points = solved_curve_points(), slices = solved_slices(), refusals = slice_limit::refusals();
    std::shared_ptr<vbl_patch const> const made = span_between(sides);
    if (slice_limit::refusals() != refusals) return made;
    if (all.newest_.size() == most_kept) all.newest_.pop_front();
    all.newest_.push_back({key, made, solved_curve_points() - points, solved_slices() - slices});
    return made;
  }

 private:
  static constexpr std::size_t most_kept = 256;
  struct entry {
    std::size_t key;
    std::shared_ptr<vbl_patch const> patch;  // Null if there is none.
    long points, slices;                     // that it took
  };

  // Of all that a patch goes by. The sides are taken where it samples them first, to the last digit.
  static std::size_t key_of(std::span<vbl_boundary const> sides) {
    std::string text;
    auto const add = [&](auto const&... values) {
      (text.append(reinterpret_cast<char const*>(&values), sizeof values), ...);
    };
    add(QELresabs, QELresfit, GET_ALGORITHMIC_VERSION());
    for (vbl_boundary const& side : sides) {
      add(side.tangent, side.is_point, side.fullness, side.creased_corners, side.facing);
      auto const add_sample = [&](double s) {
        vbl_boundary::sample const here = side.at(s);
        add(here.point, here.derivative, here.normal);
      };
      for (double const end : {0.0, 1.0}) add_sample(end);
      for (int k = 0; k < stations_per_side; ++k) add_sample(station_param(k));
    }
    return std::hash<std::string>()(text);
  }

  std::deque<entry> newest_;
  unsigned long operation_ = 0;
};

}  // namespace

std::shared_ptr<vbl_patch const> vbl_patch::span(std::span<vbl_boundary const> sides) {
  if (sides.size() < 3 || std::ranges::any_of(sides, [](vbl_boundary const& side) { return !side.at; })) return nullptr;
  return known_patches::find_or_make(sides);
}

}  // namespace qel
