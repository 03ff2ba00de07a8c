/*
 * Labels the boundary coedges of a round face by side and by end, and picks the face that the
 * springs of one side rest on. seek_blend_face runs a side_search, which writes into the caller's
 * boundary and has three ways to go: which of two supports each spring meets, the order of the
 * coedges round the loop, and last their directions in space. An end is reported open when no
 * cross coedge got its label. The choice of a support among several takes the first and last
 * spring of its list as the ends of a chain, the order that order_coeds builds.
 */
#include "blnd/blend_reblendhusk/src/blend_face_sides.hpp"

#include <string>

#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

EDGE const* edge_of(COEDGE const* coedge) { return coedge ? coedge->edge() : nullptr; }

class side_search {
 public:
  side_search(blend_face_boundary& boundary, ENTITY_LIST const& smooth) : to_(boundary), smooth_(smooth) {}

  std::optional<open_ends> run() {
    int const springs = to_.springs.count(), crosses = to_.crosses.count();
    REBLEND_TRACE(40, "\nseek_blend_face: ", springs, " spr ", crosses, " cro coeds");
    if (springs == 0 && crosses <= 1) return fail("\n\tmust have >= 2 cross edges or >= 1 spring edge");
    to_.sides.assign(springs, std::nullopt);
    to_.extrems.assign(crosses, std::nullopt);
    if (springs >= 2 && label_by_supports()) return ends();
    return label_by_walk();
  }

 private:
  static std::nullopt_t fail(char const* why) {
    REBLEND_TRACE(30, why);
    return std::nullopt;
  }

  open_ends ends() const {
    return {std::ranges::count(to_.extrems, at_start) == 0, std::ranges::count(to_.extrems, at_end) == 0};
  }

  // ---- By two supports

  bool label_by_supports() {
    // The support of the first spring is called the left one. A spring that meets a third support
    // ends the attempt. Pieces of a split support count as one, because faces_equal also compares
    // surfaces.
    std::vector<COEDGE*> const springs = to_.springs.array<COEDGE>();
    FACE* supports[2] = {face_across(springs[0]), nullptr};
    std::vector<side> sides;
    for (COEDGE const* spring : springs) {
      FACE* const support = face_across(spring);
      if (faces_equal(supports[0], support)) {
        sides.push_back(left_side);
      } else {
        if (!supports[1]) supports[1] = support;
        if (!faces_equal(supports[1], support)) return false;
        sides.push_back(right_side);
      }
    }
    if (!supports[1]) return false;
    // next_side reads these labels, so they must be stored before the cross coedges are looked at.
    to_.sides = std::move(sides);

    // Which way the blend runs follows from the sides, so either may be called the left one.
    if (to_.crosses.count() == 0) {
      // Without cross coedges the labels stand only if the surface is closed in a direction or
      // there are as many smooth coedges as springs. Otherwise the walk round the loop gets its
      // turn.
      surface const& shape = springs[0]->face()->geometry()->equation();
      return shape.closed_u() || shape.closed_v() || smooth_.iteration_count() == std::ssize(springs);
    }
    for (int i = 0; i < to_.crosses.count(); ++i) {
      auto const* const cross = static_cast<COEDGE const*>(to_.crosses[i]);
      // A skipped coedge keeps no label, so ends() does not count it, and it is taken off the list
      // after the loop.
      if (beside_smooth(cross)) continue;
      // A cross coedge that closes an end lies between springs of different sides. In the loop
      // left, X, right, Y, the coedge X is followed by a right spring and gets the start, and Y is
      // followed by a left one and gets the end.
      side const after = next_side(cross, &COEDGE::next), before = next_side(cross, &COEDGE::previous);
      if (after == std::nullopt || before == std::nullopt || after == before) return false;
      to_.extrems[i] = after == left_side ? at_end : at_start;
    }
    drop_crosses_beside_smooth();
    return true;
  }

  // Whether a smooth coedge that is no spring follows or precedes it.
  bool beside_smooth(COEDGE const* cross) const {
    return std::ranges::any_of(std::initializer_list<COEDGE*>{cross->previous(), cross->next()},
                               [&](COEDGE* other) { return smooth_.contains(other) && !to_.springs.contains(other); });
  }

  void drop_crosses_beside_smooth() {
    ENTITY_LIST dropped;
    for (COEDGE* cross : to_.crosses.array<COEDGE>()) {
      if (beside_smooth(cross)) dropped.add(cross);
    }
    for (ENTITY* cross : dropped) to_.crosses.remove(cross);
  }

