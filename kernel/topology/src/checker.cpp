/*
 * Checks a body in stages and gathers the faults into a report. The links come first, then edge
 * geometry, loops, face clashes and the nesting of shells. A stage that leaves the log unclean
 * ends the check, so later stages can rely on what earlier ones established. Messages name an
 * entity by its type and its place among the body's entities of that type. A separate entry point
 * looks for clashes among given faces and marks them with vertices.
 */
#include "kernel/topology/checker.hpp"

#include <algorithm>
#include <ostream>
#include <sstream>

#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/face_clashes.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/src/fault_log.hpp"

namespace qel {

namespace {

// One mistake can put every entity of a body at fault.
constexpr std::size_t most_faults = 100;

std::string geometry_of(ENTITY const* entity) {
  // An empty string stands for no geometry to speak of, and name_of then leaves out the brackets.
  if (auto const* face = entity_cast<FACE>(entity); face && face->geometry())
    return face->geometry()->equation().type_name();
  if (auto const* edge = entity_cast<EDGE>(entity); edge && edge->geometry())
    return edge->geometry()->equation().type_name();
  return {};
}

// One search over all the faces comes first. The face by face search is a fallback for when that
// one fails.
void check_clashes(std::vector<FACE*> const& faces, fault_log& log) {
  std::vector<face_clash> clashes;
  bool const examined = trap_errors([&] { clashes = find_face_clashes(faces); }).ok();
  for (face_clash const& clash : clashes)
    log.add(fault_kind::faces_intersect, clash.face, "cuts into", clash.other, clash.where);
  if (examined) return;
  // Which face it is shows when each is tried alone.
  for (FACE* face : faces) {
    ENTITY_LIST const suspect{face};
    // The clashes found here are dropped, as this run serves to tie an error to a face.
    log.examine(face, [&] { find_face_clashes(faces, &suspect); });
  }
}

}  // namespace

std::string as_text(double number) {
  std::ostringstream text;
  // The stream's default precision keeps six significant digits, so 0.1234567 reads 0.123457.
  text << number;
  return text.str();
}

void fault_log::add(fault_kind kind, ENTITY const* entity, std::string const& complaint, ENTITY const* other,
                    std::optional<QELposition> where) {
  // Once 100 faults are held, further ones are dropped before any work goes into naming them.
  if (report_.faults.size() >= most_faults) return;
  std::string message = name_of(entity) + " " + complaint;
  if (other) message += " " + name_of(other);
  if (where) message += ", at " + as_text(where->x()) + " " + as_text(where->y()) + " " + as_text(where->z());
  report_.faults.push_back({kind, entity, other, where, std::move(message)});
}

std::string fault_log::name_of(ENTITY const* entity) {
  if (!entity) return "a null body";
  int const type = entity->identity(1);
  // A type is numbered when it is first mentioned and the list is kept, so later messages count in
  // the same order.
  auto numbering = std::ranges::find(numberings_, type, &std::pair<int, ENTITY_LIST>::first);
  if (numbering == numberings_.end()) {
    // The insertion may move the stored pairs, so the iterator must be taken anew from its result.
    numbering = numberings_.insert(numbering, {type, {}});
    get_entities_of_type(type, body_, numbering->second);
  }
  std::string name = entity->type_name();
  if (int const index = numbering->second.lookup(entity); index >= 0) name += " " + std::to_string(index);
  // A lost entity is described as such without its geometry being read.
  if (std::string const shape = entity->is_lost() ? "lost" : geometry_of(entity); !shape.empty())
    name += " (" + shape + ")";
  return name;
}

bool check_report::has(fault_kind kind) const { return std::ranges::count(faults, kind, &body_fault::kind) > 0; }

std::string check_report::text() const {
  std::string lines;
  for (body_fault const& fault : faults) lines += fault.message + "\n";
  return lines;
}

std::ostream& operator<<(std::ostream& out, check_report const& report) { return out << report.text(); }

check_report check_body_validity(BODY const* body, check_level level) {
  fault_log log(body, fault_log::errors::logged);
  check_links(body, log);
  if (!log.clean() || level == check_level::topology) return log.report();

  check_geometry(edges_of(body), log);
  if (!log.clean()) return log.report();
  std::vector<FACE*> const faces = faces_of(body);
  for (FACE const* face : faces) log.examine(face, [&] { check_loops(face, log); });
  if (!log.clean() || level == check_level::geometry) return log.report();

  check_clashes(faces, log);
  // Nesting is examined only if no faces clash.
  if (log.clean()) log.examine(body, [&] { check_shell_nesting(body, log); });
  return log.report();
}

// The faces are checked before any search begins. They are then searched owner by owner, so faces
// with different owners are not compared. The count stays 0 if an error cuts the work short, and
// otherwise matches the number of vertices made as markers.
outcome api_check_list_ff_ints(std::span<FACE* const> faces, ENTITY_LIST& markers, int& count, OrvoOptions* options) {
  count = 0;
  return api_frame("api_check_list_ff_ints", options, [&] {
    ENTITY_LIST suspects, owners;
    for (FACE* face : faces) {
      check_face(face);
      suspects.add(face);
      owners.add(get_owner(face));
    }
    std::vector<face_clash> clashes;
    for (ENTITY const* owner : owners)
      std::ranges::copy(find_face_clashes(faces_of(owner), &suspects), back_inserter(clashes));
    for (face_clash const& clash : clashes) markers.add(new VERTEX(new APOINT(clash.where)));
    count = static_cast<int>(clashes.size());
  });
}

}  // namespace qel
