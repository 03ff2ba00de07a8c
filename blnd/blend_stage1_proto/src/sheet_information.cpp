/*
 * Marks the edges and vertices of a blend's sheet face with where they meet the supports and which
 * end of a cap is to be favoured. munge_attributes goes round the face, sorts each coedge that
 * carries a segment into end cap, cross, side cap or spring, hands it to the matching attach
 * function, and then deals with the vertex at the coedge's end. A cap is described by two
 * intercepts taken from the contacts at its ends. They are worked out along the coedge but stored
 * on the edge, so a reversed coedge has the pair swapped first.
 */
#include "blnd/blend_stage1_proto/sheet_information.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_proto/src/sheet_vertices.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Stands in for a distance when the loop walk cannot get from one coedge to the other. It is
// finite, so it can go through the same ratio and mean tests as a real distance.
constexpr double unreachable_distance = 1.0e10;
// Two distances that differ by less than this fraction of their mean do not tell the ends apart.
constexpr double nearly_equal_fraction = 0.2;
// Squared sines.
constexpr double nearly_parallel = 0.03;
// As angles, the two limits are about 10 degrees (sine 0.173, squared 0.03) and 60 degrees (sine
// 0.866, squared 0.75). Anything between them counts as neither parallel nor square.
constexpr double nearly_square = 0.75;

// True when no spring on the face is linked, at either end of its sequence, to a coedge of some
// other edge. Missing links do not count against it, and a face without springs passes.
bool springs_keep_to_edge(FACE const* face, EDGE const* edge) {
  auto const elsewhere = [&](COEDGE const* coedge) { return coedge && coedge->edge() != edge; };
  return std::ranges::none_of(coedges_of(face), [&](COEDGE const* coedge) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    return is_spring_edge(segment) && (elsewhere(segment->start_seq_coed()) || elsewhere(segment->end_seq_coed()));
  });
}

// If the two coedges have both vertices in common, the start of `a` wins.
VERTEX* shared_vertex(COEDGE const* a, COEDGE const* b) {
  for (VERTEX* vertex : {a->start(), a->end()}) {
    if (vertex == b->start() || vertex == b->end()) return vertex;
  }
  return nullptr;
}

// At a vertex of four edges, the one that is neither blended nor crossed by a spring, if it parts the two faces beyond.
EDGE const* edge_opposite(VERTEX const* vertex, EDGE const* blended, COEDGE const* a, COEDGE const* b) {
  std::vector<EDGE*> edges = edges_around(vertex);
  if (edges.size() != 4 || !a->partner() || !b->partner() || !a->loop() || !b->loop()) return nullptr;
  // Exactly three edges have to go here. If `a` and `b` lie on the same edge only two do, and the
  // size test below then rejects the corner.
  std::erase_if(edges, [&](EDGE const* edge) { return edge == blended || edge == a->edge() || edge == b->edge(); });
  if (edges.size() != 1) return nullptr;

  COEDGE const* coedge = edges.front()->coedge();
  if (!edges.front()->geometry() || !coedge || !coedge->partner()) return nullptr;
  LOOP const *one = coedge->loop(), *other = coedge->partner()->loop();
  LOOP const *beyond_a = a->partner()->loop(), *beyond_b = b->partner()->loop();
  bool const parts_them = (one == beyond_a && other == beyond_b) || (one == beyond_b && other == beyond_a);
  // The loops are tested for null because two missing loops would compare equal above and pass for
  // a match.
  return one && other && parts_them ? edges.front() : nullptr;
}

// The end whose edge goes straight on through the vertex, when the other's meets that line squarely.
cap_preferred_end end_preferred_by_corner(EDGE const* blended, COEDGE const* from, COEDGE const* to) {
  VERTEX const* vertex = shared_vertex(from, to);
  // The two coedges may also meet somewhere away from the blended edge, and such a corner says
  // nothing about this end of the blend.
  if (!vertex || (vertex != blended->start() && vertex != blended->end())) return cap_prefer_neither;
  EDGE const* opposite = edge_opposite(vertex, blended, from, to);
  if (!opposite) return cap_prefer_neither;

  QELunit_vector const direction = edge_dir_at(opposite, vertex);
  // The length of the cross product of two unit vectors is the sine of the angle between them.
  // Squared, it has no sign, so it does not matter whether an edge points towards the vertex or
  // away from it: 5 and 175 degrees both give about 0.008.
  double const from_sine = (edge_dir_at(from->edge(), vertex) * direction).len_sq();
  double const to_sine = (edge_dir_at(to->edge(), vertex) * direction).len_sq();
  if (from_sine < nearly_parallel && to_sine > nearly_square) return cap_prefer_end;
  if (to_sine < nearly_parallel && from_sine > nearly_square) return cap_prefer_start;
  return cap_prefer_neither;
}

