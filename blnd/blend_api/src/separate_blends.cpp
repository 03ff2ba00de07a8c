#include "blnd/blend_api/src/separate_blends.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

ENTITY_LIST sequence_of(ENTITY* edge, ENTITY_LIST const& blended) {
  ENTITY_LIST whole, sequence{edge};
  find_blend_seq(static_cast<EDGE*>(edge), /*smooth_only=*/true, whole);
  for (ENTITY* other : whole) {
    if (blended.contains(other)) sequence.add(other);
  }
  return sequence;
}

bool is_plain_corner(VERTEX const* vertex, edge_convexity_class kind) {
  return std::ranges::all_of(edges_around(vertex), [&](EDGE const* edge) {
    edge_convexity_class const own_kind = blend_edge_convexity(edge);
    return own_kind == kind || own_kind == smooth_edge_class;
  });
}

// With the sequences that it meets where an edge of the other kind ends, as the outline of an angle does in the inner
// corner. Alone, a blend would go no farther than that. So with those that a patch joins to it.
ENTITY_LIST stretch_of(ENTITY* entity, ENTITY_LIST const& blended) {
  std::vector<EDGE*> const edges =
      is_EDGE(entity) ? std::vector{static_cast<EDGE*>(entity)} : edges_around(static_cast<VERTEX const*>(entity));
  edge_convexity_class const kind = blend_edge_convexity(edges.front());
  ENTITY_LIST stretch = sequence_of(edges.front(), blended);
  for (int i = 0; i < stretch.count(); ++i) {
    if (!is_EDGE(stretch[i])) continue;
    for (VERTEX* vertex : vertices_of(stretch[i])) {
      if (blended.contains(vertex)) {
        stretch.add(vertex);
      } else if (is_plain_corner(vertex, kind)) {
        continue;
      }
      for (EDGE* next : edges_around(vertex)) {
        if (blended.contains(next) && !stretch.contains(next)) stretch.add(sequence_of(next, blended));
      }
    }
  }
  return stretch;
}

ENTITY_LIST network_of(ENTITY* entity, ENTITY_LIST const& blended) {
  ENTITY_LIST network;
  find_blend_graph(entity, network, false, blended);
  network.add(entity);
  return network;
}

// Where two outlines of one kind touch at a vertex, gives the edge with which that of this one goes on there.
EDGE* next_past_touching_outline(EDGE* edge, VERTEX const* vertex, ENTITY_LIST const& blended) {
  auto const leaves = [&](EDGE const* other) { return other->start() == vertex; };
  auto const arrives = [&](EDGE const* other) { return other->end() == vertex; };
  std::vector<EDGE*> const around = edges_around(vertex);
  QELunit_vector const own_way = edge_dir_at(edge, vertex);
  bool const touch = std::ranges::count_if(around, leaves) + std::ranges::count_if(around, arrives) == 4 &&
                     std::ranges::all_of(around, [&](EDGE* other) {
                       return blended.contains(other) && blend_edge_convexity(other) == blend_edge_convexity(edge) &&
                              biparallel(edge_dir_at(other, vertex), own_way, res_near_tangent.value());
                     });
  if (!touch) return nullptr;
  // The face on one side ends there in a cusp, and the outline goes on beside the other.
  for (COEDGE const* side : coedges_of(edge)) {
    auto const goes_on = [&](COEDGE const* before, COEDGE const* after) {
      return before->end() == vertex && dot(coedge_end_dir(before), coedge_start_dir(after)) > 0.0;
    };
    EDGE* const next = goes_on(side, side->next())       ? side->next()->edge()
                       : goes_on(side->previous(), side) ? side->previous()->edge()
                                                         : nullptr;
    if (!next) continue;
    // Where the land between the outlines is parted there, a ball would rest on its far edge, and leave the point
    // sharp.
    bool const is_one_land =
        std::ranges::all_of(faces_of(next), [&](FACE const* face) { return edge->coedge(face) != nullptr; });
    return is_one_land ? next : nullptr;
  }
  return nullptr;
}

