// Stage one: builds the blend sheet, a separate body with the faces of all the blends.
#pragma once

class BODY;
class ENTITY_LIST;

// Writes its working list of attributes back. `n_failed` gets 0, the number of blends left unmade, or minus the code of
// a failure that an entity-entity blend may overcome.
BODY* blend_stage_one(ENTITY_LIST& blend_atts, bool pre_process, int* n_failed);
