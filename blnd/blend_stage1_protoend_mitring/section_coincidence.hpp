// Whether the sections at which two blends end fall together.
#pragma once

class ATT_BL_SEG;
class ffsegment;
class segend;

// The cross segment attribute that stands at the section, if any. Either argument may be null.
ATT_BL_SEG* bl_cross_from_segend(segend const* section, ffsegment* segment);
