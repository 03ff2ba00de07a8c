// Small tests on the corners of a segment, and on the places where its springs cross the boundaries of their faces.
#pragma once

#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class COEDGE;
class curve;
class face_face_int;

// Whether the turn from the end of `a` into the start of `b` is to the right, seen against the normal of one of them.
bool reflex(COEDGE const* a, COEDGE const* b, bool at_a_end);

// Whether the spring is outside its face before the first crossing and after the last. Neither, for an empty list.
void get_out_flags(face_face_int const* list, bool& first_out, bool& last_out);

// Whether each end of the blend is closed off by a spring leaving its face. The left spring runs against the blend.
bool check_enough_geometry(face_face_int const* left_list, curve const* left_curve, face_face_int const* right_list,
                           curve const* right_curve, bool& start_ok, bool& end_ok);

// Whether the edge that is crossed is smooth.
bool smooth_int(face_face_int const* crossing, bl_ed_convexity& convexity);

// Whether the face beyond the edge that is crossed curves away from the blend, so that it cannot cap it.
bool capping_impossible(face_face_int const* crossing, bool convex);

}  // namespace qel
