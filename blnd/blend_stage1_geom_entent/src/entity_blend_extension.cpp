// Making the geometry of a blend between two supports, and lengthening it so that it reaches as far as the supports do.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto_entent/end_caps.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/turned_box.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/numerics/bounded_geometry.hpp"
#include "kernel/numerics/svec.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// Ends in the parameter of the blend's own geometry, not of the blended edge. A default value asks
// for both.
struct wanted_ends {
  bool low = true;
  bool high = true;
};

// A spring may have shrunk to a point, which has no curve to drop a foot on and is compared
// directly.
bool passes_through(bl_point_curve const& spring, QELposition const& point) {
  if (!spring.cur()) return same_point(spring.point(), point);
  return same_point(spring.cur()->eval_position(spring.cur()->foot_param(point)), point);
}

// The neighbour's coedge that leads to the end of the blended edge; null when they do not adjoin on a face.
COEDGE* coedge_leading_to(COEDGE const* blended, EDGE const* neighbour) {
  // If the coedge before this one in the loop is not the neighbour's, one edge may lie between
  // them. The search crosses it to the adjoining face and looks at the coedge before it there, but
  // goes no farther. A result has a partner, which the caller dereferences.
  COEDGE* previous = blended->previous();
  if (previous->edge() != neighbour) previous = previous->partner() ? previous->partner()->previous() : nullptr;
  return previous && previous->edge() == neighbour && previous->partner() ? previous : nullptr;
}

// Whether the round along the next edge of the sequence begins just where this blend ends.
bool meets_neighbour(support_entity const* first, blend_edge const& blended, blend_end edge_end) {
  // Turns an end of the edge into an end along the sequence. For an edge that runs with the
  // sequence, at_start asks for the neighbour at_start; for a reversed one the same end asks for
  // the neighbour at_end.
  blend_edge const* const neighbour =
      blended.neighbour((edge_end == at_start) == (blended.sense == REVERSED) ? at_end : at_start);
  COEDGE const* const leaving = coedge_leaving(blended.edge, edge_end);
  // A sequence closed on a single edge has that edge as its own neighbour, which tells nothing
  // about where to stop.
  if (!neighbour || neighbour == &blended || !leaving) return false;
  ATTRIB_FFBLEND* const round = find_ffblend_attrib(neighbour->edge);
  COEDGE* const leading = round ? coedge_leading_to(leaving, neighbour->edge) : nullptr;
  std::unique_ptr<segend> const section =
      leading ? ext_segend_of_eval_bl_edge(round, leading->partner(), true) : nullptr;
  // One spring that meets the neighbour's section is enough. The first support is matched with the
  // left of the section, the next one with the right.
  return section && (passes_through(*first->point_curve, section->left_pos(edge_end == at_start)) ||
                     passes_through(*first->next()->point_curve, section->right_pos(edge_end == at_start)));
}

// Whether the spring runs from one boundary of the support's surface to another.
bool crosses_whole_surface(support_entity* support) {
  // False for springs that are points or closed, for supports other than faces, and for surfaces
  // that are not splines.
  auto* const on_face = dynamic_cast<support_face*>(support);
  curve const* const spring = support->point_curve->cur();
  if (!on_face || !spring || spring->closed() || !support->pp_pcur || !is_spline(on_face->sf())) return false;
  BOUNDED_SURFACE const whole(on_face->sf(), on_face->sf()->param_range());
  QELinterval const range = spring->param_range();
  // Tests just the two ends, by their images in the parameter space of the surface.
  return std::ranges::all_of(std::array{range.start_pt(), range.end_pt()}, [&](double t) {
    QELpar_pos const uv = support->pp_pcur->eval_position(t);
    return whole.on_boundary(SVEC(&whole, uv.u, uv.v), QELresabs) == bounds_on_boundary;
  });
}

// Without a sequence edge, or on a retry, the neighbours have no say and both ends are wanted.
wanted_ends ends_to_extend(ATT_BL_ENT_ENT* att) {
  bl_parent_seq_info const* const parent = att->parent_seq();
  if (!entity_blends_stop_at_their_neighbours() || !parent || parent->from_retry || !parent->seq_edge) return {};
  blend_edge const& blended = *parent->seq_edge;
  // With neighbours on both sides and a spring that already spans its surface, there is nothing to
  // gain at either end.
  if (blended.prev && blended.next &&
      (crosses_whole_surface(att->support_chain()) || crosses_whole_surface(att->support_chain()->next())))
    return {.low = false, .high = false};
  // True when the low end of the geometry lies at the start of the edge. With seq_sense 1 and an
  // edge that is not reversed, meeting the neighbour at_start clears low; if the edge is reversed,
  // it clears high.
  bool const with_edge = (att->seq_sense() == 1) != (blended.sense == REVERSED);
  wanted_ends wanted;
  for (blend_end const edge_end : {at_start, at_end}) {
    if (meets_neighbour(att->support_chain(), blended, edge_end))
      ((edge_end == at_start) == with_edge ? wanted.low : wanted.high) = false;
  }
  return wanted;
}

