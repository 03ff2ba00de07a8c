/*
 * Turns the text of scenarios into lists of statements, without running them. read_all makes a
 * line_reader for each line and gives it to the scenario_reader, which finds the form for the
 * first word and reads the numbers and the tail that the form names. The reader also counts the
 * shapes that the statements leave behind, so that one with too few before it is refused here.
 * Wrong syntax ends the reading with a syntax_error that names file, line and word.
 */
#include "tests/support/scenario.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "kernel/base/options.hpp"

namespace qel {

namespace scenarios {
namespace {

constexpr double default_relative_tolerance = 1e-7;
constexpr double default_distance = 1e-5;
constexpr std::string_view surface_kinds[] = {"plane", "cylinder", "cone", "sphere", "torus", "spline"};

// The words of one line.
class line_reader {
 public:
  line_reader(std::string const& text, std::string const& file, int line) : file_(file), line_(line) {
    // Without a '#' the search gives npos, and the whole line is taken.
    std::istringstream stream(text.substr(0, text.find('#')));
    for (std::string word; stream >> word;) words_.push_back(word);
  }

  int line() const { return line_; }
  bool done() const { return next_ == words_.size(); }

  // Moves on only if the word matches, so callers can try one keyword after another.
  bool take(char const* keyword) {
    if (done() || words_[next_] != keyword) return false;
    ++next_;
    return true;
  }

  std::string word(char const* what) {
    if (done()) expected(what);
    return words_[next_++];
  }

  // One of a few words.
  std::string one_of(std::initializer_list<char const*> choices) {
    // Gathers the refused choices, so that the error can list them all.
    std::string listed;
    for (char const* choice : choices) {
      if (take(choice)) return choice;
      listed += std::string(listed.empty() ? "'" : ", '") + choice + "'";
    }
    expected("one of " + listed);
  }

  double number() {
    if (done()) expected("a number");
    char* end = nullptr;
    double const value = std::strtod(words_[next_].c_str(), &end);
    // The whole word has to be a number: "3mm" stops at the m and is refused. The position has not
    // moved yet, so the error shows this word.
    if (*end != '\0') expected("a number");
    ++next_;
    return value;
  }

  // As many as follow.
  void numbers(std::vector<double>& into) {
    // Decides by the first character where a list ends. A word such as "-x" therefore counts as a
    // number and is refused by number(), instead of ending the list.
    auto const is_number = [](std::string const& word) {
      return std::string_view("+-.0123456789").find(word[0]) != std::string_view::npos || word == "nan" ||
             word == "inf";
    };
    while (!done() && is_number(words_[next_])) into.push_back(number());
  }

  // Whole, but handed out as a double, since a statement keeps its numbers that way. A nan fails
  // the first comparison.
  double count() {
    constexpr double largest = 1e6;
    double const value = number();
    if (value >= 0 && value <= largest && value == std::floor(value)) return value;
    // Goes back one word, so that the error names the one that was refused.
    --next_;
    expected("a whole number");
  }

  // Of a file beside the scenario's own.
  std::string path() {
    // Relative to the folder of the scenario file: "part" named in "cases/a" is looked up as
    // "cases/part". Statements read from a string have no folder, so there it is the working
    // directory.
    std::filesystem::path const found = std::filesystem::path(file_).replace_filename(word("a path"));
    if (std::filesystem::is_regular_file(found)) return found;
    --next_;
    expected("the path of a file");
  }

  void numbers(int how_many, std::vector<double>& into) {
    for (int i = 0; i < how_many; ++i) into.push_back(number());
  }

  // Does not return, which is why callers may end on it without a value.
  [[noreturn]] void expected(std::string const& what) const {
    std::string const found = done() ? "the end of the line" : "'" + words_[next_] + "'";
    throw syntax_error(file_ + ":" + std::to_string(line_) + ": expected " + what + ", found " + found);
  }

