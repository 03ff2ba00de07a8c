// What the phases of a mitre know of the vertex at which two blends meet.
//
// "This" blend runs into the vertex and the "other" out of it. Left and right are as seen along them, whichever way
// their edges run. The cross curve runs from right to left.
#pragma once

#include <memory>

#include "blnd/blend_stage1_protoend_mitring/tolerant_intersection.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

enum mitre_role { this_blend = 0, other_blend = 1 };
inline constexpr mitre_role mitre_roles[] = {this_blend, other_blend};
constexpr mitre_role opposite(mitre_role role) { return role == this_blend ? other_blend : this_blend; }

struct mitred_blend {
  segend* section = nullptr;
  bool forward = false;             // Its edge runs the way of the mitre.
  COEDGE* cross_partner = nullptr;  // The blend face's coedge across the end.
  FACE* face = nullptr;
  std::unique_ptr<surface> surf;  // Facing as the face does.
};

// One blend on one side of the mitre.
struct mitre_flank {
  COEDGE* edge_coedge = nullptr;                // Of the blended edge.
  COEDGE* spring = nullptr;                     // Of the blend face; null once a move of the corner has removed it.
  blend_end corner_end = at_end;                // Of the spring coedge.
  bool use_support = false;                     // The spring coedge has no curve to go by.
  QELposition cap_pos;                          // The corner of the other sheet.
  std::unique_ptr<tolerant_surf_surf_int> tsi;  // From the corner to the cross curve, running with the face's loop.
  PCURVE* pcurve = nullptr;                     // Of that, when it continues the spring.

  VERTEX* corner() const { return corner_end == at_start ? spring->start() : spring->end(); }
};

struct mitre_side {
  explicit mitre_side(blend_side side) : which(side) {}

  blend_side const which;
  mitre_flank flanks[2];
  bool same_face = false;   // Both blends rest on one face.
  bool same_cvxty = false;  // If not: the lateral edge is of their convexity.
  bool lateral_smooth = false;
  bool tangent = false;  // Both blends are tangent to their supports.

  bool known = false;
  QELposition pos{QELnull, QELnull, QELnull};  // Where the cross curve ends.
  double tol = QELresabs;
  mitre_role nearer = other_blend;  // Whose spring meets the lateral edge nearer the vertex.
  bool move_corner = false;         // That spring has to be cut back.
  bool at_wall = false;             // The mitre ends at a wall, of which the sheet has a piece.

  // The coedge next to the blended edge at the vertex, in the face on which this blend rests.
  COEDGE* lateral_coedge() const {
    COEDGE const* blended = flanks[this_blend].edge_coedge;
    return which == left_side ? blended->next() : blended->previous();
  }
};

struct mitre_site {
  VERTEX* vertex = nullptr;
  QELbox body_box;
  mitred_blend blends[2];
  mitre_side left{left_side};
  mitre_side right{right_side};
  bool convex = false;
  bool four_edge_mixed = false;  // One lateral edge is convex and the other concave.
  bool smooth_lateral = false;   // It would be so, but one of them is smooth.
  bool cone_case = false;

  std::unique_ptr<surface> mitre_surface;
  surf_surf_list cross_ssi;
  FACE* shrunk_face = nullptr;  // A blend face that has lost a spring edge.
  opt_ref<bool> unhandled;

  EDGE* blended_edge(mitre_role role = this_blend) const { return blends[role].section->blend_edge; }
  // Whether that side of the mitre is the left of the blend's own section.
  bool section_left(mitre_role role, mitre_side const& side) const {
    return blends[role].forward == (side.which == left_side);
  }
  intercept& intercept_of(mitre_role role, mitre_side const& side) const {
    return blends[role].section->side_intercept(section_left(role, side) ? left_side : right_side);
  }
  [[noreturn]] void fail(int code) const;
};

// Limits a curve to the stretch that runs forwards from one parameter to the other, and answers it. On a periodic curve
// the start is moved by whole periods to make it so.
QELinterval limit_between(curve& path, double from, double to);

}  // namespace qel
