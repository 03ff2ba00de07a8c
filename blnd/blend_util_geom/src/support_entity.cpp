/*
 * Keeps the contacts of a blend along one support, sorted by parameter, and links the supports
 * themselves into a chain. Each support owns the next one, with a raw pointer back. contact_store_
 * owns the contacts, while head_ and the links between them give the sorted list, so a contact
 * taken off the list lives on until the support goes. Searches and insertions begin at recent_,
 * the place of the last one, and take their tolerance from param_tolerance.
 */
#include "blnd/blend_util_geom/support_entity.hpp"

#include <cmath>
#include <utility>

#include "kernel/base/size_accumulator.hpp"
#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

namespace {

// The seam of a periodic spring is one place, so a contact there must be listed at both ends of the range.
void repeat_seam_contact(support_entity& support) {
  QELinterval const range = support.point_curve->param_range();
  blend_int const* at_start = support.lookup(range.start_pt());
  blend_int const* at_end = support.lookup(range.end_pt());
  // Nothing to do if both ends have a contact or neither has.
  if (!at_start == !at_end) return;
  double const period = support.point_curve->param_period();
  std::unique_ptr<blend_int> twin = (at_start ? at_start : at_end)->copy();
  // On a range from 0 to 4, a contact at 0 gets a twin at 4, and one at 4 gets a twin at 0.
  twin->set_param(twin->param() + (at_start ? period : -period));
  support.add_int(std::move(twin));
}

bool both_springs(support_entity const* support, bool (bl_point_curve::*are)() const) {
  auto const holds = [&](support_entity const* side) {
    return side && side->point_curve && (*side->point_curve.*are)();
  };
  // A null support fails the first test, so neighbour() isn't called on it.
  return holds(support) && holds(support->neighbour());
}

}  // namespace

// A large operation frees all its supports at the end, when their contacts have long been out of the cache. To fetch
// these together takes little longer than to fetch one.
support_entity::~support_entity() {
  constexpr std::size_t cache_line = 64, usual_size = 256;
  for (std::unique_ptr<blend_int> const& contact : contact_store_) {
    auto const* const memory = reinterpret_cast<char const*>(contact.get());
    for (std::size_t offset = 0; offset < usual_size; offset += cache_line) __builtin_prefetch(memory + offset);
  }
}

// Gives the head of the chain, or the second support if this one is the head; null if it stands
// alone.
support_entity* support_entity::first_other() const {
  support_entity* head = prev_;
  while (head && head->prev_) head = head->prev_;
  return head ? head : next();
}

// Takes ownership of rest and frees whatever followed before.
support_entity* support_entity::set_next(std::unique_ptr<support_entity> rest) {
  next_ = std::move(rest);
  if (next_) next_->prev_ = this;
  return next();
}

std::unique_ptr<support_entity> support_entity::copy_all() const {
  std::unique_ptr<support_entity> head = copy();
  // Copies from this support to the end, one level of recursion for each; supports before this one
  // are left out.
  if (next_) head->set_next(next_->copy_all());
  return head;
}

blend_int* support_entity::first_int(bool backward) const {
  blend_int* contact = head_;
  while (backward && contact && contact->next()) contact = contact->next();
  return contact;
}

std::vector<blend_int*> support_entity::contacts() const {
  std::vector<blend_int*> list;
  for (blend_int* contact = head_; contact; contact = contact->next()) list.push_back(contact);
  return list;
}

// Both supports must tell the same sections apart, or their contacts would fall out of step. So the faster spring
// decides.
double support_entity::param_tolerance() const {
  support_entity const* const other = neighbour();
  double const own = param_res(point_curve ? point_curve->cur() : nullptr);
  bool const paired = other && other->point_curve && other->point_curve->cur();
  return paired ? std::min(own, param_res(other->point_curve->cur())) : own;
}

blend_int* support_entity::lookup(double t, opt_ref<blend_int*> before, opt_ref<blend_int*> after) const {
  double const tol = param_tolerance();
  // The search starts strictly below t - tol, so no contact that could match is skipped. With
  // contacts at 0, 1 and 2 and t = 1, below becomes 0, found 1 and above 2.
  blend_int *found = nullptr, *below = recent_below(t - tol), *above = nullptr;
  for (blend_int* contact = below ? below->next() : head_; contact; contact = contact->next()) {
    if (std::fabs(t - contact->param()) < tol) {
      found = contact;
    } else if (t > contact->param()) {
      below = contact;
    } else {
      above = contact;
      break;
    }
  }
  before.set(below);
  after.set(above);
  // A null value is fine: the next search then starts from head_.
  recent_ = below;
  return found;
}

