// After the imprint the two bodies have the same edges wherever they meet. One would discard the unwanted faces and
// join each such edge to its counterpart. But where both bodies keep their faces they only touch, and stay apart. And
// until all is done, a vertex does not lead to all of its edges.
#include <algorithm>
#include <array>
#include <unordered_map>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/version.hpp"
#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/boolean/src/disjoint_sets.hpp"
#include "kernel/boolean/src/face_selection.hpp"
#include "kernel/boolean/src/imprint.hpp"
#include "kernel/boolean/src/shell_grouping.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/partner_ring.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/face_clashes.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

void move_ends(EDGE* edge, VERTEX const* from, VERTEX* to) {
  if (edge->start() == from) edge->set_start(to);
  if (edge->end() == from) edge->set_end(to);
}

// Whether the faces round the start of a coedge close up there, and all edges leave it on one side of a plane, if not
// along that.
bool keeps_to_one_side(COEDGE const* coedge, QELunit_vector const& normal) {
  QELinterval rises(0.0);
  COEDGE const* around = coedge;
  do {
    rises |= dot(coedge_start_dir(around), normal);
    around = around->previous()->partner();
  } while (around && around != coedge);
  return around && (rises.start_pt() > -QELresnor || rises.end_pt() < QELresnor);
}

// Fans of faces that only share a point get a vertex each. The two ends of a closed edge may be in different fans.
void record_fans(VERTEX* vertex, ENTITY_LIST const& edges) {
  auto const end_index = [&](COEDGE const* coedge, bool at_start) {
    return 2 * edges.lookup(coedge->edge()) + (at_start == coedge->sense());
  };
  disjoint_sets ends(2 * edges.count());
  for (ENTITY const* edge : edges) {
    for (COEDGE const* coedge : coedges_of(edge)) {
      if (coedge->start() != vertex) continue;
      if (!edges.contains(coedge->previous()->edge())) sys_error(BOOL_INCONSISTENT_GRAPH);
      ends.join(end_index(coedge, true), end_index(coedge->previous(), false));
    }
  }

  VERTEX* own = nullptr;
  for (std::vector<int> const& fan : ends.classes()) {
    auto* const first = static_cast<EDGE*>(edges[fan.front() / 2]);
    if ((fan.front() % 2 ? first->end() : first->start()) != vertex) continue;
    own = own ? vertex_like(vertex) : vertex;
    own->set_edge(first);
    if (own == vertex) continue;
    for (int const end : fan) {
      auto* const edge = static_cast<EDGE*>(edges[end / 2]);
      QELinterval const range = edge->param_range();
      end % 2 ? edge->set_end(own) : edge->set_start(own);
      edge->set_param_range(range);
    }
    split_attrib(vertex, own);
  }
}

// A single-sided plane, which counts as a solid but is only ever intersected with chosen faces.
bool is_half_space(BODY const* body) {
  std::vector<FACE*> const faces = faces_of(body);
  return is_PLANE(faces.front()->geometry()) &&
         std::ranges::all_of(faces, [&](FACE const* face) { return face->geometry() == faces.front()->geometry(); });
}

// Where an edge has lost the face that gave it its direction, it takes that of the edge that is joined to it. The two
// curves may only run within the resolution of each other. Before version 17, the blank's stayed.
bool takes_joined_curve(EDGE const* kept, EDGE const* going) {
  return version_at_least(17, 0, 0) && is_STRAIGHT(kept->geometry()) && is_ELLIPSE(going->geometry());
}

// While faces go and edges are joined, vertices cannot be trusted to lead to their edges. So their edges are listed
// beforehand, and what is left is sorted out at the end.
class sewer {
 public:
  sewer(BODY* tool, BODY* blank, ENTITY_LIST& listed) : tool_(tool), blank_(blank), listed_(listed) {}

  void run(shell_lump const* shells, BOOL_TYPE type, swallowed_test const& test) {
    seams_ = seams_of(listed_);
    selection_ = select_faces(tool_, seams_, shells, type);
    check_closure();
    check_swallowed_faces(test);
    list_vertices();
    bool const pinched =
        std::ranges::any_of(vertices_.array<VERTEX>(), [](VERTEX const* vertex) { return vertex->count_edges() > 1; });
    discard_faces();
    for (FACE* face : selection_.adopted) adopt(face, type == SUBTRACTION);
    for (seam const& each : seams_) sew(each);
    take_sides();
    for (ENTITY* edge : lost_edges_) {
      listed_.remove(edge);
      edge->lose();
    }
    settle_vertices();
    lose_tool();
    regroup_shells(blank_, cut_shells_, selection_.adopted, listed_.array<EDGE>(), selection_.whole_shells, pinched);
  }

