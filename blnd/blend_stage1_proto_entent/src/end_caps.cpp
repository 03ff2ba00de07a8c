/*
 * Finds where the sheet of an entity-entity blend comes to an end, caps it there, and raises an
 * error when the result cannot be right. From the contacts at a reference parameter, a walk steps
 * along both supports at once until a cap or an earlier section closes the blend, then sets out
 * from that end for the opposite one. At each step the coedge leaving a contact is looked up,
 * capped if it is open, and judged by whether its cap leads on. Segment attributes and cap records
 * on coedges carry the state between steps, so the order of the walks matters. Ends still open
 * afterwards are capped on free sheet edges, and only then are the faces and lost springs checked.
 */
#include "blnd/blend_stage1_proto_entent/end_caps.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_geom/blend_cross_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto_entent/cap_processing.hpp"
#include "blnd/blend_stage1_proto_entent/mitred_ends.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/lost_springs.hpp"
#include "blnd/blend_stage1_protoend_capping/sheet_edge_capping.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Bounds both the walk along the contacts and the repeated capping of one loop, so that a cycle
// that makes no progress ends in TVX_CAP_COMPLEX instead of hanging.
constexpr int max_cap_steps = 100'000;

// The segment must not be null; callers test it first.
bool is_plain_spring(ATT_BL_SEG const* segment) { return segment->spring() && !segment->cap(); }

// Whether the spring along the coedge goes on past that end.
bool spring_goes_on(COEDGE const* coedge, blend_end end) {
  ATT_BL_SEG const* const beyond = find_seg_attrib(end == at_start ? coedge->previous() : coedge->next());
  return beyond && is_plain_spring(beyond);
}

// Compares the blend recorded on the coedge's own face, so a coedge that lies on another blend's
// face is rejected even if it belongs to the same cap.
bool belongs_to(COEDGE const* coedge, ATTRIB_BLEND const* att) {
  ATTRIB_EXPBLEND const* made = find_expblend_attrib(coedge->face());
  return made && made->imp_blend() == att;
}

// ---- Judging a cap

// The coedges of the blend's faces that run along a cap, from the contact's end.
class cap_chain {
 public:
  cap_chain(ATT_BL_ENT_ENT* att, blend_int* contact, blend_int* other, bool rising, blend_end end)
      : att_(att), contact_(contact), other_(other), rising_(rising), end_(end) {}

  // False when the cap was made from elsewhere and does not touch this blend.
  bool make(COEDGE* open) {
    // A true answer may leave the chain empty, when no cap was processed or the chain turned back
    // on itself. The caller then judges by the coedge alone.
    ENTITY_LIST caps;
    if (!tvx_new_process_cap(att_, open, end_ == at_start, caps, made_elsewhere_)) return true;
    std::vector<COEDGE*> const made = caps.array<COEDGE>();
    // Searches from the back, so trailing coedges on other faces are dropped but those in between
    // are kept. If only a and b of {a, b, c} lie on this blend, last stops at b, last.base()
    // points at c, and the chain becomes {a, b}.
    auto last = made.rbegin();
    while (last != made.rend() && !belongs_to(*last, att_)) ++last;
    // Also reached when the list is empty. What follows needs at least one coedge, so it relies on
    // bl_sys_error not returning.
    if (last == made.rend()) {
      if (made_elsewhere_) return false;
      bl_sys_error(TVX_CAP_COMPLEX, att_->blended_ent());
    }
    coedges_.assign(made.begin(), last.base());
    extend_to_contact();
    // Two different coedges on one edge mean the chain has come back along the edge it set out on,
    // so its ends say nothing about progress along the blend.
    if (coedges_.front() != coedges_.back() && coedges_.front()->edge() == coedges_.back()->edge()) coedges_.clear();
    return true;
  }

  // Also true if make was never called, as when the coedge had already been marked by an earlier
  // visit.
  bool empty() const { return coedges_.empty(); }

