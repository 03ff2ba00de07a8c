/*
 * Keeps the blend attributes that are still to be worked on, in one set for the whole graph or in
 * separate sets for sequences and nodes. A set pairs its own pending list with a pointer to a list
 * shared with other sets, and additions and removals go to both so that they stay in step.
 * imp_atts chooses the set, and move_bl_attrib_to_list_end puts an attribute back for a later try.
 */
#include "blnd/blend_stage1_graph/graph_attributes.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

template <class Test>
std::unique_ptr<graph_impl_atts> set_of_those(ENTITY_LIST& all, int limit, Test belongs) {
  ENTITY_LIST chosen;
  for (ENTITY* entry : all) {
    ATTRIB_BLEND* att = entity_cast<ATTRIB_BLEND>(entry);
    if (att && belongs(att)) chosen.add(att);
  }
  return std::make_unique<graph_impl_atts>(all, chosen, limit);
}

bool succeeded(ATTRIB_BLEND const* att) {
  auto const* edge_blend = entity_cast<ATTRIB_FFBLEND>(att);
  return att->n_sheet_faces() > 0 || att->accept_zero_face_attr() || (edge_blend && edge_blend->is_zero());
}

}  // namespace

// The set keeps a pointer to the shared list, which must therefore outlive it, but copies the
// entries of atts. n_initial stays fixed when attributes come and go later.
graph_impl_atts::graph_impl_atts(ENTITY_LIST& all, ENTITY_LIST const& atts, int limit)
    : repeat_limit(limit), all_atts(&all) {
  for (ENTITY* entry : atts) pending.add(entity_cast<ATTRIB_BLEND>(entry));
  n_initial = pending.count();
}

void graph_impl_atts::add_imp_att(ATTRIB_BLEND* att) {
  pending.add(att);
  all_atts->add(att);
}

void graph_impl_atts::remove_imp_att(ATTRIB_BLEND* att) {
  pending.remove(att);
  all_atts->remove(att);
}

void graph_impl_atts::clear_atts() {
  for (ATTRIB_BLEND* att : pending.array<ATTRIB_BLEND>()) remove_imp_att(att);
}

bool graph_impl_atts::tried_all_atts() const {
  return std::ranges::all_of(pending.array<ATTRIB_BLEND>(),
                             [](ATTRIB_BLEND const* att) { return att->attempt_count() > 0; });
}

// Without the test for an empty list, a set with nothing pending would count as a failure, because
// none_of is true for an empty range.
bool graph_impl_atts::none_succeeded() const {
  return !pending.empty() && std::ranges::none_of(pending.array<ATTRIB_BLEND>(), succeeded);
}

// An attribute is judged by its own attempts, anything else by the number of passes. With a limit
// of 3 and 4 initial attributes, the fourth attempt or the thirteenth pass is too many.
bool graph_impl_atts::too_many_repeats(ENTITY const* att, int passes) const {
  auto const* blend = entity_cast<ATTRIB_BLEND>(att);
  return blend ? blend->attempt_count() > repeat_limit : n_initial * repeat_limit < passes;
}

void blend_seq::set_imp_atts(ENTITY_LIST& all, int limit) {
  atts = set_of_those(all, limit, [&](ATTRIB_BLEND* att) { return is_sequence_attrib(att); });
}

// Sorting by position in the shared list makes the node take its attributes in the same order as
// the list does.
void blend_node::set_imp_atts(ENTITY_LIST& all, int limit) {
  std::vector<ATTRIB_BLEND*> own = attribs_of<ATTRIB_BLEND>(vertex);
  std::erase_if(own, [&](ATTRIB_BLEND const* att) { return !all.contains(att); });
  std::ranges::sort(own, {}, [&](ATTRIB_BLEND const* att) { return all.lookup(att); });
  atts = std::make_unique<graph_impl_atts>(all, ENTITY_LIST(own), limit);
}

void blend_graph::set_imp_atts(ENTITY_LIST& all, int limit) {
  // A concurrent blend finds its own way, so it belongs to no sequence.
  atts = set_of_those(all, limit, [&](ATTRIB_BLEND const* att) {
    return !per_seq || is_BODY(att->owner()) || is_ATTRIB_CONC_BLEND(att);
  });
}

graph_impl_atts* blend_graph::imp_atts(blend_seq const* seq) const { return (per_seq && seq ? seq->atts : atts).get(); }

graph_impl_atts* blend_graph::imp_atts(blend_node const* node) const {
  return (per_seq && node ? node->atts : atts).get();
}

void blend_graph::clear_all_atts() const {
  for (ENTITY const* att : *all_imp_atts()) all_imp_atts()->remove(att);
}

// Removing and adding again puts the attribute last in the shared list as well as in the pending
// one.
int move_bl_attrib_to_list_end(ATTRIB_BLEND* att, graph_impl_atts& set, ENTITY* new_owner) {
  set.remove_imp_att(att);
  set.add_imp_att(att);
  int const position = set.pending.lookup(att);
  if (new_owner) att->move(new_owner);
  if (auto* edge_blend = entity_cast<ATTRIB_FFBLEND>(att)) edge_blend->set_def_plane(NULL_REF);
  QEL_TRACE_ITEMS(blndtop_module_header, 10, "\nmoving blend attribute ", att, " to end of list (", position, ")");
  return position;
}

}  // namespace qel
