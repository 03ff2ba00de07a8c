// Messages of the API frame and its argument checks.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_api_errmod(2);

KERNEL_MESSAGE(qelorvo_api_errmod, 0, API_FAILED, "operation failed");
KERNEL_MESSAGE(qelorvo_api_errmod, 2, API_EMPTY_ARRAY, "array has no entries");
KERNEL_MESSAGE(qelorvo_api_errmod, 14, API_NO_EDGE, "an edge is needed");
KERNEL_MESSAGE(qelorvo_api_errmod, 22, API_EMPTY_LIST, "list is empty or missing");
KERNEL_MESSAGE(qelorvo_api_errmod, 41, API_VALUE_TOO_SMALL, "count or size is below the least allowed");
KERNEL_MESSAGE(qelorvo_api_errmod, 42, API_ZERO_OFFSET, "offset is zero");
KERNEL_MESSAGE(qelorvo_api_errmod, 43, API_OFFSET_NOT_POSITIVE, "offset is not positive");
KERNEL_MESSAGE(qelorvo_api_errmod, 54, API_NOT_VERTEX, "entity is not a vertex");
