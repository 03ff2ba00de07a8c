#include "blnd/blend_stage1/stage_one.hpp"

#include <algorithm>
#include <utility>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/edge_starts.hpp"
#include "blnd/blend_stage1/far_edge_chains.hpp"
#include "blnd/blend_stage1/far_edge_starts.hpp"
#include "blnd/blend_stage1/src/far_edge_ball.hpp"
#include "blnd/blend_stage1/src/ridge_rolling.hpp"
#include "blnd/blend_stage1/src/stage_one_checks.hpp"
#include "blnd/blend_stage1/src/tip_ball.hpp"
#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitring_driver.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

debug_break const att_being_blended_break("Att Being Blended", "Blend");

bool needs_making(ATTRIB_BLEND const* att) {
  if (!att || att->is_lost()) {
    QEL_TRACE(blend1_module_header, 10, "\ntombstone met");
  } else if (att->n_sheet_faces() > 0 || att->accept_zero_face_attr()) {
    QEL_TRACE_ITEMS(blend1_module_header, 10, "\nblend already evaluated (", att->n_sheet_faces(), ") first face ",
                    att->sheet_face(0));
  } else if (att->suspended()) {
    QEL_TRACE(blend1_module_header, 10, "\nblend suspended");
  } else {
    QEL_TRACE_ITEMS(blend1_module_header, 10, att, "\n\tof type ", att->type_name(), "  and owner is a ",
                    att->owner() ? att->owner()->type_name() : "null", " ");
    return true;
  }
  return false;
}

// What is taken from the list is not cleaned up after the run. The user's own blends may stay marked; those that the
// run itself had put in their place, or where they join smoothly, may not.
void lose_own_marks(blend_graph const& graph) {
  for (ENTITY* entity : graph.all_imp_atts()->array<ENTITY>()) {
    auto* const blend = entity_cast<ATTRIB_BLEND>(entity);
    if (!blend || blend->is_lost() || blend->primary() || blend->n_sheet_faces() > 0) continue;
    auto const* const joint = entity_cast<ATTRIB_VBLEND>(blend);
    if (is_ATT_BL_ENT(blend) || (joint && joint->bi_blend())) blend->lose();
  }
}

void note_what_is_outgrown(blend1_data& data) {
  ATTRIB_BLEND* failed = nullptr;
  int const failure = data.get_error_msg(0, failed);
  if (failure == BL_BLEND_TOO_BIG || failure == BL_CANNOT_REORDER) data.outgrown = {failure, failed->owner()};
}

// The blends of edges that meet at corners, if they are constant rounds of one kind, and all there is.
std::vector<ATTRIB_FFBLEND*> rounds_that_meet(blend_graph const* graph) {
  std::vector<ATTRIB_FFBLEND*> rounds;
  if (!narrow_supports_show_in_the_proto_face() || !graph || !graph->seqs || !graph->seqs->next) return rounds;
  for (blend_seq const* seq = graph->seqs; seq; seq = seq->next) {
    if (seq->first->next || (!seq->start_node && !seq->end_node)) return {};
    rounds.push_back(find_ffblend_attrib(seq->first->edge));
  }
  bool const alike = std::ranges::all_of(rounds, [&](ATTRIB_FFBLEND const* round) {
    return round && is_ATTRIB_CONST_ROUND(round) && round->convex() == rounds.front()->convex();
  });
  return alike ? rounds : std::vector<ATTRIB_FFBLEND*>();
}

// Where a face runs on into an older round, a ball that is past it rolls on over that, and rests on no edge.
bool runs_on_smoothly(FACE const* face) {
  return face && std::ranges::any_of(edges_of(face), [](EDGE* edge) { return bl_edge_mid_smooth(edge); });
}

