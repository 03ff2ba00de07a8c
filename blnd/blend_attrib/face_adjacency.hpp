// How two faces beside a blend meet.
#pragma once

#include <optional>

namespace qel {

class COEDGE;
class ENTITY;
class FACE;

// An edge that the two faces share, or the face itself when they are one; null when they do not touch along an edge.
ENTITY* adjacent(FACE* this_face, FACE* that_face);

// The tangent of half the angle between the normals of the edge's two faces, at the coedge's start: how far from the
// edge a round of unit radius touches them. Nothing where the normals are opposed.
std::optional<double> tangent_height(COEDGE const* coedge);

}  // namespace qel
