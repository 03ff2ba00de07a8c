/*
 * Finds where a spring meets the boundary of its support face and keeps the results as contacts of
 * the support. A spring with a curve is trimmed to the face, and each crossing is linked in at its
 * parameter; one that falls on an earlier contact is cancelled with it or merged into it. A spring
 * that is a single point is located against vertices, edges and interior instead. The end
 * continuities are adjusted last, because that step reads the first and last contacts of the
 * finished list.
 */
#include "blnd/blend_stage1_support/src/face_imprinting.hpp"

#include <algorithm>
#include <optional>
#include <utility>

#include "blnd/blend_stage1_imprint/face_line_trimming.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

debug_break const imprint_break("support_face::imprint", "Blend");

void show_spring_on_face(support_face const& support, RenderingObject* drawing) {
  if (!drawing) return;
  drawing->set_color(color_of_index(GREEN));
  for (EDGE const* edge : edges_of(support.face())) {
    draw_path(*drawing, edge->param_range(), [&](double t) { return edge_param_pos(edge, t); });
  }
  curve const* spring = support.point_curve->cur();
  if (!spring) return show_position(support.point_curve->point(), RED, drawing);
  drawing->set_color(color_of_index(RED));
  QELinterval const range = spring->param_range();
  // A spring without a finite range is drawn only as far as the support's box calls for.
  draw_path(*drawing, range.finite() ? range : spring->param_range(support.get_box()),
            [&](double t) { return spring->eval_position(t); });
}

// Null when there are none, short of all that the spring has.
face_face_list crossings_near_wanted_stretch(support_face& support) {
  constexpr double growth = 4.0;
  constexpr int most_tries = 8;
  curve& spring = *support.point_curve->cur();
  QELinterval const& wanted = support.wanted_stretch;
  // On null the caller trims the whole spring, so this shortcut may decline whatever it does not
  // suit: a support with an imprint face, a wanted stretch of no real length, or a spring that is
  // not straight.
  if (support.imprint_face || !(wanted.length() > QELresabs) || !CUR_is_straight(spring)) return nullptr;
  QELinterval const whole = spring.param_range();
  // The reach grows fourfold with each try. For a wanted length of 2 it is 2, 8, 32 and so on, up
  // to 32768 at the eighth.
  double reach = wanted.length();
  for (int i = 0; i < most_tries; ++i, reach *= growth) {
    QELinterval const range = enlarge_interval(wanted, reach) & whole;
    // Once the stretch covers the whole spring, a search here would save nothing over the full
    // one.
    if (range >> whole) break;
    // Only a copy is limited for the try, so a failed search leaves the spring as it was.
    surf_surf_int line(spring.make_copy());
    line.cur->limit(range);
    if (face_face_list crossings = trim_line_to_face(support.face(), line)) {
      // The later steps read the spring's range to reduce parameters and to find its ends, so it
      // must match the stretch that was searched.
      spring.limit(range);
      return crossings;
    }
  }
  return nullptr;
}

face_face_list boundary_crossings(support_face& support) {
  if (face_face_list crossings = crossings_near_wanted_stretch(support)) return crossings;
  surf_surf_int line(support.point_curve->cur()->make_copy());
  // The imprint face is taken out of the support, which holds null from here on. This has to
  // follow the search above, which declines when it sees that face.
  scoped_entity<FACE> const tool(std::exchange(support.imprint_face, nullptr));
  if (!tool || !support.aux_sf()) return trim_line_to_face(support.face(), line);
  return std::move(trim_face_line_to_face(support.face(), *support.aux_sf(), &line, tool.get())->list);
}

// Without the test of a, a missing coedge would pass as the partner of a coedge that has none.
bool partners(COEDGE const* a, COEDGE const* b) { return a && b && b->partner() == a; }

bool in_one_loop(face_face_int const& a, face_face_int const& b) {
  // The entering coedge of a comes first in the array, so a null there ends the test before its
  // loop is asked for.
  return std::ranges::all_of(std::array{a.entering, a.leaving, b.entering, b.leaving},
                             [&](COEDGE const* coedge) { return coedge && coedge->loop() == a.entering->loop(); });
}

