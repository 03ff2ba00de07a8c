// One law through all the radii would do for one edge. Along a chain, a stretch of constant radius is to be a plain
// round, and at a corner the radius may grow at another rate. So the chain is divided into runs, each with a law of its
// own, and is made in one only where there is nothing to divide it, or as a second try.
#include "tvx/tvx_husk_api/position_rounds.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1_support/visual_debug.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/src/arc_radius.hpp"
#include "tvx/tvx_husk_api/src/position_fixes.hpp"
#include "tvx/tvx_husk_api/src/positions_in_space.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

// One break shows all the radii just before the runs are fixed, the other those of each run as it
// is marked.
debug_break const radii_break("Pos-Rad_R-function", "Blend");
debug_break const run_break("Pos-Rad_subsequence", "Blend");

void show_radius_functions(debug_break const& where, ENTITY_LIST const& edges) {
  show_at_break(where, [&](RenderingObject* drawing) {
    for (EDGE const* edge : edges.array<EDGE>()) {
      // Edges whose blend is of another kind, or that have none yet, are left out of the drawing.
      if (ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge)) show_blend_radius(blend, drawing);
    }
  });
}

// ---- Vertices that merely split an edge

class chain_merger {
 public:
  chain_merger(ENTITY_LIST const& edges, std::span<QELposition const> fixes)
      : edges_(new LOP_PROTECTED_LIST), fixes_(fixes) {
    // Merging replaces edges, so the list is kept in an entity of the model and read again after
    // each step, not held as a plain copy.
    edges_->add_ent(edges);
  }

  ENTITY_LIST merge() {
    ENTITY_LIST vertices;
    for (ENTITY const* edge : edges_->list()) get_vertices(edge, vertices);
    // Has to be decided before the first merge, since it counts the vertices that could go.
    bool const at_fixes_too = vertices_with_a_radius_may_be_merged() && fixes_bound_rest(vertices);
    for (VERTEX* vertex : vertices.array<VERTEX>()) {
      // An earlier merge may have removed this vertex, so is_lost is asked before its position is
      // read.
      if (vertex->is_lost() || (is_fixed(vertex) && !at_fixes_too) || !splits_chain(vertex)) continue;
      bl_merge_vertex(vertex, NULL_REF, false);
    }
    // The protected list goes when the merger does, so the edges are copied out for the caller.
    return ENTITY_LIST(edges_->list().array());
  }

 private:
  bool is_fixed(VERTEX const* vertex) const {
    return std::ranges::any_of(fixes_,
                               [&](QELposition const& fix) { return same_point(fix, vertex->geometry()->coords()); });
  }
  ENTITY_LIST edges_at(VERTEX const* vertex) const {
    ENTITY_LIST around;
    sg_q_edges_around_vertex(vertex, around);
    return around;
  }
  // Exactly two edges meet here and both belong to the chain. The vertex of a closed edge has just
  // one edge round it and is therefore kept.
  bool splits_chain(VERTEX const* vertex) const {
    ENTITY_LIST const around = edges_at(vertex);
    return around.iteration_count() == 2 &&
           std::ranges::all_of(around, [&](ENTITY const* edge) { return edges_->list().contains(edge); });
  }

  // Whether the vertices that merely split an edge can be merged away: each of the others must have a radius given. A
  // rim between a plane and a cone needs its only vertex.
  bool fixes_bound_rest(ENTITY_LIST const& vertices) const {
    int mergeable = 0;
    bool plane_and_cone = false;
    for (VERTEX* vertex : vertices.array<VERTEX>()) {
      // Passing true makes this a test of whether the vertex could be merged; merge() passes false
      // to do it.
      if (splits_chain(vertex) && bl_merge_vertex(vertex, NULL_REF, true)) {
        ++mergeable;
        plane_and_cone = lies_between_plane_and_cone(static_cast<EDGE const*>(edges_at(vertex).first()));
      } else if (!is_fixed(vertex)) {
        // A single vertex that has to stay and has no radius is enough to keep all the vertices
        // with a radius from being merged.
        return false;
      }
    }
    // Refuses only if exactly one vertex could go and its edge lies between a plane and a cone.
    // The flag holds the last vertex looked at, which is the right one when there is just one.
    return mergeable != 1 || !plane_and_cone;
  }
  static bool lies_between_plane_and_cone(EDGE const* edge) {
    int planes = 0, cones = 0;
    for (blend_side const side : {left_side, right_side}) {
      COEDGE const* const coedge = side_coedge(edge, side);
      if (!coedge || !coedge->face() || !coedge->face()->geometry()) continue;
      surface const& support = coedge->face()->geometry()->equation();
      // Each side adds to one of the two counts at most, so one of each means a plane on one side
      // and a cone on the other.
      planes += SUR_is_plane(support);
      cones += SUR_is_cone(support);
    }
    return planes == 1 && cones == 1;
  }

