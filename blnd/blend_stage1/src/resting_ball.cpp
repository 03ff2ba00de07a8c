/*
 * Finds where the ball of a blend rests when it leaves one of its faces for an edge or for the
 * face beyond. A section plane is followed to the edge where it leaves the face, and a point on an
 * edge becomes a circle of possible ball centres about it. That circle is then searched for a ball
 * that touches the opposite face, or solved together with a second edge. Rolling on to a next face
 * tries the two faces first and the facing edge after that. Trials exchange the faces of the blend
 * itself and put them back when they end.
 */
#include "blnd/blend_stage1/src/resting_ball.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/blend_cross_curve.hpp"
#include "blnd/blend_stage1_proto/narrow_supports.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A search that has not settled after this many steps counts as failed.
constexpr int max_ball_steps = 10;

// The edge's coedge in the face, else its partner.
COEDGE* coedge_in(FACE const* face, EDGE const* edge) {
  COEDGE* const coedge = edge->coedge();
  return coedge && coedge->face() != face && coedge->partner() ? coedge->partner() : coedge;
}

// Turns a parameter of the edge into one of the coedge, and back again: 0.3 on the edge is -0.3 on
// a reversed coedge.
double by_sense(COEDGE const* coedge, double edge_param) {
  return coedge->sense() == REVERSED ? -edge_param : edge_param;
}

// Gives a parameter of the edge, not of its curve. Followed by by_sense, a reversed coedge on a
// reversed edge gets the curve's value back: 2 becomes -2 and then 2.
double param_on(EDGE const* edge, QELposition const& point) {
  double const t = edge->geometry()->equation().param(point);
  return edge->sense() == REVERSED ? -t : t;
}

// A crossing of the section plane with the boundary, seen from the edge by which the plane came in.
struct section_exit {
  edge_face_int const* record;
  double height;     // Into the face, square to that edge; for one that is far away, the less the better.
  double alignment;  // With that edge.
  bool adjacent;     // On a neighbour of that edge.
  double distance;
};

class exit_chooser {
 public:
  // The entry is held by reference, so the crossings it belongs to must outlive the chooser. Its
  // edge must have a coedge, since that is read at once.
  exit_chooser(FACE const* face, edge_face_int const& entry, double size)
      : face_(face), entry_(entry), size_(size), entry_coedge_(coedge_in(face, entry.edge)) {
    double const s = by_sense(entry_coedge_, entry.param);
    along_ = coedge_param_dir(entry_coedge_, s);
    inwards_ = normalise(cross(coedge_param_outdir(entry_coedge_, s), along_));
  }

  section_exit describe(edge_face_int const& record) const {
    QELvector const step = record.int_point - entry_.int_point;
    double height = dot(step, inwards_);
    // Distant crossings that lie inwards get a negative height. With a size of 5, a height of 8 at
    // distance 10 becomes -8, less than a height of 1 close by.
    if (step.len() > size_ && height > 0.0) height = -height;
    bool const by_face = sections_leave_a_face_as_it_sees_them();
    COEDGE const* coedge = by_face ? coedge_in(face_, record.edge) : record.edge->coedge();
    double const s = by_face ? by_sense(coedge, record.param) : record.param;
    bool const adjacent = coedge == entry_coedge_->next() || coedge == entry_coedge_->previous();
    return {&record, height, std::fabs(dot(along_, coedge_param_dir(coedge, s))), adjacent, step.len()};
  }

  // Beside a straight edge the face ends where the plane first crosses the loop by which it came in. Holes may lie on
  // the way there.
  void drop_what_lies_beyond_a_gap(std::vector<edge_face_int const*>& exits) const {
    if (!is_linear_edge(entry_.edge)) return;
    double end = std::numeric_limits<double>::infinity();
    for (edge_face_int const* exit : exits) {
      bool const is_end = coedge_in(face_, exit->edge)->loop() == entry_coedge_->loop() ||
                          ends_face_all_along(exit->edge, entry_coedge_);
      if (!is_end) continue;
      // Crossings level with the edge or behind it set no end, or the whole face would be cut off
      // at its start. With crossings of the own loop at 4 and 9 and a hole at 2, the end is 4: 9
      // is dropped and 2 stays.
      if (double const way = way_inwards(*exit); way > QELresabs) end = std::min(end, way);
    }
    std::erase_if(exits, [&](edge_face_int const* exit) { return way_inwards(*exit) > end + QELresabs; });
  }

