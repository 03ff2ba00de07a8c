// Closing the ends of a blend between two given supports.
#pragma once

namespace qel {

class ATT_BL_ENT;
class ATT_BL_ENT_ENT;
class COEDGE;
class FACE;
class blend_int;

// Walks along the pairs of contacts, by rising or falling parameter, and has the end that it comes to capped. Answers
// whether it found one; a closed blend may have none.
bool compute_caps(ATT_BL_ENT_ENT* att, blend_int*& on_first, blend_int*& on_second, bool rising);

// Caps the coedge, unless that has been tried from this end, and answers whether the blend is closed there.
bool analyse_cap(ATT_BL_ENT_ENT* att, blend_int* contact, blend_int* other, bool rising, COEDGE* coedge, bool at_start);

// The coedge of the sheet at which an end starts at the contact; null when there is none.
COEDGE* blend_int_starts_coedge(ATT_BL_ENT* att, blend_int const* contact, bool at_start);

// Whether just one spring ends with both ends on one open edge of its face, while the other stays inside its own.
bool ends_of_spring_on_supportFACE_open_edge(ATT_BL_ENT_ENT* att, FACE* first, FACE* second);

}  // namespace qel
