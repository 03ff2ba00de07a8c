/*
 * Measures what one blend request does to the volume of a body at any size asked for. The
 * constructor takes the volume of the body and sums up what the blends would come to at size 1,
 * which later trials only scale. Each attempt has its own copy of the body, on which the edges are
 * picked and the statements called with the size filled in. Body and request are kept by pointer
 * and reference, so both must outlive the object.
 */
#include "tests/stress/sized_request.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/stress/room.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

using namespace scenarios;

namespace stress {
namespace {

constexpr double accuracy = 1e-8;         // Of volumes.
constexpr double largest_feature = 0.25;  // Of the body that a blend may take away with its strip.

// What the blend of an edge takes away or adds, with nothing in its way: the area of its section times the length.
double nominal_change(unsized_request const& wanted, EDGE const* edge, double size) {
  double const bend = bend_along(edge).mid_pt();
  // At a right angle the bend is pi / 2, so that a chamfer of size 1 has a section of 1 / 2 and a
  // round one of 1 - pi / 4, about 0.215.
  double const section = wanted.chamfer ? std::sin(bend) / 2 : std::tan(bend / 2) - bend / 2;
  return section * size * size * edge->length() * (bl_edge_mid_cvx(edge) ? -1 : 1);
}

// Whether a chamfer, whose foot may be anywhere at the given distance straight across from the edge, has it on the
// face.
bool ends_on(FACE const* face, EDGE const* edge, QELposition foot) {
  constexpr int most_steps = 50;
  QELposition const root = edge_mid_pos(edge);
  QELunit_vector const along = edge_mid_dir(edge);
  double const size = distance(root, foot);
  for (int step = 0; step < most_steps; ++step) {
    QELposition const nearest = find_cls_ptto_face(foot, face);
    QELvector const way = nearest - root;
    // Back into the plane square to the edge at its middle, and to the given distance from there,
    // as the nearest point on the face need keep to neither. Once both points agree, the foot is
    // on the face.
    foot = root + size * normalise(way - dot(way, along) * along);
    if (distance(foot, nearest) < QELresfit) return true;
  }
  return false;
}

// Whether the face beside the edge is too narrow, and goes over smoothly into a curved one on which the chamfer would
// end.
bool ends_on_a_round(EDGE const* edge, double size) {
  std::optional<blend_section> const section = section_at({edge, true, {size, size}}, 0.5);
  if (!section) return false;
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    QELposition const& foot = section->feet[side_of(side)];
    return !ends_on(side->face(), edge, foot) && std::ranges::any_of(coedges_of(side->face()), [&](COEDGE const* far) {
      FACE const* const next = far->partner() ? far->partner()->face() : nullptr;
      // A seam has the same face on both sides, which is no neighbour.
      return next && next != side->face() && !is_sharp(far->edge()) && !is_PLANE(next->geometry()) &&
             ends_on(next, edge, foot);
    });
  });
}

}  // namespace

std::vector<blend_network> networks_of(edge_array const& edges) {
  std::vector<blend_network> networks;
  ENTITY_LIST listed, seen;
  for (EDGE* edge : edges) listed.add(edge);
  for (EDGE* first : edges) {
    if (seen.contains(first)) continue;
    ENTITY_LIST network{first};
    // The list grows while the loop goes over it, so that each edge found is followed in turn.
    for (ENTITY const* edge : network) {
      for (VERTEX const* vertex : vertices_of(edge)) {
        for (EDGE* next : edges_around(vertex)) {
          if (listed.contains(next)) network.add(next);
        }
      }
    }
    seen.add(network);
    blend_network& places = networks.emplace_back();
    // If edges 0 and 2 share a vertex and edge 1 touches neither, this gives {0, 2} and {1}.
    for (ENTITY const* edge : network) places.push_back(listed.lookup(edge));
  }
  return networks;
}

sized_request::sized_request(BODY const* body, unsized_request const& wanted)
    : body_(body), wanted_(wanted), volume_(body_mass_properties(body, accuracy).volume) {
  for (EDGE const* edge : wanted.edges) {
    double const change = nominal_change(wanted, edge, 1);
    // Edges that change the volume by -0.2 and 0.2 have a nominal change of 0.4, but a balance of
    // 0.
    nominal_ += std::abs(change);
    balance_ += change;
  }
}

sized_trial sized_request::made_at(double size) const {
  sized_trial trial;
  trial.size = size;
  trial.nominal = nominal_ * size * size;
  attempt tried = attempt_at(size);
  outcome const result = call_blend_operation(tried.steps.front(), tried.edges, nullptr);
  trial.made = result.ok();
  if (!trial.made) {
    trial.error = find_err_ident(result.error_number());
    trial.may_be_refused =
        wanted_.chamfer && std::ranges::any_of(wanted_.edges, [&](auto* each) { return ends_on_a_round(each, size); });
    return trial;
  }
  bool const warned = std::ranges::any_of(
      get_warnings(), [](int code) { return find_err_ident(code) == std::string("BL_FEATURE_REMOVED"); });
  trial.change = change_of(tried.body);
  // Whatever goes beyond the nominal change counts as the feature. With a volume of 100 and a
  // nominal change of 5, a change of -20 leaves 15 for it, which is below 25.
  trial.removes_a_feature = warned && std::abs(trial.change) - trial.nominal < largest_feature * volume_;
  trial.face_count = static_cast<int>(faces_of(tried.body.get()).size());
  // Blends of both convexities may make up for each other.
  bool const mixed = std::abs(balance_) < 0.99 * nominal_;
  // Where cuts and fillings cancel out, the change alone may be near 0, and the slightest step
  // would then pass for a jump. Half the nominal change keeps the measure up.
  trial.amount = std::max(std::abs(trial.change), mixed ? trial.nominal / 2 : 0);
  return trial;
}

owned_body sized_request::blended(double size) const {
  attempt tried = attempt_at(size);
  if (!call_blend_operation(tried.steps.front(), tried.edges, nullptr).ok()) return nullptr;
  return std::move(tried.body);
}

std::optional<double> sized_request::change_in_turn(std::vector<blend_network> const& in_turn, double size) const {
  std::string blend = sized(wanted_, as_text(size));
  // Turns the request into one that only marks its edges. The prefix goes behind the indent, right
  // before the first word.
  blend.insert(blend.find_first_not_of(' '), "set_");
  attempt const tried = attempt_of(blend + "fix\n");
  auto const edges_in = [&](blend_network const& places) {
    ENTITY_LIST edges;
    for (int place : places) edges.add(tried.edges[place]);
    return edges;
  };
  ENTITY_LIST marked;
  for (blend_network const& each : in_turn) marked.add(edges_in(each));
  if (!call_blend_operation(tried.steps.front(), marked, nullptr).ok()) return std::nullopt;
  for (blend_network const& each : in_turn) {
    ENTITY_LIST network = edges_in(each);
    // The last statement is the added one, called once for each network in the order given. A
    // refusal midway gives up the whole copy.
    if (!call_blend_operation(tried.steps.back(), network, nullptr).ok()) return std::nullopt;
  }
  return change_of(tried.body);
}

double sized_request::change_of(owned_body const& blended) const {
  return body_mass_properties(blended.get(), accuracy).volume - volume_;
}

sized_request::attempt sized_request::attempt_of(std::string const& statements) const {
  attempt made{owned_body(copy_body_from_body(body_)), read_statements(statements, 1).statements, {}};
  // Chosen on the copy and not on the body, as the blend is to change the copy.
  made.edges = chosen_edges(made.body.get(), made.steps.front().edges);
  return made;
}

}  // namespace stress

}  // namespace qel
