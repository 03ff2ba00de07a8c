/*
 * Works out the circular section that closes a blend face at a run of cross coedges, starting from
 * the corner on the support's side. A joint object answers one question: section() first finds the
 * spring, on which the later helpers rely, and then reads the loops round both corners to pick one
 * of three constructions or to refuse. Two of these take the circle from offset faces and an edge
 * past the far corner; the third builds it from a contact point, a direction and the signed
 * radius. A refusal is an empty result, and several reasons for it are that another face must be
 * done first.
 */
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/cross_circles.hpp"
#include "blnd/blend_reblendhusk/src/end_sections.hpp"
#include "blnd/blend_reblendhusk/src/offset_projection.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Works from the corner of the run at which the support lies. `ahead` goes from that corner into the blend face's own
// spring: backwards in the loop when the corner starts the run, and forwards when it ends it.
class single_support_joint {
 public:
  // Support on the left at the start, or on the right at the end, makes the start of the run the
  // working corner; the other two combinations make it the end.
  single_support_joint(cross_coedge_run const& run, bool support_on_left, double radius, double tol,
                       blend_group const& group)
      : run_(run),
        from_((run.end == at_start) == support_on_left ? at_start : at_end),
        radius_(radius),
        tol_(tol),
        group_(group) {}

  std::optional<cross_section> section() {
    if (!find_spring()) return refuse("no neighbour coedge found");
    COEDGE const* const across = near_cross()->partner();
    ATTRIB_BLEND* const neighbour = get_blend_attrib(across->face());
    if (!is_ATTRIB_FFBLEND(neighbour)) return general_section();

    bool const waits = group_.unproc_bl_face(across->face());
    // Compares what lies across our spring with what lies across the neighbour's coedge at the
    // same corner. If the faces differ, the two blends rest on different supports there, and a
    // further edge between those supports meets the corner.
    bool const fourth_edge = face_across(spring_) != face_across(away(across));
    // True when a single coedge joins the spring to the far corner: walking ahead then gives near
    // cross, spring, that coedge, far cross, with no room for another side.
    bool const far_side_vanished = far_neighbour() == ahead(spring_);
    if (fourth_edge) {
      if (!far_side_vanished && waits) return refuse("opting out: wait for opp face to be done");
      return general_section();
    }
    // The neighbour is still to be done, so its geometry cannot settle the section; it is taken
    // from what lies past the far corner instead. The cast is sound because other kinds of blend
    // have already left for general_section().
    if (far_side_vanished && waits) {
      return shrinks_on_spring(neighbour) ? section_at_smooth_edge()
                                          : section_through_edge(static_cast<ATTRIB_FFBLEND&>(*neighbour));
    }
    if (!has_other_fourth_edge()) return refuse("no fourth coedge at either end of cross coedge(s): wait for opp face");
    return general_section();
  }

 private:
  static std::nullopt_t refuse(char const* why) {
    REBLEND_TRACE(30, "\n\tfind_fbl_cross_coedge_geom: ", why);
    return std::nullopt;
  }

  // ---- Walking, mirrored where the corner ends the run

  COEDGE* ahead(COEDGE const* coedge) const { return from_ == at_start ? coedge->previous() : coedge->next(); }
  COEDGE* away(COEDGE const* coedge) const { return from_ == at_start ? coedge->next() : coedge->previous(); }
  COEDGE* near_cross() const { return from_ == at_start ? run_.first : run_.last; }
  COEDGE* far_cross() const { return from_ == at_start ? run_.last : run_.first; }
  // The coedge of the blend face beyond the far corner.
  COEDGE* far_neighbour() const { return away(far_cross()); }
  QELposition near_pos() const {
    return from_ == at_start ? coedge_start_pos(near_cross()) : coedge_end_pos(near_cross());
  }
  QELposition far_pos() const {
    return from_ == at_start ? coedge_end_pos(far_cross()) : coedge_start_pos(far_cross());
  }

  // Must succeed before anything else reads spring_, which is null until then. Coedges that are no
  // springs are stepped over, so the spring need not adjoin the corner.
  bool find_spring() {
    for (COEDGE* at = ahead(near_cross()); at != near_cross(); at = ahead(at)) {
      if (!is_spring_coedge(at)) continue;
      spring_ = at;
      return true;
    }
    return false;
  }

