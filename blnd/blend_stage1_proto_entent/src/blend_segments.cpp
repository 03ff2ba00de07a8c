/*
 * Keeps the boundary of a blend's region as rings of pieces and cuts the region up along cross
 * sections or caps. A piece runs from contact to contact and finds its neighbours by its place in
 * the ring that owns it, so the order in a ring is that of the loop. A cut at two contacts first
 * splits the pieces there, then joins the loose ends by two new pieces that are partners. Within
 * one ring this gives a second region, which is handed to the blend's attribute; between two rings
 * it makes them one.
 */
#include "blnd/blend_stage1_proto_entent/blend_segments.hpp"

#include <algorithm>
#include <iterator>

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/least_length_path.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

bool touches_body(blend_int const* contact) {
  return contact && (contact->global_before() != bl_cont_out || contact->global_after() != bl_cont_out);
}

// For a walk along the loop, or against it.
bl_containment behind(blend_int const* contact, bool forward) {
  // Before and after follow the support's parameter. A forward walk over a support that is not
  // reversed has `before` behind it; a backward walk or a reversed support swaps the two, and both
  // together cancel out.
  return forward != contact->support()->reversed ? contact->global_before() : contact->global_after();
}
bl_containment ahead(blend_int const* contact, bool forward) { return behind(contact, !forward); }

std::unique_ptr<blend_seg> across(blend_int* from, blend_int* to, bool as_cross) {
  if (as_cross) return std::make_unique<cross_seg>(from, to);
  return std::make_unique<endcap_seg>(from, to);
}

}  // namespace

// ---- Pieces

blend_seg* blend_seg::next() const { return chain->step(this, 1); }
blend_seg* blend_seg::prev() const { return chain->step(this, -1); }
bl_segment* blend_seg::segment() const { return chain->region; }

void blend_seg::set_partner(blend_seg* other) {
  // Both earlier partnerships are dissolved first, so that neither former partner goes on pointing
  // to a piece that has another. Passing null only releases the present one.
  if (partner_) partner_->partner_ = nullptr;
  partner_ = other;
  if (other) {
    if (other->partner_) other->partner_->partner_ = nullptr;
    other->partner_ = this;
  }
}

bool blend_seg::contains(blend_int const* contact) const {
  if ((start && *contact == *start) || (end && *contact == *end) || (!start && !end)) return true;
  bool const forward = !support->reversed;
  double const t = contact->param();
  if (!end) return forward == (start->param() < t);
  if (!start) return forward == (t < end->param());
  double const from = start->param(), to = end->param();
  bool const between = QELinterval(from, to).contains(t, 0.0);
  // On a closed support a piece may run through the seam, and then it covers what is not between
  // its parameters. With a reversed support and a piece from 2 to 8, the walk goes down from 2 and
  // comes in again above 8: 9 is inside, 5 is not.
  bool const through_seam = forward != (from < to);
  return between != through_seam;
}

bool blend_seg::point() const {
  if (support) return !support->point_curve->cur() || start == end;
  return cross() && same_point(start->point(), end->point());
}

blend_seg* blend_seg::split(blend_int* contact) {
  // The answer is the piece that starts at the contact, while this one keeps the part before it.
  // At an end nothing is cut, so no piece without length arises. Ends are compared by identity
  // here, not by value.
  if (contact == end) return next();
  if (contact == start) return this;
  std::unique_ptr<blend_seg> rest = copy();
  support_entity const* on = contact->support();
  end = rest->start = contact;
  // A contact at the seam is listed twice.
  if (periodic_blend(on) && (!contact->next() || !contact->prev())) {
    rest->start = on->first_int(on->reversed);
    end = on->last_int(on->reversed);
  }
  return chain->insert_after(this, std::move(rest));
}

std::unique_ptr<bl_point_curve> cross_seg::cross_point_curve(ATT_BL_ENT const* att) const {
  std::unique_ptr<bl_point_curve> path = att->geometry()->cross_curve(start);
  if (start->support()->reversed) path->negate();
  return path;
}

