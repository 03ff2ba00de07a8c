// Fitting several curves at once, on one parametrisation, through points that a subclass can make exact.
#pragma once

#include <memory>
#include <vector>

#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

// One point of a fit.
struct point_data {
  struct on_curve {
    QELposition position;
    QELunit_vector tangent;
    double tangent_length = 1.0;  // Only its ratio to the first curve's matters.
  };
  struct on_surface {
    QELpar_pos uv;
    QELpar_vec direction;  // Only its direction matters.
  };

  std::vector<on_curve> curves;
  std::vector<on_surface> surfaces;
};

// The first curve sets the parameter, which is close to its arc length. The surfaces carry the last curves: with three
// curves and two surfaces, curve 1 lies on surface 0 and curve 2 on surface 1.
class curve_interp {
 public:
  // A negative count makes the fit periodic; the last point may then repeat the first, or not.
  curve_interp(int point_count, double fitol, int curve_count, int surface_count);
  virtual ~curve_interp();

  // Moves an estimated point onto the true curves; `tol` is the move below which it has converged.
  virtual void true_point(double tol, point_data& point) const;
  // Adds points until every curve is within the tolerance. Spans outside the region are left as they are.
  virtual void fit(opt_ref<QELbox const> region = NULL_REF);
  // What intcurve's constructor takes after the fit. If it is null, that uses the first fitted curve as it is.
  virtual use_handle<int_cur> make_int_cur() { return nullptr; }

  // Copies of the results.
  bs3_curve_ptr obj_bs(int curve_index) const;
  double obj_fitol(int curve_index) const;
  bs2_curve_ptr par_bs(int surface_index) const;  // Null if no parameters were given on that surface.

 protected:
  // The arrays, one entry for each point, are read at once. The parameters and their derivatives may be null. The
  // surface must outlive the fit.
  void set_curve_data(int curve_index, QELposition const* positions, QELvector const* tangents);
  void set_surface_data(int surface_index, surface const& on, QELpar_pos const* uvs, QELpar_vec const* derivatives);

 private:
  class fitter;

  std::vector<point_data> points_;
  bool periodic_;
  double fitol_;
  std::vector<surface const*> surfaces_;
  std::vector<bool> has_parameters_;
  std::vector<bs3_curve_ptr> curves_;
  std::vector<double> achieved_;
  std::vector<bs2_curve_ptr> pcurs_;
};

// Gives the exact image of a stretch of a pcurve, with its parametrisation. Nothing needs fitting.
class par_int_interp final : public curve_interp {
 public:
  par_int_interp(pcurve const& path, QELinterval const& range);

  void fit(opt_ref<QELbox const> = NULL_REF) override {}
  use_handle<int_cur> make_int_cur() override;

 private:
  pcurve path_;
};

// Gives the exact projection of a stretch of a curve, parameter for parameter, with the target as its first surface. It
// is periodic if the stretch is a whole period. The guess for the first foot chooses the branch.
class proj_int_interp final : public curve_interp {
 public:
  proj_int_interp(curve const& projected, QELinterval const& range, surface const& target,
                  opt_ref<QELpar_pos const> start_guess = NULL_REF);

  void fit(opt_ref<QELbox const> = NULL_REF) override {}
  use_handle<int_cur> make_int_cur() override { return projection_; }

 private:
  use_handle<int_cur> projection_;
};

}  // namespace qel
