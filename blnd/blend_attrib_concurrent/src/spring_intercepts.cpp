/*
 * Finds where the springs cross the boundaries of the support faces, and makes the march stop
 * there. find_marching_intercepts fills spring_ints for both sides, with a search chosen by
 * whether each support is a face or an edge, and then classes the entries. Later stop_at_intercept
 * compares a step with those lists and, if a crossing lies within it, tries to put a slice there
 * in place of the stepped one. The processed flag, shared through the lists, keeps a crossing from
 * being met again. The lists can also be taken over from another blend between the same faces.
 */
#include "blnd/blend_attrib_concurrent/spring_intercepts.hpp"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_concurrent/coedge_intercept.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

support_face* face_support(march_record const& march, int side) {
  support_entity* const support = march.support(side);
  if (!is_FACE(support->entity)) sys_error(BL_INTERNAL_ERR);
  return static_cast<support_face*>(support);
}

// The ball may touch the surface of a face beyond its boundary.
void widen_support(march_record& march, int side) {
  support_face& support = *face_support(march, side);
  surface& shape = *support.sf();
  QELpar_box const own = shape.param_range(support.get_box());
  // An unbounded range has no ends to move outwards, so the surface is left as it is.
  if (own.infinite()) return;
  surface_derivs const middle = shape.eval_derivs(own.mid(), 1);
  if (middle.Su().len() < QELresmch || middle.Sv().len() < QELresmch) sys_error(BL_INTERNAL_ERR);
  // A length divided by the size of a derivative gives a parameter distance. With a radius of 3
  // and an Su of length 2, the reach is 6 and the u range grows by 3 at each end. The rate at the
  // middle stands for the whole face.
  double const reach = 2.0 * march.radius(0.0, side);
  double const in_u = reach / middle.Su().len();
  double const in_v = reach / middle.Sv().len();
  QELpar_box const wide(QELinterval(own.u_range().start_pt() - in_u, own.u_range().end_pt() + in_u),
                        QELinterval(own.v_range().start_pt() - in_v, own.v_range().end_pt() + in_v));
  shape.unlimit();
  std::unique_ptr<BOUNDED_SURFACE> widened = BSF_make_bounded_surface(&shape, extend_surface(shape, wide));
  // The slices already made refer to the old bounded surface by plain pointer. They must be moved
  // to the new one before the assignment below lets go of the old, and each uv is read before its
  // svec is replaced.
  for (blend_slice* slice = march.first_slice; slice; slice = slice->next) {
    QELpar_pos const uv = slice->get_fsupp_uv(side);
    slice->svec[side].emplace(widened.get(), uv);
    slice->nderivs = 0;
    slice->eval_derivs(2);
  }
  march.support_surface[side] = std::move(widened);
}

// The parameters of the foot of a place on the coedge. At a pole no way leads on from there, so they are those of
// places around it.
std::vector<QELpar_pos> guesses_at(surface const& shape, COEDGE* coedge, double t, double step) {
  QELposition const point = coedge_param_pos(coedge, t);
  QELpar_pos const uv = shape.param(point);
  surface_derivs const there = shape.eval_derivs(uv, 1);
  // Where either derivative shrinks to nothing, the parameters of the point itself are no use for
  // iterating.
  if (there.Su().len() > QELresabs && there.Sv().len() > QELresabs) return {uv};
  QELunit_vector const along = coedge_param_dir(coedge, t);
  QELunit_vector const normal = coedge_param_norm(coedge, t);
  std::vector<QELpar_pos> around;
  // Six places are tried, one step each way along three directions at right angles. Since both
  // ways are used, a negative step gives the same places in another order.
  for (double const way : {step, -step}) {
    for (QELvector const& to : {along * normal, QELvector(normal), QELvector(along)}) {
      around.push_back(shape.param(point + way * to));
    }
  }
  return around;
}

