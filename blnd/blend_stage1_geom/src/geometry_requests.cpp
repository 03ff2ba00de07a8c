/*
 * Gets the geometry of a face-face blend, either for a stretch between given end sections or for
 * the whole blend. For a stretch, the support face on each side is settled first and the attribute
 * then supplies the geometry. Only a usable result goes on to receive cross pcurves at its ends
 * and approximating curves on its surface.
 */
#include "blnd/blend_stage1_geom/geometry_requests.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/section_queries.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A blend that has an owner prefers the face on which a section that is already part of the sheet lies.
FACE* face_in_use(ATTRIB_FFBLEND* att, blend_side side, segend const* start, segend const* end) {
  // With no owner the attribute's own face is final, and the sections are consulted only if it is
  // null.
  if (!att->owner() && att->side_face(side)) return att->side_face(side);
  // The start section is asked before the end one, so it wins when both yield a face.
  for (segend const* section : {start, end}) {
    FACE* face =
        section && section->side_intercept(side).sheet_coed ? face_from_segend(section, side == left_side) : nullptr;
    if (face) return face;
  }
  return att->side_face(side);
}

void approximate_curves_of(surface const* blend_surface) {
  if (!blend_surface || !QELblnd_use_approx_curves || !surfaces_may_have_approximating_curves()) return;
  auto* definition = spl_sur_of<blend_spl_sur>(*blend_surface);
  // Existing curves are kept, so a second request on the same surface does no work.
  if (!definition || definition->has_approximating_curves()) return;
  definition->make_approximating_curves();
}

}  // namespace

ffblend_geom_ptr make_ffblend_geometry(ATTRIB_FFBLEND* att, bool open_at_start, bool open_at_end, segend* start,
                                       segend* end, opt_ref<double> tolerance) {
  FACE const* left = face_in_use(att, left_side, start, end);
  FACE const* right = face_in_use(att, right_side, start, end);
  QEL_TRACE_ITEMS(blndtop_module_header, 20, "\nmake_ffblend_geom:\n\tleft_face ", left, "\n\tright_face ", right,
                  "\n\t",
                  start ? "start"
                  : end ? ""
                        : "no",
                  " ", end ? "end" : "", " segend given");
  // An owner of another kind sets the error on the attribute and yields null before any geometry
  // is sought.
  if (att->owner() && !is_EDGE(att->owner())) {
    att->set_error_mess(BL_OWNER_NOT_EDGE);
    return nullptr;
  }

  ffblend_geom_ptr geom = att->find_ffblend_geometry(open_at_start, open_at_end, start, end, NULL_REF, tolerance);
  // Null and impossible geometry go back as they are, so a caller has to test for both.
  if (!geom || geom->impossible()) return geom;
  // Both faces must match: a section that shares only one of them gets no cross pcurve.
  auto const lies_on_supports = [&](segend const* section) {
    return section && face_from_segend(section, /*left=*/true) == left &&
           face_from_segend(section, /*left=*/false) == right;
  };
  if (lies_on_supports(start)) make_cross_pcurve(start, geom.get(), false);
  if (lies_on_supports(end)) make_cross_pcurve(end, geom.get(), true);
  approximate_curves_of(geom->blend_surf.get());
  return geom;
}

ffblend_geom_ptr get_ffblend_geometry(ATTRIB_FFBLEND* att) { return att->find_whole_geometry(); }

}  // namespace qel
