#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_reblendhusk/blend_degrees.hpp"
#include "blnd/blend_reblendhusk/reblend_attribute.hpp"
#include "blnd/blend_reblendhusk/rebuilding.hpp"
#include "blnd/blend_reblendhusk/round_on_face.hpp"
#include "blnd/blend_reblendhusk/src/blend_face_queries.hpp"
#include "blnd/blend_reblendhusk/src/cross_coedges.hpp"
#include "blnd/blend_reblendhusk/src/face_rebuilding.hpp"
#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/healing/aggregate_attributes.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/healing/edge_tangency.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// The coedges from one side of a face to the next, in loop order, as far as they lie along the support. A loop that
// lies wholly along it is the chain of a ring.
coedge_chain find_chain(FACE const* face, FACE const* support, FACE const* other_support) {
  for (LOOP const* loop : loops_of(face)) {
    std::vector<COEDGE*> ring = ring_of(loop->start());
    auto const along = [](FACE const* wanted) {
      return [wanted](COEDGE const* coedge) { return wanted && face_across(coedge) == wanted; };
    };
    if (std::ranges::none_of(ring, along(support))) continue;
    // Begin where neither end of the chain can be cut off.
    auto const elsewhere = other_support && std::ranges::any_of(ring, along(other_support))
                               ? std::ranges::find_if(ring, along(other_support))
                               : std::ranges::find_if_not(ring, along(support));
    if (elsewhere != ring.end()) std::ranges::rotate(ring, elsewhere);
    auto const first = std::ranges::find_if(ring, along(support));
    // Two runs with the other support between them would be two chains; the first is taken.
    auto const stop = std::find_if(first, ring.end(), along(other_support));
    COEDGE* last = *first;
    for (auto at = first; at != stop; ++at) {
      if (along(support)(*at)) {
        last = *at;
      } else if (!other_support) {
        break;
      }
    }
    return {*first, last};
  }
  return {};
}

class face_turn {
 public:
  face_turn(blend_group& group, int index, double tol)
      : group_(group),
        index_(index),
        tol_(tol),
        face_(static_cast<FACE*>(group.faces[index])),
        att_(get_blend_attrib(face_)),
        both_(entity_cast<ATTRIB_CONST_ROUND>(att_)),
        single_(entity_cast<ATTRIB_CO_RO_FBLEND>(att_)),
        radius_(is_convex_blend(att_) ? bl_att_radius(att_) : -bl_att_radius(att_)) {}

  // Whether the face was given its geometry. Otherwise it may have to wait for a neighbour.
  bool run() {
    if (!find_boundary()) return false;
    open_ends const open = get_seoc(att_);
    if (!open.at_start && !make_start()) return false;
    if (!open.at_end && !make_end()) {
      if (recorded_at_start_) remove_xpos_info(recorded_at_start_->edge());
      return false;
    }
    rebuild_request const request{index_,     att_,     open.at_start, open.at_end, start_.get(),
                                  end_.get(), region(), tol_,          ring_};
    return both_ ? recompute_geom_for_ffbl(group_, request, springs_.left, springs_.right)
                 : recompute_geom_for_fbl(group_, request, support_);
  }

 private:
  bool find_boundary() {
    if (!both_) {
      support_ = find_chain(face_, single_->support_face(), nullptr);
      return support_.first != nullptr;
    }
    for (blend_side const side : {left_side, right_side}) {
      springs_[side] = find_chain(face_, both_->side_face(side), both_->side_face(opposite(side)));
    }
    return springs_.left.first && springs_.right.first;
  }

  // ---- The cross coedges of an end

  COEDGE* nearest_cross(COEDGE* from, bool forward) const {
    COEDGE* at = from;
    while (!is_cross_coedge(at, group_.faces, group_.sequence_of)) {
      at = forward ? at->next() : at->previous();
      if (at == from) break;
    }
    return at;
  }

  // Round the loop come the start, the right springs, the end and the left springs. Null where the springs meet.
  std::optional<cross_coedge_run> run_at(bool start) const {
    if (both_) {
      coedge_chain const &before = springs_[start ? left_side : right_side],
                         &after = springs_[start ? right_side : left_side];
      if (before.last->next() == after.first) return std::nullopt;
      return cross_coedge_run{nearest_cross(before.last->next(), true), nearest_cross(after.first->previous(), false),
                              start ? at_start : at_end};
    }
    bool const forward = start == single_->support_on_left();
    COEDGE* const cross =
        forward ? nearest_cross(support_.last->next(), true) : nearest_cross(support_.first->previous(), false);
    return cross_coedge_run{cross, cross, start ? at_start : at_end};
  }

