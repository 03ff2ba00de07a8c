/*
 * Works out where the ball of a reordered blend sits at the open ends of its two neighbours, and
 * returns each place as a bare section. Both entry functions turn a cross segment and a side into
 * an open corner, from which contact, support, faces and spring are read. If the springs share a
 * face they are intersected; otherwise the ball centres at the two corners are compared and, where
 * they differ, one ball is rolled along a ball_track onto the other neighbour's sheet face. A
 * failed search gives null or an empty pair, which callers must test for.
 */
#include "blnd/blend_stage1_protoend_reorder/src/reorder_sections.hpp"

#include <algorithm>
#include <ranges>

#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// One corner of a neighbour's open end.
struct open_corner {
  ATT_BL_SEG const* cross;
  blend_end end;  // Of the cross coedge.

  blend_int* contact() const { return cross->contact(end); }
  support_entity* support() const { return contact()->support(); }
  FACE* support_face() const { return support()->lateral_face(); }
  FACE* sheet_face() const { return cross->coedge()->face(); }
  // The loop runs on from the end of the cross coedge, so the spring there is the next coedge; at
  // the start it is the previous one, which runs into the corner.
  COEDGE* spring() const { return end == at_end ? cross->coedge()->next() : cross->coedge()->previous(); }
};

// A spring is cut where it passes the seam of its curve, and the far end of an open sheet may well lie beyond that.
// This lengthens the range of the piece at the corner, from the corner's parameter, by the pieces that follow it.
QELinterval with_further_pieces(QELinterval const& range, double corner, COEDGE const* spring, bool forwards) {
  ATT_BL_SEG const* const first = find_seg_attrib(spring);
  std::vector<COEDGE*> ring = ring_of(spring);
  // The first element stays in place, because it is the spring itself and the loop below drops it.
  // Only the order of the others turns round.
  if (!forwards) std::reverse(ring.begin() + 1, ring.end());
  double further = 0.0;
  for (COEDGE const* piece : ring | std::views::drop(1)) {
    ATT_BL_SEG const* const segment = find_seg_attrib(piece);
    // Stops at the first coedge that is not a spring on the same support, so that lengths of cross
    // edges are not added. Without a segment on the first spring nothing is added, and the range
    // comes back unchanged.
    if (!first || !segment || !segment->spring() || segment->support() != first->support()) break;
    further += piece->param_range().length();
  }
  // The end at the corner stays and the far end moves. With range [2, 5] and 1.5 further, a corner
  // at 2 gives [2, 6.5], and a corner at 5 gives [0.5, 5].
  return range | (corner < range.mid_pt() ? range.end_pt() + further : range.start_pt() - further);
}

std::optional<QELinterval> spring_range(open_corner const& corner) {
  if (!corner.support()->point_curve->cur()) return std::nullopt;
  if (!springs_are_measured_over_all_their_pieces()) {
    QELinterval const range = corner.spring()->param_range();
    // A reversed support's curve runs against the coedge, so a coedge range of [2, 5] is [-5, -2]
    // on the curve.
    return corner.support()->reversed ? -range : range;
  }
  ATT_BL_SEG const* const segment = find_seg_attrib(corner.spring());
  if (!segment) return std::nullopt;
  // The end of the cross is the start of its spring, and the other way round, hence the opposite
  // end for the corner's parameter. A spring that starts at the corner is followed forwards, one
  // that ends there backwards.
  return with_further_pieces({segment->start()->param(), segment->end()->param()},
                             segment->contact(opposite(corner.end))->param(), corner.spring(), corner.end == at_end);
}

// The ball leaves the corner along its spring, and stops when it touches the other neighbour's face.
std::optional<QELposition> roll_onto_neighbour(open_corner const& own, open_corner const& other, double radius) {
  ball_track const track(own.support(), own.spring(), opposite(own.end));
  surface const& target = other.sheet_face()->geometry()->equation();
  // The corner of that face may lie far round it from where the ball comes to touch it.
  QELpar_pos const guess = target.param(ball_centre(own.contact(), radius));
  bool ran_off = false;
  std::optional<QELposition> centre = track.roll_up_to(target, guess, radius, ran_off);
  // Only a ball that left the target surface gets a second try. Any other failure is returned as
  // it is, since a larger surface is no answer to it.
  if (!ran_off) return centre;

  // The surface is extended on a copy, around the ball at the other corner and by its diameter.
  // The face receives the copy only if the second roll succeeds, so a failure leaves the neighbour
  // as it was.
  QELposition const near = ball_centre(other.contact(), radius);
  std::unique_ptr<surface> const extended = target.copy_surf();
  cap_extend_surface(*extended, near, 2.0 * std::fabs(radius));
  centre = track.roll_up_to(*extended, guess, radius);
  if (centre) other.sheet_face()->set_geometry(make_surface(*extended));
  return centre;
}

}  // namespace

