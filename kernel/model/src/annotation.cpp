/*
 * Keeps the named inputs and outputs of an annotation in step with a model that is being edited.
 * Each member slot holds nothing, one entry or an EE_LIST of entries; outputs are held directly,
 * inputs through tags. While the annotation is hooked, its live members carry an
 * ATTRIB_ANNOTATION, which turns the loss, move, split or merge of its owner into a call on the
 * annotation, and that changes slots and links together. Unhooking removes the links but keeps the
 * members. After a copy or a restore, fix_common() puts back the links that did not come along.
 */
#include "kernel/model/annotation.hpp"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"

namespace qel {

// The back-reference from an entity to an annotation. Only an output's brings the annotation into a copy or a file:
// copying a body must not drag in the unfinished sheet that is being made from its edges.
class ATTRIB_ANNOTATION : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_ANNOTATION, ATTRIB_SYS, "annotation_link");

 public:
  // Neither copy_common() nor restore_common() sets from_output_. The default of true is right for
  // them, since only the links of outputs are copied or saved.
  explicit ATTRIB_ANNOTATION(ENTITY* owner = nullptr, ANNOTATION* annotation = nullptr, bool from_output = true)
      : ATTRIB_SYS(owner), annotation_(annotation), from_output_(from_output) {}

  ANNOTATION* annotation() const { return annotation_; }
  bool from_output() const { return from_output_; }

  // Removes the link without telling the annotation, for callers that are already changing the
  // annotation or know that it does not list the owner.
  void lose_quietly() { ATTRIB_SYS::lose(); }
  // The link is lost before the annotation hears of it, so the unhooking that member_lost() sets
  // off does not come back to this link.
  void lose() override {
    if (is_lost()) return;
    lose_quietly();
    if (annotation_ && owner()) annotation_->member_lost(owner());
  }
  // The old owner is read first because the base call replaces it. For an output, replace_output()
  // then swaps the slot's entry, and hook() finds this link already on the new owner and adds no
  // second one. An input's slot is left alone.
  void move(ENTITY* new_owner) override {
    if (!new_owner) return lose();
    ENTITY const* const old_owner = owner();
    ATTRIB_SYS::move(new_owner);
    if (from_output_ && old_owner != new_owner) annotation_->replace_output(old_owner, new_owner);
  }
  void split_owner(ENTITY* piece) override { annotation_->split_member(owner(), piece); }
  void merge_owner(ENTITY* other, bool delete_owner) override {
    annotation_->merge_member(owner(), other, delete_owner);
  }

  bool copyable() const override { return from_output_; }
  bool savable() const override { return from_output_; }
  bool pattern_compatible() const override { return true; }
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override {
    ATTRIB_SYS::copy_scan(list, reason);
    if (reason == SCAN_COPY) list.add(annotation_);
  }

 protected:
  void save_common() const override {
    ATTRIB_SYS::save_common();
    write_ptr(annotation_);
  }
  void restore_common() override {
    ATTRIB_SYS::restore_common();
    annotation_ = read_ptr<ANNOTATION>();
  }
  void copy_common(ATTRIB_ANNOTATION const& source, entity_map const& copies) {
    ATTRIB_SYS::copy_common(source, copies);
    annotation_ = copies(source.annotation_);
  }
  // Keeps a copied or restored link only if its annotation came too, is hooked and lists the owner
  // among its outputs. An unhooked annotation leaves the list empty, so the link goes.
  void fix_common() override {
    ENTITY_LIST outputs;
    if (annotation_ && annotation_->is_hooked()) annotation_->outputs(outputs);
    if (!outputs.contains(owner())) lose_quietly();
  }

 private:
  ANNOTATION* annotation_;
  bool from_output_;
};

QEL_ENTITY_DEFINE(ANNOTATION);
QEL_ENTITY_DEFINE(ATTRIB_ANNOTATION);

