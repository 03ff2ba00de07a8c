#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool are_joined(FACE const* face, FACE const* other) {
  return std::ranges::any_of(
      coedges_of(face), [&](COEDGE const* coedge) { return coedge->partner() && coedge->partner()->face() == other; });
}

// The first run of a cap's coedges across one blend face. The cap sets out at `first`, and comes back at `last`. In
// between it may pass a corner of the next blend.
struct run_across_face {
  ATT_CAP_INFO const* first = nullptr;
  ATT_CAP_INFO const* last = nullptr;
  COEDGE const* final_coedge = nullptr;  // of the whole list, or the one before the face is met again
  bool met_again = false;

  run_across_face(ENTITY_LIST const& tool_coedges, FACE const* face) {
    bool left = false;
    for (COEDGE const* coedge : tool_coedges.array<COEDGE>()) {
      if (FACE const* const crossed = cap_face_of(coedge); crossed != face) {
        left = left || !caps_may_pass_the_next_blend() || !crossed || !are_joined(face, crossed);
      } else if (left) {
        met_again = true;
        return;
      } else {
        last = find_cap_att(coedge);
        if (!first) first = last;
      }
      final_coedge = coedge;
    }
  }

  bool ends_on_sheet_boundary(blend_end end) const {
    ATT_CAP_INFO const* beyond = find_cap_att(final_coedge->partner());
    return beyond && cap_ffi_on_sheet_boundary(beyond->ffi(end));
  }

  // The face at which a blend is stopped has no boundary either.
  bool lies_on_sheet() const {
    FACE const* const cap = cap_face_of(final_coedge->partner());
    return cap && cap->sides() == double_sided;
  }
};

// What the blend rests on where a cap meets the boundary of its face.
struct lateral {
  COEDGE* coedge = nullptr;  // of that boundary, on the side that is kept
  ENTITY const* entity = nullptr;
  support_entity const* support = nullptr;
};

support_entity const* support_of(ATT_BL_SEG const* segment, blend_end end = at_start) {
  return segment && segment->contact(end) ? segment->contact(end)->support() : nullptr;
}

lateral arrival_lateral(ATT_CAP_INFO const* last, blend_end end) {
  face_face_int const* crossing = last->ffi(opposite(end));
  COEDGE* const reached = !crossing ? nullptr : end == at_start ? crossing->leaving : crossing->entering;
  // At the corner of a cross edge, the cap has come to the spring there, though it leaves nothing of that.
  COEDGE const* const cut_off = !crossing ? nullptr : end == at_start ? crossing->entering : crossing->leaving;
  ATT_BL_SEG const* const at_corner = cut_off == reached ? nullptr : find_seg_attrib(reached);
  if (ATTRIB_SPRING const* spring = at_corner && at_corner->cross() ? find_spring_attrib(cut_off->edge()) : nullptr)
    return {reached, spring->lateral_face(), support_of(find_seg_attrib(cut_off))};
  blend_end const far_end = caps_meet_alike_at_both_ends() ? end : at_start;
  COEDGE const* coedge = reached;
  for (std::size_t left = ring_of(reached).size(); left > 0 && coedge; --left) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    support_entity const* support = support_of(segment, far_end);
    if (ATTRIB_SPRING const* spring = find_spring_attrib(coedge->edge()))
      return {reached, spring->lateral_face(), support};
    if (support && segment->cap()) return {reached, support->entity, support};
    coedge = end == at_start ? coedge->next() : coedge->previous();
  }
  return {reached};
}

lateral departure_lateral(ATT_CAP_INFO const* first, blend_end end) {
  face_face_int const* crossing = first->ffi(end);
  COEDGE* const coedge = !crossing ? nullptr : end == at_start ? crossing->entering : crossing->leaving;
  if (!coedge) return {};
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (ATTRIB_SPRING const* spring = find_spring_attrib(coedge->edge()))
    return {coedge, spring->lateral_face(), support_of(segment)};
  support_entity const* support = support_of(segment, opposite(end));
  return {coedge, support ? entity_cast<FACE>(support->entity) : nullptr, support};
}

