/*
 * Gives the supports of a reordered blend their springs, contacts and attributes, taken from
 * coedges that already exist. push_bare_supports hangs two empty supports on the attribute, and
 * add_geometry_and_atts then fills one side at a time with a curve, two end contacts, a segment
 * and spring markers. The `reversed` flag is set first, because the signs of parameters and the
 * directions of curves depend on it. Finally, adopt_reordered_faces ties the finished faces to the
 * attribute.
 */
#include "blnd/blend_stage1_protoend_reorder/src/reordered_supports.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reorder_sections.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

void make_point_spring(support_face* support, VERTEX* vertex, bl_convexity convexity) {
  QELinterval const range(0.0, 1.0);
  // The spring has shrunk to a vertex, but a support still needs a curve with two ends. A constant
  // curve over [0, 1] serves, with a contact at 0 and another at 1.
  support->point_curve = std::make_unique<bl_point_curve>(vertex->position(), range, false, QELresabs);
  for (double t : {range.start_pt(), range.end_pt()}) {
    face_face_int& crossing = as_face_contact(support->request_int(t))->ffi();
    crossing.before = crossing.after = cont_in;
  }
  new ATT_BL_SEG(vertex, support->first_int(), nullptr, convexity);
}

// `segment` is the one that the coedge has as a spring of its piece, if it is one.
void take_spring_geometry(support_face* support, COEDGE const* spring, ATT_BL_SEG const* segment) {
  bool const against = support->reversed;
  std::unique_ptr<curve> path = spring->oriented_curve();
  // The path starts out in the direction of the coedge. Path and parameter curve are turned by the
  // same flag, as they must agree in parameter.
  if (against) path->negate();
  support->point_curve = std::make_unique<bl_point_curve>(
      spring->geometry() ? spring->geometry()->trans_pcurve(NULL_REF, against) : nullptr, std::move(path), nullptr,
      QELresabs);

  surface const* const sf = support->sf();
  if (!sf->parametric()) return;
  bs2_curve_ptr image;
  // Without a segment no image is known, so a straight line in parameter space joins the two ends.
  if (!segment) {
    image = bs2_curve_make_line(sf->param(spring->start_pos()), sf->param(spring->end_pos()), spring->param_range());
    if (against) bs2_curve_reverse(image.get());
  } else if (std::unique_ptr<pcurve> const known = spring_on_support(segment->support())) {
    image = bs2_curve_copy(known->cur());
    // The known image follows the direction of its own support. It is turned only if the two flags
    // differ; two reversed supports already agree.
    if (segment->support()->reversed != against) bs2_curve_reverse(image.get());
  }
  if (image)
    support->pp_pcur = std::make_unique<bl_pp_pcur>(std::move(image), &support->face()->geometry()->equation());
}

// Where the spring that leads up to this one, or on from it, leaves its own support. May be null.
blend_int_face const* adjoining_contact(COEDGE const* spring, bool after) {
  auto const beside = [after](COEDGE const* coedge) { return after ? coedge->next() : coedge->previous(); };
  COEDGE const* const neighbour = beside(spring);
  if (!neighbour->partner()) return nullptr;
  // Steps over the neighbouring edge and on round the same vertex. If that leads straight back to
  // the spring's partner, only two edges meet there, and the neighbour itself is asked for the
  // segment.
  COEDGE const* const beyond = beside(neighbour->partner());
  ATT_BL_SEG const* const segment = find_seg_attrib(beyond == spring->partner() ? neighbour : beyond);
  return segment ? as_face_contact(segment->contact(after ? at_start : at_end)) : nullptr;
}

// At the start or the end of the spring COEDGE.
blend_int* add_end_contact(support_face* support, COEDGE const* spring, blend_end end,
                           blend_int_face const* adjoining) {
  // Tells whether the curve, not the coedge, ends here. For a reversed support and a spring range
  // of [2, 5], the start of the coedge has parameter -2 and is where the curve leaves; the end has
  // -5 and is where it enters.
  bool const leaves = (end == at_end) != support->reversed;
  double const t = end == at_end ? spring->end_param() : spring->start_param();
  face_face_int crossing = mirror_ffi(adjoining->ffi());
  crossing.before = leaves ? cont_in : cont_out;
  crossing.after = leaves ? cont_out : cont_in;
  crossing.tang = tang_cross;
  crossing.param = support->reversed ? -t : t;
  if (crossing.entering) {
    new ATTRIB_ADJEDGE(end == at_end ? spring->end() : spring->start(), crossing.entering->edge(),
                       crossing.entering_param);
  }
  blend_int* const contact = support->adopt(std::make_unique<blend_int_face>(support, crossing, nullptr));
  support->link_int(contact);
  return contact;
}

