/*
 * Builds the surface swept by a ball of fixed radius rolling along two supports, together with the
 * springs where it touches them and the spine its centre follows. The round's offsets are
 * intersected to give a spine, the surface is fitted over a range of v, balls that are too big are
 * reported, and the range is then stopped, extended or shifted before the springs are cut. These
 * steps share one surface and the state of the two ends, so their order matters. The functions at
 * the end turn sections and given springs into parameter ranges.
 */
#include "blnd/blend_stage1_geom/rolling_ball_geometry.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_stage1_geom/spine_repair.hpp"
#include "blnd/blend_stage1_geom/spines_from_afar.hpp"
#include "blnd/blend_stage1_geom/src/blend_surface_extension.hpp"
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"
#include "blnd/blend_stage1_geom/tight_turn_stops.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "blnd/blend_util_geom/filled_rounds.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double open_margin = 2.0;    // round the faces, and past an open end, in radii
constexpr double closed_margin = 5.0;  // round each face of a round that has no open end

// A closed edge is not enough: it must be periodic too, so that it has no particular start.
bool is_ring(EDGE const* edge) { return edge && edge->start() == edge->end() && edge->periodic(); }

bool has_curve(point_cur const& line) { return line.is_curve() && line.cur(); }

void print_section(char const* title, segend const* section) {
  orvo_printf("%s: ", title);
  if (section) section->debug(debug_file_ptr);
  orvo_printf(section ? "\n" : "None\n");
}

void dump_spine(curve const& spine) {
  QELinterval const range = spine.param_range();
  // An edge needs two end vertices, so a spine without a finite range is printed but not saved.
  if (range.finite()) {
    auto const vertex_at = [&](double t) { return new VERTEX(new APOINT(spine.eval_position(t))); };
    ENTITY_LIST wire;
    wire.add(new EDGE(vertex_at(range.start_pt()), vertex_at(range.end_pt()), make_curve(spine)));
    api_save_entity_list_file("spine.orx", wire);
    delete_entity(wire[0]);
  }
  orvo_printf("\n\tspine made is\n\t\t");
  spine.debug("\t\t", debug_file_ptr);
}

// Meant for one call of make(). The steps change start_ and end_ as they learn more: vertex blends
// open an end, the offset intersection may reject its section, and a filled round closes it. They
// are copies, so the caller's values stay as they were.
class round_maker {
 public:
  round_maker(ATTRIB_CONST_ROUND* round, ffblend_geom* given, round_end const& start, round_end const& end)
      : round_(round), edge_(round->blended_edge()), given_(given), start_(start), end_(end) {}

  // Null means that no spine was found or no range could be settled; a ball that is too big is
  // reported through bl_sys_error instead.
  ffblend_geom_ptr make() {
    open_at_vertex_blends();
    pre_extend_supports();
    find_boxes();
    turned_box const region(upright_, working_box());
    if (!make_surface(region)) return nullptr;
    // Creases may be tolerated only while the range is being settled. The permission is withdrawn
    // before anything else happens, on failure as well.
    blend_->set_may_crease(tight_turn_stops::forbidden());
    bool const settled = settle_range(region);
    blend_->set_may_crease(false);
    if (blend_->has_met_crease()) tight_turn_stops::note_one();
    if (!settled) return nullptr;
    if (blending_module_header.at_least(40)) {
      orvo_printf("\n\trb_spl made is\n\t\t");
      blend_->debug("\t\t", debug_file_ptr);
    }
    // The checks are ordered by cost and need: the tolerance first, then a single position, then a
    // search along the spine.
    if (round_->radius() < get_fitol(*blend_) || ball_is_wedged() || ball_turns_back_beside_edge())
      bl_sys_error(BL_BLEND_TOO_BIG, round_->owner());
    // The first stop keeps extend() from running on past a filled round, and the second catches
    // one that came within the range only by extending. An end that has been stopped once is not
    // treated again.
    if (blend_->v_closure() == OPEN) {
      stop_in_filled_rounds();
      extend();
      stop_in_filled_rounds();
    }
    // This acts on a periodic blend and the next step on one that is closed but not periodic. Both
    // must come before the springs, which are cut to the final range.
    move_seam_away_from_edge();
    stop_behind_edge();

    spline const whole(blend_, round_->convex());
    // The left spring takes its start from a given right one, and the right spring then from the
    // finished left one, so periodic springs begin at the same parameter.
    point_cur left =
        make_spring(whole, left_side, given_ && given_->right_spring.is_curve() ? given_->right_spring.cur() : nullptr);
    point_cur right = make_spring(whole, right_side, left.is_curve() ? left.cur() : nullptr);
    return make_handle<ffblend_geom>(std::move(left), std::move(right), point_cur(blend_->spine(), blend_->v_range()),
                                     &whole);
  }

