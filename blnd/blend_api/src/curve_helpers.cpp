/*
 * Runs two blend operations inside the frame of an API call, and rejects edges and other entities
 * that cannot take part in a blend. Both API functions hand api_frame their checks, their journal
 * entry and their work as separate steps. The two checks at the end signal an error together with
 * the entity that caused it.
 */
#include "blnd/blend_api/curve_helpers.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_geom/blend_cross_curve.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Zero stands for success. A result that is neither done nor too big counts as a bad slice.
int code_of(cross_curve_result result) {
  return result == cross_curve_done ? 0 : result == cross_curve_too_big ? int{BL_BLEND_TOO_BIG} : int{VRBLN_BAD_SLICE};
}

}  // namespace

outcome api_smooth_edges_to_curve(ENTITY_LIST const& edges, CURVE*& along, EDGE*& first, EDGE*& last,
                                  OrvoOptions* options) {
  return api_frame(
      "api_smooth_edges_to_curve", options,
      [&] {
        if (edges.count() < 1) sys_error(API_NO_EDGE);
        for (ENTITY const* edge : edges) check_edge(edge);
      },
      [&] { J_api_smooth_edges_to_curve(edges, options); },
      [&] {
        // The curve gets its add() before it is handed out. A chain without geometry leaves along
        // null, though first and last are set all the same.
        edge_chain_curve const chain = smooth_edges_to_curve(edges);
        if (chain.geometry) chain.geometry->add();
        along = chain.geometry;
        first = chain.first;
        last = chain.last;
      });
}

// A failure to make the curve comes back as the number in the outcome, while a wrong argument is
// signalled by the checks.
outcome api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                   OrvoOptions* options) {
  return api_frame(
      {.name = "api_make_blend_cross_curve", .opening = "entering"}, options,
      [&] {
        check_entity(blend);
        if (!is_a<ATTRIB_BLEND>(static_cast<ENTITY const*>(blend))) sys_error(API_WRONG_ENTITY_TYPE);
      },
      [&] { J_api_make_blend_cross_curve(blend, param, options); },
      [&] { return outcome(code_of(make_blend_cross_curve(blend, param, cross))); });
}

void check_blended_edge(EDGE const* edge) {
  // The general check comes first, as the next two already use the edge.
  check_edge(edge);
  if (!edge->geometry()) bl_sys_error(BL_BLENDED_EDGE_NULL_GEOM, edge);
  if (!face_across(edge->coedge())) bl_sys_error(BL_ON_SH_BNDRY, edge);
}

// What is not an edge has to pass check_entity and no more; an edge needs a curve besides.
void check_holdline_blend_entity(ENTITY const* entity) {
  check_entity(entity);
  EDGE const* const edge = entity_cast<EDGE>(entity);
  if (edge && !edge->geometry()) bl_sys_error(BL_HOLDLINE_NULL_GEOM, edge);
}

}  // namespace qel
