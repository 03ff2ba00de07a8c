// The sheet face of a concurrent blend, once its march is over.
#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_options.hpp"
#include "blnd/blend_attrib_concurrent/edge_hits.hpp"
#include "blnd/blend_attrib_concurrent/face_assembly.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/mitre_partners.hpp"
#include "blnd/blend_stage1_imprint/face_contact.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/end_cap_tidying.hpp"
#include "blnd/blend_stage1_proto/mate_hunting.hpp"
#include "blnd/blend_stage1_proto/proto_cross_curves.hpp"
#include "blnd/blend_stage1_proto/proto_face.hpp"
#include "blnd/blend_stage1_proto/sheet_information.hpp"
#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_proto_entent/entity_sheet_records.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "blnd/blend_stage1_protoend_capping/corner_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/sheet_edge_capping.hpp"
#include "blnd/blend_stage1_protoend_mitring/capped_sheet_intersection.hpp"
#include "blnd/blend_stage1_protoend_mitring/sheet_end_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/entity_drawing.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// The section where the next attribute of the chain takes over.
void close_chain_ends(march_record const& march, FACE* face, surface const& shape, bl_point_curve const& spine,
                      bool chamfer) {
  blend_slice const* ends[] = {march.first_slice, march.first_slice};
  while (ends[1]->next) ends[1] = ends[1]->next;
  for (int const end : {0, 1}) {
    if (march.end_kind[end] != end_continued) continue;
    QELposition const corners[] = {ends[end]->get_spring_pos(0), ends[end]->get_spring_pos(1)};
    for (COEDGE* coedge : coedges_of(face)) {
      if (coedge->edge()->geometry() || !same_point(coedge->start_pos(), corners[end]) ||
          !same_point(coedge->end_pos(), corners[1 - end]))
        continue;
      make_cross_curve(coedge, nullptr, shape, &spine, chamfer ? bl_type_chamfer : bl_type_round);
    }
  }
}

// Whether one side has ended where the next attribute of the chain takes over.
bool goes_on_half(march_record const& march) {
  blend_slice const* ends[] = {march.first_slice, march.first_slice};
  while (ends[1] && ends[1]->next) ends[1] = ends[1]->next;
  return std::ranges::any_of(std::array{0, 1}, [&](int end) {
    return march.end_kind[end] == end_continued && ends[end] &&
           (ends[end]->containment[0] == point_outside_face || ends[end]->containment[1] == point_outside_face);
  });
}

// Where the ball has turned right round, the contact that stood still is an inner point of the face.
void remove_standing_contact(FACE* face) {
  for (COEDGE* coedge : coedges_of(face)) {
    if (coedge->next() != coedge || coedge->edge()->geometry()) continue;
    COEDGE* const partner = coedge->partner();
    VERTEX* const vertex = coedge->start();
    EDGE* const edge = coedge->edge();
    FACE* const behind = partner->face();
    for (COEDGE* each : {coedge, partner}) {
      remove_loop(each->loop());
      each->lose();
    }
    remove_face(behind);
    edge->lose();
    vertex->lose();
  }
}

// Which end of the blend a cross coedge closes; -1 for one along a spring.
int end_of(ATTRIB_CONC_BLEND const& blend, COEDGE const* coedge) {
  auto const side_at = [&](QELposition const& point) {
    for (int const side : {0, 1}) {
      for (blend_int const* contact : blend.support(side)->contacts()) {
        if (same_point(contact->point(), point)) return side;
      }
    }
    return -1;
  };
  int const from = side_at(coedge->start_pos());
  int const to = side_at(coedge->end_pos());
  return from < 0 || to < 0 || from == to ? -1 : from;
}

