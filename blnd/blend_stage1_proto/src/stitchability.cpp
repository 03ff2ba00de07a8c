/*
 * Decides whether two cross segments fit each other well enough to be stitched. The start of one
 * is compared with the end of the other, as mates run in opposite directions. The topological test
 * comes first: two contacts match if they share a support, or if each can roll onto the support of
 * the other. The near-tangent tests build on that and add limits on width, gap and angle.
 */
#include "blnd/blend_stage1_proto/stitchability.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/transition_options.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// By how much, as a fraction, a variable blend may differ in size from the constant one that it meets.
constexpr double variable_width_slack = 0.01;
// Takes the place of the angle tolerance in a call of `smooth`.
constexpr double exactly_smooth = -1.0;

bool smooth_at_or_midway(EDGE* edge, double t) { return bl_edge_param_smooth(edge, t) || bl_edge_mid_smooth(edge); }

// Whether the blend can leave its support at `from` for that of `to`.
bool can_roll(blend_int const* from, contact_side from_side, blend_int const* to, contact_side to_side) {
  double t = 0.0;
  COEDGE const* crossed = from->boundary() ? from->capping_coed(from_side, t) : nullptr;
  // A contact that is not on a boundary crosses no coedge, so nothing holds it back.
  if (!crossed) return true;

  EDGE* edge = crossed->edge();
  ENTITY const* target = to->support()->entity;
  if (auto const* face = entity_cast<FACE>(target)) {
    // A tolerant edge needs no proof of smoothness. Any other must be recorded as tangent, or be
    // smooth at the crossing or in its middle.
    if (!is_TEDGE(edge) && edge->get_convexity() != edge_cvty_tangent && !smooth_at_or_midway(edge, t)) return false;
    return !crossed->partner() || face_rollon_pt(from, from_side, face);
  }
  if (!is_EDGE(target)) return true;
  // To roll onto an edge, the contact has to cross that same edge. The target names its edge by
  // the coedge it crosses or, away from a boundary, by its sequence coedge.
  COEDGE const* other = to->boundary() ? to->capping_coed(to_side) : to->sequence_coed(to_side);
  return other && other->edge() == edge;
}

double width_of(ATT_BL_SEG const* cross) { return distance(cross->start()->point(), cross->cross_spine_pos()); }

bool has_variable_radius(ATT_BL_SEG const* segment) {
  ATTRIB_BLEND const* blend = segment->support()->blend;
  return is_a<ATTRIB_VAR_BLEND>(blend) || is_a<ATT_BL_VR>(blend);
}

// Caps are passed over, a single face makes the answer false, and among several edges the last one
// decides. A list of caps alone gives false.
bool rolls_only_onto_smooth_edge(bl_ent_list const* options) {
  bool smooth = false;
  for (bl_ent_list const* option = options; option; option = option->next) {
    if (option->is_cap()) continue;
    if (is_FACE(option->entity)) return false;
    if (auto* edge = entity_cast<EDGE>(option->entity)) {
      smooth = edge->get_convexity() == edge_cvty_tangent ||
               (edge->get_convexity() == edge_cvty_unknown && smooth_at_or_midway(edge, option->par.t()));
    }
  }
  return smooth;
}

bool near_tangent_at(ATT_BL_SEG const* segment, blend_end end) {
  bl_ent_list const* options = segment->next_ent(end);
  if (!options) return false;
  blend_int_face* contact = as_face_contact(segment->contact(end));
  if (!contact || !near_tangency_shows_at_each_contact()) return rolls_only_onto_smooth_edge(options);
  QELposition const& centre = segment->cross_spine_pos();
  // Smooth within the tolerance, but not by the `exactly_smooth` test: a junction that passes both
  // does not count as near tangent.
  return contact->smooth(edge_side_of_cross(end), res_near_tangent.value(), 0.0, centre) &&
         !contact->smooth(edge_side_of_cross(end), exactly_smooth, 0.0, centre);
}

}  // namespace

bool stitchable_ends(blend_int const* p, contact_side p_side, blend_int const* q, contact_side q_side) {
  if (p->support()->entity == q->support()->entity) return true;
  // Two contacts on different supports fail if neither is on a boundary.
  return (p->boundary() || q->boundary()) && can_roll(p, p_side, q, q_side) && can_roll(q, q_side, p, p_side);
}

bool stitchable_coedges(ATT_BL_SEG const* a, ATT_BL_SEG const* b) {
  return is_cross_edge(a) && is_cross_edge(b) && stitchable_ends(a->start(), leaving_side, b->end(), entering_side) &&
         stitchable_ends(a->end(), entering_side, b->start(), leaving_side);
}

// Where the crossing is at a vertex, any face around that vertex will do; elsewhere it must be the
// face just across the edge. The end parameters are compared exactly, without a tolerance.
bool face_rollon_pt(blend_int const* contact, contact_side side, FACE const* face) {
  double t = 0.0;
  COEDGE const* crossed = contact->capping_coed(side, t);
  COEDGE const* beyond = crossed ? crossed->partner() : nullptr;
  if (!beyond) return false;

  bool const at_start = t == edge_param_at_start(beyond);
  if (!at_start && t != edge_param_at_end(beyond)) return beyond->face() == face;
  return std::ranges::count(faces_around(at_start ? beyond->start() : beyond->end()), face) > 0;
}

bool near_tangent_mates(ATT_BL_SEG const* a, ATT_BL_SEG const* b) {
  if (!stitchable_coedges(a, b)) return false;
  bool const biblend = near_tangent_biblend(a, b, true);
  double const tolerance = res_near_tangent.value();
  double const width = width_of(a);
  double const gap =
      std::max(distance(a->start()->point(), b->end()->point()), distance(a->end()->point(), b->start()->point()));
  if (gap > tolerance * width) return false;

  double sharpest = 0.0;
  for (ATT_BL_SEG const* segment : {a, b}) {
    for (blend_end end : {at_start, at_end}) {
      sharpest = std::max(sharpest, std::fabs(segment->contact(end)->pt_cvty(edge_side_of_cross(end)).angle()));
      if (sharpest > tolerance) return false;
    }
  }
  // Unless the pair is a near-tangent biblend, the angle has to account for the gap. With width 5
  // and a sharpest angle of 0.002, a gap of up to 0.02 passes. With an angle of zero the points
  // must coincide.
  return biblend || gap <= 2.0 * sharpest * width;
}

// Where widths may differ, a difference above `QELresabs` settles the matter without a look at the
// junctions. For widths 10 and 10.05 the difference 0.05 is below the slack of 0.1, so the pair
// passes if exactly one blend is variable; 10 and 10.2 fail.
bool near_tangent_biblend(ATT_BL_SEG const* a, ATT_BL_SEG const* b, bool known_stitchable) {
  if (!runs_across(a) || !runs_across(b) || !(known_stitchable || stitchable_coedges(a, b))) return false;
  double const difference = std::fabs(width_of(a) - width_of(b));
  if (near_tangent_blends_may_differ_in_width() && difference > QELresabs) {
    return has_variable_radius(a) != has_variable_radius(b) && difference < variable_width_slack * width_of(a);
  }
  return near_tangent_junction(a) || near_tangent_junction(b);
}

bool near_tangent_junction(ATT_BL_SEG const* segment) {
  return runs_across(segment) && (near_tangent_at(segment, at_start) || near_tangent_at(segment, at_end));
}

}  // namespace qel
