// The intersection graph of a Boolean: a wire body that lies where the tool meets the blank (the "body").
//
// Its wires hang directly on the BODY, one for each connected part. Each edge has two partner rings of two coedges, one
// for each body: the blank's from EDGE::coedge(), the tool's from the edge's ATTRIB_INTEDGE. The first coedge of both
// is forward. Next and previous are never null and stay with the same body's coedges: at a free end the next is the
// partner, a closed edge is its own next, and at a branch they turn round the vertex.
//
// A graph coedge stands for the piece of its own body's face that lies to its left, seen from outside.
#pragma once

#include <memory>
#include <vector>

#include "kernel/intersect/record_list.hpp"
#include "kernel/model/attrib.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class FACE;
class LUMP;
class SHELL;
class VERTEX;
class WIRE;

// Where a piece of face lies with respect to the other body, or what is to become of it.
enum face_body_rel {
  face_body_unknown = 0,
  face_body_inside = 1,
  face_body_outside = 2,
  face_body_symmetric = 3,      // on the other body's boundary, facing the same way
  face_body_antisymmetric = 4,  // on it, facing the other way
  face_body_retain = 5,
  face_body_discard = 6
};
inline constexpr int face_body_rel_count = 7;

enum face_body_conf {
  face_body_edge_class = 0,  // worked out from the geometry at one edge
  face_body_confirmed = 1    // known; overrides anything that is not
};

char const* face_body_rel_name(face_body_rel relation);

// The graph of the Boolean in progress. Callers may edit it between the stages.
extern BODY* int_graph;

// The edges that are connected to a wire's first, which comes first.
std::vector<EDGE*> graph_edges_of(WIRE const* wire);

// Whether all that the graph refers to in the two bodies is still there, and the bodies stand to each other as they
// did. An application may change or move them, or delete one, between the stages.
bool is_up_to_date(BODY const* graph);

// Deletes all edges of the graph but these, and the wires that are left empty.
void keep_in_graph(BODY* graph, ENTITY_LIST const& kept);

// On each graph coedge, and after imprinting on the coedges of the listed edges and of their mates in the tool.
class ATTRIB_INTCOED : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_INTCOED, ATTRIB_SYS, "graph_coedge");

 public:
  explicit ATTRIB_INTCOED(COEDGE* owner = nullptr, FACE* face = nullptr, COEDGE* coedge = nullptr,
                          face_body_rel relation = face_body_unknown, face_body_conf confidence = face_body_edge_class);

  // Null on the empty side of a free edge.
  FACE* face() const { return face_; }
  // The face's coedge that runs with this one; null inside the face.
  COEDGE* coedge() const { return coedge_; }
  face_body_rel face_rel() const { return relation_; }
  face_body_conf face_conf() const { return confidence_; }
  void set_face_rel(face_body_rel relation, face_body_conf confidence);

  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  void debug_ent(FILE* file) const override;

 private:
  FACE* face_;
  COEDGE* coedge_;
  face_body_rel relation_;
  face_body_conf confidence_;
};
QEL_ENTITY_NAMES(ATTRIB_INTCOED);

// On each graph edge, and after imprinting on each edge that the second stage lists.
class ATTRIB_INTEDGE : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_INTEDGE, ATTRIB_SYS, "graph_edge");

 public:
  explicit ATTRIB_INTEDGE(EDGE* owner = nullptr, ENTITY* body_entity = nullptr, ENTITY* tool_entity = nullptr,
                          COEDGE* tool_coedge = nullptr, bool reversed = false);

  // The EDGE that this edge runs along, or else the FACE that it crosses.
  ENTITY* body_entity() const { return body_entity_; }
  ENTITY* tool_entity() const { return tool_entity_; }
  // In the graph: the first coedge of the tool's ring. The ring is lost with this attribute.
  COEDGE* tool_coedge() const { return tool_coedge_; }
  // The tool's edge along this one, or null. After imprinting there is always one, with the same extent.
  EDGE* tool_edge() const;
  // In the graph: whether the edge runs against the first coedge of the tool's edge, which it never does as made.
  // After imprinting: whether it runs against the tool's edge.
  bool reversed() const { return reversed_; }

  void lose() override;
  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  void debug_ent(FILE* file) const override;

 private:
  ENTITY* body_entity_;
  ENTITY* tool_entity_;
  COEDGE* tool_coedge_;
  bool reversed_;
};
QEL_ENTITY_NAMES(ATTRIB_INTEDGE);

// On each graph vertex: the VERTEX, EDGE or FACE of each body on which it lies.
class ATTRIB_INTVERT : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_INTVERT, ATTRIB_SYS, "graph_vertex");

 public:
  explicit ATTRIB_INTVERT(VERTEX* owner = nullptr, ENTITY* body_entity = nullptr, ENTITY* tool_entity = nullptr);

  ENTITY* body_entity() const { return body_entity_; }
  ENTITY* tool_entity() const { return tool_entity_; }

  bool copyable() const override { return false; }
  bool savable() const override { return false; }

 private:
  ENTITY* body_entity_;
  ENTITY* tool_entity_;
};
QEL_ENTITY_NAMES(ATTRIB_INTVERT);

// What is to become of those parts of a shell about which the graph says nothing. With the relation unknown, the
// blank's stay and the tool's go.
class shell_lump : public linked_record<shell_lump> {
 public:
  shell_lump(std::unique_ptr<shell_lump> rest, SHELL* named, bool in_blank, LUMP* container, face_body_rel known)
      : linked_record(std::move(rest)), shell(named), of_blank(in_blank), lump(container), relation(known) {}

  SHELL* shell;
  bool of_blank;
  LUMP* lump;  // of the other body, if one is known to hold the shell
  face_body_rel relation;
};

// On the graph body. Callers may lose it and attach one of their own.
class ATTRIB_INTGRAPH : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_INTGRAPH, ATTRIB_SYS, "intersection_graph");

 public:
  explicit ATTRIB_INTGRAPH(BODY* owner = nullptr, std::unique_ptr<shell_lump> list = nullptr);

  shell_lump const* sl_list() const { return list_.get(); }

  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  void debug_ent(FILE* file) const override;

 private:
  ATTRIB_INTGRAPH(ATTRIB_INTGRAPH const& source);
  ATTRIB_INTGRAPH(ATTRIB_INTGRAPH&& source) = default;

  std::unique_ptr<shell_lump> list_;
};
QEL_ENTITY_NAMES(ATTRIB_INTGRAPH);

}  // namespace qel