// Pairs off the cross edges that the face shares with those already in the sheet. A mitre joins the faces itself.
void find_adjacent_faces(ATTRIB_CONC_BLEND const& blend, FACE* face, BODY const* sheet) {
  auto const free_segment = [](COEDGE const* coedge) {
    ATT_BL_SEG* const segment = find_seg_attrib(coedge);
    return segment && !segment->mate && !find_spring_attrib(coedge->edge()) ? segment : nullptr;
  };
  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG* const own = free_segment(coedge);
    int const end = own ? end_of(blend, coedge) : -1;
    if (!own || (end >= 0 && blend.march()->end_kind[end] == end_mitred)) continue;
    for (COEDGE* other : coedges_of(sheet)) {
      ATT_BL_SEG* const others = free_segment(other);
      if (!others || !same_point(other->start_pos(), coedge->end_pos()) ||
          !same_point(other->end_pos(), coedge->start_pos()))
        continue;
      own->mate = other;
      others->mate = coedge;
      break;
    }
  }
}

// The patch of a concurrent vertex blend will end the blend there, where its springs leave over edges of the vertex.
bool at_vertex_blend(ATTRIB_CONC_BLEND const& blend, COEDGE const* coedge) {
  auto const* const edge = entity_cast<EDGE>(blend.owner());
  int const end = end_of(blend, coedge);
  if (!edge || end < 0) return false;
  auto const leaves_at = [&](VERTEX const* vertex) {
    if (!is_made_too(find<ATTRIB_CONC_BLEND>(vertex))) return false;
    std::vector<EDGE*> const around = edges_around(vertex);
    return std::ranges::any_of(std::array{coedge->start_pos(), coedge->end_pos()}, [&](QELposition const& corner) {
      return std::ranges::any_of(around,
                                 [&](EDGE const* other) { return other != edge && point_on_edge(other, corner); });
    });
  };
  // Another edge may run from the one vertex to the other.
  if (VERTEX const* const ahead = vertex_ahead(blend, end)) return leaves_at(ahead);
  return leaves_at(edge->start()) || leaves_at(edge->end());
}

// The last contact at that end of a spring at which it is not wholly outside.
blend_int* spring_end_contact(ATTRIB_CONC_BLEND const& blend, int side, int end) {
  std::vector<blend_int*> contacts = blend.support(side)->contacts();
  if (end == 1) std::ranges::reverse(contacts);
  auto const found = std::ranges::find_if(contacts, [](blend_int const* contact) {
    return contact->global_before() != bl_cont_out || contact->global_after() != bl_cont_out;
  });
  return found == contacts.end() ? nullptr : *found;
}

void fill_intercept(intercept& at, blend_int* contact, blend_end coedge_end) {
  auto* const on_face = as_face_contact(contact);
  if (!on_face) {
    contact->make_intercept(at, opposite(coedge_end), {.use_partner = true});
    return;
  }
  bool const on_edge = on_face->ffi().entering != nullptr;
  at.si_rel = on_edge ? si_on_edge : si_in_face;
  at.si_ent = on_edge ? static_cast<ENTITY*>(on_face->ffi().entering->partner()) : contact->support()->entity;
  at.edge_par = on_edge ? on_face->ffi().entering_param : 0.0;
}

void fill_section(segend& section, ATTRIB_CONC_BLEND const& blend, int end, COEDGE* coedge) {
  section.cross_sh_coed = coedge->partner();
  section.blend_edge = static_cast<EDGE*>(blend.owner());
  section.blend_vertex = blend.march()->end_vertex[end];
  std::optional<bool> const reversed = edge_orientation_wrt_blend(blend);
  if (!reversed) sys_error(BL_INTERNAL_ERR);
  for (int const side : {0, 1}) {
    intercept& at = section.side_intercept((side == 0) != *reversed ? left_side : right_side);
    if (blend_int* const contact = spring_end_contact(blend, side, end))
      fill_intercept(at, contact, side == end ? at_end : at_start);
    at.sheet_coed = side == 0 ? section.cross_sh_coed : section.cross_sh_coed->next();
  }
}

