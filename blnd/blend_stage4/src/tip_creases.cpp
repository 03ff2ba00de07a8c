/*
 * Lays a crease where a round that turns about a point folds over itself. For each blend face,
 * swept_tip first recognises such a round, finds the middle of its turn and the rounds on both
 * sides, and keeps these in its members. It then traces the curve in which the two halves meet,
 * partly on the round itself and partly on its neighbours, and cuts the faces along it. The tests
 * must succeed before a crease is laid, since they fill in the members that the laying reads.
 */
#include "blnd/blend_stage4/tip_creases.hpp"

#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "blnd/blend_stage4/src/crease_line.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// The round before or after the one at the tip.
struct neighbour {
  // Owns the surface that blend points into, so it has to live as long as blend is used.
  std::unique_ptr<surface> shape;
  rb_blend_spl_sur const* blend = nullptr;
  double joint = 0.0;    // Its v where the two meet,
  // Is 1 or -1. A neighbour with v from 0 to 10 that is met at 10 has a joint of 10 and goes
  // onwards by -1, so that 2 past the joint is v = 8.
  double onwards = 1.0;  // the way from there,
  double length = 0.0;   // and how far it goes.
};

// Which surfaces the crease lies on: the round at the tip itself, or the two rounds beside it.
enum crease_part { beside_tip, neighbours };

// Finds nothing unless the ball sweeps over the tip alike from both sides.
class swept_tip {
 public:
  explicit swept_tip(FACE* face) : face_(face), shape_(face->geometry()->equation().copy_surf()) {}

  // The order matters: the turn gives range_, from which the middle follows, and the middle gives
  // the tip, at which the arcs are looked for again before the neighbours are matched to them. A
  // negative pace in the middle section means that the surface runs backwards there.
  bool is_folded() {
    constexpr double least_fold = 1e-6;
    if (!face_->loop() || face_->loop()->next()) return false;
    if (!(SUR_is_torus(*shape_) ? turn_on_ring() : turn_on_spline())) return false;
    find_middle();
    return blend_->slowest_pace_at(middle_) < -least_fold && find_arcs(tip()) && find_neighbour(0) && find_neighbour(1);
  }

  void lay_crease(ENTITY_LIST& blend_faces) {
    crease_line inner = crease_on(beside_tip), outer = crease_on(neighbours);
    // The other end of the crease has the opposite parameter, which is why -at_tip stands for it
    // below.
    double const at_tip = outer.ends_on_tip(1.0) ? outer.whole().end_pt() : outer.whole().start_pt();
    QELposition const far = inner.point_at(-at_tip);
    // As far as the fork, the balls that turn about the tip come to the crease first.
    QELposition const fork = second_crossing(reach(1));
    // The fork does not lie ahead of the tip, so only some of the balls cross the middle plane on
    // that side. The crease then runs on the round alone, right up to the tip, and the neighbours
    // keep their edges.
    if (dot(fork - tip(), far - tip()) <= QELresabs * distance(far, tip())) {
      inner.end_on(tip(), last_to_cross(far), {0.0, 0.0});
      if (inner.trace(inner.whole())) part_at_middle(inner, arriving_->end(), blend_faces);
      return;
    }
    // Beside a flat wall, all of these pass through it.
    bool const is_parted = !same_point(fork, far);
    double const at_fork = outer.angle_of(fork);
    // Both parts are traced before the topology is touched, so that a failure here leaves the
    // faces as they were.
    if (!outer.trace(QELinterval(at_fork) | at_tip)) return;
    if (is_parted && !inner.trace(QELinterval(at_fork) | -at_tip)) return;
    COEDGE const* const last = join_neighbours(fork);
    lay_along(last->edge(), outer, [&](COEDGE const* coedge) { return coedge == last; });
    // By now join_neighbours has moved arriving_, which ends at the fork instead of the tip.
    if (is_parted) part_at_middle(inner, arriving_->end(), blend_faces);
  }

