#include "blnd/blend_api/src/notched_edges.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/edge_track.hpp"
#include "blnd/blend_api/src/side_of_wall.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Whichever way an edge runs, and however far.
bool is_the_same_all_along(ATTRIB_FFBLEND const* blend) {
  auto const stops = [&](blend_end end) { return blend->end_data(end).stop_angle != 0.0; };
  return (is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend)) && join_up(blend, blend, /*opposed=*/true) &&
         !stops(at_start) && !stops(at_end);
}

struct piece {
  edge_track::part place;
  EDGE* edge;
};

// Between two marked pieces that follow each other on their track: a hole, or something that stands there.
struct notch {
  edge_track along;
  edge_track::part place, with_pieces;
  double reach;
  ATTRIB_FFBLEND const* blend;
  std::array<EDGE*, 2> pieces;
  std::vector<QELposition> outline;  // points of its rims in the two faces, within reach of the blend
  std::vector<FACE const*> walls;    // beyond those
  std::vector<FACE const*> ends;     // Walls into which a rib leads, such as that of a shaft. The faces end there.
  bool is_hole = false, is_standing = false;
  bool is_filleted_into_end = false;  // A rib that cannot be taken away without the fillets beside it.
  bool is_blended = false;            // Then its own blends must meet those of the pieces,
  bool meets_blend = false;           // unless they are too far away.

  void add_rims(piece const& before, piece const& after) {
    for (COEDGE const* side : coedges_of(before.edge)) {
      if (add_rim(side, before, after)) continue;
      // The face ends at the notch, and another one begins beyond it.
      add_side(side, place.from);
      for (COEDGE const* far : coedges_of(after.edge)) {
        if (bl_same_surfs(far->face()->geometry()->equation(), side->face()->geometry()->equation()))
          add_side(far, place.to);
      }
    }
  }

 private:
  bool leads_on_by_next(COEDGE const* side, double end) const {
    QELposition const there = side->end()->position();
    double const off = std::fabs(along.place_of(there) - end);
    return along.is_circle() ? std::fabs(std::remainder(off, 2.0 * QEL_PI)) < QELresnor : off < QELresabs;
  }
  void add_side(COEDGE const* piece, double end) {
    bool const by_next = leads_on_by_next(piece, end);
    COEDGE const* const side = by_next ? piece->next() : piece->previous();
    add_rim_part(side);
    COEDGE const* const beyond = by_next ? side->next() : side->previous();
    note_fillet(side, beyond);
    if (leads_into_wall(side, beyond)) add_end(beyond);
  }

  // Which way the boundary of the face turns from one of its parts to the next. Positive where the face ends.
  static double turn_between(COEDGE const* one, COEDGE const* other) {
    COEDGE const *const first = one->next() == other ? one : other, *const second = first->next();
    return dot(cross(coedge_end_dir(first), coedge_start_dir(second)),
               sg_get_face_normal(second->face(), second->start()->position()));
  }
  bool stands(COEDGE const* rim) const {
    return along.is_convex() && blend_edge_convexity(rim->edge()) == concave_edge_class;
  }

  // Whether the face ends at the second part of its boundary, and does not go on behind what stands at the first one.
  bool leads_into_wall(COEDGE const* side, COEDGE const* beyond) const {
    return stands(side) && stands(beyond) && turn_between(side, beyond) > QELresnor;
  }
  void note_fillet(COEDGE const* side, COEDGE const* beyond) {
    if (!stands(side) || !stands(beyond) || std::fabs(turn_between(side, beyond)) > QELresnor) return;
    QELvector const bend = cross(coedge_start_dir(beyond), coedge_end_dir(beyond));
    bool const is_near = std::ranges::any_of(vertices_of(beyond->edge()), [&](VERTEX const* end) {
      return along.distance_to(end->position(), place) < reach;
    });
    if (is_near && dot(bend, sg_get_face_normal(beyond->face(), beyond->end()->position())) > QELresnor)
      is_filleted_into_end = true;
  }
  void add_end(COEDGE const* rim) {
    FACE const* const end = rim->partner()->face();
    if (std::ranges::count(ends, end) == 0) ends.push_back(end);
  }

