// Each variable blend could have its own edge as its defining curve, and its own radius. But where two of them join,
// they have to share a section, and the radius has to go on with one slope. So a run of them gets one curve and one
// function.
#include "blnd/blend_stage1_geom_var/sequence_preprocessing.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_geom_var/src/spine_defining_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_proto/roll_on_attributes.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// From this value on, the option asks for defining curves through the path of the ball.
constexpr int spine_curves = 2;
constexpr double no_slope = 0.0;

ATTRIB_VAR_BLEND* variable_on(blend_edge const* edge) { return find_var_ffblend_attrib(edge->edge); }

// ---- What a sequence holds

bool all_constant(std::vector<blend_edge*> const& edges) {
  return std::ranges::all_of(edges, [](blend_edge const* edge) {
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(edge->edge);
    return is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend) || is_ATTRIB_CONC_BLEND(blend);
  });
}

bool any_degenerate(std::vector<blend_edge*> const& edges) {
  return std::ranges::any_of(edges, [](blend_edge const* edge) {
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(edge->edge);
    return (is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_VAR_BLEND(blend)) && degenerate_blend_geometry(blend);
  });
}

bool same_sequence(ATTRIB_VAR_BLEND const* a, ATTRIB_VAR_BLEND const* b) {
  return a->edge_seq_start() == b->edge_seq_start() && a->edge_seq_end() == b->edge_seq_end();
}

bool all_of_one_sequence(std::vector<blend_edge*> const& edges) {
  ATTRIB_VAR_BLEND const* first = nullptr;
  return std::ranges::all_of(edges, [&](blend_edge const* edge) {
    ATTRIB_VAR_BLEND const* const blend = variable_on(edge);
    if (!first) first = blend;
    return !blend || same_sequence(first, blend);
  });
}

// A circle serves well enough where the ball's path is shorter than the edge by a steep change of the radius.
bool keeps_its_circle(EDGE const* edge) {
  constexpr double steep_for_circle = 0.5;
  constexpr double steep_for_length = 0.25;
  if (!is_elliptical_edge(edge)) return false;
  auto const& path = as<ellipse>(edge->geometry()->equation());
  bool const more_arcs = more_arcs_serve_as_defining_curves();
  if (std::fabs(path.radius_ratio - 1.0) > (more_arcs ? QELresmch : 0.0)) return false;
  ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(edge);
  if (!blend || blend->two_radii()) return false;

  double const radius = path.major_axis.len();
  double const largest = (more_arcs ? 0.99 : 0.8) * radius;
  if (blend->radius_form() == functional) {
    return bs2_curve_box(blend->radius_bs2(), QELresfit).u_range().end_pt() < largest;
  }
  if (blend->radius_form() != two_ends || !more_arcs) return false;
  double const change = std::fabs(blend->start_rad() - blend->end_rad());
  return change / radius > steep_for_circle && change / edge->length() > steep_for_length &&
         std::max(blend->start_rad(), blend->end_rad()) < largest;
}

using chain_blends = std::vector<ATTRIB_VAR_BLEND*>;

chain_blends blends_along(CURVE const* shared) {
  chain_blends chain;
  for (ENTITY* user : shared->owners()) {
    auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user);
    if (blend && blend->blended_edge()) chain.push_back(blend);
  }
  return chain;
}

QELunit_vector direction_leaving(EDGE const* edge, VERTEX const* vertex) {
  return vertex == edge->start() ? edge_start_dir(edge) : -edge_end_dir(edge);
}

// A chain may be slightly bent where it goes on from an edge. The slices turn there with the chain's curve, so that the
// blend of this edge would be torn before it reaches its mitre with the next.
bool chain_bends_beyond(EDGE const* edge) {
  constexpr double noticeable_bend = 1e-6;
  ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge);
  if (!blend || !blend->def_curve()) return false;
  return std::ranges::any_of(blends_along(blend->def_curve()), [&](ATTRIB_VAR_BLEND* other) {
    EDGE const* const next = other->blended_edge();
    return next != edge && std::ranges::any_of(std::array{edge->start(), edge->end()}, [&](VERTEX const* vertex) {
             return (vertex == next->start() || vertex == next->end()) &&
                    !parallel(-direction_leaving(edge, vertex), direction_leaving(next, vertex), noticeable_bend);
           });
  });
}