// In whatever period is nearest to another place.
QELpar_pos nearest_params(surface const& shape, QELpar_pos uv, QELpar_pos const& to) {
  // With a period of 2 pi, 6.2 seen from 0.1 becomes about -0.083, so two places on either side of
  // the seam can be compared directly.
  for (int const direction : {u_direction, v_direction}) {
    uv[direction] = nearest_periodic(uv[direction], shape.period(direction), to[direction]);
  }
  return uv;
}

// Both parameters must agree. Periods are not allowed for here, so that has to be done beforehand
// where it matters.
bool same_params(QELpar_pos const& a, QELpar_pos const& b) {
  double const tolerance = 100.0 * QELresnor;
  return std::abs(a.u - b.u) < tolerance && std::abs(a.v - b.v) < tolerance;
}

// Where to look for crossings from. Near a corner they lie about a radius from it, and at the corner itself the surface
// may have no directions.
std::vector<double> starts_along(COEDGE const* coedge, double radius) {
  QELinterval const range = coedge->param_range();
  std::vector<double> starts;
  if (coedge->edge()->periodic()) {
    constexpr int round_ring = 8;  // A spring may cross it several times.
    // The starts are the middles of eight equal parts, at shares 0.0625, 0.1875 and so on, so none
    // lies at the end of the range.
    for (int i = 0; i < round_ring; ++i) starts.push_back(range.interpolate((i + 0.5) / round_ring));
    return starts;
  }
  for (double const share : {0.0, 0.2, 0.5, 0.8, 1.0}) starts.push_back(range.interpolate(share));
  if (is_linear_edge(coedge->edge())) return starts;
  // A radius of 1 on an edge of length 10 adds starts at 0.1 and 0.9. From a share of 0.2 upwards
  // the fixed starts are near enough to the corner, or the edge is short.
  double const share = radius / coedge->edge()->length();
  if (share < 0.2) starts.insert(starts.end(), {range.interpolate(share), range.interpolate(1.0 - share)});
  return starts;
}

// The partner coedge lies on the same face where a closed surface is joined to itself.
bool across_own_seam(COEDGE const* coedge) { return coedge->partner() && coedge->partner()->face() == coedge->face(); }

}  // namespace

// The list is emptied first, so searching a side again does not add to what was found before.
void march_record::find_spring_intercepts(int side) {
  spring_ints[side].clear();
  if (!is_FACE(support(side)->entity)) {
    find_edge_transitions(side);
  } else if (is_FACE(support(1 - side)->entity)) {
    find_crossings_between_faces(side);
  } else {
    find_crossings_beside_edge(side);
  }
}

// Looks for balls that touch this face on one of its coedges and the other surface anywhere in its
// widened range. Each coedge is tried from several starts, since one iteration finds at most one
// crossing.
void march_record::find_crossings_between_faces(int side) {
  int const other = 1 - side;
  support_face& own = *face_support(*this, side);
  support_face& opposite = *face_support(*this, other);
  // Taken from the opposite face's own box before widening, so that a guess that falls outside it
  // is brought back to the middle of the face.
  QELpar_box const within = opposite.sf()->param_range(opposite.get_box());
  widen_support(*this, other);
  double const offsets[] = {offset_sign() * radius(0.0, 0), offset_sign() * radius(0.0, 1)};

  for (COEDGE* coedge : coedges_of(own.face())) {
    if (!coedge->edge()->geometry()) continue;
    for (double const start : starts_along(coedge, radius(0.0, side))) {
      bl_sided_par_pos uv, other_uv;
      double t = start;
      // On success the iteration leaves its answer in uv, other_uv and t. none_of stops at the
      // first guess that succeeds, so those values are still that guess's when the crossing is
      // stored.
      auto const leads_there = [&](QELpar_pos guess) {
        if (!within.infinite()) {
          if (!(within.u_range() >> guess.u)) guess.u = within.mid().u;
          if (!(within.v_range() >> guess.v)) guess.v = within.mid().v;
        }
        return iterate_to_coed_intercept(coedge, start, *own.sf(), *opposite.sf(), guess, offsets[side], offsets[other],
                                         uv, other_uv, t) == iter_success;
      };
      if (std::ranges::none_of(guesses_at(*opposite.sf(), coedge, start, offsets[other]), leads_there)) continue;
      // Several starts often lead to the same crossing, perhaps a whole period apart, so the new
      // parameters are brought near the known ones before comparing.
      auto const known = [&](spring_intercept const& found) {
        return same_params(found.this_uv, nearest_params(*own.sf(), uv, found.this_uv));
      };
      if (std::ranges::any_of(spring_ints[side], known)) continue;
      spring_intercept& found = spring_ints[side].emplace_back();
      found.kind = spring_intercept::on_face_beside_face;
      found.this_uv = uv;
      found.other_uv = other_uv;
      found.pos = own.sf()->eval_position(uv);
      found.coedge = coedge;
      found.coedge_par = t;
    }
  }
}