 private:
  bool stays(COEDGE const* coedge) const { return !selection_.discarded.contains(coedge->face()); }

  void check_closure() const {
    bool open = false;
    ENTITY_LIST seam_edges;
    for (seam const& each : seams_) {
      std::ptrdiff_t count = 0;
      for (seam::member const& member : each.members) {
        seam_edges.add(member.edge);
        count += std::ranges::count_if(coedges_of(member.edge), [&](COEDGE const* coedge) { return stays(coedge); });
      }
      if (count == 3) sys_error(BOOL_NON_MANIFOLD);
      open = open || count == 1;
    }
    for (FACE const* face : selection_.adopted) {
      for (COEDGE const* coedge : coedges_of(face))
        open = open || (!coedge->partner() && coedge->edge()->geometry() && !seam_edges.contains(coedge->edge()));
    }
    if (open && is_solid_body(blank_)) sys_error(BOOL_OPEN_RESULT);
  }

  // A support that the sheet's blends use up exactly. Their springs lie on its surface, and may run along its edges. An
  // edge that only lies where the surface goes on beyond the face does not count.
  bool carries_the_sheet(FACE const* face) const {
    if (!face->geometry()) return false;
    surface const& shape = face->geometry()->equation();
    QELbox const box = get_face_box(face);
    auto const lies_on_face = [&](EDGE const* edge) {
      if (!edge->geometry() || !get_edge_box(edge).overlaps(box, QELresfit)) return false;
      std::array<QELposition, 4> points;
      std::ranges::transform(std::array{0.1, 0.4, 0.7, 1.0}, points.begin(), [&](double share) {
        return edge_param_pos(edge, edge->param_range().interpolate(share));
      });
      auto const is_on_surface = [&](QELposition const& point) {
        return same_point(shape.find_foot(point).point, point, QELresfit);
      };
      auto const is_on_face = [&](QELposition const& point) {
        return same_point(find_cls_ptto_face(point, face), point, QELresfit);
      };
      // The face may be short beside the spring.
      auto const is_along = [&](EDGE const* side) {
        return side->geometry() &&
               closest_point_on_edge(edge, edge_param_pos(side, side->param_range().mid_pt())).distance < QELresfit;
      };
      return std::ranges::all_of(points, is_on_surface) &&
             (std::ranges::any_of(points, is_on_face) || std::ranges::any_of(edges_of(face), is_along));
    };
    // Where springs from all sides just meet, all that is left of it is a point.
    auto const touches_at_start = [&](COEDGE const* coedge) {
      QELposition const& point = coedge->start()->position();
      return box.contains(point, QELresfit) && same_point(find_cls_ptto_face(point, face), point, QELresfit) &&
             keeps_to_one_side(coedge, shape.find_foot(point).normal);
    };
    return std::ranges::any_of(selection_.adopted, [&](FACE const* adopted) {
      return get_face_box(adopted).overlaps(box, QELresfit) &&
             (std::ranges::any_of(edges_of(adopted), lies_on_face) ||
              std::ranges::any_of(coedges_of(adopted), touches_at_start));
    });
  }

  // Records may have told the first stage that a sheet meets no other faces. A blind hole whose mouth is discarded goes
  // with it, which is right only if it does not reach through the sheet.
  void check_swallowed_faces(swallowed_test const& test) const {
    ENTITY_LIST on_seams, swallowed;
    for (seam const& each : seams_) {
      for (seam::member const& member : each.members) on_seams.add(member.edge);
    }
    auto const is_on_seam = [&](COEDGE const* coedge) { return on_seams.contains(coedge->edge()); };
    for (FACE* face : selection_.discarded.array<FACE>()) {
      if (get_owning_body(face) != blank_ || std::ranges::any_of(coedges_of(face), is_on_seam)) continue;
      if (!carries_the_sheet(face)) swallowed.add(face);
    }
    if (is_solid_body(tool_) && !is_half_space(tool_)) return;
    if (!swallowed.empty()) {
      std::vector<FACE*> faces = swallowed.array<FACE>();
      faces.insert(faces.end(), selection_.adopted.begin(), selection_.adopted.end());
      if (!find_face_clashes(faces, &swallowed).empty()) sys_error(BOOL_INCONSISTENT_RELATIONS);
    }
    if (test) test({swallowed, selection_.discarded, selection_.adopted});
  }

