// Euler operations, and the removal of faces and loops. They work on unfinished bodies: curves, surfaces and parameter
// curves may all be null, and nothing is validated.
//
// A new edge always leaves from the END of the coedge given, and runs forward on its curve. The coedge returned follows
// the given one and takes `pcurve`; its partner takes `partner_pcurve`, which must already run the other way. The edge
// keeps the very `CURVE` it was given: its vertices bound it, so there is no trimming to ask for.
#pragma once

namespace qel {

class APOINT;
class BODY;
class COEDGE;
class CURVE;
class EDGE;
class ENTITY_LIST;
class FACE;
class LOOP;
class LUMP;
class PCURVE;
class QELposition;
class SHELL;
class SURFACE;
class VERTEX;

// Puts first in the body a lump of one shell, one face without surface and one loop, whose only coedge stands for a
// point. The first edge added there takes that coedge over, so it is also what `adev` or `aded` then returns.
LUMP* minlump(QELposition const& position, BODY* body);

// Adds a spur from the end of `from` to a new vertex. The face stays as it is: `surface` is not used.
COEDGE* adev(COEDGE* from, APOINT* point, CURVE* geometry, SURFACE* surface = nullptr, PCURVE* pcurve = nullptr,
             PCURVE* partner_pcurve = nullptr);

// Adds an edge from the end of `from` to the start of `to`.
// - In one loop, the ring (from, new, to) becomes a new forward face on `surface`; the partner's ring keeps the
//   old one.
// - Otherwise the loops become one. If the faces differ `to`'s is lost, with its shell and lump if these differ too.
// With no curve and both ends in one place no edge is made: the vertices are fused, the start of `to` surviving, `to`
// follows `from` with the same effect on loops and faces, and `from` is returned.
COEDGE* aded(COEDGE* from, COEDGE* to, CURVE* geometry = nullptr, SURFACE* surface = nullptr, PCURVE* pcurve = nullptr,
             PCURVE* partner_pcurve = nullptr);

// Removes the coedge's edge and the coedge's own face, whose other coedges pass to the face across the edge.
void kefl(COEDGE* coedge);

// Removes an edge whose two coedges lie in one face: a seam (its loop falls in two), a spur or a lone edge.
void ke(EDGE* edge);

// Takes a face out of its shell and deletes it. With `remove_empty_owners`, an emptied shell and lump go too.
void kf(FACE* face, bool remove_empty_owners = false);

// Unlink an entity from its owner and leave it intact; it need not be in the owner's list. With `remove_empty_owners`
// an owner left with nothing is lost, and so on up to the lump.
void extract_face(FACE* face, bool remove_empty_owners = false);
// The same for many at a time, which costs far less than one by one.
void extract_faces(ENTITY_LIST const& faces);
void extract_loop(LOOP* loop, bool remove_empty_owners = false);

// Unlink and lose one emptied entity, and nothing below it. A lump goes with its last shell.
void remove_loop(LOOP* loop);
void remove_face(FACE* face);
void remove_shell(SHELL* shell);
void remove_lump(LUMP* lump);

// Lose an entity with its coedges, closing their partner rings, and with the edges and vertices that only it used. If
// it is still in its owner's list it is taken out.
void delete_loop(LOOP* loop);
void delete_face(FACE* face);

// Put an unlinked entity first in an owner's list.
void add_loop(FACE* face, LOOP* loop);
void add_face(SHELL* shell, FACE* face);
void add_lump(BODY* body, LUMP* lump);

// Makes every edge at `going` end at `kept` instead, merges their attributes and loses `going`.
void fuse_vertices(VERTEX* kept, VERTEX* going);

// Turns the face over: its sense, its loops and their parameter curves.
void reverse_face(FACE* face);
void reverse_body(BODY* body);

}  // namespace qel
