/*
 * Holds small lookups and two writers shared by the code that records how edges meet faces. The
 * lookups lead from sheet faces to their blends and from edge parameters to places on a surface,
 * allowing for reversed senses. The writers state that an edge lies on a face or misses it. A miss
 * yields to whatever is recorded already, so real contacts have to be written before it.
 */
#include "blnd/blend_stage2/src/record_support.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage2/src/edge_face_records.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

bool has_sided_records(ENTITY const* entity) {
  return !intr_tol_intersection_control() && (is_TEDGE(entity) || is_TVERTEX(entity) || is_TCOEDGE(entity));
}

std::vector<FACE*> leading_faces(BODY const* sheet) {
  std::vector<FACE*> faces;
  for (LUMP const* lump : lumps_of(sheet)) {
    for (FACE* face : faces_of(lump->shell())) faces.push_back(face);
  }
  return faces;
}

ATTRIB_BLEND* blend_of_face(FACE const* face) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
  ATTRIB_BLEND* const blend = marker && !marker->mixed_cvxty_end() ? marker->imp_blend() : nullptr;
  return blend && blend->owner() ? blend : nullptr;
}

bool is_slope_continuous(ATTRIB_BLEND const* blend) {
  return blend->continuity(left_side) == slope_continuous || blend->continuity(right_side) == slope_continuous;
}

COEDGE* coedge_beyond(EDGE const* edge, FACE const* face) {
  COEDGE* const first = edge->coedge();
  return first && first->face() == face ? first->partner() : first;
}

QELpar_pos params_on(FACE const* face, QELposition const& point, std::optional<QELpar_pos> const& guess) {
  if (!face || !face->geometry()) return {};
  return face->geometry()->equation().param(point, opt_ref<QELpar_pos const>::from_pointer(guess ? &*guess : nullptr));
}

std::optional<QELpar_pos> pcurve_guess(COEDGE const* coedge, double edge_param) {
  if (!coedge->geometry()) return std::nullopt;
  pcurve const image = coedge->geometry()->equation();
  if (image.undefined()) return std::nullopt;
  return image.eval_position(by_sense_of(coedge, edge_param));
}

std::optional<QELpar_pos> support_guess(EDGE const* edge, pcurve const* lateral, double edge_param) {
  constexpr int second_surface = 2;
  // The edge curve's own second parameter curve wins over the one passed in, which is used when
  // there is none.
  std::unique_ptr<pcurve> const own = edge->geometry() ? edge->geometry()->equation().pcur(second_surface) : nullptr;
  pcurve const* const image = own ? own.get() : lateral;
  if (!image || image->undefined()) return std::nullopt;
  // The curve of a reversed edge runs against the edge, so edge parameter 3 is looked up at -3.
  return image->eval_position(edge->sense() == REVERSED ? -edge_param : edge_param);
}

QELposition own_position(COEDGE const* coedge, blend_end edge_end) {
  // The start of the EDGE is the coedge's start if the coedge is forward, and its end if it is
  // reversed.
  return (edge_end == at_start) == (coedge->sense() == FORWARD) ? coedge->start_pos() : coedge->end_pos();
}

double speed_at(EDGE const* edge, double edge_param) {
  return edge->geometry()->equation().eval_deriv_len(edge->sense() == REVERSED ? -edge_param : edge_param);
}

void record_lying_on(FACE* face, COEDGE* coedge, BODY* body, bool sided) {
  EDGE* const edge = coedge->edge();
  QELpar_pos const start_uv = params_on(face, edge->start_pos());
  QELpar_pos const end_uv = params_on(face, edge->end_pos());
  // A coedge without sided records falls through to the plain ones even if `sided` is set.
  if (sided && has_sided_records(coedge)) return mark_tcoedge_coincidence(face, coedge, body, start_uv, end_uv);
  set_efint(face, edge, body, edge->start_param(), start_uv, curve_coin, QELresabs);
  set_efint(face, edge, body, edge->end_param(), end_uv, curve_coin, QELresabs);
}

void record_missing(EDGE* edge, FACE* face, bool sided) {
  if (find_efint(edge, face)) return;
  new ATTRIB_EFINT(edge, face, nullptr, edge->start_param(), edge->end_param());
  if (!sided) return;
  // Besides the general empty record, there is one for each face at the edge.
  for (FACE* side : faces_of(edge)) new ATTRIB_EFINT(edge, face, nullptr, edge->start_param(), edge->end_param(), side);
}

}  // namespace qel
