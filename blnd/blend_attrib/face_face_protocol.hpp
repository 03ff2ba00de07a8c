// Services of the geometry protocol of ATTRIB_FFBLEND.
#pragma once

class ENTITY;
class FACE;

// An edge that the two faces share, or the face itself when they are one; null when they do not touch along an edge.
ENTITY* adjacent(FACE* this_face, FACE* that_face);