// All round a face whose walls lean, the ball may be past both faces beside one edge, and touch one still beside the
// next. So it may round the corner of a low wall, with a narrow land beside one of its sides.
std::vector<ATTRIB_FFBLEND*> rounds_left_unmade(blend_graph const* graph) {
  std::vector<ATTRIB_FFBLEND*> rounds = rounds_that_meet(graph);
  bool is_open = false;
  for (blend_seq const* seq = rounds.empty() ? nullptr : graph->seqs; seq; seq = seq->next) {
    for (blend_node const* node : {seq->start_node, seq->end_node}) {
      if (node && node->kind != bl_node_mitre) return {};
      is_open = is_open || !node;
    }
  }
  std::erase_if(rounds, [](ATTRIB_FFBLEND* round) {
    return round->suspended() || round->n_sheet_faces() > 0 || round->is_zero() || round->needs_reorder();
  });
  auto const may_roll_on = [](ATTRIB_FFBLEND const* round) {
    return round->convex() && (runs_on_smoothly(round->left_face()) || runs_on_smoothly(round->right_face()));
  };
  if (is_open && std::ranges::any_of(rounds, may_roll_on) && !edge_starts::any()) {
    note_in_record(&run_record::starts_missed);
    return {};
  }
  return rounds;
}

// A ball that takes the place of one of them would leave the others out, so each has its own, and they meet as the
// rounds were to.
bool switch_each(std::vector<ATTRIB_FFBLEND*> const& rounds, blend1_data& data, BODY* sheet) {
  if (rounds.front()->suspended()) return false;  // These balls have failed too.
  std::vector<ATTRIB_BLEND*> replacements;
  for (ATTRIB_FFBLEND* round : rounds) {
    if (ATTRIB_BLEND* const made = round->make_ent_ent_blend()) replacements.push_back(made);
  }
  if (replacements.size() < rounds.size()) {
    for (ATTRIB_BLEND* made : replacements) made->lose();
    return false;
  }
  note_what_is_outgrown(data);
  for (std::size_t i = 0; i < rounds.size(); ++i) {
    current_blend_graph()->imp_atts(current_blend_graph()->find_sequence(rounds[i]))->add_imp_att(replacements[i]);
    replacements[i]->set_primary(false);
    rounds[i]->suspend();
    rounds[i]->set_error_mess(BL_NARROW_SUPPORT);
  }
  for (ATTRIB_BLEND* made : replacements) {
    process_one_blended_ent(made, current_blend_graph()->find_sequence(made), data, sheet, 0);
  }
  return true;
}

bool switch_to_entity_blend(blend_seq const* seq, blend1_data& data) {
  QEL_TRACE(blend1_module_header, 20, "\n\nAttempting to switch to entity-entity blend:  ");
  ATTRIB_BLEND* replacement = data.make_ent_ent_blend();
  QEL_TRACE(blend1_module_header, 20, "%s", replacement ? "Succeeded: Going for it.\n" : "Failed.\n");
  if (!replacement) return false;
  note_what_is_outgrown(data);

  auto const* entity_blend = entity_cast<ATT_BL_ENT>(replacement);
  if (entity_blend && entity_blend->parent_seq()) entity_blend->parent_seq()->from_retry = true;
  lose_own_marks(*current_blend_graph());
  current_blend_graph()->clear_all_atts();
  current_blend_graph()->imp_atts(seq)->add_imp_att(replacement);
  replacement->set_primary(false);
  return true;
}

// Leaves the whole chain to a ball that rests on a far edge, where there is one.
void switch_to_far_edge(blend_seq& seq) {
  if (!balls_may_outgrow_the_faces_beside_some_edges()) return;
  ATT_BL_ENT_ENT* const ball = ball_on_far_edge(seq);
  if (!ball) return;
  if (far_edge_chains::forbidden()) {
    seq.edges_not_to_cut_at = std::exchange(seq.far_edges, {});
    return ball->lose();
  }
  far_edge_chains::note_one();
  graph_impl_atts& atts = *seq.graph->imp_atts(&seq);
  for (ENTITY* entry : ENTITY_LIST(atts.pending)) {
    auto* const blend = entity_cast<ATTRIB_BLEND>(entry);
    auto const* const joint = entity_cast<ATTRIB_VBLEND>(blend);
    if (is_ATTRIB_FFBLEND(blend)) {
      blend->suspend();
      blend->set_error_mess(BL_NARROW_SUPPORT);
    } else if (joint && joint->bi_blend() && !blend->primary()) {
      atts.remove_imp_att(blend);
      blend->lose();
    }
  }
  atts.add_imp_att(ball);
  ball->set_primary(false);
}

