/*
 * Finds where a tool and a blank meet and makes the intersection graph from it. Each entry point
 * feeds face pairs to a `meeting_finder`, which gives a sketch, and `finish_graph` turns that into
 * a body carrying a record for each shell concerned. They differ in where the pairs come from, in
 * whether the bodies may be mended where they touch themselves, and in whether shells the graph
 * does not reach are classified. A sketch refers to the bodies' own faces and edges, so it is made
 * afresh after they change.
 */
#include "kernel/boolean/src/stage_one.hpp"

#include <algorithm>
#include <optional>

#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/boolean/src/face_relations.hpp"
#include "kernel/boolean/src/meeting_finder.hpp"
#include "kernel/boolean/src/self_contacts.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Sines below this are tangencies that an intersector should not be asked about.
constexpr double grazing_angle = 1e-4;

QELbox region_of(BODY const* tool) { return enlarge_box(get_body_box(tool), QELresfit); }

std::vector<face_pair> overlapping_faces(BODY const* tool, BODY const* blank) {
  QELbox const region = region_of(tool);
  std::vector<FACE*> near;
  std::vector<QELbox> boxes;
  for (FACE* face : faces_near(blank, region, QELresabs)) {
    // Skipped faces must enter neither list: `near` and `boxes` run in step, and the tree's
    // answers are indices into both.
    if (!face->geometry()) continue;
    near.push_back(face);
    boxes.push_back(get_face_box(face));
  }
  box_tree const tree(boxes);
  std::vector<face_pair> pairs;
  for (FACE* face : faces_of(tool)) {
    if (!face->geometry()) continue;
    for (int const index : tree.overlapping(get_face_box(face), QELresabs)) pairs.push_back({face, near[index]});
  }
  return pairs;
}

graph_sketch sketch_in_full(BODY const* tool, BODY const* blank) {
  meeting_finder finder(region_of(tool), false);
  for (face_pair const& pair : overlapping_faces(tool, blank)) finder.intersect(pair);
  return finder.find();
}

// The box of a half-space is that of its plane, and tells nothing of what it holds.
bool may_be_inside(QELbox const& shell, QELbox const& solid) {
  // An unbounded solid rules nothing out, while an unbounded shell cannot lie in a bounded solid.
  return !solid.finite() || (shell.finite() && (solid && shell));
}

// Shells that the graph does not reach are left out unless they are to be classified.
BODY* finish_graph(graph_sketch sketch, BODY* tool, BODY* blank, bool classify) {
  std::array<ENTITY_LIST, 2> cut;
  for (graph_arc const& arc : sketch.arcs()) {
    for (body_side const side : {blank_side, tool_side}) {
      // An arc lies on either an edge or a face of each body. For an edge, the face of one coedge
      // is enough to find the shell.
      auto const* const edge = entity_cast<EDGE>(arc.on[side]);
      cut[side].add((edge ? edge->coedge()->face() : static_cast<FACE*>(arc.on[side]))->shell());
    }
  }
  std::array const bodies{blank, tool};
  std::unique_ptr<shell_lump> shells;
  for (body_side const side : {blank_side, tool_side}) {
    BODY const* const other = bodies[opposite(side)];
    QELbox const other_box = classify ? get_body_box(other) : QELbox();
    std::optional<shell_locator> locator;
    for (SHELL* shell : classify ? shells_of(bodies[side]) : cut[side].array<SHELL>()) {
      // A shell on the graph is partly in and partly out, so its relation stays unknown. The
      // others count as outside unless their box allows more, and only then is the locator asked.
      face_body_rel relation = cut[side].contains(shell) ? face_body_unknown : face_body_outside;
      if (relation == face_body_outside && classify && may_be_inside(get_shell_box(shell), other_box)) {
        // Made at the first need and then shared by the remaining shells of this side.
        if (!locator) locator.emplace(other);
        relation = locator->relation_of(shell);
      }
      // Each record takes over the list made so far, so the last shell handled ends up at the
      // head.
      shells = std::make_unique<shell_lump>(std::move(shells), shell, side == blank_side, nullptr, relation);
    }
  }
  int_graph = sketch.make_body();
  new ATTRIB_INTGRAPH(int_graph, std::move(shells));
  return int_graph;
}

