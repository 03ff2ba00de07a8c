/*
 * Finds out whether the ball of a face-face blend has lost touch with one of its two faces, and if
 * so makes the blend that rolls on something else there. narrow_support_blend leads: it has the
 * springs on each support gathered from the proto face, takes as narrow the one support left
 * without any, completes the roll-on region, and then adopts a suggestion, reports the blend as
 * too big or builds a replacement. Predicates on how a face ends beside its edge help to discard
 * springs that mislead. All this needs the current blend graph and the segment attributes of the
 * proto face.
 */
#include "blnd/blend_stage1_proto/narrow_supports.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/roll_on_regions.hpp"
#include "blnd/blend_stage1_proto/src/spring_edge_map.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The highest count that is_spurious can give, one for each end of the edge.
constexpr int both_ends = 2;
// Compared by its cosine, about 0.94, in face_ends_aslant_beside.
constexpr double slight_bend = 20.0 * QEL_PI / 180.0;
constexpr double slight_lean = 1e-3;  // as of a wall whose corners were rounded to a few decimals

bool is_single(blend_edge const* edge) { return !edge->prev && !edge->next; }

bool is_blended(COEDGE const* coedge) { return find_ffblend_attrib(coedge->edge()) != nullptr; }

// Rules out what has to stay a face-face blend: one with a stop, with a special end cap or a
// vertex blend at either end, or, depending on the version, one in a variable sequence.
bool may_be_replaced(ATTRIB_FFBLEND const* att, blend_edge const* edge) {
  if (!narrow_supports_show_in_the_proto_face() || !edge || !att->support_stack()) return false;
  if (!att->ent_ent_blend_implemented() || has_stop(*att)) return false;
  for (blend_end end : {at_start, at_end}) {
    if (edge->start_special_endcap(end == at_end) || edge->start_cond_actual(end == at_end) == bl_end_vertex_blend)
      return false;
  }
  return variable_blends_may_be_replaced() || !var_blend_sequence(edge->seq);
}

// The new attribute is made at a parameter suggested from the range. One that
// bl_valid_rollon_attribute turns down is lost again, so a rejected candidate does not stay
// behind. Null means that there was no parameter, no candidate or no valid one.
ATT_BL_ENT_ENT* make_replacement(ATTRIB_FFBLEND* att, FACE* proto_face, blend_edge* edge, support_entity const* narrow,
                                 QELinterval const& range) {
  double t = 0.0;
  if (!bl_suggest_rollon_entity_search_param(proto_face, range, t)) return nullptr;
  ATT_BL_ENT_ENT* candidate = att->make_ent_ent_blend(t);
  // Nothing may be told there, as where the ball touches the face in a point. The next blends need one to meet.
  if (!candidate && (edge->seq->start_node || edge->seq->end_node)) candidate = att->make_ent_ent_blend();
  if (!candidate || bl_valid_rollon_attribute(edge, narrow, candidate)) return candidate;
  candidate->lose();
  return nullptr;
}

// Whether a convex round comes to its end in the section of this contact, and no other goes on from there.
bool ends_convex_round(blend_int const* contact) {
  // The contact has to lie in the plane across the edge at one of its ends. For an edge along x
  // that ends at x = 10, a contact at x = 10 passes whatever its y and z. The round must have a
  // constant radius, be in the current graph and have no neighbours in its chain.
  auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(contact->support()->blend);
  EDGE const* const edge = round && round->convex() ? round->blended_edge() : nullptr;
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const known = graph && edge ? graph->find_edge(edge) : nullptr;
  return known && is_single(known) && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* end) {
           return std::abs(dot(contact->point() - end->position(), edge_dir_at(edge, end))) < QELresabs;
         });
}

// Whether the spring comes up to a rim from outside its face and goes off again. A slightly larger ball would leave the
// face out, and so does this one. Where the rim only begins there, it must be all that lies beside the edge, and a
// fillet finds its end at that as it is.
bool only_grazes(blend_int const* contact) {
  auto const* const on_face = as_face_contact(contact);
  if (!on_face || in_or_on(contact->global_before()) || in_or_on(contact->global_after())) return false;
  face_face_int const& touch = on_face->ffi();
  return touch.inside_edge() || (touch.at_vertex() && ends_convex_round(contact));
}

bool touches_support(blend_int const* contact) {
  // Grazes are ruled out first, since a contact on the boundary may otherwise count as a touch
  // even with the spring outside on both sides of it.
  if (only_grazes(contact)) return false;
  return (boundary_contacts_touch_their_face() && contact->boundary()) || in_or_on(contact->global_before()) ||
         in_or_on(contact->global_after());
}

