#include "blnd/blend_api/src/slanting_ends.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Where a fillet ends on the copy.
enum class fillet_end {
  at_corner,  // where the floor's end begins
  on_plane    // as far as the plane at the floor's end goes, if the fillet comes there along that
};

bool is_on_shaft(FACE const* face, QELposition const& at) {
  surface const& wall = face->geometry()->equation();
  return is_cylinder(&wall) && dot(sg_get_face_normal(face, at), at - as<cone>(wall).base.centre) > 0.0;
}

// Where the floor ends square at a plane. It may also be the wall of a shaft, up to a plane through the axis.
struct end_of_floor {
  COEDGE const* last;       // of the floor
  QELposition corner, far;  // The fillet ends at the first.
  double reach;
  bool is_passed_low = false;  // The ball passes the plane without coming to rest on it.

  QELunit_vector up() const { return coedge_mid_norm(last); }
  QELunit_vector outwards() const { return coedge_mid_norm(last->partner()); }
  double depth() const { return 0.05 * reach; }  // of what no ball comes to
  cone const* shaft() const {
    surface const& floor = last->face()->geometry()->equation();
    return is_cylinder(&floor) ? &as<cone>(floor) : nullptr;
  }
};

// What lies beyond the plane at the end of a floor. Of a shaft, it is only this side of the axis: the wall may come
// round to the other one.
class space_beyond {
 public:
  explicit space_beyond(end_of_floor const& end) : place_(end.far), outwards_(end.outwards()), up_(end.up()) {
    if (cone const* const shaft = end.shaft()) axis_ = shaft->base.centre;
  }

  BODY* make(BODY const* body) const {
    BODY* const space = make_space_before(place_, outwards_, body);
    if (axis_) check_outcome(api_intersect(make_space_before(*axis_, up_, body), space));
    return space;
  }

 private:
  QELposition place_;
  QELunit_vector outwards_, up_;
  std::optional<QELposition> axis_;
};

// How far a line on a face, and on a surface across that, goes on from a point before it comes to one of these edges.
double length_up_to(std::vector<EDGE*> const& edges, surface const& across, QELposition const& from,
                    QELunit_vector const& direction) {
  double length = std::numeric_limits<double>::infinity();
  for (EDGE const* edge : edges) {
    curve_surf_list const hits = int_cur_sur(edge->geometry()->equation(), across, curve_bounds(edge->curve_range()));
    for (curve_surf_int const& hit : records_of(hits)) {
      double const along = dot(hit.int_point - from, direction);
      if (along > QELresabs) length = std::min(length, along);
    }
  }
  return std::isfinite(length) ? length : 0.0;
}

// Beside a rounded rim that bends round, a wall may run out into a point on the plane. A ball that is too wide to come
// up on to the plane there passes lowest halfway to where the rim comes back to the wall, and would go down again
// beyond that.
std::optional<QELposition> place_passed_low(end_of_floor const& end, double radius) {
  COEDGE const* const on_plane = end.last->partner();
  bool const starts_here = same_point(coedge_start_pos(on_plane), end.corner);
  EDGE* const rim = (starts_here ? on_plane->previous() : on_plane->next())->edge();
  QELunit_vector const back = normalise(end.corner - end.far);
  double const length = length_up_to({rim}, end.last->face()->geometry()->equation(), end.corner, back);
  QELposition const middle = end.corner + 0.5 * length * back;
  bool const comes_up = point_in_face(middle + radius * end.up(), on_plane->face()) != point_outside_face;
  return length > 0.0 && !comes_up ? std::optional(middle) : std::nullopt;
}

