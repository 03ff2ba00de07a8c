#include "tests/stress/demands.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <ranges>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/stress/chains.hpp"
#include "tests/stress/room.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace stress {
namespace {

constexpr std::array shares = {0.2, 0.5, 0.8};
constexpr double on_face = 1e-5;
// Of the gap between the edge and the middle of its blend, so that a wrong size shows.
constexpr double accuracy = 1e-3;
// Where two blends come this close they may be joined, and share what lies between them.
constexpr double clearance = 1.2;
constexpr std::size_t most_bystanders = 16;

// By these names failures are sorted. The first index is 1 for a chamfer, the second for a stop.
constexpr char const* blend_names[2][2] = {{"a round", "a stopped round"}, {"a chamfer", "a stopped chamfer"}};
constexpr char const* unlike_names[2] = {"a round that runs on into an unlike blend",
                                         "a chamfer that runs on into an unlike blend"};

bool is_open(BODY const* body) {
  return std::ranges::any_of(edges_of(body), [](EDGE const* edge) { return !edge->coedge()->partner(); });
}

bool run_on_into_each_other(EDGE const* a, EDGE const* b) {
  return std::ranges::any_of(vertices_of(a), [&](VERTEX const* vertex) {
    return (b->start() == vertex || b->end() == vertex) && tangent_at(vertex, a, b);
  });
}

bool share_a_vertex(EDGE const* a, EDGE const* b) {
  return std::ranges::any_of(vertices_of(a),
                             [&](VERTEX const* each) { return b->start() == each || b->end() == each; });
}

class survey {
 public:
  survey(BODY const* body, std::vector<edge_request> const& requests)
      : body_(body), requests_(requests), faces_(faces_of(body)) {
    if (!is_open(body)) material_.emplace(faces_);
    for (edge_request const& each : requests) {
      double reach = 0, width = 0;
      for (double const share : {0.0, 0.25, 0.5, 0.75, 1.0}) {
        reach = std::max(reach, reach_of(each.blend, share));
        std::optional<blend_section> const section = section_at(each.blend, share);
        width = std::max(width, section && leads_across(each, *section) ? section->width() : reach);
      }
      reaches_.push_back(reach);
      widths_.push_back(width);
    }
    for (std::size_t i = 0; i < requests.size(); ++i) {
      run_outs_.push_back({run_out(i, false), run_out(i, true)});
      if (!requests[i].blend.chamfer && requests[i].stop == 0) carry_on(i);
    }
  }

  demands all() const {
    demands found;
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      for (double const share : shares) demand_blend(i, share, found.points);
      demand_rest_of_edge(i, found.points);
    }
    demand_bystanders(found.points);
    found.volume = material_ ? possible_volume() : QELinterval(interval_finite, 1, 0);
    return found;
  }

 private:
  // Whether the blend leads from one of the two faces to the other, and nothing is in its way.
  bool leads_across(edge_request const& request, blend_section const& section) const {
    for (COEDGE const* coedge : coedges_of(request.blend.edge)) {
      double const gap =
          std::min(distance_to(coedge->face(), section.feet[0]), distance_to(coedge->face(), section.feet[1]));
      if (gap > on_face) return false;
    }
    double const room = section.radius * (1 - 1e-6) - on_face;
    if (std::ranges::any_of(faces_, [&](FACE const* face) { return distance_to(face, section.centre) < room; }))
      return false;
    if (!material_) return true;
    bool const convex = bl_edge_mid_cvx(request.blend.edge);
    return material_->classify(section.middle) == (convex ? point_inside : point_outside);
  }

  bool is_near_body(QELposition const& point, double reach) const {
    return std::ranges::any_of(faces_, [&](FACE const* face) { return distance_to(face, point) < reach; });
  }

