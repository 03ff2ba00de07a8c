// End sections at a vertex where every edge is blended and none is set back. They are built together, so that they can
// be fitted to one another, and handed out one at a time. A coedge starts at the vertex.
#pragma once

#include <memory>
#include <vector>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

// Null at any other vertex, and at one that a rolling ball can close.
std::unique_ptr<segend> bl_vertedge_geom_new(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge);

// Sections on which the vertex blend's patch cannot be made give way to others before they are handed out. Finding out
// takes as long as making the patch, so while one of these lives it is left out: for a first try that a second can
// follow.
class untried_sections_scope {
 public:
  untried_sections_scope();
  ~untried_sections_scope();
  untried_sections_scope(untried_sections_scope const&) = delete;
  untried_sections_scope& operator=(untried_sections_scope const&) = delete;

  // Whether such sections have been handed out there. At other vertices a second try would find the same ones.
  bool used_at(ENTITY const* vertex) const;
  void note_use(VERTEX const* vertex) { vertices_.push_back(vertex); }

 private:
  std::vector<VERTEX const*> vertices_;
};

// The setback that keeps a blend of no size clear of its two neighbours.
double find_zero_rad_blnd_setback(COEDGE* coedge);

// Sets that on any blend between two of no size.
void spclcase_zerorad_setback(COEDGE* coedge);

}  // namespace qel
