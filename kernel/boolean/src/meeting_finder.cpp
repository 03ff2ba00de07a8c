// One would intersect each face of one body with each of the other, and cut the curves off at the boundaries. But where
// several faces meet, each pair would find the common point for itself, a little off the others, and the pieces would
// not join. So points are settled before there are any curves.
#include "kernel/boolean/src/meeting_finder.hpp"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "kernel/base/errors.hpp"
#include "kernel/base/messages/intersect.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/boolean/known_meetings.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/boolean/src/face_relations.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Surfaces are intersected a little beyond the faces, so that curves reach their nodes.
constexpr double box_margin = 0.01;
constexpr int no_node = -1;

surface const& surface_of(FACE const* face) { return face->geometry()->equation(); }

bool is_on_surface(FACE const* face, QELposition const& point, double reach) {
  return get_face_box(face).contains(point, reach) && surface_of(face).test_point_tol(point, reach);
}

QELposition point_along(EDGE const* edge, double fraction) {
  return edge_param_pos(edge, edge->param_range().interpolate(fraction));
}

VERTEX* end_at(EDGE const* edge, QELposition const& point, double reach) {
  for (VERTEX* vertex : {edge->start(), edge->end()}) {
    if (same_point(vertex->position(), point, std::max(reach, reach_of(vertex)))) return vertex;
  }
  return nullptr;
}

ENTITY* part_at(EDGE* edge, QELposition const& point, double reach) {
  VERTEX* const vertex = end_at(edge, point, reach);
  return vertex ? static_cast<ENTITY*>(vertex) : edge;
}

// Whether a point is on an edge, or on the surface of a face.
bool clings_to(ENTITY const* entity, QELposition const& point, double reach) {
  if (auto const* face = entity_cast<FACE>(entity)) return surface_of(face).test_point_tol(point, reach);
  return closest_point_on_edge(static_cast<EDGE const*>(entity), point).distance <= reach;
}

// Where faces cross at a slight angle, the least error in a point's distance from them moves it far along them. At a
// fine resolution, that makes two points of one.
bool is_same_slight_crossing(face_pair const& pair, QELposition const& first, QELposition const& second) {
  constexpr double farthest = 1e-7;
  constexpr double error = 4e-12;  // Balls are solved to a quarter of that, and each point is on two surfaces.
  double const gap = distance(first, second);
  return gap < farthest &&
         gap * cross(sg_get_face_normal(pair.tool, second), sg_get_face_normal(pair.blank, second)).len() < error;
}

// An edge that runs through the apex of a cone meets it there, though the intersector may settle a little way off.
QELposition drawn_to_apex(QELposition const& hit, EDGE const* edge, surface const& shape) {
  constexpr double blur = 100.0;  // in tolerances
  if (!SUR_is_cone(shape) || as<cone>(shape).cylinder()) return hit;
  QELposition const apex = as<cone>(shape).get_apex();
  return same_point(hit, apex, blur * reach_of(edge)) && clings_to(edge, apex, reach_of(edge)) ? apex : hit;
}

// Whether rounding may shift a crossing along the edges by more than the resolution, as a tangency. Edges that leave a
// vertex at any small angle may seem to cross again just beside it.
bool is_shallow(curve_curve_int const& hit, EDGE const* first, EDGE const* second) {
  double const shallow_sine = end_at(first, hit.int_point, QELresfit) ? 0.5 : 1e-2;
  return cross(edge_param_dir(first, hit.param1), edge_param_dir(second, hit.param2)).is_zero(shallow_sine);
}

// Whether one is a copy of the other, as where a body is combined with a changed copy of itself.
bool is_copy(FACE const* face, FACE const* other) {
  std::vector<COEDGE*> const sides = coedges_of(face), others = coedges_of(other);
  return !sides.empty() && sides.size() == others.size() && surface_of(face).type() == surface_of(other).type() &&
         std::ranges::all_of(sides,
                             [&](COEDGE const* side) {
                               return std::ranges::any_of(others, [&](COEDGE const* each) {
                                 return side->start()->position() == each->start()->position() &&
                                        side->end()->position() == each->end()->position() &&
                                        coedge_mid_pos(side) == coedge_mid_pos(each) &&
                                        coedge_mid_dir(side) == coedge_mid_dir(each);
                               });
                             }) &&
         coincidence_of(face, other) == face_body_symmetric;
}

