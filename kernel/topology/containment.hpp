// Where a point lies with respect to a face or a body, and what a loop is to its face.
//
// Everything is in the body's own coordinates. A face is what its present loops say; periodic faces need no seam, and
// spurs, seams and apex loops are all understood.
#pragma once

#include <vector>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/topology/box_tree.hpp"

namespace qel {

class BODY;
class FACE;
class LOOP;
class QELpar_pos;
class QELtransf;
class SHELL;
class torus;

enum point_face_containment {
  point_unknown_face = 0,
  point_inside_face = 1,
  point_boundary_face = 2,
  point_outside_face = 3
};

// Classifies the foot of the position on the face's surface; the boundary is as thick as its tolerance. `transf` takes
// the face into the position's space. The guess may lie whole periods away. Unknown for a face without a surface.
point_face_containment point_in_face(QELposition const& position, FACE const* face,
                                     opt_ref<QELtransf const> transf = NULL_REF,
                                     opt_ref<QELpar_pos const> guess = NULL_REF);

// Drops what `point_in_face` remembers of the face. It also lapses by itself when the face changes.
void remove_pif_cache(FACE const* face);

// The point of the bounded face that is nearest to the position.
QELposition find_cls_ptto_face(QELposition const& position, FACE const* face,
                               opt_ref<QELtransf const> transf = NULL_REF);

enum point_containment { point_inside = 0, point_boundary = 1, point_outside = 2, point_unknown = 3 };

// Inside means in the material: behind the faces, so that everything beyond a void's shell is inside that shell.
point_containment point_in_body(QELposition const& position, BODY const* body);

// The same for many points against one set of faces, which must not change meanwhile.
class solid_classifier {
 public:
  explicit solid_classifier(std::vector<FACE*> faces);
  point_containment classify(QELposition const& position) const;

 private:
  bool on_a_face(QELposition const& position) const;
  std::vector<FACE const*> walls_near(QELposition const& position) const;
  point_containment look_towards(QELposition const& position, QELposition const& target) const;

  std::vector<FACE*> faces_;
  QELbox box_;
  box_tree tree_;
};

// Whether a closed shell has its material outside. Costs a fraction of its volume, which answers where the rays don't.
bool faces_inwards(SHELL const* shell);

enum loop_type {
  loop_unknown = 0,
  loop_periphery = 1,
  loop_hole = 2,
  loop_u_separation = 3,  // runs round the surface in v, and so parts low u from high u
  loop_v_separation = 4,
  loop_uv_separation = 5,
  loop_apex = 6  // has no extent
};

loop_type get_loop_type(LOOP const* loop);

// Whether the face's loops all run the right way and enclose a finite region. Raises for a face that reaches the apex
// of its cone without a loop or a vertex there.
bool validate_face_loops(FACE const* face);

// Whether one of the two points where a self-intersecting torus meets its axis lies on the face's side of the loop.
point_face_containment vortex_in_torus_loop(LOOP const* loop, torus const& shape, bool positive_side);

}  // namespace qel