  side next_side(COEDGE const* from, COEDGE* (COEDGE::*step)() const) const {
    for (COEDGE const* at = (from->*step)(); at && at != from; at = (at->*step)()) {
      if (int const i = to_.springs.lookup(at); i >= 0) return to_.sides[i];
    }
    return std::nullopt;
  }

  // ---- By the order round the loop

  // Which labels the long coedges get: Left, Right, Start, End. A letter for each, from the first spring on.
  struct arrangement {
    char const* kinds;  // S a spring, X a cross coedge
    char const* labels;
  };
  // Matched letter for letter. "SX" gives "RE": the spring is right and the cross coedge lies at
  // the end, so ends() reports the start open and the end closed. An empty label string refuses
  // the pattern, and '-' gives no label, though apply() treats "--" as a start and an end.
  static constexpr arrangement arrangements[] = {{"SS", "RL"},     {"SX", "RE"},     {"XS", "SR"},    {"SSS", "RL-"},
                                                 {"SSX", "RLS"},   {"SXS", "LSR"},   {"XSS", "SRL"},  {"XXS", "ESR"},
                                                 {"XSX", "SRE"},   {"SXX", "RES"},   {"XX", "--"},    {"XXX", ""},
                                                 {"SSXX", "RLSS"}, {"SXSX", "RELS"}, {"SXXS", "LSSR"}};

  std::optional<open_ends> label_by_walk() {
    std::vector<COEDGE const*> longs = long_coedges();
    if (longs.size() < 2) return std::nullopt;
    std::string kinds;
    for (COEDGE const* coedge : longs) kinds += to_.springs.contains(coedge) ? 'S' : 'X';
    if (kinds == "SSS") put_opposite_springs_first(longs);
    for (arrangement const& known : arrangements) {
      if (kinds == known.kinds) return apply(longs, known);
    }
    return label_many();
  }

  // Of three, one may lie at an end, where another round of the same size runs across. The sides run opposite ways.
  static void put_opposite_springs_first(std::vector<COEDGE const*>& springs) {
    auto const agreement = [&](std::size_t i) {
      return dot(coedge_mid_dir(springs[i]), coedge_mid_dir(springs[(i + 1) % springs.size()]));
    };
    // The dot product of two neighbours is lowest where they run most nearly opposite ways. For
    // -0.1, -0.95 and 0.2 the second pair wins, so springs 1 and 2 come first and take R and L,
    // while spring 0 gets no side.
    std::size_t most_opposed = 0;
    for (std::size_t i = 1; i < springs.size(); ++i) {
      if (agreement(i) < agreement(most_opposed)) most_opposed = i;
    }
    std::ranges::rotate(springs, springs.begin() + most_opposed);
  }

  // Those in a list that have a partner, round the loop.
  std::vector<COEDGE const*> long_coedges() const {
    auto const* const first = static_cast<COEDGE const*>(to_.springs.count() > 0 ? to_.springs[0] : to_.crosses[0]);
    std::vector<COEDGE const*> found;
    for (COEDGE const* coedge : ring_of(first)) {
      if (coedge->partner() && (to_.springs.contains(coedge) || to_.crosses.contains(coedge))) found.push_back(coedge);
    }
    return found;
  }

  std::optional<open_ends> apply(std::vector<COEDGE const*> const& longs, arrangement const& known) {
    std::string_view const labels = known.labels;
    if (labels.empty()) return std::nullopt;
    if (labels == "--") to_.extrems[0] = at_start, to_.extrems[1] = at_end;
    for (std::size_t i = 0; i < labels.size(); ++i) {
      int const spring = to_.springs.lookup(longs[i]), cross = to_.crosses.lookup(longs[i]);
      if (labels[i] == 'L') to_.sides[spring] = left_side;
      if (labels[i] == 'R') to_.sides[spring] = right_side;
      if (labels[i] == 'S') to_.extrems[cross] = at_start;
      if (labels[i] == 'E') to_.extrems[cross] = at_end;
    }
    return ends();
  }

  // ---- By directions, where there are too many coedges

  std::optional<open_ends> label_many() {
    // These must go before the counting, as they would use up the limit of two. The labels are
    // then cleared of what label_by_supports may have set.
    drop_crosses_beside_smooth();
    std::ranges::fill(to_.sides, std::nullopt);
    std::ranges::fill(to_.extrems, std::nullopt);
    int const springs = to_.springs.count(), crosses = to_.crosses.iteration_count();
    if (springs == 0 || crosses > 2 || (springs == 1 && crosses > 0)) {
      return fail("\n\tError: spring/cross config. too complex");
    }
    if (springs == 1) {
      to_.sides[0] = right_side;
      return open_ends{true, true};
    }
    return springs == 2 && crosses == 0 ? label_two_springs() : label_by_mean_tangent();
  }

