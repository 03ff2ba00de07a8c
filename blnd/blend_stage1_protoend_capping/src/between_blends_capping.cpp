#include "blnd/blend_stage1_protoend_capping/src/between_blends_capping.hpp"

#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The free end of the sequence, with the two other edges there.
struct sequence_end {
  VERTEX* vertex;
  EDGE* near_wing;  // on which the spring of this blend stops
  EDGE* far_wing;   // towards the neighbour's
};

std::optional<sequence_end> two_face_end(EDGE* blended) {
  blend_graph const* graph = current_blend_graph();
  blend_edge const* edge = graph && blended ? graph->find_edge(blended) : nullptr;
  if (!edge || !edge->next == !edge->prev) return std::nullopt;
  blend_end const end = edge->next ? at_start : at_end;
  blend_edge const* neighbour = edge->neighbour(opposite(end));
  EDGE* const far_wing = entity_cast<EDGE>(neighbour->endcap_ent(end));
  if (neighbour->endcap(end) != bl_endcap_two_face || !far_wing) return std::nullopt;

  std::vector<EDGE*> others = edges_around(edge->vertex(end));
  std::erase_if(others, [&](EDGE const* other) { return other == blended || other == far_wing; });
  if (others.size() != 1) return std::nullopt;
  return sequence_end{edge->vertex(end), others.front(), far_wing};
}

FACE* shared_face(EDGE const* first, EDGE const* second) {
  for (COEDGE const* coedge : coedges_of(first)) {
    if (second->coedge(coedge->face())) return coedge->face();
  }
  sys_error(BL_INTERNAL_ERR);
}

// Whether the blend face has no spring at the start of the open coedge, and at its end.
struct pointy_ends {
  bool start = false;
  bool end = false;

  pointy_ends(COEDGE const* open, ATTRIB_FFBLEND* blend) {
    ffblend_geom_ptr const geom = blend->find_whole_geometry();
    if (!geom) return;
    for (point_cur const* spring : {&geom->left_spring, &geom->right_spring}) {
      if (!spring->is_point()) continue;
      if (same_point(open->start()->position(), spring->pos())) {
        start = true;
      } else if (same_point(open->end()->position(), spring->pos())) {
        end = true;
      }
    }
    if (geom->left_spring.is_curve() && geom->right_spring.is_curve() && open->next()->next()->next() == open)
      (find_spring_attrib(open->next()->edge()) ? start : end) = true;
  }
};

std::optional<QELposition> only_crossing(EDGE const* edge, FACE const* face) {
  if (!edge->geometry()) sys_error(BL_INTERNAL_ERR);
  curve_surf_list const hits =
      int_cur_sur(edge->geometry()->equation(), face->geometry()->equation(), {}, get_edge_box(edge));
  if (!hits || hits->next || !is_on_edge(hits->int_point, edge, true)) return std::nullopt;
  return hits->int_point;
}

// From the corner to the point: along the wing, or along its continuation.
std::optional<rim_edge> rim_towards(COEDGE* wing, QELposition const& point) {
  if (is_on_edge(point, wing->edge(), true)) return rim_edge(wing);
  FACE* const support = wing->partner()->face();
  surf_surf_list line = do_ssi_and_pick_reqd_piece(wing->face(), support, point, false);
  if (!line) return std::nullopt;
  return rim_edge(std::move(line), support, wing);
}

// Takes out the spring between the open coedge and the cross edge, which now meet at `kept`.
//
//     o-- open --> going -- spring --> kept -- cross -->     becomes     o-- open --> kept -- cross -->
void remove_spring(COEDGE* spring, COEDGE* open, VERTEX* kept) {
  EDGE* const edge = spring->edge();
  VERTEX* const going = edge->other_vertex(kept);
  open->edge()->start() == going ? open->edge()->set_start(kept) : open->edge()->set_end(kept);
  kept->set_edge(open->edge());
  for (COEDGE* coedge : {spring, spring->partner()}) {
    cap_link(coedge->previous(), coedge->next());
    if (coedge->loop()->start() == coedge) coedge->loop()->set_start(coedge->next());
    coedge->lose();
  }
  edge->lose();
  going->lose();
}

}  // namespace

