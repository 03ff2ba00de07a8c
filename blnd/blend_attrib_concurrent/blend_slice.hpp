// One cross-section of a concurrent blend: the centre of its ball, and the points where that touches its two supports.
//
// Side 0 is the left and 1 the right. v is the arc length along the spine, which every derivative is by. The spine runs
// along (right centre offset) * (left centre offset), or against that on a convex blend.
//
// Slices that are made here are the caller's until they are linked into the chain of their march, which then owns them.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_attrib_concurrent/concurrent_march.hpp"
#include "blnd/blend_attrib_concurrent/edge_hits.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/numerics/svec.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

class EDGE;
class ENTITY;
class FACE;
class support_edge;
class surface;

enum slice_support_type { support_not_set = -1, support_is_face = 0, support_is_edge = 1 };

// From which side of the slice derivatives are seen. They differ only where a support has a discontinuity.
enum cb_side { cb_below = 0, cb_above = 1 };

// How the spring lies on its support edge.
enum cb_edge_support_relation {
  esr_invalid = 0,
  esr_on_edge = 1,
  esr_past_face = 2,  // The centre is over a face of the edge, beyond where the ball touches that face.
  esr_tangent_face = 3,
  esr_at_vertex = 4
};

struct slice_derivs {
  QELvector spine_dir;
  QELvector spine_Pvv;
  QELvector spring_dir[2];
  QELvector spring_Pvv[2];
};

// Where the ends of the section leave the body: filled while the ends of the blend are capped, and never copied.
struct slice_capping {
  surface const* capping_surface[2] = {};
  // Where each surface cuts the circle of the section, counted from the left spring; -1 where it misses the circle.
  double cap_param[2] = {-1.0, -1.0};
  double section_angle = 0.0;
  // The line along which a side leaves a sheet body.
  QELvector sheet_cap_dir[2];
  QELposition sheet_cap_pos[2];
  bool sheet_cap_set[2] = {};
  bool sheet_cap_pending = false;
  std::unique_ptr<surface> own_surface;  // The plane through both lines.
};

// How the parameters of both springs change along the spine. An edge has its parameter in du.
struct slice_rates {
  bool found = false;
  QELvector spine_dir;
  QELpar_vec spring[2];
};

// Where a spring left its face since the previous slice: the edge, if one was met, and the share of the way there.
struct spring_exit {
  double fraction = 1.0;
  edge_hit hit;
};

struct section_plane;

class blend_slice {
 public:
  explicit blend_slice(concurrent_march* march = nullptr, double param = 0.0);
  ~blend_slice();
  blend_slice& operator=(blend_slice const&) = delete;
  // Unlinked, and without what is known of its capping and containment.
  std::unique_ptr<blend_slice> copy() const;

  concurrent_march* attrib;
  blend_slice* next = nullptr;
  double v;
  QELposition spine_pos;
  // A side has the evaluator that suits its type.
  slice_support_type support_type[2] = {support_not_set, support_not_set};
  std::optional<SVEC> svec[2];
  std::optional<CVEC> cvec[2];
  point_face_containment containment[2] = {point_unknown_face, point_unknown_face};
  slice_derivs derivs[2];  // by cb_side
  int nderivs = 0;         // the orders that `derivs` holds
  bool data_set = false;
  bool off_face[2] = {};
  bool rev_offset[2] = {};  // The centre is behind that face.
  bool support_change[2] = {};
  bool discontinuity = false;  // on a discontinuity of a support
  bool pointy_end = false;     // where the springs meet
  bool face_slice = false;
  slice_capping capping;

  // These raise BL_INTERNAL_ERR unless the slice holds that order, or has such a support on that side.
  QELvector const& get_spine_dir(cb_side from = cb_below) const { return derivs[from].spine_dir; }
  QELvector const& get_spine_Pvv(cb_side from = cb_below) const;
  QELvector const& get_spring_dir(int side, cb_side from = cb_below) const;
  QELvector const& get_spring_Pvv(int side, cb_side from = cb_below) const;
  QELposition const& get_spring_pos(int side) const;
  double get_esupp_t(int side) const;
  QELpar_pos get_fsupp_uv(int side) const;
  QELvector const& get_spring_Pu(int side) const { return face_evaluator(side).Pu(); }
  QELvector const& get_spring_Pv(int side) const { return face_evaluator(side).Pv(); }
  QELunit_vector const& get_suppsurf_N(int side) const { return face_evaluator(side).N(); }
  // The normal curvature of the support surface along the spring.
  double get_supp_kn(int side, cb_side from = cb_below) const;
  bool on_two_faces() const { return support_type[0] == support_is_face && support_type[1] == support_is_face; }
  // The signed radius by which a face is offset to the spine.
  double signed_radius(int side) const;

  support_edge const* supporting_edge(int side) const;

  // The place of one side on the surface that guides the spine there: that of its spring on a face, or that of the
  // centre on the tube round an edge, which runs with the edge in one of its parameters.
  QELpar_pos collect_params(int side, surface const& guide, off_cur_spine_param along) const;

  // Fills the derivatives up to an order of 1 or 2, unless they are there. False where they are not defined.
  bool eval_derivs(int order);
  // Turns the evaluators to one side of a discontinuity. With `nudge`, those on a rolling-ball surface move off it.
  void set_svec_sidedness(cb_side side, bool nudge);

