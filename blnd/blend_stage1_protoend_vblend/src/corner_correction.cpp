#include "blnd/blend_stage1_protoend_vblend/src/corner_correction.hpp"

#include <limits>

#include "blnd/blend_stage1/spring_crossings.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/oblique_sections.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/section_cache.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr double degrees_per_radian = 180.0 / QEL_PI;
constexpr double full_turn = 360.0;

constexpr double flat_corner = 160.0;       // From here on a corner is cut off by a spring,
constexpr double flat_next_corner = 150.0;  // and from here on when the one before it has been.
constexpr double sharp_corner = 10.0;
constexpr double nearly_closed = full_turn - sharp_corner;
constexpr double least_angle_to_spring = 20.0;

constexpr double slide_growth = 1.5;
constexpr double share_of_spring = 0.4;  // For either end, so that some of the blend is left between them.
constexpr int slides_to_try = 5;         // The last is kept whatever it gives.

double degrees_between(QELvector const& a, QELvector const& b) { return degrees_per_radian * angle_between(a, b); }

bool folded(double angle) { return (angle > 0.0 && angle < sharp_corner) || angle > nearly_closed; }

// An edge blend with its cached section at the vertex.
class cached_end : public leaving_blend {
 public:
  explicit cached_end(COEDGE* leaving) : leaving_blend(leaving), geom_(geometry()) {}

  segend* section() const { return find_cache_segend(attribute(), coedge()->start()); }
  ffblend_geom const* geom() const { return geom_.get(); }
  bool ready() const { return geom_ && geom_->blend_surf && section() && section()->cross_curve; }
  QELposition end(bool own) const { return corner(*section(), own); }
  curve const& spring_curve(bool own) const { return *spring(*geom_, own).cur(); }

  // The section with one end slid along its spring, in the direction in which the edge leaves the vertex: against the
  // coedge's own spring, and with the other. The distance from the vertex would not tell that direction, since the
  // springs may have crossed behind the vertex.
  std::unique_ptr<segend> slid(bool own, double chord, ENTITY_LIST const& atts) const {
    bool const forward = !own;
    QELposition const moved = get_new_slide_point(end(own), std::min(chord, room(own, atts)),
                                                  coedge()->start()->position(), spring_curve(own), forward);
    return make_oblique_segend(own ? moved : end(true), own ? end(false) : moved, geom_.get(), coedge());
  }

  void replace(std::unique_ptr<segend> better) const { modify_cache_segend(attribute(), section(), std::move(better)); }

 private:
  // How far an end may slide before it is in the way of the sections at the edge's other vertex.
  double room(bool own, ENTITY_LIST const& atts) const {
    COEDGE const* const last = last_coedge();
    leaving_blend const opposite(own ? last->next() : last->partner());
    ffblend_geom_ptr const geom = find_cc_spring_cur_int(opposite.coedge(), atts);
    cc_x_info const* const crossing = opposite.crossing(geom.get());
    return crossing ? share_of_spring * distance(end(own), crossing->cc_x_pos) : std::numeric_limits<double>::max();
  }

  ffblend_geom_ptr geom_;
};

// Slides one end of a section until there is a clear angle between the section and the spring on which it ends. The
// boundary of the patch turns from the one into the other there, and must not run straight on.
void slide_from_corner(cached_end const& blend, bool own, double chord, ENTITY_LIST const& atts) {
  for (int slide = 1; slide <= slides_to_try; ++slide, chord *= slide_growth) {
    std::unique_ptr<segend> candidate = blend.slid(own, chord, atts);
    QELposition const moved = blend.corner(*candidate, own);
    QELunit_vector const along = blend.spring_curve(own).point_direction(moved);
    double const angle = degrees_between(candidate->cross_curve->point_direction(moved), -along);
    if (angle >= least_angle_to_spring || slide == slides_to_try) return blend.replace(std::move(candidate));
  }
}

void cut_off_corner(COEDGE* coedge, ENTITY_LIST const& atts) {
  cached_end const after(coedge);
  cached_end const before(anticlockwise_neighbour(coedge));
  QELposition const corner = after.end(true);
  if (!before.ready() || !after.spring_curve(true).test_point_tol(corner) ||
      !before.spring_curve(false).test_point_tol(corner)) {
    return;
  }
  double const chord = std::min(after.size(), before.size());
  slide_from_corner(after, true, chord, atts);
  slide_from_corner(before, false, chord, atts);
}

