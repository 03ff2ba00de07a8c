/*
 * Finds holes or bosses within reach of blended edges, takes them out of the body and later tells
 * whether the blends have broken their walls. The search starts at a loop that looks like a mouth
 * and spreads over adjacent faces until it meets other mouths. All holes are collected before the
 * first is filled, and the places of each are copied as curves and points before its faces are
 * deleted. Those copies are what reject_broken_walls tests against the blended body, while the
 * holes are still filled. The same `convex` must go through all steps: true stands for holes,
 * false for bosses, and it turns round which side of the surface counts as taken away.
 */
#include "blnd/blend_api/src/filled_holes.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// Its rim may be rounded already.
bool is_mouth(LOOP const* loop, bool convex) {
  // The kind is read at the middle of each edge, and a single edge of another kind, or one that is
  // not manifold, is enough to rule the loop out.
  auto const is_rim = [&](COEDGE const* coedge) {
    bl_ed_convexity const kind = bl_edge_mid_convex(coedge->edge());
    return is_manifold(coedge) && (convex ? is_convex_kind(kind) : is_concave_kind(kind));
  };
  return is_hole_loop(loop) && std::ranges::all_of(ring_of(loop->start()), is_rim);
}

// However the body lies, which boxes would not tell.
bool comes_near(LOOP const* loop, EDGE const* blended, double reach) {
  constexpr int samples = 8;
  for (COEDGE const* rim : ring_of(loop->start())) {
    // An edge without a curve has no places to sample.
    if (!rim->edge()->geometry()) continue;
    for (int i = 0; i < samples; ++i) {
      QELposition const point = edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(1.0 * i / samples));
      if (closest_point_on_edge(blended, point).distance < reach) return true;
    }
  }
  return false;
}

// No mouth lies in the floor.
std::optional<hole> hole_up_to_mouths(LOOP* mouth, FACE const* floor, bool convex, ENTITY_LIST const& blended,
                                      ENTITY_LIST const& across_edges = {}) {
  constexpr int most_faces = 12;  // More may be a whole side of the body.
  // The mouth counts as known from the start, so that the walk does not climb back out through it
  // when it comes round the wall's own loops.
  hole found{{}, {mouth}};
  auto const cross = [&](LOOP const* loop) {
    for (COEDGE const* coedge : ring_of(loop->start())) {
      // A failure here ends the whole search and not just this branch, as a hole can be taken away
      // only as a whole.
      if (!is_manifold(coedge) || !is_free_of(blended, coedge)) return false;
      LOOP* const beyond = coedge->partner()->loop();
      if (found.faces.contains(beyond->face()) || std::ranges::count(found.mouths, beyond) > 0) continue;
      // A mouth in the floor is deliberately passed over, so that the floor itself joins the faces
      // and the walk goes on into the wider bore.
      if (beyond->face() != floor && (across_edges.contains(beyond) || is_mouth(beyond, convex))) {
        found.mouths.push_back(beyond);
      } else {
        found.faces.add(beyond->face());
      }
    }
    // Twelve faces still pass, and a thirteenth makes the search give up. The count is taken after
    // each loop, which bounds the walk on a large body.
    return found.faces.count() <= most_faces;
  };
  if (!cross(mouth)) return std::nullopt;
  // `cross` adds to the very list that is walked here, so faces found on the way get their turn
  // too, until no new ones come.
  for (ENTITY const* face : found.faces) {
    if (!std::ranges::all_of(loops_of(face), cross)) return std::nullopt;
  }
  // Bores may also cross in a ring, or only in part.
  std::erase_if(found.mouths, [&](LOOP const* each) { return found.faces.contains(each->face()); });
  // Without a mouth in a face that stays, nothing would be left to close over the gap.
  if (found.mouths.empty()) return std::nullopt;
  return found;
}

