// Putting the faces of a Boolean's result into shells, and the shells into lumps.
#pragma once

#include <span>

#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class EDGE;
class FACE;

// `cut_shells` are the blank's that have lost faces or been sewn to; the adopted faces are in no shell yet. `seams` are
// the surviving edges of the intersection. `whole_shells` says that shells have come or gone without being cut, and
// `pinched` that faces which shared only a vertex may have been parted.
void regroup_shells(BODY* body, ENTITY_LIST const& cut_shells, std::span<FACE* const> adopted,
                    std::span<EDGE* const> seams, bool whole_shells, bool pinched);

}  // namespace qel
