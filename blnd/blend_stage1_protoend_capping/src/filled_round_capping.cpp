/*
 * Closes the end of a constant-radius blend with one new face between two side edges and the open
 * coedge. Each side is prepared along one of the border coedges that meet at the round's tip, and
 * only when both can be had is the open edge given its arc. Then the sides are made into edges,
 * the face is added over them, and the intersections and tolerances are recorded on the result.
 */
#include "blnd/blend_stage1_protoend_capping/src/filled_round_capping.hpp"

#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_stage1_protoend_capping/src/edge_lines.hpp"
#include "blnd/blend_util_geom/filled_rounds.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The side of the cap that runs along a border of the older fillet, or on from that where the border ends too soon.
std::optional<rim_edge> rim_beside(COEDGE* border, QELposition const& stop) {
  if (is_on_edge(stop, border->edge(), /*check_range=*/true)) return rim_edge(border);
  std::unique_ptr<curve> path = border->oriented_curve();
  double const t = path->param(stop);
  if (!(path->param_range() >> t)) extend_curve(*path, path->param_range() | t);
  // Having a parameter does not put the stop on the curve, so the point is evaluated and compared.
  // A border that misses it even when lengthened gives no side.
  if (!same_point(path->eval_position(path->param(stop)), stop)) return std::nullopt;
  auto line = std::make_unique<surf_surf_int>(std::move(path));
  set_tangent_relations(*line);
  return rim_edge(std::move(line), border->partner()->face(), border);
}

// The blend and the older fillet touch along the ball's last section.
void set_section(COEDGE* open, QELposition const& centre, double ball) {
  QELvector const from = open->start()->position() - centre, to = open->end()->position() - centre;
  // The cross product makes the arc turn the short way from start to end: with from along x and to
  // along y the normal is z, a quarter turn.
  open->edge()->set_geometry(make_curve(ellipse(centre, normalise(cross(from, to)), ball * normalise(from))));
  // The arc follows the coedge, so a reversed coedge needs its edge reversed against the curve.
  open->edge()->set_sense(open->sense());
  open->set_geometry(nullptr);
  open->partner()->set_geometry(nullptr);
  sg_add_pcurve_to_coedge(open);
}

}  // namespace

bool cap_at_filled_round(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  ATTRIB_INTERCEPT* const attrib = find_intercept_att(open->edge());
  ATTRIB_CONST_ROUND const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend);
  if (!attrib || !round || !blend->blended_edge()) return false;
  std::optional<filled_round> const filled =
      round_filled_at(blend->blended_edge(), attrib->vertex(), round->radius(), blend->convex());
  if (!filled) return false;
  COEDGE* const leaving = filled->border;
  COEDGE* const arriving = leaving->previous();
  QELposition const tip = leaving->start()->position();
  // A side runs from each end of the open coedge to the tip, and would have no length here.
  if (open->start()->position() == tip || open->end()->position() == tip) return false;
  std::optional<rim_edge> first = rim_beside(leaving, open->start()->position());
  std::optional<rim_edge> second = first ? rim_beside(arriving, open->end()->position()) : std::nullopt;
  if (!second) return false;
  set_section(open, filled->centre, round->radius());

  // Both sides share this vertex, so the cap's boundary runs from the open start to the corner, on
  // to the open end, and back along the open coedge's partner.
  VERTEX* const corner = vertex_like(attrib->vertex());
  first->make(open->start(), corner, blend->convex());
  second->make(corner, open->end(), blend->convex());
  FACE* const cap = add_cap_face(sheet, leaving->face(), {open->partner()}, {&*first, &*second});
  first->record_from_corner(at_start, open->start()->position());
  second->record_from_corner(at_end, open->end()->position());
  first->record_intersection(cap, blend->convex());
  second->record_intersection(cap, blend->convex());
  attrib->lose();
  first->match_tolerance(leaving);
  second->match_tolerance(arriving);
  capped_face = open->face();
  return true;
}

}  // namespace qel
