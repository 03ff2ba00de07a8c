#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"

#include <algorithm>
#include <limits>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

namespace {

subtype_registration const registration("rbblnsur", &rb_blend_spl_sur::restore);

constexpr double near_the_strip = 0.25;  // in u

}  // namespace

rb_blend_spl_sur::rb_blend_spl_sur(blend_support first, blend_support second, curve const& spine,
                                   QELinterval const& v_range, double first_offset, double second_offset,
                                   closed_forms v_closure)
    : blend_spl_sur(std::move(first), std::move(second), spine, v_range, v_closure),
      offsets_{first_offset, second_offset} {
  if (!(radius() > 0.0)) sys_error(BLEND_SURFACE_BAD_RADIUS);
}

rb_blend_spl_sur::rb_blend_spl_sur(surface const& first, surface const& second, bs2_curve_def const* first_spring,
                                   bs2_curve_def const* second_spring, curve const& spine, QELinterval const& v_range,
                                   double first_offset, double second_offset, closed_forms v_closure)
    : rb_blend_spl_sur(blend_support(first, first_spring), blend_support(second, second_spring), spine, v_range,
                       first_offset, second_offset, v_closure) {}

double rb_blend_spl_sur::radius() const { return std::max(std::abs(offsets_[0]), std::abs(offsets_[1])); }

v_bl_contacts rb_blend_spl_sur::slice_beside(v_bl_contacts const& other, double v) const {
  v_bl_contacts slice;
  slice.v = v;
  slice.level = 0;
  seek_slice(slice, /*side=*/0, &other);
  return slice;
}

bool rb_blend_spl_sur::faces_outwards() const {
  v_bl_contacts const& slice = slice_at((v_range().empty() ? spine_range() : v_range()).mid_pt(), 1);
  return triple_product(slice.left_pt() - slice.centre(), slice.right_pt() - slice.centre(), slice.normal) > 0.0;
}

use_handle<spl_sur> rb_blend_spl_sur::copy() const {
  use_handle<rb_blend_spl_sur> const copied = new rb_blend_spl_sur(*this);
  copied->share_slices_with(*this);
  return copied;
}

// A spine that was found as the intersection of the offset supports knows the feet of its points.
QELpar_pos const* rb_blend_spl_sur::foot_of_spine(blend_surface_side which, double v, int side) const {
  surface const* const geometry = support(which).get_surface();
  if (!geometry || !SUR_is_spline(*geometry) || !CUR_is_intcurve(def_curve())) return nullptr;
  auto const& spine = as<intcurve>(def_curve());
  auto const* const crossing = spine.definition_as<surf_int_cur>();
  if (!crossing || spine.reversed()) return nullptr;
  auto const is_on = [&](int i) {
    surface const& own = *crossing->surf(i);
    return SUR_is_spline(own) && spl_sur_of<spl_sur>(own) == spl_sur_of<spl_sur>(*geometry);
  };
  // Where a wall meets itself at a seam, it cannot be told which foot is whose.
  if (is_on(0) == is_on(1)) return nullptr;
  QELpar_pos const* const feet = crossing->known_feet(v, side);
  return feet ? feet + (is_on(0) ? 0 : 1) : nullptr;
}

void rb_blend_spl_sur::make_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const {
  slice.spine = {};
  slice.reference = slice.spine.P = def_curve().evaluate(slice.v, std::span(slice.spine.d, slice.level), side);
  slice.normal = normalise(slice.spine.d[0]);
  for (blend_surface_side const which : both_blend_sides) {
    slice.radius[which] = radius();
    support(which).touch(slice, which, neighbour, foot_of_spine(which, slice.v, side));
  }
  for (blend_surface_side const which : both_blend_sides) settle_within_ring(slice, which);
}

