/*
 * Finds, takes out, replaces and adds the end sections waiting on a blend, a list linked through
 * `next` whose lookups give the owning link itself, so that an entry can be changed without
 * knowing the one before it.
 */
#include "blnd/blend_stage1_protoend_vblend/src/section_cache.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"

namespace qel {

namespace {

using section_link = std::unique_ptr<segend>;

section_link* cache_of(ATTRIB_BLEND* att) {
  if (ATTRIB_FFBLEND* blend = entity_cast<ATTRIB_FFBLEND>(att)) return &blend->segend_cache();
  if (ATTRIB_CONC_BLEND* blend = entity_cast<ATTRIB_CONC_BLEND>(att)) return &blend->segend_cache();
  return nullptr;
}

template <class Test>
section_link* find_link(ATTRIB_BLEND* att, Test wanted) {
  for (section_link* place = cache_of(att); place && *place; place = &(*place)->next) {
    if (wanted(**place)) return place;
  }
  return nullptr;
}

section_link* link_at(ATTRIB_BLEND* att, VERTEX const* vertex) {
  return find_link(att, [&](segend const& section) { return section.blend_vertex == vertex; });
}

}  // namespace

segend* find_cache_segend(ATTRIB_BLEND* att, VERTEX const* vertex) {
  section_link const* const place = link_at(att, vertex);
  return place ? place->get() : nullptr;
}

std::unique_ptr<segend> retrieve_cache_segend(ATTRIB_BLEND* att, VERTEX const* vertex) {
  section_link* const place = link_at(att, vertex);
  if (!place) return nullptr;
  // Moving the rest of the list up leaves the section with a null `next`, so the caller gets it
  // alone.
  section_link section = std::move(*place);
  *place = std::move(section->next);
  return section;
}

void modify_cache_segend(ATTRIB_BLEND* att, segend const* old_section, std::unique_ptr<segend>&& replacement) {
  section_link* const place = find_link(att, [&](segend const& section) { return &section == old_section; });
  if (!place) return;
  // The tail has to move over first, as the assignment below deletes the old section with whatever
  // it still owns.
  replacement->next = std::move((*place)->next);
  *place = std::move(replacement);
}

void add_cache_segend(ATTRIB_BLEND* att, std::unique_ptr<segend> section) {
  // With A and B cached, C goes into A's `next` and B is deleted; an empty cache takes C as its
  // head.
  if (section_link* const cache = cache_of(att)) (*cache ? (*cache)->next : *cache) = std::move(section);
}

}  // namespace qel
