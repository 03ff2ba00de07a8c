#include "blnd/blend_stage1_proto/src/winged_intercepts.hpp"

#include <cmath>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/internal_shortcuts.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/edge_frame.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/request_start.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The sine of the angle, about 11 degrees, by which the faces at a vertex of four edges may be out of square.
constexpr double four_edge_slack = 0.195;
// In blend sizes.
constexpr double extension_reach = 5.0;
constexpr double old_extension_reach = 2.0;
constexpr double old_extrapolation_margin = 0.2;

// Measures from the vertex along the supports, so that a crossing on a far sheet of a curled spline is not near.
class distance_from_vertex {
 public:
  distance_from_vertex(QELposition const& vertex, COEDGE const* coedge, support_face* support, support_face* other)
      : vertex_(vertex) {
    if (!SUR_is_spline(surface_of(support)) && !SUR_is_spline(surface_of(other))) return;
    for (support_face const* each : {support, other}) {
      QELpar_pos const uv = vertex_uv(each, coedge);
      charts_.push_back({each, uv, surface_of(each).eval_derivs(uv, 1)});
    }
  }

  double to(curve_surf_int const& crossing) const {
    if (charts_.empty()) return distance(vertex_, crossing.int_point);
    double total = 0.0;
    for (chart const& on : charts_) {
      surface const& sf = surface_of(on.support);
      bl_pp_pcur const* image = on.support->pp_pcur.get();
      QELpar_pos uv =
          image && (image->pc || image->bs2) ? image->eval_position(crossing.param) : sf.param(crossing.int_point);
      for (int direction : {u_direction, v_direction}) {
        uv[direction] = nearest_periodic(uv[direction], sf.period(direction), on.uv[direction]);
      }
      total += (on.derivs.Su() * (uv.u - on.uv.u) + on.derivs.Sv() * (uv.v - on.uv.v)).len();
    }
    return total;
  }

 private:
  struct chart {
    support_face const* support;
    QELpar_pos uv;
    surface_derivs derivs;
  };

  static surface const& surface_of(support_face const* support) { return support->face()->geometry()->equation(); }

  QELpar_pos vertex_uv(support_face const* support, COEDGE const* coedge) const {
    if (coedge && coedge->face() != support->face()) coedge = coedge->partner();
    if (!coedge || !coedge->geometry()) return surface_of(support).param(vertex_);
    bool const at_start = support->reversed ? coedge->start_pos() == vertex_ : coedge->end_pos() != vertex_;
    return coedge->geometry()->equation().eval_position(at_start ? coedge->start_param() : coedge->end_param());
  }

  QELposition vertex_;
  std::vector<chart> charts_;
};

// When the far face lies beyond both wings, the spring meets it on this wing's curve. Null if that cannot be relied on.
std::unique_ptr<curve> extended_wing(QELbox const& box, support_face const* support, COEDGE const* coedge,
                                     support_face const* other, COEDGE const* wing, COEDGE const* other_wing) {
  if (!springs_may_end_on_a_continued_wing() || !coedge || !wing || !other_wing) return nullptr;
  if (!wing->partner() || !other_wing->partner() || wing->partner()->face() != other_wing->partner()->face()) {
    return nullptr;
  }
  COEDGE const* beside = side_coedge(coedge->edge(), support->reversed ? left_side : right_side);
  if (beside->face() != support->face() || beside->partner()->face() != other->face()) return nullptr;

  std::unique_ptr<curve> path = wing->oriented_curve();
  if (!path || CUR_is_intcurve(*path) || is_TEDGE(wing->edge())) return nullptr;
  return bl_extend_cu_to_box(*path, box, wing->previous() == beside) ? std::move(path) : nullptr;
}

// Short of the end, a convex blend must be outside the far face and a concave one inside it.
bool desirable_rel(curve_surf_rel within, bool concave) {
  return concave ? within == curve_in || within == curve_in_tangent
                 : within == curve_out || within == curve_out_tangent;
}

bool closer_to_start(EDGE const* edge, QELposition const& point) {
  return distance_sq(point, edge->start_pos()) < distance_sq(point, edge->end_pos());
}

QELunit_vector tangent_near(EDGE const* edge, QELposition const& point) {
  return edge->geometry()->equation().point_direction(point);
}

