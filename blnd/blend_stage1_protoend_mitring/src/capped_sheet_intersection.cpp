/*
 * Cuts two blend faces along the curve on which they cross and joins the sheets beyond the cut.
 * handle_mitre_intersection finds one crossing_curve, from the places where the boundaries meet or
 * from a face-face intersection, and passes its ends to process_matches to collect tool coedges
 * for each face. The tools of a face are merged into one coedge, both edges are laid on one shared
 * CURVE, and the coedges behind them are joined. Merging must come before laying, because it
 * stretches an edge without touching its geometry.
 */
#include "blnd/blend_stage1_protoend_mitring/capped_sheet_intersection.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_mitring/loop_intersection_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/capped_mitre_attributes.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// Where the two faces cross. The curve runs from start to end.
struct crossing_curve {
  QELposition start;
  QELposition end;
  std::unique_ptr<curve> path;
  QELinterval range;
};

ENTITY* blended_entity(FACE const* face) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
  return marker && marker->imp_blend() ? marker->imp_blend()->owner() : nullptr;
}

// Accepts only a result that is one edge in one wire without faces; several pieces or an area in
// common give nothing.
std::optional<crossing_curve> get_intersection_using_api(FACE* other_face, FACE* this_face) {
  BODY* body = nullptr;
  if (!api_fafa_int(this_face, other_face, body).ok() || !body) return std::nullopt;
  transform_entity(body, get_owner_transf(this_face).inverse());  // It came in space.
  std::optional<crossing_curve> crossing;
  std::vector<EDGE*> const edges = edges_of(body);
  if (edges.size() == 1 && edges[0]->geometry() && wires_of(body).size() == 1 && faces_of(body).empty()) {
    crossing = {edges[0]->start_pos(), edges[0]->end_pos(), edges[0]->oriented_curve(), edges[0]->param_range()};
  }
  delete_body(body);
  return crossing;
}

// A crossing at a corner of either face is found on both of the edges there.
bool is_repeat(curve_curve_list const& hits, std::vector<curve_curve_list> const& earlier) {
  return !hits->next && std::ranges::any_of(earlier, [&](curve_curve_list const& known) {
    return !known->next && same_point(known->int_point, hits->int_point);
  });
}

// One list for each pair of edges that meet; nothing unless there are just two such pairs.
std::vector<curve_curve_list> boundary_crossings(FACE const* other_face, FACE const* this_face) {
  std::vector<curve_curve_list> crossings;
  std::vector<EDGE*> const these = edges_of(this_face);
  for (EDGE const* a : edges_of(other_face)) {
    for (EDGE const* b : these) {
      curve_curve_list hits = a->geometry() && b->geometry() ? eded_int(a, b) : nullptr;
      // Repeats are dropped before the count is checked; otherwise a crossing at a corner would be
      // taken for a third pair and spoil a good result.
      if (!hits || is_repeat(hits, crossings)) continue;
      // A third pair leaves it open which two points end the mitre, so everything is given up. Two
      // hits on one pair pass only under the switch, and only_point_on must then choose between
      // them.
      if (crossings.size() == 2 || (hits->next && !boundaries_may_cross_twice())) return {};
      crossings.push_back(std::move(hits));
    }
  }
  if (crossings.size() != 2) crossings.clear();
  return crossings;
}

struct point_on_curve {
  QELposition position;
  double param;
};

// Of several hits for one pair of edges, the curve must pass through just one. None means that
// this is the wrong curve, and two leave the end undecided; both give nothing.
std::optional<point_on_curve> only_point_on(curve const& path, curve_curve_list const& hits) {
  std::optional<point_on_curve> found;
  for (curve_curve_int const& hit : records_of(hits)) {
    QELposition foot;
    double const t = path.point_perp(hit.int_point, foot);
    if (!same_point(foot, hit.int_point)) continue;
    if (found) return std::nullopt;
    found = {hit.int_point, t};
  }
  return found;
}

bool same_either_way(curve const& a, curve const& b) { return a == b || a == b.make_copy()->negate(); }

bool runs_against_mitre(surf_surf_int const& line, FACE const* other_face, std::optional<bool> other_starts_here) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(other_face);
  if (!other_starts_here || !marker || line.int_type != int_normal) return false;
  // With a convex blend and an other edge that starts here, the line runs against the mitre just
  // when left_surf_rel[0] is surf_inside. Changing either the convexity or the end flips the
  // answer.
  return ((marker->cvxty() == bl_ed_convex) != *other_starts_here) != (line.left_surf_rel[0] == surf_inside);
}

