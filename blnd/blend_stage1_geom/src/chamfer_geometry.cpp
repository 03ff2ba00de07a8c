// Chooses how a chamfer's geometry is made, and makes it directly between a plane and a cylinder.

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_stage1_geom/src/chamfer_supported_surfaces.hpp"
#include "blnd/blend_stage1_geom/src/chamfer_supports.hpp"
#include "blnd/blend_stage1_geom/src/chamfer_surface.hpp"
#include "blnd/blend_stage1_geom/src/parametric_chamfer.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

template <class Surface>
Surface outward_surface(FACE const* face) {
  auto const& stored = static_cast<Surface const&>(face->geometry()->equation());
  return face->sense() == REVERSED ? -stored : stored;
}

// An elliptical edge between a plane and a cylinder.
class cylinder_rim {
 public:
  static ffblend_geom_ptr geometry_of(ATTRIB_CONST_CHAMFER& chamfer) {
    EDGE const* const edge = chamfer.blended_edge();
    if (!edge || !is_ELLIPSE(edge->geometry())) return nullptr;
    // A wide chamfer may rest on faces further on.
    if (!edge->coedge(chamfer.left_face()) || !edge->coedge(chamfer.right_face())) return nullptr;
    for (blend_side const side : {left_side, right_side}) {
      if (is_cylinder(&chamfer.side_face(side)->geometry()->equation()) &&
          is_PLANE(chamfer.side_face(opposite(side))->geometry())) {
        return cylinder_rim(chamfer, side).geometry();
      }
    }
    return nullptr;
  }

 private:
  cylinder_rim(ATTRIB_CONST_CHAMFER& chamfer, blend_side wall_side)
      : chamfer_(chamfer),
        edge_(chamfer.blended_edge()),
        wall_side_(wall_side),
        wall_(outward_surface<cone>(chamfer.side_face(wall_side))),
        flat_(outward_surface<plane>(chamfer.side_face(opposite(wall_side)))),
        wall_range_(wall_side == left_side ? chamfer.left_range() : chamfer.right_range()),
        flat_range_(wall_side == left_side ? chamfer.right_range() : chamfer.left_range()) {}

  ffblend_geom_ptr geometry() const {
    bool const inwards = (wall_.cosine_angle < 0.0) != chamfer_.convex();
    if (inwards && wall_.base.major_axis_length() - QELresabs < flat_range_) return nullptr;

    bool const circular = as<ellipse>(edge_->geometry()->equation()).circular();
    if (circular && biparallel(wall_.base.normal, flat_.normal)) {
      return edge_->start() == edge_->end() ? square(inwards) : nullptr;
    }
    bool const ruled = chamfers_may_be_ruled() && wall_.circular() && is_supported_ruled_surface(&chamfer_);
    return ruled ? oblique() : nullptr;
  }

  // A cone between two whole circles.
  ffblend_geom_ptr square(bool inwards) const {
    QELposition const flat_centre = wall_.base.centre - flat_.signed_distance(wall_.base.centre) * flat_.normal;
    QELposition const wall_centre = flat_centre + (chamfer_.convex() ? -wall_range_ : wall_range_) * flat_.normal;
    QELvector const wall_axis = -wall_.base.major_axis;
    QELvector const flat_axis = wall_axis + (inwards ? -flat_range_ : flat_range_) * normalise(wall_axis);
    QELposition const on_wall = wall_centre + wall_axis;

    std::unique_ptr<surface> const slope =
        revolved_chamfer(ellipse(flat_centre, flat_.normal, flat_axis), on_wall - (flat_centre + flat_axis),
                         flat_.normal + wall_.point_normal(on_wall));

    plane const section = chamfer_.def_plane();
    bool const anticlockwise = triple_product(section.root_point - flat_centre, section.normal, flat_.normal) > 0.0;
    QELvector const turn = anticlockwise ? flat_.normal : -flat_.normal;
    QELinterval const whole(-QEL_PI, QEL_PI);
    auto const spring = [&](blend_side side) {
      bool const wall = (side == left_side) == (wall_side_ == left_side);
      return point_cur(
          ellipse(wall ? wall_centre : flat_centre, side == left_side ? -turn : turn, wall ? wall_axis : flat_axis),
          whole);
    };
    return make_handle<ffblend_geom>(spring(left_side), spring(right_side),
                                     point_cur(ellipse(wall_centre, turn, flat_axis), whole), slope.get());
  }

