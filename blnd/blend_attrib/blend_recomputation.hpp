// New geometry for declared blend faces whose supports a local operation is about to change.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "blnd/blend_util_geom/blend_info.hpp"

namespace qel {

class BLEND_EDIT;
class FACE;

// One result for each face, made to fit the surfaces that the context announces. It is null for a face without a
// face-face blend, and for one on which another of the faces rests. The body does not change.
std::vector<std::unique_ptr<blend_info>> recompute_all_blends(std::span<FACE* const> faces, BLEND_EDIT* lop);

// A cross curve cannot be told from a position alone: the answer is always null.
std::unique_ptr<curve> find_cross_curve(QELposition const& position);

}  // namespace qel
