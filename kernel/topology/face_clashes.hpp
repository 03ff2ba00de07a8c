// Finding faces that pass through each other or lie in each other. Faces that merely touch do not clash.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/base/vector.hpp"

class BODY;
class ENTITY_LIST;
class FACE;
class LOOP;

struct face_clash {
  FACE const *face, *other;
  QELposition where;
};

// The pairs with one of the suspects in each.
std::vector<face_clash> find_face_clashes(std::span<FACE* const> faces, ENTITY_LIST const* suspects = nullptr);

// A suspect and a face of the body that has no vertex in common with it. Cheap while there is no such face nearby.
std::optional<face_clash> find_remote_clash(BODY const* body, ENTITY_LIST const& suspects);

// Where two lines or ellipses of the loop cross. Other edges are costly to compare, and are left out.
std::optional<QELposition> find_simple_self_crossing(LOOP const* loop);
