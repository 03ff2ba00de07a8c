/*
 * Writes blend data and the topology beneath it as text for debugging. Printers that take an
 * object by pointer mostly begin with introduce, which puts out a tag and an address and stops
 * there for a null object or the lowest level. What an object refers to is printed through shown,
 * often at a lower level than its own, which keeps cyclic links such as partner coedges from
 * recursing without end. Output goes to the given file, or to stdout if that is null, while the
 * two warning functions at the end write to stderr and are meant to be called in turn.
 */
#include "blnd/blend_stage1_imprint/debug_printers.hpp"

#include <cstdarg>
#include <string>
#include <string_view>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// The levels are compared with < and > and bl_debug_face subtracts one from them, so their numeric
// order matters and not just their being distinct.
constexpr int address_only = 0;
constexpr int brief = 1;
constexpr int detailed = 2;
constexpr int exhaustive = 3;

// Returns void, which lets the printers write "return print(...)" to leave early after a last
// piece of text.
template <class... Items>
void print(FILE* file, Items const&... items) {
  debug_items(file ? file : stdout, items...);
}

// Prints the tag and the address, and answers whether there is more to say.
bool introduce(char const* tag, void const* object, int level, FILE* file) {
  // A null object still leaves a trace: a missing edge comes out as E0 and the caller then stops,
  // so callers may dereference the object once this has answered true.
  print(file, tag);
  bl_debug_pointer(object, file);
  return object && level >= brief;
}

void print_outline(surface const& sf, FILE* file) {
  print(file, sf.type_name().c_str(), " ( [", sf.param_range_u(), "], [", sf.param_range_v(), "] )");
}

// Two flags give four kinds: spring with cap is Sidecap, spring alone Spring, cap alone Endcap,
// neither Cross.
void print_segment(ATT_BL_SEG const& segment, FILE* file) {
  char const* kind = segment.spring() ? (segment.cap() ? "Sidecap" : "Spring") : (segment.cap() ? "Endcap" : "Cross");
  print(file, "\n\t", kind, " Start: ", shown(bl_debug_blend_int, segment.start(), brief),
        " End: ", shown(bl_debug_blend_int, segment.end(), brief), segment.lose_flag ? " lose" : "",
        segment.remote ? " remote" : "");
  // An address is enough here. At the detailed level the mate would print its own segment, and
  // with it that segment's mate.
  if (segment.mate) print(file, " Mate: ", shown(bl_debug_coedge, segment.mate, address_only));
  if (segment.coi_face()) print(file, " Coi_face: ", shown(bl_debug_face, segment.coi_face(), brief));
}

void print_neighbours(char const* title, std::vector<FACE*> const& faces, FILE* file) {
  print(file, title, faces.empty() ? " None" : "");
  for (FACE const* face : faces) print(file, " ", shown(bl_debug_face, face, address_only));
}

// From the brief level on each option takes a line of its own; bare addresses stay together on one
// line.
void print_listed_option(bl_ent_list const* option, int level, FILE* file) {
  print(file, level >= brief ? "\n    " : " ", shown(bl_debug_bl_ent_list, option, level));
}

char const* end_condition_name(bl_end_condition condition) {
  switch (condition) {
    case bl_end_unset: return "unset";
    case bl_end_closed: return "closed";
    case bl_end_vertex_blend: return "vertex_blend";
    case bl_end_mitred: return "mitred";
    case bl_end_open: return "open";
    case bl_end_unknown: return "unknown";
  }
  // Reached only by a value that matches no enumerator, such as one read from overwritten memory.
  // Leaving out a default lets compilers point out an enumerator without a case.
  return "***???***";
}

}  // namespace

void bl_debug_pointer(void const* pointer, FILE* file) { pointer ? print(file, pointer) : print(file, "0"); }

// Finds the real type by trying one cast after another and hands over to the matching printer at
// the same level. Types without a branch, lumps and shells among them, end in the message at the
// bottom, which names the type.
void bl_debug_entity(ENTITY const* entity, int level, FILE* file) {
  if (!entity) return print(file, "ENT0");
  if (auto const* att = entity_cast<ATTRIB>(entity)) return bl_debug_attrib(att, level, file);
  if (auto const* vertex = entity_cast<VERTEX>(entity)) return bl_debug_vertex(vertex, level, file);
  if (auto const* edge = entity_cast<EDGE>(entity)) return bl_debug_edge(edge, level, file);
  if (auto const* coedge = entity_cast<COEDGE>(entity)) return bl_debug_coedge(coedge, level, file);
  if (auto const* loop = entity_cast<LOOP>(entity)) return bl_debug_loop(loop, level, file);
  if (auto const* face = entity_cast<FACE>(entity)) return bl_debug_face(face, level, file);
  if (auto const* body = entity_cast<BODY>(entity)) return bl_debug_body(body, level, file);
  print(file, "No blend debug for entity of type ", entity->type_name());
}

