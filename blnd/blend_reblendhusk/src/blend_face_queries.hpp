// Questions about the faces of a body that have been declared to be rounds.
//
// Such a face carries an ATTRIB_CONST_ROUND, which names two supports, or an ATTRIB_CO_RO_FBLEND, which names one. Its
// defining plane cuts it across the middle, with the normal running along the blend from start to end. Springs are the
// coedges along which it meets its supports. Cross coedges lead to the next face of its chain.
#pragma once

#include <optional>
#include <span>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class ATTRIB_FBLEND;
class ATTRIB_FFBLEND;
class COEDGE;
class EDGE;
class QELposition;
class plane;

// The first face-face blend on the face, or else the first blend on one support; null for neither.
ATTRIB_BLEND* get_blend_attrib(ENTITY const* face);
inline bool is_bl_face(ENTITY const* face) { return get_blend_attrib(face) != nullptr; }
// Whether it is a round on one support.
bool is_fblend(FACE const* face);

// Adds the declared rounds of the entity's faces, or of the listed faces, and gives the length of the list.
int get_explicit_blend_faces(BODY const* body, ENTITY_LIST& atts);
int get_explicit_blend_faces(ENTITY_LIST const& faces, ENTITY_LIST& atts);

// The radius of a declared round; 0 for anything else.
double bl_att_radius(ATTRIB_BLEND const* att);
void set_bl_att_radius(ATTRIB_BLEND* att, double radius);
bool blend_radii_similar(ATTRIB_BLEND const* a, ATTRIB_BLEND const* b, double tol);
bool is_convex_blend(ATTRIB_BLEND* att);
// Undefined for an attribute that has none.
plane get_def_plane(ATTRIB_BLEND* att);
bool rests_on(ATTRIB_BLEND const* att, ENTITY const* face);

// Whether the coedge's face meets a support of the blend there: by default, of its own. `left` then tells which.
bool is_spring_coedge(COEDGE const* coedge, ATTRIB_BLEND* att = nullptr, opt_ref<bool> left = NULL_REF);
// Whether the listed faces on both sides belong to one sequence.
bool is_cross_coedge(COEDGE const* coedge, ENTITY_LIST const& faces, std::span<int const> sequences);

// Whether the edge's faces run smoothly into each other, as healing sees it. A seam is smooth.
bool is_smooth_edge(EDGE const* edge, double tol);
// The same; along a seam the normals of the two sides are compared first.
bool is_edge_tangential(COEDGE const* coedge, double tol);

// ---- The two ends. Within re-blending one is open where the chain stops, and closed where the next face goes on.

struct open_ends {
  bool at_start = false;
  bool at_end = false;
  bool at(bool start) const { return start ? at_start : at_end; }
  bool operator==(open_ends const&) const = default;
};

open_ends get_seoc(ATTRIB_BLEND const* att);
void reset_seoc(ATTRIB_BLEND* att, open_ends wanted);
// Behind the defining plane; a point on it is at the end.
bool is_at_start(QELposition const& position, ATTRIB_BLEND* att);
bool is_closed(QELposition const& position, ATTRIB_BLEND* att);

// ---- Which of two neighbouring rounds came first. The later one rests on it.

enum prec_rel {
  unknown_precedence = 0,
  this_precedes_adj = 1,
  adj_precedes_this = 2,
  neither_precedes = 3,  // each rests on the other
  equal_precedence = 4
};

// Which of two rounds precedes, told by what rests on what. Nothing when one of the faces is no round.
std::optional<prec_rel> find_precedence(FACE const* face, FACE const* adjacent);
// The larger comes first and, of two alike, the convex one.
prec_rel compute_precedence(ATTRIB_BLEND* own, ATTRIB_BLEND* adjacent, double tol);

// Loses the face's entry in the list of attributes, and takes it off both lists.
void remove_blend_attribute(FACE const* face, ENTITY_LIST& faces, ENTITY_LIST& atts);

}  // namespace qel