  // How far a blend may go on past an end of its edge: until it has left the body, or is deep within.
  double run_out(std::size_t index, bool at_end) const {
    constexpr int most_steps = 50;
    edge_request const& request = requests_[index];
    EDGE const* const edge = request.blend.edge;
    VERTEX const* const vertex = at_end ? edge->end() : edge->start();
    if (request.stop > 0 || edge->start() == edge->end()) return 0;
    QELunit_vector const onwards = at_end ? edge_end_dir(edge) : -edge_start_dir(edge);
    edge_array const continuing = edges_that_continue(edge, vertex);
    if (!continuing.empty()) {
      std::optional<blend_section> const last = section_at(request.blend, at_end ? 1 : 0);
      double const width = last ? last->width() : reaches_[index];
      return std::ranges::min(continuing | std::views::transform([&](EDGE const* next) {
                                return run_out_into(next, edge, vertex, onwards, width);
                              }));
    }
    double const step = clearance * reaches_[index];
    int steps = 1;
    while (steps < most_steps && is_near_body(vertex->position() + steps * step * onwards, step)) ++steps;
    return steps * step;
  }

  // An edge that goes on from that of the blend must not be used up. But one that bends away ends the blend only where
  // it has left it. The blend itself goes on round its circle, or as its edge bends at the end.
  static double run_out_into(EDGE const* next, EDGE const* edge, VERTEX const* vertex, QELunit_vector const& onwards,
                             double width) {
    constexpr int steps = 20;
    curve const& path = edge->geometry()->equation();
    QELvector const bend = edge_param_curv(edge, edge->end() == vertex ? edge->end_param() : edge->start_param());
    for (int step = 1; step <= steps; ++step) {
      double const share = static_cast<double>(step) / steps;
      double const t = next->param_range().interpolate(next->start() == vertex ? share : 1 - share);
      QELposition const point = edge_param_pos(next, t);
      double const along = dot(point - vertex->position(), onwards);
      QELposition const ahead = path.natural_period() > 0
                                    ? path.eval_position(path.foot_param(point))
                                    : vertex->position() + along * onwards + 0.5 * along * along * bend;
      if (along > 0 && clearance * distance(point, ahead) > width) return along;
    }
    return 0;
  }

  static edge_array edges_that_continue(EDGE const* edge, VERTEX const* vertex) {
    edge_array continuing;
    for (EDGE* other : edges_of(vertex)) {
      if (other != edge && tangent_at(vertex, edge, other)) continuing.push_back(other);
    }
    return continuing;
  }

  // Where another edge leaves the vertex at a slight angle, the face beyond cuts the blend off on the way there.
  double cut_back(std::size_t index, VERTEX const* vertex) const {
    EDGE const* const edge = requests_[index].blend.edge;
    auto const direction = [&](EDGE const* each) {
      return each->start() == vertex ? edge_start_dir(each) : edge_end_dir(each);
    };
    double least = 1;
    for (EDGE const* other : edges_of(vertex)) {
      double const sine = (direction(edge) * direction(other)).len();
      if (other != edge && !tangent_at(vertex, edge, other)) least = std::min(least, sine);
    }
    return std::max(widths_[index] / least, reach_of_patch(vertex));
  }

