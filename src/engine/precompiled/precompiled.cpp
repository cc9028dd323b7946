#include "engine/precompiled/precompiled.h"
