// Giving one round face, and the springs along its supports, their exact geometry.
#pragma once

#include <optional>

#include "blnd/blend_reblendhusk/src/end_sections.hpp"
#include "kernel/base/box.hpp"

namespace qel {

class ATTRIB_BLEND;
class surface;

// Consecutive coedges of the blend face, from first to last in its loop.
struct coedge_chain {
  COEDGE* first = nullptr;
  COEDGE* last = nullptr;
  std::vector<COEDGE*> coedges() const;
};

struct rebuild_request {
  int index;  // of the face in its group
  ATTRIB_BLEND* att;
  bool open_at_start;
  bool open_at_end;
  segend* start;  // null at an open end
  segend* end;
  QELbox region;
  double tol;
  bool ring;  // the face meets itself across its cross edge
};

// These put the geometry into the group and answer whether it was made. A face whose geometry raises an error leaves
// the group.
bool recompute_geom_for_ffbl(blend_group& group, rebuild_request const& request, coedge_chain const& left,
                             coedge_chain const& right);
bool recompute_geom_for_fbl(blend_group& group, rebuild_request const& request, coedge_chain const& support);

// Whether the stretch of the curve lies on the surface, at evenly spaced points.
bool test_curve_on_surface(curve const& path, QELinterval const& range, surface const& on, double tol, int spans);

}  // namespace qel
