/*
 * Keeps the curves in which two surfaces meet, so that the same pair in the same box need not be
 * solved again within an operation. meeting_of goes straight to the intersector unless
 * known_meetings::any() holds and a surface is parametric. Otherwise it searches a list shared by
 * all calls, and adds what it had to solve. The first such call after count_of_operations()
 * changes empties the list.
 */
#include "kernel/boolean/known_meetings.hpp"

#include <array>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "kernel/base/save_stream.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

namespace {

struct known_meeting {
  std::array<double, 8> figures;  // the box and the tolerances, which tell most apart
  std::string surfaces;
  std::shared_ptr<surf_surf_int const> lines;
  long points, slices;  // that it took
  long combination;     // that has come to it last
};

std::vector<known_meeting> meetings;
unsigned long operation_of_meetings = 0;
// A meeting solved in combination 3 costs nothing more there; its first reuse in 4 adds its points
// and slices to the counts, later ones in 4 do not.
long combinations = 0;

std::string text_of(surface const& first, surface const& second) {
  digests_for_shared_objects const unshared;
  text_writer writer;
  first.save_surface();
  second.save_surface();
  return std::move(writer.text);
}

}  // namespace

known_meetings::known_meetings() {
  if (count() == 1) ++combinations;
}

std::shared_ptr<surf_surf_int const> meeting_of(surface const& first, surface const& second, QELbox const& box) {
  bool const may_repeat = known_meetings::any() && (first.parametric() || second.parametric());
  if (!may_repeat) return int_surf_surf(first, second, box);
  if (std::exchange(operation_of_meetings, count_of_operations()) != count_of_operations()) meetings.clear();
  QELposition const low = box.low(), high = box.high();
  std::array const figures{low.x(), low.y(), low.z(), high.x(), high.y(), high.z(), QELresabs, QELresfit};
  std::optional<std::string> surfaces;
  for (known_meeting& each : meetings) {
    if (each.figures != figures) continue;
    // Written out at most once per call, and only after the eight figures match exactly.
    if (!surfaces) surfaces = text_of(first, second);
    if (each.surfaces != *surfaces) continue;
    // Another try has to pay for it once, as if it was found again.
    if (std::exchange(each.combination, combinations) != combinations) {
      count_solved_curve_points(each.points);
      count_solved_slices(each.slices);
    }
    return each.lines;
  }

  long const points = solved_curve_points(), slices = solved_slices(), refusals = slice_limit::refusals();
  std::shared_ptr<surf_surf_int const> const lines = int_surf_surf(first, second, box);
  // A result during which a slice was refused goes to the caller but is not kept, so a later call
  // solves it anew.
  if (slice_limit::refusals() != refusals) return lines;
  long const new_points = solved_curve_points() - points, new_slices = solved_slices() - slices;
  if (!surfaces) surfaces = text_of(first, second);
  meetings.push_back({figures, std::move(*surfaces), lines, new_points, new_slices, combinations});
  return lines;
}

}  // namespace qel