void add_ends_at(EDGE const* edge, VERTEX const* vertex, fillet_end where, std::vector<end_of_floor>& ends) {
  for (COEDGE const* side : coedges_of(edge)) {
    COEDGE const* const last = side->end() == vertex ? side->next() : side->previous();
    FACE const* const beyond = face_across(last);
    bool const is_floor = is_PLANE(side->face()->geometry()) || is_on_shaft(side->face(), vertex->position());
    if (!is_floor || !beyond || !is_PLANE(beyond->geometry()) || !is_linear_edge(last->edge()) ||
        blend_edge_convexity(last->edge()) != convex_edge_class)
      continue;
    end_of_floor end{last, vertex->position(), (last->start() == vertex ? last->end() : last->start())->position(),
                     3.0 * reach_of_blend(edge)};
    QELunit_vector const onwards = edge_dir_at(edge, vertex), back = normalise(end.corner - end.far);
    if (biparallel(onwards, end.outwards(), QELresnor) || std::fabs(dot(end.up(), end.outwards())) > QELresnor)
      continue;
    if (biparallel(onwards, back, QELresnor)) {
      bool const ends_in_point = !end.shaft() && antiparallel(edge->start() == vertex ? onwards : -onwards, back);
      std::optional<QELposition> const low =
          ends_in_point ? place_passed_low(end, find<ATTRIB_CONST_ROUND>(edge)->radius()) : std::nullopt;
      end.is_passed_low = low.has_value();
      if (low)
        end.corner = *low;
      else if (where == fillet_end::on_plane)
        end.corner =
            end.corner + length_up_to(edges_of(beyond), side->face()->geometry()->equation(), end.corner, back) * back;
    }
    ends.push_back(end);
  }
}

std::vector<end_of_floor> ends_of_floors(ENTITY_LIST const& blended, fillet_end where) {
  std::vector<end_of_floor> ends;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    if (!find<ATTRIB_CONST_ROUND>(edge) || blend_edge_convexity(edge) != concave_edge_class) return {};
    for (VERTEX const* vertex : vertices_of(edge)) {
      auto const is_blended = [&](EDGE* each) { return blended.contains(each); };
      if (std::ranges::count_if(edges_around(vertex), is_blended) == 1) add_ends_at(edge, vertex, where, ends);
    }
  }
  return ends;
}

// What bounds the plane, as the outline of a prism that stands on it.
profile outline_of_plane(end_of_floor const& end, QELtransf const& to_plane) {
  profile outline;
  COEDGE const* const first = end.last->partner();
  COEDGE const* side = first;
  do {
    auto const place = [&](QELposition const& point) {
      QELposition const flat = point * to_plane;
      return profile_point{flat.x(), flat.y()};
    };
    profile_corner corner{place(coedge_start_pos(side))};
    if (!is_linear_edge(side->edge())) {
      curve const& path = side->edge()->geometry()->equation();
      bool const is_arc = is_ellipse(&path) && as<ellipse>(path).radius_ratio == 1.0;
      // The shape matters only beside the floor.
      bool const bounds_floor = side == first->next() || side == first->previous();
      if (!is_arc && bounds_floor) bl_sys_error(BL_UNFIN_SHEET);
      if (is_arc) corner.via = place(coedge_mid_pos(side));
    }
    outline.push_back(corner);
    side = side->next();
  } while (side != first);
  return outline;
}

// On the plane, and as wide as that.
BODY* make_plate(end_of_floor const& end, double low, double high, BODY const* body) {
  QELtransf const from_plane = coordinate_transf(end.far, end.up(), cross(end.outwards(), end.up()));
  BODY* const plate = make_prism(outline_of_plane(end, from_plane.inverse()), low, high);
  move_body(plate, from_plane);
  place_like(plate, body);
  return plate;
}

// All that lies below the floor, carried on beyond its end. Not where the plane goes on above the floor.
BODY* make_floor_beyond(end_of_floor const& end, BODY const* body) {
  QELunit_vector const up = end.up(), along = normalise(end.far - end.corner);
  BODY* const floor = make_plate(end, 0.0, end.reach, body);
  COEDGE const* const on_plane = end.last->partner();
  bool const by_next = same_point(on_plane->end()->position(), end.far);
  QELunit_vector const next = by_next ? coedge_start_dir(on_plane->next()) : -coedge_end_dir(on_plane->previous());
  check_outcome(
      api_intersect(end.shaft() ? make_core(*end.shaft(), body) : make_space_before(end.far, -up, body), floor));
  check_outcome(api_intersect(make_space_before(end.corner, along, body), floor));
  // The plane may be wider than what stands on it there, and carry another wall.
  if (end.is_passed_low) check_outcome(api_intersect(make_space_before(end.far - end.depth() * up, up, body), floor));
  if (dot(next, up) > QELresnor) check_outcome(api_intersect(make_space_before(end.far, -along, body), floor));
  return floor;
}

