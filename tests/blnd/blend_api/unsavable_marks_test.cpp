// Marks that hold NaN or infinity, so that the body could not be saved any more, or kinds that do not exist, so that it
// could not be restored.
#include <functional>
#include <limits>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/modelling.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {

namespace {

// Each entry of the table puts the bad value into one argument and keeps the others good. A call
// must then fail with the range error and leave the saved text of the body as it was.
TEST(unsavable_marks, are_refused) {
  scenarios::started_library const library;
  owned_body const owned = shape_from("block 0 0 0 10 10 10");
  BODY* const body = owned.get();
  EDGE* const edge = sharp_edge_at(body, {5, 0, 10});
  VERTEX* const vertex = vertex_at(body, {0, 0, 10});
  COEDGE* const coedge = edge->coedge();
  FACE *const first = coedge->face(), *const second = coedge->partner()->face();
  straight const along({5, 0, 10}, {1, 0, 0});
  // The plane is made from good values and x is written into its root point afterwards, so a bad x
  // gets there without passing through the constructor.
  auto const plane_at = [](double x) {
    plane middle({0, 0, 10}, {1, 0, 0});
    middle.root_point = {x, 0, 10};
    return middle;
  };

  // Varies four trailing arguments of one call. With zeros for all of them the call succeeds at
  // the end of the test, which shows that the refusals come from the bad value and not from the
  // rest.
  auto const rounds = [&](double start_diff, double end_diff, double start_stop, double end_stop) {
    return api_set_const_rounds({edge}, 1, 0, 0, start_diff, end_diff, true, true, start_stop, end_stop);
  };
  // The call takes plain pointers to the law and the section. Both stay with their unique_ptr
  // until the call has succeeded, and only then are they released to the mark; after a refusal
  // they are freed here. Releasing them earlier would leak them in each refused call.
  auto const between = [&](double help, double radius, double corner) {
    auto law = std::make_unique<var_rad_two_ends>(radius, 2);
    auto section = std::make_unique<var_cross_section>(shape_rounded_chamfer, 0, corner);
    outcome const set = api_set_ee_vr_blend(body, first, second, bl_convex, QELposition(help, 1, 9), along, law.get(),
                                            nullptr, section.get());
    if (set.ok()) std::ignore = std::pair(law.release(), section.release());
    return set;
  };
  // The arguments go by position in a long list: difference and stop are passed straight on,
  // radius is the second value of the law, and corner belongs to the cross section. A change to
  // the list of parameters must keep these four in their places.
  auto const extended = [&](double difference, double stop, double radius, double corner) {
    return api_set_tvk_blends({edge}, std::make_unique<var_rad_two_ends>(1, radius), nullptr,
                              std::make_unique<var_cross_section>(shape_rounded_chamfer, corner, 0), nullptr, nullptr,
                              nullptr, nullptr, nullptr, true, true, 0, 0, nullptr, difference, 0, true, true, 0, stop);
  };
  ENTITY_LIST found;
  std::function<outcome(double)> const calls[] = {
      [&](double bad) { return rounds(bad, 0, 0, 0); },
      [&](double bad) { return rounds(0, bad, 0, 0); },
      [&](double bad) { return rounds(0, 0, bad, 0); },
      [&](double bad) { return rounds(0, 0, 0, bad); },
      [&](double bad) { return api_set_const_chamfers({edge}, 1, 1, 0, 0, bad); },
      [&](double bad) {
        return api_set_var_blends({edge}, 1, 2, 0, 0, nullptr, nullptr, nullptr, 0, 0, true, true, bad);
      },
      [&](double bad) { return api_set_vblend(vertex, 1, bad); },
      [&](double bad) { return api_set_ee_cr_blend(body, first, second, bl_convex, QELposition(bad, 1, 9), 1); },
      [&](double bad) { return api_set_inst_blend(body, edge, blend_rollon, QELposition(0, bad, 0)); },
      [&](double bad) { return between(bad, 1, 0); },
      [&](double bad) { return between(5, bad, 0); },
      [&](double bad) { return between(5, 1, bad); },
      [&](double bad) { return extended(bad, 0, 1, 0); },
      [&](double bad) { return extended(0, bad, 1, 0); },
      [&](double bad) { return extended(0, 0, bad, 0); },
      [&](double bad) { return extended(0, 0, 1, bad); },
      [&](double bad) { return api_set_exp_const_round(first, second, nullptr, 1, true, plane_at(bad), false, false); },
      [&](double bad) { return api_set_exp_const_chamfer(first, second, second, 1, 1, true, plane_at(bad)); },
      [&](double bad) {
        return api_set_exp_co_ro_fbl_att({coedge->next()}, {coedge->previous()}, {coedge}, true, bad, 1e-6, found);
      },
  };
  // Taken once, before any call. All calls share the one body, so a mark left behind by a refused
  // call would show in the comparison right after it.
  std::string const before = save_to_string(body);
  for (auto const& call : calls) {
    // call is a reference into the array, so the difference of addresses is its index; with a copy
    // it would mean nothing.
    SCOPED_TRACE(&call - calls);
    // Any ordered comparison with NaN is false, so a check that only asks whether bad < 0 lets it
    // through. Minus infinity does compare as negative, and must not pass for an ordinary negative
    // number.
    for (double const bad : {std::numeric_limits<double>::quiet_NaN(), -std::numeric_limits<double>::infinity()}) {
      EXPECT_EQ(call(bad).error_number(), API_OUT_OF_RANGE);
      EXPECT_EQ(save_to_string(body), before);
    }
  }
  // A negative setback leaves those of the edges alone.
  EXPECT_TRUE(rounds(0, 0, 0, 0).ok());
  // The same call with minus infinity in place of -1 is refused above: being negative is allowed,
  // being infinite is not.
  EXPECT_TRUE(api_set_vblend(vertex, 1, -1).ok());
}

TEST(unsavable_marks, of_unknown_kinds_are_refused) {
  scenarios::started_library const library;
  owned_body const owned = shape_from("block 0 0 0 10 10 10");
  BODY* const body = owned.get();
  EDGE* const edge = sharp_edge_at(body, {5, 0, 10});
  VERTEX* const vertex = vertex_at(body, {0, 0, 10});
  FACE *const first = edge->coedge()->face(), *const second = edge->coedge()->partner()->face();
  // Cast to each enumeration in turn. The casts compile for any int, so the refusal has to come at
  // run time.
  int unknown = 77;
  // Takes the form as an int so that an unknown one can be passed. The argument right serves the
  // case of shape_thumbweights, a form that does exist but is refused with -1. Law and section are
  // released only after a success, as a refused call does not keep them.
  auto const between = [&](bl_convexity convexity, int form, double right = 1) {
    auto law = std::make_unique<var_rad_two_ends>(1, 2);
    auto section = std::make_unique<var_cross_section>(static_cast<cross_section_forms>(form), 1, right);
    outcome const set = api_set_ee_vr_blend(body, first, second, convexity, QELposition(5, 1, 9),
                                            straight({5, 0, 10}, {1, 0, 0}), law.get(), nullptr, section.get());
    if (set.ok()) std::ignore = std::pair(law.release(), section.release());
    return set;
  };
  std::function<outcome()> const calls[] = {
      [&] { return api_set_const_rounds({edge}, 1, 0, 0, 0, 0, true, true, 0, 0, static_cast<blend_how>(unknown)); },
      [&] { return api_set_vblend(vertex, 1, 0, static_cast<bl_continuity>(unknown)); },
      [&] { return api_set_vblend_auto(vertex, 1, slope_continuous, static_cast<bl_v_property>(unknown)); },
      [&] { return api_set_vblend_autoblend(vertex, 1, static_cast<bl_continuity>(unknown)); },
      [&] { return api_set_ee_cr_blend(body, first, second, static_cast<bl_convexity>(unknown), NULL_REF, 1); },
      [&] { return api_set_inst_blend(body, edge, static_cast<blend_transition>(unknown), NULL_REF); },
      [&] { return between(static_cast<bl_convexity>(unknown), shape_circular); },
      [&] { return between(bl_convex, unknown); },
      [&] { return between(bl_convex, shape_thumbweights, -1); },
      [&] {
        return api_set_tvk_blends({edge}, std::make_unique<var_rad_two_ends>(1, 2), nullptr,
                                  std::make_unique<var_cross_section>(static_cast<cross_section_forms>(unknown)));
      },
      [&] {
        // This function gives no outcome of its own, so trap_errors turns the error it raises into
        // one that the loop can compare like the others.
        return trap_errors([&] { add_generic_named_attribute(edge, "mark", static_cast<split_action>(unknown)); });
      },
  };
  // The cases share this body as well, so each must leave no trace for the next.
  std::string const before = save_to_string(body);
  for (auto const& call : calls) {
    SCOPED_TRACE(&call - calls);
    EXPECT_EQ(call().error_number(), API_OUT_OF_RANGE);
    EXPECT_EQ(save_to_string(body), before);
  }
}

// The type of a pointer says nothing of what it points to, where a caller has cast it.
TEST(cast_entities, are_refused) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  ENTITY* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  // The cast changes the type of the pointer and not the object, which is still an edge. The test
  // itself never reads through it; the calls have to find out from the entity what it is.
  auto* const as_curve = reinterpret_cast<CURVE*>(edge);
  radius_ptr law;
  std::array const places{QELposition(0, 0, 10), QELposition(10, 0, 10)};
  // One radius for each place, so that the curve is the only thing wrong with the call that uses
  // them.
  std::array const radii{1.0, 2.0};
  EXPECT_EQ(api_set_var_blends({edge}, 1, 2, 0, 0, as_curve).error_number(), API_WRONG_ENTITY_TYPE);
  EXPECT_EQ(
      api_set_tvk_blends({edge}, std::make_unique<var_rad_two_ends>(1, 2), nullptr, nullptr, as_curve).error_number(),
      API_WRONG_ENTITY_TYPE);
  EXPECT_EQ(api_make_radius_pos_rads(as_curve, places, radii, law).error_number(), API_WRONG_ENTITY_TYPE);
  std::unique_ptr<curve> section;
  EXPECT_EQ(api_make_blend_cross_curve(reinterpret_cast<ATTRIB_BLEND*>(edge), 5, section).error_number(),
            API_WRONG_ENTITY_TYPE);
  // Each list below is a pointer and a count of one, so it reads this single variable. The code
  // wanted here is the one for faces, unlike in the calls above.
  FACE* const as_face = reinterpret_cast<FACE*>(edge);
  EXPECT_EQ(api_selectively_intersect({&as_face, 1}, {&as_face, 1}).error_number(), API_NOT_FACE);
}

}  // namespace

}  // namespace qel