blend_int* support_entity::recent_below(double t) const {
  if (!recent_) return nullptr;
  // remove_int clears the links of a contact but leaves recent_ alone, so recent_ may be off the
  // list. Then it has no prev and isn't head_, and the search must start afresh. The pointer
  // itself is still valid, as contact_store_ keeps the contact.
  bool const is_listed = recent_->prev() ? recent_->prev()->next() == recent_ : recent_ == head_;
  blend_int* below = is_listed ? recent_ : nullptr;
  while (below && below->param() >= t) below = below->prev();
  return below;
}

blend_int* support_entity::request_int(double t, bool negate) {
  if (negate) t = -t;
  blend_int* found = lookup(t);
  return found ? found : make_int(t);
}

blend_int* support_entity::add_int(std::unique_ptr<blend_int> contact) { return link_int(adopt(std::move(contact))); }

// Returns null when the contact was linked, or the one already listed within the tolerance, in
// which case the new one stays unlinked.
blend_int* support_entity::link_int(blend_int* contact) {
  double const tol = param_tolerance();
  blend_int* before = recent_below(contact->param() - tol);
  blend_int* after = before ? before->next() : head_;
  for (; after && after->param() - contact->param() <= tol; after = after->next()) {
    if (contact->param() - after->param() < tol) return after;
    before = after;
  }
  // These two calls must also set the links of the neighbours back to the contact, since no other
  // line does.
  contact->set_next(after);
  contact->set_prev(before);
  if (!before) head_ = contact;
  recent_ = contact;
  return nullptr;
}

blend_int* support_entity::adopt(std::unique_ptr<blend_int> contact) {
  return contact_store_.emplace_back(std::move(contact)).get();
}

// Only takes the contact off the list. The neighbours are joined first, because that needs the
// links cleared at the end.
void support_entity::remove_int(blend_int* contact) {
  if (contact == head_) head_ = contact->next();
  if (contact->prev()) {
    contact->prev()->set_next(contact->next());
  } else if (contact->next()) {
    contact->next()->set_prev(nullptr);
  }
  contact->set_next(nullptr);
  contact->set_prev(nullptr);
}

void support_entity::clear_ints() {
  while (head_) remove_int(head_);
}

void support_entity::trim_interferences(double t, bool after) {
  // Makes a contact at the limit if there is none, so the trimmed list ends exactly there. The
  // limit itself stays.
  blend_int const* limit = request_int(t);
  if (!limit) return;
  while (blend_int* beyond = after ? limit->next() : limit->prev()) remove_int(beyond);
}

void support_entity::canonicalise_interferences() {
  QELinterval range = point_curve->param_range();
  // Goes before the trimming, so that the requests at both ends find the copied contact instead of
  // making another.
  if (point_curve->periodic()) repeat_seam_contact(*this);
  if (!range.finite() || range.empty()) {
    // Without a usable range existing contacts are left as they are; an empty list gets contacts
    // at -1 and 1.
    if (head_) return;
    range = QELinterval(-1.0, 1.0);
  }
  trim_interferences(range.start_pt(), false);
  trim_interferences(range.end_pt(), true);
}

void support_entity::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  if (point_curve) point_curve->full_size(total);
  if (pp_pcur) pp_pcur->full_size(total);
  for (std::unique_ptr<blend_int> const& contact : contact_store_) contact->full_size(total);
}

// Turns the distance QELresabs into a step of the parameter by dividing it by the speed of the
// curve. A circle of radius 10 has speed 10 and so gets a tenth of QELresabs.
double param_res(curve const* cur) {
  constexpr int spans = 4;
  if (!cur) return QELresabs;
  double speed = 0.0;
  // It is asked for at every contact, so the steady ones need no evaluation.
  if (is_straight(cur)) {
    speed = std::fabs(as<straight>(*cur).param_scale);
  } else if (is_ellipse(cur) && as<ellipse>(*cur).circular()) {
    speed = as<ellipse>(*cur).major_axis_length();
  } else if (QELinterval const range = cur->param_range(); !is_intcurve(cur)) {
    speed = cur->eval_deriv_len(range.mid_pt());
  } else if (range.finite() && QELresnor * range.length() > QELresabs) {
    // The centre of a very large ball, which gives the parameter, moves much faster than the contact.
    for (int i = 0; i <= spans; ++i)
      speed = std::max(speed, cur->eval_deriv_len(range.interpolate(i / static_cast<double>(spans))));
    // The cap keeps the result from falling below QELresabs, so sampling can only widen it: a
    // speed of 0.5 gives twice QELresabs.
    speed = std::min(speed, 1.0);
  }
  return speed > QELresnor ? QELresabs / speed : QELresabs;
}

bool closed_blend(support_entity const* support) { return both_springs(support, &bl_point_curve::closed); }

bool periodic_blend(support_entity const* support) { return both_springs(support, &bl_point_curve::periodic); }

}  // namespace qel
