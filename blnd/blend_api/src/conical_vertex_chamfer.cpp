/*
 * Chamfers a vertex with a plane, by cutting material off or filling it in. chamfer_conical_vertex
 * checks the input and picks a planner by the shape at the vertex: plan_at_edges where proper
 * edges meet, plan_at_vortex where a torus closes on its axis, and plan_at_cone_apex for cones.
 * The planner fills in a plane_cut, in which the blank face and the tool face at the same index
 * belong together. cut_with_plane then carries it out, and is not called if the planner has
 * failed.
 */
#include "blnd/blend_api/conical_vertex_chamfer.hpp"

#include <algorithm>
#include <numbers>

#include "blnd/blend_api/src/plane_cut.hpp"
#include "blnd/blend_api/vertex_chamfer.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/bounded_curve.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The plane that best fits the curves in which a sphere about the vertex meets the surfaces there.
std::optional<plane> plane_across_sphere(VERTEX const* vertex, double radius, std::vector<FACE*> const& faces) {
  sphere const ball(vertex->position(), radius);
  QELvector const reach(radius, radius, radius);
  QELbox const box(ball.centre - reach, ball.centre + reach);
  std::vector<bounded_curve> curves;
  for (FACE const* face : faces) {
    surf_surf_list const met = int_surf_surf(ball, face->geometry()->equation(), box);
    // A surface that the ball misses is left out of the fit. Where it meets the ball in several
    // curves, the first one counts.
    if (!met || !met->cur) continue;
    QELinterval const range = met->cur->param_range();
    curves.emplace_back(met->cur.get(), range.start_pt(), range.end_pt());
  }
  // Pointers are taken once the list is complete, as it may move its curves while it grows.
  std::vector<bounded_curve const*> fitted;
  for (bounded_curve const& each : curves) fitted.push_back(&each);
  QELposition root;
  QELunit_vector normal;
  if (fitted.empty() || !get_plane_from_non_planar_curves(fitted, root, normal)) return std::nullopt;
  return plane(root, normal);
}

// Turns the plane about its root, as little as will take it through the point.
plane tilted_through(plane const& flat, QELposition const& point) {
  if (std::abs(flat.signed_distance(point)) <= QELresabs) return flat;
  QELunit_vector const along = normalise(point - flat.root_point);
  // Taking out the part of the normal along the line to the point leaves that line in the plane.
  // With normal (0,0,1) and the point at (1,0,1) from the root, this gives (-0.5,0,0.5). A point
  // straight above the root leaves no normal, which plan_at_edges catches as an undefined plane.
  return {flat.root_point, flat.normal - dot(flat.normal, along) * along};
}

// Where the edge has no corner at the vertex, as on the rim of a cylinder. The faces then meet the sphere in curves
// that favour no plane across the vertex.
bool edge_runs_on_smoothly(VERTEX const* vertex) {
  // The previous coedge comes in at the vertex where this one leaves, so equal directions mean
  // that there is no corner.
  return std::ranges::any_of(coedges_leaving(vertex),
                             [](COEDGE* coedge) { return same_dir(coedge->previous(), coedge); });
}

