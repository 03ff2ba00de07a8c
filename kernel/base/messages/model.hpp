// Messages of entities, roll-back, save and restore.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures met with entities, save files and annotations in the block from 3000 to
// 3999. The rows run from 0 to 9 without a gap, so the codes are 3000 to 3009 and the next free
// one is 3010. Changing a row changes the number that callers see for that failure.
inline constexpr kernel_message_module qelorvo_model_errmod(3);

QEL_MESSAGE(qelorvo_model_errmod, 0, MODEL_LOST_ENTITY, "entity has been deleted");
QEL_MESSAGE(qelorvo_model_errmod, 1, MODEL_DAMAGED_FILE, "save file is damaged or is not a save file");
QEL_MESSAGE(qelorvo_model_errmod, 2, MODEL_BAD_SAVE_VERSION, "save version is not supported");
QEL_MESSAGE(qelorvo_model_errmod, 3, MODEL_CANNOT_WRITE, "file cannot be written");
QEL_MESSAGE(qelorvo_model_errmod, 4, MODEL_CANNOT_READ, "file cannot be read");
QEL_MESSAGE(qelorvo_model_errmod, 5, MODEL_UNSAVABLE_VALUE, "a number to be saved is not finite");
QEL_MESSAGE(qelorvo_model_errmod, 6, MODEL_NO_STREAM, "no save or restore is in progress");
QEL_MESSAGE(qelorvo_model_errmod, 7, MODEL_NO_POINT, "a vertex or its point is missing");
QEL_MESSAGE(qelorvo_model_errmod, 8, MODEL_BAD_PATTERN, "the copies of a pattern do not fit the body");
QEL_MESSAGE(qelorvo_model_errmod, 9, MODEL_UNKNOWN_MEMBER, "annotation has no member of that name");

}  // namespace qel
