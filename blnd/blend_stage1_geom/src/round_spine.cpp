// The spine of a constant round from the analytic offsets of its supports, either of which may collapse.

#include "blnd/blend_stage1_geom/src/round_spine.hpp"
#include "blnd/blend_stage1_geom/src/blend_region.hpp"

#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_stage1_geom/src/offset_shortcut.hpp"
#include "blnd/blend_stage1_geom/src/offset_surfaces.hpp"
#include "blnd/blend_stage1_geom/src/spine_from_offsets.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// Finds where the centre of a constant-radius ball runs while it touches both supports of a round.
// Both supports are copied, made to face consistently and replaced by their analytic offsets, and
// the kinds of the two offsets decide how they are intersected: a point against anything, a curve
// against a curve or surface, or two surfaces. Three outcomes stay apart on the way: no spine, an
// unset spine and a found one. The round's defining plane is shared state, adjusted for a local
// operation before the offsets are made and perhaps moved again once a point spine is known.
bool round_is_set(ATTRIB_CONST_ROUND& round) {
  return round.left_face() && round.left_tw_surf() && round.right_face() && round.right_tw_surf() &&
         !round.def_plane().undefined();
}

std::unique_ptr<surface> consistent_support(ATTRIB_CONST_ROUND& round, blend_side side) {
  std::unique_ptr<surface> support = oriented_support(&round, side);
  COEDGE const* coedge = round.blended_edge() ? round.blended_edge()->coedge() : nullptr;
  // On a consistently oriented sheet the two coedges of an edge run opposite ways, so equal senses
  // mean that the faces disagree. Turning the right copy lets one signed offset serve both
  // supports. Without an edge or a partner there is nothing to compare, and the copy stays as it
  // is.
  if (side == right_side && coedge && coedge->partner() && coedge->sense() == coedge->partner()->sense())
    support->negate();
  return support;
}

namespace {

template <class Record>
std::optional<point_cur> nearest_hit(std::unique_ptr<Record> const& hits, QELposition const& root) {
  // A later hit must be strictly nearer to replace the first, so of equally near ones the earliest
  // is kept. An empty list gives no point.
  Record const* nearest = hits.get();
  for (Record const& hit : records_of(hits)) {
    if (distance(hit.int_point, root) < distance(nearest->int_point, root)) nearest = &hit;
  }
  return nearest ? std::optional(point_cur(nearest->int_point, 0.0)) : std::nullopt;
}

// An unset offset holds nothing, so a point offset beside a support without an analytic offset
// ends in no spine.
bool holds(point_cur_surf const& offset, QELposition const& point) {
  if (offset.is_point()) return same_point(offset.pos(), point);
  if (offset.is_curve()) return offset.cur() && offset.cur()->test_point_tol(point);
  return offset.is_surface() && offset.surf() && offset.surf()->test_point_tol(point);
}

// The answers are: none, when there is no spine; unset, when there may be one without a closed form.
class offset_supports {
 public:
  // Both supports get the same lift, for example -5 for a convex round of radius 5 and +5 for a
  // concave one, which relies on their facing consistently. When the springs are found from the
  // spine, signed_radius has the opposite sign, since that step leads back from the centre to the
  // support.
  explicit offset_supports(ATTRIB_CONST_ROUND& round)
      : round_(round), section_(round.def_plane()), lift_(round.convex() ? -round.radius() : round.radius()) {
    for (blend_side const side : {left_side, right_side}) {
      supports_[side] = consistent_support(round, side);
      offsets_[side] = offset_surface(*supports_[side], lift_);
    }
  }

  bool any_point() const { return offsets_.left.is_point() || offsets_.right.is_point(); }

