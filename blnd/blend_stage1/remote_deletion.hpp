// Whether the closed springs of a blend on a closed edge take in parts of the body that lie away from that edge.
#pragma once

class ATTRIB_FFBLEND;
class EDGE;
class ffblend_geom;
class pcurve;

bool detect_remote_deletion(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom);
// The test of earlier versions, on the boxes of the pcurves.
bool edge_outside_spring_boxes(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom);

// Whether the closed pcurve winds round the edge, or spans a whole period of its surface.
bool edge_pc_contained_within_spring_pc(EDGE const* edge, pcurve const* spring);
