/*
 * Runs calls of the extended blending interface with a journal switched on and checks that the
 * commands written there would repeat them. A table pairs each call with pieces of text, and one
 * test goes through it with a new block and a new journal file for each entry. The calls draw
 * their edges and faces from the block and pass its options on, which is how their records reach
 * the file. Their outcomes are ignored, as the text is what counts. The options must be gone
 * before the file is read, and the pieces are then searched for one after another, each behind the
 * last.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {
namespace {

// A block with its journal. The calls may fail: their records are written first.
struct journaled_block {
  // Both pointers are borrowed. The test owns the block and the options and keeps them alive for
  // the length of the call.
  BODY* body;
  OrvoOptions* options;

  // The edge is looked up by position at each use, so no pointer is kept across calls that change
  // the body.
  EDGE* edge() const { return sharp_edge_at(body, {5, 0, 10}); }
  EDGE* beside() const { return sharp_edge_at(body, {5, 10, 10}); }
  // An edge of the block lies between two faces, so the index is 0 or 1.
  FACE* face(std::size_t index) const { return faces_of(edge())[index]; }

  // Sets a constant radius of 1 and leaves to the caller those arguments that change the written
  // command. The tangent flags differ, true for the first side and false for the second, so that
  // the text shows which flag went with which side.
  void set_tvk(std::unique_ptr<var_cross_section> section, EDGE* first_side, EDGE* second_side, CURVE* along,
               EDGE* loft) const {
    // A calibration curve needs the edges it starts and ends at. Here it covers a single edge,
    // which is therefore both. Without a curve there are none to name.
    EDGE* const end = along ? edge() : nullptr;
    std::ignore =
        api_set_tvk_blends({edge()}, std::make_unique<var_rad_const>(1), nullptr, std::move(section), along, end, end,
                           first_side, second_side, /*first_tangent=*/true, /*second_tangent=*/false, 0, 0, loft, 0, 0,
                           /*start_setback_diff_set=*/true, /*end_setback_diff_set=*/true, 0, 0, options);
  }
};

// The call is a plain function pointer, so the lambdas in the table can't capture anything and get
// all they need through their two parameters.
struct journaled_call {
  void (*call)(journaled_block const& block, radius_ptr& law);
  std::vector<char const*> texts;  // In this order, with anything between.
};

// Serves as parameters and as radii alike.
constexpr std::array one_two{1.0, 2.0};
// The two ends of the edge that the block hands out, in the order of rising x.
constexpr std::array ends{QELposition(0, 0, 10), QELposition(10, 0, 10)};

