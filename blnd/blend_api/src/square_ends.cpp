#include "blnd/blend_api/src/square_ends.hpp"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double square = 90.0;

using end_of_blend = std::pair<ATTRIB_FFBLEND*, blend_end>;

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
  ffblend_end changed = blend.end_data(end);
  changed.stop_angle = angle;
  blend.set_end_data(end, changed);
}

void set_stop_angles(std::vector<end_of_blend> const& ends, double angle) {
  for (auto const& [blend, end] : ends) set_stop_angle(*blend, end, angle);
}

bool stops_at_edge_end(ATTRIB_FFBLEND const& blend, blend_end end) {
  return stop_angle_at(blend, end) > 0.0 && blend.setback_at(end) < QELresabs;
}

VERTEX* end_vertex(EDGE const* edge, blend_end end) { return end == at_start ? edge->start() : edge->end(); }

// Whether nothing has been asked for there yet.
bool is_free_end(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE const* const edge = blend.blended_edge();
  return edge->start() != edge->end() && stop_angle_at(blend, end) <= 0.0 && !find_vblend_attrib(end_vertex(edge, end));
}

bool runs_on_between_other_faces(EDGE* edge, blend_end end) {
  EDGE const* const next = find_next_edge_between_other_faces(edge, end == at_end);
  return next && !find_ffblend_attrib(next);
}

// Whether no other blend meets this one there, and the wall beyond bends but slightly, towards the blend. Carried on
// under the edge, it would leave a long wedge of that sharp.
bool comes_to_a_slight_bend_inwards(ATTRIB_FFBLEND const& blend, blend_end end) {
  constexpr double slight = 0.0872;  // the sine of 5 degrees
  EDGE* const edge = blend.blended_edge();
  VERTEX const* const vertex = end_vertex(edge, end);
  if (!is_linear_edge(edge) || !is_free_end(blend, end)) return false;
  if (std::ranges::any_of(edges_around(vertex), [&](EDGE* e) { return e != edge && find_ffblend_attrib(e); }))
    return false;
  edge_convexity_class const convexity = blend_edge_convexity(edge);
  edge_convexity_class const opposite = convexity == convex_edge_class ? concave_edge_class : convex_edge_class;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    COEDGE const* const own = side_coedge(edge, side);
    if (!own) return false;
    COEDGE const* const wing = (end == at_start) == (side == left_side) ? own->previous() : own->next();
    FACE const* const beyond = face_across(wing);
    return beyond && is_PLANE(beyond->geometry()) && blend_edge_convexity(wing->edge()) == opposite &&
           cross(sg_get_face_normal(beyond, vertex->position()), coedge_mid_norm(own)).len() <= slight;
  });
}

// Whether the edge goes on into an unlisted one with a bend so slight that the blend would run on over that as well.
bool comes_to_a_slight_bend(EDGE* edge, VERTEX const* vertex, blend_end end) {
  EDGE const* const smooth = find_next_smooth_edge(edge, end == at_end);
  return !smooth && std::ranges::any_of(edges_around(vertex), [&](EDGE const* next) {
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
  edge_tangency_cache arrival;
  return std::ranges::any_of(edges_around(vertex), [&](EDGE* next) {
    return next != edge && find_ffblend_attrib(next) && blend_edge_convexity(next) == blend_edge_convexity(edge) &&
           smooth_blnd_tan_edges(edge, vertex, arrival, next);
  });
}

bool ends_square(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE* const edge = blend.blended_edge();
  VERTEX* const vertex = end_vertex(edge, end);
  return is_free_end(blend, end) &&
         (runs_on_between_other_faces(edge, end) || comes_to_a_slight_bend(edge, vertex, end) ||
          (comes_to_a_foot(edge, vertex) && !goes_on_in_its_chain(edge, vertex)));
}

}  // namespace

void end_square(ATTRIB_FFBLEND& blend, blend_end end) { set_stop_angle(blend, end, square); }

bool have_stops_at_edge_ends(ENTITY_LIST const& blended) { return !ends_with(blended, stops_at_edge_end).empty(); }

void drop_stops_at_edge_ends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, stops_at_edge_end), 0.0);
}

bool may_end_square(ENTITY_LIST const& blended) { return !ends_with(blended, ends_square).empty(); }

void end_square(ENTITY_LIST const& blended) { set_stop_angles(ends_with(blended, ends_square), square); }

bool come_to_feet(ENTITY_LIST const& blended) {
  return !ends_with(blended, [](ATTRIB_FFBLEND const& blend, blend_end end) {
            EDGE* const edge = blend.blended_edge();
            return comes_to_a_foot(edge, end_vertex(edge, end));
          }).empty();
}

bool come_to_slight_bends(ENTITY_LIST const& blended) {
  return !ends_with(blended, comes_to_a_slight_bend_inwards).empty();
}

void end_at_slight_bends(ENTITY_LIST const& blended) {
  set_stop_angles(ends_with(blended, comes_to_a_slight_bend_inwards), square);
}

}  // namespace qel
