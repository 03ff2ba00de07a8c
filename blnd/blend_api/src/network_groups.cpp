#include "blnd/blend_api/src/network_groups.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/mixed_convexity.hpp"
#include "blnd/blend_api/src/beginning_blends.hpp"
#include "blnd/blend_api/src/corner_log.hpp"
#include "blnd/blend_api/src/first_convexity.hpp"
#include "blnd/blend_api/src/halved_blends.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A network that is in a group already decides.
bool convex_goes_first(VERTEX const* vertex, vertex_survey const& survey, std::vector<ENTITY_LIST> const& networks) {
  for (std::size_t i = 0; i < networks.size(); ++i) {
    for (ENTITY* member : networks[i]) {
      if (!is_a<EDGE>(member)) continue;
      if (has_mark(member, base_group)) return !is_convex(survey.blended[i]);
      if (has_mark(member, mix_group)) return is_convex(survey.blended[i]);
    }
  }
  return convex_goes_first(vertex, survey);
}

// The blends that are to be in one group with the edge's. Given the corners at which the convexities are parted, blends
// of both that meet anywhere else are kept together, as the patch there needs them all.
ENTITY_LIST network_of(EDGE* edge, ENTITY_LIST const* parted) {
  ENTITY_LIST network;
  find_blend_graph(edge, network, true);
  if (!parted) return network;
  for (ENTITY* entity : network) {
    EDGE const* const member = entity_cast<EDGE>(entity);
    if (!member) continue;
    for (VERTEX const* vertex : vertices_of(member)) {
      if (parted->contains(vertex) || stops_short_of(vertex, member)) continue;
      for (EDGE* other : edges_around(vertex)) {
        bool const meets = find<ATTRIB_BLEND>(other) && !network.contains(other) && !stops_short_of(vertex, other);
        if (!meets) continue;
        network.add(network_of(other, nullptr));
        note_in_record(&run_record::corners_kept_whole);
      }
    }
  }
  return network;
}

// Where all edges of a corner have equal rounds, the one that has no other of its kind must go first. The others then
// roll on over its end, as the patch there would. Otherwise they leave another corner.
bool would_change(VERTEX const* corner) {
  std::vector<EDGE*> const around = edges_around(corner);
  auto const convex = std::ranges::count_if(around, is_convex);
  if (around.size() < 3 || (convex != 1 && convex + 1 != std::ssize(around))) return false;
  auto const* const round = find<ATTRIB_CONST_ROUND>(around.front());
  auto const has_equal_round = [&](EDGE const* edge) {
    auto const* const own = has_mark(edge, to_be_made) ? find<ATTRIB_CONST_ROUND>(edge) : nullptr;
    return own && round && std::fabs(own->radius() - round->radius()) < QELresabs;
  };
  auto const is_alone = [&](EDGE const* edge) { return is_convex(edge) == (convex == 1); };
  auto const goes_first = [](EDGE const* edge) { return has_mark(edge, mix_group); };
  return std::ranges::all_of(around, has_equal_round) && std::ranges::any_of(around, goes_first) &&
         !goes_first(*std::ranges::find_if(around, is_alone));
}

// What each corner would have made first.
struct corner_order {
  ENTITY_LIST first, later;
};

std::vector<corner_order> orders_at(ENTITY_LIST const& corners, ENTITY_LIST const* parted) {
  std::vector<corner_order> orders;
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    vertex_survey const survey(corner);
    bool const convex_first = convex_goes_first(corner, survey);
    corner_order& order = orders.emplace_back();
    for (EDGE* edge : survey.blended) {
      (is_convex(edge) == convex_first ? order.first : order.later).add(network_of(edge, parted));
    }
  }
  return orders;
}

// What all corners would have made first, and later.
corner_order summary_of(std::vector<corner_order> const& orders) {
  corner_order summary;
  for (corner_order const& order : orders) {
    summary.first.add(order.first);
    summary.later.add(order.later);
  }
  return summary;
}

