// Keys that lead from voxel to voxel of the class that the view paints with.
#pragma once

#include <memory>

#include "language/bindings.h"

int flatscan_search_fwd(keyentry* row, const gii_key_event* event, input_point pointer,
                        const std::shared_ptr<auth_session>& session);
int flatscan_search_back(keyentry* row, const gii_key_event* event, input_point pointer,
                         const std::shared_ptr<auth_session>& session);