// The blends of the halves of an edge end where the ball comes to rest on the tip beside it.
void join_at_tips(blend_seq& seq, blend1_data& data, BODY* sheet) {
  for (ATT_BL_ENT_ENT* ball : balls_on_tips(seq)) {
    seq.graph->imp_atts(&seq)->add_imp_att(ball);
    ball->set_primary(false);
    process_one_blended_ent(ball, &seq, data, sheet, 0);
  }
}

sheet_faces_result make_entry(ENTITY_LIST const& list, int index, blend_seq* seq, blend1_data& data, BODY* sheet) {
  QEL_TRACE(blend1_module_header, 10,
            "\n\n***************************************\ninspecting item %d in list of length %d ", index,
            list.count());
  return process_one_blended_ent(list[index], seq, data, sheet, index);
}

// How a walk ended, and the attribute that is held to account for it.
struct walk_end {
  sheet_faces_result result = sheet_faces_stop;
  ENTITY const* att = nullptr;

  bool failed() const { return result == sheet_faces_failed; }
};

// The list grows as blends are put off; the limit on their attempts bounds that.
walk_end make_all(ENTITY_LIST const& list, blend_seq* seq, blend1_data& data, BODY* sheet) {
  for (int index = 0;; ++index) {
    sheet_faces_result const result = make_entry(list, index, seq, data, sheet);
    if (result == sheet_faces_handled) continue;
    refuse_ends_put_off(sheet);
    return {result, list[index]};
  }
}

void make_vertex_blends(blend_graph const& graph, blend1_data& data, BODY* sheet) {
  for (blend_node const* node = graph.nodes; node; node = node->next) {
    if (node->kind != bl_node_patch) continue;
    if (process_one_blended_ent(find_vblend_attrib(node->vertex), nullptr, data, sheet, 0) == sheet_faces_failed)
      return;
  }
}

// A variable round takes its radius over from the constant ones that it continues, and the blends that meet it at a
// corner need that radius.
void make_constant_rounds_first(blend_graph& graph, blend1_data& data, BODY* sheet) {
  for (blend_seq* seq = graph.seqs; seq; seq = seq->next) {
    if (seq->needs_reorder()) continue;
    ENTITY_LIST const pending = graph.imp_atts(seq)->pending;
    if (std::ranges::none_of(pending, is_ATTRIB_VAR_BLEND)) continue;
    for (ENTITY* att : pending) {
      if (is_ATTRIB_CONST_ROUND(att)) process_one_blended_ent(att, seq, data, sheet, 0);
    }
  }
}

// Whether a blend face ends along the edge, as where the ball touches the face right there.
bool touches_along(BODY const* sheet, EDGE const* far) {
  auto const is_on_far_edge = [&](QELposition const& point) {
    return closest_point_on_edge(far, point).distance < QELresabs;
  };
  return std::ranges::any_of(edges_of(sheet), [&](EDGE const* edge) {
    return edge->geometry() && is_on_far_edge(edge_mid_pos(edge)) && is_on_far_edge(edge->start_pos()) &&
           is_on_far_edge(edge->end_pos()) && edge->length() > QELresfit;
  });
}

