/*
 * Works out how the blends on neighbouring edges bear on one another, and writes the attributes
 * that follow from it. One group of functions reads the blends round a vertex: it tells where
 * convex and concave ones mix, and which corners are blended all round and so get a vertex blend.
 * The other carries a round along a chain: the edges are sorted, each link gets its radii in chain
 * direction, these are spread until the joints agree, and edges without a blend are given one. The
 * state they share is the attributes on the edges and vertices.
 */
#include "blnd/blend_api/edge_utilities.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/flat_walls.hpp"
#include "blnd/blend_api/vertex_setters.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_conversion.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

int get_ATTRIB_BLEND_TYPE() { return ATTRIB_BLEND_TYPE; }
int get_ATTRIB_ROUND_TYPE() { return ATTRIB_ROUND_TYPE; }
int get_ATTRIB_CHAMFER_TYPE() { return ATTRIB_CHAMFER_TYPE; }

namespace {

// Counts only edges that are listed, carry a blend and do not stop short of the vertex. The first
// clear convexity met is the reference, and a different clear one makes a mixture: convex, convex,
// concave is mixed, while other_edge_class decides nothing. Chamfers together with rounds are
// refused. Rounds on every edge count only if all_corners_parted answers yes and they do not
// outgrow touching edges. Chamfers on every edge count unless any valence is allowed and the
// vertex has a blend of its own.
bool has_mixed_blends(VERTEX const* vertex, ENTITY_LIST const& listed) {
  bool const any_valence = convexities_may_mix_at_any_vertex();
  std::vector<EDGE*> edges = edges_around(vertex);
  // Done before the count, so that four edges, one of which parts nothing, pass as a vertex of
  // three.
  if (corners_pass_over_edges_that_part_nothing()) std::erase_if(edges, parts_nothing);
  if (edges.size() < 3 || (edges.size() > 3 && !any_valence)) return false;

  edge_convexity_class reference = other_edge_class;
  bool mixed = false;
  std::size_t chamfers = 0, rounds = 0;
  for (EDGE const* edge : edges) {
    ATTRIB_BLEND const* blend = find<ATTRIB_BLEND>(edge);
    if (!blend || !listed.contains(edge) || stops_short_of(vertex, edge)) continue;
    ++(is_chamfer(blend) ? chamfers : rounds);
    edge_convexity_class const kind = blend_edge_convexity(edge);
    if (reference == other_edge_class) reference = kind;
    mixed |= kind != other_edge_class && kind != reference;
  }
  if (!mixed || (chamfers > 0 && rounds > 0)) return false;
  if (rounds == edges.size()) return all_corners_parted::any() && !outgrow_touching_edges(vertex, listed);
  return chamfers < edges.size() || !any_valence || !find<ATTRIB_BLEND>(vertex);
}

// The vertices at which two of the edges meet, in the order in which the second edge turns up.
std::vector<VERTEX*> shared_vertices(ENTITY_LIST const& ents) {
  // A vertex goes into the first list when it is first met and into the second when it is met
  // again. A closed edge meets its own vertex twice and so shares it by itself.
  ENTITY_LIST seen, shared;
  for (ENTITY const* entity : ents) {
    EDGE const* edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    for (VERTEX* vertex : {edge->start(), edge->end()}) (seen.contains(vertex) ? shared : seen).add(vertex);
  }
  return shared.array<VERTEX>();
}

// None unless they run side by side on one face, as the foot of a hub and the rim of its disc do.
std::optional<double> land_between(EDGE const* one, EDGE const* other) {
  bool const share_a_face = std::ranges::any_of(faces_of(one), [&](FACE* face) { return other->coedge(face); });
  if (!share_a_face) return std::nullopt;
  if (is_linear_edge(one) && is_linear_edge(other)) {
    // Measured from the middle of the first edge. If the nearest point lies off to one side, the
    // vector is not square to the edge and its length is no width of a land, so even parallel
    // edges then have none.
    QELvector const across = closest_point_on_edge(other, one->mid_pos()).position - one->mid_pos();
    bool const are_side_by_side = biparallel(edge_mid_dir(one), edge_mid_dir(other), QELresnor) &&
                                  perpendicular(across, edge_mid_dir(one), QELresnor);
    return are_side_by_side ? std::optional(across.len()) : std::nullopt;
  }
  if (!is_elliptical_edge(one) || !is_elliptical_edge(other)) return std::nullopt;
  auto const &inner = as<ellipse>(one->geometry()->equation()), &outer = as<ellipse>(other->geometry()->equation());
  // Two circles about one centre leave a ring between them: radii of 10 and 7 give a land of 3,
  // whichever comes first.
  return inner.circular() && outer.circular() && same_point(inner.centre, outer.centre)
             ? std::optional(std::fabs(inner.major_axis_length() - outer.major_axis_length()))
             : std::nullopt;
}

// Takes each pair once, by the order of addresses. Reaches of 2 and 2 use up a land of 3 but not
// one of 4, where the blends just touch; the tolerance keeps that case out. A land without width
// is passed over.
bool use_up_a_land(ENTITY_LIST const& blended) {
  std::vector<EDGE const*> edges;
  for (ENTITY const* entity : blended) {
    if (is_EDGE(entity)) edges.push_back(static_cast<EDGE const*>(entity));
  }
  return std::ranges::any_of(edges, [&](EDGE const* one) {
    return std::ranges::any_of(edges, [&](EDGE const* other) {
      std::optional<double> const land = one < other ? land_between(one, other) : std::nullopt;
      return land && *land > QELresabs && *land < reach_of_blend(one) + reach_of_blend(other) - QELresabs;
    });
  });
}

// Both whole_corners and mark_blend_vertices take their edges from here, so that the test of a
// corner and the choice of its bulge rest on the same ones.
std::vector<COEDGE*> corner_fan(VERTEX* vertex) {
  std::vector<COEDGE*> fan = coedges_leaving(vertex);
  if (corners_pass_over_edges_that_part_nothing())
    std::erase_if(fan, [](COEDGE const* coedge) { return parts_nothing(coedge->edge()); });
  if (walls_may_be_laid_flat()) std::erase_if(fan, [](COEDGE const* coedge) { return is_slight_bend(coedge->edge()); });
  return fan;
}

}  // namespace

