/*
 * Finds, for the coedges around new blend faces, the coedges of the sheet that they are to be
 * joined to, and records each as the mate in the coedge's segment. hunt_for_mates collects the
 * nearby sheet faces that carry no blend attribute, face_hunt_for_mates walks the loops, and
 * hunt_along decides how each coedge is to be hunted for. Partly overlapping coedges are split
 * until the shared pieces match, by the older rule at once and by the newer one after all overlaps
 * are known. Since this changes the loop being walked, the current coedge is passed by reference
 * and may be moved on.
 */
#include "blnd/blend_stage1_proto/mate_hunting.hpp"

#include <optional>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/stitchability.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// How many pieces a loop may be cut into, for each coedge of its own and each face that may hold mates.
constexpr int most_pieces = 50;

QELposition const& start_of(COEDGE const* coedge) { return coedge->start()->position(); }
QELposition const& end_of(COEDGE const* coedge) { return coedge->end()->position(); }
// The point is copied because callers pass positions held by vertices of the model that is being
// split. The coedge given keeps the first piece, and the later piece is returned.
COEDGE* split_at(COEDGE* coedge, QELposition const point) { return cap_split_coedge(coedge, point); }

// How a coedge and a candidate that runs the other way meet at their ends.
struct shared_ends {
  bool at_start;  // Of the coedge.
  bool at_end;
  bool near_tangent = false;

  bool complete() const { return (at_start && at_end) || near_tangent; }
};

// Nothing when the two cannot be mates: springs that part where they meet, or coedges without extent.
std::optional<shared_ends> compare_ends(COEDGE const* coedge, COEDGE const* candidate) {
  // The chord is that of the longer one. It turns the distance tolerance into an angular one:
  // opposed() accepts a sine up to QELresabs / chord, so long springs must agree more closely in
  // direction. The check below also keeps the divisor from being zero.
  double const chord =
      std::max(distance(start_of(coedge), end_of(coedge)), distance(start_of(candidate), end_of(candidate)));
  if (chord < QELresabs) return {};
  auto const opposed = [&](QELunit_vector const& a, QELunit_vector const& b) {
    return dot(a, b) <= 0.0 && cross(a, b).len() <= QELresabs / chord;
  };
  shared_ends ends{same_point(start_of(coedge), end_of(candidate)), same_point(end_of(coedge), start_of(candidate))};
  // Both segments are used without a check, so callers must pass only coedges that have one.
  ATT_BL_SEG* own = find_seg_attrib(coedge);
  ATT_BL_SEG* other = find_seg_attrib(candidate);
  if (own->spring()) {
    if (ends.at_start && !opposed(coedge_start_dir(coedge), coedge_end_dir(candidate))) return {};
    if (ends.at_end && !opposed(coedge_end_dir(coedge), coedge_start_dir(candidate))) return {};
  } else if (!ends.complete() && near_tangent_blends_join_with_tolerance() && own->cross() && other->cross()) {
    ends.near_tangent = near_tangent_mates(own, other);
  }
  return ends;
}

bool record_mate(COEDGE const* coedge, COEDGE* mate) {
  ATT_BL_SEG* segment = find_seg_attrib(coedge);
  // A split that yields no piece arrives here as a null mate and makes the match fail. Only the
  // coedge's own segment is written; the mate's is left alone.
  if (!segment || !mate) return false;
  segment->mate = mate;
  segment->primary = false;
  return true;
}

void mark_near_tangent(COEDGE const* coedge, COEDGE const* mate) {
  find_seg_attrib(coedge)->near_tangent_mate = find_seg_attrib(mate)->near_tangent_mate = true;
}

// Whether `part`, which shares one end with `whole` and has `far_end` as its other, lies along it.
bool lies_along(COEDGE const* part, QELposition const& far_end, COEDGE const* whole) {
  std::unique_ptr<curve> const path = whole->edge()->oriented_curve();
  if (!path) return false;
  QELinterval const range = whole->edge()->param_range();
  // A curve that runs on beyond its edge is cut to the edge's range first, or a point on the
  // extension would pass as lying along the edge.
  if (path->param_range().length() > range.length() + QELresnor) path->limit(range);
  if (!path->test_point_tol(far_end)) return false;
  // An arc and its chord share both ends, so only the middle tells them apart.
  return !mates_run_together_in_the_middle() ||
         (!part->edge()->periodic() && path->test_point_tol(part->edge()->mid_pos()));
}

