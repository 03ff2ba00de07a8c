// The blends of a body are parted into a mix group, which is made first, and a base group, which is then carried over
// the new faces and made with all the rest. The groups are marks on the edges, so that they follow every split.
#include "blnd/blend_api/mixed_convexity.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iterator>
#include <limits>
#include <optional>
#include <string_view>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/graph_queries.hpp"
#include "blnd/blend_api/mixed_continuation.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/awaited_stops.hpp"
#include "blnd/blend_api/src/beginning_blends.hpp"
#include "blnd/blend_api/src/chamfer_room.hpp"
#include "blnd/blend_api/src/fixing_in_turn.hpp"
#include "blnd/blend_api/src/halved_blends.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/rounded_flats.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/slanting_ends.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/annotation.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr std::string_view to_be_made = "BLENDENT";
constexpr std::string_view mix_group = "BLENDENT_MIX";
constexpr std::string_view base_group = "BLENDENT_BASE";
constexpr std::string_view was_convex = "BLENDENT_CONVEX";
constexpr std::string_view was_concave = "BLENDENT_CONCAVE";
constexpr std::string_view to_stay_sharp = "BLENDENT_NOT";
constexpr std::string_view carried_over = "BLENDENT_OVER";

bool has_mark(ENTITY const* entity, std::string_view name) { return find_named_attrib(entity, name) != nullptr; }

void mix_blend_init_attribs(ENTITY_LIST const& owners) {
  for (ENTITY* owner : owners) {
    for (EDGE* edge : edges_of(owner)) {
      for (std::string_view name :
           {mix_group, base_group, to_be_made, was_convex, was_concave, to_stay_sharp, carried_over})
        remove_generic_named_attribute(edge, name);
    }
  }
}

// Refuses to put an edge into both groups.
bool mix_blend_add_mark(ENTITY* entity, std::string_view name) {
  if (!is_a<EDGE>(entity)) return true;
  if (name != to_be_made && has_mark(entity, name == mix_group ? base_group : mix_group)) return false;
  add_generic_named_attribute(entity, name);
  return true;
}

bool mix_blend_add_mark(ENTITY_LIST const& entities, std::string_view name) {
  for (ENTITY* entity : entities) {
    if (!mix_blend_add_mark(entity, name)) return false;
  }
  return true;
}

void find_named_attribute_from_edges(ENTITY const* owner, std::string_view name, ENTITY_LIST& found) {
  for (EDGE* edge : edges_of(owner)) {
    if (has_mark(edge, name)) found.add(edge);
  }
}

ENTITY_LIST marked_edges(ENTITY const* owner, std::string_view name) {
  ENTITY_LIST found;
  find_named_attribute_from_edges(owner, name, found);
  return found;
}

bool is_convex(EDGE const* edge) { return blend_edge_convexity(edge) == convex_edge_class; }
bool is_sharp(edge_convexity_class kind) { return kind == convex_edge_class || kind == concave_edge_class; }

// What is to be annotated at the end. It records nothing while annotations are off.
class corner_log {
 public:
  explicit corner_log(ENTITY_LIST const& edges) : wanted_(annotations.on()) {
    if (!wanted_) return;
    for (ENTITY* edge : edges) requested_.push_back(tag(edge));
  }

  void add_corner(VERTEX* vertex) {
    if (wanted_) corners_.push_back({.vertex_tag = tag(vertex), .position = vertex->position()});
  }

  void add_edge(EDGE* edge, bool mix) {
    if (wanted_) (mix ? corners_.back().mix_edge : corners_.back().base_edge) = tag(edge);
  }

  void annotate(ENTITY const* body) const {
    if (wanted_) annotate_mixed_convexity_vertices(body, corners_, requested_);
  }

  // After a failure the roll-back does this.
  void lose_tags() const {
    for (ATTRIB_TAG* made : tags_) made->lose();
  }

 private:
  ATTRIB_TAG* tag(ENTITY* entity) { return tags_.emplace_back(copy_ATTRIB_TAG(entity, entity)); }

  bool wanted_;
  std::vector<QELmixed_convexity_anno> corners_;
  std::vector<ATTRIB_TAG*> requested_;
  std::vector<ATTRIB_TAG*> tags_;
};

// Whether the side below a rim is in line with the wall above a foot that goes on into it.
bool lie_below_one_wall(EDGE const* foot, EDGE const* rim, VERTEX const* vertex) {
  auto const normal_of_own = [&](EDGE const* edge, EDGE const* other) -> std::optional<QELunit_vector> {
    for (FACE* face : faces_of(edge)) {
      if (!other->coedge(face)) return sg_get_face_normal(face, vertex->position());
    }
    return std::nullopt;
  };
  std::optional<QELunit_vector> const wall = normal_of_own(foot, rim), side = normal_of_own(rim, foot);
  return wall && side && biparallel(*wall, *side);
}

// An outline that only touches the one to be blended there has its own turn.
std::vector<EDGE*> edges_to_survey(VERTEX const* vertex) {
  std::vector<EDGE*> const around = edges_around(vertex);
  auto const is_asked = [](EDGE const* edge) { return has_mark(edge, to_be_made); };
  auto const asked = std::ranges::find_if(around, is_asked);
  if (asked == around.end()) return around;
  std::vector<EDGE*> const outline = edges_of_touching_outline(vertex, *asked);
  return std::ranges::count_if(outline, is_asked) == std::ranges::count_if(around, is_asked) ? outline : around;
}

// Rounds go first if the sharp edges that remain are of their convexity; chamfers if they are of the other, unless the
// room on their edges decides. An edge that only goes on from the foot of something has no say in that.
struct vertex_survey {
  explicit vertex_survey(VERTEX const* vertex) {
    std::vector<EDGE*> const around = edges_to_survey(vertex);
    auto const goes_on_from_foot = [&](EDGE* edge) {
      return edges_that_go_on_from_a_foot_do_not_count() && is_convex(edge) &&
             std::ranges::any_of(around, [&](EDGE* other) {
               return find<ATTRIB_BLEND>(other) && becomes_a_foot(other, vertex, edge) &&
                      !lie_below_one_wall(other, edge, vertex);
             });
    };
    for (EDGE* edge : around) {
      ATTRIB_BLEND const* const blend = find<ATTRIB_BLEND>(edge);
      if (blend) blended.push_back(edge);
      if (blend && !is_chamfer(blend)) continue;

      edge_convexity_class const kind = blend_edge_convexity(edge);
      if (kind == smooth_edge_class) tangent.push_back(edge);
      if (is_sharp(kind) && (blend || !goes_on_from_foot(edge)))
        convex_lead += (kind == convex_edge_class) == !blend ? 1 : -1;
    }
  }

  std::vector<EDGE*> blended;
  std::vector<EDGE*> tangent;
  int convex_lead = 0;
};

// The first sharp edge met turning one way from the coedge about its start, or where the walk ends.
std::pair<EDGE*, edge_convexity_class> sharp_edge_beside(COEDGE* leaving, bool anticlockwise) {
  COEDGE* const home = anticlockwise ? leaving->partner() : leaving;
  COEDGE* from = anticlockwise ? leaving : leaving->partner();
  edge_convexity_class kind = other_edge_class;
  for (std::size_t left = 2 * edges_around(leaving->start()).size(); from && left > 0; --left) {
    COEDGE* const reached = anticlockwise ? from->previous() : from->next();
    if (reached == home) break;
    kind = blend_edge_convexity(reached->edge());
    if (is_sharp(kind) || !reached->partner()) return {reached->edge(), kind};
    from = reached->partner();
  }
  return {leaving->edge(), kind};
}

// Two like blends with only tangent edges between them run on into each other, and so are left for last.
bool convex_first_by_tangents(VERTEX const* vertex, vertex_survey const& survey) {
  auto const blended = [&](EDGE const* edge) { return std::ranges::count(survey.blended, edge) > 0; };
  for (EDGE const* edge : survey.tangent) {
    COEDGE* const leaving = coedge_leaving(edge, vertex);
    if (!leaving) continue;
    auto const [first, first_kind] = sharp_edge_beside(leaving, true);
    auto const [second, second_kind] = sharp_edge_beside(leaving, false);
    if (first_kind == second_kind && first_kind != other_edge_class && blended(first) && blended(second)) {
      return first_kind != convex_edge_class;
    }
  }
  return true;
}

