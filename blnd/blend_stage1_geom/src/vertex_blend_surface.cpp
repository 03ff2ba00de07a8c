/*
 * Finds a surface to fill a vertex blend once its boundary curves exist. Exact analytic surfaces
 * are tried first, then a rolling-ball fit, and last a spline patch spanning the boundary. The
 * counts of sections and of spring curves decide which analytic forms are worth trying, so the
 * boundary step must run before the surface step. The result is stored in the geometry passed in,
 * which is handed back even when no surface was found; only a failed rolling-ball fit gives null.
 */
#include "blnd/blend_stage1_geom/src/vertex_blend_surface.hpp"

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/src/analytic_vertex_fits.hpp"
#include "blnd/blend_stage1_geom/src/rolling_ball_vertex_fit.hpp"
#include "blnd/blend_stage1_geom/src/vertex_boundary_curves.hpp"
#include "blnd/blend_stage1_geom/src/vertex_patch.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/record_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

debug_break const vertex_blend_break("Vertex Blend Surface", "Blend");

// The first form that fits wins. Three sections without springs try plane, cone (only at a univex
// vertex), sphere and torus. Three sections with one spring try a cone at a vertex that is not
// univex, then a torus. Four sections with one spring make five sides and try nothing.
std::unique_ptr<surface> analytic_fit(vsegend const* chain, VERTEX* vertex, int sections, int springs) {
  std::unique_ptr<surface> fitted;
  if (sections == 3 && springs == 0) fitted = plane_fits(chain);
  if (fitted) return fitted;

  bool const univex = vertex_univex(vertex);
  bool const may_be_cone = sections == 3 ? springs == (univex ? 0 : 1) : sections == 4 && springs == 0;
  if (may_be_cone) fitted = cone_fits(chain);
  if (!fitted && sections >= 2 && springs == 0) fitted = sphere_fits(chain, vertex);
  if (!fitted && sections >= 2 && springs <= 1 && sections + springs <= 4) fitted = torus_fits(chain);
  return fitted;
}

// Draws 21 lines in each direction, each through 21 points. Indexing with 1 - running relies on
// the two direction constants being 0 and 1.
void draw_parameter_lines(surface const& sf, RenderingObject& drawing) {
  constexpr int divisions = 20;
  drawing.set_color(color_of_index(RED));
  for (int running : {u_direction, v_direction}) {
    for (int line = 0; line <= divisions; ++line) {
      std::vector<QELposition> points;
      for (int step = 0; step <= divisions; ++step) {
        QELpar_pos uv;
        uv[running] = sf.range(running).interpolate(static_cast<double>(step) / divisions);
        uv[1 - running] = sf.range(1 - running).interpolate(static_cast<double>(line) / divisions);
        points.push_back(sf.eval_position(uv));
      }
      drawing.draw_polyline(points);
    }
  }
}

// With the option off, or when the patch cannot be made, blend_surf stays null and the caller
// still returns the geometry.
void make_patch(ATTRIB_VBLEND const& att, vblend_geom& geom) {
  QEL_TRACE(blend1_module_header, 30, "\n\tBefore call to vertex_surface_fits");
  if (v_blend_opt.on()) geom.blend_surf = make_vertex_spline_surface(geom.vseg_chain.get(), att.bulge());
  if (!geom.blend_surf) return;
  show_at_break(vertex_blend_break, [&](RenderingObject* drawing) {
    if (drawing) draw_parameter_lines(*geom.blend_surf, *drawing);
  });
}

}  // namespace

// Springs are counted as sections less coincident ones: four sections of which one has a spring
// curve give n_coinc 3 and one spring.
vblend_geom_ptr make_vbl_surface(ATTRIB_VBLEND* att, vblend_geom* geom, COEDGE* rbvbl_spr_coed, COEDGE* sheet_coed,
                                 ENTITY_LIST const& list) {
  int n_segs = 0, n_coinc = 0;
  vsegend* replaceable = nullptr;
  for (vsegend& section : records_of(geom->vseg_chain)) {
    ++n_segs;
    n_coinc += !section.spring_cur;
    // If several sections carry a removable cross curve, the last in the chain is the one used.
    if (section.rem_cross_cur) replaceable = &section;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmake_bl_surface called:", "\n\tn_segs ", n_segs, " n_coinc ", n_coinc,
                  " bulge ", att->bulge(), " ", continuity_map.string(att->continuity()), "\n\trbvbl_spr_coed ",
                  rbvbl_spr_coed, "\n\tsheet_coed ", sheet_coed, "\n\trem cross curve in vseg ", replaceable,
                  "\n\tvsegends are", [&](FILE* file) {
                    for (vsegend const& section : records_of(geom->vseg_chain)) section.debug(file);
                  });

  geom->blend_surf = analytic_fit(geom->vseg_chain.get(), entity_cast<VERTEX>(att->owner()), n_segs, n_segs - n_coinc);
  if (!geom->blend_surf) {
    // The cross curve is taken out so that the rolling-ball fit sees its section without one. It
    // goes back unless the fit made a surface, because the patch step reads the cross curves of
    // the chain; after a successful fit the old curve is destroyed with this scope.
    std::unique_ptr<curve> aside = replaceable ? std::move(replaceable->cross_cur) : nullptr;
    vertex_fit const rolled = rolling_ball_fits(att, geom, rbvbl_spr_coed, sheet_coed, list, n_segs, n_coinc);
    if (replaceable && rolled != vertex_fit::made) replaceable->cross_cur = std::move(aside);
    // A failed fit ends the attempt with null, whereas not_made means that the fit did not apply
    // and the patch may still be tried.
    if (rolled == vertex_fit::failed) {
      QEL_TRACE(blend1_module_header, 30, "\nFailed to make a possible rolling-ball vertex blend");
      return nullptr;
    }
    if (rolled == vertex_fit::not_made) make_patch(*att, *geom);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nmake_bl_vertex_surface ending: surface is", or_null(geom->blend_surf));
  return geom;
}

vblend_geom_ptr ATTRIB_VBLEND::find_vblend_curves(vblend_geom* geom) { return make_vbl_curves(this, geom); }

vblend_geom_ptr ATTRIB_VBLEND::find_vblend_surface(vblend_geom* geom, COEDGE* first, COEDGE* second,
                                                   ENTITY_LIST const& entities) {
  return make_vbl_surface(this, geom, first, second, entities);
}

// Curves come first, since the surface step counts the springs they add to the chain. A null
// answer from the curves skips the surface.
vblend_geom_ptr ATTRIB_VBLEND::find_vblend_geometry(vblend_geom* geom, COEDGE* first, COEDGE* second,
                                                    ENTITY_LIST const& entities) {
  vblend_geom_ptr found = find_vblend_curves(geom);
  if (found) found = find_vblend_surface(found.get(), first, second, entities);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nboundary and surface for vblend: ", or_null(found));
  return found;
}

}  // namespace qel