 private:
  // A convex round swaps its sides: its left face lies under blend_right, while on a concave one
  // left stays left. The boxes and supports are indexed by the result, not by the round's own
  // side.
  blend_surface_side side_on_surface(blend_side side) const {
    return (side == left_side) == round_->convex() ? blend_right : blend_left;
  }

  // The offsets only touch, so that the contacts are opposite and nothing tells which half of the ball is the round.
  bool ball_is_wedged() const {
    // Without an edge there is no middle to test at, and an intcurve spine is taken as not wedged.
    if (!edge_ || CUR_is_intcurve(blend_->spine())) return false;
    curve const& spine = blend_->spine();
    QELposition const centre = spine.eval_position(spine.foot_param(edge_mid_pos(edge_)));
    auto const contact = [&](blend_support const& support) { return support.get_surface()->find_foot(centre).point; };
    // For a ball of radius 5 between planes 10 apart, the contacts lie at 5 and -5 from the
    // centre, so their midpoint falls on it. In an ordinary corner the midpoint lies off to one
    // side.
    return same_point(centre, interpolate(0.5, contact(blend_->left_support()), contact(blend_->right_support())));
  }

  // Where a cone gets too narrow for a ball that also touches a plane, its path turns back, and leads away on the other
  // side. What it has not come to by then of the edge would go with the rest of the body. If the edge on the other side
  // lies between the same two faces, the result tells.
  bool ball_turns_back_beside_edge() const {
    constexpr int steps = 16;
    if (!edge_ || !is_linear_edge(edge_) || round_->lop() || blend_->v_closure() != OPEN) return false;
    std::vector<FACE*> const beside = faces_of(edge_);
    auto const narrows = [](FACE const* face) {
      return is_CONE(face->geometry()) && !is_cylinder(&face->geometry()->equation());
    };
    // The case is one narrowing cone and a plane; a cylinder is stored as a cone but does not
    // narrow, so it is not counted.
    if (std::ranges::count_if(beside, narrows) != 1 ||
        std::ranges::none_of(beside, [](FACE const* face) { return is_PLANE(face->geometry()); }))
      return false;
    auto const leads_on = [&](EDGE const* other) {
      return other != edge_ && std::ranges::is_permutation(faces_of(other), beside);
    };
    // Another edge with the same two faces may be where the path leads on to, so nothing is
    // decided here.
    if (std::ranges::any_of(edges_of(beside.front()), leads_on)) return false;

    curve const &spine = blend_->spine(), &path = edge_->geometry()->equation();
    QELinterval const range = blend_->v_range(), edge = edge_->curve_range();
    QELunit_vector const along = path.eval_direction(edge.mid_pt());
    // Positive where the ball moves the way the edge runs, negative where it moves against it. The
    // edge is straight, so one direction serves for all of it.
    auto const advance = [&](double v) { return dot(spine.eval_direction(v), along); };
    for (int step = 0; step < steps; ++step) {
      double last = range.interpolate(1.0 * step / steps), next = range.interpolate((step + 1.0) / steps);
      bool const comes_from_end = advance(last) < 0.0;
      // No change of sign, so the path does not visibly turn within this sixteenth of the range.
      if ((advance(next) < 0.0) == comes_from_end) continue;
      // Halving 32 times keeps the change of sign between last and next, and leaves next just past
      // the turn.
      for (int halving = 0; halving < 2 * steps; ++halving) {
        double const middle = 0.5 * (last + next);
        ((advance(middle) < 0.0) == comes_from_end ? last : next) = middle;
      }
      QELposition const turn = spine.eval_position(next);
      QELposition const missed = path.eval_position(comes_from_end ? edge.start_pt() : edge.end_pt());
      // Let the edge run from 0 to 10. A ball coming from the end that turns at 3 has missed the
      // start by 3, and one coming from the start that turns at 7 has missed the end by 3. A turn
      // at -1 on the way to the start has missed nothing.
      if ((comes_from_end ? 1.0 : -1.0) * dot(turn - missed, along) > QELresfit) return true;
    }
    return false;
  }