 private:
  // Refers to the caller's string, which has to outlive the reader.
  std::string const& file_;
  int line_;
  std::vector<std::string> words_;
  std::size_t next_ = 0;
};

// What follows the fixed numbers of a statement. Each value has its case in read_tail.
enum class tail {
  none,
  closed_profile,
  open_profile,
  points,
  edges,
  edges_from,
  vertex,
  two_counts,
  three_counts,
  count,
  rounds,
  two_entities,
  radius_and_two_entities,
  radius,
  positions,
  holdline,
  holdline_and_faces,
  instruction,
  path,
  decision
};

// The numbers are read first and the rest after them. shapes_needed is how many shapes must be
// there before the statement, and shapes_added is the change it makes: unite needs two and adds
// -1, as two become one.
struct form {
  char const* keyword;
  verb action;
  int numbers;
  tail rest;
  int shapes_needed;
  int shapes_added;
};

// Keywords are compared as whole words, so "round" does not catch "round_through" and the order of
// the rows does not matter.
constexpr form forms[] = {
    {"block", verb::block, 6, tail::none, 0, 1},
    {"cylinder", verb::cylinder, 7, tail::none, 0, 1},
    {"cone", verb::cone, 8, tail::none, 0, 1},
    {"sphere", verb::sphere, 4, tail::none, 0, 1},
    {"torus", verb::torus, 5, tail::none, 0, 1},
    {"prism", verb::prism, 2, tail::closed_profile, 0, 1},
    {"wall", verb::wall, 2, tail::open_profile, 0, 1},
    {"revolve", verb::revolve, 1, tail::closed_profile, 0, 1},
    {"hull", verb::hull, 12, tail::points, 0, 1},
    {"slab", verb::slab, 20, tail::none, 0, 1},
    {"load", verb::load, 0, tail::path, 0, 1},
    {"move", verb::move, 3, tail::none, 1, 0},
    {"rotate", verb::rotate, 4, tail::none, 1, 0},
    {"grid", verb::grid, 0, tail::two_counts, 1, 0},
    {"open", verb::open, 3, tail::none, 1, 0},
    {"unite", verb::unite, 0, tail::none, 2, -1},
    {"subtract", verb::subtract, 0, tail::none, 2, -1},
    {"intersect", verb::intersect, 0, tail::none, 2, -1},
    {"round", verb::round, 1, tail::edges, 1, 0},
    {"chamfer", verb::chamfer, 2, tail::edges, 1, 0},
    {"set_round", verb::set_round, 1, tail::edges, 1, 0},
    {"set_chamfer", verb::set_chamfer, 2, tail::edges, 1, 0},
    {"set_back_round", verb::set_back_round, 3, tail::edges, 1, 0},
    {"set_stopped_round", verb::set_stopped_round, 4, tail::edges, 1, 0},
    {"set_stopped_chamfer", verb::set_stopped_chamfer, 5, tail::edges, 1, 0},
    {"set_vblend", verb::set_vblend, 2, tail::vertex, 1, 0},
    {"set_vblend_auto", verb::set_vblend_auto, 1, tail::vertex, 1, 0},
    {"set_vblend_autoblend", verb::set_vblend_autoblend, 1, tail::vertex, 1, 0},
    {"set_roll_on", verb::set_roll_on, 0, tail::vertex, 0, 0},
    {"set_rolling_round", verb::set_rolling_round, 1, tail::edges, 1, 0},
    {"set_ee_round", verb::set_ee_round, 1, tail::two_entities, 1, 0},
    {"set_ee_blend", verb::set_ee_blend, 0, tail::radius_and_two_entities, 1, 0},
    {"set_instruction", verb::set_instruction, 0, tail::instruction, 1, 0},
    {"set_var_round", verb::set_var_round, 2, tail::edges_from, 1, 0},
    {"set_stopped_var_round", verb::set_stopped_var_round, 5, tail::edges_from, 1, 0},
    {"extended", verb::extended, 0, tail::none, 0, 0},
    {"imprint", verb::imprint, 6, tail::none, 2, -1},
    {"set_tvk", verb::set_tvk, 0, tail::radius, 1, 0},
    {"set_tvk_round", verb::set_tvk_round, 2, tail::edges_from, 1, 0},
    {"tvk_chamfer", verb::tvk_chamfer, 6, tail::edges_from, 1, 0},
    {"round_through", verb::round_through, 0, tail::positions, 1, 0},
    {"holdline_round", verb::holdline_round, 0, tail::holdline, 1, 0},
    {"holdline_round_between", verb::holdline_round_between, 0, tail::holdline_and_faces, 1, 0},
    {"flat", verb::flat, 1, tail::vertex, 1, 0},
    {"chamfer_vertex", verb::chamfer_vertex, 1, tail::vertex, 1, 0},
    {"unset", verb::unset, 0, tail::none, 1, 0},
    {"fix", verb::fix, 0, tail::none, 1, 0},
    {"fix_concurrent", verb::fix_concurrent, 0, tail::none, 1, 0},
    {"preview", verb::preview, 0, tail::none, 1, 0},
    {"reload", verb::reload, 0, tail::none, 1, 0},
    {"degrade", verb::degrade, 4, tail::rounds, 1, 0},
    {"reblend", verb::reblend, 0, tail::count, 1, 0},
    {"view", verb::view, 7, tail::none, 0, 0},
    {"decision", verb::decision, 0, tail::decision, 0, 0},
    {"version", verb::version, 0, tail::three_counts, 0, 0},
};

profile read_profile(line_reader& words, bool closed) {
  profile corners;
  // Asks for at least two corners. An open profile cannot end on a "via", as its arc would have no
  // corner to run to, while in a closed one it leads back to the first.
  while (!words.done() || corners.size() < 2 || (!closed && corners.back().via)) {
    // Braces evaluate from left to right, so x is read before y. Parentheses would not promise
    // that.
    profile_corner corner{{words.number(), words.number()}, {}};
    if (words.take("via")) corner.via = profile_point{words.number(), words.number()};
    corners.push_back(corner);
  }
  return corners;
}

std::vector<edge_choice> read_edges(line_reader& words) {
  std::vector<edge_choice> choices;
  // Runs at least once, so a statement without a choice of edges is an error.
  do {
    edge_choice choice;
    if (words.take("at")) {
      choice.kind = edge_choice::nearest;
      words.numbers(3, choice.coordinates);
    } else if (words.take("in")) {
      choice.kind = edge_choice::in_box;
      words.numbers(6, choice.coordinates);
    } else if (!words.take("all")) {
      words.expected("'at', 'in' or 'all'");
    }
    choices.push_back(choice);
  } while (!words.done());
  return choices;
}

entity_choice read_entity(line_reader& words) {
  entity_choice choice;
  std::string const kind = words.one_of({"face", "edge", "vertex", "coedge"});
  choice.kind = kind == "face"     ? entity_choice::face
                : kind == "edge"   ? entity_choice::edge
                : kind == "vertex" ? entity_choice::vertex
                                   : entity_choice::coedge;
  // A coedge takes two triples of coordinates, the others a single one.
  words.numbers(choice.kind == entity_choice::coedge ? 6 : 3, choice.coordinates);
  return choice;
}

void read_two_entities(line_reader& words, statement& into) {
  into.name = words.one_of({"convex", "concave", "unknown"});
  into.entities.push_back(read_entity(words));
  into.entities.push_back(read_entity(words));
}

// The radii at the two ends, and then the two ends of the defining line.
void read_varying_blend(line_reader& words, statement& into) {
  bool const constant = words.one_of({"const", "ends"}) == "const";
  into.numbers.push_back(words.number());
  // Keeps two radii in either case, so that the line's ends begin at index 2: "const 2" is stored
  // as 2, 2. The first radius is expected at index 0, so a form with this tail must have no fixed
  // numbers.
  into.numbers.push_back(constant ? into.numbers[0] : words.number());
  read_two_entities(words, into);
  if (!words.take("along")) words.expected("'along'");
  words.numbers(6, into.numbers);
}

void read_radius(line_reader& words, statement& into) {
  into.name = words.one_of({"const", "ends", "params", "width", "chamfer", "ellipse", "holdline"});
  constexpr std::pair<char const*, std::size_t> counts[] = {{"const", 1},   {"ends", 2},    {"width", 1},
                                                            {"chamfer", 6}, {"ellipse", 6}, {"holdline", 0}};
  // Takes a point in place of numbers and leaves before the counts are checked.
  if (into.name == "holdline") {
    if (!words.take("at")) words.expected("'at'");
    words.numbers(3, into.near);
    return;
  }
  words.numbers(into.numbers);
  // All the numbers that follow have been taken by now, so too many are caught as well as too few.
  // "params" has no fixed count and is checked for pairs below.
  for (auto const& [kind, count] : counts) {
    if (into.name == kind && into.numbers.size() != count) words.expected(std::to_string(count) + " numbers");
  }
  if (into.name == "params" && (into.numbers.empty() || into.numbers.size() % 2 != 0)) words.expected("pairs");
  if (into.name == "ellipse") into.text = words.one_of({"left", "right"});
}

void read_tail(line_reader& words, tail rest, statement& into) {
  switch (rest) {
    case tail::none: break;
    case tail::closed_profile:
    case tail::open_profile: into.outline = read_profile(words, rest == tail::closed_profile); break;
    case tail::points:
      while (!words.done()) words.numbers(3, into.numbers);
      break;
    case tail::positions:
      words.numbers(into.numbers);
      // In groups of four, a position and its radius each.
      if (into.numbers.empty() || into.numbers.size() % 4 != 0) words.expected("positions with radii");
      into.edges = read_edges(words);
      break;
    case tail::holdline:
      if (!words.take("edge")) words.expected("'edge'");
      words.numbers(3, into.near);
      into.edges = read_edges(words);
      break;
    case tail::holdline_and_faces:
      read_two_entities(words, into);
      into.entities.push_back(read_entity(words));
      break;
    // Goes on through the two cases below, so the order is radius, "from" with its point, and
    // edges. The point is added behind the radii: "const 2 from 0 0 1" is stored as 2, 0, 0, 1,
    // and it has to be taken from the end.
    case tail::radius: read_radius(words, into); [[fallthrough]];
    case tail::edges_from:
      if (!words.take("from")) words.expected("'from'");
      words.numbers(3, into.numbers);
      [[fallthrough]];
    case tail::edges: into.edges = read_edges(words); break;
    case tail::vertex:
      if (!words.take("at")) words.expected("'at'");
      words.numbers(3, into.numbers);
      break;
    // The braces again keep the order in which the words are read.
    case tail::two_counts: into.numbers = {words.count(), words.count(), words.number(), words.number()}; break;
    case tail::three_counts: into.numbers = {words.count(), words.count(), words.count()}; break;
    case tail::two_entities: read_two_entities(words, into); break;
    case tail::radius_and_two_entities: read_varying_blend(words, into); break;
    case tail::instruction:
      into.name = words.one_of({"unknown", "runout", "cap", "rollon"});
      into.entities.push_back(read_entity(words));
      break;
    case tail::decision: into.name = words.word("the number of a case"); break;
    case tail::path: into.text = words.path(); break;
    // Optional. The numbers stay empty if nothing follows.
    case tail::count:
      if (!words.done()) into.numbers = {words.count()};
      break;
    // A fifth number is stored with or without "to", so the point of a face begins at index 5.
    // "degrade 2 1 0 0" becomes 2, 1, 0, 0, 2.
    case tail::rounds:
      // The old radius stands for no new one.
      into.numbers.push_back(words.take("to") ? words.number() : into.numbers[0]);
      if (words.take("face")) words.numbers(3, into.numbers);
      break;
  }
  // Allowed behind any tail that has named entities, and only there.
  if (!into.entities.empty() && words.take("near")) words.numbers(3, into.near);
}

class scenario_reader {
 public:
  scenario_reader(scenario& into, int shapes) : scenario_(into), shapes_(shapes) {}