  // ---- How the corners look

  bool has_other_fourth_edge() const {
    // Loops are compared, not faces, so two different loops of one face count as different. A
    // missing partner on either side gives false, which makes section() refuse.
    COEDGE const *const own = ahead(near_cross())->partner(), *const other = away(near_cross()->partner())->partner();
    return own && other && own->loop() != other->loop();
  }

  bool shrinks_on_spring(ATTRIB_BLEND* neighbour) const {
    // Tests the neighbour's own coedge that meets the run at the far corner, not one of this blend
    // face.
    return is_spring_coedge(ahead(far_cross()->partner()), neighbour);
  }

  // Beyond the far side of the face that lies opposite the support.
  COEDGE* edge_beyond() const {
    COEDGE const* const partner = far_neighbour()->partner();
    if (!partner) return nullptr;
    // Either way the result starts at the far corner: the partner ends there in the first case, so
    // its next is taken; in the second it starts there, so the coedge before it ends there and has
    // to be flipped.
    return from_ == at_start ? partner->next() : partner->previous()->partner();
  }

  std::optional<cross_section> section_at_smooth_edge() const {
    COEDGE const* const support = from_ == at_start ? spring_->partner() : spring_->partner()->next();
    COEDGE const* const edge = edge_beyond();
    if (!edge || !edge->partner()) return refuse("nothing beyond the far side");
    // The side asked for is the one away from the far neighbour's partner. With the corner at the
    // start, the edge's own coedge is in that partner's loop; at the end, its partner coedge is.
    std::optional<circle_at_smooth_edge> const found = cir_from_offset_face_and_sm_edge(
        support, edge, radius_, tol_, from_ == at_start ? edge_side::partner_face : edge_side::own_face);
    if (!found) return std::nullopt;
    return cross_section{found->circle, found->face_pos, found->edge_pos, from_ == at_start};
  }

  std::optional<cross_section> section_through_edge(ATTRIB_FFBLEND& neighbour) const {
    COEDGE const* const edge = edge_beyond();
    // Both faces at the edge must be finished, since the circle is made to pass through that edge.
    if (!edge || !edge->partner() || group_.unproc_bl_face(edge->face()) || group_.unproc_bl_face(face_across(edge))) {
      return refuse("the faces beyond the far side come first");
    }
    // Left and right are those of the neighbour here, not the side handed to the constructor, and
    // they also decide which of the two contact points is returned.
    bool const support_on_left = face_across(spring_) == neighbour.left_face();
    std::optional<circle_through_edge> const found =
        cir_from_offset_faces_thru_edge(edge, (run_.end == at_start) == support_on_left, near_cross()->partner(),
                                        neighbour.left_face(), neighbour.right_face(), radius_);
    if (!found) return std::nullopt;
    return cross_section{found->circle, support_on_left ? found->left_pos : found->right_pos, found->edge_pos,
                         from_ == at_start};
  }

  // ---- From the corner, the way that the blend runs there, and the radius

