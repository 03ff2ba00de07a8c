#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

edge_chain_curve smooth_edges_to_curve(ENTITY_LIST const&) { not_built_yet("smooth_edges_to_curve"); }

}  // namespace qel
