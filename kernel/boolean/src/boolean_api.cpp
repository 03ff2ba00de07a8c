/*
 * Combines a tool body with a blank body, leaving the result in the blank, and offers imprinting,
 * slicing and the intersection of two single faces on the same machinery. A whole Boolean
 * intersects the bodies into a graph, which combine imprints, sorts into kept and dropped pieces,
 * and joins, before the result is checked. The selective form spreads this over calls:
 * api_boolean_start, then api_selectively_intersect as often as needed, then one of the
 * completions. Between those calls the state lives in selective_tool, selective_blank and the
 * ATTRIB_OPEN_BOOLEAN on the graph, while int_graph shows callers the graph in progress.
 */
#include "kernel/boolean/boolean_api.hpp"

#include "kernel/base/fine_resolution.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/version.hpp"
#include "kernel/boolean/src/imprint.hpp"
#include "kernel/boolean/src/self_contacts.hpp"
#include "kernel/boolean/src/stage_one.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/primitives.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

// On the graph of the selective Boolean in progress, which its caller may delete and a roll-back may take away.
class ATTRIB_OPEN_BOOLEAN : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_OPEN_BOOLEAN, ATTRIB_SYS, "open_boolean");

 public:
  explicit ATTRIB_OPEN_BOOLEAN(BODY* graph = nullptr, std::vector<face_pair> given = {})
      : ATTRIB_SYS(graph), pairs(std::move(given)) {
    // An attribute made without a graph must not displace the one that is open.
    if (graph) current = this;
  }

  void lose() override {
    forget();
    ATTRIB_SYS::lose();
  }
  void roll_notify(BULLETIN_TYPE change, ENTITY*) override {
    // Rolling back the creation takes the attribute away, and rolling back a deletion brings it
    // back, so current follows the model in both directions without help from the API functions.
    if (change == CREATE_BULLETIN) forget();
    if (change == DELETE_BULLETIN) current = this;
  }
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

  static inline ATTRIB_OPEN_BOOLEAN* current = nullptr;
  // The pairs intersected so far. The next api_selectively_intersect needs them because it builds
  // its graph anew from all of them.
  std::vector<face_pair> pairs;

 private:
  void forget() const {
    // An older attribute may go after a newer one has become current, and must not clear that.
    if (current == this) current = nullptr;
  }
};
QEL_ENTITY_NAMES(ATTRIB_OPEN_BOOLEAN);
QEL_ENTITY_DEFINE(ATTRIB_OPEN_BOOLEAN);

