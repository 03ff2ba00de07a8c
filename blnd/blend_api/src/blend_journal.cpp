/*
 * Writes calls of the blend API to a journal as Scheme text: a heading, a definition for each
 * argument that is kept, then a command that uses the defined names. The functions build this
 * through the local class record, whose constructor opens the entry and whose destructor closes
 * it. A chain on an unnamed record therefore ends its entry with the statement, while a named one
 * stays open to the end of the function. A name given to define has to be spelt the same in the
 * command text, as nothing else ties the two together.
 */
#include "blnd/blend_api/blend_journal.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/model/api_options.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

// If there is a source journal, it receives the state held here in exchange for its own, which
// then goes with this object.
BlndJournal::~BlndJournal() {
  if (source_journal) std::swap(*source_journal, static_cast<OrvoJournal&>(*this));
}

// A failed lookup gives a negative number, which becomes 0 here. The result is thus never
// negative, but 0 may stand for the first entity or for one that was not found.
int BlndJournal::get_entity_number(ENTITY const* entity, ENTITY_LIST const& list) {
  return std::max(list.lookup(entity), 0);
}

namespace {

// One record, from its heading to its end. Without a name it continues the previous one.
class record {
 public:
  record(char const* name, OrvoOptions* options)
      : options_(options), journal_(options ? options->get_journal() : unnamed_) {
    name ? journal_.start_api_journal(name) : journal_.resume_api_journal();
  }
  ~record() { journal_.end_api_journal(); }

  // The type of the value picks the overload of write, and so the form in which it appears in the
  // script.
  template <class Value>
  record& define(char const* name, Value const& value) {
    write(name, value);
    return *this;
  }

  // Defined, and shown in red.
  template <class Value>
  record& highlight(char const* name, Value const& value) {
    // The definition has to come first, because the colour command refers to the name.
    return define(name, value).colour(name);
  }
  record& colour(std::string const& name) { return text("(entity:set-color " + name + " 1)\n"); }

  // The text is passed as an argument and not as the format, so a percent sign in it is printed as
  // it stands.
  record& text(std::string const& text) {
    orvo_fprintf(journal_.file(), "%s", text.c_str());
    return *this;
  }

  // The options take the place of the %s. Defining them may write a line of its own first.
  record& command(std::string line) {
    // Takes the last %s in the line, so text put in before it does not matter. A line without one
    // makes replace throw std::out_of_range, since rfind then gives npos.
    line.replace(line.rfind("%s"), 2, journal_.write_orvo_options_nd(options_));
    return text(line);
  }

 private:
  // Pointers to EDGE, VERTEX or BODY come here because a conversion to a base class outranks one
  // to bool. That needs the full class definition: with a mere forward declaration the pointer
  // would be written as a logical value.
  void write(char const* name, ENTITY const* entity) { journal_.write_ENTITY(name, entity); }
  void write(char const* name, ENTITY_LIST const& list) { journal_.write_ENTITY_LIST(name, list); }
  void write(char const* name, double value) { journal_.write_float_to_scm(name, value); }
  void write(char const* name, bool value) { journal_.write_logical_to_scm(name, value); }
  void write(char const* name, QELvector const& vector) { journal_.write_vector_to_scm(name, vector); }
  void write(char const* name, QELposition const& position) { journal_.write_position_to_scm(name, position); }

  OrvoOptions* options_;
  // The journal is built from this one when there are no options. It has to be declared before
  // journal_, as members are built in this order and destroyed in the reverse one.
  OrvoJournal unnamed_;
  BlndJournal journal_;
};

// Null for a null attribute, so the callers need no test of their own.
ENTITY const* owner_of(ENTITY const* attribute) { return attribute ? attribute->owner() : nullptr; }

}  // namespace

// The procedure's name is not used, so the journal shows only the notice.
void J_api_not_available(char const*, OrvoOptions* options) {
  record(nullptr, options).text("; Sorry. Journal procedure not available.\n");
}

// The command names the variables and not their values: with a radius of 2 the script first
// defines radius as 2, and the command then says radius. Whoever replays the script can change the
// definition alone.
void J_api_set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback, double end_setback,
                            OrvoOptions* options) {
  record("api_set_const_rounds", options)
      .define("entityList", edges)
      .define("radius", radius)
      .define("start_setback", start_setback)
      .define("end_setback", end_setback)
      .command("(blend:const-rad-on-edge entityList radius start_setback end_setback %s)\n");
}

