/*
 * Looks among the lost edges for one that belonged to a hollow which the growing convex blends
 * reached from behind its walls. place_of_opened_wall samples each lost edge, and growing_blends
 * tells from which directions the blends arrive at a sample. The directions are then compared with
 * the edge and its two faces: if both faces lead away from the blends, the edge was met first. If
 * the blends run askew to the edge, the corner that they meet first is tested instead, and a face
 * that bulges towards them counts once two of its edges show it.
 */
#include "blnd/blend_stage4/src/opened_walls.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "blnd/blend_stage4/src/places_left.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// About 0.6 degrees. Directions closer than this to square count as leading neither way.
constexpr double askew = 0.01;  // the sine

// A face at a place on an edge that has gone.
struct face_beside {
  FACE const* face;
  QELunit_vector normal;
  QELunit_vector inwards;  // into the face, square to the edge
};

struct place_on_edge {
  EDGE const* edge;
  QELposition point;
  QELunit_vector along;
  std::array<face_beside, 2> faces;
};

// Gives nothing unless exactly two coedges use the edge and both lie on faces with a surface, as
// the tests need a face on either side.
std::optional<place_on_edge> place_at(EDGE const* edge, double share) {
  std::vector<COEDGE*> const coedges = coedges_of(edge);
  if (coedges.size() != 2) return std::nullopt;
  double const t = edge->param_range().interpolate(share);
  place_on_edge place{edge, edge_param_pos(edge, t), edge_param_dir(edge, t), {}};
  for (std::size_t i = 0; i < coedges.size(); ++i) {
    FACE const* const face = coedges[i]->loop() ? coedges[i]->face() : nullptr;
    if (!face || !face->geometry()) return std::nullopt;
    QELunit_vector const normal = sg_get_face_normal(face, place.point);
    // A loop runs with its face on the left as seen from outside, so the normal crossed with the
    // direction of the coedge points into the face. With the normal along z and the coedge along
    // x, the face lies towards y.
    QELunit_vector const along = coedges[i]->sense() == REVERSED ? -place.along : place.along;
    place.faces[i] = {face, normal, normalise(cross(normal, along))};
  }
  return place;
}

// True if either end of the edge lies on a surface that bounds the blend at its end.
bool opens_at_end_of(asked_blend const& asked, EDGE const* edge) {
  return std::ranges::any_of(std::array{edge_start_pos(edge), edge_end_pos(edge)}, [&](QELposition const& end) {
    return std::ranges::any_of(asked.end_surfaces, [&](SURFACE const* surface) {
      return distance(surface->equation().find_foot(end, NULL_REF, {.params = false}).point, end) < QELresfit;
    });
  });
}

// Since the innermost board was opened.
int lumps_added() {
  int count = 0;
  for (ENTITY const* entity : entities_changed_in_board()) {
    // A lump split in two counts two created and one lost, or one where the old lump lives on.
    // Either way the sum is 1.
    if (is_LUMP(entity) && entity->bulletin_type() == CREATE_BULLETIN) ++count;
  }
  for (ENTITY const* entity : entities_lost_in_board()) {
    if (is_LUMP(entity)) --count;
  }
  return count;
}

// The convex blends of a request, as they come to a place when they grow.
class growing_blends {
 public:
  // Keeps pointers into the request, which has to outlive this object. A box is entered for each
  // blend that is kept and for no other, so that an index from the tree is also an index into
  // blends_.
  explicit growing_blends(std::vector<asked_blend> const& request) {
    std::vector<QELbox> boxes;
    for (asked_blend const& asked : request) {
      if (asked.kind == asked_blend::shape::other || !is_convex(asked)) continue;
      double const width = width_at(asked, asked.edge_range.mid_pt());
      if (!std::isfinite(width)) continue;
      blends_.push_back(&asked);
      boxes.push_back(enlarge_box(asked.path->equation().bound(asked.edge_range), width));
    }
    near_ = box_tree(boxes);
  }

