// Moving entities.
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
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
#include "kernel/model/ranges.hpp"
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

[[noreturn]] void reject_transform(char const* reason) {
  sys_error(BASE_BAD_TRANSFORM, new text_error_info(BASE_BAD_TRANSFORM, reason));
}

// How far the images of the axes are from unit length and from square.
double distortion(QELtransf const& transform) {
  double worst = 0.0;
  for (int axis = 0; axis < 3; ++axis) {
    QELvector const& image = transform.axis_image(axis);
    worst = std::max({worst, std::abs(image.len() - 1.0), std::abs(dot(image, transform.axis_image((axis + 1) % 3)))});
  }
  return worst;
}

// The similarity that the caller means. Callers read transforms from files of floats, and multiply them many times.
// What was moved by one that is no similarity would be out of shape, or could not be saved and restored.
QELtransf similarity(QELtransf const& given) {
  constexpr double most_rounding = 1e-3;
  double const area_scale = given.scaling() * given.scaling();
  bool finite = std::isfinite(area_scale) && std::isfinite(given.translation().len_sq());
  for (int axis = 0; axis < 3; ++axis) finite = finite && std::isfinite(given.axis_image(axis).len_sq());
  if (!finite) reject_transform("a number is not finite, or too large");
  if (!std::isfinite(1.0 / area_scale)) reject_transform("the scale is zero");
  if (distortion(given) > most_rounding) reject_transform("the axes are not square and of length 1");

  auto const with_axes = [&](QELvector const& x, QELvector const& y, QELvector const& z) {
    return QELtransf(x, y, z, std::abs(given.scaling()), given.translation());
  };
  double const side = given.scaling() < 0.0 ? -1.0 : 1.0;
  QELvector x = side * given.axis_image(0), y = side * given.axis_image(1), z = side * given.axis_image(2);
  // Each step squares the distortion, and favours no axis.
  constexpr int steps = 3;
  for (int i = 0; i < steps && distortion(with_axes(x, y, z)) > QELresnor; ++i) {
    double const volume = triple_product(x, y, z);
    QELvector const across_x = cross(y, z) / volume, across_y = cross(z, x) / volume, across_z = cross(x, y) / volume;
    x = 0.5 * (x + across_x);
    y = 0.5 * (y + across_y);
    z = 0.5 * (z + across_z);
  }
  return with_axes(x, y, z);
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

// Numbers have only so many digits. Far enough out, too few are left for the shape.
void check_reach(QELtransf const& transform) {
  constexpr double steps_in_resolution = 10.0;
  double const step = transform.translation().len() * std::numeric_limits<double>::epsilon();
  if (step * steps_in_resolution > QELresabs) reject_transform("it leads too far away");
}

void express_under(BODY* body, std::optional<QELtransf> const& placement) {
  QELtransf change = body->transform() ? body->transform()->transform() : QELtransf();
  if (placement) change *= placement->inverse();
  check_reach(change);
  check_edges_scaled(body, change.scaling());
  body->set_transform(placement ? new TRANSFORM(*placement) : nullptr);
  transform_entity(body, change);
}

}  // namespace

void check_edges_scaled(ENTITY const* entity, double scale) {
  scale = std::abs(scale);  // A negative one mirrors.
  if (std::abs(scale - 1.0) <= QELresnor) return;
  auto const measurable = [](double length) { return length > QELresabs && length < d3_large_value; };
  for (EDGE const* edge : edges_of(entity)) {
    double const length = edge->geometry() ? edge->length() : 0.0;
    if (measurable(length) && !measurable(length * scale)) reject_transform("an edge would be too short, or too long");
  }
}

void ENTITY::apply_transform(QELtransf const& transform, ENTITY_LIST& done) {
  if (done.contains(this) || (moved_so_far && moved_so_far->contains(this))) return;
  done.add(this);
  if (moved_so_far) moved_so_far->add(this);
  backup();
  transform_geometry(transform);
}

void transform_entity(ENTITY* entity, QELtransf const& given) {
  if (!entity || given.identity()) return;
  QELtransf const transform = similarity(given);
  check_reach(transform);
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
  express_under(body, transform ? std::optional(transform->transform()) : std::nullopt);
}

outcome api_apply_transf(ENTITY* entity, QELtransf const& transform, OrvoOptions* options) {
  return api_frame("api_apply_transf", options, [&] {
    check_entity(entity);
    BODY* const body = entity_cast<BODY>(entity);
    if (!body) {
      check_edges_scaled(entity, transform.scaling());
      return transform_entity(entity, transform);
    }
    QELtransf const move = similarity(transform);
    if (!body->transform()) return body->set_transform(new TRANSFORM(move));
    body->transform()->set_transform(similarity(body->transform()->transform() * move));
  });
}

outcome api_change_body_trans(BODY* body, TRANSFORM const* transform, OrvoOptions* options) {
  return api_frame("api_change_body_trans", options, [&] {
    check_body(body);
    if (transform) check_entity(transform);
    express_under(body, transform ? std::optional(similarity(transform->transform())) : std::nullopt);
  });
}

}  // namespace qel
