/*
 * Keeps the slices of a blend in rising order of v, with a pointer to the closing slice at either
 * end. `first_beyond` finds the place for a v, and `locate` and `add` build on it. The closing
 * pointers aim into the list itself, whose elements keep their address until they are removed.
 */
#include "kernel/blend_surfaces/list_of_contacts.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/interval.hpp"

namespace qel {

list_of_contacts::list_of_contacts(list_of_contacts const& other) { *this = other; }

list_of_contacts& list_of_contacts::operator=(list_of_contacts const& other) {
  if (this == &other) return *this;
  tolerance_ = other.tolerance_;
  remove_all();
  for (v_bl_contacts const& slice : other.slices_) {
    slices_.push_back(slice);
    for (blend_end const end : {at_start, at_end}) {
      // The copy has to point at its own slice, not at the one in `other`.
      if (other.closing_[end] == &slice) closing_[end] = &slices_.back();
    }
  }
  return *this;
}

// A march goes on from an end, and may leave tens of thousands of slices.
std::list<v_bl_contacts>::const_iterator list_of_contacts::first_beyond(double v) const {
  auto const beyond = [v](v_bl_contacts const& slice) { return slice.v > v; };
  // Searches from the nearer end: with slices from 0 to 10, v = 8 starts at the back.
  if (empty() || v - slices_.front().v < slices_.back().v - v) return std::ranges::find_if(slices_, beyond);
  return std::find_if_not(slices_.rbegin(), slices_.rend(), beyond).base();
}

v_bl_contacts const* list_of_contacts::locate(double v, double tolerance) const {
  auto const next = first_beyond(v);
  v_bl_contacts const* nearest = nullptr;
  auto const consider = [&](v_bl_contacts const& slice) {
    // Starts from the tolerance and then takes the nearer neighbour; at equal distance the later
    // slice wins.
    if (std::abs(slice.v - v) <= (nearest ? std::abs(nearest->v - v) : tolerance)) nearest = &slice;
  };
  if (next != slices_.begin()) consider(*std::prev(next));
  if (next != slices_.end()) consider(*next);
  return nearest;
}

v_bl_contacts* list_of_contacts::locate(double v, double tolerance) {
  return const_cast<v_bl_contacts*>(static_cast<list_of_contacts const*>(this)->locate(v, tolerance));
}

v_bl_contacts* list_of_contacts::add(v_bl_contacts slice) {
  if (!slice.made()) return nullptr;
  if (v_bl_contacts* const held = locate(slice.v, tolerance_)) {
    *held = std::move(slice);
    // Overwriting in place keeps the address, so a closing pointer to this slice stays good.
    return held;
  }
  auto const next = first_beyond(slice.v);
  return &*slices_.insert(next, std::move(slice));
}

v_bl_contacts* list_of_contacts::set_closing(v_bl_contacts slice, blend_end end) {
  // A slice that was not made clears the closing pointer, since `add` returns null.
  return closing_[end] = add(std::move(slice));
}

void list_of_contacts::remove(v_bl_contacts const* slice) {
  for (blend_end const end : {at_start, at_end}) {
    if (closing_[end] == slice) closing_[end] = nullptr;
  }
  slices_.remove_if([slice](v_bl_contacts const& each) { return &each == slice; });
}

void list_of_contacts::remove_all() {
  slices_.clear();
  closing_ = {};
}

void list_of_contacts::adjust_for_periodicity(QELinterval const& range) {
  if (empty() || !range.finite() || range.empty()) return;
  // One shift for the whole list keeps order and spacing; just the first slice is sure to land in
  // the range.
  double const shift = map_param_into_interval(range, slices_.front().v) - slices_.front().v;
  for (v_bl_contacts& slice : slices_) slice.v += shift;
}

}  // namespace qel