  // The blend is closed unless the cap leads on in the direction of the walk.
  bool closes_blend() {
    // Needs a chain that is not empty. The flags stored at the end let later walks read the answer
    // from the coedges.
    COEDGE* const first = coedges_.front();
    COEDGE* const last = coedges_.back();
    // A chain for a start runs with its coedges, so its far end is the end of the last one; a
    // chain for an end runs against them.
    VERTEX const* far_vertex = end_ == at_start ? last->end() : last->start();
    // The far contact is sought on the same support first, then on the other support, and last as
    // the section where a neighbouring blend goes on. The order matters because the two supports
    // are judged by different rules below.
    ATT_BL_SEG const* near = find_seg_attrib(end_ == at_start ? first->start() : first->end(), contact_->support());
    ATT_BL_SEG const* far = find_seg_attrib(far_vertex, contact_->support());
    if (!far) far = find_seg_attrib(far_vertex, other_->support());
    if (!far) far = section_after(last);
    if (!near || !far) {
      if (made_elsewhere_) return false;
      tvx_sys_error(TVX_CAP_COMPLEX);
    }
    double const from = near->start()->param();
    double to = far->start()->param();
    // Level means that the far end comes out at the very contact the chain left, compared as an
    // object and not by parameter value.
    bool level = contact_->support()->request_int(to) == near->start();
    // On a ring the bare parameters do not tell which way the chain went. With period 6, from 5.5
    // and to 0.5, a chain followed up to 6.4 turns to into 6.5, which is ahead when rising. A
    // chain that goes right round reaches about 11.5, more than half a period away, and so is not
    // level.
    if (periodic_blend(contact_->support())) {
      double const period = contact_->support()->point_curve->param_period();
      double const reached = follow(from);
      level = level && std::fabs(reached - from) < 0.5 * period;
      to = nearest_periodic(to, period, reached);
    }
    // Walking up from 2, a far end at 5 is ahead; walking down, the same far end is behind.
    bool const ahead = (from < to) == rising_;
    bool const same_support = far->start()->support() == contact_->support();
    // Back on the same support, a level chain leaves the blend open, since the spring can carry on
    // from there. Across to the other support, a level chain spans the blend and closes it.
    bool const closed = same_support ? !level && !ahead : level || !ahead;
    record(first).set_flag(end_, closed);
    // Seen from the far support the direction is reversed. So unless the chain is level, a
    // crossing chain closes exactly one of its two ends, while a chain that returns to its own
    // support gives both the same answer.
    record(last).set_flag(opposite(end_), same_support ? closed : level || ahead);
    return closed;
  }

 private:
  // A new record stays on its coedge for find_cap_record to meet in later walks, until
  // cap_one_free_end removes it.
  static ATT_CAP_RECORD& record(COEDGE* coedge) {
    ATT_CAP_RECORD* const existing = find_cap_record(coedge);
    return existing ? *existing : *new ATT_CAP_RECORD(coedge);
  }

  COEDGE* beyond(COEDGE const* coedge) const { return end_ == at_start ? coedge->next() : coedge->previous(); }

  // Goes on round the loop until a vertex carries a segment of this blend. If the whole loop is
  // passed without one, the added coedges are taken off again and the chain is left as it was
  // made.
  void extend_to_contact() {
    COEDGE* const last = coedges_.back();
    std::size_t const made = coedges_.size();
    for (COEDGE* at = last; !find_seg_attrib(end_ == at_start ? at->end() : at->start(), att_);) {
      at = beyond(at);
      if (at == last) {
        coedges_.resize(made);
        break;
      }
      coedges_.push_back(at);
    }
  }

  // The section at which the blend before this one goes on, if its cap is what the chain has come to.
  ATT_BL_SEG const* section_after(COEDGE const* last) const {
    // A section that is itself a cap does not count, because the neighbouring blend does not go on
    // there.
    ATT_BL_SEG const* const segment = find_seg_attrib(beyond(last));
    return segment && segment->cross() && !segment->cap() ? segment : nullptr;
  }

  // The parameter along the blend that the chain reaches, followed without a jump.
  double follow(double from) const {
    // A pcurve runs on without a jump, so its two ends are enough. Without one, parameters come
    // from projecting points and may jump at the seam, so samples at 0, 1/3, 2/3 and 1 are each
    // matched to the one before.
    constexpr int samples_with_pcurve = 2;
    constexpr int samples_without = 4;
    surface const& shape = att_->geometry()->sf();
    double const turn = shape.param_period_v();
    double reached = from;
    for (COEDGE const* coedge : coedges_) {
      bool const exact = coedge->geometry() && belongs_to(coedge, att_);
      std::unique_ptr<curve> const path = coedge->oriented_curve();
      if (!path) continue;
      int const n = exact ? samples_with_pcurve : samples_without;
      double offset = 0.0;
      for (int i = 0; i < n; ++i) {
        double const along = static_cast<double>(i) / (n - 1);
        // Runs from the near end of the coedge to the far end, against the coedge when the chain
        // belongs to an end.
        double const t = coedge->param_range().interpolate(end_ == at_start ? along : 1.0 - along);
        double const v =
            exact ? coedge->geometry()->equation().eval_position(t).v : shape.param(path->eval_position(t)).v;
        // With a turn of 6.28, reached at 6.1 and v at 0.1, the offset becomes 6.28 and the chain
        // goes on at 6.38. For a pcurve the offset is set once and kept, so a long coedge may
        // cover more than half a turn.
        if (!exact || i == 0) offset = nearest_periodic(v, turn, reached) - v;
        reached = v + offset;
      }
    }
    return reached;
  }

