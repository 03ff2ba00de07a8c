/*
 * Finds places where straight edges of plane faces break off round a notch or an obstacle, and can
 * lead them on as if it were not there. corner_features_at starts from concave edges with constant
 * blends. From there feature_search walks from face to face: along the rims to the next straight
 * edge, the joint, then across it, until it is back at the first. lead_on_to_corner counts on the
 * order of runs that this gives, since it assigns tips and faces by index. The search leaves the
 * model as it is, while lead_on_to_corner relinks loops and vertices.
 */
#include "blnd/blend_api/src/corner_features.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// An edge in which two of the faces meet that have lost their common corner.
bool is_joint(COEDGE const* side) {
  return side && side->next() && is_manifold(side) && is_linear_edge(side->edge()) &&
         is_PLANE(side->face()->geometry());
}

// Where two straight edges of a face would meet beyond what lies between them.
std::optional<QELposition> tip_between(COEDGE const* before, COEDGE const* after) {
  // Solves for the crossing of two lines, one going on from the end of `before`, the other going
  // back from the start of `after`. If the first ends at (7,0) along x and the second starts at
  // (10,3) along y, both distances come to 3 and the tip is (10,0). Parallel lines have none.
  QELunit_vector const out = coedge_end_dir(before), back = -coedge_start_dir(after);
  QELvector const gap = after->start()->position() - before->end()->position(), normal = cross(out, back);
  double const square = normal % normal;
  if (square < QELresnor) return std::nullopt;
  double const from_first = triple_product(gap, back, normal) / square,
               from_second = triple_product(gap, out, normal) / square;
  // A crossing behind either end would shorten an edge instead of prolonging it.
  if (from_first < QELresabs || from_second < QELresabs) return std::nullopt;
  return before->end()->position() + from_first * out;
}

// Whether an edge ends at one side of something and goes on in line beyond that.
bool goes_on_in(COEDGE const* before, COEDGE const* after) {
  QELvector const gap = after->start()->position() - before->end()->position();
  // Equal directions alone would let through two edges side by side, so the gap between them has
  // to run the same way too.
  return gap.len() > QELresabs && parallel(coedge_end_dir(before), coedge_start_dir(after), QELresnor) &&
         parallel(normalise(gap), coedge_end_dir(before), QELresnor);
}

// What lies between two whole uprights is the top of the wall, and no notch.
bool are_uprights(COEDGE const* one, COEDGE const* other) {
  // The first upright starts at its foot and the other one ends there. If a face touches both feet
  // and is neither side of the first upright, both stand on it.
  std::vector<FACE*> const at_foot = faces_around(one->start());
  return std::ranges::any_of(faces_around(other->end()), [&](FACE const* face) {
    return face != one->face() && face != face_across(one) && std::ranges::count(at_foot, face) > 0;
  });
}

// Searches by backtracking: runs_ and tips_ gain an entry for each face walked through and lose it
// again when that way leads nowhere. The first rim sets the convexity that the others must share.
// The first edge must have passed is_joint, as the one after it is read at once.
class feature_search {
 public:
  feature_search(COEDGE* first, ENTITY_LIST const& blended)
      : first_(first), blended_(blended), kind_(blend_edge_convexity(first->next()->edge())) {}

  std::optional<corner_feature> find() {
    if (kind_ == convex_edge_class || kind_ == concave_edge_class) go_on_from(first_);
    return found_;
  }