void bl_debug_attrib(ATTRIB const* att, int level, FILE* file) {
  if (!introduce("A", att, level, file)) return;
  // The owner must stay an address: a face prints its blend attribute at the brief level, so
  // printing the owner any further would lead from face to attribute and back for ever.
  print(file, " ", att->type_name(), " Owner: ", shown(bl_debug_entity, att->owner(), address_only));
}

void bl_debug_vertex(VERTEX const* vertex, int level, FILE* file) {
  // The position is asked for only if the vertex has geometry; otherwise the tag and address are
  // all that appears.
  if (introduce("V", vertex, level, file) && vertex->geometry()) print(file, " (", vertex->position(), ")");
}

void bl_debug_edge(EDGE const* edge, int level, FILE* file) {
  if (!introduce("E", edge, level, file)) return;
  std::string const kind = edge->geometry() ? edge->geometry()->equation().type_name() : "geometryless";
  // Brief vertices bring their positions along, so one line shows where the edge runs. A missing
  // vertex shows as V0.
  print(file, " ", kind.c_str(), " ", shown(bl_debug_vertex, edge->start(), brief), " to ",
        shown(bl_debug_vertex, edge->end(), brief));
}

void bl_debug_coedge(COEDGE const* coedge, int level, FILE* file) {
  if (!introduce("C", coedge, level, file)) return;
  // The partner goes out as an address because at the brief level it would print its own partner,
  // which is normally this coedge. An absent parameter curve makes the text read "no_pcurve".
  print(file, coedge->sense() == REVERSED ? " rev on " : " fwd on ", shown(bl_debug_edge, coedge->edge(), address_only),
        coedge->geometry() ? " " : " no_", "pcurve Partner: ", shown(bl_debug_coedge, coedge->partner(), address_only));
  if (level < detailed) return;
  if (ATT_BL_SEG const* segment = find_seg_attrib(coedge)) print_segment(*segment, file);
  if (find_cap_att(coedge)) print(file, "\n\tCap Face: ", shown(bl_debug_face, cap_face_of(coedge), address_only));
}

void bl_debug_loop(LOOP const* loop, int level, FILE* file) {
  if (!introduce("L", loop, level, file)) return;
  // The coedge names its edge by address only, so the edge is printed in front of it at the loop's
  // level to show the geometry.
  for (COEDGE const* coedge : coedges_of(loop)) {
    print(file, "\n", shown(bl_debug_edge, coedge->edge(), level), "\n", shown(bl_debug_coedge, coedge, level));
  }
}

void bl_debug_face(FACE const* face, int level, FILE* file) {
  if (!introduce("F", face, level, file)) return;
  std::string const kind = face->geometry() ? face->geometry()->equation().type_name() : "geometryless";
  // Deletion and cap marks belong to the brief line, so they show in every listing that goes
  // beyond addresses.
  print(file, " ", kind.c_str(), marked_for_deletion(face) ? " delete" : "", find_cap_att(face) ? " cap" : "");
  if (ATTRIB_EXPBLEND const* blend = find_expblend_attrib(face)) {
    print(file, " [", shown(bl_debug_attrib, blend->imp_blend(), brief));
    print_neighbours("] Prev:", blend->prev_faces(), file);
    print_neighbours(" Next:", blend->next_faces(), file);
  }
  if (level < detailed) return;
  print(file, "\n{");
  // Loops are printed one level lower. A face at detailed (2) shows its coedges briefly, without
  // segments; only exhaustive (3) hands 2 to the loops and so brings out segments and cap faces.
  for (LOOP const* loop : loops_of(face)) print(file, "\n", shown(bl_debug_loop, loop, level - 1));
  print(file, "\n}");
}

void bl_debug_body(BODY const* body, int level, FILE* file) {
  if (!introduce("B", body, level, file)) return;
  for (LUMP const* lump : lumps_of(body)) {
    introduce("\nLU", lump, level, file);
    for (SHELL const* shell : shells_of(lump)) {
      introduce("\nS", shell, level, file);
      for (FACE const* face : faces_of(shell)) {
        // At the detailed level only faces that carry a blend attribute are printed in full, the
        // others on a single line. Above it all are in full, below it none.
        bool const in_full = level > detailed || (level == detailed && find_expblend_attrib(face));
        print(file, "\n", shown(bl_debug_face, face, in_full ? exhaustive : brief));
      }
    }
  }
}

void bl_debug_surface(surface const* sf, int level, FILE* file) {
  if (!introduce("srf", sf, level, file)) return;
  print(file, " ");
  // Below the detailed level the type and the parameter ranges suffice, as the complete data of a
  // spline surface can be very long.
  level < detailed ? print_outline(*sf, file) : print(file, *sf);
}

