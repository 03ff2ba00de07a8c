/*
 * Links the contacts of a blend with one support into a chain that can be walked both ways, and on
 * a periodic blend round the seam. Questions of order all rest on `next_int` and on an equality
 * that takes the two contacts at the seam for one. Convexities, the section and the transition
 * options are worked out on first demand and then kept in the contact, so later calls get the
 * first answer whatever they pass in.
 */
#include "blnd/blend_util_geom/blend_int.hpp"

#include <iterator>

#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A step between in and on is no change, nor is one from or to a state that is neither in, on nor
// out.
bool changes(bl_containment before, bl_containment after) {
  return (in_or_on(before) && after == bl_cont_out) || (before == bl_cont_out && in_or_on(after));
}

// The first contact after `from` that passes the test, going at most once round a periodic blend.
template <class Test>
blend_int const* find_beyond(blend_int const* from, bool backward, Test passes) {
  // The walk ends when it is back at its first contact, not at `from`. In a periodic chain A B C
  // D, where A and D are the seam, a walk from A tests B, C and D, and one from B tests C, D and B
  // itself.
  blend_int const* first = from->next_int(backward);
  for (blend_int const* contact = first; contact;) {
    if (passes(contact)) return contact;
    contact = contact->next_int(backward);
    if (contact == first) break;
  }
  return nullptr;
}

}  // namespace

blend_int::blend_int(blend_int const& other)
    : support_(other.support_), marker_(other.marker_), shadow_(other.shadow_), section_(other.section_) {
  for (contact_side const side : both_contact_sides) {
    options_made_[side] = other.options_made_[side];
    convexity_[side] = other.convexity_[side];
    // Writing through the last link keeps the order. The options are copied into this contact's
    // own store, as the lists link its elements directly.
    bl_ent_list** link = &options_[side];
    for (bl_ent_list const* option = other.options_[side]; option; option = option->next) {
      *link = keep_option(*option);
      link = &(*link)->next;
    }
  }
}

blend_int::~blend_int() = default;

// Sets both directions of the one join. A former neighbour is not told, so putting X between A and
// B takes two calls: A to X, then X to B.
void blend_int::set_next(blend_int* other, bool backward) {
  (backward ? prev_ : next_) = other;
  if (other) (backward ? other->next_ : other->prev_) = this;
}

blend_int* blend_int::next_int(bool backward) const {
  if (blend_int* neighbour = backward ? prev_ : next_) return neighbour;
  // At the end of a periodic chain the contact at the other end is the same place, so the step
  // passes over it to its neighbour. In A B C D the one after D is B.
  blend_int const* twin = periodic_blend(support_) ? support_->first_int(backward) : nullptr;
  if (!twin) return nullptr;
  return backward ? twin->prev_ : twin->next_;
}

// Looks for this very object, going the opposite way from `other`. Round a periodic blend a
// contact can thus come both before and after another.
bool blend_int::precedes(blend_int const* other, bool backward) const {
  return find_beyond(other, !backward, [&](blend_int const* contact) { return contact == this; }) != nullptr;
}

// Whichever of the two is met first decides. In A B C, B is between A and C, but C is not between
// A and B, because B is met first. A contact equal to `to` is not between.
bool blend_int::between(blend_int const* from, blend_int const* to, bool backward) const {
  blend_int const* met =
      find_beyond(from, backward, [&](blend_int const* contact) { return *contact == *to || *contact == *this; });
  return met && *met != *to;
}

bool blend_int::operator==(blend_int const& other) const {
  if (this == &other) return true;
  // Besides the object itself, only the first and last contacts on one closed support are equal.
  return support_ == other.support_ && ((!other.prev_ && !next_) || (!other.next_ && !prev_)) &&
         support_->point_curve && support_->point_curve->closed();
}

double blend_int::spring_respar() const { return support_->point_curve->tolerance(); }

bool blend_int::change() const { return changes(before(), after()); }

bool blend_int::global_change() const { return changes(global_before(), global_after()); }

bool blend_int::out() const { return !in_or_on(global_before()) && !in_or_on(global_after()) && !boundary(); }

ENTITY* blend_int::tolerant() const {
  double t = 0.0;
  COEDGE const* coedge = sequence_coed(leaving_side, t);
  if (!coedge) return nullptr;
  // At an end of the coedge the vertex alone decides, so a tolerant edge does not count there. The
  // comparison is exact.
  if (t == coedge->start_param()) return entity_cast<TVERTEX>(coedge->start());
  if (t == coedge->end_param()) return entity_cast<TVERTEX>(coedge->end());
  return is_TCOEDGE(coedge) ? coedge->edge() : nullptr;
}

