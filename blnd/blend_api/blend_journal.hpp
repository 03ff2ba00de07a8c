// The journal entries of the exported operations: Scheme commands that repeat a call. Rarer arguments are left out,
// such as stops, setback differences, sections and second laws.
//
// Each J_ function writes one record to the journal of the options, which may be null.
#pragma once

#include <string>
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/journal.hpp"

namespace qel {

class curve;
class var_cross_section;

class ATTRIB_BLEND;
class BODY;
class EDGE;
class FACE;
class QELunit_vector;
class VERTEX;

// Borrows the state of another journal, and hands it back when it goes.
class BlndJournal : public OrvoJournal {
 public:
  BlndJournal() = default;
  explicit BlndJournal(OrvoJournal& source) : OrvoJournal(source), source_journal(&source) {}
  BlndJournal(BlndJournal const&) = delete;
  BlndJournal& operator=(BlndJournal const&) = delete;
  ~BlndJournal() override;

  static char const* componentName() { return "blnd"; }
  // The place in the list; 0 for a stranger.
  static int get_entity_number(ENTITY const* entity, ENTITY_LIST const& list);

 private:
  OrvoJournal* source_journal = nullptr;
};

enum class vblend_kind { vblend, autosetback, autoblend };

// For an operation that has no command.
void J_api_not_available(char const* name, OrvoOptions* options);

void J_api_set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback, double end_setback,
                            OrvoOptions* options);
void J_api_set_const_chamfers(ENTITY_LIST const& edges, double left_offset, double right_offset, double start_setback,
                              double end_setback, OrvoOptions* options);
void J_api_set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                          double end_setback, OrvoOptions* options);
void J_api_set_vblend(VERTEX const* vertex, double bulge, double setback, vblend_kind kind, OrvoOptions* options);

void J_api_fix_blends(ENTITY_LIST const& entities, OrvoOptions* options);
void J_api_delete_blends(ENTITY_LIST const& entities, OrvoOptions* options);
void J_api_do_one_blend(ENTITY_LIST const& attributes, OrvoOptions* options);
void J_api_make_blend_sheet(ENTITY_LIST const& entities, OrvoOptions* options);
void J_api_make_blend_wire(BODY const* sheet, BODY const* blank, OrvoOptions* options);
// Goes on with the record of the sheet and the wire, whose names it uses.
void J_api_complete_blends(OrvoOptions* options);

void J_api_blend_graph(ENTITY const* entity, OrvoOptions* options);
void J_api_smooth_edge_seq(EDGE const* edge, OrvoOptions* options);
void J_api_smooth_edges_to_curve(ENTITY_LIST const& edges, OrvoOptions* options);
void J_api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, OrvoOptions* options);

void J_api_blend_edges(ENTITY_LIST const& edges, double radius, OrvoOptions* options);
void J_api_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, OrvoOptions* options);
void J_api_chamfer_vertices(ENTITY_LIST const& vertices, double offset, bool straight, OrvoOptions* options);
void J_api_chamfer_vertex(VERTEX const* vertex, double offset, QELvector const& normal, OrvoOptions* options);
// Any of the edges may be null.
void J_api_chamfer_vertex(VERTEX const* vertex, double offset1, EDGE const* edge1, double offset2, EDGE const* edge2,
                          double offset3, EDGE const* edge3, bool straight, OrvoOptions* options);
void J_api_make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal, FACE* const* faces,
                              int nface, BODY const* body, OrvoOptions* options);

// These name the vRadius that a record of a radius object has bound; only that of a constant radius binds its own.
void J_api_set_ee_cr_blend(ENTITY const* first, ENTITY const* second, bool convex,
                           opt_ref<QELposition const> help_position, double radius, OrvoOptions* options);
void J_api_set_ee_vr_blend(ENTITY const* first, ENTITY const* second, bool convex,
                           opt_ref<QELposition const> help_position, curve const& defining_curve,
                           var_cross_section const* section, OrvoOptions* options);
void J_api_set_inst_blend(ENTITY const* entity, int transition, opt_ref<QELposition const> position,
                          OrvoOptions* options);
// The line that gives a section its two values; empty for one that has none.
std::string cross_section_words(var_cross_section const* section);

}  // namespace qel
