/*
 * Makes a single chamfer by one cut with a plane instead of a blend that follows the edge. A
 * caller has to ask is_planar_chamfer first, as chamfer_with_plane looks the edge up again without
 * testing for null. It lays the plane through the contacts at the middle of the edge, fills in a
 * plane_cut, and leaves the boolean and its checks to cut_with_plane.
 */
#include "blnd/blend_api/src/planar_chamfers.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/src/plane_cut.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

EDGE* lone_chamfered_edge(ENTITY_LIST const& blended) {
  EDGE* const edge = blended.iteration_count() == 1 ? entity_cast<EDGE>(blended.first()) : nullptr;
  ATTRIB_CONST_CHAMFER const* const chamfer = edge ? find<ATTRIB_CONST_CHAMFER>(edge) : nullptr;
  return chamfer && !has_stop(*chamfer) ? edge : nullptr;
}

// The other edges at both ends.
std::vector<EDGE*> edges_across_ends(EDGE const* edge) {
  // An edge that joins both ends is listed twice.
  std::vector<EDGE*> found;
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    for (EDGE* other : edges_around(vertex)) {
      if (other != edge) found.push_back(other);
    }
  }
  return found;
}

}  // namespace

bool is_planar_chamfer(BODY const* body, ENTITY_LIST const& blended) {
  constexpr std::size_t at_plain_end = 3;
  EDGE const* const edge = lone_chamfered_edge(blended);
  if (!edge || !edge->geometry() || !is_straight(&edge->geometry()->equation()) || !is_solid_body(body)) return false;
  auto const is_plain = [](VERTEX const* vertex) {
    std::vector<EDGE*> const around = edges_around(vertex);
    return around.size() == at_plain_end && std::ranges::all_of(around, [](EDGE const* each) {
             return blend_edge_convexity(each) == convex_edge_class;
           });
  };
  // Only the two faces beside the edge have to be planes. Those across its ends may be curved.
  return std::ranges::all_of(faces_of(edge), [](FACE const* face) { return is_PLANE(face->geometry()); }) &&
         is_plain(edge->start()) && is_plain(edge->end());
}

void chamfer_with_plane(BODY* body, ENTITY_LIST const& blended) {
  EDGE* const edge = lone_chamfered_edge(blended);
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  if (!contacts) bl_sys_error(BL_CHAMFER_NOT_IMPL, edge);
  QELvector const across = contacts->right - contacts->left;

  plane_cut cut;
  cut.blank = body;
  cut.chamfered = edge;
  cut.culprit = edge;
  // On a square block with contacts 2 from the edge on either face, this plane lies about 1.41
  // from the edge. Which way its normal points depends on which contact is the left one, so the
  // next step turns it towards the edge. It raises if the edge's start lies in the plane.
  cut.flat = plane(contacts->left, normalise(cross(edge_mid_dir(edge), across)));
  if (!face_out_of_body(cut.flat, edge->start(), /*fills=*/false)) bl_sys_error(BL_CHAMFER_NOT_IMPL, edge);

  ENTITY_LIST around;
  for (VERTEX const* vertex : {edge->start(), edge->end()}) {
    for (FACE* face : faces_around(vertex)) around.add(face);
  }
  std::vector<FACE*> const sides = around.array<FACE>();
  std::vector<EDGE*> const reached = edges_across_ends(edge);
  // Only faces within the chamfer's width of the edge's box take part. The one tool face is
  // repeated to match them in number.
  cut.blank_faces = faces_near(body, get_edge_box(edge), across.len());
  cut.tool_faces.assign(cut.blank_faces.size(), make_unbounded_face(cut.flat));
  cut.prune = [&](BODY* graph) { return keep_all_between(graph, sides, /*fills=*/false, reached); };
  // The edge is found by this mark, so it may go only after that.
  lose_attribs<ATTRIB_BLEND>(edge);
  auto const pieces = [&] { return std::ranges::distance(lumps_of(body)); };
  // The plane may sever the body where something reaches into the edge. If one lump becomes two,
  // this raises, though the cut itself went well.
  auto const before = pieces();
  check_outcome(cut_with_plane(cut));
  if (pieces() > before) bl_sys_error(BL_UNFIN_SHEET);
}

}  // namespace qel