// All that is joined to the edge or vertex, but for the outlines that only touch its own.
ENTITY_LIST touching_outline_of(ENTITY* entity, ENTITY_LIST const& blended) {
  ENTITY_LIST outline{entity};
  for (int i = 0; i < outline.count(); ++i) {
    if (!is_EDGE(outline[i])) {
      for (EDGE* edge : edges_around(static_cast<VERTEX const*>(outline[i]))) {
        if (blended.contains(edge)) outline.add(edge);
      }
      continue;
    }
    auto* const edge = static_cast<EDGE*>(outline[i]);
    for (VERTEX* vertex : vertices_of(edge)) {
      EDGE* const next = next_past_touching_outline(edge, vertex, blended);
      outline.add(next ? static_cast<ENTITY*>(next) : vertex);
    }
  }
  for (ENTITY const* member : ENTITY_LIST(outline)) {
    if (!blended.contains(member)) outline.remove(member);
  }
  return outline;
}

using part_finder = ENTITY_LIST (*)(ENTITY*, ENTITY_LIST const&);

// The first part, and those that meet neither it nor each other.
ENTITY_LIST parts_clear_of_each_other(ENTITY_LIST const& blended, part_finder part_of) {
  ENTITY_LIST clear, corners;
  for (ENTITY* entity : blended) {
    if (clear.contains(entity)) continue;
    ENTITY_LIST const part = part_of(entity, blended);
    ENTITY_LIST ends;
    for (ENTITY const* member : part) ends.add(vertices_of(member));
    if (std::ranges::any_of(ends, [&](ENTITY const* end) { return corners.contains(end); })) continue;
    clear.add(part);
    corners.add(ends);
  }
  return clear;
}

// Of the parts one after the other, the first and those whose blends come nowhere near each other.
std::vector<ENTITY_LIST> parts_far_apart(ENTITY_LIST const& blended, part_finder part_of) {
  constexpr double margin = 2.0;  // A blend may run on a little beyond its edge.
  std::vector<ENTITY_LIST> chosen;
  std::vector<QELbox> taken;
  ENTITY_LIST seen;
  for (ENTITY* entity : blended) {
    if (seen.contains(entity)) continue;
    ENTITY_LIST const part = part_of(entity, blended);
    seen.add(part);
    QELbox around;
    for (ENTITY* member : part) {
      if (EDGE const* const edge = entity_cast<EDGE>(member))
        around |= enlarge_box(get_edge_box(edge), margin * reach_of_blend(edge));
    }
    if (std::ranges::any_of(taken, [&](QELbox const& other) { return other && around; })) continue;
    chosen.push_back(part);
    taken.push_back(around);
  }
  return chosen;
}

// Whether the blend of an edge would run on past the corner where it meets the next one, and beyond the wall of that.
// Alone, it goes on up to a wall that closes in on it. One that bends but slightly may turn away again, and leave the
// line of the edge in the open, before it has come as far as the blend does.
bool runs_past_the_next_wall(COEDGE const* side, VERTEX const* corner, ENTITY_LIST const& blended) {
  bool const ahead = side->end() == corner;
  auto const next = [&](COEDGE const* each) { return ahead ? each->next() : each->previous(); };
  auto const way_to_end = [&](COEDGE const* each) {
    return (ahead ? each->end() : each->start())->position() - corner->position();
  };
  COEDGE const* beyond = next(side);
  if (!is_linear_edge(side->edge()) || !beyond || !blended.contains(beyond->edge())) return false;
  QELunit_vector const onwards = normalise(corner->position() - side->edge()->other_vertex(corner)->position());
  QELvector const first_way = way_to_end(beyond);
  QELunit_vector const inwards = normalise(first_way - dot(first_way, onwards) * onwards);
  double const reach = reach_of_blend(side->edge());
  for (QELvector last_way; beyond && beyond != side; beyond = next(beyond)) {
    QELvector const way = way_to_end(beyond);
    double const distance = dot(way, inwards);
    if (distance >= reach) return false;
    if (distance < -QELresabs) return dot(dot(last_way, inwards) * way - distance * last_way, onwards) > 0.0;
    last_way = way;
  }
  return false;
}

// Nothing is lost there, since the next blend begins at the same corner.
void end_square_before_short_walls(ENTITY_LIST const& blended) {
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    ATTRIB_FFBLEND* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
    if (!blend || has_stop(*blend)) continue;
    ENTITY_LIST const sequence = sequence_of(edge, blended);
    for (blend_end const end : {at_start, at_end}) {
      VERTEX* const corner = end == at_start ? edge->start() : edge->end();
      bool const is_inner = !blended.contains(corner) && is_plain_corner(corner, blend_edge_convexity(edge)) &&
                            std::ranges::none_of(edges_around(corner), [&](EDGE const* next) {
                              return next != edge && sequence.contains(next);
                            });
      bool const runs_on = is_inner && std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
                             return runs_past_the_next_wall(side, corner, blended);
                           });
      if (runs_on) end_square(*blend, end);
    }
  }
}

