/*
 * Works out how deep each blend in a list is stacked on other blends of the same list. The list is
 * swept again and again: a face gets its degree once its supports in the list have theirs, and
 * sweeping stops when a pass settles nothing. A degree of 0 means not settled. It stays the result
 * for a face without a blend and for blends that rest on each other in a ring.
 */
#include "blnd/blend_reblendhusk/blend_degrees.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

namespace {

// Nothing while a support is waiting for its own degree, or is missing.
std::optional<int> degree_of(ENTITY const* face, ENTITY_LIST const& faces, std::vector<int> const& degrees) {
  ATTRIB_BLEND const* const att = get_blend_attrib(face);
  if (!att) return std::nullopt;
  int deepest = 0;
  for (ENTITY const* support : att->supports()) {
    int const index = faces.lookup(support);
    if (!support || (index >= 0 && degrees[index] == 0)) return std::nullopt;
    // A support outside the list adds no depth: a blend on two such faces gets 1, and a blend
    // resting on that one gets 2.
    if (index >= 0) deepest = std::max(deepest, degrees[index]);
  }
  return deepest + 1;
}

}  // namespace

std::vector<int> find_blend_degrees(ENTITY_LIST const& faces) {
  QEL_TRACE(blending_module_header, 20, "\n\nfind_blend_degrees called for %d blend faces", faces.count());
  std::vector<int> degrees(faces.count(), 0);
  int passes = 0;
  // Each pass but the last settles a face, or nothing more can be settled.
  for (bool settled = true; settled; ++passes) {
    settled = false;
    for (int i = 0; i < faces.count(); ++i) {
      if (degrees[i] > 0) continue;
      degrees[i] = degree_of(faces[i], faces, degrees).value_or(0);
      settled |= degrees[i] > 0;
    }
  }
  QEL_TRACE(blending_module_header, 20, "\n\tblend faces noted in %d passes max_degree=%d", passes,
            degrees.empty() ? 0 : *std::ranges::max_element(degrees));
  for (int i = 0; i < faces.count(); ++i) {
    QEL_TRACE_ITEMS(blending_module_header, 30, "\n\tbl face i=", i, " bl_degree=", degrees[i], " ", faces[i]);
  }
  return degrees;
}

}  // namespace qel
