/*
 * Draws blend data for debugging: contacts and intersection records as coloured points, the radius
 * along an edge as ribs with an outline, and topology and geometry through short `sh_` calls.
 * Where a colour index is taken by an `sh_` function, a negative one stands for the colour last
 * given to `st_color`, which is kept in a variable shared by the file. Lists go through
 * `show_list`, which limits the walk and returns a count. The curve functions differ only in how
 * they turn a parameter into a position, and share one helper for the drawing itself.
 */
#include "blnd/blend_stage1_support/visual_debug.hpp"

#include <array>
#include <functional>
#include <optional>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/entity_drawing.hpp"

namespace qel {

namespace {

// Limits the walk in `show_list`, so that a chain which leads back to itself still comes to an
// end.
constexpr int longest_list = 32766;
// The number of steps, which makes 101 positions with both ends.
constexpr int radius_samples = 100;
constexpr rgb_color inside_color{0.0, 1.0, 0.0};
constexpr rgb_color outside_color{0.832, 0.602, 0.449};
constexpr rgb_color unknown_color{1.0, 1.0, 1.0};
// For containments that are known but neither in on both sides nor out on both; on counts here
// too.
constexpr rgb_color mixed_color{0.0, 1.0, 1.0};

// Read when a drawing is made, so a change affects only later ones.
int current_color = WHITE;

int chosen(int color) { return color < 0 ? current_color : color; }

void draw_point(QELposition const& point, rgb_color const& color) {
  draw_now([&](RenderingObject* drawing) {
    drawing->set_color(color);
    drawing->draw_point(point);
  });
}

void draw_line(RenderingObject& drawing, QELposition const& from, QELposition const& to) {
  // Points that coincide give no line, as happens where a radius falls to zero.
  if (!same_point(from, to)) drawing.draw_polyline(std::array{from, to});
}

// At once where no drawing is given.
template <class Draw>
void draw_into(RenderingObject* drawing, Draw draw) {
  // Into a given drawing the lines are only added, so several calls can share it.
  if (drawing) return draw(*drawing);
  draw_now([&](RenderingObject* own) { draw(*own); });
}

// `point_at` gives the position for a parameter, which lets curves in space and curves on a
// surface use the same code.
template <class PointAt>
void draw_path_now(QELinterval const& range, int color, PointAt point_at) {
  draw_now([&](RenderingObject* drawing) {
    drawing->set_color(color_of_index(chosen(color)));
    draw_path(*drawing, range, point_at);
  });
}

// `placed` may be null, and the points are then drawn where the curve has them.
void draw_curve_now(curve const& shape, QELinterval const& range, int color, QELtransf const* placed) {
  draw_path_now(range, color, [&](double t) {
    QELposition const point = shape.eval_position(t);
    return placed ? point * *placed : point;
  });
}

template <class Item, class Next, class Show>
int show_list(Item const* first, Next next, Show show) {
  int count = 0;
  for (Item const* item = first; item; item = next(item)) {
    // A list of three gives 3. A longer one than the limit is cut after 32766 items and gives
    // 32767, since the count has already gone up when the loop stops.
    if (count++ == longest_list) break;
    show(item);
  }
  return count;
}

// ---- The radius along an edge

struct radius_path {
  std::unique_ptr<curve> along;
  QELinterval range;
  // Null for a constant radius, in which case `constant` holds the value.
  std::unique_ptr<var_radius> law;
  double constant = 0.0;
  rgb_color color;

