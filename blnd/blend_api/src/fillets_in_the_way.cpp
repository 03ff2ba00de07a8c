#include "blnd/blend_api/src/fillets_in_the_way.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

constexpr double square = 90.0;

// The radius of a constant round, or the width of a chamfer that is as wide on both sides.
std::optional<double> size_of(ATTRIB_FFBLEND const* blend) {
  if (auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend)) return round->radius();
  auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend);
  if (!chamfer || std::fabs(chamfer->left_range() - chamfer->right_range()) >= QELresabs) return std::nullopt;
  return chamfer->left_range();
}

bool is_free_edge(EDGE const* edge, bool convex) {
  ATTRIB_FFBLEND const* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
  if (!size_of(blend) || !edge->geometry()) return false;
  if (blend_edge_convexity(edge) != (convex ? convex_edge_class : concave_edge_class)) return false;
  return stop_angle_at(*blend, at_start) <= 0.0 && stop_angle_at(*blend, at_end) <= 0.0;
}

bool is_free_convex_edge(EDGE const* edge) { return is_free_edge(edge, /*convex=*/true); }

// An edge with such a blend that nothing stops, or the pieces of one. None otherwise.
std::vector<EDGE*> lone_edge(ENTITY_LIST const& blended, bool convex) {
  EDGE* const first = entity_cast<EDGE>(blended.first());
  if (!first || !is_free_edge(first, convex)) return {};
  curve const& path = first->geometry()->equation();
  auto const is_piece = [&](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (edge == first) return true;
    if (!edge || !is_free_edge(edge, convex)) return false;
    if (find_ffblend_attrib(edge)->identity() != find_ffblend_attrib(first)->identity()) return false;
    if (std::fabs(*size_of(find_ffblend_attrib(edge)) - *size_of(find_ffblend_attrib(first))) >= QELresabs)
      return false;
    return std::ranges::all_of(std::array{edge->start_pos(), edge->mid_pos(), edge->end_pos()}, [&](auto const& place) {
      return same_point(path.eval_position(path.foot_param(place)), place);
    });
  };
  return std::ranges::all_of(blended, is_piece) ? blended.array<EDGE>() : std::vector<EDGE*>{};
}

// Whether the face is hollow there, or bulges if it lies beside a concave edge, and bends more tightly than a ball of
// that radius.
bool is_fillet(FACE const* face, QELposition const& at, double radius, bool convex) {
  surface_foot const foot = face->geometry()->equation().find_foot(at, NULL_REF, {.curvatures = true});
  double const outwards = (face->sense() == FORWARD) == convex ? 1.0 : -1.0;
  return std::ranges::any_of(foot.curvatures.curvature,
                             [&](double bend) { return outwards * bend * radius < -(1.0 + QELresnor); });
}

// Whether that face has been made with the blend, as its ball rolled there from the other side.
bool is_new_fillet(FACE const* face, QELposition const& at, double radius) {
  if (!faces_made_in_turn::contain(face)) return false;
  surface_foot const foot = face->geometry()->equation().find_foot(at, NULL_REF, {.curvatures = true});
  double const outwards = face->sense() == FORWARD ? 1.0 : -1.0;
  return std::ranges::any_of(foot.curvatures.curvature,
                             [&](double bend) { return std::fabs(outwards * bend * radius + 1.0) < QELresfit; });
}

class fillet_search {
 public:
  fillet_search(EDGE const* edge, fillet_sizes sizes, bool only_new = false)
      : edge_(edge),
        convex_(blend_edge_convexity(edge) == convex_edge_class),
        only_new_(only_new),
        may_roll_on_(sizes == fillet_sizes::any),
        largest_(sizes == fillet_sizes::any ? 1.0 / QELresnor : *size_of(find_ffblend_attrib(edge))),
        path_(edge->geometry()->equation()),
        range_(edge->curve_range()),
        far_edges_{find_far_edge(left_side), find_far_edge(right_side)} {}