namespace {

constexpr int first_version_with_list_flags = 700;
constexpr int no_member = -1;

// For a count of 3 this gives 2, 1, 0. Saving and restoring both walk the members this way, so the
// order is part of the file format.
auto last_to_first(int count) { return std::views::iota(0, count) | std::views::reverse; }

// Returns a vector of its own, so callers can drop or add entries while they loop over it. Null
// gives an empty vector.
std::vector<ENTITY*> entries_of(ENTITY* member) {
  if (EE_LIST const* list = entity_cast<EE_LIST>(member)) return list->list().array();
  return member ? std::vector<ENTITY*>{member} : std::vector<ENTITY*>();
}

// Null for the tag of an entity that is gone.
ENTITY* live_entity(ENTITY* entry) {
  ATTRIB_TAG const* const tag = entity_cast<ATTRIB_TAG>(entry);
  return tag ? tag->origin() : entry;
}

// An entry matches an entity directly, through its tag's origin, or as another tag with the same
// number and origin. The last case is needed because inputs are stored as copies of tags: if T' is
// a copy of tag T on edge e, T' stands for both T and e. Null is refused first, or it would match
// a tag whose entity is gone.
bool stands_for(ENTITY* entry, ENTITY const* entity) {
  if (!entity) return false;
  if (entry == entity || live_entity(entry) == entity) return true;
  ATTRIB_TAG const* const tag = entity_cast<ATTRIB_TAG>(entry);
  ATTRIB_TAG const* const other = entity_cast<ATTRIB_TAG>(entity);
  return tag && other && tag->tag_number() == other->tag_number() && tag->origin() == other->origin();
}

// An entity can carry links to several annotations, and to one annotation both as input and as
// output, so both properties must agree.
ATTRIB_ANNOTATION* back_reference(ENTITY const* entity, ANNOTATION const* annotation, bool from_output) {
  auto* link = find<ATTRIB_ANNOTATION>(entity);
  while (link && (link->annotation() != annotation || link->from_output() != from_output)) {
    link = find_next<ATTRIB_ANNOTATION>(link);
  }
  return link;
}

}  // namespace

// ---- Members

std::vector<ENTITY*> ANNOTATION::entries(int index) const { return entries_of(members_[index]); }

bool ANNOTATION::contains_this_entity(int index, ENTITY const* entity) const {
  return std::ranges::any_of(entries(index), [entity](ENTITY* entry) { return stands_for(entry, entity); });
}

// A slot that holds an EE_LIST without entries counts as empty.
bool ANNOTATION::empty() const {
  return std::ranges::all_of(last_to_first(member_count()), [this](int index) { return entries(index).empty(); });
}

// The slot grows as needed: adding a, b and c in turn leaves a alone, then a list of a and b, then
// the same list with c.
void ANNOTATION::add_entry(int index, ENTITY* entry) {
  if (!members_[index]) return set_field(members_[index], entry);
  if (!is_EE_LIST(members_[index])) {
    auto* const list = new EE_LIST;
    list->add(members_[index]);
    set_field(members_[index], list);
  }
  static_cast<EE_LIST*>(members_[index])->add(entry);
}

// Takes one entity or every entry of a list. Entries already present are skipped, as are lost
// outputs; a lost input is still accepted, since its tag can name it.
void ANNOTATION::add_to_member(int index, ENTITY* entity) {
  for (ENTITY* added : entries_of(entity)) {
    if (contains_this_entity(index, added) || (is_output(index) && added->is_lost())) continue;
    ENTITY* const entry = is_output(index) ? added : copy_ATTRIB_TAG(added, this);
    add_entry(index, entry);
    if (hooked_) hook(index, entry);
  }
}

// Unhooking comes first, while the entry still leads to its entity, and the tag is lost last, if
// this annotation owns it. The entry must belong to the slot, because a slot without a list is
// simply cleared. A list that becomes empty stays.
void ANNOTATION::drop_entry(int index, ENTITY* entry) {
  unhook(index, entry);
  if (EE_LIST* list = entity_cast<EE_LIST>(members_[index])) {
    list->remove(entry);
  } else {
    set_field(members_[index], nullptr);
  }
  if (is_ATTRIB_TAG(entry) && entry->owner() == this) entry->lose();
}

void ANNOTATION::replace_output(ENTITY const* old_entity, ENTITY* replacement) {
  for (int const index : last_to_first(member_count())) {
    if (!is_output(index) || !contains_this_entity(index, old_entity)) continue;
    drop_entry(index, const_cast<ENTITY*>(old_entity));
    add_to_member(index, replacement);
  }
}

// Looks on the other entity for a different annotation of the same identity that has it in the
// same output slot. If there is one, it receives the entries of both slots and this annotation
// gains nothing; otherwise the other entity becomes an output here.
void ANNOTATION::merge_output(int output, int input, ENTITY* /*entity*/, ENTITY* other) {
  for (ANNOTATION* heir : annotations_of(other)) {
    if (heir == this || heir->identity() != identity() || !heir->contains_this_entity(output, other)) continue;
    heir->add_to_member(output, members_[output]);
    heir->add_to_member(input, members_[input]);
    return;
  }
  add_to_member(output, other);
}

