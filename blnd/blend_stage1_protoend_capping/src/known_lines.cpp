/*
 * Spares an operation from searching again for surface intersections that were costly to find. A
 * request is matched first by nine numbers, then by a text of its surfaces and seeds, which is
 * written at most once per call. A match gives a copy of the stored lines and spends their
 * recorded cost again; otherwise the search runs, and its cost decides whether the lines are
 * stored.
 */
#include "blnd/blend_stage1_protoend_capping/src/known_lines.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "blnd/blend_util_init/retry_allowance.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/bulletin_board.hpp"

namespace qel {

namespace {

// What took less is found again as quickly as it is looked up.
constexpr long least_points = 500;

struct known_lines {
  std::array<double, 9> figures;  // the box and the tolerances, which tell most apart
  std::string definition;
  surf_surf_list lines;
  retry_allowance::cost cost;
};

std::vector<known_lines> memory;
std::uint64_t operation_of_memory = 0;

void forget_earlier_operations() {
  if (operation_of_memory == operation_under_way()) return;
  operation_of_memory = operation_under_way();
  memory.clear();
}

// The saving functions are not handed the writer, so it has to exist before the first of them is
// called. Order counts: the same two surfaces swapped make another text, and so another request.
std::string definition_of(surface const& first, surface const& second, std::span<help_point const> seeds,
                          bool only_there) {
  digests_for_shared_objects const unshared;
  text_writer writer;
  save_surface(&first);
  save_surface(&second);
  write_logical(only_there);
  for (help_point const& seed : seeds) {
    write_position(seed.position);
    for (QELpar_pos const& uv : {seed.uv1, seed.uv2}) {
      write_real(uv.u);
      write_real(uv.v);
    }
    write_int(seed.type);
    write_logical(seed.on_boundary);
  }
  return std::move(writer.text);
}

}  // namespace

surf_surf_list lines_once(surface const& first, surface const& second, QELbox const& box,
                          std::span<help_point const> seeds, bool only_there, line_finder const& find) {
  if (!first.parametric() && !second.parametric()) return find();
  forget_earlier_operations();
  QELposition const low = box.low(), high = box.high();
  std::array const figures{low.x(), low.y(), low.z(), high.x(), high.y(), high.z(), QELresabs, QELresfit, QELresnor};
  std::optional<std::string> definition;
  auto const define = [&] { return definition_of(first, second, seeds, only_there); };
  for (known_lines const& each : memory) {
    // Compared exactly: a box or tolerance that differs in its last bit is a miss.
    if (each.figures != figures) continue;
    if (!definition) definition = define();
    if (each.definition != *definition) continue;
    retry_allowance::spend(each.cost);
    return copy_records(each.lines.get());
  }

  retry_allowance::cost const before = retry_allowance::spent_so_far();
  if (!definition) definition = define();
  surf_surf_list lines = find();
  retry_allowance::cost const cost = retry_allowance::spent_so_far() - before;
  // With 300 points and 250 slices the sum is 550 and the lines are kept; with 499 in all, or
  // after any refusal, they are not. The list takes its own copy because the caller owns what is
  // returned.
  if (cost.points + cost.slices >= least_points && cost.refusals == 0)
    memory.push_back({figures, std::move(*definition), copy_records(lines.get()), cost});
  return lines;
}

}  // namespace qel
