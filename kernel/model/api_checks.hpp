// Tests of the arguments of exported operations. Each raises when it fails.
#pragma once

#include <initializer_list>

#include "kernel/base/errors.hpp"
#include "kernel/base/text_error_info.hpp"

namespace qel {

class ENTITY;
class ENTITY_LIST;

// Whether arguments are checked, as they are by default.
bool api_check_on();
void api_checking(bool on);

// Null and lost entities fail all of these.
void check_entity(ENTITY const* entity);
void check_body(ENTITY const* entity);
void check_face(ENTITY const* entity);
void check_coedge(ENTITY const* entity);
void check_edge(ENTITY const* entity);
void check_vertex(ENTITY const* entity);
// An edge that has a curve.
void check_edge_geom(ENTITY const* entity);
// The type must be one of these, which are numbers of level 1 such as VERTEX_TYPE.
void check_entity_types(ENTITY const* entity, std::initializer_list<int> types);
void check_not_empty(ENTITY_LIST const& entities);
// An array needs at least one element.
void check_array_length(int count);

// Infinities and NaN fail all of these. The word names the argument in the error.
void check_non_neg_length(double length, char const* word);
void check_non_neg_value(double value, char const* word);
// The bounds pass.
void check_range(double low, double high, double value, char const* word);

}  // namespace qel
