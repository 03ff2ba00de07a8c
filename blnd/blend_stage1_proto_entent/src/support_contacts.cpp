// Putting the contacts of an entity-entity blend on its supports, and cutting them down to the stretch that it makes.
#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_proto_entent/support_ranges.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

bool has_curve(support_entity const* support) { return support->point_curve && support->point_curve->cur(); }

// The contact at one end of the earmark. One on a vertex is paired with the other end of the section.
blend_int* contact_at_earmark(support_entity* support, support_entity* other, bl_earmark::section_end const& own,
                              bl_earmark::section_end const& facing) {
  if (blend_int* contact = find_blend_int_at_pos(own.position, support, true)) return contact;
  if (has_curve(support) || !other || !has_curve(other)) return nullptr;
  if (!same_point(own.position, support->point_curve->point())) return nullptr;
  return support->request_int(other->point_curve->cur()->param(facing.position));
}

bool touches(support_entity const* support) {
  return std::ranges::any_of(support->contacts(), [](blend_int const* contact) {
    return in_or_on(contact->global_before()) || in_or_on(contact->global_after()) || contact->marked();
  });
}

// Where the boundary is crossed for good, and not merely met.
bool leaves_support(blend_int const* contact) {
  if (!contact->boundary()) return false;
  bl_containment const before = contact->global_before(), after = contact->global_after();
  return !(in_or_on(before) && in_or_on(after)) || (before == bl_cont_in && after == bl_cont_in);
}

blend_int* shifted_copy(blend_int const* contact, double shift) {
  support_entity* const support = contact->support();
  std::unique_ptr<blend_int> twin = contact->copy();
  twin->set_param(contact->param() + shift);
  blend_int* const added = support->adopt(std::move(twin));
  blend_int* const existing = support->link_int(added);
  return existing ? existing : added;
}

// The contact again, now that its neighbours tell whether the spring is in the face there.
blend_int* made_anew(blend_int* marked) {
  support_entity* const support = marked->support();
  if (!is_FACE(support->entity) || marked->boundary() || !has_curve(support)) return marked;
  double const t = marked->param();
  support->remove_int(marked);
  blend_int* const contact = support->request_int(t);
  contact->set_marker(blend_int_marker::marked);
  return contact;
}

double period_of(support_entity const* support) {
  return has_curve(support) && support->point_curve->periodic() ? support->point_curve->param_period() : 0.0;
}

// A closed spring comes to its contacts again, a turn on.
void repeat_past_seam(support_entity* support, bool backward) {
  double const period = period_of(support);
  if (period == 0.0) return;
  for (blend_int const* contact : support->contacts()) shifted_copy(contact, backward ? -period : period);
}

// The face across an edge that splits one surface, if the spring runs along that edge and has the blend beyond it.
FACE* face_under_blend(support_face const& support) {
  std::vector<blend_int*> const contacts = support.contacts();
  bool const beyond = std::ranges::any_of(contacts, [](blend_int const* contact) {
    return (contact->before() == bl_cont_on && contact->interior_before() == bl_cont_out) ||
           (contact->after() == bl_cont_on && contact->interior_after() == bl_cont_out);
  });
  if (!beyond) return nullptr;
  QELposition const middle =
      support.point_curve->eval_position(0.5 * (contacts.front()->param() + contacts.back()->param()));
  surface const& own = support.face()->geometry()->equation();
  for (COEDGE const* coedge : coedges_of(support.face())) {
    FACE* const across = coedge->partner() ? coedge->partner()->face() : nullptr;
    if (!across || across == support.face() || !is_on_edge(middle, coedge->edge(), true)) continue;
    bool const turned = across->sense() != support.face()->sense();
    return same_surfaces(own, /*first_reversed=*/false, across->geometry()->equation(), turned) ? across : nullptr;
  }
  return nullptr;
}

