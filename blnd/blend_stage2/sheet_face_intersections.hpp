// Records where the boundary of one blend face meets the blank. Nothing is intersected: it is all known from the
// attributes that stage one left on the sheet.
#pragma once

namespace qel {

class ATTRIB_BLEND;
class BODY;
class FACE;

// `slope` says that the blend is slope continuous on either side. `capping` is for a face whose ends are unfinished.
void attach_efints_do_shf(BODY* sheet, BODY* blank, FACE* sheet_face, ATTRIB_BLEND* blend, bool slope, bool capping);

}  // namespace qel