// Whether this is the corner of the face from which the blend sets out at a pointy end.
bool opens_into_blend(blend_int_face const& contact, blend_end end) {
  support_entity const* support = contact.support();
  // At the start this is the entering coedge, at the end the leaving one, and the other way about
  // on a reversed support.
  COEDGE const* coedge = (end == at_start) != support->reversed ? contact.ffi().entering : contact.ffi().leaving;
  return coedge && coedge->partner() && coedge->partner()->face() == support->first_other()->lateral_face() &&
         in_or_on(end == at_start ? contact.after() : contact.before());
}

// A face may have two corners at the vertex where a blend shrinks to a point. False when neither is to be preferred.
bool choose_pointy_corner(support_face const& support, blend_int_face& kept, blend_int_face const& other) {
  if (!at_pointy_end(&kept) || !at_pointy_end(&other)) return false;
  QELinterval const range = support.point_curve->param_range();
  // With no range there is no telling one end from the other, so the contact already there stands.
  if (range.empty()) return true;
  // On a range from 0 to 10 with no wanted place, a contact at 2 belongs to the start and one at 7
  // to the end.
  blend_end const end = kept.param() < support.wanted_place.value_or(range.mid_pt()) ? at_start : at_end;
  bool const take_other = opens_into_blend(other, end);
  if (take_other == opens_into_blend(kept, end)) return false;
  if (take_other) kept.ffi() = other.ffi();
  return true;
}

// Where two edges meet in a cusp, the spring may cross both before it can be told to be between them.
bool cancel_out(face_face_int const& a, face_face_int const& b) {
  // One crossing from in to out and one from out to in leave the spring on the side where it
  // began, so together they are no change.
  bool const one_way = a.before == cont_in && a.after == cont_out && b.before == cont_out && b.after == cont_in;
  bool const other_way = b.before == cont_in && b.after == cont_out && a.before == cont_out && a.after == cont_in;
  return (one_way || other_way) && a.inside_edge() && b.inside_edge() && a.entering->edge() != b.entering->edge();
}

// A spring that sets out from a vertex along an edge at no certain speed may also be found to meet that a little way
// on.
bool has_just_left(face_face_int const& vertex, face_face_int const& on_edge) {
  return vertex.at_vertex() && on_edge.inside_edge() &&
         (on_edge.entering == vertex.entering || on_edge.entering == vertex.leaving);
}

// Two crossings fall together on the two sides of a seam, or where the boundary comes to one vertex twice.
void merge_contacts(support_face const& support, blend_int_face& kept, blend_int_face const& other) {
  face_face_int& first = kept.ffi();
  // A copy, unlike the first: the swap below rewrites the kept contact but leaves the other one
  // untouched.
  face_face_int second = other.ffi();
  if (!first.entering && !first.leaving) {
    first = second;
    return;
  }
  if (has_just_left(first, second)) return;
  if (first.inside_edge()) {
    // They come in no particular order, but the spring leaves by one side before it enters by the other.
    if (first.before == cont_out && second.after == cont_out) std::swap(first, second);
    // Two crossings inside edges can be one contact only on the two sides of the same edge.
    if (!partners(second.entering, first.entering)) sys_error(BL_CHG_PT_COMPLEX_FACE);
  } else if (!partners(first.leaving, second.entering) && !partners(first.entering, second.leaving)) {
    if (choose_pointy_corner(support, kept, other)) return;
    // Corners that share no edge are still merged if each has two different coedges and all four
    // lie in one loop.
    if (first.entering == first.leaving || second.entering == second.leaving || !in_one_loop(first, second)) {
      sys_error(BL_CHG_PT_COMPLEX_FACE);
    }
  }

  // The merged contact comes in as the first does and goes out as the second does. With in to out
  // on coedge A and out to in on its partner B it becomes in to in, entering by B and leaving by
  // A, or entering by A and leaving by B if the support is reversed.
  first.after = second.after;
  if (support.reversed) {
    first.leaving = second.leaving;
    first.leaving_param = second.leaving_param;
  } else {
    first.entering = second.entering;
    first.entering_param = second.entering_param;
  }
}

