// ATTRIB_BLINFO: the base of the markers that stage one leaves on the blend sheet, and that stage three clears away.
//
// No marker's fields are saved or copied with a body: it comes back blank.
#pragma once

#include <vector>

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/use_count.hpp"
#include "kernel/model/attrib.hpp"

namespace qel {

class ATTRIB_BLEND;
class BODY;
class FACE;
class VERTEX;
class ffblend_geom;

class ATTRIB_BLINFO : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_BLINFO, ATTRIB_SYS, "blinfo");

 public:
  explicit ATTRIB_BLINFO(ENTITY* owner = nullptr) : ATTRIB_SYS(owner) {}

  // A short text for what the marker records, if it has one.
  virtual char const* label() const { return nullptr; }

  // No marker is, since its copy would be blank; a bare ATTRIB_BLINFO has nothing to lose.
  bool is_deepcopyable() const override { return identity() == class_type.number; }
  bool pattern_compatible() const override { return true; }
};
QEL_ENTITY_NAMES(ATTRIB_BLINFO);

// The blend that a marker names. An index leads back from it, as a large sheet takes long to walk through.
class blend_naming {
 protected:
  explicit blend_naming(ATTRIB_BLEND* blend = nullptr);
  blend_naming(blend_naming const& other) : blend_naming(other.blend_) {}
  blend_naming(blend_naming&& other) noexcept;  // Needs no memory, as a roll-back moves.
  blend_naming& operator=(blend_naming const&) = delete;
  ~blend_naming() { name(nullptr); }

  ATTRIB_BLEND* named() const { return blend_; }
  void name(ATTRIB_BLEND* blend);
  static std::vector<blend_naming const*> all_that_name(ATTRIB_BLEND const* blend);

 private:
  ATTRIB_BLEND* blend_ = nullptr;
};

// On each face of the sheet: the blend that made it, or else the end of mixed convexity that it closes.
class ATTRIB_EXPBLEND : public ATTRIB_BLINFO, blend_naming {
  QEL_ENTITY_CLASS(ATTRIB_EXPBLEND, ATTRIB_BLINFO, "expblend");

 public:
  explicit ATTRIB_EXPBLEND(FACE* owner = nullptr, ATTRIB_BLEND* imp_blend = nullptr,
                           bl_ed_convexity convexity = bl_ed_undefined);
  ATTRIB_EXPBLEND(FACE* owner, VERTEX* end_vert, FACE* end_face, bl_ed_convexity convexity);
  ~ATTRIB_EXPBLEND() override;

  // Setting the blend clears the end, and the other way round.
  ATTRIB_BLEND* imp_blend() const { return named(); }
  bool mixed_cvxty_end() const { return mixed_cvxty_end_; }
  VERTEX* end_vert() const { return end_vert_; }
  FACE* end_face() const { return end_face_; }
  void set_imp_blend(ATTRIB_BLEND* blend);
  void set_end_vert(VERTEX* vertex);
  void set_end_face(FACE* face);

  bl_ed_convexity cvxty() const { return cvxty_; }
  void set_cvxty(bl_ed_convexity convexity) { set_field(cvxty_, convexity); }

  ffblend_geom* ffbl_geom() const { return geom_.get(); }
  void set_ffbl_geom(ffblend_geom* geom);

  // The faces before and after this one along the blend. `set_*_face` leaves one face, or none for null; `add_*` puts a
  // face first unless it is listed.
  std::vector<FACE*> const& prev_faces() const { return prev_faces_; }
  std::vector<FACE*> const& next_faces() const { return next_faces_; }
  bool is_prev_face(FACE const* face) const;
  bool is_next_face(FACE const* face) const;
  void set_prev_faces(std::vector<FACE*> faces);
  void set_next_faces(std::vector<FACE*> faces);
  void set_prev_face(FACE* face);
  void set_next_face(FACE* face);
  void add_prev_face(FACE* face) { add_face(prev_faces_, face); }
  void add_next_face(FACE* face) { add_face(next_faces_, face); }
  void remove_prev_face(FACE const* face) { remove_face(prev_faces_, face); }
  void remove_next_face(FACE const* face) { remove_face(next_faces_, face); }

  // The faces of a sheet that are marked as made for a blend, in the sheet's order.
  static std::vector<FACE*> faces_made_for(ATTRIB_BLEND const* blend, BODY const* sheet);

  void split_owner(ENTITY* piece) override;
  // Closes the gap between the neighbours.
  void lose() override;
  void debug_ent(FILE* file) const override;

 private:
  using face_list = std::vector<FACE*>;

  ATTRIB_EXPBLEND(ATTRIB_EXPBLEND const& source);
  ATTRIB_EXPBLEND(ATTRIB_EXPBLEND&& source);
  void add_face(face_list& faces, FACE* face);
  void remove_face(face_list& faces, FACE const* face);
  void bypass(face_list ATTRIB_EXPBLEND::*neighbours, face_list ATTRIB_EXPBLEND::*way_back);

  bl_ed_convexity cvxty_;
  bool mixed_cvxty_end_ = false;
  VERTEX* end_vert_ = nullptr;
  FACE* end_face_ = nullptr;
  use_handle<ffblend_geom> geom_;
  face_list prev_faces_;
  face_list next_faces_;
};
QEL_ENTITY_NAMES(ATTRIB_EXPBLEND);

inline ATTRIB_EXPBLEND* find_expblend_attrib(ENTITY const* entity) { return find<ATTRIB_EXPBLEND>(entity); }

}  // namespace qel