// The ball touches the face at its boundary, and the edge across from there.
void march_record::find_crossings_beside_edge(int side) {
  // Here it is the searched side that is widened, because the other support is a curve. The new
  // surface is the one passed to the iteration below.
  widen_support(*this, side);
  curve const& path = *static_cast<support_edge*>(support(1 - side))->crv();
  double const height = offset_sign() * radius(0.0, side);
  for (COEDGE* coedge : coedges_of(face_support(*this, side)->face())) {
    if (!coedge->edge()->geometry()) continue;
    QELinterval const range = coedge->param_range();
    for (double const share : {0.2, 0.5, 0.8, 0.0, 1.0}) {
      if ((share == 0.0 || share == 1.0) && !coedge->edge()->periodic()) continue;
      std::optional<coedge_intercept> const met = iterate_to_coed_intercept(
          coedge, range.interpolate(share), support_surface[side].get(), path, height, radius(0.0, 1 - side));
      // The iteration can also settle beyond the ends of the coedge, and that is no crossing of
      // this boundary.
      if (!met || !met->on_coedge) continue;
      if (std::ranges::any_of(spring_ints[side],
                              [&](auto const& known) { return same_params(known.this_uv, met->uv); }))
        continue;
      spring_intercept& found = spring_ints[side].emplace_back();
      found.kind = spring_intercept::on_face_beside_edge;
      found.this_uv = met->uv;
      found.other_s = met->other_param;
      found.pos = support_surface[side]->sf().eval_position(met->uv);
      found.coedge = coedge;
      found.coedge_par = met->coedge_param;
    }
  }
}

// The order of the lists is left alone: only edge_class is set, and only for crossings of smooth
// edges. An entry already known to be beyond its edge keeps that class.
void march_record::order_spring_intercepts_3() {
  for (spring_intercept_list& list : spring_ints) {
    for (spring_intercept& found : list) {
      if (!found.coedge || found.edge_class == spring_intercept::beyond_edge || !edge_is_smooth(found.coedge->edge()))
        continue;
      bool const at_seam = across_own_seam(found.coedge);
      found.edge_class = at_seam ? spring_intercept::at_smooth_seam : spring_intercept::at_smooth_edge;
    }
  }
}

// A crossing at the start counts as lying between the first slice and the next, so a march that
// carries on would meet it straight away if it stayed in the list.
void march_record::suppress_intercepts_at_first_slice() {
  for (int const side : {0, 1}) {
    QELposition const& start = first_slice->get_spring_pos(side);
    std::erase_if(spring_ints[side], [&](spring_intercept const& found) { return same_point(found.pos, start); });
  }
}

