/*
 * Works out the spine, springs and surface of a round of constant radius. A request is answered
 * from a zero radius, from stored geometry or from a special closed form if one of these applies;
 * otherwise the two supports are classified by their shapes and signed offsets. Simple pairs are
 * built in steps from spine to springs to surface, and marching takes over where that yields no
 * surface and the pair is worth it. New results go through one closing step that turns the left
 * spring round and stores the geometry on the attribute.
 */
#include "blnd/blend_stage1_geom/src/round_geometry.hpp"

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_stage1_geom/rolling_ball_geometry.hpp"
#include "blnd/blend_stage1_geom/src/analytic_rounds.hpp"
#include "blnd/blend_stage1_geom/src/round_spine.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

// The room is what the offset leaves of the radius, whose sign tells which way the surface curves.
// A radius of 5 with an offset of 3 leaves 2 and is general, an offset of 5 shrinks the tube to
// nothing and is simple, and 6 leaves -1 and is too big. A radius of -5 with an offset of 3 has
// room 8. A radius of zero is general at any offset.
offset_form degenerate_tube(surface const& sf, double offset) {
  double const radius = blend_surface_radius(sf);
  double const room = radius > 0.0 ? radius - offset : offset - radius;
  if (radius == 0.0 || room > QELresabs) return offset_form::general;
  return room > -QELresabs ? offset_form::simple : offset_form::too_big;
}

