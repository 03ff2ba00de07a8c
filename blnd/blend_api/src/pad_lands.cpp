/*
 * Decides whether a list of straight edges bounds a flat land round a pad whose strips differ in
 * width and are too narrow for the blends, and then makes those blends. The test and the work both
 * start from the same analysis, which pairs each convex rim with the concave foot that faces it
 * and collects the planes where an open land ends. For each pair an endless straight piece is
 * built twice, plain and blended, and the pieces of each kind are intersected. The difference
 * between the two results is what is added to the body and cut off it, so the body's own edges are
 * not blended directly.
 */
#include "blnd/blend_api/src/pad_lands.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// One side of the land, between the side wall of the plate and that of the pad.
struct land_side {
  // Both bound the land: the rim is convex, towards the side wall of the plate, and the foot is
  // concave, towards the wall of the pad.
  EDGE *rim, *foot;
  QELposition place;  // the middle of the rim
  // `inwards` lies in the land and points from the rim to the foot; `up` is the normal of the
  // land. With `place` as origin they span the section in which the pieces are drawn.
  QELunit_vector inwards, up;
  // Measured along `inwards`, and never below QELresabs, as such a side is refused.
  double width;
  QELposition low, high;  // on the far edges of the two walls
  double widest;          // The largest radius: beyond a smooth far edge, its ball would roll on.
};

struct end_plane {
  QELposition place;
  QELunit_vector outwards;
};

struct pad_land {
  std::vector<land_side> sides;
  std::vector<end_plane> ends;
};

// A face that has all the edges must also lie beside the first one, so no other faces are tried.
// Gives null if an edge is curved or has no geometry.
FACE* common_plane(ENTITY_LIST const& edges) {
  auto const has_all = [&](FACE const* face) {
    return is_PLANE(face->geometry()) && std::ranges::all_of(edges.array<EDGE>(), [&](EDGE const* edge) {
             return edge->geometry() && is_linear_edge(edge) && edge->coedge(face);
           });
  };
  for (FACE* face : faces_of(edges.first())) {
    if (has_all(face)) return face;
  }
  return nullptr;
}

// Normal times direction points into the face of the coedge: with the normal (0, 0, 1) and the
// direction (1, 0, 0) it is (0, 1, 0).
QELunit_vector inwards_from(COEDGE const* coedge) {
  return normalise(cross(coedge_mid_norm(coedge), coedge_mid_dir(coedge)));
}

VERTEX* shared_vertex(EDGE const* one, EDGE const* other) {
  for (VERTEX* vertex : vertices_of(one)) {
    if (vertex == other->start() || vertex == other->end()) return vertex;
  }
  return nullptr;
}

// A point on the edge at which the plain wall beside the coedge ends.
std::optional<QELposition> far_end_of_wall(COEDGE const* coedge) {
  COEDGE const* const own = coedge->partner();
  // A wall with more than one loop, such as one with a hole in it, is refused, because the
  // straight piece could not stand for it.
  COEDGE const* const far = own && loops_of(own->face()).size() == 1 ? edge_opposite(own) : nullptr;
  return far ? std::optional(coedge_mid_pos(far)) : std::nullopt;
}

// How wide a round on that wall may be.
double room_on_wall(COEDGE const* coedge, QELposition const& far, QELunit_vector const& up) {
  // Goes through the partner and its opposite unchecked, so it may only be called once
  // far_end_of_wall has found a point for the same coedge.
  return bl_edge_mid_smooth(edge_opposite(coedge->partner())->edge())
             ? std::abs(dot(far - edge_mid_pos(coedge->edge()), up))
             : std::numeric_limits<double>::infinity();
}

// Finds the foot that faces the rim. The first one that does so decides: if it lies behind the
// rim, or one of the walls has no plain far end, there is no side.
std::optional<land_side> side_from(EDGE* rim, FACE const* land, ENTITY_LIST const& edges) {
  COEDGE const* const own = rim->coedge(land);
  QELunit_vector const inwards = inwards_from(own);
  for (EDGE* foot : edges.array<EDGE>()) {
    COEDGE const* const facing = foot->coedge(land);
    // Seen from the foot, the land lies the other way, so its inward direction has to be opposite
    // to that of the rim: (-1, 0, 0) for (1, 0, 0).
    if (blend_edge_convexity(foot) != concave_edge_class || dot(inwards_from(facing), inwards) > QELresnor - 1.0)
      continue;
    double const width = dot(edge_mid_pos(foot) - edge_mid_pos(rim), inwards);
    std::optional<QELposition> const low = far_end_of_wall(own), high = far_end_of_wall(facing);
    if (width < QELresabs || !low || !high) return std::nullopt;
    QELunit_vector const up = coedge_mid_norm(own);
    double const widest = std::min(room_on_wall(own, *low, up), room_on_wall(facing, *high, up));
    return land_side{rim, foot, edge_mid_pos(rim), inwards, up, width, *low, *high, widest};
  }
  return std::nullopt;
}

