// On a constant round of radius r one principal curvature has the size 1/r wherever it is measured. Along the springs
// it is the one across the coedge; along the arcs that close the ends it is the one along the coedge.
#include "blnd/blend_reblendhusk/src/round_face_test.hpp"

#include <array>
#include <numeric>

#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/explicit_rounds.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_sides.hpp"
#include "blnd/blend_reblendhusk/src/circular_coedge.hpp"
#include "blnd/blend_reblendhusk/src/curvature_list.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// One principal curvature at the samples along a coedge.
class curvature_profile {
 public:
  void add(double value) { values_.push_back(value); }
  // Needs at least one value; measure() adds five before it asks.
  double mean() const { return std::accumulate(values_.begin(), values_.end(), 0.0) / values_.size(); }

  // Whether it keeps its sign, and its value to a share of its size.
  bool steady(double tol) const {
    // For 0.5 four times and 0.6 once the mean is 0.52. A tolerance of 0.1 allows a deviation of
    // 0.052, so 0.6 is too far off at 0.08; a tolerance of 0.2 allows 0.104 and the profile is
    // steady.
    double first = 0.0, size = 0.0;
    for (double const value : values_) {
      size += std::abs(value) / values_.size();
      // A value this close to zero has no sign worth comparing, but it still has to lie near the
      // mean.
      if (std::abs(value) <= QELresabs) continue;
      if (first == 0.0) first = value;
      if (first * value <= 0.0) return false;
    }
    double const average = mean(), allowed = tol * size + QELresnor;
    return std::ranges::all_of(values_, [&](double value) { return std::abs(value - average) <= allowed; });
  }

 private:
  std::vector<double> values_;
};

// Kept for each coedge that was measured, even where its curvatures were not steady, since role_of
// goes by the means.
struct measured_coedge {
  COEDGE* coedge;
  double across;  // mean curvatures
  double along;
  double slant;  // mean cosine between the coedge and the direction that counts as across it
};

enum class role { none, spring, cross };

// Tests one face, once. run() fills the members step by step, and each step reads what earlier
// ones left: the curvatures give the commonest one, that gives the springs and cross coedges,
// these are sorted into sides and ends, and from those come the radius, the section and the
// declaration.
class round_face_test {
 public:
  round_face_test(FACE* face, double tol) : face_(face), tol_(tol) {}

  bool run(opt_ref<ENTITY_LIST> smooth_edges) {
    for (COEDGE* coedge : coedges_of(face_)) {
      if (!coedge->edge()->geometry() || !is_smooth_edge(coedge->edge(), tol_)) continue;
      smooth_.add(coedge);
      if (smooth_edges) smooth_edges->add(coedge->edge());
    }
    if (smooth_.empty()) return false;
    // The surface is turned outward before anything is measured, because the sign of the curvature
    // later tells a convex round from a concave one.
    shape_ = outward_surface(face_);
    // A plane has no curvature that could recur.
    if (is_plane(shape_.get())) return false;
    for (COEDGE* coedge : smooth_.array<COEDGE>()) measure(coedge);
    if (!find_commonest_curvature()) return false;

    // The order is fixed: the search for the blend face needs the springs and cross coedges, and
    // place_coedges then reads the sides and ends held in boundary_.
    classify_coedges();
    std::optional<open_ends> const ends = seek_blend_face(boundary_, smooth_);
    if (!ends) return false;
    place_coedges();
    bool ordered = order_coeds(springs_.left);
    // The call stands before the && so that the right side is put in order even if that failed for
    // the left one.
    ordered = order_coeds(springs_.right) && ordered;
    if (!find_radius() || !find_section()) return false;
    declare(*ends, ordered);
    return true;
  }

 private:
  // ---- Curvatures

