// Records of which faces blending made, and from what. They are made only while the option `annotations` is on, and are
// found from a result with `find_annotation(face, is_BLEND_ANNO_EDGE)`.
//
// An annotation is born hooked to its entities and looks after itself: `new BLEND_ANNO_EDGE(edge, face);`. Inputs are
// held as tags, which outlive the entities; `get_actual_entity` looks behind one.
#pragma once

#include "kernel/model/annotation.hpp"

namespace qel {

class FACE;

class BLEND_ANNOTATION : public ANNOTATION {
  QEL_ENTITY_CLASS(BLEND_ANNOTATION, ANNOTATION, "blend_annotation");

 protected:
  BLEND_ANNOTATION() = default;

  int entry_count(int member) const { return static_cast<int>(entries(member).size()); }
  // Null outside the count.
  ENTITY* entry(int member, int index) const;
  // Adds the piece to the first of the two members that holds the entity.
  void follow_split(int input, int output, ENTITY const* old_entity, ENTITY* piece);
};
QEL_ENTITY_NAMES(BLEND_ANNOTATION);

// A face ("face") and the entities that it rests on ("blend_supports").
class BLEND_ANNO_ENTITY : public BLEND_ANNOTATION {
  QEL_ENTITY_CLASS(BLEND_ANNO_ENTITY, BLEND_ANNOTATION, "blend_anno_entity");

 public:
  explicit BLEND_ANNO_ENTITY(ENTITY* face);

  void add_support(ENTITY* support) { add_to_member(supports, support); }
  int num_blend_supports() const { return entry_count(supports); }
  ENTITY* blend_support(int index) const { return entry(supports, index); }

  std::span<annotation_descriptor const> descriptors() const override;
  void split_member(ENTITY* old_entity, ENTITY* piece) override;
  void merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) override;

 private:
  enum { faces, supports };
  BLEND_ANNO_ENTITY() = default;
};
QEL_ENTITY_NAMES(BLEND_ANNO_ENTITY);

// An edge as the caller knew it ("edge") and a face that replaced it ("blend_face").
class BLEND_ANNO_EDGE : public BLEND_ANNOTATION {
  QEL_ENTITY_CLASS(BLEND_ANNO_EDGE, BLEND_ANNOTATION, "blend_anno_edge");

 public:
  BLEND_ANNO_EDGE(ENTITY* edge, ENTITY* face);

  std::span<annotation_descriptor const> descriptors() const override;
  void split_member(ENTITY* old_entity, ENTITY* piece) override;
  void merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) override;

 private:
  enum { edges, faces };
  BLEND_ANNO_EDGE() = default;
};
QEL_ENTITY_NAMES(BLEND_ANNO_EDGE);

// A vertex ("vertex") and the faces that replaced it ("blend_faces").
class BLEND_ANNO_VERTEX : public BLEND_ANNOTATION {
  QEL_ENTITY_CLASS(BLEND_ANNO_VERTEX, BLEND_ANNOTATION, "blend_anno_vertex");

 public:
  explicit BLEND_ANNO_VERTEX(ENTITY* vertex, ENTITY* blend_faces = nullptr);

  void add_face(FACE* face);
  int num_blend_faces() const { return entry_count(faces); }
  ENTITY* blend_face(int index) const { return entry(faces, index); }

  std::span<annotation_descriptor const> descriptors() const override;
  void split_member(ENTITY* old_entity, ENTITY* piece) override;

 protected:
  enum { vertices, faces };
  BLEND_ANNO_VERTEX() = default;
};
QEL_ENTITY_NAMES(BLEND_ANNO_VERTEX);

// The same for a vertex chamfer or a flat.
class BLEND_ANNO_VERTEX_CHAMFER : public BLEND_ANNO_VERTEX {
  QEL_ENTITY_CLASS(BLEND_ANNO_VERTEX_CHAMFER, BLEND_ANNO_VERTEX, "blend_anno_vertex_chamfer");

 public:
  explicit BLEND_ANNO_VERTEX_CHAMFER(ENTITY* vertex) : BLEND_ANNO_VERTEX(vertex) {}

  void merge_member(ENTITY* entity, ENTITY* other, bool entity_goes) override;

 private:
  BLEND_ANNO_VERTEX_CHAMFER() = default;
};
QEL_ENTITY_NAMES(BLEND_ANNO_VERTEX_CHAMFER);

}  // namespace qel
