// The surfaces that hold the centres of all balls that touch one support: a face raised by the radius, the tube of that
// radius round an edge, and the sphere round a vertex. The ball rolls along their crossing.
// Between two edges that mirror each other, the mirror stands in for the second tube.
#pragma once

#include <memory>

#include "blnd/blend_stage1_geom_entent/src/ball_supports.hpp"
#include "kernel/intersect/ssi.hpp"

namespace qel {

class centre_surfaces {
 public:
  explicit centre_surfaces(ball_problem const& problem);

  // Moves to the nearest place of a ball that touches both supports. False, with the centre perhaps moved, when there
  // is none in reach.
  bool settle(QELposition& centre);
  // The one path through the settled centre, with its images on the surfaces of faces; null unless there is just one.
  surf_surf_list trace();

 private:
  struct centre_surface {
    centre_surface(ball_problem const& problem, ball_support const& support);
    QELpar_pos nearest(QELposition const& centre) const;

    curve const* edge;
    std::unique_ptr<surface> shape;
    double offset = 0.0;
    std::unique_ptr<BOUNDED_SURFACE> bounded;
  };

  surf_surf_list trace_beside_edge();
  // Whether the second surface is the mirror between two edges.
  bool mirrored() const { return problem_.supports[1].edge && !second_.edge; }

  ball_problem const& problem_;
  centre_surface first_;
  centre_surface second_;
  SSI crossing_;
};

}  // namespace qel
