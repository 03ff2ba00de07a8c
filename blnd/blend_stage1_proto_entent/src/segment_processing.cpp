// Deciding where a blend between two supports really exists: the region is cut across at pairs of contacts, and what
// lies beyond is discarded.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/edge_contact.hpp"
#include "blnd/blend_stage1_proto_entent/blend_segments.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"

namespace qel {

namespace {

constexpr int max_splitting_steps = 100'000;

// Of a pair of new pieces, drops the region of `beyond` unless both belong to one. Answers the partner.
blend_seg* keep_partner(blend_seg* beyond) {
  blend_seg* const kept = beyond->partner();
  bl_segment* const region = beyond->segment();
  if (kept->segment() != region) region->att->remove_segment(region);
  return kept;
}

blend_seg* try_endcap(blend_int const* contact, blend_seg* piece, bool forward) {
  if (!contact || contact != (forward ? piece->end : piece->start)) return nullptr;
  bl_segment* const region = piece->segment();
  blend_seg* const facing = region->find_endcap(forward ? piece->next() : piece->prev(), forward);
  if (!facing) return nullptr;
  return keep_partner(forward ? region->split(piece, facing, false) : region->split(facing, piece, false));
}

// Whether the short way between the ends of a piece runs through the seam.
bool endcap_crosses_seam(blend_seg const* piece) {
  support_entity const* support = piece->start->support();
  if (!periodic_blend(support)) return false;
  double const gap = std::fabs(piece->start->param() - piece->end->param());
  return gap > support->point_curve->param_period() - gap;
}

// Walks along the two sides of a region: along the loop on one, and against it on the other.
class side_walker {
 public:
  side_walker(blend_seg* piece, blend_int* contact, bool with_loop)
      : piece(piece), contact(contact), support_(contact->support()), with_loop_(with_loop) {}

  blend_seg* piece;
  blend_int* contact;

  blend_seg* beyond() const { return with_loop_ ? piece->next() : piece->prev(); }
  bool at_end_of_piece() const { return contact == (with_loop_ ? piece->end : piece->start); }
  support_entity* support() const { return support_; }

  void advance() {
    if (at_end_of_piece()) piece = beyond();
    bool const backward = support_->reversed == with_loop_;
    blend_int* const next = backward ? contact->prev() : contact->next();
    // A closed blend goes on after the seam's other contact.
    contact = next || !periodic_blend(support_) ? next : contact->next_int(backward);
  }

  // The contact at which the support ends, going this way.
  blend_int* last() const { return support_->first_int(support_->reversed != with_loop_); }

 private:
  support_entity* support_;
  bool with_loop_;
};

class region_splitter {
 public:
  region_splitter(blend_seg* piece_a, blend_seg* piece_b, blend_int* contact_a, blend_int* contact_b)
      : a_(piece_a, contact_a, true), b_(piece_b, contact_b, false) {}

  // The piece left where the region was cut; null when it was not.
  blend_seg* run() {
    if (!a_.piece->support) {
      if (blend_seg* cut = close_up()) return cut;
    }
    return paired() ? find_cut() : find_endcap();
  }

 private:
  bool paired() const {
    return a_.contact && b_.contact && a_.contact == a_.support()->request_int(b_.contact->param());
  }

  // Brings the two contacts level, starting from a slanting end. The one that lies further into the region stays, and
  // the walk along the other side comes towards it:
  //
  //                   fixed o------------- a
  //                        /
  //                 slant /      region
  //                      /
  //     the walk starts o - - -> o-------- b
  //                              level
  blend_seg* close_up() {
    blend_seg const* slant = a_.piece;
    bool const rising = slant->end->param() > slant->start->param();
    // The loop goes on from the slant's end along the region: by falling parameter on a reversed support, and the other
    // way if the slant crosses the seam.
    bool const region_is_higher = slant->end->support()->reversed == endcap_crosses_seam(slant);
    blend_int const* fixed = rising == region_is_higher ? slant->end : slant->start;
    side_walker& walker = fixed == a_.contact ? b_ : a_;
    for (int step = 0; !paired(); ++step) {
      if (step > max_splitting_steps) sys_error(BL_INTERNAL_ERR);
      if (blend_seg* cap = try_endcap(walker.contact, walker.piece, &walker == &a_)) return cap;
      if (walker.at_end_of_piece() && !walker.beyond()->support) break;
      walker.advance();
      if (!walker.contact) break;
    }
    return nullptr;
  }

