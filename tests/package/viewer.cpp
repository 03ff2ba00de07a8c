// Reads a part with a mark, and calls nothing of the blending library.
#include <cstdio>

#include "kernel/modelling.hpp"

int main(int, char** arguments) {
  qel::ENTITY_LIST found;
  qel::outcome const result = qel::api_restore_entity_list_file(arguments[1], found);
  if (!result.ok()) std::printf("FAILED: a viewer reads marked parts: %s\n", result.message());
  return result.ok() ? 0 : 1;
}
