#include "blnd/blend_stage1_geom_entent/src/centre_surfaces.hpp"

#include "blnd/blend_stage1_support/support_edge.hpp"
#include "kernel/blend_surfaces/pipe_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

centre_surfaces::centre_surface::centre_surface(ball_problem const& problem, ball_support const& support)
    : edge(support.edge) {
  if (support.face) {
    shape = support.face->copy_surf();
    offset = problem.height;
  } else if (support.edge) {
    std::unique_ptr<curve> path = support.edge->make_copy();
    bl_limit_support_edge_geom(*path, static_cast<support_edge*>(support.record)->edge()->param_range());
    off_cur_spine_param along;
    shape = offset_curve_into_surface(path.get(), problem.radius, along);
  } else {
    shape = std::make_unique<sphere>(support.vertex, problem.radius);
  }
  if (!shape) problem.fail_geometry();
  bounded = BSF_make_bounded_surface(shape.get(), problem.region);
}

QELpar_pos centre_surfaces::centre_surface::nearest(QELposition const& centre) const {
  if (!edge || !shape->parametric()) return shape->param(centre);
  // Without a guess, a tube is searched all along for its foot.
  return shape->param(centre, QELpar_pos(0.5, edge->foot_param(centre)));
}

centre_surfaces::centre_surfaces(ball_problem const& problem)
    : first_(problem, problem.supports[0]),
      second_(problem, problem.supports[1]),
      crossing_(first_.bounded.get(), second_.bounded.get(), problem.region, -1.0, QELresabs, first_.offset,
                second_.offset) {}

bool centre_surfaces::settle(QELposition& centre) {
  SSI_FVAL& value = crossing_.fval();
  value.overwrite_svecs(first_.nearest(centre), second_.nearest(centre));
  if (!value.evaluated() || !crossing_.nearpoint(value)) return false;
  centre = value.P();
  return !crossing_.bsf(0)->out_of_bounds(value.svec(0), QELresabs) &&
         !crossing_.bsf(1)->out_of_bounds(value.svec(1), QELresabs);
}

surf_surf_list centre_surfaces::trace() {
  crossing_.add_help_point(crossing_.fval());
  surf_surf_list found = crossing_.intersect();
  if (found && (found->next || !found->cur)) return nullptr;
  return found;
}

}  // namespace qel
