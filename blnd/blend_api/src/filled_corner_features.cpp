/*
 * Lets blends run over holes and pins at the corners of the blended edges by taking these features
 * away first. On a copy of the body, fill_all removes one feature after the other and notes what
 * will be needed to restore them: surfaces of mouths, lengthened holes and places on pins. Once
 * the copy is blended, open_again uses these notes and the plugs, which are what the filling
 * added, to cut the holes into the added material. The first step must have run before the second,
 * since it makes the plugs. A feature that the blends swallow leads to a warning, not to a
 * failure.
 */
#include "blnd/blend_api/src/filled_corner_features.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/covered_mouths.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/lengthened_holes.hpp"
#include "blnd/blend_api/src/redrilled_holes.hpp"
#include "blnd/blend_api/src/straight_walls.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Two places stand for each edge, its start and its middle. The middle matters for a closed edge,
// which would otherwise give a single place. An edge between two of the faces is listed twice,
// which does no harm to the ranges and the tests for all places made from these.
std::vector<QELposition> places_on(ENTITY_LIST const& faces) {
  std::vector<QELposition> places;
  for (ENTITY const* face : faces) {
    for (EDGE const* edge : edges_of(face)) {
      places.push_back(edge_start_pos(edge));
      places.push_back(edge_mid_pos(edge));
    }
  }
  return places;
}

// A straight hole goes on through the blends, at each end where it is open. Answers how far it leads along its way,
// with the mouths given by places on their rims.
QELinterval range_through_blends(QELposition const& root, QELunit_vector const& way,
                                 std::vector<QELposition> const& places, std::vector<QELposition> const& at_mouths,
                                 double beyond) {
  // Both ranges are measured from the same root along the same way, so it does not matter where on
  // the hole the root lies.
  QELinterval length, open;
  for (QELposition const& place : places) length |= QELinterval(dot(place - root, way));
  for (QELposition const& place : at_mouths) open |= QELinterval(dot(place - root, way));
  auto const end_of = [](double last, double last_open, double way_out) {
    // An end is open if the outermost place on a rim lies as far out as the outermost place of
    // all. A blind end stops halfway between the bottom and the nearest rim, so the new piece
    // keeps clear of the bottom. With places from 0 to 10, rims only at 10 and 3 to go beyond, the
    // range is 5 to 13.
    return std::fabs(last - last_open) < QELresabs ? last + way_out : 0.5 * (last + last_open);
  };
  return {end_of(length.start_pt(), open.start_pt(), -beyond), end_of(length.end_pt(), open.end_pt(), beyond)};
}

// Takes the same two places per edge as places_on, so that an open end compares equal in
// range_through_blends.
std::vector<QELposition> places_on_rims(hole const& behind, std::function<bool(EDGE const*)> const& counts) {
  std::vector<QELposition> places;
  for (LOOP const* mouth : behind.mouths) {
    for (EDGE const* rim : edges_of(mouth)) {
      if (!counts(rim)) continue;
      places.push_back(edge_start_pos(rim));
      places.push_back(edge_mid_pos(rim));
    }
  }
  return places;
}

// A hole between planes and cylinders that all run one way, such as a bore or a slot with round ends. What lies beyond
// a convex edge is another one.
class straight_hole {
 public:
  // What lies behind some mouths may be several holes. This is the one that a wall belongs to: none if that is its end,
  // or of another kind.
  static std::optional<straight_hole> along(FACE* wall, hole const& behind) {
    // A cylinder gives the way by its axis. A plane has no way of its own and borrows it from a
    // concave edge at which it meets another flat wall of the hole. If there is no such edge, or
    // the surface is of another kind, the answer is empty.
    surface const& shape = wall->geometry()->equation();
    if (is_cylinder(&shape)) return straight_hole(wall, as<cone>(shape).base.normal, behind);
    if (!is_plane(&shape)) return std::nullopt;
    for (EDGE const* edge : edges_of(wall)) {
      auto const is_wall = [&](FACE* face) { return behind.faces.contains(face) && is_PLANE(face->geometry()); };
      if (blend_edge_convexity(edge) == concave_edge_class && std::ranges::all_of(faces_of(edge), is_wall))
        return straight_hole(wall, edge_mid_dir(edge), behind);
    }
    return std::nullopt;
  }

