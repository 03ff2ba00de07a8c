// The snippets of docs/guide.md, each in a function that runs it.
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/modelling.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "picking.hpp"
#include "tvx/extended_blending.hpp"

using namespace qel;

namespace {

void highlight(QELposition const& place) { std::printf("look at (%g, %g, %g)\n", place.x(), place.y(), place.z()); }

// May print two places, the position and the entity's own. A face at fault, for one, gets no line
// of its own, as only edges and vertices are looked up.
void show_fault(blend_error_info const& info) {
  if (info.has_position()) highlight(info.position());
  if (auto const* edge = entity_cast<EDGE>(info.entity0())) highlight(edge_mid_pos(edge));
  if (auto const* vertex = entity_cast<VERTEX>(info.entity0())) highlight(vertex->position());
}

void report_a_failure(ENTITY_LIST const& edges) {
  outcome const result = api_blend_edges(edges, 2.0);
  if (!result.ok()) {
    std::printf("%s: %s\n", find_err_ident(result.error_number()), result.message());
    // The details can be missing even for a failure, hence the test for null.
    if (blend_error_info const* info = blend_error_of(result)) show_fault(*info);
  }
}

void mark_then_fix(EDGE* a, EDGE* b, EDGE* c, VERTEX* corner) {
  api_set_const_rounds({a, b}, 3.0);
  api_set_const_chamfers({c}, 1.0, 2.0);
  api_set_vblend_auto(corner);  // after its edges

  ENTITY_LIST connected;
  // Starting from the corner alone, this gathers the marked entities joined to it, so the fix
  // needs no list of the three edges.
  api_blend_graph(corner, connected);
  api_fix_blends(connected);
}

void start_the_extended_interface() {
  // Once, after api_initialize_blending.
  api_initialize_vornic_blending();
}

void make_rounds_exact(BODY* body) {
  outcome const done = api_rq_reblend_auto(body);
  ATTRIB_RQ_AGGR_REBLEND const* counts = find_aggr_reblend(body);
  // With 5 faces classified and 3 recomputed, 2 are reported as left alone.
  int const left_alone = counts->num_faces_classified() - counts->num_geoms_recomputed();
  std::printf("%s; %d rounds keep their old geometry\n", done.ok() ? "done" : done.message(), left_alone);
}

// Collects first and blends in one call, so the body does not change under the loop and the rounds
// that meet at a corner are made together.
void round_all_convex_edges(BODY* body) {
  ENTITY_LIST convex;
  for (EDGE* edge : edges_of(body)) {
    if (bl_edge_mid_convex(edge) == bl_ed_convex) convex.add(edge);
  }
  api_blend_edges(convex, 1.0);
}

void round_one_by_one(BODY* body) {
  for (EDGE* edge : edges_of(body)) {
    // An earlier round may have used up an edge that the loop still has to visit. Outcomes are
    // ignored, so an edge that is refused is passed over.
    if (!edge->is_lost()) api_blend_edges({edge}, 1.0);
  }
}

void round_the_foot_of_a_pocket(BODY* body, QELposition const& picked) {
  for (FACE const* face : faces_of(body)) {
    // The closest point of a face coincides with the picked one only if that lies on the face. On
    // a shared edge the first face found wins.
    if (distance(find_cls_ptto_face(picked, face), picked) > QELresabs) continue;
    ENTITY_LIST foot;
    for (EDGE* edge : edges_of(face)) foot.add(edge);
    check_outcome(api_blend_edges(foot, 1.0));
    // The blend has changed the body's faces, so the walk over them must not go on.
    break;
  }
}

void blend_and_undo(ENTITY_LIST const& edges) {
  // Has to exist before the change that it is to roll back.
  bulletin_board before;
  check_outcome(api_blend_edges(edges, 1.0));
  before.roll_back();  // or before.keep(), after which the change is final
}

QELposition in_own_coordinates(BODY const* body, QELposition const& picked) {
  TRANSFORM const* const placed = body->transform();  // null if it was never moved
  // The inverse takes a place in the world back to the body's own coordinates; without a transform
  // the two are the same.
  QELposition const own = placed ? picked * placed->transform().inverse() : picked;
  return own;
}

void set_options() {
  find_option("bl_rem")->set(1);
  // Needs a name: a temporary would be destroyed at the end of this line.
  option_scope const largest(*find_option("cap_preference"), "max");
  find_option("bl_rem")->reset();
}

// Pick a point inside an edge. At a corner several edges pass through it, and whichever comes
// first is taken.
EDGE* edge_through(BODY const* body, QELposition const& point) {
  return static_cast<EDGE*>(edges_through(body, {point}).first());
}

}  // namespace

