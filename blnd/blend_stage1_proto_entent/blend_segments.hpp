// The boundaries of an entity-entity blend's faces, laid out before any face is made.
//
// A region is one face to be; its chains are closed rings of pieces, in the order of the face's loops. A piece runs
// from one contact to the next: along a spring, along a side where the blend has left its support, across the blend, or
// across an end that is to be capped. An open end has no contact.
//
// Ownership: an attribute owns its regions, a region its chains, and a chain its pieces.
#pragma once

#include <memory>
#include <vector>

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATT_BL_ENT;
class COEDGE;
class FACE;
class bl_point_curve;
class bl_seg_chain;
class bl_segment;
class blend_int;
class support_entity;

class blend_seg {
 public:
  blend_seg(blend_seg const&) = delete;
  blend_seg& operator=(blend_seg const&) = delete;
  virtual ~blend_seg() { set_partner(nullptr); }

  blend_int* start;
  blend_int* end;
  support_entity* const support;  // Null across the blend.
  bl_seg_chain* chain = nullptr;

  virtual std::unique_ptr<blend_seg> copy() const = 0;
  virtual bool cross() const { return false; }
  virtual bool cap() const { return false; }
  bool spring() const { return support && !cap(); }
  bool sidecap() const { return support && cap(); }

  blend_seg* next() const;
  blend_seg* prev() const;
  bl_segment* segment() const;
  // The piece of the same edge on the other side, in this region or the next.
  blend_seg* partner() const { return partner_; }
  void set_partner(blend_seg* other);

  // Whether the contact lies on the piece, ends included.
  bool contains(blend_int const* contact) const;
  // Whether the piece has no extent.
  bool point() const;
  // Divides the piece at a contact, and answers the piece that starts there.
  blend_seg* split(blend_int* contact);

 protected:
  blend_seg(support_entity* on, blend_int* from, blend_int* to) : start(from), end(to), support(on) {}

 private:
  blend_seg* partner_ = nullptr;
};

class spring_seg final : public blend_seg {
 public:
  spring_seg(support_entity* on, blend_int* from, blend_int* to) : blend_seg(on, from, to) {}
  std::unique_ptr<blend_seg> copy() const override { return std::make_unique<spring_seg>(support, start, end); }
};

class sidecap_seg final : public blend_seg {
 public:
  sidecap_seg(support_entity* on, blend_int* from, blend_int* to) : blend_seg(on, from, to) {}
  std::unique_ptr<blend_seg> copy() const override { return std::make_unique<sidecap_seg>(support, start, end); }
  bool cap() const override { return true; }
};

class endcap_seg final : public blend_seg {
 public:
  endcap_seg(blend_int* from, blend_int* to) : blend_seg(nullptr, from, to) {}
  std::unique_ptr<blend_seg> copy() const override { return std::make_unique<endcap_seg>(start, end); }
  bool cap() const override { return true; }
};

class cross_seg final : public blend_seg {
 public:
  cross_seg(blend_int* from, blend_int* to) : blend_seg(nullptr, from, to) {}
  std::unique_ptr<blend_seg> copy() const override { return std::make_unique<cross_seg>(start, end); }
  bool cross() const override { return true; }

  // The cross curve from the start contact to the end one.
  std::unique_ptr<bl_point_curve> cross_point_curve(ATT_BL_ENT const* att) const;
  // The coedge of another blend's sheet face that runs the other way between the same places; null when there is none.
  COEDGE* find_mate(ATT_BL_ENT const* att) const;
};

class bl_seg_chain {
 public:
  using ring = std::vector<std::unique_ptr<blend_seg>>;

  bl_seg_chain(bl_segment* region, ring pieces);

  bl_segment* const region;

  std::vector<blend_seg*> pieces() const;
  blend_seg* first() const { return ring_.front().get(); }
  int size() const { return static_cast<int>(ring_.size()); }
  bool holds(blend_seg const* piece) const { return index_of(piece) < size(); }
  blend_seg* step(blend_seg const* from, int by) const;
  blend_seg* insert_after(blend_seg const* place, std::unique_ptr<blend_seg> piece);
  void discard(blend_seg const* piece);
  // Gives the pieces up, beginning with this one.
  ring release_from(blend_seg const* piece);
  void take(ring pieces);

 private:
  int index_of(blend_seg const* piece) const;

  ring ring_;
};

class bl_segment {
 public:
  explicit bl_segment(ATT_BL_ENT* owner) : att(owner) {}
  ~bl_segment();

  ATT_BL_ENT* const att;
  std::vector<std::unique_ptr<bl_seg_chain>> chains;

  // The pieces of all chains, in order.
  std::vector<blend_seg*> pieces() const;
  // Runs of capping pieces between contacts that do not touch the body become one.
  void tidy();
  // The pieces that end and start at the contact, or twice the one that runs through it.
  void find_segs(blend_int const* contact, blend_seg*& before, blend_seg*& after) const;

  // Cuts the region across. The new pieces run from the end of `from` to the start of `to`, and back; they are
  // partners, and the second is answered. Two places in one ring divide it, and what lies beyond becomes a region of
  // its own; two rings become one.
  blend_seg* split(blend_seg* from, blend_seg* to, bool as_cross);
  // The same between contacts; null when one of them is not on the region.
  blend_seg* split(blend_int* from, blend_int* to, bool as_cross);

  // The spring on the other support with which an end cap from this side cap closes the ring, for a walk along the loop
  // or against it; null when none does.
  blend_seg* find_endcap(blend_seg const* side, bool forward) const;

  // Makes the sheet face. Raises TVX_INCONS_SEGMS when the region has no extent.
  void make_topology();
};

}  // namespace qel