void attach_corner_records(ATTRIB_CONC_BLEND& blend, VERTEX* corner, ATT_BL_SEG const* segment,
                           ATT_BL_SEG const* next) {
  auto* const edge = entity_cast<EDGE>(blend.owner());
  bool const pointy = edge && next && segment->spring() && next->spring() && segment->support() != next->support();
  if (!pointy) {
    if (find_seg_attrib(corner, &blend)) attach_vertex_atts(corner, &blend, nullptr);
    return;
  }
  // The left spring is taken to arrive at the start of the edge.
  bool const reversed = edge_orientation_wrt_blend(blend).value_or(false);
  attach_pointy_atts(corner, reversed ? next : segment, reversed ? segment : next, edge);
}

// Where a spring stops, and which face beyond the coedge is to close the blend there.
struct spring_stop {
  COEDGE* coedge = nullptr;
  bool beside_it = false;  // on its continuation

  spring_stop(COEDGE const* neighbour, blend_end end) {
    ATT_BL_SEG const* const segment = find_seg_attrib(neighbour);
    blend_int const* const contact = segment ? segment->contact(end) : nullptr;
    if (!contact) return;
    coedge = contact->capping_coed(edge_side_of_spring(end));
    if (coedge) return;
    coedge = contact->shadow_capping_coed();
    beside_it = coedge && !point_on_edge(coedge->edge(), contact->point());
  }
  COEDGE* beyond() const { return coedge ? coedge->partner() : nullptr; }
};

// The end of an open coedge at which its blend goes less far. The search for caps sets out there, since the faces
// beyond the other end may lie behind the blend here.
blend_end nearer_end(COEDGE const* open) {
  ATT_BL_SEG const* const arriving = find_seg_attrib(open->previous());
  ATT_BL_SEG const* const leaving = find_seg_attrib(open->next());
  if (!arriving || !leaving) sys_error(BL_INTERNAL_ERR);
  double const onwards = leaving->end()->param() - leaving->start()->param();
  double const ahead = leaving->start()->param() - arriving->end()->param();
  return onwards * ahead > 0.0 ? at_end : at_start;
}

// Marks the edges that caps have left across the ends, which is how the intersection of two capped sheets knows them.
void mark_cross_edges(FACE const* face, ENTITY_LIST& marks) {
  for (EDGE* edge : edges_of(face)) {
    if (!edge->geometry() || find_spring_attrib(edge) || find_xedge_attrib(edge)) continue;
    marks.add(new ATTRIB_XEDGE(edge, nullptr));
  }
}

// Each section with the corner of the body that it rounds off, and half as much again.
cap_region capping_region(march_record const& march) {
  cap_region region;
  for (blend_slice* slice = march.first_slice; slice; slice = slice->next) {
    QELposition const springs[] = {slice->get_spring_pos(0), slice->get_spring_pos(1)};
    if (slice->eval_derivs(1)) region.turn_to(normalise(slice->get_spine_dir()), normalise(springs[1] - springs[0]));
    QELvector const arm = springs[0] - slice->spine_pos;
    QELvector const middle = arm + (springs[1] - slice->spine_pos);
    for (QELposition const& point : springs) region.add(point);
    if (middle.len() > 2.0 * QELresabs) region.add(slice->spine_pos + 3.0 * arm.len_sq() / middle.len_sq() * middle);
  }
  return region;
}

}  // namespace

bool ATTRIB_CONC_BLEND::set_mate_for_last_face(FACE* face, BODY const* sheet) {
  if (!face) return false;
  ATT_BL_SEG* free = nullptr;
  bool any_mated = false;
  for (COEDGE const* coedge : coedges_of(face)) {
    ATT_BL_SEG* const segment = find_seg_attrib(coedge);
    any_mated = any_mated || (segment && segment->mate);
    if (!free && segment && !segment->mate && !find_spring_attrib(coedge->edge())) free = segment;
  }
  if (!free && !any_mated) sys_error(BL_INTERNAL_ERR);
  if (!free || !sheet) return false;
  auto const* const own = static_cast<COEDGE const*>(free->owner());
  for (COEDGE* other : coedges_of(sheet)) {
    if (!other->face()->geometry() || !same_point(other->start_pos(), own->end_pos()) ||
        !same_point(other->end_pos(), own->start_pos()))
      continue;
    free->mate = other;
    return true;
  }
  return false;
}

