// Messages of the API frame and its argument checks.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Gives each way an API call can fail a fixed number and a text. Module number 2 sets the block to
// 2000 to 2999, so row 2 is code 2002 and row 109 is code 2109. Each QEL_MESSAGE row defines the
// constant and registers its identifier and text during static initialisation. The rows have gaps,
// so a code follows from its row number and not from its place in the list.
inline constexpr kernel_message_module qelorvo_api_errmod(2);

QEL_MESSAGE(qelorvo_api_errmod, 0, API_FAILED, "operation failed");
QEL_MESSAGE(qelorvo_api_errmod, 2, API_EMPTY_ARRAY, "array has no entries");
QEL_MESSAGE(qelorvo_api_errmod, 14, API_NO_EDGE, "an edge is needed");
QEL_MESSAGE(qelorvo_api_errmod, 22, API_EMPTY_LIST, "list is empty or missing");
QEL_MESSAGE(qelorvo_api_errmod, 41, API_VALUE_TOO_SMALL, "count or size is below the least allowed");
QEL_MESSAGE(qelorvo_api_errmod, 42, API_ZERO_OFFSET, "offset is zero");
QEL_MESSAGE(qelorvo_api_errmod, 43, API_OFFSET_NOT_POSITIVE, "offset is not positive");
QEL_MESSAGE(qelorvo_api_errmod, 54, API_NOT_VERTEX, "entity is not a vertex");
QEL_MESSAGE(qelorvo_api_errmod, 100, API_NULL_ENTITY, "entity is null or has been deleted");
QEL_MESSAGE(qelorvo_api_errmod, 101, API_NOT_BODY, "entity is not a body");
QEL_MESSAGE(qelorvo_api_errmod, 102, API_NOT_FACE, "entity is not a face");
QEL_MESSAGE(qelorvo_api_errmod, 103, API_NOT_COEDGE, "entity is not a coedge");
QEL_MESSAGE(qelorvo_api_errmod, 104, API_NO_CURVE, "edge has no curve");
QEL_MESSAGE(qelorvo_api_errmod, 105, API_WRONG_ENTITY_TYPE, "entity is not of a type that the operation takes");
// Zero separates this row from the next: this text lets zero pass, that of API_VALUE_NOT_POSITIVE
// does not.
QEL_MESSAGE(qelorvo_api_errmod, 106, API_NEGATIVE_VALUE, "value is negative or not finite");
QEL_MESSAGE(qelorvo_api_errmod, 107, API_VALUE_NOT_POSITIVE, "value is not positive or not finite");
QEL_MESSAGE(qelorvo_api_errmod, 108, API_OUT_OF_RANGE, "value is outside its allowed range");
QEL_MESSAGE(qelorvo_api_errmod, 109, API_BUSY, "another thread is in an operation");

}  // namespace qel
