/*
 * Finds out whether a blend can run on from its support to another face, and lists the choices it
 * has at the boundary. transition_evaluator takes the normal at the contact once and compares
 * other faces with it. find_continuation uses it on the face across the edge or on the faces round
 * a vertex, and smooth keeps the outcome in continuation_. get_transitions then combines that
 * outcome with the instructions on the model into a list of options: next face, cap, edge.
 */
#include "blnd/blend_stage1_imprint/face_transitions.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Lies below any sine, so the least angle alone sets the limit in transition_evaluator::smooth.
constexpr double no_tolerance = -1.0;
// The share of QELresabs by which a change of normal may move the ball, in the newer test and in the older.
constexpr double allowed_shift = 0.9;
constexpr double older_allowed_shift = 1.0 / 3.0;
constexpr double least_angle_in_resnor = 10.0;

// Chooses between the two tests. The constructor and smooth of transition_evaluator both ask, and
// must get the same answer, as the stored normal is made differently for each.
bool compares_by_surfaces() { return transitions_compare_surfaces() || bl_new_technology.on(); }

// A point of a face, with the face's own normal.
class face_point {
 public:
  // The members have to stay in this order: derivs_ is made first, and the initializer of valid_
  // fills normals_ from it. One order more is evaluated on the surface than is wanted of the
  // normal. A left-handed surface on a reversed face needs no negation, because the two cancel.
  face_point(FACE const* face, bl_sided_par_pos const& uv, int normal_order)
      : face_(face),
        left_handed_(face->geometry()->equation().left_handed_uv() != (face->sense() == REVERSED)),
        derivs_(face->geometry()->equation().eval_derivs(uv, normal_order + 1, uv.quad())),
        valid_(evaluate_normal_derivs(derivs_, normals_, normal_order) >= normal_order) {
    if (left_handed_) normals_.negate();
  }

  bool valid() const { return valid_; }
  QELunit_vector const& normal() const { return normals_.N; }

  // Whether the surface offset by this much has turned inside out here. One that has shrunk to a curve has not.
  bool offset_folds(double offset) const {
    // Moves both tangents with the offset, measured along the face's own normal. For a cylinder of
    // radius 5 with its normal outwards, an offset of -6 turns the tangent round the axis about
    // and makes the area negative, so it folds. At -5 that tangent vanishes.
    QELvector const along_u = derivs_.Su() + offset * normals_.Nu();
    QELvector const along_v = derivs_.Sv() + offset * normals_.Nv();
    double const area = triple_product(along_u, along_v, normal());
    if ((left_handed_ ? -area : area) > 0.0) return false;
    // Multiplying a tangent by the parameter range of the face box gives a rough length across the
    // face. A direction shorter than QELresabs has collapsed, which does not count as folded.
    QELpar_box const extent = face_->geometry()->equation().param_range(get_face_box(face_));
    return along_u.len() * extent.u_range().length() >= QELresabs &&
           along_v.len() * extent.v_range().length() >= QELresabs;
  }

 private:
  FACE const* face_;
  bool left_handed_;
  surface_derivs derivs_;
  normal_derivs normals_;
  bool valid_;
};

bool has_surface(COEDGE const* coedge) { return coedge && coedge->face() && coedge->face()->geometry(); }

// The sector runs anticlockwise about the normal, and includes its two sides.
bool in_sector(QELvector const& direction, QELvector const& from, QELvector const& to, QELvector const& normal) {
  auto const along = [&](QELvector const& side) {
    return dot(side, direction) > 0.0 && std::fabs(triple_product(side, direction, normal)) <= QELresnor;
  };
  // Angles are measured from the first side about the normal. With sides at 0 and 90 degrees, 45
  // lies inside and 200 outside. The sides are tested first, as rounding could turn a direction
  // just short of the first side into nearly a full turn.
  return along(from) || along(to) || angle_between(from, direction, normal) < angle_between(from, to, normal);
}

// Where an edge passes for smooth, blends run on across it, however little its faces turn there.
bool is_tangent(EDGE* edge, double t) {
  EDGE_cvty const convexity = edge->get_convexity();
  // The edge is measured at t only if no convexity is stored on it. A stored tangent inflection
  // does not pass as tangent.
  if (convexity == edge_cvty_unknown) return bl_edge_param_smooth(edge, t);
  return is_tangent_cvty(convexity) && convexity != edge_cvty_tangent_inflect;
}

