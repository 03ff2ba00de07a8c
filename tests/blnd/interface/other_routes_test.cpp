// The ways to a blend other than one fix: staged calls, previews, vertex chamfers, declared blends and patterns.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/pattern.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

// The call runs once and its message is printed on failure. ASSERT_TRUE returns from the function
// it stands in, so this works in functions that return void, and a caller of such a helper has to
// ask whether it failed. The do-while makes one statement of it, which lets it follow an if or
// else without braces.
#define ASSERT_OK(call)                       \
  do {                                        \
    outcome const done = (call);              \
    ASSERT_TRUE(done.ok()) << done.message(); \
  } while (false)

namespace {

// A cube of volume 1000 with a corner at the origin. The tests find its edges by a point on them:
// {5, 0, 10} is the middle of the front top edge.
constexpr char const* block = "block 0 0 0 10 10 10";

// The library is a member of the base fixture, so it is constructed before the bodies that derived
// fixtures build in their member initialisers, and destroyed after them.
class other_routes : public testing::Test {
  scenarios::started_library library_;
};

// The tolerance is absolute, so expected volumes have to be exact formulas rather than rounded
// numbers.
void expect_solid(owned_body const& body, double volume) {
  check_report const report = check_body_validity(body.get());
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body.get()), volume, 1e-6);
}

// Cylinders count as cone_type here, which is how the tests find holes, bars and the rounds of
// straight edges.
std::vector<FACE*> faces_of_kind(owned_body const& body, int type) {
  std::vector<FACE*> faces = faces_of(body.get());
  std::erase_if(faces, [&](FACE const* face) { return face->geometry()->equation().type() != type; });
  return faces;
}

// Marks one edge, or the 12 edges and 8 vertices of a block, with radius 2. Which edge comes first
// does not matter, because rounding any single edge of a cube takes away the same volume.
ENTITY_LIST mark_block(owned_body const& body, bool all) {
  ENTITY_LIST marked = all ? ENTITY_LIST(edges_of(body.get())) : ENTITY_LIST{edges_of(body.get()).front()};
  EXPECT_TRUE(api_set_const_rounds(marked, 2).ok());
  if (!all) return marked;
  for (VERTEX* vertex : vertices_of(body.get())) {
    EXPECT_TRUE(api_set_vblend(vertex).ok());
    marked.add(vertex);
  }
  return marked;
}

// Builds the sheet through the staged calls: init, one call for each attribute, then conclude. The
// run is made from the attributes on the marked entities, not from the entities themselves.
void make_sheet_in_steps(ENTITY_LIST const& marked, BODY*& sheet) {
  ENTITY_LIST attributes;
  for (ENTITY const* entity : marked) attributes.add(find<ATTRIB_BLEND>(entity));
  blend1_data run(attributes);
  ASSERT_OK(api_init_blend_ss(run, sheet));
  // The loop ends at the first index that is refused. Comparing that index with the attribute
  // count tells running off the end of the list from a blend that failed halfway.
  int index = 0;
  while (api_do_one_blend_ss(run, index, sheet).ok()) ++index;
  EXPECT_EQ(index, run.att_list.count());
  ASSERT_OK(api_concl_blend_ss(run, sheet));
  // Concluding ends the run, so even index 0, which was accepted before, must now be refused as
  // not initialised.
  EXPECT_EQ(api_do_one_blend_ss(run, 0, sheet).error_number(), BL_NO_INIT);
}

