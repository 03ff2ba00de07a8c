// Every option and version, one at a time, on a few bodies that between them reach the stages.
#include <gtest/gtest.h>

#include <cstdio>

#include "kernel/base/debug.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/execution.hpp"

namespace qel {

using namespace scenarios;

namespace {

struct body_case {
  std::string name;
  std::string script;
};

// These strings must stay above the table of bodies, which joins them as it is initialised; within
// one source file that happens in order of definition. Each ends in a separator so that another
// statement can follow directly.
std::string const block = "block 0 0 0 10 10 10; ";
std::string const tee = "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; ";
std::string const pipes = "option bl_new_technology 0; option rb_replace_pipe 0; ";

body_case const bodies[] = {
    {"chamfer", block + "chamfer 1 2 at 5 0 10"},
    {"inner edge", "prism 0 10 0 0 20 0 20 10 10 10 10 20 0 20; round 2 at 10 10 5"},
    {"smooth ring", "prism 0 8 0 -5 10 -5 via 15 0 10 5 0 5 via -5 0; round 1 in -5 -5 8 15 5 8"},
    {"ball corner", block + "round 2 at 5 0 10 at 0 5 10 at 0 0 5"},
    {"mitre", block + "round 2 at 5 0 10 at 0 5 10"},
    {"marched", tee + "round 1.5 at 5 0 10"}};

// The final statement has the runner check the body as well as build it.
report run_script(std::string const& script) { return run(read_statements(script + "; expect sound")); }

// The tolerance is relative, so that one figure serves every body: at a volume of 1000 it allows
// 1e-4. The face count catches a different layout of faces that happens to enclose the same
// volume.
void expect_same_body(report const& made, report const& usual) {
  EXPECT_TRUE(made.what == status::ok) << made.error << made.complaint;
  EXPECT_EQ(made.faces, usual.faces);
  EXPECT_NEAR(made.volume, usual.volume, 1e-7 * usual.volume);
}

// Each entry is a complete piece of script to put in front of a body, so a new one must end in a
// semicolon and a space. The first two switch several options together; the others change a single
// version or option.
std::vector<std::string> settings() {
  std::vector<std::string> all{pipes, "option bl_new_technology 0; option bl_new_capping 0; "};
  for (char const* major : {"8", "11", "13", "14", "15", "16"})
    all.push_back(std::string("version ") + major + " 0 0; ");
  for (char const* option : {"add_bl_atts 1",
                             "bl_3curve_evaluator 0",
                             "bl_analytic_spine 0",
                             "bl_cap_box_factor 0.5",
                             "bl_cap_mitre 1",
                             "bl_consistent_cap 0",
                             "bl_new_capping 0",
                             "bl_new_technology 0",
                             "bl_new_technology 1",
                             "bl_new_technology 2",
                             "bl_remote_ints 1",
                             "bl_retry_allow 0",
                             "bl_smooth_check 0",
                             "bl_spine_check 1",
                             "bl_split_miter_seq 1",
                             "bl_tolerant_hot 0",
                             "bl_tolerant_hot 1",
                             "blend_make_simple 0",
                             "blend_mix_convexity 0",
                             "blnd_process_graphs 1",
                             "cap_preference max",
                             "cap_preference min",
                             "cap_spcl_case 0",
                             "cap_spcl_case 1",
                             "force_capping 1",
                             "new_blngraph 0",
                             "new_mitre 0",
                             "new_mitre_cross 0",
                             "new_start_pt 1",
                             "rb_replace_pipe 0",
                             "sheet_endcap_fraction 0.9",
                             "v_blend_nsurf 0",
                             "v_blend_rb 0",
                             "vbl_check 1",
                             "vtx_blnd_simple 0",
                             "vtx_blnd_simple_1 0"}) {
    all.push_back(std::string("option ") + option + "; ");
  }
  return all;
}

// Sends every module's fullest trace to a scratch file.
class full_trace {
 public:
  // The file has already been exchanged by the initialiser of the member below, so no trace
  // reaches the usual file.
  full_trace() { set_levels(100); }
  ~full_trace() {
    set_levels(0);
    // The exchange puts the usual file back and yields the scratch file, which is deleted on
    // closing.
    std::fclose(std::exchange(debug_file_ptr, usual_file_));
  }
  // Writing leaves the position at the end, so it equals the number of bytes traced so far.
  long length() const { return std::ftell(debug_file_ptr); }

 private:
  static void set_levels(unsigned level) {
    for (char const* name : {"api", "error", "blending", "blendmix", "blend1", "blend1ee", "nblend", "blndtop",
                             "spine_interp", "vblend", "blend2", "blend3", "blend4"}) {
      EXPECT_TRUE(set_debug_level(name, level)) << name;
    }
  }

  FILE* usual_file_ = std::exchange(debug_file_ptr, std::tmpfile());
};

TEST(Options, GiveTheSameBodyOrACleanError) {
  started_library const library;
  for (body_case const& body : bodies) {
    report const usual = run_script(body.script);
    // Without a sound result under default settings there is nothing to compare with.
    ASSERT_TRUE(usual.what == status::ok) << body.name;
    for (std::string const& setting : settings()) {
      SCOPED_TRACE(setting + body.name);
      report const made = run_script(setting + body.script);
      // An error is an acceptable answer to an unusual setting. Any other status goes on to the
      // comparison, so a body that was built but failed its check still fails the test.
      if (made.what != status::error) expect_same_body(made, usual);
    }
  }
}

TEST(Options, TracingChangesNothing) {
  started_library const library;
  // The second setting takes the runs through other code, whose tracing needs the same check.
  for (std::string const& setting : {std::string(), pipes}) {
    for (body_case const& body : bodies) {
      SCOPED_TRACE(setting + body.name);
      // The untraced run uses the same setting and has to finish before the trace is switched on,
      // so tracing is the one difference between the two.
      report const quiet = run_script(setting + body.script);
      full_trace const trace;
      expect_same_body(run_script(setting + body.script), quiet);
      // An empty trace would make the comparison above worthless, so something must have been
      // written.
      EXPECT_GT(trace.length(), 0);
    }
  }
}

}  // namespace

}  // namespace qel
