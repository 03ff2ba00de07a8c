/*
 * Gathers the open board's made or changed faces and edges once, on construction, with a box for
 * each, so that searches by place compare boxes first. What the board changes afterwards is not
 * seen.
 */
#include "blnd/blend_stage4/src/changed_parts.hpp"

#include <vector>

#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

bool is_new(ENTITY const* entity) { return entity->bulletin_type() == CREATE_BULLETIN; }

changed_faces::changed_faces() {
  for (ENTITY const* entity : entities_changed_in_board()) {
    FACE const* const face = entity_cast<FACE>(entity);
    if (!face || !face->geometry() || !face->loop()) continue;
    faces_.push_back(face);
    boxes_.push_back(get_face_box(face));
  }
  // any_near makes the same comparison, so the tree is built just where it will be read; 16 faces
  // or fewer are gone through box by box.
  if (faces_.size() > many) tree_ = box_tree(boxes_);
}

changed_edges::changed_edges() {
  std::vector<QELbox> boxes;
  for (ENTITY* entity : entities_changed_in_board()) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->geometry() || !edge->coedge()) continue;
    edges_.push_back(edge);
    boxes.push_back(get_edge_box(edge));
  }
  tree_ = box_tree(boxes);
}

std::vector<EDGE*> changed_edges::near(QELbox const& region) const {
  std::vector<EDGE*> found;
  for (int const index : tree_.overlapping(region, QELresabs)) found.push_back(edges_[index]);
  return found;
}

}  // namespace qel