  // A tube that the ball fills, beside a free-form face. It gives a terminator, or else that face needs its offset.
  ffblend_geom_ptr tube_against_spline(bool without_sections, QELbox const& region) {
    for (blend_side const side : {left_side, right_side}) {
      if (!offsets_[side].is_curve() || offsets_[opposite(side)].kind() != pcs_unset ||
          !supports_[opposite(side)]->parametric())
        continue;
      if (ffblend_geom_ptr tip = check_terminator_along_edge(round_, *offsets_[side].cur(), side)) return tip;
      // The free-form offset is made only when neither end section is given, because with a
      // section spine() takes the centre from there. If none can be made, the offset stays unset
      // and so does the spine.
      std::unique_ptr<surface> const general =
          without_sections ? offset_surface(supports_[opposite(side)].get(), region, lift_) : nullptr;
      if (general) offsets_[opposite(side)] = point_cur_surf(*general);
    }
    return nullptr;
  }

  std::optional<point_cur> spine(turned_box const& region, segend const* start, segend const* end) const {
    QELbox const box = region.hull();
    // A point offset leaves no choice, so it is dealt with before curves and surfaces. The first
    // one found decides: either the other offset passes through it or there is no spine.
    for (blend_side const side : {left_side, right_side}) {
      if (!offsets_[side].is_point()) continue;
      return holds(offsets_[opposite(side)], offsets_[side].pos()) ? std::optional(offsets_[side].pc()) : std::nullopt;
    }
    if (offsets_.left.is_curve() && offsets_.right.is_curve())
      return between_cores(*offsets_.left.cur(), *offsets_.right.cur(), box);
    for (blend_side const side : {left_side, right_side}) {
      if (!offsets_[side].is_curve()) continue;
      // An end section already holds the centre, which saves the intersection; the start goes
      // before the end.
      if (start || end) return point_cur(pos_from_segend(start ? start : end), 0.0);
      return offsets_[opposite(side)].is_surface()
                 ? core_through(*offsets_[side].cur(), *offsets_[opposite(side)].surf(), box)
                 : point_cur();
    }
    surf_surf_list const branches = meeting_curves(box);
    if (!branches || !branches->cur) return point_cur();
    return spine_from_offsets(branches, round_.blended_edge(), section_, region, start, end);
  }

 private:
  std::optional<point_cur> between_cores(curve const& left, curve const& right, QELbox const& box) const {
    if (is_straight(&left) && is_straight(&right)) {
      auto const &a = as<straight>(left), &b = as<straight>(right);
      double s = 0.0, t = 0.0;
      if (!int_2_lines_3d(a.root_point, a.direction, b.root_point, b.direction, s, t)) return std::nullopt;
      // Lines that pass each other at a distance give two different points here, and then no ball
      // can touch both supports. The mean evens out what the equality test tolerates.
      QELposition const on_a = a.root_point + s * a.direction, on_b = b.root_point + t * b.direction;
      return on_a == on_b ? std::optional(point_cur(interpolate(0.5, on_a, on_b), 0.0)) : std::nullopt;
    }
    QEL_TRACE_ITEMS(blending_module_header, 30, "\nIntersecting offsets:", "\nLeft curve:", left,
                    "\nRight curve:", right);
    // No crossing of two cores means that there is no spine, whereas core_through answers a miss
    // with an unset one.
    std::optional<point_cur> found = nearest_hit(int_cur_cur(left, right, box), section_.root_point);
    QEL_TRACE(blending_module_header, 30, found ? "\nFound spine point at " : "\nNo spine point found");
    if (found) QEL_TRACE_ITEMS(blending_module_header, 30, found->pos());
    return found;
  }

  point_cur core_through(curve const& core, surface const& offset, QELbox const& box) const {
    constexpr double unfitted = 1000.0;
    // An intcurve with a fit tolerance of 1000 or more goes to d3_cu_sf_int, with the parameter
    // ranges that curve and surface have in the box. One fitted to 0.001, or a core that is no
    // intcurve, goes to int_cur_sur.
    bool const without_approximation = is_intcurve(&core) && as<intcurve>(core).fitol() >= unfitted;
    curve_surf_list const hits = without_approximation
                                     ? d3_cu_sf_int(core, core.param_range(box), offset, offset.param_range(box))
                                     : int_cur_sur(core, offset, {}, box);
    return nearest_hit(hits, section_.root_point).value_or(point_cur());
  }

