// Cutting the ends of a proto face square before they are mitred. So mitred ends were made ready until side caps could
// wait for the mitre (`mitres_delay_side_caps`).
#pragma once

namespace qel {

class FACE;
class bl_point_curve;

// Leaves a face with several loops as it is.
void cut_mitred_ends_square(FACE const* face, bl_point_curve const* spine, bool convex, bool start_mitred,
                            bool end_mitred);

}  // namespace qel