// Whether the face goes over smoothly into one on the surface of the other, as a patch does into a round that a copy of
// the body has, too.
bool runs_into_surface_of(FACE const* face, FACE const* other) {
  return std::ranges::any_of(coedges_of(face), [&](COEDGE const* side) {
    FACE const* const next = side->partner() ? side->partner()->face() : nullptr;
    return next && next != face && surface_of(next).type() == surface_of(other).type() &&
           is_smooth_convexity(bl_edge_mid_convex(side->edge())) && surface_of(next) == surface_of(other);
  });
}

}  // namespace

// ---- Work to do

void meeting_finder::intersect(face_pair const& pair) {
  if (!tried_.emplace(pair.tool, pair.blank).second) return;
  pairs_.push_back(pair);
  std::array const faces{pair.blank, pair.tool};
  for (body_side const side : {tool_side, blank_side}) {
    FACE* const other = faces[opposite(side)];
    for (EDGE* edge : edges_near(faces[side], get_face_box(other))) {
      if (tried_.emplace(edge, other).second) to_intersect_.push_back({side, edge, other});
    }
  }
}

void meeting_finder::clip(face_pair const& pair, surf_surf_int const& line) { given_lines_.push_back({pair, &line}); }

bool meeting_finder::lay(EDGE* edge, FACE* face) {
  if (!(get_edge_box(edge) && get_face_box(face))) return false;
  auto const lies_at = [&](double fraction) {
    return surface_of(face).test_point_tol(point_along(edge, fraction), reach_of(edge));
  };
  if (!lies_at(sample_fraction) && !lies_at(0.25 * sample_fraction) && !lies_at(1.0 - 0.25 * sample_fraction))
    return false;
  if (tried_.emplace(edge, face).second) lying_.push_back({tool_side, edge, face});
  return true;
}

graph_sketch meeting_finder::find() {
  for (edge_and_face const& meeting : lying_) add_vertex_nodes(meeting);
  for (edge_and_face const& meeting : to_intersect_) add_vertex_nodes(meeting);
  for (edge_and_face const& meeting : to_intersect_) add_piercings(meeting);
  for (edge_and_face const& meeting : lying_) add_boundary_crossings(meeting);
  for (touch const& found : touches_) add_touch(found);
  for (given_line const& given : given_lines_) add_line_nodes(given);

  // What a face of a solid has in common with the others is edges, and so it is with copies of them.
  std::unordered_set<FACE const*> copied;
  for (face_pair const& pair : pairs_) {
    if (is_copy(pair.tool, pair.blank)) copied.insert({pair.tool, pair.blank});
  }
  if (!copied.empty() &&
      !(is_solid_body(get_owning_body(pairs_.front().tool)) && is_solid_body(get_owning_body(pairs_.front().blank))))
    copied.clear();
  for (face_pair const& pair : pairs_) {
    if (!copied.contains(pair.tool) && !copied.contains(pair.blank)) add_face_arcs(pair);
  }
  for (given_line const& given : given_lines_) add_line_arcs(given.pair, *given.line);
  // The tool's edges go first, so that an arc along edges of both has the tool's curve.
  lying_.insert(lying_.end(), grazing_.begin(), grazing_.end());
  std::ranges::stable_sort(lying_, std::greater{}, &edge_and_face::side);
  for (edge_and_face const& meeting : lying_) add_edge_arcs(meeting);
  return std::move(sketch_);
}

// ---- Places on a face