  // The boundary of a face may lead from one piece to the other by way of an edge that lies far from both.
  bool may_meet_blend_of(EDGE const* rim) const {
    double const gap = reach + reach_of_blend(rim);
    return !std::isfinite(gap) ||
           !std::ranges::all_of(pieces, [&](EDGE const* piece) { return plainly_further_apart(rim, piece, gap); });
  }

  void note_blend_of(COEDGE const* rim) {
    if (!find<ATTRIB_BLEND>(rim->edge())) return;
    is_blended = true;
    meets_blend = meets_blend || may_meet_blend_of(rim->edge());
  }

  void add_rim_part(COEDGE const* rim) {
    if (!rim->edge()->geometry() || !rim->partner()) return;
    note_blend_of(rim);
    bool is_near = false;
    auto const look_at = [&](double share) {
      QELposition const point = edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(share));
      // What stands flush with a face goes on in that beyond the edge, and is not in the way there.
      double const depth = along.depth_in_faces(point);
      if (along.distance_to(point, place) > reach || depth < -QELresabs) return;
      outline.push_back(point);
      is_near = is_near || depth > QELresabs;
    };
    std::ranges::for_each(std::array{0.0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 1.0}, look_at);
    // A blend may be narrower than these steps are long.
    if (double const close = 0.5 * reach / rim->edge()->length(); !is_near && close < 0.1)
      std::ranges::for_each(std::array{close, 1.0 - close}, look_at);
    if (!is_near) return;
    (blend_edge_convexity(rim->edge()) == convex_edge_class ? is_hole : is_standing) = true;
    if (std::ranges::count(walls, rim->partner()->face()) == 0) walls.push_back(rim->partner()->face());
  }

  // False unless the face's boundary leads from one piece to the other.
  bool add_rim(COEDGE const* side, piece const& before, piece const& after) {
    constexpr int most_parts = 12;
    bool const by_next = leads_on_by_next(side, place.from);
    std::vector<COEDGE const*> rim;
    for (COEDGE const* each = side;;) {
      each = by_next ? each->next() : each->previous();
      if (each->edge() == after.edge) break;
      if (each->edge() == before.edge || static_cast<int>(rim.size()) == most_parts) return false;
      rim.push_back(each);
    }
    bool is_at_end = false;
    for (std::size_t i = 0; i < rim.size(); ++i) {
      if (i > 0) note_fillet(rim[i - 1], rim[i]);
      if (i > 0 && leads_into_wall(rim[i - 1], rim[i])) {
        add_end(is_at_end ? rim[i - 1] : rim[i]);
        is_at_end = !is_at_end;
      }
      is_at_end ? note_blend_of(rim[i]) : add_rim_part(rim[i]);
    }
    return true;
  }
};

struct edge_on_track {
  EDGE* edge;
  edge_track track;
};

std::vector<edge_on_track> tracks_in(BODY const* body) {
  std::vector<edge_on_track> tracks;
  for (EDGE* edge : edges_of(body)) {
    if (std::optional<edge_track> const own = edge_track::of(edge)) tracks.push_back({edge, *own});
  }
  return tracks;
}

std::vector<notch> notches_on(edge_track const& along, EDGE const* blended, std::vector<edge_on_track> const& all) {
  constexpr double widest = 2.0 / 3.0 * QEL_PI;
  std::vector<piece> pieces;
  for (auto const& [edge, own] : all) {
    if (own.is_same_as(along)) pieces.push_back({along.part_along(edge), edge});
  }
  std::ranges::sort(pieces, {}, [](piece const& each) { return each.place.from; });
  if (along.is_circle()) {
    pieces.push_back(pieces.front());
    pieces.back().place.from += 2.0 * QEL_PI;
    pieces.back().place.to += 2.0 * QEL_PI;
  }
  ATTRIB_FFBLEND const* const own = find_ffblend_attrib(blended);
  auto const is_alike = [&](piece const& each) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(each.edge);
    return blend && is_the_same_all_along(blend) && join_up(own, blend, /*opposed=*/false);
  };
  std::vector<notch> found;
  for (std::size_t i = 0; i + 1 < pieces.size(); ++i) {
    piece const &before = pieces[i], &after = pieces[i + 1];
    edge_track::part const between{before.place.to, after.place.from};
    double const width = between.to - between.from;
    if (width < QELresabs || (along.is_circle() && width > widest) || !is_alike(before) || !is_alike(after)) continue;
    edge_track::part const with_pieces{before.place.from, after.place.to};
    notch each{along, between, with_pieces, reach_of_blend(blended), own, {before.edge, after.edge}, {}, {}, {}};
    each.add_rims(before, after);
    if (!each.is_filleted_into_end) found.push_back(std::move(each));
  }
  return found;
}

