#include "blnd/blend_api/src/covered_holes.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/split_mouths.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

std::vector<EDGE*> edges_in(ENTITY_LIST const& blended) {
  std::vector<EDGE*> edges;
  for (ENTITY* entity : blended) {
    if (EDGE* const edge = entity_cast<EDGE>(entity)) edges.push_back(edge);
  }
  return edges;
}

// Whether the blend of one of the edges comes over the point. They end square, if not with the next edge.
bool is_covered(QELposition const& point, std::vector<EDGE*> const& blended, double reach) {
  return std::ranges::any_of(blended, [&](EDGE const* edge) {
    edge_foot const foot = closest_point_on_edge(edge, point);
    auto const goes_on = [&](VERTEX const* end) {
      return std::ranges::any_of(blended, [&](EDGE const* next) { return next != edge && ends_at(next, end); });
    };
    auto const is_end = [&](VERTEX const* end) {
      return same_point(foot.position, end->position()) && !goes_on(end) &&
             !perpendicular(point - foot.position, edge_param_dir(edge, foot.param));
    };
    bool const is_beside = edge->start() == edge->end() || !(is_end(edge->start()) || is_end(edge->end()));
    return is_beside && foot.distance < reach + QELresabs;
  });
}

bool comes_under(EDGE const* rim, std::vector<EDGE*> const& blended, double reach) {
  constexpr int samples = 16;
  for (int i = 0; i < samples; ++i) {
    if (is_covered(edge_param_pos(rim, rim->param_range().interpolate(1.0 * i / samples)), blended, reach)) return true;
  }
  return false;
}

// Whether the blends come over all of a mouth, or at least over some places of its rims.
bool is_covered_mouth(std::vector<COEDGE*> const& rims, std::vector<EDGE*> const& blended, double reach,
                      covered_mouths extent) {
  constexpr double shares[] = {0.0, 0.25, 0.5, 0.75};
  auto const is_sharp = [](COEDGE const* rim) {
    return blend_edge_convexity(rim->edge()) == convex_edge_class && rim->edge()->geometry();
  };
  if (!std::ranges::all_of(rims, is_sharp)) return false;
  bool const wholly = extent == covered_mouths::wholly;
  for (COEDGE const* rim : rims) {
    for (double const share : shares) {
      QELposition const place = edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(share));
      if (is_covered(place, blended, reach) != wholly) return !wholly;
    }
  }
  return wholly;
}

// A slot leads out at the side of the body. So its mouth is covered if the part beside the blended edge is.
mouth_test covered_by(ENTITY_LIST const& blended, covered_mouths extent) {
  return [edges = edges_in(blended), reach = farthest_reach(blended), extent](split_mouth const& mouth) {
    std::vector<COEDGE*> rims = mouth.part;
    if (!mouth.leads_out) rims.insert(rims.end(), mouth.other_part.begin(), mouth.other_part.end());
    bool const as_notch = mouth.leads_out && extent == covered_mouths::partly_but_for_slots;
    return is_covered_mouth(rims, edges, reach, as_notch ? covered_mouths::wholly : extent);
  };
}

// Which faces have holes drilled into them, or bosses on them. A face may have many loops, and many blended edges that
// ask.
class drilled_faces {
 public:
  explicit drilled_faces(edge_convexity_class rims = convex_edge_class) : rims_(rims) {}

  bool contains(FACE* face) {
    int const known = asked_.lookup(face);
    if (known >= 0) return drilled_[known];
    asked_.add(face);
    if (!face->loop() || !face->loop()->next()) return drilled_.emplace_back(false);
    auto const is_drilled = [&](LOOP const* loop) {
      auto const is_rim = [&](COEDGE const* each) { return blend_edge_convexity(each->edge()) == rims_; };
      return std::ranges::any_of(ring_of(loop->start()), is_rim) && is_hole_loop(loop);
    };
    drilled_.push_back(std::ranges::any_of(loops_of(face), is_drilled));
    return drilled_.back();
  }

  // For a caller that then looks for a hole near one place, which is quick where a plane has many loops.
  bool may_contain(FACE* face) { return many_loops_of(face) || contains(face); }

 private:
  edge_convexity_class rims_;
  ENTITY_LIST asked_;
  std::vector<bool> drilled_;
};

// The way that all walls behind a mouth lead, as those of a bore do, however that leaves the body. It may point
// inwards.
std::optional<QELunit_vector> way_behind(std::vector<COEDGE*> const& rims) {
  std::vector<QELunit_vector> ways, normals;
  for (COEDGE const* rim : rims) {
    if (!rim->partner()) return std::nullopt;
    surface const& wall = rim->partner()->face()->geometry()->equation();
    if (is_cylinder(&wall))
      ways.push_back(as<cone>(wall).base.normal);
    else if (is_plane(&wall))
      normals.push_back(as<plane>(wall).normal);
    else
      return std::nullopt;
  }
  for (QELunit_vector const& normal : normals) {
    if (ways.empty() && !biparallel(normals.front(), normal)) ways.push_back(normalise(cross(normals.front(), normal)));
  }
  auto const is_followed = [&](QELunit_vector const& way) { return biparallel(way, ways.front()); };
  auto const contains_it = [&](QELunit_vector const& normal) { return perpendicular(normal, ways.front()); };
  if (ways.empty() || !std::ranges::all_of(ways, is_followed) || !std::ranges::all_of(normals, contains_it))
    return std::nullopt;
  return ways.front();
}

// Whether both are circles round one axis. The ball comes to the rim all round at once then, and rests on it.
bool go_round_together(EDGE const* edge, std::vector<COEDGE*> const& rims) {
  auto const circle_of = [](EDGE const* each) {
    curve const* const path = each->geometry() ? &each->geometry()->equation() : nullptr;
    return path && is_ellipse(path) && as<ellipse>(*path).circular() ? &as<ellipse>(*path) : nullptr;
  };
  ellipse const *const own = circle_of(edge), *const rim = circle_of(rims.front()->edge());
  return own && rim && rims.size() == 1 && edge->start() == edge->end() && biparallel(own->normal, rim->normal) &&
         cross(rim->centre - own->centre, own->normal).len() < QELresabs;
}

// Whether a countersunk hole lies in part under the blend of the edge. A cap would go on up its slope, through the
// blend.
bool reaches_a_sunk_hole(EDGE* edge) {
  double const reach = reach_of_blend(edge);
  if (!std::isfinite(reach)) return false;
  QELbox const region = enlarge_box(get_edge_box(edge), reach);
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    FACE const* const land = side->face();
    auto const is_slope = [&](COEDGE const* rim) {
      return rim->partner() && blend_edge_convexity(rim->edge()) == convex_edge_class &&
             !perpendicular(coedge_mid_norm(rim->partner()), coedge_mid_norm(side), QELresnor);
    };
    return is_PLANE(land->geometry()) && std::ranges::any_of(loops_near(land, region), [&](LOOP const* loop) {
             std::vector<COEDGE*> const rims = ring_of(loop->start());
             return std::ranges::all_of(rims, is_slope) && is_hole_loop(loop) && !go_round_together(edge, rims) &&
                    !way_behind(rims) && std::ranges::any_of(rims, [&](COEDGE const* rim) {
                      return comes_under(rim->edge(), {edge}, reach);
                    });
           });
  });
}

// Whether a bore opens in the wall of another, or both lead into a third one.
bool hang_together(hole const& one, hole const& other) {
  auto const opens_into = [](hole const& from, hole const& into) {
    return std::ranges::any_of(from.mouths, [&](LOOP const* mouth) { return into.faces.contains(mouth->face()); });
  };
  return opens_into(one, other) || opens_into(other, one) ||
         std::ranges::any_of(one.faces, [&](ENTITY const* wall) { return other.faces.contains(wall); });
}