  // A vertex blend will cut the round back, wherever it ends.
  void open_at_vertex_blends() {
    blend_edge* const blended = current_blend_edge(edge_);
    bool const at_start = blended && vb_at_end(blended, /*at_start=*/true);
    bool const at_end = blended && vb_at_end(blended, /*at_start=*/false);
    if (blending_module_header.at_least(30)) {
      auto const word = [](bool value) { return value ? "TRUE" : "FALSE"; };
      orvo_printf("\n\nmake_rb_blend_geom:\nopen_at_start: %s  open_at_end: %s\n", word(start_.open), word(end_.open));
      orvo_printf("vb_at_start: %s  vb_at_end: %s\n", word(at_start), word(at_end));
      orvo_printf("Owner: %s\n", round_->owner() ? round_->owner()->type_name() : "NULL");
      print_section("start_segend", start_.section);
      print_section("end_segend", end_.section);
    }
    // An end that was already open stays open, whether or not there is a vertex blend.
    start_.open |= at_start;
    end_.open |= at_end;
  }

  // Comes before the boxes and offsets are found, since both depend on the supports. A coedge that
  // belongs to a face other than the round's own support is passed over.
  void pre_extend_supports() {
    for (blend_side const side : {left_side, right_side}) {
      COEDGE* const coedge = edge_ ? side_coedge(edge_, side) : nullptr;
      if (coedge && coedge->face() == round_->side_face(side)) pre_extend_face_surface(coedge, round_->radius());
    }
  }

  void find_boxes() {
    upright_ = upright_along(edge_);
    for (blend_side const side : {left_side, right_side}) {
      boxes_[side_on_surface(side)] =
          edge_ ? get_turned_box(round_->side_face(side), upright_) : get_box(round_, side == left_side);
    }
  }

  // With both ends closed, each box grows by five radii before they are intersected. For radius 1
  // and extents 0 to 10 and 8 to 20, this gives 3 to 15. With an open end the common part, 8 to
  // 10, grows by two radii to 6 to 12. Faces whose boxes do not meet are covered by the box round
  // both.
  QELbox working_box() const {
    double const radius = round_->radius();
    if (!start_.open && !end_.open) {
      return enlarge_box(boxes_[0], closed_margin * radius) & enlarge_box(boxes_[1], closed_margin * radius);
    }
    QELbox const common = boxes_[0] & boxes_[1];
    return enlarge_box(common.empty() ? boxes_[0] | boxes_[1] : common, open_margin * radius);
  }

  bool make_surface(turned_box const& region) {
    offset_spine found = get_offset_int(round_, given_, start_.open, end_.open, start_.section, end_.section, region);
    if (!found.spine) return false;
    // A rejected section counts as missing from here on, so settle_range looks for that end
    // itself.
    start_.rejected = found.start_rejected;
    end_.rejected = found.end_rejected;
    if (blending_module_header.at_least(40)) dump_spine(*found.spine);

    // The spine and the springs on the supports must keep the same parameter, so when the spine
    // takes over the edge's range the springs do too.
    bool const like_edge = is_ring(edge_) && CUR_is_intcurve(*found.spine);
    if (like_edge) as<intcurve>(*found.spine).reparam(edge_->start_param(), edge_->end_param());
    blend_support supports[2];
    for (blend_side const side : {left_side, right_side}) {
      pcurve* const spring = (side == left_side ? found.left_pcurve : found.right_pcurve).get();
      if (spring && like_edge) spring->reparam(edge_->start_param(), edge_->end_param());
      // Without a spring the support is made from its surface alone.
      supports[side_on_surface(side)] =
          blend_support(*oriented_support(round_, side), spring ? spring->cur() : nullptr);
    }
    // The sign tells the surface on which side of the supports the ball lies; remake() has to use
    // the same rule.
    double const offset = round_->convex() ? -round_->radius() : round_->radius();
    // The surface has no fitted range yet; settle_range sees to that.
    blend_.reset(
        new rb_blend_spl_sur(supports[0], supports[1], *found.spine, found.spine->param_range(), offset, offset));
    return true;
  }

