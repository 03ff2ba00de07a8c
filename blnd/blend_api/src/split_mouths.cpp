#include "blnd/blend_api/src/split_mouths.hpp"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <utility>

#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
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

// A piece of an edge that the mouth has cut, in the faces on both sides.
struct cut_piece {
  COEDGE *leaving, *arriving;  // from the mouth, and at it
};
using piece_pair = std::pair<cut_piece, cut_piece>;

// The pieces on both sides of the mouth that make one edge, given its rims all round. None if any has no other piece.
std::vector<piece_pair> pairs_of_pieces(std::vector<COEDGE*> const& rims) {
  std::vector<cut_piece> pieces;
  for (std::size_t i = 0; i < rims.size(); ++i) {
    COEDGE const *const rim = rims[i], *const next = rims[(i + 1) % rims.size()];
    if (rim->next() == next) continue;
    if (rim->next()->edge() != next->previous()->edge() || !rim->next()->edge()->geometry()) return {};
    pieces.push_back({rim->next(), next->previous()});
  }
  std::vector<piece_pair> pairs;
  while (!pieces.empty()) {
    cut_piece const one = pieces.back();
    pieces.pop_back();
    QELposition const here = one.leaving->start()->position();
    auto const faces_it = [&](cut_piece const& other) {
      QELvector const across = other.leaving->start()->position() - here;
      return lie_on_one_curve(one.leaving->edge(), other.leaving->edge()) &&
             dot(coedge_end_dir(one.arriving), across) > 0.0 && dot(coedge_end_dir(other.arriving), across) < 0.0;
    };
    auto const found = std::ranges::find_if(pieces, faces_it);
    if (found == pieces.end()) return {};
    pairs.emplace_back(one, *found);
    pieces.erase(found);
  }
  return pairs;
}

// All round a mouth, from one of its rims on. None if there are too many.
std::vector<COEDGE*> rims_all_round(COEDGE* first) {
  constexpr std::size_t most_rims = 12;
  constexpr int most_walls = 4;  // that meet at a rim
  std::vector<COEDGE*> rims{first};
  while (rims.size() <= most_rims) {
    if (!rims.back()->partner()) return {};
    COEDGE* wall_side = rims.back()->partner()->previous();
    for (int i = 0; blend_edge_convexity(wall_side->edge()) != convex_edge_class; ++i) {
      if (i == most_walls || !wall_side->partner()) return {};
      wall_side = wall_side->partner()->previous();
    }
    COEDGE* const next = wall_side->partner();
    if (next == first) return rims;
    if (!next) return {};
    rims.push_back(next);
  }
  return {};
}

