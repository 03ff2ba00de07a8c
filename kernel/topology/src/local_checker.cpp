// The checker's tests of a part of a body. Links are looked at only round edges, and at their ends.
#include <algorithm>
#include <unordered_map>
#include <vector>

#include "kernel/model/api_checks.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/face_clashes.hpp"
#include "kernel/topology/src/fault_log.hpp"

namespace qel {

namespace {

struct body_part {
  ENTITY_LIST edges;  // and with them their ends, and the loops that they are in
  ENTITY_LIST faces;  // that may have come to lie where they did not before
};

void add_edge(ENTITY_LIST& edges, EDGE* edge) {
  if (edge && !edge->is_lost()) edges.add(edge);
}

// A face that an earlier operation has made may have come from another body.
bool has_grown(FACE const* face) {
  if (face->bulletin_type() != CHANGE_BULLETIN) return true;
  auto const* const before = static_cast<FACE const*>(face->backup_copy());
  return before->shell() != face->shell() || before->geometry() != face->geometry() || !before->bound() ||
         !(enlarge_box(*before->bound(), QELresabs) >> get_face_box(face));
}

body_part changed_part_of(BODY const* body) {
  ENTITY_LIST edges;
  body_part part;
  for (ENTITY* entity : entities_changed_in_board()) {
    if (auto* const edge = entity_cast<EDGE>(entity)) {
      add_edge(edges, edge);
    } else if (auto const* const coedge = entity_cast<COEDGE>(entity)) {
      add_edge(edges, coedge->edge());
    } else if (auto const* const vertex = entity_cast<VERTEX>(entity)) {
      for (EDGE* at_vertex : edges_around(vertex)) add_edge(edges, at_vertex);
    } else if (is_FACE(entity)) {
      part.faces.add(entity);
    }
  }
  for (EDGE* edge : edges.array<EDGE>()) {
    if (edge->coedge() && get_owning_body(edge) == body) part.edges.add(edge);
  }
  for (FACE* face : part.faces.array<FACE>()) {
    if (get_owning_body(face) != body || !face->geometry() || !has_grown(face)) part.faces.remove(face);
  }
  return part;
}

// With the boxes of what has gone, it holds all that was cut away or filled in.
QELbox region_of_change(body_part const& part) {
  QELbox region;
  for (FACE const* face : part.faces.array<FACE>()) region |= get_face_box(face);
  for (ENTITY const* entity : entities_lost_in_board()) {
    if (auto const* const edge = entity_cast<EDGE>(entity)) region |= get_edge_box(edge);
  }
  return region;
}

bool is_all_new(SHELL const* shell) {
  FACE const* face = shell->face();
  while (face && face->bulletin_type() == CREATE_BULLETIN) face = face->next();
  return !face;
}

// A change may have cut a void loose, buried a lump or made one inside another. To ask costs next to nothing unless
// such a shell lies wholly in the region.
void check_stranded_shells(BODY const* body, body_part const& part, fault_log& log) {
  if (!body->lump() || (!body->lump()->next() && !body->lump()->shell()->next())) return;
  QELbox const region = region_of_change(part);
  ENTITY_LIST near;
  for (FACE const* face : faces_near(body, region, QELresabs)) near.add(face->shell());
  for (FACE const* face : part.faces.array<FACE>()) {
    if (!is_all_new(face->shell())) near.remove(face->shell());
  }
  auto const is_within = [&](SHELL const* shell) { return enlarge_box(region, QELresfit) >> get_shell_box(shell); };
  if (std::ranges::any_of(near.array<SHELL>(), is_within)) check_shell_nesting(body, log);
}

// Where whole faces have gone, what is left may be what should have been cut away, seen from outside.
void check_turned_shells(body_part const& part, fault_log& log) {
  if (std::ranges::none_of(entities_lost_in_board(), [](ENTITY const* entity) { return is_FACE(entity); })) return;
  ENTITY_LIST shells;
  for (FACE const* face : part.faces.array<FACE>()) {
    if (face->sides() == single_sided && !face->shell()->lump()->shell()->next()) shells.add(face->shell());
  }
  for (SHELL const* shell : shells.array<SHELL>()) {
    if (faces_inwards(shell)) log.add(fault_kind::shell_orientation, shell->lump(), "is inside out");
  }
}

// Where faces only touch in a point, a cut may leave a vertex without a way to some of its edges.
void check_ends(body_part const& part, fault_log& log) {
  std::unordered_map<VERTEX const*, std::vector<EDGE*>> known;
  for (EDGE* edge : part.edges.array<EDGE>()) {
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      auto const [around, is_new] = known.try_emplace(vertex);
      if (is_new) around->second = edges_around(vertex);
      if (std::ranges::count(around->second, edge) == 0)
        return log.add(fault_kind::broken_link, vertex, "does not lead to", edge, vertex->position());
    }
  }
}

check_report check_part(body_part const& part, BODY const* body) {
  fault_log log(body);
  check_geometry(part.edges.array<EDGE>(), log);
  if (!log.clean()) return log.report();
  ENTITY_LIST touched = part.faces;
  for (ENTITY const* edge : part.edges) touched.add(faces_of(edge));
  for (FACE const* face : touched.array<FACE>()) check_loops(face, log, &part.edges);
  return log.report();
}

}  // namespace

check_report check_changes(BODY const* body) {
  check_body(body);
  body_part const part = changed_part_of(body);
  fault_log log(body);
  check_ends(part, log);
  if (!log.clean()) return log.report();
  if (check_report const geometry = check_part(part, body); !geometry.ok()) return geometry;
  if (std::optional<face_clash> const clash = find_local_clash(body, part.faces)) {
    log.add(fault_kind::faces_intersect, clash->face, "cuts into", clash->other, clash->where);
    return log.report();
  }
  check_stranded_shells(body, part, log);
  check_turned_shells(part, log);
  return log.report();
}

check_report check_surroundings(BODY const* body, ENTITY_LIST const& faces) {
  body_part part;
  for (ENTITY const* face : faces) {
    for (VERTEX const* vertex : vertices_of(face)) part.edges.add(edges_around(vertex));
  }
  return check_part(part, body);
}

check_report check_faces(BODY const* body, ENTITY_LIST const& faces) {
  body_part part;
  for (ENTITY const* face : faces) part.edges.add(edges_of(face));
  return check_part(part, body);
}

}  // namespace qel
