/*
 * Collects the blended edges and vertices that hang together with a starting entity, by walking a
 * list that grows as it is walked. find_blend_graph hands over to one of two searches, depending
 * on new_blngraph: gather_network keeps a work list of its own and copies what qualifies to the
 * result, while grow_network works straight on the caller's list and tries a series of vertex
 * tests at both ends of an edge. The test for smooth vertices compares blends through
 * same_ed_blend, which for a moment turns the attributes to run with their coedges.
 */
#include "blnd/blend_stage1_graph/blend_networks.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Negative so that same_ffblend, which asks for a radius of at least zero, does not take two
// blends without a radius for equal.
constexpr double no_radius = -1.0;
// Older versions do not follow more blends than this through a vertex that is not blended itself.
constexpr int blends_at_a_mitre = 2;

// Makes the blend run with its coedge for the length of a scope.
class running_with {
 public:
  running_with(COEDGE const* coedge, ATTRIB_FFBLEND* att) : turned_(coedge->sense() == REVERSED ? att : nullptr) {
    if (turned_) turned_->reverse();
  }
  // A copy would reverse the blend once more when it went out of scope and leave it turned the
  // wrong way.
  running_with(running_with const&) = delete;
  running_with& operator=(running_with const&) = delete;
  ~running_with() {
    if (turned_) turned_->reverse();
  }

 private:
  ATTRIB_FFBLEND* turned_;
};

// The first coedge must arrive where the second leaves, since the end radius of the one is
// compared with the start radius of the other. A variable blend going from 1 to 2 thus matches one
// going from 2 to 5, as both give 2 at the junction.
bool same_ffblend(COEDGE const* first, COEDGE const* second) {
  ATTRIB_FFBLEND* arriving = find_ffblend_attrib(first->edge());
  ATTRIB_FFBLEND* leaving = find_ffblend_attrib(second->edge());
  if (!arriving || !leaving) return false;
  running_with const first_turned(first, arriving);
  running_with const second_turned(second, leaving);
  if (arriving->identity() == ATTRIB_VAR_BLEND_TYPE && leaving->identity() == ATTRIB_VAR_BLEND_TYPE &&
      static_cast<ATTRIB_VAR_BLEND*>(arriving)->same_blend(static_cast<ATTRIB_VAR_BLEND*>(leaving))) {
    return true;
  }
  double const radius = get_radius(arriving, /*at_end=*/true);
  return *arriving == *leaving || (radius >= 0.0 && radius == get_radius(leaving, /*at_end=*/false));
}

// Chamfers match crosswise too, so ranges 2 and 3 equal ranges 3 and 2. A round beside a chamfer
// gives false.
bool same_legacy_size(ATTRIB_BLEND const* first, ATTRIB_BLEND const* second) {
  auto const equal = [](double a, double b) { return std::fabs(a - b) < QELresabs; };
  if (is_ATTRIB_ROUND(first) && is_ATTRIB_ROUND(second)) {
    return equal(static_cast<ATTRIB_ROUND const*>(first)->radius(), static_cast<ATTRIB_ROUND const*>(second)->radius());
  }
  auto const* a = entity_cast<ATTRIB_CHAMFER>(first);
  auto const* b = entity_cast<ATTRIB_CHAMFER>(second);
  return a && b &&
         ((equal(a->left_range(), b->left_range()) && equal(a->right_range(), b->right_range())) ||
          (equal(a->left_range(), b->right_range()) && equal(a->right_range(), b->left_range())));
}

bool same_legacy_blend(EDGE const* first, EDGE const* second) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsame_pre16_blend: testing entities ", first->type_name(), " ", first,
                  " and ", second->type_name(), " ", second);
  bool const same = same_legacy_size(find<ATTRIB_BLEND>(first), find<ATTRIB_BLEND>(second)) &&
                    bl_edge_mid_cvx(first) == bl_edge_mid_cvx(second);
  if (same) QEL_TRACE(blend1_module_header, 40, "\nsame_pre16_blend returning true");
  return same;
}

bool sharply_convex(EDGE const* edge) {
  bl_ed_convexity const kind = bl_edge_mid_convex(edge);
  return kind == bl_ed_convex || kind == bl_ed_convex_cusp;
}