void mark_spring(COEDGE const* spring, support_entity const* support, COEDGE* blend_coedge) {
  std::unique_ptr<pcurve> const image = spring_on_support(support);
  // Turns the image back to the direction of the spring coedge.
  if (image && support->reversed) image->negate();
  QEL_TRACE_ITEMS(nblend_module_header, 30, "Adding ATTRIB_SPRING to edge: ", spring->edge(), "\n");
  new ATTRIB_SPRING(slope_continuous, spring->edge(), support->lateral_face(), nullptr, image.get(), nullptr,
                    blend_coedge);
}

}  // namespace

support_face* push_bare_supports(ATTRIB_FFBLEND* att, FACE* left, FACE* right) {
  auto supports = std::make_unique<support_face>(att, left);
  support_face* const first = supports.get();
  first->set_next(std::make_unique<support_face>(att, right));
  att->push_supports(std::move(supports));
  return first;
}

bool add_geometry_and_atts(support_face* support, blend_side which_side, bool edge_reversed, COEDGE* given,
                           COEDGE* stop, bl_convexity convexity) {
  // True when exactly one of the two holds: the left side of a forward edge is reversed, the left
  // side of a reversed one is not.
  support->reversed = (which_side == left_side) != edge_reversed;
  COEDGE* spring = which_side == left_side ? given->previous() : given->next();
  ATT_BL_SEG const* segment = nullptr;
  // No spring lies between `given` and `stop`. One of the two may itself be a spring of a piece
  // and is then used, `given` first; failing that, the spring is the vertex at the end of `given`.
  if (spring == stop) {
    segment = find_seg_attrib(given) ? find_seg_attrib(given) : find_seg_attrib(stop);
    if (!segment) {
      make_point_spring(support, which_side == left_side ? given->start() : given->end(), convexity);
      return true;
    }
    spring = segment->coedge();
  }
  take_spring_geometry(support, spring, segment);

  blend_int_face const* const before = adjoining_contact(spring, false);
  blend_int_face const* const after = adjoining_contact(spring, true);
  // Both are looked up before either contact is added, so a failure leaves no single contact
  // behind. The curve has been set by then.
  if (!before || !after) return false;
  blend_int* const start = add_end_contact(support, spring, at_start, before);
  blend_int* const end = add_end_contact(support, spring, at_end, after);
  // A spring that came from a segment already carries one, and a second is not added.
  if (!segment) new ATT_BL_SEG(spring, start, end, convexity);

  EDGE const* const blended =
      springs_are_found_by_the_edge_they_serve() ? entity_cast<EDGE>(support->blend->owner()) : nullptr;
  COEDGE* const blend_coedge = blended ? side_coedge(blended, support->reversed ? left_side : right_side) : nullptr;
  mark_spring(spring, support, blend_coedge);
  if (stop == given->next() || stop == given->previous()) return true;

  for (COEDGE const* side : {spring->previous(), spring->next()}) {
    if (ATT_BL_SEG const* const on_blank = find_seg_attrib(side)) mark_spring(side, on_blank->support(), blend_coedge);
  }
  return true;
}

face_face_int mirror_ffi(face_face_int const& crossing) {
  face_face_int mirrored = crossing;
  // Partners run in opposite directions, so what leaves on one face enters on the other. Entering
  // A at 3 and leaving B at 7 becomes entering B's partner at 7 and leaving A's at 3. `before` and
  // `after` are copied unchanged, and add_end_contact sets them anew.
  mirrored.entering = crossing.leaving ? crossing.leaving->partner() : nullptr;
  mirrored.leaving = crossing.entering ? crossing.entering->partner() : nullptr;
  std::swap(mirrored.entering_param, mirrored.leaving_param);
  std::swap(mirrored.entering_efint, mirrored.leaving_efint);
  return mirrored;
}

void adopt_reordered_faces(ATTRIB_FFBLEND* att, blend_edge const* edge, std::vector<FACE*> faces) {
  // Callers may pass null for a face that was not made; these go first, as the loop and the
  // attribute's list expect real faces.
  std::erase(faces, nullptr);
  for (FACE* face : faces) {
    new ATTRIB_EXPBLEND(face, att, att->cvxty());
    if (annotations.on()) new BLEND_ANNO_EDGE(get_original_old_entity_from_splits(edge->edge), face);
  }
  att->set_sheet_face_list(std::move(faces));
}

}  // namespace qel
