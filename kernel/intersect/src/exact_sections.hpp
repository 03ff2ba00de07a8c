// The pairs of analytic surfaces that meet in lines, ellipses and points, and the records made of those.
#pragma once

#include <memory>
#include <vector>

#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

// A line or an ellipse, running either way. It is limited only where a torus ends; a line runs on through an apex.
struct exact_curve {
  std::unique_ptr<curve> shape;
  bool tangent = false;
};

struct exact_section {
  std::vector<exact_curve> curves;
  std::vector<QELposition> nodes;   // Points of tangency at which the curves are cut.
  std::vector<QELposition> points;  // Isolated ones.
  bool coincident = false;
  // Otherwise the curves are only some of the branches, and the rest must be marched.
  bool complete = true;
};

exact_section find_exact_section(surface const& first, surface const& second, QELbox const& box);

// The records of what enters the box. Their curves are also cut at the terminators of the marched records, and share
// them.
surf_surf_list exact_records(exact_section const& section, surface const& first, surface const& second,
                             QELbox const& box, surf_surf_int const* marched = nullptr);

// Sets the type and relations of a record from its curve at t, and turns a crossing curve to run along N1 x N2.
void relate_record(surf_surf_int& record, double t, bool tangent, surface const& first, surface const& second);

// The relations of a crossing curve that runs along N1 x N2.
void set_crossing_relations(surf_surf_int& record);

surf_surf_list coincidence_record(bool same_sense);

// The ellipse with two conjugate semi-diameters.
std::unique_ptr<curve> ellipse_from_conjugates(QELposition const& centre, QELvector const& a, QELvector const& b);

// Judged at enough points to settle it for an analytic surface.
bool ellipse_lies_on(curve const& whole_ellipse, surface const& on, double tolerance);

}  // namespace qel
