// What has taken away an upright corner of a wall, as seen from the feet of the wall: a notch across it that leads out
// at its top, a pin or a bolt hole in its foot.
//
// The fillets of both feet would meet in that corner. So they are made on a copy that has it.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class COEDGE;
class EDGE;
class LOOP;

struct corner_feature {
  // In each face round it. The first is a wall, and so is the last, or the third of four. Only walls are beside a notch
  // that does not lead out.
  std::vector<std::vector<COEDGE*>> rims;
  QELposition tip;                       // where three of the faces would meet
  std::optional<QELposition> other_tip;  // the other end of the upright edge that is gone, unless it leads on
  bool is_hollow;
  bool is_in_foot;          // which lies in the last face then
  bool is_covered = false;  // all round, by the blends
};

// Those that the blends of these concave edges come over. A wide pin or hole may end them just as well: it is left out
// where it has to be `passed`.
std::vector<corner_feature> corner_features_at(ENTITY_LIST const& blended, bool passed = true);

// The feet that meet in no vertex since one lies between them.
std::vector<std::pair<EDGE*, EDGE*>> feet_beside_corner_features(ENTITY_LIST const& blended);

// Leads the faces round it on to their corner, and answers what is left between them: a loop of the first face that
// does not lie in that all round, and so has to be filled.
LOOP* lead_on_to_corner(corner_feature const& feature);

}  // namespace qel
