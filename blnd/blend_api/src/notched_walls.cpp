/*
 * A round as wide as the face beside it is high comes up to the far edge of that face, and needs
 * it whole. These searches look for gaps in such an edge, either between parallel pieces of it or
 * above slopes at the end of an upright wall, and describe each gap by positions alone. A blend of
 * a convex edge is made on a copy with the gaps filled. For a concave edge, what it adds is also
 * trimmed by a front for each gap, so nothing stays before the opening.
 */
#include "blnd/blend_api/src/notched_walls.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Between two parts of the far edge of a face.
struct notch {
  QELposition from, to;    // the ends of the two parts
  QELvector down;          // towards the blended edge, to below the bottom of the notch
  QELunit_vector inwards;  // along the face beyond the far edge
  // The front is the hull of these places and of both ends, so it fits the notch only where the
  // outline is convex.
  std::vector<QELposition> outline;
  bool is_convex;
};

// Heights are distances from the line of the blended edge, which is taken as straight. The face
// beside it is expected to be plane.
class far_edge_search {
 public:
  far_edge_search(EDGE const* edge, COEDGE const* beside)
      : beside_(beside), root_(edge_start_pos(edge)), along_(edge_start_dir(edge)) {}

  std::vector<notch> find(double radius) const {
    std::vector<COEDGE const*> far;
    double height = 0.0;
    for (COEDGE const* coedge : coedges_of(beside_->loop())) {
      if (coedge == beside_ || !is_linear_edge(coedge->edge()) || !coedge->partner()) continue;
      if (!biparallel(edge_start_dir(coedge->edge()), along_, QELresnor)) continue;
      double const own = height_of(coedge->edge()->start_pos());
      // A higher piece drops those found so far, and one as high joins them. Heights of 4, 10 and
      // 10 leave the last two.
      if (own > height + QELresabs) far.clear(), height = own;
      if (own > height - QELresabs) far.push_back(coedge);
    }
    std::vector<notch> found;
    // One piece alone has no gap, and a ball with a radius below the height of the face does not
    // get up to the far edge.
    if (far.size() < 2 || radius < height) return found;
    // They follow each other along the loop, and the last leads on to the blended edge.
    for (std::size_t i = 0; i + 1 < far.size(); ++i) {
      if (std::optional<notch> const between = between_parts(far[i], far[i + 1], height)) found.push_back(*between);
    }
    return found;
  }

 private:
  double height_of(QELposition const& point) const { return cross(point - root_, along_).len(); }

  std::optional<notch> between_parts(COEDGE const* first, COEDGE const* second, double height) const {
    constexpr int samples = 8;
    double bottom = height;
    std::vector<QELposition> outline;
    bool is_straight = true;
    for (COEDGE const* coedge = first->next(); coedge != second; coedge = coedge->next()) {
      // The way round the loop has come to the blended edge, so there is no notch between these
      // two.
      if (coedge == beside_ || coedge == first) return std::nullopt;
      outline.push_back(coedge->start()->position());
      is_straight = is_straight && is_linear_edge(coedge->edge());
      for (int i = 0; i <= samples; ++i) {
        double const t = coedge->param_range().interpolate(static_cast<double>(i) / samples);
        // Curved bottoms are sampled at nine places for each edge, so the depth of an arc is found
        // to within that spacing. The filler goes to half the height that is left, which makes up
        // for it.
        bottom = std::min(bottom, height_of(coedge_param_pos(coedge, t)));
      }
    }
    QELposition const from = first->end()->position();
    outline.push_back(second->start()->position());
    QELvector const up = perpendicular_part(from - root_, along_);
    COEDGE const* const beyond = first->partner();
    // The far edge is also a boundary of the next face, and the filler has to extend along that
    // one, away from the blended edge.
    QELunit_vector const inwards = normalise(cross(coedge_mid_norm(beyond), coedge_mid_dir(beyond)));
    // With a height of 10 and a bottom at 6, the factor is 0.5 * 6 / 10 - 1 = -0.7, so the filler
    // goes down by 7, to a height of 3. That is below the notch but still above the blended edge.
    return notch{from,    second->start()->position(),          (0.5 * bottom / height - 1.0) * up, inwards,
                 outline, is_straight && turns_one_way(outline)};
  }

  // The corners are taken as a closed ring, with the opening as its last side. Each turn must have
  // the same sign. A straight corner gives zero and fails, and so does an outline of fewer than
  // three places.
  bool turns_one_way(std::vector<QELposition> const& outline) const {
    QELunit_vector const normal = coedge_mid_norm(beside_);
    QELinterval turns;
    std::size_t const n = outline.size();
    for (std::size_t i = 0; i < n; ++i) {
      QELvector const before = outline[(i + 1) % n] - outline[i], after = outline[(i + 2) % n] - outline[(i + 1) % n];
      turns |= QELinterval(triple_product(normal, before, after));
    }
    return turns.start_pt() > 0.0 || turns.end_pt() < 0.0;
  }