std::unique_ptr<segend> compute_l_or_r_term_segend(ATT_BL_SEG const* start_seg, ATT_BL_SEG const* end_seg,
                                                   double radius, blend_side side) {
  open_corner const before{start_seg, side == right_side ? at_start : at_end};
  open_corner const after{end_seg, side == right_side ? at_end : at_start};
  std::optional<QELinterval> const first_range = spring_range(before);
  std::optional<QELinterval> const second_range = spring_range(after);
  if (!first_range || !second_range) return nullptr;

  FACE* const face = before.support_face();
  surface const& shared = face->geometry()->equation();
  curve_curve_list const crossings =
      d3_cu_cu_on_sf_int(*before.support()->point_curve->cur(), *first_range, spring_on_support(before.support()).get(),
                         *after.support()->point_curve->cur(), *second_range, spring_on_support(after.support()).get(),
                         shared, shared.param_range(), QELresabs);

  QELposition const near =
      interpolate(0.5, start_seg->end()->point(), end_seg->contact(side == right_side ? at_start : at_end)->point());
  // The springs may cross more than once, and the crossing closest to `near` is kept. An empty
  // list leaves this null and the loop idle, which the test after it turns into a null result.
  curve_curve_int const* nearest = crossings.get();
  for (curve_curve_int const& crossing : records_of(crossings)) {
    if (distance_sq(crossing.int_point, near) < distance_sq(nearest->int_point, near)) nearest = &crossing;
  }
  if (!nearest) return nullptr;
  // Takes the sense of the face into account, as the normal below is that of the surface. A radius
  // of 3 on a reversed face gives a depth of -3, and the centre lies 3 along the surface normal.
  double const depth = face->sense() == REVERSED ? -radius : radius;
  return bare_section(nearest->int_point - depth * shared.eval_normal(nearest->uv), face, face);
}

section_pair compute_l_or_r_segends(ATT_BL_SEG const* start_seg, ATT_BL_SEG const* end_seg, double radius,
                                    blend_side side) {
  open_corner const before{start_seg, side == right_side ? at_start : at_end};
  open_corner const after{end_seg, side == right_side ? at_end : at_start};
  QELposition const centre_before = ball_centre(before.contact(), radius);
  QELposition const centre_after = ball_centre(after.contact(), radius);
  auto const in_order = [side](std::unique_ptr<segend> outer, std::unique_ptr<segend> inner) {
    return side == right_side ? section_pair{std::move(outer), std::move(inner)}
                              : section_pair{std::move(inner), std::move(outer)};
  };
  // One ball touches both neighbours, so a single section will do and the outer one stays null.
  if (same_point(centre_before, centre_after)) {
    return in_order(nullptr, bare_section(centre_before, before.support_face(), after.support_face()));
  }

  double t = 0.0;
  COEDGE const* const along_round = (side == right_side ? after : before).contact()->sequence_coed(entering_side, t);
  if (!along_round) return {};
  // Tells which neighbour reaches further along the round. With centres at x = 4 before and x = 1
  // after, and the coedge running along +x, the product is positive: the ball at `after` is rolled
  // onto the sheet face of `before`, and the ball at `before` becomes the outer section.
  bool const ahead = dot(centre_before - centre_after, coedge_param_dir(along_round, t)) > 0.0;
  std::optional<QELposition> const inner =
      ahead ? roll_onto_neighbour(after, before, radius) : roll_onto_neighbour(before, after, radius);
  if (!inner) return {};

  // The rolled ball keeps to the support face of its own spring and touches the other neighbour's
  // sheet face. Both sections name this same pair, so that one blend can run between them.
  FACE* const left_face = ahead ? before.sheet_face() : before.support_face();
  FACE* const right_face = ahead ? after.support_face() : after.sheet_face();
  return in_order(bare_section(ahead ? centre_before : centre_after, left_face, right_face),
                  bare_section(*inner, left_face, right_face));
}

