// A mitre for ends that cannot be cut directly: both sheets are capped, and the capped faces intersected.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class COEDGE;
class ENTITY_LIST;
class ffsegment;

// The coedges are those of the blended edge, each standing for the end at which it starts. The segment, which may be
// null, has its sections renewed. False when there is nothing to mitre or the faces do not cross in one curve; the
// sheet may have been changed all the same. Raises what capping raises, unless
// `uncapped_blends_may_still_be_mitred`.
bool attempt_cap_mitre(ATTRIB_FFBLEND* blend, COEDGE* first, COEDGE* second, bool mitre_first, bool mitre_second,
                       ENTITY_LIST& del_list, ffsegment* segment = nullptr);

}  // namespace qel