// Holds where more than two edges leave the vertex along one line, in either sense. The land is
// sought among all the blended edges, so one that lies away from this vertex counts as well.
bool outgrow_touching_edges(VERTEX const* vertex, ENTITY_LIST const& blended) {
  std::vector<EDGE*> const edges = edges_around(vertex);
  return edges.size() > 2 &&
         std::ranges::all_of(edges,
                             [&](EDGE const* edge) {
                               return biparallel(edge_dir_at(edge, vertex), edge_dir_at(edges.front(), vertex),
                                                 res_near_tangent.value());
                             }) &&
         use_up_a_land(blended);
}

// Without a list the answer comes at the first such vertex. With one, all of them are collected
// and the answer is whether the list holds anything, so it has to come in empty.
bool edges_mix_blends(ENTITY_LIST const& edges, opt_ref<ENTITY_LIST> vertices) {
  if (edges.iteration_count() == 1) return false;
  ENTITY_LIST ends;
  for (ENTITY const* entity : edges) {
    if (EDGE const* edge = entity_cast<EDGE>(entity)) ends.add({edge->start(), edge->end()});
  }
  for (VERTEX* vertex : ends.array<VERTEX>()) {
    if (!has_mixed_blends(vertex, edges)) continue;
    if (!vertices) return true;
    vertices->add(vertex);
  }
  return vertices && !vertices->empty();
}

bool have_one_size(ENTITY_LIST const& ents) {
  // Each blend is held against the first one found, not against its neighbour, so that small
  // differences cannot add up along the list. Entities without a blend agree with anything, and a
  // list without blends has one size.
  ATTRIB_FFBLEND const* first = nullptr;
  return std::ranges::all_of(ents, [&](ENTITY const* entity) {
    auto const* const blend = is_EDGE(entity) ? find<ATTRIB_FFBLEND>(entity) : nullptr;
    if (!first) first = blend;
    return !blend || (blend->identity() == first->identity() &&
                      std::abs(blend->blend_size(true) - first->blend_size(true)) < QELresabs);
  });
}

