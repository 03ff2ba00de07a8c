// At each corner of a joint between two face-face rounds, either both rest on one support, or a fourth face comes
// between them and they rest on two.
#include <array>

#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/cross_circles.hpp"
#include "blnd/blend_reblendhusk/src/cross_coedges.hpp"
#include "blnd/blend_reblendhusk/src/end_sections.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A corner may hold either coedge or both. Both leave the corner, so the coedge before either one
// in its loop ends there.
struct corner {
  COEDGE* support = nullptr;  // of the support that both rounds share, leaving the corner
  COEDGE* fourth = nullptr;   // of the edge between two supports, leaving the corner
};

class face_face_joint {
 public:
  face_face_joint(cross_coedge_run const& run, double radius, double tol, blend_group const& group)
      : run_(run), radius_(radius), tol_(tol), group_(group) {}

  // The steps build on each other: the springs tell classify() what meets at each corner, adjust()
  // turns corners with only a fourth edge into pairs that can be solved, and only then is a circle
  // sought. An empty result means that no section could be fixed. The corners are changed on the
  // way, so an object serves for one call.
  std::optional<cross_section> section() {
    if (!find_springs()) return refuse("a face at the joint has no springs");
    classify(at_start_, true);
    classify(at_end_, false);
    if (!adjust()) return refuse("No fourth edge found ****");
    // At least one corner must give a support to offset. Unless the fourth edge merely fixes the
    // position, each corner must also have exactly one of the two: a support at one end with an
    // edge at the other passes, a corner with both or neither does not.
    bool const allowed = (at_start_.support || at_end_.support) &&
                         (fourth_fixes_position_only_ ||
                          (!at_start_.support != !at_start_.fourth && !at_end_.support != !at_end_.fourth));
    if (!allowed) return refuse("This config disallowed");

    // The test above has left at least one support, and works_from_start() picks a corner that has
    // one, so the support taken below is not null.
    blend_end const from = works_from_start() ? at_start : at_end;
    // This case needs no check for unready faces: adjust() sets the flag only when the faces on
    // both sides of both edges are ready, and the supports it derives lie on those same faces.
    if (both_fourths_) return agreeing_sections();
    COEDGE const* const support = from == at_start ? at_start_.support : at_end_.support;
    COEDGE const* const fourth = at_start_.fourth ? at_start_.fourth : at_end_.fourth;
    if (unready(support->face()) || (fourth && (unready(fourth->face()) || unready(face_across(fourth))))) {
      return refuse("Opt out (support geom not exact)");
    }
    if (fourth) return section_at_smooth_edge(support, fourth, from);
    return section_between_supports(from);
  }

 private:
  static std::nullopt_t refuse(char const* why) {
    REBLEND_TRACE(40, "\n\t\t", why);
    return std::nullopt;
  }

  bool unready(FACE const* face) const { return group_.unproc_bl_face(face); }

  // ---- The springs on either side of the joint, and whether each is on the side that its corner should have

  bool find_springs() {
    // Each flag tells on which side the spring beside it was found. The springs are sought
    // outwards from the joint, backwards from its first coedge and forwards from its last. Across
    // the joint the loop runs the other way, so there the directions are exchanged.
    bool sides[4] = {};
    COEDGE *const first_across = run_.first->partner(), *const last_across = run_.last->partner();
    own_[true] = get_nearest_spring(run_.first, false, sides[0]);
    own_[false] = get_nearest_spring(run_.last, true, sides[1]);
    other_[true] = get_nearest_spring(first_across, true, sides[2]);
    other_[false] = get_nearest_spring(last_across, false, sides[3]);
    if (!own_[0] || !own_[1] || !other_[0] || !other_[1]) return false;
    bool const together = runs_on_the_same_way();
    // At the start of the blend the flag is expected to be true before the run and false after it;
    // at the end it is the other way round. Across the joint the same holds if both rounds run on
    // the same way, and the opposite if they run against each other.
    own_found_[true] = sides[0] == (run_.end == at_start);
    own_found_[false] = sides[1] != (run_.end == at_start);
    other_found_[true] = (sides[2] == (run_.end == at_start)) == together;
    other_found_[false] = (sides[3] != (run_.end == at_start)) == together;
    return true;
  }

  // The middle of the joint lies between the two defining planes. If it is behind one and ahead of
  // the other, the planes face the same way: distances of -3 and 2 give true, -3 and -2 give
  // false. A face that meets itself needs no such test.
  bool runs_on_the_same_way() const {
    if (face_across(run_.first) == run_.first->face()) return true;
    QELposition const middle = interpolate(0.5, coedge_mid_pos(run_.first), coedge_mid_pos(run_.last));
    plane const own = get_def_plane(get_blend_attrib(run_.first->face()));
    plane const other = get_def_plane(get_blend_attrib(face_across(run_.first)));
    return (own.signed_distance(middle) < 0.0) == (other.signed_distance(middle) > 0.0);
  }

