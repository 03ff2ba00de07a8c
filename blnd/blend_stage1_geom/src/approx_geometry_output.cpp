/*
 * Saves the B-spline shape of a curve or surface to a numbered file. The overloads for geometry
 * print a message if there is no spline, and otherwise hand its shape to the writers, which wrap
 * it in a temporary edge or face, as only entities are saved here.
 */
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"

#include <string>

#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// A file that cannot be written takes no number.
void write_to_next_file(ENTITY* entity) {
  // A reference into the blend context, so the count carries on from one call to the next, for
  // curves and surfaces alike.
  int& number = blend_context().findgeom.file_no;
  std::string const name = "apxgeom" + std::to_string(number) + ".orx";
  orvo_printf("  Approx geom. output file name is : %s\n", name.c_str());
  if (api_save_entity_list_file(name.c_str(), {entity}).ok()) ++number;
}

}  // namespace

void write_approx_geometry(curve const* cur) {
  if (!cur) {
    orvo_printf("write_approx_geometry: curve is NULL\n");
  } else if (!CUR_is_intcurve(*cur)) {
    orvo_printf("write_approx_geometry: curve is not a spline\n");
  } else {
    // An intcurve without a shape is dropped silently by the writer, whereas a spline surface
    // without one gets a message.
    write_bs3curv_geometry(as<intcurve>(cur)->cur());
  }
}

void write_approx_geometry(surface const* sf) {
  if (!sf) {
    orvo_printf("write_approx_geometry: surface is NULL\n");
  } else if (!SUR_is_spline(*sf)) {
    orvo_printf("write_approx_geometry: surface is not a spline\n");
  } else if (bs3_surf_def const* const shape = as<spline>(sf)->sur()) {
    write_bs3surf_geometry(shape);
  } else {
    orvo_printf("write_approx_geometry: bs3_surface is NULL\n");
  }
}

void write_bs3curv_geometry(bs3_curve_def const* shape) {
  if (!shape) return;
  EDGE* edge = nullptr;
  check_outcome(api_mk_ed_bs3_curve(shape, edge));
  write_to_next_file(edge);
  // The edge was only a carrier for the save.
  check_outcome(api_del_entity(edge));
}

void write_bs3surf_geometry(bs3_surf_def const* shape) {
  if (!shape) return;
  scoped_entity<FACE> const written(new FACE);
  // The surface gets its own copy of the shape, so the caller's stays untouched.
  written->set_geometry(make_surface(spline(std::make_unique<bs3_surf_def>(*shape))));
  write_to_next_file(written.get());
}

}  // namespace qel
