// Drawing the working data of blends for a visual debugger.
//
// Without a RenderingObject a routine draws into one of the installed callback's, and draws nothing when there is no
// callback. Counts and codes are answered all the same. The short names are for typing at a debugger's prompt.
#pragma once

#include "kernel/base/debug_break.hpp"
#include "kernel/base/param.hpp"

namespace qel {

class ATTRIB_BLEND;
class CURVE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class QELtransf;
class blend_int;
class bs2_curve_def;
class bs3_curve_def;
class bs3_surf_def;
class curve;
class face_face_int;
class ff_header;
class pcurve;
class support_entity;
class surface;
struct v_bl_contacts;

// ---- Contacts: green where inside, brown where outside, white where unknown and cyan where the sides differ

// Answers 1, -1, 666 or 7 for those colours, and 0 for null.
int show_ff_int(face_face_int const* record);
int show_face_int(blend_int const* contact);
// The number drawn. A list that does not end counts as 32767.
int show_ff_header(ff_header const* header);
int show_face_ints(blend_int const* first);
int show_edge_ints(blend_int const* first);
int show_support_ints(support_entity const* support);

// The slices that a variable-radius blend holds.
int count_slices(ENTITY const* entity);

// ---- Geometry

// A straight line in the parameters of a surface. This needs a drawing.
void show_param_line(QELpar_pos const& from, QELpar_pos const& to, surface const& on, rgb_color const& color,
                     RenderingObject* drawing);
void show_param_line(QELposition const& from, QELposition const& to, surface const& on, rgb_color const& color,
                     RenderingObject* drawing);

// The radius along the edge, as spokes between the faces and the curve through their ends.
void show_blend_radius(ATTRIB_BLEND const* blend, RenderingObject* drawing);
void show_blend_radius(EDGE const* edge, RenderingObject* drawing);
void show_blend_radius(EDGE const* edge, int color, RenderingObject* drawing);

// ---- By short names. A negative colour is that of st_color.

void st_color(int color);
void sh_vertex(ENTITY const* entity, int color = -1);
void sh_edge(ENTITY const* entity, int color = -1);
void sh_coedge(ENTITY const* entity, int color = -1);
void sh_face(ENTITY const* entity, int color = -1);
void sh_faces(ENTITY const* entity, int color = -1);
void sh_ent(ENTITY const* entity, int color = -1);
void sh_body(ENTITY const* entity, int color = -1);
void sh_ents(ENTITY_LIST const& entities, int color = -1);
void sh_box(QELbox const& box, int color = -1);
void sh_position(QELposition const& point, int color = -1);
void sh_pos(QELposition const& point, int color = -1);
void sh_coords(double x, double y, double z);
void sh_vector(QELposition const& from, QELvector const& vector, int color = -1);
void sh_plane(QELposition const& root, QELunit_vector const& normal, double size, int color = -1);
void sh_surface(surface const* shape, int color = -1);
void sh_srf(surface const* shape, int color = -1);
void sh_crv(curve const* shape, int color = -1, QELtransf const* placed = nullptr);
void sh_curve(curve const* shape, double from, double to, int color = -1);
void sh_curve(curve const* shape, double from, double to, QELtransf const* placed);
void sh_CURVE(CURVE const* shape, double from, double to, int color = -1);
void sh_CURVE(CURVE const* shape, double from, double to, QELtransf const* placed);
void sh_pcurve(pcurve const* shape, int color = -1);
void sh_bs2(bs2_curve_def const* shape, surface const* on, int color = -1);
void sh_bs3(bs3_curve_def const* shape, int color = -1);
void sh_bs3_srf(bs3_surf_def const* shape, int color = -1);
void sh_slice(v_bl_contacts const* slice, int color = -1);
void sh_slices(ENTITY const* blend, int color = -1);
void sh_blend_radius(ATTRIB_BLEND const* blend);
void sh_blend_radius(EDGE const* edge, int color);

}  // namespace qel