  void measure(COEDGE* coedge) {
    constexpr double inset = 0.05;
    QELinterval const range = coedge->param_range();
    if (inset * range.length() > QELresmch && coedge->start() == coedge->end() && !returns(coedge->edge())) {
      sys_error(API_FAILED);
    }
    // Where the coedge has a parameter curve, its point at the same parameter is the first guess
    // for the foot on the surface. An undefined curve gives no guess.
    std::optional<pcurve> guide;
    if (coedge->geometry() && shape_->parametric()) guide = coedge->geometry()->equation();
    curvature_profile across, along;
    double slant = 0.0;
    constexpr std::array samples{0.0, 0.25, 0.5, 0.75, 1.0};
    for (double const share : samples) {
      // The samples keep clear of the vertices: they lie at the shares 0.05, 0.275, 0.5, 0.725 and
      // 0.95 of the range.
      double const t = range.interpolate(std::lerp(inset, 1.0 - inset, share));
      std::optional<QELpar_pos> const guess =
          guide && !guide->undefined() ? std::optional(guide->eval_position(t)) : std::nullopt;
      surf_princurv const at =
          shape_
              ->find_foot(coedge_param_pos(coedge, t),
                          opt_ref<QELpar_pos const>::from_pointer(guess ? &*guess : nullptr), {.curvatures = true})
              .curvatures;
      QELunit_vector const heading = coedge_param_dir(coedge, t);
      double const cosines[] = {std::abs(dot(heading, at.direction[0])), std::abs(dot(heading, at.direction[1]))};
      // The principal direction with the smaller cosine is nearer to square with the coedge. On a
      // cylinder of radius 2 a straight spring has curvature of size 0.5 across and 0 along; on an
      // arc at its end the two change places.
      int const squarer = cosines[0] < cosines[1] ? 0 : 1;
      across.add(at.curvature[squarer]);
      along.add(at.curvature[1 - squarer]);
      slant += cosines[squarer] / samples.size();
    }
    measured_.push_back({coedge, across.mean(), along.mean(), slant});

    bool const across_ok = across.steady(tol_), along_ok = along.steady(tol_);
    REBLEND_TRACE(30, "\n\tcoedge_av_cvtrs for ", coedge, "\n\t\tcross_cvtrs_ok ", across_ok, " along_cvtrs_ok ",
                  along_ok);
    // A steady curvature goes in twice, once without regard to its attitude and once with it.
    // find_radius() later asks for those across the springs and along the end arcs. One that is
    // not steady is left out of the list.
    if (across_ok) insert_cvtr(across.mean(), qel::either, coedge, tol_, curvatures_);
    if (along_ok) insert_cvtr(along.mean(), qel::either, coedge, tol_, curvatures_);
    if (across_ok) insert_cvtr(across.mean(), qel::across, coedge, tol_, curvatures_);
    if (along_ok) insert_cvtr(along.mean(), qel::along, coedge, tol_, curvatures_);
  }

  static bool returns(EDGE const* edge) {
    QELinterval const range = edge->curve_range();
    curve const& path = edge->geometry()->equation();
    // A curve that is not closed may still come back to its start, within the tolerance of the
    // vertex if that is the larger one.
    return path.closed() || same_point(path.eval_position(range.start_pt()), path.eval_position(range.end_pt()),
                                       std::max(QELresabs, edge->start()->get_tolerance()));
  }

  bool find_commonest_curvature() {
    constexpr double flat_share = 0.01;
    char_cvtr const* commonest = nullptr;
    auto const outdoes = [](char_cvtr const& entry, char_cvtr const& best) {
      // The number of occurrences decides first, then the size: with two occurrences each, 0.5
      // goes before -0.25. On a full tie the entry met first in this reversed walk stays.
      return entry.occs.size() != best.occs.size() ? entry.occs.size() > best.occs.size()
                                                   : std::abs(entry.cvtr) > std::abs(best.cvtr);
    };
    // The latest entries come first.
    for (auto entry = curvatures_.rbegin(); entry != curvatures_.rend(); ++entry) {
      double sum = 0.0;
      for (char_cvtr::occurrence const& met : entry->occs) sum += met.cvtr;
      entry->cvtr = sum / entry->occs.size();
      // With a tolerance of 0.1 a mean below 0.001 counts as flat, which is a radius above 1000.
      // Without this the straight directions, with their curvature near zero, could win by number.
      if (std::abs(entry->cvtr) < flat_share * tol_) {
        REBLEND_TRACE(30, "\n\t(abs) cvtr of ", entry->cvtr, " ignored (< ", flat_share * tol_, ")");
        entry->cvtr = 0.0;
      } else if (!commonest || outdoes(*entry, *commonest)) {
        commonest = &*entry;
      }
    }
    // One occurrence alone does not show that a curvature recurs.
    if (!commonest || commonest->occs.size() <= 1) return false;
    curvature_ = commonest->cvtr;
    return true;
  }

  // ---- Springs and cross coedges