  // Along its axis, the plane cuts a shaft in two lines, and stays on the one by which it came in.
  void drop_what_lies_on_the_far_side(std::vector<edge_face_int const*>& exits, plane const& section) const {
    surface const& own = face_->geometry()->equation();
    if (!is_cone(&own)) return;
    ellipse const& base = as<cone>(own).base;
    // A plane parallel to the axis cuts a cylinder in two lines wherever it passes through it, but
    // a tapering cone only if it holds the axis, hence the further test on the base centre.
    bool const along_axis = std::fabs(dot(base.normal, section.normal)) < QELresnor &&
                            (is_cylinder(&own) || std::fabs(section.signed_distance(base.centre)) < QELresabs);
    QELvector const outwards = cross(base.normal, section.normal);
    auto const side = [&](edge_face_int const& record) { return dot(record.int_point - base.centre, outwards); };
    auto const is_far = [&](edge_face_int const* exit) { return side(entry_) * side(*exit) < 0.0; };
    // If all exits lie on the far side they are kept, so that the list never runs empty here.
    if (along_axis && !std::ranges::all_of(exits, is_far)) std::erase_if(exits, is_far);
  }

  bool prefers(section_exit const& candidate, section_exit const& best) const {
    bool const by_face = sections_leave_a_face_as_it_sees_them();
    bool const same_edge = candidate.record->edge == best.record->edge;
    // Round a boss that tapers, the far side of the rim is the higher one.
    if (by_face && same_edge) return candidate.distance < best.distance;
    // Where the section runs through a corner its two edges are alike, and rounding must not choose between them.
    if (candidate.height > best.height + QELresabs) return true;
    if (by_face && best.adjacent && !candidate.adjacent) return true;
    if (candidate.height < best.height - QELresabs) return false;
    // The heights agree within the resolution by now, so the edge more nearly parallel to the
    // entry edge wins. The alignment is an absolute cosine, so coedges that run opposite ways
    // count as parallel.
    return candidate.alignment > best.alignment + QELresnor;
  }

 private:
  double way_inwards(edge_face_int const& record) const { return dot(record.int_point - entry_.int_point, inwards_); }

  FACE const* face_;
  edge_face_int const& entry_;
  double size_;
  COEDGE* entry_coedge_;
  QELunit_vector along_;
  QELunit_vector inwards_;
};

edge_face_int const* nearest_to(QELposition const& root, std::vector<edge_face_int const*> const& records) {
  if (records.empty()) return nullptr;
  return *std::ranges::min_element(records, {},
                                   [&](edge_face_int const* record) { return (record->int_point - root).len_sq(); });
}

var_blend_spl_sur const* variable_surface(ATTRIB_FFBLEND const* att) {
  auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  return variable ? variable->blend_splsur() : nullptr;
}

QELposition section_point_at(ATTRIB_FFBLEND const* att, double t) {
  // Without a variable surface to measure on, t is read as a parameter of the blended edge, which
  // must then exist.
  var_blend_spl_sur const* blend_surface =
      converted_blends_are_measured_on_their_defining_curve() ? variable_surface(att) : nullptr;
  return blend_surface ? blend_surface->def_curve().eval_position(t) : edge_param_pos(att->blended_edge(), t);
}

bool within_face(QELposition const& point, FACE* face, QELpar_pos const& uv) {
  point_face_containment const where = point_in_face(point, face, NULL_REF, uv);
  return where == point_inside_face || where == point_boundary_face;
}

