/*
 * Makes the cross-section where one round face of a chain passes into the next, and lets both
 * faces use it. The face that comes first works out the circle, gives it to the edges and its ends
 * to the corner vertices, and records it on an edge; the other face finds the record and derives
 * its own `segend` from it. Both go through `make_section`, which turns the spine direction to run
 * with the blend and puts the contacts in order. A null result means that no section was made.
 */
#include "blnd/blend_reblendhusk/src/end_sections.hpp"

#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/cross_coedges.hpp"
#include "blnd/blend_reblendhusk/src/offset_projection.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

class joint {
 public:
  joint(cross_coedge_run const& run, double radius, double tol, blend_group const& group)
      : run_(run), radius_(radius), tol_(tol), group_(group), face_(run.first->face()), att_(get_blend_attrib(face_)) {}

  std::unique_ptr<segend> section() {
    FACE const* const across = face_across(run_.first);
    if (!att_ || !group_.faces.contains(face_) || !group_.faces.contains(across) ||
        run_.first->partner()->loop() != run_.last->partner()->loop()) {
      return nullptr;
    }
    // `new_section` records on the first edge of its run. The face across runs through the same
    // edges the other way, so that edge is the last of its run.
    if (ATTRIB_XPOS const* stored = find<ATTRIB_XPOS>(run_.last->edge())) {
      REBLEND_TRACE(30, "\n\tfind_cross_coedge_geom using stored centre");
      return make_section(stored->centre(), stored->normal(), stored->left(), stored->right(), closed_on_itself());
    }
    return new_section();
  }

 private:
  bool closed_on_itself() const { return face_across(run_.first) == face_; }

  std::unique_ptr<segend> new_section() {
    auto const* const single = entity_cast<ATTRIB_FBLEND>(att_);
    std::optional<cross_section> found =
        single ? find_fbl_cross_coedge_geom(run_, single->support_on_left(), radius_, tol_, group_)
               : find_ffbl_cross_coedge_geom(run_, radius_, tol_, group_);
    if (!found) {
      REBLEND_TRACE(30, "\n\tno x_circle made");
      return nullptr;
    }
    QELposition left = found->face_pos, right = found->edge_pos;
    // Left is the corner where the run begins if this is the start of the blend, and the corner
    // where it stops if this is the end.
    if ((run_.end == at_start) != found->face_at_run_start) std::swap(left, right);

    ellipse& circle = found->circle;
    QELposition const middle = coedge_mid_pos(run_.first);
    // Makes the circle run with the coedge. With the centre at the origin, the middle at (1, 0,
    // 0), the normal +z and the coedge heading +y, the product is -1 and the circle stays as it
    // is.
    if (triple_product(middle - circle.centre, circle.normal, coedge_mid_dir(run_.first)) > 0.0) circle.negate();
    hand_over(*found);
    std::unique_ptr<segend> made = make_section(circle.centre, circle.normal, left, right, false);
    if (!made) return nullptr;
    remove_xpos_info(run_.first->edge());
    // The contacts are recorded as found, since `make_section` swaps only its own copies.
    new ATTRIB_XPOS(run_.first->edge(), circle.centre, circle.normal, left, right);
    return made;
  }

  void hand_over(cross_section const& found) const {
    geometry_use<CURVE> const path(make_curve(found.circle));
    bool const alone = run_.first == run_.last;
    for (COEDGE* coedge = run_.first;; coedge = coedge->next()) {
      // A lone edge takes the circle in any case; in a longer run an edge that is not smooth keeps
      // its own curve.
      if (EDGE* const edge = coedge->edge(); alone || is_smooth_edge(edge, tol_)) {
        rq_set_geometry(edge, path.get());
        // The circle runs with the coedges, so an edge that its coedge follows backwards must be
        // reversed on it.
        rq_set_sense(edge, coedge->sense());
        rq_set_computed(edge);
      }
      if (coedge == run_.last) break;
    }
    move_corner(run_.first->start(), found.face_at_run_start ? found.face_pos : found.edge_pos);
    move_corner(run_.last->end(), found.face_at_run_start ? found.edge_pos : found.face_pos);
  }

  // Another face may have cut the joint off before it comes to its support.
  bool is_cut_off(VERTEX const* vertex, QELposition const& position) const {
    std::vector<FACE*> beside = faces_around(vertex);
    std::erase_if(beside, [&](FACE const* face) { return group_.faces.contains(face); });
    // With no face outside the group at the vertex, nothing can cut the joint off. Otherwise the
    // new position has to lie within `tol` of at least one of their surfaces, or the vertex stays
    // where it is.
    return !beside.empty() && std::ranges::none_of(beside, [&](FACE const* face) {
      return distance(position, face->geometry()->equation().find_foot(position).point) <= tol_;
    });
  }

  void move_corner(VERTEX* vertex, QELposition const& position) const {
    if (is_cut_off(vertex, position)) return;
    rq_set_geometry(vertex, new APOINT(position));
    rq_set_computed(vertex);
  }

  // The spine direction of the section runs with the blend. Where the face meets itself, the second end runs back.
  std::unique_ptr<segend> make_section(QELposition const& centre, QELunit_vector const& normal, QELposition left,
                                       QELposition right, bool second_end_of_ring) const {
    double const into_face = dot(get_def_plane(att_).root_point - centre, normal);
    QELunit_vector along = normal;
    if (second_end_of_ring) {
      along = -normal;
    } else if (!closed_on_itself()) {
      if (std::abs(into_face) < QELresnor) {
        REBLEND_TRACE(30, "\n\tfind_cross_coedge_geom failed to calc. geom");
        return nullptr;
      }
      // The blend's own plane tells on which side of the section the blend lies. It must lie ahead
      // at the start and behind at the end: with `into_face` 3 at the end, the normal is turned
      // round.
      if ((into_face > 0.0) != (run_.end == at_start)) along = -normal;
    }

    // Left, right and `along` are to be right-handed for a convex blend and left-handed for a
    // concave one; the first end of a ring is taken as it comes. When the contacts are exchanged,
    // the `segend` is given the run's first edge.
    bool const right_way = (triple_product(left - centre, right - centre, along) > 0.0) == is_convex_blend(att_) ||
                           (closed_on_itself() && !second_end_of_ring);
    if (!right_way) std::swap(left, right);
    std::vector<ENTITY*> const supports = att_->supports();
    auto const support = std::ranges::find_if(supports, [](ENTITY const* face) { return is_FACE(face); });
    if (support == supports.end()) return nullptr;
    auto const projected =
        proj_pos_and_dir(centre, along, 1.0, static_cast<FACE const*>(*support)->geometry()->equation());
    // At a centre of curvature the corrected normal must serve.
    QELunit_vector const heading = projected ? projected->direction : along;
    auto const contact = [&](QELposition const& at) { return intercept(at, nullptr, heading, NULL_REF, true); };
    return std::make_unique<segend>(0.0, centre, centre, along, contact(left), contact(right), nullptr,
                                    right_way ? nullptr : run_.first->edge(), nullptr);
  }

  cross_coedge_run run_;
  double radius_;
  double tol_;
  blend_group const& group_;
  FACE* face_;
  ATTRIB_BLEND* att_;
};

}  // namespace

std::unique_ptr<segend> find_cross_coedge_geom(cross_coedge_run const& run, double radius, double tol,
                                               blend_group const& group) {
  REBLEND_TRACE(30, "\n\tfind_cross_coedge_geom called at ", run.end == at_start ? "start" : "end", " tol=", tol);
  return joint(run, radius, tol, group).section();
}

}  // namespace qel
