/*
 * Joins two end points by a curve lying on a surface, starting and finishing in given directions
 * where there are any. simple_curve_finder looks for a line, circle, ellipse or, on a plane, a
 * spline. Both public functions go through simple_curve_on_surface, which adds the cross surface
 * and, on a cone, a parameter curve. A null from the finder means no simple curve fits;
 * make_curve_on_surface then falls back on make_par_int_curve, while make_simple_spring_curve
 * returns the empty result.
 */
#include "blnd/blend_stage1_geom/curves_on_surfaces.hpp"

#include <optional>

#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

using curve_ptr = std::unique_ptr<curve>;

class simple_curve_finder {
 public:
  // The chord and middle are computed from a_ and b_, so those members must stay declared ahead of
  // them. The ends and the surface are held by reference and must outlive the finder.
  simple_curve_finder(curve_ends const& ends, surface const& sf, bl_param_info u_info, bl_param_info v_info,
                      bool beside_patch = false)
      : ends_(ends),
        a_(ends.pos_a),
        b_(ends.pos_b),
        chord_(b_ - a_),
        middle_(interpolate(0.5, a_, b_)),
        sf_(sf),
        info_{u_info, v_info},
        beside_patch_(beside_patch) {}

  curve_ptr find() const {
    if (is_plane(&sf_)) return on_plane(as<plane>(sf_));
    if (is_cone(&sf_)) return on_cone(as<cone>(sf_));
    if (is_sphere(&sf_)) return on_sphere(as<sphere>(sf_));
    return is_torus(&sf_) ? on_torus(as<torus>(sf_)) : nullptr;
  }

 private:
  bool directions_in_plane(QELunit_vector const& normal, double angle) const {
    return std::abs(dot(ends_.dir_a, normal)) < angle && std::abs(dot(ends_.dir_b, normal)) < angle;
  }

  // Positive when the arc wanted runs anticlockwise. `parameter` is that of the surface which runs along the ring.
  double turning(ellipse const& ring, std::optional<int> parameter) const {
    auto const about = [&](QELposition const& at, QELvector const& way) {
      return triple_product(at - ring.centre, way, ring.normal);
    };
    bl_param_info const info = parameter ? info_[*parameter] : bl_param_by_dirs;
    // A demanded sense of the surface parameter overrides the end directions: its derivative at
    // the first end shows which way round the ring it grows.
    if (info == bl_param_increasing || info == bl_param_decreasing) {
      double const increasing = about(a_, sf_.eval_derivs(sf_.param(a_), 1).d[*parameter]);
      return info == bl_param_increasing ? increasing : -increasing;
    }
    double const directed = ends_.dir_a.len_sq() > 0.0 ? about(a_, ends_.dir_a) : about(b_, ends_.dir_b);
    // The chord decides when directions are absent or give zero, and it picks the shorter way
    // round. With the first end at 0 degrees and the second at 270 it gives a negative value, so
    // arc_of reverses the ring and the arc spans 90 degrees.
    return info == bl_param_by_dirs && directed != 0.0 ? directed : about(a_, chord_);
  }

  // A circle gets its seam opposite the arc.
  curve_ptr arc_of(ellipse ring, std::optional<int> parameter = std::nullopt) const {
    if (turning(ring, parameter) < 0.0) ring.negate();
    // Once the ring turns the right way, chord cross normal points at the middle of the arc. A
    // quarter circle therefore runs from -45 to 45 degrees and does not cross the seam. An ellipse
    // cannot be turned like this without changing its shape.
    if (ring.circular()) ring.major_axis = ring.major_axis_length() * normalise(cross(chord_, ring.normal));
    // The range must increase, so a start beyond the end is moved back by a full turn: 5 to 1
    // becomes about -1.28 to 1.
    double const from = ring.param(a_), to = ring.param(b_);
    return ring.subset({from > to ? from - QEL_TWO_PI : from, to});
  }

  // Only the second end sets the radius, so the caller must pass a centre equally far from both
  // ends, in their plane across the normal.
  ellipse circle_about(QELposition const& centre, QELvector const& normal) const {
    return {centre, normal, b_ - centre};
  }

