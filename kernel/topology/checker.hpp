// The checker: is this a valid body, and if not, which entity is at fault and why.
//
// It goes from links to geometry to intersections, and stops after the first level that finds a fault, since each
// relies on those before it. Faces, edges and vertices may touch at points and along curves; they may not pass through
// each other, and faces may not lie in each other.
#pragma once

#include <iosfwd>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class ENTITY;
class ENTITY_LIST;
class FACE;
class OrvoOptions;
class outcome;

// The most by which the normals may differ along an exact edge that is marked as tangent.
inline constexpr double tangent_mark_angle = 1e-4;

enum class fault_kind {
  broken_link,         // a pointer that is null, lost, or not answered by its counterpart
  missing_geometry,    // no surface, curve, point or needed parameter curve
  open_shell,          // a free edge on a solid
  misoriented_edge,    // neighbouring faces that disagree about the outside
  disconnected_shell,  // a shell in several pieces, or joined to another
  euler_formula,       // counts that no surface has
  degenerate_edge,     // no length, or a range that runs backwards
  broken_curve,        // one that leaps, or leaves its own approximation
  vertex_off_edge,
  vertex_off_face,
  edge_off_face,
  pcurve_off_edge,
  false_tangency,    // a sharp edge that is marked as tangent
  loop_orientation,  // a loop that runs the wrong way, or lies outside its face
  loops_cross,
  folded_face,        // a surface whose normal turns over within the face
  ridged_face,        // a surface whose normal jumps within the face
  ambiguous_surface,  // one whose points depend on those that were asked for before
  faces_intersect,
  shell_orientation,  // a lump that is inside out, or shells that are nested wrongly
  not_examined        // geometry that cannot be evaluated or intersected
};

struct body_fault {
  fault_kind kind;
  ENTITY const* entity;
  ENTITY const* other;  // the second party, if there is one
  std::optional<QELposition> where;
  std::string message;  // names the entities by their place in the body's lists, and says where
};

struct check_report {
  std::vector<body_fault> faults;

  bool ok() const { return faults.empty(); }
  bool has(fault_kind kind) const;
  std::string text() const;  // a line for each fault
};

std::ostream& operator<<(std::ostream& out, check_report const& report);

enum class check_level { topology, geometry, intersections };

// Raises nothing but an interruption.
check_report check_body_validity(BODY const* body, check_level level = check_level::intersections);

// The same for just what the innermost open bulletin board has made or changed in the body: each such face, edge and
// vertex passes the tests, and clashes with nothing. The cost follows what has changed, not the size of the body. This
// and the following raise where something cannot be examined.
check_report check_changes(BODY const* body);

// The geometry of what is round some faces of the body: the edges at their vertices and the faces beside those.
check_report check_surroundings(BODY const* body, ENTITY_LIST const& faces);

// The geometry of just these faces, their edges, and the loops beside them as far as those edges could spoil them. What
// the neighbours are like elsewhere does not count.
check_report check_faces(BODY const* body, ENTITY_LIST const& faces);

// Counts the improper intersections of the given faces with the other faces of their bodies. For each, `markers` gets a
// free vertex at a point of it, which the caller deletes.
outcome api_check_list_ff_ints(std::span<FACE* const> faces, ENTITY_LIST& markers, int& count,
                               OrvoOptions* options = nullptr);

}  // namespace qel