// Arguments of one call mostly differ from each other, so that exchanged ones show. The ellipse
// takes 6, 5, 4, 3, 2, 1 and must write maj1 6, maj2 5, min1 4, min2 3, ang1 2 and ang2 1: the
// call goes by kind, the command by end. Many pieces stop right after a number, which leaves open
// how it is continued.
std::vector<journaled_call> const calls = {
    // Radius objects
    {[](auto& b, auto& law) { std::ignore = api_make_radius_constant(2, law, b.options); },
     {"(define vRadius (tvx:const-rad 2.0", " ))\n"}},
    {[](auto& b, auto& law) { std::ignore = api_make_radius_fixed_width(2, law, b.options); },
     {"(define vRadius (tvx:fixed-width-rad 2.0", "))\n"}},
    {[](auto& b, auto& law) { std::ignore = api_make_radius_two_ends(1, 2, law, b.options); },
     {"(define start_radius 1", "(define end_radius 2", "(define vRadius (tvx:two-ends-rad start_radius end_radius "}},
    {[](auto& b, auto& law) {
       // The call makes two laws, one for each side. The second has no place in the parameters and
       // ends with the lambda.
       radius_ptr right;
       // The arguments are start and end on the left, then start and end on the right. The command
       // wants start left, start right, end right, end left, so the definitions must tie each
       // number to its name.
       std::ignore = api_make_radius_rnd_chamfer(1, 2, 3, 4, law, right, b.options);
     },
     {"(define start_left_offset 1", "(define end_left_offset 2", "(define start_right_offset 3",
      "(define end_right_offset 4",
      "(tvx:rnd-ch-rad start_left_offset start_right_offset end_right_offset end_left_offset ao))\n"}},
    {[](auto& b, auto& law) { std::ignore = api_make_radius_rot_ellipse(6, 5, 4, 3, 2, 1, true, law, b.options); },
     {"(define ref_face_left #t", "(define maj1 6", "(define min1 4", "(define ang1 2", "(define maj2 5",
      "(define min2 3", "(define ang2 1", "(tvx:ell-rad ref_face_left maj1 min1 ang1 maj2 min2 ang2  "}},
    {[](auto& b, auto& law) { std::ignore = api_make_radius_param_rads(one_two, one_two, law, b.options); },
     {"(define param_list (list 1", "(define radii_list (list 1",
      "(define vRadius (tvx:make-radius-param-rads param_list radii_list ))\n"}},
    {[](auto& b, auto& law) {
       // A slope is given at the start and left out at the end, so the command gets the keyword
       // for the start.
       std::ignore = api_make_radius_param_rads_tan(one_two, one_two, {3.0, std::nullopt}, law, b.options);
     },
     {"(tvx:make-radius-param-rads-tan param_list radii_list 'start-slope 3.0", " ))\n"}},
    {[](auto& b, auto& law) {
       // The other way round, with a slope at the end alone. Its keyword must follow in_entity at
       // once, which leaves no room for one of the start.
       std::ignore = api_make_radius_pos_rads(b.edge(), ends, one_two, law, {std::nullopt, 3.0}, b.options);
     },
     {"(define in_entity ", "(entity:set-color in_entity 1)\n", "(define pos_list (list (position 0",
      "(define vRadius (tvx:pos-rad pos_list radii_list in_entity 'end-tan 3.0", " ao))\n"}},
    {[](auto& b, auto& law) {
       // The y of the curve carries the radius, from 1 to 2, while x runs from 0 to 1.
       bs3_curve_ptr const points = bs3_curve_make_line({0, 1, 0}, {1, 2, 0}, {0.0, 1.0});
       std::ignore = api_make_radius_spline_rad(points.get(), law, nullptr, false, b.options);
     },
     {"(define in_edge ", "(define vRadius (tvx:spline-rad in_edge "}},
    {[](auto& b, auto& law) { std::ignore = api_make_radius_holdline(b.beside(), law, b.options); },
     {"(define holdline_ent ", "(define vRadius (tvx:holdline-rad holdline_ent ao))\n"}},
    // Setters
    {[](auto& b, auto&) { b.set_tvk(nullptr, nullptr, nullptr, nullptr, nullptr); },
     {"(define in_entities ",
      "(define blendList (tvx:set-tvk-blends\n in_entities\n vRadius\nstart_setback end_setback\nao))\n"}},
    {[](auto& b, auto&) {
       // Fills nearly every optional place at once: cross section, first side, calibration curve
       // and loft edge. The pieces then also fix the order in which these follow the radius.
       b.set_tvk(std::make_unique<var_cross_section>(shape_thumbweights, 2, 3), b.beside(), nullptr,
                 b.edge()->geometry(), b.beside());
     },
     {"(define calibrationCurve ", "(define startEdge ", "(define endEdge ", "(define side_edge1 ",
      "(define tan_flag1 #t)", "(define loftEdge (list-ref (entity:edges loftEdgeOwner) ",
      " vRadius\n'thumbweights 2.0", " 3.0",
      "'calibration-curve calibrationCurve startEdge endEdge\nside_edge1 tan_flag1\n",
      "start_setback end_setback\nloftEdge\nao))\n"}},
    {[](auto& b, auto&) {
       // The second side alone. Its edge and its flag, which is false, must stand directly before
       // the setbacks, with no trace of a first side between them.
       b.set_tvk(std::make_unique<var_cross_section>(shape_rounded_chamfer, 2, 3), nullptr, b.beside(), nullptr,
                 nullptr);
     },
     {"(define side_edge2 ", "(define tan_flag2 #f)", " vRadius\n'rounded-chamfer 2.0", " 3.0",
      "\nside_edge2 tan_flag2\nstart_setback"}},
    {[](auto& b, auto&) {
       // Setting doesn't fix, so the journal is to offer the fixing command behind a comment sign,
       // for whoever replays it.
       std::ignore = api_set_ee_cr_blend(b.body, b.face(0), b.face(1), bl_convex, NULL_REF, 2, b.options);
     },
     {"(define vRadius (tvx:const-rad 2.0", "))\n", "(define convexity #t)",
      "(list-ref ent_list 1)\n vRadius\n convexity\n",
      "(blend:fix resultBody) ; <-optional (not called by the api)\n"}},
    {[](auto& b, auto&) {
       // The same line as the edge, starting at its first end.
       straight along(ends[0], {1, 0, 0});
       // Gives the line two ends, at x = 0 and x = 10, where it would otherwise run on without
       // limit.
       along.limit({0, 10});
       // No radius object goes in, yet the command still has to name vRadius.
       std::ignore = api_set_ee_vr_blend(b.body, b.face(0), b.face(1), bl_convex, ends[0], along, nullptr, nullptr,
                                         nullptr, b.options);
     },
     {"(define help_position (position 0", "(define def_edge ", " vRadius\n help_position\n convexity\ndef_edge\n"}},
    {[](auto& b, auto&) { std::ignore = api_set_inst_blend(b.body, b.edge(), blend_rollon, ends[0], b.options); },
     {"(define in_entity ", "(define pos (position 0", "(tvx:set-instruction in_entity 3 pos  "}},
    // Blends
    {[](auto& b, auto&) { std::ignore = api_tvk_vblend(b.edge(), 1, 2, b.options); },
     {"(define radius1 1", "(define radius2 2", "(tvx:var-round in_edge radius1 radius2 'single ao)\n"}},
    {[](auto& b, auto&) {
       // The overload for a list writes no 'single, unlike the one for one edge. These two edges
       // lie on opposite sides of the top and don't form a chain, so this is a call whose record
       // matters although it comes to nothing.
       std::ignore = api_tvk_vblend(ENTITY_LIST{b.edge(), b.beside()}, 1, 2, b.options);
     },
     {"(define in_edge ", "(tvx:var-round in_edge radius1 radius2 ao)\n"}},
    {[](auto& b, auto&) { std::ignore = api_tvk_chamfer_edges({b.edge()}, 1, 2, 3, 4, 5, 6, b.options); },
     {"(define left_range 1)", "(define right_range 2)", "(define left_range_end 3)", "(define right_range_end 4)",
      "(define left_round_radius 5)", "(define right_round_radius 6)",
      "(define chamferList (solid:var-chamfer-edges ent_list left_range right_range left_range_end right_range_end "
      "left_round_radius right_round_radius ao))\n"}},
    {[](auto& b, auto&) { std::ignore = api_blend_holdline({b.edge()}, {b.beside()}, true, false, b.options); },
     {"(define find_smooth_bl #t)", "(define find_smooth_hl #f)",
      "(define resultBody (tvx:blend-holdline bl_ents hl_ents find_smooth_bl find_smooth_hl "}},
    {[](auto& b, auto&) {
       // The two faces and the holdline share one list in the journal, so the holdline is its
       // entry 2, counted from 0.
       std::ignore = api_blend_holdline_face_face(b.face(0), b.face(1), {b.beside()}, true, ends[0],
                                                  bl_convexity_unknown, b.options);
     },
     {"(define hlp_pos (position 0", " (list-ref ents 2) find_smooth_hl "}},
    {[](auto& b, auto&) {
       std::array positions = ends;
       // With the slope at the start left out, end_slope must directly follow the radii.
       std::ignore = api_blend_edges_pos_rad({b.edge()}, positions, one_two, {std::nullopt, 3.0}, b.options);
     },
     {"(entity:set-color edge_list 1)\n", "(define end_slope 3",
      "(solid:blend-edges-pos-rads edge_list pos_list radii_list end_slope ao)\n"}},
    // Tools
    {[](auto& b, auto&) {
       // The cylinder has radius 2 and runs from z = -5 to z = 15, right through the block, so the
       // slice has a circle at z = 0 and another at z = 10.
       owned_body const tool = shape_from("cylinder 5 5 -5 5 5 15 2");
       BODY* graph = nullptr;
       std::ignore = api_tvk_slice(tool.get(), b.body, graph, b.options);
       // Declared after the tool and so deleted before it.
       owned_body const owned_graph(graph);
       // The second circle is chosen. Index 1 needs both circles in the graph, and it must come
       // back as the index in the written edge list.
       std::ignore = api_tvk_imprint(graph, {edges_of(graph)[1]}, b.options);
     },
     {"(entity:set-color blank 1)\n", "(entity:set-color tool 3)\n", "(define tvkGraph (tvx:tvk-slice blank tool ",
      "(define edge_list (list\n(list-ref (entity:edges tvkGraph) 1)\n))\n", "(tvx:tvk-imprint tvkGraph edge_list "}},
    {[](auto& b, auto&) {
       // The journal can't name an edge by its pointer. It writes the place in the body's edge
       // list, which is 2 here.
       ENTITY_LIST edges{edges_of(b.body)[2]};
       BODY* tube = nullptr;
       std::ignore = api_tvk_edge_offset(b.body, 2, edges, tube, b.options);
       // The tube is a body of its own and falls to the caller, who deletes it.
       api_del_entity(tube);
     },
     {"(define blank ", "(define radius 2", "(define edge_list (list\n(list-ref (entity:edges blank) 2)\n))\n",
      "(define resultBody (tvx:tvk-edge-offset blank radius edge_list "}},
    {[](auto& b, auto&) {
       // Two flags with different values show whether they are mixed up: smooth is true and left
       // is false. The command takes distance, direction, left and smooth, another order than that
       // of the call.
       std::ignore = api_tvk_edge_project(b.body, edges_of(b.body)[2], true, 2, false, {0, 0, 1}, b.options);
     },
     {"(define in_edge (list-ref (entity:edges blank) 2))\n(define smooth #t)\n(define left #f)\n(define dist 2",
      "(define dir (gvector 0", "(tvx:tvk-edge-project blank in_edge dist dir left smooth "}}};