// An input keeps its tag: naming what is gone is what tags are for.
void ANNOTATION::member_lost(ENTITY const* entity) {
  if (is_lost()) return;
  member_lost_hook(entity);
  bool reachable = false;
  for (int const index : last_to_first(member_count())) {
    for (ENTITY* entry : entries(index)) {
      // Plain identity, not stands_for(), so that the tag of an input is not dropped with its
      // entity.
      if (entry == entity) {
        drop_entry(index, entry);
      } else {
        // A tag may still lead to the entity that is being lost, so that one does not count. When
        // no other live member is left, the annotation loses itself.
        reachable = reachable || (live_entity(entry) && live_entity(entry) != entity);
      }
    }
  }
  if (!reachable) lose();
}

// ---- Hooking

void ANNOTATION::hook(int index, ENTITY* entry) {
  ENTITY* const entity = live_entity(entry);
  // Skipping an entity that has its link already lets hook_members() run again over members whose
  // links were copied or restored.
  if (entity && !back_reference(entity, this, is_output(index))) new ATTRIB_ANNOTATION(entity, this, is_output(index));
}

void ANNOTATION::unhook(int index, ENTITY* entry) {
  if (!hooked_) return;
  if (ATTRIB_ANNOTATION* link = back_reference(live_entity(entry), this, is_output(index))) link->lose_quietly();
}

void ANNOTATION::hook_members() {
  set_field(hooked_, true);
  for (int const index : last_to_first(member_count())) {
    for (ENTITY* entry : entries(index)) hook(index, entry);
  }
}

void ANNOTATION::unhook_members() {
  if (!hooked_) return;
  // The backup precedes the plain writes to output_lists_ and hooked_ below, so that a roll-back
  // can restore them.
  backup();
  for (int const index : last_to_first(member_count())) {
    output_lists_[index] = is_output(index) && is_EE_LIST(members_[index]);
    for (ENTITY* entry : entries(index)) unhook(index, entry);
  }
  // Cleared last, because unhook() does nothing once it is false.
  hooked_ = false;
}

void ANNOTATION::lose_input_tags() {
  for (int const index : last_to_first(member_count())) {
    if (is_output(index)) continue;
    for (ENTITY* entry : entries(index)) drop_entry(index, entry);
  }
}

void ANNOTATION::lose_lists() {
  for (int const index : last_to_first(member_count())) {
    ENTITY* const list = members_[index];
    // Once unhooked, an output's list is lost only if the slot held a list when the links were
    // removed; output_lists_ remembers that.
    if (!is_EE_LIST(list) || (!hooked_ && is_output(index) && !output_lists_[index])) continue;
    for (ENTITY* entry : entries(index)) unhook(index, entry);
    set_field(members_[index], nullptr);
    list->lose();
  }
}

// Unhooks first and quietly, so no link calls member_lost() on an annotation that is going. The
// lists go with it, but a member held singly is not lost here.
void ANNOTATION::lose() {
  if (is_lost()) return;
  unhook_members();
  for (int const index : last_to_first(member_count())) {
    if (is_EE_LIST(members_[index])) members_[index]->lose();
  }
  ENTITY::lose();
}

// ---- Queries

int ANNOTATION::index_of(char const* name) const {
  for (int const index : last_to_first(member_count())) {
    if (name && std::strcmp(name, descriptors()[index].name) == 0) return index;
  }
  return no_member;
}

char const* ANNOTATION::member_name(ENTITY const* entity) const {
  for (int const index : last_to_first(member_count())) {
    if (contains_this_entity(index, entity)) return descriptors()[index].name;
  }
  return nullptr;
}

void ANNOTATION::inputs(ENTITY_LIST& list, bool without_tags) const {
  for (int const index : last_to_first(member_count())) {
    if (is_output(index)) continue;
    for (ENTITY* entry : entries(index)) list.add(without_tags ? live_entity(entry) : entry);
  }
}

// Adds the slot's own content before its entries, so an EE_LIST is reported along with what it
// holds.
void ANNOTATION::outputs(ENTITY_LIST& list) const {
  for (int const index : last_to_first(member_count())) {
    if (!is_output(index)) continue;
    list.add(members_[index]);
    list.add(entries(index));
  }
}

// The result points into members_, so it is good only while the annotation lives. For an unknown
// name, is_input is left unset.
ENTITY* const* ANNOTATION::find_entity_ref_by_name(char const* name, bool& is_input) const {
  int const index = index_of(name);
  if (index == no_member) return nullptr;
  is_input = !is_output(index);
  return &members_[index];
}