namespace {

cone const* as_cone(surface const& sf) { return as<cone>(&sf); }
bool is_elliptical(surface const& sf) { return as_cone(sf) && !as_cone(sf)->circular(); }
bool plane_or_sphere(surface const& sf) { return is_plane(&sf) || is_sphere(&sf); }

// A point and the direction of an axis or normal, which for a sphere is zero.
struct axis_line {
  QELposition point;
  QELvector direction;
};

// Surfaces of other kinds get a default axis, so a caller must not draw conclusions from it for
// them. Cylinders are handled as cones.
axis_line axis_of(surface const& sf) {
  if (is_plane(&sf)) return {as<plane>(sf).root_point, as<plane>(sf).normal};
  if (is_cone(&sf)) return {as_cone(sf)->base.centre, as_cone(sf)->base.normal};
  if (is_torus(&sf)) return {as<torus>(sf).centre, as<torus>(sf).normal};
  return is_sphere(&sf) ? axis_line{as<sphere>(sf).centre, {}} : axis_line{};
}

// Elliptical spines are ruled out when the rolling ball replaces the pipe and analytic spines are
// switched off.
bool ellipse_spines_wanted() { return !rb_replace_pipe.on() || bl_analytic_spine.on(); }

// A cylinder lying along the plane passes in either mode. Without ellipses the axis must be square
// to the plane; with them the plane only has to cut the cone in a closed curve. For a sine of 0.5,
// an axis tilted by 45 degrees from the normal gives 0.707 and passes, while 70 degrees gives
// 0.342 and does not.
bool plane_cone_case(plane const& flat, cone const& conic, bool with_ellipses) {
  QELunit_vector const& axis = conic.base.normal;
  if (conic.cylinder() && perpendicular(axis, flat.normal)) return true;
  if (!with_ellipses) return biparallel(axis, flat.normal);
  return std::abs(dot(axis, flat.normal)) > std::abs(conic.sine_angle) + QELresnor;
}

// A plane with a torus: square to its axis, or with an offset that holds its axis.
bool plane_torus_case(axis_line const& flat, double offset, axis_line const& ring) {
  if (biparallel(flat.direction, ring.direction)) return true;
  // A positive offset goes against the normal, so with an offset of 3 the centre of the torus must
  // lie 3 behind the plane for the sum to vanish.
  return perpendicular(flat.direction, ring.direction) &&
         std::abs(offset + dot(ring.point - flat.point, flat.direction)) < QELresnor;
}

// Parallel, or with offsets of one radius whose axes meet.
bool cylinders_case(cone const& left, double left_offset, cone const& right, double right_offset) {
  QELunit_vector const &a = left.base.normal, &b = right.base.normal;
  if (biparallel(a, b)) return true;
  auto const offset_radius = [](cone const& sf, double offset) {
    return sf.base.major_axis_length() - (sf.cosine_angle < 0.0 ? -offset : offset);
  };
  // The last term is the distance between the axes. Parallel axes have returned already, so the
  // cross product has a length to normalise.
  return ellipse_spines_wanted() &&
         std::abs(offset_radius(left, left_offset) - offset_radius(right, right_offset)) < QELresabs &&
         std::abs(dot(left.base.centre - right.base.centre, normalise(cross(a, b)))) <= QELresabs;
}

// The order of the tests matters. Elliptical supports leave early, so the later cases can assume
// circular ones, and pairs of planes and spheres are settled before the exchange. A plane on the
// right is then the only one, so the exchanged call finds it on the left and does not exchange
// again.
bool probably_simple(surface const& left, double left_offset, surface const& right, double right_offset) {
  if (is_spline(&left) || is_spline(&right)) return false;
  axis_line const a = axis_of(left), b = axis_of(right);
  if (is_elliptical(left) || is_elliptical(right)) {
    if (is_cylinder(&left) && is_cylinder(&right)) return is_elliptical(left) && parallel(a.direction, b.direction);
    return (is_cylinder(&left) || is_cylinder(&right)) && (is_plane(&left) || is_plane(&right)) &&
           perpendicular(a.direction, b.direction);
  }
  if (plane_or_sphere(left) && plane_or_sphere(right)) return true;
  if (is_plane(&right)) return probably_simple(right, right_offset, left, left_offset);
  if (is_plane(&left)) {
    return is_cone(&right) ? plane_cone_case(as<plane>(left), *as_cone(right), ellipse_spines_wanted())
                           : plane_torus_case(a, left_offset, b);
  }

  QELvector const apart = a.point - b.point;
  // A sphere has a zero direction, which makes every product with it vanish; what remains is
  // whether its centre lies on the other axis. The third product is needed where both points
  // coincide, since then the first two say nothing about the directions.
  bool const coaxial = cross(apart, a.direction).is_zero() && cross(apart, b.direction).is_zero() &&
                       cross(a.direction, b.direction).is_zero(QELresnor);
  return coaxial || (is_cylinder(&left) && is_cylinder(&right) &&
                     cylinders_case(*as_cone(left), left_offset, *as_cone(right), right_offset));
}

// Limits the circle to the arc between two of its points that passes the reference.
void limit_spring(point_cur& spring, QELposition const& first, QELposition const& second,
                  QELposition const& reference) {
  curve& circle = *spring.cur();
  double const middle = circle.param(reference);
  QELinterval const range(circle.param(first, middle), circle.param(second, middle));
  circle.limit(range);
  spring.set_range(range);
}

ellipse* circle_of(point_cur const& spring) {
  auto* ring = spring.is_curve() ? as<ellipse>(spring.cur()) : nullptr;
  return ring && ring->circular() ? ring : nullptr;
}

// A ball that turns in place on the axis of both supports has its springs begin where these do. But a section must have
// one angle on both.
void align_sphere_springs(ffblend_geom const& geom, ENTITY const* owner) {
  // The supports share an axis, so the part of the vector to the edge that is square to it is the
  // same for both circles, and they begin at one angle. An edge that closes on itself is left
  // alone, as are circles that already agree.
  ellipse *const left = circle_of(geom.left_spring), *const right = circle_of(geom.right_spring);
  EDGE const* const edge = entity_cast<EDGE>(owner);
  if (!is_sphere(geom.blend_surf.get()) || !left || !right || !edge || edge->start() == edge->end()) return;
  if (!same_vector(left->normal, right->normal) || !cross(left->centre - right->centre, left->normal).is_zero() ||
      same_vector(normalise(left->major_axis), normalise(right->major_axis)))
    return;
  for (ellipse* ring : {left, right}) {
    // With the axis along z and the middle of the edge at (3, 4, 7), a circle of radius 10 gets
    // the major axis (6, 8, 0).
    QELunit_vector const to_edge = normalise(perpendicular_part(edge->mid_pos() - ring->centre, ring->normal));
    *ring = ellipse(ring->centre, ring->normal, ring->major_axis_length() * to_edge);
  }
}

// The springs of a ball caught between two tubes are great circles, of which only the arcs by the edge are wanted.
void limit_sphere_springs(ffblend_geom& geom, ENTITY const* owner) {
  // Two different great circles of a sphere cross at two opposite points, and these bound both
  // arcs. The middle of the edge, or the vertex, picks the arc to keep.
  ellipse *left = circle_of(geom.left_spring), *right = circle_of(geom.right_spring);
  if (!is_sphere(geom.blend_surf.get()) || !left || !right || (!is_EDGE(owner) && !is_VERTEX(owner))) return;
  if (std::abs(left->major_axis_length() - right->major_axis_length()) > QELresabs) return;

  QELposition const reference =
      is_EDGE(owner) ? static_cast<EDGE const*>(owner)->mid_pos() : static_cast<VERTEX const*>(owner)->position();
  // Old limits could hide one of the crossings, so both circles are made whole before they are
  // intersected.
  left->unlimit();
  right->unlimit();
  curve_surf_list const hits = int_cur_sur(*left, plane(right->centre, right->normal));
  if (records_of(hits).size() != 2) return;
  for (blend_side const side : {left_side, right_side})
    limit_spring(geom.spring(side), hits->int_point, hits->next->int_point, reference);
}

// One request for the geometry of a round that is not zero.
class round_request {
 public:
  round_request(ATTRIB_CONST_ROUND& round, bool open_at_start, bool open_at_end, segend* start, segend* end,
                opt_ref<QELbox const> region)
      : round_(round),
        open_at_start_(open_at_start),
        open_at_end_(open_at_end),
        start_(start),
        end_(end),
        region_(region) {}

