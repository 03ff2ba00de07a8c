/*
 * Shapes the ends of blends that meet others in a mitre, working on the proto face and the segment
 * attributes of its coedges. A closed blend gets end caps across the part of its ring that is not
 * wanted. For an open one, the springs of two neighbouring blends on their common support are cut
 * with each other, and the crossing nearest the expected corner is taken as the mitre point. If
 * the spring can be followed from there to a place on the face, the side caps are marked for
 * delayed capping. Edges are looked up in the current blend graph; without one, nothing is marked.
 */
#include "blnd/blend_stage1_proto/mitre_utilities.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1/open_ends.hpp"
#include "blnd/blend_stage1_geom/geometry_requests.hpp"
#include "blnd/blend_stage1_graph/biblend_supports.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/intercept_finders.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/src/old_mitred_ends.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The end caps of a closed blend stand this fraction of the free gap to either side of its middle.
constexpr double end_cap_clearance = 0.05;

blend_edge* blend_edge_of(ATTRIB_BLEND* att) {
  return att && current_blend_graph() ? current_blend_graph()->find_edge(att) : nullptr;
}

// The coedge in which the contact lies, or that ends at it.
COEDGE* locate(blend_int const* contact, FACE const* face) {
  COEDGE *in = nullptr, *out = nullptr;
  if (contact) find_blend_int_in_face(contact, face, in, out);
  return in;
}

COEDGE* step(COEDGE const* coedge, bool forward) { return forward ? coedge->next() : coedge->previous(); }

// Whether the spring goes on as a remote one, looking across a cross edge if there is one.
bool remote_beyond(COEDGE const* spring, bool forward) {
  COEDGE const* neighbour = step(spring, forward);
  if (runs_across(find_seg_attrib(neighbour))) {
    // The spring goes on at the far side of the cross edge, so the step is repeated from the
    // coedge facing it. Where that carries no segment, the one two partners further round is used.
    COEDGE const* facing = neighbour->partner();
    neighbour = step(find_seg_attrib(facing) ? facing : facing->partner()->partner(), forward);
  }
  ATT_BL_SEG const* segment = find_seg_attrib(neighbour);
  return segment && segment->remote;
}

// The first and last springs of the part of a closed blend that is wanted.
struct wanted_stretch {
  // A spring with remote ones on both sides is first and last at once. The methods below follow
  // both without a test, so both must be set.
  COEDGE* first = nullptr;
  COEDGE* last = nullptr;

  explicit wanted_stretch(FACE const* face) {
    for (LOOP const* loop : loops_of(face)) {
      for (COEDGE* coedge : coedges_of(loop)) {
        ATT_BL_SEG const* segment = find_seg_attrib(coedge);
        if (!is_spring_edge(segment) || segment->remote) continue;
        if (remote_beyond(coedge, false)) first = coedge;
        if (remote_beyond(coedge, true)) last = coedge;
        if (first && last) break;
      }
    }
  }

  ATT_BL_SEG const* cross_before() const { return cross_of(first->previous()); }
  ATT_BL_SEG const* cross_after() const { return cross_of(last->next()); }

  // Where the end caps at the start and at the end go, in the parameter of the coedges.
  std::pair<double, double> cut_params(bool reversed, double period) const {
    // The gap runs from the end of the stretch to its start one period later. With a period of 10
    // and a stretch from 2 to 6, its centre is 9 and its width 6, so the start is cut at 9.3 and
    // the end at 8.7.
    double const start = segment_of(first)->start()->par(reversed);
    double end = segment_of(last)->end()->par(reversed);
    // A stretch that passes the seam ends before it starts: 8 to 2 in a period of 10 becomes 8 to
    // 12.
    if (start > end) end += period;

    double centre = 0.5 * (period + start + end), width = period - (end - start);
    if (cross_after() || cross_before()) {
      // A cross edge already there takes the place of the centre, and the width is what remains
      // from it round to the other end of the stretch. With a stretch from 2 to 6 and a cross edge
      // after it at 8, 4 is left, and the start is cut at 8.2.
      centre = cross_after() ? nearest_periodic(cross_after()->end()->par(reversed), period, end)
                             : nearest_periodic(cross_before()->start()->par(reversed), period, start);
      width = period - (cross_after() ? centre - start : end - centre);
      // No more than half a period counts as free. A cross edge at 6.5 leaves 5.5, so the width
      // becomes 5, the centre 7 and the start cut 7.25.
      if (width > 0.5 * period) {
        width = 0.5 * period;
        centre = (cross_after() ? start : end) + width;
      }
    }
    return {centre + end_cap_clearance * width, centre - end_cap_clearance * width};
  }

