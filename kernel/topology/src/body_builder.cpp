/*
 * Builds a body from the bottom up: edges are made between vertices, rings of their sides become
 * the loops of faces, and the faces end in one shell, one lump and one body. Only faces made
 * through `face` are kept in `faces_` and so reach `finish`; those from `free_face` are left to
 * the caller.
 */
#include "kernel/topology/body_builder.hpp"

#include <algorithm>

#include "kernel/base/messages/topology.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

EDGE* body_builder::line(VERTEX* start, VERTEX* end) {
  return edge(start, end, straight(start->position(), end->position() - start->position()));
}

EDGE* body_builder::arc(VERTEX* start, VERTEX* end, QELposition const& centre, QELvector const& axis) {
  // The start alone sets the radius, so the end has to be equally far from the centre.
  return edge(start, end, ellipse(centre, axis, start->position() - centre));
}

body_builder::ring body_builder::reversed(ring sides) {
  // Order and senses must both turn: a, b, c become c, b, a, each run backwards, so that ends
  // still meet starts.
  std::ranges::reverse(sides);
  for (side& each : sides) each.sense = !each.sense;
  return sides;
}

FACE* body_builder::free_face(surface const& shape, std::vector<ring> const& rings) {
  auto* face = new FACE(nullptr, nullptr, make_surface(shape));
  for (auto sides = rings.rbegin(); sides != rings.rend(); ++sides) {
    COEDGE *first = nullptr, *last = nullptr;
    for (side const& each : *sides) {
      // Sides without an edge drop out, and a ring of nothing else gives no loop.
      if (!each.edge) continue;
      last = new COEDGE(each.edge, each.sense, last);
      if (!first) first = last;
    }
    if (!first) continue;
    // A ring of one side links its coedge to itself.
    link_coedges(last, first);
    add_loop(face, new LOOP(first));
  }
  if (shape.parametric()) sg_add_pcurves_to_entity(face);
  return face;
}

FACE* body_builder::face(surface const& shape, std::vector<ring> const& rings) {
  return faces_.emplace_back(free_face(shape, rings));
}

BODY* body_builder::finish(face_sides sides) {
  auto* shell = new SHELL;
  for (auto face = faces_.rbegin(); face != faces_.rend(); ++face) {
    (*face)->set_sides(sides);
    add_face(shell, *face);
  }
  return new BODY(new LUMP(shell));
}

BODY* body_builder::finish_solid() {
  owned_body body(finish());
  // Few bodies have such edges, so that few pay for the check.
  auto const is_knife = [](EDGE const* edge) {
    // A cosine of -0.999 is about 177.4 degrees, so the normals must be within some 2.6 degrees of
    // opposite.
    constexpr double nearly_opposite = -0.999;
    COEDGE const* const coedge = edge->coedge();
    return coedge->partner() && dot(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner())) < nearly_opposite;
  };
  if (std::ranges::any_of(edges_of(body.get()), is_knife) &&
      check_body_validity(body.get(), check_level::geometry).has(fault_kind::faces_intersect)) {
    // The caller gets no pointer when the error is raised, so the body has to go first.
    body.reset();
    sys_error(TOPO_BAD_SIZE);
  }
  return body.release();
}

}  // namespace qel
