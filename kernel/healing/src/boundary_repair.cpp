#include "kernel/healing/boundary_repair.hpp"

#include <Eigen/Eigenvalues>
#include <algorithm>
#include <limits>
#include <memory>
#include <optional>
#include <vector>

#include "kernel/base/messages/healing.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/edge_tangency.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/entity_error_info.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/plane_of_edges.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

[[noreturn]] void fail(int code, ENTITY const* entity) {
  sys_error(code, new entity_error_info(code, QEL_OUTCOME_ERROR, const_cast<ENTITY*>(entity)));
}

// ---- Edges

// The sum of the distances of a few points of the edge from a curve.
double distance_from(EDGE const* edge, curve const& candidate) {
  double sum = 0.0;
  for (double const share : {0.1, 0.5, 0.9}) {
    QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
    sum += distance(point, candidate.eval_position(candidate.foot_param(point)));
  }
  return sum;
}

std::unique_ptr<curve> nearest_branch(EDGE const* edge, double gap, surf_surf_list const& branches) {
  // Beyond this, in lengths of the edge and in its gaps, a branch is another edge's.
  constexpr double lengths = 0.5, gaps = 20.0;
  std::unique_ptr<curve> nearest;
  double least = lengths * edge->length() + gaps * gap;
  for (surf_surf_int const& branch : records_of(branches)) {
    if (!branch.cur) continue;
    std::unique_ptr<curve> candidate = branch.cur->make_copy();
    if (!CUR_is_intcurve(*candidate)) candidate->unlimit();
    double const apart = distance_from(edge, *candidate);
    if (!(apart < least)) continue;
    least = apart;
    nearest = std::move(candidate);
  }
  return nearest;
}

void replace_curve(EDGE* edge, curve& found) {
  curve const& old = edge->geometry()->equation();
  double const t = edge->curve_range().mid_pt();
  if (dot(old.eval_direction(t), found.point_direction(old.eval_position(t))) < 0.0) found.negate();
  rq_set_geometry(edge, make_curve(found));
}

// The free edge beyond one end of another.
EDGE const* next_free_edge(EDGE const* edge, VERTEX const* vertex) {
  std::vector<EDGE*> const edges = edges_around(vertex);
  auto const next = std::ranges::find_if(
      edges, [&](EDGE const* other) { return other != edge && other->coedge() && !other->coedge()->partner(); });
  return next == edges.end() ? nullptr : *next;
}

// Where the free boundary beside an edge of it is plane, the edge stays in that plane. Any other keeps its curve.
void cut_face_by_boundary(EDGE* edge) {
  constexpr double reach = 0.1;  // in lengths of the edge
  COEDGE const* const coedge = edge->coedge();
  if (!edge->geometry() || coedge->partner() || edge->start() == edge->end()) return;
  EDGE const *const before = next_free_edge(edge, edge->start()), *const after = next_free_edge(edge, edge->end());
  std::optional<plane> const beyond = before && after ? plane_of_edges(before, after) : std::nullopt;
  if (!beyond) return;
  QELbox const box = enlarge_box(get_edge_box(edge), reach * edge->length());
  std::unique_ptr<curve> const found = nearest_branch(
      edge, compute_edge_error(edge), int_surf_surf(coedge->face()->geometry()->equation(), *beyond, box));
  if (!found || distance_from(edge, *found) < QELresabs) return;
  replace_curve(edge, *found);
}

bool is_free(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  return edge->geometry() && edge->get_tolerance() == 0.0 && coedge->loop() && !coedge->partner() &&
         coedge->face()->geometry();
}

bool has_left_its_face(EDGE const* edge) { return is_free(edge) && compute_edge_error(edge) > QELresabs; }

bool has_left_its_vertices(EDGE const* edge) {
  auto const is_beside = [&](VERTEX const* vertex) {
    curve const& path = edge->geometry()->equation();
    return distance(vertex->position(), path.eval_position(path.param(vertex->position()))) > QELresabs;
  };
  return is_beside(edge->start()) || is_beside(edge->end());
}

