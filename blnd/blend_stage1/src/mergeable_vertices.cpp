/*
 * Removes vertices at which just two edges meet, by making one edge of the two. bl_merge gathers
 * the vertices of the blended edges, and bl_merge_vertex checks the topology around each one. An
 * edge_pair then compares blends and curves, turns both edges the same way, and has absorb_edge
 * relink the loops and update_blend_attributes repair the list and the sequences. Where the curves
 * cannot simply be carried on or joined, the pair goes to merge_with_ssi instead. The order within
 * the merge matters, as the attributes have to be found before the edge that carries them is lost.
 */
#include "blnd/blend_stage1/mergeable_vertices.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/edge_merging.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1/src/edge_absorption.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

relative_sense opposite(relative_sense sense) { return sense == FORWARD ? REVERSED : FORWARD; }
curve const& curve_of(EDGE const* edge) { return edge->geometry()->equation(); }
// Index 0 marks a pcurve that the coedge has for itself. Any other index refers to one of those
// that belong to the edge's curve.
bool has_explicit_pcurve(COEDGE const* coedge) { return coedge->geometry() && coedge->geometry()->index() == 0; }

// The null also serves functions that answer a bool, such as bl_merge_vertex, where it turns into
// false.
COEDGE* refuse(char const* reason) {
  QEL_TRACE(blend1_module_header, 30, "%s", reason);
  return nullptr;
}

// The only other coedge that starts where `first` does; null if there is not just one, or the vertex must stay.
COEDGE* second_spoke(COEDGE* first, bool blends_needed) {
  // The partner of the first coedge ends at the vertex, so the one after it starts there. If going
  // round once more from the second leads back to the first, there are no others.
  COEDGE* second = first->partner()->next();
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\tInspecting coedges ", first, " and ", second);
  // This has to come first, since the tests below go through the partner of the second coedge.
  if (!is_manifold(second)) return refuse("\tsecond edge with 0, 1, 3 or more coedges\n");
  if (second == first) return refuse("\tone-spoke vertex\n");
  if (second->partner()->next() != first) return refuse("\tmore than two spokes\n");
  // On a ring with one vertex, each coedge follows itself. The second spoke is then the partner of
  // the first, which passes the tests above although there is only one edge.
  if (second->edge() == first->edge()) return refuse("\tsingle looped edge\n");
  if (blends_needed && !find<ATTRIB_BLEND>(second->edge())) return nullptr;
  if (vertices_stay_where_convexity_changes() && start_smooth(first) && start_smooth(second)) {
    return refuse("\tvertex at convexity point\n");
  }
  return second;
}

// The directions may be opposed, as only the length of their cross product counts. The root points
// may lie anywhere along the line, because the second test measures just the distance across it.
bool same_line(straight const& a, straight const& b) {
  return cross(a.direction, b.direction).len() <= QELresnor &&
         cross(a.root_point - b.root_point, a.direction).len() < QELresabs;
}

// The normals may be opposed. For a circle, with a ratio of 1, the major axis may point anywhere
// in the plane, so its direction is compared only for true ellipses.
bool same_ellipse(ellipse const& a, ellipse const& b) {
  return cross(a.normal, b.normal).len() <= QELresnor && same_point(a.centre, b.centre) &&
         std::abs(a.radius_ratio - b.radius_ratio) <= QELresnor &&
         std::abs(a.major_axis_length() - b.major_axis_length()) <= QELresabs &&
         (std::abs(a.radius_ratio - 1.0) < QELresnor || biparallel(a.major_axis, b.major_axis));
}

// Two curves without a first surface pass as well, because both pointers are null.
// continued_intcurve relies on this for curves that lie on no surfaces.
bool on_same_surfaces(intcurve const& a, intcurve const& b) {
  return a.surf1() == b.surf1() || (a.surf1() && a.surf2() && b.surf1() && b.surf2() &&
                                    bl_same_surfs(*a.surf1(), *b.surf1()) && bl_same_surfs(*a.surf2(), *b.surf2()));
}