  // From section to section; beyond a missing one, as far as the spine goes in the region.
  bool settle_range(turned_box const& region) {
    QELinterval const spine = blend_->spine_range();
    double const turn = blend_->spine().param_period();
    bool const from_section = start_.section && !start_.rejected;
    bool const to_section = end_.section && !end_.rejected;
    if (!from_section && !to_section) {
      // The fit grows from a seed: the middle of an open spine, the start of one that goes round,
      // or for a lop the foot of its help point.
      double seed = turn > 0.0 ? spine.start_pt() : spine.mid_pt();
      if (round_->lop()) seed = blend_->spine().foot_param(compute_lop_help_point(round_));
      bool const made = blend_->make_approximating_surface(NULL_REF, seed, region);
      // A failed first try is final unless the blend may start beside its edge; then a second try
      // is made from the parameter under the edge.
      if (!made && !may_start_beside_edge()) return false;
      std::optional<double> const missed = missed_edge_param();
      return missed ? blend_->make_approximating_surface(NULL_REF, *missed, region) : made;
    }
    // A missing section is stood in for by the matching end of the spine.
    double from = from_section ? segend_v_param(start_.section, /*at_start=*/true, blend_.get()) : spine.start_pt();
    double to = to_section ? segend_v_param(end_.section, /*at_start=*/false, blend_.get()) : spine.end_pt();
    // On a spine that goes round, a missing end lies one full turn from the known one, and the end
    // must come after the start. With a turn of 6, a start at 5 and an end at 2 become 5 and 8.
    if (turn > 0.0) {
      if (!from_section) from = to - turn;
      if (!to_section) to = from + turn;
      if (to <= from + QELresnor) to += turn;
    }
    // The fit has to begin at the known section. If that is the end at 4 and the spine starts at
    // 0, the fit runs from 4 down to 0.
    if (!from_section) std::swap(from, to);
    // Two sections settle the range between them; with one, the region limits how far the fit
    // goes.
    bool const settled = from_section && to_section;
    return blend_->extend_approx_sf_v(from, to, settled ? NULL_REF : opt_ref<turned_box const>(region));
  }

  // Asking has an effect: note_one() is called whenever the case arises, whatever forbidden() then
  // answers.
  bool may_start_beside_edge() const {
    if (!edge_ || is_ring(edge_) || blend_->spine().param_period() <= 0.0) return false;
    spines_from_afar::note_one();
    return spines_from_afar::forbidden();
  }

  // Half way along the blend, if it has ends: a face that is a round already says where that is.
  std::optional<QELposition> middle_of_owner() const {
    if (edge_) return is_ring(edge_) ? std::nullopt : std::optional(edge_mid_pos(edge_));
    return is_FACE(round_->owner()) ? std::optional(round_->def_plane().root_point) : std::nullopt;
  }

  // A spine that doubles back may have its middle on the far leg, and the surface folds at the bend in between.
  std::optional<double> missed_edge_param() const {
    QELinterval const range = blend_->v_range();
    std::optional<QELposition> const middle = middle_of_owner();
    // A fit that already covers the whole spine cannot have missed the edge.
    if (!middle || round_->lop() || range >> blend_->spine_range()) return std::nullopt;
    double const t = blend_->spine().foot_param(*middle);
    // The foot may be given a turn away from the range, so it is brought back by whole periods
    // before the comparison.
    if (range >> reduce_to_range(range, blend_->spine().param_period(), t)) return std::nullopt;
    return blend_->spine_range().clamp(t);
  }