  scoped_entity<LOP_PROTECTED_LIST> edges_;  // A tolerant edge that is merged gives way to a new one.
  std::span<QELposition const> fixes_;
};

// ---- The chain as a whole

// Consecutive edges whose blends share one law.
struct chain_run {
  struct run_end {
    // Measured on the curve of the whole chain, not on the run's own.
    double param;
    // The neighbour beyond this end has a constant radius, so the law has to arrive with slope
    // zero.
    bool constant_beyond;
    // The chain has a corner at this end, so the blend does not run on smoothly into the next run.
    bool sharp;
  };
  // Both are indices into the edges of the chain, and `last` is included.
  std::size_t first;
  std::size_t last;
  run_end ends[2];
};

// In the order of the run's own curve.
struct run_law {
  // A reference only: the chain belongs to mark_run and has to outlive the law.
  edge_chain_curve const& own;
  radius_fixes fixes;
  bool bounded = false;  // By the fixes: there are two, one at each end.
  bool sharp[2] = {};    // The chain has a corner there.
  // Empty means that nothing is asked for at that end and the law may find its own slope.
  std::optional<double> slopes[2] = {};

  curve const& path() const { return own.geometry->equation(); }
  radius_end_slopes end_slopes() const { return {slopes[0], slopes[1]}; }
  chain_edge const& end_edge(int end) const { return end == 0 ? own.edges.front() : own.edges.back(); }

  // Both ends of the edge at that end of the run are fixed.
  bool bounds_edge(int end) const {
    // With a single fix there is no second one to compare, and fix_at would reach past the list.
    if (fixes.size() < 2) return false;
    // On a run of one edge, the inner vertex seen from one end is the outer one seen from the
    // other.
    VERTEX const *const outer = end == 0 ? own.vertices.front() : own.vertices.back(),
                        *const inner = end == 0 ? own.vertices[1] : own.vertices[own.vertices.size() - 2];
    return same_point(fix_at(end, 0).position, outer->geometry()->coords()) &&
           same_point(fix_at(end, 1).position, inner->geometry()->coords());
  }
  // Counts inwards from the chosen end: of four fixes, end 1 with 0 is the last and with 1 the
  // third. The caller makes sure that there are enough.
  radius_fix const& fix_at(int end, std::size_t inwards) const {
    return fixes[end == 0 ? inwards : fixes.size() - 1 - inwards];
  }
};

// All positions and radii are in the coordinates of the body.
class position_rounds {
 public:
  position_rounds(ENTITY_LIST const& edges, std::span<QELposition const> positions, std::span<double const> radii,
                  radius_end_slopes const& slopes)
      : edges_(edges),
        slopes_(slopes),
        chain_(smooth_edges_to_curve(edges, {.tangent = false, .vertices = true})),
        along_(chain_.geometry) {
    // Edges that do not form one chain cannot share a curve, so the request is refused before
    // anything is changed.
    if (!chain_.all_chained) bl_sys_error(BL_NOT_IMPLEM, edges.first());
    if (!along_.get()) bl_sys_error(BL_UNABLE_TO_CREATE_CALIBRATION_CURVE, edges.first());
    for (std::size_t i = 0; i < positions.size(); ++i) fixes_.push_back({positions[i], radii[i]});
    // Also fills radii_ with the samples along the curve, which later decide which edges are
    // constant and what each run gets.
    whole_ = law_through(chain_, positions, radii, slopes_, is_ring(chain_), &radii_);
    if (!whole_) bl_sys_error(BL_UNABLE_TO_CREATE_VRAD, edges.first());
  }

  void make() {
    bool const at_vertices = check_fixes_at_vertices(fixes_, edges_);
    // The caps have to come before the edges are sorted, because two ends that are capped alike
    // turn a varying edge into a constant one.
    if (at_vertices && radii_keep_to_what_their_supports_hold()) cap_radii_in_runs();
    smooth_ = build_constR_edge_list(chain_, radii_, constant_);
    bool const may_ring = single_rings_have_one_law() && edges_.iteration_count() == 1 && chain_.first->periodic();
    // One law will do only for a smooth chain without constant edges and without every fix at a
    // vertex. A single edge goes by runs too, unless it is a ring and the switch allows it.
    bool const in_one = constant_.empty() && (chain_.edges.size() != 1 || may_ring) && smooth_ && !at_vertices;
    if (in_one) return make_in_one(edges_);

    // Collects a failure as an outcome instead of letting it pass on, so that another way can be
    // tried.
    outcome const made = bulletin_block([this] { make_by_runs(); });
    if (made.ok()) return;
    // Without leave to retry, the first failure is raised here and nothing below runs.
    if (!may_retry()) check_outcome(made);
    if (smooth_) {
      // The chain's own law is another one. It would give the round another shape beside a hole.
      for (bool const roll_on : {true, false}) {
        // mark_run reads this flag when it sets how the blends end, so it has to change before the
        // runs are made again.
        ends_roll_on_ = roll_on;
        if (runs_may_be_fixed_in_any_way() && bulletin_block([this] { make_by_runs(/*in_any_way=*/true); }).ok())
          return;
      }
      return make_in_one_again();
    }
    // Where the chain bends, the runs may still meet like ordinary blends.
    ends_roll_on_ = false;
    // If the second try fails too, the error of the first is reported.
    if (!bulletin_block([this] { make_by_runs(); }).ok()) check_outcome(made);
  }

