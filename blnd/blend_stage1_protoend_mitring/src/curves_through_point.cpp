/*
 * Finds the intersection curve of two surfaces that runs through given positions, and directs it
 * from the first to the second. The plain intersection is searched first; if none of its curves
 * fits, an SSI is seeded with the positions, or with a tangency where two end curves cross, and
 * the traced curves are searched in the same way. Where a nearby position is given, it decides
 * between candidates by its distance from their parametric middle. The chosen record leaves its
 * list together with its ownership.
 */
#include "blnd/blend_stage1_protoend_mitring/curves_through_point.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

#include <optional>

#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/curve_curve.hpp"

namespace qel {

namespace {

// Null where a surface has no normal.
SSI_FVAL* value_at(SSI& ssi, QELposition const& pos) {
  // The answer points into the value held by the SSI, so it must be used before the next call
  // overwrites it with another position.
  SSI_FVAL& value = ssi.fval();
  value.overwrite_svecs(ssi.bsf(0)->sf().param(pos), ssi.bsf(1)->sf().param(pos));
  return value.evaluated() ? &value : nullptr;
}

bool is_turning(SSI_FVAL const& value) { return value.gradient_measure() < QELresnor * QELresnor; }

void add_entry_or_terminator(SSI& ssi, QELposition const& pos) {
  SSI_FVAL* value = value_at(ssi, pos);
  if (!value) return;
  if (is_turning(*value)) {
    if (ssi.turning_point(*value)) ssi.add_terminator(*value);
  } else if (ssi.nearpoint(*value)) {
    ssi.add_entry_point(*value);
  }
}

bool lies_on_both(SSI const& ssi, mitre_curve_end const& end) {
  return std::ranges::all_of(std::array{0, 1}, [&](int side) {
    surface const& shape = ssi.bsf(side)->sf();
    return same_point(shape.eval_position(shape.param(end.pos)), end.pos, end.tol);
  });
}

// `reversed` is given when the other end of the same curve has decided it.
mitre_seed seed_end(SSI& ssi, mitre_curve_end& end, blend_end which_end, mitre_curve_sense sense,
                    std::optional<bool> reversed) {
  end.known = end.known && lies_on_both(ssi, end);
  SSI_FVAL* value = end.known ? value_at(ssi, end.pos) : nullptr;
  if (!value) return {};

  // A tangency has no usable direction, so this branch returns before any sense is decided. The
  // flag is raised in the caller's end too, even where only the gradient revealed the tangency.
  if (end.terminator || is_turning(*value)) {
    if (!ssi.turning_point(*value)) return {};
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tterminator at ", value->P());
    end.terminator = true;
    return {ssi.add_terminator(*value)};
  }
  if (!ssi.nearpoint(*value)) return {};
  if (!reversed) reversed = sense.by_convexity ? sense.convex != end.univex : dot(value->T(), end.dir) < 0.0;
  // A branch enters at its start and leaves at its end, and reversal swaps the two. The start of a
  // reversed curve gives true != true, and so becomes an exit.
  bool const entry = (which_end == at_start) != *reversed;
  QEL_TRACE_ITEMS(blend1_module_header, 30, entry ? "\n\tentry point at " : "\n\texit point at ", value->P());
  return {entry ? ssi.add_entry_point(*value) : ssi.add_exit_point(*value), *reversed};
}

// Takes one record out of its list.
surf_surf_list take(surf_surf_list& list, surf_surf_int const* record) {
  // Walks the links rather than the records, so that the first record needs no special case. A
  // null record matches none and yields null, on which pick_terminated relies.
  for (surf_surf_list* link = &list; *link; link = &(*link)->next) {
    if (link->get() == record) return pop_record(*link);
  }
  return nullptr;
}

struct place_on_record {
  surf_surf_int* record = nullptr;
  double t = 0.0;
};

bool passes_through(surf_surf_int const& record, QELposition const& pos, double& t) {
  return record.cur->test_point_tol(pos, QELresabs, NULL_REF, t) && in_range(&record, pos, t);
}

// Directs a curve that holds only one of two positions by the foot of the other.
void direct_part(place_on_record& place, bool holds_first, QELposition const& own, QELposition const& other,
                 opt_ref<QELposition const> near_pos) {
  curve const& path = *place.record->cur;
  QELposition foot;
  double t = path.point_perp(other, foot);
  if (double const period = path.param_period(); period > 0.0) {
    // On a periodic curve the foot is moved by whole periods to the proper side of the held
    // position. With a period of 6, a held parameter of 5 and a foot at 1, ceil(4 / 6) is 1 and
    // the foot goes to 7.
    if (holds_first && t < place.t) t += period * std::ceil((place.t - t) / period);
    if (!holds_first && t > place.t) t -= period * std::ceil((t - place.t) / period);
  }
  if (holds_first) {
    correct_curve_sense(place.record, own, foot, near_pos, place.t, t);
  } else {
    correct_curve_sense(place.record, foot, own, near_pos, t, place.t);
  }
}

surf_surf_list pick_through(surf_surf_list list, QELposition const& first, QELposition const& second,
                            opt_ref<QELposition const> near_pos, double& first_param, double& second_param) {
  place_on_record with_first, with_second;
  surf_surf_int* best = nullptr;
  double least = 0.0;
  for (surf_surf_int& record : records_of(list)) {
    if (!record.cur) continue;
    double t1 = 0.0, t2 = 0.0;
    bool const has_first = passes_through(record, first, t1), has_second = passes_through(record, second, t2);
    QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tcandidate ", *record.cur, "\n\tholds ", has_first, " ", has_second);
    if (has_first) with_first = {&record, t1};
    if (has_second) with_second = {&record, t2};
    if (!has_first || !has_second) continue;

    // The sense is corrected before the middle is measured, because this can move the second
    // parameter and so put the middle on another arc. With a period of 6, parameters 5 and 1
    // become 5 and 7, and the middle goes from 3 to 6.
    correct_curve_sense(&record, first, second, near_pos, t1, t2);
    if (!near_pos) return take(list, &record);
    double const gap = distance(*near_pos, record.cur->eval_position(0.5 * (t1 + t2)));
    if (best && gap >= least) continue;
    best = &record;
    least = gap;
    first_param = t1;
    second_param = t2;
  }
  if (best) return take(list, best);
  // No curve holds both positions at this point, so the two remembered records are different ones
  // and can both be taken from the list.
  if (!with_first.record || !with_second.record) return nullptr;

  direct_part(with_first, true, first, second, near_pos);
  direct_part(with_second, false, second, first, near_pos);
  first_param = with_first.t;
  second_param = with_second.t;
  surf_surf_list pair = take(list, with_first.record);
  pair->next = take(list, with_second.record);
  return pair;
}

// A curve from a known position to one of its own terminators.
struct terminated_stretch {
  surf_surf_list record;
  QELposition term_pos;
  double known_param = 0.0;
  double term_param = 0.0;
};

// Tries both terminators of each curve that passes the known position, and keeps the stretch whose
// middle is nearest to `near_pos`. The record in the result is null if nothing suited.
template <class Suits>
terminated_stretch pick_terminated(surf_surf_list list, QELposition const& known, double tol,
                                   QELposition const& near_pos, Suits suits) {
  terminated_stretch stretch;
  surf_surf_int const* best = nullptr;
  double least = 0.0;
  for (surf_surf_int const& record : records_of(list)) {
    double t = 0.0;
    if (!record.cur || !record.cur->test_point_tol(known, tol, NULL_REF, t)) continue;
    for (blend_end const end : {at_start, at_end}) {
      surf_surf_term_ptr const& term = end == at_start ? record.start_term : record.end_term;
      if (!term || !suits(term->term_pos)) continue;
      double const term_param = end == at_start ? record.start_param : record.end_param;
      double const gap = distance(near_pos, record.cur->eval_position(0.5 * (t + term_param)));
      if (best && gap >= least) continue;
      best = &record;
      least = gap;
      stretch = {nullptr, term->term_pos, t, term_param};
    }
  }
  stretch.record = take(list, best);
  return stretch;
}

surf_surf_list trace_to_tangency(surface const& a, surface const& b, QELposition const& from, QELposition const& to,
                                 QELbox const& box) {
  boxed_intersector solver(a, b, box);
  SSI& ssi = solver.ssi;
  // The known position only helps the solver on to the right branch, while the tangency is put in
  // as a terminator. Either is omitted if it cannot be settled, and the intersection is attempted
  // all the same.
  if (SSI_FVAL* value = value_at(ssi, from); value && ssi.nearpoint(*value)) ssi.add_help_point(*value);
  if (SSI_FVAL* value = value_at(ssi, to); value && ssi.turning_point(*value)) ssi.add_terminator(*value);
  return ssi.intersect();
}

}  // namespace

// The SSI is given the addresses of two members of this same object, so the object has to stay in
// place while the SSI is in use.
boxed_intersector::boxed_intersector(surface const& a, surface const& b, QELbox const& box)
    : first(&a, a.param_range(box)), second(&b, b.param_range(box)), ssi(&first, &second, box, QELresfit, QELresabs) {}

mitre_seeds add_help_points_to_ssi(SSI& ssi, mitre_curve_end& start, mitre_curve_end& end, int n_curves,
                                   mitre_curve_sense sense) {
  mitre_seeds seeds;
  seeds.start = seed_end(ssi, start, at_start, sense, std::nullopt);
  // For a single curve a regular start decides the sense for both ends. If it is missing or a
  // terminator, the end decides and its answer is copied back. With several curves each end keeps
  // its own answer.
  bool const start_decides = n_curves == 1 && seeds.start.point && !start.terminator;
  seeds.end = seed_end(ssi, end, at_end, sense, start_decides ? std::optional(seeds.start.reversed) : std::nullopt);
  if (n_curves == 1) seeds.start.reversed = seeds.end.reversed = (start_decides ? seeds.start : seeds.end).reversed;
  return seeds;
}

bool correct_curve_sense(surf_surf_int* line, opt_ref<QELposition const> first, opt_ref<QELposition const> second,
                         opt_ref<QELposition const> third, QELparameter& first_param, QELparameter& second_param) {
  if (!first || !second) return false;
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\ncorrect_curve_sense from ", *first, " to ", *second);
  curve const& path = *line->cur;
  // At the seam of a closed curve the direction is ambiguous.
  bool const first_on_seam =
      path.closed() && !path.periodic() && line->start_term && line->start_term->term_pos == *first;
  bool negate = dot(path.eval_direction(first_on_seam ? second_param : first_param), *second - *first) < 0.0;

  if (third && !path.closed()) {
    // The chord is no guide: a slender ellipse may set out away from the second position and still reach it.
    negate = second_param < first_param;
  } else if (!negate && third && second_param < first_param) {
    // The way round a closed curve passes the seam, so the second position is given its parameter
    // beyond it. On a closed curve that is not periodic, with range 0 to 10, parameters 4 and 0
    // become 4 and 10.
    second_param = path.periodic() ? second_param + path.param_period() : path.param_range().end_pt();
  }
  if (!negate) return false;
  // Reversing a curve negates its parameters, so both have to follow. On an open curve 5 and 2
  // become -5 and -2, which ascend.
  line->reverse();
  first_param = -first_param;
  second_param = -second_param;
  return true;
}

bool nearest_crossing_of(curve const& a, curve const& b, QELbox const& box, QELposition const& near_pos, double margin,
                         QELposition& crossing) {
  if (a.type() == degenerate_curve_type && b.type() == degenerate_curve_type) {
    if (a.eval_position(0.0) != b.eval_position(0.0)) return false;
    crossing = a.eval_position(0.0);
    return true;
  }
  curve_curve_list const crossings = int_cur_cur(a, b, box);
  if (!crossings) return false;
  crossing = crossings->int_point;
  for (curve_curve_int const& later : records_of(crossings->next)) {
    // A later crossing must be nearer by more than the margin to win. For distances 3.0, 2.7 and
    // 2.4 and a margin of 0.5, the second fails (3.2) and the third is taken (2.9).
    if (distance(later.int_point, near_pos) + margin < distance(crossing, near_pos)) crossing = later.int_point;
  }
  return true;
}

surf_surf_list curs_from_sur_sur_thru_pnt(surface const* a, surface const* b, opt_ref<QELposition const> first,
                                          opt_ref<QELposition const> second, opt_ref<QELposition const> near_pos,
                                          QELbox const& box, QELparameter& first_param, QELparameter& second_param) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ncurs_from_sur_sur_thru_pnt for surfaces\n", *a, "\n", *b);
  surf_surf_list whole = int_surf_surf(*a, *b, box);
  if (!first || !second) {
    erase_records_if(whole, [](surf_surf_int const& record) { return !record.cur; });
    return pop_record(whole);
  }
  if (auto found = pick_through(std::move(whole), *first, *second, near_pos, first_param, second_param)) return found;

