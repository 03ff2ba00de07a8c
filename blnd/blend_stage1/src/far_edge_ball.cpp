#include "blnd/blend_stage1/src/far_edge_ball.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/far_edge_starts.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The rounds of the chain; none unless one ball can make them all.
std::vector<ATTRIB_CONST_ROUND*> rounds_of_one_ball(blend_seq const& seq) {
  std::vector<ATTRIB_CONST_ROUND*> rounds;
  for (blend_edge const* member : seq.edges()) {
    auto* const round = entity_cast<ATTRIB_CONST_ROUND>(find_ffblend_attrib(member->edge));
    bool const fits = round && !round->suspended() && !has_stop(*round) && round->bl_how() == bl_how_default &&
                      round->n_sheet_faces() == 0 &&
                      (rounds.empty() || std::abs(round->radius() - rounds.front()->radius()) < QELresabs);
    if (!fits) return {};
    rounds.push_back(round);
  }
  return rounds;
}

// On which sides the ball is past the face at that share of the edge.
left_and_right<bool> is_past_faces(ATTRIB_FFBLEND* round, double share) {
  QELposition centre;
  point_face_containment left, right;
  if (!find_ff_spine(round, round->v_param_range().interpolate(share), centre, left, right)) return {false, false};
  return {left == point_outside_face, right == point_outside_face};
}

constexpr int samples_beside_arc = 32;
constexpr double middle = 0.5, close_to_start = 0.05, close_to_end = 0.95;

// Whether it is so all along, on one side.
bool is_past_a_face(ATTRIB_FFBLEND* round) {
  left_and_right<bool> past{true, true};
  for (double const share : {middle, close_to_start, close_to_end}) {
    left_and_right<bool> const here = is_past_faces(round, share);
    past = {past.left && here.left, past.right && here.right};
    if (!past.left && !past.right) return false;
  }
  return true;
}

bool is_past_a_face_at_both_ends(blend_seq const& seq) {
  auto const is_past = [](blend_edge const* member, bool at_end) {
    bool const at_edge_end = at_end == (member->sense == FORWARD);
    auto const here = is_past_faces(find_ffblend_attrib(member->edge), at_edge_end ? close_to_end : close_to_start);
    return here.left || here.right;
  };
  return is_past(seq.first, false) && is_past(seq.last, true);
}

// Whether the edge only cuts off the ball, as it leads away from an end of the chain.
bool cuts_off(EDGE const* far, EDGE const* blended) {
  return std::ranges::any_of(
      coedges_of(blended), [&](COEDGE const* own) { return far->coedge(own->face()) && face_ends_aslant_beside(own); });
}

std::array<ENTITY*, 2> supports_of(ATT_BL_ENT_ENT const* ball) {
  support_entity const* const first = ball->support_chain();
  return first && first->next() ? std::array{first->entity, first->next()->entity} : std::array<ENTITY*, 2>{};
}

bool rests_on_a_face(ATT_BL_ENT_ENT const* ball) { return std::ranges::any_of(supports_of(ball), is_FACE); }

// The edges on which the ball rests; none unless all of them lie away from the blended ones.
std::vector<EDGE*> far_edges_of(ATT_BL_ENT_ENT const* ball, blend_seq const& seq, EDGE const* blended) {
  std::vector<EDGE*> far;
  for (ENTITY* support : supports_of(ball)) {
    if (is_FACE(support)) continue;
    EDGE* const edge = entity_cast<EDGE>(support);
    if (!edge || touches_sequence(edge, seq) || cuts_off(edge, blended)) return {};
    // A fillet that is higher than its wall may leave both edges beyond an older round.
    if (!rests_on_a_face(ball) && !find_ffblend_attrib(blended)->convex()) return {};
    far.push_back(edge);
  }
  return far;
}

// Whether an older round begins at the far edge, and the narrow face goes over into another one between that and the
// chain. These two meet in a ridge, on which the ball would come to rest next.
bool leads_to_ridge(EDGE* far, blend_seq const& seq) {
  auto const is_round_beside = [&](COEDGE const* next) {
    return bl_edge_mid_smooth(next->edge()) && touches_sequence(next->edge(), seq);
  };
  return bl_edge_mid_smooth(far) && std::ranges::any_of(coedges_of(far), [&](COEDGE const* side) {
           return is_round_beside(side->previous()) || is_round_beside(side->next());
         });
}

// Whether the ball may make the whole chain from there. Where that comes back to its start, and is mitred with itself,
// the ball has to run with the edges at both ends.
bool may_set_out(ATT_BL_ENT_ENT const* ball, blend_edge const& from) {
  return from.seq->closed() ? from.sense == from.seq->first->sense : rests_on_a_face(ball);
}

// A single edge that meets only its like is provided for once all rounds have been tried.
bool meets_a_chain(blend_seq const& seq) {
  return std::ranges::any_of(std::array{seq.start_node, seq.end_node}, [](blend_node const* node) {
    return node && node->kind == bl_node_mitre &&
           std::ranges::any_of(node->ends(), [](blend_seq_end const& end) { return end.seq->first != end.seq->last; });
  });
}

