#include "kernel/blend_surfaces/src/vbl_fairing.hpp"

#include <cmath>
#include <map>

namespace qel {

namespace {

constexpr int term_count = vbl_plate::term_count;
constexpr int rays_per_side = 4;
constexpr double caution = 1e-5;  // how much a change of the plate costs by itself

// A face that caps another blend goes on beyond its sides, where the plate must not make up for a calmer middle.
constexpr double apron = 0.3;         // round the polygon, as a share of its size
constexpr double apron_weight = 0.1;  // of its bends

// Gauss's, over the unit interval. Most of a patch's bending is close to its sides.
struct quadrature_node {
  double at, weight;
};
constexpr quadrature_node rings[] = {{0.0198550717512, 0.0506142681452}, {0.101666761293, 0.111190517227},
                                     {0.237233795042, 0.156853322939},   {0.408282678752, 0.181341891689},
                                     {0.591717321248, 0.181341891689},   {0.762766204958, 0.156853322939},
                                     {0.898333238707, 0.111190517227},   {0.980144928249, 0.0506142681452}};
constexpr quadrature_node apron_rings[] = {{0.112701665379, 5.0 / 18}, {0.5, 8.0 / 18}, {0.887298334621, 5.0 / 18}};

// What the ribbons must be for the patch to vanish on its sides, together with its slope.
std::vector<vbl_ribbon> cancelling_ribbons(vbl_domain const& domain, vbl_plate const& plate) {
  constexpr double accuracy = 1e-9;
  std::vector<vbl_ribbon> ribbons;
  for (int side = 0; side < domain.sides(); ++side) {
    auto const opposite = [&](double s) -> vbl_ribbon::row {
      domain_jet<QELvector> const f = plate.evaluate(domain.on_side(side, s), 1);
      return {-f[0], domain.outward(side).du * f[1] + domain.outward(side).dv * f[2]};
    };
    ribbons.push_back(vbl_ribbon::fit(opposite, accuracy));
  }
  return ribbons;
}

}  // namespace

vbl_fairing const& vbl_fairing::with_sides(int sides) {
  static std::map<std::pair<int, bool>, vbl_fairing> made;
  std::pair const key(sides, patches_favour_no_side());
  auto const found = made.find(key);
  return found != made.end() ? found->second : made.emplace(key, vbl_fairing(sides, key.second)).first->second;
}

vbl_fairing::vbl_fairing(int sides, bool favours_no_side) {
  vbl_domain const domain(sides);
  for (int side = 0; side < sides; ++side) {
    for (int ray = 0; ray < rays_per_side; ++ray) {
      QELpar_pos const end = domain.on_side(side, (ray + 0.5) / rays_per_side);
      auto const add_station = [&](double reach, double weight) {
        stations_.push_back({interpolate(reach, QELpar_pos(), end), std::sqrt(reach * weight)});
      };
      for (quadrature_node const& ring : rings) add_station(ring.at, ring.weight);
      for (quadrature_node const& ring : apron_rings)
        add_station(1.0 + apron * ring.at, apron_weight * apron * ring.weight);
    }
  }

  // One patch takes three terms, an axis each.
  static_assert(term_count % 3 == 0);
  for (int first = 0; first < term_count; first += 3) {
    vbl_plate plate{};
    for (int const axis : {0, 1, 2}) plate.terms[first + axis][axis] = 1.0;
    std::vector<QELvector> const bends = bends_of(vbl_patch(QELposition(), plate, cancelling_ribbons(domain, plate)));
    bends_.resize(bends.size());
    for (std::size_t i = 0; i < bends.size(); ++i) {
      for (int const axis : {0, 1, 2}) bends_[i][first + axis] = bends[i][axis];
    }
  }

  std::vector<double> matrix(term_count * term_count);
  double sum = 0.0;
  for (auto const& bend : bends_) {
    for (int a = 0; a < term_count; ++a) {
      for (int b = 0; b < term_count; ++b) matrix[a * term_count + b] += bend[a] * bend[b];
      sum += bend[a] * bend[a];
    }
  }
  int term = 0;
  for (int u = 0; u <= vbl_plate::degree; ++u) {
    // So weighted, the squares of all terms of one degree add up to the same in whatever direction u runs.
    double weight = 1.0;
    for (int v = 0; u + v <= vbl_plate::degree; ++v, ++term) {
      if (v > 0 && favours_no_side) weight *= static_cast<double>(v) / (u + v);
      matrix[term * (term_count + 1)] += caution * sum * weight;
    }
  }
  matrix_.emplace(std::move(matrix), term_count);
}

std::vector<QELvector> vbl_fairing::bends_of(vbl_patch const& patch) const {
  std::vector<QELvector> bends;
  for (station const& here : stations_) {
    QELvector d[5];
    patch.evaluate(here.uv, 2, d);
    bends.push_back(here.weight * d[2]);
    bends.push_back(std::sqrt(2.0) * here.weight * d[3]);
    bends.push_back(here.weight * d[4]);
  }
  return bends;
}

vbl_plate vbl_fairing::improved(vbl_plate const& plate, vbl_patch const& patch) const {
  vbl_plate better = plate;
  std::vector<QELvector> const present = bends_of(patch);
  for (int const axis : {0, 1, 2}) {
    std::array<double, term_count> change{};
    for (std::size_t i = 0; i < present.size(); ++i) {
      for (int a = 0; a < term_count; ++a) change[a] -= bends_[i][a] * present[i][axis];
    }
    if (!matrix_->solve(change)) return plate;
    for (int a = 0; a < term_count; ++a) better.terms[a][axis] += change[a];
  }
  return better;
}

}  // namespace qel
