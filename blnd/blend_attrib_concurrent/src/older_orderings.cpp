// Two older ways to put spring intercepts in the order in which the march meets them. Both walk along the blend and
// give each intercept its place and its class; those that they never meet are dropped. No fix calls them.
#include <algorithm>
#include <limits>
#include <vector>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/marched_end_caps.hpp"
#include "blnd/blend_attrib_concurrent/src/support_boundaries.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double first_share = 0.05;  // Of the step: how soon after a crossing an end cap is looked for.

std::vector<double> senses_of(march_record const& march) {
  if (march.march_state == march_carries_on_forwards) return {1.0};
  if (march.march_state == march_carries_on_backwards) return {-1.0};
  return {1.0, -1.0};
}

bool is_smooth_crossing(spring_intercept const& met) { return met.coedge && edge_is_smooth(met.coedge->edge()); }

}  // namespace

// A walk between two faces.
class intercept_walk {
 public:
  // Needs a first slice. The spine direction and the line from one spring to the other fix the
  // frame; if they are parallel or one of them vanishes, the default transform stays. `upright_`
  // has to be set before the boxes, as face_box reads it. Each box is widened by a twentieth of
  // its extent at either end, so one that spans 10 reaches 0.5 beyond the face.
  explicit intercept_walk(march_record& march) : march_(march) {
    constexpr double margin = 0.05;
    blend_slice const& first = *march.first_slice;
    QELvector const along = first.get_spine_dir(), across = first.get_spring_pos(1) - first.get_spring_pos(0);
    if (!cross(along, across).is_zero(QELresabs)) upright_ = upright_along(along, across);
    for (int const side : {0, 1}) {
      QELbox const box = face_box(side);
      QELvector const slack = margin * (box.high() - box.low());
      boxes_[side] = QELbox(box.low() - slack, box.high() + slack);
    }
  }
  virtual ~intercept_walk() = default;

  // Walks each direction in turn, but leaves out the second once everything has been met. The
  // steps are worked out here because step_for is virtual, and the constructor of this class would
  // not reach the override.
  void run() {
    std::vector<double> const senses = senses_of(march_);
    if (senses.size() == 1) march_.suppress_intercepts_at_first_slice();
    n_all_ = static_cast<int>(march_.spring_ints[0].size() + march_.spring_ints[1].size());
    base_step_ = shorter_step(step_for(0), step_for(1));
    for (double const sense : senses) {
      if (n_done_ == n_all_) break;
      sense_ = sense;
      walk();
    }
    for (spring_intercept_list& list : march_.spring_ints) {
      // What no walk has classified goes. Exactly two intercepts at a seam in one list mean that
      // this spring has come round to its start, so the blend is closed.
      std::erase_if(list, [](auto const& each) { return each.edge_class == spring_intercept::unclassified; });
      auto const at_seam = [](auto const& each) { return each.edge_class == spring_intercept::at_smooth_seam; };
      if (std::ranges::count_if(list, at_seam) == 2) march_.closed_loop = true;
    }
  }

 protected:
  // By the extent of a support; 0 when it says nothing.
  virtual double step_for(int side) const = 0;
  virtual double least_step_share() const = 0;
  virtual bool may_be_met(spring_intercept const& each) const = 0;
  virtual void begin_direction() {}
  virtual void note_numbered(int /*count*/) {}
  // What has been met, one intercept or two of one section, and the slice there.
  virtual void classify(crossing_pair const& met, blend_slice& slice) = 0;
  virtual void after_step(blend_slice& /*slice*/) {}
  virtual bool done() const { return n_done_ == n_all_; }

