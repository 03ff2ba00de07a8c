// Edits of the topology of cap sheets, and questions about it.
#pragma once

class EDGE;

// At the middle of the edge, as a set of `cvty` bits.
int cap_edge_convexity(EDGE* edge);
