// Losing whole structures, finished or not.
#pragma once

#include <memory>

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class ENTITY;
class ENTITY_LIST;
class OrvoOptions;

// Loses everything connected to the entity, upwards too: given a face of a body, the body. Geometry goes with its last
// use; given itself, it gives up an unnamed one. An attribute goes alone. Null and the TRANSFORM of a body are ignored.
void delete_entity(ENTITY* entity);
// Loses the body and what lies below it, and nothing that its links merely lead to in another body.
void delete_body(BODY* body);

// A body that goes with its holder, unless it is lost before.
struct body_deleter {
  void operator()(BODY* body) const;
};
using owned_body = std::unique_ptr<BODY, body_deleter>;

outcome api_del_entity(ENTITY* entity, OrvoOptions* options = nullptr);
outcome api_del_entity_list(ENTITY_LIST const& entities, OrvoOptions* options = nullptr);

}  // namespace qel
