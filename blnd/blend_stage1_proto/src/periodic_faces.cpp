/*
 * Opens the closed springs of a blend whose edge has two ends, where neither spring meets a
 * boundary of its support. Each spring is intersected with the extended face across each end of
 * the edge, which gives four crossings. These are brought into one turn of the spring parameter,
 * both curves are limited to a common range, and the crossings replace the old contacts as entry
 * and exit. No spring is changed until all four are found.
 */
#include "blnd/blend_stage1_proto/src/periodic_faces.hpp"

#include <array>
#include <optional>

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

constexpr double search_box_scale = 1.5;
// A crossing counts as lying on the extension of an edge within about thirty degrees of it.
constexpr double along_edge_cosine = 0.87;

// Where one spring crosses the face at one end of the blended edge.
struct spring_end {
  QELposition position;
  double param = 0.0;
  EDGE* edge = nullptr;  // Between the support and that face, if the crossing lies along it.
};
using spring_ends = std::array<spring_end, 2>;  // At the start and end of the edge.

// Also true of a support with no contacts at all; find_spring_end turns that case away.
bool spring_no_intercepts(support_entity const* support) {
  return std::ranges::none_of(support->contacts(), &blend_int::boundary);
}

// Three edges leave two besides the blended one, and find_spring_end indexes both without
// checking.
bool is_plain_corner(VERTEX const* vertex) { return !find_vblend_attrib(vertex) && edges_around(vertex).size() == 3; }

FACE const* common_face(EDGE const* first, EDGE const* second) {
  for (COEDGE const* coedge : coedges_of(first)) {
    if (second->coedge(coedge->face())) return coedge->face();
  }
  sys_error(BL_INTERNAL_ERR);
}

QELbox search_box(curve const& spring, FACE const* end_face, QELposition const& corner) {
  QELbox box = get_face_box(end_face) | corner;
  if (ellipse const* circle = as<ellipse>(&spring)) {
    // The second point is the corner dropped onto the plane of the circle. Taking in this and the
    // centre, not the whole circle, can keep a crossing on the far side out of the box.
    box |= QELbox(circle->centre, corner + dot(circle->centre - corner, circle->normal) * circle->normal);
  } else {
    box |= spring.bound(spring.param_range());
  }
  // A side of 4 gives a half of 3, so the box grows to 6 about the same middle.
  QELvector const half = 0.5 * search_box_scale * (box.high() - box.low());
  return {box.mid() - half, box.mid() + half};
}

// Nothing unless there is exactly one.
std::optional<spring_end> only_crossing(curve const& spring, FACE const* end_face, QELposition const& corner) {
  QELbox box = search_box(spring, end_face, corner);
  std::unique_ptr<surface> const target = end_face->geometry()->equation().copy_surf();
  // The spring may pass beyond the end face, so a copy of its surface is lengthened by half its
  // range at either end: 0 to 10 becomes -5 to 15.
  if (QELpar_box const range = target->param_range(); target->parametric() && range.finite()) {
    auto const doubled = [](QELinterval const& side) { return enlarge_interval(side, 0.5 * side.length()); };
    extend_surface(*target, {doubled(range.u_range()), doubled(range.v_range())});
    box |= target->bound();
  }
  curve_surf_list const hits = int_cur_sur(spring, *target, {}, box);
  if (!hits || hits->next) return std::nullopt;
  return spring_end{hits->int_point, hits->param};
}

std::optional<spring_end> find_spring_end(support_face const& support, EDGE const* blended, VERTEX const* vertex) {
  std::vector<EDGE*> others = edges_around(vertex);
  std::erase(others, blended);
  FACE const* face = support.face();
  // Afterwards others[0] is the edge between the support and the end face.
  if (!others[0]->coedge(face)) std::swap(others[0], others[1]);
  curve const* spring = support.point_curve->cur();
  if (!spring || !others[0]->coedge(face)) sys_error(BL_INTERNAL_ERR);

  std::optional<spring_end> end = only_crossing(*spring, common_face(others[0], others[1]), vertex->position());
  // The surface was extended, so the crossing may lie far off; it must still fall in the box of
  // the support face, which needs a second loop.
  if (!end || !face->loop()->next() || !(get_face_box(face) >> end->position)) return std::nullopt;
  // With no boundary met, the spring is on the same side of it all round.
  blend_int const* any = support.first_int();
  if (!any || any->after() != bl_cont_in) return std::nullopt;

  QELvector const chord = others[0]->other_vertex(vertex)->position() - vertex->position();
  if (dot(normalise(end->position - vertex->position()), normalise(chord)) > along_edge_cosine) end->edge = others[0];
  return end;
}