  surf_surf_list meeting_curves(QELbox const& box) const {
    // This works from the supports and the lift, not from the offsets, so it is tried even if an
    // offset is unset. The general intersection below needs two offset surfaces.
    surf_surf_list lines = simple_offset_int(*supports_.left, lift_, *supports_.right, lift_);
    QEL_TRACE(blending_module_header, 30, "\n   simple_offset_int %s.", lines ? "succeeded" : "failed");
    for (surf_surf_int const& line : records_of(lines)) QEL_TRACE_ITEMS(blending_module_header, 40, line);
    if (lines || !offsets_.left.is_surface() || !offsets_.right.is_surface()) return lines;
    return int_surf_surf(*offsets_.left.surf(), *offsets_.right.surf(), box);
  }

  ATTRIB_CONST_ROUND& round_;
  plane section_;
  double lift_;
  left_and_right<std::unique_ptr<surface>> supports_;
  left_and_right<point_cur_surf> offsets_;
};

void follow_local_operation(ATTRIB_CONST_ROUND& round) {
  FACE const* face = entity_cast<FACE>(round.owner());
  if (!round.lop() || !face || !face->loop()) return;
  COEDGE const* coedge = face->loop()->start();
  plane section = round.def_plane();
  bool const moved = round.lop()->adjust_help_point(coedge, section.root_point, coedge->edge()->param_range().mid_pt());
  round.set_def_plane(section);
  QEL_TRACE_ITEMS(blending_module_header, 30, "\ndef_plane ", moved ? "" : "not ", "adjusted in lop case now", section);
}

// The root must show which way round a point spine the blend lies, so it cannot be that point.
void move_root_off(ATTRIB_CONST_ROUND& round, QELposition const& centre) {
  constexpr double share = 0.1;
  plane section = round.def_plane();
  if (!round.blended_edge() || section.root_point != centre) return;
  // Only the part across the normal is used, so the root stays within its plane. With the middle
  // of the edge 3 away in the plane, the root moves by 0.3.
  section.root_point +=
      share * perpendicular_part(round.blended_edge()->mid_pos() - section.root_point, section.normal);
  round.set_def_plane(section);
  QEL_TRACE_ITEMS(blending_module_header, 40, "\n*** def_plane root-point changed: new ", section);
}

}  // namespace

ffblend_geom_ptr ATTRIB_CONST_ROUND::find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start,
                                                        segend* end, opt_ref<QELbox const> region) {
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nfind_ffblend_spine: start_segend ", start ? "" : "null",
                  " end_segend ", end ? "" : "null", "\ndef_plane is", def_plane());
  if (region) QEL_TRACE_ITEMS(blending_module_header, 20, "\nregion is ", *region);
  if (!round_is_set(*this)) return nullptr;
  follow_local_operation(*this);

  // The constructor copies the defining plane, so the adjustment for a local operation has to come
  // first.
  offset_supports offsets(*this);
  if (offsets.any_point() && !offsets_may_shrink_to_a_point()) return nullptr;
  if (ffblend_geom_ptr tip = offsets.tube_against_spline(!start && !end, region.value_or(QELbox::everywhere())))
    return tip;

  turned_box const working = lop()    ? lop()->box()
                             : region ? *region
                                      : region_along_edge(*this, open_at_start, open_at_end, start, end);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nfind_ffblend_spine: working box is", working.hull(),
                  "\nd_plane: ", def_plane());
  std::optional<point_cur> spine = offsets.spine(working, start, end);
  // Null says that there is no spine. An unset spine still goes into a geometry, so that the
  // caller can tell the two cases apart.
  if (!spine) return nullptr;
  if (spine->is_point()) move_root_off(*this, spine->pos());

  ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
  geom->spine = std::move(*spine);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nresult is ", *geom);
  return geom;
}

}  // namespace qel
