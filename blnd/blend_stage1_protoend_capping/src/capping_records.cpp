/*
 * Keeps what capping notes on entities as attributes: a box with a set of edges, a pair of flags
 * for the two ends, and surfaces with or without a box. Setters call backup() before they change
 * anything, and the copy methods let the base class copy its part first. The free functions look
 * for an attribute already there before they make one, so repeated calls do not stack them up.
 */
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

void debug_box(char const* title, QELbox const& box, FILE* file) {
  debug_title(title, file);
  box.debug(file);
  debug_newline(file);
}

}  // namespace

QEL_ENTITY_DEFINE(ATTRIB_BOX);

void ATTRIB_BOX::set_box(QELbox const& box) {
  backup();
  box_ = box;
}

void ATTRIB_BOX::add(EDGE* edge) {
  backup();
  edges_.add(edge);
}

int ATTRIB_BOX::_lookup(EDGE const* edge) const { return edges_.lookup(edge); }

// The piece gets the whole box and all the edges, so its box may be larger than the piece itself.
void ATTRIB_BOX::split_owner(ENTITY* piece) { (new ATTRIB_BOX(piece, box_))->edges_.add(edges_); }

void ATTRIB_BOX::copy_common(ATTRIB_BOX const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  box_ = source.box_;
  edges_.add(source.edges_);
}

void ATTRIB_BOX::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_SYS::full_size(total, count_self);
  // The edge set adds to the total only if it holds something.
  if (has_edges()) total += edges_.byte_count();
}

void ATTRIB_BOX::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_box("Box", box_, file);
  debug_int("Edges", edges_.iteration_count(), file);
}

ATTRIB_BOX* set_box_att(ENTITY* entity, QELbox const& box) {
  ATTRIB_BOX* const existing = find_box_att(entity);
  if (!existing) return new ATTRIB_BOX(entity, box);
  // Only the box is replaced; the edges gathered so far stay.
  existing->set_box(box);
  return existing;
}

QEL_ENTITY_DEFINE(ATT_CAP_RECORD);

void ATT_CAP_RECORD::split_owner(ENTITY* piece) { new ATT_CAP_RECORD(piece, start_flag_, end_flag_); }

void ATT_CAP_RECORD::copy_common(ATT_CAP_RECORD const& source, entity_map const& copies) {
  ATTRIB_BLINFO::copy_common(source, copies);
  start_flag_ = source.start_flag_;
  end_flag_ = source.end_flag_;
}

void ATT_CAP_RECORD::debug_ent(FILE* file) const {
  ATTRIB_BLINFO::debug_ent(file);
  debug_string("Start flag", start_flag_ ? "Yes" : "No", file);
  debug_string("End flag", end_flag_ ? "Yes" : "No", file);
}

QEL_ENTITY_DEFINE(ATT_CAP_EXTRAPOLATION);

void ATT_CAP_EXTRAPOLATION::copy_common(ATT_CAP_EXTRAPOLATION const& source, entity_map const& copies) {
  ATT_CAP_RECORD::copy_common(source, copies);
  surf_ = source.surf_;
}

QEL_ENTITY_DEFINE(ATT_CAP_EXT);

// The box only grows: 0 to 2 joined with 1 to 5 gives 0 to 5.
void ATT_CAP_EXT::include(QELbox const& more) {
  backup();
  box_ |= more;
}

void ATT_CAP_EXT::copy_common(ATT_CAP_EXT const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  surf_ = source.surf_;
  box_ = source.box_;
}

void ATT_CAP_EXT::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  if (!file) return;
  if (surf_) {
    debug_title("Surface:", file);
    surf_->debug(debug_leader(), file);
    debug_newline(file);
  } else {
    debug_string("Surface:", "NULL", file);
  }
  debug_box("Box: ", box_, file);
}

// An existing attribute is returned as it is, and the surface and box passed in are ignored. A
// caller that needs the box to cover more has to call include.
ATT_CAP_EXT* get_cap_ext(ENTITY* entity, surface const& surf, QELbox const& box) {
  ATT_CAP_EXT* const existing = find_cap_ext(entity);
  return existing ? existing : new ATT_CAP_EXT(entity, surf.copy_surf(), box);
}

}  // namespace qel