  static bool touches(blend_int const* contact) {
    return tvx_off_xcurves.on() || in_or_on(contact->global_before()) || in_or_on(contact->global_after());
  }

  // The walk follows the first side.
  bool leaves(blend_int const* contact) const {
    bool const backward = a_.support()->reversed;
    bl_containment const before = backward ? contact->after() : contact->before();
    bl_containment const after = backward ? contact->before() : contact->after();
    // One that was only requested, just beside a face's boundary, knows nothing of what lies beyond.
    bool const known = contact->boundary() || as_edge_contact(contact);
    return known && before != bl_cont_out && after == bl_cont_out;
  }

  bool must_cut() const {
    cross_seg const cross(a_.contact, b_.contact);
    double const width = distance(a_.contact->point(), b_.contact->point());
    auto const goes_on = [&](blend_int* contact) {
      return cross.point() || contact->intercepted(width, NULL_REF, NULL_REF) != blend_cap;
    };
    return (leaves(a_.contact) && touches(b_.contact) && goes_on(a_.contact)) ||
           (leaves(b_.contact) && touches(a_.contact) && goes_on(b_.contact)) ||
           cross.find_mate(a_.piece->segment()->att);
  }

  blend_seg* cut() {
    if (a_.contact != a_.piece->end) a_.piece->split(a_.contact);
    blend_seg* const onward = b_.contact == b_.piece->start ? b_.piece : b_.piece->split(b_.contact);
    return keep_partner(a_.piece->segment()->split(a_.piece, onward, true));
  }

  blend_seg* find_cut() {
    // Counted, because the walk round a closed blend passes over the seam's first contact.
    for (auto left = std::ssize(a_.support()->contacts()); left > 0; --left) {
      if (must_cut()) return cut();
      if (blend_seg* cap = try_endcap(a_.contact, a_.piece, true)) return cap;
      if (blend_seg* cap = try_endcap(b_.contact, b_.piece, false)) return cap;
      a_.advance();
      b_.advance();
      if (!a_.contact || !b_.contact) {
        return keep_partner(a_.piece->segment()->split(a_.last(), b_.last(), false));
      }
      if (!a_.piece->support || !b_.piece->support) return find_endcap();
    }
    return nullptr;
  }

  blend_seg* find_endcap() {
    for (side_walker* walker : {&a_, &b_}) {
      for (int step = 0; walker->contact && walker->piece->support && step < max_splitting_steps; ++step) {
        if (blend_seg* cap = try_endcap(walker->contact, walker->piece, walker == &a_)) return cap;
        walker->advance();
      }
    }
    return a_.piece;
  }