  // Where the straight chamfer that leads on from one end of the edge has its springs.
  struct rim_end {
    QELunit_vector tangent;
    QELposition on_wall;
    QELposition on_flat;
    QELvector wall_normal;  // of either sense
  };

  std::optional<rim_end> end_at(QELposition const& vertex, QELunit_vector const& tangent) const {
    bool const upwards = (dot(wall_.base.normal, flat_.normal) >= 0.0) == chamfer_.convex();
    QELvector const axis = upwards ? wall_.base.normal : -wall_.base.normal;
    QELvector const wall_normal = cross(axis, tangent);
    QELunit_vector const into_flat =
        normalise(wall_side_ == left_side ? cross(tangent, flat_.normal) : cross(flat_.normal, tangent));
    if (wall_normal.is_zero() || into_flat.is_zero()) return std::nullopt;

    QELunit_vector const into_wall = normalise(cross(wall_normal, tangent));
    QELposition const on_wall = vertex + wall_range_ / dot(axis, into_wall) * axis;
    return rim_end{tangent, on_wall, on_wall + flat_range_ * into_flat - wall_range_ * into_wall, wall_normal};
  }

  // Where both springs are at one place along the edge.
  struct rim_section {
    QELposition on_wall;
    QELposition on_flat;
    QELunit_vector tangent;  // of the edge
    double length = 0.0;     // of both springs up to here, on the average
  };

  rim_section section_at(double t) const {
    auto const contact = [&](blend_side side, double range) {
      FACE* face = chamfer_.side_face(side);
      std::unique_ptr<surface> support = chamfer_support_surface(chamfer_, side);
      chamfer_point found;
      iterate_to_chamfer_point(face, support, edge_param_pos(edge_, t), edge_param_dir(edge_, t), range, side, found,
                               /*cross_edges=*/false);
      return found.position;
    };
    return {contact(wall_side_, wall_range_), contact(opposite(wall_side_), flat_range_), edge_param_dir(edge_, t)};
  }

  // Where the faces end aslant, the straight chamfers leave off a little before the edge does, or after.
  std::vector<rim_section> sections_between(rim_end const& start, rim_end const& end, int pieces) const {
    auto const param = [&](int i) { return edge_->param_range().interpolate(static_cast<double>(i) / pieces); };
    std::vector<double> lengths(pieces + 1, 0.0);
    for (int i = 1; i <= pieces; ++i) {
      lengths[i] = lengths[i - 1] + distance(edge_param_pos(edge_, param(i - 1)), edge_param_pos(edge_, param(i)));
    }
    double const from = dot(start.on_wall - edge_->start_pos(), start.tangent);
    double const to = lengths[pieces] + dot(end.on_wall - edge_->end_pos(), end.tangent);
    double const clearance = 0.5 * lengths[pieces] / pieces;

    std::vector<rim_section> sections{{start.on_wall, start.on_flat, start.tangent}};
    for (int i = 0; i <= pieces; ++i) {
      if (lengths[i] > from + clearance && lengths[i] < to - clearance) sections.push_back(section_at(param(i)));
    }
    sections.push_back({end.on_wall, end.on_flat, end.tangent});
    std::size_t const overtaken = count_overtaken(sections, at_start, from);
    std::size_t const overtaking = count_overtaken(sections, at_end, lengths[pieces] - to);
    std::size_t const last = std::max(sections.size() - 1 - overtaking, 1 + overtaken);
    sections.erase(sections.begin() + last, sections.end() - 1);
    sections.erase(sections.begin() + 1, sections.begin() + 1 + overtaken);
    measure_springs(sections);
    return sections;
  }