// Two groups do not do where a network is to come after a second one and before a third, as a fillet that runs into a
// round at one end, and on which another one ends at the other. Answers the edges that then go ahead of all others.
ENTITY_LIST edges_to_go_ahead(std::vector<corner_order> const& orders) {
  corner_order const all = summary_of(orders);
  ENTITY_LIST ahead;
  for (corner_order const& order : orders) {
    if (have_common(order.later, all.first) && !have_common(order.first, all.later)) ahead.add(order.first);
  }
  return ahead;
}

// The patches of whole corners may tie blends together of which another corner would have one before the other. At each
// corner the convexities then have an order of their own, so that a rim still goes round a rounded upright edge, if
// these orders suit each other. Lists all those corners then.
ENTITY_LIST edges_to_go_ahead_if_all_are_parted(ENTITY_LIST const& edges, ENTITY_LIST& corners) {
  all_corners_parted const apart;
  ENTITY_LIST all;
  edges_mix_blends(edges, all);
  ENTITY_LIST const ahead = edges_to_go_ahead(orders_at(all, nullptr));
  if (!ahead.empty()) corners = all;
  return ahead;
}

// Some corner has blends before others that a second one has after them, and no network can go ahead of the rest.
// Rounds are then parted within their networks. Chamfers have one order in all of a network.
ENTITY_LIST blends_to_break_circle(ENTITY_LIST const& corners) {
  ENTITY_LIST first, later;
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    vertex_survey const survey(corner);
    bool const convex_first = convex_goes_first(corner, survey);
    for (EDGE* edge : survey.blended) {
      if (is_chamfer(find<ATTRIB_BLEND>(edge)) || find<ATTRIB_CONC_BLEND>(edge)) return {};
      (is_convex(edge) == convex_first ? first : later).add(edge);
    }
  }
  return blends_to_begin_with(corners, first, later);
}

std::vector<EDGE*> first_blends_at(VERTEX const* corner) {
  vertex_survey const survey(corner);
  bool const convex_first = convex_goes_first(corner, survey);
  std::vector<EDGE*> first = survey.blended;
  std::erase_if(first, [&](EDGE const* edge) { return is_convex(edge) != convex_first; });
  return first;
}

// The same, where the first rounds of some corner have room for halves. There, these wait for nothing, and they end far
// from the corners that want other blends before them. So each corner is as if it were made alone.
ENTITY_LIST halves_to_break_circle(ENTITY_LIST const& corners, halved_blends& halves) {
  auto const find_roomiest = [&](auto const& room_in) {
    VERTEX const* roomiest = nullptr;
    double most = 1.0;
    for (VERTEX const* corner : corners.array<VERTEX>()) {
      double room = std::numeric_limits<double>::infinity();
      for (EDGE* edge : first_blends_at(corner)) room = std::min(room, room_in(edge, corner));
      if (room <= most) continue;
      most = room;
      roomiest = corner;
    }
    return roomiest;
  };
  VERTEX const* roomiest = find_roomiest([](EDGE* edge, VERTEX const*) { return room_in_halves(edge); });
  if (!roomiest) roomiest = find_roomiest(room_before_joint);
  ENTITY_LIST begun;
  if (!roomiest) return begun;
  for (EDGE* edge : first_blends_at(roomiest)) begun.add(halves.begin(edge, roomiest));
  return begun;
}

// These orders may contradict each other, too, as where two corners are the ends of one fillet and one of them has an
// edge that is not listed. Lists all those corners if there is room for halves.
ENTITY_LIST halves_if_all_are_parted(ENTITY_LIST const& edges, ENTITY_LIST& corners, halved_blends& halves) {
  all_corners_parted const apart;
  ENTITY_LIST all;
  edges_mix_blends(edges, all);
  ENTITY_LIST const begun = halves_to_break_circle(all, halves);
  if (begun.empty()) return begun;
  corners = all;
  note_in_record(&run_record::rounds_halved);
  return begun;
}

bool is_settled(VERTEX const* corner) {
  return std::ranges::any_of(edges_around(corner),
                             [](EDGE const* edge) { return has_mark(edge, mix_group) || has_mark(edge, base_group); });
}

