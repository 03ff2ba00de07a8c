/*
 * Declares an existing face, given by its four sides, to be a round of constant radius, cutting it
 * into pieces where a support changes. If one side's coedges lie on another face, the face is
 * declared whole from a single spring on the opposite side. Otherwise `round_run` goes up both
 * springs together; left coedges run against the walk and right ones with it, so it takes
 * `previous` on the left and `next` on the right. `split_face` cuts off the piece behind the two
 * fronts, and `declare` marks it and adds it to the list.
 */
#include "blnd/blend_reblendhusk/explicit_round_chains.hpp"

#include <optional>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_reblendhusk/explicit_rounds.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// A side without a partner counts as no change.
bool support_changes(COEDGE const* coedge, COEDGE const* neighbour) {
  return coedge->partner() && neighbour->partner() && face_across(coedge) != face_across(neighbour);
}

QELunit_vector get_nor_from_coeds(ENTITY_LIST const& coedges) {
  QELvector sum;
  for (COEDGE const* coedge : coedges.array<COEDGE>()) sum += coedge_mid_norm(coedge);
  return normalise(sum);
}

// The crossing nearest to the plane's root, of those that are well inside the edge.
bool edge_x_plane(EDGE const* edge, plane const& cutter, double margin, double& param, QELposition& position) {
  bool found = false;
  curve_surf_list const hits = int_cur_sur(*edge->oriented_curve(), cutter, curve_bounds(edge->param_range()));
  for (curve_surf_int const& hit : records_of(hits)) {
    // Keeping `margin` away from both ends stops `split_edge` from leaving a sliver.
    if (std::min(distance(hit.int_point, edge->start_pos()), distance(hit.int_point, edge->end_pos())) < margin)
      continue;
    if (found && distance(hit.int_point, cutter.root_point) >= distance(position, cutter.root_point)) continue;
    found = true;
    param = hit.param;
    position = hit.int_point;
  }
  return found;
}

// Makes the curve run from one point to the other by the shorter way, and answers the middle of that stretch.
std::optional<QELposition> orient_through(curve& path, QELposition const& from, QELposition const& to, double tol) {
  double start = 0.0;
  double end = 0.0;
  if (!path.test_point_tol(from, tol, NULL_REF, start) || !path.test_point_tol(to, tol, NULL_REF, end))
    return std::nullopt;
  // On a closed curve the parameters cannot tell which way is shorter, so the tangent at the first
  // point is held against the chord. On an open one the order of the parameters decides.
  bool const backwards = path.closed() ? dot(to - from, path.eval_direction(start)) < 0.0 : end < start;
  if (backwards) {
    path.negate();
    // Reversing the curve changes the sign of its parameters.
    start = -start;
    end = -end;
  }
  // With a period of 6.283, a start at 6.0 and an end at 0.5, the end becomes 6.783 and the middle
  // 6.39, instead of 3.25 on the far side.
  if (end < start) end = path.periodic() ? end + path.param_period() : path.param_range().end_pt();
  return path.eval_position((start + end) / 2);
}

std::unique_ptr<curve> cur_from_sur_sur_thru_pnt(surface const& shape, plane const& cutter, QELbox const& box,
                                                 QELposition const& from, QELposition const& to, double tol) {
  std::unique_ptr<curve> chosen;
  // Starts below zero, so that a straight branch with a bulge of 0 can be chosen, while one that
  // misses either point, at -1, cannot. Among several that pass through both points, the one whose
  // middle is furthest from the chord's middle wins.
  double greatest = -1.0;
  surf_surf_list const branches = int_surf_surf(shape, cutter, box);
  for (surf_surf_int const& branch : records_of(branches)) {
    std::unique_ptr<curve> path = copy_curve(branch.cur.get());
    std::optional<QELposition> const middle = path ? orient_through(*path, from, to, tol) : std::nullopt;
    double const bulge = middle ? distance(*middle, from + (to - from) / 2) : -1.0;
    if (bulge <= greatest) continue;
    greatest = bulge;
    chosen = std::move(path);
  }
  return chosen;
}

