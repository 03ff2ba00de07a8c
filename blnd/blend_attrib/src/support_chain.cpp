/*
 * Keeps, for each support of a blend, a doubly linked chain of records on the entities that the
 * support has been split into or merged with. The blend names one entity per support index, and
 * record_on and chain_of lead from there to the whole chain. Splits add a record behind the old
 * one, merges and losses hand the blend's reference to another entity, and whole chains are
 * copied, joined or lost along with their blends. The rule to keep is that all records of a chain
 * point to the same blend and that the blend names an entity on the chain.
 */
#include "blnd/blend_attrib/support_chain.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_adjacency.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_BLEND_SUPPORT);

namespace {

using record_list = std::vector<ATTRIB_BLEND_SUPPORT*>;

// The whole chain of a record, head first. After supports have merged, the one that the blend names need not be the
// head's. The links come from save files too, so a walk ends where it meets itself.
record_list chain_of(ATTRIB_BLEND_SUPPORT const* member) {
  // The backward walk includes the member itself and is then reversed, and the forward walk starts
  // at its successor. From B in A, B, C the list grows as B, A, becomes A, B and ends as A, B, C.
  // A null member gives an empty list.
  ENTITY_LIST chain;
  auto* record = const_cast<ATTRIB_BLEND_SUPPORT*>(member);
  for (; record && !chain.contains(record); record = record->previous_supp()) chain.add(record);
  chain.reverse();
  for (record = member ? member->next_supp() : nullptr; record && !chain.contains(record);
       record = record->next_supp()) {
    chain.add(record);
  }
  return chain.array<ATTRIB_BLEND_SUPPORT>();
}

// The index tells the two records apart when a blend rests on one face with both sides.
ATTRIB_BLEND_SUPPORT* record_on(ENTITY const* support, ATTRIB_BLEND const* blend, int index) {
  // An exact match on blend and index is preferred. If none has the index, the first record for
  // the blend is taken whatever its index.
  for (auto* record : attribs_of<ATTRIB_BLEND_SUPPORT>(support)) {
    if (record->blend_att() == blend && record->support_index() == index) return record;
  }
  return find_support_attrib(support, blend);
}

bool reaches(record_list const& chain, ENTITY const* support) {
  return std::ranges::any_of(chain, [&](ATTRIB const* record) { return record->owner() == support; });
}

void link(ATTRIB_BLEND_SUPPORT* first, ATTRIB_BLEND_SUPPORT* second) {
  // Either side may be null, which marks an end of the chain: link(nullptr, head) clears the
  // head's backward link.
  if (first) first->set_next_supp(second);
  if (second) second->set_previous_supp(first);
}

// Loses a record without touching its blend's supports.
void discard(ATTRIB_BLEND_SUPPORT* record) {
  // With the blend pointer cleared first, hand_on_support returns early inside lose(), so the
  // blend's supports stay as they are. The neighbours are still linked to each other.
  record->set_blend_att(nullptr);
  record->lose();
}

// Wherever the record's blend names the record's owner.
void hand_on_support(ATTRIB_BLEND_SUPPORT const* record, ENTITY* successor) {
  ATTRIB_BLEND* const blend = record->blend_att();
  if (!blend) return;
  // Works on a copy of the list, so the comparisons are not disturbed by the replacements made in
  // the loop.
  std::vector<ENTITY*> const supports = blend->supports();
  TRACE_STEP("\n\tn_supports=", supports.size(), "  owner of support is ", record->owner());
  // With supports F, F and a record of index 1, only slot 1 changes. With F, G the slot that names
  // F changes whatever the record's index, since there is no doubt about which is meant.
  bool const on_both_sides = std::ranges::count(supports, record->owner()) > 1;
  for (int index = 0; index < std::ssize(supports); ++index) {
    TRACE_STEP("\n\t\tsupport ", index, " is ", supports[index]);
    if (supports[index] != record->owner() || (on_both_sides && index != record->support_index())) continue;
    TRACE_STEP("\n\tsetting supp ", index, " to ", successor);
    blend->replace_support(index, successor);
  }
}

// Gives `kept` the records that it has no equal of, and answers the first.
ATTRIB_BLEND_SUPPORT* adopt_new_records(record_list const& going, record_list const& held, ATTRIB_BLEND* kept) {
  ATTRIB_BLEND_SUPPORT* first = nullptr;
  for (ATTRIB_BLEND_SUPPORT* record : going) {
    // The kept blend already has a record on this entity, and a second one would put the entity on
    // the chain twice.
    if (reaches(held, record->owner())) {
      TRACE_STEP("\n\tduplicate bl_supp found ", record);
      discard(record);
      continue;
    }
    // The records before this one have all been discarded, and each loss closed the gap, so the
    // first survivor is the head of what remains.
    if (!first) {
      first = record;
      TRACE_STEP("\n\tfirst bl_supp found ", record);
    }
    record->set_blend_att(kept);
  }
  return first;
}

// Loses the records on pieces that do not touch the face, and answers the first piece that does.
ENTITY* keep_adjacent_pieces(record_list const& chain, FACE* face, int index) {
  ENTITY* first = nullptr;
  for (ATTRIB_BLEND_SUPPORT* record : chain) {
    ENTITY* const piece = record->owner();
    // A piece that is not a face is cast to null and has to pass the same test.
    bool const touches = adjacent(face, entity_cast<FACE>(piece)) != nullptr;
    TRACE_STEP("\n\ti=", index, " this_sup_ent (", piece ? piece->type_name() : "", ") ", touches ? "" : "not ",
               "adjacent ", piece);
    if (!touches) {
      discard(record);
      continue;
    }
    // Marks the record as fit to keep its blend pointer when it is saved or copied.
    record->set_no_out_of_body_ptrs(true);
    if (!first) first = piece;
  }
  return first;
}

}  // namespace

