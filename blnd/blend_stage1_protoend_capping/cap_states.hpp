// What a search for the cap of one open end is made of: its states, the context that they share, and the faces of the
// blend sheet that the cap may run across. Make states and contexts with `make_handle`.
#pragma once

#include <vector>

#include "blnd/blend_stage1_protoend_capping/active_state_list.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/depth_first_search.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

class LOP_PROTECTED_LIST;
class blend_graph;
class blend_seq;

// The faces of the blend sheet round an open end. With `by_sequence` only those listed count as blend faces; without,
// every face of their body does. The neighbours are not owned.
class cap_open_faces {
 public:
  // The coedge's face and the others of its blend sequence. Null gives an empty set.
  explicit cap_open_faces(COEDGE* coedge, bool by_sequence = true, cap_open_faces* first_neighbour = nullptr,
                          cap_open_faces* second_neighbour = nullptr);
  explicit cap_open_faces(ENTITY_LIST const& faces, bool by_sequence = true, cap_open_faces* first_neighbour = nullptr,
                          cap_open_faces* second_neighbour = nullptr);
  cap_open_faces(cap_open_faces const&) = delete;
  cap_open_faces& operator=(cap_open_faces const&) = delete;
  ~cap_open_faces();

  // Null beyond the list, and for a face that has gone.
  FACE* face(int index) const;
  BODY* body() const;
  bool is_tool_face(FACE const* face) const;
  bool is_blend_face(FACE const* face) const;

  cap_open_faces* first_neighbour() const { return first_neighbour_; }
  cap_open_faces* second_neighbour() const { return second_neighbour_; }
  void set_second_neighbour(cap_open_faces* neighbour) { second_neighbour_ = neighbour; }

 private:
  LOP_PROTECTED_LIST* faces_ = nullptr;
  BODY* body_ = nullptr;
  bool by_sequence_ = false;
  cap_open_faces* first_neighbour_;
  cap_open_faces* second_neighbour_;
};

// The sequence of the blend that made a face of the sheet, or null.
blend_seq* find_sequence(blend_graph const* graph, FACE const* face);

class cap_info : public use_counted {
 public:
  cap_info(BODY* blank_body, cap_open_faces* open, FACE* start_face, bool from_start, bool convex_blend,
           cap_region const& where, FACE* target)
      : blank(blank_body),
        open_faces(open),
        end(end_from_flag(from_start)),
        convex(convex_blend),
        region(where),
        box(where.box()),
        preferred_face(target) {
    active_faces.push_state(start_face, true);
  }

  BODY* blank;  // from which the cap is cut
  cap_open_faces* open_faces;
  cap_active_state_list active_faces;
  blend_end end;  // of the open coedge, where the cap starts
  bool convex;
  cap_region region;
  QELbox box;  // Round that.
  FACE* preferred_face;
  bool ends_at_plane_stop = false;  // A stop's plane parts the body, so that the cap need not turn off it.
  // While a search runs: every ATTRIB_FACEINT that it has put on a face of the blank.
  ENTITY_LIST* face_ints = nullptr;
};

using cap_info_ptr = use_handle<cap_info>;

// How a step follows an edge of the blank. The curve of a smooth edge has to be extended, at one end or the other.
enum cap_edge_kind { cap_no_edge = 0, cap_sharp_edge = 1, cap_smooth_forward = 2, cap_smooth_reversed = 3 };

class cap_state;
using cap_state_ptr = use_handle<cap_state>;

// A point that a partial cap has reached, going from `face2` onto `face1`.
class cap_state : public dfs_state {
 public:
  cap_info* info() const { return info_.get(); }
  QELposition const& position() const { return position_; }
  double get_tolerance() const { return tolerance_; }
  FACE* face1() const { return face1_; }
  FACE* face2() const { return face2_; }

  // The coedge of the partial cap at which the state stands; null until its children are worked out.
  COEDGE* coedge() const { return coedge_; }
  void set_coedge(COEDGE* coedge) { coedge_ = coedge; }

  // The edge of the blank that the step to this state follows, where known.
  EDGE* edge() const { return edge_; }
  cap_edge_kind edge_kind() const { return edge_kind_; }
  void set_edge(EDGE* edge, cap_edge_kind kind) {
    edge_ = edge;
    edge_kind_ = kind;
  }

  bool marked_solution() const { return solution_; }
  void mark_solution(bool solution = true) { solution_ = solution; }

  // Works the children out, once, and gives the first that has not been handed out, or null.
  cap_state* children();

 protected:
  cap_state(QELposition const& position, FACE* face1, FACE* face2, cap_info* info, double tolerance, dfs_state* parent);

  // All of them, in the order in which to try them.
  virtual std::vector<cap_state_ptr> get_children() = 0;
  dfs_state_ptr get_child() override;

 private:
  cap_info_ptr info_;
  std::vector<cap_state_ptr> pending_;  // the next to try is last
  QELposition position_;
  double tolerance_;
  FACE* face1_;
  FACE* face2_;
  COEDGE* coedge_ = nullptr;
  EDGE* edge_ = nullptr;
  cap_edge_kind edge_kind_ = cap_no_edge;
  bool children_built_ = false;
  bool solution_ = false;
};

}  // namespace qel