 private:
  curve const& path() const { return along_->equation(); }
  bool is_constant(std::size_t i) const { return constant_.contains(chain_.edges[i].edge); }

  // An arc may have a whole circle for its curve.
  static bool is_ring(edge_chain_curve const& chain) {
    // An edge that runs against the chain has its two vertices exchanged, so both calls answer in
    // chain direction. The test compares vertices and not whether the curve is closed.
    auto const end_of = [](chain_edge const& link, blend_end end) {
      return (end == at_start) != link.reversed ? link.edge->start() : link.edge->end();
    };
    return end_of(chain.edges.front(), at_start) == end_of(chain.edges.back(), at_end);
  }

  // A law over the curve of a chain.
  static bs2_curve_ptr law_through(edge_chain_curve const& chain, std::span<QELposition const> positions,
                                   std::span<double const> radii, radius_end_slopes const& slopes, bool closes,
                                   radius_samples* used) {
    QELinterval const range(chain.params.front(), chain.params.back());
    radius_layout layout;
    layout.closes = closes;
    // The vertices' parameters are already known on this curve and are passed along with the
    // layout.
    layout.known_params = chain.params;
    // A single edge may cover only part of its curve, so its law is limited to the part that it
    // uses.
    if (chain.edges.size() == 1) layout.range = range;
    return rad_fcn_from_positions(chain.geometry, positions, radii, slopes, layout, used);
  }

  // ---- In one

  void make_in_one(ENTITY_LIST const& edges) {
    // The whole law is given away here, so this can be done only once for each object.
    check_outcome(api_set_tvk_blends(edges, std::make_unique<var_rad_functional>(std::move(whole_)), nullptr, nullptr,
                                     along_.get(), chain_.first, chain_.last));
    // The radii were worked out in the body's coordinates. This follows the setting of the blends
    // and comes before their fix, here and for the runs alike.
    undo_conversion_from_space(edges);
    check_outcome(api_fix_blends(edges));
  }

  void make_in_one_again() {
    ENTITY_LIST ordered;
    for (chain_edge const& link : chain_.edges) {
      ordered.add(link.edge);
      // Blends left on the edges by the earlier tries are taken off before new ones are set.
      if (ATTRIB_BLEND* const blend = find<ATTRIB_BLEND>(link.edge)) blend->lose();
    }
    if (reversed_chains_turn_their_law_round() && chain_.edges.front().reversed) {
      // Curve, end edges and law are turned together. If one were left as it was, radii would be
      // read from the wrong end.
      along_->equation_for_update().negate();
      std::swap(chain_.first, chain_.last);
      bs2_curve_reverse(whole_.get());
    }
    make_in_one(ordered);
  }

  // ---- By runs

  std::vector<chain_run> runs() const {
    std::size_t const n = chain_.edges.size();
    bool const closed = path().closed();
    // The joins are looked at again only when the chain is known to have a corner. The last edge
    // has no corner after it here, not even on a ring.
    auto const sharp_after = [&](std::size_t i) {
      return !smooth_ && i + 1 < n && !is_blend_edge_join_smooth(chain_.edges[i + 1].edge, chain_.edges[i].edge);
    };
    std::vector<chain_run> found;
    for (std::size_t i = 0; i < n; ++i) {
      if (is_constant(i)) continue;
      // A run grows until the next edge is constant or a corner follows. Of six edges, numbered
      // from 0, with edge 2 constant and a corner after edge 3, the runs are 0 to 1, 3 alone and 4
      // to 5.
      chain_run run{i, i, {}};
      while (run.last + 1 < n && !is_constant(run.last + 1) && !sharp_after(run.last)) ++run.last;
      // On a closed curve the neighbour before edge 0 is the last edge, which the remainder gives.
      // On an open one there is no neighbour there.
      run.ends[0] = {chain_.params[i], (i > 0 || closed) && is_constant((i + n - 1) % n), i > 0 && sharp_after(i - 1)};
      run.ends[1] = {end_param_of(chain_, run.last), (run.last + 1 < n || closed) && is_constant((run.last + 1) % n),
                     sharp_after(run.last)};
      found.push_back(run);
      // Goes on after the run; the loop itself steps to the next edge.
      i = run.last;
    }
    return found;
  }