// The blend face and its neighbour in the sequence meet in the cross edge, which reaches beyond the base, the face that
// the corner's two wings share. One cap in the base closes both faces:
//
//     anchored --- near rim --- corner
//        |                         |
//       open         cap        far rim
//        |                         |
//       cut ------ neighbour --- far end
//        :
//       cross edge, now ending at the base
//
// The open coedges take the sections of their faces with the base. The rims run along the wings or, beyond the end of a
// wing, along the continuation of its line.
bool cap_two_blend_faces(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  std::optional<sequence_end> const corner = two_face_end(blend->blended_edge());
  if (!corner || !find_intercept_att(open->edge())) return false;

  // One end of the open coedge is anchored on the near wing; the other is cut back to the cross edge.
  bool const anchored_at_start = is_on_edge(open->start()->position(), corner->near_wing, false);
  VERTEX const* anchored = anchored_at_start ? open->start() : open->end();
  VERTEX* const loose = open->edge()->other_vertex(anchored);
  if (!is_on_edge(anchored->position(), corner->near_wing, false)) return false;
  if (is_on_edge(loose->position(), corner->far_wing, true)) return false;
  FACE* const base = shared_face(corner->near_wing, corner->far_wing);
  COEDGE* const near_wing = corner->near_wing->coedge(base);
  COEDGE* const far_wing = corner->far_wing->coedge(base);
  pointy_ends const pointy(open, blend);
  if (!near_wing->partner() || !far_wing->partner() || (pointy.start && pointy.end)) return false;

  COEDGE* const cross = pointy.end ? open->next() : open->next()->next();
  COEDGE* const neighbour = anchored_at_start ? cross->partner()->next() : cross->partner()->previous();
  VERTEX* const junction = anchored_at_start ? cross->start() : cross->end();
  VERTEX* const far_end = neighbour->edge()->other_vertex(junction);
  std::optional<QELposition> const cut = only_crossing(cross->edge(), base);
  if (!cut || !neighbour->face()->geometry()) return false;
  surf_surf_list const section = do_ssi_and_pick_reqd_piece(open->face(), base, *cut, true);
  surf_surf_list const next_section = do_ssi_and_pick_reqd_piece(neighbour->face(), base, *cut, true);
  std::optional<rim_edge> near_rim = rim_towards(near_wing, anchored->position());
  std::optional<rim_edge> far_rim = rim_towards(far_wing, far_end->position());
  if (!section || !next_section || !near_rim || !far_rim) return false;
  if (!intercept_of(open, anchored_at_start ? at_end : at_start).coedge()) sys_error(BL_INTERNAL_ERR);

  bool const convex = blend->convex();
  if (junction != loose) remove_spring(anchored_at_start ? open->next() : open->previous(), open, junction);
  move_end(cross->edge(), junction, *cut);
  set_edge_geom(open, *section, convex);
  set_edge_geom(neighbour, *next_section, convex);
  lose_attribs<ATTRIB_SPRING>(neighbour->edge());

  COEDGE* const opening = (anchored_at_start ? neighbour : open)->partner();
  COEDGE* const closing = (anchored_at_start ? open : neighbour)->partner();
  rim_edge& first = anchored_at_start ? *near_rim : *far_rim;
  rim_edge& second = anchored_at_start ? *far_rim : *near_rim;
  VERTEX* const apex = vertex_like(corner->vertex);
  first.make(closing->end(), apex, convex);
  second.make(apex, opening->start(), convex);
  FACE* const cap = add_cap_face(sheet, base, {opening, closing}, {&first, &second});

  first.record_from_corner(at_start, closing->end()->position());
  second.record_from_corner(at_end, opening->start()->position());
  near_rim->record_intersection(cap, convex);
  far_rim->record_intersection(cap, convex);
  find_intercept_att(open->edge())->lose();
  capped_face = open->face();
  near_rim->match_tolerance(near_wing);
  far_rim->match_tolerance(far_wing);
  return true;
}

}  // namespace qel