  COEDGE const* beside_;
  QELposition root_;
  QELunit_vector along_;
};

std::vector<notch> notches_beyond(ENTITY_LIST const& blended, bool convex = true) {
  std::vector<notch> found;
  EDGE const* const edge = lone_straight_edge(blended, convex);
  if (!edge) return found;
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const beside = side_coedge(edge, side);
    if (!is_PLANE(beside->face()->geometry())) continue;
    // Finding the edge is not enough: it must carry a constant round, as its radius is read
    // without a check.
    std::ranges::copy(far_edge_search(edge, beside).find(find<ATTRIB_CONST_ROUND>(edge)->radius()),
                      std::back_inserter(found));
  }
  return found;
}

// Whether the wall and the floor end in one face there, which may lean either way.
bool ends_with_floor(COEDGE const* foot, blend_end end) {
  COEDGE const* const up = end == at_start ? foot->previous() : foot->next();
  // The partner runs the other way along the foot, so its next edge starts where the foot starts,
  // and its previous one ends where the foot ends.
  COEDGE const* const across = end == at_start ? foot->partner()->next() : foot->partner()->previous();
  return up->partner() && across->partner() && up->partner()->face() == across->partner()->face() &&
         blend_edge_convexity(across->edge()) == convex_edge_class;
}

// What slopes have taken off an upright wall, from an end of its foot up to its highest place. They may begin above the
// end of the foot, and leave a low end of the wall there. One slope right up to the other end has taken nothing off:
// the ball rests on that all along.
std::vector<notch> slopes_above(COEDGE const* foot, blend_end end, double radius, bool up_to_the_other_end) {
  constexpr double beyond = 0.1;  // The slope goes on a little past the end of the fillet.
  auto const next = [&](COEDGE const* from) { return end == at_start ? from->previous() : from->next(); };
  // The normal of the floor, so heights are measured from the foot even though no edge of the wall
  // may be upright.
  QELunit_vector const up = coedge_mid_norm(foot->partner());
  QELunit_vector const inwards = end == at_start ? coedge_start_dir(foot) : -coedge_end_dir(foot);
  auto const height_of = [&](QELposition const& point) { return dot(point - coedge_mid_pos(foot), up); };
  double top = 0.0;
  for (COEDGE const* coedge : coedges_of(foot->loop())) {
    if (!is_linear_edge(coedge->edge())) return {};
    top = std::max(top, height_of(coedge->start()->position()));
  }
  // The wall has to stand at right angles to the floor, and the ball has to reach its highest
  // place. On a higher wall it would come to rest below the slopes.
  if (std::fabs(dot(coedge_mid_norm(foot), up)) > QELresnor || radius < top - QELresabs) return {};

  std::vector<notch> found;
  auto const is_end_of_wall = [&](COEDGE const* coedge) {
    return std::fabs(dot(coedge_mid_dir(coedge), inwards)) < QELresnor;
  };
  COEDGE const* slope = next(foot);
  // A blunt wall has a low upright end below the slope, which is stepped over. If the slope begins
  // at the foot itself, a face shared by wall and floor rules it out.
  bool const is_blunt = is_end_of_wall(slope);
  if (!is_blunt && ends_with_floor(foot, end)) return {};
  if (is_blunt) slope = next(slope);
  for (;; slope = next(slope)) {
    QELposition const bottom = (end == at_start ? slope->end() : slope->start())->position();
    QELposition const upper = (end == at_start ? slope->start() : slope->end())->position();
    double const rise = top - height_of(bottom);
    if (rise < QELresabs) {
      // The upright edge after a lone slope is the other end of the wall. The caller chooses
      // whether such a slope counts.
      if (is_blunt && is_end_of_wall(slope) && found.size() == 1 && !up_to_the_other_end) found.clear();
      return found;
    }
    // Each piece must go up and inwards, which also brings the loop to an end: it gets to the top
    // or gives up, and cannot go round past the foot.
    if (blend_edge_convexity(slope->edge()) != convex_edge_class || dot(upper - bottom, inwards) < QELresfit ||
        dot(upper - bottom, up) < QELresabs)
      return {};
    // Just the first slope is carried on outwards, as the next ones begin where another front
    // stands. One from height 4 at the end to 10 at 6 along gets an outer place 0.6 beyond the
    // end, at a height of 3.4.
    QELposition const outer = found.empty() ? bottom + beyond * (bottom - upper) : bottom;
    // The gap lies between the slope and the level of the top. In the same example it goes from 6
    // along back to the end, both at height 10, and the filler goes down by 6.6, a little below
    // the lower end of the slope.
    found.push_back({upper + (top - height_of(upper)) * up,
                     bottom + rise * up,
                     -(1.0 + beyond) * rise * up,
                     -coedge_mid_norm(foot),
                     {upper, outer},
                     /*is_convex=*/true});
  }
}