// Null when only the intersector can tell what the two are part of.
std::unique_ptr<curve> continued_intcurve(intcurve const& before, intcurve const& after) {
  // The joined curve takes its surfaces from the first one alone, so both must agree on them
  // beforehand.
  if (!on_same_surfaces(before, after)) return nullptr;
  double const joint = before.param_range().end_pt();
  double const resumed = after.param_range().start_pt();
  // Each direction is taken from the inner side of its own curve, before the joint on the one and
  // after it on the other.
  bool const continues = same_point(before.eval_position(joint), after.eval_position(resumed)) &&
                         same_vector(before.eval_direction(joint, -1), after.eval_direction(resumed, 1), QELresnor);
  if (continues) return join_intcurves(before, after);
  if (before.surf1() || after.periodic()) return nullptr;

  intcurve matched = after;
  // Stretching the range by this ratio makes the second curve set out as fast as the first one
  // arrives. With speeds of 2 before and 6 after, a range of length 1 grows to 3, and the speed
  // drops from 6 to 2. The new range begins at the joint, so the parameters run on without a gap.
  // Only a copy is changed.
  double const speed_ratio = after.eval_deriv_len(resumed, 1) / before.eval_deriv_len(joint, -1);
  matched.reparam(joint, joint + after.param_range().length() * speed_ratio);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n*** second intcurve reparameterised ***\n", matched);
  return join_intcurves(before, matched);
}

// Whether the first curve, rid of its limits, already runs along the second.
bool carries(curve const& kept, curve const& other) {
  if (kept.type() != other.type()) return false;
  if (CUR_is_straight(kept)) return same_line(as<straight>(kept), as<straight>(other));
  if (CUR_is_ellipse(kept)) return same_ellipse(as<ellipse>(kept), as<ellipse>(other));
  // Two intcurves match only if they share the same underlying object. Those that merely have the
  // same shape are left to be joined.
  return CUR_is_intcurve(kept) && int_cur_of<int_cur>(kept) == int_cur_of<int_cur>(other);
}

// The blend keeps to the same sides and ends of the body, whose names have changed places.
void reverse_with_blend(EDGE* edge) {
  rev_edge(edge);
  ATTRIB_FFBLEND* blend = find_ffblend_attrib(edge);
  if (!blend) return;
  // Both ends are read before anything is written, since each value that is set at one end comes
  // from the other. Setbacks of 2 at the start and 5 at the end become 5 and 2.
  ffblend_end const start = blend->end_data(at_start);
  ffblend_end const end = blend->end_data(at_end);
  blend->reverse();
  blend->set_def_plane(NULL_REF);
  blend->set_setback_at_start(end.setback);
  blend->set_setback_at_end(start.setback);
  blend->set_setback_diff_at_start(end.setback_diff);
  blend->set_setback_diff_at_end(start.setback_diff);
  blend->set_sbdiff_set_at_start(end.setback_diff_set);
  blend->set_sbdiff_set_at_end(start.setback_diff_set);
  blend->set_start_stop_angle(end.stop_angle);
  blend->set_end_stop_angle(start.stop_angle);
}

// The new curve already runs the way of the edge, so the range that was read beforehand holds for
// it unchanged. A variable blend has to be told of the new sense.
void make_curve_forward(EDGE* edge) {
  if (edge->sense() == FORWARD) return;
  QELinterval const range = edge->param_range();
  edge->set_geometry(make_curve(*edge->oriented_curve()));
  edge->set_sense(FORWARD);
  edge->set_param_range(range);
  if (auto* blend = find<ATTRIB_VAR_BLEND>(edge)) blend->set_edge_sense();
}

bool equal_sizes(double a, double b) { return std::abs(a - b) <= QELresabs; }

// Two edges that meet at a vertex where no other does. Both coedges start there.
class edge_pair {
 public:
  // The first edge survives unless only the second has a variable blend, whose radius is then to
  // take in the other edge.
  edge_pair(COEDGE* first, COEDGE* second, opt_ref<ENTITY_LIST> bl_list) : bl_list_(bl_list) {
    auto const variable = [](COEDGE const* spoke) { return is_ATTRIB_VAR_BLEND(find<ATTRIB_BLEND>(spoke->edge())); };
    bool const second_survives = variable_radii_take_in_merged_edges() && variable(second) && !variable(first);
    kept_ = second_survives ? second : first;
    going_ = second_survives ? first : second;
  }

