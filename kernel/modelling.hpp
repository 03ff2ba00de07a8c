// The kernel for applications: enough to build a body, pick its edges, measure it, check it, and save and restore it.
// The geometry and the other operations have headers of their own.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/values.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/primitives.hpp"