// Imprints a spring that was made to run along an edge of its face. Answers the supports that are done with.
std::vector<support_entity*> imprint_along_holdline(ATT_BL_ENT* att) {
  auto* const variable = entity_cast<ATT_BL_VR>(att);
  if (!variable || !variable->left_radius() || variable->left_radius()->type() != VAR_RAD_HOLDLINE) return {};
  var_blend_spl_sur const* blend_surface = variable->blend_surface();
  if (!blend_surface) return {};
  bool const held_on_left = blend_surface->left_support().has_holdline();
  if (!held_on_left && !blend_surface->right_support().has_holdline()) return {};
  support_entity* const held = held_on_left ? variable->left_support() : variable->right_support();
  support_entity* const free = held_on_left ? variable->right_support() : variable->left_support();
  att->optimise_face_imprint(free);
  free->imprint();
  auto* const held_face = dynamic_cast<support_face*>(held);
  auto* const free_face = dynamic_cast<support_face*>(free);
  if (!held_face || !free_face || !held_face->imprint_holdline(free_face)) return {free};
  // The caller may have named the face that stays rather than the one that the blend covers.
  if (FACE* const covered = face_under_blend(*held_face)) {
    held_face->entity = covered;
    held_face->clear_surface();
    held_face->clear_ints();
    if (!held_face->imprint_holdline(free_face)) return {free};
  }
  return {free, held};
}

// A march that stopped at the end of an edge has its contacts there cross the edge.
void end_on_edges(ATT_BL_ENT const* att) {
  auto const* swept = spl_sur_of<var_blend_spl_sur>(att->geometry()->sf());
  if (!swept || !swept->soft_range().finite() || !stopped_marches_cross_the_edge()) return;
  for (support_entity* support = att->support_chain(); support; support = support->next()) {
    auto* const on_edge = dynamic_cast<support_edge*>(support);
    COEDGE* const inner = on_edge ? on_edge->interior_coed() : nullptr;
    if (!inner) continue;
    for (blend_int* contact : support->contacts()) {
      bool const at_end = std::fabs(contact->param() - swept->soft_range().end_pt()) < QELresnor;
      bool const at_start = std::fabs(contact->param() - swept->soft_range().start_pt()) < QELresnor;
      blend_int_edge* const crossing = as_edge_contact(contact);
      if (crossing->boundary() || (!at_end && !at_start)) continue;
      crossing->just_before.local = crossing->just_before.global = at_end ? bl_cont_in : bl_cont_out;
      crossing->just_after.local = crossing->just_after.global = at_end ? bl_cont_out : bl_cont_in;
      crossing->met = inner;
    }
  }
}

bool passes(blend_int const* contact, bl_containment before, bl_containment after) {
  return contact->boundary() && contact->before() == before && contact->after() == after;
}

// The spring leaves its face in this contact, or enters it there, and is outside all the way to its own end.
void cut_off_at(blend_int* contact, blend_end end) {
  auto const ahead = [&](blend_int const* of) { return end == at_end ? of->next() : of->prev(); };
  face_face_int& crossing = as_face_contact(contact)->ffi();
  (end == at_end ? crossing.after : crossing.before) = cont_out;
  while (blend_int* const beyond = ahead(contact)) {
    if (!ahead(beyond) && !beyond->boundary()) {
      as_face_contact(beyond)->ffi().before = as_face_contact(beyond)->ffi().after = cont_out;
      return;
    }
    contact->support()->remove_int(beyond);
  }
}

// Where the springs meet, the supports are tangent and the blend comes to a point. If one spring leaves its face there,
// the other may go on in its own, as where a groove with a round floor is just as wide as the fillet at its end. If
// both leave, they may come back, as where the ball has rolled over the top of a rounded rim. But beyond the point
// there is no blend.
void end_where_springs_meet(ATT_BL_ENT* att) {
  auto* const between_two = entity_cast<ATT_BL_ENT_ENT>(att);
  auto* const first = dynamic_cast<support_face*>(att->support_chain());
  auto* const second = first ? dynamic_cast<support_face*>(first->next()) : nullptr;
  if (!second || !has_curve(first) || !has_curve(second)) return;
  for (auto const& [leaving, staying] : {std::pair(first, second), std::pair(second, first)}) {
    for (blend_int const* contact : leaving->contacts()) {
      bool const at_far_end = passes(contact, bl_cont_in, bl_cont_out);
      if (!at_far_end && !passes(contact, bl_cont_out, bl_cont_in)) continue;
      blend_int* const met = staying->lookup(contact->param());
      if (!met || !same_point(met->point(), contact->point())) continue;
      bool const both_leave = between_two && passes(met, contact->before(), contact->after()) &&
                              (between_two->ref_param() < contact->param()) == at_far_end;
      if (both_leave || passes(met, bl_cont_in, bl_cont_in)) cut_off_at(met, at_far_end ? at_end : at_start);
    }
  }
}

// The edge in which the boundary of the coedge's face goes on past that end.
COEDGE* wing_at(COEDGE const* blended, blend_end end) { return end == at_end ? blended->next() : blended->previous(); }

