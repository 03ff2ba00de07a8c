/*
 * Lets a FACE act as a support of a blend: it supplies the surface, makes contacts on the spring
 * at given parameters, and writes the finished spring as an intersection line between the blend
 * sheet and the face. A contact made by `make_int` takes its containment from a neighbour in the
 * list, so the contacts already there must be right before others are asked for. The surfaces are
 * built on first use and kept by the support. The free functions at the end build a record at a
 * vertex, recognise a contact shared with the other spring, and close off a spring that stays
 * inside.
 */
#include "blnd/blend_stage1_support/support_face.hpp"

#include <cmath>
#include <utility>

#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_support/src/spring_records.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

// The coedge along which the spring runs beyond the crossing, or before it.
COEDGE* coedge_alongside(face_face_int const& crossing, bool beyond) {
  if (!crossing.entering || !crossing.leaving) return nullptr;
  // One coedge, or two in succession: beyond the crossing a spring with tang_against runs back
  // along `entering`, and otherwise it goes on along `leaving`. Before the crossing the choice is
  // the other way round.
  if (crossing.entering == crossing.leaving || crossing.entering->next() == crossing.leaving)
    return beyond == (crossing.tang == tang_against) ? crossing.entering : crossing.leaving;
  // The two coedges do not follow each other in the loop, so the spring lies on a coedge next to
  // one of them. With tang_with that is the one after `entering` beyond the crossing, and the one
  // before `leaving` ahead of it.
  return beyond == (crossing.tang == tang_with) ? crossing.entering->next() : crossing.leaving->previous();
}

// Records a point that lies on a single coedge. Without an edge or its curve the coedge is still
// set, but the parameters stay as they were.
void place_on_coedge(face_face_int& record, COEDGE* coedge) {
  record.entering = record.leaving = coedge;
  EDGE const* edge = coedge ? coedge->edge() : nullptr;
  if (!edge || !edge->geometry()) return;
  curve const& path = edge->geometry()->equation();
  // The vertex of a closed edge has two parameters. The spring arrives at the coedge's end and
  // leaves from its start, so the two values differ though the coedge is the same; `at_pointy_end`
  // relies on that difference.
  if (path.periodic() && edge->start() == edge->end() && same_point(record.int_point, edge->start_pos())) {
    record.int_point = edge->start_pos();
    record.entering_param = edge_param_at_end(coedge);
    record.leaving_param = edge_param_at_start(coedge);
    return;
  }
  double const t = path.param(record.int_point);
  // A reversed edge has the negated parameter of its curve. The result is then shifted by periods
  // into the edge's range: with a period of 6 and a range of 4 to 10, a value of 1 becomes 7.
  record.entering_param = record.leaving_param =
      reduce_to_range(edge->param_range(), path.natural_period(), edge->sense() == REVERSED ? -t : t);
}

}  // namespace

support_face::support_face(ATTRIB_BLEND* att, FACE* face) : support_entity(att, face) {}

support_face::~support_face() = default;

FACE* support_face::face() const { return static_cast<FACE*>(entity); }

surface* support_face::sf() {
  if (!surface_) surface_ = face()->geometry()->trans_surface(NULL_REF, face()->sense());
  return surface_.get();
}

void support_face::clear_surface() { surface_.reset(); }

surface* support_face::aux_sf() {
  // While the spring has no curve nothing is stored, so a later call tries again.
  if (!aux_surface_ && point_curve && point_curve->cur()) {
    std::unique_ptr<pcurve> const on_support = pp_pcur ? pp_pcur->pcur() : nullptr;
    // The pcurve's own surface comes first, because the pcurve's parameters refer to that one.
    aux_surface_ = cross_surface(*point_curve->cur(), on_support ? on_support->surf() : *sf(),
                                 opt_ref<pcurve const>::from_pointer(on_support.get()));
  }
  return aux_surface_.get();
}

