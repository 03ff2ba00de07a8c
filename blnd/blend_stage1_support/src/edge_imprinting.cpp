// Finding where a blend that rests on an edge changes its contact: `support_edge::imprint_vertex_pts` and
// `imprint_face_pts`.
#include <cmath>
#include <numbers>
#include <optional>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_imprint/change_points.hpp"
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

blend_int_edge* contact_at(support_edge& support, double t) { return as_edge_contact(support.request_int(t)); }

// The vertex search settles the local and the global state together, whereas the face search
// further down writes local states only.
void set_both(blend_int_edge* contact, bl_containment before, bl_containment after) {
  contact->just_before.local = contact->just_before.global = before;
  contact->just_after.local = contact->just_after.global = after;
}

// Whole periods are taken off to bring the parameter into the edge's range. On a curve without a
// period it may still lie outside, so callers test the range themselves.
double param_on_edge(support_edge const& support, QELposition const& position) {
  curve const& path = *support.crv();
  return reduce_to_range(support.edge()->param_range(), path.natural_period(), path.param(position));
}

// A spring that stands still at its end is on the vertex, or comes to rest elsewhere on the edge.
std::optional<bool> settled_by_resting_end(curve const& spring, double end, support_edge const& support,
                                           QELposition const& vertex) {
  // There are three answers: true when the spring rests on the vertex, false when it rests
  // elsewhere on the edge and so never gets to the vertex, and none when it is still moving or
  // rests off the edge, which leaves the matter to the search for a foot.
  if (spring.eval_deriv_len(end) >= QELresnor) return std::nullopt;
  QELposition const rest = spring.eval_position(end);
  if (same_point(rest, vertex)) return true;
  if (!support.crv()->test_point_tol(rest)) return std::nullopt;
  double const tol = param_res(support.crv());
  double const t = param_on_edge(support, rest);
  QELinterval const range = support.edge()->param_range();
  // The range is widened by the curve's parameter tolerance, so a rest just past an end still
  // counts as on the edge.
  if (t > range.start_pt() - tol && t < range.end_pt() + tol) return false;
  return std::nullopt;
}

// The parameter at which the spring passes an end of the edge. The guess is absent on a periodic edge.
std::optional<double> on_spr_curve(support_edge const& support, QELposition const& vertex, std::optional<double> guess,
                                   blend_end end) {
  curve const& spring = *support.point_curve->cur();
  // The guess is tried first, because near a resting end the spring hardly moves and a foot found
  // there would be a poor parameter.
  if (guess) {
    std::optional<bool> const settled = settled_by_resting_end(spring, *guess, support, vertex);
    if (settled) return *settled ? guess : std::nullopt;
  }
  double t = spring.foot_param(vertex);
  // A vertex at the seam of a closed spring matches both ends of the range. The foot could be
  // either, so the end being sought decides.
  if (spring.closed() && same_point(spring.eval_position(spring.param_range().start_pt()), vertex)) {
    t = end == at_start ? spring.param_range().start_pt() : spring.param_range().end_pt();
  }
  // A foot exists even when the spring misses the vertex, so the point is checked before the
  // parameter is believed.
  return same_point(spring.eval_position(t), vertex) ? std::optional(t) : std::nullopt;
}

void imprint_closed_edge(support_edge& support) {
  curve const& spring = *support.point_curve->cur();
  VERTEX* const vertex = support.edge()->start();
  double const t = reduce_to_range(spring.param_range(), spring.param_period(), spring.foot_param(vertex->position()));
  // The nearest place may still be away from the vertex, and then the closed edge gets no contact
  // here.
  if (!same_point(spring.eval_position(t), vertex->position())) return;
  blend_int_edge* const contact = contact_at(support, t);
  // The edge goes on through its only vertex, so the blend stays inside on both sides and the
  // contact merely records what it met.
  set_both(contact, bl_cont_in, bl_cont_in);
  contact->met = vertex;
}