  ENTITY_LIST edges_of_run(chain_run const& run) const {
    ENTITY_LIST edges;
    for (std::size_t i = run.first; i <= run.last; ++i) edges.add(chain_.edges[i].edge);
    return edges;
  }

  radius_fixes fixes_of_run(chain_run const& run) const {
    radius_fixes fixes;
    for (std::size_t i = 0; i < radii_.params.size(); ++i) {
      double const t = radii_.params[i];
      // Both ends are included within the tolerance, so a radius at a vertex between two runs
      // belongs to both.
      if (t < run.ends[0].param - QELresnor || t > run.ends[1].param + QELresnor) continue;
      fixes.push_back({path().eval_position(t), radii_.radii[i]});
    }
    return fixes;
  }

  // Where a run's bends have no room for the radii between its fixes, the chain's radii take that in.
  void cap_radii_in_runs() {
    // A first sorting, needed only because runs() reads it. The list is cleared at the end and
    // make() sorts again with the capped radii.
    smooth_ = build_constR_edge_list(chain_, radii_, constant_);
    // A chain with a corner is not capped here at all.
    for (chain_run const& run : smooth_ ? runs() : std::vector<chain_run>()) {
      radius_fixes fixes = fixes_of_run(run), capped;
      // The fixes are a local copy, so the interpolated radii are dropped again. Only the capped
      // ends find their way into the chain's samples.
      generate_midnode_fixes(edges_of_run(run), path().eval_position(run.ends[0].param),
                             path().eval_position(run.ends[1].param), true, fixes, &capped);
      for (radius_fix const& fix : capped) enter_radius(path().foot_param(fix.position), fix.radius);
    }
    constant_.clear();
  }

  // Keeps the parameters in rising order. Entering 4 among 0 and 10 gives 0, 4, 10, while entering
  // 10 again replaces the radius there.
  void enter_radius(double param, double radius) {
    std::vector<double>&params = radii_.params, &radii = radii_.radii;
    auto const at = std::ranges::find_if(params, [&](double t) { return t >= param - QELresnor; });
    // The same index in both lists, which have to stay parallel because each radius belongs to the
    // parameter beside it.
    auto const value = radii.begin() + (at - params.begin());
    if (at != params.end() && *at <= param + QELresnor) {
      *at = param;
      *value = radius;
    } else {
      radii.insert(value, radius);
      params.insert(at, param);
    }
  }

  void make_by_runs(bool in_any_way = false) {
    ENTITY_LIST marked;
    for (std::size_t i = 0; i < chain_.edges.size(); ++i) {
      if (!is_constant(i)) continue;
      EDGE* const edge = chain_.edges[i].edge;
      // The radius is the same all along the edge, so its middle is as good a place as any to read
      // it and keeps clear of the neighbours' samples.
      check_outcome(api_set_const_rounds({edge}, radius_at(std::midpoint(chain_.params[i], end_param_of(chain_, i)))));
      undo_conversion_from_space({edge});
      marked.add(edge);
    }
    bool all_single = true;
    std::vector<chain_run> const changing = runs();
    for (chain_run const& run : changing) {
      // Turns false at the first run of several edges and stays so for the later ones.
      all_single = all_single && run.first == run.last;
      bool const turned = run.ends[1].constant_beyond && !run.ends[0].constant_beyond && !run.ends[1].sharp;
      if (turned && !all_single) {
        // The only constant neighbour lies beyond the far end, so the edges are reversed. This has
        // to be done before mark_run builds the run's curve from them.
        for (EDGE* edge : edges_of_run(run).array<EDGE>()) rev_edge(edge);
      }
      mark_run(run, marked);
    }
    // Constant edges and runs together have to cover the chain exactly; an edge that was missed
    // would keep its sharp form without notice.
    if (std::cmp_not_equal(marked.count(), chain_.edges.size())) bl_sys_error(BL_INTERNAL_ERR, chain_.first);
    // The ordinary fix serves when any way is allowed. Under the older rule it also serves a chain
    // that is constant throughout or has a run of several edges.
    if (in_any_way || (!runs_are_fixed_without_retries() && (changing.empty() || !all_single))) {
      check_outcome(api_fix_blends(marked));
      return;
    }
    show_radius_functions(radii_break, marked);
    int stage = 0;
    // While the ends roll on, the driver is told not to retry. The next try is up to make(), which
    // clears the flag first.
    auto const fix = [&] { fix_blends(marked, stage, /*no_retry=*/ends_roll_on_, !ends_roll_on_); };
    check_outcome(asked_blends(marked).make([&] { blame_request(marked, fix); }).result);
  }

