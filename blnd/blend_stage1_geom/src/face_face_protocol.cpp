/*
 * Supplies the shared behaviour of face-face blends: the support surfaces to work on, the defining
 * plane, and the sequence that turns a blend into geometry. find_ffblend_geometry runs the spine,
 * spring curve and surface finders in that order, each building on the last, and caches the result
 * on the attribute. The finders defined here produce nothing, so without overrides the sequence
 * ends at the first. recompute_blend_geom drops the cache, runs the sequence again and packs
 * copies of the outcome into a blend_info.
 */
#include "blnd/blend_attrib/face_adjacency.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom/src/blend_region.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/blend_info.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// During a local operation the tool surface for the face's first coedge replaces the face's own.
// Otherwise a support that is itself a blend offers the surface in its cached geometry. The caller
// does not own the result, which lasts only as long as the model surface or that cache.
surface const* working_surface(ATTRIB_FFBLEND const& blend, FACE const* support) {
  if (!support) return nullptr;
  SURFACE const* holder = support->geometry();
  if (is_FACE(blend.owner()) && blend.lop()) {
    if (support->loop()) holder = blend.lop()->tool_surface(support->loop()->start());
  } else if (ATTRIB_FFBLEND const* const below = find_ffblend_attrib(support)) {
    if (below->cached_geom() && below->cached_geom()->blend_surf) return below->cached_geom()->blend_surf.get();
  }
  return holder ? &holder->equation() : nullptr;
}

spring_curve_info describe_spring(point_cur const& spring, ENTITY* shared_with_support) {
  spring_curve_info info;
  if (spring.is_curve()) info.spring_curve = copy_curve(spring.cur());
  if (spring.is_point()) info.spring_point = spring.pos();
  info.on_entity = entity_cast<EDGE>(shared_with_support);
  return info;
}

}  // namespace

double ATTRIB_FFBLEND::lateral_size(COEDGE* coedge) const {
  // Without a tangent height the size is zero.
  return tangent_height(coedge).value_or(0.0) * blend_size(true);
}

QELinterval ATTRIB_FFBLEND::v_param_range() const {
  EDGE const* const edge = blended_edge();
  return edge ? edge->param_range() : QELinterval();
}

plane ATTRIB_FFBLEND::def_plane() const {
  // A missing or undefined plane is worked out afresh from the middle of the blended edge and not
  // stored. With no such edge the result is a default plane.
  if (def_plane_ && !def_plane_->undefined()) return *def_plane_;
  EDGE const* const edge = blended_edge();
  return edge ? plane(edge_mid_pos(edge), edge_mid_dir(edge)) : plane();
}

plane ATTRIB_FFBLEND::def_plane() {
  // The const overload has to be named explicitly, as a plain call would come straight back here.
  // Storing the plane goes through set_def_plane, so even this getter can make a backup of the
  // attribute.
  if (!def_plane_) set_def_plane(std::as_const(*this).def_plane());
  return *def_plane_;
}

void ATTRIB_FFBLEND::set_def_plane(opt_ref<plane const> def_plane) {
  // The backup has to come before the change, while the attribute still holds the old plane.
  backup();
  // The copy is made before reset deletes the old plane, so passing the stored plane itself still
  // works.
  def_plane_.reset(def_plane ? new plane(*def_plane) : nullptr);
}

surface const* ATTRIB_FFBLEND::left_tw_surf() const { return working_surface(*this, left_face()); }
surface const* ATTRIB_FFBLEND::right_tw_surf() const { return working_surface(*this, right_face()); }

ffblend_geom_ptr ATTRIB_FFBLEND::find_whole_geometry() {
  return find_ffblend_geometry(/*open_at_start=*/false, /*open_at_end=*/false, nullptr, nullptr, NULL_REF, NULL_REF);
}