  ENTITY_LIST const& walls() const { return walls_; }

  // Goes on at each end where it is open.
  std::vector<BODY*> extend(hole const& behind, double beyond) const {
    // The mouths may belong to several holes. Only rims that touch these walls count, or the rim
    // of a neighbour could make a blind end look open.
    auto const is_rim = [&](EDGE const* edge) {
      return std::ranges::any_of(faces_of(edge), [&](FACE* face) { return walls_.contains(face); });
    };
    QELposition const root = edge_start_pos(edges_of(static_cast<FACE*>(walls_.first())).front());
    return fill_between(walls_, root, way_,
                        range_through_blends(root, way_, places_on(walls_), places_on_rims(behind, is_rim), beyond),
                        /*are_hollow=*/true);
  }

 private:
  // Gathers the walls from the first one outwards. A face joins if it lies on the surface of a
  // known wall, or shares with one an edge that runs along the way and is not convex.
  straight_hole(FACE* wall, QELunit_vector const& way, hole const& behind) : walls_{wall}, way_(way) {
    auto const belongs_to = [&](FACE const* face, FACE const* known) {
      return have_one_surface(face, known) || std::ranges::any_of(edges_of(face), [&](EDGE const* edge) {
               return edge->coedge(known) && runs_along(edge, way_) && blend_edge_convexity(edge) != convex_edge_class;
             });
    };
    // A face may border only on a wall that is found later, so the passes go on until one adds
    // nothing. This relies on the list not growing when a known wall is added again.
    for (std::size_t last = 0; last != static_cast<std::size_t>(walls_.count());) {
      last = walls_.count();
      for (FACE* each : behind.faces.array<FACE>()) {
        if (std::ranges::any_of(walls_.array<FACE>(), [&](FACE const* known) { return belongs_to(each, known); }))
          walls_.add(each);
      }
    }
  }

  ENTITY_LIST walls_;
  QELunit_vector way_;
};

// A hole in the foot of a corner.
class corner_hole {
 public:
  // Accepts only a hole whose last ring of rims lies on one single cylinder, and raises
  // BL_UNFIN_SHEET for any other. The normal beside the first rim serves as the way out.
  explicit corner_hole(corner_feature const& feature) : out_(coedge_mid_norm(feature.rims.back().front())) {
    std::vector<COEDGE*> const& rims = feature.rims.back();
    surface const& wall = rims.front()->partner()->face()->geometry()->equation();
    auto const is_round = [&](COEDGE const* rim) {
      return bl_same_surfs(rim->partner()->face()->geometry()->equation(), wall);
    };
    // An axis at right angles to the way out is refused, since extend divides by the cosine
    // between the two.
    if (!is_cylinder(&wall) || !std::ranges::all_of(rims, is_round) ||
        perpendicular(as<cone>(wall).base.normal, out_, QELresnor))
      bl_sys_error(BL_UNFIN_SHEET, rims.front()->edge());
    round_ = as<cone>(wall).base;
  }

  BODY* extend(hole const& behind, double height) const {
    // A slanted hole has to go farther along its axis to gain the same height. At 60 degrees to
    // the way out the cosine is 0.5, so a height of 4 takes a length of 8.
    double const beyond = height / std::fabs(dot(round_.normal, out_));
    QELinterval const range = range_through_blends(round_.centre, round_.normal, places_on(behind.faces),
                                                   places_on_rims(behind, [](EDGE const*) { return true; }), beyond);
    return make_cylinder(round_.centre + range.start_pt() * round_.normal,
                         round_.centre + range.end_pt() * round_.normal, round_.major_axis.len());
  }