TEST_F(other_routes, staged_calls_give_the_body_of_one_fix) {
  // Bit 0 of the variant chooses between one edge and the whole block, bit 1 between the single
  // sheet call and the staged ones. Variant 3, for example, makes the sheet of the whole block in
  // steps.
  for (int variant = 0; variant < 4; ++variant) {
    SCOPED_TRACE(variant);
    bool const all = variant & 1;
    owned_body const fixed = shape_from(block);
    ASSERT_OK(api_fix_blends(mark_block(fixed, all)));

    owned_body const body = shape_from(block);
    BODY* sheet = nullptr;
    BODY* wire = nullptr;
    // A fatal failure inside the helper returns from the helper alone. Without this wrapper the
    // test would go on with a sheet that was not finished.
    if (variant & 2)
      ASSERT_NO_FATAL_FAILURE(make_sheet_in_steps(mark_block(body, all), sheet));
    else
      ASSERT_OK(api_make_blend_sheet(mark_block(body, all), sheet));
    ASSERT_OK(api_make_blend_wire(sheet, body.get(), wire));
    // An empty wire must be refused without spoiling the sheet or the body, since the next call
    // completes the blend with those same two.
    owned_body const no_wire(new BODY());
    EXPECT_EQ(api_complete_blends(no_wire.get(), sheet, body.get()).error_number(), BL_EMPTY_INT_GRAPH);
    ASSERT_OK(api_complete_blends(wire, sheet, body.get()));
    expect_solid(body, body_volume(fixed.get()));
    EXPECT_EQ(faces_of(body.get()).size(), faces_of(fixed.get()).size());
    EXPECT_EQ(edges_of(body.get()).size(), edges_of(fixed.get()).size());
  }
}

// Each case previews a blend, makes it for real, and then measures the first against the second.
// The limit called near is the greatest distance allowed between them: tiny for the chamfer
// between planes, looser for rounds. The last case is the curve where two crossing cylinders meet,
// through x = 5, z = 3 at y = 0.
TEST_F(other_routes, a_preview_lies_near_the_blend_and_leaves_the_body) {
  struct {
    char const* shape;
    QELposition on_edge;
    bool chamfer;
    double near;
  } const cases[] = {
      {block, {5, 0, 10}, false, 0.02},
      {block, {5, 0, 10}, true, 1e-6},
      {"cylinder 0 0 0 0 0 10 5", {5, 0, 10}, false, 0.02},
      {"cylinder 0 0 -10 0 0 10 5; cylinder 0 0 0 12 0 0 3; unite", {5, 0, 3}, false, 0.03},
  };
  for (auto const& tried : cases) {
    SCOPED_TRACE(tried.shape);
    owned_body const body = shape_from(tried.shape);
    ENTITY_LIST const edges{sharp_edge_at(body.get(), tried.on_edge)};
    ASSERT_OK(tried.chamfer ? api_set_const_chamfers(edges, 1, 2) : api_set_const_rounds(edges, 1));
    double const volume = body_volume(body.get());
    BODY* made = nullptr;
    ENTITY_LIST failed;
    ASSERT_OK(api_preview_blends(body.get(), made, edges, failed));
    owned_body const preview(made);
    EXPECT_TRUE(failed.empty());
    // The preview is a separate body of one four-sided face. The marked body must keep its volume,
    // as must its marks, because they are used for the real blend below.
    ASSERT_EQ(faces_of(made).size(), 1u);
    EXPECT_EQ(edges_of(made).size(), 4u);
    expect_solid(body, volume);

    // The old faces are noted before the blend is made, so that the one face not among them
    // afterwards can be taken as the blend. This relies on the supports staying the same objects.
    ENTITY_LIST const old_faces(faces_of(body.get()));
    ASSERT_OK(api_fix_blends(edges));
    std::vector<FACE*> const faces = faces_of(body.get());
    FACE const* const blend = *std::ranges::find_if(faces, [&](FACE* face) { return !old_faces.contains(face); });
    surface const& shown = faces_of(made).front()->geometry()->equation();
    // Values of u are used as they stand, while v is a fraction of the preview's own range. The
    // points include the border in both directions as well as the inside.
    for (double const u : {0.0, 0.3, 0.5, 1.0}) {
      for (double const v : {0.0, 0.17, 0.6}) {
        QELpar_pos const uv(u, shown.param_range_v().interpolate(v));
        QELposition const point = shown.eval_position(uv);
        EXPECT_LT(distance(blend->geometry()->equation().find_foot(point).point, point), tried.near);
        // Besides lying close, the preview must face the same way as the blend. A dot product of
        // 0.99 allows about 8 degrees between the normals, and a reversed face would give -1.
        EXPECT_GT(dot(shown.eval_normal(uv), sg_get_face_normal(blend, point)), 0.99);
      }
    }
  }
}

