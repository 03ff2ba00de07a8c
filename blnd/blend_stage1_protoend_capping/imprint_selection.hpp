// Extra imprints: where a capping curve crosses those edges of some sheet that lie on the face being capped.
//
// The edges are copied into a scratch body and closed into faces there, so that the curve can be clipped to them.
#pragma once

#include "kernel/boolean/face_face_int.hpp"

namespace qel {

class cap_open_faces;

// The face on which the coedge lies; null when that is not recorded, and for null.
FACE* get_clone_face(COEDGE const* coedge);
// Whether the coedge lies on that face, or along an edge of it.
bool coedge_sits_on_face(COEDGE const* coedge, FACE const* face);

// Whether the record lies at the copy of a vertex whose contact has a shadow capping coedge.
bool is_winged_intercept(edge_face_int const* record);

// Chooses the coedges that bound what a sheet covers of the face.
class extra_imprint_selector {
 public:
  explicit extra_imprint_selector(FACE* face) : face_(face) {}
  virtual ~extra_imprint_selector() = default;

  virtual bool select(COEDGE const* coedge) const;
  // Of two records at one point, the one to keep. False leaves the choice to the caller.
  virtual bool resolve_coincidence(edge_face_int* a, edge_face_int* b, edge_face_int*& keep) const;

 private:
  FACE* face_;
};

// For the blend sheet: passes over the springs of other blend sequences.
class tool_imprint_selector : public extra_imprint_selector {
 public:
  tool_imprint_selector(FACE* face, cap_open_faces const* open_faces)
      : extra_imprint_selector(face), open_faces_(open_faces) {}

  bool select(COEDGE const* coedge) const override;
  bool resolve_coincidence(edge_face_int* a, edge_face_int* b, edge_face_int*& keep) const override;

 private:
  cap_open_faces const* open_faces_;
};

// The ends of a copied chain of coedges, null when it is closed: it runs from `last` to `first`.
struct copied_chain {
  COEDGE* first = nullptr;
  COEDGE* last = nullptr;
};

// Copies the coedge into the body of `work`, with the selected coedges that continue it in the directions asked for.
copied_chain explore_coedge(COEDGE* coedge, FACE* face, FACE* work, bool forward, bool backward,
                            extra_imprint_selector const& selector);

// A header for each region that `body` (which may be null) marks out on `face`; the curve is where that meets `other`.
// "In" is to the left of the selected coedges, or with `invert` to their right.
std::unique_ptr<ff_header> cap_compute_extra_imprints(FACE* face, BODY* body, FACE* other, surf_surf_int* line,
                                                      bool invert, QELbox const& box, QELposition const& position,
                                                      double tolerance, extra_imprint_selector* selector = nullptr);

}  // namespace qel
