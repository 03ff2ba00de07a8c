// Checks what a program that links the installed package counts on: its own names stay its own, and the scope guards
// work in code that is compiled with its flags.
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"
#include "own_shapes.hpp"

namespace {

// Hands the result back instead of stopping, so that one run reports every check that fails.
bool expect(bool holds, char const* what) {
  if (!holds) std::printf("FAILED: %s\n", what);
  return holds;
}

bool rounds_a_cube() {
  qel::BODY* cube = qel::make_block({0, 0, 0}, {10, 10, 10});
  qel::ENTITY_LIST edges;
  qel::check_outcome(qel::api_get_edges(cube, edges));
  bool const blended = qel::api_blend_edges(edges, 1).ok();
  // A block of 8 swept by a unit ball.
  double const expected = 512 + 6 * 64 + 12 * 8 * qel::QEL_PI / 4 + 4 * qel::QEL_PI / 3;
  // The sum is 512 for the core, 384 for the slabs on its faces, about 75.4 for twelve quarter
  // cylinders and 4.2 for the corners, or 975.6 in all. The volume is measured only if the blend
  // succeeded.
  bool const right = blended && std::fabs(qel::body_volume(cube) - expected) < 1e-9 * expected;
  qel::api_del_entity(cube);
  return right;
}

void work_at(double tolerance, bool fails, bool nested) {
  qel::tolerance_scope const loose(qel::QELresabs, tolerance);
  // Puts a second scope inside the first, so an exception has to undo both, the inner one first.
  if (nested) {
    qel::tolerance_scope const looser(qel::QELresabs, 2 * tolerance);
    if (fails) throw std::runtime_error("stopped");
  }
  if (fails) throw std::runtime_error("stopped");
}

bool restores_tolerances() {
  double const before = qel::QELresabs;
  for (int run = 0; run < 4; ++run) {
    try {
      // The two low bits of the run give all four cases: neither, failing, nested, and both
      // together.
      work_at(1e-3, run & 1, run & 2);
    } catch (std::runtime_error const&) {
    }
    // Compared exactly, because the old value has to be put back as it was.
    if (qel::QELresabs != before) return false;
  }
  return true;
}

bool saves_a_mark(char const* file) {
  qel::BODY* const cube = qel::make_block({0, 0, 0}, {10, 10, 10});
  qel::ENTITY_LIST const marked{qel::edges_of(cube).front()};
  bool const saved = qel::api_set_const_rounds(marked, 1).ok() && qel::api_save_entity_list_file(file, {cube}).ok();
  qel::api_del_entity(cube);
  return saved;
}

}  // namespace

// The first argument names the file that the marked part is written to. Results are kept in
// variables so that a failure does not skip later checks.
int main(int, char** arguments) {
  qel::check_outcome(qel::api_initialize_blending());
  bool const own = expect(kinds_of_own_shapes() == 123, "the application's classes are its own");
  bool const round = expect(rounds_a_cube(), "a cube is rounded");
  bool const restored = expect(restores_tolerances(), "tolerances are restored when an exception passes");
  bool const saved = expect(saves_a_mark(arguments[1]), "a part with a mark is saved");
  qel::api_terminate_blending();
  return own && round && restored && saved ? 0 : 1;
}
