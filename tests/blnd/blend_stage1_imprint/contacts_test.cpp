/*
 * Lays curves on faces of a small solid and checks the contacts that come out: where a curve meets
 * the boundary, how it lies before and after, and what may follow there. The fixture holds the
 * solid and turns a point and a curve into an imprinted support, whose contacts the tests then
 * read or add to. The last two tests do without supports and put records and instructions straight
 * on an edge. Splits and attributes change the solid in place, so leftovers of one case can affect
 * the next within a test.
 */
#include <gtest/gtest.h>

#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/proto_processing.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/splines/bs_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

class contacts : public testing::Test {
 protected:
  // Takes the face whose closest point is nearest, so the point may be slightly off. On an edge
  // several faces tie and the first one wins, so pass points from the interior of a face.
  FACE* face_at(QELposition const& point) const {
    std::vector<FACE*> const faces = faces_of(body.get());
    return *std::ranges::min_element(
        faces, {}, [&](FACE const* face) { return distance(find_cls_ptto_face(point, face), point); });
  }

  template <class Support = support_face>
  std::unique_ptr<support_face> imprinted(QELposition const& on_face, curve const& spring) const {
    auto support = std::make_unique<Support>(nullptr, face_at(on_face));
    // The support gets a copy of the spring, so a temporary curve may be passed in. It must be in
    // place before imprint() looks for contacts along it.
    support->point_curve = std::make_unique<bl_point_curve>(spring.make_copy(), nullptr, nullptr, QELresabs);
    support->imprint();
    return support;
  }

  // Rounded at one side: the walls there meet smoothly.
  owned_body body = shape_from("prism 0 10 0 0 10 0 via 15 5 10 10 0 10");
  // Inside the top face. The solid is 10 high, with flat walls at x = 0, y = 0 and y = 10, and an
  // arc of radius 5 about (10, 5) closing the far end.
  QELposition const top{5, 5, 10};
};

// Before and after each contact: out, along the boundary (-), or in; with a mark for a vertex.
std::string outline(support_entity const& support) {
  std::string text;
  for (blend_int const* contact : support.contacts()) {
    // The relations index the four characters, so they must count 0 for out, 1 for on the
    // boundary, 2 for in and 3 for unknown.
    text += {"o-i?"[contact->before()], contact -> interior_boundary() ? 'V' : '|', "o-i?"[contact->after()], ' '};
  }
  return text;
}

TEST_F(contacts, imprinting_finds_where_the_spring_enters_and_leaves) {
  EXPECT_EQ(outline(*imprinted(top, straight({2, 0, 10}, {0, 1, 0}))), "o|i i|o ");
  EXPECT_EQ(outline(*imprinted(top, straight({0, 0, 10}, {1, 1, 0}))), "oVi iVo ");
  EXPECT_EQ(outline(*imprinted(top, straight({0, 0, 10}, {0, 1, 0}))), "oV- -Vo ");
  // This circle meets no edge. Its two entries are the start and the end of the closed curve, with
  // the face on both sides.
  EXPECT_EQ(outline(*imprinted(top, ellipse(top, {0, 0, 1}, {2, 0, 0}))), "i|i i|i ");
  // A crossing on the seam of the spring is listed at both ends.
  EXPECT_EQ(outline(*imprinted(top, ellipse({0, 5, 10}, {0, 0, 1}, {0, 2, 0}))), "o|i i|o o|i ");
}

TEST_F(contacts, a_requested_contact_takes_after_its_neighbours) {
  auto const along = imprinted(top, straight({0, 0, 10}, {0, 1, 0}));
  // The second parameter is within a tolerance of the first and adds nothing, so two contacts
  // found and three requested make four. At -3 the line has not reached the edge yet; at 4 it lies
  // on it.
  for (double const t : {4.0, 4.0 + 0.5 * QELresabs, -3.0}) along->request_int(t);
  EXPECT_EQ(outline(*along), "o|o oV- -|- -Vo ");

  intercept end;
  along->lookup(4.0)->make_intercept(end, at_end, {});
  EXPECT_EQ(end.si_rel, si_on_edge);
  EXPECT_TRUE(same_point(edge_param_pos(end.coedge()->edge(), end.edge_par), {0, 4, 10}));
}