 private:
  bool turn_on_spline() {
    blend_ = spl_sur_of<rb_blend_spl_sur>(*shape_);
    // Exactly one support must be a point; with none or two there is no single tip to turn about.
    if (!blend_ || (blend_->left_support().type() == blend_support_point) ==
                       (blend_->right_support().type() == blend_support_point))
      return false;
    QELpar_box extent;
    blend_surface_side const side = tip_side();
    if (!sg_get_face_par_box(face_, extent) ||
        !find_arcs(blend_->eval_section(extent.v_range().mid_pt()).contact[side].P))
      return false;
    // The arcs are sections of the ball where the turn begins and ends, so their centres, dropped
    // on the spine, give its range of v.
    for (COEDGE const* arc : {arriving_, arriving_->next()})
      range_ |= blend_->spine().foot_param(centre_of(arc), extent.v_range().mid_pt());
    return true;
  }

  // Above a flat wall, the ball turns in a circle, and the surface is a torus that passes through the tip.
  bool turn_on_ring() {
    auto const& ring = as<torus>(*shape_);
    // A torus whose tube is wider than its ring crosses its own axis, at the root of the
    // difference of the squares: radii of 5 and 3 put the two crossings 4 above and below the
    // centre. Either may be the tip.
    double const radius = std::fabs(ring.minor_radius);
    if (radius <= ring.major_radius) return false;
    QELvector const up = std::sqrt(radius * radius - ring.major_radius * ring.major_radius) * ring.normal;
    if (!find_arcs(ring.centre + up) && !find_arcs(ring.centre - up)) return false;
    // The edge that follows the two arcs, where the ball leaves the flat wall.
    COEDGE const* const spring = arriving_->next()->next();
    if (!spring->partner() || !is_PLANE(spring->partner()->face()->geometry())) return false;
    QELvector const way = perpendicular_part(coedge_mid_pos(spring) - ring.centre, ring.normal);
    // Angles count from the middle of the spring, and each is brought nearest to zero, so 350
    // degrees becomes -10. Otherwise the range could go the long way round the ring.
    ellipse const path(ring.centre, ring.normal, ring.major_radius * normalise(way));
    for (COEDGE const* arc : {arriving_, arriving_->next()}) {
      double const t = path.foot_param(centre_of(arc));
      range_ |= nearest_periodic(t, QEL_TWO_PI, 0.0);
    }
    // Written as a blend between the wall and the tip, the torus can be handled by the same code
    // as a spline.
    turning_.reset(new rb_blend_spl_sur(blend_support(spring->partner()->face()->geometry()->equation()),
                                        blend_support(arriving_->end()->position()), path, range_, radius, radius));
    blend_ = turning_.get();
    return true;
  }

  static QELposition const& centre_of(COEDGE const* arc) {
    return as<ellipse>(arc->edge()->geometry()->equation()).centre;
  }

  void find_middle() {
    QELposition const first = blend_->eval_section(range_.start_pt()).centre();
    QELposition const last = blend_->eval_section(range_.end_pt()).centre();
    // Zero where the centre is as far from the first as from the last. At the ends it is minus and
    // plus half the square of their distance, such as -50 and 50 for 10 apart, so the root is
    // bracketed.
    auto const ahead = [&](double v) {
      return dot(blend_->eval_section(v).centre() - interpolate(0.5, first, last), last - first);
    };
    middle_ = bracketed_root(ahead, range_.start_pt(), ahead(range_.start_pt()), range_.end_pt(),
                             ahead(range_.end_pt()), 0.0);
  }

  blend_surface_side tip_side() const {
    return blend_->left_support().type() == blend_support_point ? blend_left : blend_right;
  }

  QELposition tip() const { return blend_->eval_section(middle_).contact[tip_side()].P; }
  double reach(int after) const { return after ? range_.end_pt() - middle_ : middle_ - range_.start_pt(); }

  // Also tries places that may not be the tip, so arriving_ is cleared first. Both arcs must be
  // ellipses, on which centre_of relies, and have exactly two coedges, so that there is one
  // neighbour across each.
  bool find_arcs(QELposition const& tip) {
    arriving_ = nullptr;
    for (COEDGE* coedge : coedges_of(face_)) {
      if (same_point(coedge->end_pos(), tip)) arriving_ = coedge;
    }
    return arriving_ && std::ranges::all_of(std::array{arriving_, arriving_->next()}, [](COEDGE const* arc) {
             return is_ELLIPSE(arc->edge()->geometry()) && arc->partner() && arc->partner()->partner() == arc;
           });
  }