// A bore may end in the floor of a wider one, and is a part of that. From the mouth of the wider one, all is found at
// once.
std::optional<hole> whole_hole_behind(LOOP* mouth, bool convex, ENTITY_LIST const& blended) {
  // Take a through bore that starts in the floor of a wider one, with each wall a single face.
  // From the rim in the floor only the narrow wall is found, one face. From the far mouth, with
  // that floor given, the walk gets the narrow wall, the floor and the wide wall, three faces, and
  // so that result is returned.
  std::optional<hole> found = hole_behind(mouth, convex, blended);
  if (!found || found->mouths.size() < 2) return found;
  for (LOOP const* at_floor : found->mouths) {
    // Any mouth but the one at the supposed floor will do to start from: the second for the first,
    // and the first for all others.
    LOOP* const other = found->mouths[at_floor == found->mouths.front() ? 1 : 0];
    std::optional<hole> whole = hole_up_to_mouths(other, at_floor->face(), convex, blended);
    if (whole && whole->faces.count() > found->faces.count()) return whole;
  }
  return found;
}

// Each edge has those that are in the way of its own convexity, if none is given.
std::vector<hole> holes_near(ENTITY_LIST const& blended, std::optional<bool> of_convexity = std::nullopt) {
  std::vector<hole> found;
  ENTITY_LIST edges;
  for (ENTITY* entity : blended) edges.add(entity_cast<EDGE>(entity));
  double const reach = farthest_reach(blended);
  // An infinite reach gives no region to search, so no hole is reported.
  if (!std::isfinite(reach)) return found;
  ENTITY_LIST known;
  for (EDGE* edge : edges.array<EDGE>()) {
    bool const convex = of_convexity.value_or(bl_edge_mid_cvx(edge));
    QELbox const region = enlarge_box(get_edge_box(edge), reach);
    for (FACE const* face : faces_near(get_owning_body(edge), region, 0.0)) {
      for (LOOP* loop : loops_of(face)) {
        // The cheap tests come first. A loop already in `known` belongs to a hole found before,
        // perhaps from another edge.
        if (known.contains(loop) || !(get_loop_box(loop) && region) || !is_mouth(loop, convex)) continue;
        std::optional<hole> behind =
            comes_near(loop, edge, reach) ? whole_hole_behind(loop, convex, blended) : std::nullopt;
        if (!behind) continue;
        // Both the mouths and the loops inside are marked. Otherwise a through hole would be found
        // again from its other end, and its faces would be deleted twice.
        for (LOOP* mouth : behind->mouths) known.add(mouth);
        for (ENTITY const* wall : behind->faces) {
          for (LOOP* inside : loops_of(wall)) known.add(inside);
        }
        found.push_back(std::move(*behind));
      }
    }
  }
  return found;
}

// These are curves of their own, cut to the range of each edge, because the edges go when the hole
// is filled.
std::vector<std::unique_ptr<curve>> paths_of(std::vector<EDGE*> const& edges) {
  std::vector<std::unique_ptr<curve>> paths;
  for (EDGE const* edge : edges) {
    if (edge->geometry()) paths.push_back(edge->geometry()->equation().subset(edge->curve_range()));
  }
  return paths;
}

// Must run before fill_hole, while the loops and faces in `each` still exist. An edge of a rim is
// kept out of `inside`, though the walls share it.
filled_hole places_in(hole const& each) {
  filled_hole places;
  ENTITY_LIST rims;
  for (LOOP const* mouth : each.mouths) {
    places.rims.push_back(paths_of(edges_of(mouth)));
    std::vector<QELposition>& at_mouth = places.at_mouths.emplace_back();
    for (COEDGE const* coedge : ring_of(mouth->start())) {
      EDGE* const rim = coedge->edge();
      rims.add(rim);
      for (double const share : {0.0, 0.25, 0.5, 0.75})
        at_mouth.push_back(edge_param_pos(rim, rim->param_range().interpolate(share)));
    }
  }
  ENTITY_LIST inside;
  for (FACE const* face : each.faces.array<FACE>()) {
    for (EDGE* edge : edges_of(face)) {
      if (!rims.contains(edge)) inside.add(edge);
    }
  }
  places.inside = paths_of(inside.array<EDGE>());
  return places;
}

