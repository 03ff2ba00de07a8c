// Where two surfaces meet.
//
// Analytic surfaces give a `straight` or an `ellipse` wherever the answer is one. Other crossings are exact
// `intcurve`s; other curves of tangency are lines, ellipses or B-splines within tolerance. Every crossing runs along N1
// x N2. Closed forms come whole, reaching beyond the box, unless they pass through a point where the surfaces are
// tangent or singular: branches are cut there, limited, and share a terminator. Marched curves end a little outside the
// box.
#pragma once

#include <array>
#include <cstdio>
#include <memory>
#include <span>
#include <vector>

#include "kernel/base/use_count.hpp"
#include "kernel/base/values.hpp"
#include "kernel/intersect/record_list.hpp"

namespace qel {

class cone;
class curve;
class pcurve;
class surface;

enum surf_int_type {
  int_normal = 0,
  int_tangent = 1,      // The surfaces touch, with their normals the same way or opposed.
  int_antitangent = 2,  // For callers that tell the two apart; the intersectors do not.
  int_coincident = 3    // One record, without a curve.
};

// "Outside" is the side the other surface's normal points to. The last two are for coincident surfaces.
enum surf_surf_rel { surf_unknown = 0, surf_inside = 1, surf_outside = 2, surf_symmetric = 3, surf_antisymmetric = 4 };

// A point where branches end. Those that meet there share the object.
class surf_surf_term : public use_counted {
 public:
  explicit surf_surf_term(QELposition const& position) : term_pos(position) {}

  QELposition term_pos;
};

using surf_surf_term_ptr = use_handle<surf_surf_term>;

class surf_surf_int : public linked_record<surf_surf_int> {
 public:
  // The end parameters are left 0 and the relations unknown.
  explicit surf_surf_int(std::unique_ptr<curve> path, std::unique_ptr<surf_surf_int> rest = nullptr,
                         surf_surf_term_ptr start = nullptr, surf_surf_term_ptr end = nullptr);
  // An isolated point: no curve, and one terminator for both ends.
  explicit surf_surf_int(QELposition const& point, std::unique_ptr<surf_surf_int> rest = nullptr);
  // Copies the geometry and shares the terminators.
  surf_surf_int(surf_surf_int const& other);
  surf_surf_int& operator=(surf_surf_int const&) = delete;
  ~surf_surf_int();

  // Makes the curve run the other way, with all that depends on its direction.
  void reverse();
  // Exchanges the roles of the two surfaces.
  void transpose();
  // The range between the terminators; the curve's own range stands in for a missing one.
  QELinterval param_range() const;
  void debug(FILE* file) const;

  std::unique_ptr<curve> cur;
  // The curve's images on the first and the second surface, with its parameter. Null for closed-form curves.
  std::unique_ptr<pcurve> pcur1;
  std::unique_ptr<pcurve> pcur2;

  surf_surf_term_ptr start_term;
  surf_surf_term_ptr end_term;
  double start_param = 0.0;
  double end_param = 0.0;
  std::vector<double> split_param;

  surf_int_type int_type = int_normal;
  // Entry i says where the part of surface i to that side of the curve (seen against its own normal) lies relative to
  // the other surface. So `left_surf_rel[0]` is `surf_inside` exactly when a crossing curve runs along N1 x N2.
  std::array<surf_surf_rel, 2> left_surf_rel{};
  std::array<surf_surf_rel, 2> right_surf_rel{};

  // A surface through the curve that cuts both transversally, which a maker of tangent records may supply; and where
  // the left part of each surface lies relative to it.
  std::unique_ptr<surface> aux_surf;
  std::array<surf_surf_rel, 2> aux_left_rel{};
};

using surf_surf_list = std::unique_ptr<surf_surf_int>;

// Every branch that enters the box. The surfaces come in the sense, and in the space, in which they are wanted.
surf_surf_list int_surf_surf(surface const& first, surface const& second, QELbox const& box = QELbox::everywhere());

enum help_point_type { help_plain = 0, help_entry = 1, help_exit = 2, help_terminator = 3 };

// A point known to be on the intersection; a terminator is one where the surfaces are tangent.
struct help_point {
  QELposition position;
  QELpar_pos uv1;
  QELpar_pos uv2;
  help_point_type type = help_plain;
  bool on_boundary = false;
};

// The same, told of some points beforehand. Branches end exactly at the terminators given.
surf_surf_list d3_sf_sf_int(surface const& first, surface const& second, QELbox const& box, double fit_tolerance,
                            std::span<help_point const> help = {});

}  // namespace qel