// Where all edges of a corner are rounded, the one that has no other of its kind goes first. The others then roll on
// over its round, as the patch there would.
std::optional<bool> convex_is_alone(VERTEX const* vertex, vertex_survey const& survey) {
  auto const convex = static_cast<std::size_t>(std::ranges::count_if(survey.blended, is_convex));
  if (!all_corners_parted::any() || survey.blended.size() != edges_around(vertex).size()) return std::nullopt;
  if (convex != 1 && convex + 1 != survey.blended.size()) return std::nullopt;
  return convex == 1;
}

// Whether two rounds of different convexity meet at such a sharp corner that one is cut off askew by the far wall of
// the other. The edge in which it ends then bends more tightly than an equal ball that would roll on along it.
bool is_too_sharp_to_roll_on(VERTEX const* corner) {
  constexpr double least_sine = 0.5;
  auto const normal_of = [&](FACE const* face) { return sg_get_face_normal(face, corner->position()); };
  auto const is_cut_off_askew = [&](EDGE const* edge, EDGE const* other) {
    std::vector<FACE*> const walls = faces_of(other);
    return is_convex(edge) != is_convex(other) && walls.size() == 2 &&
           dot(normal_of(walls[0]), normal_of(walls[1])) < 0.0 && std::ranges::any_of(walls, [&](FACE const* wall) {
             return !edge->coedge(wall) && std::fabs(dot(edge_dir_at(edge, corner), normal_of(wall))) < least_sine;
           });
  };
  std::vector<EDGE*> const meeting = vertex_survey(corner).blended;
  return std::ranges::all_of(meeting, [](EDGE const* edge) { return find<ATTRIB_CONST_ROUND>(edge) != nullptr; }) &&
         std::ranges::any_of(meeting, [&](EDGE const* edge) {
           return std::ranges::any_of(meeting, [&](EDGE const* other) { return is_cut_off_askew(edge, other); });
         });
}

// Whether the first blend there would run on along the foot of something if the later one is to come.
bool comes_to_a_foot(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE* edge) {
    return std::ranges::any_of(edges_around(corner), [&](EDGE* next) { return becomes_a_foot(edge, corner, next); });
  });
}

// Whether a blend has faded out to nothing there. If it is made first, no edge is left in which the other could go on.
bool has_faded_out(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE const* edge) {
    ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(edge);
    return blend && blend->blend_size(edge->start() == corner) < QELresabs;
  });
}

bool is_reversed(VERTEX const* corner, vertex_survey const& survey) {
  if (!other_convexity_first::any()) return false;
  return !other_corners_as_usual::any() || is_too_sharp_to_roll_on(corner) || comes_to_a_foot(corner, survey) ||
         has_faded_out(corner, survey);
}

// The lead at all corners of a network where both convexities are blended.
int convex_lead_in(ENTITY_LIST const& network) {
  ENTITY_LIST corners;
  edges_mix_blends(network, corners);
  int lead = 0;
  for (VERTEX const* corner : corners.array<VERTEX>()) lead += vertex_survey(corner).convex_lead;
  return lead;
}

// Whether the edge of a chamfer or slope goes on in line as the foot of something, and both are blended. The blend of
// the first would run on below the foot, and take that away.
bool goes_on_as_blended_foot(VERTEX const* corner, vertex_survey const& survey) {
  return std::ranges::any_of(survey.blended, [&](EDGE* edge) {
    return is_convex(edge) && std::ranges::any_of(survey.blended, [&](EDGE* next) {
             return becomes_a_foot(edge, corner, next) && !lie_below_one_wall(next, edge, corner);
           });
  });
}

bool convex_goes_first(VERTEX const* vertex, vertex_survey const& survey) {
  if (std::optional<bool> const alone = convex_is_alone(vertex, survey)) return *alone;
  bool convex_first = tangents_decide_between_equal_convexities() && survey.convex_lead == 0
                          ? convex_first_by_tangents(vertex, survey)
                          : survey.convex_lead >= 0;
  if (edges_that_go_on_from_a_foot_do_not_count() && goes_on_as_blended_foot(vertex, survey)) convex_first = false;
  auto const has_chamfer = [](EDGE const* edge) { return is_chamfer(find<ATTRIB_BLEND>(edge)); };
  if (chamfers_go_in_the_roomier_order() && std::ranges::all_of(survey.blended, has_chamfer)) {
    // The whole network is asked, so that each of its corners has the same answer.
    ENTITY_LIST network;
    find_blend_graph(survey.blended.front(), network);
    double const if_first = room_for_chamfers(network, true), if_last = room_for_chamfers(network, false);
    convex_first = std::fabs(if_first - if_last) > QELresfit ? if_first > if_last : convex_lead_in(network) >= 0;
  }
  return convex_first != is_reversed(vertex, survey);
}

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

bool have_common(ENTITY_LIST const& a, ENTITY_LIST const& b) {
  return std::ranges::any_of(a, [&](ENTITY const* each) { return b.contains(each); });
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

// False when a network would belong to both groups.
template <typename NETWORK_OF>
bool group_networks_at(VERTEX* vertex, NETWORK_OF const& network, corner_log& log) {
  log.add_corner(vertex);
  vertex_survey const survey(vertex);
  std::vector<ENTITY_LIST> networks;
  for (EDGE* edge : survey.blended) networks.push_back(network(edge));

  bool const convex_first = convex_goes_first(vertex, survey, networks);
  for (std::size_t i = 0; i < networks.size(); ++i) {
    bool const mix = is_convex(survey.blended[i]) == convex_first;
    if (!mix_blend_add_mark(networks[i], mix ? mix_group : base_group)) return false;
    log.add_edge(survey.blended[i], mix);
  }
  return true;
}

// Beside a flat, two blends may go on below the one at its foot, and be one.
bool are_made_as_one_below_fillet(ENTITY_LIST const& group,
                                  std::function<void(BODY const*, ENTITY_LIST const&)> const& fix) {
  auto* const body = entity_cast<BODY>(get_owner(group.first()));
  return body && record_run([&] { blend_edges_below_fillet(body, group, fix); }).result.ok();
}

// Whether the blend touches both faces beside the edge, and a ball neither of them at its far end.
bool has_room_on_its_faces(EDGE const* edge) {
  bool const may_end_with_face = is_chamfer(find<ATTRIB_BLEND>(edge));
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
           point_face_containment const place = point_in_face((*contacts)[side], side_coedge(edge, side)->face());
           return place == point_inside_face || (may_end_with_face && place != point_outside_face);
         });
}

// Blends that run into each other may have no place in one sheet, but on copies they meet in a ridge.
bool are_crossing_blends(ENTITY_LIST const& group) {
  auto const has_room = [](ENTITY* entity) {
    bool const suits = find<ATTRIB_CONST_ROUND>(entity) || find<ATTRIB_CONST_CHAMFER>(entity);
    EDGE const* const edge = suits ? entity_cast<EDGE>(entity) : nullptr;
    return edge && (has_mark(edge, carried_over) || has_room_on_its_faces(edge));
  };
  return std::ranges::all_of(group, has_room) && (has_crossing_parts(group) || meet_in_plain_mitres(group));
}

// Whether two are carried over one blend of the first group, and come near to each other there, though the ball of one
// at least has room beside its own edge.
bool come_near_on_first_blend(ENTITY_LIST const& group) {
  std::vector<EDGE*> own, tails;
  for (ENTITY* entity : group) {
    if (is_EDGE(entity) && find_ffblend_attrib(entity))
      (has_mark(entity, carried_over) ? tails : own).push_back(static_cast<EDGE*>(entity));
  }
  auto const region_of = [](EDGE* edge) {
    return enlarge_box(get_edge_box(edge), find_ffblend_attrib(edge)->blend_size(/*at_start=*/true));
  };
  auto const are_near = [&](EDGE* one, EDGE* other) {
    return std::ranges::any_of(faces_of(one), [&](FACE const* face) { return other->coedge(face) != nullptr; }) &&
           (region_of(one) && region_of(other));
  };
  return std::ranges::any_of(own, has_room_on_its_faces) && std::ranges::any_of(tails, [&](EDGE* one) {
           return std::ranges::any_of(tails, [&](EDGE* other) { return one != other && are_near(one, other); });
         });
}

