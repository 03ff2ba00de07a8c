#include "blnd/blend_stage1_protoend_capping/src/cap_cleanup.hpp"

#include <algorithm>

#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/src/split_edge_records.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// No cap has anything like this many vertices at which loops cross.
constexpr int max_untanglings = 1000;

bool is_pocket(LOOP const* loop) {
  return std::ranges::all_of(
      coedges_of(loop), [&](COEDGE const* coedge) { return coedge->partner() && coedge->partner()->loop() == loop; });
}

void lose_records_of_edges(VERTEX const* vertex, ENTITY_LIST const& edges) {
  for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(vertex)) {
    if (attrib->intersect() && edges.contains(attrib->intersect()->edge)) attrib->lose();
  }
}

void absorb_loop(COEDGE* kept, COEDGE* joined) {
  FACE* const face = joined->face();
  cap_join_loops(kept, joined, false);
  if (!face->loop()) remove_face(face);
}

bool internal_meets_external(COEDGE const* first, COEDGE const* second) {
  return !coed_univex(first) && !coed_univex(second) && second != first->partner() &&
         coed_external(first) != coed_external(second);
}

// A coedge at whose start an internal and an external boundary cross; or null.
COEDGE* find_crossed_vertex(BODY const* sheet) {
  for (COEDGE* coedge : coedges_of(sheet)) {
    COEDGE const* facing = coedge->previous()->partner()->previous();
    if (!internal_meets_external(coedge, facing)) continue;
    if (cap_on_smooth_edge_extension(coedge) || cap_on_smooth_edge_extension(facing)) continue;
    return coed_external(coedge) ? facing->next() : coedge;
  }
  return nullptr;
}

// Two loops pass through the vertex and cross there. They are made to touch instead:
//
//     arriving --> after        becomes     arriving --> leaving
//     facing   --> leaving                  facing   --> after
//
// If both were one loop, it falls into two. One that then holds nothing but both sides of its own edges is a pocket: it
// encloses no material, and goes.
void uncross_at_start(COEDGE* coedge) {
  COEDGE* const arriving = coedge->partner();
  COEDGE* const leaving = coedge->previous()->partner();
  COEDGE* const after = arriving->next();
  cap_link(leaving->previous(), after);
  cap_link(arriving, leaving);
  cap_make_reachable(coedge->start(), arriving->edge());
  cap_make_reachable(coedge->start(), after->edge());
  if (arriving->loop() != leaving->loop()) return absorb_loop(leaving, arriving);

  FACE* const piece = cap_split_face(after, arriving, false);
  FACE* const pocket = is_pocket(after->loop()) ? after->face() : nullptr;
  // The other loops of the face are no part of the pocket, and their edges have coedges elsewhere.
  for (LOOP* loop : loops_of(pocket)) {
    if (loop == after->loop()) continue;
    extract_loop(loop);
    add_loop(piece, loop);
  }
  ENTITY_LIST going;
  for (EDGE* edge : edges_of(pocket)) {
    COEDGE const* first = edge->coedge();
    auto const in_same_loop = [&](COEDGE const* other) { return other->loop() == first->loop(); };
    if (std::ranges::all_of(partners_of(first), in_same_loop)) going.add(edge);
  }
  for (VERTEX const* vertex : vertices_of(pocket)) lose_records_of_edges(vertex, going);
  fix_up_vfints(after, coedge);
  if (pocket) delete_face(pocket);
}

// A coedge that is internal where the next is external, or the other way round; or null.
COEDGE* find_side_change(BODY const* sheet) {
  for (COEDGE* coedge : coedges_of(sheet)) {
    if (internal_meets_external(coedge, coedge->next())) return coedge;
  }
  return nullptr;
}