ENTITY_LIST whole_corners(ENTITY_LIST const& ents) {
  ENTITY_LIST corners;
  if (ents.iteration_count() < 2) return corners;
  // An edge without a partner coedge rules its corner out, as does one that is not listed, has no
  // blend or stops short. The coedges leave the vertex, so their start is the corner itself.
  auto const takes_part = [&](COEDGE const* coedge) {
    return coedge->partner() && find<ATTRIB_BLEND>(coedge->edge()) && ents.contains(coedge->edge()) &&
           !stops_short_of(coedge->start(), coedge->edge());
  };
  for (VERTEX* vertex : shared_vertices(ents)) {
    std::vector<COEDGE*> const fan = corner_fan(vertex);
    if (fan.size() < 3 || !std::ranges::all_of(fan, takes_part)) continue;
    if (edges_of_touching_outline(vertex, fan.front()->edge()).empty()) corners.add(vertex);
  }
  return corners;
}

void mark_blend_vertices(ENTITY_LIST const& ents, opt_ref<ENTITY_LIST> vertices, double bulge, double setback) {
  auto const concurrent = [](COEDGE const* coedge) { return find<ATTRIB_CONC_BLEND>(coedge->edge()); };
  // The concurrent attribute is asked first. Failing that, the plain one can be relied on, as
  // whole_corners lets a corner through only when every edge of its fan has one.
  auto const chamfered = [&](COEDGE const* coedge) {
    ATTRIB_CONC_BLEND const* const blend = concurrent(coedge);
    return blend ? blend->is_chamfer() : is_chamfer(find<ATTRIB_BLEND>(coedge->edge()));
  };

  for (VERTEX* vertex : whole_corners(ents).array<VERTEX>()) {
    std::vector<COEDGE*> const fan = corner_fan(vertex);
    // An automatic setback overrides the bulge passed in, anew for each vertex: 0 with flat
    // patches or where every edge is chamfered, otherwise 1. With another setback the caller's
    // bulge holds throughout.
    if (setback == automatic_setback) bulge = flat_patches::any() || std::ranges::all_of(fan, chamfered) ? 0.0 : 1.0;
    // A vertex blend that is there already keeps its bulge and setback, but its vertex is still
    // reported.
    if (!find<ATTRIB_BLEND>(vertex)) {
      check_outcome(api_set_vblend(vertex, bulge, setback));
      if (std::ranges::all_of(fan, concurrent)) {
        option_scope const on(blend_concurrent, 1);  // They have been converted, whatever it says now.
        convert_to_conc_blends({vertex});
      }
    }
    if (vertices) vertices->add(vertex);
  }
}

outcome vertex_blends(ENTITY_LIST const& vertices, double setback, double bulge, bool automatic) {
  if (vertices.empty()) return GEOMHUSK_NO_EDGES;
  // All entities are checked before the first is changed. In automatic mode the setback passed in
  // is not used.
  if (!std::ranges::all_of(vertices, is_VERTEX)) return GEOMHUSK_WRONG_ENTITY;
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    check_outcome(automatic ? api_set_vblend_auto(vertex, bulge) : api_set_vblend(vertex, bulge, setback));
  }
  return {};
}

// Grows the chain from the first edge at both its ends. A link is reversed when its edge runs
// against the chain: after AB, the edge CB joins B with its end, is marked so, and C becomes the
// tail. Of several edges, those that join are taken out of the list, and the ones left in it touch
// neither end.
edge_chain sort_edges_with_sense(ENTITY_LIST& edges) {
  auto* first = static_cast<EDGE*>(edges.first());
  if (!first) return {};
  edge_chain chain{{{first, false}}};
  VERTEX* head = first->start();
  VERTEX* tail = first->end();

  auto const attach = [&](EDGE* edge) {
    if (edge->start() == tail || edge->end() == tail) {
      chain.links.push_back({edge, edge->start() != tail});
      tail = edge->other_vertex(tail);
    } else if (edge->start() == head || edge->end() == head) {
      chain.links.insert(chain.links.begin(), {edge, edge->start() == head});
      head = edge->other_vertex(head);
    } else {
      return false;
    }
    edges.remove(edge);
    return true;
  };

  // An attached edge may open the way for one that was refused before, so the search begins again
  // after each, until a whole pass attaches nothing.
  if (edges.iteration_count() > 1) {
    edges.remove(first);
    while (std::ranges::any_of(edges.array<EDGE>(), attach)) continue;
  }
  // In a ring the last edge brings the tail back to the head: AB, BC and CA move it to B, C and
  // then A. A lone closed edge passes too.
  chain.closed = head == tail;
  return chain;
}

