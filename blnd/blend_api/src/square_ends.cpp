/*
 * Decides where a blend should stop square at the end of its edge instead of running on, and
 * records that as a stop angle in the blend's attribute. One helper gathers the ends in a list of
 * edges that pass a test, and the public functions either ask whether there are such ends or set
 * the angle at them. The attributes are the shared state: an end with a stop angle is no longer
 * free, so most tests here pass over it afterwards. Questions about a list therefore have to be
 * asked before its ends are set.
 */
#include "blnd/blend_api/src/square_ends.hpp"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double square = 90.0;

using end_of_blend = std::pair<ATTRIB_FFBLEND*, blend_end>;

// Both ends of an edge are tested, so one blend may be listed twice, its start before its end.
// Entities that are no edges, or have no blend, are passed over. Functions below rely on this
// order.
template <class Test>
std::vector<end_of_blend> ends_with(ENTITY_LIST const& blended, Test test) {
  std::vector<end_of_blend> found;
  for (ENTITY* entity : blended) {
    ATTRIB_FFBLEND* const blend = is_EDGE(entity) ? find_ffblend_attrib(entity) : nullptr;
    for (blend_end const end : {at_start, at_end}) {
      if (blend && test(*blend, end)) found.emplace_back(blend, end);
    }
  }
  return found;
}

void set_stop_angle(ATTRIB_FFBLEND& blend, blend_end end, double angle) {
  // The data of the end is copied and only the angle changed, so that the setback and whatever
  // else was asked for there stay as they were.
  ffblend_end changed = blend.end_data(end);
  changed.stop_angle = angle;
  blend.set_end_data(end, changed);
}

void set_stop_angles(std::vector<end_of_blend> const& ends, double angle) {
  for (auto const& [blend, end] : ends) set_stop_angle(*blend, end, angle);
}

// A stop set back from the vertex by the tolerance or more is not meant here, so dropping the
// stops at edge ends leaves it alone.
bool stops_at_edge_end(ATTRIB_FFBLEND const& blend, blend_end end) {
  return stop_angle_at(blend, end) > 0.0 && blend.setback_at(end) < QELresabs;
}

VERTEX* end_vertex(EDGE const* edge, blend_end end) { return end == at_start ? edge->start() : edge->end(); }

// Whether nothing has been asked for there yet.
bool is_free_end(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE const* const edge = blend.blended_edge();
  // A closed edge has no end to stop at. A vertex blend, too, counts as something asked for.
  return edge->start() != edge->end() && stop_angle_at(blend, end) <= 0.0 && !find_vblend_attrib(end_vertex(edge, end));
}

bool runs_on_between_other_faces(EDGE* edge, blend_end end) {
  EDGE const* const next = find_next_edge_between_other_faces(edge, end == at_end);
  return next && !find_ffblend_attrib(next);
}

}  // namespace

// Looks at the faces beside the smooth continuation that the edge itself does not border, and asks
// whether one curves the opposite way to the blend. Without such a continuation the answer is no.
bool comes_between_opposite_blends(EDGE* edge, blend_end end) {
  EDGE const* const next = find_next_smooth_edge(edge, end == at_end);
  if (!next) return false;
  double const inwards = blend_edge_convexity(edge) == convex_edge_class ? -1.0 : 1.0;
  return std::ranges::any_of(faces_of(next), [&](FACE const* face) {
    if (edge->coedge(face)) return false;
    surface_foot const foot =
        face->geometry()->equation().find_foot(end_vertex(edge, end)->position(), NULL_REF, {.curvatures = true});
    // The curvature is that of the surface, so a reversed face flips its sign. On a convex edge
    // with a forward face, a curvature of -0.5 gives 0.5 and counts, while 0.5 gives -0.5 and does
    // not. A plane gives 0 and never counts.
    double const outwards = face->sense() == FORWARD ? inwards : -inwards;
    return std::ranges::any_of(foot.curvatures.curvature, [&](double bend) { return outwards * bend > QELresnor; });
  });
}

