// Naming input entities after they are split or gone.
#include <climits>
#include <unordered_map>

#include "kernel/base/kernel_options.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/annotation.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/src/history.hpp"
#include "kernel/model/src/split_origins.hpp"

namespace qel {

// Sits on a tag's origin, to tell the tag when that is lost or replaced. A copied or restored tag makes its own.
class ATTRIB_TAG_LINK : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_TAG_LINK, ATTRIB_SYS, "tag_link");

 public:
  explicit ATTRIB_TAG_LINK(ATTRIB_TAG* tag = nullptr) : ATTRIB_SYS(tag ? tag->origin() : nullptr), tag_(tag) {}

  ATTRIB_TAG* tag() const { return tag_; }
  void move(ENTITY* new_owner) override {
    point_tag_at(new_owner);
    ATTRIB_SYS::move(new_owner);
  }
  void lose() override {
    point_tag_at(nullptr);
    ATTRIB_SYS::lose();
  }
  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  bool pattern_compatible() const override { return true; }

 private:
  void point_tag_at(ENTITY* origin) {
    if (is_lost() || !owner()) return;
    tag_->backup();
    tag_->origin_ = origin;
  }

  ATTRIB_TAG* tag_;
};

QEL_ENTITY_DEFINE(ATTRIB_TAG);
QEL_ENTITY_DEFINE(ATTRIB_TAG_LINK);

namespace {

constexpr int highest_saved_number = INT_MAX / 2;

int last_tag_number = 0;

// Keyed by address, which holds good for lost entities too, but only until the operation ends.
struct operation_notes {
  std::uint64_t operation = 0;
  std::unordered_map<ENTITY const*, ENTITY*> split_origins;
  std::unordered_map<ENTITY const*, int> tag_numbers;
};

operation_notes& notes() {
  static operation_notes current;
  if (current.operation != history::operation_number()) current = {history::operation_number(), {}, {}};
  return current;
}

int tag_number_of(ENTITY const* entity) {
  int& number = notes().tag_numbers[entity];
  if (ATTRIB_TAG_LINK const* link = find<ATTRIB_TAG_LINK>(entity)) number = link->tag()->tag_number();
  if (number == 0) number = ++last_tag_number;
  return number;
}

}  // namespace

ATTRIB_TAG::ATTRIB_TAG(ENTITY* owner, ENTITY* origin) : ATTRIB_SYS(owner) {
  if (ATTRIB_TAG const* other = entity_cast<ATTRIB_TAG>(origin)) {
    origin_ = other->origin_;
    number_ = other->number_;
  } else if (origin) {
    origin_ = origin->is_lost() ? nullptr : origin;
    number_ = tag_number_of(origin);
  }
  if (origin_) new ATTRIB_TAG_LINK(this);
}

void ATTRIB_TAG::forget_origin() {
  for (ATTRIB_TAG_LINK* link : attribs_of<ATTRIB_TAG_LINK>(origin_)) {
    if (link->tag() == this) link->lose();
  }
}

void ATTRIB_TAG::lose() {
  forget_origin();
  ATTRIB_SYS::lose();
}

void ATTRIB_TAG::save_common() const {
  ATTRIB_SYS::save_common();
  write_ptr(origin_);
  write_int(number_);
}

void ATTRIB_TAG::restore_common() {
  ATTRIB_SYS::restore_common();
  origin_ = read_ptr();
  if (is_ATTRIB_TAG(origin_)) restore_failed("a tag stands for a tag");
  number_ = read_int(0, highest_saved_number);
  last_tag_number = std::max(last_tag_number, number_);
}

void ATTRIB_TAG::copy_common(ATTRIB_TAG const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  origin_ = copies(source.origin_);
  number_ = source.number_;
}

void ATTRIB_TAG::fix_common() {
  if (origin_) new ATTRIB_TAG_LINK(this);
}

ATTRIB_TAG* copy_ATTRIB_TAG(ENTITY* entity, ENTITY* owner) {
  return new ATTRIB_TAG(owner == entity ? nullptr : owner, entity);
}

ENTITY* get_actual_entity(ENTITY* entity) {
  ATTRIB_TAG const* const tag = entity_cast<ATTRIB_TAG>(entity);
  return tag && tag->origin() ? tag->origin() : entity;
}

void note_split(ENTITY* old_entity, ENTITY const* piece) {
  if (!annotations.on() || open_board_count() == 0) return;
  ENTITY* const original = get_original_old_entity_from_splits(old_entity);
  notes().split_origins[piece] = original;
}

ENTITY* get_original_old_entity_from_splits(ENTITY* entity) {
  auto const found = notes().split_origins.find(entity);
  return found == notes().split_origins.end() ? entity : found->second;
}

}  // namespace qel
