#include "kernel/topology/edge_crossings.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

// Edges that run together for this many tolerances are not merely tangent.
constexpr double shortest_overlap = 1e3;
// A point this many tolerances from an edge is clearly to one side of it.
constexpr double clear_gap = 10.0;

// A stretch of an edge, which stays within `sag` of its chord.
struct sleeve {
  std::array<QELposition, 2> ends;
  std::array<VERTEX const*, 2> vertices;  // null within the edge
  double sag;

  QELvector chord_from(int end) const { return ends[1 - end] - ends[end]; }
};

// The sag of an arc that leaves its end as a curve does that goes through this point at first. Where surfaces are all
// but tangent, their intersection may end in a small hook.
double sag_of_hook(QELposition const& end, QELposition const& other_end, QELposition const& near, double noise) {
  QELvector const chord = other_end - end, start = near - end;
  double const aside = perpendicular_part(start, normalise(chord)).len() - noise, ahead = dot(start, normalise(chord));
  if (aside <= 0.0) return 0.0;
  return ahead > 0.0 ? 0.25 * chord.len() * aside / ahead : chord.len();
}

// The same for hooks that are too small for the curve's fit to show.
double sag_of_hidden_hook(edge_path const& path, double t, double other_t, QELposition const& end,
                          QELposition const& other_end) {
  double const length = distance(end, other_end);
  double sag = 0.0;
  for (double const away : {1e1, 1e2, 1e3}) {
    double const share = std::min(away * QELresabs / length, 0.5);
    sag = std::max(sag, sag_of_hook(end, other_end, path.position(std::lerp(t, other_t, share)), QELresabs));
  }
  return sag;
}

std::vector<sleeve> sleeves_of(EDGE const* edge, int fineness = 1) {
  // Of the sag in the middle of a stretch, and of the chord of one that may be shaped like an S.
  constexpr double headroom = 1.5, wiggle = 0.02, near_end = 0.01;
  edge_path const path(edge);
  int const count = fineness * path.first_span_count();
  auto const point_at = [&](double spans) { return path.rough_position(path.range().interpolate(spans / count)); };
  std::vector<sleeve> sleeves;
  sleeves.reserve(count);
  for (int i = 0; i < count; ++i) {
    bool const last = i + 1 == count;
    QELposition const from = i == 0 ? edge->start_pos() : sleeves.back().ends[1];
    QELposition const to = last ? edge->end_pos() : point_at(i + 1.0);
    QELposition const middle = point_at(i + 0.5);
    double sag = headroom * perpendicular_part(middle - from, normalise(to - from)).len();
    if (!path.analytic()) {
      double const noise = path.roughness() + QELresabs;
      sag += wiggle * distance(from, to) + path.roughness();
      double const t = path.division(i, count), next_t = path.division(i + 1, count);
      if (i == 0) {
        sag = std::max(
            {sag, sag_of_hook(from, to, point_at(near_end), noise), sag_of_hidden_hook(path, t, next_t, from, to)});
      }
      if (last) {
        sag = std::max({sag, sag_of_hook(to, from, point_at(count - near_end), noise),
                        sag_of_hidden_hook(path, next_t, t, to, from)});
      }
    }
    sleeves.push_back({{from, to}, {i == 0 ? edge->start() : nullptr, last ? edge->end() : nullptr}, sag});
  }
  return sleeves;
}

// Never more than the true distance: it is the gap between their shadows on the line through two near points.
double gap_between_chords(sleeve const& a, sleeve const& b) {
  QELvector const along_a = a.chord_from(0), along_b = b.chord_from(0), apart = b.ends[0] - a.ends[0];
  double const aa = along_a.len_sq(), bb = along_b.len_sq(), ab = dot(along_a, along_b);
  if (aa == 0.0 || bb == 0.0) return 0.0;
  double const skew = aa * bb - ab * ab, on_a = dot(apart, along_a), on_b = dot(apart, along_b);
  double s = skew > QELresnor * aa * bb ? std::clamp((on_a * bb - on_b * ab) / skew, 0.0, 1.0) : 0.0;
  double const t = std::clamp((s * ab - on_b) / bb, 0.0, 1.0);
  s = std::clamp((t * ab + on_a) / aa, 0.0, 1.0);
  QELunit_vector const across = normalise(apart + t * along_b - s * along_a);
  return dot(apart, across) + std::min(0.0, dot(along_b, across)) - std::max(0.0, dot(along_a, across));
}

