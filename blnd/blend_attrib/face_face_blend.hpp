// ATTRIB_FFBLEND: a blend between the two faces of an edge; the base of rounds and chamfers.
//
// The left face is that of the edge's forward coedge. Faces, convexity and defining plane are worked out from the owner
// until they are stored; the non-const readers store what they work out. Lengths are in the coordinates of the owner's
// body. In found geometry the right spring runs with the blend and the left spring against it.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/use_count.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/entity_fields.hpp"

namespace qel {

class ATT_BL_ENT_ENT;
class COEDGE;
class EDGE;
class blend_edge;
class curve;
class ffblend_geom;
class plane;
class segend;
class support_entity;
class support_entity_stack;
class surface;

using ffblend_geom_ptr = use_handle<ffblend_geom>;

// Round the supports, in blend sizes: where a blend's geometry is sought.
inline constexpr double region_margin = 1.1;

// Whether one side of a blend runs onto a smaller blend, which must then be rebuilt on top of it.
enum reorder_code {
  reorder_not_needed = 0,
  reorder_needed = 1,
  reorder_also_needed = 2,
  reorder_forbidden = 3,
  reorder_unknown = 4
};

struct reorder_info {
  reorder_code left = reorder_unknown;
  reorder_code right = reorder_unknown;
  bool inverted = false;

  // Whether the two codes call for a reordered blend, before any inversion.
  bool called_for() const;
  bool forbidden() const { return left == reorder_forbidden || right == reorder_forbidden; }
};

// How a face-face blend stops at one end of its edge.
struct ffblend_end {
  double setback = 0.0;
  // The difference between the setbacks of the two sides; it makes the end section oblique. Worked out when not set.
  double setback_diff = 0.0;
  bool setback_diff_set = true;
  double stop_angle = 0.0;
  bl_end_condition condition = bl_end_unset;