TEST_F(contacts, a_ring_that_leaves_its_face_once_has_one_remote_stretch) {
  struct {
    QELposition centre;
    double radius;
    std::optional<std::pair<QELposition, QELposition>> stretch;
  } const cases[] = {
      {{0, 5, 10}, 2, std::pair(QELposition(0, 7, 10), QELposition(0, 3, 10))},
      {{5, 0, 10}, 2, std::pair(QELposition(3, 0, 10), QELposition(7, 0, 10))},
      {{5, 5, 10}, 2, std::nullopt},    // stays inside
      {{5, 5, 10}, 5.5, std::nullopt},  // leaves it three times
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(&each - cases);
    // The ring starts at the centre plus (radius, 0, 0) and runs anticlockwise seen from above.
    // About (0, 5) with radius 2 it leaves the face at y = 7 and returns at y = 3, which fixes the
    // order of the pair.
    auto const ring = imprinted(top, ellipse(each.centre, {0, 0, 1}, {each.radius, 0, 0}));
    ring->set_next(imprinted(top, ellipse(top, {0, 0, 1}, {2, 0, 0})));
    blend_int *from = nullptr, *to = nullptr;
    ASSERT_EQ(estimate_remote_region(ring.get(), from, to), each.stretch.has_value()) << outline(*ring);
    if (!each.stretch) continue;
    EXPECT_TRUE(same_point(from->point(), each.stretch->first)) << outline(*ring);
    ASSERT_TRUE(to);
    EXPECT_TRUE(same_point(to->point(), each.stretch->second));
  }
}

TEST_F(contacts, walks_go_once_round_a_periodic_blend) {
  auto const ring = imprinted(top, ellipse({0, 5, 10}, {0, 0, 1}, {2, 0, 0}));
  ring->set_next(imprinted(top, ellipse(top, {0, 0, 1}, {2, 0, 0})));
  std::vector<blend_int*> const list = ring->contacts();
  ASSERT_EQ(list.size(), 4u);
  EXPECT_TRUE(*list[0] == *list[3]);
  // The last entry is the start over again, so the walk steps from it to the exit at y = 7 without
  // stopping at the seam twice.
  EXPECT_EQ(list[3]->next_int(), list[1]);
  // The order of the two bounds matters: from the return at y = 3 to the exit at y = 7 the ring
  // passes its start, but from the exit to the return it does not.
  EXPECT_TRUE(list[0]->between(list[2], list[1], false));
  EXPECT_FALSE(list[0]->between(list[1], list[2], false));
  EXPECT_FALSE(ring->next()->first_int()->precedes(list[1], false));
}

TEST_F(contacts, the_ball_rolls_on_only_across_a_smooth_edge_and_only_if_it_fits) {
  struct {
    double height, radius;
    contact_side side;
    bool rolls_on;
  } const cases[] = {{8, 2, entering_side, false},
                     {8, 2, leaving_side, true},
                     {8, 5, leaving_side, true},
                     {8, 6, leaving_side, false}};
  for (auto const& c : cases) {
    auto const wall = imprinted({5, 0, 5}, straight({0, 0, c.height}, {1, 0, 0}));
    blend_int_face* contact = as_face_contact(wall->first_int(c.side == leaving_side));
    ENTITY* next = nullptr;
    // The centre lies one radius inwards from the contact. The next wall is an arc of radius 5, so
    // a ball of radius 5 just fits and one of 6 does not. On refusal next must stay null.
    EXPECT_EQ(contact->smooth(c.side, -1.0, 0.0, contact->point() + QELvector(0, c.radius, 0), next), c.rolls_on);
    EXPECT_EQ(next, c.rolls_on ? face_at({15, 5, 5}) : nullptr) << c.radius;
  }

  option_scope const walk_round_vertices(bl_new_technology, 0);
  auto const rim = imprinted({5, 0, 5}, straight({0, 0, 10}, {1, 0, 0}));
  ENTITY* next = nullptr;
  // The rim ends in the vertex (10, 0, 10), where wall, top and arc meet. From the wall, the arc
  // is the one across a smooth edge.
  EXPECT_TRUE(as_face_contact(rim->last_int())->smooth(leaving_side, -1.0, 1.0, NULL_REF, next));
  EXPECT_EQ(next, face_at({15, 5, 5}));
}

TEST_F(contacts, a_blend_that_passes_through_a_face_goes_on_only_where_told_to) {
  struct {
    double height, at;  // of a spring along the wall
    blend_transition told, answer;
    std::optional<QELposition> next;
  } const cases[] = {
      {5, 4, blend_rollon, blend_rollon, QELposition(5, 0, 5)},  // nothing is met there
      {5, 0, blend_unknown, blend_cap, QELposition(5, 0, 5)},   {5, 0, blend_cap, blend_cap, QELposition(5, 0, 5)},
      {5, 0, blend_runout, blend_runout, QELposition(0, 5, 5)}, {10, 0, blend_unknown, blend_cap, QELposition(5, 0, 5)},
      {10, 0, blend_rollon, blend_rollon, std::nullopt}};  // at a vertex many may follow
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    auto const wall = imprinted<support_thru_face>({5, 0, 5}, straight({0, 0, c.height}, {1, 0, 0}));
    auto const contact =
        static_cast<support_thru_face&>(*wall).new_blend_int(as_face_contact(wall->request_int(c.at))->ffi());
    // The instruction goes on the corner for a spring along the rim, otherwise on the upright edge
    // at x = 0. A contact at parameter 4 does not touch that edge, so there the answer keeps to
    // the wall.
    ENTITY* met = c.height == 10 ? static_cast<ENTITY*>(vertex_at(body.get(), contact->point()))
                                 : sharp_edge_at(body.get(), {0, 0, 5});
    // The instruction stays on the entity until it is removed at the end of the round. Left there,
    // it would also govern later cases on the same edge.
    if (c.told != blend_unknown) new ATT_BL_INST(met, c.told);

    ENTITY* next = nullptr;
    bl_par_info where;
    EXPECT_EQ(contact->copy()->intercepted(1.0, next, where), c.answer);
    EXPECT_EQ(next, c.next ? face_at(*c.next) : nullptr);
    if (c.next) {
      EXPECT_TRUE(same_point(face_at(*c.next)->geometry()->equation().eval_position(where.uv), contact->point()));
    }
    while (ATT_BL_INST* told = find<ATT_BL_INST>(met)) told->lose();
  }
}