// Along a stretch of the boundary, another face takes part in deciding where a ball rests.
bool runs_along_boundary(bl_spring_imprint_chain::imprint const& touch) {
  // A touch at a vertex has no coedge, and so no stretch. Contacts are put in the order of their
  // parameters because the segment may run against them; the stretch is then judged from within,
  // after the lower one and before the higher.
  if (!touch.segment->coedge()) return false;
  blend_int const *from = touch.segment->start(), *to = touch.segment->end();
  if (from->param() > to->param()) std::swap(from, to);
  return from->global_after() == bl_cont_on && to->global_before() == bl_cont_on;
}

// Whether the edge at which the spring leaves its face leads to that end of the blended edge.
bool leads_to_end(ATT_BL_SEG const* spring, EDGE const* edge, blend_end end) {
  blend_side const side = on_left(spring->end()) ? left_side : right_side;
  COEDGE const* beside = side_coedge(edge, side);
  // The coedge on the left runs with the edge and that on the right against it, so at the start of
  // the edge the wing is the previous coedge on the left but the next one on the right. If the
  // wing is blended itself, the answer is no.
  COEDGE const* wing = (end == at_start) == (side == left_side) ? beside->previous() : beside->next();
  if (!wing || is_blended(wing)) return false;

  blend_end const segment_end = (end == at_start) == (side == left_side) ? at_end : at_start;
  COEDGE* crossed = spring->contact(segment_end)->capping_coed(edge_side_of_spring(segment_end));
  // bl_edge_incident_on_vertex walks on in the direction of the coedge it is given, so at a start
  // the partner is passed to send it the other way.
  if (crossed && segment_end == at_start) crossed = crossed->partner();
  return crossed && bl_edge_incident_on_vertex(end == at_start ? edge->start() : edge->end(), crossed);
}

// Whether the wall at the outline of a face goes on smoothly from the one coedge into the next.
bool wall_goes_on(COEDGE* at, COEDGE* onward, bool forward) {
  // The loop of the wall runs against that of the face, so a step forward on the face is a step
  // back on the wall. The coedge reached there is the edge between the two pieces of wall, and it
  // must be smooth at the vertex where it stands on the face.
  if (!at->partner() || !onward->partner() || !(forward ? same_dir(at, onward) : same_dir(onward, at))) return false;
  COEDGE const* const bend = forward ? at->partner()->previous() : at->partner()->next();
  return bend->partner() && bend->partner()->face() == onward->partner()->face() &&
         bl_edge_param_smooth(bend->edge(), forward ? edge_param_at_end(bend) : edge_param_at_start(bend));
}

// Whether the wall at which a coedge ends, in that direction, bends round to the contact.
bool wall_leads_to(COEDGE const* own, face_face_int const& crossing, bool forward) {
  auto const next = [forward](COEDGE const* coedge) { return forward ? coedge->next() : coedge->previous(); };
  COEDGE* at = next(own);
  // The walk ends at the crossing, at the first corner where the wall does not go on smoothly, or
  // back at its own coedge. The step count catches a loop that does not close, and raises an
  // internal error.
  for (int step = 0; at && at != own; ++step) {
    if (step == max_loop_steps) sys_error(BL_INTERNAL_ERR);
    if (at == crossing.entering || at == crossing.leaving) return true;
    COEDGE* const onward = next(at);
    if (!onward || !wall_goes_on(at, onward, forward)) return false;
    at = onward;
  }
  return false;
}

// The edge at which the face ends beside a place on its coedge.
EDGE* far_edge_beside(COEDGE const* own, double share) {
  // A plane across the coedge is cut with the edges of the face, and the nearest crossing on the
  // inner side wins. A share of 0.5 is the middle of the coedge. The normal crossed with the
  // direction points into the face, so crossings behind the coedge have a negative distance and
  // drop out. Null if none is left.
  double const t = own->param_range().interpolate(share);
  QELposition const point = coedge_param_pos(own, t);
  QELunit_vector const along = coedge_param_dir(own, t);
  QELvector const inward = cross(coedge_param_norm(own, t), along);
  bool coincident = false;
  edge_face_ptr const crossings = face_edges_approx(own->face()).int_with_plane(plane(point, along), coincident);
  EDGE* nearest = nullptr;
  double least = 0.0;
  for (edge_face_int const& crossing : records_of(crossings)) {
    double const away = dot(crossing.int_point - point, inward);
    if (crossing.edge == own->edge() || away < QELresabs || (nearest && away > least)) continue;
    nearest = crossing.edge;
    least = away;
  }
  return nearest;
}

