/*
 * Decides whether a vertex where three edges meet can be blended by one ball rolling along a
 * distinguished edge. The vertex test gathers the blends of the three coedges and lets each in
 * turn stand as the candidate, judged against its two neighbours by convexity and size. The first
 * that passes must also have its spring curves cross on both sides. Nothing is changed in the
 * model; the answer is the return value and, on success, the flag `odd`.
 */
#include "blnd/blend_stage1/rolling_ball_vertex.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1/spring_crossings.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

using corner_blends = std::array<leaving_blend, 3>;

// The coedge's blend first.
corner_blends blends_at_start_of(COEDGE* coedge) {
  return {leaving_blend(coedge), leaving_blend(clockwise_neighbour(coedge)),
          leaving_blend(anticlockwise_neighbour(coedge))};
}

// A ball whose radius goes from one of the others to the second must still fit round it.
bool clearly_largest(double radius, double first, double second) {
  auto const [smaller, larger] = std::minmax(first, second);
  // With radius 4 against 2 and 1.5, 2 * 2 = 4 is below 4 * 1.5 = 6 and the ball fits; with 3
  // against 2 and 1, 4 is not below 3. Equal others need no such test.
  return radius - QELresabs > larger && radius > QELresabs && (smaller == larger || larger * larger < radius * smaller);
}

bool crossing_found(COEDGE* coedge, ENTITY_LIST const& atts) {
  // The search result is a temporary that lasts until the comparison is done, so the pointer must
  // not be kept.
  return leaving_blend(coedge).crossing(find_cc_spring_cur_int(coedge, atts).get()) != nullptr;
}

}  // namespace

bool rb_vbl_distinguished_edge(COEDGE* coedge, opt_ref<ENTITY_LIST const> atts) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\trb_vbl_distinguished_edge called for coedge ", coedge);
  corner_blends const blends = blends_at_start_of(coedge);
  for (leaving_blend const& blend : blends) {
    ATTRIB_BLEND const* const att = blended_in_list(blend.coedge()->edge(), atts);
    if (!is_ATTRIB_CONST_ROUND(att) && !is_ATTRIB_VAR_BLEND(att)) return false;
  }

  auto const& [own, cw, cc] = blends;
  double const radius = own.size();
  QEL_TRACE(blend1_module_header, 40, "\n\tblend sizes this %g cw %g cc %g", radius, cw.size(), cc.size());
  // At a vertex of mixed convexity the sizes do not count: the edge that differs from two alike is
  // the distinguished one.
  if (!vertex_univex(coedge->start())) {
    bool const others_convex = cw.face_face()->convex();
    return cc.face_face()->convex() == others_convex && own.face_face()->convex() != others_convex;
  }
  if (clearly_largest(radius, cw.size(), cc.size())) return true;
  // Three equal constant radii also serve, and then each of the edges qualifies.
  return radius > QELresabs && std::fabs(cw.size() - radius) < QELresabs && std::fabs(cc.size() - radius) < QELresabs &&
         std::ranges::none_of(blends, &leaving_blend::variable);
}

bool rb_vtx_blnd_possible(VERTEX* vertex, COEDGE* coedge, ENTITY_LIST const& atts, opt_ref<bool> odd) {
  QEL_TRACE(blend1_module_header, 30, "\nExamining vertex for rolling ball vb configuration");
  // With exactly three edges, the coedge and its two neighbours cover the whole vertex.
  if (!v_blend_opt_rb.on() || num_edges_at_vertex(vertex) != 3 || cuspate(vertex)) return false;
  corner_blends const blends = blends_at_start_of(coedge);
  if (std::ranges::all_of(blends, &leaving_blend::variable)) return false;

  // The test gathers the blends anew from each candidate, so that its own neighbours are compared.
  // Among several that qualify, the coedge passed in wins.
  auto const distinguished = std::ranges::find_if(
      blends, [&](leaving_blend const& blend) { return rb_vbl_distinguished_edge(blend.coedge(), atts); });
  if (distinguished == blends.end()) return false;

  QEL_TRACE(blend1_module_header, 30, "\nRolling ball vbl could be possible");
  bool const own_found = crossing_found(distinguished->coedge(), atts);
  bool const far_found = crossing_found(clockwise_neighbour(distinguished->coedge()), atts);
  if (!own_found || !far_found) {
    QEL_TRACE(blend1_module_header, 30, "\nMissing spring curve intersections");
    return false;
  }
  QEL_TRACE(blend1_module_header, 30, "\nRolling ball_vbl will work");
  // Written on success alone; true if the coedge passed in is itself the distinguished one.
  odd.set(distinguished == blends.begin());
  return true;
}

}  // namespace qel
