/*
 * Turns the blends of marked entities into concurrent ones and tests the result by blending. Both
 * checks answer a complaint as text, empty when there is none. The conversion is judged by the
 * attributes found before and after it, the marching by those faces of a trial sheet that were
 * made for edges.
 */
#include "tests/runner/concurrent_blends.hpp"

#include <algorithm>
#include <iterator>
#include <memory>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blending.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace scenarios {

namespace {

// A side without a radius law counts as changing, so both laws must exist and be constant.
bool keeps_its_size(ATTRIB_VAR_BLEND const& blend) {
  auto const is_const = [&](blend_surface_side side) {
    double size = 0.0;
    std::unique_ptr<var_radius> const law = blend.make_radius_object(side);
    return law && law->is_const(&size);
  };
  return is_const(blend_left) && is_const(blend_right);
}

// A stop rules out an edge blend of whatever kind, so it is asked first. A variable blend is
// settled by its own line and does not reach the last one.
bool is_convertible(ATTRIB_BLEND const* blend) {
  if (auto const* on_edge = entity_cast<ATTRIB_FFBLEND>(blend); on_edge && has_stop(*on_edge)) return false;
  auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  if (variable) return variable->is_VOR_VAR_CHAMFER() && keeps_its_size(*variable);
  return is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend) || is_ATTRIB_VBLEND(blend);
}

}  // namespace

std::string convert_to_concurrent(ENTITY_LIST const& marked) {
  // A fix that failed may have left marks of other kinds, and then all stay as they are.
  auto const blend_on = [](ENTITY const* entity) { return find<ATTRIB_BLEND>(entity); };
  // Read before the conversion, which may replace these attributes, and in the order of the
  // entities, so that both states can be compared pair by pair.
  std::vector<ATTRIB_BLEND*> before;
  std::ranges::transform(marked, std::back_inserter(before), blend_on);
  bool const all = std::ranges::all_of(before, is_convertible);

  bulletin_board board;
  convert_to_conc_blends(marked);
  board.keep();
  // Unchanged means the very same attributes, compared by pointer.
  if (!all) return std::ranges::equal(marked, before, {}, blend_on) ? "" : "only some blends were converted";
  for (ENTITY const* entity : marked) {
    // An old blend left beside the new one would make two.
    auto const blends = attribs_of<ATTRIB_BLEND>(entity);
    if (blends.size() != 1 || !is_ATTRIB_CONC_BLEND(blends[0])) return "a blend was not converted";
  }
  return {};
}

std::string check_marched(ENTITY_LIST const& marked, OrvoOptions* options) {
  auto const is_concurrent = [](ENTITY const* entity) { return is_ATTRIB_CONC_BLEND(find<ATTRIB_BLEND>(entity)); };
  if (!std::ranges::all_of(marked, is_concurrent)) return {};
  // This board is not kept, so every return below takes the sheet back.
  bulletin_board trial;
  BODY* sheet = nullptr;
  if (!api_make_blend_sheet(marked, sheet, options).ok()) return {};
  bool any_marched = false;
  for (FACE const* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* const mark = find_expblend_attrib(face);
    ATTRIB_BLEND const* const blend = mark ? mark->imp_blend() : nullptr;
    if (!blend || !is_EDGE(blend->owner())) continue;
    // Set before the test, so that a sheet with faces for vertices alone does not pass for want of
    // anything to test.
    any_marched = true;
    auto const* const concurrent = entity_cast<ATTRIB_CONC_BLEND>(blend);
    if (!concurrent || !concurrent->march() || !concurrent->march()->first_slice) {
      return "a face of the blend sheet was not marched";
    }
  }
  return any_marched ? "" : "no face of the blend sheet was made for an edge";
}

}  // namespace scenarios

}  // namespace qel
