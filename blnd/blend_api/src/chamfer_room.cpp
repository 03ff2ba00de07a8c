#include "blnd/blend_api/src/chamfer_room.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

double width_of_chamfer(EDGE const* edge) {
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  return blend ? blend->lateral_size(edge->coedge()) : 0.0;
}

// A chamfer across one end of an edge, where it lies on one face of that.
struct crossing {
  crossing(COEDGE const* coedge, bool at_end) {
    COEDGE const* const arriving = at_end ? coedge : coedge->previous();
    COEDGE const* const leaving = at_end ? coedge->next() : coedge;
    edge = (at_end ? leaving : arriving)->edge();
    QELunit_vector const in = coedge_end_dir(arriving), out = coedge_start_dir(leaving);
    sine = coedge_start_norm(leaving) % (in * out);
    cosine = -(in % out);
    // Edges that run on, or turn away from the face, take nothing.
    width = sine > QELresnor ? width_of_chamfer(edge) : 0.0;
    COEDGE const* const beyond = (at_end ? leaving : arriving)->partner();
    if (width > 0.0 && beyond) {
      beyond_edge = at_end ? coedge_end_norm(beyond) * coedge_end_dir(beyond)
                           : coedge_start_norm(beyond) * coedge_start_dir(beyond);
    }
  }

  // How far along the edge the chamfer reaches, at a distance from it on the face.
  double reach(double distance) const { return std::max(0.0, (width + distance * cosine) / sine); }
  // The same where it slants over the edge's own chamfer, on the other face.
  double slanting_reach(double distance) const { return (width + distance) / sine; }

  EDGE const* edge;
  double width;
  double sine, cosine;    // Of the face's angle between the two edges.
  QELvector beyond_edge;  // From there into its other face.
};

// How many times as wide a chamfer and the one that slants over it, on a face into which their edge bends, could be
// until the slant passes by the chamfer's far side, and no longer ends it.
double widest_on_bend(COEDGE const* coedge, bool at_end, double own, crossing const& slanting) {
  QELunit_vector const along = at_end ? coedge_end_dir(coedge) : coedge_start_dir(coedge);
  QELvector const curvature = at_end ? coedge_end_curv(coedge) : coedge_start_curv(coedge);
  QELvector const into_face = (at_end ? coedge_end_norm(coedge) : coedge_start_norm(coedge)) * along;
  double const radius = 1.0 / std::max(curvature.len(), QELresabs);
  if (own == 0.0 || curvature % into_face * radius < QELresnor) return std::numeric_limits<double>::infinity();

  QELvector const to_centre = curvature * (radius * radius), away = (at_end ? -radius : radius) * along;
  auto const passes_by = [&](double times) {
    double const turn = times * slanting.width / slanting.sine / radius;
    QELvector const on_edge = std::sin(turn) * away + (1.0 - std::cos(turn)) * to_centre;
    QELvector const beyond = times * slanting.width * slanting.beyond_edge;
    QELvector const slant = on_edge - beyond;
    return (slant * (to_centre - beyond)).len() > (radius - times * own) * slant.len();
  };
  double low = 0.0, high = radius / own;
  for (int halvings = 0; halvings < 20; ++halvings) {
    double const middle = 0.5 * (low + high);
    (passes_by(middle) ? high : low) = middle;
  }
  return low;
}

// What the chamfers across its ends take of an edge, on either face and in the middle of its own chamfer.
class taken_length {
 public:
  explicit taken_length(EDGE const* edge) : edge_(edge), own_(width_of_chamfer(edge)) {}

  void add_end(bool at_end, bool comes_second) {
    COEDGE const* const coedge = edge_->coedge();
    bool const forward = coedge->sense() == FORWARD;
    std::array<COEDGE const*, 2> const own{coedge, coedge->partner()};
    std::array<bool, 2> const ends_there{at_end == forward, at_end != forward};
    std::array<crossing, 2> const across{crossing(own[0], ends_there[0]), crossing(own[1], ends_there[1])};
    std::array<bool, 2> cut{};
    std::array<double, 2> taken{};
    for (int side : {0, 1}) {
      if (across[side].width == 0.0) continue;
      taken[side] = across[side].reach(own_);
      cut[side] = comes_second && blend_edge_convexity(across[side].edge) != blend_edge_convexity(edge_);
    }
    for (int side : {0, 1}) {
      if (cut[1 - side] && !cut[side]) {
        taken[side] = std::max(taken[side], across[1 - side].slanting_reach(own_));
        widest_ = std::min(widest_, widest_on_bend(own[side], ends_there[side], own_, across[1 - side]));
      }
      on_face_[side] += taken[side];
    }
    // Between two slants there is a notch.
    in_middle_ += (taken[0] + taken[1] + (cut[0] && cut[1] ? own_ : 0.0)) / 2.0;
  }

  // How many times as wide all chamfers could be.
  double room() const {
    double const most = std::max({on_face_[0], on_face_[1], in_middle_});
    return most > 0.0 ? std::min(widest_, edge_->length() / most) : widest_;
  }

 private:
  EDGE const* edge_;
  double own_;
  std::array<double, 2> on_face_{};
  double in_middle_ = 0.0;
  double widest_ = std::numeric_limits<double>::infinity();
};

}  // namespace

double room_for_chamfers(ENTITY_LIST const& blended, bool convex_first) {
  double least = std::numeric_limits<double>::infinity();
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || !edge->coedge()->partner()) continue;
    taken_length taken(edge);
    bool const comes_second = (blend_edge_convexity(edge) == convex_edge_class) != convex_first;
    for (bool const at_end : {false, true}) taken.add_end(at_end, comes_second);
    least = std::min(least, taken.room());
  }
  return least;
}

}  // namespace qel
