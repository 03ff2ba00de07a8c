/*
 * Makes a mitre by capping the sheets of the two blends first and then intersecting the capped
 * faces. attempt_cap_mitre looks up the neighbouring blend at each end asked for, chooses the
 * sheets to cap, and opens their cross edges. After the capping it puts the resulting faces back
 * at the head of their blends' lists and hands each pair to handle_mitre_intersection. The list of
 * carriers links these steps: it is filled before the capping, used when the faces are put back,
 * and emptied of its entities after that.
 */
#include "blnd/blend_stage1_protoend_mitring/mitring_by_capping.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_proto/sheet_face_building.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_driver.hpp"
#include "blnd/blend_stage1_protoend_mitring/capped_sheet_intersection.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/capped_mitre_attributes.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Unless `both_blends_are_capped_for_a_mitre`, a sheet that falls this much further short of the corner than the other
// is capped alone.
constexpr double lone_cap_ratio = 10.0;

// One end of the blended edge, and the blend that it meets there.
struct mitred_end {
  // The end is at the start of this coedge. The coedge for the second end must therefore start
  // where that for the first one ends.
  COEDGE* coedge = nullptr;
  COEDGE* this_cross = nullptr;
  COEDGE* other_cross = nullptr;
  ATTRIB_FFBLEND* other_blend = nullptr;
  FACE* other_face = nullptr;
  bool cap_other = false;

  // An end that was not asked for keeps its null pointers, so it fails this test and the loops
  // pass it by.
  bool mitred() const { return other_face && other_cross; }
};

COEDGE* cross_coedge_of(std::unique_ptr<segend> const& section) { return section ? section->cross_sh_coed : nullptr; }

mitred_end find_end(ATTRIB_FFBLEND const* blend, COEDGE* coedge) {
  ENTITY_LIST const& atts = *current_blend_graph()->all_imp_atts();
  VERTEX* const vertex = coedge->start();
  mitred_end end{.coedge = coedge,
                 .this_cross = cross_coedge_of(get_this_segend(vertex, atts, blend)),
                 .other_cross = cross_coedge_of(get_other_segend(vertex, atts, blend)),
                 .other_blend = get_other_blend_att(vertex, atts, blend)};
  if (end.other_blend) end.other_face = end.other_blend->sheet_face(0);
  return end;
}

bool has_bare_tolerant_corner(FACE const* face) {
  return std::ranges::any_of(vertices_of(face), [](VERTEX const* vertex) {
    return is_a<TVERTEX>(vertex) &&
           std::ranges::any_of(edges_around(vertex), [](EDGE const* edge) { return !edge->geometry(); });
  });
}

// Answers whether this blend's own sheet is to be capped.
bool choose_sheets_to_cap(std::array<mitred_end, 2>& ends, COEDGE* first, COEDGE* second, FACE const* face) {
  bool const cap_both = both_blends_are_capped_for_a_mitre();
  // With `cap_both` the measures are all zero, and both comparisons below hold.
  double const own = cap_both ? 0.0 : capping_useful_tol(first, second, face);
  bool cap_this = false;
  for (mitred_end& end : ends) {
    if (!end.mitred()) continue;
    double const other = cap_both ? 0.0 : capping_useful_tol(first, second, end.other_face);
    // Measures of 1 for this sheet and 25 for the other cap the other alone, as 1 <= 250 but not
    // 25 <= 10. With 3 and 5 both are capped.
    end.cap_other = own <= lone_cap_ratio * other;
    // One end that needs it is enough, as this sheet is shared by both ends.
    cap_this |= other <= lone_cap_ratio * own;
  }
  return cap_this;
}

// Has to run before the capping. The carriers gathered here are needed again by put_back.
void open_for_capping(COEDGE const* cross, ENTITY_LIST& carriers) {
  if (!cross) return;
  generate_xedge_attr_list(cross->edge(), carriers);
  munge_endcap_atts(cross->edge());
}

