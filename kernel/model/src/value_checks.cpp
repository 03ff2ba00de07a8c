#include "kernel/model/value_checks.hpp"

#include <limits>

#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/base/save_stream.hpp"

namespace qel {

void check_finite(double value, char const* word) {
  constexpr double largest = std::numeric_limits<double>::max();
  check_range(-largest, largest, value, word);
}

void check_finite(QELposition const& position, char const* word) {
  check_finite(position.from_origin().len_sq(), word);
}

void check_named(int value, enum_table const& names, char const* word) {
  if (!names.string(value)) sys_error(API_OUT_OF_RANGE, new text_error_info(API_OUT_OF_RANGE, word));
}

void check_savable(api_step save, char const* word) {
  outcome const saved = trap_errors([&] {
    text_writer const scratch;
    check_outcome(save());
  });
  if (saved.error_number() == MODEL_UNSAVABLE_VALUE)
    sys_error(API_OUT_OF_RANGE, new text_error_info(API_OUT_OF_RANGE, word));
  check_outcome(saved);
}

}  // namespace qel
