/*
 * Finds the surface on which two equal constant blends meet in a mitre: a plane, or a conic swept
 * along the common normal, so that its points lie equally far from both edges.
 * find_bl_mitre_surface checks the blends, the faces and the corner, then hands the two curves to
 * find_mitre_surface. That gathers them in a planar_corner, gets the medial curve that suits the
 * pairing of lines and circles, and makes of it a surface that faces along the incoming edge. A
 * null answer means that no such surface was found, whereas straight edges that run on in line
 * raise an error.
 */
#include "blnd/blend_stage1_protoend_mitring/mitre_surface.hpp"

#include <algorithm>
#include <optional>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/medial_points.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A conic of rho one half is a parabola, the curve that lies equally far from a line and a circle.
constexpr double parabolic_rho = 0.5;
constexpr double sweep_reach = 1.1;  // In section sizes, to either side of the plane of the edges.

struct medial_point {
  QELposition pos;
  QELunit_vector dir;
};

// A medial curve, by one point on each side of the corner.
struct medial_chord {
  medial_point a;
  medial_point b;

  // Where the tangents meet.
  QELposition apex() const {
    // Solves a.pos + t * a.dir = b.pos + s * b.dir for t. With a at (1,0) heading (0,1) and b at
    // (0,1) heading (1,0), the cosine is 0 and t is 1, so the apex is (1,1). Parallel directions
    // make the divisor zero.
    double const cosine = dot(a.dir, b.dir);
    QELvector const chord = a.pos - b.pos;
    return a.pos + (dot(chord, a.dir) - cosine * dot(chord, b.dir)) / (cosine * cosine - 1.0) * a.dir;
  }

  // Null for parallel tangents, which have no apex. This must be tested before apex() is called.
  std::unique_ptr<curve> conic(double rho) const {
    if (biparallel(a.dir, b.dir)) return nullptr;
    return std::make_unique<intcurve>(bs3_curve_make_rho_conic(a.pos, apex(), b.pos, rho));
  }
};

// The rho of the conic whose shoulder lies at equal offsets from the two circles.
std::optional<double> rho_between_circles(medial_chord const& chord, ellipse const& first, ellipse const& second) {
  // The shoulder of the conic is middle + rho * rise. What follows solves for the rho at which its
  // signed offsets from both circles agree.
  QELposition const middle = interpolate(0.5, chord.a.pos, chord.b.pos);
  QELvector const rise = chord.apex() - middle, from1 = middle - first.centre, from2 = middle - second.centre;
  bool const elliptic = dot(first.normal, second.normal) < 0.0;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\t", elliptic ? "elliptic" : "hyperbolic", " chord_mid ", middle,
                  " tan_pos ", chord.apex());
  // Middle and apex coincide here, so the shoulder is the same for every rho.
  if (rise.len_sq() < QELresnor) return parabolic_rho;

  double const radius1 = first.major_axis_length();
  // Circles of opposite normals are offset one outwards and one inwards. The negative radius lets
  // the same equations serve: radii 3 and 1 give a difference of 4 and a sum of 2, instead of 2
  // and 4.
  double const radius2 = elliptic ? -second.major_axis_length() : second.major_axis_length();
  double const difference = radius1 - radius2, sum = radius1 + radius2;
  // The difference is a divisor below. Equal circles that turn the same way have a straight medial
  // curve, which medial_of deals with beforehand.
  if (std::fabs(difference) < QELresabs) return std::nullopt;

  // With s as the common offset, the squared distance to each centre is (radius + s) squared.
  // Subtracting one equation from the other leaves s = q + p * rho. Putting that into their sum
  // gives k2 * rho^2 + k1 * rho + k0 = 0.
  double const b1 = dot(rise, from1), b2 = dot(rise, from2);
  double const c1 = from1.len_sq() - radius1 * radius1, c2 = from2.len_sq() - radius2 * radius2;
  double const p = (b1 - b2) / difference, q = 0.5 * (c1 - c2) / difference;
  double const k2 = rise.len_sq() - p * p, k1 = b1 + b2 - p * (2.0 * q + sum), k0 = 0.5 * (c1 + c2) - q * (q + sum);
  double const discriminant = k1 * k1 - 4.0 * k2 * k0, tol_sq = QELresabs * QELresabs;
  if (discriminant < -tol_sq) return std::nullopt;
  // A discriminant within tolerance of zero counts as a double root, so that rounding does not
  // lose a solution.
  if (discriminant < tol_sq) return -0.5 * k1 / k2;

  double const root = std::sqrt(discriminant), larger = 0.5 * (root - k1) / k2;
  // For k2 = 1, k1 = -2.5 and k0 = 1 the roots are 2 and 0.5, and 0.5 is answered. The second root
  // is not tested here, so the caller has to check its range.
  return larger >= 0.0 && larger <= 1.0 ? larger : 0.5 * (-k1 - root) / k2;
}