// The bar has radius 5 and a flat at x = 3. A ball of radius r inside it that touches both has its
// centre at x = 3 - r, no further than 5 - r from the axis. That holds up to r = 4; at 4.5 the
// centre would be at -1.5, but only 0.5 is allowed.
TEST_F(other_routes, a_ball_that_finds_no_place_has_no_preview_and_no_cross_curve) {
  owned_body const body = shape_from("cylinder 0 0 0 0 0 30 5; block 3 -9 -1 9 9 31; subtract");
  ENTITY_LIST const edges{sharp_edge_at(body.get(), {3, 4, 15})};
  ASSERT_OK(api_set_const_rounds(edges, 4.5));
  ATTRIB_BLEND* const round = find<ATTRIB_BLEND>(edges.first());
  BODY* made = nullptr;
  ENTITY_LIST failed;
  // The preview call itself succeeds. The blend that could not be made is reported in the failed
  // list, as its attribute and not as the edge.
  ASSERT_OK(api_preview_blends(body.get(), made, edges, failed));
  owned_body const preview(made);
  EXPECT_EQ(failed.first(), round);
  std::unique_ptr<curve> arc;
  double const middle = static_cast<EDGE*>(edges.first())->param_range().mid_pt();
  EXPECT_EQ(api_make_blend_cross_curve(round, middle, arc).error_number(), BL_BLEND_TOO_BIG);
}

// The ball of radius 2 has its centre at y = 2, z = 8. The arc is a quarter circle with the angle
// as its parameter, so its middle is at y = 2 - 2 cos 45° and z = 8 + 2 sin 45°. It starts on the
// face of the edge's forward side.
TEST_F(other_routes, the_cross_curve_of_a_round_is_its_arc) {
  owned_body const body = shape_from(block);
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  ASSERT_OK(api_set_const_rounds({edge}, 2));
  std::unique_ptr<curve> arc;
  ASSERT_OK(api_make_blend_cross_curve(find<ATTRIB_BLEND>(edge), edge->param_range().mid_pt(), arc));
  EXPECT_NEAR(arc->param_range().length(), QEL_PI / 2, 1e-9);
  EXPECT_EQ(arc->eval_position(QEL_PI / 4), QELposition(5, 2 - std::sqrt(2.0), 8 + std::sqrt(2.0)));
  EXPECT_TRUE(side_coedge(edge, true)->face()->geometry()->equation().test_point_tol(arc->eval_position(0)));
}

TEST_F(other_routes, a_corner_is_cut_through_points_on_its_edges) {
  owned_body const body = shape_from(block);
  VERTEX* const corner = vertex_at(body.get(), {10, 10, 10});
  std::vector<EDGE*> const legs = edges_around(corner);
  // The saved text is compared after the refused calls, so a refusal may not leave even a small
  // change in the body.
  std::string const before = save_to_string(body.get());
  // The edges are 10 long, so 11 runs past their ends. An offset of 6 fits at one corner, but when
  // both ends of an edge are cut, 6 + 6 is more than 10. The edge through {5, 0, 0} does not meet
  // this corner at all.
  EXPECT_EQ(api_chamfer_vertex(corner, 11).error_number(), BL_CHAMFER_TOO_BIG);
  EXPECT_EQ(api_chamfer_vertex(corner, 0).error_number(), API_ZERO_OFFSET);
  EXPECT_EQ(api_chamfer_vertex(corner, 1, legs[0], 1, legs[1], 1, sharp_edge_at(body.get(), {5, 0, 0})).error_number(),
            BL_CHAMF_EDGE_ERR);
  EXPECT_EQ(api_chamfer_vertices(ENTITY_LIST(vertices_of(body.get())), 6).error_number(), BL_CHAMFER_TOO_BIG);
  EXPECT_EQ(save_to_string(body.get()), before);
  // The piece cut off is a tetrahedron with square legs 1, 2 and 3, of volume 1 * 2 * 3 / 6 = 1.
  // Which leg gets which offset makes no difference to that.
  ASSERT_OK(api_chamfer_vertex(corner, 1, legs[0], 2, legs[1], 3, legs[2]));
  expect_solid(body, 999);
}

