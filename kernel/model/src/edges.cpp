// The lower topology: coedges, edges and vertices.
#include <cmath>

#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

QEL_ENTITY_DEFINE(COEDGE);
QEL_ENTITY_DEFINE(EDGE);
QEL_ENTITY_DEFINE(VERTEX);

namespace {

// A face's box rests on the coedges of its loops, so each change to a coedge's links, edge, sense
// or geometry must come through here. A coedge without a face has nothing to drop.
void drop_face_box(COEDGE const* coedge) {
  if (FACE const* face = coedge->face()) face->drop_bound_of(coedge->loop());
}

QELposition const& position_of(VERTEX const* vertex) {
  if (!vertex) sys_error(MODEL_NO_POINT);
  return vertex->position();
}

// A partial copy closes the partner ring over the coedges that it leaves out.
COEDGE* first_copied(COEDGE* first, entity_map const& copies) {
  COEDGE* found = copies(first);
  if (found) return found;
  // The walk does not stop early, so the first copy found is kept. In a ring A, B, C of which A
  // and C are copied, a search from B yields the copy of C.
  walk_links<&COEDGE::partner>(first, [&](COEDGE* coedge) { found = found ? found : copies(coedge); });
  return found;
}

// On a curve with ends, a point at the expected end gets that parameter exactly, even when the curve is closed.
double param_of_end(curve const& path, QELposition const& point, bool at_high_end) {
  QELinterval const range = path.param_range();
  if (!path.periodic() && range.finite()) {
    double const end = at_high_end ? range.end_pt() : range.start_pt();
    // A curve may go on past its edge to where its surfaces no longer meet: it has no point there.
    bool meets = false;
    // An error during evaluation leaves meets false, and the parameter is then found from the
    // point itself.
    trap_errors([&] { meets = same_point(path.eval_position(end), point); });
    if (meets) return end;
  }
  return path.param(point);
}

// The distance from one parameter up to the other, going forwards round the period. std::fmod
// keeps the sign of its first argument, so a negative rest is lifted by one period: from 5 to 1
// with period 6 gives -4, hence 2. Equal parameters give 0.
double forward_span(double from, double to, double period) {
  double const span = std::fmod(to - from, period);
  return span < 0.0 ? span + period : span;
}

// The stretch of a curve between two points. An end that `given` bounds is taken from there.
QELinterval range_between(curve const& path, QELposition const& first, QELposition const& last, bool closed,
                          QELinterval const& given) {
  double low = given.bounded_below() ? given.start_pt() : param_of_end(path, first, false);
  double const high = given.bounded_above() ? given.end_pt() : param_of_end(path, last, true);
  double const period = path.param_period();
  if (period == 0.0) return {low, high};

  // The ends of a closed edge coincide, for which forward_span would give about 0 instead of the
  // full turn.
  double const span = closed ? period : forward_span(low, high, period);
  // A given upper end stays fixed and the lower one is measured back from it. With period 6, ends
  // 5 and 1 and the 1 given, the span is 2 and the result runs from -1 to 1.
  if (given.bounded_above()) return {high - span, high};
  // A start on the seam is taken at the beginning of the curve's range.
  if (!given.bounded_below() && low > path.param_range().end_pt() - QELresnor) low -= period;
  // The upper end is moved by whole periods to lie next to low + span. With period 6, ends 5 and 1
  // and neither given, the span is 2, so 1 becomes 7 and the result runs from 5 to 7.
  return {low, closed ? low + period : nearest_periodic(high, period, low + span)};
}

}  // namespace

// ---- COEDGE

COEDGE::COEDGE(EDGE* edge, relative_sense sense, COEDGE* previous, COEDGE* next)
    : next_(next), previous_(previous), edge_(edge), sense_(sense) {
  // A lost coedge does not count as the edge's first, so the new one takes its place instead of
  // joining its ring.
  COEDGE* const first = edge && edge->coedge() && !edge->coedge()->is_lost() ? edge->coedge() : nullptr;
  // Nothing may point here until nothing can fail.
  for (ENTITY const* linked : std::initializer_list<ENTITY*>{previous, next, first, first ? nullptr : edge}) {
    if (linked) linked->backup();
  }
  if (previous) previous->set_next(this);
  if (next) next->set_previous(this);
  if (first) {
    // A lone coedge has no partner, so the second one makes a ring of two: first, this, first. A
    // third goes in directly after the first and points to what the first pointed to before.
    partner_ = first->partner_ ? first->partner_ : first;
    first->set_partner(this);
  } else if (edge) {
    edge->set_coedge(this);
  }
}