bool set_back_at(EDGE const* edge, VERTEX const* vertex) {
  ATTRIB_FFBLEND const* att = find_ffblend_attrib(edge);
  return att && ((vertex == edge->start() && att->setback_at_start() > 0.0) ||
                 (vertex == edge->end() && att->setback_at_end() > 0.0));
}

std::vector<EDGE*> arriving_edges(VERTEX const* vertex) {
  std::vector<EDGE*> edges = edges_of(vertex);
  std::erase_if(edges, [&](EDGE const* edge) { return stops_short_of(vertex, edge); });
  return edges;
}

// These put on the work list the edges to follow from the vertex, and answer whether its own blend is taken along.
bool pass_any_convexity(VERTEX const* vertex, ENTITY_LIST& work) {
  std::vector<EDGE*> const edges = arriving_edges(vertex);
  // With the option off, three blended edges at an unblended vertex exceed the limit of 2, so no
  // edge is added and the walk does not pass the vertex.
  if (networks_go_on_past_unset_corners() || blended(vertex) ||
      std::ranges::count_if(edges, blended) <= blends_at_a_mitre) {
    work.add(edges);
  }
  return blended(vertex);
}

// Takes its convexity from an edge at the vertex that is already on the work list. Without one, as
// when the search starts at the vertex, no edges are added and the vertex alone may be kept.
bool pass_same_convexity(VERTEX const* vertex, ENTITY_LIST& work) {
  std::vector<EDGE*> edges = arriving_edges(vertex);
  auto const arrival = std::ranges::find_if(edges, [&](EDGE const* edge) { return work.contains(edge); });
  if (arrival == edges.end()) return blended(vertex);
  bool const convex = sharply_convex(*arrival);
  auto const differs = [&](EDGE const* edge) { return sharply_convex(edge) != convex; };

  // A blended vertex unites both convexities if its edges are all blended and those unlike the
  // arrival are set back. Arriving on one of two convex edges that meet a concave one, a setback
  // on the concave edge brings in all three and the vertex; without it the convex edges go on and
  // the vertex is left out.
  bool const joins_all = blended(vertex) && std::ranges::all_of(edges, [&](EDGE const* edge) {
                           return blended(edge) && (!differs(edge) || set_back_at(edge, vertex));
                         });
  if (!joins_all) {
    std::erase_if(edges, differs);
    // The edges of the other convexity are gone by now, so the limit counts blends of one
    // convexity.
    if (!networks_go_on_past_unset_corners() && std::ranges::count_if(edges, blended) > blends_at_a_mitre) return false;
  }
  work.add(edges);
  return joins_all;
}

void gather_network(ENTITY* start, ENTITY_LIST& list, bool same_cvx, opt_ref<ENTITY_LIST const> filter) {
  list.clear();
  if (EDGE const* edge = entity_cast<EDGE>(start); edge && !(edge->coedge() && edge->coedge()->partner())) return;
  // The filter decides what is reported, not where the walk goes: edges outside it are still
  // followed to their vertices.
  auto const keep = [&](ENTITY* entity) {
    if (!filter || filter->contains(entity)) list.add(entity);
  };

  ENTITY_LIST work{start};
  // Entries added inside the loop have to be visited by it too, and a closed chain of edges comes
  // to an end only if the list refuses an entity that it already holds.
  for (ENTITY* entity : work) {
    if (EDGE* edge = entity_cast<EDGE>(entity); edge && blended(edge)) {
      keep(edge);
      for (VERTEX* vertex : {edge->start(), edge->end()}) {
        if (stops_short_of(vertex, edge)) continue;
        // If the outline yields edges, they go on the list in place of the vertex, so the rules
        // for passing a vertex are not applied from here.
        std::vector<EDGE*> const outline = edges_of_touching_outline(vertex, edge);
        if (outline.empty()) {
          work.add(vertex);
        } else {
          work.add(outline);
        }
      }
    } else if (VERTEX* vertex = entity_cast<VERTEX>(entity)) {
      if (!vertex->edge()) return;
      bool const by_convexity = same_cvx && networks_may_keep_to_one_convexity();
      if (by_convexity ? pass_same_convexity(vertex, work) : pass_any_convexity(vertex, work)) keep(vertex);
    } else if (is_BODY(entity) && blended(entity)) {
      list.add(entity);
    }
  }
}

