// ATTRIB_CONC_BLEND: a round, chamfer or vertex blend whose faces are made by marching cross-sections over its
// supports.
//
// It stands for a request that `convert_to_conc_blends` has taken over from another attribute. A march that goes on to
// new supports adds attributes of its own; all of one chain share a definition. What a march finds out is kept in a
// record of its own, and a roll-back leaves the attribute as if it had never been marched. Files and copies hold the
// request alone. A file of an older version does not hold its definition, so that it cannot be made.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class blend_definition;
class blend_slice;
struct boundary_hit;
struct march_record;

class ATTRIB_CONC_BLEND : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_CONC_BLEND, ATTRIB_BLEND, "concurrent_blend");

 public:
  explicit ATTRIB_CONC_BLEND(ENTITY* owner = nullptr, std::shared_ptr<blend_definition> definition = nullptr);
  ~ATTRIB_CONC_BLEND() override;

  std::shared_ptr<blend_definition> const& definition() const { return definition_; }
  // Null until the march begins, which replaces any earlier record.
  march_record* march() const { return march_.get(); }
  march_record& begin_march();

  // Rests the ball on the supports at some place along the edge, and begins the march there. False when it fits
  // nowhere.
  bool find_start_point();
  // Whether that place lies under the face of another concurrent blend.
  bool is_already_covered(BODY const* sheet) const;
  // Marches from there until nothing of the section is left, or the blend closes on itself.
  struct chain_neighbours {
    ATTRIB_CONC_BLEND* forward = nullptr;
    ATTRIB_CONC_BLEND* backward = nullptr;
  };
  // Answers the new attributes that carry the blend on beyond its supports. One that does not look for the faces that
  // will cap it has to close on itself or to be carried on.
  chain_neighbours march_both_ways(bool seeks_caps = true);
  // Makes the attribute that carries on from the slice, where `onto` has what a spring runs onto and null for a side
  // that keeps its support. Null when the chain has come back to a face of its own.
  ATTRIB_CONC_BLEND* roll_onto_new_supports(blend_slice& slice, ENTITY* const (&onto)[2],
                                            boundary_hit const (&hits)[2]);
  // Makes the face of the marched stretch in the sheet, and caps its open ends.
  FACE* assemble_the_face(ENTITY_LIST& del_list, BODY* sheet);
  // Marches the blend and makes its face; null when there is none to make, or it was made with others. The first form
  // does not look for caps, and no fix calls it.
  FACE* make_blend_face(ENTITY_LIST& del_list, BODY* sheet, chain_neighbours& next);
  FACE* make_blend_face_2(ENTITY_LIST& del_list, BODY* sheet, chain_neighbours& next);
  // No fix calls this. Takes over what another concurrent blend on the same two faces has found out about its springs.
  // It is sought among those that made the given sheet faces.
  bool found_existing_intercepts(ENTITY_LIST const& sheet_faces);
  // No fix calls this. Pairs off the first free cross edge of a sheet face with one of the sheet that runs the other
  // way. The mate does not hear of it. Raises BL_INTERNAL_ERR for a face without segments.
  bool set_mate_for_last_face(FACE* face, BODY const* sheet);
  // Makes the patch at a vertex, and ends the faces of the edge blends there.
  void make_vblend_face(ENTITY_LIST& del_list, BODY* sheet);
  // Recognises a blend whose surface and curves are known without marching, and stores them.
  bool check_if_analaytic_surface();

  // The left support is the first. There are none before the march.
  int n_supports() const;
  support_entity* support(int index) const;
  bool convex() const;
  // Without a definition these are all false, and the size is 0.
  bool is_chamfer() const;
  bool is_zero() const;
  double blend_size(bool at_start) const;

  blend_how bl_how() const { return how_; }
  ffblend_end const& end_data(blend_end end) const { return end == at_start ? start_ : end_; }
  double setback_at(blend_end end) const { return end_data(end).setback; }
  void set_bl_how(blend_how how) { set_field(how_, how); }
  void set_end_data(blend_end end, ffblend_end const& data);
  void set_setback_at(blend_end end, double setback) { set_field((end == at_start ? start_ : end_).setback, setback); }

  // The shape of a vertex blend.
  double bulge() const { return bulge_; }
  bl_continuity vertex_continuity() const { return continuity_; }
  bl_v_property bl_v_prop() const { return property_; }
  bl_v_auto_property bl_v_auto() const { return auto_property_; }
  void set_bulge(double bulge) { set_field(bulge_, bulge); }
  void set_continuity(bl_continuity continuity) { set_field(continuity_, continuity); }
  void set_bl_v_prop(bl_v_property property) { set_field(property_, property); }
  void set_bl_v_auto(bl_v_auto_property property) { set_field(auto_property_, property); }

  // Whether a fix has left out something that it should have made. A blend of no size needs no face, nor does one whose
  // edge is smooth or lies under the face of another.
  bool unmade() const;
  void set_covered(bool covered) { set_field(covered_, covered); }

  // Whether every edge blend of some size at the vertex has its faces. True unless the owner is a vertex.
  bool all_edges_around_vertex_blended() const;
  // Whether a concurrent vertex blend is at an end of the edge.
  bool vertex_blend_at_end() const;
  // The range of the edge's parameter; empty for a vertex.
  QELinterval v_param_range() const;

  // These mean what their namesakes of ATTRIB_FFBLEND do.
  ffblend_geom* cached_geom() const { return cached_geom_.get(); }
  void set_cached_geom(ffblend_geom* geom);
  std::unique_ptr<segend>& segend_cache() { return *segend_cache_; }
  std::unique_ptr<curve> find_ffblend_cross_curve(ffblend_geom* geom, opt_ref<plane const> cross_plane,
                                                  opt_ref<QELbox const> region, opt_ref<QELposition const> left,
                                                  opt_ref<QELposition const> right, opt_ref<QELposition const> centre);

  bl_continuity continuity(blend_side side) const override;
  std::vector<ENTITY*> supports() const override;
  sheet_faces_result make_sheet_faces(blend1_data& data, BODY* sheet) override;
  ATTRIB_CONC_BLEND* copy() const override;

  // An earlier fix may cut the edge, or make it longer, before this blend is made.
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const& transform) override;
  void lose() override;
  void roll_notify(BULLETIN_TYPE change, ENTITY* other) override;
  void debug_ent(FILE* file) const override;

 protected:
  ATTRIB_CONC_BLEND(ATTRIB_CONC_BLEND const& source);
  ATTRIB_CONC_BLEND(ATTRIB_CONC_BLEND&& source);

  bool same_request(ATTRIB_BLEND const& other) const override;
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_CONC_BLEND const& source, entity_map const& copies);

 private:
  void take_definition(std::shared_ptr<blend_definition> definition);
  // Takes over all that the other mark asks for, but its definition.
  void take_settings(ATTRIB_CONC_BLEND const& source);
  // False when there is nothing to march, or it has been put off.
  bool ready_to_march(ENTITY_LIST& del_list, BODY* sheet);
  // In place of springs it has the points of the edge to which its start (left) and its end (right) are set back.
  ffblend_geom_ptr make_zero_radius_ffblend_geom() const;
  void make_or_put_off_vertex_blend(ENTITY_LIST& del_list, BODY* sheet);
  // Moves the blend behind all others that are still to be made.
  void put_off();
  bool found_blend_face_there(blend_slice const& slice, ENTITY const* const (&pair)[2]);
  // Joins the face to that of the blend that it meets at an end, once both are there.
  void miter_coedge(int end, COEDGE* coedge, ENTITY_LIST& del_list);
  // Answers the face, which capping may replace.
  FACE* cap_open_ends(FACE* face, BODY* sheet, ENTITY_LIST& del_list);
  // Caps the faces of the chain that had to wait for each other: one side has ended where the blend goes from the one
  // to the next.
  void cap_chain(ENTITY_LIST& del_list, BODY* sheet);

  std::shared_ptr<blend_definition> definition_;
  blend_how how_ = bl_how_default;
  ffblend_end start_;
  ffblend_end end_;
  double bulge_ = 1.0;
  bl_continuity continuity_ = unset_continuity;
  bl_v_property property_ = bl_v_unset;
  bl_v_auto_property auto_property_ = bl_v_auto_unset;

  bool covered_ = false;
  std::shared_ptr<march_record> march_;
  ffblend_geom_ptr cached_geom_;
  not_backed_up<std::unique_ptr<segend>> segend_cache_;
};
QEL_ENTITY_NAMES(ATTRIB_CONC_BLEND);

// Whether the surfaces are circular cones or cylinders on one axis.
bool is_cone_cone_coaxial_case(surface const* first, surface const* second);

// Whether the faces of the edge meet smoothly all along. False for null.
bool edge_is_smooth(EDGE const* edge);

}  // namespace qel
