// ATTRIB_RQ_AGGR_REBLEND: re-blending's settings for a body, and the counts of its last run.
//
// A body has at most one. The settings are not saved: a restored body starts with those of a new attribute.
#pragma once

#include <string>

#include "kernel/healing/aggregate_attributes.hpp"

namespace qel {

class ATTRIB_RQ_AGGR_REBLEND final : public ATTRIB_RQ_AGGR_GEOMBUILD_BASE {
  QEL_ENTITY_CLASS(ATTRIB_RQ_AGGR_REBLEND, ATTRIB_RQ_AGGR_GEOMBUILD_BASE, "aggregate_reblend_attribute");

 public:
  explicit ATTRIB_RQ_AGGR_REBLEND(BODY* owner = nullptr) : ATTRIB_RQ_AGGR_GEOMBUILD_BASE(owner) {}

  bool do_reblend() const { return do_reblend_; }
  // The tolerances, as shares of a radius or a curvature.
  double analyze_tol() const { return analyze_tol_; }
  double calculate_tol() const { return calculate_tol_; }
  void set_do_reblend(bool value) { set_field(do_reblend_, value); }
  void set_tolerances(double calculate, double analyze);

  // Faces that the last analysis took for rounds, and faces that the last calculation rebuilt.
  int num_faces_classified() const { return num_faces_classified_; }
  int num_geoms_recomputed() const { return num_geoms_recomputed_; }
  bool reblend_ok() const { return reblend_ok_; }

  // Recognition, which changes no geometry, and rebuilding. The progress callback may stop each before its work.
  void analyze() override;
  void calculate() override;

  std::string analysis_report() const;
  std::string calculation_report() const;
  void print(FILE* file) override { print_calculate(file); }
  void print_analyze(FILE* file) override;
  void print_calculate(FILE* file) override;

  bool is_deepcopyable() const override { return false; }

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_RQ_AGGR_REBLEND const& source, entity_map const& copies);

 private:
  bool do_reblend_ = true;
  double analyze_tol_ = 0.05;
  double calculate_tol_ = 0.05;
  int num_faces_classified_ = 0;
  int num_geoms_recomputed_ = 0;
  bool reblend_ok_ = true;
  bool saved_flag_ = false;  // only kept for the files that have it
};
QEL_ENTITY_NAMES(ATTRIB_RQ_AGGR_REBLEND);

// Null for a null body too.
ATTRIB_RQ_AGGR_REBLEND* find_aggr_reblend(BODY const* body);

// These do nothing for a null body, nor, but for the first, for one without the attribute.
void attach_aggregate_reblend_attribute(BODY* body);
void set_reblend_tolerance(BODY* body, double calculation_tolerance, double analysis_tolerance);
void set_do_reblend_option(BODY* body, int value);
// Appends to the healer's summary.
void reblend_sprint_calculate(BODY* body, char* report);

}  // namespace qel