// The fillets go on along the plane.
void mark_feet_beyond(end_of_floor const& end, BODY const* copy) {
  double const length = distance(end.corner, end.far);
  auto const is_on_line = [&](VERTEX const* vertex) {
    QELposition const place = vertex->position();
    return distance(end.corner, place) + distance(place, end.far) < length + QELresabs;
  };
  ENTITY_LIST chain, before;
  for (EDGE* edge : edges_of(copy)) {
    if (!find<ATTRIB_BLEND>(edge) && std::ranges::all_of(vertices_of(edge), is_on_line) &&
        blend_edge_convexity(edge) == concave_edge_class)
      chain.add(edge);
  }
  for (ENTITY const* foot : chain) {
    for (VERTEX const* vertex : vertices_of(foot)) {
      for (EDGE* edge : edges_around(vertex)) {
        if (find<ATTRIB_BLEND>(edge)) before.add(edge);
      }
    }
  }
  chain.add(before);
  ENTITY_LIST marked;
  if (!before.empty()) carry_rounds_along(chain, marked);
}

void blend_on_longer_floors(BODY* body, ENTITY_LIST const& blended, fillet_end where, fix_all const& blend) {
  std::vector<end_of_floor> const ends = ends_of_floors(blended, where);
  if (ends.empty() || !is_solid_body(body)) bl_sys_error(BL_UNFIN_SHEET);
  std::vector<space_beyond> const spaces(ends.begin(), ends.end());
  auto const go_on = [&](BODY* copy) {
    for (space_beyond const& space : spaces) {
      BODY* const beyond = space.make(body);
      check_outcome(api_intersect(copy_body_from_body(copy), beyond));
      if (beyond->lump()) bl_sys_error(BL_UNFIN_SHEET);
      delete_body(beyond);
    }
    for (end_of_floor const& end : ends) {
      // The ball passes over the holes in the plane, too.
      bool const has_holes = end.last->partner()->face()->loop()->next() != nullptr;
      if (end.is_passed_low && has_holes) check_outcome(api_unite(make_plate(end, -end.depth(), 0.0, body), copy));
    }
    for (end_of_floor const& end : ends) check_outcome(api_unite(make_floor_beyond(end, body), copy));
    if (where == fillet_end::on_plane) {
      for (end_of_floor const& end : ends) mark_feet_beyond(end, copy);
    }
  };
  auto const keep_to_this_side = [&](BODY* added) {
    for (space_beyond const& space : spaces) check_outcome(api_subtract(space.make(body), added));
  };
  fill_on_reshaped_copy(body, blended, blend, go_on, keep_to_this_side);
}

}  // namespace

bool come_to_ends_at_slant(ENTITY_LIST const& blended) {
  auto const rests_on_far_edge = [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    EDGE* const far = edge && is_linear_edge(edge) ? find_edge_passed_by_ball(edge) : nullptr;
    return far && !bl_edge_mid_smooth(far);
  };
  return !ends_of_floors(blended, fillet_end::at_corner).empty() && std::ranges::none_of(blended, rests_on_far_edge);
}

bool pass_planes_low(ENTITY_LIST const& blended) {
  return std::ranges::any_of(ends_of_floors(blended, fillet_end::at_corner), &end_of_floor::is_passed_low);
}

void blend_past_ends_of_floors(BODY* body, ENTITY_LIST const& blended,
                               std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  retry_allowance const allowance;
  auto const make = [&](fillet_end where) {
    return record_run([&] { blend_on_longer_floors(body, blended, where, blend); }).result;
  };
  outcome const made = make(fillet_end::at_corner);
  if (!made.ok() && !(allowance.left() && make(fillet_end::on_plane).ok())) check_outcome(made);
}

}  // namespace qel
