// Moving entities.
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "kernel/base/messages/base.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/moving_together.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// What the running transform_entity() has moved. Attributes that share geometry with each other or with the topology
// each ask for it to be moved, and know nothing of the others.
ENTITY_LIST* moved_so_far = nullptr;

class move_scope {
 public:
  explicit move_scope(ENTITY_LIST& moved) : outer_(std::exchange(moved_so_far, &moved)) {}
  move_scope(move_scope const&) = delete;
  move_scope& operator=(move_scope const&) = delete;
  ~move_scope() { moved_so_far = outer_; }

 private:
  ENTITY_LIST* outer_;
};

// With the attributes, but not with what they lead to: moving that is their own business.
ENTITY_LIST contents_of(ENTITY* entity) {
  ENTITY_LIST contents{entity};
  for (ENTITY* member : contents) {
    if (member->is_lost()) {
      contents.remove(member);
      continue;
    }
    if (!is_ATTRIB(member)) member->copy_scan(contents, SCAN_CONTENTS);
    contents.add(attribs_of(member));
  }
  return contents;
}

// What has been moved by NaN or infinity, or shrunk to nothing, can never be saved and restored.
void check_finite(QELtransf const& transform) {
  double const scale = transform.scaling();
  bool finite = std::isfinite(scale) && std::isfinite(1.0 / scale) && std::isfinite(transform.translation().len_sq());
  for (int axis = 0; axis < 3; ++axis) finite = finite && std::isfinite(transform.axis_image(axis).len_sq());
  if (!finite) sys_error(BASE_BAD_TRANSFORM);
}

// Gives the contents their own copies of geometry that something else uses too.
class unsharer {
 public:
  explicit unsharer(ENTITY_LIST const& contents) : contents_(contents) {
    for (ENTITY* member : contents) {
      if (COEDGE* coedge = entity_cast<COEDGE>(member)) unshare(coedge);
    }
    for (ENTITY* member : contents) {
      if (FACE* face = entity_cast<FACE>(member)) unshare_geometry(face);
      if (VERTEX* vertex = entity_cast<VERTEX>(member)) unshare_geometry(vertex);
      if (EDGE* edge = entity_cast<EDGE>(member)) unshare(edge);
    }
  }

  bool changed() const { return !copies_.empty(); }

 private:
  bool is_shared(shared_geometry const* geometry) const {
    return geometry && (copies_.contains(geometry) || std::ranges::any_of(geometry->owners(), [this](ENTITY* owner) {
                          return !contents_.contains(owner);
                        }));
  }

  template <class Geometry>
  Geometry* own_copy(Geometry* geometry) {
    ENTITY*& copy = copies_[geometry];
    if (!copy) copy = copy_entity_contents(geometry);
    return static_cast<Geometry*>(copy);
  }
  template <class Geometry>
  Geometry* own_copy(geometry_link<Geometry> const& link) {
    return own_copy(link.get());
  }

  template <class Owner>
  void unshare_geometry(Owner* owner) {
    if (is_shared(owner->geometry())) owner->set_geometry(own_copy(owner->geometry()));
  }

  void unshare(EDGE* edge) {
    if (!is_shared(edge->geometry())) return;
    QELinterval const range = edge->param_range();
    edge->set_geometry(own_copy(edge->geometry()));
    edge->set_param_range(range);
  }

  void unshare(COEDGE* coedge) {
    PCURVE* const path = coedge->geometry();
    if (!is_shared(path) && path && is_shared(path->ref_curve())) {
      path->set_def(own_copy(path->ref_curve()), path->index(), false, QELpar_vec(path->offset()));
    } else {
      unshare_geometry(coedge);
    }
  }

  ENTITY_LIST const& contents_;
  std::unordered_map<ENTITY const*, ENTITY*> copies_;
};

// Surfaces carry their normals through a reflection, which puts each face to the right of its coedges.
void reverse_loops(ENTITY_LIST const& contents) {
  ENTITY_LIST pcurves;
  std::vector<COEDGE*> reversed;
  for (ENTITY* member : contents) {
    COEDGE* const coedge = entity_cast<COEDGE>(member);
    if (!coedge || !contents.contains(coedge->loop())) continue;
    COEDGE* const next = coedge->next();
    coedge->set_next(coedge->previous());
    coedge->set_previous(next);
    coedge->set_sense(!coedge->sense());
    pcurves.add(coedge->geometry());
    reversed.push_back(coedge);
  }
  for (PCURVE* path : pcurves.array<PCURVE>()) path->negate();
  for (COEDGE* coedge : reversed) reverse_attrib(coedge);
}

}  // namespace

void ENTITY::apply_transform(QELtransf const& transform, ENTITY_LIST& done) {
  if (done.contains(this) || (moved_so_far && moved_so_far->contains(this))) return;
  done.add(this);
  if (moved_so_far) moved_so_far->add(this);
  backup();
  transform_geometry(transform);
}

void transform_entity(ENTITY* entity, QELtransf const& transform) {
  if (!entity || transform.identity()) return;
  check_finite(transform);
  ENTITY_LIST contents = contents_of(entity);
  if (unsharer(contents).changed()) contents = contents_of(entity);

  ENTITY_LIST moved;
  move_scope const moving(moved);
  moving_together const sharing;
  for (ENTITY* member : contents) member->apply_transform(transform, moved);
  if (transform.reflect()) reverse_loops(contents);
  for (ENTITY* member : contents) {
    if (!member->is_lost()) trans_attrib(member, transform);
  }
}

void place_like(BODY* body, BODY const* other) {
  if (is_BODY(other) && other->transform()) body->set_transform(new TRANSFORM(other->transform()->transform()));
}

void change_body_trans(BODY* body, TRANSFORM const* transform) {
  check_body(body);
  QELtransf change = body->transform() ? body->transform()->transform() : QELtransf();
  if (transform) change *= transform->transform().inverse();
  body->set_transform(transform ? new TRANSFORM(transform->transform()) : nullptr);
  transform_entity(body, change);
}

outcome api_apply_transf(ENTITY* entity, QELtransf const& transform, OrvoOptions* options) {
  return api_frame("api_apply_transf", options, [&] {
    check_entity(entity);
    BODY* const body = entity_cast<BODY>(entity);
    if (!body) return transform_entity(entity, transform);
    QELtransf const placed = body->transform() ? body->transform()->transform() * transform : transform;
    check_finite(placed);
    if (!body->transform()) return body->set_transform(new TRANSFORM(placed));
    body->transform()->set_transform(placed);
  });
}

outcome api_change_body_trans(BODY* body, TRANSFORM const* transform, OrvoOptions* options) {
  return api_frame("api_change_body_trans", options, [&] {
    check_body(body);
    change_body_trans(body, transform);
  });
}

}  // namespace qel