// The spring passes the end at `first` before the one at `last`.
void imprint_open_edge(support_edge& support, VERTEX* first, VERTEX* last) {
  bl_point_curve const& spring = *support.point_curve;
  QELinterval const range = spring.param_range();
  bool meets_end = false;
  for (blend_end const end : {at_start, at_end}) {
    VERTEX* const vertex = end == at_start ? first : last;
    std::optional<double> guess;
    bool const bounded = end == at_start ? range.bounded_below() : range.bounded_above();
    // Only a bounded, non-empty range on a curve without a period gives an end to guess from;
    // otherwise on_spr_curve goes straight to the foot.
    if (bounded && !range.empty() && !support.crv()->periodic())
      guess = end == at_start ? range.start_pt() : range.end_pt();
    std::optional<double> const t = on_spr_curve(support, vertex->position(), guess, end);
    if (!t) continue;
    blend_int_edge* const contact = contact_at(support, *t);
    // Outside lies before the first vertex and after the last one, so the stretch between the two
    // contacts is the part on the edge.
    set_both(contact, end == at_start ? bl_cont_out : bl_cont_in, end == at_start ? bl_cont_in : bl_cont_out);
    contact->met = vertex;
    meets_end = true;
  }
  // Once an end is met, the two sides set above tell the whole story. With no end met, contacts
  // that are there already are left alone unless balls may roll on past the end.
  if (meets_end || (support.first_int() && !balls_roll_on_past_the_end_of_an_edge())) return;

  // A spring that passes neither end lies wholly on the edge or wholly beyond it, so its middle
  // stands for all of it.
  double const middle = range.mid_pt();
  double const t = param_on_edge(support, spring.eval_position(middle));
  if (support.edge()->param_range() >> t) return;
  // One that goes on from a section beyond the edge's end has a contact there already.
  if (!support.first_int()) contact_at(support, middle);
  // The whole spring is beyond the edge. Only the global states are overwritten, and the local
  // ones keep what they had.
  for (blend_int* contact : support.contacts()) {
    as_edge_contact(contact)->just_before.global = as_edge_contact(contact)->just_after.global = bl_cont_out;
  }
}

// ---- Change points

bool goes_out(blend_int_edge const* contact) {
  // Going from on to out counts as leaving, just as going from in to out does; comes_in is the
  // mirror of this.
  return in_or_on(contact->just_before.local) && contact->just_after.local == bl_cont_out;
}

bool comes_in(blend_int_edge const* contact) {
  return contact->just_before.local == bl_cont_out && in_or_on(contact->just_after.local);
}

// Fills the one unknown side of a contact from the other.
void complete(blend_int_edge* contact) {
  // The table is indexed by the enumerator's own value, so it depends on the order of
  // bl_containment, with the three known states in the first three places.
  constexpr bl_containment beyond[] = {bl_cont_in, bl_cont_on, bl_cont_out};
  bl_containment& before = contact->just_before.local;
  bl_containment& after = contact->just_after.local;
  // Nothing can be filled in when both sides are known, or when neither is.
  if ((before == bl_cont_unknown) == (after == bl_cont_unknown)) return;
  before == bl_cont_unknown ? before = beyond[after] : after = beyond[before];
}