// Cuts across from the end of `right` to the start of `left`, and answers the piece that they bound; null if it cannot.
FACE* split_face(COEDGE* right, COEDGE* left, plane const& cutter, double tol) {
  TRACE_DECISION("\n\tsplit_face called for r_coed ", right, " and l_coed ", left, "\n\t\twith plane\n\t\t", cutter);
  FACE const* const face = right->face();
  std::unique_ptr<surface> const outward = outward_surface(face);
  std::unique_ptr<curve> const across =
      cur_from_sur_sur_thru_pnt(*outward, cutter, get_face_box(face), right->end_pos(), left->start_pos(), tol);
  if (!across) {
    TRACE_DECISION("\n\tno intersections found");
    return nullptr;
  }
  // The cut goes from the end of `right` to the start of `left`, the same way that
  // `orient_through` made the curve run.
  COEDGE* const cut = aded(right, left, make_curve(*across), make_surface(*outward));
  sg_add_pcurve_to_coedge(cut);
  sg_add_pcurve_to_coedge(cut->partner());
  return cut->face();
}

// Where a piece lies, and the normals along its two sides.
struct piece_section {
  QELposition position;
  QELvector direction;
  QELvector left_normal;
  QELvector right_normal;
};

// The left side runs down the blend and the right side up it, so the difference of their
// directions points up: (0, 0, 1) less (0, 0, -1) gives (0, 0, 2).
piece_section section_between(COEDGE const* left, COEDGE const* right) {
  QELposition const middle = coedge_mid_pos(left) + (coedge_mid_pos(right) - coedge_mid_pos(left)) / 2;
  return {middle, coedge_mid_dir(right) - coedge_mid_dir(left), coedge_mid_norm(left), coedge_mid_norm(right)};
}

// Walks up both springs from the start of the blend, cutting off and declaring a piece wherever a support changes.
class round_run {
 public:
  round_run(double radius, double tolerance, bool open_at_start, ENTITY_LIST& found)
      : radius_(radius), tolerance_(tolerance), open_at_start_(open_at_start), found_(found) {}

  bool walk(std::vector<COEDGE*> const& lefts, std::vector<COEDGE*> const& rights, bool open_at_end);
  bool declare(FACE* face, FACE* left, FACE* right, piece_section const& section, bool open_at_end);

 private:
  double left_lead() const;
  plane level_fronts();

  double radius_;
  double tolerance_;
  bool open_at_start_;
  ENTITY_LIST& found_;
  COEDGE* left_ = nullptr;
  COEDGE* right_ = nullptr;
};

bool round_run::declare(FACE* face, FACE* left, FACE* right, piece_section const& section, bool open_at_end) {
  // With the direction +z, a left normal of +x and a right normal of +y give +1, a convex round.
  bool const convex = dot(cross(section.left_normal, section.right_normal), section.direction) > 0.0;
  // Only the first piece declared can be open at the start, so the flag is spent here.
  bool const open_at_start = std::exchange(open_at_start_, false);
  plane const middle(section.position, section.direction);
  if (!set_exp_const_round(face, left, right, radius_, convex, middle, open_at_start, open_at_end)) return false;
  found_.add(face);
  return true;
}

double round_run::left_lead() const {
  // When the two directions are opposite, half their difference is a unit vector up the blend. If
  // the left front stands at 5 and the right one at 3, the lead is 2; a negative lead means that
  // the right is ahead.
  return dot(coedge_start_pos(left_) - coedge_end_pos(right_), coedge_end_dir(right_) - coedge_start_dir(left_)) / 2;
}

// Cuts the spring that runs further, keeping its rear part as the current one. Answers the plane through both fronts.
plane round_run::level_fronts() {
  QELposition const left_front = coedge_start_pos(left_);
  QELposition const right_front = coedge_end_pos(right_);
  QELvector const left_way = -coedge_start_dir(left_);
  QELvector const right_way = coedge_end_dir(right_);
  auto const cut = [&](COEDGE const* coedge, plane const& cutter) {
    double param = 0.0;
    QELposition position;
    if (edge_x_plane(coedge->edge(), cutter, tolerance_, param, position)) split_edge(coedge->edge(), param, position);
  };
  double const lead = left_lead();
  if (lead > tolerance_) {
    // The coedge behind is not cut, so `previous` from it finds the rear part, or the whole coedge
    // if the plane met nothing. The cutter's normal adds the directions on both sides of the joint
    // in the right spring, which evens out a bend there.
    COEDGE const* const behind = left_->next();
    cut(left_, plane(right_front, right_way + coedge_start_dir(right_->next())));
    left_ = behind->previous();
    return {right_front, right_way};
  }
  if (lead < -tolerance_) {
    COEDGE const* const behind = right_->previous();
    cut(right_, plane(left_front, left_way - coedge_end_dir(left_->previous())));
    right_ = behind->next();
    return {left_front, left_way};
  }
  QELvector const chord = right_front - left_front;
  // The normal is square to the chord, so the plane holds both fronts. Ways that add up to (0, 0,
  // 2) and a chord of (3, 0, 0) give (0, 0, -18), which points back down the blend.
  return {left_front + chord / 2, cross(cross(left_way + right_way, chord), chord)};
}