  // A traced branch runs along the product of the normals, and so must set out towards the second position.
  bool const exchange = triple_product(a->point_normal(*first), b->point_normal(*first), *second - *first) < 0.0;
  // Exchanging the surfaces turns the product of the normals round, and with it the direction of
  // the branch. The records are transposed afterwards, so that their sides match the caller's
  // order again.
  boxed_intersector solver(exchange ? *b : *a, exchange ? *a : *b, box);
  add_entry_or_terminator(solver.ssi, *first);
  add_entry_or_terminator(solver.ssi, *second);
  surf_surf_list traced = solver.ssi.intersect();
  if (exchange) {
    for (surf_surf_int& record : records_of(traced)) record.transpose();
  }
  return pick_through(std::move(traced), *first, *second, near_pos, first_param, second_param);
}

surf_surf_list single_cur_from_sur_sur_thru_pnt(surface const* a, surface const* b, QELposition& first,
                                                QELposition& second, bool first_known, QELposition const& near_pos,
                                                curve const* end_curve1, curve const* end_curve2, QELbox const& box,
                                                double tol) {
  // Both names refer to the caller's positions. Writing to `sought` therefore completes the pair
  // that correct_curve_sense reads further down.
  QELposition const& known = first_known ? first : second;
  QELposition& sought = first_known ? second : first;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsingle_cur_from_sur_sur_thru_pnt from ", known, "\n", *a, "\n", *b);

  // The far end must be a terminator that lies on both end curves. Here `tol` applies to the known
  // position as well.
  terminated_stretch stretch = pick_terminated(int_surf_surf(*a, *b, box), known, tol, near_pos, [&](auto const& pos) {
    return end_curve1->test_point_tol(pos, tol) && end_curve2->test_point_tol(pos, tol);
  });
  if (stretch.record) {
    sought = stretch.term_pos;
  } else if (nearest_crossing_of(*end_curve1, *end_curve2, box, near_pos, 0.0, sought)) {
    // The crossing of the end curves is now put in as the tangency, and only a terminator at that
    // very position is accepted.
    stretch = pick_terminated(trace_to_tangency(*a, *b, known, sought, box), known, QELresabs, near_pos,
                              [&](QELposition const& pos) { return pos == sought; });
  }
  if (!stretch.record) return nullptr;

  double& first_param = first_known ? stretch.known_param : stretch.term_param;
  double& second_param = first_known ? stretch.term_param : stretch.known_param;
  correct_curve_sense(stretch.record.get(), first, second, near_pos, first_param, second_param);
  return std::move(stretch.record);
}

}  // namespace qel
