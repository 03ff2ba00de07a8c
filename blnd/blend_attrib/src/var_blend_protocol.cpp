// Saving, copying, comparing and printing a variable-radius blend.
#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_attrib/src/save_versions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "kernel/base/enum_table.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_VAR_BLEND);

namespace {

// These words go into saved data and are looked up again on restoring, so changing one would make
// earlier saves unreadable. The last entry ends the table.
constexpr enum_entry radius_form_words[] = {{unknown_radius_form, "unknown"},
                                            {two_ends, "two_ends"},
                                            {functional, "functional"},
                                            {fixed_width, "fixed_width"},
                                            {holdline, "holdline"},
                                            {fixed_distance, "fixed_distance"},
                                            enum_table_end};
constexpr enum_entry section_form_words[] = {
    {shape_unknown, "unknown"}, {shape_circular, "circular"}, {shape_thumbweights, "thumbweights"}, enum_table_end};
constexpr enum_table rad_form_map(radius_form_words);
constexpr enum_table sec_form_map(section_form_words);

// Something other than an edge gives a warning and then a null end, so that one bad pointer does
// not stop the restore. A null pointer passes without a warning.
EDGE* read_sequence_end() {
  ENTITY* const end = read_ptr();
  if (end && !is_EDGE(end)) sys_warning(VRBLN_SEQUENCE_END_NOT_EDGE);
  return entity_cast<EDGE>(end);
}

bool same_radius(double a, double b) { return std::fabs(a - b) <= QELresabs; }

}  // namespace

// The order and the conditions here are the format itself, and restore_common() has to repeat them
// exactly. Values that depend on a choice follow the word for that choice, so the reader knows
// what comes next: two reals after "two_ends", one after "fixed_width", none after "holdline".
void ATTRIB_VAR_BLEND::save_common() const {
  ATTRIB_FFBLEND::save_common();
  write_ptr(def_crv_);
  write_real(v_range_.start_pt());
  write_real(v_range_.end_pt());
  write_logical(calibrated_, version_with_words, "uncalibrated", "calibrated");
  // Without calibration the range of the radius is left out, and the reader puts the blend's own
  // range in its place.
  if (calibrated_) {
    write_real(rad_range_.start_pt());
    write_real(rad_range_.end_pt());
  }

  write_word_or_number(radius_form_, rad_form_map);
  if (radius_form_ == two_ends) {
    write_real(start_rad_);
    write_real(end_rad_);
  } else if (radius_form_ == functional) {
    // The number of functions comes first, because it tells the reader whether to expect a second
    // curve.
    write_logical(two_radii(), version_with_words, "one_radius", "two_radii");
    bs2_curve_save(left_rad_fcn_.get());
    if (two_radii()) bs2_curve_save(right_rad_fcn_.get());
  } else if (radius_form_ == fixed_width) {
    write_real(width_);
  }

  write_word_or_number(section_form_, sec_form_map);
  if (section_form_ == shape_thumbweights) {
    write_real(left_thumbweight_);
    write_real(right_thumbweight_);
  }
  // Earlier save versions end here. The sense and the ends of the chain are then lost to the
  // reader, so whatever is saved for all versions has to stand above this line.
  if (!saves(version_with_radius_sequences)) return;
  write_logical(reversed_, version_with_words, "forward", "reversed");
  write_ptr(seq_start_);
  write_ptr(seq_end_);
}

// Reads what save_common() wrote, in the same order. Values that the saved form does not mention
// keep what they had when the object was made.
void ATTRIB_VAR_BLEND::restore_common() {
  ATTRIB_FFBLEND::restore_common();
  take_def_curve(read_ptr<CURVE>());
  // The first value is read in a statement of its own, because C++ does not fix the order in which
  // two arguments are evaluated. With both reads inside the call, start and end could be
  // exchanged.
  double const v_start = read_real();
  v_range_ = QELinterval(v_start, read_real());
  calibrated_ = read_logical("uncalibrated", "calibrated");
  // The blend's own range stands in until a calibrated one has been read.
  rad_range_ = v_range_;
  if (calibrated_) {
    double const rad_start = read_real();
    rad_range_ = QELinterval(rad_start, read_real());
  }

  radius_form_ = static_cast<radius_forms>(read_enum(rad_form_map));
  if (radius_form_ == two_ends) {
    start_rad_ = read_real();
    end_rad_ = read_real();
  } else if (radius_form_ == functional) {
    bool const two_functions = read_logical("one_radius", "two_radii");
    left_rad_fcn_ = bs2_curve_restore();
    if (two_functions) right_rad_fcn_ = bs2_curve_restore();
    // A functional blend needs its left function, and the right one too if two were announced. A
    // gap makes the restore fail here instead of leaving a null function for later code to use.
    if (!left_rad_fcn_ || (two_functions && !right_rad_fcn_)) restore_failed("a variable radius has no function");
  } else if (radius_form_ == fixed_width) {
    width_ = read_real();
  }

  section_form_ = static_cast<cross_section_forms>(read_enum(sec_form_map));
  if (section_form_ == shape_thumbweights) {
    left_thumbweight_ = read_real();
    right_thumbweight_ = read_real();
  }
  // In data from before this version nothing more follows, and reading on would take in values
  // that belong to something else.
  if (!restores(version_with_radius_sequences)) return;
  reversed_ = read_logical("forward", "reversed");
  seq_start_ = read_sequence_end();
  seq_end_ = read_sequence_end();
}

