/*
 * Swaps edges and vertices whose geometry does not quite meet for tolerant ones and back, and
 * keeps their tolerances up to date. A tolerance is a measured gap with some headroom; that of a
 * vertex also covers the edges around it, so edges have to be updated before vertices. A swap
 * builds a new entity, hands it the links and attributes and then loses the old one, so callers
 * must go on with the returned pointer. Short edges can also be collapsed into a single tolerant
 * vertex.
 */
#include "kernel/topology/tolerant.hpp"

#include <algorithm>

#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/gaps.hpp"

namespace qel {

namespace {

// A measured gap is a sampled one, so a tolerance leaves some room above it.
constexpr double headroom = 1.05;

// Only the initialiser matters: it fills the hooks while static objects are set up, so code that
// runs earlier than that cannot count on them.
[[maybe_unused]] bool const hooks_filled = [] {
  tolerance_hooks = {calculate_edge_tolerance, calculate_vertex_tolerance};
  return true;
}();

// The widest gap from the vertex to the ends of its edges and to the faces of the coedges that
// leave it. A vertex without a point has nothing to measure and gives 0.
double vertex_error(VERTEX const* vertex) {
  if (!has_point(vertex)) return 0.0;
  double error = 0.0;
  for (EDGE const* edge : edges_around(vertex)) error = std::max(error, gap_to_edge_end(vertex, edge));
  for (COEDGE const* coedge : coedges_leaving(vertex)) error = std::max(error, gap_from_start_to_face(coedge));
  return error;
}

void replace_coedge(COEDGE* old, COEDGE* fresh) {
  fresh->set_sense(old->sense());
  fresh->set_owner(old->owner());
  fresh->set_geometry(old->geometry());
  COEDGE *const before = old->previous(), *const after = old->next();
  // A coedge alone in its loop is its own neighbour, and the new one must then point to itself
  // rather than to the lost one.
  fresh->set_previous(before == old ? fresh : before);
  fresh->set_next(after == old ? fresh : after);
  // In a wire a neighbour may lead back through either of its links.
  for (COEDGE* neighbour : {before, after}) {
    if (!neighbour || neighbour == old) continue;
    // This also corrects a neighbour that is still waiting for its own replacement. When its turn
    // comes, its links already lead to the new coedge, so two coedges of one edge may follow each
    // other in a loop.
    if (neighbour->next() == old) neighbour->set_next(fresh);
    if (neighbour->previous() == old) neighbour->set_previous(fresh);
  }
  if (LOOP* loop = old->loop(); loop && loop->start() == old) loop->set_start(fresh);
  if (WIRE* wire = old->wire(); wire && wire->coedge() == old) wire->set_coedge(fresh);
}

template <class Coedge>
void replace_edge(EDGE* old, EDGE* fresh) {
  // Read before anything changes, because the new edge starts without vertices and gets this range
  // back once both ends are set.
  QELinterval const range = old->param_range();
  fresh->set_start(old->start());
  fresh->set_end(old->end());
  ensure_range(fresh, range);
  for (VERTEX* vertex : {old->start(), old->end()}) {
    if (vertex) vertex->replace_edge(old, fresh);
  }

  std::vector<COEDGE*> const old_ring = partner_ring_of(old);
  std::vector<COEDGE*> ring;
  // The new ring keeps the order of the old one, so equal indices pair a coedge with its
  // replacement when the attributes are moved below.
  for (COEDGE* coedge : old_ring) replace_coedge(coedge, ring.emplace_back(new Coedge));
  set_partner_ring(fresh, ring);
  replace_attrib(fresh, old);
  for (std::size_t i = 0; i < ring.size(); ++i) {
    // Attributes have to move before the old coedge is lost.
    replace_attrib(ring[i], old_ring[i]);
    old_ring[i]->lose();
  }
  old->lose();
}

// `known` is an edge at the vertex that the links of an unfinished body may not lead to.
void replace_vertex(VERTEX* old, VERTEX* fresh, EDGE* known = nullptr) {
  std::vector<EDGE*> edges = edges_around(old);
  for (int i = 0; i < old->count_edges(); ++i) fresh->add_edge(old->edge(i));
  if (known && std::ranges::count(edges, known) == 0) edges.push_back(known);
  // Faces that are not sewn together yet share a vertex without a partner between them.
  for (std::size_t i = 0; i < edges.size(); ++i) {
    for (COEDGE const* coedge : partner_ring_of(edges[i])) {
      for (COEDGE const* neighbour : {coedge->previous(), coedge->next()}) {
        EDGE* edge = neighbour ? neighbour->edge() : nullptr;
        bool const ends_here = edge && (edge->start() == old || edge->end() == old);
        if (ends_here && std::ranges::count(edges, edge) == 0) edges.push_back(edge);
      }
    }
  }
  move_edge_ends(edges, old, fresh);
  replace_attrib(fresh, old);
  old->lose();
}

TVERTEX* make_tolerant(VERTEX* vertex, EDGE* known) {
  // Null and already tolerant vertices come back as they are, without a new measurement; callers
  // that need one ask for it themselves.
  if (!vertex || is_a<TVERTEX>(vertex)) return static_cast<TVERTEX*>(vertex);
  auto* tolerant = new TVERTEX(vertex->geometry());
  replace_vertex(vertex, tolerant, known);
  // The gaps are measured through the links, so this has to follow the replacement.
  update_vertex_tolerance(tolerant);
  return tolerant;
}

void update_ends(EDGE const* edge) {
  for (VERTEX* vertex : {edge->start(), edge->end()}) {
    if (auto* tolerant = entity_cast<TVERTEX>(vertex)) update_vertex_tolerance(tolerant);
  }
}

// Takes the edge out of its loops and brings its ends together.
TVERTEX* collapse(EDGE* edge) {
  // Measured first, while the edge still has both its ends.
  QELposition const middle = edge_mid_pos(edge);
  TVERTEX* kept = make_tolerant(edge->start(), edge);
  // Read after the start was made tolerant. On a closed edge that swap changed the end as well,
  // and an earlier pointer would lead to the lost vertex.
  VERTEX* going = edge->end();
  vertex_records records;
  records.note(edge);
  // Both lists are taken while the edge is still linked in; once its coedges are gone the links
  // may no longer lead to all of these edges.
  std::vector<EDGE*> const at_kept = edges_around(kept), at_going = edges_around(going);
  std::vector<std::pair<EDGE*, QELinterval>> ranges;
  for (auto const& edges : {at_kept, at_going}) {
    for (EDGE* each : edges) {
      // The other edges keep their ranges although an end of theirs moves, so the ranges are noted
      // here and put back after the move.
      if (each != edge) ranges.emplace_back(each, each->param_range());
    }
  }

  for (COEDGE* coedge : partner_ring_of(edge)) {
    LOOP* loop = coedge->loop();
    bool const alone = coedge->next() == coedge;
    if (!alone) link_coedges(coedge->previous(), coedge->next());
    // A loop must not start at a lost coedge. If this was its only one, the loop is left empty and
    // is removed.
    if (loop && loop->start() == coedge) loop->set_start(alone ? nullptr : coedge->next());
    coedge->lose();
    if (loop && alone) remove_loop(loop);
  }
  edge->set_coedge(nullptr);
  if (going != kept) merge_attrib(kept, going);
  move_edge_ends(at_going, going, kept);
  for (EDGE* each : at_going) records.note(kept, each);
  // If no other edge meets either end, nothing is left for the vertex to join and the result is
  // null.
  bool const survives = !ranges.empty();
  if (survives) kept->set_geometry(new APOINT(middle));
  for (auto const& [each, range] : ranges) ensure_range(each, range);
  records.settle();
  edge->lose();
  if (!survives) return nullptr;
  update_vertex_tolerance(kept);
  return kept;
}

}  // namespace

// The new vertex has a point of its own at the model's position, and a tolerance only if the model
// is tolerant.
VERTEX* vertex_like(VERTEX const* model) {
  auto* const point = new APOINT(model->position());
  return is_TVERTEX(model) ? new TVERTEX(point, model->get_tolerance()) : new VERTEX(point);
}

COEDGE* make_coedge(EDGE* edge, bool reversed) {
  return is_TEDGE(edge) ? new TCOEDGE(edge, reversed) : new COEDGE(edge, reversed);
}

double compute_edge_error(EDGE const* edge) {
  double error = 0.0;
  for (COEDGE const* coedge : partner_ring_of(edge)) error = std::max(error, widest_gap_to_face(coedge).width);
  return error;
}

double calculate_edge_tolerance(EDGE const* edge) { return headroom * compute_edge_error(edge); }

// The headroom applies only to the vertex's own gap, as edge tolerances already contain theirs. A
// gap of 0.010 gives 0.0105, but an edge with 0.02 at the vertex raises the result to 0.02.
double calculate_vertex_tolerance(VERTEX const* vertex) {
  double tolerance = headroom * vertex_error(vertex);
  for (EDGE const* edge : edges_around(vertex)) tolerance = std::max(tolerance, edge->get_tolerance());
  return tolerance;
}

// Swaps the edge and makes both its ends tolerant. A given tolerance is used as it stands, without
// headroom; otherwise the gap is measured on the old edge, whose coedges are still linked.
TEDGE* replace_edge_with_tedge(EDGE* edge, std::optional<double> tolerance) {
  if (!edge || is_a<TEDGE>(edge)) return static_cast<TEDGE*>(edge);
  auto* tolerant = new TEDGE(nullptr, nullptr, edge->geometry(), edge->sense(), edge->get_convexity(), NULL_REF,
                             tolerance ? *tolerance : calculate_edge_tolerance(edge));
  replace_edge<TCOEDGE>(edge, tolerant);
  // Ends that were tolerant already have to cover the new edge, and make_tolerant() would return
  // them unchanged. The plain ends follow, and on a closed edge the second call finds the vertex
  // done.
  update_ends(tolerant);
  make_tolerant(tolerant->start(), tolerant);
  make_tolerant(tolerant->end(), tolerant);
  sg_add_pcurves_to_entity(tolerant);
  return tolerant;
}

TVERTEX* replace_vertex_with_tvertex(VERTEX* vertex) { return make_tolerant(vertex, nullptr); }

EDGE* replace_tedge_with_edge(EDGE* edge) {
  if (!is_a<TEDGE>(edge)) return edge;
  auto* exact = new EDGE(nullptr, nullptr, edge->geometry(), edge->sense(), edge->get_convexity());
  replace_edge<COEDGE>(edge, exact);
  for (COEDGE* coedge : partner_ring_of(exact)) {
    // On a surface that is not parametric an exact edge does without a pcurve; on a parametric one
    // the pcurve taken over from the old coedge stays. The end vertices remain tolerant.
    if (surface const* shape = surface_or_null(coedge->face()); shape && !shape->parametric())
      coedge->set_geometry(nullptr);
  }
  return exact;
}

VERTEX* replace_tvertex_with_vertex(VERTEX* vertex) {
  if (!is_a<TVERTEX>(vertex)) return vertex;
  auto* exact = new VERTEX(vertex->geometry());
  replace_vertex(vertex, exact);
  return exact;
}

outcome api_replace_edge_with_tedge(EDGE* edge, TEDGE*& result, OrvoOptions* options) {
  return api_frame(
      "api_replace_edge_with_tedge", options, [&] { check_edge(edge); },
      [&] { result = replace_edge_with_tedge(edge); });
}

outcome api_replace_vertex_with_tvertex(VERTEX* vertex, TVERTEX*& result, OrvoOptions* options) {
  return api_frame(
      "api_replace_vertex_with_tvertex", options, [&] { check_vertex(vertex); },
      [&] { result = replace_vertex_with_tvertex(vertex); });
}

void update_edge_tolerance(TEDGE* edge) {
  if (!edge) return;
  edge->set_tolerance(calculate_edge_tolerance(edge));
  update_ends(edge);
}

void update_vertex_tolerance(TVERTEX* vertex) {
  if (vertex) vertex->set_tolerance(calculate_vertex_tolerance(vertex));
}

void update_current_bb_modified_entities_tolerances() {
  std::vector<ENTITY*> const changed = entities_changed_in_board();
  // Edges first, since a vertex takes the largest tolerance of its edges. Entities of other kinds
  // become null in the cast, which both updates ignore.
  for (ENTITY* entity : changed) update_edge_tolerance(entity_cast<TEDGE>(entity));
  for (ENTITY* entity : changed) update_vertex_tolerance(entity_cast<TVERTEX>(entity));
}

bool is_tolerant(ENTITY const* entity) {
  return std::ranges::any_of(edges_of(entity), is_a<TEDGE>) || std::ranges::any_of(vertices_of(entity), is_a<TVERTEX>);
}

// Returns false and leaves the tolerance untouched if nothing tolerant is found.
bool find_max_tolerance(ENTITY const* entity, double& tolerance) {
  if (!is_tolerant(entity)) return false;
  tolerance = 0.0;
  for (EDGE const* edge : edges_of(entity)) tolerance = std::max(tolerance, edge->get_tolerance());
  for (VERTEX const* vertex : vertices_of(entity)) tolerance = std::max(tolerance, vertex->get_tolerance());
  return true;
}

bool walk_connected_find_max_tolerance(EDGE const* edge, double& tolerance) {
  std::optional<double> largest;
  // The list grows while it is walked: an edge adds its vertices and faces, and these add their
  // edges, until the whole connected part is reached. The walk ends only because the list holds an
  // entity once.
  ENTITY_LIST reached{const_cast<EDGE*>(edge)};
  for (ENTITY const* entity : reached) {
    if (auto const* each = entity_cast<EDGE>(entity)) {
      if (is_a<TEDGE>(each)) largest = std::max(largest.value_or(0.0), each->get_tolerance());
      reached.add(vertices_of(each));
      reached.add(faces_of(each));
    } else {
      if (auto const* vertex = entity_cast<TVERTEX>(entity))
        largest = std::max(largest.value_or(0.0), vertex->get_tolerance());
      reached.add(edges_of(entity));
    }
  }
  // The caller's value is written only if something tolerant was met.
  if (largest) tolerance = *largest;
  return largest.has_value();
}

void check_edge_error(ENTITY_LIST const& edges, double tolerance, ENTITY_LIST* made_tolerant) {
  for (EDGE* edge : edges.array<EDGE>()) {
    if (edge->is_lost()) continue;
    double const error = compute_edge_error(edge);
    // An edge passes if its error is within the caller's tolerance or within its own, whichever is
    // larger.
    if (error <= std::max(tolerance, edge->get_tolerance())) continue;
    // A tolerant edge is only measured again. A plain one is replaced even if the caller passes no
    // list, and the error just found is reused with headroom to save a second measurement.
    if (auto* tolerant = entity_cast<TEDGE>(edge)) {
      update_edge_tolerance(tolerant);
    } else if (TEDGE* made = replace_edge_with_tedge(edge, headroom * error); made_tolerant) {
      made_tolerant->add(made);
    }
  }
}

void check_vertex_error(ENTITY_LIST const& vertices, double tolerance, ENTITY_LIST* made_tolerant) {
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    // The array may hold vertices that were lost before their turn, and these must not be
    // measured.
    if (vertex->is_lost() || vertex_error(vertex) <= std::max(tolerance, vertex->get_tolerance())) continue;
    if (auto* tolerant = entity_cast<TVERTEX>(vertex)) {
      update_vertex_tolerance(tolerant);
    } else if (TVERTEX* made = replace_vertex_with_tvertex(vertex); made_tolerant) {
      made_tolerant->add(made);
    }
  }
}

