/*
 * Offers two calls that remove blends, each handed to api_frame as a check of the entity types, a
 * journal entry and the work itself.
 */
#include "blnd/blend_api/blend_removal.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

outcome api_delete_blends(ENTITY_LIST const& entities, OrvoOptions* options) {
  return api_frame(
      "api_delete_blends", options,
      [&] {
        for (ENTITY const* entity : entities)
          check_entity_types(entity, {VERTEX_TYPE, EDGE_TYPE, FACE_TYPE, BODY_TYPE});
      },
      [&] { J_api_delete_blends(entities, options); }, [&] { delete_blends(entities); });
}

// Takes faces alone, where api_delete_blends also accepts vertices, edges and bodies. Its journal
// entry is just the notice that there is no procedure.
outcome api_delete_exp_blends(ENTITY_LIST const& faces, OrvoOptions* options) {
  return api_frame(
      "api_delete_exp_blends", options,
      [&] {
        for (ENTITY const* face : faces) check_entity_types(face, {FACE_TYPE});
      },
      [&] { J_api_not_available("api_delete_exp_blends", options); }, [&] { delete_exp_blends(faces); });
}

}  // namespace qel
