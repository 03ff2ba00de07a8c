// How a blend that rests on an edge goes on past a contact.
#include <cmath>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The share of QELresabs by which a change of direction may move the far side of the blend.
constexpr double allowed_shift = 1.0 / 3.0;

// A length, not an angle: it is compared with the sine of a turn multiplied by the size of the
// ball.
double smooth_tolerance() { return allowed_shift * QELresabs; }

bl_par_info start_of(COEDGE const* coedge) { return bl_par_info::on_edge(edge_param_at_start(coedge)); }

// Whether the ball can roll on along the edge: it must not reach beyond the centre of its curvature.
bool can_roll_along(COEDGE const* onward, QELposition const& spine) {
  std::unique_ptr<curve> const path = onward->oriented_curve();
  if (!path) return false;
  QELvector d[2];
  QELposition const start = path->evaluate(onward->start_param(), d);
  double const speed = d[0].len();
  if (speed < QELresnor) return false;
  // The second derivative without its part along the edge, over the speed. This is the curvature
  // vector times the speed, whatever the parametrisation.
  QELvector const bend = (d[1] - dot(d[0], d[1]) / (speed * speed) * d[0]) / speed;
  // How fast the ball's centre moves as the contact moves on. On a circle of radius 5 at unit
  // speed, a centre 3 inwards gives 1 - 0.6 = 0.4 and the ball rolls; a centre 6 inwards gives 1 -
  // 1.2 = -0.2 and it would go backwards.
  double const advance = speed - dot(bend, spine - start);
  // Moving backwards is tolerated if over the whole edge it adds up to less than QELresabs.
  return advance > 0.0 || -advance * onward->param_range().length() < QELresabs;
}

// Whether the ball touches the face on its near side: the offset surface there has not turned inside out.
bool ball_fits_on(FACE const* face, QELpar_pos const& uv, QELvector const& to_spine) {
  std::unique_ptr<surface> const shape = outward_surface(face);
  normal_derivs normals;
  surface_derivs const derivs = shape->eval_derivs(uv, 2);
  if (evaluate_normal_derivs(derivs, normals, 1) < 1) return false;
  bool const left_handed = shape->left_handed_uv();
  // The normal and its derivatives change sign together; the area below then comes out with the
  // opposite sign and is turned back.
  if (left_handed) normals.negate();
  double const height = dot(to_spine, normals.N);
  // The tangents of the surface offset by the height of the ball's centre. In a hollow cylinder of
  // radius 5 a height of 3 shrinks the round direction to 0.4 of its length, while a height of 6
  // reverses it to -0.2 and makes the area negative.
  QELvector const along_u = derivs.Su() + height * normals.Nu();
  QELvector const along_v = derivs.Sv() + height * normals.Nv();
  QELpar_box const extent = shape->param_range(get_face_box(face));
  // If the offset face is thinner than QELresabs in one direction, the sign of its area is mere
  // noise, so the ball is taken to fit. This covers a ball of just the cylinder's radius.
  if (along_v.len() * extent.v_range().length() < QELresabs) return true;
  if (along_u.len() * extent.u_range().length() < QELresabs) return true;
  double const area = triple_product(along_u, along_v, normals.N);
  return (left_handed ? -area : area) > 0.0;
}

// What a blend may do at the end vertex of its edge: roll on along the next edge, be capped, or turn round the vertex.
class vertex_options {
 public:
  vertex_options(blend_int_edge& contact, contact_side side, bool convex, QELposition const& centre)
      : contact_(contact), side_(side), convex_(convex), centre_(centre), size_(distance(centre, contact.point())) {
    double tol = QELresabs;
    if (auto const* tolerant = entity_cast<TVERTEX>(contact.vertex_met())) {
      tol = std::max(tol, tolerant->get_tolerance());
      // At a tolerant vertex the wider tolerance goes with a size of at most 1, so a large ball
      // doesn't narrow the angle again. A tolerance of 0.03 with size 4 gives 0.03 / 3 / 1 = 0.01
      // rather than 0.0025.
      size_ = std::min(size_, 1.0);
    }
    angle_ = allowed_shift * tol / size_;
    crossed_ = contact.capping_coed(side, crossed_param_);
    // The onward edge is looked for only if there is a coedge to cross; without one, list returns
    // nothing at all.
    if (crossed_) contact.smooth(size_, onward_);
  }