double transition_tolerance(EDGE* edge, double t) {
  bool const lenient = bl_tol_hot.count() == 1 || (tangent_edges_are_crossed_leniently() && is_tangent(edge, t));
  return lenient ? res_near_tangent.value() : no_tolerance;
}

bool has_blended_edge(FACE const* face) {
  return std::ranges::any_of(edges_of(face), [](EDGE const* edge) { return find_ffblend_attrib(edge) != nullptr; });
}

}  // namespace

transition_evaluator::transition_evaluator(blend_int_face const* contact, contact_side side, double tol, double dist,
                                           opt_ref<QELposition const> ref)
    : tolerance_(tol), contact_(contact), distance_(dist) {
  // An early return leaves normal_ empty, and smooth then refuses every coedge. That covers a
  // missing contact, a coedge without a surface and a normal that cannot be evaluated.
  if (!contact) return;
  // The older test starts from the entering side, whatever side is asked for.
  auto const [coedge, t] = contact->beside(compares_by_surfaces() ? side : entering_side);
  if (!has_surface(coedge)) return;

  if (compares_by_surfaces()) {
    face_point const point(coedge->face(), bl_get_face_pars(coedge, t, contact->point()), 0);
    if (point.valid()) normal_ = point.normal();
  } else {
    normal_ = coedge_param_norm(coedge, by_sense_of(coedge, t));
  }
  // A reference point replaces the distance handed in by its own distance from the contact.
  if (ref) {
    reference_ = *ref;
    distance_ = distance(*ref, contact->point());
  }
}

bool transition_evaluator::smooth(COEDGE* coedge, double t, bl_sided_par_pos& uv) const {
  if (!normal_ || !has_surface(coedge)) return false;
  // The parameters are written before the tests, so callers may use them only when the answer is
  // true.
  uv = bl_get_face_pars(coedge, t, contact_->point());
  if (!compares_by_surfaces()) {
    QELunit_vector const other = coedge_param_norm(coedge, by_sense_of(coedge, t));
    return dot(*normal_, other) > 0.0 && cross(*normal_, other).len() * distance_ < older_allowed_shift * QELresabs;
  }

  face_point const point(coedge->face(), uv, 1);
  // Normals a right angle or more apart never pass, however small the distance.
  if (!point.valid() || dot(*normal_, point.normal()) <= 0.0) return false;
  double const sine = cross(*normal_, point.normal()).len();
  // A turn is refused only if it both moves the ball noticeably and exceeds the angle limit. With
  // a distance of 0 the first part never holds; with a tolerance of 0.01, a sine of 0.001 passes
  // for a ball of any size.
  if (sine * distance_ >= allowed_shift * QELresabs &&
      sine >= std::max(least_angle_in_resnor * QELresnor, tolerance_)) {
    return false;
  }
  return !reference_ || !point.offset_folds(dot(*reference_ - contact_->point(), point.normal()));
}

bool blend_int_face::smooth(contact_side side, double tol, double dist, opt_ref<QELposition const> ref,
                            opt_ref<ENTITY*> face) {
  // The search runs on the first call or for a clearly different tolerance. intercepted and
  // get_transitions read the uv from continuation_ afterwards, so it has to be set even when the
  // answer is no.
  if (!continuation_ || std::fabs(tol - continuation_->tolerance) > QELresabs) {
    continuation_ = std::make_unique<continuation const>(find_continuation(side, tol, dist, ref));
  }
  face.set(continuation_->face);
  return continuation_->smooth;
}

blend_int_face::continuation blend_int_face::find_continuation(contact_side side, double tol, double dist,
                                                               opt_ref<QELposition const> ref) {
  auto const [coedge, t] = beside(side);
  // With no real crossing the blend simply goes on over its own support.
  if (is_dummy(this)) {
    return {true, support()->entity, coedge ? bl_get_face_pars(coedge, t, point()) : bl_sided_par_pos(), tol};
  }

  transition_evaluator const evaluator(this, side, tol, dist, ref);
  continuation found{.uv = {}, .tolerance = tol};
  bl_sided_par_pos uv;
  if (bl_new_technology.on() || !support()->point_curve->cur() || !at_vertex(this)) {
    // A free edge has no partner here; the evaluator answers false for a null coedge, so nothing
    // is found.
    if (evaluator.smooth(coedge->partner(), t, uv)) found = {true, coedge->partner()->face(), uv, tol};
    bool const may_pass_by = found.smooth && at_vertex(this) && support()->point_curve->cur();
    return may_pass_by && springs_head_into_faces_at_vertices() ? face_ahead_or(found, evaluator) : found;
  }

  // Of the smooth faces round the vertex, the one into which the spring heads; failing that, the next one round.
  QELunit_vector const heading = heading_off_support();
  std::vector<COEDGE*> passed{ffi_.leaving};
  // The partner's next coedge starts at the same vertex, so each step goes one face further round.
  // The walk ends at a free edge, or at a coedge already passed once the fan closes.
  while (passed.back()->partner()) {
    COEDGE const* previous = passed.back();
    COEDGE* current = previous->partner()->next();
    if (std::ranges::find(passed, current) != passed.end()) break;
    passed.push_back(current);
    if (!evaluator.smooth(current, edge_param_at_start(current), uv)) continue;
    bool const entered = in_sector(heading, coedge_start_dir(current), coedge_start_dir(previous), *evaluator.normal());
    // The face just across the leaving edge is kept as the fallback, and a face the spring enters
    // replaces it.
    if (entered || previous == ffi_.leaving) found = {true, current->face(), uv, tol};
    if (entered) break;
  }
  return found;
}

