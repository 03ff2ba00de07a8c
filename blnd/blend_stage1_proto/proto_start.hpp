// Places on a proto face that are found from the blended edge, where no section gives them.
#pragma once

#include "kernel/base/interval.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class EDGE;
class FACE;
class bl_point_curve;
class curve;
class support_entity;
class surface;

// Where the passes over a proto face are to set out. Making one gives every contact its match on the other support.
class process_proto_start {
 public:
  // The spine may be null; otherwise it has a curve.
  process_proto_start(EDGE const* edge, surface const& blend_surface, bl_point_curve const* spine, support_entity* left,
                      support_entity* right);

  double edge_to_spring_param(QELparameter t) const;
  // Beside the edge, and if possible where both springs lie on their faces.
  double find() const;

 private:
  EDGE const* edge_;
  curve const& spine_;
  support_entity* left_;
  support_entity* right_;
};

enum stopped_endcap_result { stopped_endcap_made = 0, stopped_endcap_refused = 1 };

// Cuts the face across at the setback from one end of the edge. The near support is the left one at the start and the
// right one at the end.
stopped_endcap_result make_stopped_endcap(EDGE const* edge, blend_end end, double setback, double setback_diff,
                                          double stop_angle, FACE* face, support_entity* near_support,
                                          support_entity* far_support, bl_point_curve const* spine, bool convex,
                                          surface const& blend_surface);

}  // namespace qel