// A face that goes right round is touched again on its other side.
bool is_beyond_axis(surface const& turned, QELposition const& foot, QELposition const& section_point) {
  auto const is_beyond = [&](QELposition const& centre, QELunit_vector const& axis) {
    QELvector const outwards = section_point - centre;
    // Taking away the part along the axis leaves the radial direction to the section point. With
    // the z axis through the origin, a section point at (5, 0, 3) and a foot at (-4, 0, 1) give
    // -20, so the foot is beyond.
    return dot(foot - centre, outwards - dot(outwards, axis) * axis) < 0.0;
  };
  if (is_cone(&turned)) return is_beyond(as<cone>(turned).base.centre, as<cone>(turned).base.normal);
  return is_torus(&turned) && is_beyond(as<torus>(turned).centre, as<torus>(turned).normal);
}

// A ball on the circle, and where it would touch the face.
struct ball_candidate {
  QELposition centre;
  surface_foot foot;
  QELunit_vector spine_dir;
  bool agrees;
};

// Looks for a ball that is centred on the circle and touches one face of the blend. The circle and
// the direction are held by reference and must outlive the search. A direction of zero length
// leaves open which way the blend runs; one that is set rules out balls that run against it.
// Centre and direction are written only on success.
class edge_face_search {
 public:
  edge_face_search(ATTRIB_FFBLEND* att, ellipse const& circle, bool right_face, QELunit_vector& direction)
      : face_(att->side_face(right_face ? right_side : left_side)),
        surface_(outward_surface(face_)),
        circle_(circle),
        offset_(att->convex() ? -circle.major_axis_length() : circle.major_axis_length()),
        flipped_(!right_face),
        direction_(direction) {}

  // Each step puts the ball on the tangent plane at the last contact.
  bool find(QELposition const& start, QELposition const& section_point, QELposition& centre) {
    surface_foot contact = surface_->find_foot(start);
    for (int step = 0; step < max_ball_steps; ++step) {
      // This is the centre of a ball that touches the surface exactly at the last contact; the
      // offset is negative for a convex blend, against the outward normal. On a plane the second
      // step settles it, since the foot of the first ball leads straight back to that ball.
      QELposition const wanted = contact.point + offset_ * contact.normal;
      std::optional<ball_candidate> const ball = choose(candidates(wanted, contact.normal), wanted, section_point);
      if (!ball) return false;
      if (same_point(ball->centre, wanted)) {
        // The surface goes on past the face, so a ball that touches it must also have its foot
        // within the face or on its boundary.
        if (!within_face(ball->foot.point, face_, ball->foot.uv)) return false;
        centre = wanted;
        if (direction_.len_sq() == 0.0) direction_ = ball->spine_dir;
        return true;
      }
      // The contact no longer moves although the ball is off the wanted centre, so further steps
      // would only repeat this one.
      if ((ball->foot.point - contact.point).len() < QELresmch) return false;
      contact = ball->foot;
    }
    return false;
  }

 private:
  std::vector<ball_candidate> candidates(QELposition const& wanted, QELunit_vector const& normal) const {
    // A ball at the very end of the half circle counts, however the body is turned. Just below an acute corner it may
    // lie a little beyond, up to where it would touch the face at the corner itself.
    QELunit_vector const square = normalise(offset_ * normal);
    double const at_corner = std::acos(std::clamp(dot(square, normalise(circle_.major_axis)), -1.0, 1.0));
    // Parameter 0 of the circle points towards the ball, so the range is even about it. It covers
    // 90 degrees each way, or 100 if the corner itself needs 100, and the resolution is divided by
    // the radius to turn a length into an angle.
    double const quarter_turn = std::max(std::numbers::pi / 2, at_corner) + QELresabs / circle_.major_axis_length();
    std::vector<ball_candidate> found;
    curve_surf_list const hits =
        int_ell_pla(circle_, plane(wanted, normal), curve_bounds(QELinterval(-quarter_turn, quarter_turn)));
    for (curve_surf_int const& hit : records_of(hits)) {
      if (std::fabs(hit.param) >= quarter_turn) continue;
      ball_candidate ball{hit.int_point, surface_->find_foot(hit.int_point), {}, false};
      // The cross product changes sign between the two faces, so it is turned round for the left
      // one to give the same direction along the blend from either side. It vanishes when the ball
      // touches the face in line with the resting edge, and such a ball agrees with any direction.
      ball.spine_dir = normalise(cross(ball.foot.normal, circle_.centre - hit.int_point));
      if (flipped_) ball.spine_dir = -ball.spine_dir;
      ball.agrees =
          direction_.len_sq() == 0.0 || ball.spine_dir.len_sq() == 0.0 || dot(ball.spine_dir, direction_) > 0.0;
      found.push_back(ball);
    }
    return found;
  }