// Whether two blends meet at a corner of a small face, as between three chamfers, and touch it nowhere both at once.
// The first would leave the second nothing of it, whose ball would then rest on what is beyond.
bool cross_beyond_the_face_between(ENTITY_LIST const& group) {
  auto const line_on = [](FACE const* face, EDGE const* edge) -> std::optional<straight> {
    double const middle = edge->curve_range().mid_pt();
    auto const contacts = is_linear_edge(edge) ? contacts_of_blend(edge, middle) : std::nullopt;
    if (!contacts) return std::nullopt;
    return straight((*contacts)[side_coedge(edge, left_side)->face() == face ? left_side : right_side],
                    edge_mid_dir(edge));
  };
  // Round a corner that stands out into the face they would meet past the corner.
  auto const touch_nowhere = [&](FACE const* face, VERTEX const* corner, EDGE const* one, EDGE const* other) {
    std::optional<straight> const first = line_on(face, one), second = line_on(face, other);
    if (!is_PLANE(face->geometry()) || !first || !second) return false;
    QELvector const square = cross(first->direction, second->direction);
    if (square.len() < QELresnor) return false;
    double const way =
        dot(cross(second->root_point - first->root_point, second->direction), square) / dot(square, square);
    QELposition const meeting = first->root_point + way * first->direction;
    QELvector const inwards = edge_mid_pos(one) - corner->position();
    return dot(meeting - corner->position(), inwards) > 0.0 && point_in_face(meeting, face) != point_inside_face;
  };
  return std::ranges::any_of(group, [&](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(vertices_of(edge), [&](VERTEX const* corner) {
             return std::ranges::any_of(edges_around(corner), [&](EDGE const* next) {
               return next != edge && group.contains(next) &&
                      std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
                        return next->coedge(face) && touch_nowhere(face, corner, edge, next);
                      });
             });
           });
  });
}

bool is_beside_new_face(ENTITY const* entity) {
  return is_EDGE(entity) && std::ranges::any_of(faces_of(entity), [](FACE const* face) {
           return face->serial_number() >= first_serial_of_request;
         });
}

// Where its blends fail together, a group is made in parts. Those of the last group may cross, where the first has left
// no face between them.
void fix_with_parts(ENTITY_LIST const& group, int& stage, BODY* body_for_copies = nullptr) {
  retry_allowance const allowance;
  auto const fix = [&](ENTITY_LIST const& blended) { fix_blends(blended, stage); };
  run_record const together = record_run([&] { fix(group); });
  if (together.result.ok()) return;
  bool const has_no_sheet = !qelorvo_boolean_errmod.owns(together.code());
  auto const fix_part = [&](BODY const*, ENTITY_LIST const& part) { fix(part); };
  auto const divide_part = [&](BODY const*, ENTITY_LIST const& part) { fix_with_parts(part, stage); };
  // Of fillets that only touch, the first would move the wall at which the second ends. So would it where they cross
  // only beside the end of the face between them, which the first group has rounded.
  bool const have_met = together.code() == BL_MITRE_AWRY || together.code() == BL_BLEND_FACES_INTSECT ||
                        ((together.code() == BL_UNFIN_SHEET || (!has_no_sheet && !has_crossing_parts(group))) &&
                         come_near_on_first_blend(group));
  if (body_for_copies && have_met && allowance.left() && has_separate_parts(group) &&
      record_run([&] { fix_parts_on_copies(body_for_copies, group, divide_part); }).result.ok())
    return;
  if (allowance.left() && are_made_as_one_below_fillet(group, fix_part)) return;
  // Beside those of the other group, or older ones, one blend may need a way to make its sheet that does not suit the
  // others. Or two of them cross where they end, past the corners of a face that lies between them, as a chamfer's
  // does.
  if (allowance.left() && has_separate_parts(group) && !has_crossing_parts(group) &&
      fix_parts_in_turn(group, allowance, fix).result.ok())
    return;
  // A wall that the first group has made lower may leave two rounds no mitre, which on copies still meet in a ridge.
  // Where it is only just too low, the mitre has an open end. Where they touch across it, they may find no cap. Those
  // that stay together there may have to be made in parts. And those of an outline may cross on a land that is too
  // narrow for both.
  bool const is_open_mitre = together.code() == BL_UNFIN_SHEET && together.faces_outgrown && !together.edge_followed &&
                             std::ranges::any_of(group, is_beside_new_face) && !cross_side_by_side(group);
  bool const may_lack_mitres = together.code() == BL_MITRE_AWRY || together.code() == BL_CAP_COMPLEX ||
                               together.code() == TVX_CAP_COMPLEX || together.code() == BL_BLEND_FACES_INTSECT ||
                               together.code() == BOOL_INCONSISTENT_RELATIONS || is_open_mitre;
  auto const make_apart = [&] {
    run_record const made = record_run([&] { blend_stretches_apart(body_for_copies, group, divide_part); });
    check_outcome(made.result);
    // A hole beside the edge may have kept one of them from going on to its end.
    if (is_open_mitre && made.made_in_parts) bl_sys_error(BL_UNFIN_SHEET);
  };
  if (body_for_copies && may_lack_mitres && allowance.left() && is_solid_body(body_for_copies) &&
      meet_in_plain_mitres(group, /*or_in_patches=*/true) && record_run(make_apart).result.ok())
    return;
  // They may also have left a wall so low that the ball no longer rests on it where two of these meet, or both balls
  // roll on over the same new edge there, and the Boolean finds them in each other's way. And a blend that goes on
  // round the end of an older one may need a ball of its own.
  auto const is_round = [](ENTITY const* entity) { return find<ATTRIB_CONST_ROUND>(entity) != nullptr; };
  bool const may_be_divided = can_be_divided_at_mitres(group, together) || has_chain_for_one_ball(group, together) ||
                              (!has_no_sheet && meet_in_pairs(group) && std::ranges::all_of(group, is_round));
  auto const is_chamfer = [](ENTITY const* entity) { return find<ATTRIB_CONST_CHAMFER>(entity) != nullptr; };
  bool const have_ridge = (has_no_sheet || std::ranges::all_of(group, is_chamfer)) && are_crossing_blends(group);
  if (!allowance.left() || !(may_be_divided || have_ridge)) check_outcome(together.result);
  if (may_be_divided && body_for_copies && is_solid_body(body_for_copies) && std::ranges::all_of(group, is_round) &&
      cross_beyond_the_face_between(group)) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    if (record_run([&] { blend_sequences_apart(body_for_copies, group, fix_part); }).result.ok()) return;
    retry_allowance::give_back_since(before);
  }
  // On what the first of two equals has left of the face between them, the ball of the other may find another place.
  bool const are_equals = convexities_keep_their_order() && body_for_copies && is_solid_body(body_for_copies) &&
                          have_one_size(group) && cross_side_by_side(group) && are_crossing_blends(group);
  if (are_equals && record_run([&] { blend_stretches_apart(body_for_copies, group, fix_part); }).result.ok()) return;
  run_record const in_turn = may_be_divided ? fix_sequences_in_turn(group, allowance, fix) : together;
  if (in_turn.result.ok()) return;
  // The first fillet in a slot may leave the other no place. On copies both would have one, unlike narrower ones, which
  // are made in turn.
  bool const have_place = in_turn.code() != BL_BLEND_TOO_BIG;
  bool const may_cross = have_place && body_for_copies && is_solid_body(body_for_copies) &&
                         (have_ridge || (!has_no_sheet && (!are_all_in_touch(group) || meet_in_plain_mitres(group))));
  if (!may_cross || !allowance.left()) check_outcome(in_turn.result);
  run_record const in_ridges = record_run([&] { blend_stretches_apart(body_for_copies, group, fix_part); });
  if (!in_ridges.result.ok()) check_outcome(in_turn.result);
}

