#include "blnd/blend_api/src/crowded_sides.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/near_end_walls.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct crowded_side {
  QELposition on_wall;
  QELunit_vector ahead;  // out of the wall
  double way;            // by which it has to lie farther back
  QELunit_vector out;    // of the side
  // What lies farther from the side is not touched: another gusset, say, or older rounds on the far side of this one.
  double below, above;
  double spare;  // by which the gusset is made thicker, as if those were not there
  bool is_thick;
};

// The only face at that end beside those of the edge, if that is a plane.
FACE* wall_at(EDGE const* edge, VERTEX const* end) {
  std::vector<FACE*> faces = faces_around(end);
  std::erase_if(faces, [&](FACE const* face) { return edge->coedge(face) != nullptr; });
  return faces.size() == 1 && is_PLANE(faces.front()->geometry()) ? faces.front() : nullptr;
}

// The edge of the wall along the top of the gusset, which reaches across that.
COEDGE const* top_end(COEDGE const* rim, blend_end end) {
  return end == at_start ? rim->partner()->next() : rim->partner()->previous();
}

// Whether an older round lies beyond the top. Carried on through the wall, or beside a ball that comes to it, that
// would be in the way.
bool is_rounded_beyond(COEDGE const* rim, blend_end end) {
  COEDGE const* const across = top_end(rim, end);
  FACE const* const beyond = face_across(end == at_start ? across->next() : across->previous());
  return beyond && !is_PLANE(beyond->geometry());
}

// How much of a line across the side, from the end of the edge, its blend takes.
std::optional<double> share_of(EDGE const* edge, FACE const* side, QELunit_vector const& line) {
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  double const lean = cross(edge_mid_dir(edge), line).len();
  if (!contacts || lean < QELresfit) return std::nullopt;
  blend_side const which = side_coedge(edge, left_side)->face() == side ? left_side : right_side;
  return cross((*contacts)[which] - edge_mid_pos(edge), edge_mid_dir(edge)).len() / lean;
}

std::optional<crowded_side> crowded_side_at(COEDGE const* rim, blend_end end, ENTITY_LIST const& blended) {
  auto const step = [&](COEDGE const* from) { return end == at_start ? from->previous() : from->next(); };
  COEDGE const *const wing = step(rim), *const foot = step(wing);
  VERTEX const* const corner = end == at_start ? rim->start() : rim->end();
  FACE* const wall = wall_at(rim->edge(), corner);
  if (!wall || !is_PLANE(rim->face()->geometry()) || !blended.contains(foot->edge()) || foot == rim ||
      blend_edge_convexity(foot->edge()) != concave_edge_class || !is_linear_edge(foot->edge()) ||
      !is_linear_edge(wing->edge()) || face_across(wing) != wall || blended.contains(wing->edge()) ||
      blend_edge_convexity(wing->edge()) != concave_edge_class)
    return std::nullopt;
  QELunit_vector const across = end == at_start ? -coedge_start_dir(wing) : coedge_end_dir(wing);
  std::optional<double> const above = share_of(rim->edge(), rim->face(), across),
                              below = share_of(foot->edge(), rim->face(), across);
  double const land = wing->edge()->length();
  if (!above || !below || *above + *below < land + QELresabs) return std::nullopt;
  // The side gets wider towards the wall, or there would be as little room farther out.
  QELunit_vector const ahead = sg_get_face_normal(wall, corner->position());
  auto const rise = [&](COEDGE const* edge) {
    QELunit_vector const along = coedge_mid_dir(edge);
    double const approach = dot(along, ahead);
    return std::fabs(approach) < QELresfit ? 0.0 : dot(along, across) / approach;
  };
  double const growth = rise(rim) - rise(foot);
  if (growth < QELresfit) return std::nullopt;
  // A ball that passes the far edge of the top rests on that.
  constexpr double clearly = 1.05;
  double const own = reach_of_blend(rim->edge()), thickness = top_end(rim, end)->edge()->length();
  // If it has come to an older round beyond that before it crowded the side, it goes on resting on the border.
  bool const is_rounded = is_rounded_beyond(rim, end);
  double const full_round = 0.5 * (thickness + own);
  if (is_rounded && own > full_round + QELresabs && (*above + *below) * full_round < land * own) return std::nullopt;
  double const spare = own + reach_of_blend(foot->edge());
  return crowded_side{corner->position(),
                      ahead,
                      spare + (*above + *below - land) / growth,
                      coedge_mid_norm(rim),
                      0.5 * thickness,
                      2.0 * reach_of_blend(foot->edge()),
                      2.0 * own,
                      thickness > clearly * own || is_rounded};
}

std::optional<crowded_side> find_crowded_side(ENTITY_LIST const& blended) {
  std::optional<crowded_side> found;
  for (ENTITY* entity : blended) {
    EDGE const* const rim = entity_cast<EDGE>(entity);
    if (!rim || !find<ATTRIB_CONST_ROUND>(rim) || !is_linear_edge(rim)) return std::nullopt;
    if (found || blend_edge_convexity(rim) != convex_edge_class) continue;
    for (COEDGE const* side : coedges_of(rim)) {
      for (blend_end const end : {at_start, at_end}) {
        if (!found) found = crowded_side_at(side, end, blended);
      }
    }
  }
  auto const ends_there = [&](ENTITY* entity) {
    return std::ranges::any_of(vertices_of(static_cast<EDGE*>(entity)), [&](VERTEX const* end) {
      return std::fabs(dot(end->position() - found->on_wall, found->ahead)) < QELresabs;
    });
  };
  return found && std::ranges::all_of(blended, ends_there) ? found : std::nullopt;
}

}  // namespace

bool crowd_a_side_at_its_wall(ENTITY_LIST const& blended) {
  return blended.iteration_count() > 1 && find_crowded_side(blended).has_value();
}

void blend_past_crowded_side(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  crowded_side const side = find_crowded_side(blended).value();
  bool const is_alone = side.is_thick && std::ranges::all_of(blended, [&](ENTITY* entity) {
                          double const height = dot(edge_mid_pos(static_cast<EDGE*>(entity)) - side.on_wall, side.out);
                          return height > -QELresabs && height < QELresabs;
                        });
  auto const cut_at_wall = [&](BODY* part) {
    check_outcome(api_intersect(make_space_before(side.on_wall, side.ahead, body), part));
  };
  auto const move_out = [&](BODY* copy) {
    auto const move_cut = [&](QELposition const& on_cut, QELunit_vector const& out, double way) {
      std::vector<FACE*> cuts = faces_of(copy);
      std::erase_if(cuts, [&](FACE const* face) {
        return !is_PLANE(face->geometry()) || !parallel(sg_get_face_normal(face, on_cut), out) ||
               std::fabs(as<plane>(face->geometry()->equation()).signed_distance(on_cut)) > QELresabs;
      });
      if (cuts.empty()) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, on_cut);
      for (FACE* cut : cuts) move_wall(cut, way * out);
    };
    cut_at_wall(copy);
    if (is_alone) {
      QELposition const inside = side.on_wall - side.below * side.out;
      check_outcome(api_intersect(make_space_before(inside, side.out, body), copy));
      check_outcome(api_intersect(make_space_before(side.on_wall + side.above * side.out, -side.out, body), copy));
      move_cut(inside, -side.out, side.spare);
    }
    move_cut(side.on_wall, -side.ahead, side.way);
  };
  change_part_on_reshaped_copy(body, blended, blend, move_out, cut_at_wall, cut_at_wall);
}

}  // namespace qel
