// Drawing the sections of a concurrent blend for a visual debugger. Without an installed callback nothing is drawn, but
// the answers are given all the same.
#pragma once

namespace qel {

class ENTITY;
class blend_slice;

// A negative colour leaves the drawing's own. With an entity, the slice is drawn where its body stands. Answers the
// radius, or -1 for a slice without data.
double show_blend_slice(blend_slice const* slice, int color = -1, ENTITY const* entity = nullptr);
// The chain from this slice on, in all colours by turns. Answers how many there are.
int show_blend_slices(blend_slice const* first, int color = 1, ENTITY const* entity = nullptr);

}  // namespace qel
