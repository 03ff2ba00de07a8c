// The line in which the two halves of a round meet where its ball turns so tightly that its surface folds.
//
// In a bend, the ball comes to some places between its springs from both sides. They lie in the plane that halves the
// bend, and are the crease. Nearer to the springs, the two halves of the surface meet smoothly in the section there.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

class COEDGE;
class EDGE;

// Where the surface folds, by its v.
struct bend {
  double from, middle, to;
};

// What the ball does about the bend, which may take several surfaces. A section has the v of its own.
struct ball_path {
  double radius;
  QELinterval extent;
  std::function<v_bl_contacts(double t, int level)> section;
};

// Its parameter is the angle about the centre of the ball in the middle, from the way in which the path turns.
class crease_line {
 public:
  crease_line(ball_path path, bend const& at);

  // Tells that the ball rests on a point at one end, all through the bend. The crease is pointed there. The balls at
  // the places given are the last to come to either end.
  void end_on(QELposition const& tip, std::array<double, 2> const& at_tip, std::array<double, 2> const& at_other_end);

  // Up to where the halves meet smoothly, or to the tip.
  QELinterval whole() const { return {-end_angle_, end_angle_}; }
  double angle_of(QELposition const& point) const;
  QELposition point_at(double angle) const;
  bool ends_on_tip(double angle) const { return angle * tip_side_ > 0.0; }

  // Of a part of it. False if the ball does not come to the same places from both sides.
  bool trace(QELinterval const& angles);
  intcurve shape() const;
  // On the surface before the middle, or after it. At a smooth end it runs along the section.
  bs2_curve_ptr image(bool after) const;

 private:
  struct place {
    QELposition point;
    double t[2];  // Those at which the ball touches it.
  };

  std::optional<place> place_at(double angle) const;
  double reach_at(v_bl_contacts const& slice, QELvector const& towards) const;
  std::optional<double> touching_from(double fold, QELvector const& towards) const;

  ball_path path_;
  bend at_;
  QELposition centre_;  // Of the ball in the middle.
  QELunit_vector along_, inwards_;
  double end_angle_ = 0.0;
  double tip_side_ = 0.0;
  QELposition tip_;
  std::array<double, 2> at_tip_{};
  std::array<double, 2> last_;
  std::vector<double> angles_;
  std::vector<QELpar_pos> images_[2];
};

// Where a point of a section lies on the surface.
QELpar_pos on_surface(v_bl_contacts const& slice, QELposition const& point);

// Splits the edge, and answers the part between the ends of a curve.
EDGE* part_along(EDGE* edge, curve const& shape);

using pcurve_on_coedge = std::pair<COEDGE*, pcurve>;
// Gives an edge this shape, and its coedges their parameter curves, which run with the shape.
void lay_on(EDGE* edge, intcurve const& shape, std::vector<pcurve_on_coedge> images);

}  // namespace qel