// The ball where it rests on that edge.
ATT_BL_ENT_ENT* ball_resting_on(EDGE const* far, std::vector<ATTRIB_CONST_ROUND*> const& rounds, blend_seq const& seq) {
  for (ATTRIB_CONST_ROUND* round : rounds) {
    for (int i = 1; i < samples_beside_arc; ++i) {
      double const param = round->v_param_range().interpolate(1.0 * i / samples_beside_arc);
      ATT_BL_ENT_ENT* const ball = round->make_ent_ent_blend(param);
      if (!ball) continue;
      std::array<ENTITY*, 2> const on = supports_of(ball);
      if (std::ranges::find(on, far) != on.end() && may_set_out(ball, *seq.find_edge(round->blended_edge())))
        return ball;
      ball->lose();
    }
  }
  return nullptr;
}

}  // namespace

void add_far_edges_beside_bends(blend_seq& seq) {
  bool const is_lone = seq.first == seq.last;  // The far edges on both sides of a corner do not lead away from an arc.
  int const samples = is_lone ? samples_beside_arc : 8;
  for (blend_edge const* member : seq.edges()) {
    if (is_linear_edge(member->edge)) continue;
    ATTRIB_FFBLEND* const round = find_ffblend_attrib(member->edge);
    for (int i = 0; i <= samples; ++i) {
      double const share = std::clamp(1.0 * i / samples, 0.001, 0.999);
      left_and_right<bool> const past = is_past_faces(round, share);
      if (!past.left && !past.right) continue;
      left_and_right<ENTITY*> on;
      QELposition centre;
      round->find_ee_ents(round->v_param_range().interpolate(share), on.left, on.right, centre);
      for (ENTITY* support : {on.left, on.right}) {
        EDGE* const edge = entity_cast<EDGE>(support);
        if (!edge || touches_sequence(edge, seq) || (!is_lone && cuts_off(edge, member->edge))) continue;
        if (std::ranges::find(seq.far_edges, edge) == seq.far_edges.end()) seq.far_edges.push_back(edge);
      }
    }
  }
}

namespace {

// The ball that the chain gets where it is not to set out on one edge rather than another.
ATT_BL_ENT_ENT* first_ball_on_far_edge(blend_seq& seq) {
  if (seq.periodic() || (seq.first == seq.last && !meets_a_chain(seq))) return nullptr;
  ATT_BL_ENT_ENT* found = nullptr;
  double least_width = std::numeric_limits<double>::infinity();
  bool goes_elsewhere = false;
  std::vector<ATTRIB_CONST_ROUND*> rounds = rounds_of_one_ball(seq);
  // From inside the chain it gets to both ends, and from an end perhaps not to the other one.
  if (rounds.size() > 2) std::rotate(rounds.begin(), rounds.begin() + 1, rounds.end());
  for (ATTRIB_CONST_ROUND* round : rounds) {
    if (!is_past_a_face(round)) continue;
    ATT_BL_ENT_ENT* const ball = round->make_ent_ent_blend();
    std::vector<EDGE*> const far = ball ? far_edges_of(ball, seq, round->blended_edge()) : std::vector<EDGE*>();
    // The next face that is too narrow may still cut the ball off. So it sets out from the narrowest.
    double const width = !far.empty() && may_set_out(ball, *seq.find_edge(round->blended_edge()))
                             ? closest_point_on_edge(far.front(), edge_mid_pos(round->blended_edge())).distance
                             : least_width;
    if (width < least_width - QELresfit) {
      least_width = width;
      if (found) found->lose();
      found = ball;
    } else if (ball) {
      ball->lose();
    }
    if (far.empty()) goes_elsewhere = true;
    for (EDGE* edge : far) {
      if (leads_to_ridge(edge, seq) && !is_past_a_face_at_both_ends(seq)) {
        if (found) found->lose();
        seq.far_edges.clear();
        return nullptr;
      }
      seq.far_edges.push_back(edge);
    }
  }
  // Beside a piece without one the ball rolls on to another face, and from there it need not come to the others. Where
  // it rests on two edges beside each piece that is too narrow, each has such a ball by itself.
  if (goes_elsewhere || !found) seq.far_edges.clear();
  if (!seq.far_edges.empty() && find_ffblend_attrib(seq.first->edge)->convex()) {
    add_far_edges_beside_bends(seq);
  }
  return found;
}

}  // namespace

ATT_BL_ENT_ENT* ball_on_far_edge(blend_seq& seq) {
  ATT_BL_ENT_ENT* const found = first_ball_on_far_edge(seq);
  std::optional<std::size_t> const start = far_edge_start::current();
  std::vector<ATTRIB_CONST_ROUND*> const rounds = start ? rounds_of_one_ball(seq) : std::vector<ATTRIB_CONST_ROUND*>();
  if (rounds.empty()) return found;
  if (!found && seq.first == seq.last) add_far_edges_beside_bends(seq);
  if (seq.far_edges.empty()) return found;
  if (found) found->lose();
  return ball_resting_on(far_edge_at(seq, *start), rounds, seq);
}

std::vector<EDGE const*> different_far_edges(blend_seq const& seq) {
  std::vector<EDGE const*> different;
  for (EDGE const* far : seq.far_edges) {
    if (std::ranges::find(different, far) == different.end()) different.push_back(far);
  }
  return different;
}

EDGE const* far_edge_at(blend_seq const& seq, std::size_t which) {
  std::vector<EDGE const*> const different = different_far_edges(seq);
  return different[std::min(which, different.size() - 1)];
}

}  // namespace qel
