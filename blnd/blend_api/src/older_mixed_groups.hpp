// How older versions part convex and concave blends that meet: each edge by itself, as its corner has it.
#pragma once

namespace qel {

class ENTITY_LIST;

void fix_mix_blends_by_edges(ENTITY_LIST const& ents, int& stage);

}  // namespace qel