// From the mouth of a bore, only what is not wider was found.
void add_with_crossing_ones(hole added, std::vector<hole>& known) {
  for (auto each = known.begin(); each != known.end();) {
    if (!hang_together(*each, added)) {
      ++each;
      continue;
    }
    added.faces.add(each->faces);
    for (LOOP* mouth : each->mouths) {
      if (std::ranges::count(added.mouths, mouth) == 0) added.mouths.push_back(mouth);
    }
    std::erase_if(added.mouths, [&](LOOP const* mouth) { return added.faces.contains(mouth->face()); });
    known.erase(each);
    each = known.begin();
  }
  known.push_back(std::move(added));
}

ENTITY_LIST marked_edges_of(BODY* body) {
  ENTITY_LIST marked;
  for (EDGE* edge : edges_of(body)) {
    if (find<ATTRIB_BLEND>(edge)) marked.add(edge);
  }
  return marked;
}

// The mouths in the faces beside the blended edges that their blends cover.
std::vector<LOOP*> mouths_under(ENTITY_LIST const& blended, covered_mouths extent) {
  ENTITY_LIST found;
  std::vector<EDGE*> const edges = edges_in(blended);
  for (EDGE const* edge : edges) {
    double reach = reach_of_blend(edge);
    if (!std::isfinite(reach) && holes_stay_open_below_blends()) reach = farthest_reach(blended);
    if (!std::isfinite(reach)) continue;
    for (COEDGE const* side : coedges_of(edge)) {
      for (LOOP* loop : loops_of(side->face())) {
        if (!found.contains(loop) && is_hole_loop(loop) &&
            is_covered_mouth(ring_of(loop->start()), edges, reach, extent))
          found.add(loop);
      }
    }
  }
  return found.array<LOOP>();
}

// The hole behind a mouth, if it leads on.
std::optional<hole> open_hole_behind(LOOP* mouth, ENTITY_LIST const& blended, ENTITY_LIST const& across_edges = {}) {
  std::optional<hole> behind = hole_behind(mouth, /*convex=*/true, blended, across_edges);
  if (behind && behind->mouths.size() < 2 && std::ranges::none_of(edges_of(mouth), ends_left_filled::lie_behind))
    behind.reset();
  return behind;
}

// Whether the hole behind a mouth could be filled if its split ends were joined. It may lead on to a blended edge, or
// to too much for a hole. Tried on a copy, for ends that are joined and then not filled leave no valid body.
bool can_be_filled_once_joined(LOOP* mouth, ENTITY_LIST const& blended) {
  ENTITY_LIST originals{get_owning_body(mouth), mouth}, copies;
  originals.add(blended);
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies[0]);
  auto* const same_mouth = static_cast<LOOP*>(copies[1]);
  ENTITY_LIST same_blended;
  for (ENTITY const* each : blended) same_blended.add(copies[originals.lookup(each)]);
  ENTITY_LIST across_edges;
  for (joined_mouth const& each : join_split_ends(same_mouth, same_blended)) across_edges.add(each.loop);
  bool const is_found = open_hole_behind(same_mouth, same_blended, across_edges).has_value();
  delete_body(copy);
  return is_found;
}

std::vector<hole> open_holes_under(ENTITY_LIST const& blended, covered_mouths extent,
                                   ENTITY_LIST const& across_edges = {}) {
  std::vector<hole> found;
  ENTITY_LIST known;
  for (LOOP* loop : mouths_under(blended, extent)) {
    if (known.contains(loop)) continue;
    std::optional<hole> behind = open_hole_behind(loop, blended, across_edges);
    if (!behind) continue;
    for (LOOP* mouth : behind->mouths) known.add(mouth);
    add_with_crossing_ones(std::move(*behind), found);
  }
  return found;
}

BODY* copy_without_marks(BODY* original) {
  ENTITY_LIST originals{original}, copies;
  copy_entities(originals, copies);
  auto* const copy = static_cast<BODY*>(copies.first());
  keep_marks_of({}, copy);
  return copy;
}

// A hole whose walls lean apart, such as a countersunk one, goes on straight from its mouth.
BODY* extension_of_sunk_hole(FACE const* mouth, QELvector const& way) {
  std::vector<EDGE*> const rims = edges_of(mouth);
  curve const& path = rims.front()->geometry()->equation();
  if (rims.size() == 1 && is_ellipse(&path) && as<ellipse>(path).circular()) {
    auto const& circle = as<ellipse>(path);
    return make_cylinder(circle.centre, circle.centre + way, circle.major_axis.len());
  }
  if (!blends_go_round_corner_features()) bl_sys_error(BL_UNFIN_SHEET, rims.front());
  std::vector<QELposition> corners;
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    bool const turns_back = triple_product(coedge_end_dir(rim), coedge_start_dir(rim->next()), way) < 0.0;
    if (!is_linear_edge(rim->edge()) || turns_back) bl_sys_error(BL_UNFIN_SHEET, rim->edge());
    corners.push_back(rim->start()->position());
    corners.push_back(rim->start()->position() + way);
  }
  return make_hull(corners);
}

// Where holes open: in these planes, and in these curved walls.
struct mouth_surfaces {
  std::vector<plane> planes;
  std::vector<std::unique_ptr<surface>> curved;

  void add(std::unique_ptr<surface> mouth) {
    if (is_plane(mouth.get()))
      planes.push_back(as<plane>(*mouth));
    else
      curved.push_back(std::move(mouth));
  }
  bool contain(FACE const* face) const {
    auto const has_it = [&](surface const& mouth) { return bl_same_surfs(face->geometry()->equation(), mouth); };
    return is_PLANE(face->geometry()) ? std::ranges::any_of(planes, has_it)
                                      : std::ranges::any_of(curved, [&](auto const& mouth) { return has_it(*mouth); });
  }
};

// A round groove goes on round its axis, as it does below a blend that covers it in part. None for anything else.
BODY* extension_of_groove(FACE const* mouth, mouth_surfaces const& mouths) {
  QELunit_vector const out = coedge_mid_norm(mouth->loop()->start());
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    FACE const* const wall = rim->partner()->face();
    surface const& shape = wall->geometry()->equation();
    if (!is_cylinder(&shape) || mouths.contain(wall) || !perpendicular(as<cone>(shape).base.normal, out)) continue;
    ellipse const& round = as<cone>(shape).base;
    QELinterval length;
    for (VERTEX const* corner : vertices_of(wall))
      length |= QELinterval(dot(corner->position() - round.centre, round.normal));
    return make_cylinder(round.centre + length.start_pt() * round.normal, round.centre + length.end_pt() * round.normal,
                         round.major_axis.len());
  }
  return nullptr;
}

// Any other goes on between its walls, out of the mouth. That may lie in several faces.
std::optional<QELunit_vector> way_out_of(FACE const* mouth, mouth_surfaces const& mouths) {
  std::vector<COEDGE*> rims = ring_of(mouth->loop()->start());
  QELunit_vector const out = coedge_mid_norm(rims.front());
  std::erase_if(rims, [&](COEDGE const* rim) { return mouths.contain(rim->partner()->face()); });
  if (std::optional<QELunit_vector> const way = way_behind(rims)) return dot(*way, out) < 0.0 ? -*way : *way;
  bool const is_square = is_PLANE(mouth->geometry()) && std::ranges::all_of(rims, [&](COEDGE const* rim) {
                           return perpendicular(coedge_mid_norm(rim->partner()), out, QELresnor);
                         });
  return is_square ? std::optional(out) : std::nullopt;
}

