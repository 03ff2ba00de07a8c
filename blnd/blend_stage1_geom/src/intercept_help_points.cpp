/*
 * Finds where the spine of a constant round ends because the ball's contact meets the boundary of
 * a support, and gives that place to the intersection as an entry or exit point. For each side the
 * last coedge of the blended sequence is found, and the face's boundary is walked away from it
 * until the iteration meets a crossing. The resulting surface positions are written into the
 * shared value of the SSI and completed there. A terminator found on the way is passed back by
 * reference and stops the search on the other side.
 */
#include "blnd/blend_stage1_geom/intercept_help_points.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_geom/offset_terminators.hpp"
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/blend_technology.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The first guess takes a single normal from each surface, which says little about the surface
// beyond a crease.
bool has_creases(surface const& sf) {
  return !sf.discontinuities(u_direction, 1).empty() || !sf.discontinuities(v_direction, 1).empty();
}

// Not where the spine simply goes on, nor where a vertex blend or a corner decides its end.
bool ends_at_intercept(blend_edge const* blended, blend_end end) {
  // The end is given in the sense of the edge and has to be turned into that of the blend_edge:
  // for a reversed one, at_start asks for the neighbour at its end.
  blend_edge const* const neighbour =
      blended->neighbour((blended->sense == REVERSED) == (end == at_start) ? at_end : at_start);
  // A blend_edge that is its own neighbour closes on itself, so it passes the first test whatever
  // the option says.
  if (neighbour && (neighbour == blended || !one_blend_serves_edges_between_the_same_faces()) && uses_proto_faces() &&
      neighbour->left_face(/*right=*/false) == blended->left_face(/*right=*/false) &&
      neighbour->left_face(/*right=*/true) == blended->left_face(/*right=*/true)) {
    return false;
  }
  ATTRIB_VBLEND const* const corner =
      find_vblend_attrib(end == at_start ? blended->edge->start() : blended->edge->end());
  if (corner && corner->bl_v_prop() != bl_v_bi_blend && corner->bl_v_prop() != bl_v_roll_on) return false;
  return spines_may_end_where_sequences_have_corners() || !neighbour || !(blended->start_corner || blended->end_corner);
}

// The walk along the boundary of one support, away from an end of the blended edge.
class boundary_search {
 public:
  // If the supports meet in this edge, the vertex is looked up beside the partner, which runs the
  // other way: its start lies at the end of the coedge. Otherwise the foot of the vertex on the
  // other surface has to do.
  boundary_search(COEDGE* coedge, COEDGE const* partner, FACE const* other_face, blend_end end, double offset)
      : coedge_(coedge),
        end_(end),
        offset_(offset),
        own_(outward_surface(coedge->face())),
        other_(outward_surface(other_face)),
        vertex_(end == at_end ? coedge->end_pos() : coedge->start_pos()),
        faces_meet_(partner && partner->face() == other_face),
        guess_(faces_meet_ ? foot_beside_coedge(*other_, vertex_, partner,
                                                end == at_end ? partner->start_param() : partner->end_param())
                                 .uv
                           : other_->find_foot(vertex_).uv) {}

  iter_code run() {
    std::vector<COEDGE*> boundary = ring_of(coedge_);
    // The first element stays in place, so a ring a, b, c, d is walked as a, d, c, b when going
    // back from the start.
    if (end_ == at_start) std::reverse(boundary.begin() + 1, boundary.end());
    iter_code status = iter_unknown_failure;
    // Element 0 is the coedge of the blended edge itself. With nothing else in the ring the status
    // stays at unknown failure.
    for (std::size_t i = 1; i < boundary.size(); ++i) {
      double const near_end = end_ == at_end ? boundary[i]->start_param() : boundary[i]->end_param();
      // Only the first coedge touches the vertex, where the tangent planes are taken; later ones
      // begin at the end nearest the walk.
      double const start = i == 1 ? first_guess(boundary[i], near_end) : near_end;
      status =
          iterate_to_coed_intercept(boundary[i], start, *own_, *other_, guess_, offset_, offset_, own_uv, other_uv);
      // Only running off the far end leads on to the next coedge. Any other result, success or
      // failure, ends the walk.
      if (status != (end_ == at_end ? iter_off_crv_end : iter_off_crv_start)) break;
      QEL_TRACE(blending_module_header, 30, "\nLooping to next coedge");
      // The foot last reached on the other surface is the best starting place for the adjoining
      // coedge.
      guess_ = other_uv;
    }
    QEL_TRACE(blending_module_header, 30, "\nFinal return code is %s", iter_code_name[status]);
    return status;
  }

