/*
 * Finds the slices, cross-sections of a variable blend, that close it at its start or end. An
 * end_search settles on a parameter of the defining curve, then tries a given section, the closure
 * of a ring, a vertex where the supports are tangent and lastly the springs, stopping at the first
 * that yields slices. Its chain is moved to suit the turn of the opposite end, and a slice from a
 * blended vertex goes in front. Some routes also write to the blend's legal range or contact list,
 * so a search is more than a query.
 */
#include "blnd/blend_stage1_geom_var/end_slices.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/intercept_help_points.hpp"
#include "blnd/blend_stage1_geom_var/section_slices.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

using slice_chain = std::vector<v_bl_contacts>;

constexpr double tangent_normals = 5.0;  // in QELresabs, between unit normals

double end_of(QELinterval const& range, blend_end end) { return end == at_start ? range.start_pt() : range.end_pt(); }

bool between(COEDGE const* a, COEDGE const* b, FACE const* left, FACE const* right) {
  return a && b && ((a->face() == left && b->face() == right) || (a->face() == right && b->face() == left));
}

// Slopes of the radius mean nothing before the blend is calibrated.
int slice_level(ATTRIB_VAR_BLEND const& att) { return att.radius_form() != two_ends || att.calibrated() ? 1 : 0; }

// The first edge, by way of a coedge of the face, that the other face shares.
COEDGE* first_shared(FACE const* face, FACE const* other) {
  for (COEDGE* const coedge : coedges_of(face)) {
    // The coedge returned is the one on face, so its partner lies on other; start_on relies on
    // this when it steps on from the partner.
    if (coedge->partner() && coedge->partner()->face() == other) return coedge;
  }
  return nullptr;
}

// Whether a slice at the boundary of a support may serve as an end slice.
bool incpt_slice_ok(v_bl_contacts const& slice, ATTRIB_VAR_BLEND const& att, blend_end end) {
  // The smaller radius is tested, so one negative side is enough to refuse the slice.
  if (!slice.made() || std::min(slice.radius[blend_left], slice.radius[blend_right]) < 0.0) return false;
  if (!end_slices_keep_to_their_half()) return true;
  QELinterval const range = att.base_v_range();
  // Only the far end of the base range is a limit. For a range of 0 to 10, a start slice at -2 or
  // at 9 passes and one at 11 is refused.
  return end == at_start ? slice.v <= range.end_pt() : slice.v >= range.start_pt();
}

// The search for the slices that close one end.
class end_search {
 public:
  // The search begins at the end of the base range. A usable section replaces that with the foot
  // of its spine position on the defining curve.
  end_search(ATTRIB_VAR_BLEND& att, blend_end end, segend const* section)
      : att_(att),
        swept_(*att.blend_splsur()),
        end_(end),
        section_(section),
        edge_(att.blended_edge()),
        level_(slice_level(att)),
        v_(end_of(att.base_v_range(one_blend_serves_edges_between_the_same_faces()), end)) {
    bool const usable = section && section->spine_set && (sections_are_found_by_their_spine() || !edge_);
    if (!usable) return;
    // The end parameter is offered as a guess for the foot only while the edge still has both of
    // its own faces as the sides of the blend.
    bool const guessed = edge_ && side_coedge(edge_, left_side) && side_coedge(edge_, right_side) &&
                         side_coedge(edge_, left_side)->face() == att.left_face() &&
                         side_coedge(edge_, right_side)->face() == att.right_face();
    double const foot =
        swept_.def_curve().foot_param(section->spine_pos, guessed ? opt_ref<double const>(v_) : NULL_REF);
    // On the turn of the blend, which may run past the seam of a ring.
    v_ = nearest_periodic(foot, swept_.def_curve().param_period(), v_);
  }

  // The order matters: each route is tried only if those before it gave an empty chain. The
  // springs come last.
  slice_chain run() {
    if (slice_chain found = from_section(); !found.empty()) return found;
    if (slice_chain found = round_the_ring(); !found.empty()) return found;
    if (slice_chain found = where_faces_touch(); !found.empty()) return found;

    v_bl_contacts const across = swept_.eval_springs(v_, level_);
    // Without a slice straight across there is no starting slice to hand on, so the intercepts are
    // sought from null and may leave the chain empty.
    if (!across.made()) return where_springs_leave(nullptr);
    if (end_of_legal_range(across)) return last(across);
    slice_chain found = where_springs_leave(&across);
    // The slice straight across leads the chain, and the intercepts of the left and right springs
    // follow it.
    found.insert(found.begin(), across);
    return found;
  }