  offset_form form() const {
    auto const offset = [&](blend_side side) {
      // The surfaces are taken without the sense of their faces, so a reversed face changes the
      // sign. A convex round of radius 2 with its right face reversed has the offsets 2 and -2.
      return round_.side_face(side)->sense() == REVERSED ? -depth() : depth();
    };
    return simple_intersection(*round_.left_tw_surf(), offset(left_side), *round_.right_tw_surf(), offset(right_side));
  }

  // A general pair goes straight to marching. The result can be null or lack a surface when the
  // closed forms give none and marching would not help.
  ffblend_geom_ptr build(bool simple) const {
    ffblend_geom_ptr seed, found;
    if (simple) seed = round_.find_ffblend_spine(open_at_start_, open_at_end_, start_, end_, region_);
    // An interpolated spine is no closed form. Dropping it here lets the marching below run, and
    // also keeps it from being handed on as a seed.
    if (seed && seed->spine.is_curve() && is_intcurve(seed->spine.cur())) seed = nullptr;
    if (seed && seed->spine.kind() != pc_unset) found = complete(seed.get());
    if ((found && found->blend_surf) || !worth_marching()) return found;

    if (!rb_replace_pipe.on())
      return round_.march_ffround_geometry(open_at_start_, open_at_end_, start_, end_, nullptr);
    return make_rb_blend_geom(&round_, bl_analytic_spine.on() ? seed.get() : nullptr, open_at_start_, open_at_end_,
                              start_, end_);
  }

  void trace() const {
    QEL_TRACE_ITEMS(blending_module_header, 30,
                    "\n\nATTRIB_CONST_ROUND::find_ffblend_geometry:", "\n\trecomputing blend geometry",
                    "\n\tradius=", round_.radius(), " open_at_start ", open_at_start_, " open_at_end ", open_at_end_,
                    "\n\tleft_face ", round_.left_face(), "  right_face ", round_.right_face(), "  owner ",
                    round_.owner(), "\n\tdef_plane ", round_.def_plane(), "\n\tstart_segend is ", or_null(start_),
                    "\n\tend_segend is ", or_null(end_), "\n\tregion: ", region_ ? "" : "not given");
    if (region_) QEL_TRACE_ITEMS(blending_module_header, 30, *region_);
  }

 private:
  // A convex round counts as positive and a concave one as negative: radius 2 gives 2 or -2.
  double depth() const { return round_.convex() ? round_.radius() : -round_.radius(); }

  ffblend_geom_ptr complete(ffblend_geom* spine) const {
    ffblend_geom_ptr geom =
        round_.find_ffblend_spring_curves(spine, open_at_start_, open_at_end_, start_, end_, region_);
    geom = round_.find_ffblend_surface(geom.get());
    // The two adjustments serve different balls: the first wants circles about one axis, the
    // second circles that cross at two points. Each returns without effect on the shape of the
    // other's springs.
    if (geom && uses_proto_faces()) {
      align_sphere_springs(*geom, round_.owner());
      limit_sphere_springs(*geom, round_.owner());
    }
    return geom;
  }

  // Not where the closed forms are all that there is.
  bool worth_marching() const {
    std::unique_ptr<surface> first = oriented_support(&round_, left_side),
                             second = oriented_support(&round_, right_side);
    if (plane_or_sphere(*first) && plane_or_sphere(*second)) return false;
    // Brings a lone plane to the front, so that one test covers both orders of plane and cone. A
    // circular cone square to the plane is fully covered by closed forms; an elliptical or tilted
    // one is marched.
    if (is_plane(second.get())) std::swap(first, second);
    if (is_plane(first.get()) && is_cone(second.get())) {
      return is_elliptical(*second) || !biparallel(axis_of(*first).direction, axis_of(*second).direction);
    }
    // A tube that the offset uses up, or that is too small for it, leaves nothing to march along.
    return degenerate_tube(*first, depth()) == offset_form::general &&
           degenerate_tube(*second, depth()) == offset_form::general;
  }