// The order counts, because the first test that succeeds ends the series. A blended vertex goes on
// the list by itself, and its edges follow when grow_network comes to it.
bool add_blend_beyond(VERTEX* vertex, EDGE* edge, ENTITY_LIST& list) {
  return add_blended_v(vertex, list) || add_bl_ed_of_smooth_v(vertex, edge, true, list) ||
         add_bl_ed_of_mitre_v(vertex, edge, list) || add_bl_ed_of_cuspate_v(vertex, edge, list);
}

// The older search, which crosses only the kinds of vertex that it knows.
void grow_network(ENTITY* start, ENTITY_LIST& list) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nfind_blend_graph starting (n_ents begins = ", list.count(), ") at ",
                  start->type_name(), " ", start);
  // The list is not cleared, so entries that the caller left in it are examined as well. An
  // unblended vertex is not added but gives its blended edges as seeds.
  if (blended(start)) {
    list.add(start);
  } else if (VERTEX* vertex = entity_cast<VERTEX>(start)) {
    add_bl_eds_of_vertex(vertex, list);
  } else {
    return;
  }

  for (ENTITY* entity : list) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nexamining i = ", list.lookup(entity), " i.e. entity ", entity);
    if (EDGE* edge = entity_cast<EDGE>(entity)) {
      for (blend_end const end : {at_start, at_end}) {
        VERTEX* vertex = end == at_start ? edge->start() : edge->end();
        if (!add_blend_beyond(vertex, edge, list)) continue;
        QEL_TRACE_ITEMS(blend1_module_header, 30, "\nedge or vertex added at ", end == at_start ? "start_v " : "end_v ",
                        vertex);
      }
    } else if (is_VERTEX(entity) && add_bl_eds_of_vertex(static_cast<VERTEX*>(entity), list)) {
      QEL_TRACE_ITEMS(blend1_module_header, 30, "\nedge(s) added at bl_v ", entity);
    }
  }
  QEL_TRACE(blend1_module_header, 20, "\nfind_blend_graph ending with %d ents in graph ", list.count());
}

}  // namespace

// In the older search a null start leaves the list as it was, and same_cvx and filter have no
// effect.
bool find_blend_graph(ENTITY* start, ENTITY_LIST& list, bool same_cvx, opt_ref<ENTITY_LIST const> filter) {
  if (new_blngraph.on()) {
    gather_network(start, list, same_cvx, filter);
  } else if (start) {
    grow_network(start, list);
  }
  return true;
}

bool smooth_edge(EDGE* edge) { return bl_edge_mid_smooth(edge); }

bool blended(ENTITY const* entity) { return find<ATTRIB_BLEND>(entity) != nullptr; }

double get_radius(ATTRIB_FFBLEND* att, bool at_end) {
  if (att->identity() == ATTRIB_CONST_ROUND_TYPE) return static_cast<ATTRIB_CONST_ROUND*>(att)->radius();
  if (att->identity() != ATTRIB_VAR_BLEND_TYPE) return no_radius;
  auto const* variable = static_cast<ATTRIB_VAR_BLEND*>(att);
  return at_end ? variable->end_rad() : variable->start_rad();
}

bool same_ed_blend(COEDGE* first, COEDGE* second) {
  bool const same = same_ffblend(first, second);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsame_ffblend: testing coedges ", first, " and ", second, "\n\tresult ",
                  same);
  return same || same_legacy_blend(first->edge(), second->edge());
}

bool add_blended_v(VERTEX* vertex, ENTITY_LIST& list) {
  if (!blended(vertex)) return false;
  if (sheet_v(vertex)) bl_sys_error(BL_ON_SH_BNDRY, vertex);
  list.add(vertex);
  return true;
}

bool add_bl_eds_of_vertex(VERTEX* vertex, ENTITY_LIST& list) {
  std::vector<EDGE*> edges = edges_around(vertex);
  std::erase_if(edges, [](EDGE const* edge) { return !blended(edge); });
  for (EDGE* edge : edges) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nadd_bl_eds_of_vertex: adding edge ", edge);
    list.add(edge);
  }
  return !edges.empty();
}

