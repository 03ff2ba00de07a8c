// What a run of the stages tells of itself, for the choice of what to try if it fails.
#pragma once

#include <functional>

#include "kernel/base/errors.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

struct run_record {
  outcome result;
  // No other way is to be tried.
  bool is_final = false;
  // It has succeeded, but any other way that applies is to take its place.
  bool is_provisional = false;
  // The edges of a call lie in several networks.
  bool several_networks = false;
  // All blends were made, but not as they were asked for.
  bool cut_short = false;
  // Caps have left out a part of an edge, which then had a blend of its own.
  bool made_in_parts = false;
  // A blend under another one was not widened as far as that one might need.
  bool limits_hit = false;
  // A mitre could not be made beside a blend whose ball had rolled on to another face, or at a corner too tight for the
  // ball, or where several edges lie between the two. Made one after the other, such blends cut each other off in the
  // same line.
  bool mitres_missed = false;
  // A mitre could not be made beside a blend whose ball is past one of the two faces of its edge.
  bool faces_outgrown = false;
  // A ball was past the tip of a face whose edges carry none.
  bool tips_passed = false;
  // No cap was found for the end of a blend.
  bool caps_missed = false;
  // A cap was given up since it would lead through a corner in which a face ends between two that touch there.
  bool cusps_missed = false;
  // A ball was past its faces, one of which runs on into an older round, and was given no edge to set out on.
  bool starts_missed = false;
  // The cap beside a mitre runs so close to an edge, and slightly askew to it, that it could lie on that.
  bool caps_beside_edges = false;
  // Blends of one convexity have used up an edge that was to be blended after them, and left its corner sharp.
  bool edges_used_up = false;
  // A ball has rolled on to an edge, or was to.
  bool edge_followed = false;
  // One ball for a whole chain has stopped at its end, although the edge leads on between older rounds.
  bool stopped_short = false;
  // A ball was cut off where it should have come to rest on an edge.
  bool cut_at_far_edge = false;
  // Convex and concave blends were kept together for a corner that needs them all.
  bool corners_kept_whole = false;
  // For such a corner, rounds were parted that meet in mitres.
  bool networks_parted = false;
  // Rounds were made in two halves, for corners that ask for different orders.
  bool rounds_halved = false;
  // A rim's round came to a fillet that was to be made after it.
  bool rims_came_late = false;
  // A blend has become one face with an older one, as where both rims of a plate are rounded by half its thickness.
  bool faces_joined = false;
  // Where no patch was found for a vertex, nobody had tried whether the sections there leave room for one.
  bool sections_untried = false;

  int code() const { return result.error_number(); }
};

// Undoes the step if it fails.
run_record record_run(api_step step);

// The same for a step that raises nothing, and undoes what it has to. `result` is left as it is.
run_record record_findings(std::function<void()> const& step);
void note_findings_of(run_record const& run);

// For the stages, which need not know whether anyone keeps a record. A run tells also what the runs within it found.
void note_in_record(bool run_record::*finding);

}  // namespace qel