QELposition sample_of(EDGE const* edge) {
  return edge_param_pos(edge, edge->param_range().interpolate(sample_fraction));
}

// Judged at one sample point for the whole edge. Normals that point opposite ways count as tangent
// too.
bool is_tangent_along(EDGE const* edge, face_pair const& pair) {
  QELposition const point = sample_of(edge);
  return biparallel(sg_get_face_normal(pair.tool, point), sg_get_face_normal(pair.blank, point), grazing_angle);
}

// One sample point of each edge is tried against the line, within that edge's reach. Edges without
// geometry cannot match.
bool runs_along_boundary(surf_surf_int const& line, std::vector<EDGE*> const& edges) {
  return std::ranges::any_of(edges, [&](EDGE const* edge) {
    return edge->geometry() && line.cur->test_point_tol(sample_of(edge), reach_of(edge));
  });
}

// The sheet's boundary is laid on the blank whatever the records say: they may be silent about it, or repeat it.
void meet_fitted_pair(meeting_finder& finder, face_pair const& pair) {
  std::vector<EDGE*> const edges = edges_of(pair.tool);
  ATTRIB_FACEINT const* const recorded = find_faceint(pair.tool, pair.blank);
  bool tangent = false;
  for (EDGE* edge : edges) {
    // Only free edges of the sheet are laid. The call to `lay` stands in the condition so that it
    // runs for every such edge, even once a tangency is known.
    if (edge->geometry() && !edge->coedge()->partner() && finder.lay(edge, pair.blank))
      tangent = tangent || (!recorded && is_tangent_along(edge, pair));
  }
  if (!recorded) {
    // With no records the intersector has to find the curves, but not where the sheet grazes the
    // blank along its boundary.
    if (!tangent) finder.intersect(pair);
    return;
  }
  // Recorded lines along the boundary are passed over, because the laying above already deals with
  // them.
  for (surf_surf_int const& line : records_of(recorded->intersect())) {
    if (line.cur && line.int_type == int_normal && !runs_along_boundary(line, edges)) finder.clip(pair, line);
  }
}

}  // namespace

whole_intersection intersect_whole_bodies(BODY* tool, BODY* blank) {
  graph_sketch sketch = sketch_in_full(tool, blank);
  bool const is_doubtful = sketch.meets_self_contact();
  if (is_doubtful) {
    // The tool's result is kept in a variable so that both bodies are welded, whatever the first
    // call returns. The doubt noted before welding is still reported afterwards.
    bool const tool_changed = weld_contacts(tool, sketch);
    if (weld_contacts(blank, sketch) || tool_changed) sketch = sketch_in_full(tool, blank);
  }
  return {finish_graph(std::move(sketch), tool, blank, true), is_doubtful};
}

BODY* bool_stage_one(BODY* tool, BODY* blank) { return finish_graph(sketch_in_full(tool, blank), tool, blank, true); }

BODY* bool_stage_one_protected(BODY* sheet, BODY* blank) {
  // Kept as a function because closing cusps changes the blank: the search is repeated after each
  // change until there is nothing more to close.
  auto const find = [&] {
    meeting_finder finder(region_of(sheet), true);
    for (face_pair const& pair : overlapping_faces(sheet, blank)) meet_fitted_pair(finder, pair);
    return finder.find();
  };
  graph_sketch sketch = find();
  if (sketch.meets_self_contact()) {
    while (close_cusps(blank, sketch, blank_side)) sketch = find();
  }
  return finish_graph(std::move(sketch), sheet, blank, false);
}

// The caller's pairs are used as given, with no box test between their faces, and only shells on
// the graph are recorded.
BODY* bool_stage_one_selective(BODY* tool, BODY* blank, std::span<face_pair const> pairs) {
  meeting_finder finder(region_of(tool), false);
  for (face_pair const& pair : pairs) finder.intersect(pair);
  return finish_graph(finder.find(), tool, blank, false);
}

}  // namespace qel