  // Within a stretch of constant radius.
  double radius_at(double param) const {
    // Takes the sample at or before the parameter: with samples at 0, 5 and 10, a parameter of 7
    // reads the one at 5. The lower bound of 1 keeps a parameter before the first sample from
    // giving a negative index.
    auto const after = std::ranges::upper_bound(radii_.params, param);
    return radii_.radii[static_cast<std::size_t>(std::max<std::ptrdiff_t>(after - radii_.params.begin(), 1) - 1)];
  }

  void mark_run(chain_run const& run, ENTITY_LIST& marked) {
    edge_chain_curve const own = smooth_edges_to_curve(edges_of_run(run), {.vertices = true});
    // Holds the run's curve until the end of this method, after the blends have been set with it.
    geometry_use<CURVE> const own_curve(own.geometry);
    // The run has to chain up completely on its own, or its law would not cover all its edges.
    if (!own.geometry || own.edges.size() != run.last - run.first + 1) bl_sys_error(BL_INTERNAL_ERR, chain_.first);
    ENTITY_LIST edges;
    // The order of the run's own curve, which may differ from that of the whole chain.
    for (chain_edge const& link : own.edges) edges.add(link.edge);
    marked.add(edges);

    std::unique_ptr<var_rad_functional> law = law_of_run(run, own);
    if (!law) bl_sys_error(BL_UNABLE_TO_CREATE_VRAD, own.first);
    // The law runs with the first edge that is listed, and so does the curve with that of the run.
    check_outcome(api_set_tvk_blends(runs_follow_their_first_edge() ? edges_of_run(run) : edges, std::move(law),
                                     nullptr, nullptr, own.geometry, own.first, own.last));
    undo_conversion_from_space(edges);
    show_radius_functions(run_break, edges);
    if (!variable_rounds_may_roll_on() || !ends_roll_on_) return;
    for (EDGE const* edge : edges.array<EDGE>()) {
      ATTRIB_FFBLEND* const blend = find<ATTRIB_FFBLEND>(edge);
      // Changes only a blend that still has the default, so an ending that was chosen elsewhere
      // stays.
      if (blend && blend->bl_how() == bl_how_default) blend->set_bl_how(bl_how_roll_on);
    }
  }

  std::unique_ptr<var_rad_functional> law_of_run(chain_run const& run, edge_chain_curve const& own) const;
  run_law gather_law(chain_run const& run, edge_chain_curve const& own) const;
  // Takes the law by value, since it adds fixes and may raise the radii at the ends. law_of_run
  // goes on to use its own copy.
  bs2_curve_ptr radii_along(run_law law) const;

  ENTITY_LIST edges_;
  radius_end_slopes slopes_;
  // Has to be declared before along_, which is initialised from its geometry.
  edge_chain_curve chain_;
  geometry_use<CURVE> along_;
  radius_fixes fixes_;
  radius_samples radii_;  // Along the curve, with those that the law adds at its ends.
  // gather_law reads this at corners, so it must not be given away before the runs are done.
  bs2_curve_ptr whole_;
  ENTITY_LIST constant_;
  // Holds for all joins of the chain. While it is true, runs() looks for no corners.
  bool smooth_ = true;
  // Tells both how the ends of variable blends are marked and whether the fix driver may retry.
  bool ends_roll_on_ = true;
};

// ---- The law of a run

bool is_elliptical(chain_edge const& link) { return CUR_is_ellipse(link.edge->geometry()->equation()); }

// Takes the fixes in the order of the list and measures them on the run's own curve. The slopes go
// with the two ends of that curve.
bs2_curve_ptr through_fixes(run_law const& run) {
  std::vector<QELposition> positions;
  std::vector<double> radii;
  for (radius_fix const& fix : run.fixes) {
    positions.push_back(fix.position);
    radii.push_back(fix.radius);
  }
  QELinterval const range(run.own.params.front(), run.own.params.back());
  radius_layout layout;
  layout.known_params = run.own.params;
  if (run.own.edges.size() == 1) layout.range = range;
  return rad_fcn_from_positions(run.own.geometry, positions, radii, run.end_slopes(), layout);
}

// Reads exactly two fixes and two parameters, so the caller first checks that the run is one edge
// with a fix at each end.
bs2_curve_ptr along_single_arc(run_law const& run) {
  std::vector<double> const& params = run.own.params;
  return optimum_single_edge_rad_fcn(run.own.edges[0].edge, run.own.edges[0].reversed,
                                     {params[0], run.fixes[0].radius, run.slopes[0]},
                                     {params[1], run.fixes[1].radius, run.slopes[1]});
}

