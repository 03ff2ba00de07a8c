/*
 * Repeats a set of faces of a body under given motions and keeps track of which members of the
 * copies match which of the seed. api_set_pattern ends in apply, which copies the seed with the
 * loops where it meets its hosts, then marks the members and puts a holder on the body. The
 * instances are not stored: instances_of gathers them from the marks, and answers nothing once
 * they differ. To rework a seed, call find_pattern_seeds, then undo_patterns, which leaves marks
 * on the hosts, and after the change process_pat_holder_attribs_on_body.
 */
#include <algorithm>

#include "kernel/base/messages/model.hpp"
#include "kernel/geometry/moving_together.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/pattern.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

// On a face, edge or vertex of an instance; counterparts have the same slot. While the copies are away, only the host
// faces carry one.
class ATTRIB_PATTERN_MEMBER : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_PATTERN_MEMBER, ATTRIB_SYS, "pattern_member");

 public:
  // The seed is instance 0, so a host mark reads as the same -1 that pattern_index answers where
  // there is no mark.
  static constexpr int host_index = -1;

  explicit ATTRIB_PATTERN_MEMBER(ENTITY* owner = nullptr, pattern* member_of = nullptr, int instance = host_index,
                                 int place = 0)
      : ATTRIB_SYS(owner), of(member_of), index(instance), slot(place) {}

  // A host face that is cut while the copies are away must stop grown_seed on both pieces. A mark
  // with a slot is not passed on, or two entities would claim that slot.
  void split_owner(ENTITY* piece) override {
    if (index == host_index) new ATTRIB_PATTERN_MEMBER(piece, of.get());
  }
  bool pattern_compatible() const override { return true; }
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

  use_handle<pattern> of;
  int index;
  int slot;
};
QEL_ENTITY_NAMES(ATTRIB_PATTERN_MEMBER);
QEL_ENTITY_DEFINE(ATTRIB_PATTERN_MEMBER);
QEL_ENTITY_DEFINE(pattern_holder);

namespace {

using instance = std::vector<ENTITY*>;  // by slot

ATTRIB_PATTERN_MEMBER* mark_of(ENTITY const* entity, pattern const* of) {
  for (ATTRIB_PATTERN_MEMBER* mark : attribs_of<ATTRIB_PATTERN_MEMBER>(entity)) {
    if (mark->of.get() == of) return mark;
  }
  return nullptr;
}

// The order of this list gives the slots. An edge or vertex shared by several faces has to come
// once, as the counts in instances_of rely on it.
template <class Faces>
ENTITY_LIST members_of(Faces const& faces) {
  ENTITY_LIST members;
  for (ENTITY* face : faces) {
    members.add(face);
    members.add(edges_of(face));
    members.add(vertices_of(face));
  }
  return members;
}

void lose_marks(BODY const* body, pattern const* of) {
  for (ENTITY const* entity : members_of(faces_of(body))) {
    if (ATTRIB_PATTERN_MEMBER* mark = mark_of(entity, of)) mark->lose();
  }
}

ENTITY_LIST faces_among(instance const& members) {
  ENTITY_LIST faces;
  for (ENTITY* member : members) faces.add(entity_cast<FACE>(member));
  return faces;
}

// Both must be of one kind, as the casts take that for granted. A parametric surface is not
// compared, so its face passes on its sense alone.
bool is_moved_copy(ENTITY const* copy, ENTITY const* original, QELtransf const& motion) {
  if (!copy || !original) return false;
  if (auto const* vertex = entity_cast<VERTEX>(original))
    return vertex->position() * motion == static_cast<VERTEX const*>(copy)->position();
  if (auto const* edge = entity_cast<EDGE>(original))
    return edge->mid_pos() * motion == static_cast<EDGE const*>(copy)->mid_pos();
  auto const* face = static_cast<FACE const*>(original);
  auto const* twin = static_cast<FACE const*>(copy);
  surface const& shape = twin->geometry()->equation();
  return face->sense() == twin->sense() && (shape.parametric() || *face->geometry()->trans_surface(motion) == shape);
}

// The seed and then its copies; nothing if they are no longer alike.
std::vector<instance> instances_of(pattern_holder const* holder) {
  pattern const* const of = holder->get_pattern();
  std::vector<instance> found(of->motions().size() + 1);
  for (ENTITY* entity : members_of(faces_of(holder->owner()))) {
    ATTRIB_PATTERN_MEMBER const* const mark = mark_of(entity, of);
    if (!mark || mark->index < 0) continue;
    instance& members = found[mark->index];
    // Slots turn up in no set order. If slot 4 comes first, the list grows to five with null in 0
    // to 3, and a null that is never filled fails in is_moved_copy.
    members.resize(std::max<std::size_t>(members.size(), mark->slot + 1));
    members[mark->slot] = entity;
  }
  instance const& seed = found.front();
  for (std::size_t i = 0; i < found.size(); ++i) {
    if (found[i].empty() || found[i].size() != seed.size()) return {};
    // Counts what the faces have now, marked or not. One face with two edges and two vertices has
    // five slots; splitting an edge adds an unmarked edge and vertex, and seven is not five.
    if (std::cmp_not_equal(members_of(faces_among(found[i])).count(), seed.size())) return {};
    for (std::size_t slot = 0; slot < seed.size(); ++slot) {
      if (!is_moved_copy(found[i][slot], seed[slot], i == 0 ? QELtransf() : of->motions()[i - 1])) return {};
    }
  }
  return found;
}

// The loops in which the other faces of the body meet these.
ENTITY_LIST rims_of(ENTITY_LIST const& faces) {
  ENTITY_LIST rims;
  for (ENTITY const* face : faces) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (coedge->partner() && !faces.contains(coedge->partner()->face())) rims.add(coedge->partner()->loop());
    }
  }
  // A rim that also borders other faces cannot be copied with the seed alone, so each of its
  // coedges must have its partner on these faces.
  for (ENTITY const* rim : rims) {
    for (COEDGE const* coedge : coedges_of(rim)) {
      if (!coedge->partner() || !faces.contains(coedge->partner()->face())) sys_error(MODEL_BAD_PATTERN);
    }
  }
  return rims;
}

