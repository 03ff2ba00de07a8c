/*
 * Throws out whole chains of blend faces as soon as one face in them is risky. For each face a
 * risk_test walks the coedges, collects the smooth cross edges, and then looks at the edges and
 * vertices around those. All the tests share the set of rejected faces: a face in it no longer
 * counts as a good blend face, so one rejection can bring on the next. The attributes are taken
 * away only after the search has settled.
 */
#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_reblendhusk/src/blend_chains.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/geometry_check.hpp"

namespace qel {

namespace {

bool jumps(check_status_list const& faults) { return !faults.empty(); }

class risk_test {
 public:
  risk_test(FACE const* face, ENTITY_LIST const& rejected, double tol)
      : face_(face), att_(get_blend_attrib(face)), rejected_(rejected), tol_(tol) {}

  bool risky() {
    REBLEND_TRACE(30, "\n\tis_risky_blend_face called for blend face ", face_);
    // Read once, so that the whole test of a face goes by one setting. It adds the comparison of
    // radii, the fourth edge and the unstable vertex.
    bool const unstable_checks = new_unstable_vertex_checks.on();
    for (COEDGE const* coedge : coedges_of(face_)) {
      if (coedge->partner() && (is_spur(coedge) || runs_on_badly(coedge, unstable_checks))) return true;
    }
    // These tests read crosses_, so they have to follow the full walk above. Nothing clears that
    // list, so an object serves for one call.
    return std::ranges::any_of(crosses_, [&](COEDGE const* cross) { return beside_unhealed_edge(cross); }) ||
           (unstable_checks &&
            (std::ranges::any_of(crosses_, [&](COEDGE const* x) { return has_sharp_fourth_edge(x); }) ||
             ends_at_unstable_vertex()));
  }

 private:
  // Traces the reason and gives true, so that a test can report and answer in one return
  // statement.
  static bool because(char const* why) {
    REBLEND_TRACE(30, why, " - bl face risky");
    return true;
  }

  // A rejected face keeps its attribute until the search is over, so is_bl_face alone would still
  // count it.
  bool is_good(FACE const* face) const { return is_bl_face(face) && !rejected_.contains(face); }

  // An edge that runs out into the face and back.
  static bool is_spur(COEDGE const* coedge) {
    return is_seam(coedge) && (coedge->next() == coedge->partner() || coedge->previous() == coedge->partner()) &&
           because(" wire edge with open end found");
  }

  // Collects the coedges across which the blend goes on.
  bool runs_on_badly(COEDGE const* coedge, bool compare_radii) {
    if (!is_edge_tangential(coedge, tol_) || is_spring_coedge(coedge)) return false;
    FACE const* const across = face_across(coedge);
    if (!is_good(across)) return because("\n\t\tno blend face, or a bad one, across a smooth cross edge");
    // Two blend faces that meet at a joint and share a support should be parts of one round, so
    // their radii are compared. Without a common support a difference is let pass.
    if (compare_radii && !is_spring_coedge(coedge->partner())) {
      ATTRIB_BLEND const* const other = get_blend_attrib(across);
      auto const shared = [&](ENTITY const* support) { return rests_on(other, support); };
      if (std::ranges::any_of(att_->supports(), shared) && !blend_radii_similar(att_, other, radius_tolerance())) {
        return because("\n both faces have same support face\n but radii are not similar");
      }
    }
    crosses_.push_back(coedge);
    return false;
  }

  double radius_tolerance() const {
    constexpr double by_default = 0.05;
    // A tolerance set on the body goes before the default.
    ATTRIB_RQ_AGGR_REBLEND const* const settings = find_aggr_reblend(get_owning_body(face_));
    return settings ? settings->analyze_tol() : by_default;
  }

  static std::vector<EDGE*> edges_at_ends_of(COEDGE const* cross) {
    std::vector<EDGE*> edges = edges_around(cross->start());
    // A closed cross edge has one vertex for both ends, and its edges are then taken only once.
    if (cross->end() != cross->start()) std::ranges::copy(edges_around(cross->end()), back_inserter(edges));
    return edges;
  }

