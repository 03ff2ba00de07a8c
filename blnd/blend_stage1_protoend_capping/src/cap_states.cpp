/*
 * Keeps the set of faces that a cap may have to close against, and hands out the states of a
 * depth-first search for caps one at a time. A face set starts from one coedge or from a given
 * list, and remembers the body that owns it. Its tests then accept either that whole body or, by
 * sequence, just the listed faces. Each search state builds its successors on first demand and
 * gives them up in order.
 */
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"

#include <algorithm>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

blend_seq* find_sequence(blend_graph const* graph, FACE const* face) {
  ATTRIB_EXPBLEND const* made = find_expblend_attrib(face);
  return graph && made && made->imp_blend() ? graph->find_sequence(made->imp_blend()) : nullptr;
}

cap_open_faces::cap_open_faces(COEDGE* coedge, bool by_sequence, cap_open_faces* first_neighbour,
                               cap_open_faces* second_neighbour)
    : first_neighbour_(first_neighbour), second_neighbour_(second_neighbour) {
  if (!coedge) return;
  faces_ = new LOP_PROTECTED_LIST;
  faces_->add_ent(coedge->face());
  body_ = get_owning_body(coedge);

  blend_graph const* graph = current_blend_graph();
  blend_seq const* sequence = find_sequence(graph, coedge->face());
  // Faces without a sequence also yield null, so going on would match them all to each other.
  if (!sequence) return;
  for (FACE* face : faces_of(body_)) {
    if (find_sequence(graph, face) == sequence) faces_->add_ent(face);
  }
  by_sequence_ = by_sequence && caps_close_one_sequence();
}

cap_open_faces::cap_open_faces(ENTITY_LIST const& faces, bool by_sequence, cap_open_faces* first_neighbour,
                               cap_open_faces* second_neighbour)
    : faces_(new LOP_PROTECTED_LIST),
      by_sequence_(by_sequence && caps_close_one_sequence()),
      first_neighbour_(first_neighbour),
      second_neighbour_(second_neighbour) {
  for (ENTITY* entity : faces) {
    if (is_FACE(entity)) faces_->add_ent(entity);
  }
  body_ = get_owning_body(face(0));
}

cap_open_faces::~cap_open_faces() {
  // The list is null if the set was built from a null coedge.
  if (faces_) entity_loser()(faces_);
}

FACE* cap_open_faces::face(int index) const { return faces_ ? entity_cast<FACE>(faces_->list()[index]) : nullptr; }

BODY* cap_open_faces::body() const { return body_ ? body_ : get_owning_body(face(0)); }

bool cap_open_faces::is_tool_face(FACE const* face) const {
  BODY const* sheet = body();
  return sheet && get_owning_body(face) == sheet;
}

bool cap_open_faces::is_blend_face(FACE const* face) const {
  // By sequence, another blend's face in the same body does not count.
  return by_sequence_ ? faces_->list().contains(face) : is_tool_face(face);
}

cap_state::cap_state(QELposition const& position, FACE* face1, FACE* face2, cap_info* info, double tolerance,
                     dfs_state* parent)
    : dfs_state(parent), info_(info), position_(position), tolerance_(tolerance), face1_(face1), face2_(face2) {}

cap_state* cap_state::children() {
  if (!children_built_) {
    // The flag, not an empty list, marks the work as done, so a used-up state is not expanded
    // again.
    children_built_ = true;
    pending_ = get_children();
    // Children are taken from the back: A, B, C is stored as C, B, A, and A still comes first.
    std::ranges::reverse(pending_);
  }
  return pending_.empty() ? nullptr : pending_.back().get();
}

dfs_state_ptr cap_state::get_child() {
  // Take hold of the child before pop_back drops the list's own hold on it.
  dfs_state_ptr next = children();
  if (next) pending_.pop_back();
  return next;
}

}  // namespace qel
