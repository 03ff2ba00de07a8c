/*
 * Closes open coedges at the ends of a blend's sheet with faces of the body, and finds the face on
 * which a blend goes on. The newer way gathers a chain of open coedges, measures a region round
 * it, records the contacts already known and then searches for a cap from the body's coedge beyond
 * one corner; it mostly answers false where it finds none. The older way describes one open coedge
 * by a section with an intercept at each corner, has it capped, and then moves the contacts to the
 * new corners; its failures are raised as errors.
 */
#include "blnd/blend_stage1_proto_entent/cap_processing.hpp"

#include <algorithm>
#include <array>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto_entent/entity_sheet_records.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_surface_extension.hpp"
#include "blnd/blend_stage1_protoend_capping/entity_capping_box.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/older_open_end.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_stage2/sheet_face_intersections.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

ATTRIB_BLEND* blend_of(COEDGE const* coedge) {
  ATTRIB_EXPBLEND const* made = find_expblend_attrib(coedge->face());
  return made ? made->imp_blend() : nullptr;
}

bool from_closed_sequence(ATT_BL_ENT const* att) {
  bl_parent_seq_info const* parent = att->parent_seq();
  // A sequence without a last member is a closed one.
  return parent && parent->seq_edge && !parent->seq_edge->seq->last;
}

// The run of open coedges to be capped together.
struct open_chain {
  ENTITY_LIST coedges;
  // Both ends are null when the open coedge is capped alone, which is how the caller tells the two
  // cases apart.
  COEDGE* first = nullptr;
  COEDGE* last = nullptr;
};

// False when no cap can start from either end.
bool find_chain(ATT_BL_ENT const* att, COEDGE* open, open_chain& chain) {
  if (open_ends_must_have_a_way_to_be_capped()) {
    bool const before = capping_possible(open, false, chain.coedges, chain.last);
    bool const after = capping_possible(open, true, chain.coedges, chain.first);
    // A blend of a closed sequence needs a way to a cap in both directions, any other in just one.
    // Both walks are made before this test, since each is handed the list to fill; where one has
    // failed, `open` itself serves as that end.
    if (from_closed_sequence(att) ? !before || !after : !before && !after) return false;
    if (!before) chain.last = open;
    if (!after) chain.first = open;
  }
  if (chain.first == chain.last) {
    chain.coedges = {open};
    chain.first = chain.last = nullptr;
  }
  return true;
}

void record_known_meetings(ENTITY_LIST const& coedges, BODY* sheet, BODY* blank) {
  init_attrib_efint_list();
  for (COEDGE const* coedge : coedges.array<COEDGE>()) {
    ATTRIB_BLEND* const blend = blend_of(coedge);
    if (auto* const entity_blend = entity_cast<ATT_BL_ENT>(blend)) {
      // No blank is needed here, because for capping only the records of the face's boundary are
      // wanted.
      bl_attach_face_ints(entity_blend, coedge->face(), nullptr, true);
    } else if (is_a<ATTRIB_FFBLEND>(blend)) {
      bool const tangent =
          blend->continuity(left_side) == slope_continuous || blend->continuity(right_side) == slope_continuous;
      attach_efints_do_shf(sheet, blank, coedge->face(), blend, tangent, true);
    }
  }
}

// Its edges are sampled, since a box along the axes would let the body's attitude decide.
cap_region with_face(cap_region region, FACE const* face) {
  constexpr int steps = 8;
  for (COEDGE const* coedge : coedges_of(face)) {
    // Nine points on each coedge, from 0/8 to 8/8, so that both of its ends are included.
    for (int i = 0; i <= steps; ++i)
      region.add(coedge_param_pos(coedge, coedge->param_range().interpolate(static_cast<double>(i) / steps)));
  }
  return region;
}

