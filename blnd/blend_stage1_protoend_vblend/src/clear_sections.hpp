// Sections round a vertex blend that keep clear of one another.
//
// Where two edges run nearly in line, or one is nearly flat, springs cross far from the vertex or behind it, and
// sections that go by such crossings overlap: no patch fits between them. Here each section lies as near the vertex as
// it can without reaching into the next blends.
#pragma once

#include <memory>
#include <vector>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

// One for each coedge. They leave the vertex, and follow one another anticlockwise all round it. Empty if a blend has
// no surface.
std::vector<std::unique_ptr<segend>> make_clear_sections(std::vector<COEDGE*> const& around, ENTITY_LIST const& atts);

}  // namespace qel
