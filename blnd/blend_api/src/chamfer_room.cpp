#include "blnd/blend_api/src/chamfer_room.hpp"

#include <algorithm>
#include <array>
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
  }

  // How far along the edge the chamfer reaches, at a distance from it on the face.
  double reach(double distance) const { return std::max(0.0, (width + distance * cosine) / sine); }
  // The same where it slants over the edge's own chamfer, on the other face.
  double slanting_reach(double distance) const { return (width + distance) / sine; }

  EDGE const* edge;
  double width;
  double sine, cosine;  // Of the face's angle between the two edges.
};

// What the chamfers across its ends take of an edge, on either face and in the middle of its own chamfer.
class taken_length {
 public:
  explicit taken_length(EDGE const* edge) : edge_(edge), own_(width_of_chamfer(edge)) {}

  void add_end(bool at_end, bool comes_second) {
    COEDGE const* const coedge = edge_->coedge();
    bool const forward = coedge->sense() == FORWARD;
    std::array<crossing, 2> const across{crossing(coedge, at_end == forward),
                                         crossing(coedge->partner(), at_end != forward)};
    std::array<bool, 2> cut{};
    std::array<double, 2> taken{};
    for (int side : {0, 1}) {
      if (across[side].width == 0.0) continue;
      taken[side] = across[side].reach(own_);
      cut[side] = comes_second && blend_edge_convexity(across[side].edge) != blend_edge_convexity(edge_);
    }
    for (int side : {0, 1}) {
      if (cut[1 - side] && !cut[side]) taken[side] = std::max(taken[side], across[1 - side].slanting_reach(own_));
      on_face_[side] += taken[side];
    }
    // Between two slants there is a notch.
    in_middle_ += (taken[0] + taken[1] + (cut[0] && cut[1] ? own_ : 0.0)) / 2.0;
  }

  double most() const { return std::max({on_face_[0], on_face_[1], in_middle_}); }

 private:
  EDGE const* edge_;
  double own_;
  std::array<double, 2> on_face_{};
  double in_middle_ = 0.0;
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
    if (taken.most() > 0.0) least = std::min(least, edge->length() / taken.most());
  }
  return least;
}

}  // namespace qel