  std::vector<QELinterval> stretches() const {
    std::vector<QELinterval> found;
    double const reach = reach_of_blend(edge_);
    if (!std::isfinite(reach)) return found;
    QELbox const region = enlarge_box(get_edge_box(edge_), reach);
    for (blend_side const side : {left_side, right_side}) {
      for (COEDGE const* coedge : coedges_near(face_on(side), [&](QELbox const& box) { return box && region; })) {
        std::optional<double> const t = place_before(coedge, side);
        if (!t || std::ranges::any_of(found, [&](QELinterval const& known) { return covers(known, *t); })) continue;
        QELinterval const stretch(interval_finite, end_of_stretch(*t, side, -1.0), end_of_stretch(*t, side, 1.0));
        if (!may_roll_on_ && (rolls_on(stretch.start_pt(), side) || rolls_on(stretch.end_pt(), side))) return {};
        // The end of a fillet's edge may lie at the end of a stretch, or beside it.
        auto const is_known = [&](QELinterval const& known) { return covers(stretch, known.mid_pt()); };
        if (stretch.length() > QELresfit * range_.length() && std::ranges::none_of(found, is_known))
          found.push_back(stretch);
      }
    }
    return found;
  }

  // Whether one of the edge's own faces is such a fillet, or as large as the ball.
  bool lies_on_fillet(blend_side side) const {
    return lies_before(face_on(side), edge_->mid_pos(), largest_ * (1.0 + QELresfit));
  }

  bool lies_on_fillet() const { return lies_on_fillet(left_side) || lies_on_fillet(right_side); }

  // Whether the ball touches both faces there, and not the far edge of one that is narrower.
  bool has_room_at(double t) const {
    return std::ranges::all_of(std::array{left_side, right_side},
                               [&](blend_side side) { return containment(t, side) != point_outside_face; });
  }

  // The stretch of a rim may lie across the end of its range.
  bool covers(QELinterval const& stretch, double t) const {
    double const period = path_.periodic() ? path_.param_period() : 0.0;
    return std::ranges::any_of(std::array{-period, 0.0, period}, [&](double turn) { return stretch >> (t + turn); });
  }

 private:
  bool is_ring() const { return edge_->start() == edge_->end(); }
  bool lies_before(FACE const* face, QELposition const& at, double largest) const {
    return only_new_ ? is_new_fillet(face, at, *size_of(find_ffblend_attrib(edge_)))
                     : is_fillet(face, at, largest, convex_);
  }
  // An edge that runs into a fillet ends there, whichever is made first.
  bool is_across_end(FACE const* fillet) const {
    return !is_ring() && std::ranges::any_of(vertices_of(edge_), [&](VERTEX const* end) {
      return std::ranges::any_of(edges_around(end),
                                 [&](EDGE const* next) { return std::ranges::count(faces_of(next), fillet) > 0; });
    });
  }
  FACE const* face_on(blend_side side) const { return side_coedge(edge_, side)->face(); }