// `kept` belongs to the list that survives and `fresh` to the one just searched, both at the same
// parameter. Only `kept` is changed for good; `fresh` is completed merely to be copied from.
void merge_contact(support_edge const& support, blend_int_edge* kept, blend_int_edge* fresh) {
  if ((comes_in(kept) && goes_out(fresh)) || (goes_out(kept) && comes_in(fresh))) {
    // Opposite crossings at one place are accepted when each comes from a face, or when the old
    // contact is at a vertex, whose verdict then stands. Other pairs cannot be told apart and
    // raise an error.
    if ((is_COEDGE(kept->met) && is_COEDGE(fresh->met)) || is_VERTEX(kept->met)) return;
    sys_error(BL_CHG_PT_COMPLEX_EDGE);
  }
  // A contact that already met one face now meets something else too. That is allowed only for an
  // edge without an inside, and the edge itself is then recorded as what was met.
  if (is_COEDGE(kept->met) && fresh->met) {
    if (support.direction != edge_has_no_inside) sys_error(BL_CHG_PT_COMPLEX_EDGE);
    kept->met = support.edge();
  }
  // An old contact that met nothing takes over the new findings. Resting ends have no `met`
  // either, so `caps_inside` is what lets them through.
  if (!kept->met && (fresh->met || fresh->caps_inside)) {
    complete(fresh);
    kept->met = fresh->met;
    kept->just_before.local = fresh->just_before.local;
    kept->just_after.local = fresh->just_after.local;
  }
  // The flags only accumulate: a merge can set them but never clear them.
  kept->caps_inside |= fresh->caps_inside;
  kept->split_pt |= fresh->split_pt;
}

// Takes what the support's present list tells into the list that it had before, and makes that its list again.
void compound_int_lists(support_edge& support, blend_int* old_list) {
  // The support must hold the fresh list on entry. Asking it for the old places, and then the old
  // list for the fresh ones, gives every fresh contact a partner: old places 0 and 1 with a fresh
  // 0.4 make the old list 0, 0.4 and 1.
  for (blend_int const* contact = old_list; contact; contact = contact->next()) support.request_int(contact->param());
  std::vector<blend_int*> const fresh = support.contacts();
  support.set_first_int(old_list);
  // These requests all come before the merging, so no contact is made next to one that a merge has
  // already altered.
  for (blend_int const* contact : fresh) support.request_int(contact->param());
  for (blend_int* contact : fresh) {
    merge_contact(support, contact_at(support, contact->param()), as_edge_contact(contact));
  }
}

// Looks for the places where the blend becomes tangent to one face beside the edge.
class change_point_search {
 public:
  change_point_search(support_edge& support, bool interior);
  void run();

 private:
  // `beyond_end` is for stretches off the edge, where tangencies are marked but the ends are
  // neither requested nor examined for rest.
  void search(double from, double to, bool beyond_end = false);
  void mark(double t, ROOT_TYPE before, ROOT_TYPE after);
  void mark_resting_end(CHANGE_POINT_FVAL const& end, blend_end which_end);
  bl_containment containment(ROOT_TYPE type) const;
  bool at_mitre() const;
  bool is_far_edge() const;

  support_edge& support_;
  bool interior_;
  // The edge's use by the face being searched, which each tangency also records as what it met.
  COEDGE* coedge_;
  std::unique_ptr<surface> beside_;
  // Stays null when the coedge has no pcurve, and the change point function is then given none.
  std::unique_ptr<pcurve> edge_on_face_;
  // The sign of the change point function that means the blend is inside this face's edge.
  ROOT_TYPE in_type_;
};

change_point_search::change_point_search(support_edge& support, bool interior)
    : support_(support), interior_(interior), coedge_(support.interior_coed()) {
  // The second search works on the face across the edge. An edge without one ends in the error
  // below, which is why imprint_face_pts skips that search for a free edge.
  if (coedge_ && !interior) coedge_ = coedge_->partner();
  if (!coedge_) sys_error(BL_NO_PROJ_CUR);
  beside_ = outward_surface(coedge_->face());
  if (coedge_->geometry()) edge_on_face_ = coedge_->geometry()->trans_pcurve(NULL_REF, coedge_->sense() == REVERSED);
  surface_on_edge const& record = *support.blend_surface;
  // Side, convexity and choice of face each flip the sign. A convex blend with the edge on its
  // right counts positive as inside on the interior face, and negative on the face across.
  in_type_ = ((record.side == right_side) != record.convex) != !interior ? root_negative : root_positive;
}

