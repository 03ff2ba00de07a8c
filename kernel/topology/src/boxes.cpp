// The boxes of its edges would do for a plane face. Any other may bulge out beyond them. And after a small change to a
// large body, hardly any box may be worked out afresh.
#include "kernel/topology/boxes.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <memory>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/grid_box.hpp"
#include "kernel/model/boxed_loops.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/plain_faces.hpp"

namespace qel {

namespace {

QELbox moved(QELbox const& box, opt_ref<QELtransf const> transf) { return transf ? box * *transf : box; }

// Coedges without an edge add nothing, so the box stays empty if there are no edges at all. Edges
// not yet bounded get their box stored on the way.
QELbox box_of_edges(ENTITY const* entity) {
  QELbox box;
  for (COEDGE const* coedge : coedges_of(entity)) {
    if (coedge->edge()) box |= get_edge_box(coedge->edge());
  }
  return box;
}

// Steps along at most eight loops and asks whether a ninth is there, so a long list is not walked
// to its end. A face with exactly eight loops gives false.
bool is_plane_with_many_loops(FACE const* face) {
  constexpr int few_loops = 8;
  LOOP const* loop = face->loop();
  for (int i = 0; loop && i < few_loops; ++i) loop = loop->next();
  return loop && face->geometry() && SUR_is_plane(face->geometry()->equation());
}

// Most boxes are still known from before the last change, and in the same order. A loop that has not changed since
// still leads to the one that followed it, so it need not be looked at, which in a large body would cost the most.
void bound_loop_by_loop(FACE const* face) {
  // A loop is sought among four known places from the expected one on, so up to three loops that
  // are gone may be passed over at once.
  constexpr std::size_t most_skipped = 4;
  boxed_loops const none;
  std::shared_ptr<boxed_loops const> const former = face->former_loop_bounds();
  boxed_loops const& known = former ? *former : none;
  // These places must be ascending, as the binary search below relies on it.
  std::vector<std::size_t> const changed = known.places_of(face->loops_without_bounds());
  auto const bounds = std::make_shared<boxed_loops>();
  std::size_t expected = 0;
  long steps_left = live_entity_count();
  for (LOOP* loop = face->loop(); loop; --steps_left) {
    // Steps are limited by the number of live entities, so a list of loops that runs in a circle
    // still ends. The face is then left without new bounds.
    if (steps_left <= 0) return;
    std::size_t found = expected;
    std::size_t const last = std::min(known.count(), expected + most_skipped);
    while (found < last && known[found].loop != loop) ++found;
    auto const next_changed = std::ranges::lower_bound(changed, found);
    std::size_t const unchanged_until = next_changed != changed.end() ? *next_changed : known.count();
    // Takes over a whole run of unchanged loops and goes on at the first changed one. With 100
    // known loops of which only place 40 changed, places 0 to 39 are copied, loop 40 is bounded
    // afresh, and its next loop leads to the run from 41 to 99. After that run the walk is over.
    if (found < last && found < unchanged_until) {
      expected = unchanged_until;
      bounds->add(known, found, expected);
      loop = expected < known.count() ? known[expected].loop : nullptr;
    } else {
      // A changed loop uses up its known place. A new one was not found there, so the expected
      // place stays and the loop after it can still match.
      if (found < last) expected = found + 1;
      bounds->add(loop, get_loop_box(loop));
      loop = loop->next();
    }
  }
  QELbox const box = bounds->box();
  face->set_bound(&box, bounds);
}

// Refuses TEDGE and TVERTEX because the box made from the hull corners adds no tolerance. Without
// a start point on every coedge there would be no corner to take.
bool is_polygon(FACE const* face, std::span<COEDGE* const> coedges) {
  surface const* const shape = surface_or_null(face);
  return shape && SUR_is_plane(*shape) && std::ranges::all_of(coedges, [](COEDGE const* coedge) {
           EDGE const* const edge = coedge->edge();
           return edge && !is_TEDGE(edge) && edge->geometry() && CUR_is_straight(edge->geometry()->equation()) &&
                  has_point(coedge->start()) && !is_TVERTEX(coedge->start());
         });
}

// Goes once along the near side of the corners and once back along the far side, and leaves out those that turn
// inwards.
std::vector<QELposition> hull_corners_of(FACE const* face, std::span<COEDGE* const> coedges) {
  if (!is_polygon(face, coedges)) return {};
  QELunit_vector const up = as<plane>(face->geometry()->equation()).normal, along = any_perpendicular(up);
  QELvector const across = cross(up, along);
  std::vector<QELposition> corners;
  for (COEDGE const* coedge : coedges) corners.push_back(coedge->start()->position());
  // Orders the corners by their place along one direction in the plane, then across it, so that
  // each side of the hull can be gathered in a single pass.
  std::ranges::sort(corners, {}, [&](QELposition const& corner) {
    QELvector const place = corner - QELposition();
    return std::pair(dot(place, along), dot(place, across));
  });
  std::vector<QELposition> hull;
  for (int side = 0; side < 2; ++side) {
    // Corners are dropped only from the side now being built, never from the one already finished.
    std::size_t const first = hull.size();
    for (QELposition const& corner : corners) {
      // Zero counts as turning inwards, so corners in line with their neighbours go too. For a
      // unit square sorted as (0,0), (0,1), (1,0), (1,1), the near side first takes (0,1) and
      // drops it again at (1,0). It ends as (0,0), (1,0), (1,1), and the way back adds (0,1).
      while (hull.size() >= first + 2 && triple_product(hull.back() - hull.end()[-2], corner - hull.back(), up) <= 0.0)
        hull.pop_back();
      hull.push_back(corner);
    }
    hull.pop_back();  // The other side starts there.
    std::ranges::reverse(corners);
  }
  return hull;
}

// Null when the boundary is short.
std::shared_ptr<boxed_loops const> boxed_stretches_of(FACE const* face) {
  constexpr std::size_t short_boundary = 64, longest_stretch = 16;
  std::vector<COEDGE*> const coedges = coedges_of(face);
  if (coedges.size() <= short_boundary) return nullptr;
  auto const stretches = std::make_shared<boxed_loops>();
  // The last stretch takes what is left: 65 coedges make four stretches of 16 and one of 1.
  for (std::size_t first = 0; first < coedges.size(); first += longest_stretch) {
    auto const start = coedges.begin() + first;
    boxed_coedges stretch{{start, start + std::min(longest_stretch, coedges.size() - first)}, {}};
    for (COEDGE const* coedge : stretch.coedges) {
      if (coedge->edge()) stretch.box |= get_edge_box(coedge->edge());
    }
    stretches->add(std::move(stretch));
  }
  // Stays empty unless the face is a polygon, and turned_face_box then works from the stretches
  // instead.
  stretches->hull_corners = hull_corners_of(face, coedges);
  return stretches;
}

// Apart from its boundary, a sphere's face reaches furthest at those of the six extreme points that it holds.
QELbox bulge_of_sphere(FACE const* face, sphere const& ball, QELtransf const& rotation) {
  std::vector<QELunit_vector> const sides = plain_sides_on_sphere(face);
  std::shared_ptr<face_domain const> const domain = sides.empty() ? domain_of(face) : nullptr;
  // Both tests take the face as it lies before the rotation. An extreme point on the boundary
  // counts as held, since leaving it out could make the box too small.
  auto const holds = [&](QELposition const& extreme) {
    if (domain) return domain->classify(extreme) != point_outside_face;
    return std::ranges::all_of(sides, [&](auto const& side) { return dot(extreme - ball.centre, side) > -QELresabs; });
  };
  // The inverse gives the direction that the rotation will carry onto each axis. The extreme point
  // is thus found and tested on the unturned ball, and turned only when it goes into the box.
  QELtransf const back = rotation.inverse();
  QELbox box;
  for (int axis = 0; axis < 3; ++axis) {
    for (double const side : {-1.0, 1.0}) {
      QELposition const extreme = ball.centre + side * ball.radius * back.axis_image(axis);
      if (holds(extreme)) box |= extreme * rotation;
    }
  }
  return box;
}

// Within the extent of its face a blend by a vast ball may swing out far beyond it. Then the face is followed across in
// many places.
QELbox box_of_sections(face_domain const& domain, opt_ref<QELtransf const> rotation) {
  constexpr int sections = 64, points = 5;
  std::vector<QELposition> across;
  for (int i = 0; i < sections; ++i) {
    // Sections lie in the middle of 64 equal strips, from 1/128 to 127/128 of the range, so none
    // falls on the very end, where the face may have no width.
    double const v = domain.extent().v_range().interpolate((i + 0.5) / sections);
    QELinterval width;
    for (QELinterval const& span : domain.inside_spans(u_direction, v)) width |= span;
    // Five points run from one end of the width to the other, at 0, 1/4, 1/2, 3/4 and 1. A section
    // without width adds none, so the points still form whole rows of five for the grid.
    for (int j = 0; !width.empty() && j < points; ++j) {
      across.push_back(domain.chart().evaluate({width.interpolate(j / (points - 1.0)), v}).position);
      if (rotation) across.back() *= *rotation;
    }
  }
  return box_of_grid(across, points);
}

// What the face covers beyond the box of its edges. A ruled face has nothing there but perhaps its apex.
QELbox bulge_of(FACE const* face, surface const& shape, QELbox const& edges,
                opt_ref<QELtransf const> rotation = NULL_REF) {
  // Turns a copy, so the face keeps its own surface as it is.
  auto const bound = [&](QELpar_box const& extent) {
    return rotation ? (*shape.copy_surf() *= *rotation).bound(extent) : shape.bound(extent);
  };
  // Without loops there is no boundary to go by, so the surface counts over its whole range.
  if (!face->loop()) return bound(shape.param_range());
  if (SUR_is_plane(shape) || is_cylinder(&shape)) return {};
  if (std::optional<QELpar_box> const extent = plain_extent(face)) return bound(*extent);
  if (SUR_is_sphere(shape)) return bulge_of_sphere(face, as<sphere>(shape), rotation.value_or(QELtransf()));
  std::shared_ptr<face_domain const> const domain = domain_of(face);
  if (!SUR_is_cone(shape)) {
    constexpr double far_out = 4.0;
    QELbox const box = bound(domain->extent());
    // With edges whose box has a diagonal of 10, a surface box is doubted once its diagonal
    // exceeds 40. Where there are no edges to compare with, it is taken as it is.
    bool const swings_out = !edges.empty() && box.diagonal() > far_out * edges.diagonal() + QELresabs;
    // The sections are spread over the range in v, so they need a finite extent.
    QELbox const seen = swings_out && domain->extent().finite() ? box_of_sections(*domain, rotation) : QELbox();
    // Both boxes are meant to hold the face, so only their common part is kept. If the sections
    // gave no points, the surface box stands alone.
    return seen.empty() ? box : seen & box;
  }
  auto const& sides = as<cone>(shape);
  return domain->extent().u_range() >> sides.apex_param() ? moved(QELbox(sides.get_apex()), rotation) : QELbox();
}

// Bounds the curve in its turned place instead of turning its box, which would be wider. A line
// from (0,0,0) to (1,1,0) turned by 45 degrees onto the y axis has no width in x, while its turned
// box would be about 1.41 wide. The result is not stored on the edge.
QELbox turned_edge_box(EDGE const* edge, QELtransf const& rotation) {
  if (!edge->geometry()) return moved(get_edge_box(edge), rotation);
  return enlarge_box(edge->geometry()->equation().bound(edge->curve_range(), rotation), edge->get_tolerance());
}

// As found when the face was bounded.
std::shared_ptr<boxed_loops const> boxed_stretches(FACE const* face) {
  // Called only for its effect: it stores the stretches along with the box if the face has none
  // yet.
  get_face_box(face);
  return face->loop_bounds();
}

// Along a convex polygon the reach in one direction rises once and falls once, so the furthest corner is next to the
// best of any few. Those are taken ever closer together.
QELposition const& furthest_corner(std::span<QELposition const> polygon, QELvector const& towards) {
  constexpr std::size_t refinement = 8;
  std::size_t const count = polygon.size();
  // Places wrap around the polygon, so a search may run past its last corner. Reach is measured
  // from the first corner, whose own reach is therefore 0.
  auto const reach = [&](std::size_t i) { return dot(polygon[i % count] - polygon.front(), towards); };
  std::size_t step = 1, best = 0;
  while (step * refinement < count) step *= refinement;
  double furthest = reach(0);
  auto const try_corners = [&](std::size_t first, std::size_t last) {
    for (std::size_t i = first; i <= last; i += step) {
      double const its_reach = reach(i);
      if (its_reach > furthest) furthest = its_reach, best = i;
    }
  };
  // With 100 corners the step starts at 64, so only corners 0 and 64 are compared. Then every
  // eighth is tried up to 64 to either side of the best, and at last every one up to 8 to either
  // side.
  try_corners(step, count - 1);
  while (step > 1) {
    std::size_t const apart = step;
    step /= refinement;
    // Adding count keeps the unsigned subtraction below from going under zero, as apart is always
    // less than count.
    std::size_t const centre = best % count + count;
    try_corners(centre - apart, centre + apart);
  }
  return polygon[best % count];
}

// Needs a convex polygon with at least one corner. Each side of the box is set by a single corner,
// sought along the direction that the rotation carries onto that axis, so only six corners are
// turned.
QELbox turned_box_of_polygon(std::span<QELposition const> polygon, QELtransf const& rotation) {
  QELtransf const back = rotation.inverse();
  QELbox box;
  for (int axis = 0; axis < 3; ++axis) {
    for (double const side : {-1.0, 1.0}) box |= furthest_corner(polygon, side * back.axis_image(axis)) * rotation;
  }
  return box;
}

QELbox turned_face_box(FACE const* face, QELtransf const& rotation) {
  QELbox box;
  auto const add_edges = [&](ENTITY const* of) {
    for (EDGE const* edge : edges_of(of)) box |= turned_edge_box(edge, rotation);
  };
  if (std::shared_ptr<boxed_loops const> const loops = many_loops_of(face)) {
    // Looks at the box as it has grown so far, so a loop whose turned box already lies within it
    // need not have its edges bounded.
    auto const reaches_out = [&](QELbox const& each) { return !(box >> moved(each, rotation)); };
    loops->for_near(reaches_out, [&](boxed_loop const& each, std::size_t) { add_edges(each.loop); });
  } else if (std::shared_ptr<boxed_loops const> const stretches = boxed_stretches(face);
             stretches && !stretches->hull_corners.empty()) {
    box = turned_box_of_polygon(stretches->hull_corners, rotation);
  } else if (stretches) {
    auto const add = [&](COEDGE const* coedge) {
      if (coedge->edge()) box |= turned_edge_box(coedge->edge(), rotation);
    };
    // One edge of each stretch already gives nearly the whole box.
    for (boxed_coedges const& each : stretches->coedges()) add(each.coedges.front());
    // Only stretches that might still reach beyond the box have all their edges bounded.
    for (boxed_coedges const& each : stretches->coedges()) {
      if (!(box >> moved(each.box, rotation))) std::ranges::for_each(each.coedges, add);
    }
  } else {
    add_edges(face);
  }
  // Must come after the edges, whose box tells bulge_of whether the surface swings out too far.
  if (surface const* shape = surface_or_null(face)) box |= bulge_of(face, *shape, box, rotation);
  return box;
}

}  // namespace

QELbox get_vertex_box(VERTEX const* vertex) {
  return has_point(vertex) ? enlarge_box(QELbox(vertex->position()), vertex->get_tolerance()) : QELbox();
}

// The stored box is always the unturned one, and transf is applied only to what is returned. An
// edge without geometry is bounded by its vertices alone.
QELbox get_edge_box(EDGE const* edge, opt_ref<QELtransf const> transf) {
  if (edge->bound()) return moved(*edge->bound(), transf);
  QELbox box = get_vertex_box(edge->start()) | get_vertex_box(edge->end());
  if (edge->geometry())
    box |= enlarge_box(edge->geometry()->equation().bound(edge->curve_range()), edge->get_tolerance());
  edge->set_bound(&box);
  return moved(box, transf);
}

QELbox get_loop_box(LOOP const* loop) {
  COEDGE const* const start = loop ? loop->start() : nullptr;
  // A loop of a single coedge, such as a round hole, goes straight to its edge without gathering a
  // list of coedges.
  return start && start->next() == start && start->edge() ? get_edge_box(start->edge()) : box_of_edges(loop);
}

QELbox get_face_box(FACE const* face, opt_ref<QELtransf const> transf) {
  // When many_loops_of finds loops, the bound has been stored along with them, so it can be read
  // here even if it was missing a moment ago.
  if (face->bound() || many_loops_of(face)) return moved(*face->bound(), transf);
  std::shared_ptr<boxed_loops const> const stretches = boxed_stretches_of(face);
  QELbox box = stretches ? QELbox() : box_of_edges(face);
  if (stretches) {
    for (boxed_coedges const& each : stretches->coedges()) box |= each.box;
  }
  if (surface const* shape = surface_or_null(face)) box |= bulge_of(face, *shape, box);
  // The stretches are kept with the box for coedges_near and for turning the face. For a short
  // boundary they are null.
  face->set_bound(&box, stretches);
  return moved(box, transf);
}

std::vector<FACE*> faces_near(BODY const* body, QELbox const& region, double margin) {
  QELbox const reach = enlarge_box(region, margin);
  std::vector<FACE*> faces = faces_perhaps_in(body, reach);
  // The margin is already in reach, so none is added here. Faces that only might be near are
  // bounded now and dropped if their own box stays clear.
  std::erase_if(faces, [&](FACE const* face) { return !get_face_box(face).overlaps(reach, 0.0); });
  return faces;
}

std::shared_ptr<boxed_loops const> many_loops_of(FACE const* face) {
  if (!face->loop_bounds() && is_plane_with_many_loops(face)) bound_loop_by_loop(face);
  std::shared_ptr<boxed_loops const> const loops = face->loop_bounds();
  // The same field may hold stretches of coedges instead of loops. Those have a loop count of 0
  // and give null here.
  return loops && loops->count() > 0 ? loops : nullptr;
}

std::vector<LOOP*> loops_near(FACE const* face, QELbox const& region) {
  std::vector<LOOP*> loops;
  if (std::shared_ptr<boxed_loops const> const all = many_loops_of(face)) {
    all->for_near([&](QELbox const& each) { return each && region; },
                  [&](boxed_loop const& each, std::size_t) { loops.push_back(each.loop); });
  } else {
    loops = loops_of(face);
    std::erase_if(loops, [&](LOOP const* loop) { return !(get_loop_box(loop) && region); });
  }
  return loops;
}

// What comes back is a coarse choice: whole loops or whole stretches whose box passes near, so
// single coedges in it may lie far off.
std::vector<COEDGE*> coedges_near(FACE const* face, std::function<bool(QELbox const&)> const& near) {
  std::shared_ptr<boxed_loops const> const loops = many_loops_of(face);
  std::vector<COEDGE*> coedges;
  if (!loops) {
    std::shared_ptr<boxed_loops const> const stretches = face->loop_bounds();
    // With neither loops nor stretches stored, all coedges are returned and near is not asked. The
    // face is not bounded just for this.
    if (!stretches) return coedges_of(face);
    for (boxed_coedges const& each : stretches->coedges()) {
      if (near(each.box)) coedges.insert(coedges.end(), each.coedges.begin(), each.coedges.end());
    }
    return coedges;
  }
  loops->for_near(near, [&](boxed_loop const& each, std::size_t) {
    std::ranges::copy(coedges_of(each.loop), back_inserter(coedges));
  });
  return coedges;
}

QELbox get_shell_box(SHELL const* shell) { return get_entity_box(shell); }

QELbox get_body_box(BODY const* body, opt_ref<QELtransf const> transf) { return get_entity_box(body, transf); }

QELbox get_entity_box(ENTITY const* entity, opt_ref<QELtransf const> transf) {
  if (auto const* vertex = entity_cast<VERTEX>(entity)) return moved(get_vertex_box(vertex), transf);
  if (auto const* edge = entity_cast<EDGE>(entity)) return get_edge_box(edge, transf);
  if (auto const* coedge = entity_cast<COEDGE>(entity)) return get_entity_box(coedge->edge(), transf);
  if (auto const* face = entity_cast<FACE>(entity)) return get_face_box(face, transf);
  if (is_a<LOOP>(entity) || is_a<WIRE>(entity)) return moved(box_of_edges(entity), transf);

  stored_bound const stored = stored_bound_of(entity);
  QELbox box = stored.box;
  // Only faces that the stored bound does not cover are worked out, and each then keeps its own
  // box.
  for (FACE const* face : stored.without) box |= get_face_box(face);
  for (WIRE const* wire : wires_of(entity)) box |= box_of_edges(wire);
  return moved(box, transf);
}

// Edges and faces are bounded anew in their turned place. Anything else has its finished box
// turned, which may come out wider.
QELbox get_turned_box(ENTITY const* entity, QELtransf const& rotation) {
  if (auto const* edge = entity_cast<EDGE>(entity)) return turned_edge_box(edge, rotation);
  if (auto const* face = entity_cast<FACE>(entity)) return turned_face_box(face, rotation);
  return get_entity_box(entity, rotation);
}

// Leaves box untouched and returns false when the face has no surface. A face without loops gets
// the full range of its surface.
bool sg_get_face_par_box(FACE const* face, QELpar_box& box) {
  if (!surface_or_null(face)) return false;
  box = face->loop() ? domain_of(face)->extent() : surface_or_null(face)->param_range();
  return true;
}

}  // namespace qel
