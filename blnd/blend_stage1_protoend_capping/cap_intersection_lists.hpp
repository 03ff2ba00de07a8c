// The crossings of intersection curves with the boundaries of cap faces.
#pragma once

class face_face_int;
class surf_surf_int;

// Works out again the containments of the crossings that lie where a closed but not periodic curve starts.
void cap_fix_closed_curve_imprints(surf_surf_int* line, face_face_int* crossings);
