/*
 * Records on an entity which blend transition is asked for and, optionally, where, and keeps that
 * record through splitting, copying, saving and restoring. The finders pick one instruction by
 * position first; the rollon and cap variants then test the transition of that single result.
 */
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_INST);

namespace {

constexpr enum_entry transition_names[] = {
    {blend_unknown, "unknown"}, {blend_runout, "runout"}, {blend_cap, "cap"}, {blend_rollon, "rollon"}, enum_table_end};

ATT_BL_INST* if_it_asks_for(blend_transition transition, ATT_BL_INST* instruction) {
  return instruction && instruction->transition() == transition ? instruction : nullptr;
}

}  // namespace

constinit enum_table const transition_map(transition_names);

char const* ATT_BL_INST::label() const {
  char const* name = transition_map.string(transition_);
  return name ? name : "???";
}

void ATT_BL_INST::split_owner(ENTITY* piece) { (new ATT_BL_INST(*this))->move(piece); }

void ATT_BL_INST::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_string("Action", label(), file);
  if (!position_set_) return debug_string("Position", "Unset", file);
  debug_title("Position", file);
  position_.debug(file);
  debug_newline(file);
}

void ATT_BL_INST::save_common() const {
  ATTRIB_BLINFO::save_common();
  write_enum(transition_, transition_map);
  // The position is written even when unset, so the stream has the same fields in either case and
  // restore_common can read them in this order.
  write_logical(position_set_, "unset", "set");
  write_position(position_);
}

void ATT_BL_INST::restore_common() {
  ATTRIB_BLINFO::restore_common();
  transition_ = static_cast<blend_transition>(read_enum(transition_map));
  position_set_ = read_logical("unset", "set");
  position_ = read_position();
}

void ATT_BL_INST::copy_common(ATT_BL_INST const& source, entity_map const& copies) {
  ATTRIB_BLINFO::copy_common(source, copies);
  transition_ = source.transition_;
  position_ = source.position_;
  position_set_ = source.position_set_;
}

ATT_BL_INST* find_inst_attrib(ENTITY const* entity, QELposition const& position) {
  ATT_BL_INST* best = nullptr;
  for (ATT_BL_INST* other : attribs_of<ATT_BL_INST>(entity)) {
    // An unset best gives way to whatever follows, and an unset instruction never displaces a set
    // one. Among set ones the nearest wins, the earlier on a tie.
    if (!best || !best->position_set() ||
        (other->position_set() && distance(other->position(), position) < distance(best->position(), position))) {
      best = other;
    }
  }
  return best;
}

ATT_BL_INST* find_rollon_inst_attrib(ENTITY const* entity, QELposition const& position) {
  // With a cap at distance 1 and a rollon at distance 2 this answers null, because the nearer cap
  // is chosen before the transition is tested.
  return if_it_asks_for(blend_rollon, find_inst_attrib(entity, position));
}

ATT_BL_INST* find_cap_inst_attrib(ENTITY const* entity, QELposition const& position) {
  return if_it_asks_for(blend_cap, find_inst_attrib(entity, position));
}

}  // namespace qel
