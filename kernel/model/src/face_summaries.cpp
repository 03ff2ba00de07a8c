#include "kernel/model/src/face_summaries.hpp"

#include <array>
#include <span>
#include <utility>

#include "kernel/model/src/links.hpp"

namespace qel {

namespace {

constexpr int none = -1;
// Lists this short need no summaries. In longer ones the first faces are the newest, and the likeliest to change.
constexpr int faces_asked_directly = 32;
constexpr int faces_in_block = 64;
constexpr int fewest_in_block = 16;
constexpr int faces_in_small_lump = 16;
constexpr int lumps_in_block = 64;
constexpr int fewest_lumps_in_block = 8;

// Of a face, or of a lump or shell on the way to it.
struct summary {
  ENTITY* of = nullptr;
  ENTITY* next = nullptr;
  ENTITY* below = nullptr;  // the first shell of a lump, or the first face of a shell
  int next_summary = none;  // This and the other may be out of date, or of another entity.
  int summary_below = none;
  int lump = none;  // whose summary tells of this one too
  int block = none;
  bool current = false;
  bool knows_faces = false;  // Of a lump: the rest tells of all its faces but those that the search passed over.
  bool has_faces = false;
  bool has_attribs = false;
  std::uint64_t passed_by = 0;
  QELbox box;

  summary() = default;
  explicit summary(LUMP* lump) : of(lump), next(lump->next()), below(lump->shell()), current(true) {}
  explicit summary(SHELL* shell) : of(shell), next(shell->next()), below(shell->face()), current(true) {}
  explicit summary(FACE* face)
      : of(face),
        next(face->next()),
        current(true),
        has_attribs(face->attrib()),
        box(face->bound() ? *face->bound() : QELbox::everywhere()) {}

  FACE* face() const { return static_cast<FACE*>(of); }
};

// Faces that follow each other in a list, and have not changed since they were joined. Or else lumps, which were summed
// up for the search that has passed the block.
struct block {
  int first = none;  // A free one holds the next that is free.
  int last = none;
  int length = 0;
  int before = none;  // Blocks that are known to follow each other, so that a walk need not look at their faces.
  int next = none;
  bool has_attribs = false;
  std::uint64_t passed_by = 0;
  QELbox box;
};

template <class Summary>
bool grants(Summary const& of, face_summaries::wish const& wanted) {
  return (of.has_attribs || !wanted.attribs) && (!wanted.region || of.box.overlaps(*wanted.region, 0.0)) &&
         (wanted.search == 0 || of.passed_by != wanted.search);
}

struct summary_store {
  std::vector<summary> all;
  std::vector<block> blocks;
  int free_block = none;
  std::size_t current = 0;

  bool holds(int index, ENTITY const* entity) const {
    return index >= 0 && index < std::ssize(all) && all[index].of == entity;
  }

  bool starts_block(int index) const { return blocks[all[index].block].first == index; }

  template <class Visit>
  void for_members(int first, int length, Visit const& visit) {
    for (int i = first; length > 0; i = all[i].next_summary, --length) visit(all[i]);
  }

  void join(int first, int length) {
    int index = free_block;
    if (index == none) {
      index = static_cast<int>(blocks.size());
      blocks.emplace_back();
    } else {
      free_block = blocks[index].first;
    }
    block made;
    made.first = first;
    made.length = length;
    for_members(first, length, [&](summary& member) {
      member.block = index;
      made.last = static_cast<int>(&member - all.data());
      made.has_attribs = made.has_attribs || member.has_attribs;
      made.box |= member.box;
    });
    blocks[index] = made;
  }

  // For as long as no member changes.
  void sum_up(int lump, std::span<int const> members, std::uint64_t search) {
    forget_faces(lump);
    summary& whole = all[lump];
    whole.box = {};
    whole.has_faces = whole.has_attribs = false;
    whole.knows_faces = true;
    whole.passed_by = search;
    for (int const index : members) {
      summary& member = all[index];
      member.lump = lump;
      if (search != 0 && member.passed_by == search) continue;
      whole.has_faces = true;
      whole.has_attribs = whole.has_attribs || member.has_attribs;
      whole.box |= member.box;
    }
  }

