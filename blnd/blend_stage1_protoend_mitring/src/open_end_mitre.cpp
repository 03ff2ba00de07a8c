/*
 * Closes the gap between two blends that end open at one vertex by capping each end and stitching
 * the caps together. The order of the ends is chosen from where their springs meet the side edges,
 * and each cap is then made with the other end's faces as neighbours, so that its search can cross
 * onto them. Between the two caps the second end is refreshed, since it was built before the first
 * cap existed. The mitre counts as made only if both ends are capped and at least one pair of cap
 * edges is stitched.
 */
#include "blnd/blend_stage1_protoend_mitring/src/open_end_mitre.hpp"

#include <optional>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/entity_capping_box.hpp"
#include "blnd/blend_stage1_protoend_capping/open_coedge_capping.hpp"
#include "blnd/blend_stage1_protoend_mitring/mitre_open_ends.hpp"
#include "blnd/blend_stage2/sheet_face_intersections.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

void require(bool condition) {
  if (!condition) bl_sys_error(BL_MITRE_AWRY);
}

// The support is checked before the intercept is asked for. incoming_goes_first relies on this
// when it reads the lateral faces without a test of its own.
intercept cap_start(mitre_open_end const& end, blend_side side) {
  intercept start;
  require(end.sup(side == left_side) && end.make_incpt(side == left_side, start));
  return start;
}

// On a shared face, no cap starts where the spring stops short or runs into the other blend's edges.
void drop_cap_on_shared_face(mitre_open_end& end, blend_side side, intercept const& start,
                             mitre_open_end const& other) {
  if (start.si_rel == si_in_face || (start.coedge() && other.seq()->find_edge(start.coedge()->edge()))) {
    end.set_cap_wanted(side, false);
  }
}

// Where both springs meet the side edge in one point, the cap goes straight onto the other blend.
void start_cap_on_other_end(mitre_open_end const& end, blend_side side, mitre_open_end const& other) {
  // If the segment or the other open coedge is absent, the contact stays unchanged and the cap
  // starts in the usual way.
  bool at_start = true;
  ATT_BL_SEG const* const segment = end.cap_att(side == left_side, at_start);
  COEDGE const* const other_open = other.find_open_coedge(side == left_side);
  if (!segment || !other_open) return;
  blend_int* const contact = segment->contact(end_from_flag(at_start));
  contact->set_shadow_capping_coed(other_open->partner(),
                                   segment_kinds::on_left(contact) ? leaving_side : entering_side, 0.0);
}

// Also settles on which sides caps are wanted.
bool incoming_goes_first(bl_bi_supports const& blends, mitre_open_end& incoming, mitre_open_end& outgoing) {
  std::optional<int> order;
  for (blend_side side : {left_side, right_side}) {
    intercept const before = cap_start(incoming, side);
    intercept const after = cap_start(outgoing, side);
    int found = intercepts_coincide;
    if (incoming.sup(side == left_side)->lateral_face() == outgoing.sup(side == left_side)->lateral_face()) {
      drop_cap_on_shared_face(incoming, side, before, outgoing);
      // Each end is tested against the other, so one, both or neither may lose its cap on this
      // side.
      drop_cap_on_shared_face(outgoing, side, after, incoming);
    } else if (!order && blends.intercepts_adjacent(before, after, side == left_side, found)) {
      order = found;
      if (found == intercepts_coincide) start_cap_on_other_end(incoming, side, outgoing);
    }
  }
  // When neither side gives an order the answer is false, and the caller lets the outgoing end go
  // first. A tie keeps the incoming one first, which is the end start_cap_on_other_end has
  // prepared.
  return order && *order != second_intercept_leads;
}

void cap_one_side(mitre_open_end& end, cap_open_faces& other_faces, BODY* sheet, BODY* blank) {
  auto const cap = [&](blend_side side) {
    return end.cap_wanted(side) && do_cap_mitre(end, side, other_faces, sheet, blank);
  };
  // The right side is tried only if the left cap is unwanted or imprints nothing, so an end gets
  // at most one cap here.
  require(cap(left_side) || cap(right_side));
}

// The match must hold both ways: the coedge's partner leads to a face of the other end, and the
// candidate's partner leads back to this coedge's face. Coincidence is tested last, to tell apart
// several edges between the same two faces.
COEDGE* matching_cap_coedge(COEDGE const* coedge, cap_open_faces const& other_faces) {
  FACE const* const across = cap_face_of(coedge->partner());
  if (!across || !other_faces.is_tool_face(across)) return nullptr;
  for (COEDGE* candidate : coedges_of(across)) {
    if (cap_face_of(candidate->partner()) == coedge->face() && coinc(coedge, candidate)) return candidate;
  }
  return nullptr;
}