void debug_pc(point_cur const& pc, bool in_full, FILE* file) {
  if (in_full) print(file, "\t");
  if (pc.is_point()) return print(file, "point (", pc.pos(), ")");
  // Being a curve and having one are tested separately, so a curve entry with a null pointer is
  // reported as unset and not dereferenced.
  if (!pc.is_curve() || !pc.cur()) return print(file, "point_cur unset");
  in_full ? print(file, *pc.cur()) : print(file, pc.cur()->type_name().c_str(), " [", pc.cur()->param_range(), "]");
}

void bl_debug_ffblend_geom(ffblend_geom const* geom, int level, FILE* file) {
  if (!introduce("fbg", geom, level, file)) return;
  // The object has a name so that it lives until the function returns; a temporary would be gone
  // before the first part is printed.
  option_scope const with_spline_data(brief_debug, 0, level > detailed);
  bool const in_full = level >= detailed;
  auto const print_part = [&](char const* title, point_cur const& part) {
    print(file, title, in_full ? "\n" : "");
    debug_pc(part, in_full, file);
  };
  print_part("\n  Spine: ", geom->spine);
  print_part("\n  Left: ", geom->left_spring);
  print_part("\n  Right: ", geom->right_spring);
  print(file, "\n  Surface: ");
  // A missing surface takes the first branch at any level, because print_outline dereferences its
  // argument.
  in_full || !geom->blend_surf ? print(file, or_null(geom->blend_surf)) : print_outline(*geom->blend_surf, file);
}

void bl_debug_bl_point_curve(bl_point_curve const* pc, int level, FILE* file) {
  if (!introduce("pc", pc, level, file)) return;
  // Without a curve the object stands for a point, and its position takes the place of the type
  // name.
  pc->cur() ? print(file, " ", pc->cur()->type_name().c_str(), " ") : print(file, " (", pc->point(), ") ");
  print(file, "[", pc->param_range(), "] ", pc->periodic() ? "periodic" : "non-periodic");
  if (level >= detailed && pc->cur()) print(file, "\n", *pc->cur());
}

void bl_debug_segend(segend const* section, int level, FILE* file) {
  if (!introduce("seg", section, level, file)) return;
  if (level >= detailed) return print(file, *section);
  print(file, " Pos: (", section->spine_pos, ") Dir: <", section->spine_dir, ">");
}

void bl_debug_bl_cont(bl_containment containment, int, FILE* file) {
  constexpr char const* names[] = {"out", "on", "in", "unk"};
  // The names are indexed by the enumerator's value, so their order must follow the enumeration.
  // The cast turns a negative value into a huge one, which makes the single comparison catch both
  // ends: -1 and 4 both print "?!?".
  print(file, static_cast<std::size_t>(containment) < std::size(names) ? names[containment] : "?!?");
}

void bl_debug_blend_int(blend_int const* contact, int level, FILE* file) {
  if (!introduce("int", contact, level, file)) return;
  print(file, " ", contact->param());
  if (level < detailed) return;
  // The pair in front of the brackets is the global containment before and after the contact, the
  // pair inside them the contact's own.
  print(file, " (", contact->point(), ") ", shown(bl_debug_bl_cont, contact->global_before(), level), "-",
        shown(bl_debug_bl_cont, contact->global_after(), level), " [",
        shown(bl_debug_bl_cont, contact->before(), level), "-", shown(bl_debug_bl_cont, contact->after(), level), "]",
        contact->boundary() ? " (b)" : "", contact->shadow_capping_coed() ? " (w)" : "");
}

void bl_debug_support_entity(support_entity const* support, int level, FILE* file) {
  if (!introduce("sup", support, level, file)) return;
  print(file, " [", shown(bl_debug_entity, support->entity, brief), support->reversed ? "] rev" : "] fwd");
  if (level < detailed) return;
  // Contacts are printed in detail whatever the caller's level, since this point is reached only
  // from detailed upwards.
  for (blend_int const* contact : support->contacts())
    print(file, "\n    ", shown(bl_debug_blend_int, contact, detailed));
}

void bl_debug_bl_ent_list(bl_ent_list const* option, int level, FILE* file) {
  if (!introduce("ent", option, level, file)) return;
  ENTITY const* entity = option->entity;
  print(file, " [", shown(bl_debug_entity, entity, level >= detailed ? brief : address_only), "]");
  // The entity's type decides which parameter is meaningful: one value on an edge or coedge, a
  // pair on a face. A vertex needs none, and anything else is marked with a question mark.
  if (is_EDGE(entity) || is_COEDGE(entity)) {
    print(file, " at ", option->par.t());
  } else if (is_FACE(entity)) {
    print(file, " at (", option->par.uv, ")");
  } else if (!is_VERTEX(entity)) {
    print(file, " at ?");
  }
  print(file,
        !option->is_cap()                  ? " rollon"
        : option->kind == bl_option_univex ? " univex"
                                           : " non-uvx",
        option->preferred ? " (pref'd)" : "");
}

