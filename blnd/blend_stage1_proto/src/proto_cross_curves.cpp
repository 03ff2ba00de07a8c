/*
 * Gives cross edges of a proto blend face their curves, and joins separate boundary loops of such
 * a face by a prop, an extra edge from one spring to the other. For a curve, the contacts on the
 * coedge's segment attribute go to a builder that yields centre, direction, curve and parameter
 * curve, and the results are stored on the edge, its coedges and the segments. For a prop, the
 * contacts of each spring are turned into parameter intervals inside or outside the faces, and the
 * middle of the longest overlap is proposed as its place. The prop then splits the face there and
 * may get a curve in the same way.
 */
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"

#include <cmath>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_face_splitting.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The section of a blend from one contact to the other.
class cross_section_builder {
 public:
  // The section runs from the segment's start contact to its end contact, and both must outlive
  // the builder, which keeps only pointers and references.
  cross_section_builder(ATT_BL_SEG const* segment, surface const& blend_surface, bl_point_curve const* spine,
                        int blend_type)
      : from_(segment->start()),
        to_(segment->end()),
        surface_(blend_surface),
        spine_(spine),
        type_(blend_type),
        concave_(segment->convexity() == bl_concave),
        ruled_(blend_type == bl_type_chamfer && SUR_is_spline(blend_surface) &&
               !SUR_is_parametric_blend(blend_surface)),
        from_far_side_(on_left(from_) == blend_surface.left_handed_uv()),
        centre_(from_->spine_P(blend_surface, spine)) {}

  QELposition const& centre() const { return centre_; }

  // Normal to the plane of the section, or for a ruled chamfer with a spine the tangent of the
  // spine, reversed if the section starts on the left.
  QELunit_vector direction() const {
    if (ruled_ && spine_) {
      QELunit_vector const tangent = spine_->eval_tangent(from_->param());
      return on_left(from_) ? -tangent : tangent;
    }
    // Vanishes if the centre is in line with both contacts; make_cross_curve raises an error on a
    // zero direction.
    QELunit_vector const normal = normalise((to_->point() - centre_) * (from_->point() - centre_));
    return concave_ ? -normal : normal;
  }

  std::unique_ptr<curve> make_curve(QELunit_vector const& direction) const {
    bool const tapered = SUR_is_cone(surface_) && !is_cylinder(&surface_) && type_ != bl_type_chamfer;
    // If the contact that matches the start on the other support is not the end contact, the
    // section is not at one place along the spine and must run obliquely.
    blend_int const* match = find_matching_blend_int(from_, to_->support(), spine_);
    if (tapered || (match && *match != *to_)) return oblique_curve();

    QELposition const& start = from_->point();
    // A variable radius may happen to be the same all along.
    if (type_ == bl_type_round || (type_ == bl_type_other && is_cylinder(&surface_))) {
      // The sign undoes the one in direction(), so the arc turns from start to end for either
      // convexity. With the centre at the origin, start (1,0,0) and end (0,1,0), the product in
      // direction() is (0,0,-1); the axis here is (0,0,1) both times, which turns the start
      // towards the end.
      return std::make_unique<ellipse>(centre_, concave_ ? direction : -direction, start - centre_);
    }
    if (type_ == bl_type_chamfer) return std::make_unique<straight>(start, to_->point() - start);
    std::unique_ptr<curve> line = surface_.u_param_line(from_->param());
    if (!line) sys_error(BL_BLEND_TOO_BIG);
    // The parameter line runs from u = 0 to u = 1, so it is turned round if the section starts at
    // u = 1.
    if (from_far_side_) line->negate();
    return line;
  }

  // The range is that of the coedge, so that the line in the parameter plane keeps pace with the
  // edge's curve.
  pcurve make_pcurve(QELinterval const& range) const {
    QELpar_pos start = nominal_uv(at_start, from_->param()), end = nominal_uv(at_end, to_->param());
    if (ruled_) {
      // A ruled surface runs along the blend in u, and need not keep the parameter of the springs.
      start = surface_.param(from_->point(), QELpar_pos(start.v, 1.0 - start.u));
      end = surface_.param(to_->point(), QELpar_pos(end.v, 1.0 - end.u));
    } else {
      // Both ends take the v of the start contact, which makes this a line of constant v across
      // the surface.
      start.v = end.v = within_surface(from_->param());
    }
    return pcurve(bs2_curve_make_line(start, end, range), 0.0, surface_);
  }

