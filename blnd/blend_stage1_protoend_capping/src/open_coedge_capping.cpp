/*
 * Closes the open end of a blend at one coedge by searching for a cap and imprinting it on the
 * body that carries the open faces. cap_open_coedge first picks a route, which decides the two
 * faces the search starts from, and then drives a cap_search: find_best must succeed before
 * imprint_best, which dereferences the state it chose. Intersections found on the way collect in a
 * list that cap_search lends to the shared cap_info, and they are either passed on to the cap or
 * dropped. Coedges that bound the result go back to the caller, and become tolerant where a
 * coarser resolution was used.
 */
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/search_states.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_imprint.hpp"
#include "blnd/blend_stage1_protoend_capping/src/external_step.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// With none, cap_open_coedge gives up before it builds any search state.
enum class cap_route {
  none,        // at a cusp, or with nothing to start from
  trim_blend,  // the face ahead cuts the blend off
  extend_face  // the face ahead has to be extended to meet the blend
};

// The tests run from the most specific evidence to the least: a cap already lying across the
// adjacent coedge, then faces named by the caller, then the convexity of an edge. Without an
// adjacent coedge or given faces the answer is none, so trim_blend implies that adjacent exists.
cap_route route_at(COEDGE* open, COEDGE* adjacent, COEDGE* next, bool convex, bool faces_given) {
  bool const in_sheet = adjacent && get_owning_body(adjacent) == get_owning_body(open);
  if (in_sheet && cap_face_of(adjacent->partner()))
    return coed_univex(adjacent->partner()) ? cap_route::trim_blend : cap_route::extend_face;
  if (faces_given) return cap_route::extend_face;
  // The open end of a neighbouring blend has nothing behind it that could be extended.
  if (in_sheet && !adjacent->partner()->face()->geometry()) return cap_route::trim_blend;

  COEDGE const* crossed = in_sheet ? next : adjacent;
  if (!crossed) return cap_route::none;
  int const convexity = cap_edge_convexity(crossed->edge());
  // For a convex blend, a tangent or convex edge trims and a plain concave one extends; for a
  // concave blend the last two swap. This test comes before the knife test, so an edge flagged
  // both tangent and knife still trims.
  if (convexity & (cvty_tangent | (convex ? cvty_convex : cvty_concave))) return cap_route::trim_blend;
  return convexity & cvty_knife ? cap_route::none : cap_route::extend_face;
}

double bend_across(FACE const* face, EDGE const* border) {
  return std::abs(outward_surface(face)->point_cross(edge_mid_pos(border), edge_mid_dir(border)));
}

std::optional<double> coarser_resolution(COEDGE const* open, COEDGE const* adjacent) {
  std::optional<double> resolution;
  // An empty result leaves the search at QELresabs and also skips the tolerant pass at the end of
  // cap_open_coedge.
  if (caps_keep_local_tolerances()) return resolution;
  for (COEDGE const* coedge : {open, adjacent}) {
    double tolerance = 0.0;
    if (coedge && walk_connected_find_max_tolerance(coedge->edge(), tolerance))
      resolution = std::max(QELresabs, 2.0 * tolerance);
  }
  return resolution;
}

// Gives each shell of the cap a copy of the intersection, on a face that stands for `stood_for`. True if one has it.
bool hand_to_cap(BODY* cap, ATTRIB_FACEINT* known, FACE const* stood_for, FACE* against, bool transpose) {
  bool found = false;
  for (SHELL* shell : shells_of(cap)) {
    for (FACE* face : faces_of(shell)) {
      if (cap_face_of(face) != stood_for) continue;
      found = true;
      if (find_faceint(face, against)) continue;
      ATTRIB_FACEINT* const copy = copy_attrib_faceint(known, face);
      // The record was made with its owner's side first. When the copy sits on the other face of
      // the pair, both the face it points to and each intersection line must change sides.
      if (transpose) {
        copy->set_face(against);
        for (surf_surf_int& line : records_of(copy->edit_intersect())) line.transpose();
      }
      break;
    }
  }
  return found;
}

// Whether a part of the cap closes nothing, but fills a hole that the cap has passed.
bool fills_a_hole(BODY const* cap, cap_open_faces const& open_faces) {
  return std::ranges::any_of(faces_of(cap), [&](FACE const* part) { return lies_off_blend(part, open_faces); });
}