// Zero means tangent along a stretch, hence on; a type without a sign stays unknown so that
// complete() can fill it from the other side.
bl_containment change_point_search::containment(ROOT_TYPE type) const {
  if (type == root_zero) return bl_cont_on;
  if (type != root_negative && type != root_positive) return bl_cont_unknown;
  return type == in_type_ ? bl_cont_in : bl_cont_out;
}

bool change_point_search::at_mitre() const {
  auto const* blend = entity_cast<ATT_BL_ENT_ENT>(support_.blend);
  // Splitting concerns only the face across the edge, and only a blend in a sequence whose earmark
  // ends in a mitre.
  return mitred_blends_are_split_where_their_support_changes() && !interior_ && blend && blend->parent_seq() &&
         blend->earmark() && blend->earmark()->end_condition == bl_end_mitred;
}

// The foot of another wall, or an edge away from the blended ones.
bool change_point_search::is_far_edge() const {
  if (blend_edge_convexity(support_.edge()) == concave_edge_class) return true;
  auto const* blend = entity_cast<ATT_BL_ENT_ENT>(support_.blend);
  blend_edge const* const blended = blend && blend->parent_seq() ? blend->parent_seq()->seq_edge : nullptr;
  // A blend without a parent sequence has nothing to be far from, so the answer is false.
  return blended && !touches_sequence(support_.edge(), *blended->seq);
}

void change_point_search::mark(double t, ROOT_TYPE before, ROOT_TYPE after) {
  blend_int_edge* const contact = contact_at(support_, t);
  contact->just_before.local = containment(before);
  contact->just_after.local = containment(after);
  contact->met = coedge_;
  contact->split_pt = at_mitre();
}

void change_point_search::mark_resting_end(CHANGE_POINT_FVAL const& end, blend_end which_end) {
  if (!end.stationary) return;
  blend_int_edge* const contact = contact_at(support_, end.t);
  // The cap is noted even when the return below leaves the states alone.
  contact->caps_inside = true;
  // A tangency already marked here wins unless it says the blend is outside on the side that faces
  // the searched stretch.
  if (contact->met && (which_end == at_start ? contact->after() : contact->before()) != bl_cont_out) return;
  contact->just_before.local = which_end == at_start ? bl_cont_out : bl_cont_in;
  contact->just_after.local = which_end == at_start ? bl_cont_in : bl_cont_out;
  // A resting end is not a crossing of the face's edge, so it names no coedge, and merge_contact
  // recognises it by `caps_inside`.
  contact->met = nullptr;
}

void change_point_search::search(double from, double to, bool beyond_end) {
  // imprint_face_pts has made sure that the surface is of this kind before any search begins.
  auto const& blend = *spl_sur_of<blend_spl_sur>(*support_.blend_surface->blend);
  CHANGE_POINT_FUNCTION function(blend, *beside_, edge_on_face_.get(), support_.blend_surface->side == right_side);
  CHANGE_POINT_FVAL const start = static_cast<CHANGE_POINT_FVAL const&>(function.fval(from));
  CHANGE_POINT_FVAL const end = static_cast<CHANGE_POINT_FVAL const&>(function.fval(to));
  if (!beyond_end) {
    // Clearing comes before the roots are marked; the other way round, a mitre split found exactly
    // at an end would be lost.
    for (double const t : {from, to}) contact_at(support_, t)->split_pt = false;
  }

  // A zero beside a root tells nothing about in or out, so it is passed on as unknown.
  auto const one_side = [](ROOT_TYPE type) { return type == root_zero ? root_unknown : type; };
  for (ROOT const& root : function.seek(start, end)) {
    // A root counts only if its value is flagged as tangent; other zeros of the function are
    // passed over.
    if (!static_cast<CHANGE_POINT_FVAL const&>(*root.value).tangent) continue;
    // Tangency along a whole stretch needs two contacts with "on" between them: for 0.3 to 0.5,
    // the one at 0.3 turns to on and the one at 0.5 turns from on.
    if (root.stretch_end) {
      mark(root.param(), one_side(root.before), root_zero);
      mark(root.stretch_end->t, root_zero, one_side(root.after));
    } else {
      mark(root.param(), one_side(root.before), one_side(root.after));
    }
  }
  if (beyond_end) return;
  mark_resting_end(start, at_start);
  mark_resting_end(end, at_end);
}

