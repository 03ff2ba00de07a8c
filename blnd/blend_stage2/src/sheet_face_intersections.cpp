/*
 * Writes down, for one face of the blend sheet, where its edges lie on faces of the blank and
 * where edges of the blank lie on it, before the two bodies are intersected. attach_efints_do_shf
 * settles the blend's convexity and hands a context to a face_recorder, which walks the coedges of
 * the face and sorts them into springs, capped edges, tangent cross edges and plain ones. The walk
 * also gathers springs, lateral faces and cap faces. Pairs still without a record are completed
 * from these lists, so that step has to follow the last coedge.
 */
#include "blnd/blend_stage2/sheet_face_intersections.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage2/src/edge_face_records.hpp"
#include "blnd/blend_stage2/src/implicit_blend_support.hpp"
#include "blnd/blend_stage2/src/record_support.hpp"
#include "blnd/blend_stage2/src/vertex_records.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Tries a concurrent blend's own flag first, then a face-face blend that sits on an edge, then a
// vertex, where one edge speaks for the others. An empty result means that the convexity is not
// known, which callers have to keep apart from concave.
std::optional<bool> convexity_of(ATTRIB_BLEND* blend) {
  if (auto const* concurrent = entity_cast<ATTRIB_CONC_BLEND>(blend)) return concurrent->convex();
  auto const* const face_face = entity_cast<ATTRIB_FFBLEND>(blend);
  if (face_face && is_EDGE(blend->owner())) return face_face->convex();
  auto* const vertex = entity_cast<VERTEX>(blend->owner());
  if (vertex && vertex_univex(vertex)) return bl_edge_mid_cvx(vertex->edge());
  return std::nullopt;
}

struct edge_point {
  QELposition position;
  double tolerance;
};

// Snaps a parameter near either end to the vertex and its tolerance. The band is a distance turned
// into a parameter: at speed 4 it is QELresabs / 4. Without a curve, or at a speed too small to
// divide by, QELresabs itself is the band.
edge_point point_of(EDGE const* edge, double t) {
  double const speed = edge->geometry() ? speed_at(edge, t) : 0.0;
  double const band = speed > QELresnor ? QELresabs / speed : QELresabs;
  if (std::fabs(t - edge->start_param()) < band) return {edge->start_pos(), edge->start()->get_tolerance()};
  if (std::fabs(t - edge->end_param()) < band) return {edge->end_pos(), edge->end()->get_tolerance()};
  return {edge_param_pos(edge, t), QELresabs};
}

// The edge must have a curve. On a periodic curve the parameter is moved by whole periods towards
// the edge's range: with period 10 and range 12 to 18, 3 becomes 13 and 25 becomes 15. A point off
// the edge can still end outside the range, as 9 goes to 19 and back to 9.
double param_on(EDGE const* edge, QELposition const& point) {
  curve const& path = edge->geometry()->equation();
  double t = edge->sense() == REVERSED ? -path.param(point) : path.param(point);
  double const period = path.param_period();
  if (period == 0.0) return t;
  // Without the margin, a point a rounding error before the start of a closed edge would jump by a
  // whole period to its other end.
  double const margin = closed_edges_have_a_little_play() ? QELresmch : 0.0;
  QELinterval const range = enlarge_interval(edge->param_range(), margin);
  if (t < range.start_pt()) t += period * std::ceil((range.start_pt() - t) / period);
  if (t > range.end_pt()) t -= period * std::ceil((t - range.end_pt()) / period);
  return t;
}

class face_recorder {
 public:
  explicit face_recorder(sheet_face_context const& context) : context_(context) {}

  void record(ATTRIB_BLEND const* blend) {
    for (COEDGE* coedge : coedges_of(context_.face)) {
      // A false result ends the whole job for this face: the pairs of springs and lateral faces
      // below are not completed either.
      if (!record_coedge(coedge)) return;
    }
    for (EDGE* spring : springs_.array<EDGE>()) {
      for (FACE* lateral : lateral_faces_.array<FACE>()) {
        // Pairs springs with lateral faces across the whole sheet face, so two springs and two
        // laterals give up to four records. Those that the walk has filled in already are kept.
        if (!find_efint(spring, lateral)) new ATTRIB_EFINT(spring, lateral);
      }
    }
    if (cap_faces_.iteration_count() == 1 && is_ATTRIB_VAR_BLEND(blend)) record_rest_of_cap_face();
  }