  bool operator==(ffblend_end const&) const = default;
};

class ATTRIB_FFBLEND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_FFBLEND, ATTRIB_BLEND, "ffblend");

 public:
  // With an owner, the lengths are taken to be in model space.
  explicit ATTRIB_FFBLEND(ENTITY* owner = nullptr, ffblend_end const& start = {}, ffblend_end const& end = {},
                          FACE* left = nullptr, FACE* right = nullptr, blend_how how = bl_how_default,
                          blend_status status = bl_stat_unset);
  ~ATTRIB_FFBLEND() override;

  // Null unless the owner is an edge.
  EDGE* blended_edge() const;

  bl_ed_convexity cvxty() const;
  bl_ed_convexity cvxty();
  bool convex() const { return is_convex_kind(cvxty()); }
  void set_cvxty(bl_ed_convexity convexity) { set_field(cvxty_, convexity); }

  FACE* left_face() const;
  FACE* right_face() const;
  FACE* left_face();
  FACE* right_face();
  FACE* side_face(blend_side side) const { return side == left_side ? left_face() : right_face(); }
  FACE* side_face(blend_side side) { return side == left_side ? left_face() : right_face(); }
  // Changing a face drops the cached geometry.
  void set_left_face(FACE* face);
  void set_right_face(FACE* face);
  // `reversed` says that the new faces are the old sides exchanged.
  virtual void set_support_faces(FACE* left, FACE* right, bool reversed);

  // The surface to work with for a support, whatever the face's sense: the one that a local operation is giving it, or
  // that of a blend still held on it, or its own. Null without a face. It is not the caller's.
  surface const* left_tw_surf() const;
  surface const* right_tw_surf() const;

  // The plane of the cross-section; by default the one across the middle of the edge.
  plane def_plane() const;
  plane def_plane();
  void set_def_plane(opt_ref<plane const> def_plane);

  ffblend_end const& end_data(blend_end end) const { return end == at_start ? start_ : end_; }
  double setback_at(blend_end end) const { return end_data(end).setback; }
  double setback_at_start() const { return start_.setback; }
  double setback_at_end() const { return end_.setback; }
  double setback_diff_at_start() const { return start_.setback_diff; }
  double setback_diff_at_end() const { return end_.setback_diff; }
  bool sbdiff_set_at_start() const { return start_.setback_diff_set; }
  bool sbdiff_set_at_end() const { return end_.setback_diff_set; }
  double start_stop_angle() const { return start_.stop_angle; }
  double end_stop_angle() const { return end_.stop_angle; }
  bl_end_condition bl_end_con_at_start() const { return start_.condition; }
  bl_end_condition bl_end_con_at_end() const { return end_.condition; }
  blend_how bl_how() const { return how_; }

  void set_end_data(blend_end end, ffblend_end const& data) { set_field(end == at_start ? start_ : end_, data); }
  void set_setback_at(blend_end end, double setback) { set_field((end == at_start ? start_ : end_).setback, setback); }
  void set_setback_at_start(double setback) { set_field(start_.setback, setback); }
  void set_setback_at_end(double setback) { set_field(end_.setback, setback); }
  void set_setback_diff_at_start(double difference) { set_field(start_.setback_diff, difference); }
  void set_setback_diff_at_end(double difference) { set_field(end_.setback_diff, difference); }
  void set_sbdiff_set_at_start(bool set) { set_field(start_.setback_diff_set, set); }
  void set_sbdiff_set_at_end(bool set) { set_field(end_.setback_diff_set, set); }
  void set_start_stop_angle(double angle) { set_field(start_.stop_angle, angle); }
  void set_end_stop_angle(double angle) { set_field(end_.stop_angle, angle); }
  void set_bl_end_con_at_start(bl_end_condition condition) { set_field(start_.condition, condition); }
  void set_bl_end_con_at_end(bl_end_condition condition) { set_field(end_.condition, condition); }
  void set_bl_how(blend_how how) { set_field(how_, how); }

  // Attaches this attribute in place of any face-face blend there, and takes its lengths to be in model space.
  void set_ffblend(ENTITY* entity);
  // Puts a copy of this prototype on each edge, so that the copies along a chain of edges all run the same way.
  void set_ffblends(ENTITY_LIST const& edges) const;

  // The supports made for the blend's sheet faces, the latest on top. Contacts on the sheet point into them, so they
  // outlive a roll-back.
  support_entity_stack* support_stack() const { return support_stack_->get(); }
  // Makes the node the top; the old top goes below it.
  void set_support_stack(std::unique_ptr<support_entity_stack> node);
  // The same for a new node that holds this chain, left support first.
  void push_supports(std::unique_ptr<support_entity> supports);
  // Takes the top node off, to be given to another blend.
  std::unique_ptr<support_entity_stack> pop_support_stack();

  // Up to two end sections, the second on the first's next link. Emptied by a roll-back.
  std::unique_ptr<segend>& segend_cache() { return *segend_cache_; }

  ffblend_geom* cached_geom() const { return cached_geom_.get(); }
  void set_cached_geom(ffblend_geom* geom);

  bool accept_zero_face_attr() const override { return zero_face_accepted_; }
  void set_accept_zero_face_attr(bool accepted) { set_field(zero_face_accepted_, accepted); }

  // The hint is the convexity of that side, where it is not simply the blend's.
  virtual reorder_code left_reorder(opt_ref<bool const> convex_hint = NULL_REF);
  virtual reorder_code right_reorder(opt_ref<bool const> convex_hint = NULL_REF);
  reorder_info reorder();
  bool needs_reorder();
  void set_needs_reorder(bool value);

  virtual bool is_zero() const { return false; }
  virtual double blend_size(bool /*at_start*/) const { return 0.0; }
  virtual double blend_size_at_vtx(bool at_start) const { return blend_size(at_start); }
  // The distance from the edge to the spring, across the face of the coedge, at the coedge's start.
  virtual double lateral_size(COEDGE* coedge) const;
  virtual QELinterval v_param_range() const;

  // Spine, springs and surface; null when one cannot be made. An open end runs out past the end of the edge, another
  // stops at its section, if given. Once cached, the geometry is the answer whatever the arguments. A blend that needs
  // a finer tolerance may lower `tolerance`.
  virtual ffblend_geom_ptr find_ffblend_geometry(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                                 opt_ref<QELbox const> region, opt_ref<double> tolerance);
  // The geometry that the blend has if both its ends are closed.
  ffblend_geom_ptr find_whole_geometry();
  // Its three steps. The first makes the record; the others complete the one given and answer it, or null.
  virtual ffblend_geom_ptr find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start, segend* end,
                                              opt_ref<QELbox const> region);
  virtual ffblend_geom_ptr find_ffblend_spring_curves(ffblend_geom* geom, bool open_at_start, bool open_at_end,
                                                      segend* start, segend* end, opt_ref<QELbox const> region);
  virtual ffblend_geom_ptr find_ffblend_surface(ffblend_geom* geom);
  // The curve from the left spring point to the right one. Points that are not given are found in the plane.
  virtual std::unique_ptr<curve> find_ffblend_cross_curve(ffblend_geom* geom, opt_ref<plane const> cross_plane,
                                                          opt_ref<QELbox const> region, opt_ref<QELposition const> left,
                                                          opt_ref<QELposition const> right,
                                                          opt_ref<QELposition const> centre);
  // The box in which the geometry is sought.
  virtual QELbox find_ffblend_region(bool open_at_start, bool open_at_end, segend* start, segend* end);
  // Points of the spine, at the given edge parameters if any.
  virtual std::vector<QELposition> sample_spine(int n_samples, std::span<double const> params,
                                                opt_ref<QELunit_vector> start_dir, opt_ref<QELunit_vector> end_dir);

  virtual bool ent_ent_blend_implemented() const { return true; }
  // The entity-entity blend, attached to the body, that this one is at an edge parameter; null when there is none.
  ATT_BL_ENT_ENT* make_ent_ent_blend(opt_ref<double const> param = NULL_REF);
  // The two entities that the ball touches, and its centre.
  void find_ee_ents(double param, ENTITY*& first, ENTITY*& second, QELposition& centre);
  void find_ee_ents(ENTITY*& first, ENTITY*& second, QELposition& centre);

  // Transforms the fields of one class only, without a backup; each level calls its own. An edge keeps its direction in
  // a mirror, so what was asked for the left and the right changes places.
  virtual void trans_data(QELtransf const& transform);
  // Transforms what the blend holds, by the transform of its owner's body.
  virtual void trans_blend(blend_transform how);
  // Exchanges what belongs to the two sides.
  virtual void reverse() {}
  // Hands the attribute on a new piece of the edge the setback of the end that the piece has taken.
  virtual void split_setbacks(ATTRIB_FFBLEND* other);

  std::vector<ENTITY*> supports() const override;
  void set_support(int index, ENTITY* support) override;
  void normalise_supports() override;
  ATTRIB_FFBLEND* copy() const override;
  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;
  std::unique_ptr<blend_info> recompute_blend_geom(std::span<FACE* const> changed_faces) override;

  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const& transform) override;
  void roll_notify(BULLETIN_TYPE change, ENTITY* other) override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;
  bool pattern_compatible() const override;

 protected:
  ATTRIB_FFBLEND(ATTRIB_FFBLEND const& source);
  ATTRIB_FFBLEND(ATTRIB_FFBLEND&& source);
  // For `copy`: takes over what is asked for, but nothing that was worked out from the source's edge.
  void copy_request(ATTRIB_FFBLEND const& source);
  // The transform that `trans_blend` applies.
  QELtransf owner_transform(bool inverse) const;

  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_FFBLEND const& source, entity_map const& copies);

 private:
  void take_setback(blend_end end, ffblend_end const& from);
  void take_far_setbacks(ATTRIB_FFBLEND const& going);

  bl_ed_convexity cvxty_ = bl_ed_undefined;
  FACE* left_face_;
  FACE* right_face_;
  ffblend_end start_;
  ffblend_end end_;
  blend_how how_;
  clone_ptr<plane> def_plane_;
  reorder_info reorder_;
  bool zero_face_accepted_ = false;
  ffblend_geom_ptr cached_geom_;
  not_backed_up<std::unique_ptr<support_entity_stack>> support_stack_;
  not_backed_up<std::unique_ptr<segend>> segend_cache_;
};
QEL_ENTITY_NAMES(ATTRIB_FFBLEND);

inline ATTRIB_FFBLEND* find_ffblend_attrib(ENTITY const* entity) { return find<ATTRIB_FFBLEND>(entity); }

// The edge's coedge on one side: on the left the forward one. Null when the edge has none there.
COEDGE* side_coedge(EDGE const* edge, blend_side side);

// Whether the piece that has been split off the edge carries the old start.
bool piece_has_start(EDGE const* edge, EDGE const* piece);

}  // namespace qel
