// Trying a failed stage one again with an entity-entity blend.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class ATT_BL_ENT_ENT;
class BODY;
class EDGE;
class ENTITY_LIST;

// Whether one blend between two entities, which rolls on along all the edges, may do better than a blend for each edge.
// The sheet is that of a stage one that has left `n_failed` behind.
bool one_entity_blend_may_help(ENTITY_LIST const& ents, ENTITY_LIST const& atts, BODY const* sheet, int n_failed);
// Makes that blend, where it may help. Answers `sheet` when it starts nowhere. `tol` is the resolution to go back to
// first.
BODY* blend_stage_one_entent(ENTITY_LIST const& ents, ENTITY_LIST& atts, BODY* sheet, int& n_failed, bool& used_entent,
                             double tol);

// Whether a ball that stands in for the blends of these edges has come to rest between three faces, as an older round
// may be one, and has gone on from there down other walls. One that was told to roll on may do so.
bool ball_has_turned_off(ENTITY_LIST const& edges, BODY const* sheet);
// Whether the ball has come round one side of a hole's rim only, since the faces close in on each other on the other
// side. The sheet then has ends that other faces would have to close. (A fillet may end at the rim of what it lies on.)
bool leaves_part_of_rim(ENTITY_LIST const& edges, BODY const* sheet);

// Whether the edges form one tangent chain. `narrow` tells that a blend on it has failed for want of room.
bool single_smooth_edge_sequence(ENTITY_LIST const& ents, bool& closed, bool& all_rollon, bool& narrow);
// Parallel or opposed, within the angle that a curve of that curvature turns while it stays within QELresfit.
bool same_direc(QELunit_vector const& a, QELunit_vector const& b, double curvature);
// Whether every entry is an edge whose blend is constant and could be made as an entity-entity blend.
bool are_smooth_edges_with_ConstR_FFBLEND(ENTITY_LIST const& ents);
// Whether one ball that rolls along all the edges makes what their blends ask for: rounds of one radius without stops.
bool one_ball_serves(ENTITY_LIST const& ents);
// Judged from the loops on the two sides of the edge, of each of which a positive `n` limits the walk to 2n coedges.
bool is_blank_body_solid(EDGE const* edge, int n);
// The converted blend from which the retry starts; null when no edge gives one.
ATT_BL_ENT_ENT* find_best_starting_EE_pair(ENTITY_LIST const& ents);

}  // namespace qel