  // How many sections next to an end the springs must leave out. On the inside of a tight bend, a straight chamfer that
  // goes on past the end of the edge, here by `excess`, gets ahead of the next contacts. A smooth spring leads from it
  // only to one that lies between the directions at both.
  static std::size_t count_overtaken(std::vector<rim_section> const& sections, blend_end from, double excess) {
    auto const nth = [&](std::size_t i) -> rim_section const& {
      return sections[from == at_start ? i : sections.size() - 1 - i];
    };
    rim_section const& first = nth(0);
    auto const way_to = [&](rim_section const& next) {
      return from == at_start ? next.on_flat - first.on_flat : first.on_flat - next.on_flat;
    };
    // To one nearby it would have to turn sharply, as it has not turned yet where the edge has.
    constexpr double times_excess = 4.0;
    bool const turns_evenly = chamfers_turn_evenly_into_corners();
    double const least_lead = turns_evenly ? std::max(times_excess * excess, 0.0) : 0.0;
    auto const leads_on = [&](rim_section const& next) { return dot(way_to(next), first.tangent) > least_lead; };
    auto const is_led_to = [&](rim_section const& next) {
      return dot(normalise(way_to(next)), first.tangent) > dot(next.tangent, first.tangent);
    };
    std::size_t const inner = sections.size() - 2;
    std::size_t count = 0;
    while (turns_evenly && 2 * count + 1 < inner && !leads_on(nth(1 + count))) ++count;
    if (leads_on(nth(1 + count))) return count;
    while (count < inner && !is_led_to(nth(1 + count))) ++count;
    return count;
  }

  // Round a tight bend a spring is much longer than the edge, and beyond the end of that it is not. Measured along the
  // edge it would slow down there so suddenly that its interpolation overshoots and turns back.
  static void measure_springs(std::vector<rim_section>& sections) {
    for (std::size_t i = 1; i < sections.size(); ++i) {
      rim_section const& last = sections[i - 1];
      sections[i].length = last.length + 0.5 * (distance(last.on_wall, sections[i].on_wall) +
                                                distance(last.on_flat, sections[i].on_flat));
    }
  }

  static intcurve flat_spring(std::vector<rim_section> const& sections, rim_end const& start, rim_end const& end) {
    std::vector<QELposition> points;
    std::vector<double> params;
    for (rim_section const& each : sections) points.push_back(each.on_flat), params.push_back(each.length);
    QELvector const leaving = first_speed(points, params) * start.tangent,
                    arriving = last_speed(points, params) * end.tangent;
    return intcurve(new exact_int_cur(bs3_curve_interp_knots(points, params, &leaving, &arriving)));
  }

  intcurve wall_spring(std::vector<rim_section> const& sections, rim_end const& start, rim_end const& end) const {
    // The middle of the edge tells which way round the cylinder the ends are joined.
    QELpar_pos const middle = wall_.param(edge_->mid_pos());
    auto const direction = [&](rim_end const& at) {
      surface_foot const foot = wall_.find_foot(at.on_wall, middle);
      if (!same_point(foot.point, at.on_wall) || !biparallel(foot.normal, at.wall_normal))
        bl_sys_error(BL_CHAMF_ERR, edge_);
      return QELpar_vec(QELpar_dir(wall_.param_dir(at.tangent, foot.uv)));
    };
    std::vector<QELpar_pos> points;
    std::vector<double> params;
    for (rim_section const& each : sections)
      points.push_back(wall_.param(each.on_wall, middle)), params.push_back(each.length);
    return intcurve(
        new par_int_cur(wall_, bs2_curve_interp_knots(points, params, first_speed(points, params) * direction(start),
                                                      last_speed(points, params) * direction(end))));
  }

  template <class Point>
  static double first_speed(std::vector<Point> const& points, std::vector<double> const& params) {
    return (points[1] - points[0]).len() / (params[1] - params[0]);
  }
  template <class Point>
  static double last_speed(std::vector<Point> const& points, std::vector<double> const& params) {
    std::size_t const last = points.size() - 1;
    return (points[last] - points[last - 1]).len() / (params[last] - params[last - 1]);
  }

  struct spring_pair {
    intcurve on_wall;
    intcurve on_flat;
  };

  // Where the angle between the faces changes quickly, it takes more sections for the springs to keep their ranges.
  spring_pair springs_between(rim_end const& start, rim_end const& end) const {
    constexpr int fewest_pieces = 16, most_pieces = 256;
    std::vector<rim_section> sections = sections_between(start, end, fewest_pieces);
    for (int pieces = fewest_pieces;; pieces *= 2) {
      spring_pair const springs{wall_spring(sections, start, end), flat_spring(sections, start, end)};
      if (pieces == most_pieces) return springs;
      sections = sections_between(start, end, 2 * pieces);
      if (keep_ranges(springs, sections)) return springs;
    }
  }