  // Beyond where the ball has come to fill an older round, it would only slide along that, which is there already.
  void stop_in_filled_rounds() {
    for (blend_end const end : {at_start, at_end}) {
      round_end& own = end == at_start ? start_ : end_;
      // A section already says where the blend ends, and an end that was stopped before must not
      // be shortened again.
      if (!edge_ || own.section || fills_round_[end]) continue;
      VERTEX const* const vertex = end == at_start ? edge_->start() : edge_->end();
      std::optional<filled_round> const filled = round_filled_at(edge_, vertex, round_->radius(), round_->convex());
      std::optional<double> const last = filled ? filling_param(*filled, end) : std::nullopt;
      if (!last) continue;
      fills_round_[end] = true;
      // A closed end is left alone by the later extension.
      own.open = false;
      end_in(*filled, *last, end);
    }
  }

  // Where the ball comes to fill the round, if that is within the range. Just there its contact could lie anywhere
  // along the border of that.
  std::optional<double> filling_param(filled_round const& filled, blend_end end) const {
    QELvector velocity[1];
    double const t = blend_->spine().foot_param(filled.centre);
    // The foot is merely the nearest point of the spine; unless the filling centre lies on the
    // spine itself, the ball does not come to fill the round.
    if (!same_point(blend_->spine().evaluate(t, velocity), filled.centre)) return std::nullopt;
    // Steps back by a tenth of QELresabs, turned into a parameter by the speed. If the centre
    // moves 2 units per unit of t, the step is 0.05 QELresabs.
    double const clear = 0.1 * QELresabs / velocity[0].len(), last = end == at_start ? t + clear : t - clear;
    return blend_->v_range() >> last ? std::optional(last) : std::nullopt;
  }

  // The nearer the ball is to filling the round, the less its feet tell where the contacts are. So the springs are made
  // up to just before that, and led from there to the contact that is known.
  void end_in(filled_round const& filled, double last, blend_end end) {
    constexpr double unsure = 1e-3;  // of the radius
    // Taken before the first remake, which shortens the range that the second one still needs.
    QELinterval const held = blend_->v_range();
    auto const up_to = [&](double v) {
      return end == at_start ? QELinterval(v, held.end_pt()) : QELinterval(held.start_pt(), v);
    };
    // A thousandth of the radius as a parameter step: for radius 10 and a speed of 2 it is 0.005.
    double const back = unsure * round_->radius() / blend_->spine().eval_deriv_len(last);
    double const sure = end == at_start ? last + back : last - back;
    // The supports go in without springs, so that these are worked out anew over the part where
    // the contacts are well defined.
    remake(
        {blend_support(*blend_->left_support().get_surface()), blend_support(*blend_->right_support().get_surface())},
        up_to(sure));
    blend_support supports[] = {blend_->left_support(), blend_->right_support()};
    for (blend_side const side : {left_side, right_side}) {
      blend_support& support = supports[side_on_surface(side)];
      bs2_curve_ptr spring = bs2_curve_copy(support.get_bs2_curve());
      if (!spring) continue;
      // The known contact lies on the older round's support, so just that spring is bent to reach
      // it.
      if (round_->side_face(side) == filled.support) {
        QELpar_pos const from = spring->position(sure), to = support.get_surface()->param(filled.contact, from);
        // The two rates are made to average the mean slope, so the added piece has no needless
        // wiggle. From 0 to 3 over a step of 1, with a rate of 2 at the join, the last rate is 4.
        // At the start both differences change sign and the rule still holds.
        QELpar_vec const rate = bs2_curve_deriv(sure, spring.get()),
                         last_rate = 2.0 / (last - sure) * (to - from) - rate;
        // The pieces are joined in order of rising parameter, so at the start the new piece goes
        // in front.
        if (end == at_start) {
          spring = bs2_curve_join(
              bs2_curve_hermite_interp(std::array{to, from}, std::array{last_rate, rate}, std::array{last, sure}),
              std::move(spring));
        } else {
          spring = bs2_curve_join(
              std::move(spring),
              bs2_curve_hermite_interp(std::array{from, to}, std::array{rate, last_rate}, std::array{sure, last}));
        }
      } else {
        // The other contact keeps a clear position near the filling, so its spring can simply be
        // carried on.
        spring->extend(up_to(last));
      }
      support.set_bs2_curve(std::move(spring));
    }
    // This time the finished springs go in with the supports, and the range reaches up to the
    // filling.
    remake(supports, up_to(last));
  }

