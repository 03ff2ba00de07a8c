// Finding, for the coedges of new blend faces, their mates: the coedges of the sheet that run along the same curves the
// other way, to which they will be stitched.
//
// Coedges that only partly overlap are split until they match. The mate is recorded on the segment attribute.
#pragma once

#include "kernel/base/interval.hpp"

namespace qel {

class ATTRIB_BLEND;
class BODY;
class COEDGE;
class ENTITY_LIST;
class FACE;

// Two springs that have become one edge cannot part, as they must where a mitre moves the end of one of them.
enum class mates_sought { all, all_but_springs, only_springs };

// For one face or, when that is null, for all those of `new_faces`.
void hunt_for_mates(BODY* new_faces, BODY* sheet, ATTRIB_BLEND* blend, FACE* face,
                    mates_sought sought = mates_sought::all);

// The candidates are the back faces of the sheet. A blend that a mate was to hand on to is dropped.
void face_hunt_for_mates(FACE* face, ENTITY_LIST const& candidates, ATTRIB_BLEND* blend,
                         mates_sought sought = mates_sought::all);
// When the coedge is split, it may be replaced by its last piece.
void coedge_hunt_for_mates(COEDGE*& coedge, ENTITY_LIST const& candidates);
// For the corner at the coedge's end, where two springs meet in a point.
void point_hunt_for_mate(COEDGE* coedge, ENTITY_LIST const& candidates);

enum mate_overlap { mates_complete = 1, mates_staggered = 2, hunted_within_mate = 3, mate_within_hunted = 4 };

// The stretch that two coedges share, in the parameters of each.
struct mate_info {
  struct stretch {
    COEDGE* coedge;
    QELinterval range;
  };

  stretch hunted;
  stretch mate;
  mate_overlap kind;

  stretch& side(bool of_hunted) { return of_hunted ? hunted : mate; }
  // Cuts that side's coedge down to its stretch, which is `middle`; the other two are set only if there is such a
  // piece.
  void split_mate(bool of_hunted, COEDGE*& before, COEDGE*& middle, COEDGE*& after);
  // If that side's coedge is the one that was cut, follows its stretch on to the right piece.
  void update_mate(bool of_hunted, COEDGE* before, COEDGE* middle, COEDGE* after);
};

}  // namespace qel