// Answers the copies of `members`.
instance add_copy(ENTITY_LIST const& seed, ENTITY_LIST const& rims, ENTITY_LIST const& members,
                  QELtransf const& motion) {
  // Faces and rims are copied in one call so that they go on sharing edges. copy_of needs both
  // lists in step, edges and vertices included, since members are looked up there too.
  ENTITY_LIST originals = seed;
  originals.add(rims);
  ENTITY_LIST copies;
  copy_entities(originals, copies, SCAN_CONTENTS);
  ENTITY_LIST moved;
  moving_together const sharing;
  for (ENTITY* copy : copies) copy->apply_transform(motion, moved);
  for (ENTITY* copy : copies) trans_attrib(copy, motion);

  auto const copy_of = [&](ENTITY const* original) { return copies[originals.lookup(original)]; };
  for (FACE const* face : seed.array<FACE>()) add_face(face->shell(), static_cast<FACE*>(copy_of(face)));
  for (LOOP const* rim : rims.array<LOOP>()) {
    auto* const loop = static_cast<LOOP*>(copy_of(rim));
    // The copy goes into the host of the seed's own rim, even if the motion leads off that face;
    // the check in apply has to find that. sg_add_pcurve_to_coedge reads the surface from the
    // face, so the loop must be added first.
    add_loop(rim->face(), loop);
    for (COEDGE* coedge : coedges_of(loop)) sg_add_pcurve_to_coedge(coedge);
  }
  instance made;
  for (ENTITY const* member : members) made.push_back(copy_of(member));
  return made;
}

void apply(BODY* body, pattern* applied, ENTITY_LIST const& seed) {
  ENTITY_LIST const rims = rims_of(seed);
  if (rims.empty()) sys_error(MODEL_BAD_PATTERN);
  ENTITY_LIST const members = members_of(seed);
  std::vector<instance> instances{members.array()};
  for (QELtransf const& motion : applied->motions()) instances.push_back(add_copy(seed, rims, members, motion));
  // Comes before the marks, so that a body that fails gets neither marks nor holder.
  if (!check_body_validity(body).ok()) sys_error(MODEL_BAD_PATTERN);
  for (int index = 0; std::cmp_less(index, instances.size()); ++index) {
    for (int slot = 0; slot < members.count(); ++slot)
      new ATTRIB_PATTERN_MEMBER(instances[index][slot], applied, index, slot);
  }
  new pattern_holder(body, applied);
}

// All that can be reached from what is left of the seed without entering a host.
ENTITY_LIST grown_seed(ENTITY_LIST const& seed, pattern const* of) {
  ENTITY_LIST faces;
  for (ENTITY* face : seed) {
    if (!face->is_lost()) faces.add(face);
  }
  // The list grows while it is walked, so that added faces are searched in their turn. Without the
  // host marks the walk would spread over all that is connected.
  for (ENTITY const* face : faces) {
    for (COEDGE const* coedge : coedges_of(face)) {
      if (coedge->partner() && !mark_of(coedge->partner()->face(), of)) faces.add(coedge->partner()->face());
    }
  }
  return faces;
}

}  // namespace

ENTITY_LIST pattern_holder::get_list() const {
  ENTITY_LIST faces;
  for (instance const& members : instances_of(this)) faces.add(faces_among(members));
  return faces;
}

