/*
 * Copies chosen coedges of a body into a scratch sheet, strings the copies into closed regions,
 * and intersects those regions with the surface of another face. Each copied coedge is followed
 * both ways round its end vertices to further chosen ones, and a chain still open at the end is
 * closed by a bridge without a curve. Markers pair each source with its copy, and through them the
 * crossings are mapped back to source coedges. The sources lend their edge-face records to the
 * copies meanwhile, so the mapping must be done before the scratch body goes and returns them.
 */
#include "blnd/blend_stage1_protoend_capping/imprint_selection.hpp"

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_edges.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_checks.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// Null when the copy has no marker or its marker has no original. The cast is unchecked and relies
// on entities being paired with their own kind.
template <class T>
T* source_of(T const* copy) {
  ATT_COPY_MARKER const* const marker = find_copy_att(copy);
  return marker && marker->original() ? static_cast<T*>(marker->original()->owner()) : nullptr;
}

void pair_with_copy(ENTITY* source, ENTITY* copy) {
  auto* const original = new ATT_COPY_MARKER(source);
  (new ATT_COPY_MARKER(copy))->make_copy_of(original);
}

// Vertices are shared between neighbouring copies, so a second call for the same vertex finds no
// marker and does nothing. The original's marker goes first because it is reached through the
// copy's.
void unpair(ENTITY const* copy) {
  ATT_COPY_MARKER* const marker = find_copy_att(copy);
  if (!marker) return;
  if (marker->original()) marker->original()->lose();
  marker->lose();
}

// Between an edge and its copy, either way.
void hand_over_efints(EDGE* from, EDGE* to) {
  BODY* const body = get_owning_body(to);
  for (ATTRIB_EFINT* attrib : attribs_of<ATTRIB_EFINT>(from)) {
    attrib->move(to);
    for (auto const& side : attrib->lists()) {
      for (edge_face_int& record : records_of(side.records)) {
        record.edge = to;
        record.body = body;
        // This relies on both edges running the same way. On an edge closed at one vertex, the
        // start is taken.
        if (record.vertex) record.vertex = record.vertex == from->start() ? to->start() : to->end();
      }
    }
    for (blend_end const end : {at_start, at_end}) {
      ATTRIB_EFINT* const on_vertex = find_vfint(end == at_start ? from->start() : from->end(), attrib->face());
      VERTEX* const vertex = end == at_start ? to->start() : to->end();
      if (!on_vertex || find_vfint(vertex, attrib->face())) continue;
      // The records name the new edge by now, so this test picks the attributes whose intersection
      // lies on it. One that belongs to another edge at the vertex stays behind.
      if (!on_vertex->intersect() || on_vertex->intersect()->edge == to) on_vertex->move(vertex);
    }
  }
}

// The coedges that could follow this one (or precede it), turning about the vertex between them.
std::vector<COEDGE*> turns_from(COEDGE const* coedge, bool forwards) {
  // Each step crosses to the partner and goes on along that loop. Where edges a, b and c meet, a
  // walk from a gives b and c, then stops because the next turn is a's own partner. An open fan or
  // a non-manifold edge ends it sooner, and the search for repeats stops a walk that circles
  // without meeting its start.
  std::vector<COEDGE*> turns;
  COEDGE* turn = along_loop(coedge, forwards);
  while (turn && is_manifold(turn) && turn->partner() != coedge && std::ranges::find(turns, turn) == turns.end()) {
    turns.push_back(turn);
    turn = along_loop(turn->partner(), forwards);
  }
  return turns;
}

COEDGE* copied_neighbour(COEDGE const* coedge, bool forwards) {
  for (COEDGE const* turn : turns_from(coedge, forwards)) {
    if (COEDGE* const copy = latest_copy_of(turn)) return copy;
    // When only the other side of the edge was copied, the partner of that copy stands for this
    // side.
    if (COEDGE const* const copy = latest_copy_of(turn->partner())) return copy->partner();
  }
  return nullptr;
}

VERTEX* copy_of_vertex(VERTEX* source) {
  if (VERTEX* const copy = latest_copy_of(source)) return copy;
  VERTEX* const copy =
      is_TVERTEX(source) ? new TVERTEX(source->geometry(), source->get_tolerance()) : new VERTEX(source->geometry());
  pair_with_copy(source, copy);
  return copy;
}