VERTEX const* far_vertex(COEDGE const* coedge, blend_end end) {
  return end == at_start ? coedge->end() : coedge->start();
}

// An end cap should lead from one support to the other. One that comes back to the support that it left will do only
// where the other spring is a mere point, or where it ends on a cross curve.
double score_returning_endcap(COEDGE const* open, lateral const& arrival, blend_end end) {
  ATT_BL_SEG const* reached = find_seg_attrib(arrival.coedge);
  bool const on_cross_curve = reached && !reached->spring() && !reached->cap();
  support_entity const* far_support = support_of(find_seg_attrib(far_vertex(open, end)));
  bool const pointy = far_support && far_support->point_curve && !far_support->point_curve->cur();
  return force_capping.on() || on_cross_curve || pointy ? cap_usable : cap_rejected;
}

// Whether the cap leaves out a part of the edge on that side, which the blend was to reach.
bool falls_short(COEDGE const* open, ATT_CAP_INFO const& last, blend_end end) {
  return !same_point(far_vertex(open, end)->position(),
                     far_vertex(static_cast<COEDGE const*>(last.owner()), end)->position());
}

// Whether the cap ends with the open coedge, or with the side cap that continues it on the next face.
bool closes_side_cap(COEDGE const* open, COEDGE const* last, blend_end which_end) {
  QELposition const end = far_vertex(last, which_end)->position();
  if (same_point(far_vertex(open, which_end)->position(), end)) return true;
  COEDGE const* onward = (which_end == at_start ? open->partner()->previous() : open->partner()->next())->partner();
  ATT_BL_SEG const* segment = find_seg_attrib(onward);
  return segment && segment->spring() && segment->cap() && same_point(far_vertex(onward, which_end)->position(), end);
}

// Whether the spring stays within its support at that end, and comes to the boundary there.
bool touches_boundary(COEDGE const* spring, blend_end end) {
  ATT_BL_SEG const* const segment = find_seg_attrib(spring);
  blend_int const* const contact = segment && segment->spring() && !segment->cap() ? segment->contact(end) : nullptr;
  return contact && contact->boundary() && contact->before() == bl_cont_in && contact->after() == bl_cont_in;
}

enum class part_between { none, open, with_spring };

// A thin wall or groove beside the edge parts the strip of the blend: its near side leads from one side cap to the
// next, past a spring beyond it. What is between the caps goes once others have parted it from all such springs.
part_between part_up_to_next_side_cap(COEDGE const* open, COEDGE const* last, blend_end which_end) {
  if (!springs_end_at_thin_walls()) return part_between::none;
  auto const segment_is = [](COEDGE const* coedge, bool cap) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    return segment && segment->spring() && segment->cap() == cap;
  };
  auto const spring_length = [&](COEDGE const* coedge) {
    return segment_is(coedge, false) ? coedge->edge()->length() : 0.0;
  };
  std::vector<COEDGE*> const ring = ring_of(open);
  double all = 0.0, beyond = 0.0;
  for (COEDGE const* coedge : ring) all += spring_length(coedge);
  // What is cut off leaves the face, and a spring that goes right round the edge stays. So must the part beside that.
  bool const goes_round = open->face()->loop()->next() != nullptr;
  QELposition const end = far_vertex(last, which_end)->position();
  COEDGE const* coedge = open;
  for (std::size_t left = ring.size(); left > 1; --left) {
    coedge = which_end == at_start ? coedge->next() : coedge->previous();
    bool const ends_here = same_point(far_vertex(coedge, which_end)->position(), end);
    if (ends_here && segment_is(coedge, true) && beyond == 0.0) return part_between::open;
    beyond += spring_length(coedge);
    if (ends_here && (segment_is(coedge, true) || touches_boundary(coedge, opposite(which_end))))
      return goes_round && beyond > 0.5 * all ? part_between::none : part_between::with_spring;
  }
  return part_between::none;
}