ffblend_geom_ptr ATTRIB_FFBLEND::find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                                       opt_ref<QELbox const> region, opt_ref<double> /*tolerance*/) {
  TRACE_DECISION("\n\nATTRIB_FFBLEND::find_ffblend_geometry:");
  // A stored result is returned whatever the arguments, so a caller that wants other ends or
  // another region must clear the cache first.
  if (cached_geom_) {
    TRACE_DECISION("\n\treturning already-stored geometry", *cached_geom_);
    return cached_geom_;
  }

  ffblend_geom_ptr geom = find_ffblend_spine(open_at_start, open_at_end, start, end, region);
  // Each finder reads the geometry made so far through a plain pointer, and a null from one skips
  // the rest, so nothing incomplete is cached.
  if (geom) geom = find_ffblend_spring_curves(geom.get(), open_at_start, open_at_end, start, end, region);
  if (geom) geom = find_ffblend_surface(geom.get());
  if (geom) {
    // The finders make both springs run with the spine; the sheet's loop needs the left one to come back.
    geom->left_spring.negate();
    set_cached_geom(geom.get());
  }

  TRACE_RESULT("\nspring curves and surface for ffblend: ",
               [&](FILE* file) { geom ? geom->debug(file) : debug_item(file, "none"); });
  return geom;
}

// Null here makes find_ffblend_geometry stop and return null.
ffblend_geom_ptr ATTRIB_FFBLEND::find_ffblend_spine(bool, bool, segend*, segend*, opt_ref<QELbox const>) {
  return nullptr;
}

ffblend_geom_ptr ATTRIB_FFBLEND::find_ffblend_spring_curves(ffblend_geom*, bool, bool, segend*, segend*,
                                                            opt_ref<QELbox const>) {
  return nullptr;
}

ffblend_geom_ptr ATTRIB_FFBLEND::find_ffblend_surface(ffblend_geom*) { return nullptr; }

std::unique_ptr<curve> ATTRIB_FFBLEND::find_ffblend_cross_curve(ffblend_geom*, opt_ref<plane const>,
                                                                opt_ref<QELbox const>, opt_ref<QELposition const>,
                                                                opt_ref<QELposition const>,
                                                                opt_ref<QELposition const>) {
  return nullptr;
}

QELbox ATTRIB_FFBLEND::find_ffblend_region(bool open_at_start, bool open_at_end, segend* start, segend* end) {
  // The identity transform means the region is measured in the model's own frame.
  return region_in_frame(*this, QELtransf(), open_at_start, open_at_end, start, end);
}

std::unique_ptr<blend_info> ATTRIB_FFBLEND::recompute_blend_geom(std::span<FACE* const> /*changed_faces*/) {
  TRACE_STEP("\n\trecompute_blend_geom called for bl_att ", this);
  // Without this, find_ffblend_geometry would hand back the old geometry unchanged.
  set_cached_geom(nullptr);
  bool const open_at_start = start_.condition == bl_end_open;
  bool const open_at_end = end_.condition == bl_end_open;
  QELbox const region = find_ffblend_region(open_at_start, open_at_end, nullptr, nullptr);
  ffblend_geom_ptr const geom = find_ffblend_geometry(open_at_start, open_at_end, nullptr, nullptr, region, NULL_REF);
  if (!geom) return nullptr;

  FACE* const face = entity_cast<FACE>(owner());
  ENTITY* const left_shared = adjacent(face, left_face());
  ENTITY* const right_shared = adjacent(face, right_face());
  auto info = std::make_unique<blend_info>();
  info->blend_surface = copy_surf(geom->blend_surf.get());
  // The left spring goes in ahead of the right, and its curve already runs against the spine. Both
  // are copied, so the info does not depend on the cached geometry.
  info->spring_list.push_back(describe_spring(geom->left_spring, left_shared));
  info->spring_list.push_back(describe_spring(geom->right_spring, right_shared));
  TRACE_DECISION("\n\trecompute_blend_geom returning\n\n\tleft_adj_ent ", left_shared, "\n\tright_adj_ent ",
                 right_shared, *info);
  return info;
}

}  // namespace qel
