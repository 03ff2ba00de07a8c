// The mark of an edge of the blend sheet that is still to be capped. Start and end are those of the EDGE.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

// What is known of one end of the open edge.
struct cap_start_node {
  // Whether a side cap runs into an end cap here.
  enum endcap_nature { no_endcap = 0, possible_endcap = 1, definite_endcap = 2 };

  intercept incpt;
  VERTEX* vertex = nullptr;  // the node holds only while the edge still ends at this one
  endcap_nature endcap = no_endcap;
  bool preferred = false;
  bool attempted = false;
};

// The end from which to start capping.
enum cap_preferred_end { cap_prefer_start = -1, cap_prefer_neither = 0, cap_prefer_end = 1 };

// Its fields are copied with a body, but not saved.
class ATTRIB_INTERCEPT : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATTRIB_INTERCEPT, ATTRIB_BLINFO, "intercept");

 public:
  using endcap_nature = cap_start_node::endcap_nature;

  explicit ATTRIB_INTERCEPT(ENTITY* owner = nullptr, intercept const& start = {}, intercept const& end = {},
                            bool endcap_expected = false, cap_preferred_end preferred = cap_prefer_neither,
                            VERTEX* vertex = nullptr, endcap_nature start_nature = cap_start_node::no_endcap,
                            endcap_nature end_nature = cap_start_node::no_endcap);
  // A copy that has no owner.
  ATTRIB_INTERCEPT* copy() const { return new ATTRIB_INTERCEPT(*this); }

  // An end cap, as against a side cap.
  bool endcap_expected() const { return endcap_expected_; }
  void set_endcap_expected(bool expected) { set_field(endcap_expected_, expected); }
  // The end of the blended edge, if that is what is capped.
  VERTEX* vertex() const { return vertex_; }
  bool capping_failed() const { return failed_; }
  void set_capping_failed(bool failed = true) { set_field(failed_, failed); }
  // The cap has to wait for the next blend of the chain.
  bool put_off() const { return put_off_; }
  void set_put_off(bool put_off) { set_field(put_off_, put_off); }

  // Null at an end that a split has made. Such an end has an empty intercept, counts as attempted, and cannot be set.
  cap_start_node const* info(blend_end end) const;
  intercept intercept_at(blend_end end) const { return info(end) ? info(end)->incpt : intercept(); }
  bool attempted(blend_end end) const { return !info(end) || info(end)->attempted; }
  endcap_nature endcap(blend_end end) const { return info(end) ? info(end)->endcap : cap_start_node::no_endcap; }
  void set_intercept(blend_end end, intercept const& value);
  void set_attempted(blend_end end, bool value);
  void set_endcap(blend_end end, endcap_nature value);

  cap_start_node const* start_info() const { return info(at_start); }
  cap_start_node const* end_info() const { return info(at_end); }
  intercept start_intercept() const { return intercept_at(at_start); }
  intercept end_intercept() const { return intercept_at(at_end); }
  bool start_attempted() const { return attempted(at_start); }
  bool end_attempted() const { return attempted(at_end); }
  endcap_nature start_endcap() const { return endcap(at_start); }
  endcap_nature end_endcap() const { return endcap(at_end); }
  void set_start_intercept(intercept const& value) { set_intercept(at_start, value); }
  void set_end_intercept(intercept const& value) { set_intercept(at_end, value); }
  void set_start_attempted(bool value) { set_attempted(at_start, value); }
  void set_end_attempted(bool value) { set_attempted(at_end, value); }
  void set_start_endcap(endcap_nature value) { set_endcap(at_start, value); }
  void set_end_endcap(endcap_nature value) { set_endcap(at_end, value); }

  cap_preferred_end preferred() const;
  void set_preferred(cap_preferred_end end);

  // Whether the blend graph has a mitre at the vertex.
  bool for_mitre() const;
  // False when an end lies off its face and no chain of capping coedges leads from it back onto one.
  bool can_cap() const;

  void split_owner(ENTITY* piece) override;
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATTRIB_INTERCEPT const& source, entity_map const& copies);

 private:
  cap_start_node* node_to_change(blend_end end);
  void drop_moved_ends();

  cap_start_node start_;
  cap_start_node end_;
  VERTEX* vertex_;
  bool endcap_expected_;
  bool failed_ = false;
  bool put_off_ = false;
};
QEL_ENTITY_NAMES(ATTRIB_INTERCEPT);

inline ATTRIB_INTERCEPT* find_intercept_att(ENTITY const* entity) { return find<ATTRIB_INTERCEPT>(entity); }

// Follows capping coedges from face to face of the sheet, adding them to `chain`. True if the chain touches the body or
// reaches an edge with a curve; `last` is then the last coedge added, or null.
bool capping_possible(COEDGE* coedge, bool backwards, ENTITY_LIST& chain, COEDGE*& last);

// The edge's coedge on a blend face, or null.
COEDGE* get_exp_coedge(EDGE const* edge);

}  // namespace qel
