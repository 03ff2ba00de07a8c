/*
 * Turns the curves, nodes and points of an exact section into linked intersection records, leaving
 * out what does not enter the box. Nodes go in before curves, because a curve is cut at the nodes
 * known when it is added, and pieces that meet at a node share its term. Each piece is then probed
 * at one parameter to tell how the surfaces lie on either side of it. Coincident surfaces skip all
 * this and give a single record without a curve.
 */
#include <algorithm>
#include <cmath>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/src/exact_sections.hpp"

namespace qel {

namespace {

constexpr int box_test_depth = 6;
constexpr double probe_fraction = 0.41;  // Away from the places that symmetry makes special.

// Bisects with a cautious answer: an arc still undecided at depth 0, by then 1/64 of the range,
// counts as entering. So true may mean only that its bound overlaps the box.
bool arc_enters(curve const& arc, QELinterval const& range, QELbox const& box, int depth) {
  if (box >> arc.eval_position(range.mid_pt())) return true;
  if (!(arc.bound(range) && box)) return false;
  return depth == 0 || arc_enters(arc, {range.start_pt(), range.mid_pt()}, box, depth - 1) ||
         arc_enters(arc, {range.mid_pt(), range.end_pt()}, box, depth - 1);
}

bool enters(curve const& path, QELinterval const& range, QELbox const& box) {
  if (!CUR_is_straight(path)) return arc_enters(path, range, box, box_test_depth);
  return !(path.param_range(enlarge_box(box, QELresabs)) & range).empty();
}

// The result lies strictly inside the range, even a half-infinite one, where it is 1 away from the
// only end.
double probe_param(QELinterval const& range) {
  if (range.finite()) return range.interpolate(probe_fraction);
  if (range.bounded_below()) return range.start_pt() + 1.0;
  return range.bounded_above() ? range.end_pt() - 1.0 : 0.0;
}

// The part of a line on a cone that is on the right side of the apex.
QELinterval range_on_nappe(straight const& line, surface const& on) {
  if (!SUR_is_cone(on) || is_cylinder(&on)) return QELinterval(interval_infinite);
  auto const& funnel = as<cone>(on);
  QELposition const apex = funnel.get_apex();
  double const t = line.foot_param(apex);
  // The cone is the half on the base's side of the apex, so a line pointing that way starts at t
  // and one pointing the other way ends there.
  return QELinterval(
      dot(line.direction, funnel.base.centre - apex) > 0.0 ? interval_finite_below : interval_finite_above, t, t);
}

class record_maker {
 public:
  record_maker(surface const& first, surface const& second, QELbox const& box)
      : first_(first), second_(second), box_(box) {}

  void add_node(surf_surf_term_ptr const& term) {
    if (term && std::ranges::find(nodes_, term) == nodes_.end()) nodes_.push_back(term);
  }

  void add_curve(exact_curve const& found) {
    curve const& path = *found.shape;
    QELinterval range = path.param_range();
    if (CUR_is_straight(path)) {
      for (surface const* on : {&first_, &second_}) range &= range_on_nappe(as<straight>(path), *on);
      if (range.length() <= QELresabs) return;
    }
    std::vector<double> cuts;
    for (surf_surf_term_ptr const& node : nodes_) {
      double const t = path.foot_param(node->term_pos);
      if (range >> t && path.eval_position(t) == node->term_pos) cuts.push_back(t);
    }
    // A full ellipse without a node on it stays closed and gets no terms, while a line or a
    // subsetted curve still has its ends to record.
    if (cuts.empty()) return add_piece(found, range, CUR_is_straight(path) || path.subsetted());

    std::ranges::sort(cuts);
    if (path.periodic()) {
      // Repeating the first cut one period later closes the loop: cuts 1 and 4 with period 6 give
      // the pieces 1 to 4 and 4 to 7. A single cut gives one full turn.
      cuts.push_back(cuts.front() + path.param_period());
    } else {
      cuts.insert(cuts.begin(), range.start_pt());
      cuts.push_back(range.end_pt());
    }
    for (std::size_t i = 1; i < cuts.size(); ++i) {
      if (cuts[i] > cuts[i - 1] + QELresnor) add_piece(found, {cuts[i - 1], cuts[i]}, true);
    }
  }

  void add_point(QELposition const& point) {
    if (!(box_ >> point)) return;
    auto record = std::make_unique<surf_surf_int>(point);
    record->int_type = int_tangent;
    append_records(records_, std::move(record));
  }

