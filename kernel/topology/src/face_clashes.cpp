// Neighbours are often tangent, where intersecting their surfaces is ill-conditioned. So no curve is traced. A curve of
// intersection either ends where an edge of one face pierces the other, or is a closed loop, onto which a point is
// relaxed from seeds. Either way the point counts only if the faces are seen to part, by more than their tolerance, on
// both sides of it.
#include "kernel/topology/face_clashes.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "kernel/base/errors.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/gaps.hpp"
#include "kernel/topology/src/parted_faces.hpp"

namespace qel {

namespace {

constexpr int seeds_per_face = 24;
constexpr int seeds_per_pair = 6;
constexpr int max_relaxation_steps = 12;
// How far past the point of crossing to look, in tolerances.
constexpr double depth_wanted = 4.0;
// The sine below which a crossing cannot be told from a touch, and that above which one is looked for even at a
// boundary.
constexpr double least_sine = 1e-4;
constexpr double clear_sine = 1e-2;

using found_point = std::optional<QELposition>;

struct seed {
  QELpar_pos uv;
  QELposition position;
};

class face_record {
 public:
  explicit face_record(FACE const* of) : face(of), box(get_face_box(of)) {}

  double tolerance() const { return boundary().tolerance; }

  std::vector<EDGE const*> edges_near(QELbox const& region) const {
    std::vector<EDGE const*> near;
    for (int const index : boundary().tree.overlapping(region, QELresabs)) near.push_back(boundary().edges[index]);
    return near;
  }

  // In the order of the boundary, with some that are farther away where there are few.
  std::vector<COEDGE*> coedges_near(QELbox const& region) const {
    constexpr std::size_t few = 32;
    if (many_loops_of(face))
      return qel::coedges_near(face, [&](QELbox const& box) { return box.overlaps(region, QELresabs); });
    if (coedges_.empty()) coedges_ = coedges_of(face);
    if (coedges_.size() <= few) return coedges_;
    if (!coedge_tree_) {
      std::vector<QELbox> boxes;
      for (COEDGE const* coedge : coedges_) boxes.push_back(get_edge_box(coedge->edge()));
      coedge_tree_.emplace(boxes);
    }
    std::vector<COEDGE*> near;
    for (int const index : coedge_tree_->overlapping(region, QELresabs)) near.push_back(coedges_[index]);
    return near;
  }

  surface const& shape() const { return face->geometry()->equation(); }
  face_domain const& domain() const { return *(domain_ ? domain_ : domain_ = domain_of(face)); }
  surface_chart const& chart() const { return domain().chart(); }

  std::vector<seed> const& seeds() const {
    for (int attempt = seeds_.empty() ? 0 : seeds_per_face; attempt < seeds_per_face; ++attempt) {
      if (auto const uv = domain().interior_point(attempt)) seeds_.push_back({*uv, chart().evaluate(*uv).position});
    }
    return seeds_;
  }

  bool holds_well_inside(QELposition const& point, QELpar_pos const& uv, double margin) const {
    return box >> point && domain().contains(uv) && !domain().near_boundary(point, margin);
  }

  // Above the surface; none where the foot is no perpendicular.
  std::optional<double> height_of(QELposition const& point, QELpar_pos const& guess) const {
    surface_chart::foot const foot = chart().project(point, &guess);
    double const height = dot(point - foot.position, foot.normal);
    if (distance(point, foot.position) > std::fabs(height) + QELresabs) return std::nullopt;
    return height;
  }

  bool separates(QELposition const& first, QELposition const& second, QELpar_pos const& guess, double by) const {
    std::optional<double> const a = height_of(first, guess), b = height_of(second, guess);
    return a && b && *a * *b < 0.0 && std::min(std::fabs(*a), std::fabs(*b)) > by;
  }

  // As chamfers are. A face with tangent neighbours is led away from its corners by those.
  bool is_all_sharp() const {
    if (!is_all_sharp_) {
      is_all_sharp_ = std::ranges::none_of(
          coedges_of(face), [](COEDGE const* coedge) { return is_tangent_cvty(coedge->edge()->get_convexity()); });
    }
    return *is_all_sharp_;
  }