// Blends that would cross are made in turn, and meet what the others have left, as in a request for each.
void fix_first_group(ENTITY_LIST const& group, int& stage) {
  auto const fix = [&](ENTITY_LIST const& blended) { fix_blends(blended, stage); };
  if (!crossing_networks_are_made_in_turn()) return fix(group);
  if (!has_crossing_parts(group)) return fix_with_parts(group, stage, entity_cast<BODY>(get_owner(group.first())));
  if (are_made_as_one_below_fillet(group, [&](BODY const*, ENTITY_LIST const& part) { fix(part); })) return;
  check_outcome(fix_parts_in_turn(group, retry_allowance(), fix).result);
}

// Answers the edges of the new faces. The second half of a round becomes a part of the first one's face.
ENTITY_LIST make_mix_group(ENTITY const* body, ENTITY_LIST const& group, int& stage,
                           ENTITY_LIST const& first_halves = {}) {
  ENTITY_LIST old_faces(faces_of(body));
  ENTITY_LIST const old_edges(edges_of(body));
  for (ENTITY const* face : first_halves) old_faces.remove(face);
  fix_first_group(group, stage);

  ENTITY_LIST new_edges;
  for (FACE* face : faces_of(body)) {
    if (!old_faces.contains(face)) get_edges(face, new_edges);
  }
  // A cap at a vertex blend hands the blends that wait there on to its own edge, which must then be made with them.
  for (ENTITY* edge : new_edges) {
    if (!old_edges.contains(edge) && find<ATTRIB_BLEND>(edge)) mix_blend_add_mark(edge, to_be_made);
  }
  return new_edges;
}

// Whether the faces beside the edge meet at less than 30 degrees. Another order of the convexities then rounds all of
// it.
bool parts_sharp_corner(EDGE const* edge, VERTEX const* end) {
  constexpr double cosine = 0.866;
  std::vector<FACE*> const walls = faces_of(edge);
  return walls.size() == 2 &&
         dot(sg_get_face_normal(walls[0], end->position()), sg_get_face_normal(walls[1], end->position())) < -cosine;
}

// A round that is carried over the end of an earlier blend comes to nothing if its ball gets stuck there, in the cusp
// between a fillet and a curved wall. It then ends square before that. A fillet would leave a notch there. False
// where no round does so.
bool end_before_earlier_blends(ENTITY const* body, ENTITY_LIST& edges) {
  bool any = false;
  for (EDGE* tail : marked_edges(body, carried_over).array<EDGE>()) {
    std::vector<std::pair<EDGE*, VERTEX*>> before;
    for (VERTEX* vertex : vertices_of(tail)) {
      for (EDGE* edge : edges_around(vertex)) {
        if (edge != tail && edges.contains(edge)) before.emplace_back(edge, vertex);
      }
    }
    ATTRIB_FFBLEND* const blend = before.size() == 1 ? find_ffblend_attrib(before.front().first) : nullptr;
    if (!blend) continue;
    auto const& [edge, vertex] = before.front();
    // Blends at both ends may leave nothing of the edge between them.
    bool const has_room = edge->length() > blend->blend_size(/*at_start=*/true);
    bool const has_cusp =
        std::ranges::any_of(faces_of(edge), [](FACE const* face) { return !is_PLANE(face->geometry()); });
    if (!is_convex(edge) || !has_room || !has_cusp || has_mark(edge, carried_over) || parts_sharp_corner(edge, vertex))
      continue;
    end_square(*blend, vertex == edge->start() ? at_start : at_end);
    lose_attribs<ATTRIB_BLEND>(tail);
    edges.remove(tail);
    any = true;
  }
  return any;
}

// The wall to whose end a blend comes before it has come to that of its edge, as where the first blend has taken the
// lower corner of the wall.
std::optional<blend_side> side_with_end_of_wall(EDGE const* edge, VERTEX const* vertex, EDGE const* next) {
  auto const contacts = contacts_of_blend(edge, edge->curve_range().interpolate(vertex == edge->start() ? 0.0 : 1.0));
  for (blend_side const side : {left_side, right_side}) {
    FACE const* const wall = side_coedge(edge, side)->face();
    if (contacts && is_PLANE(wall->geometry()) && !next->coedge(wall) &&
        point_in_face((*contacts)[side], wall) == point_outside_face)
      return side;
  }
  return std::nullopt;
}

bool touches_wall(EDGE const* edge, blend_side side) {
  return std::ranges::any_of(std::array{0.0, 0.25, 0.5, 0.75, 1.0}, [&](double way) {
    auto const contacts = contacts_of_blend(edge, edge->curve_range().interpolate(way));
    return contacts && point_in_face((*contacts)[side], side_coedge(edge, side)->face()) != point_outside_face;
  });
}

// The blends that end there, with all that are joined to them. The others go on from the end of the wall, where the two
// have no common curve. None where the two are joined elsewhere, too, or where a ball touches nothing of the wall.
ENTITY_LIST blends_up_to_ends_of_walls(ENTITY_LIST const& edges) {
  ENTITY_LIST found, ends, beyond;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (has_mark(edge, carried_over)) continue;
    for (VERTEX* vertex : vertices_of(edge)) {
      for (EDGE* next : edges_around(vertex)) {
        if (next == edge || !has_mark(next, carried_over)) continue;
        std::optional<blend_side> const side = side_with_end_of_wall(edge, vertex, next);
        if (!side) continue;
        if (!touches_wall(edge, *side)) return {};
        found.add(edge);
        ends.add(vertex);
        beyond.add(next);
      }
    }
  }
  for (ENTITY const* member : found) {
    for (VERTEX* vertex : vertices_of(member)) {
      if (ends.contains(vertex)) continue;
      for (EDGE* next : edges_around(vertex)) {
        if (edges.contains(next)) found.add(next);
      }
    }
  }
  return have_common(found, beyond) ? ENTITY_LIST() : found;
}

// Whether the edge turns round the ball at least as tightly as that is round.
bool turns_round_ball(EDGE const* edge, double radius) {
  QELvector inwards;
  for (COEDGE const* coedge : coedges_of(edge)) inwards += (is_convex(edge) ? -1.0 : 1.0) * coedge_start_norm(coedge);
  QELvector const bend = edge_start_curv(edge);
  return dot(bend, inwards) > 0.0 && bend.len() * radius > 1.0 - QELresfit;
}

// A ball that just fills the rounded corner at which its edge ends stands still there, and may find no end. Without the
// corner's edge the round runs on over that by itself. False where none does so.
bool leave_out_last_corners(ENTITY_LIST& edges) {
  bool any = false;
  for (ENTITY* entity : ENTITY_LIST(edges)) {
    EDGE* const tail = entity_cast<EDGE>(entity);  // A vertex may be marked, too.
    ATTRIB_CONST_ROUND const* const round = tail ? find<ATTRIB_CONST_ROUND>(tail) : nullptr;
    if (!round) continue;
    auto const is_listed = [&](EDGE const* edge) { return edge != tail && edges.contains(edge); };
    bool const is_last = std::ranges::count_if(vertices_of(tail), [&](VERTEX const* vertex) {
                           return std::ranges::any_of(edges_around(vertex), is_listed);
                         }) == 1;
    if (!is_last || !turns_round_ball(tail, round->radius())) continue;
    lose_attribs<ATTRIB_BLEND>(tail);
    edges.remove(tail);
    any = true;
  }
  return any;
}

void make_the_rest(ENTITY* body, ENTITY_LIST edges, int& stage) {
  find_named_attribute_from_edges(body, to_be_made, edges);
  mark_blend_vertices(edges, edges);
  if (edges.empty()) return;
  auto const fix_all_of = [&](ENTITY_LIST& rest) {
    convexities_keep_their_order() ? fix_with_parts(rest, stage, entity_cast<BODY>(body)) : fix_blends(rest, stage);
  };
  auto const fix = [&] { fix_all_of(edges); };
  // Where a fillet has come first, the edge of a round that ends at it runs on round the end of that.
  if (other_convexity_first::any() && blends_may_stop_before_other_faces() && may_end_square(edges)) {
    if (record_run(fix).result.ok()) return;
    end_square(edges);
  }
  if (!blends_may_stop_before_other_faces()) return fix();
  run_record const made = record_run(fix);
  if (made.result.ok()) return;
  auto const can_be_made = [&](auto change) {
    ENTITY_LIST rest = edges;
    auto const fix_changed = [&] {
      if (!change(rest)) check_outcome(made.result);
      fix_all_of(rest);
    };
    return record_run(fix_changed).result.ok();
  };
  if (can_be_made([&](ENTITY_LIST& rest) { return end_before_earlier_blends(body, rest); })) return;
  if (can_be_made(leave_out_last_corners)) return;
  check_outcome(made.result);
}