// Cutting off one corner may flatten the next, so this goes on from corner to corner. One that has been cut off stays
// so, and once round is enough.
void cut_off_flat_corners(COEDGE* first, ENTITY_LIST const& atts) {
  constexpr int most_corners = 1000;
  COEDGE* coedge = first;
  for (int count = 0; count < most_corners; ++count) {
    cut_off_corner(coedge, atts);
    coedge = clockwise_neighbour(coedge);
    if (coedge == first || angle_between_cross_curves(coedge) < flat_next_corner) return;
  }
}

// A neighbour whose section ended where a moved one did moves away from there too.
void follow_moved_end(COEDGE* coedge, bool own, QELposition const& old_end, double chord, ENTITY_LIST const& atts) {
  cached_end const blend(coedge);
  if (blend.ready() && same_point(blend.end(own), old_end)) blend.replace(blend.slid(own, chord, atts));
}

// Swings the two sections about their common corner.
void open_sharp_corner(COEDGE* coedge, ENTITY_LIST const& atts) {
  cached_end const after(coedge);
  cached_end const before(anticlockwise_neighbour(coedge));
  if (!before.ready()) return;
  QELposition const corner = after.end(true);
  QELposition const after_end = after.end(false);
  QELposition const before_end = before.end(true);

  double chord = std::min(after.size(), before.size());
  for (int slide = 1;; ++slide, chord *= slide_growth) {
    std::unique_ptr<segend> new_after = after.slid(false, chord, atts);
    std::unique_ptr<segend> new_before = before.slid(true, chord, atts);
    double const angle = degrees_between(new_after->cross_curve->point_direction(corner),
                                         -new_before->cross_curve->point_direction(corner));
    if (angle < sharp_corner && slide < slides_to_try) continue;
    after.replace(std::move(new_after));
    before.replace(std::move(new_before));
    break;
  }
  follow_moved_end(clockwise_neighbour(coedge), true, after_end, chord, atts);
  follow_moved_end(anticlockwise_neighbour(before.coedge()), false, before_end, chord, atts);
}

}  // namespace

double find_signed_angle(QELunit_vector const& a, QELunit_vector const& b, QELunit_vector const& axis) {
  QELunit_vector const quarter_back = normalise(cross(b, axis) + dot(b, axis) * axis);
  double const angle = degrees_per_radian * orvo_atan2(dot(a, quarter_back), dot(a, b));
  return angle < 0.0 ? angle + full_turn : angle;
}

double angle_between_cross_curves(COEDGE* coedge) {
  cached_end const after(coedge);
  segend const* const before =
      find_cache_segend(leaving_blend(anticlockwise_neighbour(coedge)).attribute(), coedge->start());
  cc_x_info const* const crossing = after.crossing(after.geom());
  if (!after.ready() || !before || !before->cross_curve || !crossing) return no_corner_angle;

  QELposition const& corner = crossing->cc_x_pos;
  curve const& leaving = *after.section()->cross_curve;
  curve const& arriving = *before->cross_curve;
  if (!leaving.test_point_tol(corner) || !arriving.test_point_tol(corner)) return no_corner_angle;
  QELunit_vector const back = -arriving.point_direction(corner);
  QELunit_vector const on = leaving.point_direction(corner);
  double const angle = find_signed_angle(back, on, after.geom()->blend_surf->point_normal(corner));
  if (!corners_of_patches_are_measured_in_space()) return angle;

  // Where the two blends stand askew, sections that are well apart in space may seem to lie on each other when seen
  // along the normal of the one.
  return folded(angle) && degrees_between(back, on) >= sharp_corner ? no_corner_angle : angle;
}

void analyze_fix_boundaries(COEDGE* coedge, ENTITY_LIST const& atts) {
  double const angle = angle_between_cross_curves(coedge);
  if (angle > flat_corner && angle < nearly_closed) {
    cut_off_flat_corners(coedge, atts);
  } else if (folded(angle)) {
    open_sharp_corner(coedge, atts);
  }
}

}  // namespace qel