 private:
  // Tries the runs of rims behind an edge, up to each that may be the next joint.
  void go_on_from(COEDGE* before) {
    constexpr std::size_t most_rims = 8, most_faces = 4;
    // settle knows no feature with more than four faces, so a fifth run is not begun.
    if (runs_.size() == most_faces) return;
    std::vector<COEDGE*> rims;
    for (COEDGE* rim = before->next(); rim && rims.size() < most_rims && !found_; rim = rim->next()) {
      // A rim of the other convexity, or one to be blended, ends the search in this face. One that
      // is merely not followed by a joint makes the run longer.
      if (rim == before || blend_edge_convexity(rim->edge()) != kind_ || blended_.contains(rim->edge())) return;
      rims.push_back(rim);
      COEDGE* const joint = rim->next();
      if (!is_joint(joint) || joint == before ||
          (runs_.empty() && !blended_.contains(first_->edge()) && are_uprights(first_, joint)))
        continue;
      tips_.push_back(tip_between(before, joint));
      // Only the walls may have no corner here, if they meet between the others.
      if (tips_.back() || runs_.size() % 2 == 0 || goes_on_in(before, joint)) {
        runs_.push_back(rims);
        // Coming back across the first edge closes the ring. Otherwise the walk goes on in the
        // face beyond the joint.
        joint->partner() == first_ ? settle() : go_on_from(joint->partner());
        runs_.pop_back();
      }
      tips_.pop_back();
    }
  }

  // Whether the rims lead round something else than the faces that they lie in. For a foot, the next one must be
  // blended.
  bool lead_round_a_feature() const {
    auto const lies_in = [](FACE const* face) {
      return [face](std::vector<COEDGE*> const& rims) { return rims.front()->face() == face; };
    };
    // Tells whether the far side of a rim is one of the faces walked through. Such a rim is an
    // edge between those faces themselves, and not the border of something else.
    auto const is_own = [&](COEDGE const* rim) { return std::ranges::any_of(runs_, lies_in(face_across(rim))); };
    bool const is_in_foot = blended_.contains(first_->edge());
    return std::ranges::none_of(runs_, [&](auto const& rims) { return std::ranges::any_of(rims, is_own); }) &&
           (!is_in_foot || blended_.contains(runs_.back().front()->previous()->edge()));
  }

  void settle() {
    if (!lead_round_a_feature()) return;
    constexpr std::size_t across_upright = 2, round_corner = 3, round_upright = 4;
    corner_feature feature{runs_, {}, {}, kind_ == convex_edge_class, blended_.contains(first_->edge())};
    if (runs_.size() == round_corner) {
      // Each face gives its own tip, and the three have to agree on one corner.
      if (!tips_[0] || !tips_[1] || !tips_[2] || !same_point(*tips_[0], *tips_[1]) || !same_point(*tips_[1], *tips_[2]))
        return;
      feature.tip = *tips_[0];
    } else if (runs_.size() == round_upright) {
      // Runs 1 and 3 give the two ends of the upright that is lost between them. Runs 0 and 2 lie
      // in its walls, where the edges may be parallel and have no tip.
      if (!tips_[1] || !tips_[3]) return;
      feature.tip = *tips_[1];
      feature.other_tip = tips_[3];
    } else if (runs_.size() == across_upright && goes_on_in(first_, runs_[0].back()->next())) {
      // The edge breaks off and goes on in line, so the two ends of the break are the tips, and
      // the piece between them is what is lacking.
      feature.tip = runs_[0].back()->end()->position();
      feature.other_tip = first_->end()->position();
    } else {
      return;
    }
    found_ = std::move(feature);
  }

  COEDGE* first_;
  ENTITY_LIST const& blended_;
  edge_convexity_class kind_;
  std::vector<std::vector<COEDGE*>> runs_;
  std::vector<std::optional<QELposition>> tips_;  // in the face of each run
  std::optional<corner_feature> found_;
};

// Radii that vary, and stops, are measured from the ends of the edge.
bool may_be_longer(EDGE const* foot) {
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(foot);
  return blend && (is_ATTRIB_CONST_ROUND(blend) || is_ATTRIB_CONST_CHAMFER(blend)) &&
         blend->end_data(at_start).stop_angle == 0.0 && blend->end_data(at_end).stop_angle == 0.0;
}

