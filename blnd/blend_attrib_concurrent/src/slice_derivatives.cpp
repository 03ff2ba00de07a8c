// The derivatives of a section by the arc length of the spine.
//
// Each support holds the centre at a distance along a direction: a face along its normal, an edge from the foot on it.
// So the spine runs square to both directions, and its curvature follows from how they turn.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

namespace {

// The weights of two vectors that make up a third in their plane. False when they are parallel.
bool split_in_plane(QELvector const& a, QELvector const& b, QELvector const& whole, QELpar_vec& weights) {
  QELvector const normal = a * b;
  double const area = normal.len_sq();
  if (!(area > QELresnor * QELresnor * a.len_sq() * b.len_sq())) return false;
  weights = QELpar_vec((whole * b) % normal / area, (a * whole) % normal / area);
  return true;
}

struct offset_partials {
  QELvector u, v;
};

offset_partials first_partials(SVEC const& at, double radius) {
  return {at.Pu() + radius * at.Nu(), at.Pv() + radius * at.Nv()};
}

// The second derivative along a curve of constant parameter rates.
QELvector quadratic_part(QELvector const& uu, QELvector const& uv, QELvector const& vv, QELpar_vec const& rate) {
  return rate.du * rate.du * uu + 2.0 * rate.du * rate.dv * uv + rate.dv * rate.dv * vv;
}

}  // namespace

bool blend_slice::eval_derivs(int order) {
  if (order <= nderivs) return true;
  if (!attrib || !data_set) return false;
  if (pointy_end) {
    copy_derivs_of_neighbour(order);
    return true;
  }
  if (support_type[0] != support_is_face && support_type[1] != support_is_face) return false;
  attrib->check_radius_is_constant();
  if (discontinuity) return calculate_one_sided_derivs(order);
  bool const found = calculate_derivs(cb_below, order);
  derivs[cb_above] = derivs[cb_below];
  return found;
}

bool blend_slice::calculate_derivs(cb_side from, int order) {
  return calculate_first_derivs(from) && (order < 2 || calculate_second_derivs(from));
}

// The unsided derivatives say which way each spring runs, and so on which side of the discontinuity to evaluate.
bool blend_slice::calculate_one_sided_derivs(int order) {
  if (!calculate_first_derivs(cb_below)) return false;
  std::optional<SVEC> const faces[2] = {svec[0], svec[1]};
  std::optional<CVEC> const edges[2] = {cvec[0], cvec[1]};
  QELvector const unsided[2] = {derivs[cb_below].spring_dir[0], derivs[cb_below].spring_dir[1]};
  auto const calculate_from = [&](cb_side from) {
    std::ranges::copy(unsided, derivs[cb_below].spring_dir);
    set_svec_sidedness(from, true);
    bool const found = calculate_derivs(from, order);
    std::ranges::copy(faces, svec);
    std::ranges::copy(edges, cvec);
    return found;
  };
  // The side above goes first, as the way of the springs is kept with the side below.
  return calculate_from(cb_above) && calculate_from(cb_below);
}

slice_rates blend_slice::find_rates(cb_side from) const {
  slice_rates rates;
  QELvector const tangent = section_normal();
  double const length = tangent.len();
  if (!(length > QELresnor * centre_offset(0).len() * centre_offset(1).len())) return rates;
  rates.spine_dir = (tangent % derivs[from].spine_dir < 0.0 ? -1.0 : 1.0) / length * tangent;
  for (int const side : {0, 1}) {
    if (support_type[side] == support_is_face) {
      offset_partials const offset = first_partials(*svec[side], signed_radius(side));
      if (!split_in_plane(offset.u, offset.v, rates.spine_dir, rates.spring[side])) return rates;
    } else {
      // The centre stays in the normal plane of the edge.
      CVEC const& edge = edge_evaluator(side);
      double const pull = edge.Pt().len_sq() - (spine_pos - edge.P()) % edge.Ptt();
      if (!(std::abs(pull) > QELresnor * edge.Pt().len_sq())) return rates;
      rates.spring[side] = QELpar_vec(edge.Pt() % rates.spine_dir / pull, 0.0);
    }
  }
  rates.found = true;
  return rates;
}

bool blend_slice::calculate_first_derivs(cb_side from) {
  slice_rates const rates = find_rates(from);
  if (!rates.found) return false;
  derivs[from].spine_dir = rates.spine_dir;
  for (int const side : {0, 1}) {
    QELpar_vec const& rate = rates.spring[side];
    derivs[from].spring_dir[side] = support_type[side] == support_is_face
                                        ? rate.du * svec[side]->Pu() + rate.dv * svec[side]->Pv()
                                        : rate.du * cvec[side]->Pt();
  }
  nderivs = std::max(nderivs, 1);
  return true;
}

