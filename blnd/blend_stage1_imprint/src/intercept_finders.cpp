/*
 * Finds the coedges on which a blend contact lies, and finds the contact on one support that
 * belongs with a contact on another. The coedge searches read the segment attributes: along the
 * spring when it is a curve, at a loop or vertex when it is a point. The shell search repeats the
 * face search over faces marked with the contact's blend. The matching functions work on curve
 * parameters instead and request contacts from the supports, so they need no imprinted face.
 */
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"

#include <algorithm>

#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

bool kept(ATT_BL_SEG const* segment) { return segment && !segment->lose_flag; }

curve const* spring_of(support_entity const* support) { return support->point_curve->cur(); }

// Asked for each contact in turn, so nothing is listed first. A ring that is open is walked both ways.
template <class Test>
bool any_coedge_of(FACE const* face, Test const& test) {
  for (LOOP const* loop = face->loop(); loop; loop = loop->next()) {
    COEDGE* coedge = loop->start();
    // The step limit ends the walk on a loop whose next pointers never lead back to the start.
    for (int step = 0; coedge && step < segment_kinds::max_loop_steps; ++step) {
      if (test(coedge)) return true;
      coedge = coedge->next();
      if (coedge == loop->start()) break;
    }
    // Here the walk ran off an open end or hit the step limit, so coedges before the start may be
    // untested. Coedges already tested are simply tested again.
    if (coedge != loop->start() && std::ranges::any_of(coedges_of(loop), test)) return true;
  }
  return false;
}

bool find_on_curve(blend_int const* contact, FACE const* face, COEDGE*& in, COEDGE*& out) {
  support_entity const* support = contact->support();
  // True for the last contact of a closed spring in the support's own direction, which is the
  // first in the list when the support is reversed. The next segment may then begin with a
  // different contact at the same place.
  bool const ends_ring = support->point_curve->closed() && !(support->reversed ? contact->prev() : contact->next());
  auto const holds_contact = [&](COEDGE* coedge) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!segment) return false;
    blend_int const *start = segment->start(), *end = segment->end();
    // At a vertex both neighbouring segments must be kept. If either is missing or flagged to be
    // lost, the search goes on to the tests below.
    if (start == contact && kept(segment) && kept(find_seg_attrib(coedge->previous()))) {
      in = coedge->previous();
      out = coedge;
      return true;
    }
    if (end == contact && ends_ring && kept(segment)) {
      ATT_BL_SEG const* next = find_seg_attrib(coedge->next());
      // If the next segment starts with this same contact, the start test handles it when the walk
      // reaches that coedge.
      if (kept(next) && next->start() != contact) {
        in = coedge;
        out = coedge->next();
        return true;
      }
    }
    // The contact lies within the stretch of one coedge, so only in is set and out stays null as
    // the caller left it.
    if (start && end && start->support() == support && end->support() == support &&
        contact->between(start, end, support->reversed)) {
      in = coedge;
      return true;
    }
    return false;
  };
  return any_coedge_of(face, holds_contact);
}

bool starts_on(ATT_BL_SEG const* segment, support_entity const* support) {
  return segment && segment->support() == support;
}

// A spring that is a point is a loop of its own on a ring, and otherwise a vertex.
bool find_at_point(support_entity const* support, FACE const* face, COEDGE*& in, COEDGE*& out) {
  LOOP const* loop = face->loop();
  // Only the first loop is tested; if its segment is not on this support, the second loop is taken
  // without a test. The loop's start coedge serves as both in and out.
  if (loop && loop->next()) {
    in = out = (starts_on(find_seg_attrib(loop->start()), support) ? loop : loop->next())->start();
    return true;
  }
  for (COEDGE* coedge : coedges_of(loop)) {
    if (starts_on(find_seg_attrib(coedge->start()), support)) {
      in = coedge->previous();
      out = coedge;
      return true;
    }
  }
  return false;
}

bool equal_circles(curve const* a, curve const* b) {
  auto const radius = [](curve const* cur) { return as<ellipse>(cur)->major_axis_length(); };
  // The type tests must come first, because radius dereferences the result of the cast.
  return is_ellipse(a) && is_ellipse(b) && std::fabs(radius(a) - radius(b)) <= QELresabs;
}

struct boundary_span {
  blend_int const* first = nullptr;
  blend_int const* last = nullptr;
};

// With a single boundary contact first and last are the same, and with none both are null.
boundary_span boundary_contacts(support_entity const* support) {
  boundary_span span;
  for (blend_int const* contact = support->first_int(); contact; contact = contact->next()) {
    if (!contact->boundary()) continue;
    if (!span.first) span.first = contact;
    span.last = contact;
  }
  return span;
}

// Two circles on one sphere have unrelated parameters, so they are matched between their boundary contacts.
blend_int* match_in_proportion(blend_int const* contact, support_entity* other) {
  boundary_span own = boundary_contacts(contact->support());
  boundary_span far = boundary_contacts(other);
  // Own boundaries that are equal, or both null, leave no stretch to measure along, and the
  // division below would have a zero divisor.
  if (!far.first || own.first == own.last) return nullptr;
  // A contact before the first boundary one is measured in the stretch from the first contact to
  // that boundary, on both supports alike.
  if (contact->param() < own.first->param()) {
    own = {contact->support()->first_int(), own.first};
    far = {other->first_int(), far.first};
  }
  // Between boundaries at 0 and 2, a contact at 0.5 has fraction 0.25; if the other support's
  // boundaries are at 10 and 14, the contact is requested at 11.
  double const fraction = (contact->param() - own.first->param()) / (own.last->param() - own.first->param());
  return other->request_int(QELinterval(far.first->param(), far.last->param()).interpolate(fraction));
}

