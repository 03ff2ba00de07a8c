// Functions of the blend parameter that vanish where a blend resting on an edge or a vertex changes its contact there.
#pragma once

#include <memory>

#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/numerics/function.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

class COEDGE;
class blend_spl_sur;
class pcurve;
class surface;

class CHANGE_POINT_FVAL : public CURVE_FVAL {
 public:
  using CURVE_FVAL::CURVE_FVAL;
  std::unique_ptr<FVAL> copy() const override { return std::make_unique<CHANGE_POINT_FVAL>(*this); }

  bool stationary = false;  // The contact does not move along the edge.
  bool tangent = false;     // The blend touches the face, and does not merely meet it.
};

// For an edge and one face beside it: zero where the face's normal lies in the plane of the contact and the spine. Only
// the roots whose record is `tangent` are change points.
class CHANGE_POINT_FUNCTION : public CURVE_FUNCTION {
 public:
  // The edge is on the given side of the blend surface. The pcurve, which may be null, is that of the edge on the face.
  CHANGE_POINT_FUNCTION(blend_spl_sur const& blend_surface, surface const& beside, pcurve const* edge_on_face,
                        bool on_right);
  ~CHANGE_POINT_FUNCTION() override;

  CHANGE_POINT_FVAL const& curve_fval(CVEC const& point) override;

 private:
  struct face_normal;
  bool find_normal(QELposition const& contact, QELvector const (&motion)[2], face_normal& found) const;

  blend_spl_sur const& blend_;
  std::unique_ptr<BOUNDED_SURFACE> beside_;
  pcurve const* edge_on_face_;
  blend_side side_;
  CHANGE_POINT_FVAL value_;
};

// Where the centre of a ball that rests on a vertex lies when it comes to touch what leaves that with the coedge, too:
// in a plane whose normal points on. At the tip of a cone, that is the whole face.
plane plane_of_departure(COEDGE const* leaving, double radius);

// For a vertex and one coedge that leaves it: the height of the spine above the plane of departure.
class VTX_CHANGE_POINT_FUNCTION : public CURVE_FUNCTION {
 public:
  VTX_CHANGE_POINT_FUNCTION(blend_spl_sur const& blend_surface, COEDGE const* leaving, double radius);

  CURVE_FVAL const& curve_fval(CVEC const& point) override;

 private:
  blend_spl_sur const& blend_;
  plane departure_;
  CURVE_FVAL value_;
};

}  // namespace qel
