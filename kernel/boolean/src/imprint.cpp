#include "kernel/boolean/src/imprint.hpp"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The records of one body's two coedges of a graph edge, by sense.
std::array<ATTRIB_INTCOED const*, 2> records_of_side(EDGE const* graph_edge, body_side side) {
  COEDGE const* const first =
      side == blank_side ? graph_edge->coedge() : find<ATTRIB_INTEDGE>(graph_edge)->tool_coedge();
  std::array<ATTRIB_INTCOED const*, 2> records{};
  for (COEDGE const* coedge : {first, static_cast<COEDGE const*>(first->partner())}) {
    if (coedge) records[coedge->sense()] = find<ATTRIB_INTCOED>(coedge);
  }
  if (!records[FORWARD] || !records[REVERSED]) sys_error(BOOL_INCONSISTENT_GRAPH);
  return records;
}

void pass_on(ATTRIB_INTCOED const* record, COEDGE* coedge) {
  new ATTRIB_INTCOED(coedge, record->face(), coedge, record->face_rel(), record->face_conf());
}

// How far an arc that is laid on an edge may draw clear of it, in units of QELresabs.
constexpr double grazing_reach = 10.0;

// An edge of a body that lies along a graph edge.
struct mate {
  EDGE* edge;
  bool reversed;

  VERTEX* start() const { return reversed ? edge->end() : edge->start(); }
  VERTEX* end() const { return reversed ? edge->start() : edge->end(); }
};

// Imprints the graph on one of the bodies.
class imprinter {
 public:
  imprinter(std::vector<EDGE*> const& graph_edges, body_side side) : side_(side) {
    arcs_.reserve(graph_edges.size());
    for (EDGE const* edge : graph_edges) {
      std::array<VERTEX const*, 2> const ends{edge->start(), edge->end()};
      arcs_.push_back({edge, records_of_side(edge, side), ends, {entity_under(ends[0]), entity_under(ends[1])}});
    }
  }

  // The mates of each graph edge.
  std::vector<std::vector<mate>> imprint(BOOL_TYPE type) {
    std::vector<std::vector<mate>> mates(arcs_.size());
    note_grazed_ends();
    for (arc const& each : arcs_) note_cuts(each);
    for (int i = 0; i < cut_edges_.count(); ++i) split_edge(static_cast<EDGE*>(cut_edges_[i]), cuts_[i]);
    for (std::size_t i = 0; i < arcs_.size(); ++i) {
      bool const is_laid = arcs_[i].records[FORWARD]->coedge() || arcs_[i].records[REVERSED]->coedge();
      mates[i] = is_laid ? pieces_along(arcs_[i].records) : std::vector{draw(arcs_[i])};
    }
    auto const rating = [&](COEDGE const* coedge) {
      ATTRIB_INTCOED const* const record = find<ATTRIB_INTCOED>(coedge);
      std::optional<bool> const kept = is_kept(record->face_rel(), side_, type);
      int const weight = record->face_conf() == face_body_confirmed ? 2 : 1;
      return !kept ? 0 : *kept ? weight : -weight;
    };
    for (int i = 0; i < cut_faces_.count(); ++i) split_face_along(static_cast<FACE*>(cut_faces_[i]), drawn_[i], rating);
    for (std::vector<EDGE*> const& edges : drawn_) {
      for (EDGE* edge : edges) record_fans_of(edge);
    }
    return mates;
  }

 private:
  // A graph edge, with what is known of it. The way there is long, and mostly out of the cache.
  struct arc {
    EDGE const* edge;
    std::array<ATTRIB_INTCOED const*, 2> records;
    std::array<VERTEX const*, 2> ends;
    std::array<ENTITY*, 2> under;  // the ends
  };
  struct cut {
    double param;
    VERTEX const* graph_vertex;
  };
  struct piece {
    EDGE* edge;
    double start;  // in the parameter of the whole
  };

  ENTITY* entity_under(VERTEX const* graph_vertex) const {
    ATTRIB_INTVERT const* const record = find<ATTRIB_INTVERT>(graph_vertex);
    if (!record) sys_error(BOOL_INCONSISTENT_GRAPH);
    return side_ == blank_side ? record->body_entity() : record->tool_entity();
  }

  // The end of an arc that is laid on an edge belongs to the edge's end if it lies beside that.
  void note_grazed_ends() {
    std::unordered_set<ENTITY const*> taken;
    for (arc const& each : arcs_) taken.insert(each.under.begin(), each.under.end());
    for (arc const& each : arcs_) {
      for (ATTRIB_INTCOED const* record : each.records) {
        if (!record->coedge()) continue;
        for (VERTEX const* graph_vertex : each.ends) {
          VERTEX* const end = grazed_end(record->coedge()->edge(), graph_vertex->position());
          if (end && !vertices_.contains(graph_vertex) && taken.insert(end).second) vertices_[graph_vertex] = end;
        }
      }
    }
  }

