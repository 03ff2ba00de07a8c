#include "blnd/blend_api/src/fading_edges.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool fades_out_at(EDGE const* edge, VERTEX const* vertex) {
  std::vector<FACE*> const beside = faces_of(edge);
  auto const normal = [&](FACE const* face) { return sg_get_face_normal(face, vertex->position()); };
  return beside.size() == 2 && parallel(normal(beside[0]), normal(beside[1]));
}

// Whether an older round lies beside it that runs smoothly into a face of the first edge. Any other is no rest of that.
bool is_left_by_a_round(EDGE const* edge, std::vector<FACE*> const& supports) {
  auto const is_support = [&](FACE const* face) { return std::ranges::count(supports, face) > 0; };
  auto const is_beside_support = [&](FACE const* face) {
    return std::ranges::any_of(edges_of(face), [&](EDGE* border) {
      return std::ranges::any_of(faces_of(border), is_support) && bl_edge_mid_smooth(border);
    });
  };
  std::vector<FACE*> const beside = faces_of(edge);
  return std::ranges::any_of(beside, [](FACE const* face) { return !is_PLANE(face->geometry()); }) &&
         std::ranges::all_of(beside, [&](FACE const* face) { return is_support(face) || is_beside_support(face); });
}

// The edges that lead on there, up to the one that fades out. Empty if none does, or if some are blended already.
ENTITY_LIST fading_edges_beyond(ATTRIB_CONST_ROUND const& round, blend_end end) {
  EDGE* const edge = round.blended_edge();
  VERTEX* vertex = end == at_start ? edge->start() : edge->end();
  if (edge->start() == edge->end() || stop_angle_at(round, end) > 0.0 || find_vblend_attrib(vertex)) return {};
  bool const is_convex = blend_edge_convexity(edge) == convex_edge_class;
  std::vector<FACE*> const supports = faces_of(edge);
  ENTITY_LIST next_one, sequence, beyond;
  // Most often it is blended, too. To follow the whole chain from each of its edges would take long.
  find_smooth_edge_seq_internal(edge, is_convex, end == at_end, next_one, /*single=*/true);
  if (next_one.empty() || find_ffblend_attrib(next_one.first())) return {};
  find_smooth_edge_seq_internal(edge, is_convex, end == at_end, sequence, /*single=*/false);
  sequence.remove(edge);
  for (EDGE* next : sequence.array<EDGE>()) {
    if (find_ffblend_attrib(next) || !is_left_by_a_round(next, supports)) return {};
    beyond.add(next);
    vertex = next->other_vertex(vertex);
    if (fades_out_at(next, vertex)) return beyond;
  }
  return {};
}

struct fading_edge {
  EDGE* edge;
  double radius;
};

std::vector<fading_edge> fading_edges_beyond(ENTITY_LIST const& blended) {
  std::vector<fading_edge> found;
  for (ENTITY const* entity : blended) {
    auto const* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr;
    for (blend_end const end : {at_start, at_end}) {
      if (!round) continue;
      for (EDGE* edge : fading_edges_beyond(*round, end).array<EDGE>()) found.push_back({edge, round->radius()});
    }
  }
  return found;
}

}  // namespace

bool run_on_until_they_fade_out(ENTITY_LIST const& blended) { return !fading_edges_beyond(blended).empty(); }

void blend_until_they_fade_out(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  ENTITY_LIST chain = blended, carried;
  for (auto const& [edge, radius] : fading_edges_beyond(blended)) {
    if (chain.contains(edge)) continue;
    set_const_round(edge, radius / scale_from_space(edge));
    chain.add(edge);
    carried.add(edge);
  }
  asked_blends::note_carried(carried);
  auto const marked_beside = [&] {
    ENTITY_LIST others;
    for (EDGE* edge : edges_of(body)) {
      if (find_ffblend_attrib(edge) && !chain.contains(edge)) others.add(edge);
    }
    return others;
  };
  ENTITY_LIST const others = marked_beside();
  blend(body, chain);
  // The rest of such an edge may be too short for anything to be made of it.
  for (ENTITY const* left : marked_beside()) {
    if (!others.contains(left)) bl_sys_error(BL_UNFIN_SHEET, left);
  }
  for (ENTITY const* edge : carried) {
    if (!edge->is_lost() && find<ATTRIB_BLEND>(edge)) bl_sys_error(BL_UNFIN_SHEET, edge);
  }
}

}  // namespace qel