void COEDGE::set_next(COEDGE* next) {
  set_field(next_, next);
  drop_face_box(this);
}

void COEDGE::set_previous(COEDGE* previous) {
  set_field(previous_, previous);
  drop_face_box(this);
}

void COEDGE::set_edge(EDGE* edge) {
  set_field(edge_, edge);
  drop_face_box(this);
}

void COEDGE::set_sense(relative_sense sense) {
  set_field(sense_, sense);
  drop_face_box(this);
}

void COEDGE::set_geometry(PCURVE* geometry) {
  // The backup must come before use_geometry, so that the record holds the old geometry.
  backup();
  drop_face_box(this);
  use_geometry(this, geometry_, geometry);
}

void COEDGE::set_owner(ENTITY* owner) {
  // The box is dropped twice: this call reaches the face of the old owner, the one at the end that
  // of the new owner.
  drop_face_box(this);
  set_field(owner_, owner);
  // in_loop_ must agree with owner_, so whatever sets owner_ has to set it too, as restore_common
  // and copy_common do.
  in_loop_ = is_LOOP(owner_);
  drop_face_box(this);
}

// A reversed coedge sees its edge's parameters negated: 2 to 5 on the edge is -5 to -2 here.
// Without an edge the range is the single value 0.
QELinterval COEDGE::param_range() const {
  if (!edge_) return QELinterval(0.0);
  return sense_ == REVERSED ? -edge_->param_range() : edge_->param_range();
}

QELposition COEDGE::start_pos() const { return position_of(start()); }

QELposition COEDGE::end_pos() const { return position_of(end()); }

double COEDGE::get_tolerance() const { return edge_ ? edge_->get_tolerance() : 0.0; }

std::unique_ptr<curve> COEDGE::oriented_curve() const {
  if (!edge_ || !edge_->geometry()) return nullptr;
  // The two senses cancel each other, so a reversed coedge on a reversed edge gets the curve in
  // its own direction. The caller owns the result.
  return edge_->geometry()->trans_curve(NULL_REF, sense_ != edge_->sense());
}

void COEDGE::lose() {
  // A second call must end here, or the geometry would be released twice.
  if (is_lost()) return;
  ENTITY::lose();
  release_geometry(this, geometry_);
}

void COEDGE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  list.add(edge_);
  scan_geometry(list, reason, geometry_);
  // Only an upward scan follows the neighbours and the owner. Otherwise partner_ would lead from
  // one coedge into the adjoining faces.
  if (!scans_upward(reason)) return;
  for (ENTITY* linked : std::initializer_list<ENTITY*>{next_, previous_, partner_, owner_}) list.add(linked);
}

// restore_common reads the fields in exactly this order, so the two must change together.
void COEDGE::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(previous_);
  write_ptr(partner_);
  write_ptr(edge_);
  write_logical(sense_, "forward", "reversed");
  write_ptr(owner_);
  write_ptr(geometry_);
}

void COEDGE::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<COEDGE>();
  previous_ = read_ptr<COEDGE>();
  partner_ = read_ptr<COEDGE>();
  edge_ = read_ptr<EDGE>();
  sense_ = read_logical("forward", "reversed");
  owner_ = read_ptr();
  in_loop_ = is_LOOP(owner_);
  // A coedge with no owner is accepted, but an owner that is neither a loop nor a wire ends the
  // restore.
  if (owner_ && !loop() && !wire()) restore_failed("a coedge belongs to neither a loop nor a wire");
  use_geometry(this, geometry_, read_ptr<PCURVE>());
}

void COEDGE::copy_common(COEDGE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  next_ = copies(source.next_);
  previous_ = copies(source.previous_);
  partner_ = first_copied(source.partner_, copies);
  // When no other coedge of the ring was copied, the search comes back to this one. A lone coedge
  // has a null partner, not itself.
  if (partner_ == this) partner_ = nullptr;
  edge_ = copies(source.edge_);
  sense_ = source.sense_;
  owner_ = copies(source.owner_);
  in_loop_ = is_LOOP(owner_);
  use_geometry(this, geometry_, copies(source.geometry_));
}

// ---- EDGE

EDGE::EDGE(VERTEX* start, VERTEX* end, CURVE* geometry, relative_sense sense, EDGE_cvty convexity,
           opt_ref<QELinterval const> range)
    : start_(start), end_(end), convexity_(convexity), sense_(sense) {
  // An empty range is treated as if none were given, and the range then follows from the vertices.
  if (range && !range->empty()) given_range_ = *range;
  use_geometry(this, geometry_, geometry);
  for (VERTEX* vertex : {start, end}) {
    if (!vertex) continue;
    // The new edge takes over an existing record, so a vertex's list does not grow with each edge
    // made there. A closed edge at a fresh vertex is added in the first pass, and in the second
    // replace_edge finds old and new equal and does nothing.
    if (vertex->edge()) {
      vertex->replace_edge(vertex->edge(), this);
    } else {
      vertex->add_edge(this);
    }
  }
}

