/*
 * Builds the section that ends a blend at a vertex where the edge between two blended neighbours
 * is itself unblended. The section runs along that edge's own curve. `find_cuspate_vertex_mate`
 * asks `find_cuspate_incpt` for one corner on either side of the coedge, then trims the curve
 * between the two. Geometry that does not fit this picture is reported as `BL_CUSP_GEOM_TOO_CMPLX`
 * together with the vertex.
 */
#include "blnd/blend_stage1/cusp_mates.hpp"

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1_geom/point_cur_tests.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_stage1_proto/segment_corners.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

intercept find_cuspate_incpt(ATTRIB_VBLEND const* att, ENTITY_LIST const& atts, COEDGE* coedge, cusp_side side,
                             FACE*& other_face) {
  bool const clockwise = side == cusp_clockwise;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cuspate_incpt called for c", clockwise ? "w" : "c",
                  " side of this_coedge ", coedge);
  VERTEX const* const vertex = static_cast<VERTEX const*>(att->owner());
  leaving_blend const neighbour(clockwise ? clockwise_neighbour(coedge) : anticlockwise_neighbour(coedge));
  // The corner comes from the neighbour's spring curve, so the neighbour must be blended in `atts`
  // while the coedge's own edge must not be.
  if (blended_in_list(coedge->edge(), atts) || !blended_in_list(neighbour.coedge()->edge(), atts)) {
    bl_sys_error(BL_CUSP_GEOM_TOO_CMPLX, vertex);
  }

  ffblend_geom_ptr const geom = neighbour.geometry(atts);
  point_cur const* const spring = geom ? &neighbour.spring(*geom, clockwise) : nullptr;
  if (!spring || !spring->is_curve() || !spring->aux_surf()) bl_sys_error(BL_CUSP_GEOM_TOO_CMPLX, vertex);

  bool const is_reflex = clockwise ? reflex(coedge->partner(), neighbour.coedge(), true)
                                   : reflex(neighbour.coedge()->partner(), coedge, true);
  double t = 0.0;
  QELposition point;
  if (!pos_from_cur_sur(coedge->oriented_curve().get(), spring->aux_surf(), QELbox::everywhere(), vertex->position(),
                        is_reflex, t, point)) {
    bl_sys_error(BL_CUSP_GEOM_TOO_CMPLX, vertex);
  }

  COEDGE* const in_face = clockwise ? coedge->partner() : coedge;
  other_face = is_reflex ? in_face->face() : in_face->partner()->face();
  QELunit_vector const direction = spring->cur()->point_direction(point);
  // At a reflex corner the intercept is tied to a face and has no coedge. Otherwise it is tied to
  // `in_face`, and `t`, measured on the oriented curve of `coedge`, has to pass through
  // `by_sense_of` first.
  intercept const end = is_reflex ? intercept(point, in_face->face(), direction, NULL_REF, true)
                                  : intercept(in_face, point, by_sense_of(coedge, t), direction, false);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cuspate_incpt ending with result T\n\tother face ", other_face,
                  "\n\tintercept is ", end);
  return end;
}

std::unique_ptr<segend> find_cuspate_vertex_mate(ATTRIB_VBLEND const* att, ENTITY_LIST const& atts, COEDGE* coedge,
                                                 COEDGE const* second_coedge) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cuspate_vertex_mate called for vertex att. ", att);
  if (second_coedge) return nullptr;

  auto section = std::make_unique<segend>();
  FACE* face_beyond = nullptr;
  FACE* unused = nullptr;
  section->right_intercept = find_cuspate_incpt(att, atts, coedge, cusp_clockwise, face_beyond);
  section->left_intercept = find_cuspate_incpt(att, atts, coedge, cusp_anticlockwise, unused);
  section->blend_vertex = static_cast<VERTEX*>(att->owner());
  section->blend_edge = coedge->edge();

  std::unique_ptr<curve> along = coedge->oriented_curve();
  along->unlimit();
  // Negating changes the parameters of the curve, so it must come before `from` and `to` are
  // measured.
  if (reflex(coedge->previous(), coedge, true)) along->negate();
  double from = along->param(section->right_intercept.pos);
  double const to = along->param(section->left_intercept.pos);
  // On a closed curve the section may run across the seam. With period 6.28, `from` 6.0 and `to`
  // 0.5, `from` becomes -0.28 and the range rises from -0.28 to 0.5.
  if (from > to) from -= along->param_period();
  along->limit({from, to});
  section->cross_curve = std::move(along);

  section->cross_ffbl_geom = make_handle<ffblend_geom>();
  // The cross surface is the face reported for the clockwise corner; the one from the other side
  // is dropped.
  section->cross_ffbl_geom->blend_surf = outward_surface(face_beyond);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_cuspate_vertex_mate returning  segend", *section);
  return section;
}

}  // namespace qel