  // The blank's come first, and so survive fusing.
  void list_vertices() {
    auto const list_ends = [&](EDGE const* edge) {
      vertices_.add(edge->start());
      vertices_.add(edge->end());
    };
    for (seam const& each : seams_) {
      list_ends(each.members.front().edge);
      for (FACE const* face : faces_of(each.members.front().edge)) cut_shells_.add(face->shell());
    }
    for (ENTITY const* face : selection_.discarded) {
      if (get_owning_body(face) != blank_) continue;
      cut_shells_.add(face->owner());
      for (COEDGE const* coedge : coedges_of(face)) list_ends(coedge->edge());
    }
    for (VERTEX const* vertex : vertices_.array<VERTEX>()) edges_at_.push_back(edges_around(vertex));
    for (EDGE* edge : edges_of(tool_)) {
      list_ends(edge);
      edges_at_.resize(vertices_.count());
      edges_at_[vertices_.lookup(edge->start())].push_back(edge);
      if (edge->end() != edge->start()) edges_at_[vertices_.lookup(edge->end())].push_back(edge);
    }
  }

  void discard_faces() {
    std::unordered_map<ENTITY const*, int> going;
    for (ENTITY const* face : selection_.discarded) ++going[face->owner()];
    for (SHELL* shell : cut_shells_.array<SHELL>()) unlink_discarded(shell, going[shell]);

    ENTITY_LIST edges;
    for (ENTITY const* face : selection_.discarded) edges.add(edges_of(face));
    for (EDGE* edge : edges.array<EDGE>()) {
      std::vector<COEDGE*> coedges = coedges_of(edge);
      std::erase_if(coedges, [&](COEDGE const* coedge) { return !stays(coedge); });
      set_partner_ring(edge, coedges);
      if (coedges.empty()) lost_edges_.add(edge);
    }
    for (ENTITY* face : selection_.discarded) {
      for (LOOP* loop : loops_of(face)) {
        for (COEDGE* coedge : coedges_of(loop)) coedge->lose();
        loop->lose();
      }
      face->lose();
    }
  }

  void unlink_discarded(SHELL* shell, int count) const {
    FACE* previous = nullptr;
    for (FACE* face = shell->face(); face && count > 0; face = face->next()) {
      if (!selection_.discarded.contains(face)) {
        previous = face;
        continue;
      }
      --count;
      previous ? previous->set_next(face->next()) : shell->set_face(face->next());
    }
  }

  void adopt(FACE* face, bool reverse) {
    if (reverse) reverse_face(face);
    lose_attribs<ATTRIB_FACEINT>(face);
    face->set_shell(nullptr);
    face->set_next(nullptr);
    for (COEDGE* coedge : coedges_of(face)) {
      if (!coedge->edge()->geometry() && !coedge->partner() && coedge->next() != coedge) close_up(coedge);
    }
  }

  // A side of a face that has shrunk to a point has no counterpart to be sewn to.
  void close_up(COEDGE* coedge) {
    coedge->previous()->set_next(coedge->next());
    coedge->next()->set_previous(coedge->previous());
    if (coedge->loop()->start() == coedge) coedge->loop()->set_start(coedge->next());
    fused_.emplace_back(coedge->start(), coedge->end());
    lost_edges_.add(coedge->edge());
    coedge->lose();
  }

  // Where each body keeps both its faces they only touch, and stay apart.
  void sew(seam const& along) {
    std::vector<seam::member> loose;
    for (seam::member const& member : along.members) {
      COEDGE const* const coedge = member.edge->coedge();
      if (!coedge) continue;
      if (!coedge->partner()) loose.push_back(member);
      listed_.add(member.edge);
    }
    if (loose.size() == 2) join(loose[0].edge, loose[1].edge, loose[0].reversed != loose[1].reversed);
  }

  void join(EDGE* kept, EDGE* going, bool reversed) {
    COEDGE* const moved = going->coedge();
    if ((moved->sense() != reversed) == kept->coedge()->sense()) sys_error(BOOL_INCONSISTENT_RELATIONS);
    fused_.emplace_back(kept->start(), reversed ? going->end() : going->start());
    fused_.emplace_back(kept->end(), reversed ? going->start() : going->end());
    merge_attrib(kept, going);

    QELinterval const old_range = moved->param_range();
    bool const same_curve = kept->geometry() == going->geometry();
    if (takes_joined_curve(kept, going)) {
      relative_sense const sense = (going->sense() == REVERSED) != reversed ? REVERSED : FORWARD;
      kept->set_geometry(going->geometry());
      kept->set_sense(sense);
      joined_.push_back({kept->coedge(), QELinterval()});
    }
    moved->set_edge(kept);
    moved->set_sense(moved->sense() != reversed);
    if (auto* const tolerant = entity_cast<TCOEDGE>(moved)) tolerant->set_param_range(NULL_REF);
    set_partner_ring(kept, std::array{kept->coedge(), moved});
    going->set_coedge(nullptr);
    lost_edges_.add(going);
    joined_.push_back({moved, same_curve ? old_range : QELinterval()});
  }