bool stitch_caps(cap_open_faces const& faces, cap_open_faces const& other_faces) {
  bool stitched = false;
  for (int i = 0; faces.face(i); ++i) {
    for (COEDGE* coedge : coedges_of(faces.face(i))) {
      // Stitching can consume coedges, so lost ones are passed over before their partners are
      // followed.
      if (COEDGE* const match = coedge->is_lost() ? nullptr : matching_cap_coedge(coedge, other_faces)) {
        stitch_bl_coedges(coedge, match);
        stitched = true;
      }
    }
  }
  return stitched;
}

// Tells the intersectors where the faces of the end touch the blank, and answers their cross coedges.
ENTITY_LIST record_tangencies(mitre_open_end const& end, BODY* sheet, BODY* blank) {
  init_attrib_efint_list();
  ENTITY_LIST crosses;
  for (int i = 0; i < end.ncross(); ++i) {
    FACE* const face = end.cross(i)->face();
    ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
    ATTRIB_BLEND* const blend = marker ? marker->imp_blend() : nullptr;
    // A cross coedge whose face carries no blend is left out of the result too, and so has no part
    // in the capping box.
    if (!blend) continue;
    bool const slope =
        blend->continuity(left_side) == slope_continuous || blend->continuity(right_side) == slope_continuous;
    attach_efints_do_shf(sheet, blank, face, blend, slope, true);
    crosses.add(end.cross(i));
  }
  return crosses;
}

// Lets a search that has crossed onto the other end's faces find its way back.
class [[nodiscard]] neighbour_link {
 public:
  neighbour_link(cap_open_faces& from, cap_open_faces& to) : from_(from) { from.set_second_neighbour(&to); }
  // A copy would clear the neighbour when it was destroyed, while the original link was still
  // needed.
  neighbour_link(neighbour_link const&) = delete;
  neighbour_link& operator=(neighbour_link const&) = delete;
  ~neighbour_link() { from_.set_second_neighbour(nullptr); }

 private:
  cap_open_faces& from_;
};

COEDGE* coedge_beyond(intercept const& place) { return place.coedge() ? place.coedge()->partner() : nullptr; }

}  // namespace

void form_open_end_mitre(VERTEX* vertex, BODY* sheet) {
  bl_bi_supports const blends(vertex);
  require(blends.defined());
  mitre_open_end first(blends, bl_bi_supports::incoming);
  mitre_open_end second(blends, bl_bi_supports::outgoing);
  require(first.defined() && second.defined());
  // Has to precede the calls to open_faces, so that each set of faces belongs to the end it is
  // named after.
  if (!incoming_goes_first(blends, first, second)) std::swap(first, second);

  cap_open_faces first_faces = first.open_faces();
  cap_open_faces second_faces = second.open_faces();
  cap_one_side(first, second_faces, sheet, blends.blank());
  // Without this the second cap would look for its open coedge in a state from before the first
  // one was imprinted.
  second.update();
  cap_one_side(second, first_faces, sheet, blends.blank());
  require(stitch_caps(first_faces, second_faces));
}

// Spends the request for a cap on this side even if the attempt fails. False means that there was
// no marked open face, no coedge beyond the primary intercept, or a search that imprinted nothing.
bool do_cap_mitre(mitre_open_end& end, blend_side side, cap_open_faces& other_faces, BODY* sheet, BODY* blank) {
  end.set_cap_wanted(side, false);
  bool at_start = true;
  COEDGE* const open = end.find_open_coedge(side == left_side, at_start);
  intercept primary;
  intercept secondary;
  end.make_incpt(side == left_side, primary, secondary);
  ATTRIB_EXPBLEND const* const marker = open ? find_expblend_attrib(open->face()) : nullptr;
  if (!marker || !coedge_beyond(primary)) return false;

  bool const convex = marker->cvxty() == bl_ed_convex;
  cap_region region;
  // The tangencies are recorded as a side effect of computing the argument, so they are in place
  // before the search for the cap begins.
  compute_capping_box(record_tangencies(end, sheet, blank), convex, region);

  cap_open_faces faces(open, true, &other_faces);
  // Declared after faces and therefore destroyed before it, so other_faces does not keep a pointer
  // to a local that has gone.
  neighbour_link const link(other_faces, faces);
  cap_info_ptr const info = make_handle<cap_info>(blank, &faces, nullptr, at_start, convex, region, nullptr);
  cap_scorer any_cap;
  ENTITY_LIST bounding;
  bool imprinted = false;
  // The secondary coedge may be null; only the primary one was required above.
  cap_open_coedge(open, coedge_beyond(primary), coedge_beyond(secondary), info.get(), &any_cap, bounding, imprinted);
  return imprinted;
}

}  // namespace qel