  // A face on one support is rebuilt after a neighbour on two.
  bool waits_for(FACE const* across) const {
    bool const waits = single_ && group_.unproc_bl_face(across) && is_ATTRIB_CONST_ROUND(get_blend_attrib(across));
    if (waits) REBLEND_TRACE(30, "\n\tdeferred (adj fbl)");
    return waits;
  }

  bool make_start() {
    std::optional<cross_coedge_run> const run = run_at(true);
    if (!run) return true;
    FACE const* const across = face_across(run->first);
    ring_ = across == face_;
    if (face_across(run->last) != across || !group_.faces.contains(across)) return true;
    if (!ring_ && waits_for(across)) return false;
    bool const recorded = find<ATTRIB_XPOS>(run->last->edge()) != nullptr;
    start_ = find_cross_coedge_geom(*run, radius_, tol_, group_);
    if (start_ && !recorded) recorded_at_start_ = run->first;
    if (!start_) REBLEND_TRACE(30, "\n\tat start, ** failed to find x curve **");
    return start_ != nullptr;
  }

  bool make_end() {
    if (both_ && ring_) return true;
    std::optional<cross_coedge_run> const run = run_at(false);
    FACE const* const across = run ? face_across(run->first) : nullptr;
    if (!across || !group_.faces.contains(across)) return true;
    if (across == face_) {
      ring_ = true;
      if (start_) end_ = turned_back(*start_);
      return true;
    }
    if (waits_for(across)) return false;
    end_ = find_cross_coedge_geom(*run, radius_, tol_, group_);
    if (!end_) REBLEND_TRACE(30, "\n\tat end, ** failed to find x curve **");
    return end_ != nullptr;
  }

  // The section at which a ring ends is the one at which it starts.
  static std::unique_ptr<segend> turned_back(segend const& start) {
    std::unique_ptr<segend> end = start.copy();
    end->spine_dir = -start.spine_dir;
    for (blend_side const side : {left_side, right_side}) {
      intercept const& contact = start.side_intercept(side);
      end->side_intercept(side) = intercept(contact.pos, nullptr, -contact.dir, NULL_REF, true);
    }
    return end;
  }

  // A round bulges from its edges by less than its radius.
  QELbox region() const {
    constexpr double reach = 6.0;  // in radii
    QELbox box;
    for (EDGE const* edge : edges_of(face_)) box |= get_edge_box(edge);
    return enlarge_box(box, reach * std::abs(radius_));
  }

  blend_group& group_;
  int index_;
  double tol_;
  FACE* face_;
  ATTRIB_BLEND* att_;
  ATTRIB_CONST_ROUND* both_;
  ATTRIB_CO_RO_FBLEND* single_;
  double radius_;                         // negative for a concave blend
  left_and_right<coedge_chain> springs_;  // of a face-face round
  coedge_chain support_;                  // of one on a single support
  std::unique_ptr<segend> start_, end_;
  COEDGE* recorded_at_start_ = nullptr;
  bool ring_ = false;
};

class group_rebuild {
 public:
  group_rebuild(ENTITY_LIST const& faces, std::vector<int> const& sequence_of, double tol)
      : group_{faces, sequence_of, std::vector<ffblend_geom_ptr>(faces.count())}, tol_(tol) {}

  // What others rest on comes first; then chains from their free ends inwards; and rounds that rest on faces with one
  // support after the rest.
  void work() {
    constexpr int most_closed_ends = 2, most_single_supports = 2;
    std::vector<int> const degrees = find_blend_degrees(group_.faces);
    int const deepest = *std::ranges::max_element(degrees);
    for (int pass = 1; pass <= deepest + 1 && !done(); ++pass) {
      for (int resting = 0; resting <= most_single_supports; ++resting) {
        for (int closed = 0; closed <= most_closed_ends; ++closed) {
          while (sweep(degrees, pass, resting, closed)) {
          }
        }
      }
    }
  }

  int corrected() const {
    int count = 0;
    for (int i = 0; i < group_.faces.count(); ++i) count += group_.geoms[i] && !group_.geoms[i]->impossible();
    return count;
  }

