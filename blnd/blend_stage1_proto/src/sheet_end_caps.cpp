/*
 * Decides whether a side cap on a sheet blend links two contacts that are not direct neighbours
 * along the support's boundary, or links them the long way round. The cap's two ends are first
 * placed on that boundary, which is then walked from the start to the next contact. If that is not
 * the contact at the cap's end, the answer is true at once. Otherwise a blend surface periodic in
 * v gets a second test, which compares the travel of the spring with that of the boundary, or
 * falls back on the share of a turn covered.
 */
#include "blnd/blend_stage1_proto/src/end_cap_passes.hpp"

#include <optional>

#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// Where a contact lies on the boundary of its support.
struct boundary_place {
  blend_int const* contact = nullptr;
  COEDGE* coedge = nullptr;
  double t = 0.0;
};

// At one end of the side cap; with `search`, at the end of the run of caps that it belongs to.
boundary_place place_at_end(COEDGE const* side_cap, blend_end end, bool search) {
  // Without `search` only the side cap itself is tried, and its place comes back even when the
  // contact is not on the boundary, so callers must test `coedge`. With it the walk goes on from
  // cap to cap until a contact is on the boundary, and gives an empty place if it first meets a
  // coedge that is no cap.
  for (COEDGE const* coedge : ring_from(side_cap, end == at_end)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (!segment || !segment->cap()) break;
    boundary_place place{segment->contact(end)};
    place.coedge = place.contact->sequence_coed(edge_side_of_cross(end), place.t);
    if (place.coedge || !search) return place;
  }
  return {};
}

COEDGE* next_past_seam(COEDGE const* coedge) {
  COEDGE* next = coedge->next();
  return is_seam(next) ? next->partner()->next() : next;
}

// Finds the contact with the lowest parameter strictly between `low` and `high`. Each hit lowers
// `high`, so the order of the support's list does not matter: between 0 and 1, a contact at 0.7 is
// taken and then gives way to one at 0.3.
blend_int const* first_contact_on(COEDGE const* coedge, double low, double high, blend_int const* except) {
  blend_int const* first = nullptr;
  for (blend_int const* contact = except->support()->first_int(); contact; contact = contact->next()) {
    double t = 0.0;
    if (contact != except && contact->boundary() && contact->sequence_coed(entering_side, t) == coedge && low < t &&
        t < high) {
      first = contact;
      high = t;
    }
  }
  return first;
}

// Along the loop of the support; null when the walk comes right round without one.
blend_int const* next_boundary_contact(boundary_place const& from) {
  // The coedge of `from` is searched in two parts, beyond `from.t` here and before it only after
  // the rest of the loop, so that contacts are met in boundary order.
  blend_int const* found = first_contact_on(from.coedge, from.t, d3_large_value, from.contact);
  COEDGE const* coedge = next_past_seam(from.coedge);
  // The count ends the walk even if stepping over seams never leads back to the first coedge.
  for (auto left = ring_of(from.coedge).size(); !found && coedge && coedge != from.coedge && left > 0; --left) {
    found = first_contact_on(coedge, -d3_large_value, d3_large_value, from.contact);
    coedge = next_past_seam(coedge);
  }
  return found ? found : first_contact_on(from.coedge, -d3_large_value, from.t, from.contact);
}

// The change of the face's parameters along the whole spring, with no jump at a seam.
std::optional<QELpar_vec> spring_travel(support_entity const& support, surface const& sf) {
  curve const* spring = support.point_curve->cur();
  // An unbounded spring has no two ends to compare.
  if (!spring || !spring->param_range().finite()) {
    QEL_TRACE(nblend_module_header, 10,
              "\n\n!!!*** ERROR : Could not find support face spring curve or pcurve ***!!!\n\n");
    return std::nullopt;
  }
  std::unique_ptr<pcurve> const image = support.pp_pcur ? support.pp_pcur->pcur() : nullptr;
  QELinterval const range = image ? image->param_range() : spring->param_range();
  QELpar_pos start;
  QELpar_pos end;
  find_coedge_end_uv_params(spring, image.get(), spring->eval_position(range.start_pt()),
                            spring->eval_position(range.end_pt()), range, sf, sf.param_period_u(), sf.param_period_v(),
                            NULL_REF, start, end);
  return end - start;
}

