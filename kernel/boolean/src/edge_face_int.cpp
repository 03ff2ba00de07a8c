/*
 * Keeps the places where an edge or vertex meets a face as chains of records, held by an attribute
 * on that edge or vertex which names the face. An attribute starts with one list and takes on more
 * when the faces beside its owner need their own; a side without one falls back on the first.
 * Attributes also join a ring, through which init_attrib_efint_list drops them all without walking
 * a model.
 */
#include "kernel/boolean/edge_face_int.hpp"

#include <algorithm>
#include <utility>

#include "kernel/base/debug.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// Heads the ring of every attribute made or restored since the last fresh start, backup copies among them.
constinit ATTRIB_EFINT::register_link efint_register{nullptr, &efint_register, &efint_register};

// An attribute counts only if the walk along its owner's attributes comes upon it, since copies in
// the ring need not be on that chain.
bool hangs_on_its_owner(ATTRIB_EFINT const* attrib) {
  if (attrib->is_lost()) return false;
  ATTRIB_EFINT const* listed = find<ATTRIB_EFINT>(attrib->owner());
  while (listed && listed != attrib) listed = find_next<ATTRIB_EFINT>(listed);
  return listed != nullptr;
}

ATTRIB_EFINT* find_against(ENTITY const* owner, ENTITY const* face) {
  ATTRIB_EFINT* attrib = find<ATTRIB_EFINT>(owner);
  while (attrib && attrib->face() != face) attrib = find_next<ATTRIB_EFINT>(attrib);
  return attrib;
}

curve_surf_list copy_of(curve_surf_list const& hit) { return hit ? std::make_unique<curve_surf_int>(*hit) : nullptr; }

}  // namespace

// A null hit is allowed, and then point and parameter are not taken from it. Otherwise they are
// held twice, and moving a record means changing both places.
edge_face_int::edge_face_int(edge_face_ptr rest, EDGE* on, std::unique_ptr<curve_surf_int> hit)
    : next(std::move(rest)), cs_int(std::move(hit)), edge(on) {
  if (!cs_int) return;
  int_point = cs_int->int_point;
  param = cs_int->param;
}

// The hits are cloned, so changing the copy's leaves the original's alone. The next link is not
// copied: the copy stands outside any chain.
edge_face_int::edge_face_int(edge_face_int const& other)
    : use_counted(other),
      cs_int(copy_of(other.cs_int)),
      second_cs_int(copy_of(other.second_cs_int)),
      int_point(other.int_point),
      param(other.param),
      edge(other.edge),
      vertex(other.vertex),
      body(other.body),
      kind(other.kind),
      graph_edge(other.graph_edge),
      graph_vertex(other.graph_vertex) {}

edge_face_ptr make_edge_face_int(EDGE* edge, QELposition const& point, double param, curve_surf_rel before,
                                 curve_surf_rel after) {
  return make_handle<edge_face_int>(nullptr, edge,
                                    std::make_unique<curve_surf_int>(nullptr, point, param, before, after));
}

QEL_ENTITY_DEFINE(ATTRIB_EFINT);

ATTRIB_EFINT::ATTRIB_EFINT(ENTITY* owner, FACE* face, edge_face_ptr list, double start, double end, FACE* side)
    : ATTRIB_SYS(owner), face_(face), start_(start), end_(end), sole_{side, std::move(list)} {
  enrol();
}

ATTRIB_EFINT::ATTRIB_EFINT(ATTRIB_EFINT const& source)
    : ATTRIB_SYS(source),
      face_(source.face_),
      start_(source.start_),
      end_(source.end_),
      sole_(source.sole_),
      several_(source.several_) {
  enrol();
}

// The lists move over but the ring link does not: the new object enrols itself, and the source
// stays in the ring until it leaves.
ATTRIB_EFINT::ATTRIB_EFINT(ATTRIB_EFINT&& source)
    : ATTRIB_SYS(source),
      face_(source.face_),
      start_(source.start_),
      end_(source.end_),
      sole_(std::move(source.sole_)),
      several_(std::move(source.several_)) {
  enrol();
}

ATTRIB_EFINT::~ATTRIB_EFINT() { link_.leave(); }

// Ends up pointing at itself, so that leaving twice changes nothing.
void ATTRIB_EFINT::register_link::leave() {
  previous->next = next;
  next->previous = previous;
  previous = next = this;
}

