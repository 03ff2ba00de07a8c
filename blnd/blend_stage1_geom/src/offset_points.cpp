/*
 * Solves for a point that stands at given offsets from two support surfaces. Each pass drops feet
 * on the supports, cuts the tangent planes of the two offsets with a third plane in int_planes,
 * and moves pos there until it stops moving. The find_offset overloads differ in that third plane:
 * fixed through the starting point, set off from an end surface, or carried along with a foot on a
 * curve. They start from values already in the object, and a failed search can leave these
 * changed. After convergence project_dirs and set_param run, both using the final off_dir.
 */
#include "blnd/blend_stage1_geom/offset_points.hpp"

#include "blnd/blend_stage1_geom/extension_surfaces.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

namespace {

constexpr int max_steps = 100;
constexpr int max_param_steps = 200;
// Steps below these fractions of QELresabs have converged.
constexpr double plane_step = 1e-3;
constexpr double curve_step = 1e-5;
// The spine is taken to cross the third plane no more obliquely than this cosine.
constexpr double least_incidence = 0.1;

char const* label_of(point_source source) {
  constexpr char const* labels[] = {"unknown source", "duplicate point", "normal plane",   "left curve",
                                    "right curve",    "left extension",  "right extension"};
  return labels[static_cast<int>(source)];
}

}  // namespace

// Starts midway between the two points and corrects across the spine. For the planes x = 1 through
// (1,0,0) and y = 1 through (0,1,0), lean is (1,-1,0), the correction is (0.5,0.5,0) and the
// result is (1,1,0). The spine must not be null, as its squared length is a divisor.
QELposition nearest_on_both_planes(QELposition const& on_left, QELunit_vector const& left_normal,
                                   QELposition const& on_right, QELunit_vector const& right_normal,
                                   QELvector const& spine) {
  QELvector const gap = on_right - on_left;
  QELvector const lean = dot(gap, left_normal) * right_normal + dot(gap, right_normal) * left_normal;
  return interpolate(0.5, on_left, on_right) - cross(lean, spine) / (2.0 * spine.len_sq());
}

off_sfsf_pos::off_sfsf_pos(surface const* left, surface const* right, double left_offset, double right_offset,
                           curve const* edge_curve, QELinterval const* edge_range)
    : edge_cur(edge_curve), range(edge_range) {
  sd[left_support].surf = left;
  sd[left_support].offset = left_offset;
  sd[right_support].surf = right;
  sd[right_support].offset = right_offset;
}

// The mark lets begin_solve put a new source on the copy; any other known source is kept.
off_sfsf_pos off_sfsf_pos::duplicate() const {
  off_sfsf_pos copy = *this;
  copy.source = point_source::duplicate;
  return copy;
}

// If the line from foot to point is not along the normal, the foot is stuck at the boundary and an
// extension takes over. surf_uv keeps the place on the surface itself, while uv may be the
// extension's.
bool off_sfsf_pos::point_perp(int side) {
  surf_data& data = sd[side];
  data.surf->point_perp(pos, data.foot, data.norm, data.surf_uv, data.surf_uv);
  data.on_ext = cross(pos - data.foot, data.norm).len() > QELresabs;
  // A point that comes from the other side's extension accepts a boundary foot here, unless this
  // side already has an extension.
  bool const bounds_other_extension =
      source == (side == left_support ? point_source::right_extension : point_source::left_extension);
  if (!data.on_ext || (!data.ext && bounds_other_extension)) {
    data.uv = data.surf_uv;
    return true;
  }
  QEL_TRACE(blend1_module_header, 35, "\tperp on boundary of surface %d - %s extension\n", side,
            data.ext ? "use old" : "make new");
  if (!data.ext) find_extension(side, true);
  if (data.ext) data.ext->point_perp(pos, data.foot, data.norm, data.uv);
  return data.ext != nullptr;
}