  std::optional<open_ends> label_two_springs() {
    std::vector<COEDGE*> const springs = to_.springs.array<COEDGE>();
    QELunit_vector const apart = normalise(coedge_mid_pos(springs[1]) - coedge_mid_pos(springs[0]));
    double along[2], above[2];
    for (int const i : {0, 1}) {
      QELunit_vector const tangent = coedge_mid_dir(springs[i]);
      along[i] = dot(apart, tangent);
      above[i] = dot(apart, normalise(cross(coedge_mid_outdir(springs[i]), tangent)));
    }
    // The springs must not lean the same way along the line between their middles: 0.1 and -0.1
    // give a product of -0.01 and pass, 0.1 and 0.2 give 0.02 and fail. A product of 0 passes, as
    // with springs square to that line.
    if (above[0] * above[1] > 0.0 || along[0] * along[1] > 0.0) {
      return fail("\n\tError: cannot assign sides to spring edges");
    }
    to_.sides = {left_side, right_side};
    return open_ends{true, true};
  }

  // Sums up one common direction of the springs, turning round those that run against it. Springs
  // are then sorted by which way they run along it, and cross coedges by where they lie along it
  // from the centre. Only signs count there, so the sum needs no normalising.
  std::optional<open_ends> label_by_mean_tangent() {
    constexpr double nearly_square = 0.5;
    std::vector<COEDGE*> const springs = to_.springs.array<COEDGE>();
    std::vector<QELunit_vector> tangents;
    QELvector middles, running;
    for (std::size_t i = 0; i < springs.size(); ++i) {
      QELposition const middle = coedge_mid_pos(springs[i]);
      QELunit_vector const tangent = coedge_mid_dir(springs[i]);
      tangents.push_back(tangent);
      middles += middle.from_origin();
      // If the second spring stands between 60 and 120 degrees to the first, their tangents give
      // no common direction, and the line between their middles replaces it. A dot product of 0.3
      // leads there; at -0.9 the tangent is turned round and added instead.
      if (i == 1 && std::abs(dot(tangent, running)) < nearly_square) {
        running = normalise(middle - coedge_mid_pos(springs[0]));
      } else {
        running += i == 0 || dot(tangent, running) >= 0.0 ? QELvector(tangent) : -tangent;
      }
    }
    QELposition const centre(middles / static_cast<double>(springs.size()));
    for (std::size_t i = 0; i < springs.size(); ++i) {
      to_.sides[i] = dot(tangents[i], running) >= 0.0 ? left_side : right_side;
    }
    if (std::ranges::count(to_.sides, to_.sides[0]) == std::ssize(to_.sides)) return std::nullopt;

    std::vector<COEDGE*> const crosses = to_.crosses.array<COEDGE>();
    std::vector<double> ahead;
    for (COEDGE const* cross : crosses) ahead.push_back(dot(coedge_mid_pos(cross) - centre, running));
    // Two cross coedges must lie on different sides of the centre. With `ahead` at 3 and -2 the
    // first becomes the start and the second the end; 3 and 2 are refused.
    if (crosses.size() == 2 && (ahead[0] >= 0.0) == (ahead[1] >= 0.0)) {
      return fail("\n\tError: cannot assign ends to 2 cross edges");
    }
    for (std::size_t i = 0; i < crosses.size(); ++i) {
      // Left springs run against the blend, so what lies ahead of them is the start.
      to_.extrems[to_.crosses.lookup(crosses[i])] = ahead[i] >= 0.0 ? at_start : at_end;
    }
    return ends();
  }

  blend_face_boundary& to_;
  ENTITY_LIST const& smooth_;
};

// At a vertex of four edges, the edge that runs on more nearly straight through it is the spring.
FACE* choose_supp_at_4_ed_v(COEDGE const* in) {
  COEDGE const* const out = in->next();
  if (!in->partner() || !out->partner()) return nullptr;
  // Both directions compared here point towards the vertex, and both of those for `out` point away
  // from it, so a straight run gives a dot product near -1 and needs the absolute value. With 0.98
  // against 0.10 the face across `in` is chosen; a tie goes to `out`.
  double const in_dot = std::abs(dot(coedge_end_dir(in), coedge_end_dir(in->partner()->previous())));
  double const out_dot = std::abs(dot(coedge_start_dir(out), coedge_start_dir(out->partner()->next())));
  REBLEND_TRACE(40, "\n\t\tin_dot = ", in_dot, " out_dot = ", out_dot, " out_coed ", out);
  return in_dot > out_dot ? face_across(in) : face_across(out);
}