// The mouth behind a piece of a smooth edge, at which a rounded corner begins, if it takes up the whole of that.
std::optional<split_mouth> mouth_round_corner(COEDGE* piece) {
  if (!holes_stay_open_below_blends() || !piece->partner() || !piece->edge()->geometry() ||
      blend_edge_convexity(piece->edge()) != smooth_edge_class ||
      blend_edge_convexity(piece->next()->edge()) != convex_edge_class)
    return std::nullopt;
  std::vector<COEDGE*> const rims = rims_all_round(piece->next());
  std::vector<piece_pair> const pairs = pairs_of_pieces(rims);
  auto const is_smooth = [](piece_pair const& pair) {
    return blend_edge_convexity(pair.first.leaving->edge()) == smooth_edge_class &&
           blend_edge_convexity(pair.second.leaving->edge()) == smooth_edge_class;
  };
  if (pairs.size() < 2 || !std::ranges::all_of(pairs, is_smooth)) return std::nullopt;
  return split_mouth{{rims.front()}, {rims.begin() + 1, rims.end()}};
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
        if (blended.contains(edge) || blend_edge_convexity(edge) == convex_edge_class) continue;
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
      return mouth.part.front() == each.part.front() || std::ranges::count(each.other_part, mouth.part.front()) > 0;
    });
  };
  for (COEDGE* piece : edges_to_search(blended, kind)) {
    std::optional<split_mouth> mouth = mouth_behind(piece, kind);
    if (!mouth) mouth = mouth_round_corner(piece);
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

// Makes the coedges of a ring one loop. They may have come from two faces of one surface. But where a bore ends flush
// with the far side of another, its loops would be changed for two others, and there is no mouth to be led over.
void gather_loop(COEDGE* start) {
  LOOP* const kept = start->previous()->loop();
  if (kept->is_lost()) bl_sys_error(BL_UNFIN_SHEET, start->edge());
  FACE* const face = kept->face();
  for (COEDGE* coedge : ring_of(start)) {
    LOOP* const other = coedge->loop();
    coedge->set_owner(kept);
    if (!other || other == kept || other->is_lost()) continue;
    FACE* const going = other->face();
    remove_loop(other);
    if (going == face) continue;
    for (LOOP* loop : loops_of(going)) {
      extract_loop(loop);
      add_loop(face, loop);
    }
    remove_face(going);
  }
  kept->set_start(start);
}

// Leads the edges on over the mouth, whose parts then make a ring.
joined_mouth join(split_mouth const& mouth) {
  std::vector<COEDGE*> rims = mouth.part;
  rims.insert(rims.end(), mouth.other_part.begin(), mouth.other_part.end());
  std::vector<piece_pair> const pairs = pairs_of_pieces(rims);
  if (pairs.empty()) bl_sys_error(BL_UNFIN_SHEET, rims.front()->edge());
  // Beside a rounded corner, the normals of that would lead astray. But what leads out opens beside the blended edge.
  auto const is_on_plane = [&](COEDGE const* rim) {
    return !mouth.leads_out && is_PLANE(rim->loop()->face()->geometry());
  };
  auto const on_plane = std::ranges::find_if(rims, is_on_plane);
  FACE* const face = (on_plane == rims.end() ? rims.front() : *on_plane)->loop()->face();
  joined_mouth joined{nullptr, {}, mouth.leads_out};
  for (COEDGE const* rim : rims) {
    surface const& shape = rim->loop()->face()->geometry()->equation();
    auto const is_it = [&](surface const& known) { return bl_same_surfs(known, shape); };
    if (!is_it(face->geometry()->equation()) &&
        std::ranges::none_of(joined.other_faces, [&](auto const& known) { return is_it(*known); }))
      joined.other_faces.push_back(shape.copy_surf());
  }
  std::vector<COEDGE*> bridges;
  for (auto const& [one, other] : pairs) {
    EDGE const* const joint = one.leaving->edge();
    VERTEX *const from = one.leaving->start(), *const to = other.leaving->start();
    curve const& path = joint->geometry()->equation();
    bool const is_along =
        dot(path.eval_direction(path.param(from->position())), to->position() - from->position()) > 0.0;
    auto* const bridge = new EDGE(from, to, make_curve(path), is_along ? FORWARD : REVERSED);
    auto *const side = new COEDGE(bridge, FORWARD), *const beyond = new COEDGE(bridge, REVERSED);
    side->set_partner(beyond);
    beyond->set_partner(side);
    bridge->set_coedge(side);
    link(one.arriving, side);
    link(side, other.leaving);
    link(other.arriving, beyond);
    link(beyond, one.leaving);
    bridges.insert(bridges.end(), {side, beyond});
  }
  for (std::size_t i = 0; i < rims.size(); ++i) link(rims[i], rims[(i + 1) % rims.size()]);
  joined.loop = new LOOP(rims.front());
  std::ranges::for_each(bridges, gather_loop);
  // One loop may have fallen in two, as where bores meet in both their mouths.
  for (COEDGE* bridge : bridges) {
    std::vector<COEDGE*> const ring = ring_of(bridge->loop()->start());
    if (std::ranges::find(ring, bridge) == ring.end()) bl_sys_error(BL_UNFIN_SHEET, bridge->edge());
  }
  add_loop(face, joined.loop);
  return joined;
}

// One behind a mouth, between the walls that begin there.
std::optional<split_mouth> find_split_end(LOOP const* mouth, ENTITY_LIST const& blended) {
  for (COEDGE const* rim : ring_of(mouth->start())) {
    if (!rim->partner()) continue;
    for (COEDGE const* wall_side : coedges_of(rim->partner()->face())) {
      COEDGE const* const other = wall_side->partner();
      if (!other || other->loop() == mouth || blend_edge_convexity(other->edge()) != convex_edge_class ||
          is_hole_loop(other->loop()) || blended.contains(other->previous()->edge()))
        continue;
      for (cut_edges const kind : {cut_edges::outer, cut_edges::inner_at_corners}) {
        if (std::optional<split_mouth> found = mouth_behind(other->previous(), kind)) return found;
      }
      if (std::optional<split_mouth> found = mouth_round_corner(other->previous())) return found;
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

bool has_split_end(LOOP const* mouth, ENTITY_LIST const& blended) { return find_split_end(mouth, blended).has_value(); }

std::vector<joined_mouth> join_split_ends(LOOP const* mouth, ENTITY_LIST const& blended) {
  std::vector<joined_mouth> joined;
  while (std::optional<split_mouth> const end = find_split_end(mouth, blended)) joined.push_back(join(*end));
  return joined;
}

}  // namespace qel