  // False means that the two edges stay apart. The curves may still have been trimmed or turned
  // round by then.
  bool merge() {
    if (!kept()->geometry() || !going()->geometry()) return false;
    // Has to happen before the edges are aligned, as it judges from their senses whether the
    // blends run against each other.
    if (bl_list_) reject_unlike_blends();
    if (is_bent_line()) return false;
    // The joint is later taken from the ends of the curves' own ranges, so a curve must not run on
    // beyond its edge.
    for (EDGE* edge : {kept(), going()}) {
      if (curve_of(edge).param_range().length() > edge->param_range().length() + QELresnor) trim_edge_geom(edge);
    }
    bool const explicit_pcurves =
        std::ranges::any_of(std::array{kept_, kept_->partner(), going_, going_->partner()}, has_explicit_pcurve);
    if (explicit_pcurves) QEL_TRACE(blend1_module_header, 30, "\tcoedges have explicit pcurves\n");
    // Explicit pcurves are not joined here. Only two arcs that fill up a whole ellipse get by
    // without the intersector, as their pcurves can be made anew for the full ring.
    if (explicit_pcurves && !make_up_one_ellipse()) return merge_by_intersection();

    align();
    // Aligning may have given one edge a curve of its own, so two edges that shared one before
    // need not do so now. Then the shapes decide.
    bool const one_curve = kept()->geometry() == going()->geometry() || carries(curve_of(kept()), curve_of(going()));
    std::unique_ptr<curve> const joined = one_curve ? nullptr : joined_curve();
    // One blend cannot be convex along one part of the merged edge and concave along the rest.
    bool const convexities_differ =
        bl_list_ && !explicit_pcurves && bl_edge_mid_convex(kept()) != bl_edge_mid_convex(going());
    if ((!one_curve && !joined) || convexities_differ) return merge_by_intersection();

    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tmerging coedges ", kept_, " and ", going_);
    EDGE* const removed = going();
    // Both are looked up while both edges still exist. Merging the attributes may leave either of
    // them on the kept edge, so the survivor is found afterwards, and the other one is taken off
    // the list.
    ATTRIB_BLEND* const kept_att = find<ATTRIB_BLEND>(kept());
    ATTRIB_BLEND* const removed_att = find<ATTRIB_BLEND>(removed);
    if (joined) kept()->set_geometry(make_curve(*joined));
    absorb_edge(kept_, going_);
    refit_limits();
    // The old pcurves may refer to a curve that the edge no longer has.
    for (COEDGE* coedge : {kept_, kept_->partner()}) renew_pcurve(coedge, explicit_pcurves);
    ATTRIB_BLEND* const survivor = find<ATTRIB_BLEND>(kept());

    update_blend_attributes(kept(), removed, survivor, survivor == kept_att ? removed_att : kept_att, bl_list_);
    return true;
  }

 private:
  EDGE* kept() const { return kept_->edge(); }
  EDGE* going() const { return going_->edge(); }

  // As where a plane passes through the tip of a cone. Constant rounds go round that.
  bool is_bent_line() const {
    auto const has_constant_round = [](EDGE const* edge) { return is_ATTRIB_CONST_ROUND(find_ffblend_attrib(edge)); };
    return has_constant_round(kept()) && has_constant_round(going()) && is_STRAIGHT(kept()->geometry()) &&
           is_STRAIGHT(going()->geometry()) &&
           !same_line(as<straight>(curve_of(kept())), as<straight>(curve_of(going())));
  }

  void reject_unlike_blends() const {
    ATTRIB_FFBLEND const *const first = find_ffblend_attrib(kept()), *const second = find_ffblend_attrib(going());
    // Both coedges leave the vertex. With equal senses, both edges start there or both end there,
    // and so they run against each other.
    bool const opposed = kept_->sense() == going_->sense();
    if (first && second && !join_up(first, second, opposed)) {
      bl_sys_error(BL_INCOMP_RADII_AT_MERGE_VERTEX, kept(), going());
    }
  }

  bool merge_by_intersection() const { return merge_with_ssi(kept(), going(), kept_->start(), bl_list_); }

  // The ranges have to add up to a full turn, such as two of half a turn each. Two arcs of one
  // ellipse that leave a gap do not count.
  bool make_up_one_ellipse() const {
    return halves_of_an_ellipse_merge_as_they_are() && kept()->geometry() == going()->geometry() &&
           is_ELLIPSE(kept()->geometry()) &&
           std::abs(kept()->param_range().length() + going()->param_range().length() - QEL_TWO_PI) < QELresnor;
  }