  bool find_neighbour(int after) {
    QELposition const centre = blend_->eval_section(after ? range_.end_pt() : range_.start_pt()).centre();
    // The arcs are told apart by their centres, as their order in the loop does not say which of
    // them ends the turn.
    for (COEDGE* arc : {arriving_, arriving_->next()}) {
      if (!same_point(centre_of(arc), centre, QELresfit)) continue;
      if (after) arrives_from_last_ = arc == arriving_;
      neighbour& beside = neighbours_[after];
      FACE const* const face = arc->partner()->face();
      beside.shape = face->geometry()->equation().copy_surf();
      beside.blend = spl_sur_of<rb_blend_spl_sur>(*beside.shape);
      QELpar_box extent;
      if (!beside.blend || !sg_get_face_par_box(face, extent)) return false;
      QELinterval const along = extent.v_range();
      auto const gap = [&](double v) { return distance(beside.blend->eval_section(v).centre(), centre); };
      // The neighbour may run either way, so the end whose ball is closer to the shared centre is
      // taken as the joint.
      bool const at_end = gap(along.end_pt()) < gap(along.start_pt());
      beside.joint = beside.blend->spine().foot_param(centre, at_end ? along.end_pt() : along.start_pt());
      beside.onwards = at_end ? -1.0 : 1.0;
      beside.length = along.length();
      return gap(beside.joint) < QELresfit;
    }
    return false;
  }

  // The joints belong to the surfaces on which the crease is wanted.
  crease_line crease_on(crease_part part) const {
    auto const section = [this, part](double t, int level) {
      int const after = t > 0.0;
      // Here t is zero in the middle and negative before it. With a reach of 2, t = 3 is 1 past
      // the joint and is read from the neighbour after the tip.
      double const past = std::fabs(t) - reach(after);
      // The sign of the tolerance settles who has the joint itself: the neighbour for the outer
      // crease, the round at the tip for the inner one. The clamps keep a t within the tolerance
      // from leaving the chosen surface.
      if (past > (part == neighbours ? -QELresfit : QELresfit)) {
        neighbour const& beside = neighbours_[after];
        return beside.blend->eval_section(beside.joint + beside.onwards * std::max(past, 0.0), level);
      }
      return blend_->eval_section(range_.clamp(middle_ + t), level);
    };
    crease_line line({blend_->radius(), {-reach(0) - neighbours_[0].length, reach(1) + neighbours_[1].length}, section},
                     {-reach(0), 0.0, reach(1)});
    std::array const joints{-reach(0), reach(1)};
    line.end_on(tip(), joints, part == neighbours ? joints : std::array{0.0, 0.0});
    return line;
  }

  // Where a ball that turns about the tip passes through the plane between the halves again.
  QELposition second_crossing(double t) const {
    v_bl_contacts const slice = blend_->eval_section(middle_ + t, 1);
    // Both sections pass through the tip, so their planes meet in a line through it. A chord from
    // the tip is twice the centre's offset along that line: an offset of 3 puts the second
    // crossing 6 away. In the middle itself the planes coincide and there is no line.
    QELunit_vector const along = normalise(cross(slice.normal, blend_->eval_section(middle_, 1).normal));
    return tip() + 2.0 * dot(slice.centre() - tip(), along) * along;
  }

  // Those that only just do so at the tip, if not all of them come to the crease.
  std::array<double, 2> last_to_cross(QELposition const& far) const {
    constexpr double first_share = 1e-3;  // In the very middle, there is no telling.
    auto const ahead = [&](double t) { return dot(second_crossing(t) - tip(), far - tip()); };
    double const first = first_share * reach(1);
    // The crossing changes sides where it falls on the tip. The result is scaled to the other
    // half: with reaches of 2 and 4, a last of 1 gives -0.5 and 1.
    double const last = bracketed_root(ahead, first, ahead(first), reach(1), ahead(reach(1)), 0.0);
    return {-last * reach(0) / reach(1), last};
  }

