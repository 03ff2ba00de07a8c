/*
 * Tests the validity checker with bodies that are damaged on purpose and with sound ones that are
 * easily mistaken for faulty. Helpers either damage a body directly or return a function that
 * does, so tables can pair each damage with the fault it must raise. Where a body is shared
 * between cases, a bulletin board made before the damage takes it back at the end of its scope.
 * Further tests call the searches for face clashes and edge crossings directly, on curves and
 * surfaces whose meeting points can be worked out by hand.
 */
#include <functional>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/face_clashes.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/kernel/topology/fixtures.hpp"

namespace qel {

namespace {

using Checker = topology_test;

// Swaps the links and flips the senses together, so the loop is still a proper ring, merely run
// the other way. The partners on the neighbouring faces stay as they are, and now both coedges of
// an edge run in the same direction. The old next must be kept before it is overwritten.
void reverse_loop(LOOP* loop) {
  for (COEDGE* coedge : coedges_of(loop)) {
    COEDGE* next = coedge->next();
    coedge->set_next(coedge->previous());
    coedge->set_previous(next);
    coedge->set_sense(!coedge->sense());
  }
}

// The point is near a corner, clear of the cylinders that are drilled.
FACE* top_of(BODY* body) { return face_at(body, {1, 1, 10}); }

// Captures only the pointer, so the text has to outlive the function returned. The literals passed
// here do.
auto drill(char const* cylinder) {
  return [=](BODY* body) { punch(body, face_at(body, {1, 1, 0}), top_of(body), cylinder); };
}

// Puts the shape in as it is, without uniting the two: several cases count on its faces still
// cutting those of the body. The release hands the shape over, so it is not deleted here as well.
auto add(char const* shape) {
  return [=](BODY* body) { combine_bodies(body, shape_from(shape).release()); };
}

// Replaces the straight edge by an arc about a point 100 below its middle. Its radius is
// hypot(100, 5), so both ends stay on their vertices while the middle rises by about 0.125. The
// arc lies in the plane y = 0, so it leaves the top face but not the front one.
void bow_edge(BODY* body) {
  QELposition const centre(5, 0, 10 - 100);
  EDGE* edge = sharp_edge_at(body, {5, 0, 10});
  QELvector const start = edge->start_pos() - centre;
  // The normal is the cross product from start to end, so the arc takes the short way between
  // them, whichever way the edge runs.
  edge->set_geometry(make_curve(ellipse(centre, cross(start, edge->end_pos() - centre), start)));
}

// Only a surface that closes on itself can be a face without edges.
void add_bare_patch(BODY* body) {
  add("sphere 25 5 5 1")(body);
  owned_body const slab = shape_from(wavy_slab);
  for (FACE* patch : faces_of(slab.get())) {
    for (FACE* face : faces_of(body)) {
      // The added sphere is the one face without a loop, so no side of the cube is touched.
      if (!face->loop() && is_SPLINE(patch->geometry())) face->set_geometry(patch->geometry());
    }
  }
}

// An edge of the cube, but for a stretch that is on another branch. Infinitely far away, there is none.
class leaping_line final : public int_cur {
 public:
  // The parameter equals x, so the range 0 to 10 matches the edge of the cube and both ends meet
  // their vertices.
  explicit leaping_line(double leap) : leap_(leap) { set_range({0.0, 10.0}, OPEN); }
  char const* type_name() const override { return "leaping_line"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override { return new leaping_line(*this); }
  void save_data() const override {}

 private:
  int exact_order() const override { return 1; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int) const override {
    if (std::isinf(leap_)) sys_error(INTERSECT_NO_CONVERGENCE);
    // The derivative stays the same on the displaced stretch, so only the positions reveal the
    // leap.
    for (QELvector& each : derivatives) each = {1.0, 0.0, 0.0};
    return {t, t > 4.1 && t < 5.3 ? leap_ : 0.0, 10.0};
  }

  double leap_;
};

auto lay_on_leaping_line(double leap) {
  return [=](BODY* body) {
    EDGE* const edge = sharp_edge_at(body, {5, 0, 10});
    // The curve always runs towards greater x, but the edge may run either way. If reversed, an
    // edge parameter of -t stands for t on the curve: the range then starts at -10, which is x =
    // 10, where the edge starts. Otherwise the ends would be exchanged and a different fault would
    // appear.
    bool const reversed = edge->start_pos().x() > 5.0;
    edge->set_geometry(make_curve(intcurve(new leaping_line(leap))));
    edge->set_sense(reversed ? REVERSED : FORWARD);
    edge->set_param_range(reversed ? QELinterval(-10.0, 0.0) : QELinterval(0.0, 10.0));
  };
}

TEST_F(Checker, NamesTheFaultOfEachBrokenBody) {
  // Several cases miss being sound by very little. The cylinder at 8.01 with radius 2 passes the
  // rim by 0.01, the ball reaches down to 12.999 - 3 = 9.999, and the upright ring to 13.99 - 3 -
  // 1 = 9.99, each just under the top at 10.
  struct {
    char const* name;
    std::function<void(BODY*)> damage;
    // The report must contain this fault but may contain others, since one damage often has
    // several effects.
    fault_kind fault;
  } const cases[] = {
      {"flipped face", [](BODY* body) { reverse_face(top_of(body)); }, fault_kind::misoriented_edge},
      {"flipped normal", [](BODY* body) { top_of(body)->set_sense(REVERSED); }, fault_kind::loop_orientation},
      {"missing face", [](BODY* body) { kf(top_of(body)); }, fault_kind::open_shell},
      {"moved vertex",
       [](BODY* body) {
         vertex_at(body, {})->geometry()->set_coords({0, 0, 1e-5});
       },
       fault_kind::vertex_off_edge},
      {"edge off its surface", bow_edge, fault_kind::edge_off_face},
      {"curve that leaps", lay_on_leaping_line(0.01), fault_kind::broken_curve},
      {"curve that cannot be evaluated", lay_on_leaping_line(std::numeric_limits<double>::infinity()),
       fault_kind::not_examined},
      {"reversed loop", [](BODY* body) { reverse_loop(top_of(body)->loop()); }, fault_kind::misoriented_edge},
      {"broken ring", [](BODY* body) { top_of(body)->loop()->start()->set_next(nullptr); }, fault_kind::broken_link},
      {"no surface", [](BODY* body) { top_of(body)->set_geometry(nullptr); }, fault_kind::missing_geometry},
      {"false tangency", [](BODY* body) { edges_of(body)[0]->set_convexity(edge_cvty_tangent); },
       fault_kind::false_tangency},
      {"hole across the rim", drill("cylinder 8.01 5 0 8.01 5 10 2"), fault_kind::loops_cross},
      {"hole outside the face", drill("cylinder 15 5 0 15 5 10 2"), fault_kind::loop_orientation},
      {"patch without edges", add_bare_patch, fault_kind::loop_orientation},
      {"corners overlap", add("block 9 9 9 12 12 12"), fault_kind::faces_intersect},
      {"overlap at one height", add("block 9 9 0 12 12 10"), fault_kind::faces_intersect},
      {"thin plate across a corner", add("hull 10 9 10  10 11 10  5 9 9  5 11 9  5 9 9.01  5 11 9.01"),
       fault_kind::faces_intersect},
      {"crossing along edges only", add("hull 10 4 10  4 10 10  10 10 10  10 10 4  14 14 14"),
       fault_kind::faces_intersect},
      {"bar whose edges lie in faces", add("prism -2 12 10 8 12 10 10 12 8 10"), fault_kind::faces_intersect},
      {"flush corners", add("block 9.9 9.9 10 20 20 12"), fault_kind::faces_intersect},
      {"flush lumps", add("block 2 2 10 4 4 12"), fault_kind::faces_intersect},
      {"ball just dips in", add("sphere 3 4 12.999 3"), fault_kind::faces_intersect},
      {"ring just dips in", add("torus 0 0 0 3 1; rotate 1 0 0 90; move 5 5 13.99"), fault_kind::faces_intersect},
      {"rod right through", add("cylinder 5 5 -90 5 6 50 0.1"), fault_kind::faces_intersect},
      {"inside out", reverse_body, fault_kind::shell_orientation},
      {"lump in a lump", add("sphere 5 5 5 1"), fault_kind::shell_orientation},
      {"void outside", [](BODY* body) { hollow(body, "sphere 25 5 5 1"); }, fault_kind::shell_orientation},
  };
  owned_body const body = shape_from(cube);
  for (auto const& each : cases) {
    // All cases share one cube. The board records the damage and rolls it back when the iteration
    // ends, so the next case starts from a sound body; the check after the loop confirms it.
    bulletin_board undone;
    each.damage(body.get());
    check_report const report = check_body_validity(body.get());
    EXPECT_TRUE(report.has(each.fault)) << each.name << ": " << report;
  }
  EXPECT_TRUE(is_valid(body.get()));
}

// Its new vertex has no way to it.
void part_from_its_vertex(BODY* body) {
  EDGE* const edge = edges_of(body).front();
  // The new vertex has the same position as the old one, so the geometry is still right and only
  // the link is at fault.
  edge->set_start(new VERTEX(new APOINT(edge->start_pos())));
}

TEST_F(Checker, FindsFaultsAmongTheChanges) {
  struct {
    char const* shape;
    std::function<void(BODY*)> damage;
    fault_kind fault;
  } const cases[] = {
      {cube, add("sphere 5 5 5 1"), fault_kind::shell_orientation},
      {cube, [](BODY* body) { edges_of(body).front()->set_geometry(nullptr); }, fault_kind::missing_geometry},
      {cube, part_from_its_vertex, fault_kind::broken_link},
      {wavy_slab, sg_rm_pcurves_from_entity, fault_kind::missing_geometry}};
  for (auto const& each : cases) {
    owned_body const body = shape_from(each.shape);
    // Made after the body, so that it records the damage alone and not the building of the whole
    // shape.
    bulletin_board undone;
    each.damage(body.get());
    EXPECT_TRUE(check_changes(body.get()).has(each.fault)) << each.shape;
  }
}

TEST_F(Checker, AcceptsTouchesVoidsAndIslands) {
  owned_body const body = shape_from(cube);
  // The first sphere of the list, of radius 2, lies free within this void of radius 4.
  hollow(body.get(), "sphere 5 5 5 4");
  // The shapes pile up in one body. The second sphere touches the top in a point, as 13 - 3 = 10,
  // and the cylinder touches the side x = 10 along a line. The blocks share part of an edge with
  // the cube, and one edge of the hull crosses a cube edge at (0, 5, 10).
  for (char const* shape : {"sphere 5 5 5 2", "sphere 6 4 13 3", "cylinder 12 1 5 12 9 5 2", "block -2 -2 2 0 0 8",
                            "block 8 -2 -2 12 0 0", "hull -1 5 9  1 5 11  -3 3 13  -3 7 13"}) {
    add(shape)(body.get());
    EXPECT_TRUE(is_valid(body.get())) << shape;
  }
}

TEST_F(Checker, SeesASplineFaceCutInItsMiddle) {
  owned_body const body = shape_from(wavy_slab);
  add("block 10 10 25.5 50 50 40")(body.get());
  EXPECT_TRUE(check_body_validity(body.get()).has(fault_kind::faces_intersect));
}

// Puts a four-sided face on a bicubic that keeps its edges, but has its four inner control points moved.
void warp(FACE* face, std::function<QELposition(QELposition const&)> const& move) {
  // The face has to be a parallelogram: its fourth corner is taken to be the origin plus both
  // sides. The last coedge ends where the first starts, so its start gives the other direction.
  std::vector<COEDGE*> const sides = coedges_of(face);
  QELposition const origin = coedge_start_pos(sides[0]);
  QELvector const along_u = coedge_end_pos(sides[0]) - origin, along_v = coedge_start_pos(sides[3]) - origin;
  std::vector<QELposition> points;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      // Evenly spaced control points reproduce the flat face exactly, so any deviation comes from
      // move alone.
      QELposition const point = origin + i / 3.0 * along_u + j / 3.0 * along_v;
      // Leaves out the rows with index 0 or 3, which alone determine the boundary curves.
      points.push_back(i % 3 != 0 && j % 3 != 0 ? move(point) : point);
    }
  }
  double const knots[] = {0, 0, 0, 1, 1, 1};
  spline const shape(bs3_surface_from_ctrlpts(3, OPEN, 4, 3, OPEN, 4, points, {}, knots, knots));
  face->set_geometry(make_surface(shape));
  // The normal at a corner depends only on control points of the boundary, which have not moved,
  // so it tells reliably how the surface lies to the direction of the loop.
  face->set_sense(dot(shape.eval_normal({0, 0}), cross(along_u, along_v)) > 0 ? FORWARD : REVERSED);
  // Has to follow the change of surface, since pcurves are expressed in its parameters.
  sg_add_pcurves_to_entity(face);
}

TEST_F(Checker, SeesAPleatInASurface) {
  // A swing of 1 leaves the points in place. With -8 the inner ones at x = 3.33 and 6.67 go to
  // 18.33 and -8.33, so they change sides and the surface folds over itself within its plane.
  for (double const swing : {1.0, -8.0}) {
    owned_body const body = shape_from(cube);
    warp(top_of(body.get()), [=](QELposition const& at) { return QELposition(5 + swing * (at.x() - 5), at.y(), 10); });
    check_report const report = check_body_validity(body.get());
    EXPECT_TRUE(swing > 0 ? report.ok() : report.has(fault_kind::folded_face)) << report;
  }
}

TEST_F(Checker, SeesFacesCutEachOtherBesideTheirCommonEdge) {
  for (double const height : {0.5, -0.45}) {
    owned_body const wedge = shape_from("prism 0 10 0 0 9 0 9 3");
    // The inner control points have x = 3 or 6, and those at 3 get the new height. Halfway along z
    // they count 3/4 against 1/4 for the boundary points at y = 1: with -0.45 that makes -0.0875,
    // so the face dips below the base y = 0 right beside their common edge. With 0.5 it stays
    // above.
    warp(face_at(wedge.get(), {6, 2, 5}),
         [=](QELposition const& at) { return QELposition(at.x(), at.x() < 4 ? height : at.y(), at.z()); });
    check_report const report = check_body_validity(wedge.get());
    EXPECT_TRUE(height > 0 ? report.ok() : report.has(fault_kind::faces_intersect)) << report;
  }
}

// Comes from the origin to the line x = 10 just beside the axis, crosses it, and only then turns to the axis. That is
// too small for a fit to show.
class hooked_line final : public int_cur {
 public:
  hooked_line() { set_range({0.0, 10.0}, OPEN); }
  char const* type_name() const override { return "hooked_line"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override { return new hooked_line(*this); }
  void save_data() const override {}

 private:
  int exact_order() const override { return 1; }
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int) const override {
    constexpr double turn = 9.999, hook = 10.0 - turn, aside = 2e-5;
    // Runs from 0 to 1 over the last 0.001 of the range. Both formulas give (10, 2e-5) at the
    // turn, so the curve has no gap there. Halfway through the hook it is 5e-6 beyond x = 10, and
    // it ends exactly on the vertex.
    double const share = (t - turn) / hook;
    bool const hooked = share > 0.0;
    for (QELvector& each : derivatives)
      each = hooked ? aside / hook * QELvector(1.0 - 2.0 * share, -1.0, 0.0) : QELvector(10.0, aside, 0.0) / turn;
    if (!hooked) return {10.0 * t / turn, aside * t / turn, 0.0};
    return {10.0 + aside * share * (1.0 - share), aside * (1.0 - share), 0.0};
  }
};

TEST_F(Checker, SeesTubesCutACylinderOfTheSameAxis) {
  // The count is of pairs of faces. The cylinder has radius 10 and ends at z = 20. The tube from 8
  // to 12 cuts its wall in two circles but counts once, and those from 11 to 17 and from 3.5 to
  // 9.5 miss it. At height 19 the tube meets both the wall and the top; at 23 it begins above
  // them, at 21.
  struct {
    char const* tube;
    std::size_t clashes;
  } const cases[] = {{"torus 0 0 10 10 2", 1},  {"torus 0 0 10 11.9 2", 1}, {"torus 0 0 10 14 3", 0},
                     {"torus 0 0 10 6.5 3", 0}, {"torus 0 0 19 10 2", 2},   {"torus 0 0 23 10 2", 0}};
  for (auto const& [tube, clashes] : cases) {
    SCOPED_TRACE(tube);
    owned_body const body = shape_from("cylinder 0 0 0 0 0 20 10");
    add(tube)(body.get());
    std::vector<FACE*> const faces = faces_of(body.get());
    EXPECT_EQ(find_face_clashes(faces).size(), clashes);
  }
}

TEST_F(Checker, SeesANewEdgeCrossAnotherBesideTheirVertex) {
  owned_body const body = shape_from(cube);
  EDGE* const hooked = sharp_edge_at(body.get(), {5, 0, 0});
  bool const reversed = hooked->start_pos().x() > 5.0;
  hooked->set_geometry(make_curve(intcurve(new hooked_line)));
  // As with the leaping line, a reversed edge needs its sense and a negated range together.
  hooked->set_sense(reversed ? REVERSED : FORWARD);
  hooked->set_param_range(reversed ? QELinterval(-10.0, 0.0) : QELinterval(0.0, 10.0));
  std::vector<EDGE*> const edges{hooked, sharp_edge_at(body.get(), {10, 5, 0})};
  EXPECT_TRUE(find_edge_crossing(edges));
  // The same crossing has to be found when a list with only the hooked edge is passed as well.
  EXPECT_TRUE(find_edge_crossing(edges, ENTITY_LIST{hooked}));
}

TEST_F(Checker, AllowsEachEntityItsOwnTolerance) {
  owned_body const body = shape_from(cube);
  bow_edge(body.get());
  ENTITY_LIST made;
  check_edge_error(ENTITY_LIST(edges_of(body.get())), QELresabs, &made);
  // The cast below relies on there being exactly one entry, the edge that was bent.
  ASSERT_EQ(made.count(), 1);
  auto* edge = static_cast<TEDGE*>(made[0]);
  // The height of the arc above the chord, hypot(100, 5) - 100, about 0.125.
  double const sag = std::hypot(100.0, 5.0) - 100.0;
  EXPECT_NEAR(edge->get_tolerance(), sag, 0.1 * sag);
  EXPECT_TRUE(is_valid(body.get()));
  // This point is some 0.11 above the top face, yet within the tolerance of the edge, so it counts
  // as boundary.
  EXPECT_EQ(point_in_body({5, 0, 10 + 0.9 * sag}, body.get()), point_boundary);

  // Now the tolerance no longer covers the gap, and the fault that it had excused has to come
  // back.
  edge->set_tolerance(0.5 * sag);
  EXPECT_TRUE(check_body_validity(body.get()).has(fault_kind::edge_off_face));
}

}  // namespace