// Whether a ball rests on one of these.
template <class Test>
bool any_support(BODY const* sheet, Test serves) {
  return std::ranges::any_of(faces_of(sheet), [&](FACE const* face) {
    ATTRIB_EXPBLEND const* const record = find_expblend_attrib(face);
    auto const* const ball = record ? entity_cast<ATT_BL_ENT_ENT>(record->imp_blend()) : nullptr;
    return ball && std::ranges::any_of(ball->supports(), serves);
  });
}

// Whether a ball rests on some edge to blend a convex arc.
bool rolls_round_arc(blend_seq const& seq, BODY const* sheet) {
  ATTRIB_FFBLEND const* const own = find_ffblend_attrib(seq.first->edge);
  return arcs_on_far_edges::any() && balls_may_outgrow_the_faces_beside_some_edges() && !seq.periodic() &&
         !is_linear_edge(seq.first->edge) && own && own->convex() && any_support(sheet, is_EDGE);
}

// Whether a blend face lies beside the edge, and not only before or past its ends.
bool comes_beside(BODY const* sheet, EDGE const* edge) {
  QELinterval const range = edge->param_range();
  return edge->closed() || std::ranges::any_of(edges_of(sheet), [&](EDGE const* made) {
           if (!made->geometry()) return false;
           double const t = closest_point_on_edge(edge, edge_mid_pos(made)).param;
           return t > range.start_pt() + QELresfit && t < range.end_pt() - QELresfit;
         });
}

// Whether a wall has ended the blend before it came to some edges of its chain. They are made later.
bool is_partly_made(blend_seq const& seq, BODY const* sheet) {
  auto const is_made = [&](blend_edge const* member) { return comes_beside(sheet, member->edge); };
  return std::ranges::any_of(seq.edges(), is_made) && !std::ranges::all_of(seq.edges(), is_made);
}

// Where a chain turns a corner between two such edges, a ball may be so wide that it leaves that corner out. It rests
// on the first edge then, and would run on past the other one.
void refuse_missed_far_edges(blend_seq& seq, BODY const* sheet) {
  bool const is_lone_arc = seq.first == seq.last && seq.far_edges.empty() && rolls_round_arc(seq, sheet);
  if (is_lone_arc) add_far_edges_beside_bends(seq);
  if (seq.far_edges.size() < 2) return;
  bool const is_cut_short = is_partly_made(seq, sheet);
  auto const is_missed = [&](EDGE const* far) {
    auto const is_far_edge = [&](ENTITY const* support) { return support == far; };
    return !any_support(sheet, is_far_edge) && !touches_along(sheet, far) &&
           (!is_cut_short || comes_beside(sheet, far));
  };
  std::optional<std::size_t> const start = far_edge_start::current();
  if (start ? !is_missed(far_edge_at(seq, *start)) : std::ranges::none_of(seq.far_edges, is_missed)) return;
  if (is_lone_arc) arcs_on_far_edges::note_missed();
  for (blend_seq const* each = seq.graph->seqs; each; each = each->next)
    far_edge_start::note_missed(different_far_edges(*each).size());
  bl_sys_error(BL_BLEND_TOO_BIG, seq.first->edge);
}

// If each edge has a ball of its own, that may have found its place beyond a straight far edge, or inside a curved
// wall. But where it still rests on the face that ends there, it would be cut off.
void refuse_cut_at_far_edges(blend_seq const& seq, BODY const* sheet) {
  auto const lies_beside_chain = [&](FACE const* face) {
    return std::ranges::any_of(seq.edges(), [&](blend_edge const* each) { return each->edge->coedge(face); });
  };
  for (EDGE const* far : seq.edges_not_to_cut_at) {
    auto const serves = [&](ENTITY const* support) {
      FACE const* const face = entity_cast<FACE>(support);
      return support == far || (face && far->coedge(face) && !lies_beside_chain(face));
    };
    if (!is_linear_edge(far) || any_support(sheet, serves) || touches_along(sheet, far)) continue;
    note_in_record(&run_record::cut_at_far_edge);
    bl_sys_error(BL_BLEND_TOO_BIG, seq.first->edge);
  }
}

