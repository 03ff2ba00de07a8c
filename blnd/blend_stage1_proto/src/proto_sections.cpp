/*
 * Reads a finished sheet body back into a chain of segments, one for each face that carries the
 * blend attribute looked for. The faces are first put in order along a spring. Each then gives a
 * section at its start, another at its end, and a side along each support, found by going round
 * the loop and looking at the segments on its coedges. The direction of the loop is what tells the
 * ends apart: the cross coedge runs from left to right at the start, and from right to left at the
 * end.
 */
#include "blnd/blend_stage1_proto/proto_sections.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

using namespace segment_kinds;

namespace {

// The middle of the first coedge that runs along the support, so 2 and 3 give 2.5. A face without
// one gets a huge value and is sorted last.
double place_along(FACE const* face, support_entity const* support) {
  for (COEDGE const* coedge : coedges_of(face)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (runs_along(segment) && segment->support() == support) {
      return 0.5 * (segment->start()->param() + segment->end()->param());
    }
  }
  return d3_large_value;
}

intercept section_end(blend_int* contact, blend_end end, COEDGE* behind, bool use_partners) {
  intercept result;
  contact->make_intercept(result, end, {.use_partner = use_partners, .use_shadow = true});
  // The coedge behind starts at this very contact, so a tolerant vertex there lends its tolerance
  // to the intercept.
  if (behind && is_TVERTEX(behind->start())) result.tolerance = behind->start()->get_tolerance();
  if (behind && use_partners) result.sheet_coed = behind;
  return result;
}

}  // namespace

ffsegment_chain make_ffsegment_from_body(ATTRIB_FFBLEND* att, ffblend_geom* geom, BODY* proto, support_entity* left,
                                         support_entity* right, bool remote, bool keep_face) {
  std::vector<FACE*> faces = faces_of(proto && proto->lump() ? proto->lump()->shell() : nullptr);
  std::erase_if(faces, [](FACE const* face) { return !find_expblend_attrib(face); });
  // The chain takes the faces in this order.
  sort_faces_along_supports(faces, left, right);

  ffsegment_chain chain;
  for (FACE* face : faces) {
    auto segment = std::make_unique<ffsegment>(
        nullptr, att, entity_cast<FACE>(left->entity), entity_cast<FACE>(right->entity), ffblend_geom_ptr(geom),
        make_one_segend(face, /*at_start=*/true, left, right, nullptr, /*use_partners=*/false),
        make_one_segend(face, /*at_start=*/false, left, right, nullptr, /*use_partners=*/false));
    segment->left_segside = make_segside(left, face, att->convex(), remote);
    segment->right_segside = make_segside(right, face, att->convex(), remote);
    // The segment then points into the sheet body, which must live as long as the chain.
    if (keep_face) segment->sheet_face = face;
    chain.append(std::move(segment));
  }
  return chain;
}

void sort_faces_along_supports(std::span<FACE*> faces, support_entity const* left, support_entity const* right) {
  if (faces.size() < 2) return;
  // A left spring without a curve cannot order the faces, so the right one does.
  support_entity const* sprung = left->point_curve->cur() ? left : right;
  std::vector<std::pair<double, FACE*>> keyed;
  for (FACE* face : faces) keyed.emplace_back(place_along(face, sprung), face);
  // Stable, so that faces with equal places, such as those without a spring coedge, keep their
  // order.
  std::ranges::stable_sort(keyed, {}, &std::pair<double, FACE*>::first);
  std::ranges::transform(keyed, faces.begin(), &std::pair<double, FACE*>::second);
}

// Finds the section either as a cross coedge or, where the face comes to a point, as a vertex that
// has a segment for both supports. Gives null if the first loop has neither.
std::unique_ptr<segend> make_one_segend(FACE* face, bool at_start, support_entity const* left,
                                        support_entity const* right, EDGE* blended_edge, bool use_partners) {
  support_entity const *from = at_start ? left : right, *to = at_start ? right : left;
  for (COEDGE* coedge : coedges_of(face->loop())) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (runs_across(segment) && segment->support() == from && segment->end()->support() == to) {
      // Either way this is the neighbour on the left support's side, which segend_from_atts relies
      // on to find the coedges behind.
      return segend_from_atts(segment, nullptr, at_start, at_start ? coedge->previous() : coedge->next(), blended_edge,
                              use_partners);
    }
    if (!runs_along(segment) || segment->support() != to) continue;
    ATT_BL_SEG const* left_point = find_seg_attrib(coedge->start(), left);
    ATT_BL_SEG const* right_point = find_seg_attrib(coedge->start(), right);
    if (left_point && right_point) {
      return segend_from_atts(left_point, right_point, at_start, at_start ? coedge->previous() : coedge, blended_edge,
                              use_partners);
    }
  }
  return nullptr;
}