 private:
  static ATT_BL_SEG const* cross_of(COEDGE const* coedge) {
    return runs_across(find_seg_attrib(coedge)) ? find_seg_attrib(coedge) : nullptr;
  }
};

// Of the stretch of spring in which the mitre point lies, the end away from the mitre; for a point outside the body,
// where the spring comes back in. Null if the spring stops first.
blend_int const* end_of_mitre_stretch(blend_int const* point, COEDGE const* found, blend_end end) {
  ATT_BL_SEG const* segment = find_seg_attrib(found);
  if (!segment) return nullptr;
  if (!point->out())
    return segment->cross() ? nullptr
                            : segment->contact((end == at_start) == starts_on_left(segment) ? at_end : at_start);

  if (!segment->spring()) segment = find_seg_attrib(found->next());
  if (!runs_along(segment)) return nullptr;
  bool const forward = segment->cap() != ((end == at_start) == starts_on_left(segment));
  // The walk stops at a coedge that does not run along, at another support or after a full turn.
  // The first segment whose cap flag differs from the one at the point is where the spring comes
  // back in.
  for (COEDGE const* coedge = step(segment->coedge(), forward); coedge != segment->coedge();
       coedge = step(coedge, forward)) {
    ATT_BL_SEG const* next = find_seg_attrib(coedge);
    if (!runs_along(next) || next->support() != segment->support()) break;
    if (next->cap() != segment->cap()) return next->contact(forward ? at_start : at_end);
  }
  return nullptr;
}

}  // namespace

bool make_periodic_mitre_endcaps(FACE* face, bool convex, support_entity* support0, support_entity* support1,
                                 bool start_mitred, bool end_mitred) {
  if (!start_mitred && !end_mitred) return true;
  // With only one cut, the face would still go all the way round.
  if (rings_mitred_at_one_end_are_opened()) start_mitred = end_mitred = true;
  wanted_stretch const wanted(face);
  // With neither limit found, no wanted spring borders on a remote one, and there is nothing to
  // cut. Just one of them is a failure.
  if (!wanted.first || !wanted.last) return !wanted.first && !wanted.last;

  blend_int *start = segment_of(wanted.first)->start(), *end = segment_of(wanted.last)->end();
  support_entity* other = start->support() == support0 ? support1 : support0;
  // The mitre flags go by the direction of the blend, first and last by that of the coedges. Where
  // these run against each other, the flags are swapped and the parameter range is negated.
  bool const reversed = on_left(start);
  if (reversed) std::swap(start_mitred, end_mitred);
  bool const cut_start = start_mitred && !wanted.cross_before(), cut_end = end_mitred && !wanted.cross_after();

  QELinterval range = start->support()->point_curve->param_range();
  if (reversed) range.negate();
  auto const [start_param, end_param] = wanted.cut_params(reversed, range.length());
  // A cut may lie beyond the range, as 12.3 does in 0 to 10, and is brought back to 2.3 before the
  // contact is asked for.
  auto const across = [&](double t) { return other->request_int(map_param_into_interval(range, t), reversed); };
  if (cut_start) disconnect_face_atts(find_split_and_discard(face, across(start_param), start, convex));
  if (cut_end) disconnect_face_atts(find_split_and_discard(face, end, across(end_param), convex));
  return true;
}

void final_ghastly_mitre_hacks(FACE* face, bl_point_curve const* spine, bool convex, bool start_mitred,
                               bool end_mitred) {
  if (!mitres_delay_side_caps()) return cut_mitred_ends_square(face, spine, convex, start_mitred, end_mitred);
  if (start_mitred) mark_delayed_sidecaps(face, spine, at_start);
  if (end_mitred) mark_delayed_sidecaps(face, spine, at_end);
}