namespace {

// Null while no selective Boolean is under way. It is set together with selective_blank, and
// open_graph and api_selectively_intersect test this one for both.
BODY* selective_tool = nullptr;
BODY* selective_blank = nullptr;

void drop_open_graph() {
  if (ATTRIB_OPEN_BOOLEAN::current) delete_entity(ATTRIB_OPEN_BOOLEAN::current->owner());
  int_graph = nullptr;
}

BODY* open_graph() {
  // Both are tested because the caller may have deleted the graph although the Boolean was
  // started.
  if (!selective_tool || !ATTRIB_OPEN_BOOLEAN::current) sys_error(BOOL_NOT_STARTED);
  return static_cast<BODY*>(ATTRIB_OPEN_BOOLEAN::current->owner());
}

void check_up_to_date(BODY const* graph) {
  check_entity(selective_tool);
  check_entity(selective_blank);
  if (!is_up_to_date(graph)) sys_error(BOOL_INCONSISTENT_GRAPH);
}

// Whatever its outcome, a completion ends the selective Boolean.
outcome close_selective(outcome const& result) {
  // The argument has been evaluated by now, so the completion itself still ran with both bodies
  // set.
  selective_tool = selective_blank = nullptr;
  drop_open_graph();
  return result;
}

void bring_together(BODY* tool, BODY const* blank) {
  // The two must be distinct, since one is changed into the result while the other is used up.
  if (!is_BODY(tool) || !is_BODY(blank) || tool == blank) sys_error(BOOL_NO_BODY);
  if (!(get_owner_transf(tool) == get_owner_transf(blank))) change_body_trans(tool, blank->transform());
}

// The accepted types are those from UNION to SUBTRACTION, so the order of the enumerators matters
// here.
void check_type(BOOL_TYPE type) { check_range(UNION, SUBTRACTION, type, "type"); }

void merge_away(ENTITY_LIST const& edges) {
  ENTITY_LIST vertices;
  merge_edge_list(edges, vertices);
  for (EDGE* edge : edges.array<EDGE>()) {
    // An edge left without coedges bounds nothing any more.
    if (!edge->coedge()) edge->lose();
  }
  // A closed edge that has been cut no longer needs the vertex that it had.
  for (VERTEX const* vertex : vertices.array<VERTEX>()) {
    // Say a closed edge with its vertex at V is cut at P, giving the edges V-P and P-V. Only P
    // lies on the imprinted edges, so V is reached here as the other end and can be merged too.
    for (EDGE const* edge : edges_around(vertex)) vertices.add(edge->other_vertex(vertex));
  }
  ENTITY_LIST removed;
  merge_vertex_list(vertices, nullptr, removed);
}

// Returns the faces of the result along which the two met.
ENTITY_LIST combine(BODY* graph, BODY* tool, BODY* blank, BOOL_TYPE type, bool through_contact = false) {
  ENTITY_LIST edges = imprint_graph(graph, type);
  if (through_contact) record_all_fans(edges);
  ATTRIB_INTGRAPH const* const shells = find<ATTRIB_INTGRAPH>(graph);
  // The shell list belongs to an attribute of the graph, so the graph may be lost only after this
  // stage.
  bool_stage_three(tool, blank, edges, shells ? shells->sl_list() : nullptr, type);
  graph->lose();
  bool_stage_four(edges, blank);
  ENTITY_LIST faces;
  // The faces are gathered while the edges still lie between them; merging may take those edges
  // away.
  for (ENTITY const* edge : edges) faces.add(faces_of(edge));
  merge_away(edges);
  return faces;
}

// A cut along a line where a body touches itself leaves faces, or parts of them, that have no width.
bool is_sound_around(BODY const* body, ENTITY_LIST faces) {
  for (FACE* face : faces.array<FACE>()) {
    // The list was gathered before merging, so it can name faces that are lost by now. It is
    // passed by value so that this pruning stays local.
    if (face->is_lost() || many_loops_of(face)) faces.remove(face);
  }
  return check_surroundings(body, faces).ok();
}

// Before, a Boolean that failed was not tried again.
bool failures_are_resolved_finer() { return version_at_least(17, 0, 0); }

struct solids_combined {
  ENTITY_LIST cut_faces;  // of the result, along which the two met
  bool may_be_wrong_elsewhere;
};

solids_combined combine_solids(BODY* tool, BODY* blank, BOOL_TYPE type) {
  // Half-spaces may cut, but leave no solid of their own.
  bool const is_endless = !get_body_box(tool).finite() || !get_body_box(blank).finite();
  auto const [graph, is_doubtful] = intersect_whole_bodies(tool, blank);
  // A doubtful intersection counts twice: combine then records the fans at the edges, and the
  // check covers the whole body instead of the surroundings of the cut.
  return {combine(graph, tool, blank, type, is_doubtful), is_doubtful || is_endless};
}

void check_combined(BODY const* body, solids_combined const& made) {
  if (!(made.may_be_wrong_elsewhere ? check_body_validity(body).ok() : is_sound_around(body, made.cut_faces)))
    sys_error(BOOL_INVALID_RESULT);
}

BODY* sheet_in_world(FACE const* face) {
  auto* const copy = static_cast<FACE*>(copy_entity_contents(face));
  // The copy leaves its body's transform behind, so the placement is applied to the geometry.
  // Faces of differently placed bodies thus come into one space.
  if (QELtransf const placement = get_owner_transf(face); !placement.identity()) transform_entity(copy, placement);
  return make_sheet_body(copy);
}

// Makes an ordinary wire body of a graph.
void hang_wires_in_shell(BODY* graph) {
  auto* const shell = new SHELL();
  for (WIRE* wire : wires_of(graph)) {
    for (EDGE* edge : graph_edges_of(wire)) {
      strip_imprint_records(edge);
      // These name entities of the two intersected bodies, which an ordinary wire body must not
      // refer to.
      for (VERTEX const* vertex : {edge->start(), edge->end()}) lose_attribs<ATTRIB_INTVERT>(vertex);
    }
    wire->set_shell(shell);
  }
  // The shell takes over the first wire before the graph lets go of it; otherwise the wires would
  // be out of reach.
  shell->set_wire(graph->wire());
  graph->set_wire(nullptr);
  graph->set_lump(new LUMP(shell));
  graph->lump()->set_body(graph);
  lose_attribs<ATTRIB_INTGRAPH>(graph);
}

}  // namespace