std::unique_ptr<segend> bare_section(QELposition const& centre, FACE* left, FACE* right) {
  // The origin is only a placeholder for the contact position. The faces are what counts until
  // build_one_reordered_geom places the intercepts, so the positions must not be read before that.
  auto const within = [](FACE* face) { return intercept(QELposition(), face, null_unitvec, NULL_REF, true); };
  return std::make_unique<segend>(0.0, centre, centre, null_unitvec, within(left), within(right), nullptr, nullptr,
                                  nullptr);
}

std::unique_ptr<segend> section_on_faces(segend const* section, FACE* left, FACE* right) {
  return section ? bare_section(section->spine_pos, left, right) : nullptr;
}

QELposition ball_centre(blend_int const* contact, double radius) {
  // The cast is unchecked, so the contact must belong to a support_face.
  auto* const support = static_cast<support_face*>(contact->support());
  QELpar_pos const uv = support->param(contact->point(), contact->param()).uv;
  return contact->point() - radius * support->sf()->eval_normal(uv);
}

QELposition ball_centre(FACE const* face, QELposition const& point, double radius) {
  return point - radius * sg_get_face_normal(face, point);
}

QELpar_pos place_on_blend(blend_int const* contact, surface const& blend_surface) {
  QELpar_pos guess;
  return blend_surface.param(contact->point(), contact->blend_uv_guess(guess));
}

// The path is borrowed from the support, which must therefore outlive the track; the surface and
// the parameter curve are held by the track itself.
ball_track::ball_track(support_entity* support, COEDGE const* spring, blend_end from)
    : path_(support->point_curve->cur()),
      on_face_(spring_on_support(support)),
      surface_(outward_surface(support->lateral_face())) {
  set_stretch(spring, from, support->reversed);
  range_ = with_further_pieces(range_, start_, spring, from == at_start);
}

// The coedge must have a partner, which is followed here without a test. An edge without geometry
// leaves the path null, and roll_up_to then answers nothing.
ball_track::ball_track(COEDGE const* coedge, blend_end from) : surface_(outward_surface(coedge->partner()->face())) {
  EDGE const* const edge = coedge->edge();
  if (edge->geometry()) path_ = &edge->geometry()->equation();
  if (COEDGE const* const beyond = coedge->partner(); beyond->geometry()) {
    on_face_ = beyond->geometry()->trans_pcurve(NULL_REF, beyond->sense() != edge->sense());
  }
  set_stretch(coedge, from, coedge->sense() != edge->sense());
}

ball_track::~ball_track() = default;

void ball_track::set_stretch(COEDGE const* coedge, blend_end from, bool against_curve) {
  // Brings range and start from the coedge's direction to that of the curve. For a coedge range
  // [2, 5] against the curve, the range is [-5, -2], and a start at the coedge's start is -2, the
  // upper end.
  double const sign = against_curve ? -1.0 : 1.0;
  range_ = sign * coedge->param_range();
  start_ = sign * (from == at_start ? coedge->start_param() : coedge->end_param());
}

std::optional<QELposition> ball_track::roll_up_to(surface const& second, QELpar_pos const& guess, double radius,
                                                  opt_ref<bool> ran_off) const {
  if (!path_) return std::nullopt;
  double t = 0.0;
  bl_sided_par_pos on_first;
  bl_sided_par_pos on_second;
  iter_code const code = find_intercept(*path_, opt_ref<pcurve const>::from_pointer(on_face_.get()), range_, start_,
                                        *surface_, second, guess, -radius, -radius, t, on_first, on_second);
  // Set before the failure is returned, as roll_onto_neighbour decides by it whether to extend the
  // surface and try again.
  ran_off.set(code == iter_off_srf);
  if (code != iter_success) return std::nullopt;
  return second.eval_position(on_second) - radius * second.eval_normal(on_second);
}

std::unique_ptr<pcurve> spring_on_support(support_entity const* support) {
  return support->pp_pcur ? support->pp_pcur->pcur() : nullptr;
}

}  // namespace qel
