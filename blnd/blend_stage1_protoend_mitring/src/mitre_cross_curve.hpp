// The curve along which the two blends of a mitre meet.
#pragma once

namespace qel {

struct mitre_site;

// Finds it, and moves the corners of the sheets to its ends. False when there is none that edges can be made on.
bool find_mitre_cross_curve(mitre_site& site);

}  // namespace qel