  std::vector<bl_ent_list> list() {
    if (!crossed_) return {};
    std::optional<bl_ent_list> const along = roll_along_next_edge();
    // The smooth continuation is the very edge that would cap the blend, so rolling along it is
    // the only choice left.
    if (onward_ && onward_->edge() == crossed_->edge()) return along ? std::vector{*along} : std::vector<bl_ent_list>();
    std::optional<bl_ent_list> cap = cap_at_edge();
    // Turning round the vertex is considered only where no edge leads on smoothly.
    std::optional<bl_ent_list> const round = onward_ ? std::nullopt : turn_round_vertex();
    // Where the ball can turn round the vertex, a cap that was asked for has no precedence.
    if (cap && round) cap->preferred = false;

    std::vector<bl_ent_list> options;
    // The order is kept in the result: along the next edge, then the cap, then round the vertex.
    for (std::optional<bl_ent_list> const& option : {along, cap, round}) {
      if (option) options.push_back(*option);
    }
    return options;
  }

 private:
  std::optional<bl_ent_list> roll_along_next_edge() const {
    if (!onward_) return std::nullopt;
    if (onward_->edge() != crossed_->edge() && crossed_->partner()) {
      double const t = by_sense_of(crossed_, crossed_param_);
      // The sine of the angle between the faces on either side of the crossed edge. The partner
      // runs the other way, so the same point has the negated parameter there. Faces that meet at
      // a real angle stop the ball from rolling past.
      double const bend = cross(coedge_param_norm(crossed_, t), coedge_param_norm(crossed_->partner(), -t)).len();
      if (bend >= angle_) return std::nullopt;
    }
    if (!can_roll_along(onward_, centre_)) return std::nullopt;
    return bl_ent_list{onward_->edge(), start_of(onward_), bl_option_rollon};
  }

  std::optional<bl_ent_list> cap_at_edge() const {
    // Zero means that no cap is possible, which is also the answer where the crossed coedge has no
    // partner and so no face beyond. Otherwise the sign tells the kind of cap.
    int const univex = crossed_->partner() ? capping_univex(crossed_, crossed_param_, convex_) : 0;
    if (!univex) return std::nullopt;
    QELposition const& point = contact_.point();
    // A request for the cap counts whether it was placed on the face, on the edge that leads on or
    // on the vertex.
    bool const wanted = find_cap_inst_attrib(crossed_->face(), point) ||
                        (onward_ && find_cap_inst_attrib(onward_->edge(), point)) ||
                        find_cap_inst_attrib(contact_.vertex_met(), point);
    return bl_ent_list{crossed_, bl_par_info::on_edge(crossed_param_),
                       univex > 0 ? bl_option_univex : bl_option_non_univex, wanted};
  }

  std::optional<bl_ent_list> turn_round_vertex() const {
    auto const* blend = entity_cast<ATT_BL_ENT>(contact_.support()->blend);
    // The tolerance is a length, so the size cancels and the test is for a sine below
    // res_near_tangent. This overload doesn't touch the answer kept in the contact.
    if (springs_turn_at_vertices_only_where_smooth() && blend && blend->parent_seq() &&
        !contact_.smooth(size_, NULL_REF, size_ * res_near_tangent.value())) {
      return std::nullopt;
    }
    // The boundary turns away from the blend's side of the edge.
    COEDGE const* inner = contact_.interior_coed();
    bool const at_its_start = side_ == leaving_side;
    // The two coedges of the loop that meet at this vertex, in the loop's order, whichever end of
    // the interior coedge it is.
    COEDGE const* arriving = at_its_start ? inner->previous() : inner;
    COEDGE const* leaving = at_its_start ? inner : inner->next();
    QELunit_vector const normal = at_its_start ? coedge_start_norm(inner) : coedge_end_norm(inner);
    // Positive for a left turn seen against the normal: arriving along (1,0,0) and leaving along
    // (0,1,0) with normal (0,0,1) gives 1, and the option remains. A straight run or a right turn
    // gives 0 or less and rules it out.
    if (triple_product(coedge_end_dir(arriving), coedge_start_dir(leaving), normal) <= angle_) return std::nullopt;

    VERTEX* const vertex = contact_.vertex_met();
    bool const wanted = find_rollon_inst_attrib(crossed_->edge(), contact_.point()) ||
                        find_rollon_inst_attrib(vertex, contact_.point());
    // A vertex has no parameter, so the parameter information stays empty.
    return bl_ent_list{vertex, bl_par_info(), bl_option_rollon, wanted};
  }