// Where no line runs along all walls, a hole goes on straight from its mouth, unless it leads through the wall askew.
// Then it goes on as its edges do.
QELunit_vector way_between_leaning_walls(FACE const* mouth) {
  QELunit_vector const out = coedge_mid_norm(mouth->loop()->start());
  if (!holes_stay_open_below_blends()) return out;
  QELvector along;
  bool leans_in = false, leans_out = false;
  for (COEDGE const* rim : ring_of(mouth->loop()->start())) {
    COEDGE const* const beyond = rim->partner()->previous();
    if (!is_linear_edge(beyond->edge())) return out;
    double const lean = dot(coedge_mid_norm(rim->partner()), out);
    (lean < 0.0 ? leans_out : leans_in) = std::fabs(lean) > QELresnor || (lean < 0.0 ? leans_out : leans_in);
    along += coedge_end_dir(beyond);
  }
  return leans_in && leans_out ? normalise(along) : out;
}

struct face_move {
  FACE* face;
  QELvector way;
};

// The way of what lies in two faces that move apart.
QELvector common_way(face_move const& one, face_move const& other) {
  QELunit_vector const first = coedge_mid_norm(one.face->loop()->start()),
                       second = coedge_mid_norm(other.face->loop()->start());
  double const along = dot(first, second), square = 1.0 - along * along;
  if (same_vector(one.way, other.way) || square < QELresnor) return one.way;
  double const by_first = dot(one.way, first), by_second = dot(other.way, second);
  return ((by_first - along * by_second) / square) * first + ((by_second - along * by_first) / square) * second;
}

// The edges that end there become longer.
void draw_out(std::vector<face_move> const& moves) {
  ENTITY_LIST faces, rims, corners;
  for (auto const& [face, way] : moves) {
    faces.add(face);
    rims.add(edges_of(face));
    corners.add(vertices_of(face));
  }
  auto const way_of = [&](ENTITY const* part, auto const& parts_of) {
    face_move const* first = nullptr;
    for (face_move const& each : moves) {
      if (std::ranges::count(parts_of(each.face), part) == 0) continue;
      if (first) return common_way(*first, each);
      first = &each;
    }
    return first->way;
  };
  std::vector<QELvector> rim_ways, corner_ways;
  for (ENTITY const* rim : rims) rim_ways.push_back(way_of(rim, [](FACE* face) { return edges_of(face); }));
  for (ENTITY const* corner : corners)
    corner_ways.push_back(way_of(corner, [](FACE* face) { return vertices_of(face); }));
  for (auto const& [face, way] : moves) {
    std::unique_ptr<surface> const shape = face->geometry()->trans_surface(translate_transf(way));
    face->set_geometry(make_surface(*shape));
  }
  for (std::size_t i = 0; i < rim_ways.size(); ++i) {
    auto* const rim = static_cast<EDGE*>(rims[static_cast<int>(i)]);
    rim->set_geometry(make_curve(*rim->geometry()->trans_curve(translate_transf(rim_ways[i]))));
    for (COEDGE* side : coedges_of(rim)) side->set_geometry(nullptr);
  }
  for (std::size_t i = 0; i < corner_ways.size(); ++i) {
    auto* const corner = static_cast<VERTEX*>(corners[static_cast<int>(i)]);
    corner->set_geometry(new APOINT(corner->position() + corner_ways[i]));
  }
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    for (EDGE* edge : edges_around(corner)) edge->set_param_range(NULL_REF);
  }
  if (!faces.empty()) settle_boundaries(faces);
}

bool is_clear_of(solid_classifier const& added, FACE const* mouth) {
  constexpr int samples = 32;
  return std::ranges::all_of(edges_of(mouth), [&](EDGE const* rim) {
    for (int i = 0; i < samples; ++i) {
      double const share = 1.0 * i / samples;
      if (added.classify(edge_param_pos(rim, rim->param_range().interpolate(share))) != point_outside) return false;
    }
    return true;
  });
}

bool have_one_surface(FACE const* one, FACE const* other) {
  return bl_same_surfs(one->geometry()->equation(), other->geometry()->equation());
}

std::vector<QELposition> places_on(ENTITY_LIST const& faces) {
  std::vector<QELposition> places;
  for (ENTITY const* face : faces) {
    for (EDGE const* edge : edges_of(face)) {
      places.push_back(edge_start_pos(edge));
      places.push_back(edge_mid_pos(edge));
    }
  }
  return places;
}

bool runs_along(EDGE const* edge, QELunit_vector const& way) {
  return is_linear_edge(edge) && biparallel(edge_mid_dir(edge), way);
}

// What lies between planes and cylinders that all run one way, along a part of that. These may bound a hole, or what
// fills it.
std::vector<BODY*> fill_between(ENTITY_LIST const& walls, QELposition const& root, QELunit_vector const& way,
                                QELinterval const& range, bool are_hollow) {
  auto const at = [&](double along, QELposition const& beside) {
    return beside + (along + dot(root - beside, way)) * way;
  };
  std::vector<BODY*> parts;
  std::vector<QELposition> corners;
  std::vector<FACE const*> rounds;
  for (FACE const* wall : walls.array<FACE>()) {
    if (is_PLANE(wall->geometry())) {
      for (EDGE const* edge : edges_of(wall)) {
        if (!runs_along(edge, way)) continue;
        corners.push_back(at(range.start_pt(), edge_start_pos(edge)));
        corners.push_back(at(range.end_pt(), edge_start_pos(edge)));
      }
    } else if (std::ranges::none_of(rounds, [&](FACE const* other) { return have_one_surface(wall, other); })) {
      rounds.push_back(wall);
      ellipse const& round = as<cone>(wall->geometry()->equation()).base;
      parts.push_back(
          make_cylinder(at(range.start_pt(), round.centre), at(range.end_pt(), round.centre), round.major_axis.len()));
    }
  }
  if (corners.empty()) return parts;
  for (FACE const* wall : walls.array<FACE>()) {
    if (!is_PLANE(wall->geometry())) continue;
    COEDGE const* const side = wall->loop()->start();
    QELunit_vector const inward = are_hollow ? coedge_mid_norm(side) : -coedge_mid_norm(side);
    auto const comes_through = [&](QELposition const& place, double radius = 0.0) {
      return dot(place - coedge_mid_pos(side), inward) < radius - QELresabs;
    };
    auto const is_cut_off = [&](FACE const* round) {
      ellipse const& section = as<cone>(round->geometry()->equation()).base;
      return comes_through(section.centre, section.major_axis.len());
    };
    if (std::ranges::any_of(corners, [&](QELposition const& corner) { return comes_through(corner); }) ||
        std::ranges::any_of(rounds, is_cut_off))
      bl_sys_error(BL_UNFIN_SHEET, wall);
  }
  parts.push_back(make_hull(corners));
  return parts;
}

bool contains_way(FACE const* wall, QELunit_vector const& way) {
  surface const& shape = wall->geometry()->equation();
  return is_cylinder(&shape) ? biparallel(as<cone>(shape).base.normal, way)
                             : is_plane(&shape) && perpendicular(as<plane>(shape).normal, way);
}