// Each part that `part_of` finds on a copy of its own. Two that face each other go together first: where a ball has
// just passed the far edge of its face, the one all but touches the neighbours of the other there, and no longer does
// so once they have met.
void blend_apart(BODY* body, ENTITY_LIST const& blended, part_finder part_of, blend_maker const& blend) {
  scoped_entity<LOP_PROTECTED_LIST> const convex(new LOP_PROTECTED_LIST), concave(new LOP_PROTECTED_LIST);
  for (ENTITY* entity : blended) {
    ENTITY_LIST const part = part_of(entity, blended);
    auto const* const edge = static_cast<EDGE const*>(*std::ranges::find_if(part, is_EDGE));
    (blend_edge_convexity(edge) == convex_edge_class ? convex : concave)->add_ent(entity);
  }
  auto const leave_out = [](ENTITY_LIST const& part, ENTITY_LIST others) {
    for (ENTITY const* entity : part) others.remove(entity);
    for (ENTITY* entity : others) lose_attribs<ATTRIB_BLEND>(entity);
    return others;
  };
  auto const blend_first = [&](BODY* copy, ENTITY_LIST const& asked) {
    ENTITY_LIST const part = part_of(asked.first(), asked);
    ENTITY_LIST others = leave_out(part, asked);
    blend(copy, part);
    return others;
  };
  // One copy serves them all. What fails there gets one of its own.
  auto const blend_far_apart = [&](BODY* copy, ENTITY_LIST const& asked) {
    std::vector<ENTITY_LIST> const parts = parts_far_apart(asked, part_of);
    ENTITY_LIST all;
    for (ENTITY_LIST const& part : parts) all.add(part);
    ENTITY_LIST others = leave_out(all, asked);
    blend(copy, parts.front());
    for (ENTITY_LIST const& part : std::span(parts).subspan(1)) {
      if (bulletin_block([&] { blend(copy, part); }).ok()) continue;
      for (ENTITY* entity : part) lose_attribs<ATTRIB_BLEND>(entity);
      others.add(part);
    }
    return others;
  };
  // Which two can be told apart at such a size may depend on what they have met before.
  auto const blend_all = [&](ENTITY_LIST const alike, bool are_convex) {
    if (alike.empty()) return;
    outcome const made = bulletin_block([&] {
      fix_crossing_blends(body, alike, are_convex, [&](BODY* copy, ENTITY_LIST const& asked) {
        ENTITY_LIST const clear = parts_clear_of_each_other(asked, part_of);
        ENTITY_LIST others = leave_out(clear, asked);
        fix_crossing_blends(copy, clear, are_convex, blend_far_apart);
        return others;
      });
    });
    int const code = made.error_number();
    if (code != BOOL_INCONSISTENT_RELATIONS && code != BOOL_INVALID_RESULT) return check_outcome(made);
    fix_crossing_blends(body, alike, are_convex, blend_first);
  };
  std::vector<awaited_entity> later;
  for (ENTITY* entity : concave->list()) later.emplace_back(entity);
  blend_all(convex->list(), true);
  if (std::ranges::any_of(later, &awaited_entity::is_used_up)) bl_sys_error(BL_UNFIN_SHEET);
  blend_all(concave->list(), false);
}

// An upright edge of the other kind ends between two arcs, as between two discs that overlap. If they are all but
// tangent, there is no notch.
bool is_notch_between_arcs(VERTEX const* vertex, ENTITY_LIST const& blended) {
  std::vector<EDGE*> const around = edges_around(vertex);
  return around.size() == 3 && std::ranges::all_of(around, [&](EDGE* edge) {
           if (blended.contains(edge)) return is_ELLIPSE(edge->geometry());
           return is_linear_edge(edge) &&
                  !biparallel(coedge_mid_norm(edge->coedge()), coedge_mid_norm(edge->coedge()->partner()),
                              res_near_tangent.value());
         });
}

