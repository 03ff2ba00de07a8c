// Sections of an edge blend between two given points of its springs.
//
// A coedge starts at the blended vertex. `own` lies on its face and `far` on its partner's; the cross curve runs from
// the one to the other.
#pragma once

#include <memory>

#include "blnd/blend_stage1/vertex_sections.hpp"

namespace qel {

// The point of the other spring that faces a given one across the blend, and the spine between them.
struct facing_point {
  QELposition point;
  spine_station spine;
};

facing_point get_other_spring_pt_info(QELposition const& spring_point, COEDGE* coedge);

// The section in the plane across the spine. Raises BL_NO_X_CURVE.
std::unique_ptr<segend> make_isoparam_segend(QELposition const& own, QELposition const& far, ffblend_geom* geom,
                                             COEDGE* coedge, spine_station const& spine);

// The same if the points face each other; otherwise slanted, and with no place on the spine.
std::unique_ptr<segend> make_oblique_segend(QELposition const& own, QELposition const& far, ffblend_geom* geom,
                                            COEDGE* coedge);

// Nearest to a point, and abreast of the edge's point at a distance from the vertex.
QELposition foot_on_spring(leaving_blend const& blend, ffblend_geom const& geom, bool own, QELposition const& point);
QELposition spring_point_set_back(leaving_blend const& blend, ffblend_geom const& geom, bool own, double setback);

// The point of the curve at a chord distance from `start`, or `start` if there is none. Of two, the one farther from
// the reference or, where `forward` is given, the one that way along the curve.
QELposition get_new_slide_point(QELposition const& start, double chord, QELposition const& reference, curve const& path,
                                opt_ref<bool const> forward = NULL_REF);

// A fifth of the edge's length.
double get_edge_based_setback(EDGE const* edge);

bool blnd_zero_rad(COEDGE* coedge);

}  // namespace qel