// Answers the face to go on with, which is the old one if the capping gave none. Where uncapped
// blends may still be mitred, an error in the capping is dropped and the old face is intersected
// as it is.
FACE* capped_face(ATTRIB_FFBLEND* blend, FACE* uncapped, BODY* sheet) {
  FACE* face = nullptr;
  outcome const result = trap_errors([&] { face = bl_do_new_capping(blend, sheet); });
  if (!result.ok() && !uncapped_blends_may_still_be_mitred()) {
    // A cap that is too complex is reported as BL_MITRE_AWRY, which bl_do_new_mitring counts as a
    // missed mitre. Other errors keep their number.
    sys_error(result.error_number() == BL_CAP_COMPLEX ? BL_MITRE_AWRY : result.error_number(), result.get_error_info());
  }
  return face ? face : uncapped;
}

void put_back(ATTRIB_FFBLEND* blend, FACE* face, ENTITY_LIST const& carriers) {
  std::vector<FACE*> faces = blend->sheet_faces();
  if (!faces.empty()) {
    auto const listed = std::ranges::find(faces, face);
    // A face already listed changes places with the first, so {A, B} with B becomes {B, A}. One
    // that is new takes the place of the first, so C makes it {C, B}. An empty list is left empty.
    listed == faces.end() ? void(faces.front() = face) : std::iter_swap(faces.begin(), listed);
    blend->set_sheet_face_list(std::move(faces));
  }
  remove_capping_attributes(face);
  generate_post_xedge_merge(carriers, face);
}

}  // namespace

// A false answer can come before anything is altered or after the sheets have been capped, so a
// caller that wants to try again must roll back the model and `del_list`, as mitre_by_capping
// does.
bool attempt_cap_mitre(ATTRIB_FFBLEND* blend, COEDGE* first, COEDGE* second, bool mitre_first, bool mitre_second,
                       ENTITY_LIST& del_list, ffsegment* segment) {
  std::array<mitred_end, 2> ends;
  if (mitre_first) ends[0] = find_end(blend, first);
  if (mitre_second) ends[1] = find_end(blend, second);
  FACE* face = blend->sheet_face(0);
  if (!face || !(ends[0].mitred() || ends[1].mitred())) return false;
  if (bare_tolerant_corners_rule_out_capping() &&
      std::ranges::any_of(std::array{face, ends[0].other_face, ends[1].other_face}, has_bare_tolerant_corner)) {
    return false;
  }

  bool const cap_this = choose_sheets_to_cap(ends, first, second, face);
  ENTITY_LIST carriers;
  for (mitred_end const& end : ends) open_for_capping(cap_this ? end.this_cross : nullptr, carriers);
  for (mitred_end const& end : ends) open_for_capping(end.cap_other ? end.other_cross : nullptr, carriers);

  // Looked up before the capping, which may replace the face or leave nothing of it.
  BODY* const sheet = get_owning_body(face);
  if (cap_this) {
    face = capped_face(blend, face, sheet);
    // The segment would otherwise still refer to the coedges from before the capping.
    if (segment) reset_segend_coedges(segment, face);
  }
  for (mitred_end& end : ends) {
    if (end.cap_other) end.other_face = capped_face(end.other_blend, end.other_face, sheet);
  }
  // Nothing may be left of a short face once its neighbour has been capped.
  auto const is_gone = [](FACE const* each) { return each && each->is_lost(); };
  if (std::ranges::any_of(std::array{face, ends[0].other_face, ends[1].other_face}, is_gone))
    bl_sys_error(BL_MITRE_AWRY);

  // Done for the faces that were not capped as well, and only once it is known that none has been
  // lost.
  put_back(blend, face, carriers);
  for (mitred_end const& end : ends) {
    if (end.other_face) put_back(end.other_blend, end.other_face, carriers);
  }
  // The carriers serve all the faces, so they are deleted after the last of these has been put
  // back.
  for (ENTITY* carrier : carriers) delete_entity(carrier);

  // An end without a neighbouring face counts as done. The first intersection that fails ends the
  // search, and a second end is then not tried.
  return std::ranges::all_of(ends, [&](mitred_end const& end) {
    return !end.other_face || handle_mitre_intersection(end.other_face, face, end.coedge->sense() == FORWARD, del_list);
  });
}

}  // namespace qel
