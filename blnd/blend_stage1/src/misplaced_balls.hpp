// Balls that come to rest where no blend of their edge belongs: past its ends, or on what ends the blend.
#pragma once

namespace qel {

class ATTRIB_FFBLEND;
class ENTITY;
class QELposition;

// Given what the ball rests on. Less is asked if the caller has chosen the section, and knows what lies there.
bool is_misplaced(ATTRIB_FFBLEND& att, ENTITY const* first, ENTITY const* second, QELposition const& centre,
                  bool in_any_section);

}  // namespace qel