// Whether the walls bound more than a slit.
bool have_a_section(ENTITY_LIST const& walls, QELunit_vector const& way) {
  std::vector<QELposition> corners;
  for (FACE const* wall : walls.array<FACE>()) {
    if (!is_PLANE(wall->geometry())) return true;
    for (EDGE const* edge : edges_of(wall)) {
      if (runs_along(edge, way)) corners.push_back(edge_start_pos(edge));
    }
  }
  auto const aside = [&](QELposition const& corner) { return perpendicular_part(corner - corners.front(), way); };
  return !corners.empty() && std::ranges::any_of(corners, [&](QELposition const& one) {
    return std::ranges::any_of(corners, [&](QELposition const& other) {
      return cross(aside(one), aside(other)).len() > QELresfit * (aside(one).len() + aside(other).len());
    });
  });
}

ENTITY_LIST walls_along(BODY const* plugs, mouth_surfaces const& mouths, QELunit_vector const& way) {
  ENTITY_LIST walls;
  for (FACE* face : faces_of(plugs)) {
    if (!mouths.contain(face) && contains_way(face, way)) walls.add(face);
  }
  return walls;
}

// A hole may run across a corner, so that both its mouths meet there.
std::optional<QELunit_vector> way_across_corner(BODY const* plugs, mouth_surfaces const& mouths) {
  if (!holes_stay_open_below_blends()) return std::nullopt;
  for (FACE const* face : faces_of(plugs)) {
    if (!mouths.contain(face)) continue;
    for (COEDGE const* rim : coedges_of(face)) {
      FACE const* const other = rim->partner()->face();
      if (!mouths.contain(other)) continue;
      std::optional<QELunit_vector> const one_way = way_out_of(face, mouths), other_way = way_out_of(other, mouths);
      if (one_way && other_way && antiparallel(*one_way, *other_way) &&
          have_a_section(walls_along(plugs, mouths, *one_way), *one_way))
        return one_way;
    }
  }
  return std::nullopt;
}

// Draws what has filled the holes out beyond their mouths, and answers places at its ends.
std::vector<QELposition> lengthen(BODY* plugs, mouth_surfaces const& mouths, double by, solid_classifier const& added) {
  constexpr int samples = 8;
  std::vector<QELposition> ends;
  std::vector<face_move> moves;
  std::vector<BODY*> extensions;
  std::optional<QELunit_vector> const across_corner = way_across_corner(plugs, mouths);
  for (FACE* face : faces_of(plugs)) {
    if (!mouths.contain(face)) continue;
    if (BODY* const groove = is_PLANE(face->geometry()) ? extension_of_groove(face, mouths) : nullptr) {
      extensions.push_back(groove);
      place_like(groove, plugs);
      continue;
    }
    std::optional<QELunit_vector> const straight_on = way_out_of(face, mouths);
    if (!straight_on && is_clear_of(added, face)) continue;
    if (!straight_on && !is_PLANE(face->geometry())) bl_sys_error(BL_UNFIN_SHEET, face);
    QELvector const way = by * (straight_on ? *straight_on : way_between_leaning_walls(face));
    for (EDGE const* rim : edges_of(face)) {
      for (int i = 0; i < samples; ++i)
        ends.push_back(edge_param_pos(rim, rim->param_range().interpolate((i + 0.5) / samples)) + way);
    }
    if (across_corner && biparallel(way, *across_corner)) continue;
    if (straight_on) {
      moves.push_back({face, way});
    } else {
      extensions.push_back(extension_of_sunk_hole(face, way));
      place_like(extensions.back(), plugs);
    }
  }
  if (across_corner) {
    QELposition const root = ends.front();
    QELinterval length(-by, by);
    for (QELposition const& end : ends) length |= QELinterval(dot(end - root, *across_corner));
    ENTITY_LIST const walls = walls_along(plugs, mouths, *across_corner);
    for (BODY* extension : fill_between(walls, root, *across_corner, length, /*are_hollow=*/false)) {
      place_like(extension, plugs);
      extensions.push_back(extension);
    }
  }
  draw_out(moves);
  for (BODY* extension : extensions) check_outcome(api_unite(extension, plugs));
  return ends;
}

// Whether one of the faces of a lump lies on the solid.
bool rests_on(LUMP const* lump, solid_classifier const& solid) {
  return std::ranges::any_of(faces_of(lump), [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* side) {
      if (!side->edge()->geometry()) return false;
      QELunit_vector const out = coedge_mid_norm(side), inward = normalise(cross(out, coedge_mid_dir(side)));
      return solid.classify(coedge_mid_pos(side) + QELresfit * (inward + out)) == point_inside;
    });
  });
}

// A hole ends where it comes out of what has been added. Farther on it would end blind at the opposite wall. But what
// lies there beside a slot, on no wall, is a remainder that it goes through.
void keep_what_is_open(BODY* plugs, BODY const* blended, BODY* drilled) {
  solid_classifier const within(faces_of(plugs));
  std::optional<solid_classifier> solid;
  auto const touches = [&](EDGE const* edge) {
    return within.classify(edge_start_pos(edge)) != point_outside ||
           within.classify(edge_mid_pos(edge)) != point_outside;
  };
  for (LUMP const* lump : lumps_of(drilled)) {
    if (std::ranges::any_of(edges_of(lump), touches)) continue;
    if (!solid) solid.emplace(faces_of(blended));
    if (!rests_on(lump, *solid)) continue;
    for (FACE* face : faces_of(lump)) kf(face, /*remove_empty_owners=*/true);
  }
}

std::vector<BODY*> lumps_apart(BODY* body) {
  std::vector<LUMP*> const lumps = lumps_of(body);
  std::vector<BODY*> parts{body};
  for (LUMP* lump : lumps) {
    lump->set_next(nullptr);
    if (lump == lumps.front()) continue;
    parts.push_back(new BODY(lump));
    place_like(parts.back(), body);
  }
  return parts;
}

// A hole may run along what has been added, and comes out only at the far end of that.
BODY* drill_for(BODY* plug, mouth_surfaces const& mouths, double depth, BODY const* blended, BODY* added,
                solid_classifier const& solid) {
  constexpr int most_doublings = 10;
  auto const is_buried = [&](QELposition const& end) { return solid.classify(end) == point_inside; };
  for (int doublings = 0; doublings <= most_doublings; ++doublings, depth *= 2.0) {
    BODY* const longer = copy_without_marks(plug);
    if (std::ranges::none_of(lengthen(longer, mouths, depth, solid), is_buried)) {
      check_outcome(api_intersect(copy_without_marks(added), longer));
      keep_what_is_open(plug, blended, longer);
      return longer;
    }
    delete_body(longer);
  }
  bl_sys_error(BL_UNFIN_SHEET);
}

// Uses the plugs up. Holes that lie apart in the body may run into each other in what has been added, as one through a
// wall and one through the floor do.
void drill_through(BODY* plugs, mouth_surfaces const& mouths, double depth, BODY const* blended, BODY* added) {
  std::vector<BODY*> drills;
  {
    solid_classifier const solid(faces_of(added));
    for (BODY* plug : lumps_apart(plugs)) {
      BODY* const drill = drill_for(plug, mouths, depth, blended, added, solid);
      delete_body(plug);
      if (!drill->lump()) {
        delete_body(drill);
        continue;
      }
      QELbox const region = get_body_box(drill);
      auto const is_clear = [&](BODY* other) { return !(get_body_box(other) && region); };
      auto const beside = std::ranges::find_if(drills, is_clear);
      beside == drills.end() ? drills.push_back(drill) : combine_bodies(*beside, drill);
    }
  }
  for (BODY* drill : drills) added->lump() ? check_outcome(api_subtract(drill, added)) : delete_body(drill);
}