// Whether the spring both starts and ends at the point, as the blend of a ring does that ends on both sides of a tip.
bool comes_back_to(QELposition const& point, support_entity const* support) {
  curve const* const spring = spring_of(support);
  QELinterval const range = spring->param_range();
  // The range must be known to be finite before its ends are evaluated.
  return !spring->periodic() && range.finite() && same_point(spring->eval_position(range.start_pt()), point) &&
         same_point(spring->eval_position(range.end_pt()), point);
}

}  // namespace

// Both results are cleared first, so they are null when the contact or face is null or nothing is
// found. On success in is set, but out may still be null.
bool find_blend_int_in_face(blend_int const* contact, FACE const* face, COEDGE*& in, COEDGE*& out) {
  in = out = nullptr;
  if (!contact || !face) return false;
  return spring_of(contact->support()) ? find_on_curve(contact, face, in, out)
                                       : find_at_point(contact->support(), face, in, out);
}

bool find_blend_int_in_shell(blend_int const* contact, SHELL const* shell, COEDGE*& in, COEDGE*& out) {
  in = out = nullptr;
  // A null contact or shell gives an empty walk, which also keeps the body from dereferencing a
  // null contact. The first marked face that holds the contact ends the search.
  for (FACE const* face = contact && shell ? shell->face() : nullptr; face; face = face->next()) {
    ATTRIB_EXPBLEND const* marker = find_expblend_attrib(face);
    if (marker && marker->imp_blend() == contact->support()->blend && find_blend_int_in_face(contact, face, in, out)) {
      return true;
    }
  }
  return false;
}

bool find_blend_ints_in_face(blend_int const* first, blend_int const* second, SHELL const* shell, COEDGE*& first_in,
                             COEDGE*& first_out, COEDGE*& second_in, COEDGE*& second_out) {
  first_in = first_out = second_in = second_out = nullptr;
  // Contacts on curves are searched for independently through the shell, so two of them may turn
  // up in different faces. If neither has a spring curve nothing is searched and the answer is
  // false.
  bool const first_on_curve = first && spring_of(first->support());
  bool const second_on_curve = second && spring_of(second->support());
  if (first_on_curve) find_blend_int_in_shell(first, shell, first_in, first_out);
  if (second_on_curve) find_blend_int_in_shell(second, shell, second_in, second_out);
  // A point lies on every piece of the face, so the other contact chooses among them.
  if (first_in && !second_on_curve) find_blend_int_in_face(second, first_in->face(), second_in, second_out);
  if (second_in && !first_on_curve) find_blend_int_in_face(first, second_in->face(), first_in, first_out);
  // Only the in coedges decide success, since out is null for a contact inside a coedge.
  return first_in && second_in;
}

blend_int* find_blend_int_at_pos(QELposition const& position, support_entity* support, bool force,
                                 opt_ref<double const> guess) {
  curve const* spring = spring_of(support);
  if (!spring) return nullptr;
  QELposition foot;
  double const t = spring->point_perp(position, foot, NULL_REF, guess);
  // With force the foot of the perpendicular is accepted however far it is from the position;
  // otherwise the two must coincide.
  return force || same_point(foot, position) ? support->request_int(t) : nullptr;
}

blend_int* find_matching_blend_int(blend_int* contact, support_entity* other, bl_point_curve const* spine) {
  if (!contact) return nullptr;
  // Proportional matching is used only when a spine is given that has no curve and both springs
  // are circles of equal radius. Elsewhere the contact's parameter is used on the other support
  // unchanged. A null from the proportional match is passed on, with no second attempt.
  if (spine && !spine->cur() && equal_circles(spring_of(contact->support()), spring_of(other))) {
    return match_in_proportion(contact, other);
  }
  return other->request_int(contact->param());
}

// Each loop makes its requests on the support it is not walking.
void match_blend_ints(support_entity* first, support_entity* second, bl_point_curve const* spine) {
  for (blend_int* contact : first->contacts()) find_matching_blend_int(contact, second, spine);
  for (blend_int* contact : second->contacts()) find_matching_blend_int(contact, first, spine);
}

bool find_blend_int_pair(QELposition const& first_pos, support_entity* first_support, QELposition const& second_pos,
                         support_entity* second_support, bl_point_curve const* spine, blend_int*& first,
                         blend_int*& second, bool match_second, bool force) {
  // The first position normally leads. If its spring both starts and ends there, projection cannot
  // tell which end is meant, so the second position leads when it has a curve to be projected on.
  if (spring_of(first_support) && !(comes_back_to(first_pos, first_support) && spring_of(second_support))) {
    first = find_blend_int_at_pos(first_pos, first_support, force);
    // The second position is projected on its own only if match_second is false and its spring is
    // a curve; otherwise the second contact follows from the first.
    second = !match_second && spring_of(second_support) ? find_blend_int_at_pos(second_pos, second_support, force)
                                                        : find_matching_blend_int(first, second_support, spine);
  } else {
    second = find_blend_int_at_pos(second_pos, second_support, force);
    first = find_matching_blend_int(second, first_support, spine);
  }
  return first && second;
}

}  // namespace qel
