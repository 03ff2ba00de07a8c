// The Boolean could intersect these faces itself. But a blend is tangent to its supports, and where surfaces are
// tangent their intersection is ill-conditioned. Stage one knows the answer already.
#include "blnd/blend_stage2/face_face_records.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage2/src/implicit_blend_support.hpp"
#include "blnd/blend_stage2/src/record_support.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

ATTRIB_SPRING* spring_of(COEDGE const* coedge) { return coedge ? find<ATTRIB_SPRING>(coedge->edge()) : nullptr; }

bl_ed_convexity without_cusp(bl_ed_convexity kind) {
  return kind == bl_ed_convex_cusp ? bl_ed_convex : kind == bl_ed_concave_cusp ? bl_ed_concave : kind;
}

// ---- One record

void set_relations(surf_surf_int& line, bool tan_x, bool slope, bl_ed_convexity cvxty) {
  line.int_type = tan_x || slope ? int_tangent : int_normal;
  cvxty = without_cusp(cvxty);
  // Neither side can be told for a tangent cross edge, nor when the convexity is neither convex
  // nor concave, so the relations keep the values that the constructor gave them.
  if (tan_x || (cvxty != bl_ed_convex && cvxty != bl_ed_concave)) return;
  // A convex blend gets inside, outside on the left and outside, inside on the right; a concave
  // one gets both pairs swapped. With slope continuity the right pair is not turned round, so both
  // sides are equal.
  line.left_surf_rel = {surf_inside, surf_outside};
  if (cvxty == bl_ed_concave) std::ranges::reverse(line.left_surf_rel);
  line.right_surf_rel = line.left_surf_rel;
  if (!slope) std::ranges::reverse(line.right_surf_rel);
}

surf_surf_list line_along(COEDGE const* coedge) {
  auto const term_at = [&](VERTEX const* vertex, COEDGE const* neighbour) -> surf_surf_term_ptr {
    // A closed coedge has the same vertex at both ends. That vertex ends the contact if the
    // neighbour there is a spring edge; otherwise the curve just closes on itself and gets no
    // terminator on that side.
    if (coedge->start() == coedge->end() && !spring_of(neighbour)) return nullptr;
    return make_handle<surf_surf_term>(vertex->position());
  };
  auto line =
      std::make_unique<surf_surf_int>(coedge->oriented_curve(), nullptr, term_at(coedge->start(), coedge->previous()),
                                      term_at(coedge->end(), coedge->next()));
  line->start_param = coedge->start_param();
  line->end_param = coedge->end_param();
  return line;
}

// Trims a parameter curve on the support to the coedge, then moves it so that its start falls in
// the support's own range. The trim must come first, because the start is read from the trimmed
// curve. If the range is 0 to 10 with period 10 and the start has u = 12, the reduced value is 2
// and the whole curve moves by -10 in u.
void cut_to_coedge(pcurve& image, COEDGE const* coedge, surface const& support) {
  QELinterval const range = coedge->param_range();
  if (!image.periodic() && !(range && image.param_range())) return;
  image.trim(image.periodic() ? range : range & image.param_range());
  QELpar_pos const start = image.eval_position(image.param_range().start_pt());
  QELpar_vec shift;
  for (int const direction : {u_direction, v_direction})
    shift[direction] =
        reduce_to_range(support.range(direction), support.period(direction), start[direction]) - start[direction];
  image.shift(shift);
}

template <class Marker>
void copy_marker_geometry(surf_surf_int& line, Marker const& marker, FACE const* body_face, COEDGE const* coedge,
                          bool slope) {
  if (slope) line.aux_surf = copy_surf(marker.aux_surface());
  surface const& support = body_face->geometry()->equation();
  if (!marker.lateral_pcur() || marker.lateral_pcur()->undefined() || !SUR_is_spline(support)) return;
  line.pcur2 = copy_pcurve(marker.lateral_pcur());
  // Turned round first, so that the curve runs with the coedge before it is cut to the coedge's
  // range.
  if (is_ATTRIB_SPRING(&marker) && spring_pcurves_run_with_the_coedge() && coedge->sense() == REVERSED)
    line.pcur2->negate();
  if (line.cur && !line.cur->periodic()) cut_to_coedge(*line.pcur2, coedge, support);
}