// The rim of a round hole that touches a blended edge, in whose vertex there it starts and ends.
EDGE* rim_touching(VERTEX const* corner) {
  auto const is_rim = [](EDGE* edge) {
    return edge->geometry() && edge->start() == edge->end() && blend_edge_convexity(edge) == convex_edge_class &&
           std::ranges::any_of(coedges_of(edge), [](COEDGE const* side) { return side->next() != side; });
  };
  std::vector<EDGE*> const edges = edges_around(corner);
  auto const found = std::ranges::find_if(edges, is_rim);
  return found == edges.end() ? nullptr : *found;
}

// Gives the rim a vertex and a loop of its own.
void part_from_corner(EDGE* rim, EDGE* neighbour) {
  VERTEX* const corner = rim->start();
  auto* const own = new VERTEX(new APOINT(corner->position()));
  corner->set_edge(neighbour);
  rim->set_start(own);
  rim->set_end(own);
  own->set_edge(rim);
  for (COEDGE* side : coedges_of(rim)) {
    if (side->next() == side) continue;
    LOOP* const shared = side->loop();
    side->previous()->set_next(side->next());
    side->next()->set_previous(side->previous());
    shared->set_start(side->next());
    side->set_next(side);
    side->set_previous(side);
    add_loop(shared->face(), new LOOP(side));
  }
}

void part_holes_from(ENTITY_LIST const& blended) {
  for (EDGE* edge : edges_in(blended)) {
    for (VERTEX* corner : vertices_of(edge)) {
      while (EDGE* const rim = rim_touching(corner)) part_from_corner(rim, edge);
    }
  }
}

// The planes in which the holes open. Nothing leads them out of what comes to cover a mouth in a curved face.
std::vector<plane> mouths_of(std::vector<filled_hole> const& filled, BODY const* plugs) {
  std::vector<plane> mouths;
  auto const has = [](plane const& own, std::vector<QELposition> const& mouth) {
    return std::ranges::all_of(
        mouth, [&](QELposition const& place) { return std::abs(dot(place - own.root_point, own.normal)) < QELresabs; });
  };
  for (FACE const* face : faces_of(plugs)) {
    if (!is_PLANE(face->geometry())) continue;
    auto const& own = as<plane>(face->geometry()->equation());
    auto const opens_in_it = [&](filled_hole const& each) {
      return std::ranges::any_of(each.at_mouths, [&](auto const& mouth) { return has(own, mouth); });
    };
    if (std::ranges::any_of(filled, opens_in_it)) mouths.push_back(own);
  }
  for (filled_hole const& each : filled) {
    for (std::vector<QELposition> const& mouth : each.at_mouths) {
      if (std::ranges::none_of(mouths, [&](plane const& own) { return has(own, mouth); }))
        bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, mouth.front());
    }
  }
  return mouths;
}

// A hole that leads nowhere goes if a blend covers its whole mouth, and a boss if one takes away all that it stands on.
void reject_buried(std::vector<filled_hole> const& filled, BODY const* blended, point_containment gone = point_inside) {
  constexpr int samples = 16;
  solid_classifier const left(faces_of(blended));
  for (filled_hole const& each : filled) {
    auto const is_buried = [&](std::unique_ptr<curve> const& rim) {
      for (int i = 0; i <= samples; ++i) {
        if (left.classify(rim->eval_position(rim->param_range().interpolate(1.0 * i / samples))) != gone) return false;
      }
      return true;
    };
    if (each.rims.size() == 1 && std::ranges::all_of(each.rims.front(), is_buried))
      bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, each.at_mouths.front().front());
  }
}

// A blended edge that ends in a corner, as seen in a plane beside it.
struct side_of_corner {
  QELunit_vector inward;
  double width;  // of the strip that the blend takes up
};

std::optional<side_of_corner> side_in(FACE const* land, EDGE const* edge) {
  COEDGE const* const side = edge->coedge(land);
  if (!side || !is_linear_edge(edge)) return std::nullopt;
  std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  if (!contacts) return std::nullopt;
  QELposition const& contact = side_coedge(edge, left_side) == side ? contacts->left : contacts->right;
  QELunit_vector const inward = normalise(cross(coedge_mid_norm(side), coedge_mid_dir(side)));
  return side_of_corner{inward, dot(contact - edge_mid_pos(edge), inward)};
}

// Where the two blends part on the plane, unless they run on in one line.
std::optional<QELposition> parting_place(QELposition const& corner, side_of_corner const& one,
                                         side_of_corner const& other) {
  double const along = dot(one.inward, other.inward), square = 1.0 - along * along;
  if (square < QELresnor) return std::nullopt;
  return corner + ((one.width - along * other.width) / square) * one.inward +
         ((other.width - along * one.width) / square) * other.inward;
}

bool lies_in_hole(QELposition const& place, FACE const* land, edge_convexity_class rims = convex_edge_class) {
  if (point_in_face(place, land) != point_outside_face) return false;
  COEDGE const* nearest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (COEDGE const* coedge : coedges_of(land)) {
    double const away = closest_point_on_edge(coedge->edge(), place).distance;
    if (away < least) least = away, nearest = coedge;
  }
  return nearest && is_hole_loop(nearest->loop()) && blend_edge_convexity(nearest->edge()) == rims;
}

// Where the blend ends on the plane beside its edge, at the corner.
std::optional<QELposition> end_beside(FACE const* land, EDGE const* edge, VERTEX const* corner) {
  COEDGE const* const side = edge->coedge(land);
  curve const& path = edge->geometry()->equation();
  QELinterval const range = edge->curve_range();
  bool const at_low_end = same_point(path.eval_position(range.start_pt()), corner->position(), QELresfit);
  std::optional<left_and_right<QELposition>> const contacts =
      side ? contacts_of_blend(edge, at_low_end ? range.start_pt() : range.end_pt()) : std::nullopt;
  if (!contacts) return std::nullopt;
  return side_coedge(edge, left_side) == side ? contacts->left : contacts->right;
}

struct meeting_line {
  QELposition from, to;
};

// Round a corner that is too tight for them, the blends of the edges on both sides meet behind that of its arc.
std::optional<meeting_line> line_behind(FACE const* land, VERTEX const* corner, EDGE const* edge, EDGE const* arc) {
  COEDGE const* const side = arc->coedge(land);
  bool const is_ahead = side->start() == corner;
  COEDGE const* const beyond = is_ahead ? side->next() : side->previous();
  auto const one = side_in(land, edge);
  auto second = side_in(land, beyond->edge());
  if (!one || !second) return std::nullopt;
  second->width += dot((is_ahead ? side->end() : side->start())->position() - corner->position(), second->inward);
  std::optional<QELposition> const parting = parting_place(corner->position(), *one, *second);
  return parting ? std::optional(meeting_line{edge_mid_pos(arc), *parting}) : std::nullopt;
}

std::vector<meeting_line> meeting_lines_on(FACE const* land, VERTEX const* corner, EDGE const* edge,
                                           EDGE const* other) {
  auto const one = side_in(land, edge), second = side_in(land, other);
  std::optional<QELposition> const parting =
      one && second ? parting_place(corner->position(), *one, *second) : end_beside(land, edge, corner);
  std::vector<meeting_line> lines;
  if (parting) lines.push_back({corner->position(), *parting});
  if (is_linear_edge(other) || std::isfinite(reach_of_blend(other))) return lines;
  if (auto const behind = line_behind(land, corner, edge, other)) lines.push_back(*behind);
  return lines;
}