std::vector<notch> slopes_above(ENTITY_LIST const& blended, bool up_to_the_other_end = false) {
  std::vector<notch> found;
  EDGE const* const edge = lone_straight_edge(blended, /*convex=*/false);
  if (!edge) return found;
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const foot = side_coedge(edge, side);
    if (!is_PLANE(foot->face()->geometry())) continue;
    double const radius = find<ATTRIB_CONST_ROUND>(edge)->radius();
    for (blend_end const end : {at_start, at_end})
      std::ranges::copy(slopes_above(foot, end, radius, up_to_the_other_end), std::back_inserter(found));
  }
  return found;
}

// A box with one side in the blended face, from the far edge down past the notch, and as deep as
// the ball is wide from its centre.
BODY* make_filler(notch const& gap, double depth, BODY const* body) {
  std::vector<QELposition> corners;
  for (QELposition const& end : {gap.from, gap.to}) {
    for (double const below : {0.0, 1.0}) {
      for (double const inside : {0.0, depth}) corners.push_back(end + below * gap.down + inside * gap.inwards);
    }
  }
  BODY* const filler = make_hull(corners);
  place_like(filler, body);
  return filler;
}

// Where the fillet would stand in front of the notch.
BODY* make_front(notch const& gap, double radius, BODY const* body) {
  std::vector<QELposition> corners = gap.outline;
  // Raised a little over the far edge, by a tenth of the filler's height, so that the front does
  // not end level with what it has to trim.
  for (QELposition const& end : {gap.from, gap.to}) corners.push_back(end - 0.1 * gap.down);
  std::vector<QELposition> const behind = corners;
  // The outline is spread from 2 radii before the face to a tenth of one behind it. With a radius
  // of 5 that is 10 and 0.5. The overlap keeps the front from merely touching the face in which
  // the notch is.
  for (QELposition& corner : corners) corner -= 2.0 * radius * gap.inwards;
  for (QELposition const& corner : behind) corners.push_back(corner + 0.1 * radius * gap.inwards);
  BODY* const front = make_hull(corners);
  place_like(front, body);
  return front;
}

}  // namespace

bool rests_on_notched_edge(ENTITY_LIST const& blended) { return !notches_beyond(blended).empty(); }

bool fills_up_to_notched_edge(ENTITY_LIST const& blended) {
  std::vector<notch> const notches = notches_beyond(blended, /*convex=*/false);
  // One notch that is not convex rules out the whole edge, since the hull made for its front would
  // also cut away fillet beside it.
  return !notches.empty() && std::ranges::all_of(notches, &notch::is_convex);
}

bool fills_up_to_sloping_edge(ENTITY_LIST const& blended) { return !slopes_above(blended).empty(); }

EDGE* find_foot_below_slope(ENTITY_LIST const& blended) {
  for (ENTITY* entity : blended) {
    // Each edge is tried as if it were the only one to be blended. Slopes that run right across to
    // the other end count here too.
    if (is_EDGE(entity) && !slopes_above(ENTITY_LIST{entity}, /*up_to_the_other_end=*/true).empty())
      return static_cast<EDGE*>(entity);
  }
  return nullptr;
}

void blend_past_notches(BODY* body, ENTITY_LIST const& blended,
                        std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  // The first entity has to carry a constant round. Its radius serves for the fillers and the
  // fronts alike.
  double const radius = find<ATTRIB_CONST_ROUND>(blended.first())->radius();
  auto const fill = [&](std::vector<notch> const& notches, BODY* copy) {
    for (notch const& gap : notches) check_outcome(api_unite(make_filler(gap, radius, body), copy));
  };
  // The gaps hold positions and no pointers into the body, so they can be found on this and then
  // filled on the copy.
  if (std::vector<notch> const notches = notches_beyond(blended); !notches.empty())
    return fix_on_reshaped_copy(body, blended, blend, [&](BODY* copy) { fill(notches, copy); });
  std::vector<notch> notches = notches_beyond(blended, /*convex=*/false);
  // Slopes are looked for only if the far edge has no notches, so a wall with both gets just its
  // notches filled.
  if (notches.empty()) notches = slopes_above(blended);
  auto const trim = [&](BODY* added) {
    for (notch const& gap : notches) check_outcome(api_subtract(make_front(gap, radius, body), added));
  };
  fill_on_reshaped_copy(
      body, blended, blend, [&](BODY* copy) { fill(notches, copy); }, trim);
}

}  // namespace qel