  // Has the edges and vertices round the faces fit the new surfaces. False when that takes a corner far away, since a
  // face then rests on a wrong support.
  bool mend_boundary() const {
    std::vector<corner> const corners = corners_now();
    ENTITY_LIST sharp;
    for (FACE const* face : group_.faces.array<FACE>()) {
      if (ATTRIB_RQ_ENT_GEOMBUILD_FACE* const record = find_att_face_geombuild(face)) {
        record->reset_coedge_details();
        record->reset_geombuild_tol();
      }
      for (VERTEX const* vertex : vertices_of(face)) {
        for (EDGE const* edge : edges_around(vertex)) {
          if (rq_got_computed(edge) || rq_is_edge_bad(edge) || rq_is_edge_spline_tangential(edge)) continue;
          sharp.add(find_att_edge_geombuild(edge));
        }
      }
    }
    if (ATTRIB_RQ_AGGR_SHARP_EDGE* const module = find_aggr_sharp_edge(get_owning_body(group_.faces.first()))) {
      module->backup();
      module->options.recompute = 1;
      module->options.set();
    }
    REBLEND_TRACE(20, "\nabout to recompute ", sharp.count(), " sharp edges\n");
    for (auto* const record : sharp.array<ATTRIB_RQ_ENT_GEOMBUILD_EDGE>()) record->do_intersect();
    settle_boundaries(group_.faces);
    return std::ranges::none_of(corners, [](corner const& each) {
      constexpr double farthest = 0.1;  // in radii
      return distance(each.vertex->position(), each.position) > farthest * each.radius;
    });
  }

 private:
  struct corner {
    VERTEX const* vertex;
    QELposition position;
    double radius;
  };

  // Of the rounds that rest on others. None where the rounds were not recognised but declared, for those may change
  // their radius.
  std::vector<corner> corners_now() const {
    auto const is_round = [](ENTITY const* support) { return get_blend_attrib(static_cast<FACE const*>(support)); };
    std::vector<corner> corners;
    if (!find_aggr_reblend(get_owning_body(group_.faces.first()))) return corners;
    for (FACE const* face : group_.faces.array<FACE>()) {
      ATTRIB_BLEND const* const att = get_blend_attrib(face);
      if (std::ranges::none_of(att->supports(), is_round)) continue;
      double const radius = bl_att_radius(att);
      for (VERTEX const* vertex : vertices_of(face)) corners.push_back({vertex, vertex->position(), radius});
    }
    return corners;
  }

  bool done() const { return corrected() == group_.faces.count(); }

  bool sweep(std::vector<int> const& degrees, int pass, int resting, int closed) {
    bool progress = false;
    for (int i = 0; i < group_.faces.count(); ++i) {
      auto const* const face = entity_cast<FACE>(group_.faces[i]);
      if (!face || group_.geoms[i] || degrees[i] > pass) continue;
      ATTRIB_BLEND const* const att = get_blend_attrib(face);
      if (!is_ATTRIB_CONST_ROUND(att) && !is_ATTRIB_CO_RO_FBLEND(att)) continue;
      open_ends const open = get_seoc(att);
      if (!open.at_start + !open.at_end != closed || supports_on_one_side(att) > resting) continue;
      REBLEND_TRACE(30, "\n\nbegin pass_num=", pass, " bl_deg=", degrees[i], " face ", face);
      progress |= face_turn(group_, i, tol_).run();
    }
    return progress;
  }

  static int supports_on_one_side(ATTRIB_BLEND const* att) {
    if (!is_ATTRIB_FFBLEND(att)) return 0;
    std::vector<ENTITY*> const supports = att->supports();
    return static_cast<int>(
        std::ranges::count_if(supports, [](ENTITY const* face) { return is_fblend(static_cast<FACE const*>(face)); }));
  }

  blend_group group_;
  double tol_;
};

}  // namespace

int remake_blend_group_geom(ENTITY_LIST const& faces, std::vector<int> const& sequence_of, double tol) {
  group_rebuild rebuild(faces, sequence_of, tol);
  rebuild.work();
  int const corrected = rebuild.corrected();
  REBLEND_TRACE(20, "\n\n", corrected, " blend faces of ", faces.count(), " corrected\n");
  if (corrected == faces.count() && !rebuild.mend_boundary()) return 0;
  return corrected;
}

}  // namespace qel