// The stretch of the edge's curve that runs for this length from the end nearer the point.
QELinterval stretch_from(EDGE const* edge, QELposition const& point, double length) {
  curve const& path = edge->geometry()->equation();
  QELinterval const range = edge->curve_range();
  bool const from_low_end = closer_to_start(edge, point) == (edge->sense() == FORWARD);
  double const from = from_low_end ? range.start_pt() : range.end_pt();
  // Past its ends a procedural curve wanders anywhere, and is very slow to measure.
  if (CUR_is_intcurve(path) && !path.periodic()) {
    QELinterval const rest(from, from_low_end ? path.param_range().end_pt() : path.param_range().start_pt());
    if (path.length(rest.start_pt(), rest.end_pt()) <= length) return rest;
  }
  return QELinterval(from, path.length_param(from, from_low_end ? length : -length)) & path.param_range();
}

class find_winged_intercept_rf {
 public:
  find_winged_intercept_rf(support_face* support, ATTRIB_FFBLEND* att, blend_side side, blend_end end,
                           support_face* other)
      : support_(support), other_(other), att_(att), end_of_blend_(end), side_(side), end_(end) {}

  void find() {
    coedge_ = att_->blended_edge() ? side_coedge(att_->blended_edge(), left_side) : nullptr;
    if (!coedge_ || !coedge_->partner() || !support_->point_curve->cur()) return;
    walk_mergeable_edges();
    wing_ = wing_on(side_);
    other_wing_ = wing_on(opposite(side_));
    if (!handled_case()) return;

    vertex_ = (end_ == at_start ? coedge_->start() : coedge_->end())->position();
    QELtransf const upright = upright_along(att_->blended_edge());
    QELbox const extent = get_turned_box(support_->face(), upright);
    region_ = turned_box(upright, ends_at_round_wall() ? enlarge_box(extent, att_->blended_edge()->length()) : extent);
    if (curve_surf_list const crossing = search()) record(crossing->param);
  }

 private:
  // Whether this wing ends at the vertex, and so the other starts there.
  bool wing_arrives() const { return (end_ == at_start) == (side_ == left_side); }

  COEDGE* wing_on(blend_side side) const {
    COEDGE const* beside = side == left_side ? coedge_ : coedge_->partner();
    return (side == left_side) == (end_ == at_start) ? beside->previous() : beside->next();
  }

  // The edge that continues the present one, and whether it runs the same way.
  std::pair<EDGE*, bool> continuation() const {
    EDGE* edge = coedge_->edge();
    if (edges_continue_beyond_their_sequence()) {
      EDGE* next = find_next_smooth_edge(edge, end_ == at_end);
      return {next, next && (end_ == at_start ? next->end() == edge->start() : next->start() == edge->end())};
    }
    blend_edge const* own = current_blend_edge(edge);
    blend_edge const* next = own ? own->neighbour(own->sense == (end_ == at_start) ? at_end : at_start) : nullptr;
    return {next ? next->edge : nullptr, next && next->sense == own->sense};
  }

  // The blend really ends where its two faces stop being neighbours.
  void walk_mergeable_edges() {
    for (int step = 0; step < max_loop_steps; ++step) {
      auto const [edge, same_way] = continuation();
      if (!edge || edge == att_->blended_edge()) return;
      COEDGE const *on_left_face = side_coedge(edge, same_way ? left_side : right_side),
                   *on_right_face = side_coedge(edge, same_way ? right_side : left_side);
      if (!on_left_face || !on_right_face) return;
      if (on_left_face->loop() != coedge_->loop() || on_right_face->loop() != coedge_->partner()->loop()) return;
      if (!same_way) {
        end_ = opposite(end_);
        side_ = opposite(side_);
      }
      coedge_ = side_coedge(edge, left_side);
    }
    sys_error(BL_INTERNAL_ERR);
  }

  bool has_blend_convexity(COEDGE const* wing) const {
    return ((cap_edge_convexity(wing->edge()) & cvty_convex) != 0) == att_->convex();
  }

  bool handled_case() {
    if (!wing_->partner() || !other_wing_->partner()) return false;
    if (passes_wall()) return true;
    passes_block_ = passes_block();
    if (passes_block_) return true;
    if (has_blend_convexity(other_wing_) || cap_edge_convexity(other_wing_->edge()) & (cvty_tangent | cvty_knife)) {
      return false;
    }
    COEDGE const* arriving = (wing_arrives() ? other_wing_ : wing_)->partner();
    COEDGE const* leaving = (wing_arrives() ? wing_ : other_wing_)->partner();
    if (arriving->next() == leaving)
      return cap_edge_convexity(wing_->edge()) & cvty_tangent || has_blend_convexity(wing_);
    return arriving->next()->partner() == leaving->previous() && !has_blend_convexity(wing_) &&
           four_edge_normals_valid();
  }