namespace {

// Lower than a real radius, so that the real one wins in agree, and distinct from 0, which stands
// for a blend that has faded out.
constexpr double unset_radius = -1.0;

// Where the chain enters an edge and where it leaves it.
struct radius_pair {
  double in = unset_radius;
  double out = unset_radius;
};

radius_pair end_radii(ATTRIB_VAR_BLEND const& blend, EDGE const* edge) {
  // Two zeros are taken as no stored radii, and the law is asked at both ends of the curve
  // instead. The result follows the edge, not the chain; radii_of turns it.
  if (blend.start_rad() != 0.0 || blend.end_rad() != 0.0) return {blend.start_rad(), blend.end_rad()};
  std::unique_ptr<var_radius> const law = blend.make_radius_object();
  QELinterval const range = edge->curve_range();
  return {law->radius(range.start_pt()), law->radius(range.end_pt())};
}

radius_pair radii_of(edge_chain::link const& link) {
  ATTRIB_BLEND const* blend = find<ATTRIB_BLEND>(link.edge);
  // A constant round reads the same from both ends, so only a variable blend has to be turned for
  // a reversed link. No blend, or one of another kind, leaves both ends unset.
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(blend)) return {round->radius(), round->radius()};
  auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  if (!variable) return {};
  radius_pair radii = end_radii(*variable, link.edge);
  if (link.reversed) std::swap(radii.in, radii.out);
  return radii;
}

// Sets both to the larger, so that a radius takes the place of none. Answers whether they differed.
bool agree(double& a, double& b) {
  if (a == b) return false;
  a = b = std::max(a, b);
  return true;
}

void fill_unset_end(radius_pair& radii) {
  if (radii.in == unset_radius || radii.out == unset_radius) agree(radii.in, radii.out);
}

// False when all the joints agreed already.
bool spread_radii(std::vector<radius_pair>& radii, bool closed) {
  // From {2, 3} and two unset links, the first pass makes the second {3, 3} and the next brings 3
  // to the third. Values only rise, and only to ones already present, so the passes come to an
  // end. There must be at least one link, as the last is settled afterwards.
  bool any_change = false;
  for (bool changed = true; changed; any_change |= changed) {
    changed = false;
    for (std::size_t k = 0; k + 1 < radii.size(); ++k) {
      changed |= agree(radii[k].out, radii[k + 1].in);
      fill_unset_end(radii[k]);
    }
  }
  if (closed) {
    // In a ring of {2, 3} and one unset link, the second has got 3 where it is entered and now
    // takes 2 where it is left, so that it leads back to the first.
    agree(radii.front().in, radii.back().out);
  } else {
    fill_unset_end(radii.back());
  }
  return any_change;
}

// The radii come in chain direction and are turned to the edge's own for a reversed link. Ends
// closer than the tolerance make a constant round.
void set_round(edge_chain::link const& link, radius_pair radii) {
  if (std::abs(radii.in - radii.out) < QELresabs) {
    check_outcome(api_set_const_rounds({link.edge}, radii.in));
  } else {
    if (link.reversed) std::swap(radii.in, radii.out);
    check_outcome(api_set_var_blends({link.edge}, radii.in, radii.out));
  }
  undo_conversion_from_space({link.edge});
}

// Blends made beside it may have asked for its radius when its edge was longer. Radii that were given at the ends of
// that hold at those of what is left, where the rounds put there take over without a slope.
void calibrate_anew(edge_chain::link const& link) {
  auto* const blend = find<ATTRIB_VAR_BLEND>(link.edge);
  // Only a blend whose sequence starts and ends on the same edge is measured anew.
  if (!blend || !blend->calibrated() || blend->edge_seq_start() != blend->edge_seq_end()) return;
  if (blend->start_rad() != 0.0 || blend->end_rad() != 0.0)
    blend->set_radius(two_ends, blend->start_rad(), blend->end_rad());
  blend->uncalibrate_radius();
  blend->remove_geometry();
}

// A blend that no plain round continues: an elliptical one, one of a fixed width, or a rounded chamfer.
ATTRIB_VAR_BLEND* shaped_blend_on(EDGE const* edge) {
  auto* const blend = find<ATTRIB_VAR_BLEND>(edge);
  std::unique_ptr<var_radius> const law = blend ? blend->make_radius_object() : nullptr;
  return law && (blend->two_radii() || !blend->ent_ent_blend_implemented() || !law->has_radius_function()) ? blend
                                                                                                           : nullptr;
}