// Two curves that meet in a plane.
struct planar_corner {
  QELposition pos;
  QELunit_vector normal;
  QELunit_vector in;
  QELunit_vector out;
  double length;  // Over which the medial curve is needed.

  // The sum of the directions is scaled by the length, so the test is on a distance and not on a
  // bare angle.
  bool turns_back() const { return length * (in + out).len() < QELresabs; }
  // Opposite directions add up to nothing that could be normalised, hence the resort to `out`.
  QELunit_vector mean() const { return turns_back() ? out : normalise(in + out); }
  medial_chord unmoved_chord() const { return {{pos, mean()}, {pos, mean()}}; }
  // For edges that come in along (1,0,0) and go out along (0,1,0) about the normal (0,0,1), the
  // line runs along (-1,1,0), halfway between them.
  std::unique_ptr<curve> bisector() const { return std::make_unique<straight>(pos, cross(normal, mean())); }

  // Moves a point of the chord out by the whole length or, where the offsets of the two curves part before, to there.
  template <class Move>
  bool move_out(medial_point& point, double offset, Move move) const {
    constexpr int halvings = 30;
    // The whole length is tried first. If that fails, bisection closes in on the last offset that
    // works: with 8 wanted and 5 possible it tries 4, 6, 5, 5.5 and so on. A negative offset goes
    // the same way on the other side.
    if (move(offset, point)) return true;
    double reached = 0.0, missed = offset;
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (reached + missed);
      // Each trial starts afresh from the corner, so a failed move leaves nothing behind in the
      // point that is kept.
      medial_point tried{pos, mean()};
      if (move(middle, tried)) {
        reached = middle;
        point = tried;
      } else {
        missed = middle;
      }
    }
    return reached != 0.0;
  }

  std::unique_ptr<curve> medial_of(straight const& line, ellipse const& circle, bool line_first) const {
    // The line may leave the plane of the circle by no more than the tolerance over the length
    // needed.
    if (!circle.circular() || length * std::fabs(dot(line.direction, normal)) > QELresabs) return nullptr;
    // Where line and circle touch without a turn, the points of equal offset lie on the straight
    // line across them.
    if (same_dir(in, out, 1.0 / length)) return bisector();
    medial_chord chord = unmoved_chord();
    auto const move = [&](double offset, medial_point& point) {
      return get_pos_and_dir_for_strcir(line, circle, line_first, offset, point.pos, point.dir);
    };
    bool const found_a = move_out(chord.a, length, move), found_b = move_out(chord.b, -length, move);
    // It is enough if one end of the chord could be moved out.
    return found_a || found_b ? chord.conic(parabolic_rho) : nullptr;
  }

  std::unique_ptr<curve> medial_of(ellipse const& first, ellipse const& second) const {
    if (length * cross(first.normal, second.normal).len() >= QELresabs) return nullptr;
    if (!first.circular() || !second.circular()) return nullptr;
    // Equal circles that turn the same way have a straight medial curve. With opposite normals
    // even equal radii give an ellipse, so these go on.
    if (std::fabs(first.major_axis_length() - second.major_axis_length()) < QELresabs &&
        dot(first.normal, second.normal) > 0.0) {
      return bisector();
    }
    medial_chord chord = unmoved_chord();
    auto const move = [&](double offset, medial_point& point) {
      return get_pos_and_dir_for_circir(first, second, offset, point.pos, point.dir);
    };
    bool const found_a = move_out(chord.a, length, move), found_b = move_out(chord.b, -length, move);
    if (!found_a && !found_b) return nullptr;
    // Ends that head the same way define no apex, as its divisor would be nearly zero.
    if (medial_curves_must_turn() && dot(chord.a.dir, chord.b.dir) > 1.0 - QELresnor) return nullptr;

    std::optional<double> const rho = rho_between_circles(chord, first, second);
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\trho ", rho.value_or(QELnull));
    // A rho outside 0 to 1 is refused, as is the lack of one.
    return rho && QELinterval(0.0, 1.0) >> *rho ? chord.conic(*rho) : nullptr;
  }
};