  blend_int_edge& contact_;
  contact_side side_;
  bool convex_;
  QELposition centre_;  // Of the ball.
  double size_;
  double angle_ = 0.0;  // Faces and edges that turn by less are smooth to this ball.
  COEDGE* crossed_ = nullptr;
  double crossed_param_ = 0.0;
  COEDGE* onward_ = nullptr;  // Smoothly beyond the vertex; null if no edge is.
};

}  // namespace

// Looks round the vertex met for an edge that carries on in line with the supported one. Without
// anything met the contact lies within the edge, which counts as smooth though found stays null;
// meeting something other than a vertex never does.
bool blend_int_edge::smooth(double size, opt_ref<COEDGE*> found, double tol) const {
  found.set(nullptr);
  if (!met) return true;
  if (!vertex_met()) return false;
  COEDGE* const inner = interior_coed();
  if (!inner) return false;
  // Starts from the coedge on the side the blend keeps to. A reversed support and a contact that
  // ends outside each switch to the partner, so both together lead back to the interior coedge.
  COEDGE* from = support()->reversed ? inner->partner() : inner;
  if (from && after() == bl_cont_out) from = from->partner();
  if (!from) return false;

  QELunit_vector const direction = coedge_start_dir(from);
  bool any = false;
  for (COEDGE* coedge : fan_from(from, false).coedges) {
    if (coedge == from) continue;
    tol = std::max(tol, slack_of_tolerant_edge * coedge->get_tolerance());
    // A tangent edge may lead back from there, as the foot of a wall does from the fillet at the end of that.
    QELunit_vector const onward = coedge_start_dir(coedge);
    // The product of sine and size is how far the far side of the blend would shift. The cross
    // product alone can't tell onward from backward, hence the sign test in front of it.
    if ((balls_never_turn_back_on_an_edge() && dot(direction, onward) > 0.0) ||
        cross(direction, onward).len() * size >= tol)
      continue;
    found.set(coedge);
    any = true;
    // Starting from the interior coedge, the first match in the fan is taken; starting from its
    // partner, the search runs on and the last match wins.
    if (from == inner) break;
  }
  return any;
}

bool blend_int_edge::smooth(double size, opt_ref<COEDGE*> found) {
  // Worked out once and kept, so later calls get the first answer whatever size they pass.
  if (!smooth_) smooth_ = smooth(size, smooth_coedge_, smooth_tolerance());
  found.set(*smooth_ ? smooth_coedge_ : nullptr);
  return *smooth_;
}

// Hands back the transition it was given, so callers can fill in the support as the entity and
// return in one statement.
blend_transition blend_int_edge::stay_on_support(blend_transition transition, opt_ref<ENTITY*> entity,
                                                 opt_ref<bl_par_info> where) {
  entity.set(support()->entity);
  if (where) *where = support()->param(point(), param());
  return transition;
}

COEDGE* blend_int_edge::coedge_of_face_met() const {
  if (auto* const coedge = entity_cast<COEDGE>(met)) return coedge;
  if (runs_along_edge()) return interior_coed();
  COEDGE* const first = supported_edge()->coedge();
  bool const outwards = (after() == bl_cont_out) != support()->reversed;
  bool const reversed = first->sense() == REVERSED;
  // Each of the four flags - containment after the contact, reversed support, sense of the first
  // coedge, wrapping direction - swaps the side when it changes. Outside after the contact, with
  // the other three flags off, outwards is true and the first coedge is taken.
  bool const other = (reversed == edge_support().wraps_forwards) != outwards;
  return other ? first->partner() : first;
}