// The older rule: the two must share an end, and the longer is cut to the shorter.
bool mate_at_once(COEDGE* coedge, COEDGE* candidate) {
  std::optional<shared_ends> const ends = compare_ends(coedge, candidate);
  if (!ends) return false;
  if (ends->complete()) {
    if (ends->near_tangent) mark_near_tangent(coedge, candidate);
    return record_mate(coedge, candidate);
  }
  // The two run opposite ways, so this is the candidate's end. With a coedge from 0 to 2 and a
  // candidate from 5 to 0, splitting the candidate at 2 leaves 5 to 2 in place and returns 2 to 0,
  // which is the mate.
  if (ends->at_start) {
    if (lies_along(coedge, end_of(coedge), candidate)) return record_mate(coedge, split_at(candidate, end_of(coedge)));
    if (!lies_along(candidate, start_of(candidate), coedge)) return false;
    split_at(coedge, start_of(candidate));
    return record_mate(coedge, candidate);
  }
  if (!ends->at_end) return false;
  // Here the candidate starts at the shared point, so after a split its first piece is the mate
  // and the returned one is not needed.
  if (lies_along(coedge, start_of(coedge), candidate)) {
    split_at(candidate, start_of(coedge));
    return record_mate(coedge, candidate);
  }
  // It is the later piece of the coedge that touches the candidate: 0 to 5 against 5 to 3 is split
  // at 3, and the piece from 3 to 5 gets the mate.
  return lies_along(candidate, end_of(candidate), coedge) &&
         record_mate(split_at(coedge, end_of(candidate)), candidate);
}

// A coedge as a stretch of curve, in its own parameter.
class coedge_path {
 public:
  explicit coedge_path(COEDGE const* coedge) : curve_(coedge->oriented_curve()), range_(coedge->param_range()) {}

  QELinterval const& range() const { return range_; }
  double start() const { return range_.start_pt(); }
  double end() const { return range_.end_pt(); }
  QELposition at(double t) const { return curve_->eval_position(t); }

  std::optional<double> param_of(QELposition const& point) const {
    double t = 0.0;
    if (!curve_->test_point_tol(point, 0.0, NULL_REF, t)) return {};
    // On a closed curve the point may be found a whole period away from the coedge's range, so the
    // parameter is brought back before it is tested against that range.
    t = reduce_to_range(range_, curve_->natural_period(), t);
    return range_ >> t ? std::optional(t) : std::nullopt;
  }

  // From one parameter up to the other, crossing the seam of a closed curve if need be by moving the end named.
  std::optional<QELinterval> stretch(double low, double high, bool move_high) const {
    // With a period of 10, the stretch from 8 to 2 becomes 8 to 12 if the high end is moved and -2
    // to 2 if the low one is. Where the period is zero the ends stay in the wrong order, and there
    // is no stretch.
    if (high < low + QELresnor)
      (move_high ? high : low) += move_high ? curve_->natural_period() : -curve_->natural_period();
    return high - low > QELresnor ? std::optional(QELinterval(low, high)) : std::nullopt;
  }

 private:
  std::unique_ptr<curve> curve_;
  QELinterval range_;
};