void bl_debug_bl_ent_lists(bl_ent_list const* options, int level, FILE* file) {
  // Follows the next pointers, so an empty list prints nothing.
  for (; options; options = options->next) print_listed_option(options, level, file);
}

void bl_debug_bl_ent_lists(std::span<bl_ent_list* const> options, int level, FILE* file) {
  for (bl_ent_list const* option : options) {
    // The first null ends the list, so an array may have unused slots at its end: of {a, null, b}
    // only a is printed.
    if (!option) return;
    print_listed_option(option, level, file);
  }
}

void bl_debug_bl_end_cond(bl_end_condition condition, int, FILE* file) { print(file, end_condition_name(condition)); }

void bl_debug_blend_edge(blend_edge const* edge, int level, FILE* file) {
  if (!introduce("edge", edge, level, file)) return;
  print(file, edge->sense == REVERSED ? " rev " : " fwd ", shown(bl_debug_edge, edge->edge, brief));
}

void bl_debug_blend_seq(blend_seq const* seq, int level, FILE* file) {
  if (!introduce("seq", seq, level, file)) return;
  // Nodes and edges are given as addresses to keep the line short. A sequence without a last edge
  // is the one reported as periodic.
  print(file, " Start: ", shown(bl_debug_blend_node, seq->start_node, address_only),
        " End: ", shown(bl_debug_blend_node, seq->end_node, address_only),
        " First: ", shown(bl_debug_blend_edge, seq->first, address_only),
        " Last: ", shown(bl_debug_blend_edge, seq->last, address_only), seq->last ? "" : " PERIODIC");
  if (level < detailed) return;
  for (blend_edge const* edge : seq->edges()) print(file, "\n\t", shown(bl_debug_blend_edge, edge, brief));
}

void bl_debug_blend_seq_end(blend_seq_end const& end, int, FILE* file) {
  print(file, end.end ? "End of " : "Start of ", shown(bl_debug_blend_seq, end.seq, address_only));
  // The flag picks the edge at that end: the last one for the end, the first one for the start. A
  // null sequence has already printed as seq0 and has no edge to name.
  if (end.seq)
    print(file, " [", shown(bl_debug_blend_edge, end.end ? end.seq->last : end.seq->first, address_only), "]");
}

void bl_debug_blend_node(blend_node const* node, int level, FILE* file) {
  if (!introduce("node", node, level, file)) return;
  print(file, node->kind == bl_node_patch ? " patch " : " mitre ", shown(bl_debug_vertex, node->vertex, brief));
  // The brief form names just the first end and leaves the walk over the others to the detailed
  // form.
  if (level < detailed) return print(file, " ", shown(bl_debug_blend_seq_end, node->first_end, brief));
  std::vector<blend_seq_end> const ends = node->ends();
  for (blend_seq_end const& end : ends) print(file, "\n\t", shown(bl_debug_blend_seq_end, end, brief));
  // The ends should lead on from one to the next. No ends at all, or a last one whose link has no
  // sequence, gets the error mark.
  if (ends.empty() || !ends.back().link().seq) print(file, " ***ERROR?\?***");
}

void bl_debug_blend_graph(blend_graph const* graph, int level, FILE* file) {
  if (!introduce("graph", graph, level, file)) return;
  if (!graph->seqs) print(file, "\n  No sequences");
  // Sequences and nodes form two separate lists, each chained through next. Both are printed at
  // the graph's own level, so a detailed graph also lists the edges of each sequence and the ends
  // of each node.
  for (blend_seq const* seq = graph->seqs; seq; seq = seq->next)
    print(file, "\n  ", shown(bl_debug_blend_seq, seq, level));
  if (!graph->nodes) print(file, "\n  No nodes");
  for (blend_node const* node = graph->nodes; node; node = node->next) {
    print(file, "\n  ", shown(bl_debug_blend_node, node, level));
  }
}

void bl_note_file_and_line(char const* file, int line) {
  if (!file) return;
  // Without a separator find_last_of returns npos, and adding one wraps to 0, which keeps the
  // whole name. For "a/b.cpp" the separator is at 1, so the name starts at 2.
  std::size_t const name_start = std::string_view(file).find_last_of("/\\") + 1;
  // The line is left open after the tab so that the text from bl_issue_warning follows on it.
  std::fprintf(stderr, "\n%s(%d):\tWARNING:\t", file + name_start, line);
}

// Takes a format and arguments as printf does, and they must match in number and type, for
// vfprintf can't check them. The two newlines close the line begun by bl_note_file_and_line.
void bl_issue_warning(char const* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  std::fputs("\n\n", stderr);
}

}  // namespace qel
