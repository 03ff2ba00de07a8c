// The scenario language (docs/scenarios.md), read into statements. Reading checks every statement's form, so that
// whoever runs one can take its arguments for granted.
#pragma once

#include <iosfwd>
#include <stdexcept>
#include <string>
#include <vector>

#include "kernel/topology/primitives.hpp"

namespace qel {

namespace scenarios {

enum class verb {
  block,
  cylinder,
  cone,
  sphere,
  torus,
  prism,
  wall,
  revolve,
  hull,
  slab,
  load,
  move,
  rotate,
  grid,
  open,
  unite,
  subtract,
  intersect,
  degrade,
  extended,
  imprint,
  round,
  chamfer,
  set_round,
  set_chamfer,
  set_back_round,
  set_stopped_round,
  set_stopped_chamfer,
  set_vblend,
  set_vblend_auto,
  set_vblend_autoblend,
  set_roll_on,
  set_rolling_round,
  set_ee_round,
  set_ee_blend,
  set_instruction,
  set_var_round,
  set_stopped_var_round,
  set_tvk,
  set_tvk_round,
  tvk_chamfer,
  round_through,
  holdline_round,
  holdline_round_between,
  flat,
  chamfer_vertex,
  reblend,
  unset,
  fix_concurrent,
  fix,
  preview,
  reload,
  option,
  version,
  view,
  decision,
  expect_volume,
  expect_area,
  expect_faces,
  expect_surfaces,
  expect_on,
  expect_error,
  expect_error_or_volume,
  expect_sound
};

inline bool makes_shape(verb action) { return action <= verb::intersect; }
inline bool blends(verb action) { return action >= verb::round && action <= verb::fix; }
inline bool fixes(verb action) { return action == verb::fix || action == verb::fix_concurrent; }
inline bool uses_marks(verb action) { return fixes(action) || action == verb::unset; }

struct edge_choice {
  enum { nearest, in_box, all } kind = all;
  std::vector<double> coordinates;
};

// A coedge is that of the edge nearest to the first point whose face is nearest to the second.
struct entity_choice {
  enum { face, edge, vertex, coedge } kind = face;
  std::vector<double> coordinates;
};

struct statement {
  verb action = verb::fix;
  int line = 0;
  std::vector<double> numbers;  // In the order written; an expected figure is followed by its tolerance.
  std::string name;  // Of an option, an error, a decision, a kind of radius or surface, a convexity or a transition.
  std::string text;  // The value of an option that takes a word, the reference side of an ellipse, or a path.
  profile outline;
  std::vector<edge_choice> edges;
  std::vector<entity_choice> entities;
  std::vector<double> near;  // A help position, or where a holdline is, or nothing.
};

struct scenario {
  std::string name;
  std::string file;
  std::vector<statement> statements;
};

struct syntax_error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Both throw a syntax_error that gives the file, the line and what was expected there.
std::vector<scenario> read_scenarios(std::istream& text, std::string const& file);
// For tests: statements with no `scenario` line, parted by newlines or semicolons. They may start from shapes that are
// there already.
scenario read_statements(std::string text, int shapes = 0);

}  // namespace scenarios

}  // namespace qel