ATTRIB_BLEND_SUPPORT::ATTRIB_BLEND_SUPPORT(ENTITY* owner, ATTRIB_BLEND* blend, int support_index)
    : ATTRIB_BLEND(owner), support_index_(support_index), blend_(blend) {
  TRACE_STEP("\n\tATTRIB_BLEND_SUPPORT (", support_index, ") made for rel bl att ", blend, " set on ", owner);
}

// Carries over the index alone. The caller has to set the blend, move the record to an owner and
// link it.
ATTRIB_BLEND_SUPPORT* ATTRIB_BLEND_SUPPORT::copy() const {
  return new ATTRIB_BLEND_SUPPORT(nullptr, nullptr, support_index_);
}

void ATTRIB_BLEND_SUPPORT::split_owner(ENTITY* piece) {
  TRACE_STEP("\n\nsplit_owner (bl support): this ", this, " on ", owner(), " new_ent ", piece);
  // Only faces get a record of their own; other pieces of a split leave the chain alone.
  if (!is_FACE(piece)) return;
  ATTRIB_BLEND_SUPPORT* const twin = copy();
  twin->set_blend_att(blend_);
  // The flag survives only if the piece is still in the same body as the old owner, since the
  // blend may otherwise be in another one.
  twin->set_no_out_of_body_ptrs(no_out_of_body_ptrs() && get_owning_body(piece) == get_owning_body(owner()));
  twin->move(piece);
  // The twin must take over next_ first, because the second link overwrites it. A chain this, N
  // becomes this, twin, N.
  link(twin, next_);
  link(this, twin);
  TRACE_STEP("\n\tCOPY blend support to new ent\n\tnew supp is ", twin, "\n\tsplitting blend support ", this,
             " to new_ent ", piece, "\n\tbl_att_ptr ", blend_, [this](FILE*) { check_chain(this); });
}

void ATTRIB_BLEND_SUPPORT::merge_owner(ENTITY* other, bool delete_owner) {
  TRACE_STEP("\n\nmerge_owner (bl support): (delete_owner ", delete_owner, ") this ", this, " on ", owner(),
             " other_ent ", other);
  if (!delete_owner) return;
  // Done even if the record does not move afterwards, so the blend stops naming an entity that is
  // about to be deleted.
  hand_on_support(this, other);
  // The chain already has a record on the other entity, so this one stays on the owner that is
  // being deleted.
  if (reaches(chain_of(this), other)) return;
  TRACE_STEP("\nmoving blend support to other_ent");
  move(other);
}

// A mirror exchanges the sides of the blend.
void ATTRIB_BLEND_SUPPORT::trans_owner(QELtransf const& transform) {
  if (transform.reflect())
    set_support_index(support_index_ == left_support_index ? right_support_index : left_support_index);
}

