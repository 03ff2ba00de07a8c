// The two supports of a constant-radius blend, as the ball that rolls on them sees them.
#pragma once

#include <array>
#include <optional>

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "kernel/base/turned_box.hpp"

namespace qel {

class surface;

enum ball_support_kind { ball_on_face = 0, ball_on_edge = 1, ball_on_vertex = 2 };

// What the ball rests on. Just one of the three shapes is set.
struct ball_support {
  explicit ball_support(support_entity* on);

  support_entity* record;
  ball_support_kind kind;
  surface const* face = nullptr;  // With the face's outward normal.
  curve const* edge = nullptr;
  QELposition vertex;
};

// The error for a blend that has no geometry between supports of these kinds.
int no_geometry_between(ball_support const& first, ball_support const& second);

struct ball_problem {
  ball_problem(ATT_BL_ENT_ENT& att, double ball_radius, support_entity* first, support_entity* second);

  ATT_BL_ENT_ENT& blend;
  std::array<ball_support, 2> supports;
  double radius;
  // The height of the centre above a face. The ball of a convex blend is inside the material.
  double height;
  // Where the ball starts, or is wanted.
  std::optional<QELposition> start;
  // The supports, as far as a ball on them can reach.
  turned_box region;

  // Raise what fits the kinds of the supports: with an earmark, a start that does not serve means no geometry.
  [[noreturn]] void fail_start() const;
  [[noreturn]] void fail_geometry() const;
  [[noreturn]] void fail(int code) const;
};

// The cylinder or torus that the ball sweeps between supports that share a direction or an axis; null when there is
// neither.
std::unique_ptr<blend_geom> make_analytic_round(ball_problem const& problem);
// For two faces: the ball itself where it just fills one, which it cannot roll across; null otherwise. Raises without
// an earmark.
std::unique_ptr<blend_geom> make_standing_ball(ball_problem const& problem);
// Any other.
std::unique_ptr<blend_geom> make_marched_round(ball_problem const& problem);

// Says for both supports on which side of the blend they lie and which way a support edge runs, given a section of the
// finished surface: the contacts, the centre and the direction of the blend.
void orient_supports(ball_problem const& problem, std::array<QELposition, 2> const& contacts, QELposition const& centre,
                     QELvector const& along);

}  // namespace qel
