#pragma once

#include "precompiled/game.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
