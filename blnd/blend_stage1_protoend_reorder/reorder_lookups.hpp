// Finding the neighbours of a reordered blend, and tidying the sheet round its new faces.
#pragma once

namespace qel {

class ATT_BL_SEG;
class BODY;
class COEDGE;
class SHELL;
class blend_edge;

// The open end of the sheet of that edge, which may be null, that starts on its right or its left support; or null.
ATT_BL_SEG* find_reorder_seg_att(blend_edge const* neighbour, bool right);

// Moves all faces to the other shell, and deletes the body that this empties.
void move_faces_to_shell(SHELL* source, SHELL* target);

// Round the loop of the coedge, which may be null: loses all segments but the springs and vertices on the blank.
void clean_non_blank_atts(COEDGE* coedge, BODY const* blank);

}  // namespace qel
