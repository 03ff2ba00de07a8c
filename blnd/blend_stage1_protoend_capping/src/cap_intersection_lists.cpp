#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/imprint_selection.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// An edge of the blend face that is still to be capped, as against one that capping has made.
bool is_degenerate(COEDGE const* coedge) { return coedge && !coedge->edge()->geometry() && !find_cap_att(coedge); }

void unlink_record(ATTRIB_EFINT* attrib, COEDGE const* coedge, edge_face_ptr const& record) {
  edge_face_int* before = attrib->context_get_intersect(coedge);
  if (before == record.get()) return attrib->context_set_intersect(coedge, record->next);
  while (before && before->next != record) before = before->next.get();
  if (before) before->next = record->next;
}

// A coincident stretch from a vertex to a point inside the edge is only a long touch at that vertex.
void fuse_coincidence_pairs(ATTRIB_EFINT* attrib, COEDGE const* coedge) {
  for (edge_face_ptr low = attrib->context_get_intersect(coedge); low && low->next;) {
    edge_face_ptr const high = low->next;
    bool const stretch = low->cs_int->high_rel == curve_coin && high->cs_int->low_rel == curve_coin;
    if (stretch && low->vertex && !high->vertex) {
      low->cs_int->high_rel = high->cs_int->high_rel;
      low->next = high->next;
      continue;
    }
    if (stretch && !low->vertex && high->vertex) {
      high->cs_int->low_rel = low->cs_int->low_rel;
      unlink_record(attrib, coedge, low);
    }
    low = high;
  }
}

bool duplicates(edge_face_int const& record, edge_face_int const& other) {
  if (other.edge == record.edge || !same_point(record.int_point, other.int_point)) return false;
  return std::ranges::none_of(std::array{other.edge->start(), other.edge->end()}, [&](VERTEX const* vertex) {
    bool const shared = vertex == record.edge->start() || vertex == record.edge->end();
    return shared && same_point(other.int_point, vertex->position());
  });
}

// Turns the edge-face records of a face into crossings, one coedge at a time.
class crossing_collector {
 public:
  crossing_collector(ENTITY* other, surf_surf_int* curves, ff_header* headers, extra_imprint_selector* selector)
      : other_(other), curves_(curves), headers_(headers), selector_(selector) {}

  void add(COEDGE* coedge) {
    ATTRIB_EFINT* const attrib = find_efint(coedge->edge(), other_);
    if (!attrib || is_degenerate(coedge) || !attrib->context_get_intersect(coedge)) return;
    fuse_coincidence_pairs(attrib, coedge);
    for (edge_face_ptr record = attrib->context_get_intersect(coedge); record; record = record->next) {
      if (is_FACE(other_) && !displaces_duplicates(record.get())) unlink_record(attrib, coedge, record);
    }
    done_.push_back({coedge, attrib});
    edge_ff_int(attrib->context_get_intersect(coedge), coedge, curves_, headers_);
  }

 private:
  // False as soon as an earlier record at the same point is preferred to this one.
  bool displaces_duplicates(edge_face_int* record) {
    for (auto const& [coedge, attrib] : done_) {
      edge_face_ptr rival = attrib->context_get_intersect(coedge);
      while (rival && !duplicates(*record, *rival)) rival = rival->next;
      if (!rival) continue;
      if (!preferred(record, rival.get())) return false;
      unlink_record(attrib, coedge, rival);
      for (ff_header& header : records_of(headers_)) {
        erase_records_if(header.list, [&](face_face_int const& crossing) {
          return crossing.entering_efint == rival || crossing.leaving_efint == rival;
        });
      }
    }
    return true;
  }

  bool preferred(edge_face_int* record, edge_face_int* rival) const {
    edge_face_int* chosen = nullptr;
    if (selector_ && selector_->resolve_coincidence(record, rival, chosen)) return chosen == record;
    SURFACE const* geometry = static_cast<FACE const*>(other_)->geometry();
    auto const gap = [&](QELposition const& point) {
      return distance(point, geometry->equation().find_foot(point).point);
    };
    return geometry && gap(rival->int_point) < gap(record->int_point);
  }

  ENTITY* other_;
  surf_surf_int* curves_;
  ff_header* headers_;
  extra_imprint_selector* selector_;
  std::vector<std::pair<COEDGE*, ATTRIB_EFINT*>> done_;
};

edge_face_int const* source_of(face_face_int const& crossing) {
  return (crossing.entering_efint ? crossing.entering_efint : crossing.leaving_efint).get();
}

// A face may pass one vertex several times, with a crossing in each of its corners there. Of more than two, those
// beside an edge that has no curve yet are dropped: they cannot tell on which side of the boundary the curve runs.
void thin_crowded_vertices(face_face_list& list) {
  erase_records_if(list, [&](face_face_int const& crossing) {
    VERTEX const* vertex = source_of(crossing) ? source_of(crossing)->vertex : nullptr;
    if (!vertex || !crossing.at_vertex()) return false;
    COEDGE const* neighbour = crossing.entering_efint ? crossing.entering->next() : crossing.leaving->previous();
    if (neighbour->edge()->geometry()) return false;
    int at_vertex = 0;
    for (face_face_int const& other : records_of(list))
      at_vertex += source_of(other) && source_of(other)->vertex == vertex;
    return at_vertex > 2;
  });
}

