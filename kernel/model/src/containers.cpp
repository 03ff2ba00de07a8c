// The upper topology: bodies, lumps, shells, wires, faces and loops.
#include "kernel/base/save_stream.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/src/face_summaries.hpp"
#include "kernel/model/src/links.hpp"

namespace qel {

QEL_ENTITY_DEFINE(BODY);
QEL_ENTITY_DEFINE(LUMP);
QEL_ENTITY_DEFINE(SHELL);
QEL_ENTITY_DEFINE(WIRE);
QEL_ENTITY_DEFINE(FACE);
QEL_ENTITY_DEFINE(LOOP);

namespace {

void scan_neighbours(ENTITY_LIST& list, SCAN_TYPE reason, ENTITY* next, ENTITY* owner) {
  // Only a scan that goes upward may leave through the next sibling or the owner; otherwise
  // copying one part would pull in the whole body.
  if (!scans_upward(reason)) return;
  list.add(next);
  list.add(owner);
}

void drop_box(FACE const* face) {
  if (face) face->set_bound(nullptr);
}

void drop_box_of(LOOP const* loop) {
  if (loop->face()) loop->face()->drop_bound_of(loop);
}

}  // namespace

// ---- BODY

TRANSFORM* BODY::taken(TRANSFORM* transform) {
  // Marks the transform as belonging to a body; null passes through.
  if (transform) transform->is_in_use_ = true;
  return transform;
}

BODY::BODY(LUMP* lumps) : lump_(lumps) {
  walk_links<&LUMP::next>(lumps, [this](LUMP* lump) { lump->set_body(this); });
}

BODY::BODY(WIRE* wires) : wire_(wires) {
  walk_links<&WIRE::next>(wires, [this](WIRE* wire) { wire->set_body(this); });
}

void BODY::set_transform(TRANSFORM* transform) {
  TRANSFORM* const old = transform_;
  // Backed up before taken() changes its mark, so a roll-back restores the mark too.
  if (transform) transform->backup();
  set_field(transform_, taken(transform));
  // Setting the same transform again must not lose it.
  if (old && old != transform) old->lose();
}

void BODY::lose() {
  if (is_lost()) return;
  ENTITY::lose();
  // The transform goes with its body. The test at the top keeps it from being lost twice.
  if (transform_) transform_->lose();
}

void BODY::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  // The whole chain is added here, because a lump adds its next one only in an upward scan.
  list.add(list_from(lump_));
  list.add(list_from(wire_));
  scan_geometry(list, reason, transform_);
}

void BODY::save_common() const {
  // Fields carry no names, so restore_common must read them in exactly this order. The same holds
  // for each pair below.
  ENTITY::save_common();
  write_ptr(lump_);
  write_ptr(wire_);
  write_ptr(transform_);
}

void BODY::restore_common() {
  ENTITY::restore_common();
  lump_ = read_ptr<LUMP>();
  wire_ = read_ptr<WIRE>();
  transform_ = taken(read_ptr<TRANSFORM>());
}

void BODY::copy_common(BODY const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  // Each pointer is exchanged for the copy of what it pointed to, so the new body does not share
  // lumps, wires or transform with the source.
  lump_ = copies(source.lump_);
  wire_ = copies(source.wire_);
  transform_ = taken(copies(source.transform_));
}

// ---- LUMP

LUMP::LUMP(SHELL* shells, LUMP* next) : shell_(shells), next_(next) {
  // Every shell in the chain is pointed back at this lump, not just the first.
  walk_links<&SHELL::next>(shells, [this](SHELL* shell) { shell->set_lump(this); });
}

void LUMP::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  list.add(list_from(shell_));
  scan_neighbours(list, reason, next_, body_);
}

void LUMP::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(shell_);
  write_ptr(body_);
}

void LUMP::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<LUMP>();
  shell_ = read_ptr<SHELL>();
  body_ = read_ptr<BODY>();
}

void LUMP::copy_common(LUMP const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  next_ = copies(source.next_);
  shell_ = copies(source.shell_);
  body_ = copies(source.body_);
}

// ---- SHELL