void march_record::find_marching_intercepts() {
  if (turns_on_the_spot()) return;  // They are met in order.
  // A side with a face goes first. When the other side is an edge, the face's crossings and
  // widened surface are there by the time the edge is searched.
  int const first = is_FACE(support(0)->entity) ? 0 : 1;
  for (int const side : {first, 1 - first}) find_spring_intercepts(side);
  find_pointy_end_intercepts();
  find_missed_end_faces();
  order_spring_intercepts_3();
  // This has to come last, since it removes entries from lists that the calls above fill.
  if (march_state == march_carries_on_forwards || march_state == march_carries_on_backwards) {
    suppress_intercepts_at_first_slice();
  }
}

// Takes the crossings from a blend on one of the sheet faces if it has the same two support faces
// in the same order, so that the sides match. Both of its lists must have entries. They are moved
// and not copied, which leaves the other march with none.
bool ATTRIB_CONC_BLEND::found_existing_intercepts(ENTITY_LIST const& sheet_faces) {
  std::vector<ENTITY*> const own = supports();
  if (own.size() != 2 || !std::ranges::all_of(own, is_FACE)) return false;
  for (FACE const* face : sheet_faces.array<FACE>()) {
    ATTRIB_EXPBLEND const* const mark = find_expblend_attrib(face);
    auto* const other = mark ? entity_cast<ATTRIB_CONC_BLEND>(mark->imp_blend()) : nullptr;
    if (!other || other == this || other->supports() != own) continue;
    spring_intercept_list(&known)[2] = other->march()->spring_ints;
    if (known[0].empty() || known[1].empty()) continue;
    for (int const side : {0, 1}) {
      march_->spring_ints[side] = std::move(known[side]);
      // A list that has been moved from need not be empty, so it is cleared explicitly.
      known[side].clear();
    }
    return true;
  }
  return false;
}

// The dot product is negative inside the sphere that has the two spring positions at the ends of a
// diameter. From (0,0,0) to (4,0,0), a crossing at (1,1,0) gives -2 and lies between, while
// (5,0,0) gives 5 and does not. The two ends give zero, so they are tested separately.
bool march_record::intercept_is_between_slices(blend_slice const& first, blend_slice const& second,
                                               spring_intercept const& found, int side) const {
  QELposition const& from = first.get_spring_pos(side);
  QELposition const& to = second.get_spring_pos(side);
  return same_point(found.pos, from) || same_point(found.pos, to) || (from - found.pos) % (to - found.pos) < 0.0;
}

// Whether the two say that one ball touches both places.
bool march_record::opposite_ints_belong_to_same_slice(spring_intercept const& left,
                                                      spring_intercept const& right) const {
  // What one crossing records as its own contact is compared with what the other records as its
  // opposite contact. Positions are compared and not parameters, so a difference of a period does
  // no harm.
  auto const agree = [&](int side, spring_intercept const& own, spring_intercept const& opposite) {
    if (!support_surface[side]) {
      curve const& path = support_curve[side]->cu();
      return same_point(path.eval_position(own.this_s), path.eval_position(opposite.other_s));
    }
    surface const& shape = support_surface[side]->sf();
    return same_point(shape.eval_position(own.this_uv), shape.eval_position(opposite.other_uv));
  };
  return agree(0, left, right) && agree(1, right, left);
}

// Both uv and t are filled for both sides, as make_slice_at_pos picks the one that suits each
// support. The result is null if no slice can be made there.
std::unique_ptr<blend_slice> march_record::make_int_slice(spring_intercept const& found, int side) {
  QELpar_pos uv[2];
  double t[2];
  uv[side] = found.this_uv;
  uv[1 - side] = found.other_uv;
  t[side] = found.this_s;
  t[1 - side] = found.other_s;
  return blend_slice::make_slice_at_pos(side, found.pos, uv, t, this);
}

// Between the two slices, the intercept on each side that lies nearest to the first.
march_record::met_intercepts march_record::intercepts_between(blend_slice const& from, blend_slice const& to) {
  met_intercepts met = {};
  for (int const side : {0, 1}) {
    QELposition const& start = from.get_spring_pos(side);
    for (spring_intercept& found : spring_ints[side]) {
      // Crossings dealt with in earlier steps are passed over, and of those left the one nearest
      // in a straight line is kept.
      if (found.processed || !intercept_is_between_slices(from, to, found, side)) continue;
      if (!met[side] || distance(found.pos, start) < distance(met[side]->pos, start)) met[side] = &found;
    }
  }
  return met;
}

