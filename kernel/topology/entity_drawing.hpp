// Showing topology and geometry to a visual debugger.
#pragma once

#include "kernel/base/debug_break.hpp"

class ENTITY;
class surface;

// Draws the edges and vertices. Does nothing when the entity or the drawing is null.
void show_entity(ENTITY const* entity, int color, RenderingObject* drawing);
// Draws parameter lines; only over the unit range of a parameter that has no bounds.
void show_surface(surface const* shape, int color, RenderingObject* drawing);

// Pauses at the break, if it is enabled, showing these entities.
void show_entities_at_break(debug_break const& where, std::initializer_list<ENTITY const*> entities);