// The copy and its partner form a ring of two, in no loop.
COEDGE* copy_with_edge(COEDGE const* source, VERTEX* start, VERTEX* end) {
  EDGE const* const original = source->edge();
  // The vertices come in the coedge's direction, but the edge needs them in its own: a reversed
  // coedge from A to B lies on an edge from B to A.
  if (source->sense() == REVERSED) std::swap(start, end);
  EDGE* const edge =
      cap_unrecorded_edge(start, end, original->geometry(), original->sense(), original->get_tolerance());
  if (is_TEDGE(edge)) edge->set_convexity(original->get_convexity());
  if (original->geometry()) edge->set_param_range(original->param_range());
  COEDGE* const copy = is_TCOEDGE(source) ? new TCOEDGE(edge, source->sense()) : new COEDGE(edge, source->sense());
  new COEDGE(edge, !source->sense(), copy, copy);
  return copy;
}

// The ring of `inner` has just been parted from that of its partner, which keeps the loop.
void close_into_face(COEDGE* inner, LOOP* old_loop, FACE const* capped) {
  inner->partner()->set_loop(old_loop);
  // The loop may have started at a coedge that is now in the inner ring, so it is given a start
  // that is sure to be its own. The new face takes the capped face's geometry, by which later
  // steps know a closed region.
  old_loop->set_start(inner->partner());
  add_face(old_loop->face()->shell(), new FACE(new LOOP(inner), nullptr, capped->geometry(), capped->sense()));
}

// The copies are strung together in a scratch face. While their chain is open, its loop runs out along the copies and
// back along their partners. Once it closes, that loop falls into two, and the inner one bounds a face of its own:
//
//     o======o                   o======o
//            |          ->       | face |
//            o======o            o======o
void splice_between(COEDGE* copy, COEDGE* before, COEDGE* after) {
  // Each neighbour's old link is read before the next call replaces it. If the chain is one copy b
  // with partner b', adding c after it turns the ring b, b' into b, c, c', b'.
  COEDGE* const back = copy->partner();
  if (after) {
    cap_link(after->previous(), back);
    cap_link(copy, after);
  }
  if (before) {
    cap_link(back, before->next());
    cap_link(before, copy);
  }
}

void place_closed_copy(COEDGE* copy, COEDGE* before, COEDGE* after, FACE const* capped, FACE* work) {
  COEDGE* const back = copy->partner();
  cap_link(copy, copy);
  cap_link(back, back);
  // The partner goes into the loop of a neighbour already copied at this vertex, just ahead of the
  // follower. With no neighbour it begins a loop of its own on the scratch face.
  if (COEDGE* const follower = after ? after : before ? before->next() : nullptr) {
    cap_link(follower->previous(), back);
    cap_link(back, follower);
    back->set_loop(follower->loop());
  } else {
    add_loop(work, new LOOP(back));
  }
  close_into_face(copy, back->loop(), capped);
}

// True when the copy closes its chain.
bool place_open_copy(COEDGE* copy, COEDGE* before, COEDGE* after, FACE const* capped, FACE* work) {
  if (!before && !after) {
    add_loop(work, new LOOP(copy));
    return false;
  }
  LOOP* const loop = (before ? before : after)->loop();
  LOOP* const other_loop = before && after ? after->loop() : nullptr;
  splice_between(copy, before, after);
  // One loop on both sides means that the copy has joined the two ends of a single chain, and the
  // splice has parted its ring in two. Two different loops mean that separate chains have met, and
  // these are merged below.
  if (other_loop == loop) {
    close_into_face(copy, loop, capped);
    return true;
  }
  copy->set_loop(loop);
  copy->partner()->set_loop(loop);
  if (other_loop) cap_join_loops(before, after, false);
  return false;
}

// True when the copy closes its chain.
bool copy_into(FACE* work, COEDGE* source, FACE const* capped) {
  // The edge was copied from its other side, so the partner needed here exists and only has to be
  // paired. The records were handed over then, too.
  if (COEDGE const* const opposite = latest_copy_of(source->partner())) {
    pair_with_copy(source, opposite->partner());
    return false;
  }
  COEDGE* const before = copied_neighbour(source, false);
  COEDGE* const after = copied_neighbour(source, true);
  // Taking the neighbour's own vertex keeps the chain connected. An edge that starts and ends at
  // one vertex gets a single copy for both ends.
  VERTEX* const start = before ? before->end() : copy_of_vertex(source->start());
  VERTEX* const end = after ? after->start() : source->end() == source->start() ? start : copy_of_vertex(source->end());
  COEDGE* const copy = copy_with_edge(source, start, end);

  bool closed = source->next() == source;
  if (closed) {
    place_closed_copy(copy, before, after, capped, work);
  } else {
    closed = place_open_copy(copy, before, after, capped, work);
  }
  cap_make_reachable(start, copy->edge());
  cap_make_reachable(end, copy->edge());
  hand_over_efints(source->edge(), copy->edge());
  pair_with_copy(source, copy);
  return closed;
}