// Takes the internal one of the two off the vertex, so that it dangles.
//
//     before --> internal       becomes     before  --> next
//     partner --> next                      partner --> internal   (the tip), or the mirror image of this
void detach_internal(COEDGE* before) {
  COEDGE* const after = before->next();
  bool const at_start = coed_external(before);
  COEDGE* const internal = at_start ? after : before;
  COEDGE* const external = at_start ? before : after;
  COEDGE* const partner = internal->partner();
  if (at_start) {
    cap_link(before, partner->next());
    cap_link(partner, internal);
  } else {
    cap_link(partner->previous(), after);
    cap_link(internal, partner);
  }
  cap_make_reachable(after->start(), internal->edge());
  cap_make_reachable(after->start(), external->edge());
  if (partner->loop() != external->loop()) return absorb_loop(external, partner);

  FACE* const piece = cap_split_face(external, partner, false);
  if (!is_pocket(partner->loop())) return;
  fix_up_vfints(at_start ? internal : partner, at_start ? before->partner() : after);
  fix_up_vfints(at_start ? partner : internal, at_start ? before->next() : after->previous());
  delete_face(piece);
}

void repair_all(BODY* sheet, COEDGE* (*find_fault)(BODY const*), void (*repair)(COEDGE*)) {
  for (int count = 0; COEDGE* coedge = find_fault(sheet); ++count) {
    if (count == max_untanglings) sys_error(BL_CAP_COMPLEX);
    repair(coedge);
  }
}

// Two edges dangle towards each other. The bridge between them closes the outline that they are part of, and so parts
// its loop in two, an inner and an outer; or it joins the two loops that they belong to.
//
//     ===== in_tip o      o out_tip =====     becomes     ===== o == bridge == o =====
void bridge_tips(COEDGE* in_tip, COEDGE* out_tip) {
  bool const univex = coed_univex(in_tip);
  EDGE* const bridge = new EDGE();
  bridge->set_start(in_tip->end());
  bridge->set_end(out_tip->start());
  auto* const inner = new COEDGE(bridge, FORWARD, in_tip, out_tip);
  auto* const outer = new COEDGE(bridge, REVERSED, out_tip->partner(), in_tip->partner());
  inner->set_loop(in_tip->loop());
  outer->set_loop(in_tip->partner()->loop());

  if (in_tip->loop() == out_tip->loop()) {
    cap_split_face(inner, outer, true);
  } else {
    cap_join_loops(in_tip, out_tip, false);
    new ATT_CAP_INFO(inner, nullptr, univex, false);
  }
  new ATT_CAP_INFO(outer, nullptr, univex, true);
  new ATT_COPY_MARKER(bridge);
}

}  // namespace

void reachable_edges(COEDGE const* coedge, ENTITY_LIST& edges) {
  ENTITY_LIST passed;
  for (; coedge && !passed.contains(coedge); coedge = coedge->previous()->partner()) {
    passed.add(const_cast<COEDGE*>(coedge));
    edges.add(coedge->edge());
  }
}

COEDGE* cap_prune_dangling_end(COEDGE* coedge, blend_end end) {
  COEDGE* const partner = coedge->partner();
  COEDGE* const survivor = end == at_end ? coedge->previous() : coedge->next();
  if ((end == at_end ? coedge->next() : coedge->previous()) != partner) return nullptr;
  VERTEX* const tip = end == at_end ? coedge->end() : coedge->start();
  VERTEX* const base = end == at_end ? coedge->start() : coedge->end();
  // An edge that is all of its loop leaves nothing to go on with.
  if (survivor == partner) return nullptr;

  cap_link(end == at_end ? survivor : partner->previous(), end == at_end ? partner->next() : survivor);
  survivor->loop()->set_start(survivor);
  base->replace_edge(coedge->edge(), survivor->edge());
  lose_attribs<ATTRIB_EFINT>(base);
  // A closed edge dangles from the vertex that is its tip too.
  if (tip != base && tip->count_edges() == 1) {
    tip->lose();
  } else {
    tip->delete_edge(coedge->edge());
  }
  coedge->edge()->lose();
  partner->lose();
  coedge->lose();
  return survivor;
}

int cap_prune_dangling_cap_coedge(COEDGE* coedge, blend_end end, BODY const* sheet) {
  int count = 0;
  while (coedge && sheet && get_owning_body(cap_face_of(coedge->partner())) == sheet) {
    coedge = cap_prune_dangling_end(coedge, end);
    if (coedge) ++count;
  }
  return count;
}