// When both coedges of an edge lie on the same face, as at a seam, the one met first in the ring
// is returned. The result is null when none matches.
COEDGE* EDGE::coedge(FACE const* face) const {
  COEDGE* found = nullptr;
  walk_links<&COEDGE::partner>(coedge_, [&](COEDGE* coedge) {
    if (!found && coedge->face() == face) found = coedge;
  });
  return found;
}

void EDGE::set_start(VERTEX* start) {
  // This call makes the backup, so it must precede the change of the field. It also discards a
  // given range, so a caller who wants both has to set the range last. The same holds for the
  // other setters here.
  set_param_range(NULL_REF);
  start_ = start;
}

void EDGE::set_end(VERTEX* end) {
  set_param_range(NULL_REF);
  end_ = end;
}

void EDGE::set_geometry(CURVE* geometry) {
  set_param_range(NULL_REF);
  use_geometry(this, geometry_, geometry);
}

void EDGE::set_sense(relative_sense sense) {
  set_param_range(NULL_REF);
  sense_ = sense;
}

void EDGE::set_param_range(opt_ref<QELinterval const> range) {
  // A null or empty argument becomes the infinite interval, which stands for a range to be derived
  // from the vertices.
  QELinterval const given = range && !range->empty() ? *range : QELinterval(interval_infinite);
  backup();
  given_range_ = given;
  range_.reset();
  drop_boxes();
}

// The range is recorded before it goes. Otherwise an attribute that asks for it in the middle of a roll-back, when the
// vertices are not back yet, would have it derived from where they had been moved.
void EDGE::vertex_moved() {
  if (range_) backup_for_cache();
  range_.reset();
  drop_boxes();
}

void EDGE::drop_boxes() const {
  set_bound(nullptr);
  walk_links<&COEDGE::partner>(coedge_, drop_face_box);
}

QELinterval EDGE::store_derived_range() const {
  // Derived before anything is touched, so that an error on the way leaves the history and the
  // stored range as they were.
  QELinterval const derived = derive_range();
  backup_for_cache();
  range_ = derived;
  return derived;
}

QELinterval EDGE::derive_range() const {
  if (!geometry_ || !start_ || !end_) return QELinterval(0.0);
  curve const& path = geometry_->equation();
  if (sense_ == FORWARD) return range_between(path, start_pos(), end_pos(), closed(), given_range_);
  // A reversed edge ends where its stretch of the curve begins, so the vertices change places. The
  // given range is in the edge's parameters and is negated on the way in, the result on the way
  // out: -5 to -2 on the edge is 2 to 5 on the curve.
  return -range_between(path, end_pos(), start_pos(), closed(), -given_range_);
}

QELposition EDGE::start_pos() const { return position_of(start_); }

QELposition EDGE::end_pos() const { return position_of(end_); }

QELposition EDGE::mid_pos() const {
  if (!geometry_) return interpolate(0.5, start_pos(), end_pos());
  return geometry_->equation().eval_position(curve_range().mid_pt());
}

QELvector EDGE::start_deriv() const {
  if (!geometry_) return {};
  curve const& path = geometry_->equation();
  // On a reversed edge the parameter, the derivative and the side all change sign. A start
  // parameter of -5 means that the curve is evaluated at 5, from the side below, where the edge
  // lies.
  return sense_ == FORWARD ? path.eval_deriv(start_param(), +1) : -path.eval_deriv(-start_param(), -1);
}

QELvector EDGE::end_deriv() const {
  if (!geometry_) return {};
  curve const& path = geometry_->equation();
  return sense_ == FORWARD ? path.eval_deriv(end_param(), -1) : -path.eval_deriv(-end_param(), +1);
}

double EDGE::length() const {
  if (!geometry_) return 0.0;
  QELinterval const range = curve_range();
  return geometry_->equation().length(range.start_pt(), range.end_pt());
}

// Two different vertices at the same point make an edge closed as well.
bool EDGE::closed() const { return start_ && end_ && (start_ == end_ || same_point(start_pos(), end_pos())); }

// An open arc of a periodic curve is not periodic, so closedness is asked for too.
bool EDGE::periodic() const { return geometry_ && closed() && geometry_->equation().periodic(); }

std::unique_ptr<curve> EDGE::oriented_curve() const {
  return geometry_ ? geometry_->trans_curve(NULL_REF, sense_) : nullptr;
}