  // ---- The corners

  // A corner lies at either end of the joint, where the springs of both rounds come to it:
  //
  //          |                      |
  //    round | round          round | round
  //          | joint                | joint
  //    ------o------          ------o------  springs
  //     one support         support | support
  //                                 | fourth edge
  //
  // The springs' partners follow each other only round one support. If just one of the springs lies on the side where
  // it should, both are given. Else there is a fourth edge if the supports' loops lead to one from both sides.
  void classify(corner& found, bool start) const {
    COEDGE *const own = own_[start]->partner(), *const other = other_[start]->partner();
    // At the start corner the spring ends and its partner therefore leaves the corner. At the end
    // corner the partner arrives, so the coedge after it is the one that leaves.
    COEDGE* const leaving = start ? own : own->next();
    bool const on_one_support = start ? own->previous() == other : own->next() == other;
    if (own_found_[start] && other_found_[start] && on_one_support) {
      found.support = leaving;
    } else if (own_found_[start] != other_found_[start]) {
      found.support = leaving;
      // The coedge next to the joint on the other round leads over to the face beyond. The steps
      // differ at the two corners because the loop passes them in opposite senses, but both finish
      // on a coedge that leaves the corner. Without a partner there is no fourth edge.
      COEDGE const* const across = start ? run_.first->partner()->next() : run_.last->partner()->previous();
      if (across->partner())
        found.fourth = start ? across->partner()->next() : across->partner()->previous()->partner();
    } else {
      COEDGE const* const cross = start ? run_.first : run_.last;
      // The search goes from both sides, and only an edge that both reach counts. Edges are
      // compared, not coedges, since the two sides may arrive on different coedges of one edge.
      // Otherwise the corner is treated as lying on one support.
      COEDGE* const ahead = get_fourth_coedge(start ? other : own, cross, true);
      COEDGE const* const behind = get_fourth_coedge(start ? own : other, cross, false);
      bool const one_edge = ahead && behind && ahead->edge() == behind->edge();
      (one_edge ? found.fourth : found.support) = one_edge ? ahead : leaving;
    }
  }

  // The edge can fix a section only if the faces on both its sides are ready, since its position
  // depends on both.
  bool usable(COEDGE const* fourth) const {
    return fourth && !unready(fourth->face()) && !unready(face_across(fourth));
  }

  bool adjust() {
    bool const start_usable = usable(at_start_.fourth), end_usable = usable(at_end_.fourth);
    if (!at_start_.support && !at_end_.support && at_start_.fourth && at_end_.fourth) {
      // With a fourth edge at both corners there is no support to offset yet. One is derived at a
      // corner only if the edge at the opposite corner is usable, since the two are solved
      // together.
      if (!start_usable && !end_usable) return false;
      if (end_usable) at_start_.support = at_start_.fourth->partner()->next();
      if (start_usable && end_usable) {
        at_end_.support = at_end_.fourth->partner()->next();
        both_fourths_ = fourth_fixes_position_only_ = true;
      } else if (start_usable) {
        at_end_.support = at_end_.fourth;
      }
      // An unusable edge is dropped here, so that its corner goes on as a support alone.
      if (!start_usable) at_start_.fourth = nullptr;
      if (!end_usable) at_end_.fourth = nullptr;
    }
    if (own_found_[true] != other_found_[true] || own_found_[false] != other_found_[false]) {
      fourth_fixes_position_only_ = true;
    }
    // Where there is a support, an unusable edge can be spared. A corner with nothing but such an
    // edge keeps it, and section() then opts out because of the unready face.
    for (corner* each : {&at_start_, &at_end_}) {
      if (each->support && !usable(each->fourth)) each->fourth = nullptr;
    }
    return true;
  }

  // The corner to work from must have a support. If both have one, a fourth edge at the end makes
  // the start the working corner, and one at the start makes it the end.
  bool works_from_start() const {
    if (!at_start_.support || !at_end_.support) return at_start_.support != nullptr;
    if (at_end_.fourth) return true;
    if (at_start_.fourth) return false;
    FACE const *const start = at_start_.support->face(), *const end = at_end_.support->face();
    // If just one support is ready, work from that one. Otherwise the order in the group decides,
    // so indices 2 at the start and 5 at the end give the start, as does one face at both corners.
    if (unready(start) != unready(end)) return unready(end);
    return unready(start) || group_.faces.lookup(start) <= group_.faces.lookup(end);
  }

  // ---- The circle

  std::optional<cross_section> section_at_smooth_edge(COEDGE const* support, COEDGE const* fourth,
                                                      blend_end from) const {
    // Across a smooth edge both faces have the same normal, so a ball that touches there has one
    // centre whichever face it is offset from. At a sharp edge that would not hold.
    if (!is_edge_tangential(fourth, tol_)) return refuse("4th edge not smooth - no cross geom made");
    std::optional<circle_at_smooth_edge> const found = cir_from_offset_face_and_sm_edge(support, fourth, radius_, tol_);
    if (!found) return std::nullopt;
    return cross_section{found->circle, found->face_pos, found->edge_pos, from == at_start};
  }

