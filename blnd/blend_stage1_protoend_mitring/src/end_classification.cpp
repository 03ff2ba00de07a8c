/*
 * Works out what kind of mitre two blends make at their common vertex and records it in the site
 * for the steps that place the ends. The body is read first: classify_mitre_vertex finds the
 * coedges, shared faces and convexities, and from these sets four_edge_mixed.
 * classify_mitre_sheets must follow it, since both the choice of spring and the making of the
 * mitre surface read that flag. one_intervening_edge comes last, because its walk round the vertex
 * looks for the face under the springs found by then.
 */
#include "blnd/blend_stage1_protoend_mitring/src/end_classification.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_stage1_proto/end_supports.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_surface.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/crossing_cylinders.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// Whether, in the loops on that side, the blend's coedges run towards the vertex. Its spring then starts at the corner.
bool arrives(mitre_role role, mitre_side const& side) { return (role == this_blend) == (side.which == left_side); }

// The two blends are treated as one path through the vertex: this blend is forward if its edge
// ends there, the other if its edge starts there. A flank takes its coedge by the section's own
// left, which need not be the left of the mitre.
void read_blend(mitre_site& site, mitre_role role, segend* section) {
  mitred_blend& blend = site.blends[role];
  EDGE const* edge = section->blend_edge;
  blend.section = section;
  blend.forward = site.vertex == (role == this_blend ? edge->end() : edge->start());
  blend.cross_partner = section->cross_sh_coed->partner();
  blend.face = blend.cross_partner->face();
  for (mitre_side* side : {&site.left, &site.right}) {
    mitre_flank& flank = side->flanks[role];
    flank.edge_coedge = side_coedge(edge, site.section_left(role, *side) ? left_side : right_side);
    flank.corner_end = arrives(role, *side) ? at_start : at_end;
    if (!flank.edge_coedge) bl_sys_error(BL_MITRE_TOO_CMPLX, edge, site.vertex);
  }
}

// With the supports known, a side is shared when both blends have the same lateral face there. The
// lookup stops at the first blend that fails, so the arrays may stay partly null; they are read
// only when both lookups succeeded. Otherwise a side is shared when its lateral coedge is itself
// the edge coedge of the other blend.
void find_shared_faces(mitre_site& site) {
  support_entity *on_left[2] = {}, *on_right[2] = {};
  bool const supports_known =
      shared_supports_are_told_by_the_sheet() && std::ranges::all_of(mitre_roles, [&](mitre_role role) {
        return bl_find_blend_supports(site.blends[role].face, on_left[role], on_right[role], site.blends[role].forward);
      });
  for (mitre_side* side : {&site.left, &site.right}) {
    auto const& supports = side->which == left_side ? on_left : on_right;
    side->same_face = supports_known ? supports[this_blend]->lateral_face() == supports[other_blend]->lateral_face()
                                     : side->lateral_coedge() == side->flanks[other_blend].edge_coedge;
  }
}

// A side with a shared face keeps the values it had. A smooth edge counts as convex, so between
// convex blends it gives same_cvxty true and between concave ones false.
void classify_lateral_edge(mitre_side& side, bool convex) {
  if (side.same_face) return;
  bl_ed_convexity const kind = bl_edge_mid_convex(side.lateral_coedge()->edge());
  side.lateral_smooth = is_smooth_convexity(kind);
  side.same_cvxty = convex == (is_convex_kind(kind) || kind == bl_ed_smooth);
}

void find_spring(mitre_site const& site, mitre_role role, mitre_side& side) {
  mitre_flank& flank = side.flanks[role];
  // A blend that has run on past the vertex and closed into a ring has only its back face at the seam.
  if (!site.blends[role].face->geometry()) site.fail(BL_MITRE_AWRY);
  flank.spring = spring_beside_end(site, role, side);
  if (is_valid_mitre_spring(flank.spring, flank.use_support)) return;
  QEL_TRACE(blend1_module_header, 10, "\n\nDegenerate spring curve. Too complex for mitreing.");
  site.fail(BL_MITRE_TOO_CMPLX);
}