std::vector<notch> notches_beside(ENTITY_LIST const& blended) {
  std::vector<notch> found;
  std::vector<edge_track> known;
  std::vector<edge_on_track> all;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    ATTRIB_FFBLEND const* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
    std::optional<edge_track> const along = blend && is_the_same_all_along(blend) ? edge_track::of(edge) : std::nullopt;
    if (!along || std::ranges::any_of(known, [&](edge_track const& other) { return other.is_same_as(*along); }))
      continue;
    if (all.empty()) all = tracks_in(get_owning_body(edge));
    known.push_back(*along);
    std::ranges::copy(notches_on(*along, edge, all), std::back_inserter(found));
  }
  return found;
}

// The pieces may belong to several networks.
void mark_pieces(std::vector<notch> const& notches, BODY const* copy) {
  for (EDGE* edge : edges_of(copy)) {
    std::optional<edge_track> const own = find_ffblend_attrib(edge) ? std::nullopt : edge_track::of(edge);
    auto const is_along = [&](notch const& each) {
      return own && own->is_same_as(each.along) &&
             each.along.holds(each.with_pieces, each.along.place_of(coedge_mid_pos(edge->coedge())));
    };
    auto const found = std::ranges::find_if(notches, is_along);
    if (found != notches.end()) found->blend->copy()->move(edge);
  }
}

// What is between the walls of a notch, if these are extended.
struct walled_space {
  BODY* body;
  std::vector<plane> ends;  // of the surroundings
};

walled_space space_between_walls(notch const& each, double beside = 0.0) {
  BODY* const space = each.along.make_surroundings(each.place, each.outline, each.reach, beside);
  std::vector<plane> ends;
  for (FACE const* face : faces_of(space)) {
    // A wall that leads straight inwards ends where it is nearest to the centre of a circle.
    plane const& side = as<plane>(face->geometry()->equation());
    bool const is_at_centre =
        each.along.is_circle() && std::fabs(dot(each.along.root() - side.root_point, side.normal)) < QELresabs;
    auto const leans = [&](FACE const* wall) {
      return is_PLANE(wall->geometry()) &&
             std::fabs(dot(as<plane>(wall->geometry()->equation()).normal, side.normal)) > QELresnor;
    };
    if (!is_at_centre || std::ranges::any_of(each.walls, leans)) ends.push_back(side);
  }
  double const extent = get_entity_box(space).diagonal();
  for (FACE const* wall : each.walls) {
    side_of_wall const side(wall, each.is_hole, each.outline.front(), extent);
    for (QELposition const& point : each.outline) {
      if (!side.holds(point)) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, point);
    }
    side.cut(space);
  }
  return {space, ends};
}

// A wall that leans may not lead through all that the blend has changed there. Nothing tells where that ends, then.
void reject_ends_without_wall(walled_space const& space, BODY const* change) {
  for (FACE const* face : faces_of(change)) {
    if (!is_PLANE(face->geometry())) continue;
    plane const& cut = as<plane>(face->geometry()->equation());
    for (plane const& end : space.ends) {
      if (biparallel(cut.normal, end.normal, QELresnor) &&
          std::fabs(dot(cut.root_point - end.root_point, end.normal)) < QELresabs)
        bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, cut.root_point);
    }
  }
}

bool is_plane_or_round(FACE const* face) {
  surface const& shape = face->geometry()->equation();
  return SUR_is_plane(shape) || (SUR_is_cone(shape) && as<cone>(shape).circular());
}