// Whether the ball touches the face only past the edge opposite, in a corner beside the end of that.
bool is_past_edge_opposite(COEDGE const* own, bl_spring_imprint_chain const& touches) {
  // Distances are measured square to the line of the blended edge. With the opposite edge 4 away,
  // a touch at 5 is past it and one at 3 is not. The chain must not be empty, as its first spring
  // is read without a test.
  COEDGE const* const far = edge_opposite(own);
  if (!far) return false;
  QELposition const touch = touches.imprints.front().segment->start()->point(), start = own->edge()->start_pos();
  QELunit_vector const along = edge_start_dir(own->edge());
  return cross(touch - start, along).len() > cross(far->edge()->start_pos() - start, along).len() + QELresabs;
}

// Whether the ball touches the face only where the next blends do, past the mitres with them.
bool is_past_mitres(COEDGE const* own, bl_spring_imprint_chain const& touches) {
  // An empty chain would pass, so this is to be asked only of one that has touches. A spring that
  // lacks either contact fails.
  return std::ranges::all_of(touches.imprints, [&](bl_spring_imprint_chain::imprint const& each) {
    blend_int const *const from = each.segment->start(), *const to = each.segment->end();
    return from && to && is_past_mitre(own, from->point(), to->point());
  });
}

// The face's edge that leads away from an end of the coedge's chain. A ring has none.
COEDGE const* wing_beside(COEDGE const* own, bool forward) {
  // Neighbours in the same blend sequence are stepped over, so that the wing is found where the
  // chain as a whole leaves off. An edge outside the graph has no sequence, and its direct
  // neighbour is taken.
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const member = graph ? graph->find_edge(own->edge()) : nullptr;
  COEDGE const* reached = own;
  do {
    reached = forward ? reached->next() : reached->previous();
  } while (reached && reached != own && member && member->seq->find_edge(reached->edge()));
  return reached != own ? reached : nullptr;
}

bool is_between_planes(COEDGE const* own) {
  return is_linear_edge(own->edge()) && own->partner() && is_PLANE(own->face()->geometry()) &&
         is_PLANE(own->partner()->face()->geometry());
}

// Whether the face of a ball that does not touch it ends only at straight edges that lead away from the blended one.
// They cut off a round while its ball touches the face, but carry none: a ball on them would jump there from the tip of
// the face. Only in a triangle may both of them carry one together.
bool has_passed_a_tip(blend_edge const* edge, support_entity const* untouched) {
  COEDGE const* const own = edge->edge->coedge(entity_cast<FACE>(untouched->entity));
  if (!own || !is_single(edge) || blend_edge_convexity(edge->edge) != convex_edge_class || !is_between_planes(own))
    return false;
  auto const is_straight_beside = [&](double share) {
    EDGE const* const far = far_edge_beside(own, share);
    return far && is_linear_edge(far);
  };
  // In a triangle the coedge after the next is the previous one, and that case is left to the
  // roll-on. Three samples along the edge stand for its whole length: the face must end at a
  // straight edge beside each of them.
  return face_ends_aslant_beside(own) && own->next()->next() != own->previous() &&
         std::ranges::all_of(std::array{0.1, 0.5, 0.9}, is_straight_beside);
}

// The same of both faces.
bool has_passed_both_tips(blend_edge const* edge, FACE const* proto_face) {
  support_entity const* const left = find_ffblend_attrib(edge->edge)->support_stack()->supports();
  // Having no narrow support can also mean that both faces are touched, so the springs are looked
  // up again. A single touch on either side answers no.
  return std::ranges::all_of(std::array{left, static_cast<support_entity const*>(left->next())}, [&](auto* support) {
    return bl_find_spring_imprints(proto_face, support).empty() && has_passed_a_tip(edge, support);
  });
}

// An arc may do so at either of its ends.
bool runs_along(EDGE const* far, COEDGE const* coedge) {
  return is_linear_edge(far) && (biparallel(edge_start_dir(far), edge_start_dir(coedge->edge()), QELresnor) ||
                                 biparallel(edge_start_dir(far), edge_end_dir(coedge->edge()), QELresnor));
}

}  // namespace

// A touch at a vertex has no coedge, and only its start is read, which gives a range of one point.
// A spring with contacts at 2 and 5 gives 2 to 5, whichever comes first.
void bl_spring_imprint_chain::append(ATT_BL_SEG const* segment) {
  QELinterval range;
  if (segment->start()) range |= segment->start()->param();
  if (segment->coedge()) range |= segment->end()->param();
  imprints.push_back({range, segment});
}

// Not symmetric: an empty other chain gives false, but an empty own chain against a filled one
// gives true, so the caller tests its own chain first. Springs at 0 to 2 and 3 to 5 are disjoint,
// those at 0 to 3 and 2 to 5 are not.
bool bl_spring_imprint_chain::disjoint(bl_spring_imprint_chain const& other) const {
  auto const overlaps_other = [&](imprint const& own) {
    return std::ranges::any_of(other.imprints, [&](imprint const& facing) { return own.range && facing.range; });
  };
  return !other.empty() && std::ranges::none_of(imprints, overlaps_other);
}

