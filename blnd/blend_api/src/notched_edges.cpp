#include "blnd/blend_api/src/notched_edges.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

QELunit_vector into_face(COEDGE const* boundary) {
  return normalise(cross(coedge_mid_norm(boundary), coedge_mid_dir(boundary)));
}

// A part of a track.
struct span {
  double from, to;
};

// The line in which two planes meet, or the circle between a plane and a wall that is turned about its axis.
class track {
 public:
  static std::optional<track> of(EDGE const* edge) {
    if (!edge->geometry() || !is_manifold(edge->coedge()) || blend_edge_convexity(edge) != convex_edge_class)
      return std::nullopt;
    COEDGE const* first = edge->coedge();
    if (!is_PLANE(first->face()->geometry())) first = first->partner();
    COEDGE const* const second = first->partner();
    if (!is_PLANE(first->face()->geometry())) return std::nullopt;

    track found;
    found.into_ = {into_face(first), into_face(second)};
    found.normals_ = {coedge_mid_norm(first), coedge_mid_norm(second)};
    if (is_linear_edge(edge) && is_PLANE(second->face()->geometry())) {
      found.root_ = edge->start_pos();
      found.zero_ = edge_start_dir(edge);
      return found;
    }
    if (!CUR_is_ellipse(edge->geometry()->equation()) || !is_CONE(second->face()->geometry())) return std::nullopt;
    auto const& circle = as<ellipse>(edge->geometry()->equation());
    if (!circle.circular() || !biparallel(circle.normal, found.normals_[0], QELresnor)) return std::nullopt;
    found.root_ = circle.centre;
    QELvector const outwards = coedge_mid_pos(first) - circle.centre;
    found.zero_ = normalise(outwards);
    found.radius_ = outwards.len();
    return found;
  }

  bool is_circle() const { return radius_ > 0.0; }

  bool is_same_as(track const& other) const {
    if (std::fabs(radius_ - other.radius_) > QELresabs) return false;
    if (is_circle()) {
      return same_point(root_, other.root_) && parallel(normals_[0], other.normals_[0]) &&
             std::fabs(lean() - other.lean()) < QELresnor && is_of_hole() == other.is_of_hole();
    }
    auto const faces_agree = [&](int own, int theirs) {
      return parallel(into_[own], other.into_[theirs]) && parallel(normals_[own], other.normals_[theirs]);
    };
    return cross(other.root_ - root_, zero_).len() < QELresabs &&
           ((faces_agree(0, 0) && faces_agree(1, 1)) || (faces_agree(0, 1) && faces_agree(1, 0)));
  }

  double place_of(QELposition const& point) const {
    QELvector const from_root = point - root_;
    if (!is_circle()) return dot(from_root, zero_);
    return std::atan2(dot(cross(zero_, from_root), normals_[0]), dot(zero_, from_root));
  }

  span span_of(EDGE const* edge) const {
    double from = place_of(edge->start_pos()), to = place_of(edge->end_pos());
    if (!is_circle()) return {std::min(from, to), std::max(from, to)};
    if (dot(cross(edge->start_pos() - root_, edge_start_dir(edge)), normals_[0]) < 0.0) std::swap(from, to);
    return {from, to < from ? to + 2.0 * QEL_PI : to};
  }

  bool holds(span const& part, double place) const {
    return place < part.to ? place > part.from : is_circle() && place - 2.0 * QEL_PI > part.from;
  }

  // What a notch there has taken away within reach of the blend, and a little of what is beside it.
  BODY* make_filler(span const& notch, double reach) const {
    return is_circle() ? fill_arc(notch, reach) : fill_line(notch, reach);
  }

 private:
  static constexpr double margin = 0.05;

  // How much wider the turned wall gets with each unit below the plane.
  double lean() const { return -dot(into_[1], zero_) / dot(into_[1], normals_[0]); }
  bool is_of_hole() const { return dot(into_[0], zero_) > 0.0; }

  BODY* fill_line(span const& notch, double reach) const {
    double const beside = margin * (notch.to - notch.from), deep = (1.0 + margin) * reach;
    std::vector<QELposition> corners;
    for (double const along : {notch.from - beside, notch.to + beside}) {
      for (double const first : {0.0, deep}) {
        for (double const second : {0.0, deep})
          corners.push_back(root_ + along * zero_ + first * into_[0] + second * into_[1]);
      }
    }
    return make_hull(corners);
  }

