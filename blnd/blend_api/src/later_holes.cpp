/*
 * Makes blends that run into holes or bosses by filling the holes or taking the bosses off on a
 * copy of the body and blending the edges there. One group of functions tells from the blended
 * edges whether such a case is there, the other does the work. In each of the latter the callbacks
 * share `filled` by reference, and in two of them also `plugs` and `mouths`, from which
 * `drill_through` then works. The reshaping callback sets these and the blending one checks its
 * result against `filled`, so the reshaping has to run first.
 */
#include "blnd/blend_api/src/later_holes.hpp"

#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/covered_mouths.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/lengthened_holes.hpp"
#include "blnd/blend_api/src/parting_lines.hpp"
#include "blnd/blend_api/src/redrilled_holes.hpp"
#include "blnd/blend_api/src/split_mouths.hpp"
#include "blnd/blend_api/src/straight_walls.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

// Which faces have holes drilled into them, or bosses on them. A face may have many loops, and many blended edges that
// ask.
class drilled_faces {
 public:
  // Convex rims make this look for holes, concave ones for bosses.
  explicit drilled_faces(edge_convexity_class rims = convex_edge_class) : rims_(rims) {}

  // The answer is kept, so the loops of a face are gone through once however many edges ask.
  // Nothing clears it, so it holds only while the faces keep their loops.
  bool contains(FACE* face) {
    int const known = asked_.lookup(face);
    if (known >= 0) return drilled_[known];
    asked_.add(face);
    // With fewer than two loops there is no inner one. The answer is stored all the same, as the
    // face is in `asked_` already.
    if (!face->loop() || !face->loop()->next()) return drilled_.emplace_back(false);
    auto const is_drilled = [&](LOOP const* loop) {
      auto const is_rim = [&](COEDGE const* each) { return blend_edge_convexity(each->edge()) == rims_; };
      // One edge of the wanted convexity is enough, so a mouth whose other edges are smooth still
      // counts.
      return std::ranges::any_of(ring_of(loop->start()), is_rim) && is_hole_loop(loop);
    };
    drilled_.push_back(std::ranges::any_of(loops_of(face), is_drilled));
    return drilled_.back();
  }

  // For a caller that then looks for a hole near one place, which is quick where a plane has many loops.
  bool may_contain(FACE* face) { return many_loops_of(face) || contains(face); }

 private:
  edge_convexity_class rims_;
  // The place of a face here is the index of its answer in `drilled_`, so the two must grow
  // together.
  ENTITY_LIST asked_;
  std::vector<bool> drilled_;
};

// Whether both are circles round one axis. The ball comes to the rim all round at once then, and rests on it.
bool go_round_together(EDGE const* edge, std::vector<COEDGE*> const& rims) {
  // Null for an edge without geometry and for an ellipse that is not circular. Otherwise this
  // points into the curve of the edge itself.
  auto const circle_of = [](EDGE const* each) {
    curve const* const path = each->geometry() ? &each->geometry()->equation() : nullptr;
    return path && is_ellipse(path) && as<ellipse>(*path).circular() ? &as<ellipse>(*path) : nullptr;
  };
  ellipse const *const own = circle_of(edge), *const rim = circle_of(rims.front()->edge());
  // The cross product with the unit normal gives the distance between the axes. With the normal
  // along z, centres at (0, 0, 0) and (0, 0, 5) give 0, while (0, 0, 0) and (3, 0, 5) give 3. So
  // heights and radii may differ, but an open arc does not count.
  return own && rim && rims.size() == 1 && edge->start() == edge->end() && biparallel(own->normal, rim->normal) &&
         cross(rim->centre - own->centre, own->normal).len() < QELresabs;
}

