// Whether a spring is still on its face, and where it left it. No fix calls this.
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Serves for one check of one side. The verdict and the exit are built up together, and run puts
// the verdict into the slice at its end. The previous slice may be null, and there() may be used
// only when it is not.
class spring_check {
 public:
  spring_check(blend_slice& slice, blend_slice const* previous, int side)
      : slice_(slice), previous_(previous), side_(side), face_(entity_cast<FACE>(slice.attrib->support(side)->entity)) {
    if (!face_) sys_error(BL_INTERNAL_ERR);
  }

  spring_exit run(bool test_edges) {
    QELpar_pos const uv = slice_.get_fsupp_uv(side_);
    verdict_ = point_in_face(here(), face_, NULL_REF, uv);
    // An unknown verdict has to be settled by finding an edge, while an inside one is questioned
    // only on request.
    if (verdict_ == point_unknown_face || (test_edges && verdict_ == point_inside_face)) look_for_edge_here();
    // This comes before the search for an exit, because a spring that has hardly moved gives no
    // useful direction to search along.
    if (stayed_put_but_changed()) {
      meet(find_hit_edge(face_, interpolate(0.5, there(), here())));
    } else if (previous_ && (was(point_inside_face) || previous_ == slice_.attrib->first_slice)) {
      if (verdict_ == point_inside_face && slice_.off_face[side_]) sys_error(BL_INTERNAL_ERR);
      if (verdict_ == point_outside_face && !slice_.off_face[side_]) find_exit();
    }
    if (verdict_ == point_boundary_face) move_onto_boundary();
    slice_.containment[side_] = verdict_;
    return exit_;
  }

 private:
  static double closeness() { return QELresabs / 10.0; }
  QELposition here() const { return slice_.get_spring_pos(side_); }
  QELposition there() const { return previous_->get_spring_pos(side_); }
  bool was(point_face_containment verdict) const { return previous_ && previous_->containment[side_] == verdict; }

  void meet(edge_hit const& hit) {
    if (!hit.edge) sys_error(BL_INTERNAL_ERR);
    exit_.hit = hit;
    verdict_ = point_boundary_face;
  }

  void look_for_edge_here() {
    edge_hit hit = find_hit_edge(face_, here(), closeness());
    if (!hit.edge) hit = find_hit_edge(face_, here());
    // Without an edge an inside verdict stands, but an unknown one goes on to meet, which raises
    // the error.
    if (hit.edge || verdict_ == point_unknown_face) meet(hit);
  }

  bool stayed_put_but_changed() const {
    bool const changed = (was(point_inside_face) && verdict_ == point_outside_face) ||
                         (was(point_outside_face) && verdict_ == point_inside_face);
    return changed && distance(here(), there()) < closeness();
  }

  void find_exit() {
    // The edge that owns the blend on this support, and the edge on which a first slice already
    // lay, must not be reported as the way out.
    ENTITY_LIST passed_over;
    ATTRIB_BLEND const* const blend = slice_.attrib->support(side_)->blend;
    if (blend && is_EDGE(blend->owner())) passed_over.add(blend->owner());
    if (previous_ == slice_.attrib->first_slice && was(point_boundary_face)) {
      if (EDGE* const left = find_hit_edge(face_, there()).edge) passed_over.add(left);
    }
    QELvector const move = here() - there();
    edge_hit hit = find_edge_btw_pts(face_, slice_.spine_pos, there(), here(), passed_over, false);
    if (!hit.edge) hit = find_hit_edge(face_, here(), move.len());
    if (!hit.edge) sys_error(BL_INTERNAL_ERR);
    exit_.hit = hit;
    // The hit is projected onto the move: for a move of length 2 and a hit 0.5 along it, the share
    // is 1.0 / 4.0 = 0.25. A negative share becomes a tiny positive fraction.
    double const share = move % (hit.point - there()) / move.len_sq();
    exit_.fraction = share < 0.0 ? QELresnor : share;
    edge_foot const foot = closest_point_on_edge(hit.edge, here());
    // The edge is at or beyond the new place, so the spring counts as having just arrived there.
    // In other cases the verdict stays outside, with the fraction telling where the edge was
    // crossed.
    if (share > 1.0 || foot.distance < closeness()) {
      if (foot.distance < closeness()) exit_.hit = {hit.edge, foot.param, foot.position};
      exit_.fraction = 1.0;
      verdict_ = point_boundary_face;
    }
  }

  void move_onto_boundary() {
    // An edge is already known unless the verdict came straight from point_in_face.
    if (!exit_.hit.edge) meet(find_hit_edge(face_, here()));
    if (!slice_.on_two_faces() || distance(exit_.hit.point, here()) <= QELresmch) return;
    QELpar_pos const uv = slice_.get_fsupp_uv(side_);
    // Of a periodic parameter this is the nearest turn.
    QELpar_pos const target = slice_.svec[side_]->sf().param(exit_.hit.point, uv);
    // Both differences are passed, though push_spring imposes only one of them.
    if (!slice_.push_spring(side_, target.u - uv.u, target.v - uv.v)) sys_error(BL_INTERNAL_ERR);
  }

  blend_slice& slice_;
  blend_slice const* previous_;
  int side_;
  FACE* face_;
  point_face_containment verdict_ = point_unknown_face;
  // An empty hit.edge means that no edge has been met, which move_onto_boundary relies on.
  spring_exit exit_;
};

}  // namespace

// The exit and the containment are reset first, so an early return leaves nothing from an earlier
// check. A spring on the boundary also gives false, and the exit then names the edge.
bool blend_slice::check_spring_in(blend_slice const* previous, int side, bool test_edges, spring_exit& exit) {
  exit = {};
  containment[side] = point_unknown_face;
  if (!attrib || !data_set) return false;
  exit = spring_check(*this, previous, side).run(test_edges);
  return containment[side] == point_inside_face;
}

}  // namespace qel