bool cap_on_smooth_edge_extension(COEDGE const* coedge) {
  ENTITY_LIST faces;
  for (COEDGE const* member : coedges_of(coedge->edge())) {
    ATT_CAP_INFO const* info = find_cap_att(member);
    if (!info) continue;
    if (info->external() || info->univex() || !info->face() || faces.contains(info->face())) return false;
    faces.add(info->face());
  }
  return faces.count() >= 2;
}

void copy_null_vfints(VERTEX const* from, VERTEX* to) {
  lose_attribs<ATTRIB_EFINT>(to);
  for (ATTRIB_EFINT const* attrib : attribs_of<ATTRIB_EFINT>(from)) {
    if (!attrib->intersect()) new ATTRIB_EFINT(to, attrib->face());
  }
}

void cap_copy_int_attribs(BODY* source) {
  for (FACE* face : faces_of(source)) {
    FACE* const image = latest_copy_of(face);
    if (!image) continue;
    image->set_geometry(face->geometry());
    image->set_sense(face->sense());
    lose_attribs<ATTRIB_FACEINT>(image);
    for (ATTRIB_FACEINT* attrib : attribs_of<ATTRIB_FACEINT>(face)) copy_attrib_faceint(attrib, image);
  }

  ENTITY_LIST vertices_done;
  for (EDGE* edge : edges_of(source)) {
    EDGE* const image = latest_copy_of(edge);
    if (!image) continue;
    // The vertices come first, since copying the edge's records gives them theirs.
    for (auto [vertex, copy] : {std::pair{edge->start(), image->start()}, std::pair{edge->end(), image->end()}}) {
      if (!vertices_done.contains(vertex)) copy_null_vfints(vertex, copy);
      vertices_done.add(vertex);
    }
    lose_attribs<ATTRIB_EFINT>(image);
    for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(edge)) copy_attrib_efint(attrib, image);
  }
}

void fix_up_vfints(COEDGE* leaving, COEDGE* staying) {
  VERTEX* const vertex = leaving->start();
  ENTITY_LIST given_up, kept;
  reachable_edges(leaving, given_up);
  reachable_edges(staying, kept);
  lose_records_of_edges(vertex, given_up);
  for (ENTITY const* edge : kept) {
    for (ATTRIB_EFINT const* attrib : attribs_of<ATTRIB_EFINT>(edge)) {
      for (edge_face_int& record : records_of(attrib->intersect())) {
        if (record.vertex == vertex && !find_vfint(vertex, attrib->face()))
          new ATTRIB_EFINT(vertex, attrib->face(), &record);
      }
    }
  }
}

bool cap_process_inside_out_features(BODY* sheet) {
  repair_all(sheet, find_crossed_vertex, uncross_at_start);
  repair_all(sheet, find_side_change, detach_internal);
  return true;
}

bool cap_close_open_face(BODY* sheet) {
  COEDGE* in_tip = nullptr;
  COEDGE* out_tip = nullptr;
  for (COEDGE* coedge : coedges_of(sheet)) {
    if (coed_external(coedge)) continue;
    if (coedge->next() == coedge->partner() && std::exchange(in_tip, coedge)) return false;
    if (coedge->previous() == coedge->partner() && std::exchange(out_tip, coedge)) return false;
  }
  if (!in_tip && !out_tip) return true;
  if (!in_tip || !out_tip) return coed_univex(in_tip ? in_tip : out_tip);
  if (coed_univex(in_tip) != coed_univex(out_tip)) return false;

  if (in_tip->loop() != out_tip->loop()) {
    if (!coed_univex(in_tip)) return false;
    if (FACE* const face = in_tip->face(); face != out_tip->face()) {
      extract_loop(in_tip->loop());
      add_loop(out_tip->face(), in_tip->loop());
      delete_face(face);
    }
  }
  bridge_tips(in_tip, out_tip);
  return true;
}

}  // namespace qel