// Only forgets the pointers and deletes nothing. ATTRIB_OPEN_BOOLEAN::current stays as it is, but
// open_graph refuses to work without selective_tool.
selective_boolean_scope::~selective_boolean_scope() { selective_tool = selective_blank = int_graph = nullptr; }

outcome api_boolean(BODY* tool, BODY* blank, BOOL_TYPE type, OrvoOptions* options) {
  outcome const result = api_frame(
      "api_boolean", options,
      [&] {
        check_body(tool);
        check_body(blank);
        check_type(type);
      },
      [&] {
        bring_together(tool, blank);
        for (BODY const* body : {tool, blank}) {
          // A body with neither lump nor wire passes as an empty operand; sheets and wires do not.
          if ((body->lump() || body->wire()) && !is_solid_body(body)) sys_error(BOOL_NOT_SOLID);
        }
        // The block turns an error into an outcome, so that a failure can be followed by a second
        // try. That try uses the same tool and blank and so relies on the failed block having been
        // undone.
        outcome const made = bulletin_block([&] { check_combined(blank, combine_solids(tool, blank, type)); });
        if (made.ok()) return;
        bool const may_be_finer =
            failures_are_resolved_finer() && may_resolve_finer() && !is_tolerant(tool) && !is_tolerant(blank);
        // Raises the first error, so what follows runs only when a finer try is allowed.
        if (!may_be_finer) check_outcome(made);
        outcome const made_finely = bulletin_block([&] {
          solids_combined made_so;
          {
            // The finer tolerance ends with these braces, so the result is checked at the usual
            // one.
            tolerance_scope const fine(QELresabs, finest_resolution);
            made_so = combine_solids(tool, blank, type);
          }
          check_combined(blank, made_so);
        });
        // When both tries fail, the caller gets the error of the first, which arose at the
        // ordinary tolerance.
        if (!made_finely.ok()) check_outcome(made);
      });
  // The graph is lost in combine, and the global must not outlive it, whether the call succeeded
  // or not.
  int_graph = nullptr;
  return result;
}

outcome api_unite(BODY* tool, BODY* blank, OrvoOptions* options) { return api_boolean(tool, blank, UNION, options); }

outcome api_intersect(BODY* tool, BODY* blank, OrvoOptions* options) {
  return api_boolean(tool, blank, INTERSECTION, options);
}

outcome api_subtract(BODY* tool, BODY* blank, OrvoOptions* options) {
  return api_boolean(tool, blank, SUBTRACTION, options);
}

outcome api_boolean_start(BODY* tool, BODY* blank, OrvoOptions* options) {
  // Stands outside the frame, so an earlier selective Boolean ends even if the new arguments are
  // refused.
  close_selective({});
  return api_frame(
      "api_boolean_start", options,
      [&] {
        check_body(tool);
        check_body(blank);
      },
      [&] {
        bring_together(tool, blank);
        new ATTRIB_OPEN_BOOLEAN(bool_stage_one_selective(tool, blank, {}));
        // Set last, so that a failed start leaves no Boolean under way.
        selective_tool = tool;
        selective_blank = blank;
      });
}

outcome api_selectively_intersect(std::span<FACE* const> tool_faces, std::span<FACE* const> blank_faces,
                                  OrvoOptions* options) {
  auto const check_faces = [&] {
    for (std::span<FACE* const> const faces : {tool_faces, blank_faces}) {
      for (FACE const* face : faces) check_face(face);
    }
  };
  outcome const result = api_frame("api_selectively_intersect", options, check_faces, [&] {
    if (!selective_tool) sys_error(BOOL_NOT_STARTED);
    check_entity(selective_tool);
    check_entity(selective_blank);
    // Faces are paired by index, the first of one span with the first of the other.
    if (tool_faces.size() != blank_faces.size()) sys_error(BOOL_BAD_FACE_PAIRS);
    std::vector<face_pair> pairs;
    // Copied before drop_open_graph deletes the attribute that holds them. After a call with two
    // pairs, one with three more builds a graph from all five.
    if (ATTRIB_OPEN_BOOLEAN::current) pairs = ATTRIB_OPEN_BOOLEAN::current->pairs;
    for (std::size_t i = 0; i < tool_faces.size(); ++i) {
      if (get_owning_body(tool_faces[i]) != selective_tool || get_owning_body(blank_faces[i]) != selective_blank)
        sys_error(BOOL_BAD_FACE_PAIRS);
      pairs.push_back({tool_faces[i], blank_faces[i]});
    }
    drop_open_graph();
    // Repeated here because the bodies may have been moved since the last call.
    bring_together(selective_tool, selective_blank);
    BODY* const graph = bool_stage_one_selective(selective_tool, selective_blank, pairs);
    new ATTRIB_OPEN_BOOLEAN(graph, std::move(pairs));
  });
  // Success leaves the new graph current, and a roll-back the former one; int_graph was cleared on
  // the way and has to follow either.
  int_graph = ATTRIB_OPEN_BOOLEAN::current ? static_cast<BODY*>(ATTRIB_OPEN_BOOLEAN::current->owner()) : nullptr;
  return result;
}

