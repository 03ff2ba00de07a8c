#include "blnd/blend_stage1_protoend_reorder/open_reorder.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/open_reorder_sections.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reordered_faces.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reordered_supports.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool give_up(char const* reason) {
  QEL_TRACE(nblend_module_header, 20, "%s - returning\n", reason);
  return false;
}

class open_reorder_builder {
 public:
  open_reorder_builder(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* neighbour, bool at_end)
      : edge_(edge), att_(att), blend_{neighbour, at_end, neighbour->coedge()->face(), nullptr, {}} {}

  bool build() {
    if (!survey()) return false;
    bool const equal_rounds = std::fabs(blend_.on(true).radius - blend_.on(false).radius) < QELresabs / 3.0;
    return (equal_rounds ? roll_along_third_face() : roll_over_big_round()) &&
           (munge_attributes() || give_up("Failed to munge attributes"));
  }

 private:
  bool survey() {
    for (bool left : {true, false}) {
      open_reorder::side& side = blend_.sides[left];
      side.face = att_->side_face(left != edge_->sense);
      side.radius = reorder_radius(side.face);
      if (side.radius == 0.0) return give_up("Zero blend radii");
      side.contact = blend_.neighbour->contact(left != blend_.at_end);
      side.boundary = side.contact->sequence_coed(left == blend_.at_end);
      if (!side.boundary || !side.boundary->partner() || side.boundary->partner()->face() != side.face) {
        return give_up("Intercepted faces do not agree");
      }
    }

    std::vector<COEDGE*> others = coedges_leaving(edge_->vertex(!edge_->seq->end_node));
    std::erase_if(others, [&](COEDGE const* coedge) {
      return coedge->face() == blend_.on(true).face || coedge->face() == blend_.on(false).face;
    });
    if (others.size() != 1 || !others[0]->partner() || !others[0]->previous()->partner()) {
      return give_up("Problem with third face");
    }
    blend_.third = others[0];
    return true;
  }

  // The coedge of the third face, at the vertex, that borders on the round of that side.
  COEDGE* third_beside(bool left) const { return left == blend_.at_end ? blend_.third : blend_.third->previous(); }

  std::unique_ptr<segend> section_at(bool left, double radius, FACE* other) const {
    return make_segend(blend_.on(left).contact, radius, blend_.existing, other, blend_.at_end);
  }

  bool make_piece(bool left, double radius, section_pair const& sections, section_boundaries at_first,
                  section_boundaries at_second) {
    if (!sections.first || !sections.second) return give_up("Could not find segends");
    QEL_TRACE_ITEMS(nblend_module_header, 30, "Segends found are:", *sections.first, *sections.second, "\n");
    ffblend_geom_ptr const geom = build_one_reordered_geom(radius, sections.first.get(), sections.second.get());
    if (!geom) return give_up("Geometry no good");
    pieces_[left] = create_face(att_, geom.get(), sections.first.get(), sections.second.get(), at_first, at_second);
    return pieces_[left] || give_up("No face returned");
  }

  // The spring of a piece on the side of the neighbour.
  COEDGE*& near_spring(bool left) { return blend_.at_end ? pieces_[left].first : pieces_[left].second; }

  void move_into_sheet(bool left) const {
    move_faces_to_shell(pieces_[left].face()->shell(), blend_.existing->shell());
  }

  bool roll_along_third_face() {
    double const radius = blend_.on(true).radius;
    FACE* const third = blend_.third->face();
    section_pair const sections{section_at(true, radius, third), section_at(false, blend_.on(false).radius, third)};
    if (!make_piece(true, radius, sections, {third_beside(true)}, {third_beside(false)})) return false;
    move_into_sheet(true);
    stitch_to_spring(blend_.neighbour->coedge(), near_spring(true));
    return true;
  }

  // The smaller ball rolls between the neighbour and the larger round. Unless that takes it just to the vertex, a
  // second face is needed on the side of the smaller round.
  bool roll_over_big_round() {
    bool const small_left = std::fabs(blend_.on(true).radius) <= std::fabs(blend_.on(false).radius);
    open_reorder::side const& small = blend_.on(small_left);
    double t = 0.0;
    COEDGE const* const boundary = small.contact->sequence_coed(small_left == blend_.at_end, t);
    QELunit_vector const along = coedge_param_dir(boundary, t);
    QELvector const lead = ball_centre(small.face, small.contact->point(), small.radius) -
                           ball_centre(small.face, blend_.third->start()->position(), small.radius);
    bool const far = lead.len() > QELresabs;
    bool const ahead = !far || dot(lead, small_left == blend_.at_end ? -along : along) > 0.0;

    if (!make_pieces(small_left, far, ahead)) return false;
    if (far) stitch_pieces();
    move_into_sheet(!small_left);
    return join_to_neighbour(small_left, far && ahead);
  }