  std::optional<QELposition> contact_at(double t, blend_side side) const {
    std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge_, t);
    if (!contacts) return std::nullopt;
    QELposition const& contact = (*contacts)[side];
    EDGE* const far = far_edges_[opposite(side)];
    return far ? contact_beside(far, contact, path_.eval_position(t), side) : contact;
  }

  // The straight edge that ends a flat face before the ball would come to touch that, and on which it rests instead; or
  // null.
  EDGE* find_far_edge(blend_side side) const {
    if (!is_ATTRIB_CONST_ROUND(find_ffblend_attrib(edge_)) || !is_linear_edge(edge_)) return nullptr;
    if (!is_PLANE(face_on(left_side)->geometry()) || !is_PLANE(face_on(right_side)->geometry())) return nullptr;
    std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge_, range_.mid_pt());
    if (!contacts || point_in_face((*contacts)[side], face_on(side)) != point_outside_face) return nullptr;
    EDGE* const nearest = std::ranges::min(edges_of(face_on(side)), {}, [&](EDGE const* bound) {
      return closest_point_on_edge(bound, (*contacts)[side]).distance;
    });
    bool const runs_along = nearest != edge_ && is_linear_edge(nearest) &&
                            biparallel(edge_mid_dir(nearest), edge_mid_dir(edge_), QELresnor);
    return runs_along ? nearest : nullptr;
  }

  // Where a ball that rests on that edge touches the flat face on the other side.
  QELposition contact_beside(EDGE const* far, QELposition const& contact, QELposition const& root,
                             blend_side side) const {
    double const radius = *size_of(find_ffblend_attrib(edge_));
    QELunit_vector const outwards = sg_get_face_normal(face_on(side), contact), along = edge_mid_dir(far);
    QELposition const start = far->start_pos(), rest = start + dot(root - start, along) * along;
    double const depth = dot(contact - rest, outwards), above = radius - std::fabs(depth);
    return rest + depth * outwards +
           std::sqrt(std::max(0.0, radius * radius - above * above)) * normalise(contact - root);
  }

  // Where the blend reaches beyond the smooth edge of a fillet.
  std::optional<double> place_before(COEDGE const* coedge, blend_side side) const {
    EDGE* const edge = coedge->edge();
    FACE const* const beyond = face_across(coedge);
    if (edge == edge_ || !beyond || !edge->geometry()) return std::nullopt;
    bool const smooth = bl_edge_mid_smooth(edge);
    if (smooth ? !lies_before(beyond, edge->mid_pos(), largest_) : !may_be_chamfered_foot(edge)) return std::nullopt;
    if ((only_new_ || !smooth) && is_across_end(beyond)) return std::nullopt;
    for (double const share : {0.5, 0.1, 0.9, 0.0, 1.0}) {
      QELposition const place = edge_param_pos(edge, edge->param_range().interpolate(share));
      double const t = path_.foot_param(place, range_.mid_pt());
      if (!is_ring() && !(range_ >> t)) continue;
      QELposition const root = path_.eval_position(t);
      std::optional<QELposition> const contact = contact_at(t, side);
      if (!contact || distance(root, place) > distance(root, *contact) - QELresabs) continue;
      if (smooth || passes_inside(beyond, *contact, side)) return t;
    }
    return std::nullopt;
  }

  bool may_be_chamfered_foot(EDGE const* edge) const {
    return !only_new_ && is_ATTRIB_CONST_ROUND(find_ffblend_attrib(edge_)) &&
           blend_edge_convexity(edge) == (convex_ ? concave_edge_class : convex_edge_class);
  }

  // Whether the ball, where it would touch its own face, does not come to the next one, however far that is carried on.
  bool passes_inside(FACE const* next, QELposition const& contact, blend_side side) const {
    double const radius = *size_of(find_ffblend_attrib(edge_));
    QELposition const centre = contact - (convex_ ? radius : -radius) * sg_get_face_normal(face_on(side), contact);
    surface_foot const foot = next->geometry()->equation().find_foot(centre, NULL_REF, {.params = false});
    return distance(centre, foot.point) > radius + QELresabs;
  }

  point_face_containment containment(double t, blend_side side) const {
    std::optional<QELposition> const contact = contact_at(t, side);
    return contact ? point_in_face(*contact, face_on(side)) : point_outside_face;
  }

  // The last place on the way where the contact is still of that kind.
  double end_of(point_face_containment kind, double from, double to, blend_side side) const {
    constexpr int halvings = 40;
    for (int i = 0; i < halvings; ++i) {
      double const middle = 0.5 * (from + to);
      (containment(middle, side) == kind ? from : to) = middle;
    }
    return from;
  }

  // A boundary is as wide as the resolution to either side.
  double end_of_stretch(double t, blend_side side, double direction) const {
    constexpr int steps = 64;
    double last = t;
    for (int i = 0; i < steps; ++i) {
      double next = last + direction * range_.length() / steps;
      if (!is_ring()) next = range_.clamp(next);
      if (next == last) break;
      point_face_containment const found = containment(next, side);
      if (found == point_inside_face) {
        double const middle =
            0.5 * (end_of(point_outside_face, t, next, side) + end_of(point_inside_face, next, t, side));
        return settled_end(middle, side, direction);
      }
      if (found == point_outside_face) t = next;
      last = next;
    }
    return last;
  }

  // As far from a boundary as the Boolean needs to tell the ends of the two blends there from each other, in QELresabs.
  static constexpr double clear = 50.0;

  // The parts of a face's boundary on which the contact lies.
  std::vector<COEDGE*> boundary_at(QELposition const& contact, blend_side side) const {
    auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresfit) >> contact; };
    std::vector<COEDGE*> found;
    for (COEDGE* coedge : coedges_near(face_on(side), is_near)) {
      EDGE* const edge = coedge->edge();
      if (edge != edge_ && edge->geometry() && closest_point_on_edge(edge, contact).distance <= 2.0 * clear * QELresabs)
        found.push_back(coedge);
    }
    return found;
  }

  // Most often the face ends in line with the sections, and just there they have to lie. So they do at a chamfered
  // foot, as no ball leaves its face over that; otherwise where the contact is on the face beyond doubt.
  double settled_end(double t, blend_side side, double direction) const {
    std::optional<QELposition> const contact = contact_at(t, side);
    if (!contact) return t;
    for (COEDGE const* coedge : boundary_at(*contact, side)) {
      for (VERTEX const* end : {coedge->start(), coedge->end()}) {
        double const exact = path_.foot_param(end->position(), t);
        if (same_point(path_.eval_position(exact), path_.eval_position(t), 2.0 * QELresabs)) return exact;
      }
      if (!bl_edge_mid_smooth(coedge->edge()) && may_be_chamfered_foot(coedge->edge())) return t;
    }
    double const settled = t + direction * clear * QELresabs / path_.eval_deriv_len(t);
    return is_ring() ? settled : range_.clamp(settled);
  }

  // Over the fillet itself it would only get on to the wall behind that.
  bool rolls_on(double t, blend_side side) const {
    std::optional<QELposition> const contact = contact_at(t, side);
    return contact && std::ranges::any_of(boundary_at(*contact, side), [&](COEDGE const* coedge) {
             FACE const* const beyond = face_across(coedge);
             return bl_edge_mid_smooth(coedge->edge()) && !(beyond && is_fillet(beyond, *contact, largest_, convex_));
           });
  }

  EDGE const* edge_;
  bool convex_;
  bool only_new_;
  bool may_roll_on_;  // The ball may also be able to leave its face over a smooth edge, as at an upright fillet.
  double largest_;    // The radius of a fillet is less.
  curve const& path_;
  QELinterval range_;
  left_and_right<EDGE*> far_edges_;
};