SHELL::SHELL(FACE* faces, SHELL* next) : face_(faces), next_(next) {
  walk_links<&FACE::next>(faces, [this](FACE* face) { face->set_shell(this); });
}

void SHELL::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  // Faces and wires are both taken as whole chains, for the same reason as the lumps of a body.
  list.add(list_from(face_));
  list.add(list_from(wire_));
  scan_neighbours(list, reason, next_, lump_);
}

void SHELL::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(face_);
  write_ptr(wire_);
  write_ptr(lump_);
}

void SHELL::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<SHELL>();
  face_ = read_ptr<FACE>();
  wire_ = read_ptr<WIRE>();
  lump_ = read_ptr<LUMP>();
}

void SHELL::copy_common(SHELL const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  next_ = copies(source.next_);
  face_ = copies(source.face_);
  wire_ = copies(source.wire_);
  lump_ = copies(source.lump_);
}

// ---- WIRE

WIRE::WIRE(COEDGE* coedge, WIRE* next) : coedge_(coedge), next_(next) {
  // Takes over all coedges that can be reached from the given one, so a wire needs to store just
  // one of them.
  for (COEDGE* member : connected_coedges(coedge)) member->set_wire(this);
}

void WIRE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  for (COEDGE* coedge : connected_coedges(coedge_)) {
    list.add(coedge);
    // The other side of a closed edge is linked by nothing else.
    for (COEDGE* partner : partners_of(coedge)) {
      // Partners that belong to something else are left to their own owner.
      if (partner->owner() == this) list.add(partner);
    }
  }
  scan_neighbours(list, reason, next_, owner_);
}

void WIRE::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(coedge_);
  write_ptr(owner_);
}

void WIRE::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<WIRE>();
  coedge_ = read_ptr<COEDGE>();
  owner_ = read_ptr();
  // The owner is read as a plain entity, as it may be of two kinds. No owner at all is accepted.
  if (owner_ && !body() && !shell()) restore_failed("a wire belongs to neither a body nor a shell");
}

void WIRE::copy_common(WIRE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  next_ = copies(source.next_);
  coedge_ = copies(source.coedge_);
  owner_ = copies(source.owner_);
}

// ---- FACE

// Dropping a box needs no backup: a roll-back that leaves it missing does no harm.
void boxed_entity::set_bound(QELbox const* box) const {
  // Comes first, so the summaries are forgotten whether a box is set or dropped.
  face_summaries::forget(*this);
  if (!box) return box_.reset();
  backup_for_cache();
  box_ = *box;
}

void FACE::set_bound(QELbox const* box, std::shared_ptr<boxed_loops const> loops) const {
  boxed_entity::set_bound(box);
  // Loop bounds always belong to the box set with them, so the list of dropped loops starts empty
  // again.
  loop_bounds_ = std::move(loops);
  dropped_.clear();
}

// Drops the face's box but keeps the boxes of its loops, noting by serial number which of them no
// longer hold. One changed loop among many then does not cost the boxes of the others.
void FACE::drop_bound_of(LOOP const* loop) const {
  constexpr std::size_t most_dropped = 32;
  // Past 32 noted loops everything is dropped. The size is tested before the search, so with a
  // full list even a loop already noted has this effect.
  if (!loop_bounds_ || dropped_.size() == most_dropped) return set_bound(nullptr);
  boxed_entity::set_bound(nullptr);
  // Zero is noted when no particular loop is meant, as when set_loop changes the head of the
  // chain.
  std::uint64_t const dropped = loop ? loop->serial_number() : 0;
  if (std::ranges::find(dropped_, dropped) == dropped_.end()) dropped_.push_back(dropped);
}

FACE::FACE(LOOP* loops, FACE* next, SURFACE* geometry, relative_sense sense)
    : loop_(loops), next_(next), sense_(sense) {
  // Nothing may point here until nothing can fail.
  walk_links<&LOOP::next>(loops, [](LOOP* loop) { loop->backup(); });
  use_geometry(this, geometry_, geometry);
  walk_links<&LOOP::next>(loops, [this](LOOP* loop) { loop->set_face(this); });
}