point_face_containment support_face::in_face(SVEC* point) const {
  // A point without parameters is not projected here; `on_support` finds them beforehand.
  if (!point->has_params()) return point_unknown_face;
  return point_in_face(point->P(), face(), NULL_REF, point->uv());
}

point_face_containment support_face::on_support(v_bl_contacts* slice, bool left) {
  blend_surface_side const side = left ? blend_left : blend_right;
  SVEC& point = slice->svec[side];
  if (!point.bsf()) return point_in_face(slice->contact[side].P, face());
  // The parameters found are kept in the slice, so the call changes it. Without them `in_face`
  // would answer unknown.
  if (!point.has_params()) point.parametrise(slice->contact[side].P);
  return in_face(&point);
}

std::unique_ptr<blend_int_face> support_face::new_blend_int(face_face_int const& crossing, COEDGE* coedge) {
  return std::make_unique<blend_int_face>(this, crossing, coedge);
}

std::unique_ptr<support_entity> support_face::copy() const {
  auto twin = std::make_unique<support_face>(blend, face());
  twin->tangent = tangent;
  return twin;
}

blend_int* support_face::make_int(double t) {
  blend_int* before = nullptr;
  blend_int* after = nullptr;
  // A contact already at t is returned as it stands. Otherwise `before` and `after` are the
  // neighbours on either side, and the earlier one is preferred.
  if (blend_int* found = lookup(t, before, after)) return found;
  blend_int_face const* neighbour = as_face_contact(before ? before : after);

  face_face_int record;
  record.int_point = point_curve->eval_position(t);
  record.param = t;
  // With no neighbour to go by, the contact counts as outside.
  record.before = record.after = cont_out;
  if (neighbour) {
    face_face_int const& known = neighbour->ffi();
    // Containment does not change between neighbouring contacts. If the earlier neighbour passes
    // from out to in, the new contact is in on both sides.
    record.before = record.after = before ? known.after : known.before;
    // Without a curve there is no path to another coedge, so the neighbour's coedges and
    // parameters are taken over.
    if (!point_curve->cur()) {
      record.entering = known.entering;
      record.leaving = known.leaving;
      record.entering_param = known.entering_param;
      record.leaving_param = known.leaving_param;
    } else if (record.before == cont_on) {
      record.tang = known.tang;
      // The point of the contact across the seam replaces the evaluated one, so that both have the
      // same position. This comes before the parameters are worked out from it.
      if (blend_int const* twin = contact_across_seam(*this, t)) record.int_point = twin->point();
      place_on_coedge(record, coedge_alongside(known, before != nullptr));
    }
  }

  // The support owns the contact before it is linked. When the list already has one in its place,
  // that one is returned instead.
  blend_int* contact = adopt(new_blend_int(record, nullptr));
  blend_int* existing = link_int(contact);
  return existing ? existing : contact;
}

QELbox support_face::get_box() const {
  // The face's stored bound is dropped on the first call only, so the box is worked out afresh
  // once and can be reused after that.
  if (!std::exchange(box_refreshed_, true)) face()->set_bound(nullptr);
  return get_face_box(face());
}

bl_par_info support_face::param(QELposition const& position, double t) {
  return bl_par_info::on_face(pp_pcur ? sf()->param(position, pp_pcur->eval_position(t)) : sf()->param(position));
}

