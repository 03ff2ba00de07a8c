// Finds where faces of two bodies meet.
//
// All the nodes come first, the best conditioned before the others: vertices, then clean crossings, then tangencies,
// which give way to any node that they cannot be told from. Arcs are then the stretches between nodes, of edges that
// lie in the other body's surfaces and of the curves in which surfaces cut, that are in the faces concerned.
#pragma once

#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/boolean/src/graph_sketch.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/topology/box_tree.hpp"

namespace qel {

class meeting_finder {
 public:
  // The region holds every meeting.
  meeting_finder(QELbox const& region, bool trust_records) : region_(region), trust_records_(trust_records) {}

  // These only take note of work to do.
  void intersect(face_pair const& pair);
  // Clips curves that lie on both surfaces; they must outlive the finder.
  void clip(face_pair const& pair, surf_surf_int const& line);
  // If a free edge of the tool lies in the surface of a face of the blank, that is all there is to know of the two.
  bool lay(EDGE* edge, FACE* face);

  graph_sketch find();

 private:
  struct edge_and_face {
    body_side side;  // the edge's
    EDGE* edge;
    FACE* face;
  };
  struct given_line {
    face_pair pair;
    surf_surf_int const* line;
  };
  // Where an edge is tangent to an edge, or to the surface of a face, or parts from an edge along which it has run.
  struct touch {
    body_side side;
    EDGE* edge;
    ENTITY* other;
    QELposition point;
    double param;
    bool parting = false;
  };
  struct edge_index {
    std::vector<EDGE*> edges;
    box_tree tree;
  };
  struct cut {
    double param;
    int node;
  };

  std::vector<EDGE*> edges_near(FACE const* face, QELbox const& box);
  ENTITY* locate(FACE* face, QELposition const& point, double reach);
  std::optional<double> place_inside_both(face_pair const& pair, curve const& path, QELinterval const& range);

  void add_vertex_nodes(edge_and_face const& meeting);
  void add_piercings(edge_and_face const& meeting);
  void add_boundary_crossings(edge_and_face const& meeting);
  void add_edge_node(body_side side, EDGE* edge, ENTITY* other, QELposition const& point);
  void add_touch(touch const& found);
  void add_line_nodes(given_line const& given);
  int add_node_in_both(face_pair const& pair, QELposition const& point);

  std::vector<cut> const& cuts_of(EDGE const* edge);
  void add_edge_arcs(edge_and_face const& meeting);
  bool is_known(graph_arc const& arc, body_side side, EDGE* edge);
  void add_face_arcs(face_pair const& pair);
  std::vector<cut> cuts_of(face_pair const& pair, surf_surf_int const& line);
  void add_line_arcs(face_pair const& pair, surf_surf_int const& line);

  QELbox region_;
  bool trust_records_;
  graph_sketch sketch_;

  std::vector<face_pair> pairs_;
  std::vector<given_line> given_lines_;
  std::vector<edge_and_face> to_intersect_;
  std::vector<edge_and_face> lying_;
  std::vector<edge_and_face> grazing_;  // These are tangent somewhere, and a short stretch may lie there.
  std::vector<touch> touches_;
  std::set<std::pair<ENTITY const*, ENTITY const*>> tried_;
  std::unordered_map<FACE const*, edge_index> indices_;
  std::unordered_map<EDGE const*, std::vector<cut>> edge_cuts_;
};

}  // namespace qel
