#include "blnd/blend_stage1_protoend_capping/run_off_extension.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace {

// The estimate is only of first order, so the curve may need a few goes to leave the face. Each goes farther beyond it,
// or a curve that grazes an edge of the face would creep up to that edge for ever.
constexpr double overshoot = 1.5, growth = 2.0;
constexpr int max_goes = 6;

bool meets_nothing_ahead(capping_curve const& chosen, ff_header const& crossings) {
  if (chosen.direction == cap_forward && chosen.start) return !chosen.start->next;
  return !crossings.list || crossings.list.get() == chosen.start;
}

// The curve's own copy of the face's surface, in either sense; null if it has none.
surface const* carrier_of(intcurve const& path, cap_step_face const& side, bool& first) {
  for (surface const* carrier : {path.surf1(), path.surf2()}) {
    first = carrier == path.surf1();
    if (carrier && (*carrier == *side.surf || *carrier == side.face->geometry()->equation())) return carrier;
  }
  return nullptr;
}

// How much more of the curve's parameter would take it from `t` out of the parameter box of the face.
double param_to_leave(FACE const* face, curve const& path, double t, cap_direction direction) {
  QELvector const velocity = static_cast<double>(direction) * path.eval_deriv(t);
  surface const& shape = face->geometry()->equation();
  QELpar_pos const uv = shape.param(path.eval_position(t));
  QELpar_vec const heading = shape.param_dir(normalise(velocity), uv);
  QELpar_box const bounds = shape.param_range(get_face_box(face));

  double steps = d3_large_value;
  for (int const axis : {u_direction, v_direction}) {
    if (std::fabs(heading[axis]) < QELresnor) continue;
    double const bound = heading[axis] < 0.0 ? bounds.low()[axis] : bounds.high()[axis];
    if (std::fabs(bound) < d3_large_value) steps = std::min(steps, (bound - uv[axis]) / heading[axis]);
  }
  if (steps == d3_large_value) return 0.0;
  surface_derivs const derivs = shape.eval_derivs(uv, 1);
  double const length = steps * QELpar_vec(heading.du * derivs.Su().len(), heading.dv * derivs.Sv().len()).len();
  return velocity.len() > QELresnor ? length / velocity.len() : length;
}

// False when it has not grown.
bool extend_out_of_face(FACE const* face, curve& path, cap_direction direction) {
  QELinterval const range = path.param_range();
  double reach = overshoot;
  for (int go = 0; go < max_goes; ++go, reach *= growth) {
    QELinterval const reached = path.param_range();
    double const end = direction == cap_forward ? reached.end_pt() : reached.start_pt();
    if (go > 0 && point_in_face(path.eval_position(end), face) == point_outside_face) break;
    double const more = reach * param_to_leave(face, path, end, direction);
    if (more <= QELresnor) break;
    extend_curve(path, reached | (end + static_cast<double>(direction) * more));
    // One that stops well short has come to where its surfaces end, and would only creep nearer to that.
    if (path.param_range().length() - reached.length() < 0.5 * more) break;
  }
  return !range.contains(path.param_range(), QELresmch);
}

// Growing the curve grows its own copies of its surfaces too, and the blend takes its one over. A curve that was
// continued in space alone has left its surfaces behind.
bool extend_with_surfaces(FACE const* face, cap_step_face const& blend, intcurve& path, cap_direction direction,
                          std::unique_ptr<surface>& extended) {
  bool blend_first = false;
  surface const* const carrier = carrier_of(path, blend, blend_first);
  if (!carrier) return false;
  bool const reversed = !(*carrier == blend.face->geometry()->equation());
  if (!extend_out_of_face(face, path, direction)) return false;
  extended = copy_surf(blend_first ? path.surf1() : path.surf2());
  if (extended && reversed) extended->negate();
  return true;
}

// A line or an arc has no surfaces of its own, and may go on only where the blend can follow it.
bool extend_over_surface(FACE const* face, cap_step_face const& blend, curve& path, cap_direction direction,
                         std::unique_ptr<surface>& extended) {
  QELinterval const range = path.param_range();
  surface const& present = blend.face->geometry()->equation();
  if (!present.parametric() || !(direction == cap_forward ? range.bounded_above() : range.bounded_below()))
    return false;
  auto const end = [&] {
    QELinterval const reached = path.param_range();
    return path.eval_position(direction == cap_forward ? reached.end_pt() : reached.start_pt());
  };
  QELposition const before = end();
  if (!extend_out_of_face(face, path, direction)) return false;
  extended = copy_surf(&present);
  if (cap_extend_surface(*extended, before, distance(before, end())) && extended->test_point_tol(end(), QELresabs))
    return true;
  path.limit(range);
  return false;
}

// Drops what the record held for the shorter curve; the new edge will take its parameter curves from the curve itself.
void refresh_record(surf_surf_int& line, cap_direction direction) {
  (direction == cap_forward ? line.end_term : line.start_term) = nullptr;
  line.pcur1 = nullptr;
  line.pcur2 = nullptr;
}

void remake_crossings(cap_step_face& side, cap_step_face const& other, surf_surf_int* line, QELbox const& box) {
  for (COEDGE const* coedge : coedges_of(side.face->loop())) {
    ATTRIB_EFINT* const stale = find_efint(coedge->edge(), other.stands_for);
    if (!stale) continue;
    for (VERTEX const* vertex : {coedge->start(), coedge->end()}) {
      if (ATTRIB_EFINT* const on_vertex = find_vfint(vertex, other.stands_for))
        on_vertex->context_set_intersect(coedge, nullptr);
    }
    stale->lose();
  }
  int_edges_surf(side.face, *other.surf, other.stands_for, box);
  cap_empty_ff_header(&side.crossings);
  cap_make_ff_int_list(side.face, other.stands_for, line, &side.crossings);
}

}  // namespace

void cap_extend_run_off_curve(capping_curve& chosen, cap_step_face& first, cap_step_face& blend, QELbox const& box) {
  curve& path = *chosen.line->cur;
  if (chosen.direction == cap_undecided || path.closed() || !meets_nothing_ahead(chosen, first.crossings)) return;
  std::unique_ptr<curve> shorter = copy_curve(&path);
  std::unique_ptr<surface> const present = copy_surf(&blend.face->geometry()->equation());
  std::unique_ptr<surface> extended;
  bool const grown = is_intcurve(&path)
                         ? extend_with_surfaces(first.face, blend, as<intcurve>(path), chosen.direction, extended)
                         : extend_over_surface(first.face, blend, path, chosen.direction, extended);
  if (!grown) return;

  auto const take = [&](surface const* shape) {
    refresh_record(*chosen.line, chosen.direction);
    if (shape) {
      blend.face->set_geometry(make_surface(*shape));
      blend.surf = blend.face->geometry()->trans_surface(NULL_REF, blend.face->sense());
    }
    chosen.start = nullptr;
    remake_crossings(first, blend, chosen.line, box);
    remake_crossings(blend, first, chosen.line, box);
  };
  if (trap_errors([&] { take(extended.get()); }).ok()) return;
  // The longer curve may run into a place where the surfaces all but touch, and is not found again there.
  chosen.line->cur = std::move(shorter);
  take(extended ? present.get() : nullptr);
}

void cap_raise_vertex_tolerances(FACE const* face, QELposition const& point, double tolerance) {
  for (VERTEX* vertex : vertices_of(face)) {
    auto* const tolerant = entity_cast<TVERTEX>(vertex);
    if (tolerant && tolerant->get_tolerance() < tolerance && same_point(vertex->position(), point, tolerance))
      tolerant->set_tolerance(tolerance);
  }
}

}  // namespace qel