  ATT_BL_ENT_ENT* att_;
  blend_int* contact_;
  blend_int* other_;
  bool rising_;
  blend_end end_;
  // Once set, failing to match the cap to this blend means only that the blend is not closed,
  // where it would otherwise be an error.
  bool made_elsewhere_ = false;
  std::vector<COEDGE*> coedges_;
};

// Where no cap was made, the coedge itself tells.
bool coedge_closes_blend(blend_int const* contact, blend_int const* other, bool rising, COEDGE const* coedge,
                         blend_end end) {
  support_entity* const support = contact->support();
  ATT_BL_SEG const* near = find_seg_attrib(end == at_start ? coedge->start() : coedge->end(), support);
  VERTEX const* far_vertex = end == at_start ? coedge->end() : coedge->start();
  ATT_BL_SEG const* far = find_seg_attrib(far_vertex, support);
  if (!far) far = find_seg_attrib(far_vertex, other->support());
  if (!near || !far) tvx_sys_error(TVX_CAP_COMPLEX);
  // A coedge that returns to its own support does not span the blend, so it cannot close it.
  if (near->start()->support() == far->start()->support()) return false;
  double from = near->start()->param();
  double const to = far->start()->param();
  if (support->request_int(to) == near->start()) return true;
  // There is no chain to follow here, so the shorter way round is assumed. With period 6, from 0.5
  // and to 5.8, from becomes 6.5; the far end then lies behind a rising walk and the blend is
  // closed.
  if (periodic_blend(support)) from = nearest_periodic(from, support->point_curve->param_period(), to);
  return (from < to) != rising;
}

// ---- Walking to an end

// After an earlier cap, the sheet goes on beyond the neighbour.
COEDGE* beyond_earlier_cap(COEDGE* coedge, blend_end end) {
  COEDGE* const neighbour = end == at_start ? coedge->previous() : coedge->next();
  COEDGE* const partner = neighbour->partner();
  // No partner means a free edge, and a partner that points straight back means an ordinary edge
  // with two coedges. Only with more coedges around the edge is there another sheet to move to,
  // and there the coedge with a cap record is preferred.
  if (!partner || partner->partner() == neighbour) return coedge;
  return find_cap_record(partner) ? partner : partner->partner();
}

// closed_before ends the walk at once, while closed_now still lets the other contact of the same
// step be looked at, since it may need a cap of its own.
enum class end_found { none, closed_before, closed_now };

end_found look_at_contact(ATT_BL_ENT_ENT* att, blend_int* contact, blend_int* other, bool rising, blend_end end) {
  COEDGE* coedge = blend_int_starts_coedge(att, contact, end == at_start);
  if (coedge) coedge = beyond_earlier_cap(coedge, end);
  if (!coedge) return end_found::none;
  // A coedge with no segment, or with one that is a cap but not a mitre, falls through to be
  // analysed. A section that is no cap was closed earlier, and a plain spring is no end at all.
  if (ATT_BL_SEG const* segment = find_seg_attrib(coedge)) {
    if (segment->cross() && !segment->cap()) return end_found::closed_before;
    if (!segment->cap()) return end_found::none;
    if (tvx_mitred_end(att, coedge)) return end_found::closed_before;
  }
  return analyse_cap(att, contact, other, rising, coedge, end == at_start) ? end_found::closed_now : end_found::none;
}

// ---- What is left open

COEDGE* free_sequence_coedge(ATT_BL_SEG const* segment) {
  // A coedge without a partner lies on a free edge. The start contact is tried first, and the end
  // contact may be missing.
  COEDGE* const at_start = segment->start()->sequence_coed(entering_side);
  if (at_start && !at_start->partner()) return at_start;
  COEDGE* const at_end = segment->end() ? segment->end()->sequence_coed(leaving_side) : nullptr;
  return at_end && !at_end->partner() ? at_end : nullptr;
}

