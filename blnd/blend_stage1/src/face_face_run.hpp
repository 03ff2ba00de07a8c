// One attempt to make the sheet faces of a face-face blend: its ends and mates, then its geometry and chain of
// segments, then the faces.
//
// The blend may run on over several edges, whose own blends are then suspended. Its ends are those of that whole chain.
#pragma once

#include <array>
#include <memory>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/sections.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;

class face_face_run {
 public:
  face_face_run(ATTRIB_FFBLEND* att, blend1_data& data, int index, BODY* sheet);
  ~face_face_run();

  // Answers as `make_sheet_faces_for_ff` does.
  int make();

 private:
  static constexpr int handled = 1;
  static constexpr int given_up = 0;

  struct chain_end {
    bool const is_start;
    COEDGE* coedge = nullptr;  // Starts at this end. Null when the blend is not on an edge.
    bool bi_blend = false;
    int n_smooth = 0;
    bool open = false;
    bool univex = false;
    bool mitred = false;
    bool alternative = false;  // At a roll-on vertex.
    bool simple = false;
    bool simple_bi_blend = false;
    ATTRIB_BLEND* vertex_blend = nullptr;
    std::unique_ptr<segend> mate{};  // Until a segment takes it.
    bool mated = false;              // Whether there was one when the chain was completed.
    ATTRIB_BLEND* edge_blend = nullptr;

    EDGE* edge() const { return coedge ? coedge->edge() : nullptr; }
    VERTEX* vertex() const { return coedge ? coedge->start() : nullptr; }
    bool vertex_blend_is(bl_v_property property) const;
  };

  std::array<chain_end*, 2> ends() { return {&start_, &end_}; }
  bool closed() const { return edge_ && start_.vertex() == end_.vertex(); }
  bool open_at_both_ends() const { return start_.open && end_.open; }
  bool others_follow() const { return index_ + 1 < all_.count(); }
  ffsegment* segment_at(chain_end const& end) const { return end.is_start ? chain_.first : chain_.last(); }

  // The ends
  bool find_ends();
  bool extend_over_bi_blends(chain_end& end);
  void check_convexity(chain_end const& end) const;
  void classify(chain_end& end) const;
  void find_mate(chain_end& end) const;
  void check_complexity(chain_end const& end) const;
  void suspend_passed_blends() const;
  void trace_ends(char const* title) const;
  bool take_faces_from_mate();
  bool is_passed_by(chain_end const& mated, plane const& across) const;
  bool defer_variable_sequence();
  void put_off(ATTRIB_BLEND* att, ENTITY* new_owner) const;

  // The geometry and the chain
  bool sequence_stops_at(chain_end const& end) const;
  void request_geometry();
  void reject_remote_deletion() const;
  bool deletes_remotely() const;
  bool must_make_own_edge_alone() const;
  void retreat_to_own_edge();
  bool postpone_degenerate_sphere();
  void vanish();
  void defer_sphere(blend_edge const& edge) const;
  bool make_chain();
  void reject_other_track() const;
  void look_ahead(chain_end& end) const;
  void attach_mate(chain_end& end) const;
  bool complete_chain();
  std::optional<bool> fill_gaps(bool& re_mate);

  // The faces
  std::vector<FACE*> build_faces();
  void finish_end(chain_end& end);
  void record_faces(std::vector<FACE*> faces);
  bool mitre_asks_for_capping(chain_end const& end, bool fuzzy) const;
  void mitre_ends();
  void make_faces();
  bool ends_in_patch() const;
  bool lies_between_patch_and_next() const;
  bool should_give_up();
  int fail();

  ATTRIB_FFBLEND* const att_;
  EDGE* const edge_;  // Null when the blend is not on an edge.
  blend1_data& data_;
  int const index_;
  BODY* const sheet_;
  bl_ed_convexity const convexity_;
  std::optional<double> resolution_to_restore_;
  blend_edge* const blend_edge_;
  graph_impl_atts& graph_set_;
  ENTITY_LIST& all_;

  chain_end start_{true};
  chain_end end_{false};
  ENTITY_LIST passed_;               // The blends of the other edges that this one covers.
  ENTITY* faces_changed_ = nullptr;  // The owner, when a mate has given the blend other supports.
  ffblend_geom_ptr geom_;
  ffsegment_chain chain_;
};

}  // namespace qel
