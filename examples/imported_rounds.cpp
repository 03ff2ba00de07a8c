// Mends a part from another system: its rounds are splines that miss their neighbours by some thousandths.
//   imported_rounds [FILE]
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"

using namespace qel;

int main(int count, char** arguments) {
  check_outcome(api_initialize_blending());
  ENTITY_LIST part;
  check_outcome(api_restore_entity_list_file(count > 1 ? arguments[1] : "imported_rounds.orx", part));
  BODY* const body = static_cast<BODY*>(part.first());
  std::printf("as it came: %s\n", check_body_validity(body).ok() ? "valid" : "not valid");

  check_outcome(api_rq_reblend_auto(body));
  ATTRIB_RQ_AGGR_REBLEND const* const found = find_aggr_reblend(body);
  std::printf("%d of %d rounds made exact\n", found->num_geoms_recomputed(), found->num_faces_classified());

  bool const valid = check_body_validity(body).ok();
  std::printf("now: %s\n", valid ? "valid" : "not valid");
  api_del_entity(body);
  api_terminate_blending();
  return valid ? 0 : 1;
}