// The end that is much the nearer to the blended edge, going along the boundaries of the supports.
cap_preferred_end end_preferred_by_loops(EDGE const* blended, intercept const& from, intercept const& to,
                                         blend_end end) {
  COEDGE const* beside = coedge_leaving(blended, end);
  if (!beside || !from.coedge() || !to.coedge()) return cap_prefer_neither;
  // The two supports are walked in opposite directions, one forward and the other backward, with
  // the roles exchanged at the other end of the blend. A blended edge without a partner coedge is
  // no problem, since loop_distance takes a null target as unreachable.
  double const from_distance = loop_distance(from.pos, from.coedge(), beside, end == at_start);
  double const to_distance = loop_distance(to.pos, to.coedge(), beside->partner(), end == at_end);
  if (to_distance > much_further * from_distance) return cap_prefer_start;
  if (from_distance > much_further * to_distance) return cap_prefer_end;

  double const mean = 0.5 * (from_distance + to_distance);
  // Distances of 1.0 and 1.1 have a mean of 1.05 and differ by 0.1, which is less than 0.21, so
  // the corner is asked. Two unreachable distances differ by nothing and count as nearly equal
  // too. When both are practically zero the corner is not asked, and the choice is left to the
  // later tests.
  bool const undecided = mean > QELresabs && std::fabs(from_distance - to_distance) < nearly_equal_fraction * mean;
  if (!undecided || !corners_decide_between_equal_starts()) return cap_prefer_neither;
  return end_preferred_by_corner(blended, from.coedge(), to.coedge());
}

// Where the spring comes to the plane of the wall at the end of the edge, the cap lies in that, while on the other side
// the spring may have run into something else.
cap_preferred_end end_preferred_by_wall(ATT_BL_SEG const* cap) {
  bool const from_wall = cap->start()->shadow_capping_coed() != nullptr;
  bool const to_wall = cap->end()->shadow_capping_coed() != nullptr;
  // A wall on both sides, or on neither, does not tell the ends apart.
  if (!springs_end_at_thin_walls() || from_wall == to_wall) return cap_prefer_neither;
  return from_wall ? cap_prefer_start : cap_prefer_end;
}

// The end that lies further in along the blend.
cap_preferred_end end_preferred_by_parameter(ATT_BL_SEG const* cap) {
  double from = cap->start()->param();
  double const to = cap->end()->param();
  // On a closed blend the parameters may lie on different sides of the seam, so `from` is first
  // moved by whole periods to be next to `to`. With a period of 10, 9.8 and 0.3 would compare the
  // wrong way round, while -0.2 and 0.3 do not.
  if (periodic_blend(cap->support())) from = nearest_periodic(from, cap->support()->point_curve->param_period(), to);
  // This always picks an end, which makes it the last resort of attach_endcap_atts. For a cap that
  // starts on the left, parameters 1 and 2 prefer the end and 2 and 1 the start; for the other
  // kind it is the reverse.
  return (from < to) == starts_on_left(cap) ? cap_prefer_end : cap_prefer_start;
}

// What an intercept marker needs to know about one end of a side cap. It is kept together so that
// a reversed coedge can exchange both ends in a single swap.
struct side_cap_end {
  intercept incpt;
  cap_start_node::endcap_nature nature = cap_start_node::no_endcap;
  bool attempted = false;
};

// Only the first cross segment met in the given direction counts, whatever lies beyond it. A ring
// without any gives false.
bool next_cross_is_lost(COEDGE const* from, bool forward) {
  std::vector<COEDGE*> ring = ring_of(from);
  if (!forward) std::ranges::reverse(ring);
  for (COEDGE const* coedge : ring) {
    if (ATT_BL_SEG const* segment = find_seg_attrib(coedge); runs_across(segment)) return segment->lose_flag;
  }
  return false;
}

