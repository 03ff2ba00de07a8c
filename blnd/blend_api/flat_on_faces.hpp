// Cutting a flat on faces of a solid.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class FACE;

// The plane lies at `offset` along the normal from the point. Failures are answered.
outcome make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal, FACE* const* faces,
                           int nface);

}  // namespace qel