// ---- One blend face

// Of the edge blend that the nearest cross edge on that side belongs to.
bl_ed_convexity neighbouring_convexity(COEDGE const* coedge, bool forwards) {
  // Walks the loop from the coedge and takes the first cross edge that leads to an edge blend.
  // Rotating puts the coedge itself last, and the backward walk reverses the places before it: c,
  // a, b, d becomes a, b, d, c forwards and d, b, a, c backwards.
  std::vector<COEDGE*> ring = ring_of(coedge);
  std::ranges::rotate(ring, ring.begin() + 1);
  if (!forwards) std::reverse(ring.begin(), ring.end() - 1);
  for (COEDGE const* other : ring) {
    ATTRIB_XEDGE const* const cross = find_xedge_attrib(other->edge());
    // A tangent cross edge ends the search on that side and leaves the convexity undefined.
    if (!cross && find<ATTRIB_TAN_XEDGE>(other->edge())) break;
    ATTRIB_FFBLEND* const blend = cross && cross->coedge() ? find<ATTRIB_FFBLEND>(cross->coedge()->edge()) : nullptr;
    if (blend) return without_cusp(blend->cvxty());
  }
  return bl_ed_undefined;
}

// For the lateral face, and for the other face of a tangent cross edge.
std::array<bl_ed_convexity, 2> convexities_at(COEDGE const* coedge, FACE const* lateral, bl_ed_convexity of_face) {
  // A convexity known for the blend face settles both entries. Otherwise the edge blends on either
  // side are asked, and one that is undefined gives way to the other.
  if (of_face != bl_ed_undefined) return {of_face, of_face};
  bl_ed_convexity const next = neighbouring_convexity(coedge, true);
  bl_ed_convexity const previous = neighbouring_convexity(coedge, false);
  if (previous == next || previous == bl_ed_undefined) return {next, next};
  if (next == bl_ed_undefined) return {previous, previous};
  // The two neighbours disagree. If the spring just before this coedge lies on the lateral face,
  // that face goes with the previous blend and the other face with the next; if it lies elsewhere,
  // the other way round. Without such a spring nothing tells them apart, and both stay undefined.
  ATTRIB_SPRING const* const before = spring_of(coedge->previous());
  if (!before) return {bl_ed_undefined, bl_ed_undefined};
  if (before->lateral_face() == lateral) return {previous, next};
  return {next, previous};
}

// Whether the blend face touches a support in just the point at which the coedge starts.
bool starts_at_point_contact(COEDGE const* coedge, ATTRIB_BLEND const* blend) {
  // A segment left by stage one has the last word: the contact is a point if the segment has a
  // start and its support's point curve holds no actual curve. Without a segment, a vertex blend
  // counts as touching at a point where two cross edges follow each other.
  if (ATT_BL_SEG const* const segment = find_seg_attrib(coedge)) {
    support_entity const* const support = segment->start() ? segment->support() : nullptr;
    return support && support->point_curve && !support->point_curve->cur();
  }
  return is_ATTRIB_VBLEND(blend) && find_xedge_attrib(coedge->edge()) && find_xedge_attrib(coedge->previous()->edge());
}

void add_faces_at_pointy_start(COEDGE const* coedge, FACE const* lateral, ENTITY_LIST& lateral_faces) {
  // If the previous spring ran on the same face, the contact just carries on and no further faces
  // come in. Otherwise the faces at the vertex's adjacent edges are collected, for attach_faceints
  // to record as apart.
  ATTRIB_SPRING const* const before = spring_of(coedge->previous());
  if (before && before->lateral_face() == lateral) return;
  for (ATTRIB_ADJEDGE const* adjacent : attribs_of<ATTRIB_ADJEDGE>(coedge->start()))
    lateral_faces.add(faces_of(adjacent->edge()));
}