// Brings a free edge back to its face and its vertices, as near to where it was as they let it.
void lay_on_face(EDGE* edge) {
  constexpr double accuracy = 0.1;  // of the resolution
  curve const& old = edge->geometry()->equation();
  surface const& shape = edge->coedge()->face()->geometry()->equation();
  QELinterval const range = edge->curve_range();
  bool const along = edge->sense() == FORWARD;
  QELvector const first = (along ? edge->start() : edge->end())->position() - old.eval_position(range.start_pt()),
                  last = (along ? edge->end() : edge->start())->position() - old.eval_position(range.end_pt());
  auto const sample = [&](double t, int side, QELposition& point, QELvector& derivative) {
    double const share = (t - range.start_pt()) / range.length();
    old.eval(t, point, derivative, NULL_REF, side);
    point += (1.0 - share) * first + share * last;
    surface_foot const foot = shape.find_foot(point, NULL_REF, {.beyond_edges = true, .curvatures = true});
    derivative = foot.curvatures.foot_velocity(derivative + (last - first) / range.length(),
                                               dot(point - foot.point, foot.normal));
    point = foot.point;
  };
  rq_set_geometry(edge, make_curve(intcurve(bs3_curve_fit(sample, range, accuracy * QELresabs))));
}

// ---- Vertices

// What meets at a vertex: the point sought lies on all of it. Where faces are tangent only the curves tell where it is
// along them, and where a curve is alone the point stays as near as can be.
class meeting_point {
 public:
  meeting_point(VERTEX const* vertex, ENTITY_LIST const& ignored) : point_(vertex->position()) {
    for (FACE const* face : faces_around(vertex)) {
      if (face->geometry()) surfaces_.push_back({&face->geometry()->equation(), {}, false});
    }
    for (EDGE const* edge : edges_around(vertex)) {
      if (edge->geometry() && edge->get_tolerance() == 0.0 && !has_left_its_face(edge) && !ignored.contains(edge))
        curves_.push_back(&edge->geometry()->equation());
    }
  }

  QELposition const& point() const { return point_; }

  // Whether all of it passes through the point.
  bool holds(double tol) {
    for (contact& each : surfaces_) {
      if (!(distance(point_, foot_on(each).point) <= tol)) return false;
    }
    return std::ranges::all_of(
        curves_, [&](curve const* path) { return distance(point_, path->eval_position(path->param(point_))) <= tol; });
  }

  bool find() {
    constexpr int most_steps = 20;
    for (int i = 0; i < most_steps; ++i) {
      QELvector const step = next_step();
      if (!(step.len() < std::numeric_limits<double>::infinity())) return false;
      point_ += step;
      if (step.is_zero(QELresnor)) return true;
    }
    return false;
  }

 private:
  struct contact {
    surface const* shape;
    QELpar_pos uv;
    bool known;
  };

  surface_foot foot_on(contact& on) const {
    surface_foot const foot = on.known ? on.shape->find_foot(point_, on.uv, {.beyond_edges = true})
                                       : on.shape->find_foot(point_, NULL_REF, {.beyond_edges = true});
    on.uv = foot.uv;
    on.known = true;
    return foot;
  }

  // The shortest that solves the linearised conditions, as nearly as they agree.
  QELvector next_step() {
    constexpr double least_determined = 1e-7;
    Eigen::Matrix3d conditions = Eigen::Matrix3d::Zero();
    Eigen::Vector3d wanted = Eigen::Vector3d::Zero();
    auto const vector = [](QELvector const& v) { return Eigen::Vector3d(v.x(), v.y(), v.z()); };
    for (contact& each : surfaces_) {
      surface_foot const foot = foot_on(each);
      Eigen::Vector3d const normal = vector(foot.normal);
      conditions += normal * normal.transpose();
      wanted += normal * dot(foot.point - point_, foot.normal);
    }
    for (curve const* path : curves_) {
      double const t = path->param(point_);
      Eigen::Vector3d const along = vector(path->eval_direction(t));
      Eigen::Matrix3d const across = Eigen::Matrix3d::Identity() - along * along.transpose();
      conditions += across;
      wanted += across * vector(path->eval_position(t) - point_);
    }
    Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> const axes(conditions);
    Eigen::Vector3d step = Eigen::Vector3d::Zero();
    for (int i = 0; i < 3; ++i) {
      double const weight = axes.eigenvalues()[i];
      if (weight < least_determined * axes.eigenvalues()[2]) continue;
      step += axes.eigenvectors().col(i) * (axes.eigenvectors().col(i).dot(wanted) / weight);
    }
    return {step[0], step[1], step[2]};
  }

  QELposition point_;
  std::vector<contact> surfaces_;
  std::vector<curve const*> curves_;
};

