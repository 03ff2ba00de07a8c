// What opens and closes a run of stage one. Between the two, the blend graph is the context's current one.
#pragma once

namespace qel {

class BODY;
class blend1_data;

// Checks and prepares the blended edges, builds the graph and answers an empty sheet; null when the double-sided faces
// of the blank cannot be oriented.
BODY* initialise_blend_one(blend1_data& data, bool pre_process);

// Deletes the marked faces, trims the others and clears the record. Raises when the sheet is empty.
BODY* conclude_blend_one(blend1_data& data, BODY* sheet);

// Drops the graph and the remembered convexities, and clears the record.
void abandon_blend_one(blend1_data& data);

}  // namespace qel