  // Others that lead into it may come out beside it, through the wall at the corner, where the blends come over them.
  static std::vector<BODY*> extend_crossing_ones(corner_feature const& feature, hole const& behind,
                                                 std::vector<EDGE*> const& blended, double reach) {
    std::vector<BODY*> extended;
    FACE const* const own = feature.rims.back().front()->partner()->face();
    ENTITY_LIST known;
    // The last ring is left out, as it is the rim of the hole in the foot itself.
    for (auto rims = feature.rims.begin(); rims != feature.rims.end() - 1; ++rims) {
      for (COEDGE const* rim : *rims) {
        FACE* const wall = rim->partner()->face();
        if (have_one_surface(wall, own) || known.contains(wall) || !comes_under(rim->edge(), blended, reach)) continue;
        std::optional<straight_hole> const crossing = straight_hole::along(wall, behind);
        if (!crossing) continue;
        // A crossing hole can show several walls at the rims. Noting all of them at once keeps it
        // from being made again for the next one.
        known.add(crossing->walls());
        // The diagonal of the body's box is at least as long as any straight way through the body,
        // so an open end surely comes out.
        std::ranges::copy(crossing->extend(behind, get_body_box(get_owning_body(own)).diagonal()),
                          std::back_inserter(extended));
      }
    }
    return extended;
  }

 private:
  QELunit_vector out_;
  ellipse round_;
};

// What a hole leads on to beside its own walls, such as a groove, is filled where the blends cover it. Uses the plugs
// up, and answers whether there was any.
bool fill_dimples(BODY* plugs, std::vector<BODY*> const& holes, BODY* added) {
  // Works with copies of the holes, because the caller still has to cut the holes themselves. What
  // is left of the plugs lies outside all of them, and is joined to the added material. Without
  // holes the plugs are deleted and nothing is filled.
  for (BODY* each : holes) {
    if (plugs->lump()) check_outcome(api_subtract(copy_without_marks(each), plugs));
  }
  if (holes.empty() || !plugs->lump()) {
    delete_body(plugs);
    return false;
  }
  check_outcome(api_unite(plugs, added));
  return true;
}

// A pin counts as buried only if none of its places lies outside the added material. Places on the
// boundary count as covered, while a single one that sticks out is enough to keep the pin.
bool any_is_buried(std::vector<std::vector<QELposition>> const& pins, BODY const* added) {
  if (pins.empty()) return false;
  solid_classifier const within(faces_of(added));
  auto const is_covered = [&](QELposition const& place) { return within.classify(place) != point_outside; };
  return std::ranges::any_of(pins, [&](auto const& places) { return std::ranges::all_of(places, is_covered); });
}

// Carries what is learned while filling over to the time after the blending, when the filled
// features are no longer there on the copy to be asked.
class filled_features {
 public:
  filled_features(BODY* body, double reach, bool passed)
      : body_(body), notched_(copy_without_marks(body)), reach_(reach), passed_(passed), leave_dimples_(!passed) {}

  void fill_all(BODY* copy);
  void open_again(BODY* added);
  bool any_is_gone() const { return any_is_gone_; }

 private:
  void fill(corner_feature const& feature, ENTITY_LIST const& marked, BODY* copy);
  void note_holes_in_foot(corner_feature const& feature, corner_hole const& in_foot, hole const& behind,
                          ENTITY_LIST const& marked, BODY* copy);

  BODY *const body_, *const notched_;
  double reach_;
  bool passed_;
  BODY* plugs_ = nullptr;
  mouth_surfaces mouths_;
  std::vector<BODY*> holes_, crossing_holes_;
  bool leave_dimples_;  // Else those are filled that the blends cover, which may leave a part of them open.
  std::vector<std::vector<QELposition>> on_pins_;
  bool any_is_gone_ = false;
};

// Fills just the first feature found in each pass, and then looks for marked edges and features
// anew. A hundred features can be filled. If there is still one after that, it raises
// BL_UNFIN_SHEET, which also ends a search that would go on forever.
void filled_features::fill_all(BODY* copy) {
  constexpr int most_features = 100;
  for (int i = 0;; ++i) {
    // One may end in another, and look otherwise once that is gone.
    ENTITY_LIST const marked = marked_edges_of(copy);
    std::vector<corner_feature> const features = corner_features_at(marked, passed_);
    if (features.empty()) break;
    if (i == most_features) bl_sys_error(BL_UNFIN_SHEET);
    fill(features.front(), marked, copy);
  }
  // Must come after the last filling: the plugs are worked out from the filled copy and the copy
  // that still has its features.
  plugs_ = plugs_between(copy, notched_);
}

