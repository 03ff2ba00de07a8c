/*
 * Ties a blend sheet to its blank by an attribute on the sheet, which holds the blank and a hash
 * of its state. note_origin stores that hash; both forms of check_origin work it out afresh and
 * raise BL_WRONG_INPUT if it differs. A stage must therefore check before it changes the blank and
 * note it again afterwards, or the next check fails.
 */
#include "blnd/blend_api/src/sheet_origin.hpp"

#include <bit>
#include <cstdint>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Of the topology, where it lies, and the marks. Stamps would not do, as mere questions leave their answers on a body.
class fingerprint {
 public:
  // The order in which the body lists its parts counts too. Surfaces and curves enter as entities,
  // not by their equations; where things lie is taken from the vertices and the middles of edges.
  explicit fingerprint(BODY const* body) : placement_(get_owner_transf(body)) {
    add_marks(body);
    for (FACE const* face : faces_of(body)) {
      add(face);
      add(face->geometry());
      add_marks(face);
      for (COEDGE const* coedge : coedges_of(face)) {
        add(coedge);
        add(coedge->edge());
      }
    }
    for (EDGE const* edge : edges_of(body)) {
      add(edge->geometry());
      // An edge without a curve has no middle to ask for. Its null geometry has been mixed in just
      // before.
      if (edge->geometry()) add(edge_mid_pos(edge));
      add_marks(edge);
    }
    for (VERTEX const* vertex : vertices_of(body)) {
      add(vertex->position());
      add_marks(vertex);
    }
  }

  std::uint64_t value() const { return hash_; }

 private:
  // The multiplication makes the order matter, and the 1 lets even a zero count: from hash 0, a
  // null entity gives 1, and a second one the multiplier plus 1.
  void mix(std::uint64_t bits) { hash_ = (hash_ ^ bits) * 0x9e3779b97f4a7c15u + 1; }
  void add(ENTITY const* entity) { mix(entity ? entity->serial_number() : 0); }
  void add(double number) { mix(std::bit_cast<std::uint64_t>(number)); }
  void add(QELposition const& point) {
    // Taken through the body's transform, so that moving the whole blank counts as a change.
    QELposition const placed = point * placement_;
    for (double const coordinate : {placed.x(), placed.y(), placed.z()}) add(coordinate);
  }
  void add_marks(ENTITY const* entity) {
    for (ATTRIB_BLEND const* mark : attribs_of<ATTRIB_BLEND>(entity)) {
      add(mark);
      // Where the size is worked out, as for a round of fixed width, it may come out otherwise by its last digits.
      if (auto const* const blend = entity_cast<ATTRIB_FFBLEND>(mark)) add(static_cast<float>(blend->blend_size(true)));
    }
  }

  QELtransf const placement_;
  std::uint64_t hash_ = 0;
};

}  // namespace

class ATTRIB_SHEET_ORIGIN : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_SHEET_ORIGIN, ATTRIB_SYS, "sheet_origin");

 public:
  explicit ATTRIB_SHEET_ORIGIN(BODY* made = nullptr, BODY* blank = nullptr, BODY const* sheet = nullptr)
      : ATTRIB_SYS(made) {
    // Without a blank the fields stay null and zero, and is_up_to_date() is false.
    if (!blank) return;
    blank_ = new QELCOLLECTION;
    blank_->add_ent(blank);
    state_ = fingerprint(blank).value();
    sheet_ = sheet ? sheet->serial_number() : 0;
  }

  // Null once it has been deleted.
  BODY* blank() const {
    auto* const body = blank_ ? static_cast<BODY*>(blank_->list().first()) : nullptr;
    return body && !body->is_lost() ? body : nullptr;
  }
  bool is_up_to_date() const { return blank() && fingerprint(blank()).value() == state_; }
  bool is_from(BODY const* sheet) const { return sheet->serial_number() == sheet_; }

  void lose() override {
    // The collection was made by this attribute and goes with it, unless it is lost already.
    if (blank_ && !blank_->is_lost()) blank_->lose();
    ATTRIB_SYS::lose();
  }
  // A copied sheet thus has no note of its own, and check_origin refuses it.
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

 private:
  QELCOLLECTION* blank_ = nullptr;  // which tells when the body goes
  std::uint64_t state_ = 0;
  std::uint64_t sheet_ = 0;
};
QEL_ENTITY_NAMES(ATTRIB_SHEET_ORIGIN);
QEL_ENTITY_DEFINE(ATTRIB_SHEET_ORIGIN);

BODY* blank_of_request(ENTITY_LIST const& entities) {
  for (ENTITY const* entity : entities) {
    // A blend attribute stands for the entity that bears it. One without an owner, or an entity in
    // no body, is passed over for the next.
    ENTITY const* const owner = is_ATTRIB_BLEND(entity) ? entity->owner() : entity;
    if (BODY* const body = owner ? get_owning_body(owner) : nullptr) return body;
  }
  return nullptr;
}

void note_origin(BODY* made, BODY* blank, BODY const* sheet) {
  if (!made || !blank) return;
  // The old note goes first, so that a later check can find just the new one.
  lose_attribs<ATTRIB_SHEET_ORIGIN>(made);
  new ATTRIB_SHEET_ORIGIN(made, blank, sheet);
}

void check_origin(BODY const* made, BODY const* blank, BODY const* sheet) {
  ATTRIB_SHEET_ORIGIN const* const origin = find<ATTRIB_SHEET_ORIGIN>(made);
  // A null sheet leaves out that test. If blank is null and the noted one has gone, the two agree,
  // but is_up_to_date() still fails.
  if (!origin || origin->blank() != blank || (sheet && !origin->is_from(sheet)) || !origin->is_up_to_date())
    sys_error(BL_WRONG_INPUT);
}

BODY* check_origin(BODY const* made) {
  ATTRIB_SHEET_ORIGIN const* const origin = find<ATTRIB_SHEET_ORIGIN>(made);
  // This fails for a lost blank as well, so the body returned is not null.
  if (!origin || !origin->is_up_to_date()) sys_error(BL_WRONG_INPUT);
  return origin->blank();
}

}  // namespace qel