std::vector<EDGE*> meeting_finder::edges_near(FACE const* face, QELbox const& box) {
  auto const [entry, is_new] = indices_.try_emplace(face);
  edge_index& index = entry->second;
  if (is_new) {
    std::vector<QELbox> boxes;
    for (COEDGE const* coedge : coedges_near(face, [&](QELbox const& loop_box) { return loop_box && region_; })) {
      EDGE* const edge = coedge->edge();
      QELbox const edge_box = get_edge_box(edge);
      if (!(edge_box && region_) || edge->coedge(face) != coedge) continue;
      index.edges.push_back(edge);
      boxes.push_back(edge_box);
    }
    index.tree = box_tree(boxes);
  }
  std::vector<EDGE*> near;
  for (int const found : index.tree.overlapping(box, QELresabs)) near.push_back(index.edges[found]);
  return near;
}

// The part of the face at a point of its surface, or null.
ENTITY* meeting_finder::locate(FACE* face, QELposition const& point, double reach) {
  if (!get_face_box(face).contains(point, reach)) return nullptr;
  std::vector<EDGE*> const edges = edges_near(face, enlarge_box(QELbox(point), reach));
  for (EDGE const* edge : edges) {
    if (VERTEX* vertex = end_at(edge, point, reach)) return vertex;
  }
  EDGE* nearest = nullptr;
  double least = d3_large_value;
  for (EDGE* edge : edges) {
    double const gap = edge->geometry() ? closest_point_on_edge(edge, point).distance : d3_large_value;
    if (gap > std::max(reach, reach_of(edge)) || gap >= least) continue;
    nearest = edge;
    least = gap;
  }
  if (nearest) return nearest;
  return point_in_face(point, face) == point_inside_face ? face : nullptr;
}

// A parameter at which a stretch of curve between two nodes is clear of the edges of both faces and inside them. If it
// leaves an edge tangentially, that may only be so near its other end.
std::optional<double> meeting_finder::place_inside_both(face_pair const& pair, curve const& path,
                                                        QELinterval const& range) {
  constexpr double near_end = 0.1;
  for (double const fraction : {sample_fraction, near_end, 1.0 - near_end}) {
    double const t = range.interpolate(fraction);
    QELposition const point = path.eval_position(t);
    ENTITY const* const on_tool = get_face_box(pair.blank) >> point ? locate(pair.tool, point, QELresabs) : nullptr;
    ENTITY const* const on_blank = on_tool ? locate(pair.blank, point, QELresabs) : nullptr;
    if (!on_blank) return std::nullopt;
    if (on_tool == pair.tool && on_blank == pair.blank) return t;
  }
  return std::nullopt;
}

// ---- Nodes

void meeting_finder::add_vertex_nodes(edge_and_face const& meeting) {
  for (VERTEX* vertex : {meeting.edge->start(), meeting.edge->end()}) {
    if (!tried_.emplace(vertex, meeting.face).second) continue;
    QELposition const& point = vertex->position();
    if (!is_on_surface(meeting.face, point, reach_of(vertex))) continue;
    if (ENTITY* const other = locate(meeting.face, point, reach_of(vertex)))
      sketch_.add_node(point, std::max(reach_of(vertex), reach_of(other)), pair_from(meeting.side, vertex, other));
  }
}

void meeting_finder::add_edge_node(body_side side, EDGE* edge, ENTITY* other, QELposition const& point) {
  if (auto* const other_edge = entity_cast<EDGE>(other)) other = part_at(other_edge, point, QELresabs);
  ENTITY* const own = part_at(edge, point, QELresabs);
  auto const* const vertex = entity_cast<VERTEX>(is_VERTEX(own) ? own : other);
  sketch_.add_node(vertex ? vertex->position() : point, std::max(reach_of(own), reach_of(other)),
                   pair_from(side, own, other));
}