// Unequal rounds cross in a loop that starts and ends where their springs do, so that point has two parameters.
void choose_end_of_loop(curve const& path, point_on_curve& point, double near_param) {
  QELinterval const range = path.param_range();
  // On a loop with range 0 to 10, a partner at 3 selects 0 and a partner at 8 selects 10, which
  // gives the shorter way.
  if (path.closed() && !path.periodic() && point.position == path.eval_position(range.start_pt())) {
    point.param = near_param < range.mid_pt() ? range.start_pt() : range.end_pt();
  }
}

// Of a closed curve, the shorter arc: a mitre never goes half way round.
crossing_curve stretch_between(curve const& path, point_on_curve start, point_on_curve end, bool reversed) {
  choose_end_of_loop(path, start, end.param);
  choose_end_of_loop(path, end, start.param);
  // With a period of 6.28, a start at 6.0 and an end at 0.5, the end becomes 6.78, so the arc
  // covers 0.78 and not 5.5.
  end.param = nearest_periodic(end.param, path.param_period(), start.param);
  // Afterwards the parameters rise from start to end, or fall if the curve is to be reversed.
  // Reversal changes their signs, so 5 and 2 become -5 and -2 and rise again.
  if ((start.param > end.param) != reversed) std::swap(start, end);
  crossing_curve crossing{start.position, end.position, path.make_copy(), QELinterval(start.param, end.param)};
  if (reversed) {
    crossing.path->negate();
    crossing.range.negate();
  }
  return crossing;
}

// The one curve of the two surfaces that passes through both points at which the boundaries cross.
std::optional<crossing_curve> get_intersection_without_api(FACE const* other_face,
                                                           std::optional<bool> other_starts_here,
                                                           FACE const* this_face) {
  std::vector<curve_curve_list> const ends = boundary_crossings(other_face, this_face);
  if (ends.empty() || !other_face->geometry() || !this_face->geometry()) return std::nullopt;

  ENTITY const* const blended = blended_entity(find_expblend_attrib(other_face) ? other_face : this_face);
  BODY const* const blank = blended ? get_owning_body(blended) : nullptr;
  surf_surf_list const lines = int_surf_surf(other_face->geometry()->equation(), this_face->geometry()->equation(),
                                             blank ? get_body_box(blank) : QELbox::everywhere());

  std::optional<crossing_curve> chosen;
  for (surf_surf_int const& line : records_of(lines)) {
    if (!line.cur || line.cur->undefined()) continue;
    std::optional<point_on_curve> const first = only_point_on(*line.cur, ends[0]);
    std::optional<point_on_curve> const second = first ? only_point_on(*line.cur, ends[1]) : std::nullopt;
    if (!second) continue;
    if (!chosen) {
      chosen = stretch_between(*line.cur, *first, *second, runs_against_mitre(line, other_face, other_starts_here));
    } else if (!same_either_way(*chosen->path, *line.cur)) {
      // A second, different curve through both points makes the choice ambiguous. The same curve
      // listed again, even backwards, does no harm.
      return std::nullopt;
    }
  }
  return chosen;
}

void take_off_list(FACE* face, ENTITY_LIST& del_list) {
  if (!face || del_list.remove(face) < 0) return;
  while (remove_del_att(face, &del_list)) continue;
}

// Puts the tool coedge's edge on the curve, and answers its coedge behind the face.
COEDGE* lay_on_curve(COEDGE* tool, FACE* face, crossing_curve const& crossing, CURVE* geometry) {
  if (tool->face() != face) tool = tool->partner();
  EDGE* const edge = tool->edge();
  edge->set_geometry(geometry);
  // One matching end settles the sense. The range depends on it, so this comes first: a crossing
  // range of 2 to 5 becomes -5 to -2 on a reversed edge.
  edge->set_sense(edge->start_pos() == crossing.start || edge->end_pos() == crossing.end ? FORWARD : REVERSED);
  edge->set_param_range(edge->sense() == FORWARD ? crossing.range : -crossing.range);

  FACE* const behind = tool->partner()->face();
  if (!behind->geometry()) behind->set_geometry(face->geometry());
  // The edge has left the cap on which it was made.
  for (COEDGE* coedge : coedges_of(edge)) {
    // Old parameter curves belong to the earlier geometry. All are cleared, and only the tool's
    // coedge gets a new one below.
    coedge->set_geometry(nullptr);
    lose_attribs<ATT_CAP_INFO>(coedge);
  }
  sg_add_pcurve_to_coedge(tool);
  return tool->partner();
}