// Whether a countersunk hole lies in part under the blend of the edge. A cap would go on up its slope, through the
// blend.
bool reaches_a_sunk_hole(EDGE* edge) {
  double const reach = reach_of_blend(edge);
  // Without a finite reach there is no box to search in, and the blend counts as reaching no hole.
  if (!std::isfinite(reach)) return false;
  QELbox const region = enlarge_box(get_edge_box(edge), reach);
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    FACE const* const land = side->face();
    // The wall of a straight hole has a normal at right angles to that of the land, so it is no
    // slope. That of a countersink leans, by 45 degrees for a cone of 90.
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

// The rim of a round hole that touches a blended edge, in whose vertex there it starts and ends.
EDGE* rim_touching(VERTEX const* corner) {
  // The rim is closed, but on one side it still shares its loop with other edges. Once it has been
  // parted, each of its coedges is a loop by itself, and it no longer fits.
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
  // The vertex may have pointed to the rim, which is about to leave it. The neighbour has to end
  // here, too.
  corner->set_edge(neighbour);
  rim->set_start(own);
  rim->set_end(own);
  own->set_edge(rim);
  for (COEDGE* side : coedges_of(rim)) {
    // On the wall of the hole the coedge may be alone in its loop already.
    if (side->next() == side) continue;
    LOOP* const shared = side->loop();
    // In a ring of a, rim and b, this leads a on to b. It has to come before the coedge is closed
    // on itself, as its own links are what finds the two. The loop may have started at the rim, so
    // it now starts at b.
    side->previous()->set_next(side->next());
    side->next()->set_previous(side->previous());
    shared->set_start(side->next());
    side->set_next(side);
    side->set_previous(side);
    add_loop(shared->face(), new LOOP(side));
  }
}

// Several holes may touch one corner, so the search goes on until none is left. It ends because
// each rim that is parted moves to a vertex of its own.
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
  // A plane is kept if all points of at least one mouth lie in it to within QELresabs.
  for (FACE const* face : faces_of(plugs)) {
    if (!is_PLANE(face->geometry())) continue;
    auto const& own = as<plane>(face->geometry()->equation());
    auto const opens_in_it = [&](filled_hole const& each) {
      return std::ranges::any_of(each.at_mouths, [&](auto const& mouth) { return has(own, mouth); });
    };
    if (std::ranges::any_of(filled, opens_in_it)) mouths.push_back(own);
  }
  // Each mouth needs one of these planes. One that is not flat, or to which no flat face of the
  // plugs belongs, raises at its first point.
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
  // The loop below takes both ends of the curve, so it tests 17 places: with i = 4 a quarter of
  // the way along, with i = 16 the end.
  constexpr int samples = 16;
  solid_classifier const left(faces_of(blended));
  for (filled_hole const& each : filled) {
    auto const is_buried = [&](std::unique_ptr<curve> const& rim) {
      for (int i = 0; i <= samples; ++i) {
        // A single place that is still there is enough to keep the hole or boss.
        if (left.classify(rim->eval_position(rim->param_range().interpolate(1.0 * i / samples))) != gone) return false;
      }
      return true;
    };
    // A hole with a second rim still leads out there, so only those with one are tested.
    if (each.rims.size() == 1 && std::ranges::all_of(each.rims.front(), is_buried))
      bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, each.at_mouths.front().front());
  }
}

// Edges and reach are worked out once and held by the test itself, so the list need not outlive
// this call. Either part of a mouth may be the one that is reached.
mouth_test reached_by(ENTITY_LIST const& blended) {
  return [edges = edges_in(blended), reach = farthest_reach(blended)](split_mouth const& mouth) {
    auto const is_reached = [&](COEDGE const* rim) { return comes_under(rim->edge(), edges, reach); };
    return std::isfinite(reach) &&
           (std::ranges::any_of(mouth.part, is_reached) || std::ranges::any_of(mouth.other_part, is_reached));
  };
}

// What a bored boss stands on stays under all of it.
void fill_bores(BODY* bosses, mouth_surfaces const& feet) {
  // Finds the feet by their planes, so `feet` has to be filled in before.
  for (FACE* foot : faces_of(bosses)) {
    if (!feet.contain(foot)) continue;
    for (LOOP* loop : loops_of(foot)) {
      if (!is_hole_loop(loop)) continue;
      std::optional<hole> const bore = hole_behind(loop, /*convex=*/true, {});
      // A bore that cannot be closed raises, as the boss would otherwise keep an opening in its
      // foot.
      if (!bore) bl_sys_error(BL_UNFIN_SHEET, foot);
      fill_hole(*bore);
    }
  }
}

}  // namespace

// The quick question about the faces comes first, and its answers are shared by all the edges, so
// that the search for slopes is made only beside faces that may be drilled.
bool reach_sunk_holes(ENTITY_LIST const& blended) {
  drilled_faces drilled;
  return std::ranges::any_of(edges_in(blended), [&](EDGE* edge) {
    return blend_edge_convexity(edge) == concave_edge_class &&
           std::ranges::any_of(faces_of(edge), [&](FACE* land) { return drilled.may_contain(land); }) &&
           reaches_a_sunk_hole(edge);
  });
}

// A rim found here is one that `part_holes_from` would give a vertex of its own.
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
    // Corners are then gone through only if a face beside the edge may have a hole.
    std::erase_if(lands, [&](FACE* land) { return !drilled.may_contain(land); });
    return !lands.empty() && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* corner) {
      return std::ranges::any_of(edges_around(corner), [&](EDGE* other) {
        if (other == edge || !blended.contains(other)) return false;
        bool const is_mixed = blend_edge_convexity(other) == convex_edge_class;
        return std::ranges::any_of(lands, [&](FACE const* land) {
          // Blends of one convexity are tested by where they meet. A fillet and a round are tested
          // by the place at which they part, which is looked for on planes only, and where there
          // is none the answer is no.
          if (!is_mixed) return meet_in_a_hole(land, corner, edge, other);
          if (!is_PLANE(land->geometry())) return false;
          std::optional<QELposition> const place = parting_place(land, corner, edge, other);
          return place && lies_in_hole(*place, land);
        });
      });
    });
  });
}