  // Each corner's support goes with the other's edge. The two must give one section.
  std::optional<cross_section> agreeing_sections() const {
    // The section from the start's support is the one returned. The other serves to confirm it,
    // and where it cannot be made the first stands as it is.
    std::optional<cross_section> found = section_at_smooth_edge(at_start_.support, at_end_.fourth, at_start);
    std::optional<cross_section> const check = section_at_smooth_edge(at_end_.support, at_start_.fourth, at_end);
    if (!found || !check) return found;
    if (distance(found->circle.centre, check->circle.centre) >= QELresabs) return refuse("the two sections differ");
    // The centres differ by less than QELresabs here, so the mean moves the circle by less than
    // half of that. The contact positions stay those of the first section.
    found->circle.centre = interpolate(0.5, found->circle.centre, check->circle.centre);
    return found;
  }

  // Where one of the springs has shrunk to a point there, the edge that runs on from it fixes the section.
  COEDGE const* edge_beyond_vanished_spring() const {
    // Compares the loops on the far sides of two coedges. A missing partner counts as not parted,
    // so the edge is not used then.
    auto const parted = [](COEDGE const* one, COEDGE const* other) {
      return one->partner() && other->partner() && one->partner()->loop() != other->partner()->loop();
    };
    COEDGE const *const start = at_start_.support, *const end = at_end_.support;
    // The spring must adjoin the joint directly, or the step back from the joint would land on
    // some other coedge. The start corner is tried first, and the coedge returned for it arrives
    // at the corner, while the one for the end corner leaves it.
    if (own_[true]->next() == run_.first && start && start->partner() &&
        parted(start->previous(), start->partner()->next()) && run_.first->previous()->partner()) {
      return run_.first->previous()->partner()->previous();
    }
    if (own_[false]->previous() == run_.last && end && end->partner() &&
        parted(end->next(), end->partner()->previous()) && run_.last->next()->partner()) {
      return run_.last->next()->partner()->next();
    }
    return nullptr;
  }

  std::optional<cross_section> section_between_supports(blend_end from) const {
    if (!at_start_.support || !at_end_.support) return refuse("a corner has no support");
    COEDGE const* const face_coedge = from == at_start ? at_start_.support : at_end_.support;
    // Left and right are those of the blend, while the corners follow the run. At the start of the
    // blend the run goes from left to right, at its end from right to left, hence the exchange.
    // With the run at the end and work from the end corner, that corner's support is the left one.
    bool const face_on_left = run_.end == from;
    FACE const *left = at_start_.support->face(), *right = at_end_.support->face();
    if (run_.end == at_end) std::swap(left, right);
    COEDGE const* const edge = edge_beyond_vanished_spring();
    bool const starts_at_joint = edge && (edge->start() == run_.first->start() || edge->start() == run_.last->end());
    std::optional<circle_through_edge> const found =
        cir_from_offset_faces_thru_edge(edge, starts_at_joint, face_coedge, left, right, radius_);
    if (!found) return std::nullopt;
    // The circle is turned round for a run at the end, in step with the exchange of left and right
    // above. The contact on the support worked from then comes first, as in
    // section_at_smooth_edge().
    ellipse const circle = run_.end == at_start ? found->circle : -found->circle;
    return face_on_left ? cross_section{circle, found->left_pos, found->right_pos, from == at_start}
                        : cross_section{circle, found->right_pos, found->left_pos, from == at_start};
  }

  cross_coedge_run run_;
  double radius_;
  double tol_;
  blend_group const& group_;
  // Indexed by whether the corner is the start of the run.
  COEDGE* own_[2] = {};
  // The same springs as seen from the round across the joint.
  COEDGE* other_[2] = {};
  bool own_found_[2] = {};
  bool other_found_[2] = {};
  corner at_start_, at_end_;
  // Set when the springs disagree at a corner, or both corners had usable fourth edges. A corner
  // may then hold a support and an edge together.
  bool fourth_fixes_position_only_ = false;
  bool both_fourths_ = false;
};

}  // namespace

std::optional<cross_section> find_ffbl_cross_coedge_geom(cross_coedge_run const& run, double radius, double tol,
                                                         blend_group const& group) {
  REBLEND_TRACE(30, "\n\tfind_ffbl_cross_coedge_geom called at ", run.end == at_start ? "start" : "end",
                " offset=", radius, " tol=", tol);
  std::optional<cross_section> const found = face_face_joint(run, radius, tol, group).section();
  REBLEND_TRACE(40, "\n\tfind_ffbl_cross_coedge_geom gets ", found ? "" : "no ", "result");
  return found;
}

}  // namespace qel