// A contact on a face goes through make_incpt, which expects to be told whether the boundary is
// being entered; that is the case at the end of the cap. Other contacts make their own intercept.
intercept side_cap_intercept(blend_int* contact, blend_end end) {
  if (blend_int_face const* on_face = as_face_contact(contact)) return make_incpt(on_face, end == at_end);
  intercept result;
  contact->make_intercept(result, end, {.capping = true, .use_shadow = true});
  return result;
}

// Where a remote stretch begins or ends, the cap may turn out to be one across the end of the blend.
side_cap_end describe_side_cap_end(ATT_BL_SEG const* cap, blend_end which_end) {
  side_cap_end end{side_cap_intercept(cap->contact(which_end), which_end)};
  end.attempted = cap->delay_capping();
  if (cap->delay_capping() || !cap->remote) return end;

  COEDGE const* coedge = cap->coedge();
  ATT_BL_SEG const* neighbour = find_seg_attrib(which_end == at_end ? coedge->next() : coedge->previous());
  // A neighbour that is remote and not lost continues the stretch, so this is not where it begins
  // or ends.
  if (!neighbour || (neighbour->remote && !neighbour->lose_flag)) return end;
  // The first search goes from this end along the cap and on past its far end. If the cross found
  // there is lost, the matter is settled. Otherwise the search goes the other way, and a lost
  // cross on that side only marks the end as attempted.
  if (next_cross_is_lost(coedge, which_end == at_start)) {
    end.nature = cap_start_node::definite_endcap;
  } else {
    end.nature = cap_start_node::possible_endcap;
    end.attempted = next_cross_is_lost(coedge, which_end == at_end);
  }
  return end;
}

// False when there are none, or those that there are do not count.
bool record_crossed_edges(VERTEX* vertex, face_face_int const& crossing, COEDGE* key_coedge) {
  // Without an entering coedge nothing is recorded, even if there is a leaving one, and the caller
  // falls back on the face.
  if (!crossing.entering) return false;
  auto const runs_along_coedge = [&](bool entering) {
    // An edge that the spring merely runs along is left out, unless the crossing is a proper one
    // or the version switch asks for such edges as well.
    if (crossed_edges_are_recorded_even_along_a_spring() || crossing.tang == tang_cross) return false;
    return (entering ? crossing.along_entering() : crossing.along_leaving()) == cont_on;
  };
  bool recorded = false;
  for (bool entering : {true, false}) {
    COEDGE* coedge = entering ? crossing.entering : crossing.leaving;
    if (!coedge || runs_along_coedge(entering)) continue;
    add_adjedge_att(vertex, coedge->edge(), entering ? crossing.entering_param : crossing.leaving_param, coedge,
                    key_coedge);
    recorded = true;
  }
  return recorded;
}

// A vertex gets one record for each face; the first one stays, with its parameters and its key
// coedge.
void record_face(VERTEX* vertex, blend_int const* contact, FACE* face, COEDGE* key_coedge) {
  for (ATTRIB_ADJFACE const* record : attribs_of<ATTRIB_ADJFACE>(vertex)) {
    if (record->face() == face) return;
  }
  bl_par_info where;
  // The uv position is stored only if the surface is parametric and the support returns a position
  // on a face; otherwise the record goes without.
  if (face->geometry()->equation().parametric()) where = contact->support()->param(contact->point(), contact->param());
  new ATTRIB_ADJFACE(vertex, face,
                     opt_ref<QELpar_pos const>::from_pointer(where.kind == bl_par_face ? &where.uv : nullptr),
                     key_coedge);
}

// Compares as finely as both sides allow. With coedges and keys on both, the coedge and the edge
// of the key must agree. With coedges alone, they are compared only for tolerant edges or
// vertices. In all other cases the same edge is enough, so the two coedges of an ordinary edge
// share a record.
bool same_adjedge(ATTRIB_ADJEDGE const* record, VERTEX const* vertex, EDGE const* edge, COEDGE const* coedge,
                  COEDGE const* key_coedge) {
  if (coedge && record->coedge()) {
    if (key_coedge && record->key_coedge()) {
      return coedge == record->coedge() && key_coedge->edge() == record->key_coedge()->edge();
    }
    if (is_TEDGE(edge) || is_TVERTEX(vertex)) return coedge == record->coedge();
  }
  return edge == record->edge();
}