// Makes a crossing in a corner name the two coedges that meet there, even where one of them is a mere point. Where the
// curve runs along one of them and the other has no curve yet, it is unknown whether it goes on along that one.
void settle_degenerate_corner(face_face_int& crossing) {
  if (!crossing.at_vertex()) return;
  if (crossing.entering->next() != crossing.leaving && source_of(crossing)) {
    if (source_of(crossing)->edge == crossing.entering->edge() && is_degenerate(crossing.entering->next())) {
      crossing.leaving = crossing.entering->next();
      crossing.leaving_param = edge_param_at_start(crossing.leaving);
    } else if (is_degenerate(crossing.leaving->previous())) {
      crossing.entering = crossing.leaving->previous();
      crossing.entering_param = edge_param_at_end(crossing.entering);
    }
  }
  if (crossing.tang == tang_cross) return;
  containment& by_entering = crossing.tang == tang_with ? crossing.before : crossing.after;
  containment& by_leaving = crossing.tang == tang_with ? crossing.after : crossing.before;
  if (is_degenerate(crossing.leaving) && by_entering == cont_on) by_leaving = cont_unknown;
  if (is_degenerate(crossing.entering) && by_leaving == cont_on) by_entering = cont_unknown;
}

// Whether the curve seems to set out along a closed edge and to have come back at once. If that is to be blended, too,
// it has to come first.
bool skips_closed_edge(face_face_int const& first, face_face_int const& second) {
  bool const seems_to = first.before == cont_out && first.after == cont_on && second.before == cont_on &&
                        second.after == cont_out && first.param == second.param;
  auto const starts_and_ends = [](COEDGE const* between, COEDGE const* same) {
    return between == same && between->start() == between->end() && !find<ATTRIB_BLEND>(between->edge());
  };
  return seems_to &&
         (starts_and_ends(first.leaving, second.entering) || starts_and_ends(first.entering, second.leaving));
}

// Whether the curve comes to the vertex inside the face and goes on inside it, though it seems to come in first and
// then to go out. So it does where a hole touches the outline.
bool passes_a_waist(face_face_int const* before, face_face_int const& first, face_face_int const& second) {
  bool const seems_to_touch = first.before == cont_out && first.after == cont_in && second.before == cont_in &&
                              second.after == cont_out && first.param == second.param;
  if (!seems_to_touch) return false;
  return before ? before->after == cont_in : second.next && second.next->before == cont_in;
}

// Where a face passes one vertex twice and the curve runs along the edge between the two corners, it goes on, or has
// come, through the corner that lets it in. That one is the farther from the edge, whatever rounding says. Along an
// edge that closes there, it comes back before it sets out again.
void put_corners_in_order(face_face_list const& list) {
  face_face_int const* before = nullptr;
  for (face_face_int* first = list.get(); first && first->next; before = first, first = first->next.get()) {
    face_face_int& second = *first->next;
    if (!first->at_vertex() || !second.at_vertex() || first->entering->end() != second.entering->end()) continue;
    bool const goes_on =
        first->before == cont_on && second.before == cont_on && first->after == cont_in && second.after == cont_out;
    bool const has_come =
        first->after == cont_on && second.after == cont_on && first->before == cont_out && second.before == cont_in;
    if (!goes_on && !has_come && !skips_closed_edge(*first, second) && !passes_a_waist(before, *first, second))
      continue;
    std::swap(*first, second);
    std::swap(first->param, second.param);
  }
}

// Where a face passes one vertex several times, the curve may keep out of some of its corners there.
void drop_corners_passed_by(face_face_list& list) {
  auto const keeps_out = [](face_face_int const& crossing) {
    return crossing.before == cont_out && crossing.after == cont_out;
  };
  erase_records_if(list, [&](face_face_int const& crossing) {
    if (!crossing.at_vertex() || !keeps_out(crossing)) return false;
    auto const comes_in = [&](face_face_int const& other) {
      return other.at_vertex() && other.param == crossing.param && other.entering->end() == crossing.entering->end() &&
             !keeps_out(other);
    };
    face_face_int const* other = list.get();
    while (other && !comes_in(*other)) other = other->next.get();
    return other != nullptr;
  });
}