void blend_before_drilling(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  double const reach = farthest_reach(blended);
  // Copied before anything is filled, as the plugs are found by comparing the filled copy with
  // this one.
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
        // Rims that hang on a corner of the blended edges get loops of their own first, so that
        // they can be filled like other holes.
        part_holes_from(marked);
        filled = fill_holes_near(marked, /*convex=*/true);
        plugs = plugs_between(copy, drilled);
        mouths.planes = mouths_of(filled, plugs);
      },
      [&](BODY* added) { drill_through(std::exchange(plugs, nullptr), mouths, 2.0 * reach, body, added); });
  // The last callback takes the plugs over and leaves null here. They are still held only if it
  // has not run.
  if (plugs) delete_body(plugs);
}

bool corners_lie_above_holes(ENTITY_LIST const& blended) {
  // The test is built when a mouth is asked about, so the reach is not worked out where there is
  // none.
  auto const is_reached = [&](split_mouth const& mouth) { return reached_by(blended)(mouth); };
  return have_split_mouths(blended, is_reached, cut_edges::inner_at_corners);
}

bool come_over_corner_mouths(ENTITY_LIST const& blended) {
  auto const is_reached = [&](split_mouth const& mouth) {
    // Counts only if the edge that comes before this part of the mouth in its loop is smooth.
    return blend_edge_convexity(mouth.part.front()->previous()->edge()) == smooth_edge_class &&
           covered_by(blended, covered_mouths::partly)(mouth);
  };
  return have_split_mouths(blended, is_reached, cut_edges::inner_at_corners);
}

void blend_above_holes(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<filled_hole> filled;
  fix_on_reshaped_copy(
      body, blended,
      [&](BODY* copy, ENTITY_LIST const& marked) {
        blend(copy, marked);
        reject_broken_walls(filled, copy, /*convex=*/true);
      },
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        // Joined before the filling, which then meets whole mouths instead of their parts.
        for (joined_mouth const& each : join_split_mouths(marked, reached_by(marked), cut_edges::inner_at_corners))
          join_split_ends(each.loop, marked);
        filled = fill_holes_near(marked, /*convex=*/true);
      });
}

bool round_corners_lie_under_bosses(ENTITY_LIST const& blended) {
  drilled_faces built_on(concave_edge_class);
  std::vector<EDGE*> const edges = edges_in(blended);
  auto const meet_below_one = [&](EDGE const* edge, VERTEX const* corner, EDGE const* other) {
    // Where both edges are straight, the corner between them is not a round one.
    if (other == edge || !blended.contains(other) || (is_linear_edge(edge) && is_linear_edge(other))) return false;
    return std::ranges::any_of(faces_of(edge), [&](FACE* land) {
      return built_on.may_contain(land) && meet_in_a_hole(land, corner, edge, other, concave_edge_class);
    });
  };
  // The round of an upright edge could leave nothing below the boss.
  auto const is_beside_one = [&](EDGE const* edge) {
    // This needs the exact answer: `may_contain` also says yes to a face with many loops but no
    // boss.
    return std::ranges::any_of(faces_of(edge), [&](FACE* land) { return built_on.contains(land); });
  };
  // One corner below a boss is enough, but a single blended edge with no boss beside it makes the
  // answer no.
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

void blend_before_building(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  double const reach = farthest_reach(blended);
  BODY* plugs = nullptr;
  std::vector<filled_hole> filled;
  mouth_surfaces mouths;
  fix_on_reshaped_copy(
      body, blended,
      [&](BODY* copy, ENTITY_LIST const& marked) {
        blend(copy, marked);
        // A boss has lost its footing where its rim lies outside what is left, whereas a hole is
        // buried where its rim lies inside.
        reject_buried(filled, copy, point_outside);
      },
      [&](BODY* copy) {
        ENTITY_LIST const marked = marked_edges_of(copy);
        // Copied while the bosses still stand. Once they are off the other copy, subtracting that
        // leaves just the bosses: a plate with a post, less the plate, is the post.
        plugs = copy_without_marks(copy);
        filled = fill_holes_near(marked, /*convex=*/false);
        // With no boss taken off, the subtraction would leave nothing to put back.
        if (filled.empty()) bl_sys_error(BL_UNFIN_SHEET);
        check_outcome(api_subtract(copy_without_marks(copy), plugs));
        mouths.planes = mouths_of(filled, plugs);
        fill_bores(plugs, mouths);
      },
      [&](BODY* taken) { drill_through(plugs, mouths, 2.0 * reach, body, taken); });
}

}  // namespace qel
