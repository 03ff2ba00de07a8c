/*
 * Keeps the attributes and marks that the first blending stage works on, and answers how far that
 * stage has come. A run begins with initialize, which keeps the attributes but drops other
 * leftovers, and ends with clear, which empties the record; require_initialised raises an error if
 * the first step was left out. The questions about attempts, sheet faces and errors scan the
 * attribute list in order and stop at the first match.
 */
#include "blnd/blend_stage1/stage_one_record.hpp"

#include <cstdlib>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"

namespace qel {

namespace {

template <class Test>
ATTRIB_BLEND* first_blend_that(ENTITY_LIST const& list, Test test) {
  for (ENTITY* entry : list) {
    ATTRIB_BLEND* att = entity_cast<ATTRIB_BLEND>(entry);
    if (att && test(att)) return att;
  }
  return nullptr;
}

}  // namespace

blend1_data::blend1_data(ENTITY_LIST const& atts, int repeats) : repeat_factor(repeats) {
  for (ENTITY* entry : atts) att_list.add(entity_cast<ATTRIB_BLEND>(entry));
  num_atts = att_list.count();
}

blend1_data::~blend1_data() = default;

void blend1_data::initialize() {
  del_list.clear();
  reversed_faces.clear();
  bbf_set = false;
  initialised = true;
}

void blend1_data::clear() {
  // Comes first, because it finds the marked entities through del_list, which is emptied below.
  lose_attributes_from_entities();
  att_list.clear();
  del_list.clear();
  reversed_faces.clear();
  bbf_set = initialised = false;
  num_atts = num_initial_atts = 0;
}

void blend1_data::lose_attributes_from_entities() {
  for (ENTITY const* entity : del_list) lose_attribs<ATTRIB_DEL>(entity);
}

void blend1_data::set_bbf_data(FACE const* face) {
  // A null face only lowers the flag: bbf_sides and bbf_cont keep their old values, which mean
  // something only while bbf_set is true.
  bbf_set = face != nullptr;
  if (!face) return;
  bbf_sides = face->sides();
  bbf_cont = face->cont();
}

void blend1_data::require_initialised() const {
  if (initialised) return;
  QEL_TRACE(blend1_module_header, 10, "\ncall to initialise_blend_one forgotten");
  sys_error(BL_NO_INIT);
}

bool blend1_data::tried_all_atts() const {
  return !first_blend_that(att_list, [](ATTRIB_BLEND const* att) { return att->attempt_count() < 1; });
}

bool blend1_data::none_succeeded() const {
  return !first_blend_that(att_list, [](ATTRIB_BLEND const* att) { return att->n_sheet_faces() > 0; });
}

bool blend1_data::too_many_repeats(ENTITY const* att, int passes) const {
  auto const* blend = entity_cast<ATTRIB_BLEND>(att);
  // Without a blend, the passes are held against the whole list: 3 attributes and a factor of 2
  // allow 6 passes, and the seventh is too many.
  return blend ? blend->attempt_count() > repeat_factor : num_atts * repeat_factor < passes;
}

int blend1_data::get_error_msg(int default_code, ATTRIB_BLEND*& att) const {
  att = first_blend_that(att_list, [](ATTRIB_BLEND const* blend) { return blend->error_mess() != 0; });
  return att ? std::abs(att->error_mess()) : default_code;
}

int blend1_data::get_error_msg(int default_code) const {
  ATTRIB_BLEND* att = nullptr;
  return get_error_msg(default_code, att);
}

}  // namespace qel
