// Convexity of an edge at a point, measured from its two faces.
//
// The left face is that of the forward coedge. An edge is convex where left normal x right normal runs with it. Where
// the normals agree it is smooth, where they are opposed a cusp; the curvatures across the edge then tell the convex
// kind from the concave one. An edge without a curve, or without two faces that have surfaces, is undefined.
#pragma once

namespace qel {

class EDGE;
class ENTITY_LIST;
class OrvoOptions;
class outcome;

enum bl_ed_convexity {
  bl_ed_undefined = 0,
  bl_ed_convex = 1,
  bl_ed_concave = 2,
  bl_ed_convex_smooth = 3,
  bl_ed_concave_smooth = 4,
  bl_ed_smooth = 5,
  bl_ed_convex_cusp = 6,
  bl_ed_concave_cusp = 7,
  bl_ed_cusp = 8,
  bl_ed_not_evaluated = 9  // for callers' records; never an answer
};

constexpr bool is_smooth_convexity(bl_ed_convexity kind) { return kind >= bl_ed_convex_smooth && kind <= bl_ed_smooth; }

bl_ed_convexity bl_edge_start_convex(EDGE const* edge);
bl_ed_convexity bl_edge_mid_convex(EDGE const* edge);
bl_ed_convexity bl_edge_end_convex(EDGE const* edge);
bl_ed_convexity bl_edge_param_convex(EDGE const* edge, double edge_param);

// Whether the edge is of one of the three convex kinds at its middle.
bool bl_edge_mid_cvx(EDGE const* edge);

// Drops the remembered answers. They also lapse by themselves when the edge or its faces change.
void bl_edge_clear_cvxty_attribs();

// Takes the edge's parameter, or on a reversed edge the curve's too; one beyond an end counts as that end.
outcome api_edge_convexity_param(EDGE const* edge, double param, bl_ed_convexity& convexity,
                                 OrvoOptions* options = nullptr);

// Convexity as a set of bits: a tangent or knife edge may be convex or concave as well.
enum cvty : unsigned {
  cvty_unset = 0,
  cvty_convex = 1,
  cvty_concave = 2,
  cvty_tangent = 4,
  cvty_knife = 8,
  cvty_unknown = 16
};
constexpr cvty operator|(cvty a, cvty b) { return static_cast<cvty>(unsigned{a} | unsigned{b}); }

// What was measured at one point of an edge, before a tolerance decides whether it is tangent.
class pt_cvty_info {
 public:
  static constexpr double unset_angle = -99.0;
  static constexpr double default_tolerance = -1.0;

  explicit pt_cvty_info(cvty kind = cvty_unset) : angle_(kind == cvty_unset ? unset_angle : 0.0), if_tangent_(kind) {}
  pt_cvty_info(double angle, cvty if_tangent, double tolerance)
      : angle_(angle), if_tangent_(if_tangent), tolerance_(tolerance) {}

  // The sine of the angle between the normals, positive when convex.
  double angle() const { return angle_; }
  bool unset() const { return angle_ == unset_angle; }

  // The convexity if sines up to `tolerance` count as zero; a negative one stands for the edge's own.
  cvty instantiate(double tolerance = default_tolerance) const;

 private:
  double angle_;
  cvty if_tangent_;
  double tolerance_ = 0.0;
};

pt_cvty_info compute_pt_cvty_info(EDGE const* edge, double edge_param, bool use_curvatures = true);
pt_cvty_info compute_mid_pt_cvty_info(EDGE const* edge, bool use_curvatures = true);
pt_cvty_info compute_cache_mid_pt_cvty_info(EDGE const* edge);

// Splits the edge wherever it changes between convex and concave, and lists the pieces, the edge itself among them.
void sg_split_edge_at_convexity(EDGE* edge, ENTITY_LIST& pieces);

}  // namespace qel