// Puts a piece in place of the stretch that it covers.
bs2_curve_ptr with_piece(bs2_curve_ptr law, bs2_curve_ptr piece) {
  // No piece means no change, so a failed attempt at a bend leaves the law as it was.
  if (!piece) return law;
  QELinterval const covered = bs2_curve_range(piece.get());
  // Splitting works on a copy, so that the whole law can still be returned if the parts do not
  // join.
  bs2_curve_ptr rest = bs2_curve_copy(law.get());
  bs2_curve_ptr before = bs2_curve_split(rest, covered.start_pt());
  // The covered stretch that this splits off is dropped. From a law over 0 to 10 and a piece over
  // 4 to 6, the parts 0 to 4 and 6 to 10 remain and the piece goes between them.
  if (rest) bs2_curve_split(rest, covered.end_pt());
  bs2_curve_ptr joined = bs2_curve_join(bs2_curve_join(std::move(before), std::move(piece)), std::move(rest));
  if (!joined) return law;
  // Joining does not carry over whether the law was open, closed or periodic, so this is set
  // again.
  if (radius_laws_close_with_their_chain()) joined->set_form(law->form());
  return joined;
}

// Flat at every vertex; the bends then get what they have room for.
bs2_curve_ptr through_every_vertex(run_law const& run) {
  ENTITY_LIST edges;
  for (chain_edge const& link : run.own.edges) edges.add(link.edge);
  std::vector<double> params;
  QELposition const start = run.own.vertices.front()->geometry()->coords();
  // Also fills `params`, one for each fix, which the bends below need to find their place in the
  // law.
  bs2_curve_ptr law = rfunc_with_zero_slopes(edges, run.path(), start, run.fixes, run.end_slopes(),
                                             radii_are_laid_out_on_the_chains_curve(), params);
  for (chain_edge const& link : run.own.edges) {
    if (!law || !is_elliptical(link)) continue;
    std::size_t low = find_fix_index(link.edge->start(), run.fixes), high = find_fix_index(link.edge->end(), run.fixes);
    // The edge may run against the parameter. The lower end has to come first, so the indices are
    // exchanged and the function is told of it.
    bool const against = params[low] > params[high];
    if (against) std::swap(low, high);
    // The slope is zero at both ends of the bend, as rfunc_with_zero_slopes left it there, so the
    // piece fits the law on either side without a kink.
    law = with_piece(std::move(law),
                     optimum_single_edge_rad_fcn(link.edge, against, {params[low], run.fixes[low].radius, 0.0},
                                                 {params[high], run.fixes[high].radius, 0.0}));
  }
  return law;
}

// A bend at an end of the run, towards which the radius falls. The rest of the law is made as if it did not fall.
bs2_curve_ptr with_falling_ends(run_law run) {
  bool falls[2] = {false, false};
  for (int const end : {0, 1}) {
    // A slope of zero counts as flat like one that was not given. Any other slope has to be met by
    // the ordinary law.
    bool const flat = !run.slopes[end] || std::fabs(*run.slopes[end]) < QELresnor;
    falls[end] = is_elliptical(run.end_edge(end)) && flat && run.bounds_edge(end) &&
                 run.fix_at(end, 0).radius < run.fix_at(end, 1).radius;
  }
  // Null is no failure: radii_along goes on to the next way.
  if (!falls[0] && !falls[1]) return nullptr;
  run_law level = run;
  for (int const end : {0, 1}) {
    if (!falls[end]) continue;
    // The falling end is raised to its inner neighbour. Radii 2, 5 and 7 become 5, 5 and 7 for the
    // rest of the law, and the piece below then brings back the fall from 5 to 2.
    level.fixes[end == 0 ? 0 : level.fixes.size() - 1].radius = run.fix_at(end, 1).radius;
    bool const rises_to_other =
        run.bounds_edge(1 - end) && run.fix_at(1 - end, 1).radius - run.fix_at(1 - end, 0).radius > QELresnor;
    // The radius falls towards the other end too. Its slope is set to zero in both laws, because
    // the rest is made from one and the pieces from the other.
    if (rises_to_other) level.slopes[1 - end] = run.slopes[1 - end] = 0.0;
  }
  bs2_curve_ptr law = through_fixes(level);
  std::vector<double> const& params = run.own.params;
  for (int const end : {0, 1}) {
    if (!law || !falls[end]) continue;
    // The parameters of the first edge or of the last one, since the bend lies at that end of the
    // run.
    std::size_t const from = end == 0 ? 0 : params.size() - 2;
    radius_end ends[2] = {{params[from], 0.0, 0.0}, {params[from + 1], 0.0, 0.0}};
    ends[end].radius = run.fix_at(end, 0).radius;
    ends[end].slope = run.slopes[end];
    // The inner end keeps slope zero, to go on from the level stretch that the rest of the law has
    // there.
    ends[1 - end].radius = run.fix_at(end, 1).radius;
    law = with_piece(std::move(law),
                     optimum_single_edge_rad_fcn(run.end_edge(end).edge, run.end_edge(end).reversed, ends[0], ends[1]));
  }
  return law;
}

