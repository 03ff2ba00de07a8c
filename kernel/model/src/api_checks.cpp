/*
 * Argument checks for API calls: each one returns quietly or reports an error number through
 * sys_error. The type checks test for a null or lost entity first, and rely on sys_error not
 * returning before they look at the type. The number checks meet in one helper that also refuses
 * NaN and infinity.
 */
#include "kernel/model/api_checks.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/messages/api.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// One flag for the whole process. The checks below do not consult it; whoever calls them has to
// ask api_check_on() first.
bool checking = true;

template <class T>
void check_type(ENTITY const* entity, int error) {
  check_entity(entity);
  if (!is_a<T>(entity)) sys_error(error);
}

// Finiteness is tested apart from the condition because infinity would pass a test such as value
// >= 0.0.
void check_value(double value, bool acceptable, int error, char const* word) {
  if (!std::isfinite(value) || !acceptable) sys_error(error, new text_error_info(error, word ? word : ""));
}

}  // namespace

bool api_check_on() { return checking; }

void api_checking(bool on) { checking = on; }

void check_entity(ENTITY const* entity) {
  if (!entity || entity->is_lost()) sys_error(API_NULL_ENTITY);
}

void check_body(ENTITY const* entity) { check_type<BODY>(entity, API_NOT_BODY); }

void check_face(ENTITY const* entity) { check_type<FACE>(entity, API_NOT_FACE); }

void check_coedge(ENTITY const* entity) { check_type<COEDGE>(entity, API_NOT_COEDGE); }

void check_edge(ENTITY const* entity) { check_type<EDGE>(entity, API_NO_EDGE); }

void check_vertex(ENTITY const* entity) { check_type<VERTEX>(entity, API_NOT_VERTEX); }

// check_edge has to come first: it makes the static_cast valid.
void check_edge_geom(ENTITY const* entity) {
  check_edge(entity);
  if (!static_cast<EDGE const*>(entity)->geometry()) sys_error(API_NO_CURVE);
}

void check_entity_types(ENTITY const* entity, std::initializer_list<int> types) {
  check_entity(entity);
  if (std::ranges::find(types, entity->identity(1)) == types.end()) sys_error(API_WRONG_ENTITY_TYPE);
}

void check_not_empty(ENTITY_LIST const& entities) {
  if (entities.empty()) sys_error(API_EMPTY_LIST);
}

void check_array_length(int count) {
  if (count < 1) sys_error(API_EMPTY_ARRAY);
}

void check_non_neg_length(double length, char const* word) { check_non_neg_value(length, word); }

void check_non_neg_value(double value, char const* word) { check_value(value, value >= 0.0, API_NEGATIVE_VALUE, word); }

// Both ends belong to the range, and low > high refuses every value.
void check_range(double low, double high, double value, char const* word) {
  check_value(value, value >= low && value <= high, API_OUT_OF_RANGE, word);
}

}  // namespace qel
