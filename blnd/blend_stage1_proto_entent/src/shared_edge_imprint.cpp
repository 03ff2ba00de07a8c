// Sparing the imprint of a support face the intersection with edges that it shares with the other support.
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// A coedge without a partner borders no face.
bool borders(COEDGE const* coedge, FACE const* face) { return coedge->partner() && coedge->partner()->face() == face; }

// The edge of the coedge, or of the one before it, that both faces have.
EDGE* shared_edge_at(COEDGE const* coedge, FACE const* other) {
  // A vertex at the end of a shared edge is the start of either that coedge or the one after it.
  // Looking at both lets the caller test the start vertex alone. The coedge's own edge comes first
  // if both are shared.
  if (borders(coedge, other)) return coedge->edge();
  return borders(coedge->previous(), other) ? coedge->previous()->edge() : nullptr;
}

}  // namespace

// Called for a support just before it is imprinted. It returns without an imprint face unless both
// supports are faces and the imprint is to be optimised.
void ATT_BL_ENT_ENT::optimise_face_imprint(support_entity* support) {
  auto* const own = dynamic_cast<support_face*>(support);
  auto* const other = dynamic_cast<support_face*>(support->first_other());
  if (!own || !other) return;
  own->wanted_place = ref_param();
  QELinterval const range = own->point_curve->param_range();
  // The first support to get here decides for the blend. The second finds the decision and the
  // vertices as they were left.
  if (face_imprint_ == imprint_undecided) {
    backup();
    face_imprint_ = imprint_plain;
    if (SUR_is_spline(geometry()->sf())) {
      QELposition const ends[2] = {own->point_curve->eval_position(range.start_pt()),
                                   own->point_curve->eval_position(range.end_pt())};
      for (COEDGE const* coedge : coedges_of(own->face())) {
        EDGE const* shared = shared_edge_at(coedge, other->face());
        if (!shared) continue;
        // A shared intcurve edge is enough by itself, even if no vertex lies at an end of the
        // spring.
        if (shared->geometry() && CUR_is_intcurve(shared->geometry()->equation())) face_imprint_ = imprint_optimised;
        for (int const end : {0, 1}) {
          if (!same_point(coedge->start()->position(), ends[end])) continue;
          // Index 0 stands for the start of the spring's range and 1 for its end, here and when
          // the records are made below.
          imprint_vertices_[end] = coedge->start();
          face_imprint_ = imprint_optimised;
        }
      }
    }
  }
  if (face_imprint_ != imprint_optimised) return;

  own->imprint_face = new FACE;
  if (shared_edges_are_left_out()) return;
  for (COEDGE* coedge : coedges_of(own->face())) {
    if (!borders(coedge, other->face())) continue;
    EDGE* const edge = coedge->edge();
    bool touched = false;
    for (blend_end const which_end : {at_start, at_end}) {
      VERTEX const* vertex = which_end == at_start ? edge->start() : edge->end();
      for (int const end : {0, 1}) {
        if (!vertex || vertex != imprint_vertices_[end]) continue;
        touched = true;
        // The intersection is known without computing it: the edge meets the spring in this
        // vertex, at the parameter where the spring's range starts or ends.
        bl_set_efint(vertex->position(), own->imprint_face, coedge,
                     which_end == at_start ? edge->start_param() : edge->end_param(),
                     {end ? range.end_pt() : range.start_pt(), 0.0}, curve_unknown, curve_unknown);
      }
    }
    // A shared edge away from both ends of the spring gets a record without intersections over its
    // whole range.
    if (!touched) new ATTRIB_EFINT(edge, own->imprint_face, nullptr, edge->start_param(), edge->end_param());
  }
}

}  // namespace qel