  void remake(blend_support const (&supports)[2], QELinterval const& range) {
    double const offset = round_->convex() ? -round_->radius() : round_->radius();
    // The new surface is complete before reset() lets go of the old one, whose spine it is made
    // from. References into the old surface must not be used after this.
    blend_.reset(new rb_blend_spl_sur(supports[0], supports[1], *blend_->spine().subset(range), range, offset, offset));
    blend_->make_approximating_surface(range);
  }

  void extend() {
    // Covers the ground beyond each open end, so that the face boxes do not cut the extension
    // short. For radius 3 it reaches 6 beyond the vertex, in the same turned frame as the boxes.
    QELbox run_out;
    double const reach = open_margin * round_->radius();
    auto const add = [&](QELposition const& vertex, QELvector const& outwards) {
      run_out |= vertex * upright_;
      run_out |= (vertex + reach * outwards) * upright_;
    };
    // The direction at the start points into the edge, so it is negated to lead outwards.
    if (edge_ && start_.open) add(edge_->start_pos(), -edge_start_dir(edge_));
    if (edge_ && end_.open) add(edge_->end_pos(), edge_end_dir(edge_));
    QELinterval const before = blend_->v_range();
    extend_open_ends(*blend_, round_, start_, end_, upright_, boxes_[0] | run_out, boxes_[1] | run_out);
    // Extending may make the spine cross itself. The earlier range goes along so that the repair
    // can tell the old part from the new.
    if (blend_->v_range() != before && blend_->v_closure() == OPEN) blend_repair_spine_self_int(*blend_).repair(before);
  }

  void move_seam_away_from_edge() {
    std::optional<QELposition> const middle = middle_of_owner();
    if (!middle || blend_->v_closure() != PERIODIC || !CUR_is_intcurve(blend_->spine())) return;
    // The seam goes half a period from the middle of the edge. With a range from 0 to 6 and the
    // middle at 1, it lands at 4; with the middle at 5 it comes to 8, which maps back to 2; with
    // the middle at 3 it comes to 6, which is taken as 0.
    double const opposite = blend_->spine().foot_param(*middle) + 0.5 * blend_->period(v_direction);
    QELinterval const range = blend_->v_range();
    double const seam = map_param_into_interval(range, opposite);
    // The end of the range is its start, a turn later.
    blend_->move_seam(seam > range.end_pt() - QELresabs ? range.start_pt() : seam);
  }

  // A ball that comes to rest in the one point where its edge fades out may have started there, too, along other edges.
  // The blend is to begin half way between that start and its own edge.
  void stop_behind_edge() {
    QELinterval const range = blend_->v_range();
    // Sections at either end fix the range already, and a closed edge has no tip to fade out in.
    if (!edge_ || start_.section || end_.section || blend_->v_closure() != CLOSED || edge_->closed()) return;
    QELposition const last = blend_->spine().eval_position(range.end_pt());
    for (blend_end const end : {at_start, at_end}) {
      QELposition const tip = end == at_start ? edge_->start_pos() : edge_->end_pos();
      // The tip lies one radius from the centre when the ball rests on it. As the blend is closed,
      // its last centre is its first as well.
      if (std::abs(distance(tip, last) - round_->radius()) > QELresfit) continue;
      double const other = blend_->spine().foot_param(end == at_start ? edge_->end_pos() : edge_->start_pos());
      // With a range from 0 to 10 and the tip at the edge's start, an edge ending at 4 leaves 4 to
      // 10 for the others. Half way is 7, so 0 to 7 is kept. If the tip is at the edge's end and
      // its start is at 6, 3 to 10 is kept.
      QELinterval const own = end == at_start ? QELinterval(range.start_pt(), 0.5 * (other + range.end_pt()))
                                              : QELinterval(0.5 * (range.start_pt() + other), range.end_pt());
      remake(
          {blend_support(*blend_->left_support().get_surface()), blend_support(*blend_->right_support().get_surface())},
          own);
      return;
    }
  }

