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

constexpr double slack_of_tolerant_edge = 10.0;
// The share of QELresabs by which a change of direction may move the far side of the blend.
constexpr double allowed_shift = 1.0 / 3.0;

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
  QELvector const bend = (d[1] - dot(d[0], d[1]) / (speed * speed) * d[0]) / speed;
  double const advance = speed - dot(bend, spine - start);
  return advance > 0.0 || -advance * onward->param_range().length() < QELresabs;
}

// Whether the ball touches the face on its near side: the offset surface there has not turned inside out.
bool ball_fits_on(FACE const* face, QELpar_pos const& uv, QELvector const& to_spine) {
  std::unique_ptr<surface> const shape = outward_surface(face);
  normal_derivs normals;
  surface_derivs const derivs = shape->eval_derivs(uv, 2);
  if (evaluate_normal_derivs(derivs, normals, 1) < 1) return false;
  bool const left_handed = shape->left_handed_uv();
  if (left_handed) normals.negate();
  double const height = dot(to_spine, normals.N);
  QELvector const along_u = derivs.Su() + height * normals.Nu();
  QELvector const along_v = derivs.Sv() + height * normals.Nv();
  QELpar_box const extent = shape->param_range(get_face_box(face));
  if (along_v.len() * extent.v_range().length() < QELresabs) return true;
  if (along_u.len() * extent.u_range().length() < QELresabs) return true;
  double const area = triple_product(along_u, along_v, normals.N);
  return (left_handed ? -area : area) > 0.0;
}

}  // namespace

bool blend_int_edge::smooth(double size, opt_ref<COEDGE*> found, double tol) const {
  found.set(nullptr);
  if (!met) return true;
  if (!vertex_met()) return false;
  COEDGE* const inner = interior_coed();
  if (!inner) return false;
  COEDGE* from = support()->reversed ? inner->partner() : inner;
  if (from && after() == bl_cont_out) from = from->partner();
  if (!from) return false;

  QELunit_vector const direction = coedge_start_dir(from);
  bool any = false;
  for (COEDGE* coedge : fan_from(from, false).coedges) {
    if (coedge == from) continue;
    tol = std::max(tol, slack_of_tolerant_edge * coedge->get_tolerance());
    if (cross(direction, coedge_start_dir(coedge)).len() * size >= tol) continue;
    found.set(coedge);
    any = true;
    if (from == inner) break;
  }
  return any;
}

bool blend_int_edge::smooth(double size) {
  if (!smooth_) smooth_ = smooth(size, smooth_coedge_, smooth_tolerance());
  return *smooth_;
}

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
  bool const other = (reversed == edge_support().wraps_forwards) != outwards;
  return other ? first->partner() : first;
}

blend_transition blend_int_edge::intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) {
  if (!met) return stay_on_support(blend_rollon, entity, where);

  if (VERTEX* const vertex = vertex_met()) {
    if (smooth(size)) {
      COEDGE* const onward = smooth_coedge_;
      blend_transition transition = blend_rollon;
      if (ATT_BL_INST const* instruction = find_inst_attrib(onward->edge(), point())) {
        transition = instruction->transition();
      } else {
        COEDGE const* inner = interior_coed();
        bool const at_start = inner->start() == vertex;
        QELunit_vector const own = at_start ? coedge_start_norm(inner) : coedge_end_norm(inner);
        QELunit_vector const next = at_start ? coedge_end_norm(onward->partner()) : coedge_start_norm(onward);
        if (dot(own, next) <= 0.0 || size * cross(own, next).len() >= smooth_tolerance()) transition = blend_cap;
      }
      if (transition == blend_cap) return stay_on_support(blend_cap, entity, where);
      entity.set(onward->edge());
      where.set(start_of(onward));
      return transition;
    }
    ATT_BL_INST const* instruction = find_inst_attrib(vertex, point());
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
    if (transition == blend_cap && coedge != interior_coed()) return stay_on_support(blend_cap, entity, where);
    if (transition == blend_cap) transition = blend_rollon;
  }
  entity.set(coedge->face());
  if (where) *where = bl_par_info::on_face(bl_get_face_pars(coedge, just_before.param, point()));
  return transition;
}