// Whether two blends share one face, and a third lies between their other ones, on which the foot of one of these ends,
// as where a drafted boss stands at the side of a plate.
bool is_parted_by_foot(VERTEX const* vertex, EDGE const* edge, ENTITY_LIST const& blended) {
  std::vector<EDGE*> const around = edges_around(vertex);
  auto const others = [&](edge_convexity_class kind) {
    return std::ranges::count_if(
        around, [&](EDGE* other) { return !blended.contains(other) && blend_edge_convexity(other) == kind; });
  };
  auto const is_beside = [&](EDGE const* other) {
    return std::ranges::any_of(faces_of(other), [&](FACE const* face) { return edge->coedge(face) != nullptr; });
  };
  return around.size() == 4 && others(convex_edge_class) == 1 && others(concave_edge_class) == 1 &&
         std::ranges::all_of(around, [&](EDGE* other) {
           bool const is_alike = blend_edge_convexity(other) == blend_edge_convexity(edge);
           return !blended.contains(other) || (is_alike && is_beside(other));
         });
}

// Whether sequences meet, and only in pairs and at such corners, or in patches.
template <class Test>
bool meet_at_corners(ENTITY_LIST const& blended, Test suits) {
  bool any = false;
  ENTITY_LIST sequence;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    if (!sequence.contains(edge)) sequence = sequence_of(edge, blended);
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      if (blended.contains(vertex)) continue;
      std::vector<EDGE*> const around = edges_around(vertex);
      auto const others = std::ranges::count_if(
          around, [&](EDGE* other) { return blended.contains(other) && !sequence.contains(other); });
      if (others > 1 || (others == 1 && !suits(vertex, edge))) return false;
      // Parts of one edge, whose blends do not go on into each other.
      if (others == 1 && around.size() == 2) return false;
      any = any || others == 1;
    }
  }
  return any;
}

struct edge_end {
  EDGE* edge;
  VERTEX* vertex;

  bool operator==(edge_end const&) const = default;
};

struct crossing {
  edge_end one, other;
};

// Of two blends that run into each other on a face before they come to the edge that lies between them, or on that
// edge.
enum class crossing_places { on_faces, anywhere };
template <class Test>
std::optional<crossing> find_crossing(ENTITY_LIST const& blended, crossing_places places, Test suits) {
  // How much of the way from its edge to that point a blend takes up.
  auto const share = [](EDGE const* edge, QELposition const& point) {
    QELposition foot;
    edge->geometry()->equation().point_perp(point, foot);
    return reach_of_blend(edge) / std::max(distance(point, foot), QELresabs);
  };
  auto const find_beside = [&](COEDGE const* side, bool ahead) -> std::optional<crossing> {
    COEDGE const* const between = ahead ? side->next() : side->previous();
    COEDGE const* const beyond = ahead && between ? between->next() : nullptr;
    bool const on_faces = places == crossing_places::on_faces;
    if (!between || (on_faces && !beyond) || blended.contains(between->edge())) return std::nullopt;
    EDGE* const edge = side->edge();
    VERTEX* const near_end = ahead ? between->start() : between->end();
    VERTEX* const far_end = ahead ? between->end() : between->start();
    for (EDGE* other : edges_around(far_end)) {
      if (on_faces && other != beyond->edge()) continue;
      crossing const found{{edge, near_end}, {other, far_end}};
      if (other != edge && blended.contains(other) && other->geometry() && suits(found) &&
          share(edge, far_end->position()) + share(other, near_end->position()) > 1.0)
        return found;
    }
    return std::nullopt;
  };
  for (bool const ahead : {true, false}) {
    for (ENTITY* entity : blended) {
      EDGE* const edge = entity_cast<EDGE>(entity);
      if (!edge || !edge->geometry()) continue;
      for (COEDGE const* side : coedges_of(edge)) {
        if (std::optional<crossing> const found = find_beside(side, ahead)) return found;
      }
    }
  }
  return std::nullopt;
}

// Of a chain that goes right round an outline with a single corner, where it meets itself. None for other chains.
std::vector<edge_end> ends_meeting_each_other(ENTITY_LIST const& blended) {
  std::vector<edge_end> ends;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) return {};
    ENTITY_LIST const sequence = sequence_of(edge, blended);
    for (VERTEX* vertex : {edge->start(), edge->end()}) {
      bool const meets_itself = std::ranges::any_of(
          edges_around(vertex), [&](EDGE* other) { return other != edge && sequence.contains(other); });
      if (meets_itself && !find_next_smooth_edge(edge, /*at_end=*/vertex == edge->end()))
        ends.push_back({edge, vertex});
    }
  }
  return ends.size() == 2 && ends[0].edge != ends[1].edge ? ends : std::vector<edge_end>();
}

