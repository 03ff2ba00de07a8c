// Adapting the proto face of a blend whose ends are to be mitred.
#pragma once

#include <memory>

#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class bl_bi_supports;
class bl_point_curve;
class support_entity;

// For a blend that closes on itself, once its remote stretches are marked: if an end is mitred, cuts the end caps in
// beside them. False, cutting nothing, when only one of the two places is found.
bool make_periodic_mitre_endcaps(FACE* face, bool convex, support_entity* support0, support_entity* support1,
                                 bool start_mitred, bool end_mitred);

// Marks the side caps that must wait for the mitre or, unless `mitres_delay_side_caps`, cuts the mitred ends square.
void final_ghastly_mitre_hacks(FACE* face, bl_point_curve const* spine, bool convex, bool start_mitred,
                               bool end_mitred);

// Delays the face's side caps if the springs of the two blends at that end cross on it.
void mark_delayed_sidecaps(FACE* face, bl_point_curve const* spine, blend_end end);

// The contact between `from` and `to` where the springs of the two blends cross, nearest the end cap; or null.
blend_int* find_mitre_blend_int(COEDGE* cap, bl_bi_supports const& blends, int index, blend_side side,
                                bl_point_curve const* spine, blend_int* from, blend_int* to);

// One spring of one of the two blends at a vertex, running with its blend.
struct bi_spring_curve {
  bi_spring_curve(bl_bi_supports const& blends, int index, blend_side side);
  ~bi_spring_curve();

  std::unique_ptr<curve> cur;    // Null when the blend has none.
  std::unique_ptr<pcurve> pcur;  // On the support; may be null.
  QELinterval range;
  ffblend_geom_ptr geom;
};

}  // namespace qel
