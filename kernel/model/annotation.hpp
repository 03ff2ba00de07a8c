// Annotations: records of which entities an operation made, and from which.
//
// An annotation has named members. Each is null, one entity, or an EE_LIST of several. An output member holds the
// entities themselves; an input member holds tags, which go on naming an entity after it is gone. While the annotation
// is hooked its entities carry back-references, through which it hears of their loss, splits and merges, and is saved
// and copied with them. It loses itself when it holds nothing, or when no entity leads to it any more.
//
// A subclass names its members in descriptors(); everything else is done here, from the last member to the first.
#pragma once

#include <array>
#include <span>

#include "kernel/model/attrib.hpp"
#include "kernel/model/collection.hpp"

namespace qel {

class ANNOTATION;

// Stands for an input entity. It is owned by its annotation.
class ATTRIB_TAG : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_TAG, ATTRIB_SYS, "tag");

 public:
  // Given a tag as the origin, it stands for what that one stands for.
  explicit ATTRIB_TAG(ENTITY* owner = nullptr, ENTITY* origin = nullptr);

  // Null once the entity is lost.
  ENTITY* origin() const { return origin_; }
  // The same for all tags of one entity, for good; 0 for no entity.
  int tag_number() const { return number_; }
  void forget_origin();

  void lose() override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_TAG const& source, entity_map const& copies);
  void fix_common() override;

 private:
  friend class ATTRIB_TAG_LINK;

  ENTITY* origin_ = nullptr;
  int number_ = 0;
};
QEL_ENTITY_NAMES(ATTRIB_TAG);

struct annotation_descriptor {
  bool is_output;
  char const* name;
};

class ANNOTATION : public ENTITY {
  QEL_ENTITY_CLASS(ANNOTATION, ENTITY, "annotation");

 public:
  static constexpr int max_members = 2;
  virtual std::span<annotation_descriptor const> descriptors() const { return {}; }

  bool is_hooked() const { return hooked_; }
  void hook_members();
  void unhook_members();
  bool empty() const;

  // Null when no member holds the entity.
  char const* member_name(ENTITY const* entity) const;
  // Lists the inputs: their tags, or the live entities behind them.
  void inputs(ENTITY_LIST& list, bool without_tags = true) const;
  // A member that is a list gives the list entity and its entries.
  void outputs(ENTITY_LIST& list) const;
  // The member's slot, or null for an unknown name.
  ENTITY* const* find_entity_ref_by_name(char const* name, bool& is_input) const;
  ENTITY* get_entity_by_name(char const* name) const;
  void set_entity_by_name(char const* name, ENTITY* entity);
  bool is_entity_by_name(char const* name, ENTITY const* entity) const;

  void member_lost(ENTITY const* entity);
  virtual void split_member(ENTITY* /*old_entity*/, ENTITY* /*piece*/) {}
  virtual void merge_member(ENTITY* /*entity*/, ENTITY* /*other*/, bool /*entity_goes*/) {}
  void lose_input_tags();
  void lose_lists();

  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;
  void debug_ent(FILE* file) const override;

 protected:
  ANNOTATION() = default;

  ENTITY* member(int index) const { return members_[index]; }
  // What a member holds, which for an input is its tags.
  std::vector<ENTITY*> entries(int index) const;
  bool contains_this_entity(int index, ENTITY const* entity) const;
  // The entity may be a tag or a list, and null is ignored.
  void add_to_member(int index, ENTITY* entity);
  // Hands the entity's record to the annotation of this class on `other`, or else takes `other` as an output too.
  void merge_output(int output, int input, ENTITY* entity, ENTITY* other);

  virtual void member_lost_hook(ENTITY const*) {}

  void save_common() const override;
  void restore_common() override;
  void copy_common(ANNOTATION const& source, entity_map const& copies);
  void fix_common() override;

 private:
  friend class ATTRIB_ANNOTATION;

  int member_count() const { return static_cast<int>(descriptors().size()); }
  int index_of(char const* name) const;
  void drop_entry(int index, ENTITY* entry);
  void add_entry(int index, ENTITY* entry);
  void replace_output(ENTITY const* old_entity, ENTITY* replacement);
  void hook(int index, ENTITY* entry);
  void unhook(int index, ENTITY* entry);
  bool is_output(int index) const { return descriptors()[index].is_output; }

  std::array<ENTITY*, max_members> members_{};
  std::array<bool, max_members> output_lists_{};  // as they were on unhooking
  bool hooked_ = false;
};
QEL_ENTITY_NAMES(ANNOTATION);

// The annotations hooked on an entity, oldest first.
std::vector<ANNOTATION*> annotations_of(ENTITY const* entity);
// The first that passes the type test and, when given, holds `member` under the name.
ANNOTATION* find_annotation(ENTITY const* entity, bool (*is_wanted)(ENTITY const*), char const* name = nullptr,
                            ENTITY const* member = nullptr);

// A tag cannot outlive its owner, so one asked for on the entity itself gets none, and is the caller's to lose.
ATTRIB_TAG* copy_ATTRIB_TAG(ENTITY* entity, ENTITY* owner);
// The entity behind a tag (the tag itself once that is gone), or the entity itself.
ENTITY* get_actual_entity(ENTITY* entity);
// The entity that this one was first split from during the running operation while annotations were on; else itself.
ENTITY* get_original_old_entity_from_splits(ENTITY* entity);

}  // namespace qel