  double radius(double t) const { return law ? law->radius(t) : constant; }
};

// Collects what is needed to draw the radius: a curve, its range and the radius at each parameter.
// The result is empty when the edge has no geometry or the blend gives no radius, and nothing is
// drawn then.
std::optional<radius_path> radius_path_of(ATTRIB_FFBLEND const* blend) {
  EDGE const* const edge = blend->blended_edge();
  if (!edge || !edge->geometry()) return std::nullopt;
  if (auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(blend)) {
    // A constant round is followed along the edge itself, so the curve is taken in the edge's
    // sense to agree with the edge's range.
    return radius_path{edge->oriented_curve(), edge->param_range(), nullptr, round->radius(), {0.4, 0.4, 0.4}};
  }
  auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  std::unique_ptr<var_radius> law = variable ? variable->make_radius_object() : nullptr;
  if (!law) return std::nullopt;
  // A variable blend is followed along its defining curve, over the base range, and not along the
  // edge.
  CURVE const* const defining = const_cast<ATTRIB_VAR_BLEND*>(variable)->def_curve();
  rgb_color const color = variable->radius_form() == two_ends ? rgb_color{0.3, 0.5, 0.7} : rgb_color{0.7, 0.3, 0.4};
  QELinterval const range = variable->base_v_range();
  // A law given by its two ends is fitted to the range, so that the end radii fall at the ends of
  // the drawn path. This is done before the law is moved into the result.
  if (variable->radius_form() == two_ends) law->set_param_range(range.start_pt(), range.end_pt());
  return radius_path{defining->trans_curve(NULL_REF, variable->reversed()), range, std::move(law), 0.0, color};
}

// Half way between the outward normals of the faces.
QELunit_vector between_faces(ATTRIB_FFBLEND const* blend, QELposition const& point) {
  // A missing face adds nothing, so with one face the direction is simply its normal.
  QELvector sum;
  for (blend_side const side : {left_side, right_side}) {
    FACE const* const face = blend->side_face(side);
    if (face) sum += sg_get_face_normal(const_cast<FACE*>(face), point);
  }
  return normalise(sum);
}

void draw_radius(ATTRIB_FFBLEND const& blend, radius_path const& path, RenderingObject& drawing) {
  QELtransf const to_model = get_owner_transf(blend.blended_edge());
  drawing.set_color(path.color);
  std::optional<QELposition> last;
  for (int i = 0; i <= radius_samples; ++i) {
    // The fraction runs from 0 to 1: over a range of 2 to 6, step 25 gives 3.
    double const t = path.range.interpolate(static_cast<double>(i) / radius_samples);
    double const radius = path.radius(t);
    // A constant radius of zero has nothing to show. A law may vanish at some places only, so
    // there the walk goes on.
    if (!path.law && radius <= QELresabs) return;
    QELposition const on_edge = path.along->eval_position(t);
    // Where the radius vanishes the rib shrinks to the edge point, and the face normals are not
    // asked for.
    QELposition const end = radius > QELresabs ? on_edge + radius * between_faces(&blend, on_edge) : on_edge;
    // The points are worked out in the owner's space, and its transform is applied only for
    // drawing.
    draw_line(drawing, on_edge * to_model, end * to_model);
    // Joins the tips of successive ribs; the first has none before it.
    if (last) draw_line(drawing, *last * to_model, end * to_model);
    last = end;
  }
}

}  // namespace

// ---- Contacts

int show_ff_int(face_face_int const* record) {
  // The returned code tells the case as the colour does: 1 for inside, -1 for outside, 666 for
  // unknown and 7 for any other mix. Without a record it is 0 and nothing is drawn.
  if (!record) return 0;
  auto const draw = [&](rgb_color const& color, int code) {
    draw_point(record->int_point, color);
    return code;
  };
  if (record->before == cont_in && record->after == cont_in) return draw(inside_color, 1);
  if (record->before == cont_out && record->after == cont_out) return draw(outside_color, -1);
  // One unknown side is enough, even if the other is known.
  if (record->before == cont_unknown || record->after == cont_unknown) return draw(unknown_color, 666);
  return draw(mixed_color, 7);
}

int show_face_int(blend_int const* contact) {
  // A null contact, or one of another kind than a face contact, fails the cast and gives 0.
  auto const* const on_face = dynamic_cast<blend_int_face const*>(contact);
  return on_face ? show_ff_int(&on_face->ffi()) : 0;
}

int show_ff_header(ff_header const* header) {
  if (!header) return 0;
  // The codes from `show_ff_int` are dropped here; the result is the number of records.
  return show_list(
      header->list.get(), [](face_face_int const* record) { return record->next.get(); }, show_ff_int);
}

int show_face_ints(blend_int const* first) {
  // Contacts of another kind are counted too, though `show_face_int` draws nothing for them.
  return show_list(
      first, [](blend_int const* contact) { return contact->next(); }, show_face_int);
}

// Works from the containments that any contact gives, and so does not need a face record. The
// colours follow the same rule as in `show_ff_int`.
int show_edge_ints(blend_int const* first) {
  auto const show = [](blend_int const* contact) {
    bl_containment const before = contact->before();
    bl_containment const after = contact->after();
    bool const known = before != bl_cont_unknown && after != bl_cont_unknown;
    draw_point(contact->point(), before == bl_cont_in && after == bl_cont_in     ? inside_color
                                 : before == bl_cont_out && after == bl_cont_out ? outside_color
                                 : known                                         ? mixed_color
                                                                                 : unknown_color);
  };
  return show_list(
      first, [](blend_int const* contact) { return contact->next(); }, show);
}

int show_support_ints(support_entity const* support) { return support ? show_face_ints(support->first_int()) : 0; }

// An entity that is not a variable blend counts as having no slices.
int count_slices(ENTITY const* entity) {
  auto const* const blend = entity_cast<ATTRIB_VAR_BLEND>(entity);
  return blend ? blend->contacts().count() : 0;
}

// ---- Geometry

void show_param_line(QELpar_pos const& from, QELpar_pos const& to, surface const& on, rgb_color const& color,
                     RenderingObject* drawing) {
  constexpr int steps = 20;
  // No drawing is started here; without one the call does nothing.
  if (!drawing) return;
  std::vector<QELposition> points;
  for (int i = 0; i <= steps; ++i) {
    // The steps are even in the parameters and not in length, so the line is straight in the
    // parameter plane and may curve in space.
    QELposition const point = on.eval_position(from + static_cast<double>(i) / steps * (to - from));
    // Points that fall together are dropped, as on a stretch where the surface shrinks to a point.
    if (points.empty() || !same_point(points.back(), point)) points.push_back(point);
  }
  drawing->set_color(color);
  drawing->draw_polyline(points);
}

void show_param_line(QELposition const& from, QELposition const& to, surface const& on, rgb_color const& color,
                     RenderingObject* drawing) {
  // The positions need not lie on the surface, since the line runs between the parameters of their
  // feet.
  show_param_line(on.find_foot(from).uv, on.find_foot(to).uv, on, color, drawing);
}

void show_blend_radius(ATTRIB_BLEND const* blend, RenderingObject* drawing) {
  auto const* const face_face = entity_cast<ATTRIB_FFBLEND>(blend);
  // A blend of another kind gets no path, and nothing is drawn.
  std::optional<radius_path> const path = face_face ? radius_path_of(face_face) : std::nullopt;
  if (path) draw_into(drawing, [&](RenderingObject& into) { draw_radius(*face_face, *path, into); });
}

void show_blend_radius(EDGE const* edge, RenderingObject* drawing) {
  show_blend_radius(find_ffblend_attrib(edge), drawing);
}

void show_blend_radius(EDGE const* edge, int color, RenderingObject* drawing) {
  // The edge and its radius go into one drawing, whether it is given or made here. The colour
  // applies to the edge alone, as the radius has colours of its own.
  draw_into(drawing, [&](RenderingObject& into) {
    show_entity(edge, color, &into);
    show_blend_radius(edge, &into);
  });
}

// ---- By short names

void st_color(int color) { current_color = color; }

void sh_ent(ENTITY const* entity, int color) {
  draw_now([&](RenderingObject* drawing) { show_entity(entity, chosen(color), drawing); });
}
void sh_vertex(ENTITY const* entity, int color) { sh_ent(entity, color); }
void sh_edge(ENTITY const* entity, int color) { sh_ent(entity, color); }
void sh_coedge(ENTITY const* entity, int color) { sh_ent(entity, color); }
void sh_face(ENTITY const* entity, int color) { sh_ent(entity, color); }
void sh_faces(ENTITY const* entity, int color) {
  // Each face goes through `sh_ent` and so gets a drawing of its own.
  for (FACE const* face : faces_of(entity)) sh_ent(face, color);
}
void sh_body(ENTITY const* entity, int color) { sh_ent(entity, color); }
void sh_ents(ENTITY_LIST const& entities, int color) {
  for (ENTITY const* entity : entities) sh_ent(entity, color);
}

void sh_box(QELbox const& box, int color) {
  draw_now([&](RenderingObject* drawing) { show_box(box, chosen(color), drawing); });
}
void sh_position(QELposition const& point, int color) { draw_point(point, color_of_index(chosen(color))); }
void sh_pos(QELposition const& point, int color) { sh_position(point, color); }
void sh_coords(double x, double y, double z) { sh_position({x, y, z}); }
void sh_vector(QELposition const& from, QELvector const& vector, int color) {
  draw_now([&](RenderingObject* drawing) { show_vector(from, vector, chosen(color), drawing); });
}

// Draws a square of side `size` centred on the root, as a plane has no bounds to draw. A size of
// 10 puts the corners 5 to each side along both directions.
void sh_plane(QELposition const& root, QELunit_vector const& normal, double size, int color) {
  QELunit_vector const across = any_perpendicular(normal);
  QELvector const up = normal * across;
  std::array<QELposition, 5> corners;
  // The first corner comes again at the end, which closes the outline.
  std::array const signs{std::pair{1, 1}, std::pair{-1, 1}, std::pair{-1, -1}, std::pair{1, -1}, std::pair{1, 1}};
  for (std::size_t i = 0; i < corners.size(); ++i) {
    corners[i] = root + 0.5 * size * (signs[i].first * across + signs[i].second * up);
  }
  draw_now([&](RenderingObject* drawing) {
    drawing->set_color(color_of_index(chosen(color)));
    drawing->draw_polyline(corners);
  });
}

void sh_surface(surface const* shape, int color) {
  if (shape) draw_now([&](RenderingObject* drawing) { show_surface(shape, chosen(color), drawing); });
}
void sh_srf(surface const* shape, int color) { sh_surface(shape, color); }

void sh_crv(curve const* shape, int color, QELtransf const* placed) {
  // A curve without a finite range is not drawn; `sh_curve` takes the ends from the caller and can
  // show a part of it.
  QELinterval const range = shape ? shape->param_range() : QELinterval();
  if (shape && range.finite()) draw_curve_now(*shape, range, color, placed);
}
void sh_curve(curve const* shape, double from, double to, int color) {
  if (shape) draw_curve_now(*shape, {from, to}, color, nullptr);
}
void sh_curve(curve const* shape, double from, double to, QELtransf const* placed) {
  // There is no colour argument here, and -1 selects the current one.
  if (shape) draw_curve_now(*shape, {from, to}, -1, placed);
}
void sh_CURVE(CURVE const* shape, double from, double to, int color) {
  if (shape) sh_curve(&shape->equation(), from, to, color);
}
void sh_CURVE(CURVE const* shape, double from, double to, QELtransf const* placed) {
  if (shape) sh_curve(&shape->equation(), from, to, placed);
}

void sh_pcurve(pcurve const* shape, int color) {
  if (shape && !shape->undefined()) {
    // The pcurve gives parameters, and its own surface turns them into a position.
    draw_path_now(shape->param_range(), color,
                  [&](double t) { return shape->surf().eval_position(shape->eval_position(t)); });
  }
}
// The curve lies in a parameter plane and carries no surface, so the caller has to supply one.
void sh_bs2(bs2_curve_def const* shape, surface const* on, int color) {
  if (shape && on)
    draw_path_now(shape->range(), color, [&](double t) { return on->eval_position(shape->position(t)); });
}
void sh_bs3(bs3_curve_def const* shape, int color) {
  if (shape) draw_path_now(shape->range(), color, [&](double t) { return shape->position(t); });
}
void sh_bs3_srf(bs3_surf_def const* shape, int color) {
  if (!shape) return;
  // The spline takes ownership of its definition, so it is given a copy and the caller's stays
  // intact.
  spline const drawn(std::make_unique<bs3_surf_def>(*shape));
  sh_surface(&drawn, color);
}

void sh_slice(v_bl_contacts const* slice, int color) {
  // A slice with a negative level is passed over.
  if (!slice || slice->level < 0) return;
  draw_now([&](RenderingObject* drawing) {
    drawing->set_color(color_of_index(chosen(color)));
    // Two spokes, from the left contact to the centre and on to the right contact.
    drawing->draw_polyline(std::array{slice->left_pt(), slice->centre(), slice->right_pt()});
  });
}
void sh_slices(ENTITY const* blend, int color) {
  auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
  if (!variable) return;
  for (v_bl_contacts const& slice : variable->contacts().slices()) sh_slice(&slice, color);
}

void sh_blend_radius(ATTRIB_BLEND const* blend) { show_blend_radius(blend, nullptr); }
// `chosen` is applied here because `show_blend_radius` passes the colour on as it is.
void sh_blend_radius(EDGE const* edge, int color) { show_blend_radius(edge, chosen(color), nullptr); }

}  // namespace qel
