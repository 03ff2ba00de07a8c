// Radius objects and the calls that take radii or holdlines, where no statement of a scenario reaches.
#include <functional>
#include <numbers>
#include <string>

#include "kernel/base/messages/api.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/tvx/extended/rounded_edge.hpp"

namespace qel {
namespace {

// The two points must differ, since their difference gives the direction.
CURVE* line(QELposition const& from, QELposition const& to) {
  straight path(from, to - from);
  // The parameter of the line counts length, whatever the length of the direction, so the distance
  // is where it reaches the second point.
  path.limit({0.0, distance(from, to)});
  CURVE* const made = make_curve(path);
  // Counts a use for the maker before the pointer is handed out.
  made->add();
  return made;
}

// The law goes from 1 at x = 0 to 3 at x = 20.
TEST_F(rounded_edge, follows_laws_that_are_given_in_any_way) {
  // Listed from x = 20 down to x = 0, against the direction of the edge, so the law has to bring
  // the positions into order and the radii with them.
  std::array const ends{QELposition(20, 0, 20), QELposition(0, 0, 20)};
  std::array const radii{3.0, 1.0};
  struct {
    std::function<outcome(EDGE*, CURVE*, radius_ptr&)> make;
    double at_5, at_10;
  } const laws[] = {
      {[&](EDGE* edge, CURVE*, radius_ptr& law) { return api_make_radius_pos_rads(edge, ends, radii, law); }, 1.5, 2},
      {[&](EDGE*, CURVE* along, radius_ptr& law) {
         // Slopes of zero at both ends turn the straight law into an eased one: at a quarter of
         // the way 1 + 2 * (3/16 - 2/64) = 1.3125, and 2 in the middle as before.
         return api_make_radius_pos_rads(along, ends, radii, law, {0.0, 0.0});
       },
       1.3125, 2},
      {[&](EDGE*, CURVE*, radius_ptr& law) {
         // Here x is the place along the edge and y the radius, so the line from (0, 1) to (20, 3)
         // gives 1.5 at x = 5.
         bs3_curve_ptr const points = bs3_curve_make_line({0, 1, 0}, {20, 3, 0}, {0.0, 1.0});
         return api_make_radius_spline_rad(points.get(), law);
       },
       1.5, 2},
      {[&](EDGE*, CURVE*, radius_ptr& law) {
         // A line on the top face. On a right-angled edge the round touches the face at its radius
         // from the edge, so the y of the line is the radius.
         return api_make_radius_holdline(line({0, 1, 20}, {20, 3, 20}), law);
       },
       1.5, 2}};
  for (auto const& each : laws) {
    SCOPED_TRACE(&each - laws);
    body = shape_from("block 0 0 0 20 20 20");
    EDGE* const edge = at(10);
    // The spline law knows nothing of the edge and counts from its start. Its values hold if the
    // edge starts at x = 0.
    ASSERT_LT(edge->start_pos().x(), 1);
    CURVE* along = nullptr;
    EDGE *first = nullptr, *last = nullptr;
    // Gives even a single edge a calibration curve, so the laws are all set over the same curve
    // and range.
    ASSERT_TRUE(api_smooth_edges_to_curve({edge}, along, first, last).ok());
    radius_ptr law;
    ASSERT_TRUE(each.make(edge, along, law).ok());
    ASSERT_TRUE(api_set_tvk_blends({edge}, std::move(law), nullptr, nullptr, along, first, last).ok());
    along->remove();
    fix({edge});
    expect_radius(5, each.at_5);
    expect_radius(10, each.at_10);
  }
}

TEST_F(rounded_edge, takes_the_end_slopes_of_radii_at_positions) {
  std::array ends{QELposition(0, 0, 20), QELposition(20, 0, 20)};
  // The slope counts per unit of length, so over an edge of 20 it weighs 20 * 0.1 = 2. At t = 1/4
  // the radius has risen by 3/16 - 2/64 = 0.15625, and the slope adds 2 * t * (1 - t)^2 = 2 *
  // 0.140625, which makes 1.4375.
  expect_sound(api_blend_edges_pos_rad({at(10)}, ends, std::array{1.0, 2.0}, {0.1, 0.0}));
  // A cubic with those ends.
  expect_radius(5, 1.15625 + 20 * 0.1 * 0.140625);
  // In the middle the same terms are 0.5 and 2 * 0.125, which makes 1.75.
  expect_radius(10, 1.5 + 20 * 0.1 * 0.125);
}

// The coordinates of the body change, but not its shape in space.
TEST_F(rounded_edge, is_the_same_on_a_body_with_a_transform) {
  // Each request passes positions, curves or edges along with lengths, which must all be brought
  // into the coordinates of the body and must not be scaled twice.
  outcome (*const requests[])(EDGE * edge, EDGE * holdline) = {
      [](EDGE* edge, EDGE*) {
        std::array ends{QELposition(0, 0, 20), QELposition(20, 0, 20)};
        return api_blend_edges_pos_rad({edge}, ends, std::array{1.0, 2.0});
      },
      [](EDGE* edge, EDGE*) {
        std::array const places{QELposition(0, 0, 20), QELposition(10, 0, 20), QELposition(20, 0, 20)};
        radius_ptr law;
        check_outcome(api_make_radius_pos_rads(edge, places, std::array{1.0, 1.02, 2.0}, law));
        check_outcome(api_set_tvk_blends({edge}, std::move(law)));
        return api_fix_blends({edge});
      },
      [](EDGE* edge, EDGE* holdline) {
        return api_blend_holdline({edge}, {holdline}, /*find_smooth_bl=*/true, /*find_smooth_hl=*/true);
      },
      [](EDGE* edge, EDGE* holdline) {
        return api_blend_holdline({edge}, {holdline->geometry()}, /*find_smooth_bl=*/true, /*find_smooth_hl=*/true);
      },
      [](EDGE* edge, EDGE* holdline) {
        std::vector<FACE*> const faces = faces_of(edge);
        // The position lies just inside the block beside the edge and tells which of the possible
        // blends between the two faces is meant.
        return api_blend_holdline_face_face(faces[0], faces[1], {holdline}, true, QELposition(10, 1, 19), bl_convex);
      }};
  for (auto const& request : requests) {
    SCOPED_TRACE(&request - requests);
    double volumes[2];
    for (bool const moved : {false, true}) {
      body = shape_from("block 0 0 0 20 20 20");
      EDGE* const edge = at(10);
      // True if the top face is on the left of the edge. A face lies to the left of its own
      // coedge, so the answer is the same whichever of the two coedges the edge hands out: the top
      // one running forward, or the front one running backward.
      bool const left = (coedge_mid_norm(edge->coedge()).z() > 0.5) == (edge->coedge()->sense() == FORWARD);
      ASSERT_TRUE(api_tvk_edge_project(body.get(), edge, false, 3, left, {0, 0, 1}).ok());
      std::vector<EDGE*> const edges = edges_of(body.get());
      // The projected edge lies within the flat top, so it is the one edge of the body that isn't
      // sharp.
      EDGE* const beside = *std::ranges::find_if_not(edges, is_sharp);
      if (moved) {
        // Turning, scaling by 4 and moving together, so that a step left out of any conversion
        // shows.
        scoped_entity<TRANSFORM> const frame(
            new TRANSFORM(rotate_transf(1, {1, 2, 3}) * scale_transf(4) * translate_transf({7, -8, 9})));
        change_body_trans(body.get(), frame.get());
      }
      expect_sound(request(edge, beside));
      volumes[moved] = body_volume(body.get());
    }
    // Shows that something was cut, as two untouched blocks would agree as well. The straight law
    // from 1 to 2 takes off (1 - pi/4) * 20 * 7/3, about 10.
    EXPECT_LT(volumes[false], 7999);
    EXPECT_NEAR(volumes[true], volumes[false], 1e-5);
  }
}

// The cap follows a wall for longer than the round is, where its slope changes.
TEST_F(rounded_edge, is_capped_alike_in_every_attitude) {
  double volumes[2];
  for (bool const turned : {false, true}) {
    // The blended edge is the bottom one from (-2, 16) to (12, 15).
    std::string const shape = "prism 0 20 25 2 12 15 -2 16 -20 7 -12 -6 -8 -28 16 -16";
    body = shape_from(turned ? shape + "; rotate 1 2 -2 90" : shape);
    std::array positions{QELposition(-2, 16, 0), QELposition(5, 15.5, 0), QELposition(12, 15, 0)};
    if (turned) {
      // The same quarter turn about the same axis as in the shape text, which counts in degrees
      // where this function counts in radians.
      for (QELposition& position : positions) position = position * rotate_transf(std::numbers::pi / 2, {1, 2, -2});
    }
    // The middle position lies halfway along the edge and also serves to find it.
    expect_sound(
        api_blend_edges_pos_rad({sharp_edge_at(body.get(), positions[1])}, positions, std::array{9.0, 6.0, 6.0}));
    volumes[turned] = body_volume(body.get());
  }
  EXPECT_NEAR(volumes[true], volumes[false], 1e-3);
}

// One bad coordinate in one position is enough. The blending call and the call that makes the law
// must both refuse it with the same error.
TEST_F(rounded_edge, needs_positions_that_exist) {
  for (double const lost : {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()}) {
    std::array const positions{QELposition(0, 0, 10), QELposition(5, 0, lost)};
    EXPECT_EQ(api_blend_edges_pos_rad({at(10)}, positions, std::array{1.0, 2.0}).error_number(), API_OUT_OF_RANGE);
    radius_ptr law;
    EXPECT_EQ(api_make_radius_pos_rads(at(10), positions, std::array{1.0, 2.0}, law).error_number(), API_OUT_OF_RANGE);
  }
}

}  // namespace
}  // namespace qel
