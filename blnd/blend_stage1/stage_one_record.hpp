// The working record of one run of stage one.
//
// Its lists only refer to what they hold. The blend graph points at `att_list`, so a record must stay where it is
// between `initialise_blend_one` and `conclude_blend_one`.
#pragma once

#include <memory>

#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

class ATTRIB_BLEND;
class blend_graph;

class blend1_data {
 public:
  static constexpr int default_repeat_factor = 3;

  // Takes those of `atts` that are blend attributes.
  explicit blend1_data(ENTITY_LIST const& atts, int repeats = default_repeat_factor);
  ~blend1_data();
  blend1_data(blend1_data const&) = delete;
  blend1_data& operator=(blend1_data const&) = delete;

  ENTITY_LIST att_list;        // In the order in which they are tried; one that must wait moves to the end.
  deletion_list del_list;      // Sheet faces, each with an ATTRIB_DEL, that go when the run concludes.
  ENTITY_LIST reversed_faces;  // Of a double-sided blank, turned over to agree with their neighbours.
  int num_atts = 0;
  int num_initial_atts = 0;  // Entries from this index on arrived during the run.
  int repeat_factor;
  // The sides of a face of the blank, for the sheet faces to copy.
  face_sides bbf_sides = single_sided;
  sheet_content bbf_cont = material_on_both_sides;
  bool bbf_set = false;
  bool initialised = false;
  // The run's graph, between steps; during one it is the context's, which other runs use too.
  std::unique_ptr<blend_graph> graph;
  // Of the blend that an entity-entity blend has replaced because its ball is too big for the faces.
  struct failure {
    int code = 0;
    ENTITY const* owner = nullptr;
  };
  failure outgrown;

  void initialize();
  void clear();
  // Takes the deletion marks off the entities of `del_list`.
  void lose_attributes_from_entities();
  void set_bbf_data(FACE const* face);
  // Raises BL_NO_INIT unless the record is initialised.
  void require_initialised() const;

  bool tried_all_atts() const;
  bool none_succeeded() const;
  // By the attempts made on a blend attribute; for any other list entry (null, deleted) by the passes over the list.
  bool too_many_repeats(ENTITY const* att, int passes) const;
  // The first failure recorded on an attribute, and that attribute; else the default and null.
  int get_error_msg(int default_code, ATTRIB_BLEND*& att) const;
  int get_error_msg(int default_code) const;

  // One entity-entity blend to stand in for face-face blends that have all failed; null when there is none.
  ATTRIB_BLEND* make_ent_ent_blend();
};

}  // namespace qel
