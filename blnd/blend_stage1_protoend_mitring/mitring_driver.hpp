// Closing the sheet at the mitres of the blend graph, once all its edge blends have been made.
#pragma once

namespace qel {

class BODY;
class COEDGE;
class ENTITY_LIST;
class blend_graph;

// False when a mitre or a delayed cap is left unmade without an error. Raises BL_MITRE_AWRY.
bool bl_do_new_mitring(blend_graph* graph, BODY* sheet, ENTITY_LIST& del_list);

// Makes the side caps that were put off until the mitres were known.
bool bl_do_post_mitre_processing(BODY* sheet);
// The first of them; null when there is none.
COEDGE* find_delayed_cap_coedge(BODY const* sheet);

}  // namespace qel