  bool takes_given_spring(blend_side side) const {
    if (!given_ || !has_curve(given_->spring(side))) return false;
    // When springs have to serve in pairs, a given one is used only if the opposite side has a
    // curve or a point too.
    return !known_springs_serve_in_pairs() || has_curve(given_->spring(opposite(side))) ||
           given_->spring(opposite(side)).is_point();
  }

  // A new periodic spring starts where the opposite one, which may be null, does.
  point_cur make_spring(spline const& whole, blend_side which_side, curve const* opposite) const {
    blend_surface_side const side = side_on_surface(which_side);
    QELinterval const range = blend_->v_range();
    // The springs are the borders of the surface: u is 0 on blend_left and 1 on blend_right, and v
    // covers the whole range.
    QELpar_pos const from(side == blend_left ? 0.0 : 1.0, range.start_pt());
    QELpar_pos const to(from.u, range.end_pt());

    std::unique_ptr<curve> spring;
    QELinterval own_range = range;
    if (takes_given_spring(which_side)) {
      // Copied, since the given geometry keeps its own spring.
      spring = given_->spring(which_side).cur()->make_copy();
      // A given spring may be parametrised unlike the surface, so its own range is worked out from
      // the border's end points.
      if (known_springs_are_cut_to_the_surface())
        own_range = bl_spring_param_range(given_->spring(which_side), whole, from, to);
    } else {
      spring = whole.v_param_line(from.u);
      // No curve along this border means that the contact stays in one place, so a point stands
      // for the spring.
      if (!spring) return point_cur(whole.eval_position(from), range.start_pt());
      if (opposite && opposite->periodic() && spring->periodic()) {
        double const start = opposite->param_range().start_pt();
        // Splitting a spring that already starts there is avoided, to within QELresnor.
        if (std::abs(start - spring->param_range().start_pt()) > QELresnor) spring->split(start);
      }
    }
    // The line runs along the border but takes its parameter from the spring. If v goes from 0 to
    // 2 while the spring goes from 10 to 30, parameter 20 maps to v of 1.
    bs2_curve_ptr line = bs2_curve_make_line(from, to, own_range);
    line->set_form(blend_->v_closure());
    pcurve const on_blend(std::move(line), 0.0, whole);

    blend_support const& support = blend_->support(side);
    pcurve const on_support(bs2_curve_copy(support.get_bs2_curve()), QELresfit, *support.get_surface());
    // A support without a spring of its own yields an undefined pcurve, which is passed on as
    // none.
    opt_ref<pcurve const> const known = on_support.undefined() ? NULL_REF : opt_ref(on_support);
    return point_cur(*spring, range, stripc(*spring, *support.get_surface(), known), *support.get_surface(), on_blend,
                     known);
  }

  ATTRIB_CONST_ROUND* round_;
  // Null for a round that does not lie on an edge; steps that need one then do nothing or use the
  // owner.
  EDGE* edge_;
  // May be null; otherwise geometry whose springs are used in preference to new ones.
  ffblend_geom* given_;
  round_end start_;
  round_end end_;
  // The boxes run with the edge, so that the attitude of the body has no say in how far the blend reaches.
  QELtransf upright_;
  QELbox boxes_[2];  // Of the faces under the surface's first and second supports.
  // Empty until make_surface, and replaced whenever the range is cut by remake().
  use_handle<rb_blend_spl_sur> blend_;
  start_and_end<bool> fills_round_;
};

// The tolerance of the edges under a section.
double section_tolerance(segend const* section) {
  // The floor is QELresabs, and coedges that are not tolerant leave it at that.
  double tolerance = QELresabs;
  for (blend_side const side : {left_side, right_side}) {
    if (COEDGE const* const coedge = entity_cast<TCOEDGE>(section->side_intercept(side).si_ent)) {
      tolerance = std::max(tolerance, coedge->get_tolerance());
    }
  }
  return tolerance;
}

}  // namespace

ffblend_geom_ptr make_rb_blend_geom(ATTRIB_CONST_ROUND* round, ffblend_geom* given, bool open_at_start,
                                    bool open_at_end, segend* start, segend* end) {
  return round_maker(round, given, {open_at_start, start}, {open_at_end, end}).make();
}

