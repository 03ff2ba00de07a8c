/*
 * Finds the faces of a body that are constant rounds and hands them on to be grouped into
 * sequences. Both entry points first declare the faces that pass the round test, then gather the
 * declarations as attributes and return what process_list_of_blend_faces makes of them. The
 * attribute on a face links the steps: declaring writes it, and the extension and the gathering
 * read it. One entry point takes a whole body; the other takes chosen faces, tests their
 * neighbours as well and carries recognised rounds on across spline faces.
 */
#include "blnd/blend_reblendhusk/recognition.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_reblendhusk/explicit_rounds.hpp"
#include "blnd/blend_reblendhusk/src/blend_chains.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/circular_coedge.hpp"
#include "blnd/blend_reblendhusk/src/mutual_supports.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "blnd/blend_reblendhusk/src/round_face_test.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

bool test_blend_face(FACE* face, double tol, opt_ref<ENTITY_LIST> smooth_edges) {
  return test_const_round_face(face, tol, smooth_edges);
}

// A face on which a round rested when it was declared may have gone since. The round is then one on a single face.
void drop_outdated_declaration(FACE const* face) {
  auto* const round = entity_cast<ATTRIB_CONST_ROUND>(get_blend_attrib(face));
  if (round && !(round->left_face() && round->right_face())) round->lose();
}

// Declares those that look like rounds, and gives them with those that were declared before.
ENTITY_LIST declare_rounds(std::vector<FACE*> const& faces, double tol, opt_ref<ENTITY_LIST> smooth_edges = NULL_REF) {
  ENTITY_LIST found, tested;
  for (FACE* face : faces) {
    // This must come before is_bl_face. Otherwise a face whose declaration has lost a support
    // would count as declared and would not be tested anew.
    drop_outdated_declaration(face);
    bool const declared = is_bl_face(face);
    if (!declared && !test_blend_face(face, tol, smooth_edges)) continue;
    found.add(face);
    // Holds just the faces that passed the test in this call, while found has the older
    // declarations too. The pass for swinging faces gets the two lists apart.
    if (!declared) tested.add(face);
  }
  REBLEND_TRACE(20, "\n\nnumber of blend faces found initially ", found.count());
  process_spr_spr_adj_faces(found, tol);
  process_swinging_faces(tested, found);
  return found;
}

// Follows a recognised round onto a spline face that goes on between the same supports.
class spline_extension {
 public:
  spline_extension(ENTITY_LIST const& given, ENTITY_LIST const& smooth_edges, double tol)
      : given_(given), smooth_edges_(smooth_edges), tol_(tol) {}

  // The list grows as it is walked.
  void extend(ENTITY_LIST& kept) const {
    for (ENTITY* entity : kept) {
      auto const* const face = static_cast<FACE const*>(entity);
      auto* const round = entity_cast<ATTRIB_CONST_ROUND>(get_blend_attrib(face));
      if (!given_.contains(face) || !is_simple(face) || !round || !round->left_face() || !round->right_face()) continue;
      for (COEDGE const* coedge : coedges_of(face)) {
        if (!goes_on_across(coedge, *round)) continue;
        declare_alike(coedge->partner(), *round);
        kept.add(face_across(coedge));
      }
    }
  }

 private:
  // The face has the round's sides, and a middle of its own.
  static void declare_alike(COEDGE const* joint, ATTRIB_CONST_ROUND& round) {
    // The joint is the new face's own coedge, so the coedges next to it are the two sides. They
    // run in opposite senses round the loop, so their difference adds up: (0,0,1) for the right
    // less (0,0,-1) for the left gives (0,0,2), a normal along the right side.
    COEDGE const *right = joint->next(), *left = joint->previous();
    if (face_across(right) != round.right_face()) std::swap(right, left);
    plane const middle(interpolate(0.5, coedge_mid_pos(left), coedge_mid_pos(right)),
                       coedge_mid_dir(right) - coedge_mid_dir(left));
    set_exp_const_round(joint->face(), round.left_face(), round.right_face(), round.radius(), round.convex(), middle,
                        /*open_at_start=*/true, /*open_at_end=*/true);
  }

