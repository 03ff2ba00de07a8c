#include "tests/runner/concurrent_blends.hpp"

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blending.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace scenarios {

std::string convert_to_concurrent(ENTITY_LIST const& marked) {
  bulletin_board board;
  convert_to_conc_blends(marked);
  board.keep();
  for (ENTITY const* entity : marked) {
    auto const blends = attribs_of<ATTRIB_BLEND>(entity);
    if (blends.size() != 1 || !is_ATTRIB_CONC_BLEND(blends[0])) return "a blend was not converted";
  }
  return {};
}

std::string check_marched(ENTITY_LIST const& marked, OrvoOptions* options) {
  bulletin_board trial;
  BODY* sheet = nullptr;
  if (!api_make_blend_sheet(marked, sheet, options).ok()) return {};
  bool any_marched = false;
  for (FACE const* face : faces_of(sheet)) {
    ATTRIB_EXPBLEND const* const mark = find_expblend_attrib(face);
    ATTRIB_BLEND const* const blend = mark ? mark->imp_blend() : nullptr;
    if (!blend || !is_EDGE(blend->owner())) continue;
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
