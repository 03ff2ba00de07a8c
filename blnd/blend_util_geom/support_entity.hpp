// One entity of the body on which a blend rests, with the blend's spring on it and the contacts along that spring.
//
// Direction: on both supports the spring is stored running with the blend, and the contacts are listed by its rising
// parameter. `reversed` is set on the left support, whose spring the boundary loop of the blend face passes backwards;
// a parameter given with `negate` is one of such a coedge.
//
// Ownership: a support owns its spring, the rest of its chain of supports (so a chain is held and freed through its
// head) and every contact ever given to it. A contact that is refused, removed or trimmed away merely leaves the list:
// it stays valid for as long as the support does, so the segment attributes that point at it never dangle. Nobody else
// deletes a contact.
#pragma once

#include <memory>
#include <vector>

#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/point_curve_contact.hpp"
#include "kernel/base/box.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

class ATTRIB_BLEND;
class FACE;
class VERTEX;
struct v_bl_contacts;

class support_entity {
 public:
  support_entity(support_entity const&) = delete;
  support_entity& operator=(support_entity const&) = delete;
  virtual ~support_entity();

  ENTITY* entity;
  ATTRIB_BLEND* blend;
  std::unique_ptr<bl_point_curve> point_curve;  // The spring; its companion lies on the blend surface.
  std::unique_ptr<bl_pp_pcur> pp_pcur;          // The spring on the support's own surface; may be null.
  bool reversed = false;

  // The blend's other supports.
  support_entity* next() const { return next_.get(); }
  support_entity* prev() const { return prev_; }
  // The next one, else the previous.
  support_entity* neighbour() const { return next_ ? next() : prev_; }
  // The first of the whole chain that is not this one; null when it is alone.
  support_entity* first_other() const;
  // Replaces the rest of the chain, links it back, and answers it.
  support_entity* set_next(std::unique_ptr<support_entity> rest);
  // Copies of this support and those after it, without springs or contacts.
  std::unique_ptr<support_entity> copy_all() const;
  virtual std::unique_ptr<support_entity> copy() const = 0;

  // With `backward`, each gives the other end. Null for an empty list.
  blend_int* first_int(bool backward = false) const;
  blend_int* last_int(bool backward = false) const { return first_int(!backward); }
  // The list as it stands.
  std::vector<blend_int*> contacts() const;
  // The contact at t, if any, and the nearest ones below and above it.
  blend_int* lookup(double t, opt_ref<blend_int*> before = NULL_REF, opt_ref<blend_int*> after = NULL_REF) const;
  // The contact at t, or with `negate` at -t; made if there is none.
  blend_int* request_int(double t, bool negate = false);
  // Inserts in order and answers null; or answers the contact that is already at that parameter, and inserts nothing.
  blend_int* add_int(std::unique_ptr<blend_int> contact);
  // The same for a contact that this support already owns.
  blend_int* link_int(blend_int* contact);
  // Takes a contact without listing it, for a caller that will link it by hand or not at all.
  blend_int* adopt(std::unique_ptr<blend_int> contact);
  void remove_int(blend_int* contact);
  void set_first_int(blend_int* head) {
    head_ = head;
    recent_ = nullptr;
  }
  void clear_ints();
  // Requests a contact at t and removes all those after it, or all those before it.
  void trim_interferences(double t, bool after);
  // Makes the list start and end with contacts at the two ends of the spring's range.
  void canonicalise_interferences();

  // Finds the contacts of the spring with the boundary of the support.
  virtual void imprint() = 0;
  // The contact at t, made and listed if there is none.
  virtual blend_int* make_int(double t) = 0;
  virtual QELbox get_box() const = 0;
  // The parameters on the support of the spring's point at t.
  virtual bl_par_info param(QELposition const& position, double t) = 0;
  virtual bool establish_parameters() { return true; }
  // The face of the body on which the spring lies, or beside it.
  virtual FACE* lateral_face() const = 0;
  // A surface that cuts the support along the spring; owned by the support.
  virtual surface* aux_sf() { return nullptr; }
  virtual point_face_containment on_support(v_bl_contacts* slice, bool left) = 0;
  virtual bool check_cvxty(COEDGE*) { return true; }

  // Tell the Boolean that the sheet face meets the body along this spring, and nowhere else near this support.
  virtual void attach_global_ints(COEDGE* sheet_coedge, VERTEX* sheet_vertex, FACE* sheet_face) = 0;
  virtual void attach_non_ints(FACE* sheet_face) = 0;

  virtual void full_size(SizeAccumulator& total, bool count_self = true) const;

 protected:
  support_entity(ATTRIB_BLEND* att, ENTITY* supported) : entity(supported), blend(att) {}

 private:
  double param_tolerance() const;
  // One that is listed below t, if the last search has ended at such; a long list is mostly gone through in order.
  blend_int* recent_below(double t) const;

  blend_int* head_ = nullptr;
  mutable blend_int* recent_ = nullptr;
  std::vector<std::unique_ptr<blend_int>> contact_store_;
  std::unique_ptr<support_entity> next_;
  support_entity* prev_ = nullptr;
};

// The parameter step that moves about QELresabs along the curve, which may be null.
double param_res(curve const* cur);

// Whether the springs of this support and its neighbour both are so. False for null.
bool closed_blend(support_entity const* support);
bool periodic_blend(support_entity const* support);

}  // namespace qel
