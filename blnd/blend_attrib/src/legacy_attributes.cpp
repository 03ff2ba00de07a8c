/*
 * Holds two older kinds of blend attribute and turns them into the constant round, vertex blend
 * and constant chamfer that replace them. Each kind saves, restores, copies and prints its own
 * values after those of the base class. Saving and restoring must keep the same order of fields
 * and the same version test, or files are misread. Conversion makes a new attribute on the same
 * owner and leaves the old one in place.
 */
#include "blnd/blend_attrib/legacy_attributes.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/src/save_versions.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_CHAMFER);
QEL_ENTITY_DEFINE(ATTRIB_ROUND);

// A round on an edge has setbacks and leaves the bulge at its default. One on a vertex has a bulge
// and leaves the setbacks.
ATTRIB_ROUND::ATTRIB_ROUND(EDGE* owner, double radius, double start_setback, double end_setback)
    : ATTRIB_BLEND(owner), radius_(radius), start_setback_(start_setback), end_setback_(end_setback) {}

ATTRIB_ROUND::ATTRIB_ROUND(VERTEX* owner, double radius, double bulge)
    : ATTRIB_BLEND(owner), radius_(radius), bulge_(bulge) {}

// Prints only values that differ from neutral, which is 1 for the bulge and 0 for the others.
void ATTRIB_ROUND::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  if (radius_ != 0.0) debug_real("Radius", radius_, file);
  if (start_setback_ != 0.0) debug_real("Setback at start", start_setback_, file);
  if (end_setback_ != 0.0) debug_real("Setback at end", end_setback_, file);
  if (bulge_ != 1.0) debug_real("Bulge", bulge_, file);
}

void ATTRIB_ROUND::save_common() const {
  ATTRIB_BLEND::save_common();
  write_real(radius_);
  // The earliest format ends after the radius.
  if (!saves(version_with_round_setbacks)) return;
  write_real(start_setback_);
  write_real(end_setback_);
  write_real(bulge_);
}

void ATTRIB_ROUND::restore_common() {
  ATTRIB_BLEND::restore_common();
  radius_ = read_real();
  // With a file of the earliest format, setbacks and bulge keep the values they were constructed
  // with.
  if (!restores(version_with_round_setbacks)) return;
  start_setback_ = read_real();
  end_setback_ = read_real();
  bulge_ = read_real();
}

void ATTRIB_ROUND::copy_common(ATTRIB_ROUND const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  radius_ = source.radius_;
  start_setback_ = source.start_setback_;
  end_setback_ = source.end_setback_;
  bulge_ = source.bulge_;
}

ATTRIB_CHAMFER::ATTRIB_CHAMFER(ENTITY* owner, double left_range, double right_range)
    : ATTRIB_BLEND(owner), left_range_(left_range), right_range_(right_range) {}

void ATTRIB_CHAMFER::debug_ent(FILE* file) const {
  ATTRIB_BLEND::debug_ent(file);
  debug_real("Left range", left_range_, file);
  debug_real("Right range", right_range_, file);
}

// Both ranges belong to every format, so no version is tested here or on restoring.
void ATTRIB_CHAMFER::save_common() const {
  ATTRIB_BLEND::save_common();
  write_real(left_range_);
  write_real(right_range_);
}

void ATTRIB_CHAMFER::restore_common() {
  ATTRIB_BLEND::restore_common();
  left_range_ = read_real();
  right_range_ = read_real();
}

void ATTRIB_CHAMFER::copy_common(ATTRIB_CHAMFER const& source, entity_map const& copies) {
  ATTRIB_BLEND::copy_common(source, copies);
  left_range_ = source.left_range_;
  right_range_ = source.right_range_;
}

ATTRIB_BLEND* convert_round(ATTRIB_ROUND const* round) {
  // An application that still saves in the earliest format gets only what that format can hold.
  bool const whole = saves(version_with_round_setbacks);
  // An owner that is not an edge is taken to be a vertex. Its blend receives the bulge but not the
  // radius. In the earliest format a bulge of 1.5 becomes 1, and an edge's setback of 2 becomes 0.
  if (!is_EDGE(round->owner()))
    return new ATTRIB_VBLEND(entity_cast<VERTEX>(round->owner()), whole ? round->bulge() : 1.0);
  return new ATTRIB_CONST_ROUND(round->owner(), round->radius(), {.setback = whole ? round->start_setback() : 0.0},
                                {.setback = whole ? round->end_setback() : 0.0});
}

ATTRIB_CONST_CHAMFER* convert_chamfer(ATTRIB_CHAMFER const* chamfer) {
  return new ATTRIB_CONST_CHAMFER(chamfer->owner(), chamfer->left_range(), chamfer->right_range());
}

}  // namespace qel
