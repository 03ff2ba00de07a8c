/*
 * Sets constant rounds, constant chamfers and variable blends on lists of edges. Each call gives
 * api_frame its name, its options and three lambdas: one checks the arguments, one journals the
 * call and one does the setting. The setting lambdas test no argument for validity themselves, so
 * a new argument needs its check in the first lambda.
 */
#include "blnd/blend_api/edge_setters.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/model/value_checks.hpp"

namespace qel {

namespace {

// An empty list passes, as there is nothing in it to refuse.
void check_edges(ENTITY_LIST const& edges) {
  for (ENTITY const* edge : edges) check_edge(edge);
}

// Zero passes. The word goes along to say which kind of value is being checked.
void check_lengths(std::initializer_list<double> lengths, char const* word) {
  for (double length : lengths) check_non_neg_length(length, word);
}

// Only finiteness is asked, so both signs pass: -0.5 is accepted here but would be refused by
// check_lengths.
void check_obliqueness(std::initializer_list<double> setback_diffs, std::initializer_list<double> stop_angles) {
  for (double difference : setback_diffs) check_finite(difference, "setback difference");
  for (double angle : stop_angles) check_finite(angle, "stop angle");
}

}  // namespace

outcome api_set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback, double end_setback,
                             double start_sb_diff, double end_sb_diff, bool start_sb_diff_set, bool end_sb_diff_set,
                             double start_stop_angle, double end_stop_angle, blend_how how, OrvoOptions* options) {
  return api_frame(
      "api_set_const_rounds", options,
      [&] {
        // A radius of zero is let through, and awaits_blend has a case of its own for such rounds.
        check_non_neg_length(radius, "length");
        check_edges(edges);
        check_lengths({start_setback, end_setback}, "setback");
        // The differences are checked even where their flags are false, so a caller must pass
        // finite numbers for those it does not set.
        check_obliqueness({start_sb_diff, end_sb_diff}, {start_stop_angle, end_stop_angle});
        check_named(how, bl_how_map, "how");
      },
      [&] { J_api_set_const_rounds(edges, radius, start_setback, end_setback, options); },
      [&] {
        // The flags travel beside the differences, so that a difference set to zero can be told
        // from one that was not set.
        set_const_rounds(edges, radius, start_setback, end_setback, start_sb_diff, end_sb_diff, start_sb_diff_set,
                         end_sb_diff_set, start_stop_angle, end_stop_angle, how);
      });
}

outcome api_set_const_chamfers(ENTITY_LIST const& edges, double left_offset, double right_offset, double start_setback,
                               double end_setback, double start_sb_diff, double end_sb_diff, bool start_sb_diff_set,
                               bool end_sb_diff_set, double start_stop_angle, double end_stop_angle,
                               OrvoOptions* options) {
  return api_frame(
      "api_set_const_chamfers", options,
      [&] {
        // The two offsets are checked one by one and need not agree: 0 and 2 pass together.
        check_lengths({left_offset, right_offset}, "length");
        check_edges(edges);
        check_lengths({start_setback, end_setback}, "setback");
        check_obliqueness({start_sb_diff, end_sb_diff}, {start_stop_angle, end_stop_angle});
      },
      [&] { J_api_set_const_chamfers(edges, left_offset, right_offset, start_setback, end_setback, options); },
      [&] {
        set_const_chamfers(edges, left_offset, right_offset, start_setback, end_setback, start_sb_diff, end_sb_diff,
                           start_sb_diff_set, end_sb_diff_set, start_stop_angle, end_stop_angle);
      });
}

outcome api_set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                           double end_setback, CURVE* def_curve, EDGE* first_edge, EDGE* last_edge,
                           double start_sb_diff, double end_sb_diff, bool start_sb_diff_set, bool end_sb_diff_set,
                           double start_stop_angle, double end_stop_angle, OrvoOptions* options) {
  return api_frame(
      "api_set_var_blends", options,
      [&] {
        check_lengths({start_radius, end_radius}, "length");
        check_lengths({start_setback, end_setback}, "setback");
        check_edges(edges);
        // The curve and both end edges may be null, and only those given are checked.
        if (def_curve) check_entity_types(def_curve, {CURVE_TYPE});
        for (EDGE const* end : {first_edge, last_edge}) {
          if (end) check_edge(end);
        }
        check_obliqueness({start_sb_diff, end_sb_diff}, {start_stop_angle, end_stop_angle});
      },
      [&] { J_api_set_var_blends(edges, start_radius, end_radius, start_setback, end_setback, options); },
      [&] {
        // With blend_make_simple on, radii that agree within QELresabs become a constant round of
        // start_radius: 2 and 2 do, while 2 and 3 go to set_var_blends. With it off, equal radii
        // stay a variable blend. The constant branch does not pass on def_curve, first_edge or
        // last_edge.
        if (blend_make_simple.on() && std::abs(end_radius - start_radius) < QELresabs) {
          set_const_rounds(edges, start_radius, start_setback, end_setback, start_sb_diff, end_sb_diff,
                           start_sb_diff_set, end_sb_diff_set, start_stop_angle, end_stop_angle);
        } else {
          set_var_blends(edges, start_radius, end_radius, start_setback, end_setback, def_curve, first_edge, last_edge,
                         start_sb_diff, end_sb_diff, start_sb_diff_set, end_sb_diff_set, start_stop_angle,
                         end_stop_angle);
        }
      });
}

}  // namespace qel