// Only an end on the free edge of a sheet may still be open.
void cap_on_free_edge(ATT_BL_ENT_ENT* att, COEDGE* open) {
  ATT_BL_SEG const* segment = find_seg_attrib(open);
  FACE* capped = nullptr;
  // The order counts: the end cap attributes are attached only to a segment on a free edge, and
  // the sheet is capped only once they are in place. Failure of any step is an error.
  if (!segment || !free_sequence_coedge(segment) ||
      !attach_endcap_atts(segment, nullptr, nullptr, nullptr, nullptr, bl_end_open, bl_end_open, false) ||
      !sheet_cap_coedge(open, slope_continuous, att->convex(), att->sheet_body(), capped)) {
    bl_sys_error(TVX_CAP_COMPLEX, att->blended_ent());
  }
}

bool must_be_capped(ATT_BL_ENT_ENT* att, COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  // An edge that already has geometry is finished, unless its segment marks it as a cap still to
  // be made.
  if (coedge->edge()->geometry() && !(segment && segment->cap())) return false;
  if (tvx_mitred_end(att, coedge)) return false;
  if (!open_ends_must_have_a_way_to_be_capped()) return true;
  ENTITY_LIST chain;
  COEDGE* last = nullptr;
  // Both directions must offer a way to cap. If either does not, the end is left open without an
  // error.
  return capping_possible(coedge, false, chain, last) && capping_possible(coedge, true, chain, last);
}

// Before the mitre is made, the springs run on beyond it. Something may cut them off there, where no walk comes.
bool lies_beyond_mitre(ATT_BL_ENT_ENT* att, COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return segment && segment->spring() && !find_cap_record(coedge) &&
         std::ranges::any_of(coedges_of(coedge->face()), [&](COEDGE* each) { return tvx_mitred_end(att, each); });
}

// Caps the first open coedge of the loop, and answers whether there was one.
bool cap_one_free_end(ATT_BL_ENT_ENT* att, LOOP const* loop) {
  // Stops after one cap, as capping may alter the loop being run through. The caller starts afresh
  // until nothing is left to cap.
  for (COEDGE* coedge : coedges_of(loop)) {
    ATT_BL_SEG const* segment = find_seg_attrib(coedge);
    if (segment && segment->lose_flag) bl_sys_error(TVX_INCONS_SEGMS, att->blended_ent());
    // Must be asked before the record is dropped, because a spring with a cap record does not
    // count as lying beyond the mitre.
    bool const may_stay_open = lies_beyond_mitre(att, coedge);
    lose_attribs<ATT_CAP_RECORD>(coedge);
    if (may_stay_open || !must_be_capped(att, coedge)) continue;
    cap_on_free_edge(att, coedge);
    return true;
  }
  return false;
}

bool has_wrong_convexity(COEDGE* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  return segment && is_plain_spring(segment) && !segment->support()->check_cvxty(coedge);
}

// Whether the ball would have to pass through the body's surface to rest on the edge.
bool is_out_of_reach(lost_spring const& lost, ATT_BL_ENT_ENT* att) {
  // A support that is not an edge gives false. The blend must already have at least one face,
  // whose normal at the contact is used for the test.
  auto* const edge = dynamic_cast<support_edge*>(lost.support);
  FACE const* const made = faces_made_by(att, att->sheet_body()).front();
  return edge && !edge->carries(lost.contact, sg_get_face_normal(made, lost.contact), lost.other_contact - lost.contact,
                                !att->convex());
}

// ---- Judging the supports

// The parameter of the face-face blend's section beside the point; nothing at and beyond the ends of an open edge.
std::optional<double> section_param(ATTRIB_FFBLEND* asked, QELposition const& point) {
  // A variable blend is measured along its defining curve and that curve's own range, any other
  // along the blended edge.
  auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(asked);
  EDGE const* edge = asked->blended_edge();
  curve const& path = variable ? variable->def_curve()->equation() : edge->geometry()->equation();
  bool const against = variable ? variable->reversed() : edge->sense() == REVERSED;
  QELinterval const range = variable ? variable->base_v_range() : edge->param_range();
  double const foot = path.foot_param(point);
  // A reversed edge runs through negated parameters, so a foot at 3 is looked for at -3, and on a
  // periodic curve it is then moved into the range.
  double const t = reduce_to_range(range, path.param_period(), against ? -foot : foot);
  bool const within = t > range.start_pt() + QELresnor && t < range.end_pt() - QELresnor;
  return within || edge->closed() ? std::optional(t) : std::nullopt;
}