// Records the contacts of the coedges that bear a marker or start at a point contact. The lateral
// faces met are collected as well, because the caller later declares the remaining pairs of blend
// and lateral faces apart. The face must have an ATTRIB_EXPBLEND, whose convexity is read without
// a check.
void record_loop(LOOP const* loop, ATTRIB_BLEND const* blend, ENTITY_LIST& lateral_faces) {
  FACE* const face = loop->face();
  bool const slope = is_slope_continuous(blend);
  bool after_spring = spring_of(loop->start()->previous()) != nullptr;
  for (COEDGE* coedge : coedges_of(loop)) {
    QEL_TRACE_ITEMS(blend2_module_header, 40, "\n\tcoedge ", coedge);
    ATTRIB_SPRING* const spring = find_spring_attrib(coedge->edge(), entity_cast<EDGE>(blend->owner()));
    ATTRIB_TAN_XEDGE* const tan_x = find<ATTRIB_TAN_XEDGE>(coedge->edge());
    // A tangent cross edge takes precedence over a spring. With neither, info stays null, and
    // set_faceint then records a point at the start vertex instead of a line.
    ATTRIB_BLINFO* const info = tan_x ? static_cast<ATTRIB_BLINFO*>(tan_x) : spring;
    if (!info && !starts_at_point_contact(coedge, blend)) {
      after_spring = false;
      continue;
    }
    ATTRIB_ADJFACE const* const adjacent = find_adjface_attrib(coedge->start());
    FACE* const lateral = tan_x      ? tan_x->lateral_face()
                          : spring   ? spring->lateral_face()
                          : adjacent ? adjacent->face()
                                     : nullptr;
    if (!lateral) continue;

    FACE* other = nullptr;
    // The blend touches the faces on both sides of a tangent cross edge. The lateral face is one
    // of them; this is the one opposite.
    if (tan_x) other = tan_x->coedge()->face() == lateral ? face_across(tan_x->coedge()) : tan_x->coedge()->face();
    lateral_faces.add(lateral);
    lateral_faces.add(other);
    if (spring && after_spring) add_faces_at_pointy_start(coedge, lateral, lateral_faces);

    std::array const convexities = convexities_at(coedge, lateral, find_expblend_attrib(face)->cvxty());
    set_faceint(lateral, face, coedge, tan_x, !info, slope, convexities[0], info);
    if (other) set_faceint(other, face, coedge, /*tan_x=*/true, /*at_vertex=*/false, slope, convexities[1], info);
    after_spring = spring != nullptr;
  }
}

// ---- Pairs that do not meet

void record_apart(FACE* sheet_face, FACE* blank_face) {
  // A record without curves says that the two faces do not meet. A pair that has a record keeps
  // it, so real contacts must be recorded before this is called for the same pair.
  if (!blank_face || find_faceint(sheet_face, blank_face)) return;
  new ATTRIB_FACEINT(sheet_face, blank_face);
  QEL_TRACE(blend2_module_header, 40, "\n\tempty faceint made");
}

bool boxes_meet(FACE const* first, FACE const* second) { return get_face_box(first) && get_face_box(second); }

// Gives an empty record to pairs whose boxes come within tolerance of each other and that have
// none yet. The joint region rejects distant faces before the tree is searched. Indices from the
// tree are positions in `own`, because the boxes were gathered in that order.
void record_rest_apart(ENTITY_LIST const& sheet_faces, std::vector<FACE*> const& blank_faces) {
  std::vector<FACE*> const own = sheet_faces.array<FACE>();
  std::vector<QELbox> boxes;
  QELbox region;
  for (FACE const* face : own) region |= boxes.emplace_back(get_face_box(face));
  box_tree const tree(boxes);
  for (FACE* other : blank_faces) {
    QELbox const box = get_face_box(other);
    if (!box.overlaps(region, 2.0 * QELresabs)) continue;
    for (int const index : tree.overlapping(box, QELresabs)) record_apart(own[index], other);
  }
}

std::vector<FACE*> faces_within_reach(BODY const* blank, ENTITY_LIST const& sheet_faces) {
  QELbox region;
  for (FACE const* face : sheet_faces.array<FACE>()) region |= get_face_box(face);
  return faces_near(blank, region, 2.0 * QELresabs);
}