TEST_F(Checker, noticesAnyPlainFaceThatIsInsideOut) {
  // The point after via in the revolved profiles is the middle of a quarter circle of radius 2
  // about (8, 2), that is 8 + sqrt(2) and 2 - sqrt(2). Revolving it yields the torus faces that
  // the loop passes over.
  for (char const* statements : {"block 0 0 0 10 10 10; cylinder 5 5 -1 5 5 11 2; subtract",
                                 "prism 0 5 0 0 20 0 20 10 via 10 15 0 10", "prism 0 5 0 0 9 0 9 3 3 3 3 9 0 9",
                                 "revolve 360 0 0 8 0 via 9.414213562373095 0.585786437626905 10 2 10 10 6 14 0 14",
                                 "revolve 90 0 0 8 0 via 9.414213562373095 0.585786437626905 10 2 10 10 6 14 0 14"}) {
    SCOPED_TRACE(statements);
    owned_body const body = shape_from(statements);
    EXPECT_TRUE(check_body_validity(body.get()).ok());
    for (FACE* face : faces_of(body.get())) {
      SCOPED_TRACE(face->geometry()->equation().type_name());
      if (SUR_is_torus(face->geometry()->equation())) continue;  // The rest of a torus is as good a face.
      face->set_sense(!face->sense());
      EXPECT_TRUE(check_body_validity(body.get(), check_level::geometry).has(fault_kind::loop_orientation));
      // Turned back before the next face, so that exactly one face at a time is inside out.
      face->set_sense(!face->sense());
    }
  }
}

}  // namespace qel