std::vector<QELposition> places_on(COEDGE const* rim) {
  std::vector<QELposition> places;
  // Five places stand for the whole rim, both of its ends among them.
  for (double const share : {0.0, 0.25, 0.5, 0.75, 1.0})
    places.push_back(edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(share)));
  return places;
}

bool is_covered(corner_feature const& notch, ENTITY_LIST const& blended, double reach) {
  auto const is_near = [&](QELposition const& place) {
    return std::ranges::any_of(blended, [&](ENTITY const* entity) {
      // Entities other than edges cover nothing here.
      return is_EDGE(entity) &&
             closest_point_on_edge(static_cast<EDGE const*>(entity), place).distance < reach + QELresabs;
    });
  };
  return std::ranges::all_of(notch.rims, [&](std::vector<COEDGE*> const& rims) {
    return std::ranges::all_of(rims, [&](COEDGE const* rim) { return std::ranges::all_of(places_on(rim), is_near); });
  });
}

// Whether the blends of both feet go on past it, and do not just end there.
bool is_passed(corner_feature const& feature, double reach) {
  std::vector<COEDGE*> const& rims = feature.rims.back();
  return std::ranges::all_of(std::array{rims.front()->previous(), rims.back()->next()}, [&](COEDGE const* foot) {
    QELunit_vector const along = coedge_mid_dir(foot);
    return std::ranges::all_of(rims, [&](COEDGE const* rim) {
      return std::ranges::all_of(places_on(rim), [&](QELposition const& place) {
        // The distance from the endless line of the foot, so it does not matter how far along that
        // line the place lies.
        return cross(place - coedge_mid_pos(foot), along).len() < reach - QELresabs;
      });
    });
  });
}

// Else the blend of the one foot just ends below the notch.
bool stands_between_feet(COEDGE const* upright, ENTITY_LIST const& blended) {
  auto const is_blended = [&](EDGE* edge) { return blended.contains(edge); };
  // The upright starts at the foot, so a second blended edge there means that feet on two sides
  // meet below it.
  return std::ranges::count_if(edges_around(upright->start()), is_blended) > 1;
}

void link(COEDGE* first, COEDGE* second) {
  first->set_next(second);
  second->set_previous(first);
}

void put_between(std::vector<COEDGE*> const& rims, COEDGE* by) {
  LOOP* const loop = rims.front()->loop();
  COEDGE* const after = loop->start();  // as it was set last
  link(after->previous(), by);
  link(by, after);
  by->set_owner(loop);
}

}  // namespace

std::vector<corner_feature> corner_features_at(ENTITY_LIST const& blended, bool passed) {
  std::vector<corner_feature> found;
  auto const add = [&](std::optional<corner_feature> feature) {
    auto const is_same = [&](corner_feature const& each) { return same_point(each.tip, feature->tip); };
    // The same feature can be found from several feet, or from both sides of one, and is known by
    // its tip.
    if (feature && std::ranges::none_of(found, is_same)) found.push_back(std::move(*feature));
  };
  for (ENTITY* entity : blended) {
    EDGE* const foot = entity_cast<EDGE>(entity);
    if (!foot || blend_edge_convexity(foot) != concave_edge_class || !may_be_longer(foot)) continue;
    double const reach = reach_of_blend(foot);
    if (!std::isfinite(reach)) continue;
    for (COEDGE* side : coedges_of(foot)) {
      if (!is_joint(side)) continue;
      // Both start at the foot: the next coedge at its end, and the partner of the previous one at
      // its start.
      for (COEDGE* upright : {side->next(), side->previous() ? side->previous()->partner() : nullptr}) {
        // An upright as long as the reach of the blend, or longer, keeps what is at its top clear
        // of it.
        if (is_joint(upright) && blend_edge_convexity(upright->edge()) == convex_edge_class &&
            upright->edge()->length() < reach - QELresabs) {
          std::optional<corner_feature> notch = feature_search(upright, blended).find();
          if (!notch) continue;
          // One that does not lead out goes where the blends come over all of it.
          bool const leads_out = notch->rims.size() > 2;
          if (passed ? leads_out && stands_between_feet(upright, blended)
                     : leads_out || !is_covered(*notch, blended, reach))
            add(std::move(notch));
        }
      }
      // Starting from the foot itself finds what interrupts the foot, rather than what lies above
      // it.
      std::optional<corner_feature> in_foot = feature_search(side, blended).find();
      if (!in_foot || (passed && !is_passed(*in_foot, reach))) continue;
      in_foot->is_covered = is_covered(*in_foot, blended, reach);
      add(std::move(in_foot));
    }
  }
  return found;
}

