// Making the parameter curves of a face on a periodic spline surface follow one another without a jump.
#pragma once

namespace qel {

class FACE;

// Moves the parameter curves round the first loop by whole periods, so that they join. Raises TVX_INTERNAL_ERR for a
// coedge with a curve but no parameter curve.
void tvx_fix_periodic_pcurves(FACE* face);

}  // namespace qel