// Places are measured as shares of the length, 0 at the start and 1 at the end. On an edge of
// length 10, contacts at 12 and 15 give 1.2 to 1.5, which is past the end; with contacts at 8 and
// 15 the stretch begins at 0.8 and is still beside it. A curved edge has no such measure and
// passes.
bool bl_spring_imprint_chain::is_beside(EDGE const* edge) const {
  if (!is_linear_edge(edge)) return true;
  QELposition const start = edge->start_pos();
  QELvector const along = edge->end_pos() - start;
  // The tolerance is a distance, and is turned into a share of the length to be compared with the
  // others.
  double const slack = QELresabs / along.len();
  QELinterval shares;
  for (imprint const& each : imprints) {
    blend_int const *const from = each.segment->start(), *const to = each.segment->end();
    if (from && to && (is_cut_off_past_end(edge, from->point(), to->point()) || is_between_bent_walls(edge, from, to)))
      return true;
    for (blend_int const* contact : {each.segment->start(), each.segment->end()}) {
      if (contact) shares |= dot(contact->point() - start, along) / along.len_sq();
    }
  }
  return shares.end_pt() > slack && shares.start_pt() < 1.0 - slack;
}

// Counts for each spring the ends of the edge to which it leads, 0 to 2, and lets the highest
// count stand for the chain. A touch at a vertex has no coedge to follow, and settles it at both
// ends.
int bl_spring_imprint_chain::is_spurious(blend_edge const* edge) const {
  int most = 0;
  for (auto const& [range, segment] : imprints) {
    if (!segment->coedge()) return both_ends;
    most = std::max(most, leads_to_end(segment, edge->edge, at_start) + leads_to_end(segment, edge->edge, at_end));
  }
  return most;
}

bool is_past_mitre(COEDGE const* own, QELposition const& from, QELposition const& to) {
  if (!lands_past_mitres_carry_no_round() || !is_linear_edge(own->edge()) || !is_PLANE(own->face()->geometry()))
    return false;
  blend_graph const* const graph = current_blend_graph();
  auto const round_of = [&](COEDGE const* coedge) {
    return graph && graph->find_edge(coedge->edge())
               ? entity_cast<ATTRIB_CONST_ROUND>(find_ffblend_attrib(coedge->edge()))
               : nullptr;
  };
  // Nearer by more than the tolerance, measured square to each line: a point 5 from the own edge
  // and 3 from the next one passes. Both contacts must do so for the same neighbour.
  auto const is_nearer = [&](COEDGE const* next, QELposition const& point) {
    auto const away = [&](COEDGE const* coedge) {
      return cross(point - coedge->edge()->start_pos(), edge_start_dir(coedge->edge())).len();
    };
    return away(next) < away(own) - QELresabs;
  };
  ATTRIB_CONST_ROUND const* const round = round_of(own);
  bool const is_past = round && std::ranges::any_of(std::array{own->next(), own->previous()}, [&](COEDGE const* next) {
                         ATTRIB_CONST_ROUND const* const beyond = next ? round_of(next) : nullptr;
                         // With equal radii and straight edges on a plane face, the mitre runs
                         // where the distances from the two edges are equal, which is why the
                         // comparison of distances above can tell its two sides apart.
                         return beyond && beyond->radius() == round->radius() && is_linear_edge(next->edge()) &&
                                is_nearer(next, from) && is_nearer(next, to);
                       });
  EDGE* const far = is_past ? far_edge_beside(own, 0.5) : nullptr;
  if (!far || !bl_edge_mid_smooth(far)) return false;
  // An older round bends away from the ball, and carries none.
  FACE const* const beyond = face_across(far->coedge(own->face()));
  if (!beyond) return false;
  // The bend of the surface across the far edge is taken with its sign, which is turned round for
  // a concave edge, so that one comparison serves both cases. A flat face beyond has no bend and
  // fails.
  double const bend = outward_surface(beyond)->point_cross(edge_mid_pos(far), edge_mid_dir(far));
  return (blend_edge_convexity(own->edge()) == convex_edge_class ? bend : -bend) < -QELresmch;
}

bool ends_face_all_along(EDGE const* far, COEDGE const* coedge) {
  if (!runs_along(far, coedge)) return false;
  QELposition const start = coedge->edge()->start_pos();
  QELunit_vector const along = edge_start_dir(coedge->edge());
  double const length = distance(start, coedge->edge()->end_pos());
  // The ends of the far edge are projected on the line of the coedge and sorted, so its direction
  // does not matter. Beside a coedge of length 10, an edge from -1 to 11 covers it all, but one
  // from 1 to 11 leaves the first part open.
  auto const [first, last] = std::minmax({dot(far->start_pos() - start, along), dot(far->end_pos() - start, along)});
  return first < QELresabs && last > length - QELresabs;
}