  // The directions in which they come there. None if one of them comes from in front of a face, or comes to the mouth
  // of the hollow at its own end.
  std::vector<QELunit_vector> ways_behind(place_on_edge const& place) const {
    // An empty answer may mean that no blend comes here or that one of them rules the place out;
    // the caller treats both alike.
    std::vector<QELunit_vector> ways;
    for (int const i : near_.overlapping(QELbox(place.point, place.point))) {
      std::optional<QELunit_vector> const way = way_to(*blends_[i], place.point);
      if (!way) continue;
      if (std::ranges::any_of(place.faces, [&](auto const& each) { return dot(*way, each.normal) < 0.0; })) return {};
      // Once the body has come apart into more lumps, a hollow at the blend's end is no longer
      // excused.
      if (opens_at_end_of(*blends_[i], place.edge) && !has_fallen_apart_) return {};
      ways.push_back(*way);
    }
    return ways;
  }

 private:
  // None where this one does not come so far, or the point does not lie between its faces.
  static std::optional<QELunit_vector> way_to(asked_blend const& asked, QELposition const& point);

  std::vector<asked_blend const*> blends_;
  box_tree near_;
  bool has_fallen_apart_ = lumps_added() > 0;
};

std::optional<QELunit_vector> growing_blends::way_to(asked_blend const& asked, QELposition const& point) {
  double const t = asked.path->equation().foot_param(point, asked.edge_range.mid_pt());
  if (!(asked.edge_range >> t)) return std::nullopt;
  std::optional<asked_section> const at = section_of(asked, t);
  std::optional<blend_place> const place = at ? place_of(asked, *at) : std::nullopt;
  if (!place) return std::nullopt;
  for (blend_side const side : {left_side, right_side}) {
    surface_foot const foot = foot_on_support(asked, *at, side, point);
    // The point has to lie off both faces by at least the tolerance, on the side to which the
    // normals at the feet point.
    if (dot(point - foot.point, foot.normal) < QELresfit) return std::nullopt;
  }
  if (asked.kind != asked_blend::shape::round) {
    // A flat section advances square to the line between its contacts, and has passed the points
    // that lie short of its middle. With the root at (0, 0) and the middle at (1, 1), it has
    // passed (0.5, 0.5) but not (1.5, 1.5).
    QELunit_vector const across = normalise(place->contacts.right - place->contacts.left);
    QELunit_vector const way = normalise(perpendicular_part(place->middle - at->root, across));
    return dot(place->middle - point, way) > 0.0 ? std::optional(way) : std::nullopt;
  }
  // Of the two balls that touch both faces and the point, the larger has it on the side of the edge.
  double const size = asked.sizes.left;
  // The centre of a ball that touches both faces is the root plus its radius times to_centre.
  // Asking that the point be one radius away gives a * r * r - 2 * b * r + offset.len_sq() = 0.
  // For square faces to_centre is (1, 1) and a is 1; a point at (1, 1) gives b = 2 and r = 2 +
  // sqrt(2), about 3.41, so a ball of 4 has come past it and one of 3 has not.
  QELvector const to_centre = (place->centre - at->root) / size, offset = point - at->root;
  double const a = to_centre.len_sq() - 1.0, b = dot(offset, to_centre), root = b * b - a * offset.len_sq();
  // With a near zero the faces are almost flat to each other and the quadratic loses its leading
  // term. With a negative root no such ball touches the point.
  if (a < QELresnor || root < 0.0) return std::nullopt;
  double const radius = (b + std::sqrt(root)) / a;
  return radius < size ? std::optional(normalise(at->root + radius * to_centre - point)) : std::nullopt;
}

std::vector<EDGE const*> edges_lost_beside(std::vector<asked_blend> const& request) {
  std::vector<CURVE const*> own;
  for (asked_blend const& asked : request) own.push_back(asked.path);
  std::ranges::sort(own);
  std::vector<EDGE const*> edges;
  for (ENTITY const* entity : entities_lost_in_board()) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    // An edge on a path of the request is left out whatever part of the curve it covers;
    // own_geometry also looks at the range.
    if (edge && edge->geometry() && !std::ranges::binary_search(own, edge->geometry())) edges.push_back(edge);
  }
  return edges;
}