  static VERTEX* grazed_end(EDGE const* edge, QELposition const& point) {
    for (VERTEX* end : {edge->start(), edge->end()}) {
      if (!same_point(end->position(), point, grazing_reach * QELresabs)) continue;
      edge_foot const foot = closest_point_on_edge(edge, point);
      if (foot.distance > QELresabs || same_point(end->position(), edge_param_pos(edge, foot.param))) return end;
    }
    return nullptr;
  }

  void note_cut(EDGE* edge, VERTEX const* graph_vertex) {
    auto const known = vertices_.find(graph_vertex);
    for (VERTEX* end : {edge->start(), edge->end()}) {
      if (known != vertices_.end() && known->second == end) return;
      if (end != entity_under(graph_vertex) &&
          !same_point(end->position(), graph_vertex->position(), std::max(reach_of(end), reach_of(graph_vertex))))
        continue;
      vertices_.try_emplace(graph_vertex, end);
      return;
    }
    std::size_t const index = cut_edges_.add(edge);
    cuts_.resize(cut_edges_.count());
    if (std::ranges::count(cuts_[index], graph_vertex, &cut::graph_vertex) == 0)
      cuts_[index].push_back({closest_point_on_edge(edge, graph_vertex->position()).param, graph_vertex});
  }

  void note_cuts(arc const& along) {
    auto const is_imprinted = [&](FACE const* face) {
      return face == along.records[0]->face() || face == along.records[1]->face();
    };
    for (std::size_t end = 0; end < along.ends.size(); ++end) {
      VERTEX const* const graph_vertex = along.ends[end];
      ENTITY* const under = along.under[end];
      // Where a body touches itself, the graph may pass a vertex or an edge that is none of these faces' business.
      if (!under || std::ranges::none_of(faces_of(under), is_imprinted)) continue;
      if (auto* const vertex = entity_cast<VERTEX>(under)) vertices_.try_emplace(graph_vertex, vertex);
      if (auto* const edge = entity_cast<EDGE>(under)) note_cut(edge, graph_vertex);
    }
    for (ATTRIB_INTCOED const* record : along.records) {
      if (!record->coedge()) continue;
      for (VERTEX const* graph_vertex : along.ends) note_cut(record->coedge()->edge(), graph_vertex);
      along_.try_emplace(record, record->coedge()->edge(), record->coedge()->sense(),
                         closest_point_on_edge(record->coedge()->edge(), sample_of(along.edge)).param);
    }
  }

  static QELposition sample_of(EDGE const* graph_edge) {
    return edge_param_pos(graph_edge, graph_edge->param_range().interpolate(sample_fraction));
  }

  // From the far end back, so that the edge keeps its start and its parameters.
  void split_edge(EDGE* edge, std::vector<cut>& cuts) {
    std::ranges::sort(cuts, std::greater{}, &cut::param);
    std::vector<piece>& pieces = pieces_[edge];
    for (cut const& at : cuts) {
      VERTEX* const vertex = vertex_like(at.graph_vertex);
      vertices_.try_emplace(at.graph_vertex, vertex);
      pieces.push_back({sg_split_edge_at_param(edge, vertex, at.param), at.param});
    }
  }

  std::vector<mate> pieces_along(std::array<ATTRIB_INTCOED const*, 2> const& records) {
    std::vector<mate> mates;
    for (relative_sense const sense : {FORWARD, REVERSED}) {
      if (!records[sense]->coedge()) continue;
      auto [edge, coedge_sense, param] = along_.at(records[sense]);
      std::vector<piece> const& pieces = pieces_[edge];
      auto const later = std::ranges::find_if(pieces, [at = param](piece const& each) { return each.start < at; });
      if (later != pieces.end()) edge = later->edge;
      for (COEDGE* coedge : coedges_of(edge)) {
        if (coedge->sense() == coedge_sense) pass_on(records[sense], coedge);
      }
      if (!mates.empty() && mates.front().edge == edge) continue;
      // Two graph edges along one piece bound a strip so thin that both its sides seem to lie there.
      if (!laid_on_.insert(edge).second) sys_error(BOOL_INCONSISTENT_GRAPH);
      mates.push_back({edge, coedge_sense != sense});
    }
    return mates;
  }

  VERTEX* vertex_for(VERTEX const* graph_vertex) {
    VERTEX*& vertex = vertices_[graph_vertex];
    if (!vertex) vertex = vertex_like(graph_vertex);
    return vertex;
  }

  mate draw(arc const& along) {
    VERTEX* const start = vertex_for(along.ends[0]);
    EDGE* const edge = make_edge_to_draw(start, vertex_for(along.ends[1]), along.edge->geometry(), along.edge->sense(),
                                         along.edge->param_range());
    for (COEDGE* coedge : coedges_of(edge)) pass_on(along.records[coedge->sense()], coedge);
    std::size_t const index = cut_faces_.add(along.records[FORWARD]->face());
    drawn_.resize(cut_faces_.count());
    drawn_[index].push_back(edge);
    return {edge, false};
  }