  // The next face is a wall that rises from the support, or the side of a groove for a concave blend. Where that is
  // thinner than the blend is wide, the spring passes beside this wing. The round of the wall's edge meets the other
  // support smoothly.
  bool passes_wall() const {
    COEDGE const* arriving = (wing_arrives() ? other_wing_ : wing_)->partner();
    COEDGE const* leaving = (wing_arrives() ? wing_ : other_wing_)->partner();
    auto const is_sharp = [](COEDGE const* wing) {
      return (cap_edge_convexity(wing->edge()) & (cvty_tangent | cvty_knife)) == 0;
    };
    return springs_end_at_thin_walls() && arriving->next() == leaving && is_sharp(wing_) &&
           !has_blend_convexity(wing_) && !meets_wing() && !goes_on_beyond();
  }

  // A block stands beside the other wing, and its top ends the blend. Where it is shorter than the blend is wide, the
  // spring passes beside this wing.
  bool passes_block() const {
    COEDGE const* arriving = (wing_arrives() ? other_wing_ : wing_)->partner();
    COEDGE const* leaving = (wing_arrives() ? wing_ : other_wing_)->partner();
    auto const is_foot = [&](COEDGE const* wing) {
      return (cap_edge_convexity(wing->edge()) & (cvty_tangent | cvty_knife)) == 0 && !has_blend_convexity(wing);
    };
    return springs_end_at_thin_walls() && arriving->next() != leaving &&
           arriving->next()->partner() == leaving->previous() && is_foot(wing_) && is_foot(other_wing_) &&
           !four_edge_normals_valid() && !meets_wing() && !goes_on_beyond();
  }

  // Such a wall may come round in front of the blend, and meet the spring only past the support.
  bool ends_at_round_wall() const {
    return springs_end_at_thin_walls() && is_STRAIGHT(att_->blended_edge()->geometry()) &&
           is_CONE(far_face()->geometry());
  }

  // Whether the spring comes to this wing, or to an edge in which that goes on smoothly with its face, as where the
  // next face turns into a bend. A cap follows them there, but not over the rounds that this request has made.
  bool meets_wing() const {
    COEDGE* each = wing_;
    do {
      if (meets(each->edge())) return true;
      COEDGE* const next = wing_arrives() ? each->previous() : each->next();
      if (!(wing_arrives() ? runs_on_smoothly(next, each) : runs_on_smoothly(each, next))) return false;
      if (is_of_this_request(next->partner()->face())) return false;
      each = next;
    } while (each != wing_);
    return false;
  }

  bool meets(EDGE const* edge) const {
    for (blend_int const* each = support_->first_int(); each; each = each->next()) {
      for (contact_side const side : both_contact_sides) {
        COEDGE const* const met = each->capping_coed(side);
        if (met && met->edge() == edge) return true;
      }
    }
    return false;
  }

  // Whether the second coedge goes on from the first, and the face beyond it from that beyond the first.
  static bool runs_on_smoothly(COEDGE* first, COEDGE* second) {
    return first->partner() && second->partner() && first->edge()->geometry() && second->edge()->geometry() &&
           same_dir(first, second) && parallel(coedge_start_norm(first->partner()), coedge_end_norm(second->partner()));
  }

  // Whether the edge goes on beyond the wall, and is to be blended there, too. A ring comes back to itself.
  bool goes_on_beyond() const {
    EDGE const* const edge = coedge_->edge();
    curve const& path = edge->geometry()->equation();
    auto const onwards = [&](COEDGE const* from) { return wing_arrives() ? from->previous() : from->next(); };
    for (COEDGE const* each = onwards(wing_); each != wing_; each = onwards(each)) {
      if (each->edge() == edge) return path.periodic();
      if (!each->edge()->geometry() || !path.test_point_tol(edge_mid_pos(each->edge()))) continue;
      ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(each->edge());
      return blend && *blend == *att_;
    }
    return false;
  }

