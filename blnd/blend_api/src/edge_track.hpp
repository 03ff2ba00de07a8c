// The lines and circles along which the faces beside an edge meet, whatever has cut the edge into pieces.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class EDGE;

// The line in which two planes meet, or the circle between a plane and a wall that is turned about its axis.
class edge_track {
 public:
  // From one place to another, in the direction in which places grow. On a circle they are angles.
  struct part {
    double from, to;
  };

  static std::optional<edge_track> of(EDGE const* edge);

  bool is_circle() const { return radius_ > 0.0; }
  bool is_convex() const { return is_convex_; }
  // The centre of a circle, or a point of a line.
  QELposition const& root() const { return root_; }
  bool is_same_as(edge_track const& other) const;

  double place_of(QELposition const& point) const;
  QELvector direction_at(double place) const { return frame_at(place).along; }
  part part_along(EDGE const* edge) const;
  bool holds(part const& part, double place) const;
  double distance_to(QELposition const& point, part const& part) const;
  // How far from the track a point lies in one of the two faces. Negative beyond the track, or on neither of them.
  double depth_in_faces(QELposition const& point) const;

  // What has to be filled in a hole for a blend of this reach to pass, or to be taken off what stands in its way,
  // between these points of the faces' boundaries. Either it is the corner of the two faces, or a layer along each of
  // them: below the faces for a hole, and above them for what stands there.
  BODY* make_patch(part const& gap, std::span<QELposition const> outline, double reach, bool of_hole) const;
  // What a convex circle lacks beyond a wall, on which the chord between these points lies, or a concave one would have
  // to cut out of that. `into_wall` leads from the chord to another place of the wall, and so through a bent one.
  BODY* make_segment(QELposition const& from, QELposition const& to, QELvector const& into_wall) const;
  // All that lies round such a gap within reach, and a little more; along the track, only so far beside it.
  BODY* make_surroundings(part const& gap, std::span<QELposition const> outline, double reach, double beside) const;

 private:
  // At the middle of a gap.
  struct frame {
    QELposition origin;
    QELvector along;
    std::array<QELvector, 2> into, normals;
  };
  struct range {
    double from, to;
  };
  struct box {
    QELvector first, second;
    range by_first, by_second;
  };

  frame frame_at(double place) const;
  range range_of(std::span<QELposition const> outline, frame const& here, double margin) const;
  double sag_over(range const& along) const;
  double inwards_from_rim(double wanted) const;
  BODY* fill(frame const& here, range const& along, box const& across) const;
  void fit_to_wall(BODY* patch, double height, bool below) const;

  QELposition root_;
  QELunit_vector zero_;  // along the line, or from the centre to the middle of the first piece
  double radius_ = 0.0;
  bool is_convex_ = true;
  std::array<QELunit_vector, 2> into_, normals_;  // of the faces; the first is a plane
};

}  // namespace qel
