/*
 * The calls that chamfer vertices: one vertex with up to three edges and offsets, a list with one
 * offset, or one vertex with a direction for the flat. Each checks its arguments in an api_frame.
 * The list goes through the first form vertex by vertex without edges, so that each picks its own.
 * That form passes vertices with at most two edges to the conical chamfer and the others to the
 * cut through three points. The form with a direction needs no edges and puts a flat on the faces
 * round the vertex.
 */
#include "blnd/blend_api/vertex_chamfers.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/conical_vertex_chamfer.hpp"
#include "blnd/blend_api/one_call_blends.hpp"
#include "blnd/blend_api/vertex_chamfer.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_pattern/patterned_blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

using edge_triple = std::array<EDGE*, 3>;

// The type has to be tested before the owner is asked for. A result of 0 means success.
outcome test_vertex(ENTITY const* vertex) {
  if (!is_VERTEX(vertex)) return API_NOT_VERTEX;
  return is_solid_body(get_owner(vertex)) ? 0 : BL_CHAMFER_NOT_IMPL;
}

// The three edges of one convexity whose points at the distance make the largest triangle; nulls if there are none.
edge_triple widest_triple(VERTEX const* vertex, std::vector<EDGE*> const& edges, double length) {
  struct candidate {
    EDGE* edge;
    QELposition point;
    bl_ed_convexity convexity;
  };
  std::vector<candidate> found;
  for (EDGE* edge : edges) {
    // An edge without geometry has no point at the distance.
    if (!edge->geometry()) continue;
    double const param = edge_param_from_vertex(vertex, edge, length);
    bl_ed_convexity convexity = bl_ed_undefined;
    if (!api_edge_convexity_param(edge, param, convexity).ok()) break;
    found.push_back({edge, edge_param_pos(edge, param), convexity});
  }

  // With the margin, a later triple has to be larger by more than the tolerance, so that among
  // equal ones the first stays. At the tip of a square pyramid all four triples have the same
  // perimeter but for rounding; without the margin, rounding alone could decide between them.
  double const margin = first_of_equal_chamfer_corners_is_taken() ? QELresabs : 0.0;
  edge_triple best{};
  double longest = 0.0;
  for (auto a = found.begin(); a != found.end(); ++a) {
    for (auto b = a + 1; b != found.end(); ++b) {
      if (b->convexity != a->convexity) continue;
      for (auto c = b + 1; c != found.end(); ++c) {
        double const perimeter =
            distance(a->point, b->point) + distance(b->point, c->point) + distance(c->point, a->point);
        // Size is judged by the perimeter, not the area. As longest starts at zero, three points
        // that coincide are not taken.
        if (c->convexity != a->convexity || perimeter <= longest + margin) continue;
        longest = perimeter;
        best = {a->edge, b->edge, c->edge};
      }
    }
  }
  // Still null if fewer than three edges share a convexity, so the caller need only look at the
  // first.
  return best;
}

// Whether material is to be added, given the coedges that leave the vertex.
bool is_hollow(VERTEX const* vertex, std::vector<COEDGE*> const& leaving, double offset) {
  // A coedge without a partner gives no convexity to ask for, so the side of the material is read
  // from its face, and the sign of the offset plays no part. A forward face on a cone is hollow if
  // the cosine is negative and a reversed one if it is not. On other surfaces a forward face
  // counts as hollow.
  if (std::ranges::any_of(leaving, [](COEDGE const* coedge) { return !coedge->partner(); })) {
    FACE const* const face = leaving.front()->face();
    auto const* const shape = as<cone>(&face->geometry()->equation());
    bool const forward = face->sense() == FORWARD;
    return shape ? forward == (shape->cosine_angle < 0.0) : forward;
  }
  if (offset < 0.0) return true;
  std::vector<EDGE*> edges = edges_around(vertex);
  edges.resize(std::min(edges.size(), faces_around(vertex).size()));
  // One convex edge is enough for material to be taken away.
  return std::ranges::none_of(edges, [&](EDGE const* edge) {
    bl_ed_convexity convexity = bl_ed_undefined;
    check_outcome(api_edge_convexity_param(edge, edge_param_at_vertex(vertex, edge), convexity));
    return convexity == bl_ed_convex || convexity == bl_ed_convex_smooth;
  });
}

}  // namespace

