// Blends that run on smoothly into one another at a vertex.
#pragma once

class VERTEX;

// Whether every edge is smooth where it meets the vertex.
bool vertex_smooth(VERTEX* vertex);