outcome api_boolean_complete(BOOL_TYPE type, OrvoOptions* options) {
  return close_selective(api_frame(
      "api_boolean_complete", options, [&] { check_type(type); },
      [&] {
        BODY* const graph = open_graph();
        check_up_to_date(graph);
        // Without a wire the bodies nowhere meet in the graph, and there is nothing to combine
        // along.
        if (!graph->wire()) sys_error(BOOL_INCONSISTENT_GRAPH);
        // A face may have changed since it was intersected.
        if (!is_sound_around(selective_blank, combine(graph, selective_tool, selective_blank, type)))
          sys_error(BOOL_INVALID_RESULT);
      }));
}

outcome api_imprint_complete(BODY* tool, BODY* blank, OrvoOptions* options) {
  return close_selective(api_frame("api_imprint_complete", options, [&] {
    BODY* const graph = open_graph();
    // Compares the two as an unordered pair, so tool and blank may be given in either order.
    if (std::minmax(tool, blank, std::less{}) != std::minmax(selective_tool, selective_blank, std::less{}))
      sys_error(BOOL_NOT_STARTED);
    check_up_to_date(graph);
    imprint_on_both(graph);
  }));
}

void imprint_on_both(BODY* graph) {
  if (!is_BODY(graph)) sys_error(BOOL_NO_BODY);
  ENTITY_LIST const edges = bool_stage_two(graph);
  ENTITY_LIST tool_faces, blank_faces;
  for (EDGE* edge : edges.array<EDGE>()) {
    for (ATTRIB_INTEDGE const* record : attribs_of<ATTRIB_INTEDGE>(edge)) {
      // The way to the tool's edge leads through the records on the blank's edge, so those are
      // stripped last.
      tool_faces.add(faces_of(record->tool_edge()));
      strip_imprint_records(record->tool_edge());
    }
    blank_faces.add(faces_of(edge));
    strip_imprint_records(edge);
  }
  for (ENTITY_LIST const& faces : {tool_faces, blank_faces}) {
    // An empty list has no first face from which to find the body.
    if (faces.empty()) continue;
    // A vertex at which the body touches itself may have got edges in faces of which it is no corner.
    BODY const* const body = get_owning_body(faces.first());
    if (!check_body_validity(body, check_level::topology).ok() || !check_changes(body).ok())
      sys_error(BOOL_INVALID_RESULT);
  }
}

BODY* slice_bodies(BODY* tool, BODY* blank) {
  // The tool keeps the blank's placement afterwards. There is no API frame here, so errors go
  // straight to the caller.
  bring_together(tool, blank);
  return bool_stage_one(tool, blank);
}

outcome api_fafa_int(FACE* first, FACE* second, BODY*& result, OrvoOptions* options) {
  // A selective Boolean may be open meanwhile; its graph is put back at the end, even after a
  // failure.
  BODY* const running_graph = int_graph;
  result = nullptr;
  outcome const done = api_frame(
      "api_fafa_int", options,
      [&] {
        check_face(first);
        check_face(second);
      },
      [&] {
        BODY* const tool = sheet_in_world(first);
        BODY* const blank = sheet_in_world(second);
        face_pair const pair{faces_of(tool).front(), faces_of(blank).front()};
        BODY* const graph = bool_stage_one_selective(tool, blank, {&pair, 1});
        delete_body(tool);
        delete_body(blank);
        // Faces that do not meet are no error: the result stays null.
        if (!graph->wire()) return graph->lose();
        hang_wires_in_shell(graph);
        result = graph;
      });
  int_graph = running_graph;
  return done;
}

}  // namespace qel