void support_face::attach_global_ints(COEDGE* sheet_coedge, VERTEX*, FACE* sheet_face) {
  std::unique_ptr<curve> path = sheet_coedge ? sheet_coedge->oriented_curve() : nullptr;
  if (!path) return;
  QELinterval const range = sheet_coedge->param_range();
  bool const closed = sheet_coedge->start() == sheet_coedge->end();
  // A closed path keeps its full extent and an intcurve is left as it is; only other open paths
  // are cut.
  if (!closed && !is_intcurve(path.get())) path->limit(range);

  auto line =
      std::make_unique<surf_surf_int>(std::move(path), nullptr, spring_terminator(sheet_coedge, at_start, sheet_face),
                                      spring_terminator(sheet_coedge, at_end, sheet_face));
  line->start_param = range.start_pt();
  line->end_param = range.end_pt();
  ATT_BL_SEG const* segment = find_seg_attrib(sheet_coedge);
  set_spring_relations(*line, segment ? segment->convexity() : bl_convexity_unknown, tangent);

  if (sheet_coedge->geometry()) line->pcur1 = sheet_coedge->geometry()->trans_pcurve();
  if (pp_pcur) line->pcur2 = pp_pcur->pcur();
  // The line follows the sheet coedge, to which a reversed spring runs opposite. The pcurve must
  // be negated before it is cut: the range 2 to 5 is -5 to -2 on the pcurve as it came.
  if (line->pcur2 && reversed) line->pcur2->negate();
  if (line->pcur2 && !closed) cut_to(*line->pcur2, range);
  // Surfaces that touch do not fix the line between them well, so the crossing surface goes along
  // with it. A copy is negated, which leaves the support's own one as it was.
  if (tangent && aux_sf()) {
    line->aux_surf = aux_sf()->copy_surf();
    if (reversed) line->aux_surf->negate();
    line->aux_left_rel = {surf_inside, surf_inside};
  }
  bl_add_faceint(sheet_face, face(), std::move(line));
}

void support_face::attach_non_ints(FACE* sheet_face) { bl_add_null_ints(sheet_face, face()); }

void support_face::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  // The base leaves out its own size, which sizeof(*this) has already counted.
  support_entity::full_size(total, false);
  total += (surface_ ? surface_->size() : 0) + (aux_surface_ ? aux_surface_->size() : 0);
}

std::unique_ptr<support_entity> support_thru_face::copy() const {
  auto twin = std::make_unique<support_thru_face>(blend, face());
  twin->tangent = tangent;
  return twin;
}

std::unique_ptr<blend_int_face> support_thru_face::new_blend_int(face_face_int const& crossing) {
  return std::make_unique<blend_int_thru_f>(this, crossing);
}

// The containment is on at both sides, and each parameter belongs to its own coedge: the end of
// the previous one and the start of this one.
face_face_int ffi_for_coed_start(COEDGE* coedge) {
  face_face_int record;
  record.int_point = coedge->start()->position();
  record.before = record.after = cont_on;
  record.entering = coedge->previous();
  record.leaving = coedge;
  record.entering_param = edge_param_at_end(record.entering);
  record.leaving_param = edge_param_at_start(coedge);
  return record;
}

bool at_pointy_end(blend_int_face const* contact) {
  face_face_int const& record = contact->ffi();
  // The same coedge at the same parameter is a point within an edge. At the vertex of a closed
  // edge the parameters differ, so that case goes on to the test below.
  if (record.entering == record.leaving && record.entering_param == record.leaving_param) return false;
  support_entity const* other = contact->support()->first_other();
  if (!contact->support()->point_curve->cur() || !other || !other->point_curve) return false;
  curve const* spring = other->point_curve->cur();
  return spring && spring->test_point_tol(contact->point(), QELresabs, contact->param());
}

void wholly_in_or_out(support_face* support) {
  bl_point_curve const& spring = *support->point_curve;
  QELinterval const range = spring.param_range();
  // Without contacts the spring does not cross the boundary, so its middle speaks for the whole.
  bool const inside = support->first_int()
                          ? in_or_on(support->first_int()->before())
                          : point_in_face(spring.eval_position(range.mid_pt()), support->face()) == point_inside_face;
  if (!inside) return;
  // The start is set to inside before the end is requested, because `make_int` copies from a
  // neighbour and makes a lone contact outside.
  face_face_int& start = as_face_contact(support->request_int(range.start_pt()))->ffi();
  start.before = start.after = cont_in;
  support->request_int(range.end_pt());
}

}  // namespace qel
