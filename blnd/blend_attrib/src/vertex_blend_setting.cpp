/*
 * Puts a blend on a vertex and sets how far the edge blends meeting there stop short of it. The
 * distance is either given, in set_vblend(), or worked out in set_vblend_auto() by asking
 * find_setback() about the neighbour on both sides of each blended edge and taking the larger
 * answer. Edges have to carry their blends before these functions run, because setbacks go to the
 * blends found at that moment.
 */
#include "blnd/blend_attrib/vertex_blend_setting.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_adjacency.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The share of its edge by which a blend is set back when it, or its neighbour, has no width to go by.
constexpr double flat_blend_setback = 0.2;

struct blend_at_vertex {
  COEDGE* coedge;  // starts at the vertex
  ATTRIB_FFBLEND* blend;
};

std::vector<blend_at_vertex> blends_around(VERTEX const* vertex) {
  std::vector<blend_at_vertex> blends;
  for (COEDGE* coedge : coedges_leaving(vertex)) {
    if (ATTRIB_FFBLEND* const blend = find_ffblend_attrib(coedge->edge())) blends.push_back({coedge, blend});
  }
  return blends;
}

// Looks for a coedge that arrives at the vertex, taking the partner if the first one leaves it,
// and compares its direction with that of the next. Where either is missing the answer is no.
bool two_edges_meet_smoothly(VERTEX* vertex) {
  if (num_edges_at_vertex(vertex) != 2) return false;
  COEDGE* arriving = vertex->edge()->coedge();
  if (arriving && arriving->end() != vertex) arriving = arriving->partner();
  return arriving && arriving->next() && same_dir(arriving, arriving->next());
}

void replace_vertex_blend(VERTEX* vertex, double bulge, bl_continuity continuity, bl_v_property property) {
  // The old blend goes first, so that later searches find the new one. The new attribute attaches
  // itself to the vertex in its constructor, which is why the pointer is not kept.
  delete_blend(vertex);
  new ATTRIB_VBLEND(vertex, bulge, continuity, property);
}

// Whether what a divided edge has beyond this part makes up for its being too short.
bool fits_whole_edge(ATTRIB_FFBLEND const* blend, VERTEX const* vertex, double setback) {
  // The limit ends the walk if the parts of a divided edge form a ring.
  constexpr int most_parts = 1000;
  double room = 0.0;
  for (int part = 0; blend && part < most_parts; ++part) {
    EDGE const* const edge = blend->blended_edge();
    vertex = edge->other_vertex(vertex);
    room += edge->length();
    // The first part is not tested, because the caller has already found it too short. With parts
    // of length 3 and 4, a setback of 5 and one of 1 at the far end, the room grows from 3 to 7
    // and 5 + 1 fits.
    if (part > 0 && setback + blend->setback_at(edge->end() == vertex ? at_end : at_start) < room) return true;
    EDGE const* const rest =
        setbacks_may_use_the_rest_of_a_divided_edge() ? rest_of_divided_edge(edge, vertex) : nullptr;
    blend = rest ? find_ffblend_attrib(rest) : nullptr;
  }
  return false;
}

void set_back(ATTRIB_FFBLEND* blend, VERTEX const* vertex, double setback, bool must_fit) {
  EDGE const* const edge = blend->blended_edge();
  // Both tests can hold, since a closed edge starts and ends at the same vertex. The setback is
  // stored before the check, which looks at both ends of the edge together.
  if (edge->start() == vertex) blend->set_setback_at_start(setback);
  if (edge->end() == vertex) blend->set_setback_at_end(setback);
  if (must_fit && setback_too_large(edge, blend->setback_at_start(), blend->setback_at_end()) &&
      !fits_whole_edge(blend, vertex, setback)) {
    bl_sys_error(BL_SETBACK_TOO_LARGE, edge);
  }
}

// How far along one side of an angle its other side is this far away; nothing for an angle that is not acute.
double distance_to_clear(double width, double angle) {
  // The angle must not be zero, which find_setback() ensures. A width of 1 at 45 degrees gives a
  // distance of 1, and from 90 degrees on the answer is 0.
  return std::fabs(angle) < QEL_HALF_PI ? width / std::tan(angle) : 0.0;
}

}  // namespace

void set_vblend(VERTEX* vertex, double bulge, double setback, bl_continuity continuity, bl_v_property property) {
  if (sheet_v(vertex)) bl_sys_error(BL_ON_SH_BNDRY, vertex);
  if (two_edges_meet_smoothly(vertex)) bl_sys_error(BL_UNBL_VERTEX, vertex);
  replace_vertex_blend(vertex, bulge, continuity, property);
  // A negative setback means that the edges keep the setbacks they have, while zero is set like
  // any other value. The sign is tested before the value is converted with the scale at the
  // vertex.
  if (setback < 0.0) return;
  setback *= scale_from_space(vertex);
  for (blend_at_vertex const& at : blends_around(vertex)) set_back(at.blend, vertex, setback, true);
}