  // The blend ends at the slice: the intercepts there go to the heads of the lists.
  void add_end_cap(crossing_pair const& crossed, blend_slice const& slice, bool processed) {
    int orders[2];
    // A side without a crossing contributes the sense alone. Forwards, crossings of order 3 and 4
    // give 4 and 5, and both new intercepts take 5; backwards, -3 and -4 lead to -5. Both values
    // must be there before either end is made.
    for (int const side : {0, 1}) orders[side] = static_cast<int>(sense_) + (crossed[side] ? crossed[side]->order : 0);
    for (int const side : {0, 1}) {
      if (crossed[side]) {
        crossed[side]->edge_class = spring_intercept::closed_by_cap;
        crossed[side]->processed = processed;
      }
      // The walks hold plain pointers to intercepts while this inserts, so the list must not move
      // its elements.
      spring_intercept& end = march_.spring_ints[side].emplace_front();
      end.kind = spring_intercept::on_face_beside_face;
      end.this_uv = slice.get_fsupp_uv(side);
      end.other_uv = slice.get_fsupp_uv(1 - side);
      end.pos = slice.get_spring_pos(side);
      end.edge_class = spring_intercept::made_at_cap;
      end.order = sense_ > 0.0 ? std::max(orders[0], orders[1]) : std::min(orders[0], orders[1]);
      end.processed = processed;
    }
    going_on_ = false;
  }

  bool in_reach(blend_slice const& slice) const {
    return boxes_[0] >> slice.get_spring_pos(0) * upright_ || boxes_[1] >> slice.get_spring_pos(1) * upright_;
  }

  turned_box face_region(int side) const { return {upright_, face_box(side)}; }
  // In the frame that runs with the blend at the first slice.
  QELbox face_box(int side) const { return get_turned_box(march_.support(side)->entity, upright_); }
  QELvector in_frame(QELvector const& way) const { return way * upright_; }

  // Nearest first, by straight distance from the spring point of `from`; equal distances keep the
  // order of the list. `but` leaves out the intercept whose partner is sought. The pointers lead
  // into the march's own lists.
  std::vector<spring_intercept*> met_between(blend_slice const& from, blend_slice const& to, int side,
                                             spring_intercept const* but = nullptr) {
    std::vector<spring_intercept*> met;
    for (spring_intercept& each : march_.spring_ints[side]) {
      if (&each != but && may_be_met(each) && march_.intercept_is_between_slices(from, to, each, side)) {
        met.push_back(&each);
      }
    }
    QELposition const& start = from.get_spring_pos(side);
    std::ranges::stable_sort(met, {}, [&](auto const* each) { return distance(each->pos, start); });
    return met;
  }

  // As met next.
  void number(crossing_pair const& met) {
    // Two intercepts of one section share a number, and the sign tells the direction: the third
    // section met is 3 forwards and -3 backwards. The number is used up even if both entries are
    // null, so gaps can occur.
    for (spring_intercept* each : met) {
      if (each) each->order = static_cast<int>(sense_) * next_order_;
    }
    ++next_order_;
  }

  std::unique_ptr<blend_slice> slice_at(spring_intercept const& met, int side) {
    return march_.make_int_slice(met, side);
  }

  march_record& march_;
  double sense_ = 1.0;
  double base_step_ = 0.0;
  double step_ = 0.0;
  bool going_on_ = false;
  int n_all_ = 0;
  int n_done_ = 0;

 private:
  int next_order_ = 1;
  // Steps that say nothing are passed over: 0 and 2.5 give 2.5, and two zeros give 1.
  static double shorter_step(double left, double right) {
    double least = std::numeric_limits<double>::max();
    for (double const step : {left, right}) {
      if (step > QELresfit) least = std::min(least, step);
    }
    return least < std::numeric_limits<double>::max() ? least : 1.0;
  }

  // Predicts slice after slice from the first one. When a crossing lies within a step, the slice
  // is replaced by the one at the crossing, so the next step starts there and later crossings of
  // the same stretch can still be found.
  void walk() {
    constexpr int most_predictions = 500;
    step_ = base_step_;
    next_order_ = 1;
    going_on_ = true;
    begin_direction();
    std::unique_ptr<blend_slice> held;
    blend_slice* current = march_.first_slice;
    // The count is a member that no walk resets, so 500 predictions, failed ones included, are
    // shared by both directions.
    while (going_on_ && ++n_predictions_ <= most_predictions) {
      std::unique_ptr<blend_slice> next = current->make_next_slice(sense_ * step_);
      if (!next) {
        // From a full step, a least share of 0.01 allows six halvings, to 1/64, and the seventh
        // ends the direction. A derived walk that does not reset `step_` in after_step goes on
        // with the shorter one.
        step_ *= 0.5;
        if (step_ < least_step_share() * base_step_) return;
        continue;
      }
      crossing_pair met = {};
      for (int const side : {0, 1}) {
        std::vector<spring_intercept*> const between = met_between(*current, *next, side);
        if (!between.empty()) met[side] = between.front();
      }
      if (std::unique_ptr<blend_slice> at = slice_at_first(met, *current)) next = std::move(at);
      if (met[0] || met[1]) classify(met, *next);
      after_step(*next);
      if (done() || !in_reach(*next)) return;
      // `next` was made from `current`, which `held` keeps alive, so the old slice may be released
      // only now. The first slice is not held here, as it hangs on the march.
      held = std::move(next);
      current = held.get();
    }
  }

