/*
 * Carries the healing status of a module through save, restore and copy, and holds the callback
 * and log that healing steps share.
 */
#include "kernel/healing/aggregate_attributes.hpp"

#include "kernel/base/save_stream.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_RQ_AGGR);
QEL_ENTITY_DEFINE(ATTRIB_RQ_AGGR_GEOMBUILD_BASE);
QEL_ENTITY_DEFINE(ATTRIB_RQ_AGGR_SHARP_EDGE);

namespace {

// One pair for the whole program, not one for each body; neither is saved with a model.
bhealer_progress progress_callback = nullptr;
FILE* log_file = nullptr;

}  // namespace

ATTRIB_RQ_AGGR::ATTRIB_RQ_AGGR(BODY* owner) : ATTRIB_SYS(owner) {}

BODY* ATTRIB_RQ_AGGR::body() const { return entity_cast<BODY>(owner()); }

void ATTRIB_RQ_AGGR::save_common() const {
  ATTRIB_SYS::save_common();
  write_int(status_);
}

void ATTRIB_RQ_AGGR::restore_common() {
  // The base part comes first, in the order save_common wrote it; reading the status earlier would
  // take the wrong value from the stream.
  ATTRIB_SYS::restore_common();
  status_ = static_cast<MODULE_HEAL_STATUS>(read_int());
}

void ATTRIB_RQ_AGGR::copy_common(ATTRIB_RQ_AGGR const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  // A copy of a module at heal_done (4) is at heal_done too, without calculating again.
  status_ = source.status_;
}

void ATTRIB_RQ_AGGR_GEOMBUILD_BASE::attach_all_entity_attribs() { attach_geombuild_attribs(body()); }

ATTRIB_RQ_AGGR_SHARP_EDGE* find_aggr_sharp_edge(BODY const* body) { return find<ATTRIB_RQ_AGGR_SHARP_EDGE>(body); }

void set_bhealer_callback(bhealer_progress callback) { progress_callback = callback; }
int bhealer_callback_function() { return progress_callback ? progress_callback() : 0; }
// Keeps the bare pointer and closes nothing, so the caller must replace it before closing the
// file.
void rq_set_bhl_log_file(FILE* file) { log_file = file; }
FILE* rq_get_bhl_log_file() { return log_file; }

}  // namespace qel
