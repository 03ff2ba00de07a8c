// From the parameter of a blend's springs to that of its edge, at the same cross-section.
#pragma once

#include <array>
#include <memory>
#include <optional>

namespace qel {

class ATTRIB_FFBLEND;
class BOUNDED_SURFACE;
class FACE;
class QELinterval;
class SSI;
class support_entity;
class surface;

class spring_edge_param_map {
 public:
  spring_edge_param_map(FACE const* proto_face, support_entity* first, support_entity* second);
  ~spring_edge_param_map();

  // Absent for a chamfer, and where the section does not lead to the edge.
  std::optional<double> to_switch_param(double spring_param) const;

 private:
  std::optional<double> round_switch_param(double spring_param, double radius) const;
  double param_on_edge(class QELposition const& position) const;

  FACE const* face_;
  ATTRIB_FFBLEND* blend_;
  std::array<support_entity*, 2> supports_;
  std::array<std::unique_ptr<surface>, 2> surfaces_;
  std::array<std::unique_ptr<BOUNDED_SURFACE>, 2> bounded_;
  std::unique_ptr<SSI> crossing_;  // Of the two support surfaces; null without a face-face blend on an edge.
};

// The parameter of the blended edge at the middle of a stretch of the proto face; false when there is none.
bool bl_suggest_rollon_entity_search_param(FACE* proto_face, QELinterval const& range, double& param);

}  // namespace qel