  // A body may hold solids beside sheets, so each adopted face becomes as the blank is where it was sewn on.
  void take_sides() {
    ENTITY_LIST waiting(selection_.adopted);
    ENTITY_LIST settled;
    auto const take_from = [&](FACE* face, FACE const* model) {
      face->set_sides(model->sides());
      face->set_cont(model->cont());
      waiting.remove(face);
      settled.add(face);
    };
    for (FACE* face : selection_.adopted) {
      for (COEDGE const* coedge : coedges_of(face)) {
        FACE const* const beside = coedge->partner() ? coedge->partner()->face() : nullptr;
        if (waiting.contains(face) && beside && !waiting.contains(beside) && !settled.contains(beside))
          take_from(face, beside);
      }
    }
    for (ENTITY const* face : settled) {
      for (COEDGE const* coedge : coedges_of(static_cast<FACE const*>(face))) {
        FACE* const beside = coedge->partner() ? coedge->partner()->face() : nullptr;
        if (waiting.contains(beside)) take_from(beside, static_cast<FACE const*>(face));
      }
    }
  }

  void settle_vertices() {
    disjoint_sets same(vertices_.count());
    for (auto const& [first, second] : fused_) same.join(vertices_.lookup(first), vertices_.lookup(second));
    std::vector<VERTEX*> to_be_tolerant;
    for (std::vector<int> const& members : same.classes()) {
      auto* const kept = static_cast<VERTEX*>(vertices_[members.front()]);
      ENTITY_LIST edges;
      bool tolerant = false;
      for (int const index : members) {
        auto* const vertex = static_cast<VERTEX*>(vertices_[index]);
        tolerant = tolerant || is_TVERTEX(vertex);
        for (EDGE* edge : edges_at_[index]) {
          if (lost_edges_.contains(edge)) continue;
          edges.add(edge);
          if (vertex != kept) move_ends(edge, vertex, kept);
        }
        if (vertex == kept) continue;
        merge_attrib(kept, vertex);
        vertex->lose();
      }
      if (edges.empty()) {
        kept->lose();
        continue;
      }
      fans_.emplace_back(kept, std::move(edges));
      if (tolerant) to_be_tolerant.push_back(kept);
    }
    for (auto const& [vertex, edges] : fans_) record_fans(vertex, edges);
    refit_joined_coedges();
    for (VERTEX* vertex : to_be_tolerant) replace_vertex_with_tvertex(vertex)->set_update(true);
  }

  // A parameter curve has its coedge's parameter, which has changed if the edges were on different curves.
  void refit_joined_coedges() const {
    for (auto const& [coedge, old_range] : joined_) {
      if (!coedge->geometry() || coedge->param_range() != old_range) {
        coedge->set_geometry(nullptr);
        sg_add_pcurve_to_coedge(coedge);
      }
      if (auto* const edge = entity_cast<TEDGE>(coedge->edge())) edge->set_update(true);
    }
  }

  void lose_tool() const {
    for (LUMP* lump : lumps_of(tool_)) {
      for (SHELL* shell : shells_of(lump)) shell->lose();
      lump->lose();
    }
    tool_->lose();
  }

  BODY* tool_;
  BODY* blank_;
  ENTITY_LIST& listed_;
  std::vector<seam> seams_;
  face_selection selection_;
  ENTITY_LIST cut_shells_;
  ENTITY_LIST vertices_;
  std::vector<std::vector<EDGE*>> edges_at_;  // by vertex
  ENTITY_LIST lost_edges_;
  std::vector<std::pair<VERTEX*, VERTEX*>> fused_;
  std::vector<std::pair<COEDGE*, QELinterval>> joined_;
  std::vector<std::pair<VERTEX*, ENTITY_LIST>> fans_;
};

}  // namespace

void bool_stage_three(BODY* tool, BODY* blank, ENTITY_LIST& new_edges, shell_lump const* shells, BOOL_TYPE type,
                      swallowed_test const& test) {
  sewer(tool, blank, new_edges).run(shells, type, test);
}

void bool_stage_four(ENTITY_LIST& new_edges, BODY*) {
  ENTITY_LIST faces;
  for (EDGE* edge : new_edges.array<EDGE>()) {
    if (edge->is_lost()) {
      new_edges.remove(edge);
      continue;
    }
    strip_imprint_records(edge);
    faces.add(faces_of(edge));
  }
  for (ENTITY const* face : faces) lose_attribs<ATTRIB_FACEINT>(face);
  init_attrib_efint_list();
  int_graph = nullptr;
}

}  // namespace qel