outcome plan_at_edges(plane_cut& cut, std::vector<EDGE*> const& edges, double offset1, double offset2, EDGE* edge1,
                      EDGE* edge2, bool straight) {
  VERTEX* const vertex = cut.replaced;
  if (edge_runs_on_smoothly(vertex)) return chamfer_failure(BL_CHAMFER_NOT_IMPL, vertex);
  // With two edges, one offset may serve both, and a missing edge2 becomes the edge that edge1 is
  // not. This has to come before edge1 gets its own default, as the tests ask whether the caller
  // gave one.
  if (edges.size() == 2) {
    if (!edge1 || std::abs(offset2) <= QELresabs) offset2 = offset1;
    if (!edge1 || !edge2) edge2 = edge1 && edge1 != edges[0] ? edges[0] : edges[1];
  }
  if (!edge1) edge1 = edges[0];

  cut.fills = offset1 < 0.0;
  cut.blank_faces = faces_of_corner(vertex);
  std::optional<plane> const fitted = plane_across_sphere(vertex, std::abs(offset1), cut.blank_faces);
  if (!fitted) return chamfer_failure(BL_CHAMFER_NOT_IMPL, vertex);
  cut.flat = *fitted;
  // With three edges or more the fitted plane stands as it is. With fewer it is moved to the point
  // at offset1 on edge1, and with two it is then tilted to pass through the point at offset2 on
  // edge2 as well.
  if (edges.size() <= 2) cut.flat.root_point = find_point_on_edge(vertex, edge1, std::abs(offset1), straight);
  if (edges.size() == 2)
    cut.flat = tilted_through(cut.flat, find_point_on_edge(vertex, edge2, std::abs(offset2), straight));
  if (cut.flat.undefined() || !face_out_of_body(cut.flat, vertex, cut.fills))
    return chamfer_failure(BL_CHAMF_VRTX_IN_PLANE, vertex);
  // One unbounded face serves as the tool for each of the blank faces.
  cut.tool_faces.assign(cut.blank_faces.size(), make_unbounded_face(cut.flat));
  return {};
}

// One plane for each cone that has its apex at the vertex.
outcome plan_at_cone_apex(plane_cut& cut, std::vector<EDGE*> const& edges, double distance) {
  VERTEX* const vertex = cut.replaced;
  for (EDGE const* edge : edges) {
    FACE* const face = edge->coedge()->face();
    auto const* const shape = as<cone>(&face->geometry()->equation());
    if (!shape) return chamfer_failure(BL_CHAMFER_NOT_IMPL, vertex);
    bool const first = cut.tool_faces.empty();
    // Taken from the first cone alone, as the whole cut either fills or removes.
    if (first) cut.fills = (face->sense() == REVERSED) != (shape->cosine_angle < 0.0);
    // The distance is measured along the slant, so the cosine gives its share along the axis. With
    // sine 0.6, cosine 0.8 and distance 10, the plane lies 8 from the apex, where the radius is 6.
    // The sign of sine times cosine tells to which side of the apex the cone widens.
    double const towards_base = std::copysign(shape->cosine_angle, shape->sine_angle * shape->cosine_angle);
    plane flat(vertex->position() + distance * towards_base * shape->base.normal, shape->base.normal);
    if (!face_out_of_body(flat, vertex, cut.fills)) return chamfer_failure(BL_CHAMF_VRTX_IN_PLANE, vertex);
    if (first) cut.flat = flat;
    cut.blank_faces.push_back(face);
    cut.tool_faces.push_back(make_unbounded_face(flat));
  }
  return {};
}

// Along the axis: the sides of the centre on which the face comes to the vertex.
std::vector<double> vortex_sides(VERTEX const* vertex, FACE const* face, torus const& shape) {
  if (!same_point(vertex->position(), shape.centre))
    return {std::copysign(1.0, dot(vertex->position() - shape.centre, shape.normal))};
  // At the centre both sides of the torus come to the same point, so the loops have to tell which
  // of them belong to the face.
  std::vector<double> sides;
  for (double const side : {1.0, -1.0}) {
    auto const excludes = [&](LOOP const* loop) {
      // A loop that starts on an edge without geometry shuts out neither side.
      return loop->start()->edge()->geometry() && vortex_in_torus_loop(loop, shape, side > 0.0) == point_outside_face;
    };
    if (std::ranges::none_of(loops_of(face), excludes)) sides.push_back(side);
  }
  if (sides.empty()) sides.push_back(1.0);
  return sides;
}