namespace {

constexpr double slight = 0.0872;  // the sine of 5 degrees

// Whether the wall beyond the wing bends but slightly, towards the blend.
bool bends_slightly_at(COEDGE* wing, edge_convexity_class inwards, QELunit_vector const& wall_normal) {
  FACE const* const beyond = face_across(wing);
  return beyond && is_PLANE(beyond->geometry()) && blend_edge_convexity(wing->edge()) == inwards &&
         cross(sg_get_face_normal(beyond, wing->start_pos()), wall_normal).len() <= slight;
}

// Whether an older blend of the edge beyond has been cut off square there.
bool is_square_end(COEDGE* wing, QELunit_vector const& along) {
  FACE const* const end = face_across(wing);
  // The sign of a cross product's length is lost, so it does not matter which way along the edge
  // the cap faces.
  return end && is_PLANE(end->geometry()) && cross(sg_get_face_normal(end, wing->start_pos()), along).len() <= slight;
}

bool reaches_past(EDGE* edge, EDGE const* wing) {
  // The length of the wing is taken as the height of the older cap. A blend that reaches just as
  // far counts as going past it.
  return farthest_reach(ENTITY_LIST{edge}) >= distance(wing->start_pos(), wing->end_pos()) - QELresabs;
}

// Whether no other blend meets this one there, and the wall beyond bends but slightly, towards the blend. Carried on
// under the edge, it would leave a long wedge of that sharp. The end of an older blend may serve as a cap up to its own
// height.
bool bends_slightly_inwards(ATTRIB_FFBLEND const& blend, blend_end end, bool older_ends_may_serve) {
  EDGE* const edge = blend.blended_edge();
  VERTEX const* const vertex = end_vertex(edge, end);
  if (!is_linear_edge(edge) || !is_free_end(blend, end)) return false;
  if (std::ranges::any_of(edges_around(vertex), [&](EDGE* e) { return e != edge && find_ffblend_attrib(e); }))
    return false;
  edge_convexity_class const convexity = blend_edge_convexity(edge);
  // The bend has to be of the other kind than the blended edge: beside a convex edge the wall must
  // turn at a concave one.
  edge_convexity_class const opposite = convexity == convex_edge_class ? concave_edge_class : convex_edge_class;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    COEDGE const* const own = side_coedge(edge, side);
    if (!own) return false;
    auto const next = [&](COEDGE const* c) {
      // Leads away from the edge beyond the end in question. The left coedge runs with the edge,
      // so it goes back at the start and on at the end, and the right one the other way round.
      return (end == at_start) == (side == left_side) ? c->previous() : c->next();
    };
    COEDGE* const wing = next(own);
    QELunit_vector const normal = coedge_mid_norm(own);
    // Either the wall itself bends at the wing, or a square cap comes first and the bend right
    // after it. If caps may serve, such an end counts only when the blend is too large for the
    // cap.
    return bends_slightly_at(wing, opposite, normal) ||
           (is_square_end(wing, coedge_mid_dir(own)) && bends_slightly_at(next(wing), opposite, normal) &&
            (!older_ends_may_serve || reaches_past(edge, wing->edge())));
  });
}
// The stricter form: ends found here also pass the general test for square ends, which does not
// ask how high an older cap is.
bool comes_to_a_slight_bend_inwards(ATTRIB_FFBLEND const& blend, blend_end end) {
  return bends_slightly_inwards(blend, end, /*older_ends_may_serve=*/true);
}