pt_cvty_info blend_int::pt_cvty(contact_side side) const {
  constexpr double tolerance_inside_face = 0.1;
  // Worked out once for each side. A contact without a coedge gets a fixed tangent answer with
  // angle zero.
  if (!convexity_[side]) {
    double t = 0.0;
    COEDGE const* coedge = sequence_coed(side, t);
    convexity_[side] =
        std::make_unique<pt_cvty_info const>(coedge ? compute_pt_cvty_info(coedge->edge(), by_sense_of(coedge, t))
                                                    : pt_cvty_info(0.0, cvty_tangent, tolerance_inside_face));
  }
  return *convexity_[side];
}

void blend_int::set_shadow_capping_coed(COEDGE* coedge, contact_side side, QELparameter t) {
  shadow_ = std::make_unique<shadow_coedge const>(coedge, side, t);
}

COEDGE* blend_int::shadow_capping_coed(opt_ref<contact_side> side, opt_ref<QELparameter> t) const {
  // Without a shadow, `side` and `t` are still passed on, from a default one.
  shadow_coedge const shadow = shadow_ ? *shadow_ : shadow_coedge();
  side.set(shadow.side);
  t.set(shadow.t);
  return shadow.coedge;
}

blend_int::section_points const& blend_int::section(surface const& blend_surface, bl_point_curve const* spine) const {
  auto const keep = [this](QELposition const& centre, QELposition const& reference) -> section_points const& {
    section_ = std::make_unique<section_points const>(centre, reference);
    return *section_;
  };
  // The first call settles the section; the surface and spine of later calls are ignored.
  if (section_) return *section_;
  if (auto const* swept = spl_sur_of<blend_spl_sur>(blend_surface)) {
    v_bl_contacts const slice = swept->eval_section(param());
    return keep(slice.centre(), slice.reference);
  }
  auto const* pipe = spl_sur_of<pipe_spl_sur>(blend_surface);
  // Only a swept surface tells the reference apart from the centre. Otherwise a pipe's own spine
  // comes before the given one, and the contact point is the last resort.
  QELposition const centre = pipe    ? pipe->spine().eval_position(param())
                             : spine ? spine->eval_position(param())
                                     : point();
  return keep(centre, centre);
}

QELposition blend_int::spine_P(surface const& blend_surface, bl_point_curve const* spine) const {
  return section(blend_surface, spine).spine;
}

QELposition blend_int::ref_P(surface const& blend_surface, bl_point_curve const* spine) const {
  return section(blend_surface, spine).reference;
}

opt_ref<QELpar_pos const> blend_int::blend_uv_guess(QELpar_pos& uv) const {
  bl_pp_pcur const& companion = support_->point_curve->pp_pcur();
  // A pcurve that is there but undefined rules out a guess, even if there is a B-spline. The
  // answer refers to the caller's `uv`, which must outlive it.
  bool const known = companion.pc ? !companion.pc->undefined() : companion.bs2 || is_spline(companion.sf);
  if (!known) return NULL_REF;
  return uv = companion.eval_position(param());
}

bl_ent_list* blend_int::make_transitions(contact_side side, blend_int* other, bool convex, bl_point_curve const* spine,
                                         surface const& blend_surface) {
  // The flag goes up before the points are compared, so a first call with `other` at the same
  // point also settles the list for good.
  if (std::exchange(options_made_[side], true) || (other && same_point(point(), other->point()))) return options_[side];
  std::vector<bl_ent_list> const options = get_transitions(side, other, convex, spine, blend_surface);
  options_[side] = nullptr;
  // Each option goes in at the front, so a, b, c are added from c back to a to keep their order.
  for (auto option = options.rbegin(); option != options.rend(); ++option) add_transition(*option, side);
  return options_[side];
}

bl_ent_list* blend_int::keep_option(bl_ent_list const& option) {
  bl_ent_list& kept = option_store_.emplace_front(option);
  // The copied link would lead into the list from which the option came.
  kept.next = nullptr;
  return &kept;
}

bl_ent_list* blend_int::add_transition(bl_ent_list const& option, contact_side side) {
  bl_ent_list* kept = keep_option(option);
  kept->next = options_[side];
  return options_[side] = kept;
}

// Takes the option off the list but leaves it in the store, so the pointer stays good. False if it
// is not on this side's list, and then `promote` and `demote` do nothing.
bool blend_int::unlink_option(bl_ent_list* option, contact_side side) {
  bl_ent_list** link = &options_[side];
  while (*link && *link != option) link = &(*link)->next;
  if (!*link) return false;
  *link = std::exchange(option->next, nullptr);
  return true;
}

void blend_int::promote(bl_ent_list* option, contact_side side) {
  // From a, b, c, promoting c gives c, a, b.
  if (unlink_option(option, side)) option->next = std::exchange(options_[side], option);
}

void blend_int::demote(bl_ent_list* option, contact_side side) {
  // Unlinking has cleared `next`, so the option is added alone, without those that followed it.
  if (unlink_option(option, side)) options_[side] = bl_ent_list::add(options_[side], option);
}

void blend_int::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  // Counts the store rather than the lists, so options that were unlinked are included.
  total += sizeof(bl_ent_list) * std::ranges::distance(option_store_);
}

}  // namespace qel