// A blend may reach as far as the other end of a hole, and rests on the edge there: on that of the face at which the
// body ends, or on the foot of the blended wall, or of a hub, on a land through which the hole leads on.
void fit_to_far_ends(notch const& each, BODY* patch) {
  double const extent = get_entity_box(patch).diagonal();
  QELposition const at_edge = *std::ranges::min_element(
      each.outline, {}, [&](QELposition const& point) { return each.along.distance_to(point, each.place); });
  ENTITY_LIST known;
  for (FACE const* wall : each.walls) {
    for (COEDGE const* rim : coedges_of(wall)) {
      FACE* const end = rim->partner() ? rim->partner()->face() : nullptr;
      if (!end || known.contains(end) || std::ranges::count(each.walls, end) > 0 || !is_plane_or_round(end) ||
          blend_edge_convexity(rim->edge()) != convex_edge_class)
        continue;
      known.add(end);
      QELposition const at_end = end->geometry()->equation().find_foot(at_edge).point;
      double const height = dot(at_edge - at_end, sg_get_face_normal(end, at_end));
      side_of_wall const below(end, /*is_clear=*/false, at_edge, extent);
      if (height < -QELresabs && height > -extent) below.cut(patch);
      if (each.along.is_convex() && height > QELresabs && height < each.reach) {
        BODY* const plug = space_between_walls(each).body;
        below.cut(plug);
        // The end may lie behind a step of one blended face. Then nothing of it stands out of the other.
        for (FACE const* face : faces_of(each.pieces.front())) {
          side_of_wall const behind(face, /*is_clear=*/false, at_edge, extent);
          auto const holds_rim_at = [&](QELposition const& point) { return behind.holds(point); };
          if (std::ranges::all_of(
                  std::array{rim->edge()->start_pos(), edge_mid_pos(rim->edge()), rim->edge()->end_pos()},
                  holds_rim_at))
            behind.cut(plug);
        }
        check_outcome(api_unite(plug, patch));
      }
    }
  }
}

// The patch of a hole may not stand out of the body beside that, nor may the patch of a key cut anything else.
BODY* make_patch(notch const& each, BODY* body) {
  BODY* const patch = each.along.make_patch(each.place, each.outline, each.reach, each.is_hole);
  if (each.is_hole) fit_to_far_ends(each, patch);
  for (FACE const* end : each.ends)
    side_of_wall(end, /*is_clear=*/true, each.outline.front(), get_entity_box(patch).diagonal()).cut(patch);
  BODY* const space = space_between_walls(each).body;
  place_like(patch, body);
  place_like(space, body);
  BODY* const spill = copy_without_marks(patch);
  check_outcome(api_subtract(space, spill));
  if (spill->lump())
    check_outcome(each.is_hole ? api_subtract(copy_without_marks(body), spill)
                               : api_intersect(copy_without_marks(body), spill));
  spill->lump() ? check_outcome(api_subtract(spill, patch)) : delete_body(spill);
  return patch;
}

// Places on the rims of the holes that have cut an edge. These may have other mouths.
std::vector<QELposition> places_on_rims(std::vector<notch> const& notches) {
  constexpr std::size_t most_walls = 12;  // More may be a whole side of the body.
  std::vector<QELposition> places;
  for (notch const& each : notches) {
    if (!each.is_hole) continue;
    std::vector<FACE const*> walls = each.walls;
    for (std::size_t i = 0; i < walls.size() && walls.size() <= most_walls; ++i) {
      for (COEDGE const* rim : coedges_of(walls[i])) {
        if (!rim->partner() || !rim->edge()->geometry()) continue;
        FACE const* const beyond = rim->partner()->face();
        if (blend_edge_convexity(rim->edge()) == convex_edge_class) {
          places.push_back(edge_mid_pos(rim->edge()));
        } else if (std::ranges::count(walls, beyond) == 0) {
          walls.push_back(beyond);
        }
      }
    }
  }
  return places;
}

// Low ones go on behind the blend, whatever else is blended far from there.
bool can_all_be_passed(std::vector<notch> const& notches, bool are_low) {
  auto const can_be_passed = [&](notch const& each) {
    return std::isfinite(each.reach) && each.is_hole != each.is_standing &&
           !(are_low ? each.meets_blend : each.is_blended) &&
           each.along.is_convex() == notches.front().along.is_convex();
  };
  return !notches.empty() && std::ranges::all_of(notches, can_be_passed);
}

}  // namespace