// Copies the description of the blend but not its links: the defining curve and the ends of the
// chain are left to the caller. That lets take_request() keep the source's entities while
// copy_common() uses their copies. The surface and the contacts already found are not taken over
// here either.
void ATTRIB_VAR_BLEND::copy_request(ATTRIB_VAR_BLEND const& source) {
  ATTRIB_FFBLEND::copy_request(source);
  v_range_ = source.v_range_;
  calibrated_ = source.calibrated_;
  rad_range_ = source.rad_range_;
  radius_form_ = source.radius_form_;
  start_rad_ = source.start_rad_;
  end_rad_ = source.end_rad_;
  left_rad_fcn_ = source.left_rad_fcn_;
  right_rad_fcn_ = source.right_rad_fcn_;
  width_ = source.width_;
  section_form_ = source.section_form_;
  left_thumbweight_ = source.left_thumbweight_;
  right_thumbweight_ = source.right_thumbweight_;
  reversed_ = source.reversed_;
}

// For a blend that belongs to the same chain as the source: it refers to the same curve and the
// same end edges. The curve goes through take_def_curve() and not a plain assignment, since curves
// keep a list of their owners.
void ATTRIB_VAR_BLEND::take_request(ATTRIB_VAR_BLEND const& source) {
  copy_request(source);
  take_def_curve(source.def_crv_);
  seq_start_ = source.seq_start_;
  seq_end_ = source.seq_end_;
}

// The twin has no owner yet, so it has to be given to an edge before it describes a blend there.
ATTRIB_VAR_BLEND* ATTRIB_VAR_BLEND::copy() const {
  auto* const twin = new ATTRIB_VAR_BLEND();
  twin->take_request(*this);
  return twin;
}

// The geometry is found anew, and a body's copy brings its own defining curve.
void ATTRIB_VAR_BLEND::copy_common(ATTRIB_VAR_BLEND const& source, entity_map const& copies) {
  ATTRIB_FFBLEND::copy_common(source, copies);
  copy_request(source);
  // The map supplies the copied entities in place of the source's. copy_scan() puts the curve on
  // the list of what a copy takes along.
  take_def_curve(copies(source.def_crv_));
  seq_start_ = copies(source.seq_start_);
  seq_end_ = copies(source.seq_end_);
}

void ATTRIB_VAR_BLEND::fix_common() {
  ATTRIB_FFBLEND::fix_common();
  follow_named_entities(this);
}

void ATTRIB_VAR_BLEND::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ATTRIB_FFBLEND::copy_scan(list, reason);
  // A scan for deletion leaves the curve out, because other blends of the chain may still use it.
  if (reason != SCAN_DELETE) list.add(def_crv_);
}

namespace {

// Gives the middle of a blend in the direction of the defining curve, so that blends of either
// sense can be compared. A reversed blend over [-5, -3] has its middle at -4 and so lies at 4 on
// the curve.
double place_on_curve(ATTRIB_VAR_BLEND const& blend) {
  double const middle = blend.v_param_range().mid_pt();
  return blend.reversed() ? -middle : middle;
}

// Where an edge at the end of a chain goes, the next one is the end. Another blend may have cut it off.
void hand_on_sequence_ends(ATTRIB_VAR_BLEND const& going, CURVE const& shared) {
  EDGE const* const edge = going.blended_edge();
  if (!edge || (edge != going.edge_seq_start() && edge != going.edge_seq_end())) return;
  // Candidates are the other blends on the curve that still have an edge. If there are none,
  // nobody is left who needs to know the new end.
  std::vector<ATTRIB_VAR_BLEND*> rest;
  for (ENTITY* user : shared.owners()) {
    auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user);
    if (blend && blend != &going && blend->blended_edge()) rest.push_back(blend);
  }
  if (rest.empty()) return;
  double const place = place_on_curve(going);
  auto const distance = [&](ATTRIB_VAR_BLEND const* blend) { return std::abs(place_on_curve(*blend) - place); };
  // The blend with the nearest middle counts as the next one. With blends at 1, 3 and 6, losing
  // the one at 1 gives distances of 2 and 5, so the edge at 3 becomes the new start for both that
  // remain.
  EDGE* const next = (*std::ranges::min_element(rest, {}, distance))->blended_edge();
  for (ATTRIB_VAR_BLEND* blend : rest) {
    if (blend->edge_seq_start() == edge) blend->set_edge_seq_start(next);
    if (blend->edge_seq_end() == edge) blend->set_edge_seq_end(next);
  }
}

}  // namespace