// Whether the ball that was asked for rests on its edge's own two faces beside the point, clear of what the blend rests
// on instead.
bool rests_on_own_faces(ATTRIB_FFBLEND* asked, ATT_BL_ENT_ENT const* att, QELposition const& point) {
  std::optional<double> const t = section_param(asked, point);
  std::unique_ptr<curve> section;
  QELposition centre;
  QELpar_pos left, right;
  if (!t || make_blend_cross_curve(asked, *t, section, centre, left, right) != cross_curve_done || !section)
    return false;
  // The section starts on the left face and ends on the right one. Both points must lie strictly
  // inside their faces; a point on a boundary does not count.
  QELposition const on_left = section->eval_position(section->param_range().start_pt());
  QELposition const on_right = section->eval_position(section->param_range().end_pt());
  if (point_in_face(on_left, asked->left_face(), NULL_REF, left) != point_inside_face) return false;
  if (point_in_face(on_right, asked->right_face(), NULL_REF, right) != point_inside_face) return false;
  return std::ranges::all_of(att->supports(), [&](ENTITY* support) {
    if (support == asked->left_face() || support == asked->right_face()) return true;
    FACE const* face = entity_cast<FACE>(support);
    // The distance from the centre to the contact serves as the radius. With radius 2, a support
    // face 1.5 from the centre cuts into the ball and gives false. A further support that is not a
    // face also gives false.
    return face && distance(centre, find_cls_ptto_face(centre, face)) > distance(centre, on_left) - QELresabs;
  });
}

// Whether the cap lies on a face of a blended edge on which the ball should have come to rest there.
bool is_cut_off_where_it_should_rest(ATT_BL_ENT_ENT const* att, COEDGE const* coedge) {
  ATT_BL_SEG const* segment = find_seg_attrib(coedge);
  FACE* const cap = coedge->partner() ? cap_face_of(coedge->partner()) : nullptr;
  bl_parent_seq_info const* parent = att->parent_seq();
  // Plain springs are no caps, and without a parent sequence there are no blended edges to compare
  // with.
  if (!cap || (segment && is_plain_spring(segment)) || !parent || !parent->seq_edge) return false;
  // Meeting a face that the blend already rests on is no sign of being cut off.
  if (cap == att->support_chain()->entity || cap == att->support_chain()->next()->entity) return false;
  return std::ranges::any_of(parent->seq_edge->seq->edges(), [&](blend_edge const* member) {
    ATTRIB_FFBLEND* const asked = find_ffblend_attrib(member->edge);
    return asked && (cap == asked->left_face() || cap == asked->right_face()) &&
           rests_on_own_faces(asked, att, coedge_mid_pos(coedge));
  });
}

// Whether what lies beyond the caps stays with the body, as where the wall beyond a slight bend, carried on, cuts off
// the whole length of a convex round on one side. A curved wall that is carried on so far may turn back.
bool is_kept_by_caps(lost_spring const& lost, ATT_BL_ENT_ENT const* att) {
  if (!att->convex()) return false;
  for (FACE const* made : faces_made_by(att, att->sheet_body())) {
    for (COEDGE const* coedge : coedges_of(made)) {
      FACE const* const cap = coedge->partner() ? cap_face_of(coedge->partner()) : nullptr;
      if (!cap || cap == lost.support->entity) continue;
      // A plane can be carried on without limit, but a curved cap face must really reach the
      // middle of the coedge.
      if (!is_PLANE(cap->geometry()) && point_in_face(coedge_mid_pos(coedge), cap) == point_outside_face) return false;
      QELposition const on_cap = cap->geometry()->equation().find_foot(lost.contact).point;
      // The contact must lie on the cap's surface or behind it. A contact in front, on the side
      // the normal points to, is not kept.
      if (dot(lost.contact - on_cap, sg_get_face_normal(cap, on_cap)) > QELresabs) return false;
    }
  }
  return true;
}

}  // namespace

