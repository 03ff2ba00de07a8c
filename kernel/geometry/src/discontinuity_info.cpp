/*
 * Keeps a sorted list of parameters, each with an order, in which parameters within the knot
 * tolerance share an entry. Additions all pass through add_discontinuity, which upholds this, so
 * the queries need only filter by order and their results ascend.
 */
#include "kernel/geometry/discontinuity_info.hpp"

#include <algorithm>

#include "kernel/splines/bspline.hpp"

namespace qel {

discontinuity_info::discontinuity_info(std::span<double const> params, std::span<int const> orders) {
  for (std::size_t i = 0; i < std::min(params.size(), orders.size()); ++i) add_discontinuity(params[i], orders[i]);
}

void discontinuity_info::add_discontinuity(double param, int order) {
  // Searching from one tolerance below also finds an entry just under param. If none matches, this
  // is the first entry beyond it, where inserting keeps the list sorted.
  auto const place = std::ranges::lower_bound(entries_, param - spline_knot_tolerance, {}, &entry::param);
  if (place != entries_.end() && place->param <= param + spline_knot_tolerance) {
    // The entry keeps its parameter and takes the lower order, so 2 followed by 1 leaves 1.
    place->order = std::min(place->order, order);
  } else {
    entries_.insert(place, {param, order});
  }
}

void discontinuity_info::merge(std::span<double const> params, int order) {
  for (double const param : params) add_discontinuity(param, order);
}

std::vector<double> discontinuity_info::discontinuities(int order) const {
  std::vector<double> params;
  for (entry const& each : entries_) {
    if (each.order == order) params.push_back(each.param);
  }
  return params;
}

std::vector<double> discontinuity_info::all_discontinuities(int max_order) const {
  std::vector<double> params;
  for (entry const& each : entries_) {
    if (each.order <= max_order) params.push_back(each.param);
  }
  return params;
}

}  // namespace qel
