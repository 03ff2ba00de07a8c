/*
 * Builds, destroys and dumps one record of a vertex blend's boundary. The filling constructor
 * duplicates the geometry handed to it, so the record never shares curves or surfaces with its
 * caller. Records form a chain through their owning links, but the dump looks at a single one.
 */
#include "blnd/blend_util_geom/vertex_section_ends.hpp"

#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

vsegend::vsegend() = default;

// An argument left out reaches its copy function as a null pointer. The new record is unlinked,
// with cross_bl_pcur and spring_bl_pcur null and rem_cross_cur false; whoever needs these sets
// them afterwards.
vsegend::vsegend(QELposition const& start, QELposition const& end, QELunit_vector const& start_direction,
                 QELunit_vector const& end_direction, opt_ref<curve const> cross, opt_ref<curve const> spring,
                 opt_ref<pcurve const> cross_pcurve, opt_ref<surface const> cross_surface,
                 opt_ref<surface const> cross_aux, bl_continuity across, opt_ref<pcurve const> spring_pcurve,
                 opt_ref<surface const> spring_surface, opt_ref<surface const> spring_aux)
    : start_pos(start),
      end_pos(end),
      start_dir(start_direction),
      end_dir(end_direction),
      cross_cur(copy_curve(cross.get())),
      spring_cur(copy_curve(spring.get())),
      cross_other_pcur(copy_pcurve(cross_pcurve.get())),
      cross_other_surf(copy_surf(cross_surface.get())),
      cross_aux_surf(copy_surf(cross_aux.get())),
      continuity(across),
      spring_other_pcur(copy_pcurve(spring_pcurve.get())),
      spring_other_surf(copy_surf(spring_surface.get())),
      spring_aux_surf(copy_surf(spring_aux.get())) {}

// Defined here because destroying the owning pointers needs the complete geometry classes, which
// the header only forward-declares. Deleting a record also deletes all those behind it, one nested
// destructor call each.
vsegend::~vsegend() = default;

// Does not follow next, so dumping a whole boundary takes a call for each record.
void vsegend::debug(FILE* file) const {
  debug_items(file, "\nvsegend: ", this, "\n\tstart_pos: ", start_pos, "\n\tend_pos: ", end_pos,
              "\n\tstart_dir: ", start_dir, "\n\tend_dir: ", end_dir, "\n\tcross_cur: ", or_null(cross_cur),
              "\n\tspring_cur: ", or_null(spring_cur));
  debug_items(file, "\n\tcross_other_pcur: ", or_null(cross_other_pcur),
              "\n\tcross_other_surf: ", or_null(cross_other_surf), "\n\tcross_bl_pcur: ", or_null(cross_bl_pcur),
              "\n\tcross_aux_surf: ", or_null(cross_aux_surf));
  debug_items(file, "\n\tspring_other_pcur: ", or_null(spring_other_pcur),
              "\n\tspring_other_surf: ", or_null(spring_other_surf), "\n\tspring_bl_pcur: ", or_null(spring_bl_pcur),
              "\n\tspring_aux_surf: ", or_null(spring_aux_surf), "\n\trem_cross_cur ", rem_cross_cur);
}

}  // namespace qel
