// Turning a region into a face of the sheet.
#include <algorithm>
#include <memory>

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/mate_hunting.hpp"
#include "blnd/blend_stage1_proto/proto_face.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_proto_entent/blend_segments.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

// A blend that is not between two entities has no convexity to give, and make_topology then marks
// its face bl_ed_undefined.
bl_convexity convexity_of(ATT_BL_ENT const* att) {
  auto const* between_two = entity_cast<ATT_BL_ENT_ENT>(att);
  return between_two ? between_two->convexity() : bl_convexity_unknown;
}

// Lays the boundary of one ring out as a slit, and closes it to a face with another behind it.
class ring_builder {
 public:
  ring_builder(ATT_BL_ENT const* att, FACE* face) : att_(att), face_(face), convexity_(convexity_of(att)) {}

  // Takes the pieces in ring order. Those with extent become a chain of edges in one loop; the
  // chain is then joined end to start and split into front and back.
  void build(std::vector<blend_seg*> pieces) {
    // A piece without extent only adds its contacts to the vertex.
    std::ranges::rotate(pieces, std::ranges::find_if(pieces, [](blend_seg const* piece) { return !piece->point(); }));
    // The rotation has put a piece with extent first, so coedge_ is set before a point piece asks
    // for its end. For edge, point, edge the count is 2, and the second edge is the one that
    // closes the ring.
    int const last = static_cast<int>(std::ranges::count_if(pieces, [](auto const* piece) { return !piece->point(); }));
    for (blend_seg const* piece : pieces) {
      if (piece->point()) {
        name_vertex(coedge_->end(), piece->end);
      } else {
        add_edge(piece, ++n_edges_ == last);
      }
    }
    // The partners run the other way round, so their link goes from the first to the last. Both
    // links must stand before the face is split between the two rings.
    cap_link(coedge_, first_);
    cap_link(first_->partner(), coedge_->partner());
    cap_split_face(coedge_, coedge_->partner(), false);
    // This waits until all edges exist, as a partner may come later in the ring.
    pair_up(pieces);
  }

 private:
  VERTEX* make_vertex(blend_int const* contact) {
    auto* const vertex = new VERTEX(new APOINT(contact->point()));
    if (bl_new_capping.on()) add_vertex_cap_att(vertex, contact->support());
    return vertex;
  }

  void name_vertex(VERTEX* vertex, blend_int* contact) {
    // Neighbouring pieces meet in one vertex and both name it. The second adds nothing for the
    // same support, while a contact on another support gets an attribute of its own.
    if (!find_seg_attrib(vertex, contact->support())) new ATT_BL_SEG(vertex, contact, nullptr, convexity_);
  }

  void add_edge(blend_seg const* piece, bool closes) {
    // Starting from the last edge's end vertex makes neighbours share it, so only the first piece
    // makes a start vertex.
    VERTEX* const start = coedge_ ? coedge_->end() : make_vertex(piece->start);
    if (!loop_) add_loop(face_, loop_ = new LOOP);
    // A single piece whose ends coincide is a closed edge and has one vertex for both.
    bool const whole_ring = closes && !coedge_ && same_point(piece->start->point(), piece->end->point());
    // The closing edge of several goes back to the vertex of the first, which shuts the ring
    // without a gap. For three edges, the first makes two vertices, the second one and the third
    // none.
    VERTEX* const end = closes ? (coedge_      ? first_->start()
                                  : whole_ring ? start
                                               : make_vertex(piece->end))
                               : make_vertex(piece->end);
    add_along(piece, start, end);
    name_vertex(start, piece->start);
    name_vertex(end, piece->end);
    made_.push_back({piece, coedge_});
  }