outcome api_chamfer_vertex(VERTEX* vertex, double offset1, EDGE* edge1, double offset2, EDGE* edge2, double offset3,
                           EDGE* edge3, bool straight, OrvoOptions* options) {
  return api_frame(
      "api_chamfer_vertex", options,
      [&] {
        check_vertex(vertex);
        for (EDGE const* edge : {edge1, edge2, edge3}) {
          if (edge) check_edge(edge);
        }
      },
      [&]() -> outcome {
        // The first offset must be there, since the others fall back on it: 2, 0, 3 becomes 2, 2,
        // 3. This has to happen before the conical chamfer is given the second one.
        if (!(std::abs(offset1) > QELresabs)) return API_ZERO_OFFSET;
        if (std::abs(offset2) <= QELresabs) offset2 = offset1;
        if (std::abs(offset3) <= QELresabs) offset3 = offset1;
        outcome result = test_vertex(vertex);
        if (!result.ok()) return result;

        std::vector<EDGE*> const edges = edges_around(vertex);
        // Three points on three edges cannot be had here, so this case leaves before any legs are
        // chosen.
        if (edges.size() <= 2) return chamfer_conical_vertex(vertex, offset1, offset2, edge1, edge2, straight);

        edge_triple legs{edge1, edge2, edge3};
        if (edge1 && edge2 && edge3) {
          auto const elsewhere = [&](EDGE const* edge) { return edge->start() != vertex && edge->end() != vertex; };
          if (std::ranges::any_of(legs, elsewhere)) result = outcome(BL_CHAMF_EDGE_ERR);
        } else {
          // If one edge is missing, those that were given are dropped too, and one distance holds
          // for all three. The first offset keeps its sign, which later tells whether the corner
          // is to be filled: -2 becomes -2, 2, 2.
          offset2 = offset3 = std::abs(offset1);
          // Three edges are taken as they are, even if their convexities differ; only among more
          // is there a choice.
          legs = edges.size() == 3 ? edge_triple{edges[0], edges[1], edges[2]} : widest_triple(vertex, edges, offset2);
          if (!legs[0]) result = outcome(BL_CHAMF_NO_GOOD_EDGES);
        }
        // Written once the legs are known, so that the journal names the edges in use, but before
        // a failure returns, so that it also holds calls that fail for want of good edges.
        if (journal_wanted(options))
          J_api_chamfer_vertex(vertex, offset1, legs[0], offset2, legs[1], offset3, legs[2], straight, options);
        if (!result.ok()) return result;
        return chamfer_vertex_with_edges(vertex, offset1, legs[0], offset2, legs[1], offset3, legs[2], straight);
      });
}

outcome api_chamfer_vertices(ENTITY_LIST const& vertices, double offset, bool straight, OrvoOptions* options) {
  return api_frame(
      "api_chamfer_vertices", options,
      [&] {
        check_not_empty(vertices);
        for (ENTITY const* vertex : vertices) check_vertex(vertex);
      },
      [&] { J_api_chamfer_vertices(vertices, offset, straight, options); },
      [&] {
        // Unlike the call for one vertex, this one refuses negative offsets.
        if (!(offset > QELresabs)) sys_error(API_OFFSET_NOT_POSITIVE);
        // All are tested before the first is cut, so that an unsuitable one is found while the
        // body is still unchanged.
        for (ENTITY const* vertex : vertices) check_outcome(test_vertex(vertex));

        BODY* const body = get_owning_body(vertices.first());
        // The pattern step gets this copy to work on, as the caller's list is constant.
        ENTITY_LIST work = vertices;
        suspended_patterns aside;
        bool const patterned =
            body && body->contains_pattern() && pre_blend_pattern(body, work, aside.patterns, aside.seeds);
        for (VERTEX* vertex : work.array<VERTEX>())
          check_outcome(api_chamfer_vertex(vertex, offset, nullptr, offset, nullptr, offset, nullptr, straight));
        // Needs the patterns and seeds that were put aside before, and the finished chamfers, so
        // it comes last.
        if (patterned) check_outcome(post_blend_pattern(body, aside.patterns, aside.seeds));
      });
}

outcome api_chamfer_vertex(VERTEX* vertex, double offset, QELvector normal, OrvoOptions* options) {
  return api_frame(
      "api_chamfer_vertex2", options, [&] { check_vertex(vertex); },
      [&]() -> outcome {
        outcome result = test_vertex(vertex);
        if (result.ok() && !(std::abs(offset) > QELresabs)) result = API_ZERO_OFFSET;
        if (journal_wanted(options)) J_api_chamfer_vertex(vertex, offset, normal, options);
        if (!result.ok()) return result;

        std::vector<COEDGE*> const leaving = coedges_leaving(vertex);
        // is_hollow may look into the face of the first coedge, so all must have one by then.
        if (!std::ranges::all_of(leaving, &COEDGE::face)) bl_sys_error(BL_CHAMFER_NOT_IMPL, vertex);
        // The height is positive where material is added and negative where it goes. At a convex
        // corner an offset of 3 gives -3.
        double const height = is_hollow(vertex, leaving, offset) ? std::abs(offset) : -std::abs(offset);
        std::vector<FACE*> const faces = faces_around(vertex);
        QELunit_vector const direction = normalise(normal);
        // A zero vector has no direction, so a null pointer goes on in its place.
        return api_make_flat_on_faces(vertex->position(), height, normal.is_zero() ? nullptr : &direction, faces.data(),
                                      static_cast<int>(faces.size()), nullptr);
      });
}

}  // namespace qel