copied_chain explore_onwards(COEDGE const* coedge, FACE* face, FACE* work, bool forwards,
                             extra_imprint_selector const& selector) {
  // Only the first chosen coedge not yet copied is followed, and from there the walk keeps to the
  // same direction. It copies a coedge at each step and passes over those already copied, so the
  // recursion ends. A turn whose partner has this face as its clone face, or sits on it, bars the
  // way to coedges farther round.
  for (COEDGE* turn : turns_from(coedge, forwards)) {
    if (get_clone_face(turn->partner()) == face) break;
    if (selector.select(turn) && !latest_copy_of(turn))
      return explore_coedge(turn, face, work, forwards, !forwards, selector);
    if (coedge_sits_on_face(turn->partner(), face)) break;
  }
  return {};
}

// A spur into a region that is closed already has both sides in one loop, too. To close that once more would hide the
// region, and a cap whose boundary crosses it would be missed.
bool is_open(COEDGE const* copy) {
  bool const in_one_loop = copy && copy->loop() == copy->partner()->loop();
  bool const sees_regions = closed_boundaries_stop_caps() || cap_region::confinement::any();
  return in_one_loop && !(sees_regions && copy->loop() && copy->face()->geometry());
}

void close_chain(copied_chain const& chain, FACE const* capped) {
  LOOP* const loop = chain.first->loop();
  // The chain's first is its foremost copy and its last the rearmost. For copies a, b, c in
  // running order the bridge goes from the end of c to the start of a, giving an inner ring a, b,
  // c, bridge and an outer one along the partners. Both outer neighbours are read before the inner
  // coedge is linked in.
  COEDGE* const before_last = chain.last->previous();
  COEDGE* const after_first = chain.first->next();
  EDGE* const bridge = cap_unrecorded_edge(chain.first->end(), chain.last->start(), nullptr, FORWARD);
  auto* const inner = new COEDGE(bridge, FORWARD, chain.first, chain.last);
  new COEDGE(bridge, REVERSED, before_last, after_first);
  close_into_face(inner, loop, capped);
  // Without geometry the outer side is passed over when the regions are intersected.
  loop->face()->set_geometry(nullptr);
}

// Holds the copies, and with them the edge-face records of their sources, until it goes.
class scratch_body {
 public:
  scratch_body() : body_(make_empty_int_sheet()), holder_(first_face_of(body_)) {}
  scratch_body(scratch_body const&) = delete;
  scratch_body& operator=(scratch_body const&) = delete;
  ~scratch_body() {
    clean_up_model([this] {
      // The records now sit on the copies' edges and must be moved back before the body is
      // deleted.
      for (COEDGE const* copy : coedges_of(body_)) give_back(copy);
      cap_delete_body(body_);
    });
  }

  BODY* body() const { return body_; }
  FACE* holder() const { return holder_; }

 private:
  static void give_back(COEDGE const* copy) {
    COEDGE const* const source = source_of(copy);
    // Bridges, and partners that were never paired, have no source and nothing to return.
    if (!source) return;
    hand_over_efints(copy->edge(), source->edge());
    unpair(copy);
    unpair(copy->start());
    unpair(copy->end());
  }

  // Declared before the holder, which is initialised from it.
  BODY* body_;
  FACE* holder_;
};

containment inverted(containment contained) {
  return contained == cont_in ? cont_out : contained == cont_out ? cont_in : contained;
}

void map_to_sources(face_face_int& crossing, bool invert) {
  crossing.entering = source_of(crossing.entering);
  crossing.leaving = source_of(crossing.leaving);
  // A bridge has no source, so a crossing next to one has lost a side, which is taken from the
  // source loop of the other. If both are lost, entering stays null and the caller drops the
  // record.
  if (!crossing.entering && crossing.leaving) crossing.entering = crossing.leaving->previous();
  if (!crossing.leaving && crossing.entering) crossing.leaving = crossing.entering->next();
  if (!invert) return;
  crossing.before = inverted(crossing.before);
  crossing.after = inverted(crossing.after);
}

}  // namespace

FACE* get_clone_face(COEDGE const* coedge) { return cap_face_of(coedge); }

bool coedge_sits_on_face(COEDGE const* coedge, FACE const* face) {
  ATT_CAP_INFO const* const record = find_cap_att(coedge);
  // A coedge without a cap record sits on no face. With one, a match with either the recorded face
  // or the face across its coi_coedge is enough.
  return record && (record->face() == face || face_across(record->coi_coedge()) == face);
}

bool is_winged_intercept(edge_face_int const* record) {
  // The record's vertex belongs to a copy, so the segment is looked for on its source. This works
  // only while the markers are in place.
  ATT_BL_SEG const* const segment = find_seg_attrib(source_of(record->vertex));
  return segment && segment->start() && segment->start()->shadow_capping_coed();
}