// Heights are compared along the normal of the first side, so there must be at least one. Pieces
// of unlike height would cut each other off above or below when they are intersected.
bool have_level_walls(std::vector<land_side> const& sides) {
  land_side const& first = sides.front();
  return std::ranges::all_of(sides, [&](land_side const& side) {
    return std::abs(dot(side.low - first.low, first.up)) < QELresabs &&
           std::abs(dot(side.high - first.high, first.up)) < QELresabs;
  });
}

// Whether nothing of the land lies behind a side, and nothing of the pad before it.
bool are_convex(std::vector<land_side> const& sides) {
  // The pieces are intersected, which can only give a convex pad on a convex plate. So every rim
  // must lie at or beyond the line of each rim, and every foot at or beyond the line of each foot.
  return std::ranges::all_of(sides, [&](land_side const& side) {
    return std::ranges::all_of(sides, [&](land_side const& other) {
      auto const is_beyond = [&](double depth) {
        return [&side, depth](VERTEX const* vertex) {
          return dot(vertex->position() - side.place, side.inwards) > depth - QELresabs;
        };
      };
      return std::ranges::all_of(vertices_of(other.rim), is_beyond(0.0)) &&
             std::ranges::all_of(vertices_of(other.foot), is_beyond(side.width));
    });
  });
}

std::optional<pad_land> land_round_pad(ENTITY_LIST const& edges) {
  FACE* const face = edges.count() < 4 ? nullptr : common_plane(edges);
  if (!face) return std::nullopt;
  pad_land land;
  for (EDGE* edge : edges.array<EDGE>()) {
    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (kind == concave_edge_class) continue;
    std::optional<land_side> const side =
        kind == convex_edge_class ? side_from(edge, face, edges) : std::optional<land_side>();
    if (!side) return std::nullopt;
    land.sides.push_back(*side);
  }
  // As many feet as rims, which also makes sure that there are at least two sides before the other
  // tests look at the first.
  if (2 * std::ssize(land.sides) != edges.count() || !have_level_walls(land.sides) || !are_convex(land.sides))
    return std::nullopt;
  // All sides meet in corners. What else bounds the land ends it at a plane.
  int corners = 0;
  for (std::size_t i = 0; i < land.sides.size(); ++i) {
    for (std::size_t j = 0; j < i; ++j) {
      bool const rims_meet = shared_vertex(land.sides[i].rim, land.sides[j].rim);
      // Two rims that meet need feet that meet as well, and the other way round; otherwise the
      // strips would not turn the corner together.
      if (rims_meet != (shared_vertex(land.sides[i].foot, land.sides[j].foot) != nullptr)) return std::nullopt;
      corners += rims_meet;
    }
  }
  for (COEDGE const* coedge : coedges_of(face)) {
    if (edges.contains(coedge->edge())) continue;
    FACE const* const beyond = face_across(coedge);
    auto const ends_here = [&](land_side const& side) {
      return shared_vertex(coedge->edge(), side.rim) && shared_vertex(coedge->edge(), side.foot);
    };
    // An edge that was not asked for is allowed only as the short end of a strip, from its rim to
    // its foot, with a plane beyond it.
    if (!beyond || !is_PLANE(beyond->geometry()) || std::ranges::none_of(land.sides, ends_here)) return std::nullopt;
    land.ends.push_back({coedge_mid_pos(coedge), coedge_mid_norm(coedge->partner())});
  }
  // Closed or open, the sides must form one chain. Four sides all round have 4 corners and no
  // ends; three sides have 2 corners and 2 ends, and 2 + 2 / 2 is 3 again.
  if (corners + std::ssize(land.ends) / 2 != std::ssize(land.sides)) return std::nullopt;
  return land;
}

using side_blender = std::function<void(ENTITY_LIST const& edges)>;

// One side as if it went on straight.
class straight_side {
 public:
  straight_side(land_side const& side, double far, BODY const* body)
      : side_(side), far_(far), body_(body), low_(at(side.low)), high_(at(side.high)) {}

  // The outline goes along the bottom, up at the far side, back over the top and down the wall of
  // the pad to the foot, then along the land to the rim at the origin.
  BODY* make() const { return extrude({{low_}, {{far_, low_.b}}, {{far_, high_.b}}, {high_}, {foot()}, {{0.0, 0.0}}}); }

  BODY* make_with_foot_first(side_blender const& blend) const {
    BODY* const whole = make();
    EDGE* const rim = edge_where(whole, [&](EDGE const* edge) { return same_point(edge_mid_pos(edge), side_.place); });
    blend({foot_of(whole), rim});
    return whole;
  }

  // The rim's round takes no notice of the pad, which cuts it off.
  BODY* make_with_rim_first(side_blender const& blend) const {
    // Just the plate, without the pad, so that the rim's round may reach farther in than the foot.
    BODY* const plate = extrude({{low_}, {{far_, low_.b}}, {{far_, 0.0}}, {{0.0, 0.0}}});
    blend({edge_where(plate, [&](EDGE const* edge) { return same_point(edge_mid_pos(edge), side_.place); })});
    // The wall of the pad is carried on down to the bottom of the plate at the same slope, to fill
    // what the round took away under the pad. With a width of 3, a top at (4, 10) and a bottom at
    // -5, the lean is 0.1 and the wall ends at 2.5.
    double const lean = (high_.a - side_.width) / high_.b;
    profile_point const below{side_.width + lean * low_.b, low_.b};
    check_outcome(api_unite(extrude({{below}, {{far_, low_.b}}, {{far_, high_.b}}, {high_}}), plate));
    blend({foot_of(plate)});
    return plate;
  }

