#include "kernel/boolean/src/face_selection.hpp"

#include <unordered_map>
#include <unordered_set>

#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/src/imprint.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Stronger evidence overrides weaker; equally strong evidence must agree.
// Doubtful is what a short edge says of any face there, where some two of the faces run together along it.
enum class evidence { none, slight, doubtful, geometry, free_edge, confirmed };

struct verdict {
  evidence strength = evidence::none;
  bool keep = false;
  bool discard = false;

  void add(verdict const& other) {
    if (other.strength > strength) *this = other;
    if (other.strength != strength) return;
    keep = keep || other.keep;
    discard = discard || other.discard;
  }
};

bool is_short(EDGE const* edge) {
  constexpr double short_length = 10.0;  // in QELresfit
  return edge->start() != edge->end() &&
         distance(edge->start()->position(), edge->end()->position()) <= short_length * QELresfit;
}

// Whether the face parts from one of the other body's by no more than this over the length of the short edge, which
// then cannot tell which is in front. They may have crossed beside it, and only seem to do so here.
bool parts_slowly(FACE const* face, seam const& along, body_side side, double gap) {
  EDGE const* const edge = along.members.front().edge;
  double const length = distance(edge->start()->position(), edge->end()->position());
  QELposition const middle = edge_mid_pos(edge);
  QELunit_vector const normal = sg_get_face_normal(face, middle);
  for (seam::member const& member : along.members) {
    if ((&member == &along.members.front()) == (side == blank_side)) continue;
    for (COEDGE const* coedge : coedges_of(member.edge)) {
      if (biparallel(normal, sg_get_face_normal(coedge->face(), middle), gap / length)) return true;
    }
  }
  return false;
}

// Whether any two faces run together along the edge, so that it may lie anywhere between them. Then a third face may
// seem to begin on the wrong side of the other body. A round that touches a plane at one end of the edge, and is as far
// from it as the resolution in the middle, leans by four times that over the length there.
bool is_vague(seam const& along) {
  constexpr double lean = 4.0;
  return std::ranges::any_of(coedges_of(along.members.front().edge), [&](COEDGE const* coedge) {
    return parts_slowly(coedge->face(), along, blank_side, lean * QELresabs);
  });
}

bool lies_in_other(ATTRIB_INTCOED const* record) {
  return record->face_rel() == face_body_symmetric || record->face_rel() == face_body_antisymmetric;
}

evidence strength_along(FACE const* face, seam const& along, body_side side) {
  if (!is_short(along.members.front().edge)) return evidence::geometry;
  if (parts_slowly(face, along, side, QELresabs)) return evidence::slight;
  return is_vague(along) ? evidence::doubtful : evidence::geometry;
}

class face_selector {
 public:
  face_selector(std::vector<seam> const& seams, BOOL_TYPE type) : type_(type) {
    for (seam const& each : seams) hear(each);
  }

  face_selection select(BODY const* tool, shell_lump const* shells) {
    std::unordered_map<SHELL const*, bool> shell_fates;
    for (shell_lump const& entry : records_of(shells)) {
      std::optional<bool> const kept = is_kept(entry.relation, entry.of_blank ? blank_side : tool_side, type_);
      if (!kept) continue;
      shell_fates[entry.shell] = *kept;
      if (*kept != entry.of_blank) selection_.whole_shells = true;
      if (!*kept && entry.of_blank) selection_.discarded.add(faces_of(entry.shell));
    }
    for (FACE* face : blank_faces_.array<FACE>()) {
      if (verdicts_[face].discard) settle_region(face, blank_side, true);
    }
    for (FACE* face : faces_of(tool)) settle_region(face, tool_side, shell_fates[face->shell()]);
    return std::move(selection_);
  }

 private:
  void vote(FACE const* face, evidence strength, bool keep) { verdicts_[face].add({strength, keep, !keep}); }

  void hear(seam const& along) {
    seam::member const& last = along.members.back();
    COEDGE const* const free_coedge =
        along.members.size() == 2 && !last.edge->coedge()->partner() ? last.edge->coedge() : nullptr;
    for (seam::member const& member : along.members) {
      body_side const side = &member == &along.members.front() ? blank_side : tool_side;
      barriers_.insert(member.edge);
      for (COEDGE const* coedge : coedges_of(member.edge)) {
        if (side == blank_side) blank_faces_.add(coedge->face());
        ATTRIB_INTCOED const* const record = find<ATTRIB_INTCOED>(coedge);
        bool const confirmed = record && record->face_conf() == face_body_confirmed;
        if (free_coedge && !confirmed) {
          bool const same_way = coedge->sense() == (free_coedge->sense() != last.reversed);
          vote(coedge->face(), evidence::free_edge, side == tool_side || !same_way);
        } else if (std::optional<bool> const kept = record ? is_kept(record->face_rel(), side, type_) : std::nullopt) {
          vote(coedge->face(),
               confirmed               ? evidence::confirmed
               : lies_in_other(record) ? evidence::geometry
                                       : strength_along(coedge->face(), along, side),
               *kept);
        }
      }
    }
  }

  void settle_region(FACE* seed, body_side side, bool kept_by_default) {
    if (!settled_.insert(seed).second) return;
    std::vector<FACE*> faces{seed};
    verdict total;
    for (std::size_t i = 0; i < faces.size(); ++i) {
      if (auto const found = verdicts_.find(faces[i]); found != verdicts_.end()) total.add(found->second);
      for (COEDGE const* coedge : coedges_of(faces[i])) {
        FACE* const neighbour = coedge->partner() ? coedge->partner()->face() : nullptr;
        if (neighbour && !barriers_.contains(coedge->edge()) && settled_.insert(neighbour).second)
          faces.push_back(neighbour);
      }
    }
    if (total.keep && total.discard) sys_error(BOOL_INCONSISTENT_RELATIONS);
    if (!(total.strength == evidence::none ? kept_by_default : total.keep)) {
      selection_.discarded.add(faces);
    } else if (side == tool_side) {
      selection_.adopted.insert(selection_.adopted.end(), faces.begin(), faces.end());
    }
  }

  BOOL_TYPE type_;
  std::unordered_set<EDGE const*> barriers_;
  std::unordered_map<FACE const*, verdict> verdicts_;
  ENTITY_LIST blank_faces_;
  std::unordered_set<FACE const*> settled_;
  face_selection selection_;
};

}  // namespace

std::vector<seam> seams_of(ENTITY_LIST const& listed_edges) {
  std::vector<seam> seams;
  for (EDGE* edge : listed_edges.array<EDGE>()) {
    seam& along = seams.emplace_back();
    along.members.push_back({edge, false});
    for (ATTRIB_INTEDGE const* record : attribs_of<ATTRIB_INTEDGE>(edge))
      along.members.push_back({record->tool_edge(), record->reversed()});
    if (along.members.size() < 2) sys_error(BOOL_INCONSISTENT_GRAPH);
  }
  return seams;
}

face_selection select_faces(BODY const* tool, std::vector<seam> const& seams, shell_lump const* shells,
                            BOOL_TYPE type) {
  return face_selector(seams, type).select(tool, shells);
}

}  // namespace qel