  std::optional<ball_candidate> choose(std::vector<ball_candidate> balls, QELposition const& wanted,
                                       QELposition const& section_point) const {
    bool const two = farther_of_two_balls_is_taken() && balls.size() >= 2;
    if (two) {
      // Only the first two balls are weighed. Both filters below step back if they would remove
      // everything, so they choose between balls but never reject the last.
      balls.resize(2);
      std::erase_if(balls, [&](ball_candidate const& ball) {
        return !ball.agrees || ball.spine_dir.len_sq() == 0.0 || !within_face(ball.foot.point, face_, ball.foot.uv);
      });
      auto const is_far = [&](ball_candidate const& ball) {
        return is_beyond_axis(*surface_, ball.foot.point, section_point);
      };
      if (!std::ranges::all_of(balls, is_far)) std::erase_if(balls, is_far);
      auto const is_behind = [&](ball_candidate const& ball) { return is_behind_edge(ball.foot.point, section_point); };
      if (!std::ranges::all_of(balls, is_behind)) std::erase_if(balls, is_behind);
    } else {
      std::erase_if(balls, [](ball_candidate const& ball) { return !ball.agrees; });
    }
    if (balls.empty()) return std::nullopt;
    return *std::ranges::min_element(balls, {}, [&](ball_candidate const& ball) {
      // Of two balls, the one farther from the section point wins, hence the minus sign. Otherwise
      // the one nearest the wanted centre keeps the steps converging.
      return two ? -(ball.centre - section_point).len() : (ball.centre - wanted).len();
    });
  }

  // A cylinder along the edge on which the ball rests is touched on both sides of that, by two balls that are alike.
  bool is_behind_edge(QELposition const& foot, QELposition const& section_point) const {
    if (!is_cylinder(surface_.get())) return false;
    ellipse const& base = as<cone>(*surface_).base;
    // Square to the cylinder's axis and to the line from the axis to the resting edge, so the sign
    // of a product with it tells the sides of the plane through both apart.
    QELvector const sideways = cross(base.normal, circle_.centre - base.centre);
    double const side = dot(foot - base.centre, sideways), own_side = dot(section_point - base.centre, sideways);
    // Both products carry the length of sideways, so the tolerance is scaled by it too. A foot or
    // section point almost in the dividing plane belongs to neither side and is not called behind.
    return side * own_side < 0.0 && std::min(std::fabs(side), std::fabs(own_side)) > QELresfit * sideways.len();
  }

  FACE* face_;
  std::unique_ptr<surface> surface_;
  ellipse const& circle_;
  double offset_;
  bool flipped_;
  QELunit_vector& direction_;
};

void set_side_face(ATTRIB_FFBLEND* att, blend_side side, FACE* face) {
  side == left_side ? att->set_left_face(face) : att->set_right_face(face);
}

// The surface was made for the faces the blend had then, so it must go whenever these are
// exchanged; ball_radius has it made again on demand.
void forget_variable_surface(ATTRIB_FFBLEND* att) {
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(att)) variable->set_blend_splsur(nullptr);
}

// The blend's faces, put back at the end of a trial.
class face_trial {
 public:
  // Taking the faces down here and restoring them in the destructor covers every way out of a
  // trial, exceptions included. The attribute must outlive this object.
  explicit face_trial(ATTRIB_FFBLEND* att) : att_(att), left_(att->left_face()), right_(att->right_face()) {}
  ~face_trial() {
    if (att_->left_face() != left_) att_->set_left_face(left_);
    if (att_->right_face() != right_) att_->set_right_face(right_);
  }

