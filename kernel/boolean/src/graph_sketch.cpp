/*
 * Collects the points and curves in which a blank and a tool meet, and turns them into a wire
 * body, the intersection graph. Nodes are added first and merged when they lie within reach of
 * each other; arcs then refer to them by index. On the way, each node keeps the lowest-dimensional
 * entity it lies on in either body, and a contradiction between these sets meets_self_contact_.
 * make_body() comes last: it may reverse arcs, gives every arc an edge with two coedges per body,
 * and notes on them the faces alongside.
 */
#include "kernel/boolean/src/graph_sketch.hpp"

#include <algorithm>
#include <utility>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/intersection_graph.hpp"
#include "kernel/boolean/src/disjoint_sets.hpp"
#include "kernel/boolean/src/face_relations.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Along a unit direction that models do not favour.
double height_of(QELposition const& point) { return dot(point.from_origin(), {0.48, 0.6, 0.64}); }

int dimension_of(ENTITY const* entity) { return is_VERTEX(entity) ? 0 : is_EDGE(entity) ? 1 : 2; }

// Whether the one entity is the other, or a part of its boundary.
bool is_part_of(ENTITY const* part, ENTITY const* whole) {
  // Entities of equal dimension have no boundary relation, so just identity counts.
  if (dimension_of(part) >= dimension_of(whole)) return part == whole;
  return is_EDGE(whole) ? std::ranges::count(vertices_of(whole), part) > 0
                        : std::ranges::count(faces_of(part), whole) > 0;
}

bool runs_against(graph_arc const& arc, EDGE const* edge) {
  // On the same curve the two senses settle it exactly. Otherwise the directions are compared near
  // the arc's sample point.
  if (edge->geometry() == arc.shared_curve) return edge->sense() != arc.sense;
  return dot(edge_param_dir(edge, closest_point_on_edge(edge, arc.sample).param), arc.direction) < 0.0;
}

flanks flanks_of(graph_arc const& arc, body_side side) {
  if (auto* const face = entity_cast<FACE>(arc.on[side])) return {flank{face, nullptr}, flank{face, nullptr}};
  flanks found{};
  for (EDGE const* edge : {static_cast<EDGE*>(arc.on[side]), side == tool_side ? arc.tool_twin : nullptr}) {
    if (!edge) continue;
    bool const against = runs_against(arc, edge);
    for (COEDGE* coedge : coedges_of(edge)) {
      // The slot is the coedge's sense as seen along the arc: a REVERSED coedge on an edge that
      // runs against the arc goes to the FORWARD one. The tool's twin edge fills the same two
      // slots, so a third face has no place. A slot without a coedge keeps a null face.
      flank& taken = found[coedge->sense() != against];
      if (taken.face) sys_error(BOOL_NON_MANIFOLD);
      taken = {coedge->face(), coedge};
    }
  }
  return found;
}

// A graph edge's coedges, by body and by sense.
using coedge_table = std::array<std::array<COEDGE*, 2>, 2>;

coedge_table make_coedges(EDGE* edge, graph_arc const& arc) {
  std::array const sides{flanks_of(arc, blank_side), flanks_of(arc, tool_side)};
  std::array const relations = relations_across(arc.sample, arc.direction, sides);
  coedge_table table;
  for (body_side const side : {blank_side, tool_side}) {
    for (relative_sense const sense : {FORWARD, REVERSED}) {
      COEDGE* const coedge = table[side][sense] = new COEDGE(nullptr, sense);
      coedge->set_edge(edge);
      new ATTRIB_INTCOED(coedge, sides[side][sense].face, sides[side][sense].coedge, relations[side][sense]);
    }
    table[side][FORWARD]->set_partner(table[side][REVERSED]);
    table[side][REVERSED]->set_partner(table[side][FORWARD]);
  }
  // The edge leads to the blank's pair of coedges alone. The tool's pair is reached through the
  // attribute.
  edge->set_coedge(table[blank_side][FORWARD]);
  new ATTRIB_INTEDGE(edge, arc.on[blank_side], arc.on[tool_side], table[tool_side][FORWARD]);
  return table;
}

struct arc_end {
  int arc;
  relative_sense leaving;  // the sense of the coedges that start here
};