  side_walker a_;
  side_walker b_;
};

blend_seg* do_split(blend_seg* piece_a, blend_seg* piece_b, blend_int* contact_a, blend_int* contact_b) {
  return region_splitter(piece_a, piece_b, contact_a, contact_b).run();
}

// From an end that has been found to the other one.
blend_seg* find_other_end(blend_seg* end) { return do_split(end, end, end->end, end->start); }

// The stretches of a ring that are not capped.
std::vector<QELinterval> made_stretches(bl_seg_chain const& ring) {
  std::vector<QELinterval> stretches;
  for (blend_seg const* piece : ring.pieces()) {
    if (!piece->cap()) stretches.insert(stretches.begin(), {piece->start->param(), piece->end->param()});
  }
  return stretches;
}

// Where both sides of a closed blend lie on their supports.
QELinterval longest_common_stretch(bl_segment const& region) {
  QELinterval longest;
  for (QELinterval const& a : made_stretches(*region.chains[0])) {
    for (QELinterval const& b : made_stretches(*region.chains[1])) {
      QELinterval const common = a & b;
      if (!common.empty() && common.length() > longest.length()) longest = common;
    }
  }
  return longest;
}

bool made_all_round(bl_segment const& region, blend_int const* contact) {
  blend_seg *before = nullptr, *after = nullptr;
  region.find_segs(contact, before, after);
  return before && !before->cap() && !after->cap();
}

void join_rings(ATT_BL_ENT_ENT* att) {
  bl_segment& region = *att->segments().front();
  support_entity* const supports[2] = {att->support_chain(), att->support_chain()->next()};
  for (support_entity* support : supports) {
    blend_seg *before = nullptr, *after = nullptr;
    region.find_segs(support->first_int(), before, after);
    if (before && before == after && !before->cap()) before->split(support->first_int());
  }
  if (region.chains.size() < 2) return;

  double t = 0.0;
  if (made_all_round(region, supports[0]->first_int()) && made_all_round(region, supports[1]->first_int())) {
    t = supports[0]->first_int()->param();
  } else {
    QELinterval const common = longest_common_stretch(region);
    if (!(common.length() > 0.0)) tvx_sys_error(TVX_CAP_COMPLEX);
    t = common.mid_pt();
  }
  region.split(supports[0]->request_int(t), supports[1]->request_int(t), true);
}

// Where the blend has shrunk to a point, two cross pieces are one.
void pair_up_points(bl_segment const& region) {
  std::vector<blend_seg*> points = region.chains.front()->pieces();
  std::erase_if(points, [](blend_seg const* piece) { return !piece->cross() || !piece->point(); });
  for (auto first = points.begin(); first != points.end(); ++first) {
    for (auto second = first + 1; second != points.end(); ++second) {
      if (same_point((*first)->start->point(), (*second)->start->point())) (*first)->set_partner(*second);
    }
  }
}

}  // namespace

void ATT_BL_ENT_ENT::process_segment() {
  support_entity* const first = support_chain();
  support_entity* const second = first->next();
  for (blend_int const* contact : second->contacts()) first->request_int(contact->param());
  for (blend_int const* contact : first->contacts()) second->request_int(contact->param());

  double const t = ref_param();
  bool const forward = !earmark() || geom_sense() == 1;
  support_entity* const leading = first->reversed != forward ? first : second;
  blend_int* const on_leading = leading->request_int(t);
  blend_int* const on_other = leading->first_other()->request_int(t);
  bl_segment& region = *segments().front();
  auto const require = [](blend_seg const* found, blend_seg const* from) {
    if (!found || found == from->partner()) tvx_sys_error(TVX_INCONS_SEGMS);
  };
  if (earmark()) {
    blend_seg* const mark = region.split(on_leading, on_other, true);
    if (!mark) tvx_sys_error(TVX_INCONS_SEGMS);
    if (mark->partner()->segment() != mark->segment()) remove_segment(mark->partner()->segment());
    require(find_other_end(mark), mark);
  } else {
    blend_seg *before = nullptr, *after = nullptr, *unused = nullptr;
    region.find_segs(on_leading, before, unused);
    region.find_segs(on_other, unused, after);
    if (blend_seg* const one_end = before && after ? do_split(before, after, on_leading, on_other) : nullptr) {
      blend_seg* const other_end = find_other_end(one_end);
      require(other_end, one_end);
      find_other_end(other_end);
    }
  }

  if (geometry()->period() == 0.0) {
    pair_up_points(*segments().front());
  } else if (segments().front()->chains.size() > 1) {
    join_rings(this);
  }
}

}  // namespace qel
