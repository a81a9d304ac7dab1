#include "core/global_state.h"
state global_state;
config global_config;