// Owns the list that info_->face_ints points to for as long as the object lives. A copy would
// leave that pointer on the wrong list, hence no copying.
class cap_search {
 public:
  explicit cap_search(cap_info* info) : info_(info) { info_->face_ints = &face_ints_; }
  cap_search(cap_search const&) = delete;
  cap_search& operator=(cap_search const&) = delete;
  ~cap_search() {
    info_->face_ints = nullptr;
    clean_up_model(init_attrib_efint_list);
  }

  bool find_best(dfs_state_ptr root, cap_scorer& scorer) {
    double best_score = cap_right;
    dfs_state_ptr found = perform_depth_first_search(std::move(root));
    while (found) {
      auto* const state = static_cast<external_cap_state*>(found.get());
      bool may_delete = false;
      double const score = scorer.score(state, tool_coedges(state, false), may_delete);
      // Lower is better, but nothing below cap_right is accepted. A later state must beat the best
      // strictly, so of two equal scores the first stays.
      if (score >= cap_right && (!best_ || score < best_score) &&
          !fills_a_hole(state->cap_sheet(), *info_->open_faces)) {
        best_ = state;
        best_score = score;
        may_delete_ = may_delete;
        // No accepted score can be lower than this, so searching on could not improve it.
        if (score == cap_right) break;
      }
      found = found->parent();
      found = perform_depth_first_search(std::move(found));
    }
    if (!best_) lose_face_ints();
    return best_ != nullptr;
  }

  bool imprint_best(ENTITY_LIST& bounding, bool& deleted) {
    BODY* const cap = best_->cap_sheet();
    // The cap leaves the state before the state is released. From here on this method answers for
    // it, and deletes it if the imprint fails.
    best_->set_cap_sheet(nullptr);
    for (FACE* face : faces_of(cap)) lose_attribs<ATT_COPY_MARKER>(face);
    for (EDGE* edge : edges_of(cap)) lose_attribs<ATT_COPY_MARKER>(edge);
    hand_over_face_ints(cap);
    // This reads the coedge of the best state, so it has to come before the reset.
    ENTITY_LIST kept = tool_coedges(best_.get(), true);
    best_.reset();

    bool const concave = !info_->convex;
    if (!cap_imprint(cap, info_->open_faces->body(), info_->open_faces, concave, info_->end, may_delete_, deleted,
                     &face_ints_, &kept)) {
      cap_delete_body(cap);
      return false;
    }
    for (COEDGE* coedge : kept.array<COEDGE>()) bounding.add(cap_coedge_across(coedge, concave));
    return true;
  }

 private:
  ENTITY_LIST tool_coedges(cap_state const* state, bool partners) const {
    ENTITY_LIST found;
    find_tool_coeds(state->coedge()->partner(), info_->open_faces, info_->end == at_start, partners, found);
    return found;
  }

  void lose_face_ints() {
    for (ENTITY* attrib : face_ints_) {
      if (!attrib->is_lost()) attrib->lose();
    }
    face_ints_.clear();
  }

  // What the search found out about faces of the blank holds for the cap faces that extend them.
  void hand_over_face_ints(BODY* cap) {
    for (ATTRIB_FACEINT* known : face_ints_.array<ATTRIB_FACEINT>()) {
      FACE* const owner = entity_cast<FACE>(known->owner());
      if (known->is_lost() || get_owning_body(owner) != info_->blank) continue;
      // The cap face may stand for either face of the pair. The far face is tried first, with
      // sides swapped, and the owner only if no cap face stands for the far one.
      if (!hand_to_cap(cap, known, known->face(), owner, true)) hand_to_cap(cap, known, owner, known->face(), false);
      known->lose();
    }
    face_ints_.clear();
  }

  cap_info_ptr info_;
  ENTITY_LIST face_ints_;
  use_handle<external_cap_state> best_;
  bool may_delete_ = true;
};

}  // namespace

// Looks along the loop of a sharp crossed edge for a smooth border whose midpoint lies on the same
// curve, and returns the face beyond it if that bends less across the border than the crossed
// face. With bends of 0 for the wall and 0.2 for the crossed face the wall is taken; with equal
// bends it is not. A given target rules out other walls.
FACE* wall_above_older_round(COEDGE const* crossed, FACE const* target) {
  if (!crossed || !crossed->edge()->geometry() || bl_edge_mid_smooth(crossed->edge())) return nullptr;
  curve const& line = crossed->edge()->geometry()->equation();
  for (COEDGE const* next : {crossed->previous(), crossed->next()}) {
    FACE* const wall = next != crossed && next->partner() ? next->partner()->face() : nullptr;
    EDGE* const border = next->edge();
    if (wall && (!target || wall == target) && border->geometry() && line.test_point_tol(edge_mid_pos(border)) &&
        bl_edge_mid_smooth(border) && bend_across(wall, border) < bend_across(crossed->face(), border) - QELresmch)
      return wall;
  }
  return nullptr;
}