// The line is handed over first in either mixed case, and the flag keeps the order in which the
// edges run. Curves of other kinds, and straight edges that double back, have no medial curve
// here.
std::unique_ptr<curve> find_medial_curve(curve const& first, curve const& second, planar_corner const& corner) {
  auto const line = [](curve const& c) -> auto& { return as<straight>(c); };
  auto const arc = [](curve const& c) -> auto& { return as<ellipse>(c); };
  if (is_straight(&first) && is_straight(&second)) return corner.turns_back() ? nullptr : corner.bisector();
  if (is_straight(&first) && is_ellipse(&second)) return corner.medial_of(line(first), arc(second), true);
  if (is_ellipse(&first) && is_straight(&second)) return corner.medial_of(line(second), arc(first), false);
  if (is_ellipse(&first) && is_ellipse(&second)) return corner.medial_of(arc(first), arc(second));
  return nullptr;
}

// The profile is swept to both sides of the plane of the edges, for a size of 2 by 2.2 each way.
std::unique_ptr<surface> sweep_conic(intcurve const& conic, planar_corner const& corner, double size) {
  bs3_curve_ptr const profile = conic.oriented_cur();
  QELvector const reach = sweep_reach * size * corner.normal;
  // The sum of the curves starts from the profile, which must so lie at the start of the path.
  bs3_curve_trans(profile.get(), translate_transf(-reach));
  bs3_curve_ptr const path = bs3_curve_make_line(corner.pos - reach, corner.pos + reach, {0.0, 1.0});
  auto swept = std::make_unique<spline>(bs3_surface_sum_curves(profile.get(), path.get()));
  // The surface must face along the incoming edge, as the plane in find_mitre_surface does.
  if (dot(swept->eval_normal({0.5, 0.5}), corner.in) < 0.0) swept->negate();
  return swept;
}

ATTRIB_FFBLEND* constant_blend_of(COEDGE const* coedge) {
  ATTRIB_FFBLEND* att = find_ffblend_attrib(coedge->edge());
  return is_a<ATTRIB_CONST_ROUND>(att) || is_a<ATTRIB_CONST_CHAMFER>(att) ? att : nullptr;
}

// Compares the blends as seen along the coedges. Both attributes are reversed in place for that,
// and the second turn() restores them, so nothing may leave the function between the two.
bool same_along_coedges(ATTRIB_FFBLEND* a, COEDGE const* along_a, ATTRIB_FFBLEND* b, COEDGE const* along_b) {
  auto const turn = [&] {
    if (along_a->sense() == REVERSED) a->reverse();
    if (along_b->sense() == REVERSED) b->reverse();
  };
  turn();
  bool const same = *a == *b;
  turn();
  return same;
}

// Must hold before same_cross_section is called, which uses the partner without a test.
bool is_analytic_edge(COEDGE const* coedge) {
  EDGE const* edge = coedge->edge();
  return coedge->partner() && edge->geometry() && !is_INTCURVE(edge->geometry()) &&
         !is_SPLINE(coedge->face()->geometry()) && !is_SPLINE(coedge->partner()->face()->geometry());
}

// The angle from one face normal to the other about the edge. It is 0 for smooth faces, and its
// sign tells convex from concave.
double dihedral_angle(COEDGE const* coedge) {
  QELunit_vector const own = coedge_mid_norm(coedge), beyond = coedge_mid_norm(coedge->partner());
  return orvo_atan2(triple_product(own, beyond, coedge_mid_dir(coedge)), dot(own, beyond));
}

bool same_cross_section(COEDGE const* a, COEDGE const* b, double size) {
  // Multiplied by the size, the difference in angle becomes the distance by which the faces part
  // at the reach of the blend.
  if (size * std::fabs(dihedral_angle(a) - dihedral_angle(b)) > QELresabs) return false;
  // A face that both edges share tells nothing of how they differ, so the faces across the edges
  // are compared instead.
  bool const shared = a->face() == b->face();
  double const difference = coedge_mid_cross(shared ? a->partner() : a) - coedge_mid_cross(shared ? b->partner() : b);
  return size * size * std::fabs(difference) <= QELresabs;
}