void split_edge_at(QELposition const& place, ENTITY_LIST& pieces) {
  for (EDGE* piece : pieces.array<EDGE>()) {
    if (same_point(piece->start_pos(), place) || same_point(piece->end_pos(), place)) continue;
    if (closest_point_on_edge(piece, place).distance > QELresabs) continue;
    pieces.add(sg_split_edge_at_vertex(piece, new VERTEX(new APOINT(place))));
    return;
  }
}

void stop_at(ENTITY_LIST const& joints, EDGE const* piece) {
  ATTRIB_FFBLEND* const blend = find_ffblend_attrib(piece);
  for (blend_end const end : {at_start, at_end}) {
    if (!joints.contains(end == at_start ? piece->start() : piece->end())) continue;
    ffblend_end stopped = blend->end_data(end);
    stopped.stop_angle = square;
    blend->set_end_data(end, stopped);
  }
}

struct stretches_of_edge {
  EDGE* edge;
  std::vector<QELinterval> stretches;  // in the parameter of its curve
};

// The parts of a lone edge before fillets. There are none if they cover all of it.
std::vector<stretches_of_edge> stretches_at_fillets(ENTITY_LIST const& blended, fillet_sizes sizes) {
  std::vector<EDGE*> pieces = lone_edge(blended, /*convex=*/true);
  if (pieces.empty() && sizes == fillet_sizes::any) pieces = lone_edge(blended, /*convex=*/false);
  if (pieces.empty()) return {};
  // A chamfer would cut in under any of them.
  if (!find<ATTRIB_CONST_ROUND>(pieces.front())) sizes = fillet_sizes::any;
  // The wall of a hole is as hollow, but all along.
  auto const is_at_whole_fillet = [&](EDGE const* piece) {
    return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
      return fillet_search(piece, sizes).lies_on_fillet(side) && std::ranges::any_of(pieces, [&](EDGE const* other) {
               return !fillet_search(other, sizes).lies_on_fillet(side);
             });
    });
  };
  std::vector<stretches_of_edge> found;
  double covered = 0.0, whole = 0.0;
  for (EDGE* piece : pieces) {
    QELinterval const range = piece->curve_range();
    found.push_back({piece, is_at_whole_fillet(piece) ? std::vector{range} : fillet_search(piece, sizes).stretches()});
    for (QELinterval const& stretch : found.back().stretches) covered += stretch.length();
    whole += range.length();
  }
  if (covered == 0.0 || covered > (1.0 - QELresfit) * whole) found.clear();
  return found;
}