// When start_face is given, far_face must be too, unless the route trims. On failure bounding is
// empty and deleted is false.
bool cap_open_coedge(COEDGE* open, COEDGE* adjacent, COEDGE* next, cap_info* info, cap_scorer* scorer,
                     ENTITY_LIST& bounding, opt_ref<bool> deleted, FACE* start_face, FACE* far_face) {
  deleted.set(false);
  bounding.clear();
  // A wall found here counts as a given face in route_at, and is paired with the face across the
  // adjacent edge.
  if (FACE* const wall = start_face ? nullptr : wall_above_older_round(adjacent, info->preferred_face)) {
    start_face = wall;
    far_face = adjacent->partner()->face();
  }
  cap_route const route = route_at(open, adjacent, next, info->convex, start_face != nullptr);
  if (route == cap_route::none) return false;

  VERTEX const* vertex = info->end == at_start ? open->start() : open->end();
  double const tolerance = std::max(vertex->get_tolerance(), QELresabs);
  bool const trims = route == cap_route::trim_blend;
  FACE* const first = trims ? adjacent->face() : start_face ? far_face : adjacent->partner()->face();
  FACE* const second = trims ? open->face() : start_face ? start_face : adjacent->face();
  std::optional<double> const resolution = coarser_resolution(trims ? open : nullptr, adjacent);
  {
    // Declared before the search, so the looser resolution also covers the search's own clean-up,
    // and ends before the tolerances are checked below.
    tolerance_scope const loose(QELresabs, resolution.value_or(QELresabs));
    cap_search search(info);
    auto root = make_handle<external_cap_state>(vertex->position(), first, second, info, tolerance, nullptr, true);
    // When extending, adjacent can be null only if the caller named the faces.
    if (!trims && adjacent) root->set_edge(adjacent->edge(), cap_sharp_edge);
    bool faces_gone = false;
    if (!search.find_best(root, *scorer) || !search.imprint_best(bounding, faces_gone)) return false;
    deleted.set(faces_gone);
  }
  if (resolution) {
    for (COEDGE* coedge : bounding.array<COEDGE>()) check_replace_tolerant(coedge, bounding);
  }
  return true;
}

// Walks the ring without its first coedge, backwards unless at the start, and skips ahead to the
// first coedge on a blend face. For a ring r0, r1, r2, r3 with only r2 on the blend, the start
// yields r2, r3 and the end r2, r1; if caps join only edges of the blend, both yield r2.
void find_tool_coeds(COEDGE* from, cap_open_faces const* open_faces, bool at_start, bool partners, ENTITY_LIST& found) {
  std::vector<COEDGE*> others = ring_of(from);
  others.erase(others.begin());
  if (!at_start) std::ranges::reverse(others);

  bool take_the_rest = false;
  for (COEDGE* coedge : others) {
    FACE const* face = cap_face_of(coedge);
    if (!take_the_rest && !(face && open_faces->is_blend_face(face))) continue;
    take_the_rest = !caps_join_only_edges_of_the_blend();
    found.add(partners ? coedge->partner() : coedge);
  }
}

// Updates both the caller's pointer and the list, since replacing an edge replaces its coedges.
void check_replace_tolerant(COEDGE*& coedge, ENTITY_LIST& list) {
  EDGE* edge = coedge->edge();
  if (coedge->is_lost() || !edge->geometry()) return;
  if (!is_TEDGE(edge) && calculate_edge_tolerance(edge) > QELresabs) {
    FACE const* face = coedge->face();
    // Face and sense are noted while the old coedge is still valid. The face alone would not do,
    // as a seam has two coedges on one face with opposite senses.
    relative_sense const sense = coedge->sense();
    list.remove(coedge);
    edge = replace_edge_with_tedge(edge);
    for (COEDGE* replacement : coedges_of(edge)) {
      if (replacement->face() == face && replacement->sense() == sense) coedge = replacement;
    }
    list.add(coedge);
  }
  // The ends are checked even if the edge was kept, and are read from the new edge if it was
  // replaced.
  for (blend_end const end : {at_start, at_end}) {
    VERTEX* const vertex = end == at_start ? edge->start() : edge->end();
    if (!is_TVERTEX(vertex) && calculate_vertex_tolerance(vertex) > QELresabs) replace_vertex_with_tvertex(vertex);
  }
}

}  // namespace qel