// Joins at the tail, just before the head. Leaving first makes a repeated call move the link
// instead of tearing the ring.
void ATTRIB_EFINT::enrol() {
  link_.leave();
  link_.previous = efint_register.previous;
  link_.next = &efint_register;
  link_.previous->next = efint_register.previous = &link_;
}

// The ring may have been emptied since the attribute was deleted, so one that comes back has to
// join again.
void ATTRIB_EFINT::roll_notify(BULLETIN_TYPE change, ENTITY*) {
  if (change == DELETE_BULLETIN) enrol();
}

void ATTRIB_EFINT::set_range(double start, double end) {
  set_field(start_, start);
  set_field(end_, end);
}

bool ATTRIB_EFINT::has_side(FACE const* side) const {
  return std::ranges::any_of(lists(), [side](side_list const& list) { return list.side == side; });
}

edge_face_int* ATTRIB_EFINT::intersect(FACE const* side) const {
  auto const found = std::ranges::find(lists(), side, &side_list::side);
  return found == lists().end() ? intersect() : found->records.get();
}

edge_face_int* ATTRIB_EFINT::context_get_intersect(COEDGE const* coedge) const {
  return coedge ? intersect(coedge->face()) : intersect();
}

// The first if the side has none of its own.
ATTRIB_EFINT::side_list& ATTRIB_EFINT::list_for(FACE const* side) {
  if (!several_) return sole_;
  auto const found = std::ranges::find(*several_, side, &side_list::side);
  return found == several_->end() ? several_->front() : *found;
}

void ATTRIB_EFINT::set_intersect(edge_face_ptr list) {
  backup();
  (several_ ? several_->front() : sole_).records = std::move(list);
}

// A side without a list of its own gets none here: the first list is replaced, for all sides that
// fall back on it. The overload taking a FACE adds a list instead.
void ATTRIB_EFINT::context_set_intersect(COEDGE const* coedge, edge_face_ptr list) {
  if (!coedge) return set_intersect(std::move(list));
  backup();
  list_for(coedge->face()).records = std::move(list);
}

void ATTRIB_EFINT::set_intersect(FACE* side, edge_face_ptr list) {
  backup();
  if (has_side(side)) {
    list_for(side).records = std::move(list);
  } else {
    // The first extra side turns the single list {A} into the vector {A, B}. From then on the
    // setters write to several_ and leave sole_ as it was.
    if (!several_) several_ = std::make_unique<std::vector<side_list>>(1, sole_);
    several_->push_back({side, std::move(list)});
  }
}

void ATTRIB_EFINT::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Face", face_, file);
  for (side_list const& list : lists()) {
    for (edge_face_int const& record : records_of(list.records)) debug_real("Meets at", record.param, file);
  }
}

ATTRIB_EFINT* find_efint(EDGE const* edge, ENTITY const* face) { return find_against(edge, face); }

ATTRIB_EFINT* find_vfint(VERTEX const* vertex, ENTITY const* face) { return find_against(vertex, face); }

void attach_vfint(FACE* face, edge_face_int* record, COEDGE const* coedge) {
  VERTEX* const vertex = record->vertex;
  if (!vertex) return;
  ATTRIB_EFINT* attrib = find_vfint(vertex, face);
  if (!is_TVERTEX(vertex)) {
    if (!attrib) new ATTRIB_EFINT(vertex, face, record);
    return;
  }
  std::vector<FACE*> sides = coedge ? std::vector{coedge->face()} : faces_of(record->edge);
  if (sides.empty()) sides.push_back(nullptr);
  // With sides F1 and F2 and no attribute yet, F1's turn creates it with F1's list, and F2's turn
  // adds another. Lists already there are kept.
  for (FACE* side : sides) {
    if (!attrib) attrib = new ATTRIB_EFINT(vertex, face, record, 0.0, 0.0, side);
    if (!attrib->has_side(side)) attrib->set_intersect(side, record);
  }
}

void init_attrib_efint_list() {
  std::vector<ATTRIB_EFINT*> live;
  // The null attrib of the head ends the walk. Gathering comes first, so that nothing lose() does
  // to the ring can upset it.
  for (auto const* link = efint_register.next; link->attrib; link = link->next) {
    if (hangs_on_its_owner(link->attrib)) live.push_back(link->attrib);
  }
  for (ATTRIB_EFINT* attrib : live) attrib->lose();
  while (efint_register.next->attrib) efint_register.next->leave();
}

}  // namespace qel