 private:
  // The two ends get opposite values of u: 1 at the start and 0 at the end if the section starts
  // on the far side, otherwise 0 and 1.
  QELpar_pos nominal_uv(blend_end end, double t) const { return {(end == at_start) == from_far_side_ ? 1.0 : 0.0, t}; }

  // The surface may cover less than its periodic spine, and another turn of it.
  double within_surface(double v) const {
    auto const* rolled = spl_sur_of<rb_blend_spl_sur>(surface_);
    if (!rolled || rolled->v_closure() == PERIODIC) return v;
    // With a period of 10 and a surface that covers v from 12 to 18, a spine parameter of 3
    // becomes 13.
    return reduce_to_range(surface_.param_range_v(), rolled->def_curve().param_period(), v);
  }

  // Straight in the parameters of the surface.
  std::unique_ptr<curve> oblique_curve() const {
    if (SUR_is_plane(surface_)) return std::make_unique<straight>(from_->point(), to_->point() - from_->point());
    QELpar_pos start = spine_ ? surface_.param(from_->point()) : nominal_uv(at_start, from_->param());
    QELpar_pos const end = spine_ ? surface_.param(to_->point()) : nominal_uv(at_end, to_->param());
    for (int direction : {u_direction, v_direction}) {
      // Without this the line could go the long way round a periodic surface. With a period of 2
      // pi, a start at 6.2 and an end at 0.1, the start moves to about -0.083.
      start[direction] = nearest_periodic(start[direction], surface_.period(direction), end[direction]);
    }
    return std::make_unique<intcurve>(intcurve(new par_int_cur(surface_, bs2_curve_make_line(start, end))));
  }

  blend_int* from_;
  blend_int* to_;
  surface const& surface_;
  bl_point_curve const* spine_;
  int type_;
  bool concave_;
  bool ruled_;
  bool from_far_side_;  // The section starts on the spring at u = 1.
  QELposition centre_;
};

// Expects a curve that runs along the coedge. The edge is made to run forward along its curve, so
// for a reversed coedge the curve passed in is itself negated first.
void set_edge_curve(COEDGE* coedge, curve& along_coedge) {
  if (coedge->sense() == REVERSED) along_coedge.negate();
  EDGE* edge = coedge->edge();
  edge->set_sense(FORWARD);
  edge->set_geometry(make_curve(along_coedge));
  // The other curves may extend past the edge, so they are cut to its range, which can be read
  // only once the edge has its geometry.
  if (!CUR_is_intcurve(along_coedge)) edge->geometry()->equation_for_update().limit(edge->param_range());
  edge->set_convexity(edge_cvty_tangent);
}

// Prefers a parameter curve that the edge's own curve already carries, so that the two cannot
// differ, and builds a line only when there is none. The partner gets the same one reversed.
void set_pcurves(COEDGE* coedge, COEDGE* partner, cross_section_builder const& section) {
  CURVE* geometry = coedge->edge()->geometry();
  for (int index : {1, 2}) {
    if (!geometry->equation().has_pcur(index)) continue;
    coedge->set_geometry(new PCURVE(geometry, index, coedge->sense()));
    if (partner) partner->set_geometry(new PCURVE(geometry, index, !coedge->sense()));
    return;
  }
  pcurve const line = section.make_pcurve(coedge->param_range());
  coedge->set_geometry(new PCURVE(line));
  if (partner) partner->set_geometry(new PCURVE(-line));
}

// The spring meets a boundary with the inside of the face on both sides. Such a contact ends one
// inside stretch and starts the next.
bool crosses_inside(blend_int const* contact) {
  return contact->global_before() == bl_cont_in && contact->global_after() == bl_cont_in && contact->boundary();
}

