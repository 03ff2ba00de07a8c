// Boolean operations on whole bodies, and their selective form.
//
// The result is left in the blank, which may end up with no lump, and the tool is used up. On failure both are as they
// were.
#pragma once

#include <span>

#include "kernel/base/errors.hpp"
#include "kernel/boolean/boolean_stages.hpp"

namespace qel {

class OrvoOptions;

// A Boolean of two solids, whose faces may coincide or touch. New faces, edges and vertices that part nothing are
// merged away. Where the result touches itself, at a point or along a curve, each side keeps its own edges and
// vertices, so every edge has two faces. A later Boolean may cut across such a contact, but may fail if it runs along
// one.
outcome api_boolean(BODY* tool, BODY* blank, BOOL_TYPE type, OrvoOptions* options = nullptr);
outcome api_unite(BODY* tool, BODY* blank, OrvoOptions* options = nullptr);
outcome api_intersect(BODY* tool, BODY* blank, OrvoOptions* options = nullptr);
outcome api_subtract(BODY* tool, BODY* blank, OrvoOptions* options = nullptr);

// Opens a selective Boolean, forgetting any that was left unfinished. The tool may be a sheet, even an unbounded plane
// without loops, whose normal is that of the result.
outcome api_boolean_start(BODY* tool, BODY* blank, OrvoOptions* options = nullptr);

// Intersects the n-th tool face with the n-th blank face, and no others. `int_graph` then holds all the pairs given so
// far, and may be edited before the Boolean is completed.
outcome api_selectively_intersect(std::span<FACE* const> tool_faces, std::span<FACE* const> blank_faces,
                                  OrvoOptions* options = nullptr);

// Finishes from the graph as it stands. Fails if that does not part what stays from what goes, or a body was moved.
outcome api_boolean_complete(BOOL_TYPE type, OrvoOptions* options = nullptr);

// Forgets a selective Boolean that is still open. An operation that makes its own tool holds one of these: should it
// fail halfway, the tool is rolled back, and no later call may go on with it.
class selective_boolean_scope {
 public:
  selective_boolean_scope() = default;
  selective_boolean_scope(selective_boolean_scope const&) = delete;
  selective_boolean_scope& operator=(selective_boolean_scope const&) = delete;
  ~selective_boolean_scope();
};

// Only imprints the graph; both bodies stay.
outcome api_imprint_complete(BODY* tool, BODY* blank, OrvoOptions* options = nullptr);

// The graph in which two bodies meet, and the imprint of what is left of it; see keep_in_graph. Its wires are then used
// up. These raise.
BODY* slice_bodies(BODY* tool, BODY* blank);
void imprint_on_both(BODY* graph);

// A new body of one lump and one shell, holding the wires along which the faces meet; null if they do not.
outcome api_fafa_int(FACE* first, FACE* second, BODY*& result, OrvoOptions* options = nullptr);

}  // namespace qel
