// What capping records on the entities that it makes and meets.
#pragma once

class ATT_CAP_INFO;
class ENTITY;
class FACE;

// The first on the entity; null when there is none.
ATT_CAP_INFO* find_cap_att(ENTITY const* entity);
// The face that this record names; null when there is no record, or it names none.
FACE* cap_face_of(ENTITY const* entity);