// Where a spring runs outside its face between two crossings, the blend is cut off by the faces beyond.
bool awaits_side_cap(COEDGE const* coedge) {
  ATTRIB_INTERCEPT const* const expected = coedge->edge()->geometry() ? find_intercept_att(coedge->edge()) : nullptr;
  return expected && !expected->start_attempted() && !expected->end_attempted() && !expected->endcap_expected();
}

bool cap_coedge(COEDGE* open, bool convex, cap_region region) {
  start_and_end<spring_stop> const stops{spring_stop(open->previous(), at_end), spring_stop(open->next(), at_start)};
  if (!stops.start.coedge && !stops.end.coedge) return false;
  constexpr double margin = 0.01;
  constexpr double least_margin = 5.0;  // in units of QELresabs, for very slight blends
  region.add(open->start_pos());
  region.add(open->end_pos());
  region = region.close_fit();
  region.widen(margin, least_margin * QELresabs);
  show_at_break(concurrent_capping_box_break, [&](RenderingObject* drawing) {
    show_entity(open, RED, drawing);
    show_box(region.box(), YELLOW, drawing);
  });

  cap_open_faces open_faces(open, false);
  blend_end const nearer = nearer_end(open);
  for (blend_end const end : {nearer, opposite(nearer)}) {
    COEDGE* const from = stops[end].beyond();
    if (!from || !from->face()) continue;
    COEDGE const* const other = stops[end].beside_it ? from : stops[opposite(end)].beyond();
    BODY* const blank = from->face()->shell()->lump()->body();
    cap_info_ptr const info(
        new cap_info(blank, &open_faces, nullptr, end == at_start, convex, region, other ? other->face() : nullptr));
    cap_scorer any_cap;
    ENTITY_LIST bounding;
    bool made = false;
    FACE* const start_face = stops[end].beside_it ? from->face() : nullptr;
    FACE* const support = stops[end].beside_it ? stops[end].coedge->face() : nullptr;
    // Half a cap must not stay in the way of the next attempt.
    outcome const tried = bulletin_block([&] {
      made = cap_open_coedge(open, from, nullptr, info.get(), &any_cap, bounding, NULL_REF, start_face, support);
    });
    if (tried.ok() && made) return true;
  }
  return false;
}

namespace {

// With room for the faces beyond a mitre, before which the march has stopped, to cut off all of the section.
cap_region mitred_region(march_record const& march, int end) {
  cap_region region = capping_region(march);
  blend_slice* slice = march.first_slice;
  while (end == 1 && slice->next) slice = slice->next;
  if (!slice->eval_derivs(1)) return region;
  QELposition const springs[] = {slice->get_spring_pos(0), slice->get_spring_pos(1)};
  constexpr double widths_ahead = 2.0;
  double const reach = (end == 1 ? widths_ahead : -widths_ahead) * distance(springs[0], springs[1]);
  for (QELposition const& point : springs) region.add(point + reach * normalise(slice->get_spine_dir()));
  return region;
}

// A blend that meets another, and the open coedge that it has there.
struct mitred_end {
  ATTRIB_CONC_BLEND const& blend;
  int end;
  COEDGE* open;

  bool cap() const { return cap_coedge(open, blend.convex(), mitred_region(*blend.march(), end)); }
};

// Caps each blend by the faces beyond it, and then cuts the two sheets off where they cross.
bool cap_and_intersect(mitred_end const& own, mitred_end const& other, bool starts_here, ENTITY_LIST& del_list) {
  if (!own.cap() || !other.cap()) return false;
  FACE* const own_face = own.blend.sheet_face(0);
  FACE* const other_face = other.blend.sheet_face(0);
  // The caps may have cut off all of a blend.
  for (FACE const* face : {own_face, other_face}) {
    if (!face || face->is_lost() || !face->loop()) return false;
  }
  ENTITY_LIST marks;
  for (FACE const* face : {own_face, other_face}) mark_cross_edges(face, marks);
  if (!handle_mitre_intersection(other_face, own_face, starts_here, del_list)) return false;
  for (ENTITY* mark : marks) {
    auto const* const edge = mark->is_lost() ? nullptr : static_cast<EDGE const*>(mark->owner());
    if (edge && !(edge->coedge(own_face) && edge->coedge(other_face))) mark->lose();
  }
  return true;
}

// The support's image of the spring runs with the blend.
void mark_spring(EDGE* spring, support_entity const& support, bl_continuity continuity) {
  std::unique_ptr<pcurve> const image = support.pp_pcur ? support.pp_pcur->pcur() : nullptr;
  if (image && support.reversed) image->negate();
  new ATTRIB_SPRING(continuity, spring, support.lateral_face(), nullptr, image.get());
}

}  // namespace