// Looks for an edge between the blended edge and the touch in two ways: first for one parallel to
// the coedge along its full length, then, if a wing is shorter than the way to the touch, for any
// edge of the same loop that the way crosses.
bool face_ends_before(COEDGE const* coedge, QELposition const& touch) {
  FACE const* const face = coedge->face();
  if (!is_PLANE(face->geometry()) || !is_linear_edge(coedge->edge())) return false;
  edge_foot const beside = closest_point_on_edge(coedge->edge(), touch);
  QELvector const way = touch - beside.position;
  auto const is_narrow = [&](COEDGE const* wing) {
    // Null in a damaged file's open loop.
    return wing && distance(wing->edge()->start_pos(), wing->edge()->end_pos()) < way.len();
  };
  QELbox const on_the_way = enlarge_box(QELbox(beside.position, beside.position) | QELbox(touch, touch), QELresabs);
  auto const is_near = [&](QELbox const& box) { return box && on_the_way; };
  auto const ends_it_on_the_way = [&](COEDGE const* far) {
    if (far->edge() == coedge->edge()) return false;
    // The share is 0 at the foot on the coedge and 1 at the touch, so an edge 3 away with the
    // touch 5 away has 0.6. Values at either end are left out, since an edge through the touch
    // itself does not come before it.
    double const share = dot(far->edge()->start_pos() - beside.position, way) / way.len_sq();
    return share > QELresnor && share < 1.0 - QELresnor && ends_face_all_along(far->edge(), coedge);
  };
  if (std::ranges::any_of(coedges_near(face, is_near), ends_it_on_the_way)) return true;
  // A wing at least as long as the way gives no sign that the face stops short, and the costlier
  // section below is spared.
  if (!is_narrow(coedge->previous()) && !is_narrow(coedge->next())) return false;
  bool coincident = false;
  edge_face_ptr const crossings = face_edges_approx(face).int_with_plane(
      plane(beside.position, edge_param_dir(coedge->edge(), beside.param)), coincident);
  // Edges of other loops are passed over below, so that a hole in the face does not count as its
  // end.
  std::vector<COEDGE*> const loop = coedges_of(coedge->loop());
  for (edge_face_int const& crossing : records_of(crossings)) {
    double const share = dot(crossing.int_point - beside.position, way) / way.len_sq();
    if (crossing.edge == coedge->edge() || share < QELresnor || share > 1.0 - QELresnor) continue;
    if (std::ranges::find(loop, crossing.edge, &COEDGE::edge) != loop.end()) return true;
  }
  return false;
}

// Both contacts must lie beyond the same end of the edge, and the farther one on the surface of a
// face that the edge runs into there. The surface counts even where its face has already ended. A
// closed edge has no end to be past.
bool is_cut_off_past_end(EDGE const* edge, QELposition const& from, QELposition const& to) {
  if (!is_linear_edge(edge) || edge->start() == edge->end()) return false;
  QELposition const start = edge->start_pos();
  QELvector const along = edge->end_pos() - start;
  double const slack = QELresfit / along.len();
  auto const share_at = [&](QELposition const& point) { return dot(point - start, along) / along.len_sq(); };
  QELinterval const shares = QELinterval(share_at(from)) | QELinterval(share_at(to));
  bool const is_before = shares.end_pt() < slack;
  if (!is_before && shares.start_pt() < 1.0 - slack) return false;
  // The contact farther from the edge: of the shares 1.1 and 1.4 it is the one at 1.4, and before
  // the start, of -0.2 and -0.5, the one at -0.5.
  QELposition const& far_end = (share_at(from) < share_at(to)) == is_before ? from : to;
  VERTEX const* const end = is_before ? edge->start() : edge->end();
  return std::ranges::any_of(faces_around(end), [&](FACE const* face) {
    // The faces on either side of the edge meet at this vertex as well, but do not cut it off.
    if (edge->coedge(face) || !face->geometry()) return false;
    return distance(face->geometry()->equation().find_foot(far_end, NULL_REF, {.params = false}).point, far_end) <
           QELresabs;
  });
}

namespace {

// Whether the walls at which the edge ends go on smoothly to these contacts: that of one end to both, or that of either
// end to one of them.
bool walls_lead_to(EDGE const* edge, blend_int const* from, blend_int const* to, bool at_one_end) {
  auto const *const first = as_face_contact(from), *const second = as_face_contact(to);
  FACE const* const face = entity_cast<FACE>(from->support()->entity);
  COEDGE const* const own = face ? edge->coedge(face) : nullptr;
  if (!first || !second || !own || edge->start() == edge->end()) return false;
  // Both directions are tried for the first contact. The second is then sought the same way round
  // if at_one_end is set, otherwise the opposite way, so that one contact belongs to each end.
  return std::ranges::any_of(std::array{true, false}, [&](bool forward) {
    return wall_leads_to(own, first->ffi(), forward) && wall_leads_to(own, second->ffi(), forward == at_one_end);
  });
}

}  // namespace