// Whether the ball of a fillet has no room on one of its faces, as that goes over into another fillet.
bool ends_in_earlier_fillet(BODY const* body, ENTITY const* entity) {
  EDGE const* const edge = entity_cast<EDGE>(entity);
  if (!edge || has_mark(edge, carried_over)) return false;
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           return point_in_body((*contacts)[side], body) == point_inside;
         });
}

// Blends that have no common curve at the end of a wall may fail together. The end of the first then closes the others.
// And the ball of a fillet that is to go on round the end of one of the first blends may leave the floor there too
// soon.
void make_the_rest_past_walls(ENTITY* body, int& stage) {
  retry_allowance const allowance;
  run_record const together = record_run([&] { make_the_rest(body, {}, stage); });
  if (together.result.ok()) return;
  ENTITY_LIST first = allowance.left() ? blends_up_to_ends_of_walls(marked_edges(body, to_be_made)) : ENTITY_LIST();
  auto const make_in_turn = [&] {
    mark_blend_vertices(first, first);
    fix_blends(first, stage);
    make_the_rest(body, {}, stage);
  };
  if (!first.empty() && record_run(make_in_turn).result.ok()) return;
  auto const fix = [&](BODY const*, ENTITY_LIST edges) {
    mark_blend_vertices(edges, edges);
    fix_blends(edges, stage);
  };
  auto const carry_floors_on = [&] {
    auto* const solid = static_cast<BODY*>(body);
    ENTITY_LIST const rest = marked_edges(solid, to_be_made);
    // An earlier fillet along the floor would not go on with that.
    if (std::ranges::any_of(rest, [&](ENTITY const* each) { return ends_in_earlier_fillet(solid, each); }))
      bl_sys_error(BL_UNFIN_SHEET);
    blend_past_ends_of_floors(solid, rest, fix);
  };
  bool const may_reshape = convexities_keep_their_order() && is_BODY(body) && allowance.left();
  if (!may_reshape || !record_run(carry_floors_on).result.ok()) check_outcome(together.result);
}

// Where edges of only one convexity are left out at a corner, the usual order of the two groups keeps the later blends
// from running on along them, but not the order for sharp corners. Where there are some of both, the first blends
// always join one to an edge of the base group.
void mark_edges_left_out(ENTITY_LIST const& corners) {
  bool const is_unusual =
      other_convexity_first::any() && std::ranges::any_of(corners.array<VERTEX>(), is_too_sharp_to_roll_on);
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    std::vector<EDGE*> left_out;
    for (EDGE* edge : edges_around(corner)) {
      if (!blended(edge) && is_sharp(blend_edge_convexity(edge))) left_out.push_back(edge);
    }
    auto const convex = std::ranges::count_if(left_out, is_convex);
    if (!is_unusual && (convex == 0 || convex == std::ssize(left_out))) continue;
    for (EDGE* edge : left_out) add_generic_named_attribute(edge, to_stay_sharp);
  }
}

// What keeps later rounds from going on over the first ones, where they were parted within their networks.
struct network_partings {
  ENTITY_LIST older_curves;  // of all edges before the first rounds
  bool any = false;
  // Of unlisted edges that one of the first rounds has just used up.
  std::vector<QELposition> ends_used_up{};

  bool end_at(EDGE const* edge) const {
    return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
      return std::ranges::any_of(ends_used_up,
                                 [&](QELposition const& end) { return same_point(end, vertex->position()); });
    });
  }
};

// Where the first rounds have led a chain on to an edge that was there before, and that nobody listed, such as the foot
// of a post beside a pocket's corner, the round ends before that. Other orders of the convexities do not do then.
void drop_older_tails(ENTITY_LIST& chain, ENTITY_LIST const& older_curves) {
  if (!chains_end_before_older_unlisted_edges() || other_convexity_first::any() || networks_kept_whole::any() ||
      all_corners_parted::any())
    return;
  auto const is_tail = [&](EDGE const* edge) {
    if (blended(edge) || !edge->geometry() || !older_curves.contains(edge->geometry())) return false;
    return std::ranges::count_if(vertices_of(edge), [&](VERTEX const* vertex) {
             return std::ranges::any_of(edges_around(vertex),
                                        [&](EDGE const* next) { return next != edge && chain.contains(next); });
           }) < 2;
  };
  for (bool dropped = true; dropped;) {
    std::vector<EDGE*> const edges = chain.array<EDGE>();
    auto const tail = std::ranges::find_if(edges, is_tail);
    dropped = tail != edges.end();
    if (dropped) chain.remove(*tail);
  }
}

// The part of the edge's smooth chain over which its round is carried. Where an edge that was left out of the request
// went on from a listed one before, the round ends as it would without the first blends. Nor is it carried past a stop.
// Where rounds were parted within their networks, one of the first may be a round that it would have met in a mitre. It
// does not go round the end of that to an edge that nobody listed.
ENTITY_LIST chain_to_carry_over(ENTITY_LIST const& new_edges, EDGE* edge, network_partings const& partings) {
  ENTITY_LIST chain{edge};
  check_outcome(api_smooth_edge_seq(edge, chain));
  auto const* const round = find<ATTRIB_CONST_ROUND>(edge);
  auto const is_left_out = [&](EDGE const* from, EDGE const* next) {
    if (blended(next)) return false;
    if (new_edges.contains(next)) return round && is_too_tight_for_a_ball(next, round->radius());
    return has_mark(from, base_group) || has_mark(next, to_stay_sharp);
  };
  auto const is_stopped = [](VERTEX const* vertex, EDGE const* from, EDGE const* next) {
    return ends_short_of(vertex, from) || ends_short_of(vertex, next);
  };
  ENTITY_LIST part{edge};
  for (ENTITY const* member : part) {
    auto const* const from = static_cast<EDGE const*>(member);
    for (VERTEX* vertex : vertices_of(from)) {
      for (EDGE* next : edges_around(vertex)) {
        if (chain.contains(next) && !is_left_out(from, next) && !is_stopped(vertex, from, next)) part.add(next);
      }
    }
  }
  drop_older_tails(part, partings.older_curves);
  if (!partings.any) return part;

  ENTITY_LIST beyond;
  for (ENTITY* member : part) {
    bool const leads_on = !new_edges.contains(member) || partings.end_at(static_cast<EDGE const*>(member));
    if (leads_on && !blended(member)) beyond.add(member);
  }
  for (ENTITY const* member : beyond) {
    for (VERTEX const* vertex : vertices_of(member)) {
      for (EDGE* next : edges_around(vertex)) {
        if (part.contains(next) && !blended(next)) beyond.add(next);
      }
    }
  }
  for (ENTITY const* member : beyond) part.remove(member);
  return part;
}

// Chains that pass none of the new faces are as they were asked for.
void carry_round_over(ENTITY_LIST const& new_edges, EDGE* edge, network_partings const& partings, ENTITY_LIST& base) {
  ENTITY_LIST const chain = chain_to_carry_over(new_edges, edge, partings);
  auto const is_new = [&](ENTITY const* each) { return new_edges.contains(each); };
  if (chain.iteration_count() > 1 && std::ranges::any_of(chain, is_new)) carry_rounds_along(chain, base);
}

void note_unlisted_blends(ENTITY_LIST blends, ENTITY_LIST const& asked) {
  for (ENTITY const* edge : asked) blends.remove(edge);
  asked_blends::note_carried(blends);
}

// Where the edges ended that are still to be blended. An earlier chamfer that is just as wide as a wall may come to the
// far end of the next edge. The chamfer of that does not go on round it from there.
class old_ends {
 public:
  explicit old_ends(ENTITY_LIST const& edges) {
    for (EDGE const* edge : edges.array<EDGE>()) {
      for (VERTEX const* vertex : vertices_of(edge)) places_.push_back(vertex->position());
    }
    std::ranges::sort(places_, {}, &QELposition::x);
  }