void meeting_finder::add_piercings(edge_and_face const& meeting) {
  auto const& [side, edge, face] = meeting;
  if (!edge->geometry()) return;
  ORVOExceptionCheck();
  ATTRIB_EFINT const* const recorded = trust_records_ ? find_efint(edge, face) : nullptr;
  edge_face_ptr const hits = recorded ? recorded->intersect() : edge_surface_hits(edge, surface_of(face));
  bool lies_in_surface = false, grazes = false;
  for (edge_face_int const& hit : records_of(hits)) {
    QELposition const point = drawn_to_apex(hit.int_point, edge, surface_of(face));
    if (is_coincident(hit.cs_int->low_rel) || is_coincident(hit.cs_int->high_rel)) {
      lies_in_surface = true;
      continue;
    }
    grazes = grazes || hit.cs_int->fuzzy;
    if (hit.vertex) continue;
    if (hit.cs_int->fuzzy) {
      touches_.push_back({side, edge, face, point, hit.param});
    } else if (ENTITY* const other = locate(face, point, reach_of(edge))) {
      add_edge_node(side, edge, other, point);
    }
  }
  if (lies_in_surface) {
    lying_.push_back(meeting);
  } else if (grazes) {
    grazing_.push_back(meeting);
  }
}

void meeting_finder::add_boundary_crossings(edge_and_face const& meeting) {
  auto const& [side, edge, face] = meeting;
  QELbox const box = get_edge_box(edge);
  for (EDGE* other : edges_near(face, box)) {
    if (tried_.contains({other, edge}) || !tried_.emplace(edge, other).second) continue;
    for (VERTEX* vertex : {other->start(), other->end()}) {
      double const reach = std::max(reach_of(edge), reach_of(vertex));
      bool const may_cling = box.contains(vertex->position(), reach) && tried_.emplace(edge, vertex).second;
      if (may_cling && clings_to(edge, vertex->position(), reach))
        add_edge_node(side, edge, vertex, vertex->position());
    }
    if (trust_records_ && side == tool_side) {
      ATTRIB_EFINT const* const recorded = find_efint(other, edge->coedge()->face());
      if (recorded && !recorded->intersect()) continue;
    }
    curve_curve_list const hits = eded_int(edge, other);
    for (curve_curve_int const& hit : records_of(hits)) {
      if (hit.low_rel == cur_cur_normal && !is_shallow(hit, edge, other)) {
        add_edge_node(side, edge, other, hit.int_point);
      } else if (hit.low_rel != cur_cur_coin || hit.high_rel != cur_cur_coin) {
        bool const parting = hit.low_rel == cur_cur_coin || hit.high_rel == cur_cur_coin;
        touches_.push_back({side, edge, other, hit.int_point, hit.param1, parting});
      }
    }
  }
}

void meeting_finder::add_touch(touch const& found) {
  double const reach = std::max(reach_of(found.edge), reach_of(found.other));
  double const period = found.edge->closed() ? found.edge->param_range().length() : 0.0;
  QELposition point = found.point;
  for (int const index : sketch_.nodes_on(found.edge)) {
    QELposition const known = sketch_.node(index).position;
    if (!clings_to(found.other, known, std::max(reach, sketch_.node(index).reach))) continue;
    double const param = nearest_periodic(closest_point_on_edge(found.edge, known).param, period, found.param);
    // Edges that run together cling to each other on the near side, so there it is the far side that tells.
    double const between = found.parting ? 2.0 * found.param - param : 0.5 * (param + found.param);
    QELinterval const range = found.edge->param_range();
    double const place = range.clamp(reduce_to_range(range, period, between));
    if (!clings_to(found.other, edge_param_pos(found.edge, place), reach)) continue;
    point = known;
    break;
  }
  auto* const face = entity_cast<FACE>(found.other);
  if (ENTITY* const other = face ? locate(face, point, reach) : found.other)
    add_edge_node(found.side, found.edge, other, point);
}

int meeting_finder::add_node_in_both(face_pair const& pair, QELposition const& point) {
  ENTITY* const on_tool = locate(pair.tool, point, QELresabs);
  ENTITY* const on_blank = on_tool ? locate(pair.blank, point, QELresabs) : nullptr;
  if (!on_blank) return no_node;
  return sketch_.add_node(point, std::max(reach_of(on_blank), reach_of(on_tool)), {on_blank, on_tool});
}