 private:
  ATTRIB_FFBLEND* att_;
  FACE* left_;
  FACE* right_;
};

// Both contacts must lie strictly inside their faces. The surface is dropped beforehand so that
// the trial sees its own faces, and afterwards so that nothing built on them remains. The caller's
// centre changes only if the ball fits.
bool runs_on(ATTRIB_FFBLEND* att, double t, QELposition& centre) {
  forget_variable_surface(att);
  QELposition found;
  point_face_containment left = point_unknown_face, right = point_unknown_face;
  bool const fits =
      find_ff_spine(att, t, found, left, right) && left == point_inside_face && right == point_inside_face;
  forget_variable_surface(att);
  if (fits) centre = found;
  return fits;
}

support_entity const* touched_support(ATTRIB_FFBLEND const* att, FACE const* face) {
  support_entity const* match = nullptr;
  support_entity const* support = att->support_stack() ? att->support_stack()->supports() : nullptr;
  for (; support; support = support->next()) {
    // The walk goes on to the end of the list, so the last support for the face is the one used.
    if (support->entity == face) match = support;
  }
  if (!match) return nullptr;
  COEDGE const* const own = att->blended_edge() ? att->blended_edge()->coedge(face) : nullptr;
  bool const touched = std::ranges::any_of(match->contacts(), [&](blend_int const* contact) {
    if (!edges_are_blended_in_one_piece()) return in_or_on(contact->before()) || in_or_on(contact->after());
    if (own && contact->next() && is_past_mitre(own, contact->point(), contact->next()->point())) return false;
    // Not just where the next blend along the edge begins.
    return contact->after() == bl_cont_in &&
           (!contact->next() || contact->next()->param() - contact->param() > QELresfit);
  });
  return touched ? match : nullptr;
}

// The line may bound the face, which then carries the ball all the same.
bool is_held_to_line(ATTRIB_FFBLEND const& att, blend_surface_side side) {
  auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(&att);
  var_blend_spl_sur const* const swept = variable ? variable->blend_splsur() : nullptr;
  return swept && swept->support(side).has_holdline();
}

// Whether the ball touches the face there.
bool is_beyond_axis(ATTRIB_FFBLEND const* att, double t, FACE const* face, QELposition const& centre) {
  surface const& turned = face->geometry()->equation();
  return is_beyond_axis(turned, turned.find_foot(centre).point, section_point_at(att, t));
}

}  // namespace

// The curvature of the face across the edge at the point, signed so that a positive value bends
// towards the ball whether the blend is convex or concave.
double bend_towards_ball(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point) {
  QELunit_vector const along = coedge_param_dir(coedge, by_sense(coedge, param_on(coedge->edge(), point)));
  double const bend = outward_surface(coedge->face())->point_cross(point, along);
  return att->convex() ? bend : -bend;
}

double widest_ball_on(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point) {
  if (!is_convex_kind(att->cvxty()) && !is_concave_kind(att->cvxty())) return 0.0;
  double const bend = bend_towards_ball(att, coedge, point);
  // A face that is flat or bends away can take a ball of any size, and testing for that first
  // avoids dividing by zero. A bend of 0.25 allows a radius up to 4.
  return bend < QELresmch ? std::numeric_limits<double>::infinity() : 1.0 / bend;
}

bool can_carry(ATTRIB_FFBLEND const* att, COEDGE* coedge, QELposition const& point, double radius) {
  // The ball must be smaller than the limit by more than the resolution: where that is 4, a radius
  // of 4 is refused. A blend that is neither convex nor concave has limit 0 and carries nothing.
  return widest_ball_on(att, coedge, point) > radius + QELresabs;
}