  bool keep_ranges(spring_pair const& springs, std::vector<rim_section> const& sections) const {
    constexpr double share_of_range = 1e-4;
    auto const passes = [](intcurve const& spring, double at, QELposition const& contact, double range) {
      return distance(spring.eval_position(spring.param(contact, at)), contact) < share_of_range * range;
    };
    return std::ranges::all_of(sections, [&](rim_section const& each) {
      return passes(springs.on_wall, each.length, each.on_wall, wall_range_) &&
             passes(springs.on_flat, each.length, each.on_flat, flat_range_);
    });
  }

  // A ruled surface that joins the straight chamfers at the two ends.
  ffblend_geom_ptr oblique() const {
    std::optional<rim_end> const start = end_at(edge_->start_pos(), normalise(edge_->start_deriv()));
    std::optional<rim_end> const end = end_at(edge_->end_pos(), normalise(edge_->end_deriv()));
    if (!start || !end) return nullptr;

    auto const [on_wall, on_flat] = springs_between(*start, *end);
    spline const ruled(new ruled_spl_sur(wall_side_ == left_side ? on_flat : on_wall,
                                         wall_side_ == left_side ? on_wall : on_flat, OPEN));
    std::unique_ptr<curve> const left = ruled.u_param_line(1.0), right = ruled.u_param_line(0.0);
    if (!left || !right) return nullptr;
    QELinterval const unit(0.0, 1.0);
    return make_handle<ffblend_geom>(point_cur(left->negate(), -unit), point_cur(*right, unit),
                                     point_cur(*ruled.u_param_line(0.5), unit), &ruled);
  }

  ATTRIB_CONST_CHAMFER& chamfer_;
  EDGE const* edge_;
  blend_side wall_side_;
  cone wall_;
  plane flat_;
  double wall_range_;
  double flat_range_;
};

// ---- Where one chamfer goes smoothly into the next

// Whether the edge beside the joint leaves the plane square to the blended edge, within the chamfer's reach.
bool ends_aslant(COEDGE const* beside, bool arrives, plane const& across, double reach) {
  QELinterval const range = arrives ? -beside->param_range() : beside->param_range();
  auto const point = [&](double share) {
    double const t = range.interpolate(share);
    return coedge_param_pos(beside, arrives ? -t : t);
  };
  double const length = 2.0 * distance(point(0.0), point(0.5));
  double const height = across.signed_distance(point(reach < length ? reach / length : 1.0));
  return std::fabs(height) > QELresabs;
}

// Whether a spring runs on past the joint, since the faces there do not end square to the edge. Only slices that follow
// the next edge lead to the next chamfer.
bool runs_past_joint(ATTRIB_CONST_CHAMFER const& chamfer, blend_edge const& own, blend_end end) {
  blend_edge const* const next = own.continuation(end);
  if (!next || (is_STRAIGHT(own.edge->geometry()) && is_STRAIGHT(next->edge->geometry()))) return false;
  plane const across = end == at_start ? plane(edge_start_pos(own.edge), edge_start_dir(own.edge))
                                       : plane(edge_end_pos(own.edge), edge_end_dir(own.edge));
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    COEDGE const* const coedge = side_coedge(own.edge, side);
    bool const arrives = (side == left_side) == (end == at_start);
    COEDGE const* const beside = !coedge ? nullptr : arrives ? coedge->previous() : coedge->next();
    double const reach = side == left_side ? chamfer.left_range() : chamfer.right_range();
    return beside && beside->edge() != next->edge && beside->edge()->geometry() &&
           ends_aslant(beside, arrives, across, reach);
  });
}

bool runs_past_joint(ATTRIB_CONST_CHAMFER const& chamfer) {
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const own = graph ? graph->find_edge(chamfer.blended_edge()) : nullptr;
  // Standard chamfers are made to meet each other.
  auto const is_parametric = [](blend_edge const* each) {
    auto* const other = find<ATTRIB_CONST_CHAMFER>(each->edge);
    return other && !has_standard_surface(*other);
  };
  return own && std::ranges::any_of(own->seq->edges(), is_parametric) &&
         (runs_past_joint(chamfer, *own, at_start) || runs_past_joint(chamfer, *own, at_end));
}

