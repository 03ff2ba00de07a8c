#include "blnd/blend_api/src/split_mouths.hpp"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

bool lie_on_one_curve(EDGE const* edge, EDGE const* other) {
  curve const& path = edge->geometry()->equation();
  return path.type() == other->geometry()->equation().type() &&
         std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
           QELposition const point = edge_param_pos(other, other->param_range().interpolate(share));
           return distance(path.eval_position(path.param(point)), point) < QELresabs;
         });
}

bool is_joint(COEDGE const* side, cut_edges kind) {
  return side->partner() && side->edge()->geometry() &&
         (blend_edge_convexity(side->edge()) == concave_edge_class) == (kind == cut_edges::inner_at_corners);
}

// The rims that follow one another from this one on. More may be a whole side of the body.
std::vector<COEDGE*> rims_from(COEDGE* first) {
  constexpr std::size_t most_rims = 8;
  std::vector<COEDGE*> rims;
  for (COEDGE* rim = first; rims.size() < most_rims; rim = rim->next()) {
    if (blend_edge_convexity(rim->edge()) != convex_edge_class) break;
    rims.push_back(rim);
  }
  return rims;
}

// None if there are too many, or one is no rim.
std::vector<COEDGE*> rims_between(COEDGE* first, COEDGE const* last) {
  std::vector<COEDGE*> rims = rims_from(first);
  auto const end = std::ranges::find(rims, last);
  if (end == rims.end()) return {};
  rims.erase(end + 1, rims.end());
  return rims;
}

// The mouth that cuts an edge in two, behind this piece of that.
std::optional<split_mouth> mouth_behind(COEDGE* piece, cut_edges kind) {
  if (!is_joint(piece, kind)) return std::nullopt;
  COEDGE* const first = piece->next();
  QELunit_vector const way = coedge_end_dir(piece);
  auto const is_next_piece = [&](COEDGE const* after) {
    return after != piece && is_joint(after, kind) && after->partner()->loop() == piece->partner()->loop() &&
           lie_on_one_curve(piece->edge(), after->edge()) &&
           dot(after->start()->position() - piece->end()->position(), way) > 0.0;
  };
  for (COEDGE* last : rims_from(first)) {
    COEDGE const* const after = last->next();
    if (!is_next_piece(after)) continue;
    split_mouth found{rims_between(first, last), rims_between(after->partner()->next(), piece->partner()->previous())};
    if (found.other_part.empty() || found.other_part.front()->edge() == first->edge()) return std::nullopt;
    return found;
  }
  return std::nullopt;
}

std::vector<COEDGE*> edges_to_search(ENTITY_LIST const& blended, cut_edges kind) {
  std::vector<COEDGE*> found;
  for (ENTITY const* entity : blended) {
    if (!is_EDGE(entity)) continue;
    if (kind == cut_edges::outer) {
      for (FACE* face : faces_of(entity)) std::ranges::copy(coedges_of(face), std::back_inserter(found));
      continue;
    }
    for (VERTEX const* corner : vertices_of(entity)) {
      std::vector<EDGE*> const around = edges_around(corner);
      if (std::ranges::count_if(around, [&](EDGE* edge) { return blended.contains(edge); }) < 2) continue;
      for (EDGE* edge : around) {
        if (blended.contains(edge) || blend_edge_convexity(edge) != concave_edge_class) continue;
        for (COEDGE* side : coedges_of(edge)) {
          if (side->start() == corner) found.push_back(side);
        }
      }
    }
  }
  return found;
}