bool served_by_its_edge(std::vector<blend_edge*> const& edges) {
  return edges.size() == 1 && (is_linear_edge(edges.front()->edge) || keeps_its_circle(edges.front()->edge));
}

// Whether stops part the edge from the rest of its chain. Both then need a curve, and their share of the radii.
bool is_part_of_chain(std::vector<blend_edge*> const& edges) {
  ATTRIB_VAR_BLEND const* const blend = variable_on(edges.front());
  return stopped_rounds_keep_their_law() && blend && blend->edge_seq_start() != blend->edge_seq_end();
}

// ---- Where a ring starts

// Whether the walk enters a chain of variable blends here.
bool enters_chain(blend_edge const* edge) {
  ATTRIB_VAR_BLEND const* const blend = variable_on(edge);
  bool const with_curve = blend->reversed() == (edge->sense == REVERSED);
  return edge->edge == (with_curve ? blend->edge_seq_start() : blend->edge_seq_end());
}

// At a blend of another kind if there is one, so that no run of variable blends is cut.
void choose_start(blend_seq& ring, std::vector<blend_edge*> const& edges) {
  auto start = std::ranges::find_if(edges, [](blend_edge const* edge) { return !variable_on(edge); });
  if (start == edges.end()) start = std::ranges::find_if(edges, enters_chain);
  if (start != edges.end()) ring.first = *start;
}

// ---- One radius function for a run of variable blends

struct variable_run {
  std::vector<blend_edge*> edges;
  // The slope of the radius at either end, where another blend fixes it.
  radius_end_slopes slopes;
};

// Consecutive edges that were marked as one chain.
struct marked_group {
  std::unique_ptr<var_radius> law;
  bool reversed;      // The law runs against the defining curve.
  QELinterval range;  // On the defining curve.
};

class radius_joiner {
 public:
  explicit radius_joiner(radius_end_slopes const& slopes) : start_slope_(slopes.start), end_slope_(slopes.end) {}

  void add(marked_group const& group) {
    if (group.law->type() == VAR_RAD_TWO_ENDS) {
      if (stretch_.params.empty())
        add_point(group.range.start_pt(), group.law->end_radius(group.reversed ? at_end : at_start));
      add_point(group.range.end_pt(), group.law->end_radius(group.reversed ? at_start : at_end));
    } else if (bs2_curve_ptr piece = group.law->make_bs2()) {
      if (group.reversed) bs2_curve_reverse(piece.get());
      piece->reparam(group.range.start_pt(), group.range.end_pt());
      close_stretch(piece->derivative(group.range.start_pt()).du);
      join(std::move(piece));
      if (function_) start_slope_ = function_->derivative(group.range.end_pt()).du;
    }
  }

  // Null if the radii do not meet.
  bs2_curve_ptr finish() {
    close_stretch(end_slope_);
    return failed_ ? nullptr : std::move(function_);
  }

 private:
  void add_point(double param, double radius) {
    stretch_.params.push_back(param);
    stretch_.radii.push_back(radius);
  }

  void close_stretch(std::optional<double> end_slope) {
    if (stretch_.params.empty()) return;
    join(rad_fcn_from_params(std::exchange(stretch_, {}), {start_slope_, end_slope}));
    start_slope_.reset();
  }

  void join(bs2_curve_ptr piece) {
    if (failed_) return;
    bs2_curve_ptr joined = piece ? bs2_curve_connect(function_, piece) : nullptr;
    failed_ = !joined;
    function_ = std::move(joined);
  }

  std::optional<double> start_slope_;
  std::optional<double> end_slope_;
  radius_samples stretch_;  // Of the groups whose radius is given at their ends alone.
  bs2_curve_ptr function_;
  bool failed_ = false;
};