void J_api_set_const_chamfers(ENTITY_LIST const& edges, double left_offset, double right_offset, double start_setback,
                              double end_setback, OrvoOptions* options) {
  record("api_set_const_chamfers", options)
      .define("entityList", edges)
      .define("left_offset", left_offset)
      .define("right_offset", right_offset)
      .define("start_setback", start_setback)
      .define("end_setback", end_setback)
      .command("(blend:chamfer-on-edge entityList left_offset right_offset start_setback end_setback %s)\n");
}

void J_api_set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback,
                          double end_setback, OrvoOptions* options) {
  record("api_set_var_blends", options)
      .define("entityList", edges)
      .define("start_radius", start_radius)
      .define("end_radius", end_radius)
      .define("start_setback", start_setback)
      .define("end_setback", end_setback)
      .command("(blend:var-rad-on-edge entityList start_radius end_radius start_setback end_setback %s)\n");
}

void J_api_set_vblend(VERTEX const* vertex, double bulge, double setback, vblend_kind kind, OrvoOptions* options) {
  // The kind is the index into both tables, so their order has to follow the values of
  // vblend_kind. A new kind needs an entry in each.
  constexpr char const* names[] = {"api_set_vblend", "api_set_vblend_auto", "api_set_vblend_autoblend"};
  constexpr char const* words[] = {"vblend", "autosetback", "autoblend"};

  record entry(names[static_cast<int>(kind)], options);
  entry.define("vertex", vertex).define("bulge", bulge);
  // Here the numbers themselves go into the command, beside the definitions. A bulge of 1 and a
  // setback of 2 give "bulge" 1 "setback" 2 "vblend" for the plain kind. The other two kinds leave
  // the setback out of both the definitions and the command.
  std::string line = "(blend:vertex vertex \"bulge\" " + OrvoJournal::number_text(bulge);
  if (kind == vblend_kind::vblend) {
    entry.define("setback", setback);
    line += " \"setback\" " + OrvoJournal::number_text(setback);
  }
  entry.command(line + " \"" + words[static_cast<int>(kind)] + "\" %s)\n");
}

void J_api_fix_blends(ENTITY_LIST const& entities, OrvoOptions* options) {
  record("api_fix_blends", options).define("entityList", entities).command("(blend:network entityList %s)\n");
}

void J_api_delete_blends(ENTITY_LIST const& entities, OrvoOptions* options) {
  record("api_delete_blends", options).define("entity", entities.first()).command("(blend:delete entity %s)\n");
}

// The command takes an entity, so the owner of the first attribute is written and not the
// attribute itself.
void J_api_do_one_blend(ENTITY_LIST const& attributes, OrvoOptions* options) {
  record("api_do_one_blend", options)
      .define("the_entity", owner_of(attributes.first()))
      .command("(blend:ss-sheet the_entity %s)\n");
}

// The result is named sheet_body, which the command of J_api_complete_blends reads later. The name
// can only be changed in both places together.
void J_api_make_blend_sheet(ENTITY_LIST const& entities, OrvoOptions* options) {
  record("api_make_blend_sheet", options)
      .highlight("entity_list", entities)
      .command(" (define sheet_body (blend:make-sheet entity_list %s))\n");
}

// Defines sheet_body from its own argument, adds blank_body and names its result wire_body. These
// are the three variables that J_api_complete_blends relies on.
void J_api_make_blend_wire(BODY const* sheet, BODY const* blank, OrvoOptions* options) {
  record("api_make_blend_wire", options)
      .highlight("sheet_body", sheet)
      .define("blank_body", blank)
      .command(" (define wire_body (blend:make-wire sheet_body blank_body %s))\n");
}

// Has no entities to define. It continues the previous record and uses the variables that the
// sheet and wire entries have left in the script, so it makes sense only after those.
void J_api_complete_blends(OrvoOptions* options) {
  record(nullptr, options)
      .text(";+-----------------  api_complete_blends ---------------+\n")
      .text(";This API journal must be preceded by make-sheet and make-wires\n")
      .command("(define resultBody (blend:complete wire_body sheet_body blank_body %s)) \n");
}

void J_api_blend_graph(ENTITY const* entity, OrvoOptions* options) {
  record("api_blend_graph", options)
      .define("in_entity", entity)
      .command("(define resultList (blend:get-network in_entity %s))\n");
}