bool edges_are_notched(ENTITY_LIST const& blended) {
  return can_all_be_passed(notches_beside(blended), end_at_thin_lugs(blended) || pass_over_low_holes(blended));
}

ENTITY_LIST pieces_to_blend_past_notches(ENTITY_LIST const& blended) {
  ENTITY_LIST pieces;
  if (!end_at_thin_lugs(blended) && !pass_over_low_holes(blended)) return pieces;
  std::vector<notch> const notches = notches_beside(blended);
  if (!can_all_be_passed(notches, /*are_low=*/true)) return pieces;
  for (notch const& each : notches) {
    for (EDGE* piece : each.pieces) pieces.add(piece);
  }
  return pieces;
}

bool end_at_thin_lugs(ENTITY_LIST const& blended) {
  auto const ends_at_thin_lug = [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    ATTRIB_FFBLEND const* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
    if (!blend || !blend->convex() || edge->start() == edge->end()) return false;
    return std::ranges::any_of(std::array{edge->start(), edge->end()}, [&](VERTEX const* vertex) {
      return std::ranges::any_of(edges_around(vertex), [&](EDGE const* wing) {
        return wing != edge && blend_edge_convexity(wing) == concave_edge_class &&
               wing->length() < reach_of_blend(edge) && !wall_bends_beyond(wing, vertex, edge);
      });
    });
  };
  return std::ranges::any_of(blended, ends_at_thin_lug);
}

bool pass_over_low_holes(ENTITY_LIST const& blended) {
  constexpr int most_parts = 12;
  auto const leads_over_hole = [&](COEDGE const* side) {
    std::vector<EDGE const*> rims;
    COEDGE const* each = side->next();
    for (; !blended.contains(each->edge()); each = each->next()) {
      if (blend_edge_convexity(each->edge()) != convex_edge_class || static_cast<int>(rims.size()) == most_parts)
        return false;
      rims.push_back(each->edge());
    }
    if (rims.empty() || each->edge() == side->edge()) return false;
    std::optional<edge_track> const along = edge_track::of(side->edge()), beyond = edge_track::of(each->edge());
    double const reach = reach_of_blend(side->edge());
    return along && beyond && along->is_same_as(*beyond) && std::ranges::all_of(rims, [&](EDGE const* rim) {
             return std::ranges::all_of(std::array{0.0, 0.25, 0.5, 0.75, 1.0}, [&](double share) {
               return along->depth_in_faces(edge_param_pos(rim, rim->param_range().interpolate(share))) < reach;
             });
           });
  };
  return std::ranges::any_of(blended, [&](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && edge->start() != edge->end() && blend_edge_convexity(edge) == concave_edge_class &&
           std::ranges::any_of(coedges_of(edge), leads_over_hole);
  });
}

void blend_notched_edges(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  std::vector<notch> const notches = notches_beside(blended);
  bool const are_convex = notches.front().along.is_convex();
  ends_left_filled const ends(are_convex ? std::vector<QELposition>() : places_on_rims(notches));
  auto const make_whole = [&](BODY* copy) {
    for (notch const& each : notches) {
      BODY* const patch = make_patch(each, copy);
      check_outcome(each.is_hole ? api_unite(patch, copy) : api_subtract(patch, copy));
    }
    mark_pieces(notches, copy);
  };
  auto const trim = [&](BODY* change) {
    for (notch const& each : notches) {
      if (each.is_hole == are_convex) continue;
      auto const cut = [&](double beside) {
        walled_space const space = space_between_walls(each, beside);
        place_like(space.body, body);
        check_outcome(api_subtract(space.body, change));
        reject_ends_without_wall(space, change);
      };
      // The walls may lead away at a slant.
      if (!bulletin_block([&] { cut(0.0); }).ok()) cut(each.reach);
    }
  };
  bool const are_mixed = std::ranges::any_of(blended, [](ENTITY const* entity) {
    return is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE const*>(entity)) == convex_edge_class;
  });
  if (are_convex) {
    fix_on_reshaped_copy(body, blended, blend, make_whole, trim);
  } else {
    (are_mixed ? change_on_reshaped_copy : fill_on_reshaped_copy)(body, blended, blend, make_whole, trim);
  }
}

}  // namespace qel