bool starts_stretch(blend_int const* contact, bool inside) {
  bool const out_after = contact->global_after() == bl_cont_out;
  if (!inside) return out_after && contact->boundary();
  return (contact->global_before() == bl_cont_out && !out_after) || crosses_inside(contact);
}

bool ends_stretch(blend_int const* contact, bool inside) {
  if (!inside) return contact->boundary();
  return (contact->global_before() != bl_cont_out && contact->global_after() == bl_cont_out) || crosses_inside(contact);
}

// On a spring that does not go round, the stretch ends with it at the latest.
blend_int const* end_of_stretch(blend_int const* start, bool inside, std::size_t limit) {
  blend_int const* contact = start;
  while (limit-- > 0 && contact->next_int()) {
    contact = contact->next_int();
    if (ends_stretch(contact, inside) || *contact == *start) break;
  }
  return contact;
}

// The whole periods that bring a value up to the range and then, if that was too far, down to it.
double shift_into(QELinterval const& range, double period, double value) {
  if (period <= 0.0 || !range.finite() || range.empty()) return 0.0;
  double shift = period * std::max(0.0, std::ceil((range.start_pt() - value) / period));
  shift -= period * std::max(0.0, std::ceil((value + shift - range.end_pt()) / period));
  return shift;
}

}  // namespace

void make_cross_curve(COEDGE* coedge, COEDGE* partner, surface const& blend_surface, bl_point_curve const* spine,
                      int blend_type) {
  ATT_BL_SEG* segment = find_seg_attrib(coedge);
  if (!segment) sys_error(BL_BLEND_TOO_BIG);
  cross_section_builder const section(segment, blend_surface, spine, blend_type);
  QELunit_vector const direction = section.direction();
  if (direction.is_zero()) sys_error(BL_BLEND_TOO_BIG);

  // The curve must be in place before the parameter curves, which depend on the edge's geometry
  // and range.
  set_edge_curve(coedge, *section.make_curve(direction));
  if (blend_surface.parametric()) set_pcurves(coedge, partner, section);

  QELposition const reference = segment->start()->ref_P(blend_surface, spine);
  segment->set_cross_info(reference, section.centre(), direction);
  // The partner runs the other way across the same section, so its direction is opposite.
  if (ATT_BL_SEG* facing = find_seg_attrib(partner)) facing->set_cross_info(reference, section.centre(), -direction);
}

// For a cross edge without a partner as yet. Note that the option for the end comes before the one
// for the start.
void make_incomplete_cross_curve(COEDGE* coedge, COEDGE* mate, bl_ent_list* end_option, bl_ent_list* start_option,
                                 FACE* coi_face, surface const& blend_surface, bl_point_curve const* spine,
                                 int blend_type) {
  make_cross_curve(coedge, nullptr, blend_surface, spine, blend_type);
  ATT_BL_SEG* segment = segment_of(coedge);
  segment->mate = mate;
  segment->set_start_next_ent(start_option);
  segment->set_end_next_ent(end_option);
  if (coi_face) segment->set_coi_face(coi_face);
}

// Only a face with at least two loops needs a prop. An overlap outside both faces is tried first,
// then one inside, and the start of the first spring last, or at once if at_start is set. On
// return t holds the last parameter that was proposed or tried.
prop_result add_prop_to_face(BODY* body, support_entity* first, support_entity* second, surface const& blend_surface,
                             bl_point_curve const* spine, int blend_type, bool convex, bool at_start, double& t,
                             bool with_curve) {
  FACE* face = body && body->lump() && body->lump()->shell() ? body->lump()->shell()->face() : nullptr;
  while (face && !(face->loop() && face->loop()->next())) face = face->next();
  if (!face) return prop_not_needed;

  auto const prop = [&] {
    return add_prop(face, first, second, blend_surface, spine, blend_type, convex, t, with_curve);
  };
  for (bool inside : {false, true}) {
    QELinterval stretch;
    if (!at_start && suggest_prop_param(first, second, inside, t, stretch) && prop() == prop_added) return prop_added;
  }
  t = first->point_curve->param_range().start_pt();
  return prop();
}