  void forget_faces(int lump) noexcept {
    all[lump].knows_faces = false;
    if (all[lump].block != none) break_up(all[lump].block);
  }

  // Together with those of the block that follows, if that is short.
  void join_lumps(int first, int length, std::uint64_t search, int next_block = none) {
    if (length < fewest_lumps_in_block) return;
    if (next_block != none && length + blocks[next_block].length <= lumps_in_block) {
      length += blocks[next_block].length;
      break_up(next_block);
    }
    join(first, length);
    blocks[all[first].block].passed_by = search;
  }

  // Of the block that starts with a lump, if one does.
  bool refuses_lumps(int lump, face_summaries::wish const& wanted) const {
    if (all[lump].block == none || !starts_block(lump)) return false;
    block const& whole = blocks[all[lump].block];
    return whole.passed_by == wanted.search &&
           ((wanted.attribs && !whole.has_attribs) || (wanted.region && !whole.box.overlaps(*wanted.region, 0.0)));
  }

  bool knows(int lump, std::uint64_t search) const { return all[lump].knows_faces && all[lump].passed_by == search; }

  bool refuses(int lump, face_summaries::wish const& wanted) const {
    summary const& whole = all[lump];
    if (!knows(lump, wanted.search)) return false;
    return !whole.has_faces || (wanted.attribs && !whole.has_attribs) ||
           (wanted.region && !whole.box.overlaps(*wanted.region, 0.0));
  }

  void link(int from, int to) {
    if (blocks[from].next == to) return;
    unlink(std::exchange(blocks[from].next, to), &block::before);
    unlink(std::exchange(blocks[to].before, from), &block::next);
  }

  void unlink(int index, int block::*link) noexcept {
    if (index != none) blocks[index].*link = none;
  }

  void break_up(int index) noexcept {
    block& broken = blocks[index];
    unlink(std::exchange(broken.before, none), &block::next);
    unlink(std::exchange(broken.next, none), &block::before);
    for_members(broken.first, broken.length, [](summary& member) { member.block = none; });
    broken.length = 0;
    broken.first = std::exchange(free_block, index);
  }

  // Faces that have no block yet get one. Few are put into the next, or lists that change often would fall to pieces.
  void join_before(int next_block, int first, int length) {
    int const both = length + blocks[next_block].length;
    if (length < fewest_in_block && both <= 2 * faces_in_block) {
      break_up(next_block);
      length = both;
    }
    join(first, length);
  }

  bool refuses_block(int index, face_summaries::wish const& wanted) {
    block& asked = blocks[index];
    if (!grants(asked, wanted)) return true;
    bool passed = wanted.search != 0;
    auto const check = [&](summary const& each) { passed = passed && each.passed_by == wanted.search; };
    if (passed) for_members(asked.first, asked.length, check);
    if (passed) asked.passed_by = wanted.search;
    return passed;
  }

