// The slices of a marched blend, in the order of v.
#pragma once

#include <list>
#include <optional>

#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

// A value: it holds its slices, and copying it copies them. A slice keeps its address until it is removed. One that
// could not be made is never kept.
class list_of_contacts {
 public:
  explicit list_of_contacts(double tolerance = QELresabs) : tolerance_(tolerance) {}

  double tolerance() const { return tolerance_; }
  void set_tolerance(double tolerance) { tolerance_ = tolerance; }

  int count() const { return static_cast<int>(slices_.size()); }
  bool empty() const { return slices_.empty(); }
  std::list<v_bl_contacts> const& slices() const { return slices_; }
  std::list<v_bl_contacts>& slices() { return slices_; }
  // Null when the list is empty.
  v_bl_contacts* first() { return empty() ? nullptr : &slices_.front(); }
  v_bl_contacts const* first() const { return empty() ? nullptr : &slices_.front(); }
  v_bl_contacts* end() { return empty() ? nullptr : &slices_.back(); }  // The last slice.
  v_bl_contacts const* end() const { return empty() ? nullptr : &slices_.back(); }
  // The slice nearest to v, if it is within the tolerance.
  v_bl_contacts* locate(double v, double tolerance);
  v_bl_contacts const* locate(double v, double tolerance) const;

  // Drops an older slice within the tolerance of this one. Null if the slice could not be made.
  v_bl_contacts* add(v_bl_contacts slice);
  void remove(v_bl_contacts const* slice);
  void remove_all();

  // These add a slice and note it as the one that closes an end. It need not be extreme.
  v_bl_contacts* set_first(v_bl_contacts slice) { return set_closing(std::move(slice), at_start); }
  v_bl_contacts* set_last(v_bl_contacts slice) { return set_closing(std::move(slice), at_end); }
  // Null until noted, and once removed.
  v_bl_contacts const* start_slice() const { return closing_.start; }
  v_bl_contacts const* end_slice() const { return closing_.end; }
  v_bl_contacts const* closing_slice(blend_end end) const { return closing_[end]; }

  // Moves all of them together by whole periods, until the first lies in a range that is one period long.
  void adjust_for_periodicity(QELinterval const& range);

  list_of_contacts(list_of_contacts const& other);
  list_of_contacts& operator=(list_of_contacts const& other);

 private:
  v_bl_contacts* set_closing(v_bl_contacts slice, blend_end end);
  std::list<v_bl_contacts>::const_iterator first_beyond(double v) const;

  double tolerance_;
  std::list<v_bl_contacts> slices_;
  start_and_end<v_bl_contacts*> closing_;
};

}  // namespace qel