// A whole plane would cut the torus again beyond the rim of its dimple, so the tools are disks that just fit.
outcome plan_at_vortex(plane_cut& cut, FACE* face, torus const& shape, double distance, bool straight) {
  VERTEX* const vertex = cut.replaced;
  double const tube = std::abs(shape.minor_radius);
  bool const dimple = shape.major_radius > 0.0;
  // Where the normal points out of the tube, a dimple is a hollow and gets filled, while a spindle
  // has its tip cut off. A reversed face or a negative tube radius swaps the two.
  cut.fills = dimple == ((face->sense() == FORWARD) == (shape.minor_radius > 0.0));

  // Angles round the tube, from its equator. The cut may go as far as the rim of a dimple, or the equator of a spindle.
  double const at_vertex = std::acos(std::clamp(-shape.major_radius / tube, -1.0, 1.0));
  double const room = dimple ? at_vertex - std::numbers::pi / 2 : at_vertex;
  // With major radius 5 and tube radius 10, the vertex lies at 120 degrees and the rim at 90,
  // which leaves room for 30 degrees: 5.236 along the arc, or 5.176 along the chord. A cut at that
  // limit comes out with height 10 and radius 5.
  double const limit = straight ? 2.0 * tube * std::sin(room / 2) : tube * room;
  if (distance - limit >= QELresabs) return chamfer_failure(BL_CHAMFER_TOO_BIG, vertex);
  // A distance within tolerance of the limit is taken as the limit, so that the disk ends exactly
  // there.
  double const turn = limit - distance < QELresabs ? room
                      : straight                   ? 2.0 * std::asin(distance / (2.0 * tube))
                                                   : distance / tube;
  double const height = tube * std::sin(at_vertex - turn);
  double const radius = shape.major_radius + tube * std::cos(at_vertex - turn);

  for (double const side : vortex_sides(vertex, face, shape)) {
    plane flat(shape.centre + side * height * shape.normal, shape.normal);
    if (!face_out_of_body(flat, vertex, cut.fills)) return chamfer_failure(BL_CHAMF_VRTX_IN_PLANE, vertex);
    FACE* disk = nullptr;
    if (outcome const made = api_make_planar_disk(flat.root_point, flat.normal, radius, disk); !made.ok()) return made;
    if (cut.tool_faces.empty()) cut.flat = flat;
    cut.blank_faces.push_back(face);
    cut.tool_faces.push_back(disk);
  }
  return {};
}

}  // namespace

outcome chamfer_conical_vertex(VERTEX* vertex, double offset1, double offset2, EDGE* edge1, EDGE* edge2,
                               bool straight) {
  if (!is_VERTEX(vertex) || !is_solid_body(get_owner(vertex))) return chamfer_failure(BL_CHAMFER_NOT_IMPL, vertex);
  // Written this way round, the test turns away a NaN too.
  if (!(std::abs(offset1) > QELresabs)) return chamfer_failure(API_ZERO_OFFSET, vertex);

  plane_cut cut;
  cut.blank = get_owning_body(vertex);
  cut.replaced = vertex;
  cut.culprit = vertex;
  std::vector<EDGE*> const edges = edges_around(vertex);
  FACE* const face = edges.front()->coedge()->face();
  auto const* const ring = as<torus>(&face->geometry()->equation());
  // An edge without geometry stands for a mere point, as at the tip of a cone.
  bool const apex = edges.size() <= 2 && !edges.back()->geometry();
  // plan_at_edges reads from the sign of offset1 whether to fill. At an apex the surface decides
  // that, so the other planners get the bare size, and offset2 and the two edges play no part.
  outcome const planned = !apex  ? plan_at_edges(cut, edges, offset1, offset2, edge1, edge2, straight)
                          : ring ? plan_at_vortex(cut, face, *ring, std::abs(offset1), straight)
                                 : plan_at_cone_apex(cut, edges, std::abs(offset1));
  return planned.ok() ? cut_with_plane(cut) : planned;
}

// The given face may be gone by now, so its address is just compared with the faces of the body.
// If it is not among them, the first plane face that lies in the given plane is taken, whichever
// way it faces. Null if there is none, or no plane to go by.
FACE* find_chamf_face(BODY const* body, plane const* flat, FACE const* face) {
  std::vector<FACE*> const faces = faces_of(body);
  auto found = std::ranges::find(faces, face);
  if (found == faces.end() && flat) {
    found = std::ranges::find_if(faces, [&](FACE const* candidate) {
      auto const* const own = as<plane>(&candidate->geometry()->equation());
      return own && cross(flat->normal, own->normal).len() < QELresabs &&
             std::abs(flat->signed_distance(own->root_point)) < QELresabs;
    });
  }
  return found == faces.end() ? nullptr : *found;
}

}  // namespace qel