// The ends of edges whose blends cross others there, one of each two. All are of one kind.
std::vector<edge_end> ends_that_cross(ENTITY_LIST const& blended) {
  std::vector<edge_end> ends;
  auto const has_stop_there = [](edge_end const& end) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(end.edge);
    return blend && stop_angle_at(*blend, end.vertex == end.edge->start() ? at_start : at_end) > 0.0;
  };
  auto const is_new = [&](crossing const& found) {
    edge_convexity_class const kind = blend_edge_convexity(found.one.edge);
    return blend_edge_convexity(found.other.edge) == kind &&
           (ends.empty() || blend_edge_convexity(ends.front().edge) == kind) &&
           std::ranges::count(ends, found.one) + std::ranges::count(ends, found.other) == 0 &&
           !has_stop_there(found.one) && !has_stop_there(found.other);
  };
  // Where some cross on a face, those at the other ends of their short edges go with them.
  for (crossing_places const places : {crossing_places::on_faces, crossing_places::anywhere}) {
    while (std::optional<crossing> const found = find_crossing(blended, places, is_new)) {
      bool const is_longer = found->one.edge->length() > found->other.edge->length() + QELresabs;
      ends.push_back(is_longer ? found->one : found->other);
    }
    if (!ends.empty()) break;
  }
  return ends;
}

// The blend ends square in the middle of the edge, or is not there at all if both ends are to be left out.
void leave_out(edge_end const& end) {
  ATTRIB_FFBLEND* const blend = find_ffblend_attrib(end.edge);
  if (!blend) return;
  if (has_stop(*blend)) return lose_attribs<ATTRIB_BLEND>(end.edge);
  blend_end const which = end.vertex == end.edge->start() ? at_start : at_end;
  blend->set_setback_at(which, 0.5 * end.edge->length());
  end_square(*blend, which);
}

ENTITY_LIST without(ENTITY_LIST const& blended, ENTITY_LIST const& part) {
  ENTITY_LIST rest = blended;
  for (ENTITY const* entity : part) rest.remove(entity);
  return rest;
}

// Whether a fillet among the first comes to one of the others on a land between them.
bool reach_from_feet(ENTITY_LIST const& joined, ENTITY_LIST const& others) {
  auto const reach = [](EDGE const* foot, EDGE const* other) {
    bool const share_a_face =
        std::ranges::any_of(faces_of(foot), [&](FACE const* face) { return other->coedge(face) != nullptr; });
    double const least = std::min(closest_point_on_edge(other, edge_mid_pos(foot)).distance,
                                  closest_point_on_edge(foot, edge_mid_pos(other)).distance);
    return share_a_face && least < reach_of_blend(foot) + reach_of_blend(other);
  };
  return std::ranges::any_of(joined, [&](ENTITY* entity) {
    EDGE const* const foot = entity_cast<EDGE>(entity);
    return foot && blend_edge_convexity(foot) == concave_edge_class && std::ranges::any_of(others, [&](ENTITY* other) {
             return is_EDGE(other) && reach(foot, static_cast<EDGE const*>(other));
           });
  });
}

// Whether the two edges alone meet at an upright one, between faces at one angle, and turn by a trace there, as where
// an arc is tangent to a line only to within a few decimals. Such blends do have a mitre.
bool meet_almost_smoothly(EDGE const* edge, EDGE const* next, VERTEX const* vertex) {
  auto const angle_between_faces = [&](EDGE const* each) {
    auto const normal_of = [&](COEDGE const* side) {
      return side->start() == vertex ? coedge_start_norm(side) : coedge_end_norm(side);
    };
    return angle_between(normal_of(each->coedge()), normal_of(each->coedge()->partner()));
  };
  return edges_around(vertex).size() == 3 && !biparallel(edge_dir_at(edge, vertex), edge_dir_at(next, vertex)) &&
         std::abs(angle_between_faces(edge) - angle_between_faces(next)) < res_near_tangent.value();
}

// Two sequences that come to the only inner corner of an outline from both sides.
struct lone_corner {
  ENTITY_LIST last;         // One of them.
  ENTITY_LIST with_others;  // Also with those that it meets at its other end.
};

