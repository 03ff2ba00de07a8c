// What is asked for along one edge, and where that must be, worked out from the edge and its two surfaces alone.
#pragma once

#include <algorithm>
#include <optional>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class APOINT;
class BODY;
class CURVE;
class SURFACE;

// Geometry that a body has lost stays readable until the operation ends.
struct asked_blend {
  enum class shape {
    round,
    chamfer_from_edge,   // sized by the distances of its sides from the edge
    chamfer_by_offsets,  // sized by the distances of a point from the two faces, at whose feet it has its sides
    other
  };

  BODY const* body = nullptr;
  // On edges that leave its ends across a plane support, as the foot of a wall does.
  std::vector<QELposition> standing;
  shape kind = shape::other;
  bool perhaps_by_offsets = false;  // of a chamfer that is sized from the edge
  left_and_right<double> sizes;     // of a round whose radius varies, the least
  double largest_radius = 0.0;      // of a round
  CURVE const* path = nullptr;
  start_and_end<APOINT const*> end_points;
  QELinterval edge_range;             // in the parameter of the path
  QELinterval blend_range;            // the same without what the blend leaves to a patch or a stop
  start_and_end<double> stop_angles;  // in degrees; 0 without a stop
  start_and_end<double> skews;        // how much farther the stop is on one side than on the other
  left_and_right<SURFACE const*> supports;
  std::vector<SURFACE const*> end_surfaces;  // of the other faces at its ends
  // Whether `along x normal of the surface` is the direction from the edge into the face, rather than its opposite.
  left_and_right<bool> turned;
  bool left_reversed = false;  // Whether the normal of the left support points into the body.
  // Whether a support ends before a ball in the middle would touch it, though it goes on there beyond a gap.
  left_and_right<bool> has_gap;

  double end_param(blend_end end) const { return end == at_start ? edge_range.start_pt() : edge_range.end_pt(); }
  bool varies() const { return largest_radius > sizes.left * (1.0 + 1e-6); }
};

// An edge cut across.
struct asked_section {
  QELposition root;
  left_and_right<QELpar_pos> feet;  // Where the root is on each support. Feet near it are sought from there.
  QELunit_vector along;
  left_and_right<QELunit_vector> across;  // from the edge into each face
  left_and_right<double> facing;          // 1 where the surface's normal is on the side of the blend, else -1
};

// Where a blend must be that has room on both faces.
struct blend_place {
  QELposition middle;
  QELunit_vector normal;
  left_and_right<QELposition> contacts;
  QELposition centre;  // of a round

  double reach_from(QELposition const& root) const {
    return std::max(distance(root, contacts.left), distance(root, contacts.right));
  }
};

// None where the faces are tangent.
std::optional<asked_section> section_of(asked_blend const& asked, double t);
// False where the faces are tangent.
bool is_convex(asked_blend const& asked);
// None when no such blend touches both surfaces, and for other shapes.
std::optional<blend_place> place_of(asked_blend const& asked, asked_section const& at);
std::optional<blend_place> chamfer_place_by_offsets(asked_blend const& asked, asked_section const& at);

// How far from its edge the blend touches the two surfaces; infinite where its size is not known.
double width_at(asked_blend asked, double t);

// The plane supports of a blend. It takes or fills nothing on the far side of them from its ball: what stands on a face
// of a convex edge, or is sunk into one of a concave edge, stays, unless it goes as a whole.
class plane_supports {
 public:
  explicit plane_supports(asked_blend const& asked);
  bool hide(QELposition const& point, double margin) const;

 private:
  QELposition root_;
  left_and_right<QELvector> normal_;  // towards the ball; null for other surfaces
};

// Where faces are too narrow or bend away, a ball lies farther from the edge than between the two surfaces.
inline constexpr double reach_allowance = 2.0;
// Whether the blend may take a point away from beside its edge.
bool may_reach(asked_blend const& asked, QELposition const& point, double allowance = 1.0);

// By how much a place may miss the body that no blend has changed. Small blends change it by little.
double least_change(std::vector<asked_blend> const& request);

// The foot on a support, with the normal on the side of the blend.
surface_foot foot_on_support(asked_blend const& asked, asked_section const& at, blend_side side,
                             QELposition const& point);

// Marched geometry is good to this share of its size, and differences between what was asked and what was not are more.
inline constexpr double alike = 1e-3;
inline constexpr double roughly = 0.05;

bool meet_at_an_end(asked_blend const& one, asked_blend const& other);
bool is_chamfer(asked_blend const& blend);

// The section whose root is nearest to the point.
std::optional<asked_section> section_beside(asked_blend const& asked, QELposition const& point);
// Whether the blend takes away, or fills, a point of the plane of its section.
bool covers(asked_blend const& asked, asked_section const& at, QELposition const& point);

}  // namespace qel
