/*
 * Reports MODEL_NO_PATTERNS unless the pattern list is empty; the other arguments are ignored.
 */
#include "kernel/model/pattern.hpp"

#include "kernel/base/messages/model.hpp"

outcome process_pat_holder_attribs_on_body(BODY*, VOID_LIST const& patterns, std::span<ENTITY_LIST const>) {
  return outcome(patterns.iteration_count() == 0 ? 0 : MODEL_NO_PATTERNS);
}