void set_vblend_auto(VERTEX* vertex, double bulge, bl_continuity continuity, bl_v_property property,
                     bl_v_auto_property auto_property) {
  if (sheet_v(vertex)) bl_sys_error(BL_ON_SH_BNDRY, vertex);
  replace_vertex_blend(vertex, bulge, continuity, property);

  std::vector<blend_at_vertex> const blends = blends_around(vertex);
  TRACE_DECISION("\nset_vblend_auto called for bulge ", bulge, " vertex ", vertex, "\n\tn_bl_eds=", blends.size());
  if (blends.empty()) return;
  double total_size = 0.0;
  for (blend_at_vertex const& at : blends) {
    // The coedge leaves the vertex, so a forward one has the vertex at the start of its edge. With
    // the version switch off, the size at the start is taken for both senses.
    bool const at_start = at.coedge->sense() == FORWARD || !automatic_setbacks_go_by_sizes_at_the_vertex();
    total_size += at.blend->blend_size(at_start);
  }
  double const average_size = total_size / static_cast<double>(blends.size());
  TRACE_DECISION(" av_bl_size ", average_size);

  for (auto const& [coedge, blend] : blends) {
    // Both neighbours leave the vertex as well. The one ahead shares this coedge's face, and the
    // one behind lies on the partner's face.
    COEDGE const* const ahead = coedge->previous() ? coedge->previous()->partner() : nullptr;
    COEDGE const* const behind = coedge->partner() ? coedge->partner()->next() : nullptr;
    double const ccw_setback = find_setback(coedge, ahead, true, blend, average_size);
    double const cw_setback = find_setback(coedge, behind, false, blend, average_size);
    TRACE_STEP("\n\tcw_setback ", cw_setback, " cc_setback ", ccw_setback, " for edge ", coedge->edge());
    // The larger setback clears both neighbours. For the linear automatic kind, a setback too
    // large for its edge is accepted without an error.
    set_back(blend, vertex, std::max(cw_setback, ccw_setback), auto_property != bl_v_auto_linear);
  }
}

void set_vblend_autoblend(VERTEX* vertex, double bulge, bl_continuity continuity, bl_v_property property) {
  set_vblend_auto(vertex, bulge, continuity, property, bl_v_auto_linear);
  // set_vblend_auto() uses the property just to decide about the fit and does not store it, so it
  // is recorded on the new blend here.
  find_vblend_attrib(vertex)->set_bl_v_auto(bl_v_auto_linear);
}

// Works out how far a blend must stop short of the vertex to clear one neighbour. Without a
// neighbouring blend of some size, or without a tangent height for both, the answer is 0. A blend
// that has no size itself keeps the setback it already has.
double find_setback(COEDGE const* this_coed, COEDGE const* other_coed, bool ccw, ATTRIB_FFBLEND const* this_att,
                    double av_bl_size) {
  if (!this_att) return 0.0;
  blend_end const end = this_coed->sense() == FORWARD ? at_start : at_end;
  double const this_size = this_att->blend_size(end == at_start);
  TRACE_STEP("\n\nfind_setback called for this_coed ", this_coed, " other_coed ", other_coed, "\n\tthis_att ", this_att,
             " this_size=", this_size);
  if (this_size == 0.0) return this_att->setback_at(end);

  ATTRIB_FFBLEND const* const other_att = other_coed ? find_ffblend_attrib(other_coed->edge()) : nullptr;
  if (!other_att) return 0.0;
  double const other_size = other_att->blend_size(other_coed->sense() == FORWARD);
  TRACE_STEP("\n\tother_att ", other_att, " other_size=", other_size);
  if (other_size == 0.0) return 0.0;

  std::optional<double> const this_height = tangent_height(this_coed);
  std::optional<double> const other_height = tangent_height(other_coed);
  if (!this_height || !other_height) return 0.0;
  double const this_range = this_size * *this_height;
  double const other_range = other_size * *other_height;
  TRACE_STEP("\n\tav_bl_size=", av_bl_size, " this_size=", this_size, " other_size=", other_size,
             "\n\tthis_coed=", this_coed, " other_coed=", other_coed, "\n\t", ccw ? "cc" : "cw", " this_range ",
             this_range, " other_range ", other_range);
  // The ranges are divisors further down, so near zero a fixed share of the edge is used instead:
  // an edge of length 10 is set back by 2.
  if (std::fabs(this_range) < QELresnor || std::fabs(other_range) < QELresnor) {
    return flat_blend_setback * this_coed->edge()->length();
  }

  // The angle between the edges, across the face that they share; negative at a reflex corner.
  QELunit_vector const this_dir = coedge_start_dir(this_coed);
  QELunit_vector const other_dir = coedge_start_dir(other_coed);
  double const x = dot(this_dir, other_dir);
  // The normal has to come from the shared face, which is this coedge's going counterclockwise and
  // the other's going clockwise. In the clockwise case the turn is seen the other way round, so
  // the angle changes sign below.
  double const y = triple_product(this_dir, other_dir, coedge_start_norm(ccw ? this_coed : other_coed));
  double const phi = ccw ? orvo_atan2(y, x) : -orvo_atan2(y, x);
  TRACE_STEP("\n\tthis_tan_ht=", *this_height, " other_tan_ht=", *other_height, " y=", y, " x=", x, " phi=", phi);

  double setback = 0.0;
  // A reflex corner or a vanishing angle gives no setback, which also keeps the tangents below
  // away from zero.
  if (phi >= QELresnor) {
    double const max_range = std::max(this_range, other_range);
    // The angle is divided in proportion to the two ranges, and the wider one decides. With ranges
    // 1 and 3 at 60 degrees its share is 45 degrees, so the crossing lies at 3. An average size of
    // 2 at half the angle adds about 3.46, giving a setback of about 6.46.
    double const wider_share = phi * max_range / (this_range + other_range);
    double const to_crossing = distance_to_clear(max_range, wider_share);
    double const room = distance_to_clear(av_bl_size, 0.5 * phi);
    setback = to_crossing + room;
    TRACE_STEP("\n\tmax_range=", max_range, " ang1=", wider_share, " ang2=", 0.5 * phi, " part1=", to_crossing,
               " part2=", room);
  }
  TRACE_STEP("\n\tphi=", phi, " returning setback=", setback);
  return setback;
}

}  // namespace qel