 private:
  // Nothing goes on beyond the slice.
  slice_chain last(v_bl_contacts const& slice) const {
    // The blend learns here that it cannot be swept past this parameter, so call this only for a
    // slice that really finishes it.
    swept_.update_legal_range(slice.v, end_);
    return {slice};
  }

  void keep_near_first(v_bl_contacts& slice) const {
    double const turn = swept_.def_curve().param_period();
    v_bl_contacts const* const first = att_.contacts().first();
    if (!end_slices_lie_near_the_first() || turn == 0.0 || !first) return;
    // A slice is moved only when it is more than a whole turn away. With a turn of 6 and the first
    // slice at 1, one at 8 becomes 2, while one at 6 stays where it is.
    if (std::fabs(slice.v - first->v) > turn + QELresnor) slice.v = nearest_periodic(slice.v, turn, first->v);
  }

  slice_chain from_section() const {
    v_bl_contacts const* const previous = sections_are_met_exactly() ? att_.contacts().closing_slice(end_) : nullptr;
    std::optional<v_bl_contacts> slice = vbl_slice_from_segend(section_, level_, end_ == at_start, &att_, v_, previous);
    if (!slice) return {};
    keep_near_first(*slice);
    // A section at which the blend dies out needs no corners, because nothing is swept beyond it.
    if (end_of_legal_range(*slice)) return last(*slice);
    slice_chain found{*slice};
    if (att_.radius_form() != fixed_distance) return found;
    // A chamfer by ranges must reach both corners of a slanted section.
    for (blend_surface_side const side : both_blend_sides) {
      // The section's own slice serves as the starting point for each corner. A corner that cannot
      // be reached is left out, so the chain has one to three slices.
      v_bl_contacts const corner = slice_through(section_->side_pos(side_at(side), end_), side, *slice);
      if (corner.made()) found.push_back(corner);
    }
    return found;
  }

  // Its contact on that side is as near to the point as the spring comes.
  v_bl_contacts slice_through(QELposition const& point, blend_surface_side side, v_bl_contacts slice) const {
    constexpr int max_iterations = 20;
    for (int i = 0; i < max_iterations && slice.made(); ++i) {
      QELvector const& along = slice.contact[side].d[0];
      // This is a Newton step along the spring's tangent. If the tangent has length 2 and the
      // point lies 6 ahead, the step is 12 / 4 = 3 in parameter, and 3 * 2 = 6 is the distance
      // compared with the tolerance.
      double const step = dot(point - slice.contact[side].P, along) / along.len_sq();
      if (std::abs(step) * along.len() < QELresmch) return slice;
      slice = swept_.eval_springs(slice.v + step, level_, &slice);
    }
    // Twenty steps without settling, or a slice that could not be made, give an empty slice, which
    // from_section recognises by made().
    return v_bl_contacts();
  }

  // A blend that goes right round ends with the slice that it starts with.
  slice_chain round_the_ring() const {
    // Only a surface that is periodic in v qualifies; any other goes on to the next route.
    if (swept_.v_closure() != PERIODIC) return {};
    v_bl_contacts const* const other = att_.contacts().closing_slice(opposite(end_));
    v_bl_contacts slice = other ? *other : swept_.eval_springs(v_, level_);
    if (!slice.made()) return {};
    // Both ends share one slice, a full v range apart. If the range is 6 long and the start slice
    // is at 1, the end slice is the same one at 7.
    if (other) slice.v += (end_ == at_start ? -1.0 : 1.0) * swept_.v_range().length();
    // The slice is put into the contact list here as well as returned, unlike those of the other
    // routes.
    end_ == at_start ? att_.contacts().set_first(slice) : att_.contacts().set_last(slice);
    return {slice};
  }

  // ---- Faces that are tangent at the end vertex

  EDGE* common_edge() const {
    FACE const *const left = att_.left_face(), *const right = att_.right_face();
    if (!left || !right) return nullptr;
    // A blended edge counts only if its first two coedges lie on the two present side faces, in
    // either order. Once the blend has moved on to another face there is no common edge.
    if (edge_) return between(edge_->coedge(), edge_->coedge()->partner(), left, right) ? edge_ : nullptr;
    COEDGE const* const shared = first_shared(right, left);
    return shared ? shared->edge() : nullptr;
  }

  VERTEX* end_vertex_of(EDGE const* common) const {
    // A closed edge has a single vertex, so its direction need not be worked out.
    if (common->start() == common->end()) return common->start();
    bool const runs_with_blend = side_coedge(common, left_side)->face() == att_.left_face();
    // The edge may run against the blend. If it does, the blend's start is at the edge's end
    // vertex: false == true is false, which selects end().
    return runs_with_blend == (end_ == at_start) ? common->start() : common->end();
  }