// ---- The blends on which this one rests

struct blend_below {
  // One blend surface underneath, and the sides of its section to which it may be widened. Sides
  // are cleared later, never set again.
  use_handle<blend_spl_sur> shape;
  extension_sides sides;
};

// Those between which the centre moves, and those between which their own do.
void get_spl_sur_from_def_crv(blend_spl_sur const& blend, std::vector<blend_below>& found) {
  // The list is shared by the whole recursion, so this bounds the depth as well as the length, and
  // a chain that led back to itself would still end.
  constexpr std::size_t most = 20;
  if (!CUR_is_intcurve(blend.def_curve())) return;
  for (int const side : {0, 1}) {
    surface const* const under = as<intcurve>(blend.def_curve()).get_int_cur().surf(side);
    blend_spl_sur* const shape = under ? spl_sur_of<blend_spl_sur>(*under) : nullptr;
    if (!shape || found.size() == most) continue;
    // Entered before its own defining curve is searched, so nearer blends stand ahead of those
    // they rest on.
    found.push_back({shape, {}});
    get_spl_sur_from_def_crv(*shape, found);
  }
}

// A face gives itself, an edge the faces of its first coedge and of that one's partner, and a
// vertex none.
std::vector<FACE*> faces_of_support(support_entity const* support) {
  if (auto const* const on_face = dynamic_cast<support_face const*>(support)) return {on_face->face()};
  auto const* const on_edge = dynamic_cast<support_edge const*>(support);
  COEDGE const* const coedge = on_edge ? on_edge->edge()->coedge() : nullptr;
  std::vector<FACE*> faces;
  if (coedge) faces.push_back(coedge->face());
  if (coedge && coedge->partner()) faces.push_back(coedge->partner()->face());
  // A coedge need not belong to a face, and the callers dereference what they get.
  std::erase(faces, nullptr);
  return faces;
}

// Whether the body goes on smoothly beyond an edge that bounds the blend's face along this side of its section.
bool goes_on_smoothly(FACE const* face, double side_u) {
  // A face with several loops, or none, counts as not going on.
  if (loops_of(face).size() != 1) return false;
  return std::ranges::any_of(coedges_of(face), [&](COEDGE* coedge) {
    if (!coedge->geometry()) return false;
    pcurve const image = coedge->geometry()->equation();
    // An edge counts as lying along the side when both ends of its image have that u; what it does
    // in between is not looked at.
    QELinterval const range = image.param_range();
    return std::abs(image.eval_position(range.start_pt()).u - side_u) < QELresnor &&
           std::abs(image.eval_position(range.end_pt()).u - side_u) < QELresnor && is_smooth_throughout(coedge->edge());
  });
}

// A spring that ends within the section needs none of what lies beyond it.
void limit_sides(std::vector<blend_below>& below, support_entity const* support) {
  // Where a support's face lies on one of the blends below, the ends of the spring show which
  // sides matter. Here u runs across the section from 0 to 1. An end at u = 0.4 clears both sides;
  // one at u = 0 clears the low side, and then only if the body goes on smoothly there. An end
  // outside 0 to 1 changes nothing.
  curve const* const spring = support->point_curve->cur();
  if (!spring) return;
  for (FACE const* const face : faces_of_support(support)) {
    surface const& shape = face->geometry()->equation();
    auto const found = std::ranges::find(below, spl_sur_of<blend_spl_sur>(shape), &blend_below::shape);
    if (found == below.end()) continue;
    for (double const end : {spring->param_range().start_pt(), spring->param_range().end_pt()}) {
      double const u = shape.param(spring->eval_position(end)).u;
      if (std::abs(u) < QELresnor) {
        if (goes_on_smoothly(face, 0.0)) found->sides.low = false;
      } else if (std::abs(u - 1.0) < QELresnor) {
        if (goes_on_smoothly(face, 1.0)) found->sides.high = false;
      } else if (u > 0.0 && u < 1.0) {
        found->sides = {false, false};
      }
    }
  }
}

std::vector<blend_below> blends_below(ATT_BL_ENT_ENT const& att) {
  std::vector<blend_below> found;
  auto const* const shape = spl_sur_of<blend_spl_sur>(att.geometry()->sf());
  if (shape) get_spl_sur_from_def_crv(*shape, found);
  // Both springs are consulted, and a side cleared by either stays cleared.
  if (!found.empty()) {
    limit_sides(found, att.support_chain());
    limit_sides(found, att.support_chain()->next());
  }
  return found;
}

// ---- How far to lengthen it