  // Whether the spring runs on past the wall, and does not come to its end close to the vertex in any other way.
  bool runs_on_past(double t) const {
    bl_point_curve const& spring = *support_->point_curve;
    if (point_in_face(spring.eval_position(t), support_->face()) == point_outside_face) return false;
    double const at_vertex = spring.cur()->foot_param(vertex_, t);
    for (blend_int const* each = support_->first_int(); each; each = each->next()) {
      if (each->change() && std::fabs(each->param() - at_vertex) < std::fabs(t - at_vertex)) return false;
    }
    return true;
  }

  // The face beyond this wing must face the other support, with the far face square to both.
  bool four_edge_normals_valid() const {
    auto const normal = [](COEDGE const* coedge, blend_end end) {
      return end == at_start ? coedge_start_norm(coedge) : coedge_end_norm(coedge);
    };
    QELunit_vector const other = normal(other_wing_, wing_arrives() ? at_start : at_end);
    QELunit_vector const beyond = normal(wing_->partner(), wing_arrives() ? at_start : at_end);
    QELunit_vector const far = normal(other_wing_->partner(), wing_arrives() ? at_end : at_start);
    return other % beyond <= 0.0 && (other * beyond).len() <= four_edge_slack &&
           std::fabs(other % far) <= four_edge_slack && std::fabs(far % beyond) <= four_edge_slack;
  }

  FACE* far_face() const { return (passes_block_ ? wing_ : other_wing_)->partner()->face(); }

  curve_surf_list crossing_with(surface const& sf, bool on_wing) const {
    return find_winged_csi(*support_->point_curve->cur(), sf, end_of_blend_, !att_->convex(), vertex_, region_,
                           support_, coedge_, other_, on_wing ? wing_ : nullptr, on_wing ? other_wing_ : nullptr);
  }

  void give_far_face(surface const& sf, bool with_attributes) const {
    SURFACE* replacement = make_surface(sf);
    if (with_attributes) replace_attrib(replacement, far_face()->geometry());
    far_face()->set_geometry(replacement);
    far_face()->set_sense(FORWARD);
  }

  curve_surf_list search() const {
    std::unique_ptr<surface> const far = far_face()->geometry()->trans_surface(NULL_REF, far_face()->sense());
    std::optional<QELpar_box> limits;
    if (springs_may_meet_faces_beyond_their_range() && far->subsetted()) {
      limits = far->param_range();
      far->unlimit();
    }

    curve_surf_list crossing;
    {
      double const wing_tolerance = tolerant_wings_loosen_the_search() ? wing_->get_tolerance() : 0.0;
      tolerance_scope const loose(QELresabs, std::max(QELresabs, wing_tolerance));
      crossing = crossing_with(*far, true);
    }
    if (crossing && limits && !(*limits >> crossing->surf_param)) give_far_face(*far, false);
    if (!crossing && SUR_is_spline(*far)) crossing = attempt_simple_extension(*far);
    if (crossing || !has_blend_convexity(wing_)) return crossing;
    crossing = attempt_linear_extrapolation(*far);
    return crossing ? std::move(crossing) : attempt_nonlinear_extrapolation(*far);
  }

  curve_surf_list attempt_simple_extension(surface const& far) const {
    double const reach = att_->blend_size(end_of_blend_ == at_start) *
                         (faces_are_extended_further() ? extension_reach : old_extension_reach);
    std::unique_ptr<surface> const extended = far.copy_surf();
    cap_extend_surface(*extended, vertex_, reach);
    auto const grew = [&](int direction) {
      return extended->range(direction).length() >= far.range(direction).length() + QELresnor;
    };
    if (!grew(u_direction) && !grew(v_direction)) return nullptr;

    curve_surf_list crossing = crossing_with(*extended, true);
    if (crossing) give_far_face(*extended, true);
    return crossing;
  }

  curve_surf_list attempt_extrapolation(surface const& continued) const {
    curve_surf_list crossing = crossing_with(continued, false);
    if (crossing) new ATT_CAP_EXTRAPOLATION(other_wing_->partner(), &continued);
    return crossing;
  }

  // A cone has one tangent plane all along a generator.
  curve_surf_list attempt_linear_extrapolation(surface const& far) const {
    if (!SUR_is_cone(far) || !is_linear_edge(other_wing_->edge())) return nullptr;
    QELposition const root = other_wing_->partner()->start_pos();
    return attempt_extrapolation(plane(root, far.point_normal(root)));
  }

