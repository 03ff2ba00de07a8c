// The exact cross-sections at the joints of a chain of rounds that is being rebuilt.
//
// At a joint the blend face has a run of cross coedges, one after another in its loop, across which lies the next face
// of its chain. A corner is either end of the run.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// Connected round faces that are rebuilt together. The lists are parallel; a face that cannot be rebuilt leaves a gap.
struct blend_group {
  ENTITY_LIST faces;
  std::vector<int> sequence_of;
  std::vector<ffblend_geom_ptr> geoms;  // null until the face is rebuilt

  // Whether the face is a round of the group that still has its old geometry.
  bool unproc_bl_face(FACE const* face) const {
    int const index = faces.lookup(face);
    return index >= 0 && !geoms[index];
  }
};

struct cross_coedge_run {
  COEDGE* first;
  COEDGE* last;
  blend_end end;  // of the blend
};

struct cross_section {
  ellipse circle;
  // The contact with the support at the corner from which the section was worked out, and the other end of the arc.
  QELposition face_pos;
  QELposition edge_pos;
  bool face_at_run_start;
};

// For a face-face round, and for one on a single support. Nothing while a neighbour has to be rebuilt first, and where
// the corners are of no known kind. The radius is negative for a concave blend.
std::optional<cross_section> find_ffbl_cross_coedge_geom(cross_coedge_run const& run, double radius, double tol,
                                                         blend_group const& group);
std::optional<cross_section> find_fbl_cross_coedge_geom(cross_coedge_run const& run, bool support_on_left,
                                                        double radius, double tol, blend_group const& group);

// Makes the section of a joint, and gives its circle to the run's edges and its ends to the corners. A section that the
// face across has made already is used again. Null when there is none yet.
std::unique_ptr<segend> find_cross_coedge_geom(cross_coedge_run const& run, double radius, double tol,
                                               blend_group const& group);

}  // namespace qel