void ATTRIB_BLEND_SUPPORT::lose() {
  // Keeps a second call from handing on the support and relinking the neighbours again.
  if (is_lost()) return;
  // The blend must go on naming an entity of the chain, so it gets the previous one or else the
  // next. The last record of a chain leaves null in the slot. This has to happen while the record
  // still has its owner.
  ATTRIB_BLEND_SUPPORT const* const successor = previous_ ? previous_ : next_;
  hand_on_support(this, successor ? successor->owner() : nullptr);
  link(previous_, next_);
  TRACE_STEP("\nlosing blend support ", this);
  ATTRIB_BLEND::lose();
}

void ATTRIB_BLEND_SUPPORT::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  if (blend_) debug_old_pointer("Related bl att", blend_, file);
  if (previous_) debug_new_pointer("Previous supp.", previous_, file);
  if (next_) debug_new_pointer("Next supp.", next_, file);
  debug_int("Support index", support_index_, file);
}

bool ATTRIB_BLEND_SUPPORT::pattern_compatible() const {
  // One unfit record rules out the whole chain. The qualified call stays with the base class test;
  // a virtual call would come back here and walk the chain again for each record.
  return std::ranges::all_of(chain_of(this), [](ATTRIB_BLEND_SUPPORT const* record) {
    return record->ATTRIB_BLEND::pattern_compatible() &&
           !(record->blend_ && is_pattern_member(record->blend_->owner()));
  });
}

void ATTRIB_BLEND_SUPPORT::save_common() const {
  ATTRIB_BLEND::save_common();
  // The blend pointer is written only when the flag says that it stays within the body, and null
  // otherwise. The links are written in both cases, and restore_common must read in this same
  // order.
  write_ptr(no_out_of_body_ptrs() ? blend_ : nullptr);
  write_ptr(previous_);
  write_ptr(next_);
  write_int(support_index_);
}

void ATTRIB_BLEND_SUPPORT::restore_common() {
  ATTRIB_BLEND::restore_common();
  blend_ = read_ptr<ATTRIB_BLEND>();
  previous_ = read_ptr<ATTRIB_BLEND_SUPPORT>();
  next_ = read_ptr<ATTRIB_BLEND_SUPPORT>();
  support_index_ = read_int();
}

// A blend that has come back without its supports could never find this record, which would outlive it.
void ATTRIB_BLEND_SUPPORT::fix_common() {
  ATTRIB_BLEND::fix_common();
  if (!blend_) return;
  // The pointers must have been fixed before the chain can be walked. One support of the blend
  // found on this chain is enough to keep the pointer.
  record_list const chain = chain_of(this);
  auto const on_chain = [&](ENTITY const* support) { return support && reaches(chain, support); };
  if (std::ranges::none_of(blend_->supports(), on_chain)) blend_ = nullptr;
}

void ATTRIB_BLEND_SUPPORT::copy_common(ATTRIB_BLEND_SUPPORT const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  // Same rule as in save_common: without the flag the copy does not refer to a blend.
  blend_ = source.no_out_of_body_ptrs() ? copies(source.blend_) : nullptr;
  previous_ = copies(source.previous_);
  next_ = copies(source.next_);
  support_index_ = source.support_index_;
}

ATTRIB_BLEND_SUPPORT* find_support_attrib(ENTITY const* entity, ATTRIB_BLEND const* blend) {
  auto* record = find<ATTRIB_BLEND_SUPPORT>(entity);
  while (record && record->blend_att() != blend) record = find_next<ATTRIB_BLEND_SUPPORT>(record);
  return record;
}

bool check_chain(ATTRIB_BLEND_SUPPORT const* start) {
  if (!start) return true;
  TRACE_STEP("\nchecking chain starting at ", start, " with rel_bl_att ", start->blend_att());
  bool consistent = true;
  // Goes on after a mismatch, so that the trace shows each record that disagrees with the start.
  for (ATTRIB_BLEND_SUPPORT const* record : chain_of(start)) {
    if (record->blend_att() == start->blend_att()) continue;
    TRACE_STEP("\n\tcheck_chain: error for supp ", record, " rel_bl_att is ", record->blend_att());
    consistent = false;
  }
  return consistent;
}

