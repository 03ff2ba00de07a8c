/*
 * Draws the plugs of filled holes out beyond their mouths and cuts them out of what the blends
 * have added. `drill_through` takes the plugs lump by lump, lengthens each until no end is buried,
 * trims it to the added material, drops the lumps that do not go on from the hole, and subtracts
 * the rest at the end. The booleans use their tools up, so whatever is needed again is copied
 * first.
 */
#include "blnd/blend_api/src/redrilled_holes.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/lengthened_holes.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Whether one of the faces of a lump lies on the solid.
bool rests_on(LUMP const* lump, solid_classifier const& solid) {
  // The point tried lies just off the face and just within its border, by QELresfit each way. If
  // the solid has material there, the face is in contact with it.
  return std::ranges::any_of(faces_of(lump), [&](FACE const* face) {
    return std::ranges::any_of(coedges_of(face), [&](COEDGE const* side) {
      if (!side->edge()->geometry()) return false;
      QELunit_vector const out = coedge_mid_norm(side), inward = normalise(cross(out, coedge_mid_dir(side)));
      return solid.classify(coedge_mid_pos(side) + QELresfit * (inward + out)) == point_inside;
    });
  });
}

}  // namespace

BODY* plugs_between(BODY* filled, BODY* drilled) {
  BODY* const plugs = copy_without_marks(filled);
  check_outcome(api_subtract(drilled, plugs));
  return plugs;
}

void keep_what_is_open(BODY* plugs, BODY const* blended, BODY* drilled) {
  solid_classifier const within(faces_of(plugs));
  std::optional<solid_classifier> solid;
  auto const touches = [&](EDGE const* edge) {
    return within.classify(edge_start_pos(edge)) != point_outside ||
           within.classify(edge_mid_pos(edge)) != point_outside;
  };
  for (LUMP const* lump : lumps_of(drilled)) {
    // A lump that touches the plug goes on directly from the hole, and is kept whatever it rests
    // on.
    if (std::ranges::any_of(edges_of(lump), touches)) continue;
    if (!solid) solid.emplace(faces_of(blended));
    if (!rests_on(lump, *solid)) continue;
    for (FACE* face : faces_of(lump)) kf(face, /*remove_empty_owners=*/true);
  }
}

namespace {

std::vector<BODY*> lumps_apart(BODY* body) {
  std::vector<LUMP*> const lumps = lumps_of(body);
  std::vector<BODY*> parts{body};
  for (LUMP* lump : lumps) {
    // Each lump must lose its link to the next, or the body made for it would hold those after it
    // as well.
    lump->set_next(nullptr);
    if (lump == lumps.front()) continue;
    parts.push_back(new BODY(lump));
    place_like(parts.back(), body);
  }
  return parts;
}

// A hole may run along what has been added, and comes out only at the far end of that.
BODY* drill_for(BODY* plug, mouth_surfaces const& mouths, double depth, BODY const* blended, BODY* added,
                solid_classifier const& solid) {
  constexpr int most_doublings = 10;
  auto const is_buried = [&](QELposition const& end) { return solid.classify(end) == point_inside; };
  for (int doublings = 0; doublings <= most_doublings; ++doublings, depth *= 2.0) {
    // Lengthening changes the plug, so each try starts from a fresh copy. A depth of 3 is followed
    // by 6, 12 and so on, up to 3072.
    BODY* const longer = copy_without_marks(plug);
    if (std::ranges::none_of(lengthen(longer, mouths, depth, solid), is_buried)) {
      check_outcome(api_intersect(copy_without_marks(added), longer));
      keep_what_is_open(plug, blended, longer);
      return longer;
    }
    delete_body(longer);
  }
  bl_sys_error(BL_UNFIN_SHEET);
}

}  // namespace

void drill_through(BODY* plugs, mouth_surfaces const& mouths, double depth, BODY const* blended, BODY* added) {
  std::vector<BODY*> drills;
  {
    // This knows the added material as it is before any cut, so the drills are all made before the
    // first subtraction.
    solid_classifier const solid(faces_of(added));
    for (BODY* plug : lumps_apart(plugs)) {
      BODY* const drill = drill_for(plug, mouths, depth, blended, added, solid);
      delete_body(plug);
      if (!drill->lump()) {
        delete_body(drill);
        continue;
      }
      QELbox const region = get_body_box(drill);
      // Drills share a body only if their boxes are apart, as lumps of one body must not overlap.
      // Those that may run into each other stay in separate bodies and are subtracted in turn.
      auto const is_clear = [&](BODY* other) { return !(get_body_box(other) && region); };
      auto const beside = std::ranges::find_if(drills, is_clear);
      beside == drills.end() ? drills.push_back(drill) : combine_bodies(*beside, drill);
    }
  }
  for (BODY* drill : drills) added->lump() ? check_outcome(api_subtract(drill, added)) : delete_body(drill);
}

}  // namespace qel