void link_round_node(std::vector<arc_end> const& ends, std::vector<coedge_table> const& coedges) {
  for (std::size_t i = 0; i < ends.size(); ++i) {
    arc_end const& following = ends[(i + 1) % ends.size()];
    for (body_side const side : {blank_side, tool_side}) {
      // The coedge that ends here has the opposite sense to the one that starts here. With ends a,
      // b and c, a's arrival goes on along b, b's along c and c's along a; a single end turns back
      // on itself. The order is that in which the arcs were entered, not one by angle.
      COEDGE* const arriving = coedges[ends[i].arc][side][!ends[i].leaving];
      COEDGE* const leaving = coedges[following.arc][side][following.leaving];
      arriving->set_next(leaving);
      leaving->set_previous(arriving);
    }
  }
}

}  // namespace

void graph_arc::reverse() {
  // All four change together, so that the arc still covers the same stretch of its curve.
  std::swap(nodes[0], nodes[1]);
  sense = !sense;
  range.negate();
  direction = -direction;
}

// Just inside its boundary, an edge that passes through a face seems to meet the boundary too. Each place is within
// reach of the truth, and yet they may be farther apart than that. Their middle serves for both.
int graph_sketch::find_same_crossing(QELposition const& position, double reach, entity_pair const& on) {
  for (body_side const side : {blank_side, tool_side}) {
    ENTITY const* const other = on[opposite(side)];
    if (!is_EDGE(on[side]) || is_VERTEX(other)) continue;
    for (int const index : nodes_on(on[side])) {
      graph_node& known = nodes_[index];
      ENTITY const* const met = known.on[opposite(side)];
      // Dimensions that add up to 3 are those of an edge and a face, and the edge must bound the
      // face.
      bool const bounds =
          dimension_of(met) + dimension_of(other) == 3 && (is_part_of(met, other) || is_part_of(other, met));
      if (known.on[side] != on[side] || !bounds ||
          !same_point(known.position, position, 2.0 * std::max(reach, known.reach)))
        continue;
      known.position = interpolate(0.5, known.position, position);
      // The node has moved, so its height has changed, and add_node() would otherwise look for it
      // in the wrong place.
      std::erase_if(nodes_by_height_, [&](auto const& entry) { return entry.second == index; });
      nodes_by_height_.emplace(height_of(known.position), index);
      return index;
    }
  }
  return -1;
}

int graph_sketch::add_node(QELposition const& position, double reach, entity_pair const& on) {
  largest_reach_ = std::max(largest_reach_, reach);
  // Points within a distance of each other differ in height by no more than that, since the
  // direction has unit length: 0.2304 + 0.36 + 0.4096 = 1. A band of the largest reach so far to
  // either side therefore misses no candidate.
  double const height = height_of(position);
  int index = -1;
  for (auto near = nodes_by_height_.lower_bound(height - largest_reach_);
       index < 0 && near != nodes_by_height_.end() && near->first <= height + largest_reach_; ++near) {
    graph_node const& known = nodes_[near->second];
    if (same_point(known.position, position, std::max(reach, known.reach))) index = near->second;
  }
  if (index < 0) index = find_same_crossing(position, reach, on);
  if (index < 0) {
    index = static_cast<int>(nodes_.size());
    nodes_.push_back({position, reach, on});
    noted_.emplace_back();
    nodes_by_height_.emplace(height, index);
  }
  graph_node& node = nodes_[index];
  node.reach = std::max(node.reach, reach);
  for (body_side const side : {blank_side, tool_side}) {
    ENTITY const* other = on[side];
    // A vertex displaces an edge, and an edge a face. The entity that remains must bound the
    // other: an edge found at a node on a face that it does not bound means that two separate
    // parts of one body touch here.
    if (dimension_of(other) < dimension_of(node.on[side])) other = std::exchange(node.on[side], on[side]);
    meets_self_contact_ = meets_self_contact_ || !is_part_of(node.on[side], other);
    note(index, on[side]);
  }
  return index;
}

void graph_sketch::note(int node, ENTITY const* entity) {
  if (std::ranges::count(noted_[node], entity) > 0) return;
  constexpr std::size_t usual_count = 16;
  noted_[node].reserve(usual_count);
  noted_[node].push_back(entity);
  // A vertex passes the node on to its edges, and they to their faces, but is not itself a key of
  // nodes_on_. Entities noted before end the recursion.
  if (is_VERTEX(entity)) {
    for (EDGE const* edge : edges_of(entity)) note(node, edge);
    return;
  }
  nodes_on_[entity].push_back(node);
  if (!is_EDGE(entity)) return;
  for (FACE const* face : faces_of(entity)) note(node, face);
}

std::vector<int> const& graph_sketch::nodes_on(ENTITY const* entity) const {
  static std::vector<int> const none;
  auto const found = nodes_on_.find(entity);
  return found == nodes_on_.end() ? none : found->second;
}