QELposition nearest_on(std::vector<std::unique_ptr<curve>> const& paths, QELposition const& place) {
  QELposition nearest;
  double least = std::numeric_limits<double>::infinity();
  for (std::unique_ptr<curve> const& path : paths) {
    QELinterval const range = path->param_range();
    // The foot on the whole curve may lie beyond the piece that the edge used, so it is clamped to
    // the range.
    QELposition const foot = path->eval_position(range.clamp(path->foot_param(place, range.mid_pt())));
    if (distance(foot, place) >= least) continue;
    nearest = foot;
    least = distance(foot, place);
  }
  return nearest;
}

// Places along a path, and the last one before each change between what is gone and what is left.
template <class Test>
std::vector<QELposition> places_gone(curve const& path, Test const& is_gone) {
  // That makes 17 places, and ten halvings narrow each change down to 1/16384 of the range.
  constexpr int stretches = 16, halvings = 10;  // A blend may break into the bottom of a hole along a part of its rim.
  std::vector<QELposition> gone;
  QELinterval const range = path.param_range();
  bool was_gone = false;
  for (int i = 0; i <= stretches; ++i) {
    double const share = 1.0 * i / stretches;
    QELposition const place = path.eval_position(range.interpolate(share));
    bool const is_gone_here = is_gone(place);
    if (is_gone_here) gone.push_back(place);
    if (i > 0 && is_gone_here != was_gone) {
      double const before = 1.0 * (i - 1) / stretches;
      // `within` stays on the side that is gone and `beyond` on the side that is left, whichever
      // way the path runs. So the place added after the halvings is gone as well.
      double within = is_gone_here ? share : before, beyond = is_gone_here ? before : share;
      for (int step = 0; step < halvings; ++step) {
        double const middle = 0.5 * (within + beyond);
        (is_gone(path.eval_position(range.interpolate(middle))) ? within : beyond) = middle;
      }
      gone.push_back(path.eval_position(range.interpolate(within)));
    }
    was_gone = is_gone_here;
  }
  return gone;
}

// Whether all is gone between a place and the rim. Below a countersink, the nearest place on that may be left.
template <class Test>
bool leads_to_rim(QELposition const& place, std::vector<std::unique_ptr<curve>> const& rim, Test const& is_gone) {
  constexpr int stretches = 8;
  // This first test looks at the rim alone. If it fails, nine places on each path are tried, and
  // on the straight line to one of them all four samples must be gone.
  if (is_gone(nearest_on(rim, place))) return true;
  return std::ranges::any_of(rim, [&](std::unique_ptr<curve> const& path) {
    for (int i = 0; i <= stretches; ++i) {
      QELposition const end = path->eval_position(path->param_range().interpolate(1.0 * i / stretches));
      auto const is_gone_at = [&](double share) { return is_gone(interpolate(share, place, end)); };
      if (std::ranges::all_of(std::array{1.0, 0.75, 0.5, 0.25}, is_gone_at)) return true;
    }
    return false;
  });
}

// Needs at least one point. Offsets from the first are averaged: for 12, 10, 8 and 10 along an
// axis they are 0, -2, -4 and -2, their mean is -2, and the middle is 10.
QELposition middle_of(std::vector<QELposition> const& points) {
  QELvector sum;
  for (QELposition const& point : points) sum += point - points.front();
  return points.front() + sum / static_cast<double>(points.size());
}

// A convex blend removes material, so what it took lies outside the body. A concave one adds
// material, so what it covered lies inside.
point_containment beyond_surface(bool convex) { return convex ? point_outside : point_inside; }

}  // namespace