// Whether the vertex is where those of its edges meet that are not to be ignored, or could be moved there.
bool comes_to_meeting(VERTEX* vertex, ENTITY_LIST const& ignored) {
  constexpr double well_within = 0.01;
  meeting_point meeting(vertex, ignored);
  if (meeting.holds(well_within * QELresabs)) return true;
  if (rq_got_computed(vertex) || !meeting.find()) return meeting.holds(std::max(QELresabs, vertex->get_tolerance()));
  if (!is_a<TVERTEX>(vertex) && !meeting.holds(QELresabs)) return false;
  rq_set_geometry(vertex, new APOINT(meeting.point()));
  return true;
}

// Free edges can follow a vertex, if need be.
void settle(VERTEX* vertex, ENTITY_LIST const& free_edges) {
  if (!comes_to_meeting(vertex, {}) && !comes_to_meeting(vertex, free_edges)) fail(HEAL_VERTEX_NOT_MENDED, vertex);
}

// An edge whose curve stops short of its vertices would be cut off there.
void reach_ends(EDGE* edge) {
  if (!edge->geometry() || !CUR_is_intcurve(edge->geometry()->equation())) return;
  curve const& path = edge->geometry()->equation();
  if (path.periodic()) return;
  QELinterval wanted = path.param_range();
  for (VERTEX const* vertex : {edge->start(), edge->end()}) wanted |= QELinterval(path.param(vertex->position()));
  if (path.param_range() >> wanted) return;
  std::unique_ptr<curve> const longer = path.make_copy();
  extend_curve(*longer, wanted);
  edge->set_geometry(make_curve(*longer));
}

}  // namespace

void intersect_faces_of(EDGE* edge) {
  // How far the new curve may lie from the old, in lengths of the edge and in its gaps.
  constexpr double lengths = 0.1, gaps = 4.0;
  if (!edge || rq_is_edge_bad(edge)) return;
  double const gap = compute_edge_error(edge);
  if (gap <= QELresabs) return;
  COEDGE const* const coedge = edge->coedge();
  std::unique_ptr<curve> found;
  if (!rq_is_edge_tangential(edge)) {
    QELbox const box = get_edge_box(edge);
    surface const &own = coedge->face()->geometry()->equation(), &other = face_across(coedge)->geometry()->equation();
    found =
        nearest_branch(edge, gap, int_surf_surf(own, other, enlarge_box(box, lengths * box.diagonal() + gaps * gap)));
  }
  if (!found) {
    // A tolerant edge stands for the gap.
    if (edge->get_tolerance() > 0.0) return;
    fail(HEAL_EDGE_NOT_MENDED, edge);
  }
  replace_curve(edge, *found);
  // Faces that were tangent there may now meet at an angle.
  if (is_tangent_cvty(edge->get_convexity())) edge->set_convexity(edge_cvty_unknown);
}

bool move_to_meeting(VERTEX* vertex, ENTITY_LIST const& ignored_edges) {
  return comes_to_meeting(vertex, ignored_edges);
}

void settle_boundaries(ENTITY_LIST const& faces) {
  ENTITY_LIST vertices, edges, free_edges;
  for (FACE const* face : faces.array<FACE>()) {
    for (EDGE* edge : edges_of(face)) cut_face_by_boundary(edge);
  }
  for (ENTITY const* face : faces) vertices.add(vertices_of(face));
  for (VERTEX const* vertex : vertices.array<VERTEX>()) edges.add(edges_around(vertex));
  for (EDGE* edge : edges.array<EDGE>()) {
    if (is_free(edge)) free_edges.add(edge);
  }

  for (VERTEX* vertex : vertices.array<VERTEX>()) settle(vertex, free_edges);
  for (EDGE* edge : free_edges.array<EDGE>()) {
    if (has_left_its_face(edge) || has_left_its_vertices(edge)) lay_on_face(edge);
  }
  for (EDGE* edge : edges.array<EDGE>()) reach_ends(edge);
  for (EDGE* edge : edges.array<EDGE>()) {
    sg_add_pcurves_to_entity(edge);
    if (auto* tolerant = entity_cast<TEDGE>(edge)) update_edge_tolerance(tolerant);
  }
  for (ENTITY* vertex : vertices) {
    if (auto* tolerant = entity_cast<TVERTEX>(vertex)) update_vertex_tolerance(tolerant);
  }
  check_report const found = check_faces(get_owning_body(faces.first()), faces);
  if (!found.ok()) fail(HEAL_FACE_NOT_MENDED, found.faults[0].entity);
}

}  // namespace qel
