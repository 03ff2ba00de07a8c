#include "blnd/blend_stage2/src/swallowed_features.hpp"

#include <algorithm>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

// A part that hangs on by a neck reaches far beyond the sheet, and with the pieces of the cut faces is no small share
// of the body.
void reject_severed_part(BODY const* blank, swallowed_faces const& going) {
  constexpr double near_sheet = 0.1;   // of its size
  constexpr double small_part = 0.25;  // of the area that is left
  constexpr double rough_accuracy = 1e-2;
  QELbox sheet;
  for (FACE const* face : going.adopted) sheet |= get_face_box(face);
  sheet = enlarge_box(sheet, near_sheet * sheet.diagonal());
  std::vector<FACE*> const faces = going.swallowed.array<FACE>();
  if (std::ranges::all_of(faces, [&](FACE const* face) { return sheet >> get_face_box(face); })) return;

  double excess = 0.0;
  for (FACE const* face : going.discarded.array<FACE>()) {
    if (get_owning_body(face) == blank) excess += face_area(face, rough_accuracy) / small_part;
  }
  for (FACE const* face : faces_of(faces.front()->shell())) {
    if (!going.discarded.contains(face) && (excess -= face_area(face, rough_accuracy)) < 0.0) return;
  }
  sys_error(BOOL_INCONSISTENT_RELATIONS);
}

}  // namespace qel