QELbox get_box(ATTRIB_CONST_ROUND* round, bool left) {
  if (round->lop() && is_FACE(round->owner())) return round->lop()->box();
  FACE const* const face = round->side_face(side_from_flag(left));
  // The stored bound is dropped so that the box is found afresh for the face as it is now.
  face->set_bound(nullptr);
  return get_face_box(face);
}

double get_fitol(rb_blend_spl_sur const& blend) {
  // Until the B-spline is made its tolerance is only a bound, and that of a slender round is far finer.
  if (blend.radius() < blend.fitol()) blend.approximation();
  return blend.fitol();
}

// Finds the spine parameter under each side of the section, takes the outer one for the end in
// question and adds a margin.
double segend_v_param(segend const* section, bool at_start, blend_spl_sur const* blend) {
  QELinterval const& range = blend->spine_range();
  CVEC foot = blend->spine_cvec();
  auto const param_under = [&](blend_side side) {
    // Clears what the other side left behind, so that each foot is found independently.
    foot.overwrite(QELnull);
    foot.estimate_and_relax(section->side_pos(side, end_from_flag(at_start)));
    double const wrong_end = range.interpolate(at_start ? 1.0 : 0.0);
    // On a closed spine both ends are the same point, and the foot may land on the wrong one. With
    // a range from 0 to 8, a start section found at 8 is moved to 0. The gap is multiplied by the
    // speed to compare it as a length.
    bool const on_seam = foot.cu().closed() && std::abs(foot.t() - wrong_end) * foot.Pt().len() < QELresabs;
    return on_seam ? range.interpolate(at_start ? 0.0 : 1.0) : foot.t();
  };
  double const left = param_under(left_side);
  // The right foot is brought into the same turn as the left one, or the spread could come out a
  // whole period too long.
  QELinterval const spread(left, nearest_periodic(param_under(right_side), foot.cu().param_period(), left));
  // Both sides agree, so the section is square to the spine and needs no margin.
  if (spread.length() < QELresnor) return spread.mid_pt();

  // An oblique section needs as much again beyond it.
  double margin = spread.length();
  // A tolerant edge may lie off by its tolerance on either side, which is turned into a parameter
  // by the speed. Without it, feet at 2 and 2.4 give 1.6 at the start and 2.8 at the end.
  if (section->tolerant()) margin += 2.0 * section_tolerance(section) / foot.Pt().len();
  double const v = at_start ? spread.start_pt() - margin : spread.end_pt() + margin;
  return foot.bcu()->clamps() ? range.clamp(v) : v;
}

// Finds the stretch of a given spring that runs along the blend between two corners; without a
// curve it is empty.
QELinterval bl_spring_param_range(point_cur const& spring, surface const& blend, QELpar_pos const& from,
                                  QELpar_pos const& to) {
  if (!has_curve(spring)) return {};
  curve const& path = *spring.cur();
  double const turn = path.natural_period();  // The surface may reach beyond the ends of an arc.
  double start = nearest_periodic(path.param(blend.eval_position(from)), turn, from.v);
  // Both corners fall on the same point when the blend goes right round, so the end is set one
  // turn on rather than measured.
  if (springs_may_go_right_round() && turn > 0.0 && blend.periodic_v() &&
      std::abs(std::abs(to.v - from.v) - blend.param_period_v()) < QELresnor) {
    return {start, start + turn};
  }
  double end = path.param(blend.eval_position(to));
  if (turn > 0.0) {
    // Brings the end to within one turn after the start. With a turn of 6 and a start of 1, 14
    // becomes 2 and -3 becomes 3. An end equal to the start becomes 7, a full turn rather than an
    // empty range.
    end -= turn * std::ceil((end - start - turn - QELresnor) / turn);
  } else if (path.closed() && std::abs(start - end) < QELresnor) {
    // On a closed curve without a period, both corners may land on the same end. For a curve from
    // 0 to 5, a pair at 0 or a pair at 5 is widened to the whole of it.
    QELinterval const whole = path.param_range();
    if (std::abs(start - whole.start_pt()) < QELresnor) end = whole.end_pt();
    if (std::abs(start - whole.end_pt()) < QELresnor) start = whole.start_pt();
  }
  return {start, end};
}

}  // namespace qel
