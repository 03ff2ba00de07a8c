/*
 * Prints a blend's surface and its spring curves for debugging, each spring with its entity; a
 * null file prints nothing.
 */
#include "blnd/blend_util_geom/blend_info.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/model/entity.hpp"

namespace qel {

void spring_curve_info::debug(FILE* file) const {
  if (!file) return;
  orvo_fprintf(file, "\nspring_curve_info (");
  debug_pointer(this, file);
  orvo_fprintf(file, ")\n\tspring_curve is ");
  if (spring_curve) {
    spring_curve->debug("\t\t", file);
  } else {
    // The point is printed only when there is no curve, as it then stands for the spring.
    orvo_fprintf(file, "null\n\tspring_point is ");
    spring_point.debug(file);
  }
  // A null entity gets an empty type name, since `%s` must not be given a null pointer.
  orvo_fprintf(file, "\n\ton_entity (%s) is ", on_entity ? on_entity->type_name() : "");
  debug_pointer(on_entity, file);
  debug_newline(file);
}

void blend_info::debug(FILE* file) const {
  if (!file) return;
  orvo_fprintf(file, "\nblend_info (");
  debug_pointer(this, file);
  orvo_fprintf(file, ")\n\tblend_surface is ");
  if (blend_surface) {
    blend_surface->debug("\t\t", file);
  } else {
    orvo_fprintf(file, "null");
  }
  debug_newline(file);
  int index = 0;
  for (spring_curve_info const& spring : spring_list) {
    orvo_fprintf(file, "\n\tspring curve %d is\n\t", index++);
    spring.debug(file);
  }
  debug_newline(file);
}

}  // namespace qel