bool is_between_bent_walls(EDGE const* edge, blend_int const* from, blend_int const* to) {
  return walls_lead_to(edge, from, to, false);
}

bool is_past_a_bend(EDGE const* edge, blend_int const* from, blend_int const* to) {
  return walls_lead_to(edge, from, to, true);
}

// The edge must be a concave one between two planes. A wall square to the floor gives a product of
// 0; one that leans back from it by 5 degrees gives about 0.087 and counts, while 0.05 degrees
// gives about 0.0009 and is still taken as upright.
bool is_foot_of_leaning_wall(EDGE const* edge, FACE const* floor) {
  COEDGE const* const own = edge->coedge(floor);
  COEDGE const* const other = own ? own->partner() : nullptr;
  if (!other || !is_PLANE(floor->geometry()) || !is_PLANE(other->face()->geometry()) || !is_linear_edge(edge) ||
      !rounds_pass_the_ends_of_slanting_faces() || blend_edge_convexity(edge) != concave_edge_class) {
    return false;
  }
  auto const normal = [](COEDGE const* coedge) { return coedge_param_norm(coedge, coedge->param_range().mid_pt()); };
  return dot(normal(own), normal(other)) > slight_lean;
}

// One sample at the middle of the coedge finds the far edge, which must also run parallel to the
// coedge at one of its ends.
bool face_ends_at_leaning_wall(COEDGE const* coedge) {
  EDGE const* const far = is_PLANE(coedge->face()->geometry()) ? far_edge_beside(coedge, 0.5) : nullptr;
  return far && runs_along(far, coedge) && is_foot_of_leaning_wall(far, coedge->face());
}

// Two shapes pass. In one, the face ends at its wings beside both ends of the edge and beside the
// middle. In the other, it ends at two further edges, neither a wing nor parallel to the coedge,
// that meet in a vertex.
bool face_ends_aslant_beside(COEDGE const* coedge) {
  if (!rounds_pass_the_ends_of_slanting_faces() || !is_PLANE(coedge->face()->geometry())) return false;
  COEDGE const *const next = wing_beside(coedge, true), *const previous = wing_beside(coedge, false);
  if (!next || !previous) return false;
  // An edge that leads away may bend a little, as the front of a drafted plate does at the foot of a wall.
  auto const goes_on = [](COEDGE const* wing, COEDGE const* beyond) {
    return is_linear_edge(wing->edge()) && is_linear_edge(beyond->edge()) &&
           dot(coedge_start_dir(wing), coedge_start_dir(beyond)) > std::cos(slight_bend);
  };
  // A wing may be made of two edges if they are straight and bend by less than 20 degrees: 15
  // degrees gives a cosine of 0.97 and passes. On the previous side the outer edge comes first in
  // the loop, so the arguments change places.
  auto const is_wing = [&](EDGE const* far) {
    return far && (far == next->edge() || far == previous->edge() ||
                   (far == next->next()->edge() && goes_on(next, next->next())) ||
                   (far == previous->previous()->edge() && goes_on(previous->previous(), previous)));
  };
  EDGE const *const first = far_edge_beside(coedge, 0.1), *const last = far_edge_beside(coedge, 0.9);
  // The middle is asked too, because between two wings that do not meet, the face may still end at
  // some other edge.
  if (is_wing(first) && is_wing(last)) return is_wing(far_edge_beside(coedge, 0.5));
  if (!first || !last || first == last || is_wing(first) || is_wing(last)) return false;
  if (runs_along(first, coedge) || runs_along(last, coedge)) return false;
  return first->end() == last->start() || first->start() == last->end() || first->start() == last->start() ||
         first->end() == last->end();
}

// Null unless the face is plane, the edge straight and a parallel edge lies across from it, on the
// inner side and on both sides of the middle.
COEDGE const* edge_opposite(COEDGE const* own) {
  if (!rounds_pass_the_ends_of_slanting_faces()) return nullptr;
  if (!is_PLANE(own->face()->geometry()) || !is_linear_edge(own->edge())) return nullptr;
  QELposition const middle = edge_mid_pos(own->edge());
  QELunit_vector const along = coedge_start_dir(own);
  QELvector const inward = cross(coedge_start_norm(own), along);
  COEDGE const *const next = own->next()->next(), *const previous = own->previous()->previous();
  // The edge is sought two or three steps ahead, and must also be two or three steps back. That
  // admits loops of four, five or six coedges; in a triangle nothing fits.
  for (COEDGE const* far : {next, static_cast<COEDGE const*>(next->next())}) {
    if (far == own || (far != previous && far != previous->previous()) || !is_linear_edge(far->edge())) continue;
    QELvector const start = coedge_start_pos(far) - middle, end = coedge_end_pos(far) - middle;
    // The ends must lie on opposite sides of the middle: at -2 and 3 along the edge the product is
    // -6 and passes, at 1 and 3 the far edge is off to one side and fails.
    if (biparallel(coedge_start_dir(far), along, QELresnor) && dot(start, along) * dot(end, along) < 0.0 &&
        dot(start, inward) > 0.0)
      return far;
  }
  return nullptr;
}