  std::optional<cross_section> general_section() const {
    COEDGE const* const support_coedge = ahead_on_support();
    FACE const* const support = support_coedge->face();
    std::unique_ptr<surface> const shape = outward_surface(support);
    COEDGE const* const neighbours = away(near_cross()->partner());
    bool const neighbour_done = !group_.unproc_bl_face(neighbours->face());
    QELunit_vector tangent = direction_along(neighbours, neighbour_done);

    std::optional<QELposition> contact;
    // Different edges mean that a fourth edge separates the supports, so the contact is where it
    // meets the neighbour's spring. With a shared edge, a finished neighbour's spring is final and
    // the corner drops onto it; otherwise corner and direction are projected onto the support.
    if (support_coedge->edge() != neighbours->edge()) {
      contact = corner_on_fourth_edge(support_coedge, neighbours);
    } else if (neighbour_done) {
      contact = foot_on(support_coedge->edge(), near_pos());
    } else if (auto const projected = proj_pos_and_dir(near_pos(), tangent, 1.0, *shape)) {
      contact = projected->position;
      tangent = projected->direction;
    }
    if (!contact) return refuse("fbl config. is too complex");

    std::optional<QELunit_vector> const along = inverse_proj_pos_and_dir(*contact, tangent, -radius_, *shape);
    if (!along) return refuse("spine_dir not found");
    // The sign of the radius picks the side of the support. With the normal along +z and the
    // contact at z = 0, radius 2 puts the centre at z = -2, and radius -2 at z = 2; the circle's
    // size uses the absolute value.
    QELposition const centre = *contact - radius_ * shape->point_normal(*contact);
    // The far corner need not lie on the circle, so only its direction from the centre, flattened
    // into the circle's plane, is used to place the other end.
    QELvector const out = perpendicular_part(far_pos() - centre, *along);
    QELposition const other = centre + std::abs(radius_) * normalise(out);
    // Points the major axis at the middle of the arc: with ends at 0 and 90 degrees it lies at 45,
    // so the arc reaches equally far to both sides.
    QELvector const middle = perpendicular_part(interpolate(0.5, *contact, other) - centre, *along);
    return cross_section{ellipse(centre, *along, std::abs(radius_) * normalise(middle)), *contact, other,
                         from_ == at_start};
  }

  // The coedge of the support that comes next to the spring at the corner.
  COEDGE* ahead_on_support() const { return ahead(spring_->partner()); }

  static QELposition foot_on(EDGE const* edge, QELposition const& point) {
    curve const& path = edge->geometry()->equation();
    return path.eval_position(path.param(point));
  }

  QELunit_vector direction_along(COEDGE const* neighbours, bool neighbour_done) const {
    QELunit_vector const own = from_ == at_start ? coedge_end_dir(spring_) : coedge_start_dir(spring_);
    if (neighbour_done) return from_ == at_start ? -own : own;
    // An unfinished neighbour's spring may still change, so neither direction is preferred: unit
    // vectors (1,0,0) and (0,1,0) give about (0.71,0.71,0).
    return normalise(own + (from_ == at_start ? coedge_start_dir(neighbours) : coedge_end_dir(neighbours)));
  }

  // Where the neighbour's spring meets the edge between the two supports.
  std::optional<QELposition> corner_on_fourth_edge(COEDGE const* support_coedge, COEDGE const* neighbours) const {
    constexpr int most_steps = 49;
    if (!neighbours->partner()) return std::nullopt;
    COEDGE const* const fourth = away(neighbours->partner());
    // Exactly one edge may lie between the supports: the next edge round the corner on the other
    // support must be the one found on ours, and that support must not itself be waiting.
    if (support_coedge->edge() != fourth->edge() || group_.unproc_bl_face(fourth->face())) return std::nullopt;
    QELposition on_fourth = near_pos();
    for (int i = 0; i < most_steps; ++i) {
      // Drops the point on each curve in turn. For lines crossing at 60 degrees, a full turn
      // leaves a quarter of the distance to the crossing; the flatter the angle, the slower this
      // gets, hence the limit on steps, after which the section is refused.
      QELposition const on_spring = foot_on(neighbours->edge(), on_fourth);
      on_fourth = foot_on(fourth->edge(), on_spring);
      if (distance(on_fourth, on_spring) <= QELresabs) return interpolate(0.5, on_fourth, on_spring);
    }
    return std::nullopt;
  }

  cross_coedge_run run_;
  blend_end from_;
  double radius_;
  double tol_;
  blend_group const& group_;
  COEDGE* spring_ = nullptr;
};

}  // namespace

std::optional<cross_section> find_fbl_cross_coedge_geom(cross_coedge_run const& run, bool support_on_left,
                                                        double radius, double tol, blend_group const& group) {
  REBLEND_TRACE(30, "\n\tfind_fbl_cross_coedge_geom called at ", run.end == at_start ? "start" : "end", " support on ",
                support_on_left ? "left" : "right", " tol=", tol);
  std::optional<cross_section> const found = single_support_joint(run, support_on_left, radius, tol, group).section();
  if (found) REBLEND_TRACE(30, "\n\tx circle found for fbl:", found->circle);
  return found;
}

}  // namespace qel
