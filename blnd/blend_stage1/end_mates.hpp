// End mates: where a blend meets another, the section that closes it is taken from that neighbour, so that their sheet
// faces meet exactly. A coedge stands for the end of its edge at which it starts. Null means that there is no mate.
#pragma once

#include <memory>

#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ENTITY_LIST;

// With `ignore_bi_blend`, a bi-blend or roll-on vertex that is unmade or suspended is looked through.
std::unique_ptr<segend> find_edge_mate(COEDGE* coedge, ENTITY_LIST const& atts, bool ignore_bi_blend);

// The section at which a vertex blend meets the blend of one of its edges.
std::unique_ptr<segend> find_vertex_mate(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge);

// Follows the blended edges past a vertex for a mate that matches `this_seg` (any, if that is null), and retires the
// blends passed on the way. The first two are an edge and one of its vertices; that vertex's own bi-blend is retired
// only when the edge comes first. The mate's sides are exchanged once more if `ok_if_e_rev` equals "the vertex is the
// edge's start".
std::unique_ptr<segend> look_ahead_for_mate(ENTITY* first, ENTITY* second, segend const* this_seg, ffsegment* segment,
                                            ATTRIB_FFBLEND* att, opt_ref<bool const> ok_if_e_rev = NULL_REF);

// Whether the position lies on the curve of one of the edges; optionally between its ends, and not at them.
bool is_within_edges(QELposition const& position, ENTITY_LIST const& edges, bool within_bounds, bool exclude_ends);

}  // namespace qel