  // Of the ellipse that an arc between like ends becomes when the corner of its tangents is moved to where these meet.
  // Close to that corner it would bend sharply, and so goes over into a plain cubic.
  curve_ptr drawn_out_arc(QELunit_vector const& leaving, QELunit_vector const& arriving, double to_corner,
                          double from_corner, plane const& flat) const {
    // For unit directions, half the length of their sum is the cosine of half the angle between
    // them, and half that of their difference is the sine. The sine is not zero here, since
    // on_plane has already turned away parallel directions.
    double const cosine = 0.5 * (leaving + arriving).len(),
                 sine = 0.5 * (leaving - arriving).len();                                  // of half the turn
    double const third = chord_.len() / 3.0, share = 4.0 / 3.0 * cosine / (1.0 + cosine);  // of a cubic next to an arc
    // The share is the part of a tangent's length that a cubic needs as its handle to follow an
    // arc, 0.5523 for a quarter circle. Evenness compares the shorter such handle with a third of
    // the chord. At 1 the cubic's handles match those of the arc, so the change from one shape to
    // the other is gradual, and towards 0 they tend to a third of the chord.
    double const evenness = share * std::min(to_corner, from_corner) / third;
    if (evenness < 1.0) {
      auto const reach = [&](double way) { return interpolate(evenness, third, share * way); };
      std::array const points{a_, a_ + reach(to_corner) * leaving, b_ - reach(from_corner) * arriving, b_};
      constexpr double knots[] = {0.0, 0.0, 0.0, 1.0, 1.0, 1.0};
      return std::make_unique<intcurve>(bs3_curve_from_ctrlpts(3, false, false, points, {}, knots), 0.0, flat);
    }
    // On a circle of radius r and half turn h, the corner is r sin² h / cos h from the chord's
    // middle and r / cos h from the centre, hence the division. Then a and b both have length r;
    // for uneven tangents they are conjugate half diameters of the ellipse.
    QELvector const out = (a_ + to_corner * leaving - middle_) / (sine * sine);  // from the centre to the corner
    QELvector const a = cosine * out, b = 0.5 / sine * chord_;
    double const turn = 0.5 * std::atan2(2.0 * dot(a, b), a.len_sq() - b.len_sq());
    QELvector const major = std::cos(turn) * a + std::sin(turn) * b, normal = cross(a, b);
    // The cross product of conjugate half diameters equals the product of the principal ones, so
    // dividing it by the major length squared gives the radius ratio.
    return arc_of(ellipse(middle_ - cosine * a, normal, major, normal.len() / major.len_sq()));
  }

  curve_ptr on_plane(plane const& flat) const {
    QEL_TRACE(blend1_module_header, 40, "\n\tsurf is plane");
    if (!ends_.directed()) return std::make_unique<straight>(middle_, chord_);
    QELunit_vector const leaving = normalise(ends_.dir_a), arriving = normalise(ends_.dir_b);
    QELvector const side_a = cross(leaving, flat.normal), side_b = cross(arriving, flat.normal);
    // Each product measures how far one end lies from the tangent line at the other. When both are
    // negligible, a straight line meets both directions.
    if (std::abs(dot(side_a, chord_)) < QELresabs && std::abs(dot(side_b, chord_)) < QELresabs) {
      return std::make_unique<straight>(middle_, leaving);
    }

    bs3_curve_ptr shape;
    // Multiplying by the chord turns the angle between the directions into a length that can be
    // held against QELresabs. Without this test nearly parallel lines would go to the
    // intersections below.
    if (std::abs(triple_product(leaving, arriving, flat.normal)) * chord_.len() >= QELresabs) {
      double s = 0.0, t = 0.0;
      int_2_lines_3d(a_, side_a, b_, side_b, s, t);
      // The lines square to the two tangents meet at the centre of a circle that fits both,
      // provided the distances agree in sign as well as size.
      if (std::abs(s) > QELresabs && std::abs(s - t) < QELresabs)
        return arc_of(circle_about(a_ + s * side_a, flat.normal));

      constexpr double parabola = 0.5;
      double const clearance = 10.0 * QELresabs;
      int_2_lines_3d(a_, leaving, b_, arriving, s, t);
      QEL_TRACE(blend1_module_header, 40, "\n\tpar_a %.10g par_b %.10g", s, t);
      // The corner must lie ahead of the first end and behind the second, with some clearance;
      // otherwise a conic would have to double back, and the cubic below is used.
      if (s >= clearance && t <= -clearance) {
        QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tpos_t ", a_ + s * leaving);
        if (beside_patch_ && unlike_ends_are_joined_by_ellipses()) return drawn_out_arc(leaving, arriving, s, -t, flat);
        shape = bs3_curve_make_rho_conic(a_, a_ + s * leaving, b_, parabola);
      }
    }
    if (!shape) shape = bs3_curve_interp(std::array{a_, b_}, leaving, arriving);
    // Both kinds of spline are brought to the range 0 to 1, so callers see the same parameters
    // whichever was built.
    bs3_curve_reparam(0.0, 1.0, shape.get());
    return std::make_unique<intcurve>(std::move(shape), 0.0, flat);
  }