void FACE::set_loop(LOOP* loop) {
  set_field(loop_, loop);
  // The loops themselves are unchanged, so their boxes may stay.
  drop_bound_of(nullptr);
}

void FACE::set_geometry(SURFACE* geometry) {
  // use_geometry is handed the field itself, so the backup has to be made here beforehand.
  backup();
  drop_box(this);
  use_geometry(this, geometry_, geometry);
}

void FACE::set_sense(relative_sense sense) {
  set_field(sense_, sense);
  // A full drop, unlike in set_loop: the loop boxes go as well.
  drop_box(this);
}

// Only the box is dealt with here; the surface is left as it is.
void FACE::transform_geometry(QELtransf const&) { drop_box(this); }

void FACE::lose() {
  if (is_lost()) return;
  ENTITY::lose();
  // Reached once per face because of the test at the top, so the surface is not released twice.
  release_geometry(this, geometry_);
}

void FACE::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  walk_links<&LOOP::next>(loop_, [&](LOOP* loop) { list.add(loop); });
  scan_geometry(list, reason, geometry_);
  scan_neighbours(list, reason, next_, shell_);
}

void FACE::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(loop_);
  write_ptr(shell_);
  write_ptr(geometry_);
  write_logical(sense_, "forward", "reversed");
  // The words must match those in restore_common, which turns them back into the same flag.
  write_logical(sides_ == double_sided, "single", "double");
  write_logical(cont_ == material_on_both_sides, "out", "in");
}

void FACE::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<FACE>();
  loop_ = read_ptr<LOOP>();
  shell_ = read_ptr<SHELL>();
  // Goes through use_geometry instead of a plain assignment, so that the surface learns of its
  // user as it does in the constructor.
  use_geometry(this, geometry_, read_ptr<SURFACE>());
  sense_ = read_logical("forward", "reversed");
  sides_ = read_logical("single", "double") ? double_sided : single_sided;
  cont_ = read_logical("out", "in") ? material_on_both_sides : void_on_both_sides;
}

void FACE::copy_common(FACE const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  next_ = copies(source.next_);
  loop_ = copies(source.loop_);
  shell_ = copies(source.shell_);
  use_geometry(this, geometry_, copies(source.geometry_));
  // The box and the loop bounds are not taken over from the source.
  sense_ = source.sense_;
  sides_ = source.sides_;
  cont_ = source.cont_;
}

// ---- LOOP

LOOP::LOOP(COEDGE* start, LOOP* next) : start_(start), next_(next) {
  // The ring is collected once, before any coedge is changed, and serves both passes.
  auto const ring = ring_of(start);
  // Nothing may point here until nothing can fail.
  for (COEDGE const* coedge : ring) coedge->backup();
  for (COEDGE* coedge : ring) coedge->set_loop(this);
}

void LOOP::set_start(COEDGE* start) {
  set_field(start_, start);
  drop_box_of(this);
}

void LOOP::set_next(LOOP* next) {
  set_field(next_, next);
  // The chain of the face changes with this link, so its box can no longer be relied on.
  drop_box_of(this);
}

void LOOP::set_face(FACE* face) {
  // Dropped twice on purpose: first while face_ still names the old face, then for the new one.
  // With only the second call, the old face would keep a box that counts a loop it no longer has.
  drop_box_of(this);
  set_field(face_, face);
  drop_box_of(this);
}

void LOOP::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  // The loop stores only its first coedge; the ring supplies the others.
  list.add(ring_of(start_));
  scan_neighbours(list, reason, next_, face_);
}

void LOOP::save_common() const {
  ENTITY::save_common();
  write_ptr(next_);
  write_ptr(start_);
  write_ptr(face_);
}

void LOOP::restore_common() {
  ENTITY::restore_common();
  next_ = read_ptr<LOOP>();
  start_ = read_ptr<COEDGE>();
  face_ = read_ptr<FACE>();
}

void LOOP::copy_common(LOOP const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  // Assigned directly and not through the setters, which would drop boxes of faces whose copies
  // may not be filled in yet.
  next_ = copies(source.next_);
  start_ = copies(source.start_);
  face_ = copies(source.face_);
}

}  // namespace qel