void meeting_finder::add_line_nodes(given_line const& given) {
  for (FACE const* face : {given.pair.tool, given.pair.blank}) {
    face_face_list const crossings = trim_line_to_face(face, *given.line);
    for (face_face_int const& crossing : records_of(crossings)) {
      if (crossing.before == cont_in || crossing.after == cont_in) add_node_in_both(given.pair, crossing.int_point);
    }
  }
}

// ---- Arcs along edges

std::vector<meeting_finder::cut> const& meeting_finder::cuts_of(EDGE const* edge) {
  auto const [entry, is_new] = edge_cuts_.try_emplace(edge);
  std::vector<cut>& cuts = entry->second;
  if (!is_new) return cuts;
  for (int const index : sketch_.nodes_on(edge)) {
    graph_node const& node = sketch_.node(index);
    bool const at_start = same_point(node.position, edge->start_pos(), node.reach);
    bool const at_end = same_point(node.position, edge->end_pos(), node.reach);
    if (at_start) cuts.push_back({edge->start_param(), index});
    if (at_end) cuts.push_back({edge->end_param(), index});
    if (!at_start && !at_end) cuts.push_back({closest_point_on_edge(edge, node.position).param, index});
  }
  std::ranges::sort(cuts, {}, &cut::param);
  return cuts;
}

// An arc that has been found from another face, or from the other body, only learns of the edge.
bool meeting_finder::is_known(graph_arc const& arc, body_side side, EDGE* edge) {
  for (graph_arc* known : sketch_.arcs_between(arc.nodes[0], arc.nodes[1])) {
    edge_foot const foot = closest_point_on_edge(edge, known->sample);
    double const reach = std::max({reach_of(edge), reach_of(known->on[0]), reach_of(known->on[1])});
    if (foot.distance > reach || !(arc.range >> foot.param)) continue;
    if (is_FACE(known->on[side])) {
      known->on[side] = edge;
    } else if (side == tool_side && known->on[side] != edge) {
      known->tool_twin = edge;
    }
    return true;
  }
  return false;
}

void meeting_finder::add_edge_arcs(edge_and_face const& meeting) {
  auto const& [side, edge, face] = meeting;
  std::vector<cut> const& cuts = cuts_of(edge);
  for (std::size_t i = 1; i < cuts.size(); ++i) {
    graph_arc arc;
    arc.nodes = {cuts[i - 1].node, cuts[i].node};
    arc.range = {cuts[i - 1].param, cuts[i].param};
    double t = arc.range.interpolate(sample_fraction);
    arc.sample = edge_param_pos(edge, t);
    if (!is_on_surface(face, arc.sample, reach_of(edge))) continue;
    // A shallow arc is close to a face, or to its boundary, at both ends, and may be clear of it only near its middle.
    double const middle = arc.range.mid_pt();
    QELposition const highest = edge_param_pos(edge, middle);
    if (!clings_to(face, highest, reach_of(edge)) || is_known(arc, side, edge)) continue;
    ENTITY* other = locate(face, arc.sample, reach_of(edge));
    if (other && other != face && locate(face, highest, reach_of(edge)) == face) {
      t = middle;
      arc.sample = highest;
      other = face;
    }
    if (!other || is_VERTEX(other)) continue;
    arc.on = pair_from(side, edge, other);
    arc.shared_curve = edge->geometry();
    arc.sense = edge->sense();
    arc.direction = edge_param_dir(edge, t);
    sketch_.add_arc(std::move(arc));
  }
}

// ---- Arcs across faces