  // Makes one edge of the ends of the two arcs, from the fork to the tip. Its coedge in the round after the tip is
  // returned.
  COEDGE* join_neighbours(QELposition const& fork) {
    // Kept from before the splits, after which arriving_ may end at the fork.
    VERTEX* const end = arriving_->end();
    COEDGE* const leaving = arriving_->next();
    for (COEDGE* arc : {arriving_, leaving}) sg_split_edge_at_vertex(arc->edge(), new VERTEX(new APOINT(fork)));
    COEDGE *to_tip = nullptr, *from_tip = nullptr;
    for (COEDGE* coedge : coedges_of(face_)) {
      if (coedge->end() == end) to_tip = coedge;
      if (coedge->start() == end) from_tip = coedge;
    }
    arriving_ = to_tip->previous();
    aded(from_tip, to_tip);
    kefl(to_tip);
    return arrives_from_last_ ? from_tip : from_tip->partner();
  }

  template <class Chooser>
  static void lay_along(EDGE* edge, crease_line const& line, Chooser const& is_after) {
    std::vector<pcurve_on_coedge> images;
    for (COEDGE* coedge : coedges_of(edge)) {
      // Each coedge needs the image for its own side of the middle, so is_after has to be true for
      // just the one in the half, or the round, after the tip.
      images.emplace_back(coedge,
                          pcurve(line.image(is_after(coedge)), QELresfit, coedge->face()->geometry()->equation()));
    }
    lay_on(edge, line.shape(), std::move(images));
  }

  // The ball in the middle comes to the places between its spring and the crease. From there, the surface folds.
  void part_at_middle(crease_line const& line, VERTEX* fork, ENTITY_LIST& blend_faces) {
    v_bl_contacts const slice = blend_->eval_section(middle_, 1);
    QELposition const spring = slice.contact[tip_side() == blend_left ? blend_right : blend_left].P;
    intcurve const shape = line.shape();
    QELposition const ends[] = {shape.eval_position(shape.param_range().start_pt()),
                                shape.eval_position(shape.param_range().end_pt())};
    // Picks the end that is not the fork: if the first one is, the index becomes 1.
    QELposition const start = ends[same_point(ends[0], fork->position())];

    QELvector const arm = spring - slice.centre();
    // With the arm as the major axis, the angle is zero at the spring, and this axis makes the way
    // to the crease a positive turn of less than half a circle.
    QELvector const axis = cross(arm, start - slice.centre());
    ellipse const section(slice.centre(), axis, arm);
    auto* const joint = new VERTEX(new APOINT(start));
    EDGE* const across = make_edge_to_draw(boundary_vertex_at(face_, spring), joint, make_curve(section), FORWARD,
                                           {0.0, section.foot_param(start)});
    EDGE* const crease = make_edge_to_draw(joint, fork, make_curve(shape), FORWARD, shape.param_range());
    std::vector<FACE*> const pieces = split_face_along(face_, std::array{across, crease});
    lay_along(crease, line,
              [&](COEDGE const* coedge) { return (coedge->loop() == arriving_->loop()) == arrives_from_last_; });
    for (FACE* piece : pieces) {
      trim_face(piece);
      blend_faces.add(piece);
    }
  }

  FACE* face_;
  std::unique_ptr<surface> shape_;
  use_handle<rb_blend_spl_sur> turning_;
  // Points into shape_ or, for a torus, into turning_.
  rb_blend_spl_sur const* blend_ = nullptr;
  // From the first arc to the last, in v of blend_.
  QELinterval range_;
  double middle_ = 0.0;
  COEDGE* arriving_ = nullptr;      // At the tip, and later at the fork,
  bool arrives_from_last_ = false;  // along the round after the tip.
  neighbour neighbours_[2];
};

}  // namespace

void lay_creases_at_tips(ENTITY_LIST& blend_faces) {
  for (FACE* face : blend_faces.array<FACE>()) {
    swept_tip tip(face);
    if (tip.is_folded()) tip.lay_crease(blend_faces);
  }
}

}  // namespace qel