bool turns_against(ATT_BL_ENT_ENT const* att, EDGE* edge) {
  int const convexity = cap_edge_convexity(edge);
  return (convexity & (cvty_tangent | cvty_knife)) == 0 && ((convexity & cvty_convex) != 0) != att->convex();
}

// Whether one face closes the blend on both sides there.
bool have_one_face_beyond(ATT_BL_ENT_ENT const* att, COEDGE const* one, COEDGE const* other) {
  return one->partner() && other->partner() && one->partner()->face() == other->partner()->face() &&
         turns_against(att, one->edge()) && turns_against(att, other->edge());
}

// Where the spring passes the edge, and so leaves its support.
blend_int const* contact_at_edge(support_entity const* support, EDGE const* edge) {
  for (blend_int const* contact : support->contacts()) {
    bool const at_far_end = passes(contact, bl_cont_in, bl_cont_out);
    if (!at_far_end && !passes(contact, bl_cont_out, bl_cont_in)) continue;
    COEDGE const* const met = contact->capping_coed(at_far_end ? entering_side : leaving_side);
    if (met && met->edge() == edge) return contact;
  }
  return nullptr;
}

// Of the places where the spring crosses the face, carried on, the one nearest to that parameter. A spring that lies in
// the face may seem to touch it anywhere.
std::optional<double> meeting_near(double t, support_entity const& support, FACE const* face) {
  std::optional<double> nearest;
  curve_surf_list const crossings = int_cur_sur(*support.point_curve->cur(), face->geometry()->equation());
  for (curve_surf_int const& each : records_of(crossings)) {
    if (each.low_rel == each.high_rel) continue;
    if (!nearest || std::abs(each.param - t) < std::abs(*nearest - t)) nearest = each.param;
  }
  return nearest;
}

// Whether the spring lies on its support there, and comes to no end of it.
bool runs_inside(support_entity const* support, double t) {
  blend_int *before = nullptr, *after = nullptr;
  return !support->lookup(t, before, after) && before && after && before->after() == bl_cont_in &&
         after->before() == bl_cont_in;
}

// Where one face beside a blended edge is too narrow, the ball rests on something beyond that, which may go on past the
// end of the edge, as the top of a wall does over an overhang. The blend still ends where the other face does. There
// the spring gets a contact for the cap.
void end_with_the_other_face(ATT_BL_ENT* blend) {
  auto* const att = entity_cast<ATT_BL_ENT_ENT>(blend);
  bl_parent_seq_info const* const parent = att ? att->parent_seq() : nullptr;
  if (!parent || !parent->seq_edge || !balls_may_outgrow_the_faces_beside_some_edges()) return;
  for (support_entity* staying : {att->support_chain(), att->support_chain()->next()}) {
    auto* const leaving = dynamic_cast<support_face*>(staying->neighbour());
    COEDGE const* const own = leaving ? parent->seq_edge->edge->coedge(leaving->face()) : nullptr;
    if (!own || !own->partner() || own->partner()->face() == staying->entity || !has_curve(staying)) continue;
    for (blend_end const end : {at_start, at_end}) {
      COEDGE const* const own_wing = wing_at(own, end);
      COEDGE* const wing = wing_at(own->partner(), opposite(end));
      if (!have_one_face_beyond(att, own_wing, wing)) continue;
      blend_int const* const last = contact_at_edge(leaving, own_wing->edge());
      std::optional<double> const t =
          last ? meeting_near(last->param(), *staying, wing->partner()->face()) : std::nullopt;
      if (!t || !runs_inside(staying, *t)) continue;
      // Any parameter off the wing, beyond the vertex, will do.
      staying->request_int(*t)->set_shadow_capping_coed(
          wing, last->after() == bl_cont_out ? entering_side : leaving_side,
          end == at_end ? wing->end_param() + 1.0 : wing->start_param() - 1.0);
    }
  }
}

}  // namespace

bool ATT_BL_ENT::add_markers(blend_int*& contact, int& sense) {
  contact = nullptr;
  if (!earmark()) return false;
  sense = 0;
  support_entity* const first = support_chain();
  support_entity* const second = first ? first->next() : nullptr;
  bl_earmark const& mark = *earmark();
  if (first && mark.first.marker == blend_int_marker::marked) {
    contact = contact_at_earmark(first, second, mark.first, mark.second);
  } else if (second && mark.second.marker == blend_int_marker::marked) {
    contact = contact_at_earmark(second, first, mark.second, mark.first);
  }
  if (contact) contact->set_marker(blend_int_marker::marked);
  return contact != nullptr;
}