blend_transition blend_int_edge::intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) {
  if (!met) return stay_on_support(blend_rollon, entity, where);

  if (VERTEX* const vertex = vertex_met()) {
    if (COEDGE* onward = nullptr; smooth(size, onward)) {
      blend_transition transition = blend_rollon;
      // An instruction on the next edge overrides the geometry; the normals are compared only in
      // its absence.
      if (ATT_BL_INST const* instruction = find_inst_attrib(onward->edge(), point())) {
        transition = instruction->transition();
      } else {
        COEDGE const* inner = interior_coed();
        bool const at_start = inner->start() == vertex;
        QELunit_vector const own = at_start ? coedge_start_norm(inner) : coedge_end_norm(inner);
        // The partner of the onward coedge ends at this vertex when the interior one starts there,
        // so both normals belong to the same side of the edge line.
        QELunit_vector const next = at_start ? coedge_end_norm(onward->partner()) : coedge_start_norm(onward);
        // The dot product is needed because opposite normals also have a cross product near zero.
        // Otherwise the faces must agree closely enough that the ball's far side shifts by less
        // than a third of QELresabs.
        if (dot(own, next) <= 0.0 || size * cross(own, next).len() >= smooth_tolerance()) transition = blend_cap;
      }
      if (transition == blend_cap) return stay_on_support(blend_cap, entity, where);
      entity.set(onward->edge());
      where.set(start_of(onward));
      return transition;
    }
    ATT_BL_INST const* instruction = find_inst_attrib(vertex, point());
    // At a corner the cap is the default. Only an instruction for something else takes the blend
    // on to the vertex.
    if (!instruction || instruction->transition() == blend_cap) return stay_on_support(blend_cap, entity, where);
    entity.set(vertex);
    where.set(bl_par_info());
    return instruction->transition();
  }
  if (!is_COEDGE(met) && !is_EDGE(met)) return blend_unknown;

  COEDGE* const coedge = coedge_of_face_met();
  blend_transition transition = blend_rollon;
  if (runs_along_edge()) {
    ATT_BL_INST const* instruction = find_inst_attrib(coedge->face(), point());
    if (instruction) transition = instruction->transition();
    // A cap asked for on a face other than the interior one leaves the blend on its support. On
    // the interior face itself the request is turned into a roll.
    if (transition == blend_cap && coedge != interior_coed()) return stay_on_support(blend_cap, entity, where);
    if (transition == blend_cap) transition = blend_rollon;
  }
  entity.set(coedge->face());
  if (where) *where = bl_par_info::on_face(bl_get_face_pars(coedge, just_before.param, point()));
  return transition;
}

std::vector<bl_ent_list> blend_int_edge::options_beside_edge(bl_point_curve const* spine,
                                                             surface const& blend_surface) {
  COEDGE* const coedge = coedge_of_face_met();
  COEDGE* const inner = interior_coed();
  // Tells whether the face met lies across the edge from the blend's interior face. Only then can
  // the interior coedge serve as a cap.
  bool const beyond = inner && coedge != inner;
  std::vector<bl_ent_list> options;
  if (!(is_COEDGE(met) && beyond && is_split_pt())) {
    FACE* const face = coedge->face();
    bl_sided_par_pos const uv = bl_get_face_pars(coedge, just_before.param, point());
    // The face is offered only where the ball, with its centre on the spine here, has room on it.
    if (ball_fits_on(face, uv, spine_P(blend_surface, spine) - point())) {
      bool const wanted = find_rollon_inst_attrib(face, point()) != nullptr;
      options.push_back({face, bl_par_info::on_face(uv), bl_option_rollon, wanted});
    }
  }
  bl_par_info const on_edge = bl_par_info::on_edge(just_before.param);
  if (beyond) {
    // The instruction is looked up on the face beyond, although the option itself names the
    // interior coedge.
    bool const wanted = find_cap_inst_attrib(coedge->face(), point()) != nullptr;
    options.push_back({inner, on_edge, bl_option_univex, wanted});
  }
  if (caps_inside) options.push_back({support()->entity, on_edge, bl_option_rollon});
  return options;
}

std::vector<bl_ent_list> blend_int_edge::get_transitions(contact_side side, blend_int*, bool convex,
                                                         bl_point_curve const* spine, surface const& blend_surface) {
  if (!met) {
    // With nothing met the only thing on offer is to stay on the edge, and that only if caps may
    // lie along it.
    if (!caps_inside) return {};
    return {{support()->entity, bl_par_info::on_edge(just_before.param), bl_option_rollon}};
  }
  if (vertex_met()) return vertex_options(*this, side, convex, spine_P(blend_surface, spine)).list();
  // Met entities other than vertices, edges and coedges give an empty list, just as intercepted
  // answers blend_unknown for them.
  return is_COEDGE(met) || is_EDGE(met) ? options_beside_edge(spine, blend_surface) : std::vector<bl_ent_list>();
}

}  // namespace qel