// False means only that a containment could not be determined. If no cross curve can be made the
// answer is true with both sides outside, so callers have to look at left and right as well.
bool find_ff_spine(ATTRIB_FFBLEND* att, double t, QELposition& centre, point_face_containment& left,
                   point_face_containment& right) {
  left = right = point_outside_face;
  std::unique_ptr<curve> section;
  QELpar_pos left_uv, right_uv;
  if (make_blend_cross_curve(att, t, section, centre, left_uv, right_uv) != cross_curve_done || !section) return true;
  QELinterval const range = section->param_range();
  // The section runs from the contact on the left face to the one on the right, so its two ends
  // are the points to test.
  left = point_in_face(section->eval_position(range.start_pt()), att->left_face(), NULL_REF, left_uv);
  if (left == point_unknown_face) return false;
  right = point_in_face(section->eval_position(range.end_pt()), att->right_face(), NULL_REF, right_uv);
  if (left == point_boundary_face && is_held_to_line(*att, blend_left)) left = point_inside_face;
  if (right == point_boundary_face && is_held_to_line(*att, blend_right)) right = point_inside_face;
  return right != point_unknown_face;
}

edge_face_ptr find_best_edge_int(FACE* face, plane const& section, double size, EDGE* excluded) {
  bool coincident = false;
  edge_face_ptr const crossings = face_edges_approx(face).int_with_plane(section, coincident);
  // A plane that coincides with an edge has no single crossing there, so no exit is named.
  if (coincident) return nullptr;

  std::vector<edge_face_int const*> entries, exits;
  for (edge_face_int const& record : records_of(crossings)) {
    (record.edge == excluded ? entries : exits).push_back(&record);
  }
  edge_face_int const* best = nearest_to(section.root_point, exits);
  edge_face_int const* entry = nearest_to(section.root_point, entries);
  // Without an entry there is no inward direction to judge by, and the exit nearest the root point
  // stands.
  if (entry && exits.size() > 1) {
    exit_chooser const chooser(face, *entry, size);
    chooser.drop_what_lies_beyond_a_gap(exits);
    chooser.drop_what_lies_on_the_far_side(exits, section);
    std::optional<section_exit> chosen;
    for (edge_face_int const* record : exits) {
      if (!record->edge->geometry()) continue;
      section_exit const candidate = chooser.describe(*record);
      if (!chosen || chooser.prefers(candidate, *chosen)) chosen = candidate;
    }
    // Neither of the two drops can empty the list, so there is a first exit to fall back on when
    // no exit has an edge with geometry.
    best = chosen ? chosen->record : exits.front();
  }
  // The crossings are released on return, so the chosen record is copied.
  return best ? make_handle<edge_face_int>(*best) : nullptr;
}

// Gives 0 when no radius can be had, which callers must treat as failure. For a variable blend
// this may build and calibrate its surface, so the attribute can change.
double ball_radius(ATTRIB_FFBLEND* att, blend_side side, double t) {
  if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att)) return round->radius();
  auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  if (!variable) return 0.0;
  variable->make_blend_surf();
  variable->calibrate_radius(nullptr, nullptr);
  if (!variable->blend_splsur()) return 0.0;
  return std::fabs(variable->blend_splsur()->radius(t, index_of(side)));
}

std::unique_ptr<ellipse> ellipse_about_edge_pt(ATTRIB_FFBLEND* att, EDGE* edge, blend_side side,
                                               QELposition const& point, QELposition const& section_point, double t) {
  // On the blended edge itself, rounding would say where the ball is.
  if (!edge || !edge->geometry() || same_point(point, section_point)) return nullptr;
  COEDGE const* coedge = coedge_in(att->side_face(side), edge);
  QELunit_vector const along = coedge_param_dir(coedge, by_sense(coedge, param_on(edge, point)));
  // Square to the edge and to the line from the section point. The coedge is taken in the side's
  // own face because its direction decides the sign, which a convex blend turns round.
  QELunit_vector towards_ball = normalise(cross(normalise(point - section_point), along));
  if (att->convex()) towards_ball = -towards_ball;
  double const radius = ball_radius(att, side, t);
  // Written as a negated comparison so that a radius that is not a number is refused as well.
  if (!(radius > 0.0) || towards_ball.len_sq() == 0.0) return nullptr;
  // The circle lies square to the edge, with parameter 0 towards the ball. The search for a face
  // contact and the start of the edge-edge solution both rely on this.
  return std::make_unique<ellipse>(point, along, radius * towards_ball);
}

