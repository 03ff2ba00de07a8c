// Remembers where the pieces of splits came from, for get_original_old_entity_from_splits().
#pragma once

namespace qel {

class ENTITY;

void note_split(ENTITY* old_entity, ENTITY const* piece);

}  // namespace qel