  curve_ptr on_cone(cone const& conic) const {
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tsurf is cone", conic, "\n");
    ellipse const& base = conic.base;
    // Ends at one height, with directions square to the axis, lie on a cross-section. Absent
    // directions are zero vectors and pass this test.
    if (std::abs(dot(chord_, base.normal)) < QELresabs && directions_in_plane(base.normal, QELresnor)) {
      QELposition const centre = proj_pt_to_line(middle_, base.centre, base.normal);
      // Evaluating the cone at param_off, with the height of the first end, gives the major axis
      // at the section's own size.
      QELvector const major = conic.eval_position({conic.param(a_).u, base.param_off}) - centre;
      return arc_of(ellipse(centre, base.normal, major, base.radius_ratio), v_direction);
    }
    auto const along_chord = [&](QELvector const& way) { return cross(normalise(chord_), way).len() < QELresnor; };
    // Both ends share a generator if the second end's u combined with the first end's v gives back
    // the second end.
    bool const one_generator = conic.eval_position({conic.param(b_).u, conic.param(a_).v}) == b_;
    if (!one_generator || !along_chord(ends_.dir_a) || !along_chord(ends_.dir_b)) return nullptr;
    // The line is based at the middle of the chord, so a chord of 6 takes the range -3 to 3.
    return straight(middle_, chord_).subset({-0.5 * chord_.len(), 0.5 * chord_.len()});
  }

  curve_ptr on_sphere(sphere const& ball) const {
    QELvector normal = cross(a_ - ball.centre, b_ - ball.centre);
    if (ends_.directed()) {
      // Each cross product is the normal of the great circle leaving that end in its direction. If
      // the two agree, one great circle serves both ends and their sum averages out the rounding;
      // if not, only a smaller circle is possible.
      QELunit_vector const at_a = normalise(cross(a_ - ball.centre, ends_.dir_a));
      QELunit_vector const at_b = normalise(cross(b_ - ball.centre, ends_.dir_b));
      if (!parallel(at_a, at_b, QELresabs / std::abs(ball.radius))) return small_circle(ball);
      normal = at_a + at_b;
    } else if (normal.is_zero(QELresabs * std::abs(ball.radius))) {
      // The ends are opposite each other, or nearly so, and no single great circle is singled out;
      // one through both is picked arbitrarily.
      normal = any_perpendicular(chord_);
    }
    QEL_TRACE(blend1_module_header, 30, "\n\tUse a great circle");
    // Only round the equator does v run along the circle, so elsewhere a demanded sense of v is
    // not passed on.
    return arc_of(circle_about(ball.centre, normal),
                  biparallel(normal, ball.pole_dir) ? std::optional(v_direction) : std::nullopt);
  }