void ATT_BL_ENT::imprint_supports() {
  blend_int* marked = nullptr;
  int sense = 0;
  bool const has_mark = add_markers(marked, sense);
  std::vector<support_entity*> const imprinted = imprint_along_holdline(this);
  for (support_entity* support = support_chain(); support; support = support->next()) {
    if (std::ranges::find(imprinted, support) == imprinted.end()) {
      optimise_face_imprint(support);
      support->imprint();
      if (marked && marked->support() == support) marked = made_anew(marked);
    }
    if (tvx_require_on_support.on() && !has_mark && !touches(support)) bl_sys_error(TVX_OFF_SUPPORT, blended_ent());
  }
  if (has_mark && sense != 0) trim_interferences(marked, sense);
  end_on_edges(this);
  end_where_springs_meet(this);
  end_with_the_other_face(this);
}

bool ATT_BL_ENT::trim_interferences(blend_int* marked, int sense) {
  if (!marked || sense == 0) return false;
  bool const backward = sense == -1;
  support_entity* const own = marked->support();
  support_entity* const other = own == support_chain() ? own->next() : support_chain();
  bl_point_curve const* spine = geometry()->spine();
  blend_int* const match = find_matching_blend_int(marked, other, spine);
  if (!match) return false;

  auto const ahead = [&](blend_int const* contact) { return backward ? contact->prev() : contact->next(); };
  blend_int* end = ahead(match);
  bool const wrapped = !end;
  if (wrapped) end = match->next_int(backward);
  if (!end) return false;
  while (ahead(end) && !leaves_support(end)) end = ahead(end);

  double const turn = backward ? -1.0 : 1.0;
  blend_int* end_match = nullptr;
  if (end != match) {
    if (wrapped) {
      repeat_past_seam(own, backward);
      repeat_past_seam(other, backward);
      end = shifted_copy(end, turn * period_of(other));
    }
    end_match = find_matching_blend_int(end, own, spine);
    if (end_match && !has_curve(own)) end_match->set_marker(blend_int_marker::marked);
    double const period = period_of(own);
    if (end_match && period > 0.0 && end_match != marked && (end_match->param() - marked->param()) * turn < 0.0) {
      end_match = shifted_copy(end_match, turn * period);
    }
  }

  double const match_param = match->param(), end_param = end->param(), marked_param = marked->param();
  other->trim_interferences(match_param, backward);
  other->trim_interferences(end_param, !backward);
  own->trim_interferences(marked_param, backward);
  if (end_match) own->trim_interferences(end_match->param(), !backward);
  if (period_of(other) > 0.0) other->point_curve->cur()->limit(QELinterval(match_param, end_param));
  if (end_match && period_of(own) > 0.0) own->point_curve->cur()->limit(QELinterval(marked_param, end_match->param()));
  return true;
}

void update_support_surface_ranges(support_entity* first, support_entity* second, std::span<FACE* const> blend_faces) {
  if (!first || !second || !is_FACE(first->entity) || !is_FACE(second->entity)) return;
  for (FACE const* face : blend_faces) {
    for (COEDGE const* coedge : coedges_of(face)) {
      ATTRIB_SPRING const* spring = coedge->edge()->geometry() ? find_spring_attrib(coedge->edge()) : nullptr;
      FACE* const support = spring ? spring->lateral_face() : nullptr;
      if (!support || (support != first->entity && support != second->entity)) continue;
      if (!support->geometry()->equation().parametric()) continue;
      std::unique_ptr<curve> const path = coedge->oriented_curve();
      std::unique_ptr<pcurve> const on_support = path->has_pcur(2) ? path->pcur(2) : nullptr;
      if (!on_support || !same_surfaces(on_support->surf(), /*first_reversed=*/false, support->geometry()->equation(),
                                        /*second_reversed=*/false))
        continue;
      QELpar_box const range = support->geometry()->equation().param_range();
      QELpar_box wanted = range;
      for (double const fraction : {0.5, 0.0, 1.0}) {
        wanted |= on_support->eval_position(coedge->param_range().interpolate(fraction));
      }
      if (!(range >> wanted)) extend_surface(support->geometry()->equation_for_update(), wanted);
    }
  }
}

}  // namespace qel