outcome api_check_edge_errors(ENTITY_LIST const& edges, double tolerance, OrvoOptions* options) {
  return api_frame("api_check_edge_errors", options, [&] {
    for (ENTITY const* edge : edges) check_edge(edge);
    check_edge_error(edges, tolerance);
  });
}

outcome api_check_vertex_errors(ENTITY_LIST const& vertices, double tolerance, OrvoOptions* options) {
  return api_frame("api_check_vertex_errors", options, [&] {
    for (ENTITY const* vertex : vertices) check_vertex(vertex);
    check_vertex_error(vertices, tolerance);
  });
}

void detect_short_edges(ENTITY const* entity, ENTITY_LIST& short_edges, double tolerance) {
  for (EDGE* edge : edges_of(entity)) {
    if (!edge->geometry() || !same_point(edge->start_pos(), edge->end_pos(), tolerance)) continue;
    // A closed edge has coinciding ends without being short, so its middle has to be there too.
    // The length rules out a curve that passes through its starting point halfway, such as a
    // figure of eight.
    if (same_point(edge->start_pos(), edge_mid_pos(edge), tolerance) && edge->length() < tolerance)
      short_edges.add(edge);
  }
}

void replace_edge_with_tvertex(ENTITY_LIST const& edges, ENTITY_LIST& vertices) {
  for (EDGE* edge : edges.array<EDGE>()) {
    // The ends are taken out before the collapse, which may lose them both. If an earlier collapse
    // left its vertex on this edge, that goes too, so a chain of short edges leaves one vertex in
    // the list.
    vertices.remove(edge->start());
    vertices.remove(edge->end());
    vertices.add(collapse(edge));
  }
}

}  // namespace qel