bool all_contacts_at(blend_int const* contact) {
  return std::ranges::all_of(contact->support()->contacts(),
                             [&](blend_int const* other) { return same_point(other->point(), contact->point()); });
}

}  // namespace

void munge_attributes(FACE* face, ffsegment* segment, COEDGE* start_rel_coedge, COEDGE* end_rel_coedge,
                      bl_end_condition start_cond, bl_end_condition end_cond, ENTITY_LIST& del_list) {
  ATTRIB_FFBLEND const* blend = segment->ffbl_attrib;
  EDGE* edge = blend->blended_edge();
  // The test for an edge comes first because side_coedge is later called on it, and a blend
  // without a blended edge has none to give.
  bool const keyed = edge && vertices_refer_to_their_side_of_the_edge() && springs_keep_to_edge(face, edge);

  for (COEDGE const* coedge : coedges_of(face)) {
    ATT_BL_SEG const* own = find_seg_attrib(coedge);
    if (!own) continue;
    // The order of these tests matters to a segment that satisfies more than one: it is treated as
    // the first kind that fits.
    if (is_end_cap(own)) {
      attach_endcap_atts(own, edge, segment, start_rel_coedge, end_rel_coedge, start_cond, end_cond, false);
    } else if (own->cross()) {
      attach_cross_atts(own, edge, segment, start_rel_coedge, end_rel_coedge);
    } else if (own->cap()) {
      attach_sidecap_atts(own, remote_ints.on(), blend->convex());
    } else {
      attach_spring_atts(own, segment, del_list);
    }

    // Only the vertex at the end of the coedge is dealt with, as the one at its start belongs to
    // the coedge before. A coedge without a segment has been skipped above, and its end vertex
    // with it.
    if (ATT_BL_SEG const* next = find_seg_attrib(coedge->next()); is_pointy_corner(own, next)) {
      attach_pointy_atts(coedge->end(), own, next, edge);
    } else {
      attach_vertex_atts(coedge->end(), blend,
                         keyed ? side_coedge(edge, on_left(own->end()) ? left_side : right_side) : nullptr);
    }
  }
}

void attach_cross_atts(ATT_BL_SEG const* cross, EDGE* blended_edge, ffsegment* segment, COEDGE* start_rel_coedge,
                       COEDGE* end_rel_coedge) {
  blend_end const end = starts_on_left(cross) ? at_start : at_end;
  // Where another segment of the blend follows on at this end, the cross edge is not an outer end
  // of the sheet and gets no marker.
  if (cross->lose_flag || (segment && (end == at_start ? segment->prev : segment->next))) return;

  // A coedge given by the caller takes precedence over the one found from the blended edge. With
  // neither, there is nothing to relate the cross edge to and it stays unmarked.
  COEDGE* related = end == at_start ? start_rel_coedge : end_rel_coedge;
  if (!related && blended_edge) related = coedge_leaving(blended_edge, end);
  EDGE* edge = cross->coedge()->edge();
  if (!related || find_xedge_attrib(edge, related)) return;

  auto* marker = new ATTRIB_XEDGE(edge, related);
  if (segment && segment->section(end)) marker->set_rem_xcur(segment->section(end)->rem_cross_cur);
  bl_check_vertices_consistent(edge);
}