// The answer and the replacement have to be read together. True with a null replacement means that
// a support is narrow and could be rolled past, but no valid blend was made for it. If att or
// proto_face is null, replacement is left as it was.
bool narrow_support_blend(ATTRIB_FFBLEND* att, FACE* proto_face, bool skip, ATT_BL_ENT_ENT*& replacement) {
  if (!att || !proto_face) return false;
  replacement = nullptr;
  blend_graph const* graph = current_blend_graph();
  blend_edge* edge = graph && att->blended_edge() ? graph->find_edge(att->blended_edge()) : nullptr;
  if (skip || !may_be_replaced(att, edge)) return false;

  support_entity* narrow = nullptr;
  QELinterval range;
  // The narrow support is stored on the stack before the region is completed. Narrow stays null if
  // neither or both of the faces are touched, and the steps below allow for that.
  if (bl_blend_with_narrow_support(proto_face, edge, narrow, range)) {
    att->support_stack()->set_narrow_support(narrow, range);
  }

  bl_ffblend_rollon_info const region = bl_complete_rollon_blend_region(att, edge, narrow);
  // A marked suggestion is adopted if there is a narrow support or an earlier attempt has been
  // counted. Otherwise it ends the search without a replacement, and the tests for a tip are not
  // reached.
  if (ATT_BL_ENT_ENT* suggested = region.suggestion(blend_int_marker::marked)) {
    if (narrow || att->attempt_count() > 0) replacement = suggested;
    return replacement != nullptr;
  }
  // With a narrow support, the tip is looked for on that face alone. Without one, both faces must
  // have been passed in this way. Either case is reported as a blend that is too big for the edge.
  if (narrow ? region.can_rollon() && has_passed_a_tip(edge, narrow) : has_passed_both_tips(edge, proto_face)) {
    note_in_record(&run_record::tips_passed);
    bl_sys_error(BL_BLEND_TOO_BIG, edge->edge);
  }
  if (!narrow || !region.can_rollon()) return false;
  replacement = make_replacement(att, proto_face, edge, narrow, range);
  return true;
}

// Answers true if exactly one support is left without touches. That one becomes narrow, and the
// range is taken from the springs on the other, where the ball still rests.
bool bl_blend_with_narrow_support(FACE* proto_face, blend_edge* edge, support_entity*& narrow, QELinterval& range) {
  narrow = nullptr;
  support_entity* left = find_ffblend_attrib(edge->edge)->support_stack()->supports();
  support_entity* right = left->next();
  COEDGE const* coedge = side_coedge(edge->edge, left_side);
  // The first two supports must still be the faces on the left and right of the edge. Once
  // something else has taken the place of one, the comparison below would not apply.
  if (coedge->face() != left->entity || coedge->partner()->face() != right->entity) return false;

  bl_spring_imprint_chain left_touches = bl_find_spring_imprints(proto_face, left);
  bl_spring_imprint_chain right_touches = bl_find_spring_imprints(proto_face, right);
  // Springs that touch their supports at different places cannot both belong to this edge.
  if (!is_single(edge) && !left_touches.empty() && left_touches.disjoint(right_touches)) {
    int const balance = left_touches.is_spurious(edge) - right_touches.is_spurious(edge);
    if (balance != 0) (balance > 0 ? right_touches : left_touches).imprints.clear();
  }
  // Past the end of a straight edge, the ball may touch what the edge itself does not lead to.
  if (is_single(edge) && !left_touches.empty() && !right_touches.empty()) {
    // Each of the tests for a single edge runs only while both chains have touches, so the first
    // to empty one decides which support is narrow, and they cannot both be emptied.
    bool const left_beside = left_touches.is_beside(edge->edge), right_beside = right_touches.is_beside(edge->edge);
    // The chain that is not beside the edge goes, unless its own face ends aslant there. In that
    // case a touch beyond the end of the edge is kept.
    if (left_beside != right_beside && !face_ends_aslant_beside(left_beside ? coedge->partner() : coedge))
      (left_beside ? right_touches : left_touches).imprints.clear();
  }
  if (is_single(edge) && !left_touches.empty() && !right_touches.empty()) {
    // A touch past the opposite edge is dropped if the other face has none such. If both are past,
    // the comparison says nothing and both stay.
    bool const left_past = is_past_edge_opposite(coedge, left_touches);
    bool const right_past = is_past_edge_opposite(coedge->partner(), right_touches);
    if (left_past != right_past) (left_past ? left_touches : right_touches).imprints.clear();
  }
  if (is_single(edge) && !left_touches.empty() && !right_touches.empty()) {
    if (is_past_mitres(coedge, left_touches))
      left_touches.imprints.clear();
    else if (is_past_mitres(coedge->partner(), right_touches))
      right_touches.imprints.clear();
  }
  if (left_touches.empty() == right_touches.empty()) return false;

  narrow = left_touches.empty() ? left : right;
  auto const& touches = (left_touches.empty() ? right_touches : left_touches).imprints;
  range = touches.front().range;
  // A hole in the strip parts the stretch that the ball touches, and beside a short piece the face may end elsewhere.
  for (bl_spring_imprint_chain::imprint const& each : touches) {
    // For an edge on its own the longest stretch is taken: of pieces of length 1 and 4, the
    // second, unless it runs along the boundary. An edge in a chain keeps the first.
    if (is_single(edge) && !runs_along_boundary(each) && each.range.length() > range.length()) range = each.range;
  }
  return true;
}