// Tells whether a blend looks the same from both ends. A radius function has to be constant. Other
// laws are held against their mirror image, with the sides exchanged too, because what lies left
// of an edge lies right of it when it is followed backwards.
bool is_even(ATTRIB_VAR_BLEND const& blend) {
  return std::ranges::all_of(both_blend_sides, [&](blend_surface_side side) {
    std::unique_ptr<var_radius> const law = blend.make_radius_object(side), turned = law->copy();
    if (law->has_radius_function()) return law->is_const(nullptr);
    turned->reverse();
    turned->exchange_sides();
    return law->same(*turned, QELresabs);
  });
}

// Serves only a neighbour without a blend. The copy is turned if just one of the two links runs
// against the chain, and it drops the calibration that belonged to the edge it came from.
void continue_shaped_blend(edge_chain::link const& from, edge_chain::link const& to) {
  ATTRIB_VAR_BLEND const* const blend = find<ATTRIB_BLEND>(to.edge) ? nullptr : shaped_blend_on(from.edge);
  if (!blend) return;
  if (!is_even(*blend)) bl_sys_error(BL_UNFIN_SHEET, to.edge);
  ATTRIB_VAR_BLEND* const more = blend->copy();
  if (from.reversed != to.reversed) more->reverse();
  more->move(to.edge);
  more->set_new_sequence(to.edge, to.edge, to.edge->geometry());
  more->uncalibrate_radius();
}

}  // namespace

// Sorting takes edges out of its list, so this works on a copy and the caller's stays whole.
void carry_rounds_along(ENTITY_LIST edges, ENTITY_LIST& sequence) {
  edge_chain const chain = sort_edges_with_sense(edges);
  // Each link can pass on what it has just been given, so one sweep reaches the end of the chain,
  // and the second serves the links before: of three, 2 hands to 1, then 1 to 0. This has to
  // precede the reading of the radii, in which the new blends count.
  for (std::size_t k = 1; k < chain.links.size(); ++k) continue_shaped_blend(chain.links[k - 1], chain.links[k]);
  for (std::size_t k = chain.links.size(); k-- > 1;) continue_shaped_blend(chain.links[k], chain.links[k - 1]);
  std::vector<radius_pair> radii;
  for (edge_chain::link const& link : chain.links) {
    sequence.add(link.edge);
    radii.push_back(radii_of(link));
  }
  if (!spread_radii(radii, chain.closed)) return;
  for (edge_chain::link const& link : chain.links) calibrate_anew(link);
  for (std::size_t k = 0; k < radii.size(); ++k) {
    // A blend that is there stays, even where its joint was raised: 2 beside 3 gives a joint of 3,
    // but neither edge is written.
    if (find<ATTRIB_BLEND>(chain.links[k].edge)) continue;
    // A blend that has faded out to nothing does not go on.
    if (std::max(radii[k].in, radii[k].out) < QELresabs) {
      sequence.remove(chain.links[k].edge);
    } else {
      set_round(chain.links[k], radii[k]);
    }
  }
}

// The sequence is filled only when the answer is done. Fewer than two edges leave nowhere to carry
// the round.
propagation propogate_round_attribute(EDGE* edge, ENTITY_LIST& sequence) {
  ATTRIB_BLEND const* blend = find<ATTRIB_BLEND>(edge);
  if (!blend) return propagation::nothing_to_do;
  if (is_chamfer(blend)) return propagation::chamfer;

  ENTITY_LIST edges{edge};
  check_outcome(api_smooth_edge_seq(edge, edges));
  if (edges.iteration_count() < 2) return propagation::nothing_to_do;
  carry_rounds_along(edges, sequence);
  return propagation::done;
}

// The copy is reversed when both edges leave the shared vertex or both end in it. Where one ends
// and the other starts, they follow head to tail and it stays as it is. The edge must carry a
// blend.
void go_on_along(EDGE* next, EDGE const* edge, blend_end end) {
  ATTRIB_FFBLEND* const onwards = find_ffblend_attrib(edge)->copy();
  bool const starts_here = next->start() == (end == at_start ? edge->start() : edge->end());
  if (starts_here == (end == at_start)) onwards->reverse();
  onwards->move(next);
}

}  // namespace qel