std::unique_ptr<segend> segend_from_atts(ATT_BL_SEG const* first, ATT_BL_SEG const* second, bool at_start,
                                         COEDGE* coedge, EDGE* blended_edge, bool use_partners) {
  bool const pointy = second != nullptr;
  // The left contact is the start of the cross coedge at the start, but its end at the end. At a
  // point, each support has a segment of its own, and both are read at their start.
  blend_int* left = pointy ? first->start() : first->contact(end_from_flag(at_start));
  blend_int* right = pointy ? second->start() : first->contact(end_from_flag(!at_start));

  QELposition spine, reference;
  QELunit_vector direction;
  std::unique_ptr<curve> cross_curve;
  // A point or a cap has no cross curve, and the spine, reference and direction keep their
  // defaults.
  if (!pointy && !first->cap()) {
    spine = first->cross_spine_pos();
    reference = first->cross_ref_pos();
    direction = first->cross_dir();
    cross_curve = (use_partners ? back_coedge(first->coedge()) : first->coedge())->oriented_curve();
  }

  // The coedges behind the face that start at the two ends of the section.
  COEDGE *from_left = nullptr, *from_right = nullptr;
  // A partner runs the other way, so the coedge behind that starts at a contact belongs to the one
  // in front that ends there. At the start these are the left spring and the cross coedge; at the
  // end, the cross coedge for the left and the right spring for the right.
  if (coedge) {
    from_left = back_coedge(at_start ? coedge : coedge->previous());
    from_right = pointy ? from_left : back_coedge(at_start ? coedge->next() : coedge->previous()->previous());
  }

  intercept const left_end = section_end(left, end_from_flag(at_start), from_left, use_partners);
  intercept const right_end = section_end(right, end_from_flag(!at_start), from_right, use_partners);
  VERTEX* vertex = !blended_edge ? nullptr : at_start ? blended_edge->start() : blended_edge->end();
  auto section = std::make_unique<segend>(left->param(), spine, reference, direction, left_end, right_end,
                                          cross_curve.get(), blended_edge, vertex);
  // In both cases this is the one behind the cross coedge itself.
  if (use_partners) section->cross_sh_coed = at_start ? from_right : from_left;
  return section;
}

// Sets out from the cross coedge that arrives at the support and gathers the crossings with
// boundaries up to the next cross coedge. Gives null if none arrives or nothing is crossed.
std::unique_ptr<segside> make_segside(support_entity const* support, FACE* face, bool convex, bool remote) {
  std::vector<COEDGE*> const loop = coedges_of(face->loop());
  auto const arrival = std::ranges::find_if(loop, [&](COEDGE const* coedge) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    return runs_across(segment) && segment->end()->support() == support;
  });
  if (arrival == loop.end()) return nullptr;

  segside side;
  bool first_stretch = true;
  // Taken as a ring, since the loop may begin in the middle of the side.
  for (COEDGE const* coedge : ring_of((*arrival)->next())) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (runs_across(segment)) break;
    if (!is_side_cap(segment)) continue;
    // Each end is tested on the side that faces the cap: ahead of its start and behind its end.
    if (weighed_choices::weigh(weighed_choices::remote_features, remote) &&
        bl_intercept_univex(segment->start(), convex, leaving_side) &&
        bl_intercept_univex(segment->end(), convex, entering_side)) {
      continue;
    }
    // Only the first cap that is kept sets this; one skipped above does not use up the flag.
    if (std::exchange(first_stretch, false)) side.cur_null = segment->start()->boundary();
    for (bool at_end : {false, true}) {
      blend_int_face const* contact = as_face_contact(segment->contact(end_from_flag(!at_end)));
      // A contact that is not on a face, or has no boundary there, adds nothing.
      if (contact && contact->boundary()) side.intercepts.emplace_back(&contact->ffi(), at_end, false);
    }
  }
  return side.intercepts.empty() ? nullptr : std::make_unique<segside>(std::move(side));
}

}  // namespace qel