void ATT_BL_ENT_ENT::process_caps() {
  if (!bl_new_capping.on()) return ATT_BL_ENT::process_caps();
  double const t = ref_param();
  bool const sense = geom_sense() == 1;
  blend_int* on_first = support_chain()->request_int(t);
  blend_int* on_second = support_chain()->next()->request_int(t);
  // Both contacts are passed by reference and moved along. The second walk therefore sets out from
  // the end where the first one stopped and covers the blend to its opposite end.
  compute_caps(this, on_first, on_second, sense);
  compute_caps(this, on_first, on_second, !sense);
  // Without an earmark the first walk may have set out beyond its end.
  if (!earmark()) compute_caps(this, on_first, on_second, sense);

  for (FACE const* face : faces_made_by(this, sheet_body())) {
    for (LOOP const* loop : loops_of(face)) {
      // Each round caps one end, so the loop is searched again from its beginning until it has
      // none left.
      for (int steps = 0; cap_one_free_end(this, loop); ++steps) {
        if (steps > max_cap_steps) bl_sys_error(TVX_CAP_COMPLEX, blended_ent());
      }
    }
    // Runs only after all loops of the face have been capped, since capping can still change its
    // coedges.
    for (COEDGE* coedge : coedges_of(face)) {
      if (has_wrong_convexity(coedge)) bl_sys_error(TVX_CVXTY_VIOLATION, blended_ent());
      if (is_cut_off_where_it_should_rest(this, coedge)) bl_sys_error(TVX_CAP_COMPLEX, blended_ent());
    }
  }
  std::optional<lost_spring> const lost = find_lost_spring(faces_made_by(this, sheet_body()), support_chain());
  // Being out of reach is tested first, so a spring that fails both tests is reported as a
  // convexity violation.
  if (lost && is_out_of_reach(*lost, this)) bl_sys_error(TVX_CVXTY_VIOLATION, blended_ent());
  if (lost && rests_on_face(*lost) && !is_kept_by_caps(*lost, this)) bl_sys_error(TVX_CAP_COMPLEX, blended_ent());
}

// True means that the walk came to an end, false that a contact was missing or the walk returned
// to where it began. The contacts are left at the last step reached, and the next walk depends on
// this.
bool compute_caps(ATT_BL_ENT_ENT* att, blend_int*& on_first, blend_int*& on_second, bool rising) {
  if (!on_first || !on_second) return false;
  blend_int const* const started[2] = {on_first, on_second};
  // Whether a contact begins or ends its coedge depends on the direction of the walk and of its
  // support: rising along a support that is not reversed, it is the start.
  bool const starts[2] = {rising != on_first->support()->reversed, rising != on_second->support()->reversed};
  for (int step = 0; step < max_cap_steps; ++step) {
    bool closed = false;
    for (int const side : {0, 1}) {
      blend_int* const contact = side ? on_second : on_first;
      end_found const found =
          look_at_contact(att, contact, side ? on_first : on_second, rising, starts[side] ? at_start : at_end);
      if (found == end_found::closed_before) return true;
      if (found == end_found::closed_now) closed = true;
    }
    if (closed) return true;

    blend_int* next_first = on_first->next_int(!rising);
    blend_int* next_second = on_second->next_int(!rising);
    if (!next_first || !next_second) return true;
    // Keeps both sides at the same parameter. If the next contacts are at 3 and 5, each support is
    // asked for the other's parameter, and reading again gives the contact at 3 on both sides, so
    // no step is skipped.
    if (next_second != on_second->support()->request_int(next_first->param())) {
      on_second->support()->request_int(next_first->param());
      on_first->support()->request_int(next_second->param());
      next_first = on_first->next_int(!rising);
      next_second = on_second->next_int(!rising);
    }
    on_first = next_first;
    on_second = next_second;
    if (!on_first || !on_second) return true;
    // Contacts are compared by value. Meeting either starting contact again means the blend is a
    // ring that nothing closes.
    if (*on_first == *started[0] || *on_second == *started[1]) return false;
  }
  bl_sys_error(TVX_CAP_COMPLEX, att->blended_ent());
}

