// Caps that have cut a blend in two lengthwise.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class FACE;
class support_entity;

// A spring of which caps have left nothing, between two edges of its support at least, and where the ball touches it
// and the other one there.
struct lost_spring {
  support_entity* support;
  QELposition contact;
  QELposition other_contact;
};

// Among the faces that were made for the blend on these two supports.
std::optional<lost_spring> find_lost_spring(std::vector<FACE*> const& made, support_entity* supports);

// Whether the ball does rest on the face there, as at a thin wall or where a face that is all but in line with a
// support was extended to cap the blend. What lies beyond the caps would go with the waste.
bool rests_on_face(lost_spring const& lost);

// Whether the plane caps at the two ends of the blend meet before they get to the lost spring. It then ends where they
// do, just as they cut off the ends of that spring where the blend is smaller.
bool is_cut_off_from_both_ends(lost_spring const& lost, std::vector<FACE*> const& made, bool convex);

// Whether one plane cap takes all of the spring of a concave edge, and comes from elsewhere than the ends of that: from
// the floor, say, of a notch in the wall's end. The wall beyond a bevel at an end takes it only together with another.
bool is_cut_off_by_a_notch(lost_spring const& lost, std::vector<FACE*> const& made, EDGE const* edge);

}  // namespace qel
