// What vertex chamfers and flats share: a Boolean of planar faces with a few faces of a solid.
#pragma once

#include <functional>
#include <vector>

#include "kernel/base/errors.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

class BODY;
class ENTITY;
class FACE;
class VERTEX;

struct plane_cut {
  BODY* blank = nullptr;
  bool fills = false;  // adds material, where otherwise it takes some away
  plane flat;          // of the first tool face
  // The faces come in pairs. A tool face may repeat; it is in no shell, and its normal is that of the result.
  std::vector<FACE*> tool_faces;
  std::vector<FACE*> blank_faces;
  VERTEX* replaced = nullptr;  // for the annotation
  ENTITY* culprit = nullptr;   // named when the faces do not meet as they should
  // Reduces the intersection graph to what is wanted; false if that is not there.
  std::function<bool(BODY* graph)> prune;
  // Whether a Boolean that cannot be completed is put down to a bad graph.
  bool blame_graph = false;
};

// Fails with BL_CHAMF_CUT_BODY or BL_CHAMF_CUT_VOID if the new face runs into others. The caller rolls back.
outcome cut_with_plane(plane_cut const& cut);

outcome chamfer_failure(int code, ENTITY* culprit);

// Turns the plane so that its normal leaves the chamfered body. False if the vertex lies in it.
bool face_out_of_body(plane& flat, VERTEX const* vertex, bool fills);

FACE* make_unbounded_face(plane const& flat);

// The faces of the coedges that leave the vertex; empty if one belongs to a wire.
std::vector<FACE*> faces_of_corner(VERTEX const* vertex);

}  // namespace qel