bool round_run::walk(std::vector<COEDGE*> const& lefts, std::vector<COEDGE*> const& rights, bool open_at_end) {
  left_ = lefts.back();
  right_ = rights.front();
  // Cuts replace coedges, so the end of the walk is known by its vertices.
  VERTEX const* const left_goal = lefts.front()->start();
  VERTEX const* const right_goal = rights.back()->end();
  // Each pass finishes with at least one coedge of the two lists, so their joint length is enough
  // and also keeps the walk from going on for ever.
  for (std::size_t steps = lefts.size() + rights.size(); steps > 0; --steps) {
    if (left_->face() != right_->face()) break;
    bool const left_done = left_->start() == left_goal;
    bool const right_done = right_->end() == right_goal;
    if (left_done && right_done)
      return declare(left_->face(), face_across(left_), face_across(right_), section_between(left_, right_),
                     open_at_end);

    bool const changes = (!left_done && support_changes(left_, left_->previous())) ||
                         (!right_done && support_changes(right_, right_->next()));
    if (!changes || dot(coedge_start_dir(left_), coedge_end_dir(right_)) >= 0.0) {
      // The side that lags moves on, unless it has reached its goal, so that the fronts stay
      // abreast.
      if (right_done || (!left_done && left_lead() < 0.0))
        left_ = left_->previous();
      else
        right_ = right_->next();
      continue;
    }

    plane const cutter = level_fronts();
    if (left_->start() == left_goal || right_->end() == right_goal) break;
    // Taken before the cut, which comes between these coedges and their neighbours.
    COEDGE* const next_left = left_->previous();
    COEDGE* const next_right = right_->next();
    FACE* const piece = split_face(right_, left_, cutter, std::max(tolerance_, QELresabs));
    declare(piece, face_across(left_), face_across(right_), section_between(left_, right_), false);
    left_ = next_left;
    right_ = next_right;
  }
  TRACE_DECISION("\n\t\tl and r coedges not in the same face");
  return false;
}

}  // namespace

bool set_exp_co_ro_ffbl_att(ENTITY_LIST const& start_coeds, ENTITY_LIST const& end_coeds, ENTITY_LIST const& left_coeds,
                            ENTITY_LIST const& right_coeds, double radius, double len_tol, ENTITY_LIST& faces_found) {
  TRACE_DECISION("\n\tset_exp_co_ro_ffbl_att called\n\t\tgiven_bl_radius=", radius, "\n\t\tlen_tol=", len_tol);
  FACE* const left = get_face_from_coeds(left_coeds);
  FACE* const right = get_face_from_coeds(right_coeds);
  FACE* const start = get_face_from_coeds(start_coeds);
  FACE* const end = get_face_from_coeds(end_coeds);
  FACE* const face = left && (left == right || left == start || left == end) ? left
                     : right && (right == start || right == end)             ? right
                     : start == end                                          ? start
                                                                             : nullptr;
  // `start` and `end` may be null; the blend is then declared open at that end.
  if (!face || !left || !right) {
    TRACE_DECISION("\n\t\tno face is common to two lists");
    return false;
  }
  // At least one spring must lie on the face, because its coedges give the place and direction of
  // the section.
  if (left != face && right != face) {
    TRACE_DECISION("\n\t\tcannot have both left and right faces remote");
    return false;
  }

  round_run run(radius, len_tol, !start, faces_found);
  std::vector<COEDGE*> const lefts = left_coeds.array<COEDGE>();
  std::vector<COEDGE*> const rights = right_coeds.array<COEDGE>();
  if (left != face) {
    TRACE_DECISION("\n\t\tremote left face is ", left);
    COEDGE const* const spring = rights.back();
    piece_section const section{coedge_mid_pos(spring), coedge_mid_dir(spring), get_nor_from_coeds(left_coeds),
                                coedge_mid_norm(spring)};
    return run.declare(face, left, face_across(spring), section, !end);
  }
  if (right != face) {
    TRACE_DECISION("\n\t\tremote right face is ", right);
    COEDGE const* const spring = lefts.front();
    // The left spring runs down the blend, hence the minus sign on its direction.
    piece_section const section{coedge_mid_pos(spring), -coedge_mid_dir(spring), coedge_mid_norm(spring),
                                get_nor_from_coeds(right_coeds)};
    return run.declare(face, face_across(spring), right, section, !end);
  }
  return run.walk(lefts, rights, !end);
}

}  // namespace qel