// Where the run ends on a smooth edge across it, a radius of zero would leave nothing to roll on.
void keep_ends_open(run_law& run) {
  // Both the first and the last fix are read, so the list must not be empty; radii_along sees to
  // that.
  for (int const end : {0, 1}) {
    radius_fix& fix = run.fixes[end == 0 ? 0 : run.fixes.size() - 1];
    VERTEX const* const vertex = end == 0 ? run.own.vertices.front() : run.own.vertices.back();
    bool const at_vertex = same_point(fix.position, vertex->geometry()->coords());
    if (at_vertex && is_smooth_3edge_vtx(vertex, run.end_edge(end).edge)) {
      // Lifts only a radius below the tolerance. A larger one stays as it was given.
      fix.radius = std::max(fix.radius, static_cast<double>(QELresabs));
    }
  }
}

// What is given for the run and its ends, in the order of the whole chain.
run_law position_rounds::gather_law(chain_run const& run, edge_chain_curve const& own) const {
  run_law law{.own = own, .fixes = fixes_of_run(run), .sharp = {run.ends[0].sharp, run.ends[1].sharp}};
  QELposition const ends[] = {path().eval_position(run.ends[0].param), path().eval_position(run.ends[1].param)};
  auto const is_fixed = [&](int end) {
    return !law.fixes.empty() && same_point((end == 0 ? law.fixes.front() : law.fixes.back()).position, ends[end]);
  };
  // Settled before the loop below can add fixes, so a radius borrowed at a corner does not count
  // as one that bounds the run.
  law.bounded = law.fixes.size() == 2 && is_fixed(0) && is_fixed(1);

  bool const whole_chain_ends[] = {run.first == 0, run.last + 1 == chain_.edges.size()};
  std::optional<double> const given[] = {slopes_.start, slopes_.end};
  for (int const end : {0, 1}) {
    if (run.ends[end].constant_beyond) law.slopes[end] = 0.0;
    // Follows the line above on purpose: a slope given for an end of the chain takes the place of
    // zero. A closed curve has no free end, so there it is passed over.
    if (whole_chain_ends[end] && given[end] && !path().closed()) law.slopes[end] = given[end];
    if (!run.ends[end].sharp || is_fixed(end)) continue;
    // At a corner the run takes what the whole chain has there.
    double const t = run.ends[end].param;
    QELpar_pos value;
    QELpar_vec slope;
    bs2_curve_eval(t, whole_.get(), value, &slope);
    double const speed = law.path().eval_deriv_len(law.path().foot_param(ends[end]));
    // The slope was measured per parameter of the chain and is needed per parameter of the run.
    // Dividing by the one speed gives it per length, and multiplying by the other converts it: 0.5
    // with speeds 2 and 1 becomes 0.25.
    law.slopes[end] = slope.du * speed / path().eval_deriv_len(t);
    // Put in at the outer end, so the fixes stay in chain order.
    law.fixes.insert(end == 0 ? law.fixes.begin() : law.fixes.end(), {ends[end], value.u});
  }
  return law;
}

// Reading the law backwards exchanges its ends and turns the sign of its slopes: 0.2 at the start
// becomes -0.2 at the end. An empty slope stays empty.
void turn_round(run_law& law) {
  std::ranges::reverse(law.fixes);
  std::swap(law.sharp[0], law.sharp[1]);
  std::swap(law.slopes[0], law.slopes[1]);
  for (std::optional<double>& slope : law.slopes) {
    if (slope) slope = -*slope;
  }
}