// Blends that are cut off at both ends of a short edge would leave a gap in its middle, so the next one comes along.
void add_beyond_short_edges(ENTITY_LIST& joined, ENTITY_LIST last, ENTITY_LIST const& blended) {
  for (int i = 0; i < blended.count(); ++i) {
    double length = 0.0, reach = 0.0;
    ENTITY* next = nullptr;
    for (EDGE const* edge : last.array<EDGE>()) {
      length += edge->length();
      reach = std::max(reach, reach_of_blend(edge));
      for (VERTEX const* vertex : vertices_of(edge)) {
        for (EDGE* other : edges_around(vertex)) {
          if (blended.contains(other) && !joined.contains(other)) next = other;
        }
      }
    }
    if (!next || length > 2.0 * reach) return;
    last = sequence_of(next, blended);
    joined.add(last);
  }
}

std::optional<lone_corner> find_lone_corner(ENTITY_LIST const& blended) {
  if (!std::ranges::all_of(blended, is_EDGE)) return std::nullopt;
  edge_convexity_class const kind = blend_edge_convexity(static_cast<EDGE*>(blended.first()));
  ENTITY_LIST corners, found;
  for (ENTITY* entity : blended) {
    auto* const edge = static_cast<EDGE*>(entity);
    if (blend_edge_convexity(edge) != kind) return std::nullopt;
    ENTITY_LIST const sequence = sequence_of(edge, blended);
    for (VERTEX* vertex : vertices_of(edge)) {
      bool const meets_another = std::ranges::any_of(
          edges_around(vertex), [&](EDGE const* next) { return blended.contains(next) && !sequence.contains(next); });
      if (!meets_another || !is_plain_corner(vertex, kind)) continue;
      corners.add(vertex);
      found.add(edge);
    }
  }
  if (corners.iteration_count() != 1 || found.iteration_count() != 2) return std::nullopt;

  // The blend next to it is cut off there, so that has to be a sharp corner.
  std::optional<lone_corner> sharpest;
  double least_likeness = 1.0;
  for (ENTITY* entity : found) {
    ENTITY_LIST const sequence = sequence_of(entity, blended);
    for (ENTITY* member : sequence) {
      auto* const edge = static_cast<EDGE*>(member);
      for (VERTEX* vertex : vertices_of(edge)) {
        if (corners.contains(vertex)) continue;
        for (EDGE* next : edges_around(vertex)) {
          if (!blended.contains(next) || sequence.contains(next)) continue;
          double const likeness = std::abs(dot(edge_dir_at(edge, vertex), edge_dir_at(next, vertex)));
          if (likeness >= least_likeness) continue;
          least_likeness = likeness;
          sharpest = {sequence, sequence};
          ENTITY_LIST const beyond = sequence_of(next, blended);
          sharpest->with_others.add(beyond);
          add_beyond_short_edges(sharpest->with_others, beyond, blended);
        }
      }
    }
  }
  bool const is_part = sharpest && sharpest->with_others.iteration_count() < blended.iteration_count();
  return is_part ? sharpest : std::nullopt;
}

}  // namespace

bool meet_in_plain_mitres(ENTITY_LIST const& blended, bool or_in_patches) {
  auto const is_plain_patch = [&](ENTITY* entity) {
    std::vector<EDGE*> const around = edges_around(static_cast<VERTEX const*>(entity));
    return std::ranges::all_of(around, [&](EDGE* edge) {
      return blended.contains(edge) && blend_edge_convexity(edge) == blend_edge_convexity(around.front());
    });
  };
  for (ENTITY* entity : blended) {
    if (!is_EDGE(entity) && !(or_in_patches && is_VERTEX(entity) && is_plain_patch(entity))) return false;
  }
  bool any = false;
  bool const are_alike = meet_at_corners(blended, [&](VERTEX const* vertex, EDGE const* edge) {
    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (is_plain_corner(vertex, kind)) return any = true;
    return std::ranges::none_of(edges_around(vertex), [&](EDGE* other) {
      return blended.contains(other) && blend_edge_convexity(other) != kind;
    });
  });
  return are_alike && any && stretch_of(blended.first(), blended).iteration_count() < blended.iteration_count();
}