// An arc leaves its end within four times its sag over its length of the direction of its chord.
bool diverge(sleeve const& a, int a_end, sleeve const& b, int b_end, double tolerance) {
  QELvector const along_a = a.chord_from(a_end), along_b = b.chord_from(b_end);
  double const spread = 4.0 * ((a.sag + tolerance) / along_a.len() + (b.sag + tolerance) / along_b.len());
  return angle_between(along_a, along_b) > spread;
}

bool stay_apart(sleeve const& a, sleeve const& b, double tolerance) {
  for (int const a_end : {0, 1}) {
    for (int const b_end : {0, 1}) {
      VERTEX const* const common = a.vertices[a_end];
      if (!common || common != b.vertices[b_end]) continue;
      // Curves that only come near their vertex may cross on the way to it.
      return common->get_tolerance() <= QELresabs && diverge(a, a_end, b, b_end, tolerance);
    }
  }
  return gap_between_chords(a, b) > a.sag + b.sag + tolerance;
}

bool stay_apart(std::vector<sleeve> const& first, std::vector<sleeve> const& second, double tolerance) {
  return std::ranges::all_of(first, [&](sleeve const& a) {
    return std::ranges::all_of(second, [&](sleeve const& b) { return stay_apart(a, b, tolerance); });
  });
}

double slack_of(EDGE const* edge) {
  return working_tolerance(edge) + std::max(edge->start()->get_tolerance(), edge->end()->get_tolerance());
}

VERTEX const* end_near(EDGE const* edge, QELposition const& point, double reach) {
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    if (distance(vertex->position(), point) <= reach + 2.0 * vertex->get_tolerance()) return vertex;
  }
  return nullptr;
}

// The way from an edge to one that starts or ends on it, as soon as they have clearly parted; zero if they do not.
QELunit_vector way_off(EDGE const* passing, EDGE const* leaving, bool from_start, double tolerance) {
  for (double const fraction : {1e-4, 1e-3, 1e-2, 1e-1}) {
    double const t = leaving->param_range().interpolate(from_start ? fraction : 1.0 - fraction);
    QELposition const point = edge_param_pos(leaving, t);
    edge_foot const foot = closest_point_on_edge(passing, point);
    QELvector const off = perpendicular_part(point - foot.position, edge_param_dir(passing, foot.param));
    if (off.len() > clear_gap * tolerance) return normalise(off);
  }
  return {};
}

// Two edges that run together either bound a slit, with their face on both sides, or a part of it that has no width.
bool bound_a_slit(EDGE const* first, EDGE const* second, QELposition const& point, double tolerance) {
  QELunit_vector const along = edge_param_dir(first, closest_point_on_edge(first, point).param);
  return std::ranges::any_of(coedges_of(first), [&](COEDGE const* coedge) {
    FACE const* const face = coedge->face();
    if (!face || !face->geometry() || !second->coedge(face)) return false;
    std::shared_ptr<face_domain const> const domain = domain_of(face);
    if (!domain->bounded()) return false;  // Long strips of no width have it take the outside for the inside.
    QELvector const aside = clear_gap * tolerance * cross(domain->chart().project(point).normal, along);
    auto const is_in_face = [&](QELposition const& at) { return domain->winding(domain->chart().project(at).uv) == 1; };
    return is_in_face(point + aside) && is_in_face(point - aside);
  });
}

// Whether two of the edges make a corner at the vertex, which lies on another, and keep to one side of that. One of
// them may run along it instead, as the side of a slit.
bool corner_only_touches(VERTEX const* corner, EDGE const* passing, std::span<EDGE* const> edges, double tolerance) {
  constexpr double same_side_cosine = 0.5, near_end = 0.01;
  std::vector<QELunit_vector> ways;
  for (EDGE const* edge : edges) {
    for (bool const from_start : {true, false}) {
      if (!edge->geometry() || (from_start ? edge->start() : edge->end()) != corner) continue;
      if (!ways.emplace_back(way_off(passing, edge, from_start, tolerance)).is_zero()) continue;
      double const t = edge->param_range().interpolate(from_start ? near_end : 1.0 - near_end);
      return bound_a_slit(edge, passing, edge_param_pos(edge, t), tolerance);
    }
  }
  return ways.size() == 2 && dot(ways[0], ways[1]) > same_side_cosine;
}