  // Among the edges at its ends that lie between faces which are no rounds.
  bool beside_unhealed_edge(COEDGE const* cross) const {
    for (EDGE const* edge : edges_at_ends_of(cross)) {
      FACE const *const one = edge->coedge()->face(), *const other = face_across(edge->coedge());
      // A rejected round is not good, so the edges beside it are looked at like those between
      // plain faces.
      if (!other || is_good(one) || is_good(other) || !edge->geometry()) continue;
      // The reasons are tried in turn: the edge is on record as not healed, a surface beside it
      // has a break in its tangents, or its own curve has one.
      if (ATTRIB_RQ_ENT_GEOMBUILD_EDGE const* record = find_att_edge_geombuild(edge); record && record->not_healed()) {
        return because("\n\t\tan edge is not healed");
      }
      for (FACE const* support : {one, other}) {
        if (support != face_ && support->geometry() &&
            jumps(d3_sf_check(support->geometry()->equation(), {check_non_G1})))
          return because(" not G1 healed - \n\t~ok sup face");
      }
      if (jumps(d3_cu_check(edge->geometry()->equation(), {check_non_G1}))) return because(" not G1 healed)");
    }
    return false;
  }

  // Where the supports change at a joint, they must do so smoothly.
  bool has_sharp_fourth_edge(COEDGE const* cross) const {
    if (face_across(cross) == face_ || !is_good(face_across(cross))) return false;
    for (EDGE const* edge : edges_at_ends_of(cross)) {
      COEDGE const* const coedge = edge->coedge();
      // This asks is_bl_face and not is_good, so here the edges of rejected rounds are passed
      // over, unlike in beside_unhealed_edge.
      if (!coedge->partner() || is_bl_face(coedge->face()) || is_bl_face(face_across(coedge))) continue;
      if (!is_edge_tangential(coedge, tol_)) return because("\nfound a non smooth 4th edge for a closed cross edge !");
    }
    return false;
  }

  bool ends_at_unstable_vertex() const {
    for (COEDGE const* coedge : coedges_of(face_)) {
      // What remains are the coedges where the blend stops: no spring, no good blend face beyond,
      // and no closed end.
      if (is_spring_coedge(coedge) || is_good(face_across(coedge)) || is_closed(coedge_mid_pos(coedge), att_)) continue;
      if (is_unstable(coedge->start()) || is_unstable(coedge->end())) {
        return because("\n found unstable vertex: face is risky");
      }
    }
    return false;
  }

  // More than three edges meet there, apart from those between two rounds.
  bool is_unstable(VERTEX const* vertex) const {
    constexpr int most_edges = 3;
    std::vector<EDGE*> const edges = edges_around(vertex);
    auto const between_rounds = [&](EDGE const* edge) {
      return is_good(edge->coedge()->face()) && is_good(face_across(edge->coedge()));
    };
    // With five edges of which two lie between good rounds, three are left and the vertex is
    // stable; with only one such edge, four are left and it is not.
    return std::ssize(edges) > most_edges &&
           std::ssize(edges) - std::ranges::count_if(edges, between_rounds) > most_edges;
  }

  FACE const* face_;
  ATTRIB_BLEND* att_;
  ENTITY_LIST const& rejected_;
  double tol_;
  std::vector<COEDGE const*> crosses_;  // smooth, and no springs
};

}  // namespace

int reject_risky_blend_chains(blend_chains& chains, double tol) {
  ENTITY_LIST rejected;
  // A rejection may make its neighbours risky, so the search goes on until it finds nothing more.
  for (bool found = true; found;) {
    found = false;
    for (ENTITY_LIST& sequence : chains.sequences) {
      auto const is_risky = [&](FACE const* face) { return risk_test(face, rejected, tol).risky(); };
      // An emptied sequence has no risky face and is passed over. Since another pass needs a
      // sequence that was emptied in the last one, the loop must end.
      if (std::ranges::none_of(sequence.array<FACE>(), is_risky)) continue;
      // The faces must be taken over before the list is cleared. The empty sequence keeps its
      // place, so nothing shifts under the loop.
      rejected.add(sequence);
      sequence.clear();
      found = true;
    }
  }
  // Only now, since the tests above still read the attributes of the faces they look at.
  for (FACE const* face : rejected.array<FACE>()) remove_blend_attribute(face, chains.faces, chains.atts);
  return rejected.count();
}

}  // namespace qel