void filled_features::fill(corner_feature const& feature, ENTITY_LIST const& marked, BODY* copy) {
  std::optional<corner_hole> in_foot;
  if (feature.is_hollow && feature.is_in_foot) {
    in_foot.emplace(feature);
    // One hole in a foot that is not covered is enough to leave the dimples alone for all
    // features, for the flag is never set back.
    leave_dimples_ = leave_dimples_ || !feature.is_covered;
  } else if (feature.is_hollow) {
    // These are the surfaces that the hole opens into, on the near side of the first and the last
    // ring, not its walls. They are copied because they are needed after the faces may have
    // changed.
    for (auto const* rims : {&feature.rims.front(), &feature.rims.back()})
      mouths_.add(rims->front()->face()->geometry()->equation().copy_surf());
  }
  std::optional<hole> const behind = hole_behind(lead_on_to_corner(feature), feature.is_hollow, marked);
  if (!behind) bl_sys_error(BL_UNFIN_SHEET);
  // This and the places on pins are read from the faces of the feature, so both have to come
  // before fill_hole takes it away.
  if (in_foot) note_holes_in_foot(feature, *in_foot, *behind, marked, copy);
  if (!feature.is_hollow) on_pins_.push_back(places_on(behind->faces));
  fill_hole(*behind);
}

void filled_features::note_holes_in_foot(corner_feature const& feature, corner_hole const& in_foot, hole const& behind,
                                         ENTITY_LIST const& marked, BODY* copy) {
  holes_.push_back(in_foot.extend(behind, 2.0 * reach_));
  place_like(holes_.back(), copy);
  for (BODY* crossing : corner_hole::extend_crossing_ones(feature, behind, edges_in(marked), reach_)) {
    place_like(crossing, copy);
    // Kept apart from the holes in feet, since open_again first trims these to the part that may
    // really be opened.
    crossing_holes_.push_back(crossing);
  }
  // Other holes that cross it may come out below the blends.
  for (LOOP const* mouth : behind.mouths) {
    if (is_covered_mouth(ring_of(mouth->start()), edges_in(marked), reach_, covered_mouths::partly))
      mouths_.add(mouth->face()->geometry()->equation().copy_surf());
  }
}

// Pins are tested first, while the added material is still whole. Then the crossing holes are
// trimmed, the plugs are used, and the holes are cut last.
void filled_features::open_again(BODY* added) {
  any_is_gone_ = any_is_buried(on_pins_, added);
  // Each crossing hole was made longer than the body, so it is cut down to what lies within the
  // added material, and then to what keep_what_is_open leaves of it. One with nothing left is
  // deleted. The others join the holes before the dimples are filled, so that the filling stays
  // clear of them.
  for (BODY* each : crossing_holes_) {
    check_outcome(api_intersect(copy_without_marks(added), each));
    keep_what_is_open(plugs_, body_, each);
    each->lump() ? holes_.push_back(each) : delete_body(each);
  }
  // With known mouths, the plugs serve to drill through the added material. Otherwise they go to
  // fill_dimples, which gets an empty list if dimples are to be left and then only deletes them.
  if (!mouths_.empty() && plugs_->lump()) {
    drill_through(plugs_, mouths_, 2.0 * reach_, body_, added);
  } else if (fill_dimples(plugs_, leave_dimples_ ? std::vector<BODY*>() : holes_, added)) {
    any_is_gone_ = true;
  }
  for (BODY* each : holes_) check_outcome(api_subtract(each, added));
}

}  // namespace

void blend_round_corner_features(BODY* body, ENTITY_LIST const& blended, bool passed, fix_all const& blend) {
  // Lives through both callbacks, which refer to it, and takes the reach from the edges before
  // anything is blended.
  filled_features features(body, farthest_reach(blended), passed);
  fill_on_reshaped_copy(
      body, blended, blend, [&](BODY* copy) { features.fill_all(copy); },
      [&](BODY* added) { features.open_again(added); });
  // Stands after the blending, so the warning is given only if that did not raise an error. It
  // tells of buried pins and of filled dimples alike.
  if (features.any_is_gone()) sys_warning(BL_FEATURE_REMOVED);
}

}  // namespace qel