TEST_F(other_routes, vertices_of_all_kinds_are_chamfered) {
  double const tip = QEL_PI * 0.36 * 0.8 / 3;  // of a 3-4-5 cone, cut at 1 along its side
  // The dimple of a horn torus of radius 2, filled for a sixth of a turn round the tube.
  double const dimple = QEL_PI * (5 * std::sqrt(3.0) - 8 * QEL_PI / 3);
  // The change is signed: a convex vertex loses material and a concave one is filled. The notch of
  // the first case gains 3 * 3 * 3 / 6 = 4.5. The pyramid has slanting edges of length 9, so a cut
  // at 4.5 takes off a copy of half the size, one eighth of its volume 64 * 7 / 3.
  struct {
    char const* shape;
    QELposition vertex;
    double offset;
    double change;
  } const cases[] = {
      {"block 0 0 0 10 10 10; block 5 5 5 11 11 11; subtract", {5, 5, 5}, 3, 4.5},
      {"hull -4 -4 0 4 -4 0 4 4 0 -4 4 0 0 0 7", {0, 0, 7}, 4.5, -64 * 7 / 24.0},
      {"cone 0 0 0 0 0 4 3 0", {0, 0, 4}, 1, -tip},
      {"cone 0 0 0 0 0 4 0 3", {0, 0, 0}, 1, -tip},
      {"block -5 -5 -2 5 5 4; cone 0 0 0 0 0 8 0 6; subtract", {0, 0, 0}, 1, tip},
      // The plane meets the top and front of the other tower too.
      {"prism 0 10 0 0 30 0 30 30 20 30 20 5 5 5 5 10 0 10", {5, 10, 10}, 3, -4.5},
      {"revolve 360 0 -2 4 -2 4 0 via 2 2 0 0", {0, 0, 0}, 2 * QEL_PI / 3, dimple},
  };
  for (auto const& tried : cases) {
    SCOPED_TRACE(tried.shape);
    owned_body const body = shape_from(tried.shape);
    double const volume = body_volume(body.get());
    ASSERT_OK(api_chamfer_vertices({vertex_at(body.get(), tried.vertex)}, tried.offset));
    expect_solid(body, volume + tried.change);
  }
}

// Half of the cone is cut away at x = 0, so that its tip lies between two edges, where one curved
// and one flat face meet. The test asks for a valid body with less volume, not for an exact
// figure.
TEST_F(other_routes, a_vertex_between_two_edges_is_chamfered) {
  owned_body const body = shape_from("cone 0 0 0 0 0 4 3 0; block -4 -4 -1 0 4 5; subtract");
  double const volume = body_volume(body.get());
  VERTEX* const vertex = vertex_at(body.get(), {0, 0, 4});
  ASSERT_EQ(edges_around(vertex).size(), 2u);
  outcome const result = api_chamfer_vertex(vertex, 0.5);
  ASSERT_TRUE(result.ok()) << result.message();
  EXPECT_TRUE(check_body_validity(body.get()).ok());
  EXPECT_LT(body_volume(body.get()), volume);
}