// Marks all side caps of the face or none. The blend must share exactly one support with its
// neighbour at this end; with both or neither in common, there is no single side on which to look
// for the mitre.
void mark_delayed_sidecaps(FACE* face, bl_point_curve const* spine, blend_end end) {
  ATTRIB_EXPBLEND const* marker = find_expblend_attrib(face);
  blend_edge const* edge = marker && has_one_loop(face) ? blend_edge_of(marker->imp_blend()) : nullptr;
  if (!edge) return;
  bl_bi_supports const blends(end == at_start ? edge->edge->start() : edge->edge->end());
  if (!blends.defined() || blends.same_left_support() == blends.same_right_support()) return;
  blend_side const side = blends.same_left_support() ? left_side : right_side;
  // The comparison serves as a number: 1 if this edge is the second of the two blends, else 0, so
  // that 1 - index is the neighbour.
  int const index = blends.left_coed(1)->edge() == edge->edge;
  bool const own_left_is_shared = (side == left_side) == blends.edge_fwd(index);

  COEDGE* end_cap = nullptr;
  blend_int *from = nullptr, *to = nullptr;
  std::vector<ATT_BL_SEG*> side_caps;
  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG* segment = find_seg_attrib(coedge);
    if (is_side_cap(segment)) side_caps.push_back(segment);
    if (!runs_across(segment)) continue;
    // From and to become the contacts of the two cross edges on the shared support. A cross edge
    // that starts on the left has its left contact at its start, one that starts on the right has
    // it at its end.
    bool const closes_start = starts_on_left(segment);
    if (segment->cap() && closes_start == (end == at_start)) end_cap = coedge;
    (closes_start ? from : to) = segment->contact(closes_start != own_left_is_shared ? at_end : at_start);
  }
  auto const on_shared_face = [&](ATT_BL_SEG const* cap) { return starts_on_left(cap) == own_left_is_shared; };
  if (!end_cap || std::ranges::none_of(side_caps, on_shared_face)) return;

  blend_int const* point = find_mitre_blend_int(end_cap, blends, index, side, spine, from, to);
  if (!point || !locate(end_of_mitre_stretch(point, locate(point, face), end), face)) return;
  for (ATT_BL_SEG* cap : side_caps) cap->set_delay_capping(true);
}

// Null if either spring cannot be had, if they do not cross, or if no crossing lies between from
// and to.
blend_int* find_mitre_blend_int(COEDGE* cap, bl_bi_supports const& blends, int index, blend_side side,
                                bl_point_curve const* spine, blend_int* from, blend_int* to) {
  if (!from || !to) return nullptr;
  bi_spring_curve const own(blends, index, side), other(blends, 1 - index, side);
  if (!own.cur || !other.cur) return nullptr;

  surface const& shared = blends.side_coed(index, side)->face()->geometry()->equation();
  std::vector<double> crossings;
  trap_errors([&] {
    curve_curve_list const hits = d3_cu_cu_on_sf_int(*own.cur, own.range, own.pcur.get(), *other.cur, other.range,
                                                     other.pcur.get(), shared, shared.param_range(), QELresabs);
    for (curve_curve_int const& hit : records_of(hits)) crossings.push_back(hit.param1);
  });
  if (crossings.empty()) return nullptr;

  ATT_BL_SEG const* segment = segment_of(cap);
  bool const at_start = starts_on_left(segment);
  // The corner of the cap on the support that is not shared. Its match on the shared one is the
  // place from which the crossings are measured.
  blend_int* far_corner =
      segment->contact(at_start == ((side == left_side) == blends.edge_fwd(index)) ? at_end : blend_end::at_start);
  blend_int const* target = find_matching_blend_int(far_corner, from->support(), spine);
  if (!target) return nullptr;

  // Of two crossings equally far away the first tried is kept, so the order matters and is turned
  // round at the end of the blend.
  if (!at_start) std::ranges::reverse(crossings);
  blend_int* best = nullptr;
  for (double t : crossings) {
    blend_int* contact = from->support()->request_int(t);
    if (!contact || !contact->between(from, to, false)) continue;
    if (!best || distance(contact->point(), target->point()) < distance(best->point(), target->point())) best = contact;
  }
  return best;
}

// The early returns leave cur unset, and find_mitre_blend_int tests for that before it uses the
// range or the pcurve.
bi_spring_curve::bi_spring_curve(bl_bi_supports const& blends, int index, blend_side side) {
  ATTRIB_FFBLEND* att = blends.att(index);
  blend_edge const* edge = blend_edge_of(att);
  if (!edge) return;
  ENTITY_LIST const& atts = *current_blend_graph()->all_imp_atts();
  geom = make_ffblend_geometry(att, open_extrem(edge->edge, at_start, atts), open_extrem(edge->edge, at_end, atts),
                               nullptr, nullptr);
  bool const own_left = blends.edge_fwd(index) == (side == left_side);
  if (!geom || !geom->spring(own_left ? left_side : right_side).is_curve()) return;

  point_cur const& spring = geom->spring(own_left ? left_side : right_side);
  range = spring.range();
  cur = copy_curve(spring.cur());
  pcur = copy_pcurve(spring.other_pcur());
  if (!own_left) return;
  // Range, curve and pcurve are turned together, or one parameter would mean different places on
  // them. A range of 2 to 5 becomes -5 to -2.
  range.negate();
  if (cur) cur->negate();
  if (pcur) pcur->negate();
}

bi_spring_curve::~bi_spring_curve() = default;

}  // namespace qel
