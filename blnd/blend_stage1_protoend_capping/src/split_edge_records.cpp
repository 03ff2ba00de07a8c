/*
 * Carries an edge's intersection records against a face over to another edge, and trims such
 * records to an edge's present range. Copying gives the second edge duplicate lists, maps vertex
 * references from one edge to the other and then thins out the vertices' attributes, but leaves
 * parameters and range as they were. Trimming is a separate step for when the edge has its final
 * range and vertices: it snaps, drops, sorts and relinks each side's list, then adds records where
 * an end falls inside a coincident stretch.
 */
#include "blnd/blend_stage1_protoend_capping/src/split_edge_records.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Both neighbours must call the span between them coincident. A null one gives false, so the first
// and last records need no special case.
bool coincident_between(edge_face_int const* low, edge_face_int const* high) {
  return low && high && is_coincident(low->cs_int->high_rel) && is_coincident(high->cs_int->low_rel);
}

// Links from the back, overwriting whatever `next` each record had; no records give a null list.
edge_face_ptr chain(std::vector<edge_face_ptr> const& records) {
  edge_face_ptr list;
  for (auto record = records.rbegin(); record != records.rend(); ++record) {
    (*record)->next = list;
    list = *record;
  }
  return list;
}

edge_face_ptr copy_list(edge_face_int* list, EDGE const* from, EDGE* onto, FACE* face) {
  std::vector<edge_face_ptr> copies;
  for (edge_face_int const& record : records_of(list)) {
    edge_face_ptr const copy = copies.emplace_back(make_handle<edge_face_int>(record));
    copy->edge = onto;
    copy->body = get_owning_body(onto);
    // Vertices correspond by their role on the edge, start to start and end to end, whatever their
    // positions.
    if (record.vertex == from->end()) {
      copy->vertex = onto->end();
    } else if (record.vertex == from->start()) {
      copy->vertex = onto->start();
    }
    // Here position decides, since a vertex of the new edge may lie elsewhere than its
    // counterpart. The break gives a closed edge one attribute, not two.
    for (VERTEX* vertex : {onto->start(), onto->end()}) {
      if (!same_point(copy->int_point, vertex->position())) continue;
      new ATTRIB_EFINT(vertex, face, copy);
      break;
    }
  }
  return chain(copies);
}

// Cuts lists of records, which may have been made for a longer edge, down to the edge as it now is.
class record_fitter {
 public:
  record_fitter(EDGE* edge, FACE* face) : edge_(edge), face_(face), range_(edge->param_range()) {}

  edge_face_ptr fit(edge_face_int* list) {
    std::vector<edge_face_ptr> all;
    for (edge_face_int& record : records_of(list)) all.emplace_back(&record);
    // Stretches are noted before any record is placed, because placing changes the parameters and
    // relations that this test reads.
    for (std::size_t i = 0; i < all.size(); ++i) {
      edge_face_int const* before = i > 0 ? all[i - 1].get() : nullptr;
      if (coincident_between(before, all[i].get())) note_stretch(*before, *all[i]);
    }

    std::vector<edge_face_ptr> kept;
    for (std::size_t i = 0; i < all.size(); ++i) {
      bool const stretch_before = i > 0 && coincident_between(all[i - 1].get(), all[i].get());
      bool const stretch_after = coincident_between(all[i].get(), all[i]->next.get());
      if (place(*all[i], stretch_before, stretch_after)) kept.push_back(all[i]);
    }
    // The two ends of a closed edge are one point, which each piece has only once.
    auto const param = [](edge_face_ptr const& record) { return record->param; };
    // Moving a parameter by a period can upset the order. End records were set to the exact range
    // limits, so duplicates there compare equal, and the stable sort keeps the earlier one.
    std::ranges::stable_sort(kept, {}, param);
    kept.erase(std::ranges::unique(kept, {}, param).begin(), kept.end());
    return chain(kept);
  }

  // Where an end of the edge cuts a coincident stretch.
  void add_records_at_cuts() const {
    if (start_cuts_) cap_add_efint(edge_, /*at_start=*/true, face_, curve_coin, curve_coin);
    if (end_cuts_) cap_add_efint(edge_, /*at_start=*/false, face_, curve_coin, curve_coin);
  }

