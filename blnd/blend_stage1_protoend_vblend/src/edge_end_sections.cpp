/*
 * Finds the section at which an edge blend ends at a blended vertex. The first request there
 * builds the sections of all the edges together and keeps them in caches on the edge blends; each
 * request then takes its own one out. Before building, the vertex is tested for cases that must
 * find their sections by themselves, and these get null. Fresh sections have their corners
 * corrected and are tried out with a patch, unless a living `untried_sections_scope` puts that
 * off. The zero radius setbacks are set during the test, before anything is built.
 */
#include "blnd/blend_stage1_protoend_vblend/edge_end_sections.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/rolling_ball_vertex.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/clear_sections.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/corner_correction.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/oblique_cross_curve.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/oblique_sections.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/section_cache.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/segment_ring.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The living scope, or null. Only one is remembered and its destructor resets this to null, so
// scopes must not be nested.
untried_sections_scope* untried_sections = nullptr;

constexpr double zero_radius_setback_ratio = 1.5;  // To the larger neighbour.
constexpr double first_step = 0.01;                // Of a closed coedge, to tell its two ends apart.

// One for each edge.
std::vector<leaving_blend> blends_leaving(VERTEX const* vertex) {
  ENTITY_LIST edges;
  cap_all_edges(vertex, edges);
  std::vector<leaving_blend> blends;
  for (ENTITY* edge : edges) blends.emplace_back(coedge_leaving(static_cast<EDGE*>(edge), vertex));
  return blends;
}

// A closed edge is listed once at its vertex but has two ends there, so the setback of its other
// end is read through the partner.
bool sharp_or_set_back(leaving_blend const& blend) {
  if (!blend.attribute() || blend.end_data().setback != 0.0) return true;
  COEDGE const* const coedge = blend.coedge();
  return coedge->start() == coedge->end() && leaving_blend(coedge->partner()).end_data().setback != 0.0;
}

// The blends between two of no size go first. What they are given then counts as present, and the
// second step fills in only the zero blends that still have no setback.
void set_back_zero_blends(std::vector<leaving_blend> const& blends) {
  for (leaving_blend const& blend : blends) {
    spclcase_zerorad_setback(blend.coedge());
    if (blend.is_zero() && blend.end_data().setback <= 0.0) {
      blend.set_setback(find_zero_rad_blnd_setback(blend.coedge()));
    }
  }
}

// The order matters: setbacks are looked for before the zero blends are given theirs, or those
// would themselves make the vertex count as set back.
bool needs_own_sections(VERTEX* vertex, COEDGE* coedge, ENTITY_LIST const& atts) {
  std::vector<leaving_blend> const blends = blends_leaving(vertex);
  if (std::ranges::any_of(blends, sharp_or_set_back) || cuspate(vertex)) return true;
  if (std::ranges::any_of(blends, &leaving_blend::is_zero)) set_back_zero_blends(blends);
  return rb_vtx_blnd_possible(vertex, coedge, atts);
}

// Gives up with nothing built if a variable blend has no geometry yet, so that a later request can
// try again.
void fill_caches(VERTEX* vertex, ENTITY_LIST const& atts) {
  std::vector<leaving_blend> const blends = blends_leaving(vertex);
  // A variable radius may have to wait for the round that it continues. Sections made without it would be wrong.
  if (std::ranges::any_of(blends,
                          [&](leaving_blend const& blend) { return blend.variable() && !blend.geometry(atts); }))
    return;
  for (leaving_blend const& blend : blends) {
    // One that is left since the last time may have been moved to meet another that has gone.
    while (retrieve_cache_segend(blend.attribute(), vertex)) continue;
    // All sections are cached before any corner is looked at, since a correction reads and moves
    // the sections of neighbouring edges as well.
    add_cache_segend(blend.attribute(), build_oblq_cross_curve(blend.coedge(), atts, vertex));
  }
  if (!vtx_blnd_simple_1.on()) return;
  // The cache has only one of the two sections of a closed edge, and that could not be moved without the other.
  auto const closed = [](leaving_blend const& blend) { return blend.coedge()->start() == blend.coedge()->end(); };
  if (closed_edges_keep_their_corners() && std::ranges::any_of(blends, closed)) return;
  for (leaving_blend const& blend : blends) analyze_fix_boundaries(blend.coedge(), atts);
}

