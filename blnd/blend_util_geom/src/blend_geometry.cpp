/*
 * Sets up, marks and prints the geometry that the pieces of a blend hold: for an edge blend a
 * surface with its spine and two springs, for a vertex blend a surface with a chain of section
 * ends. Edge geometry can be marked impossible, and the mark is kept in the kinds of its three
 * curves, not in a flag of its own.
 */
#include "blnd/blend_util_geom/blend_geometry.hpp"

#include <utility>

#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// Replaces the whole record, so nothing of an earlier crossing remains; without face parameters
// `uv` goes back to its default.
void cc_x_info::set_cc_x_info(QELposition const& point, QELparameter own, QELparameter neighbours,
                              opt_ref<QELpar_pos const> face_pars) {
  *this = {cc_x_set, point, face_pars.value_or(QELpar_pos()), own, neighbours};
}

void cc_x_info::debug(FILE* file) const {
  if (cc_x_state == cc_x_set) {
    debug_items(file, "\tcc_x_pos ", cc_x_pos, "\n\t\tuv ", uv, "\n\t\tx_param ", x_param, " cc_param ", cc_param);
  } else {
    debug_items(file, cc_x_state == cc_x_empty ? "cc_x_info is empty" : "cc_x_info not set");
  }
}

ffblend_geom::ffblend_geom() = default;

// The surface is copied and stays the caller's, while the three curves are taken by value and
// moved in.
ffblend_geom::ffblend_geom(point_cur left, point_cur right, point_cur spine_curve, surface const* sf)
    : blend_surf(copy_surf(sf)),
      spine(std::move(spine_curve)),
      left_spring(std::move(left)),
      right_spring(std::move(right)) {}

ffblend_geom::~ffblend_geom() = default;

// Changes only the kinds. The curves stay stored, but `cur()` raises an error from then on.
void ffblend_geom::declare_impossible() {
  for (point_cur* part : {&spine, &left_spring, &right_spring}) part->declare_impossible();
}

// One marked part is enough, though `declare_impossible` marks all three.
bool ffblend_geom::impossible() const {
  return spine.kind() == pc_impossible || left_spring.kind() == pc_impossible || right_spring.kind() == pc_impossible;
}

void ffblend_geom::debug(FILE* file) const {
  debug_items(file, "\nstart ffblend_geom: (uc ", use_count(), ") at ", this, "\n\tstart ", start_cc_x, "\n\tend ",
              end_cc_x, " &&&&");
  debug_items(file, "\n  spine is ", spine, "\n  right_spring is ", right_spring, "\n  left_spring is ", left_spring,
              "\n  blend_surf is ", or_null(blend_surf), "\nend ffblend_geom &&&&");
}

vblend_geom::vblend_geom() = default;

vblend_geom::vblend_geom(std::unique_ptr<surface> sf, std::unique_ptr<vsegend> chain)
    : blend_surf(std::move(sf)), vseg_chain(std::move(chain)) {}

vblend_geom::~vblend_geom() = default;

void vblend_geom::debug(FILE* file) const {
  debug_items(file, "\nvblend_geom: (uc ", use_count(), ") at ", this, "\n\tblend_surf is ", or_null(blend_surf),
              "\n\tvseg_chain is", vseg_chain ? "\n" : " null");
  for (vsegend const* end = vseg_chain.get(); end; end = end->next.get()) end->debug(file);
}

}  // namespace qel
