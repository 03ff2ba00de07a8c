// Where curves that lie on a face's surface cross its boundary.
#pragma once

#include <memory>

namespace qel {

class FACE;
class ff_header;
class surf_surf_int;
class surface;

// `sf` cuts the face's surface along the curves. Edge-face records that the caller has written against `tool` are taken
// as settled; none against it remain afterwards. The tool face stays the caller's.
std::unique_ptr<ff_header> trim_face_line_to_face(FACE* face, surface const& sf, surf_surf_int* curves, FACE* tool);

}  // namespace qel