// A blend is tangent to every face on the surface of its support, so those must not be intersected either.
std::vector<FACE*> faces_sharing_surfaces(BODY const* blank, ENTITY_LIST const& blend_faces,
                                          ENTITY_LIST const& lateral_faces) {
  ENTITY_LIST shared;
  // Faces are matched by sharing one geometry object, not by comparing shapes, so a geometry with
  // a single use cannot lead to another face.
  for (FACE const* face : lateral_faces.array<FACE>()) {
    if (face->geometry() && face->geometry()->use_count() > 1) shared.add(face->geometry());
  }
  if (shared.empty()) return {};
  std::vector<FACE*> faces = faces_within_reach(blank, blend_faces);
  std::erase_if(faces,
                [&](FACE const* face) { return lateral_faces.contains(face) || !shared.contains(face->geometry()); });
  return faces;
}

// ---- Cap faces

void clear_curves(ATTRIB_FACEINT* record) {
  // The record itself stays, so the pair still counts as settled and now reads as not meeting.
  if (record->intersect()) record->edit_intersect().reset();
}

bool adjoins_spring_on(COEDGE const* coedge, FACE const* support) {
  for (COEDGE const* neighbour : {coedge->previous(), coedge->next()}) {
    ATT_BL_SEG const* const segment = find_seg_attrib(neighbour);
    if (segment && segment->spring()) return segment->support()->entity == support;
  }
  return false;
}

// A blend face meets the extended face only in the cap, outside the face itself.
void part_neighbours_from_support(FACE const* cap_face, ENTITY_LIST const& blend_faces) {
  FACE* const support = cap_face_of(cap_face);
  if (!support) return;
  for (COEDGE const* coedge : coedges_of(cap_face)) {
    FACE* const neighbour = face_across(coedge);
    if (!blend_faces.contains(neighbour)) continue;
    // This makes sure that there is a record, which is why the result of find_faceint below is
    // used unchecked. An existing contact keeps its curves just where the blend face's boundary
    // runs into a spring on this same support.
    record_apart(neighbour, support);
    if (!adjoins_spring_on(coedge->partner(), support)) clear_curves(find_faceint(neighbour, support));
  }
}

// Along a side that lies off its support from mitre to mitre, no contact tells capping what to set out from. The
// Boolean must find for itself what cuts such a face off.
bool hangs_over(FACE const* blend_face) {
  return std::ranges::any_of(coedges_of(blend_face), [](COEDGE const* coedge) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    return segment_kinds::is_side_cap(segment) && !cap_face_of(coedge->edge());
  });
}

// Curves survive in records against the faces that the cap was cut against. A record is lost if
// the boxes of its two faces are apart; otherwise, if its face is not one of those, it is emptied
// and thereby says that the faces do not meet.
void drop_leftovers(FACE* cap_face) {
  ENTITY_LIST capped_against;
  for (EDGE const* edge : edges_of(cap_face)) {
    ATT_CAP_INFO const* const cap = find_cap_att(edge);
    if (!cap) continue;
    capped_against.add(cap->face());
    record_apart(cap_face, face_across(cap->coi_coedge()));
  }
  for (ATTRIB_FACEINT* record : attribs_of<ATTRIB_FACEINT>(cap_face)) {
    if (record->face() && !record->face()->is_lost() && !boxes_meet(cap_face, record->face())) {
      record->lose();
    } else if (!capped_against.contains(record->face())) {
      clear_curves(record);
    }
  }
}

void part_from_neighbours_of_support(FACE* cap_face) {
  QELbox const box = get_face_box(cap_face);
  for (COEDGE const* coedge : coedges_of(cap_face_of(cap_face))) {
    FACE* const adjacent = face_across(coedge);
    if (!adjacent) continue;
    if (box && get_face_box(adjacent)) {
      record_apart(cap_face, adjacent);
    } else if (ATTRIB_FACEINT* const record = find_faceint(cap_face, adjacent)) {
      record->lose();
    }
  }
}

}  // namespace