// Whether blends that come in these ways meet this end of the edge before anything else of the hollow round it.
bool is_met_first(EDGE const* edge, blend_end end, std::vector<QELunit_vector> const& ways) {
  QELposition const corner = end == at_start ? edge_start_pos(edge) : edge_end_pos(edge);
  auto const leads_on = [&](EDGE const* next) {
    // A closed edge has no corner from which it leads away.
    if (!next || !next->geometry() || next->start() == next->end()) return false;
    bool const starts_there = distance(edge_start_pos(next), corner) < QELresfit;
    if (!starts_there && distance(edge_end_pos(next), corner) >= QELresfit) return false;
    QELunit_vector const forwards = edge_param_dir(next, next->param_range().interpolate(starts_there ? 0.0 : 1.0));
    QELunit_vector const along = starts_there ? forwards : -forwards;
    return std::ranges::all_of(ways, [&](auto const& way) { return dot(way, along) > askew; });
  };
  return leads_on(edge) && std::ranges::all_of(coedges_of(edge), [&](COEDGE const* coedge) {
           // A coedge that runs towards the corner goes on there with its next one; one that
           // starts there is joined by its previous one.
           bool const runs_there = (coedge->sense() == FORWARD) == (end == at_end);
           COEDGE const* const next = runs_there ? coedge->next() : coedge->previous();
           return next && leads_on(next->edge());
         });
}

}  // namespace

std::optional<QELposition> place_of_opened_wall(std::vector<asked_blend> const& request) {
  std::optional<growing_blends> blends;
  // Faces to which they come sooner than to one of their edges.
  std::vector<std::pair<FACE const*, EDGE const*>> bulging;
  for (EDGE const* edge : edges_lost_beside(request)) {
    for (double const share : {0.5, 0.1, 0.9}) {
      std::optional<place_on_edge> const place = place_at(edge, share);
      // Which faces the edge has does not depend on the share, so the other samples would fail as
      // well.
      if (!place) break;
      if (!blends) blends.emplace(request);
      std::vector<QELunit_vector> const ways = blends->ways_behind(*place);
      // A place that is still on the body has not gone. The request is known to have a first blend
      // here, since there are directions.
      if (ways.empty() || is_on_body(request.front().body, place->point, QELresfit)) continue;
      auto const runs_across = [&](auto const& way) { return std::abs(dot(way, place->along)) < askew; };
      if (!std::ranges::all_of(ways, runs_across)) {
        // A blend that moves in the direction of the edge comes to its start first, and one that
        // moves against it to its end.
        blend_end const nearer = dot(ways.front(), place->along) > 0.0 ? at_start : at_end;
        std::optional<place_on_edge> const corner = place_at(edge, nearer == at_start ? 0.0 : 1.0);
        std::vector<QELunit_vector> const ways_there = corner ? blends->ways_behind(*corner) : ways;
        if (corner && !ways_there.empty() && is_met_first(edge, nearer, ways_there)) return corner->point;
        continue;
      }
      auto const all_lead = [&](double sign, face_beside const& each) {
        return std::ranges::all_of(ways, [&](auto const& way) { return sign * dot(way, each.inwards) > askew; });
      };
      auto const& [left, right] = place->faces;
      // Both walls recede from the edge as the blends advance, so the edge itself was the first of
      // the hollow to be met.
      if (all_lead(1.0, left) && all_lead(1.0, right)) return place->point;
      // The hollow may have a round corner.
      for (face_beside const& each : place->faces) {
        // Here the face comes towards the blends from the edge. One such edge proves little, but a
        // second one on the same face shows that the face bulges between them and was met there.
        // The list is kept across all lost edges, and the samples of one edge do not count twice.
        if (!all_lead(-1.0, each)) continue;
        auto const is_opposite = [&](auto const& other) { return other.first == each.face && other.second != edge; };
        if (std::ranges::any_of(bulging, is_opposite)) return place->point;
        bulging.emplace_back(each.face, edge);
      }
    }
  }
  return std::nullopt;
}

}  // namespace qel