  // An edge comes up once with each of its faces.
  template <class Search>
  found_point remembered(EDGE const* edge, Search const& search) const {
    auto const known = pierced_by_.find(edge);
    return known != pierced_by_.end() ? known->second : pierced_by_[edge] = search();
  }

  FACE const* face;
  QELbox box;

 private:
  struct boxed_edges {
    std::vector<EDGE*> edges;
    box_tree tree;
    double tolerance = QELresabs;
  };

  boxed_edges const& boundary() const {
    if (boundary_) return *boundary_;
    boxed_edges& made = boundary_.emplace(boxed_edges{edges_of(face), {}});
    std::vector<QELbox> boxes;
    for (EDGE const* edge : made.edges) {
      boxes.push_back(edge->geometry() ? get_edge_box(edge) : QELbox());
      made.tolerance = std::max(made.tolerance, edge->get_tolerance());
    }
    made.tree = box_tree(boxes);
    return made;
  }

  mutable std::optional<boxed_edges> boundary_;
  mutable std::vector<COEDGE*> coedges_;
  mutable std::optional<box_tree> coedge_tree_;
  mutable std::shared_ptr<face_domain const> domain_;
  mutable std::vector<seed> seeds_;
  mutable std::optional<bool> is_all_sharp_;
  mutable std::unordered_map<EDGE const*, found_point> pierced_by_;
};

// How high an edge lies over a plane; everywhere if that is not plain.
QELinterval heights_of_edge(EDGE const* edge, plane const& ground) {
  if (!edge->geometry()) return QELinterval(ground.signed_distance(edge->start_pos()));
  curve const& path = edge->geometry()->equation();
  if (!CUR_is_straight(path) && !CUR_is_ellipse(path)) return QELinterval(interval_infinite);
  auto const height_at = [&](double t) { return ground.signed_distance(path.eval_position(t)); };
  QELinterval const range = edge->curve_range();
  QELinterval heights(height_at(range.start_pt()));
  heights |= height_at(range.end_pt());
  if (CUR_is_straight(path)) return heights;
  auto const& arc = as<ellipse>(path);
  double const top =
      arc.param_off + std::atan2(dot(arc.minor_axis(), ground.normal), dot(arc.major_axis, ground.normal));
  double const first = top + QEL_PI * std::ceil((range.start_pt() - top) / QEL_PI);
  for (double t = first; t < range.end_pt(); t += QEL_PI) heights |= height_at(t);
  return heights;
}

bool stays_on_one_side(QELbox const& box, surface const& shape, double tolerance) {
  if (!SUR_is_plane(shape)) return false;
  QELinterval heights;
  for (int i = 0; i < QELbox::corner_count; ++i) heights |= as<plane>(shape).signed_distance(box.corner(i));
  return heights.start_pt() > -tolerance || heights.end_pt() < tolerance;
}

bool stays_on_one_side(EDGE const* edge, surface const& shape, double tolerance) {
  if (stays_on_one_side(get_edge_box(edge), shape, tolerance)) return true;
  if (!SUR_is_plane(shape)) return false;
  QELinterval const heights = heights_of_edge(edge, as<plane>(shape));
  return heights.start_pt() > -tolerance || heights.end_pt() < tolerance;
}

// Newton's method on the walker's surface, for the height above the target's.
found_point relax_onto_both(face_record const& walker, QELpar_pos uv, face_record const& target, QELbox const& common) {
  double const tolerance = std::max(walker.tolerance(), target.tolerance());
  double const longest_step = 0.5 * common.diagonal() + tolerance;
  surface_chart const& chart = walker.chart();
  std::optional<QELpar_pos> guess;
  for (int step = 0; step < max_relaxation_steps; ++step) {
    surface_chart::frame const at = chart.evaluate(uv);
    if (step > 1 && !common.contains(at.position, longest_step)) break;
    surface_chart::foot const foot = target.chart().project(at.position, guess ? &*guess : nullptr);
    guess = foot.uv;
    QELunit_vector const normal(cross(at.su, at.sv));
    QELvector const slope = perpendicular_part(foot.normal, normal);
    double const sine = slope.len(), height = dot(at.position - foot.position, foot.normal);
    if (sine < least_sine || normal.is_zero()) break;
    QELpar_vec const uphill = chart.geometry().param_dir(slope / sine, uv);

    if (std::fabs(height) < 0.01 * QELresabs) {
      double const reach = depth_wanted * tolerance / sine;
      bool const crosses = same_point(at.position, foot.position) && walker.holds_well_inside(at.position, uv, reach) &&
                           target.holds_well_inside(at.position, foot.uv, reach) &&
                           target.separates(chart.evaluate(uv - reach * uphill).position,
                                            chart.evaluate(uv + reach * uphill).position, foot.uv, tolerance);
      return crosses ? found_point(at.position) : std::nullopt;
    }
    QELpar_pos next = uv - std::clamp(height / sine, -longest_step, longest_step) * uphill;
    for (int direction : {u_direction, v_direction}) {
      if (chart.period(direction) == 0.0)
        next[direction] = walker.domain().extent().range(direction).clamp(next[direction]);
    }
    if (same_par_pos(std::exchange(uv, next), next)) break;
  }
  return std::nullopt;
}

// Which side of the two faces at an edge a point near the edge is on: 1 outside, -1 inside, 0 on them or in doubt.
int side_of_wedge(EDGE const* edge, QELposition const& point, double tolerance) {
  edge_foot const on_edge = closest_point_on_edge(edge, point);
  std::optional<double> least_height;
  QELvector mean_normal;
  for (COEDGE const* coedge : coedges_of(edge)) {
    double const t = coedge->sense() == FORWARD ? on_edge.param : -on_edge.param;
    QELunit_vector const normal = coedge_param_norm(coedge, t);
    mean_normal += 0.5 * normal;
    if (triple_product(normal, coedge_param_dir(coedge, t), point - on_edge.position) < 0.0) continue;
    surface_foot const foot = coedge->face()->geometry()->equation().find_foot(point);
    double const height = dot(point - foot.point, coedge->face()->sense() == FORWARD ? foot.normal : -foot.normal);
    // Straight off a knife edge both faces are equally near, and disagree.
    if (least_height && std::fabs(height + *least_height) < tolerance) return 0;
    if (!least_height || std::fabs(height) < std::fabs(*least_height)) least_height = height;
  }
  double const height = least_height.value_or(dot(point - on_edge.position, mean_normal));
  return (height > tolerance) - (height < -tolerance);
}

bool joins_two_faces(EDGE const* edge) {
  COEDGE const* const coedge = edge->coedge();
  return is_manifold(coedge) && coedge->sense() != coedge->partner()->sense() && surface_or_null(coedge->face()) &&
         surface_or_null(coedge->partner()->face());
}

// The faces that meet at a point of a face's boundary; none unless they close up round it.
ENTITY_LIST faces_meeting_at(QELposition const& point, face_record const& record) {
  ENTITY_LIST faces;
  for (EDGE const* edge : record.edges_near(QELbox(point))) {
    std::vector<EDGE const*> meeting;
    if (closest_point_on_edge(edge, point).distance <= working_tolerance(edge)) meeting.push_back(edge);
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      if (same_point(vertex->position(), point, working_tolerance(vertex)))
        std::ranges::copy(edges_around(vertex), back_inserter(meeting));
    }
    for (EDGE const* each : meeting) {
      if (!joins_two_faces(each)) return {};
      faces.add(faces_of(each));
    }
  }
  return faces;
}

// Points of a face on circles round a point of its boundary, which shrink so that one of them suits the finest feature.
std::vector<seed> seeds_round(QELposition const& centre, face_record const& record, double radius, double least) {
  constexpr int seeds_per_circle = 16;
  constexpr double shrinkage = 0.1, odd_angle = 0.1;
  QELunit_vector const normal = record.chart().project(centre).normal;
  QELunit_vector const x = any_perpendicular(normal);
  QELvector const y = cross(normal, x);
  std::vector<seed> seeds;
  for (; radius > least; radius *= shrinkage) {
    for (int i = 0; i < seeds_per_circle; ++i) {
      double const angle = odd_angle + QEL_TWO_PI * i / seeds_per_circle;
      surface_chart::foot const foot =
          record.chart().project(centre + radius * (std::cos(angle) * x + std::sin(angle) * y));
      if (record.domain().contains(foot.uv)) seeds.push_back({foot.uv, foot.position});
    }
    for (EDGE const* edge : record.edges_near(QELbox(centre))) {
      edge_foot const nearest = closest_point_on_edge(edge, centre);
      if (nearest.distance > least) continue;
      for (double const way : {-radius, radius}) {
        QELposition const ahead = centre + way * edge_param_dir(edge, nearest.param);
        QELposition const on_edge = closest_point_on_edge(edge, ahead).position;
        seeds.push_back({record.chart().project(on_edge).uv, on_edge});
      }
    }
  }
  return seeds;
}

bool clash_near(seed const& from, face_record const& own, face_record const& other, QELbox const& region,
                double tolerance) {
  if (!on_one_surface(own.shape(), other.shape())) return relax_onto_both(own, from.uv, other, region).has_value();
  return other.holds_well_inside(from.position, other.chart().project(from.position).uv, depth_wanted * tolerance);
}

// An edge runs through a point of a face's boundary. That is a mere touch if the faces that meet there keep to one side
// of the edge's two, and neither cut them nor lie in them: their wedge may be too thin for any seed to fall in it.
bool only_touches(EDGE const* edge, QELposition const& point, face_record const& target, double tolerance) {
  constexpr double widest_circle = 0.01;  // of the smallest face
  constexpr double least_circle = 20.0;   // in tolerances
  ENTITY_LIST const fan = faces_meeting_at(point, target);
  if (fan.empty() || !joins_two_faces(edge)) return false;
  std::array const wedge{face_record(edge->coedge()->face()), face_record(edge->coedge()->partner()->face())};
  double radius = widest_circle * std::min({target.box.diagonal(), wedge[0].box.diagonal(), wedge[1].box.diagonal()});
  if (!edge->closed())
    radius = std::min({radius, 0.5 * distance(point, edge->start_pos()), 0.5 * distance(point, edge->end_pos())});

  int side = 0;
  for (FACE const* face : fan.array<FACE>()) {
    face_record const record(face);
    std::vector<seed> const seeds = seeds_round(point, record, radius, least_circle * tolerance);
    if (seeds.empty()) return false;
    for (seed const& each : seeds) {
      int const found = side_of_wedge(edge, each.position, depth_wanted * tolerance);
      if (found * side < 0) return false;
      if (found != 0) side = found;
      for (face_record const& flank : wedge) {
        if (flank.face != face && clash_near(each, record, flank, QELbox(point) | each.position, tolerance))
          return false;
      }
    }
  }
  return true;
}

// Beyond a side of no length a patch is a mere needle, which follows the edge that ends there. That is no part of the
// face, and the intersector would lose its way along it.
std::unique_ptr<surface> patch_within_face(face_record const& target) {
  if (!SUR_is_vertex_blend(target.shape())) return nullptr;
  std::unique_ptr<surface> patch = target.shape().copy_surf();
  patch->limit(target.domain().hull());
  return patch;
}

found_point seek_piercing(EDGE const* edge, face_record const& target) {
  if (stays_on_one_side(edge, target.shape(), working_tolerance(edge))) return std::nullopt;
  for (COEDGE const* coedge : coedges_of(edge)) {
    if (surface const* own = surface_or_null(coedge->face()); own && on_one_surface(*own, target.shape()))
      return std::nullopt;
  }
  curve const& path = edge->geometry()->equation();
  QELinterval const range = edge->curve_range();
  std::unique_ptr<surface> const patch = patch_within_face(target);
  curve_surf_list const hits = int_cur_sur(path, patch ? *patch : target.shape(), curve_bounds(range),
                                           enlarge_box(target.box, working_tolerance(edge)));
  for (curve_surf_int const& hit : records_of(hits)) {
    QELvector const velocity = path.eval_deriv(hit.param);
    double const sine = std::fabs(dot(normalise(velocity), target.shape().eval_normal(hit.surf_param)));
    if (sine < least_sine) continue;
    double const tolerance = std::max(target.tolerance(), edge->get_tolerance());
    double const reach = depth_wanted * tolerance / sine, step = reach / velocity.len();
    auto const is_at = [&](VERTEX const* vertex) {
      return distance(vertex->position(), hit.int_point) < reach + vertex->get_tolerance() / sine;
    };
    if (is_at(edge->start()) || is_at(edge->end())) continue;
    if (!target.separates(path.eval_position(hit.param - step), path.eval_position(hit.param + step), hit.surf_param,
                          tolerance))
      continue;
    if (target.holds_well_inside(hit.int_point, hit.surf_param, reach)) return hit.int_point;
    if (sine > clear_sine && target.domain().near_boundary(hit.int_point) &&
        !only_touches(edge, hit.int_point, target, tolerance))
      return hit.int_point;
  }
  return std::nullopt;
}

found_point where_edge_pierces(EDGE const* edge, face_record const& target) {
  return target.remembered(edge, [&] { return seek_piercing(edge, target); });
}

found_point where_edges_pierce(face_record const& source, face_record const& target) {
  for (EDGE const* edge : source.edges_near(target.box)) {
    if (found_point const point = where_edge_pierces(edge, target)) return point;
  }
  return std::nullopt;
}

found_point where_interiors_cross(face_record const& walker, face_record const& target) {
  QELbox const common = enlarge_box(walker.box, QELresabs) & enlarge_box(target.box, QELresabs);
  if (common.empty() || stays_on_one_side(walker.box, target.shape(), target.tolerance())) return std::nullopt;
  QELpar_pos const central = walker.chart().project(common.mid()).uv;
  if (found_point const point = relax_onto_both(walker, central, target, common)) return point;

  std::vector<seed> seeds = walker.seeds();
  auto const remoteness = [&](seed const& each) { return (common | each.position).diagonal(); };
  std::ranges::stable_sort(seeds, {}, remoteness);
  seeds.resize(std::min<std::size_t>(seeds.size(), seeds_per_pair));
  for (seed const& each : seeds) {
    if (found_point const point = relax_onto_both(walker, each.uv, target, common)) return point;
  }
  return std::nullopt;
}

found_point where_one_covers(face_record const& source, face_record const& target) {
  double const margin = depth_wanted * std::max(source.tolerance(), target.tolerance());
  for (seed const& each : source.seeds()) {
    if (!(target.box >> each.position)) continue;
    surface_chart::foot const foot = target.chart().project(each.position);
    if (same_point(foot.position, each.position, margin) && target.holds_well_inside(each.position, foot.uv, margin) &&
        !source.domain().near_boundary(each.position, margin)) {
      return each.position;
    }
  }
  return std::nullopt;
}

// It is cheaper to walk on the more complicated surface, and to drop perpendiculars on the simpler.
bool is_better_walker(face_record const& first, face_record const& second) {
  if (first.shape().type() != second.shape().type()) return first.shape().type() > second.shape().type();
  return first.box.diagonal() <= second.box.diagonal();
}

found_point where_faces_clash(face_record const& first, face_record const& second) {
  if (are_parted_round_axis(first.face, second.face)) return std::nullopt;
  if (on_one_surface(first.shape(), second.shape())) {
    found_point const point = where_one_covers(first, second);
    return point ? point : where_one_covers(second, first);
  }
  if (found_point const point = where_edges_pierce(first, second)) return point;
  if (found_point const point = where_edges_pierce(second, first)) return point;
  if (SUR_is_plane(first.shape()) && SUR_is_plane(second.shape())) return std::nullopt;
  return is_better_walker(first, second) ? where_interiors_cross(first, second) : where_interiors_cross(second, first);
}

// The next coedge round the start of this one; null where the loop or the sheet is open.
COEDGE const* next_round_start(COEDGE const* coedge) {
  return coedge->previous() ? coedge->previous()->partner() : nullptr;
}

// Looks only at the coedge's own fan, and not far round that. To overlook the face costs nothing but time.
bool starts_on(COEDGE const* coedge, FACE const* face) {
  constexpr int most_faces = 16;
  COEDGE const* around = coedge;
  for (int i = 0; i < most_faces && around && around->face() != face; ++i) {
    around = next_round_start(around);
    if (around == coedge) return false;
  }
  return around && around->face() == face;
}

// An arc that has one end on a plane may pass through that on its way to the other.
bool may_come_back(EDGE const* edge, face_record const& target) {
  return CUR_is_ellipse(edge->geometry()->equation()) && SUR_is_plane(target.shape());
}

// Splines are left out, being costly to intersect: a spring is always close to the face beyond the other spring.
found_point where_loose_edge_pierces(face_record const& source, face_record const& target) {
  for (COEDGE const* coedge : source.coedges_near(target.box)) {
    EDGE const* const edge = coedge->edge();
    if (!edge->geometry() || !get_edge_box(edge).overlaps(target.box, QELresabs)) continue;
    if (CUR_is_intcurve(edge->geometry()->equation())) continue;
    bool const starts = starts_on(coedge, target.face), ends = starts_on(coedge->next(), target.face);
    if ((starts && ends) || ((starts || ends) && !may_come_back(edge, target))) continue;
    if (found_point const point = where_edge_pierces(edge, target)) return point;
  }
  return std::nullopt;
}

// Where an n-sided patch meets its neighbours at an angle, nothing keeps it to one side of them.
bool is_creased_patch(face_record const& record) {
  return SUR_is_vertex_blend(record.shape()) && !std::ranges::all_of(edges_of(record.face), [](EDGE const* edge) {
           return is_tangent_cvty(edge->get_convexity());
         });
}

// Nor does anything where the patch is a band round a gap, with one face on two of its sides.
bool is_pinched_patch(face_record const& record) {
  if (!SUR_is_vertex_blend(record.shape())) return false;
  ENTITY_LIST beyond;
  for (COEDGE const* coedge : coedges_of(record.face)) {
    if (!coedge->partner()) continue;
    FACE* const face = coedge->partner()->face();
    COEDGE const* const before = next_round_start(coedge);
    if (before && before->face() == face) continue;
    if (beyond.contains(face)) return true;
    beyond.add(face);
  }
  return false;
}

// Nor where one side of the patch is next to nothing, so that its corner there is hardly held.
bool is_tapered_patch(face_record const& record) {
  constexpr double next_to_nothing = 1e-3;  // of the patch
  return SUR_is_vertex_blend(record.shape()) && std::ranges::any_of(edges_of(record.face), [&](EDGE const* edge) {
           return get_edge_box(edge).diagonal() < next_to_nothing * record.box.diagonal();
         });
}

// Faces that meet in a corner alone are held together by nothing else.
bool share_an_edge(face_record const& first, face_record const& second) {
  return std::ranges::any_of(coedges_of(first.face), [&](COEDGE const* coedge) {
    return coedge->partner() && coedge->partner()->face() == second.face;
  });
}

bool has_curved_face(face_record const& first, face_record const& second) {
  return !SUR_is_plane(first.shape()) || !SUR_is_plane(second.shape());
}

bool turns_at_end(COEDGE const* coedge) {
  constexpr double clear_turn = 0.1;
  return !parallel(coedge_end_dir(coedge), coedge_start_dir(coedge->next()), clear_turn);
}

bool meets_at_angle(COEDGE const* coedge, face_record const& other) {
  return coedge->edge()->geometry() && coedge->partner() && coedge->partner()->face() == other.face &&
         !is_tangent_cvty(coedge->edge()->get_convexity());
}

// Nor does anything keep a blend to one side of a neighbour between two places where it meets that at an angle, be they
// the two sides of a corner.
bool meet_at_angles_apart(face_record const& first, face_record const& second) {
  if (!first.shape().parametric() && !second.shape().parametric()) return false;
  return std::ranges::count_if(coedges_of(first.face), [&](COEDGE const* coedge) {
           return meets_at_angle(coedge, second) && (!meets_at_angle(coedge->next(), second) || turns_at_end(coedge));
         }) > 1;
}

// The plane of a mitre between two cylinders that do not go back through it. A face of a cylinder cannot pass a plane
// that its edges do not pass.
bool are_parted_by_mitre(face_record const& first, face_record const& second, COEDGE const* mitre) {
  auto const is_cylinder = [](surface const& shape) { return SUR_is_cone(shape) && as<cone>(shape).cylinder(); };
  if (!is_cylinder(first.shape()) || !is_cylinder(second.shape())) return false;
  if (!CUR_is_ellipse(mitre->edge()->geometry()->equation())) return false;
  auto const& arc = as<ellipse>(mitre->edge()->geometry()->equation());
  plane const ground(arc.centre, arc.normal);
  QELinterval heights[2];
  for (int i : {0, 1}) {
    for (COEDGE const* coedge : coedges_of((i == 0 ? first : second).face)) {
      if (coedge->edge() != mitre->edge()) heights[i] |= heights_of_edge(coedge->edge(), ground);
    }
  }
  return (heights[0].start_pt() > -QELresabs && heights[1].end_pt() < QELresabs) ||
         (heights[1].start_pt() > -QELresabs && heights[0].end_pt() < QELresabs);
}

// Beyond the edge at which they part, two curved faces may come to meet again.
bool may_meet_again(face_record const& first, face_record const& second) {
  if (SUR_is_plane(first.shape()) || SUR_is_plane(second.shape())) return false;
  std::vector<COEDGE*> const coedges = coedges_of(first.face);
  auto const meeting =
      std::ranges::find_if(coedges, [&](COEDGE const* coedge) { return meets_at_angle(coedge, second); });
  return meeting != coedges.end() && !are_parted_by_mitre(first, second, *meeting);
}

found_point where_neighbours_clash(face_record const& first, face_record const& second) {
  auto const may_stray = [](face_record const& record) {
    return is_creased_patch(record) || is_pinched_patch(record) || is_tapered_patch(record);
  };
  bool const has_spline = first.shape().parametric() || second.shape().parametric();
  bool const may_bend_back =
      has_spline || (has_curved_face(first, second) && first.is_all_sharp() && second.is_all_sharp());
  bool const hardly_held = may_bend_back && !share_an_edge(first, second);
  if (hardly_held && are_parted_at_corner(first.face, second.face)) return std::nullopt;
  if (may_stray(first) || may_stray(second) || meet_at_angles_apart(first, second) || may_meet_again(first, second) ||
      hardly_held || on_one_surface(first.shape(), second.shape())) {
    return where_faces_clash(first, second);
  }
  found_point const point = where_loose_edge_pierces(first, second);
  return point ? point : where_loose_edge_pierces(second, first);
}

}  // namespace