// With the side caps that continue these beside a closed edge. Where the blend's surface begins, there are two in line.
ENTITY_LIST with_rest_of_side_caps(ENTITY_LIST coedges, ATT_BL_ENT const* att) {
  bl_parent_seq_info const* const parent = att->parent_seq();
  if (!parent || !parent->seq_edge || !parent->seq_edge->seq->is_closed_edge()) return coedges;
  auto const spring_of = [](COEDGE const* coedge) -> support_entity const* {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    return segment && segment->spring() && segment->cap() ? segment->support() : nullptr;
  };
  // The count is read afresh on each round, so a neighbour just added is examined in its turn and
  // a whole line of side caps is followed. This ends only because the list takes an entity once.
  // The first test keeps two coedges without a capped spring from matching as null and null.
  for (int i = 0; i < coedges.count(); ++i) {
    auto const* const coedge = static_cast<COEDGE const*>(coedges[i]);
    for (COEDGE* const neighbour : {coedge->previous(), coedge->next()})
      if (spring_of(coedge) && spring_of(neighbour) == spring_of(coedge)) coedges.add(neighbour);
  }
  return coedges;
}

COEDGE* partner_of(COEDGE const* coedge) { return coedge ? coedge->partner() : nullptr; }

}  // namespace

// `at_start` selects the corner from which the search sets out; the other corner only helps to aim
// it. False means that no cap was made.
bool tvx_new_process_cap(ATT_BL_ENT* att, COEDGE* open, bool at_start, ENTITY_LIST& caps, bool& made_elsewhere) {
  made_elsewhere = false;
  open_chain chain;
  if (!find_chain(att, open, chain)) return false;

  COEDGE* from = open;
  ATTRIB_BLEND const* blends[2] = {att, att};  // By the side of the contact, start last.
  if (chain.first) {
    // A chain may pass over faces of several blends, so each corner's segment is looked up with
    // the blend at its own end of the chain.
    blends[false] = blend_of(chain.last);
    blends[true] = blend_of(chain.first);
    from = at_start ? chain.first : chain.last;
    ATT_BL_SEG const* segment = find_seg_attrib(from);
    // No cap is begun from a chain whose contact at this end is marked.
    if (segment && segment->contact(end_from_flag(at_start)) && segment->contact(end_from_flag(at_start))->marked())
      return false;
  }

  ATT_BL_SEG const* const corners[2] = {find_seg_attrib(from->end(), blends[false]),
                                        find_seg_attrib(from->start(), blends[true])};
  // Without a segment at either corner there is nothing to go by, which is an error. If only the
  // corner to start from lacks one, the answer is merely false.
  if (!corners[false] && !corners[true]) tvx_sys_error(TVX_CAP_COMPLEX);
  if (!corners[at_start]) return false;
  bool const convex = corners[at_start]->convexity() == bl_convex;
  COEDGE* beyond[2] = {};
  for (bool const side : {false, true}) {
    // The near corner must have a true capping coedge, as the search sets out from it. Only the
    // far one may fall back on a shadow coedge. The partner is then taken, since the cap comes
    // from the face on its other side.
    beyond[side] = corners[side] ? corners[side]->start()->capping_coed(side ? leaving_side : entering_side) : nullptr;
    if (side == at_start && !beyond[side]) return false;
    if (!beyond[side] && corners[side]) beyond[side] = corners[side]->start()->shadow_capping_coed();
    beyond[side] = partner_of(beyond[side]);
  }
  if (!beyond[at_start] || !beyond[at_start]->face()) return false;

  cap_region region;
  // The extra side caps only widen the region: the chain itself keeps its own coedges.
  compute_capping_box(with_rest_of_side_caps(chain.coedges, att), convex, region);
  BODY* const blank = get_owning_body(beyond[at_start]);
  cap_open_faces open_faces(from, att->parent_seq() != nullptr);
  // This has to come before the search, which is to find these meetings already recorded.
  record_known_meetings(chain.coedges, open_faces.body(), blank);

  FACE* const target = beyond[!at_start] ? beyond[!at_start]->face() : nullptr;
  tvx_cap_scorer scorer(from, from->face());
  cap_scorer any;
  cap_scorer* const judge = caps_between_entities_are_scored() ? &scorer : &any;
  auto const cap_within = [&](cap_region const& reach) {
    cap_info_ptr const info = make_handle<cap_info>(blank, &open_faces, nullptr, at_start, convex, reach, target);
    return cap_open_coedge(from, beyond[at_start], nullptr, info.get(), judge, caps);
  };
  // The region is measured by the blend's width, and a slot may be deeper than that. On a small ring, a smaller one may
  // keep the search from setting out the long way round.
  if (!cap_within(region) && !cap_within(region.close_fit()) &&
      !cap_within(with_face(region.close_fit(), beyond[at_start]->face())))
    return false;
  made_elsewhere = open_ends_must_have_a_way_to_be_capped() && from != open;
  return true;
}

