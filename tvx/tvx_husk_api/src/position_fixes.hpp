// Radii that are fixed at positions on a chain of edges, and what the chain makes of them.
#pragma once

#include <span>
#include <vector>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class VERTEX;
class curve;

struct radius_fix {
  QELposition position;
  double radius;
};
using radius_fixes = std::vector<radius_fix>;

// The first at the vertex; raises BL_INTERNAL_ERR if there is none.
std::size_t find_fix_index(VERTEX const* vertex, std::span<radius_fix const> fixes);
// Whether each lies at a vertex of the edges.
bool check_fixes_at_vertices(std::span<radius_fix const> fixes, ENTITY_LIST const& edges);

// Whether the blends of two neighbours run on into each other.
bool is_blend_edge_join_smooth(EDGE* first, EDGE* second);
// Whether the two other edges of three at a vertex continue each other.
bool is_smooth_3edge_vtx(VERTEX const* vertex, EDGE const* edge);

// The parameter where an edge of the chain ends. The last one round a closed curve ends at its seam.
double end_param_of(edge_chain_curve const& chain, std::size_t index);
// Lists the edges along which the radius stays the same. Tells whether the whole chain is smooth.
bool build_constR_edge_list(edge_chain_curve const& chain, radius_samples const& radii, ENTITY_LIST& constant);

// Fixes the free vertices of a chain, if there are several: in proportion to the length along it, and within what
// curved edges have room for. Answers whether it did. `fixes` are at vertices. `capped` gets the ends of the edges that
// were too narrow for either.
bool generate_midnode_fixes(ENTITY_LIST const& edges, QELposition const& start, QELposition const& end,
                            bool from_supports, radius_fixes& fixes, radius_fixes* capped = nullptr);

// Through a fix at every vertex, with slope zero at each. Only straight edges at the two ends may have another. The
// parameters, one for each fix, are those of the chain's curve, or else the length along the chain.
bs2_curve_ptr rfunc_with_zero_slopes(ENTITY_LIST const& edges, curve const& along, QELposition const& start,
                                     std::span<radius_fix const> fixes, radius_end_slopes const& slopes, bool by_curve,
                                     std::vector<double>& params);

}  // namespace qel