void J_api_smooth_edge_seq(EDGE const* edge, OrvoOptions* options) {
  record("api_smooth_edge_seq", options)
      .define("edge", edge)
      .command("(define edgeList (blend:get-smooth-edges edge %s))\n");
}

// The command gives one list, and the lines after it name its items 0, 1 and 2. They have to
// follow the command, since they read resultList.
void J_api_smooth_edges_to_curve(ENTITY_LIST const& edges, OrvoOptions* options) {
  record("api_smooth_edges_to_curve", options)
      .define("edgeList", edges)
      .command("(define resultList (blend:smooth-edges-to-curve edgeList %s))\n")
      .text("(define calibrationCurve (list-ref resultList 0))\n")
      .text("(define firstEdge (list-ref resultList 1))\n")
      .text("(define lastEdge (list-ref resultList 2))\n");
}

// The blend is written as the entity that owns it, which the command takes together with the
// parameter. The last line makes an edge from the resulting curve and so has to come after the
// command.
void J_api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, OrvoOptions* options) {
  record("api_make_blend_cross_curve", options)
      .text("(view:delete)\n")
      .text("(view:dl 0 0 500 500)\n")
      .highlight("edge", owner_of(blend))
      .define("param", param)
      .command("(define resultCurve (blend:make-cross-curve edge param %s))\n")
      .text("(define edgeFromCurve (edge:from-curve resultCurve)) \n");
}

void J_api_blend_edges(ENTITY_LIST const& edges, double radius, OrvoOptions* options) {
  record("api_blend_edges", options)
      .highlight("edge_list", edges)
      .define("radius", radius)
      .command("(define resultBody (solid:blend-edges edge_list radius %s))\n");
}

void J_api_chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range, OrvoOptions* options) {
  record("api_chamfer_edges", options)
      .highlight("edge_list", edges)
      .define("left_range", left_range)
      .define("right_range", right_range)
      .command("(define resultBody (solid:chamfer-edges edge_list left_range right_range %s))\n");
}

void J_api_chamfer_vertices(ENTITY_LIST const& vertices, double offset, bool straight, OrvoOptions* options) {
  record("api_chamfer_vertices", options)
      .highlight("vertex_list", vertices)
      .define("offset", offset)
      .define("straight", straight)
      .command("(define resultBody (solid:chamfer-vertices vertex_list offset straight %s))\n");
}

void J_api_chamfer_vertex(VERTEX const* vertex, double offset, QELvector const& normal, OrvoOptions* options) {
  record("api_chamfer_vertex", options)
      .highlight("vertex", vertex)
      .define("offset", offset)
      .define("normal", normal)
      .command("(define resultBody (solid:chamfer-vertex vertex offset normal %s))\n");
}

// The second and third offsets are written only if their edge is given, while offset1 is written
// even without edge1. With edge1 and edge2 but no edge3, the command reads vertex offset1 edge1
// offset2 edge2 straight.
void J_api_chamfer_vertex(VERTEX const* vertex, double offset1, EDGE const* edge1, double offset2, EDGE const* edge2,
                          double offset3, EDGE const* edge3, bool straight, OrvoOptions* options) {
  record entry("api_chamfer_vertex", options);
  entry.highlight("vertex", vertex);
  ENTITY_LIST const all_edges(edges_of(get_owner(vertex)));
  std::string line = "(define resultBody (solid:chamfer-vertex vertex ";

  // Both helpers write their definition at once but only add the name to the pending command. So
  // all definitions stand before the command, and the names in it keep the order of the calls.
  auto const add_offset = [&](char const* name, double offset) {
    entry.define(name, offset);
    line += name + std::string(" ");
  };
  auto const add_edge = [&](std::string const& name, EDGE const* edge) {
    // An edge is written as its index among all edges of the vertex's owner: the one at index 4
    // becomes a list-ref with 4. The index holds only while that list keeps its order.
    std::string const number = std::to_string(BlndJournal::get_entity_number(edge, all_edges));
    entry.text("(define " + name + " (list-ref (entity:edges entityOwner) " + number + "))\n").colour(name);
    line += name + " ";
  };

  add_offset("offset1", offset1);
  if (edge1) add_edge("edge1", edge1);
  if (edge2) {
    add_offset("offset2", offset2);
    add_edge("edge2", edge2);
  }
  if (edge3) {
    add_offset("offset3", offset3);
    add_edge("edge3", edge3);
  }
  entry.define("straight", straight).command(line + "straight %s))\n");
}

