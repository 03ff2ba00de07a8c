// Patterns: a feature of a body, the seed, repeated by rigid motions.
//
// A seed is a connected set of faces, such as a hole or a boss, that meets the rest of the body in whole loops of its
// host faces. The copies are real faces. An operation may take them away, change the seed and apply the pattern again.
// A pattern lapses when anything else makes the copies differ, and is neither copied nor saved with its body.
#pragma once

#include <span>
#include <vector>

#include "kernel/base/errors.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/base/use_count.hpp"
#include "kernel/base/void_list.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class OrvoOptions;

class pattern : public use_counted {
 public:
  explicit pattern(std::vector<QELtransf> motions) : motions_(std::move(motions)) {}

  // One for each copy, in the body's own coordinates.
  std::vector<QELtransf> const& motions() const { return motions_; }

 private:
  std::vector<QELtransf> motions_;
};

// On a body: one pattern that has been applied to it.
class pattern_holder : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(pattern_holder, ATTRIB_SYS, "pattern_holder");

 public:
  explicit pattern_holder(ENTITY* body = nullptr, use_handle<pattern> applied = nullptr)
      : ATTRIB_SYS(body), pattern_(std::move(applied)) {}

  pattern* get_pattern() const { return pattern_.get(); }
  // The faces of the seed and its copies.
  ENTITY_LIST get_list() const;
  // The number of instances if a list that holds a member holds its counterparts in all of them, and otherwise -1.
  int compare_lists(std::span<ENTITY_LIST const> lists) const;

  bool pattern_compatible() const override { return true; }
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

 private:
  use_handle<pattern> pattern_;
};
QEL_ENTITY_NAMES(pattern_holder);

// Adds a copy of the seed for each motion. Fails with MODEL_BAD_PATTERN when the faces are no seed, or a copy does not
// lie in the same host faces clear of everything else.
outcome api_set_pattern(ENTITY_LIST const& seed_faces, std::span<QELtransf const> motions,
                        OrvoOptions* options = nullptr);

// Applies patterns again after `BODY::undo_patterns`, each to what has grown from its seed. Fails in the same way.
outcome process_pat_holder_attribs_on_body(BODY* body, VOID_LIST const& patterns, std::span<ENTITY_LIST const> seeds);

}  // namespace qel
