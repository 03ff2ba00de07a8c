#include "blnd/blend_api/src/filled_holes.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/loop_kinds.hpp"

namespace qel {

namespace {

struct hole {
  ENTITY_LIST faces;
  std::vector<LOOP*> mouths;  // in the faces around it
};

// Its rim may be rounded already.
bool is_mouth(LOOP const* loop, bool convex) {
  auto const is_rim = [&](COEDGE const* coedge) {
    bl_ed_convexity const kind = bl_edge_mid_convex(coedge->edge());
    return is_manifold(coedge) && (convex ? is_convex_kind(kind) : is_concave_kind(kind));
  };
  return is_hole_loop(loop) && std::ranges::all_of(ring_of(loop->start()), is_rim);
}

std::optional<hole> hole_behind(LOOP* mouth, bool convex) {
  constexpr int most_faces = 12;  // More may be a whole side of the body.
  if (!is_mouth(mouth, convex)) return std::nullopt;
  hole found{{}, {mouth}};
  for (COEDGE const* rim : ring_of(mouth->start())) found.faces.add(face_across(rim));
  for (ENTITY const* face : found.faces) {
    if (found.faces.count() > most_faces) return std::nullopt;
    for (COEDGE const* coedge : coedges_of(face)) {
      if (!is_manifold(coedge) || !is_unmarked(coedge)) return std::nullopt;
      LOOP* const beyond = coedge->partner()->loop();
      if (found.faces.contains(beyond->face()) || std::ranges::count(found.mouths, beyond) > 0) continue;
      if (is_mouth(beyond, convex)) {
        found.mouths.push_back(beyond);
      } else {
        found.faces.add(beyond->face());
      }
    }
  }
  auto const leads_inside = [&](LOOP const* each) { return found.faces.contains(each->face()); };
  if (std::ranges::any_of(found.mouths, leads_inside)) return std::nullopt;
  return found;
}

std::vector<hole> holes_near(ENTITY_LIST const& blended) {
  std::vector<hole> found;
  ENTITY_LIST edges;
  for (ENTITY* entity : blended) edges.add(entity_cast<EDGE>(entity));
  double const reach = asked_blends(edges, chamfer_sizes::from_edge, asked_checks::of_blends).reach();
  if (!std::isfinite(reach)) return found;
  ENTITY_LIST known;
  for (EDGE* edge : edges.array<EDGE>()) {
    bool const convex = bl_edge_mid_cvx(edge);
    QELbox const region = enlarge_box(get_edge_box(edge), reach);
    for (FACE const* face : faces_near(get_owning_body(edge), region, 0.0)) {
      for (LOOP* loop : loops_of(face)) {
        if (known.contains(loop) || !(get_loop_box(loop) && region)) continue;
        std::optional<hole> behind = hole_behind(loop, convex);
        if (!behind) continue;
        for (LOOP* mouth : behind->mouths) known.add(mouth);
        found.push_back(std::move(*behind));
      }
    }
  }
  return found;
}

}  // namespace

bool is_unmarked(COEDGE const* coedge) {
  return !find<ATTRIB_BLEND>(coedge->edge()) && !find<ATTRIB_BLEND>(coedge->start()) &&
         !find<ATT_BL_INST>(coedge->edge()) && !find<ATT_BL_INST>(coedge->face());
}

bool holes_are_near(ENTITY_LIST const& blended) { return !holes_near(blended).empty(); }

void fill_holes_near(ENTITY_LIST const& blended) {
  for (hole const& each : holes_near(blended)) {
    for (FACE* face : each.faces.array<FACE>()) delete_face(face);
    for (LOOP* mouth : each.mouths) delete_loop(mouth);
  }
}

}  // namespace qel
