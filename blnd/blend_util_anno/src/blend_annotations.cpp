/*
 * Keeps the records of blending in step with the body while its faces are split and merged. A
 * constructor fills the members and hooks them, and after that split_member and merge_member carry
 * the changes. A split adds the piece beside the old entity, which stays listed. A merge, where a
 * kind follows it, counts only if the entity that goes is an output, and merge_output then gets
 * the output member before the input one.
 */
#include "blnd/blend_util_anno/blend_annotations.hpp"

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(BLEND_ANNOTATION);
QEL_ENTITY_DEFINE(BLEND_ANNO_ENTITY);
QEL_ENTITY_DEFINE(BLEND_ANNO_EDGE);
QEL_ENTITY_DEFINE(BLEND_ANNO_VERTEX);
QEL_ENTITY_DEFINE(BLEND_ANNO_VERTEX_CHAMFER);

namespace {

constexpr annotation_descriptor input(char const* name) { return {false, name}; }
constexpr annotation_descriptor output(char const* name) { return {true, name}; }

// The order has to match the enum of the class, as members are addressed by position: here faces
// is 0 and supports is 1, while for an edge the input comes first.
constexpr annotation_descriptor entity_members[] = {output("face"), input("blend_supports")};
constexpr annotation_descriptor edge_members[] = {input("edge"), output("blend_face")};
constexpr annotation_descriptor vertex_members[] = {input("vertex"), output("blend_faces")};

}  // namespace

ENTITY* BLEND_ANNOTATION::entry(int member, int index) const {
  std::vector<ENTITY*> const held = entries(member);
  return index >= 0 && index < std::ssize(held) ? held[index] : nullptr;
}

// The input is tried first and the search ends at the first hit, so an entity held in both members
// gets its piece in the input alone.
void BLEND_ANNOTATION::follow_split(int input, int output, ENTITY const* old_entity, ENTITY* piece) {
  for (int member : {input, output}) {
    if (contains_this_entity(member, old_entity)) return add_to_member(member, piece);
  }
}

BLEND_ANNO_ENTITY::BLEND_ANNO_ENTITY(ENTITY* face) {
  add_to_member(faces, face);
  hook_members();
}

std::span<annotation_descriptor const> BLEND_ANNO_ENTITY::descriptors() const { return entity_members; }

void BLEND_ANNO_ENTITY::split_member(ENTITY* old_entity, ENTITY* piece) {
  follow_split(supports, faces, old_entity, piece);
}

void BLEND_ANNO_ENTITY::merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) {
  if (entity_goes && contains_this_entity(faces, entity)) merge_output(faces, supports, entity, other);
}

BLEND_ANNO_EDGE::BLEND_ANNO_EDGE(ENTITY* edge, ENTITY* face) {
  add_to_member(edges, get_original_old_entity_from_splits(edge));
  add_to_member(faces, face);
  hook_members();
}

std::span<annotation_descriptor const> BLEND_ANNO_EDGE::descriptors() const { return edge_members; }

void BLEND_ANNO_EDGE::split_member(ENTITY* old_entity, ENTITY* piece) { follow_split(edges, faces, old_entity, piece); }

void BLEND_ANNO_EDGE::merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) {
  // Unlike the other kinds, this one also depends on a version switch; with that off, the record
  // is left as it was.
  if (entity_goes && annotations_follow_merged_faces() && contains_this_entity(faces, entity)) {
    merge_output(faces, edges, entity, other);
  }
}

BLEND_ANNO_VERTEX::BLEND_ANNO_VERTEX(ENTITY* vertex, ENTITY* blend_faces) {
  add_to_member(vertices, vertex);
  add_to_member(faces, blend_faces);
  hook_members();
}

void BLEND_ANNO_VERTEX::add_face(FACE* face) { add_to_member(faces, face); }

std::span<annotation_descriptor const> BLEND_ANNO_VERTEX::descriptors() const { return vertex_members; }

// Only faces are followed here, so a piece of the vertex itself is not added, as follow_split
// would do.
void BLEND_ANNO_VERTEX::split_member(ENTITY* old_entity, ENTITY* piece) {
  if (contains_this_entity(faces, old_entity)) add_to_member(faces, piece);
}

void BLEND_ANNO_VERTEX_CHAMFER::merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) {
  if (entity_goes && contains_this_entity(faces, entity)) merge_output(faces, vertices, entity, other);
}

}  // namespace qel