TEST_F(other_routes, flats_are_cut_and_filled) {
  // A plane square to the diagonal at distance 1 meets the edges at sqrt(3) from the corner, and
  // sqrt(3) cubed over 6 is sqrt(3) / 2.
  double const corner_piece = std::sqrt(3.0) / 2;  // behind a plane at 1 from the corner of a cube
  owned_body const body = shape_from("block 0 0 0 10 10 10; block 5 5 5 11 11 11; subtract");
  // With a zero vector for the direction, the expected cut is the one square to the diagonal. The
  // block less its notch is 1000 - 125 = 875, and filling the notch's corner afterwards puts back
  // exactly what this cut takes.
  ASSERT_OK(api_chamfer_vertex(vertex_at(body.get(), {0, 0, 0}), 1, QELvector()));
  expect_solid(body, 875 - corner_piece);
  ASSERT_OK(api_chamfer_vertex(vertex_at(body.get(), {5, 5, 5}), 1, QELvector(1, 1, 1)));
  expect_solid(body, 875);

  owned_body const bar = shape_from("cylinder 0 0 0 0 0 40 5");
  QELunit_vector const along(0, 0, 1);
  FACE* const side = faces_of_kind(bar, cone_type).front();
  // A negative offset goes into the material: the plane moves from z = 40 to z = 30 along the
  // given direction, which leaves 25 * 30 * pi.
  ASSERT_OK(api_make_flat_on_faces({0, 0, 40}, -10, &along, &side, 1, bar.get()));
  expect_solid(bar, 750 * QEL_PI);

  owned_body const ball = shape_from("sphere 0 0 0 5");
  // Without a direction or faces the plane is square to the ball at the given point. It lies 1
  // below the surface and takes a cap of volume pi * 1 * (15 - 1) / 3.
  ASSERT_OK(api_make_flat_on_faces({3, 0, 4}, -1, nullptr, nullptr, 0, ball.get()));
  expect_solid(ball, QEL_PI * (500 - 14) / 3);
}

// A block whose front top edge has been rounded. The blend runs along +x, so the top is on its left.
class declared_blends : public other_routes {
 protected:
  // The round is made and not just marked. Its cylinder is the only face of cone_type on the
  // block, so taking the first one is enough.
  void SetUp() override {
    ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), {5, 0, 10})}, 2));
    face = faces_of_kind(body, cone_type).front();
  }

  // In loop order.
  ENTITY_LIST coedges_going(QELvector const& way) const {
    // The limit of 0.5 has to admit the end arcs, whose direction halfway is at 45 degrees to z
    // and gives about 0.71, while coedges square to the way give 0.
    auto const goes = [&](COEDGE const* coedge) { return dot(coedge_mid_dir(coedge), way) > 0.5; };
    std::vector<COEDGE*> ring = coedges_of(face);
    // The loop may start in the middle of a side that has been cut. Turning it to begin with a
    // coedge of another side keeps each run together: L2 S R E L1 becomes S R E L1 L2, and then L1
    // L2.
    std::ranges::rotate(ring, std::ranges::find_if_not(ring, goes));
    std::erase_if(ring, std::not_fn(goes));
    return ENTITY_LIST(ring);
  }
  // The loop runs anticlockwise seen from outside, so its left side goes against the blend and its
  // right side along it. It goes down across the start and up across the end.
  ENTITY_LIST lefts() const { return coedges_going({-1, 0, 0}); }
  ENTITY_LIST rights() const { return coedges_going({1, 0, 0}); }
  ENTITY_LIST starts() const { return coedges_going({0, 0, -1}); }
  ENTITY_LIST ends() const { return coedges_going({0, 0, 1}); }
  // The support is read across the first coedge of the side, so the side must not be empty.
  static FACE* support(ENTITY_LIST const& side) { return side.array<COEDGE>().front()->partner()->face(); }

  // Cuts a support in two across the blend.
  static std::vector<FACE*> cut_across(FACE* flat, double fraction) {
    // The u axis of a plane may lie along the blend or across it. This picks the parameter to cut
    // at so that the new edge runs square to x in either case.
    QELvector const u_axis = static_cast<plane const&>(flat->geometry()->equation()).u_axis();
    return sg_split_face_at_percent(flat, std::abs(u_axis.x()) > 0.5, fraction);
  }

  owned_body const body = shape_from(block);
  // A plane square to the blend, halfway along it.
  plane const middle{{5, 0, 10}, {1, 0, 0}};
  FACE* face = nullptr;
};