void copy_support_chains(ATTRIB_BLEND const* source, ATTRIB_BLEND* twin) {
  std::vector<ENTITY*> const supports = source->supports();
  for (int index = 0; index < std::ssize(supports); ++index) {
    if (!supports[index]) continue;
    TRACE_STEP("\n\ti=", index, " this_sup_face ", supports[index]);
    ATTRIB_BLEND_SUPPORT* last = nullptr;
    // The chain is collected before copies are added to the same entities, so the new records do
    // not enter the walk.
    for (ATTRIB_BLEND_SUPPORT const* record : chain_of(record_on(supports[index], source, index))) {
      ATTRIB_BLEND_SUPPORT* const copy = record->copy();
      copy->set_blend_att(twin);
      copy->move(record->owner());
      // Only the head of the new chain is named by the twin. A support without a record leaves the
      // twin's slot untouched.
      if (!last) twin->replace_support(index, record->owner());
      // The exchange hands back the previous copy and stores the new one. On the first round that
      // is null, which makes the copy a head.
      link(std::exchange(last, copy), copy);
      TRACE_STEP("\n\tIn att ffbl split, COPY supp ", record, " obtaining ", copy, "\n\tand place on face ",
                 copy->owner());
    }
  }
}

void merge_support_chains(ATTRIB_BLEND const* going, ATTRIB_BLEND* kept, char const* trace_own,
                          char const* trace_other) {
  std::vector<ENTITY*> const going_supports = going->supports();
  std::vector<ENTITY*> const kept_supports = kept->supports();
  // Supports are paired by index, so lists of different length cannot be matched and both blends
  // stay as they are.
  if (going_supports.size() != kept_supports.size()) return;

  for (int index = 0; index < std::ssize(going_supports); ++index) {
    if (!going_supports[index]) continue;
    TRACE_STEP("\n\t(i=", index, ") ", trace_own, " ", going_supports[index], "\n\t", trace_other, " ",
               kept_supports[index]);
    ATTRIB_BLEND_SUPPORT const* const going_record = record_on(going_supports[index], going, index);
    if (!going_record) continue;
    ATTRIB_BLEND_SUPPORT const* const kept_record = record_on(kept_supports[index], kept, index);
    TRACE_STEP("\n\tthis_bl_supp_att ", going_record, "\n\tother_bl_supp_att ", kept_record);

    // If the going chain covers A, B and the kept one B, C, the going record on B is discarded, A
    // is adopted, and the kept chain ends as B, C, A.
    record_list const held = chain_of(kept_record);
    ATTRIB_BLEND_SUPPORT* const adopted = adopt_new_records(chain_of(going_record), held, kept);
    if (!adopted) continue;
    // With no chain to append to, the adopted records become the chain, and the kept blend must
    // name their head to be able to find them.
    if (held.empty()) {
      kept->replace_support(index, adopted->owner());
    } else {
      link(held.back(), adopted);
      TRACE_STEP([&](FILE*) { check_chain(held.back()); });
    }
  }
}

void normalise_support_chains(ATTRIB_BLEND* blend) {
  TRACE_DECISION("\n\nnormalise_supports called for ", blend->type_name(), " ", blend, " on ", blend->owner());
  FACE* const face = entity_cast<FACE>(blend->owner());
  // The flag set at the end makes a second call do nothing. Blends that are not on a face are left
  // alone, as there is nothing to test adjacency against.
  if (!face || blend->no_out_of_body_ptrs()) return;

  std::vector<ENTITY*> const supports = blend->supports();
  for (int index = 0; index < std::ssize(supports); ++index) {
    record_list const chain = chain_of(record_on(supports[index], blend, index));
    // If no piece touches the face, the chain is gone and the slot becomes null. A support without
    // records keeps its entity.
    if (!chain.empty()) blend->replace_support(index, keep_adjacent_pieces(chain, face, index));
  }
  blend->set_no_out_of_body_ptrs(true);
  TRACE_DECISION("\n\tsupports normalised");
}

void lose_support_chains(ATTRIB_BLEND const* blend) {
  std::vector<ENTITY*> const supports = blend->supports();
  TRACE_STEP("\nIn lose bl att, n_supports=", supports.size(), "\n\tsupports_array is ", supports.data());
  for (int index = 0; index < std::ssize(supports); ++index) {
    TRACE_STEP("\n\t\tsupport ", index, " is ", supports[index]);
    if (!supports[index]) continue;
    ATTRIB_BLEND_SUPPORT const* const head = record_on(supports[index], blend, index);
    TRACE_STEP("\n\tbl_supp_att (i=", index, ") at chain head is ", head);
    // The list is complete before the first loss, so the walk does not depend on links that change
    // as records go.
    for (ATTRIB_BLEND_SUPPORT* record : chain_of(head)) {
      TRACE_STEP("\n\tabout to lose bl_supp_att ", record);
      discard(record);
    }
  }
}

}  // namespace qel