// Where an edge only goes on past the tip of a groove, its blends have no mitre, but can be made by themselves. Not if
// the groove has blends as well: these would cut into the wall beyond.
[[noreturn]] void refuse_mitre_in_line(VERTEX* vertex, EDGE const* blended) {
  // Only blends of the other convexity count. The choice of error matters to bl_do_new_mitring,
  // which may note BL_MITRE_TOO_CMPLX as a missed mitre.
  edge_convexity_class const kind = blend_edge_convexity(blended);
  bool const have_others = std::ranges::any_of(edges_around(vertex), [&](EDGE const* edge) {
    return find_ffblend_attrib(edge) && blend_edge_convexity(edge) != kind;
  });
  bl_sys_error(have_others ? BL_NO_MITRE_MIXED : BL_MITRE_TOO_CMPLX, vertex);
}

}  // namespace

std::unique_ptr<surface> find_mitre_surface(curve const& this_cur, curve const& other_cur, QELposition const& pos,
                                            QELunit_vector const& common_norm, QELparameter this_param,
                                            QELparameter other_param, double section_size) {
  // The medial curve is sought up to two section sizes from the corner, for a size of 3 up to 6
  // each way.
  planar_corner const corner{pos, common_norm, this_cur.eval_direction(this_param),
                             other_cur.eval_direction(other_param), 2.0 * section_size};
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nfind_mitre_surface at ", pos, " directions ", corner.in, " ", corner.out,
                  " common normal ", common_norm, "\n", this_cur, "\n", other_cur);
  std::unique_ptr<curve> const medial = find_medial_curve(this_cur, other_cur, corner);
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tmedial curve ", or_null(medial));
  if (!medial || medial->undefined()) return nullptr;
  // find_medial_curve yields either a conic as an intcurve or a straight, so the cast below holds.
  if (is_intcurve(medial.get())) return sweep_conic(as<intcurve>(*medial), corner, section_size);

  QELvector const normal = cross(common_norm, as<straight>(*medial).direction);
  // For the corner from (1,0,0) to (0,1,0) the cross product points along (-1,-1,0), against the
  // incoming edge, and is turned to (1,1,0).
  return std::make_unique<plane>(pos, dot(normal, corner.in) < 0.0 ? -normal : normal);
}

// The coedges must follow each other through the vertex. Their order decides which way the surface
// faces.
std::unique_ptr<surface> find_bl_mitre_surface(COEDGE* this_coedge, COEDGE* other_coedge) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nfind_bl_mitre_surface for coedges ", this_coedge, " and ", other_coedge);
  if (this_coedge->end() != other_coedge->start()) return nullptr;
  ATTRIB_FFBLEND *const this_att = constant_blend_of(this_coedge), *const other_att = constant_blend_of(other_coedge);
  if (!this_att || !other_att || !same_along_coedges(this_att, this_coedge, other_att, other_coedge)) return nullptr;

  double const size = this_att->blend_size(true);
  if (!is_analytic_edge(this_coedge) || !is_analytic_edge(other_coedge)) return nullptr;
  if (!same_cross_section(this_coedge, other_coedge, size)) return nullptr;

  std::unique_ptr<curve> const this_cur = this_coedge->oriented_curve(), other_cur = other_coedge->oriented_curve();
  // An arc is preferred because its own normal serves even where the edges meet tangentially and
  // the cross product of their directions vanishes.
  curve const* const arc = is_ellipse(this_cur.get()) ? this_cur.get() : other_cur.get();
  QELunit_vector const common_norm =
      is_ellipse(arc) ? as<ellipse>(arc)->normal
                      : normalise(cross(coedge_end_dir(this_coedge), coedge_start_dir(other_coedge)));
  // Reached with a zero normal only if neither edge is an arc. The call does not return.
  if (common_norm.is_zero() && parallel(coedge_end_dir(this_coedge), coedge_start_dir(other_coedge)))
    refuse_mitre_in_line(this_coedge->end(), this_coedge->edge());
  return find_mitre_surface(*this_cur, *other_cur, this_coedge->end()->position(), common_norm,
                            this_coedge->end_param(), other_coedge->start_param(), size);
}

}  // namespace qel
