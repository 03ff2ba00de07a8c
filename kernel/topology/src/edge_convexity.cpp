/*
 * Judges how sharply two faces meet along an edge and whether the edge is convex or concave. The
 * measure is the sine between the face normals, signed along the left coedge and compared with a
 * tolerance for tangency. One function works this out at a parameter, and the others choose the
 * parameter, translate the result into blend terms or split an edge where the sign changes.
 * Results for edge middles are kept in one table shared by all callers, and an entry is used only
 * while the change stamps and tolerances it was made from still match.
 */
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/numerics/false_position.hpp"

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <optional>
#include <unordered_map>

#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

// Exact faces that are meant to be tangent agree far better than this.
constexpr double exact_tangent_angle = 1e-5;
// Curvatures that cancel to this share of their size count as equal.
constexpr double curvature_resolution = 1e-5;

// The forward coedge, if the edge has all that convexity needs.
COEDGE const* left_coedge(EDGE const* edge) {
  // Both coedges, their faces' surfaces and the edge's curve are needed. A null result makes
  // callers answer unknown or leave the edge alone.
  COEDGE const* coedge = is_EDGE(edge) && edge->geometry() ? edge->coedge() : nullptr;
  COEDGE const* partner = coedge ? coedge->partner() : nullptr;
  if (!partner || !surface_or_null(coedge->face()) || !surface_or_null(partner->face())) return nullptr;
  // The partner is preferred only if it is forward, the first is reversed and the two point at
  // each other. Otherwise the edge's own coedge stands, so the result can be reversed and callers
  // must heed its sense.
  return coedge->sense() == REVERSED && partner->sense() == FORWARD && partner->partner() == coedge ? partner : coedge;
}

double param_of(COEDGE const* coedge, double edge_param) {
  // A reversed coedge runs the other way, so edge parameter 2 is -2 on it.
  return coedge->sense() == REVERSED ? -edge_param : edge_param;
}

constexpr double plainly_sharp = 0.5;  // the sine, well above any tolerance

// The sine up to which the faces count as tangent. Across a gap the normals differ by as much as the faces bend.
double tangent_tolerance(EDGE const* edge, double bending) {
  // A setting of zero or more overrides everything below, and a negative one leaves the choice to
  // this function.
  if (cvty_tangent_option.value() >= 0.0) return cvty_tangent_option.value();
  // The larger value is taken so that the limits of the clamp below cannot cross.
  double const near_tangent = std::max(res_near_tangent.value(), exact_tangent_angle);
  // An edge already marked as tangent gets the wide tolerance, whatever its gap.
  if (is_tangent_cvty(edge->get_convexity())) return near_tangent;
  double const gap = edge->get_tolerance();
  if (gap <= QELresabs || !std::isfinite(bending)) return exact_tangent_angle;
  // A gap of 1e-4 with a bending of 0.01 gives 0.002, which is then held between the two limits.
  return std::clamp(2.0 * std::sqrt(gap * bending), exact_tangent_angle, near_tangent);
}

bl_ed_convexity as_kind(pt_cvty_info const& info) {
  cvty const bits = info.instantiate();
  bool const convex = bits & cvty_convex, concave = bits & cvty_concave;
  // Tangent is tested before knife, and the convex or concave bit then refines it. Bits with none
  // of the four give bl_ed_undefined.
  if (bits & cvty_tangent) return convex ? bl_ed_convex_smooth : concave ? bl_ed_concave_smooth : bl_ed_smooth;
  if (bits & cvty_knife) return convex ? bl_ed_convex_cusp : concave ? bl_ed_concave_cusp : bl_ed_cusp;
  return convex ? bl_ed_convex : concave ? bl_ed_concave : bl_ed_undefined;
}

struct remembered_convexity {
  // Of the entities that it was worked out from, and of the tolerances.
  using key = std::array<std::uint64_t, 11>;
  key stamps{};
  pt_cvty_info info;
};

