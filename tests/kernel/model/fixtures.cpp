/*
 * Builds the body and the annotation that the model tests share, and replaces the global
 * allocation functions so that tests can count requests and make one fail. A failing_allocation
 * sets a countdown that the throwing operator new lowers by one per call. The call that brings it
 * to -1 throws, and since -1 also means that no countdown runs, later calls succeed again. The
 * counters are plain globals, so only one failing_allocation can be in force at a time.
 */
#include "tests/kernel/model/fixtures.hpp"

#include <cstdlib>

#include "kernel/base/freed_memory.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/geometry_kinds.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

QEL_ENTITY_DEFINE(TEST_ANNOTATION);

TEST_ANNOTATION::TEST_ANNOTATION(ENTITY* source, ENTITY* made) {
  add_to_member(sources, source);
  add_to_member(products, made);
  hook_members();
}

std::span<annotation_descriptor const> TEST_ANNOTATION::descriptors() const {
  static constexpr annotation_descriptor members[] = {{false, "source"}, {true, "made"}};
  return members;
}

// Only pieces of what was made are recorded; splitting a source leaves both lists as they are.
void TEST_ANNOTATION::split_member(ENTITY* old_entity, ENTITY* piece) {
  if (contains_this_entity(products, old_entity)) add_to_member(products, piece);
}

BODY* make_varied_body() {
  BODY* body = make_cylinder({0, 0, 0}, {0.1, 0.2, 3}, 1.0 / 3.0);
  body->set_transform(new TRANSFORM(rotate_transf(0.7, {1, 2, 3})));
  std::vector<FACE*> const faces = faces_of(body);
  add_generic_named_attribute(add_generic_named_attribute(faces[0], "a # mark\n100%"), "nested");
  new TEST_ANNOTATION(edges_of(body)[0], faces[1]);
  split_attrib(faces[1], faces[2]);

  COEDGE* rim = coedges_of(faces[0])[0];
  rim->set_geometry(new PCURVE(pcurve(*rim->oriented_curve(), rim->param_range(), faces[0]->geometry()->equation())));

  auto* edge = new TEDGE(new TVERTEX(new APOINT(5, 0, 0), 1e-3), new VERTEX(new APOINT(5, 0, 2)),
                         new STRAIGHT({5, 0, 0}, {0, 0, 1}));
  body->set_wire(new WIRE(new TCOEDGE(edge)));
  body->wire()->set_body(body);
  return body;
}

namespace {

constexpr long never = -1;
long allocations = 0;
long successes_left = never;
// Runs during static initialisation, so the setting holds before main starts the tests.
bool const all_requests_arrive = (reuse_freed_memory(false), true);

}  // namespace

failing_allocation::failing_allocation(long successes) { successes_left = successes; }

failing_allocation::~failing_allocation() { successes_left = never; }

bool failing_allocation::happened() const { return successes_left == never; }

long allocation_count() { return allocations; }

}  // namespace qel

using namespace qel;

// malloc may return null for size 0, which would pass for exhausted memory, so at least one byte
// is asked for.
void* operator new(std::size_t size, std::nothrow_t const&) noexcept { return std::malloc(size ? size : 1); }

void* operator new(std::size_t size) {
  ++allocations;
  // With 2 successes the countdown goes 2, 1, 0, -1, so the third request fails.
  bool const fails = successes_left != never && --successes_left == never;
  if (void* memory = fails ? nullptr : operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}

[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }

[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