  bool are_left_at(EDGE const* edge) const {
    return std::ranges::any_of(vertices_of(edge), [&](VERTEX const* vertex) {
      QELposition const& place = vertex->position();
      auto const first = std::ranges::lower_bound(places_, place.x() - QELresabs, {}, &QELposition::x);
      auto const last = std::ranges::upper_bound(places_, place.x() + QELresabs, {}, &QELposition::x);
      return std::any_of(first, last, [&](QELposition const& end) { return same_point(end, place); });
    });
  }

 private:
  std::vector<QELposition> places_;
};

void carry_base_group_over(ENTITY const* body, ENTITY_LIST const& new_edges, network_partings const& partings,
                           old_ends const& ends) {
  ENTITY_LIST const asked = marked_edges(body, base_group);
  ENTITY_LIST base = asked;
  for (ENTITY* entity : base) {
    auto* const edge = static_cast<EDGE*>(entity);
    // The end of a fillet may stand on a part of the edge, which is its foot then.
    edge_convexity_class const kind = blend_edge_convexity(edge);
    bool const has_turned = is_sharp(kind) && has_mark(edge, kind == convex_edge_class ? was_concave : was_convex);
    if (!is_sharp(kind) || has_turned) {
      remove_generic_named_attribute(edge, base_group);
      remove_generic_named_attribute(edge, to_be_made);
      base.remove(edge);
      // The first blends have left nothing here to blend.
      if (has_turned || kind == smooth_edge_class) lose_attribs<ATTRIB_BLEND>(edge);
    } else if (!is_chamfer(find<ATTRIB_BLEND>(edge))) {
      carry_round_over(new_edges, edge, partings, base);
    }
  }
  propogate_chamfer_attribute(base, new_edges, base);
  // Beside a cone, a chamfer may have no surface to go on in.
  for (ENTITY* edge : base) {
    auto* const chamfer = find<ATTRIB_CONST_CHAMFER>(edge);
    if (asked.contains(edge) || !chamfer) continue;
    bool const goes_on = !chamfers_go_on_from_cuts() || !ends.are_left_at(static_cast<EDGE const*>(edge));
    if (goes_on && chamfer->is_supported_chamfer()) continue;
    lose_attribs<ATTRIB_BLEND>(edge);
    base.remove(edge);
  }
  // The usual order leaves no sharp edge that the later blends could run on along. Here they would take it with them.
  auto const unasked = [&](ENTITY const* edge) { return !asked.contains(edge) && !new_edges.contains(edge); };
  bool const is_unusual = networks_kept_whole::any() || all_corners_parted::any();
  // An older blend that was cut may have left a short edge between two listed ones.
  auto const lies_between = [&](ENTITY const* entity) {
    auto* const edge = static_cast<EDGE*>(const_cast<ENTITY*>(entity));
    return std::ranges::all_of(std::array{false, true}, [&](bool at_end) {
      EDGE const* const next = find_next_smooth_edge(edge, at_end);
      return next && base.contains(next) && !unasked(next);
    });
  };
  auto const runs_on = [&](ENTITY const* edge) {
    return unasked(edge) && (other_convexity_first::any() || (is_unusual && !lies_between(edge)));
  };
  if (std::ranges::any_of(base, runs_on)) bl_sys_error(BL_UNFIN_SHEET);
  note_unlisted_blends(base, asked);
  for (ENTITY* edge : base) {
    if (!asked.contains(edge)) add_generic_named_attribute(edge, carried_over);
  }
  mix_blend_add_mark(base, to_be_made);
}

struct edge_middle {
  EDGE const* edge;
  QELposition position;
  QELunit_vector direction;
};

std::vector<edge_middle> middles_of(ENTITY_LIST const& edges) {
  std::vector<edge_middle> middles;
  for (EDGE const* edge : edges.array<EDGE>()) middles.push_back({edge, edge_mid_pos(edge), edge_mid_dir(edge)});
  return middles;
}

// What is to be blended, and where it was.
struct awaited_edge {
  explicit awaited_edge(EDGE* edge)
      : pieces(edge),
        blend_stops(edge),
        path(edge->geometry()->equation().make_copy()),
        convexity(blend_edge_convexity(edge)) {
    path->limit(edge->curve_range());
    for (COEDGE const* coedge : coedges_of(edge)) faces.add(coedge->face());
    for (VERTEX const* vertex : vertices_of(edge)) {
      if (stops_short_of(vertex, edge)) stops.push_back(vertex->position());
    }
    ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
    if (round && !has_stop(*round)) radius = round->radius();
  }

  // Whether the corner is there still, between one of the first blends and the other face.
  bool goes_on_along(EDGE const* edge) const {
    return edge->geometry() && !find<ATTRIB_BLEND>(edge) && blend_edge_convexity(edge) == convexity &&
           (leads_on_from(edge->start_pos()) || leads_on_from(edge->end_pos()));
  }

  // Whether it is there in front of the same wall, though one of the first blends has come out just beyond this edge.
  bool has_moved_to(EDGE const* edge) const {
    if (!edge->geometry() || find<ATTRIB_BLEND>(edge) || blend_edge_convexity(edge) != convexity) return false;
    auto const is_own = [&](COEDGE const* coedge) { return coedge->face() && faces.contains(coedge->face()); };
    if (std::ranges::none_of(coedges_of(edge), is_own)) return false;
    QELinterval const range = path->param_range();
    double const t = path->foot_param(edge_mid_pos(edge));
    return t > range.start_pt() + QELresfit && t < range.end_pt() - QELresfit;
  }

  // Whether the other edge goes on from it smoothly.
  bool leads_into(awaited_edge const& next) const {
    return convexity == next.convexity && std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
             QELinterval const range = path->param_range();
             double const t = end == at_start ? range.start_pt() : range.end_pt();
             QELposition const place = path->eval_position(t);
             return next.path->test_point_tol(place) &&
                    biparallel(path->eval_direction(t), next.path->eval_direction(next.path->foot_param(place)),
                               res_near_tangent.value());
           });
  }

  bool leaves_at_an_angle(EDGE const* edge, VERTEX const* vertex) const {
    return leads_on_from(vertex->position()) &&
           !biparallel(edge_dir_at(edge, vertex), path->eval_direction(path->foot_param(vertex->position())),
                       res_near_tangent.value());
  }

  // The edges of the wall at which a blend stops begin there, too.
  bool leads_on_from(QELposition const& place) const {
    return path->test_point_tol(place) &&
           std::ranges::none_of(stops, [&](QELposition const& stop) { return same_point(stop, place); });
  }

  awaited_entity pieces;
  awaited_stops blend_stops;
  std::unique_ptr<curve> path;
  edge_convexity_class convexity;
  ENTITY_LIST faces;
  std::vector<QELposition> stops;
  double radius = 0.0;  // of a plain round
};

// Full rounds on both sides of a plate leave nothing of the upright edge in a corner of its outline. The two edges that
// end the rounds there meet in its middle, and go over into each other, so that the fillet goes round the plate's side.
void hand_on_to_full_rounds(std::vector<awaited_edge> const& awaited, ENTITY_LIST const& new_edges) {
  for (awaited_edge const& each : awaited) {
    if (!full_rounds_leave_fillets_their_edges() || each.radius == 0.0 || !each.pieces.is_used_up()) continue;
    for (EDGE* first : new_edges.array<EDGE>()) {
      if (!each.goes_on_along(first)) continue;
      for (VERTEX* vertex : vertices_of(first)) {
        if (!each.leads_on_from(vertex->position()) || each.leaves_at_an_angle(first, vertex)) continue;
        ENTITY_LIST pair{first};
        for (EDGE* next : edges_around(vertex)) {
          if (next != first && new_edges.contains(next) && each.goes_on_along(next) &&
              !each.leaves_at_an_angle(next, vertex))
            pair.add(next);
        }
        if (pair.iteration_count() != 2) continue;
        set_const_rounds(pair, each.radius / scale_from_space(first));
        mix_blend_add_mark(pair, base_group);
      }
    }
  }
}