  // These move the slice onto its supports. False when they do not converge. The section is held in a plane across the
  // spine: through a point; or a step beyond a previous slice; or, with neither, wherever it is now.
  bool iterate_slice(opt_ref<QELposition const> point = NULL_REF, blend_slice const* previous = nullptr,
                     opt_ref<double const> step = NULL_REF);
  // Holds one parameter in place of the plane: 0 and 1 are the left u and v, 2 and 3 the right ones.
  bool iterate_slice_with_constrained_param(int index, double value);

  // Moves the slice along the blend until the spring on a face has gone so far in u or in v, whichever runs more with
  // the spine. False, and nothing moved, when there is no such section.
  bool push_spring(int side, double du, double dv);

  // Moves one contact of a ball that stays where it is. False when the point is not on the face.
  bool relocate_spring_pos(int side, QELposition const& point);

  // The slice a signed step further along the spine; null where there is none. With `other`, which is further on, it is
  // looked for between the two. With `refine_length`, its v is measured rather than taken from the step.
  std::unique_ptr<blend_slice> make_next_slice(double step, blend_slice* other = nullptr, bool refine_length = false,
                                               opt_ref<int const> param_index = NULL_REF,
                                               opt_ref<double const> param_value = NULL_REF);
  // The slice whose spring on one side is at a position. The guesses, by side, are parameters on faces and on edges.
  // Null where there is none.
  static std::unique_ptr<blend_slice> make_slice_at_pos(int side, QELposition const& position, QELpar_pos const* uv,
                                                        double const* t, concurrent_march* march, double v = 0.0);
  // The length of the spine from here to another slice.
  double find_spine_section_length_to(blend_slice* other, double estimate);
  // The slice where the spring on one side reaches a parameter of its support, and null when it does not. That is this
  // slice when it is there already; otherwise `made` holds it. `u_param` chooses between those of a face.
  blend_slice* iterate_slice_to_surf_param(int side, bool u_param, double target, bool mark_disc,
                                           std::unique_ptr<blend_slice>& made);

  // The chord that strays from the spine by a tolerance.
  double curvature_step_size(double tol);

  // Deletes the slices after this one; or, given the head of the chain, those before it.
  void trunc_slice_list(blend_slice* start = nullptr);

  // No fix calls this. Finds and stores the containment of a spring in its face, and says whether it is inside. A
  // spring that has come to the boundary is moved onto it. With `test_edges`, one inside that touches an edge counts as
  // such. The previous slice may be null.
  bool check_spring_in(blend_slice const* previous, int side, bool test_edges, spring_exit& exit);

  // How the ball rests on the edge that supports a side.
  cb_edge_support_relation get_edge_support_relation(int side);
  // Whether the march must stop where the spring reaches an edge of its face. If not, `next_support` is what it can go
  // on to.
  bool continue_past_boundary(int side, EDGE* hit_edge, ENTITY*& next_support);

  // The surface that cuts a side off. The slice owns only the plane that it built itself, which cuts both.
  void set_capping_surface(int side, surface const* shape);
  // Takes over what the source is capped by, but not the plane itself.
  void transfer_capping_info(blend_slice const& source);
  // The line along which a side leaves a sheet body. The plane is due once both are known.
  void set_sheet_capping_info(int side, QELposition const& point, QELvector const& direction);
  void build_sheet_cap_surface();
  void intersect_with_capping_surfaces();
  // Whether nothing of the section is left. With `check_containment`, a spring inside its face counts as some of it.
  bool endcapped(bool check_containment) const;
  // Where a spring has come to its boundary at a vertex, takes the surface that lies ahead there.
  void update_capping_surface_if_at_vertex(bool const (&at_boundary)[2]);

 private:
  blend_slice(blend_slice const& source);

  // The second order follows a first one that has just been calculated.
  bool calculate_first_derivs(cb_side from);
  bool calculate_second_derivs(cb_side from);
  bool calculate_derivs(cb_side from, int order);
  bool calculate_one_sided_derivs(int order);
  void copy_derivs_of_neighbour(int order);
  slice_rates find_rates(cb_side from) const;

  SVEC const& face_evaluator(int side) const;
  CVEC const& edge_evaluator(int side) const;
  // The way from a spring to the centre, as a face's offset gives it, or as the centre itself does beside an edge.
  QELvector centre_offset(int side) const;
  // The direction of the spine, from the supports.
  QELvector section_normal() const;
  void place_spine(QELposition const& centre);

  bool fits_on(FACE const* face, int side) const;
  ENTITY* beyond_face(int side, EDGE* hit_edge) const;
  ENTITY* beyond_edge(int side);

  // `iterate_slice` but for its last test: that the spring on an edge runs the way the edge does.
  bool converge(section_plane const& across);
  bool converge_on_two_faces(section_plane const& across);
  bool converge_on_edge_and_face(section_plane const& across);
  bool runs_with_support_edge();
  std::unique_ptr<blend_slice> predicted_slice(cb_side from, double plane_step) const;
};

// The length of the spine between two slices, on a quintic between them over a parameter range of that length. 0 if it
// cannot be measured.
double spine_arc_length_btw_2_slices(blend_slice* first, blend_slice* second, double span);

}  // namespace qel
