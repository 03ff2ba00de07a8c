// Rolls a ball along two faces that do not meet: a floor and a wall, with a bead in the corner that it buries.
#include <cstdio>

#include "blnd/blending.hpp"
#include "kernel/modelling.hpp"

using namespace qel;

namespace {

FACE* face_through(BODY const* body, QELposition const& point) {
  for (FACE* face : faces_of(body)) {
    if (distance(find_cls_ptto_face(point, face), point) < QELresabs) return face;
  }
  return nullptr;
}

}  // namespace

int main() {
  check_outcome(api_initialize_blending());
  BODY* bracket = make_block({0, 0, 0}, {40, 30, 5});
  check_outcome(api_unite(make_block({0, 25, 0}, {40, 30, 30}), bracket));
  check_outcome(api_unite(make_block({0, 23, 5}, {40, 25, 7}), bracket));

  FACE* const floor = face_through(bracket, {20, 5, 5});
  FACE* const wall = face_through(bracket, {20, 25, 20});
  QELposition const between(20, 17, 13);
  check_outcome(api_set_ee_cr_blend(bracket, floor, wall, bl_concave, between, 8));
  check_outcome(api_fix_blends({bracket}));
  std::printf("%zu faces, volume %.3f\n", faces_of(bracket).size(), body_volume(bracket));

  api_del_entity(bracket);
  api_terminate_blending();
}
