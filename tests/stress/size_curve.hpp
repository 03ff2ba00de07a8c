// What one request comes to at growing sizes. It must be made up to some size and refused from there on, and what it
// takes away or adds must grow without a jump. No model of a blend is needed to see that. A feature that stands in the
// strip of a blend goes with it, from some size on: the one jump that is right. A chamfer that would end on an earlier
// round is refused, though a larger one may pass that, and so may be a blend that takes away a large part of the body:
// the gaps that are.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace qel {

namespace stress {

struct sized_trial {
  double size = 0;
  bool made = false;
  double change = 0;               // Of the volume.
  double amount = 0;               // What was taken away and added, which may make up for each other.
  double nominal = 0;              // What it would be if nothing were in the way.
  std::string error = {};          // Of a refusal.
  bool may_be_refused = false;     // Also between two sizes that are made.
  bool removes_a_feature = false;  // It warned of that, and the feature was no large part of the body.
  int face_count = 0;              // Of what is left, to tell whether a larger size removes another one.
};

// Two sizes next to each other, one of which came out wrong.
struct curve_break {
  enum { gap, jump } kind = gap;
  sized_trial smaller, larger;
  double change_before = 0;    // At the last size before a gap.
  bool is_only_steep = false;  // Sizes still closer together have a smaller jump between them.
};

class size_curve {
 public:
  explicit size_curve(std::function<sized_trial(double size)> try_size) : try_size_(std::move(try_size)) {}

  // From one size to another, in even proportions and round figures. Closes in on whatever may be a jump.
  void trace(double from, double to, int count);

  // From the smallest sizes to the largest.
  std::vector<curve_break> breaks() const;
  std::vector<sized_trial> const& trials() const { return trials_; }

 private:
  double unexplained(std::size_t index) const;
  std::size_t last_made_up_to(std::size_t index) const;
  bool lies_in_a_gap(std::size_t index) const;
  bool is_only_steep(sized_trial smaller, sized_trial larger) const;

  std::function<sized_trial(double size)> try_size_;
  std::vector<sized_trial> trials_;  // In the order of their sizes.
};

}  // namespace stress

}  // namespace qel