  // Keeps what is met first, and numbers it. Null when no section can be made there.
  std::unique_ptr<blend_slice> slice_at_first(crossing_pair& met, blend_slice const& from) {
    // If both belong to one section, a single slice is made, from side 0. Otherwise the one whose
    // spine point is nearer to that of `from` stays and the other is struck out; it keeps its
    // class, so a later step can meet it again. If either slice fails then, neither crossing is
    // kept.
    bool const together = met[0] && met[1] && march_.opposite_ints_belong_to_same_slice(*met[0], *met[1]);
    std::unique_ptr<blend_slice> at[2];
    for (int const side : {0, 1}) {
      if (met[side] && !(together && side == 1)) at[side] = slice_at(*met[side], side);
    }
    int side = at[0] ? 0 : 1;
    if (met[0] && met[1] && !together) {
      if (!at[0] || !at[1]) {
        met = {};
        return nullptr;
      }
      auto const gap = [&](int i) { return distance(at[i]->spine_pos, from.spine_pos); };
      side = gap(0) <= gap(1) ? 0 : 1;
      met[1 - side] = nullptr;
    }
    if (!at[side]) return nullptr;
    number(met);
    note_numbered(together ? 2 : 1);
    at[side]->v = from.v + sense_;
    at[side]->eval_derivs(2);
    return std::move(at[side]);
  }

  QELtransf upright_;
  QELbox boxes_[2];  // In that frame.
  int n_predictions_ = 0;
};

namespace {

// Waits for a crossing on each side, and then for the end cap.
class pairing_walk final : public intercept_walk {
 public:
  using intercept_walk::intercept_walk;

 private:
  // A fifth of the stretch that the support's parameters leave along the blend.
  double step_for(int side) const override {
    blend_slice const& first = *march_.first_slice;
    QELpar_box const range = BSF_make_bounded_surface(&march_.support_surface[side]->sf(), face_region(side))->box();
    double best = 0.0, step = 0.0;
    // The parameter direction nearer to the spine counts. An extent of 10 whose direction has a
    // cosine of 0.5 with the spine gives 10 / 0.5 / 5 = 4. An infinite extent is passed over, and
    // so is a direction square to the spine, which would divide by about 0; with neither left the
    // answer is 0.
    for (bool const in_u : {false, true}) {
      QELinterval const& extent = in_u ? range.u_range() : range.v_range();
      QELvector const& way = in_u ? first.get_spring_Pu(side) : first.get_spring_Pv(side);
      double const alignment = std::fabs(normalise(way) % first.get_spine_dir());
      if (!extent.finite() || alignment <= std::max(best, QELresfit)) continue;
      best = alignment;
      step = extent.length() / alignment / 5.0;
    }
    return step;
  }
  double least_step_share() const override { return 0.01; }
  bool may_be_met(spring_intercept const& each) const override {
    return each.edge_class == spring_intercept::unclassified || each.edge_class == spring_intercept::at_smooth_seam;
  }
  void begin_direction() override {
    pending_ = {};
    points_passed_ = 0;
    short_step_due_ = true;
  }
  // Here intercepts count as done when they are numbered, whether or not a partner has been found;
  // done() therefore looks at `pending_` as well.
  void note_numbered(int count) override { n_done_ += count; }

  void classify(crossing_pair const& met, blend_slice&) override {
    // The right spring alone does not go on smoothly while the left one is off its face.
    bool const held_back = !met[0] && pending_[0];
    for (int const side : {0, 1}) {
      if (met[side]) classify(*met[side], side, is_smooth_crossing(*met[side]) && !held_back);
    }
  }

