// The routines for a debugger's prompt draw what they are given, through the installed callback.
#include <gtest/gtest.h>

#include <functional>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_stage1_support/visual_debug.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/variable_rounds.hpp"
#include "tests/support/shapes.hpp"
#include "tests/support/watching_debugger.hpp"

namespace qel {
namespace {

// Each case passes when its routine drew something and the box of the drawing lies inside the
// expected box. Containment is one-sided: a drawing smaller than its box also passes, so the tight
// boxes, such as the single contact point, are the strict cases.
TEST(VisualDebugging, DrawsEachThingInItsPlace) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  check_outcome(api_set_const_rounds({edge}, 2));
  ATTRIB_FFBLEND* const round = find_ffblend_attrib(edge);
  // The sh_face and sh_ent cases expect this face to fill the lid at z = 10, so they rest on the
  // top being the left support of this round.
  FACE* const top = round->left_face();

  scenarios::statement step;
  step.action = scenarios::verb::set_var_round;
  step.numbers = {1, 1.5, 0, 10, 10};
  EDGE* const other_edge = sharp_edge_at(body.get(), {5, 10, 10});
  check_outcome(scenarios::set_variable_round(step, {other_edge}, nullptr));
  ATTRIB_VAR_BLEND* const variable = find_var_ffblend_attrib(other_edge);
  // The asserts stand before the dereference of first(), so a blend without geometry or slices
  // ends the test here. More than one slice is asked for, so that sh_slices has several to draw.
  ASSERT_TRUE(variable->find_whole_geometry());
  ASSERT_GT(count_slices(variable), 1);
  v_bl_contacts const& slice = *variable->contacts().first();

  // This is where a ball of radius 2 touches the top when it rolls along the edge y = 0, z = 10:
  // its centre is at (5, 2, 8), directly below the contact.
  QELposition const contact(5, 2, 10);
  ff_header header;
  header.list = std::make_unique<face_face_int>();
  header.list->int_point = contact;
  // The record stays in the header's list, so this reference is good only while the header lives.
  // The cases below use both.
  face_face_int const& record = *header.list;
  support_face support(round, top);
  support.add_int(std::make_unique<blend_int_face>(&support, record, nullptr));
  // The support keeps ownership of the intersection added above; this pointer just looks at it.
  blend_int const* const first = support.first_int();

  QELposition const ends[] = {{0, 0, 10}, {10, 0, 10}};
  straight line(ends[0], {1, 0, 0});
  // Without limits the line would run on for ever, and its drawing could not be held to the length
  // of the edge.
  line.limit({0.0, 10.0});
  plane const over({5, 5, 10}, {0, 0, 1});
  bs3_curve_ptr const path = bs3_curve_make_line(ends[0], ends[1], {0, 10});
  bs3_curve_ptr const across = bs3_curve_make_line(ends[0], {0, 10, 10}, {0, 10});
  // Moving one side of the square along the other gives the patch from (0, 0, 10) to (10, 10, 10),
  // which is why its cases expect the lid.
  bs3_surface_ptr const patch = bs3_surface_sum_curves(path.get(), across.get());
  // The spline gets a copy because patch itself is still drawn by sh_bs3_srf.
  spline const sheet(bs3_surface_copy(patch.get()));
  // It lifts the line from z = 10 to z = 20. A routine that ignored the transform would draw at z
  // = 10, outside the box named above.
  QELtransf const raised = translate_transf({0, 0, 10});
  QELvector const up(0, 0, 3);