  // From the start of a block, goes past those that hold nothing wanted: to the last face of one, or to the first of
  // the next. Answers how many faces lie before it.
  std::size_t pass_blocks(int& here, face_summaries::wish const& wanted) {
    std::size_t passed = 0;
    for (int index = all[here].block; index != none && passed < current; index = blocks[index].next) {
      here = blocks[index].first;
      if (!refuses_block(index, wanted)) return passed;
      passed += blocks[index].length;
      here = blocks[index].last;
    }
    return passed - 1;
  }
};

// Never destroyed, so that static destructors may still lose entities.
union lasting_store {
  constexpr lasting_store() : value() {}
  ~lasting_store() {}
  summary_store value;
};
constinit lasting_store lasting;

summary_store& store() { return lasting.value; }

// For the beginning of a walk, which relies on the places of summaries.
summary_store& tidy_store() {
  summary_store& kept = store();
  if (kept.all.size() > kept.current + kept.current / 2 + faces_asked_directly) kept = {};
  return kept;
}

}  // namespace

void face_summaries::drop(ENTITY const& entity) noexcept {
  summary_store& kept = store();
  int const index = std::exchange(entity.summary_, none);
  if (index >= std::ssize(kept.all) || kept.all[index].of != &entity || !kept.all[index].current) return;
  if (int const block = kept.all[index].block; block != none) kept.break_up(block);
  if (int const lump = kept.all[index].lump; lump != none) kept.forget_faces(lump);
  kept.all[index].current = false;
  --kept.current;
}

// `spare` is where its summary used to be, perhaps.
template <class Entity>
int face_summaries::current_summary(Entity* entity, int spare) {
  summary_store& kept = store();
  if (kept.holds(spare, entity) && kept.all[spare].current) return spare;
  if (kept.holds(entity->summary_, entity) && kept.all[entity->summary_].current) return entity->summary_;
  if (!kept.holds(spare, entity)) {
    kept.all.emplace_back();
    spare = static_cast<int>(kept.all.size()) - 1;
  }
  kept.all[spare] = summary(entity);
  ++kept.current;
  return entity->summary_ = spare;
}

// Following a link notes the place that it leads to, so that the next walk reads nothing but summaries.
template <class Entity>
int face_summaries::next_summary(int from) {
  summary const& here = store().all[from];
  if (!here.next) return none;
  int const found = current_summary(static_cast<Entity*>(here.next), here.next_summary);
  return store().all[from].next_summary = found;
}

template <class Entity>
int face_summaries::summary_below(int from) {
  summary const& here = store().all[from];
  if (!here.below) return none;
  int const found = current_summary(static_cast<Entity*>(here.below), here.summary_below);
  return store().all[from].summary_below = found;
}

// Visits the faces that grant a wish, in the order of their list, until `visit` returns true. False if the list runs
// into itself.
template <class Visit>
bool face_summaries::walk(int first, wish const& wanted, Visit const& visit) {
  summary_store& kept = store();
  int here = first;
  int loose = none, loose_length = 0;  // The faces just passed that are in no block.
  for (std::size_t steps = 0; steps < kept.current; ++steps) {
    if (kept.all[here].block == none) {
      if (loose_length++ == 0) loose = here;
    } else {
      if (loose_length > 0 && kept.starts_block(here)) kept.join_before(kept.all[here].block, loose, loose_length);
      loose_length = 0;
      if (kept.starts_block(here)) steps += kept.pass_blocks(here, wanted);
    }
    if (grants(kept.all[here], wanted) && visit(kept.all[here].face())) return true;
    if (loose_length == faces_in_block) kept.join(loose, std::exchange(loose_length, 0));

    int const block_left = kept.all[here].block;
    if (block_left != none && kept.blocks[block_left].last != here) {
      here = kept.all[here].next_summary;  // It holds for as long as the block does.
      continue;
    }
    here = next_summary<FACE>(here);
    if (here == none) return true;
    if (block_left != none && kept.all[here].block != none && kept.starts_block(here))
      kept.link(block_left, kept.all[here].block);
  }
  return false;
}

// A sheet that is being built has many lumps of a few faces each.
void face_summaries::sum_up_small_lump(int lump, std::uint64_t search) {
  int const shell = summary_below<SHELL>(lump);
  if (shell == none || store().all[shell].next) return;
  std::array<int, faces_in_small_lump> faces;
  std::size_t count = 0;
  for (int face = summary_below<FACE>(shell); face != none; face = next_summary<FACE>(face)) {
    if (count == faces.size()) return;
    faces[count++] = face;
  }
  store().all[shell].lump = lump;
  store().sum_up(lump, std::span(faces).first(count), search);
}

void face_summaries::select(FACE* first, wish const& wanted, std::vector<FACE*>& found) {
  std::size_t const found_before = found.size();
  FACE* face = first;
  for (int i = 0; face && i < faces_asked_directly; ++i, face = face->next()) {
    if (grants(summary(face), wanted)) found.push_back(face);
  }
  auto const add = [&](FACE* each) {
    found.push_back(each);
    return false;
  };
  if (!face) return;
  tidy_store();
  if (walk(current_summary(face, none), wanted, add)) return;

  // The list runs into itself.
  found.resize(found_before);
  for (FACE* each : list_from(first)) {
    if (grants(summary(each), wanted)) found.push_back(each);
  }
}

bool face_summaries::select(LUMP* first, wish const& wanted, std::vector<FACE*>& found) {
  std::size_t const found_before = found.size();
  auto const add = [&](FACE* each) {
    found.push_back(each);
    return false;
  };
  summary_store& kept = tidy_store();
  std::size_t steps = 0;
  bool sound = true;
  int loose = none, loose_length = 0;  // The lumps just passed that are known, but in no block.
  for (int lump = current_summary(first, none); sound && lump != none; lump = next_summary<LUMP>(lump)) {
    sound = ++steps <= kept.current;
    if (kept.refuses_lumps(lump, wanted)) {
      kept.join_lumps(loose, std::exchange(loose_length, 0), wanted.search, kept.all[lump].block);
      block const& refused = kept.blocks[kept.all[lump].block];
      steps += refused.length - 1;
      lump = refused.last;
      continue;
    }
    if (!kept.knows(lump, wanted.search)) sum_up_small_lump(lump, wanted.search);
    if (!kept.knows(lump, wanted.search) || kept.all[lump].block != none) {
      kept.join_lumps(loose, std::exchange(loose_length, 0), wanted.search);
    } else {
      if (loose_length++ == 0) loose = lump;
      if (loose_length == lumps_in_block) kept.join_lumps(loose, std::exchange(loose_length, 0), wanted.search);
    }
    if (kept.refuses(lump, wanted)) continue;
    for (int shell = summary_below<SHELL>(lump); sound && shell != none; shell = next_summary<SHELL>(shell)) {
      int const face = summary_below<FACE>(shell);
      sound = ++steps <= kept.current && (face == none || walk(face, wanted, add));
    }
  }
  if (!sound) found.resize(found_before);
  return sound;
}

QELbox face_summaries::bound(FACE* first, std::vector<FACE*>& unbounded) {
  QELbox box;
  std::size_t const unbounded_before = unbounded.size();
  auto const add = [&](FACE* face) { face->bound() ? void(box |= *face->bound()) : unbounded.push_back(face); };
  FACE* face = first;
  for (int i = 0; face && i < faces_asked_directly; ++i, face = face->next()) add(face);
  if (!face) return box;

  summary_store const& kept = tidy_store();
  int here = current_summary(face, none);
  QELbox const nowhere;
  walk(here, {&nowhere, false}, [](FACE*) { return false; });  // It joins faces in blocks.
  for (std::size_t steps = 0; steps < kept.current; ++steps) {
    if (kept.all[here].block != none && kept.starts_block(here)) {
      if (block const& whole = kept.blocks[kept.all[here].block]; whole.box.finite()) {
        box |= whole.box;
        steps += whole.length - 1;
        here = whole.last;
      }
    }
    if (summary const& each = kept.all[here]; each.box.finite()) {
      box |= each.box;
    } else {
      unbounded.push_back(each.face());
    }
    here = next_summary<FACE>(here);
    if (here == none) return box;
  }
  // The list runs into itself.
  unbounded.resize(unbounded_before);
  for (FACE* each : list_from(first)) add(each);
  return box;
}

FACE* face_summaries::first_not_passed(FACE* first, std::uint64_t search) {
  FACE* found = nullptr;
  auto const stop = [&](FACE* face) {
    found = face;
    return true;
  };
  tidy_store();
  if (first) walk(current_summary(first, none), {nullptr, false, search}, stop);
  return found;
}

void face_summaries::pass(FACE* face, std::uint64_t search) {
  int const index = current_summary(face, none);
  summary_store& kept = store();
  kept.all[index].passed_by = search;
  if (int const lump = kept.all[index].lump; lump != none) kept.forget_faces(lump);
}

}  // namespace qel