// By the first of four ways that suits.
bs2_curve_ptr position_rounds::radii_along(run_law law) const {
  edge_chain_curve const& own = law.own;
  ENTITY_LIST edges;
  for (chain_edge const& link : own.edges) edges.add(link.edge);
  // Where each had its radius already, the law need not be flat there.
  bool const vertices_were_filled = radii_are_set_between_given_vertices() &&
                                    generate_midnode_fixes(edges, own.vertices.front()->geometry()->coords(),
                                                           own.vertices.back()->geometry()->coords(),
                                                           radii_keep_to_what_their_supports_hold(), law.fixes);

  bool const single = own.edges.size() == 1;
  // Under the switch, a lone arc without slopes is left to the ordinary law. With more edges, or
  // with a slope to meet, it gets the special one.
  bool const bends = !single_arcs_may_have_a_plain_law() || chain_.edges.size() > 1 || law.slopes[0] || law.slopes[1];
  if (single && is_elliptical(own.edges[0]) && law.bounded && bends) {
    // Each special way may answer null, and the next one is then tried. Only through_fixes at the
    // end has the last word.
    if (bs2_curve_ptr function = along_single_arc(law)) return function;
  }
  if (vertices_were_filled) {
    // Needs a fix at each vertex, which holds only after they have been filled.
    if (bs2_curve_ptr function = through_every_vertex(law)) return function;
  } else if (!single) {
    if (bs2_curve_ptr function = with_falling_ends(law)) return function;
  }
  // Without a single radius there is nothing to lay a law through; mark_run turns the null into an
  // error.
  if (law.fixes.empty()) return nullptr;
  keep_ends_open(law);
  return through_fixes(law);
}

std::unique_ptr<var_rad_functional> position_rounds::law_of_run(chain_run const& run,
                                                                edge_chain_curve const& own) const {
  run_law law = gather_law(run, own);
  QELposition const middle = own.first->mid_pos();
  // Compares the directions of both curves at the same point. If they run against each other, the
  // law is turned before radii_along, which takes end 0 to be the start of the run's own curve.
  if (dot(law.path().point_direction(middle), path().point_direction(middle)) < 0.0) turn_round(law);
  bs2_curve_ptr function = radii_along(law);
  if (!function) return nullptr;

  // The round goes on into a constant one.
  auto radius = std::make_unique<var_rad_functional>(std::move(function));
  // Only a slope that was set to zero counts; an empty one says nothing about what comes next. At
  // a corner the round does not go on at all.
  auto const level = [&](int end) {
    return law.slopes[end] && std::fabs(*law.slopes[end]) < QELresnor && !law.sharp[end];
  };
  radius->set_const_extensions(level(0), level(1));
  return radius;
}

// ---- The request

BODY* check_request(ENTITY_LIST const& edges, std::span<QELposition const> positions, std::span<double const> radii) {
  if (edges.empty()) bl_sys_error(BL_EMPTY_SEQUENCE);
  ENTITY_LIST bodies;
  for (ENTITY const* edge : edges) {
    // The type is checked edge by edge before the owner is asked for, because the later steps
    // treat the list as edges.
    if (!is_EDGE(edge)) sys_error(API_NO_EDGE);
    ENTITY* const owner = get_owner(edge);
    if (!is_solid_body(owner)) bl_sys_error(BL_UNKNOWN_BLEND, edge);
    bodies.add(owner);
  }
  // All edges have to lie in one solid, since a single body sets the coordinates for the whole
  // request.
  if (bodies.count() != 1) bl_sys_error(BL_NOT_SINGLE_SOLID, edges.first());
  if (radii.empty()) sys_error(API_EMPTY_ARRAY);
  for (double const radius : radii) {
    // Zero is allowed, but a negative, infinite or undefined radius is not.
    if (!std::isfinite(radius) || radius < 0.0) sys_error(API_VALUE_TOO_SMALL);
  }
  for (QELposition const& position : positions) check_finite(position, "position");
  return static_cast<BODY*>(bodies.first());
}

void blend_edges_pos_rad(ENTITY_LIST const& edges, radii_at_positions const& asked) {
  // Merging may replace edges, so from here on only the new chain is used and not the list that
  // was asked for.
  ENTITY_LIST const chain = chains_are_merged_first() ? chain_merger(edges, asked.positions).merge() : edges;
  position_rounds(chain, asked.positions, asked.radii, asked.slopes).make();
}

}  // namespace

outcome api_blend_edges_pos_rad(ENTITY_LIST const& edges, std::span<QELposition const> positions,
                                std::span<double const> radii, radius_end_slopes const& slopes, OrvoOptions* options) {
  return api_frame(
      "api_blend_edges_pos_rad", options,
      [&] {
        if (edges.empty()) sys_error(API_EMPTY_LIST);
        for (ENTITY const* edge : edges) check_edge(edge);
        check_array_length(static_cast<int>(radii.size()));
      },
      [&] { J_api_blend_edges_pos_rad(edges, positions, radii, slopes, options); },
      [&] {
        BODY const* const body = check_request(edges, positions, radii);
        // The two lists are read side by side later on, by one index, so they have to be of equal
        // length before they are converted.
        if (positions.size() != radii.size()) sys_error(API_EMPTY_LIST);
        radii_at_positions const asked = from_space(body, positions, radii, slopes);
        // The blame goes to the edges of the request, which the caller knows, even if the chain
        // has been merged since.
        blame_request(edges, [&] { blend_edges_pos_rad(edges, asked); });
      });
}

}  // namespace qel