// Edges may meet at their ends and may touch; a touch that hides a crossing shows in the winding numbers.
std::optional<QELposition> crossing_of(EDGE const* first, EDGE const* second, std::span<EDGE* const> all) {
  constexpr double least_sine = 1e-3;
  double const tolerance = std::max(QELresabs, first->get_tolerance() + second->get_tolerance());
  curve const &first_curve = first->geometry()->equation(), &second_curve = second->geometry()->equation();
  curve_curve_list const hits =
      d3_cu_cu_int(first_curve, first->curve_range(), second_curve, second->curve_range(), tolerance);
  for (curve_curve_int const& hit : records_of(hits)) {
    if (hit.high_rel == cur_cur_coin && hit.next) {
      QELposition const middle = first_curve.eval_position(0.5 * (hit.param1 + hit.next->param1));
      bool const most_of_it = hit.next->param1 - hit.param1 > 0.5 * first->param_range().length();
      if (most_of_it && distance(middle, hit.int_point) > shortest_overlap * tolerance &&
          !bound_a_slit(first, second, middle, tolerance))
        return middle;
    }
    double const sine = cross(first_curve.eval_direction(hit.param1), second_curve.eval_direction(hit.param2)).len();
    if (hit.low_rel != cur_cur_normal || sine < least_sine) continue;
    double const reach = 2.0 * tolerance / sine;
    VERTEX const *first_end = end_near(first, hit.int_point, reach),
                 *second_end = end_near(second, hit.int_point, reach);
    if (first_end && second_end) continue;
    VERTEX const* const corner = first_end ? first_end : second_end;
    if (!corner || !corner_only_touches(corner, first_end ? second : first, all, tolerance)) return hit.int_point;
  }
  return std::nullopt;
}

// Among pairs with a suspect.
template <class Test>
std::optional<edge_crossing> first_crossing(std::span<EDGE* const> edges, std::vector<bool> const& is_suspect,
                                            Test const& may_cross) {
  if (edges.size() < 2) return std::nullopt;
  std::vector<QELbox> boxes;
  boxes.reserve(edges.size());
  for (EDGE const* edge : edges) boxes.push_back(edge->geometry() ? get_edge_box(edge) : QELbox());
  box_tree const tree(boxes);
  std::vector<std::pair<int, int>> pairs;
  for (int i = 0; i < std::ssize(edges); ++i) {
    if (!is_suspect[i]) continue;
    for (int const j : tree.overlapping(boxes[i], QELresabs)) {
      if (j > i || (j < i && !is_suspect[j])) pairs.push_back(std::minmax(i, j));
    }
  }
  std::ranges::sort(pairs);
  for (auto const& [i, j] : pairs) {
    if (!may_cross(i, j)) continue;
    if (std::optional<QELposition> const point = crossing_of(edges[i], edges[j], edges)) return {{edges[j], *point}};
  }
  return std::nullopt;
}

}  // namespace

bool plainly_apart(EDGE const* first, EDGE const* second) {
  return stay_apart(sleeves_of(first), sleeves_of(second), slack_of(first) + slack_of(second));
}

bool plainly_further_apart(EDGE const* first, EDGE const* second, double gap) {
  constexpr int finest = 16;
  auto const share_vertex = [&](VERTEX const* vertex) { return vertex == second->start() || vertex == second->end(); };
  if (!first->geometry() || !second->geometry() || share_vertex(first->start()) || share_vertex(first->end()))
    return false;
  double const slack = slack_of(first) + slack_of(second) + gap;
  for (int fineness = 1; fineness <= finest; fineness *= 4) {
    if (stay_apart(sleeves_of(first, fineness), sleeves_of(second, fineness), slack)) return true;
  }
  return false;
}

std::optional<edge_crossing> find_edge_crossing(std::span<EDGE* const> edges) {
  return first_crossing(edges, std::vector<bool>(edges.size(), true), [](int, int) { return true; });
}

std::optional<edge_crossing> find_edge_crossing(std::span<EDGE* const> edges, ENTITY_LIST const& suspects) {
  std::array<std::vector<std::vector<sleeve>>, 2> known;
  for (auto& sleeves : known) sleeves.resize(edges.size());
  auto const sleeves = [&](int i, bool fine) -> std::vector<sleeve> const& {
    std::vector<sleeve>& wanted = known[fine][i];
    return wanted.empty() ? wanted = sleeves_of(edges[i], fine ? 2 : 1) : wanted;
  };
  auto const widest = [&](int i) { return std::ranges::max(sleeves(i, false), {}, &sleeve::sag).sag; };
  std::vector<bool> is_suspect;
  for (EDGE const* edge : edges) is_suspect.push_back(suspects.contains(edge));
  return first_crossing(edges, is_suspect, [&](int i, int j) {
    double const slack = slack_of(edges[i]) + slack_of(edges[j]);
    if (stay_apart(sleeves(i, false), sleeves(j, false), slack)) return false;
    // To look closer at the coarser of the two is cheap beside looking for crossings.
    if (widest(i) < widest(j)) std::swap(i, j);
    return !stay_apart(sleeves(i, true), sleeves(j, false), slack);
  });
}

}  // namespace qel