  // Makes the edge that is kept, and its curve, run into the vertex and the other out of it. Of two halves of a ring,
  // the attributes could not tell otherwise at which end they are merged.
  void align() const {
    // A coedge that starts at the vertex against its edge means that the edge ends there. So the
    // kept edge needs a reversed coedge and the other one a forward coedge. Reversing comes before
    // make_curve_forward, because it flips the edge against its curve.
    if (kept_->sense() == FORWARD) reverse_with_blend(kept());
    if (going_->sense() == REVERSED) reverse_with_blend(going());
    make_curve_forward(kept());
    make_curve_forward(going());
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nAfter aligning senses, first_curve:\n", curve_of(kept()),
                    "\n\tsecond_curve:\n", curve_of(going()));
  }

  // Relies on align, after which the kept curve comes first. Null for other curves than intcurves,
  // which then go to the intersector.
  std::unique_ptr<curve> joined_curve() const {
    curve const &before = curve_of(kept()), &after = curve_of(going());
    if (!CUR_is_intcurve(before) || !CUR_is_intcurve(after)) return nullptr;
    return continued_intcurve(as<intcurve>(before), as<intcurve>(after));
  }

  // Where the kept curve carries on by itself, its old limits still end at the vertex that has
  // gone. They come off first, and it is then limited to the range of the merged edge.
  void refit_limits() const {
    if (!curve_of(kept()).subsetted()) return;
    kept()->set_geometry(make_curve(*curve_of(kept()).unsubset()));
    QELinterval const range = kept()->curve_range();
    kept()->geometry()->equation_for_update().limit(range);
  }

  void renew_pcurve(COEDGE* coedge, bool explicit_pcurves) const {
    PCURVE const* old = coedge->geometry();
    if (!old) return;
    if (!explicit_pcurves) {
      // An index of -2 becomes 2, as the direction is given separately, by whether the coedge runs
      // against the edge.
      coedge->set_geometry(
          new PCURVE(kept()->geometry(), std::abs(old->index()), coedge->sense() != kept()->sense(), old->offset()));
      return;
    }
    // If only one of the four coedges had an explicit pcurve, the others cannot be renewed this
    // way.
    if (!has_explicit_pcurve(coedge)) sys_error(BL_INTERNAL_ERR);
    coedge->set_geometry(nullptr);
    sg_add_pcurve_to_coedge(coedge);
  }

  opt_ref<ENTITY_LIST> bl_list_;
  COEDGE* kept_;
  COEDGE* going_;
};

// Cut down to the range of the curve, so that its ends are those of the curve itself.
// joined_pcurves compares them.
bs2_curve_ptr pcurve_over(intcurve const& path, int index) {
  std::unique_ptr<pcurve> const whole = path.pcur(index);
  return whole && whole->cur() ? bs2_curve_subset(whole->cur(), path.param_range()) : nullptr;
}

// Null unless both have one, and they meet.
bs2_curve_ptr joined_pcurves(intcurve const& first, intcurve const& second, int index) {
  bs2_curve_ptr before = pcurve_over(first, index);
  bs2_curve_ptr after = pcurve_over(second, index);
  if (!before || !after) return nullptr;
  // Ends that coincide in space may still differ in parameters, as on either side of a seam. The
  // joined curve then goes without this pcurve.
  bool const meet =
      same_par_pos(before->position(before->range().end_pt()), after->position(after->range().start_pt()), QELresfit);
  return meet ? bs2_curve_join(std::move(before), std::move(after)) : nullptr;
}

EDGE* next_smooth_edge(ATTRIB_BLEND* att, blend_end end, EDGE* fallback) {
  auto* blend = entity_cast<ATTRIB_VAR_BLEND>(att);
  ATTRIB_FFBLEND const* next = blend ? blend->find_next_smooth_blend(end == at_start, nullptr, nullptr) : nullptr;
  return next && next->blended_edge() ? next->blended_edge() : fallback;
}

// The base circles of two cylinders may be shifted along the axis, but those of two cones must
// coincide. Multiplying the axis by the slope lets a cone match its own description with the axis
// turned round: a slope of 0.5 along it equals one of -0.5 against it.
bool same_cone(cone const& a, cone const& b) {
  if (!a.circular() || !b.circular() || !biparallel(a.base.normal, b.base.normal)) return false;
  QELvector const offset = a.base.centre - b.base.centre;
  if (std::abs(a.base.major_axis_length() - b.base.major_axis_length()) >= QELresabs) return false;
  if (a.cylinder() && b.cylinder()) return perpendicular_part(offset, a.base.normal).is_zero();
  auto const spread = [](cone const& c) { return c.base.normal * (c.sine_angle / c.cosine_angle); };
  return offset.is_zero() && same_vector(spread(a), spread(b), QELresnor);
}