void refuse_mated_spring(mitre_site const& site, COEDGE const* spring) {
  if (!spring->partner() || !find_expblend_attrib(spring->partner()->face())) return;
  QEL_TRACE(blend1_module_header, 10, "\nMating blend surface all along one coedge. Too complex for mitreing.");
  site.fail(BL_MITRE_AWRY);
}

// Where tangency is not told blend by blend, both rounds read the marker of this blend's face and
// differ only in the section side. A face without a marker, or a marker without its blend, counts
// as not tangent.
bool both_tangent(mitre_site const& site, mitre_side const& side) {
  return std::ranges::all_of(mitre_roles, [&](mitre_role role) {
    FACE const* face = site.blends[tangency_is_told_blend_by_blend() ? role : this_blend].face;
    ATTRIB_EXPBLEND const* marker = find_expblend_attrib(face);
    return marker && marker->imp_blend() &&
           marker->imp_blend()->continuity(side_from_flag(site.section_left(role, side))) >= slope_continuous;
  });
}

// A coedge that arrives at the vertex is followed by one that leaves it; a coedge that leaves is
// preceded by one that arrives.
COEDGE* neighbour_at_vertex(COEDGE const* coedge, bool arriving) {
  return arriving ? coedge->next() : coedge->previous();
}

// Walks round the vertex, away from the blended edge, to the face on which the spring lies.
COEDGE const* coedge_on_support(mitre_site const& site, mitre_role role, mitre_flank const& flank) {
  FACE const* support = find_support_face(flank.spring, site.blended_edge(role));
  COEDGE const* coedge = flank.edge_coedge;
  // The number of coedges leaving the vertex bounds the walk. A full turn, or the count running
  // out, gives back the starting coedge. A missing partner ends the walk with null, which
  // one_intervening_edge allows for.
  for (auto steps = coedges_leaving(site.vertex).size(); support && coedge && coedge->face() != support; --steps) {
    // The partner of the neighbour runs to or from the vertex just as the coedge before it did, so
    // one flag serves for the whole walk.
    coedge = neighbour_at_vertex(coedge, flank.corner_end == at_start)->partner();
    if (coedge == flank.edge_coedge || steps == 0) return flank.edge_coedge;
  }
  return coedge;
}

}  // namespace

void read_mitred_blends(mitre_site& site, segend* this_segend, segend* other_segend) {
  // Set before read_blend, which tells each blend's direction by comparing the ends of its edge
  // with this vertex.
  site.vertex = this_segend->blend_vertex;
  site.convex = bl_edge_mid_cvx(this_segend->blend_edge);
  if (bl_edge_mid_cvx(other_segend->blend_edge) != site.convex) bl_sys_error(BL_NO_MITRE_MIXED, site.vertex);
  site.body_box = get_body_box(get_owning_body(this_segend->blend_edge));
  read_blend(site, this_blend, this_segend);
  read_blend(site, other_blend, other_segend);
}

// In the loop of the blend face, a spring that starts at the corner follows the end coedge, and
// one that ends there precedes it.
COEDGE* spring_beside_end(mitre_site const& site, mitre_role role, mitre_side const& side) {
  COEDGE const* across = site.blends[role].cross_partner;
  if (!arrives(role, side)) return across->previous();
  return site.four_edge_mixed && !is_spring_edge(across->next()->edge()) ? across->next()->next() : across->next();
}