// Sequences that must be reordered rest on the others, and mitres and vertex blends on all of them.
walk_end follow_graph(blend1_data& data, BODY* sheet) {
  blend_graph* graph = current_blend_graph();
  if (!graph) return {};
  data.require_initialised();

  make_constant_rounds_first(*graph, data, sheet);
  walk_end last;
  for (bool const reordered : {false, true}) {
    for (blend_seq* seq = graph->seqs; seq; seq = seq->next) {
      if (seq->needs_reorder() != reordered) continue;
      reordered ? preprocess_reorder_sequence(seq, data, false) : switch_to_far_edge(*seq);
      join_at_tips(*seq, data, sheet);
      last = make_all(graph->imp_atts(seq)->pending, seq, data, sheet);
      if (last.failed()) break;
    }
  }
  bool const mitred = bl_do_new_mitring(graph, sheet, data.del_list);
  join_touching_springs(sheet);
  if (mitred && !last.failed()) make_vertex_blends(*graph, data, sheet);
  walk_end const rest{make_all(graph->imp_atts()->pending, nullptr, data, sheet).result, data.att_list[0]};
  for (blend_seq* seq = graph->seqs; seq; seq = seq->next) {
    refuse_missed_far_edges(*seq, sheet);
    refuse_cut_at_far_edges(*seq, sheet);
  }
  return rest;
}

bool is_zero_round(ENTITY const* att) {
  auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
  return round && round->is_zero();
}

bool ends_the_run(walk_end const& last) {
  if (!last.failed()) return false;
  if (auto const* entity_blend = entity_cast<ATT_BL_ENT>(last.att)) {
    if (entity_blend->blended_ent()) bl_sys_error(BL_UNFIN_SHEET, entity_blend->blended_ent());
    bl_sys_error(entity_blend->error_mess() ? entity_blend->error_mess() : BL_UNFIN_SHEET, entity_blend->owner());
  }
  return is_ATTRIB_FFBLEND(last.att) && !is_zero_round(last.att);
}

bool swallowed_by_vertex_blend(ATTRIB_BLEND const* att) {
  EDGE const* edge = entity_cast<EDGE>(att->owner());
  if (!edge || !is_ATTRIB_VAR_BLEND(att) || !vertex_blends_may_swallow_variable_blends()) return false;
  return std::ranges::any_of(std::array{edge->start(), edge->end()}, [](VERTEX const* vertex) {
    ATTRIB_VBLEND const* blend = find_vblend_attrib(vertex);
    return blend && blend->n_sheet_faces() > 0 && blend->suspended();
  });
}

int count_unmade(ENTITY_LIST const& atts) {
  return std::ranges::count_if(atts.array<ATTRIB_BLEND>(), [](ATTRIB_BLEND const* att) {
    if (auto const* concurrent = entity_cast<ATTRIB_CONC_BLEND>(att)) return concurrent->unmade();
    return !is_zero_round(att) && att->n_sheet_faces() == 0 && !att->suspended() && !att->accept_zero_face_attr() &&
           !swallowed_by_vertex_blend(att);
  });
}

bool forbids_envelopes(ENTITY_LIST const& atts) {
  for (ENTITY const* entry : atts) {
    auto const* blend = entity_cast<ATTRIB_VAR_BLEND>(entry);
    if (blend && blend->bl_how() == bl_how_roll_on && variable_rounds_may_roll_on()) return true;
  }
  return holdlines_rule_out_envelopes() && holdline_blend_sequence(atts);
}

bool entity_blend_may_overcome(int code) {
  return code == BL_SMOOTH_LATERAL ||
         (retries_follow_failed_ends() && (code == BL_CAP_COMPLEX || code == BL_MITRE_AWRY)) ||
         (retries_follow_a_spine_lost_on_an_edge() && code == BL_ILLEGAL_SPINE_FOR_EF) ||
         (one_ball_for_uncapped_chains::in_force() && code == TVX_CAP_COMPLEX);
}