  // Where three blends meet, what joins them reaches further than they are wide.
  double reach_of_patch(VERTEX const* vertex) const {
    constexpr double elbow_room = 2;
    int count = 0;
    double widest = 0;
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      EDGE const* const edge = requests_[i].blend.edge;
      if (requests_[i].stop > 0 || (edge->start() != vertex && edge->end() != vertex)) continue;
      ++count;
      widest = std::max(widest, widths_[i]);
    }
    return count < 3 ? 0 : elbow_room * widest;
  }

  // Where a round meets blends of the other convexity, they make its edge run on smoothly into others, over which it is
  // carried.
  void carry_on(std::size_t index) {
    std::vector<EDGE const*> chain{requests_[index].blend.edge};
    bool const convex = bl_edge_mid_cvx(chain.front());
    for (std::size_t i = 0; i < chain.size(); ++i) {
      for (VERTEX const* vertex : vertices_of(chain[i])) {
        edge_array const around = sharp_edges_of(vertex);
        bool const mixed = std::ranges::any_of(around, [&](EDGE const* edge) {
          return bl_edge_mid_cvx(edge) != convex &&
                 std::ranges::any_of(requests_, [&](edge_request const& other) { return other.blend.edge == edge; });
        });
        for (EDGE const* next : around) {
          bool const goes_on = mixed ? bl_edge_mid_cvx(next) == convex : i > 0 && tangent_at(vertex, chain[i], next);
          if (goes_on && std::ranges::find(chain, next) == chain.end()) chain.push_back(next);
        }
      }
    }
    for (EDGE const* edge : std::span(chain).subspan(1)) carried_.emplace_back(edge, reaches_[index]);
  }

  static double distance_to(FACE const* face, QELposition const& point) {
    return scenarios::distance_to_face(face, point);
  }

  bool is_covered(std::size_t own, QELposition const& point) const {
    EDGE const* const edge = requests_[own].blend.edge;
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      EDGE const* const other = requests_[i].blend.edge;
      bool const alike = bl_edge_mid_cvx(edge) == bl_edge_mid_cvx(other);
      if (i == own || (alike && run_on_into_each_other(edge, other))) continue;
      // A concave blend rests on the convex one that it meets.
      bool const rests = !alike && share_a_vertex(edge, other);
      double const reach = widths_[i] + (rests ? widths_[own] : 0);
      if (closest_point_on_edge(other, point).distance < clearance * reach) return true;
    }
    return false;
  }

  void demand_blend(std::size_t index, double share, std::vector<demand>& points) const {
    edge_request const& request = requests_[index];
    double const length = request.blend.edge->length(), margin = widths_[index] / length;
    double const stop = request.stop > 0 ? request.stop / length + margin : 0;
    if (share < stop || share > 1 - stop) return;
    EDGE const* const edge = request.blend.edge;
    if (share * length < cut_back(index, edge->start()) || (1 - share) * length < cut_back(index, edge->end())) return;
    std::optional<blend_section> const section = section_at(request.blend, share);
    if (!section) return;
    // What is in the way a little farther on may end the blend here.
    for (double const near : {share, std::max(0.0, share - margin), std::min(1.0, share + margin)}) {
      std::optional<blend_section> const beside = section_at(request.blend, near);
      if (!beside || !leads_across(request, *beside)) return;
    }
    for (QELposition const& point : {section->feet[0], section->feet[1], section->middle}) {
      if (is_covered(index, point)) return;
    }
    double const gap = distance(section->on_edge, section->middle);
    points.push_back({section->middle, on_face + accuracy * gap, name_of(index)});
  }

  char const* name_of(std::size_t index) const {
    sized_blend const& own = requests_[index].blend;
    bool const differs = std::ranges::any_of(requests_, [&](edge_request const& other) {
      bool const alike = other.blend.chamfer == own.chamfer && other.blend.sizes == own.sizes;
      return !alike && run_on_into_each_other(own.edge, other.blend.edge);
    });
    return differs ? unlike_names[own.chamfer] : blend_names[own.chamfer][requests_[index].stop > 0];
  }

  // Between a stop and the end of the edge it stays sharp.
  void demand_rest_of_edge(std::size_t index, std::vector<demand>& points) const {
    edge_request const& request = requests_[index];
    if (request.stop <= 2 * widths_[index]) return;
    EDGE const* const edge = request.blend.edge;
    double const share = request.stop / edge->length() / 4;
    for (double const at : {share, 1 - share}) {
      QELposition const point = point_on(edge, at);
      bool const open = another_runs_out_to(point, edge, at < 0.5 ? edge->start() : edge->end());
      if (!open && !is_covered(index, point)) points.push_back({point, on_face, "the edge beyond a stop"});
    }
  }

  // Whether a blend without a stop of its own leads there, and may run out along what this one leaves of its edge.
  bool another_runs_out_to(QELposition const& point, EDGE const* edge, VERTEX const* vertex) const {
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      EDGE const* const other = requests_[i].blend.edge;
      if (other == edge || requests_[i].stop > 0 || (other->start() != vertex && other->end() != vertex)) continue;
      if (tangent_at(vertex, edge, other) || runs_out_to(i, vertex, point)) return true;
    }
    return false;
  }

  // Where the next edge turns by little, the face beyond cuts the blend off only far from the vertex.
  bool runs_out_to(std::size_t index, VERTEX const* vertex, QELposition const& point) const {
    EDGE const* const edge = requests_[index].blend.edge;
    bool const at_end = edge->end() == vertex;
    std::optional<blend_section> const last = section_at(requests_[index].blend, at_end ? 1 : 0);
    if (!last) return false;
    QELunit_vector const onwards = at_end ? edge_end_dir(edge) : -edge_start_dir(edge);
    QELvector const offset = point - vertex->position(), beside = offset - dot(offset, onwards) * onwards;
    return dot(offset, onwards) > 0 && dot(beside, last->middle - last->on_edge) > 0 &&
           beside.len() < clearance * widths_[index];
  }

  bool is_in_reach(QELposition const& point) const {
    for (auto const& [edge, reach] : carried_) {
      if (closest_point_on_edge(edge, point).distance < clearance * reach) return true;
    }
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      EDGE const* const edge = requests_[i].blend.edge;
      double const reach = clearance * reaches_[i];
      if (closest_point_on_edge(edge, point).distance < reach) return true;
      auto const is_past = [&](VERTEX const* vertex, QELunit_vector const& onwards, double length) {
        QELvector const offset = point - vertex->position();
        double const along = dot(offset, onwards);
        return along > 0 && along < length + reach && (offset - along * onwards).len() < reach;
      };
      if (is_past(edge->start(), -edge_start_dir(edge), run_outs_[i][0]) ||
          is_past(edge->end(), edge_end_dir(edge), run_outs_[i][1]))
        return true;
    }
    return false;
  }

  void demand_bystanders(std::vector<demand>& points) const {
    std::vector<QELposition> far;
    for (VERTEX const* vertex : vertices_of(body_)) far.push_back(vertex->position());
    for (EDGE const* edge : edges_of(body_)) {
      if (edge->geometry()) far.push_back(edge_mid_pos(edge));
    }
    std::erase_if(far, [&](QELposition const& point) { return is_in_reach(point); });
    std::size_t const step = far.size() / most_bystanders + 1;
    for (std::size_t i = 0; i < far.size(); i += step)
      points.push_back({far[i], on_face, "out of reach of every blend"});
  }

  // Every blend changes no more than a bar along its edge, as wide as it can reach.
  QELinterval possible_volume() const {
    double less = 0, more = 0;
    for (std::size_t i = 0; i < requests_.size(); ++i) {
      EDGE const* const edge = requests_[i].blend.edge;
      double const run_outs = run_outs_[i][0] + run_outs_[i][1];
      double const change = widths_[i] * widths_[i] * (edge->length() + 2 * reaches_[i] + run_outs);
      (bl_edge_mid_cvx(edge) ? less : more) += change;
      // The chord of a chamfer may pass through a curved face.
      if (requests_[i].blend.chamfer) less += change, more += change;
    }
    for (auto const& [edge, reach] : carried_)
      (bl_edge_mid_cvx(edge) ? less : more) += reach * reach * (edge->length() + 2 * reach);
    double const volume = body_volume(body_), slack = 1e-7 * volume;
    return {std::max(0.0, volume - less - slack), volume + more + slack};
  }

  BODY const* const body_;
  std::vector<edge_request> const& requests_;
  std::vector<FACE*> const faces_;
  std::optional<solid_classifier> material_;  // Of a solid.
  // Of each request: as far as it can change anything, and as far as it does on its own two faces.
  std::vector<double> reaches_, widths_;
  std::vector<std::array<double, 2>> run_outs_;          // Past the start and the end.
  std::vector<std::pair<EDGE const*, double>> carried_;  // Edges on which rounds go on, and how far these reach.
};

}  // namespace

demands demands_on(BODY const* body, std::vector<edge_request> const& requests) { return survey(body, requests).all(); }

}  // namespace stress

}  // namespace qel
