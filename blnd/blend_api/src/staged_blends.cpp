/*
 * Makes blends in stages, with a body handed back after each: a sheet from the marked entities, a
 * wire from the sheet and the blank, and at last the completed blends. Origins noted on the sheet
 * and the wire tie the stages together, so that bodies of different runs are not mixed. The
 * preview stands apart and needs neither of the two.
 */
#include "blnd/blend_api/staged_blends.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/src/sheet_origin.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_fix_preview/preview.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Takes the list by value, so that a second attempt starts from the same attributes whatever the
// first did to its copy. The second flag is cleared here, and so tells afterwards of this attempt
// alone.
BODY* attempt_sheet(ENTITY_LIST attribs, bool approximate) {
  QELblnd_use_approx_curves = approximate;
  QELblnd_approx_curves_used = false;
  return make_blend_sheet(attribs);
}

void reject_several_bodies(ENTITY_LIST const& entities) {
  ENTITY_LIST bodies;
  // Entities of one body add it to the list only once, so a count above one means different
  // owners.
  for (ENTITY const* entity : entities) bodies.add(get_owning_body(entity));
  if (bodies.count() > 1) bl_sys_error(BL_NOT_SAME_OWNER, entities.first());
}

}  // namespace

outcome api_make_blend_sheet(ENTITY_LIST const& entities, BODY*& sheet, OrvoOptions* options) {
  return api_frame(
      "api_make_blend_sheet", options,
      [&] {
        check_not_empty(entities);
        for (ENTITY const* entity : entities) check_entity(entity);
      },
      [&] { J_api_make_blend_sheet(entities, options); },
      [&] {
        reject_several_bodies(entities);
        reject_incomplete_marks(entities);
        BODY* const blank = blank_of_request(entities);
        ENTITY_LIST attribs;
        for (ENTITY const* entity : entities) attribs.add(find<ATTRIB_BLEND>(entity));
        // Approximate curves are tried first, in a bulletin block that hands a failure back as an
        // outcome. Exact curves can only help if approximate ones were really used; if not, the
        // first error is passed on as it is.
        outcome const first = bulletin_block([&] { sheet = attempt_sheet(attribs, true); });
        if (!first.ok()) {
          if (!QELblnd_approx_curves_used) check_outcome(first);
          sheet = attempt_sheet(attribs, false);
        }
        note_origin(sheet, blank);
      });
}

outcome api_make_blend_wire(BODY* sheet, BODY* blank, BODY*& wire, OrvoOptions* options) {
  return api_frame(
      "api_make_blend_wire", options,
      [&] {
        check_body(sheet);
        check_body(blank);
      },
      [&] { J_api_make_blend_wire(sheet, blank, options); },
      [&] {
        check_origin(sheet, blank);
        wire = make_blend_wire(sheet, blank);
        if (wire) place_like(wire, blank);
        note_origin(sheet, blank);
        // The wire gets both bodies as its origin, since api_complete_blends checks it against
        // both.
        note_origin(wire, blank, sheet);
        return outcome(wire ? 0 : API_FAILED);
      });
}

outcome api_complete_blends(BODY* wire, BODY* sheet, BODY* blank, OrvoOptions* options) {
  return api_frame(
      "api_complete_blends", options,
      [&] {
        for (BODY const* body : {wire, sheet, blank}) check_body(body);
      },
      [&] { J_api_complete_blends(options); },
      [&] {
        // Of the wire, a missing one is reported as an empty one is.
        if (!sheet || !blank) sys_error(BL_WRONG_INPUT);
        if (wire && wire->wire()) check_origin(wire, blank, sheet);
        return outcome(complete_blends(wire, sheet, blank) ? 0 : API_FAILED);
      });
}

outcome api_preview_blends(BODY* blank, BODY*& preview, ENTITY_LIST const& entities, ENTITY_LIST& failed,
                           OrvoOptions* options) {
  return api_frame(
      {.name = "api_preview_blends", .tells_result = false}, options,
      [&] {
        check_body(blank);
        // A null preview is accepted, as for the first call; one that is given is checked like the
        // blank.
        if (preview) check_body(preview);
        for (ENTITY const* entity : entities) check_entity(entity);
      },
      [&] { J_api_not_available("api_preview_blends", options); },
      [&] {
        // The old preview goes into blend_preview beside the blank and is then replaced by the
        // result, so the two must be different bodies.
        if (preview == blank) sys_error(BL_WRONG_INPUT);
        preview = blend_preview(blank, preview, entities, failed);
      });
}

}  // namespace qel
