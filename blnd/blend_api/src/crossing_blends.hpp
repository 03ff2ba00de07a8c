// Blends of one convexity that reach into each other, and leave each other no face to rest on.
//
// Each is made as if the others were not there. Convex ones leave what all of them leave of the body, and concave ones
// fill what any of them fills, so that they meet in a ridge where their surfaces cross.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class EDGE;

// Takes the marks of all other blends off the body.
void keep_marks_of(ENTITY_LIST const& blended, BODY const* body);
BODY* copy_without_marks(BODY const* body);
ENTITY_LIST marked_edges_of(BODY const* body);

// Makes those of the listed blends that it can in the body, and answers the others.
using fix_some = std::function<ENTITY_LIST(BODY* body, ENTITY_LIST const& entities)>;

// All on solids, and all convex or all concave. `fix` must make some each time, or raise.
void fix_crossing_blends(BODY* body, ENTITY_LIST const& entities, bool convex, fix_some const& fix);

// Makes the listed blends in the body, and others in a copy of it. What these take away is then cut off the body. All
// others are convex. Some may be in both lists.
using fix_all = std::function<void(BODY* body, ENTITY_LIST const& entities)>;
void fix_and_cut(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix,
                 fix_all const& fix_others);
// The same if all others are concave, and fill the body.
void fix_and_fill(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix,
                  fix_all const& fix_others);

// The same for blends of both convexities, some of which are in both lists. The body then has what either of the two
// has, or only what both have.
void fix_and_unite(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix);
void fix_and_intersect(BODY* body, ENTITY_LIST const& entities, ENTITY_LIST const& others, fix_all const& fix);

// The edge of a request for just one constant round, if that is straight and of this convexity.
EDGE const* lone_straight_edge(ENTITY_LIST const& blended, bool convex = true);
// Makes convex blends in a copy of the body that is first given another shape, and cuts what they take away there off
// the body; or makes concave ones, and unites what they add with it. That may be trimmed before. Edges that are marked
// while the copy is reshaped are blended, too.
void fix_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                          std::function<void(BODY* copy)> const& reshape,
                          std::function<void(BODY* taken)> const& trim = {});
void fill_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                           std::function<void(BODY* copy)> const& reshape,
                           std::function<void(BODY* added)> const& trim);
// The same for blends of both convexities. What is added may be trimmed.
void change_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                             std::function<void(BODY* copy)> const& reshape,
                             std::function<void(BODY* added)> const& trim);
// So may what is taken away.
void change_part_on_reshaped_copy(BODY* body, ENTITY_LIST const& blended, fix_all const& fix,
                                  std::function<void(BODY* copy)> const& reshape,
                                  std::function<void(BODY* added)> const& trim,
                                  std::function<void(BODY* taken)> const& trim_taken);

}  // namespace qel