int main() {
  check_outcome(api_initialize_blending());
  // Each way of rounding starts from a fresh block, so the two face counts can be compared.
  for (auto round_all : {round_all_convex_edges, round_one_by_one}) {
    BODY* part = make_block({0, 0, 0}, {20, 20, 10});
    round_all(part);
    std::printf("%zu faces\n", faces_of(part).size());
    api_del_entity(part);
  }

  BODY* tray = make_block({0, 0, 0}, {40, 30, 10});
  // The cutter reaches z = 11, beyond the top at 10, so the pocket is open; its floor at z = 4
  // holds the point picked next.
  check_outcome(api_subtract(make_block({5, 5, 4}, {35, 25, 11}), tray));
  round_the_foot_of_a_pocket(tray, {20, 15, 4});
  // Counted after the foot is rounded, so it should equal the count after the undo.
  std::size_t const before = faces_of(tray).size();
  blend_and_undo(edges_through(tray, {{20, 0, 10}}));
  std::printf("%zu faces, and %zu after a step and its undo\n", before, faces_of(tray).size());
  api_del_entity(tray);

  // The rounds at the corners are more than half as wide as the uprights are long.
  BODY* low = make_block({0, 0, 0}, {6, 6, 3});
  // Radius 2 at both ends of an upright needs 4, but the uprights are 3 long.
  ENTITY_LIST all;
  for (EDGE* edge : edges_of(low)) all.add(edge);
  report_a_failure(all);
  api_del_entity(low);

  BODY* block = make_block({0, 0, 0}, {20, 20, 10});
  set_options();
  start_the_extended_interface();

  EDGE* const upright = edge_through(block, {0, 0, 5});
  // An edge may run either way. The upright spans z = 0 to 10, so the end above 5 is the top
  // corner, where the other two marked edges meet.
  VERTEX* const corner = upright->start()->position().z() > 5 ? upright->start() : upright->end();
  mark_then_fix(edge_through(block, {10, 0, 10}), edge_through(block, {0, 10, 10}), upright, corner);
  std::printf("%zu faces, volume %.3f\n", faces_of(block).size(), body_volume(block));

  // The ball is wider than the hole at whose bottom it should roll.
  check_outcome(api_subtract(make_cylinder({10, 10, 4}, {10, 10, 11}, 1.5), block));
  // The radius is 2 against the hole's 1.5. The picked point lies on the bottom rim: 10 + 1.5 =
  // 11.5.
  report_a_failure(edges_through(block, {{11.5, 10, 4}}));
  make_rounds_exact(block);

  check_outcome(api_apply_transf(block, translate_transf({100, 0, 0})));
  // Moved by 100 along x, the world point (110, 0, 0) is (10, 0, 0) in the block, on its bottom
  // front edge.
  QELposition const own = in_own_coordinates(block, {110, 0, 0});
  std::printf("picked %d edge\n", edges_through(block, {own}).count());

  bool const valid = check_body_validity(block).ok();
  api_del_entity(block);
  // Shut down in the reverse order of starting.
  api_terminate_vornic_blending();
  api_terminate_blending();
  return valid ? 0 : 1;
}
