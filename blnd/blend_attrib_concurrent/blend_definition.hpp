// What a concurrent blend is, apart from where it runs. All attributes of one chain share it.
//
// Side 0 is the left. Without a right law, the left one serves both sides.
#pragma once

#include <memory>
#include <vector>

#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class ATTRIB_CONC_BLEND;
class QELtransf;

class blend_definition {
 public:
  enum blend_kind { is_round = 0, is_chamfer = 1 };
  // What is known of how the chain closes.
  enum chain_state { chain_unclassified = -2, edge_is_closed = -1, edge_is_periodic = 0, chain_has_closed = 3 };

  explicit blend_definition(std::unique_ptr<var_radius> left = nullptr, std::unique_ptr<var_radius> right = nullptr,
                            blend_kind kind = is_round);

  // An independent one, which has no owners yet.
  std::unique_ptr<blend_definition> copy() const;

  blend_kind kind() const { return kind_; }
  // Without any law nothing is constant, and the radius is 0.
  bool is_const(int side = 0) const;
  double radius(double v, int side = 0) const;
  // The radius of a round, or the two ranges of a chamfer together: just the one when both sides share it.
  double blend_size() const;

  // One without owners, for a blend that is moved so.
  std::shared_ptr<blend_definition> moved(QELtransf const& transform) const;
  void save() const;
  static std::shared_ptr<blend_definition> restore();

  chain_state state = chain_unclassified;

  // The attributes that are to be made by this definition, in the order in which they took it.
  std::vector<ATTRIB_CONC_BLEND*> const& owners() const { return owners_; }
  void add_owner(ATTRIB_CONC_BLEND* owner);
  void remove_owner(ATTRIB_CONC_BLEND const* owner);

 private:
  var_radius const* law(int side) const {
    return side == 1 && right_radius_ ? right_radius_.get() : left_radius_.get();
  }

  std::unique_ptr<var_radius> left_radius_;
  std::unique_ptr<var_radius> right_radius_;
  blend_kind kind_;
  std::vector<ATTRIB_CONC_BLEND*> owners_;
};

}  // namespace qel
