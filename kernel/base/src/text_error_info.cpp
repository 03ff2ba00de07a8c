/*
 * Draws one type number on the first call and keeps it.
 */
#include "kernel/base/text_error_info.hpp"

namespace qel {

int text_error_info::type() const {
  static int const number = assign_error_type_no();
  return number;
}

}  // namespace qel