// Whether the edge goes on into an unlisted one with a bend so slight that the blend would run on over that as well.
bool comes_to_a_slight_bend(EDGE* edge, VERTEX const* vertex, blend_end end) {
  EDGE const* const smooth = find_next_smooth_edge(edge, end == at_end);
  return !smooth && std::ranges::any_of(edges_around(vertex), [&](EDGE const* next) {
    // An edge with a single coedge borders but one face, so there is nothing on its far side for
    // the blend to run over.
    bool const is_free = next->coedge() && !next->coedge()->partner();
    return next != edge && next->geometry() && !is_free && !find_ffblend_attrib(next) &&
           hardly_bends_into(next, edge, vertex);
  });
}

// The front of what stands there, carried on under its foot, would lead the blend past it.
bool comes_to_a_foot(EDGE* edge, VERTEX* vertex) {
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* next) { return becomes_a_foot(edge, vertex, next); });
}

// As round the foot of a boss that just touches the edge of the slope on which it stands.
bool goes_on_in_its_chain(EDGE* edge, VERTEX const* vertex) {
  // Another blended edge of the same convexity that goes on smoothly from the vertex carries the
  // blend further, so that a foot there is no reason to stop.
  edge_tangency_cache arrival;
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* next) {
    return next != edge && find_ffblend_attrib(next) && blend_edge_convexity(next) == blend_edge_convexity(edge) &&
           smooth_blnd_tan_edges(edge, vertex, arrival, next);
  });
}

bool ends_square(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE* const edge = blend.blended_edge();
  VERTEX* const vertex = end_vertex(edge, end);
  // An end with a stop or a vertex blend is refused before anything else. After that one reason is
  // enough, and only the foot is overruled by a chain that goes on.
  return is_free_end(blend, end) &&
         (runs_on_between_other_faces(edge, end) || comes_to_a_slight_bend(edge, vertex, end) ||
          (comes_to_a_foot(edge, vertex) && !goes_on_in_its_chain(edge, vertex)) ||
          bends_slightly_inwards(blend, end, /*older_ends_may_serve=*/false));
}

// Whether the next wall bends away, but ends before the blend has run out on it, and the one beyond comes back out.
bool comes_to_a_dent(ATTRIB_FFBLEND const& blend, blend_end end) {
  constexpr double least_likeness = 0.7;  // Past a sharper corner there is another wall.
  EDGE* const edge = blend.blended_edge();
  edge_convexity_class const kind = blend_edge_convexity(edge);
  if (!is_linear_edge(edge) || !is_free_end(blend, end)) return false;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    COEDGE const* const own = side_coedge(edge, side);
    if (!own || !is_PLANE(own->face()->geometry())) return false;
    // The same walk as for slight bends, with the left coedge going on at the end and back at the
    // start.
    bool const ahead = (end == at_start) == (side == right_side);
    auto const next = [&](COEDGE const* c) { return ahead ? c->next() : c->previous(); };
    auto const is_alike = [&](COEDGE const* c) {
      return is_linear_edge(c->edge()) && !find_ffblend_attrib(c->edge()) && blend_edge_convexity(c->edge()) == kind;
    };
    auto const turn = [&](COEDGE const* from, COEDGE const* to) {
      double const left = triple_product(coedge_mid_dir(from), coedge_mid_dir(to), coedge_mid_norm(own));
      // Positive where the loop turns left, seen from outside the face. Walking backwards swaps
      // the two directions, and the minus sign makes up for that.
      return ahead ? left : -left;
    };
    COEDGE const *const beside = next(own), *const beyond = beside ? next(beside) : nullptr;
    if (!beyond) return false;
    double const away = is_alike(beside) && is_alike(beyond) ? turn(own, beside) : 0.0;
    // The sine of the first turn times the length of the next edge is how far the wall steps
    // aside. With 0.1 and a length of 10 that is 1, less than a reach of 2, so the blend has not
    // run out by then. The second turn must go back by more than the first, say -0.2, and the edge
    // beyond must still run within about 45 degrees of this one.
    return away > 0.0 && turn(beside, beyond) < -away && away * beside->edge()->length() < reach_of_blend(edge) &&
           dot(coedge_mid_dir(own), coedge_mid_dir(beyond)) > least_likeness;
  });
}

}  // namespace