ENTITY_LIST joined_to_feet(ENTITY_LIST const& blended) {
  ENTITY_LIST joined;
  for (ENTITY* entity : blended) {
    if (!is_VERTEX(entity) || joined.contains(entity)) continue;
    std::vector<EDGE*> const around = edges_around(static_cast<VERTEX const*>(entity));
    auto const is_of = [](edge_convexity_class kind) {
      return [kind](EDGE const* edge) { return blend_edge_convexity(edge) == kind; };
    };
    auto const rim = std::ranges::find_if(around, is_of(convex_edge_class));
    if (rim == around.end() || !blended.contains(*rim) || std::ranges::none_of(around, is_of(concave_edge_class)))
      continue;
    joined.add(stretch_of(*rim, blended));
  }
  if (joined.empty()) return joined;
  ENTITY_LIST const others = without(blended, joined);
  bool const are_convex = std::ranges::all_of(others, [](ENTITY* entity) {
    return !is_EDGE(entity) || blend_edge_convexity(static_cast<EDGE*>(entity)) == convex_edge_class;
  });
  bool const suit = are_convex && std::ranges::any_of(others, is_EDGE) && !reach_from_feet(joined, others);
  return suit ? joined : ENTITY_LIST();
}

void blend_apart_from_feet(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  ENTITY_LIST const joined = joined_to_feet(blended);
  fix_and_cut(body, joined, without(blended, joined), blend, blend);
}

bool come_back_to_their_corner(ENTITY_LIST const& blended) { return !ends_meeting_each_other(blended).empty(); }

bool can_be_parted_where_they_cross(ENTITY_LIST const& blended) {
  std::vector<edge_end> const ends = ends_that_cross(blended);
  return !ends.empty() && std::ranges::none_of(ends, [](edge_end const& end) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(end.edge);
    return !blend || has_stop(*blend) || end.edge->start() == end.edge->end();
  });
}

bool meet_at_notches(ENTITY_LIST const& blended) {
  return std::ranges::all_of(blended, is_EDGE) && meet_at_corners(blended, [&](VERTEX const* vertex, EDGE const*) {
           return is_notch_between_arcs(vertex, blended);
         });
}

bool have_no_common_curve(ENTITY_LIST const& blended) {
  if (!std::ranges::all_of(blended, is_EDGE)) return false;
  bool any = false;
  bool const suit = meet_at_corners(blended, [&](VERTEX const* vertex, EDGE* edge) {
    bool const goes_on = std::ranges::any_of(edges_around(vertex), [&](EDGE const* next) {
      return next != edge && blended.contains(next) && hardly_bends_into(next, edge, vertex) &&
             !meet_almost_smoothly(edge, next, vertex);
    });
    if (goes_on || is_parted_by_foot(vertex, edge, blended)) return any = true;
    return is_plain_corner(vertex, blend_edge_convexity(edge));
  });
  return suit && any;
}

namespace {

struct joined_feet {
  ENTITY_LIST one, other, rest;
  edge_convexity_class kind;
};

std::optional<joined_feet> find_joined_feet(ENTITY_LIST const& blended) {
  if (!std::ranges::all_of(blended, is_EDGE)) return std::nullopt;
  for (edge_convexity_class const kind : {concave_edge_class, convex_edge_class}) {
    joined_feet found{{}, {}, {}, kind};
    for (EDGE* edge : blended.array<EDGE>()) {
      if (blend_edge_convexity(edge) != kind) {
        found.rest.add(edge);
      } else if (found.one.empty()) {
        found.one = sequence_of(edge, blended);
      } else if (!found.one.contains(edge)) {
        if (found.other.empty()) found.other = sequence_of(edge, blended);
        if (!found.other.contains(edge)) return std::nullopt;
      }
    }
    if (found.rest.empty() || found.other.empty()) continue;
    auto const have_common_end = [](ENTITY_LIST const& some, ENTITY_LIST const& others, auto const& suits) {
      ENTITY_LIST ends;
      for (ENTITY const* edge : some) ends.add(vertices_of(edge));
      return std::ranges::any_of(others, [&](ENTITY const* edge) {
        return std::ranges::any_of(vertices_of(edge),
                                   [&](VERTEX const* end) { return ends.contains(end) && suits(end); });
      });
    };
    auto const any_end = [](VERTEX const*) { return true; };
    auto const is_inner_corner = [&](VERTEX const* end) { return is_plain_corner(end, kind); };
    bool const meet = have_common_end(found.one, found.other, is_inner_corner) &&
                      have_common_end(found.one, found.rest, any_end) &&
                      have_common_end(found.other, found.rest, any_end);
    if (meet) return found;
  }
  return std::nullopt;
}

}  // namespace

bool go_round_from_foot_to_foot(ENTITY_LIST const& blended) { return find_joined_feet(blended).has_value(); }