// Whether the open coedge parts the spring in two, and both parts lie beside a blended edge. A cap to the other spring
// would cut off one of them. Beside a closed edge there may be just one part, and it would cut off what is between.
bool parts_spring_beside_edge(COEDGE const* open) {
  ATTRIB_EXPBLEND const* const made = find_expblend_attrib(open->face());
  auto const* const blend = made ? entity_cast<ATT_BL_ENT>(made->imp_blend()) : nullptr;
  bl_parent_seq_info const* const parent = blend ? blend->parent_seq() : nullptr;
  if (!parent || !parent->seq_edge) return false;
  auto const lies_beside_edge = [&](COEDGE const* part) {
    ATT_BL_SEG const* const segment = find_seg_attrib(part);
    if (!segment || !segment->spring() || segment->cap()) return false;
    return std::ranges::any_of(parent->seq_edge->seq->edges(), [&](blend_edge const* member) {
      QELinterval const range = member->edge->param_range();
      double const t = closest_point_on_edge(member->edge, coedge_mid_pos(part)).param;
      return t > range.start_pt() + QELresnor && t < range.end_pt() - QELresnor;
    });
  };
  if (open->previous() != open->next() && lies_beside_edge(open->previous()) && lies_beside_edge(open->next()))
    return true;
  auto const is_spring = [](COEDGE const* part) {
    ATT_BL_SEG const* const segment = find_seg_attrib(part);
    return segment && segment->spring();
  };
  std::vector<COEDGE*> const ring = ring_of(open);
  return parent->seq_edge->seq->is_closed_edge() && std::ranges::all_of(ring, is_spring) &&
         std::ranges::any_of(ring, lies_beside_edge);
}

// Whether the part cut off holds a cross edge to which another face is still to be stitched.
bool unfinished_cross_between(COEDGE const* from, COEDGE const* to, blend_end end) {
  if (from->loop() != to->loop()) return false;
  for (COEDGE const* coedge = from; coedge && coedge != to;
       coedge = end == at_start ? coedge->next() : coedge->previous()) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (segment && segment->cross() && !segment->cap() && !segment->lose_flag && !find_seg_attrib(coedge->partner()))
      return true;
  }
  return false;
}

// The section from which a blend goes on after another one; null for a first one.
bl_earmark const* start_of_blend(FACE const* face) {
  ATTRIB_EXPBLEND const* const made = find_expblend_attrib(face);
  auto const* const blend = made ? entity_cast<ATT_BL_ENT>(made->imp_blend()) : nullptr;
  return blend ? blend->earmark() : nullptr;
}

// Whether the part cut off holds the section at which the ball is to roll on from an edge to a face, while the other
// edge on which it rests has ended before. Where it has rolled on already, the cap goes on from that of the blend
// before.
bool cuts_off_roll_from_edges(COEDGE const* from, COEDGE const* to, blend_end end) {
  if (!from || !to || from->loop() != to->loop()) return false;
  bl_earmark const* const start = start_of_blend(from->face());
  auto const off_edge = [start](blend_int const* contact) {
    return contact && contact->marked() && contact->out() && is_EDGE(contact->support()->entity) &&
           is_EDGE(contact->support()->first_other()->entity) &&
           !(start && (same_point(contact->point(), start->first.position) ||
                       same_point(contact->point(), start->second.position)));
  };
  for (COEDGE const* coedge = from; coedge && coedge != to;
       coedge = end == at_start ? coedge->next() : coedge->previous()) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (segment && segment->cross() && !segment->cap() && (off_edge(segment->start()) || off_edge(segment->end())))
      return true;
  }
  return false;
}

bool closes_on_itself(support_entity const* support, FACE const* face) {
  curve const* spring = support && support->point_curve ? support->point_curve->cur() : nullptr;
  if (spring && spring->periodic()) return true;
  surface const& surf = face->geometry()->equation();
  return caps_may_wrap_round_closed_splines() && SUR_is_spline(surf) && (surf.closed_u() || surf.closed_v());
}