std::vector<awaited_edge> edges_awaited_in(ENTITY const* body, std::string_view group) {
  std::vector<awaited_edge> awaited;
  for (EDGE* edge : marked_edges(body, group).array<EDGE>()) awaited.emplace_back(edge);
  return awaited;
}

struct unlisted_edge {
  explicit unlisted_edge(EDGE* edge) : pieces(edge), ends{edge->start_pos(), edge->end_pos()} {}

  awaited_entity pieces;
  std::array<QELposition, 2> ends;
};

std::vector<unlisted_edge> unlisted_edges_beside(ENTITY_LIST const& group) {
  ENTITY_LIST found;
  for (ENTITY const* member : group) {
    for (VERTEX const* vertex : vertices_of(member)) {
      for (EDGE* edge : edges_around(vertex)) {
        if (!blended(edge) && is_sharp(blend_edge_convexity(edge))) found.add(edge);
      }
    }
  }
  std::vector<unlisted_edge> unlisted;
  for (EDGE* edge : found.array<EDGE>()) unlisted.emplace_back(edge);
  return unlisted;
}

void keep_stops_in_place(std::vector<awaited_edge> const& awaited) {
  for (awaited_edge const& each : awaited) {
    ENTITY_LIST const& pieces = each.pieces.pieces();
    if (pieces.iteration_count() == 1) each.blend_stops.keep_on(static_cast<EDGE*>(pieces.first()));
  }
}

bool is_corner_left(awaited_edge const& awaited, ENTITY_LIST const& new_edges) {
  // The foot of a curved wall goes on straight where that had to be extended, to end the blend of the next edge.
  auto const is_of_next_wall = [&](EDGE* edge) {
    return std::ranges::any_of(std::array{false, true}, [&](bool at_end) {
      EDGE const* const before = find_next_smooth_edge(edge, at_end);
      return before && !new_edges.contains(before) && !blended(before) &&
             awaited.leaves_at_an_angle(edge, at_end ? edge->end() : edge->start());
    });
  };
  return awaited.pieces.is_used_up() && std::ranges::any_of(new_edges.array<EDGE>(), [&](EDGE* edge) {
           return awaited.goes_on_along(edge) && !is_of_next_wall(edge);
         });
}

void reject_used_up_edges(std::vector<awaited_edge> const& awaited, ENTITY_LIST const& new_edges) {
  for (awaited_edge const& each : awaited) {
    if (other_convexity_first::any() && each.pieces.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
    // Where a part of its chain is left, that ends there as it does beside a part of this edge.
    bool const ends_a_chain = chains_may_lose_their_end() && each.pieces.is_used_up() &&
                              std::ranges::any_of(awaited, [&](awaited_edge const& other) {
                                return &other != &each && !other.pieces.is_used_up() && each.leads_into(other);
                              });
    if (ends_a_chain) continue;
    bool const has_moved =
        each.pieces.is_used_up() &&
        std::ranges::any_of(new_edges.array<EDGE>(), [&](EDGE const* edge) { return each.has_moved_to(edge); });
    if (used_up_edges_allowed::any() || !(has_moved || is_corner_left(each, new_edges))) continue;
    note_in_record(&run_record::edges_used_up);
    bl_sys_error(BL_UNFIN_SHEET);
  }
}

// One of the first blends may be so wide that it takes the wall of the next with it, whose corner then stays sharp.
void reject_corners_left(std::vector<awaited_edge> const& blended, ENTITY_LIST const& new_edges) {
  auto const is_left = [&](awaited_edge const& each) { return is_corner_left(each, new_edges); };
  if (std::ranges::any_of(blended, is_left)) bl_sys_error(BL_UNFIN_SHEET);
}

// Blends that use an edge up exactly take its mark with it, though their own edges may carry on just as sharp.
void reject_dropped_blends(std::vector<edge_middle> const& put_off, ENTITY_LIST const& new_edges) {
  for (edge_middle const& middle : put_off) {
    if (!middle.edge->is_lost()) continue;
    for (EDGE const* edge : new_edges.array<EDGE>()) {
      if (!edge->geometry() || find<ATTRIB_BLEND>(edge) || !(get_edge_box(edge) >> middle.position)) continue;
      edge_foot const foot = closest_point_on_edge(edge, middle.position);
      if (foot.distance < QELresabs && is_sharp(blend_edge_convexity(edge)) &&
          biparallel(edge_param_dir(edge, foot.param), middle.direction, res_near_tangent.value()))
        bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, middle.position);
    }
  }
}

struct earlier_passes {
  bool parted_within = false;  // rounds within their networks
  ENTITY_LIST first_halves;    // their faces
};

bool fix_body_by_networks(ENTITY* body, ENTITY_LIST const& edges, corner_log& log, int& stage,
                          earlier_passes earlier = {});

// The first blends may have changed the other corners, so that these are looked at anew.
bool fix_remaining_networks(ENTITY* body, corner_log& log, int& stage, earlier_passes const& earlier) {
  ENTITY_LIST const left = marked_edges(body, to_be_made);
  mix_blend_init_attribs({body});
  mix_blend_add_mark(left, to_be_made);
  return fix_body_by_networks(body, left, log, stage, earlier);
}

// False, with no blend made, when they cannot be parted into two groups.
bool fix_body_by_networks(ENTITY* body, ENTITY_LIST const& edges, corner_log& log, int& stage, earlier_passes earlier) {
  ENTITY_LIST corners;
  ENTITY_LIST as_usual = edges;
  if (blends_listed_backwards::any() && convexities_keep_their_order()) as_usual.reverse();
  bool more_to_come = false, within_networks = false;
  halved_blends halves;
  if (edges_mix_blends(as_usual, corners)) {
    ENTITY_LIST const all_corners = corners;
    ENTITY_LIST const* parted = nullptr;
    if (convexities_keep_their_order()) {
      if (!all_corners_parted::any()) parted = &all_corners;
      std::vector<corner_order> const orders = orders_at(corners, parted);
      ENTITY_LIST ahead = edges_to_go_ahead(orders);
      corner_order const all = summary_of(orders);
      auto const is_torn = [](corner_order const& order) { return have_common(order.first, order.later); };
      bool const torn = parted && std::ranges::any_of(orders, is_torn);
      bool const may_halve = !rounds_kept_whole::any();
      bool const is_first_pass = !earlier.parted_within && earlier.first_halves.empty();
      bool const goes_round = ahead.empty() || (torn && may_halve) || (rounds_always_halved::any() && is_first_pass);
      if ((parted || all_corners_parted::any()) && !networks_kept_whole::any() && goes_round &&
          have_common(all.first, all.later)) {
        ENTITY_LIST begun = may_halve ? halves_to_break_circle(corners, halves) : ENTITY_LIST();
        if (!begun.empty()) note_in_record(&run_record::rounds_halved);
        if (begun.empty()) begun = blends_to_break_circle(corners);
        within_networks = !begun.empty();
        if (within_networks) ahead = begun;
      }
      if (torn && within_networks) {
        note_in_record(&run_record::networks_parted);
      } else if (torn) {
        parted = nullptr;
        ahead = edges_to_go_ahead_if_all_are_parted(as_usual, corners);
        if (ahead.empty() && may_halve && !networks_kept_whole::any()) {
          ahead = halves_if_all_are_parted(as_usual, corners, halves);
          within_networks = !ahead.empty();
        }
        if (ahead.empty()) ahead = edges_to_go_ahead(orders_at(corners, parted));
      }
      more_to_come = !ahead.empty();
      mix_blend_add_mark(ahead, mix_group);
    }
    if (more_to_come) {
      for (VERTEX* corner : corners.array<VERTEX>()) {
        if (!is_settled(corner)) corners.remove(corner);
      }
    }
    auto const network = [&](EDGE* edge) { return within_networks ? ENTITY_LIST{edge} : network_of(edge, parted); };
    while (!corners.empty()) {
      VERTEX* const vertex = next_corner(corners);
      if (!group_networks_at(vertex, network, log)) return false;
      corners.remove(vertex);
    }
    for (ENTITY* edge : edges) mix_blend_add_mark(edge, base_group);

    ENTITY_LIST mix = marked_edges(body, mix_group);
    if (mix.empty()) return false;
    reject_changed_corners(mix);
    mark_blend_vertices(mix, mix);
    ENTITY_LIST const later = marked_edges(body, base_group);
    std::vector<edge_middle> const put_off = middles_of(later);
    old_ends const ends(later);
    std::vector<awaited_edge> const made_first = edges_awaited_in(body, mix_group);
    std::vector<awaited_edge> const awaited = edges_awaited_in(body, base_group);
    std::vector<unlisted_edge> const unlisted =
        earlier.parted_within || within_networks ? unlisted_edges_beside(mix) : std::vector<unlisted_edge>();
    mark_edges_left_out(all_corners);
    for (EDGE* edge : marked_edges(body, base_group).array<EDGE>()) {
      add_generic_named_attribute(edge, is_convex(edge) ? was_convex : was_concave);
    }
    ENTITY_LIST older_curves;
    for (EDGE const* edge : edges_of(body)) {
      if (edge->geometry()) older_curves.add(edge->geometry());
    }
    ENTITY_LIST const old_faces = halves.empty() ? ENTITY_LIST() : ENTITY_LIST(faces_of(body));
    ENTITY_LIST const new_edges = make_mix_group(body, mix, stage, earlier.first_halves);
    reject_corners_left(made_first, new_edges);
    if (halves.empty()) {
      earlier.parted_within = earlier.parted_within || within_networks;
    } else {
      halves.go_on();
      for (FACE* face : faces_of(body)) {
        if (!old_faces.contains(face)) earlier.first_halves.add(face);
      }
    }
    network_partings partings{.older_curves = std::move(older_curves), .any = earlier.parted_within};
    for (unlisted_edge const& each : unlisted) {
      if (each.pieces.is_used_up()) std::ranges::copy(each.ends, std::back_inserter(partings.ends_used_up));
    }
    keep_stops_in_place(awaited);
    hand_on_to_full_rounds(awaited, new_edges);
    carry_base_group_over(body, new_edges, partings, ends);
    reject_used_up_edges(awaited, new_edges);
    reject_dropped_blends(put_off, new_edges);
  }
  if (more_to_come && fix_remaining_networks(body, log, stage, earlier)) return true;
  make_the_rest_past_walls(body, stage);
  return true;
}