// Whether the spring comes back from `beyond`, a part of the same surface that carries the next chamfer, to the face
// beside its own edge. The two chamfers then meet where the faces do.
bool returns_to_own_face(ATTRIB_CONST_CHAMFER const& chamfer, blend_side side, FACE const* beyond) {
  FACE* const own_face = chamfer.side_face(side);
  blend_graph const* const graph = current_blend_graph();
  blend_edge const* const own = graph ? graph->find_edge(chamfer.blended_edge()) : nullptr;
  if (!own || !same_surfaces(own_face->geometry()->equation(), own_face->sense() == REVERSED,
                             beyond->geometry()->equation(), beyond->sense() == REVERSED)) {
    return false;
  }
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    blend_edge const* const next = own->continuation(end);
    COEDGE const* const beside = next ? side_coedge(next->edge, side) : nullptr;
    if (!beside || beside->face() != beyond) return false;
    bool const to_start = end == at_end;
    FACE* reached = own_face;
    std::unique_ptr<surface> surf = chamfer_support_surface(chamfer, side);
    chamfer_point found;
    return iterate_to_chamfer_point(reached, surf, to_start ? edge_start_pos(own->edge) : edge_end_pos(own->edge),
                                    to_start ? edge_start_dir(own->edge) : edge_end_dir(own->edge),
                                    side == left_side ? chamfer.left_range() : chamfer.right_range(), side, found,
                                    true) &&
           reached == own_face;
  });
}

}  // namespace

// Right round a closed edge, the surfaces that are beside it in one place need not come to it elsewhere.
bool ATTRIB_CONST_CHAMFER::begin_on_own_faces(left_and_right<FACE*> const& own) {
  EDGE const* const edge = blended_edge();
  if (!edge || edge->start() != edge->end() || !edge->geometry() || !chamfers_begin_on_their_own_faces()) return false;
  left_and_right<FACE*> const found{left_face(), right_face()};
  plane const section = def_plane();
  set_left_face(own.left);
  set_right_face(own.right);
  for (double const share : {0.5, 0.25, 0.75}) {
    double const t = edge->param_range().interpolate(share);
    set_def_plane(plane(edge_param_pos(edge, t), edge_param_dir(edge, t)));
    FACE *left = own.left, *right = own.right;
    chamfer_offsets offsets{};
    if (find_chamfer_supports(left, right, offsets.left, offsets.right) && left == own.left && right == own.right)
      return true;
  }
  set_left_face(found.left);
  set_right_face(found.right);
  set_def_plane(section);
  return false;
}

ffblend_geom_ptr ATTRIB_CONST_CHAMFER::find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start,
                                                             segend* end, opt_ref<QELbox const> region,
                                                             opt_ref<double>) {
  if (cached_geom()) return cached_geom();
  if (left_range_ < QELresabs || right_range_ < QELresabs) sys_error(BL_CHAMF_ZERO_OFFSET);
  if (!left_face() || !left_tw_surf() || !right_face() || !right_tw_surf() || def_plane().undefined()) {
    set_error_mess(BL_FACES_NOT_SET);
    return nullptr;
  }

  backup();
  left_and_right<FACE*> const own{left_face(), right_face()};
  FACE *left = own.left, *right = own.right;
  offsets_known_ = find_chamfer_supports(left, right, left_offset_, right_offset_);
  if (left != left_face() && !returns_to_own_face(*this, left_side, left)) set_left_face(left);
  if (right != right_face() && !returns_to_own_face(*this, right_side, right)) set_right_face(right);

  bool const follows_next = tvk_set_const_chamfer_callback && runs_past_joint(*this);
  ffblend_geom_ptr geom = follows_next ? nullptr : cylinder_rim::geometry_of(*this);
  if (geom) {
    set_cached_geom(geom.get());
  } else if (!follows_next && (!tvk_set_const_chamfer_callback || has_standard_surface(*this))) {
    geom = ATTRIB_FFBLEND::find_ffblend_geometry(open_at_start, open_at_end, start, end, region, NULL_REF);
  } else {
    geom = find_parametric_chamfer_geometry(this, open_at_start, open_at_end, start, end, region);
  }
  set_field(offsets_known_, false);
  bool const has_moved_on = left_face() != own.left || right_face() != own.right;
  if (geom || !has_moved_on || !begin_on_own_faces(own)) return geom;
  return find_ffblend_geometry(open_at_start, open_at_end, start, end, region, NULL_REF);
}

}  // namespace qel