ENTITY* ANNOTATION::get_entity_by_name(char const* name) const {
  int const index = index_of(name);
  return index == no_member ? nullptr : get_actual_entity(members_[index]);
}

// Replaces a member but leaves alone the entries that stay. With a and b in the slot and b and c
// wanted, a is dropped, b keeps its link and c is added. Null clears the slot; an unknown name
// raises before anything changes.
void ANNOTATION::set_entity_by_name(char const* name, ENTITY* entity) {
  int const index = index_of(name);
  if (index == no_member) sys_error(MODEL_UNKNOWN_MEMBER);
  // Copied before anything is dropped, since the entity passed may be the slot's own list.
  std::vector<ENTITY*> const wanted = entries_of(entity);
  for (ENTITY* entry : entries(index)) {
    if (std::ranges::none_of(wanted, [entry](ENTITY* kept) { return stands_for(entry, kept); })) {
      drop_entry(index, entry);
    }
  }
  // Only a list can be present and yet have no entries. Losing it lets the next entry be held
  // singly again.
  if (ENTITY* const emptied = members_[index]; emptied && entries(index).empty()) {
    set_field(members_[index], nullptr);
    emptied->lose();
  }
  for (ENTITY* added : wanted) add_to_member(index, added);
}

bool ANNOTATION::is_entity_by_name(char const* name, ENTITY const* entity) const {
  int const index = index_of(name);
  return index != no_member && contains_this_entity(index, entity);
}

std::vector<ANNOTATION*> annotations_of(ENTITY const* entity) {
  std::vector<ATTRIB_ANNOTATION*> const newest_first = attribs_of<ATTRIB_ANNOTATION>(entity);
  ENTITY_LIST found;
  for (ATTRIB_ANNOTATION const* link : newest_first | std::views::reverse) found.add(link->annotation());
  return found.array<ANNOTATION>();
}

// A null test or a null name accepts any annotation, and a null member means the entity itself.
// The oldest link that fits wins.
ANNOTATION* find_annotation(ENTITY const* entity, bool (*is_wanted)(ENTITY const*), char const* name,
                            ENTITY const* member) {
  for (ANNOTATION* annotation : annotations_of(entity)) {
    if (is_wanted && !is_wanted(annotation)) continue;
    if (!name || annotation->is_entity_by_name(name, member ? member : entity)) return annotation;
  }
  return nullptr;
}

// ---- Copying and saving

void ANNOTATION::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  // An unhooked annotation brings none of its members into a copy.
  if (reason != SCAN_COPY || !hooked_) return;
  for (int const index : last_to_first(member_count())) list.add(members_[index]);
}

void ANNOTATION::copy_common(ANNOTATION const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  hooked_ = source.hooked_;
  output_lists_ = source.output_lists_;
  for (int const index : last_to_first(member_count())) members_[index] = copies(source.members_[index]);
}

void ANNOTATION::save_common() const {
  ENTITY::save_common();
  write_logical(hooked_, "unhooked", "hooked");
  for (int const index : last_to_first(member_count())) write_ptr(members_[index]);
  // The flags matter only when unhooked, so a hooked annotation writes none, and neither does a
  // save for version 699 or earlier. restore_common() must test the same two conditions, or it
  // would read the fields that follow as flags.
  if (hooked_ || get_save_version_number() < first_version_with_list_flags) return;
  for (int const index : last_to_first(member_count())) {
    write_logical(output_lists_[index], "not_output_ee", "output_ee");
  }
}

void ANNOTATION::restore_common() {
  ENTITY::restore_common();
  hooked_ = read_logical("unhooked", "hooked");
  for (int const index : last_to_first(member_count())) members_[index] = read_ptr();
  bool const has_flags = !hooked_ && get_restore_version_number() >= first_version_with_list_flags;
  for (int const index : last_to_first(member_count())) {
    // Without flags in the file the short circuit reads nothing and takes each as true, so
    // lose_lists() passes over no output's list.
    output_lists_[index] = !has_flags || read_logical("not_output_ee", "output_ee");
  }
}

// The inputs' back-references are neither copied nor saved.
void ANNOTATION::fix_common() {
  if (hooked_) hook_members();
}

void ANNOTATION::debug_ent(FILE* file) const {
  ENTITY::debug_ent(file);
  for (int index = 0; index < member_count(); ++index) {
    for (ENTITY const* entry : entries(index)) debug_old_pointer(descriptors()[index].name, entry, file);
  }
}

}  // namespace qel