void ATTRIB_CONC_BLEND::miter_coedge(int end, COEDGE* coedge, ENTITY_LIST& del_list) {
  ATTRIB_CONC_BLEND* const partner = march_->mitre_blend[end];
  if (partner->n_sheet_faces() == 0) return;
  // A chain may have taken the edge over from the blend that the partner looks for, and the two may meet at both ends.
  auto const looks_for_this = [&](int its_end) {
    march_record const& others = *partner->march();
    ATTRIB_CONC_BLEND const* const sought = others.mitre_blend[its_end];
    return sought && sought->owner() == owner() && others.end_vertex[its_end] == march_->end_vertex[end];
  };
  int const partner_end = looks_for_this(0) ? 0 : 1;
  if (!looks_for_this(partner_end)) sys_error(BL_INTERNAL_ERR);
  COEDGE* across = nullptr;
  for (COEDGE* candidate : coedges_of(partner->sheet_face(0))) {
    if (!candidate->edge()->geometry() && end_of(*partner, candidate) == partner_end) across = candidate;
  }
  if (!across) sys_error(BL_INTERNAL_ERR);
  ENTITY_LIST const marked_before = del_list;
  outcome const joined_at_vertex = bulletin_block([&] {
    segend own, others;
    fill_section(own, *this, end, coedge);
    fill_section(others, *partner, partner_end, across);
    bool joined = false;
    if (!new_mitre_sheet_end(&own, &others, joined, del_list)) sys_error(BL_INTERNAL_ERR);
    if (!joined) join_sheet_faces(&own, &others, del_list);
  });
  if (joined_at_vertex.ok()) return;

  // The corner has faces between the blends that neither of them borders.
  del_list = marked_before;
  bool const starts_here = static_cast<EDGE*>(owner())->start() == march_->end_vertex[end];
  if (!cap_and_intersect({*this, end, coedge}, {*partner, partner_end, across}, starts_here, del_list))
    check_outcome(joined_at_vertex);
}

