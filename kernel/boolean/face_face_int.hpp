// Where a curve that lies on a face's surface meets the face's boundary, and the attribute that remembers how two
// surfaces intersect.
#pragma once

#include <cstdio>
#include <memory>

#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/intersect/record_list.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

// Where a stretch of curve lies against a face. Not the numbering of point_in_face.
enum containment { cont_in = 0, cont_on = 1, cont_out = 2, cont_unknown = 3 };
constexpr bool in_or_on(containment value) { return value == cont_in || value == cont_on; }

// How the curve runs with respect to the boundary at the point.
enum tangency {
  tang_with = 0,    // along it, the same way: "before" goes with the entering coedge and "after" with the leaving one
  tang_cross = 1,   // along neither coedge
  tang_against = 2  // along it, the other way: "before" goes with the leaving coedge
};

char const* containment_name(containment value);

// A coedge of the boundary, with the parameter of its EDGE.
struct coedge_place {
  COEDGE* coedge;
  double t;
};

// A plain record, freely made, edited and copied (a copy has no successor). Lists are as in record_list.hpp.
//
// Inside an edge the two coedges are the same and their parameters exactly equal. At a vertex the entering coedge ends
// there, the leaving one starts there, and the parameters are exactly the end values of their edges. Off the boundary
// the coedges are null. Both parameters are EDGE parameters.
class face_face_int : public linked_record<face_face_int> {
 public:
  face_face_int() = default;
  // Both sides alike. The point and the edge parameters are taken from the edge-face record, if there is one.
  face_face_int(double curve_param, edge_face_ptr record, COEDGE* coedge, containment contained, tangency direction);

  bool inside_edge() const { return entering && entering == leaving && entering_param == leaving_param; }
  bool at_vertex() const { return entering && !inside_edge(); }
  coedge_place on_entering() const { return {entering, entering_param}; }
  coedge_place on_leaving() const { return {leaving, leaving_param}; }

  // Beside which coedge a curve that runs along the boundary lies, before the point and after it:
  //
  //   the loop       --- entering --->  o  --- leaving --->
  //   tang_with      ---- before ---->  o  ---- after ---->
  //   tang_against   <---- after -----  o  <--- before ----
  coedge_place beside_before() const { return tang == tang_with ? on_entering() : on_leaving(); }
  coedge_place beside_after() const { return tang == tang_with ? on_leaving() : on_entering(); }
  // The same, asked of the coedge: where that stretch of the curve lies.
  containment along_entering() const { return tang == tang_with ? before : after; }
  containment along_leaving() const { return tang == tang_with ? after : before; }

  void full_size(SizeAccumulator& total, bool count_self = true) const;
  void debug(FILE* file) const;

  QELposition int_point;
  double param = 0.0;  // the curve's
  containment before = cont_unknown;
  containment after = cont_unknown;
  tangency tang = tang_cross;

  COEDGE* entering = nullptr;
  COEDGE* leaving = nullptr;
  double entering_param = 0.0;
  double leaving_param = 0.0;

  // The records that the point was made from; null when it was made from none, as by trim_line_to_face.
  edge_face_ptr entering_efint;
  edge_face_ptr leaving_efint;
};

using face_face_list = std::unique_ptr<face_face_int>;

void print_ff_int_list(face_face_int const* list, FILE* file);

// The crossings of one curve with one face, in increasing curve parameter. Headers chain through `next`.
class ff_header : public linked_record<ff_header> {
 public:
  ff_header() = default;
  explicit ff_header(std::unique_ptr<ff_header> rest) : linked_record(std::move(rest)) {}

  face_face_list list;
};

// On a face: the intersection of its surface (the first) with that of another face. Its presence, even with no curve,
// keeps the Boolean from intersecting the pair. It is not copied, saved or split.
class ATTRIB_FACEINT : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_FACEINT, ATTRIB_SYS, "faceint");

 public:
  explicit ATTRIB_FACEINT(FACE* owner = nullptr, FACE* other = nullptr, surf_surf_list list = nullptr);

  FACE* face() const { return other_; }
  void set_face(FACE* other) { set_field(other_, other); }

  // The records stay where they are until they are taken off the list, or the attribute is rolled back.
  surf_surf_int* intersect() const { return list_.get(); }
  // Backs the attribute up and gives its list to change.
  surf_surf_list& edit_intersect();

  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  void debug_ent(FILE* file) const override;

 private:
  ATTRIB_FACEINT(ATTRIB_FACEINT const& source);
  ATTRIB_FACEINT(ATTRIB_FACEINT&& source) = default;

  FACE* other_;
  surf_surf_list list_;
};
QEL_ENTITY_NAMES(ATTRIB_FACEINT);

// The attribute on `owner` that names `other`; the order matters.
ATTRIB_FACEINT* find_faceint(FACE const* owner, FACE const* other);

}  // namespace qel
