// Trying a failed stage one again with an entity-entity blend.
#pragma once

class BODY;
class ENTITY_LIST;

// Answers `sheet` when there is nothing to retry. `tol` is the resolution to go back to first.
BODY* blend_stage_one_entent(ENTITY_LIST const& ents, ENTITY_LIST& atts, BODY* sheet, int& n_failed, bool& used_entent,
                             double tol);