  // Sharp crossings of one side alternate: the first sets `pending_` and becomes first_of_two, the
  // next clears it and becomes second_of_two. A smooth crossing ends the direction instead.
  void classify(spring_intercept& met, int side, bool smooth) {
    if (smooth) {
      met.edge_class = spring_intercept::at_smooth_edge;
      going_on_ = false;
      if (!is_seam(met.coedge)) return;
      met.edge_class = spring_intercept::at_smooth_seam;
      met.order = 0;
      // Takes back what note_numbered added, so that a seam does not complete the count and keep
      // the other direction from being walked.
      --n_done_;
    } else if (pending_[side]) {
      pending_[side] = nullptr;
      met.edge_class = spring_intercept::second_of_two;
      short_step_due_ = true;
    } else {
      pending_[side] = &met;
      met.edge_class = spring_intercept::first_of_two;
    }
  }

  // A cap is sought only while both sides are pending. With a base step of 2 the first step after
  // that is 0.1, and end_capped is asked at the slice it reaches and then, at full steps, at those
  // after it.
  void after_step(blend_slice& slice) override {
    step_ = base_step_;
    if (!pending_[0] || !pending_[1]) return;
    if (std::exchange(short_step_due_, false)) {
      step_ = std::max(QELresfit, first_share * base_step_);
    } else if (end_capped(march_, &slice, pending_, points_passed_)) {
      add_end_cap(pending_, slice, false);
      pending_ = {};
      // The two intercepts just made raise both counts, which keeps their comparison true.
      n_all_ += 2;
      n_done_ += 2;
    }
  }

  bool done() const override { return n_done_ == n_all_ && !pending_[0] && !pending_[1]; }

  crossing_pair pending_ = {};
  int points_passed_ = 0;
  bool short_step_due_ = true;
};

// Deals with each sharp crossing at once, by looking ahead for what it belongs to.
class searching_walk final : public intercept_walk {
 public:
  using intercept_walk::intercept_walk;

 private:
  // A sixth of the extent of the face along the blend.
  double step_for(int side) const override {
    if (march_.turns_on_the_spot()) return march_.radius(0.0, 0) / 6.0;
    QELvector const way = in_frame(march_.first_slice->get_spring_dir(side));
    QELbox const box = face_box(side);
    int const axis = std::ranges::max({0, 1, 2}, {}, [&](int i) { return std::fabs(way[i]); });
    return (box.high() - box.low())[axis] / 6.0;
  }
  double least_step_share() const override { return 0.001; }
  bool may_be_met(spring_intercept const& each) const override {
    return each.edge_class == spring_intercept::unclassified ||
           (looks_ahead_ && each.edge_class == spring_intercept::at_smooth_seam);
  }
  void begin_direction() override { found_[0].clear(), found_[1].clear(); }

  // A smooth crossing ends the direction and is counted, even at a seam. A lone sharp one goes
  // straight to process_non_smooth_int; two at once may need several passes.
  void classify(crossing_pair const& met, blend_slice& slice) override {
    bool all_sharp = true;
    for (spring_intercept* each : met) {
      if (!each || !is_smooth_crossing(*each)) continue;
      all_sharp = false;
      each->processed = true;
      each->edge_class = spring_intercept::at_smooth_edge;
      ++n_done_;
      going_on_ = false;
      if (!is_seam(each->coedge)) continue;
      each->edge_class = spring_intercept::at_smooth_seam;
      each->order = 0;
    }
    if (!all_sharp) return;
    if (!met[0] || !met[1]) return process_non_smooth_int(met, slice);

    constexpr int most_attempts = 10;
    auto const unprocessed = [&] { return !met[0]->processed || !met[1]->processed; };
    // A pass may settle one side and not the other, which the next pass then takes alone. If ten
    // passes leave one open, both are closed as they stand.
    for (int attempt = 0; attempt < most_attempts && unprocessed(); ++attempt) process_non_smooth_int(met, slice);
    if (!unprocessed()) return;
    for (spring_intercept* each : met) {
      each->processed = true;
      each->edge_class = spring_intercept::made_at_cap;
    }
    n_done_ += 2;
  }

