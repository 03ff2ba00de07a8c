// What goes with the material round a blend, although the blend neither rests on it nor cuts it: a pin or a blind hole.
#pragma once

namespace qel {

class BODY;
struct swallowed_faces;

// Raises BOOL_INCONSISTENT_RELATIONS for what is no mere feature but a part of the body, which the blend severs.
void reject_severed_part(BODY const* blank, swallowed_faces const& going);

}  // namespace qel