COEDGE* cross_seg::find_mate(ATT_BL_ENT const* att) const {
  blend_graph const* graph = current_blend_graph();
  if (!graph) return nullptr;
  auto const runs_back = [&](COEDGE const* coedge) {
    // A cross section shrunk to a point has no direction to compare, so any coedge that starts
    // there will do. Otherwise the ends must match crosswise.
    if (point()) return same_point(end->point(), coedge->start()->position());
    ATT_BL_SEG const* other = find_seg_attrib(coedge);
    return other && other->cross() && same_point(end->point(), other->start()->point()) &&
           same_point(start->point(), other->end()->point());
  };
  for (ENTITY const* entry : graph->imp_atts()->pending) {
    auto const* candidate = entity_cast<ATT_BL_ENT>(entry);
    if (!candidate || candidate == att) continue;
    for (FACE const* face : candidate->sheet_faces()) {
      std::vector<COEDGE*> const coedges = coedges_of(face);
      if (auto const mate = std::ranges::find_if(coedges, runs_back); mate != coedges.end()) return *mate;
    }
  }
  return nullptr;
}

// ---- Rings

bl_seg_chain::bl_seg_chain(bl_segment* owner, ring pieces) : region(owner) { take(std::move(pieces)); }

std::vector<blend_seg*> bl_seg_chain::pieces() const {
  std::vector<blend_seg*> list;
  std::ranges::transform(ring_, std::back_inserter(list), [](auto const& piece) { return piece.get(); });
  return list;
}

int bl_seg_chain::index_of(blend_seg const* piece) const {
  // A piece that is not in the ring gives size(), which discard() must not be given.
  return static_cast<int>(std::ranges::find(ring_, piece, [](auto const& member) { return member.get(); }) -
                          ring_.begin());
}

blend_seg* bl_seg_chain::step(blend_seg const* from, int by) const {
  return ring_[(index_of(from) + by + size()) % size()].get();
}

blend_seg* bl_seg_chain::insert_after(blend_seg const* place, std::unique_ptr<blend_seg> piece) {
  piece->chain = this;
  return ring_.insert(ring_.begin() + index_of(place) + 1, std::move(piece))->get();
}

void bl_seg_chain::discard(blend_seg const* piece) { ring_.erase(ring_.begin() + index_of(piece)); }

bl_seg_chain::ring bl_seg_chain::release_from(blend_seg const* piece) {
  // The ring is left empty, and the pieces still name it as their chain until take() gives them
  // their new one.
  std::ranges::rotate(ring_, ring_.begin() + index_of(piece));
  return std::exchange(ring_, {});
}

void bl_seg_chain::take(ring pieces) {
  for (std::unique_ptr<blend_seg>& piece : pieces) {
    piece->chain = this;
    ring_.push_back(std::move(piece));
  }
}

// ---- Regions

bl_segment::~bl_segment() = default;

std::vector<blend_seg*> bl_segment::pieces() const {
  std::vector<blend_seg*> list;
  for (std::unique_ptr<bl_seg_chain> const& chain : chains)
    std::ranges::copy(chain->pieces(), std::back_inserter(list));
  return list;
}

void bl_segment::tidy() {
  // End caps go first and swallow the side caps next to them; the second round merges the side
  // caps that remain. Merging stops at a contact that touches the body, and the last piece of a
  // ring is kept.
  for (bool const sides : {false, true}) {
    for (std::unique_ptr<bl_seg_chain> const& chain : chains) {
      for (blend_seg* piece : chain->pieces()) {
        // It may have been taken into another by now.
        if (!chain->holds(piece) || !piece->cap() || piece->sidecap() != sides) continue;
        while (chain->size() > 1 && piece->prev()->cap() && !touches_body(piece->prev()->end)) {
          piece->start = piece->prev()->start;
          chain->discard(piece->prev());
        }
        while (chain->size() > 1 && piece->next()->cap() && !touches_body(piece->next()->start)) {
          piece->end = piece->next()->end;
          chain->discard(piece->next());
        }
      }
    }
  }
}