using convexity_memory = std::unordered_map<EDGE const*, remembered_convexity>;

convexity_memory& remembered() {
  // The table outlives the calls and does not own its edges. The stamps, not the address, show
  // whether an entry still holds.
  static convexity_memory middles;
  return middles;
}

remembered_convexity::key stamps_of(COEDGE const* left) {
  COEDGE const* right = left->partner();
  // Whatever the convexity depends on must be listed here, or an outdated answer would be reused.
  // The tolerances go in as bit patterns, so that the whole key compares as integers. A new entry
  // also needs a longer array.
  return {left->edge()->change_stamp(),
          left->edge()->geometry()->change_stamp(),
          left->change_stamp(),
          right->change_stamp(),
          left->face()->change_stamp(),
          left->face()->geometry()->change_stamp(),
          right->face()->change_stamp(),
          right->face()->geometry()->change_stamp(),
          std::bit_cast<std::uint64_t>(QELresabs),
          std::bit_cast<std::uint64_t>(cvty_tangent_option.value()),
          std::bit_cast<std::uint64_t>(res_near_tangent.value())};
}

// The parameters, in increasing order, at which a sharp edge turns from convex to concave or back.
std::vector<double> convexity_changes(EDGE const* edge) {
  edge_path const path(edge);
  auto const sine_at = [edge](double t) { return compute_pt_cvty_info(edge, t, false).angle(); };
  // There are two samples to a span but at least 16, so 12 spans get 24 and 3 spans get 16.
  int const samples = std::max(16, 2 * path.span_count());
  std::vector<double> changes;
  double last_t = 0.0, last_sine = 0.0;
  for (int i = 0; i <= samples; ++i) {
    double const t = path.division(i, samples);
    pt_cvty_info const here = compute_pt_cvty_info(edge, t, false);
    // Samples within the tangent tolerance are passed over. A change that happens across a tangent
    // stretch is thus bracketed by the last clear sample and the next one.
    if (cvty const kind = here.instantiate(); kind != cvty_convex && kind != cvty_concave) continue;
    // The last sine starts at zero, so the first clear sample cannot count as a change.
    if (here.angle() * last_sine < 0.0)
      changes.push_back(bracketed_root(sine_at, last_t, last_sine, t, here.angle(), QELresmch));
    last_t = t;
    last_sine = here.angle();
  }
  return changes;
}

bool joins_planes(COEDGE const* coedge) {
  return is_plane(surface_or_null(coedge->face())) && is_plane(surface_or_null(coedge->partner()->face()));
}

// A straight edge between planes, which is as sharp everywhere; none for any other.
std::optional<pt_cvty_info> between_planes(COEDGE const* left) {
  EDGE const* const edge = left->edge();
  // The normals and the direction are constant here, so no parameter is needed.
  if (!CUR_is_straight(edge->geometry()->equation()) || !joins_planes(left)) return std::nullopt;
  auto const normal_of = [](FACE const* face) {
    QELunit_vector const& normal = as<plane>(face->geometry()->equation()).normal;
    return face->sense() == REVERSED ? -normal : normal;
  };
  QELunit_vector const left_normal = normal_of(left->face()), right_normal = normal_of(left->partner()->face());
  QELunit_vector const& along = as<straight>(edge->geometry()->equation()).direction;
  double const sine = triple_product(left_normal, right_normal, along);
  // The line's direction has to be that of the left coedge. Edge and coedge senses that agree
  // cancel out, and senses that differ turn the sign of the sine.
  return pt_cvty_info(edge->sense() == left->sense() ? sine : -sine,
                      dot(left_normal, right_normal) < 0.0 ? cvty_knife : cvty_tangent, tangent_tolerance(edge, 0.0));
}

}  // namespace