 private:
  void note_stretch(edge_face_int const& low, edge_face_int const& high) {
    // Strictly inside only: with a stretch from 2 to 6 and an edge from 0 to 4, the end at 4 cuts
    // it and the start does not. An end at 6 already has its record.
    auto const cut_at = [&](double t) { return low.param < t - QELresnor && t + QELresnor < high.param; };
    start_cuts_ |= cut_at(range_.start_pt());
    end_cuts_ |= cut_at(range_.end_pt());
  }

  // False for a record beyond the edge.
  bool place(edge_face_int& record, bool stretch_before, bool stretch_after) const {
    bool const at_start = same_point(record.int_point, edge_->start_pos());
    bool const at_end = same_point(record.int_point, edge_->end_pos());
    if (!at_start && !at_end) {
      double const period = edge_->geometry() ? edge_->geometry()->equation().param_period() : 0.0;
      record.param = reduce_to_range(range_, period, record.param);
      return range_ >> record.param;
    }

    // On a closed edge both tests hold, so the nearer half decides: over 0 to 10, a record at 9.9
    // goes to the end.
    bool const start = at_start && (!at_end || record.param < range_.mid_pt());
    record.param = start ? range_.start_pt() : range_.end_pt();
    record.vertex = start ? edge_->start() : edge_->end();
    // The coincident stretch is on the outer side of this end alone. If the record still claims
    // coincidence on the inner side, no neighbour bears that out, so both relations become
    // unknown.
    bool const stretch_lies_beyond = start ? stretch_before && !stretch_after : stretch_after && !stretch_before;
    if (stretch_lies_beyond && is_coincident(start ? record.cs_int->high_rel : record.cs_int->low_rel))
      record.cs_int->low_rel = record.cs_int->high_rel = curve_unknown;
    if (!find_vfint(record.vertex, face_)) new ATTRIB_EFINT(record.vertex, face_, &record);
    return true;
  }

  EDGE* edge_;
  FACE* face_;
  QELinterval range_;
  // Gathered over every list passed to `fit`, so an end cut on several sides is still handled
  // once.
  bool start_cuts_ = false;
  bool end_cuts_ = false;
};

}  // namespace

ATTRIB_EFINT* copy_attrib_efint(ATTRIB_EFINT* original, EDGE* onto) {
  EDGE* const from = static_cast<EDGE*>(original->owner());
  FACE* const face = original->face();
  auto* const copy = new ATTRIB_EFINT(onto, face, nullptr, original->start_param(), original->end_param(),
                                      original->lists().front().side);
  for (ATTRIB_EFINT::side_list const& list : original->lists())
    copy->set_intersect(list.side, copy_list(list.records.get(), from, onto, face));
  // A vertex shared by both edges comes up twice, which does no harm: the second pass keeps the
  // same attribute.
  for (VERTEX* vertex : {from->start(), from->end(), onto->start(), onto->end()})
    fix_up_vfints(vertex, face, from, onto);
  return copy;
}

void fix_up_efints(ATTRIB_EFINT* attrib) {
  EDGE* const edge = static_cast<EDGE*>(attrib->owner());
  attrib->set_range(std::max(attrib->start_param(), edge->start_param()),
                    std::min(attrib->end_param(), edge->end_param()));
  record_fitter fitter(edge, attrib->face());
  // Walks a copy, since `set_intersect` writes to the lists being read.
  std::vector const before(attrib->lists().begin(), attrib->lists().end());
  for (ATTRIB_EFINT::side_list const& list : before) attrib->set_intersect(list.side, fitter.fit(list.records.get()));
  // Must come last, or setting the fitted lists would overwrite the added records.
  fitter.add_records_at_cuts();
}

void cap_fix_up_efints(EDGE* edge) {
  for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(edge)) fix_up_efints(attrib);
}

void fix_up_vfints(VERTEX* vertex, FACE const* face, EDGE const* first, EDGE const* second) {
  bool one_kept = false;
  for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(vertex)) {
    EDGE const* edge = attrib->intersect() ? attrib->intersect()->edge : nullptr;
    if (attrib->face() != face || (edge != first && edge != second)) continue;
    // After a split, the far vertex may hold one attribute from each piece; the one whose edge no
    // longer reaches it goes. Attributes of other edges or faces were skipped above.
    if (one_kept || (edge->start() != vertex && edge->end() != vertex)) {
      attrib->lose();
    } else {
      one_kept = true;
    }
  }
}

}  // namespace qel
