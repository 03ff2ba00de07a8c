/*
 * Implements an attribute that carries a name and four actions, for the splitting, merging,
 * transforming and copying of its owner. Adding one first removes those of the same name from the
 * owner, so that a lookup, which gives the first match, finds the new one. Saving writes the name
 * and the actions after the base class's data, and restoring has to read them in the same order.
 */
#include "kernel/model/named_attrib.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/api_checks.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_GEN_NAME);

long ATTRIB_GEN_NAME::tally::total = 0;

namespace {

ATTRIB_GEN_NAME* first_named(ATTRIB_GEN_NAME* mark, std::string_view name) {
  while (mark && mark->name() != name) mark = find_next<ATTRIB_GEN_NAME>(mark);
  return mark;
}

}  // namespace

ATTRIB_GEN_NAME::ATTRIB_GEN_NAME(ENTITY* owner, std::string_view name, split_action on_split, merge_action on_merge,
                                 trans_action on_transform, copy_action on_copy)
    : ATTRIB(owner),
      name_(name),
      on_split_(on_split),
      on_merge_(on_merge),
      on_transform_(on_transform),
      on_copy_(on_copy) {}

void ATTRIB_GEN_NAME::lose() {
  ATTRIB::lose();
  // The tally is released only once the base class has really made the attribute lost.
  if (is_lost()) tally_.release();
}

void ATTRIB_GEN_NAME::split_owner(ENTITY* piece) {
  if (on_split_ == lose_on_split) return lose();
  // With any other action the attribute stays on its owner and the piece gets none.
  if (on_split_ == copy_on_split) new ATTRIB_GEN_NAME(piece, name_, on_split_, on_merge_, on_transform_, on_copy_);
}

void ATTRIB_GEN_NAME::merge_owner(ENTITY* other, bool delete_owner) {
  // When the owner is not deleted, keep_losers_on_merge takes the attribute off just as
  // lose_on_merge does.
  if (!delete_owner) {
    if (on_merge_ == lose_on_merge || on_merge_ == keep_losers_on_merge) lose();
    return;
  }
  // The owner is to be deleted, so the attribute outlasts it only by moving to the other entity.
  // Under keep_one_on_merge, one named "A" moves only if the other has no "A" yet.
  bool const passes = on_merge_ == keep_losers_on_merge || on_merge_ == keep_all_on_merge ||
                      (on_merge_ == keep_one_on_merge && !find_named_attrib(other, name_));
  if (passes) move(other);
}

void ATTRIB_GEN_NAME::trans_owner(QELtransf const&) {
  if (on_transform_ == lose_on_transform) lose();
}

void ATTRIB_GEN_NAME::debug_ent(FILE* file) const {
  ATTRIB::debug_ent(file);
  debug_string("Name", name_.c_str(), file);
}

void ATTRIB_GEN_NAME::save_common() const {
  ATTRIB::save_common();
  write_string(name_);
  for (int const action : std::initializer_list<int>{on_split_, on_merge_, on_transform_, on_copy_}) write_int(action);
}

void ATTRIB_GEN_NAME::restore_common() {
  ATTRIB::restore_common();
  name_ = read_string();
  // The bounds here and below are those that add_generic_named_attribute() checks.
  on_split_ = static_cast<split_action>(read_int(lose_on_split, copy_on_split));
  on_merge_ = static_cast<merge_action>(read_int(lose_on_merge, keep_all_on_merge));
  on_transform_ = static_cast<trans_action>(read_int(lose_on_transform, keep_on_transform));
  on_copy_ = static_cast<copy_action>(read_int(lose_on_copy, copy_on_copy));
}

void ATTRIB_GEN_NAME::copy_common(ATTRIB_GEN_NAME const& source, entity_map const& copies) {
  ATTRIB::copy_common(source, copies);
  name_ = source.name_;
  on_split_ = source.on_split_;
  on_merge_ = source.on_merge_;
  on_transform_ = source.on_transform_;
  on_copy_ = source.on_copy_;
}

ATTRIB_GEN_NAME* add_generic_named_attribute(ENTITY* owner, std::string_view name, split_action on_split,
                                             merge_action on_merge, trans_action on_transform, copy_action on_copy) {
  check_range(lose_on_split, copy_on_split, on_split, "split action");
  check_range(lose_on_merge, keep_all_on_merge, on_merge, "merge action");
  check_range(lose_on_transform, keep_on_transform, on_transform, "transform action");
  check_range(lose_on_copy, copy_on_copy, on_copy, "copy action");
  // Comes after the range checks, so that a rejected action leaves the old attribute in place.
  remove_generic_named_attribute(owner, name);
  return new ATTRIB_GEN_NAME(owner, name, on_split, on_merge, on_transform, on_copy);
}

ATTRIB_GEN_NAME* find_named_attrib(ENTITY const* owner, std::string_view name) {
  return first_named(find<ATTRIB_GEN_NAME>(owner), name);
}

// Each round searches from the owner again, so that no step is taken from an attribute just lost.
void remove_generic_named_attribute(ENTITY* owner, std::string_view name) {
  while (ATTRIB_GEN_NAME* mark = find_named_attrib(owner, name)) mark->lose();
}

}  // namespace qel