// Looks for the one coedge that carries the edge on across the vertex. A second candidate makes
// the choice ambiguous and fails, and so does a remaining edge that is not smooth at the vertex.
bool add_bl_ed_of_smooth_v(VERTEX* vertex, EDGE* edge, bool same_blend, ENTITY_LIST& list) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nadd_bl_ed_of_smooth_v ", vertex, " and edge ", edge, "\n");
  if (sheet_v(vertex)) return false;
  COEDGE* own = coedge_leaving(edge, vertex);
  auto const continues = [&](COEDGE const* other) {
    COEDGE* arriving = other->partner();
    if (!arriving || !same_dir(arriving, own)) return false;
    bool const must_match = same_blend || coedge_start_at_apex(other) || coedge_start_at_apex(arriving->next());
    return !must_match || same_ed_blend(arriving, own);
  };

  EDGE* found = nullptr;
  for (COEDGE const* other : fan_from(own, false).coedges) {
    if (other == own) continue;
    if (continues(other)) {
      if (found) return false;
      found = other->edge();
    } else if (!bl_edge_param_smooth(other->edge(), edge_param_at_start(other))) {
      return false;
    }
  }
  // Without same_blend a smooth edge still counts as the continuation and gives true, but is not
  // put on the list.
  if (found && (same_blend || !smooth_edge(found))) {
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\nadd_bl_ed_of_smooth_v ", vertex, " adding edge ", found, "\n");
    list.add(found);
  }
  return found != nullptr;
}

// Accepts a blended edge if one or two unblended edges at the vertex are not smooth. A corner of
// two blended edges and a sharp one gives sharp = 1 and passes; with no sharp edge, or with three,
// it fails.
bool add_bl_ed_of_mitre_v(VERTEX* vertex, EDGE* edge, ENTITY_LIST& list) {
  ORVOExceptionCheck("add_bl_ed_of_mitre_v");
  EDGE* found = nullptr;
  int sharp = 0;
  auto const walk_from = [&](COEDGE* from) {
    coedge_fan const fan = fan_beyond(from, vertex);
    for (COEDGE const* coedge : fan.coedges) {
      EDGE* other = coedge->edge();
      if (other == edge) continue;
      if (!blended(other) && !smooth_edge(other)) ++sharp;
      if (blended(other) && !found) found = other;
    }
    return fan.open;
  };
  auto const mitred = [&] { return found && (sharp == 1 || sharp == 2); };

  // An open fan has not gone right round the vertex, so a second walk may start from the partner.
  // The count in sharp carries over and covers both walks.
  bool const open = walk_from(edge->coedge());
  if (open && !mitred() && edge->coedge()->partner()) {
    if (!found && blended(edge)) found = edge;
    walk_from(edge->coedge()->partner());
  }
  if (mitred()) list.add(found);
  return mitred();
}

// Links two blends of opposite convexity at a vertex with exactly one smooth edge. Both start
// directions point away from the vertex, so antiparallel means that one edge carries on where the
// other stops.
bool add_bl_ed_of_cuspate_v(VERTEX* vertex, EDGE* edge, ENTITY_LIST& list) {
  COEDGE* own = sheet_v(vertex) ? nullptr : coedge_leaving(edge, vertex);
  coedge_fan const fan = fan_from(own, false);
  if (!own || fan.open) return false;

  COEDGE const* other_blend = nullptr;
  int blends = 0;
  int smooth = 0;
  for (COEDGE const* other : fan.coedges) {
    if (other == own) continue;
    if (blended(other->edge())) {
      ++blends;
      other_blend = other;
    } else if (smooth_edge(other->edge())) {
      ++smooth;
    }
  }
  if (blends != 1 || smooth != 1 || bl_edge_mid_cvx(other_blend->edge()) == bl_edge_mid_cvx(edge) ||
      !antiparallel(coedge_start_dir(own), coedge_start_dir(other_blend))) {
    return false;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nedge added at cuspate vertex is ", other_blend->edge());
  list.add(other_blend->edge());
  return true;
}

}  // namespace qel