// The place on the blend's spring that is nearest to a point.
struct near_contact {
  QELposition position;
  QELparameter t;

  near_contact(support_entity const* support, QELposition const& point) {
    support->point_curve->closest_point(point, position, NULL_REF, t);
  }
};

// A spring is a boundary of a spline's whole surface, with the same parameter along it. Other kinds go on beyond it.
bool bounds_surface(support_entity const* support, surface const& blend) {
  blend_int const* const contact = support->first_int();
  if (!contact || !SUR_is_spline(blend)) return false;
  QELposition const on_spring = support->point_curve->eval_position(contact->param());
  return std::ranges::any_of(std::array{0.0, 1.0}, [&](double share) {
    QELpar_pos const uv(blend.range(u_direction).interpolate(share), contact->param());
    return same_point(blend.eval_position(uv), on_spring);
  });
}

// Whether the spring goes on to the point beyond its curve, which may end with the blend, while a cap leads on to where
// the blend's surface leaves the support.
bool leads_on_to(QELposition const& point, near_contact const& contact, support_entity const* support) {
  FACE const* const face = entity_cast<FACE>(support->entity);
  curve const& spring = *support->point_curve->cur();
  QELinterval const range = spring.param_range();
  if (!face || spring.periodic() || !range.finite()) return false;
  bool const at_end = contact.t - range.start_pt() < QELresnor || range.end_pt() - contact.t < QELresnor;
  return at_end && face->geometry()->equation().test_point_tol(point, contact_slack);
}

// Whether a point of the blend's surface lies past the contact with this support, or on the far side of the ball.
bool is_past_contact(QELposition const& point, FACE const* blend_face, support_entity const* support) {
  near_contact const contact(support, point);
  if (same_point(point, contact.position, contact_slack) || leads_on_to(point, contact, support)) return false;
  QELunit_vector const normal = blend_face->geometry()->equation().point_normal(contact.position);
  // The face lies on the left of its right spring, and on the right of its left one.
  bool const inwards = (blend_face->sense() == FORWARD) != support->reversed;
  double const distance = (point - contact.position) % (normal * support->point_curve->eval_tangent(contact.t));
  return (inwards ? distance : -distance) < -contact_slack;
}

// Whether the edge goes on there, beyond what has cut it in two: a rib, say, that stands across the face.
bool goes_on_at(EDGE* edge, QELposition const& point) {
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    return std::ranges::any_of(edges_of(side->face()), [&](EDGE* other) {
      return other != edge && other->geometry() && cap_edge_convexity(other) == cap_edge_convexity(edge) &&
             pt_on_edge(point, other->geometry()->equation().param(point), other);
    });
  });
}

// Whether the cap runs on along the edge over which the ball has rolled, beyond the end of that edge. There the ball
// rests on nothing. Beyond an edge of another kind, which the blend only touches, there may be a face to rest on.
bool outruns_edge(COEDGE const* coedge, support_entity const* support, bool convex) {
  EDGE* const edge = entity_cast<EDGE>(support->entity);
  int const own_kind = convex ? cvty_convex : cvty_concave;
  if (!edge || cap_edge_convexity(edge) != own_kind) return false;
  QELposition const middle = coedge_mid_pos(coedge);
  near_contact const contact(support, middle);
  return (contact.position - middle).len() < contact_slack &&
         !pt_on_edge(middle, edge->geometry()->equation().param(middle), edge) && !goes_on_at(edge, middle);
}

// The same on the far edge of a wall that is just as high as the ball: past the end of the wall, on the face beyond.
bool outruns_wall(COEDGE const* coedge, support_entity const* support) {
  FACE* const wall = entity_cast<FACE>(support->entity);
  FACE const* const cap = cap_face_of(coedge->partner());
  if (!wall || !cap || !is_PLANE(wall->geometry()) || !is_PLANE(cap->geometry())) return false;
  QELposition const middle = coedge_mid_pos(coedge);
  if (!same_point(near_contact(support, middle).position, middle)) return false;
  auto const is_far_edge = [&](COEDGE const* side) {
    return side->partner() && side->partner()->face() == cap &&
           same_point(near_contact(support, coedge_mid_pos(side)).position, coedge_mid_pos(side));
  };
  return std::ranges::any_of(coedges_of(wall), is_far_edge) && point_in_face(middle, wall) == point_outside_face;
}