  bl_sided_par_pos own_uv;
  bl_sided_par_pos other_uv;

 private:
  // Under the ball that would fit between the tangent planes at the vertex.
  double first_guess(COEDGE const* lateral, double near_end) const {
    if (!intercepts_are_guessed_from_tangent_planes() || find_ffblend_attrib(lateral->edge()) || !faces_meet_ ||
        !lateral->edge()->geometry() || has_creases(*own_) || has_creases(*other_)) {
      return near_end;
    }
    QELunit_vector const own = foot_beside_coedge(*own_, vertex_, lateral, near_end).normal;
    QELunit_vector const other = other_->point_normal(vertex_, guess_);
    QELunit_vector const along = end_ == at_end ? coedge_end_dir(coedge_) : coedge_start_dir(coedge_);
    double const volume = triple_product(own, other, along);
    // With nearly parallel tangent planes no ball of this size fits between them near the vertex,
    // and the division below would blow up.
    if (std::abs(volume) < QELresabs) return near_end;
    // This point has height offset_ above both tangent planes and lies in the plane across the
    // edge. With normals (0,0,1) and (0,1,0), direction (1,0,0) and offset 2, the volume is -1 and
    // the centre lies at (0,2,2) from the vertex.
    QELposition const centre = vertex_ + (offset_ / volume) * cross(other - own, along);
    double const t = lateral->oriented_curve()->foot_param(centre, near_end);
    return lateral->param_range().contains(t, -QELresnor) ? t : near_end;
  }

  // The constructor fills these in the order of declaration. The guess needs other_, vertex_ and
  // faces_meet_, so it must stay last.
  COEDGE* coedge_;
  blend_end end_;
  double offset_;
  std::unique_ptr<surface> own_;
  std::unique_ptr<surface> other_;
  QELposition vertex_;
  bool faces_meet_;
  QELpar_pos guess_;
};

HELP_POINT* help_point_on_side(ATTRIB_CONST_ROUND* round, blend_side side, blend_end end, SSI& ssi,
                               HELP_POINT*& terminator) {
  COEDGE* const coedge = side_coedge(round->blended_edge(), side);
  HELP_POINT* found = nullptr;
  // The left side is searched first; once it has set a terminator, the right side is not searched
  // at all.
  if (coedge && coedge->face() == round->side_face(side) && !terminator) {
    // The left coedge runs with the edge and the right one against it, so the start of the edge is
    // at_start on the left but at_end on the right.
    blend_end const which_end = (end == at_start) != (side == left_side) ? at_end : at_start;
    COEDGE* const last = seq_coed_actual(coedge, which_end);
    found = iterate_to_intercept(last, last->partner(), round->side_face(opposite(side)), which_end, ssi.offset(0),
                                 (side == left_side) == round->convex(), ssi, terminator);
  }
  char const* const end_name = end == at_start ? "start" : "end";
  char const* const side_name = side == left_side ? "left" : "right";
  if (found) {
    QEL_TRACE(blending_module_header, 30, "\nAdding %s %s help point at %g %g %g\n", end_name, side_name,
              found->fval.P().x(), found->fval.P().y(), found->fval.P().z());
  } else {
    QEL_TRACE(blending_module_header, 30, "\nNo %s %s help point found", end_name, side_name);
  }
  return found;
}