prop_result add_prop(FACE* face, support_entity* first, support_entity* second, surface const& blend_surface,
                     bl_point_curve const* spine, int blend_type, bool convex, double t, bool with_curve) {
  struct prop_end {
    blend_int* contact = nullptr;
    COEDGE* before = nullptr;
    COEDGE* after = nullptr;

    bool find(support_entity* support, double t, FACE* face) {
      contact = support->request_int(t);
      if (contact) find_blend_int_in_face(contact, face, before, after);
      return before != nullptr;
    }
  } from, to;
  // Both contacts must lie on the boundary of this face, or there is nothing to split between.
  if (!from.find(first, t, face) || !to.find(second, t, face)) return prop_failed;
  if (same_point(from.contact->point(), to.contact->point())) return prop_failed;

  // The prop starts on the first spring only if its contact there is the last in the direction in
  // which that spring is followed; otherwise it starts on the second.
  if (from.contact != first->last_int(first->reversed)) std::swap(from, to);
  COEDGE* prop = split_at_blend_ints(from.contact, from.before, from.after, to.contact, to.before, to.after, convex,
                                     with_curve ? split_blend_side : split_both_sides);
  if (!prop) return prop_failed;
  if (with_curve) make_cross_curve(prop, prop->partner(), blend_surface, spine, blend_type);
  return prop_added;
}

// Picks the middle of the longest stretch common to both springs, and returns false if they share
// none.
bool suggest_prop_param(support_entity const* first, support_entity const* second, bool inside, double& t,
                        QELinterval& stretch) {
  double const period = first->point_curve->param_period();
  interval_list const others = make_interval_list(second, inside);
  QELinterval best;
  for (QELinterval const& own : make_interval_list(first, inside)) {
    for (QELinterval other : others) {
      for (bool low_end : {true, false}) {
        // Either end of the other interval may be the one that falls into ours, so both are tried.
        // With period 10, 8 to 13 and 1 to 4, the low end moves the latter to 11 to 14 and leaves
        // 11 to 13 in common; the high end moves it back to 1 to 4, with nothing in common.
        if (other.finite()) other += shift_into(own, period, low_end ? other.start_pt() : other.end_pt());
        QELinterval const common = own & other;
        if (best.empty() || common.length() > best.length()) best = common;
      }
    }
  }
  if (best.empty()) return false;

  QELinterval const range = first->point_curve->param_range();
  t = best.infinite() ? range.start_pt() : best.mid_pt();
  double const shift = shift_into(range, period, t);
  t += shift;
  // The stretch moves with t, so it may stick out of the range of the spring. In the example
  // above, t = 12 becomes 2 in a range of 0 to 10, and 11 to 13 becomes 1 to 3.
  stretch = best + shift;
  return true;
}

// The stretches come out last first. A support without contacts yields one empty interval.
interval_list make_interval_list(support_entity const* support, bool inside) {
  std::size_t const limit = support->contacts().size();
  blend_int const* const first = support->first_int();
  if (!first) return {QELinterval()};

  interval_list stretches;
  blend_int const* first_start = nullptr;
  blend_int const* contact = first;
  for (std::size_t step = 0; contact && step < 2 * limit; ++step) {
    // A periodic spring is done when it is back at the start of its first stretch. The first
    // contact will not do for that, since it may lie in the middle of a stretch.
    if (step > 0 && *contact == *(first_start ? first_start : first)) break;
    if (!starts_stretch(contact, inside)) {
      contact = contact->next_int();
      continue;
    }
    blend_int const* end = end_of_stretch(contact, inside, limit);
    if (!contact->next_int()) break;
    if (!first_start) first_start = contact;
    // A stretch across the seam is carried on past the period: from 8 to 3 with period 10 it is
    // recorded as 8 to 13.
    double const wrap = end->param() > contact->param() ? 0.0 : support->point_curve->param_period();
    stretches.emplace(stretches.begin(), contact->param(), end->param() + wrap);
    contact = end;
  }
  if (!stretches.empty()) return stretches;
  // No contact starts a stretch, so the side after the first contact decides for the whole spring:
  // all of it or none.
  return {inside == (first->global_after() == bl_cont_out) ? QELinterval() : QELinterval(interval_infinite)};
}

}  // namespace qel