// Whether the face draws back from the line of its edge beyond either end, as a triangle does, so that there is nothing
// there to roll on to. Its surface may end there, too.
bool draws_back(COEDGE const* coedge) {
  // The product is the cosine of the turn at a corner. A square corner gives 0 and passes, while
  // an equilateral triangle turns by 120 degrees, gives -0.5 and draws back. One such corner is
  // enough.
  constexpr double square = -1e-6;  // But for rounding.
  return dot(coedge_end_dir(coedge), coedge_start_dir(coedge->next())) < square ||
         dot(coedge_end_dir(coedge->previous()), coedge_start_dir(coedge)) < square;
}

// Whether the place is an end of the face's edge at which an earlier blend of the same request has been cut off, square
// to that edge. The rest of the chain ends there, too.
bool is_cut_off_at(QELposition const& place, COEDGE const* coedge, bool convex) {
  bool const at_end = same_point(place, coedge_end_pos(coedge));
  if (!at_end && !same_point(place, coedge_start_pos(coedge))) return false;
  // Whichever end it is, `before` is the coedge that arrives at the place and `cut` is the
  // neighbour that meets the searched edge there.
  COEDGE const* const before = at_end ? coedge : coedge->previous();
  EDGE const* const cut = (at_end ? coedge->next() : coedge->previous())->edge();
  QELunit_vector const in = coedge_end_dir(before), out = coedge_start_dir(before->next());
  // The boundary must turn by a right angle or more, and towards the face, which the sign along
  // the face's normal shows.
  bool const turns_in = dot(in, out) < QELresfit && dot(cross(in, out), coedge_end_norm(before)) > 0.0;
  return turns_in && is_of_this_request(cut) &&
         blend_edge_convexity(cut) == (convex ? convex_edge_class : concave_edge_class);
}

void change_point_search::run() {
  // The old list is set aside so that the search fills an empty one. Its contacts still guide the
  // loop below, and compound_int_lists puts it back.
  blend_int* const old_list = support_.first_int();
  support_.set_first_int(nullptr);
  // The ball may still touch the other support beyond the end of the edge, and so roll on to the face.
  bool const leaves_edge = interior_ && balls_leave_an_edge_beyond_its_end() && is_far_edge() && !draws_back(coedge_);
  auto const search_beyond = [&](blend_int const* from, blend_int const* to) {
    auto const is_cut_off = [&](blend_int const* at) {
      return is_cut_off_at(at->point(), coedge_, support_.blend_surface->convex);
    };
    // One cut-off end is enough to give up the stretch beyond the edge.
    if (leaves_edge && !is_cut_off(from) && !is_cut_off(to)) search(from->param(), to->param(), true);
  };
  // Contacts 0, 1, 2, 3 with the blend inside until 2 give one search from 0 to 2, then one beyond
  // from 2 to 3, and the loop is done. A list with fewer than two contacts has no stretch to
  // search.
  for (blend_int const* start = old_list; start && start->next(); start = start->next()) {
    blend_int const* end = start->next();
    if (start->global_after() == bl_cont_out) {
      search_beyond(start, end);
      continue;
    }
    while (in_or_on(end->global_after()) && end->next()) end = end->next();
    search(start->param(), end->param());
    if (end->next()) search_beyond(end, end->next());
    start = end;
  }
  // The fresh list is put in order on its own before its contacts are weighed against the old
  // ones.
  support_.canonicalise_interferences();
  compound_int_lists(support_, old_list);
}

// ---- A blend that swings round one point of the edge

class swing_search {
 public:
  explicit swing_search(support_edge& support) : support_(support), ring_(as<torus>(*support.blend_surface->blend)) {
    bl_point_curve const& spring = *support.point_curve;
    // The spring is a single point here, so one edge parameter serves for every contact of the
    // swing.
    on_edge_ = support.param(spring.point(), spring.param_range().mid_pt()).t();
  }

