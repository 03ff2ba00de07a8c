/*
 * Recomputes the geometry of the blends on a set of faces while their surfaces are being changed.
 * Each face is taken in turn: one that supports a blend on a listed face is passed over, and for
 * the others the blend attribute found on the face does the work. It can see the edit only during
 * its own recomputation.
 */
#include "blnd/blend_attrib/blend_recomputation.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

char const* ordinal_suffix(std::size_t i) { return i == 1 ? "st" : i == 2 ? "nd" : i == 3 ? "rd" : "th"; }

ATTRIB_BLEND* blend_on(FACE const* face) {
  // ATTRIB_FFBLEND comes first, so it wins on a face that carries both kinds.
  if (ATTRIB_BLEND* const both = find<ATTRIB_FFBLEND>(face)) return both;
  return find<ATTRIB_VBLEND>(face);
}

bool supports_one_of(FACE const* face, std::span<FACE* const> faces) {
  ATTRIB_BLEND_SUPPORT const* const record = find<ATTRIB_BLEND_SUPPORT>(face);
  return record && record->blend_att() && std::ranges::count(faces, record->blend_att()->owner()) > 0;
}

// Lets the blend see the changed surfaces for as long as it lives.
class lop_scope {
 public:
  lop_scope(ATTRIB_BLEND* blend, BLEND_EDIT* lop) : blend_(blend) { blend->set_lop(lop); }
  lop_scope(lop_scope const&) = delete;
  lop_scope& operator=(lop_scope const&) = delete;
  ~lop_scope() {
    // Runs on the early null return as well, so the blend is not left pointing at the caller's
    // edit.
    clean_up_model([this] { blend_->set_lop(nullptr); });
  }

 private:
  ATTRIB_BLEND* blend_;
};

std::unique_ptr<blend_info> recompute(ATTRIB_BLEND* blend, std::span<FACE* const> faces, BLEND_EDIT* lop) {
  lop_scope const scope(blend, lop);
  auto* const both = entity_cast<ATTRIB_FFBLEND>(blend);
  // With either side face gone there is nothing to recompute from, and the result is null.
  if (both && (!both->left_face() || !both->right_face())) return nullptr;
  return blend->recompute_blend_geom(faces);
}

}  // namespace

std::vector<std::unique_ptr<blend_info>> recompute_all_blends(std::span<FACE* const> faces, BLEND_EDIT* lop) {
  QEL_TRACE_ITEMS(blending_module_header, 10, "\nrecompute_all_blends called for ", static_cast<int>(faces.size()),
                  " face", faces.size() == 1 ? "" : "s", "\n");
  // Sized beforehand so that results[i] belongs to faces[i]; a face that is skipped or has no
  // blend leaves its place null.
  std::vector<std::unique_ptr<blend_info>> results(faces.size());
  for (std::size_t i = 0; i < faces.size(); ++i) {
    if (supports_one_of(faces[i], faces)) {
      TRACE_DECISION("\n\tprocessing face ", static_cast<int>(i), " - supports another blend: NOT IMPLEMENTED");
      continue;
    }
    ATTRIB_BLEND* const blend = blend_on(faces[i]);
    TRACE_DECISION("\n\tprocessing ", static_cast<int>(i), ordinal_suffix(i), " face ", faces[i],
                   "\n\texplicit blend attribute ", blend);
    if (blend) results[i] = recompute(blend, faces, lop);
  }
  return results;
}

std::unique_ptr<curve> find_cross_curve(QELposition const&) { return nullptr; }

}  // namespace qel