  void process_non_smooth_int(crossing_pair const& met, blend_slice& slice) {
    if (met[0] && met[1] && !met[0]->processed && !met[1]->processed) {
      if (endcap(met, slice)) {
        n_done_ += 2;
        return;
      }
      for (int const side : {0, 1}) pair_with_next(*met[side], side, slice);
      return;
    }
    // One crossing is open. Tried in this order are a cap together with the next crossing of the
    // other side, a pair with the next one of its own side, and a cap with this crossing alone. If
    // none of them works, it is an internal error.
    int const side = met[0] && !met[0]->processed ? 0 : 1;
    spring_intercept& own = *met[side];
    std::unique_ptr<blend_slice> at;
    crossing_pair both = {};
    both[side] = &own;
    both[1 - side] = search_for_int(slice, 1 - side, nullptr, at);
    number({both[1 - side], nullptr});
    if (both[1 - side] && at && endcap(both, *at)) {
      n_done_ += 2;
      return;
    }
    if (pair_with_next(own, side, slice)) return;
    both[1 - side] = nullptr;
    if (!endcap(both, slice)) sys_error(BL_INTERNAL_ERR);
    ++n_done_;
  }

  // The spring goes out and comes in again.
  bool pair_with_next(spring_intercept& first, int side, blend_slice& slice) {
    // `first` has its number from slice_at_first, and the partner takes the next one. Without a
    // partner, or without a slice there, neither is classified, so the caller can still try a cap.
    std::unique_ptr<blend_slice> at;
    spring_intercept* const second = search_for_int(slice, side, &first, at);
    if (!second || !at) return false;
    number({second, nullptr});
    first.edge_class = spring_intercept::first_of_two;
    second->edge_class = spring_intercept::second_of_two;
    first.processed = second->processed = true;
    n_done_ += 2;
    return true;
  }

  // Goes on from the slice until the faces beyond the crossed edges close the blend, and ends it there.
  bool endcap(crossing_pair const& crossed, blend_slice& slice) {
    constexpr int most_slices = 10;
    int points_passed = 0;
    // If the slice itself is capped already, one short step is still made and the cap is put
    // there; if no step succeeds, it stays at the slice. Otherwise up to ten slices are tried, the
    // first after a twentieth of the base step and the rest at full steps. Without a cap nothing
    // is added. The counts are left to the callers.
    bool capped = end_capped(march_, &slice, crossed, points_passed);
    std::unique_ptr<blend_slice> last;
    double step = first_share * base_step_;
    for (int count = 0; count < most_slices;) {
      std::unique_ptr<blend_slice> next = (last ? *last : slice).make_next_slice(sense_ * step);
      if (!next) {
        step *= 0.5;
        if (step < 0.01 * base_step_) break;
        continue;
      }
      last = std::move(next);
      if (capped) break;
      ++count;
      capped = end_capped(march_, last.get(), crossed, points_passed);
      if (capped) break;
      step = base_step_;
    }
    if (capped) add_end_cap(crossed, last ? *last : slice, true);
    return capped;
  }

  // The next intercept of a side that has not been dealt with, and the slice there.
  spring_intercept* search_for_int(blend_slice& slice, int side, spring_intercept const* but,
                                   std::unique_ptr<blend_slice>& at) {
    std::vector<spring_intercept*>& found = found_[side];
    // The store is searched from its end, so the one found last is taken first. Marching on is
    // needed only if it has none left.
    auto const known =
        std::find_if(found.rbegin(), found.rend(), [&](auto const* each) { return each != but && !each->processed; });
    spring_intercept* const next = known != found.rend() ? *known : march_to_next(slice, side, but);
    if (next) at = slice_at(*next, side);
    return next;
  }