bool has_radius_function(ATTRIB_VAR_BLEND const& blend) {
  return blend.radius_form() == two_ends || blend.radius_form() == functional;
}

bool keeps_its_radii(variable_run const& run) {
  ATTRIB_VAR_BLEND const* const first = variable_on(run.edges.front());
  if (!has_radius_function(*first) || first->two_radii()) return true;
  return run.edges.size() == 1 && !run.slopes.start && !run.slopes.end;
}

QELinterval range_on_curve(ATTRIB_VAR_BLEND const* blend) {
  return blend->reversed() ? -blend->base_v_range() : blend->base_v_range();
}

// Moves the blends onto the curve on the way, with the chain ends that they had.
std::vector<marked_group> gather_groups(variable_run const& run, CURVE* def_curve) {
  std::vector<marked_group> groups;
  ATTRIB_VAR_BLEND const* previous = nullptr;
  for (blend_edge const* edge : run.edges) {
    ATTRIB_VAR_BLEND* const blend = variable_on(edge);
    bool const opens = !previous || !same_sequence(previous, blend);
    std::unique_ptr<var_radius> law = opens ? blend->make_radius_object() : nullptr;
    blend->set_new_sequence(blend->edge_seq_start(), blend->edge_seq_end(), def_curve);
    QELinterval const range = range_on_curve(blend);
    if (opens) {
      QEL_TRACE(nblend_module_header, 30, "\n\tradius group %d", blend_context().def_crv.next_id);
      ++blend_context().def_crv.next_id;
      groups.push_back({std::move(law), blend->reversed(), range});
    } else {
      groups.back().range = QELinterval(groups.back().range.start_pt(), range.end_pt());
    }
    previous = blend;
  }
  return groups;
}

// Where they lie on the defining curve that they have now.
QELinterval range_on_curve(chain_blends const& blends) {
  QELinterval whole;
  for (ATTRIB_VAR_BLEND const* blend : blends) whole |= range_on_curve(blend);
  return whole;
}

// The radii on one side of a blend, over ranges of the defining curve, whichever way the blend runs along that.
class law_on_curve {
 public:
  law_on_curve(ATTRIB_VAR_BLEND const& blend, blend_surface_side side) : against_curve_(blend.reversed()) {
    if (side == blend_right && !blend.two_radii()) return;
    law_ = blend.make_radius_object(side);
    if (law_ && !law_->has_radius_function() && law_->type() != VAR_RAD_ELLIPTICAL) law_ = nullptr;
  }

  var_radius const* get() const { return law_.get(); }

  void spread_over(QELinterval const& range) {
    if (law_) law_->calibrate(by_sense(range));
  }

  // Nothing is left of a law that lies within the range as it is: it needs no change.
  void cut_to(QELinterval const& range) {
    QELinterval const own = by_sense(range);
    bool cut = false;
    for (bool const at_start : {true, false}) {
      double const end = at_start ? own.start_pt() : own.end_pt();
      if (!law_ || !law_->param_range().contains(end, -QELresfit)) continue;
      var_radius::halves parts = law_->split(end);
      law_ = at_start ? std::move(parts.second) : std::move(parts.first);
      cut = true;
    }
    if (!cut) law_ = nullptr;
  }

 private:
  QELinterval by_sense(QELinterval const& range) const { return against_curve_ ? -range : range; }

  std::unique_ptr<var_radius> law_;
  bool against_curve_;
};

// The curve of the same chain has another parameter where it starts at another edge.
void spread_laws(chain_blends const& chain) {
  QELinterval const whole = range_on_curve(chain);
  for (ATTRIB_VAR_BLEND* blend : chain) {
    law_on_curve left(*blend, blend_left), right(*blend, blend_right);
    if (!left.get() || (blend->two_radii() && !right.get())) continue;
    left.spread_over(whole);
    right.spread_over(whole);
    blend->set_radius(left.get(), right.get());
  }
}

