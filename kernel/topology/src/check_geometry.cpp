// The checker's second level: each entity lies on those it bounds, and loops and shells enclose what they should.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "kernel/base/kernel_options.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/curve_leaps.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/boxed_loops.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/fault_log.hpp"
#include "kernel/topology/src/gaps.hpp"
#include "kernel/topology/src/plain_faces.hpp"

namespace qel {

namespace {

constexpr int samples_per_edge = 7;
// A parameter curve is only a guide, so it may exceed its fit tolerance this many times.
constexpr double pcurve_slack = 10.0;

std::string by(double gap) { return "is " + as_text(gap) + " away from"; }

double tolerance_at(VERTEX const* vertex, EDGE const* edge) {
  return std::max(working_tolerance(vertex), edge->get_tolerance());
}

void check_extent(EDGE const* edge, fault_log& log) {
  QELinterval const range = edge->param_range();
  double const period = edge->geometry()->equation().natural_period();
  if (!range.finite() || !(range.length() > 0.0) || (period > 0.0 && range.length() > period * (1.0 + QELresfit))) {
    return log.add(fault_kind::degenerate_edge, edge, "has an impossible range", nullptr, edge->start_pos());
  }
  edge_path const path(edge);
  QELposition const start = path.position(range.start_pt());
  if (same_point(start, path.position(range.end_pt())) && same_point(start, path.position(range.mid_pt()))) {
    return log.add(fault_kind::degenerate_edge, edge, "has no length", nullptr, start);
  }
  for (VERTEX const* vertex : vertices_of(edge)) {
    if (double const gap = gap_to_edge_end(vertex, edge); !(gap <= tolerance_at(vertex, edge))) {
      log.add(fault_kind::vertex_off_edge, vertex, by(gap) + " the end of", edge, vertex->position());
    }
  }
}

void check_curve(EDGE const* edge, fault_log& log) {
  edge_path const path(edge);
  if (path.analytic() || path.roughness() == 0.0) return;
  double const allowed = most_departure(path.roughness());
  for (int i = 1; i < samples_per_edge; ++i) {
    double const t = path.division(i, samples_per_edge);
    QELposition const point = path.position(t);
    if (double const gap = distance(point, path.rough_position(t)); !(gap <= allowed))
      return log.add(fault_kind::broken_curve, edge, by(gap) + " its approximation", nullptr, point);
  }
  auto const& shape = as<intcurve>(edge->geometry()->equation());
  QELinterval const range = shape.reversed() ? -edge->curve_range() : edge->curve_range();
  if (std::optional<QELposition> const leap = find_leap(shape.get_int_cur(), range))
    log.add(fault_kind::broken_curve, edge, "has a curve that leaps", nullptr, leap);
}

void check_pcurve(COEDGE const* coedge, surface const& shape, fault_log& log) {
  EDGE const* edge = coedge->edge();
  if (!coedge->geometry())
    return log.add(fault_kind::missing_geometry, edge, "has no parameter curve on", coedge->face());
  pcurve const image = coedge->geometry()->equation();
  if (image.undefined())
    return log.add(fault_kind::missing_geometry, edge, "has an empty parameter curve on", coedge->face());
  edge_path const path(coedge);
  double const shift = pcurve_shift(coedge, image);
  double const allowed = pcurve_slack * std::max(QELresfit, image.fitol()) +
                         std::max(coedge->start()->get_tolerance(), coedge->end()->get_tolerance());
  for (int i = 0; i <= samples_per_edge; ++i) {
    double const t = path.division(i, samples_per_edge);
    QELposition const point = shape.eval_position(image.eval_position(t + shift));
    double gap = distance(point, path.position(t));
    // Between its ends it may run ahead of the edge or lag behind.
    if (gap > allowed && i > 0 && i < samples_per_edge) gap = closest_point_on_edge(edge, point).distance;
    if (!(gap <= allowed))
      return log.add(fault_kind::pcurve_off_edge, edge, by(gap) + " its parameter curve on", coedge->face(), point);
  }
}

void check_on_face(COEDGE const* coedge, fault_log& log) {
  EDGE const* edge = coedge->edge();
  VERTEX const* vertex = coedge->start();
  if (gap const widest = widest_gap_to_face(coedge); !(widest.width <= working_tolerance(edge))) {
    return log.add(fault_kind::edge_off_face, edge, by(widest.width), coedge->face(), widest.where);
  }
  if (double const gap = gap_from_start_to_face(coedge); !(gap <= tolerance_at(vertex, edge))) {
    return log.add(fault_kind::vertex_off_face, vertex, by(gap), coedge->face(), vertex->position());
  }
  surface const& shape = coedge->face()->geometry()->equation();
  if (shape.parametric() && edge->geometry()) check_pcurve(coedge, shape, log);
}

// A line on an analytic surface is a generator, and has one normal. So the faces meet at one angle all along it, as
// they do along a circle whose axis they share.
bool has_constant_bend(EDGE const* edge) {
  curve const& path = edge->geometry()->equation();
  return std::ranges::all_of(coedges_of(edge), [&](COEDGE const* coedge) {
    surface const* const shape = surface_or_null(coedge->face());
    return !shape || (CUR_is_straight(path) ? !shape->parametric() : is_circle_round(*shape, path));
  });
}

void check_tangency(EDGE const* edge, fault_log& log) {
  COEDGE const *coedge = edge->coedge(), *partner = coedge->partner();
  if (!is_tangent_cvty(edge->get_convexity()) || !partner || !coedge->face() || !partner->face()) return;
  double const allowed =
      is_a<TEDGE>(edge) ? std::max(res_near_tangent.value(), tangent_mark_angle) : tangent_mark_angle;
  int const samples = has_constant_bend(edge) ? 1 : samples_per_edge;
  for (int i = 0; i < samples; ++i) {
    double const t = coedge->param_range().interpolate((i + 0.5) / samples);
    bool const opposed = partner->sense() != coedge->sense();
    QELunit_vector const across = coedge_param_norm(partner, opposed ? -t : t);
    double const angle = angle_between(coedge_param_norm(coedge, t), opposed ? across : -across);
    if (!(angle <= allowed)) {
      return log.add(fault_kind::false_tangency, edge,
                     "is marked tangent, but its faces meet at " + as_text(angle) + " radians", nullptr,
                     coedge_param_pos(coedge, t));
    }
  }
}

// The angle through which the normal turns across an edge: positive if it is convex, and pi or -pi at a knife edge.
double bend_at(COEDGE const* coedge, double t) {
  QELunit_vector const own = coedge_param_norm(coedge, t), other = coedge_param_norm(coedge->partner(), -t);
  return std::atan2(triple_product(own, other, coedge_param_dir(coedge, t)), dot(own, other));
}

constexpr double clear_of_knife = QEL_PI - 1e-3, clear_of_smooth = 1e-3;

// Whether a face hardly rises from its neighbour beyond the edge that they share, as where a round of vast radius has
// left no more than a film. Tolerances alone would then decide how much there is of it.
bool lies_in(FACE const* face, FACE const* neighbour, EDGE const* edge) {
  constexpr int attempts = 8;
  constexpr double least_slope = 3e-4;
  std::shared_ptr<face_domain const> const domain = domain_of(face);
  bool found_any = false;
  for (int attempt = 0; attempt < attempts; ++attempt) {
    auto const uv = domain->interior_point(attempt);
    if (!uv) continue;
    QELposition const point = domain->chart().evaluate(*uv).position;
    QELposition foot;
    neighbour->geometry()->equation().point_perp(point, foot);
    double const from_edge = closest_point_on_edge(edge, point).distance;
    if (!same_point(point, foot, std::max(QELresabs, least_slope * from_edge))) return false;
    found_any = true;
  }
  return found_any;
}

// Faces may meet in a knife edge, but there has to be something between them.
void check_no_film(EDGE const* edge, fault_log& log) {
  COEDGE const* const coedge = edge->coedge();
  if (!is_manifold(coedge) || !coedge->face() || coedge->partner()->sense() == coedge->sense()) return;
  if (is_tangent_cvty(edge->get_convexity())) return;
  FACE const *const face = coedge->face(), *const neighbour = coedge->partner()->face();
  double const middle = coedge->param_range().mid_pt();
  if (dot(coedge_param_norm(coedge, middle), coedge_param_norm(coedge->partner(), -middle)) > 0.0) return;
  if (!(std::fabs(bend_at(coedge, middle)) > clear_of_knife) || face == neighbour) return;
  if (lies_in(face, neighbour, edge) || lies_in(neighbour, face, edge)) {
    log.add(fault_kind::faces_intersect, face, "lies in its neighbour", neighbour, edge->mid_pos());
  }
}

// Whether an edge that is smooth at one place and a knife edge at another goes over from the one to the other at once.
bool turns_over_between(COEDGE const* coedge, double smooth, double knife) {
  constexpr int halvings = 16;
  for (int i = 0; i < halvings; ++i) {
    double const middle = 0.5 * (smooth + knife), bend = std::fabs(bend_at(coedge, middle));
    if (bend > clear_of_smooth && bend < clear_of_knife) return false;
    (bend < clear_of_knife ? smooth : knife) = middle;
  }
  return true;
}

// An edge may change from convex to concave by way of being smooth. By way of a knife edge, its faces have passed
// through each other, in a wedge that may be too thin for any probe to hit. And where it changes from smooth to a knife
// edge at once, a face folds over beside it.
void check_no_fold_over(EDGE const* edge, fault_log& log) {
  COEDGE const* const coedge = edge->coedge();
  if (!is_manifold(coedge) || !coedge->face() || coedge->partner()->sense() == coedge->sense()) return;
  if (is_tangent_cvty(edge->get_convexity()) || has_constant_bend(edge)) return;
  double last = 0.0;
  std::optional<double> smooth, knife;
  for (double const fraction : {0.01, 0.1, 0.23, 0.36, 0.5, 0.64, 0.77, 0.9, 0.99}) {
    double const t = coedge->param_range().interpolate(fraction), bend = bend_at(coedge, t);
    if (std::fabs(bend) < clear_of_smooth) smooth = t;
    if (std::fabs(bend) > clear_of_knife) knife = t;
    if (smooth && knife && turns_over_between(coedge, *smooth, *knife))
      return log.add(fault_kind::folded_face, coedge->face(), "folds over beside its neighbour",
                     coedge->partner()->face(), coedge_param_pos(coedge, *knife));
    if (std::fabs(bend) > clear_of_knife) continue;
    if (std::fabs(std::exchange(last, bend) - bend) > 1.5 * QEL_PI) {
      return log.add(fault_kind::faces_intersect, coedge->face(), "passes through its neighbour",
                     coedge->partner()->face(), coedge_param_pos(coedge, t));
    }
  }
}

// On a surface that is like a plane or a tube, one region has one periphery or two loops that run round it.
bool is_one_region(surface const& shape, std::span<LOOP const* const> loops) {
  bool const open =
      SUR_is_plane(shape) || SUR_is_cone(shape) || (shape.parametric() && !shape.closed_u() && !shape.closed_v());
  if (!open || loops.size() < 2) return true;
  int outer_sides = 0;
  for (LOOP const* loop : loops) {
    loop_type const type = get_loop_type(loop);
    outer_sides += type == loop_periphery ? 2 : type == loop_u_separation ? 1 : 0;
  }
  return outer_sides <= 2;
}

// Of a face with very many loops, those that the suspects can have to do with. The outer one always belongs to them, or
// the face would seem to lie outside the others.
std::vector<LOOP const*> loops_beside(FACE const* face, ENTITY_LIST const& suspects) {
  QELbox region;
  for (EDGE const* edge : suspects.array<EDGE>()) {
    if (edge->coedge(face)) region |= get_edge_box(edge);
  }
  constexpr double outermost = 0.9;
  std::shared_ptr<boxed_loops const> const all = many_loops_of(face);
  double const wide = outermost * all->box().diagonal();
  std::vector<LOOP const*> loops;
  all->for_near([&](QELbox const& box) { return box.overlaps(region, QELresabs) || box.diagonal() >= wide; },
                [&](boxed_loop const& each, std::size_t) { loops.push_back(each.loop); });
  return loops;
}

std::shared_ptr<face_domain const> domain_within(FACE const* face, std::span<LOOP const* const> loops) {
  std::vector<face_domain::ring> rings;
  for (LOOP const* loop : loops) {
    std::vector<COEDGE*> const coedges = coedges_of(loop);
    rings.emplace_back(coedges.begin(), coedges.end());
  }
  return std::make_shared<face_domain const>(*surface_or_null(face), face->sense(), rings);
}

// Between two points of a surface, halves towards the sharper turn of the normal. A tight bend is soon resolved; a fold
// never is.
std::optional<QELposition> fold_between(surface_chart const& chart, std::array<QELpar_pos, 2> ends,
                                        std::array<QELunit_vector, 2> normals) {
  constexpr int halvings = 16;
  constexpr double gentle_cosine = 0.7;
  QELposition where;
  for (int i = 0; i < halvings; ++i) {
    if (normals[0].is_zero() || normals[1].is_zero() || dot(normals[0], normals[1]) > gentle_cosine)
      return std::nullopt;
    QELpar_pos const middle = interpolate(0.5, ends[0], ends[1]);
    surface_chart::frame const at = chart.evaluate(middle);
    QELunit_vector const normal = normalise(cross(at.su, at.sv));
    int const dropped = dot(normals[0], normal) < dot(normals[1], normal) ? 1 : 0;
    ends[dropped] = middle, normals[dropped] = normal, where = at.position;
  }
  return dot(normals[0], normals[1]) < 0.0 ? std::optional(where) : std::nullopt;
}

std::optional<QELposition> fold_along(surface_chart const& chart, QELpar_pos const& from, QELpar_pos const& to) {
  constexpr int steps = 8;
  constexpr double inset = 0.01;
  std::array<QELpar_pos, 2> ends;
  std::array<QELunit_vector, 2> normals;
  for (int i = 0; i <= steps; ++i) {
    QELpar_pos const uv = interpolate(std::lerp(inset, 1.0 - inset, static_cast<double>(i) / steps), from, to);
    surface_chart::frame const at = chart.evaluate(uv);
    ends = {ends[1], uv};
    normals = {normals[1], normalise(cross(at.su, at.sv))};
    if (std::optional<QELposition> const fold = fold_between(chart, ends, normals)) return fold;
  }
  return std::nullopt;
}

// Where the normal turns over within the face, on a few parameter lines in each direction.
std::optional<QELposition> find_fold(face_domain const& domain) {
  if (!domain.chart().geometry().parametric()) return std::nullopt;
  for (int const running : {u_direction, v_direction}) {
    for (double const fraction : {0.03, 0.27, 0.52, 0.76, 0.97}) {
      double const other = domain.extent().range(1 - running).interpolate(fraction);
      for (QELinterval const& span : domain.inside_spans(running, other)) {
        QELpar_pos from(other, other), to = from;
        from[running] = span.start_pt(), to[running] = span.end_pt();
        if (std::optional<QELposition> const fold = fold_along(domain.chart(), from, to)) return fold;
      }
    }
  }
  return std::nullopt;
}

// Where a blend of one radius has been extended beyond the path of its ball, so that this no longer touches both
// supports.
std::optional<QELposition> find_lost_ball(face_domain const& domain) {
  constexpr int stations = 7;
  auto const* const blend = spl_sur_of<rb_blend_spl_sur const>(domain.chart().geometry());
  for (int i = 0; blend && i < stations; ++i) {
    v_bl_contacts const slice =
        blend->eval_section(domain.extent().v_range().interpolate((i + 0.5) / stations), /*level=*/1);
    for (QELposition const& contact : {slice.left_pt(), slice.right_pt()}) {
      if (!(std::fabs(distance(contact, slice.centre()) - blend->radius()) <= QELresabs)) return slice.centre();
    }
  }
  return std::nullopt;
}

// Where a ball comes to the middle of an arc of its own radius, it may touch that anywhere. A face that goes on to
// there has no one shape.
std::optional<QELposition> find_loose_ball(FACE const* face) {
  auto const* const blend = spl_sur_of<rb_blend_spl_sur const>(face->geometry()->equation());
  if (!blend || !(blend->left_support().get_curve() || blend->right_support().get_curve())) return std::nullopt;
  QELinterval length;
  for (COEDGE const* coedge : coedges_of(face)) {
    if (coedge->geometry()) length |= coedge->geometry()->equation().eval_position(coedge->start_param()).v;
  }
  for (double const end : {length.start_pt(), length.end_pt()}) {
    auto const found_from = [&](double share) {
      return blend->slice_beside(blend->eval_section(std::lerp(end, length.mid_pt(), share)), end);
    };
    v_bl_contacts const near = found_from(0.01), far = found_from(0.5);
    if (!near.made() || !far.made()) continue;
    for (blend_surface_side const side : both_blend_sides) {
      if (!same_point(near.contact[side].P, far.contact[side].P, QELresfit)) return near.contact[side].P;
    }
  }
  return std::nullopt;
}

// A variable blend seeks each ball from one beside it. Where that may end at another ball, the face has no one shape,
// and a restored body would differ.
std::optional<QELposition> find_ambiguity(face_domain const& domain) {
  constexpr int stations = 5;
  auto const* const blend = spl_sur_of<var_blend_spl_sur const>(domain.chart().geometry());
  if (!blend) return std::nullopt;
  QELinterval const length = domain.extent().v_range();
  if (blend->leaps_within(length)) return blend->eval_springs(length.mid_pt(), 0).centre();
  std::array<v_bl_contacts, stations> slices;
  for (int i = 0; i < stations; ++i) {
    slices[i] = blend->eval_springs(length.interpolate((i + 0.5) / stations), 1);
    if (!slices[i].made()) return std::nullopt;
  }
  for (v_bl_contacts const& from : slices) {
    for (v_bl_contacts const& slice : slices) {
      if (&from == &slice) continue;
      v_bl_contacts const again = blend->eval_springs(slice.v, 0, &from);
      if (again.made() && !same_point(again.centre(), slice.centre(), QELresfit)) return slice.centre();
    }
  }
  return std::nullopt;
}

std::optional<QELposition> find_ridge(face_domain const& domain) {
  surface const& shape = domain.chart().geometry();
  auto const* const blend = spl_sur_of<var_blend_spl_sur const>(shape);
  QELpar_box const extent = domain.extent();
  constexpr double least_angle = 0.01;  // There are bodies with slighter ones, from when chamfers were not split there.
  std::vector<double> const ridges = blend ? blend->ridges(extent.v_range(), least_angle) : std::vector<double>();
  if (ridges.empty()) return std::nullopt;
  return shape.eval_position({extent.u_range().mid_pt(), ridges.front()});
}

bool is_closed(SHELL const* shell) {
  return std::ranges::any_of(faces_of(shell), [](FACE const* face) { return face->sides() == single_sided; });
}

// Well clear of the edges, along which shells may touch.
std::optional<QELposition> point_on(SHELL const* shell) {
  constexpr int attempts = 8;
  std::shared_ptr<face_domain const> const domain = domain_of(shell->face());
  for (int attempt = 0; attempt < attempts; ++attempt) {
    if (auto const uv = domain->interior_point(attempt)) return domain->chart().evaluate(*uv).position;
  }
  return std::nullopt;
}

}  // namespace

void check_geometry(std::span<EDGE* const> edges, fault_log& log) {
  for (EDGE const* edge : edges) {
    if (edge->geometry()) {
      log.examine(edge, [&] { check_extent(edge, log); });
    } else if (edge->start() != edge->end()) {
      log.add(fault_kind::missing_geometry, edge, "has no curve");
    }
  }
  if (!log.clean()) return;
  for (EDGE const* edge : edges) {
    if (edge->geometry()) log.examine(edge, [&] { check_curve(edge, log); });
  }
  if (!log.clean()) return;
  for (EDGE const* edge : edges) {
    for (COEDGE const* coedge : coedges_of(edge)) {
      if (coedge->face()) log.examine(edge, [&] { check_on_face(coedge, log); });
    }
  }
  if (!log.clean()) return;
  for (EDGE const* edge : edges) {
    if (!edge->geometry()) continue;
    log.examine(edge, [&] {
      check_tangency(edge, log);
      check_no_fold_over(edge, log);
      check_no_film(edge, log);
    });
  }
}

void check_loops(FACE const* face, fault_log& log, ENTITY_LIST const* suspects) {
  if (is_plainly_sound(face)) return;
  bool const in_part = suspects && many_loops_of(face);
  std::vector<LOOP const*> loops;
  if (in_part) {
    loops = loops_beside(face, *suspects);
  } else {
    std::ranges::copy(loops_of(face), back_inserter(loops));
  }
  ENTITY_LIST bounding;
  for (LOOP const* loop : loops) bounding.add(edges_of(loop));
  std::vector<EDGE*> const edges = bounding.array<EDGE>();
  std::optional<edge_crossing> const crossing =
      suspects ? find_edge_crossing(edges, *suspects) : find_edge_crossing(edges);
  if (crossing)
    return log.add(fault_kind::loops_cross, face, "has a boundary that crosses itself on", crossing->edge,
                   crossing->where);
  if (runs_once_round(face)) return;
  std::shared_ptr<face_domain const> const domain = in_part ? domain_within(face, loops) : domain_of(face);
  if (COEDGE const* coedge = domain->misplaced_coedge()) {
    log.add(fault_kind::loop_orientation, face, "is not on the left of", coedge->edge(), coedge_mid_pos(coedge));
  } else if (!domain->bounded()) {
    std::optional<QELposition> where;
    if (face->loop()) where = coedge_mid_pos(face->loop()->start());
    log.add(fault_kind::loop_orientation, face, "is not enclosed by its loops", nullptr, where);
  } else if (std::optional<QELposition> const leap = domain->leap()) {
    log.add(fault_kind::loop_orientation, face, "has a loop that is not closed on its surface", nullptr, leap);
  } else if (!is_one_region(domain->chart().geometry(), loops)) {
    log.add(fault_kind::loop_orientation, face, "is in several pieces");
  } else if (std::optional<QELposition> const fold = find_fold(*domain)) {
    log.add(fault_kind::folded_face, face, "folds over", nullptr, fold);
  } else if (std::optional<QELposition> const lost = find_lost_ball(*domain)) {
    log.add(fault_kind::folded_face, face, "goes on where its ball has left the supports", nullptr, lost);
  } else if (std::optional<QELposition> const loose = find_loose_ball(face)) {
    log.add(fault_kind::ambiguous_surface, face, "has a ball that may touch its support anywhere", nullptr, loose);
  } else if (std::optional<QELposition> const place = find_ambiguity(*domain)) {
    log.add(fault_kind::ambiguous_surface, face, "depends on where its evaluation starts", nullptr, place);
  } else if (std::optional<QELposition> const ridge = find_ridge(*domain)) {
    log.add(fault_kind::ridged_face, face, "has a ridge across it", nullptr, ridge);
  }
}

void check_shell_nesting(BODY const* body, fault_log& log) {
  constexpr double rough_accuracy = 1e-4;
  std::vector<SHELL*> shells = shells_of(body);
  std::erase_if(shells, [](SHELL const* shell) { return !is_closed(shell); });
  std::vector<QELbox> boxes;
  std::vector<bool> is_void;
  ENTITY_LIST with_outer_shell;
  for (SHELL const* shell : shells) {
    boxes.push_back(get_shell_box(shell));
    is_void.push_back(!(shell_volume(shell, rough_accuracy) > 0.0));
    if (is_void.back()) continue;
    if (with_outer_shell.contains(shell->lump()))
      log.add(fault_kind::shell_orientation, shell->lump(), "has a second outer shell,", shell);
    with_outer_shell.add(shell->lump());
  }
  for (SHELL const* shell : shells) {
    if (!with_outer_shell.contains(shell->lump()))
      return log.add(fault_kind::shell_orientation, shell->lump(), "is inside out");
  }
  if (!log.clean() || shells.size() < 2) return;

  // Each outer shell adds a layer of material and each void takes one away. Round a lump there must be none, and round
  // a void just its own lump's.
  box_tree const tree(boxes);
  std::vector<std::optional<solid_classifier>> classifiers(shells.size());
  for (int i = 0; i < std::ssize(shells); ++i) {
    std::optional<QELposition> const point = point_on(shells[i]);
    if (!point) continue;
    int layers = 0, own_layers = 0;
    for (int const j : tree.overlapping(QELbox(*point))) {
      if (j == i) continue;
      if (!classifiers[j]) classifiers[j].emplace(faces_of(shells[j]));
      if (classifiers[j]->classify(*point) != (is_void[j] ? point_outside : point_inside)) continue;
      layers += is_void[j] ? -1 : 1;
      if (shells[j]->lump() == shells[i]->lump()) own_layers += is_void[j] ? -1 : 1;
    }
    if (int const wanted = is_void[i] ? 1 : 0; layers != wanted || own_layers != wanted) {
      log.add(fault_kind::shell_orientation, shells[i], is_void[i] ? "is a void outside its lump" : "lies in material",
              nullptr, point);
    }
  }
}

}  // namespace qel