// Two edges that meet at the tip of a hollow cone, as of a drill point on the parting face, have one ball that goes
// round the tip. Each of their blends ends where it is just below that.
HELP_POINT* help_point_below_tip(ATTRIB_CONST_ROUND* round, blend_end end, SSI& ssi) {
  EDGE const* const edge = round->blended_edge();
  VERTEX const* const tip = end == at_start ? edge->start() : edge->end();
  COEDGE const* const own = coedge_leading_round_tip(edge, tip);
  if (!own) return nullptr;
  blend_side const side = own == side_coedge(edge, left_side) ? left_side : right_side;
  std::unique_ptr<surface> const cone = outward_surface(own->face());
  std::unique_ptr<surface> const wall = outward_surface(round->side_face(opposite(side)));
  // The ball touches the wall at the tip, so its centre stands one offset from there along the
  // wall's normal. The parameters of that centre on both surfaces are the values to be completed.
  QELposition const centre = tip->position() + ssi.offset(0) * wall->point_normal(tip->position());
  SSI_FVAL& value = ssi.fval();
  support_svec(value, round, side).overwrite(cone->param(centre));
  support_svec(value, round, opposite(side)).overwrite(wall->param(centre));
  if (!complete_help_point(value)) return nullptr;
  return end == at_start ? ssi.add_entry_point(value) : ssi.add_exit_point(value);
}

}  // namespace

// A point below a tip takes precedence and skips the search along the boundaries. Null means that
// no help point was added, though a terminator may have been set.
HELP_POINT* add_intercept_help_points(ATTRIB_CONST_ROUND* round, blend_end end, SSI& ssi, HELP_POINT*& terminator) {
  EDGE const* const edge = round->blended_edge();
  blend_edge const* const blended = current_blend_edge(edge);
  if (blended && between_own_faces(round)) {
    if (HELP_POINT* const below = help_point_below_tip(round, end, ssi)) return below;
  }
  if (!blended || !ends_at_intercept(blended, end)) return nullptr;
  HELP_POINT* const left = help_point_on_side(round, left_side, end, ssi, terminator);
  HELP_POINT* const right = help_point_on_side(round, right_side, end, ssi, terminator);
  if (!left || !right) return left ? left : right;
  QELunit_vector const along = end == at_start ? edge_start_dir(edge) : edge_end_dir(edge);
  // Of two points the one further inside the edge is kept, since the spine meets it first when
  // coming from the middle: at the start the one further along the edge, at the end the one less
  // far along.
  return (dot(left->fval.P() - right->fval.P(), along) > 0.0) == (end == at_start) ? left : right;
}

HELP_POINT* iterate_to_intercept(COEDGE* coedge, COEDGE* partner, FACE* other_face, blend_end end, double offset,
                                 bool first_is_own, SSI& ssi, HELP_POINT*& terminator) {
  // A loop of one coedge has no other boundary to walk to.
  if (coedge->next() == coedge) return nullptr;
  boundary_search search(coedge, partner, other_face, end, offset);
  iter_code const status = search.run();
  if (status != iter_success && status != iter_terminator) return nullptr;

  SSI_FVAL& value = ssi.fval();
  for (bool const own : {true, false}) {
    bl_sided_par_pos const& uv = own ? search.own_uv : search.other_uv;
    // The marcher numbers its surfaces 0 and 1; the coedge's own face takes slot 0 only if
    // first_is_own.
    value.svec(own == first_is_own ? 0 : 1).overwrite(uv, uv.u_side, uv.v_side);
  }
  if (status == iter_terminator) {
    // The terminator is reported through the reference alone, and only if it could be added; the
    // return value is null either way.
    if (HELP_POINT* const added = add_completed_terminator(ssi)) terminator = added;
    return nullptr;
  }
  if (!complete_help_point(value)) return nullptr;
  // The spine runs with the coedge on the marcher's first surface if the round is convex, and against it otherwise.
  bool const runs_with_spine = first_is_own == (offset < 0.0);
  // For example, with first_is_own and an offset of -2 the coedge runs with the spine, so its end
  // gives an exit point. With an offset of +2 the same end gives an entry point.
  return (end == at_end) == runs_with_spine ? ssi.add_exit_point(value) : ssi.add_entry_point(value);
}

// Goes from a coedge to the one at the given end of its blended sequence. A coedge without a
// blend_edge, or null, comes back unchanged.
COEDGE* seq_coed_actual(COEDGE* coedge, blend_end end) {
  blend_edge const* const blended = coedge ? current_blend_edge(coedge->edge()) : nullptr;
  if (!blended) return coedge;
  // A forward coedge on a reversed blend_edge runs against the sequence. Its end is then the
  // sequence's start, so the end asked for has to be swapped below.
  bool const against = (coedge->sense() == FORWARD) == (blended->sense == REVERSED);
  return blended->left_coedge_actual(against == (end == at_end), coedge != blended->left_coedge(/*right=*/false));
}

}  // namespace qel