// Answers the number of instances, seed included, or -1 if the pattern has lapsed or a list has a
// member from some instances but not from others. Three motions give 4; a list with the same face
// from three of those four gives -1.
int pattern_holder::compare_lists(std::span<ENTITY_LIST const> lists) const {
  std::vector<instance> const instances = instances_of(this);
  if (instances.empty()) return -1;
  for (ENTITY_LIST const& list : lists) {
    for (std::size_t slot = 0; slot < instances.front().size(); ++slot) {
      auto const listed = [&](instance const& members) { return list.contains(members[slot]); };
      if (std::ranges::any_of(instances, listed) && !std::ranges::all_of(instances, listed)) return -1;
    }
  }
  return static_cast<int>(instances.size());
}

int ENTITY::pattern_index() const {
  ATTRIB_PATTERN_MEMBER const* const mark = find<ATTRIB_PATTERN_MEMBER>(this);
  return mark ? mark->index : -1;
}

pattern_holder* ENTITY::get_pattern_holder() const {
  ATTRIB_PATTERN_MEMBER const* const mark = find<ATTRIB_PATTERN_MEMBER>(this);
  if (!mark) return nullptr;
  for (pattern_holder* holder : attribs_of<pattern_holder>(get_owner(this))) {
    if (holder->get_pattern() == mark->of.get()) return holder;
  }
  return nullptr;
}

void ENTITY::remove_pattern() {
  for (pattern_holder* holder : attribs_of<pattern_holder>(this)) {
    lose_marks(entity_cast<BODY>(this), holder->get_pattern());
    holder->lose();
  }
}

// One lapsed pattern makes the answer false, upon which api_set_pattern removes all patterns of
// the body.
bool BODY::contains_pattern() const {
  std::vector<pattern_holder*> const holders = attribs_of<pattern_holder>(this);
  auto const lapsed = [](pattern_holder const* holder) { return instances_of(holder).empty(); };
  return !holders.empty() && std::ranges::none_of(holders, lapsed);
}

// Both lists grow together, so that equal places belong together. Call it before undo_patterns,
// which loses the holders that are read here.
void BODY::find_pattern_seeds(VOID_LIST& patterns, std::vector<ENTITY_LIST>& seeds) const {
  for (pattern_holder const* holder : attribs_of<pattern_holder>(this)) {
    std::vector<instance> const instances = instances_of(holder);
    if (instances.empty()) continue;
    patterns.add(holder->get_pattern());
    seeds.push_back(faces_among(instances.front()));
  }
}

void BODY::undo_patterns() {
  for (pattern_holder* holder : attribs_of<pattern_holder>(this)) {
    std::vector<instance> const instances = instances_of(holder);
    if (instances.empty()) continue;
    for (instance const& copy : std::span(instances).subspan(1)) {
      ENTITY_LIST const faces = faces_among(copy);
      // Rims are found through the partners of the copied faces, so the loops go while those faces
      // are still there.
      for (LOOP* rim : rims_of(faces).array<LOOP>()) delete_loop(rim);
      for (FACE* face : faces.array<FACE>()) delete_face(face);
    }
    pattern* const of = holder->get_pattern();
    lose_marks(this, of);
    // Has to follow lose_marks, which would take these marks away as well. A host with several
    // rims gets one mark.
    for (LOOP const* rim : rims_of(faces_among(instances.front())).array<LOOP>()) {
      if (!mark_of(rim->face(), of)) new ATTRIB_PATTERN_MEMBER(rim->face(), of);
    }
    holder->lose();
  }
}

outcome api_set_pattern(ENTITY_LIST const& seed_faces, std::span<QELtransf const> motions, OrvoOptions* options) {
  return api_frame("api_set_pattern", options, [&] {
    check_not_empty(seed_faces);
    for (ENTITY const* face : seed_faces) check_face(face);
    BODY* const body = get_owning_body(seed_faces.first());
    check_body(body);
    if (!body->contains_pattern()) body->remove_pattern();
    for (ENTITY const* member : members_of(seed_faces)) {
      if (get_owner(member) != body || member->pattern_index() >= 0) sys_error(MODEL_BAD_PATTERN);
    }
    for (QELtransf const& motion : motions) {
      if (motion.reflect() || std::abs(motion.scaling() - 1.0) > QELresnor) sys_error(MODEL_BAD_PATTERN);
    }
    apply(body, make_handle<pattern>(std::vector(motions.begin(), motions.end())).get(), seed_faces);
  });
}

outcome process_pat_holder_attribs_on_body(BODY* body, VOID_LIST const& patterns, std::span<ENTITY_LIST const> seeds) {
  return bulletin_block([&] {
    for (int i = 0; i < patterns.count(); ++i) {
      auto* const applied = static_cast<pattern*>(patterns[i]);
      // The host marks bound the walk, so the seed is grown before they are lost. If nothing is
      // left of it there are no rims, and apply raises MODEL_BAD_PATTERN.
      ENTITY_LIST const seed = grown_seed(seeds[i], applied);
      lose_marks(body, applied);
      apply(body, applied, seed);
    }
  });
}

}  // namespace qel