  curve_ptr small_circle(sphere const& ball) const {
    QELunit_vector const normal = normalise(cross(ends_.dir_a, chord_));
    // The plane is fixed by the chord and the first direction, so the second must lie in it too. A
    // first direction along the chord fixes no plane.
    if (normal.is_zero() || std::abs(dot(ends_.dir_b, normal)) * chord_.len() >= QELresabs) return nullptr;
    QEL_TRACE(blend1_module_header, 30, "\n\tUse a non great circle");
    return arc_of(circle_about(proj_pt_to_line(middle_, ball.centre, normal), normal));
  }

  curve_ptr on_torus(torus const& ring) const {
    QELvector const to_a = a_ - ring.centre, to_b = b_ - ring.centre;
    double const angle = QELresabs / std::max(std::abs(ring.major_radius), std::abs(ring.minor_radius));
    // Equal height and equal distance from the centre together mean equal distance from the axis,
    // so one circle about the axis passes through both ends.
    bool const level = std::abs(dot(chord_, ring.normal)) < QELresabs && std::abs(to_a.len() - to_b.len()) < QELresabs;
    if (level && directions_in_plane(ring.normal, angle) && std::abs(dot(ends_.dir_a, to_a)) < QELresabs &&
        std::abs(dot(ends_.dir_b, to_b)) < QELresabs) {
      QEL_TRACE(blend1_module_header, 30, "\n\tMake a longitudinal circle");
      return arc_of(circle_about(proj_pt_to_line(a_, ring.centre, ring.normal), ring.normal), v_direction);
    }

    QELunit_vector const radial = normalise(perpendicular_part(middle_ - ring.centre, ring.normal));
    QELunit_vector const normal = normalise(cross(radial, ring.normal));
    // A plane through the axis cuts the tube in two circles, and the positive products make sure
    // both ends are on the same one.
    bool const one_meridian =
        std::abs(dot(chord_, normal)) < QELresabs && dot(to_a, radial) > 0.0 && dot(to_b, radial) > 0.0;
    if (!one_meridian || !directions_in_plane(normal, angle)) return nullptr;
    QEL_TRACE(blend1_module_header, 30, "\n\tMake a latitudinal circle");
    return arc_of(circle_about(ring.centre + ring.major_radius * radial, normal), u_direction);
  }

  curve_ends const& ends_;
  QELposition a_;
  QELposition b_;
  QELvector chord_;
  QELposition middle_;
  surface const& sf_;
  bl_param_info info_[2];
  bool beside_patch_;
};

curve_on_surface simple_curve_on_surface(simple_curve_finder const& finder, surface const& sf) {
  curve_on_surface made;
  made.cur = finder.find();
  if (!made) return made;
  made.aux_surf = cross_surface(*made.cur, sf);
  if (is_cone(&sf)) made.pcur = std::make_unique<pcurve>(*made.cur, sf, QELresfit);
  return made;
}

}  // namespace

curve_on_surface make_simple_spring_curve(curve_ends const& ends, surface const& sf) {
  return simple_curve_on_surface({ends, sf, bl_param_by_dirs, bl_param_by_dirs, true}, sf);
}

curve_on_surface make_curve_on_surface(curve_ends const& ends, surface const& sf, bl_param_info u_info,
                                       bl_param_info v_info) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmake_curve_on_surface called for", "\n\tpos_a ", ends.pos_a,
                  "\n\tpos_b ", ends.pos_b, "\n\tdir_a ", ends.dir_a, "\n\tdir_b ", ends.dir_b, "\n\tpp_a_guess ",
                  or_null(ends.pp_a_guess), "\n\tpp_b_guess ", or_null(ends.pp_b_guess));
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\t on surface\n\t", sf);
  // Coincident ends leave a zero chord, which has no direction to build on.
  if (ends.pos_a == ends.pos_b) return {};

  curve_on_surface made = simple_curve_on_surface({ends, sf, u_info, v_info}, sf);
  if (!made) made = make_par_int_curve(ends, sf, u_info, v_info);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\ncurve_on_surf made is ", *made.cur, "\n\taux_surf is\n",
                  or_null(made.aux_surf), "\n\tpcur_made\n", or_null(made.pcur));
  return made;
}

}  // namespace qel
