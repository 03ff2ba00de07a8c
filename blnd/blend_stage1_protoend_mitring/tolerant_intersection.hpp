// A piece of a mitre's capping curve, and how far the edge made from it may be trusted: as an exact edge, as a tolerant
// one with a curve for each coedge, or, when it is shorter than its tolerance allows, only as a tolerant vertex.
#pragma once

#include "kernel/intersect/surface_surface.hpp"

namespace qel {

class tolerant_surf_surf_int {
 public:
  tolerant_surf_surf_int();
  // A vertex.
  tolerant_surf_surf_int(surf_surf_list ssi, QELposition const& point, double tol);
  // The curves, which may be null, run with the intersection.
  tolerant_surf_surf_int(surf_surf_list ssi, std::unique_ptr<curve> first, std::unique_ptr<curve> second, double tol,
                         bool tolerant);
  ~tolerant_surf_surf_int();

  surf_surf_int* get_intersection() const { return intersection_.get(); }
  curve* get_first_curve() const { return first_curve_.get(); }
  curve* get_second_curve() const { return second_curve_.get(); }
  bool tolerant() const { return tolerant_; }
  bool tolerant_vertex() const { return vertex_; }
  double tolerance() const { return tolerance_; }
  QELposition const& tolerant_point() const { return vertex_point_; }

  // Turns a curve shorter than twice the tolerance into a vertex.
  void classify();

 private:
  surf_surf_list intersection_;
  std::unique_ptr<curve> first_curve_;
  std::unique_ptr<curve> second_curve_;
  double tolerance_ = QELresabs;
  bool tolerant_ = false;
  bool vertex_ = false;
  QELposition vertex_point_;
};

}  // namespace qel
