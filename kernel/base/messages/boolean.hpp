// Messages of the Boolean operations.
//
// Callers retry with a raised tolerance after rows 2, 4, 16, 22, 30, 32, 35, 37, 40, 44, 62, 63 and 64, so those are
// for near misses; after rows 4 and 30 they also try tolerant handling.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

inline constexpr kernel_message_module qelorvo_boolean_errmod(12);

QEL_MESSAGE(qelorvo_boolean_errmod, 15, BOOL_TOLERANCE_RAISED, "succeeded with a raised tolerance");
QEL_MESSAGE(qelorvo_boolean_errmod, 1, BOOL_NO_BODY, "a Boolean needs two different bodies");
QEL_MESSAGE(qelorvo_boolean_errmod, 2, BOOL_INCONSISTENT_GRAPH, "the intersection graph does not fit the bodies");
QEL_MESSAGE(qelorvo_boolean_errmod, 3, BOOL_NOT_SOLID, "the body is not a solid");
QEL_MESSAGE(qelorvo_boolean_errmod, 4, BOOL_OPEN_RESULT, "the result of the Boolean would not be closed");
QEL_MESSAGE(qelorvo_boolean_errmod, 5, BOOL_NOT_STARTED, "no selective Boolean is in progress");
QEL_MESSAGE(qelorvo_boolean_errmod, 6, BOOL_BAD_FACE_PAIRS, "the faces do not pair the tool with the blank");
QEL_MESSAGE(qelorvo_boolean_errmod, 7, BOOL_NON_MANIFOLD, "more than two faces would meet along an edge");
QEL_MESSAGE(qelorvo_boolean_errmod, 8, BOOL_INVALID_RESULT, "the result would not be a valid solid");
QEL_MESSAGE(qelorvo_boolean_errmod, 16, BOOL_BAD_LOOPS, "the edges drawn in a face do not bound regions of it");
QEL_MESSAGE(qelorvo_boolean_errmod, 22, BOOL_UNDECIDED, "cannot tell whether a face is inside the other body");
QEL_MESSAGE(qelorvo_boolean_errmod, 30, BOOL_INCONSISTENT_RELATIONS, "inconsistent face-body relationships");

}  // namespace qel