// Whether the blend ends beyond the land all along its edge. Then it rests on the land's far edge, as on the mouth of a
// stepped pocket.
bool is_narrower_than_blend(FACE const* land, EDGE const* edge) {
  COEDGE const* const side = edge->coedge(land);
  return side && std::ranges::all_of(std::array{0.02, 0.25, 0.5, 0.75, 0.98}, [&](double part) {
           std::optional<left_and_right<QELposition>> const contacts =
               contacts_of_blend(edge, edge->curve_range().interpolate(part));
           return contacts && point_in_face(side_coedge(edge, left_side) == side ? contacts->left : contacts->right,
                                            land) == point_outside_face;
         });
}

// Whether a hole has taken a part of the line in which two fillets or chamfers of one chain, or of one corner, meet; or
// a boss stands there, between two convex blends.
bool meet_in_a_hole(FACE const* land, VERTEX const* corner, EDGE const* edge, EDGE const* other,
                    edge_convexity_class rims = convex_edge_class) {
  if (!is_PLANE(land->geometry()) || !other->coedge(land)) return false;
  if (is_narrower_than_blend(land, edge) && is_narrower_than_blend(land, other)) return false;
  LOOP const* const outline = edge->coedge(land)->loop();
  return std::ranges::any_of(meeting_lines_on(land, corner, edge, other), [&](meeting_line const& line) {
    constexpr int samples = 16;
    QELbox const region(line.from, line.to);
    auto const is_hole = [&](LOOP const* loop) { return loop != outline && is_hole_loop(loop); };
    if (std::ranges::none_of(loops_near(land, region), is_hole)) return false;
    for (int i = 1; i <= samples; ++i) {
      if (lies_in_hole(interpolate(1.0 * i / samples, line.from, line.to), land, rims)) return true;
    }
    return false;
  });
}

}  // namespace

bool covers_open_holes(ENTITY_LIST const& blended, covered_mouths extent) {
  auto const is_concave = [](EDGE const* edge) { return blend_edge_convexity(edge) == concave_edge_class; };
  if (!std::ranges::all_of(edges_in(blended), is_concave)) return false;
  if (!open_holes_under(blended, extent).empty() || have_split_mouths(blended, covered_by(blended, extent)))
    return true;
  return holes_stay_open_below_blends() &&
         (have_split_mouths(blended, covered_by(blended, extent), cut_edges::inner_at_corners) ||
          std::ranges::any_of(mouths_under(blended, extent),
                              [&](LOOP const* mouth) { return has_split_end(mouth, blended); }));
}

bool cover_slots_partly(ENTITY_LIST const& blended) {
  mouth_test const is_touched = covered_by(blended, covered_mouths::partly),
                   is_covered = covered_by(blended, covered_mouths::wholly);
  return have_split_mouths(
      blended, [&](split_mouth const& mouth) { return mouth.leads_out && is_touched(mouth) && !is_covered(mouth); });
}

void blend_over_holes(BODY* body, ENTITY_LIST const& blended, covered_mouths extent,
                      std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  mouth_surfaces mouths;
  double const reach = farthest_reach(blended);
  BODY* const drilled = copy_without_marks(body);
  BODY* plugs = nullptr;
  fill_on_reshaped_copy(
      body, blended, blend,
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        std::vector<joined_mouth> joined = join_split_mouths(marked, covered_by(marked, extent));
        std::vector<joined_mouth> ends;
        auto const join_ends = [&](LOOP const* mouth) {
          std::ranges::move(join_split_ends(mouth, marked), std::back_inserter(ends));
        };
        if (holes_stay_open_below_blends()) {
          std::ranges::move(join_split_mouths(marked, covered_by(marked, extent), cut_edges::inner_at_corners),
                            std::back_inserter(joined));
          for (LOOP* mouth : mouths_under(marked, extent)) {
            if (has_split_end(mouth, marked) && can_be_filled_once_joined(mouth, marked)) join_ends(mouth);
          }
        }
        auto const fill_and_note = [&](hole const& each) {
          for (LOOP const* mouth : each.mouths) mouths.add(mouth->face()->geometry()->equation().copy_surf());
          fill_hole(each);
        };
        for (joined_mouth const& each : joined) {
          if (each.leads_out) join_ends(each.loop);
        }
        std::ranges::move(ends, std::back_inserter(joined));
        ENTITY_LIST across_edges;
        for (joined_mouth const& each : joined) {
          if (holes_stay_open_below_blends()) across_edges.add(each.loop);
        }
        std::ranges::for_each(open_holes_under(marked, extent, across_edges), fill_and_note);
        for (joined_mouth& each : joined) {
          for (std::unique_ptr<surface>& face : each.other_faces) mouths.add(std::move(face));
          if (each.loop->is_lost()) continue;
          std::optional<hole> const slot =
              each.leads_out ? hole_behind(each.loop, /*convex=*/true, marked, across_edges) : std::nullopt;
          if (!slot) bl_sys_error(BL_UNFIN_SHEET);
          fill_and_note(*slot);
        }
        plugs = copy_without_marks(copy);
        check_outcome(api_subtract(drilled, plugs));
      },
      [&](BODY* added) { drill_through(plugs, mouths, 2.0 * reach, body, added); });
}

namespace {

// A straight hole goes on through the blends, at each end where it is open. Answers how far it leads along its way,
// with the mouths given by places on their rims.
QELinterval range_through_blends(QELposition const& root, QELunit_vector const& way,
                                 std::vector<QELposition> const& places, std::vector<QELposition> const& at_mouths,
                                 double beyond) {
  QELinterval length, open;
  for (QELposition const& place : places) length |= QELinterval(dot(place - root, way));
  for (QELposition const& place : at_mouths) open |= QELinterval(dot(place - root, way));
  auto const end_of = [](double last, double last_open, double way_out) {
    return std::fabs(last - last_open) < QELresabs ? last + way_out : 0.5 * (last + last_open);
  };
  return {end_of(length.start_pt(), open.start_pt(), -beyond), end_of(length.end_pt(), open.end_pt(), beyond)};
}

std::vector<QELposition> places_on_rims(hole const& behind, std::function<bool(EDGE const*)> const& counts) {
  std::vector<QELposition> places;
  for (LOOP const* mouth : behind.mouths) {
    for (EDGE const* rim : edges_of(mouth)) {
      if (!counts(rim)) continue;
      places.push_back(edge_start_pos(rim));
      places.push_back(edge_mid_pos(rim));
    }
  }
  return places;
}

// A hole between planes and cylinders that all run one way, such as a bore or a slot with round ends. What lies beyond
// a convex edge is another one.
class straight_hole {
 public:
  // What lies behind some mouths may be several holes. This is the one that a wall belongs to: none if that is its end,
  // or of another kind.
  static std::optional<straight_hole> along(FACE* wall, hole const& behind) {
    surface const& shape = wall->geometry()->equation();
    if (is_cylinder(&shape)) return straight_hole(wall, as<cone>(shape).base.normal, behind);
    if (!is_plane(&shape)) return std::nullopt;
    for (EDGE const* edge : edges_of(wall)) {
      auto const is_wall = [&](FACE* face) { return behind.faces.contains(face) && is_PLANE(face->geometry()); };
      if (blend_edge_convexity(edge) == concave_edge_class && std::ranges::all_of(faces_of(edge), is_wall))
        return straight_hole(wall, edge_mid_dir(edge), behind);
    }
    return std::nullopt;
  }

  ENTITY_LIST const& walls() const { return walls_; }