// Whether the support across `spring` and the face across its neighbour share the edge that leaves their vertex.
bool cornered_at_start(COEDGE const* spring) {
  COEDGE const* const before = spring->previous();
  return spring->partner() && before->partner() &&
         edge_of(spring->partner()->next()) == edge_of(before->partner()->previous());
}
bool cornered_at_end(COEDGE const* spring) {
  COEDGE const* const after = spring->next();
  return spring->partner() && after->partner() &&
         edge_of(spring->partner()->previous()) == edge_of(after->partner()->next());
}

// Looks first at either end of the chain for a spring that sits in a corner, where the support
// lies across its neighbour, and then at vertices of four edges. The vertices counted are inner
// ones: where the first spring meets the second, and where the last meets the one before it. Null
// when none of the cases fits.
FACE* support_of_many(std::vector<COEDGE*> const& springs, ENTITY_LIST const& smooth) {
  COEDGE const *const first = springs.front(), *const last = springs.back();
  int const edges_at_first = num_edges_at_vertex(first->end()), edges_at_last = num_edges_at_vertex(last->start());
  if (cornered_at_start(first) && edges_at_first == 3 && smooth.contains(first->next())) {
    return face_across(first->next());
  }
  if (cornered_at_end(last) && edges_at_last == 3 && smooth.contains(last->previous())) {
    return face_across(last->previous());
  }
  if (edges_at_first == 4) return choose_supp_at_4_ed_v(first);
  if (edges_at_last == 4 && springs.size() >= 4) return choose_supp_at_4_ed_v(last->previous());
  return nullptr;
}

}  // namespace

std::optional<open_ends> seek_blend_face(blend_face_boundary& boundary, ENTITY_LIST const& smooth) {
  return side_search(boundary, smooth).run();
}

bool order_coeds(ENTITY_LIST& coedges) {
  std::vector<COEDGE*> const given = coedges.array<COEDGE>();
  if (given.size() <= 1) return !given.empty();
  FACE const* const support = face_across(given[0]);
  auto const shares_support = [&](COEDGE const* coedge) { return faces_equal(support, face_across(coedge)); };
  // Springs with a single support are accepted in the order given, as choose_support_face gives
  // the same answer for them whatever the order.
  if (support && std::ranges::all_of(given, shares_support)) return true;

  auto const starts = [&](COEDGE const* coedge) { return !coedges.contains(coedge->previous()); };
  auto const start = std::ranges::find_if(given, starts);
  ENTITY_LIST chain;
  // In a closed ring no coedge starts the chain, so the walk begins at the first one given and
  // stops when it comes back. With a, b, c in loop order, the list c, a, b becomes a, b, c; the
  // list a, c yields a chain of 1 instead of 2 and fails.
  COEDGE* at = start == given.end() ? given[0] : *start;
  while (coedges.contains(at) && !chain.contains(at)) {
    chain.add(at);
    at = at->next();
  }
  if (chain.count() != std::ssize(given)) return false;
  coedges = chain;
  return true;
}

FACE* choose_support_face(ENTITY_LIST const& springs, ENTITY_LIST const& smooth, bool has_def_plane) {
  std::vector<COEDGE*> const coedges = springs.array<COEDGE>();
  if (coedges.empty()) return nullptr;
  FACE* const first = face_across(coedges[0]);
  if (coedges.size() == 1) return first;
  if (!has_def_plane || std::ranges::any_of(coedges, [](COEDGE const* spring) { return !spring->partner(); })) {
    return nullptr;
  }
  bool const all_same =
      std::ranges::all_of(coedges, [&](COEDGE const* spring) { return faces_equal(first, face_across(spring)); });
  FACE* const chosen = all_same ? first : support_of_many(coedges, smooth);
  REBLEND_TRACE(30, all_same ? "\n\tsupport face found (all same) is " : "\n\tsupport face found is ", chosen);
  return chosen;
}

bool faces_equal(FACE const* face, FACE const* other) {
  if (face == other) return true;
  if (!face || !other || !face->geometry() || !other->geometry()) return false;
  return same_surfaces(face->geometry()->equation(), face->sense() == REVERSED, other->geometry()->equation(),
                       other->sense() == REVERSED);
}

}  // namespace qel