  surf_surf_list take() { return std::move(records_); }

 private:
  surf_surf_term_ptr term_at(QELposition const& point) {
    for (surf_surf_term_ptr const& term : nodes_) {
      if (term->term_pos == point) return term;
    }
    // The new term joins nodes_, so later pieces that end here share it, and curves added later
    // that pass through it are cut here.
    return nodes_.emplace_back(make_handle<surf_surf_term>(point));
  }

  void add_piece(exact_curve const& found, QELinterval const& range, bool terminated) {
    if (!enters(*found.shape, range, box_)) return;
    auto record = std::make_unique<surf_surf_int>(found.shape->make_copy());
    if (terminated && !range.infinite()) {
      record->cur->limit(range);
      if (range.bounded_below()) {
        record->start_param = range.start_pt();
        record->start_term = term_at(record->cur->eval_position(range.start_pt()));
      }
      if (range.bounded_above()) {
        record->end_param = range.end_pt();
        record->end_term = term_at(record->cur->eval_position(range.end_pt()));
      }
    }
    // This comes after the limits and terms, which are set in the curve's own direction, because
    // relate_record may reverse the record.
    relate_record(*record, probe_param(range), found.tangent, first_, second_);
    append_records(records_, std::move(record));
  }

  surface const& first_;
  surface const& second_;
  QELbox const& box_;
  std::vector<surf_surf_term_ptr> nodes_;
  surf_surf_list records_;
};

surf_surf_rel relation_of_height(double height) {
  if (std::fabs(height) <= QELresnor) return surf_unknown;
  return height > 0.0 ? surf_outside : surf_inside;
}

}  // namespace

surf_surf_list exact_records(exact_section const& section, surface const& first, surface const& second,
                             QELbox const& box, surf_surf_int const* marched) {
  if (section.coincident) {
    QELinterval const u = first.natural_range(u_direction);
    QELpar_pos const uv(probe_param(u), probe_fraction);
    return coincidence_record(dot(first.eval_normal(uv), second.point_normal(first.eval_position(uv))) > 0.0);
  }
  record_maker maker(first, second, box);
  for (QELposition const& node : section.nodes) maker.add_node(make_handle<surf_surf_term>(node));
  // Taking over the terms of the marched records lets exact and marched curves that meet at a
  // point hold the same term.
  for (surf_surf_int const& record : records_of(marched)) {
    maker.add_node(record.start_term);
    maker.add_node(record.end_term);
  }
  for (exact_curve const& found : section.curves) maker.add_curve(found);
  for (QELposition const& point : section.points) maker.add_point(point);
  return maker.take();
}

void relate_record(surf_surf_int& record, double t, bool tangent, surface const& first, surface const& second) {
  QELvector velocity;
  QELposition const point = record.cur->evaluate(t, {&velocity, 1});
  surface_foot const a = first.find_foot(point, NULL_REF, {.curvatures = tangent});
  surface_foot const b = second.find_foot(point, NULL_REF, {.curvatures = tangent});
  if (!tangent) {
    // From here on the curve runs along the cross product of the two normals, on which the fixed
    // sides in set_crossing_relations rest.
    if (triple_product(a.normal, b.normal, velocity) < 0.0) record.reverse();
    set_crossing_relations(record);
    return;
  }
  QELvector const across = cross(a.normal, velocity);
  double const sense = dot(a.normal, b.normal) > 0.0 ? 1.0 : -1.0;
  // With equal normals, a first curvature of 0 and a second of 0.5 give -0.5: the second lies
  // below, so the first is surf_outside and the second surf_inside. Surfaces that touch do not
  // change places across the curve, hence the same relations on the right.
  double const second_above_first = a.curvatures.along(across) - sense * b.curvatures.along(across);
  record.int_type = int_tangent;
  record.left_surf_rel = {relation_of_height(-sense * second_above_first), relation_of_height(second_above_first)};
  record.right_surf_rel = record.left_surf_rel;
}

void set_crossing_relations(surf_surf_int& record) {
  record.int_type = int_normal;
  record.left_surf_rel = {surf_inside, surf_outside};
  record.right_surf_rel = {surf_outside, surf_inside};
}

surf_surf_list coincidence_record(bool same_sense) {
  auto record = std::make_unique<surf_surf_int>(nullptr);
  record->int_type = int_coincident;
  record->left_surf_rel.fill(same_sense ? surf_symmetric : surf_antisymmetric);
  record->right_surf_rel = record->left_surf_rel;
  return record;
}

}  // namespace qel