TEST_F(declared_blends, follow_their_supports_and_survive_saving) {
  for (int setter = 0; setter < 5; ++setter) {
    SCOPED_TRACE(setter);
    // Each setter works on a fresh copy, so no declaration is left over from the one before. The
    // face is looked up again in the copy, because the side lists below are read from it.
    owned_body const twin(restore_body_from_string(save_to_string(body.get())));
    face = faces_of_kind(twin, cone_type).front();
    FACE* const left = support(lefts());
    FACE* const right = support(rights());
    ENTITY_LIST found;
    // The supports are given as faces, as a single face, or through the coedges of the sides. The
    // chamfer is declared on the same cylindrical face, and that is expected to be accepted.
    ASSERT_OK(setter == 0   ? api_set_exp_const_round(face, left, right, 2, true, middle, false, false)
              : setter == 1 ? api_set_exp_const_round(face, left, nullptr, 2, true, middle, false, false)
              : setter == 2 ? api_set_exp_const_chamfer(face, left, right, 2, 2, true, middle)
              : setter == 3 ? api_set_exp_co_ro_fbl_att(starts(), ends(), lefts(), true, 2, 1e-6, found)
                            : api_set_exp_co_ro_ffbl_att(starts(), ends(), lefts(), rights(), 2, 1e-6, found));
    ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(face);
    ASSERT_TRUE(blend);
    EXPECT_EQ(blend->supports().front(), left);
    // A support that is split must pass its tag on to both pieces, or the blend would lose half of
    // it.
    for (FACE const* piece : cut_across(left, 0.5)) EXPECT_TRUE(find_support_attrib(piece, blend));

    owned_body const restored(restore_body_from_string(save_to_string(twin.get())));
    EXPECT_EQ(find<ATTRIB_BLEND>(faces_of_kind(restored, cone_type).front())->identity(), blend->identity());

    ASSERT_OK(api_delete_exp_blends({face}));
    // Deleting the declaration is checked on the supports too, not just on the blend face.
    for (FACE const* any : faces_of(twin.get())) EXPECT_FALSE(find<ATTRIB_BLEND>(any));
  }
}

TEST_F(declared_blends, one_support_is_enough_to_find_the_surface_again) {
  for (bool const on_left : {true, false}) {
    ENTITY_LIST found;
    ASSERT_OK(api_set_exp_co_ro_fbl_att(starts(), ends(), on_left ? lefts() : rights(), on_left, 2, 1e-6, found));
    // The surface is worked out anew from the declaration and then compared with the face's own,
    // senses included. The spine must run along +x whichever side was given.
    ffblend_geom_ptr const geom =
        find<ATTRIB_CO_RO_FBLEND>(face)->find_ffblend_geometry(false, false, nullptr, nullptr, NULL_REF);
    ASSERT_TRUE(geom);
    EXPECT_TRUE(same_surfaces(*geom->blend_surf, false, face->geometry()->equation(), face->sense() == REVERSED));
    EXPECT_GT(geom->spine.cur()->eval_direction(0).x(), 0.99);
  }
  // With neither support there is nothing to work the surface out from.
  EXPECT_EQ(api_set_exp_const_round(face, nullptr, nullptr, 2, true, middle, false, false).error_number(), API_FAILED);
}