  void read(line_reader& words) {
    statement read;
    read.line = words.line();
    if (words.take("expect")) {
      read_expectation(words, read);
    } else if (words.take("option")) {
      read.action = verb::option;
      read.name = words.word("the name of an option");
      option_header const* const option = find_option(read.name);
      // The type of the option decides how its value is read. An unknown name is not refused here,
      // and its value has to be a number.
      if (option && option->type() == string_option) {
        read.text = words.word("the option's value");
      } else {
        read.numbers = {words.number()};
      }
    } else {
      read_action(words, read);
    }
    // Words left over are an error, and the statement is added only once its whole line has been
    // read.
    if (!words.done()) words.expected("the end of the line");
    scenario_.statements.push_back(std::move(read));
  }

 private:
  void read_action(line_reader& words, statement& into) {
    for (form const& candidate : forms) {
      if (!words.take(candidate.keyword)) continue;
      need_shapes(words, candidate.shapes_needed);
      // Follows the count as if the statements had been run: block, block, unite gives 1, 2, 1.
      shapes_ += candidate.shapes_added;
      into.action = candidate.action;
      words.numbers(candidate.numbers, into.numbers);
      read_tail(words, candidate.rest, into);
      return;
    }
    words.expected("a statement");
  }

  void read_expectation(line_reader& words, statement& into) const {
    need_shapes(words, 1);
    // Tries "area" only if "volume" was not there, and the flag tells afterwards which of them was
    // taken.
    if (bool const volume = words.take("volume"); volume || words.take("area")) {
      into.action = volume ? verb::expect_volume : verb::expect_area;
      read_figure(words, into);
    } else if (words.take("on")) {
      into.action = verb::expect_on;
      words.numbers(3, into.numbers);
      into.numbers.push_back(words.take("within") ? words.number() : default_distance);
    } else if (words.take("faces")) {
      into.action = verb::expect_faces;
      into.numbers = {words.count()};
    } else if (words.take("surfaces")) {
      into.action = verb::expect_surfaces;
      into.name = words.word("a kind of surface");
      if (std::ranges::count(surface_kinds, into.name) == 0) words.expected("a kind of surface");
      into.numbers = {words.count()};
    } else if (bool const error = words.take("error"); error || words.take("sound")) {
      // Looks only at this scenario's earlier statements, so an expectation cannot rest on a blend
      // in another one.
      if (std::ranges::none_of(scenario_.statements, blends, &statement::action)) {
        words.expected("a blend operation before this line");
      }
      into.action = error ? verb::expect_error : verb::expect_sound;
      // Three forms: "error" alone, "error" with a code, and "error or volume" with a figure,
      // which accepts either result.
      if (error && words.take("or")) {
        if (!words.take("volume")) words.expected("'volume'");
        into.action = verb::expect_error_or_volume;
        read_figure(words, into);
      } else if (error && !words.done()) {
        into.name = words.word("a code");
      }
    } else {
      words.expected("'volume', 'area', 'faces', 'surfaces', 'on', 'error' or 'sound'");
    }
  }