// The newer rule: any overlap, found from where the ends of each lie on the other.
std::optional<mate_info> check_mate_new(COEDGE* coedge, COEDGE* candidate) {
  std::optional<shared_ends> const ends = compare_ends(coedge, candidate);
  if (!ends) return {};
  if (ends->complete()) {
    if (ends->near_tangent) mark_near_tangent(coedge, candidate);
    return mate_info{{coedge, coedge->param_range()}, {candidate, candidate->param_range()}, mates_complete};
  }
  // The paths below use the curves of both coedges. The hunted one has been checked by
  // coedge_hunt_for_mates, the candidate has not.
  if (!candidate->edge()->geometry()) return {};

  coedge_path const own(coedge), other(candidate);
  // As the candidate runs the other way, its start gives the high end of the overlap on the hunted
  // coedge and its end the low one. Say the hunted one covers 0 to 10 and the candidate, 8 long,
  // runs from 12 down to 4. Then high is missing and low is 4, the hunted stretch is 4 to 10, and
  // that of the candidate is 2 to 8 in its own parameter.
  std::optional<double> const high = own.param_of(other.at(other.start()));
  std::optional<double> const low = own.param_of(other.at(other.end()));
  // An end of the overlap that is not an end of the candidate must be an end of the hunted coedge,
  // so that is looked up on the candidate instead. If it is not there either, the two do not
  // overlap.
  std::optional<double> const other_high = low ? other.end() : other.param_of(own.at(own.start()));
  std::optional<double> const other_low = high ? other.start() : other.param_of(own.at(own.end()));
  if (!other_low || !other_high) return {};

  auto const hunted = own.stretch(low.value_or(own.start()), high.value_or(own.end()), high.has_value());
  auto const mate = other.stretch(*other_low, *other_high, high.has_value());
  if (!hunted || !mate) return {};
  // Curves can meet at both ends of the overlap and still part in between, so its middle must be
  // shared as well.
  bool const middle_shared = low || high ? other.param_of(own.at(hunted->mid_pt())).has_value()
                                         : own.param_of(other.at(mate->mid_pt())).has_value();
  if (!middle_shared) return {};

  mate_overlap kind = low || high ? mates_staggered : hunted_within_mate;
  // Both ends of the candidate lie on the hunted coedge. If they span all of it nothing is left to
  // match, and the kind tells the caller to stop looking.
  if (low && high) kind = *hunted == own.range() ? mates_complete : mate_within_hunted;
  return mate_info{{coedge, *hunted}, {candidate, *mate}, kind};
}

void apply_overlaps(std::vector<mate_info>& overlaps, COEDGE*& hunted) {
  for (; !overlaps.empty(); overlaps.pop_back()) {
    for (bool const of_hunted : {true, false}) {
      COEDGE *before = nullptr, *middle = nullptr, *after = nullptr;
      overlaps.back().split_mate(of_hunted, before, middle, after);
      // When the shared stretch is the first piece of the hunted coedge, the walk is moved on to
      // the piece after it.
      if (of_hunted && after && after->previous() == hunted) hunted = after;
      // Other overlaps may name the coedge just split, and the current one does too. All are
      // redirected to the piece that holds their stretch, so that the mate is recorded below
      // between the right pieces.
      for (mate_info& overlap : overlaps) overlap.update_mate(of_hunted, before, middle, after);
    }
    record_mate(overlaps.back().hunted.coedge, overlaps.back().mate.coedge);
  }
}

QELbox box_of_boundary(FACE const* face) {
  QELbox box;
  for (LOOP const* loop : loops_of(face)) box |= get_loop_box(loop);
  return box;
}

bool needs_mate(ATT_BL_SEG const* segment) { return !segment->cap() && !segment->mate; }

// Across blends that are only nearly tangent, mates may stand a little apart, but not by as much as the face is large.
QELbox reach_of_hunt(FACE const* face) {
  QELbox const box = box_of_boundary(face);
  bool const may_stand_apart = std::ranges::any_of(coedges_of(face), [](COEDGE const* coedge) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    return segment && segment->cross() && needs_mate(segment);
  });
  // If a cross coedge still lacks a mate, the box grows by its own diagonal; otherwise the margin
  // is only QELresfit.
  return enlarge_box(box, (may_stand_apart ? box.diagonal() : 0.0) + QELresfit);
}

// The boxes of plain faces cost little and stay.
QELbox box_of_candidate(FACE const* face) {
  bool const plain = !face->geometry() || !face->geometry()->equation().parametric();
  return plain || face->bound() ? get_face_box(face) : box_of_boundary(face);
}

// By the older rule, a mate shares an end.
ENTITY_LIST faces_at_ends(COEDGE const* coedge, ENTITY_LIST const& candidates) {
  ENTITY_LIST found;
  for (FACE* face : candidates.array<FACE>()) {
    QELbox const box = box_of_candidate(face);
    if (box >> start_of(coedge) || box >> end_of(coedge)) found.add(face);
  }
  return found;
}

