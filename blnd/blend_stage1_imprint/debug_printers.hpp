// Compact prints of the working records of blending and of the topology that they live on, for traces.
//
// Each writes a tag and the object's address; from level 1 a brief description; from level 2 its parts. A null file
// means standard output.
#pragma once

#include <cstdio>
#include <span>

#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/debug.hpp"

namespace qel {

class ATTRIB;
class BODY;
class EDGE;
class FACE;
class LOOP;
class VERTEX;
class blend_graph;
class blend_node;
class ffblend_geom;
class point_cur;
class segend;
struct blend_seq_end;

void bl_debug_pointer(void const* pointer, FILE* file = debug_file_ptr);

void bl_debug_entity(ENTITY const* entity, int level, FILE* file = debug_file_ptr);
void bl_debug_attrib(ATTRIB const* att, int level, FILE* file = debug_file_ptr);
void bl_debug_vertex(VERTEX const* vertex, int level, FILE* file = debug_file_ptr);
void bl_debug_edge(EDGE const* edge, int level, FILE* file = debug_file_ptr);
void bl_debug_coedge(COEDGE const* coedge, int level, FILE* file = debug_file_ptr);
void bl_debug_loop(LOOP const* loop, int level, FILE* file = debug_file_ptr);
void bl_debug_face(FACE const* face, int level, FILE* file = debug_file_ptr);
void bl_debug_body(BODY const* body, int level, FILE* file = debug_file_ptr);

void bl_debug_surface(surface const* sf, int level, FILE* file = debug_file_ptr);
void debug_pc(point_cur const& pc, bool in_full, FILE* file = debug_file_ptr);
void bl_debug_ffblend_geom(ffblend_geom const* geom, int level, FILE* file = debug_file_ptr);
void bl_debug_bl_point_curve(bl_point_curve const* pc, int level, FILE* file = debug_file_ptr);
void bl_debug_segend(segend const* section, int level, FILE* file = debug_file_ptr);

void bl_debug_bl_cont(bl_containment containment, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_int(blend_int const* contact, int level, FILE* file = debug_file_ptr);
void bl_debug_support_entity(support_entity const* support, int level, FILE* file = debug_file_ptr);
void bl_debug_bl_ent_list(bl_ent_list const* option, int level, FILE* file = debug_file_ptr);
// Along the links; and over an array, up to its first null entry.
void bl_debug_bl_ent_lists(bl_ent_list const* options, int level, FILE* file = debug_file_ptr);
void bl_debug_bl_ent_lists(std::span<bl_ent_list* const> options, int level, FILE* file = debug_file_ptr);

void bl_debug_bl_end_cond(bl_end_condition condition, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_edge(blend_edge const* edge, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_seq(blend_seq const* seq, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_seq_end(blend_seq_end const& end, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_node(blend_node const* node, int level, FILE* file = debug_file_ptr);
void bl_debug_blend_graph(blend_graph const* graph, int level, FILE* file = debug_file_ptr);

// One of the printers above as an item of a trace: `QEL_TRACE_ITEMS(module, 30, "\nat ", shown(bl_debug_vertex, v,
// 1))`.
template <class Printer, class Object>
auto shown(Printer printer, Object const& object, int level) {
  return [=, &object](FILE* file) { printer(object, level, file); };
}

// Prints the place in the source to standard error.
void bl_note_file_and_line(char const* file, int line);
[[gnu::format(printf, 1, 2)]] void bl_issue_warning(char const* format, ...);

}  // namespace qel