face_face_int crossing_record(spring_end const& end, FACE const* face, bool exit) {
  face_face_int record;
  record.int_point = end.position;
  record.param = end.param;
  record.before = exit ? cont_in : cont_out;
  record.after = exit ? cont_out : cont_in;
  if (end.edge) {
    record.entering = record.leaving = end.edge->coedge(face);
    if (std::unique_ptr<curve> const path = end.edge->oriented_curve()) {
      // The middle of the edge's range serves as the first guess for the parameter.
      record.entering_param = record.leaving_param = path->param(end.position, end.edge->param_range().mid_pt());
    }
  }
  return record;
}

// Puts all four into one turn of the springs, and answers a range, less than a turn, that holds them.
QELinterval unwrap(std::array<spring_ends, 2>& sides, double period) {
  QELinterval covered;
  for (auto& [start, end] : sides) {
    // With a period of 360, starts at 10 and 350 and ends at 100 and 80, the second start becomes
    // -10 and the ends stay, so -10 to 100 is covered.
    start.param = nearest_periodic(start.param, period, sides[0][0].param);
    end.param = map_param_into_interval({start.param, start.param + period}, end.param);
    covered |= QELinterval(start.param, end.param);
  }
  // Half of the uncovered part is added in all: 110 of 360 grows by 62.5 at either end to 235. If
  // a full turn or more is covered, the result is no shorter than the period, which the caller
  // rejects.
  return enlarge_interval(covered, 0.25 * (period - covered.length()));
}

void open_spring(support_face& support, spring_ends const& ends, QELinterval const& range) {
  // The old contacts go first, so that only the entry and the exit remain on the shortened curve.
  support.clear_ints();
  support.point_curve->cur()->limit(range);
  for (bool const exit : {false, true}) {
    support.add_int(support.new_blend_int(crossing_record(ends[exit], support.face(), exit), nullptr));
  }
  support.canonicalise_interferences();
}

}  // namespace

void handle_periodic_blfaces_for_nonperiodic_edges(blend_edge* edge, support_face* left, support_face* right) {
  EDGE const* blended = edge->edge;
  if (edge->prev || edge->next || !spring_no_intercepts(left) || !spring_no_intercepts(right) ||
      !blended->coedge()->partner() || !is_plain_corner(blended->start()) || !is_plain_corner(blended->end())) {
    return;
  }
  // This stands even if a crossing is missing below and the springs stay closed.
  for (blend_end const which_end : {at_start, at_end}) edge->set_endcap(which_end, bl_endcap_none, nullptr);

  std::array const supports{left, right};
  std::array<spring_ends, 2> sides;
  for (blend_end const which_end : {at_start, at_end}) {
    for (bool const side : {false, true}) {
      auto const end =
          find_spring_end(*supports[side], blended, which_end == at_end ? blended->end() : blended->start());
      if (!end) return;
      sides[side][which_end == at_end] = *end;
    }
  }
  double const period = left->point_curve->param_period();
  QELinterval const range = unwrap(sides, period);
  if (range.length() >= period) return;

  for (bool const side : {false, true}) open_spring(*supports[side], sides[side], range);
  for (blend_end const which_end : {at_start, at_end}) {
    // The edge found for the right support is preferred; it is null if neither crossing runs along
    // one.
    EDGE* along =
        sides[1][which_end == at_end].edge ? sides[1][which_end == at_end].edge : sides[0][which_end == at_end].edge;
    // Crossings are ordered by the model edge, end caps by the blend, so a reversed sense swaps
    // the ends.
    edge->set_endcap((which_end == at_end) != (edge->sense == REVERSED) ? at_end : at_start, bl_endcap_no_intercept,
                     along);
  }
}

}  // namespace qel