// Gives part of a chain a curve of its own, with its share of the radii, which are those of the whole chain.
void move_part(chain_blends const& part, QELinterval const& chain, EDGE* first, EDGE* last, CURVE* def_curve) {
  QELinterval const share = range_on_curve(part);
  std::vector<std::array<law_on_curve, 2>> laws;
  for (ATTRIB_VAR_BLEND const* blend : part) {
    laws.push_back({law_on_curve(*blend, blend_left), law_on_curve(*blend, blend_right)});
    for (law_on_curve& law : laws.back()) {
      law.spread_over(chain);
      law.cut_to(share);
    }
  }
  for (ATTRIB_VAR_BLEND* blend : part) blend->set_new_sequence(first, last, def_curve);

  QELinterval const whole = range_on_curve(part);
  for (std::size_t i = 0; i < part.size(); ++i) {
    auto& [left, right] = laws[i];
    if (!left.get() || (part[i]->two_radii() && !right.get())) continue;
    left.spread_over(whole);
    right.spread_over(whole);
    part[i]->set_radius(left.get(), right.get());
  }
}

// The rest of the chain is made later, when the edges of this part are gone.
void release_rest(chain_blends const& part, chain_blends const& all, QELinterval const& whole) {
  double const middle = range_on_curve(part).mid_pt();
  chain_blends rest[2];
  for (ATTRIB_VAR_BLEND* blend : all) {
    if (std::ranges::count(part, blend) == 0) rest[range_on_curve(blend).mid_pt() > middle].push_back(blend);
  }
  for (chain_blends const& piece : rest) {
    ENTITY_LIST edges;
    for (ATTRIB_VAR_BLEND* blend : piece) edges.add(blend->blended_edge());
    edge_chain_curve const chain = smooth_edges_to_curve(edges);
    geometry_use<CURVE> const holding(chain.geometry);
    if (chain.geometry && chain.all_chained) move_part(piece, whole, chain.first, chain.last, chain.geometry);
  }
}

void move_run(variable_run const& run, CURVE* def_curve) {
  EDGE* const first = run.edges.front()->edge;
  EDGE* const last = run.edges.back()->edge;
  ATTRIB_VAR_BLEND* const leader = variable_on(run.edges.front());
  chain_blends part;
  for (blend_edge const* edge : run.edges) part.push_back(variable_on(edge));
  auto const holds = [&](EDGE const* edge) {
    return std::ranges::find(run.edges, edge, &blend_edge::edge) != run.edges.end();
  };
  if (!leader->def_curve() || (holds(leader->edge_seq_start()) && holds(leader->edge_seq_end()))) {
    for (ATTRIB_VAR_BLEND* blend : part) blend->set_new_sequence(first, last, def_curve);
    if (part.size() > 1 && laws_are_spread_over_new_curves()) spread_laws(part);
    return;
  }
  chain_blends const chain = blends_along(leader->def_curve());
  QELinterval const whole = range_on_curve(chain);
  release_rest(part, chain, whole);
  move_part(part, whole, first, last, def_curve);
}

void update_var_atts(variable_run const& run, CURVE* def_curve) {
  if (run.edges.empty() || !def_curve) return;
  if (keeps_its_radii(run)) return move_run(run, def_curve);
  EDGE* const first = run.edges.front()->edge;
  EDGE* const last = run.edges.back()->edge;

  radius_joiner joiner(run.slopes);
  for (marked_group const& group : gather_groups(run, def_curve)) joiner.add(group);
  bs2_curve_ptr const function = joiner.finish();
  if (!function) return;
  for (blend_edge const* edge : run.edges) {
    ATTRIB_VAR_BLEND* const blend = variable_on(edge);
    bs2_curve_ptr own = bs2_curve_copy(function.get());
    if (blend->reversed()) bs2_curve_reverse(own.get());
    blend->set_radius(functional, std::move(own));
    blend->set_new_sequence(first, last, def_curve);
  }
}

