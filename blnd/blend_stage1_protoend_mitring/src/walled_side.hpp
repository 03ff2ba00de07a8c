// A mitre on a face that ends before the two springs have crossed, at a wall or at an end of the body.
#pragma once

namespace qel {

struct mitre_side;
struct mitre_site;

// Where nothing is left of the spring of one blend, as its other end lies at that wall, too. Seen from above:
//
//       |N________________  spring of the kept blend
//       |
//       |X                  the cross curve ends at X, on the cap of the lost spring's blend,
//       |  ` .              and the kept one is cut off from there to N
//       |      ` V_________
//       |      /            blended edges
//
// False, with nothing changed, where it is not so. `side` has the crossing of the springs.
bool end_mitre_at_wall(mitre_site& site, mitre_side& side);

}  // namespace qel