std::vector<split_mouth> split_mouths_beside(ENTITY_LIST const& blended, mouth_test const& test, cut_edges kind) {
  std::vector<split_mouth> found;
  auto const is_known = [&](split_mouth const& mouth) {
    return std::ranges::any_of(found, [&](split_mouth const& each) {
      return mouth.part.front() == each.part.front() || mouth.part.front() == each.other_part.front();
    });
  };
  for (COEDGE* piece : edges_to_search(blended, kind)) {
    std::optional<split_mouth> mouth = mouth_behind(piece, kind);
    if (!mouth || is_known(*mouth)) continue;
    bool const is_at_corner = blend_edge_convexity(piece->edge()) == convex_edge_class;
    mouth->leads_out = holes_stay_open_below_blends() && is_at_corner &&
                       std::ranges::none_of(edges_of(mouth->other_part.front()->loop()->face()),
                                            [&](EDGE* edge) { return blended.contains(edge); });
    // A notch of more edges across a corner of the wall is no hole.
    bool const is_simple = mouth->part.size() == 1 && mouth->other_part.size() == 1;
    bool const is_hole = is_simple || mouth->leads_out || (holes_stay_open_below_blends() && !is_at_corner);
    if (is_hole && test(*mouth)) found.push_back(std::move(*mouth));
  }
  return found;
}

void link(COEDGE* first, COEDGE* second) {
  first->set_next(second);
  second->set_previous(first);
}

void put_in_place_of(std::vector<COEDGE*> const& old, COEDGE* by) {
  LOOP* const loop = old.front()->loop();
  link(old.front()->previous(), by);
  link(by, old.back()->next());
  by->set_owner(loop);
  loop->set_start(by);
}

// Leads the edge on over the mouth, whose two parts then make a ring.
joined_mouth join(split_mouth const& mouth) {
  auto const& [part, other_part, leads_out] = mouth;
  EDGE const* const joint = part.front()->previous()->edge();
  VERTEX *const from = part.front()->start(), *const to = part.back()->end();
  curve const& path = joint->geometry()->equation();
  bool const is_along = dot(path.eval_direction(path.param(from->position())), to->position() - from->position()) > 0.0;
  auto* const bridge = new EDGE(from, to, make_curve(path), is_along ? FORWARD : REVERSED);
  auto *const side = new COEDGE(bridge, FORWARD), *const beyond = new COEDGE(bridge, REVERSED);
  side->set_partner(beyond);
  beyond->set_partner(side);
  bridge->set_coedge(side);
  FACE* const face = part.front()->loop()->face();
  std::unique_ptr<surface> shape = other_part.front()->loop()->face()->geometry()->equation().copy_surf();
  put_in_place_of(part, side);
  put_in_place_of(other_part, beyond);
  link(part.back(), other_part.front());
  link(other_part.back(), part.front());
  auto* const loop = new LOOP(part.front());
  add_loop(face, loop);
  return {loop, std::move(shape), leads_out};
}

// One behind a mouth, between the walls that begin there.
std::optional<split_mouth> find_split_end(LOOP const* mouth) {
  for (COEDGE const* rim : ring_of(mouth->start())) {
    if (!rim->partner()) continue;
    for (COEDGE const* wall_side : coedges_of(rim->partner()->face())) {
      COEDGE const* const other = wall_side->partner();
      if (!other || other->loop() == mouth || blend_edge_convexity(other->edge()) != convex_edge_class ||
          is_hole_loop(other->loop()))
        continue;
      for (cut_edges const kind : {cut_edges::outer, cut_edges::inner_at_corners}) {
        if (std::optional<split_mouth> found = mouth_behind(other->previous(), kind)) return found;
      }
    }
  }
  return std::nullopt;
}

}  // namespace

bool have_split_mouths(ENTITY_LIST const& blended, mouth_test const& test, cut_edges kind) {
  return !split_mouths_beside(blended, test, kind).empty();
}

std::vector<joined_mouth> join_split_mouths(ENTITY_LIST const& blended, mouth_test const& test, cut_edges kind) {
  std::vector<joined_mouth> joined;
  for (split_mouth const& mouth : split_mouths_beside(blended, test, kind)) joined.push_back(join(mouth));
  return joined;
}

bool has_split_end(LOOP const* mouth) { return find_split_end(mouth).has_value(); }

void join_split_ends(LOOP const* mouth) {
  while (std::optional<split_mouth> const end = find_split_end(mouth)) join(*end);
}

}  // namespace qel
