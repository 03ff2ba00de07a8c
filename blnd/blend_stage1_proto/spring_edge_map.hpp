// From the parameter of a blend's springs to that of its edge. Only entity-entity blends need it, and it is not built
// yet.
#pragma once

namespace qel {

class FACE;
class QELinterval;

// The parameter of the blended edge at the middle of a stretch of the proto face; false when there is none.
bool bl_suggest_rollon_entity_search_param(FACE* proto_face, QELinterval const& range, double& param);

}  // namespace qel