// A lost attribute still shows what it had.
void ATTRIB_VAR_BLEND::lose() {
  // The ends are handed on while this blend still has its edge and the curve still lists the
  // chain, so this comes before remove_owner() and before the base class. The pointer to the curve
  // is not cleared.
  if (def_crv_) {
    hand_on_sequence_ends(*this, *def_crv_);
    def_crv_->remove_owner(this);
  }
  ATTRIB_FFBLEND::lose();
}

// The cast is unchecked, so the caller has to pass a blend of this type. Values are compared
// according to the radius form: functions as curves, and two end radii within QELresabs.
bool ATTRIB_VAR_BLEND::same_request(ATTRIB_BLEND const& other) const {
  auto const& that = static_cast<ATTRIB_VAR_BLEND const&>(other);
  if (!ATTRIB_FFBLEND::same_request(other) || !(v_range_ == that.v_range_) || radius_form_ != that.radius_form_ ||
      section_form_ != that.section_form_) {
    return false;
  }
  if (radius_form_ == functional) {
    return bs2_curve_same(left_rad_fcn_.get(), that.left_rad_fcn_.get()) &&
           (!two_radii() || bs2_curve_same(right_rad_fcn_.get(), that.right_rad_fcn_.get()));
  }
  if (radius_form_ != two_ends) return true;
  if (!same_radius(start_rad_, that.start_rad_) || !same_radius(end_rad_, that.end_rad_)) return false;
  // An uncalibrated blend makes no demand on the radius range. A calibrated one matches only
  // another that is calibrated over the same range.
  return !calibrated_ || (that.calibrated_ && same_radius(rad_range_.start_pt(), that.rad_range_.start_pt()) &&
                          same_radius(rad_range_.end_pt(), that.rad_range_.end_pt()));
}

// Looser than same_request() in its values, as it calls the base class's comparison and so ignores
// the radii and the parameter range. It is stricter about the curve, which has to be the very same
// object. The argument must not be null.
bool ATTRIB_VAR_BLEND::same_blend(ATTRIB_VAR_BLEND const* other) const {
  return ATTRIB_FFBLEND::same_request(*other) && radius_form() == other->radius_form() && def_crv_ == other->def_crv_ &&
         reversed_ == other->reversed_;
}

void ATTRIB_VAR_BLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_FFBLEND::full_size(total, count_self);
  // The surface can have several holders, so the accumulator is asked first whether it is still to
  // be counted, given the number of holders.
  if (blend_splsur_ && total.can_process(blend_splsur(), blend_splsur_->use_count())) total += blend_splsur_->size();
  total += contacts_.slices().size() * sizeof(v_bl_contacts);
}

// The chain's end edges and its curve lie outside the blend's own edge, so they are tested here in
// addition to what the base class looks at.
bool ATTRIB_VAR_BLEND::pattern_compatible() const {
  return ATTRIB_FFBLEND::pattern_compatible() && !is_pattern_member(seq_start_) && !is_pattern_member(seq_end_) &&
         !is_pattern_member(def_crv_);
}

void ATTRIB_VAR_BLEND::debug_ent(FILE* file) const {
  ATTRIB_FFBLEND::debug_ent(file);
  if (radius_form_ == two_ends) {
    debug_string("Radius Form", "TWO ENDS", file);
    debug_real("Start radius", start_rad_, file);
    debug_real("End radius", end_rad_, file);
    if (calibrated_) {
      debug_real("Rad Start param", rad_range_.start_pt(), file);
      debug_real("Rad End param", rad_range_.end_pt(), file);
    } else {
      debug_string("Radius", "not calibrated", file);
    }
  } else {
    debug_string("Radius Form", radius_form_ == functional ? "FUNCTIONAL" : "unknown", file);
  }
  debug_new_pointer("Defining curve", def_crv_, file);
  debug_string("Sense", reversed_ ? "REVERSED" : "FORWARD", file);
  if (blend_splsur_) {
    debug_title("Blend surface", file);
    blend_splsur_->debug(debug_leader(), file);
    debug_newline(file);
  } else {
    debug_string("Blend surface", "NULL", file);
  }
  debug_real("Start parameter", v_range_.start_pt(), file);
  debug_real("End parameter", v_range_.end_pt(), file);
  debug_old_pointer("First edge", seq_start_, file);
  debug_old_pointer("Last edge", seq_end_, file);
}

}  // namespace qel