bool attach_endcap_atts(ATT_BL_SEG const* cap, EDGE* blended_edge, ffsegment* segment, COEDGE* start_rel_coedge,
                        COEDGE* end_rel_coedge, bl_end_condition start_cond, bl_end_condition end_cond, bool force) {
  blend_end const end = starts_on_left(cap) ? at_start : at_end;
  // An end that is not open needs no cap of its own, so its edge is marked like any cross edge,
  // unless the caller forces a cap.
  if (!force && (end == at_start ? start_cond : end_cond) != bl_end_open) {
    attach_cross_atts(cap, blended_edge, segment, start_rel_coedge, end_rel_coedge);
    return true;
  }

  intercept from, to;
  if (caps_may_end_on_any_support()) {
    cap->start()->make_intercept(from, at_start, {.capping = true, .use_shadow = true});
    cap->end()->make_intercept(to, at_end, {.capping = true, .use_shadow = true});
  } else if (as_face_contact(cap->start()) && as_face_contact(cap->end())) {
    from = make_incpt(as_face_contact(cap->start()), false);
    to = make_incpt(as_face_contact(cap->end()), true);
  } else {
    return false;
  }

  // The tests run from the most telling to the one that always answers, each asked only if those
  // before it were undecided. So `preferred` names an end by the time it is flipped below.
  cap_preferred_end preferred = blended_edge ? end_preferred_by_loops(blended_edge, from, to, end) : cap_prefer_neither;
  if (preferred == cap_prefer_neither) preferred = end_preferred_by_wall(cap);
  if (preferred == cap_prefer_neither) preferred = end_preferred_by_parameter(cap);
  // Intercepts and preference follow the coedge so far, while the marker follows the edge. Both
  // must be turned together, or the preference would point at the wrong intercept.
  if (cap->coedge()->sense() == REVERSED) {
    preferred = preferred == cap_prefer_start ? cap_prefer_end : cap_prefer_start;
    std::swap(from, to);
  }
  VERTEX* vertex = !blended_edge ? nullptr : end == at_start ? blended_edge->start() : blended_edge->end();
  new ATTRIB_INTERCEPT(cap->coedge()->edge(), from, to, true, preferred, vertex);
  return true;
}

void attach_sidecap_atts(ATT_BL_SEG const* cap, bool remote, bool convex) {
  if (weighed_choices::weigh(weighed_choices::remote_features, remote) &&
      bl_intercept_univex(cap->start(), convex, leaving_side) &&
      bl_intercept_univex(cap->end(), convex, entering_side)) {
    return;
  }
  side_cap_end start = describe_side_cap_end(cap, at_start), end = describe_side_cap_end(cap, at_end);
  // The natures and attempted flags move along with the intercepts, so this has to come before the
  // marker is made.
  if (cap->coedge()->sense() == REVERSED) std::swap(start, end);
  auto* marker = new ATTRIB_INTERCEPT(cap->coedge()->edge(), start.incpt, end.incpt, false, cap_prefer_neither, nullptr,
                                      start.nature, end.nature);
  if (start.attempted) marker->set_start_attempted(true);
  if (end.attempted) marker->set_end_attempted(true);
}

// A face that already has the marker keeps it, so supports that share a face do not add a second
// one.
void keep_supports_as_they_are(support_entity const* first) {
  for (support_entity const* support = first; support; support = support->next()) {
    FACE* const face = support->lateral_face();
    if (face && !find_cap_ext(face)) new ATT_CAP_EXT(face);
  }
}

void attach_spring_atts(ATT_BL_SEG const* spring, ffsegment* segment, ENTITY_LIST& del_list) {
  support_entity const* support = spring->support();
  // A support whose point curve has no actual curve gives no spring to mark.
  if (support->point_curve && !support->point_curve->cur()) return;

  COEDGE const* coedge = spring->coedge();
  ATTRIB_SPRING* marker = find_spring_attrib(coedge->edge(), segment->ffbl_attrib->blended_edge());
  if (!marker) {
    marker = new ATTRIB_SPRING(coedge->edge(), support->reversed, segment);
    if (FACE* face = entity_cast<FACE>(support->entity)) marker->set_lateral_face(face);
  }
  FACE* behind = face_across(coedge);
  // The face behind the spring is noted for deletion, except when it carries an expblend
  // attribute.
  if (behind && !find_expblend_attrib(behind)) add_del_att(behind, &del_list);
  // The spring was made on the surface as it is, so capping must not extend that.
  if (FACE* lateral = marker->lateral_face(); lateral && !find_cap_ext(lateral)) new ATT_CAP_EXT(lateral);
}

bool attach_vertex_atts(VERTEX* vertex, ATTRIB_BLEND const* att, COEDGE* key_coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(vertex, att);
  // Everything below reads the segment, so a vertex without one is an error and not a case to
  // skip.
  if (!segment) bl_sys_error(BL_END_TOO_CMPLX, vertex->edge());
  blend_int_face const* contact = as_face_contact(segment->start());
  FACE* face = entity_cast<FACE>(segment->support()->entity);
  if (!contact || !face) return false;

  // The face is recorded only when no crossed edge was, since an edge pins the vertex down more
  // closely.
  if (!record_crossed_edges(vertex, contact->ffi(), key_coedge)) record_face(vertex, contact, face, key_coedge);
  return true;
}