bool classify_mitre_vertex(mitre_site& site, segend* this_segend, segend* other_segend) {
  read_mitred_blends(site, this_segend, other_segend);
  find_shared_faces(site);

  mitre_side &left = site.left, &right = site.right;
  for (mitre_side* side : {&left, &right}) {
    // Needs same_face, so the shared faces are found before this loop. On false the site is left
    // only partly filled.
    if (!intercepts_mitre_compatible(site.intercept_of(this_blend, *side), site.intercept_of(other_blend, *side),
                                     site.convex, side->same_face)) {
      return false;
    }
    classify_lateral_edge(*side, site.convex);
  }
  // Two blends of one land that rest on earlier blends beside it have none there.
  bool const have_lateral_edges =
      !mitres_beside_earlier_blends_are_plain() || std::ranges::none_of(std::array{&left, &right}, [](auto* side) {
        return side->lateral_coedge() == side->flanks[other_blend].edge_coedge;
      });
  // Mixed means that one lateral edge has the convexity of the blends and the other has not. For
  // convex blends with a convex edge on the left and a concave one on the right, same_cvxty is
  // true and false, so the mitre is mixed. same_cvxty means something only on a side without a
  // shared face, hence the first two tests.
  bool const mixed = !left.same_face && !right.same_face && have_lateral_edges && left.same_cvxty != right.same_cvxty;
  // A smooth edge takes the mitre out of the four-edge case. For concave blends with a concave
  // left edge and a smooth right one, same_cvxty is true and false, yet smooth_lateral is set and
  // four_edge_mixed is not.
  site.smooth_lateral = mixed && mixed_mitres_may_have_a_smooth_side() && (left.lateral_smooth || right.lateral_smooth);
  site.four_edge_mixed = mixed && !site.smooth_lateral;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nthis_fwd ", site.blends[this_blend].forward, " other_fwd ",
                  site.blends[other_blend].forward, "\nbl_convex ", site.convex, "\nsame_left ", left.same_face,
                  " same_right ", right.same_face, "\nsame_left_cvxty ", left.same_cvxty, " same_right_cvxty ",
                  right.same_cvxty, "\nfour_edge_mixed ", site.four_edge_mixed);
  return true;
}

void classify_mitre_sheets(mitre_site& site) {
  mitre_side &left = site.left, &right = site.right;
  // A four-edge mitre gets no mitre surface here, so mitre_surface stays as it was.
  if (!site.four_edge_mixed) {
    site.mitre_surface =
        find_bl_mitre_surface(left.flanks[this_blend].edge_coedge, left.flanks[other_blend].edge_coedge);
  }
  for (mitre_role const role : mitre_roles) {
    // Comes before the surface is taken, as it raises an error for a face that has no geometry.
    for (mitre_side* side : {&left, &right}) find_spring(site, role, *side);
    mitred_blend& blend = site.blends[role];
    blend.surf = outward_surface(blend.face);
    QEL_TRACE_ITEMS(blend1_module_header, 30, role == this_blend ? "\nthis" : "\nother",
                    " blend face :", shown(bl_debug_face, blend.face, 3));
  }
  if (!mitred_springs_may_have_mates()) {
    for (mitre_side const* side : {&left, &right}) refuse_mated_spring(site, side->flanks[this_blend].spring);
  }
  // The tangent flags are worked out only if at least one side has a shared face.
  if (left.same_face || right.same_face) {
    left.tangent = both_tangent(site, left);
    right.tangent = both_tangent(site, right);
    // Here one answer holds for the whole mitre: if left is tangent and right is not, both become
    // false.
    if (!tangency_is_told_blend_by_blend()) left.tangent = right.tangent = left.tangent && right.tangent;
  }
  site.cone_case = cone_special_case(site.blends[this_blend].surf.get(), site.blends[other_blend].surf.get());
}

bool one_intervening_edge(mitre_site const& site, mitre_side const& side) {
  auto const adjoin = [&side](COEDGE const* own, COEDGE const* other) {
    return own && other &&
           neighbour_at_vertex(own, side.which == left_side)->partner() ==
               neighbour_at_vertex(other, side.which == right_side);
  };
  mitre_flank const &own = side.flanks[this_blend], &other = side.flanks[other_blend];
  // The edge between two supports that lie beyond the face round the vertex does not reach that.
  COEDGE const* const end_of_own = support_side_coedge(site.intercept_of(this_blend, side));
  COEDGE const* const end_of_other = support_side_coedge(site.intercept_of(other_blend, side));
  // The edges on which the two intercepts lie are compared first, since supports beyond the faces
  // at the vertex cannot be reached by the tests below.
  if (end_of_own && end_of_other && end_of_own->edge() == end_of_other->edge()) return true;
  // Two coedges adjoin if their neighbours at the vertex are partners, that is, the two sides of
  // one edge. This is tried from the blended edges themselves, then from the faces that carry the
  // springs.
  return adjoin(own.edge_coedge, other.edge_coedge) ||
         adjoin(coedge_on_support(site, this_blend, own), coedge_on_support(site, other_blend, other));
}

}  // namespace qel