void meeting_finder::add_face_arcs(face_pair const& pair) {
  ORVOExceptionCheck();
  surface const& tool = surface_of(pair.tool);
  surface const& blank = surface_of(pair.blank);
  bool const has_no_nodes = sketch_.nodes_on(pair.tool).empty() || sketch_.nodes_on(pair.blank).empty();
  if (has_no_nodes && SUR_is_plane(tool) && SUR_is_plane(blank)) return;
  if (coincidence_of(pair.tool, pair.blank) != face_body_unknown) return;

  QELbox const box = enlarge_box(get_face_box(pair.tool), QELresabs) & enlarge_box(get_face_box(pair.blank), QELresabs);
  if (box.empty()) return;
  std::shared_ptr<surf_surf_int const> lines;
  outcome const found =
      trap_errors([&] { lines = meeting_of(tool, blank, enlarge_box(box, box_margin * box.diagonal() + QELresfit)); });
  // Near the edge where the one runs into the surface of the other, they cannot be told apart.
  if (copies_run_together::any() && found.error_number() == INTERSECT_NO_CONVERGENCE &&
      (runs_into_surface_of(pair.tool, pair.blank) || runs_into_surface_of(pair.blank, pair.tool)))
    return;
  check_outcome(found);
  for (surf_surf_int const& line : records_of(lines.get())) add_line_arcs(pair, line);
}

std::vector<meeting_finder::cut> meeting_finder::cuts_of(face_pair const& pair, surf_surf_int const& line) {
  curve const& path = *line.cur;
  QELinterval const range = extent_of(line);
  bool const is_loop = path.periodic() && !line.start_term && !line.end_term;
  std::vector<cut> cuts;
  auto const add_end = [&](QELposition const& point, double param) {
    if (int const node = add_node_in_both(pair, point); node != no_node) cuts.push_back({param, node});
  };
  if (!is_loop && (line.start_term || path.closed())) add_end(path.eval_position(range.start_pt()), range.start_pt());
  if (!is_loop && (line.end_term || path.closed())) add_end(path.eval_position(range.end_pt()), range.end_pt());

  std::vector<int> const& on_tool = sketch_.nodes_on(pair.tool);
  std::vector<int> const& on_blank = sketch_.nodes_on(pair.blank);
  QELbox const box = enlarge_box(get_face_box(pair.tool), QELresfit) & enlarge_box(get_face_box(pair.blank), QELresfit);
  for (int const index : on_tool.size() < on_blank.size() ? on_tool : on_blank) {
    graph_node const& node = sketch_.node(index);
    if (!(box >> node.position) || std::ranges::count(cuts, index, &cut::node) > 0) continue;
    double const t = range.clamp(reduce_to_range(range, path.natural_period(), path.foot_param(node.position)));
    QELposition const point = path.eval_position(t);
    if (same_point(point, node.position, node.reach) || is_same_slight_crossing(pair, point, node.position))
      cuts.push_back({t, index});
  }
  std::ranges::sort(cuts, {}, &cut::param);
  if (!is_loop) return cuts;

  if (cuts.empty()) add_end(path.eval_position(range.start_pt()), range.start_pt());
  if (!cuts.empty()) cuts.push_back({cuts.front().param + range.length(), cuts.front().node});
  return cuts;
}

// Faces that only touch along a curve stay on their own sides of each other, and need no edge there.
void meeting_finder::add_line_arcs(face_pair const& pair, surf_surf_int const& line) {
  if (!line.cur || line.int_type != int_normal) return;
  std::vector<cut> const cuts = cuts_of(pair, line);
  std::shared_ptr<curve const> shared;
  for (std::size_t i = 1; i < cuts.size(); ++i) {
    graph_arc arc;
    arc.nodes = {cuts[i - 1].node, cuts[i].node};
    arc.range = {cuts[i - 1].param, cuts[i].param};
    if (line.cur->eval_position(arc.range.interpolate(sample_fraction)) == sketch_.node(arc.nodes[0]).position)
      continue;
    std::optional<double> const t = place_inside_both(pair, *line.cur, arc.range);
    if (!t) continue;
    arc.sample = line.cur->eval_position(*t);
    auto const is_same = [&](graph_arc const* known) { return known->sample == arc.sample; };
    if (std::ranges::any_of(sketch_.arcs_between(arc.nodes[0], arc.nodes[1]), is_same)) continue;
    if (!shared) shared = line.cur->make_copy();
    arc.on = {pair.blank, pair.tool};
    arc.new_curve = shared;
    arc.direction = line.cur->eval_direction(*t);
    sketch_.add_arc(std::move(arc));
  }
}

}  // namespace qel