  // The support's evaluator at the vertex.
  SVEC at_vertex(blend_surface_side side, VERTEX const* vertex) const {
    SVEC point = swept_.support(side).svec();
    for (COEDGE const* const coedge : coedges_of(att_.side_face(side_at(side)))) {
      if (coedge->start() != vertex || !coedge->geometry()) continue;
      // The parameters from the coedge's pcurve are set first, so that relax starts from the right
      // place on the support before it moves to the vertex.
      point.overwrite(coedge->geometry()->equation().eval_position(coedge->start_param()));
      break;
    }
    point.relax(vertex->geometry()->coords());
    return point;
  }

  slice_chain where_faces_touch() const {
    EDGE const* const common = ends_may_lie_where_supports_touch() ? common_edge() : nullptr;
    if (!common) return {};
    for (blend_surface_side const side : both_blend_sides) {
      // Normals are compared below, so both supports must be surfaces and not, say, edges.
      if (swept_.support(side).type() != blend_support_surface) return {};
    }
    VERTEX const* const vertex = end_vertex_of(common);
    SVEC const left = at_vertex(blend_left, vertex), right = at_vertex(blend_right, vertex);
    // The normals must be parallel within QELresnor; otherwise the supports meet at an angle and
    // the springs decide.
    if (!left.has_params() || !right.has_params() || !parallel(left.N(), right.N(), QELresnor)) return {};
    return last(pinched_slice(swept_, v_, left, right));
  }

  // ---- Springs that run off their faces

  // The coedge beside which a spring leaves its face, and whether it is the blended edge's own.
  struct walk_start {
    COEDGE* coedge = nullptr;
    bool own = false;
  };

  // Picks the coedge from which to look for the spring's exit, from the best known to the least:
  // the blended edge's own, a neighbour of the edge shared with the new face, the one the section
  // met, then the first of the loop. It is null if the face has no loop.
  walk_start start_on(blend_side side) const {
    FACE* const face = att_.side_face(side);
    COEDGE* const own = edge_ ? side_coedge(edge_, side) : nullptr;
    // Forward is true for the left side at the end and the right side at the start, since the two
    // coedges of an edge run in opposite senses.
    bool const forward = (side == left_side) != (end_ == at_start);
    if (own && own->face() == face) return {seq_coed_actual(own, forward ? at_end : at_start), true};
    // The blend has moved on to a neighbouring face.
    if (COEDGE const* const shared = own ? first_shared(own->face(), face) : nullptr) {
      return {forward ? shared->partner()->next() : shared->partner()->previous(), false};
    }
    COEDGE* const met = section_ ? section_->side_intercept(side).coedge() : nullptr;
    if (met && met->face() == face) return {met, false};
    return {face && face->loop() ? face->loop()->start() : nullptr, false};
  }

  slice_chain where_springs_leave(v_bl_contacts const* across) const {
    slice_chain found;
    for (blend_side const side : {left_side, right_side}) {
      walk_start const start = start_on(side);
      // The direction repeats the one worked out in start_on; the two must be changed together.
      intercept_search const search{start.coedge, (side == left_side) != (end_ == at_start), start.own, index_of(side),
                                    end_};
      std::optional<v_bl_contacts> const slice = vbl_find_intercept(across, search, swept_);
      if (slice && incpt_slice_ok(*slice, att_, end_)) found.push_back(*slice);
    }
    return found;
  }

  // Being references, these let the const methods above alter the blend: last updates the legal
  // range and round_the_ring the contacts.
  ATTRIB_VAR_BLEND& att_;
  var_blend_spl_sur& swept_;
  blend_end end_;
  segend const* section_;
  EDGE* edge_;
  int level_;
  // Where along the defining curve the end is sought; fixed once the constructor is done.
  double v_;
};

// Puts the slices of one end within a turn of the other end's.
void choose_turn(slice_chain& chain, ATTRIB_VAR_BLEND& att, blend_end end) {
  double const turn = att.blend_splsur()->def_curve().param_period();
  v_bl_contacts const* const other = att.contacts().closing_slice(opposite(end));
  if (!ends_lie_on_one_turn() || turn == 0.0 || !other) return;
  // With a turn of 6 and the other slice at 1, start slices are brought into -5 to 1 and end
  // slices into 1 to 7, so an end slice at 9 becomes 3.
  QELinterval const reach =
      end == at_start ? QELinterval(other->v - turn, other->v) : QELinterval(other->v, other->v + turn);
  for (v_bl_contacts& slice : chain) slice.v = reduce_to_range(reach, turn, slice.v);
}

}  // namespace