void attach_pointy_atts(VERTEX* vertex, ATT_BL_SEG const* first, ATT_BL_SEG const*, EDGE* blended_edge) {
  if (blended_edge) {
    blend_end const end = on_left(first->end()) ? at_start : at_end;
    VERTEX* corner = end == at_start ? blended_edge->start() : blended_edge->end();
    set_blvertvert(vertex, corner);
    // The loosest of the three decides: tolerances of 0.002 and 0.0005 let the points lie 0.002
    // apart.
    double const tolerance = std::max({vertex->get_tolerance(), corner->get_tolerance(), QELresabs});
    if (same_point(vertex->position(), corner->position(), tolerance)) {
      for (COEDGE const* coedge : edge_ends_at(coedge_leaving(blended_edge, opposite(end)))) {
        bool const arrives = coedge->end() == corner;
        // The records carry no coedge, so they are compared by edge alone and an edge that turns
        // up twice is recorded once.
        add_adjedge_att(vertex, coedge->edge(), arrives ? edge_param_at_end(coedge) : edge_param_at_start(coedge),
                        nullptr, nullptr);
      }
      return;
    }
  }
  // Reached without a blended edge, or when the vertex lies away from its corner. The edge then
  // comes from the contact at the vertex, if that has one to cap on.
  double t = 0.0;
  ATT_BL_SEG const* at_vertex = find_seg_attrib(vertex);
  if (COEDGE const* crossed = at_vertex ? at_vertex->start()->capping_coed(leaving_side, t) : nullptr) {
    add_adjedge_att(vertex, crossed->edge(), t, nullptr, nullptr);
  }
}

// The first matching record stays as it is, so a later call with another parameter does not change
// it.
void add_adjedge_att(VERTEX* vertex, EDGE* edge, double t, COEDGE* coedge, COEDGE* key_coedge) {
  for (auto const* record = find<ATTRIB_ADJEDGE>(vertex); record; record = find_next<ATTRIB_ADJEDGE>(record)) {
    if (same_adjedge(record, vertex, edge, coedge, key_coedge)) return;
  }
  new ATTRIB_ADJEDGE(vertex, edge, t, coedge, key_coedge);
}

intercept make_incpt(blend_int_face const* contact, bool entering) {
  face_face_int const& crossing = contact->ffi();
  bool const along_boundary = crossing.before == cont_on && crossing.after == cont_on;
  // A contact that stays on the boundary before and after does not truly cross it, so its crossing
  // is used only if all contacts of the support are at this point. Failing that, a shadow coedge
  // is tried, and last the bare point on the lateral face.
  if (crossing.entering && (!along_boundary || all_contacts_at(contact))) return intercept(&crossing, entering, false);

  double t = 0.0;
  if (COEDGE* shadow = contact->shadow_capping_coed(NULL_REF, t)) {
    return intercept(shadow, contact->point(), by_sense_of(shadow, t), null_unitvec, false);
  }
  bool const outside =
      contacts_may_lie_outside_their_face() && crossing.before == cont_out && crossing.after == cont_out;
  return intercept(contact->point(), contact->support()->lateral_face(), null_unitvec, NULL_REF, !outside);
}

// Adds up straight distances, not lengths along the curves, and counts neither `to` itself nor the
// part of `from` behind the point. If the point is 1 from the end of `from` and two coedges with
// chords 2 and 3 lie between, the result is 6. A coedge that closes on itself adds nothing.
double loop_distance(QELposition const& point, COEDGE const* from, COEDGE const* to, bool forward) {
  if (!to || from->loop() != to->loop()) return unreachable_distance;
  if (from == to) return 0.0;
  double total = distance(point, (forward ? from->end() : from->start())->position());
  COEDGE const* coedge = from;
  // The bound keeps a ring that never comes to `to` from being walked for ever; running out of
  // steps is an internal error.
  for (int step = 0; step < max_loop_steps; ++step) {
    coedge = forward ? coedge->next() : coedge->previous();
    if (coedge == to) return total;
    total += distance(coedge->start()->position(), coedge->end()->position());
  }
  sys_error(BL_INTERNAL_ERR);
}

}  // namespace qel