// Calls `visit` with the coedges of the sheet that might be mates, until it answers true.
template <class Visit>
void for_each_candidate(ENTITY_LIST const& back_faces, bool spring, Visit visit) {
  for (ENTITY const* face : back_faces) {
    for (COEDGE const* back : coedges_of(face)) {
      // The partner of the face's coedge is what gets visited and recorded as the mate, not the
      // coedge itself. Springs are offered only to springs, and caps to nothing.
      ATT_BL_SEG const* segment = find_seg_attrib(back->partner());
      if (segment && !segment->cap() && segment->spring() == spring && visit(back->partner())) return;
    }
  }
}

// The blend that was to carry on from the mate has been met instead.
void drop_follow_on(COEDGE const* mate, ATTRIB_BLEND* blend) {
  ATT_BL_SEG* segment = find_seg_attrib(mate);
  ATTRIB_BLEND* follow_on = segment ? segment->new_att() : nullptr;
  // A follow-on blend that already has sheet faces is kept, and so is the blend in hand.
  if (!follow_on || follow_on == blend || follow_on->n_sheet_faces() > 0) return;
  // It leaves the sequence's list before it is lost, and the segment's link is cleared after that,
  // so that neither goes on naming it.
  if (blend_graph const* graph = current_blend_graph()) {
    graph->imp_atts(graph->find_sequence(blend))->remove_imp_att(follow_on);
  }
  follow_on->lose();
  segment->set_new_att(nullptr);
}

bool is_free_spring(COEDGE const* coedge, ATT_BL_SEG const* segment) {
  FACE const* const behind = face_across(coedge);
  return segment->spring() && behind && !find_expblend_attrib(behind);
}

void hunt_along(COEDGE*& coedge, ENTITY_LIST const& candidates, ATTRIB_BLEND* blend, mates_sought sought) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (!segment) return;
  if (sought == mates_sought::only_springs && !is_free_spring(coedge, segment)) return;
  ATT_BL_SEG const* next = find_seg_attrib(coedge->next());
  // Where two springs on different supports meet, only the corner between them is hunted for. This
  // comes before the test for all_but_springs, so that pass still deals with such corners.
  if (segment->spring() && next && next->spring() && segment->support() != next->support()) {
    if (sought != mates_sought::only_springs) point_hunt_for_mate(coedge, candidates);
    return;
  }
  if (segment->spring() && sought == mates_sought::all_but_springs) return;
  if (needs_mate(segment)) coedge_hunt_for_mates(coedge, candidates);
  // The segment is that of the coedge as it was on entry, even if the hunt has moved `coedge` on,
  // and its mate is read only now that the hunt may have set it.
  drop_follow_on(segment->mate, blend);
}

}  // namespace

void hunt_for_mates(BODY* new_faces, BODY* sheet, ATTRIB_BLEND* blend, FACE* face, mates_sought sought) {
  static repeated_face_search const unmarked_faces;
  QELbox const reach = face ? reach_of_hunt(face) : QELbox::everywhere();
  ENTITY_LIST back_faces;
  for (FACE* candidate : unmarked_faces.all_near(sheet, reach, std::not_fn(find_expblend_attrib))) {
    // The search has left out only those whose boxes are stored.
    if (!reach.finite() || (box_of_candidate(candidate) && reach)) back_faces.add(candidate);
  }
  if (face) return face_hunt_for_mates(face, back_faces, blend, sought);
  for (FACE* new_face : faces_of(new_faces->lump()->shell())) face_hunt_for_mates(new_face, back_faces, blend, sought);
}

void face_hunt_for_mates(FACE* face, ENTITY_LIST const& candidates, ATTRIB_BLEND* blend, mates_sought sought) {
  if (!find_expblend_attrib(face)) return;
  for (LOOP const* loop : loops_of(face)) {
    // The loop grows as its coedges are split, and the new pieces need mates too.
    std::size_t const longest_loop = most_pieces * (coedges_of(loop).size() + candidates.count());
    COEDGE* coedge = loop->start();
    for (std::size_t steps = 0; coedge && (steps == 0 || coedge != loop->start()); ++steps, coedge = coedge->next()) {
      // Guards against a walk that never comes back to the start. With 4 coedges and 6 candidate
      // faces, the limit is 500 steps.
      if (steps > longest_loop) sys_error(BL_BAD_LOOP);
      hunt_along(coedge, candidates, blend, sought);
    }
  }
}