// Sets the angle without any test, so whether the end is free is for the caller to know.
void end_square(ATTRIB_FFBLEND& blend, blend_end end) { set_stop_angle(blend, end, square); }

bool have_stops_at_edge_ends(ENTITY_LIST const& blended) { return !ends_with(blended, stops_at_edge_end).empty(); }

// Back at zero, such an end counts as free again and may be found by the tests for square ends.
void drop_stops_at_edge_ends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, stops_at_edge_end), 0.0);
}

bool may_end_square(ENTITY_LIST const& blended) { return !ends_with(blended, ends_square).empty(); }

void end_square(ENTITY_LIST const& blended) { set_stop_angles(ends_with(blended, ends_square), square); }

static bool ends_between_opposite_blends(ATTRIB_FFBLEND const& blend, blend_end end) {
  return ends_square(blend, end) && comes_between_opposite_blends(blend.blended_edge(), end);
}

fix_all fix_to_square_ends(fix_all const& fix) {
  // The blends are first tried as they were asked for, and square ends are only a second attempt.
  // If no end qualifies, the first failure is the one reported. The function is captured by value,
  // as the returned one may outlive the argument.
  return [fix](BODY* body, ENTITY_LIST const& part) {
    asked_blends const asked(part);
    run_record const made = asked.make([&] { fix(body, part); });
    if (made.result.ok()) return;
    if (!may_end_square(part)) check_outcome(made.result);
    end_square(part);
    check_outcome(asked.make([&] { fix(body, part); }).result);
  };
}

bool may_end_square_on_one_side(ENTITY_LIST const& blended) {
  std::size_t const opposite = ends_with(blended, ends_between_opposite_blends).size();
  // True if some but not all of the ends that could be square lie between opposite blends. One of
  // three gives yes, two of two no, as nothing would then be left to run on.
  return opposite > 0 && opposite < ends_with(blended, ends_square).size();
}

void end_square_between_opposite_blends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, ends_between_opposite_blends), square);
}

bool come_between_opposite_blends_twice(ENTITY_LIST const& blended) {
  std::vector<end_of_blend> const ends = ends_with(blended, ends_between_opposite_blends);
  // Both ends have to belong to one blend, and no further end in the list may qualify. Then there
  // is a real choice of which to stop.
  return ends.size() == 2 && ends[0].first == ends[1].first && ends_with(blended, ends_square).size() == 2;
}

void end_square_at_one(ENTITY_LIST const& blended, bool at_second) {
  // The flag serves as an index: false takes the start and true the end, as the start is listed
  // first. This holds only while both ends are still free, for setting one takes it off the list.
  auto const [blend, end] = ends_with(blended, ends_between_opposite_blends)[at_second];
  end_square(*blend, end);
}

// Asks about the foot alone, so that ends which already have a stop, or whose chain goes on, count
// as well.
bool come_to_feet(ENTITY_LIST const& blended) {
  return !ends_with(blended, [](ATTRIB_FFBLEND const& blend, blend_end end) {
            EDGE* const edge = blend.blended_edge();
            return comes_to_a_foot(edge, end_vertex(edge, end));
          }).empty();
}

bool come_to_slight_bends(ENTITY_LIST const& blended) {
  return !ends_with(blended, comes_to_a_slight_bend_inwards).empty();
}

// Uses the same test as the question above, so it sets exactly the ends which that has found,
// unless the attributes have changed in between.
void end_at_slight_bends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, comes_to_a_slight_bend_inwards), square);
}

bool come_to_dents(ENTITY_LIST const& blended) { return !ends_with(blended, comes_to_a_dent).empty(); }

void end_at_dents(ENTITY_LIST const& blended) { set_stop_angles(ends_with(blended, comes_to_a_dent), square); }

}  // namespace qel