QELunit_vector blend_int_face::heading_off_support() const {
  QELunit_vector const tangent = support()->point_curve->eval_tangent(param());
  // A spring that was outside before the contact leaves the support against its own direction, so
  // the tangent is turned round.
  return before() == bl_cont_out ? -tangent : tangent;
}

blend_int_face::continuation blend_int_face::face_ahead_or(continuation const& across,
                                                           transition_evaluator const& evaluator) const {
  QELunit_vector const heading = heading_off_support();
  continuation ahead = across;
  for (COEDGE* leaving : fan_from(ffi_.leaving).coedges) {
    bl_sided_par_pos uv;
    if (!evaluator.smooth(leaving, edge_param_at_start(leaving), uv)) continue;
    // The end direction of the previous coedge points into the vertex; reversed, it points along
    // the far side of the face's sector.
    QELvector const arriving = -coedge_end_dir(leaving->previous());
    if (!in_sector(heading, coedge_start_dir(leaving), arriving, *evaluator.normal())) continue;
    // The face across wins as soon as the spring heads into it. Otherwise the first fitting face
    // is taken, and a later one replaces it only if it has a blended edge.
    if (leaving->face() == across.face) return across;
    // A spring that runs on along an edge heads into two. The blend of the next edge rests on the one beside that.
    if (ahead.face == across.face || has_blended_edge(leaving->face()))
      ahead = {true, leaving->face(), uv, across.tolerance};
  }
  return ahead;
}

std::vector<bl_ent_list> blend_int_face::get_transitions(contact_side side, blend_int*, bool convex,
                                                         bl_point_curve const* spine, surface const& blend_surface) {
  auto const [coedge, t] = beside(side);
  if (!coedge) return {};
  double cap_param = 0.0;
  COEDGE* cap = capping_coed(side, cap_param);
  // At a free edge capping is the only option.
  if (!cap->partner()) return {{cap, bl_par_info::on_edge(cap_param), bl_option_univex}};

  std::vector<bl_ent_list> options;
  bool roll_on_edge = find_rollon_inst_attrib(coedge->edge(), point()) ||
                      (at_vertex(this) && find_rollon_inst_attrib(ffi_.leaving->start(), point()));
  ENTITY* next_face = nullptr;
  // The 0.0 is only a placeholder for the distance: the evaluator measures it from the spine's
  // point, which also lets it test the next face for folding.
  if (smooth(side, transition_tolerance(coedge->edge(), t), 0.0, spine_P(blend_surface, spine), next_face) &&
      next_face) {
    options.push_back({next_face, bl_par_info::on_face(continuation_->uv), bl_option_rollon});
    // A smooth face takes the preference away from rolling on the edge, unless that face is told
    // to cap.
    roll_on_edge = roll_on_edge && find_cap_inst_attrib(next_face, point());
  }
  // Zero means no cap is possible, and the sign tells the two kinds of cap apart. The cap is
  // preferred only where the face across asks for it and no rolling on the edge is wanted.
  if (int const univex = capping_univex(cap, cap_param, convex)) {
    bool const preferred = !roll_on_edge && find_cap_inst_attrib(cap->partner()->face(), point());
    options.push_back(
        {cap, bl_par_info::on_edge(cap_param), univex > 0 ? bl_option_univex : bl_option_non_univex, preferred});
  }
  options.push_back({coedge->edge(), bl_par_info::on_edge(t), bl_option_rollon, roll_on_edge});
  return options;
}

}  // namespace qel