// Whether a lug, say, has parted a wall in two.
bool are_of_one_wall(FACE const* first, FACE const* second) {
  return first == second || (first && first->geometry() && second->geometry() &&
                             same_surfaces(first->geometry()->equation(), first->sense() == REVERSED,
                                           second->geometry()->equation(), second->sense() == REVERSED));
}

// Whether the cap runs on behind another edge of the same two faces, which would stay sharp in front of a ledge: the
// next one beyond a lug, say, that stands flush with one of them.
bool passes_behind_edge(COEDGE const* coedge, support_entity const* first, support_entity const* second) {
  constexpr double turned = 0.2;
  constexpr double reach = 2.0;  // In widths of the blend. The far rim of a groove is beyond that.
  FACE const *const one = entity_cast<FACE>(first->entity), *const other = entity_cast<FACE>(second->entity);
  blend_graph const* const graph = current_blend_graph();
  if (!one || !other || !graph || !coedge->edge()->geometry()) return false;
  QELposition const middle = coedge_mid_pos(coedge);
  double const width = distance(near_contact(first, middle).position, near_contact(second, middle).position);
  auto const touches = [&](FACE const* face, QELposition const& point) {
    return same_point(face->geometry()->equation().find_foot(point).point, point, QELresfit);
  };
  auto const is_passed = [&](COEDGE const* side, FACE const* across) {
    EDGE const* const edge = side->edge();
    if (!edge->geometry() || !are_of_one_wall(face_across(side), across) || graph->find_edge(edge)) return false;
    edge_foot const foot = closest_point_on_edge(edge, middle);
    return foot.distance < reach * width && foot.param > edge->param_range().start_pt() &&
           foot.param < edge->param_range().end_pt() &&
           biparallel(edge_param_dir(edge, foot.param), coedge_mid_dir(coedge), turned) && !touches(one, middle) &&
           !touches(other, middle);
  };
  return std::ranges::any_of(coedges_of(one), [&](COEDGE const* side) { return is_passed(side, other); }) ||
         std::ranges::any_of(coedges_of(other), [&](COEDGE const* side) { return is_passed(side, one); });
}

// A blend's surface goes on beyond its contacts, and may come out at the far side of a thin plate. A cap that leads
// there would cut away what the blend cannot reach.
bool leaves_blend(COEDGE const* open, ENTITY_LIST const& tool_coedges, bool convex) {
  support_entity const* const first = support_of(find_seg_attrib(open));
  support_entity const* const second = first ? first->first_other() : nullptr;
  auto const has_spring = [](support_entity const* support) {
    return support && support->point_curve && support->point_curve->cur();
  };
  if (!has_spring(first) || !has_spring(second)) return false;
  surface const& blend = open->face()->geometry()->equation();
  auto const passes_behind = [&](COEDGE const* coedge) {
    return cap_face_of(coedge) == open->face() && passes_behind_edge(coedge, first, second);
  };
  // A cap of one edge leads straight across.
  if (tool_coedges.count() > 1 && std::ranges::any_of(tool_coedges.array<COEDGE>(), passes_behind)) return true;
  for (support_entity const* support : {first, second}) {
    bool const may_go_beyond = !bounds_surface(support, blend);
    for (COEDGE const* coedge : tool_coedges.array<COEDGE>()) {
      if (cap_face_of(coedge) != open->face()) continue;
      if (outruns_edge(coedge, support, convex) || outruns_wall(coedge, support)) return true;
      if (!may_go_beyond) continue;
      for (QELposition const& point : {coedge->start()->position(), coedge_mid_pos(coedge), coedge->end()->position()})
        if (is_past_contact(point, open->face(), support)) return true;
    }
  }
  return false;
}

