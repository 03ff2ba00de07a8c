// Questions about blend surfaces and the edges that they meet.
#pragma once

class COEDGE;

// Whether a cap across the coedge, at parameter t of its EDGE, has the blend's convexity: 1 if so, -1 if not, and 0 for
// no coedge or for a smooth edge across which it has not.
int capping_univex(COEDGE* coedge, double t, bool convex);
