/*
 * Carries out the scenario statements that need the extended interface. call_extended_operation
 * hands a statement to carry_out, which picks the operation by its verb and gives it the entities
 * already chosen. Sizes that differ by side or by end are written as one sees them who walks along
 * the chain, so chain_walk first finds from a position in the statement which way that is, and the
 * sizes change places where the walk runs against the curve. A refusal on the way comes back as an
 * outcome. imprint_shapes stands apart and works on the last two bodies of the stack.
 */
#include "tests/runner/extended_blends.hpp"

#include <algorithm>
#include <numbers>
#include <stdexcept>
#include <utility>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {

namespace scenarios {

extended_library::extended_library() { check_outcome(api_initialize_vornic_blending()); }
// The callbacks are cleared after the shutdown, so that no later chamfer is led through them into
// an interface that has ended.
extended_library::~extended_library() {
  api_terminate_vornic_blending();
  api_tvk_chamfer_edges_callback = nullptr;
  tvk_set_const_chamfer_callback = nullptr;
}

namespace {

double radians(double degrees) { return degrees * std::numbers::pi / 180.0; }

// The vertices at which a chain begins and ends, as its first edge runs. A closed one has them in common.
std::pair<VERTEX const*, VERTEX const*> ends_of(ENTITY_LIST const& chain) {
  // A copy, because edges are taken out as they are used up. The chain must have at least one
  // edge.
  std::vector<EDGE*> rest = chain.array<EDGE>();
  std::pair<VERTEX const*, VERTEX const*> ends(rest.front()->start(), rest.front()->end());
  rest.erase(rest.begin());
  // Moves one end over an edge that touches it, whichever way that edge runs. With a first edge
  // from A to B and another from C to B, the second end goes from B to C.
  auto const lengthen = [&](VERTEX const*& end) {
    auto const next =
        std::ranges::find_if(rest, [&](EDGE* edge) { return edge->start() == end || edge->end() == end; });
    // Ends that have met belong to a closed chain and must stay together.
    if (ends.first == ends.second || next == rest.end()) return false;
    end = (*next)->start() == end ? (*next)->end() : (*next)->start();
    rest.erase(next);
    return true;
  };
  while (lengthen(ends.first) || lengthen(ends.second)) continue;
  return ends;
}

// A smooth chain of edges. Its curve runs as the first edge picked does.
class chain_walk {
 public:
  chain_walk(ENTITY_LIST const& edges, QELposition const& from) {
    check_outcome(api_smooth_edges_to_curve(edges, along, first, last));
    auto const* const picked = static_cast<EDGE const*>(edges.first());
    auto const gap = [&](blend_side side) { return distance_to_face(side_coedge(picked, side)->face(), from); };
    auto const [start, end] = ends_of(edges);
    // On an open chain the walk begins at the end nearer to the position, and a tie counts as
    // forwards. A closed chain has no such end, so there the position tells which face the walker
    // has on the left.
    backwards = start == end ? gap(right_side) < gap(left_side)
                             : distance(end->position(), from) < distance(start->position(), from);
  }
  // A copy would delete the same curve a second time.
  chain_walk(chain_walk const&) = delete;
  chain_walk& operator=(chain_walk const&) = delete;
  ~chain_walk() { api_del_entity(along); }

  CURVE* along = nullptr;
  EDGE* first = nullptr;
  EDGE* last = nullptr;
  bool backwards = false;  // Whether one who walks the other way is meant.
};

// The index tells the end of the chain, so each side may have one size at the beginning and
// another at the end.
struct chamfer_sizes {
  double left[2];
  double right[2];
  double corner[2];