void coedge_hunt_for_mates(COEDGE*& coedge, ENTITY_LIST const& candidates) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  if (!segment || !coedge->edge()->geometry()) return;
  if (!bl_new_mate.on() || !mates_are_matched_by_their_overlap()) {
    // The older rule needs a shared end, so for springs the faces whose boxes hold neither end are
    // left out beforehand.
    for_each_candidate(segment->spring() ? faces_at_ends(coedge, candidates) : candidates, segment->spring(),
                       [&](COEDGE* candidate) { return mate_at_once(coedge, candidate); });
    return;
  }
  // The overlaps are only collected here. Splitting waits until the candidates have all been seen,
  // as each stretch is measured on the coedges as they stand.
  std::vector<mate_info> overlaps;
  for_each_candidate(candidates, segment->spring(), [&](COEDGE* candidate) {
    std::optional<mate_info> const overlap = check_mate_new(coedge, candidate);
    if (overlap) overlaps.push_back(*overlap);
    return overlap && overlap->kind == mates_complete;
  });
  apply_overlaps(overlaps, coedge);
}

void point_hunt_for_mate(COEDGE* coedge, ENTITY_LIST const& candidates) {
  auto const curve_end = [](COEDGE const* of) { return coedge_param_pos(of, of->end_param()); };
  for (ENTITY const* face : candidates) {
    for (COEDGE const* back : coedges_of(face)) {
      // A coedge of the back face that ends at this vertex has a partner that starts there, and
      // that partner becomes the mate of the corner.
      if (!same_point(end_of(back), end_of(coedge))) continue;
      bool const exact = !is_TVERTEX(back->end()) && !is_TVERTEX(coedge->end());
      ATT_BL_SEG* corner = find_seg_attrib(coedge->end());
      // Vertices with a tolerance may coincide while the curves stop short of each other, so the
      // ends of the curves must then meet too. The mate goes into the segment of the vertex, not
      // that of the coedge.
      if (corner && (exact || same_point(curve_end(back), curve_end(coedge)))) corner->mate = back->partner();
      return;
    }
  }
}

void mate_info::split_mate(bool of_hunted, COEDGE*& before, COEDGE*& middle, COEDGE*& after) {
  auto const [coedge, shared] = side(of_hunted);
  middle = coedge;
  if (!coedge) return;
  QELinterval const whole = coedge->param_range();
  // Worked out before the first split, while the coedge still has its full range.
  QELposition const last = coedge_param_pos(coedge, shared.end_pt());
  // A shared stretch of 4 to 7 on a coedge of 0 to 10 gives 0 to 4, 4 to 7 and 7 to 10. Ends
  // within QELresnor of the coedge's own cause no split, and the pieces not made leave their
  // pointers untouched, so the caller must set these to null first.
  if (shared.start_pt() > whole.start_pt() + QELresnor) {
    before = coedge;
    middle = split_at(coedge, coedge_param_pos(coedge, shared.start_pt()));
  }
  if (middle && shared.end_pt() < whole.end_pt() - QELresnor) after = split_at(middle, last);
}

void mate_info::update_mate(bool of_hunted, COEDGE* before, COEDGE* middle, COEDGE* after) {
  stretch& own = side(of_hunted);
  // The original coedge lives on as the first piece, which is `before` if there is one and
  // `middle` if not. Stretches on other coedges are left alone.
  if (own.coedge != (before ? before : middle)) return;
  auto const holds = [&](COEDGE const* piece) { return piece && piece->param_range() >> own.range; };
  // The pieces are told apart by parameter, which relies on their keeping the parameters of the
  // coedge they were cut from. After the split above, a stretch of 8 to 9 fits neither of the
  // first two and goes to `after`.
  own.coedge = holds(before) ? before : holds(middle) ? middle : after;
}

}  // namespace qel
