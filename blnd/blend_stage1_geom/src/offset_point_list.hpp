// The ordered points of a marched spine, and the ways to find the special ones at its ends.
//
// In an increasing list each point lies ahead of the one before, along their `off_dir`.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage1_geom/offset_points.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class EDGE;
class FACE;
class segend;

using off_sfsf_list = std::vector<off_sfsf_pos>;
using extension_list = std::vector<std::shared_ptr<extension_surface>>;

// Seeks the point's place from the front of the list or from its back. False, adding nothing, on meeting a point in the
// same position, or if the place is the back and `no_append` is set.
bool add_to_list(off_sfsf_pos const& point, off_sfsf_list& list, bool increasing, blend_end end = at_start,
                 bool no_append = false);

// Makes the point that of an end section. Raises BL_NO_X_CURVE.
void set_values(off_sfsf_pos& point, segend const& section, blend_end end, bool convex, double s_rad, FACE* left_face,
                FACE* right_face);

struct boundary_intercept {
  off_sfsf_pos point;
  COEDGE* coedge;
};

// Where the foot on one side meets the curve of another edge of the face, going round the loop from the coedge. The
// point's parameter is above `mid` with `beyond`, and otherwise not.
std::optional<boundary_intercept> find_intercept(off_sfsf_pos const& init_pos, COEDGE* start_coedge,
                                                 extension_list& extensions, bool walk_next, int side, bool beyond,
                                                 double mid);

// Adds a point far enough past the start of the coedge, which may be null, to be mitred with the blends there.
bool make_mitre_extension(COEDGE* coedge, off_sfsf_list& list, bool increasing);

void save_ext(off_sfsf_pos const& point, extension_list& extensions);

// Whether the offset stays short of the support's centre of curvature along the spring.
bool curvature_ok(surf_data const& data);

// On a periodic spline, moves the parameters by whole periods next to the previous ones.
void check_surf_params(QELpar_pos& uv, QELpar_pos const& prev_uv, surface const& sf);

// False for an intcurve whose control polygon has a null leg, turns by more than the cosine allows, or fails to close.
bool quick_test_curve_ok(curve const& cu, double min_cos);

bool same_blend(EDGE const* other_edge, ATTRIB_FFBLEND const* this_att);
bool unblended(COEDGE const* coedge);

void bs3_curve_eval_tang_deriv(double t, bs3_curve_def const* bs, QELunit_vector& tangent, QELvector& tangent_deriv);
void print_off_sfsf_list(off_sfsf_list const& list);

}  // namespace qel
