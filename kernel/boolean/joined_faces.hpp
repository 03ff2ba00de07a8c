// Faces that are parts of one surface, made one face for a while.
//
// The edges between them are taken away, and are drawn again later in what is then left of the face. Each part that is
// left becomes the FACE again that it was, with its own attributes; the others are lost, and so are edges of which
// nothing is left.
#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class FACE;
class curve;

class joined_faces {
 public:
  // Takes away those of the edges that part nothing, and all others that part the faces that this joins.
  explicit joined_faces(ENTITY_LIST const& edges);
  joined_faces(joined_faces const&) = delete;
  joined_faces& operator=(joined_faces const&) = delete;
  ~joined_faces();

  // The vertices at which these ended and that others still need. They may part nothing now.
  ENTITY_LIST const& ends() const { return ends_; }
  // Parts the faces again: at most once, and in the body in which they were joined. Raises BOOL_BAD_LOOPS when an edge
  // parts nothing any more.
  void part(BODY const* body);

 private:
  struct joint {
    EDGE* edge;                   // Without coedges and vertices.
    std::unique_ptr<curve> path;  // Runs with the edge, over its range.
    FACE* left;
    FACE* right;
    bool ends_on_rim[2];  // Rather than where joints alone meet.
  };
  using face_by_side = std::unordered_map<COEDGE const*, FACE*>;

  void take_away(EDGE* edge);
  bool was_joined(FACE const* face) const;
  double new_end(joint const& own, bool at_end, curve const& whole, double limit) const;
  void draw_in(FACE* face);
  FACE* former_face(FACE const* piece) const;
  void give_back_faces();

  std::vector<joint> joints_;
  ENTITY_LIST ends_;
  QELbox region_;
  face_by_side home_;          // By the coedges round the faces as they were.
  face_by_side beside_joint_;  // By those of the edges that have been drawn again.
  ENTITY_LIST aside_;          // Faces that are out of the body.
  ENTITY_LIST pieces_;         // All that is left of the joined faces.
};

}  // namespace qel
