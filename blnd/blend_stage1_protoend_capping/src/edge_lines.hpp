// Intersection records for lines that are known without intersecting, because an edge runs along them.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// `along_normals`: the curve runs along the first surface's normal crossed with the second's.
inline void set_crossing_relations(surf_surf_int& line, bool along_normals) {
  surf_surf_rel const first = along_normals ? surf_inside : surf_outside;
  surf_surf_rel const second = along_normals ? surf_outside : surf_inside;
  line.left_surf_rel = {first, second};
  line.right_surf_rel = {second, first};
}

inline void set_tangent_relations(surf_surf_int& line) {
  line.int_type = int_tangent;
  line.left_surf_rel = line.right_surf_rel = {surf_unknown, surf_unknown};
}

// A copy of the coedge's parameter curve, or null.
inline std::unique_ptr<pcurve> pcurve_of(COEDGE const* coedge, bool negate) {
  std::unique_ptr<pcurve> copy = coedge->geometry() ? coedge->geometry()->trans_pcurve(NULL_REF, negate) : nullptr;
  return copy && !copy->undefined() ? std::move(copy) : nullptr;
}

inline void terminate_at(surf_surf_int& line, EDGE const* edge, blend_end end) {
  (end == at_start ? line.start_term : line.end_term) =
      make_handle<surf_surf_term>(end == at_start ? edge->start_pos() : edge->end_pos());
  (end == at_start ? line.start_param : line.end_param) = end == at_start ? edge->start_param() : edge->end_param();
}

}  // namespace qel
