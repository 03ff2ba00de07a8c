// Sections that are no arcs of a ball: lines, conics, and chains of lines and arcs.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/jet.hpp"
#include "kernel/blend_surfaces/section_curve.hpp"

namespace qel {

// What sections are drawn from. The directions are unit vectors from the inside towards the contacts.
struct section_frame {
  explicit section_frame(v_bl_contacts const& slice);

  // The meeting point of the two tangents, in the plane of the directions.
  vector_jet apex() const;
  bool pinched() const;

  vector_jet centre;
  vector_jet contacts[2];
  vector_jet towards[2];
};

class section_bezier final : public section_curve {
 public:
  static constexpr int max_degree = 3;

  // These add the control points from left to right.
  void add(vector_jet const& point, real_jet const& weight);
  void add(vector_jet const& point) { add(point, {1.0, 0.0, 0.0}); }

  section_point at(double u) const override;
  double angle() const override;
  ratBez_section bezier() const override;

 private:
  int count_ = 0;
  vector_jet scaled_[max_degree + 1];  // Points times their weights.
  real_jet weights_[max_degree + 1];
};

std::unique_ptr<section_curve const> make_section_line(section_frame const& frame);
// Tangent to both supports. For a ball of two radii the middle weight is that of an arc between the same normals; an
// ellipse has its own. Each thumbweight scales the distance from its contact to the next point of the cubic.
std::unique_ptr<section_curve const> make_section_conic(section_frame const& frame, bool ellipse);
std::unique_ptr<section_curve const> make_thumbweight_section(section_frame const& frame, double left, double right);
// A line between two arcs that leave the contacts along their supports. Null if the radii leave no such section.
std::unique_ptr<section_curve const> make_rounded_chamfer(section_frame const& frame, double left, double right,
                                                          QELvector const& plane_normal);
// The values of u between its pieces.
std::vector<double> rounded_chamfer_joints(double left, double right);

}  // namespace qel