bool blend_slice::calculate_second_derivs(cb_side from) {
  slice_rates const rates = find_rates(from);
  if (!rates.found) return false;
  QELvector const& tangent = rates.spine_dir;
  // How fast the spine turns towards each support.
  QELvector towards[2];
  double turning[2];
  QELvector quadratic[2];
  for (int const side : {0, 1}) {
    QELpar_vec const& rate = rates.spring[side];
    if (support_type[side] == support_is_face) {
      SVEC const& face = *svec[side];
      double const radius = signed_radius(side);
      quadratic[side] = quadratic_part(face.Puu() + radius * face.Nuu(), face.Puv() + radius * face.Nuv(),
                                       face.Pvv() + radius * face.Nvv(), rate);
      towards[side] = face.N();
      turning[side] = towards[side] % quadratic[side];
    } else {
      QELvector const apart = tangent - derivs[from].spring_dir[side];
      towards[side] = spine_pos - cvec[side]->P();
      turning[side] = rate.du * rate.du * (towards[side] % cvec[side]->Ptt()) - apart.len_sq();
    }
  }
  QELvector const across = towards[0] * towards[1];
  QELvector const curvature =
      (turning[0] * (towards[1] * across) + turning[1] * (across * towards[0])) / across.len_sq();

  slice_derivs& found = derivs[from];
  QELvector spring_Pvv[2];
  for (int const side : {0, 1}) {
    QELpar_vec const& rate = rates.spring[side];
    if (support_type[side] == support_is_face) {
      SVEC const& face = *svec[side];
      offset_partials const offset = first_partials(face, signed_radius(side));
      QELpar_vec second;
      if (!split_in_plane(offset.u, offset.v, curvature - quadratic[side], second)) return false;
      spring_Pvv[side] =
          quadratic_part(face.Puu(), face.Puv(), face.Pvv(), rate) + second.du * face.Pu() + second.dv * face.Pv();
    } else {
      CVEC const& edge = *cvec[side];
      double const t1 = rate.du;
      double const pull = edge.Pt().len_sq() - towards[side] % edge.Ptt();
      double const t2 = (curvature % edge.Pt() + t1 * (2.0 * tangent - 3.0 * t1 * edge.Pt()) % edge.Ptt() +
                         t1 * t1 * (edge.derivative(3) % towards[side])) /
                        pull;
      spring_Pvv[side] = t1 * t1 * edge.Ptt() + t2 * edge.Pt();
    }
  }
  found.spine_Pvv = curvature;
  std::ranges::copy(spring_Pvv, found.spring_Pvv);
  nderivs = 2;
  return true;
}

// Where the springs meet there is no section to differentiate. The spine goes on as it does at the slice beside it, but
// within the support.
void blend_slice::copy_derivs_of_neighbour(int order) {
  blend_slice const* neighbour = next;
  cb_side facing = cb_below;
  if (attrib->forwards()) {
    facing = cb_above;
    neighbour = attrib->first_slice;
    while (neighbour && neighbour->next != this) neighbour = neighbour->next;
  }
  if (!neighbour) sys_error(BL_INTERNAL_ERR);
  slice_derivs copied = neighbour->derivs[facing];
  int const face_side = support_type[0] == support_is_face ? 0 : 1;
  if (support_type[face_side] == support_is_face) {
    QELunit_vector const& normal = svec[face_side]->N();
    copied.spine_dir = normalise(copied.spine_dir - (normal % copied.spine_dir) * normal);
    copied.spine_Pvv -= (copied.spine_Pvv % copied.spine_dir) * copied.spine_dir;
  }
  derivs[cb_below] = derivs[cb_above] = copied;
  nderivs = order;
}

void blend_slice::set_svec_sidedness(cb_side side, bool nudge) {
  int const forwards = side == cb_above ? 1 : -1;
  auto const facing = [&](double rate) { return rate > 0.0 ? forwards : -forwards; };
  for (int const i : {0, 1}) {
    QELvector const& spring_dir = derivs[cb_below].spring_dir[i];
    if (support_type[i] == support_is_face) {
      int const u_side = facing(spring_dir % svec[i]->Pu());
      int const v_side = facing(spring_dir % svec[i]->Pv());
      double const shift = nudge && SUR_is_rb_blend(svec[i]->sf()) ? bs3_surface_knottol() * u_side : 0.0;
      svec[i]->overwrite(svec[i]->u() + shift, svec[i]->v(), u_side, v_side);
    } else {
      cvec[i]->overwrite(edge_evaluator(i).t(), facing(spring_dir % cvec[i]->Pt()));
    }
  }
}

}  // namespace qel
