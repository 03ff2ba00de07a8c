/*
 * Works out a constant chamfer's geometry by hanging a variable blend with the same end data on
 * the same edge and asking that blend instead. Faces and defining plane are read from the chamfer
 * while it is still attached, then written to the substitute. A guard object takes the chamfer off
 * the edge and puts it back when the function returns. A null result stands for no chamfer, no
 * substitute or no possible geometry.
 */
#include "blnd/blend_stage1_geom/src/parametric_chamfer.hpp"

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Takes a chamfer off its edge for a while, and any variable blend that has been put there instead with it.
class replaced_chamfer {
 public:
  // The owner is stored before unhook(), because the destructor needs it to put the chamfer back.
  explicit replaced_chamfer(ATTRIB_CONST_CHAMFER* chamfer) : chamfer_(chamfer), edge_(chamfer->owner()) {
    chamfer->unhook();
  }
  replaced_chamfer(replaced_chamfer const&) = delete;
  replaced_chamfer& operator=(replaced_chamfer const&) = delete;
  ~replaced_chamfer() {
    clean_up_model([&] {
      // The substitute is looked up afresh, so it is lost even if the caller gave up early, and it
      // goes before the chamfer returns.
      if (ATTRIB_VAR_BLEND* const variable = substitute()) variable->lose();
      chamfer_->move(edge_);
    });
  }

  // The same chamfer as a variable blend, or null.
  ATTRIB_VAR_BLEND* make_substitute() const {
    ffblend_end const &start = chamfer_->end_data(at_start), &end = chamfer_->end_data(at_end);
    ENTITY_LIST edges;
    edges.add(edge_);
    tvk_set_const_chamfer_callback(edges, chamfer_->left_range(), chamfer_->right_range(), start.setback, end.setback,
                                   start.setback_diff, end.setback_diff, start.setback_diff_set, end.setback_diff_set,
                                   start.stop_angle, end.stop_angle);
    return substitute();
  }

 private:
  ATTRIB_VAR_BLEND* substitute() const { return find_var_ffblend_attrib(edge_); }

  ATTRIB_CONST_CHAMFER* chamfer_;
  ENTITY* edge_;
};

}  // namespace

ffblend_geom_ptr find_parametric_chamfer_geometry(ATTRIB_CONST_CHAMFER* chamfer, bool open_at_start, bool open_at_end,
                                                  segend* start, segend* end, opt_ref<QELbox const> region) {
  if (!chamfer) return nullptr;
  FACE *const left = chamfer->left_face(), *const right = chamfer->right_face();
  plane const across = chamfer->def_plane();
  replaced_chamfer const replaced(chamfer);
  ATTRIB_VAR_BLEND* const variable = replaced.make_substitute();
  if (!variable) return nullptr;
  variable->set_left_face(left);
  variable->set_right_face(right);
  variable->set_def_plane(across);
  // The v range is taken from the faces when both sections are there; one alone leaves it as it
  // was.
  if (start && end) variable->update_v_range_from_faces(start, end);
  ffblend_geom_ptr const geom =
      variable->find_ffblend_geometry(open_at_start, open_at_end, start, end, region, NULL_REF);
  return geom && !geom->impossible() ? geom : nullptr;
}

}  // namespace qel