cvty pt_cvty_info::instantiate(double tolerance) const {
  if (unset()) return cvty_unset;
  // A negative argument selects the stored tolerance. An angle of 0.002 with a stored 0.01 passes
  // for tangent, but asked with 0.001 it is convex.
  if (std::fabs(angle_) <= (tolerance < 0.0 ? tolerance_ : tolerance)) return if_tangent_;
  return angle_ > 0.0 ? cvty_convex : cvty_concave;
}

// Edges between planes are settled at once. Otherwise the normals on both sides are compared at
// the same point of the edge, and curvatures are brought in where the sine alone may not decide.
pt_cvty_info compute_pt_cvty_info(EDGE const* edge, double edge_param, bool use_curvatures) {
  COEDGE const* left = left_coedge(edge);
  if (!left) return pt_cvty_info(cvty_unknown);
  if (std::optional<pt_cvty_info> const known = between_planes(left)) return *known;
  COEDGE const* right = left->partner();
  // The two coedges can run in opposite directions, so each needs its own parameter for the same
  // point.
  double const left_t = param_of(left, edge_param), right_t = param_of(right, edge_param);
  QELunit_vector const left_normal = coedge_param_norm(left, left_t), right_normal = coedge_param_norm(right, right_t);
  // Without a normal on both sides there is no angle to measure.
  if (left_normal.is_zero() || right_normal.is_zero()) return pt_cvty_info(cvty_unknown);

  double const sine = triple_product(left_normal, right_normal, coedge_param_dir(left, left_t));
  // The sine is small both when the normals agree and when they oppose. The sign of the dot
  // product separates a smooth join from a knife edge.
  bool const folded = dot(left_normal, right_normal) < 0.0;
  cvty kind = folded ? cvty_knife : cvty_tangent;
  double bending = 0.0;
  // They only matter where the faces might pass for tangent.
  bool const sharp = std::fabs(sine) > plainly_sharp || (edge->geometry() && joins_planes(left));
  // An edge with a gap needs the curvatures for its tolerance even if the caller did not ask for
  // them.
  if ((use_curvatures || edge->get_tolerance() > QELresabs) && !sharp) {
    double const left_cross = coedge_param_cross(left, left_t), right_cross = coedge_param_cross(right, right_t);
    // Values of 0.5 and -0.5 cancel, as on a surface that carries on across the edge, and the kind
    // stays as it is. Values of 0.2 and 0.3 add up to 0.5, which marks an unfolded edge as convex.
    double const bulge = left_cross + right_cross;
    bending = std::fabs(left_cross) + std::fabs(right_cross);
    // Where the faces fold back on each other, hollow ones leave a blade of material and bulging ones a crack.
    if (use_curvatures && std::fabs(bulge) > curvature_resolution * bending + QELresnor) {
      kind = kind | ((bulge > 0.0) != folded ? cvty_convex : cvty_concave);
    }
  }
  return {sine, kind, tangent_tolerance(edge, bending)};
}

pt_cvty_info compute_mid_pt_cvty_info(EDGE const* edge, bool use_curvatures) {
  // The parameter 0 stands in for something that is not an edge, for which the answer is unknown
  // anyway.
  return compute_pt_cvty_info(edge, is_EDGE(edge) ? edge->param_range().mid_pt() : 0.0, use_curvatures);
}

pt_cvty_info compute_cache_mid_pt_cvty_info(EDGE const* edge) {
  constexpr std::size_t most_remembered = 1 << 15;
  COEDGE const* left = left_coedge(edge);
  // Between planes the answer is cheaper than remembering it.
  if (!left) return pt_cvty_info(cvty_unknown);
  if (std::optional<pt_cvty_info> const known = between_planes(left)) return *known;
  // Between planes that meet along some other curve there are no curvatures to fetch, so this is
  // not remembered either.
  if (joins_planes(left)) return compute_mid_pt_cvty_info(edge);
  // An entry whose stamps differ is ignored here and overwritten below.
  if (auto const found = remembered().find(edge);
      found != remembered().end() && found->second.stamps == stamps_of(left)) {
    return found->second.info;
  }
  pt_cvty_info const info = compute_mid_pt_cvty_info(edge);
  // The whole table is dropped once it holds more than 32768 edges. This bounds its size, and the
  // lost answers are worked out again on demand.
  if (remembered().size() > most_remembered) remembered().clear();
  remembered()[edge] = {stamps_of(left), info};
  return info;
}

