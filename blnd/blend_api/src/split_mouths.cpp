#include "blnd/blend_api/src/split_mouths.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

bool lie_on_one_curve(EDGE const* edge, EDGE const* other) {
  curve const& path = edge->geometry()->equation();
  return path.type() == other->geometry()->equation().type() &&
         std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double share) {
           QELposition const point = edge_param_pos(other, other->param_range().interpolate(share));
           return distance(path.eval_position(path.param(point)), point) < QELresabs;
         });
}

// The rest of the same mouth, in the face beyond the edge that it cuts in two.
COEDGE* other_part_of(COEDGE const* part) {
  COEDGE const *const before = part->previous(), *const after = part->next();
  auto const is_joint = [](COEDGE const* each) {
    return each && each->partner() && each->edge()->geometry() &&
           blend_edge_convexity(each->edge()) != concave_edge_class;
  };
  if (before == after || !is_joint(before) || !is_joint(after)) return nullptr;
  COEDGE* const other = before->partner()->previous();
  bool const closes = other == after->partner()->next() && other->edge() != part->edge() && other->partner() &&
                      lie_on_one_curve(before->edge(), after->edge());
  return closes ? other : nullptr;
}

std::vector<COEDGE*> split_mouths_beside(ENTITY_LIST const& blended, mouth_test const& test) {
  std::vector<COEDGE*> found;
  for (ENTITY const* entity : blended) {
    if (!is_EDGE(entity)) continue;
    for (FACE* face : faces_of(entity)) {
      for (COEDGE* part : coedges_of(face)) {
        if (blend_edge_convexity(part->edge()) != convex_edge_class) continue;
        COEDGE* const other = other_part_of(part);
        if (other && std::ranges::count(found, part) == 0 && std::ranges::count(found, other) == 0 &&
            test({part, other}))
          found.push_back(part);
      }
    }
  }
  return found;
}

void link(COEDGE* first, COEDGE* second) {
  first->set_next(second);
  second->set_previous(first);
}

void put_in_place_of(COEDGE* old, COEDGE* by) {
  LOOP* const loop = old->loop();
  link(old->previous(), by);
  link(by, old->next());
  by->set_owner(loop);
  loop->set_start(by);
}

// Leads the edge on over the mouth, whose two parts then make a ring.
joined_mouth join(COEDGE* part) {
  COEDGE* const other = other_part_of(part);
  EDGE const* const joint = part->previous()->edge();
  VERTEX *const from = part->start(), *const to = part->end();
  curve const& path = joint->geometry()->equation();
  bool const is_along = dot(path.eval_direction(path.param(from->position())), to->position() - from->position()) > 0.0;
  auto* const bridge = new EDGE(from, to, make_curve(path), is_along ? FORWARD : REVERSED);
  auto *const side = new COEDGE(bridge, FORWARD), *const beyond = new COEDGE(bridge, REVERSED);
  side->set_partner(beyond);
  beyond->set_partner(side);
  bridge->set_coedge(side);
  FACE* const face = part->loop()->face();
  std::unique_ptr<surface> shape = other->loop()->face()->geometry()->equation().copy_surf();
  put_in_place_of(part, side);
  put_in_place_of(other, beyond);
  link(part, other);
  link(other, part);
  auto* const mouth = new LOOP(part);
  add_loop(face, mouth);
  return {mouth, std::move(shape)};
}

}  // namespace

bool have_split_mouths(ENTITY_LIST const& blended, mouth_test const& test) {
  return !split_mouths_beside(blended, test).empty();
}

std::vector<joined_mouth> join_split_mouths(ENTITY_LIST const& blended, mouth_test const& test) {
  std::vector<joined_mouth> joined;
  for (COEDGE* part : split_mouths_beside(blended, test)) joined.push_back(join(part));
  return joined;
}

}  // namespace qel