 private:
  // The result says whether the walk may go on. A spring without a curve is still listed in
  // springs_, but is then handled like an edge that is no spring. A capped edge goes on to the
  // tangent cross test as well.
  bool record_coedge(COEDGE* coedge) {
    QEL_TRACE_ITEMS(blend2_module_header, 30, "\nattach_efints: testing sheet coedge ", coedge);
    EDGE* const edge = coedge->edge();
    ATTRIB_SPRING const* const spring = find<ATTRIB_SPRING>(edge);
    if (spring) springs_.add(edge);
    ATT_CAP_INFO const* const cap = capping_record_of(coedge);

    if (spring && edge->geometry()) {
      record_spring(coedge, *spring);
      record_pointy_vertex(context_, coedge);
      return record_start_vertex(context_, coedge);
    }
    if (!spring && cap && cap->face()) record_capped_edge(coedge, *cap);
    ATTRIB_TAN_XEDGE const* const tangent_cross = find<ATTRIB_TAN_XEDGE>(edge);
    if (!tangent_cross) return record_start_vertex(context_, coedge);
    record_tangent_cross_edge(edge, *tangent_cross);
    return true;
  }

  // Has a side effect: it also collects the cap face, which decides later whether the rest of that
  // face is recorded. The edge's own record wins over the one of the partner coedge.
  ATT_CAP_INFO const* capping_record_of(COEDGE const* coedge) {
    if (ATT_CAP_INFO const* const own = find_cap_att(coedge->edge())) {
      cap_faces_.add(own->face());
      return own;
    }
    FACE const* const neighbour = face_across(coedge);
    if (neighbour && neighbour->geometry()) cap_faces_.add(cap_face_of(neighbour));
    return coedge->partner() ? find_cap_att(coedge->partner()) : nullptr;
  }

  void record_spring(COEDGE* coedge, ATTRIB_SPRING const& spring) {
    QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tprocess sheet spring edge ", coedge->edge());
    FACE* const lateral = spring.lateral_face();
    if (!lateral) return;
    lateral_faces_.add(lateral);
    EDGE const* const edge = coedge->edge();
    for (blend_end const end : {at_start, at_end}) {
      double const t = end == at_start ? edge->start_param() : edge->end_param();
      QELposition const point = own_position(coedge, end);
      // Without a guess from the lateral pcurve the point is not projected, and the record gets
      // default surface parameters.
      std::optional<QELpar_pos> const guess = support_guess(edge, spring.lateral_pcur(), t);
      set_cfint(lateral, coedge, context_.sheet, t, point, guess ? params_on(lateral, point, guess) : QELpar_pos(),
                curve_coin, (end == at_start ? edge->start() : edge->end())->get_tolerance());
    }
    if (runs_along_a_boundary_are_recorded_from_contacts()) record_runs_along_edges(coedge);
  }

  // Where the spring runs along the boundary of its support.
  void record_runs_along_edges(COEDGE* coedge) const {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    if (!segment || !segment->spring() || !is_FACE(segment->support()->entity)) return;
    bool const backward = segment->support()->reversed;
    // Runs backwards if the support is reversed. The end is tested at the bottom of the loop, so
    // that the last contact is handled too.
    for (blend_int* contact = segment->start(); contact; contact = backward ? contact->prev() : contact->next()) {
      blend_int_face const* const on_face = as_face_contact(contact);
      if (on_face && on_face->ffi().tang != tang_cross)
        record_run(coedge, *on_face, contact == segment->start() || contact == segment->end());
      if (contact == segment->end()) break;
    }
  }

  void record_run(COEDGE* coedge, blend_int_face const& contact, bool at_end_of_segment) const {
    face_face_int const& crossing = contact.ffi();
    bool const two_sided = crossing.entering != crossing.leaving || crossing.entering_param != crossing.leaving_param;
    bool const along_entering = crossing.along_entering() == cont_on;
    bool const along_leaving = crossing.along_leaving() == cont_on;
    // A contact in mid-segment with the same boundary coedge and parameter on both sides, and the
    // run going on through it, adds nothing. At an end of the segment it is recorded once, through
    // the entering side; the leaving side follows only if it differs or the entering side does not
    // run along.
    if (!at_end_of_segment && !two_sided && along_entering && along_leaving) return;
    if (along_entering) record_shared_point(coedge, contact, crossing.entering, crossing.entering_param);
    if (along_leaving && (!along_entering || two_sided))
      record_shared_point(coedge, contact, crossing.leaving, crossing.leaving_param);
  }

  // One contact gives two records: the boundary edge of the blank meets the sheet face, and the
  // spring meets the face beyond that boundary. At a free boundary, without a partner, the second
  // is left out.
  void record_shared_point(COEDGE* coedge, blend_int const& contact, COEDGE* boundary, double t) const {
    if (!boundary) return;
    QELpar_pos guess;
    QELpar_pos const uv = context_.face->geometry()->equation().param(contact.point(), contact.blend_uv_guess(guess));
    edge_point const on_boundary = point_of(boundary->edge(), t);
    set_cfint(context_.face, boundary, context_.blank, t, on_boundary.position, uv, curve_coin, on_boundary.tolerance);

    COEDGE const* const partner = boundary->partner();
    if (!partner) return;
    double const spring_param = contact.par(contact.support()->reversed);
    set_cfint(partner->face(), coedge, context_.sheet, spring_param, contact.point(),
              params_on(partner->face(), contact.point(), pcurve_guess(partner, t)), curve_coin,
              point_of(coedge->edge(), spring_param).tolerance);
  }

