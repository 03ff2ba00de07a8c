#include "blnd/blend_stage1/src/ridge_rolling.hpp"

#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The curve along which a blend's sections are counted, where it runs on its own edge.
class section_track {
 public:
  explicit section_track(ATTRIB_FFBLEND* blend) {
    auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
    EDGE const* const edge = blend->blended_edge();
    path_ = variable ? &variable->def_curve()->equation() : &edge->geometry()->equation();
    against_ = variable ? variable->reversed() : edge->sense() == REVERSED;
    range_ = variable ? variable->base_v_range() : edge->param_range();
  }

  std::array<double, 2> ends() const { return {range_.start_pt(), range_.end_pt()}; }
  double beside(QELposition const& point) const {
    double const foot = path_->foot_param(point);
    return reduce_to_range(range_, path_->param_period(), against_ ? -foot : foot);
  }
  bool is_beside(QELposition const& point) const { return range_.contains(beside(point), -QELresnor); }
  // Whether the coedge of a cap leads along the blend rather than across it.
  bool is_followed_by(COEDGE const* cap) const {
    QELvector const chord = cap->end_pos() - cap->start_pos();
    QELunit_vector const along = path_->eval_direction(path_->foot_param(coedge_mid_pos(cap)));
    return std::fabs(dot(chord, along)) > cross(chord, along).len();
  }

 private:
  curve const* path_;
  QELinterval range_;
  bool against_;
};

// Where the walls turn by as much as this, as a wall and a chamfer do, they meet at a corner.
constexpr double most_turn = QEL_PI / 4.0;

bool is_slight(face_face_int const& crossing) {
  auto const normal = [&](COEDGE const* coedge) {
    double const t = crossing.entering_param;
    return coedge_param_norm(coedge, coedge->sense() == REVERSED ? -t : t);
  };
  return dot(normal(crossing.entering), normal(crossing.entering->partner())) > std::cos(most_turn) + QELresnor;
}

// The centre of a ball that rests on the face beyond, half-way from the ridge to an end of the blended edge.
std::optional<QELposition> ball_beyond(ATTRIB_FFBLEND* blend, blend_side side, face_face_int const& crossing,
                                       double end) {
  double const t = interpolate(0.5, section_track(blend).beside(crossing.int_point), end);
  facing_supports const facing{.face = blend->side_face(opposite(side))};
  QELposition centre;
  QELunit_vector direction;
  bool on_edge = false;
  bool const found = roll_onto_next_face(blend, t, crossing.entering->partner(), crossing.int_point,
                                         ball_radius(blend, side, t), side, facing, centre, direction, on_edge);
  return found ? std::optional(centre) : std::nullopt;
}

// Whether the blended edge ends where the ridge begins, at a face that also bounds the other support there, or the next
// edge of its convexity, as where a ridge turns a corner.
bool ends_at_face_beyond(ATTRIB_FFBLEND* blend, blend_side side, face_face_int const& crossing) {
  FACE const* const beyond = crossing.entering->partner()->face();
  FACE const* const opposite_face = blend->side_face(opposite(side));
  EDGE const *const edge = blend->blended_edge(), *const ridge = crossing.entering->edge();
  return std::ranges::any_of(std::array{edge->start(), edge->end()}, [&](VERTEX const* end) {
    return (ridge->start() == end || ridge->end() == end) &&
           std::ranges::any_of(edges_around(end), [&](EDGE const* each) {
             std::vector<FACE*> const faces = faces_of(each);
             bool const goes_on = each != edge && each != ridge && bl_edge_mid_cvx(each) == blend->convex();
             return std::ranges::count(faces, beyond) > 0 && (goes_on || std::ranges::count(faces, opposite_face) > 0);
           });
  });
}

// Whether the ball comes to rest on the face beyond while it is still beside the blended edge.
bool rolls_over(ATTRIB_FFBLEND* blend, blend_side side, face_face_int const& crossing) {
  section_track const track(blend);
  if (!track.is_beside(crossing.int_point)) return false;
  // A chamfer has no ball to tell how far the face beyond reaches.
  if (is_ATTRIB_CONST_CHAMFER(blend)) return !ends_at_face_beyond(blend, side, crossing);
  double const left_at = track.beside(crossing.int_point);
  return std::ranges::any_of(track.ends(), [&](double end) {
    std::optional<QELposition> const centre = ball_beyond(blend, side, crossing, end);
    return centre && QELinterval(left_at, end).contains(track.beside(*centre), -QELresnor);
  });
}

// Whether an older round begins beyond the ridge, bends round the ball and leaves it no room.
bool lacks_room_beyond(ATTRIB_FFBLEND* blend, blend_side side, face_face_int const& crossing) {
  section_track const track(blend);
  return track.is_beside(crossing.int_point) &&
         bend_towards_ball(blend, crossing.entering->partner(), crossing.int_point) > QELresmch &&
         std::ranges::none_of(track.ends(),
                              [&](double end) { return ball_beyond(blend, side, crossing, end).has_value(); });
}

template <class Test>
std::vector<COEDGE*> slight_ridges(ATTRIB_FFBLEND* blend, Test test) {
  std::vector<COEDGE*> ridges;
  support_entity const* support = blend->support_stack() ? blend->support_stack()->supports() : nullptr;
  for (; support; support = support->next()) {
    blend_side const side = support->reversed ? left_side : right_side;
    if (support->entity != blend->side_face(side)) continue;
    for (blend_int const* contact : support->contacts()) {
      if (!as_face_contact(contact) || !contact->change()) continue;
      face_face_int const& crossing = as_face_contact(contact)->ffi();
      if (!crossing.inside_edge() || !crossing.entering->partner()) continue;
      if (is_slight(crossing) && test(blend, side, crossing)) ridges.push_back(crossing.entering);
    }
  }
  return ridges;
}

}  // namespace

std::vector<COEDGE*> ridges_rolled_over(ATTRIB_FFBLEND* blend) { return slight_ridges(blend, rolls_over); }

std::vector<COEDGE*> ridges_without_room(ATTRIB_FFBLEND* blend) { return slight_ridges(blend, lacks_room_beyond); }

void reject_lengthwise_caps(ATTRIB_BLEND* blend, BODY const* sheet) {
  auto* const round = entity_cast<ATTRIB_FFBLEND>(blend);
  if (!round || !round->blended_edge() || !round->blended_edge()->geometry()) return;
  auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(round);
  if (variable ? !variable->is_circular() : !is_ATTRIB_CONST_ROUND(round) && !is_ATTRIB_CONST_CHAMFER(round)) return;
  section_track const track(round);
  std::vector<FACE const*> caps;
  for (FACE const* face : ATTRIB_EXPBLEND::faces_made_for(round, sheet)) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (!coedge->partner() || !coedge->edge()->geometry()) continue;
      FACE const* const cap = cap_face_of(coedge->partner()->face());
      if (cap && track.is_followed_by(coedge)) caps.push_back(cap);
    }
  }
  if (caps.empty()) return;
  for (COEDGE const* ridge : ridges_rolled_over(round)) {
    if (std::ranges::count(caps, ridge->partner()->face()) > 0) bl_sys_error(BL_CAP_COMPLEX, round->owner());
  }
}

}  // namespace qel
