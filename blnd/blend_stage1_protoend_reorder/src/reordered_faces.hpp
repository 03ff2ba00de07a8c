// The faces of a reordered blend: each is a constant round of its own, rolled from one bare section to another.
#pragma once

#include <array>

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_SEG;
class COEDGE;
class FACE;
class segend;
class support_face;

// A face by its two springs; both are null when there is none.
struct reordered_piece {
  COEDGE* first = nullptr;   // On the faces of the sections' left intercepts. It runs towards the first section.
  COEDGE* second = nullptr;  // On those of the right ones.

  explicit operator bool() const { return first != nullptr; }
  FACE* face() const;
};

// Coedges of the faces on which a section rests; each stands for its boundary with the face beyond. They may be null.
using section_boundaries = std::array<COEDGE*, 2>;

// The signed radius of a face that is itself a round; 0 for any other.
double reorder_radius(FACE const* face);

// Places the ends of both sections on the faces of the first. May be null.
ffblend_geom_ptr build_one_reordered_geom(double radius, segend* first, segend* second);

// In a body of its own. The supports are left on the attribute, with a contact where a section is on a given boundary.
reordered_piece create_face(ATTRIB_FFBLEND* att, ffblend_geom* geom, segend const* first, segend const* second,
                            section_boundaries at_first = {}, section_boundaries at_second = {});

// Gives whichever of the two supports lies on the coedge's face a contact where the section meets `beyond`.
bool add_coedge_blend_int(support_face* left, segend const* section, COEDGE* coedge, FACE const* beyond);

// Stitches a coedge to one of a piece, whose curve is kept. Both are updated if they are replaced.
void stitch_to_piece(COEDGE*& joining, COEDGE*& staying);
// For a coedge that has been stitched to a spring: gives it that spring's parameter curve on its support.
void transfer_pcurve(COEDGE* receiving, COEDGE const* spring);
// The two together.
void stitch_to_spring(COEDGE* joining, COEDGE*& spring);

// Cuts a neighbour's face back to two points on its springs, and answers the coedge of the cut or null. `open_end` is
// the cross segment that goes, and `from` on the side where it starts.
COEDGE* cut_back(ATT_BL_SEG const* open_end, QELposition const& from, QELposition const& to);

}  // namespace qel
