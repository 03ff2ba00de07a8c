// The cross sections between which the faces of a reordered blend are rolled.
//
// They are bare: each knows the centre of its ball and the two faces that it touches, and nothing else. A radius is
// positive for a convex blend, whose ball lies behind the faces.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class blend_int;
class support_entity;

// In order from the right of the blend to its left, or the other way round. Either may be null.
struct section_pair {
  std::unique_ptr<segend> first;
  std::unique_ptr<segend> second;
};

// The two segments are the open ends of the neighbours' sheets, before and after the blend.

// On a side where both neighbours rest on one face: the point at which their springs cross. Null if they do not.
std::unique_ptr<segend> compute_l_or_r_term_segend(ATT_BL_SEG const* start_seg, ATT_BL_SEG const* end_seg,
                                                   double radius, blend_side side);
// On a side where the small round lies between them, from right to left. The inner section touches both neighbours; the
// outer is there only if they meet the round at different places along it. May extend a neighbour's surface.
section_pair compute_l_or_r_segends(ATT_BL_SEG const* start_seg, ATT_BL_SEG const* end_seg, double radius,
                                    blend_side side);

std::unique_ptr<segend> bare_section(QELposition const& centre, FACE* left, FACE* right);
// The same ball on other faces. Null gives null.
std::unique_ptr<segend> section_on_faces(segend const* section, FACE* left, FACE* right);

// The centre of the ball that touches the support at the contact, or the face at the point.
QELposition ball_centre(blend_int const* contact, double radius);
QELposition ball_centre(FACE const* face, QELposition const& point, double radius);

// Where a contact of a blend lies on that blend's surface.
QELpar_pos place_on_blend(blend_int const* contact, surface const& blend_surface);

// A stretch of curve on a face, along which a ball is rolled until it touches a second surface.
class ball_track {
 public:
  // The spring coedge of a sheet face, on its support.
  ball_track(support_entity* support, COEDGE const* spring, blend_end from);
  // A coedge of the blank, on the face beyond it.
  ball_track(COEDGE const* coedge, blend_end from);
  ~ball_track();

  // The centre of the ball there. `ran_off` says that it left the second surface first.
  std::optional<QELposition> roll_up_to(surface const& second, QELpar_pos const& guess, double radius,
                                        opt_ref<bool> ran_off = NULL_REF) const;

 private:
  void set_stretch(COEDGE const* coedge, blend_end from, bool against_curve);

  curve const* path_ = nullptr;
  std::unique_ptr<pcurve> on_face_;
  std::unique_ptr<surface> surface_;
  QELinterval range_;
  double start_ = 0.0;
};

// The spring on the support's own surface; may be null.
std::unique_ptr<pcurve> spring_on_support(support_entity const* support);

}  // namespace qel
