// Where an edge meets the surface of a face, and the attribute that remembers it.
//
// Records are shared: an edge's attribute, a vertex's attribute and any `face_face_int` made from a record all hold the
// same object. Nobody frees one; it goes with its last handle, so unlinking is just `before->next = record->next`.
// Parameters and relations are in the direction of the EDGE. A record speaks of the face's surface, not of its bounds.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "kernel/base/use_count.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_fields.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class FACE;
class VERTEX;
class edge_face_int;

using edge_face_ptr = use_handle<edge_face_int>;

enum edge_face_kind {
  efint_ordinary = 0,
  efint_dummy_coincidence = 1,  // a coincidence whose point lies outside the face's box
  efint_supplied = 2            // known by construction
};

class edge_face_int : public use_counted {
 public:
  // The point and the parameter start as those of `hit`.
  edge_face_int(edge_face_ptr rest, EDGE* on, std::unique_ptr<curve_surf_int> hit);
  // Copies this record alone, with its curve-surface records.
  edge_face_int(edge_face_int const& other);
  edge_face_int& operator=(edge_face_int const&) = delete;

  edge_face_ptr next;
  std::unique_ptr<curve_surf_int> cs_int;
  std::unique_ptr<curve_surf_int> second_cs_int;  // usually null
  QELposition int_point;
  double param = 0.0;
  EDGE* edge = nullptr;
  VERTEX* vertex = nullptr;  // null inside the edge
  BODY* body = nullptr;
  edge_face_kind kind = efint_ordinary;

  // The parts of an intersection graph that were made from this record.
  EDGE* graph_edge = nullptr;
  VERTEX* graph_vertex = nullptr;
};

// A record with no successor, at the edge parameter, with the same parameter band as the point itself.
edge_face_ptr make_edge_face_int(EDGE* edge, QELposition const& point, double param,
                                 curve_surf_rel before = curve_unknown, curve_surf_rel after = curve_unknown);

inline record_range<edge_face_int> records_of(edge_face_ptr const& list) { return records_of(list.get()); }

// On an edge: all the points at which it meets a face's surface, in increasing parameter; none means nowhere. Whoever
// finds the attribute takes it for the answer and does not intersect. On a vertex: the vertex lies on the surface, and
// the record, if any, is that of one of its edges (whose successors are no business of the vertex).
//
// The face is only a key: it may have no geometry, or be lost. The attribute is not copied, saved or split.
//
// A tolerant entity may keep a separate list for the side of each of its faces. A side without one shares the first.
class ATTRIB_EFINT : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_EFINT, ATTRIB_SYS, "efint");

 public:
  explicit ATTRIB_EFINT(ENTITY* owner = nullptr, FACE* face = nullptr, edge_face_ptr list = nullptr, double start = 0.0,
                        double end = 0.0, FACE* side = nullptr);
  ~ATTRIB_EFINT() override;

  FACE* face() const { return face_; }
  double start_param() const { return start_; }
  double end_param() const { return end_; }
  void set_range(double start, double end);

  // The first list.
  edge_face_int* intersect() const { return lists().front().records.get(); }
  void set_intersect(edge_face_ptr list);

  // The list that holds on the side of a face, or of a coedge's face.
  edge_face_int* intersect(FACE const* side) const;
  edge_face_int* context_get_intersect(COEDGE const* coedge) const;
  // Replaces the head of whichever list `context_get_intersect` gives.
  void context_set_intersect(COEDGE const* coedge, edge_face_ptr list);
  // Gives the side a list of its own.
  void set_intersect(FACE* side, edge_face_ptr list);
  bool has_side(FACE const* side) const;

  struct side_list {
    FACE* side;
    edge_face_ptr records;
  };
  // Never empty.
  std::span<side_list const> lists() const {
    return several_ ? std::span<side_list const>(*several_) : std::span(&sole_, 1);
  }

  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  void roll_notify(BULLETIN_TYPE change, ENTITY* other) override;
  void debug_ent(FILE* file) const override;

  // Of the register that init_attrib_efint_list empties. It is a ring, so that a roll-back need not allocate.
  struct register_link {
    ATTRIB_EFINT* attrib;
    register_link* previous = this;
    register_link* next = this;
    void leave();
  };

 private:
  ATTRIB_EFINT(ATTRIB_EFINT const& source);
  ATTRIB_EFINT(ATTRIB_EFINT&& source);
  void enrol();
  side_list& list_for(FACE const* side);

  FACE* face_;
  double start_;
  double end_;
  side_list sole_;
  clone_ptr<std::vector<side_list>> several_;  // instead of it
  register_link link_{this};
};
QEL_ENTITY_NAMES(ATTRIB_EFINT);

ATTRIB_EFINT* find_efint(EDGE const* edge, ENTITY const* face);
ATTRIB_EFINT* find_vfint(VERTEX const* vertex, ENTITY const* face);

// Notes on the record's vertex that it meets the face, unless that is known. A tolerant vertex gets the record for the
// side of `coedge`, or without one for all the faces of the record's edge.
void attach_vfint(FACE* face, edge_face_int* record, COEDGE const* coedge = nullptr);

// Starts afresh: loses every ATTRIB_EFINT in the model.
void init_attrib_efint_list();

// True would have intersectors treat tolerant entities as exact ones. They never do.
inline bool intr_tol_intersection_control() { return false; }

}  // namespace qel