// Gathers the springs that lie on one support, and touches at a single vertex where there is no
// spring on either side of it.
bl_spring_imprint_chain bl_find_spring_imprints(FACE const* proto_face, support_entity const* support) {
  bl_spring_imprint_chain chain;
  for (LOOP const* loop : loops_of(proto_face)) {
    // A loop without a start or a next coedge is not a full outline, and the answer is then empty
    // even if other loops have already given springs.
    if (!loop->start() || !loop->start()->next()) return {};
    for (COEDGE const* coedge : coedges_of(loop)) {
      ATT_BL_SEG const* segment = segment_of(coedge);
      if (segment->end()->support() != support) continue;
      if (is_spring_edge(segment)) {
        chain.append(segment);
      } else if (!is_spring_edge(find_seg_attrib(coedge->next()))) {
        // Neither this coedge nor the next is a spring, so the vertex between them may carry a
        // segment of its own, where the ball touches the support in a point.
        ATT_BL_SEG const* at_vertex = find_seg_attrib(coedge->end());
        if (at_vertex && touches_support(at_vertex->start())) chain.append(at_vertex);
      }
    }
  }
  return chain;
}

// Follows a line of edges from vertex to vertex as long as it goes straight on over a smooth edge
// at the side. It answers no at the first corner or when it comes back to where it began, and
// raises an internal error if neither happens within the step limit.
bool bl_edge_incident_on_vertex(VERTEX const* vertex, COEDGE* coedge) {
  COEDGE* at = coedge;
  for (int step = 0; step < max_loop_steps; ++step) {
    if (at->end() == vertex) return true;
    COEDGE const* side = at->next();
    if (!bl_edge_param_smooth(side->edge(), edge_param_at_start(side)) || !side->partner()) return false;
    // The smooth edge is crossed to the face beyond it, where the next coedge carries the line on.
    COEDGE* onward = side->partner()->next();
    if (!same_dir(at, onward) || onward == coedge) return false;
    at = onward;
  }
  sys_error(BL_INTERNAL_ERR);
}

bool bl_valid_rollon_attribute(blend_edge* edge, support_entity const* narrow, ATT_BL_ENT_ENT const* candidate) {
  ATTRIB_FFBLEND const* att = find_ffblend_attrib(edge->edge);
  auto const entity_on = [](support_entity const* chain, blend_side side) {
    // A chain holds the left support first and the right one after it.
    return (side == left_side ? chain : chain->next())->entity;
  };
  blend_side const side = narrow->entity == att->left_face() ? left_side : right_side;
  // The candidate may change the narrow side and no other. If the support opposite differs from
  // the present one, it is turned down.
  if (entity_on(candidate->support_chain(), opposite(side)) !=
      entity_on(att->support_stack()->supports(), opposite(side)))
    return false;

  COEDGE const* coedge = side_coedge(edge->edge, side);
  // In a chain with a blended neighbour on this side, any substitute is accepted. Elsewhere it
  // must be a face or an edge that is sharp at its middle, so a vertex or a smooth edge is
  // refused.
  if (!is_single(edge) && (is_blended(coedge->previous()) || is_blended(coedge->next()))) return true;
  ENTITY* substitute = entity_on(candidate->support_chain(), side);
  return is_FACE(substitute) || (is_EDGE(substitute) && !bl_edge_mid_smooth(static_cast<EDGE*>(substitute)));
}

}  // namespace qel
