// A contact: a place where the spring on one support meets the topology of the body.
//
// "Before" and "after" are by rising parameter of the support's spring, and `backward` walks against it. A contact has
// two sides (contact_side.hpp), each with its own coedge, convexity and options.
//
// Ownership: contacts belong to their support (support_entity.hpp), and transition options to their contact.
#pragma once

#include <forward_list>
#include <memory>
#include <vector>

#include "blnd/blend_util_geom/blend_transition.hpp"
#include "blnd/blend_util_geom/contact_side.hpp"
#include "blnd/blend_util_geom/transition_options.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_fields.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

class COEDGE;
class SizeAccumulator;
class bl_point_curve;
class blend_edge;
class blend_seq;
class intercept;
class support_entity;
class surface;

// Where the spring lies against its support. Not numbered as the kernel's containment is.
enum bl_containment { bl_cont_out = 0, bl_cont_on = 1, bl_cont_in = 2, bl_cont_unknown = 3 };

constexpr bool in_or_on(bl_containment containment) { return containment == bl_cont_in || containment == bl_cont_on; }

// Where along a coedge of the sheet a contact lies.
enum bl_coedge_place { bl_at_coedge_end = -1, bl_within_coedge = 0, bl_at_coedge_start = 1 };

class blend_int_marker {
 public:
  enum type {
    unmarked = 0,
    marked = 1,
    above_gap = 2  // where the next blend of the chain takes over, though a hole has taken the edge between their faces
  };

  blend_int_marker(type kind = unmarked) : type_(kind) {}
  type get_type() const { return type_; }
  bool operator==(blend_int_marker const&) const = default;

 private:
  type type_;
};

// How the end of a section is to be described.
struct intercept_choice {
  bool use_partner = false;  // by the face beyond the coedge
  bool capping = false;      // for a cap
  bool use_shadow = false;   // A cap may then be at the shadow coedge.
};

class blend_int {
 public:
  // A large sheet has as many contacts as entities, so they live with these.
  static void* operator new(std::size_t size) { return ENTITY::operator new(size); }
  static void operator delete(void* memory, std::size_t size) { ENTITY::operator delete(memory, size); }

  blend_int& operator=(blend_int const&) = delete;
  virtual ~blend_int();
  // A copy that has options of its own, and is in no list.
  virtual std::unique_ptr<blend_int> copy() const = 0;

  support_entity* support() const { return support_; }

  // The plain links, null at the ends of the list.
  blend_int* next() const { return next_; }
  blend_int* prev() const { return prev_; }
  // Each also sets the link back from the other contact.
  void set_next(blend_int* other, bool backward = false);
  void set_prev(blend_int* other, bool backward = false) { set_next(other, !backward); }
  // On a periodic blend these go on round, counting the seam's two contacts as one.
  blend_int* next_int(bool backward = false) const;
  blend_int* prev_int(bool backward = false) const { return next_int(!backward); }
  bool precedes(blend_int const* other, bool backward) const;
  // Whether a walk from `from` passes this contact before it comes to `to`.
  bool between(blend_int const* from, blend_int const* to, bool backward) const;
  // The same contact, or the first and last of a closed spring.
  bool operator==(blend_int const& other) const;

  virtual double param() const = 0;
  // Does not sort the list again.
  virtual void set_param(double t) = 0;
  double par(bool negate) const { return negate ? -param() : param(); }
  virtual QELposition const& point() const = 0;
  double spring_respar() const;

  // Where the spring lies: against the entity met here, against the whole body, and on the inner side of the support.
  virtual bl_containment before() const = 0;
  virtual bl_containment after() const = 0;
  virtual bl_containment global_before() const = 0;
  virtual bl_containment global_after() const = 0;
  virtual bl_containment interior_before() const { return global_before(); }
  virtual bl_containment interior_after() const { return global_after(); }
  // Whether the spring passes between out, and in or on.
  bool change() const;
  bool global_change() const;
  // Whether the spring is outside before and after, and the contact is not on the boundary.
  bool out() const;

  // Whether the contact is on the boundary of the support.
  virtual bool boundary() const = 0;
  virtual bool interior_boundary() const { return false; }
  virtual bool at_seam() const { return false; }
  virtual bool at_scar() const { return false; }
  // The proto face must be divided here.
  virtual bool is_split_pt() const { return false; }
  // The tolerant vertex or edge here, if any.
  virtual ENTITY* tolerant() const;

