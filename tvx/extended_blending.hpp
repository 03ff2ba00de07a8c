// The extended interface of blending: chamfers between any faces, and blends whose size follows a law.
#pragma once

#include "blnd/blending.hpp"
#include "tvx/tvx_husk_api/edge_tools.hpp"
#include "tvx/tvx_husk_api/extended_lifecycle.hpp"
#include "tvx/tvx_husk_api/extended_setters.hpp"
#include "tvx/tvx_husk_api/holdline_rounds.hpp"
#include "tvx/tvx_husk_api/position_rounds.hpp"
#include "tvx/tvx_husk_api/radius_objects.hpp"
#include "tvx/tvx_husk_api/slicing.hpp"
#include "tvx/tvx_husk_api/variable_chamfers.hpp"
#include "tvx/tvx_husk_api/varying_rounds.hpp"