bool off_sfsf_pos::int_planes(QELposition const& root, QELunit_vector const& normal) {
  auto const& [left, right] = sd;
  QELvector spine = cross(left.norm, right.norm);
  off_dir = spine.len() > QELresnor ? normalise(spine) : null_unitvec;
  if (off_dir.is_zero()) {
    // Nearly parallel normals give no spine, so the third plane's normal, less its part along the
    // mean normal, stands in for it. off_dir stays null.
    QELvector const mean = 0.5 * (left.norm + right.norm);
    spine = normal - dot(mean, normal) * mean;
  }
  if (spine.len() < QELresnor) {
    QEL_TRACE(blend1_module_header, 30, "\n\tint_planes returning FALSE");
    return false;
  }

  QELposition const on_line =
      nearest_on_both_planes(left.offset_point(), left.norm, right.offset_point(), right.norm, spine);
  QELunit_vector const along = normalise(spine);
  double incidence = dot(normal, along);
  // Bounds the move along the spine to ten times the distance from the third plane: at a distance
  // of 1 and an incidence of 0.02 it is 10, not 50.
  if (std::fabs(incidence) < least_incidence) incidence = incidence < 0.0 ? -least_incidence : least_incidence;
  QELvector const step = on_line + dot(root - on_line, normal) / incidence * along - pos;
  // Keeps a step from jumping further across the spine than the left offset: 6 sideways with an
  // offset of 2 scales the whole step by a third. A null off_dir gives no limit.
  double const sideways = cross(step, off_dir).len(), most = std::fabs(left.offset);
  pos += sideways <= most ? step : most / sideways * step;
  QEL_TRACE_ITEMS(blend1_module_header, 35, "\tnext try ", pos, "\n");
  return true;
}

bool off_sfsf_pos::project_dir(int side) {
  surf_data& data = sd[side];
  data.foot_dir = {};
  if (data.norm.len() <= QELresnor) return false;
  surf_princurv const shape =
      data.on_ext && data.ext ? data.ext->point_prin_curv() : data.surf->point_prin_curv(data.foot, data.uv);
  double const height = dot(pos - data.foot, data.norm);
  for (double const curvature : shape.curvature) {
    // Such a point is at a centre of curvature, where the foot has no finite velocity; a height of
    // 2 and a curvature of -0.5 give 1 - 1 = 0.
    if (std::fabs(1.0 + height * curvature) < QELresnor) return false;
  }
  data.foot_dir = shape.foot_velocity(off_dir, height);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tproject_dir called index=", side, " r=", height, "\n\toff_dir is ",
                  off_dir, "\n\t\tdir found ", data.foot_dir);
  return true;
}

bool off_sfsf_pos::project_dirs() {
  // Called before the && so that the right side gets its direction even when the left fails.
  bool const left_ok = project_dir(left_support);
  return project_dir(right_support) && left_ok;
}