  role role_of(measured_coedge const& measured) const {
    constexpr double too_slanted = 0.4;
    // With a tolerance of 0.1 and a commonest curvature of 0.5 the band is 0.05, so 0.47 is taken
    // as common and 0.56 is not.
    double const band = std::abs(tol_ * curvature_);
    double const off_along = std::abs(measured.along - curvature_), off_across = std::abs(measured.across - curvature_);
    bool const seam = smooth_.contains(measured.coedge->partner());
    bool along_common = off_along < band, across_common = off_across < band;
    // Where both curvatures are common, as on a sphere, only one may count. A seam is read as
    // running along the arc, since it cannot be a spring; otherwise the one closer to the common
    // value wins, and the curvature along the coedge wins a tie.
    if (along_common && across_common) (seam || off_across >= off_along ? across_common : along_common) = false;

    // A cosine of 0.4 is an angle of about 66 degrees, so the coedge may be some 24 degrees off
    // square before it is given up.
    if (measured.slant >= too_slanted) return role::none;
    if (along_common && circular(measured.coedge, tol_)) return role::cross;
    // A second way to be a spring, without the common value: the curvature across must clearly
    // outweigh the one along, and not have the opposite sign. With a band of 0.05, 0.8 across and
    // 0.1 along will do; 0.8 and -0.1 will not.
    bool const same_sign = std::abs(measured.across) < band || std::abs(measured.along) < band ||
                           (measured.across > 0.0) == (measured.along > 0.0);
    bool const dominates = std::abs(measured.across) > std::abs(measured.along) + band;
    if (!across_common && !(same_sign && dominates)) return role::none;
    // A seam has the same face on both sides, so no support can lie beyond it.
    return seam ? role::none : role::spring;
  }

  void classify_coedges() {
    for (measured_coedge const& measured : measured_) {
      role const found = role_of(measured);
      if (found == role::spring) boundary_.springs.add(measured.coedge);
      if (found == role::cross) boundary_.crosses.add(measured.coedge);
      REBLEND_TRACE(30, "\n\tresult is ", found == role::spring ? "spring" : found == role::cross ? "cross" : "nil");
    }
  }

  void place_coedges() {
    // Going by the coedges of the face puts each group in loop order. A coedge whose side or end
    // is not settled is left out.
    for (COEDGE* coedge : coedges_of(face_)) {
      if (int const cross = boundary_.crosses.lookup(coedge); cross >= 0) {
        if (extrem const end = boundary_.extrems[cross]) ends_[*end].add(coedge);
      } else if (int const spring = boundary_.springs.lookup(coedge); spring >= 0) {
        if (side const side = boundary_.sides[spring]) springs_[*side].add(coedge);
      }
    }
  }

  // ---- The round

  bool find_radius() {
    double sum = 0.0;
    int count = 0;
    // A group without a fitting curvature adds nothing to the sum and is not counted, so it does
    // not pull the mean down.
    auto const add = [&](ENTITY_LIST const& coedges, attitude att) {
      std::optional<double> const found = get_signed_cvtr(curvatures_, coedges, att, curvature_, tol_);
      sum += found.value_or(0.0);
      count += found.has_value();
    };
    for (blend_side const side : {right_side, left_side}) add(springs_[side], qel::across);
    for (blend_end const end : {at_start, at_end}) add(ends_[end], qel::along);
    if (count == 0) return false;
    double const mean = sum / count;
    // Means of 0.5, 0.5 and 0.53 give 0.51 and a radius of about 1.96. Signed values may cancel
    // out; the commonest curvature then stands in, which keeps the division away from zero.
    radius_ = 1.0 / (std::abs(mean) > QELresnor ? mean : curvature_);
    REBLEND_TRACE(30, "\n\tsigned round rad found is ", radius_, " (nrads=", count, ")");
    return true;
  }

  // Means over one side, running along its coedges.
  struct side_middle {
    QELposition point;
    QELunit_vector along;
    QELunit_vector normal;
  };

  side_middle middle_of(blend_side which_side) const {
    ENTITY_LIST const& side = springs_[which_side];
    return {get_av_off_mid_point(side), get_av_mid_normal(side), get_av_bl_normal(side)};
  }

  // True if the side takes up its whole loop, as on a ring-shaped round. The side must not be
  // empty.
  static bool goes_right_round(ENTITY_LIST const& side) {
    return side.iteration_count() == std::ssize(ring_of(static_cast<COEDGE const*>(side.first())));
  }

  // The means of a ring say nothing: what counts is where it passes one point of the other side.
  side_middle passing(ENTITY_LIST const& side, QELposition const& point) const {
    edge_foot nearest{{}, 0.0, d3_large_value};
    COEDGE const* at = nullptr;
    for (COEDGE const* coedge : side.array<COEDGE>()) {
      edge_foot const foot = closest_point_on_edge(coedge->edge(), point);
      if (foot.distance < nearest.distance) nearest = foot, at = coedge;
    }
    // The foot is given in the parameter of the edge, while the coedge functions count along the
    // coedge, so the sign turns for a reversed one.
    double const t = at->sense() == REVERSED ? -nearest.param : nearest.param;
    return {nearest.position, coedge_param_dir(at, t), coedge_param_norm(at, t)};
  }

