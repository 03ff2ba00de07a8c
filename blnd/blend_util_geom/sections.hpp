// The pieces into which stage one cuts a blend, and the cross sections between them.
//
// Ownership: a field that is a `unique_ptr` or a handle is owned; a plain pointer never is. Intercepts and sides are
// plain values. A section owns the sections after it, so a chain is held, spliced and freed through its head: to take
// one section out of a chain, move its `next` away first. The segments of an edge blend, which may form a ring, all
// belong to one `ffsegment_chain`, and their links may be rewired freely.
#pragma once

#include <cstdio>
#include <memory>
#include <vector>

#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/deletion.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ATTRIB_VBLEND;
class ATT_BL_SEG;
class COEDGE;
class EDGE;
class ENTITY;
class FACE;
class VERTEX;
class face_face_int;
class ffsegment;

// Where a point lies on the body. The entity is a FACE for the two face relations, a COEDGE for the other three.
enum si_rel { si_unknown, si_in_face, si_on_edge, si_at_vertex, si_along_edge, si_out_face };

// One end of a cross section: the point where it meets the body.
class intercept {
 public:
  intercept() = default;
  intercept(QELposition const& point, FACE* face, QELunit_vector const& direction, opt_ref<QELpar_pos const> uv,
            bool in_face, double tol = QELresabs);
  // `t` is a parameter of the EDGE. The face parameters are those of `coedge` even with `use_partner`.
  intercept(COEDGE* coedge, QELposition const& point, QELparameter t, QELunit_vector const& direction, bool use_partner,
            double tol = QELresabs);
  // An intercept on the coedge at which the crossing curve enters the face, or the one at which it leaves.
  intercept(face_face_int const* crossing, bool entering, bool use_partner, double tol = QELresabs);

  qel::si_rel si_rel = si_unknown;
  ENTITY* si_ent = nullptr;
  double edge_par = 0.0;  // Of the EDGE, whatever the sense of the coedge.
  QELpar_pos face_pars;
  QELposition pos;
  QELunit_vector dir;
  COEDGE* sheet_coed = nullptr;  // Starts at the sheet vertex made here.
  double tolerance = QELresabs;
  bool face_pars_set = false;
  bool edge_par_set = false;
  // Set by a face contact whose spring meets the boundary without leaving the face; the coedge is then the face's own.
  // When it is clear, mitring takes the coedge to lie beyond the boundary and looks at its partner.
  bool stays_in_face = false;

  // The entity, or null when it is not of that kind.
  COEDGE* coedge() const;
  FACE* face() const;
  // The position of the sheet vertex if there is one, else `pos`.
  QELposition sheet_pos() const;

  // Takes the relation, the entity and the parameters; keeps position, direction, sheet coedge and tolerance.
  void copy_blank_info(intercept const& other);
  // Whether the point is on a tolerant edge or at a tolerant vertex.
  bool tolerant() const;
  double intercept_tol() const;
  // Whether the two lie on partner coedges; `before` then tells whether `other` comes no later going from the vertex.
  bool adjacent(intercept const& other, VERTEX const* vertex = nullptr, opt_ref<bool> before = NULL_REF) const;
  bool coincident(intercept const& other) const;

  void debug(FILE* file) const;
};

// The cross section at one end of a segment. `at_start` says that it is its segment's start section.
class segend {
 public:
  segend();
  // Copies the cross curve, which may be null.
  segend(QELparameter spine_parameter, QELposition const& spine_position, QELposition const& ref_position,
         QELunit_vector const& spine_direction, intercept const& left, intercept const& right, curve const* cross,
         EDGE* edge, VERTEX* vertex);
  ~segend();
  // A deep copy of this section alone, without those after it.
  std::unique_ptr<segend> copy() const;

  std::unique_ptr<segend> next;
  COEDGE* cross_sh_coed = nullptr;  // Runs from left to right at a start section, from right to left at an end one.
  intercept left_intercept;
  intercept right_intercept;
  double spine_par = 0.0;
  QELposition spine_pos;
  QELposition ref_pos;
  QELunit_vector spine_dir;
  std::unique_ptr<curve> cross_curve;
  std::unique_ptr<pcurve> cross_pcurve;      // On the edge blend's surface.
  std::unique_ptr<pcurve> vbl_cross_pcurve;  // On the vertex blend's.
  ffblend_geom_ptr cross_ffbl_geom;          // Of the edge blend across the cross edge.
  std::unique_ptr<curve> spring_curve;
  std::unique_ptr<pcurve> spring_pcurve;
  std::unique_ptr<pcurve> vbl_spring_pcurve;
  std::unique_ptr<surface> spring_aux_surf;
  VERTEX* blend_vertex = nullptr;
  EDGE* blend_edge = nullptr;
  bool spine_set = false;  // The four spine and reference fields are valid.
  bool rem_cross_cur = false;

  intercept& side_intercept(blend_side side) { return side == left_side ? left_intercept : right_intercept; }
  intercept const& side_intercept(blend_side side) const {
    return side == left_side ? left_intercept : right_intercept;
  }