// How far the support reaches beyond that end of its spring, in the parameter of the spring; nothing for a point. Along
// the spring itself, the attitude of the body has no say in it.
std::optional<double> reach_beyond(support_entity const* support, blend_end which_end) {
  // Measures from the end of the spring to the farthest corner of the support's box, along the
  // tangent there.
  curve const* const spring = support->point_curve->cur();
  if (!spring) return {};
  QELinterval const range = spring->param_range();
  double const end = which_end == at_start ? range.start_pt() : range.end_pt();
  // Turned round at the start, so that it points out of the range at both ends.
  QELvector const speed = which_end == at_start ? -spring->eval_deriv(end) : spring->eval_deriv(end);
  // A vanishing tangent gives no direction, and its square is the divisor below.
  if (speed.len() < QELresabs) return {};
  // The box is taken in axes laid along the tangent, which keeps it tight in the direction that
  // counts.
  QELtransf const upright = upright_along(speed, any_perpendicular(speed));
  QELposition const from = spring->eval_position(end) * upright;
  QELvector const way = speed * upright;
  QELbox const box = get_turned_box(support->entity, upright);
  double reach = 0.0;
  for (int axis = 0; axis < 3; ++axis)
    reach += std::max((box.low()[axis] - from[axis]) * way[axis], (box.high()[axis] - from[axis]) * way[axis]);
  // The sum is a length times the speed, so dividing by the speed squared gives a parameter. With
  // speed 2 and a box reaching 6 beyond the end, 12 / 4 = 3, and 3 units at speed 2 cover the 6. A
  // support that stops short of the end gives a negative value.
  return reach / speed.len_sq();
}

// Enough for the support that reaches farthest or, with `least`, for the other.
double recommended_extension(support_entity const* first, blend_end end, bool least) {
  // A spring that is a point leaves the decision to the other; two points ask for nothing. Reaches
  // of 3 and 5 give 5, or 3 with `least`.
  std::optional<double> const one = reach_beyond(first, end), other = reach_beyond(first->next(), end);
  if (!one || !other) return one.value_or(other.value_or(0.0));
  return least ? std::min(*one, *other) : std::max(*one, *other);
}

}  // namespace

void ATT_BL_ENT_ENT::make_blend_geom() {
  // Must come first, as it sets both the geometry and the extent that the next line reads.
  make_ent_ent_blend_geom();
  if (!geometry() || extent() == extent_analytic) return;
  auto* const first = dynamic_cast<support_face*>(support_chain());
  auto* const second = dynamic_cast<support_face*>(support_chain()->next());
  bool const stops_at_open_edge = entity_blends_stop_at_open_edges() && extent() == extent_spline && first && second &&
                                  ends_of_spring_on_supportFACE_open_edge(this, first->face(), second->face());
  if (!stops_at_open_edge) {
    // The neighbours are consulted just for an extent of extent_spline; with other extents both
    // ends are asked for.
    wanted_ends const wanted = extent() == extent_spline ? ends_to_extend(this) : wanted_ends();
    extend_blend_geom(wanted.low, wanted.high);
  }
  // Done after the lengthening, so that the curves are made for the surface in its final range.
  auto* const rolled = spl_sur_of<rb_blend_spl_sur>(geometry()->sf());
  if (surfaces_may_have_approximating_curves() && QELblnd_use_approx_curves && rolled)
    const_cast<rb_blend_spl_sur*>(rolled)->make_approximating_curves();
}

void ATT_BL_ENT_ENT::extend_blend_geom(bool at_low_end, bool at_high_end, bool least) {
  constexpr double least_growth = 0.1;  // of the range
  // An envelope's edges leave its sections where the radius changes.
  double const margin = is_ATT_BL_VR(this) && SUR_is_spline(geometry()->sf()) && env_srf.on() ? 1.8 : 1.1;
  // A periodic surface closes on itself and has no ends to move.
  if (!geometry()->sf().parametric() || geometry()->period() != 0.0) return;
  if (earmark() && earmark()->end_condition == bl_end_closed && extent() == extent_spline) return;
  // With an earmark, the blend grows just the way its cross_dir points: a sense of 1 leaves the
  // high end, -1 the low end. Without one the sense is 0 and both may grow.
  bool const low = at_low_end && geom_sense() != 1;
  bool const high = at_high_end && geom_sense() != -1;

  std::vector<blend_below> const under = blends_below(*this);

  // A second time where the first has not reached far enough.
  for (int pass = 0; pass < 2; ++pass) {
    // Measured afresh in each pass. A negative reach counts as none, so an end that is already
    // past its support stays where it is.
    double const below = low ? recommended_extension(support_chain(), at_start, least) : 0.0;
    double const above = high ? recommended_extension(support_chain(), at_end, least) : 0.0;
    if (below < QELresnor && above < QELresnor) return;
    QELinterval const range = geometry()->range();
    double const growth = least_growth * range.length();
    widening_limits limits;
    // The limits have to be in place before the call to extend.
    for (blend_below const& each : under) limits.limit(each.shape.get(), each.sides);
    // Over a range of length 10, a reach of 4 with margin 1.1 moves the end by 4.4, while a reach
    // of 0.2 would give 0.22 and is raised to the least growth of 1. Tiny steps are thus avoided.
    geometry()->extend({range.start_pt() - (below < QELresnor ? 0.0 : std::max(margin * below, growth)),
                        range.end_pt() + (above < QELresnor ? 0.0 : std::max(margin * above, growth))});
    // If the surface did not grow, a second try would ask for the same again.
    if (geometry()->range().length() < range.length() + QELresnor) return;
  }
}

}  // namespace qel
