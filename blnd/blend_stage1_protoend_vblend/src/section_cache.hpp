// The end sections that wait on an edge blend until stage one asks for them: at most two, each known by its vertex.
//
// The blend owns them. An attribute that is no edge blend has an empty cache, which cannot be changed.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ATTRIB_BLEND;

// The first for that vertex, or null.
segend* find_cache_segend(ATTRIB_BLEND* att, VERTEX const* vertex);
std::unique_ptr<segend> retrieve_cache_segend(ATTRIB_BLEND* att, VERTEX const* vertex);

// Takes the replacement only if the old section is cached here; that is then deleted.
void modify_cache_segend(ATTRIB_BLEND* att, segend const* old_section, std::unique_ptr<segend>&& replacement);

// Displaces the second entry, if there is one. The section may be null.
void add_cache_segend(ATTRIB_BLEND* att, std::unique_ptr<segend> section);

}  // namespace qel