std::vector<face_clash> find_face_clashes(std::span<FACE* const> faces, ENTITY_LIST const* suspects) {
  std::vector<QELbox> boxes;
  for (FACE const* face : faces) boxes.push_back(face->geometry() ? get_face_box(face) : QELbox());
  box_tree const tree(boxes);
  std::vector<std::optional<face_record>> records(faces.size());
  auto const record = [&](int i) -> face_record const& {
    return records[i] ? *records[i] : records[i].emplace(faces[i]);
  };
  auto const is_suspect = [&](int i) { return !suspects || suspects->contains(faces[i]); };

  std::vector<face_clash> clashes;
  for (int i = 0; i < std::ssize(faces); ++i) {
    if (!is_suspect(i)) continue;
    ORVOExceptionCheck();
    for (int const j : tree.overlapping(boxes[i], QELresabs)) {
      if (j <= i && is_suspect(j)) continue;
      if (found_point const point = where_faces_clash(record(i), record(j)))
        clashes.push_back({faces[i], faces[j], *point});
    }
  }
  return clashes;
}

std::optional<face_clash> find_local_clash(BODY const* body, ENTITY_LIST const& suspects) {
  std::vector<FACE*> const own = suspects.array<FACE>();
  std::vector<QELbox> boxes;
  std::vector<ENTITY_LIST> neighbours(own.size());
  QELbox region;
  for (std::size_t i = 0; i < own.size(); ++i) {
    region |= boxes.emplace_back(get_face_box(own[i]));
    for (COEDGE const* coedge : coedges_of(own[i])) neighbours[i].add(faces_around(coedge->start()));
  }
  box_tree const tree(boxes);
  std::vector<std::optional<face_record>> records(own.size());

  for (FACE const* other : faces_near(body, region, QELresabs)) {
    if (!other->geometry()) continue;
    QELbox const box = get_face_box(other);
    std::optional<face_record> other_record;
    for (int const i : tree.overlapping(box, QELresabs)) {
      if (other == own[i] || suspects.lookup(other) > suspects.lookup(own[i])) continue;
      if (!records[i]) records[i].emplace(own[i]);
      if (!other_record) other_record.emplace(other);
      auto const where_they_clash = neighbours[i].contains(other) ? where_neighbours_clash : where_faces_clash;
      if (found_point const point = where_they_clash(*records[i], *other_record))
        return face_clash{own[i], other, *point};
    }
  }
  return std::nullopt;
}

}  // namespace qel