// The steps build on each other. Contacts along the loops are recorded first, because the empty
// records that follow are made just for pairs without one. Capping then corrects the records and
// adds the cap faces to blend_faces, so that the later passes cover them too. The last pass takes
// in the other nearby faces of the body.
void attach_faceints(BODY* sheet, BODY* blank) {
  ENTITY_LIST blend_faces, lateral_faces, capping_faces;
  for (FACE* face : leading_faces(sheet)) {
    if (!find_expblend_attrib(face) && find_cap_att(face)) capping_faces.add(face);
    ATTRIB_BLEND const* const blend = blend_of_face(face);
    if (!blend) continue;
    QEL_TRACE_ITEMS(blend2_module_header, 30, "attach_faceints: sheet face ", face, "\n\tfor blend of ",
                    blend->owner()->type_name(), " (cvxty ", find_expblend_attrib(face)->cvxty(), " ",
                    is_slope_continuous(blend) ? "" : "not ", "slope continuous)\n");
    blend_faces.add(face);
    for (LOOP const* loop : loops_of(face)) record_loop(loop, blend, lateral_faces);
  }

  record_rest_apart(blend_faces, faces_sharing_surfaces(blank, blend_faces, lateral_faces));
  do_capping_faceints(capping_faces, blend_faces);
  QEL_TRACE(blend2_module_header, 40, "\n in lists, %d blend faces %d lateral faces", blend_faces.count(),
            lateral_faces.count());
  record_rest_apart(blend_faces, lateral_faces.array<FACE>());
  // What follows declares nearby faces apart that no contact led to, so it is skipped when remote
  // intersections are to be looked for. An empty list ends here too, as the body is found through
  // the first lateral face.
  if (lateral_faces.empty() || weighed_choices::weigh(weighed_choices::remote_features, remote_ints.on())) return;
  ENTITY_LIST known;
  for (FACE* face : blend_faces.array<FACE>()) {
    // Faces that hang over are kept out, so that their pairs without a record stay open for the
    // Boolean.
    if (!hangs_over(face)) known.add(face);
  }
  record_rest_apart(known, faces_within_reach(get_owning_body(lateral_faces.first()), known));
}

void set_faceint(FACE* body_face, FACE* sheet_face, COEDGE* coedge, bool tan_x, bool at_vertex, bool slope,
                 bl_ed_convexity cvxty, ATTRIB_BLINFO* info) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(sheet_face);
  if (marker && marker->imp_blend() && !supported_impl_attrib(marker->imp_blend())) return;

  surf_surf_list line = at_vertex ? std::make_unique<surf_surf_int>(coedge->start()->position()) : line_along(coedge);
  set_relations(*line, tan_x, slope, cvxty);
  if (slope) line->aux_left_rel = {surf_inside, surf_inside};
  if (!at_vertex) {
    if (auto const* spring = entity_cast<ATTRIB_SPRING>(info))
      copy_marker_geometry(*line, *spring, body_face, coedge, slope);
    if (auto const* cross = entity_cast<ATTRIB_TAN_XEDGE>(info))
      copy_marker_geometry(*line, *cross, body_face, coedge, slope);
    if (coedge->geometry()) line->pcur1 = coedge->geometry()->trans_pcurve();
  }
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tfaceint with face ", body_face, "\n", *line);

  // Two faces may touch along several coedges, or along a line and at a point. All of these go
  // into the one record of the pair.
  if (ATTRIB_FACEINT* const record = find_faceint(sheet_face, body_face)) {
    insert_records(record->edit_intersect(), std::move(line));
  } else {
    new ATTRIB_FACEINT(sheet_face, body_face, std::move(line));
  }
}

// Takes two passes. The first must finish before any cap face joins blend_faces; otherwise a cap
// next to another cap would be taken for a blend face, and its record with the support could be
// emptied.
void do_capping_faceints(ENTITY_LIST const& capping_faces, ENTITY_LIST& blend_faces) {
  for (FACE const* cap_face : capping_faces.array<FACE>()) part_neighbours_from_support(cap_face, blend_faces);
  for (FACE* cap_face : capping_faces.array<FACE>()) {
    blend_faces.add(cap_face);
    drop_leftovers(cap_face);
    part_from_neighbours_of_support(cap_face);
  }
}

}  // namespace qel