std::vector<bl_ent_list> blend_int_edge::options_at_vertex(bool side, bool convex, bl_point_curve const* spine,
                                                           surface const& blend_surface) {
  VERTEX* const vertex = vertex_met();
  QELposition const centre = spine_P(blend_surface, spine);
  double size = distance(centre, point());
  double tol = QELresabs;
  if (auto const* tolerant = entity_cast<TVERTEX>(vertex)) {
    tol = std::max(tol, tolerant->get_tolerance());
    size = std::min(size, 1.0);
  }
  double const angle = allowed_shift * tol / size;

  double cap_param = 0.0;
  COEDGE* const cap = capping_coed(side, cap_param);
  if (!cap) return {};
  std::vector<bl_ent_list> options;
  COEDGE* const onward = smooth(size) ? smooth_coedge_ : nullptr;
  if (onward) {
    bool faces_agree = true;
    if (onward->edge() != cap->edge() && cap->partner()) {
      double const t = by_sense_of(cap, cap_param);
      faces_agree = cross(coedge_param_norm(cap, t), coedge_param_norm(cap->partner(), -t)).len() < angle;
    }
    if (faces_agree && can_roll_along(onward, centre)) {
      options.push_back({onward->edge(), start_of(onward), bl_option_rollon});
    }
    if (onward->edge() == cap->edge()) return options;
  }

  auto const cap_wanted = [&] {
    return find_cap_inst_attrib(cap->face(), point()) || (onward && find_cap_inst_attrib(onward->edge(), point())) ||
           find_cap_inst_attrib(vertex, point());
  };
  int const univex = cap->partner() ? capping_univex(cap, cap_param, convex) : 0;
  std::size_t const n_before_cap = options.size();
  if (univex) {
    options.push_back(
        {cap, bl_par_info::on_edge(cap_param), univex > 0 ? bl_option_univex : bl_option_non_univex, cap_wanted()});
  }
  if (onward) return options;

  auto const* blend = entity_cast<ATT_BL_ENT>(support()->blend);
  if (springs_turn_at_vertices_only_where_smooth() && blend && blend->parent_seq() &&
      !smooth(size, NULL_REF, size * res_near_tangent.value())) {
    return options;
  }
  COEDGE const* inner = interior_coed();
  QELunit_vector const arriving = side ? coedge_end_dir(inner->previous()) : coedge_end_dir(inner);
  QELunit_vector const leaving = side ? coedge_start_dir(inner) : coedge_start_dir(inner->next());
  QELunit_vector const normal = side ? coedge_start_norm(inner) : coedge_end_norm(inner);
  if (triple_product(arriving, leaving, normal) > angle) {
    bool const wanted = find_rollon_inst_attrib(cap->edge(), point()) || find_rollon_inst_attrib(vertex, point());
    if (options.size() > n_before_cap) options.back().preferred = false;
    options.push_back({vertex, bl_par_info(), bl_option_rollon, wanted});
  }
  return options;
}

std::vector<bl_ent_list> blend_int_edge::options_beside_edge(bl_point_curve const* spine,
                                                             surface const& blend_surface) {
  COEDGE* const coedge = coedge_of_face_met();
  COEDGE* const inner = interior_coed();
  bool const beyond = inner && coedge != inner;
  std::vector<bl_ent_list> options;
  if (!(is_COEDGE(met) && beyond && is_split_pt())) {
    FACE* const face = coedge->face();
    bl_sided_par_pos const uv = bl_get_face_pars(coedge, just_before.param, point());
    if (ball_fits_on(face, uv, spine_P(blend_surface, spine) - point())) {
      bool const wanted = find_rollon_inst_attrib(face, point()) != nullptr;
      options.push_back({face, bl_par_info::on_face(uv), bl_option_rollon, wanted});
    }
  }
  bl_par_info const on_edge = bl_par_info::on_edge(just_before.param);
  if (beyond) {
    bool const wanted = find_cap_inst_attrib(coedge->face(), point()) != nullptr;
    options.push_back({inner, on_edge, bl_option_univex, wanted});
  }
  if (caps_inside) options.push_back({support()->entity, on_edge, bl_option_rollon});
  return options;
}

std::vector<bl_ent_list> blend_int_edge::get_transitions(bool side, blend_int*, bool convex,
                                                         bl_point_curve const* spine, surface const& blend_surface) {
  if (!met) {
    if (!caps_inside) return {};
    return {{support()->entity, bl_par_info::on_edge(just_before.param), bl_option_rollon}};
  }
  if (vertex_met()) return options_at_vertex(side, convex, spine, blend_surface);
  return is_COEDGE(met) || is_EDGE(met) ? options_beside_edge(spine, blend_surface) : std::vector<bl_ent_list>();
}

}  // namespace qel