  void record_capped_edge(COEDGE* coedge, ATT_CAP_INFO const& cap) const {
    record_lying_on(cap.face(), coedge, context_.sheet);
    COEDGE* const along = cap.coi_coedge();
    if (!along) return;
    if (FACE* const beyond = face_across(along); beyond && beyond != cap.face())
      record_lying_on(beyond, coedge, context_.sheet);

    EDGE const* const edge = coedge->edge();
    std::array const ends{edge->start_pos(), edge->end_pos()};
    std::array const uv{params_on(context_.face, ends[0]), params_on(context_.face, ends[1])};
    // Where the blank's edge already has sided records, the coincidence is marked on the coedge,
    // and the plain edge records below are not made.
    if (has_sided_records(along)) return mark_tcoedge_coincidence(context_.face, along, context_.blank, uv[0], uv[1]);
    if (!along->edge()->geometry()) return;
    double const tolerance = std::max({QELresabs, edge->get_tolerance(), along->edge()->get_tolerance()});
    for (int end : {0, 1}) {
      // The sheet edge's ends are expressed as parameters of the blank's edge, and may fall
      // outside its range if the sheet edge is the longer one.
      set_efint(context_.face, along->edge(), context_.blank, param_on(along->edge(), ends[end]), uv[end], curve_coin,
                tolerance);
    }
  }

  void record_tangent_cross_edge(EDGE* edge, ATTRIB_TAN_XEDGE const& marker) const {
    QEL_TRACE_ITEMS(blend2_module_header, 30, "\tprocess sheet tangent cross edge ", edge);
    FACE* const lateral = marker.lateral_face();
    FACE* const other = marker.coedge()->face() == lateral ? face_across(marker.coedge()) : marker.coedge()->face();
    for (blend_end const end : {at_start, at_end}) {
      // On a closed edge both ends are one vertex, so a single record does.
      if (end == at_end && edge->start() == edge->end()) break;
      double const t = end == at_start ? edge->start_param() : edge->end_param();
      std::optional<QELpar_pos> const guess = support_guess(edge, marker.lateral_pcur(), t);
      QELpar_pos const uv =
          guess ? params_on(lateral, end == at_start ? edge->start_pos() : edge->end_pos(), guess) : QELpar_pos();
      if (lateral) set_efint(lateral, edge, context_.sheet, t, uv, curve_coin, QELresabs);
      if (other && other != lateral) set_efint(other, edge, context_.sheet, t, uv, curve_coin, QELresabs);
    }
  }

  // Spares the Boolean from intersecting edges with a surface that is costly to evaluate.
  void record_rest_of_cap_face() const {
    for (LOOP const* loop : loops_of(cap_faces_.first())) {
      // Passes over a loop that returns along its first edge two coedges later, as around a tube:
      // seam, ring, seam, ring.
      if (loop->start()->next()->next() == loop->start()->partner()) continue;
      for (EDGE* edge : edges_of(loop)) {
        if (find_efint(edge, context_.face) || find_vfint(edge->start(), context_.face) ||
            find_vfint(edge->end(), context_.face))
          continue;
        new ATTRIB_EFINT(edge, context_.face);
        QEL_TRACE_ITEMS(blend2_module_header, 40, "\n\tnew efint for edge made: ", edge);
      }
    }
  }

  sheet_face_context context_;
  ENTITY_LIST springs_;
  ENTITY_LIST lateral_faces_;
  ENTITY_LIST cap_faces_;
};

}  // namespace

// A blend of an unsupported kind gets no records here and raises no error.
void attach_efints_do_shf(BODY* sheet, BODY* blank, FACE* sheet_face, ATTRIB_BLEND* blend, bool slope, bool capping) {
  if (!supported_impl_attrib(blend)) return;
  ENTITY* const owner = blend->owner();
  std::optional<bool> const convex = convexity_of(blend);
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\nattach_efints_do_shf called for blended ",
                  owner ? owner->type_name() : "", " ", owner, "\n\tconvex ",
                  !convex   ? "not set"
                  : *convex ? "T"
                            : "F");
  face_recorder({sheet, blank, sheet_face, entity_cast<EDGE>(owner), convex, slope, capping}).record(blend);
}

}  // namespace qel