// From a place on its axis a torus may be equally near all round. A ball that just fills it there comes in along its
// other support, and rests on the part of the torus from which it comes.
void rb_blend_spl_sur::settle_within_ring(v_bl_contacts& slice, blend_surface_side which) const {
  constexpr double near_axis = 1e-3;
  surface const* const geometry = support(which).get_surface();
  surface const* const other = support(which == blend_left ? blend_right : blend_left).get_surface();
  if (!geometry || !other || !SUR_is_torus(*geometry)) return;
  torus const& ring = as<torus>(*geometry);
  double const size = std::abs(ring.minor_radius), reach = size + radius();
  QELposition const& centre = slice.centre();
  QELvector const lifted = centre - ring.centre, arm = lifted - dot(ring.normal, lifted) * QELvector(ring.normal);
  if (arm.len() > near_axis * reach || std::abs(reach - ring.major_radius) > QELresabs) return;

  QELunit_vector const normal = other->find_foot(centre - 0.5 * arm).normal;
  QELvector onward = cross(ring.normal, normal);
  if (onward.len() < QELresnor || std::abs(dot(arm, normal)) > QELresabs) return;
  onward = normalise(onward);
  QELinterval const along = v_range().empty() ? spine_range() : v_range();
  double const step = 0.01 * along.length() * (slice.v < along.mid_pt() ? 1.0 : -1.0);
  if (dot(def_curve().eval_position(slice.v + step) - (centre - arm), onward) < 0.0) onward = -onward;

  QELposition const tube = ring.centre + reach * onward;
  double const share = size / reach;
  slice.contact[which].P = interpolate(share, tube, centre);
  QELpar_pos const uv = ring.param(slice.contact[which].P);
  slice.svec[which].overwrite(uv);
  for (int i = 0; i < slice.level; ++i) slice.contact[which].d[i] = share * slice.spine.d[i];
  if (slice.level > 0) slice.uv_rate[which] = ring.param_dir(slice.contact[which].d[0], uv);
}

bool rb_blend_spl_sur::keeps_contact(v_bl_contacts const& slice) const {
  constexpr double most_off_radius = 0.01;
  return std::ranges::all_of(slice.contact, [&](pt_derivs const& contact) {
    return std::abs(distance(contact.P, slice.centre()) - radius()) <= most_off_radius * radius() + QELresfit;
  });
}

// The normal at a foot is asked for next, so the slice is made with its derivatives at once.
double rb_blend_spl_sur::u_towards(QELposition const& point, double v, double fallback) const {
  return section_at(v, 1).u_towards(point, fallback);
}

// Where a ball is far larger than the strip, the offset supports meet at so small an angle that their rounding turns
// the spine, and at the radius a small turn is a long way.
bool rb_blend_spl_sur::spine_is_vague_at(double v) const {
  constexpr double small_angle = 0.1;  // Balls that matter only below this are not worth a slice.
  double const rounding = std::numeric_limits<double>::epsilon() * radius();
  return rounding > QELresmch * small_angle && rounding > QELresmch * section_at(v, 1).angle();
}

// Whether it lies straight below the point.
bool rb_blend_spl_sur::is_foot_of(QELposition const& point, QELpar_pos const& uv) const {
  QELvector d[derivatives_up_to(1)];
  QELvector const gap = point - evaluate(uv, 1, d);
  double const noise = QELresmch + 4.0 * std::numeric_limits<double>::epsilon() * radius();
  return std::fabs(dot(gap, d[0])) <= noise * d[0].len() && std::fabs(dot(gap, d[1])) <= noise * d[1].len();
}