// Where no patch can be made on the cached sections, others take their place.
void try_caches(ATTRIB_VBLEND* att, ENTITY_LIST const& atts) {
  // Needs a complete ring of open edges. If the fan is open, an edge is closed or a section is
  // missing, the cached sections stay as they are.
  auto* const vertex = static_cast<VERTEX*>(att->owner());
  coedge_fan const around = fan_round(vertex->edge(), vertex, false);
  auto const closed = [](COEDGE const* coedge) { return coedge->start() == coedge->end(); };
  if (around.open || std::ranges::any_of(around.coedges, closed)) return;

  std::vector<std::unique_ptr<segend>> sections;
  for (COEDGE* coedge : around.coedges) {
    segend const* const section = find_cache_segend(leaving_blend(coedge).attribute(), vertex);
    if (!section) return;
    // The trial works on copies, so the originals are still in the cache to be handed out when it
    // succeeds.
    sections.push_back(section->copy());
  }
  if (sections_can_be_joined(att, sections)) return;

  // These come in the order of the coedges. If a blend has no surface the list is empty, the loop
  // does nothing and the first sections stay.
  sections = make_clear_sections(around.coedges, atts);
  for (std::size_t i = 0; i < sections.size(); ++i) {
    ATTRIB_BLEND* const blend = leaving_blend(around.coedges[i]).attribute();
    modify_cache_segend(blend, find_cache_segend(blend, vertex), std::move(sections[i]));
  }
}

// Tells which end of a closed edge a section belongs to, by whether a small step inwards comes
// nearer to it. With the vertex at 0 and the step at 1, a spine position at 5 gives 4 < 5 and lies
// ahead; one at -5 gives 6 > 5 and belongs to the other end.
bool lies_ahead(segend const& section, COEDGE const* closed) {
  QELposition const just_inside = coedge_param_pos(closed, closed->param_range().interpolate(first_step));
  return distance(just_inside, section.spine_pos) < distance(closed->start()->position(), section.spine_pos);
}

}  // namespace

untried_sections_scope::untried_sections_scope() { untried_sections = this; }
untried_sections_scope::~untried_sections_scope() { untried_sections = nullptr; }
bool untried_sections_scope::used_at(ENTITY const* vertex) const { return std::ranges::count(vertices_, vertex) > 0; }

std::unique_ptr<segend> bl_vertedge_geom_new(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge) {
  VERTEX* const vertex = static_cast<VERTEX*>(att->owner());
  ATTRIB_BLEND* const blend = leaving_blend(coedge).attribute();
  // The cache has one section for a closed edge, which may be that of the other end. Then, or when
  // none is cached, this end's is built directly and the cache is left alone.
  if (coedge->start() == coedge->end()) {
    segend const* const cached = find_cache_segend(blend, vertex);
    if (!cached || !lies_ahead(*cached, coedge)) {
      if (std::unique_ptr<segend> section = build_oblq_cross_curve(coedge, atts, vertex)) return section;
    }
  }
  if (std::unique_ptr<segend> section = retrieve_cache_segend(blend, vertex)) return section;

  // A vertex blend that has to find its sections by itself is marked as a rolling ball, which is the usual reason.
  if (!att->rolling_ball_tested()) att->set_rolling_ball(needs_own_sections(vertex, coedge, atts));
  if (att->rolling_ball()) return nullptr;

  fill_caches(vertex, atts);
  if (vtx_blnd_simple_1.on()) {
    if (untried_sections) {
      untried_sections->note_use(vertex);
    } else {
      try_caches(att, atts);
    }
  }
  // Still null if a variable radius made `fill_caches` give up.
  return retrieve_cache_segend(blend, vertex);
}

// Neighbours of sizes 4 and 2 give 1.5 * 4 = 6. When both are 0 there is nothing to scale, and the
// edge itself decides.
double find_zero_rad_blnd_setback(COEDGE* coedge) {
  double const larger = std::max(leaving_blend(anticlockwise_neighbour(coedge)).size(),
                                 leaving_blend(clockwise_neighbour(coedge)).size());
  return larger == 0.0 ? get_edge_based_setback(coedge->edge()) : zero_radius_setback_ratio * larger;
}

// Applies whatever the size of the blend itself, and overwrites a setback that it already has.
void spclcase_zerorad_setback(COEDGE* coedge) {
  if (blnd_zero_rad(anticlockwise_neighbour(coedge)) && blnd_zero_rad(clockwise_neighbour(coedge))) {
    leaving_blend(coedge).set_setback(find_zero_rad_blnd_setback(coedge));
  }
}

}  // namespace qel