  BODY* fill_arc(span const& notch, double reach) const {
    double const deep = (1.0 + margin) * reach, middle = 0.5 * (notch.from + notch.to);
    double const half = 0.5 * (notch.to - notch.from), half_width = (1.0 + margin) * radius_ * std::sin(half);
    double const chord = radius_ * std::cos(half);
    QELunit_vector const& out = normals_[0];
    QELvector const along = std::cos(middle) * zero_ + std::sin(middle) * cross(out, zero_), across = cross(out, along);
    std::vector<QELposition> corners;
    for (double const from_axis : {is_of_hole() ? 0.5 * chord : std::max(chord - deep, 0.0), radius_ + deep}) {
      for (double const aside : {-half_width, half_width}) {
        for (double const down : {0.0, deep})
          corners.push_back(root_ + from_axis * along + aside * across - down * out);
      }
    }
    BODY* const filler = make_hull(corners);
    double const above = is_of_hole() ? deep : 0.0, below = deep + above;
    BODY* const turned =
        make_cone(root_ - below * out, root_ + above * out, radius_ + below * lean(), radius_ - above * lean());
    check_outcome(is_of_hole() ? api_subtract(turned, filler) : api_intersect(turned, filler));
    return filler;
  }

  QELposition root_;
  QELunit_vector zero_;  // along the line, or from the centre to the middle of the first piece
  double radius_ = 0.0;
  std::array<QELunit_vector, 2> into_, normals_;  // of the faces
};

// Whichever way an edge runs, and however far.
bool is_the_same_all_along(ATTRIB_FFBLEND const* blend) {
  auto const stops = [&](blend_end end) { return blend->end_data(end).stop_angle != 0.0; };
  return (is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend)) && join_up(blend, blend, /*opposed=*/true) &&
         !stops(at_start) && !stops(at_end);
}

struct notch {
  track along;
  span place, with_pieces;  // the notch itself, and with the pieces on both sides
  double reach;
  ATTRIB_FFBLEND const* blend;
};

// Between two marked pieces that follow each other on their track.
std::vector<notch> notches_on(track const& along, EDGE const* blended, std::vector<EDGE*> const& edges) {
  constexpr double widest = 2.0 / 3.0 * QEL_PI;
  struct piece {
    span place;
    ATTRIB_FFBLEND const* blend;
  };
  std::vector<piece> pieces;
  for (EDGE const* edge : edges) {
    std::optional<track> const own = track::of(edge);
    if (own && own->is_same_as(along)) pieces.push_back({along.span_of(edge), find_ffblend_attrib(edge)});
  }
  std::ranges::sort(pieces, {}, [](piece const& each) { return each.place.from; });
  if (pieces.size() < 2) return {};
  if (along.is_circle()) {
    pieces.push_back(pieces.front());
    pieces.back().place.from += 2.0 * QEL_PI;
  }
  ATTRIB_FFBLEND const* const own = find_ffblend_attrib(blended);
  auto const is_alike = [&](piece const& each) {
    return each.blend && is_the_same_all_along(each.blend) && join_up(own, each.blend, /*opposed=*/false);
  };
  std::vector<notch> found;
  for (std::size_t i = 0; i + 1 < pieces.size(); ++i) {
    span const between{pieces[i].place.to, pieces[i + 1].place.from};
    double const width = between.to - between.from;
    if (width > QELresabs && !(along.is_circle() && width > widest) && is_alike(pieces[i]) && is_alike(pieces[i + 1]))
      found.push_back({along, between, {pieces[i].place.from, pieces[i + 1].place.to}, reach_of_blend(blended), own});
  }
  return found;
}

std::vector<notch> notches_beside(ENTITY_LIST const& blended) {
  std::vector<notch> found;
  std::vector<track> known;
  std::vector<EDGE*> all;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    ATTRIB_FFBLEND const* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
    std::optional<track> const along = blend && is_the_same_all_along(blend) ? track::of(edge) : std::nullopt;
    if (!along || std::ranges::any_of(known, [&](track const& other) { return other.is_same_as(*along); })) continue;
    if (all.empty()) all = edges_of(get_owning_body(edge));
    known.push_back(*along);
    std::ranges::copy(notches_on(*along, edge, all), std::back_inserter(found));
  }
  return found;
}

}  // namespace

bool edges_are_notched(ENTITY_LIST const& blended) {
  std::vector<notch> const found = notches_beside(blended);
  return !found.empty() && std::ranges::all_of(found, [](notch const& each) { return std::isfinite(each.reach); });
}

void blend_notched_edges(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  std::vector<notch> const notches = notches_beside(blended);
  fix_on_reshaped_copy(body, blended, blend, [&](BODY* copy) {
    for (notch const& each : notches) {
      BODY* const filler = each.along.make_filler(each.place, each.reach);
      place_like(filler, body);
      check_outcome(api_unite(filler, copy));
    }
    // The pieces may belong to several networks.
    for (EDGE* edge : edges_of(copy)) {
      std::optional<track> const own = find_ffblend_attrib(edge) ? std::nullopt : track::of(edge);
      auto const is_along = [&](notch const& each) {
        return own && own->is_same_as(each.along) &&
               each.along.holds(each.with_pieces, each.along.place_of(coedge_mid_pos(edge->coedge())));
      };
      auto const found = std::ranges::find_if(notches, is_along);
      if (found != notches.end()) found->blend->copy()->move(edge);
    }
  });
}

}  // namespace qel
