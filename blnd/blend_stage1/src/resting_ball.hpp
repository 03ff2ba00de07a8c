// The ball of a face-face blend at one parameter of its edge, where it no longer fits between the two faces: where it
// lies when it rests on an edge and a face, on two edges, or on the next face.
//
// The searches look at the attribute's present faces. Some exchange these for a trial, and put them back.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/numerics/relax.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class plane;

// Where the section at t has its centre, and whether its ends lie in the two faces. A section that cannot be made
// counts as outside both. False when the ends cannot be placed.
bool find_ff_spine(ATTRIB_FFBLEND* att, double t, QELposition& centre, point_face_containment& left,
                   point_face_containment& right);

// Where the section plane leaves the face: one record, or null. Among several it is the nearest to the plane's root
// or, given the edge by which the plane came in, the one that is reached from there.
edge_face_ptr find_best_edge_int(FACE* face, plane const& section, double size, EDGE* excluded);

// The centres of balls that touch the edge at a point; parameter 0 is on the ball's side of the face. Null when the
// edge has no curve or the blend no radius.
std::unique_ptr<ellipse> ellipse_about_edge_pt(ATTRIB_FFBLEND* att, EDGE* edge, blend_side side,
                                               QELposition const& point, QELposition const& section_point, double t);

// Finds the centre of the ball that touches the circle's edge and the face on one side, starting at a point on that
// face. A direction that is not null says which way the spine runs; a null one is found.
bool relax_ef_bl_spine(ATTRIB_FFBLEND* att, double t, QELposition const& start, ellipse const* circle,
                       QELposition& centre, QELunit_vector& direction, bool right_face);

// What stands on the other side of the ball while it tries the next face: a face, an edge with its circle, or either.
struct facing_supports {
  FACE* face = nullptr;
  EDGE* edge = nullptr;
  ellipse const* circle = nullptr;
};

// How the coedge's face bends across the edge at the point: above 0 if it bends round the ball.
double bend_towards_ball(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point);
// The radius up to which the coedge's face lets a ball roll on over the edge at the point: its own if it bends round
// the ball.
double widest_ball_on(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point);
bool can_carry(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point, double radius);

// Whether the ball can go on over the edge to the face of the coedge. `on_edge` tells that it then rests on the edge
// opposite, not on the face.
bool roll_onto_next_face(ATTRIB_FFBLEND* att, double t, COEDGE* coedge, QELposition const& point, double radius,
                         blend_side side, facing_supports const& facing, QELposition& centre, QELunit_vector& direction,
                         bool& on_edge);

// A round between two planes goes on over a cylinder that both touch: then its own faces still serve.
bool special_case_ff_to_ee(ATTRIB_FFBLEND* att, COEDGE* coedge, double t, ENTITY*& first, ENTITY*& second,
                           QELposition& centre);

// The radius at t on one side, 0 for a blend that is not round.
double ball_radius(ATTRIB_FFBLEND* att, blend_side side, double t);

// Seeks a point on the circle at the radius from an edge, square to it: the centre of a ball on two edges.
class EDGE_EDGE_SPINE_RELAX final : public RELAX {
 public:
  // The facing circle is that about the other edge, and of the same radius. Both start where the ball would touch a
  // face.
  EDGE_EDGE_SPINE_RELAX(ellipse const& circle, EDGE const* edge, ellipse const& facing);

  // Finds the centre of the ball. This succeeds only within the edge.
  bool find_centre();

  void eval_f() override;
  void eval_df() override;
  void overwrite(double const* x) override;
  void initialize_params(double* x) override;
  void eval_param_ranges(double* lengths) override;
  bool positions_equal() override;
  bool test_success(double moved) override;
  QELposition av_pos() override;

 private:
  QELvector gap() const { return on_circle_.P() - on_edge_.P(); }

  BOUNDED_CURVE circle_;
  BOUNDED_CURVE edge_;
  CVEC on_circle_;
  CVEC on_edge_;
  double radius_;
};

}  // namespace qel