// The radius is level where a run meets a blend of another kind.
std::vector<variable_run> runs_of(std::vector<blend_edge*> const& edges, bool ring) {
  bool const levels_starts = runs_begin_level_after_other_blends();
  std::vector<variable_run> runs;
  bool open = false;
  for (blend_edge* edge : edges) {
    if (!variable_on(edge)) {
      if (open) runs.back().slopes.end = no_slope;
      open = false;
      continue;
    }
    if (!open) {
      runs.emplace_back();
      bool const after_other = edge->prev && !variable_on(edge->prev);
      if (after_other && (levels_starts || edge != edges.front())) runs.back().slopes.start = no_slope;
      open = true;
    }
    runs.back().edges.push_back(edge);
  }
  if (open && ring && levels_starts && !variable_on(edges.front())) runs.back().slopes.end = no_slope;
  return runs;
}

// Also gives the rest of the chain curves of its own.
void take_out_of_chain(chain_blends const& part, chain_blends const& chain) {
  ENTITY_LIST edges;
  for (ATTRIB_VAR_BLEND const* blend : part) edges.add(blend->blended_edge());
  edge_chain_curve const own = smooth_edges_to_curve(edges);
  geometry_use<CURVE> const holding(own.geometry);
  if (!own.geometry || !own.all_chained) return;
  QELinterval const whole = range_on_curve(chain);
  release_rest(part, chain, whole);
  move_part(part, whole, own.first, own.last, own.geometry);
}

}  // namespace

void give_share_of_chain(ENTITY_LIST const& network) {
  for (ENTITY const* entity : network) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(entity);
    if (!blend || blend->edge_seq_start() == blend->edge_seq_end() || !blend->def_curve()) continue;
    chain_blends const chain = blends_along(blend->def_curve());
    chain_blends part = chain;
    std::erase_if(part, [&](ATTRIB_VAR_BLEND const* member) { return !network.contains(member->blended_edge()); });
    if (part.size() < chain.size()) take_out_of_chain(part, chain);
  }
}

void blend_pre_process_seq(blend_seq* seq) {
  QEL_TRACE(nblend_module_header, 20, "\nEnter pre_process_sequence:\n\t");
  if (!seq || !seq->graph) return;
  if (nblend_module_header.at_least(30))
    bl_debug_blend_seq(seq, nblend_module_header.at_least(40) ? 2 : 1, debug_file_ptr);

  std::vector<blend_edge*> edges = seq->edges();
  for (blend_edge const* edge : edges) {
    if (ATTRIB_VAR_BLEND* const blend = variable_on(edge)) blend->uncalibrate_radius();
  }
  bool const constant = all_constant(edges);
  QEL_TRACE(nblend_module_header, 20, "\n\tpre_process: %s",
            constant ? "all const, returning." : "not all const, proceeding.");
  if (constant || any_degenerate(edges)) return;

  bool const along_spine = bl_new_def.count() >= spine_curves;
  if (edges.front()->edge == edges.back()->edge && !along_spine) return;
  bool const one_sequence = all_of_one_sequence(edges);
  QEL_TRACE(nblend_module_header, 20, "\n\tpre_process: %s",
            one_sequence ? "all same sequence, returning." : "not all same sequence, proceeding.");
  bool const by_its_edge = one_sequence && served_by_its_edge(edges);
  bool const keeps_its_curve = by_its_edge && !chain_bends_beyond(edges.front()->edge) && !is_part_of_chain(edges);
  if (one_sequence && (!along_spine || keeps_its_curve)) return;

  bool const ring = !seq->last;
  if (ring) {
    choose_start(*seq, edges);
    edges = seq->edges();
  }
  ENTITY_LIST chain;
  for (blend_edge const* edge : edges) chain.add(edge->edge);
  CURVE* const along = smooth_edges_to_curve(chain, {.against_first = edges.front()->sense == REVERSED}).geometry;
  geometry_use<CURVE> const def_curve(along);
  for (variable_run const& run : runs_of(edges, ring)) update_var_atts(run, def_curve.get());
  if (along_spine && !by_its_edge) spine_def_curve(*seq);
}

}  // namespace qel