// Near a point where the springs meet, they may run farther than the spine, and so past the point within one step.
march_step march_record::stop_at_pointy_end_passed(blend_slice* previous, met_intercepts const& met) {
  // With a step of 1.0 and springs 1.4 and 0.9 away from the end, the reach is 1.4. It is never
  // less than the step.
  double reach = step;
  for (spring_intercept const* end : met) {
    if (!end) continue;
    for (int const side : {0, 1}) reach = std::max(reach, distance(end->pos, previous->get_spring_pos(side)));
    if (march_step const last = stop_at_pointy_end(previous, reach); last.slice) return last;
  }
  return {};
}

// The slice at the intercept that the spine comes to first, with whatever is crossed there. It may fail to be made: a
// crossing on the right then counts as passed, and one on the left is looked for again.
march_record::intercept_slice march_record::first_slice_at(blend_slice const& previous, met_intercepts const& met) {
  std::unique_ptr<blend_slice> at[2];
  for (int const side : {0, 1}) {
    if (met[side]) at[side] = make_int_slice(*met[side], side);
  }
  auto const gap = [&](int side) { return distance(at[side]->spine_pos, previous.spine_pos); };
  // A side without a slice gives way to the other, and equal gaps go to the right. With gaps of
  // 0.2 and 0.5 the left comes first.
  int const first = !at[0] ? 1 : !at[1] ? 0 : gap(0) < gap(1) ? 0 : 1;
  bool const both = met[0] && met[1] && opposite_ints_belong_to_same_slice(*met[0], *met[1]);
  intercept_slice found{std::move(at[first]), {}};
  for (int const side : {0, 1}) {
    // The farther crossing is reported only if the same ball makes both. Otherwise it stays
    // unprocessed for a later step to find.
    if (side == first || both) found.crossed[side] = met[side];
  }
  return found;
}

march_step march_record::stop_at_intercept(blend_slice* previous, std::unique_ptr<blend_slice> stepped) {
  auto const pointy = [](spring_intercept const* found) {
    return found && found->edge_class == spring_intercept::at_pointy_end;
  };
  met_intercepts met = intercepts_between(*previous, *stepped);
  // A pointy end is tried only when no ordinary crossing lies in the step. With nothing met at all
  // the call below simply returns an empty result.
  if (std::ranges::all_of(met, [&](spring_intercept const* found) { return !found || pointy(found); })) {
    if (march_step const last = stop_at_pointy_end_passed(previous, met); last.slice) return last;
  }
  std::ranges::replace_if(met, pointy, nullptr);  // There is no boundary to cross.
  if (!met[0] && !met[1]) return {link(previous, std::move(stepped)), {}};

  auto [slice, crossed] = first_slice_at(*previous, met);
  for (spring_intercept* found : crossed) {
    // Marked before the slice is tested, so that a crossing at which no slice could be made does
    // not hold up every later step.
    if (found) found->processed = true;
  }
  // The full step is kept, but what was crossed is still reported.
  if (!slice) return {link(previous, std::move(stepped)), {crossed[0], crossed[1]}};
  // A slice here would coincide with the previous one, so the previous slice is returned with the
  // crossings and the step is dropped.
  if (distance(slice->spine_pos, previous->spine_pos) < QELresabs) return {previous, {crossed[0], crossed[1]}};
  // make_int_slice is given no v, so the new slice is placed relative to the previous one before
  // it is evaluated and linked.
  place_beyond(*previous, *slice);
  slice->eval_derivs(2);
  return {link(previous, std::move(slice)), {crossed[0], crossed[1]}};
}

}  // namespace qel
