// Where the springs of two neighbouring edge blends cross, on the face between them at a blended vertex.
#pragma once

#include <optional>

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class COEDGE;
class EDGE;
class ENTITY_LIST;

// Stands in for an edge without a blend: the spine and both springs are the edge's curve, and there is no surface.
ffblend_geom_ptr make_no_ffblend_geometry(EDGE const* edge);

// Whether it is a rolling-ball spline.
bool rb_surf(surface const* sf);

// Seeks the crossing with the blend of the previous coedge, once, and records the outcome in the geometry that it
// answers, at the end where the coedge starts. Concurrent blends give both geometries; otherwise they are made. Null
// when one cannot be, when the spring is a point, or when the two springs are one curve.
ffblend_geom_ptr find_cc_spring_cur_int(COEDGE* coedge, ENTITY_LIST const& atts, ffblend_geom* geom = nullptr,
                                        ffblend_geom* winged_geom = nullptr);

// A crossing, with an estimate of its parameter on the spine of the blend that asked.
struct spring_crossing {
  QELposition point;
  double spine_guess;
};

struct end_crossings {
  std::optional<spring_crossing> own;  // On the coedge's face.
  std::optional<spring_crossing> far;  // On its partner's.
};

// Both crossings of the blend whose geometry is given, at the start of the coedge. The geometry may be replaced by the
// one that holds the record.
end_crossings find_end_crossings(COEDGE* coedge, ENTITY_LIST const& atts, ffblend_geom_ptr& geom);

}  // namespace qel
