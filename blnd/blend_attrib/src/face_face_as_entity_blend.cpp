// The operations by which a face-face blend hands over to a variable-radius one.
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

std::vector<QELposition> ATTRIB_FFBLEND::sample_spine(int, std::span<double const>, opt_ref<QELunit_vector>,
                                                      opt_ref<QELunit_vector>) {
  not_built_yet("sample_spine");
}

}  // namespace qel