// Newton's method, from the present param, for the place where the plane through pos square to
// off_dir meets the edge. A null off_dir makes `ahead` zero and leaves param alone.
bool off_sfsf_pos::set_param() {
  for (int step = 0; step < max_param_steps; ++step) {
    QELposition on_edge;
    QELvector velocity;
    edge_cur->eval(param, on_edge, velocity);
    double const ahead = dot(pos - on_edge, off_dir), speed = dot(velocity, off_dir);
    QEL_TRACE(blend1_module_header, 40, "\n\toff_sfsf_pos::set_param param=%g dist=%g denom=%g", param, ahead, speed);
    if (std::fabs(ahead) < QELresabs) break;
    if (std::fabs(speed) < QELresabs) return false;
    // With a range of 0 to 1, param 0.9 and next 1.3, this pass stops at 1; if the curve there
    // asks for 1.25, that is kept and the loop ends.
    double const next = param + ahead / speed, within = range ? range->clamp(next) : next;
    // The curve is not evaluated outside the range: a point beyond it gets a linear estimate from the end.
    bool const beyond = within != next && within == param;
    param = beyond ? next : within;
    if (beyond) break;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nParam for ", pos, " is ", param, "\n");
  return true;
}

void off_sfsf_pos::begin_solve(point_source how) {
  for (surf_data& data : sd) data.surf_uv = data.uv;
  if (source == point_source::unknown || source == point_source::duplicate) source = how;
}

bool off_sfsf_pos::find_offset(double t) {
  // Copied because int_planes overwrites both pos and off_dir, while the plane must stay fixed.
  QELposition const root = pos;
  QELunit_vector const normal = off_dir;
  QEL_TRACE_ITEMS(blend1_module_header, 35, "off_sfsf_pos::find_offset\n", "\tplane (", root, "), (", normal, ")\n");
  begin_solve(point_source::normal_plane);
  auto const finish = [&] {
    param = t;
    return project_dirs() && set_param();
  };

  double const tol = plane_step * QELresabs;
  double last_residue = -1.0;
  for (int step = 0; step < max_steps; ++step) {
    QELposition const before = pos;
    if (!find_feet()) return false;
    double residue = 0.0;
    for (surf_data const& data : sd) residue += std::pow(distance(data.foot, pos) - std::fabs(data.offset), 2);
    bool const on_offsets = residue < tol * tol;
    if (on_offsets && sd[left_support].foot == sd[right_support].foot) {
      // Both offsets are met over one shared foot, so the spine has no direction here, and
      // set_param then leaves param at t.
      off_dir = null_unitvec;
      return finish();
    }
    if (!on_offsets && last_residue > 0.0 && residue > last_residue) {
      QEL_TRACE(
          blend1_module_header, 30,
          "Test for uniform convergence:\n\tresidue %.10g  last_residue %.10g\nPoint not converging as expected\n",
          residue, last_residue);
      return false;
    }
    if (!int_planes(root, normal)) return false;
    if (same_point(pos, before, tol)) return finish();
    last_residue = residue;
  }
  return false;
}

bool off_sfsf_pos::find_offset(surface const& end_sf, bool backwards, double extra) {
  QEL_TRACE_ITEMS(blend1_module_header, 35, "off_sfsf_pos::find_offset\n", "\tend surface: ", end_sf);
  begin_solve(point_source::normal_plane);
  QELunit_vector const normal = off_dir;
  if (normal.is_zero()) return false;
  curve_surf_list const hits = int_cur_sur(straight(pos, normal), end_sf);
  curve_surf_int const* nearest = hits.get();
  if (!nearest) return false;
  for (curve_surf_int const& hit : records_of(hits)) {
    if (std::fabs(hit.param) < std::fabs(nearest->param)) nearest = &hit;
  }
  // The sine of the angle between the line and the surface normal, so a square end adds just
  // `extra`. At 30 degrees with an offset of 5 the shift is 5 plus `extra`.
  double const obliquity = cross(normal, end_sf.point_normal(nearest->int_point, nearest->surf_param)).len();
  double const shift = 2.0 * std::fabs(sd[left_support].offset) * obliquity + extra;
  QELposition const root = nearest->int_point + (backwards ? -shift : shift) * normal;

  for (int step = 0; step < max_steps; ++step) {
    QELposition const before = pos;
    if (!find_feet() || !int_planes(root, normal)) return false;
    if (same_point(pos, before, plane_step * QELresabs)) return project_dirs() && !off_dir.is_zero() && set_param();
  }
  return false;
}

bool off_sfsf_pos::find_offset(int side, curve const& cu) {
  QEL_TRACE_ITEMS(blend1_module_header, 35, "off_sfsf_pos::find_offset( ", side, " )\n", "\tcurve: ", cu);
  surf_data& data = sd[side];
  data.on_ext = false;
  begin_solve(side == left_support ? point_source::left_curve : point_source::right_curve);

  bool was_beyond_end = false;
  for (int step = 0; step < max_steps; ++step) {
    QELposition const before = pos;
    QELposition on_curve;
    QELunit_vector tangent;
    cu.point_perp(pos, on_curve, tangent);
    bool const beyond_end = std::fabs(dot(pos - on_curve, tangent)) > QELresabs;
    // One pass beyond the end of the curve is forgiven, since the point may come back; two running
    // mean failure.
    if (std::exchange(was_beyond_end, beyond_end) && beyond_end) return false;

    data.surf->point_perp(on_curve, data.foot, data.norm, data.uv, data.uv);
    // This plane holds the surface normal and the curve's tangent, so the point settles above the
    // curve.
    if (!point_perp(1 - side) || !int_planes(data.foot, normalise(cross(data.norm, tangent)))) return false;
    if (same_point(pos, before, curve_step * QELresabs)) {
      project_dirs();
      return set_param();
    }
  }
  return false;
}

void surf_data::debug(char const* leader, FILE* file) const {
  debug_items(file, "(", foot, "), (", foot_dir, ")\n", leader, "parameter (", uv, "), norm (", norm, ")",
              on_ext ? " on extension" : "");
}

void off_sfsf_pos::debug(char const* leader, FILE* file) const {
  std::string const inner = std::string(leader) + '\t';
  debug_items(file, label_of(source), " param ", param, " this ptr ", this, "\n", leader, "at (", pos, "), (", off_dir,
              ")");
  for (int const side : both_supports) {
    debug_items(file, "\n", leader, side == left_support ? "left" : "right", " surface ");
    sd[side].debug(inner.c_str(), file);
  }
}

}  // namespace qel