  // Looks ahead on slices of its own, so the walk stays where it is. All that one step meets is
  // stored in `found_` for later calls, and the nearest is returned. Null when the step has shrunk
  // too far, both springs are out of reach, the march has come round to its start, or 400 tries
  // are used up.
  spring_intercept* march_to_next(blend_slice& slice, int side, spring_intercept const* but) {
    constexpr int most_slices = 400;
    std::unique_ptr<blend_slice> last;
    QELbox near_start;
    double step = base_step_;
    for (int count = 0; count < most_slices; ++count) {
      blend_slice& from = last ? *last : slice;
      std::unique_ptr<blend_slice> next = from.make_next_slice(sense_ * step);
      if (!next) {
        step *= 0.5;
        if (step < 0.01 * base_step_) return nullptr;
        continue;
      }
      looks_ahead_ = true;
      std::vector<spring_intercept*> const met = met_between(from, *next, side, but);
      looks_ahead_ = false;
      if (!met.empty()) {
        for (spring_intercept* each : met) each->processed = false;
        found_[side].insert(found_[side].end(), met.begin(), met.end());
        return met.front();
      }
      if (!in_reach(*next)) return nullptr;
      if (!last) {
        update_overlap_box(slice, *next, near_start);
      } else if (completed_loop(*next, near_start, slice, sense_ > 0.0)) {
        return nullptr;
      }
      last = std::move(next);
      step = base_step_;
    }
    return nullptr;
  }

  std::vector<spring_intercept*> found_[2];
  bool looks_ahead_ = false;  // Past the crossings in hand, where a seam counts too.
};

}  // namespace

// Between a face and an edge the intercepts are sorted along the edge, and each that leaves the face is paired with an
// end of the edge.
class edge_ordering {
 public:
  // Expects one face and one edge. `edge_side_` must stay declared before `support_`, which is
  // initialised from it.
  explicit edge_ordering(march_record& march)
      : march_(march),
        edge_side_(is_EDGE(march.support(0)->entity) ? 0 : 1),
        support_(static_cast<support_edge&>(*march.support(edge_side_))) {}

  // `processed` marks what a direction has taken, so the second one cannot take it again. Both
  // sides are sorted before anything is classified, since an intercept on the face looks for its
  // partner among those on the edge.
  void run() {
    for (spring_intercept_list& list : march_.spring_ints) {
      for (spring_intercept& each : list) each.processed = false;
    }
    for (double const sense : senses_of(march_)) {
      sense_ = sense;
      std::vector<spring_intercept*> const on_edge = sorted(edge_side_), on_face = sorted(1 - edge_side_);
      for (spring_intercept* each : on_face) classify(*each, on_edge);
      for (spring_intercept* each : on_edge) {
        if (each->relation == esr_tangent_face) each->edge_class = spring_intercept::at_smooth_edge;
      }
    }
  }

 private:
  // Positive means ahead in the present sense. If the edge runs against the blend and the first
  // slice is at 4, a parameter of 1 gives -(1 - 4) = 3 forwards.
  double along_edge(double t) const {
    return (support_.direction == edge_runs_against ? -sense_ : sense_) *
           (t - march_.first_slice->get_esupp_t(edge_side_));
  }

  std::vector<spring_intercept*> sorted(int side) {
    auto const place = [&](spring_intercept const* each) {
      return along_edge(side == edge_side_ ? each->this_s : each->other_s);
    };
    std::vector<spring_intercept*> ahead;
    for (spring_intercept& each : march_.spring_ints[side]) {
      if (!each.processed && place(&each) > 0.0) ahead.push_back(&each);
    }
    std::ranges::stable_sort(ahead, {}, place);
    int order = 0;
    for (spring_intercept* each : ahead) {
      each->processed = true;
      each->order = static_cast<int>(sense_) * ++order;
    }
    return ahead;
  }

  void classify(spring_intercept& leaving, std::vector<spring_intercept*> const& on_edge) {
    if (!leaving.coedge || !leaving.coedge->edge()->geometry()) sys_error(BL_INTERNAL_ERR);
    EDGE const* const crossed = leaving.coedge->edge();
    // The parameter of a reversed coedge is the negative of that of its edge.
    double const t = leaving.coedge->sense() == FORWARD ? leaving.coedge_par : -leaving.coedge_par;
    std::unique_ptr<blend_slice> at_face;
    if (!is_smooth_convexity(bl_edge_param_convex(crossed, t))) {
      at_face = march_.make_int_slice(leaving, 1 - edge_side_);
      if (!rolls_onto(crossed, t, at_face.get())) return pair_with_end(leaving, std::move(at_face), on_edge);
    }
    leaving.edge_class = spring_intercept::at_smooth_edge;
  }