// A loop that starts and ends at a tangency of its surfaces has a seam too, though it is not periodic. The face may
// pass the seam's point several times, with a crossing in each of its corners there.
void repeat_at_seam(face_face_list& list, curve const& path) {
  if (!list || !path.closed()) return;
  QELinterval const range = path.param_range();
  QELposition const seam = path.eval_position(range.start_pt());
  std::vector<face_face_int const*> at_low_end, at_high_end;
  bool has_left_seam = false;
  for (face_face_int const& crossing : records_of(list)) {
    if (!same_point(crossing.int_point, seam)) {
      has_left_seam = true;
      at_high_end.clear();
    } else if (crossing.param > range.mid_pt()) {
      at_high_end.push_back(&crossing);
    } else if (!has_left_seam) {
      at_low_end.push_back(&crossing);
    }
  }
  if (at_low_end.empty() == at_high_end.empty()) return;

  std::ranges::reverse(at_high_end);  // Each is put before the last.
  for (face_face_int const* crossing : at_high_end.empty() ? at_low_end : at_high_end) {
    face_face_list twin = cap_copy_ff_int(crossing);
    twin->param = at_high_end.empty() ? range.end_pt() : range.start_pt();
    // Such a loop has a corner at its seam, so that it may well come back on the side on which it left.
    if (!path.periodic()) twin->before = twin->after = cont_unknown;
    at_high_end.empty() ? append_records(list, std::move(twin)) : insert_records(list, std::move(twin));
  }
}

// From the curve's direction on this side of its seam alone.
void classify_by_direction(face_face_int& crossing, curve const& path) {
  COEDGE const* coedge = crossing.leaving;
  double const t = by_sense_of(coedge, crossing.leaving_param);
  QELunit_vector const heading = path.eval_direction(crossing.param);
  QELunit_vector const boundary = coedge_param_dir(coedge, t);
  QELunit_vector const outward = normalise(boundary * coedge_param_outdir(coedge, t));
  crossing.before = crossing.after = cont_unknown;
  if (outward.is_zero()) return;

  double const bend = (path.eval_curvature(crossing.param) - coedge_param_curv(coedge, t)) % outward;
  double const tolerance = std::max(std::sqrt(2.0 * std::fabs(bend) * QELresabs), QELresnor);
  if (double const slope = outward % heading; std::fabs(slope) >= tolerance) {
    crossing.before = slope < 0.0 ? cont_out : cont_in;
    crossing.after = slope < 0.0 ? cont_in : cont_out;
  } else if ((heading * boundary).len() < tolerance) {
    crossing.before = crossing.after = cont_on;
    crossing.tang = heading % boundary > 0.0 ? tang_with : tang_against;
  }
}

}  // namespace

void cap_make_ff_int_list(FACE* face, ENTITY* other, surf_surf_int* curves, ff_header* headers,
                          extra_imprint_selector* selector) {
  crossing_collector collector(other, curves, headers, selector);
  for (COEDGE* coedge : coedges_of(face)) collector.add(coedge);

  for (; curves && headers; curves = curves->next.get(), headers = headers->next.get()) {
    if (!curves->cur) continue;
    cap_fix_closed_curve_imprints(curves, headers->list.get());
    thin_crowded_vertices(headers->list);
    merge_ff_list(headers, curves);
    repeat_at_seam(headers->list, *curves->cur);
    classify_unsettled(headers->list, *curves->cur);
    for (face_face_int& crossing : records_of(headers->list)) settle_degenerate_corner(crossing);
    drop_corners_passed_by(headers->list);
    put_corners_in_order(headers->list);
    cap_fix_closed_curve_imprints(curves, headers->list.get());
  }
}

void cap_fix_closed_curve_imprints(surf_surf_int* line, face_face_int* crossings) {
  curve const* path = line ? line->cur.get() : nullptr;
  if (!crossings || !path || !path->closed() || path->periodic()) return;
  QELposition const seam = path->eval_position(path->param_range().start_pt());
  // A crossing in a corner has been judged by both of its edges already; one of them alone could not do better.
  for (face_face_int& crossing : records_of(crossings)) {
    if (crossing.inside_edge() && same_point(crossing.int_point, seam)) classify_by_direction(crossing, *path);
  }
}

bool cap_ffi_on_sheet_boundary(face_face_int const* crossing) {
  if (!crossing) return false;
  if (!crossing->leaving) return true;
  return crossing->inside_edge() ? !crossing->leaving->partner() : fan_from(crossing->leaving, false).open;
}

cap_dir_containment cap_dir_compute_face_containment(QELunit_vector const& direction, COEDGE const* coedge,
                                                     double param, double tol) {
  double const inward = (coedge_param_dir(coedge, param) * direction) % coedge_param_norm(coedge, param);
  return inward > tol ? cap_dir_in : inward < -tol ? cap_dir_out : cap_dir_along;
}

cap_dir_containment cap_dir_compute_face_containment(QELunit_vector const& direction, COEDGE const* coedge,
                                                     double tol) {
  QELunit_vector const ahead = coedge_start_dir(coedge);
  QELunit_vector const behind = -coedge_end_dir(coedge->previous());
  QELunit_vector const normal = coedge_start_norm(coedge);
  if (parallel(ahead, behind, tol)) return cap_dir_undecided;
  if (parallel(direction, ahead, tol)) return cap_dir_along;
  QELvector const level = perpendicular_part(direction, normal);
  if (parallel(level, behind, tol)) return cap_dir_along_previous;
  return angle_between(ahead, level, normal) > angle_between(ahead, behind, normal) ? cap_dir_out : cap_dir_in;
}

}  // namespace qel
