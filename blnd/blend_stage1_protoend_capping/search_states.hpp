// The two levels of the search for a cap. An external state adds one cap face to its own copy of the cap; an internal
// state adds one edge to the boundary of that face, on an "int sheet", along the intersection of its two faces.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"

namespace qel {

class external_cap_state : public cap_state {
 public:
  external_cap_state(QELposition const& position, FACE* face1, FACE* face2, cap_info* info, double tolerance,
                     cap_state* parent, bool forward = true)
      : cap_state(position, face1, face2, info, tolerance, parent), forward_(forward) {}
  ~external_cap_state() override;

  bool solution() override;

  // The state's own copy of its parent's cap, made when first asked for. Once it has been taken away, an ancestor's.
  BODY* cap_sheet();
  // The state owns what it is given, and forgets what it had.
  void set_cap_sheet(BODY* sheet) { sheet_ = sheet; }

  // The parent's coedge, in this state's sheet; null at the root.
  COEDGE* start_coedge() const { return start_coedge_; }
  // False has the boundary of the next face built the other way round.
  bool forward() const { return forward_; }
  external_cap_state* parent_state() const { return static_cast<external_cap_state*>(parent()); }

  // Whether the faces of the cap are bounded. A cone that reaches its apex is given a loop there.
  bool process_solution_loops();

 protected:
  std::vector<cap_state_ptr> get_children() override;

 private:
  void copy_parent_sheet();

  COEDGE* start_coedge_ = nullptr;
  BODY* sheet_ = nullptr;
  bool sheet_made_ = false;
  bool forward_;
};

class int_cap_info : public cap_info {
 public:
  int_cap_info(BODY* blank_body, cap_open_faces* open, FACE* first_face, bool from_start, bool convex_blend,
               cap_region const& where, BODY* cap, BODY* first_int_sheet, ENTITY_LIST* face_int_list)
      : cap_info(blank_body, open, first_face, from_start, convex_blend, where, nullptr),
        cap_sheet(cap),
        int_sheets(first_int_sheet) {
    face_ints = face_int_list;
  }

  BODY* active_int_sheet() const { return static_cast<BODY*>(int_sheets.current()); }

  BODY* cap_sheet;                   // what the external search has so far; may be null
  cap_active_state_list int_sheets;  // not owned
};

// What the edge of an internal state does. In all but the first, face2 is a face from which a cap face is being cut.
enum int_state_type {
  int_state_univex = 0,    // it only trims face2, a blend face
  int_state_on_blank = 1,  // face1 belongs to the blank
  int_state_on_blend = 2,
  int_state_on_cap = 3,
  int_state_on_other = 4
};

class int_state : public cap_state {
 public:
  int_state(QELposition const& position, FACE* face1, FACE* face2, int_cap_info* info, double tolerance,
            cap_state* parent)
      : cap_state(position, face1, face2, info, tolerance, parent) {}

  // An edge that nothing continues ends the search.
  bool solution() override;
  int_state_type type() const;

  int_cap_info* int_info() const { return static_cast<int_cap_info*>(info()); }
  int_state* parent_state() const { return static_cast<int_state*>(parent()); }

 protected:
  std::vector<cap_state_ptr> get_children() override;
};

}  // namespace qel
