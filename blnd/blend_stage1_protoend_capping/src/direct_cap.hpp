// What the direct cappers share. Each builds one cap face on the surface of a face of the blank, the base.
//
// The cap's loop takes the partner of the open coedge from the loop that runs round the outside of the sheet, and is
// closed by a rim of new edges from the start of the open coedge to its end. Each rim edge lies where the base meets
// another face of the blank; its forward coedge belongs to the cap, and the reversed one to the outer loop.
#pragma once

#include <vector>

#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// A copy whose normal is the face's.
std::unique_ptr<surface> working_surface(FACE const* face);

double get_tolerance(COEDGE const* coedge);
// The end of the edge that is the nearer to both ends of the coedge; null if neither is.
VERTEX* vertex_nearer_to(COEDGE const* coedge, EDGE const* edge);
// The intercept at an end of the open COEDGE, whose edge has an ATTRIB_INTERCEPT.
intercept intercept_of(COEDGE const* open, blend_end end);

// Moves one end of the edge, with all else that ends there, along the edge's curve.
void move_end(EDGE* edge, VERTEX* vertex, QELposition const& position);

// Cuts a periodic curve down to the stretch between its terminators.
void reset_curve_limits(surf_surf_int& line);
// Cuts the curve down to the range of its parameter curves.
void check_ssint_trimmed(surf_surf_int& line);

// Takes the first line of the list that is wanted; null when there is none.
template <class Wanted>
surf_surf_list get_required_ssi(surf_surf_list lines, Wanted wanted) {
  while (surf_surf_list line = pop_record(lines)) {
    if (line->cur && wanted(*line)) return line;
  }
  return nullptr;
}

// The line through the position in which the surfaces of the faces meet; it is sought as far as `reach`, if given.
surf_surf_list do_ssi_and_pick_reqd_piece(FACE const* first, FACE const* second, QELposition const& position,
                                          bool transversal_only, VERTEX const* reach = nullptr);

// Puts the edge of a coedge of the sheet on the line in which its face (the first) meets the base.
void set_edge_geom(COEDGE* coedge, surf_surf_int const& line, bool convex);

// One edge of the rim: it runs backwards along a coedge of the base, or else on a line of the base (the first surface).
class rim_edge {
 public:
  explicit rim_edge(COEDGE* along) : along_(along), other_(along->partner()->face()) {}
  // `beside` is the coedge of the base whose continuation the line is, if any.
  rim_edge(surf_surf_list line, FACE* other, COEDGE* beside = nullptr)
      : along_(beside), other_(other), line_(std::move(line)) {}

  void make(VERTEX* from, VERTEX* to, bool convex);
  COEDGE* inner() const { return edge_->coedge(); }
  COEDGE* outer() const { return inner()->partner(); }

  // These tell the later stages on which face the edge lies, and where its outer coedge meets the boundary of that
  // face.
  void record(face_face_list start, face_face_list end) const;
  // The outer coedge runs from the start of the base's coedge to a point on it, or from such a point to its end.
  void record_from_corner(blend_end corner_end, QELposition const& point) const;
  // The outer coedge leaves, at one of its ends, the corner of the other face from which `leaving` starts.
  void record_corner(blend_end end, COEDGE* leaving, containment beyond, tangency direction) const;
  // It runs the whole length of the base's coedge, and on into the other face at one end.
  void record_whole(bool continues_at_start) const;

  // Spares the Boolean intersecting the cap with the other face.
  void record_intersection(FACE* cap, bool convex, bool with_pcurves = true);
  // Makes the edge as tolerant as this coedge of the base, which may replace it.
  void match_tolerance(COEDGE const* like);

 private:
  face_face_list crossing_at_end(blend_end end, containment beyond) const;

  COEDGE* along_;
  FACE* other_;
  surf_surf_list line_;
  bool on_line_ = line_ != nullptr;
  EDGE* edge_ = nullptr;
};

// `taken` are the consecutive coedges that the cap takes from the outer loop, and `rim` leads from the end of the last
// back to the start of the first. The cap lies on `extrapolation`, if given, in place of the base's surface.
FACE* add_cap_face(BODY* sheet, FACE* base, std::vector<COEDGE*> const& taken, std::vector<rim_edge const*> const& rim,
                   surface const* extrapolation = nullptr);

// The coedge that leaves the vertex on the far side of the next edge there, turning away from the base; `along` is the
// base's coedge that ends at the vertex, or starts there.
COEDGE* leaving_on_far_support(COEDGE const* along, bool ends_at_vertex);
// The edge's coedge on the face that does not hold the blended edge next to it; may be null.
COEDGE* coedge_facing_away(EDGE const* edge, EDGE const* blended);

}  // namespace qel