  static bool is_simple(FACE const* face) {
    std::size_t const coedges = coedges_of(face).size();
    return has_one_loop(face) && (coedges == 3 || coedges == 4);
  }

  bool is_smooth(COEDGE const* coedge) const { return smooth_edges_.contains(coedge->edge()); }

  bool goes_on_across(COEDGE const* coedge, ATTRIB_CONST_ROUND& round) const {
    COEDGE const* const partner = coedge->partner();
    FACE const* const face = face_across(coedge);
    if (!face || !is_smooth(coedge) || !is_SPLINE(face->geometry()) || !given_.contains(face)) return false;
    // A face that already carries a round is refused. So a face declared by the walk is not
    // entered again, and the walk over the growing list comes to an end.
    if (rests_on(&round, face) || find<ATTRIB_CONST_ROUND>(face) || !is_simple(face) || !partner->geometry())
      return false;
    // The neighbours of the coedge on the present face must be two different supports of the
    // round. That shows the coedge to be an end of the round and not one of its sides.
    FACE const *const one = face_across(coedge->next()), *const other = face_across(coedge->previous());
    if (one == other || !rests_on(&round, one) || !rests_on(&round, other)) return false;
    double radius = 0.0;
    // Here the tolerance is a length: with 0.01 a round of radius 5 goes on across an arc of
    // radius 4.995, but not across one of 5.02.
    return circular(coedge, tol_, radius) && std::abs(radius - round.radius()) <= tol_ && is_smooth(partner->next()) &&
           is_smooth(partner->previous());
  }

  ENTITY_LIST const& given_;
  ENTITY_LIST const& smooth_edges_;
  double tol_;
};

// The faces with all those that meet them, if only at a vertex. Nothing where a boundary is open.
std::vector<FACE*> with_neighbours(ENTITY_LIST const& faces) {
  ENTITY_LIST all(faces);
  for (ENTITY const* face : faces) {
    for (VERTEX const* vertex : vertices_of(face)) {
      for (COEDGE const* coedge : coedges_leaving(vertex)) {
        // A single coedge without a partner empties the whole answer, and the caller then returns
        // 0 before it has changed the body.
        if (!coedge->partner()) return {};
        all.add(coedge->face());
      }
    }
  }
  return all.array<FACE>();
}

}  // namespace

int test_all_blend_faces(BODY* body, double tol) {
  REBLEND_TRACE(20, "\ntest_all_blend_faces called for body ", body, "\n\ttol=", tol);
  merge_edges_on_same_surfaces(body);
  declare_rounds(faces_of(body), tol);

  ENTITY_LIST atts;
  get_explicit_blend_faces(body, atts);
  std::vector<ENTITY_LIST> sequences;
  return process_list_of_blend_faces(body, atts, sequences, tol);
}

int test_for_blend_faces(ENTITY_LIST const& faces, std::vector<ENTITY_LIST>& sequences, double tol, bool merge_edges) {
  BODY* const body = get_owning_body(faces.first());
  auto const elsewhere = [&](ENTITY const* face) { return get_owning_body(face) != body; };
  if (!body || std::ranges::any_of(faces.array(), elsewhere)) return 0;
  std::vector<FACE*> const candidates = with_neighbours(faces);
  if (candidates.empty()) return 0;

  // The merging must come before smooth_edges is filled, since that list holds edges and merging
  // may do away with some. The candidates are faces, so they can be gathered earlier.
  if (merge_edges) merge_edges_on_same_surfaces(body);
  ENTITY_LIST smooth_edges;
  ENTITY_LIST kept = declare_rounds(candidates, tol, smooth_edges);
  spline_extension(faces, smooth_edges, tol).extend(kept);

  ENTITY_LIST atts;
  // Neighbours may have been declared too, but only the given faces are asked for their
  // attributes.
  get_explicit_blend_faces(faces, atts);
  return process_list_of_blend_faces(body, atts, sequences, tol);
}

}  // namespace qel