  // The tolerance is stored in any case, at index 1, so later code need not know whether "within"
  // was given.
  static void read_figure(line_reader& words, statement& into) {
    into.numbers = {words.number(), words.take("within") ? words.number() : default_relative_tolerance};
  }

  void need_shapes(line_reader const& words, int needed) const {
    if (shapes_ < needed) words.expected(needed == 1 ? "a shape before this line" : "two shapes before this line");
  }

  // Belongs to the caller and must not move while this reader is in use.
  scenario& scenario_;
  int shapes_;
};

std::vector<scenario> read_all(std::istream& text, std::string const& file, int shapes) {
  std::vector<scenario> found;
  std::optional<scenario_reader> reader;
  int line_number = 0;
  for (std::string line; std::getline(text, line);) {
    // Counts empty lines and comments too, so that the number in an error matches the text.
    line_reader words(line, file, ++line_number);
    if (words.done()) continue;
    if (words.take("scenario")) {
      found.push_back({words.word("a name"), file, {}});
      if (!words.done()) words.expected("the end of the line");
      // The push_back above may have moved the earlier scenarios, and the old reader's reference
      // with them. A new reader is made before another statement is read, and it starts again from
      // the given number of shapes.
      reader.emplace(found.back(), shapes);
    } else if (reader) {
      reader->read(words);
    } else {
      words.expected("'scenario'");
    }
  }
  return found;
}

}  // namespace

std::vector<scenario> read_scenarios(std::istream& text, std::string const& file) { return read_all(text, file, 0); }

// Takes statements without a heading, for a place where some shapes are there already. "round 1
// all; fix" becomes two lines, numbered 2 and 3 in errors because of the heading put before them.
// A '#' hides the text only up to the next ';'.
scenario read_statements(std::string text, int shapes) {
  std::ranges::replace(text, ';', '\n');
  std::istringstream stream("scenario unnamed\n" + text);
  // The heading makes sure that there is a first scenario, even for an empty text.
  return read_all(stream, "statements", shapes).front();
}

}  // namespace scenarios

}  // namespace qel