namespace {

// One end of an open coedge, for the older way.
struct open_corner {
  ATT_BL_SEG* segment;
  blend_int* contact;
  COEDGE* beyond = nullptr;  // The coedge of the body at which the spring leaves its support.
  double t = 0.0;

  // The segment at a vertex starts there, hence its start contact for both corners. The call also
  // fills in `t`, the place on `beyond`.
  open_corner(ATT_BL_SEG* at, contact_side side) : segment(at), contact(at->start()) {
    beyond = contact->capping_coed(side, t);
  }
  intercept incpt() const { return intercept(beyond, contact->point(), t, null_unitvec, false); }
};

// Makes the contacts agree with where the cap has put the corner.
void move_contact(open_corner const& corner, VERTEX* vertex, ATT_BL_SEG* neighbour, blend_end end) {
  if (same_point(vertex->position(), corner.contact->point())) return;
  support_entity* const support = corner.contact->support();
  // A support without a curve is a point, along which no contact can move.
  if (!support->point_curve->cur()) return;
  blend_int* const moved = support->request_int(support->point_curve->cur()->param(vertex->position()));
  // The piece before the open coedge ends at its start, so there it is the neighbour's end that
  // moves; after it, the neighbour's start.
  if (neighbour) end == at_start ? neighbour->set_end(moved) : neighbour->set_start(moved);
  if (ATT_BL_SEG* own = find_seg_attrib(vertex, support)) own->set_start(moved);
}

void extend_to_reach(COEDGE const* beyond, QELposition const& near, QELbox const& box) {
  if (!beyond->partner() || !beyond->partner()->face()) return;
  surface& shape = beyond->partner()->face()->geometry()->equation_for_update();
  // This changes the surface of the body's own face, not a copy.
  if (shape.parametric()) cap_extend_surface(shape, near, box);
}

// The older capping asks a spring only for the surface that cuts its support.
point_cur spring_stub(blend_int const* contact) {
  return point_cur(NULL_REF, QELinterval(), opt_ref<surface const>::from_pointer(contact->support()->aux_sf()));
}

}  // namespace

void tvx_process_cap(ATT_BL_ENT* att, COEDGE* open, COEDGE*& first, COEDGE*& last) {
  first = last = open;
  ATT_BL_SEG* const start_segment = find_seg_attrib(open->start(), att);
  ATT_BL_SEG* const end_segment = find_seg_attrib(open->end(), att);
  if (!start_segment || !end_segment || start_segment->convexity() != end_segment->convexity())
    tvx_sys_error(TVX_CAP_COMPLEX);
  open_corner const start(start_segment, leaving_side), end(end_segment, entering_side);
  // Contacts on two supports call for an end cap across the blend, contacts on one support for a
  // side cap along it. A side cap has no centre or spine, and without both coedges beyond it is
  // refused at once.
  bool const across = start.contact->support() != end.contact->support();
  if (!start.beyond || !end.beyond) {
    if (!across) tvx_sys_error(TVX_SIDECAP_COMPLEX);
    tvx_sys_error(start.beyond || end.beyond ? TVX_EXT_FAIL : TVX_INSUFF_GEOM);
  }

  QELposition centre;
  QELunit_vector along;
  if (across) att->geometry()->eval_xcrv_info(start.contact, NULL_REF, centre, along);
  QELbox const reach = att->geometry()->sf().bound();
  extend_to_reach(start.beyond, start.contact->point(), reach);
  extend_to_reach(end.beyond, end.contact->point(), reach);

  // Left and right depend on how the support at the start runs. The order of the intercepts, the
  // end of the segment that gets the section and the flag for process_open_end() all follow from
  // this and must be changed together.
  bool const swapped = across && !start.contact->support()->reversed;
  open_corner const& left = swapped ? end : start;
  open_corner const& right = swapped ? start : end;
  auto section =
      std::make_unique<segend>(0.0, centre, centre, along, left.incpt(), right.incpt(), nullptr, nullptr, nullptr);
  point_cur const spine = across ? point_cur(straight(centre, along)) : point_cur();
  ffblend_geom_ptr const geom =
      make_handle<ffblend_geom>(spring_stub(left.contact), spring_stub(right.contact), spine, nullptr);
  ffsegment segment(nullptr, nullptr, nullptr, nullptr, geom, nullptr, nullptr);
  segment.section(swapped ? at_end : at_start) = std::move(section);

  // The neighbours are noted now because `open` may be replaced by several coedges. If there are
  // three, the first follows `before` and the third precedes `after`.
  COEDGE* const before = open->previous();
  COEDGE* const after = open->next();
  bl_ed_convexity const convexity = start_segment->convexity() == bl_convex ? bl_ed_convex : bl_ed_concave;
  process_open_end(open, nullptr, &segment, !swapped, convexity);
  first = before->next();
  last = after->previous();
  int const failure = across ? TVX_ENDCAP_FAIL : TVX_SIDECAP_FAIL;
  if (!first || !last || !first->edge()->geometry() || !last->edge()->geometry()) tvx_sys_error(failure);
  // A side cap must begin and end exactly at the two contacts. An end cap may shift the corners,
  // and the contacts follow it below.
  if (!across) {
    if (!same_point(first->start()->position(), start.contact->point()) ||
        !same_point(last->end()->position(), end.contact->point())) {
      tvx_sys_error(TVX_SIDECAP_FAIL);
    }
    return;
  }
  move_contact(start, first->start(), find_seg_attrib(before), at_start);
  move_contact(end, last->end(), find_seg_attrib(after), at_end);
}