FACE* ATTRIB_CONC_BLEND::assemble_the_face(ENTITY_LIST& del_list, BODY* sheet) {
  march_record& march = *march_;
  marched_surface made = assemble_surface(march);
  if (vertex_blend_at_end()) set_cached_geom(ffblend_geom_of(march, made).get());
  std::unique_ptr<surface> const shape = std::move(made.shape);
  bl_point_curve const spine =
      made.spine ? bl_point_curve(nullptr, std::move(made.spine), shape.get(), QELresabs)
                 : bl_point_curve(march.first_slice->spine_pos, march.support(0)->point_curve->param_range(),
                                  march.closed_loop, QELresabs);
  FACE* const face = make_proto_blend_face(march.supports.get(), *shape, convex() ? bl_convex : bl_concave, nullptr,
                                           is_chamfer() ? bl_type_chamfer : bl_type_round, nullptr);
  BODY* const body = face->shell()->lump()->body();
  if (!face->loop()) sys_error(BL_INTERNAL_ERR);
  if (march.closed_loop && march.turns_on_the_spot()) remove_standing_contact(face);
  close_chain_ends(march, face, *shape, spine, is_chamfer());
  tidy_endcaps(body, convex());

  for (COEDGE* coedge : coedges_of(face)) {
    ATT_BL_SEG* const segment = find_seg_attrib(coedge);
    if (!segment) continue;
    if (segment->cross() && segment->cap()) {
      attach_endcap_atts(segment, nullptr, nullptr, nullptr, nullptr, bl_end_unset, bl_end_unset, true);
    } else if (segment->spring() && segment->cap()) {
      attach_sidecap_atts(segment, remote_ints.on(), convex());
    }
    if (segment->spring() && !segment->cap()) {
      mark_spring(coedge->edge(), *segment->support(), continuity(left_side));
      attach_spring_ints(coedge);
    }
    attach_corner_records(*this, coedge->end(), segment, find_seg_attrib(coedge->next()));
  }
  set_sheet_face(face);

  for (COEDGE* coedge : coedges_of(face)) {
    FACE* const outer = coedge->partner() ? coedge->partner()->face() : nullptr;
    if (outer && !outer->geometry()) add_del_att(outer, &del_list);
  }
  find_adjacent_faces(*this, face, sheet);
  hunt_for_mates(body, sheet, this, face);
  stitch_blend_face_to_sheet(face, sheet);
  if (!body->lump()) delete_body(body);
  keep_supports_as_they_are(march.supports.get());
  return goes_on_half(march) ? face : cap_open_ends(face, sheet, del_list);
}

void ATTRIB_CONC_BLEND::cap_chain(ENTITY_LIST& del_list, BODY* sheet) {
  for (ATTRIB_CONC_BLEND* member : definition_->owners()) {
    if (member->n_sheet_faces() == 1 && goes_on_half(*member->march())) {
      member->cap_open_ends(member->sheet_face(0), sheet, del_list);
    }
  }
  // A cap may leave nothing of a face, and with it goes what the march has added to make it.
  std::vector<ATTRIB_CONC_BLEND*> const members = definition_->owners();
  for (ATTRIB_CONC_BLEND* member : members) {
    march_record const* const march = member->march();
    bool const marched = march && (march->march_state == march_forwards || march->march_state == march_backwards);
    if (marched && !member->primary() && member->n_sheet_faces() == 0) member->lose();
  }
}

FACE* ATTRIB_CONC_BLEND::cap_open_ends(FACE* face, BODY* sheet, ENTITY_LIST& del_list) {
  constexpr int most_caps = 1000;
  cap_region region = capping_region(*march_);
  if (goes_on_half(*march_)) {
    // One cap may cut off all of them.
    for (ATTRIB_CONC_BLEND const* member : definition_->owners()) {
      if (member->march() && member->march()->first_slice) region.add(capping_region(*member->march()));
    }
  }
  bool mitred[2] = {};
  int caps = 0;
  for (bool capped = true; capped; ++caps) {
    if (caps == most_caps) bl_sys_error(BL_UNFIN_SHEET, owner());
    capped = false;
    for (COEDGE* coedge : coedges_of(face)) {
      if (awaits_side_cap(coedge)) {
        // Once is enough, even if the cap leaves a piece of it.
        find_intercept_att(coedge->edge())->set_start_attempted(true);
        capped = cap_coedge(coedge, convex(), region);
        if (capped) break;
      }
      if (coedge->edge()->geometry() || at_vertex_blend(*this, coedge)) continue;
      if (int const end = end_of(*this, coedge); end >= 0 && march_->end_kind[end] == end_mitred) {
        if (mitred[end]) continue;
        mitred[end] = true;
        miter_coedge(end, coedge, del_list);
        capped = true;
        break;
      }
      FACE* capped_face = face;
      if (!cap_coedge(coedge, convex(), region) && !cap_at_plain_corner(coedge, convex(), sheet, capped_face) &&
          !(find_intercept_att(coedge->edge()) &&
            sheet_cap_coedge(coedge, continuity(left_side), convex(), sheet, capped_face))) {
        bl_sys_error(BL_UNFIN_SHEET, owner());
      }
      face = capped_face;
      capped = true;
      break;
    }
  }
  return face;
}

}  // namespace qel