  // The body's coedge at which the blend is capped on that side, with the parameter on its EDGE. May be null.
  virtual COEDGE* capping_coed(contact_side side, opt_ref<double> t = NULL_REF) const = 0;
  // The one along which the blend's sequence of edges goes on, with the parameter on the COEDGE. May be null.
  virtual COEDGE* sequence_coed(contact_side side, opt_ref<double> t = NULL_REF) const = 0;
  // The first coedge of the sequence met along the loop from there, unless another contact comes first. Given `from`,
  // only an edge from which `from` is reached (going backwards, with `backward`) counts.
  COEDGE* find_sequence(contact_side side, blend_seq const* seq, blend_edge const* from, bool backward) const;
  // The body's convexity at the sequence coedge; worked out once.
  pt_cvty_info pt_cvty(contact_side side) const;

  // A coedge at which to cap in place of the contact's own, with the parameter on the COEDGE.
  void set_shadow_capping_coed(COEDGE* coedge, contact_side side, QELparameter t);
  COEDGE* shadow_capping_coed(opt_ref<contact_side> side = NULL_REF, opt_ref<QELparameter> t = NULL_REF) const;

  blend_int_marker const& marker() const { return marker_; }
  bool marked() const { return marker_ == blend_int_marker::marked; }
  bool is_above_gap() const { return marker_ == blend_int_marker::above_gap; }
  void set_marker(blend_int_marker const& marker) { marker_ = marker; }

  // Worked out once. Unless the blend surface is a swept spline, both are the point of `spine` at this parameter.
  QELposition spine_P(surface const& blend_surface, bl_point_curve const* spine) const;
  QELposition ref_P(surface const& blend_surface, bl_point_curve const* spine) const;
  // A guess on the blend surface, written to `uv`; absent when there is none.
  opt_ref<QELpar_pos const> blend_uv_guess(QELpar_pos& uv) const;

  // The end of a section here.
  virtual void make_intercept(intercept& result, blend_end end, intercept_choice choice) = 0;

  // How the blend goes on past the contact, and on what.
  virtual blend_transition intercepted(double size, opt_ref<ENTITY*> entity, opt_ref<bl_par_info> where) = 0;
  // Null until that side's options have been made.
  bl_ent_list* transitions(contact_side side) const { return options_made_[side] ? options_[side] : nullptr; }
  // Makes them once, unless `other`, at the far end of the segment, coincides with this contact.
  bl_ent_list* make_transitions(contact_side side, blend_int* other, bool convex, bl_point_curve const* spine,
                                surface const& blend_surface);
  // Puts a copy of the option at the head of the list, and answers the copy.
  bl_ent_list* add_transition(bl_ent_list const& option, contact_side side);
  // These move an option to the head, and to the tail. An option that is not in the list is ignored.
  void promote(bl_ent_list* option, contact_side side);
  void demote(bl_ent_list* option, contact_side side);
  // The options for one side, best first and not linked.
  virtual std::vector<bl_ent_list> get_transitions(contact_side side, blend_int* other, bool convex,
                                                   bl_point_curve const* spine, surface const& blend_surface) = 0;

  // These tell the Boolean what is known here: where the sheet's edge meets the faces of the body (at an end, and
  // along a spring), where the body's edges meet the sheet face, and which faces it does not meet.
  virtual void attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) = 0;
  virtual void attach_spring_ints(COEDGE* sheet_coedge, double t, bool coincident_only) = 0;
  virtual void attach_body_ints(COEDGE* sheet_coedge, bl_coedge_place place) = 0;
  virtual void attach_non_ints(COEDGE* sheet_coedge, bl_coedge_place place) = 0;

  virtual void full_size(SizeAccumulator& total, bool count_self = true) const;

 protected:
  explicit blend_int(support_entity* support) : support_(support) {}
  blend_int(blend_int const& other);

 private:
  struct shadow_coedge {
    COEDGE* coedge = nullptr;
    contact_side side = entering_side;
    double t = 0.0;
  };
  struct section_points {
    QELposition spine;
    QELposition reference;
  };

  bl_ent_list* keep_option(bl_ent_list const& option);
  bool unlink_option(bl_ent_list* option, contact_side side);
  section_points const& section(surface const& blend_surface, bl_point_curve const* spine) const;

  support_entity* support_;
  blend_int* next_ = nullptr;
  blend_int* prev_ = nullptr;
  blend_int_marker marker_;
  entering_and_leaving<bool> options_made_;
  std::forward_list<bl_ent_list> option_store_;
  entering_and_leaving<bl_ent_list*> options_;
  // A blend has many contacts, and few of them are asked for these.
  clone_ptr<shadow_coedge const> shadow_;
  mutable clone_ptr<section_points const> section_;
  mutable entering_and_leaving<clone_ptr<pt_cvty_info const>> convexity_;
};

}  // namespace qel