  bool rolls_onto(EDGE const* crossed, double t, blend_slice* slice) const {
    if (!march_.may_roll_onto_edges || !slice || !slice->eval_derivs(1)) return false;
    QELunit_vector const spring = normalise(slice->get_spring_dir(1 - edge_side_));
    return std::fabs(edge_param_dir(crossed, t) % spring) >= 0.5 && is_suitable_support_edge(crossed, support_.edge());
  }

  void pair_with_end(spring_intercept& leaving, std::unique_ptr<blend_slice> at_face,
                     std::vector<spring_intercept*> const& on_edge) {
    // Relies on the order of the relation values: what comes before esr_tangent_face is passed
    // over. Unless the first one found is at a vertex, both intercepts stay as they are.
    auto const partner =
        std::ranges::find_if(on_edge, [](auto const* each) { return each->relation >= esr_tangent_face; });
    if (partner == on_edge.end() || (*partner)->relation != esr_at_vertex) return;
    spring_intercept& end = **partner;
    EDGE const* const edge = support_.edge();
    // The edge goes straight on beyond the vertex, so the blend need not end there and no cap is
    // made.
    if (edge_straight_on(edge, same_point(end.pos, edge->start_pos()) ? edge->start() : edge->end())) {
      end.edge_class = spring_intercept::at_smooth_edge;
      return;
    }
    leaving.edge_class = end.edge_class = spring_intercept::closed_by_cap;
    // The cap starts from whichever of the two comes later along the edge. The section at the face
    // was made in classify already and may be null.
    bool const end_is_later = along_edge(end.this_s) > along_edge(leaving.other_s);
    std::unique_ptr<blend_slice> const last =
        end_is_later ? march_.make_int_slice(end, edge_side_) : std::move(at_face);
    FACE const* const beyond = leaving.coedge->partner() ? leaving.coedge->partner()->face() : nullptr;
    if (!beyond || !last || !last->eval_derivs(2)) return;
    double const extent = predict_endcap_extent(march_, *last, sense_ > 0.0, beyond);
    if (extent <= QELresabs) {
      (end_is_later ? end : leaving).edge_class = spring_intercept::cap_without_extent;
      return;
    }
    if (std::unique_ptr<blend_slice> const cap = last->make_next_slice(sense_ * extent)) {
      add_after(leaving, 1 - edge_side_, *cap);
      add_after(end, edge_side_, *cap);
    }
  }

  // `crossed` must be an element of that side's list, as it is found by its address; std::next
  // would otherwise step past the end. The new intercept goes directly behind it, whereas
  // add_end_cap puts its own at the head.
  void add_after(spring_intercept const& crossed, int side, blend_slice const& cap) {
    spring_intercept_list& list = march_.spring_ints[side];
    auto const place = std::ranges::find_if(list, [&](auto const& each) { return &each == &crossed; });
    spring_intercept& made = *list.emplace(std::next(place));
    bool const on_edge = side == edge_side_;
    made.kind = on_edge ? spring_intercept::on_edge : spring_intercept::on_face_beside_edge;
    (on_edge ? made.other_uv : made.this_uv) = cap.get_fsupp_uv(1 - edge_side_);
    (on_edge ? made.this_s : made.other_s) = cap.get_esupp_t(edge_side_);
    made.pos = cap.get_spring_pos(side);
    made.edge_class = spring_intercept::made_at_cap;
  }

  march_record& march_;
  int edge_side_;
  support_edge& support_;
  double sense_ = 1.0;
};

void march_record::order_spring_intercepts() {
  if (is_FACE(support(0)->entity) && is_FACE(support(1)->entity)) pairing_walk(*this).run();
}

// Two faces are walked, a face with an edge is sorted along the edge, and without a face nothing
// is done.
void march_record::order_spring_intercepts_2() {
  bool const on_face[] = {is_FACE(support(0)->entity), is_FACE(support(1)->entity)};
  if (on_face[0] && on_face[1]) {
    searching_walk(*this).run();
  } else if (on_face[0] || on_face[1]) {
    edge_ordering(*this).run();
  }
}

}  // namespace qel