// The sign of the minor radius is ignored, so 2 and -2 match, but the axes have to point the same
// way.
bool same_torus(torus const& a, torus const& b) {
  return same_point(a.centre, b.centre) && same_vector(a.normal, b.normal, QELresnor) &&
         std::abs(a.major_radius - b.major_radius) < QELresnor &&
         std::abs(std::abs(a.minor_radius) - std::abs(b.minor_radius)) < QELresnor;
}

}  // namespace

// The flag says that the edges run against each other, which exchanges left and right. Chamfers
// with ranges 2 and 3 then join one with 3 and 2, and otherwise another with 2 and 3. A chamfer
// joins nothing but a chamfer.
bool join_up(ATTRIB_FFBLEND const* first, ATTRIB_FFBLEND const* second, bool opposed) {
  if (is_ATTRIB_CONST_ROUND(first) && is_ATTRIB_CONST_ROUND(second)) {
    return equal_sizes(first->blend_size(true), second->blend_size(true));
  }
  if (is_ATTRIB_CONST_CHAMFER(first) || is_ATTRIB_CONST_CHAMFER(second)) {
    auto const* const a = entity_cast<ATTRIB_CONST_CHAMFER>(first);
    auto const* const b = entity_cast<ATTRIB_CONST_CHAMFER>(second);
    return a && b && equal_sizes(a->left_range(), opposed ? b->right_range() : b->left_range()) &&
           equal_sizes(a->right_range(), opposed ? b->left_range() : b->right_range());
  }
  auto const* const a = entity_cast<ATTRIB_VAR_BLEND>(first);
  auto const* const b = entity_cast<ATTRIB_VAR_BLEND>(second);
  if (a && b) {
    return a->radius_form() == b->radius_form() &&
           equal_sizes(a->eval_end_radius(/*at_start=*/true), b->eval_end_radius(!opposed)) &&
           equal_sizes(a->eval_end_radius(/*at_start=*/false), b->eval_end_radius(opposed));
  }
  // Where a law meets a round, the attributes see to it.
  ATTRIB_VAR_BLEND const* const law = a ? a : b;
  return !law || law->radius_form() == two_ends || law->radius_form() == functional;
}

//     before --> going_back --> kept           becomes     before --------> kept
//     after  <--   going    <-- arriving                   after  <-------- arriving
void absorb_edge(COEDGE* kept, COEDGE* going) {
  EDGE* const edge = kept->edge();
  EDGE* const removed = going->edge();
  COEDGE* const arriving = kept->partner();
  COEDGE* const going_back = going->partner();
  VERTEX* const joint = kept->start();
  VERTEX* const far = going->end();
  merge_attrib(edge, removed);
  merge_attrib(arriving, going);
  merge_attrib(kept, going_back);

  // A loop must not be left starting at a coedge that is about to be lost.
  if (going->loop()->start() == going) going->loop()->set_start(arriving);
  if (going_back->loop()->start() == going_back) going_back->loop()->set_start(kept);
  // In a loop of just these two edges, the neighbour found here is the kept coedge itself. The
  // links below then make it follow itself, as a ring with one vertex needs.
  COEDGE* const before = going_back->previous();
  COEDGE* const after = going->next();
  kept->set_previous(before);
  before->set_next(kept);
  arriving->set_next(after);
  after->set_previous(arriving);

  far->replace_edge(removed, edge);
  // The far vertex takes the place of the joint, at whichever end of the edge that was.
  kept->sense() == FORWARD ? edge->set_start(far) : edge->set_end(far);
  for (COEDGE* coedge : {kept, arriving}) {
    // The old range covers only the kept part.
    if (auto* tolerant = entity_cast<TCOEDGE>(coedge)) tolerant->set_param_range(NULL_REF);
  }
  for (ENTITY* entity : ENTITY_LIST{joint, removed, going_back, going}) entity->lose();
}

void bl_merge(ENTITY_LIST& bl_list) {
  // The vertices are gathered beforehand, since each merge may take attributes off the list and
  // lose edges.
  ENTITY_LIST vertices;
  for (ENTITY const* att : bl_list) {
    if (auto const* edge = entity_cast<EDGE>(att->owner())) {
      vertices.add(edge->start());
      vertices.add(edge->end());
    }
  }
  for (VERTEX* vertex : vertices.array<VERTEX>()) bl_merge_vertex(vertex, bl_list, false);
  // A vertex takes its own blend with it.
  for (ENTITY const* att : bl_list) {
    if (att->is_lost()) bl_list.remove(att);
  }
}