  // The vertex may be that of an edge elsewhere, which the graph touches there.
  static void record_fans_of(EDGE* drawn) {
    for (VERTEX* vertex : {drawn->start(), drawn->end()}) {
      if (std::ranges::count(edges_around(vertex), drawn) == 0) vertex->add_edge(drawn);
    }
  }

  body_side side_;
  std::vector<arc> arcs_;
  std::unordered_map<VERTEX const*, VERTEX*> vertices_;
  // For each record that names a coedge: the edge and sense before any split, and a parameter under the graph edge.
  std::unordered_map<ATTRIB_INTCOED const*, std::tuple<EDGE*, relative_sense, double>> along_;
  ENTITY_LIST cut_edges_;
  std::vector<std::vector<cut>> cuts_;
  std::unordered_map<EDGE const*, std::vector<piece>> pieces_;  // those split off, the last first
  std::unordered_set<EDGE const*> laid_on_;
  ENTITY_LIST cut_faces_;
  std::vector<std::vector<EDGE*>> drawn_;
};

// The gap, if an arc that grazes an edge has been laid on it although its end had just drawn clear.
double grazing_gap(double distance) {
  return distance > QELresabs && distance < grazing_reach * QELresabs ? distance : 0.0;
}

// Between the edge's ends and its vertices.
double grazing_gap(EDGE const* edge) {
  return grazing_gap(std::max(distance(edge->start_pos(), edge_param_pos(edge, edge->start_param())),
                              distance(edge->end_pos(), edge_param_pos(edge, edge->end_param()))));
}

double grazing_gap(mate const& blank, mate const& tool) {
  return grazing_gap(std::max(distance(blank.start()->position(), tool.start()->position()),
                              distance(blank.end()->position(), tool.end()->position())));
}

// Edges that are to be sewn must be of one kind.
void match_tolerance(std::vector<mate>& blank, std::vector<mate>& tool) {
  double tolerance = -1.0;
  for (std::vector<mate> const* mates : {&blank, &tool}) {
    for (mate const& each : *mates) {
      if (is_TEDGE(each.edge)) tolerance = std::max(tolerance, each.edge->get_tolerance());
    }
  }
  double gap = grazing_gap(blank.front(), tool.front());
  for (mate const& each : blank) gap = std::max(gap, grazing_gap(each.edge));
  if (gap > 0.0) tolerance = std::max(tolerance, gap + QELresabs);
  if (tolerance < 0.0) return;
  for (std::vector<mate>* mates : {&blank, &tool}) {
    for (mate& each : *mates) each.edge = replace_edge_with_tedge(each.edge, tolerance);
  }
}

void lose_wires(BODY* graph, std::vector<EDGE*> const& edges) {
  ENTITY_LIST vertices;
  for (EDGE* edge : edges) {
    vertices.add(edge->start());
    vertices.add(edge->end());
    for (COEDGE* coedge : coedges_of(edge)) coedge->lose();
    edge->lose();
  }
  for (ENTITY* vertex : vertices) vertex->lose();
  for (WIRE* wire : wires_of(graph)) wire->lose();
  graph->set_wire(nullptr);
}

}  // namespace

std::optional<bool> is_kept(face_body_rel relation, body_side side, BOOL_TYPE type) {
  bool const wants_inside = type == INTERSECTION || (type == SUBTRACTION && side == tool_side);
  switch (relation) {
    case face_body_inside: return wants_inside;
    case face_body_outside: return !wants_inside;
    case face_body_symmetric: return side == blank_side && type != SUBTRACTION;
    case face_body_antisymmetric: return side == blank_side && type == SUBTRACTION;
    case face_body_retain: return true;
    case face_body_discard: return false;
    case face_body_unknown: break;
  }
  return std::nullopt;
}

ENTITY_LIST imprint_graph(BODY* graph, BOOL_TYPE type) {
  std::vector<EDGE*> graph_edges;
  for (WIRE const* wire : wires_of(graph)) std::ranges::copy(graph_edges_of(wire), std::back_inserter(graph_edges));
  std::vector<std::vector<mate>> on_blank = imprinter(graph_edges, blank_side).imprint(type);
  std::vector<std::vector<mate>> on_tool = imprinter(graph_edges, tool_side).imprint(type);
  lose_wires(graph, graph_edges);

  ENTITY_LIST listed;
  for (std::size_t i = 0; i < on_blank.size(); ++i) {
    match_tolerance(on_blank[i], on_tool[i]);
    mate const& own = on_blank[i].front();
    listed.add(own.edge);
    own.edge->set_convexity(edge_cvty_unknown);
    for (mate const& other : on_tool[i])
      new ATTRIB_INTEDGE(own.edge, own.edge, other.edge, nullptr, own.reversed != other.reversed);
  }
  return listed;
}

void strip_imprint_records(EDGE* edge) {
  lose_attribs<ATTRIB_INTEDGE>(edge);
  for (COEDGE const* coedge : coedges_of(edge)) lose_attribs<ATTRIB_INTCOED>(coedge);
}

ENTITY_LIST bool_stage_two(BODY* graph) { return imprint_graph(graph, UNION); }

}  // namespace qel