void bl_edge_clear_cvxty_attribs() {
  // After a large request, to clear the table would take longer than the next blend.
  if (!remembered().empty()) convexity_memory().swap(remembered());
}

bl_ed_convexity bl_edge_start_convex(EDGE const* edge) {
  return bl_edge_param_convex(edge, is_EDGE(edge) ? edge->start_param() : 0.0);
}
bl_ed_convexity bl_edge_mid_convex(EDGE const* edge) { return as_kind(compute_cache_mid_pt_cvty_info(edge)); }
bl_ed_convexity bl_edge_end_convex(EDGE const* edge) {
  return bl_edge_param_convex(edge, is_EDGE(edge) ? edge->end_param() : 0.0);
}
bl_ed_convexity bl_edge_param_convex(EDGE const* edge, double edge_param) {
  return as_kind(compute_pt_cvty_info(edge, edge_param));
}

// The convex bit can come together with the tangent or knife bit, so a smooth edge that bulges
// outwards counts as well.
bool bl_edge_mid_cvx(EDGE const* edge) { return compute_cache_mid_pt_cvty_info(edge).instantiate() & cvty_convex; }

outcome api_edge_convexity_param(EDGE const* edge, double param, bl_ed_convexity& convexity, OrvoOptions* options) {
  // This is set before the frame, so an edge that fails the check or lacks a second face leaves
  // the result undefined.
  convexity = bl_ed_undefined;
  return api_frame(
      "api_edge_convexity_param", options, [&] { check_edge(edge); },
      [&] {
        if (!left_coedge(edge)) return;
        QELinterval const range = edge->param_range();
        auto const reduced = [&](double t) {
          return reduce_to_range(range, edge->geometry()->equation().natural_period(), t);
        };
        // This is how far a parameter lies outside the range. For a range of 0 to 1, a value of
        // 1.2 gives 0.2.
        auto const overshoot = [&](double t) { return std::fabs(t - range.clamp(t)); };
        double t = reduced(param);
        // On a reversed edge the parameter may have been given with the curve's sign. With a range
        // of -5 to -2 and no period, 3 misses by 5 but -3 lies within, so -3 is taken. The margin
        // keeps the value as given when both fit equally well.
        if (edge->sense() == REVERSED && overshoot(reduced(-param)) < overshoot(t) - QELresnor) t = reduced(-param);
        convexity = bl_edge_param_convex(edge, range.clamp(t));
      });
}

void sg_split_edge_at_convexity(EDGE* edge, ENTITY_LIST& pieces) {
  // The edge itself is listed first, so the caller gets it back even if nothing is split.
  pieces.add(edge);
  if (!left_coedge(edge)) return;
  // Along a line between a plane and an analytic face nothing changes.
  if (is_plane(surface_or_null(edge->coedge()->face())) && is_linear_edge(edge) &&
      !surface_or_null(edge->coedge()->partner()->face())->parametric()) {
    return;
  }
  // The parameters are found once, before the first split, and come in increasing order.
  for (double const t : convexity_changes(edge)) {
    // The stored convexity described the undivided edge, so it is cleared before the split.
    edge->set_convexity(edge_cvty_unknown);
    // The work goes on with the piece that the split returns, as the next and larger parameter has
    // to lie on it.
    edge = sg_split_edge_at_param(edge, new VERTEX(new APOINT(edge_param_pos(edge, t))), t);
    pieces.add(edge);
  }
}

}  // namespace qel
