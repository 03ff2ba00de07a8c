// Finds where a curve comes within a tolerance of a target, which is a curve or a surface.
//
// The scan follows the vector from the target to the curve. Each connected run of parameters over which that is within
// the tolerance is one contact, so a double root, or two roots that the tolerance cannot tell apart, comes once.
#pragma once

#include <vector>

#include "kernel/base/values.hpp"
#include "kernel/intersect/src/subdivision.hpp"

namespace qel {

class curve;

// How the curve stands to the target at one parameter.
struct approach {
  double t = 0.0;
  QELposition point;
  QELvector velocity;

  // Set by the target.
  QELpar_pos place;      // The parameters of the foot; a curve's is in u.
  QELunit_vector frame;  // A surface's normal there, or a curve's tangent.
  QELvector gap;         // From the foot to the point.
  QELvector overshoot;   // The part of the gap that runs along the target: zero unless the foot is at an end or edge.
  QELvector lean;        // The part of the velocity that leaves the target, were it to go on.

  // Set by the scan.
  bool beyond = false;  // The overshoot is more than noise.
  QELvector drift;      // The rate of change of the gap.
};

class scan_target {
 public:
  virtual ~scan_target() = default;
  // The foot is the nearest of all if there are no pieces, and otherwise the one that the guess leads to.
  virtual void locate(approach& at, QELpar_pos const& guess) const = 0;

  std::vector<flat_piece> pieces;
  // No stretch of curve longer than this is judged by its ends alone.
  double feature_size = d3_large_value;
};

struct contact_end {
  approach at;
  bool limited = false;  // The curve or the target ends here.
  double side = 0.0;     // Otherwise: gap . frame just outside the contact.
  double parting = 0.0;  // Of a stretch: the parameter at which it stops being exact.
};

enum class contact_kind { crossing, tangent, stretch };

struct contact {
  contact_kind kind = contact_kind::crossing;
  approach at;  // The meeting point, or some point of a stretch.
  contact_end ends[2];
  bool shallow = false;  // The ends were searched for. Otherwise only their parameters are set.

  QELinterval band() const { return {ends[0].at.t, ends[1].at.t}; }
};

// The contacts in increasing parameter over a finite range. A contact at the seam of a closed curve comes once.
std::vector<contact> scan_contacts(curve const& path, QELinterval const& range, scan_target const& target,
                                   double tolerance);

// The finite part of a range that holds all of `interest` that it can, with room to spare.
QELinterval finite_window(curve const& path, QELinterval const& range, QELinterval interest);

// The parameters of the feet of a box's corners on a line.
QELinterval shadow_of_box(curve const& line, QELbox const& box);

// The ends to report of a stretch that was found in a window on a range: cut to the box where that is easy, and without
// those that only the window made. Some point of it stands in if that leaves none. Empty if it misses the box.
struct stretch_end {
  double t;
  contact_end const* found;
  bool opens;   // The curve is clear of the target below t.
  bool closes;  // Or above.
};
std::vector<stretch_end> reported_ends(contact const& stretch, curve const& path, QELinterval const& range,
                                       QELinterval const& window, QELbox const& box);

}  // namespace qel