TEST(extended_journal, each_call_writes_the_commands_that_repeat_it) {
  // Keeps the extended library running for all the calls below.
  scenarios::extended_library const library;
  // The process number keeps test runs at the same time out of each other's files.
  auto const folder = std::filesystem::path(testing::TempDir()) / ("tvx-journal-" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  int number = 0;
  for (journaled_call const& each : calls) {
    // A new block for each call, as some of them mark or cut it and others count its edges.
    owned_body const block = shape_from("block 0 0 0 10 10 10");
    auto const file = folder / (std::to_string(number++) + ".scm");
    {
      // The inner scope ends the options, and with them the journal, before the file is read. Text
      // still held back in a buffer would otherwise be missing.
      OrvoOptions options;
      options.start_journal(file.c_str());
      radius_ptr law;
      each.call({block.get(), &options}, law);
    }
    std::ostringstream text;
    // If the file is missing or empty, nothing is copied, and the search for the first piece fails
    // with an empty text in its message.
    text << std::ifstream(file).rdbuf();
    std::string const written = text.str();
    std::size_t from = 0;
    for (char const* expected : each.texts) {
      // The search starts behind the last match, so the order counts and one stretch of text can't
      // serve for two pieces.
      std::size_t const found = written.find(expected, from);
      // Fatal, because the next search needs the place found here. It also leaves before the
      // folder is removed, so the journals remain for a look.
      ASSERT_NE(found, std::string::npos) << expected << "\nis not where it should be in\n" << written;
      from = found + std::char_traits<char>::length(expected);
    }
  }
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace qel
