/*
 * Keeps the re-blending settings and results of a body in an attribute, and runs the two steps
 * that produce the results. Analysis looks for faces that are rounds and stores their count;
 * calculation remakes the geometry and stores how many faces it recomputed. Each step has its own
 * tolerance, and each records its progress in the healing status. The free functions at the end
 * look the attribute up on the body and pass settings in or results out.
 */
#include "blnd/blend_reblendhusk/reblend_attribute.hpp"

#include <cstring>

#include "blnd/blend_reblendhusk/rebuilding.hpp"
#include "blnd/blend_reblendhusk/recognition.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_RQ_AGGR_REBLEND);

namespace {

// Save and restore must test the same version, or the reader would lose its place in the stream.
constexpr int flag_saved_since = 500;

std::string classified_line(int count) { return "    " + std::to_string(count) + " faces classified as blends\n"; }

}  // namespace

void ATTRIB_RQ_AGGR_REBLEND::set_tolerances(double calculate, double analyze) {
  set_field(calculate_tol_, calculate);
  set_field(analyze_tol_, analyze);
}

void ATTRIB_RQ_AGGR_REBLEND::analyze() {
  // Comes before the first change, so that a roll-back can bring back the old state.
  backup();
  set_heal_status(heal_analysing);
  // A non-zero answer stops the step. The status then stays at heal_analysing, which
  // bhl_reblend_status reports as unfinished.
  if (bhealer_callback_function() != 0) return;
  attach_all_entity_attribs();
  // The number found is kept for the reports, which do not count again.
  int const count = test_all_blend_faces(body(), analyze_tol_);
  set_field(num_faces_classified_, count);
  print_analyze(rq_get_bhl_log_file());
  set_heal_status(heal_done);
  bhealer_callback_function();
}

void ATTRIB_RQ_AGGR_REBLEND::calculate() {
  // When switched off, the step leaves the status and the earlier results as they were.
  if (!do_reblend_) return;
  backup();
  set_heal_status(heal_calculating);
  // Stopping here leaves the status at heal_calculating, in the same way as in analyze().
  if (bhealer_callback_function() != 0) return;
  attach_all_entity_attribs();
  int const count = remake_blend_geom(body(), calculate_tol_);
  set_field(num_geoms_recomputed_, count);
  print_calculate(rq_get_bhl_log_file());
  set_heal_status(heal_done);
  bhealer_callback_function();
}

std::string ATTRIB_RQ_AGGR_REBLEND::analysis_report() const {
  return "\nREBLEND ANALYSIS :\n==================\n" + classified_line(num_faces_classified_) + "\n";
}

std::string ATTRIB_RQ_AGGR_REBLEND::calculation_report() const {
  // The switch is looked at first, so a body with re-blending off is reported as off even if the
  // success flag is false.
  std::string const result =
      !do_reblend_  ? "    Reblending Off\n"
      : reblend_ok_ ? "    " + std::to_string(num_geoms_recomputed_) + " face geometries recomputed as blends\n"
                    : "    Reblending Failed\n";
  return "\nREBLEND CALCULATIONS :\n======================\n" + result + "\n";
}

void ATTRIB_RQ_AGGR_REBLEND::print_analyze(FILE* file) { orvo_fprintf(file, "%s", analysis_report().c_str()); }
void ATTRIB_RQ_AGGR_REBLEND::print_calculate(FILE* file) { orvo_fprintf(file, "%s", calculation_report().c_str()); }

void ATTRIB_RQ_AGGR_REBLEND::save_common() const {
  // The base part goes first, and restore_common reads in the same order.
  ATTRIB_RQ_AGGR_GEOMBUILD_BASE::save_common();
  if (get_save_version_number() >= flag_saved_since) write_logical(saved_flag_, "F", "T");
}

void ATTRIB_RQ_AGGR_REBLEND::restore_common() {
  ATTRIB_RQ_AGGR_GEOMBUILD_BASE::restore_common();
  if (get_restore_version_number() >= flag_saved_since) saved_flag_ = read_logical("F", "T");
}

void ATTRIB_RQ_AGGR_REBLEND::copy_common(ATTRIB_RQ_AGGR_REBLEND const& source, entity_map const& copies) {
  ATTRIB_RQ_AGGR_GEOMBUILD_BASE::copy_common(source, copies);
  // A copy takes over the settings and the results, not just the flag that save_common adds to the
  // stream.
  do_reblend_ = source.do_reblend_;
  analyze_tol_ = source.analyze_tol_;
  calculate_tol_ = source.calculate_tol_;
  num_faces_classified_ = source.num_faces_classified_;
  num_geoms_recomputed_ = source.num_geoms_recomputed_;
  reblend_ok_ = source.reblend_ok_;
  saved_flag_ = source.saved_flag_;
}

ATTRIB_RQ_AGGR_REBLEND* find_aggr_reblend(BODY const* body) { return find<ATTRIB_RQ_AGGR_REBLEND>(body); }

void attach_aggregate_reblend_attribute(BODY* body) {
  // An attribute that is already there is kept with its settings, so calling this again changes
  // nothing. The new one is not held here, as later calls find it through the body.
  if (body && !find_aggr_reblend(body)) new ATTRIB_RQ_AGGR_REBLEND(body);
}

// The calculation tolerance comes first, as in set_tolerances. Without an attribute the values are
// dropped, so attach one before setting them.
void set_reblend_tolerance(BODY* body, double calculation_tolerance, double analysis_tolerance) {
  if (ATTRIB_RQ_AGGR_REBLEND* const settings = find_aggr_reblend(body)) {
    settings->set_tolerances(calculation_tolerance, analysis_tolerance);
  }
}

void set_do_reblend_option(BODY* body, int value) {
  if (ATTRIB_RQ_AGGR_REBLEND* const settings = find_aggr_reblend(body)) settings->set_do_reblend(value != 0);
}

// Appends to the text already in the report, which must therefore come in as a terminated string.
// The count is that of the faces classified, not of those recomputed.
void reblend_sprint_calculate(BODY* body, char* report) {
  ATTRIB_RQ_AGGR_REBLEND const* const settings = find_aggr_reblend(body);
  if (!settings || !report) return;
  std::string const lines = "  Reblending :\n" + classified_line(settings->num_faces_classified()) +
                            (settings->reblend_ok() ? "" : "    Reblending Failed\n") + "\n";
  std::strcat(report, lines.c_str());
}

}  // namespace qel