  chamfer_sizes(std::vector<double> const& n, bool backwards)
      : left{n[0], n[1]}, right{n[2], n[3]}, corner{n[4], n[5]} {
    if (!backwards) return;
    // Turning round exchanges left with right and beginning with end at once. The numbers 1 2 3 4
    // 5 6 become left 4 3, right 2 1 and corner 6 5.
    std::swap(left[0], right[1]);
    std::swap(left[1], right[0]);
    std::swap(corner[0], corner[1]);
  }
};

// Only a chamfer fills the second radius and the section; otherwise they stay empty.
struct radius_request {
  radius_ptr first;
  radius_ptr second;
  std::unique_ptr<var_cross_section> section;
};

// Turns the sizes to the direction of the curve and makes the radius object from them. The last
// three numbers are the place from which the chain runs, not sizes. A constant radius and a fixed
// width read the same both ways, so they ignore the direction.
radius_request make_radius(statement const& step, BODY const* body, bool backwards, OrvoOptions* options) {
  std::vector<double> n = step.numbers;
  radius_request made;
  if (step.name == "const") {
    check_outcome(api_make_radius_constant(n[0], made.first, options));
  } else if (step.name == "ends") {
    if (backwards) std::swap(n[0], n[1]);
    check_outcome(api_make_radius_two_ends(n[0], n[1], made.first, options));
  } else if (step.name == "width") {
    check_outcome(api_make_radius_fixed_width(n[0], made.first, options));
  } else if (step.name == "chamfer") {
    chamfer_sizes const sizes(n, backwards);
    check_outcome(api_make_radius_rnd_chamfer(sizes.left[0], sizes.left[1], sizes.right[0], sizes.right[1], made.first,
                                              made.second, options));
    made.section = std::make_unique<var_cross_section>(shape_rounded_chamfer, sizes.corner[0], sizes.corner[1]);
  } else if (step.name == "ellipse") {
    bool const left = (step.text == "left") != backwards;
    if (backwards) {
      // The numbers come in pairs, one for each end. The angles at 4 and 5 change places like the
      // lengths before them.
      for (int const i : {0, 2, 4}) std::swap(n[i], n[i + 1]);
    }
    check_outcome(
        api_make_radius_rot_ellipse(n[0], n[1], n[2], n[3], radians(n[4]), radians(n[5]), left, made.first, options));
  } else if (step.name == "params") {
    std::vector<double> params, radii;
    // Pairs of parameter and radius, up to the closing position. From 0 1 5 2 x y z come the
    // parameters 0 and 5 with the radii 1 and 2; backwards, the 5 becomes -5 and the order stays.
    for (std::size_t i = 0; i + 1 < n.size() - 3; i += 2) {
      params.push_back(backwards ? -n[i] : n[i]);
      radii.push_back(n[i + 1]);
    }
    check_outcome(api_make_radius_param_rads(params, radii, made.first, options));
  } else {
    // Every other name ends up here, and the edge is picked by the position in `near`.
    ENTITY* const held = chosen_entity(body, {entity_choice::edge, step.near});
    check_outcome(api_make_radius_holdline(held, made.first, options));
  }
  return made;
}

outcome set_by_radius(statement const& step, BODY const* body, ENTITY_LIST const& edges, OrvoOptions* options) {
  // Owns the curve that is passed on below, so it must live until the call has returned.
  chain_walk const chain(edges, position_at(step.numbers, step.numbers.size() - 3));
  radius_request wanted = make_radius(step, body, chain.backwards, options);
  return api_set_tvk_blends(edges, std::move(wanted.first), std::move(wanted.second), std::move(wanted.section),
                            chain.along, chain.first, chain.last, nullptr, nullptr, true, true, 0.0, 0.0, nullptr, 0.0,
                            0.0, true, true, 0.0, 0.0, options);
}

outcome ease_round(statement const& step, ENTITY_LIST const& edges, OrvoOptions* options) {
  double radii[] = {step.numbers[0], step.numbers[1]};
  // Only the direction is wanted here. The temporary walk deletes its curve before the blend
  // begins.
  if (chain_walk(edges, position_at(step.numbers, 2)).backwards) std::swap(radii[0], radii[1]);
  if (edges.count() > 1) return api_tvk_vblend(edges, radii[0], radii[1], options);
  return api_tvk_vblend(static_cast<EDGE*>(edges.first()), radii[0], radii[1], options);
}

outcome chamfer_chains(statement const& step, ENTITY_LIST const& edges, OrvoOptions* options) {
  ENTITY_LIST chain;
  check_outcome(api_smooth_edge_seq(static_cast<EDGE*>(edges.first()), chain));
  // The picked edge goes in front, because chain_walk takes its direction from the first edge of
  // the list. This one chain decides the direction for all the edges.
  ENTITY_LIST from_first{edges.first()};
  from_first.add(chain);
  bool const backwards = chain_walk(from_first, position_at(step.numbers, 6)).backwards;
  chamfer_sizes const s(step.numbers, backwards);
  // Sizes go in by end here, left and right in turn, while the rounded chamfer in make_radius
  // takes both left sizes first.
  return api_tvk_chamfer_edges(edges, s.left[0], s.right[0], s.left[1], s.right[1], s.corner[0], s.corner[1], options);
}

outcome round_through(std::vector<double> const& numbers, ENTITY_LIST const& edges, OrvoOptions* options) {
  std::vector<QELposition> positions;
  std::vector<double> radii;
  // Four numbers for each point, three coordinates and then the radius, so their count must be a
  // multiple of four.
  for (std::size_t i = 0; i < numbers.size(); i += 4) {
    positions.push_back(position_at(numbers, i));
    radii.push_back(numbers[i + 3]);
  }
  return api_blend_edges_pos_rad(edges, positions, radii, {}, options);
}

outcome carry_out(statement const& step, ENTITY_LIST const& operands, BODY* body, OrvoOptions* options) {
  switch (step.action) {
    case verb::set_tvk: return set_by_radius(step, body, operands, options);
    case verb::tvk_chamfer: return chamfer_chains(step, operands, options);
    case verb::set_tvk_round: return ease_round(step, operands, options);
    case verb::round_through: return round_through(step.numbers, operands, options);
    case verb::holdline_round:
      return api_blend_holdline(operands, {chosen_entity(body, {entity_choice::edge, step.near})}, true, true, options);
    case verb::holdline_round_between: {
      QELposition const near = position_at(step.near, 0);
      // The two faces stand at 1 and 2 and the holdline at 3, so four operands are needed.
      return api_blend_holdline_face_face(entity_cast<FACE>(operands[1]), entity_cast<FACE>(operands[2]), {operands[3]},
                                          true, near, convexity_named(step.name), options);
    }
    default: throw std::logic_error("not a statement of the extended interface");
  }
}

}  // namespace

outcome call_extended_operation(statement const& step, ENTITY_LIST const& operands, BODY* body, OrvoOptions* options) {
  outcome result;
  // A radius object may already be refused.
  outcome const prepared = trap_errors([&] { result = carry_out(step, operands, body, options); });
  // When the preparation itself failed, `result` was not set, and the trapped error is what
  // counts.
  return prepared.ok() ? result : prepared;
}

outcome imprint_shapes(statement const& step, shape_stack& shapes) {
  BODY* graph = nullptr;
  // The stack must hold at least two bodies.
  BODY *const tool = shapes.back().get(), *const blank = shapes[shapes.size() - 2].get();
  outcome made = api_tvk_slice(tool, blank, graph);
  if (!made.ok()) return made;
  owned_body const owned_graph(graph);
  QELbox const box(position_at(step.numbers, 0), position_at(step.numbers, 3));
  ENTITY_LIST chosen;
  for (EDGE* edge : edges_of(graph)) {
    if (lies_in(edge, box)) chosen.add(edge);
  }
  made = api_tvk_imprint(graph, chosen);
  // The tool goes only after a success; a failed imprint leaves the stack as it was.
  if (made.ok()) shapes.pop_back();
  return made;
}

}  // namespace scenarios

}  // namespace qel
