// The end of a mitre on a side where both blends rest on one face: where their springs cross.
#pragma once

namespace qel {

class QELposition;
class surface;
struct mitre_flank;

// With `within_springs` a crossing on both coedges is preferred. It may lie on the next coedge of a spring, which then
// replaces the flank's own. This blend's spring must reach the mitre surface, if there is one.
bool find_same_face_pos(mitre_flank& this_flank, mitre_flank& other_flank, QELposition const& vertex_pos,
                        bool within_springs, surface const* mitre_surface, QELposition& result_pos);

// The crossing of the two coedges' curves nearest the vertex: anywhere, or within the box of this blend's spring edge.
bool find_nearest_spring_crossing(mitre_flank& this_flank, mitre_flank& other_flank, QELposition const& vertex_pos,
                                  bool on_edge, surface const* mitre_surface, QELposition& result_pos);

}  // namespace qel