// Where the stretches of a straight edge begin and end, in order, with the ends of the edge.
std::vector<double> joints_along(stretches_of_edge const& found) {
  QELinterval const range = found.edge->curve_range();
  std::vector<double> joints{range.start_pt(), range.end_pt()};
  for (QELinterval const& stretch : found.stretches) {
    for (double const t : {stretch.start_pt(), stretch.end_pt()}) {
      if (std::ranges::none_of(joints, [&](double joint) { return std::fabs(joint - t) < QELresfit; }))
        joints.push_back(t);
    }
  }
  std::ranges::sort(joints);
  return joints;
}

// A blend has a stop only where it touches both faces.
bool can_stop_at(std::vector<double> const& joints, EDGE const* edge) {
  fillet_search const search(edge, fillet_sizes::any);
  return std::all_of(joints.begin() + 1, joints.end() - 1, [&](double t) { return search.has_room_at(t); });
}

// Each part is made on what there is of the body between its own ends.
void blend_between(std::vector<double> const& joints, BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::unique_ptr<curve> const path = static_cast<EDGE*>(blended.first())->geometry()->equation().make_copy();
  QELunit_vector const along = path->eval_direction(joints.front());
  bool const convex = is_free_convex_edge(static_cast<EDGE*>(blended.first()));
  std::size_t part = 0;
  fix_crossing_blends(body, blended, convex, [&](BODY* whole, ENTITY_LIST const& edge) {
    fix_on_reshaped_copy(whole, edge, blend, [&](BODY* copy) {
      auto const cut = [&](double t, QELunit_vector const& ahead) {
        check_outcome(api_intersect(make_space_before(path->eval_position(t), ahead, copy), copy));
      };
      if (part > 0) cut(joints[part], along);
      if (part + 2 < joints.size()) cut(joints[part + 1], -along);
    });
    return ++part + 1 < joints.size() ? edge : ENTITY_LIST();
  });
}

}  // namespace

bool end_at_fillets(ENTITY_LIST const& blended, fillet_sizes sizes) {
  return !stretches_at_fillets(blended, sizes).empty();
}

// Whether some of the rounds lie on such fillets, and others do not.
static bool are_partly_on_new_fillets(ENTITY_LIST const& blended) {
  auto const is_on_fillet = [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && std::ranges::any_of(faces_of(edge), faces_made_in_turn::contain) && is_free_convex_edge(edge) &&
           fillet_search(edge, fillet_sizes::any, /*only_new=*/true).lies_on_fillet();
  };
  auto const is_beside = [&](ENTITY const* entity) {
    return is_free_convex_edge(entity_cast<EDGE>(entity)) && !is_on_fillet(entity);
  };
  return std::ranges::any_of(blended, is_on_fillet) && std::ranges::any_of(blended, is_beside);
}

// Whether the pieces of an edge make up a closed one, which another blend has merely touched.
static bool go_all_round(std::vector<EDGE*> const& pieces) {
  double left = pieces.empty() ? 0.0 : pieces.front()->geometry()->equation().param_period();
  if (left == 0.0) return false;
  for (EDGE const* piece : pieces) left -= piece->curve_range().length();
  return left < QELresfit;
}