void J_api_make_flat_on_faces(QELposition const& point, double offset, QELunit_vector const* normal, FACE* const* faces,
                              int nface, BODY const* body, OrvoOptions* options) {
  record entry("api_make_flat_on_faces", options);
  entry.define("point", point).define("offset", offset);

  // No face array, or as many faces as the body has, means the whole body. On a body of six faces,
  // nface 6 writes the body and nface 2 a list of two faces. The faces are not counted if the
  // array is null.
  bool const whole_body = !faces || std::ssize(faces_of(body)) == nface;
  if (whole_body) {
    entry.define("body", body);
  } else {
    // A negative count gives an empty list and not an invalid range.
    entry.highlight("face_list", ENTITY_LIST(std::vector(faces, faces + std::max(nface, 0))));
  }
  if (normal) entry.define("normal", *normal);
  entry.command(std::string(" (define resultBody (solid:flat-on-face point offset ") + (normal ? "normal" : " ") + " " +
                (whole_body ? "body" : "face_list") + " %s))\n");
}

// Empty if there is no section or if its form is neither of the two named here, so the command
// then simply goes without these words. Otherwise the form is followed by the left and the right
// value.
std::string cross_section_words(var_cross_section const* section) {
  if (!section) return "";
  char const* const word = section->form() == shape_thumbweights      ? "'thumbweights "
                           : section->form() == shape_rounded_chamfer ? "'rounded-chamfer "
                                                                      : nullptr;
  if (!word) return "";
  return word + OrvoJournal::number_text(section->left_value()) + " " +
         OrvoJournal::number_text(section->right_value()) + "\n";
}

// The command picks the two entities out of ent_list by index, so first has to stay ahead of
// second. The help position appears in both the definitions and the command, or in neither. The
// casts only serve to fill the list, which takes pointers to non-const.
void J_api_set_ee_cr_blend(ENTITY const* first, ENTITY const* second, bool convex,
                           opt_ref<QELposition const> help_position, double radius, OrvoOptions* options) {
  record entry("api_set_ee_cr_blend", options);
  entry.define("ent_list", ENTITY_LIST{const_cast<ENTITY*>(first), const_cast<ENTITY*>(second)})
      .text("(define vRadius (tvx:const-rad " + OrvoJournal::number_text(radius) + "))\n");
  if (help_position) entry.define("help_position", *help_position);
  entry.define("convexity", convex)
      .command(std::string("(define resultBody (tvx:ent-ent-blend \n(list-ref ent_list 0)\n (list-ref ent_list 1)\n "
                           "vRadius\n") +
               (help_position ? " help_position\n" : "") + " convexity\n%s))\n")
      .text("(blend:fix resultBody) ; <-optional (not called by the api)\n");
}

void J_api_set_ee_vr_blend(ENTITY const* first, ENTITY const* second, bool convex,
                           opt_ref<QELposition const> help_position, curve const& defining_curve,
                           var_cross_section const* section, OrvoOptions* options) {
  record entry("api_set_ee_vr_blend", options);
  entry.define("ent_list", ENTITY_LIST{const_cast<ENTITY*>(first), const_cast<ENTITY*>(second)});
  if (help_position) entry.define("help_position", *help_position);
  entry.define("convexity", convex);
  // The curve is journaled by way of a temporary edge, which belongs to this function and is
  // deleted as soon as it has been written.
  EDGE* edge = nullptr;
  if (api_make_edge_from_curve(&defining_curve, edge).ok()) {
    entry.define("def_edge", static_cast<ENTITY const*>(edge));
    api_del_entity(edge);
  }
  entry.command(std::string("(define resulBody (tvx:ent-ent-blend\n (list-ref ent_list 0)\n (list-ref ent_list 1)\n "
                            "vRadius\n") +
                (help_position ? " help_position\n" : "") + " convexity\ndef_edge\n" + cross_section_words(section) +
                "%s))\n");
}

// The transition goes into the command as a bare number. It could not be passed to define, as an
// int converts equally well to double and to bool and the overloads of write would be ambiguous.
void J_api_set_inst_blend(ENTITY const* entity, int transition, opt_ref<QELposition const> position,
                          OrvoOptions* options) {
  record entry("api_set_inst_blend", options);
  entry.define("in_entity", entity);
  if (position) entry.define("pos", *position);
  entry.command("(tvx:set-instruction in_entity " + std::to_string(transition) + " " + (position ? "pos " : "") +
                " %s)\n ");
}

}  // namespace qel
