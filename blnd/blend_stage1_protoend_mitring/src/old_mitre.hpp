// The older mitre, used while the option `new_mitre` is off. It treats one sheet at a time.
#pragma once

namespace qel {

class segend;

// Cuts the end of this sheet against the other. Unless `joined` is set, the other is then cut by a second call.
bool mitre_sheet_end(segend* this_segend, segend* other_segend, bool& joined);

}  // namespace qel