// Transforms keep parametrisations, so a given range stands. One that follows from the vertices is derived again, or
// its last digits would not be those of the same body restored.
void EDGE::transform_geometry(QELtransf const&) { vertex_moved(); }

void EDGE::lose() {
  if (is_lost()) return;
  ENTITY::lose();
  release_geometry(this, geometry_);
}

void EDGE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  list.add(start_);
  list.add(end_);
  scan_geometry(list, reason, geometry_);
  if (scans_upward(reason)) list.add(coedge_);
}

void EDGE::save_common() const {
  ENTITY::save_common();
  write_ptr(start_);
  write_ptr(end_);
  write_ptr(coedge_);
  write_ptr(geometry_);
  write_logical(sense_, "forward", "reversed");
  write_int(convexity_);
  // Only a given range is written. A derived one is left out and follows again from the restored
  // vertices.
  write_logical(!given_range_.infinite(), "derived", "range");
  if (!given_range_.infinite()) write_interval(given_range_);
}

void EDGE::restore_common() {
  ENTITY::restore_common();
  start_ = read_ptr<VERTEX>();
  end_ = read_ptr<VERTEX>();
  coedge_ = read_ptr<COEDGE>();
  use_geometry(this, geometry_, read_ptr<CURVE>());
  sense_ = read_logical("forward", "reversed");
  convexity_ = static_cast<EDGE_cvty>(read_int(edge_cvty_concave, edge_cvty_mixed));
  if (read_logical("derived", "range")) given_range_ = read_interval();
  if (given_range_.empty()) restore_failed("an edge's range is empty");
}

void EDGE::copy_common(EDGE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  start_ = copies(source.start_);
  end_ = copies(source.end_);
  // If the edge's first coedge was left out of the copy, another copied one from its ring takes
  // that role.
  coedge_ = first_copied(source.coedge_, copies);
  use_geometry(this, geometry_, copies(source.geometry_));
  sense_ = source.sense_;
  convexity_ = source.convexity_;
  given_range_ = source.given_range_;
  range_ = source.range_;
}

// ---- VERTEX

VERTEX::VERTEX(APOINT* geometry) { use_geometry(this, geometry_, geometry); }

void VERTEX::set_geometry(APOINT* geometry) {
  backup();
  use_geometry(this, geometry_, geometry);
  // The ranges and boxes of these edges depend on the vertex's position and would be stale without
  // this call.
  for (EDGE* edge : edges_around(this)) edge->vertex_moved();
}

bool VERTEX::edge_linked(EDGE const* edge) const { return std::ranges::find(edges_, edge) != edges_.end(); }

void VERTEX::set_edge(EDGE* edge) {
  backup();
  edges_.clear();
  if (edge) edges_.push_back(edge);
}

void VERTEX::add_edge(EDGE* edge) {
  if (!edge || edge_linked(edge)) return;
  backup();
  edges_.push_back(edge);
}

void VERTEX::delete_edge(EDGE const* edge) {
  if (!edge_linked(edge)) return;
  backup();
  edges_.erase(edge);
}

void VERTEX::replace_edge(EDGE const* old_edge, EDGE* new_edge) {
  if (old_edge == new_edge || !edge_linked(old_edge)) return;
  // If the new edge is null or already on record, only the old one goes, which keeps the list free
  // of nulls and duplicates. Otherwise the new edge takes the old one's position.
  if (!new_edge || edge_linked(new_edge)) return delete_edge(old_edge);
  backup();
  *std::ranges::find(edges_, old_edge) = new_edge;
}

void VERTEX::lose() {
  if (is_lost()) return;
  ENTITY::lose();
  release_geometry(this, geometry_);
}

void VERTEX::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  scan_geometry(list, reason, geometry_);
  if (!scans_upward(reason)) return;
  for (EDGE* edge : edges_) list.add(edge);
}

void VERTEX::save_common() const {
  ENTITY::save_common();
  write_ptr(geometry_);
  write_int(count_edges());
  for (EDGE const* edge : edges_) write_ptr(edge);
}

void VERTEX::restore_common() {
  ENTITY::restore_common();
  use_geometry(this, geometry_, read_ptr<APOINT>());
  for (int left = read_count(); left > 0; --left) add_edge(read_ptr<EDGE>());
}

void VERTEX::copy_common(VERTEX const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  use_geometry(this, geometry_, copies(source.geometry_));
  // An edge that was not copied maps to null, which add_edge ignores, so a partial copy may record
  // fewer edges than its source.
  for (EDGE* edge : source.edges_) add_edge(copies(edge));
}

}  // namespace qel