double farthest_reach(ENTITY_LIST const& blended) {
  double farthest = 0.0;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    double const reach = reach_of_blend(edge);
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(edge);
    // An infinite reach is passed over for constant rounds and chamfers only. Reaches of 2, 3 and
    // infinity give 3 if the last is a constant round, but infinity if it is of another kind.
    if (std::isfinite(reach) || !(is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend)))
      farthest = std::max(farthest, reach);
  }
  return farthest > 0.0 ? farthest : std::numeric_limits<double>::infinity();
}

bool is_free_of(ENTITY_LIST const& blended, COEDGE const* coedge) {
  // The start vertex is enough, since callers go round whole rings, where every vertex is the
  // start of some coedge.
  return !blended.contains(coedge->edge()) && !blended.contains(coedge->start()) &&
         !find<ATT_BL_INST>(coedge->edge()) && !find<ATT_BL_INST>(coedge->face());
}

std::optional<hole> hole_behind(LOOP* mouth, bool convex, ENTITY_LIST const& blended, ENTITY_LIST const& across_edges) {
  return hole_up_to_mouths(mouth, nullptr, convex, blended, across_edges);
}

// The mouths lie in faces that stay, so their loops have to be deleted separately. Afterwards the
// pointers in `gone` must not be used.
void fill_hole(hole const& gone) {
  for (FACE* face : gone.faces.array<FACE>()) delete_face(face);
  for (LOOP* mouth : gone.mouths) delete_loop(mouth);
}

bool holes_are_near(ENTITY_LIST const& blended) { return !holes_near(blended).empty(); }
bool drilled_holes_are_near(ENTITY_LIST const& blended) { return !holes_near(blended, /*of_convexity=*/true).empty(); }

std::vector<filled_hole> fill_holes_near(ENTITY_LIST const& blended, bool convex) {
  std::vector<filled_hole> filled;
  for (hole const& each : holes_near(blended, convex)) {
    filled.push_back(places_in(each));
    fill_hole(each);
  }
  if (filled.empty()) return filled;
  // Made once all holes are filled, so that each is judged against the closed body. The top edge
  // of a pin 5 above the face around its bore is then outside and raises the error, while one sunk
  // below that face is inside and passes.
  solid_classifier const whole(faces_of(get_owning_body(blended.first())));
  for (filled_hole const& each : filled) {
    auto const reject_outside = [&](std::vector<QELposition> const& places) {
      for (QELposition const& place : places) {
        if (whole.classify(place) == beyond_surface(convex)) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, place);
      }
    };
    std::ranges::for_each(each.at_mouths, reject_outside);
    for (std::unique_ptr<curve> const& path : each.inside)
      reject_outside(
          {path->eval_position(path->param_range().start_pt()), path->eval_position(path->param_range().mid_pt())});
  }
  return filled;
}

void reject_broken_walls(std::vector<filled_hole> const& filled, BODY const* blended, bool convex) {
  if (filled.empty()) return;
  solid_classifier const left(faces_of(blended));
  auto const is_gone = [&](QELposition const& place) { return left.classify(place) == beyond_surface(convex); };
  for (filled_hole const& each : filled) {
    for (std::vector<QELposition> const& at_mouth : each.at_mouths) {
      QELposition const centre = middle_of(at_mouth);
      // The blend has taken the whole rim but left the middle, where there is only filling.
      if (std::ranges::all_of(at_mouth, is_gone) && !is_gone(centre))
        bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, centre);
    }
    // What is gone from the rim down may be.
    for (std::unique_ptr<curve> const& path : each.inside) {
      // If the bottom edge of a bore is gone while material is left on every way up to a rim, the
      // blend came through the wall.
      for (QELposition const& place : places_gone(*path, is_gone)) {
        auto const is_open_to = [&](auto const& rim) { return leads_to_rim(place, rim, is_gone); };
        if (std::ranges::none_of(each.rims, is_open_to)) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, place);
      }
    }
  }
}

}  // namespace qel