// Whether the round of a disc's rim, or of a part of a turned disc's, would come down to such a fillet at its foot all
// round, or to where that has taken the whole wall.
static bool are_rings_above_new_fillets(ENTITY_LIST const& blended) {
  bool const are_pieces_of_ring = go_all_round(lone_edge(blended, /*convex=*/true));
  return std::ranges::any_of(blended, [are_pieces_of_ring](ENTITY const* entity) {
    EDGE const* const rim = entity_cast<EDGE>(entity);
    ATTRIB_CONST_ROUND const* const round = rim ? find<ATTRIB_CONST_ROUND>(rim) : nullptr;
    bool const is_ring =
        round && (rim->closed() || are_pieces_of_ring || (is_ELLIPSE(rim->geometry()) && ends_square(rim)));
    if (!is_ring || !is_free_convex_edge(rim)) return false;
    double const radius = *size_of(round);
    return std::ranges::any_of(faces_of(rim), [&](FACE const* wall) {
      if (is_new_fillet(wall, rim->mid_pos(), radius)) return true;
      return std::ranges::any_of(coedges_of(wall), [&](COEDGE const* foot) {
        FACE const* const beyond = face_across(foot);
        return foot->edge() != rim && beyond && faces_made_in_turn::contain(beyond) &&
               is_new_fillet(beyond, foot->edge()->mid_pos(), radius) &&
               closest_point_on_edge(rim, foot->edge()->mid_pos()).distance < radius - QELresabs;
      });
    });
  });
}

static bool end_at_new_fillets(ENTITY_LIST const& blended) {
  return std::ranges::any_of(blended, [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!is_free_convex_edge(edge)) return false;
    double covered = 0.0;
    for (QELinterval const& stretch : fillet_search(edge, fillet_sizes::any, /*only_new=*/true).stretches())
      covered += stretch.length();
    return covered > 0.0 && covered < (1.0 - QELresfit) * edge->curve_range().length();
  });
}

bool rims_come_late(ENTITY_LIST const& network, fillet_places places) {
  if (!networks_in_another_order::any() || !rims_keep_their_place()) return false;
  bool const found = are_partly_on_new_fillets(network) || are_rings_above_new_fillets(network) ||
                     (places == fillet_places::anywhere && end_at_new_fillets(network));
  if (found) note_in_record(&run_record::rims_came_late);
  return found;
}

void blend_up_to_fillets(BODY* body, ENTITY_LIST const& blended,
                         std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  ENTITY_LIST joints, beside, before;
  std::vector<stretches_of_edge> const found = stretches_at_fillets(blended, fillet_sizes::any);
  if (found.empty()) bl_sys_error(BL_UNFIN_SHEET);
  EDGE const* const first = found.front().edge;
  if (found.size() == 1 && is_linear_edge(first)) {
    std::vector<double> const joints = joints_along(found.front());
    if (!can_stop_at(joints, first)) return blend_between(joints, body, blended, blend);
  }
  ATTRIB_FFBLEND const* const asked = find_ffblend_attrib(first);
  bool const is_round = is_ATTRIB_CONST_ROUND(asked);
  double const size_in_space = *size_of(asked) / scale_from_space(first);
  for (auto const& [edge, stretches] : found) {
    fillet_search const search(edge, fillet_sizes::any);
    std::unique_ptr<curve> const path = edge->geometry()->equation().make_copy();
    ENTITY_LIST pieces{edge};
    for (QELinterval const& stretch : stretches) {
      for (double const t : {stretch.start_pt(), stretch.end_pt()}) split_edge_at(path->eval_position(t), pieces);
    }
    for (EDGE* piece : pieces.array<EDGE>()) {
      double const t = path->foot_param(piece->mid_pos());
      bool const is_before =
          std::ranges::any_of(stretches, [&](QELinterval const& stretch) { return search.covers(stretch, t); });
      (is_before ? before : beside).add(piece);
    }
  }
  for (EDGE const* piece : before.array<EDGE>()) joints.add(ENTITY_LIST{piece->start(), piece->end()});

  for (ENTITY* piece : before) lose_attribs<ATTRIB_BLEND>(piece);
  for (EDGE const* piece : beside.array<EDGE>()) stop_at(joints, piece);
  // Other edges may take their places, and those of a rim may become one.
  scoped_entity<LOP_PROTECTED_LIST> const left(new LOP_PROTECTED_LIST);
  left->add_ent(before);
  blend(body, beside);
  ENTITY_LIST const rest = left->list();
  if (rest.empty()) bl_sys_error(BL_UNFIN_SHEET);
  is_round ? set_const_rounds(rest, size_in_space) : set_const_chamfers(rest, size_in_space, size_in_space);
  blend(body, rest);
}

}  // namespace qel
