#include "kernel/model/src/face_summaries.hpp"

#include <utility>
#include "kernel/model/src/links.hpp"

namespace qel {

namespace {

constexpr int none = -1;
// Lists this short need no summaries. In longer ones the first faces are the newest, and the likeliest to change.
constexpr int faces_asked_directly = 32;

struct summary {
  FACE* face = nullptr;
  FACE* next = nullptr;
  int next_summary = none;  // may be out of date, or of another face
  bool current = false;
  bool has_attribs = false;
  QELbox box;

  summary() = default;
  explicit summary(FACE* of)
      : face(of),
        next(of->next()),
        current(true),
        has_attribs(of->attrib()),
        box(of->bound() ? *of->bound() : QELbox::everywhere()) {}

  bool grants(face_summaries::wish const& wanted) const {
    return (has_attribs || !wanted.attribs) && (!wanted.region || box.overlaps(*wanted.region, 0.0));
  }
};

struct summary_store {
  std::vector<summary> all;
  std::size_t current = 0;

  bool holds(int index, FACE const* face) const {
    return index >= 0 && index < std::ssize(all) && all[index].face == face;
  }
};

// Never destroyed, so that static destructors may still lose entities.
summary_store& store() {
  static auto* const lasting = new summary_store;
  return *lasting;
}

}  // namespace

void face_summaries::drop(ENTITY const& entity) noexcept {
  summary_store& kept = store();
  int const index = std::exchange(entity.summary_, none);
  if (index >= std::ssize(kept.all) || kept.all[index].face != &entity || !kept.all[index].current) return;
  kept.all[index].current = false;
  --kept.current;
}

// `spare` is where its summary used to be, perhaps.
int face_summaries::current_summary(FACE* face, int spare) {
  summary_store& kept = store();
  if (kept.holds(spare, face) && kept.all[spare].current) return spare;
  if (kept.holds(face->summary_, face) && kept.all[face->summary_].current) return face->summary_;
  if (!kept.holds(spare, face)) {
    kept.all.emplace_back();
    spare = static_cast<int>(kept.all.size()) - 1;
  }
  kept.all[spare] = summary(face);
  ++kept.current;
  return face->summary_ = spare;
}

void face_summaries::select(FACE* first, wish const& wanted, std::vector<FACE*>& found) {
  std::size_t const found_before = found.size();
  FACE* face = first;
  for (int i = 0; face && i < faces_asked_directly; ++i, face = face->next()) {
    if (summary(face).grants(wanted)) found.push_back(face);
  }
  if (!face) return;

  summary_store& kept = store();
  if (kept.all.size() > 4 * kept.current + faces_asked_directly) kept = {};
  int index = current_summary(face, none);
  for (std::size_t steps = 0; steps < kept.current; ++steps) {
    summary const& here = kept.all[index];
    if (here.grants(wanted)) found.push_back(here.face);
    if (!here.next) return;
    int const next = current_summary(here.next, here.next_summary);
    kept.all[std::exchange(index, next)].next_summary = next;
  }

  // The list runs into itself.
  found.resize(found_before);
  for (FACE* each : list_from(first)) {
    if (summary(each).grants(wanted)) found.push_back(each);
  }
}

}  // namespace qel