// Whether a curved wall that is carried on across the blend turns back, as that of a boss does which is narrower than
// the blend.
bool turns_back(COEDGE const* open, ENTITY_LIST const& tool_coedges) {
  support_entity const* const support = support_of(find_seg_attrib(open));
  if (!support || !support->point_curve || !support->point_curve->cur()) return false;
  return std::ranges::any_of(tool_coedges.array<COEDGE>(), [&](COEDGE const* coedge) {
    FACE const* const wall = cap_face_of(coedge->partner());
    if (!wall || is_PLANE(wall->geometry())) return false;
    auto const lean = [&](QELposition const& point) {
      near_contact const contact(support, point);
      return dot(wall->geometry()->equation().point_normal(point), support->point_curve->eval_tangent(contact.t));
    };
    return lean(coedge->start()->position()) * lean(coedge->end()->position()) < 0.0;
  });
}

// Whether the cap comes back to a face that it has left, at a place where only the face's surface is. Such a piece has
// nothing of the body beside it that could end the blend.
bool comes_back_off_a_face(ENTITY_LIST const& tool_coedges) {
  std::vector<FACE const*> pieces;
  for (COEDGE const* coedge : tool_coedges.array<COEDGE>()) {
    FACE const* const piece = coedge->partner() ? coedge->partner()->face() : nullptr;
    if (piece && cap_face_of(piece) && std::ranges::find(pieces, piece) == pieces.end()) pieces.push_back(piece);
  }
  auto const is_one_of_several = [&](FACE const* piece) {
    return std::ranges::count(pieces, cap_face_of(piece), cap_face_of) > 1;
  };
  // Something that stands on the face, as a pin does, may part it from another face of the same surface.
  auto const holds = [](FACE const* face, QELposition const& point) {
    return point_in_face(point, face) != point_outside_face;
  };
  auto const is_of_its_surface = [](FACE const* face, FACE const* own) {
    return same_surfaces(face->geometry()->equation(), face->sense() == REVERSED, own->geometry()->equation(),
                         own->sense() == REVERSED);
  };
  auto const touches_face = [&](FACE const* piece) {
    FACE const* const own = cap_face_of(piece);
    return std::ranges::any_of(edges_of(piece), [&](EDGE const* edge) {
      return edge->geometry() && std::ranges::any_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
               QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
               return holds(own, point) || std::ranges::any_of(faces_of(get_owner(own)), [&](FACE const* other) {
                        return get_face_box(other) >> point && is_of_its_surface(other, own) && holds(other, point);
                      });
             });
    });
  };
  return std::ranges::any_of(pieces,
                             [&](FACE const* piece) { return is_one_of_several(piece) && !touches_face(piece); });
}

// Whether the cap goes on across the next blend. Where the ball only turns, there is no other spring to come to.
bool ends_above_gap(COEDGE const* open) {
  ATT_BL_SEG const* const segment = find_seg_attrib(open);
  return segment && (segment->start()->is_above_gap() || segment->end()->is_above_gap());
}

}  // namespace

double cap_scorer::score(cap_state*, ENTITY_LIST const&, bool& may_delete) {
  may_delete = true;
  return cap_right;
}