  // The cross-section through the middle, its normal along the right springs. Half a tube is no round: it has no radius
  // of its own to give, since its supports are parallel.
  bool find_section() {
    ENTITY_LIST const &left = springs_.left, &right = springs_.right;
    if (left.empty() && right.empty()) {
      REBLEND_TRACE(30, "\ndef_plane not found");
      return false;
    }
    if (left.empty() || right.empty()) {
      // Coedges on the left run against those on the right, so a lone left side has its direction
      // turned to get the same normal.
      side_middle const only = middle_of(right.empty() ? left_side : right_side);
      section_ = plane(only.point, right.empty() ? -only.along : only.along);
      return !section_.undefined();
    }
    side_middle on_right = middle_of(right_side), on_left = middle_of(left_side);
    if (goes_right_round(right) && goes_right_round(left)) {
      on_right = passing(right, coedge_mid_pos(static_cast<COEDGE const*>(right.first())));
      // The left point is sought from the right one just found, so both lie at the same place
      // along the ring.
      on_left = passing(left, on_right.point);
    }
    // The two directions are opposed, so the difference strengthens them, where a sum would nearly
    // cancel.
    section_ = plane(interpolate(0.5, on_right.point, on_left.point), on_right.along - on_left.along);

    // The radius times the sine of the angle is a length, and so can be held against QELresabs.
    // The normals must also point against each other, since a sine near zero also fits equal ones.
    bool const is_pi_blend = dot(on_left.normal, on_right.normal) < 0.0 &&
                             std::abs(radius_) * cross(on_left.normal, on_right.normal).len() < QELresabs;
    if (is_pi_blend) REBLEND_TRACE(30, "\n**disregarding pi-blend on face ", face_);
    return !is_pi_blend && !section_.undefined();
  }

  // A spline's v is to run with the blend.
  bool runs_against_surface() const {
    if (!shape_->parametric()) return false;
    QELpar_vec const heading = shape_->param_dir(section_.normal, shape_->param(section_.root_point));
    // Only a clear run against v counts. For du=3 and dv=-4 the size is 5 and the answer is true;
    // a dv that is zero but for rounding leaves the section as it is.
    return heading.dv < -QELresnor * std::hypot(heading.du, heading.dv);
  }

  void declare(open_ends ends, bool ordered) {
    left_and_right<FACE*> supports;
    for (blend_side const side : {right_side, left_side})
      supports[side] = choose_support_face(springs_[side], smooth_, true);
    // The supports are chosen before this, because springs_ keeps its sides when the section is
    // turned.
    bool const reversed = runs_against_surface();
    // Turning the direction swaps start with end and left with right, so all three must change
    // together.
    if (reversed) {
      section_ = plane(section_.root_point, -section_.normal);
      ends = {ends.at_end, ends.at_start};
      std::swap(supports.left, supports.right);
    }
    bool const convex = radius_ > 0.0;
    double const radius = std::abs(radius_);
    if (supports.left && supports.right) {
      // Two supports need both sides in order and must differ. With one support the order is not
      // asked for, and with none nothing is declared.
      if (!ordered || supports.left == supports.right) return;
      set_exp_const_round(face_, supports.left, supports.right, radius, convex, section_, ends.at_start, ends.at_end);
    } else if (supports.left || supports.right) {
      bool const on_left = supports.left != nullptr;
      set_exp_co_ro_fbl(face_, on_left ? supports.left : supports.right, on_left, radius, convex, section_,
                        ends.at_start, ends.at_end);
    }
  }

  FACE* face_;
  double tol_;
  std::unique_ptr<surface> shape_;  // with the face's outward normal
  ENTITY_LIST smooth_;
  std::vector<measured_coedge> measured_;
  char_cvtr_list curvatures_;
  double curvature_ = 0.0;
  blend_face_boundary boundary_;
  left_and_right<ENTITY_LIST> springs_;
  start_and_end<ENTITY_LIST> ends_;
  double radius_ = 0.0;  // positive for a convex round
  plane section_;
};

}  // namespace

bool test_const_round_face(FACE* face, double tol, opt_ref<ENTITY_LIST> smooth_edges) {
  REBLEND_TRACE(30, "\n\ntest_const_round_face called for face ", face, " (non-dimen.) tol=", tol);
  if (!face->geometry()) return false;
  return round_face_test(face, tol).run(smooth_edges);
}

}  // namespace qel