bool analyse_cap(ATT_BL_ENT_ENT* att, blend_int* contact, blend_int* other, bool rising, COEDGE* coedge,
                 bool at_start) {
  ATT_CAP_RECORD* record = find_cap_record(coedge);
  // Such a coedge belongs to a cap that is already finished, so its stored flag is the answer and
  // no second cap is made.
  if (coedge->edge()->geometry() && !find_seg_attrib(coedge)) return record && record->flag(end_from_flag(at_start));
  if (!record) record = new ATT_CAP_RECORD(coedge);
  cap_chain chain(att, contact, other, rising, end_from_flag(at_start));
  if (!record->flag(end_from_flag(at_start))) {
    // Set before the cap is made so that a later visit does not make it again; closes_blend then
    // writes the true answer to the first coedge of the chain. If make fails, the flag stays set.
    record->set_flag(end_from_flag(at_start), true);
    if (!chain.make(coedge)) return false;
  }
  return chain.empty() ? coedge_closes_blend(contact, other, rising, coedge, end_from_flag(at_start))
                       : chain.closes_blend();
}

// Returns the coedge that may end the blend at this contact, or null when the spring simply runs
// on there.
COEDGE* blend_int_starts_coedge(ATT_BL_ENT* att, blend_int const* contact, bool at_start) {
  for (FACE const* face : faces_made_by(att, att->sheet_body())) {
    for (COEDGE* coedge : coedges_of(face)) {
      ATT_BL_SEG const* corner = find_seg_attrib(at_start ? coedge->start() : coedge->end(), contact->support());
      if (!corner || *corner->start() != *contact) continue;  // On a ring, the seam has two.
      ATT_BL_SEG const* segment = find_seg_attrib(coedge);
      if (segment && is_plain_spring(segment)) {
        // On a ring, a first cap leaves the spring on its far side in the same face.
        if (spring_goes_on(coedge, end_from_flag(at_start))) return nullptr;
        continue;
      }
      if (segment && segment->cross() && !segment->cap()) {
        FACE const* beyond = coedge->partner() ? coedge->partner()->face() : nullptr;
        bool const same_surface = beyond && beyond->geometry() == face->geometry();
        // A section with the same surface on both sides only divides the sheet and does not end
        // it.
        if (segment->lose_flag || same_surface) continue;
        return coedge;
      }
      // What remains counts only if it is open, marked as a cap, or carries a record from an
      // earlier walk.
      if (!coedge->edge()->geometry() || (segment && segment->cap()) || find_cap_record(coedge)) return coedge;
    }
  }
  return nullptr;
}

namespace {

// Whether an edge of the face holds both ends of the spring.
bool ends_on_one_open_edge(FACE const* face, curve const& spring) {
  QELinterval const range = spring.param_range();
  QELposition const ends[2] = {spring.eval_position(range.start_pt()), spring.eval_position(range.end_pt())};
  auto const holds = [](EDGE const* edge, QELposition const& end) {
    return is_on_edge(end, edge, true) &&
           (!edges_stop_a_spring_only_where_it_rolls_on() || find_rollon_inst_attrib(edge, end));
  };
  for (COEDGE const* coedge : coedges_of(face)) {
    EDGE const* edge = coedge->edge();
    bool const first = holds(edge, ends[0]), second = holds(edge, ends[1]);
    // The first edge that holds either end decides. If it holds only one of them, the answer is
    // false without looking at later edges.
    if (first || second) return first && second && !edge->closed() && !edge->periodic();
  }
  return false;
}

bool stays_inside(FACE const* face, curve const& spring) {
  for (EDGE const* edge : edges_of(face)) {
    // An edge without geometry has no curve to intersect, so it cannot stop the spring.
    if (!edge->geometry()) continue;
    std::unique_ptr<curve> const boundary = edge->geometry()->equation().subset(edge->curve_range());
    if (int_cur_cur(spring, *boundary)) return false;
  }
  return true;
}

}  // namespace

bool ends_of_spring_on_supportFACE_open_edge(ATT_BL_ENT_ENT* att, FACE* first, FACE* second) {
  support_entity const* supports[2] = {att->support_chain(), att->support_chain()->next()};
  FACE* const faces[2] = {first, second};
  bool on_edge[2];
  for (int const side : {0, 1}) {
    curve const* spring = supports[side]->point_curve->cur();
    // Only springs given as intersection curves are considered; one of any other kind on either
    // support makes the answer false.
    if (!is_intcurve(spring)) return false;
    on_edge[side] = ends_on_one_open_edge(faces[side], *spring);
  }
  // Exactly one spring must have both ends on an open edge. The other must then run without
  // meeting any edge of its own face.
  if (on_edge[0] == on_edge[1]) return false;
  int const other = on_edge[0] ? 1 : 0;
  return stays_inside(faces[other], *supports[other]->point_curve->cur());
}

}  // namespace qel