  bool is_external() const { return cross_sh_coed || cross_curve; }
  // Shrunk to one sheet vertex, at a vertex of the body.
  bool pointy_end() const;
  bool tolerant() const { return left_intercept.tolerant() || right_intercept.tolerant(); }

  QELparameter spine_param() const { return spine_set ? spine_par : 0.0; }
  QELposition spine_point() const { return spine_set ? spine_pos : QELposition(); }
  QELposition ref_point() const { return spine_set ? ref_pos : QELposition(); }
  QELunit_vector spine_direction() const { return spine_set ? spine_dir : QELunit_vector(0.0, 0.0, 1.0); }

  // The position is the sheet's where it exists, and else the intercept's.
  QELposition side_pos(blend_side side, blend_end end) const;
  QELposition left_pos(bool at_start) const { return side_pos(left_side, end_from_flag(at_start)); }
  QELposition right_pos(bool at_start) const { return side_pos(right_side, end_from_flag(at_start)); }

  // Projects an intercept onto the surface; false when there is nothing to project.
  bool set_incpt(surface const& sf, intercept& icpt, QELposition const& target) const;
  bool set_left_incpt(bool at_start, surface const& sf) { return set_incpt(sf, left_intercept, left_pos(at_start)); }
  bool set_right_incpt(bool at_start, surface const& sf) { return set_incpt(sf, right_intercept, right_pos(at_start)); }

  // Set the spine if it is not set yet, and answer whether it now is.
  bool update_spine_info(ATT_BL_SEG const* cross_segment, bool at_start);
  bool update_spine_info(bool convex, bool at_start, ffsegment* segment);

  void full_size(SizeAccumulator& total, bool count_self = true) const;
  void debug(FILE* file) const;
};

// The places, in order, where one spring of a segment crosses edges of its support.
class segside {
 public:
  segside() = default;
  explicit segside(std::vector<intercept> crossings) : intercepts(std::move(crossings)) {}

  std::vector<intercept> intercepts;
  bool cur_null = true;  // Which of the alternating stretches between the intercepts carry a curve.

  int count() const { return static_cast<int>(intercepts.size()); }
  void debug(FILE* file) const;
};

// One piece of a face-face blend.
class ffsegment {
 public:
  // Does not link `previous` forward. Tells the sections the blended edge and its vertices.
  ffsegment(ffsegment* previous, ATTRIB_FFBLEND* att, FACE* left, FACE* right, ffblend_geom_ptr geom,
            std::unique_ptr<segend> start_section, std::unique_ptr<segend> end_section);

  ffsegment* next = nullptr;
  ffsegment* prev;
  ATTRIB_FFBLEND* ffbl_attrib;
  FACE* left_face;
  FACE* right_face;
  ffblend_geom_ptr ffbl_geom;
  COEDGE* left_coed = nullptr;  // The sheet coedges on the springs, once made.
  COEDGE* right_coed = nullptr;
  std::unique_ptr<segend> start;
  std::unique_ptr<segend> end;
  std::unique_ptr<segside> left_segside;
  std::unique_ptr<segside> right_segside;
  FACE* sheet_face = nullptr;

  std::unique_ptr<segend>& section(blend_end which_end) { return which_end == at_start ? start : end; }
  FACE* face(bool left) const { return left ? left_face : right_face; }
  void debug(FILE* file) const;
};

// Keeps segments alive, linked or not, until it goes itself: to drop one, just unlink it.
class ffsegment_chain {
 public:
  ffsegment* first = nullptr;

  ffsegment_chain() = default;
  ffsegment_chain(ffsegment_chain&& other) noexcept { *this = std::move(other); }
  ffsegment_chain& operator=(ffsegment_chain&& other) noexcept {
    first = std::exchange(other.first, nullptr);
    store_ = std::move(other.store_);
    proto_bodies_ = std::move(other.proto_bodies_);
    return *this;
  }

  explicit operator bool() const { return first != nullptr; }
  // The segments from `first` to the end, or once round.
  std::vector<ffsegment*> segments() const;
  ffsegment* last() const;

  // Takes the segment and links it after the last one.
  ffsegment* append(std::unique_ptr<ffsegment> segment);
  // These take segments without linking them, and answer the first.
  ffsegment* adopt(std::unique_ptr<ffsegment> segment);
  ffsegment* adopt(ffsegment_chain other);
  // What has not gone over to the sheet when the chain goes is lost.
  void keep(owned_body proto_faces) { proto_bodies_.push_back(std::move(proto_faces)); }

 private:
  std::vector<std::unique_ptr<ffsegment>> store_;
  std::vector<owned_body> proto_bodies_;
};

void debug_ffseg_chain(ffsegment const* first, FILE* file);

// The piece of a vertex blend, bounded by a chain of sections.
class vsegment {
 public:
  vsegment(ATTRIB_VBLEND* att, vblend_geom_ptr geom, std::unique_ptr<segend> chain)
      : vbl_attrib(att), vbl_geom(std::move(geom)), sections(std::move(chain)) {}

  ATTRIB_VBLEND* vbl_attrib;
  vblend_geom_ptr vbl_geom;
  std::unique_ptr<segend> sections;
  FACE* sheet_face = nullptr;

  void debug(FILE* file) const;
};

}  // namespace qel