  // Goes on at each end where it is open.
  std::vector<BODY*> extend(hole const& behind, double beyond) const {
    auto const is_rim = [&](EDGE const* edge) {
      return std::ranges::any_of(faces_of(edge), [&](FACE* face) { return walls_.contains(face); });
    };
    QELposition const root = edge_start_pos(edges_of(static_cast<FACE*>(walls_.first())).front());
    return fill_between(walls_, root, way_,
                        range_through_blends(root, way_, places_on(walls_), places_on_rims(behind, is_rim), beyond),
                        /*are_hollow=*/true);
  }

 private:
  straight_hole(FACE* wall, QELunit_vector const& way, hole const& behind) : walls_{wall}, way_(way) {
    auto const belongs_to = [&](FACE const* face, FACE const* known) {
      return have_one_surface(face, known) || std::ranges::any_of(edges_of(face), [&](EDGE const* edge) {
               return edge->coedge(known) && runs_along(edge, way_) && blend_edge_convexity(edge) != convex_edge_class;
             });
    };
    for (std::size_t last = 0; last != static_cast<std::size_t>(walls_.count());) {
      last = walls_.count();
      for (FACE* each : behind.faces.array<FACE>()) {
        if (std::ranges::any_of(walls_.array<FACE>(), [&](FACE const* known) { return belongs_to(each, known); }))
          walls_.add(each);
      }
    }
  }

  ENTITY_LIST walls_;
  QELunit_vector way_;
};

// A hole in the foot of a corner.
class corner_hole {
 public:
  explicit corner_hole(corner_feature const& feature) : out_(coedge_mid_norm(feature.rims.back().front())) {
    std::vector<COEDGE*> const& rims = feature.rims.back();
    surface const& wall = rims.front()->partner()->face()->geometry()->equation();
    auto const is_round = [&](COEDGE const* rim) {
      return bl_same_surfs(rim->partner()->face()->geometry()->equation(), wall);
    };
    if (!is_cylinder(&wall) || !std::ranges::all_of(rims, is_round) ||
        perpendicular(as<cone>(wall).base.normal, out_, QELresnor))
      bl_sys_error(BL_UNFIN_SHEET, rims.front()->edge());
    round_ = as<cone>(wall).base;
  }

  BODY* extend(hole const& behind, double height) const {
    double const beyond = height / std::fabs(dot(round_.normal, out_));
    QELinterval const range = range_through_blends(round_.centre, round_.normal, places_on(behind.faces),
                                                   places_on_rims(behind, [](EDGE const*) { return true; }), beyond);
    return make_cylinder(round_.centre + range.start_pt() * round_.normal,
                         round_.centre + range.end_pt() * round_.normal, round_.major_axis.len());
  }

  // Others that lead into it may come out beside it, through the wall at the corner, where the blends come over them.
  static std::vector<BODY*> extend_crossing_ones(corner_feature const& feature, hole const& behind,
                                                 std::vector<EDGE*> const& blended, double reach) {
    std::vector<BODY*> extended;
    FACE const* const own = feature.rims.back().front()->partner()->face();
    ENTITY_LIST known;
    for (auto rims = feature.rims.begin(); rims != feature.rims.end() - 1; ++rims) {
      for (COEDGE const* rim : *rims) {
        FACE* const wall = rim->partner()->face();
        if (have_one_surface(wall, own) || known.contains(wall) || !comes_under(rim->edge(), blended, reach)) continue;
        std::optional<straight_hole> const crossing = straight_hole::along(wall, behind);
        if (!crossing) continue;
        known.add(crossing->walls());
        std::ranges::copy(crossing->extend(behind, get_body_box(get_owning_body(own)).diagonal()),
                          std::back_inserter(extended));
      }
    }
    return extended;
  }

 private:
  QELunit_vector out_;
  ellipse round_;
};

// What a hole leads on to beside its own walls, such as a groove, is filled where the blends cover it. Uses the plugs
// up, and answers whether there was any.
bool fill_dimples(BODY* plugs, std::vector<BODY*> const& holes, BODY* added) {
  for (BODY* each : holes) {
    if (plugs->lump()) check_outcome(api_subtract(copy_without_marks(each), plugs));
  }
  if (holes.empty() || !plugs->lump()) {
    delete_body(plugs);
    return false;
  }
  check_outcome(api_unite(plugs, added));
  return true;
}

bool any_is_buried(std::vector<std::vector<QELposition>> const& pins, BODY const* added) {
  if (pins.empty()) return false;
  solid_classifier const within(faces_of(added));
  auto const is_covered = [&](QELposition const& place) { return within.classify(place) != point_outside; };
  return std::ranges::any_of(pins, [&](auto const& places) { return std::ranges::all_of(places, is_covered); });
}

}  // namespace

void blend_round_corner_features(BODY* body, ENTITY_LIST const& blended, bool passed,
                                 std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  mouth_surfaces mouths;
  double const reach = farthest_reach(blended);
  BODY* const notched = copy_without_marks(body);
  BODY* plugs = nullptr;
  std::vector<BODY*> holes, crossing_holes;
  bool leave_dimples = !passed;  // Else those are filled that the blends cover, which may leave a part of them open.
  std::vector<std::vector<QELposition>> on_pins;
  bool removes_features = false;
  fill_on_reshaped_copy(
      body, blended, blend,
      [&](BODY* copy) {
        constexpr int most_features = 100;
        for (int i = 0;; ++i) {
          // One may end in another, and look otherwise once that is gone.
          ENTITY_LIST const marked = marked_edges_of(copy);
          std::vector<corner_feature> const features = corner_features_at(marked, passed);
          if (features.empty()) break;
          if (i == most_features) bl_sys_error(BL_UNFIN_SHEET);
          corner_feature const& feature = features.front();
          std::optional<corner_hole> in_foot;
          if (feature.is_hollow && feature.is_in_foot) {
            in_foot.emplace(feature);
            leave_dimples = leave_dimples || !feature.is_covered;
          } else if (feature.is_hollow) {
            for (auto const* rims : {&feature.rims.front(), &feature.rims.back()})
              mouths.add(rims->front()->face()->geometry()->equation().copy_surf());
          }
          std::optional<hole> const behind = hole_behind(lead_on_to_corner(feature), feature.is_hollow, marked);
          if (!behind) bl_sys_error(BL_UNFIN_SHEET);
          if (in_foot) {
            holes.push_back(in_foot->extend(*behind, 2.0 * reach));
            place_like(holes.back(), copy);
            for (BODY* crossing : corner_hole::extend_crossing_ones(feature, *behind, edges_in(marked), reach)) {
              place_like(crossing, copy);
              crossing_holes.push_back(crossing);
            }
            // Other holes that cross it may come out below the blends.
            for (LOOP const* mouth : behind->mouths) {
              if (is_covered_mouth(ring_of(mouth->start()), edges_in(marked), reach, covered_mouths::partly))
                mouths.add(mouth->face()->geometry()->equation().copy_surf());
            }
          }
          if (!feature.is_hollow) on_pins.push_back(places_on(behind->faces));
          fill_hole(*behind);
        }
        plugs = copy_without_marks(copy);
        check_outcome(api_subtract(notched, plugs));
      },
      [&](BODY* added) {
        removes_features = any_is_buried(on_pins, added);
        for (BODY* each : crossing_holes) {
          check_outcome(api_intersect(copy_without_marks(added), each));
          keep_what_is_open(plugs, body, each);
          each->lump() ? holes.push_back(each) : delete_body(each);
        }
        bool const lead_out = !mouths.planes.empty() || !mouths.curved.empty();
        if (lead_out && plugs->lump()) {
          drill_through(plugs, mouths, 2.0 * reach, body, added);
        } else {
          removes_features =
              fill_dimples(plugs, leave_dimples ? std::vector<BODY*>() : holes, added) || removes_features;
        }
        for (BODY* each : holes) check_outcome(api_subtract(each, added));
      });
  if (removes_features) sys_warning(BL_FEATURE_REMOVED);
}

