// The faces of a sheet may disagree on which side is the outside. Which edges are convex is known only once they agree.
#pragma once

namespace qel {

class ENTITY_LIST;

// Makes all the faces that are joined to these edges agree, and lists those that it has turned over. False where they
// cannot, as on a band with a twist.
bool orient_sheets(ENTITY_LIST const& edges, ENTITY_LIST& turned);

}  // namespace qel