  void add_along(blend_seg const* piece, VERTEX* start, VERTEX* end) {
    // A cross curve is made for this call and owned here, while a spring's curve belongs to its
    // support. The plain pointer path serves for both, so section must live to the end of the
    // method. A piece of neither kind gets an edge without a curve.
    std::unique_ptr<bl_point_curve> section;
    bl_point_curve const* path = nullptr;
    if (piece->spring()) {
      path = piece->support->point_curve.get();
    } else if (piece->cross()) {
      section = static_cast<cross_seg const*>(piece)->cross_point_curve(att_);
      path = section.get();
    }
    // The same flag turns the edge curve and its pcurve, so that they keep running the same way.
    bool const negate = piece->spring() && piece->support->reversed;
    coedge_ = build_edge(start, end, path ? path->cur() : nullptr, negate, coedge_, loop_);
    if (!first_) first_ = coedge_;
    auto* const segment = new ATT_BL_SEG(coedge_, piece->start, piece->end, convexity_);
    if (path) describe(piece, segment, *path, negate);
    if (bl_new_capping.on()) {
      new ATT_CAP_INFO(coedge_->partner(), piece->spring() ? piece->support->lateral_face() : nullptr, /*univex=*/false,
                       /*external=*/true);
    }
  }

  void describe(blend_seg const* piece, ATT_BL_SEG* segment, bl_point_curve const& path, bool negate) {
    if (std::unique_ptr<pcurve> image = path.pp_pcur().pcur()) {
      if (negate) image->negate();
      // PCURVE is made from a copy, and the image itself is freed at the end of the block.
      coedge_->set_geometry(new PCURVE(*image));
    }
    if (!piece->cross()) return;
    QELposition reference, spine;
    QELunit_vector normal;
    // The section is evaluated at the start contact alone, and the normal is turned if that
    // contact's support is reversed.
    att_->geometry()->eval_xcrv_info(piece->start, reference, spine, normal);
    segment->set_cross_info(reference, spine, piece->start->support()->reversed ? -normal : normal);
  }

  // The two sides of a cut that closes a ring are one edge.
  void pair_up(std::vector<blend_seg*> const& pieces) {
    for (auto const& [piece, coedge] : made_) {
      if (!piece->partner() || std::ranges::find(pieces, piece->partner()) == pieces.end()) continue;
      auto const other = std::ranges::find(made_, piece->partner(), &made_edge::piece);
      // The partner may have no edge here, being a point. Only one of two partners gets the link:
      // if A comes first, A's mate is set to B's coedge, and B then finds A mated and is passed
      // over.
      if (other == made_.end() || find_seg_attrib(other->coedge)->mate) continue;
      find_seg_attrib(coedge)->mate = other->coedge;
    }
  }

  struct made_edge {
    blend_seg const* piece;
    COEDGE* coedge;
  };

  ATT_BL_ENT const* att_;
  FACE* face_;
  bl_convexity convexity_;
  LOOP* loop_ = nullptr;
  COEDGE* first_ = nullptr;
  COEDGE* coedge_ = nullptr;
  int n_edges_ = 0;
  std::vector<made_edge> made_;
};

}  // namespace

void bl_segment::make_topology() {
  std::vector<blend_seg*> const boundary = chains.front()->pieces();
  // This holds for an empty chain too. Past this check there is at least one edge, without which
  // build would have no coedge to close.
  if (std::ranges::all_of(boundary, [](blend_seg const* piece) { return piece->point(); })) {
    tvx_sys_error(TVX_INCONS_SEGMS);
  }
  auto* const face = new FACE;
  // The face is built in a body of its own, so that mates can be sought between it and the sheet
  // before they are joined.
  auto* const body = new BODY(new LUMP(new SHELL(face)));
  ring_builder(att, face).build(boundary);
  face->set_geometry(make_surface(att->geometry()->sf()));
  bl_convexity const convexity = convexity_of(att);
  new ATTRIB_EXPBLEND(face, att,
                      convexity == bl_convex    ? bl_ed_convex
                      : convexity == bl_concave ? bl_ed_concave
                                                : bl_ed_undefined);
  // These are the faces behind the new one, reached through the partners. They are entered with
  // the delete list.
  for (COEDGE const* coedge : coedges_of(face)) add_del_att(coedge->partner()->face(), att->delete_list());
  hunt_for_mates(body, att->sheet_body(), att, nullptr);
  stitch_blend_face_to_sheet(face, att->sheet_body());
  // The body was only a holder for the new face, so it goes last, after the stitching.
  delete_body(body);
}

}  // namespace qel