double bl_cap_scorer::score(cap_state* state, ENTITY_LIST const& tool_coedges, bool& may_delete) {
  may_delete = true;
  blend_end const end = state->info()->end;
  run_across_face const run(tool_coedges, open_->face());
  if (tool_coedges.empty() || run.met_again || comes_back_off_a_face(tool_coedges)) return cap_rejected;
  bool const may_leave_blend = run.ends_on_sheet_boundary(end) && !run.lies_on_sheet();
  if (!may_leave_blend && leaves_blend(open_, tool_coedges, state->info()->convex)) return cap_rejected;
  if (run.ends_on_sheet_boundary(end)) return cap_right;
  if (!run.first) return cap_rejected;

  lateral const arrival = arrival_lateral(run.last, end);
  lateral const departure = departure_lateral(run.first, end);
  if (!arrival.entity || !departure.entity) return cap_rejected;
  bool const returns = arrival.entity == departure.entity;

  ATTRIB_INTERCEPT const* expected = find_intercept_att(open_->edge());
  if (!expected || expected->endcap_expected()) {
    ATT_BL_SEG const* const reached = find_seg_attrib(arrival.coedge);
    bool const ends_on_cap = (!reached || (reached->cross() && reached->cap())) && arrival.coedge->edge()->geometry();
    if (returns && ends_on_cap && may_end_on_cap_ && !turns_back(open_, tool_coedges)) return cap_right;
    if (returns) return score_returning_endcap(open_, arrival, end);
    if (ends_on_cap && !may_run_on_) {
      has_stopped_one_ = true;
      return cap_rejected;
    }
    return cap_region::confinement::any() && falls_short(open_, *run.last, end) ? cap_rejected : cap_right;
  }

  cap_start_node::endcap_nature const endcap =
      expected->endcap((end == at_start) == (open_->sense() == FORWARD) ? at_start : at_end);
  bool const off_face =
      expected->start_intercept().si_rel == si_out_face || expected->end_intercept().si_rel == si_out_face;
  if (!returns || ends_above_gap(open_)) {
    may_delete = !unfinished_cross_between(departure.coedge, arrival.coedge, end);
    return off_face || endcap != cap_start_node::no_endcap ? cap_right : cap_rejected;
  }
  if (endcap == cap_start_node::definite_endcap) return off_face ? cap_usable : cap_rejected;
  auto const* const last = static_cast<COEDGE const*>(run.last->owner());
  if (!closes_side_cap(open_, last, end)) {
    part_between const part = part_up_to_next_side_cap(open_, last, end);
    may_delete = part != part_between::with_spring;
    return part == part_between::none ? cap_rejected : cap_right;
  }
  return endcap == cap_start_node::possible_endcap ? cap_usable : cap_right;
}

double tvx_cap_scorer::score(cap_state* state, ENTITY_LIST const& tool_coedges, bool& may_delete) {
  may_delete = true;
  blend_end const which_end = state->info()->end;
  run_across_face const run(tool_coedges, face_);
  if (!run.first || open_->face() != face_ || run.ends_on_sheet_boundary(which_end)) return cap_right;
  if (comes_back_off_a_face(tool_coedges)) return cap_rejected;
  if (leaves_blend(open_, tool_coedges, state->info()->convex)) return cap_rejected;

  lateral const arrival = arrival_lateral(run.last, which_end);
  if (!arrival.coedge) return cap_rejected;
  bool const may_wrap = closes_on_itself(arrival.support, face_);
  lateral const departure = departure_lateral(run.first, which_end);
  if (cuts_off_roll_from_edges(departure.coedge, arrival.coedge, which_end)) return cap_rejected;
  if (!arrival.entity || !departure.entity) return may_wrap ? cap_rejected : cap_right;

  int side_cap_ends = 0;
  for (bool const backwards : {false, true}) {
    ENTITY_LIST chain;
    COEDGE* end = open_;
    capping_possible(open_, backwards, chain, end);
    ATT_BL_SEG const* segment = find_seg_attrib(end ? end : open_);
    if (!segment) return may_wrap ? cap_rejected : cap_right;
    side_cap_ends += segment->spring();
  }
  bool const returns = arrival.support == departure.support;
  if (!returns && side_cap_ends == 2 && parts_spring_beside_edge(open_)) return cap_rejected;
  if (!returns || side_cap_ends == 2) return cap_right;
  // An end cap that comes back to the spring where it set out will do only if there is none to the other spring.
  return side_cap_ends == 1 || !may_wrap ? cap_usable : score_returning_endcap(open_, arrival, which_end);
}

}  // namespace qel