// The same along the boundary, from the start of one coedge to the end of another.
QELpar_vec boundary_travel(COEDGE const* from, COEDGE const* to, surface const& sf) {
  QELpar_vec travel;
  COEDGE const* coedge = from;
  for (auto left = ring_of(from).size(); coedge && left > 0; --left, coedge = next_past_seam(coedge)) {
    QELpar_pos start;
    QELpar_pos end;
    find_coedge_end_uv_params(coedge, sf, sf.param_period_u(), sf.param_period_v(), NULL_REF, NULL_REF, NULL_REF, start,
                              end);
    // Coedges count in full, even those that a contact divides, and the sum is not reduced to one
    // period: steps of 4 and 3 in u give 7 even where the period is 6.
    travel += end - start;
    if (coedge == to) break;
  }
  return travel;
}

// Of a whole turn of the blend surface.
double fraction_covered(ATT_BL_SEG const& side_cap, surface const& blend_surface) {
  auto const v_at = [&](blend_int const* contact) {
    QELpar_pos guess;
    return blend_surface.param(contact->point(), contact->blend_uv_guess(guess)).v;
  };
  double const turns = (v_at(side_cap.end()) - v_at(side_cap.start())) / blend_surface.param_period_v();
  double const fraction = side_cap.support()->reversed ? -turns : turns;
  // A negative share is wrapped into one turn: with a period of 4, going from v = 3 to v = 2 gives
  // -0.25, which becomes 0.75. On a reversed support the same values give 0.25.
  return fraction < 0.0 ? fraction - std::floor(fraction) : fraction;
}

// On a blend that closes on itself, a side cap between two neighbouring contacts may be the long way round.
bool goes_the_long_way(COEDGE const* side_cap, boundary_place const& start, boundary_place const& end) {
  surface const& blend_surface = side_cap->face()->geometry()->equation();
  if (SUR_is_cone(blend_surface) || !blend_surface.periodic_v()) return false;
  ATT_BL_SEG const& segment = *segment_of(side_cap);
  auto const* face = entity_cast<FACE>(segment.support()->entity);
  if (!face) {
    QEL_TRACE(nblend_module_header, 10, "\n\n!!!*** ERROR : Support entity is not a FACE, as expected ***!!!\n\n");
    return false;
  }
  surface const& sf = face->geometry()->equation();
  std::optional<QELpar_vec> const spring = spring_travel(*segment.support(), sf);
  if (!spring) return false;
  bool const spans_u = sf.periodic_u() && std::fabs(spring->du) > QELresabs;
  bool const spans_v = sf.periodic_v() && std::fabs(spring->dv) > QELresabs;
  // With no spring travel in a periodic direction of the support there are no directions to
  // compare, so the share of a turn decides.
  if (!spans_u && !spans_v) return fraction_covered(segment, blend_surface) > sheet_endcap_fraction.value();

  QELpar_vec const boundary = boundary_travel(start.coedge, end.coedge, sf);
  bool const rises = (spans_u && boundary.du > 0.0) || (spans_v && boundary.dv > 0.0);
  // A boundary that neither rises nor falls in those directions settles nothing, and the answer is
  // false.
  if (!rises && !(spans_u && boundary.du < 0.0) && !(spans_v && boundary.dv < 0.0)) return false;
  bool const spring_rises = (spans_u ? spring->du : spring->dv) > 0.0;
  // On a support that is not reversed, true means that spring and boundary run opposite ways: du =
  // 6 against du = -6 gives (true == false) == false, which is true. On a reversed support it
  // means that they run the same way.
  return (spring_rises == rises) == segment.support()->reversed;
}

}  // namespace

bool check_sheet_endcap(COEDGE* side_cap, contact_side side) {
  if (!is_side_cap(find_seg_attrib(side_cap)) || side_cap->next() == side_cap) return false;
  // Only one end may be looked for beyond the cap itself: the start on the entering side, the end
  // on the leaving side.
  boundary_place const start = place_at_end(side_cap, at_start, side == entering_side);
  // The walk needs a free edge to start from, one without a partner, in a loop that is not a hole.
  if (!start.coedge || start.coedge->partner() || is_hole_loop(start.coedge->loop())) return false;
  boundary_place const end = place_at_end(side_cap, at_end, side == leaving_side);
  if (!end.coedge) return false;

  blend_int const* next = next_boundary_contact(start);
  if (!next) {
    QEL_TRACE(nblend_module_header, 10, "\n\n!!!*** ERROR : Failed to find end blend_int on support face ***!!!\n\n");
    return false;
  }
  return next != end.contact || goes_the_long_way(side_cap, start, end);
}

}  // namespace qel
