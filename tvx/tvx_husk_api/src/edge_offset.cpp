/*
 * Builds a tube of a given distance round a smooth chain of edges, as a new body placed like the
 * blank. The first listed edge seeds the chain, which grows both ways over listed edges and takes
 * them off the caller's list. Each coedge becomes a directed curve, and an open chain gets a
 * straight run at either end. The curves are then wrapped in faces that share their end circles,
 * and a result that fails the check raises an error.
 */
#include <cmath>
#include <deque>
#include <memory>
#include <vector>

#include "kernel/base/messages/topology.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tvx/tvx_husk_api/edge_tools.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// ---- The chain

bool smooth(COEDGE const* before, COEDGE const* after) {
  if (before->end() != after->start()) return false;
  QELunit_vector const arriving = coedge_end_dir(before), leaving = coedge_start_dir(after);
  // The cross product alone would also accept an edge that doubles back, so the directions must
  // point the same way as well.
  return dot(arriving, leaving) > 0.0 && cross(arriving, leaving).len() < QELresnor;
}

// The listed coedge that goes on smoothly from this one. Looks at those that leave its end, from face to face, as far
// as the boundary of a sheet.
COEDGE* next_of_chain(COEDGE const* coedge, ENTITY_LIST const& edges) {
  COEDGE* next = coedge->next();
  // Stops at the boundary of a sheet, where there is no partner, or on coming round to the
  // coedge's own partner, when the edges at that end have been seen.
  while (next && next->partner() && next->partner() != coedge) {
    if (edges.contains(next->edge()) && smooth(coedge, next)) return next;
    next = next->partner()->next();
  }
  return nullptr;
}

std::vector<COEDGE*> find_forward_coeds(COEDGE* start, ENTITY_LIST& edges) {
  std::vector<COEDGE*> chain;
  for (COEDGE* coedge = start; coedge; coedge = next_of_chain(coedge, edges)) {
    // Taking the edge off the list is what ends the walk on a closed chain, since next_of_chain
    // accepts listed edges only.
    edges.remove(coedge->edge());
    chain.push_back(coedge);
  }
  return chain;
}

std::deque<COEDGE*> chain_through(COEDGE* seed, ENTITY_LIST& edges) {
  std::vector<COEDGE*> const ahead = find_forward_coeds(seed, edges);
  std::vector<COEDGE*> const behind = find_forward_coeds(seed->partner(), edges);
  std::deque<COEDGE*> chain(ahead.begin(), ahead.end());
  // The second walk runs backwards from the seed's partner, so its first entry is the seed again
  // and is skipped, and the partners turn the rest round. Walks of A, B and A', Z', Y' give Y, Z,
  // A, B.
  for (std::size_t i = 1; i < behind.size(); ++i) chain.push_front(behind[i]->partner());
  return chain;
}

std::unique_ptr<curve> path_along(COEDGE const* coedge) {
  std::unique_ptr<curve> path = coedge->edge()->oriented_curve();
  if (!path) sys_error(TOPO_BAD_SIZE);
  path->limit(coedge->edge()->param_range());
  if (coedge->sense() == REVERSED) path->negate();
  return path;
}

// From the point until it leaves the box.
std::unique_ptr<curve> line_out_of(QELbox const& box, QELposition const& from, QELunit_vector const& along) {
  auto line = std::make_unique<straight>(from, along);
  line->limit({0.0, line->param_range(box).end_pt()});
  return line;
}

// ---- The tubes

EDGE* circle_round(curve const& path, double t, double radius) {
  QELunit_vector const along = path.eval_direction(t);
  ellipse const circle(path.eval_position(t), along, radius * any_perpendicular(along));
  VERTEX* const seam = body_builder::vertex(circle.eval_position(0.0));
  return body_builder::edge(seam, seam, circle);
}

// Neighbours share the circles in which they meet.
BODY* tubes_round(std::vector<std::unique_ptr<curve>> const& paths, bool closed, double radius) {
  body_builder builder;
  EDGE* const first = circle_round(*paths.front(), paths.front()->param_range().start_pt(), radius);
  EDGE* start = first;
  for (std::unique_ptr<curve> const& path : paths) {
    // The last tube of a closed chain ends on the very first circle, so that the two faces meet in
    // one edge there.
    bool const closes = closed && path == paths.back();
    EDGE* const end = closes ? first : circle_round(*path, path->param_range().end_pt(), radius);
    off_cur_spine_param along;
    std::unique_ptr<surface> const tube = offset_curve_into_surface(path.get(), radius, along);
    if (!tube) sys_error(TOPO_BAD_SIZE);
    builder.face(*tube, {{{start}}, {{end, REVERSED}}});
    start = end;
  }
  return builder.finish(double_sided);
}

BODY* tvk_edge_offset(BODY const* blank, double distance, ENTITY_LIST& edges) {
  auto const* const edge = entity_cast<EDGE>(edges.first());
  if (!edge || !edge->coedge() || !(distance > QELresabs) || !std::isfinite(distance)) sys_error(TOPO_BAD_SIZE);
  // The distance is one in space, but the tube is built in the blank's own coordinates: 6 on a
  // body scaled by 2 gives a radius of 3.
  double const radius = distance / get_owner_transf(blank).scaling();

  std::deque<COEDGE*> const chain = chain_through(edge->coedge(), edges);
  bool const closed = smooth(chain.back(), chain.front());
  std::vector<std::unique_ptr<curve>> paths;
  for (COEDGE const* coedge : chain) paths.push_back(path_along(coedge));
  if (!closed) {
    // Widened by the radius so that the whole end circle, and not just its centre, lies clear of
    // the body.
    QELbox const reach = enlarge_box(get_body_box(blank), radius);
    std::unique_ptr<curve> before =
        line_out_of(reach, coedge_start_pos(chain.front()), -coedge_start_dir(chain.front()));
    // Drawn outwards from the start of the chain, so it has to be turned to run into it like the
    // other paths.
    before->negate();
    paths.insert(paths.begin(), std::move(before));
    paths.push_back(line_out_of(reach, coedge_end_pos(chain.back()), coedge_end_dir(chain.back())));
  }
  BODY* const tube = tubes_round(paths, closed, radius);
  place_like(tube, blank);
  // One tube may cross another, but a face that is wider than its edge bends would be folded.
  if (!check_body_validity(tube, check_level::geometry).ok()) sys_error(TOPO_BAD_SIZE);
  return tube;
}

}  // namespace

outcome api_tvk_edge_offset(BODY* body, double distance, ENTITY_LIST& edges, BODY*& result, OrvoOptions* options) {
  return api_frame(
      "api_tvk_edge_offset", options,
      [&] {
        check_body(body);
        for (ENTITY const* edge : edges) check_edge(edge);
      },
      [&] { J_api_tvk_edge_offset(body, distance, edges, options); },
      [&] { result = tvk_edge_offset(body, distance, edges); });
}

}  // namespace qel
