// Where the faces beyond the supports close a blend, found by going on along it. No fix calls these: they serve the
// older ways to order spring intercepts.
#pragma once

#include <array>

namespace qel {

class FACE;
class blend_slice;
struct march_record;
struct spring_intercept;

using crossing_pair = std::array<spring_intercept*, 2>;  // by side; either may be null

// Whether the whole section lies beyond the faces across the crossed edges. `points_passed` says how far the test came:
// a section that begins to come back in front of them counts as well.
bool end_capped(march_record const& march, blend_slice const* slice, crossing_pair const& crossed, int& points_passed);

// How much further the blend must run until its section has reached the faces in front of it; 0 when it does not. The
// faces are those given or, without any, those across the boundaries where the springs have left their supports.
double predict_endcap_extent(march_record& march, blend_slice const& slice, bool forwards, FACE const* face,
                             FACE const* second = nullptr);

}  // namespace qel
