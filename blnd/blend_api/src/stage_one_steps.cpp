/*
 * Runs the first stage of blending in separate steps: one call starts the sheet, another deals
 * with a single blend chosen by its index, and the last concludes the run. The caller keeps the
 * blend1_data between the calls, and its graph is swapped into the blend context for the length of
 * each step. The first step has to come before the others, which insist on initialised data. Each
 * step that succeeds notes the blank as the origin of the sheet, and the next one checks that.
 */
#include "blnd/blend_api/stage_one_steps.hpp"

#include <utility>

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_api/src/sheet_origin.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

namespace {

// Puts the run's graph in the context for a step, and whatever was there back again.
class graph_in_place {
 public:
  explicit graph_in_place(blend1_data& data) : data_(data) { exchange(); }
  graph_in_place(graph_in_place const&) = delete;
  graph_in_place& operator=(graph_in_place const&) = delete;
  ~graph_in_place() { exchange(); }

 private:
  // One swap serves both ways: the destructor undoes what the constructor did, also when the step
  // throws.
  void exchange() { std::swap(data_.graph, blend_context().blseq.graph); }

  blend1_data& data_;
};

}  // namespace

outcome api_init_blend_ss(blend1_data& data, BODY*& sheet, OrvoOptions* options) {
  return api_frame("api_init_blend_ss", options, [&] {
    reject_incomplete_marks(data.att_list);
    graph_in_place const graph(data);
    sheet = initialise_blend_one(data, true);
    note_origin(sheet, blank_of_request(data.att_list));
    return outcome(sheet ? 0 : API_FAILED);
  });
}

outcome api_do_one_blend_ss(blend1_data& data, int index, BODY* sheet, OrvoOptions* options) {
  return api_frame(
      api_trace{}, options, [&] { check_body(sheet); }, {},
      [&]() -> outcome {
        data.require_initialised();
        BODY* const blank = check_origin(sheet);
        graph_in_place const graph(data);
        if (journal_wanted(options)) J_api_do_one_blend(data.att_list, options);
        if (do_one_blended_ent(data, index, sheet) != sheet_faces_handled) return API_FAILED;
        note_origin(sheet, blank);
        return {};
      });
}

outcome api_concl_blend_ss(blend1_data& data, BODY* sheet, OrvoOptions* options) {
  return api_frame(
      "api_concl_blend_ss", options, [&] { check_body(sheet); },
      [&]() -> outcome {
        // Stands outside the try block, so that the run's graph is still in the context when the
        // handler abandons the run.
        graph_in_place const graph(data);
        try {
          data.require_initialised();
          BODY* const blank = check_origin(sheet);
          if (!conclude_blend_one(data, sheet)) return API_FAILED;
          note_origin(sheet, blank);
          return {};
        } catch (...) {
          if (data.initialised) abandon_blend_one(data);
          throw;
        }
      });
}

}  // namespace qel