// Hands the working list back and leaves no graph behind, however the run ends.
class stage_one_run {
 public:
  explicit stage_one_run(ENTITY_LIST& atts) : atts_(atts), data_(atts) {}
  ~stage_one_run() {
    if (!data_.initialised) return;
    atts_ = std::move(data_.att_list);
    clean_up_model([&] { abandon_blend_one(data_); });
  }

  BODY* sheet() const { return sheet_; }
  blend1_data::failure const& outgrown() const { return data_.outgrown; }

  int make_sheet(bool pre_process) {
    sheet_ = initialise_blend_one(data_, pre_process);
    if (!sheet_) return data_.att_list.iteration_count();

    walk_end const last =
        blnd_process_graphs.on() ? follow_graph(data_, sheet_) : make_all(data_.att_list, nullptr, data_, sheet_);
    int const n_failed = ends_the_run(last) ? 1 : count_unmade(data_.att_list);
    atts_ = data_.att_list;
    conclude_blend_one(data_, sheet_);
    return n_failed;
  }

 private:
  ENTITY_LIST& atts_;
  blend1_data data_;
  BODY* sheet_ = nullptr;
};

}  // namespace

BODY* blend_stage_one(ENTITY_LIST& blend_atts, bool pre_process, int* n_failed) {
  bool const no_envelopes = forbids_envelopes(blend_atts);
  option_scope const envelopes(env_srf, 0, no_envelopes);
  option_scope const graphs(blnd_process_graphs, 1, blends_are_made_by_sequence());

  stage_one_run run(blend_atts);
  int failures = 0;
  try {
    failures = run.make_sheet(pre_process && !no_envelopes);
  } catch (orvo_exception const& error) {
    // That the ball is too big says more than how the attempt to roll it over the edges of its faces went wrong.
    if (run.outgrown().code != 0) bl_sys_error(run.outgrown().code, run.outgrown().owner);
    if (!entity_blend_may_overcome(error.error_number())) throw;
    failures = -error.error_number();
  }
  if (n_failed) *n_failed = failures;
  return run.sheet();
}

sheet_faces_result process_one_blended_ent(ENTITY* entry, blend_seq* seq, blend1_data& data, BODY* sheet, int index) {
  if (!entry) {
    QEL_TRACE(blend1_module_header, 10, "\nend of list reached");
    return sheet_faces_stop;
  }
  ATTRIB_BLEND* att = entity_cast<ATTRIB_BLEND>(entry);
  if (!needs_making(att)) return sheet_faces_handled;

  ORVOExceptionCheck();
  show_at_break(att_being_blended_break,
                [&](RenderingObject* drawing) { show_sheet_body_and_ATT(drawing, sheet, index, att, true); });
  sheet_faces_result const result = att->make_sheet_faces(data, sheet);
  if (result != sheet_faces_failed) {
    cap_ends_put_off_for(att, sheet);
    reject_lengthwise_caps(att, sheet);
  }
  if (is_ATTRIB_CONC_BLEND(att)) return result;
  if (!data.tried_all_atts()) return result;
  std::vector<ATTRIB_FFBLEND*> rounds;
  if (data.none_succeeded()) {
    rounds = rounds_that_meet(current_blend_graph());
  } else if (balls_may_outgrow_the_faces_beside_some_edges()) {
    rounds = rounds_left_unmade(current_blend_graph());
    if (rounds.empty()) return result;
  } else {
    return result;
  }
  bool const switched = rounds.empty() ? switch_to_entity_blend(seq, data) : switch_each(rounds, data, sheet);
  return switched ? sheet_faces_handled : result;
}

sheet_faces_result do_one_blended_ent(blend1_data& data, int index, BODY* sheet) {
  data.require_initialised();
  return make_entry(data.att_list, index, nullptr, data, sheet);
}

}  // namespace qel