void imprint_curve(support_face& support) {
  bl_point_curve const& spring = *support.point_curve;
  face_face_list const crossings = boundary_crossings(support);
  for (face_face_int& crossing : records_of(crossings)) {
    crossing.param = reduce_to_range(spring.param_range(), spring.param_period(), crossing.param);
    blend_int* contact = support.adopt(support.new_blend_int(crossing, crossing.entering));
    blend_int_face* const existing = as_face_contact(support.link_int(contact));
    if (!existing) continue;
    // If the pair cancels, the earlier contact goes and the later is not merged, so neither marks
    // a change.
    cancel_out(existing->ffi(), crossing) ? support.remove_int(existing)
                                          : merge_contacts(support, *existing, *as_face_contact(contact));
  }
  // Also reached when all crossings have cancelled out: with no contact left, the spring as a
  // whole has to be classed.
  if (!support.first_int()) wholly_in_or_out(&support);
  support.canonicalise_interferences();
  fix_up_end_cont(&support, at_start);
  fix_up_end_cont(&support, at_end);
}

// The edge's parameter at a point that lies strictly between its ends.
std::optional<double> param_within(EDGE const* edge, QELposition const& point) {
  double t = 0.0;
  if (!edge->geometry() || !edge->geometry()->equation().test_point_tol(point, 0.0, NULL_REF, t)) return std::nullopt;
  // A reversed edge counts against its curve, so 3 on the curve is -3 on the edge, and is then
  // shifted by whole periods towards the edge's range.
  t = reduce_to_range(edge->param_range(), edge->geometry()->equation().natural_period(),
                      edge->sense() == REVERSED ? -t : t);
  return edge->start_param() < t && t < edge->end_param() ? std::optional(t) : std::nullopt;
}

face_face_int locate_point(FACE const* face, QELposition const& point) {
  face_face_int record;
  record.int_point = point;
  for (COEDGE* coedge : coedges_of(face)) {
    if (same_point(point, coedge->start()->position())) return ffi_for_coed_start(coedge);
    // The end of a coedge is the start of the next, so both vertex cases give the same kind of
    // record.
    if (same_point(point, coedge->end()->position())) return ffi_for_coed_start(coedge->next());
    if (std::optional<double> const t = param_within(coedge->edge(), point)) {
      record.before = record.after = cont_on;
      record.entering = record.leaving = coedge;
      record.entering_param = record.leaving_param = *t;
      return record;
    }
  }
  // Vertices and edges have been ruled out by now, so whatever is not found inside counts as
  // outside.
  record.before = record.after = point_in_face(point, face) == point_inside_face ? cont_in : cont_out;
  return record;
}

void imprint_point(support_face& support) {
  face_face_int record = locate_point(support.face(), support.point_curve->point());
  // Set after the search, since the record may come from a vertex and must carry the spring's
  // parameter.
  record.param = support.point_curve->param_range().start_pt();
  support.add_int(support.new_blend_int(record, nullptr));
  support.canonicalise_interferences();
}

}  // namespace

void support_face::imprint() {
  show_at_break(imprint_break, [&](RenderingObject* drawing) { show_spring_on_face(*this, drawing); });
  point_curve->cur() ? imprint_curve(*this) : imprint_point(*this);
}

void fix_up_end_cont(support_face* support, blend_end end) {
  if (periodic_blend(support) || !support->point_curve->param_range().finite()) return;
  blend_int_face* contact = as_face_contact(support->first_int(end == at_end));
  if (!contact) return;
  face_face_int& record = contact->ffi();
  // At the start, a contact that is out on both sides becomes in to out.
  if (record.inside_edge() && (end == at_start ? record.after : record.before) == cont_out) {
    (end == at_start ? record.before : record.after) = cont_in;
  }

  blend_int_face* next = end == at_start && support->point_curve->closed() ? as_face_contact(contact->next()) : nullptr;
  // On a closed spring the next contact may lie at the same point; if it goes from out to in, it
  // becomes in to in.
  if (next && next->before() == bl_cont_out && next->after() == bl_cont_in &&
      same_point(next->point(), contact->point())) {
    next->ffi().before = cont_in;
  }
}

}  // namespace qel