// Two edges that leave their vertex side by side are both within reach at first, and so is a vertex at which another
// part of the body only touches an edge. The edge is meant that bounds whatever the arcs here run over.
bool graph_sketch::move_to_common_edge(int node, body_side side, ENTITY const* run_over) {
  for (ENTITY const* entity : noted_[node]) {
    auto const bounds = [&](ENTITY const* whole) { return is_part_of(entity, whole); };
    auto const bounds_if_here = [&](graph_arc const& arc) {
      return std::ranges::count(arc.nodes, node) == 0 || bounds(arc.on[side]);
    };
    // The new arc is not yet in arcs_, so what it runs over is tested by itself. Arcs that do not
    // end at this node have no say.
    if (!is_EDGE(entity) || !bounds(run_over) || !std::ranges::all_of(arcs_, bounds_if_here)) continue;
    nodes_[node].on[side] = const_cast<ENTITY*>(entity);
    return true;
  }
  return false;
}

void graph_sketch::add_arc(graph_arc arc) {
  for (int const end : arc.nodes) {
    for (body_side const side : {blank_side, tool_side}) {
      ENTITY const *const at_end = nodes_[end].on[side], *const run_over = arc.on[side];
      if (is_part_of(at_end, run_over) || move_to_common_edge(end, side, run_over)) continue;
      meets_self_contact_ = true;
    }
  }
  // The ends are stored in ascending order, so arcs_between() finds an arc from 3 to 1 when asked
  // for 1 and 3. The index is that which the arc gets on the next line.
  arcs_by_ends_.emplace(std::minmax(arc.nodes[0], arc.nodes[1]), static_cast<int>(arcs_.size()));
  arcs_.push_back(std::move(arc));
}

std::vector<graph_arc*> graph_sketch::arcs_between(int first, int second) {
  std::vector<graph_arc*> found;
  auto const [begin, end] = arcs_by_ends_.equal_range(std::minmax(first, second));
  for (auto entry = begin; entry != end; ++entry) found.push_back(&arcs_[entry->second]);
  return found;
}

BODY* graph_sketch::make_body() {
  std::vector<VERTEX*> vertices(nodes_.size(), nullptr);
  // Vertices are made on demand, so a node that no arc uses leaves none in the body.
  auto const vertex_at = [&](int index) {
    if (vertices[index]) return vertices[index];
    graph_node const& node = nodes_[index];
    auto* const point = new APOINT(node.position);
    vertices[index] = node.reach > QELresabs ? new TVERTEX(point, node.reach) : new VERTEX(point);
    new ATTRIB_INTVERT(vertices[index], node.on[blank_side], node.on[tool_side]);
    return vertices[index];
  };

  std::vector<coedge_table> coedges;
  std::vector<std::vector<arc_end>> ends(nodes_.size());
  disjoint_sets connected(arcs_.size());
  for (graph_arc& arc : arcs_) {
    auto const* const along = entity_cast<EDGE>(arc.on[tool_side]);
    // Along a tool edge the arc is made to run the way of that edge's first coedge. This must
    // precede the filing of its ends, because reverse() swaps the nodes.
    if (along && runs_against(arc, along) != along->coedge()->sense()) arc.reverse();
    int const index = static_cast<int>(coedges.size());
    for (relative_sense const leaving : {FORWARD, REVERSED}) {
      ends[arc.nodes[leaving]].push_back({index, leaving});
      // Joining with the first arc filed at the node is enough to connect all that meet there.
      connected.join(index, ends[arc.nodes[leaving]].front().arc);
    }
    VERTEX* const start = vertex_at(arc.nodes[0]);
    VERTEX* const end = vertex_at(arc.nodes[1]);
    CURVE* const geometry = arc.shared_curve ? arc.shared_curve : make_curve(*arc.new_curve);
    coedges.push_back(make_coedges(new EDGE(start, end, geometry, arc.sense, edge_cvty_unknown, arc.range), arc));
  }
  // Linking waits until all arcs have their coedges, since a node's ends may belong to any of
  // them.
  for (std::vector<arc_end> const& at_node : ends) link_round_node(at_node, coedges);

  WIRE* wires = nullptr;
  std::vector<std::vector<int>> const parts = connected.classes();
  // Each new wire is put in front of the earlier ones, so going backwards leaves them in the order
  // of the parts. Without arcs the body gets a null wire.
  for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
    wires = new WIRE(coedges[part->front()][blank_side][FORWARD], wires);
    for (int const arc : *part) {
      for (COEDGE* coedge : coedges[arc][blank_side]) coedge->set_wire(wires);
    }
  }
  return new BODY(wires);
}

}  // namespace qel