  ATTRIB_CONST_ROUND& round_;
  bool open_at_start_;
  bool open_at_end_;
  segend* start_;
  segend* end_;
  opt_ref<QELbox const> region_;
};

// No surface: the springs are the points of the edge where its setbacks end, the start's on the left.
ffblend_geom_ptr zero_round(ATTRIB_CONST_ROUND const& round) {
  ffblend_geom_ptr const geom = round.cached_geom() ? round.cached_geom() : make_handle<ffblend_geom>();
  geom->blend_surf.reset();
  EDGE const* edge = round.blended_edge();
  for (blend_end const end : {at_start, at_end}) {
    if (!edge || !edge->geometry() || round.setback_at(end) < 0.0) continue;
    double const t = end_of_setback(edge, end, round.setback_at(end));
    QEL_TRACE(blending_module_header, 30, "\n\tnew %s param %g", end == at_start ? "start" : "end", t);
    geom->spring(end == at_start ? left_side : right_side) = point_cur(edge_param_pos(edge, t), t);
  }
  QEL_TRACE(blending_module_header, 30, "\nround with zero radius: no surface made");
  return geom;
}

void write_for_inspection(ffblend_geom const* geom) {
  if (!geom) {
    orvo_printf("write_approx: result is NULL\n");
    return;
  }
  write_approx_geometry(geom->blend_surf.get());
  write_approx_geometry(geom->spine.cur());
}

}  // namespace

// A tube that the offset shrinks to nothing settles the matter before the pair of shapes is
// compared, and the right support is asked only when the left one is general.
offset_form simple_intersection(surface const& left, double left_offset, surface const& right, double right_offset) {
  QEL_TRACE_ITEMS(blending_module_header, 40, "\nTest for simple_intersection: radii ", left_offset, " ", right_offset,
                  "\n\tsurf1 is ", left, "\n\tsurf2 is ", right);
  offset_form tube = degenerate_tube(left, left_offset);
  if (tube == offset_form::general) tube = degenerate_tube(right, right_offset);
  if (tube != offset_form::general) {
    QEL_TRACE(
        blending_module_header, 40,
        tube == offset_form::simple ? "\nresult is definitely simple: degenerate tube" : "\nresult is: BLEND-TOO-BIG");
    return tube;
  }
  bool const simple = probably_simple(left, left_offset, right, right_offset);
  QEL_TRACE(blending_module_header, 40, "\nresult is %s simple", simple ? "probably" : "definitely not");
  return simple ? offset_form::simple : offset_form::general;
}

// The open flags, sections, region and tolerance count only when geometry is computed. Once it is
// stored, a round that is not zero returns it whatever the arguments are.
ffblend_geom_ptr ATTRIB_CONST_ROUND::find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start,
                                                           segend* end, opt_ref<QELbox const> region,
                                                           opt_ref<double> tolerance) {
  // The left spring must be turned round once for each geometry, which is why stored geometry is
  // returned without passing here again. A null result is not stored, so the next request computes
  // afresh.
  auto const finish = [&](ffblend_geom_ptr const& geom) {
    if (geom) {
      geom->left_spring.negate();
      set_cached_geom(geom.get());
    }
    QEL_TRACE_ITEMS(blending_module_header, 20, "\nspring curves and surface for const round: ", [&](FILE* file) {
      geom ? geom->debug(file) : debug_item(file, "none");
    });
    return geom;
  };

  QEL_TRACE(blending_module_header, 30, "\n\nATTRIB_CONST_ROUND::find_ffblend_geometry:");
  // Has to precede the test for stored geometry, because zero rounds may be made anew at each
  // request.
  if (is_zero() && (!cached_geom() || zero_rounds_are_made_at_each_request())) return finish(zero_round(*this));
  if (cached_geom()) {
    QEL_TRACE_ITEMS(blending_module_header, 30, "\n\treturning already-stored geometry", *cached_geom());
    return cached_geom();
  }

  round_request const request(*this, open_at_start, open_at_end, start, end, region);
  request.trace();
  if (simple_rounds_have_closed_forms()) {
    ffblend_geom_ptr const direct =
        find_ffblend_geometry_special_case(*this, open_at_start, open_at_end, start, end, region, tolerance);
    if (direct) return finish(direct);
  }
  // Classifying the supports reads both side faces, so this test must come first.
  if (!round_is_set(*this)) {
    set_error_mess(BL_FACES_NOT_SET);
    return nullptr;
  }

  offset_form const form = request.form();
  if (form == offset_form::too_big) {
    set_error_mess(BL_BLEND_TOO_BIG);
    // Storing a geometry marked as impossible spares later requests the same work. They receive it
    // from the store, and the error is set just on the call that finds it.
    ffblend_geom_ptr const impossible = make_handle<ffblend_geom>();
    impossible->declare_impossible();
    set_cached_geom(impossible.get());
    return impossible;
  }
  ffblend_geom_ptr const geom = request.build(form == offset_form::simple);
  if (output_tvk_vr_blend_geom.on()) write_for_inspection(geom.get());
  return finish(geom);
}

}  // namespace qel