void blend_foot_by_foot(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  joined_feet const feet = *find_joined_feet(blended);
  (feet.kind == concave_edge_class ? fix_and_unite : fix_and_intersect)(body, without(blended, feet.other),
                                                                        without(blended, feet.one), blend);
}

bool are_plain_networks(ENTITY_LIST const& blended) {
  if (!std::ranges::any_of(blended, is_EDGE)) return false;
  ENTITY_LIST const first = network_of(blended.first(), blended);
  return first.iteration_count() < blended.iteration_count() && std::ranges::all_of(blended, [&](ENTITY* entity) {
           if (!is_EDGE(entity)) return std::ranges::any_of(network_of(entity, blended), is_EDGE);
           edge_convexity_class const kind = blend_edge_convexity(static_cast<EDGE*>(entity));
           ENTITY_LIST const network = network_of(entity, blended);
           return std::ranges::all_of(network, [&](ENTITY* other) {
             return !is_EDGE(other) || blend_edge_convexity(static_cast<EDGE*>(other)) == kind;
           });
         });
}

void blend_stretches_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  end_square_before_short_walls(blended);
  blend_apart(body, blended, stretch_of, blend);
}

bool have_lone_corner(ENTITY_LIST const& blended) { return find_lone_corner(blended).has_value(); }

void blend_round_from_lone_corner(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  end_square_before_short_walls(blended);
  lone_corner const corner = *find_lone_corner(blended);
  bool const are_convex = blend_edge_convexity(static_cast<EDGE*>(blended.first())) == convex_edge_class;
  (are_convex ? fix_and_cut : fix_and_fill)(body, without(blended, corner.last), corner.with_others, blend, blend);
}

namespace {

// The blends end in the middle of these edges, and the other halves are made apart.
void blend_up_to(std::vector<edge_end> const& ends, BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  ENTITY_LIST crossing;
  for (edge_end const& end : ends) crossing.add(end.edge);
  auto const blend_rest = [&](BODY* whole, ENTITY_LIST rest) {
    for (edge_end const& end : ends) leave_out(end);
    for (ENTITY* edge : crossing) {
      if (!find<ATTRIB_BLEND>(edge)) rest.remove(edge);
    }
    blend(whole, rest);
  };
  auto const blend_ends = [&](BODY* copy, ENTITY_LIST const& others) {
    for (edge_end const& end : ends) {
      if (std::ranges::count(ends, end.edge, &edge_end::edge) > 1) continue;
      auto* const edge = static_cast<EDGE*>(others[crossing.lookup(end.edge)]);
      leave_out({edge, end.vertex == end.edge->start() ? edge->end() : edge->start()});
    }
    blend(copy, others);
  };
  bool const are_convex = blend_edge_convexity(ends.front().edge) == convex_edge_class;
  (are_convex ? fix_and_cut : fix_and_fill)(body, blended, crossing, blend_rest, blend_ends);
}

}  // namespace

void blend_up_to_crossings(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  blend_up_to(ends_that_cross(blended), body, blended, blend);
}

void blend_up_to_own_corner(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  blend_up_to(ends_meeting_each_other(blended), body, blended, blend);
}

void blend_sequences_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  blend_apart(body, blended, sequence_of, blend);
}

bool have_outlines_that_touch(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [&](ENTITY* entity) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    bool const touches = edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
                           return next_past_touching_outline(edge, vertex, blended) != nullptr;
                         });
    if (!touches) return false;
    // One outline may touch itself.
    ENTITY_LIST const own = touching_outline_of(edge, blended);
    return std::ranges::any_of(blended, [&](ENTITY* other) { return is_EDGE(other) && !own.contains(other); });
  });
}

void blend_touching_outlines_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  ENTITY_LIST without_patches = blended;
  for (ENTITY* entity : blended) {
    if (!is_EDGE(entity)) continue;
    auto* const edge = static_cast<EDGE*>(entity);
    for (VERTEX* vertex : vertices_of(edge)) {
      if (!blended.contains(vertex) || !next_past_touching_outline(edge, vertex, blended)) continue;
      lose_attribs<ATTRIB_BLEND>(vertex);
      without_patches.remove(vertex);
    }
  }
  blend_apart(body, without_patches, touching_outline_of, blend);
}

void blend_networks_apart(BODY* body, ENTITY_LIST const& blended, blend_maker const& blend) {
  blend_apart(body, blended, network_of, blend);
}

}  // namespace qel
