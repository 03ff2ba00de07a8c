// The crossings of intersection curves with the boundaries of cap faces.
#pragma once

namespace qel {

class COEDGE;
class ENTITY;
class FACE;
class QELunit_vector;
class extra_imprint_selector;
class face_face_int;
class ff_header;
class surf_surf_int;

// Like make_ff_int_list, for a face whose edges may lie on one another or have no curve. The edges must have their
// ATTRIB_EFINT against `other`; of two records at one point on different edges one is dropped, and the selector, if
// any, says which. There is a header for each curve.
void cap_make_ff_int_list(FACE* face, ENTITY* other, surf_surf_int* curves, ff_header* headers,
                          extra_imprint_selector* selector = nullptr);

// Works out again the containments of the crossings that lie where a closed but not periodic curve starts.
void cap_fix_closed_curve_imprints(surf_surf_int* line, face_face_int* crossings);

// Whether the crossing lies on a free edge of its body. False for null.
bool cap_ffi_on_sheet_boundary(face_face_int const* crossing);

enum cap_dir_containment {
  cap_dir_undecided = 0,  // at a corner of no angle
  cap_dir_in = 1,
  cap_dir_out = 2,
  cap_dir_along = 3,
  cap_dir_along_previous = 4
};

// Where a direction leads from a point of the coedge, and from the corner at its start.
cap_dir_containment cap_dir_compute_face_containment(QELunit_vector const& direction, COEDGE const* coedge,
                                                     double param, double tol);
cap_dir_containment cap_dir_compute_face_containment(QELunit_vector const& direction, COEDGE const* coedge, double tol);

}  // namespace qel