bool relax_ef_bl_spine(ATTRIB_FFBLEND* att, double t, QELposition const& start, ellipse const* circle,
                       QELposition& centre, QELunit_vector& direction, bool right_face) {
  if (!circle || !att->blended_edge()) return false;
  return edge_face_search(att, *circle, right_face, direction).find(start, section_point_at(att, t), centre);
}

bool roll_onto_next_face(ATTRIB_FFBLEND* att, double t, COEDGE* coedge, QELposition const& point, double radius,
                         blend_side side, facing_supports const& facing, QELposition& centre, QELunit_vector& direction,
                         bool& on_edge) {
  on_edge = false;
  FACE* const next = coedge->face();
  if (!next || !next->geometry() || !can_carry(att, coedge, point, radius)) return false;

  // The steps below read the faces from the attribute, so the next face has to be set there for
  // the trial. The old faces come back on every return.
  face_trial const restore(att);
  set_side_face(att, side, next);
  if (facing.face) {
    set_side_face(att, opposite(side), facing.face);
    // A ball that rests on both faces is preferred, and on_edge then stays false. If it does not
    // fit, centre is unchanged and can still serve as the resting place below.
    if (runs_on(att, t, centre)) return true;
  }
  if (!facing.edge) return false;
  QELposition const resting = centre;
  // The first search may fill in the direction, so the second one starts from the value before it.
  QELunit_vector const direction_before = direction;
  on_edge = relax_ef_bl_spine(att, t, point, facing.circle, centre, direction, side == right_side);
  if (!on_edge || !is_beyond_axis(att, t, next, centre)) return on_edge;
  // A ball that is wider than a turned face would be beyond the axis of that, if it went straight in from the edge.
  // Where it rests now, it is still on this side.
  if (std::fabs(distance(resting, facing.circle->centre) - radius) > QELresfit) return true;
  QELposition near = resting;
  QELunit_vector near_direction = direction_before;
  // The second search replaces the first result only if its ball stays on the near side of the
  // axis. Otherwise the first one stands, and the answer is true either way.
  if (relax_ef_bl_spine(att, t, resting, facing.circle, near, near_direction, side == right_side) &&
      !is_beyond_axis(att, t, next, near)) {
    centre = near;
    direction = near_direction;
  }
  return true;
}

// Applies to constant rounds between two planes, where the face next to a touched support is a
// cylinder. The faces and their geometry are read unchecked, and first and second are set only on
// success.
bool special_case_ff_to_ee(ATTRIB_FFBLEND* att, COEDGE* coedge, double t, ENTITY*& first, ENTITY*& second,
                           QELposition& centre) {
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  FACE* const support = coedge->partner() ? coedge->partner()->face() : nullptr;
  if (!round || !support || !touched_support(att, support)) return false;
  blend_side const side = support == att->left_face() ? left_side : right_side;
  FACE* const other = att->side_face(opposite(side));

  surface const& next = coedge->face()->geometry()->equation();
  surface const& own = support->geometry()->equation();
  surface const& facing = other->geometry()->equation();
  if (!is_plane(&own) || !is_plane(&facing) || !is_cylinder(&next)) return false;
  auto const& own_plane = as<plane>(own);
  auto const& facing_plane = as<plane>(facing);
  auto const& tube = as<cone>(next);
  double const triple = dot(tube.base.normal, cross(own_plane.normal, facing_plane.normal));
  // The triple product reaches 1 only if the planes are square to each other and the cylinder runs
  // along the line in which they meet. Planes at 60 degrees give at most 0.87 and are refused.
  if (std::fabs(triple) <= 1.0 - QELresabs) return false;
  if (std::fabs(facing_plane.signed_distance(tube.base.centre)) >= round->radius()) return false;

  std::unique_ptr<curve> section;
  if (make_blend_cross_curve(att, t, section, centre) != cross_curve_done) return false;
  first = att->left_face();
  second = side == left_side ? att->right_face() : support;
  return true;
}