  bool make_pieces(bool small_left, bool far, bool ahead) {
    open_reorder::side const& small = blend_.on(small_left);
    open_reorder::side const& big = blend_.on(!small_left);
    COEDGE* const big_along_third = third_beside(!small_left)->partner();
    COEDGE* const big_from_vertex =
        third_beside(!small_left) == blend_.third ? big_along_third->next() : big_along_third;
    // From the small side to the big one.
    auto const make = [&](bool left, section_pair sections, section_boundaries near, section_boundaries beyond) {
      if (!small_left) std::swap(near, beyond);
      return make_piece(left, small.radius, sections, near, beyond);
    };

    std::unique_ptr<segend> junction;
    if (far) {
      section_pair sections = make_non_term_segends(blend_, small_left, ahead);
      junction =
          section_on_faces((small_left ? sections.second : sections.first).get(),
                           blend_.at_end ? blend_.existing : big.face, blend_.at_end ? big.face : blend_.existing);
      bool const made =
          ahead ? make(small_left, std::move(sections), {third_beside(small_left)}, {third_beside(!small_left)})
                : make(small_left, std::move(sections), {small.boundary, big_from_vertex}, {});
      if (!made) return false;
    } else {
      junction = section_at(small_left, small.radius, big.face);
    }

    section_pair sections{std::move(junction), section_at(!small_left, small.radius, big.face)};
    if (!small_left) std::swap(sections.first, sections.second);
    COEDGE* const at_junction = !far ? big_from_vertex : ahead ? big_along_third : nullptr;
    return make(!small_left, std::move(sections), {at_junction}, {big.boundary->partner()});
  }

  void stitch_pieces() const {
    move_faces_to_shell(pieces_[false].face()->shell(), pieces_[true].face()->shell());
    stitch_bl_coedges(pieces_[false].first->next(), pieces_[true].first->previous());
  }

  bool join_to_neighbour(bool small_left, bool both_touch) {
    // The cut starts on the left when the neighbour follows the edge.
    bool const first = both_touch ? blend_.at_end : !small_left;
    bool const last = both_touch ? !first : first;
    COEDGE* cut =
        cut_back(blend_.neighbour, near_spring(first)->end()->position(), near_spring(last)->start()->position());
    if (!cut) {
      QEL_TRACE(nblend_module_header, 30, "Failed to trim existing face\n");
      return give_up("Failed to stitch faces");
    }
    if (both_touch) {
      COEDGE* const rest = cap_split_coedge(cut, near_spring(first)->start()->position());
      stitch_to_spring(std::exchange(cut, rest), near_spring(first));
    }
    stitch_to_spring(cut, near_spring(last));
    return true;
  }

  bool munge_attributes() const {
    BODY const* const blank = get_owning_body(blend_.on(true).face);
    for (reordered_piece const& piece : pieces_) clean_non_blank_atts(piece.first, blank);

    auto const outermost = [&](bool left) { return pieces_[pieces_[left] ? left : !left]; };
    support_face* const supports = push_bare_supports(att_, blend_.on(true).face, blend_.on(false).face);
    // A piece that comes to a point on the right takes its spring there last.
    bool const left_first = outermost(false).second->next() == outermost(false).first;
    for (bool left : {left_first, !left_first}) {
      if (!add_geometry_and_atts(left ? supports : static_cast<support_face*>(supports->next()), left, edge_->sense,
                                 outermost(left).second, outermost(left).first,
                                 att_->convex() ? bl_convex : bl_concave)) {
        QEL_TRACE(nblend_module_header, 30, "Failed to add geometry and attributes to %s side of blend\n",
                  left ? "left" : "right");
        return false;
      }
    }
    adopt_reordered_faces(att_, edge_, {pieces_[false].face(), pieces_[true].face()});
    return true;
  }

  blend_edge const* edge_;
  ATTRIB_FFBLEND* att_;
  open_reorder blend_;
  reordered_piece pieces_[2];  // The right one and the left; a lone one between equal rounds counts as the left.
};

}  // namespace

bool compute_open_reordered_blend_faces(blend_edge const* edge, ATTRIB_FFBLEND* att, ATT_BL_SEG* start_seg,
                                        ATT_BL_SEG* end_seg) {
  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nReordering blend ", att, " of ", att->owner(), " at an open end\n");
  return open_reorder_builder(edge, att, end_seg ? end_seg : start_seg, end_seg != nullptr).build();
}

}  // namespace qel
