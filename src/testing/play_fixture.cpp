#include "core/prelude.h"
