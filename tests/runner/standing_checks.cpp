/*
 * Holds the checks that apply to whatever a scenario does: that a body is valid, that no
 * attributes or entities are left over, that the blends were made, that a failure names its entity
 * and that a body survives saving. Each such check returns a complaint, or an empty text when all
 * is well. middles_of has to run before the blends are made, because check_blends_made later
 * compares the body with what it noted. The rest counts tolerant entities and kinds of surface,
 * and writes down the global settings so that two moments can be compared.
 */
#include "tests/runner/standing_checks.hpp"

#include <array>
#include <cmath>
#include <sstream>
#include <string_view>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_imprint/instruction_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/base/messages/model.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/healing/aggregate_attributes.hpp"
#include "kernel/healing/entity_attributes.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"

namespace qel {

namespace scenarios {
namespace {

// Follows references from the entities given to all that they lead to. The list grows while it is
// walked, so what is added is scanned in its turn, until nothing new turns up.
void add_all_reached(ENTITY_LIST& entities) {
  for (ENTITY* entity : entities) {
    entity->copy_scan(entities, SCAN_COPY);
    entities.add(attribs_of(entity));
    // A curve that the coedge made for itself is kept, but not copied.
    if (auto const* tolerant = entity_cast<TCOEDGE>(entity)) entities.add(tolerant->get_3D_curve());
  }
}

bool is_of_family(ENTITY const* entity, std::string_view identifier) {
  // Goes up through the base types, so an attribute derived from a blend attribute belongs to the
  // family as well.
  for (entity_type const* type = &entity->type(); type; type = type->parent) {
    if (type->identifier == identifier) return true;
  }
  return false;
}

// A fix leaves the names of the sequences into which it divided a request, and of edges that a vertex blend crossed.
bool is_lasting_mark(ENTITY const* entity) {
  auto const* mark = entity_cast<ATTRIB_GEN_NAME>(entity);
  return mark && (mark->name().starts_with("seq") || mark->name() == "Intersecting Blend Edge" ||
                  mark->name() == "Extra VBlend Face");
}

// Healing leaves its records on the body, and on the faces and edges that it has looked at.
bool is_of_healing(ENTITY const* entity) {
  return is_a<ATTRIB_RQ_AGGR>(entity) || is_a<ATTRIB_RQ_ENT_GEOMBUILD_FACE>(entity) ||
         is_a<ATTRIB_RQ_ENT_GEOMBUILD_EDGE>(entity);
}

auto topology_counts(BODY const* body) {
  return std::array{lumps_of(body).size(),   shells_of(body).size(), faces_of(body).size(),   loops_of(body).size(),
                    coedges_of(body).size(), edges_of(body).size(),  vertices_of(body).size()};
}

// For each middle, counts the sharp edges that run along the old edge there. One that merely
// crosses it touches the middle but neither of the points beside it, and does not count.
std::vector<std::ptrdiff_t> count_sharp_edges_along(std::span<edge_middle const> middles,
                                                    std::vector<EDGE*> const& edges) {
  // Much tighter than the tolerance for equal points, so that an edge which just passes nearby is
  // not taken for the old one.
  double const touching = QELresabs / 10;
  std::vector<std::ptrdiff_t> counts(middles.size());
  for (EDGE const* edge : edges) {
    QELbox const box = get_edge_box(edge);
    for (std::size_t i = 0; i < middles.size(); ++i) {
      // The box is a cheap test that spares most edges the search for the closest point.
      if (!(box >> middles[i].position) || !is_sharp(edge)) continue;
      auto const is_on = [&](QELposition const& point) {
        return closest_point_on_edge(edge, point).distance < touching;
      };
      // One neighbour is enough, since the remaining edge may end or be split close to the middle.
      counts[i] += is_on(middles[i].position) && std::ranges::any_of(middles[i].beside, is_on);
    }
  }
  return counts;
}

}  // namespace

// A failed blend should name an entity of the body it was tried on. Errors that belong to the
// interface or to the geometry module are excused from this, but a lost entity is a complaint in
// any case.
std::string check_culprit(BODY const* body, outcome const& failure) {
  int const code = failure.error_number();
  if (code == MODEL_LOST_ENTITY) return "a stage used an entity that it had lost";
  if (qelorvo_api_errmod.owns(code) || qelorvo_geomhusk_errmod.owns(code)) return {};
  blend_error_info const* const info = blend_error_of(failure);
  ENTITY const* const culprit = info ? info->entity0() : nullptr;
  // An entity of some other body does not count as a culprit.
  if (culprit && get_owning_body(culprit) == body) return {};
  return std::string("no entity is named by the failure, ") + find_err_ident(code);
}

std::string check_validity(BODY const* body) {
  check_report const found = check_body_validity(body);
  if (found.ok()) return {};
  // With three faults the text is the first message and "(and 2 more)".
  std::string const more = found.faults.size() > 1 ? " (and " + std::to_string(found.faults.size() - 1) + " more)" : "";
  return found.faults.front().message + more;
}

std::string check_attributes(BODY const* body, bool blends_may_remain) {
  if (annotations.on()) return {};  // They come with attributes of the kernel's own.
  // The list takes entities that may be changed, hence the cast; here they are only read.
  ENTITY_LIST entities{const_cast<BODY*>(body)};
  add_all_reached(entities);
  for (ENTITY const* entity : entities) {
    if (!is_a<ATTRIB>(entity) || is_lasting_mark(entity) || is_of_healing(entity)) continue;
    // A round of no size only serves a vertex blend. Without one nothing is made of it, and it stays on its edge.
    if (auto const* round = entity_cast<ATTRIB_CONST_ROUND>(entity); round && round->is_zero()) continue;
    if (is_ATT_BL_INST(entity)) continue;  // A wish, which is part of the model.
    bool const is_blend =
        is_of_family(entity, "blend") || is_of_family(entity, "bl_support") || is_of_family(entity, "named_by_blend");
    // Blend attributes may stay if the caller allows it, or on faces when the option asks for them
    // to be added.
    if (is_blend && (blends_may_remain || (find_option("add_bl_atts")->on() && is_FACE(entity->owner())))) continue;
    return std::string("an attribute '") + entity->type_name() + "' is left on " +
           (entity->owner() ? std::string("a ") + entity->owner()->type_name() : "nothing");
  }
  return {};
}

// Compares the number of living entities with those that the shapes lead to. `others` are the ones
// alive for other reasons. With 120 alive, 20 others and 97 reached, 3 are strays.
std::string check_no_strays(shape_stack const& shapes, long others) {
  ENTITY_LIST entities;
  for (owned_body const& shape : shapes) entities.add(shape.get());
  add_all_reached(entities);
  long const strays = live_entity_count() - others - entities.count();
  if (strays == 0) return {};
  // A negative number means that more was reached than is alive, so some reference leads to an
  // entity already deleted.
  return strays > 0 ? std::to_string(strays) + " stray entities are left alive" : "the body leads to lost entities";
}

std::vector<edge_middle> middles_of(BODY const* body, ENTITY_LIST const& edges) {
  std::vector<edge_middle> middles;
  for (EDGE const* edge : edges.array<EDGE>()) {
    // The share runs over the edge's parameter range, so 0.5 is the middle by parameter and not by
    // length.
    auto const at = [&](double share) { return edge_param_pos(edge, edge->param_range().interpolate(share)); };
    middles.push_back({at(0.5), {at(0.49), at(0.51)}});
  }
  std::vector<EDGE*> others = edges_of(body);
  // The edges to be blended are taken out, so that `bystanders` counts just the other sharp edges
  // that already run through the same place.
  std::erase_if(others, [&](EDGE const* edge) { return edges.contains(edge); });
  std::vector<std::ptrdiff_t> const counts = count_sharp_edges_along(middles, others);
  for (std::size_t i = 0; i < middles.size(); ++i) middles[i].bystanders = counts[i];
  return middles;
}

std::string check_blends_made(BODY const* body, std::span<edge_middle const> middles) {
  std::vector<std::ptrdiff_t> const counts = count_sharp_edges_along(middles, edges_of(body));
  for (std::size_t i = 0; i < middles.size(); ++i) {
    // More sharp edges than the bystanders means that the old edge is still there. If one other
    // edge lay there before, a count of 1 is fine and 2 is a complaint. Only the first such edge
    // is told.
    if (counts[i] <= middles[i].bystanders) continue;
    QELposition const& middle = middles[i].position;
    std::ostringstream text;
    text << "the edge through " << middle.x() << ' ' << middle.y() << ' ' << middle.z() << " is left unblended";
    return text.str();
  }
  return {};
}

// Compares the body with a copy that went through its saved form. `volume` is that of the original
// as the caller measured it, and the copy is freed on every way out.
std::string check_save_and_restore(BODY const* body, double volume, double accuracy) {
  owned_body const restored(restore_body_from_string(save_to_string(body)));
  if (topology_counts(restored.get()) != topology_counts(body)) return "the restored body has another topology";
  // The difference may be ten times the accuracy, relative to the volume: with 1000 and 0.001, up
  // to 10. The negated comparison also catches a volume that is NaN.
  if (!(std::abs(body_mass_properties(restored.get(), accuracy).volume - volume) <= 10 * accuracy * std::abs(volume))) {
    return "the restored body has another volume";
  }
  return {};
}

int count_tolerant(BODY const* body) {
  return static_cast<int>(std::ranges::count_if(edges_of(body), is_TEDGE) +
                          std::ranges::count_if(vertices_of(body), is_TVERTEX));
}

int count_surfaces(BODY const* body, std::string const& kind) {
  auto const kind_of = [](surface const& shape) {
    // The order matters for a shape that answers to more than one question: the first match gives
    // the name. Whatever matches none counts as a spline.
    return is_plane(&shape)      ? "plane"
           : is_cylinder(&shape) ? "cylinder"
           : is_cone(&shape)     ? "cone"
           : is_sphere(&shape)   ? "sphere"
           : is_torus(&shape)    ? "torus"
                                 : "spline";
  };
  return static_cast<int>(std::ranges::count_if(faces_of(body), [&](FACE const* face) {
    // Faces without geometry are passed over. A kind that is not among the names above gives 0.
    return face->geometry() && kind == kind_of(face->geometry()->equation());
  }));
}

std::string settings_snapshot() {
  std::ostringstream text;
  // Hexadecimal digits show a floating number exactly, so even the smallest change makes two
  // snapshots differ.
  text << std::hexfloat << QELresabs << ' ' << QELresnor << ' ' << QELresfit << ' ' << QELresmch;
  for (option_header const* option : all_options()) {
    text << ' ' << option->count() << ' ' << option->value() << ' ' << option->string();
  }
  return text.str();
}

}  // namespace scenarios

}  // namespace qel