TEST_F(contacts, splitting_a_spring_divides_its_segment_at_a_new_contact) {
  for (bool const reversed : {false, true}) {
    EDGE* edge = sharp_edge_at(body.get(), {0, 5, reversed ? 0.0 : 10.0});
    // The two coedges of a solid's edge have opposite senses, so one of them fits and both
    // directions get tried.
    COEDGE* coedge = edge->coedge()->sense() == reversed ? edge->coedge() : edge->coedge()->partner();
    // Without the limits of the edge the spring runs on past both ends, so it has a first and a
    // last contact there.
    auto const support = imprinted({5, 5, edge->start_pos().z()}, *coedge->oriented_curve()->unsubset());
    new ATT_BL_SEG(coedge, support->first_int(), support->last_int());

    auto* middle = new VERTEX(new APOINT(edge->mid_pos()));
    sg_split_edge_at_vertex(edge, middle);
    // After the split the old coedge may be either half. The half that ends in the new vertex
    // comes first in the loop.
    COEDGE const* first = coedge->end() == middle ? coedge : coedge->previous();
    for (COEDGE const* piece : {first, static_cast<COEDGE const*>(first->next())}) {
      EXPECT_TRUE(same_point(find_seg_attrib(piece)->start()->point(), piece->start_pos()));
      EXPECT_TRUE(same_point(find_seg_attrib(piece)->end()->point(), piece->end_pos()));
    }
    EXPECT_EQ(find_seg_attrib(middle, support.get())->start(), find_seg_attrib(first)->end());
  }
}

TEST_F(contacts, records_for_the_boolean_are_ordered_merged_and_snapped) {
  EDGE* edge = sharp_edge_at(body.get(), {0, 5, 10});
  FACE* face = face_at({5, 5, 0});
  auto const record = [&](double t, curve_surf_rel before, curve_surf_rel after) {
    bl_set_efint(edge_param_pos(edge, t), face, edge->coedge(), t, {}, before, after);
  };
  // A tenth of a tolerance short of the end, so it must be snapped to the end vertex. It is
  // entered first but has to come out last.
  record(edge->end_param() - 0.1 * QELresabs, curve_in, curve_out);
  record(edge->param_range().mid_pt(), curve_out, curve_unknown);
  // At the same parameter as the record before: it fills in the unknown side after the point,
  // while the known side before it stays out.
  record(edge->param_range().mid_pt(), curve_in, curve_in);

  edge_face_int const* first = find_efint(edge, face)->intersect();
  ASSERT_EQ(records_of(first).size(), 2);
  EXPECT_TRUE(first->cs_int->low_rel == curve_out && first->cs_int->high_rel == curve_in);
  EXPECT_EQ(first->next->param, edge->end_param());
  EXPECT_EQ(find_vfint(edge->end(), face)->intersect(), first->next.get());
}

TEST_F(contacts, the_nearest_instruction_holds_and_is_saved) {
  EDGE* edge = sharp_edge_at(body.get(), {0, 5, 10});
  new ATT_BL_INST(edge, blend_cap, QELposition(0, 1, 10));
  new ATT_BL_INST(edge, blend_rollon, QELposition(0, 9, 10));
  new ATT_BL_INST(edge, blend_runout);
  // The text is written before reset deletes the old body. The old edge goes with that body, so it
  // has to be looked up again.
  body.reset(restore_body_from_string(save_to_string(body.get())));
  edge = sharp_edge_at(body.get(), {0, 5, 10});
  // From y = 2 the cap at y = 1 is nearer than the roll-on at y = 9; from y = 8 it is the other
  // way round. The instruction without a position displaces neither.
  EXPECT_TRUE(find_cap_inst_attrib(edge, {0, 2, 10}) && !find_rollon_inst_attrib(edge, {0, 2, 10}));
  EXPECT_TRUE(find_rollon_inst_attrib(edge, {0, 8, 10}));
}

}  // namespace

}  // namespace qel