FACE* tvx_find_next_interior_support_at_end(blend_int* contact, contact_side side, bl_ent_list const* option) {
  if (option && is_FACE(option->entity)) return static_cast<FACE*>(option->entity);
  if (auto const* edge = option ? entity_cast<EDGE>(option->entity) : nullptr) {
    double const t = option->par.t();
    // On an edge from 0 to 10 a parameter of 10 is at a vertex, where the face beyond the capping
    // coedge is next. At 4 the option decides nothing, and the contact's support is asked instead.
    if (std::fabs(t - edge->start_param()) < QELresabs || std::fabs(t - edge->end_param()) < QELresabs) {
      COEDGE const* beyond = contact->capping_coed(side);
      if (beyond && beyond->partner() && beyond->edge() != edge) return beyond->partner()->face();
    }
  }
  if (is_FACE(contact->support()->entity)) return static_cast<FACE*>(contact->support()->entity);
  // A support that is not a face leads on through the coedge of its sequence or, failing that, its
  // capping coedge. With neither, the answer is null.
  COEDGE const* coedge = contact->sequence_coed(side);
  if (!coedge) coedge = contact->capping_coed(side);
  return coedge ? coedge->face() : nullptr;
}

namespace {

// Whether the ball of the blend's chain is to rest on the edge.
bool is_far_edge_of_chain(EDGE const* edge, ATTRIB_BLEND* blend) {
  auto* const entity_blend = entity_cast<ATT_BL_ENT>(blend);
  bl_parent_seq_info const* const parent = entity_blend ? entity_blend->parent_seq() : nullptr;
  return parent && parent->seq_edge && std::ranges::count(parent->seq_edge->seq->far_edges, edge) > 0;
}

}  // namespace

// On success the edge is exchanged for the face beyond it, with the contact's parameters there. On
// failure both arguments stay as they were.
bool tvx_roll_across_smooth_edge(blend_int const* contact, ENTITY*& entity, bl_par_info& where) {
  auto* const edge = entity_cast<EDGE>(entity);
  ENTITY const* support = contact->support()->entity;
  if (!edge || !is_FACE(support) || find_rollon_inst_attrib(edge, contact->point())) return false;
  if (is_far_edge_of_chain(edge, contact->support()->blend)) return false;
  double t = edge->geometry()->equation().foot_param(contact->point());
  // A reversed edge runs against its curve, so 3 on the curve is -3 on the edge.
  if (edge->sense() == REVERSED) t = -t;
  COEDGE const* beyond = edge->coedge();
  // The edge's first coedge may belong to the support itself, and then the other side is wanted.
  // An edge with no face there cannot be crossed.
  if (beyond && beyond->face() == support) beyond = beyond->partner();
  if (!beyond || !beyond->face() || !beyond->face()->geometry() || !bl_edge_param_smooth(edge, t)) return false;
  where = bl_par_info::on_face(beyond->face()->geometry()->equation().find_foot(contact->point()).uv);
  entity = beyond->face();
  return true;
}

}  // namespace qel
