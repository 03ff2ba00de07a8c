#include "kernel/boolean/known_meetings.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

struct known_meeting {
  std::unique_ptr<surface> first, second;
  std::array<double, 6> box;
  std::array<double, 2> tolerances;
  std::shared_ptr<surf_surf_int const> lines;
};

std::vector<known_meeting> meetings;

bool is_same(surface const& a, surface const& b) { return a == b && a.param_range() == b.param_range(); }

// To the last digit, unlike points that are compared.
std::array<double, 6> sides_of(QELbox const& box) {
  QELposition const low = box.low(), high = box.high();
  return {low.x(), low.y(), low.z(), high.x(), high.y(), high.z()};
}

}  // namespace

known_meetings::~known_meetings() {
  if (count() == 1) std::vector<known_meeting>().swap(meetings);
}

std::shared_ptr<surf_surf_int const> meeting_of(surface const& first, surface const& second, QELbox const& box) {
  bool const may_repeat = known_meetings::any() && (first.parametric() || second.parametric());
  if (!may_repeat) return int_surf_surf(first, second, box);
  std::array const sides = sides_of(box);
  std::array<double, 2> const tolerances{QELresabs, QELresfit};
  auto const known = std::ranges::find_if(meetings, [&](known_meeting const& each) {
    return each.box == sides && each.tolerances == tolerances && is_same(*each.first, first) &&
           is_same(*each.second, second);
  });
  if (known != meetings.end()) return known->lines;
  std::shared_ptr<surf_surf_int const> const lines = int_surf_surf(first, second, box);
  meetings.push_back({first.copy_surf(), second.copy_surf(), sides, tolerances, lines});
  return lines;
}

}  // namespace qel