void bl_segment::find_segs(blend_int const* contact, blend_seg*& before, blend_seg*& after) const {
  // Two different pieces mean that the contact is a joint between them, the same piece twice that
  // it lies inside, and null that it is not on this region.
  before = after = nullptr;
  for (blend_seg* piece : pieces()) {
    if (piece->start && *piece->start == *contact) {
      before = piece->prev();
      after = piece;
    } else if (piece->end && *piece->end == *contact) {
      before = piece;
      after = piece->next();
    } else if (piece->support == contact->support() && piece->contains(contact)) {
      before = after = piece;
    } else {
      continue;
    }
    return;
  }
}

blend_seg* bl_segment::split(blend_int* from, blend_int* to, bool as_cross) {
  blend_seg *before = nullptr, *after = nullptr, *unused = nullptr;
  find_segs(from, before, unused);
  if (!before) return nullptr;
  // Splitting shortens `before` to end at `from`. The search for `to` must come after this, since
  // it may lie on the piece just split off.
  if (before == unused) before->split(from);
  find_segs(to, unused, after);
  if (!after) return nullptr;
  if (unused == after) after = after->split(to);
  return split(before, after, as_cross);
}

blend_seg* bl_segment::split(blend_seg* from, blend_seg* to, bool as_cross) {
  // Neighbours are taken while the rings are whole, because next() and prev() depend on them.
  blend_seg* const beyond = from->next();
  blend_seg* const arriving = to->prev();
  std::unique_ptr<blend_seg> out = across(from->end, to->start, as_cross);
  std::unique_ptr<blend_seg> back = across(arriving->end, beyond->start, as_cross);
  blend_seg* const answer = back.get();
  back->set_partner(out.get());

  bl_seg_chain* const kept = from->chain;
  bl_seg_chain* const other = to->chain;
  if (kept != other) {
    // The new ring runs from `beyond` to `from`, over to the other ring from `to` to `arriving`,
    // and back to `beyond`.
    bl_seg_chain::ring joined = kept->release_from(beyond);
    joined.push_back(std::move(out));
    std::ranges::move(other->release_from(to), std::back_inserter(joined));
    joined.push_back(std::move(back));
    kept->take(std::move(joined));
    std::erase_if(chains, [&](auto const& chain) { return chain.get() == other; });
    return answer;
  }

  // With a ring A B C D, `from` A and `to` C, the turned ring is C D A B. C D A is closed by `out`
  // and stays; B is closed by `back` and becomes the new region. Any other rings stay with this
  // region.
  bl_seg_chain::ring near = kept->release_from(to), far;
  auto const last = std::ranges::find(near, from, [](auto const& piece) { return piece.get(); });
  std::move(last + 1, near.end(), std::back_inserter(far));
  near.erase(last + 1, near.end());
  near.push_back(std::move(out));
  far.push_back(std::move(back));
  kept->take(std::move(near));
  auto region = std::make_shared<bl_segment>(att);
  region->chains.push_back(std::make_unique<bl_seg_chain>(region.get(), std::move(far)));
  att->add_segments(std::move(region));
  return answer;
}

blend_seg* bl_segment::find_endcap(blend_seg const* side, bool forward) const {
  if (!side->sidecap()) return nullptr;
  blend_int const* lead = forward ? side->start : side->end;
  blend_int const* trail = forward ? side->end : side->start;
  // The side cap must have the body on both sides of it: the spring leaves the body at one end and
  // returns at the other.
  if (!lead || behind(lead, forward) == bl_cont_out || !trail || ahead(trail, forward) == bl_cont_out) return nullptr;

  blend_seg* best = nullptr;
  blend_int const* best_contact = nullptr;
  for (blend_seg* piece : pieces()) {
    blend_int const* contact = forward ? piece->start : piece->end;
    if (!piece->spring() || piece->support == side->support || !contact) continue;
    if (behind(contact, forward) != bl_cont_out) continue;
    // Only the nearest candidate is put to the final test. If that fails, no farther one is tried.
    if (best && distance(contact->point(), lead->point()) >= distance(best_contact->point(), lead->point())) continue;
    best = piece;
    best_contact = contact;
  }
  return best && is_an_endcap(lead, best_contact, trail, forward ? leaving_side : entering_side) == endcap_yes
             ? best
             : nullptr;
}

}  // namespace qel
