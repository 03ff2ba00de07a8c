// What healing keeps on a body: one aggregate attribute for each of its modules.
//
// A module derives from ATTRIB_RQ_AGGR_GEOMBUILD_BASE and overrides the steps that it takes part in. None is pure, and
// those of the base do nothing. A body may carry any number of them, and they go with it wherever it is saved or
// copied.
#pragma once

#include <cstdio>

#include "kernel/model/attrib.hpp"

namespace qel {

class BODY;

enum MODULE_HEAL_STATUS { heal_not_started = 0, heal_analysing = 1, heal_calculating = 2, heal_done = 4 };

class ATTRIB_RQ_AGGR : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_RQ_AGGR, ATTRIB_SYS, "healing_module");

 public:
  explicit ATTRIB_RQ_AGGR(BODY* owner = nullptr);

  BODY* body() const;
  MODULE_HEAL_STATUS heal_status() const { return status_; }
  virtual void set_heal_status(MODULE_HEAL_STATUS status) { set_field(status_, status); }

  bool pattern_compatible() const override { return true; }

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_RQ_AGGR const& source, entity_map const& copies);

 private:
  MODULE_HEAL_STATUS status_ = heal_not_started;
};
QEL_ENTITY_NAMES(ATTRIB_RQ_AGGR);

class ATTRIB_RQ_AGGR_GEOMBUILD_BASE : public ATTRIB_RQ_AGGR {
  QEL_ENTITY_CLASS(ATTRIB_RQ_AGGR_GEOMBUILD_BASE, ATTRIB_RQ_AGGR, "geometry_building_module");

 public:
  explicit ATTRIB_RQ_AGGR_GEOMBUILD_BASE(BODY* owner = nullptr) : ATTRIB_RQ_AGGR(owner) {}

  // For a module that has an attribute of its own on single entities.
  virtual void attach_attrib(ENTITY* /*entity*/) {}
  virtual void entity_list(ENTITY_LIST& /*entities*/) const {}
  virtual ATTRIB* get_attrib(ENTITY* /*entity*/) const { return nullptr; }
  virtual void detach_attrib(ENTITY* /*entity*/) {}
  virtual void cleanup() {}
  virtual void analyze() {}
  virtual void calculate() {}
  virtual void fix() {}
  virtual void print(FILE* /*file*/) {}
  virtual void print_analyze(FILE* /*file*/) {}
  virtual void print_calculate(FILE* /*file*/) {}
  virtual void print_fix(FILE* /*file*/) {}
  virtual void print_check(FILE* /*file*/) {}
  virtual void detach_redundant_attribs() {}
  virtual void init() {}

  // Readies the faces and edges of the body for healing.
  void attach_all_entity_attribs();
};
QEL_ENTITY_NAMES(ATTRIB_RQ_AGGR_GEOMBUILD_BASE);

// Asks for the sharp edges of a body to be worked out again.
class rq_sharped_options {
 public:
  int recompute = 0;
  void set() { pending_ = recompute != 0; }
  bool pending() const { return pending_; }

 private:
  bool pending_ = false;
};

class ATTRIB_RQ_AGGR_SHARP_EDGE : public ATTRIB_RQ_AGGR_GEOMBUILD_BASE {
  QEL_ENTITY_CLASS(ATTRIB_RQ_AGGR_SHARP_EDGE, ATTRIB_RQ_AGGR_GEOMBUILD_BASE, "sharp_edge_module");

 public:
  explicit ATTRIB_RQ_AGGR_SHARP_EDGE(BODY* owner = nullptr) : ATTRIB_RQ_AGGR_GEOMBUILD_BASE(owner) {}

  rq_sharped_options options;
};
QEL_ENTITY_NAMES(ATTRIB_RQ_AGGR_SHARP_EDGE);

// Null for a body that has none.
ATTRIB_RQ_AGGR_SHARP_EDGE* find_aggr_sharp_edge(BODY const* body);

// An application may follow the steps of healing, and stop one before its work by answering other than 0. By default
// there is neither a callback nor a log.
using bhealer_progress = int (*)();
void set_bhealer_callback(bhealer_progress callback);
int bhealer_callback_function();
void rq_set_bhl_log_file(FILE* file);
FILE* rq_get_bhl_log_file();

}  // namespace qel
