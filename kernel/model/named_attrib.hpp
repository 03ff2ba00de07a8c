// Valueless attributes that mark an entity with a name.
#pragma once

#include <string>
#include <string_view>

#include "kernel/model/attrib.hpp"

namespace qel {

enum split_action : int { lose_on_split = 0, keep_on_split = 1, copy_on_split = 2 };
enum merge_action : int {
  lose_on_merge = 0,
  keep_survivors_on_merge = 1,
  keep_losers_on_merge = 2,
  keep_one_on_merge = 3,
  keep_all_on_merge = 4
};
enum trans_action : int { lose_on_transform = 0, keep_on_transform = 1 };
enum copy_action : int { lose_on_copy = 0, keep_on_copy = 1, copy_on_copy = 2 };

class ATTRIB_GEN_NAME : public ATTRIB {
  QEL_ENTITY_CLASS(ATTRIB_GEN_NAME, ATTRIB, "name_attrib");

 public:
  explicit ATTRIB_GEN_NAME(ENTITY* owner = nullptr, std::string_view name = {}, split_action on_split = copy_on_split,
                           merge_action on_merge = keep_all_on_merge, trans_action on_transform = keep_on_transform,
                           copy_action on_copy = copy_on_copy);

  std::string const& name() const { return name_; }

  // False only if no entity anywhere has a mark, so that a search of a whole body can be spared.
  static bool any_may_exist() { return tally::total > 0; }

  void lose() override;
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const&) override;
  bool copyable() const override { return on_copy_ == copy_on_copy; }
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_GEN_NAME const& source, entity_map const& copies);

 private:
  // Counts a mark until it is lost. A backup counts too, and brings the count back with the mark.
  class tally {
   public:
    tally() { ++total; }
    tally(tally const& source) : counted_(source.counted_) { total += counted_; }
    tally& operator=(tally const&) = delete;
    ~tally() { release(); }
    void release() { total -= std::exchange(counted_, false); }

    static long total;

   private:
    bool counted_ = true;
  };

  tally tally_;
  std::string name_;
  split_action on_split_;
  merge_action on_merge_;
  trans_action on_transform_;
  copy_action on_copy_;
};
QEL_ENTITY_NAMES(ATTRIB_GEN_NAME);

// Replaces a mark of the same name. By default it follows every piece of a split, and survives merges, moves and
// copies.
ATTRIB_GEN_NAME* add_generic_named_attribute(ENTITY* owner, std::string_view name,
                                             split_action on_split = copy_on_split,
                                             merge_action on_merge = keep_all_on_merge,
                                             trans_action on_transform = keep_on_transform,
                                             copy_action on_copy = copy_on_copy);
ATTRIB_GEN_NAME* find_named_attrib(ENTITY const* owner, std::string_view name);
// Loses every mark of the name.
void remove_generic_named_attribute(ENTITY* owner, std::string_view name);

}  // namespace qel