// With a list, both edges must carry a blend. With check_only nothing is changed and only the
// surroundings of the vertex are tested, so a merge may still be refused afterwards because of the
// curves.
bool bl_merge_vertex(VERTEX* vertex, opt_ref<ENTITY_LIST> bl_list, bool check_only) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nbl_merge_vertex ", vertex);
  if (vertex->count_edges() > 1) return refuse("\tnon-manifold\n");
  EDGE const* edge = vertex->edge();
  if (!edge) {
    QEL_TRACE(blend1_module_header, 30, "\tisolated: delete\n");
    if (!check_only) vertex->lose();
    return true;
  }
  if (bl_list && !find<ATTRIB_BLEND>(edge)) return false;
  if (!is_manifold(edge->coedge())) return refuse("\tattached to edge with 0, 1, 3 or more coedges\n");

  COEDGE* first = coedge_leaving(edge, vertex);
  COEDGE* second = second_spoke(first, bl_list.has_value());
  return second && (check_only || edge_pair(first, second, bl_list).merge());
}

// The coedges change sense along with the edge, so they still run the same way round their faces.
// The curve stays as it is and is now used the other way, which is why the range is negated: 1 to
// 4 becomes -4 to -1.
void rev_edge(EDGE* edge) {
  QELinterval const range = edge->param_range();
  for (COEDGE* coedge : coedges_of(edge)) {
    QELinterval const own_range = coedge->param_range();
    coedge->set_sense(opposite(coedge->sense()));
    if (auto* tolerant = entity_cast<TCOEDGE>(coedge)) tolerant->set_param_range(own_range);
  }
  VERTEX* const start = edge->start();
  edge->set_sense(opposite(edge->sense()));
  edge->set_start(edge->end());
  edge->set_end(start);
  if (edge->geometry()) edge->set_param_range(-range);
}

// The surfaces come from the first curve, so callers must know that the second lies on the same
// ones. The looser of the two fit tolerances holds for the whole.
std::unique_ptr<intcurve> join_intcurves(intcurve const& first, intcurve const& second) {
  bs3_curve_ptr shape = bs3_curve_join(first.oriented_cur(), second.oriented_cur());
  bs3_curve_determine_form(shape.get());
  return std::make_unique<intcurve>(std::move(shape), std::max(first.fitol(), second.fitol()),
                                    opt_ref<surface const>::from_pointer(first.surf1()),
                                    opt_ref<surface const>::from_pointer(first.surf2()),
                                    joined_pcurves(first, second, 1), joined_pcurves(first, second, 2));
}

void update_blend_attributes(EDGE* kept, EDGE* removed, ATTRIB_BLEND* kept_att, ATTRIB_BLEND* removed_att,
                             opt_ref<ENTITY_LIST> bl_list) {
  if (!bl_list || !removed_att) return;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nremoving from bl_list mergeable entity ", removed_att);
  bl_list->remove(removed_att);
  for (ENTITY* entry : *bl_list) {
    auto* blend = entity_cast<ATTRIB_VAR_BLEND>(entry);
    if (!blend) continue;
    EDGE* start = blend->edge_seq_start();
    EDGE* end = blend->edge_seq_end();
    if (start != removed && end != removed) continue;
    // A sequence that ran from the removed edge to the kept one would now begin and end on the
    // same edge. Its end moves on to the next smooth edge, if there is one, and otherwise the kept
    // edge makes up both ends. The line for the end does the same in the other direction, also
    // where the sequence was the removed edge alone.
    if (start == removed) {
      start = kept;
      if (end == kept) end = next_smooth_edge(kept_att, at_end, kept);
    }
    if (end == removed) end = start == kept ? next_smooth_edge(kept_att, at_start, kept) : kept;
    if (start && end) blend->set_new_sequence(start, end, blend->def_curve());
  }
}

// The way the surfaces face does not matter. Cones get a second chance, since the same one can be
// described by different base circles or axes.
bool bl_same_surfs(surface const& first, surface const& second) {
  if (SUR_is_torus(first) && SUR_is_torus(second)) {
    return same_torus(as<torus>(first), as<torus>(second));
  }
  if (same_surfaces(first, /*first_reversed=*/false, second, /*second_reversed=*/false) ||
      same_surfaces(first, /*first_reversed=*/true, second, /*second_reversed=*/false))
    return true;
  return SUR_is_cone(first) && SUR_is_cone(second) && same_cone(as<cone>(first), as<cone>(second));
}

}  // namespace qel