// A corner that chooses for itself may put two networks apart that others have to keep in one group. Versions before
// tangents had a say in that choice took the corners as they came.
VERTEX* next_corner(ENTITY_LIST const& left) {
  std::vector<VERTEX*> const corners = left.array<VERTEX>();
  if (!tangents_decide_between_equal_convexities()) return corners.front();
  auto const settled = std::ranges::find_if(corners, is_settled);
  return settled == corners.end() ? corners.front() : *settled;
}

}  // namespace

network_groups::network_groups(ENTITY_LIST const& edges, ENTITY_LIST const& corners, bool is_first_pass)
    : edges_(edges), all_corners_(corners), corners_(corners) {
  if (!convexities_keep_their_order()) return;
  ENTITY_LIST const ahead = find_those_ahead(is_first_pass);
  add_group_mark(ahead, mix_group);
  go_ahead_ = !ahead.empty();
  if (!go_ahead_) return;
  for (VERTEX* corner : corners_.array<VERTEX>()) {
    if (!is_settled(corner)) corners_.remove(corner);
  }
}

ENTITY_LIST network_groups::find_those_ahead(bool is_first_pass) {
  corners_stay_whole_ = !all_corners_parted::any();
  std::vector<corner_order> const orders = orders_at(corners_, corners_to_part());
  corner_order const all = summary_of(orders);
  auto const is_torn = [](corner_order const& order) { return have_common(order.first, order.later); };
  bool const torn = corners_stay_whole_ && std::ranges::any_of(orders, is_torn);
  bool const may_halve = !rounds_kept_whole::any(), may_part = !networks_kept_whole::any();
  ENTITY_LIST const ahead = edges_to_go_ahead(orders);
  bool const goes_round = ahead.empty() || (torn && may_halve) || (rounds_always_halved::any() && is_first_pass);
  if (may_part && goes_round && have_common(all.first, all.later)) {
    ENTITY_LIST begun = may_halve ? halves_to_break_circle(corners_, halves_) : ENTITY_LIST();
    if (!begun.empty()) note_in_record(&run_record::rounds_halved);
    if (begun.empty()) begun = blends_to_break_circle(corners_);
    part_networks_ = !begun.empty();
    if (part_networks_ && torn) note_in_record(&run_record::networks_parted);
    if (part_networks_) return begun;
  }
  if (!torn) return ahead;

  corners_stay_whole_ = false;
  ENTITY_LIST const if_all_are_parted = edges_to_go_ahead_if_all_are_parted(edges_, corners_);
  if (!if_all_are_parted.empty()) return if_all_are_parted;
  if (may_halve && may_part) {
    ENTITY_LIST const begun = halves_if_all_are_parted(edges_, corners_, halves_);
    part_networks_ = !begun.empty();
    if (part_networks_) return begun;
  }
  return edges_to_go_ahead(orders_at(corners_, corners_to_part()));
}

bool network_groups::mark(corner_log& log) {
  while (!corners_.empty()) {
    VERTEX* const vertex = next_corner(corners_);
    if (!mark_at(vertex, log)) return false;
    corners_.remove(vertex);
  }
  for (ENTITY* edge : edges_) add_group_mark(edge, base_group);
  return true;
}

bool network_groups::mark_at(VERTEX* vertex, corner_log& log) const {
  log.add_corner(vertex);
  vertex_survey const survey(vertex);
  std::vector<ENTITY_LIST> networks;
  for (EDGE* edge : survey.blended)
    networks.push_back(part_networks_ ? ENTITY_LIST{edge} : network_of(edge, corners_to_part()));

  bool const convex_first = convex_goes_first(vertex, survey, networks);
  for (std::size_t i = 0; i < networks.size(); ++i) {
    bool const mix = is_convex(survey.blended[i]) == convex_first;
    if (!add_group_mark(networks[i], mix ? mix_group : base_group)) return false;
    log.add_edge(survey.blended[i], mix);
  }
  return true;
}

void reject_changed_corners(ENTITY_LIST const& first) {
  if (!convexities_keep_their_order() || corners_may_change::any()) return;
  for (ENTITY const* edge : first) {
    for (VERTEX const* corner : vertices_of(edge)) {
      if (!would_change(corner)) continue;
      corners_may_change::note_refused();
      bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, corner->position());
    }
  }
}

}  // namespace qel