// The ball that is sought lies between the two that touch the faces. In the plane of both edges there is no telling to
// which side it should go.
EDGE_EDGE_SPINE_RELAX::EDGE_EDGE_SPINE_RELAX(ellipse const& circle, EDGE const* edge, ellipse const& facing)
    : RELAX(2),
      circle_(&circle, circle.param_range()),
      edge_(&edge->geometry()->equation(), edge->curve_range()),
      on_circle_(&circle_, circle.foot_param(circle.centre + circle.major_axis + facing.major_axis)),
      on_edge_(&edge_, edge->geometry()->equation().param(facing.centre)),
      radius_(facing.major_axis_length()) {}

// Converging is not enough: the solution must also lie within the bounds of both the circle and
// the edge.
bool EDGE_EDGE_SPINE_RELAX::find_centre() { return relax() && cvec_in_cu(on_circle_) && cvec_in_cu(on_edge_); }

// In terms of the radius, or beside a vast one rounding would outweigh the resolution.
void EDGE_EDGE_SPINE_RELAX::eval_f() {
  f[0] = 2.0 * (gap().len() - radius_);
  // Zero when the line from the edge to the centre is square to the edge. Together with the
  // distance above, this makes the ball touch the edge, not cut it. The radius must be positive.
  f[1] = dot(gap(), on_edge_.Pt()) / radius_;
}

void EDGE_EDGE_SPINE_RELAX::eval_df() {
  QELunit_vector const away = normalise(gap());
  // Columns follow the unknowns: 0 for the circle's parameter, 1 for the edge's. The second is
  // negative because moving along the edge shifts the far end of the gap. The gap must not be
  // zero, or it has no direction.
  df[0][0] = 2.0 * dot(away, on_circle_.Pt());
  df[0][1] = -2.0 * dot(away, on_edge_.Pt());
  df[1][0] = dot(on_circle_.Pt(), on_edge_.Pt()) / radius_;
  df[1][1] = (dot(gap(), on_edge_.Ptt()) - on_edge_.Pt().len_sq()) / radius_;
}

void EDGE_EDGE_SPINE_RELAX::overwrite(double const* x) {
  on_circle_.overwrite(x[0]);
  on_edge_.overwrite(x[1]);
}

void EDGE_EDGE_SPINE_RELAX::initialize_params(double* x) {
  x[0] = on_circle_.t();
  x[1] = on_edge_.t();
}

void EDGE_EDGE_SPINE_RELAX::eval_param_ranges(double* lengths) {
  lengths[0] = circle_.range().length();
  lengths[1] = edge_.range().length();
}

bool EDGE_EDGE_SPINE_RELAX::positions_equal() { return std::fabs(gap().len() - radius_) < QELresabs; }

// Beside a vast radius rounding keeps the centre moving when nothing is left to gain.
bool EDGE_EDGE_SPINE_RELAX::test_success(double moved) {
  // About 3.6e-15, taken relative to the radius: beside a radius of 1e6 the distance term may be
  // off by 3.6e-9. The second term is measured against the edge's tangent, so its limit is in
  // effect an angle.
  constexpr double noise = 16.0 * std::numeric_limits<double>::epsilon();
  bool const exact = std::fabs(f[0]) <= noise * radius_ && std::fabs(f[1]) <= noise * on_edge_.Pt().len();
  return exact || RELAX::test_success(moved);
}

QELposition EDGE_EDGE_SPINE_RELAX::av_pos() {
  // Halfway between the centre on the circle and the point one radius from the edge in the same
  // direction; the two meet once the solution is reached.
  return interpolate(0.5, on_circle_.P(), on_edge_.P() + radius_ * normalise(gap()));
}

}  // namespace qel
