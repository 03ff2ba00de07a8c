/*
 * Gathers curvatures measured along coedges into entries of like value, and later averages those
 * that belong to a chosen set of coedges. An entry keeps the value that founded it and the
 * measurements filed under it, each with its coedge, so the average is of the measurements and not
 * of founding values. Further means give a typical direction, position and normal of a set.
 */
#include "blnd/blend_reblendhusk/src/curvature_list.hpp"

#include <algorithm>
#include <ranges>

#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

template <class Measure>
QELunit_vector mean_direction(ENTITY_LIST const& coedges, Measure const& measure) {
  QELvector sum;
  for (COEDGE const* coedge : coedges.array<COEDGE>()) sum += measure(coedge);
  return normalise(sum);
}

}  // namespace

void insert_cvtr(double cvtr, attitude att, COEDGE const* coedge, double tol, char_cvtr_list& list) {
  // The band is a share of the new value, and an entry's founding value does not drift as the
  // entry fills. With `tol` 0.1 a curvature of 0.5 has a band of 0.05: it joins an entry of 0.47
  // but not one of 0.44.
  double const band = std::abs(cvtr * tol);
  auto const near = [&](char_cvtr const& entry) { return entry.att == att && std::abs(entry.cvtr - cvtr) < band; };
  // A zero is near nothing, and flat faces are all zeros.
  auto const entry = band > 0.0 ? std::ranges::find_if(list.rbegin(), list.rend(), near) : list.rend();
  REBLEND_TRACE(
      40, "\n\tinsert_cvtr called: cvtr ", cvtr, " cvtr_tol ", band, " coedge ", coedge,
      entry != list.rend() ? "\n\t\tinsert_cvtr: occurrence added" : "\n\t\tinsert_cvtr: new sublist started");
  if (entry != list.rend()) {
    entry->occs.push_back({coedge, cvtr});
  } else {
    list.push_back({cvtr, att, {{coedge, cvtr}}});
  }
}

std::optional<double> get_signed_cvtr(char_cvtr_list const& list, ENTITY_LIST const& coedges, attitude att, double ref,
                                      double tol) {
  // A reference of zero makes the band zero, and so gives no mean. Attitudes must be equal: an
  // `either` entry does not answer for `along`.
  double const least = curvature_tolerance(), band = std::abs(2.0 * ref * tol);
  double sum = 0.0;
  int count = 0;
  for (char_cvtr const& entry : list) {
    if (entry.att != att || std::abs(entry.cvtr) <= least || std::abs(entry.cvtr - ref) >= band) continue;
    for (char_cvtr::occurrence const& met : entry.occs) {
      if (!coedges.contains(met.coedge)) continue;
      // An entry may have taken in a curvature of another kind that was near enough.
      sum += met.cvtr;
      ++count;
    }
  }
  return count > 0 ? std::optional(sum / count) : std::nullopt;
}

QELunit_vector get_av_mid_normal(ENTITY_LIST const& coedges) {
  return mean_direction(coedges, [](COEDGE const* coedge) { return coedge_mid_dir(coedge); });
}

QELposition get_av_off_mid_point(ENTITY_LIST const& coedges) {
  QELvector sum;
  for (COEDGE const* coedge : coedges.array<COEDGE>()) sum += coedge_mid_pos(coedge).from_origin();
  // The list must not be empty, as its count divides the sum.
  return QELposition(sum / coedges.iteration_count());
}

QELunit_vector get_av_bl_normal(ENTITY_LIST const& coedges) {
  return mean_direction(coedges, [](COEDGE const* coedge) { return coedge_mid_norm(coedge); });
}

}  // namespace qel