TEST_F(declared_blends, the_face_is_cut_wherever_a_support_changes) {
  double const volume = body_volume(body.get());
  // The cuts stay apart even if the two fractions are measured from opposite ends, where 0.6
  // counts as 0.4. So the blend falls into three pieces with a different pair of supports for
  // each.
  cut_across(support(lefts()), 0.3);
  cut_across(support(rights()), 0.6);
  ENTITY_LIST found;
  ASSERT_OK(api_set_exp_co_ro_ffbl_att(starts(), ends(), lefts(), rights(), 2, 1e-6, found));
  expect_solid(body, volume);
  ASSERT_EQ(found.count(), 3);
  for (FACE* piece : found.array<FACE>()) {
    // The side lists are read from this member, so it has to point to the piece being checked.
    face = piece;
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(piece);
    EXPECT_TRUE(round->convex());
    EXPECT_EQ(round->left_face(), support(lefts()));
    EXPECT_EQ(round->right_face(), support(rights()));
  }
}

// A plate with a row of six holes.
class patterned_plate : public other_routes {
 protected:
  // The first hole is the seed and five motions add the others, at x = 15 to 55. The rims can be
  // gathered only after that, when all the holes exist: two on each, 12 in all.
  void SetUp() override {
    std::vector<QELtransf> motions;
    for (int i = 1; i < 6; ++i) motions.push_back(translate_transf({10.0 * i, 0, 0}));
    ASSERT_OK(api_set_pattern(ENTITY_LIST(faces_of_kind(body, cone_type)), motions));
    for (FACE const* hole : faces_of_kind(body, cone_type)) rims.add(edges_of(hole));
  }

  // What rounding one rim takes away.
  static double rim_loss(double r) { return 2 * QEL_PI * r * r * ((1 - QEL_PI / 4) * 2 + (5.0 / 6 - QEL_PI / 4) * r); }

  static constexpr double volume = 60 * 20 * 10 - 6 * 40 * QEL_PI;
  owned_body const body = shape_from("block 0 0 0 60 20 10; cylinder 5 10 -1 5 10 11 2; subtract");
  ENTITY_LIST rims;
};

TEST_F(patterned_plate, the_seed_is_blended_once_and_repeated) {
  ASSERT_OK(api_set_const_rounds(rims, 1));
  ASSERT_OK(api_fix_blends(rims));
  expect_solid(body, volume - 12 * rim_loss(1));
  EXPECT_TRUE(body->contains_pattern());
  std::vector<FACE*> const rounds = faces_of_kind(body, torus_type);
  EXPECT_EQ(rounds.size(), 12u);
  // Index 0 marks the seed's own faces: the rounds of its two rims out of the twelve.
  EXPECT_EQ(std::ranges::count(rounds, 0, &FACE::pattern_index), 2);
}

TEST_F(patterned_plate, blends_that_do_not_repeat_are_made_one_by_one) {
  ASSERT_OK(api_set_const_rounds(rims, 1));
  // Marking an edge again replaces its radius. One odd rim means the holes are no longer alike, so
  // the pattern is expected to be gone afterwards.
  ASSERT_OK(api_set_const_rounds({rims[5]}, 0.5));
  ASSERT_OK(api_fix_blends(rims));
  expect_solid(body, volume - 11 * rim_loss(1) - rim_loss(0.5));
  EXPECT_FALSE(body->contains_pattern());
}