std::vector<std::pair<EDGE*, EDGE*>> feet_beside_corner_features(ENTITY_LIST const& blended) {
  std::vector<std::pair<EDGE*, EDGE*>> feet;
  for (corner_feature const& feature : corner_features_at(blended)) {
    // The last run ends at the edge from which the search began, so the edges on either side of
    // that run are the two feet.
    std::vector<COEDGE*> const& in_floor = feature.rims.back();
    if (feature.is_in_foot) feet.emplace_back(in_floor.front()->previous()->edge(), in_floor.back()->next()->edge());
  }
  return feet;
}

LOOP* lead_on_to_corner(corner_feature const& feature) {
  FACE* const first_face = feature.rims.front().front()->face();
  std::size_t const count = feature.rims.size();
  auto* const tip = new VERTEX(new APOINT(feature.tip));
  VERTEX* const other_tip = feature.other_tip ? new VERTEX(new APOINT(*feature.other_tip)) : tip;
  // Joint i leads up to run i. Run 1 lies between joints 1 and 2, so these take its tip, while
  // joints 3 and 0 take that of run 3. With three runs both names stand for one vertex. This must
  // come before the links change, as the joint is found through the rim.
  for (std::size_t i = 0; i < count; ++i) {
    COEDGE* const rim = feature.rims[i].front();
    EDGE* const joint = rim->previous()->edge();
    VERTEX *const corner = rim->start(), *const there = i == 1 || i == 2 ? tip : other_tip;
    // The old corner stays with the rims, so it must not refer to the joint that is about to leave
    // it.
    corner->set_edge(rim->edge());
    joint->start() == corner ? joint->set_start(there) : joint->set_end(there);
    there->set_edge(joint);
  }
  for (std::vector<COEDGE*> const& rims : feature.rims) {
    // Closes each loop past its run. The start moves off the rims, as these leave the loop, and
    // put_between uses it to find the place of the upright.
    LOOP* const loop = rims.front()->loop();
    COEDGE* const after = rims.back()->next();
    link(rims.front()->previous(), after);
    loop->set_start(after);
  }
  if (feature.other_tip) {
    auto* const upright =
        new EDGE(other_tip, tip, make_curve(straight(*feature.other_tip, feature.tip - *feature.other_tip)), FORWARD);
    // In the face of run 0 the way leads from other_tip to tip, as the upright does. Halfway round
    // the ring it leads back, so the reversed coedge goes there: into run 2 of four, or run 1 of
    // two.
    auto *const side = new COEDGE(upright, FORWARD), *const beyond = new COEDGE(upright, REVERSED);
    upright->set_coedge(side);
    side->set_partner(beyond);
    beyond->set_partner(side);
    put_between(feature.rims[0], side);
    put_between(feature.rims[count / 2], beyond);
  }
  // The last rim of each run ends where the first rim of the next begins, so the runs link up into
  // one ring. That ring becomes a loop of the first face, though its rims come from several.
  for (std::size_t i = 0; i < count; ++i) link(feature.rims[i].back(), feature.rims[(i + 1) % count].front());
  auto* const loop = new LOOP(feature.rims.front().front());
  add_loop(first_face, loop);
  return loop;
}

}  // namespace qel