// Tells whether the blend has shrunk to nothing at this slice, either because both radii vanish or
// because the supports have become tangent. A slice that was not made is never such an end.
bool end_of_legal_range(v_bl_contacts const& slice) {
  if (!slice.made()) return false;
  if (std::max(slice.radius[blend_left], slice.radius[blend_right]) < QELresabs) return true;
  // An edge that is a support has no normal.
  bool const on_edge = !slice.svec[blend_left].has_params() || !slice.svec[blend_right].has_params();
  QELvector const apart = on_edge ? slice.towards[blend_left][0] - slice.towards[blend_right][0]
                                  : QELvector(slice.svec[blend_left].N() - slice.svec[blend_right].N());
  return apart.len() < tangent_normals * QELresabs;
}

// Builds a slice without solving for the springs, from contacts that are already known. It holds
// positions only, hence level 0.
v_bl_contacts pinched_slice(var_blend_spl_sur const& swept, double v, SVEC const& left, SVEC const& right) {
  v_bl_contacts slice;
  slice.v = v;
  slice.level = 0;
  slice.reference = swept.def_curve().eval_position(v);
  slice.along = swept.def_curve().eval_deriv(v);
  slice.normal = normalise(slice.along);
  slice.svec[blend_left] = left;
  slice.svec[blend_right] = right;
  QELposition centres[2];
  for (blend_surface_side const side : both_blend_sides) {
    slice.contact[side].P = slice.svec[side].P();
    slice.radius[side] = swept.radius(v, side);
    slice.towards[side][0] = (swept.convex() ? 1.0 : -1.0) * slice.svec[side].N();
    // The centre lies one radius back from the contact. For a convex blend with radius 2 that is 2
    // against the support's normal, for a concave one 2 along it.
    centres[side] = slice.contact[side].P - slice.radius[side] * slice.towards[side][0];
  }
  // The two centres need not agree exactly, so the spine takes the point midway.
  slice.spine.P = interpolate(0.5, centres[blend_left], centres[blend_right]);
  return slice;
}

// An empty result can mean that the end already has its slice or that none was found, so callers
// cannot tell the two apart from the chain alone.
std::vector<v_bl_contacts> ATTRIB_VAR_BLEND::get_extreme_slice(blend_end end, segend* section) {
  v_bl_contacts const* const stored = vtx_blnd_simple.on() ? nullptr : contacts().closing_slice(end);
  if (stored) {
    if (end_of_legal_range(*stored)) {
      blend_splsur()->update_legal_range(stored->v, end);
    }
    return {};
  }
  slice_chain found = end_search(*this, end, section).run();
  choose_turn(found, *this, end);
  return found;
}

std::vector<v_bl_contacts> ATTRIB_VAR_BLEND::get_end_slice(blend_end end, segend* section) {
  std::optional<v_bl_contacts> const at_patch = get_vert_blend_slice(end == at_start);
  slice_chain chain = get_extreme_slice(end, section);
  if (at_patch) chain.insert(chain.begin(), *at_patch);
  return chain;
}

// The flag hides the enumerator of the same name in this function, so ends are made with
// end_from_flag.
std::optional<v_bl_contacts> ATTRIB_VAR_BLEND::get_vert_blend_slice(bool at_start) {
  if (!vtx_is_blended(at_start) || is_bi_blend(at_start)) return std::nullopt;
  auto const further_in = [&](double a, double b) { return at_start ? a > b : a < b; };
  std::optional<v_bl_contacts> found;
  for (blend_side const side : {left_side, right_side}) {
    bool other_at_start = false, other_left = false;
    ATTRIB_FFBLEND* const other = find_next_blend(at_start, side == left_side, &other_at_start, &other_left);
    if (!other || other == this) continue;
    std::optional<v_bl_contacts> const met = int_spring_crvs(end_from_flag(at_start), side, other,
                                                             end_from_flag(other_at_start), side_from_flag(other_left));
    // Of the crossings with the neighbouring blends, the one furthest into this blend is kept, so
    // that the patch clears both.
    if (met && !(found && further_in(found->v, met->v))) found = met;
  }
  double const setback = setback_param(at_start);
  // The setback wins only if it lies further in than the crossing. At the start, crossings at 0.2
  // and 0.5 with a setback of 0.3 give 0.5; a setback of 0.7 gives 0.7.
  double const v = found && !further_in(setback, found->v) ? found->v : setback;
  v_bl_contacts const slice = blend_splsur()->eval_springs(v, slice_level(*this), found ? &*found : nullptr);
  return slice.made() ? std::optional(slice) : std::nullopt;
}

}  // namespace qel