  QELbox const along_edge(ends[0], ends[1]), at_contact(contact), whole({0, 0, 0}, {10, 10, 10});
  QELbox const lid({0, 0, 10}, {10, 10, 10}), above({0, 0, 20}, {10, 0, 20});
  // The spokes reach out of the block by the radius of 2, from y = 0 to -2 and from z = 10 to 12.
  // The box for the slices is a loose one around the edge at y = 10, z = 10, with much room in x.
  QELbox const spokes({0, -2, 10}, {10, 0, 12}), across_other({-20, 7, 7}, {30, 11, 11});
  struct {
    char const* name;
    QELbox place;
    // These closures refer to the locals above instead of holding copies, so they must run within
    // this test.
    std::function<void()> show;
  } const cases[] = {
      {"show_ff_int", at_contact, [&] { EXPECT_EQ(show_ff_int(&record), 666); }},
      {"show_ff_header", at_contact, [&] { EXPECT_EQ(show_ff_header(&header), 1); }},
      {"show_face_int", at_contact, [&] { EXPECT_EQ(show_face_int(first), 666); }},
      {"show_face_ints", at_contact, [&] { EXPECT_EQ(show_face_ints(first), 1); }},
      {"show_edge_ints", at_contact, [&] { EXPECT_EQ(show_edge_ints(first), 1); }},
      {"show_support_ints", at_contact, [&] { EXPECT_EQ(show_support_ints(&support), 1); }},
      {"show_blend_radius", spokes, [&] { show_blend_radius(round, nullptr); }},
      {"show_blend_radius of an edge", spokes, [&] { show_blend_radius(edge, nullptr); }},
      {"show_blend_radius and the edge", spokes, [&] { show_blend_radius(edge, RED, nullptr); }},
      {"sh_blend_radius", spokes, [&] { sh_blend_radius(round); }},
      {"sh_blend_radius of an edge", spokes, [&] { sh_blend_radius(edge, RED); }},
      {"sh_vertex", lid, [&] { sh_vertex(edge->start()); }},
      {"sh_edge", along_edge, [&] { sh_edge(edge); }},
      {"sh_coedge", along_edge, [&] { sh_coedge(edge->coedge()); }},
      {"sh_face", lid, [&] { sh_face(top); }},
      {"sh_faces", whole, [&] { sh_faces(body.get()); }},
      {"sh_ent", lid, [&] { sh_ent(top); }},
      {"sh_ents", along_edge, [&] { sh_ents({edge}); }},
      {"sh_body", whole, [&] { sh_body(body.get()); }},
      {"sh_box", lid, [&] { sh_box(lid); }},
      {"sh_position", at_contact, [&] { sh_position(contact); }},
      {"sh_pos", at_contact, [&] { sh_pos(contact); }},
      {"sh_coords", at_contact, [&] { sh_coords(5, 2, 10); }},
      {"sh_vector", QELbox(contact, contact + up), [&] { sh_vector(contact, up); }},
      {"sh_plane", lid,
       [&] {
         // Even if 4 is the reach to either side of the centre, the drawing spans 1 to 9 in x and
         // y, inside the lid's 0 to 10.
         sh_plane({5, 5, 10}, {0, 0, 1}, 4);
       }},
      {"sh_surface", lid, [&] { sh_surface(&sheet); }},
      {"sh_srf", lid, [&] { sh_srf(&sheet); }},
      {"sh_bs3_srf", lid, [&] { sh_bs3_srf(patch.get()); }},
      {"sh_crv", along_edge, [&] { sh_crv(&line); }},
      {"sh_crv elsewhere", above, [&] { sh_crv(&line, RED, &raised); }},
      {"sh_curve", along_edge, [&] { sh_curve(&line, 2, 4); }},
      {"sh_curve elsewhere", above, [&] { sh_curve(&line, 2, 4, &raised); }},
      {"sh_CURVE", along_edge, [&] { sh_CURVE(edge->geometry(), 0, 0.5); }},
      {"sh_CURVE elsewhere", above, [&] { sh_CURVE(edge->geometry(), 0, 0.5, &raised); }},
      {"sh_pcurve", lid,
       [&] {
         pcurve const on_lid(line, over);
         sh_pcurve(&on_lid);
       }},
      {"sh_bs2", lid,
       [&] {
         // The temporary curve lives until the end of this statement, long enough for the call.
         // From the plane's origin at (5, 5, 10) it reaches at most the square root of 2 away, so
         // it stays on the lid however the plane's axes lie.
         sh_bs2(bs2_curve_make_line({0, 0}, {1, 1}).get(), &over);
       }},
      {"sh_bs3", along_edge, [&] { sh_bs3(path.get()); }},
      {"sh_slice", across_other, [&] { sh_slice(&slice); }},
      {"sh_slices", across_other, [&] { sh_slices(variable); }},
  };
  for (auto const& [name, place, show] : cases) {
    // A new one for each case starts with nothing drawn, so an earlier routine's drawing can
    // neither satisfy nor spoil this check.
    watching_debugger const debugger;
    show();
    // The test for an empty drawing catches a routine that returns without drawing. The name tells
    // which case failed, and the loop goes on to the rest.
    EXPECT_TRUE(!debugger.drawn.empty() && place >> debugger.drawn) << name;
  }
}

}  // namespace
}  // namespace qel