  // Sweeps the other wing along the line in which this wing would go on past the vertex.
  curve_surf_list attempt_nonlinear_extrapolation(surface const& far) const {
    EDGE const* across = other_wing_->edge();
    if (!across->geometry() || !wing_->edge()->geometry()) return nullptr;
    double const size = att_->blend_size_at_vtx(closer_to_start(coedge_->edge(), vertex_));
    double const cosine = sg_get_face_normal(other_->face(), vertex_) % sg_get_face_normal(support_->face(), vertex_);
    if (1.0 + cosine < QELresnor) return nullptr;
    double const setback = size * std::sqrt(std::max(0.0, 1.0 - cosine) / (1.0 + cosine));
    auto const reach_along = [&](QELunit_vector const& direction) {
      double const sine = (tangent_near(coedge_->edge(), vertex_) * direction).len();
      return 2.0 * (sine > QELresnor ? setback / sine : setback);
    };

    QELunit_vector const onward = wing_arrives() ? coedge_end_dir(wing_) : -coedge_start_dir(wing_);
    QELinterval const range = stretch_from(across, vertex_, reach_along(tangent_near(across, vertex_)));
    if (setback < QELresabs || range.length() < QELresnor) return nullptr;
    spline swept(new sum_spl_sur(across->geometry()->equation(), range, straight(QELposition(), onward),
                                 QELinterval(0.0, reach_along(onward))));
    if (swept.point_normal(vertex_) % far.point_normal(vertex_) < 0.0) swept.negate();

    std::unique_ptr<spline> extended;
    if (!continued_faces_need_no_margin()) extended = extend_spline(swept, old_extrapolation_margin * size);
    return attempt_extrapolation(extended ? *extended : swept);
  }

  void record(double t) const {
    if ((passes_block_ || passes_wall()) && !runs_on_past(t)) return;
    blend_int* contact = support_->request_int(t);
    if (!contact || (changes_of_support_stay_where_they_are() && contact->change())) return;

    // Any parameter off the wing, beyond the vertex, will do.
    double const beyond = wing_arrives() ? wing_->end_param() + 1.0 : wing_->start_param() - 1.0;
    contact->set_shadow_capping_coed(wing_, edge_side_of_cross(end_of_blend_), beyond);
    if (!periodic_blend(support_)) return;
    for (bool backward : {false, true}) {
      if (contact != support_->first_int(backward)) continue;
      support_->last_int(backward)->set_shadow_capping_coed(wing_, edge_side_of_cross(end_of_blend_), beyond);
    }
  }

  support_face* support_;
  support_face* other_;
  ATTRIB_FFBLEND* att_;
  blend_end end_of_blend_;
  // These refer to the edge of `coedge_`, which may run against the blended one.
  blend_side side_;
  blend_end end_;
  COEDGE* coedge_ = nullptr;
  COEDGE* wing_ = nullptr;
  COEDGE* other_wing_ = nullptr;
  bool passes_block_ = false;
  QELposition vertex_;
  turned_box region_;  // Round the support.
};

}  // namespace

void find_winged_intercept(support_face* support, ATTRIB_FFBLEND* att, blend_side side, blend_end end,
                           support_face* other_support) {
  find_winged_intercept_rf(support, att, side, end, other_support).find();
}

curve_surf_list find_winged_csi(curve const& spring, surface const& far_surface, blend_end end, bool concave,
                                QELposition const& vertex, turned_box const& region, support_face* support,
                                COEDGE* coedge, support_face* other_support, COEDGE* this_wing, COEDGE* other_wing) {
  QELbox const box = region.hull();
  distance_from_vertex const measure(vertex, coedge, support, other_support);
  std::unique_ptr<curve> const wing = extended_wing(box, support, coedge, other_support, this_wing, other_wing);

  curve_surf_list best;
  double best_distance = 0.0;
  curve_surf_list candidates = int_cur_sur(spring, far_surface, curve_bounds(), box);
  while (curve_surf_list candidate = pop_record(candidates)) {
    if (!desirable_rel(end == at_start ? candidate->high_rel : candidate->low_rel, concave)) continue;
    if (wing && !wing->test_point_tol(candidate->int_point)) continue;
    if (region.distance_to(candidate->int_point) > QELresabs) continue;
    double const away = measure.to(*candidate);
    if (best && away >= best_distance) continue;
    if (away < QELresabs) return nullptr;
    best = std::move(candidate);
    best_distance = away;
  }
  return best;
}

}  // namespace qel