bool reach_sunk_holes(ENTITY_LIST const& blended) {
  drilled_faces drilled;
  return std::ranges::any_of(edges_in(blended), [&](EDGE* edge) {
    return blend_edge_convexity(edge) == concave_edge_class &&
           std::ranges::any_of(faces_of(edge), [&](FACE* land) { return drilled.may_contain(land); }) &&
           reaches_a_sunk_hole(edge);
  });
}

bool touch_holes(ENTITY_LIST const& blended) {
  return std::ranges::any_of(edges_in(blended), [](EDGE const* edge) {
    return blend_edge_convexity(edge) == concave_edge_class && std::ranges::any_of(vertices_of(edge), rim_touching);
  });
}

bool corners_lie_in_holes(ENTITY_LIST const& blended) {
  drilled_faces drilled;
  std::vector<EDGE*> const edges = edges_in(blended);
  return std::ranges::any_of(edges, [&](EDGE const* edge) {
    if (blend_edge_convexity(edge) != concave_edge_class) return false;
    std::vector<FACE*> lands = faces_of(edge);
    std::erase_if(lands, [&](FACE* land) { return !drilled.may_contain(land); });
    return !lands.empty() && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* corner) {
      return std::ranges::any_of(edges_around(corner), [&](EDGE* other) {
        if (other == edge || !blended.contains(other)) return false;
        bool const is_mixed = blend_edge_convexity(other) == convex_edge_class;
        return std::ranges::any_of(lands, [&](FACE const* land) {
          if (!is_mixed) return meet_in_a_hole(land, corner, edge, other);
          if (!is_PLANE(land->geometry())) return false;
          auto const one = side_in(land, edge), second = side_in(land, other);
          std::optional<QELposition> const place =
              one && second ? parting_place(corner->position(), *one, *second) : std::nullopt;
          return place && lies_in_hole(*place, land);
        });
      });
    });
  });
}

void blend_before_drilling(BODY* body, ENTITY_LIST const& blended,
                           std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  double const reach = farthest_reach(blended);
  BODY* const drilled = copy_without_marks(body);
  BODY* plugs = nullptr;
  std::vector<filled_hole> filled;
  mouth_surfaces mouths;
  change_on_reshaped_copy(
      body, blended,
      [&](BODY* copy, ENTITY_LIST const& marked) {
        blend(copy, marked);
        reject_broken_walls(filled, copy, /*convex=*/true);
        reject_buried(filled, copy);
      },
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        part_holes_from(marked);
        filled = fill_holes_near(marked, /*convex=*/true);
        plugs = copy_without_marks(copy);
        check_outcome(api_subtract(drilled, plugs));
        mouths.planes = mouths_of(filled, plugs);
      },
      [&](BODY* added) { drill_through(std::exchange(plugs, nullptr), mouths, 2.0 * reach, body, added); });
  if (plugs) delete_body(plugs);
}

namespace {

mouth_test reached_by(ENTITY_LIST const& blended) {
  return [edges = edges_in(blended), reach = farthest_reach(blended)](split_mouth const& mouth) {
    auto const is_reached = [&](COEDGE const* rim) { return comes_under(rim->edge(), edges, reach); };
    return std::isfinite(reach) &&
           (std::ranges::any_of(mouth.part, is_reached) || std::ranges::any_of(mouth.other_part, is_reached));
  };
}

}  // namespace

bool corners_lie_above_holes(ENTITY_LIST const& blended) {
  auto const is_reached = [&](split_mouth const& mouth) { return reached_by(blended)(mouth); };
  return have_split_mouths(blended, is_reached, cut_edges::inner_at_corners);
}

bool come_over_corner_mouths(ENTITY_LIST const& blended) {
  auto const is_reached = [&](split_mouth const& mouth) {
    return blend_edge_convexity(mouth.part.front()->previous()->edge()) == smooth_edge_class &&
           covered_by(blended, covered_mouths::partly)(mouth);
  };
  return have_split_mouths(blended, is_reached, cut_edges::inner_at_corners);
}

void blend_above_holes(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  std::vector<filled_hole> filled;
  fix_on_reshaped_copy(
      body, blended,
      [&](BODY* copy, ENTITY_LIST const& marked) {
        blend(copy, marked);
        reject_broken_walls(filled, copy, /*convex=*/true);
      },
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        for (joined_mouth const& each : join_split_mouths(marked, reached_by(marked), cut_edges::inner_at_corners))
          join_split_ends(each.loop, marked);
        filled = fill_holes_near(marked, /*convex=*/true);
      });
}

namespace {

// What a bored boss stands on stays under all of it.
void fill_bores(BODY* bosses, mouth_surfaces const& feet) {
  for (FACE* foot : faces_of(bosses)) {
    if (!feet.contain(foot)) continue;
    for (LOOP* loop : loops_of(foot)) {
      if (!is_hole_loop(loop)) continue;
      std::optional<hole> const bore = hole_behind(loop, /*convex=*/true, {});
      if (!bore) bl_sys_error(BL_UNFIN_SHEET, foot);
      fill_hole(*bore);
    }
  }
}

}  // namespace

bool round_corners_lie_under_bosses(ENTITY_LIST const& blended) {
  drilled_faces built_on(concave_edge_class);
  std::vector<EDGE*> const edges = edges_in(blended);
  auto const meet_below_one = [&](EDGE const* edge, VERTEX const* corner, EDGE const* other) {
    if (other == edge || !blended.contains(other) || (is_linear_edge(edge) && is_linear_edge(other))) return false;
    return std::ranges::any_of(faces_of(edge), [&](FACE* land) {
      return built_on.may_contain(land) && meet_in_a_hole(land, corner, edge, other, concave_edge_class);
    });
  };
  // The round of an upright edge could leave nothing below the boss.
  auto const is_beside_one = [&](EDGE const* edge) {
    return std::ranges::any_of(faces_of(edge), [&](FACE* land) { return built_on.contains(land); });
  };
  return std::ranges::any_of(edges,
                             [&](EDGE const* edge) {
                               return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* corner) {
                                 return std::ranges::any_of(edges_around(corner), [&](EDGE const* other) {
                                   return meet_below_one(edge, corner, other);
                                 });
                               });
                             }) &&
         std::ranges::all_of(edges, is_beside_one);
}

void blend_before_building(BODY* body, ENTITY_LIST const& blended,
                           std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  double const reach = farthest_reach(blended);
  BODY* plugs = nullptr;
  std::vector<filled_hole> filled;
  mouth_surfaces mouths;
  fix_on_reshaped_copy(
      body, blended,
      [&](BODY* copy, ENTITY_LIST const& marked) {
        blend(copy, marked);
        reject_buried(filled, copy, point_outside);
      },
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        plugs = copy_without_marks(copy);
        filled = fill_holes_near(marked, /*convex=*/false);
        if (filled.empty()) bl_sys_error(BL_UNFIN_SHEET);
        check_outcome(api_subtract(copy_without_marks(copy), plugs));
        mouths.planes = mouths_of(filled, plugs);
        fill_bores(plugs, mouths);
      },
      [&](BODY* taken) { drill_through(plugs, mouths, 2.0 * reach, body, taken); });
}

}  // namespace qel
