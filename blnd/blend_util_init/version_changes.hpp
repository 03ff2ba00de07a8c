// What changed, and since which version. A call for an older version asks for the body that it got then, so each change
// is a question that the code asks where the old way and today's part. Gates that belong to one change share its name.
//
// `./dev changes` writes the table of docs/internals/methods.md from this file: a section is a subject, and a comment
// stands as it is in the row of the function below it.
#pragma once

#include "kernel/base/version.hpp"

namespace qel {

// ---- Holdlines

// A march along a holdline steps back from a slice that cannot be made, or whose radius is negative.
inline bool march_steps_back_from_bad_slices() { return version_at_least(10, 0, 0); }

// Where nothing stops a march along a holdline, it goes on to two slices off the faces. Before, it took one there, at
// the end of the range.
inline bool march_goes_on_off_the_faces() { return version_at_least(14, 0, 0); }

// A march along a holdline adds slices where a contact crosses a discontinuity of its support.
inline bool march_adds_slices_at_discontinuities() { return version_at_least(14, 0, 0); }

}  // namespace qel
