// Chamfers of straight edges between planes, cut off as wedges.
//
// Where something bends away from under the foot of a chamfer, such as the rounded rim of an opening, its surface has
// no boundary on that face. But what it takes away is plain.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

bool is_plain_wedge(ENTITY_LIST const& blended);

void cut_wedge(BODY* body, ENTITY_LIST const& blended);

}  // namespace qel
