// Marks that capping leaves on entities: where they were copied from, and that they are to go.
#pragma once

class ENTITY;

// Whether it carries an ATTRIB_DEL.
bool marked_for_deletion(ENTITY const* entity);
