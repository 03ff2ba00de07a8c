// The surface on which two equal blends meet at a corner, where it has a closed form: the medial curve of two coplanar
// lines or circles, swept along the normal of their plane. Its normal points along the first curve. Null otherwise.
#pragma once

#include <memory>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class curve;
class surface;

// `this_coedge` ends where `other_coedge` starts.
std::unique_ptr<surface> find_bl_mitre_surface(COEDGE* this_coedge, COEDGE* other_coedge);

std::unique_ptr<surface> find_mitre_surface(curve const& this_cur, curve const& other_cur, QELposition const& pos,
                                            QELunit_vector const& common_norm, QELparameter this_param,
                                            QELparameter other_param, double section_size);

}  // namespace qel