  void run() {
    COEDGE* const first = support_.edge()->coedge();
    // The coedge that runs with the edge can use the edge's parameter as it is; its partner runs
    // the other way and needs it negated.
    COEDGE* const forward = first->sense() == REVERSED ? first->partner() : first;
    mark_tangencies(forward, on_edge_);
    blend_int* const old_list = support_.first_int();
    // The second face's tangencies go into an empty list, so that those which coincide with the
    // first face's are reconciled by merge_contact.
    support_.set_first_int(nullptr);
    mark_tangencies(forward->partner(), -on_edge_);
    compound_int_lists(support_, old_list);
  }

 private:
  // The section is tangent to the face where the ball's centre lies on the face's normal, and again half a turn on.
  void mark_tangencies(COEDGE* coedge, double t) {
    QELunit_vector const normal = coedge_param_norm(coedge, t);
    std::unique_ptr<curve> const path = ring_.v_param_line(0.0);
    QELunit_vector along;
    double angle = 0.0;
    // The target lies one minor radius back along the normal from the torus's centre, and the
    // foot's parameter on the path is the angle of tangency.
    path->point_perp(ring_.centre - ring_.minor_radius * normal, NULL_REF, along, NULL_REF, angle);
    // The cross product lies in the tangent plane of the face, square to the edge, so its sign
    // against the swing tells the two crossings apart.
    bool const entering = dot(cross(coedge_param_dir(coedge, t), normal), along) > 0.0;
    add(angle, coedge, entering);
    // Half a turn on, the crossing goes the other way. The shift keeps the angle within half a
    // turn of zero: 2.0 becomes -1.14, and -1.0 becomes 2.14.
    add(angle > 0.0 ? angle - std::numbers::pi : angle + std::numbers::pi, coedge, !entering);
    support_.canonicalise_interferences();
  }

  void add(double angle, COEDGE* coedge, bool entering) {
    edge_containment const outside{bl_cont_out, bl_cont_in, on_edge_};
    edge_containment const inside{bl_cont_in, bl_cont_in, on_edge_};
    support_.add_int(std::make_unique<blend_int_edge>(&support_, support_.point_curve->point(), angle, coedge,
                                                      entering ? outside : inside, entering ? inside : outside));
  }

  support_edge& support_;
  torus const& ring_;
  double on_edge_;
};

}  // namespace

void support_edge::imprint_vertex_pts() {
  // A spring that is a single point passes no end of the edge.
  if (!point_curve->cur()) return;
  if (crv()->periodic() && edge()->start() == edge()->end()) {
    imprint_closed_edge(*this);
  } else {
    COEDGE const* const inner = interior_coed();
    if (!inner) return;
    // The inner coedge's ends are swapped for a reversed support, because imprint_open_edge needs
    // the vertex that the spring passes first.
    reversed ? imprint_open_edge(*this, inner->end(), inner->start())
             : imprint_open_edge(*this, inner->start(), inner->end());
  }
  canonicalise_interferences();
}

void support_edge::imprint_face_pts() {
  if (!blend_surface) return;
  if (!point_curve->cur()) {
    // A point contact can change only by swinging, and swing_search reads the surface as a torus,
    // so other shapes are left out.
    if (is_torus(blend_surface->blend)) swing_search(*this).run();
    return;
  }
  if (!spl_sur_of<blend_spl_sur>(*blend_surface->blend)) return;
  COEDGE const* const inner = interior_coed();
  bool const free = inner && !inner->partner();  // Nothing lies beyond it that the blend could touch.
  // Each run starts from the list the one before it left, so the second search also meets the
  // first one's tangencies and merges with them.
  change_point_search(*this, /*interior=*/true).run();
  if (!free) change_point_search(*this, /*interior=*/false).run();
}

}  // namespace qel