bool join_behind(COEDGE* other, COEDGE* own, ENTITY_LIST& del_list) {
  detach_bad_xedge_attributes(other);
  detach_bad_xedge_attributes(own);
  bool joined = false;
  trap_errors([&] { joined = join_sheet_faces_w_coeds(other, own, del_list); });
  return joined;
}

// Removes the coedge's edge with the vertex at its start or its end, stretching the neighbour there over it.
void absorb_into_neighbour(COEDGE* coedge, bool into_previous) {
  EDGE* const going = coedge->edge();
  VERTEX* const dropped = into_previous ? coedge->start() : coedge->end();
  VERTEX* const kept = going->other_vertex(dropped);
  // The neighbour shares the vertex to be dropped. No other edge there is repointed, so the vertex
  // must join only these two.
  COEDGE const* const neighbour = into_previous ? coedge->previous() : coedge->next();
  EDGE* const stretched = neighbour->edge();
  // A previous coedge meets the dropped vertex at its own end, which is its edge's end if forward
  // and its start if reversed. For a next coedge it is the other way round.
  into_previous == (neighbour->sense() == FORWARD) ? stretched->set_end(kept) : stretched->set_start(kept);
  kept->set_edge(stretched);

  for (COEDGE* use : coedges_of(going)) {
    // Coedges on both sides of the edge are unhooked from their rings. A loop that starts at one
    // of them is given a new start before that coedge is lost.
    if (use->loop()->start() == use) use->loop()->set_start(use->previous());
    use->previous()->set_next(use->next());
    use->next()->set_previous(use->previous());
    use->lose();
  }
  going->lose();
  dropped->lose();
}

bool handle_mitre_intersection_comp(ENTITY_LIST& other_tools, ENTITY_LIST& these_tools, crossing_curve const& crossing,
                                    FACE* other_face, FACE* this_face, ENTITY_LIST& del_list) {
  merge_tool_states(other_tools);
  merge_tool_states(these_tools);
  if (other_tools.empty() || these_tools.empty()) return false;

  CURVE* const geometry = make_curve(*crossing.path);
  COEDGE* const other = lay_on_curve(static_cast<COEDGE*>(other_tools.first()), other_face, crossing, geometry);
  COEDGE* const own = lay_on_curve(static_cast<COEDGE*>(these_tools.first()), this_face, crossing, geometry);
  return join_behind(other, own, del_list);
}

}  // namespace

void merge_tool_states(ENTITY_LIST& tools) {
  std::vector<COEDGE*> const chain = tools.array<COEDGE>();
  if (chain.size() < 2) return;
  bool const forward = chain[0]->next() == chain[1];
  // With A, B, C in forward order, B goes into A, and then C, whose previous is now A, does too.
  // In a backward chain each goes into its next, which is again the first.
  for (std::size_t i = 1; i < chain.size(); ++i) absorb_into_neighbour(chain[i], forward);
  tools = {chain[0]};
}

bool handle_mitre_intersection(FACE* other_face, FACE* this_face, bool edge_starts_here, ENTITY_LIST& del_list) {
  for (FACE* face : {other_face, this_face}) {
    COEDGE const* const behind = face->loop()->start()->partner();
    // This happens before the search for a crossing, so the faces and those behind them are off
    // the list even when the answer is false.
    take_off_list(face, del_list);
    take_off_list(behind ? behind->face() : nullptr, del_list);
  }

  std::optional<bool> this_starts_here;
  std::optional<bool> other_starts_here;
  EDGE const* const this_edge = entity_cast<EDGE>(blended_entity(this_face));
  EDGE const* const other_edge = entity_cast<EDGE>(blended_entity(other_face));
  // Only two edge blends have ends to compare. Otherwise both flags stay unset, and
  // runs_against_mitre then answers false.
  if (this_edge && other_edge) {
    this_starts_here = edge_starts_here;
    other_starts_here = other_edge->start() == (edge_starts_here ? this_edge->start() : this_edge->end());
  }

  std::optional<crossing_curve> crossing;
  trap_errors([&] {
    crossing = capped_blends_meet_between_their_boundaries()
                   ? get_intersection_without_api(other_face, other_starts_here, this_face)
                   : get_intersection_using_api(other_face, this_face);
  });
  if (!crossing) return false;

  ENTITY_LIST other_tools;
  ENTITY_LIST these_tools;
  process_matches(crossing->start, crossing->end, other_face, other_starts_here, other_tools);
  process_matches(crossing->start, crossing->end, this_face, this_starts_here, these_tools);
  return handle_mitre_intersection_comp(other_tools, these_tools, *crossing, other_face, this_face, del_list);
}

}  // namespace qel