bool extra_imprint_selector::select(COEDGE const* coedge) const {
  return coedge_sits_on_face(coedge, face_) && get_clone_face(coedge->partner()) != face_;
}

bool extra_imprint_selector::resolve_coincidence(edge_face_int* a, edge_face_int*, edge_face_int*& keep) const {
  keep = a;
  return true;
}

bool tool_imprint_selector::select(COEDGE const* coedge) const {
  // Narrower than the plain choice: a coedge whose partner carries a segment attribute passes only
  // if the face across it counts as a blend face.
  return extra_imprint_selector::select(coedge) &&
         (!find_seg_attrib(coedge->partner()) || open_faces_->is_blend_face(face_across(coedge)));
}

bool tool_imprint_selector::resolve_coincidence(edge_face_int* a, edge_face_int* b, edge_face_int*& keep) const {
  keep = nullptr;
  // The choice is settled only when exactly one of the two is winged, and the other is then kept.
  // Otherwise keep stays null and the answer is false.
  if (!real_corners_outdo_continued_wings() || is_winged_intercept(a) == is_winged_intercept(b)) return false;
  keep = is_winged_intercept(a) ? b : a;
  return true;
}

copied_chain explore_coedge(COEDGE* coedge, FACE* face, FACE* work, bool forward, bool backward,
                            extra_imprint_selector const& selector) {
  // A closed chain has no ends left to bridge, so an empty one is returned.
  if (copy_into(work, coedge, face)) return {};
  COEDGE* const copy = latest_copy_of(coedge);
  copied_chain chain = forward ? explore_onwards(coedge, face, work, true, selector) : copied_chain();
  // Asked only after the forward walk, which may itself have closed the chain. Starting from b in
  // a, b, c, that walk gives c as first, b becomes last here, and the backward walk then replaces
  // it with a.
  if (is_open(copy)) {
    if (!chain.first) chain.first = copy;
    chain.last = copy;
  }
  if (backward) {
    copied_chain const behind = explore_onwards(coedge, face, work, false, selector);
    if (!chain.first) chain.first = is_open(copy) ? copy : behind.first;
    if (behind.last) chain.last = behind.last;
  }
  return chain;
}

std::unique_ptr<ff_header> cap_compute_extra_imprints(FACE* face, BODY* body, FACE* other, surf_surf_int* line,
                                                      bool invert, QELbox const& box, QELposition const& position,
                                                      double tolerance, extra_imprint_selector* selector) {
  extra_imprint_selector const plain(face);
  extra_imprint_selector const& chooser = selector ? *selector : plain;
  std::vector<COEDGE*> selected = coedges_of(body);
  std::erase_if(selected, [&](COEDGE const* coedge) { return !chooser.select(coedge); });
  // Isolated vertices are not looked for either when no coedge is chosen.
  if (selected.empty()) return nullptr;

  std::unique_ptr<ff_header> headers;
  {
    // The inner block makes this body go, and the records return to their sources, before the
    // isolated vertices are imprinted from the real body.
    scratch_body const work;
    for (COEDGE* coedge : selected) {
      // An earlier walk may have reached this coedge already.
      if (latest_copy_of(coedge)) continue;
      copied_chain const chain =
          explore_coedge(coedge, face, work.holder(), /*forward=*/true, /*backward=*/true, chooser);
      // The chain is tested again because the backward walk may have closed it after its first
      // copy was noted.
      if (is_open(chain.first) && chain.last) close_chain(chain, face);
    }

    std::unique_ptr<surface> const cutter = outward_surface(other);
    for (FACE* region : faces_of(work.body())) {
      if (!region->geometry()) continue;
      // Edges outside the box count, too. The curve may run along one that comes into it, and would seem to follow the
      // boundary all the way round unless the next ones are asked where it stops.
      int_edges_surf(region, *cutter, other);
      if (tolerance > QELresabs) cap_update_ef_int_tolerance(region, other, position, tolerance);
      auto header = std::make_unique<ff_header>();
      cap_make_ff_int_list(region, other, line, header.get(), selector);
      // Mapping comes before the erasing, which relies on entering being null for crossings that
      // have no source on either side.
      for (face_face_int& crossing : records_of(header->list)) map_to_sources(crossing, invert);
      erase_records_if(header->list, [](face_face_int const& crossing) { return !crossing.entering; });
      append_records(headers, std::move(header));
    }
  }

  if (face_face_list isolated = cap_compute_isol_vert_imprints(face, body, line, box)) {
    // The isolated records get a header of their own, which takes over those of the regions, if
    // there are any.
    headers = std::make_unique<ff_header>(std::move(headers));
    headers->list = std::move(isolated);
  }
  return headers;
}

}  // namespace qel