 private:
  profile_point foot() const { return {side_.width, 0.0}; }
  profile_point at(QELposition const& point) const {
    return {dot(point - side_.place, side_.inwards), dot(point - side_.place, side_.up)};
  }

  BODY* extrude(profile const& outline) const {
    // The same length to both sides of the origin, which puts the middle of the rim at `place`.
    // The rim is found again by that point.
    BODY* const solid = make_prism(outline, -far_, far_);
    move_body(solid, coordinate_transf(side_.place, side_.inwards, side_.up));
    place_like(solid, body_);
    return solid;
  }

  template <class Test>
  static EDGE* edge_where(BODY const* body, Test is_sought) {
    std::vector<EDGE*> const edges = edges_of(body);
    auto const found = std::ranges::find_if(edges, is_sought);
    if (found == edges.end()) bl_sys_error(BL_UNFIN_SHEET);
    return *found;
  }
  static EDGE* foot_of(BODY const* body) {
    return edge_where(body, [](EDGE const* edge) { return blend_edge_convexity(edge) == concave_edge_class; });
  }

  // Held by reference, so the land must outlive this object. It also has to stay ahead of `low_`
  // and `high_`, whose initialisers read it.
  land_side const& side_;
  double far_;
  BODY const* body_;
  profile_point low_, high_;
};

// In the lengths of the body, which may be scaled.
double radius_in_body(ENTITY_LIST const& edges, double radius) {
  // With a scaling of 2, a radius of 6 is 3 in the lengths in which the widths are measured.
  return radius / get_owner_transf(edges.first()).scaling();
}

void unite_or_cut(BODY* piece, BODY* body, bool add) {
  // A piece without a lump means that there is nothing to add or to cut, and it is only deleted.
  if (!piece->lump()) return delete_body(piece);
  check_outcome(add ? api_unite(piece, body) : api_subtract(piece, body));
}

}  // namespace

bool lie_round_unlike_lands(ENTITY_LIST const& edges, double radius) {
  if (!sides_of_a_land_may_be_made_apart()) return false;
  std::optional<pad_land> const land = land_round_pad(edges);
  if (!land) return false;
  double const own = radius_in_body(edges, radius);
  auto const [narrowest, widest] = std::ranges::minmax(land->sides, {}, &land_side::width);
  // Widths of 4 and 6 with a radius of 2.5 qualify, as 5 is more than 4. With a radius of 2 the
  // blends just have room, and the usual way is left to deal with them.
  return widest.width > narrowest.width + QELresabs && 2.0 * own > narrowest.width + QELresabs &&
         std::ranges::all_of(land->sides, [&](land_side const& side) { return own < side.widest + QELresabs; });
}

// Needs edges for which lie_round_unlike_lands holds, as the land is taken without a check. The
// first edge of the list tells whether rims or feet are blended first.
void round_sides_apart(ENTITY_LIST const& edges, double radius,
                       std::function<void(ENTITY_LIST const& edges)> const& blend) {
  pad_land const land = *land_round_pad(edges);
  BODY* const body = get_owning_body(edges.first());
  bool const rims_first = blend_edge_convexity(static_cast<EDGE*>(edges.first())) == convex_edge_class;
  double far = 0.0;
  for (EDGE const* edge : edges.array<EDGE>())
    far = std::max(far, 4.0 * (distance(edge->start_pos(), land.sides.front().place) + radius_in_body(edges, radius)));
  BODY *before = nullptr, *after = nullptr;
  auto const keep_common = [](BODY* piece, BODY*& all) {
    // The first piece becomes the common solid itself; each later one cuts it down.
    all ? check_outcome(api_intersect(piece, all)) : void(all = piece);
  };
  for (land_side const& side : land.sides) {
    straight_side const straight(side, far, body);
    keep_common(straight.make(), before);
    keep_common(rims_first ? straight.make_with_rim_first(blend) : straight.make_with_foot_first(blend), after);
  }
  for (end_plane const& end : land.ends) {
    // Both solids end at the same planes, or the difference between them would run on beyond the
    // land.
    keep_common(make_space_before(end.place, -end.outwards, body), before);
    keep_common(make_space_before(end.place, -end.outwards, body), after);
  }
  BODY* const added = copy_body_from_body(after);
  // Copies are used here, because the next step still needs both solids whole. What the blended
  // solid has more than the plain one is the filling at the feet.
  check_outcome(api_subtract(copy_body_from_body(before), added));
  // What is left of the plain solid is the material that the rounds take off the rims.
  check_outcome(api_subtract(after, before));
  unite_or_cut(added, body, true);
  unite_or_cut(before, body, false);
}

}  // namespace qel