// Takes the edges of the bodies that it has finished out of the list.
bool mix_blend_fix_graphs(ENTITY_LIST& ents, int& stage) {
  ENTITY_LIST owners;
  std::vector<ENTITY_LIST> edges_by_owner;
  for (ENTITY* entity : ents) {
    int const index = owners.add(get_owner(entity));
    edges_by_owner.resize(owners.count());
    edges_by_owner[index].add(entity_cast<EDGE>(entity));
  }
  mix_blend_init_attribs(owners);
  mix_blend_add_mark(ents, to_be_made);

  bool done = true;
  for (int i = 0; done && i < owners.count(); ++i) {
    corner_log log(edges_by_owner[i]);
    done = fix_body_by_networks(owners[i], edges_by_owner[i], log, stage);
    if (done) log.annotate(owners[i]);
    log.lose_tags();
    if (!done) break;
    for (ENTITY* edge : edges_by_owner[i]) ents.remove(edge);
  }
  mix_blend_init_attribs(owners);
  return done;
}

void group_edges_at(VERTEX* vertex, corner_log& log) {
  log.add_corner(vertex);
  vertex_survey const survey(vertex);
  edge_convexity_class const first = survey.convex_lead >= 0 ? convex_edge_class : concave_edge_class;
  for (EDGE* edge : survey.blended) {
    bool const mix = blend_edge_convexity(edge) == first;
    add_generic_named_attribute(edge, mix ? mix_group : base_group);
    log.add_edge(edge, mix);
  }
}

// An edge that ends in a vertex blend cannot be made without the other edges there.
void add_blends_beyond(EDGE* edge, ENTITY_LIST const& corners, ENTITY_LIST& mix) {
  VERTEX* const far = corners.contains(edge->start()) ? edge->end() : edge->start();
  if (corners.contains(far) || !find_vblend_attrib(far)) return;

  if (!edges_made_first_bring_their_network_along()) {
    mix.add(far);
    for (EDGE* other : edges_around(far)) {
      if (find_ffblend_attrib(other)) mix.add(other);
    }
  } else if (has_mark(edge, mix_group)) {
    ENTITY_LIST network;
    if (api_blend_graph(edge, network).ok()) mix.add(network);
  }
}

void grow_mix_group(ENTITY_LIST& mix, ENTITY_LIST const& corners) {
  for (ENTITY* entity : mix) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    ENTITY_LIST chain;
    check_outcome(api_smooth_edge_seq(edge, chain));
    if (chain.iteration_count() > 1) {
      mix.add(chain);
    } else if (edges_made_first_bring_their_blends_along()) {
      add_blends_beyond(edge, corners, mix);
    }
  }
}

// Leaves one edge of the group at each corner, as told by its first entries.
void prune_mix_group(ENTITY_LIST& mix, ENTITY_LIST const& corners, int entries) {
  for (ENTITY* entity : mix) {
    if (entries-- == 0) break;
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    VERTEX const* const corner = corners.contains(edge->start()) ? edge->start() : edge->end();
    if (!corners.contains(corner)) continue;
    for (EDGE const* other : edges_around(corner)) {
      if (other == edge) continue;
      mix.remove(other);
      mix.remove(other->start());
      mix.remove(other->end());
    }
  }
  mix = ENTITY_LIST(mix.array());
}

// Answers the base group, carried over the new faces.
ENTITY_LIST make_mix_edges(ENTITY const* body, ENTITY_LIST const& corners, int& stage) {
  ENTITY_LIST mix = marked_edges(body, mix_group);
  int const marked = mix.count();
  if (marked == 0) return {};
  mark_blend_vertices(mix, mix);
  grow_mix_group(mix, corners);
  if (one_edge_is_made_first_at_each_corner()) prune_mix_group(mix, corners, marked);
  ENTITY_LIST const new_edges = make_mix_group(body, mix, stage);

  ENTITY_LIST const asked = marked_edges(body, base_group);
  ENTITY_LIST base = asked;
  bool chamfers = false;
  for (ENTITY* edge : base)
    chamfers |= propogate_round_attribute(static_cast<EDGE*>(edge), base) == propagation::chamfer;
  if (chamfers) propogate_chamfer_attribute(base, new_edges, base);
  note_unlisted_blends(base, asked);
  return base;
}

// The older way, which groups each edge by itself.
void mix_blend_fix_edges(ENTITY_LIST const& ents, int& stage) {
  ENTITY_LIST edges;
  ENTITY_LIST owners;
  for (ENTITY* entity : ents) {
    if (entity->is_lost() || !blended(entity)) continue;
    add_generic_named_attribute(entity, to_be_made);
    edges.add(entity_cast<EDGE>(entity));
    owners.add(get_owner(entity));
  }

  ENTITY_LIST corners;
  edges_mix_blends(edges, corners);
  corner_log log(edges);
  for (VERTEX* vertex : corners.array<VERTEX>()) group_edges_at(vertex, log);

  for (ENTITY* body : owners) {
    make_the_rest(body, make_mix_edges(body, corners, stage), stage);
    if (corners_are_annotated()) log.annotate(body);
  }
  log.lose_tags();
  // An edge of which a part stays sharp still has its marks.
  mix_blend_init_attribs(owners);
}

}  // namespace

void fix_mix_blends(ENTITY_LIST const& ents, int& stage) {
  ENTITY_LIST remaining = ents;
  if (mixed_convexity_is_settled_by_network() && mix_blend_fix_graphs(remaining, stage)) return;
  mix_blend_fix_edges(remaining, stage);
}

bool fade_out_at_corners(ENTITY_LIST const& blended) {
  ENTITY_LIST corners;
  edges_mix_blends(blended, corners);
  return std::ranges::any_of(corners.array<VERTEX>(),
                             [](VERTEX const* corner) { return has_faded_out(corner, vertex_survey(corner)); });
}

bool meet_at_sharp_corners(ENTITY_LIST const& blended) {
  ENTITY_LIST corners;
  edges_mix_blends(blended, corners);
  return std::ranges::any_of(corners.array<VERTEX>(), is_too_sharp_to_roll_on);
}

}  // namespace qel