TEST_F(other_routes, a_copy_keeps_its_own_stops) {
  owned_body const body = shape_from("block 0 0 0 40 20 10; block 5 5 10 15 15 14; unite");
  std::vector<FACE*> stud = faces_of(body.get());
  // The top of the plate lies at z = 10 and drops out, which leaves the stud's four sides and its
  // top.
  std::erase_if(stud, [](FACE const* face) { return get_face_box(face).high().z() < 11; });
  ASSERT_EQ(stud.size(), 5u);
  ASSERT_OK(api_set_pattern(ENTITY_LIST(stud), std::array{translate_transf({20, 0, 0})}));
  EDGE *const seed = sharp_edge_at(body.get(), {10, 5, 14}), *const copy = sharp_edge_at(body.get(), {30, 5, 14});
  ASSERT_OK(api_set_const_rounds({seed}, 1));
  // The copy's round stops 2 short of each end with square ends, so it is 10 - 2 - 2 = 6 long,
  // while the seed's keeps its full 10. Repeating the seed's blend would give 20 in place of 16.
  ASSERT_OK(api_set_const_rounds({copy}, 1, 2, 2, 0, 0, true, true, 90, 90));
  ASSERT_OK(api_fix_blends({seed, copy}));
  double const section = 1 - QEL_PI / 4;
  expect_solid(body, 8000 + 2 * 400 - (10 + 6) * section);
}

TEST_F(other_routes, marks_of_two_bodies_are_fixed_together_or_not_at_all) {
  owned_body const first = shape_from(block), second = shape_from("block 20 0 0 30 10 10");
  ENTITY_LIST const edges{sharp_edge_at(first.get(), {5, 0, 10}), sharp_edge_at(second.get(), {25, 0, 10})};
  ASSERT_OK(api_set_const_rounds(edges, 2));
  // This replaces the round on the second body with a chamfer of 30 on a block of 10, which cannot
  // fit. The first body's round could be made alone, yet it must be left untouched.
  ASSERT_OK(api_set_const_chamfers({edges[1]}, 30, 30));
  std::string const before = save_to_string(first.get());
  EXPECT_FALSE(api_fix_blends(edges).ok());
  EXPECT_EQ(save_to_string(first.get()), before);

  ASSERT_OK(api_set_const_rounds({edges[1]}, 2));
  ASSERT_OK(api_fix_blends(edges));
  // The bodies are listed through reference wrappers so that the list does not copy their owners.
  for (owned_body const& body : {std::cref(first), std::cref(second)})
    expect_solid(body, 1000 - 10 * 4 * (1 - QEL_PI / 4));
}

// The chamfer reaches 8 in from the front, so the thin pillar at y = 2 loses its footing and goes,
// while the one at y = 20 stands clear. The call succeeds in both cases, and the loss shows only
// as a warning.
TEST_F(other_routes, a_feature_goes_with_a_warning) {
  struct {
    char const* shape;
    bool warned;
  } const cases[] = {{"block 0 0 0 40 40 20; cylinder 20 2 10 20 2 120 0.5; unite", true},
                     {"block 0 0 0 40 40 20; cylinder 20 20 10 20 20 120 0.5; unite", false}};
  for (auto const& [shape, warned] : cases) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    ASSERT_OK(api_chamfer_edges({sharp_edge_at(body.get(), {10, 0, 20})}, 8, 8));
    EXPECT_EQ(std::ranges::count(get_warnings(), BL_FEATURE_REMOVED), warned ? 1 : 0);
  }
}

// The holes are 5 apart with radius 2, so they clear each other by 1. Rounds of radius 1 reach out
// to 3 from each axis, and 3 + 3 overlaps. The seed can be blended alone, but its repetition must
// be refused with the body unchanged.
TEST_F(other_routes, copies_of_a_blended_seed_must_not_collide) {
  owned_body const body = shape_from("block 0 0 0 30 20 10; cylinder 10 10 -1 10 10 11 2; subtract");
  ASSERT_OK(api_set_pattern(ENTITY_LIST(faces_of_kind(body, cone_type)), std::array{translate_transf({5, 0, 0})}));
  ENTITY_LIST rims;
  for (FACE const* hole : faces_of_kind(body, cone_type)) rims.add(edges_of(hole));
  ASSERT_OK(api_set_const_rounds(rims, 1));
  std::string const before = save_to_string(body.get());
  EXPECT_EQ(api_fix_blends(rims).error_number(), MODEL_BAD_PATTERN);
  EXPECT_EQ(save_to_string(body.get()), before);
}

}  // namespace

}  // namespace qel