// The normals of a tube pass through its spine, so only a foot on the edge of the strip needs a search on the surface.
QELpar_pos rb_blend_spl_sur::relax_to_foot(QELposition const& point, QELpar_pos const& guess,
                                           QELpar_box const& bounds) const {
  std::optional<double> known = recent_slice_through(point, guess.v);
  // The plane of a slice also holds points that face another part of the tube, at a fold those all round. They are
  // farther away.
  if (known && distance(point, slice_at(*known, 1).centre()) > radius() + QELresabs) known.reset();
  if (!known && spine_is_vague_at(bounds.v_range().clamp(guess.v))) {
    QELpar_pos const foot = spl_sur::relax_to_foot(point, guess, bounds);
    if (is_foot_of(point, foot)) return foot;
  }
  auto const param_within = [&](QELinterval const& along) {
    // Beyond the strip the spine may rest on what has long ended.
    bool const confined = CUR_is_intcurve(def_curve()) && !def_curve().periodic() && along.finite();
    return confined ? def_curve().subset(along)->foot_param(point, along.clamp(guess.v))
                    : def_curve().param(point, guess.v);
  };
  double v = bounds.v_range().clamp(known ? *known : param_within(bounds.v_range()));
  if (!known && !(spine_range() >> v_range())) v = bounds.v_range().clamp(past_defining_curve(point, v));
  if (QELinterval const strip = v_range(); strip.finite() && !(strip >> v)) {
    // From the very end of the strip, the way may lead far along what the spine does beyond it.
    constexpr double beside = 1e-3;
    QELinterval const around = enlarge_interval(strip, beside * strip.length());
    if ((around >> guess.v) && !(around >> v)) {
      double const near = def_curve().subset(around)->foot_param(point, guess.v);
      auto const off_ball = [&](double at) { return std::abs(distance(point, slice_at(at, 1).centre()) - radius()); };
      if (off_ball(near) < off_ball(v)) v = near;
    }
  }
  QELpar_pos const foot(u_towards(point, v, u_range().clamp(guess.u)), v);
  QELinterval const across = bounds.u_range();
  if (across >> foot.u) return spine_is_vague_at(v) ? spl_sur::relax_to_foot(point, foot, bounds) : bounds.clamp(foot);
  return spl_sur::relax_to_foot(point, bounds.clamp({u_towards(point, v, u_range().mid_pt()), v}), bounds);
}

QELpar_pos rb_blend_spl_sur::estimate_param(QELposition const& point, QELpar_box const& within) const {
  QELinterval const& along = within.v_range();
  double v = reduce_to_range(along, def_curve().natural_period(), def_curve().foot_param(point));
  bool found = along.contains(v, QELresfit);
  if (!found && CUR_is_intcurve(def_curve()) && along.finite()) {
    // The spine may go on far beyond the strip, and come nearer there. At an end of the range the true foot may be
    // elsewhere.
    v = def_curve().subset(along)->foot_param(point);
    found = along.contains(v, -QELresfit);
  }
  if (found) {
    QELpar_pos const foot(u_towards(point, v, within.u_range().mid_pt()), v);
    if (within.u_range().contains(foot.u, near_the_strip)) return within.clamp(foot);
  }
  return spl_sur::estimate_param(point, within);
}

QELvector rb_blend_spl_sur::known_normal(QELpar_pos const& uv) const {
  QELvector d[derivatives_up_to(1)];
  QELposition const point = evaluate(uv, 1, d);
  v_bl_contacts const& slice = slice_at(uv.v, 1);
  QELvector const arm = point - slice.centre();
  return triple_product(d[0], slice.normal, arm) < 0.0 ? -arm : arm;
}

void rb_blend_spl_sur::transform(QELtransf const& transf) {
  blend_spl_sur::transform(transf);
  for (double& offset : offsets_) offset *= transf.scaling();
}

void rb_blend_spl_sur::save_data() const {
  save_blend();
  for (double const offset : offsets_) write_real(offset);
}

use_handle<subtype_object> rb_blend_spl_sur::restore() {
  use_handle<rb_blend_spl_sur> const restored(new rb_blend_spl_sur);
  restored->restore_blend();
  for (double& offset : restored->offsets_) offset = read_real();
  if (restored->radius() == 0.0) restore_failed("a rolling ball has no radius");
  return restored;
}

void rb_blend_spl_sur::debug(char const* leader, FILE* file) const {
  blend_spl_sur::debug(leader, file);
  orvo_fprintf(file, "\n%soffsets %g %g", leader, offsets_[blend_left], offsets_[blend_right]);
}

}  // namespace qel
